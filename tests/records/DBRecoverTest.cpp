#include <filesystem>
#include <fstream>
#include <random>

#include "../btree/HiddenNodes.h"
#include "../files/Accounts.h"
#include "../support/Bytes.h"
#include "../support/Killed.h"
#include "DBAuthFile.h"
#include "DBCalc.h"
#include "DBDamagedFile.h"
#include "DBFileReference.h"
#include "DBLogger.h"
#include "DBPrivileges.h"
#include "DBRelation.h"
#include "DBUserAccount.h"
#include "DBValueList.h"
#include "EndingTask.h"
#include "Shop.h"
#include "support/ApplicationInfo.h"
#include "support/Task.h"

namespace Velmar {
namespace {

class DBRecoverTest : public Shop {
protected:
  HBPosition At(std::initializer_list<HBKey<5>> const& path) const {
    HBPosition position(file->GetMainFile(), KNull);
    for (HBKey<5> const& key : path) EXPECT_TRUE(position.GetAnchor(position, key));
    return position;
  }
  // The lines that the recovery writes, without what stands before their texts.
  std::string Recover(std::uint32_t options = RecoverInfo::kEverything) {
    UniversalPath const path = engine.GetPath("Recover.log");
    {
      DBLogger logger(path, false);
      logger.SetOptions(logger.GetOptions() &
                        ~(DBLogger::kWithTime | DBLogger::kWithFileName | DBLogger::kWithCode));
      RecoverInfo info(&logger);
      info.ClearRecoverBits();
      info.AddOptions(options);
      Task task(0, Task::kCancellable, 0, 0);
      file->Recover(task, info);
      counts = info.GetCounts();
    }
    return ReadFile(path);
  }
  // One whose accounts nobody believes, so that it opens only for this.
  void RecoverTampered() {
    ASSERT_EQ(session.CloseFileUser(file), 0);
    ASSERT_EQ(session.OpenFileUser(file, engine.GetPath()), 808);
    ASSERT_EQ(session.OpenFileUser(file, engine.GetPath(), nullptr, DBAuthenticationInfo::EmptyInfo(),
                                   HBFile::kOpenForRecover | HBFile::kOpenIgnoreConvAndTampering),
              0);
    Recover();
    Reopen();
  }
  // Those whose customer is named after their number, in whatever field.
  int CountWholeOrders() const {
    int found = 0;
    DBRecordCursor cursor(*file, orders);
    DBFieldCatalog& fields = cursor.GetTableProxy().GetFieldCatalog();
    while (cursor.GetNext()) {
      bool isWhole = false;
      for (DBCatalog::DBMemberIterator field(fields, DBCatalog::kByKey); field.Next();) {
        DBData value;
        DBField const own(fields, field.CurrentKey());
        static_cast<void>(cursor.GetData(value, DBFieldSpec(orders, own.GetKey()), own));
        isWhole |=
            value.GetAsText().AsUnistring().ToUTF8() == "c" + std::to_string(cursor.GetRowKey().GetValue());
      }
      found += isWhole;
    }
    return found;
  }
  RecoverInfo::Counts counts;
};

// Their page also ends the list of those that an earlier release has hidden. So the table had no records, and lost new ones.
TEST_F(DBRecoverTest, RecordsComeBackFromAPageThatEndsThemTwice) {
  HBKey<15> records;
  HBKey<15> others;
  records.Concat(orders, KItems);
  others.Concat(orders, KFileReferences);
  HBPosition root(file->GetMainFile(), KNull);
  for (int i = 1; i <= 400; ++i) {  // the table ends in a later page
    HBKey<30> key(others);
    key.Append(HBSerialKey<9>(i));
    root.Put(key, "0123456789", 10);
  }
  AddOrder(u"Ann", u"3", u"7");
  AddOrder(u"Ben", u"2", u"5");
  HideNodes(*file->GetMainFile(), records);
  AddOrder(u"Cleo", u"1", u"4");
  JoinWithNext(*file->GetMainFile(), HPosInfo::FindDataPage(*file->GetMainFile(), records));
  Reopen();
  AddOrder(u"Dan", u"2", u"2");
  Reopen();
  EXPECT_EQ(GetOrders(*file),
            (Orders{"1 Ann 3 x 7 = 21", "2 Ben 2 x 5 = 10", "3 Cleo 1 x 4 = 4", "4 Dan 2 x 2 = 4"}));
}

TEST_F(DBRecoverTest, LeavesASoundFileAsItIs) {
  AddOrder(u"Ann", u"3", u"7");
  ASSERT_EQ(file->GetMainFile()->Flush(), 0);
  Recover();
  EXPECT_EQ(counts.repairedItems, 0u);
  EXPECT_EQ(GetOrders(*file), Orders{"1 Ann 3 x 7 = 21"});
  std::string const log = Recover(0);
  EXPECT_NE(log.find("The structure of the database was not checked."), std::string::npos);
  EXPECT_NE(log.find("The indexes were not built."), std::string::npos);
}

// The disk can have lost the last write to the page of the counter, while those of the records are there.
TEST_F(DBRecoverTest, NewRecordsTakeNoOthersPlaceWhenTheirCounterIsOld) {
  AddOrder(u"Ann", u"3", u"7");
  AddOrder(u"Ben", u"2", u"5");
  At({orders}).Put(KSerNum, HBSerialKey<9>(1));
  Reopen();
  AddOrder(u"Cleo", u"1", u"4");
  Reopen();
  AddOrder(u"Dan", u"2", u"2");
  EXPECT_EQ(GetOrders(*file),
            (Orders{"1 Ann 3 x 7 = 21", "2 Ben 2 x 5 = 10", "3 Cleo 1 x 4 = 4", "4 Dan 2 x 2 = 4"}));
}

TEST_F(DBRecoverTest, NewFieldsTakeNoOthersPlaceWhenTheirCounterIsOld) {
  AddOrder(u"Ann", u"3", u"7");
  At({orders, KCatalog, KIndex}).Put(KSerNum, HBSerialKey<7>(1));
  Reopen();
  AddFields({{u"Note", kDataText}});
  EXPECT_EQ(Get(DBRecordCursor(*file, orders, HBSerialKey<9>(1)), u"Note"), "");
}

TEST_F(DBRecoverTest, PutsRecordsAndFieldsInOrder) {
  AddOrder(u"Ann", u"3", u"7");
  AddOrder(u"Bob", u"2", u"5");
  HBSerialKey<5> customer;
  {
    DBRecordCursor cursor(*file, orders);
    customer = HBSerialKey<5>(FieldOf(cursor, u"Customer").GetKey());
  }
  // Ann's record has a text that nobody can read and a value without repetition; a value stands where a record should; the
  // list of all records and the counter are gone, and the field of the customers with them.
  HBPosition records = At({orders, KItems});
  HBPosition ann = At({orders, KItems, HBSerialKey<9>(1)});
  ann.Put(HBSerialKey<5>(4), "\x0C", 1);
  HBKey<7> far(customer);
  DBFieldSpec::AppendRepetition(far, 32500);
  ann.Put(far, "x", 1);
  records.Put(HBSerialKey<9>(9), "x", 1);
  HBPosition table = At({orders});
  table.Delete(KSerNum);
  At({orders, KCatalog, KItems}).Delete(customer);
  file->GetMainFile()->GetMasterRecList(orders).Clear();
  Reopen();

  std::string const log = Recover();
  EXPECT_EQ(counts.removedRecords, 1u);
  EXPECT_EQ(counts.removedValues, 2u);
  EXPECT_EQ(counts.restoredFields, 1u);
  EXPECT_NE(log.find("Field Recovered was restored."), std::string::npos);
  DBRecordCursor cursor(*file, orders);
  ASSERT_TRUE(cursor.GetNext());
  EXPECT_EQ(Get(cursor, u"Recovered"), "Ann");
  ASSERT_TRUE(cursor.GetNext());
  EXPECT_EQ(Get(cursor, u"Recovered"), "Bob");
  EXPECT_EQ(Get(cursor, u"Total"), "10");
  EXPECT_FALSE(cursor.GetNext());
  DBTransaction transaction;
  ASSERT_EQ(cursor.Create(transaction), 0);
  EXPECT_EQ(cursor.GetRowKey(), HBSerialKey<9>(3));
  Recover();
  EXPECT_EQ(counts.repairedItems, 0u);
}

TEST_F(DBRecoverTest, MakesListsOfWhatThereIs) {
  HBPosition tables = At({KCatalog, KTables});
  HBKey<15> name;
  name.Concat(KItems, orders, KName);
  tables.Delete(name);
  for (HBKey<2> const& list : {KNameList, KCustomList, KCount}) {
    HBKey<15> path;
    path.Concat(KIndex, list);
    tables.Delete(path);
  }
  HBPosition occurrences = At({KCatalog, KAliases});
  HBPosition lost = At({KCatalog, KAliases, KIndex});
  lost.Delete(KNameList);
  occurrences.Put(HBKey<2>(0x77), "x", 1);
  Reopen();
  EXPECT_NE(Recover().find("The number of items is 1, not 0: "), std::string::npos);
  EXPECT_EQ(file->GetTableCatalog().GetKeyByName(u"Recovered"), HBSerialKey<7>(orders));
  EXPECT_EQ(file->GetTableCatalog().GetMemberCount(), 1u);
  EXPECT_FALSE(file->GetTableAliasCatalog().GetKeyByName(u"Orders") == KUnknown);
}

TEST_F(DBRecoverTest, RelationshipsBuildTheirGraphAnew) {
  HBSerialKey<5> a, b, c;
  {
    DBSchema schema(*file);
    DBTableAliasCatalog& aliases = schema.GetTableAliasCatalog();
    ASSERT_EQ(aliases.Open(), 0);
    a = aliases.GetFirstTableAliasKey(orders);
    auto const add = [&](char16_t const* name) {
      DBTableAlias alias(aliases, KUnknown);
      EXPECT_EQ(alias.Create(orders), 0);
      EXPECT_EQ(alias.SetName(name), 0);
      EXPECT_EQ(alias.Commit(), 0);
      return HBSerialKey<5>(alias.GetKey());
    };
    b = add(u"B");
    c = add(u"C");
    DBRelationCatalog& relations = schema.GetRelationCatalog();
    ASSERT_EQ(relations.Open(), 0);
    for (auto const& [left, right] : {std::pair(a, b), std::pair(b, c)}) {
      DBRelation relation(relations, KUnknown);
      ASSERT_EQ(relation.Create(), 0);
      ASSERT_EQ(relation.SetTables(left, right), 0);
      relation.AddJoinPredicate(DBJoinPred(DBJoinPred::kJoinEqual, HBSerialKey<5>(2), HBSerialKey<5>(2)));
      ASSERT_EQ(relation.Commit(), 0);
    }
    ASSERT_EQ(schema.Commit(), 0);
  }
  At({KCatalog, KAliases, KIndex}).Delete(KGlobal);
  HBPosition second = At({KCatalog, KRelations, KItems, HBSerialKey<9>(2)});
  second.Put(KType, "\xFF\xFF", 2);
  Reopen();
  EXPECT_NE(Recover().find("A damaged relationship was removed."), std::string::npos);
  HBKey<7> relation;
  EXPECT_TRUE(file->GetTableAliasCatalog().GetNextRelation(a, b, relation));
  EXPECT_FALSE(file->GetTableAliasCatalog().GetNextRelation(a, c, relation));
  EXPECT_EQ(file->GetRelationCatalog().GetMemberCount(), 1u);
  EXPECT_FALSE(DBTableAlias(file->GetTableAliasCatalog(), c).HasRelated());
}

TEST_F(DBRecoverTest, FormulasComeBack) {
  HBSerialKey<5> total;
  {
    DBRecordCursor cursor(*file, orders);
    total = HBSerialKey<5>(FieldOf(cursor, u"Total").GetKey());
  }
  // What is evaluated is lost, and a field in its text has a form that there is not.
  HBPosition formula = At({orders, KCatalog, KItems, total, KFormula});
  char tokens[200];
  std::uint32_t size = 0;
  ASSERT_EQ(formula.Get(KFormula, tokens, size, sizeof tokens), HBPosition::kLeafNode);
  ASSERT_EQ(tokens[0], DBCalc::kDBFieldOp);
  tokens[1] = 9;
  formula.Put(KFormula, tokens, size);
  formula.Delete(KPolish);
  Reopen();
  std::string const log = Recover();
  EXPECT_NE(log.find("The form of a field name in a formula was repaired."), std::string::npos);
  AddOrder(u"Ann", u"3", u"7");
  EXPECT_EQ(GetOrders(*file), Orders{"1 Ann 3 x 7 = 21"});
}

// The whole way of a damaged file: its pages are damaged, a new file is made, and its catalogs and indexes put in order.
TEST_F(DBRecoverTest, BringsBackWhatNoDamageHit) {
  AddFields({{u"Note", kDataText, DBField::kIndexed}});
  constexpr int kOrders = 400;
  {
    DBTransaction transaction;
    for (int i = 1; i <= kOrders; ++i) {
      DBRecordCursor cursor(*file, orders);
      ASSERT_EQ(cursor.Create(transaction), 0);
      ASSERT_EQ(Put(cursor, transaction, u"Note", unistring(std::to_string(i).size() * 40, u'n')), 0);
      ASSERT_EQ(Put(cursor, transaction, u"Customer", unistring::FromASCII("c" + std::to_string(i))), 0);
    }
    ASSERT_EQ(transaction.Commit(), 0);
  }
  ASSERT_EQ(session.CloseFileUser(file), 0);
  std::string const whole = ReadFile(engine.GetPath());
  std::mt19937 random(3);
  int openings = 0;  // accounts, too, can be among what was hit
  for (int round = 0; round < 12; ++round) {
    SCOPED_TRACE(round);
    std::string damaged = whole;
    for (int i = 0; i < round % 4; ++i)
      damaged.replace(4096 * (1 + random() % (damaged.size() / 4096 - 1)), 4096, 4096,
                      static_cast<char>(random()));
    UniversalPath const path = engine.GetPath("Damaged.jkd12");
    UniversalPath const recovered = engine.GetPath("Recovered.jkd12");
    std::ofstream(path.StdioPath(), std::ios::binary) << damaged;
    HRecoverStats stats;
    ASSERT_EQ(DBDamagedFile(path).Recover(recovered, stats, nullptr), 0);
    DBError const opened =
        session.OpenFileUser(file, recovered, nullptr, DBAuthenticationInfo::EmptyInfo(),
                             HBFile::kOpenForRecover | HBFile::kOpenIgnoreConvAndTampering);
    if (opened == 0) {
      ++openings;
      Recover();
      EXPECT_GE(CountWholeOrders(), kOrders - 60 * (round % 4));
      ASSERT_EQ(session.CloseFileUser(file), 0);
      ASSERT_EQ(session.OpenFileUser(file, recovered), 0);
      ASSERT_EQ(session.CloseFileUser(file), 0);
    }
    ASSERT_EQ(File(recovered).Delete(), 0);
  }
  EXPECT_GE(openings, 9);
  ASSERT_EQ(session.OpenFileUser(file, engine.GetPath()), 0);
}

// What was written into the file, or lost from it, gives nobody more rights.
TEST_F(DBRecoverTest, DamagedRightsAreTakenAway) {
  DBPrivileges managers(*file, KUnknown);
  ASSERT_EQ(managers.Duplicate(DBPrivileges(*file, DBPrivileges::KDataEntry())), 0);
  ASSERT_EQ(managers.SetName(u"Managers"), 0);
  managers.SetTableAccess(orders, DBAccess());
  ASSERT_EQ(managers.Commit(), 0);
  auto const add = [&](char16_t const* name, HBSerialKey<7> const& set) {
    AddAccount(*file, name, u"x", set);
    return HBKey<5>(DBUserAccount(*file, name).GetKey());
  };
  HBKey<5> const ann = add(u"Ann", managers.GetKey());
  add(u"Ben", managers.GetKey());
  add(u"Zoe", DBPrivileges::KReadOnly());
  At({KUserAccounts, KItems, ann}).Put(HBKey<2>(0x0B), DBPrivileges::KFullAccess());
  EXPECT_TRUE(At({KPrivileges, KItems, HBKey<5>(managers.GetKey())}).Delete(KItems));  // its rules for tables
  At({KPrivileges, KItems, HBKey<5>(DBPrivileges::KReadOnly())}).Put(HBKey<2>(0x0A), "\x9F\xFF", 2);
  ASSERT_NO_FATAL_FAILURE(RecoverTampered());
  ASSERT_EQ(file->SetShareable(true), 0);
  auto const open = [&](std::shared_ptr<DBFileUser>& user, DBSession& other, char16_t const* name) {
    return other.OpenFileUser(user, engine.GetPath(), nullptr, {name, u"x"});
  };
  DBSession sessions[3];
  std::shared_ptr<DBFileUser> users[3];
  EXPECT_EQ(open(users[0], sessions[0], u"Ann"), 210);
  ASSERT_EQ(open(users[1], sessions[1], u"Ben"), 0);
  EXPECT_FALSE(users[1]->MayUseTable(orders));
  ASSERT_EQ(open(users[2], sessions[2], u"Zoe"), 0);
  EXPECT_TRUE(users[2]->MayUseTable(orders));
  EXPECT_EQ(users[2]->GetPrivileges()->GetFileOptions(), 0x6304);
}

// Those of every file come back. Nobody gets the next new one for a lost one of his own.
TEST_F(DBRecoverTest, LostPrivilegeSetsKeepNobodyElseOut) {
  for (bool const keepsNames : {true, false}) {
    SCOPED_TRACE(keepsNames);
    auto const add = [&](char16_t const* name) {
      DBPrivileges set(*file, KUnknown);
      EXPECT_EQ(set.Duplicate(DBPrivileges(*file, DBPrivileges::KDataEntry())), 0);
      EXPECT_EQ(set.SetName(name), 0);
      EXPECT_EQ(set.Commit(), 0);
      return HBSerialKey<7>(set.GetKey());
    };
    unistring const ann = keepsNames ? u"Ann" : u"Ben";
    unistring const zoe = keepsNames ? u"Zoe" : u"Max";
    AddAccount(*file, ann, u"x", add(u"Clerks"));
    AddAccount(*file, zoe, u"x", DBPrivileges::KReadOnly());
    EXPECT_TRUE(keepsNames ? At({KPrivileges}).Delete(KItems) : At({}).Delete(KPrivileges));
    ASSERT_NO_FATAL_FAILURE(RecoverTampered());
    add(u"Managers");
    ASSERT_EQ(session.CloseFileUser(file), 0);
    EXPECT_EQ(session.OpenFileUser(file, engine.GetPath(), nullptr, {ann, u"x"}), 210);
    ASSERT_EQ(session.OpenFileUser(file, engine.GetPath(), nullptr, {zoe, u"x"}), 0);
    EXPECT_EQ(file->GetPrivileges()->GetFileOptions(), 0x6304);
    ASSERT_NO_FATAL_FAILURE(Reopen());
  }
}

// Whatever was hit of the accounts, the administrator gets in again.
TEST_F(DBRecoverTest, DamagedAccountsKeepNobodyElseOut) {
  AddAccount(*file, u"Ann", u"x", DBPrivileges::KReadOnly());
  HBKey<5> const ann(DBUserAccount(*file, u"Ann").GetKey());
  HBKey<5> const guest(DBUserAccount::KGuestAccount());
  HBKey<2> const set(0x0B);
  HBKey<2> const members(0x0A);
  struct {
    std::initializer_list<HBKey<5>> path;
    HBKey<2> key;
    std::string value;  // none: it is lost
  } const cases[] = {
      {{KUserAccounts, KItems, ann}, KName, {}},
      {{KUserAccounts, KItems, ann}, set, "\x55"},
      {{KUserAccounts, KItems, guest}, KName, {}},
      {{KUserAccounts, KItems, guest}, set, "\x55"},
      {{KUserAccounts, KItems, ann}, KRequests, {}},
      {{KUserAccounts, KItems, ann}, KType, "*"},  // somebody of a team, whom only the name tells
      {{KUserAccounts, KItems, ann}, KName, {}},
      {{KPrivilegeExtensions, KIndex}, members, "more"},
      {{KAuthFiles, KIndex}, KName, "x"},
      {{KAuthFiles, KIndex}, KSummary, {}},
      {{KAuthFiles, KIndex}, KFlags, {}},
  };
  for (auto const& damaged : cases) {
    SCOPED_TRACE(&damaged - cases);
    auto const& [path, key, value] = damaged;
    HBPosition position = At(path);
    char former[100];
    std::uint32_t size = 0;
    static_cast<void>(position.Get(key, former, size, sizeof former));
    std::string const longer = std::string(former, size) + value;
    value.empty() ? static_cast<void>(position.Delete(key)) : position.Put(key, longer.data(), longer.size());
    ASSERT_NO_FATAL_FAILURE(RecoverTampered());
    EXPECT_TRUE(file->GetAuthFileCatalog().GetRequiresAuthorization());
    EXPECT_NE(DBUserAccount(*file, ann).TestQNPassword(u"x", false), 0);
    EXPECT_FALSE(DBUserAccount(*file, guest).IsEnabled());
  }
}

// The page with all accounts can be the one that was hit. Only the host gets into such a file, and lets others in.
TEST_F(DBRecoverTest, AFileThatHasLostItsAccountsGetsNewOnes) {
  constexpr std::uint32_t kForRecovery = HBFile::kOpenForRecover | HBFile::kOpenIgnoreConvAndTampering;
  DBAuthenticationInfo const host(DBAuthenticationInfo::kDefaultAdministrator);
  AddOrder(u"Ann", u"3", u"7");
  for (bool const keepsNames : {true, false}) {
    SCOPED_TRACE(keepsNames);
    // Without the moment when the file was made, no seal fits.
    HBPosition root = At({});
    HBKey<5> created;
    created.Concat(KStatus, KModified);
    EXPECT_TRUE(keepsNames ? root.Delete(created) : root.Delete(KAccess));
    ASSERT_EQ(session.CloseFileUser(file), 0);
    EXPECT_EQ(session.OpenFileUser(file, engine.GetPath()), 808);
    EXPECT_EQ(session.OpenFileUser(file, engine.GetPath(), nullptr, host, kForRecovery), 212);
    ApplicationInfo::SetApplicationType(ApplicationInfo::kServer);
    DBError const opened = session.OpenFileUser(file, engine.GetPath(), nullptr, host, kForRecovery);
    ApplicationInfo::SetApplicationType(0);
    ASSERT_EQ(opened, 0);
    Recover();
    EXPECT_EQ(file->GetUserAccountCatalog().HasEnabledAccountType(DBUserAccount::kInternal), false);
    AddAccount(*file, keepsNames ? u"Zoe" : u"Ben", u"x", DBPrivileges::KFullAccess());
    ASSERT_EQ(session.CloseFileUser(file), 0);
    EXPECT_EQ(session.OpenFileUser(file, engine.GetPath()), keepsNames ? 210 : 212);
    ASSERT_EQ(session.OpenFileUser(file, engine.GetPath(), nullptr, {keepsNames ? u"Zoe" : u"Ben", u"x"}), 0);
    EXPECT_EQ(GetOrders(*file), Orders{"1 Ann 3 x 7 = 21"});
  }
}

// Three orders of different customers, in a process of its own.
class DamagedOrders : public Shop {
public:
  explicit DamagedOrders(std::string const& folder) : Shop(folder) {
    InstallIndexes();
    InstallCursors();
  }
  void TestBody() override {}
  void Make() {
    SetUp();
    ChangeField(u"Customer", [](DBField& field) { field.SetValidationOptions(DBField::kUnique); });
    for (char16_t const* const name : {u"Ann", u"Bob", u"Cem"}) EXPECT_EQ(Add(name), 0);
  }
  // All records are there, but what leads to the last two is lost.
  void HideRecords() {
    HBPosition table(file->GetMainFile(), orders);
    table.Put(KSerNum, HBSerialKey<9>(1));
    DBRidList& all = file->GetMainFile()->GetMasterRecList(orders);
    for (int row : {2, 3}) EXPECT_TRUE(all.Remove(HBSerialKey<9>(row)));
    HBPosition indexes;
    ASSERT_TRUE(indexes.GetAnchor(table, KIndex));
    for (HBKey<255> field; indexes.GetNext(field) != HBPosition::kNoNode;) {
      HBPosition entries;
      ASSERT_TRUE(entries.GetAnchor(indexes, field) && entries.GetAnchor(entries, HBKey<2>(0)));
      std::vector<HBKey<255>> values;
      for (HBKey<255> value; entries.GetNext(value) != HBPosition::kNoNode;) values.push_back(value);
      for (HBKey<255> const& value : values) entries.Delete(value);
    }
  }
  HBPosition GetSecond() const {
    HBPosition record(file->GetMainFile(), orders);
    EXPECT_TRUE(record.GetAnchor(record, KItems) && record.GetAnchor(record, HBSerialKey<9>(2)));
    return record;
  }
  void Open(std::string const& name, std::uint32_t flags = 0) {
    ASSERT_EQ(
        session.OpenFileUser(file, engine.GetPath(name), nullptr, DBAuthenticationInfo::EmptyInfo(), flags),
        0);
    orders = HBSerialKey<5>(file->GetTableCatalog().GetKeyByName(u"Orders"));
  }
  void Close() { EXPECT_EQ(session.CloseFileUser(file), 0); }
  DBError Add(unistring const& customer) {
    DBTransaction transaction;
    DBRecordCursor cursor(*file, orders);
    DBError error = cursor.Create(transaction);
    if (error == 0) error = Put(cursor, transaction, u"Customer", customer);
    return error == 0 ? transaction.Commit() : error;
  }
  std::string GetCustomers() {
    std::string all;
    for (DBRecordCursor cursor(*file, orders); cursor.GetNext();) all += Get(cursor, u"Customer");
    return all;
  }
  UniversalPath GetPath(std::string const& name) const { return engine.GetPath(name); }
  DBFileUser& GetFile() { return *file; }
};

class DBRecoverCrashTest : public ::testing::Test {
protected:
  template <class Work>
  int Run(Work const& work) const {
    return WaitForProcess(StartProcess([&] {
      DamagedOrders shop(folder.GetPath());
      work(shop);
      return HasFailure() ? 1 : 0;
    }));
  }
  // The process ends after ever more steps, and somebody opens what is there.
  template <class Look>
  void BreakOffRecoveries(std::string const& original, Look const& look) const {
    bool isOver = false;
    for (int steps = 0; !isOver; steps += 15) {
      ASSERT_LT(steps, 1000);
      std::string const name = std::to_string(steps) + ".jkd12";
      std::filesystem::copy_file(folder.GetPath() + "/" + original, folder.GetPath() + "/" + name);
      isOver = Run([&](DamagedOrders& shop) {
                 shop.Open(name, HBFile::kOpenForRecover);
                 EndingTask const ending(steps);
                 Task task(0, Task::kCancellable, 0, 0);
                 RecoverInfo info(shop.GetPath("Recover.log"));
                 shop.GetFile().Recover(task, info);
                 ::_exit(0);
               }) == 0;
      auto const open = [&](DamagedOrders& shop) {
        shop.Open(name);
        look(shop);
      };
      EXPECT_EQ(Run(open), 0) << steps;
    }
  }
  TestFolder const folder;
};

TEST_F(DBRecoverCrashTest, ARecoveryThatIsBrokenOffHidesNoRecords) {
  auto const make = [](DamagedOrders& shop) {
    shop.Make();
    shop.HideRecords();
    shop.Close();
    HRecoverStats stats;
    EXPECT_EQ(DBDamagedFile(shop.GetPath("Shop.jkd12")).Recover(shop.GetPath("New.jkd12"), stats, nullptr),
              0);
  };
  ASSERT_EQ(Run(make), 0);
  BreakOffRecoveries("New.jkd12", [](DamagedOrders& shop) {
    EXPECT_EQ(shop.GetCustomers(), "AnnBobCem");
    EXPECT_EQ(shop.Add(u"Bob"), 504);
    EXPECT_EQ(shop.Add(u"Dan"), 0);
    EXPECT_EQ(shop.GetCustomers(), "AnnBobCemDan");
  });
}

TEST_F(DBRecoverCrashTest, WhatABrokenOffRecoveryHasRemovedIsNotFound) {
  HBSerialKey<5> const customer(2);
  auto const make = [&](DamagedOrders& shop) {
    shop.Make();
    EXPECT_TRUE(shop.GetSecond().NodeExists(customer));
    shop.GetSecond().Put(customer, "\x0C", 1);  // nobody can read that
    shop.Close();
  };
  ASSERT_EQ(Run(make), 0);
  BreakOffRecoveries("Shop.jkd12", [&](DamagedOrders& shop) {
    EXPECT_EQ(shop.Add(u"Bob"), shop.GetSecond().NodeExists(customer) ? 504 : 0);
  });
}

}  // namespace
}  // namespace Velmar
