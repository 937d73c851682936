/*
 * Tests decimal numbers: reading and printing, arithmetic, rounding, conversion, formatting by
 * locale and the stored form. Most tests write numbers as text, turn them into FixPt with Parse
 * and compare what Print gives back, so a fault in reading or printing shows up in many of them at
 * once. Larger sets of cases come from tables in text files that ReadTable splits into cells.
 * Where no table could be long enough, random input with a fixed seed is checked against Boost's
 * integers or against a second way to the same value.
 */
#include "support/FixPt.h"

#include <gtest/gtest.h>

#include <boost/multiprecision/cpp_int.hpp>
#include <fstream>
#include <limits>
#include <random>
#include <string>
#include <vector>

#include "Places.h"
#include "support/Locale.h"
#include "support/Streams.h"
#include "support/TextIterator.h"

namespace Velmar {
namespace {

using Integer = boost::multiprecision::cpp_int;

// Takes UTF-8 of one or three bytes for each character. For the full-width plus, EF BC 8B, the
// parts are F000, 0F00 and 000B, together FF0B. Sequences of two or four bytes are not handled, so
// the tables must not contain them.
unistring Widen(std::string const& text) {
  // The tables hold ASCII and full-width characters.
  unistring wide;
  for (std::size_t i = 0; i < text.size(); ++i) {
    auto const c = static_cast<unsigned char>(text[i]);
    if (c < 0x80) {
      wide += static_cast<char16_t>(c);
    } else {
      wide += static_cast<char16_t>((c & 15) << 12 | (text[i + 1] & 63) << 6 | (text[i + 2] & 63));
      // The loop itself steps over the first byte of the three.
      i += 2;
    }
  }
  return wide;
}

// Cuts each unit down to one byte, so it suits ASCII results only.
std::string Narrow(unistring const& text) { return std::string(text.begin(), text.end()); }

// The result of Set is not looked at: a text without a number gives an object in that state, which
// some tests want.
FixPt Parse(std::string const& text) {
  FixPt number;
  number.Set(std::u16string_view(Widen(text)), FixPt::Separators());
  return number;
}

std::string Print(FixPt const& number) { return Narrow(number.AsUnistring(FixPt::Separators())); }

// Returns the rows with their cells, trimmed of spaces. A file that can't be opened gives no rows
// and no error, which is why the tests first ask for a least number of them.
std::vector<std::vector<std::string>> ReadTable(std::string const& name) {
  std::ifstream file(std::string(kTestData) + "/" + name);
  std::vector<std::vector<std::string>> rows;
  for (std::string line; std::getline(file, line);) {
    if (line.empty() || line[0] == '#') continue;
    std::vector<std::string> cells;
    // Running up to and including the size keeps an empty last cell: "a|" gives "a" and then, with
    // begin at 2, an empty one.
    for (std::size_t begin = 0; begin <= line.size();) {
      std::size_t const end = std::min(line.find('|', begin), line.size());
      std::string const cell = line.substr(begin, end - begin);
      std::size_t const first = cell.find_first_not_of(' '), last = cell.find_last_not_of(' ');
      cells.push_back(first == std::string::npos ? "" : cell.substr(first, last - first + 1));
      begin = end + 1;
    }
    rows.push_back(cells);
  }
  return rows;
}

TEST(FixPt, ReadsAndPrintsTexts) {
  auto const rows = ReadTable("number_texts.txt");
  ASSERT_GT(rows.size(), 30u);
  for (auto const& row : rows) {
    SCOPED_TRACE(row[1]);
    // The first cell holds the decimal separator and then the grouping one, where "_" stands for
    // none.
    char16_t const grouping = row[0][1] == '_' ? u'\0' : static_cast<char16_t>(row[0][1]);
    FixPt::Separators const separators{static_cast<char16_t>(row[0][0]), grouping};
    // Starts with a value of its own, so that a Set that leaves the old number in place is
    // noticed.
    FixPt number(17);
    // Drops the first and last character, which enclose the text in the table. They keep its outer
    // spaces from being trimmed with the cell.
    unistring const text = Widen(row[1].substr(1, row[1].size() - 2));
    EXPECT_EQ(number.Set(std::u16string_view(text), separators), std::stoi(row[2]));
    EXPECT_EQ(number.LastParsingResults(), std::stoi(row[2]));
    EXPECT_EQ(Narrow(number.AsUnistring(separators)), row[3]);
  }
}

TEST(FixPt, ComputesTheTable) {
  auto const rows = ReadTable("number_arithmetic.txt");
  ASSERT_GT(rows.size(), 70u);
  for (auto const& row : rows) {
    SCOPED_TRACE(row[0] + " " + row[1] + " " + row[2] + " " + row[3]);
    FixPt const a = Parse(row[2]), b = Parse(row[3]);
    FixPt result;
    // The precision is set on the result before the calculation, as the operations take it from
    // there.
    result.SetPrecision(std::stoi(row[1]));
    int error = 0;
    std::string const& operation = row[0];
    if (operation == "+") a.Add(b, result);
    if (operation == "-") a.Subtract(b, result);
    if (operation == "*") a.Multiply(b, result);
    if (operation == "/") error = a.Divide(b, result);
    if (operation == "%") error = a.Mod(b, result);
    if (operation == "^") error = a.Power(b, result);
    if (operation == "exp") error = a.Exp(result);
    if (operation == "ln") error = a.Ln(result);
    if (operation == "lg") error = a.Lg(result);
    if (operation == "log") error = a.Log(result);
    if (operation == "fallfact") error = a.FallFact(b, result);
    // Rounding works in place, so it gets a copy of the operand. The second operand is the number
    // of places.
    if (operation == "round") (result = a).Round(b.AsLong());
    if (operation == "truncate") (result = a).Truncate(b.AsLong());
    if (operation == "floor") (result = a).Floor();
    if (operation == "ceiling") (result = a).Ceiling();
    // An error is appended to the number, as in "? (15)", so that one cell can hold both.
    std::string const code = error == 0 ? "" : " (" + std::to_string(error) + ")";
    std::string expected = row[4];
    // Print writes no zeros at the end of a fraction, so they are removed here too: 2.50 is
    // compared as 2.5. Whole numbers keep theirs.
    if (expected.find('.') != std::string::npos) expected.erase(expected.find_last_not_of('0') + 1);
    EXPECT_EQ(Print(result) + code, expected);
  }
}

// Lengths around the limits of short numbers and limbs, digits that carry and borrow all the way.
TEST(FixPt, AgreesWithIntegersOfAnyLength) {
  // The fixed seed makes each run use the same numbers, so a failure can be repeated.
  std::mt19937 random(20);
  auto const makeDigits = [&] {
    // Two factors of 199 digits have a product of at most 398, which stays within the 400 digits
    // before the point that a number can have.
    static constexpr int kLengths[] = {1, 9, 17, 18, 19, 35, 36, 37, 54, 100, 199};
    std::string digits(kLengths[random() % std::size(kLengths)], '0');
    // Kind 0 is all nines, kind 1 a mix of 0 and 9, and the others have any digits.
    int const kind = random() % 4;
    for (char& digit : digits) digit = kind == 0 ? '9' : kind == 1 ? "09"[random() % 2] : '0' + random() % 10;
    // The first digit is never zero. Else the length would be wrong, the divisor could be zero,
    // and cpp_int would read the text as octal.
    digits[0] = kind == 2 ? '1' : '9';
    return digits;
  };
  for (int i = 0; i < 3000; ++i) {
    std::string const textA = makeDigits(), textB = makeDigits();
    SCOPED_TRACE(textA + " " + textB);
    Integer const a(textA), b(textB);
    FixPt const x = Parse(textA), y = Parse(textB);
    // Boost gives an expression here and not a number, so it is made an Integer before it can be
    // printed.
    EXPECT_EQ(Print(x + y), Integer(a + b).str());
    EXPECT_EQ(Print(x - y), Integer(a - b).str());
    EXPECT_EQ(Print(x * y), Integer(a * b).str());
    EXPECT_EQ(Print(x % y), Integer(a % b).str());
    EXPECT_EQ(x.Compare(y), a.compare(b));
    FixPt product = x * y, quotient;
    // The product is exact, so dividing it by one factor must give the other to the last digit.
    EXPECT_EQ(product.Divide(y, quotient), 0);
    EXPECT_EQ(quotient, x);
  }
}

TEST(FixPt, DropsGuardDigitsWhereTheyShow) {
  FixPt third;
  // Two more digits are carried than shown. A third times three is then a row of nines, which
  // counts as 1 once these digits are rounded away.
  third.SetExtraPrecision(2);
  FixPt(1).Divide(FixPt(3), third);
  FixPt one;
  one.SetExtraPrecision(2);
  third.Multiply(FixPt(3), one);
  EXPECT_EQ(Print(one), "1");
  EXPECT_EQ(one, FixPt(1));
  EXPECT_EQ(one.AsLong(), 1);
  EXPECT_EQ(one.GetDigit(0), 1u);
  EXPECT_TRUE(one.IsWholeNumber());
  FixPt floor(one);
  // With false the guard digits are taken as they are. The value lies just below 1, so it falls to
  // 0.
  floor.Floor(false);
  EXPECT_EQ(Print(floor), "0");

  // The 18 are 16 digits that count and 2 that guard them. Removing these returns how many there
  // were.
  EXPECT_EQ(one.GetPrecision(), 18);
  EXPECT_EQ(one.RemoveExtraPrecision(), 2);
  EXPECT_EQ(one.GetPrecision(), 16);
  EXPECT_EQ(Print(one), "1");

  // An exact number has none, however long it is.
  FixPt id = Parse("12345678901234567");
  id.SetPrecision(16);
  id.SetExtraPrecision(2);
  // All 17 digits stay, though the precision was set to 16: setting it rounds nothing by itself.
  EXPECT_EQ(Print(id), "12345678901234567");
}

TEST(FixPt, KeepsThePrecisionOfTheLongerOperand) {
  // The longer operand has 21 digits, more than the usual 16, and so do both results, no matter
  // which side it is on.
  FixPt const seven(7), longer = Parse("0.123456789012345678901");
  EXPECT_EQ(Print(longer / seven), "0.0176366841446208112716");
  EXPECT_EQ(Print(seven * longer), "0.864197523086419752307");
  // Two thirds is rounded to 16 digits. With a million added, seven of the 16 stand before the
  // point, which leaves nine behind it.
  FixPt rounded = FixPt(2) / FixPt(3);
  rounded += FixPt(1000000);  // what is made from a rounded number is rounded too
  EXPECT_EQ(Print(rounded), "1000000.666666667");
  FixPt exact = Parse("1.23456");
  exact.SetPrecisionExact(3);
  EXPECT_EQ(Print(exact), "1.23");
  exact = Parse("123456.7");
  // A precision of 0 is raised to 1. Digits before the point are not lost by it: only the .7 is
  // rounded into 123457.
  exact.SetPrecisionExact(0);
  EXPECT_EQ(exact.GetPrecision(), 1);
  EXPECT_EQ(Print(exact), "123457");
}

TEST(FixPt, TreatsStatesAsTheirValues) {
  FixPt empty, none = Parse("abc"), error(FixPt::kNaN), five(5);
  empty.SetEmpty();
  // Empty and unreadable values count as 0 in a calculation, and the result is an ordinary number.
  EXPECT_EQ(Print(five + empty), "5");
  EXPECT_EQ(Print(none * five), "0");
  EXPECT_EQ((empty + empty).LastParsingResults(), FixPt::kNumber);
  EXPECT_TRUE((five + error).IsNaN());
  EXPECT_TRUE((error * empty).IsNaN());
  // Unlike the NaN of a double, this one equals itself and sorts behind the largest numbers, which
  // gives sorting a firm order.
  EXPECT_EQ(error, FixPt(FixPt::kNaN));
  EXPECT_LT(Parse("9E399"), error);
  EXPECT_FALSE(error.IsZero());
  EXPECT_EQ(error.AsLong(), 0);
  // Empty counts as 0 here too, so this is a division by zero.
  EXPECT_EQ(Print(five / empty), "?");
}

TEST(FixPt, ConvertsToAndFromMachineNumbers) {
  // Fractions are cut off towards zero, and what does not fit ends at the nearest limit:
  // 4294967297 becomes 2147483647 as a signed and 4294967295 as an unsigned number, and a negative
  // one becomes 0 there.
  struct {
    char const* text;
    std::int32_t asLong;
    std::int64_t asLongLong;
    std::uint32_t asUnsigned;
    double asFloat;
  } const cases[] = {
      {"-2.9", -2, -2, 0, -2.9},
      {"4294967297", 2147483647, 4294967297, 4294967295u, 4294967297.0},
      {"-9223372036854775808", std::numeric_limits<std::int32_t>::min(),
       std::numeric_limits<std::int64_t>::min(), 0, -9223372036854775808.0},
      {"9223372036854775808", 2147483647, std::numeric_limits<std::int64_t>::max(), 4294967295u,
       9223372036854775808.0},
      {"1E399", 2147483647, std::numeric_limits<std::int64_t>::max(), 4294967295u,
       std::numeric_limits<double>::infinity()},
      {"1E-399", 0, 0, 0, 0.0},
      {"0.1", 0, 0, 0, 0.1},
      {"1.7976931348623157E308", 2147483647, std::numeric_limits<std::int64_t>::max(), 4294967295u,
       std::numeric_limits<double>::max()},
  };
  for (auto const& c : cases) {
    SCOPED_TRACE(c.text);
    FixPt const number = Parse(c.text);
    EXPECT_EQ(number.AsLong(), c.asLong);
    EXPECT_EQ(number.AsLongLong(), c.asLongLong);
    EXPECT_EQ(number.ToUInt32(), c.asUnsigned);
    EXPECT_EQ(number.AsFloat(), c.asFloat);
  }
  // The smallest value has no positive counterpart in its own type, so a constructor that simply
  // negated it would overflow.
  EXPECT_EQ(Print(FixPt(std::numeric_limits<std::int64_t>::min())), "-9223372036854775808");
  EXPECT_EQ(Print(FixPt(std::numeric_limits<std::uint64_t>::max())), "18446744073709551615");
  // The double is not exactly 0.1, but its short decimal form is meant, not the long binary
  // remainder.
  EXPECT_EQ(Print(FixPt(0.1)), "0.1");
  EXPECT_EQ(Print(FixPt(-1e-7)), "-0.0000001");
  EXPECT_TRUE(FixPt(std::numeric_limits<double>::infinity()).IsNaN());
  // This is 1 - 2^-53, about 0.99999999999999989. Rounded to 15 digits it would become 1, and a
  // random number must stay below that.
  EXPECT_LT(FixPt(0x1FFFFFFFFFFFFF * 0x1p-53), FixPt(1));  // the largest random number
}

TEST(FixPt, GivesTheDigitsOfKeys) {
  // Groups have nine digits and are counted from the point: 1234 and 567890123 before it,
  // 000000004 and 5 behind it. The last one is filled up on the right to 500000000. Groups outside
  // the number are 0.
  FixPt const number = Parse("-1234567890123.0000000045");
  EXPECT_EQ(number.GetIntegerGroups(), 2);
  EXPECT_EQ(number.GetFractionGroups(), 2);
  EXPECT_EQ(number.GetDigit(1), 1234u);
  EXPECT_EQ(number.GetDigit(0), 567890123u);
  EXPECT_EQ(number.GetDigit(-1), 4u);
  EXPECT_EQ(number.GetDigit(-2), 500000000u);
  EXPECT_EQ(number.GetDigit(2), 0u);
  EXPECT_EQ(number.GetDigit(-3), 0u);
  EXPECT_EQ(number.GetDigit(100000), 0u);
  EXPECT_EQ(Parse("0.5").GetIntegerGroups(), 0);

  FixPt read;
  // Here each element is a single digit, and the flag before them is the sign. Without any digits
  // the result is a plain 0 with no sign.
  std::vector<std::uint8_t> integer{1, 2}, fraction{0, 5};
  read.Set(true, integer, fraction);
  EXPECT_EQ(Print(read), "-12.05");
  read.Set(true, {}, {});
  EXPECT_EQ(Print(read), "0");
  // One digit more than fits before the point makes it no number, and 400 still do.
  integer.assign(401, 9);
  read.Set(false, integer, fraction);
  EXPECT_TRUE(read.IsNaN());
  integer.assign(400, 9);
  read.Set(false, integer, fraction);
  EXPECT_EQ(Print(read), std::string(400, '9') + ".05");
}

TEST(FixPt, FormatsNumbers) {
  // Rounding may carry into a new digit: 999.96 with one decimal gives 1000,0, and 99.96 as an
  // exponent gives 1,00E2 instead of 10,00E1. The plain form with 0 decimals leaves the fraction
  // as it is, while the whole form cuts it off. The grouping separator is passed but not written.
  struct {
    char const* text;
    unsigned options;
    int decimals;
    char const* expected;
  } const cases[] = {
      {"1234.50", FixPt::kFormatPlain, 0, "1234,5"},
      {"1234.5", FixPt::kFormatPlain, 3, "1234,500"},
      {"0.0049", FixPt::kFormatPlain, 2, "0,00"},
      {"-0.006", FixPt::kFormatPlain, 2, "-0,01"},
      {"999.96", FixPt::kFormatPlain, 1, "1000,0"},
      {"-2.7", FixPt::kFormatWhole, 0, "-2"},
      {"0", FixPt::kFormatPlain, 2, "0,00"},
      {"0.00000015", FixPt::kFormatExponent, 0, "1,5E-7"},
      {"1500", FixPt::kFormatExponent, 0, "1,5E3"},
      {"0", FixPt::kFormatExponent, 0, "0E0"},
      {"1.26E20", FixPt::kFormatExponent, 1, "1,3E20"},
      {"99.96", FixPt::kFormatExponent, 2, "1,00E2"},
      {"?", FixPt::kFormatPlain, 2, "?"},
      {"", FixPt::kFormatPlain, 2, ""},
  };
  for (auto const& c : cases) {
    SCOPED_TRACE(c.text);
    EXPECT_EQ(Narrow(Parse(c.text).GetFormattedText(c.options, c.decimals, FixPt::Separators{u',', u'.'})),
              c.expected);
  }
}

TEST(FixPt, FollowsTheLocale) {
  Locale const english(Locale::kEnglish), german(Locale::kGerman), exact(Locale::kExact);
  // Each text is in the English form. Only separators that belong to a number are exchanged: in
  // "a,b. 12." the first two signs stay and the last point changes, because it follows a digit.
  struct {
    char16_t const* text;
    char16_t const* german;
    char16_t const* exact;
  } const cases[] = {
      {u"1,234,567.5", u"1.234.567,5", u"1234567.5"},
      {u".5", u",5", u".5"},
      {u"about 12.5, or so.", u"about 12,5, or so.", u"about 12.5, or so."},
      {u"a,b. 12.", u"a,b. 12,", u"a,b. 12."},
      {u"1.E+05", u"1,E+05", u"1.E+05"},
  };
  for (auto const& c : cases) {
    Text text(c.text);
    FixPt::Translate(text, english, german);
    EXPECT_EQ(text.View(), c.german);
    EXPECT_EQ(FixPt(text, german), FixPt(c.text, english));
    // Goes on from the German text and not from the English one, so the way back is tested as
    // well.
    FixPt::Translate(text, german, exact);
    EXPECT_EQ(text.View(), c.exact);
  }

  // Whoever types has neither the narrow space nor the true minus on the keyboard, or just these.
  Locale const french(Locale::kFrench);
  // Makes sure that the plain spaces typed below really differ from what the locale itself uses.
  ASSERT_NE(french->GetGroupingSeparator(), u' ');
  for (char16_t const* const typed : {u"-1 234 567,5", u"\u22121\u00A0234\u202F567,5"}) {
    EXPECT_EQ(FixPt(typed, french), FixPt(-1234567.5));
    Text text(typed);
    FixPt::Translate(text, french, english);
    EXPECT_EQ(FixPt(text, english), FixPt(-1234567.5));
  }
  // In English a space groups nothing, so the number ends there.
  EXPECT_EQ(FixPt(u"1 234", english), FixPt(1));

  // Whatever stands there, it means the same number afterwards.
  std::mt19937 random(1);
  Locale const locales[] = {english, german, exact, french};
  for (int i = 0; i < 20000; ++i) {
    unistring typed;
    // One to seven characters, drawn from digits, separators, signs, a letter and full-width
    // forms. Most of these texts are no proper numbers, and that is intended.
    for (int units = 1 + static_cast<int>(random() % 7); units > 0; --units)
      typed += u"12005.,, -x．＋–E"[random() % 15];
    Locale const &from = locales[random() % 4], &to = locales[random() % 4];
    Text translated(typed);
    FixPt::Translate(translated, from, to);
    // Compares values and not texts, as a translation may write the same number differently. The
    // first failure ends the test and shows both texts.
    ASSERT_EQ(FixPt(translated, to), FixPt(typed, from))
        << '"' << typed.ToUTF8() << "\" became \"" << translated.AsUnistring().ToUTF8() << '"';
  }

  // The return separates two values. A number made from the iterator reads only the one it stands
  // on, so the 20 is left out.
  Text text(u"-1,5\r20");
  TextIterator value(text, german);
  ASSERT_TRUE(value.GetNextValue());
  FixPt const number(value);
  EXPECT_EQ(number, FixPt(-1.5));
  EXPECT_EQ(number.AsUnistring(Locale::kExact), u"-1.5");
  // Replaces the whole text, including the second value.
  number.GetText(german, text);
  EXPECT_EQ(text.View(), u"-1,5");
}

// Stored in files: these bytes never change.
TEST(FixPt, WritesThePolishForm) {
  struct {
    char const* text;
    std::vector<unsigned char> bytes;
  } const cases[] = {
      {"5", {0x08, 0x00, 0x00, 0x01, 0x05}},
      {"-1.5", {0x09, 0xFF, 0xFF, 0x01, 0x0F}},
      {"1000", {0x08, 0x00, 0x03, 0x01, 0x01}},
      {"0", {0x08, 0x00, 0x00, 0x00}},
      {"100000000000000000001",
       {0x08, 0x00, 0x00, 0x09, 0x05, 0x6B, 0xC7, 0x5E, 0x2D, 0x63, 0x10, 0x00, 0x01}},
      {"", {0x00}},
      {"?", {0x01}},
      {"abc", {0x02}},
  };
  // Large enough for any number, so WriteAsPolish needs no size.
  unsigned char buffer[FixPt::kMaxPolishSize];
  for (auto const& c : cases) {
    SCOPED_TRACE(c.text);
    FixPt const number = Parse(c.text);
    int const size = number.WriteAsPolish(buffer);
    EXPECT_EQ(std::vector<unsigned char>(buffer, buffer + size), c.bytes);
    // Starts as 7, so that a read which returns the right size but leaves the old value is found.
    // The states without a number must survive the way there and back too.
    FixPt read(7);
    EXPECT_EQ(read.ReadAsPolish(c.bytes), size);
    EXPECT_EQ(read.LastParsingResults(), number.LastParsingResults());
    EXPECT_EQ(read, number);
    // Cut short anywhere it is refused.
    for (int cut = 0; cut < size; ++cut)
      EXPECT_EQ(read.ReadAsPolish({c.bytes.data(), static_cast<std::size_t>(cut)}), 0);
  }

  FixPt const third = FixPt(1) / FixPt(3);
  int size = third.WriteAsPolish(buffer);
  EXPECT_EQ(buffer[0], 0x0A);
  FixPt read;
  EXPECT_EQ(read.ReadAsPolish({buffer, static_cast<std::size_t>(size)}), size);
  EXPECT_EQ(Print(read * FixPt(3)), "0.9999999999999999");  // still marked as rounded

  // More digits than the form has room for.
  FixPt const widest = Parse("1E399") + Parse("1E-400");
  size = widest.WriteAsPolish(buffer);
  EXPECT_EQ(read.ReadAsPolish({buffer, static_cast<std::size_t>(size)}), size);
  EXPECT_EQ(read, Parse("1E399"));

  BufferSwapOStream out;
  std::vector<FixPt> const numbers{5, FixPt(FixPt::kNaN), Parse("123456789012345678901234567890"),
                                   FixPt(FixPt::kNothing)};
  for (FixPt const& number : numbers) number.WriteAsPolish(out);
  BufferSwapIStream in(out.GetBytes().data(), out.GetBytes().size());
  // Skips none, one and so on up to all four, then reads the rest from the start of the stream.
  // Skipping must move exactly as far as reading does, or the numbers behind it would be wrong.
  for (std::size_t skipped = 0; skipped <= numbers.size(); ++skipped, in.Reset()) {
    for (std::size_t i = 0; i < skipped; ++i) EXPECT_TRUE(FixPt::SkipAsPolish(in));
    for (std::size_t i = skipped; i < numbers.size(); ++i) {
      EXPECT_TRUE(read.ReadAsPolish(in));
      EXPECT_EQ(read, numbers[i]);
    }
    // Reading past the last number returns false and also leaves the stream marked as failed.
    EXPECT_FALSE(read.ReadAsPolish(in));  // at the end
    EXPECT_TRUE(in.HasFailed());
  }

  // Damaged forms are refused with 0, just like those that were cut short, so a caller has one
  // value to check.
  for (std::vector<unsigned char> const& bad :
       std::vector<std::vector<unsigned char>>{{0x03},
                                               {0x0C, 0, 0, 0},
                                               {0x18, 0, 0, 1, 1},
                                               {0x08, 0x7F, 0xFF, 1, 1},
                                               {0x08, 0x80, 0, 1, 1},
                                               {0x08, 1, 0x8F, 1, 99}})
    EXPECT_EQ(read.ReadAsPolish(bad), 0) << int(bad[0]) << ' ' << int(bad[1]);
}

TEST(FixPt, ComputesPayments) {
  struct {
    // A pointer to a member, called on the payment, with the rate and the periods as its
    // arguments.
    int (FixPt::*function)(FixPt const&, FixPt const&, FixPt&) const;
    char const* payment;
    char const* rate;
    char const* periods;
    char const* expected;
  } const cases[] = {
      {&FixPt::Fv, "50", "0.05", "5", "276.2815625"},
      {&FixPt::Pv, "500", "0.05", "5", "2164.73833531541"},
      {&FixPt::Pmt, "21000", "0.0057500", "48", "501.8974169363272"},
      {&FixPt::Fv, "50", "0", "5", "250"},
      {&FixPt::Pv, "50", "0", "5", "250"},
      {&FixPt::Pmt, "50", "0", "5", "10"},
      {&FixPt::Pmt, "50", "0", "0", "? (15)"},
      {&FixPt::Fv, "1", "1E-30", "1000", "1000"},
  };
  // With a rate of 0 the usual formula would divide by zero, so the result is simply 50 * 5 = 250
  // or 50 / 5 = 10, and zero periods give error 15. At a rate of 1E-30, 1 + rate rounded to 16
  // digits would be 1, and the sum would come out as 0 and not 1000.
  for (auto const& c : cases) {
    SCOPED_TRACE(std::string(c.payment) + " " + c.rate + " " + c.periods);
    FixPt result;
    int const error = (Parse(c.payment).*c.function)(Parse(c.rate), Parse(c.periods), result);
    EXPECT_EQ(Print(result) + (error == 0 ? "" : " (" + std::to_string(error) + ")"), c.expected);
  }
}

TEST(FixPt, EndsSoonWithEndlessDigits) {
  unistring const digits(1'000'000, u'7');
  FixPt number;
  // Too many digits before the point make it no number. Behind the point they are only cut to the
  // greatest precision, and the result must stay below 1.
  EXPECT_EQ(number.Set(std::u16string_view(digits), FixPt::Separators()), FixPt::kNoNumber);
  EXPECT_EQ(number.Set(std::u16string_view(u"0." + digits), FixPt::Separators()), FixPt::kNumber);
  EXPECT_LE(number.GetPrecision(), FixPt::kMaxPrecision);
  EXPECT_LT(number, FixPt(1));
  FixPt result;
  EXPECT_EQ(number.Power(number, result), 0);
  EXPECT_EQ(number.Divide(FixPt(3), result), 0);
  // A million factors are refused with an error instead of being multiplied.
  EXPECT_EQ(FixPt(1000000).FallFact(FixPt(1000000), result), 14);
}

TEST(FixPt, SharesLongDigitsSafely) {
  // Thirty digits, well beyond a short number. Changing one object must leave its copy as it was.
  FixPt a = Parse("123456789012345678901234567890");
  FixPt const copy(a);
  a += FixPt(1);
  a.Negate();
  EXPECT_EQ(Print(copy), "123456789012345678901234567890");
  EXPECT_EQ(Print(a), "-123456789012345678901234567891");
  FixPt moved(std::move(a));
  // An object that was moved from can be assigned again, and a later change of the other one must
  // not reach it.
  a = moved;
  moved = FixPt(3);
  // Assigns the number to itself through a reference, as compilers warn of a plain a = a. Its
  // digits must not be released before they are taken over.
  FixPt& same = a;
  a = same;
  EXPECT_EQ(Print(a), "-123456789012345678901234567891");
}

}  // namespace
}  // namespace Velmar
