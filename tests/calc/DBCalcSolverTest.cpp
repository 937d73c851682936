#include "DBCalcSolver.h"

#include "../values/Cases.h"
#include "Formula.h"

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

}  // namespace
}  // namespace Velmar
