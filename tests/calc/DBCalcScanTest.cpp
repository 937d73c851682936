#include "DBCalcScan.h"

#include "DBVarMap.h"
#include "Formula.h"

namespace Velmar {
namespace {

TEST(DBCalcScan, KnowsNamesThatNeedNoBrackets) {
  struct {
    char16_t const* name;
    bool forField;
    bool forTable;
  } const cases[] = {
      {u"First Name", true, true}, {u"9 Lives", false, false}, {u".x", false, false},
      {u"a::b", false, false},     {u"a:b", true, false},      {u"Cost and Tax", false, false},
      {u"Pi", false, false},       {u"Pi Day", true, true},    {u"a+b", false, false},
      {u"Straße", true, true},     {u" a", false, false},      {u"", false, false},
  };
  DBCalcScan const scanner(Locale(Locale::kEnglish), nullptr);
  for (auto const& c : cases) {
    SCOPED_TRACE(unistring(c.name).ToUTF8());
    EXPECT_EQ(scanner.ValidateName(c.name, true), c.forField);
    EXPECT_EQ(scanner.ValidateName(c.name, false), c.forTable);
  }
}

TEST(DBCalcScan, PutsVariablesIntoTexts) {
  DBVarMap globals, locals;
  auto const set = [](DBVarMap& map, char16_t const* name, char16_t const* text) {
    DBData value;
    ASSERT_EQ(value.SetAsText(std::u16string_view(text), Locale()), 0);
    ASSERT_TRUE(map.SetVariableValue(name, value, true));
  };
  set(locals, u"$name", u"Ann");
  set(locals, u"$long name", u"$name");
  set(locals, u"$version 1.2", u"two");
  set(globals, u"$$city", u"Bern");
  struct {
    char16_t const* text;
    char const* expected;
  } const cases[] = {
      {u"Dear $NAME, from $$city", "Dear Ann, from Bern"},
      {u"$name and more", "$name and more"},  // all of it is the name
      {u"($long name)", "($name)"},
      {u"$$ $other, $", "$$ $other, $"},
      {u"$name...$$city", "Ann...Bern"},
      {u"$name\u2026$version 1.2..", "Ann\u2026two.."},
  };
  for (auto const& c : cases) {
    Text text{unistring(c.text)};
    EXPECT_EQ(DBCalcScan::ExpandVariables(text, globals, locals), unistring(c.text).ToUTF8() != c.expected);
    EXPECT_EQ(text.AsUnistring().ToUTF8(), c.expected);
  }
}

TEST(DBVarMap, WhoWalksVariablesMayReadAndSetOthers) {
  DBVarMap map;
  DBData value;
  for (char16_t const* const name : {u"$a", u"$b"}) ASSERT_TRUE(map.SetVariableValue(name, value, true));
  {
    auto const all = map.GetVarMap();
    for (auto const& variable : *all) {
      EXPECT_TRUE(map.GetVariableValue(variable.first, value));
      EXPECT_TRUE(map.SetVariableValue(u"$a", value, true));
    }
  }
  unistring name;
  EXPECT_TRUE(map.GetVarNameAt(name, 2));
}

// Functions of an application, from their registration to their end.
TEST(DBCalcScan, CallsFunctionsOfApplications) {
  QuadChar const plugin("Test");
  auto const callback = [](short id, DBExpressionEnv const&, DBDataVect const& arguments,
                           DBData& result) -> short {
    FixPt sum(id);
    for (unsigned i = 0; i < arguments.Size(); ++i) sum = sum * FixPt(10) + arguments.AtAsNumber(i);
    result.SetAsNumber(sum);
    return sum > FixPt(9999) ? 777 : 0;
  };
  auto const add = [&](short id, char16_t const* name, short least, short most) {
    return DBCalcScan::RegisterExternalFunction(plugin, id, name, name, u"", least, most, 0, callback);
  };
  EXPECT_EQ(add(1, u"Digits", 1, -1), 0);
  EXPECT_EQ(add(2, u"Two", 0, 2), 0);
  EXPECT_EQ(add(3, u"Alone", 0, 0), 0);
  EXPECT_EQ(add(1, u"Again", 0, 0), 1210);
  EXPECT_EQ(add(4, u"Wrong", 3, 2), 14);
  struct {
    char const* formula;
    char const* value;
    int error;
  } const cases[] = {
      {"digits(2; 3) + 1", "124", 0}, {"Two(5) & Two & Two(6; 7)", "\"252267\"", 0},
      {"Alone & 1", "\"31\"", 0},     {"Digits(1; 2; 3; 4)", "?", 777},
      {"Digits()", "", 1201},         {"Two(1; 2; 3)", "", 1202},
  };
  for (auto const& c : cases) {
    SCOPED_TRACE(c.formula);
    Formula const formula{std::string(c.formula)};
    DBError error = formula.error;
    if (formula.tree) {
      EXPECT_EQ(formula.Show(error), c.value);
    }
    EXPECT_EQ(error.GetCode(), c.error);
  }
  EXPECT_TRUE(DBCalcScan(Locale(), nullptr).HasZeroArgFunctionName(u"Two"));
  EXPECT_FALSE(
      DBCalcScan(Locale(), nullptr).HasZeroArgFunctionName(u"Digits"));  // a field may have that name
  Formula const formula{std::string("DIGITS( 4 )")};
  EXPECT_EQ(formula.ShowTokens(), u"Digits( 4 )");
  for (short id : {1, 2, 3}) EXPECT_EQ(DBCalcScan::UnRegisterExternalFunction(plugin, id), 0);
  EXPECT_EQ(DBCalcScan::UnRegisterExternalFunction(plugin, 1), 1208);
  DBError error;
  EXPECT_EQ(formula.Show(error), "?");
  EXPECT_EQ(error, 113);
}

}  // namespace
}  // namespace Velmar
