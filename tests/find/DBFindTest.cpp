/*
 * Tests finds from the typed criterion to the numbers of the rows that come out. Many tests store
 * the same values in two fields, one that may have an index and one that may not, and ask both, as
 * their answers have to be equal. For these AddPair makes the fields, AddRecords fills them, and
 * Find turns a criterion into requests, parses and runs them and gives the rows as text. Rows are
 * known by their numbers, so the order in which a test adds its records decides what it expects.
 * Other tests change fields, tables, index entries or the temporary file between finds or while
 * one runs. The last one checks how typed dates and times are completed.
 */
#include "DBFind.h"

#include <fstream>
#include <functional>
#include <random>
#include <sstream>
#include <utility>

#include "../btree/HiddenNodes.h"
#include "../files/Accounts.h"
#include "../records/LateIndex.h"
#include "../records/Shop.h"
#include "../support/Places.h"
#include "DBExternalFunctions.h"
#include "DBMetaTree.h"
#include "DBQuery.h"
#include "DBQuickFind.h"
#include "DBRequestSet.h"
#include "DBSortSpec.h"
#include "support/Task.h"
#include "support/Thread.h"
#include "vaultine/find/DBFinds.h"
#include "vaultine/find/DBRequestValidator.h"
#include "vaultine/index/DBIndexKeys.h"

namespace Velmar {
namespace {

class DBFindTest : public Shop {
protected:
  void SetUp() override {
    Shop::SetUp();
    InstallFinds();
  }

  // A field that may have indexes, and one with the same values whose rows must be read.
  struct Pair {
    HBSerialKey<5> indexed;
    HBSerialKey<5> unindexed;
  };

  // Both fields are made in one change of the schema and differ in nothing but their names and
  // kNotIndexable, so a different answer can come from the way of searching alone. Failures are
  // noted with EXPECT_EQ, because ASSERT_EQ can't be used in a function that returns a value;
  // after one, the keys that come back may be of no use.
  Pair AddPair(DBDataType type, Locale::Type language, std::uint16_t repetitions = 6) {
    Pair pair;
    DBSchema schema(*file);
    EXPECT_EQ(schema.Open(), 0);
    DBFieldCatalog& catalog = schema.GetFieldCatalog(orders);
    EXPECT_EQ(catalog.Open(), 0);
    for (HBSerialKey<5>* const key : {&pair.indexed, &pair.unindexed}) {
      DBField field(catalog, KUnknown);
      EXPECT_EQ(field.Create(), 0);
      // The counter goes up for each field, so names don't repeat within a test: the first pair is
      // "Field 1" and "Field 2", the next "Field 3" and "Field 4".
      EXPECT_EQ(field.SetName(u"Field " + FixPt(++count).AsUnistring(Locale(Locale::kExact))), 0);
      field.SetFieldType(DBField::kDataField);
      field.SetDataType(type);
      field.SetMaxRepetitions(repetitions);
      if (type == kDataText) field.SetIndexLanguage(language);
      // This is what forces a find to read the rows. Without it both fields could be answered by
      // an index, and comparing them would prove nothing.
      if (key == &pair.unindexed) field.SetOptions(DBField::kNotIndexable);
      EXPECT_EQ(field.Commit(), 0);
      *key = HBSerialKey<5>(field.GetKey());
    }
    EXPECT_EQ(schema.Commit(), 0);
    return pair;
  }

  // Each value is a record of its own; "~" stands between repetitions.
  void AddRecords(Pair const& pair, std::vector<unistring> const& values, Locale const& locale) {
    // All records go into one transaction and count as committed at the end. The rows get their
    // numbers in the order of the values, which callers rely on. An ASSERT_EQ that fails in here
    // leaves this helper but not the test that called it.
    DBTransaction transaction;
    DBRecordCursor cursor(*file, orders);
    for (unistring const& value : values) {
      ASSERT_EQ(cursor.Create(transaction), 0);
      std::int16_t repetition = 1;
      // The condition is <= so that an empty value still writes one empty repetition, and a "~" at
      // the end one more. With "a~b", from is 0 and end 1 for "a", then 2 and 3 for "b", and from
      // = 4 ends it. A value with n of these signs needs n + 1 repetitions, which the field must
      // allow.
      for (std::size_t from = 0; from <= value.size(); ++repetition) {
        std::size_t const end = std::min(value.find(u'~', from), value.size());
        for (HBSerialKey<5> const& key : {pair.indexed, pair.unindexed}) {
          DBField const field(cursor.GetTableProxy().GetFieldCatalog(), key);
          DBData data;
          // The result is dropped on purpose: tests also enter what doesn't fit the type, such as
          // "x" in a number field, and want it stored like that.
          static_cast<void>(
              data.SetAsText(unistring(value.substr(from, end - from)), locale, field.GetDataType()));
          ASSERT_EQ(cursor.PutData(transaction, data, DBFieldSpec(orders, key, repetition), field), 0);
        }
        from = end + 1;
      }
    }
    ASSERT_EQ(transaction.Commit(), 0);
  }

  // Makes a single request with a single criterion and commits it, so that it can be parsed. The
  // first failure skips the later steps and is left in error. The set comes back even then, so
  // callers have to look at error before they use it.
  std::shared_ptr<DBRequestSet> MakeRequest(HBSerialKey<5> const& key, unistring const& criterion,
                                            Locale const& locale, DBError& error) {
    auto const requests = DBRequestSet::Create(*file, orders);
    DBTransaction transaction;
    DBRequestCursor request(requests);
    error = request.Create(transaction);
    DBField const field(file->GetTableProxy(orders).GetFieldCatalog(), key);
    DBData value;
    static_cast<void>(value.SetAsText(criterion, locale, field.GetDataType()));
    if (error == 0) error = request.PutData(transaction, value, DBFieldSpec(orders, key), field);
    if (error == 0) error = transaction.Commit();
    return requests;
  }

  // Gives the row numbers with blanks between them, less the number of rows that were there
  // before: with before = 60, rows 61 and 63 read "1 3". An empty list gives "0", which no row can
  // have as long as all are above before. A row below it would wrap around to a huge number, as
  // the difference is unsigned.
  static std::string ToText(DBAbstractRidList& rows, std::uint64_t before) {
    std::ostringstream text;
    DBRidListIter iterator(rows);
    for (HBSerialKey<9> row; iterator.NextRid(row);)
      text << (text.tellp() == 0 ? "" : " ") << row.GetValue() - before;
    return text.str().empty() ? "0" : text.str();
  }

  // What a criterion finds, or its error.
  std::string Find(HBSerialKey<5> const& key, unistring const& criterion, Locale const& locale,
                   DBAbstractRidList& among, std::uint64_t before) {
    // Errors come in two forms. A criterion that can't be entered or parsed gives its bare code,
    // so a line of the criteria file can expect one in place of rows. An error while searching
    // gets the word "error" before it, so it can't be taken for a row.
    DBError error;
    auto const requests = MakeRequest(key, criterion, locale, error);
    DBFind find(*file, orders);
    if (error == 0) error = find.Parse(requests);
    if (error != 0) return std::to_string(error.GetCode());
    Task task(137, Task::kCancellable, 0, 0);
    DBTempRidList found(*file);
    error = find.Find(found, among, task);
    // 401 is what a find returns when nothing matches. It isn't a failure here: the list is empty
    // then and reads "0".
    if (error != 0 && error != 401) return "error " + std::to_string(error.GetCode());
    return ToText(found, before);
  }

  // So many random criteria are tried for each table of values in IndexesAnswerLikeRows, which
  // also derives from it how many of them must have found something.
  static constexpr int kCriteria = 150;
  // Fields made so far. Each test has a fixture of its own, so this starts at 0 again.
  int count = 0;
};

// Cuts a line of the criteria file at each "|" and turns a backslash with n into a carriage
// return, which divides the lines of a field's text. "values text 0 | a\nb | c" gives three parts,
// the second with two lines. Any other backslash stays as it is, and a "|" can't be part of a
// value.
std::vector<std::string> Split(std::string const& line) {
  std::vector<std::string> parts(1);
  for (std::size_t i = 0; i < line.size(); ++i) {
    if (line[i] == '|') {
      parts.emplace_back();
    } else if (line[i] == '\\' && i + 1 < line.size() && line[i + 1] == 'n') {
      parts.back() += '\r';
      ++i;
    } else {
      parts.back() += line[i];
    }
  }
  for (std::string& part : parts) {
    // Where a part is empty or all blanks, nothing is found and the position is the largest number
    // there is: min brings it down to the size, so all blanks go. In the next line, adding 1 to
    // that number gives 0, which erases from the start and is harmless on what is empty by then.
    part.erase(0, std::min(part.find_first_not_of(' '), part.size()));
    part.erase(part.find_last_not_of(' ') + 1);
  }
  return parts;
}

// A set that has all records lends the list of its table. Who changes that chooses records for the set, and takes none from the table.
TEST_F(DBFindTest, ListsOfFoundSetsBelongToThem) {
  // These become rows 1 to 4, and the expected lists below are made of these numbers: Ann has 1
  // and 3, Ben 2 and Cid 4.
  for (char16_t const* const name : {u"Ann", u"Ben", u"Ann", u"Cid"}) AddOrder(name, u"1", u"1");
  DBPrivileges readers(*file, KUnknown);
  // Each account sees just the orders under its own name. So the list that is filtered by Ann's
  // access keeps 1 and 3.
  LimitRecords(readers, orders, {}, DBAccess::kView, u"Customer = Get ( AccountName )");
  ASSERT_EQ(readers.Commit(), 0);
  AddAccount(*file, u"Ann", u"x", HBSerialKey<7>(readers.GetKey()));
  ASSERT_EQ(file->SetShareable(true), 0);
  DBSession hers;
  std::shared_ptr<DBFileUser> ann;
  ASSERT_EQ(hers.OpenFileUser(ann, engine.GetPath(), nullptr, {u"Ann", u"x"}), 0);
  HBSerialKey<9> const second(2);
  DBTempRidList some(*file);
  // Rows 2 and 3, the other operand of the cases below. Taken from all four they leave "1 4", and
  // what both have in common is "2 3".
  some.AddRange(second, 2);
  DBError error;
  HBSerialKey<5> const customer(FieldOf(DBRecordCursor(*file, orders), u"Customer").GetKey());
  auto const requests = MakeRequest(customer, u"Cid", file->GetLocale(), error);
  ASSERT_EQ(error, 0);
  DBFind find(*file, orders);
  ASSERT_EQ(find.Parse(requests), 0);
  // Each change starts from a set that has all four records. Some take the list as their own
  // source, as in InvertRids and DiffRids, where the list must not be emptied before it is read.
  struct Case {
    std::function<void(DBAbstractRidList&)> change;
    std::string expected;
  } const cases[] = {
      {[](DBAbstractRidList& rows) { rows.Add(HBSerialKey<9>(1)); }, "1 2 3 4"},  // it has that already
      {[](DBAbstractRidList& rows) { rows.Clear(); }, "0"},
      {[&](DBAbstractRidList& rows) { rows.Remove(second); }, "1 3 4"},
      {[&](DBAbstractRidList& rows) { rows.AndRids(some); }, "2 3"},
      {[&](DBAbstractRidList& rows) { rows.PruneRids(some); }, "1 4"},
      {[&](DBAbstractRidList& rows) { rows.InvertRids(rows); }, "0"},
      {[&](DBAbstractRidList& rows) { rows.DiffRids(rows, some); }, "1 4"},
      {[&](DBAbstractRidList& rows) { rows.Copy(some); }, "2 3"},
      {[&](DBAbstractRidList& rows) { rows.FilterByAccess(*ann, orders); }, "1 3"},
      {[&](DBAbstractRidList& rows) { EXPECT_EQ(find.Find(rows), 0); }, "4"},
      {[](DBAbstractRidList& rows) { rows.Disassociate(); }, "1 2 3 4"},
  };
  // This set is made once and goes through all the changes one after another, unlike the fresh one
  // of each step. Nothing is asked of it but that the table keeps its four records.
  std::shared_ptr<DBRecordSet> const all = DBRecordSet::Create(*file, orders);
  for (Case const& step : cases) {
    std::shared_ptr<DBResultSet> const found = DBResultSet::Create(*file, orders);
    DBAbstractRidList& rows = found->GetRowIdList();
    step.change(rows);
    EXPECT_EQ(ToText(rows, 0), step.expected);
    // The reference that was fetched before the change and a list that is fetched after it must
    // agree, even where the set had to get a list of its own meanwhile.
    EXPECT_EQ(ToText(found->GetRowIdList(), 0), step.expected);
    // A set still counts as having all where the change took nothing away: adding row 1, which it
    // had, and Disassociate leave "1 2 3 4".
    EXPECT_EQ(found->IsMasterSet(), step.expected == "1 2 3 4");
    step.change(all->GetRowIdList());  // that one has all, whoever says what
    EXPECT_EQ(GetOrders(*file).size(), 4u) << step.expected;
  }
}

// Also its second change, and that of a set that had chosen its records before: whoever deletes all that are left would take others.
TEST_F(DBFindTest, OrdersFollowTheListOfTheirSet) {
  for (char16_t const* const name : {u"Ann", u"Ben", u"Cid", u"Dan"}) AddOrder(name, u"1", u"1");
  DBRecordCursor const last(*file, orders, HBSerialKey<9>(4));
  DBSortSpec backwards;
  backwards.Add({DBSortSpec::Entry::kDescending, DBFieldSpec(orders, FieldOf(last, u"Customer").GetKey())});
  // Walks with a new cursor each time, so it shows the order that the set has at that moment and
  // not one that an older cursor might remember.
  auto const walk = [&](std::shared_ptr<DBResultSet> const& set) {
    std::string names;
    for (DBRecordCursor order(set); order.GetNext();) names += Get(order, u"Customer");
    return names;
  };
  DBTempRidList some(*file);
  some.AddRange(HBSerialKey<9>(2), 2);
  // In the first round the set still has all records when it is sorted. In the second it has left
  // out row 4, Dan, and so has chosen its records already. Both must keep their order in step with
  // each later change.
  for (bool const isChosen : {false, true}) {
    auto const set = DBResultSet::Create(*file, orders);
    if (isChosen) set->Exclude(last, 1);
    ASSERT_EQ(set->Sort(backwards), 0);
    EXPECT_EQ(walk(set), isChosen ? "CidBenAnn" : "DanCidBenAnn");
    set->GetRowIdList().Remove(HBSerialKey<9>(1));
    EXPECT_EQ(walk(set), isChosen ? "CidBen" : "DanCidBen");
    // Replaces the rows by 2 and 3, Ben and Cid. They have to come out as "CidBen", in the order
    // that was set before, although the list that is copied knows of none.
    set->GetRowIdList().Copy(some);
    EXPECT_EQ(walk(set), "CidBen");
    // A row that comes in again takes its place by the sort, not by when it was added: Ann comes
    // last in descending order.
    set->GetRowIdList().Add(HBSerialKey<9>(1));
    EXPECT_EQ(walk(set), "CidBenAnn");
    // Who takes out what he has done goes on behind that.
    std::string done;
    // The row goes after its name was read and before the next step. If the cursor counted places
    // in a list that gets shorter, it would jump over Ben.
    for (DBRecordCursor order(set); order.GetNext(); set->GetRowIdList().Remove(order.GetRowKey()))
      done += Get(order, u"Customer");
    EXPECT_EQ(done, "CidBenAnn");
    EXPECT_TRUE(set->IsEmpty());
  }
}

// Long texts are more than their keys.
TEST_F(DBFindTest, TellsWhetherAValueExists) {
  // Both long texts begin with the same 300 letters and differ in the one after these, while a key
  // has at most 255 bytes. So their keys can't tell them apart, and the value itself has to be
  // compared.
  unistring const longText(300, u'x');
  AddOrder(u"Ada", u"1", u"1");
  AddOrder(longText + u"a", u"1", u"1");
  DBRecordCursor const cursor(*file, orders);
  DBField const field = FieldOf(cursor, u"Customer");
  // The key is made just as the index makes it, and the value goes along for the case that the key
  // isn't enough. Rows in except don't count as a place where the value exists.
  auto const exists = [&](unistring const& text, HBPosition const& except = {}) {
    DBData value;
    static_cast<void>(value.SetAsText(text, file->GetLocale()));
    HBKey<255> key;
    DBMetaTree::MakeIndexKey(key, value, field);
    return DBQuery::IsExisting(cursor, HBSerialKey<5>(field.GetKey()), key, except, &value);
  };
  EXPECT_TRUE(exists(u"ada"));
  EXPECT_FALSE(exists(u"Ben"));
  EXPECT_TRUE(exists(longText + u"a"));
  EXPECT_FALSE(exists(longText + u"b"));
  // A list in the temporary file that has row 1, the only one with "Ada". Without that row the
  // value is nowhere else, as when a record is checked for being unique against all others.
  HBPosition excepted;
  excepted.SetAnchor(file->GetTempFile(), HBKey<5>(0x7B));
  excepted.Put(HBSerialKey<9>(1), nullptr, 0);
  EXPECT_FALSE(exists(u"Ada", excepted));
}

// An index and the rows themselves give the same records, and they are the right ones.
TEST_F(DBFindTest, FindsWhatPeopleAskFor) {
  std::ifstream lines(std::string(kTestData) + "/find_criteria.txt");
  // Without this a file that can't be opened would give no lines, and the loop would end without
  // having asked for anything.
  ASSERT_TRUE(lines);
  std::map<std::string, DBDataType> const types = {{"text", kDataText},
                                                   {"number", kDataNumber},
                                                   {"date", kDataDate},
                                                   {"time", kDataTime},
                                                   {"timestamp", kDataTimeStamp}};
  Pair pair;
  Locale locale;
  // Filled anew by each line that starts with "values". It is null until then, so such a line has
  // to come before the first criterion.
  std::unique_ptr<DBTempRidList> records;
  // The rows of the current block are those after before, up to last. A first block of five values
  // has 0 and 5, a second one of three has 5 and 8: its rows 6 to 8 read as 1 to 3. This relies on
  // a table that was empty, with rows numbered one by one.
  std::uint64_t before = 0;
  std::uint64_t last = 0;
  int tested = 0;
  for (std::string line; std::getline(lines, line);) {
    // A comment needs the blank after its "#", because a criterion may begin with that sign
    // itself.
    if (line.empty() || line.starts_with("# ")) continue;
    std::vector<std::string> parts = Split(line);
    // The first part has the type and the number of the language, the others are one record each.
    // An unknown type makes at() throw, which ends the test. Each block has new fields, but its
    // records come into the same table, so finds are limited to the block's own rows.
    if (line.starts_with("values ")) {
      std::istringstream head(parts[0]);
      std::string word, type;
      int language = 0;
      head >> word >> type >> language;
      locale = Locale(static_cast<Locale::Type>(language));
      pair = AddPair(types.at(type), static_cast<Locale::Type>(language));
      std::vector<unistring> values;
      for (std::size_t i = 1; i < parts.size(); ++i) values.push_back(unistring::FromUTF8(parts[i]));
      AddRecords(pair, values, locale);
      records = std::make_unique<DBTempRidList>(*file);
      before = last;
      last += values.size();
      for (std::uint64_t row = before + 1; row <= last; ++row) records->Add(HBSerialKey<9>(row));
      continue;
    }
    ASSERT_EQ(parts.size(), 2u) << line;
    unistring const criterion = unistring::FromUTF8(parts[0]);
    // Both ways are compared with the file and not with each other, so an error that they share
    // shows up as well.
    EXPECT_EQ(Find(pair.indexed, criterion, locale, *records, before), parts[1]) << line << " (by index)";
    EXPECT_EQ(Find(pair.unindexed, criterion, locale, *records, before), parts[1]) << line << " (by rows)";
    ++tested;
  }
  // Guards against a criteria file that is cut short or read wrongly, which would otherwise pass
  // with few questions or none.
  EXPECT_GT(tested, 100);
}

// It may mean anything by that, also what stands for want of memory.
TEST_F(DBFindTest, OneRecordThatAFunctionRefusesHidesNoOthers) {
  constexpr QuadChar kId{"Find"};
  // Refuses the quantity 1 even though it has set a result, and answers 1 for the others. Of the
  // quantities 1, 2 and 3, the last two therefore match the criterion "1", and the find must
  // report these two without an error.
  auto const refuseOne = [](short, DBExpressionEnv const&, DBDataVect const& arguments,
                            DBData& result) -> short {
    result.SetAsNumber(FixPt(1));
    return arguments.AtAsNumber(0) == FixPt(1) ? kErrorOutOfMemory : 0;
  };
  ASSERT_EQ(DBExternalFunctions::RegisterExternalFunction(kId, 1, u"Refuse", u"Refuse ( number )", {}, 1, 1,
                                                          0, refuseOne),
            0);
  // Unstored, so the function is called while the find looks through the records, which is where
  // its error has to be put up with.
  AddFields({{u"Refused", kDataNumber, DBField::kUnstored, 0, u"Refuse ( Quantity )"}});
  for (char16_t const* const quantity : {u"1", u"2", u"3"}) AddOrder(u"Ann", quantity, u"1");
  DBQuickFind find(*file, file->GetLocale(), orders);
  find.AddFieldSpec({orders, FieldOf(DBRecordCursor(*file, orders), u"Refused").GetKey()});
  ASSERT_EQ(find.ParseString(u"1"), 0);
  auto const found = DBResultSet::Create(*file, orders);
  EXPECT_EQ(found->Find(find), 0);
  EXPECT_EQ(found->GetRowCount(), 2);
  // The function is registered through a static call and not with this file, so it would stay for
  // the tests that follow.
  DBExternalFunctions::UnRegisterExternalFunction(kId, 1);
}

// What has no end often ends in the year 9999.
TEST_F(DBFindTest, FindsTheLastDayAmongLaterOnes) {
  AddFields({{u"Ends", kDataDate, 0, 0, u"Date ( 12 ; 31 ; Quantity )"},
             {u"Unindexed", kDataDate, DBField::kNotIndexable, 0, u"Date ( 12 ; 31 ; Quantity )"}});
  // Rows 1, 2 and 3 end in 9999, 2000 and 5000. The last day stands first on purpose: later than
  // 2024 are 1 and 3, whatever the order in which they came.
  for (char16_t const* const year : {u"9999", u"2000", u"5000"}) AddOrder(u"Ann", year, u"1");
  DBFieldCatalog const& fields = file->GetTableProxy(orders).GetFieldCatalog();
  DBAbstractRidList& all = file->GetTableProxy(orders).GetMasterRecList();
  for (char16_t const* const name : {u"Ends", u"Unindexed"}) {
    HBSerialKey<5> const key(fields.GetKeyByName(name));
    EXPECT_EQ(Find(key, u">2024-05-07", Locale(Locale::kExact), all, 0), "1 3");
    EXPECT_EQ(Find(key, u"<2024-05-07", Locale(Locale::kExact), all, 0), "2");
  }
}

// One word may be as long as its text, as coded data are.
TEST_F(DBFindTest, LooksThroughLongWords) {
  // Just the field without an index is asked, as it is the matching against the whole text that
  // has to cope with the length.
  Locale const locale(Locale::kEnglish);
  Pair const pair = AddPair(kDataText, Locale::kEnglish);
  AddRecords(pair, {unistring(1'000'000, u'a')}, locale);
  DBTempRidList records(*file);
  records.Add(HBSerialKey<9>(1));
  EXPECT_EQ(Find(pair.unindexed, u"b", locale, records, 0), "0");
  EXPECT_EQ(Find(pair.unindexed, u"aa", locale, records, 0), "1");
  // Each "*" may stand for any run of letters, so a matcher that tried all ways to divide a
  // million of them would not come to an end in any useful time.
  EXPECT_EQ(Find(pair.unindexed, u"*a*b", locale, records, 0), "0");
  // 30,000 times "*a" fits easily into a million letters, so it is found. With a "b" behind it
  // there is no match, the harder case, since no way of placing the stars succeeds early. A
  // matcher that calls itself for each star would also go 30,000 calls deep.
  unistring longPattern;
  for (int i = 0; i < 30'000; ++i) longPattern += u"*a";
  EXPECT_EQ(Find(pair.unindexed, longPattern, locale, records, 0), "1");
  EXPECT_EQ(Find(pair.unindexed, longPattern + u"b", locale, records, 0), "0");
}

// In a large table most records are kept back by the bytes of their values, and values that come again are not read anew.
TEST_F(DBFindTest, FindsAmongManyRecords) {
  constexpr int kRecords = 21000;
  Locale const locale(Locale::kEnglish);
  struct {
    DBDataType type;
    std::vector<unistring> values;
    std::vector<char16_t const*> criteria;
  } const tables[] = {{kDataText,
                       {u"red", u"Red wine", u"", u"blue", u"bluer", unistring(100, u'r'), u"R\u00E9d",
                        u"b-lue", u"rot\rred", u"R E D"},
                       {u"red", u"=blue", u"r*d", u">blue", u"b...c", u"=", u"zzz", u"==red", u"\"RED\"",
                        u"=r\u00E9d", u"*"}},
                      {kDataNumber,
                       {u"1", u"20", u"", u"3.5", u"x", u"-4", u"007"},
                       {u"1", u"<3", u"2...20", u"=", u"7", u"?", u"2#"}}};
  for (auto const& table : tables) {
    // One repetition is enough here, as none of these values has a "~".
    Pair const pair = AddPair(table.type, Locale::kEnglish, 1);
    std::uint64_t const before = file->GetTableProxy(orders).GetRowCount();
    std::vector<unistring> values;
    // Mixes the values without chance. For the ten texts, i = 0, 1 and 2 take numbers 0, 7 and 4,
    // and the pattern moves by one every 13 records. For the seven numbers i * 7 drops out, so the
    // same value comes 13 times in a row before the next one starts.
    for (int i = 0; i < kRecords; ++i)
      values.push_back(table.values[static_cast<std::size_t>(i * 7 + i / 13) % table.values.size()]);
    AddRecords(pair, values, locale);
    DBTransaction transaction;
    DBRecordCursor cursor(*file, orders, HBSerialKey<9>(before + 700));
    ASSERT_EQ(cursor.Delete(transaction, 3), 0);
    ASSERT_EQ(transaction.Commit(), 0);
    // What is not committed yet counts, too.
    cursor.Set(HBSerialKey<9>(before + 900));
    for (HBSerialKey<5> const& key : {pair.indexed, pair.unindexed}) {
      DBField const field(cursor.GetTableProxy().GetFieldCatalog(), key);
      DBData value;
      static_cast<void>(
          value.SetAsText(table.type == kDataText ? u"zzz" : u"7", locale, field.GetDataType()));
      // The transaction stays open during the finds below. No record was given "zzz" by the values
      // above, so that criterion can find this one alone, and the check against "0" fails if
      // uncommitted values are left out.
      ASSERT_EQ(cursor.PutData(transaction, value, DBFieldSpec(orders, key), field), 0);
    }
    // All records of the table are searched, so in the second round those of the first take part
    // too, with nothing in the new fields. Both ways have to treat them alike, above all for "=".
    DBRidList& records = file->GetTableProxy(orders).GetMasterRecList();
    for (char16_t const* const criterion : table.criteria) {
      std::string const found = Find(pair.indexed, criterion, locale, records, 0);
      EXPECT_NE(found, "0") << unistring(criterion).ToUTF8();
      // Compared with == so that a failure names the criterion alone. EXPECT_EQ would print both
      // lists, with thousands of row numbers each.
      EXPECT_TRUE(found == Find(pair.unindexed, criterion, locale, records, 0))
          << unistring(criterion).ToUTF8();
    }
  }
}

// An import looks for the record of each line, and changes another field of it.
TEST_F(DBFindTest, ReadsNoRecordsWhoseFieldIsAsTheIndexHasIt) {
  constexpr int kRecords = 10001;  // so many are read with progress
  DBTransaction transaction;
  DBRecordCursor cursor(*file, orders);
  for (int i = 0; i < kRecords; ++i) {
    ASSERT_EQ(cursor.Create(transaction), 0);
    ASSERT_EQ(Put(cursor, transaction, u"Customer", u"Oslo"), 0);
  }
  ASSERT_EQ(transaction.Commit(), 0);
  // Goes down to row 1, so the cursor stands there afterwards and the next change, to "Rome", is
  // made in that record. All of this remains uncommitted: every record has changed, but just one
  // of them in the field that is searched.
  for (std::uint64_t row = kRecords; row != 0; --row) {
    cursor.Set(HBSerialKey<9>(row));
    ASSERT_EQ(Put(cursor, transaction, u"Price", u"5"), 0);
  }
  ASSERT_EQ(Put(cursor, transaction, u"Customer", u"Rome"), 0);
  // Counts how often a task begins to show progress. Reading all 10001 records would do that, so a
  // count of 0 tells that the find took the index's word for those whose customer hasn't changed.
  struct : TaskHandler {
    void Reset(Task&) override { ++count; }
    int count = 0;
  } window;
  HBSerialKey<5> const customer(FieldOf(cursor, u"Customer").GetKey());
  DBRidList& records = file->GetTableProxy(orders).GetMasterRecList();
  Thread::CurrentThread()->SetTaskHandler(&window);
  EXPECT_EQ(Find(customer, u"==Rome", Locale(), records, 0), "1");
  // The thread has a bare pointer to a local object, so it must be taken back before that one
  // goes.
  Thread::CurrentThread()->SetTaskHandler(nullptr);
  EXPECT_EQ(window.count, 0);
}

// A session may not have heard yet that a field has another language or type, and keys in its index that differ.
TEST_F(DBFindTest, FollowsFieldsThatOthersChange) {
  Locale const locale(Locale::kEnglish);
  Pair const texts = AddPair(kDataText, Locale::kEnglish, 1);
  AddRecords(texts, {u"\u00D6l", u"Oslo", u"12", u"5", u"123"}, locale);
  DBSession others;
  std::shared_ptr<DBFileUser> user = OpenSecond(others);
  DBRidList& records = file->GetTableProxy(orders).GetMasterRecList();
  // The change is made by the second session, and this one isn't told of it. The find itself has
  // to notice.
  auto const change = [&](auto&& act) { EditField(*user, orders, texts.indexed, act); };
  // Asked before any change, so that there is an index with keys by the English rules. Swedish has
  // Ö as a letter of its own and makes other keys, which a criterion with an English key would
  // miss.
  EXPECT_EQ(Find(texts.indexed, u"\u00F6l", locale, records, 0), "1");
  EXPECT_EQ(Find(texts.indexed, u"12", locale, records, 0), "3 5");
  change([](DBField& field) { field.SetIndexLanguage(Locale::kSwedish); });
  EXPECT_EQ(Find(texts.indexed, u"\u00F6l", locale, records, 0), "1");
  change([](DBField& field) { field.SetDataType(kDataNumber); });
  // As text, "12" also finds what begins with it, so 123 in row 5 came along. As a number it has
  // to be equal, which leaves row 3.
  EXPECT_EQ(Find(texts.indexed, u"12", locale, records, 0), "3");
}

// A find that was made ready before may run after the fields have changed, whoever has heard of that first.
TEST_F(DBFindTest, RunsAgainWhenItsFieldsHaveChanged) {
  Locale const locale(Locale::kEnglish);
  Pair const texts = AddPair(kDataText, Locale::kEnglish, 1);
  AddRecords(texts, {u"\u00D6l", u"Oslo", u"12", u"5", u"123"}, locale);
  DBError error;
  auto const requests = MakeRequest(texts.indexed, u"\u00F6l", locale, error);
  DBFind find(*file, orders);
  // Parsed once, while the field is still English, and then run twice without being parsed again.
  ASSERT_EQ(find.Parse(requests), 0);
  DBTempRidList found(*file);
  EXPECT_EQ(find.Find(found), 0);
  EXPECT_EQ(ToText(found, 0), "1");
  SetIndexLanguage(*file, orders, texts.indexed, Locale::kSwedish);
  // Another find comes first, so the change is already known when the older one runs again. That
  // one can't rely on being the first to hear of it, and must see for itself that what it prepared
  // is out of date.
  EXPECT_EQ(Find(texts.indexed, u"\u00F6l", locale, file->GetTableProxy(orders).GetMasterRecList(), 0), "1");
  EXPECT_EQ(find.Find(found), 0);
  EXPECT_EQ(ToText(found, 0), "1");
}

// Somebody types the next letter while he is told how far it is.
TEST_F(DBFindTest, FindsByTheRequestsThatItBeganWith) {
  Locale const locale(Locale::kEnglish);
  Pair const texts = AddPair(kDataText, Locale::kEnglish, 1);
  AddRecords(texts, {u"Oslo", u"Rome", u"Oslo"}, locale);
  DBError error;
  auto const requests = MakeRequest(texts.unindexed, u"Oslo", locale, error);
  auto const others = MakeRequest(texts.unindexed, u"Rome", locale, error);
  struct : TaskHandler {
    bool Continue(Task&) override {
      // The function is taken out before it is called. It runs finds itself, which may come back
      // to this place, and would start over without end if it were still there.
      if (type) std::exchange(type, nullptr)();
      return true;
    }
    std::function<void()> type;
  } window;
  DBFind find(*file, orders);
  ASSERT_EQ(find.Parse(requests), 0);
  window.type = [&] {
    // While the outer find runs, new requests are refused, and Clear doesn't take the old ones
    // from it: the same find, run within itself, still gives both rows with Oslo.
    EXPECT_EQ(find.Parse(others), kErrorInUse);
    find.Clear();
    DBTempRidList same(*file);
    EXPECT_EQ(find.Find(same), 0);
    EXPECT_EQ(ToText(same, 0), "1 3");
    // The field that changes is not even the one that is searched. After that the find can't be
    // started a second time while the first run goes on, but that first run ends with its rows as
    // if nothing had happened.
    SetIndexLanguage(*file, orders, texts.indexed, Locale::kSwedish);
    EXPECT_EQ(find.Find(same), kErrorInUse);
  };
  DBTempRidList found(*file);
  Thread::CurrentThread()->SetTaskHandler(&window);
  EXPECT_EQ(find.Find(found), 0);
  Thread::CurrentThread()->SetTaskHandler(nullptr);
  // Shows that the handler was called at all. Otherwise none of the checks in it would have run,
  // and the test would pass for nothing.
  EXPECT_FALSE(window.type);
  EXPECT_EQ(ToText(found, 0), "1 3");
  // Once the run is over the find takes new requests again, and the refusals from before have left
  // nothing behind.
  EXPECT_EQ(find.Parse(others), 0);
  EXPECT_EQ(find.Find(found), 0);
  EXPECT_EQ(ToText(found, 0), "2");
}

// Changed back, it has the time of day again.
TEST_F(DBFindTest, FindsThePartOfAMomentThatItsFieldMeansByNow) {
  Locale const locale = file->GetLocale();
  Pair const moments = AddPair(kDataTimeStamp, Locale::kEnglish);
  AddRecords(moments, {u"5/7/2024 8:30", u"5/7/2024 0:00", u"12/31/1999 23:59:59"}, locale);
  // The steps build on each other, as each changes the type that the one before has set. The last
  // is the same as the first: if a date or a time had cut the stored value down, 8:30 would not
  // come back. What first has is the text that record 1 shows in each type.
  struct {
    DBDataType type;
    char16_t const* wanted;
    char const* found;
    char const* first;
  } const cases[] = {{kDataTimeStamp, u"5/7/2024 8:30", "1", "5/7/2024 8:30"},
                     {kDataDate, u"5/7/2024", "1 2", "5/7/2024"},
                     {kDataTime, u"23:00...", "3", "8:30:00"},
                     {kDataTimeStamp, u"5/7/2024 8:30", "1", "5/7/2024 8:30"}};
  for (HBSerialKey<5> const& key : {moments.indexed, moments.unindexed}) {
    unistring const name = file->GetTableProxy(orders).GetFieldCatalog().GetMemberName(key);
    for (auto const& c : cases) {
      SCOPED_TRACE(name.ToUTF8() + " of type " + std::to_string(c.type));
      ChangeField(name.c_str(), [&](DBField& field) { field.SetDataType(c.type); });
      DBTableProxy& table = file->GetTableProxy(orders);
      EXPECT_EQ(Find(key, c.wanted, locale, table.GetMasterRecList(), 0), c.found);
      EXPECT_EQ(Get(DBRecordCursor(*file, orders, HBSerialKey<9>(1)), name.c_str()), c.first);
    }
  }
}

// An older release filed whole timestamps as unreadable where their field had become one of dates or times.
TEST_F(DBFindTest, FindsWhatAnOlderReleaseHasFiledOtherwise) {
  Locale const locale = file->GetLocale();
  Pair const moments = AddPair(kDataText, Locale::kEnglish);
  AddRecords(moments, {u"5/7/2024 8:30", u"soon", u"12/31/1999 23:59:59", u"5/7/2024 9:00"}, locale);
  unistring const name = file->GetTableProxy(orders).GetFieldCatalog().GetMemberName(moments.indexed);
  // Asks the file for its table in every call, because the file is opened anew between them.
  auto const find = [&](unistring const& criterion) {
    return Find(moments.indexed, criterion, locale, file->GetTableProxy(orders).GetMasterRecList(), 0);
  };
  struct {
    DBDataType type;
    char16_t const* wanted;
    char const* found;
  } const cases[] = {{kDataDate, u"5/7/2024", "1 4"}, {kDataTime, u"23:00...", "3"}};
  for (auto const& c : cases) {
    ChangeField(name.c_str(), [&](DBField& field) { field.SetDataType(c.type); });
    // Besides checking the answer, this find sees to it that there is an index for the new type,
    // whose entries can then be exchanged.
    ASSERT_EQ(find(c.wanted), c.found);
    DBIndexTree index(file->GetMainFile(), orders, moments.indexed);
    HBPosition entries;
    ASSERT_TRUE(index.GetIndexPosition(entries, DBIndexTree::kByValue));
    // The keys are gathered first and deleted afterwards, since the position that walks through
    // the entries is also the one that deletes them.
    std::vector<HBKey<255>> keys;
    for (HBKey<255> key; entries.GetNext(key) != HBPosition::kNoNode;) keys.push_back(key);
    for (HBKey<255> const& key : keys) entries.Delete(key);
    DBIndexChanges older;
    // Puts all four rows under one and the same key, so the index no longer tells the three
    // readable moments from "soon".
    for (std::uint64_t row = 1; row <= 4; ++row)
      older.Add(DBIndexTree::kByValue, std::string_view("\xFE\xFF", 2), row, true);
    index.Apply(older);
    // Opened anew, the file has to find out from the index alone that its entries are of the older
    // kind. Then dates and times are found again, and "?" has just row 2, which is no moment in
    // any type.
    Reopen();
    EXPECT_EQ(find(c.wanted), c.found);
    EXPECT_EQ(find(u"?"), "2");
    // What can't be read is no reason to build it again.
    Reopen();
    // The count is compared with itself, as other tests may have added to it. An index that is
    // dropped at every opening would give the right answers too, but build itself again each time.
    std::uint64_t const drops = DBIndexTree::GetDropCount();
    EXPECT_EQ(find(c.wanted), c.found);
    EXPECT_EQ(DBIndexTree::GetDropCount(), drops);
  }
}

// There it stood in 1807, where other records may well belong.
TEST_F(DBFindTest, FindsTheLastDayInFilesOfAnOlderRelease) {
  AddFields({{u"Last day", kDataDate, 0, 0, u"Date ( 12 ; 31 ; Quantity )"},
             {u"Last moment", kDataTimeStamp, 0, 0, u"Timestamp ( Date ( 12 ; 31 ; Quantity ) ; 86399 )"}});
  // Row 1 has the last day there is, row 2 really is of 1807. The second one makes sure that a
  // true value of that year isn't taken for a misplaced one.
  for (char16_t const* const year : {u"9999", u"1807"}) AddOrder(u"Ann", year, u"1");
  for (char16_t const* const name : {u"Last day", u"Last moment"}) {
    HBSerialKey<5> const key(file->GetTableProxy(orders).GetFieldCatalog().GetKeyByName(name));
    auto const find = [&](char16_t const* criterion) {
      return Find(key, criterion, Locale(Locale::kExact), file->GetTableProxy(orders).GetMasterRecList(), 0);
    };
    ASSERT_EQ(find(u">2024-05-07"), "1");
    DBIndexTree index(file->GetMainFile(), orders, key);
    HBPosition entries;
    ASSERT_TRUE(index.GetIndexPosition(entries, DBIndexTree::kByValue));
    HBKey<255> last;
    // Goes through to the last entry. Of the two years 9999 has the higher key, so this is the one
    // of row 1.
    for (HBKey<255> next; entries.GetNext(next) != HBPosition::kNoNode;) last = next;
    std::string bytes(reinterpret_cast<char const*>(last.GetKeyString()) + 2, last.Length() - 1u);
    DBIndexChanges older;
    // Takes row 1 from its key and files it under one that differs in its first three bytes. The
    // removal has to come first, as replace changes the bytes in place.
    older.Add(DBIndexTree::kByValue, bytes, 1, false);
    older.Add(DBIndexTree::kByValue, bytes.replace(0, 3, "\x9C\x3F\x1F"), 1, true);
    // The two changes have different keys and were added without regard to their order, unlike the
    // four rows under one key in the test before.
    older.Sort();
    index.Apply(older);
    Reopen();
    EXPECT_EQ(find(u">2024-05-07"), "1");
    Reopen();
    std::uint64_t const drops = DBIndexTree::GetDropCount();
    // Row 1 must be gone from the early dates, while row 2 stays there. The index was put right at
    // the opening before, so neither of them may cause another drop.
    EXPECT_EQ(find(u"<2024-05-07"), "2");
    EXPECT_EQ(DBIndexTree::GetDropCount(), drops);
  }
}

// A find may have been made before others delete its table: then there is none, and not one without a match.
// With an index that was made meanwhile.
TEST_F(DBFindTest, FindsRecordsThatAnEarlierReleaseHasHidden) {
  AddOrder(u"Ann", u"3", u"7");
  AddOrder(u"Ben", u"2", u"5");
  HBSerialKey<5> const customer(FieldOf(DBRecordCursor(*file, orders), u"Customer").GetKey());
  auto const find = [&] {
    return Find(customer, u"Ann", file->GetLocale(), file->GetTableProxy(orders).GetMasterRecList(), 0);
  };
  HBKey<15> records;
  records.Concat(orders, KItems);
  HideNodes(*file->GetMainFile(), records);
  // While the file stays open the hidden records are not found. Opening it again brings them back,
  // and the index must have them then as well, not just the list of orders.
  EXPECT_EQ(find(), "0");
  Reopen();
  EXPECT_EQ(find(), "1");
  EXPECT_EQ(GetOrders(*file), (Orders{"1 Ann 3 x 7 = 21", "2 Ben 2 x 5 = 10"}));
}

// The find is parsed while the table exists and run after a second session has deleted it. The
// result must be an error that names the cause, since an empty list would read as if nobody
// matched.
TEST_F(DBFindTest, TellsThatTheTableHasGone) {
  AddOrder(u"Ada", u"1", u"1");
  DBError error;
  auto const requests =
      MakeRequest(HBSerialKey<5>(FieldOf(DBRecordCursor(*file, orders), u"Customer").GetKey()), u"ada",
                  file->GetLocale(), error);
  DBFind find(*file, orders);
  ASSERT_EQ(find.Parse(requests), 0);
  DBSession others;
  std::shared_ptr<DBFileUser> user = OpenSecond(others);
  DBSchema schema(*user);
  ASSERT_EQ(schema.Open(), 0);
  ASSERT_EQ(schema.GetTableCatalog().Open(), 0);
  ASSERT_EQ(DBTable(schema.GetTableCatalog(), orders).Delete(), 0);
  ASSERT_EQ(schema.Commit(), 0);
  // Here this session takes over the changed schema, so the find meets a table that is already
  // gone from it.
  file->FollowSchema();
  DBTempRidList found(*file);
  EXPECT_EQ(find.Find(found), kErrorNoTable);
}

// A disk that fails ends the temporary file, which has all lists and orders: that must not look like an answer. What was entered needs none.
TEST_F(DBFindTest, TellsThatTheTemporaryFileIsGone) {
  AddFields({{u"Rate", kDataNumber, DBField::kGlobal}});
  AddOrder(u"Ada", u"1", u"1");
  // This entry is begun before the temporary file fails and finished after it, which shows what
  // can still be saved.
  DBTransaction entered;
  DBRecordCursor entry(*file, orders);
  ASSERT_EQ(entry.Create(entered), 0);
  ASSERT_EQ(Put(entry, entered, u"Customer", u"Ben"), 0);
  DBError error;
  auto const requests =
      MakeRequest(HBSerialKey<5>(FieldOf(DBRecordCursor(*file, orders), u"Customer").GetKey()), u"ada",
                  file->GetLocale(), error);
  DBFind find(*file, orders);
  ASSERT_EQ(find.Parse(requests), 0);
  auto const records = DBRecordSet::Create(*file, orders);
  DBSortSpec order;
  order.Add({DBSortSpec::Entry::kAscending,
             DBFieldSpec(orders, FieldOf(DBRecordCursor(*file, orders), u"Customer").GetKey())});
  // Ends the temporary file with the error that a failing disk would give. Everything below has to
  // report this very code and not one of its own.
  file->GetTempFile()->ForceClose(kErrorReadWrite);
  DBTempRidList found(*file);
  EXPECT_EQ(find.Find(found), kErrorReadWrite);
  EXPECT_EQ(records->Sort(order), kErrorReadWrite);
  // A sort that failed must not leave the set marked as sorted, or its rows would be shown in an
  // order that they don't have.
  EXPECT_EQ(records->GetRowOrder(), DBRowSet::kUnsorted);
  DBTransaction asked;
  EXPECT_EQ(DBRequestCursor(requests).Create(asked), kErrorReadWrite);
  // Whoever has walked a list to its end goes by this.
  EXPECT_FALSE(file->IsOpen());
  EXPECT_EQ(file->WhyClosed(), kErrorReadWrite);

  // A global field can't take a value any more and tells why. The failure must not spoil the
  // transaction, which goes on with an ordinary field next.
  EXPECT_EQ(Put(entry, entered, u"Rate", u"2"), kErrorReadWrite);

  EXPECT_EQ(Put(entry, entered, u"Quantity", u"5"), 0);
  EXPECT_EQ(entered.Commit(), 0);
  // Record 2 has all that was entered before and after the failure. Its price was never given,
  // hence the gap and the sum of 0.
  EXPECT_EQ(GetOrders(*file), (Orders{"1 Ada 1 x 1 = 1", "2 Ben 5 x  = 0"}));
}

// Whatever is asked, an index leaves nothing out and adds nothing. Long values decide by their ends, which no
// key has.
TEST_F(DBFindTest, IndexesAnswerLikeRows) {
  // A fixed seed gives the same values and criteria in every run, so a criterion that fails can be
  // tried again. Adding to a table or changing the order of calls shifts all that come after it.
  std::mt19937 random(3);
  // Joins between one and most parts, each chosen by chance, so many criteria make no sense. That
  // is intended: both ways must then refuse them alike.
  auto const pick = [&](std::vector<unistring> const& parts, unsigned most) {
    unistring text;
    for (unsigned count = 1 + random() % most; count > 0; --count) text += parts[random() % parts.size()];
    return text;
  };
  unistring const longOne(130, u'x');
  struct {
    DBDataType type;
    Locale::Type language;
    std::vector<unistring> values;
    std::vector<unistring> criteria;
  } const tables[] = {
      {kDataText,
       Locale::kEnglish,
       {u"ab", u"b", u"c", u"á", u" ", u" ", u"\r", u"-", u"'", u"1", u"™", longOne, u"~", u"\u00AD"},
       {u"ab", u"b", u"c", u"á", u" ", u"*", u"@", u"#", u"\"", u"=", u"<", u"...", u"-", u"'", u"tm", u"!",
        longOne, u"\u00AD"}},
      {kDataText,
       Locale::kSwedish,
       {u"å", u"a", u"a\u030A", u"ö", u"o", u" ", u"~"},
       {u"å", u"a", u"ö", u"o", u" ", u"*", u"\"", u">=", u"..."}},
      {kDataText,
       Locale::kJapanese,
       {u"東", u"京", u"カ", u"か", u"ー", u"ド", u"a", u" ", u"ｶ", u"゛", u"ﾞ"},
       {u"東", u"京", u"カ", u"ー", u"a", u" ", u"*", u"@", u"~", u"\"", u"=", u"ﾞ"}},
      {kDataNumber,
       Locale::kEnglish,
       {u"1", u"2", u"0", u"-", u".", u"e", u"~", u"x", u",", u"１", u"．", u"١"},
       {u"1", u"2", u"0", u"-", u".", u"...", u"<", u">=", u"*", u"#", u"x", u"!", u"=", u"１", u"．", u"١"}},
      {kDataTime,
       Locale::kGerman,
       {u"0:00:01", u"-0:00:01", u"-0:30", u"-1:00", u"0:30", u"0:00", u"-0:00:01,5"},
       {u"-0:30", u"-0:00:01", u"-", u"...", u">", u"<=", u"=", u",5", u"{", u"}"}},
      {kDataTime,
       Locale::kEnglish,
       {u"1:15", u"2:30", u"12:15", u"0:05", u"25:15", u"-1:30", u"15:15:30", u"3:02", u"3:30:05.5"},
       {u"1", u"2:", u"30", u":15", u"*", u"*:", u"{1..3}", u"-", u" PM", u" *", u"...", u"<", u">=", u"."}},
  };
  int found = 0;
  for (auto const& table : tables) {
    Locale const locale(table.language);
    Pair const pair = AddPair(table.type, table.language);
    std::vector<unistring> values;
    // Up to five parts can all be "~", which makes six repetitions, just as many as AddPair allows
    // by default. Times are taken one by one, as several in a row would hardly read as a time.
    for (int i = 0; i < 60; ++i) values.push_back(pick(table.values, table.type == kDataTime ? 1 : 5));
    std::uint64_t const before = file->GetTableProxy(orders).GetRowCount();
    AddRecords(pair, values, locale);
    DBTempRidList records(*file);
    records.AddRange(HBSerialKey<9>(before + 1), 60);
    for (int i = 0; i < kCriteria; ++i) {
      unistring const criterion = pick(table.criteria, 5);
      // Compared as text, so it covers rows as well as errors. A criterion that one way refuses
      // and the other answers counts as a difference.
      std::string const byIndex = Find(pair.indexed, criterion, locale, records, before);
      EXPECT_EQ(byIndex, Find(pair.unindexed, criterion, locale, records, before))
          << table.type << " " << table.language << " " << criterion.ToUTF8();
      // A single row, "0" and the bare code of a refused criterion have no blank and don't count.
      found += byIndex.find(' ') != std::string::npos;
    }
  }
  // With 150 criteria for each of six tables, more than 75 of 900 have to count. If nearly all
  // were refused or found nothing, the comparison would be worth little.
  EXPECT_GT(found, kCriteria / 2);
}

// The index grows with the records, until its pages end amid the lists of some values.
TEST_F(DBFindTest, FindsValuesThatSeveralRecordsHave) {
  constexpr std::size_t kValues = 1000;
  Pair const pair = AddPair(kDataText, Locale::kEnglish);
  Task task(137, Task::kCancellable, 0, 0);
  // What the finds should give: all has each row whose value comes more than once, and later has
  // the same without the first row of each value.
  DBTempRidList records(*file), all(*file), later(*file);
  std::uint64_t last = 0;
  for (std::size_t copy = 0; copy < 3; ++copy) {
    std::vector<unistring> values;
    for (std::size_t i = 0; i < kValues; ++i) {
      // 7 and 1000 have no common divisor, so each value from 0 to 999 comes once per copy, but
      // scattered: 0, 7, 14 and so on, with 1 at i = 143. The index has to put new rows in
      // everywhere and not just at its end.
      std::size_t const value = i * 7 % kValues;
      // Every third value is entered in the first copy and never again. That makes 1000 records at
      // first and 666 in each later copy.
      bool const isAlone = value % 3 == 0;
      if (isAlone && copy != 0) continue;
      // Some have a second line, which all of these share.
      values.push_back((value % 4 == 1 ? u"Oslo\r" : u"") + unistring(20, u'a') +
                       FixPt(value).AsUnistring(file->GetLocale()));
      // The number is foretold, as the records are made after this loop, in the same order and in
      // a table that was empty.
      HBSerialKey<9> const row(++last);
      records.Add(row);
      if (!isAlone) all.Add(row);
      if (copy != 0) later.Add(row);
    }
    AddRecords(pair, values, file->GetLocale());
    for (HBSerialKey<5> const& field : {pair.indexed, pair.unindexed}) {
      for (auto const& [kind, rows] :
           {std::pair(DBFinder::kFindDuplicates, &all), {DBFinder::kFindDupsMinusFirst, &later}}) {
        DBTempRidList found(*file);
        ASSERT_EQ(DBFinder(DBFieldSpec(orders, field), kind).Find(*file, found, records, task), 0);
        // There are no duplicates yet, although all already has rows that will get some, so there
        // is nothing to compare. From here on records are added to an index that exists.
        if (copy == 0) continue;  // its find has made the index
        // The shared line "Oslo" must not count. Value 9 has it and comes once, as it can be
        // divided by 3, so it may be in neither list.
        EXPECT_EQ(ToText(found, 0), ToText(*rows, 0)) << (field == pair.indexed ? "by index" : "by rows");
      }
    }
  }
}

// A date or time is written back complete, and reads as the same one.
TEST(DBRequestValidatorTest, CompletesDatesAndTimes) {
  struct {
    DBDataType type;
    char16_t const* typed;
    char16_t const* written;
  } const cases[] = {
      {kDataDate, u"1/1/2019", u"1/1/2019"},
      {kDataDate, u" {1..}/*/2019", u"{1..}/*/2019"},
      {kDataDate, u">=//", u">=//"},
      {kDataDate, u"1/1/2019...", u"1/1/2019..."},
      {kDataDate, u"monday", u"Monday"},
      {kDataTime, u"10:30", u"10:30:*"},
      {kDataTime, u"10:30:15", u"10:30:15.*"},
      {kDataTime, u"30.5", u"30.5"},
      {kDataTime, u"5.5", u"05.5"},
      {kDataTime, u"-1:30", u"-1:30:*"},
      {kDataTime, u"3:15 PM", u"3:15:*PM"},
      {kDataTime, u"3:15 *", u"3:15:* *"},
      {kDataTimeStamp, u"5/15/2019", u"5/15/2019 *:*:*"},
      {kDataTimeStamp, u"// 10:00", u"// 10:00:*"},
      {kDataDate, u"1/1/2019... =5/1/2019", u">=1/1/2019 5/1/2019"},
  };
  for (auto const& test : cases) {
    DBData value;
    static_cast<void>(value.SetAsText(unistring(test.typed), Locale(Locale::kEnglish), test.type));
    // The second pass takes what the first has written. "10:30" becomes "10:30:*" and has to stay
    // like that, or a request would change each time it is checked.
    for (int pass = 0; pass < 2; ++pass) {
      EXPECT_EQ(DBRequestValidator(value, test.type, false, true).Validate(), 0)
          << value.GetAsText().AsUnistring().ToUTF8();
      EXPECT_EQ(value.GetAsText().AsUnistring().ToUTF8(), unistring(test.written).ToUTF8());
    }
  }
}

}  // namespace
}  // namespace Velmar
