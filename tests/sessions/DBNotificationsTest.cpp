#include "DBNotifications.h"

#include <functional>
#include <map>

#include "../files/Accounts.h"
#include "../files/SessionWith.h"
#include "../records/Shop.h"
#include "DBExternalFunctions.h"
#include "DBIndexDispatchQueueGroup.h"
#include "DBIndexSet.h"
#include "vaultine/locks/DBLockError.h"
#include "vaultine/locks/DBLockSessions.h"
#include "vaultine/schema/DBRecordNotifications.h"
#include "vaultine/schema/DBTableFacts.h"

namespace Velmar {
namespace {

class HearingFileUser : public DBFileUser {
public:
  using DBFileUser::DBFileUser;
  void OnCloseRequest(std::uint32_t code, DBNotifyPkg const& package, DBMesgAddr const&) override {
    heard += std::to_string(code) + " " + package.text1.ToUTF8() + ": " + package.text2.ToUTF8() + " " +
             std::to_string(package.value) + "\n";
  }
  void OnDisconnect(std::uint32_t code, DBNotifyPkg const&) override {
    heard += std::to_string(code) + (IsOpen() ? " open\n" : " closed\n");
  }
  void OnDataChange(std::uint32_t kind, DBTableProxy&, DBAbstractRidList& rows, DBRidListIter&,
                    DBFieldSpec const*) override {
    heard += std::to_string(kind) + ": " + std::to_string(rows.GetCount()) + "\n";
    if (whenOthersChange) std::exchange(whenOthersChange, nullptr)();
  }
  void OnDataChange(std::uint32_t kind, DBTableProxy&, HBSerialKey<9> const* row,
                    DBFieldSpec const* field) override {
    if (kind < 0x1000) return;  // of others
    heard += unistring::FromASCII(std::to_string(kind / 0x100 % 0x10)).ToUTF8() + " ";
    heard += row ? std::to_string(row->GetValue()) : "-";
    heard += field ? " " + std::to_string(field->GetFieldKey().GetValue()) + "\n" : "\n";
    if (whenChanged) whenChanged();
  }
  void OnCatalogChange(HBAbstractKey const&, HBAbstractKey const&) override {
    if (whenEdited) whenEdited();
  }
  std::string heard;
  std::function<void()> whenEdited;
  std::function<void()> whenChanged;
  std::function<void()> whenOthersChange;  // once
};

using HearingSession = SessionWith<HearingFileUser>;

class DBNotificationsTest : public Shop {
protected:
  void SetUp() override {
    Shop::SetUp();
    AddOrder(u"Rose", u"1", u"2");
    ASSERT_EQ(file->SetShareable(true), 0);
    ASSERT_EQ(anna.OpenFileUser(annas, engine.GetPath()), 0);
  }
  std::string Heard() { return std::exchange(static_cast<HearingFileUser&>(*annas).heard, {}); }

  HearingSession anna;
  std::shared_ptr<DBFileUser> annas;
};

// 1 came, 2 changed, 4 went; row and field.
TEST_F(DBNotificationsTest, ApplicationsHearOfTheirOwnChanges) {
  AddFields({{u"Double", kDataNumber, DBField::kUnstored, 0, u"Quantity * 2"}});
  anna.ProcessNotifications();
  DBTransaction changes(false);
  DBRecordCursor order(*annas, orders);
  ASSERT_TRUE(order.GetNext());
  Heard();
  ASSERT_EQ(Put(order, changes, u"Quantity", u"5"), 0);
  EXPECT_EQ(Heard(), "2 1 4\n2 1 7\n2 1 6\n") << "with what is calculated";
  ASSERT_EQ(order.Delete(changes), 0);
  EXPECT_EQ(Heard(), "4 1\n");
  changes.Abort();
  EXPECT_EQ(Heard(), "1 1\n");

  changes.DeferLocalNotifications(true);
  ASSERT_EQ(order.Create(changes), 0);
  ASSERT_EQ(Put(order, changes, u"Quantity", u"5"), 0);
  ASSERT_EQ(changes.Commit(), 0);
  EXPECT_EQ(Heard(), "");
  changes.DeferLocalNotifications(false);
  EXPECT_EQ(Heard(), "3 -\n") << "once, with all kinds together";
}

TEST_F(DBNotificationsTest, WhoHearsOfAChangeMayReadTheRecord) {
  DBTransaction changes(false);
  DBRecordCursor order(*annas, orders);
  ASSERT_TRUE(order.GetNext());
  std::string seen;
  static_cast<HearingFileUser&>(*annas).whenChanged = [&] {
    seen.clear();
    for (char16_t const* const field : {u"Quantity", u"Customer", u"Price", u"Total"})
      seen += Get(order, field) + " ";
  };
  ASSERT_EQ(Put(order, changes, u"Quantity", u"5"), 0);
  static_cast<HearingFileUser&>(*annas).whenChanged = nullptr;
  EXPECT_EQ(seen, "5 Rose 2 10 ") << "as it is when the last of its fields has changed";
}

// Also of what is calculated of other calculations, and of a value that the table has only once.
TEST_F(DBNotificationsTest, WhoHearsOfACalculationReadsItsNewValue) {
  AddFields({{u"Rate", kDataNumber, DBField::kGlobal},
             {u"Twice", kDataNumber, DBField::kGlobal, 0, u"Rate * 2"},
             {u"Tax", kDataNumber, DBField::kUnstored, 0, u"Total + 1"},
             {u"Due", kDataNumber, 0, 0, u"Total * Twice"}});
  anna.ProcessNotifications();
  DBRecordCursor order(*annas, orders, HBSerialKey<9>(1));
  DBRecordCursor const seen(order);
  std::map<std::uint64_t, std::string> shown;
  auto& hers = static_cast<HearingFileUser&>(*annas);
  hers.whenChanged = [&] {
    for (char16_t const* const name : {u"Total", u"Tax", u"Due"}) {
      std::uint64_t const key = FieldOf(seen, name).GetKey().GetValue();
      if (hers.heard.ends_with(" " + std::to_string(key) + "\n")) shown[key] = Get(seen, name);
    }
  };
  auto const getShown = [&] {
    std::string all;
    for (auto const& [field, text] : shown) all += text + " ";
    return all;
  };
  DBTransaction changes(false);
  ASSERT_EQ(Put(order, changes, u"Rate", u"5"), 0);
  EXPECT_EQ(getShown(), "20 ");
  ASSERT_EQ(Put(order, changes, u"Quantity", u"4"), 0);
  EXPECT_EQ(getShown(), "8 9 80 ");
  hers.whenChanged = nullptr;
}

// Her window is drawn anew when the application hears of it.
TEST_F(DBNotificationsTest, WhoLogsInNextSeesNothingOfTheFormerUser) {
  DBPrivileges clerks(*file, KUnknown);
  LimitRecords(clerks, orders, {DBAccess::kCreate, DBAccess::kEdit}, DBAccess::kView, u"Quantity > 5");
  ASSERT_EQ(clerks.Commit(), 0);
  for (char16_t const* const name : {u"Anna", u"Ben"})
    AddAccount(*file, name, u"rose", HBSerialKey<7>(clerks.GetKey()));
  LetGuestsIn(*file);
  ASSERT_EQ(annas->Relogin({u"Anna", u"rose"}, false, 1), 0);
  DBTransaction changes;
  DBRecordCursor order(*annas, orders);
  ASSERT_EQ(order.Create(changes), 0);
  ASSERT_EQ(changes.Commit(), 0);
  DBRecordCursor const made(order);
  std::string seen = Get(made, u"Number");
  EXPECT_EQ(seen, "2") << "she has made it";
  auto& hers = static_cast<HearingFileUser&>(*annas);
  hers.whenEdited = [&] { seen = Get(made, u"Number"); };
  ASSERT_EQ(annas->Relogin({u"Ben", u"rose"}, false, 1), 0);
  hers.whenEdited = nullptr;
  EXPECT_EQ(seen, "#200");
}

TEST_F(DBNotificationsTest, WhoHoldsARecordHearsWhoWantsIt) {
  DBTransaction hers, mine;
  DBRecordCursor herRecord(*annas, orders), myRecord(*file, orders);
  ASSERT_TRUE(herRecord.GetNext() && myRecord.GetNext());
  ASSERT_EQ(herRecord.OpenRow(hers), 0);
  DBError const refused = myRecord.OpenRow(mine);
  EXPECT_EQ(refused, 301);
  DBLockError conflict(0);
  ASSERT_TRUE(conflict.Retrieve(refused));
  EXPECT_EQ(conflict.GetUserNameList().ToUTF8().find("?"), std::string::npos);
  EXPECT_FALSE(conflict.GetUserNameList().empty());

  DBLockMgr& locks = DBLockMgr::Get();
  EXPECT_EQ(locks.NotifyOfConflict(conflict.GetLock(), 16, {u"Ben", u"Please", 30}), 0);
  EXPECT_EQ(locks.NotifyOfConflict(conflict.GetLock(), 32, {u"Ben", u"Now", 5}), 0);
  anna.ProcessMessages();
  EXPECT_EQ(Heard(), "16 Ben: Please 30\n") << "one at a time";
  anna.ProcessMessages();
  EXPECT_EQ(Heard(), "32 Ben: Now 5\n");
  hers.Abort();
  EXPECT_EQ(locks.NotifyOfConflict(conflict.GetLock(), 16, {}), 0);
  anna.ProcessMessages();
  EXPECT_EQ(Heard(), "") << "she has let it go";
  EXPECT_EQ(locks.Notify(*file, HBKey<5>("\x90\x01", 2), 0x110, DBMesgAddr::sNoAddress, {}), 0);
  anna.ProcessMessages();
  EXPECT_EQ(Heard().substr(0, 3), "16 ") << "flags make it nothing else";
  EXPECT_EQ(locks.Notify(*file, KNull, 96, DBMesgAddr::sNoAddress, {}), 0);
  anna.ProcessMessages();
  EXPECT_EQ(Heard(), "96 closed\n");
}

// What somebody has changed and not saved stays.
TEST_F(DBNotificationsTest, OthersHearOfSettings) {
  annas->SetFieldViewAscending(false);
  file->SetAllowCatalogMods(false);
  file->GetPreferences().flags |= DocumentPrefs::kShareOnNetwork;
  file->SavePreferences();
  anna.ProcessNotifications();
  EXPECT_FALSE(annas->AllowsCatalogMods());
  EXPECT_FALSE(annas->GetFieldViewAscending());
  session.ProcessNotifications();
  EXPECT_TRUE(file->GetMainFile()->GetFlags() & 0x01) << "whoever shares it shows it in no list from now on";
}

TEST_F(DBNotificationsTest, WhoTakesTheNewsOfHisSessionLeavesThatOfOthers) {
  session.GetNotificationQueue().SetInsertCallback([](DBNotifications&, DBMesg&) { return true; });
  anna.GetNotificationQueue().SetInsertCallback([](DBNotifications&, DBMesg&) -> bool { throw 1; });
  DBNotifications::SendMesg(*file, HBKey<5>(KCatalog), DBNotifications::kCatalogMember);
  DBNotifications::SendMesg(*annas, HBKey<5>(KCatalog), DBNotifications::kCatalogMember);
  EXPECT_EQ(session.GetNotificationQueue().CountMessages(), 0u);
  EXPECT_EQ(anna.GetNotificationQueue().CountMessages(), 1u);
}

TEST_F(DBNotificationsTest, TablesTellOfTheRecordsThatOthersChange) {
  DBRecordCursor hers(*annas, orders);
  ASSERT_TRUE(hers.GetNext());
  EXPECT_FALSE(hers.GetNext());
  AddOrder(u"Lily", u"1", u"2");
  AddOrder(u"Iris", u"1", u"2");
  {
    DBTransaction changes;
    DBRecordCursor record(*file, orders);
    ASSERT_TRUE(record.GetNext());
    ASSERT_EQ(record.OpenRow(changes), 0);
    ASSERT_EQ(Put(record, changes, u"Quantity", u"5"), 0);
    ASSERT_TRUE(record.GetNext());
    ASSERT_EQ(record.Delete(changes), 0);
    ASSERT_EQ(changes.Commit(), 0);
  }
  anna.ProcessNotifications();
  EXPECT_EQ(Heard(), "257: 2\n513: 1\n1025: 1\n");
  anna.ProcessNotifications();
  EXPECT_EQ(Heard(), "");
  EXPECT_EQ(GetOrders(*annas).size(), 2u);
}

TEST_F(DBNotificationsTest, WhoHearsOfOthersMayAskForMoreNews) {
  AddOrder(u"Lily", u"1", u"2");
  std::shared_ptr<DBResultSet> const found = DBResultSet::Create(*annas, orders);
  found->IncludeAll(false);
  AddOrder(u"Iris", u"1", u"2");
  DBTransaction changes;
  ASSERT_EQ(DBRecordCursor(*file, orders, HBSerialKey<9>(2)).Delete(changes), 0);
  ASSERT_EQ(changes.Commit(), 0);
  std::shared_ptr<DBResultSet> copy;
  static_cast<HearingFileUser&>(*annas).whenOthersChange = [&] {
    AddOrder(u"Dahlia", u"1", u"2");
    anna.ProcessNotifications();
    copy = DBResultSet::Create(*annas, orders);
    copy->Copy(*found);
  };
  anna.ProcessNotifications();
  EXPECT_EQ(Heard(), "257: 1\n257: 1\n1025: 1\n");
  EXPECT_EQ(found->GetRowCount(), 1) << "without the deleted one";
  EXPECT_EQ(copy->GetRowCount(), 1);
}

// It may come in the midst of a change, or when a transaction goes.
TEST_F(DBNotificationsTest, NothingThatSomebodyThrowsWhoHearsOfAChangePasses) {
  auto& hers = static_cast<HearingFileUser&>(*annas);
  hers.whenChanged = hers.whenOthersChange = [] { throw 1; };
  std::shared_ptr<DBResultSet> const found = DBResultSet::Create(*annas, orders);
  found->IncludeAll(false);
  AddOrder(u"Iris", u"1", u"2");
  DBTransaction deletion;
  ASSERT_EQ(DBRecordCursor(*file, orders, HBSerialKey<9>(1)).Delete(deletion), 0);
  ASSERT_EQ(deletion.Commit(), 0);
  anna.ProcessNotifications();
  EXPECT_EQ(found->GetRowCount(), 0);
  {
    DBTransaction changes;
    DBRecordCursor order(*annas, orders, HBSerialKey<9>(2));
    ASSERT_EQ(Put(order, changes, u"Quantity", u"5"), 0);
    ASSERT_EQ(changes.Commit(), 0);
  }
  hers.whenChanged = nullptr;
  EXPECT_EQ(GetOrders(*file), Orders{"2 Iris 5 x 2 = 10"});
  hers.whenEdited = [] { throw 1; };
  DBSchema schema(*annas);
  ASSERT_EQ(schema.Open(), 0);
  EXPECT_EQ(schema.Commit(), 0);
  hers.whenEdited = nullptr;
}

// A function of formulas that looks for records.
struct Looking {
  explicit Looking(std::function<void()> look) {
    sLook = std::move(look);
    EXPECT_EQ(DBExternalFunctions::RegisterExternalFunction(kId, 1, u"Looked", u"Looked", {}, 0, 0, 0, Run),
              0);
  }
  ~Looking() { DBExternalFunctions::UnRegisterExternalFunction(kId, 1); }
  static short Run(short, DBExpressionEnv const&, DBDataVect const&, DBData& result) {
    sLook();
    result.SetAsNumber(FixPt(1));
    return 0;
  }
  QuadChar const kId{"Test"};
  static inline std::function<void()> sLook;
};

// There she may wait for another of her threads, and that one for the engine.
TEST_F(DBNotificationsTest, NobodyWaitsForWhoHearsOfAChange) {
  auto const indexOf = [&](char16_t const* name) {
    return DBIndexSet::Create(*annas, orders,
                              HBSerialKey<5>(FieldOf(DBRecordCursor(*annas, orders), name).GetKey()));
  };
  bool isCommitting = false;
  Looking const looking([&] {
    if (!isCommitting) return;
    EXPECT_EQ(indexOf(u"Day")->AddFlavor(DBField::kIndexed), 0);
  });
  CheckBy(u"Customer", u"Looked");
  anna.ProcessNotifications();
  struct {
    char16_t const* what;
    std::function<void()> doIt;
    std::string heard;
  } const cases[] = {
      {u"an index that a find needs",
       [&] { EXPECT_EQ(indexOf(u"Customer")->AddFlavor(DBField::kIndexed), 0); }, "edit "},
      {u"several at once",
       [&] {
         DBIndexDispatchQueueGroup group;
         for (char16_t const* const name : {u"Quantity", u"Price"})
           EXPECT_EQ(indexOf(name)->IndexAll(DBField::kIndexed, &group), 0);
       },
       "edit edit "},
      {u"one that a commit needs to check a record",
       [&] {
         DBTransaction changes;
         DBRecordCursor order(*annas, orders);
         ASSERT_EQ(order.Create(changes), 0);
         ASSERT_EQ(Put(order, changes, u"Customer", u"Iris"), 0);
         isCommitting = true;
         ASSERT_EQ(changes.Commit(), 0);
         isCommitting = false;
       },
       "edit records "},
      {u"a field that all records get",
       [&] {
         DBSchema schema(*annas);
         ASSERT_EQ(schema.Open(), 0);
         AddFields(schema, {{u"Tax", kDataNumber, 0, 0, u"Total * 2"}});
         EXPECT_EQ(schema.Commit(), 0);
       },
       annas->IsRemote() ? "edit " : "edit records "},  // the host changes them
  };
  auto& hers = static_cast<HearingFileUser&>(*annas);
  std::string heard;
  auto const hear = [&](char const* what) {
    DBLock whole(DBLockUser(*file, 0), DBLock::MakePath(*file, KNull), kDBLockX);
    DBError const error = whole.Lock(0);
    heard += error == 0 ? what : "#" + std::to_string(error.GetCode()) + " ";
    if (error == 0) static_cast<void>(whole.Unlock(0));
  };
  hers.whenEdited = [&] { hear("edit "); };
  hers.whenChanged = [&] { hear("records "); };
  for (auto const& [what, doIt, expected] : cases) {
    heard.clear();
    doIt();
    EXPECT_EQ(heard, expected) << unistring(what).ToUTF8();
  }
  hers.whenEdited = hers.whenChanged = nullptr;
}

// The notices of very many single records tell of those between them, too.
TEST_F(DBNotificationsTest, SortedRecordsAreThoseThatExist) {
  constexpr int kRecords = 2 * DBRowRanges::kMostRanges + 200;
  auto const all = DBRecordSet::Create(*annas, orders);
  DBSortSpec byPrice;
  byPrice.Add(DBSortSpec::Entry(DBSortSpec::Entry::kAscending,
                                DBFieldSpec(orders, FieldOf(DBRecordCursor(all), u"Price").GetKey())));
  ASSERT_EQ(all->Sort(byPrice), 0);
  DBTransaction changes;
  DBRecordCursor record(*file, orders);
  for (int i = 0; i < kRecords; ++i) {
    ASSERT_EQ(record.Create(changes), 0);
    if (i % 2 == 1) {
      ASSERT_EQ(record.Delete(changes), 0);
    }
  }
  ASSERT_EQ(changes.Commit(), 0);
  anna.ProcessNotifications();
  int count = 0;
  for (DBRecordCursor sorted(all); sorted.GetNext(); ++count) ASSERT_TRUE(sorted.RowExists());
  EXPECT_EQ(count, 1 + kRecords / 2);
}

// Between old and new records there may be the numbers of billions that are gone.
TEST_F(DBNotificationsTest, NumbersWithoutRecordsAreNoNews) {
  constexpr int kRecords = 2 * DBRowRanges::kMostRanges + 200;
  auto const all = DBRecordSet::Create(*annas, orders);
  ASSERT_EQ(all->GetRowCount(), 1);  // of what a guest has never looked at he hears nothing
  DBTransaction changes;
  DBRecordCursor record(*file, orders);
  for (int i = 0; i < kRecords; ++i) {
    if (i == kRecords - 100)  // numbers are taken in blocks of 64
      file->GetTableProxy(orders).GetFacts().TakeRowIds(file->GetMainFile(), orders, 4'000'000'000);
    ASSERT_EQ(record.Create(changes), 0);
    if (i % 2 == 0) {
      ASSERT_EQ(record.Delete(changes), 0);
    }
  }
  ASSERT_EQ(changes.Commit(), 0);
  Heard();
  anna.ProcessNotifications();
  EXPECT_EQ(Heard(), "257: " + std::to_string(kRecords / 2) + "\n");
  int count = 0;
  for (DBRecordCursor each(all); each.GetNext();) ++count;
  EXPECT_EQ(count, 1 + kRecords / 2);
}

TEST_F(DBNotificationsTest, IdleSessionsKeepABoundedNumber) {
  for (int i = 0; i < 5000; ++i)
    DBNotifications::SendMesg(*annas, HBKey<5>(KCatalog), DBNotifications::kCatalogMember);
  EXPECT_LT(anna.GetNotificationQueue().CountMessages(), 1000u);
  std::uint32_t const version = annas->GetLocalSchemaVersion();
  anna.ProcessNotifications();
  EXPECT_GT(annas->GetLocalSchemaVersion(), version) << "everything counts as changed";
  EXPECT_EQ(anna.GetNotificationQueue().CountMessages(), 0u);
}

}  // namespace
}  // namespace Velmar
