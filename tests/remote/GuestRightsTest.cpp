/*
 * Tests what guests of a hosted database may change, and that the host decides it and not the
 * guest's own process. A test usually stores a privilege set and an account through the host's
 * `file`, logs in through `path` as a guest or through `engine.GetPath()` locally, works through
 * that login, and then reads the outcome through `file` or by a fresh login. Some tests build an
 * upload by hand to pass by the checks of the guest's process. Sets have to be committed before
 * accounts refer to them, and open logins have to take in notifications before they are expected
 * to know of changes.
 */
#include <chrono>
#include <functional>
#include <future>
#include <string>
#include <thread>

#include "../find/RelatedRecords.h"
#include "../peers/BadNetwork.h"
#include "../records/TempTable.h"
#include "DBExpressionEnv.h"
#include "DBFontCatalog.h"
#include "DBIndexTree.h"
#include "DBPassword.h"
#include "DBQueryProgramRunner.h"
#include "DBRidList.h"
#include "DBSessionInfo.h"
#include "DBUserAccount.h"
#include "DBValueList.h"
#include "DBVarMap.h"
#include "HearingSession.h"
#include "NetHostSession.h"
#include "RCPerformScriptOnHost.h"
#include "SharedShop.h"
#include "VQL.h"
#include "support/Digits.h"
#include "support/Task.h"
#include "support/Thread.h"
#include "vaultine/find/HostWork.h"
#include "vaultine/locks/DBLockMgr.h"
#include "vaultine/remote/DBRemoteQueryProgram.h"
#include "vaultine/remote/GuestIndex.h"
#include "vaultine/remote/RCUpload.h"
#include "vaultine/schema/RCSerialize.h"
#include "vaultine/sql/Sql.h"

namespace Velmar {
namespace {

// Adds logins and a few common steps to the shop. The names `file`, `path`, `orders` and `engine`,
// which are used throughout, come from the base class, where `file` is the host's own view of the
// data that guests reach through `path`.
class GuestRightsTest : public SharedShop {
protected:
  // A login with a session of its own. A constructor can't return the error, so it is kept in
  // `error`, and a test has to look at that before it uses `file`. As a temporary, in `Guest(path,
  // name, password).error`, it only tries whether a login works, and is gone at the end of the
  // statement.
  struct Guest {
    Guest(UniversalPath const& path, unistring const& name, unistring const& password) {
      error = session.OpenFileUser(file, path, nullptr, {name, password});
    }
    // Declared before `file`, so it is destroyed after it: members go in the reverse order of
    // their declaration, and the file user is released while its session still exists.
    DBSession session;
    std::shared_ptr<DBFileUser> file;
    DBError error;
  };
  // Opens the account, sets the password and commits, and stops at the first error. The caller
  // gets the number of the step that failed but not which step it was. After a failure nothing is
  // committed, and the account object ends with the function.
  static DBError ChangePassword(DBFileUser& fileUser, unistring const& name, unistring const& password) {
    DBUserAccount account(fileUser, name);
    DBError error = account.Open();
    if (error == 0) error = account.SetPassword(password, true);
    return error == 0 ? account.Commit() : error;
  }
  // The set is committed first, since the new account refers to it by its key. ASSERT_EQ leaves
  // only this function when it fails, so the test that called it would go on without the account.
  void AddWhoOnlyCreates(unistring const& name, unistring const& password) {
    DBPrivileges set(*file, KUnknown);
    AllowRecords(set, orders, {DBAccess::kCreate});
    ASSERT_EQ(set.Commit(), 0);
    AddGuest(name, password, set.GetKey());
  }
  // Shows that a guest keeps the right to the record that he has just created, even when his
  // rights don't cover others. The answer is read through the host's `file`, so it tells what was
  // stored and not what the guest's process believes.
  void ExpectToFinishOwnOrder(DBFileUser& guest) {
    DBTransaction changes;
    DBRecordCursor order(guest, orders);
    ASSERT_EQ(order.Create(changes), 0);
    // Two rounds, because they differ. The first commit stores a new record with Cem; the second
    // changes a record that the host already has, through the same cursor and transaction. An
    // account that may only create could fail in the second round alone, and then Cem would
    // remain.
    for (char16_t const* const customer : {u"Cem", u"Cleo"}) {
      EXPECT_EQ(Put(order, changes, u"Customer", customer), 0);
      EXPECT_EQ(changes.Commit(), 0);
    }
    EXPECT_EQ(Get(DBRecordCursor(*file, orders, order.GetRowKey()), u"Customer"), "Cleo");
  }
};

// Ann's first login stays open through the whole test while the password of her account changes
// several times. The temporary logins in between ask the host which password counts at that
// moment.
TEST_F(GuestRightsTest, GuestsChangeTheirOwnPasswords) {
  Guest ann(path, u"Ann", u"rose");
  ASSERT_EQ(ann.error, 0);
  // The password that she has already is no new one, and is refused with 209. The account stays as
  // it was.
  EXPECT_EQ(ChangePassword(*ann.file, u"Ann", u"rose"), 209);
  // The second round matters most: the login began with rose, and by then the account has tulip.
  // It must still be able to change the password to lily.
  for (char16_t const* const password : {u"tulip", u"lily"}) {
    EXPECT_EQ(ChangePassword(*ann.file, u"Ann", password), 0);
    EXPECT_EQ(Guest(path, u"Ann", password).error, 0);
  }
  EXPECT_EQ(Guest(path, u"Ann", u"rose").error, 212);
  // Also by a script that may do more than she.
  HBKey<15> const account(ann.file->GetUserAccountKey());
  // Raises the rights of this login in its own process, under the same account key. The host goes
  // on judging her as Ann, so it takes a plain new password but not the forced one below, and the
  // second call takes the raised rights back.
  ann.file->SetPrivileges(account, true);
  EXPECT_EQ(ChangePassword(*ann.file, u"Ann", u"aster"), 0);
  DBUserAccount forced(*ann.file, u"Ann");  // one that she has to change is more than a new password
  ASSERT_EQ(forced.Open(), 0);
  ASSERT_EQ(forced.SetPassword(u"phlox", false), 0);
  // Puts a second change into the commit that also carries the password phlox. The whole commit is
  // refused with 207, and the login with aster afterwards proves that phlox wasn't stored either.
  forced.SetForceExpire(true);
  EXPECT_EQ(forced.Commit(), 207);
  ann.file->SetPrivileges(account, false);
  EXPECT_EQ(Guest(path, u"Ann", u"aster").error, 0);
  // She may take her time, and others have her account meanwhile.
  RefCountedObjPtr<NetGuestFile> const guest =
      DBSession::GetNetHostSession(false)->GetIndex().GetGuests(file->GetSerialNumber()).front();
  // Two objects for the same account, one in her process and one at the host. Both are opened
  // before either commits, so whoever comes second works on a copy that may be out of date.
  DBUserAccount own(*ann.file, u"Ann");
  DBUserAccount known(*file, u"Ann");
  // In the first round neither changes anything, and `DBError()` stands in for the password call
  // that isn't made. In the second, the shop stores a description after she has opened the
  // account, and she then stores violet. Both have to be there afterwards, so her commit may not
  // put back the account as she had read it.
  for (bool const isChanged : {false, true}) {
    ASSERT_EQ(own.Open(), 0);
    // Ends the short locks that her open account holds at the host. Without that, `known.Open()`
    // would run into her lock.
    guest->EndShortLocks(0);
    ASSERT_EQ(known.Open(), 0);
    if (isChanged) known.SetDescription(u"Shop");
    ASSERT_EQ(known.Commit(), 0);
    EXPECT_EQ(isChanged ? own.SetPassword(u"violet", true) : DBError(), 0);
    guest->EndShortLocks(0);  // then it is her turn again
    EXPECT_EQ(own.Commit(), 0) << isChanged;
  }
  EXPECT_EQ(Guest(path, u"Ann", u"violet").error, 0);
  EXPECT_EQ(known.GetDescription(), u"Shop");
  // After all these changes her old login still has to work for ordinary edits too, so one is
  // committed through it.
  DBTransaction transaction;
  DBRecordCursor order(*ann.file, orders, HBSerialKey<9>(1));
  ASSERT_EQ(Put(order, transaction, u"Quantity", u"4"), 0);
  EXPECT_EQ(transaction.Commit(), 0);

  // Somebody else has given her another one, since she had told hers.
  ASSERT_EQ(known.Open(), 0);
  // From here on the password with which her login goes on is no longer that of the account. Her
  // own attempt has to fail, whatever the error is, and the edit below has to fail even without
  // the checks that `DBUserAccount` makes.
  ASSERT_EQ(known.SetPassword(u"daisy", false), 0);
  ASSERT_EQ(known.Commit(), 0);
  EXPECT_NE(ChangePassword(*ann.file, u"Ann", u"mine"), 0);
  HBKey<30> place;
  place.Concat(file->GetUserAccountCatalog().GetCatalogKeyPath(), KItems, ann.file->GetUserAccountKey());
  HBTempPosition forged;
  // Copies the account as the host has it now, so that the edit differs from it in the password
  // alone. The refusal with 207 can then have no other reason.
  forged.CopyFrom(HBPosition(file->GetMainFile(), KNull), place, 0, nullptr);
  DBPassword mine;
  ASSERT_EQ(mine.Set(u"mine"), 0);
  HBPosition edited(forged, place);
  mine.Write(edited, KRequests);
  // Sends the edit straight to the host. The login with daisy in the next line shows that nothing
  // of it was stored.
  EXPECT_EQ(RCUploadWithLock(*ann.file).Call(forged, place, place), 207);
  EXPECT_EQ(Guest(path, u"Ann", u"daisy").error, 0);
}

// He goes on under the name by which he came. Somebody else may have that by now, and even the same password.
TEST_F(GuestRightsTest, RenamedGuestsChangeTheirOwnPasswords) {
  Guest ann(path, u"Ann", u"rose");
  ASSERT_EQ(ann.error, 0);
  // The rename comes from the host's side while Ann's login is open. Her process isn't logged in
  // anew, so the login keeps the name with which it came, though the account is now called Anna.
  DBUserAccount account(*file, u"Ann");
  ASSERT_EQ(account.Open(), 0);
  ASSERT_EQ(account.SetName(u"Anna"), 0);
  ASSERT_EQ(account.Commit(), 0);
  // The order of the passwords is chosen. When rose is set for the second time, a new account Ann
  // with rose appears, and then both the name and the password of the old login fit somebody
  // else's account. Setting lily in the last round must still change Anna.
  for (char16_t const* const password : {u"tulip", u"rose", u"lily"}) {
    EXPECT_EQ(ChangePassword(*ann.file, u"Anna", password), 0);
    EXPECT_EQ(Guest(path, u"Anna", password).error, 0);
    // Compares as `unistring`, since comparing the pointers would compare addresses and not the
    // texts.
    if (password == unistring(u"rose")) AddGuest(u"Ann", u"rose", DBPrivileges::KFullAccess());
  }
  // The new Ann still has rose, so lily didn't go to her account.
  EXPECT_EQ(Guest(path, u"Ann", u"rose").error, 0);
  DBFileUser const& there = DBSession::GetNetHostSession(false)
                                ->GetIndex()
                                .GetGuests(file->GetSerialNumber())
                                .front()
                                ->GetFileUser();
  // At the host the login keeps both: the old name for display, and the key of the account for
  // everything that depends on who she is. The key didn't change with the rename.
  EXPECT_EQ(there.GetUserNameW(), u"Ann") << "as in her own process";
  EXPECT_EQ(there.GetUserAccountKey(), account.GetKey());
}

// Whoever hears that he was refused goes on with the password that he knows.
TEST_F(GuestRightsTest, WhoMayNotComeChangesNoPassword) {
  Guest ann(path, u"Ann", u"rose");
  ASSERT_EQ(ann.error, 0);
  // Takes the right to come in as a network guest from accounts with the data entry set, while
  // Ann's login is already open.
  DBPrivilegeExtensions applications(*file, DBPrivilegeExtensions::kApp);
  ASSERT_EQ(applications.Open(), 0);
  applications.RemovePrivilegeSet(DBPrivileges::KDataEntry());
  ASSERT_EQ(applications.Commit(), 0);
  EXPECT_EQ(ChangePassword(*ann.file, u"Ann", u"tulip"), 9);
  // Tries the old password through the local path, because the network would turn her away
  // whatever her password is. That it works shows that the refusal with 9 came before anything was
  // stored.
  EXPECT_EQ(Guest(engine.GetPath(), u"Ann", u"rose").error, 0);
  // Once guests are let in again the same login can change the password, so the refusal didn't end
  // it.
  LetGuestsIn(*file);
  EXPECT_EQ(ChangePassword(*ann.file, u"Ann", u"tulip"), 0);
}

// Others would wait for the lock of an edit that waits for its guest's turn itself.
TEST_F(GuestRightsTest, NobodyLocksAnythingBeforeHisTurn) {
  Guest ann(path, u"Ann", u"rose");
  ASSERT_EQ(ann.error, 0);
  HBKey<15> lists(KUserAccounts);
  lists.Append(KIndex);
  RefCountedObjPtr<NetGuestFile> const guest =
      DBSession::GetNetHostSession(false)->GetIndex().GetGuests(file->GetSerialNumber()).front();
  // A lock of the host's own on the lists of the accounts, which the upload below needs too. An
  // upload that asked for its lock before its turn would meet this one and report a conflict.
  DBLock others(DBLockUser(*file, 8), DBLock::MakePath(*file, lists), kDBLockW);
  ASSERT_EQ(others.Lock(0), 0);
  // Declared outside the block on purpose. The destructor of a future from `std::async` waits for
  // its task, and the task waits for the turn; inside the block the future would be destroyed
  // before `turn`, and the two would wait for each other for ever.
  std::future<Error> upload;
  {
    // Holds the guest's turn at the host, so that his request can't begin until the end of the
    // block.
    NetGuestFile::Turn const turn(*guest);
    upload = std::async(std::launch::async, [&] {
      HBTempPosition sent;
      sent.Put(KName, unistring(u"x"));
      return RCUploadWithLock(*ann.file).Call(sent, KNull, lists);
    });
    // Still waiting after 100 milliseconds means that the upload is held up by the turn. With a
    // lock conflict it would have returned already.
    EXPECT_EQ(upload.wait_for(std::chrono::milliseconds(100)), std::future_status::timeout);
    // The lock is given up before the turn is, which happens at the closing brace. When the upload
    // finally starts, nothing is in its way.
    EXPECT_EQ(others.Unlock(0), 0);
  }
  // Only the conflict is excluded. Whether the host accepts the odd edit itself is no matter of
  // this test.
  EXPECT_NE(upload.get(), kErrorLockConflict);
}

// What else they change with it isn't lost.
TEST_F(GuestRightsTest, ManagersChangeTheirOwnAccountsAsAWhole) {
  DBPrivileges set(*file, KUnknown);
  ASSERT_EQ(set.Duplicate(DBPrivileges(*file, DBPrivileges::KDataEntry())), 0);
  ASSERT_EQ(set.SetName(u"Managers"), 0);
  // Adds one option to those of the duplicated set instead of replacing them, so that the office
  // keeps what data entry accounts may do.
  set.SetFileOptions(set.GetFileOptions() | DBPrivileges::kManageAccounts);
  ASSERT_EQ(set.Commit(), 0);
  AddGuest(u"Office", u"ink", HBSerialKey<7>(set.GetKey()));
  Guest office(path, u"Office", u"ink");
  ASSERT_EQ(office.error, 0);
  DBUserAccount account(*office.file, u"Office");
  ASSERT_EQ(account.Open(), 0);
  // Name and password go in one commit. Ann, who may not manage accounts, gets 207 for more than a
  // password; a manager must have both stored. Bureau with pen comes in, and Office with pen is
  // answered with 212.
  ASSERT_EQ(account.SetName(u"Bureau"), 0);
  ASSERT_EQ(account.SetPassword(u"pen", true), 0);
  ASSERT_EQ(account.Commit(), 0);
  EXPECT_EQ(Guest(path, u"Bureau", u"pen").error, 0);
  EXPECT_EQ(Guest(path, u"Office", u"pen").error, 212);
}

// Their host tells nobody the one of the original.
TEST_F(GuestRightsTest, CopiesOfAccountsNeedPasswords) {
  AddGuest(u"Boss", u"oak", DBPrivileges::KFullAccess());
  Guest boss(path, u"Boss", u"oak");
  ASSERT_EQ(boss.error, 0);
  // The copy is made in the boss's process, from an account whose password that process doesn't
  // have. So the copy begins without one.
  DBUserAccount copy(*boss.file, KUnknown);
  ASSERT_EQ(copy.Duplicate(DBUserAccount(*boss.file, u"Ann")), 0);
  ASSERT_EQ(copy.SetName(u"Eve"), 0);
  // A copy without a password can't be stored. The failed commit leaves `copy` as it is, and the
  // next lines give the same object a password and commit it again.
  EXPECT_EQ(copy.Commit(false), kErrorPasswordTooShort);
  ASSERT_EQ(copy.SetPassword(u"pear", false), 0);
  ASSERT_EQ(copy.Commit(), 0);
  EXPECT_EQ(Guest(path, u"Eve", u"pear").error, 0);
}

// The host counts their days. His clock is a year behind hers.
TEST_F(GuestRightsTest, PasswordsAreAsOldAsTheirHostSays) {
  DBPrivileges set(*file, KUnknown);
  ASSERT_EQ(set.Duplicate(DBPrivileges(*file, DBPrivileges::KDataEntry())), 0);
  ASSERT_EQ(set.SetName(u"Clerks"), 0);
  // Passwords of this set last for 90 days, which is what the shifted clock below has to exceed.
  set.SetPasswordExpiration(90);
  ASSERT_EQ(set.Commit(), 0);
  AddGuest(u"Tom", u"plum", HBSerialKey<7>(set.GetKey()));
  AddGuest(u"Eva", u"oak", DBPrivileges::KFullAccess());
  // Tom can log in with his first password, so the error at the end comes from the second one and
  // its date.
  EXPECT_EQ(Guest(path, u"Tom", u"plum").error, 0);
  Guest eva(path, u"Eva", u"oak");
  ASSERT_EQ(eva.error, 0);
  // Makes Eva's process believe that its host's clock is 366 days, or 31,622,400 seconds, behind
  // her own. The difference counts from the local time that is set with it, so both are set
  // together, before she touches Tom's account.
  RCConnection& host = *eva.file->GetMainFile()->GetConnection();
  host.SetLastLocalTimestamp(DateTime::Now().GetSecondsSinceEpoch());
  host.SetLastTimestampDelta(FixPt(-366 * 86400));
  DBUserAccount tom(*eva.file, u"Tom");
  ASSERT_EQ(tom.Open(), 0);
  ASSERT_EQ(tom.SetPassword(u"fig", false), 0);
  ASSERT_EQ(tom.Commit(), 0);
  // The new password was dated by the host's time as Eva's process knows it, so it is 366 days old
  // at once, more than the 90 that are allowed. Dated by her own clock it would be new, and Tom
  // would come in.
  EXPECT_EQ(Guest(path, u"Tom", u"fig").error, kErrorPasswordExpired);
}

// Others would be refused as long as she has them.
TEST_F(GuestRightsTest, WhoMayOnlyCreateRecordsLocksNoOthers) {
  AddWhoOnlyCreates(u"Fay", u"plum");
  Guest fay(path, u"Fay", u"plum");
  ASSERT_EQ(fay.error, 0);
  // The path of the first order: the table, its records, the key of the row. Fay didn't create
  // this one.
  HBKey<30> first;
  first.Concat(orders, KItems, HBSerialKey<9>(1));
  DBLockUser const user(*fay.file, 7);
  // She gets neither kind of lock on a record that isn't hers. Creating and finishing her own
  // order must work all the same, so the refusal may not cover the records that she adds.
  for (DBLockType const type : {kDBLockW, kDBLockX})
    EXPECT_EQ(DBLockMgr::Get().Lock(type, user, DBLock::MakePath(*fay.file, first), 0, nullptr),
              kErrorNoRecordAccess);
  ExpectToFinishOwnOrder(*fay.file);
}

// A rule that reads variables of the guest's process is for the commit, to which he sends them.
TEST_F(GuestRightsTest, WhoMayChangeSomeRecordsLocksFewOthers) {
  // Each record is locked this many times, and only the last answer is compared. The test
  // therefore allows the first locks on a record to be granted, as long as the host has begun to
  // refuse them by the thirtieth.
  constexpr int kMost = 30;
  struct {
    char16_t const* rule;
    // What the last lock on the second record, that of Ben, has to return. With the fixed rule the
    // host can see that Ann's customer name isn't there, and refuses. With the variable it leaves
    // the decision to the commit, so the lock is granted.
    int lastLockOfBen;
  } const cases[] = {{u"Customer = \"Ann\"", kErrorNoRecordAccess}, {u"Customer = $$who", 0}};
  for (auto const& c : cases) {
    unistring const name(c.rule);
    SCOPED_TRACE(name.ToUTF8());
    DBPrivileges set(*file, KUnknown);
    LimitRecords(set, orders, {DBAccess::kView, DBAccess::kCreate}, DBAccess::kEdit, c.rule);
    ASSERT_EQ(set.SetName(name), 0);
    ASSERT_EQ(set.Commit(), 0);
    AddGuest(name, u"plum", set.GetKey());
    Guest guest(path, name, u"plum");
    ASSERT_EQ(guest.error, 0);
    // The second order belongs to Ben, the first to Ann. Ann's fulfils the fixed rule and is no
    // matter for the other before the commit, so its locks are granted in both cases.
    for (auto const& [row, expected] : {std::pair(2, c.lastLockOfBen), {1, 0}}) {
      HBKey<30> record;
      record.Concat(orders, KItems, HBSerialKey<9>(static_cast<std::uint64_t>(row)));
      DBLockUser const user(*guest.file, 7);
      DBError last;
      for (int i = 0; i < kMost; ++i) {
        last = DBLockMgr::Get().Lock(kDBLockW, user, DBLock::MakePath(*guest.file, record), 0, nullptr);
        // Drops the lock just taken, so that the next attempt is judged by the rights and doesn't
        // meet the one before.
        DBLockMgr::Get().KillAllLocks(*guest.file);
      }
      EXPECT_EQ(last, expected);
    }
    ExpectToFinishOwnOrder(*guest.file);  // whatever the rule says of it
  }
}

// Wherever the one who takes them and the one who has them are.
TEST_F(GuestRightsTest, RightsEndAtOnceForEverybody) {
  AddGuest(u"Eva", u"oak", DBPrivileges::KFullAccess());
  AddGuest(u"Tom", u"plum", DBPrivileges::KFullAccess());
  Guest eva(path, u"Eva", u"oak");
  // Tom comes by the local path and Eva by the network. What she changes at a distance has to
  // reach a login that doesn't go through her connection.
  Guest tom(engine.GetPath(), u"Tom", u"plum");
  ASSERT_EQ(eva.error, 0);
  ASSERT_EQ(tom.error, 0);
  EXPECT_TRUE(tom.file->HasGlobalAccess());
  // First takes Tom's rights, then gives them back. Nothing calls `ProcessNotifications` for Tom's
  // session in between, so the change has to count from Eva's commit on.
  for (HBSerialKey<7> const& set : {DBPrivileges::KReadOnly(), DBPrivileges::KFullAccess()}) {
    DBUserAccount account(*eva.file, u"Tom");
    ASSERT_EQ(account.Open(), 0);
    account.SetPrivilegesKey(set);
    ASSERT_EQ(account.Commit(), 0);
    bool const hasAll = set == DBPrivileges::KFullAccess();
    EXPECT_EQ(tom.file->HasGlobalAccess(), hasAll);
    DBTransaction transaction;
    DBRecordCursor order(*tom.file, orders, HBSerialKey<9>(1));
    // Asks by an actual edit as well as by the flag. With read-only rights it returns 200. The
    // transaction is never committed, so the order keeps its quantity in both rounds.
    EXPECT_EQ(Put(order, transaction, u"Quantity", u"4"), hasAll ? 0 : 200);
  }
  // Without an account there are no rights left, though Tom's file user is still open.
  ASSERT_EQ(DBUserAccount(*eva.file, u"Tom").Delete(), 0);
  EXPECT_FALSE(tom.file->HasGlobalAccess());
}

// A clerk has her boss approve something, and he tries her password.
TEST_F(GuestRightsTest, WhoChecksAnothersPasswordStaysHimself) {
  AddGuest(u"Boss", u"oak", DBPrivileges::KFullAccess());
  AddGuest(u"Clerk", u"ink", DBPrivileges::KReadOnly());
  struct {
    unistring who, password, other, othersPassword;
  } const cases[] = {{u"Boss", u"oak", u"Clerk", u"ink"}, {u"Clerk", u"ink", u"Boss", u"oak"}};
  for (auto const& [who, password, other, othersPassword] : cases) {
    SCOPED_TRACE(who.ToUTF8());
    Guest guest(path, who, password);
    ASSERT_EQ(guest.error, 0);
    DBAuthenticationInfo right(other, othersPassword);
    // Takes the name of the other with the password of the one who asks. For the boss that is
    // Clerk with oak: a password that exists, but not for this account, so it has to be answered
    // with 212.
    DBAuthenticationInfo wrong(other, password);
    HBKey<15> account(KNull);
    EXPECT_EQ(guest.file->GetUserAccountCatalog().LoginValid(wrong, account), 212);
    EXPECT_EQ(guest.file->GetUserAccountCatalog().LoginValid(right, account), 0);
    // The check also hands out the key of the account that it found, which has to be the other's
    // and not that of the one who asked.
    EXPECT_EQ(account, DBUserAccount(*file, other).GetKey());
    RefCountedObjPtr<NetGuestFile> const atHost =
        DBSession::GetNetHostSession(false)->GetIndex().GetGuests(file->GetSerialNumber()).front();
    // The login at the host must still be the one that came. The guest of the round before is gone
    // by now, so the front of the list is the present one.
    EXPECT_EQ(atHost->GetFileUser().GetUserNameW(), who);
  }
}

// He is just getting an index that somebody hides from him.
TEST_F(GuestRightsTest, NobodyLosesHisHostWithHisRights) {
  // Makes an index that takes a while to send. The words w0 to w99999 have 488,890 digits, and
  // with a letter and a blank each the text comes to 688,890 bytes; indexed by word, each of them
  // gets an entry of its own.
  std::string words;
  for (int i = 0; i < 100'000; ++i) words += "w" + std::to_string(i) + " ";
  AddOrder(unistring::FromASCII(words), u"1", u"1");
  DBField customer = FieldOf(DBRecordCursor(*file, orders), u"Customer");
  ASSERT_EQ(customer.BuildIndexIfMissing(DBIndexTree::GetOption(DBIndexTree::kByWord)), 0);
  HBSerialKey<5> const field(customer.GetKey());
  DBPrivileges set(*file, KUnknown);
  // The readers see all records and all fields at first. Only the customer field is taken from
  // them later, while its index is on the way.
  DBAccess access;
  access.SetRowAccessLevel(DBAccess::kView, DBAccess::kAllRows);
  access.SetDefaultFieldAccess(DBAccessLevel::kReadOnly);
  ASSERT_EQ(set.Create(), 0);
  ASSERT_EQ(set.SetName(u"Readers"), 0);
  set.SetTableAccess(orders, access);
  ASSERT_EQ(set.Commit(), 0);
  AddGuest(u"Fay", u"plum", set.GetKey());

  // Stands between Fay and the host and counts the bytes that pass. `path` is then rebuilt to lead
  // to its port, so that her connection goes through it.
  BadNetwork way(address.GetPort());
  RCNetAddress around(u"127.0.0.1");
  around.SetPort(static_cast<std::uint16_t>(way.GetPort()));
  MakePathFromNetAddress(path, around, u"Shop");
  Guest fay(path, u"Fay", u"plum");
  ASSERT_EQ(fay.error, 0);
  EXPECT_EQ(Get(DBRecordCursor(*fay.file, orders, HBSerialKey<9>(1)), u"Customer"), "Ann");
  // Hides the customer field from Fay's set. It runs when the given number of bytes has passed,
  // and so in the middle of the answer that carries the index.
  way.then = [&] {
    EXPECT_EQ(set.Open(), 0);
    set.SetFieldAccess(orders, field, DBAccessLevel::kNone);
    EXPECT_EQ(set.Commit(), 0);
  };
  // Counts from what has passed so far. The login and the first reading have used up some bytes
  // already, and a fixed number would come too early.
  way.thenAt = way.bytes + 500'000;  // of more than a million
  HBKey<30> index;
  index.Concat(orders, KIndex, field);
  // Asking whether the node exists makes her process fetch the index. The answer doesn't matter,
  // since the rights change while it is being fetched.
  static_cast<void>(HBPosition(fay.file->GetMainFile(), KNull).NodeExists(index));
  // Takes in the news of the changed rights before the records are read again.
  fay.file->GetHost()->TakeNews();
  DBRecordCursor const order(*fay.file, orders, HBSerialKey<9>(1));
  // The quantity still arrives, so the connection has survived. The customer, who could be read
  // before, now gives the error 202.
  EXPECT_EQ(Get(order, u"Quantity"), "3");
  EXPECT_EQ(Get(order, u"Customer"), "#202");
}

// While guests edit the definitions of a table, its numbers go on: of all that have it open, and also of the fields that change.
TEST_F(GuestRightsTest, EditsOfFieldsTakeNoSerialNumbersBack) {
  AddGuest(u"Eve", u"pear", DBPrivileges::KFullAccess());
  AddGuest(u"Tom", u"plum", DBPrivileges::KFullAccess());
  Guest eve(path, u"Eve", u"pear");
  Guest tom(path, u"Tom", u"plum");
  ASSERT_EQ(eve.error, 0);
  ASSERT_EQ(tom.error, 0);
  std::string numbers;
  // Adds one order each for Eve, the host and Tom, in this sequence, and notes the numbers. They
  // are read right after `Create` and before the commit, so they are what each login was given for
  // the new record.
  auto const addOrders = [&] {
    for (DBFileUser* const user : {eve.file.get(), file.get(), tom.file.get()}) {
      DBTransaction transaction;
      DBRecordCursor order(*user, orders);
      ASSERT_EQ(order.Create(transaction), 0);
      numbers += Get(order, u"Number") + " ";
      ASSERT_EQ(transaction.Commit(), 0);
    }
  };
  // Changes a field of that name, or makes one if there is none. The field is committed into the
  // open schema first, and the commit of the schema then brings it to the host; without the second
  // step nothing would be stored.
  auto const edit = [&](DBFileUser& user, char16_t const* name, std::function<void(DBField&)> const& change) {
    DBSchema schema(user);
    ASSERT_EQ(schema.Open(), 0);
    DBFieldCatalog& fields = schema.GetFieldCatalog(orders);
    ASSERT_EQ(fields.Open(), 0);
    HBSerialKey<7> key;
    bool const exists = fields.GetKeyByName(name, key, true);
    DBField field(fields, exists ? key : HBSerialKey<7>(KUnknown));
    ASSERT_EQ(exists ? field.Open() : field.Create(), 0);
    change(field);
    ASSERT_EQ(field.Commit(), 0);
    ASSERT_EQ(schema.Commit(), 0);
  };
  auto const make = [](DBField& field) {
    ASSERT_EQ(field.SetName(u"Note"), 0);
    field.SetFieldType(DBField::kDataField);
    field.SetDataType(kDataText);
  };
  addOrders();
  edit(*eve.file, u"Note", make);
  addOrders();
  // Edits the very field that counts. Its definition holds the next number as well, and Tom's copy
  // of it must not put an earlier one back when he stores a new message.
  edit(*tom.file, u"Number", [](DBField& field) { field.SetValidationMessage(u"Taken"); });
  addOrders();
  // The one edit that sets the next number on purpose, and so the only one after which the numbers
  // go back.
  edit(*eve.file, u"Number", [](DBField& field) { field.SetNextSerialValue(u"7"); });
  addOrders();
  // The shop begins with two orders, so the first number is 3. Three rounds of three give 3 to 11,
  // across Eve's new field and Tom's message. Then Eve sets 7, and the last round gives 7, 8 and
  // 9.
  EXPECT_EQ(numbers, "3 4 5 6 7 8 9 10 11 7 8 9 ");
}

// Scripts do, once they have imported records that have some. Here and at a host it takes the right to enter them.
TEST_F(GuestRightsTest, WhoeverEntersSerialNumbersSetsTheNextOne) {
  HBSerialKey<5> const number(FieldOf(DBRecordCursor(*file, orders), u"Number").GetKey());
  DBPrivileges set(*file, KUnknown);
  AllowRecords(set, orders, {DBAccess::kView});
  ASSERT_EQ(set.Commit(), 0);
  AddGuest(u"Cleo", u"pear", set.GetKey());
  Guest here(engine.GetPath(), u"Cleo", u"pear");
  Guest there(path, u"Cleo", u"pear");
  ASSERT_EQ(here.error, 0);
  ASSERT_EQ(there.error, 0);
  // Goes up before each use, so that the four cases with two logins ask for 1 to 8. As no value is
  // asked for twice, one that is found in the file can't be left from an earlier round.
  char16_t next = u'0';
  // Both creating and editing records suffice, if the field may be written. A right only to delete
  // is answered with 9, and a field that may only be read with 201.
  for (auto const& [right, level, error] : {std::tuple(DBAccess::kCreate, DBAccessLevel::kReadWrite, 0),
                                            {DBAccess::kEdit, DBAccessLevel::kReadWrite, 0},
                                            {DBAccess::kDelete, DBAccessLevel::kReadWrite, 9},
                                            {DBAccess::kEdit, DBAccessLevel::kReadOnly, 201}}) {
    // Begins anew for each case. Otherwise the rights of the earlier cases would add up, and those
    // that are to be refused would pass.
    DBAccess access;
    for (DBAccess::Selector const each : {DBAccess::kView, right})
      access.SetRowAccessLevel(each, DBAccess::kAllRows);
    access.SetDefaultFieldAccess(level);
    ASSERT_EQ(set.Open(), 0);
    set.SetTableAccess(orders, access);
    ASSERT_EQ(set.Commit(), 0);
    for (Guest* const cleo : {&here, &there}) {
      SCOPED_TRACE(testing::Message() << right << " " << error << " " << cleo->file->IsRemote());
      // Lets the login take in the set that was just committed. Without it the request would be
      // judged by the rights of the case before.
      cleo->session.ProcessNotifications();
      unistring wanted(1, ++next);
      EXPECT_EQ(DBField(*cleo->file, orders, number).SetNextSerialValue(wanted), error);
      // The host's field has the wanted number exactly when no error was reported, so a refusal
      // may not change anything on the way.
      EXPECT_EQ(DBField(*file, orders, number).GetNextSerialValue() == wanted, error == 0);
    }
    unistring forged(u"1");
    // The same request without the checks of `DBField`. The host answers both refusals with 9,
    // also that for which `DBField` says 201.
    EXPECT_EQ(RCSerialize::NextSerialValue(*there.file, orders, number, forged, 0, RCSerialize::kStore),
              error == 0 ? 0 : 9);
  }
}

// Accounts and value lists change as far as the rights of a login go, also without full access.
TEST_F(GuestRightsTest, GuestsEditWhatTheyMay) {
  DBPrivileges set(*file, KUnknown);
  ASSERT_EQ(set.Create(), 0);
  ASSERT_EQ(set.SetName(u"Managers"), 0);
  // Gives Max two single options and nothing like full access. What he does below has to pass by
  // these and by the default for value lists.
  set.SetFileOptions(DBPrivileges::kManageAccounts | DBPrivileges::kCreateValueLists);
  DBValueListCatalog::SetDefaultPrivileges(set, DBAccessLevel::kReadWrite);
  ASSERT_EQ(set.Commit(), 0);
  AddGuest(u"Max", u"pear", set.GetKey());
  Guest max(path, u"Max", u"pear");
  ASSERT_EQ(max.error, 0);

  for (char16_t const* const name : {u"Zoe", u"Yan"})
    AddAccount(*max.file, name, u"lily", DBPrivileges::KDataEntry());
  {
    Guest zoe(path, u"Zoe", u"lily");
    ASSERT_EQ(zoe.error, 0);
    // Zoe was made by Max, a guest, and still gets the same orders as the host sees. Her own data
    // entry set lets her create no value lists, whoever made her account.
    EXPECT_EQ(GetOrders(*zoe.file), GetOrders(*file));
    DBValueList refused(*zoe.file, KUnknown);
    EXPECT_NE(refused.Create(), 0);
  }
  DBUserAccount yan(*max.file, u"Yan");
  ASSERT_EQ(yan.Open(), 0);
  ASSERT_EQ(yan.SetPassword(u"tulip", false), 0);
  ASSERT_EQ(yan.Commit(), 0);
  EXPECT_EQ(Guest(path, u"Yan", u"tulip").error, 0);
  EXPECT_EQ(DBUserAccount(*max.file, u"Zoe").Delete(), 0);
  EXPECT_EQ(Guest(path, u"Zoe", u"lily").error, 212);

  DBValueList colours(*max.file, KUnknown);
  ASSERT_EQ(colours.Create(), 0);
  ASSERT_EQ(colours.SetName(u"Colours"), 0);
  colours.SetCustomListData(Text(unistring(u"red")));
  ASSERT_EQ(colours.Commit(), 0);
  // Opens the new list again, so that a change of a stored list is tested as well as its creation.
  // The host has to have blue at the end and not red.
  ASSERT_EQ(colours.Open(), 0);
  colours.SetCustomListData(Text(unistring(u"blue")));
  ASSERT_EQ(colours.Commit(), 0);
  // Brings the host's file user up to date with the definitions, so that it finds the list that
  // was made by a guest.
  file->FollowSchema();
  HBKey<7> const key = file->GetValueListCatalog().GetKeyByName(u"Colours");
  Text values;
  EXPECT_TRUE(DBValueList(*file, key).GetCustomListData(values));
  EXPECT_EQ(values.AsUnistring(), u"blue");

  // Of one that he only sees he may change the typed values, and nothing else.
  ASSERT_EQ(set.Open(), 0);
  // Names this one list as read-only, against the default of the set, which stays at reading and
  // writing.
  DBValueListCatalog::SetPrivileges(set, key, DBAccessLevel::kReadOnly);
  ASSERT_EQ(set.Commit(), 0);
  max.session.ProcessNotifications();
  // Opens the list for its typed values only, which is what read-only access to a list still
  // allows.
  ASSERT_EQ(colours.OpenCustomListEdit(), 0);
  colours.SetCustomListData(Text(unistring(u"green")));
  EXPECT_EQ(colours.Commit(), 0);
  file->FollowSchema();
  EXPECT_TRUE(DBValueList(*file, key).GetCustomListData(values));
  EXPECT_EQ(values.AsUnistring(), u"green");
  // The list as it is stored, with another name. As nothing else differs, the refusal with 9 is
  // for the name, which doesn't belong to the typed values.
  HBTempPosition renamed;
  HBKey<30> list;
  list.Concat(KValueLists, KItems, key);
  renamed.CopyFrom(HBPosition(file->GetMainFile(), KNull), list, 0, nullptr);
  HBPosition(renamed, list).Put(KName, unistring(u"Mine"));
  EXPECT_EQ(RCUploadWithLock(*max.file).Call(renamed, list, list), 9);

  // A forged edit that would give him everything.
  HBTempPosition forged;
  HBKey<30> place;
  place.Concat(file->GetUserAccountCatalog().GetCatalogKeyPath(), KItems, max.file->GetUserAccountKey());
  forged.CopyFrom(HBPosition(file->GetMainFile(), KNull), place, 0, nullptr);
  HBKey<30> privileges(place);
  privileges.Append(HBKey<2>(0x0B));  // of the account
  // Changes his own account, so that it would refer to the set with full access. He may manage
  // accounts, but not give more than he has, and gets 207.
  forged.Put(privileges, DBPrivileges::KFullAccess());
  EXPECT_EQ(RCUploadWithLock(*max.file).Call(forged, place, place), 207);
  // Logs in anew, so that the answer comes from the account as the host has stored it.
  EXPECT_FALSE(Guest(path, u"Max", u"pear").file->HasGlobalAccess());
}

// They may open the whole catalog, and their host stores all that they have changed there, or nothing.
TEST_F(GuestRightsTest, GuestsEditWholeCatalogs) {
  DBPrivileges set(*file, KUnknown);
  ASSERT_EQ(set.Create(), 0);
  ASSERT_EQ(set.SetName(u"Managers"), 0);
  set.SetFileOptions(DBPrivileges::kManageAccounts | DBPrivileges::kManageExtendedPrivileges |
                     DBPrivileges::kCreateValueLists);
  DBValueListCatalog::SetDefaultPrivileges(set, DBAccessLevel::kReadWrite);
  ASSERT_EQ(set.Commit(), 0);
  AddGuest(u"Tom", u"fig", DBPrivileges::KDataEntry());
  AddGuest(u"Max", u"pear", set.GetKey());
  Guest max(path, u"Max", u"pear");
  ASSERT_EQ(max.error, 0);

  DBUserAccountCatalog& accounts = max.file->GetUserAccountCatalog();
  // Locks all accounts at once. In the next line the host itself can't open a single one, and this
  // goes on until the catalog is committed or aborted.
  ASSERT_EQ(accounts.Open(), 0);
  EXPECT_EQ(DBUserAccount(*file, u"Ann").Open(), kErrorLockConflict);
  // The changes depend on each other: Tom has to go before Ann can have his name, and only then
  // can there be a new Ann. The host gets them all in one edit and must end up with the same
  // accounts.
  DBUserAccount tom(accounts, u"Tom");
  ASSERT_EQ(tom.Delete(), 0);
  DBUserAccount ann(accounts, u"Ann");
  ASSERT_EQ(ann.Open(), 0);
  ASSERT_EQ(ann.SetName(u"Tom"), 0);
  ASSERT_EQ(ann.Commit(), 0);
  for (char16_t const* const name : {u"Ann", u"Zoe"}) {
    DBUserAccount account(accounts, KUnknown);
    ASSERT_EQ(account.Create(), 0);
    ASSERT_EQ(account.SetName(name), 0);
    account.SetPrivilegesKey(DBPrivileges::KReadOnly());
    ASSERT_EQ(account.SetPassword(u"lily", false), 0);
    ASSERT_EQ(account.Commit(), 0);
  }
  accounts.SetDocumentDefaultUserName(u"Zoe");
  accounts.SetDocumentDefaultPassword(u"lily");
  DBCatalog::DBMemberIterator all(accounts, DBCatalog::kByCustomOrder);
  // Moves the last account up by two places, so that the order differs from the one in which the
  // accounts were made. The keys are noted before the commit and compared with those at the host
  // after it.
  accounts.ShiftItemPosition(all.GetNumberAccessible(), -2);
  std::vector<HBSerialKey<7>> const order = static_cast<M_DBCustomList&>(accounts).GetKeys();
  // The accounts were committed one by one, but only into the open catalog. Until that is
  // committed itself, the host knows no Zoe.
  EXPECT_EQ(Guest(path, u"Zoe", u"lily").error, 212);
  ASSERT_EQ(accounts.Commit(), 0);
  // This Tom is the former Ann, who was renamed and keeps rose. The new Ann and Zoe have lily, so
  // each name now leads to the account that was meant.
  EXPECT_EQ(Guest(path, u"Tom", u"rose").error, 0);
  EXPECT_EQ(Guest(path, u"Ann", u"lily").error, 0);
  EXPECT_EQ(Guest(path, u"Zoe", u"lily").error, 0);
  file->FollowSchema();
  DBUserAccountCatalog& stored = file->GetUserAccountCatalog();
  EXPECT_EQ(static_cast<M_DBCustomList&>(stored).GetKeys(), order);
  EXPECT_EQ(stored.GetDocumentDefaultUserName(), u"Zoe");
  EXPECT_EQ(stored.GetDocumentDefaultPassword(), u"lily");
  EXPECT_FALSE(stored.HasBeenTampered());
  AddAccount(*max.file, u"Eva", u"plum", DBPrivileges::KReadOnly());  // by itself again
  EXPECT_EQ(Guest(path, u"Eva", u"plum").error, 0);

  // A forged edit of two, of which the second would give somebody everything.
  ASSERT_EQ(accounts.Open(), 0);
  HBTempPosition root;
  // Collects both uploads in one program, so that they reach the host as a single request and not
  // as two.
  DBProgramPosition program;
  program.SetRootPosition(root, KIndex);
  for (char16_t const* const name : {u"Ann", u"Zoe"}) {
    HBKey<30> place;
    place.Concat(accounts.GetCatalogKeyPath(), KItems, accounts.GetKeyByName(name));
    HBTempPosition forged;
    forged.CopyFrom(HBPosition(file->GetMainFile(), KNull), place, 0, nullptr);
    HBPosition account(forged, place);
    // A harmless change by itself, which Max might well make. It is there to show below whether
    // the first upload was stored although the second was refused.
    account.Put(KDescription, unistring(u"Friend"));
    if (name == unistring(u"Zoe")) account.Put(HBKey<2>(0x0B), DBPrivileges::KFullAccess());
    AddUpload(program, max.file->GetHost()->GetFileId(), forged, place);
  }
  EXPECT_EQ(DBRemoteQueryProgram(*max.file).Call(program.GetRoot()), 207);
  // Ann's description is still empty, so the host stored neither of the two.
  EXPECT_EQ(DBUserAccount(*file, u"Ann").GetDescription(), u"");
  EXPECT_EQ(DBUserAccount(*file, u"Ann").Open(), kErrorLockConflict) << "he still has it open";
  accounts.Abort();
  // Their host tells nobody the password that everybody comes in by.
  ASSERT_EQ(accounts.Open(), 0);
  // Changes only the flags. His copy lacks the stored password of the document, so the host has to
  // keep its own: after the commit it must still be lily, and not be lost with a catalog that came
  // without it.
  accounts.SetDocumentFlags(DBUserAccountCatalog::kSignInOnly);
  ASSERT_EQ(accounts.Commit(), 0);
  file->FollowSchema();
  EXPECT_EQ(stored.GetDocumentFlags(), DBUserAccountCatalog::kSignInOnly);
  EXPECT_EQ(stored.GetDocumentDefaultPassword(), u"lily");

  DBValueListCatalog& lists = max.file->GetValueListCatalog();
  ASSERT_EQ(lists.Open(), 0);
  for (char16_t const* const name : {u"Colours", u"Sizes"}) {
    DBValueList list(lists, KUnknown);
    ASSERT_EQ(list.Create(), 0);
    ASSERT_EQ(list.SetName(name), 0);
    ASSERT_EQ(list.Commit(), 0);
  }
  ASSERT_EQ(lists.Commit(), 0);
  // Who only changes lists that there are does so one by one, and keeps nobody from the others.
  ASSERT_EQ(set.Open(), 0);
  // Leaves him without the option to create value lists, while his access to those that exist
  // stays. So the catalog as a whole is refused with 9, and the single list still opens.
  set.SetFileOptions(DBPrivileges::kManageExtendedPrivileges);
  ASSERT_EQ(set.Commit(), 0);
  max.session.ProcessNotifications();
  EXPECT_EQ(lists.Open(), 9);
  DBValueList sizes(lists, lists.GetKeyByName(u"Sizes"));
  EXPECT_EQ(sizes.Open(), 0);

  DBPrivilegeExtensionsCatalog& extensions = max.file->GetPrivilegeExtensionsCatalog();
  ASSERT_EQ(extensions.Open(), 0);
  DBPrivilegeExtensions xml(extensions, extensions.GetKeyByName(u"qnxml"));
  ASSERT_EQ(xml.Open(), 0);
  xml.AddPrivilegeSet(set.GetKey());
  ASSERT_EQ(xml.Commit(), 0);
  ASSERT_EQ(extensions.Commit(), 0);
  file->FollowSchema();
  EXPECT_TRUE(file->GetValueListCatalog().GetKeyByName(u"Sizes").IsValidSerialKey());
  EXPECT_TRUE(DBPrivilegeExtensions(*file, DBPrivilegeExtensions::kXML).IsPrivilegeSetInList(set.GetKey()));
}

// As an application keeps them in its files.
class Scripts : public DBCatalog, public M_DBNameList {
public:
  // Adds nothing to a catalog member but the constructor, since a script needs no more here than a
  // name and a key.
  class Script : public DBCatalogMember {
  public:
    Script(DBCatalog& catalog, HBAbstractKey const& key) : DBCatalogMember(catalog, key) {}
  };
  // The name list gets this object as its catalog. `DBCatalog` is the first of the two bases and
  // is therefore constructed already when the second receives the reference.
  explicit Scripts(DBFileUser& fileUser)
      : DBCatalog(fileUser, KScriptDefs, KScriptDefs, kNeedMemberNameUnique),
        M_DBNameList(static_cast<DBCatalog&>(*this)) {}
  // Lets the code of the base class make members of the right type without knowing `Script`.
  std::unique_ptr<DBCatalogMember> MakeMember(HBAbstractKey const& key) override {
    return std::make_unique<Script>(*this, key);
  }
  // The unknown key stands for a script that doesn't exist yet. `Create` may already refuse it for
  // lack of rights; then nothing is named or committed, and the caller gets that error.
  DBError Add(unistring const& name) {
    Script script(*this, KUnknown);
    DBError const error = script.Create();
    return error == 0 ? Store(script, name) : error;
  }
  // Finds the script by its present name and stores the new one. If the script may not be opened,
  // the error comes back before anything has changed.
  DBError Rename(unistring const& name, unistring const& other) {
    Script script(*this, GetKeyByName(name));
    DBError const error = script.Open();
    return error == 0 ? Store(script, other) : error;
  }
  DBError Delete(unistring const& name) { return Script(*this, GetKeyByName(name)).Delete(); }

private:
  // Shared by adding and renaming. A name that can't be set makes the test fail, but the value
  // returned is that of the commit, so the callers can expect a refusal there.
  static DBError Store(Script& script, unistring const& name) {
    EXPECT_EQ(script.SetName(name), 0);
    return script.Commit();
  }
};

TEST_F(GuestRightsTest, WhoMayCreateScriptsDoesSoAsAGuest) {
  Scripts own(*file);
  ASSERT_EQ(own.Create(), 0);
  ASSERT_EQ(own.Commit(), 0);
  for (char16_t const* const name : {u"Report", u"Payroll"}) ASSERT_EQ(own.Add(name), 0);
  constexpr DBAccessLevel kAll = DBAccessLevel::kReadWrite, kView = DBAccessLevel::kReadOnly;
  DBPrivileges set(*file, KUnknown);
  AllowRecords(set, orders, {DBAccess::kView});
  set.SetFileOptions(DBPrivileges::kCreateScripts);
  set.SetDefaultApplicationAccess(KScriptDefs, {kAll, kAll, kAll, kAll});
  // An exception to the full rights of the line above: Payroll may be used but not changed. Dee's
  // attempts to rename and delete it below have to fail for this reason alone.
  set.SetApplicationAccess(KScriptDefs, own.GetKeyByName(u"Payroll"), {kView, kView, kView, kView});
  ASSERT_EQ(set.Commit(), 0);
  AddGuest(u"Dee", u"fir", set.GetKey());
  Guest dee(path, u"Dee", u"fir"), ann(path, u"Ann", u"rose");
  Scripts hers(*dee.file), anns(*ann.file);
  EXPECT_EQ(hers.Add(u"Clean up"), 0);
  EXPECT_EQ(hers.Rename(u"Report", u"Monthly report"), 0);
  EXPECT_NE(hers.Rename(u"Payroll", u"Mine"), 0);
  EXPECT_NE(hers.Delete(u"Payroll"), 0);
  // Ann has no such right, neither to add a script nor to delete the one that Dee has made.
  EXPECT_NE(anns.Add(u"Hers"), 0);
  EXPECT_NE(anns.Delete(u"Clean up"), 0);
  DBScriptNameCatalog const names(*file);
  for (char16_t const* const name : {u"Clean up", u"Monthly report", u"Payroll"})
    EXPECT_FALSE(names.GetKeyByName(name) == KUnknown) << unistring(name).ToUTF8();
  // Forged lists that hide what she may only run, or have her own script found by its name.
  HBKey<30> lists;
  lists.Concat(KScriptDefs, KIndex);
  HBTempPosition hiding;
  // Sends the lists as an empty node. If the host stored it, scripts that are still there could no
  // longer be found.
  hiding.Put(lists, nullptr, 0);
  EXPECT_EQ(RCUploadWithLock(*dee.file).Call(hiding, lists, lists), 9);
  HBTempPosition naming;
  naming.CopyFrom(HBPosition(file->GetMainFile(), KNull), lists, 0, nullptr);
  HBKey<30> found(lists);
  found.Append(KNameList);
  HBPosition entries(naming, found);
  HBSerialKey<7> const mine(hers.GetKeyByName(u"Clean up"));
  // Lets each name in the copied list point to Dee's own script, so that whoever looks for Payroll
  // would find hers. The keys of the entries stay as they are and only their values change, so the
  // walk goes on undisturbed to the end.
  for (HBKey<255> entry; entries.GetNext(entry) != HBPosition::kNoNode;) entries.Put(entry, mine);
  EXPECT_EQ(RCUploadWithLock(*dee.file).Call(naming, lists, lists), 9);
  EXPECT_EQ(hers.Delete(u"Clean up"), 0);
  // Of Report, Payroll and her own script two are left. Her deletion has taken the name out of the
  // host's list too, so the refused lists did no harm to it.
  EXPECT_EQ(Scripts(*file).GetMemberCount(), 2u);
  EXPECT_TRUE(names.GetKeyByName(u"Clean up") == KUnknown);
}

// There each change is in the file at once, and a guest has only a copy of it.
TEST_F(GuestRightsTest, GuestsHearOfScriptsThatAreChangedInPlace) {
  AddGuest(u"Max", u"oak", DBPrivileges::KFullAccess());
  Guest max(path, u"Max", u"oak");
  ASSERT_EQ(max.error, 0);
  Scripts own(*file), his(*max.file);
  ASSERT_EQ(own.Add(u"Report"), 0);
  max.session.ProcessNotifications();
  EXPECT_EQ(his.GetMemberCount(), 1u);
  // From here on both objects work directly on the file. The first script was still added in the
  // usual way, and the guest heard of it once he had taken in the notifications.
  own.SetAccessMode(DBCatalogCommon::kAccessDirect);
  his.SetAccessMode(DBCatalogCommon::kAccessDirect);
  ASSERT_EQ(own.Rename(u"Report", u"Monthly report"), 0);
  max.session.ProcessNotifications();
  EXPECT_FALSE(his.GetKeyByName(u"Monthly report") == KUnknown);
  // Also tries a change within the opened catalog, after the rename that was made without opening
  // it. The guest has to hear of both.
  ASSERT_EQ(own.Open(), 0);
  ASSERT_EQ(own.Add(u"Clean up"), 0);
  ASSERT_EQ(own.Commit(), 0);
  max.session.ProcessNotifications();
  EXPECT_FALSE(his.GetKeyByName(u"Clean up") == KUnknown);
  // Max has full access and is refused all the same: in this mode a change would go only to his
  // copy. Both the catalog and a single script say so by the same error.
  EXPECT_EQ(his.Open(), kErrorNotChangeable);
  EXPECT_EQ(his.Rename(u"Clean up", u"Mine"), kErrorNotChangeable);
}

// Whoever enters texts adds their fonts. Those that there are stay as they are, since texts name them by their numbers.
TEST_F(GuestRightsTest, GuestsEnterTextsInNewFonts) {
  DBData text;
  // Evaluating the formula for the host's file enters Known Sans in its list of fonts, as the
  // first one. The result itself isn't used.
  ASSERT_EQ(DBExpressionEnv(file.get()).Evaluate(Text(u"TextFont ( \"Ann\" ; \"Known Sans\" )"), text), 0);
  Guest ann(path, u"Ann", u"rose");
  ASSERT_EQ(ann.error, 0);
  // Three cases: a font that nobody has, one that both know, and one that the host got before Ann
  // heard of it. In the last her process may choose a number for it that has been taken at the
  // host.
  for (char16_t const* const font : {u"New Sans", u"Known Sans", u"Late Sans"}) {
    Text const styled(u"TextFont ( \"Cleo\" ; \"" + unistring(font) + u"\" )");
    if (font == std::u16string_view(u"Late Sans")) {  // he hasn't heard of it yet
      ASSERT_EQ(DBExpressionEnv(file.get()).Evaluate(styled, text), 0);
    }
    DBTransaction changes;
    DBRecordCursor order(*ann.file, orders, HBSerialKey<9>(1));
    DBField const customer = FieldOf(order, u"Customer");
    // Evaluated in her process, so the text names its font by a number from her list. What is
    // stored has to fit the host's list.
    ASSERT_EQ(DBExpressionEnv(ann.file.get()).Evaluate(styled, text), 0);
    ASSERT_EQ(order.PutData(changes, text, DBFieldSpec(orders, customer.GetKey()), customer), 0);
    ASSERT_EQ(changes.Commit(), 0);
    DBRecordCursor const stored(*file, orders, HBSerialKey<9>(1));
    DBExpressionEnv here(file.get(), orders);
    // Gives the formula the stored record, so that the host reads the customer with its own fonts.
    // The name of the font must come out as it was entered.
    here.SetCursors(&stored, nullptr);
    ASSERT_EQ(here.Evaluate(Text(u"GetAsCSS ( Customer )"), text), 0);
    EXPECT_NE(text.GetAsText().AsUnistring().find(font), unistring::npos)
        << text.GetAsText().AsUnistring().ToUTF8();
  }

  // A forged edit that would give others' texts another font.
  HBTempPosition forged;
  HBKey<30> place;
  place.Concat(KFontList, KItems, HBInt16Key(0));
  forged.CopyFrom(HBPosition(file->GetMainFile(), KNull), place, 0, nullptr);
  // Renames the first font, which is Known Sans. Texts refer to it by its place, so they would all
  // change their looks; the check at the end finds the old name still at number 0.
  HBPosition(forged, place).Put(KName, unistring(u"New Serif"));
  EXPECT_NE(RCUploadToHost(*ann.file).Call(forged, place, place, RCUploadToHost::kFile), 0);
  file->FollowSchema();
  EXPECT_EQ(file->GetFontCatalog().GetFontsByName(u"Known Sans"), std::vector<std::uint16_t>{0});
}

// A variable of his own process decides which records he may change, there and at the host.
TEST_F(GuestRightsTest, HostsKnowTheVariablesOfFormulas) {
  DBPrivileges set(*file, KUnknown);
  // Needs four variables of different kinds, so each has to reach the host with its type and with
  // the way in which it is to be read, or the rule fails there.
  LimitRecords(set, orders, {DBAccess::kView}, DBAccess::kEdit,
               u"Customer = $$Who and $$Day = Date ( 5 ; 17 ; 2024 ) and $$Rate * 2 = 3 and "
               u"GetAsDate ( $$Since ) = Date ( 2 ; 1 ; 2024 )");
  ASSERT_EQ(set.Commit(), 0);
  AddGuest(u"Cleo", u"pear", set.GetKey());
  Guest cleo(path, u"Cleo", u"pear");
  ASSERT_EQ(cleo.error, 0);
  DBData day;
  ASSERT_EQ(DBExpressionEnv(cleo.file.get()).Evaluate(Text(unistring(u"Date ( 5 ; 17 ; 2024 )")), day), 0);
  cleo.file->GetGlobalVars().SetVariableValue(u"$$Day", day, true);
  DBData rate;
  // With German formats the text 1,5 is one and a half, and twice that is the 3 of the rule. Read
  // with English formats it would be something else.
  ASSERT_EQ(rate.SetAsText(u"1,5", Locale::kGerman), 0);
  cleo.file->GetGlobalVars().SetVariableValue(u"$$Rate", rate, true);
  LocaleFormats formats = Locale(Locale::kEnglish)->GetFormats();
  // English formats, but with the day first. So 1/2/2024 is the first of February, which the rule
  // writes as month 2, day 1; with the month first it would be the second of January.
  formats.dateOrder = LocaleFormats::kDMY;
  static International const british(Locale::kEnglish, formats);
  DBData since;
  ASSERT_EQ(since.SetAsText(u"1/2/2024", Locale(british)), 0);
  cleo.file->GetGlobalVars().SetVariableValue(u"$$Since", since, true);
  // Comes back to Ann in the end. A host that kept the first or the second value would then decide
  // wrongly.
  for (char16_t const* const who : {u"Ann", u"Ben", u"Ann"}) {
    DBData value;
    static_cast<void>(value.SetAsText(unistring(who), Locale()));
    cleo.file->GetGlobalVars().SetVariableValue(u"$$Who", value, true);
    for (std::uint64_t row = 1; row <= 2; ++row) {
      DBTransaction transaction;
      DBRecordCursor order(*cleo.file, orders, HBSerialKey<9>(row));
      bool const isHis = Get(order, u"Customer") == unistring(who).ToUTF8();
      // His own process already refuses the order of somebody else with 200, and the commit then
      // has nothing to store. For the one that he may change, the host has to come to the same
      // result at the commit.
      EXPECT_EQ(Put(order, transaction, u"Quantity", u"4"), isHis ? 0 : 200);
      EXPECT_EQ(transaction.Commit(), 0);
    }
  }
}

// Texts of another file of his bring fonts along. One that this file doesn't know can't come into it while its host waits for them.
TEST_F(GuestRightsTest, HostsKnowVariablesWithFontsOfOtherFiles) {
  DBSchema schema(*file);
  ASSERT_EQ(schema.Open(), 0);
  DBFieldCatalog& fields = schema.GetFieldCatalog(orders);
  ASSERT_EQ(fields.Open(), 0);
  DBField price(fields, fields.GetKeyByName(u"Price"));
  ASSERT_EQ(price.Open(), 0);
  // The formula runs when the price is stored. It compares one variable with the customer and the
  // other by its font, so it fails if either is missing or its font has been confused.
  price.SetValidationOptions(DBField::kValidCalculation);
  Text const formula(
      u"$$New = Customer and GetAsCSS ( TextFontRemove ( $$Known ; \"Known Sans\" ) ) = GetAsCSS ( \"Ann\" "
      u")");
  ASSERT_EQ(price.SetCalculation(DBField::kValidationFormula, KUnknown, formula), 0);
  ASSERT_EQ(price.Commit(), 0);
  ASSERT_EQ(schema.Commit(), 0);
  DBData styled;
  Text const known(u"TextFont ( \"Ann\" ; \"Known Sans\" )");
  // In the shop Known Sans comes before Old Sans, while in the other file New Sans comes before
  // Known Sans. A number taken over as it is could thus mean a different font here.
  ASSERT_EQ(DBExpressionEnv(file.get()).Evaluate(known, styled), 0);
  ASSERT_EQ(DBExpressionEnv(file.get()).Evaluate(Text(u"TextFont ( \"Ann\" ; \"Old Sans\" )"), styled), 0);
  AddGuest(u"Cleo", u"pear", DBPrivileges::KFullAccess());
  Guest cleo(path, u"Cleo", u"pear");
  ASSERT_EQ(cleo.error, 0);
  std::shared_ptr<DBFileUser> letters;
  ASSERT_EQ(cleo.session.CreateFileUser(letters, engine.GetPath("Letters.jkd12")), 0);
  DBTransaction transaction;
  DBRecordCursor order(*cleo.file, orders, HBSerialKey<9>(1));
  // Succeeds before either variable is set, so the price isn't checked yet. That is done at the
  // commit, when they have their values.
  ASSERT_EQ(Put(order, transaction, u"Price", u"4"), 0);
  DBExpressionEnv other(letters.get());
  ASSERT_EQ(other.Evaluate(Text(u"TextFont ( \"Ann\" ; \"New Sans\" )"), styled), 0);
  cleo.file->GetGlobalVars().SetVariableValue(u"$$New", styled, true);
  ASSERT_EQ(other.Evaluate(known, styled), 0);
  cleo.file->GetGlobalVars().SetVariableValue(u"$$Known", styled, true);
  EXPECT_EQ(transaction.Commit(), 0);
}

// So does a global field of his own, unless only others may change it.
TEST_F(GuestRightsTest, HostsKnowTheGlobalFieldsOfFormulas) {
  // Two fields are entered and two are calculated from these. Wanted follows Who, and Shown
  // follows Whose, so a value may reach the rule directly or by a formula.
  AddFields({{u"Who", kDataText, DBField::kGlobal},
             {u"Whose", kDataText, DBField::kGlobal},
             {u"Shown", kDataText, DBField::kGlobal, 0, u"Whose & \"\""},
             {u"Wanted", kDataText, DBField::kGlobal, 0, u"Who & \"\""}});
  DBPrivileges set(*file, KUnknown);
  // As `and` binds more closely than `or`, any one of three things is enough: Who and Wanted
  // together, Whose, or Shown. Only Whose is made read-only, and with it Shown can't be changed by
  // her either.
  LimitRecords(set, orders, {DBAccess::kView}, DBAccess::kEdit,
               u"Customer = Who and Customer = Wanted or Customer = Whose or Customer = Shown");
  set.SetFieldAccess(orders, HBSerialKey<5>(FieldOf(DBRecordCursor(*file, orders), u"Whose").GetKey()),
                     DBAccessLevel::kReadOnly);
  ASSERT_EQ(set.Commit(), 0);
  AddGuest(u"Cleo", u"pear", set.GetKey());
  Guest cleo(path, u"Cleo", u"pear");
  ASSERT_EQ(cleo.error, 0);
  DBRecordCursor order(*cleo.file, orders, HBSerialKey<9>(1));
  unistring const customer = unistring::FromUTF8(Get(order, u"Customer"));
  DBTransaction transaction;
  ASSERT_EQ(Put(order, transaction, u"Who", customer), 0);
  EXPECT_EQ(Put(order, transaction, u"Quantity", u"4"), 0);
  EXPECT_EQ(transaction.Commit(), 0);
  ASSERT_EQ(Put(order, transaction, u"Who", u""), 0);
  {
    // Lets her process write the field that she may only read, for this block alone. The edit
    // after it is made with her ordinary rights again.
    DBSessionInfo::FullAccess const forged(*cleo.file);
    ASSERT_EQ(Put(order, transaction, u"Whose", customer), 0);
  }
  // Her own process now finds the customer in Whose and allows the edit. The host takes neither
  // that value nor what follows from it, and Who is empty by now, so the commit gets 200.
  EXPECT_EQ(Put(order, transaction, u"Quantity", u"5"), 0);
  EXPECT_EQ(transaction.Commit(), 200);
}

// Their host stores the new results before he builds the index that the same edit asks for.
TEST_F(GuestRightsTest, RecordsFollowEditsThatMakeFieldsUnique) {
  AddFields({{u"Code", kDataText, 0, 0, nullptr, 2}});
  AddGuest(u"Eve", u"pear", DBPrivileges::KFullAccess());
  Guest const eve(path, u"Eve", u"pear");
  ASSERT_EQ(eve.error, 0);
  DBSchema schema(*eve.file);
  DBFieldCatalog& fields = schema.GetFieldCatalog(orders);
  ASSERT_EQ(fields.Open(), 0);
  DBField total(fields, fields.GetKeyByName(u"Total"));
  ASSERT_EQ(total.Open(), 0);
  // The total was a product and becomes a sum, so the value in each stored record is out of date
  // as soon as the edit arrives.
  ASSERT_EQ(total.SetCalculation(DBField::kFieldFormula, KUnknown, Text(u"Quantity + Price")), 0);
  ASSERT_EQ(total.Commit(), 0);
  DBField code(fields, fields.GetKeyByName(u"Code"));
  ASSERT_EQ(code.Open(), 0);
  // Asks in the same edit for a field without duplicates. Both changes go to the host with the one
  // commit of the schema below.
  code.SetValidationOptions(DBField::kUnique);
  ASSERT_EQ(code.Commit(), 0);
  ASSERT_EQ(schema.Commit(), 0);
  // The new totals are 3 + 7 = 10 and 2 + 1.5 = 3.5, where the products were 21 and 3. Both
  // records have to be recalculated, and still hold their other values.
  EXPECT_EQ(GetOrders(*file), (Orders{"1 Ann 3 x 7 = 10", "2 Ben 2 x 1.5 = 3.5"}));
}

// What follows from them is stored for everybody.
TEST_F(GuestRightsTest, EditsOfFormulasReadTheGlobalFieldsOfTheFile) {
  // Rate and Gross are global, so each login can have its own. Weight and Postage belong to the
  // record and are the same for everybody, though Postage is calculated from a rate.
  AddFields({{u"Rate", kDataNumber, DBField::kGlobal},
             {u"Gross", kDataNumber, DBField::kGlobal, 0, u"Rate * 2"},
             {u"Weight", kDataNumber, 0, 0, u"Quantity * 2"},
             {u"Postage", kDataNumber, DBField::kEnterCalculation | DBField::kReplaceExisting, 0,
              u"Weight * Rate"}});
  auto const enterRate = [&](DBFileUser& user, char16_t const* rate) {
    DBTransaction transaction;
    DBRecordCursor order(user, orders, HBSerialKey<9>(1));
    ASSERT_EQ(Put(order, transaction, u"Rate", rate), 0);
    ASSERT_EQ(transaction.Commit(), 0);
  };
  auto const show = [&](DBFileUser& user) {
    DBRecordCursor const order(user, orders, HBSerialKey<9>(1));
    return Get(order, u"Rate") + " " + Get(order, u"Gross") + " " + Get(order, u"Postage");
  };
  AddGuest(u"Eve", u"pear", DBPrivileges::KFullAccess());
  Guest const eve(path, u"Eve", u"pear");
  ASSERT_EQ(eve.error, 0);
  enterRate(*eve.file, u"7");
  auto const edit = [&](char16_t const* gross, char16_t const* weight) {
    DBSchema schema(*eve.file);
    DBFieldCatalog& fields = schema.GetFieldCatalog(orders);
    ASSERT_EQ(fields.Open(), 0);
    for (auto const& [name, formula] : {std::pair{u"Gross", gross}, std::pair{u"Weight", weight}}) {
      DBField field(fields, fields.GetKeyByName(name));
      ASSERT_EQ(field.Open(), 0);
      ASSERT_EQ(field.SetCalculation(DBField::kFieldFormula, KUnknown, Text(unistring(formula))), 0);
      ASSERT_EQ(field.Commit(), 0);
    }
    ASSERT_EQ(schema.Commit(), 0);
  };
  enterRate(*file, u"5");
  // Makes the host's rate the one of the file. Later logins begin with it, as Ann shows below,
  // while Eve keeps the 7 that she has entered.
  ASSERT_EQ(file->GetTableProxy(orders).UploadGlobalRecord(), 0);
  edit(u"Rate * 3", u"Quantity * 3");
  // Three pieces give a weight of 9, and with the file's rate of 5 the postage is 45. Eve's own
  // rate would make it 63. Her global fields still follow her rate, 7 and 21, while Ann sees 5 and
  // 15.
  EXPECT_EQ(show(*eve.file), "7 21 45");
  EXPECT_EQ(show(*Guest(path, u"Ann", u"rose").file), "5 15 45");
  enterRate(*file, u"6");
  GuestIndex const& guests = DBSession::GetNetHostSession(false)->GetIndex();
  for (auto const& guest : guests.GetGuests(file->GetSerialNumber()))
    enterRate(guest->GetFileUser(), u"8");  // as a script does there
  ASSERT_EQ(file->GetTableProxy(orders).UploadGlobalRecord(), 0);
  edit(u"Rate * 4", u"Quantity * 4");
  // The weight is now 12, and with the file's 6 the postage is 72. With Eve's 7 it would be 84,
  // and with the 8 of the guests' objects 96.
  EXPECT_EQ(show(*eve.file), "7 28 72");
  EXPECT_EQ(show(*Guest(path, u"Ann", u"rose").file), "6 24 72");
}

// Somebody else has just hidden what she had changed. The host tells nothing of it any more, and her rule allows a record without values.
TEST_F(GuestRightsTest, NobodyCountsRecordsThatWereHidden) {
  DBPrivileges set(*file, KUnknown);
  LimitRecords(set, orders, {DBAccess::kEdit}, DBAccess::kView, u"Customer ≠ \"Ben\"");
  ASSERT_EQ(set.Commit(), 0);
  AddGuest(u"Cleo", u"pear", set.GetKey());
  Guest cleo(path, u"Cleo", u"pear");
  ASSERT_EQ(cleo.error, 0);
  DBExpressionEnv const env(cleo.file.get());
  auto const put = [&](DBFileUser& user, char16_t const* name, char16_t const* text) {
    DBTransaction transaction;
    DBRecordCursor order(user, orders, HBSerialKey<9>(1));
    EXPECT_EQ(Put(order, transaction, name, text), 0);
    EXPECT_EQ(transaction.Commit(), 0);
  };
  // She changes the first order herself, so her process has it and counts it among those that she
  // may see. The next line then gives it to Ben, which hides it from her.
  put(*cleo.file, u"Quantity", u"4");
  put(*file, u"Customer", u"Ben");
  DBData count;
  EXPECT_EQ(VQL::ExecuteFileSQLTextResult(&env, Text(unistring(u"SELECT COUNT(*) FROM Orders")), Text(), {},
                                          count, u',', u'|'),
            0);
  // Ben's two orders are hidden, so the count is 0. An empty customer isn't Ben either, so
  // counting a record of which the host sent no values would give 1.
  EXPECT_EQ(count.GetAsText().AsUnistring(), u"0");
}

// Whoever may only look uses up no numbers, and keeps nobody from working, whatever his process asks for.
TEST_F(GuestRightsTest, ReadersChangeNothing) {
  AddGuest(u"Rea", u"pear", DBPrivileges::KReadOnly());
  Guest rea(path, u"Rea", u"pear");
  ASSERT_EQ(rea.error, 0);
  DBRecordCursor order(*rea.file, orders, HBSerialKey<9>(1));
  EXPECT_EQ(Get(order, u"Number"), "1");
  DBField const number = FieldOf(order, u"Number");
  unistring value;
  // Asks the host for the next number directly, past the record that would normally need one. It
  // is refused with 9, and so is a large block of rows below, with 200.
  EXPECT_EQ(RCSerialize::NextSerialValue(*rea.file, orders, HBSerialKey<5>(number.GetKey()), value, 1,
                                         RCSerialize::kAdvance),
            9);
  HBSerialKey<9> first;
  EXPECT_EQ(rea.file->GetHost()->ReserveRows(*rea.file, 1, orders, 1000, first), 200);

  DBLockUser const user(*rea.file, 1);
  HBKey<30> records;
  records.Concat(orders, KItems);
  HBKey<30> record(records);
  record.Append(HBSerialKey<9>(1));
  HBKey<30> fields;
  fields.Concat(orders, KCatalog);
  // Goes from the whole file down to one record and the definitions of the fields. A lock for
  // reading on the whole file is refused as well, since it would keep others from writing.
  for (auto const& [type, place, error] : {std::tuple(kDBLockR, HBKey<30>(KNull), 9),
                                           {kDBLockX, HBKey<30>(KNull), 9},
                                           {kDBLockX, records, 9},
                                           {kDBLockW, record, 200},
                                           {kDBLockW, fields, 9}})
    EXPECT_EQ(DBLockMgr::Get().Lock(type, user, DBLock::MakePath(*rea.file, place), 0, nullptr), error)
        << type;
  // The number 3 follows the two orders of the shop, so none was used up. That the order can be
  // added at all shows that no lock was left behind.
  AddOrder(u"Cid", u"1", u"1");
  EXPECT_EQ(GetOrders(*file).back(), "3 Cid 1 x 1 = 1");
}

// Whoever could say it would throw everybody out, or lead them to a machine of his own, with their passwords.
TEST_F(GuestRightsTest, OnlyHostsSayWhereAFileIs) {
  Guest eve(path, u"Ann", u"rose");
  ASSERT_EQ(eve.error, 0);
  // Another login to the same file, which writes down the messages that it is given. `heard`
  // refers to its record and grows with it.
  HearingSession here;
  std::shared_ptr<DBFileUser> local;
  ASSERT_EQ(here.OpenFileUser(local, engine.GetPath()), 0);
  std::string const& heard = static_cast<HearingFileUser&>(*local).heard;
  DBNotifyPkg package;
  DBFileUser::EncodeStandbySettings({u"127.0.0.3"}, package.text1);
  package.text2 = u"Please";
  std::string expected;
  HBKey<5> const place("\x90\x01", 2);  // as long as a number, which messages with flags have there
  for (std::uint32_t const code : {48u, 96u, 112u, 0x140u, 0x160u}) {
    // Sends the message under test and then one with 64, which guests may send. As the second
    // follows the first, hearing it means that the first would have been heard before, so the test
    // needn't wait for something that never comes.
    for (std::uint32_t const said : {code, 64u})
      ASSERT_EQ(DBLockMgr::Get().Notify(*eve.file, place, said, DBMesgAddr::sNoAddress, package), 0);
    expected += "64 Please\n";
    // Waits for at most 60 seconds and stops as soon as the record is long enough. It compares
    // lengths only, so that a wrong message ends the waiting too and is then found by the
    // comparison.
    for (Tick const start = Tick::CurrentTick();
         heard.size() < expected.size() && start.DiffCurrentSecs() < 60;) {
      Thread::Sleep(10);
      here.ProcessMessages();
    }
    EXPECT_EQ(heard, expected);
  }
  // Also the settings that came along with the messages weren't taken over.
  EXPECT_EQ(local->GetStandbyAddress(), u"");
}

// The found sets of others would be empty.
TEST_F(GuestRightsTest, OnlyHostsSayThatATableIsEmpty) {
  Guest ann(path, u"Ann", u"rose");
  ASSERT_EQ(ann.error, 0);
  // A found set of the host's own, with both orders in it. It has to be the same after the guest's
  // messages.
  std::shared_ptr<DBResultSet> const found = DBResultSet::Create(*file, orders);
  found->IncludeAll(false);
  HBKey<30> records(orders);
  records.Append(KItems);
  for (std::uint32_t const code : {0x401u, 0x501u}) {
    // Takes a lock that is allowed to a guest, in order to send the code with its release. The
    // release succeeds, so the lock is gone, but what the code says isn't believed.
    DBLock lock(DBLockUser(*ann.file, 7), DBLock::MakePath(*ann.file, records), kDBLockIW);
    ASSERT_EQ(lock.Lock(0), 0);
    EXPECT_EQ(lock.Unlock(code), 0);
    session.ProcessNotifications();
    EXPECT_EQ(found->GetRowCount(), 2);
  }
}

// Also what their maker may not change there, or not even see.
TEST_F(GuestRightsTest, CopiesHaveAllOfTheirOriginal) {
  DBPrivileges set(*file, KUnknown);
  ASSERT_EQ(set.Create(), 0);
  ASSERT_EQ(set.SetName(u"Clerks"), 0);
  DBAccess access;
  for (DBAccess::Selector const right : {DBAccess::kCreate, DBAccess::kView, DBAccess::kDelete})
    access.SetRowAccessLevel(right, DBAccess::kAllRows);
  access.SetDefaultFieldAccess(DBAccessLevel::kReadWrite);
  set.SetTableAccess(orders, access);
  DBRecordCursor const order(*file, orders);
  // She may only read the price and doesn't see the customer at all. Both still have to be in the
  // copy, although her process can't supply a customer that it doesn't know.
  set.SetFieldAccess(orders, FieldOf(order, u"Price").GetKey(), DBAccessLevel::kReadOnly);
  set.SetFieldAccess(orders, FieldOf(order, u"Customer").GetKey(), DBAccessLevel::kNone);
  ASSERT_EQ(set.Commit(), 0);
  AddGuest(u"Eve", u"pear", set.GetKey());
  HBSerialKey<9> row(1);
  // The first round is local and the second at the host. The copy of the first becomes the
  // original of the second, by way of `row`, since the original is deleted each time.
  for (UniversalPath const& place : {engine.GetPath(), path}) {
    Guest eve(place, u"Eve", u"pear");
    ASSERT_EQ(eve.error, 0);
    DBTransaction transaction;
    DBRecordCursor original(*eve.file, orders, row);
    DBRecordCursor copy(*eve.file, orders);
    EXPECT_EQ(copy.Create(transaction, &original), 0);
    EXPECT_EQ(Put(copy, transaction, u"Quantity", u"4"), 0);
    EXPECT_EQ(original.Delete(transaction), 0);
    EXPECT_EQ(transaction.Commit(), 0);
    row = copy.GetRowKey();
    // The name that she never saw and the price that she can't change are there, and the total
    // follows her quantity: 4 times 7 is 28. The first two characters are cut off because the
    // number differs in each round.
    EXPECT_EQ(GetOrders(*file).back().substr(2), "Ann 4 x 7 = 28");
  }

  // A script may do more than she at her own place, not at the host.
  Guest eve(path, u"Eve", u"pear");
  ASSERT_EQ(eve.error, 0);
  eve.file->SetPrivileges(HBKey<15>(eve.file->GetUserAccountKey()), true);
  DBTransaction transaction;
  DBRecordCursor const original(*eve.file, orders, row);
  DBRecordCursor copy(*eve.file, orders);
  // With raised rights her process lets her set the price of the copy, but the host judges by her
  // account. A price that comes from her and not from the original is refused at the commit.
  EXPECT_EQ(copy.Create(transaction, &original), 0);
  EXPECT_EQ(Put(copy, transaction, u"Price", u"5"), 0);
  EXPECT_EQ(transaction.Commit(), kErrorNoWriteAccess);
}

// The price has changed since the copy was made, whose maker then gives the original away. He never sees what it is worth.
TEST_F(GuestRightsTest, CopiesAddUp) {
  AddFields({{u"Worth", kDataText, 0, 0, u"If ( Quantity > 2 ; \"much\" ; \"\" )"}});
  DBPrivileges set(*file, KUnknown);
  // She sees only Ann's orders. That makes the order of the changes below matter, since the
  // original leaves her sight in the same transaction in which it is copied.
  LimitRecords(set, orders, {DBAccess::kCreate, DBAccess::kEdit}, DBAccess::kView, u"Customer = \"Ann\"");
  DBRecordCursor order(*file, orders, HBSerialKey<9>(1));
  set.SetFieldAccess(orders, FieldOf(order, u"Price").GetKey(), DBAccessLevel::kReadOnly);
  set.SetFieldAccess(orders, FieldOf(order, u"Worth").GetKey(), DBAccessLevel::kNone);
  ASSERT_EQ(set.Commit(), 0);
  AddGuest(u"Eve", u"pear", set.GetKey());
  Guest eve(path, u"Eve", u"pear");
  ASSERT_EQ(eve.error, 0);
  for (auto const& [price, expected] : {std::pair(u"8", "Ann 2 x 8 = 16"), {u"", "Ann 2 x  = 0"}}) {
    DBTransaction hers;
    DBRecordCursor original(*eve.file, orders, HBSerialKey<9>(1));
    DBRecordCursor copy(*eve.file, orders);
    EXPECT_EQ(copy.Create(hers, &original), 0);
    EXPECT_EQ(Put(copy, hers, u"Quantity", u"2"), 0);
    // Changes the price after the copy was made and before it is committed. The host has to take
    // the price as it is now, and calculate the total from it.
    DBTransaction others;
    EXPECT_EQ(Put(order, others, u"Price", price), 0);
    EXPECT_EQ(others.Commit(), 0);
    EXPECT_EQ(Put(original, hers, u"Customer", u"Ben"), 0);
    EXPECT_EQ(hers.Commit(), 0);
    // The copy still belongs to Ann, though the original goes to Ben in the same commit. With the
    // price 8 the total is 2 times 8, and without a price it is 0.
    EXPECT_EQ(GetOrders(*file).back().substr(2), expected);
    // The original has 3 pieces and is worth much, while the copy has 2 and gets an empty text.
    // The host has to calculate the field anew, as she can't see it and her process can't correct
    // it.
    EXPECT_EQ(Get(DBRecordCursor(*file, orders, copy.GetRowKey()), u"Worth"), "");
    // Gives the original back to Ann and lets Eve's process hear of it, so that the next round
    // starts with a record that she can see.
    EXPECT_EQ(Put(order, others, u"Customer", u"Ann"), 0);
    EXPECT_EQ(others.Commit(), 0);
    eve.file->GetHost()->TakeNews();
  }
}

// What has happened since she began keeps one of her records from the host. He says which, and she saves the others.
TEST_F(GuestRightsTest, ARecordThatIsRefusedKeepsNoOthers) {
  AddFields({{u"Memo", kDataText}});
  DBPrivileges set(*file, KUnknown);
  LimitRecords(set, orders, {DBAccess::kCreate, DBAccess::kView}, DBAccess::kEdit, u"Number > 0");
  DBRecordCursor const order(*file, orders);
  set.SetFieldAccess(orders, FieldOf(order, u"Customer").GetKey(), DBAccessLevel::kNone);
  ASSERT_EQ(set.Commit(), 0);
  AddGuest(u"Eve", u"pear", set.GetKey());
  AddOrder(u"Cleo", u"1", u"1");
  Guest eve(path, u"Eve", u"pear");
  ASSERT_EQ(eve.error, 0);
  auto const edit = [&](auto const& change) {
    ASSERT_EQ(set.Open(), 0);
    change();
    ASSERT_EQ(set.Commit(), 0);
  };
  // What others do between her edit and her commit, with the error that this brings her. The
  // changes stay for the later rounds, so their order counts: once the price is read-only, the
  // last case has to use another field.
  std::pair<int, std::function<void()>> const meanwhile[] = {
      {101,
       [&] {
         DBTransaction others;
         EXPECT_EQ(DBRecordCursor(*file, orders, HBSerialKey<9>(1)).Delete(others), 0);
         EXPECT_EQ(others.Commit(), 0);
       }},
      {201,
       [&] {
         edit([&] {
           set.SetFieldAccess(orders, FieldOf(order, u"Price").GetKey(), DBAccessLevel::kReadOnly);
         });
       }},
      {200, [&] {
         edit([&] {
           // With this rule the second order may no longer be edited, but the third still may. So
           // one record of her transaction is refused and the other isn't.
           EXPECT_EQ(set.SetCalculation(orders, DBAccess::kEdit,
                                        file->GetTableAliasCatalog().GetFirstTableAliasKey(orders),
                                        Text(u"Number > 2"), Locale()),
                     0);
         });
       }}};
  for (auto const& [expected, happens] : meanwhile) {
    SCOPED_TRACE(expected);
    DBTransaction hers;
    DBRecordCursor other(*eve.file, orders, HBSerialKey<9>(3));
    DBRecordCursor refused(*eve.file, orders, HBSerialKey<9>(2));
    EXPECT_EQ(Put(other, hers, u"Memo", unistring::FromASCII(std::to_string(expected))), 0);
    // In the first case the refused record is a copy of the order that is about to be deleted, and
    // so a new row. In the others it is the second order, of which she changes the price or the
    // memo.
    if (expected == 101) {
      DBRecordCursor const original(*eve.file, orders, HBSerialKey<9>(1));
      EXPECT_EQ(refused.Create(hers, &original), 0);
    } else {
      EXPECT_EQ(Put(refused, hers, expected == 201 ? u"Price" : u"Memo", u"5"), 0);
    }
    happens();
    DBError const error = hers.Commit();
    EXPECT_EQ(error, expected);
    std::int32_t table = 0;
    std::int64_t row = 0;
    // The error carries the table and the row that caused it. They have to name the refused
    // record, also when this is a new one, or she wouldn't know what to leave out.
    EXPECT_TRUE(ErrorDetail::Retrieve(error, table, row));
    EXPECT_EQ(HBSerialKey<5>(static_cast<std::uint64_t>(table)), orders);
    EXPECT_EQ(HBSerialKey<9>(static_cast<std::uint64_t>(row)), refused.GetRowKey());
    // Takes just this record out of the transaction. The same transaction then commits the other
    // one, whose memo holds the number of the present case so that an older value can't pass for
    // it.
    EXPECT_EQ(hers.RemoveRow(refused), 0);
    EXPECT_EQ(hers.Commit(), 0);
    EXPECT_EQ(Get(DBRecordCursor(*file, orders, HBSerialKey<9>(3)), u"Memo"), std::to_string(expected));
  }
  // The first order was deleted by the others, and none of the refused changes is there: the
  // second still has its price of 1.5, and there is no copy.
  EXPECT_EQ(GetOrders(*file), (Orders{"2 Ben 2 x 1.5 = 3", "3 Cleo 1 x 1 = 1"}));
}

// She only adds records, and sees none. What fails keeps no others from the host.
TEST_F(GuestRightsTest, ValuesOfHiddenRecordsAreTaken) {
  AddFields({{u"Code", kDataText, 0, DBField::kUnique}});
  DBTransaction others;
  DBRecordCursor order(*file, orders, HBSerialKey<9>(1));
  ASSERT_EQ(Put(order, others, u"Code", u"A1"), 0);
  ASSERT_EQ(others.Commit(), 0);
  AddWhoOnlyCreates(u"Eve", u"pear");
  Guest eve(path, u"Eve", u"pear");
  ASSERT_EQ(eve.error, 0);
  DBTransaction transaction;
  // She sees no record that has A1, but hears by 504 that it is taken. The code A2 in the same
  // transaction is accepted, and the commit then succeeds.
  for (auto const& [code, expected] : {std::pair(u"A1", 504), {u"A2", 0}}) {
    DBRecordCursor made(*eve.file, orders);
    ASSERT_EQ(made.Create(transaction), 0);
    EXPECT_EQ(Put(made, transaction, u"Code", code), expected);
  }
  EXPECT_EQ(transaction.Commit(), 0);
  // The shop has two orders and she has begun two more, so the one with A2 is the fourth row.
  EXPECT_EQ(Get(DBRecordCursor(*file, orders, HBSerialKey<9>(4)), u"Code"), "A2");
}

// What the engine sorts or checks by such a list runs the formula of a table that anybody may make, here as at the host.
TEST_F(GuestRightsTest, FormulasInValueListsReadWhatTheirUserSees) {
  VQL::InstallSql();
  AddFields({{u"Checked", kDataText, 0, DBField::kMemberOfValueList}});
  DBPrivileges set(*file, KUnknown);
  LimitRecords(set, orders, {DBAccess::kCreate}, DBAccess::kView, u"Customer = \"Ben\"");
  ASSERT_EQ(set.Commit(), 0);
  AddGuest(u"Eve", u"pear", set.GetKey());
  // A fixed key, so that the calculated field has the same one in the tables of both rounds. The
  // value list, which is made only once, refers to the field by it.
  HBSerialKey<5> const calculated(DBField::kFirstTemporaryField + 1);
  DBValueList list(*file, KUnknown);
  for (UniversalPath const& place : {engine.GetPath(), path}) {
    Guest eve(place, u"Eve", u"pear");
    ASSERT_EQ(eve.error, 0);
    DBFieldSpec const typed = MakeTempTable(*eve.file);
    HBSerialKey<5> const& table = typed.GetTableKey();
    DBFieldCatalog& fields = eve.file->GetTableProxy(table).GetFieldCatalog();
    ASSERT_EQ(fields.Open(), 0);
    DBField field(fields, KUnknown);
    ASSERT_EQ(field.Create(&calculated), 0);
    field.SetFieldType(DBField::kCalculation);
    field.SetDataType(kDataText);
    field.SetOptions(DBField::kUnstored);
    // Notes in `$$all` which customers the formula could read, and returns 1 whatever it finds.
    // The variable thus tells with whose rights it ran.
    Text const formula(
        u"Let ( $$all = $$all & ExecuteSQL ( \"SELECT Customer FROM Orders\" ; \"\" ; \"\" ) ; 1 )");
    ASSERT_EQ(field.SetCalculation(DBField::kFieldFormula, KUnknown, formula), 0);
    ASSERT_EQ(field.Commit(), 0);
    ASSERT_EQ(fields.Commit(), 0);
    DBTransaction transaction;
    // One record, so that the list has something to evaluate the formula for.
    ASSERT_EQ(DBRecordCursor(*eve.file, table).Create(transaction), 0);
    ASSERT_EQ(transaction.Commit(), 0);
    if (!list.Exists()) {
      ASSERT_EQ(list.Create(), 0);
      ASSERT_EQ(list.SetName(u"All"), 0);
      list.SetType(DBValueList::kFieldValues);
      list.SetPrimaryFieldSpec({table, calculated});
      ASSERT_EQ(list.Commit(), 0);
      ChangeField(u"Checked",
                  [&](DBField& checked) { checked.SetValidValueListKey(HBSerialKey<5>(list.GetKey())); });
    }
    eve.session.ProcessNotifications();
    // Reads the variable and clears it, so that the sorting and the checking are judged each by
    // what they have read themselves.
    auto const takeAll = [&] {
      DBData all;
      eve.file->GetGlobalVars().GetVariableValue(u"$$all", all);
      eve.file->GetGlobalVars().ClearVariables();
      return all.GetAsText().AsUnistring();
    };
    DBSortSpec order;
    // Sorting by the order of a value list makes the engine read the list, and with it the
    // formula. Entering a value in Checked does so once more, and the 1 is accepted because the
    // list contains it.
    order.Add({DBSortSpec::Entry::kAscending, typed, HBSerialKey<5>(list.GetKey())});
    EXPECT_EQ(DBRecordSet::Create(*eve.file, table)->Sort(order), 0);
    unistring const sorting = takeAll();
    DBRecordCursor made(*eve.file, orders);
    ASSERT_EQ(made.Create(transaction), 0);
    EXPECT_EQ(Put(made, transaction, u"Checked", u"1"), 0);
    transaction.Abort();
    // Ben has to be there, or the formula wouldn't have run at all. Ann may not be, since Eve
    // doesn't see her order, neither locally nor at the host.
    for (unistring const& seen : {sorting, takeAll()}) {
      EXPECT_NE(seen.find(u"Ben"), unistring::npos);
      EXPECT_EQ(seen.find(u"Ann"), unistring::npos) << eve.file->IsRemote();
    }
  }
}

// He hears it when he deletes the order, and not when he saves all that he has entered with it.
TEST_F(GuestRightsTest, WhatMayGoOnlyAsItIsNowIsStoredBefore) {
  DBPrivileges set(*file, KUnknown);
  LimitRecords(set, orders, {DBAccess::kView, DBAccess::kEdit}, DBAccess::kDelete, u"Quantity = 0");
  ASSERT_EQ(set.Commit(), 0);
  AddGuest(u"Eve", u"pear", set.GetKey());
  Guest eve(path, u"Eve", u"pear");
  ASSERT_EQ(eve.error, 0);
  DBTransaction transaction;
  DBRecordCursor order(*eve.file, orders, HBSerialKey<9>(1));
  EXPECT_EQ(Put(order, transaction, u"Quantity", u"0"), 0);
  // The rule asks for the quantity that is stored, which is still 3, and not for the 0 that waits
  // in the transaction. After the commit the same call succeeds.
  EXPECT_EQ(order.Delete(transaction), 200);
  EXPECT_EQ(transaction.Commit(), 0);
  EXPECT_EQ(order.Delete(transaction), 0);
  EXPECT_EQ(transaction.Commit(), 0);
  EXPECT_EQ(GetOrders(*file), Orders{"2 Ben 2 x 1.5 = 3"});
}

// Customers have orders, and these have items, which accounts may delete with them or not. Orders they never see.
class HiddenRelatedTest : public Shared<RelatedRecords> {
protected:
  // Uses one `access` for three tables and changes it from one to the next, so the order of the
  // lines counts. The orders come first, before there is any right to view, which is why no clerk
  // sees them. The customers come last and keep the writable fields that were set for the items.
  void AddClerk(char16_t const* name, DBAccess::RowLevel mayDeleteOrders, DBAccess::RowLevel mayDeleteItems,
                DBAccess::RowLevel seesItems, DBAccessLevel fieldsOfOrders = DBAccessLevel::kNone) {
    DBPrivileges set(*file, KUnknown);
    ASSERT_EQ(set.Create(), 0);
    ASSERT_EQ(set.SetName(name), 0);
    DBAccess access;
    access.SetRowAccessLevel(DBAccess::kDelete, mayDeleteOrders);
    access.SetDefaultFieldAccess(fieldsOfOrders);
    set.SetTableAccess(sales.base, access);
    access.SetDefaultFieldAccess(DBAccessLevel::kReadWrite);
    access.SetRowAccessLevel(DBAccess::kDelete, mayDeleteItems);
    for (DBAccess::Selector const right : {DBAccess::kView, DBAccess::kEdit})
      access.SetRowAccessLevel(right, seesItems);
    set.SetTableAccess(items.base, access);
    for (DBAccess::Selector const right : {DBAccess::kView, DBAccess::kEdit, DBAccess::kDelete})
      access.SetRowAccessLevel(right, DBAccess::kAllRows);
    set.SetTableAccess(customers.base, access);
    ASSERT_EQ(set.Commit(), 0);
    AddGuest(name, u"pear", set.GetKey());
  }
  // Makes a customer, an order and an item that belong together: the order by the customer's name,
  // the item by the number that the order got when it was stored, which has to be read back first.
  void AddOrderOfAnn() {
    Add(customers, {{u"Name", u"Ann"}});
    std::uint64_t const sale = Add(sales, {{u"Who", u"Ann"}});
    Add(items, {{u"Sale", unistring::FromUTF8(Read(sales, sale, u"Id"))}});
  }
  // Along with another change of the same transaction, which is stored in any case.
  DBError DeleteByCursor(DBFileUser& fileUser, std::uint64_t row, std::uint64_t changed) {
    // The return value tells how the deletion went. The commit must succeed even if it was
    // refused, and the city of the other customer must be stored. At the end the city is emptied,
    // so that the next call can't find an old value.
    DBTransaction transaction;
    DBRecordCursor customer(fileUser, customers.base, HBSerialKey<9>(changed));
    EXPECT_EQ(PutIn(customers, customer, transaction, {{u"City", u"Łódź"}}), 0);
    // Moves the same cursor on to the record that is to go. The change of the city stays in the
    // transaction.
    customer.Set(HBSerialKey<9>(row));
    DBError const error = customer.Delete(transaction);
    EXPECT_EQ(transaction.Commit(), 0);
    EXPECT_EQ(Read(customers, changed, u"City"), "Łódź");
    Change(*file, customers, changed, {{u"City", u""}});
    return error;
  }
  // Deletes by a statement instead of a cursor, with the rights of the given login. The error of
  // the statement is what the tests compare.
  static DBError DeleteBySQL(DBFileUser& fileUser, char16_t const* name) {
    DBExpressionEnv const env(&fileUser, KUnknown);
    DBData answer;
    return VQL::ExecuteFileSQLTextResult(
        &env, Text(u"DELETE FROM Customers WHERE Name = '" + unistring(name) + u"'"), Text(), {}, answer,
        u',', u';');
  }
};

// A script may see more than its user, of whom alone the host knows.
TEST_F(HiddenRelatedTest, ScriptsAddUpWhatTheirUserMayNotSee) {
  std::uint64_t const ann = Add(customers, {{u"Name", u"Ann"}});
  for (char16_t const* const sum : {u"2", u"5", u"9"}) Add(sales, {{u"Who", u"Ann"}, {u"Sum", sum}});
  DBPrivileges set(*file, KUnknown);
  // The clerk sees orders with a sum below 4, and so only the first of three. His total of the
  // customer is 2, while all of them add up to 16.
  LimitRecords(set, sales.base, {}, DBAccess::kView, u"Sum < 4");
  DBAccess access;
  access.SetRowAccessLevel(DBAccess::kView, DBAccess::kAllRows);
  access.SetDefaultFieldAccess(DBAccessLevel::kReadOnly);
  set.SetTableAccess(customers.base, access);
  ASSERT_EQ(set.Commit(), 0);
  AddGuest(u"Clerk", u"pear", set.GetKey());
  DBSession session;
  std::shared_ptr<DBFileUser> clerk;
  ASSERT_EQ(session.OpenFileUser(clerk, path, nullptr, {u"Clerk", u"pear"}), 0);
  EXPECT_EQ(Read(*clerk, customers, ann, u"Total"), "2");
  HBKey<15> const account(clerk->GetUserAccountKey());
  // With raised rights the process may see all three orders, but the host would add up only what
  // the clerk sees. It has to do the sum itself to get 16, and return to 2 when the rights are
  // taken back.
  clerk->SetPrivileges(account, true);
  EXPECT_EQ(Read(*clerk, customers, ann, u"Total"), "16");
  clerk->SetPrivileges(account, false);
  EXPECT_EQ(Read(*clerk, customers, ann, u"Total"), "2");

  // That of somebody who sees all himself leaves the work to the host, as he does.
  AddGuest(u"Boss", u"pear", DBPrivileges::KFullAccess());
  DBSession his;
  std::shared_ptr<DBFileUser> boss;
  ASSERT_EQ(his.OpenFileUser(boss, path, nullptr, {u"Boss", u"pear"}), 0);
  boss->SetPrivileges(boss->GetUserAccountKey(), true);
  // The boss's account has the full rights anyway, so the host's results are the same as his own,
  // and it may be asked.
  EXPECT_TRUE(HostWork::MayAsk(boss->GetTableProxy(sales.base)));
}

// Of a table of which their user sees nothing the host sends nothing, and they can't say that nothing is there.
TEST_F(HiddenRelatedTest, ScriptsMissHiddenTables) {
  std::uint64_t const ann = Add(customers, {{u"Name", u"Ann"}});
  Add(sales, {{u"Who", u"Ann"}, {u"Sum", u"2"}});
  AddClerk(u"Clerk", DBAccess::kNoRows, DBAccess::kNoRows, DBAccess::kAllRows);
  DBSession session;
  std::shared_ptr<DBFileUser> clerk;
  ASSERT_EQ(session.OpenFileUser(clerk, path, nullptr, {u"Clerk", u"pear"}), 0);
  // Raised rights let the process read the orders, but the host still sends none to this clerk.
  // The total has to be the error 200, since a sum of nothing would look like a true result.
  clerk->SetPrivileges(HBKey<15>(clerk->GetUserAccountKey()), true);
  EXPECT_EQ(Read(*clerk, customers, ann, u"Total"), "#200");
}

// They go along, or their customer stays, as at the host: nothing is left without an owner.
TEST_F(HiddenRelatedTest, RecordsGoWithThoseTheyBelongTo) {
  SetOption(customers, sales, DBRelation::kCascadeDeletes);
  SetOption(sales, items, DBRelation::kCascadeDeletes);
  constexpr auto kAll = DBAccess::kAllRows;
  constexpr auto kNone = DBAccess::kNoRows;
  // Four clerks for the ways in which an order and its item can be protected. Front may delete
  // neither, Floor only the orders, and Back and Cellar both, of whom Back doesn't see the items.
  // The deletion has to be refused for the first two.
  AddClerk(u"Front", kNone, kNone, kNone);
  AddClerk(u"Floor", kAll, kNone, kAll, DBAccessLevel::kReadOnly);
  AddClerk(u"Back", kAll, kAll, kNone);
  AddClerk(u"Cellar", kAll, kAll, kAll, DBAccessLevel::kReadOnly);
  std::uint64_t const other = Add(customers, {{u"Name", u"Ben"}});
  Add(sales, {{u"Who", u"Ben"}});
  for (char16_t const* const name : {u"Front", u"Floor", u"Back", u"Cellar"}) {
    // The names are chosen so that those with an F are the ones who have to be refused.
    int const expected = name[0] == u'F' ? 200 : 0;
    for (UniversalPath const& place : {engine.GetPath(), path}) {
      DBSession session;
      std::shared_ptr<DBFileUser> clerk;
      ASSERT_EQ(session.OpenFileUser(clerk, place, nullptr, {name, u"pear"}), 0);
      for (bool const isStatement : {false, true}) {
        SCOPED_TRACE(unistring(name).ToUTF8() + (clerk->IsRemote() ? " as guest" : "") +
                     (isStatement ? " by SQL" : ""));
        AddOrderOfAnn();
        // Added right after Ann, whose row is therefore the one before. Zoe has no orders, so
        // every clerk can delete her, and a refusal for Ann can only come from what belongs to
        // her.
        std::uint64_t const zoe = Add(customers, {{u"Name", u"Zoe"}});  // without orders
        session.ProcessNotifications();
        EXPECT_EQ(isStatement ? DeleteBySQL(*clerk, u"Zoe") : DeleteByCursor(*clerk, zoe, other), 0);
        EXPECT_EQ(isStatement ? DeleteBySQL(*clerk, u"Ann") : DeleteByCursor(*clerk, zoe - 1, other),
                  expected);
        // Ben and his order remain in any case. If Ann may go, her order and item go too and leave
        // 1, 1 and 0 records; if not, all three stay and the counts are 2, 2 and 1.
        int const left = expected == 0 ? 0 : 1;
        EXPECT_EQ(Count(customers), 1 + left);
        EXPECT_EQ(Count(sales), 1 + left);
        EXPECT_EQ(Count(items), left);
        if (left != 0) {
          // The host removes what the clerk couldn't, along with what belongs to it, so that the
          // next round counts from the same state.
          EXPECT_EQ(Delete(customers, zoe - 1), 0);
        }
      }
    }
  }
}

// 17 goes with 0017, as at the host, when nobody else has it; whoever sees only some customers can't know that.
TEST_F(HiddenRelatedTest, OrdersStayThatMayBelongToAHiddenCustomer) {
  SetOption(customers, sales, DBRelation::kCascadeDeletes);
  // `ChangeField` is given no table, so `orders` has to point to that of the sales first. With
  // numbers on one side and texts on the other, different names can mean the same customer.
  orders = sales.base;
  ChangeField(u"Who", [](DBField& who) { who.SetDataType(kDataNumber); });
  DBPrivileges set(*file, KUnknown);
  LimitRecords(set, customers.base, {DBAccess::kDelete}, DBAccess::kView, u"Name ≠ \"18\"");
  DBAccess access;
  for (DBAccess::Selector const right : {DBAccess::kView, DBAccess::kDelete})
    access.SetRowAccessLevel(right, DBAccess::kAllRows);
  access.SetDefaultFieldAccess(DBAccessLevel::kReadOnly);
  set.SetTableAccess(sales.base, access);
  ASSERT_EQ(set.Commit(), 0);
  AddGuest(u"Clerk", u"pear", set.GetKey());
  AddGuest(u"Boss", u"pear", DBPrivileges::KFullAccess());
  // Owns the orders with 18 as well and is never deleted. The clerk doesn't see this customer, so
  // his process can't find out that there is a second owner.
  Add(customers, {{u"Name", u"18"}});
  for (char16_t const* const name : {u"Boss", u"Clerk"}) {
    for (UniversalPath const& place : {engine.GetPath(), path}) {
      DBSession session;
      std::shared_ptr<DBFileUser> user;
      ASSERT_EQ(session.OpenFileUser(user, place, nullptr, {name, u"pear"}), 0);
      SCOPED_TRACE(unistring(name).ToUTF8() + (user->IsRemote() ? " as guest" : ""));
      for (auto const& [owner, number] : {std::pair(u"0017", u"17"), {u"0018", u"18"}, {u"A19", u"19"}}) {
        std::uint64_t const customer = Add(customers, {{u"Name", owner}});
        std::uint64_t const sale = Add(sales, {{u"Who", number}});
        session.ProcessNotifications();
        DBTransaction transaction;
        EXPECT_EQ(DBRecordCursor(*user, customers.base, HBSerialKey<9>(customer)).Delete(transaction), 0);
        EXPECT_EQ(transaction.Commit(), 0);
        // The order with 17 goes with 0017 if it is certain that nobody else owns it. The boss
        // sees all customers, and locally the file itself can be asked; the clerk as a guest can't
        // know, and the order stays. Those with 18 and 19 stay for everybody.
        bool const goes = number == std::u16string_view(u"17") && (!user->IsRemote() || name[0] == u'B');
        EXPECT_EQ(DBRecordCursor(*file, sales.base, HBSerialKey<9>(sale)).RowExists(), !goes);
      }
    }
  }
}

// Of many orders, say, when he doesn't want to delete them any more.
TEST_F(HiddenRelatedTest, NobodyGoesOnLookingForWhatGoesAlong) {
  SetOption(sales, items, DBRelation::kCascadeDeletes);
  AddClerk(u"Front", DBAccess::kNoRows, DBAccess::kNoRows, DBAccess::kNoRows);
  DBSession session;
  std::shared_ptr<DBFileUser> clerk;
  ASSERT_EQ(session.OpenFileUser(clerk, engine.GetPath(), nullptr, {u"Front", u"pear"}), 0);
  DBQueryProgramRunner runner(*clerk);
  DBProgramPosition& program = runner.BeginForHost();
  HBKey<15> deleted;
  HBKey<15> answer;
  program.GetNextUploadDataKey(deleted);
  program.GetNextDownloadDataKey(answer);
  // Asks which items go along with the given orders, as a deletion would. The orders are listed
  // under `deleted` in the program itself, and the result would go under `answer`.
  program.AddInstruction(DBQueryProgram::kDeletedWithOp, *clerk, items.alias, deleted, answer)
      .Put(KOperand1, sales.alias);
  DBRidList(program.GetRoot(), deleted).Add(HBSerialKey<9>(Add(sales, {{u"Who", u"Ann"}})));
  // Run to its end, the program answers with 200. This shows that the other error below comes from
  // the interruption.
  EXPECT_EQ(runner.Execute(&session), 200);
  struct : TaskHandler {
    // Tells whatever asks that it shouldn't go on, as if the user had cancelled at the first
    // opportunity.
    bool Continue(Task&) override { return false; }
  } impatient;
  Thread::CurrentThread()->SetTaskHandler(&impatient);
  EXPECT_EQ(runner.Execute(&session), kErrorCancelled);
  // The handler lives on the stack of this test. The thread must no longer refer to it when the
  // function returns.
  Thread::CurrentThread()->SetTaskHandler(nullptr);
}

// He has given the item to another order before he deletes its own, all at once.
TEST_F(HiddenRelatedTest, WhatHasMovedToAnotherRecordStays) {
  SetOption(sales, items, DBRelation::kCascadeDeletes);
  constexpr auto kAll = DBAccess::kAllRows;
  AddClerk(u"Attic", kAll, kAll, kAll);
  AddClerk(u"Cellar", kAll, kAll, kAll, DBAccessLevel::kReadOnly);
  std::uint64_t const kept = Add(sales, {{u"Who", u"Ben"}});
  for (char16_t const* const name : {u"Attic", u"Cellar"}) {
    for (UniversalPath const& place : {engine.GetPath(), path}) {
      SCOPED_TRACE(unistring(name).ToUTF8());
      std::uint64_t const sale = Add(sales, {{u"Who", u"Ann"}});
      unistring const id = unistring::FromUTF8(Read(sales, sale, u"Id"));
      // Two items of the same order: one is moved before the order is deleted, the other stays
      // with it. So the test sees both that the right one goes and that the other doesn't.
      std::uint64_t const moved = Add(items, {{u"Sale", id}});
      Add(items, {{u"Sale", id}});
      DBSession session;
      std::shared_ptr<DBFileUser> clerk;
      ASSERT_EQ(session.OpenFileUser(clerk, place, nullptr, {name, u"pear"}), 0);
      DBTransaction transaction;
      DBRecordCursor item(*clerk, items.base, HBSerialKey<9>(moved));
      // Only enters the new order in the transaction. The host still has the item with the old one
      // when the deletion is prepared, and has to respect the change at the commit.
      EXPECT_EQ(PutIn(items, item, transaction, {{u"Sale", unistring::FromUTF8(Read(sales, kept, u"Id"))}}),
                0);
      EXPECT_EQ(DBRecordCursor(*clerk, sales.base, HBSerialKey<9>(sale)).Delete(transaction), 0);
      EXPECT_EQ(transaction.Commit(), 0);
      // The moved item is left and the other is gone. The host then deletes the first too, so that
      // the next round starts without items.
      EXPECT_EQ(Count(items), 1);
      EXPECT_EQ(Delete(items, moved), 0);
    }
  }
}

// Its host can't tell yet whether the rule lets it go.
TEST_F(HiddenRelatedTest, NewRecordsGoBeforeTheyAreStored) {
  SetOption(sales, items, DBRelation::kCascadeDeletes);
  DBPrivileges set(*file, KUnknown);
  LimitRecords(set, sales.base, {DBAccess::kView, DBAccess::kEdit, DBAccess::kCreate}, DBAccess::kDelete,
               u"Who = \"Ann\"");
  DBAccess access;
  access.SetRowAccessLevel(DBAccess::kDelete, DBAccess::kAllRows);
  set.SetTableAccess(items.base, access);
  ASSERT_EQ(set.Commit(), 0);
  AddGuest(u"Clerk", u"pear", set.GetKey());
  DBSession session;
  std::shared_ptr<DBFileUser> clerk;
  ASSERT_EQ(session.OpenFileUser(clerk, path, nullptr, {u"Clerk", u"pear"}), 0);
  DBTransaction transaction;
  DBRecordCursor order(*clerk, sales.base);
  // The order exists only in the transaction, so its process has to judge the rule by the values
  // entered there. The deletion takes it back, and the commit stores nothing.
  ASSERT_EQ(order.Create(transaction), 0);
  EXPECT_EQ(PutIn(sales, order, transaction, {{u"Who", u"Ann"}}), 0);
  EXPECT_EQ(order.Delete(transaction), 0);
  EXPECT_EQ(transaction.Commit(), 0);
  EXPECT_EQ(Count(sales), 0);
}

// The order goes with the same commit, and its items may go because it is Ann's.
TEST_F(HiddenRelatedTest, RulesAskForWhatWasThereBefore) {
  SetOption(sales, items, DBRelation::kCascadeDeletes);
  DBPrivileges set(*file, KUnknown);
  ASSERT_EQ(set.Create(), 0);
  ASSERT_EQ(set.SetName(u"Ann's"), 0);
  DBAccess access;
  access.SetRowAccessLevel(DBAccess::kView, DBAccess::kAllRows);
  access.SetRowAccessLevel(DBAccess::kDelete, DBAccess::kAllRows);
  access.SetDefaultFieldAccess(DBAccessLevel::kReadOnly);
  set.SetTableAccess(sales.base, access);
  // Goes on with the same object and limits only the deletion, so the items can be viewed like the
  // orders. The rule that this calls for is set right below.
  access.SetRowAccessLevel(DBAccess::kDelete, DBAccess::kLimitedRows);
  set.SetTableAccess(items.base, access);
  ASSERT_EQ(
      set.SetCalculation(items.base, DBAccess::kDelete, items.alias, Text(u"Sales::Who = \"Ann\""), Locale()),
      0);
  ASSERT_EQ(set.Commit(), 0);
  AddGuest(u"Clerk", u"pear", set.GetKey());
  for (UniversalPath const& place : {engine.GetPath(), path}) {
    for (auto const& [who, expected] : {std::pair(u"Ann", 0), {u"Ben", 200}}) {
      std::uint64_t const sale = Add(sales, {{u"Who", who}});
      Add(items, {{u"Sale", unistring::FromUTF8(Read(sales, sale, u"Id"))}});
      DBSession session;
      std::shared_ptr<DBFileUser> clerk;
      ASSERT_EQ(session.OpenFileUser(clerk, place, nullptr, {u"Clerk", u"pear"}), 0);
      DBTransaction transaction;
      // The rule of the items asks for the order, which is being deleted with them. It has to see
      // the order as it was: judged without it, Ann's items would be refused as well as Ben's.
      EXPECT_EQ(DBRecordCursor(*clerk, sales.base, HBSerialKey<9>(sale)).Delete(transaction), expected);
      EXPECT_EQ(transaction.Commit(), 0);
      EXPECT_EQ(Count(items), expected == 0 ? 0 : 1);
      if (expected != 0) {
        // The order of Ben is still there with its item. The host deletes both, or the next count
        // would include them.
        EXPECT_EQ(Delete(sales, sale), 0);
      }
    }
  }
}

// The item may go with the order to which he has just given it, but not before its host knows that.
TEST_F(HiddenRelatedTest, RulesAskForTheFormerOrderOfWhatHasMoved) {
  SetOption(sales, items, DBRelation::kCascadeDeletes);
  DBPrivileges set(*file, KUnknown);
  LimitRecords(set, items.base, {DBAccess::kView, DBAccess::kEdit}, DBAccess::kDelete,
               u"Sales::Who = \"Ann\"");
  DBAccess access;
  access.SetRowAccessLevel(DBAccess::kView, DBAccess::kAllRows);
  access.SetRowAccessLevel(DBAccess::kDelete, DBAccess::kAllRows);
  access.SetDefaultFieldAccess(DBAccessLevel::kReadOnly);
  set.SetTableAccess(sales.base, access);
  ASSERT_EQ(set.Commit(), 0);
  AddGuest(u"Clerk", u"pear", set.GetKey());
  std::uint64_t const sale = Add(sales, {{u"Who", u"Ann"}});
  // An item without an order, which doesn't fulfil the rule as it is stored.
  std::uint64_t const item = Add(items, {});
  DBSession session;
  std::shared_ptr<DBFileUser> clerk;
  ASSERT_EQ(session.OpenFileUser(clerk, path, nullptr, {u"Clerk", u"pear"}), 0);
  DBTransaction transaction;
  DBRecordCursor thing(*clerk, items.base, HBSerialKey<9>(item));
  DBRecordCursor order(*clerk, sales.base, HBSerialKey<9>(sale));
  EXPECT_EQ(PutIn(items, thing, transaction, {{u"Sale", unistring::FromUTF8(Read(sales, sale, u"Id"))}}), 0);
  // The first deletion is refused, since the move to Ann's order is only in the transaction. The
  // commit stores the move, and after that the same deletion succeeds and takes the item along.
  for (int const expected : {200, 0}) {
    EXPECT_EQ(order.Delete(transaction), expected);
    EXPECT_EQ(transaction.Commit(), 0);
    EXPECT_EQ(Count(items), expected == 0 ? 0 : 1);
  }
}

// The item opens its order, which the same commit brings before it.
TEST_F(HiddenRelatedTest, OneChangeAllowsAnother) {
  DBPrivileges set(*file, KUnknown);
  ASSERT_EQ(set.Create(), 0);
  ASSERT_EQ(set.SetName(u"Clerks"), 0);
  DBAccess access;
  access.SetDefaultFieldAccess(DBAccessLevel::kReadWrite);
  for (DBAccess::Selector const right : {DBAccess::kView, DBAccess::kEdit})
    access.SetRowAccessLevel(right, DBAccess::kAllRows);
  set.SetTableAccess(items.base, access);
  // The items keep their full rights from the line above, and only the editing of orders depends
  // on a rule. It reads the items of the order, so one record decides about another.
  access.SetRowAccessLevel(DBAccess::kEdit, DBAccess::kLimitedRows);
  set.SetTableAccess(sales.base, access);
  ASSERT_EQ(
      set.SetCalculation(sales.base, DBAccess::kEdit, sales.alias, Text(u"Items::What = \"open\""), Locale()),
      0);
  ASSERT_EQ(set.Commit(), 0);
  AddGuest(u"Clerk", u"pear", set.GetKey());
  for (UniversalPath const& place : {engine.GetPath(), path}) {
    std::uint64_t const sale = Add(sales, {{u"Who", u"Ann"}});
    std::uint64_t const item = Add(items, {{u"Sale", unistring::FromUTF8(Read(sales, sale, u"Id"))}});
    DBSession session;
    std::shared_ptr<DBFileUser> clerk;
    ASSERT_EQ(session.OpenFileUser(clerk, place, nullptr, {u"Clerk", u"pear"}), 0);
    DBTransaction transaction;
    DBRecordCursor order(*clerk, sales.base, HBSerialKey<9>(sale));
    DBRecordCursor thing(*clerk, items.base, HBSerialKey<9>(item));
    // Refused as long as the item isn't open. The same edit succeeds two lines further on, when
    // the item has been changed in the transaction but not stored yet.
    EXPECT_EQ(PutIn(sales, order, transaction, {{u"Sum", u"6"}}), 200);
    EXPECT_EQ(PutIn(items, thing, transaction, {{u"What", u"open"}}), 0);
    EXPECT_EQ(PutIn(sales, order, transaction, {{u"Sum", u"6"}}), 0);
    // The host has to take the item into account before it judges the order, or it would refuse
    // what the guest's process has allowed.
    EXPECT_EQ(transaction.Commit(), 0);
    EXPECT_EQ(Read(sales, sale, u"Sum"), "6");
  }
}

// Whoever edits something reads what belongs to it, and so do the others of his process, whose copy he waits for.
TEST_F(GuestRightsTest, AProcessReadsWhatOneOfItHasLocked) {
  AddGuest(u"Eva", u"oak", DBPrivileges::KFullAccess());
  Guest ann(path, u"Ann", u"rose"), eva(path, u"Eva", u"oak");
  ASSERT_EQ(eva.error, 0);
  HBKey<5> data(KCustomMenuSets);  // which nobody has read so far
  data.Append(KIndex);
  // Locks the lists as an edit would, under a transaction number of its own, before anything has
  // been read from them.
  DBLock lock(DBLockUser(*eva.file, DBLockMgr::NextTransactionId()), DBLock::MakePath(*eva.file, data),
              kDBLockX);
  ASSERT_EQ(lock.Lock(0), 0);
  // Has to fetch the data from the host although they are locked, since the lock belongs to the
  // same process. There are no menu sets, so the answer is no, and the file must still be open
  // after it.
  EXPECT_FALSE(HBPosition(eva.file->GetMainFile(), KNull).NodeExists(KCustomMenuSets));
  EXPECT_TRUE(eva.file->IsOpen());
  EXPECT_EQ(lock.Unlock(0), 0);
}

// Who logs in is looked for in lists of all accounts. With an account an administrator's process sends these as they are in its copy,
// where bytes may have changed on the way.
TEST_F(GuestRightsTest, ADamagedCopyShutsNobodyOut) {
  AddGuest(u"Eva", u"oak", DBPrivileges::KFullAccess());
  Guest eva(path, u"Eva", u"oak");
  ASSERT_EQ(eva.error, 0);
  HBPosition lists;
  ASSERT_TRUE(eva.file->GetUserAccountCatalog().GetDataPos(lists));
  // Damages only Eva's copy. The host's lists are whole until her process sends its own along with
  // the new account.
  for (HBKey<2> const& list : {KCustomList, KNameList}) EXPECT_TRUE(lists.Delete(list));
  AddAccount(*eva.file, u"Zoe", u"lily", DBPrivileges::KDataEntry());
  // Ann and Eva were there before and Zoe is the new one. The host has to find all three, so it
  // can't have taken over the lists as they came.
  for (auto const& [name, password] : {std::pair(u"Ann", u"rose"), {u"Eva", u"oak"}, {u"Zoe", u"lily"}})
    EXPECT_EQ(Guest(path, name, password).error, 0) << unistring(name).ToUTF8();
}

using GuestRightsThreadsTest = GuestRightsTest;

// They change the same lists of the file, at the host and in the copy of another process.
TEST_F(GuestRightsThreadsTest, AdministratorsLoseNothingOfEachOther) {
  constexpr int kEach = 50;
  AddGuest(u"Eva", u"oak", DBPrivileges::KFullAccess());
  auto const name = [](char16_t who, int number) { return unistring(unistring(1, who) + ToDigits(number)); };
  // Each caller has a login and a session of his own, so the threads share no file user. The
  // letter keeps their names apart: A0 to A49, B0 to B49 and C0 to C49.
  auto const add = [&](UniversalPath const& where, char16_t who) {
    Guest eva(where, u"Eva", u"oak");
    ASSERT_EQ(eva.error, 0);
    for (int i = 0; i < kEach; ++i) AddAccount(*eva.file, name(who, i), u"rose", DBPrivileges::KDataEntry());
  };
  {
    // Two administrators come over the network and one, on this thread, works at the host itself.
    // A `std::jthread` is joined when it is destroyed, so the block ends only when all have
    // finished, and the accounts are counted after that.
    std::jthread const first([&] { add(path, u'A'); });
    std::jthread const second([&] { add(path, u'B'); });
    add(file->GetUniversalPath(), u'C');
  }
  for (char16_t const who : {u'A', u'B', u'C'}) {
    for (int i = 0; i < kEach; ++i) {
      // Looks up each of the 150 names in the host's list. An edit that had overwritten the list
      // with an older state would leave a name without a key.
      HBSerialKey<7> const key(file->GetUserAccountCatalog().GetKeyByName(name(who, i)));
      EXPECT_FALSE(key == KUnknown) << static_cast<char>(who) << i;
    }
  }
}

}  // namespace
}  // namespace Velmar
