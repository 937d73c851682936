/*
 * Runs scripts at a host for a guest in the same process, and checks whose rights they have, what
 * comes back, and what stays when a guest, a login or a file goes away. The key of a script
 * chooses what it does: 2 to 5 are special cases, others calculate their parameter. A test that
 * needs a script at work calls number 4 in a second thread, waits until isAtWork is not 0, uses
 * the file user in atWork, and ends it by ScriptFinished or by breaking the connection. These
 * fields are static, so isAtWork must be 0 before each such call.
 */
#include <atomic>
#include <functional>
#include <thread>

#include "../support/WaitFor.h"
#include "DBAuthFile.h"
#include "DBExpressionEnv.h"
#include "DBFileReference.h"
#include "NetHostSession.h"
#include "RCPerformScriptOnHost.h"
#include "SharedShop.h"
#include "vaultine/remote/GuestIndex.h"
#include "vaultine/remote/RCContainerRequests.h"

namespace Velmar {
namespace {

// An application whose scripts are formulas, which it takes for their own names.
class FormulaScript : public RCPerformScriptOnHost {
public:
  using RCPerformScriptOnHost::RCPerformScriptOnHost;
  // Nobody sets it back, so tests compare it with a value taken before.
  static inline int begun = 0;
  // A plain pointer that two threads use: it is written before isAtWork, and read only after
  // isAtWork was seen to be other than 0.
  static inline std::shared_ptr<DBFileUser> atWork;
  static inline std::atomic<int> isAtWork = 0;  // its number

protected:
  // An answer goes out through ScriptFinished under the id of the call. The return value tells
  // whether the script could start, and for a formula it is also the error of the calculation.
  DBError StartScript(int id, bool waits, std::shared_ptr<DBFileUser> const& fileUser,
                      HBSerialKey<7> const& script, unistring const& parameter) override {
    ++begun;
    // The guest is to get more than the number 802: the inner error, the path and the text must
    // arrive too, as TellsWhatHasFailed checks.
    if (script == HBSerialKey<7>(2)) return DBFileError(802, Error(20406), path, u"Report");
    if (script == HBSerialKey<7>(3)) {
      // The script itself ends with 0, but its result has one character more than a million. The
      // guest gets 736 instead.
      ScriptFinished(id, unistring(1'000'001, u'x'), 0);
      return 0;
    }
    if (script == HBSerialKey<7>(4)) {  // goes on until the test ends it
      // The file user comes first. If the number were set before it, the waiting test could take a
      // pointer that is still empty.
      atWork = fileUser;
      isAtWork = id;
      return 0;
    }
    if (script == HBSerialKey<7>(5)) {
      // It never logs in as the guest again, so a test that finds Ann afterwards knows that the
      // host has brought her back.
      DBError const refusal = fileUser->Relogin({u"Admin", u""}, false, 1);
      if (waits) ScriptFinished(id, u"", refusal);
      return refusal;
    }
    // The formula is calculated with the file user of the guest, so functions such as Get (
    // AccountName ) answer for him.
    DBExpressionEnv const formulas(fileUser.get(), KUnknown);
    DBData result;
    DBError const error = formulas.Evaluate(Text(parameter), result);
    if (waits) ScriptFinished(id, result.GetAsText().AsUnistring(), error);
    return error;
  }
  UniversalPath const path{u"/reports/Orders.pdf"};
};

class ScriptOnHostTest : public SharedShop {
protected:
  void SetUp() override {
    SharedShop::SetUp();
    // From here on a call with this opcode is carried out by FormulaScript at the host.
    RCNetworkStack::Get().Register<FormulaScript>(RCPerformScriptOnHost::kOpcode, "Perform Script");
    // The path holds a network address, so remote goes through a connection although the file is
    // open in this process.
    ASSERT_EQ(hers.OpenFileUser(remote, path), 0);
  }
  DBError Run(int script, unistring const& parameter, bool waits = true) {
    return RCPerformScriptOnHost(remote).Call(HBSerialKey<7>(script), parameter, waits, result);
  }
  // As a script that she waits for.
  void DoAtHost(std::function<void(DBFileUser&)> const& work) {
    // Without this the wait below would end at once with the number of the script before.
    FormulaScript::isAtWork = 0;
    // The call returns only when the script has finished, so it needs another thread than the one
    // that finishes it.
    std::thread guest([&] { EXPECT_EQ(Run(4, u""), 0); });
    EXPECT_TRUE(WaitFor([] { return FormulaScript::isAtWork != 0; }));
    // An ASSERT that fails in the work leaves only the work itself. The script is ended below all
    // the same, and the join can't hang for it.
    work(*FormulaScript::atWork);
    FormulaScript::ScriptFinished(FormulaScript::isAtWork, u"", 0);
    guest.join();
    // Otherwise the static pointer would hold the file user beyond the test.
    FormulaScript::atWork = nullptr;
  }
  DBSession hers{DBAuthenticationInfo(u"Ann", u"rose")};
  std::shared_ptr<DBFileUser> remote;
  unistring result;
};

TEST_F(ScriptOnHostTest, RunsWithTheRightsOfItsGuest) {
  EXPECT_EQ(Run(1, u"Get ( AccountName ) & Get ( AccountPrivilegeSetName )"), 0);
  // The name of the account and that of its privilege set, joined by the & of the formula.
  EXPECT_EQ(result, u"Ann[Data Entry Only]");
  int const before = FormulaScript::begun;
  // The formula gives 2, but nobody waits for it, so the result is empty. That it ran at all shows
  // only in the counter.
  EXPECT_EQ(Run(1, u"1 + 1", false), 0);
  EXPECT_EQ(result, u"");
  EXPECT_EQ(FormulaScript::begun, before + 1);
}

// Whether its guest waits for it or not.
TEST_F(ScriptOnHostTest, AnotherLoginEndsWithItsScript) {
  // This is the host's side of her login. She is the only guest of the file, so the first one is
  // hers.
  RefCountedObjPtr<NetGuestFile> const guest =
      DBSession::GetNetHostSession(false)->GetIndex().GetGuests(file->GetSerialNumber()).front();
  auto const who = [&] {
    return guest->GetFileUser().GetUserNameW() + guest->GetFileUser().GetPrivilegeSetNameNonLocalized();
  };
  HBSerialKey<9> const made(7);
  // Only the note matters: no record with this key is made here. Like the node in the temporary
  // file below, it belongs to the guest and must outlast the other login.
  DBAccess::NoteCreatedRow(guest->GetFileUser(), file->GetTableProxy(orders).GetTableKey(), made);
  guest->GetFileUser().GetTableProxy(orders);
  HBPosition own(guest->GetFileUser().GetTempFile(), KNull);
  own.Put(KDescription, unistring(u"kept"));
  for (bool const waits : {true, false}) {
    EXPECT_EQ(Run(5, u"", waits), 0);
    EXPECT_EQ(who(), u"Ann[Data Entry Only]") << waits;
    EXPECT_TRUE(own.NodeExists(KDescription));
    EXPECT_TRUE(
        DBAccess::WasCreatedHere(guest->GetFileUser(), file->GetTableProxy(orders).GetTableKey(), made));
  }
  // One may return by itself, and go on.
  HBSerialKey<9> const next(8);
  // Within the work, own is the file user of the script and hides the position above. The row is
  // noted after the return to Ann, and must be known beside the one from before.
  DoAtHost([&](DBFileUser& own) {
    EXPECT_EQ(own.Relogin({u"Admin", u""}, false, 1), 0);
    EXPECT_EQ(own.Relogin({u"Ann", u"rose"}, false, 1), 0);
    DBAccess::NoteCreatedRow(own, orders, next);
  });
  for (HBSerialKey<9> const& row : {made, next})
    EXPECT_TRUE(DBAccess::WasCreatedHere(guest->GetFileUser(), orders, row));
  DoAtHost([&](DBFileUser& own) {
    // Here the rights change without another login, and must go back to hers as well when the
    // script ends.
    own.SetPrivileges(DBUserAccount(*file, u"Admin").GetKey(), true);
    EXPECT_TRUE(own.HasGlobalAccess());
  });
  EXPECT_EQ(who(), u"Ann[Data Entry Only]");
}

// Whoever sends a text and gets it back changed may have one variable for both, and one object for all of them.
TEST_F(ScriptOnHostTest, OneObjectServesForAllCalls) {
  RCPerformScriptOnHost host(remote);
  for (char16_t const* const name : {u"lamp", u"chair"}) {
    unistring text = u"Upper ( \"" + unistring(name) + u" with a long description\" )";
    // The text is parameter and result at once, so the parameter must have been used up before the
    // result is written over it. The second round shows that nothing of the first is left in the
    // object.
    EXPECT_EQ(host.Call(HBSerialKey<7>(1), text, true, text), 0);
    EXPECT_EQ(text, name == unistring(u"lamp") ? u"LAMP WITH A LONG DESCRIPTION"
                                               : u"CHAIR WITH A LONG DESCRIPTION");
  }
}

TEST_F(ScriptOnHostTest, TellsWhatHasFailed) {
  DBError const error = Run(2, u"");
  ASSERT_EQ(error, 802);
  // The number alone leads to the whole error object. The lines below need it to be a DBFileError,
  // hence the ASSERT.
  auto const* const detail = dynamic_cast<DBFileError const*>(ExtendedError::GetPtr(error));
  ASSERT_NE(detail, nullptr);
  EXPECT_EQ(detail->GetFileError(), 20406);
  EXPECT_EQ(detail->GetPath().GetName(), u"Orders.pdf");
  EXPECT_EQ(detail->GetMiscString(), u"Report");
  // The same length is refused with 513 as a parameter, and with 736 as a result.
  EXPECT_EQ(Run(1, unistring(1'000'001, u'x')), 513);
  EXPECT_EQ(Run(3, u""), 736);
}

// An earlier one has read those that the file had then, and entered others.
TEST_F(ScriptOnHostTest, EachBeginsWithTheGlobalValuesOfTheFile) {
  AddFields({{u"Rate", kDataNumber, DBField::kGlobal}});
  for (char16_t const* const rate : {u"5", u"6"}) {
    DBTransaction transaction;
    DBRecordCursor order(*file, orders, HBSerialKey<9>(1));
    ASSERT_EQ(Put(order, transaction, u"Rate", rate), 0);
    // This makes the value that of the file before the script begins. The scripts must read 5 and
    // then 6, not the 7 which the first one enters.
    ASSERT_EQ(file->GetTableProxy(orders).UploadGlobalRecord(), 0);
    DoAtHost([&](DBFileUser& own) {
      DBTransaction changes;
      DBRecordCursor read(own, orders, HBSerialKey<9>(1));
      EXPECT_EQ(Get(read, u"Rate"), unistring(rate).ToUTF8());
      EXPECT_EQ(Put(read, changes, u"Rate", u"7"), 0);
    });
  }
}

TEST_F(ScriptOnHostTest, EachBeginsWithTheGlobalValuesOfReferredFiles) {
  AddFields({{u"Rate", kDataNumber, DBField::kGlobal}});
  UniversalPath const beside = engine.GetPath("Rates.jkd12");
  // The copy is taken after the field was added, so it has Rate too, still without a value, and
  // the account of Ann.
  ASSERT_EQ(file->Copy(beside), 0);
  std::shared_ptr<DBFileUser> rates;
  ASSERT_EQ(session.OpenFileUser(rates, beside), 0);
  ASSERT_EQ(rates->SetShareable(true), 0);
  DBFileReference reference(*file, KUnknown);
  ASSERT_EQ(reference.Create(), 0);
  ASSERT_EQ(reference.SetName(u"Rates"), 0);
  ASSERT_TRUE(reference.SetUniversalPathListFromString(u"file:Rates"));
  ASSERT_EQ(reference.Commit(), 0);
  // The first script enters 7 in the referred file, and the second must find the field empty
  // again.
  for (int i = 0; i < 2; ++i) {
    DoAtHost([&](DBFileUser& own) {
      std::shared_ptr<DBFileUser> there;
      std::shared_ptr<DBFileUser> referred;
      ASSERT_EQ(own.GetSession().OpenFileUser(there, beside, nullptr, {u"Ann", u"rose"}), 0);
      ASSERT_EQ(own.GetReferencedFileUser(reference.GetKey(), referred), 0);  // and so it stays open
      DBTransaction changes;
      DBRecordCursor order(*referred, orders, HBSerialKey<9>(1));
      EXPECT_EQ(Get(order, u"Rate"), "");
      EXPECT_EQ(Put(order, changes, u"Rate", u"7"), 0);
    });
  }
}

// It hears that its guest has gone, and may still be calculating then.
TEST_F(ScriptOnHostTest, AScriptHasTheFileUserUntilItLetsGo) {
  RCConnectionPtr const host = remote->GetMainFile()->GetConnection();
  FormulaScript::isAtWork = 0;
  std::thread guest([&] { EXPECT_NE(Run(4, u""), 0); });
  EXPECT_TRUE(WaitFor([] { return FormulaScript::isAtWork != 0; }));
  host->Disconnect();
  guest.join();
  // Only when the host no longer counts her does it mean something that the file user still works.
  EXPECT_TRUE(WaitFor([&] { return DBSharing::Get().CountGuests(*file->GetMainFile()) == 0; }));
  std::shared_ptr<DBFileUser> const atWork = std::move(FormulaScript::atWork);
  ASSERT_TRUE(atWork->HasSession());
  DBData result;
  EXPECT_EQ(DBExpressionEnv(atWork.get(), KUnknown).Evaluate(Text(u"Get ( AccountName )"), result), 0);
  EXPECT_EQ(result.GetAsText().AsUnistring(), u"Ann");
}

TEST_F(ScriptOnHostTest, WhoIsLostAmidAnotherLoginStoresWhatSheHasBegun) {
  DBTransaction changes;
  DBRecordCursor order(*remote, orders);
  ASSERT_EQ(order.Create(changes), 0);
  ASSERT_EQ(Put(order, changes, u"Quantity", u"5"), 0);
  FormulaScript::isAtWork = 0;
  std::thread guest([&] { EXPECT_NE(Run(4, u""), 0); });
  EXPECT_TRUE(WaitFor([] { return FormulaScript::isAtWork != 0; }));
  // The connection breaks while the script is logged in as Admin, not as Ann who began the order.
  EXPECT_EQ(FormulaScript::atWork->Relogin({u"Admin", u""}, false, 1), 0);
  remote->GetMainFile()->GetConnection()->Disconnect();
  guest.join();
  EXPECT_TRUE(WaitFor([&] { return DBSharing::Get().CountGuests(*file->GetMainFile()) == 0; }));
  FormulaScript::atWork = nullptr;
  ASSERT_EQ(hers.ReconnectFile(*remote), 0);
  // The transaction has lived on at her side. After the new connection it takes its locks again,
  // and only then commits.
  EXPECT_EQ(changes.RelockRecords(), 0);
  EXPECT_EQ(changes.Commit(), 0);
}

// It may go on for hours, while whoever closes the file by force waits for her. What it may do stays as it is, and nothing else of hers
// begins then.
TEST_F(ScriptOnHostTest, AScriptEndsWhenItsGuestIsPutOut) {
  FormulaScript::isAtWork = 0;
  std::thread guest([&] { EXPECT_EQ(Run(4, u""), kErrorFileClosed); });
  EXPECT_TRUE(WaitFor([] { return FormulaScript::isAtWork != 0; }));
  std::shared_ptr<DBFileUser> const atWork = std::move(FormulaScript::atWork);
  // The script has full access now, which must still be so while its guest is put out.
  atWork->SetPrivileges(atWork->GetUserAccountKey(), true);
  int const before = FormulaScript::begun;
  std::thread next([&] {
    // A variable of its own, since the fixture's result belongs to the first call.
    unistring none;
    EXPECT_EQ(RCPerformScriptOnHost(remote).Call(HBSerialKey<7>(1), u"1", false, none), kErrorFileClosed);
  });
  GuestIndex& index = DBSession::GetNetHostSession(false)->GetIndex();
  NetGuestId const id = index.GetGuests(file->GetSerialNumber()).front()->GetId();
  // One call is at work and one waits behind it. Without this the guest could be put out before
  // the second call has arrived.
  EXPECT_TRUE(WaitFor([&] { return id.connection->GetTransactionCount(id.session) == 2; }));
  std::atomic<bool> isOut = false;
  // Remove must return while the script is still at work, for ScriptFinished comes only later. In
  // a thread of its own it can't block the test if it doesn't.
  std::thread closing([&] { isOut = index.Remove(id); });
  EXPECT_TRUE(WaitFor([&] { return isOut.load(); }));
  EXPECT_TRUE(atWork->IsGivenFullAccess());
  EXPECT_EQ(FormulaScript::begun, before);
  FormulaScript::ScriptFinished(FormulaScript::isAtWork, u"", 0);
  closing.join();
  guest.join();
  next.join();
}

// There this host is a guest himself.
TEST_F(ScriptOnHostTest, AScriptChangesFilesOfOtherHosts) {
  DoAtHost([&](DBFileUser& own) {
    std::shared_ptr<DBFileUser> there;
    ASSERT_EQ(own.GetSession().OpenFileUser(there, path, nullptr, {u"Ann", u"rose"}), 0);
    // The host must not have taken the file that it has open already, or nothing would go over the
    // network.
    ASSERT_TRUE(there->IsRemote());
    DBTransaction changes;
    DBRecordCursor order(*there, orders, HBSerialKey<9>(1));
    EXPECT_EQ(Put(order, changes, u"Quantity", u"5"), 0);
    EXPECT_EQ(changes.Commit(), 0);
  });
  // Read from the host's own file, so the change has really arrived there.
  EXPECT_EQ(Get(DBRecordCursor(*file, orders, HBSerialKey<9>(1)), u"Quantity"), "5");
}

TEST_F(ScriptOnHostTest, WhoClosesAFileForAnotherHostLeavesThatOnesGuestsAlone) {
  DBSession others;
  std::shared_ptr<DBFileUser> branch;
  ASSERT_EQ(others.CreateFileUser(branch, engine.GetPath("Branch.jkd12")), 0);
  AddAccount(*branch, u"Ann", u"rose", DBPrivileges::KDataEntry());
  LetGuestsIn(*branch);
  ASSERT_EQ(branch->SetShareable(true), 0);
  UniversalPath toBranch;
  MakePathFromNetAddress(toBranch, address, u"Branch");
  ASSERT_EQ(DBAuthFileCatalog::AddAuthorization(*file, *branch), 0);
  DBFileReference reference(*file, KUnknown);
  ASSERT_EQ(reference.Create(), 0);
  ASSERT_EQ(reference.SetName(u"Branch"), 0);
  ASSERT_TRUE(reference.SetUniversalPathListFromString(toBranch.GetUserEntryFormat()));
  ASSERT_EQ(reference.Commit(), 0);
  DoAtHost([&](DBFileUser& own) {
    std::shared_ptr<DBFileUser> there;
    std::shared_ptr<DBFileUser> referred;
    ASSERT_EQ(own.GetSession().OpenFileUser(there, toBranch, nullptr, {u"Ann", u"rose"}), 0);
    EXPECT_EQ(own.GetReferencedFileUser(reference.GetKey(), referred), 0);  // and so it stays open
  });
  GuestIndex& index = DBSession::GetNetHostSession(false)->GetIndex();
  EXPECT_EQ(index.CountGuests(branch->GetSerialNumber()), 1u);
  constexpr std::uint32_t kIsClosed = 96;
  // Only the guests of Branch are told. Those of the shop must keep their file.
  for (auto const& guest : index.GetGuests(branch->GetSerialNumber()))
    guest->Tell(kIsClosed, u"", u"We close", 0);
  // The first answer takes the news there, the second one brings what is left for her.
  for (int i = 0; i < 2; ++i) {
    EXPECT_EQ(Run(1, u"1 + 1"), 0);
    hers.ProcessMessages();
  }
  EXPECT_TRUE(remote->HasFile());
  EXPECT_EQ(index.CountGuests(branch->GetSerialNumber()), 0u);  // nobody waits for her
}

// Whether somebody may have a picture depends on what the others of his process may see.
TEST_F(ScriptOnHostTest, AScriptKeepsNobodyElseWaitingForPictures) {
  DBSession his(DBAuthenticationInfo(u"Ann", u"rose"));
  std::shared_ptr<DBFileUser> there;
  ASSERT_EQ(his.OpenFileUser(there, path), 0);
  FormulaScript::isAtWork = 0;
  std::thread guest([&] { EXPECT_EQ(Run(4, u""), 0); });
  EXPECT_TRUE(WaitFor([] { return FormulaScript::isAtWork != 0; }));
  std::atomic<bool> hasAnswer = false;
  // If the call were held up behind the script, only this thread would hang: the wait below would
  // fail, and the script would still be ended.
  std::thread reader([&] {
    DBFile const& shared = *there->GetMainFile();
    RCVerifyContainer call(shared.GetConnection(), his.GetSessionID(), shared.GetRemoteSerialNumber());
    // Any error will do. What counts is that it comes while the script is at work.
    EXPECT_NE(call.Call({orders, HBSerialKey<5>(1)}, false), 0);  // there is none
    hasAnswer = true;
  });
  EXPECT_TRUE(WaitFor([&] { return hasAnswer.load(); }));
  FormulaScript::ScriptFinished(FormulaScript::isAtWork, u"", 0);
  guest.join();
  reader.join();
  FormulaScript::atWork = nullptr;
}

}  // namespace
}  // namespace Velmar
