#include "DBValueListIter.h"

#include <atomic>
#include <thread>

#include "../files/Accounts.h"
#include "../guests/NotForGuests.h"
#include "../records/LateIndex.h"
#include "../records/Shop.h"
#include "../records/TempTable.h"
#include "../support/Sanitized.h"
#include "DBFinder.h"
#include "DBFunction.h"
#include "DBHost.h"
#include "DBIndexSet.h"
#include "DBMetaTree.h"
#include "DBRelation.h"
#include "DBRidList.h"
#include "DBSortTree.h"
#include "DBTableProxy.h"
#include "DBTaskKind.h"
#include "support/Thread.h"
#include "vaultine/find/DBFinds.h"
#include "vaultine/find/HostWork.h"
#include "vaultine/valuelists/CopiedValues.h"

namespace Velmar {
namespace {

using Texts = std::vector<std::string>;

class DBValueListTest : public Shop {
protected:
  DBFieldSpec SpecOf(char16_t const* name) {
    return DBFieldSpec(orders, FieldOf(DBRecordCursor(*file, orders), name).GetKey());
  }
  void Order(std::vector<std::pair<unistring, unistring>> const& customersAndQuantities) {
    for (auto const& [customer, quantity] : customersAndQuantities) AddOrder(customer, quantity, u"1");
  }
  HBSerialKey<5> Make(char16_t const* name, std::function<void(DBValueList&)> const& define) {
    DBValueList list(*file, KUnknown);
    EXPECT_EQ(list.Create(), 0);
    EXPECT_EQ(list.SetName(name), 0);
    define(list);
    EXPECT_EQ(list.Commit(), 0);
    return HBSerialKey<5>(list.GetKey());
  }
  // Another occurrence of the orders, in which each has those with the same value, or with that of another field.
  HBSerialKey<5> AddTwins(char16_t const* field, char16_t const* given = nullptr) {
    DBSchema schema(*file);
    EXPECT_EQ(schema.Open(), 0);
    EXPECT_EQ(schema.GetTableAliasCatalog().Open(), 0);
    DBTableAlias twins(schema.GetTableAliasCatalog(), KUnknown);
    EXPECT_EQ(twins.Create(orders), 0);
    EXPECT_EQ(twins.SetName(u"Twins"), 0);
    EXPECT_EQ(twins.Commit(), 0);
    EXPECT_EQ(schema.GetRelationCatalog().Open(), 0);
    DBRelation relation(schema.GetRelationCatalog(), KUnknown);
    EXPECT_EQ(relation.Create(), 0);
    EXPECT_EQ(relation.SetTables(file->GetTableAliasCatalog().GetFirstTableAliasKey(orders), twins.GetKey()),
              0);
    relation.AddJoinPredicate(DBJoinPred(DBJoinPred::kJoinEqual, SpecOf(given ? given : field).GetFieldKey(),
                                         SpecOf(field).GetFieldKey()));
    EXPECT_EQ(relation.Commit(), 0);
    EXPECT_EQ(schema.Commit(), 0);
    return HBSerialKey<5>(twins.GetKey());
  }
  void Check(char16_t const* name, HBSerialKey<5> const& list) {
    ChangeField(name, [&](DBField& field) { field.SetValidValueListKey(list); });
  }
  HBSerialKey<5> MakeTyped(char16_t const* name, unistring const& values) {
    return Make(name, [&](DBValueList& list) { list.SetCustomListData(Text(values)); });
  }
  HBSerialKey<5> MakeOfField(char16_t const* name, char16_t const* field, char16_t const* second = nullptr,
                             std::uint16_t options = 0) {
    return Make(name, [&](DBValueList& list) {
      list.SetType(DBValueList::kFieldValues);
      list.SetPrimaryFieldSpec(SpecOf(field));
      if (second) list.SetSecondaryFieldSpec(SpecOf(second));
      list.SetOptions(options);
      list.SetSeparator(u": ");
    });
  }
  DBValueListIterPtr Open(HBSerialKey<5> const& list, bool defer = false, DBFileUser* fileUser = nullptr) {
    DBFileUser& user = fileUser ? *fileUser : *file;
    return {DBValueList(user, list), DBRecordCursor(user, orders), kDataText, user.GetLocale(), defer};
  }
  static Texts Read(DBValueListIterPtr const& values) {
    Texts texts;
    DBData display;
    while (values->GetNextFull(display)) texts.push_back(display.GetAsText().AsUnistring().ToUTF8());
    return texts;
  }
  static Texts Complete(DBValueListIterPtr const& values, char16_t const* typed, std::uint32_t most = 0) {
    bool more = false;
    Texts texts;
    DBData display;
    DBData primary;
    bool const found = values->FindSubset(Text(unistring(typed)), most, &more);
    while (values->GetNextFromSubset(display, primary))
      texts.push_back(display.GetAsText().AsUnistring().ToUTF8());
    EXPECT_EQ(found, !texts.empty());
    if (more) texts.emplace_back("...");
    return texts;
  }
};

TEST_F(DBValueListTest, KeepsItsDefinition) {
  HBSerialKey<5> const key =
      MakeOfField(u"Customers", u"Customer", u"Quantity", DBValueList::kSortBySecondary);
  HBSerialKey<5> const typed = MakeTyped(u"Colours", u"red\rgreen\r\rblue");
  Reopen();
  DBValueList list(*file, key);
  EXPECT_EQ(list.GetName(), u"Customers");
  EXPECT_EQ(list.GetType(), DBValueList::kFieldValues);
  EXPECT_EQ(list.GetPrimaryFieldSpec(), SpecOf(u"Customer"));
  EXPECT_EQ(list.GetSecondaryFieldSpec(), SpecOf(u"Quantity"));
  EXPECT_TRUE(list.HasOptions(DBValueList::kSortBySecondary));
  EXPECT_EQ(list.GetSeparator(), u": ");
  EXPECT_EQ(Read(Open(typed)), (Texts{"red", "green", "", "blue"}));

  DBValueList second(*file, KUnknown);
  ASSERT_EQ(second.Create(), 0);
  EXPECT_EQ(second.SetName(u"customers"), 12);
  second.Abort();
  list.SetSeparator(u"-");  // not open
  EXPECT_EQ(DBValueList(*file, key).GetSeparator(), u": ");
  EXPECT_EQ(Open(HBSerialKey<5>(77))->GetStatus(), 108);
}

// A field may check by one that was never committed, and must not get the next list for it.
TEST_F(DBValueListTest, HasNothingOfAnEditThatWasGivenUp) {
  DBValueListCatalog& lists = file->GetValueListCatalog();
  ASSERT_EQ(lists.Open(), 0);
  HBSerialKey<5> const former = MakeTyped(u"Colours", u"red");
  EXPECT_EQ(Read(Open(former)), Texts{"red"});
  lists.Abort();
  HBSerialKey<5> const typed = MakeTyped(u"Sizes", u"large");
  EXPECT_EQ(Open(former)->GetStatus(), 108);
  EXPECT_EQ(Read(Open(typed)), Texts{"large"});
}

// The values that somebody has looked at lie in the engine's temporary file, which a full disk closes.
TEST_F(DBValueListTest, IsNeverEmptyForWantOfADisk) {
  Order({{u"Ann", u"1"}, {u"Ben", u"2"}});
  HBSerialKey<5> const typed = MakeTyped(u"Colours", u"red\rgreen");
  HBSerialKey<5> const customers = MakeOfField(u"Customers", u"Customer");
  for (auto const& [key, values] : {std::pair(typed, Texts{"red", "green"}), {customers, {"Ann", "Ben"}}}) {
    DBValueListIterPtr const former = Open(key);
    EXPECT_EQ(Read(former), values);
    HBEngine::sEngine->GetGlobalTempFile()->ForceClose(kErrorDiskFull);
    EXPECT_FALSE(former->IsValuePresent(Text(unistring(u"red"))));
    EXPECT_EQ(former->GetStatus(), kErrorReadWrite);
    EXPECT_EQ(Read(Open(key)), values) << "it is made anew";
  }
  struct : TaskHandler {
    void End(Task& task) override {
      if (task.GetKind() == kGatheringValues)
        HBEngine::sEngine->GetGlobalTempFile()->ForceClose(kErrorDiskFull);
    }
  } fillsDisk;
  Order({{u"Cleo", u"3"}});  // the values are gathered once more, and the disk is full when they are there
  Thread::CurrentThread()->SetTaskHandler(&fillsDisk);
  DBValueListIterPtr const late = Open(customers, true);
  EXPECT_EQ(Read(late), Texts());
  EXPECT_EQ(late->GetStatus(), kErrorReadWrite);
  // Nor are records sorted by what is left of it.
  std::shared_ptr<DBRecordSet> const all = DBRecordSet::Create(*file, orders);
  DBSortSpec order;
  order.Add({DBSortSpec::Entry::kAscending, SpecOf(u"Customer"), customers});
  EXPECT_EQ(all->Sort(order), kErrorReadWrite);
  Thread::CurrentThread()->SetTaskHandler(nullptr);
  EXPECT_EQ(all->Sort(order), 0);
}

// A window that shows the list may be drawn while its values are gathered, or somebody types the next letter.
TEST_F(DBValueListTest, HasAllValuesWhoeverAsksForThemMeanwhile) {
  Order({{u"Ann", u"1"}, {u"Ada", u"2"}, {u"Ben", u"3"}});
  HBSerialKey<5> const customers = MakeOfField(u"Customers", u"Customer");
  Texts const all{"Ada", "Ann", "Ben"};
  EXPECT_EQ(Read(Open(customers)), all);  // from now on the field has an index
  struct Window : TaskHandler {
    Window() { Thread::CurrentThread()->SetTaskHandler(this); }
    ~Window() override { Thread::CurrentThread()->SetTaskHandler(nullptr); }
    bool Continue(Task& task) override {
      if (task.GetKind() != kGatheringValues || std::exchange(isDrawn, true)) return true;
      EXPECT_EQ(Read(list), Texts());
      EXPECT_EQ(Complete(list, u"B"), Texts());
      EXPECT_FALSE(list->IsValuePresent(Text(unistring(u"Ben"))));
      EXPECT_EQ(list->GetStatus(), kErrorNotPossible);
      return true;
    }
    DBValueListIterPtr list;
    bool isDrawn = false;
  };
  for (bool const isTyped : {false, true}) {
    DBValueListIter::RemoveEntriesForFileUser(file.get());
    Window window;
    window.list = Open(customers, true);
    EXPECT_EQ(isTyped ? Complete(window.list, u"A") : Read(window.list),
              isTyped ? Texts({"Ada", "Ann"}) : all);
    EXPECT_TRUE(window.isDrawn);
    EXPECT_EQ(window.list->GetStatus(), 0);
    EXPECT_EQ(Read(Open(customers)), all);
  }
}

// It may have gone by then.
TEST_F(DBValueListTest, AsksNoHandlerThatItsThreadHasNoMore) {
  Order({{u"Ann", u"1"}, {u"Ben", u"2"}});
  struct : TaskHandler {
    void Begin(Task&) override { ++calls; }
    int calls = 0;
  } former;
  HBSerialKey<5> const customers = MakeOfField(u"Customers", u"Customer");
  Thread::CurrentThread()->SetTaskHandler(&former);
  DBValueListIterPtr const late = Open(customers, true);
  Thread::CurrentThread()->SetTaskHandler(nullptr);
  former.calls = 0;
  EXPECT_EQ(Read(late), (Texts{"Ann", "Ben"}));
  EXPECT_EQ(former.calls, 0);
}

// Whoever has lost the file can't say that it has no such list.
TEST_F(DBValueListTest, IsNotMissingInALostFile) {
  HBSerialKey<5> const customers = MakeOfField(u"Customers", u"Customer");
  file->GetMainFile()->ForceClose(kErrorReadWrite);
  for (HBSerialKey<5> const& key : {customers, HBSerialKey<5>(77)})
    EXPECT_EQ(Open(key)->GetStatus(), file->WhyClosed());
}

TEST_F(DBValueListTest, FollowsTheRecords) {
  HBSerialKey<5> const customers = MakeOfField(u"Customers", u"Customer");
  HBSerialKey<5> const quantities = MakeOfField(u"Quantities", u"Quantity");
  EXPECT_EQ(Read(Open(customers)), Texts());
  Order({{u"Zoe", u"9"}, {u"ann", u"10"}, {u"", u""}, {u"Ann", u"9"}, {u"Bob\rCleo", u"-1"}});
  EXPECT_EQ(Read(Open(customers)), (Texts{"ann", "Bob", "Cleo", "Zoe"}));
  EXPECT_EQ(Read(Open(quantities)), (Texts{"-1", "9", "10"}));
  std::uint64_t const before = Open(customers)->GetDataSerialNumber();
  EXPECT_EQ(Open(customers)->GetDataSerialNumber(), before);

  // Another session sees the same values, and its changes reach this one at once.
  DBSession other;
  std::shared_ptr<DBFileUser> theirs = OpenSecond(other);
  if (!theirs->GetHost()) {  // who counts for himself
    EXPECT_EQ(Open(customers, false, theirs.get())->GetDataSerialNumber(), before);
  }
  DBTransaction transaction;
  DBRecordCursor cursor(*theirs, orders);
  ASSERT_EQ(cursor.Create(transaction), 0);
  ASSERT_EQ(Put(cursor, transaction, u"Customer", u"Dora"), 0);
  EXPECT_EQ(Read(Open(customers, false, theirs.get())), (Texts{"ann", "Bob", "Cleo", "Zoe"}));
  ASSERT_EQ(transaction.Commit(), 0);
  EXPECT_EQ(Read(Open(customers)), (Texts{"ann", "Bob", "Cleo", "Dora", "Zoe"}));
}

// Whoever has not heard yet that a field has another type or language, and its index other keys, has its values all the same. So does
// he whose list was opened before.
TEST_F(DBValueListTest, FollowsFieldsThatOthersChange) {
  Order({{u"\u00D6l\rOslo", u"1"}, {u"12", u"1"}, {u"5", u"1"}});
  HBSerialKey<5> const customers = MakeOfField(u"Customers", u"Customer");
  DBSession other;
  std::shared_ptr<DBFileUser> theirs = OpenSecond(other);
  EXPECT_EQ(Read(Open(customers, false, theirs.get())), (Texts{"12", "5", "\u00D6l", "Oslo"}));
  DBValueListIterPtr const deferred = Open(customers, true, theirs.get());
  auto const change = [&](std::function<void(DBField&)> const& act) {
    ChangeField(u"Customer", act);
    if (theirs->GetHost()) other.ProcessNotifications();  // his host tells him
  };

  change([](DBField& field) { field.SetIndexLanguage(Locale::kSwedish); });
  EXPECT_TRUE(deferred->IsValuePresent(Text(unistring(u"\u00F6l"))));
  EXPECT_EQ(Read(Open(customers, false, theirs.get())), (Texts{"12", "5", "Oslo", "\u00D6l"}));
  change([](DBField& field) { field.SetDataType(kDataNumber); });
  EXPECT_TRUE(deferred->IsValuePresent(Text(unistring(u"5.0"))));
  EXPECT_EQ(Read(Open(customers, false, theirs.get())), (Texts{"5", "12", "?"}));
}

// An open list outlives the index that it has read.
TEST_F(DBValueListTest, OutlivesTheIndexOfItsField) {
  Order({{u"Ann", u"1"}, {u"Ben", u"2"}});
  HBSerialKey<5> const customers = MakeOfField(u"Customers", u"Customer");
  DBSession other;
  std::shared_ptr<DBFileUser> theirs = OpenSecond(other);
  DBValueListIterPtr const typed = Open(customers, true, theirs.get());
  EXPECT_EQ(Complete(typed, u"A"), (Texts{"Ann"}));
  EXPECT_TRUE(typed->IsValuePresent(Text(unistring(u"Ben"))));
  ASSERT_EQ(DBIndexSet::Create(*file, orders, SpecOf(u"Customer").GetFieldKey())->DeleteIndex(), 0);
  EXPECT_TRUE(typed->IsValuePresent(Text(unistring(u"Ben"))));
  EXPECT_EQ(Complete(typed, u"B"), (Texts{"Ben"}));
  EXPECT_EQ(typed->GetStatus(), 0);
}

// Its values are read from the records each time.
TEST_F(DBValueListTest, OpenListsWithoutAnIndexFollowTheRecords) {
  Order({{u"Ann", u"1"}, {u"Ben", u"2"}});
  ChangeField(u"Customer", [](DBField& field) { field.SetOptions(DBField::kNotIndexable); });
  DBValueListIterPtr const typed = Open(MakeOfField(u"Customers", u"Customer"), true);
  auto const rename = [&](char16_t const* customer) {
    DBTransaction transaction;
    DBRecordCursor cursor(*file, orders, HBSerialKey<9>(1));
    EXPECT_EQ(Put(cursor, transaction, u"Customer", customer), 0);
    EXPECT_EQ(transaction.Commit(), 0);
  };
  EXPECT_TRUE(typed->IsValuePresent(Text(unistring(u"Ann"))));
  rename(u"Ada");
  EXPECT_EQ(Complete(typed, u"A"), (Texts{"Ada"}));
  EXPECT_TRUE(typed->IsValuePresent(Text(unistring(u"Ada"))));
  rename(u"Cleo");
  EXPECT_TRUE(typed->IsValuePresent(Text(unistring(u"Cleo"))));
}

// It was looked at while its table had no records.
TEST_F(DBValueListTest, OpenListsFollowATableThatWasEmptied) {
  Order({{u"Ann", u"1"}, {u"Ben", u"2"}});
  DBValueListIterPtr const typed = Open(MakeOfField(u"Customers", u"Customer"), true);
  EXPECT_EQ(Complete(typed, u"A"), (Texts{"Ann"}));
  file->GetTableProxy(orders).DeleteAllRows();
  EXPECT_EQ(Complete(typed, u"A"), Texts());
  Order({{u"Ada", u"1"}, {u"Ben", u"2"}});
  EXPECT_EQ(Complete(typed, u"A"), (Texts{"Ada"}));
  EXPECT_TRUE(typed->IsValuePresent(Text(unistring(u"Ben"))));
}

// Temporary tables are each user's own, though all have the same names.
TEST_F(DBValueListTest, TemporaryTablesHaveListsOfTheirOwn) {
  DBSession other;
  std::shared_ptr<DBFileUser> theirs = OpenSecond(other);
  for (std::shared_ptr<DBFileUser> const& user : {file, theirs}) {
    unistring const name(user == file ? u"Ann" : u"Ben");
    DBFieldSpec const spec = MakeTempTable(*user);
    HBSerialKey<5> const table(spec.GetTableKey());
    DBField const field(user->GetTableProxy(table).GetFieldCatalog(), spec.GetFieldKey());
    ASSERT_TRUE(field.Exists());
    auto const read = [&] {
      DBValueListIterPtr values;
      values.Setup(*user, spec, user->GetLocale());
      EXPECT_EQ(values->GetStatus(), 0);
      return Read(values);
    };
    DBRecordCursor cursor(*user, table);
    Texts expected;
    for (unistring const& value : {name, unistring(name + u"2")}) {
      DBTransaction transaction;
      ASSERT_EQ(cursor.Create(transaction), 0);
      DBData data;
      static_cast<void>(data.SetAsText(value, user->GetLocale()));
      ASSERT_EQ(cursor.PutData(transaction, data, spec, field), 0);
      ASSERT_EQ(transaction.Commit(), 0);
      expected.push_back(value.ToUTF8());
      EXPECT_EQ(read(), expected);
      Task task(kFinding, Task::kCancellable, 0, 0);
      DBTempRidList found(*user);
      DBFinder const all(spec, DBMetaTree::KNullEntry, DBMetaTree::KInvalidEntry);
      EXPECT_EQ(all.Find(*user, found, user->GetTableProxy(table).GetMasterRecList(), task), 0);
      EXPECT_EQ(found.GetCount(), static_cast<std::int64_t>(expected.size()));
    }
  }
}

// What somebody has typed into related records is his own until he commits it.
TEST_F(DBValueListTest, KeepsUncommittedValuesFromOthers) {
  InstallFinds();
  AddOrder(u"Ann", u"3", u"1");
  HBSerialKey<5> const sales = file->GetTableAliasCatalog().GetFirstTableAliasKey(orders);
  HBSerialKey<5> const twins = AddTwins(u"Customer");
  HBSerialKey<5> const customer = SpecOf(u"Customer").GetFieldKey();
  HBSerialKey<5> const both = Make(u"Both", [&](DBValueList& list) {
    list.SetType(DBValueList::kFieldValues);
    list.SetPrimaryFieldSpec({sales, customer});
    list.SetSecondaryFieldSpec({twins, SpecOf(u"Quantity").GetFieldKey()});
  });
  DBSession other;
  std::shared_ptr<DBFileUser> theirs = OpenSecond(other);
  DBTransaction transaction;
  DBRecordCursor cursor(*theirs, orders, HBSerialKey<9>(1));
  ASSERT_EQ(Put(cursor, transaction, u"Quantity", u"4"), 0);
  EXPECT_EQ(Read(Open(both, false, theirs.get())), Texts{"Ann 4"});
  EXPECT_EQ(Read(Open(both)), Texts{"Ann 3"});
  ASSERT_EQ(Put(cursor, transaction, u"Quantity", u"5"), 0);
  EXPECT_EQ(Read(Open(both, false, theirs.get())), Texts{"Ann 5"});

  HBSerialKey<5> const related = Make(u"Related", [&](DBValueList& list) {
    list.SetType(DBValueList::kFieldValues);
    list.SetPrimaryFieldSpec({twins, SpecOf(u"Quantity").GetFieldKey()});
    list.SetOptions(DBValueList::kOnlyRelated);
    list.SetStartTable(sales);
  });
  other.ProcessNotifications();
  for (auto const& [user, quantity] : {std::pair(theirs.get(), "5"), {file.get(), "3"}}) {
    DBRecordCursor const order(*user, orders, HBSerialKey<9>(1));
    EXPECT_EQ(Read({DBValueList(*user, related), order, kDataText, user->GetLocale()}), Texts{quantity});
  }

  HBSerialKey<5> const typed = MakeTyped(u"Typed", u"red");
  DBValueList edited(*file, typed);
  ASSERT_EQ(edited.Open(), 0);
  edited.SetCustomListData(Text(unistring(u"blue")));
  EXPECT_EQ(Read({edited, DBRecordCursor(*file, orders), kDataText, file->GetLocale()}), Texts{"blue"});
  other.ProcessNotifications();
  EXPECT_EQ(Read(Open(typed, false, theirs.get())), Texts{"red"});
}

// Nobody commits a record then.
TEST_F(DBValueListTest, ShowsWhatIsRelatedSinceAMatchFieldHasAnotherType) {
  InstallFinds();
  Order({{u"5", u"1"}, {u"05", u"2"}});
  HBSerialKey<5> const twins = AddTwins(u"Customer");
  HBSerialKey<5> const list = Make(u"Related", [&](DBValueList& made) {
    made.SetType(DBValueList::kFieldValues);
    made.SetPrimaryFieldSpec(
        {file->GetTableAliasCatalog().GetFirstTableAliasKey(orders), SpecOf(u"Quantity").GetFieldKey()});
    made.SetSecondaryFieldSpec({twins, SpecOf(u"Quantity").GetFieldKey()});
  });
  EXPECT_EQ(Read(Open(list)), (Texts{"1 1", "2 2"}));
  ChangeField(u"Customer", [](DBField& field) { field.SetDataType(kDataNumber); });
  EXPECT_EQ(Read(Open(list)), (Texts{"1 1", "2 1"}));
}

// Here, too, nobody commits a record.
TEST_F(DBValueListTest, ShowsWhatIsRelatedFirstSinceTheirOrderIsAnotherOne) {
  InstallFinds();
  AddFields({{u"Rank", kDataText}});
  Order({{u"Ann", u"1"}, {u"Ann", u"2"}});
  for (auto const& [row, rank] : {std::pair(1, u"10"), {2, u"9"}}) {
    DBTransaction transaction;
    DBRecordCursor cursor(*file, orders, HBSerialKey<9>(static_cast<std::uint64_t>(row)));
    ASSERT_EQ(Put(cursor, transaction, u"Rank", rank), 0);
    ASSERT_EQ(transaction.Commit(), 0);
  }
  HBSerialKey<5> const sales = file->GetTableAliasCatalog().GetFirstTableAliasKey(orders);
  HBSerialKey<5> const twins = AddTwins(u"Customer");
  auto const sort = [&](HBSerialKey<5> const& byList) {
    DBSchema schema(*file);
    ASSERT_EQ(schema.GetRelationCatalog().Open(), 0);
    HBSerialKey<7> key;
    ASSERT_TRUE(file->GetTableAliasCatalog().GetNextRelation(sales, twins, key));
    DBRelation relation(schema.GetRelationCatalog(), key);
    ASSERT_EQ(relation.Open(), 0);
    DBSortSpec order;
    order.Add({DBSortSpec::Entry::kAscending, {twins, SpecOf(u"Rank").GetFieldKey()}, byList});
    relation.SetOption(DBRelation::kSortRelated, true, true);
    relation.SetSortSpec(true, order);
    ASSERT_EQ(relation.Commit(), 0);
    ASSERT_EQ(schema.Commit(), 0);
  };
  HBSerialKey<5> const list = Make(u"First", [&](DBValueList& made) {
    made.SetType(DBValueList::kFieldValues);
    made.SetPrimaryFieldSpec({sales, SpecOf(u"Customer").GetFieldKey()});
    made.SetSecondaryFieldSpec({twins, SpecOf(u"Quantity").GetFieldKey()});
  });
  sort(KNull);
  EXPECT_EQ(Read(Open(list)), Texts{"Ann 1"});
  ChangeField(u"Rank", [](DBField& field) { field.SetDataType(kDataNumber); });
  EXPECT_EQ(Read(Open(list)), Texts{"Ann 2"});

  HBSerialKey<5> const ranks = MakeTyped(u"Ranks", u"10\r9");
  sort(ranks);
  EXPECT_EQ(Read(Open(list)), Texts{"Ann 1"});
  DBValueList changed(*file, ranks);
  ASSERT_EQ(changed.Open(), 0);
  changed.SetCustomListData(Text(u"9\r10"));
  ASSERT_EQ(changed.Commit(), 0);
  EXPECT_EQ(Read(Open(list)), Texts{"Ann 2"});
}

// Global values are each user's own, and lead each to other records.
TEST_F(DBValueListTest, FollowsGlobalValues) {
  InstallFinds();
  AddFields({{u"Choice", kDataText, DBField::kGlobal},
             {u"Chosen", kDataText, DBField::kUnstored, 0, u"Choice & \"!\""}});
  Order({{u"Ann", u"3"}, {u"Bob", u"1"}});
  HBSerialKey<5> const twins = AddTwins(u"Customer", u"Choice");
  HBSerialKey<5> const related = Make(u"Related", [&](DBValueList& list) {
    list.SetType(DBValueList::kFieldValues);
    list.SetPrimaryFieldSpec(
        {file->GetTableAliasCatalog().GetFirstTableAliasKey(orders), SpecOf(u"Customer").GetFieldKey()});
    list.SetSecondaryFieldSpec({twins, SpecOf(u"Quantity").GetFieldKey()});
  });
  HBSerialKey<5> const calculated = MakeOfField(u"Calculated", u"Customer", u"Chosen");
  DBSession other;
  std::shared_ptr<DBFileUser> theirs = OpenSecond(other);
  auto const choose = [&](DBFileUser& user, char16_t const* name) {
    DBTransaction transaction;
    DBRecordCursor cursor(user, orders);
    EXPECT_EQ(Put(cursor, transaction, u"Choice", name), 0);
  };
  choose(*file, u"Ann");
  choose(*theirs, u"Bob");
  for (int round = 0; round < 2; ++round) {
    EXPECT_EQ(Read(Open(related)), (Texts{"Ann 3", "Bob 3"}));
    EXPECT_EQ(Read(Open(related, false, theirs.get())), (Texts{"Ann 1", "Bob 1"}));
    EXPECT_EQ(Read(Open(calculated)), (Texts{"Ann: Ann!", "Bob: Ann!"}));
  }
  choose(*file, u"Bob");
  EXPECT_EQ(Read(Open(related)), (Texts{"Ann 1", "Bob 1"}));
  EXPECT_EQ(Read(Open(calculated)), (Texts{"Ann: Bob!", "Bob: Bob!"}));
}

// A table of their own may have the settings of each user.
TEST_F(DBValueListTest, FollowsGlobalValuesOfOtherTables) {
  HBSerialKey<5> const goods = std::exchange(orders, AddTable(u"Settings"));
  HBSerialKey<5> const settings = orders;
  AddFields({{u"Language", kDataText, DBField::kGlobal}});
  orders = goods;
  AddFields({{u"Shown", kDataText, DBField::kUnstored, 0, u"Settings::Language & Quantity"}});
  Order({{u"Ann", u"3"}});
  HBSerialKey<5> const list = MakeOfField(u"Customers", u"Customer", u"Shown");
  for (char16_t const* const language : {u"de", u"fr"}) {
    {
      DBTransaction transaction;
      orders = settings;
      DBRecordCursor cursor(*file, settings);
      ASSERT_EQ(Put(cursor, transaction, u"Language", language), 0);
      orders = goods;
    }
    EXPECT_EQ(Read(Open(list)), Texts{"Ann: " + unistring(language).ToUTF8() + "3"});
  }
}

TEST_F(DBValueListTest, FollowsRecordsOfOtherTables) {
  InstallFinds();
  HBSerialKey<5> const goods = std::exchange(orders, AddTable(u"People"));
  AddFields({{u"Name", kDataText}, {u"Town", kDataText}});
  HBSerialKey<5> const people = std::exchange(orders, goods);
  {
    DBSchema schema(*file);
    ASSERT_EQ(schema.Open(), 0);
    ASSERT_EQ(schema.GetRelationCatalog().Open(), 0);
    DBRelation relation(schema.GetRelationCatalog(), KUnknown);
    ASSERT_EQ(relation.Create(), 0);
    DBTableAliasCatalog& occurrences = file->GetTableAliasCatalog();
    ASSERT_EQ(relation.SetTables(occurrences.GetFirstTableAliasKey(orders),
                                 occurrences.GetFirstTableAliasKey(people)),
              0);
    HBSerialKey<5> const name(file->GetTableProxy(people).GetFieldCatalog().GetKeyByName(u"Name"));
    relation.AddJoinPredicate(DBJoinPred(DBJoinPred::kJoinEqual, SpecOf(u"Customer").GetFieldKey(), name));
    ASSERT_EQ(relation.Commit(), 0);
    ASSERT_EQ(schema.Commit(), 0);
  }
  AddFields({{u"Place", kDataText, DBField::kUnstored, 0, u"People::Town"}});
  Order({{u"Ann", u"3"}});
  HBSerialKey<5> const list = MakeOfField(u"Customers", u"Customer", u"Place");
  orders = people;
  DBRecordCursor ann(*file, people);
  DBTransaction transaction;
  ASSERT_EQ(ann.Create(transaction), 0);
  ASSERT_EQ(Put(ann, transaction, u"Name", u"Ann"), 0);
  for (char16_t const* const town : {u"Bonn", u"Kiel"}) {
    orders = people;
    ASSERT_EQ(Put(ann, transaction, u"Town", town), 0);
    ASSERT_EQ(transaction.Commit(), 0);
    orders = goods;
    EXPECT_EQ(Read(Open(list)), Texts{"Ann: " + unistring(town).ToUTF8()});
  }
}

// Which a rule reads that hides records, or a field.
TEST_F(DBValueListTest, FollowsVariables) {
  InstallFinds();
  AddFields({{u"Shown", kDataText, DBField::kUnstored, 0, u"$$customer & Quantity"}});
  Order({{u"Ann", u"3"}, {u"Bob", u"1"}});
  HBSerialKey<5> const names = MakeOfField(u"Names", u"Customer");
  HBSerialKey<5> const calculated = MakeOfField(u"Calculated", u"Customer", u"Shown");
  DBPrivileges set(*file, KUnknown);
  ASSERT_EQ(set.Create(), 0);
  ASSERT_EQ(set.SetName(u"Clerks"), 0);
  DBValueListCatalog::SetPrivileges(set, names, DBAccessLevel::kReadOnly);
  DBAccess access;
  access.SetRowAccessLevel(DBAccess::kView, DBAccess::kLimitedRows);
  access.SetDefaultFieldAccess(DBAccessLevel::kReadOnly);
  set.SetTableAccess(orders, access);
  ASSERT_EQ(set.Commit(), 0);
  AddAccount(*file, u"Clerk", u"pen", set.GetKey());
  auto const choose = [&](char16_t const* name) {
    DBData value;
    ASSERT_EQ(value.SetAsText(name, file->GetLocale()), 0);
    file->GetGlobalVars().SetVariableValue(u"$$customer", value, true);
  };
  choose(u"Ann");
  EXPECT_EQ(Read(Open(calculated)), (Texts{"Ann: Ann3", "Bob: Ann1"}));
  choose(u"Bob");
  EXPECT_EQ(Read(Open(calculated)), (Texts{"Ann: Bob3", "Bob: Bob1"}));
  HBSerialKey<7> const clerks(set.GetKey());
  for (char16_t const* const rule : {u"Customer = $$customer", u"Customer = Evaluate(\"$$customer\")"}) {
    {
      DBPrivileges limited(*file, clerks);
      ASSERT_EQ(limited.Open(), 0);
      ASSERT_EQ(limited.SetCalculation(orders, DBAccess::kView,
                                       file->GetTableAliasCatalog().GetFirstTableAliasKey(orders),
                                       Text(unistring(rule)), Locale()),
                0);
      ASSERT_EQ(limited.Commit(), 0);
    }
    ASSERT_EQ(session.CloseFileUser(file), 0);
    ASSERT_EQ(session.OpenFileUser(file, engine.GetPath(), nullptr, {u"Clerk", u"pen"}), 0);
    for (char16_t const* const name : {u"Ann", u"Bob"}) {
      choose(name);
      EXPECT_EQ(Read(Open(names)), Texts{unistring(name).ToUTF8()});
    }
    Reopen();
  }
}

// Which nothing but a function or a text names.
TEST_F(DBValueListTest, FollowsVariablesOfFunctionsAndTexts) {
  DBFunction chosen(file->GetFunctionCatalog(), KUnknown);
  ASSERT_EQ(chosen.Create(), 0);
  ASSERT_EQ(chosen.Set(u"Chosen", u"", Text(u"$$customer")), 0);
  ASSERT_EQ(chosen.Commit(), 0);
  AddFields({{u"A", kDataText, DBField::kUnstored, 0, u"Chosen & Quantity"},
             {u"B", kDataText, DBField::kUnstored, 0, u"Evaluate(\"$$customer\") & Quantity"},
             {u"C", kDataText, DBField::kUnstored, 0, u"$$customer[2] & Quantity"},
             {u"D", kDataText, DBField::kUnstored, 0, u"A & \"\""}});
  Order({{u"Ann", u"3"}});
  for (char16_t const* const shown : {u"A", u"B", u"C", u"D"}) {
    HBSerialKey<5> const list = MakeOfField(shown, u"Customer", shown);
    for (char16_t const* const name : {u"Ann", u"Bob"}) {
      DBData value;
      ASSERT_EQ(value.SetAsText(name, file->GetLocale()), 0);
      for (char16_t const* const variable : {u"$$customer", u"$$customer[2]"})
        file->GetGlobalVars().SetVariableValue(variable, value, true);
      EXPECT_EQ(Read(Open(list)), Texts{"Ann: " + unistring(name).ToUTF8() + "3"});
    }
  }
}

using DBValueListThreadsTest = DBValueListTest;

// A value that some record has all the time is in every list, and once.
TEST_F(DBValueListThreadsTest, ListsAreWholeWhileOthersCommit) {
  constexpr unsigned kNames = 40;
  auto const nameOf = [](unsigned i) { return u"N" + unistring::FromASCII(std::to_string(10 + i % kNames)); };
  for (unsigned i = 0; i < 2 * kNames; ++i) AddOrder(nameOf(i), u"1", u"1");
  HBSerialKey<5> const customers = MakeOfField(u"Customers", u"Customer");
  ASSERT_EQ(file->SetShareable(true), 0);
  std::atomic<bool> ends{false};
  std::vector<std::thread> writers;
  for (unsigned first = 0; first < 3; ++first) {
    writers.emplace_back([&, first] {
      DBSession mine;
      std::shared_ptr<DBFileUser> user;
      EXPECT_EQ(mine.OpenFileUser(user, engine.GetPath()), 0);
      for (unsigned i = first; !ends; i += 3) {
        DBTransaction transaction;
        DBRecordCursor cursor(*user, orders, HBSerialKey<9>(1 + i % kNames));
        if (Put(cursor, transaction, u"Customer", nameOf(i + i / kNames)) == 0)
          static_cast<void>(transaction.Commit());
      }
    });
  }
  for (int i = 0; i < 5000; ++i) {
    Texts const read = Read(Open(customers));
    EXPECT_TRUE(read.size() == kNames && std::is_sorted(read.begin(), read.end()))
        << ::testing::PrintToString(read);
  }
  ends = true;
  for (std::thread& writer : writers) writer.join();
}

// The definition of a field is there before its index has the new keys, which may take long.
TEST_F(DBValueListThreadsTest, ListsAreWholeBeforeTheIndexFollows) {
  NOT_FOR_GUESTS("it keeps the host from changing an index");
  Order({{u"\u00D6l\rOslo", u"1"}, {u"12", u"1"}});
  HBSerialKey<5> const customers = MakeOfField(u"Customers", u"Customer");
  EXPECT_EQ(Read(Open(customers)), (Texts{"12", "\u00D6l", "Oslo"}));
  DBSession other;
  std::shared_ptr<DBFileUser> theirs = OpenSecond(other);
  LateIndex index(*file, *theirs, orders, SpecOf(u"Customer").GetFieldKey(), Locale::kSwedish);
  EXPECT_EQ(Read(Open(customers, false, theirs.get())), (Texts{"12", "Oslo", "\u00D6l"}));
  EXPECT_TRUE(Open(customers, true, theirs.get())->IsValuePresent(Text(unistring(u"\u00F6l"))));
  index.Follow();
  EXPECT_EQ(Read(Open(customers, false, theirs.get())), (Texts{"12", "Oslo", "\u00D6l"}));
}

// Two records exchange their values in one commit: whoever gathers them meanwhile has both, whichever way he takes.
TEST_F(DBValueListThreadsTest, ListsHaveNoHalfCommits) {
  InstallFinds();
#ifdef VELMAR_SANITIZED
  constexpr int kTimes = 12;
#else
  constexpr int kTimes = 120;
#endif
  constexpr unsigned kNames = 60;
  auto const nameOf = [](unsigned i) { return u"N" + unistring::FromASCII(std::to_string(10 + i)); };
  for (unsigned i = 0; i < kNames; ++i) AddOrder(nameOf(i), u"1", u"2");
  HBSerialKey<5> const sales = file->GetTableAliasCatalog().GetFirstTableAliasKey(orders);
  HBSerialKey<5> const twins = AddTwins(u"Price");
  HBSerialKey<5> const lists[] = {
      MakeOfField(u"Customers", u"Customer"),
      MakeOfField(u"By quantity", u"Customer", u"Quantity", DBValueList::kSortBySecondary),
      Make(u"Related", [&](DBValueList& list) {
        list.SetType(DBValueList::kFieldValues);
        list.SetPrimaryFieldSpec({twins, SpecOf(u"Customer").GetFieldKey()});
        list.SetOptions(DBValueList::kOnlyRelated);
        list.SetStartTable(sales);
      })};
  ASSERT_EQ(file->SetShareable(true), 0);
  std::atomic<bool> ends{false};
  std::thread writer([&] {
    DBSession mine;
    std::shared_ptr<DBFileUser> user;
    EXPECT_EQ(mine.OpenFileUser(user, engine.GetPath()), 0);
    for (unsigned i = 0; !ends; i = (i + 7) % kNames) {
      DBTransaction transaction;
      DBRecordCursor a(*user, orders, HBSerialKey<9>(1 + i));
      DBRecordCursor b(*user, orders, HBSerialKey<9>(1 + (i + 31) % kNames));
      unistring const first = unistring::FromUTF8(Get(a, u"Customer"));
      EXPECT_EQ(Put(a, transaction, u"Customer", unistring::FromUTF8(Get(b, u"Customer"))), 0);
      EXPECT_EQ(Put(b, transaction, u"Customer", first), 0);
      EXPECT_EQ(transaction.Commit(), 0);
    }
  });
  // Guests hear by themselves of what others do, as elsewhere than in these tests.
  struct Silence {
    ~Silence() {
      DBHost::sIsAskedForNews = asks;
      HostWork::sIsWanted = true;
    }
    bool const asks = std::exchange(DBHost::sIsAskedForNews, false);
  } const silence;
  DBSession second;
  std::shared_ptr<DBFileUser> other;
  ASSERT_EQ(second.OpenFileUser(other, engine.GetPath()), 0);
  for (int i = 0; i < kTimes; ++i) {
    DBFileUser& user = i % 2 ? *file : *other;
    HostWork::sIsWanted = i < kTimes * 2 / 3;  // some values are only known where they are asked for
    DBRecordCursor const order(user, sales, HBSerialKey<9>(1));
    for (HBSerialKey<5> const& list : lists) {
      DBValueListIterPtr const values(DBValueList(user, list), order, kDataText, user.GetLocale(), i % 4 < 2);
      Texts const read = Read(values);
      EXPECT_EQ(read.size(), kNames) << i << " " << list.GetValue() << " " << ::testing::PrintToString(read);
      EXPECT_EQ(values->GetStatus(), 0);
    }
    DBValueListIterPtr const customers = Open(lists[0], true, &user);
    EXPECT_TRUE(customers->IsValuePresent(Text(nameOf(static_cast<unsigned>(i) % kNames)))) << i;
    EXPECT_EQ(Complete(customers, u"N1").size(), 10u) << i;
    EXPECT_EQ(customers->GetStatus(), 0) << i;
  }
  ends = true;
  writer.join();
}

TEST_F(DBValueListTest, ShowsASecondField) {
  Order({{u"Ann", u"3"}, {u"Bob", u"1"}, {u"Cleo", u""}, {u"Ann", u"2"}, {u"Ann", u"3"}});
  EXPECT_EQ(Read(Open(MakeOfField(u"Both", u"Customer", u"Quantity"))), (Texts{"Ann: 3", "Bob: 1", "Cleo"}));
  EXPECT_EQ(Read(Open(MakeOfField(u"Sorted", u"Customer", u"Quantity", DBValueList::kSortBySecondary))),
            (Texts{"Bob: 1", "Ann: 2", "Ann: 3"}));
  DBValueListIterPtr const values = Open(MakeOfField(
      u"Second", u"Customer", u"Quantity", DBValueList::kSortBySecondary | DBValueList::kShowOnlySecondary));
  EXPECT_EQ(Read(values), (Texts{"1", "2", "3"}));
  DBData primary;
  EXPECT_TRUE(values->GetPrimaryValue(0, primary));
  EXPECT_EQ(primary.GetAsText().AsUnistring(), u"Bob");
  EXPECT_EQ(values->FindValue(Text(unistring(u"ann"))), 1);
  EXPECT_EQ(values->FindValue(Text(unistring(u"Cleo"))), -1);
}

TEST_F(DBValueListTest, ShowsTheRepetitionThatIsAskedFor) {
  InstallFinds();
  AddFields({{u"Phone", kDataText, 0, 0, nullptr, 2}});
  DBTransaction transaction;
  DBRecordCursor cursor(*file, orders);
  ASSERT_EQ(cursor.Create(transaction), 0);
  ASSERT_EQ(Put(cursor, transaction, u"Customer", u"Ann"), 0);
  ASSERT_EQ(Put(cursor, transaction, u"Phone", u"123"), 0);
  ASSERT_EQ(Put(cursor, transaction, u"Phone", u"456", 2), 0);
  ASSERT_EQ(cursor.Create(transaction), 0);
  ASSERT_EQ(Put(cursor, transaction, u"Customer", u"Ben"), 0);
  ASSERT_EQ(Put(cursor, transaction, u"Phone", u"234", 2), 0);
  ASSERT_EQ(transaction.Commit(), 0);
  HBSerialKey<5> const all = MakeOfField(u"All", u"Customer", u"Phone", DBValueList::kSortBySecondary);
  HBSerialKey<5> const first = MakeOfField(u"First", u"Customer", u"Phone");
  HBSerialKey<5> const second = MakeOfField(u"Second", u"Customer", u"Phone");
  DBValueList list(*file, second);
  ASSERT_EQ(list.Open(), 0);
  list.SetSecondaryFieldSpec({orders, SpecOf(u"Phone").GetFieldKey(), 2});
  ASSERT_EQ(list.Commit(), 0);
  DBSession other;
  std::shared_ptr<DBFileUser> theirs = OpenSecond(other);
  for (DBFileUser* const user : {file.get(), theirs.get()}) {
    EXPECT_EQ(Read(Open(first, false, user)), (Texts{"Ann: 123", "Ben"}));
    EXPECT_EQ(Read(Open(second, false, user)), (Texts{"Ann: 456", "Ben: 234"}));
    EXPECT_EQ(Read(Open(all, false, user)), (Texts{"Ann: 123", "Ben: 234", "Ann: 456"}));
  }
}

TEST_F(DBValueListTest, CompletesWhatSomebodyTypes) {
  Order({{u"Jørgensen", u"1"},
         {u"Jonas", u"1"},
         {u"jörg", u"1"},
         {u"Job", u"1"},
         {u"J", u"1"},
         {u"Kim", u"1"}});
  HBSerialKey<5> const customers = MakeOfField(u"Customers", u"Customer");
  HBSerialKey<5> const typed = MakeTyped(u"Typed", u"Kim\rJonas\rjörg\rAnn\rJob");
  for (bool const defer : {false, true}) {
    DBValueListIterPtr const values = Open(customers, defer);
    EXPECT_EQ(Complete(values, u"Kim"), Texts{"Kim"});
    EXPECT_EQ(Complete(values, u"jo"), (Texts{"Job", "Jonas", "jörg", "Jørgensen"}));
    EXPECT_EQ(Complete(values, u"Jör"), (Texts{"jörg", "Jørgensen"}));
    EXPECT_EQ(Complete(values, u"jo", 2), (Texts{"Job", "Jonas", "..."}));
    EXPECT_EQ(Complete(values, u"Jx"), Texts());
    EXPECT_EQ(Complete(values, u"", 2), (Texts{"J", "Job", "..."}));
    EXPECT_FALSE(values->FindSubset(Text(), 0));
    EXPECT_EQ(values->GetSubsetSize(), 6u);
    EXPECT_TRUE(values->IsValuePresent(Text(unistring(u"JONAS"))));
    EXPECT_FALSE(values->IsValuePresent(Text(unistring(u"Jon"))));
    EXPECT_EQ(values->FindPrefix(Text(unistring(u"k"))), 5u);
    EXPECT_EQ(values->FindPrefix(Text(unistring(u"z"))), 5u);
  }
  DBValueListIterPtr const values = Open(typed);
  EXPECT_EQ(Complete(values, u"jo"), (Texts{"Jonas", "jörg", "Job"}));
  EXPECT_EQ(Complete(values, u"jo", 1), (Texts{"Jonas", "..."}));
  EXPECT_EQ(values->FindValueInSubset(Text(unistring(u"Jonas"))), 0);
  EXPECT_EQ(values->FindValueInSubset(Text(unistring(u"Kim"))), -1);
}

TEST_F(DBValueListTest, KnowsTheWordsOfAField) {
  Order({{u"Ann Smith", u"1"}});
  for (bool const defer : {false, true}) {
    DBValueListIterPtr words;
    words.Setup(*file, SpecOf(u"Customer"), file->GetLocale(), false, defer);
    EXPECT_TRUE(words->IsValuePresent(Text(unistring(u"smith"))));
    EXPECT_FALSE(words->IsValuePresent(Text(unistring(u"Ann Smith"))));
  }
}

// It is shown as "?", and stands behind all others.
TEST_F(DBValueListTest, AValueOfNothingVisibleHidesNoOther) {
  Order({{u"Ann", u"1"}, {u"Ben", u"1"}, {u"Cleo", u"1"}, {u"Zoe", u"1"}, {u"\u200B", u"1"}});
  DBValueListIterPtr const values = Open(MakeOfField(u"Customers", u"Customer"));
  EXPECT_EQ(Read(values), (Texts{"Ann", "Ben", "Cleo", "Zoe", "?"}));
  EXPECT_EQ(values->FindValue(Text(unistring(u"Zoe"))), 3);
  EXPECT_EQ(values->FindPrefix(Text(unistring(u"Z"))), 3u);
  EXPECT_EQ(Complete(values, u"Z"), Texts{"Zoe"});
  EXPECT_EQ(Complete(values, u"", 9), (Texts{"Ann", "Ben", "Cleo", "Zoe", "?"}));
}

// Texts whose keys end before they do are values of their own.
TEST_F(DBValueListTest, TellsLongTextsApart) {
  unistring const beginning(300, u'x');
  Order({{beginning + u"b", u"1"}, {beginning + u"a", u"1"}, {beginning + u"b", u"1"}});
  DBValueListIterPtr const values = Open(MakeOfField(u"Customers", u"Customer"));
  EXPECT_EQ(Read(values), (Texts{std::string(300, 'x') + "a", std::string(300, 'x') + "b"}));
  DBValueListIterPtr const deferred = Open(MakeOfField(u"Again", u"Customer"), true);
  EXPECT_TRUE(deferred->IsValuePresent(Text(unistring(beginning + u"a"))));
  EXPECT_FALSE(deferred->IsValuePresent(Text(unistring(beginning + u"c"))));
}

// Their accents have no room in a key that letters have nearly filled.
// One record may have several that begin alike.
TEST_F(DBValueListTest, HasAllLongTextsOfARecord) {
  unistring const beginning(300, u'x');
  Order({{beginning + u"a\r" + beginning + u"b", u"1"}, {beginning + u"b\r" + beginning + u"c", u"1"}});
  DBValueListIterPtr values;
  values.Setup(*file, SpecOf(u"Customer"), file->GetLocale());
  std::string const x(300, 'x');
  EXPECT_EQ(Read(values), (Texts{x + "a", x + "b", x + "c"}));
  values.Setup(*file, SpecOf(u"Customer"), file->GetLocale(), true, true);
  EXPECT_TRUE(values->IsValuePresent(Text(beginning + u"c")));
}

TEST_F(DBValueListTest, TellsLongTextsApartByTheirAccents) {
  unistring const beginning(107, u'x');
  Order({{beginning + u"e", u"1"}, {beginning + u"\u00E9", u"1"}});
  DBValueListIterPtr const values = Open(MakeOfField(u"Customers", u"Customer"));
  EXPECT_EQ(Read(values).size(), 2u);
  DBValueListIterPtr const deferred = Open(MakeOfField(u"Again", u"Customer"), true);
  EXPECT_TRUE(deferred->IsValuePresent(Text(unistring(beginning + u"\u00E9"))));
}

TEST_F(DBValueListTest, DecidesWhatAFieldTakes) {
  HBSerialKey<5> const colours = MakeTyped(u"Colours", u"red\rgreen");
  HBSerialKey<5> const customers = MakeOfField(u"Customers", u"Customer");
  AddFields({{u"Colour", kDataText, 0, DBField::kMemberOfValueList},
             {u"Friend", kDataText, 0, DBField::kMemberOfValueList}});
  Check(u"Colour", colours);
  Check(u"Friend", customers);
  AddOrder(u"Ann", u"1", u"1");
  DBTransaction transaction;
  DBRecordCursor cursor(*file, orders);
  ASSERT_EQ(cursor.Create(transaction), 0);
  EXPECT_EQ(Put(cursor, transaction, u"Colour", u"Green\rred"), 0);
  EXPECT_EQ(Put(cursor, transaction, u"Colour", u"red\rblue"), 506);
  EXPECT_EQ(Put(cursor, transaction, u"Friend", u"Ann"), 0);
  EXPECT_EQ(Put(cursor, transaction, u"Friend", u"Bob"), 506);
}

// Else fields would take nothing any more.
TEST_F(DBValueListTest, KeepsTheOccurrenceThatItIsOf) {
  AddOrder(u"Ann", u"1", u"1");
  HBSerialKey<5> const second = AddOccurrence(u"Second");
  DBSchema schema(*file);
  DBTableAliasCatalog& aliases = schema.GetTableAliasCatalog();
  DBFieldSpec const customer(second, SpecOf(u"Customer").GetFieldKey());
  DBValueList list(*file, Make(u"Customers", [&](DBValueList& made) {
    made.SetType(DBValueList::kFieldValues);
    made.SetPrimaryFieldSpec(customer);
  }));
  EXPECT_EQ(Read(Open(HBSerialKey<5>(list.GetKey()))), Texts{"Ann"});
  ASSERT_EQ(aliases.Open(), 0);
  ASSERT_EQ(DBTableAlias(aliases, second).Delete(), 0);
  EXPECT_EQ(schema.Commit(), 13);
  ASSERT_EQ(list.Open(), 0);
  list.SetPrimaryFieldSpec(SpecOf(u"Customer"));
  ASSERT_EQ(list.Commit(), 0);
  EXPECT_EQ(schema.Commit(), 0);
  EXPECT_EQ(Read(Open(HBSerialKey<5>(list.GetKey()))), Texts{"Ann"});
}

TEST_F(DBValueListTest, SortsRecords) {
  Order({{u"red", u"1"},
         {u"", u"2"},
         {u"Green", u"3"},
         {u"blue", u"4"},
         {u"green", u"5"},
         {u"amber", u"6"},
         {u"ambér", u"7"}});
  HBSerialKey<5> const colours = MakeTyped(u"Colours", u"green\rblue\rred");
  std::shared_ptr<DBRecordSet> const all = DBRecordSet::Create(*file, orders);
  for (auto const order : {DBSortSpec::Entry::kAscending, DBSortSpec::Entry::kDescending}) {
    DBSortSpec spec;
    spec.Add({order, SpecOf(u"Customer"), colours});
    DBSortTree tree(*all, spec);
    Task task(130, Task::kCancellable, 0, 0);
    ASSERT_EQ(tree.Build(all->GetRowIdList(), task), 0);
    std::vector<std::uint64_t> rows;
    HBSerialKey<9> row;
    for (std::int64_t place = 1; tree.GetRow(place, row); ++place) rows.push_back(row.GetValue());
    using Rows = std::vector<std::uint64_t>;
    EXPECT_EQ(rows, order == DBSortSpec::Entry::kAscending ? (Rows{3, 5, 4, 1, 2, 6, 7})
                                                           : (Rows{7, 6, 2, 1, 4, 3, 5}));
  }
}

TEST_F(DBValueListTest, HidesWhatAUserMayNotSee) {
  HBSerialKey<5> const seen = MakeTyped(u"Seen", u"1");
  HBSerialKey<5> const hidden = MakeTyped(u"Hidden", u"1");
  {  // as if it were copied; it is no more when others are typed
    DBValueList list(*file, seen);
    ASSERT_EQ(list.Open(), 0);
    HBPosition data;
    ASSERT_TRUE(list.GetDataPos(data));
    CopiedValues::Note(data, Locale::kGerman);
    ASSERT_EQ(list.Commit(), 0);
  }
  AddFields({{u"Size", kDataText, 0, DBField::kMemberOfValueList}});
  Check(u"Size", hidden);
  DBPrivileges set(*file, KUnknown);
  ASSERT_EQ(set.Create(), 0);
  ASSERT_EQ(set.SetName(u"Clerks"), 0);
  EXPECT_TRUE(DBValueListCatalog::AllPrivilegesDefaulted(set));
  DBValueListCatalog::SetPrivileges(set, seen, DBAccessLevel::kReadOnly);
  DBAccess access;
  access.SetRowAccessLevel(DBAccess::kCreate, DBAccess::kAllRows);
  access.SetDefaultFieldAccess(DBAccessLevel::kReadWrite);
  set.SetTableAccess(orders, access);
  ASSERT_EQ(set.Commit(), 0);
  AddAccount(*file, u"Clerk", u"pen", set.GetKey());
  ASSERT_EQ(session.CloseFileUser(file), 0);
  ASSERT_EQ(session.OpenFileUser(file, engine.GetPath(), nullptr, {u"Clerk", u"pen"}), 0);

  EXPECT_EQ(Open(hidden)->GetStatus(), 9);
  EXPECT_EQ(Read(Open(seen)), Texts{"1"});
  DBValueList list(*file, seen);
  EXPECT_EQ(list.Open(), 9);
  EXPECT_EQ(list.Delete(), 9);
  ASSERT_EQ(list.OpenCustomListEdit(), 0);
  EXPECT_EQ(list.SetName(u"Other"), 9);
  list.SetCustomListData(Text(unistring(u"2")));
  EXPECT_EQ(list.Commit(), 0);
  EXPECT_EQ(Read(Open(seen)), Texts{"2"});
  EXPECT_EQ(DBValueList(*file, hidden).OpenCustomListEdit(), 9);
  EXPECT_EQ(DBValueList(*file, KUnknown).Create(), 9);

  // What a field takes is the same for all.
  DBTransaction transaction;
  DBRecordCursor cursor(*file, orders);
  ASSERT_EQ(cursor.Create(transaction), 0);
  EXPECT_EQ(Put(cursor, transaction, u"Size", u"1"), 0);
  EXPECT_EQ(Put(cursor, transaction, u"Size", u"2"), 506);
}

// Also beside others that are typed there, and after a second copy.
TEST_F(DBValueListTest, CopiedValuesMeanInAnotherLanguageWhatTheyMeantInTheirs) {
  std::shared_ptr<DBFileUser> german;
  ASSERT_EQ(session.CreateFileUser(german, engine.GetPath("Laden.jkd12"), Locale::kGerman), 0);
  auto const copy = [](DBValueList const& source, DBFileUser& to, char16_t const* name,
                       unistring const& more) {
    DBValueList list(to, KUnknown);
    EXPECT_EQ(list.Duplicate(source), 0);
    EXPECT_EQ(list.SetName(name), 0);
    Text values;
    EXPECT_TRUE(list.GetCustomListData(values));
    list.SetCustomListData(Text(values.AsUnistring() + more));
    EXPECT_EQ(list.Commit(), 0);
    return HBSerialKey<5>(list.GetKey());
  };
  auto const read = [&](DBFileUser& user, HBSerialKey<5> const& list, DBDataType type) {
    return Read({DBValueList(user, list), DBRecordCursor(*file, orders), type, user.GetLocale()});
  };
  DBValueList original(*german, KUnknown);
  ASSERT_EQ(original.Create(), 0);
  ASSERT_EQ(original.SetName(u"Werte"), 0);
  original.SetCustomListData(Text(u"1,5"));
  ASSERT_EQ(original.Commit(), 0);
  HBSerialKey<5> const numbers = copy(original, *file, u"Numbers", u"\r2.5");
  EXPECT_EQ(read(*file, numbers, kDataNumber), (Texts{"1.5", "2.5"}));
  EXPECT_EQ(read(*file, numbers, kDataText), (Texts{"1,5", "2.5"}));
  HBSerialKey<5> const back = copy(DBValueList(*file, numbers), *german, u"Zahlen", u"\r3,5");
  EXPECT_EQ(read(*german, back, kDataNumber), (Texts{"1,5", "2,5", "3,5"}));

  ASSERT_EQ(original.Open(), 0);
  original.SetCustomListData(Text(u"07.05.2024"));
  ASSERT_EQ(original.Commit(), 0);
  EXPECT_EQ(read(*file, copy(original, *file, u"Days", u"\r6/8/2024"), kDataDate),
            (Texts{"5/7/2024", "6/8/2024"}));

  // Whoever types one of them anew means it as all here do.
  DBValueList changed(*file, numbers);
  for (char16_t const* const values : {u"2.5", u"2.5\r1,5"}) {
    ASSERT_EQ(changed.Open(), 0);
    changed.SetCustomListData(Text(unistring(values)));
    ASSERT_EQ(changed.Commit(), 0);
  }
  EXPECT_EQ(read(*file, numbers, kDataNumber), (Texts{"2.5", "1,5"}));
}

TEST_F(DBValueListTest, ShowsWhatStandsBesideAHiddenField) {
  Order({{u"Ann", u"3"}});
  HBSerialKey<5> const both = MakeOfField(u"Both", u"Customer", u"Quantity");
  HBSerialKey<5> const second =
      MakeOfField(u"Second", u"Customer", u"Quantity", DBValueList::kShowOnlySecondary);
  DBPrivileges set(*file, AddClerks(*file, orders, SpecOf(u"Quantity").GetFieldKey()));
  ASSERT_EQ(set.Open(), 0);
  DBValueListCatalog::SetDefaultPrivileges(set, DBAccessLevel::kReadOnly);
  ASSERT_EQ(set.Commit(), 0);
  AddAccount(*file, u"Clerk", u"pen", set.GetKey());
  ASSERT_EQ(file->SetShareable(true), 0);
  DBSession other;
  std::shared_ptr<DBFileUser> theirs;
  ASSERT_EQ(other.OpenFileUser(theirs, engine.GetPath(), nullptr, {u"Clerk", u"pen"}), 0);
  EXPECT_EQ(Read(Open(both)), Texts{"Ann: 3"});
  EXPECT_EQ(Read(Open(both, false, theirs.get())), Texts{"Ann"});
  EXPECT_EQ(Open(second, false, theirs.get())->GetStatus(), 202);
}

// In a table of his own somebody could sort all numbers there are by a list, or check them.
TEST_F(DBValueListTest, TellsNobodyWhatIsHiddenFromHim) {
  for (auto const& [customer, price] : {std::pair(u"Ann", u"4711"), {u"Ben", u"815"}})
    AddOrder(customer, u"1", price);
  HBSerialKey<5> const prices = MakeOfField(u"Prices", u"Price");
  HBSerialKey<5> const typed = MakeTyped(u"Typed", u"9\r1");
  HBSerialKey<5> const price(SpecOf(u"Price").GetFieldKey());
  ASSERT_EQ(file->SetShareable(true), 0);
  struct {
    char16_t const* hidden;
    DBAccess::RowLevel records;
    DBAccessLevel field;
    Texts sorted;
    int error;  // of the price that he sees, if he sees one
  } const cases[] = {
      {u"Table", DBAccess::kNoRows, DBAccessLevel::kReadOnly, {"1", "9", "815", "4711"}, 506},
      {u"Field", DBAccess::kAllRows, DBAccessLevel::kNone, {"1", "9", "815", "4711"}, 506},
      {u"Records", DBAccess::kLimitedRows, DBAccessLevel::kReadOnly, {"815", "1", "9", "4711"}, 0},
  };
  for (auto const& [hidden, records, level, sorted, error] : cases) {
    SCOPED_TRACE(unistring(hidden).ToUTF8());
    DBPrivileges set(*file, KUnknown);
    LimitRecords(set, orders, {}, DBAccess::kView, u"Customer = \"Ben\"");
    ASSERT_EQ(set.SetName(hidden), 0);
    DBAccess access = set.GetTableAccess(orders);
    access.SetRowAccessLevel(DBAccess::kView, records);
    set.SetTableAccess(orders, access);
    set.SetFieldAccess(orders, price, level);
    ASSERT_EQ(set.Commit(), 0);
    AddAccount(*file, hidden, u"pen", set.GetKey());
    LetGuestsIn(*file);
    DBSession other;
    std::shared_ptr<DBFileUser> theirs;
    ASSERT_EQ(other.OpenFileUser(theirs, engine.GetPath(), nullptr, {hidden, u"pen"}), 0);

    DBFieldSpec const number = MakeTempTable(*theirs, DBField::kMemberOfValueList, kDataNumber);
    DBFieldCatalog& fields = theirs->GetTableProxy(number.GetTableKey()).GetFieldCatalog();
    auto const enter = [&](int wanted) {
      DBTransaction transaction;
      DBRecordCursor row(*theirs, number.GetTableKey());
      EXPECT_EQ(row.Create(transaction), 0);
      DBData value;
      value.SetAsNumber(FixPt(wanted));
      DBError const answer = row.PutData(transaction, value, number, DBField(fields, number.GetFieldKey()));
      EXPECT_EQ(transaction.Commit(), 0);
      return answer;
    };
    for (int const each : {4711, 815, 9, 1}) ASSERT_EQ(enter(each), 0);
    auto const sort = [&](HBSerialKey<5> const& list) {
      DBSortSpec order;
      order.Add({DBSortSpec::Entry::kAscending, number, list});
      std::shared_ptr<DBRecordSet> const all = DBRecordSet::Create(*theirs, number.GetTableKey());
      EXPECT_EQ(all->Sort(order), 0);
      Texts found;
      DBData value;
      for (DBRecordCursor row(all); row.GetNext();) {
        EXPECT_EQ(row.GetData(value, number, DBField(fields, number.GetFieldKey())), 0);
        found.push_back(value.GetAsText().AsUnistring().ToUTF8());
      }
      return found;
    };
    EXPECT_EQ(sort(prices), sorted);
    EXPECT_EQ(sort(typed), (Texts{"9", "1", "815", "4711"}));

    ASSERT_EQ(fields.Open(), 0);
    DBField checked(fields, number.GetFieldKey());
    ASSERT_EQ(checked.Open(), 0);
    checked.SetValidValueListKey(prices);
    ASSERT_EQ(checked.Commit(), 0);
    ASSERT_EQ(fields.Commit(), 0);
    EXPECT_EQ(enter(815), error);
    EXPECT_EQ(enter(4711), 506);
  }
}

// Fields may be checked by any list, for everybody and by all of its values.
TEST_F(DBValueListTest, IsMadeOfWhatItsMakerSees) {
  HBSerialKey<5> const prices = MakeOfField(u"Prices", u"Price");
  DBPrivileges set(*file, AddClerks(*file, orders, SpecOf(u"Price").GetFieldKey()));
  ASSERT_EQ(set.Open(), 0);
  set.SetFileOptions(DBPrivileges::kCreateValueLists);
  DBValueListCatalog::SetDefaultPrivileges(set, DBAccessLevel::kReadWrite);
  ASSERT_EQ(set.Commit(), 0);
  AddAccount(*file, u"Clerk", u"pen", set.GetKey());
  ASSERT_EQ(file->SetShareable(true), 0);
  DBSession other;
  std::shared_ptr<DBFileUser> theirs;
  ASSERT_EQ(other.OpenFileUser(theirs, engine.GetPath(), nullptr, {u"Clerk", u"pen"}), 0);
  struct {
    DBFieldSpec first;
    DBFieldSpec second;
    int error;
  } const cases[] = {{SpecOf(u"Customer"), {}, 0},
                     {SpecOf(u"Customer"), SpecOf(u"Quantity"), 0},
                     {SpecOf(u"Price"), {}, 9},
                     {SpecOf(u"Customer"), SpecOf(u"Price"), 9},
                     {MakeTempTable(*theirs), {}, 9}};
  HBSerialKey<5> const customers = MakeOfField(u"Customers", u"Customer");
  theirs->FollowSchema();
  for (auto const& [first, second, error] : cases) {
    DBValueList made(*theirs, KUnknown);
    DBValueList changed(*theirs, customers);
    ASSERT_EQ(made.Create(), 0);
    ASSERT_EQ(changed.Open(), 0);
    for (DBValueList* const list : {&made, &changed}) {
      list->SetType(DBValueList::kFieldValues);
      list->SetPrimaryFieldSpec(first);
      list->SetSecondaryFieldSpec(second);
      EXPECT_EQ(list->Commit(true), error);
    }
  }
  DBValueList renamed(*theirs, prices);
  ASSERT_EQ(renamed.Open(), 0);
  ASSERT_EQ(renamed.SetName(u"Costs"), 0);
  EXPECT_EQ(renamed.Commit(), 0);
  EXPECT_EQ(renamed.Delete(), 0);
}

// They may have the same privilege set, and even the same session.
TEST_F(DBValueListTest, ShowsToEachWhatHeHasAdded) {
  NOT_FOR_GUESTS("The list comes from an index of a table of which they may see no records.");
  HBSerialKey<5> const customers = MakeOfField(u"Customers", u"Customer");
  Order({{u"Zoe", u"1"}});
  DBPrivileges set(*file, KUnknown);
  ASSERT_EQ(set.Create(), 0);
  ASSERT_EQ(set.SetName(u"Visitors"), 0);
  DBAccess access;
  access.SetRowAccessLevel(DBAccess::kCreate, DBAccess::kAllRows);
  access.SetDefaultFieldAccess(DBAccessLevel::kReadWrite);
  set.SetTableAccess(orders, access);
  DBValueListCatalog::SetPrivileges(set, customers, DBAccessLevel::kReadOnly);
  ASSERT_EQ(set.Commit(), 0);
  ASSERT_EQ(file->SetShareable(true), 0);
  DBSession sessions[2];
  std::shared_ptr<DBFileUser> users[2];
  unistring const names[] = {u"Ann", u"Bob"};
  for (int i = 0; i < 2; ++i) {
    AddAccount(*file, names[i], u"pen", set.GetKey());
    ASSERT_EQ(sessions[i].OpenFileUser(users[i], engine.GetPath(), nullptr, {names[i], u"pen"}), 0);
    DBTransaction transaction;
    DBRecordCursor cursor(*users[i], orders);
    ASSERT_EQ(cursor.Create(transaction), 0);
    ASSERT_EQ(Put(cursor, transaction, u"Customer", names[i]), 0);
    ASSERT_EQ(transaction.Commit(), 0);
  }
  for (int i = 0; i < 2; ++i)
    EXPECT_EQ(Read(Open(customers, false, users[i].get())), Texts{names[i].ToUTF8()});
  ASSERT_EQ(users[0]->Relogin({u"Bob", u"pen"}, false, 1), 0);
  EXPECT_EQ(Read(Open(customers, false, users[0].get())), Texts());
}

}  // namespace
}  // namespace Velmar
