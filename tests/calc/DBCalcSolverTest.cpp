#include "DBCalcSolver.h"

#include "../storage/Hex.h"
#include "../values/Cases.h"
#include "Formula.h"
#include "support/Streams.h"
#include "vaultine/calc/DBOpcodes.h"

namespace Velmar {
namespace {

class FormulaTables : public ::testing::TestWithParam<char const*> {};

// Every formula of a table is also shown again from its stored text, and stored again from its stored form.
TEST_P(FormulaTables, GiveTheirValues) {
  for (auto const& row : ReadCases(GetParam(), 3)) {
    SCOPED_TRACE(row[0].ToUTF8());
    Formula const formula(row[0]);
    EXPECT_EQ(formula.error.GetCode(), 0) << "at " << formula.begin;
    if (!formula.tree) continue;
    DBError error;
    EXPECT_EQ(formula.Show(error), row[1].ToUTF8());
    EXPECT_EQ(error == 0 ? "" : std::to_string(error.GetCode()), row[2].ToUTF8());

    EXPECT_EQ(Formula(formula.ShowTokens()).tokens, formula.tokens);
    BufferSwapIStream stream(formula.polish.data(), formula.polish.size());
    DBCalc::Ptr const again = DBCalc::ReadAsPolish(stream);
    ASSERT_TRUE(again);
    EXPECT_LT(stream.Peek(), 0);
    BufferSwapOStream polish;
    EXPECT_EQ(again->WriteAsPolish(polish), 0);
    EXPECT_EQ(polish.GetBytes(), formula.polish);
  }
}
INSTANTIATE_TEST_SUITE_P(, FormulaTables,
                         ::testing::Values("formula_values.txt", "formula_texts.txt", "formula_numbers.txt"),
                         [](auto const& info) {
                           return std::string(info.param + 8, std::string_view(info.param).size() - 12);
                         });

// The first paragraph is centred, the others aren't.
TEST(TextFunctions, LeaveParagraphsTheirStyles) {
  constexpr std::uint16_t kSubstitute = 99;
  constexpr std::uint16_t kFilter = 101;
  constexpr std::uint16_t kTrimAll = 243;
  constexpr std::uint16_t kFilterValues = 102;
  struct {
    std::uint16_t function;
    std::vector<char16_t const*> arguments;
    char16_t const* result;
  } const cases[] = {
      {kSubstitute, {u"c", u"d"}, u"ab\rd  b"},
      {kSubstitute, {u"b", u""}, u"a\rc  "},
      {kFilter, {u"b\r"}, u"b\rb"},
      {kTrimAll, {u"0", u"0"}, u"ab\rc b"},
      {kFilterValues, {u"ab\rc  b"}, u"ab\rc  b\r"},
  };
  auto const centreFirst = [](Text text) {
    ParagraphStyle centred;
    centred.alignment = 1;
    text.SetParagraphStyle(centred);
    text.SetParagraphStyle({}, text.FindLiteral(u"\r") + 1);
    return text;
  };
  auto const save = [](Text const& text) {
    BufferSwapOStream styles;
    text.SaveParagraphStyles(styles);
    return Hex(styles.GetBytes().data(), styles.GetBytes().size());
  };
  DBExpressionEnv const env;
  for (auto const& c : cases) {
    SCOPED_TRACE(testing::Message() << c.function << " " << unistring(c.result).ToUTF8());
    std::vector<DBDataArg> values(1);
    ASSERT_EQ(values[0].EditData(nullptr).SetAsText(centreFirst(u"ab\rc  b"), Locale()), 0);
    values[0].Update();
    for (char16_t const* const argument : c.arguments) values.emplace_back().SetText(argument, nullptr);
    DBArguments const arguments{values.data(), static_cast<std::uint32_t>(values.size()), env, 16};
    ASSERT_EQ(DBOpcodes::Find(c.function)->function(arguments), 0);
    Text const& result = values[0].GetText(nullptr);
    EXPECT_EQ(result, c.result);
    EXPECT_EQ(save(result), save(centreFirst(c.result)));
  }
}

}  // namespace
}  // namespace Velmar
