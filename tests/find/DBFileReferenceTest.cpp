#include "DBFileReference.h"

#include <functional>
#include <optional>
#include <stdexcept>
#include <thread>

#include "../files/Accounts.h"
#include "../files/SessionWith.h"
#include "../records/FunctionOfTest.h"
#include "../records/Shop.h"
#include "../records/Window.h"
#include "DBAuthFile.h"
#include "DBEvalErrors.h"
#include "DBExpressionEnv.h"
#include "DBFind.h"
#include "DBPrivileges.h"
#include "DBQuery.h"
#include "DBRelatedSet.h"
#include "DBRelation.h"
#include "DBRequestSet.h"
#include "DBSessionInfo.h"
#include "DBSortSpec.h"
#include "DBValueListIter.h"
#include "support/Task.h"
#include "vaultine/calcfunctions/DBCalcFunctions.h"
#include "vaultine/find/DBFinds.h"
#include "vaultine/schema/DBRelationWay.h"
#include "vaultine/valuelists/DBValueListCache.h"

namespace Velmar {
namespace {

// The shop, and another file with its customers.
class DBFileReferenceTest : public Shop {
protected:
  void SetUp() override {
    Shop::SetUp();
    if (HasFatalFailure()) return;
    ASSERT_EQ(session.CreateFileUser(people, GetPeoplePath()), 0);
    std::swap(file, people);
    HBSerialKey<5> const own = orders;
    DBSchema schema(*file);
    ASSERT_EQ(schema.Open(), 0);
    ASSERT_EQ(schema.GetTableCatalog().Open(), 0);
    // The first table is another one, so that keys alone don't lead to the right one.
    for (char16_t const* const name : {u"Nobody", u"Customers"}) {
      DBTable table(schema.GetTableCatalog(), KUnknown);
      ASSERT_EQ(table.Create(), 0);
      ASSERT_EQ(table.SetName(name), 0);
      ASSERT_EQ(table.Commit(), 0);
      orders = customers = HBSerialKey<5>(table.GetKey());
      AddFields(schema, {{u"Name", kDataText},
                         {u"Town", kDataText},
                         {u"Both", kDataText, 0, 0, u"Name & \" of \" & Town"},
                         {u"Number", kDataNumber, DBField::kEnterSerial}});
    }
    DBField count(schema.GetFieldCatalog(customers), KUnknown);
    ASSERT_EQ(count.Create(), 0);
    ASSERT_EQ(count.SetName(u"Count"), 0);
    count.SetFieldType(DBField::kSummary);
    count.SetDataType(kDataNumber);
    DBField::SummaryDef summary;
    summary.type = DBField::SummaryDef::kCount;
    summary.field = DBFieldSpec(KUnknown, schema.GetFieldCatalog(customers).GetKeyByName(u"Name"));
    count.SetSummaryDef(summary);
    ASSERT_EQ(count.Commit(), 0);
    ASSERT_EQ(schema.Commit(), 0);
    AddCustomer(*file, customers, u"Jørgensen", u"Odense");
    AddCustomer(*file, customers, u"Adams", u"Leeds");
    std::swap(file, people);
    orders = own;
    reference = Refer(*file, {UniversalPath(u"Nowhere.jkd12"), UniversalPath(u"People.jkd12")});
    Occur(*file, u"More orders", orders,
          KLocalToFile);  // so the other table has another number here than there
    occurrence = Occur(*file, u"Customers", customers, reference);
  }
  UniversalPath GetPeoplePath() { return engine.GetPath("People.jkd12"); }

  void AddCustomer(DBFileUser& fileUser, HBSerialKey<5> const& table, char16_t const* name,
                   char16_t const* town) {
    HBSerialKey<5> const own = std::exchange(orders, table);
    DBTransaction transaction;
    DBRecordCursor cursor(fileUser, table);
    ASSERT_EQ(cursor.Create(transaction), 0);
    ASSERT_EQ(Put(cursor, transaction, u"Name", name), 0);
    ASSERT_EQ(Put(cursor, transaction, u"Town", town), 0);
    ASSERT_EQ(transaction.Commit(), 0);
    orders = own;
  }
  static HBSerialKey<5> Refer(DBFileUser& fileUser, std::vector<UniversalPath> const& paths,
                              char16_t const* name = u"People") {
    DBFileReference made(fileUser, KUnknown);
    EXPECT_EQ(made.Create(), 0);
    EXPECT_EQ(made.SetName(name), 0);
    EXPECT_TRUE(made.Set(paths));
    EXPECT_EQ(made.Commit(), 0);
    return HBSerialKey<5>(made.GetKey());
  }
  static HBSerialKey<5> Occur(DBFileUser& fileUser, char16_t const* name, HBSerialKey<5> const& table,
                              HBSerialKey<5> const& reference) {
    DBSchema schema(fileUser);
    EXPECT_EQ(schema.Open(), 0);
    EXPECT_EQ(schema.GetTableAliasCatalog().Open(), 0);
    DBTableAlias alias(schema.GetTableAliasCatalog(), KUnknown);
    EXPECT_EQ(alias.Create(table, reference), 0);
    EXPECT_EQ(alias.SetName(name), 0);
    EXPECT_EQ(alias.Commit(), 0);
    EXPECT_EQ(schema.Commit(), 0);
    return HBSerialKey<5>(alias.GetKey());
  }
  HBSerialKey<5> KeyOf(HBSerialKey<5> const& table, char16_t const* name) {
    return HBSerialKey<5>(file->GetTableProxy(table).GetFieldCatalog().GetKeyByName(name));
  }
  void Relate(HBSerialKey<5> const& from, HBSerialKey<5> const& to,
              std::vector<std::pair<char16_t const*, char16_t const*>> const& fields,
              DBJoinPred::Type type = DBJoinPred::kJoinEqual, bool createsRelated = false) {
    DBSchema schema(*file);
    ASSERT_EQ(schema.Open(), 0);
    ASSERT_EQ(schema.GetRelationCatalog().Open(), 0);
    DBRelation relation(schema.GetRelationCatalog(), KUnknown);
    ASSERT_EQ(relation.Create(), 0);
    ASSERT_EQ(relation.SetTables(from, to), 0);
    relation.SetOption(DBRelation::kCreateRelated, true, createsRelated);
    for (auto const& [own, other] : fields)
      relation.AddJoinPredicate(DBJoinPred(type, KeyOf(from, own), KeyOf(to, other)));
    ASSERT_EQ(relation.Commit(), 0);
    ASSERT_EQ(schema.Commit(), 0);
  }
  std::vector<std::string> GetCustomers(DBFileUser& fileUser) {
    HBSerialKey<5> const own = std::exchange(orders, occurrence);
    std::vector<std::string> list;
    DBRecordCursor cursor(fileUser, occurrence);
    while (cursor.GetNext()) list.push_back(Get(cursor, u"Both"));
    orders = own;
    return list;
  }
  // New files admit nobody by themselves.
  void Authorize() {
    ASSERT_EQ(DBAuthFileCatalog::AddAuthorization(*file, *people), 0);
    ASSERT_EQ(DBAuthFileCatalog::AddAuthorization(*people, *file), 0);
  }
  // The other file has no stranger. Both are closed then, and open each other.
  void AddStaff() {
    Authorize();
    for (char16_t const* const name : {u"Boss", u"Clerk", u"Stranger"})
      AddAccount(*file, name, u"x", DBPrivileges::KFullAccess());
    AddAccount(*people, u"Boss", u"x", DBPrivileges::KFullAccess());
    AddAccount(*people, u"Clerk", u"x", DBPrivileges::KReadOnly());
    {
      DBUserAccount admin(*people, u"Admin");  // as whom everybody else would come in
      ASSERT_EQ(admin.Open(), 0);
      ASSERT_EQ(admin.SetPassword(u"Sunflower", false), 0);
      ASSERT_EQ(admin.Commit(), 0);
    }
    ASSERT_EQ(people->Copy(engine.GetPath("Third.jkd12")), 0);
    ASSERT_EQ(session.CloseFileUser(people), 0);
    ASSERT_EQ(session.CloseFileUser(file), 0);
    session.SetAutoOpenMode(DBSession::kAutoOpenLocal);
  }
  DBError GetReferenced(std::shared_ptr<DBFileUser>& found, bool retry = false) {
    return DBFileReference(*file, reference).GetReferencedFileUser(found, true, retry);
  }

  std::shared_ptr<DBFileUser> people;
  HBSerialKey<5> customers;
  HBSerialKey<5> reference;
  HBSerialKey<5> occurrence;
};

using People = std::vector<std::string>;

TEST_F(DBFileReferenceTest, OpensTheOtherFileAsSoonAsItMay) {
  Authorize();
  ASSERT_EQ(session.CloseFileUser(people), 0);
  std::shared_ptr<DBFileUser> found;
  DBError const closed = GetReferenced(found);
  EXPECT_EQ(closed, 100);
  EXPECT_EQ(closed.GetFileName(), u"Nowhere.jkd12");  // the first of its places
  session.SetAutoOpenMode(DBSession::kAutoOpenLocal);
  EXPECT_EQ(GetReferenced(found), 0);
}

TEST_F(DBFileReferenceTest, UsesTablesOfTheOtherFile) {
  Authorize();
  EXPECT_EQ(DBTableAlias(file->GetTableAliasCatalog(), occurrence).GetAccessError(), 0);
  EXPECT_EQ(&DBTableAlias(file->GetTableAliasCatalog(), occurrence).GetBaseTableFile(), people.get());
  EXPECT_EQ(GetCustomers(*file), (People{"Jørgensen of Odense", "Adams of Leeds"}));
  AddCustomer(*file, occurrence, u"Brown", u"Hull");
  EXPECT_EQ(people->GetTableProxy(customers).GetRowCount(), 3u);
  EXPECT_EQ(GetCustomers(*file), (People{"Jørgensen of Odense", "Adams of Leeds", "Brown of Hull"}));

  // In formulas and value lists of this file.
  DBValueList list(*file, KUnknown);
  ASSERT_EQ(list.Create(), 0);
  ASSERT_EQ(list.SetName(u"Customers"), 0);
  DBFieldCatalog& fields = file->GetTableProxy(occurrence).GetFieldCatalog();
  list.SetType(DBValueList::kFieldValues);
  list.SetPrimaryFieldSpec({occurrence, fields.GetKeyByName(u"Name")});
  list.SetSecondaryFieldSpec({occurrence, fields.GetKeyByName(u"Town")});
  ASSERT_EQ(list.Commit(), 0);
  DBRecordCursor const order(*file, orders);
  DBData value;
  auto const complete = [&](char16_t const* typed) {
    DBValueListIterPtr const values(list, order, kDataText, file->GetLocale(), true);
    std::string found;
    values->FindSubset(Text(unistring(typed)), 0);
    while (values->GetNextFullFromSubset(value)) found += value.GetAsText().AsUnistring().ToUTF8() + ";";
    return found;
  };
  EXPECT_EQ(complete(u"Jø"), "Jørgensen Odense;");
  AddCustomer(*people, customers, u"Jønsson", u"Malmö");
  EXPECT_EQ(complete(u"Jø"), "Jønsson Malmö;Jørgensen Odense;");

  // The list itself can be another file's.
  DBValueList external(*people, KUnknown);
  HBSerialKey<5> const back = Refer(*people, {engine.GetPath()});
  ASSERT_EQ(external.Create(), 0);
  external.SetExternal(back, list.GetKey());
  ASSERT_EQ(external.Commit(), 0);
  DBValueListIterPtr const values(external, order, kDataText, file->GetLocale());
  EXPECT_EQ(values->GetStatus(), 0);
  EXPECT_EQ(values->GetSavedCount(), 4u);
  ASSERT_EQ(list.Open(), 0);
  list.SetExternal(reference, external.GetKey());
  ASSERT_EQ(list.Commit(), 0);
  EXPECT_EQ(DBValueList::CycleCheck(list), 8205);
  EXPECT_EQ(DBValueListIterPtr(external, order, kDataText, file->GetLocale())->GetStatus(), 8205);
}

TEST_F(DBFileReferenceTest, ValueListsFollowGlobalValuesOfTheOtherFile) {
  Authorize();
  std::swap(file, people);
  HBSerialKey<5> const settings = AddTable(u"Settings");
  orders = settings;
  AddFields({{u"Language", kDataText, DBField::kGlobal}});
  orders = customers;
  AddFields({{u"Shown", kDataText, DBField::kUnstored, 0, u"Settings::Language & Town"}});
  std::swap(file, people);
  DBValueList list(*file, KUnknown);
  ASSERT_EQ(list.Create(), 0);
  ASSERT_EQ(list.SetName(u"Customers"), 0);
  list.SetType(DBValueList::kFieldValues);
  list.SetPrimaryFieldSpec({occurrence, KeyOf(occurrence, u"Name")});
  list.SetSecondaryFieldSpec({occurrence, KeyOf(occurrence, u"Shown")});
  ASSERT_EQ(list.Commit(), 0);
  orders = settings;
  for (char16_t const* const language : {u"de", u"fr"}) {
    DBTransaction transaction;
    DBRecordCursor cursor(*people, settings);
    ASSERT_EQ(Put(cursor, transaction, u"Language", language), 0);
    DBValueListIterPtr const values(list, DBRecordCursor(*file, occurrence), kDataText, file->GetLocale());
    DBData value;
    ASSERT_TRUE(values->GetNextFull(value));
    EXPECT_EQ(value.GetAsText().AsUnistring(), unistring(u"Adams ") + language + u"Leeds");
  }
}

// Else each opening of the other file would leave all its values behind.
TEST_F(DBFileReferenceTest, ValueListsTakeTheirOwnPlaceWhenTheOtherFileOpensAgain) {
  Authorize();
  DBFieldValuesSpec spec;
  spec.primary = {occurrence, KeyOf(occurrence, u"Town")};
  DBValueListCache::Place const first = DBValueListCache::MakePlace(*file, spec);
  ASSERT_EQ(session.CloseFileUser(people), 0);
  ASSERT_EQ(session.OpenFileUser(people, GetPeoplePath()), 0);
  ASSERT_EQ(GetCustomers(*file).size(), 2u);
  DBValueListCache::Place const second = DBValueListCache::MakePlace(*file, spec);
  EXPECT_EQ(first.name, second.name);
  EXPECT_NE(first.stamp, second.stamp);
}

TEST_F(DBFileReferenceTest, TablesOfTheOtherFileWorkAsTheirOwn) {
  InstallFinds();
  Authorize();
  AddCustomer(*file, occurrence, u"Brown", u"Hull");
  orders = occurrence;
  DBRecordCursor const brown(*file, occurrence, HBSerialKey<9>(3));
  EXPECT_EQ(Get(brown, u"Number") + " " + Get(brown, u"Both"), "3 Brown of Hull");
  EXPECT_EQ(Get(brown, u"Count"), "3");

  DBTransaction transaction;
  std::shared_ptr<DBRequestSet> const requests = DBRequestSet::Create(*file, occurrence);
  DBRequestCursor request(requests);
  ASSERT_EQ(request.Create(transaction), 0);
  DBField const town = FieldOf(brown, u"Town");
  DBData value;
  ASSERT_EQ(value.SetAsText(u"Hull", file->GetLocale()), 0);
  ASSERT_EQ(request.PutData(transaction, value, DBFieldSpec(occurrence, town.GetKey()), town), 0);
  std::shared_ptr<DBResultSet> const found = DBResultSet::Create(*file, occurrence);
  EXPECT_EQ(found->Find(requests), 0);
  EXPECT_EQ(found->GetRowCount(), 1);
  EXPECT_TRUE(found->GetRowIdList().IsSet(HBSerialKey<9>(3)));

  DBSortSpec byTown;
  byTown.Add({DBSortSpec::Entry::kAscending, DBFieldSpec(occurrence, town.GetKey())});
  ASSERT_EQ(found->Sort(byTown), 0);
  DBFieldSpec const changed(customers, town.GetKey());
  EXPECT_TRUE(found->AdjustOrder(0x201, customers, &brown.GetRowKey(), nullptr, &changed))
      << "as that file tells of a change";
}

// Both number their tables for themselves: their first ones have the same key.
TEST_F(DBFileReferenceTest, FoundSetsOfBothFilesKeepTheirOwnRecords) {
  Authorize();
  HBSerialKey<5> const own = orders;
  HBSerialKey<5> const theirs = Occur(*file, u"Nobody", own, reference);
  for (int i = 0; i < 3; ++i) {
    AddOrder(u"Ann", u"1", u"1");
    AddCustomer(*people, own, u"Ann", u"Leeds");
  }
  auto const open = [&](HBSerialKey<5> const& table) {
    std::shared_ptr<DBResultSet> found = DBResultSet::Create(*file, table, HBSerialKey<5>(1), false);
    found->SetPersistence(true);
    return found;
  };
  auto const openRequests = [&] {
    std::shared_ptr<DBRequestSet> requests = DBRequestSet::Create(*file, theirs, HBSerialKey<5>(1));
    requests->SetPersistence(true);
    return requests;
  };
  {
    DBTransaction transaction;
    ASSERT_EQ(DBRequestCursor(openRequests()).Create(transaction), 0);
    ASSERT_EQ(transaction.Commit(), 0);
  }
  for (std::uint64_t const row : {1, 2}) open(own)->AddRow(DBRow(HBSerialKey<9>(row)));
  EXPECT_EQ(open(theirs)->GetRowCount(), 0);
  open(theirs)->AddRow(DBRow(HBSerialKey<9>(3)));
  EXPECT_EQ(open(own)->GetRowCount(), 2);
  EXPECT_EQ(open(theirs)->GetRowCount(), 1);
  EXPECT_EQ(open(Occur(*file, u"Nobody else", own, reference))->GetRowCount(), 1) << "it is the same table";
  EXPECT_EQ(openRequests()->GetRowCount(), 1);
}

// Others delete a record meanwhile, and make one with the number that a new one had.
TEST_F(DBFileReferenceTest, FoundSetsOfBothFilesGoAlongWhenASessionSleeps) {
  // Its application has the transaction with one of the files.
  struct Sleeping : Window {
    DBError CreateFileUserObject(DBFile* made, std::unique_ptr<HBFile> temporary,
                                 std::shared_ptr<DBFileUser>& fileUser) override {
      return GetFileUserListCopy().empty()
                 ? Window::CreateFileUserObject(made, std::move(temporary), fileUser)
                 : DBSession::CreateFileUserObject(made, std::move(temporary), fileUser);
    }
  };
  TestFolder const temporary;
  ::setenv("TMPDIR", temporary.GetPath().c_str(), 1);
  Authorize();
  HBSerialKey<5> const own = orders;
  HBSerialKey<5> const theirs = Occur(*file, u"Nobody", own, reference);
  for (char16_t const* const name : {u"Ann", u"Ben", u"Cleo"}) {
    AddOrder(name, u"1", u"1");
    AddCustomer(*people, own, name, u"Leeds");
  }
  UniversalPath const copy = engine.GetPath("Copy.jkd12");
  ASSERT_EQ(people->Copy(copy), 0);
  ASSERT_EQ(session.CloseFileUser(people), 0);
  ASSERT_EQ(session.CloseFileUser(file), 0);
  auto const open = [&](HBSerialKey<5> const& table, std::uint32_t name) {
    return DBResultSet::Create(*file, table, HBSerialKey<5>(name));
  };
  {
    Sleeping window;
    ASSERT_EQ(window.OpenFileUser(people, GetPeoplePath()), 0);
    ASSERT_EQ(window.OpenFileUser(file, engine.GetPath()), 0);
    std::shared_ptr<DBResultSet> const orderSet = open(own, 1);
    std::shared_ptr<DBResultSet> const customerSet = open(theirs, 1);
    for (std::uint64_t const row : {1, 2}) {
      orderSet->AddRow(DBRow(HBSerialKey<9>(row)));
      customerSet->AddRow(DBRow(HBSerialKey<9>(row)));
    }
    DBRecordCursor made(customerSet);
    ASSERT_EQ(made.Create(window.work), 0);
    orders = theirs;
    ASSERT_EQ(Put(made, window.work, u"Name", u"Dora"), 0);
    HBKey<15> former;  // where earlier builds had it
    former.Concat(own, KList, HBSerialKey<5>(2));
    HBPosition root(file->GetTempFile(), KNull);
    customerSet->SaveSet(root, former);
    ASSERT_EQ(window.SaveForHibernation(), 0);
    people.reset();
    file.reset();
  }
  ASSERT_EQ(File(copy).Rename(GetPeoplePath()), 0);
  ASSERT_EQ(session.OpenFileUser(people, GetPeoplePath()), 0);
  {
    DBTransaction transaction;
    ASSERT_EQ(DBRecordCursor(*people, own, HBSerialKey<9>(2)).Delete(transaction), 0);
    ASSERT_EQ(transaction.Commit(), 0);
  }
  AddCustomer(*people, own, u"Emil", u"Hull");
  ASSERT_EQ(session.CloseFileUser(people), 0);
  Sleeping window;
  ASSERT_EQ(window.RestoreFromHibernation(), 0);
  ASSERT_EQ(window.OpenFileUser(file, engine.GetPath()), 0);
  People found;
  for (DBRecordCursor customer(open(theirs, 1)); customer.GetNext();) found.push_back(Get(customer, u"Name"));
  EXPECT_EQ(found, (People{"Ann", "Dora"}));
  EXPECT_EQ(open(own, 1)->GetRowCount(), 2);
  EXPECT_EQ(open(own, 2)->GetRowCount(), 0);
  file.reset();
  ::setenv("TMPDIR", "/tmp", 1);
}

TEST_F(DBFileReferenceTest, RelatedRecordsAreSortedByWhatTheyHaveFromTheOtherFile) {
  InstallFinds();
  Authorize();
  for (char16_t const* const customer : {u"Adams", u"Jørgensen"}) AddOrder(customer, u"1", u"2");
  HBSerialKey<5> const sales = file->GetTableAliasCatalog().GetFirstTableAliasKey(orders);
  HBSerialKey<5> const more(file->GetTableAliasCatalog().GetKeyByName(u"More orders"));
  Relate(occurrence, sales, {{u"Name", u"Customer"}});
  Relate(more, sales, {{u"Price", u"Price"}});
  AddFields({{u"Town", kDataText, DBField::kUnstored, 0, u"Customers::Town"}});
  DBSortSpec byTown;
  byTown.Add({DBSortSpec::Entry::kAscending, DBFieldSpec(sales, KeyOf(orders, u"Town"))});
  DBRecordCursor const order(*file, more, HBSerialKey<9>(1));
  std::shared_ptr<DBRelatedSet> const portal = DBRelatedSet::Create(order, sales, &byTown, nullptr);
  auto const read = [&] {
    People found;
    for (DBRecordCursor row(DBRelatedSet::Create(order, sales, &byTown, nullptr)); row.GetNext();)
      found.push_back(Get(row, u"Customer"));
    return found;
  };
  EXPECT_EQ(read(), (People{"Adams", "Jørgensen"}));
  HBSerialKey<5> const own = std::exchange(orders, customers);
  DBTransaction transaction;
  DBRecordCursor adams(*people, customers, HBSerialKey<9>(2));
  EXPECT_EQ(Put(adams, transaction, u"Town", u"York"), 0);
  EXPECT_EQ(transaction.Commit(), 0);
  orders = own;
  EXPECT_EQ(read(), (People{"Jørgensen", "Adams"}));
}

// The other file's formula knows the records by its own names, and their order has those of this one.
TEST_F(DBFileReferenceTest, RunningTotalsInFormulasOfTheOtherFileBeginAnewWithEachGroup) {
  Authorize();
  AddCustomer(*people, customers, u"Brown", u"Leeds");
  std::swap(file, people);
  {
    DBSchema schema(*file);
    ASSERT_EQ(schema.Open(), 0);
    DBFieldCatalog& fields = schema.GetFieldCatalog(customers);
    ASSERT_EQ(fields.Open(), 0);
    DBField running(fields, KUnknown);
    ASSERT_EQ(running.Create(), 0);
    ASSERT_EQ(running.SetName(u"Running"), 0);
    running.SetFieldType(DBField::kSummary);
    running.SetDataType(kDataNumber);
    DBField::SummaryDef summary;
    summary.type = DBField::SummaryDef::kTotal;
    summary.flags = DBField::SummaryDef::kRunning | DBField::SummaryDef::kGrouped;
    summary.field = DBFieldSpec(KUnknown, fields.GetKeyByName(u"Number"));
    summary.auxiliary = DBFieldSpec(KUnknown, fields.GetKeyByName(u"Town"));
    running.SetSummaryDef(summary);
    ASSERT_EQ(running.Commit(), 0);
    ASSERT_EQ(schema.Commit(), 0);
  }
  HBSerialKey<5> const own = std::exchange(orders, customers);
  AddFields({{u"Balance", kDataText, DBField::kUnstored, 0, u"\"Balance: \" & Running"}});
  std::swap(file, people);
  orders = occurrence;
  std::shared_ptr<DBResultSet> const sorted = DBResultSet::Create(*file, occurrence);
  DBSortSpec byTown;
  byTown.Add({DBSortSpec::Entry::kAscending, DBFieldSpec(occurrence, KeyOf(occurrence, u"Town"))});
  ASSERT_EQ(sorted->Sort(byTown), 0);
  People balances;
  for (DBRecordCursor customer(sorted); customer.GetNext();) balances.push_back(Get(customer, u"Balance"));
  EXPECT_EQ(balances, (People{"Balance: 2", "Balance: 5", "Balance: 1"}));
  orders = own;
}

// Rules find all records there, and what they have found isn't shown to him.
TEST_F(DBFileReferenceTest, WhoMayDoAllHereSeesThereWhatHisAccountMay) {
  InstallFinds();
  Authorize();
  DBPrivileges set(*people, KUnknown);
  ASSERT_EQ(set.Create(), 0);
  ASSERT_EQ(set.SetName(u"Leeds"), 0);
  DBAccess access;
  access.SetDefaultFieldAccess(DBAccessLevel::kReadWrite);
  access.SetRowAccessLevel(DBAccess::kView, DBAccess::kLimitedRows);
  set.SetTableAccess(customers, access);
  ASSERT_EQ(set.SetCalculation(customers, DBAccess::kView,
                               people->GetTableAliasCatalog().GetFirstTableAliasKey(customers),
                               Text(u"Town = \"Leeds\""), Locale()),
            0);
  ASSERT_EQ(set.Commit(), 0);
  AddAccount(*people, u"Clerk", u"x", set.GetKey());
  ASSERT_EQ(session.CloseFileUser(people), 0);
  ASSERT_EQ(session.OpenFileUser(people, GetPeoplePath(), nullptr, {u"Clerk", u"x"}), 0);

  HBSerialKey<5> const here = file->GetTableAliasCatalog().GetFirstTableAliasKey(orders);
  Relate(here, occurrence, {{u"Customer", u"Name"}}, DBJoinPred::kJoinCartesian);
  AddOrder(u"Ann", u"1", u"1");
  DBRecordCursor const order(*file, here, HBSerialKey<9>(1));
  std::shared_ptr<DBRelatedSet> const shown = DBRelatedSet::Create(order, occurrence);
  EXPECT_EQ(shown->GetRowCount(), 1);
  std::shared_ptr<DBRelatedSet> ofRule;
  {
    DBSessionInfo::AccessOverride const seesAll;
    ofRule = DBRelatedSet::Create(order, occurrence);
  }
  EXPECT_EQ(ofRule->GetRowCount(), 2);
  EXPECT_EQ(DBRelatedSet::Create(order, occurrence)->GetRowCount(), 1);
}

// Each file keeps them as its language writes them.
TEST_F(DBFileReferenceTest, NumbersAndDatesAreRelatedWhateverTheLanguage) {
  InstallFinds();
  HBSerialKey<5> const own = orders;
  ASSERT_EQ(session.CreateFileUser(people, engine.GetPath("Preise.jkd12"), Locale::kGerman), 0);
  Authorize();
  std::swap(file, people);
  {
    DBSchema schema(*file);
    ASSERT_EQ(schema.Open(), 0);
    ASSERT_EQ(schema.GetTableCatalog().Open(), 0);
    DBTable table(schema.GetTableCatalog(), KUnknown);
    ASSERT_EQ(table.Create(), 0);
    ASSERT_EQ(table.SetName(u"Preise"), 0);
    ASSERT_EQ(table.Commit(), 0);
    orders = customers = HBSerialKey<5>(table.GetKey());
    AddFields(schema, {{u"Price", kDataNumber}, {u"Day", kDataDate}});
    ASSERT_EQ(schema.Commit(), 0);
  }
  std::swap(file, people);
  orders = own;
  DBFileReference changed(*file, reference);
  ASSERT_EQ(changed.Open(), 0);
  ASSERT_TRUE(changed.Set(UniversalPath(u"Preise.jkd12")));
  ASSERT_EQ(changed.Commit(), 0);
  occurrence = Occur(*file, u"Prices", customers, reference);
  HBSerialKey<5> const here = file->GetTableAliasCatalog().GetFirstTableAliasKey(orders);
  Relate(here, occurrence, {{u"Price", u"Price"}, {u"Day", u"Day"}});
  DBSchema schema(*file);
  ASSERT_EQ(schema.Open(), 0);
  DBFieldCatalog& fields = schema.GetFieldCatalog(orders);
  ASSERT_EQ(fields.Open(), 0);
  for (auto const& [name, from] : {std::pair(u"Said price", u"Price"), {u"Said day", u"Day"}}) {
    DBField said(fields, KUnknown);
    ASSERT_EQ(said.Create(), 0);
    ASSERT_EQ(said.SetName(name), 0);
    said.SetFieldType(DBField::kDataField);
    said.SetDataType(kDataText);
    said.SetOptions(DBField::kLookup);
    said.SetLookupDef({.source = DBFieldSpec(occurrence, KeyOf(occurrence, from)), .context = here});
    ASSERT_EQ(said.Commit(), 0);
  }
  ASSERT_EQ(schema.Commit(), 0);

  DBTransaction changes;
  for (auto const& [table, price, day] :
       {std::tuple(here, u"19.5", u"12/31/2024"), {occurrence, u"19,5", u"31.12.2024"}}) {
    orders = table;
    DBRecordCursor record(*file, table);
    ASSERT_EQ(record.Create(changes), 0);
    ASSERT_EQ(Put(record, changes, u"Price", price), 0);
    ASSERT_EQ(Put(record, changes, u"Day", day), 0);
  }
  ASSERT_EQ(changes.Commit(), 0);
  for (auto const& [from, to] : {std::pair(here, occurrence), {occurrence, here}})
    EXPECT_EQ(DBRelatedSet::Create(DBRecordCursor(*file, from, HBSerialKey<9>(1)), to)->GetRowCount(), 1u);

  DBRecordCursor const order(*file, here, HBSerialKey<9>(1));
  DBExpressionEnv formulas(file.get(), here);
  formulas.SetCursors(&order, nullptr);
  DBData result;
  for (char16_t const* const formula :
       {u"GetValue ( List ( Prices::Price ) ; 1 ) = 19.5", u"GetAsNumber ( \"\" & Prices::Price ) = 19.5",
        u"GetAsDate ( \"\" & Prices::Day ) = Day", u"GetAsText ( Max ( Prices::Price ) ) = \"19.5\""}) {
    EXPECT_EQ(formulas.Evaluate(Text(unistring(formula)), result), 0);
    EXPECT_TRUE(result.GetAsBoolean()) << unistring(formula).ToUTF8();
  }

  // What is looked up becomes a text as in the file that gets it.
  DBRecordCursor buyer(order);
  orders = here;
  // So is what an application reads there and puts into a text here.
  for (auto const& [from, to, text] :
       {std::tuple(u"Price", u"Said price", "19.5"), {u"Day", u"Said day", "12/31/2024"}}) {
    DBFieldSpec const source(occurrence, KeyOf(occurrence, from)), target(here, KeyOf(here, to));
    DBTransaction copying;
    DBRecordCursor copy(order);
    ASSERT_EQ(
        DBRecordCursor(*file, occurrence, HBSerialKey<9>(1)).GetData(result, source, DBField(*file, source)),
        0);
    ASSERT_EQ(copy.PutData(copying, result, target, DBField(*file, target)), 0);
    EXPECT_EQ(Get(copy, to), text);
  }
  ASSERT_EQ(Put(buyer, changes, u"Day", u"12/31/2024"), 0);
  ASSERT_EQ(changes.Commit(), 0);
  EXPECT_EQ(Get(buyer, u"Said price") + " on " + Get(buyer, u"Said day"), "19.5 on 12/31/2024");
  orders = occurrence;

  // People look for them as their own file writes them.
  for (auto const& [name, typed] : {std::pair(u"Price", u"=19.5"),
                                    {u"Price", u"19.25...20"},
                                    {u"Price", u"<1,234.5"},
                                    {u"Day", u"12/31/2024"}}) {
    std::shared_ptr<DBRequestSet> const requests = DBRequestSet::Create(*file, occurrence);
    DBRequestCursor request(requests);
    ASSERT_EQ(request.Create(changes), 0);
    DBField const field = FieldOf(DBRecordCursor(*file, occurrence), name);
    DBData value;
    ASSERT_EQ(value.SetAsText(unistring(typed), file->GetLocale()), 0);
    ASSERT_EQ(request.PutData(changes, value, DBFieldSpec(occurrence, field.GetKey()), field), 0);
    EXPECT_EQ(DBResultSet::Create(*file, occurrence)->Find(requests), 0) << unistring(typed).ToUTF8();
  }

  // Copied into the other file they ask for the same there, of related records too.
  HBSerialKey<5> const there = people->GetTableAliasCatalog().GetFirstTableAliasKey(customers);
  std::shared_ptr<DBRequestSet> const requests = DBRequestSet::Create(*file, occurrence);
  std::shared_ptr<DBRequestSet> const copies = DBRequestSet::Create(*people, there);
  DBRequestCursor request(requests);
  DBRequestCursor copy(copies);
  auto const askFor = [&](HBSerialKey<5> const& table) {
    DBField const field = FieldOf(DBRecordCursor(*file, table), u"Price");
    DBData value;
    ASSERT_EQ(value.SetAsText(u"=19.5", file->GetLocale()), 0);
    ASSERT_EQ(request.PutData(changes, value, DBFieldSpec(table, field.GetKey()), field), 0);
  };
  auto const find = [&] { return DBResultSet::Create(*people, there)->Find(copies).GetCode(); };
  auto const copyBothWays = [&] {
    EXPECT_EQ(copies->Copy(*requests), 0);
    EXPECT_EQ(find(), 0);
    copies->ClearSet();
    EXPECT_EQ(copy.Create(changes, &request), 0);
    EXPECT_EQ(find(), 0);
  };
  ASSERT_EQ(request.Create(changes), 0);
  askFor(occurrence);
  copyBothWays();
  askFor(here);
  EXPECT_EQ(copies->Copy(*requests), 103);
  EXPECT_EQ(copy.Create(changes, &request), 103);
  EXPECT_EQ(copies->GetRowCount(), 0);
  HBSerialKey<5> const back = Occur(*people, u"Orders", own, Refer(*people, {engine.GetPath()}));
  std::swap(file, people);
  Relate(there, back, {{u"Price", u"Price"}});
  std::swap(file, people);
  copyBothWays();
  ASSERT_EQ(request.SetOmitState(changes, true), 0);
  EXPECT_EQ(copies->Copy(*requests), 0);
  EXPECT_EQ(find(), 401);
}

// What it has got is kept where it lies within the range.
TEST_F(DBFileReferenceTest, NewRecordsKeepTheirNumbersWhateverTheLanguage) {
  InstallFinds();
  Authorize();
  file->GetMainFile()->NonConstLocale() = Locale(Locale::kGerman);
  HBSerialKey<5> const here = file->GetTableAliasCatalog().GetFirstTableAliasKey(orders);
  Relate(here, occurrence, {{u"Price", u"Number"}}, DBJoinPred::kJoinLessOrEqual, true);
  AddOrder(u"Ann", u"1", u"2,5");
  DBTransaction changes;
  DBRecordCursor order(*file, here, HBSerialKey<9>(1));
  DBFieldSpec const town(occurrence, KeyOf(occurrence, u"Town"));
  DBData ulm;
  ASSERT_EQ(ulm.SetAsText(u"Ulm", file->GetLocale()), 0);
  ASSERT_EQ(order.PutData(changes, ulm, town, DBField(*file, town)), 0);
  orders = occurrence;
  EXPECT_EQ(Get(DBRecordCursor(*file, occurrence, HBSerialKey<9>(3)), u"Number"), "3");
}

// Else each value that somebody types there would make another one.
TEST_F(DBFileReferenceTest, NewRecordsAreFoundByTheirTextsWhateverTheLanguage) {
  InstallFinds();
  Authorize();
  file->GetMainFile()->NonConstLocale() = Locale(Locale::kGerman);
  HBSerialKey<5> const here = file->GetTableAliasCatalog().GetFirstTableAliasKey(orders);
  DBTransaction changes;
  for (auto const& [occurs, type, name, typed, exact] :
       {std::tuple(u"Same price", DBJoinPred::kJoinEqual, u"Price", u"2,5", u"2.5"),
        {u"Up to a price", DBJoinPred::kJoinGreaterOrEqual, u"Price", u"2,5", u"2.5"},
        {u"Same day", DBJoinPred::kJoinEqual, u"Day", u"07.05.2024", u"2024-05-07"}}) {
    HBSerialKey<5> const there = Occur(*file, occurs, customers, reference);
    Relate(here, there, {{name, u"Name"}}, type, true);
    DBRecordCursor order(*file, here);
    auto const put = [&](char16_t const* field, char16_t const* text, std::optional<Locale> locale = {}) {
      DBFieldSpec const spec(there, KeyOf(there, field));
      DBData value;
      EXPECT_EQ(value.SetAsText(unistring(text), locale.value_or(file->GetLocale())), 0);
      return order.PutData(changes, value, spec, DBField(*file, spec));
    };
    auto const count = [&] { return people->GetTableProxy(customers).GetRowCount(); };
    std::uint64_t const before = count();
    ASSERT_EQ(order.Create(changes), 0);
    ASSERT_EQ(Put(order, changes, name, typed), 0);
    EXPECT_EQ(put(u"Town", u"Ulm"), 0);
    EXPECT_EQ(put(u"Town", u"Bonn"), 0);
    EXPECT_EQ(count(), before + 1) << unistring(occurs).ToUTF8();
    changes.Abort();

    // Nor does the number or the day change on its way here, in whatever locale it was written.
    for (auto const& [text, locale] :
         {std::pair(typed, file->GetLocale()), {exact, Locale(Locale::kExact)}}) {
      ASSERT_EQ(order.Create(changes), 0);
      EXPECT_EQ(put(u"Name", text, locale), 0);
      EXPECT_EQ(put(u"Town", u"Ulm"), 0);
      EXPECT_EQ(count(), before + 1) << unistring(occurs).ToUTF8();
      EXPECT_EQ(Get(order, name), unistring(typed).ToUTF8());
      std::unique_ptr<DBCursor> made, back;
      ASSERT_EQ(order.GetRelated(there, made), 0);
      ASSERT_TRUE(made->GetNext());
      ASSERT_EQ(made->GetRelated(here, back), 0);
      EXPECT_TRUE(back->GetRowSet()->HasRow(order.GetRowKey())) << unistring(occurs).ToUTF8();
      changes.Abort();
    }
  }
}

// A price of 2,5 leads to the text 2,5 of the other file, which would be the number 25 there.
TEST_F(DBFileReferenceTest, FindsByTextsOfTheOtherLanguageWhatLeadsToThem) {
  InstallFinds();
  Authorize();
  file->GetMainFile()->NonConstLocale() = Locale(Locale::kGerman);
  HBSerialKey<5> const here = file->GetTableAliasCatalog().GetFirstTableAliasKey(orders);
  Relate(here, occurrence, {{u"Price", u"Name"}});
  AddCustomer(*people, customers, u"2,5", u"Hull");
  AddCustomer(*people, customers, u"25", u"York");
  DBTransaction changes;
  DBRecordCursor order(*file, here);
  for (char16_t const* const price : {u"2,5", u"25"}) {
    ASSERT_EQ(order.Create(changes), 0);
    ASSERT_EQ(Put(order, changes, u"Price", price), 0);
  }
  ASSERT_EQ(changes.Commit(), 0);
  for (auto const& [town, row] : {std::pair(u"Hull", 1), {u"York", 2}}) {
    auto const requests = DBRequestSet::Create(*file, here);
    DBRequestCursor request(requests);
    ASSERT_EQ(request.Create(changes), 0);
    DBFieldSpec const spec(occurrence, KeyOf(occurrence, u"Town"));
    DBData value;
    ASSERT_EQ(value.SetAsText(unistring(town), file->GetLocale()), 0);
    ASSERT_EQ(request.PutData(changes, value, spec, DBField(*file, spec)), 0);
    auto const found = DBResultSet::Create(*file, here);
    EXPECT_EQ(found->Find(requests), 0) << unistring(town).ToUTF8();
    EXPECT_EQ(found->GetRowCount(), 1);
    EXPECT_TRUE(found->GetRowIdList().IsSet(HBSerialKey<9>(static_cast<std::uint64_t>(row))));
  }
}

// Both files know of the relationship that one of them has.
TEST_F(DBFileReferenceTest, RecordsGoWithThoseOfOtherFiles) {
  InstallFinds();
  Authorize();
  HBSerialKey<5> const sales = file->GetTableAliasCatalog().GetFirstTableAliasKey(orders);
  DBFieldCatalog& names = file->GetTableProxy(occurrence).GetFieldCatalog();
  HBSerialKey<7> name;
  HBSerialKey<7> customer;
  names.GetKeyByName(u"Name", name, true);
  file->GetTableProxy(orders).GetFieldCatalog().GetKeyByName(u"Customer", customer, true);
  auto const relate = [&](bool fromCustomers) {
    DBSchema schema(*file);
    ASSERT_EQ(schema.Open(), 0);
    DBRelationCatalog& relations = schema.GetRelationCatalog();
    ASSERT_EQ(relations.Open(), 0);
    HBSerialKey<7> known;
    schema.GetTableAliasCatalog().GetNextRelation(occurrence, sales, known);
    DBRelation relation(relations, known.IsEmpty() ? HBSerialKey<7>(KUnknown) : known);
    if (known.IsEmpty()) {
      ASSERT_EQ(relation.Create(), 0);
      ASSERT_EQ(relation.SetTables(occurrence, sales), 0);
      relation.AddJoinPredicate(
          DBJoinPred(DBJoinPred::kJoinEqual, HBSerialKey<5>(name), HBSerialKey<5>(customer)));
    } else {
      ASSERT_EQ(relation.Open(), 0);
    }
    relation.SetOption(DBRelation::kCascadeDeletes, fromCustomers, true);
    relation.SetOption(DBRelation::kCascadeDeletes, !fromCustomers, false);
    ASSERT_EQ(relation.Commit(), 0);
    ASSERT_EQ(schema.Commit(), 0);
  };
  auto const remove = [](DBFileUser& fileUser, HBSerialKey<5> const& table, std::uint64_t row) {
    DBTransaction transaction;
    DBRecordCursor cursor(fileUser, table, HBSerialKey<9>(row));
    DBError const error = cursor.Delete(transaction);
    return error != 0 ? error : transaction.Commit();
  };
  auto const count = [](DBFileUser& fileUser, HBSerialKey<5> const& table) {
    return fileUser.GetTableProxy(table).GetRowCount();
  };
  for (char16_t const* const who : {u"Adams", u"Jørgensen", u"Adams", u"Brown"}) AddOrder(who, u"1", u"2");
  relate(true);
  // Related records are found from a record of the other file, too.
  DBRecordCursor const adams(*file, occurrence, HBSerialKey<9>(2));
  std::unique_ptr<DBCursor> related;
  ASSERT_EQ(adams.GetRelated(sales, related), 0);
  EXPECT_EQ(related->GetRowSet()->GetRowCount(), 2);
  // An order takes the town of its customer.
  AddFields({{u"Town", kDataText}});
  {
    DBSchema schema(*file);
    ASSERT_EQ(schema.Open(), 0);
    DBFieldCatalog& fields = schema.GetFieldCatalog(orders);
    ASSERT_EQ(fields.Open(), 0);
    DBField town(fields, fields.GetKeyByName(u"Town"));
    ASSERT_EQ(town.Open(), 0);
    town.SetOptions(DBField::kLookup);
    town.SetLookupDef({.source = {occurrence, names.GetKeyByName(u"Town")}, .context = sales});
    ASSERT_EQ(town.Commit(), 0);
    ASSERT_EQ(schema.Commit(), 0);
  }
  DBTransaction transaction;
  DBRecordCursor order(*file, orders, HBSerialKey<9>(2));
  ASSERT_EQ(Put(order, transaction, u"Customer", u"Jørgensen"), 0);
  EXPECT_EQ(Get(order, u"Town"), "Odense");
  ASSERT_EQ(transaction.Commit(), 0);
  // Whoever deletes the customer in its own file leaves no orders behind in this one.
  EXPECT_EQ(remove(*people, customers, 2), 0);
  EXPECT_EQ(count(*people, customers), 1u);
  EXPECT_EQ(count(*file, orders), 2u);
  // And the other way round: what goes is the customer, no record of this file with the same number.
  relate(false);
  EXPECT_EQ(remove(*file, orders, 2), 0);
  EXPECT_EQ(count(*people, customers), 0u);
  EXPECT_EQ(count(*file, orders), 1u);
}

// What can't be looked up is not taken for missing, and who asks hears of it.
TEST_F(DBFileReferenceTest, LookupsTellThatTheOtherFileIsGone) {
  InstallFinds();
  Authorize();
  AddFields({{u"Town", kDataText}});
  HBSerialKey<5> const sales = file->GetTableAliasCatalog().GetFirstTableAliasKey(orders);
  DBFieldCatalog& names = file->GetTableProxy(occurrence).GetFieldCatalog();
  HBSerialKey<5> town;
  Relate(occurrence, sales, {{u"Name", u"Customer"}});
  {
    DBSchema schema(*file);
    ASSERT_EQ(schema.Open(), 0);
    DBFieldCatalog& fields = schema.GetFieldCatalog(orders);
    ASSERT_EQ(fields.Open(), 0);
    DBField field(fields, fields.GetKeyByName(u"Town"));
    ASSERT_EQ(field.Open(), 0);
    field.SetOptions(DBField::kLookup);
    field.SetLookupDef({.type = 3, .source = {occurrence, names.GetKeyByName(u"Town")}, .context = sales});
    field.SetLookupConstant(u"unknown");
    ASSERT_EQ(field.Commit(), 0);
    ASSERT_EQ(schema.Commit(), 0);
    town = HBSerialKey<5>(field.GetKey());
  }
  std::uint32_t const entered = DBField::kEnterCalculation | DBField::kReplaceExisting;
  AddFields({{u"Seen", kDataText, 0, 0, u"Customers::Town"},
             {u"Place", kDataText, entered, 0, u"Lookup(Customers::Town; \"none\")"},
             {u"Way", kDataText, entered, 0, u"\"to \" & Seen"},
             {u"Address", kDataText, entered, 0, u"\"Dear \" & Customer"}});
  auto const find = [&](char16_t const* name) {
    return HBSerialKey<5>(file->GetTableProxy(orders).GetFieldCatalog().GetKeyByName(name));
  };
  DBTransaction transaction;
  DBRecordCursor order(*file, orders);
  ASSERT_EQ(order.Create(transaction), 0);
  using Failures = DBEvalErrors::Counts;
  auto const enter = [&](char16_t const* customer) {
    DBEvalErrors::Get().StartRecording();
    EXPECT_EQ(Put(order, transaction, u"Customer", customer), 0);
    return DBEvalErrors::Get().StopRecording();
  };
  EXPECT_EQ(enter(u"Nobody"), Failures{});
  EXPECT_EQ(Get(order, u"Town"), "unknown");
  EXPECT_EQ(enter(u"Adams"), Failures{});
  EXPECT_EQ(Get(order, u"Town"), "Leeds");
  people->GetMainFile()->ForceClose(kErrorReadWrite);
  EXPECT_EQ(enter(u"Jørgensen"), (Failures{{town, 1}, {find(u"Place"), 1}, {find(u"Way"), 1}}));
  EXPECT_EQ(Get(order, u"Town"), "Leeds");
  EXPECT_EQ(Get(order, u"Place"), "Leeds");
  EXPECT_EQ(Get(order, u"Way"), "to Leeds");
  EXPECT_EQ(Get(order, u"Address"), "Dear Jørgensen");
}

// Nor is what is related over a table of another file missing while that isn't open.
TEST_F(DBFileReferenceTest, ClosesAFileOfWhoseReferencesOneIsMissing) {
  Authorize();
  session.SetAutoOpenMode(DBSession::kAutoOpenLocal);
  ASSERT_EQ(session.CloseFileUser(people), 0);
  HBSerialKey<5> const nowhere = Refer(*file, {UniversalPath(u"Nowhere.jkd12")}, u"Nowhere");
  std::shared_ptr<DBFileUser> found;
  EXPECT_NE(file->GetReferencedFileUser(nowhere, found), 0);
  EXPECT_EQ(GetReferenced(found), 0);
  found.reset();
  EXPECT_EQ(session.CloseFileUser(file), 0);
  EXPECT_FALSE(session.HasFileUsers());
}

TEST_F(DBFileReferenceTest, NothingIsMissingBehindAClosedFile) {
  InstallFinds();
  Authorize();
  AddOrder(u"Adams", u"1", u"2");
  HBSerialKey<5> const sales = file->GetTableAliasCatalog().GetFirstTableAliasKey(orders);
  HBSerialKey<5> const more(file->GetTableAliasCatalog().GetKeyByName(u"More orders"));
  for (HBSerialKey<5> const& table : {sales, more}) Relate(occurrence, table, {{u"Name", u"Customer"}});
  auto const relate = [&] {
    std::unique_ptr<DBCursor> related;
    return DBRecordCursor(*file, sales, HBSerialKey<9>(1)).GetRelated(more, related);
  };
  EXPECT_EQ(relate(), 0);
  people.reset();
  file.reset();
  ASSERT_EQ(session.CloseAllFileUsers(), 0);
  ASSERT_EQ(session.OpenFileUser(file, engine.GetPath()), 0);
  EXPECT_EQ(relate(), kErrorFileClosed);
  DBRecordCursor const all(DBResultSet::Create(*file, sales));
  for (HBSerialKey<5> const& table : {occurrence, more})
    EXPECT_EQ(DBQuery::FullJoin(all, DBResultSet::Create(*file, table)), kErrorFileClosed);
}

// Nor does what comes from there by way of other records of one's own file.
TEST_F(DBFileReferenceTest, WhatRelatedRecordsHaveFromAClosedFileStays) {
  InstallFinds();
  Authorize();
  AddOrder(u"Adams", u"1", u"2");
  HBSerialKey<5> const sales = file->GetTableAliasCatalog().GetFirstTableAliasKey(orders);
  HBSerialKey<5> const more(file->GetTableAliasCatalog().GetKeyByName(u"More orders"));
  Relate(occurrence, sales, {{u"Name", u"Customer"}});
  Relate(more, sales, {{u"Customer", u"Customer"}});
  std::uint32_t const entered = DBField::kEnterCalculation | DBField::kReplaceExisting;
  AddFields({{u"Seen", kDataText, DBField::kUnstored, 0, u"Customers::Town"},
             {u"Letters", kDataNumber, DBField::kUnstored, 0, u"Length(Customers::Town)"}});
  AddTotal(u"All letters", u"Letters");
  AddFields({{u"All", kDataNumber, entered, 0, u"More orders::All letters + 0 * Price"},
             {u"Way", kDataText, DBField::kUnstored, 0, u"Customer & \" to \" & Extend(Customers::Town)"},
             {u"Place", kDataText, entered, 0, u"\"to \" & More orders::Seen & Left(Price; 0)"},
             {u"Sum", kDataNumber, entered, 0, u"Sum(More orders::Letters) + 0 * Price"},
             {u"Named", kDataText, entered, 0, u"GetField(\"Customers::Town\") & Left(Price; 0)"},
             {u"Told", kDataText, entered, 0, u"Evaluate(\"Customers::Town\") & Left(Price; 0)"},
             {u"Home", kDataText, 0, 0, u"Lookup(Customers::Town) & Left(Price; 0)"},
             {u"Worth", kDataNumber, 0, 0, u"Quantity * Lookup(More orders::Letters)"},
             {u"Town", kDataText}});
  {
    DBSchema schema(*file);
    DBFieldCatalog& fields = schema.GetFieldCatalog(orders);
    ASSERT_EQ(fields.Open(), 0);
    DBField town(fields, fields.GetKeyByName(u"Town"));
    ASSERT_EQ(town.Open(), 0);
    town.SetOptions(DBField::kLookup);
    town.SetLookupDef({.flags = 1, .source = {more, fields.GetKeyByName(u"Seen")}, .context = sales});
    ASSERT_EQ(town.Commit(), 0);
    ASSERT_EQ(schema.Commit(), 0);
  }
  auto const enter = [&] {
    DBTransaction transaction;
    DBRecordCursor order(*file, orders, HBSerialKey<9>(1));
    EXPECT_EQ(Put(order, transaction, u"Customer", u"Adams"), 0);
    EXPECT_EQ(Put(order, transaction, u"Price", u"3"), 0);
    EXPECT_EQ(Put(order, transaction, u"Quantity", u"2"), 0);
    EXPECT_EQ(transaction.Commit(), 0);
    return Get(order, u"Place") + ", " + Get(order, u"Sum") + ", " + Get(order, u"All") + ", " +
           Get(order, u"Named") + ", " + Get(order, u"Told") + ", " + Get(order, u"Town") + ", " +
           Get(order, u"Home") + ", " + Get(order, u"Worth");
  };
  EXPECT_EQ(enter(), "to Leeds, 5, 5, Leeds, Leeds, Leeds, Leeds, 10");
  people.reset();
  file.reset();
  ASSERT_EQ(session.CloseAllFileUsers(), 0);
  ASSERT_EQ(session.OpenFileUser(file, engine.GetPath()), 0);
  // Nobody takes a former total for that of the present price.
  EXPECT_EQ(enter(), "to Leeds, 5, 5, Leeds, Leeds, Leeds, ?, ?");
  DBRecordCursor const order(*file, orders, HBSerialKey<9>(1));
  EXPECT_EQ(Get(order, u"Seen") + ", " + Get(order, u"Way"), "?, Adams to ?");
}

// Or by way of a match field whose values come from there.
TEST_F(DBFileReferenceTest, WhatIsRelatedByValuesOfAClosedFileStays) {
  InstallFinds();
  Authorize();
  HBSerialKey<5> const sales = file->GetTableAliasCatalog().GetFirstTableAliasKey(orders);
  HBSerialKey<5> const more(file->GetTableAliasCatalog().GetKeyByName(u"More orders"));
  Relate(sales, occurrence, {{u"Customer", u"Name"}});
  AddFields({{u"Town", kDataText, DBField::kUnstored, 0, u"Customers::Town"}});
  Relate(sales, more, {{u"Town", u"Customer"}});
  AddFields({{u"Fee", kDataNumber, DBField::kEnterCalculation | DBField::kReplaceExisting, 0,
              u"Sum(More orders::Price) + 0 * Length(Customer)"}});
  AddOrder(u"Leeds", u"1", u"7");
  AddOrder(u"Adams", u"1", u"2");
  auto const enter = [&] {
    DBTransaction transaction;
    DBRecordCursor order(*file, orders, HBSerialKey<9>(2));
    EXPECT_EQ(Put(order, transaction, u"Customer", u"Adams"), 0);
    EXPECT_EQ(transaction.Commit(), 0);
    return Get(order, u"Fee");
  };
  EXPECT_EQ(enter(), "7");
  people.reset();
  file.reset();
  ASSERT_EQ(session.CloseAllFileUsers(), 0);
  ASSERT_EQ(session.OpenFileUser(file, engine.GetPath()), 0);
  EXPECT_EQ(enter(), "7");
}

// Whoever asks while it is closed hears so, and has what it holds once it is open, with all that he has in his hands.
TEST_F(DBFileReferenceTest, FormulasReadAFileThatOpensLater) {
  InstallFinds();
  Authorize();
  AddOrder(u"Adams", u"1", u"2");
  HBSerialKey<5> const sales = file->GetTableAliasCatalog().GetFirstTableAliasKey(orders);
  Relate(sales, occurrence, {{u"Customer", u"Name"}});
  AddFields({{u"Seen", kDataText, DBField::kUnstored, 0, u"Customers::Town"},
             {u"Dear", kDataText, DBField::kUnstored, 0, u"\"to \" & Seen"},
             {u"Entered", kDataText, DBField::kEnterCalculation | DBField::kReplaceExisting, 0,
              u"Customers::Town & Left(Customer; 0)"}});
  {
    DBPrivileges set(*file, KUnknown);
    LimitRecords(set, orders, {DBAccess::kEdit}, DBAccess::kView, u"Customers::Town = \"Leeds\"");
    ASSERT_EQ(set.Commit(), 0);
    AddAccount(*file, u"Ann", u"x", HBSerialKey<7>(set.GetKey()));
  }
  for (bool const isLimited : {false, true}) {
    people.reset();
    file.reset();
    ASSERT_EQ(session.CloseAllFileUsers(), 0);
    DBAuthenticationInfo const login =
        isLimited ? DBAuthenticationInfo(u"Ann", u"x") : DBAuthenticationInfo();
    ASSERT_EQ(session.OpenFileUser(file, engine.GetPath(), nullptr, login), 0);
    DBRecordCursor order(*file, orders, HBSerialKey<9>(1));
    DBField const dear = FieldOf(order, u"Dear");
    auto const read = [&] {
      DBData value;
      DBError const error = order.GetData(value, {orders, dear.GetKey()}, dear);
      return error == 0 ? value.GetAsText().AsUnistring().ToUTF8() : "#" + std::to_string(error.GetCode());
    };
    auto const enter = [&] {
      DBTransaction transaction;
      EXPECT_EQ(Put(order, transaction, u"Customer", u"Adams"), 0);
      EXPECT_EQ(transaction.Commit(), 0);
    };
    EXPECT_EQ(read() + ", " + Get(order, u"Customer"), isLimited ? "to ?, #200" : "to ?, Adams");
    if (!isLimited) enter();
    ASSERT_EQ(session.OpenFileUser(people, GetPeoplePath()), 0);
    enter();
    EXPECT_EQ(read() + ", " + Get(order, u"Entered"), "to Leeds, Leeds");
  }
}

// A window may show records before a script says where the other file is.
TEST_F(DBFileReferenceTest, FindsAFileAsSoonAsItsVariableIsSet) {
  InstallFinds();
  Authorize();
  AddOrder(u"Adams", u"1", u"2");
  Relate(file->GetTableAliasCatalog().GetFirstTableAliasKey(orders), occurrence, {{u"Customer", u"Name"}});
  AddFields({{u"Seen", kDataText, DBField::kUnstored, 0, u"Customers::Town"}});
  DBFileReference changed(*file, reference);
  ASSERT_EQ(changed.Open(), 0);
  ASSERT_TRUE(changed.Set(UniversalPath(u"$$people")));
  ASSERT_EQ(changed.Commit(), 0);
  for (bool const isOpen : {true, false}) {
    EXPECT_TRUE(isOpen || session.CloseFileUser(people) == 0);
    session.SetAutoOpenMode(DBSession::kAutoOpenLocal);
    for (auto const& [place, seen] : {std::pair(u"Nowhere", "?"), {u"People.jkd12", "Leeds"}}) {
      DBData value;
      ASSERT_EQ(value.SetAsText(unistring(place), file->GetLocale()), 0);
      ASSERT_TRUE(file->GetGlobalVars().SetVariableValue(u"$$people", value, true));
      for (int i = 0; i < 2; ++i)
        EXPECT_EQ(Get(DBRecordCursor(*file, orders, HBSerialKey<9>(1)), u"Seen"), seen) << isOpen;
    }
    ASSERT_EQ(session.CloseFileUser(file), 0);
    ASSERT_EQ(session.OpenFileUser(file, engine.GetPath()), 0);
  }
}

// By a calculation that reads the other file, or calls a function. Either may be missing.
TEST_F(DBFileReferenceTest, RulesHideWhatTheyCannotDecide) {
  InstallFinds();
  Authorize();
  Relate(file->GetTableAliasCatalog().GetFirstTableAliasKey(orders), occurrence, {{u"Customer", u"Name"}});
  auto function = std::make_unique<FunctionOfTest>();
  FunctionOfTest::sWork = [] {};
  AddFields({{u"Seen", kDataText, DBField::kUnstored, 0, u"Left ( Customers::Town ; 5 * Meanwhile )"}});
  AddOrder(u"Adams", u"1", u"2");
  AddOrder(u"Jørgensen", u"1", u"2");
  DBPrivileges set(*file, KUnknown);
  LimitRecords(set, orders, {}, DBAccess::kView, u"Seen ≠ \"Leeds\"");
  ASSERT_EQ(set.Commit(), 0);
  AddAccount(*file, u"Eve", u"x", set.GetKey());
  AddAccount(*people, u"Eve", u"x", DBPrivileges::KDataEntry());
  ASSERT_EQ(session.CloseFileUser(people), 0);
  ASSERT_EQ(session.CloseFileUser(file), 0);
  auto const getCustomers = [&] {
    DBSession hers({u"Eve", u"x"});
    hers.SetAutoOpenMode(DBSession::kAutoOpenLocal);
    EXPECT_EQ(hers.OpenFileUser(file, engine.GetPath()), 0);
    std::string customers;
    for (DBRecordCursor order(*file, orders); order.GetNext();) customers += Get(order, u"Customer") + " ";
    file.reset();
    return customers;
  };
  EXPECT_EQ(getCustomers(), "#200 Jørgensen ");
  function.reset();
  EXPECT_EQ(getCustomers(), "#200 #200 ");
  function = std::make_unique<FunctionOfTest>();
  FunctionOfTest::sWork = [] {};
  ASSERT_EQ(File(GetPeoplePath()).Rename(engine.GetPath("Away.jkd12")), 0);
  EXPECT_EQ(getCustomers(), "#200 #200 ");
}

// Also where only she has it: the host of her orders can't tell then which of them she may see, and she looks for them herself.
TEST_F(DBFileReferenceTest, RulesShowWhatAnOpenFileDecides) {
  InstallFinds();
  Authorize();
  DBFileReference changed(*file, reference);
  ASSERT_EQ(changed.Open(), 0);
  ASSERT_TRUE(changed.Set(GetPeoplePath()));
  ASSERT_EQ(changed.Commit(), 0);
  HBSerialKey<5> const sales = file->GetTableAliasCatalog().GetFirstTableAliasKey(orders);
  Relate(sales, occurrence, {{u"Customer", u"Name"}});
  AddFields({{u"Seen", kDataText, DBField::kUnstored, 0, u"Customers::Town"}});
  AddOrder(u"Adams", u"1", u"2");
  AddOrder(u"Jørgensen", u"1", u"2");
  DBPrivileges set(*file, KUnknown);
  LimitRecords(set, orders, {}, DBAccess::kView, u"Seen ≠ \"Leeds\"");
  ASSERT_EQ(set.Commit(), 0);
  AddAccount(*file, u"Eve", u"x", set.GetKey());
  AddAccount(*people, u"Eve", u"x", DBPrivileges::KDataEntry());
  ASSERT_EQ(session.CloseFileUser(people), 0);
  ASSERT_EQ(file->SetShareable(true), 0);
  DBSession hers({u"Eve", u"x"});
  std::shared_ptr<DBFileUser> eve;
  ASSERT_EQ(hers.OpenFileUser(people, GetPeoplePath()), 0);
  ASSERT_EQ(hers.OpenFileUser(eve, engine.GetPath()), 0);
  auto const requests = DBRequestSet::Create(*eve, sales);
  DBTransaction asked;
  DBRequestCursor request(requests);
  ASSERT_EQ(request.Create(asked), 0);
  DBFieldSpec const quantity(sales, KeyOf(sales, u"Quantity"));
  DBData wanted;
  wanted.SetAsNumber(FixPt(1));
  ASSERT_EQ(request.PutData(asked, wanted, quantity, DBField(*eve, quantity)), 0);
  auto const found = DBResultSet::Create(*eve, sales);
  EXPECT_EQ(found->Find(requests), 0);
  EXPECT_EQ(found->GetRowCount(), 1);
  people.reset();
}

// A host knows nothing of the rules of other files, and keeps back what his guest may not see.
TEST_F(DBFileReferenceTest, RulesHideWhatAnotherHostDoesNotTell) {
  InstallFinds();
  Authorize();
  Relate(file->GetTableAliasCatalog().GetFirstTableAliasKey(orders), occurrence, {{u"Customer", u"Name"}});
  AddOrder(u"Adams", u"1", u"2");
  AddOrder(u"Jørgensen", u"1", u"2");
  DBPrivileges set(*file, KUnknown), there(*people, KUnknown);
  LimitRecords(set, orders, {}, DBAccess::kView, u"Customers::Town ≠ \"Leeds\"");
  AllowRecords(there, customers, {});
  ASSERT_EQ(set.Commit(), 0);
  ASSERT_EQ(there.Commit(), 0);
  AddAccount(*file, u"Eve", u"x", set.GetKey());
  AddAccount(*people, u"Eve", u"x", there.GetKey());
  for (DBFileUser* const shared : {file.get(), people.get()}) {
    LetGuestsIn(*shared);
    ASSERT_EQ(shared->SetShareable(true), 0);
  }
  auto const check = [&] {
    DBSession hers({u"Eve", u"x"});
    std::shared_ptr<DBFileUser> own, other;
    ASSERT_EQ(hers.OpenFileUser(other, GetPeoplePath()), 0);
    ASSERT_EQ(hers.OpenFileUser(own, engine.GetPath()), 0);
    std::string seen;
    for (DBRecordCursor order(*own, orders); order.GetNext();) {
      // The engine itself may have looked for the same records before.
      DBRecordCursor asEngine(*own, own->GetTableAliasCatalog().GetFirstTableAliasKey(orders),
                              order.GetRowKey());
      asEngine.SetAccessFlags(DBCursor::kIgnorePrivileges);
      std::unique_ptr<DBCursor> related;
      EXPECT_EQ(asEngine.GetRelated(occurrence, related), 0);
      seen += Get(order, u"Customer") + " ";
    }
    EXPECT_EQ(seen, other->IsRemote() ? "#200 #200 " : "#200 Jørgensen ");
  };
  check();
  ASSERT_EQ(there.Open(), 0);
  DBAccess access = there.GetTableAccess(customers);
  access.SetRowAccessLevel(DBAccess::kView, DBAccess::kAllRows);
  there.SetTableAccess(customers, access);
  there.SetFieldAccess(customers, people->GetTableProxy(customers).GetFieldCatalog().GetKeyByName(u"Town"),
                       DBAccessLevel::kNone);
  ASSERT_EQ(there.Commit(), 0);
  check();
}

// But it sends the fields by which its files relate records, also of those that it hides, be they empty.
TEST_F(DBFileReferenceTest, RulesFindWhatIsRelatedAmongHiddenRecords) {
  InstallFinds();
  Authorize();
  Relate(file->GetTableAliasCatalog().GetFirstTableAliasKey(orders), occurrence, {{u"Customer", u"Name"}});
  AddOrder(u"Adams", u"1", u"2");
  AddOrder(u"Jørgensen", u"1", u"2");
  AddCustomer(*people, customers, u"", u"Leeds");
  DBPrivileges set(*file, KUnknown), there(*people, KUnknown);
  LimitRecords(set, orders, {}, DBAccess::kView, u"Customers::Town = \"Odense\"");
  LimitRecords(there, customers, {}, DBAccess::kView, u"Town = \"Odense\"");
  ASSERT_EQ(set.Commit(), 0);
  ASSERT_EQ(there.Commit(), 0);
  AddAccount(*file, u"Eve", u"x", set.GetKey());
  AddAccount(*people, u"Eve", u"x", there.GetKey());
  for (DBFileUser* const shared : {file.get(), people.get()}) {
    LetGuestsIn(*shared);
    ASSERT_EQ(shared->SetShareable(true), 0);
  }
  DBSession hers({u"Eve", u"x"});
  std::shared_ptr<DBFileUser> own, other;
  ASSERT_EQ(hers.OpenFileUser(other, GetPeoplePath()), 0);
  ASSERT_EQ(hers.OpenFileUser(own, engine.GetPath()), 0);
  EXPECT_EQ(Get(DBRecordCursor(*own, orders, HBSerialKey<9>(1)), u"Customer"), "#200");
  EXPECT_EQ(Get(DBRecordCursor(*own, orders, HBSerialKey<9>(2)), u"Customer"), "Jørgensen");
}

// Each file has numbers of its own for fonts.
TEST_F(DBFileReferenceTest, TextsOfTheOtherFileKeepTheirFonts) {
  InstallCalcFunctions();
  Authorize();
  AddOrder(u"Ann", u"1", u"2");
  DBTransaction transaction;
  auto const solve = [](DBRecordCursor const& cursor, char16_t const* formula) {
    DBExpressionEnv env(&cursor.GetAliasFileUser(), cursor.GetTableAliasKey());
    env.SetCursors(&cursor, nullptr);
    DBData value;
    EXPECT_EQ(env.Evaluate(Text(unistring(formula)), value), 0);
    return value;
  };
  auto const put = [&](DBRecordCursor& cursor, char16_t const* name, DBData value) {
    DBField const field = FieldOf(cursor, name);
    EXPECT_EQ(
        cursor.PutData(transaction, value, DBFieldSpec(cursor.GetTableAliasKey(), field.GetKey()), field), 0);
  };
  DBRecordCursor order(*file, file->GetTableAliasCatalog().GetFirstTableAliasKey(orders), HBSerialKey<9>(1));
  DBRecordCursor adams(*people, people->GetTableAliasCatalog().GetFirstTableAliasKey(customers),
                       HBSerialKey<9>(2));
  put(order, u"Customer", solve(order, u"TextFont(\"Ann\"; \"DejaVu Serif\")"));
  put(adams, u"Name", solve(adams, u"TextFont(\"Adams\"; \"DejaVu Sans Mono\")"));
  ASSERT_EQ(transaction.Commit(), 0);

  DBRecordCursor const seen(*file, occurrence, HBSerialKey<9>(2));
  for (char16_t const* const formula :
       {u"Name", u"\"\" & Name", u"Substitute(\"a\"; \"a\"; Name)", u"Replace(\"\"; 1; 0; Name)",
        u"Let(n = Name; n & \"\")", u"List(Name; \"\")", u"List(Name)", u"Max(Name)"}) {
    put(order, u"Customer", solve(seen, formula));
    EXPECT_EQ(solve(order, u"GetAsCSS(Customer)").GetAsText().AsUnistring().ToUTF8(),
              "<span style=\"font-family: 'DejaVu Sans Mono';\">Adams</span>")
        << unistring(formula).ToUTF8();
  }
  put(order, u"Customer", solve(order, u"TextFont(\"Ann\"; \"DejaVu Serif\")"));
  for (char16_t const* const formula : {u"Customer", u"\"\" & Customer", u"Replace(1; 1; 1; Customer)"}) {
    put(adams, u"Name", solve(order, formula));
    EXPECT_EQ(solve(adams, u"GetAsCSS(Name)").GetAsText().AsUnistring().ToUTF8(),
              "<span style=\"font-family: 'DejaVu Serif';\">Ann</span>")
        << unistring(formula).ToUTF8();
  }
}

TEST_F(DBFileReferenceTest, FilesCloseInAnyOrder) {
  Authorize();
  HBSerialKey<5> const back = Occur(*people, u"Orders", orders, Refer(*people, {engine.GetPath()}));
  AddOrder(u"Ann", u"2", u"3");
  auto const use = [&] {
    EXPECT_EQ(GetCustomers(*file).size(), 2u);
    EXPECT_EQ(people->GetTableProxy(back).GetRowCount(), 1u);
  };
  use();
  EXPECT_EQ(session.CloseFileUser(file), 0);
  EXPECT_EQ(people->GetTableProxy(back).GetStatus(), 100);
  ASSERT_EQ(session.OpenFileUser(file, engine.GetPath()), 0);
  use();
  EXPECT_EQ(session.CloseFileUser(people), 0);
  EXPECT_EQ(GetCustomers(*file), People());

  // One that is open for the other's sake alone goes with it.
  session.SetAutoOpenMode(DBSession::kAutoOpenLocal);
  std::shared_ptr<DBFileUser> found;
  ASSERT_EQ(GetReferenced(found, true), 0);
  EXPECT_EQ(found->GetTableProxy(back).GetRowCount(), 1u);
  found.reset();
  EXPECT_EQ(GetCustomers(*file).size(), 2u);
  EXPECT_EQ(session.GetFileUserListCopy().size(), 2u);
  EXPECT_EQ(session.CloseFileUser(file), 0);
  EXPECT_EQ(session.GetFileUserListCopy().size(), 0u);
}

// Nobody has the other file in his hands because a formula has read it.
TEST_F(DBFileReferenceTest, FormulasKeepNoFileOpen) {
  InstallFinds();
  Authorize();
  AddOrder(u"Adams", u"1", u"2");
  HBSerialKey<5> const sales = file->GetTableAliasCatalog().GetFirstTableAliasKey(orders);
  Relate(sales, occurrence, {{u"Customer", u"Name"}});
  AddFields({{u"Town", kDataText, DBField::kUnstored, 0, u"Customers::Town"},
             {u"Twice", kDataText, DBField::kUnstored, 0, u"Town & Town"}});
  DBRecordCursor const order(*file, sales, HBSerialKey<9>(1));
  DBField const twice = FieldOf(order, u"Twice");
  DBData value;
  EXPECT_EQ(order.GetData(value, {sales, twice.GetKey()}, twice), 0);
  EXPECT_EQ(value.GetAsText().AsUnistring(), u"LeedsLeeds");
  EXPECT_EQ(session.CloseFileUser(people), 0);
}

// An application shows its tables anew when it is told, also while one of their files closes.
TEST_F(DBFileReferenceTest, TablesOfAClosedFileAreLookedForAgain) {
  struct ShowingUser : DBFileUser {
    using DBFileUser::DBFileUser;
    void OnCatalogChange(HBAbstractKey const&, HBAbstractKey const&) override {
      if (!(shown == KUnknown)) static_cast<void>(GetTableProxy(shown));
    }
    HBSerialKey<5> shown = KUnknown;
  };
  Authorize();
  ASSERT_EQ(session.CloseFileUser(people), 0);
  ASSERT_EQ(session.CloseFileUser(file), 0);
  SessionWith<ShowingUser> showing;
  ASSERT_EQ(showing.OpenFileUser(file, engine.GetPath()), 0);
  ASSERT_EQ(showing.OpenFileUser(people, GetPeoplePath()), 0);
  static_cast<ShowingUser&>(*file).shown = occurrence;
  EXPECT_EQ(GetCustomers(*file).size(), 2u);
  EXPECT_EQ(showing.CloseFileUser(people), 0);
  showing.SetAutoOpenMode(DBSession::kAutoOpenLocal);
  EXPECT_EQ(GetCustomers(*file).size(), 2u);
  EXPECT_EQ(showing.CloseFileUser(file), 0);
}

// Windows are often in one file, with the relationships for them, and all records in another.
TEST_F(DBFileReferenceTest, TheFileThatShowsATableHearsThatOthersAreRelated) {
  class Hearing : public DBFileUser {
  public:
    using DBFileUser::DBFileUser;
    void OnRelationChange(HBSerialKey<5> const& from, HBSerialKey<5> const& to, HBSerialKey<9> const* row,
                          HBAbstractKey const*) override {
      if (row) heard.emplace(from, to);
    }
    std::set<std::pair<HBSerialKey<5>, HBSerialKey<5>>> heard;
  };
  Authorize();
  HBSerialKey<5> const own = file->GetTableAliasCatalog().GetFirstTableAliasKey(orders);
  Relate(occurrence, own, {{u"Both", u"Customer"}});
  ASSERT_EQ(session.CloseFileUser(people), 0);
  ASSERT_EQ(session.CloseFileUser(file), 0);
  SessionWith<Hearing> hearing;
  ASSERT_EQ(hearing.OpenFileUser(file, engine.GetPath()), 0);
  ASSERT_EQ(hearing.OpenFileUser(people, GetPeoplePath()), 0);
  {
    auto& heard = static_cast<Hearing&>(*file).heard;
    DBTransaction transaction(false);
    DBRecordCursor customer(*file, occurrence);
    ASSERT_TRUE(customer.GetNext());
    orders = occurrence;
    EXPECT_EQ(Put(customer, transaction, u"Number", u"7"), 0);
    EXPECT_TRUE(heard.empty());
    EXPECT_EQ(Put(customer, transaction, u"Town", u"Ribe"), 0);  // of which the match field is made
    EXPECT_TRUE(heard.contains({occurrence, own}));
  }
  EXPECT_EQ(hearing.CloseFileUser(people), 0);
  EXPECT_EQ(hearing.CloseFileUser(file), 0);
}

// Another thread looks for the file while somebody is asked whether a third one may open it.
TEST_F(DBFileReferenceTest, FilesAreFoundOnceSomebodyHasAdmittedAnother) {
  struct Asking : DBSession {
    DBError AddAuthorization(DBError const&, DBFileUser&, DBFileUser&) override {
      std::jthread(meanwhile).join();
      return 0;
    }
    std::function<void()> meanwhile;
  };
  Authorize();
  std::shared_ptr<DBFileUser> third;
  ASSERT_EQ(session.CreateFileUser(third, engine.GetPath("Third.jkd12")), 0);
  third.reset();
  people.reset();
  file.reset();
  ASSERT_EQ(session.CloseAllFileUsers(), 0);
  Asking asking;
  asking.SetAutoOpenMode(DBSession::kAutoOpenRestoring);  // so nobody waits for it
  ASSERT_EQ(asking.OpenFileUser(file, engine.GetPath()), 0);
  ASSERT_EQ(asking.OpenFileUser(third, engine.GetPath("Third.jkd12")), 0);
  EXPECT_EQ(GetCustomers(*file).size(), 0u);
  asking.meanwhile = [&] { EXPECT_EQ(GetCustomers(*file).size(), 0u); };
  EXPECT_EQ(asking.OpenFileUser(people, GetPeoplePath(), third.get()), 0);
  EXPECT_EQ(GetCustomers(*file).size(), 2u);
  people.reset();
  third.reset();
  file.reset();
}

// Whoever looks at its tables in the midst of an edit sees those of the other file, and would enter his records there later.
TEST_F(DBFileReferenceTest, LeadsWhereItDidWhenAnEditIsGivenUp) {
  Authorize();
  std::shared_ptr<DBFileUser> another;
  ASSERT_EQ(session.CreateFileUser(another, engine.GetPath("Others.jkd12")), 0);
  ASSERT_EQ(DBAuthFileCatalog::AddAuthorization(*another, *file), 0);
  ASSERT_EQ(DBAuthFileCatalog::AddAuthorization(*file, *another), 0);
  EXPECT_EQ(GetCustomers(*file).size(), 2u);
  DBFileRefCatalog& references = file->GetFileRefCatalog();
  ASSERT_EQ(references.Open(), 0);
  DBFileReference edited(references, reference);
  ASSERT_EQ(edited.Open(), 0);
  ASSERT_TRUE(edited.Set(another->GetUniversalPath()));
  ASSERT_EQ(edited.Commit(), 0);
  Occur(*file, u"Other orders", orders, KLocalToFile);  // with which everything is looked for again
  std::shared_ptr<DBFileUser> found;
  EXPECT_EQ(GetReferenced(found), 0);
  EXPECT_EQ(found, another);
  EXPECT_EQ(GetCustomers(*file).size(), 0u);
  references.Abort();
  EXPECT_EQ(GetCustomers(*file).size(), 2u);
}

// Others look for the file again where it is by then.
TEST_F(DBFileReferenceTest, LeadsOthersToAFileThatWasNotFoundBefore) {
  Authorize();
  std::unique_ptr<DBFileReference> const changed = file->GetFileRefCatalog().Find(u"People");
  ASSERT_EQ(changed->Open(), 0);
  ASSERT_TRUE(changed->Set(UniversalPath(u"Nowhere.jkd12")));
  ASSERT_EQ(changed->Commit(), 0);
  ASSERT_EQ(file->SetShareable(true), 0);
  ASSERT_EQ(people->SetShareable(true), 0);
  DBSession other;
  std::shared_ptr<DBFileUser> second, his;
  ASSERT_EQ(other.OpenFileUser(second, engine.GetPath()), 0);
  ASSERT_EQ(other.OpenFileUser(his, GetPeoplePath()), 0);
  for (int i = 0; i < 2; ++i) EXPECT_EQ(GetCustomers(*second), People());
  ASSERT_EQ(changed->Open(), 0);
  ASSERT_TRUE(changed->Set(UniversalPath(u"People.jkd12")));
  ASSERT_EQ(changed->Commit(), 0);
  other.ProcessNotifications();
  EXPECT_EQ(GetCustomers(*second).size(), 2u);
  second.reset();
  his.reset();
}

// Somebody looks something up in backups while he works.
TEST_F(DBFileReferenceTest, LeadsToTheFirstOfSeveralOpenFiles) {
  Authorize();
  std::vector<UniversalPath> paths;
  std::vector<std::shared_ptr<DBFileUser>> open;
  for (char const* const name : {"4.jkd12", "3.jkd12", "2.jkd12", "1.jkd12"}) {
    paths.insert(paths.begin(), engine.GetPath(name));
    ASSERT_EQ(people->Copy(paths.front()), 0);
    ASSERT_EQ(session.OpenFileUser(open.emplace_back(), paths.front()), 0);
    std::shared_ptr<DBFileUser> found;
    ASSERT_TRUE(session.FindFileUser(found, paths, file.get()));
    EXPECT_EQ(found, open.back());
  }
  open.clear();
}

TEST_F(DBFileReferenceTest, OpensFilesWhereTheApplicationAsksPeople) {
  struct AskingSession : DBSession {
    bool PerformFunctionOnRenderThreadIfNeeded(bool, std::function<void()> const& function,
                                               std::function<bool()> const&, bool) override {
      if (std::exchange(isThere, true)) return false;
      function();
      isThere = false;
      ++count;
      return true;
    }
    bool isThere = false;
    int count = 0;
  };
  Authorize();
  ASSERT_EQ(session.CloseFileUser(people), 0);
  ASSERT_EQ(session.CloseFileUser(file), 0);
  AskingSession asking;
  asking.SetAutoOpenMode(DBSession::kAutoOpenLocal);
  std::shared_ptr<DBFileUser> found;
  ASSERT_EQ(asking.OpenFileUser(file, engine.GetPath()), 0);
  for (int i = 0; i < 2; ++i) EXPECT_EQ(GetReferenced(found), 0);
  EXPECT_TRUE(found);
  EXPECT_EQ(asking.count, 1);
  found.reset();
  EXPECT_EQ(asking.CloseFileUser(file), 0);
}

// Nobody has the other file in his hands, so nobody could log in there again.
TEST_F(DBFileReferenceTest, WhoLogsInAgainIsHimselfInTheOtherFile) {
  AddStaff();
  ASSERT_EQ(session.OpenFileUser(file, engine.GetPath(), nullptr, {u"Boss", u"x"}), 0);
  EXPECT_EQ(GetCustomers(*file).size(), 2u);
  struct {
    char16_t const* name;
    bool hasAll;
    char const* second;
  } const cases[] = {
      {u"Clerk", false, "Adams of Leeds"}, {u"Stranger", false, "#202"}, {u"Boss", true, "Adams of Leeds"}};
  std::shared_ptr<DBFileUser> there;
  for (auto const& c : cases) {
    ASSERT_EQ(file->Relogin({c.name, u"x"}, false, 1), 0);
    ASSERT_EQ(GetReferenced(there), 0);
    EXPECT_EQ(there->HasGlobalAccess(), c.hasAll) << unistring(c.name).ToUTF8();
    EXPECT_EQ(GetCustomers(*file).back(), c.second) << unistring(c.name).ToUTF8();
  }
  ASSERT_EQ(session.OpenFileUser(people, GetPeoplePath()), 0);  // and now somebody has
  ASSERT_EQ(file->Relogin({u"Clerk", u"x"}, false, 1), 0);
  EXPECT_TRUE(people->HasGlobalAccess());
}

// The application has no answer when somebody is to be asked who he is there.
TEST_F(DBFileReferenceTest, NobodyKeepsTheFormerUsersLoginInOtherFiles) {
  struct : DBSession {
    DBError Authenticate(DBError const&, LoginFlags, UniversalPath const&, DBAuthenticationInfo&,
                         std::unique_ptr<unistringSecure>&, DBHostIdentity const&) override {
      throw std::runtime_error("no window");
    }
  } asking;
  AddStaff();
  asking.SetAutoOpenMode(DBSession::kAutoOpenLocal);
  ASSERT_EQ(asking.OpenFileUser(file, engine.GetPath(), nullptr, {u"Boss", u"x"}), 0);
  HBSerialKey<5> const toThird = Refer(*file, {UniversalPath(u"Third.jkd12")}, u"Third");
  std::shared_ptr<DBFileUser> others[2];
  ASSERT_EQ(GetReferenced(others[0]), 0);
  ASSERT_EQ(file->GetReferencedFileUser(toThird, others[1]), 0);
  for (auto const& other : others) EXPECT_TRUE(other->HasGlobalAccess());
  EXPECT_EQ(file->Relogin({u"Stranger", u"x"}, false, 1), 0);
  for (auto const& other : others) EXPECT_FALSE(other->HasGlobalAccess());
  EXPECT_EQ(GetCustomers(*file).back(), "#202");
  for (auto& other : others) other.reset();
  EXPECT_EQ(asking.CloseFileUser(file), 0);
}

TEST_F(DBFileReferenceTest, NobodyKeepsTheFormerUsersLoginBehindAFileThatRefusesHim) {
  AddStaff();
  ASSERT_EQ(session.OpenFileUser(file, engine.GetPath(), nullptr, {u"Boss", u"x"}), 0);
  std::shared_ptr<DBFileUser> there;
  std::shared_ptr<DBFileUser> third;
  HBSerialKey<5> const toThird = Refer(*file, {UniversalPath(u"Third.jkd12")}, u"Third");
  ASSERT_EQ(GetReferenced(there), 0);
  HBSerialKey<5> const onwards = Refer(*there, {UniversalPath(u"Third.jkd12")}, u"Third");
  ASSERT_EQ(there->GetReferencedFileUser(onwards, third), 0);
  EXPECT_TRUE(third->HasGlobalAccess());
  for (bool const isKnownThere : {false, true}) {
    if (isKnownThere) AddAccount(*third, u"Stranger", u"x", DBPrivileges::KReadOnly());
    ASSERT_EQ(file->Relogin({u"Stranger", u"x"}, false, 1), 0);
    EXPECT_FALSE(third->HasGlobalAccess());
    EXPECT_EQ(third->GetUserNameW(), isKnownThere ? u"Stranger" : u"");
    ASSERT_EQ(file->Relogin({u"Boss", u"x"}, false, 1), 0);
    EXPECT_TRUE(third->HasGlobalAccess());
  }
  ASSERT_EQ(file->GetReferencedFileUser(toThird, there), 0);
  EXPECT_EQ(there, third);
}

TEST_F(DBFileReferenceTest, WhoTakesThePlaceOfTheSessionsUserIsHimselfInOtherFiles) {
  AddStaff();
  session.SetUserAuthenticationInfo({u"Boss", u"x"});
  ASSERT_EQ(session.OpenFileUser(file, engine.GetPath()), 0);
  EXPECT_EQ(GetCustomers(*file).size(), 2u);
  std::shared_ptr<DBFileUser> there;
  std::shared_ptr<DBFileUser> third;
  for (char16_t const* const name : {u"Clerk", u"Boss"}) {
    ASSERT_EQ(file->Relogin({name, u"x"}, false, 1), 0);
    ASSERT_EQ(GetReferenced(there), 0);
    EXPECT_EQ(there->GetUserNameW(), name);
    ASSERT_EQ(session.OpenFileUser(third, engine.GetPath("Third.jkd12"), there.get()), 0);
    EXPECT_EQ(third->GetUserNameW(), name);
    EXPECT_EQ(session.CloseFileUser(third), 0);
  }
  ASSERT_EQ(file->Relogin({u"Stranger", u"x"}, false, 1), 0);
  EXPECT_EQ(GetCustomers(*file).back(), "#202");
}

// An identity service knows them apart, and this file doesn't.
TEST_F(DBFileReferenceTest, WhoSharesAnAccountHereIsHimselfInTheOtherFile) {
  AddStaff();
  DBUserAccountCatalog::SetExternalAuthenticator([](DBFileUser const* user, DBAuthenticationInfo& credentials,
                                                    HBAbstractKey& account, unsigned, RCConnection const*) {
    DBUserAccountCatalog& accounts = user->GetUserAccountCatalog();
    DBError const error = DBUserAccountCatalog::InternalAuthenticator(user, credentials, account);
    HBSerialKey<7> staff;
    if (error == 0 && accounts.GetKeyByName(u"Stranger", staff)) account = staff;
    return error;
  });
  ASSERT_EQ(session.OpenFileUser(file, engine.GetPath(), nullptr, {u"Boss", u"x"}), 0);
  EXPECT_EQ(GetCustomers(*file).size(), 2u);
  std::shared_ptr<DBFileUser> there;
  for (char16_t const* const name : {u"Clerk", u"Boss"}) {
    EXPECT_EQ(file->Relogin({name, u"x"}, false, 1), 0);
    EXPECT_EQ(GetReferenced(there), 0);
    EXPECT_EQ(there->GetUserNameW(), name);
  }
  DBUserAccountCatalog::SetExternalAuthenticator(nullptr);
}

TEST_F(DBFileReferenceTest, WhoLogsInAgainHasTheFilesThatTheFormerUserWasRefused) {
  AddStaff();
  ASSERT_EQ(session.OpenFileUser(file, engine.GetPath(), nullptr, {u"Stranger", u"x"}), 0);
  EXPECT_EQ(GetCustomers(*file).size(), 0u);
  ASSERT_EQ(file->Relogin({u"Clerk", u"x"}, false, 1), 0);
  EXPECT_EQ(GetCustomers(*file).size(), 2u);
}

TEST_F(DBFileReferenceTest, WhoHasANewPasswordInBothFilesReachesTheOtherOne) {
  AddStaff();
  for (auto const& [opened, path] :
       {std::pair(&people, GetPeoplePath()), std::pair(&file, engine.GetPath())}) {
    ASSERT_EQ(session.OpenFileUser(*opened, path, nullptr, {u"Boss", u"x"}), 0);
    DBUserAccount boss(**opened, u"Boss");
    ASSERT_EQ(boss.Open(), 0);
    ASSERT_EQ(boss.SetPassword(u"y", true), 0);
    ASSERT_EQ(boss.Commit(), 0);
  }
  ASSERT_EQ(session.CloseFileUser(people), 0);
  EXPECT_EQ(GetCustomers(*file).size(), 2u);
}

// Files open by themselves first, and then somebody logs in.
TEST_F(DBFileReferenceTest, WhoHasAnAccountThereDoesNotStayWhoeverHasNone) {
  AddStaff();
  ASSERT_EQ(session.OpenFileUser(people, GetPeoplePath(), nullptr, {u"Boss", u"x"}), 0);
  AddAccount(*people, u"Reader", u"x", DBPrivileges::KReadOnly());
  DBUserAccountCatalog& accounts = people->GetUserAccountCatalog();
  ASSERT_EQ(accounts.Open(), 0);
  accounts.SetDocumentDefaultUserName(u"Reader");
  accounts.SetDocumentDefaultPassword(u"x");
  ASSERT_EQ(accounts.Commit(), 0);
  ASSERT_EQ(session.CloseFileUser(people), 0);
  ASSERT_EQ(session.OpenFileUser(file, engine.GetPath(), nullptr, {u"Stranger", u"x"}), 0);
  std::shared_ptr<DBFileUser> there;
  for (auto const& [name, nameThere] : {std::pair(u"Stranger", u"Reader"), std::pair(u"Boss", u"Boss"),
                                        std::pair(u"Stranger", u"Reader"), std::pair(u"Clerk", u"Clerk")}) {
    ASSERT_EQ(file->Relogin({name, u"x"}, false, 1), 0);
    ASSERT_EQ(GetReferenced(there), 0);
    EXPECT_EQ(there->GetUserNameW(), nameThere);
  }
}

// Whoever keeps a file longer than its session can still look at its tables, and finds those of other files closed.
TEST_F(DBFileReferenceTest, OutlastsItsSession) {
  Authorize();
  ASSERT_EQ(session.CloseFileUser(people), 0);
  ASSERT_EQ(session.CloseFileUser(file), 0);
  auto gone = std::make_unique<DBSession>();
  ASSERT_EQ(gone->OpenFileUser(file, engine.GetPath()), 0);
  ASSERT_EQ(gone->OpenFileUser(people, GetPeoplePath()), 0);
  EXPECT_EQ(file->GetTableProxy(occurrence).GetStatus(), 0);
  gone.reset();
  EXPECT_NE(file->GetTableProxy(occurrence).GetStatus(), 0);
  people.reset();
  file.reset();
}

// Whoever opens the other file on the way hears then what others have changed in this one.
TEST_F(DBFileReferenceTest, FindsItsWayWhileTheSchemaChanges) {
  Authorize();
  auto const aliasOf = [&](char16_t const* name) {
    return HBSerialKey<5>(file->GetTableAliasCatalog().GetKeyByName(name));
  };
  HBSerialKey<5> const sales = file->GetTableAliasCatalog().GetFirstTableAliasKey(orders);
  HBSerialKey<5> const more = aliasOf(u"More orders");
  {
    DBSchema schema(*file);
    ASSERT_EQ(schema.Open(), 0);
    ASSERT_EQ(schema.GetRelationCatalog().Open(), 0);
    for (auto const& [from, to] : {std::pair(sales, occurrence), {occurrence, more}}) {
      DBRelation relation(schema.GetRelationCatalog(), KUnknown);
      ASSERT_EQ(relation.Create(), 0);
      ASSERT_EQ(relation.SetTables(from, to), 0);
      ASSERT_EQ(relation.Commit(), 0);
    }
    ASSERT_EQ(schema.Commit(), 0);
  }
  ASSERT_EQ(file->SetShareable(true), 0);
  ASSERT_EQ(session.CloseFileUser(people), 0);
  DBSession other;
  ASSERT_EQ(other.OpenFileUser(people, GetPeoplePath()), 0);
  EXPECT_EQ(file->GetTableProxy(occurrence).GetStatus(), 100);
  EXPECT_TRUE(DBRelationWay::Find(*file, sales, more));

  std::shared_ptr<DBFileUser> second;
  ASSERT_EQ(other.OpenFileUser(second, engine.GetPath()), 0);
  Occur(*second, u"Even more orders", orders, KLocalToFile);
  ASSERT_EQ(people->SetShareable(true), 0);
  EXPECT_TRUE(DBRelationWay::Find(*file, sales, more));
  EXPECT_EQ(file->GetTableProxy(occurrence).GetStatus(), 0);
  EXPECT_FALSE(aliasOf(u"Even more orders").IsEmpty());
  second.reset();
  people.reset();
}

TEST_F(DBFileReferenceTest, SaysWhyAFileCannotBeUsed) {
  std::shared_ptr<DBFileUser> found;
  DBTableAlias const alias(file->GetTableAliasCatalog(), occurrence);
  EXPECT_EQ(GetReferenced(found), 825);
  EXPECT_EQ(alias.GetAccessError(), 825);
  EXPECT_EQ(GetCustomers(*file), People());
  ASSERT_EQ(session.CloseFileUser(people), 0);
  EXPECT_EQ(GetReferenced(found, true), 100);  // nobody has it open
  session.SetAutoOpenMode(DBSession::kAutoOpenLocal);
  EXPECT_EQ(GetReferenced(found, true), 825);
  ASSERT_EQ(session.OpenFileUser(people, GetPeoplePath()), 0);
  EXPECT_EQ(GetReferenced(found, true), 825);
  ASSERT_EQ(DBAuthFileCatalog::AddAuthorization(*file, *people), 0);
  EXPECT_EQ(GetReferenced(found, true), 0);
  found.reset();
  EXPECT_EQ(GetCustomers(*file).size(), 2u);

  ASSERT_EQ(session.CloseFileUser(people), 0);
  ASSERT_EQ(GetPeoplePath().Delete(), 0);
  EXPECT_EQ(GetReferenced(found, true), 100);
  EXPECT_EQ(alias.GetAccessError(), 100);
  DBFileReference gone(*file, reference);
  ASSERT_EQ(gone.Delete(), 0);
  EXPECT_EQ(alias.GetAccessError(), 117);
}

TEST_F(DBFileReferenceTest, HidesCredentials) {
  bool isInvalid = false;
  DBFileReference source(*file, KUnknown);
  EXPECT_EQ(source.SetOdbcAuthProperties({u"ann", u"\"topsecret\"", {}, false, false}, isInvalid), 8000);
  ASSERT_EQ(source.Create(), 0);
  EXPECT_TRUE(source.SetDsn(u"Stock"));
  ASSERT_EQ(source.SetOdbcAuthProperties({u"ann", u"\"top\" & \"secret\"", {}, false, false}, isInvalid), 0);
  EXPECT_TRUE(source.SetOdbcFilterProperties({u"c", u"s", u"t", {true, false, false, true}}));
  ASSERT_EQ(source.Commit(), 0);
  Reopen();
  DBFileReference stored(*file, source.GetKey());
  EXPECT_TRUE(stored.IsForeignReference());
  EXPECT_EQ(stored.GetDsn(), u"Stock");
  EXPECT_EQ(stored.GetOdbcAuthProperties().password, u"\"top\" & \"secret\"");
  EXPECT_TRUE(stored.GetOdbcFilterProperties().switches[3]);
  DBAuthenticationInfo credentials;
  stored.GetOdbcAuthentication(credentials);
  EXPECT_EQ(credentials.GetUserNameW(), u"ann");
  EXPECT_EQ(credentials.GetPassword(), u"topsecret");
  people->GetMainFile()->SetInternalCreation(file->GetMainFile()->InternalCreation() + 1);
  DBFileReference copy(*people, KUnknown);
  ASSERT_EQ(copy.Duplicate(stored), 0);
  copy.GetOdbcAuthentication(credentials);
  EXPECT_EQ(credentials.GetUserNameW(), u"ann");
  EXPECT_EQ(credentials.GetPassword(), u"topsecret");
  copy.Abort();
  ASSERT_EQ(stored.Open(), 0);
  ASSERT_EQ(stored.SetOdbcAuthProperties({{}, {}, u"sql/stock", false, true}, isInvalid), 0);
  ASSERT_EQ(stored.Commit(), 0);
  stored.GetOdbcAuthentication(credentials);
  unistring service;
  credentials.GetSingleSignonSPN(service);
  EXPECT_EQ(service, u"sql/stock");
  ASSERT_EQ(session.CloseFileUser(file), 0);
  std::ifstream bytes(engine.GetPath().StdioPath(), std::ios::binary);
  std::string const all((std::istreambuf_iterator<char>(bytes)), std::istreambuf_iterator<char>());
  EXPECT_NE(all.find("Stock"), std::string::npos);
  EXPECT_EQ(all.find("secret"), std::string::npos);
}

}  // namespace
}  // namespace Velmar
