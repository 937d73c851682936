#include "DBCalcParse.h"

#include "../storage/Hex.h"
#include "../values/Cases.h"
#include "Formula.h"

namespace Velmar {
namespace {

TEST(DBCalcParse, TellsWhatIsWrongAndWhere) {
  for (auto const& row : ReadCases("formula_errors.txt", 4)) {
    SCOPED_TRACE(row[0].ToUTF8());
    Formula const formula(row[0]);
    EXPECT_FALSE(formula.tree);
    EXPECT_EQ(std::to_string(formula.error.GetCode()) + " " + std::to_string(formula.begin) + " " +
                  std::to_string(formula.end),
              row[1].ToUTF8() + " " + row[2].ToUTF8() + " " + row[3].ToUTF8());
  }
}

TEST(DBCalcParse, StoresTheBytesOfFiles) {
  for (auto const& row : ReadCases("formula_bytes.txt", 3)) {
    SCOPED_TRACE(row[0].ToUTF8());
    Formula const formula(row[0]);
    EXPECT_EQ(Hex(formula.polish.data(), formula.polish.size()), row[1].ToUTF8());
    EXPECT_EQ(Hex(formula.tokens.data(), formula.tokens.size()), row[2].ToUTF8());
  }
}

// Calls that end a formula are stored as 1C, fields that a function wants themselves as 17.
TEST(DBCalcParse, MarksLastCallsAndFields) {
  DBCalc::Ptr const call = std::make_unique<DBCalc>(DBCalc::kDBFncCallOp, HBSerialKey<5>(1));
  DBCalc::Ptr const field = std::make_unique<DBCalc>(
      DBCalc::kDBFieldOp, DBCalc::FieldReference{DBFieldSpec(HBSerialKey<5>(1), HBSerialKey<5>(2)), 4});
  // If(f; Let(x = f; f); Max(field; -field))
  DBCalc::Ptr tree = DBCalc::Make(
      DBCalc::kIfOp, call->DeepCopy(), DBCalc::Make(DBCalc::kLetOp, call->DeepCopy(), call->DeepCopy()),
      DBCalc::Make(129, field->DeepCopy(), DBCalc::Make(DBCalc::kDBNegateOp, field->DeepCopy())));
  tree->Optimize();
  BufferSwapOStream stream;
  ASSERT_EQ(tree->WriteAsPolish(stream), 0);
  EXPECT_EQ(Hex(stream.GetBytes().data(), stream.GetBytes().size()),
            "4B 1B 00 00 14 02 01 01 DF 00 01 1B 00 00 14 02 01 01 1C 00 00 14 02 01 01 "
            "81 00 02 2C 16 04 02 01 01 02 01 02 00 01 17 04 02 01 01 02 01 02 00 01");
}

// Files hold the same formula whatever the language it was typed in.
TEST(DBCalcParse, FollowsTheLanguage) {
  Formula const english(u"Round(1.25; 1) & Left(\"a\"; 1E3)");
  DBCalcParse parser(Locale(Locale::kGerman), nullptr);
  DBCalc::Ptr tree;
  BufferSwapOStream tokens;
  ASSERT_EQ(parser.DoParse(tree, Text(u"Round(1,25; 1) & Left(\"a\"; 1E3)"), KUnknown, nullptr, &tokens), 0);
  EXPECT_EQ(tokens.GetBytes(), english.tokens);
  BufferSwapIStream stream(english.tokens.data(), english.tokens.size());
  Text shown;
  EXPECT_EQ(parser.UnTokenize(shown, stream), 0);
  EXPECT_EQ(shown.AsUnistring(), u"Round(1,25; 1) & Left(\"a\"; 1E3)");
}

TEST(DBCalcParse, VariablesNeverShareANumber) {
  for (std::size_t const others : {0xFFFF, 0x10000}) {
    std::vector<unistring> variables(others, u"outer");
    DBCalcParse parser(Locale(Locale::kEnglish), nullptr);
    DBCalc::Ptr tree;
    DBError const error = parser.DoParse(tree, Text(u"Let(inner = 1; inner)"), KUnknown, &variables);
    EXPECT_EQ(error, others == 0xFFFF ? 0 : kErrorTooManyParameters);
  }
}

// As it was typed, but with ";" and with the names of functions as they are today.
TEST(DBCalcParse, ShowsTheTextAgain) {
  struct {
    char const* typed;
    char const* shown;
  } const cases[] = {
      {"left( \"abc\",2 ) ", "Left( \"abc\";2 )"},
      {" Let ( [ a = 1 ; ${b c} = a ] ;\r\t${b c} ) // end",
       " Let ( [ a = 1 ; ${b c} = a ] ;\r\t${b c} ) // end"},
      {"/* a /* b */ */ 1 and 2 or not True", "/* a /* b */ */ 1 And 2 Or Not True"},
      {"1 <> 2 ≠ 3 <= 4 ≤ 5 >= 6 ≥ 7", "1 <> 2 ≠ 3 <= 4 ≤ 5 >= 6 ≥ 7"},
      {"${$a+b} & ${$c}", "${$a+b} & $c"},
      {"\"a\"\"b\\¶c¶\rd\" & ¶", "\"a\\\"b\\¶c¶\rd\" & ¶"},
      {"Get(foundcount) & $$x [ 2 ] & .50", "Get(foundCount) & $$x [ 2 ] & 0.5"},
  };
  for (auto const& c : cases) {
    Formula const formula(c.typed);
    EXPECT_EQ(formula.ShowTokens().ToUTF8(), c.shown);
  }
}

// A damaged file gives no formula or another one, and no crash: the bytes are cut and changed at every place.
void ReadDamaged(std::string const& bytes) {
  BufferSwapIStream tokens(bytes.data(), bytes.size());
  Text shown;
  static_cast<void>(DBCalcScan(Locale(Locale::kEnglish), nullptr).UnTokenize(shown, tokens));
  BufferSwapIStream stream(bytes.data(), bytes.size());
  std::shared_ptr<DBProgram> const program = DBProgram::Read(stream);
  if (!program) return;
  DBDataArg value;
  DBCalcSolver::Options options;
  static_cast<void>(DBCalcSolver(nullptr).Solve(*program, DBExpressionEnv(), value, options));
}

TEST(DBCalcParse, ReadsDamagedBytes) {
  // A comment without a text, lists where values belong, a loop whose variables don't exist.
  for (char const* hex : {"0D 34", "25 19 00 00 19 00 00", "63 00 02 19 00 00 19 00 00",
                          "F8 00 00 00 18 00 09 00 00 18 00 07"}) {
    ReadDamaged(Bytes(hex));
  }
  for (auto const& row : ReadCases("formula_bytes.txt", 3)) {
    std::string const polish = Bytes(row[1].ToUTF8());
    for (std::size_t at = 0; at < polish.size(); ++at) {
      BufferSwapIStream cut(polish.data(), at);
      EXPECT_FALSE(DBCalc::ReadAsPolish(cut)) << row[0].ToUTF8() << " cut at " << at;
      std::string changed = polish;
      changed[at] = static_cast<char>(0xFF);
      ReadDamaged(changed);
    }
  }
}

// What is stored must run.
TEST(DBCalcParse, RefusesMoreThanItCanEvaluate) {
  auto const repeat = [](char const* opening, char const* item, int count, char const* end) {
    std::string text = opening;
    for (int i = 0; i < count; ++i) text += item;
    return Formula(text + end);
  };
  EXPECT_EQ(repeat("Case(0; 1", "; 0; 1", 999, ")").Show(), "\"\"");
  EXPECT_EQ(repeat("Case(0; 1", "; 0; 1", 1000, ")").error, 1202);
  EXPECT_EQ(repeat("Case(0; 1", "; 0; 1", 999, "; 2)").error, 1202);
  EXPECT_EQ(repeat("Choose(999", "; 7", 1000, ")").Show(), "7");
  EXPECT_EQ(repeat("Choose(999", "; 7", 1001, ")").error, 1202);
}

// A text that is no formula is stored too, with the names that nobody knows.
TEST(DBCalcParse, KeepsUnknownNames) {
  DBCalcScan scanner(Locale(Locale::kEnglish), nullptr);
  for (char16_t const* text :
       {u"Let ( [x = Abs ( 1 ) ; y = x] ; x + Gone * ${a+b} ) + Old::Field) Get(accountName)",
        u"While([i = 0]; i < Most; i = i + 1; ${Old table}::${i}) //"}) {
    BufferSwapOStream tokens;
    EXPECT_EQ(scanner.Tokenize(tokens, Text(unistring(text)), KUnknown), 0);
    BufferSwapIStream stream(tokens.GetBytes().data(), tokens.GetBytes().size());
    Text shown;
    EXPECT_EQ(scanner.UnTokenize(shown, stream), 0);
    EXPECT_EQ(shown.AsUnistring().ToUTF8(), unistring(text).ToUTF8());
  }
  BufferSwapOStream tokens;
  EXPECT_EQ(scanner.Tokenize(tokens, Text(u"1 + \"open"), KUnknown), 1200);
}

TEST(DBCalcParse, TakesDeepFormulas) {
  std::string sum = "0";
  std::string text = "\"\"";
  for (int i = 0; i < 10000; ++i) {
    sum += "+1";
    text += "&1";
  }
  EXPECT_EQ(Formula(sum).Show(), "10000");
  EXPECT_EQ(Formula("Length(" + text + ")").Show(), "10000");
  for (char const* opening : {"(", "-", "Abs(", "If(1;", "Let(x=", "1+(", "not "}) {
    std::string deep;
    for (int i = 0; i < 500000; ++i) deep += opening;
    Formula const formula(deep);
    EXPECT_EQ(formula.error.GetCode(), 7) << opening;
  }
}

}  // namespace
}  // namespace Velmar
