#include "vaultine/extsources/DBSQLDialect.h"

#include <gtest/gtest.h>

#include "../support/Places.h"
#include "DBMetaTree.h"
#include "MariaDB.h"
#include "ODBCQuery.h"
#include "ScriptedSystem.h"
#include "vaultine/find/DBTimeRegex.h"

namespace Velmar {

using QNODBC::AddDataSource;
using QNODBC::MariaDB;
using QNODBC::ODBCConnection;
using QNODBC::ODBCQuery;

namespace {

DBSQLDialect Connect(char16_t const* name, char16_t const* version, char16_t const* quote = u"\"") {
  AddDataSource("scripted", std::string("Driver=") + kScriptedDriver);
  ScriptedSystem system(u"scripted", name, version);
  system.texts[29] = quote;
  auto* const connection = new ODBCConnection;
  EXPECT_EQ(connection->Connect(nullptr, u"scripted", {}, false, true), 0);
  DBSQLDialect const dialect(*connection);
  ODBCConnection::DeleteODBCConnection(connection);
  return dialect;
}
DBSQLDialect Oracle() { return Connect(u"Oracle", u"19.1"); }
DBSQLDialect SQLServer(char16_t const* version = u"15.0") {
  return Connect(u"Microsoft SQL Server", version);
}
DBSQLDialect MySQL() { return Connect(u"MySQL", u"8.0", u"`"); }

DBSQLColumn Column(char16_t const* name, DBDataType type = kDataText, std::uint32_t flags = 0) {
  DBSQLColumn column;
  column.name = name;
  column.type = column.naturalType = type;
  column.flags = flags;
  return column;
}

}  // namespace

TEST(DBSQLDialectTest, WritesNamesAndConstants) {
  EXPECT_EQ(SQLServer().QuoteName(u"Order_2"), u"Order_2");
  EXPECT_EQ(SQLServer().QuoteName(u"Order"), u"\"Order\"");
  EXPECT_EQ(SQLServer().QuoteName(u"2nd \"name\""), u"\"2nd \"\"name\"\"\"");
  EXPECT_EQ(Oracle().QuoteName(u"Order_2"), u"\"Order_2\"");
  EXPECT_EQ(Connect(u"Microsoft SQL Server", u"8", u" ").QuoteName(u"first name"), u"first name");
  EXPECT_EQ(MySQL().QuoteName(u"current_role"), u"`current_role`");
  EXPECT_EQ(SQLServer().QuoteColumn(Column(u"c", kDataText, DBSQLColumn::kLongText), u"t"),
            u"cast(t.c as nvarchar(max))");

  EXPECT_EQ(SQLServer().QuoteText(u"O'Brien\\", DBSQLColumn::kNational), u"N'O''Brien\\'");
  EXPECT_EQ(MySQL().QuoteText(u"\\' OR 1=1 -- ", DBSQLColumn::kNational), u"'\\\\'' OR 1=1 -- '");
  EXPECT_EQ(SQLServer(u"10.50").GetConstant(u"2020-01-31", kDataDate, 0), u"cast('2020-01-31' as date)");
  EXPECT_EQ(SQLServer().GetConstant(u"2020-01-31", kDataDate, 0), u"{d '2020-01-31'}");
  EXPECT_EQ(SQLServer().GetConstant(u"2020-01-31", kDataDate, DBSQLColumn::kTimeStampAsDate),
            u"{ts '2020-01-31 00:00:00'}");
  EXPECT_EQ(Oracle().GetConstant(u"10:11:12", kDataTime, DBSQLColumn::kTimeStampAsTime),
            u"{ts '1900-01-01 10:11:12'}");

  // Values of fields, in whatever form they are.
  DBData value;
  static_cast<void>(value.SetAsText(u"1 OR 1=1", Locale::kExact, kDataNumber));
  EXPECT_EQ(MySQL().GetConstant(value, Column(u"n", kDataNumber)), u"1");
  static_cast<void>(value.SetAsText(u"1.234,5", Locale::kGerman, kDataNumber));
  EXPECT_EQ(MySQL().GetConstant(value, Column(u"n", kDataNumber)), u"1234.5");
  static_cast<void>(value.SetAsText(u"31.1.2020", Locale::kGerman, kDataDate));
  EXPECT_EQ(MySQL().GetConstant(value, Column(u"d", kDataDate)), u"{d '2020-01-31'}");
  // Texts that claim to be values of a key.
  EXPECT_EQ(MySQL().GetConstant(u"1--", kDataNumber, 0), u"");
  EXPECT_EQ(MySQL().GetConstant(u"'2020", kDataDate, 0), u"");
}

TEST(DBSQLDialectTest, WritesPatterns) {
  EXPECT_EQ(SQLServer().GetLikeCondition(Column(u"c"), SQLServer().EscapeForLike(u"50%[")),
            u"c LIKE '50/%/[' ESCAPE '/'");
  EXPECT_EQ(MySQL().GetLikeCondition(Column(u"c"), MySQL().EscapeForLike(u"a\\")),
            u"c LIKE 'a/\\\\' ESCAPE '/'");
  DBFinder finder(DBFieldSpec(), DBFinder::kMatch);
  finder.GetRegexTypes() = {kRegexLiteral, kRegexAnyChars, kRegexOptionalChar, kRegexOneChar, kRegexLiteral};
  finder.GetRegexLiterals() = {DBFindOperand(u"50%"), DBFindOperand(u"b[")};
  EXPECT_EQ(MySQL().GetLikePattern(finder), u"50/%%_b[%");
}

TEST(DBSQLDialectTest, WritesRangesAsTheirColumnsHoldThem) {
  struct {
    DBSQLDialect dialect;
    DBSQLColumn column;
    DateTime from;
    DateTime to;
    char const* condition;
    std::uint32_t options = DBFinder::kIncludeBegin | DBFinder::kIncludeEnd;
  } const kCases[] = {
      // The literals are rounded like the values.
      {SQLServer(),
       Column(u"c", kDataTimeStamp),
       {2020, 1, 1, 10, 0, 0, 1000},
       {2020, 1, 1, 10, 0, 0, 2000},
       ">2020-01-01 10:00:00.001 <2020-01-01 10:00:00.002"},
      {SQLServer(),
       Column(u"c", kDataTimeStamp, DBSQLColumn::kDatetime2),
       {2020, 1, 1, 10, 0, 0, 1234},
       {2020, 1, 1, 10, 0, 0, 2000},
       ">=2020-01-01 10:00:00.001234 <=2020-01-01 10:00:00.002"},
      {SQLServer(),
       Column(u"c", kDataTimeStamp, DBSQLColumn::kSmallDatetime),
       {1850, 1, 1, 0, 0, 0, 0},
       {2100, 1, 1, 0, 0, 0, 0},
       ""},
      {SQLServer(),
       Column(u"c", kDataTimeStamp, DBSQLColumn::kSmallDatetime),
       {2100, 1, 1, 0, 0, 0, 0},
       {2101, 1, 1, 0, 0, 0, 0},
       "none"},
      {MySQL(),
       Column(u"c", kDataDate),
       {2023, 2, 1, 0, 0, 0, 0},
       {2023, 2, 31, 0, 0, 0, 0},
       ">=2023-02-01 <2023-03-01"},
      {MySQL(), Column(u"c", kDataDate), {1, 1, 1, 0, 0, 0, 0}, {4000, 12, 31, 0, 0, 0, 0}, ""},
      // After a month, which has as many days as any other for whoever types it.
      {MySQL(),
       Column(u"c", kDataDate),
       {2024, 2, 31, 0, 0, 0, 0},
       {4000, 12, 31, 0, 0, 0, 0},
       ">=2024-03-01",
       DBFinder::kIncludeEnd},
      {SQLServer(),
       Column(u"c", kDataTimeStamp, DBSQLColumn::kDatetime2),
       {2024, 4, 31, 23, 59, 59, 999999},
       {4000, 12, 31, 23, 59, 59, 999999},
       ">=2024-05-01 00:00:00",
       DBFinder::kIncludeEnd},
      {Oracle(),
       Column(u"c", kDataDate, DBSQLColumn::kDateWithTime),
       {2024, 2, 31, 0, 0, 0, 0},
       {4000, 12, 31, 0, 0, 0, 0},
       ">=2024-03-01",
       DBFinder::kIncludeEnd},
      // A day that is shown has times behind it.
      {Oracle(),
       Column(u"c", kDataDate, DBSQLColumn::kTimeStampAsDate),
       {2020, 1, 1, 0, 0, 0, 0},
       {2020, 12, 31, 0, 0, 0, 0},
       ">=2020-01-01 <2021-01-01"},
      {Oracle(),
       Column(u"c", kDataDate, DBSQLColumn::kDateWithTime),
       {2020, 1, 1, 0, 0, 0, 0},
       {2020, 1, 1, 0, 0, 0, 0},
       ">=2020-01-01 <2020-01-02"},
      {Oracle(), Column(u"c", kDataTime), {0, 0, 0, 0, 0, 0, 0}, {0, 0, 0, 25, 0, 0, 0}, ""},
      {Oracle(), Column(u"c", kDataTime), {0, 0, 0, 25, 0, 0, 0}, {0, 0, 0, 26, 0, 0, 0}, "none"},
      {MySQL(), Column(u"c", kDataTime), {0, 0, 0, 25, 0, 0, 0}, {0, 0, 0, 838, 59, 59, 0}, ">=25:00:00"},
  };
  for (auto const& test : kCases) {
    DBFinder finder(DBFieldSpec(), DBDateTimeKey(test.from, false), DBDateTimeKey(test.to, false));
    finder.SetOptions(test.options);
    DBSQLDialect::Bound bounds[2];
    std::string condition;
    if (!test.dialect.GetLowerBound(finder, test.column, bounds[0]) ||
        !test.dialect.GetUpperBound(finder, test.column, bounds[1]))
      condition = "none";
    for (DBSQLDialect::Bound const& bound : bounds) {
      constexpr char const* kSigns[] = {"=", "<>", ">", ">=", "<", "<="};
      if (bound.isOpen || condition == "none") continue;
      condition += (condition.empty() ? "" : " ") + std::string(kSigns[bound.comparison]) +
                   bound.value.AsUnistring(Locale::kExact).ToUTF8();
    }
    EXPECT_EQ(condition, test.condition);
  }
}

TEST(DBSQLDialectTest, WritesPartsOfDates) {
  DBFinder finder(DBFieldSpec(), DBFinder::kDateTimeMatch);
  auto const ask = [&finder](DBSQLDialect const& dialect, DBDataType type, DBTimeRegex const& pattern) {
    finder.SetTimeRegex(std::make_unique<DBTimeRegex>(pattern));
    bool isExact = false;
    unistring const condition = dialect.GetDateTimeCondition(finder, Column(u"c", type), isExact);
    return condition.ToUTF8() + (isExact ? "!" : "");
  };
  DBTimeRegex weekdays;
  weekdays.usesWeekday = true;
  for (int day : {0, 6}) weekdays.daysToMatch[day] = 0;
  EXPECT_EQ(ask(MySQL(), kDataDate, weekdays), "((DAYOFWEEK(c) = 1) OR (DAYOFWEEK(c) = 7))!");
  for (int& days : weekdays.daysToMatch) days = days == 0 ? 1 : 0;
  EXPECT_EQ(ask(SQLServer(), kDataDate, weekdays), "(DATEPART(dw,c) BETWEEN 2 AND 6)!");

  DBTimeRegex parts;
  parts.value.flags = DBTimeRange::kBracedDate | DBTimeRange::kOpenDate << DBTimeRange::kDay | 0xF00;
  parts.value.low.year = 2000;
  parts.value.high.year = 2005;
  parts.value.SetBoth(DBTimeRange::kMonth, 3);
  EXPECT_EQ(ask(SQLServer(), kDataDate, parts),
            "(DATEPART(yy,c) BETWEEN 2000 AND 2005) AND (DATEPART(mm,c) = 3)");
  parts.value.SetOpenBound(DBTimeRange::kYear, true);
  EXPECT_EQ(ask(Oracle(), kDataTimeStamp, parts),
            "(TO_CHAR(\"c\",'yyyy') >= 2000) AND (TO_CHAR(\"c\",'mm') = 3)");
  EXPECT_EQ(ask(MySQL(), kDataTime, parts), "");
}

TEST(DBSQLDialectTest, WritesRowsByTheirKeys) {
  std::vector<DBSQLColumn> const one = {Column(u"c")};
  std::vector<DBSQLColumn> const two = {Column(u"n", kDataNumber), Column(u"t")};
  unistring statement;
  EXPECT_EQ(MySQL().AppendRowsCondition(one, {{u"a"}, {std::nullopt}, {u"b'"}}, 0, statement), 3u);
  EXPECT_EQ(statement, u"(c IN ('a','b''') OR c IS NULL)");
  statement.clear();
  EXPECT_EQ(MySQL().AppendRowsCondition(two, {{u"1", u"a"}, {u"2", std::nullopt}}, 0, statement), 2u);
  EXPECT_EQ(statement, u"(n=1 AND t='a')OR(n=2 AND t IS NULL)");
  EXPECT_EQ(MySQL().GetRowCondition(two, {u"1", std::nullopt}, true), u"NOT (n=1 AND t IS NULL)");
  EXPECT_EQ(MySQL().GetRowCondition(two, {u"1 OR 1=1", u"a"}), u"");

  // As many as fit; a value that is longer than a statement never does.
  std::vector<DBRowKeyValues> rows(2500, {unistring(10, u'x')});
  statement.clear();
  std::size_t const taken = Oracle().AppendRowsCondition(one, rows, 2000, statement);
  EXPECT_EQ(taken, 500u);
  statement = unistring(1000, u' ');
  EXPECT_EQ(Oracle().AppendRowsCondition(one, rows, 0, statement), 537u);
  EXPECT_LE(statement.size(), 8000u);
  statement.clear();
  EXPECT_EQ(Oracle().AppendRowsCondition(one, {{unistring(8000, u'x')}}, 0, statement), 0u);
  EXPECT_EQ(statement, u"");
}

// What is written here means there what it means in the engine.
TEST(DBSQLDialectTest, IsUnderstood) {
  MariaDB::GetEmpty().Run(
      "USE shop; CREATE TABLE t(id INT, c VARCHAR(40), d DATE, h TIME(6), s DATETIME(6));"
      "INSERT INTO t VALUES(1, 'a%b', '2024-02-29', '838:59:59', '2024-02-29 23:59:59.9995'), (2, 'aXb', "
      "'2024-03-03', '-10:00', '2024-03-01'),"
      "(3, 'a\\\\b''\"', NULL, NULL, NULL)");
  auto* const connection = new ODBCConnection;
  ASSERT_EQ(connection->Connect(nullptr, u"shop", {u"root", {}}, false, true), 0);
  DBSQLDialect const dialect(*connection);
  auto const find = [&](unistring const& condition) {
    ODBCQuery query(*connection);
    EXPECT_EQ(query.ExecuteDirect(u"SELECT id FROM t WHERE " + condition + u" ORDER BY id"), 0)
        << condition.ToUTF8();
    std::string rows;
    while (query.NextRow()) rows += query.GetColumnUnistringData(0).ToUTF8();
    return rows;
  };
  EXPECT_EQ(find(dialect.GetLikeCondition(Column(u"c"), dialect.EscapeForLike(u"a%b"))), "1");
  EXPECT_EQ(find(dialect.GetLikeCondition(Column(u"c"), dialect.EscapeForLike(u"a\\b'\""))), "3");
  EXPECT_EQ(find(dialect.GetRowCondition({Column(u"c")}, {u"a\\b'\""})), "3");
  EXPECT_EQ(find(dialect.GetRowCondition({Column(u"d", kDataDate)}, {u"2024-02-29"})), "1");
  EXPECT_EQ(find(dialect.GetRowCondition({Column(u"h", kDataTime)}, {u"838:59:59"})), "1");
  EXPECT_EQ(find(dialect.GetRowCondition({Column(u"h", kDataTime)}, {u"-10:00:00"})), "2");
  EXPECT_EQ(find(dialect.GetRowCondition({Column(u"s", kDataTimeStamp)}, {u"2024-02-29 23:59:59.9995"})),
            "1");

  DBFinder finder(DBFieldSpec(), DBFinder::kDateTimeMatch);
  auto sundays = std::make_unique<DBTimeRegex>();
  sundays->usesWeekday = true;
  sundays->daysToMatch[0] = 0;
  finder.SetTimeRegex(std::move(sundays));
  bool isExact = false;
  EXPECT_EQ(find(dialect.GetDateTimeCondition(finder, Column(u"d", kDataDate), isExact)), "2");
  ODBCConnection::DeleteODBCConnection(connection);
}

}  // namespace Velmar
