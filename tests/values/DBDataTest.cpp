#include "DBData.h"

#include <algorithm>
#include <string>

#include "Cases.h"

namespace Velmar {
namespace {

DBDataType KindOf(unistring const& name) {
  std::string const names[] = {"none", "text", "number", "date", "time", "timestamp", "container", "boolean"};
  auto const found = std::find(std::begin(names), std::end(names), name.ToUTF8());
  EXPECT_NE(found, std::end(names)) << name.ToUTF8();
  return static_cast<DBDataType>(found - std::begin(names));
}

DBData Make(unistring const& text, DBDataType kind, Locale const& locale = Locale::kExact) {
  DBData value;
  EXPECT_EQ(value.SetAsText(text, locale, kind), 0);
  return value;
}

unistring Ask(DBData const& value, DBDataType kind) {
  switch (kind) {
    case kDataNumber:
      return value.GetAsNumber().AsUnistring(Locale::kExact);
    case kDataDate:
    case kDataTime:
    case kDataTimeStamp:
      return value.GetAsDateType(kind).AsUnistring(Locale::kExact);
    default:
      return value.GetAsText().AsUnistring();
  }
}

TEST(DBDataTest, ConvertsBetweenAllKinds) {
  for (std::vector<unistring> const& line : ReadCases("value_conversions.txt", 8)) {
    DBData const value = Make(line[1], KindOf(line[0]));
    std::string found;
    for (DBDataType const kind : {kDataText, kDataNumber, kDataDate, kDataTime, kDataTimeStamp}) {
      DBData const copy(value);
      found += Ask(copy, kind).ToUTF8() + " | ";
      EXPECT_EQ(Ask(copy, kDataText), line[2]) << "its text is lost with kind " << kind;
    }
    found += value.IsEmpty() ? "empty" : value.IsValid() ? "valid" : "invalid";
    std::string expected;
    for (int i = 2; i < 8; ++i) expected += (i > 2 ? " | " : "") + line[i].ToUTF8();
    EXPECT_EQ(found, expected) << line[0].ToUTF8() << " | " << line[1].ToUTF8();
  }
}

int Sign(int order) { return (order > 0) - (order < 0); }

TEST(DBDataTest, ComparesAsAKind) {
  struct {
    DBDataType kind;
    char16_t const *a, *b;
    int order, exactOrder;
  } const cases[] = {
      {kDataText, u"abc", u"ABC", 0, 1},
      {kDataText, u"Äpfel", u"Zebra", -1, 1},
      {kDataText, u"", u"a", -1, -1},
      {kDataText, u"10", u"9", -1, -1},
      {kDataNumber, u"10", u"9", 1, 1},
      {kDataNumber, u"1.50", u"1.5", 0, 0},
      {kDataNumber, u"-10", u"-9.99", -1, -1},
      {kDataDate, u"2024-05-07", u"2023-12-31", 1, 1},
      {kDataTime, u"9:00", u"10:00:00.5", -1, -1},
      {kDataTime, u"-1:00", u"0:00", -1, -1},
      {kDataTimeStamp, u"2024-05-07 9:00", u"2024-05-07 10:00", -1, -1},
      {kDataTimeStamp, u"2024-05-07", u"2024-05-07 0:00", 0, 0},
      {kDataContainer, u"a.png", u"b.png", -1, -1},
      {kDataBoolean, u"1", u"0", 0, 0},
  };
  for (auto const& c : cases) {
    SCOPED_TRACE(testing::Message() << unistring(c.a).ToUTF8() << " and " << unistring(c.b).ToUTF8() << " as "
                                    << c.kind);
    // Texts sort as their language does; numbers and dates are typed in the fixed form.
    Locale const locale(c.kind == kDataText ? Locale::kEnglish : Locale::kExact);
    DBData const a = Make(c.a, kDataText, locale), b = Make(c.b, kDataText, locale);
    EXPECT_EQ(Sign(DBData::Compare(a, b, c.kind)), c.order);
    EXPECT_EQ(Sign(DBData::Compare(b, a, c.kind)), -c.order);
    EXPECT_EQ(DBData::Equal(a, b, c.kind), c.order == 0);
    EXPECT_EQ(Sign(DBData::ExactCompare(a, b, c.kind)), c.exactOrder);
    EXPECT_EQ(DBData::ExactEqual(a, b, c.kind), c.exactOrder == 0);
    if (c.kind <= kDataTimeStamp) {
      EXPECT_EQ(Sign(DBData::IndexCompare(a, b.GetAsText(), c.kind, locale.international())), c.order);
      EXPECT_EQ(DBData::IndexEqual(a, b, c.kind), c.order == 0);
    }
  }
}

TEST(DBDataTest, TheKindFollowsTheValue) {
  DBData value = Make(u"12 apples", kDataText);
  value.ConvertData(kDataBoolean);  // a new name alone
  EXPECT_EQ(value.GetAsText(), u"12 apples");
  value = Make(u"12 apples", kDataText);
  value.ConvertData(kDataNumber);
  EXPECT_EQ(value.GetNativeType(), kDataNumber);
  EXPECT_EQ(value.GetAsText(), u"12 apples");
  value.SetAsNumber(3);
  EXPECT_EQ(value.GetAsText(), u"3");
  value.ConvertData(kDataTime);
  EXPECT_EQ(value.GetAsText(), u"00:00:03");
  value->Append(u".5");
  EXPECT_EQ(value.GetAsNumber(), FixPt(3.5));

  // The same text in another locale is another value.
  EXPECT_EQ(Make(u"1,5", kDataNumber, Locale::kGerman).GetAsNumber(), FixPt(1.5));
  EXPECT_EQ(Make(u"7.5.2024", kDataDate, Locale::kGerman).GetAsDate(),
            Make(u"5/7/2024", kDataDate, Locale::kEnglish).GetAsDate());
}

// Whoever shows or exports any value asks whether it is a picture first.
TEST(DBDataTest, StaysWhatItIsWhateverItIsAskedFor) {
  struct {
    DBDataType kind;
    char16_t const* typed;
  } const cases[] = {{kDataNumber, u"12.50"},
                     {kDataDate, u"2024-05-07"},
                     {kDataTime, u"12:30:00"},
                     {kDataTimeStamp, u"2024-05-07 12:30:00"},
                     {kDataText, u"42"}};
  for (auto const& c : cases) {
    DBData const value = Make(c.typed, c.kind);
    EXPECT_EQ(value.GetBinaryData().GetCount(), 0);
    EXPECT_EQ(value.GetAsNumber(), Make(c.typed, c.kind).GetAsNumber()) << "of kind " << c.kind;
    EXPECT_EQ(value.GetBinaryData().GetCount(), 0);
    EXPECT_TRUE(value.GetAsBoolean());
    EXPECT_FALSE(value.IsEmpty());
  }

  DBData picture;
  ASSERT_EQ(picture.GetBinaryData(true).Add(QuadChar::kType_PNG, 3, "abc"), 0);
  EXPECT_TRUE(picture.GetAsDate().IsEmpty());
  EXPECT_FALSE(picture.IsEmpty());
  EXPECT_EQ(picture.GetBinaryData().GetCount(), 1);
}

TEST(DBDataTest, TodayAndTheTimeMayComeAsNow) {
  DateTime const now = Make(u"2024-05-07 15:04:05", kDataTimeStamp).GetAsTimeStamp();
  DBData date, time;
  date.SetAsDate(now);
  time.SetAsTime(now);
  EXPECT_EQ(date.GetAsDate(), Make(u"2024-05-07", kDataDate).GetAsDate());
  EXPECT_EQ(date.Validate(kDataDate, true, false), 0);
  EXPECT_EQ(time.GetAsTime(), Make(u"15:04:05", kDataTime).GetAsTime());
  EXPECT_EQ(time.Validate(kDataTime, true, false), 0);
}

TEST(DBDataTest, ContainersHaveATextAndStreams) {
  DBData value = Make(u"", kDataText);
  EXPECT_FALSE(value.GetAsBoolean());
  ASSERT_EQ(value.GetBinaryData(true).Add(QuadChar("PNGf"), 3, "abc"), 0);
  EXPECT_FALSE(value.IsEmpty());
  EXPECT_TRUE(value.GetAsBoolean());
  EXPECT_TRUE(value.IsExportable());
  DBData const copy(value);
  EXPECT_TRUE(DBData::Equal(value, copy, kDataContainer));
  ASSERT_EQ(value.GetBinaryData().Add(QuadChar("JPEG"), 4, "abcd"), 0);
  EXPECT_FALSE(DBData::Equal(value, copy, kDataContainer));
  EXPECT_EQ(copy.GetBinaryData().GetCount(), 1);

  struct Reader : DBData::Encoder {
    void operator()(DBError&, ByteBuffer const& bytes, DBData& result) const override {
      std::string text(bytes.GetSize(), ' ');
      EXPECT_EQ(bytes.Get(0, text.size(), text.data()), 0);
      EXPECT_EQ(result.SetAsText(text.data(), static_cast<std::uint32_t>(text.size()), Unicode::kUTF8,
                                 Locale::kExact),
                0);
    }
    using Encoder::Encoder;
  };
  DBData read;
  EXPECT_EQ(read.RunEncoder(nullptr, copy, Reader()), 0);
  EXPECT_EQ(read.GetAsText(), u"abc");
  EXPECT_EQ(read.RunEncoder(nullptr, Make(u"é\r世", kDataText), Reader(u'\n')), 0);
  EXPECT_EQ(read.GetAsText(), u"é\n世");

  value.SetAsNumber(1);
  EXPECT_EQ(value.GetBinaryData().GetCount(), 0);
}

TEST(DBDataTest, ChecksWhatPeopleTyped) {
  // Each letter after the kind is a flag: strict, or allows a time with a date and a date with a time.
  for (std::vector<unistring> const& line : ReadCases("value_checks.txt", 5)) {
    bool const strict = line[1].find(u's') != line[1].npos, allow = line[1].find(u'a') != line[1].npos;
    Text text(line[2]);
    DBData value = Make(line[2], kDataText, Locale::kEnglish);
    DBDataType const kind = KindOf(line[0]);
    std::string const expected = line[3].ToUTF8() + " | " + line[4].ToUTF8();
    std::string const shown = line[0].ToUTF8() + " | " + line[1].ToUTF8() + " | " + line[2].ToUTF8();
    DBError const error = DBData::Validate(text, Locale::kEnglish, kind, strict, allow);
    EXPECT_EQ(std::to_string(error.GetCode()) + " | " + text.AsUnistring().ToUTF8(), expected) << shown;
    EXPECT_EQ(value.Validate(kind, strict, allow), error) << shown;
    EXPECT_EQ(value.GetAsText(), text) << shown;
  }
}

// Formulas give values that were read of shorter texts, or of none.
TEST(DBDataTest, ChecksValuesByWhatTheyAre) {
  DateTime midnight;
  midnight.SetMicroSecsSinceMidnight(0);
  struct {
    DateTime value;
    DBDataType kind;
    DBDataType field;
    bool allow;
    int error;
    char16_t const* text;
  } const cases[] = {
      {midnight, kDataTime, kDataTime, false, 0, u"0:00:00"},
      {DateTime(u"8", Locale::kEnglish), kDataTime, kDataTime, false, 0, u"8:00:00"},
      {DateTime(u"5/7/24", Locale::kEnglish), kDataDate, kDataDate, false, 0, u"5/7/2024"},
      {DateTime(u"5/7/24 8:30", Locale::kEnglish), kDataTimeStamp, kDataTimeStamp, false, 0,
       u"5/7/2024 8:30:00"},
      {DateTime(u"2/30/2024", Locale::kEnglish), kDataDate, kDataDate, false, 500, u"?"},
      {DateTime(2024, 5, 7, 10, 30, 15, 0), kDataTimeStamp, kDataDate, false, 500, u"5/7/2024 10:30:15"},
      {DateTime(2024, 5, 7, 10, 30, 15, 0), kDataTimeStamp, kDataDate, true, 0, u"5/7/2024"},
  };
  for (auto const& c : cases) {
    for (bool const wasAsked : {false, true}) {
      SCOPED_TRACE(unistring(c.text).ToUTF8() + (wasAsked ? " that was asked for before" : ""));
      DBData value;
      value.SetLocale(Locale::kEnglish);
      value.SetDateTime(c.value, c.kind, c.kind);
      if (wasAsked) value.GetAsDateType(c.field);
      EXPECT_EQ(value.Validate(c.field, true, c.allow), c.error);
      EXPECT_EQ(value.GetAsText(), c.text);
    }
  }
}

TEST(DBDataTest, GuessesTheKindOfAText) {
  struct {
    char16_t const* text;
    DBDataType kind;
    char16_t const* after;
  } const cases[] = {
      {u"", kDataText, u""},
      {u" 12.5 ", kDataNumber, u"12.5"},
      {u"5/7/2024", kDataDate, u"5/7/2024"},
      {u"10:30", kDataTime, u"10:30"},
      {u" letters ", kDataText, u" letters "},
      {u"5/7/2024 10:30", kDataTimeStamp, u"5/7/2024 10:30"},
  };
  for (auto const& c : cases) {
    Text text(c.text);
    EXPECT_EQ(DBData::GuessDataType(text, Locale::kEnglish, true, false), c.kind)
        << unistring(c.text).ToUTF8();
    EXPECT_EQ(text, c.after);
  }
}

TEST(DBDataTest, FindsAValueInAList) {
  DBData list = Make(u"red\rGreen\r\rblue", kDataText);
  int index = -1;
  EXPECT_EQ(list.FindValueInList(Make(u"blue", kDataText), index, false, false), 11);
  EXPECT_EQ(index, 3);
  EXPECT_EQ(list.FindValueInList(Make(u"yellow", kDataText), index, true, true), -1);
  EXPECT_EQ(list.FindValueInList(Make(u"GREEN", kDataText, Locale::kEnglish), index, true, true), 4);
  EXPECT_EQ(list.GetAsText(), u"red\r\rblue");
  // Numbers meet in one locale.
  DBData numbers = Make(u"1.5\r2.5", kDataNumber, Locale::kExact);
  EXPECT_EQ(numbers.FindValueInList(Make(u"2,5", kDataNumber, Locale::kGerman), index, false, false), 4);
}

// Else records would count differently behind one that has a long number.
TEST(DBDataTest, NumbersHaveTheirOwnPrecision) {
  DBData value = Make(u"0.123456789012345678901234567890", kDataNumber);
  EXPECT_EQ(value.GetAsNumber().GetPrecision(), 30);
  ASSERT_EQ(value.SetAsText(u"99999999999999.99", Locale::kExact, kDataNumber), 0);
  EXPECT_EQ(value.GetAsNumber().GetPrecision(), 16);
}

TEST(DBDataTest, ThePoolGivesEmptyTexts) {
  Text outside(u"kept");
  std::vector<DBData*> values;
  for (int i = 0; i < 12; ++i) {
    values.push_back(DBData::GrabTempBuffer());
    values[i]->SetTextPtr(&outside, false, nullptr, kDataNumber);
    values[i]->SetLocale(Locale::kGerman);
    values[i]->SetIsFindRequest(true);
    values[i]->GetNumberBuffer().SetPrecision(300);
  }
  for (DBData* const value : values) DBData::ReleaseTempBuffer(value);
  EXPECT_EQ(outside, u"kept");
  for (int i = 0; i < 12; ++i) {
    DBTempDataPtr const value;
    EXPECT_TRUE(value->IsEmpty());
    EXPECT_EQ(value->GetNativeType(), kDataText);
    EXPECT_EQ(value->GetLocale(), Locale());
    EXPECT_FALSE(value->IsFindRequest());
    EXPECT_EQ(value->GetNumberBuffer().GetPrecision(), 16);
  }
  DBData::ClearCachedTempBuffers();
  EXPECT_EQ(DBData::sTempBufferCache.GetDepth(), 0u);
}

}  // namespace
}  // namespace Velmar
