#include <functional>
#include <random>

#include "../files/Accounts.h"
#include "../support/Places.h"
#include "DBAuthFile.h"
#include "DBCalcFormula.h"
#include "DBFilterCalc.h"
#include "DBFind.h"
#include "DBPrivileges.h"
#include "DBQuickFind.h"
#include "DBRidList.h"
#include "ExternalTables.h"
#include "ScriptedSystem.h"
#include "support/Task.h"
#include "support/Thread.h"

namespace Velmar {

// The database and the engine find the same records: beside each external table stands one of the file with the same values.
class DBExternalFindTest : public ExternalTables {
protected:
  void Copy(HBSerialKey<5> const& from, HBSerialKey<5> const& to, std::vector<Column> const& columns) {
    DBTransaction changes;
    for (DBRecordCursor source(*file, from); source.GetNext();) {
      DBRecordCursor copy(*file, to);
      ASSERT_EQ(copy.Create(changes), 0);
      for (Column const& column : columns)
        EXPECT_EQ(Put(changes, copy, column.name, unistring::FromUTF8(Get(source, column.name))), 0);
    }
    ASSERT_EQ(changes.Commit(), 0);
  }
  void Calculate(HBSerialKey<5> const& table, char16_t const* name, char16_t const* formula) {
    DBSchema schema(*file);
    ASSERT_EQ(schema.Open(), 0);
    DefineField(schema.GetFieldCatalog(table), name, DBField::kCalculation, kDataText, [&](DBField& field) {
      ASSERT_EQ(field.SetCalculation(DBField::kFieldFormula, KUnknown, Text(formula), 0), 0);
    });
    ASSERT_EQ(schema.Commit(), 0);
  }
  // A record of this file to which all of the table are related.
  DBRecordCursor RelateAll(HBSerialKey<5> const& table) {
    HBSerialKey<5> const asking = MakeOwn(*file, u"asking", {{u"v", kDataText}});
    DBTransaction changes;
    DBRecordCursor asks(*file, asking);
    EXPECT_EQ(asks.Create(changes), 0);
    EXPECT_EQ(changes.Commit(), 0);
    Relate(*file, asking, u"v", table, u"id", DBJoinPred::kJoinCartesian);
    return asks;
  }
  template <class Set>
  std::string GetIds(Set const& set) const {
    std::vector<int> ids;
    for (DBRecordCursor row(set); row.GetNext();) ids.push_back(std::stoi(Get(row, u"id")));
    std::sort(ids.begin(), ids.end());
    std::string text;
    for (int const id : ids) text += std::to_string(id) + ' ';
    return text;
  }
  std::string Ask(unistring const& statement) const {
    DBExpressionEnv const env(file.get());
    DBData result;
    DBError const error =
        VQL::ExecuteFileSQLTextResult(&env, Text(statement), Text(), DBDataVect(), result, u',', u' ');
    return error != 0 ? "#" + std::to_string(error.GetCode()) : result.GetAsText().AsUnistring().ToUTF8();
  }
  std::string Find(HBSerialKey<5> const& table, char16_t const* name, unistring const& criterion) {
    DBFieldCatalog& fields = file->GetTableProxy(table).GetFieldCatalog();
    auto const found = DBResultSet::Create(*file, table);
    DBError const error =
        Find(*found, DBFieldSpec(table, HBSerialKey<5>(fields.GetKeyByName(name))), criterion);
    return error != 0 ? "#" + std::to_string(error.GetCode()) : GetIds(found);
  }
  // That anybody has ever asked the database.
  int CountQuestions() const {
    return std::stoi(server.Ask(
        "SELECT variable_value FROM information_schema.global_status WHERE variable_name = 'QUESTIONS'"));
  }
  // The field may be a related one.
  DBError Find(DBResultSet& found, DBFieldSpec const& spec, unistring const& criterion, bool omits = false) {
    DBTransaction typing;
    auto const requests = DBRequestSet::Create(*file, found.GetTableKey());
    DBRequestCursor request(requests);
    EXPECT_EQ(request.Create(typing), 0);
    EXPECT_EQ(request.SetOmitState(typing, omits), 0);
    DBData value;
    static_cast<void>(value.SetAsText(criterion, file->GetLocale()));
    DBError const error = request.PutData(typing, value, spec, DBField(*file, spec));
    return error != 0 ? error : found.Find(requests);
  }
  // Through another file, which has the table by a reference.
  HBSerialKey<5> AskElsewhere(char16_t const* table, Locale::Type language) {
    owner = std::exchange(file, nullptr);
    EXPECT_EQ(session.CreateFileUser(file, engine.GetPath("Laden.jkd12"), language), 0);
    EXPECT_EQ(DBAuthFileCatalog::AddAuthorization(*owner, *file), 0);
    EXPECT_EQ(DBAuthFileCatalog::AddAuthorization(*file, *owner), 0);
    DBFileReference member(*file, KUnknown);
    EXPECT_EQ(member.Create(), 0);
    EXPECT_EQ(member.SetName(u"Shop"), 0);
    EXPECT_TRUE(member.Set(std::vector{owner->GetUniversalPath()}));
    EXPECT_EQ(member.Commit(), 0);
    DBSchema schema(*file);
    EXPECT_EQ(schema.Open(), 0);
    EXPECT_EQ(schema.GetTableAliasCatalog().Open(), 0);
    DBTableAlias occurrence(schema.GetTableAliasCatalog(), KUnknown);
    EXPECT_EQ(occurrence.Create(HBSerialKey<5>(owner->GetTableCatalog().GetKeyByName(table)),
                                HBSerialKey<5>(member.GetKey())),
              0);
    EXPECT_EQ(occurrence.SetName(table), 0);
    EXPECT_EQ(occurrence.Commit(), 0);
    EXPECT_EQ(schema.Commit(), 0);
    return HBSerialKey<5>(occurrence.GetKey());
  }

  std::shared_ptr<DBFileUser> owner;  // of the table, when somebody asks elsewhere
};

TEST_F(DBExternalFindTest, FindsTheSameTexts) {
  std::vector<Column> const columns = {{u"id", kDataNumber}, {u"v", kDataText}};
  char16_t const* const kWords[] = {u"abc",
                                    u"ABC",
                                    u"Łódź",
                                    u"lodz",
                                    u"Straße",
                                    u"strasse",
                                    u"été",
                                    u"ete",
                                    u"e\u0301te\u0301",
                                    u"ａｂｃ",
                                    u"東京",
                                    u"東",
                                    u"とうきょう",
                                    u"トウキョウ",
                                    u"ﾄｳｷｮｳ",
                                    u"Москва",
                                    u"москва",
                                    u"O'Brien",
                                    u"a-b",
                                    u"a b",
                                    u"50%",
                                    u"_x",
                                    u"\\",
                                    u"a\\b",
                                    u"12",
                                    u"1,5",
                                    u"x/y",
                                    u"😀",
                                    u"æon",
                                    u"aeon",
                                    u"Müller",
                                    u"mueller",
                                    u"muller",
                                    u"İstanbul",
                                    u"istanbul",
                                    u"café",
                                    u"CAFÉ",
                                    u"don't",
                                    u"l'été",
                                    u"[ab]",
                                    u"abc ",
                                    u" abc",
                                    u"a  b",
                                    u"a\tb",
                                    u"٣",
                                    u"3",
                                    u"葛\U000E0100飾",
                                    u"葛飾"};
  std::mt19937 random(7);
  auto const pick = [&](auto const& list) { return unistring(list[random() % std::size(list)]); };
  char const* const kCollations[] = {"utf8mb4_general_ci", "utf8mb4_unicode_ci", "utf8mb4_bin",
                                     "latin1_swedish_ci"};
  for (char const* const collation : kCollations) {
    std::string const name =
        std::string(collation).substr(0, 9) + std::to_string(std::string(collation).size());
    std::string statement = "USE shop; SET sql_mode=''; CREATE TABLE " + name +
                            "(id INT PRIMARY KEY, v VARCHAR(80) COLLATE " + collation + "); INSERT INTO " +
                            name + " VALUES(0, NULL), (1000, '')";
    std::size_t id = 0;
    auto const add = [&](unistring const& value) {
      std::string text;
      for (char const c : value.ToUTF8())
        text += (c == '\'' || c == '\\' ? std::string("\\") : std::string()) + c;
      statement += ", (" + std::to_string(++id) + ", '" + text + "')";
    };
    for (char16_t const* const word : kWords) add(word);
    for (int i = 0; i < 60; ++i) add(pick(kWords) + (i % 3 == 0 ? u"\r" : u" ") + pick(kWords));
    server.Run(statement);
    HBSerialKey<5> const there = Import(unistring::FromUTF8(name).c_str());
    HBSerialKey<5> const here = MakeOwn(*file, unistring::FromUTF8("own" + name).c_str(), columns);
    Copy(there, here, columns);
    std::vector<unistring> criteria = {u"=", u"*", u"!", u"==", u"\"\"", u"@", u"#"};
    char16_t const* const kForms[] = {u"%",   u"==%", u"=%", u"*%", u"%*",    u"*%*",    u"\"%\"",
                                      u"\"%", u"@%",  u">%", u"≤%", u"%...x", u"*\"%\"*"};
    for (char16_t const* const word : kWords) {
      for (char16_t const* const form : kForms) {
        unistring criterion;
        for (char16_t const c : unistring(form)) criterion += c == u'%' ? unistring(word) : unistring(1, c);
        criteria.push_back(criterion);
      }
    }
    // Over a relationship, and in SQL.
    HBSerialKey<5> const asking = MakeOwn(*file, unistring::FromUTF8("ask" + name).c_str(), columns);
    Relate(*file, asking, u"v", here, u"v");
    Relate(*file, asking, u"v", there, u"v");
    DBTransaction changes;
    DBRecordCursor asks(*file, asking);
    ASSERT_EQ(asks.Create(changes), 0);
    for (std::size_t i = 0; i < 2 * std::size(kWords); ++i) {
      unistring const value =
          i < std::size(kWords) ? unistring(kWords[i]) : unistring(pick(kWords) + u"\r" + pick(kWords));
      ASSERT_EQ(Put(changes, asks, u"v", value), 0);
      EXPECT_EQ(GetIds(DBRelatedSet::Create(asks, there)), GetIds(DBRelatedSet::Create(asks, here)))
          << collation << ": " << value.ToUTF8();
      unistring quoted;
      for (char16_t const c : value) quoted += unistring(c == u'\'' ? 2 : 1, c);
      EXPECT_EQ(Ask(u"SELECT id FROM \"" + unistring::FromUTF8(name) + u"\" WHERE v = '" + quoted +
                    u"' ORDER BY id"),
                Ask(u"SELECT id FROM \"own" + unistring::FromUTF8(name) + u"\" WHERE v = '" + quoted +
                    u"' ORDER BY id"))
          << collation << ": " << value.ToUTF8();
    }
    int found = 0;
    for (unistring const& criterion : criteria) {
      std::string const expected = Find(here, u"v", criterion);
      found += !expected.starts_with('#');
      EXPECT_EQ(Find(there, u"v", criterion), expected) << collation << ": " << criterion.ToUTF8();
    }
    EXPECT_GT(found, 200);
  }
}

TEST_F(DBExternalFindTest, FindsTheSameNumbersAndDates) {
  std::vector<Column> const columns = {{u"id", kDataNumber},    {u"n", kDataNumber}, {u"f", kDataNumber},
                                       {u"x", kDataNumber},     {u"day", kDataDate}, {u"hour", kDataTime},
                                       {u"at", kDataTimeStamp}, {u"y", kDataNumber}};
  server.Run(
      "USE shop; CREATE TABLE t(id INT PRIMARY KEY, n INT, f FLOAT, x DECIMAL(30,6), day DATE, hour TIME(6), "
      "at DATETIME(6), y YEAR); "
      "INSERT INTO t SELECT seq, CAST(seq AS SIGNED) % 7 - 3, seq / 10, (seq % 50) * 1234567890123.4567, "
      "'2023-12-25' + INTERVAL seq % 45 DAY, "
      "SEC_TO_TIME(seq * 997.25), '2024-02-28 22:00' + INTERVAL seq * 1234.5 SECOND, 1997 + seq % 30 FROM "
      "seq_1_to_300; "
      "INSERT INTO t(id) VALUES(1000); INSERT INTO t(id, f, hour) VALUES(1001, 3.14159265, '-10:00'), (1002, "
      "-0.1, '400:00'); INSERT INTO t(id, day, at) VALUES(1003, 0, 0), (1004, 0, 0)");
  HBSerialKey<5> const there = Import(u"t");
  HBSerialKey<5> const here = MakeOwn(*file, u"own", columns);
  Copy(there, here, columns);
  struct {
    char16_t const* field;
    std::vector<char16_t const*> values;
  } const kCases[] = {
      {u"n", {u"0", u"-3", u"2", u"7"}},
      {u"f", {u"0.1", u"3.14159", u"-0.1", u"12.3", u"1e1"}},
      {u"x", {u"1234567890123.4567", u"2469135780246.9134", u"0"}},
      {u"day", {u"2/1/2024", u"12/31/2023", u"2/2024", u"2023", u"*/1/2024", u"{2..5}/1/2024"}},
      {u"hour", {u"0:16:37.25", u"10:00", u"3", u"23:59:59", u"-10:00", u"*:30"}},
      {u"at", {u"2/29/2024", u"2/29/2024 1:25:43.5", u"2024", u"3/2024", u"*/*/* 10:00"}},
      {u"y", {u"2007", u"7", u"99"}},
  };
  char16_t const* const kForms[] = {u"%",    u"=%",   u"<%",    u"≤%", u">%", u"≥%",
                                    u"%...", u"...%", u"%...%", u"!",  u"=",  u"==%"};
  int found = 0;
  for (auto const& test : kCases) {
    for (char16_t const* const value : test.values) {
      for (char16_t const* const form : kForms) {
        unistring criterion;
        for (char16_t const c : unistring(form)) criterion += c == u'%' ? unistring(value) : unistring(1, c);
        std::string const expected = Find(here, test.field, criterion);
        found += !expected.starts_with('#');
        EXPECT_EQ(Find(there, test.field, criterion), expected)
            << unistring(test.field).ToUTF8() << ": " << criterion.ToUTF8();
      }
    }
  }
  EXPECT_GT(found, 150);
  for (char16_t const* const field : {u"n", u"f", u"x", u"day", u"hour", u"at"})
    EXPECT_EQ(Find(there, field, u"*"), Find(here, field, u"*"));
}

// Somebody has made them columns of time stamps. The fields still show days and times.
TEST_F(DBExternalFindTest, FindsPartsOfTimeStamps) {
  std::vector<Column> const columns = {{u"id", kDataNumber}, {u"day", kDataDate}, {u"hour", kDataTime}};
  server.Run("USE shop; CREATE TABLE t(id INT PRIMARY KEY, day DATE, hour TIME)");
  HBSerialKey<5> const there = Import(u"t");
  server.Run(
      "USE shop; ALTER TABLE t MODIFY day DATETIME, MODIFY hour DATETIME; INSERT INTO t VALUES"
      "(1, '2024-01-02 08:00', '2024-01-02 10:00'), (2, '2024-01-02 09:00', '2024-01-03 10:00'), "
      "(3, '2024-01-03', '1900-01-01 12:30'), (4, '2024-01-01 23:59', '2024-01-02 00:00'), (5, NULL, NULL)");
  ASSERT_EQ(Source().Reconnect(), 0);
  HBSerialKey<5> const here = MakeOwn(*file, u"own", columns);
  Copy(there, here, columns);
  for (auto const& [field, value] : {std::pair{u"day", u"1/2/2024"}, {u"hour", u"10:00:00"}}) {
    std::vector<unistring> criteria = {u"!", u"=", u"*"};
    for (char16_t const* const form : {u"", u"<", u"≤", u">", u"≥", u"..."})
      criteria.push_back(form + unistring(value));
    for (unistring const& criterion : criteria) {
      std::string const expected = Find(here, field, criterion);
      EXPECT_FALSE(expected.starts_with('#')) << criterion.ToUTF8();
      EXPECT_EQ(Find(there, field, criterion), expected)
          << unistring(field).ToUTF8() << ": " << criterion.ToUTF8();
    }
  }
}

// There such columns are no texts: they have no collation, and compare with nothing else.
TEST_F(DBExternalFindTest, AsksSQLServerForIdentifiersAndTimesOfZones) {
  QNODBC::AddDataSource("scripted", std::string("Driver=") + kScriptedDriver);
  SetReference(u"\"anna\"", u"\"\"", u"scripted");
  ScriptedSystem system(u"scripted", u"Microsoft SQL Server", u"15");
  ScriptedSystem::Answer columns;
  columns.columns.resize(13);
  columns.rows = {
      {u"", u"", u"", u"id", u"4", u"int", u"10", u"", u"0", u"", u"0", u"", u"NULL"},
      {u"", u"", u"", u"guid", u"-11", u"uniqueidentifier", u"36", u"", u"0", u"", u"1", u"", u"NULL"},
      {u"", u"", u"", u"seen", u"-155", u"datetimeoffset", u"34", u"", u"7", u"", u"1", u"", u"NULL"}};
  system.SetAnswer(u"Columns(", columns);
  ScriptedSystem::Answer keys;
  keys.columns.resize(6);
  keys.rows = {{u"", u"", u"", u"id", u"1", u""}};
  system.SetAnswer(u"PrimaryKeys(", keys);
  system.SetAnswer(u"SELECT COUNT", {.columns = {{u"n", 4}}, .rows = {{u"1"}}});
  system.SetAnswer(u"SELECT id,guid", {.columns = {{u"id", 4}, {u"guid"}, {u"seen"}}, .rows = {}});
  ASSERT_EQ(Source().Connect(), 0);
  HBSerialKey<5> const table = Import(u"t", ODBCTableIdentity(reference, {}, {}, u"t"));
  DBTableProxy& proxy = file->GetTableProxy(table);
  auto const getCondition = [&] {
    std::string const last = system.TakeCalls().back();
    return last.substr(std::min(last.find(" WHERE "), last.size()));
  };
  struct {
    char16_t const* field;
    char16_t const* criterion;
    char const* condition;
  } const finds[] = {{u"guid", u"=", " WHERE guid IS NULL"},
                     {u"guid", u"==6f96",
                      " WHERE (CAST(guid AS char(36)) COLLATE Latin1_General_CI_AI LIKE '6f96%' OR "
                      "CAST(guid AS char(36)) COLLATE Latin1_General_BIN LIKE '%[^ -~]%')"},
                     {u"seen", u"=", " WHERE seen IS NULL"},
                     {u"seen", u"==2024",
                      " WHERE (CAST(seen AS char(36)) COLLATE Latin1_General_CI_AI LIKE '2024%' OR "
                      "CAST(seen AS char(36)) COLLATE Latin1_General_BIN LIKE '%[^ -~]%')"}};
  for (auto const& find : finds) {
    EXPECT_EQ(Find(table, find.field, find.criterion), "#401");
    EXPECT_EQ(getCondition(), find.condition);
  }
  struct {
    char16_t const* field;
    char16_t const* value;
    char const* condition;
  } const values[] = {{u"guid", u"6F9619FF-8B86-D011-B42D-00C04FC964FF",
                       " WHERE guid IN ('6F9619FF-8B86-D011-B42D-00C04FC964FF')"},
                      {u"seen", u"2024-01-02 10:00:00 +01:00",
                       " WHERE cast(seen as nvarchar(max)) IN ('none','2024-01-02 10:00:00 +01:00')"}};
  for (auto const& [name, value, condition] : values) {
    HBSerialKey<5> const field(proxy.GetFieldCatalog().GetKeyByName(name));
    DBTempRidList found(*file);
    EXPECT_EQ(Source().FindValues(proxy.GetTableKey(), field, {u"none", value}, found), 0);
    EXPECT_EQ(getCondition(), condition);
    system.TakeCalls();
    static_cast<void>(
        Source().VisitValues(proxy.GetTableKey(), field, KNull, [](DBData&, DBData&) { return true; }));
    EXPECT_EQ(system.TakeCalls().back().find("COLLATE"), std::string::npos);
  }
  ASSERT_EQ(Source().Disconnect(), 0);
}

// Ranges, over relationships and in SQL, and lists of values.
TEST_F(DBExternalFindTest, GivesTheSameRangesAndLists) {
  std::vector<Column> const columns = {{u"id", kDataNumber}, {u"n", kDataNumber},  {u"f", kDataNumber},
                                       {u"day", kDataDate},  {u"kind", kDataText}, {u"rank", kDataNumber}};
  server.Run(
      "USE shop; CREATE TABLE t(id INT PRIMARY KEY, n INT, f FLOAT, day DATE, kind VARCHAR(9), `rank` INT); "
      "INSERT INTO t SELECT seq, "
      "CAST(seq AS SIGNED) % 17 - 3, seq / 10, '2023-12-25' + INTERVAL seq % 45 DAY, ELT(seq % 4, 'ete', "
      "'été', 'b'), 9 - seq % 4 FROM "
      "seq_1_to_300; INSERT INTO t(id) VALUES(1000); INSERT INTO t(id, day) VALUES(1001, 0)");
  HBSerialKey<5> const there = Import(u"t");
  HBSerialKey<5> const here = MakeOwn(*file, u"own", columns);
  Copy(there, here, columns);
  struct {
    char16_t const* field;
    char16_t const* value;
  } const kGiven[] = {{u"n", u"5"}, {u"f", u"12.3"}, {u"day", u"1/15/2024"}};
  for (auto const& given : kGiven) {
    for (auto const type :
         {DBJoinPred::kJoinNotEqual, DBJoinPred::kJoinLessThan, DBJoinPred::kJoinGreaterOrEqual}) {
      std::string related[2];
      for (HBSerialKey<5> const& table : {here, there}) {
        bool const isThere = table == there;
        unistring const name = unistring(given.field) +
                               unistring::FromASCII(std::to_string(type) + (isThere ? "there" : "here"));
        HBSerialKey<5> const asking = MakeOwn(*file, name.c_str(), columns);
        Relate(*file, asking, given.field, table, given.field, type);
        DBTransaction changes;
        DBRecordCursor asks(*file, asking);
        ASSERT_EQ(asks.Create(changes), 0);
        ASSERT_EQ(Put(changes, asks, given.field, given.value), 0);
        related[isThere] = GetIds(DBRelatedSet::Create(asks, table));
      }
      EXPECT_EQ(related[1], related[0]) << unistring(given.field).ToUTF8() << ' ' << type;
      EXPECT_GT(related[0].size(), 100u);
    }
  }
  for (char16_t const* const condition :
       {u"n BETWEEN 2 AND 5", u"n > 10", u"n <= -2 AND kind = 'b'", u"f >= 29.9", u"f < 0.3",
        u"\"day\" > DATE '2024-02-01'", u"\"day\" BETWEEN DATE '2023-12-31' AND DATE '2024-01-02'",
        u"\"day\" < DATE '2024-01-01'", u"kind > 'c'"}) {
    std::string const expected = Ask(u"SELECT id FROM own WHERE " + unistring(condition) + u" ORDER BY id");
    EXPECT_FALSE(expected.starts_with('#')) << expected << ": " << unistring(condition).ToUTF8();
    EXPECT_EQ(Ask(u"SELECT id FROM t WHERE " + unistring(condition) + u" ORDER BY id"), expected)
        << unistring(condition).ToUTF8();
  }
  int lists = 0;
  for (char16_t const* const second : {u"", u"rank"}) {
    for (std::uint16_t const options : {std::uint16_t{0}, std::uint16_t{DBValueList::kSortBySecondary}}) {
      std::string texts[2];
      for (HBSerialKey<5> const& table : {here, there}) {
        auto const fieldOf = [&](char16_t const* name) {
          return DBFieldSpec(table,
                             HBSerialKey<5>(file->GetTableProxy(table).GetFieldCatalog().GetKeyByName(name)));
        };
        DBValueList list(*file, KUnknown);
        ASSERT_EQ(list.Create(), 0);
        ASSERT_EQ(list.SetName(unistring::FromASCII("list " + std::to_string(++lists))), 0);
        list.SetType(DBValueList::kFieldValues);
        list.SetPrimaryFieldSpec(fieldOf(u"kind"));
        if (*second) list.SetSecondaryFieldSpec(fieldOf(second));
        list.SetOptions(*second ? options : std::uint16_t{0});
        ASSERT_EQ(list.Commit(), 0);
        DBValueListIterPtr values(list, DBRecordCursor(*file, table), kDataText, file->GetLocale());
        EXPECT_EQ(values->GetStatus(), 0);
        for (DBData value; values->GetNextFull(value);)
          texts[table == there] += value.GetAsText().AsUnistring().ToUTF8() + ' ';
      }
      EXPECT_EQ(texts[1], texts[0]) << unistring(second).ToUTF8();
      EXPECT_GT(texts[0].size(), 8u);
    }
  }
}

// Another file has the table by a reference, and writes numbers and dates in its own way.
TEST_F(DBExternalFindTest, AnswersFilesOfOtherLanguages) {
  server.Run(
      "USE shop; CREATE TABLE t(id INT PRIMARY KEY, x DECIMAL(9,2), day DATE); INSERT INTO t VALUES(1, 1.5, "
      "'2024-02-03'), "
      "(2, 15, '2024-01-05'), (3, 1234.25, '2024-12-31')");
  Import(u"t");
  HBSerialKey<5> const there = AskElsewhere(u"t", Locale::kGerman);
  struct {
    char16_t const* field;
    DBDataType type;
    char16_t const* typed;
    char const* equal;
    char const* notLess;
    char const* list;
  } const cases[] = {{u"x", kDataNumber, u"1,5", "1 ", "1 2 3 ", "1,50 15,00 1234,25 "},
                     {u"day", kDataDate, u"3.2.2024", "1 ", "1 3 ", "05.01.2024 03.02.2024 31.12.2024 "}};
  for (auto const& test : cases) {
    for (auto const& [type, expected] :
         {std::pair(DBJoinPred::kJoinEqual, test.equal), {DBJoinPred::kJoinLessOrEqual, test.notLess}}) {
      unistring const name = test.field + unistring::FromASCII(std::to_string(type));
      HBSerialKey<5> const asking = MakeOwn(*file, name.c_str(), {{u"wanted", test.type}});
      Relate(*file, asking, u"wanted", there, test.field, type);
      DBTransaction changes;
      DBRecordCursor asks(*file, asking);
      ASSERT_EQ(asks.Create(changes), 0);
      ASSERT_EQ(Put(changes, asks, u"wanted", test.typed), 0);
      ASSERT_EQ(changes.Commit(), 0);
      EXPECT_EQ(GetIds(DBRelatedSet::Create(asks, there)), expected) << name.ToUTF8();
    }
    DBValueListIterPtr values;
    HBSerialKey<5> const field(file->GetTableProxy(there).GetFieldCatalog().GetKeyByName(test.field));
    values.Setup(*file, DBFieldSpec(there, field), file->GetLocale(), true);
    std::string list;
    for (DBData value; values->GetNextFull(value);) list += value.GetAsText().AsUnistring().ToUTF8() + ' ';
    EXPECT_EQ(list, test.list);
    EXPECT_EQ(Find(there, test.field, test.typed), test.equal);
  }
}

// The database would tell by its columns what the file hides from somebody.
TEST_F(DBExternalFindTest, TellsNothingHidden) {
  ASSERT_EQ(file->SetShareable(true), 0);
  server.Run(
      "USE shop; CREATE TABLE staff(id INT PRIMARY KEY, pay INT); INSERT INTO staff VALUES(1, 9), (2, NULL)");
  HBSerialKey<5> const staff = Import(u"staff");
  HBSerialKey<5> const table = file->GetTableProxy(staff).GetTableKey();
  HBSerialKey<5> const pay(file->GetTableProxy(staff).GetFieldCatalog().GetKeyByName(u"pay"));
  AddAccount(*file, u"Kim", u"x", AddClerks(*file, table, pay));
  DBSession his;
  std::shared_ptr<DBFileUser> clerk;
  ASSERT_EQ(his.OpenFileUser(clerk, engine.GetPath(), nullptr, {u"Kim", u"x"}), 0);
  auto const countUnpaid = [&](DBFileUser& fileUser) {
    DBFind find(fileUser, staff);
    auto request = std::make_unique<DBFindRow>(find, false);
    auto finder = std::make_unique<DBFinder>(DBFieldSpec(staff, pay), DBFinder::kIndexMatch);
    finder->SetBeginKey(DBMetaTree::KNullEntry);
    request->OnlyAdd(std::move(finder));
    find.Add(std::move(request));
    DBTempRidList found(fileUser);
    find.Find(found);
    return found.GetCount();
  };
  EXPECT_EQ(countUnpaid(*file), 1);
  EXPECT_EQ(countUnpaid(*clerk), 0);

  // Nor which other tables there are.
  server.Run("CREATE TABLE shop.dismissals(id INT PRIMARY KEY)");
  Import(u"dismissals");
  his.ProcessNotifications();
  std::string names;
  DBCatalog::DBMemberIterator tables(clerk->GetTableAliasCatalog(), DBCatalog::kByName);
  while (tables.Next()) names += tables.Current().GetName().ToUTF8() + " ";
  EXPECT_EQ(names, "staff ");
}

// The file may have the table again, and the database has never lost it. Neither gets it a column.
TEST_F(DBExternalFindTest, DropsOnlyWhatTheFileHas) {
  server.Run("USE shop; CREATE TABLE t(id INT PRIMARY KEY); INSERT INTO t VALUES(1)");
  Import(u"t");
  EXPECT_EQ(Ask(u"ALTER TABLE t ADD name VARCHAR"), "#8306");
  EXPECT_EQ(Ask(u"DROP TABLE t"), "");
  Import(u"t");
  EXPECT_EQ(Ask(u"SELECT id FROM t"), "1");
}

// Some records have been read, and the others can't be.
TEST_F(DBExternalFindTest, PassesNoPartForTheWhole) {
  server.Run(
      "USE shop; CREATE TABLE parts (id INT PRIMARY KEY, v INT, price INT, note LONGTEXT); "
      "INSERT INTO parts SELECT seq, 7, 1, 'x' FROM seq_1_to_3000");
  HBSerialKey<5> const asking = MakeOwn(*file, u"asking", {{u"v", kDataNumber}}), parts = Import(u"parts");
  Relate(*file, asking, u"v", parts, u"v", DBJoinPred::kJoinCartesian);
  HBSerialKey<5> const models = MakeOwn(*file, u"models", {{u"v", kDataNumber}});
  HBSerialKey<5> const makers = MakeOwn(*file, u"makers", {{u"price", kDataNumber}});
  Relate(*file, models, u"v", parts, u"v");
  Relate(*file, parts, u"price", makers, u"price");
  DBTransaction changes;
  DBRecordCursor asks(*file, asking), model(*file, models), maker(*file, makers);
  for (DBRecordCursor* const made : {&asks, &model, &maker}) ASSERT_EQ(made->Create(changes), 0);
  for (DBRecordCursor* const made : {&asks, &model}) ASSERT_EQ(Put(changes, *made, u"v", u"7"), 0);
  ASSERT_EQ(Put(changes, maker, u"price", u"1"), 0);
  ASSERT_EQ(changes.Commit(), 0);
  auto const show = [](DBError const& error, std::string const& answer) {
    return error != 0 ? "#" + std::to_string(error.GetCode()) : answer;
  };
  auto const evaluate = [&](DBRecordCursor const& record, char16_t const* formula) {
    DBExpressionEnv env(file.get(), record.GetTableAliasKey());
    env.SetCursors(&record, nullptr);
    DBData result;
    Error const error = env.Evaluate(Text(unistring(formula)), result);
    return show(error, result.GetAsText().AsUnistring().ToUTF8());
  };
  DBFieldSpec const price(parts, file->GetTableProxy(parts).GetFieldCatalog().GetKeyByName(u"price"));
  HBTempPosition place(file->GetTempFile());
  ASSERT_EQ(DBCalcFormula::Set(place, KFormula, Text(u"parts::price = 1"), asking,
                               &file->GetTableAliasCatalog(), Locale(), 0),
            0);
  DBFilterCalc const filter(*file, place, KFormula);
  auto const sort = [&] {
    DBSortSpec order;
    order.Add({DBSortSpec::Entry::kDescending, price});
    return show(DBResultSet::Create(*file, parts)->Sort(order), "sorted");
  };
  struct {
    std::function<std::string()> ask;
    std::string whole;
  } const questions[] = {
      {[&] { return evaluate(asks, u"Sum ( parts::price )"); }, "3000"},
      {[&] { return evaluate(asks, u"Last ( parts::price )"); }, "1"},
      {[&] { return evaluate(model, u"Sum ( makers::price )"); }, "1"},
      {[&] {
         DBError error;
         auto const portal = DBRelatedSet::Create(asks, parts, nullptr, &filter, 0, &error);
         return show(error, std::to_string(portal->GetRowCount()));
       },
       "3000"},
      {[&] { return Ask(u"SELECT SUM(price) FROM parts"); }, "3000"},
      {[&] { return Ask(u"SELECT COUNT(*) FROM asking a JOIN parts p ON p.v = a.v"); }, "3000"},
      {[&] { return Find(parts, u"price", u"1").substr(0, 6); }, "1 2 3 "},
      {sort, "sorted"},
      {[&] {
         DBValueListIterPtr values;
         values.Setup(*file, price, file->GetLocale());
         std::uint32_t const count = values->GetSavedCount();
         return show(values->GetStatus(), std::to_string(count));
       },
       "1"}};
  EXPECT_EQ(Get(DBRecordCursor(*file, parts, HBSerialKey<9>(1)), u"price"), "1");
  server.Run("ALTER TABLE shop.parts RENAME COLUMN price TO cost");
  for (auto const& question : questions) EXPECT_EQ(question.ask(), "#1408") << "not " << question.whole;
  // Nor is the database asked for each of them.
  int const before = CountQuestions();
  EXPECT_EQ(Ask(u"SELECT COUNT(*) FROM asking a LEFT JOIN parts p ON p.v = a.v WHERE p.id IS NULL"), "#1408");
  EXPECT_LT(CountQuestions() - before, 100);
  server.Run("ALTER TABLE shop.parts RENAME COLUMN cost TO price");
  for (auto const& question : questions) EXPECT_EQ(question.ask(), question.whole);

  // Nor has who stops one of them stopped the others.
  struct : TaskHandler {
    bool Continue(Task&) override { return false; }
  } impatient;
  DBTableProxy& table = file->GetTableProxy(parts);
  for (auto const& question : questions) {
    table.ResetForeignDataSource(table.GetForeignDataSource());  // none has been read
    EXPECT_EQ(table.GetRowCount(), 3000);
    Thread::CurrentThread()->SetTaskHandler(&impatient);
    EXPECT_EQ(sort(), "#1");
    Thread::CurrentThread()->SetTaskHandler(nullptr);
    EXPECT_EQ(question.ask(), question.whole);
  }
}

// Also where somebody has seen some of them before.
TEST_F(DBExternalFindTest, ReadsRecordsWithTheirKeys) {
  constexpr int kPages = 10;
  server.Run(
      "USE shop; CREATE TABLE t(id INT PRIMARY KEY, v INT); INSERT INTO t SELECT seq, -seq FROM "
      "seq_1_to_10000");
  HBSerialKey<5> const table = Import(u"t");
  EXPECT_EQ(Get(DBRecordCursor(*file, table, HBSerialKey<9>(1)), u"id"), "1");
  DBSortSpec order;
  order.Add({DBSortSpec::Entry::kAscending,
             DBFieldSpec(table, file->GetTableProxy(table).GetFieldCatalog().GetKeyByName(u"v"))});
  int const before = CountQuestions();
  EXPECT_EQ(DBResultSet::Create(*file, table)->Sort(order), 0);
  EXPECT_LT(CountQuestions() - before, 2 * kPages - 2);
}

// And not for each row that is joined to them.
TEST_F(DBExternalFindTest, AsksOnceForTheSameRows) {
  server.Run(
      "USE shop; CREATE TABLE parts(id INT PRIMARY KEY, v INT); INSERT INTO parts SELECT seq, seq FROM "
      "seq_1_to_100; CREATE TABLE orders SELECT * FROM parts; ALTER TABLE orders ADD PRIMARY KEY(id)");
  Import(u"parts");
  Import(u"orders");
  for (
      auto const& [statement, answer] :
      {std::pair(u"SELECT COUNT(*) FROM orders o JOIN parts p ON o.id = p.v WHERE p.id < 50", "49"),
       {u"SELECT COUNT(*) FROM orders o JOIN parts p ON o.id < p.v WHERE p.id IN (1, 2, 3)", "3"},
       {u"SELECT COUNT(*) FROM orders o WHERE EXISTS (SELECT * FROM parts p WHERE p.v < 9 AND p.id > o.id)",
        "7"},
       // What depends on the row outside is another question each time, and in the end the same rows answer all of them.
       {u"SELECT COUNT(*) FROM orders o WHERE EXISTS (SELECT * FROM parts p WHERE p.v = o.id + 50)", "50"},
       {u"SELECT COUNT(*) FROM orders o WHERE EXISTS (SELECT * FROM parts p WHERE p.v IN (o.id + 60, o.id + "
        u"70))",
        "40"},
       {u"SELECT COUNT(*) FROM orders o WHERE EXISTS (SELECT * FROM parts p WHERE p.v BETWEEN o.id + 80 AND "
        u"o.id + 90)",
        "20"},
       {u"SELECT COUNT(*) FROM orders o WHERE (SELECT SUM(p.v) FROM parts p WHERE p.v < o.id) < 10", "3"},
       {u"SELECT COUNT(*) FROM orders o WHERE o.id IN (SELECT p.v FROM parts p WHERE p.id >= o.id)",
        "100"}}) {
    int const before = CountQuestions();
    EXPECT_EQ(Ask(statement), answer);
    EXPECT_LT(CountQuestions() - before, 50) << unistring(statement).ToUTF8();
  }
}

// Neither its records nor their number can be had by then. Whoever looks for what has no related record must not find all.
TEST_F(DBExternalFindTest, SaysWhyItKnowsNothing) {
  server.Run(
      "USE shop; CREATE TABLE lost (id INT PRIMARY KEY, v INT, word VARCHAR(9), note LONGTEXT); "
      "INSERT INTO lost VALUES(1, 7, 'a', 'x'), (2, 7, 'b', 'x'), (3, 8, 'a', 'x'); CREATE TABLE changed "
      "LIKE lost; "
      "INSERT INTO changed SELECT * FROM lost");
  struct {
    char16_t const* table;
    std::function<void()> breaks;
    std::function<void()> mends;
    char const* answer;
  } const cases[] = {{u"lost", [&] { server.Kill(); }, [&] { server.Start(); }, "#1413"},
                     {u"changed", [&] { server.Run("ALTER TABLE shop.changed RENAME COLUMN note TO text"); },
                      [&] { server.Run("ALTER TABLE shop.changed RENAME COLUMN text TO note"); }, "#1408"}};
  for (auto const& test : cases) {
    unistring const name = test.table;
    SCOPED_TRACE(name.ToUTF8());
    HBSerialKey<5> const own = MakeOwn(*file, (u"own_" + name).c_str(), {{u"v", kDataNumber}});
    HBSerialKey<5> const external = Import(test.table);
    Relate(*file, own, u"v", external, u"v");
    DBTransaction changes;
    DBRecordCursor record(*file, own);
    ASSERT_EQ(record.Create(changes), 0);
    ASSERT_EQ(Put(changes, record, u"v", u"7"), 0);
    ASSERT_EQ(changes.Commit(), 0);
    DBFieldSpec const word(external, file->GetTableProxy(external).GetFieldCatalog().GetKeyByName(u"word"));
    auto const show = [](DBError const& error, std::string const& answer) {
      return error != 0 ? "#" + std::to_string(error.GetCode()) : answer;
    };
    struct {
      std::function<std::string()> ask;
      std::string whole;
    } const questions[] = {
        {[&] {
           DBExpressionEnv env(file.get(), own);
           env.SetCursors(&record, nullptr);
           DBData result;
           Error const error = env.Evaluate(Text(u"IsEmpty ( " + name + u"::id )"), result);
           return show(error, result.GetAsText().AsUnistring().ToUTF8());
         },
         "0"},
        {[&] { return Find(external, u"word", u"!"); }, "1 3 "},
        {[&] {
           auto const found = DBResultSet::Create(*file, own);
           return show(Find(*found, word, u"a"), std::to_string(found->GetRowIdList().GetCount()));
         },
         "1"},
        {[&] {
           return Ask(u"SELECT v FROM own_" + name + u" o WHERE NOT EXISTS (SELECT * FROM " + name +
                      u" e WHERE e.v = o.v)");
         },
         ""},
        {[&] {
           DBSortSpec order;
           order.Add({DBSortSpec::Entry::kDescending, word});
           return show(DBResultSet::Create(*file, external)->Sort(order), "sorted");
         },
         "sorted"}};
    ASSERT_EQ(file->GetTableProxy(external).GetStatus(), 0);
    test.breaks();
    for (auto const& question : questions) EXPECT_EQ(question.ask(), test.answer) << "not " << question.whole;
    test.mends();
    for (auto const& question : questions) EXPECT_EQ(question.ask(), question.whole);
  }
}

// No record has or lacks what is looked for in a column that others have dropped.
TEST_F(DBExternalFindTest, RefusesAColumnThatHasGone) {
  server.Run("USE shop; CREATE TABLE t(id INT PRIMARY KEY, v INT); INSERT INTO t VALUES(1, 5)");
  HBSerialKey<5> const table = Import(u"t");
  server.Run("ALTER TABLE shop.t DROP COLUMN v");
  Source().SyncAllTables(nullptr);
  for (char16_t const* const criterion : {u"5", u"="}) EXPECT_EQ(Find(table, u"v", criterion), "#102");

  // Who looks everywhere looks in the others.
  DBQuickFind everywhere(*file, file->GetLocale(), table);
  for (char16_t const* const name : {u"v", u"id"}) {
    DBFieldSpec spec;
    EXPECT_EQ(spec.Set(*file, name, table), 0);
    everywhere.AddFieldSpec(spec);
  }
  EXPECT_EQ(everywhere.ParseString(u"1"), 0);
  EXPECT_EQ(DBResultSet::Create(*file, table)->Find(everywhere), 0);

  // And who looks for a record by its number names none.
  DBFinder number(DBFieldSpec(table, KNull), DBFinder::kRowIdMatch);
  number.SetBeginKey(HBSerialKey<9>(1));
  std::vector<DBFinder*> finders{&number};
  DBTempRidList found(*file);
  EXPECT_EQ(Source().Find(file->GetTableProxy(table).GetTableKey(), finders, found), 0);
  EXPECT_EQ(found.GetCount(), 1);
}

// Its occurrences have other numbers, and there these are those of other tables.
TEST_F(DBExternalFindTest, OtherFilesFindWhatIsCalculated) {
  server.Run(
      "USE shop; CREATE TABLE goods(id INT PRIMARY KEY, a INT, b INT); CREATE TABLE t(id INT PRIMARY KEY, v "
      "INT); "
      "INSERT INTO t VALUES(1, 5), (2, 7)");
  Import(u"goods");
  HBSerialKey<5> const table = Import(u"t");
  DBSchema schema(*file);
  ASSERT_EQ(schema.Open(), 0);
  DefineField(schema.GetFieldCatalog(file->GetTableProxy(table).GetTableKey()), u"twice",
              DBField::kCalculation, kDataNumber, [](DBField& twice) {
                ASSERT_EQ(twice.SetCalculation(DBField::kFieldFormula, KUnknown, Text(u"v * 2")), 0);
              });
  ASSERT_EQ(schema.Commit(), 0);
  EXPECT_EQ(Find(table, u"twice", u"14"), "2 ");
  HBSerialKey<5> const there = AskElsewhere(u"t", Locale::kEnglish);
  EXPECT_EQ(Find(there, u"twice", u"14"), "2 ");
  server.Run("ALTER TABLE shop.t DROP COLUMN v");
  owner->SyncAllDataSources();
  EXPECT_EQ(Find(there, u"v", u"5"), "#102");
}

// Also where the database can't look for it.
TEST_F(DBExternalFindTest, FindsWhatOthersHaveMadeOfRecords) {
  server.Run(
      "USE shop; CREATE TABLE t(id INT PRIMARY KEY, name VARCHAR(9)); INSERT INTO t VALUES(1, 'a'), (2, "
      "'b')");
  HBSerialKey<5> const table = Import(u"t");
  EXPECT_EQ(GetAll(table, u"name"), "a b ");
  server.Run("UPDATE shop.t SET name = 'a' WHERE id = 2");
  EXPECT_EQ(Find(table, u"name", u"!"), "1 2 ");
  server.Run("UPDATE shop.t SET name = 'c' WHERE id = 2");
  EXPECT_EQ(Find(table, u"name", u"~c"), "2 ");

  // Once is enough for all requests.
  DBFieldSpec const name(table,
                         HBSerialKey<5>(file->GetTableProxy(table).GetFieldCatalog().GetKeyByName(u"name")));
  auto const countQuestions = [&](int requests) {
    DBTransaction typing;
    auto const set = DBRequestSet::Create(*file, table);
    DBData value;
    static_cast<void>(value.SetAsText(u"~c", file->GetLocale()));
    for (int i = 0; i < requests; ++i) {
      DBRequestCursor request(set);
      EXPECT_EQ(request.Create(typing), 0);
      EXPECT_EQ(request.PutData(typing, value, name, DBField(*file, name)), 0);
    }
    int const before = CountQuestions();
    EXPECT_EQ(DBResultSet::Create(*file, table)->Find(set), 0);
    return CountQuestions() - before;
  };
  EXPECT_LT(countQuestions(5) - countQuestions(1), 2 * 4);
}

// Rows get their numbers while they are read, and others have put new ones before them. Whoever looks at all of them, or takes what is left
// of all, has them nevertheless.
TEST_F(DBExternalFindTest, LosesNoneToNewerOnes) {
  HBSerialKey<5> const asking = MakeOwn(*file, u"asking", {{u"v", kDataText}, {u"n", kDataNumber}});
  DBTransaction changes;
  DBRecordCursor asks(*file, asking);
  ASSERT_EQ(asks.Create(changes), 0);
  ASSERT_EQ(Put(changes, asks, u"v", u"new"), 0);
  ASSERT_EQ(changes.Commit(), 0);
  using Name = char16_t const*;
  auto const getSpec = [&](HBSerialKey<5> const& table, Name name) {
    return DBFieldSpec(table, file->GetTableProxy(table).GetFieldCatalog().GetKeyByName(name));
  };
  auto const addUp = [&](HBSerialKey<5> const&, Name name) {
    DBExpressionEnv env(file.get(), asking);
    env.SetCursors(&asks, nullptr);
    DBData result;
    EXPECT_EQ(env.Evaluate(Text(u"Sum ( " + unistring(name) + u"::n )"), result), 0);
    return result.GetAsText().AsUnistring().ToUTF8();
  };
  struct {
    Name table;
    std::optional<DBJoinPred::Type> relation;
    std::function<std::string(HBSerialKey<5> const&, Name)> ask;
    std::string answer;
  } const questions[] = {
      {u"omitted",
       {},
       [&](HBSerialKey<5> const& table, Name) {
         auto const found = DBResultSet::Create(*file, table);
         DBFieldSpec const spec = getSpec(table, u"v");
         DBTransaction typing;
         auto const requests = DBRequestSet::Create(*file, table);
         DBRequestCursor request(requests);
         EXPECT_EQ(request.Create(typing), 0);
         EXPECT_EQ(request.SetOmitState(typing, true), 0);
         DBData value;
         static_cast<void>(value.SetAsText(u"new", file->GetLocale()));
         EXPECT_EQ(request.PutData(typing, value, spec, DBField(*file, spec)), 0);
         EXPECT_EQ(found->Find(requests), 0);
         server.Run(
             "USE shop; INSERT INTO omitted VALUES(-1, 'new', 0)");  // before anybody has read what was found
         std::map<std::string, int> counts;
         for (DBRecordCursor each(found); each.GetNext();) ++counts[Get(each, u"v")];
         return std::to_string(counts["old"]) + " of " + std::to_string(found->GetRowIdList().GetCount());
       },
       "3000 of 3000"},
      {u"greater", DBJoinPred::kJoinLessThan, addUp, "7501500"},
      {u"everything", DBJoinPred::kJoinCartesian, addUp, "7501500"},
      {u"sorted",
       {},
       [&](HBSerialKey<5> const& table, Name) {
         DBSortSpec order;
         order.Add({DBSortSpec::Entry::kDescending, getSpec(table, u"n")});
         auto const all = DBResultSet::Create(*file, table);
         EXPECT_EQ(all->Sort(order), 0);
         int count = 0;
         std::string first;
         for (DBRecordCursor each(all); each.GetNext(); ++count) {
           if (count == 0) first = Get(each, u"n");
         }
         return first + " of " + std::to_string(count);
       },
       "4000 of 4000"}};
  for (auto const& question : questions) {
    std::string const name = unistring(question.table).ToUTF8();
    SCOPED_TRACE(name);
    server.Run("USE shop; CREATE TABLE " + name + "(id INT PRIMARY KEY, v VARCHAR(60), n INT); INSERT INTO " +
               name + " SELECT seq, 'old', seq FROM seq_1001_to_4000");
    HBSerialKey<5> const table = Import(question.table);
    if (question.relation) Relate(*file, asking, u"v", table, u"v", *question.relation);
    ASSERT_EQ(file->GetTableProxy(table).GetRowCount(), 3000u);
    server.Run("USE shop; INSERT INTO " + name + " SELECT seq, 'new', 0 FROM seq_1_to_1000");
    EXPECT_EQ(question.ask(table, question.table), question.answer);
  }
}

// Nor to those that have gone: the number of all is the same.
TEST_F(DBExternalFindTest, FindsWhatHasReplacedOthers) {
  struct {
    char16_t const* table;
    char16_t const* criterion;
    bool omits;
    bool refreshes;
    char const* ids;
    char16_t const* field = u"v";
  } const cases[] = {{u"omitted", u"old", true, true, "4 5 "},
                     {u"exact", u"~new", false, true, "4 5 "},
                     {u"again", u"~new", false, false, "4 5 "},
                     {u"twice", u"!", false, false, "1 3 4 5 "},
                     {u"calculated", u"!", false, false, "1 3 4 5 ", u"c"}};
  for (auto const& test : cases) {
    std::string const name = unistring(test.table).ToUTF8();
    server.Run("USE shop; CREATE TABLE " + name + "(id INT PRIMARY KEY, v VARCHAR(9)); INSERT INTO " + name +
               " VALUES(1, 'old'), (2, 'old'), (3, 'old'), (5, 'new')");
    HBSerialKey<5> const table = Import(test.table);
    Calculate(table, u"c", u"v");
    EXPECT_EQ(GetAll(table, u"id"), "1 2 3 5 ");
    server.Run("USE shop; DELETE FROM " + name + " WHERE id = 2; INSERT INTO " + name + " VALUES(4, 'new')");
    if (test.refreshes) Source().SyncAllTables(nullptr);
    auto const found = DBResultSet::Create(*file, table);
    DBFieldSpec const spec(table, file->GetTableProxy(table).GetFieldCatalog().GetKeyByName(test.field));
    EXPECT_EQ(Find(*found, spec, test.criterion, test.omits), 0) << name;
    EXPECT_EQ(GetIds(found), test.ids) << name;
  }
}

// Nor has whoever is related to all of them any that have gone.
TEST_F(DBExternalFindTest, RelatesAllToThoseThatAreThere) {
  server.Run("USE shop; CREATE TABLE t(id INT PRIMARY KEY); INSERT INTO t VALUES(1), (2), (3), (5)");
  HBSerialKey<5> const table = Import(u"t");
  DBRecordCursor const asks = RelateAll(table);
  auto const getRelated = [&] {
    std::string ids;
    for (DBRecordCursor row(DBRelatedSet::Create(asks, table)); row.GetNext();) ids += Get(row, u"id") + ' ';
    return ids;
  };
  EXPECT_EQ(getRelated(), "1 2 3 5 ");
  server.Run("USE shop; DELETE FROM t WHERE id = 2; INSERT INTO t VALUES(4)");
  Source().SyncAllTables(nullptr);
  EXPECT_EQ(getRelated(), "1 3 5 4 ");
}

// Those that have gone were counted among them when the others got their numbers.
TEST_F(DBExternalFindTest, RelatesAllAlsoToThoseThatNobodyHasReadYet) {
  server.Run("USE shop; CREATE TABLE t(id INT PRIMARY KEY); INSERT INTO t SELECT seq FROM seq_1_to_5000");
  HBSerialKey<5> const table = Import(u"t");
  DBRecordCursor const asks = RelateAll(table);
  DBRecordCursor first(*file, table);
  ASSERT_TRUE(first.GetNext());
  EXPECT_EQ(Get(first, u"id"), "1");
  server.Run("USE shop; DELETE FROM t WHERE id <= 10");
  Source().SyncAllTables(nullptr);
  std::string last;
  int count = 0;
  for (DBRecordCursor row(DBRelatedSet::Create(asks, table)); row.GetNext(); ++count) last = Get(row, u"id");
  EXPECT_EQ(count, 4990);
  EXPECT_EQ(last, "5000");
}

// An application that shows how far a search is may show records of its table, too.
TEST_F(DBExternalFindTest, GivesNoNumberTwiceWhileItIsWatched) {
  constexpr int kRows = 30000;
  server.Run(
      "USE shop; CREATE TABLE watched(id INT PRIMARY KEY, f INT); INSERT INTO watched SELECT seq, 1 FROM "
      "seq_1_to_30000");
  HBSerialKey<5> const table = Import(u"watched");
  DBTableProxy& proxy = file->GetTableProxy(table);
  ASSERT_EQ(proxy.GetRowCount(), std::uint64_t{kRows});
  struct : TaskHandler {
    bool Continue(Task& task) override {
      if (task.GetCurrentValue() > 3000 && show) std::exchange(show, nullptr)();
      return true;
    }
    std::function<void()> show;
  } watcher;
  std::string shown;
  watcher.show = [&] { shown = Get(DBRecordCursor(*file, table, HBSerialKey<9>(29000)), u"id"); };
  Thread::CurrentThread()->SetTaskHandler(&watcher);
  DBTempRidList found(*file);
  DBData one;
  one.SetAsNumber(FixPt(1));
  HBSerialKey<5> const field(proxy.GetFieldCatalog().GetKeyByName(u"f"));
  EXPECT_EQ(Source().FindBetween(proxy.GetTableKey(), field, &one, &one, found), 0);
  Thread::CurrentThread()->SetTaskHandler(nullptr);
  EXPECT_EQ(shown, "29000");
  EXPECT_EQ(found.GetCount(), kRows);
  std::set<std::string> ids;
  for (DBRecordCursor each(*file, table); each.GetNext();) ids.insert(Get(each, u"id"));
  EXPECT_EQ(ids.size(), std::size_t{kRows});

  // Nor does the source go before it has answered.
  DBError left;
  std::function<void()> const leave[] = {[&] { left = Source().Disconnect(); },
                                         [&] { SetReference(u"\"root\"", u"\"\"", u"other"); }};
  for (auto const& each : leave) {
    watcher.show = each;
    Thread::CurrentThread()->SetTaskHandler(&watcher);
    EXPECT_EQ(Source().FindBetween(proxy.GetTableKey(), field, &one, &one, found), 0);
    Thread::CurrentThread()->SetTaskHandler(nullptr);
    EXPECT_FALSE(watcher.show);
  }
  EXPECT_EQ(left, kErrorInUse);

  // Nor while it connects.
  struct : TaskHandler {
    void Begin(Task&) override {
      if (auto const now = std::exchange(show, nullptr)) now();
    }
    std::function<void()> show;
  } connecting;
  SetReference(u"\"root\"", u"\"\"");
  std::function<void()> const asks[] = {
      [&] { static_cast<void>(Source().FindBetween(proxy.GetTableKey(), field, &one, &one, found)); },
      [&] { static_cast<void>(proxy.GetRowCount()); }};
  for (auto const& ask : asks) {
    ASSERT_EQ(Source().Disconnect(), 0);
    connecting.show = [&] { SetReference(u"\"root\"", u"\"\"", u"other"); };
    Thread::CurrentThread()->SetTaskHandler(&connecting);
    ask();
    Thread::CurrentThread()->SetTaskHandler(nullptr);
    EXPECT_FALSE(connecting.show);
    SetReference(u"\"root\"", u"\"\"");
  }
}

}  // namespace Velmar
