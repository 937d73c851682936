#include <atomic>
#include <chrono>
#include <fstream>
#include <future>
#include <thread>

#include "../records/TempTable.h"
#include "DBContainerPlace.h"
#include "DBNotifications.h"
#include "DBPassword.h"
#include "DBQueryProgram.h"
#include "Desk.h"
#include "GuestPictures.h"
#include "Liar.h"
#include "NetHostSession.h"
#include "support/Digits.h"
#include "vaultine/locks/DBLock.h"
#include "vaultine/locks/DBLockMgr.h"
#include "vaultine/records/CommitParts.h"
#include "vaultine/remote/DBRemoteQueryProgram.h"
#include "vaultine/remote/GuestIndex.h"
#include "vaultine/remote/RCCommitRecords.h"
#include "vaultine/remote/RCContainerCalls.h"
#include "vaultine/remote/RCDownload.h"
#include "vaultine/remote/RCDownloadFromTemp.h"
#include "vaultine/remote/RCHostTimeStamp.h"
#include "vaultine/remote/RCLogin.h"
#include "vaultine/remote/RCOpen.h"
#include "vaultine/remote/RCUpload.h"
#include "vaultine/remote/TakenRoom.h"
#include "vaultine/schema/DBTableFacts.h"
#include "vaultine/schema/RCSerialize.h"
#include "vaultine/storage/HPage.h"

namespace Velmar {
namespace {

// What a guest's process may send, whatever it is.
class ForgingGuestTest : public GuestPictures {
protected:
  void SetUp() override {
    GuestPictures::SetUp();
    DBPrivileges set(*file, KUnknown);
    AllowRecords(set, orders, {DBAccess::kView, DBAccess::kEdit, DBAccess::kCreate});
    set.SetFieldAccess(orders, KeyOf(u"Secure"), DBAccessLevel::kNone);
    set.SetFieldAccess(orders, KeyOf(u"Open"), DBAccessLevel::kReadOnly);
    ASSERT_EQ(set.Commit(), 0);
    AddGuest(u"Eve", u"pear", set.GetKey());
    for (auto const& [field, bytes] :
         {std::pair(u"Inside", "seen"), {u"Secure", "secret"}, {u"Open", "open"}})
      ASSERT_EQ(Change(*file, field, bytes), 0);
    ASSERT_EQ(eve.OpenFileUser(remote, path), 0);
  }
  HBSerialKey<5> KeyOf(char16_t const* field) const {
    return HBSerialKey<5>(FieldOf(DBRecordCursor(*file, orders), field).GetKey());
  }
  // Sends the picture that is hidden from him as the global value "Logo", and answers where it lies.
  HBKey<15> SendLogo(DBProgramPosition& program) {
    DBData picture;
    std::string tree;
    HBKey<15> sent;
    HBPosition values;
    picture.Clear(kDataContainer);
    picture.GetBinaryData(true).Reset(file.get(), orders, HBSerialKey<5>(2));
    picture.SaveReference(HBKey<15>(KeyOf(u"Logo")), tree);
    program.GetNextUploadDataKey(sent);
    program.GetDataPosition(values, sent);
    values.SetAnchor(HBPosition(values), KGlobal);
    values.PutTrees(tree);
    return sent;
  }
  template <class Call>
  Call Make() const {
    return Call(RCConnectionPtr(remote->GetHost()->GetConnection()), eve.GetSessionID(),
                remote->GetHost()->GetFileId());
  }
  std::string Download(DBHostContainers::Stream const& stream) const {
    auto call = Make<RCDownloadFile>();
    std::string_view data;
    Error const error = call.Call(stream, 0, 1000, data);
    return error == 0 ? std::string(data) : "#" + std::to_string(error.GetCode());
  }
  DBHostContainers::Stream Name(std::uint64_t entry) const {
    DBHostContainers::Stream stream{orders, HBSerialKey<5>(entry), QuadChar::kType_JPEG, 1000};
    auto const stored =
        std::dynamic_pointer_cast<StoredContainer>(DBContainerStore::Get().Hold(*file, orders, stream.entry));
    for (StoredContainer::File const& place : stored->GetFiles()) {
      stream.baseFolder = 1;
      stream.folder = place.folder;
      stream.name = place.name;
    }
    return stream;
  }

  DBSession eve{DBAuthenticationInfo(u"Eve", u"pear")};
  std::shared_ptr<DBFileUser> remote;
};

TEST_F(ForgingGuestTest, GetsWhatHisFieldsShow) {
  EXPECT_EQ(Look(*remote, u"Inside"), "seen");
  EXPECT_EQ(Look(*remote, u"Open"), "open");
  EXPECT_EQ(Download(Name(1)), "seen");
  EXPECT_EQ(Download(Name(2)), "#100");
  EXPECT_EQ(Download(Name(3)), "open");
  DBHostContainers::Stream other = Name(3);
  other.entry = HBSerialKey<5>(1);
  EXPECT_EQ(Download(other), "#826") << "by the name of another entry's file";
  other = Name(3);
  other.folder = u"../../../../../../etc/";
  other.name = u"passwd";
  EXPECT_EQ(Download(other), "#826");
  EXPECT_EQ(Download({orders, HBSerialKey<5>(99), QuadChar::kType_JPEG, 1000}), "#100");

  auto const download = [&](HBAbstractKey const& place) {
    HBTempPosition got;
    HBPosition::NodeState state = HBPosition::kNoNode;
    EXPECT_EQ(Make<RCDownloadFromHost>().Call(place, got, place, state), 0);
    return state;
  };
  HBKey<255> const items = LibraryEntry::GetItemsPath(orders);
  EXPECT_EQ(download(LibraryEntry::GetPath(orders, HBSerialKey<5>(1))), HBPosition::kBranchNode);
  HBKey<255> library(orders);
  library.Append(KLibrary);
  for (HBKey<255> const& place : {LibraryEntry::GetPath(orders, HBSerialKey<5>(2)), items, library,
                                  LibraryEntry::GetIndexPath(orders), HBKey<255>(orders)})
    EXPECT_EQ(download(place), HBPosition::kNoNode) << place.KeyToText().ToUTF8();
  std::string wanted;
  HNode::AppendTo(wanted, HSubKey(HBSerialKey<5>(2).GetKeyString() + 1), {});
  HBLooseNodes got;
  EXPECT_EQ(Make<RCDownloadList>().Call(items, wanted, got), 9);
}

// What a script at the host has copied is in no table that his account names.
TEST_F(ForgingGuestTest, GetsNothingOfTheHostsTemporaryTables) {
  DBFieldSpec const spec = MakeTempTable(*file, 0, kDataContainer);
  HBSerialKey<5> const table(spec.GetTableKey());
  DBTransaction transaction;
  DBRecordCursor copy(*file, table);
  DBData secret;
  ASSERT_EQ(GetValue(DBRecordCursor(*file, orders, HBSerialKey<9>(1)), u"Secure", secret), 0);
  ASSERT_EQ(copy.Create(transaction), 0);
  ASSERT_EQ(copy.PutData(transaction, secret, spec, DBField(*file, spec)), 0);
  ASSERT_EQ(transaction.Commit(), 0);
  HBSerialKey<5> const entry(1);
  ASSERT_TRUE(DBContainerStore::Get().Hold(*file, table, entry));
  EXPECT_EQ(Download({table, entry, QuadChar::kType_JPEG, 1000}), "#100");
  for (HBKey<255> const& place : {HBKey<255>(table), LibraryEntry::GetPath(table, entry)}) {
    HBTempPosition got;
    HBPosition::NodeState state = HBPosition::kNoNode;
    EXPECT_EQ(Make<RCDownloadFromHost>().Call(place, got, place, state), 0);
    EXPECT_EQ(state, HBPosition::kNoNode);
  }
}

// Nodes that a list names come as they do by themselves.
TEST_F(ForgingGuestTest, GetsNoDigestOfAPassword) {
  HBKey<30> accounts(KUserAccounts);
  accounts.Append(KItems);
  HBKey<30> own(accounts);
  own.Append(remote->GetUserAccountKey());
  HBKey<30> place(own);
  place.Append(KRequests);
  char digest[255];
  std::uint32_t size = 0;
  HBPosition(file->GetMainFile(), KNull).Get(place, digest, size, sizeof digest);
  ASSERT_GT(size, 0u);
  auto const download = [&](HBAbstractKey const& parent, HBAbstractKey const& name) {
    std::string wanted;
    HNode::AppendTo(wanted, HSubKey(name.GetKeyString() + 1), {});
    HBLooseNodes got;
    EXPECT_EQ(Make<RCDownloadList>().Call(parent, wanted, got), 0);
    if (got.place) got.place->ReadTree(name, got.trees, 1 << 20);
    return got.trees;
  };
  std::string const account = download(accounts, remote->GetUserAccountKey());
  EXPECT_NE(account.find("Eve"), std::string::npos);
  for (std::string const& got : {account, download(own, KRequests)})
    EXPECT_EQ(got.find(std::string(digest, size)), std::string::npos);
}

// Asks for a node, and sends others along as if they belonged below it.
class AskingWithData final : public RCUploadDownload {
public:
  AskingWithData(RCConnectionPtr const& connection, std::int8_t opcode, std::uint32_t session,
                 std::int32_t file, HBAbstractKey const& key, std::uint32_t room = 1048876)
      : RCUploadDownload(connection, opcode, room, session, file), mKey(key) {}
  Error Call(HBPosition const* sent) {
    HBTempPosition back;
    return Exchange(sent, &back);
  }
  std::function<void()> afterFirst;

private:
  void PushRequest() override { Push(mKey); }
  void PopResult() override {
    if (GetOpCode() == 90) Pop<std::uint16_t>();
    Pop<std::uint8_t>();
    Pop<std::uint16_t>();
    if (afterFirst && CountPieces() == 1) afterFirst();
  }
  HBKey<255> const mKey;
};

// The next piece of a long answer is asked for after a logout.
TEST_F(ForgingGuestTest, HearsNoMoreAfterHisLogout) {
  AddOrder(unistring(3'000'000, u'x'), u"1", u"1");
  HBKey<30> record;
  record.Concat(orders, KItems, HBSerialKey<9>(3));
  for (bool const leaves : {false, true}) {
    AskingWithData call(RCConnectionPtr(remote->GetHost()->GetConnection()), 90, eve.GetSessionID(),
                        remote->GetHost()->GetFileId(), record);
    call.afterFirst = [&] {
      if (leaves) {
        EXPECT_EQ(eve.CloseFileUser(remote), 0);
      }
    };
    EXPECT_EQ(call.Call(nullptr) != 0, leaves);
  }
}

// Or when somebody has taken his rights away.
TEST_F(ForgingGuestTest, HearsNoMoreThanHeMayByThen) {
  AddOrder(unistring(3'000'000, u'x'), u"1", u"1");
  HBKey<30> record;
  record.Concat(orders, KItems, HBSerialKey<9>(3));
  DBPrivileges set(*file, KUnknown);
  auto const setRows = [&](DBAccess::RowLevel level) {
    DBAccess access;
    access.SetRowAccessLevel(DBAccess::kView, level);
    access.SetDefaultFieldAccess(DBAccessLevel::kReadOnly);
    set.SetTableAccess(orders, access);
    EXPECT_EQ(set.Commit(), 0);
  };
  ASSERT_EQ(set.Create(), 0);
  ASSERT_EQ(set.SetName(u"Readers"), 0);
  setRows(DBAccess::kAllRows);
  AddGuest(u"Fay", u"plum", set.GetKey());
  ASSERT_EQ(eve.CloseFileUser(remote), 0);
  DBSession fay(DBAuthenticationInfo(u"Fay", u"plum"));
  ASSERT_EQ(fay.OpenFileUser(remote, path), 0);
  for (bool const loses : {false, true}) {
    AskingWithData call(RCConnectionPtr(remote->GetHost()->GetConnection()), 15, fay.GetSessionID(),
                        remote->GetHost()->GetFileId(), record);
    call.afterFirst = [&] {
      if (!loses) return;
      EXPECT_EQ(set.Open(), 0);
      setRows(DBAccess::kNoRows);
    };
    EXPECT_EQ(call.Call(nullptr) != 0, loses);
  }
}

// Those that are under way stay, however long ago they have begun.
TEST_F(ForgingGuestTest, BeginsNoTransfersWithoutEnd) {
  RCConnectionPtr const connection = Connect();
  std::uint64_t const underWay = connection->StorePositionAllocation(std::make_shared<HBPosition>());
  auto position = std::make_shared<HBPosition>();
  std::weak_ptr<HBPosition> const idle = position;
  std::uint64_t number = connection->StorePositionAllocation(std::move(position));
  EXPECT_TRUE(connection->GetStoredPosition(underWay));
  for (int i = 0; i < 999; ++i) number = connection->StorePositionAllocation(std::make_shared<HBPosition>());
  EXPECT_TRUE(idle.expired());
  EXPECT_TRUE(connection->GetStoredPosition(number));
  EXPECT_TRUE(connection->GetStoredPosition(underWay));
}

// What he has sent for a commit stays until then.
TEST_F(ForgingGuestTest, FillsNoDisk) {
  HBKey<30> record;
  record.Concat(orders, KItems, HBSerialKey<9>(1));
  HBTempPosition values;
  values.Put(KeyOf(u"Customer"), unistring(u"Eve"));
  auto const send = [&] {
    return RCUploadToHost(*remote).Call(values, KNull, record, RCUploadToHost::kTemporary);
  };
  EXPECT_EQ(send(), 0);
  std::uint64_t const usual = DBSession::GetMinDiskSpaceForWrites();
  DBSession::SetMinDiskSpaceForWrites(std::uint64_t{1} << 62);
  Error const shortOne = send();
  values.Put(KeyOf(u"Customer"), unistring(3'000'000, u'x'));
  Error const longOne = send();
  DBSession::SetMinDiskSpaceForWrites(usual);
  EXPECT_NE(shortOne, 0);
  EXPECT_NE(longOne, 0);
  EXPECT_EQ(send(), 0);
}

// Asks for an answer of some megabytes, and never for more than its first piece.
class AskingInVain final : public RCUploadDownload {
public:
  AskingInVain(RCConnectionPtr const& connection, std::uint32_t session, std::int32_t file)
      : RCUploadDownload(connection, 86, 1048876, session, file) {}
  Error Call() {
    HBTempPosition place;
    HBTempPosition answer;
    DBProgramPosition program;
    program.SetRootPosition(place, KIndex);
    HBKey<15> sent;
    program.GetNextUploadDataKey(sent);
    HBPosition data;
    program.GetDataPosition(data, sent);
    data.Put(KBegin, unistring(900'000, u'x'));
    for (int i = 0; i < 3; ++i) {
      HBPosition copy;
      HBSerialKey<5> number;
      HBKey<15> to;
      program.GetNextDownloadDataKey(to);
      program.CreateNextInstruction(DBQueryProgram::kCopyNodeOp, copy, number);
      copy.Put(KSrc, sent);
      copy.Put(KDest, to);
    }
    return Exchange(&program.GetRoot(), &answer);
  }

private:
  void PopResult() override { SetFailed(); }
};

// Whatever he begins and doesn't end: each line has its share.
TEST_F(ForgingGuestTest, LeavesOthersRoomOnTheDisk) {
  constexpr std::uint64_t kMoreThanAny = std::uint64_t{1} << 60;
  RCConnection& line = DBSession::GetNetHostSession(false)
                           ->GetIndex()
                           .GetGuests(file->GetSerialNumber())
                           .front()
                           ->GetConnection();
  std::atomic<std::uint64_t> const& taken = *line.GetTakenRoom();
  HBKey<30> record;
  record.Concat(orders, KItems, HBSerialKey<9>(1));
  HBTempPosition values;
  values.Put(KeyOf(u"Customer"), unistring(3'000'000, u'x'));
  auto const send = [&] {
    return RCUploadToHost(*remote).Call(values, KNull, record, RCUploadToHost::kTemporary);
  };
  EXPECT_EQ(taken, 0u);
  EXPECT_EQ(send(), 0);
  std::uint64_t const sent = taken;
  EXPECT_GE(sent, 3'000'000u);
  for (int i = 0; i < 2; ++i) EXPECT_NE(Make<AskingInVain>().Call(), 0);
  EXPECT_GE(taken, sent + 5'000'000);
  {
    TakenRoom all(line);
    all.Add(kMoreThanAny);
    EXPECT_NE(send(), 0);
    EXPECT_EQ(taken, sent + kMoreThanAny) << "what nobody has fetched goes first";
  }
  EXPECT_EQ(send(), 0);
  {
    RCNetworkStack::Get().SetNewConnectionPerBind(true);
    DBSession second(DBAuthenticationInfo(u"Eve", u"pear"));
    std::shared_ptr<DBFileUser> same;
    RCNetAddress elsewhere(u"127.0.0.3");
    elsewhere.SetPort(address.GetPort());
    MakePathFromNetAddress(path, elsewhere, u"Shop");
    ASSERT_EQ(second.OpenFileUser(same, path), 0);
    RCNetworkStack::Get().SetNewConnectionPerBind(false);
    auto const guests = DBSession::GetNetHostSession(false)->GetIndex().GetGuests(file->GetSerialNumber());
    auto const other = std::find_if(guests.begin(), guests.end(),
                                    [&](auto const& guest) { return &guest->GetConnection() != &line; });
    ASSERT_NE(other, guests.end());
    TakenRoom all((*other)->GetConnection());
    all.Add(kMoreThanAny);
    EXPECT_EQ(send(), 0) << "whoever shares his address needs little";
    TakenRoom more(line);
    more.Add(16 << 20);
    EXPECT_NE(send(), 0) << "he has several lines";
  }
  EXPECT_EQ(send(), 0);
  EXPECT_EQ(eve.CloseFileUser(remote), 0);
  EXPECT_EQ(taken, 0u);
}

// He may ask for more than can ever be done. Nobody waits for that when he has gone.
TEST_F(ForgingGuestTest, LeavesNoQuestionsBehind) {
  RefCountedObjPtr<NetGuestFile> const guest =
      DBSession::GetNetHostSession(false)->GetIndex().GetGuests(file->GetSerialNumber()).front();
  HBTempPosition place;
  DBProgramPosition program;
  program.SetRootPosition(place, KIndex);
  HBKey<15> answer;
  program.GetNextDownloadDataKey(answer);
  for (int i = 0; i < 2; ++i)
    program.AddInstruction(DBQueryProgram::kSimpleFindOp, *remote, orders, KUpload, answer);

  struct Leaving final : TaskHandler {
    explicit Leaving(NetGuestFile& who) : guest(who) {}
    bool Continue(Task&) override {
      if (!thread.joinable()) thread = std::thread([this] { guest.Detach(); });
      while (!guest.IsLeaving()) std::this_thread::yield();
      return true;
    }
    NetGuestFile& guest;
    std::thread thread;
  } leaving(*guest);
  {
    NetGuestFile::Turn const turn(*guest);
    Thread::CurrentThread()->SetTaskHandler(&leaving);
    EXPECT_EQ(RunForGuest(*guest, program.GetRoot()), kErrorCancelled);
    Thread::CurrentThread()->SetTaskHandler(nullptr);
  }
  leaving.thread.join();
}

// What he tells of himself stays as long as his login.
TEST_F(ForgingGuestTest, TellsNoLongStories) {
  RCConnectionPtr const connection = Connect();
  RCOpen::File opened;
  ASSERT_EQ(RCOpen(connection).Call(path, u"qnapp", opened), 0);
  DBFile const& main = *file->GetMainFile();
  PasswordHash hash(DBPassword::kHashSize);
  ASSERT_EQ(PasswordHash::ComputePasswordHash(ToDigits(main.GetRndSeed() + main.InternalCreation()),
                                              connection->GetConnectionKey().GetBytes(),
                                              DBPassword::kSaltSize, DBPassword::GetPepper(), 1, hash),
            0);
  TestFolder const folder;
  std::ofstream(folder.GetPath() + "/diary") << "rosebud";
  unistring const story = unistring::FromUTF8(folder.GetPath()) + unistring(20'000, u'/');
  constexpr std::uint32_t kSession = 7777;
  RCTransaction login(connection, 80, 1 << 20, kSession, 0);
  login.Push(std::uint16_t{0});
  login.Push(std::uint8_t{0});
  for (int i = 0; i < GuestEnvironment::kSystemVersion; ++i) login.Push(story);
  login.Push(kCallVersion);
  login.PushEncrypt(hash, nullptr, 0);
  for (char16_t const* const secret : {u"qnapp", u"pear", u"Eve"}) login.PushEncrypt(hash, unistring(secret));
  for (int i = GuestEnvironment::kSystemVersion; i < GuestEnvironment::kValues; ++i) login.Push(story);
  login.Push(story);  // the name of his session
  login.Push(std::uint8_t{RCLogin::kNew});
  login.Push(opened.number);
  ASSERT_EQ(login.Send(), 0);
  EXPECT_EQ(login.Pop<std::uint16_t>(), 0);
  auto const guests = DBSession::GetNetHostSession(false)->GetIndex().GetGuests(opened.number);
  auto const guest = std::find_if(guests.begin(), guests.end(),
                                  [](auto const& each) { return each->GetId().session == kSession; });
  ASSERT_NE(guest, guests.end());
  EXPECT_EQ((*guest)->GetUserName().size(), 200u);
  for (std::size_t i = 0; i < GuestEnvironment::kValues; ++i)
    EXPECT_EQ((*guest)->GetEnvironment().values[i].size(), GuestEnvironment::kKinds[i].mostBytes);
  // His documents are not here.
  DBData documents;
  EXPECT_EQ((*guest)->GetFileUser().GetValue(1093, nullptr, 1, documents), 0);
  EXPECT_TRUE(documents.IsEmpty()) << documents.GetAsText().AsUnistring().ToUTF8();
}

// Not even somebody who has a password, and could otherwise make the file one that nobody can open any more.
TEST_F(ForgingGuestTest, WritesNothingWithQuestions) {
  RCConnectionPtr const connection = Connect();
  RCOpen::File opened;
  ASSERT_EQ(RCOpen(connection).Call(path, u"qnapp", opened), 0);
  HBTempPosition sent;
  std::uint32_t const creation = file->GetMainFile()->InternalCreation();
  sent.PutSwapped(KModified, creation + 1);
  static_cast<void>(AskingWithData(connection, 90, 5, opened.number, KStatus).Call(&sent));
  HBKey<5> place;
  place.Concat(KStatus, KModified);
  std::uint32_t now = 0;
  HBPosition(file->GetMainFile(), KNull).GetSwapped(place, now);
  EXPECT_EQ(now, creation);

  HBKey<30> record;
  record.Concat(orders, KItems, HBSerialKey<9>(1));
  HBTempPosition name;
  name.Put(KeyOf(u"Customer"), unistring(u"Eve"));
  static_cast<void>(AskingWithData(RCConnectionPtr(remote->GetHost()->GetConnection()), 15,
                                   eve.GetSessionID(), opened.number, record)
                        .Call(&name));
  EXPECT_EQ(Get(DBRecordCursor(*file, orders, HBSerialKey<9>(1)), u"Customer"), "Ann");
}

// Somebody else's new record lies under the number that he was given for it, whenever he commits it.
TEST_F(ForgingGuestTest, CreatesNoRecordsInPlaceOfOthers) {
  Guest ann;
  Open(ann);
  auto const getPath = [&](std::uint64_t row) {
    HBKey<30> path;
    path.Concat(orders, KItems, HBSerialKey<9>(row));
    return path;
  };
  auto const lock = [&](DBLockUser const& user, DBFileUser const& by, std::uint64_t row) {
    return DBLockMgr::Get().Lock(kDBLockW, user, DBLock::MakePath(by, getPath(row)), 0, nullptr);
  };
  auto const create = [&](std::uint64_t row) {
    HBKey<30> const path = getPath(row);
    HBTempPosition held;
    HBTempPosition records;
    HBPosition record;
    std::uint8_t const state = DBTransaction::kNew;
    held.Put(path, &state, 1);
    record.PutAnchor(records, path);
    record.Put(KeyOf(u"Customer"), unistring(u"Eve"));
    RCCommitRecords call(*remote);
    EXPECT_TRUE(call.Bring(records));
    return call.Call(7, held, false);
  };
  GuestIndex& index = DBSession::GetNetHostSession(false)->GetIndex();
  std::int32_t const number = file->GetSerialNumber();
  for (DBFileUser* const owner : {file.get(), ann.file.get()}) {
    // Before anybody has it she is refused, too.
    std::uint64_t const next =
        file->GetTableProxy(orders).GetFacts().TakeRowIds(file->GetMainFile(), orders, 0);
    for (std::uint64_t ahead = next; ahead < next + 9; ++ahead)
      EXPECT_EQ(lock(DBLockUser(*remote, 7), *remote, ahead), kErrorLockConflict);
    DBTransaction changes;
    DBRecordCursor order(*owner, orders);
    ASSERT_EQ(order.Create(changes), 0);
    ASSERT_EQ(Put(order, changes, u"Customer", u"Cem"), 0);
    std::uint64_t const row = order.GetRowKey().GetValue();
    EXPECT_NE(create(row), 0);
    EXPECT_EQ(lock(DBLockUser(*remote, 7), *remote, row), kErrorLockConflict);
    EXPECT_NE(create(row), 0);
    if (owner == ann.file.get()) {
      // Nor does a lock help her that she has got all the same.
      RCConnection& line = index.GetGuests(number).front()->GetConnection();
      EXPECT_EQ(lock(DBLockUser(eve.GetSessionID(), 7, &line, true), *file, row), 0);
      EXPECT_NE(create(row), 0);
    }
    EXPECT_EQ(changes.Commit(), 0);
    EXPECT_EQ(Get(DBRecordCursor(*file, orders, HBSerialKey<9>(row)), u"Customer"), "Cem");
  }

  // Who is lost comes back for hers.
  DBTransaction changes;
  DBRecordCursor order(*ann.file, orders);
  ASSERT_EQ(order.Create(changes), 0);
  ASSERT_EQ(Put(order, changes, u"Customer", u"Dora"), 0);
  for (GuestIndex::Guest const& guest : index.GetGuests(number)) {
    if (guest->GetId().session == ann.session.GetSessionID()) index.Remove(guest->GetId(), true);
  }
  std::uint64_t const row = order.GetRowKey().GetValue();
  EXPECT_EQ(lock(DBLockUser(*remote, 7), *remote, row), kErrorLockConflict);
  EXPECT_EQ(changes.Commit(), kErrorHostLost);
  EXPECT_EQ(ann.session.ReconnectFile(*ann.file), 0);
  EXPECT_EQ(changes.RelockRecords(), 0);
  EXPECT_EQ(changes.Commit(), 0);
  EXPECT_EQ(lock(DBLockUser(*remote, 7), *remote, row), 0) << "now it is a record like others";
}

// Values of fields that there are not would stay in the file for ever.
TEST_F(ForgingGuestTest, PutsNothingBesideTheFields) {
  HBKey<30> path;
  path.Concat(orders, KItems, HBSerialKey<9>(2));
  DBLock lock(DBLockUser(*remote, 7), DBLock::MakePath(*remote, path), kDBLockW);
  ASSERT_EQ(lock.Lock(0), 0);
  HBKey<10> second(KeyOf(u"Customer"));
  DBFieldSpec::AppendRepetition(second, 2);
  HBTempPosition held;
  HBTempPosition records;
  HBPosition fields;
  HBPosition record;
  fields.PutAnchor(held, path);
  record.PutAnchor(records, path);
  for (HBKey<10> const& key :
       {HBKey<10>(KeyOf(u"Customer")), second, HBKey<10>(HBSerialKey<5>(99)), HBKey<10>(KModCount)}) {
    fields.Put(key, nullptr, 0);
    record.Put(key, unistring(u"Eve"));
  }
  RCCommitRecords call(*remote);
  EXPECT_TRUE(call.Bring(records));
  EXPECT_EQ(call.Call(7, held, false), 0);
  HBPosition stored;
  ASSERT_TRUE(stored.GetAnchor(file->GetMainFile(), path));
  EXPECT_TRUE(stored.NodeExists(KeyOf(u"Customer")));
  EXPECT_FALSE(stored.NodeExists(second));
  EXPECT_FALSE(stored.NodeExists(HBSerialKey<5>(99)));
  // How often it was changed the host counts himself. Two counts in one record were a damaged file.
  HBSerialKey<9> changes;
  stored.Get(KModCount, changes);
  EXPECT_EQ(changes.GetValue(), 1u);
  EXPECT_EQ(file->GetMainFile()->Verify(nullptr), 0);
}

// He may neither lead the numbers back nor change what a record has begun with, though both come from his process.
TEST_F(ForgingGuestTest, ChangesNothingThatOnlyNewRecordsGet) {
  AddFields({{u"Maker", kDataText, DBField::kEnterVariable, 0, nullptr, 1, DBField::kCreatorAccount},
             {u"Changer", kDataText, DBField::kEnterVariable, 0, nullptr, 1, DBField::kModifierAccount}});
  DBPrivileges set(*file, remote->GetPrivileges()->GetKey());
  ASSERT_EQ(set.Open(), 0);
  for (char16_t const* const field : {u"Number", u"Maker", u"Changer"})
    set.SetFieldAccess(orders, KeyOf(field), DBAccessLevel::kReadOnly);
  ASSERT_EQ(set.Commit(), 0);
  eve.ProcessNotifications();
  HBKey<30> path;
  path.Concat(orders, KItems, HBSerialKey<9>(1));
  auto const change = [&](char16_t const* field) {
    DBLock lock(DBLockUser(*remote, 7), DBLock::MakePath(*remote, path), kDBLockW);
    EXPECT_EQ(lock.Lock(0), 0);
    HBTempPosition held;
    HBTempPosition records;
    HBPosition fields;
    HBPosition record;
    fields.PutAnchor(held, path);
    fields.Put(KeyOf(field), nullptr, 0);
    record.PutAnchor(records, path);
    record.Put(KeyOf(field), unistring(u"7"));
    RCCommitRecords call(*remote);
    EXPECT_TRUE(call.Bring(records));
    Error const error = call.Call(7, held, false);
    static_cast<void>(lock.Unlock(0));
    return error == 0;
  };
  EXPECT_TRUE(change(u"Changer"));
  EXPECT_FALSE(change(u"Maker"));
  EXPECT_FALSE(change(u"Number"));

  DBTransaction changes;
  DBRecordCursor order(*remote, orders);
  ASSERT_EQ(order.Create(changes), 0);
  ASSERT_EQ(changes.Commit(), 0);
  EXPECT_EQ(Get(order, u"Number") + Get(order, u"Maker"), "3Eve");
  unistring number;
  for (std::int32_t const step : {-2, 1000}) {
    EXPECT_EQ(
        RCSerialize::NextSerialValue(*remote, orders, KeyOf(u"Number"), number, step, RCSerialize::kAdvance),
        0);
  }
  AddOrder(u"Cem", u"1", u"1");
  EXPECT_EQ(GetOrders(*file).back(), "6 Cem 1 x 1 = 1");
}

// How long the answer may be is the guest's word, too.
TEST_F(ForgingGuestTest, GetsNoMoreThanHasRoom) {
  AddOrder(unistring(300'000, u'x'), u"1", u"1");
  HBKey<30> record;
  record.Concat(orders, KItems, HBSerialKey<9>(3));
  RCConnectionPtr const host(remote->GetHost()->GetConnection());
  AskingWithData call(host, 15, eve.GetSessionID(), remote->GetHost()->GetFileId(), record, 200);
  EXPECT_NE(call.Call(nullptr), 0);
  EXPECT_EQ(Look(*remote, u"Inside"), "seen");
}

HBKey<255> MakeLongKey(HBAbstractKey const& below) {
  std::string const bytes(200, 'a');
  HBKey<255> key(bytes.data(), 200);
  key.Append(below);
  return key;
}

// What a host hears when it asks him for his variables.
class OddVariables final : public RCDownloadFromHost {
public:
  using RCDownloadFromHost::RCDownloadFromHost;
  static inline std::atomic<int> asked{0};

private:
  std::shared_ptr<HBPosition> PrepareTransfer() override {
    ++asked;
    auto sent = std::make_shared<HBTempPosition>();
    sent->Put(MakeLongKey(KName), unistring(u"$$Who"));
    SetState(HBPosition::kBranchNode);
    return sent;
  }
};

TEST_F(ForgingGuestTest, NamesInAnyLength) {
  HBKey<255> place(orders);
  place.Append(KItems, MakeLongKey(KNull));
  HBTempPosition got;
  HBPosition::NodeState state = HBPosition::kNoNode;
  EXPECT_EQ(Make<RCDownloadFromHost>().Call(place, got, KIndex, state), 0);
  EXPECT_EQ(state, HBPosition::kNoNode);

  DBPrivileges set(*file, remote->GetPrivileges()->GetKey());
  ASSERT_EQ(set.Open(), 0);
  DBAccess access(*remote, orders);
  access.SetRowAccessLevel(DBAccess::kEdit, DBAccess::kLimitedRows);
  set.SetTableAccess(orders, access);
  ASSERT_EQ(
      set.SetCalculation(orders, DBAccess::kEdit, file->GetTableAliasCatalog().GetFirstTableAliasKey(orders),
                         Text(unistring(u"Customer = $$Who")), Locale()),
      0);
  ASSERT_EQ(set.Commit(), 0);
  eve.ProcessNotifications();
  DBData who;
  static_cast<void>(who.SetAsText(unistring(u"Ann"), Locale()));
  remote->GetGlobalVars().SetVariableValue(u"$$Who", who, true);
  DBTransaction changes;
  DBRecordCursor order(*remote, orders, HBSerialKey<9>(1));
  ASSERT_EQ(Put(order, changes, u"Quantity", u"4"), 0);
  RCNetworkStack::Get().Register<OddVariables>(93, "Odd variables");
  EXPECT_NE(changes.Commit(), 0);
  EXPECT_GT(OddVariables::asked, 0);
  RCNetworkStack::Get().Register<RCDownloadFromTemp>(93, "Download From Temp File");
}

// His host asks for what formulas want of his process, and he doesn't answer.
TEST_F(ForgingGuestTest, KeepsNobodyWaitingWhileHisCommitWaitsForHim) {
  AddFields({{u"Id", kDataNumber, 0, DBField::kUnique}, {u"Most", kDataNumber, DBField::kGlobal}});
  auto const add = [&](DBFileUser& by, int id) {
    DBTransaction transaction;
    DBRecordCursor order(by, orders);
    DBError error = order.Create(transaction);
    if (error == 0) error = Put(order, transaction, u"Id", ToDigits(id));
    if (error == 0) error = Put(order, transaction, u"Price", u"1");
    return error == 0 ? transaction.Commit().GetCode() : error.GetCode();
  };
  std::atomic<bool> isAsked{false};
  std::atomic<bool> answers{false};
  std::atomic<bool> hasAnswered{false};
  auto const hesitate = [&](RCTransaction&) {
    isAsked = true;
    answers.wait(false);
    hasAnswered = true;
  };
  auto const addMeanwhile = [&](int id) {
    isAsked = answers = hasAnswered = false;
    Liar::Tell<RCDownloadFromTemp>(93, hesitate);
    Liar::Tell<RCHostTimeStamp>(82, hesitate);
    std::future<int> hers = std::async(std::launch::async, [&, id] { return add(*remote, id); });
    while (!isAsked && hers.wait_for(std::chrono::milliseconds(1)) != std::future_status::ready) {
    }
    EXPECT_TRUE(isAsked);
    return hers;
  };
  auto const answer = [&] {
    answers = true;
    answers.notify_all();
    while (isAsked && !hasAnswered) std::this_thread::yield();
  };
  int id = 0;
  for (char16_t const* const formula :
       {u"IsEmpty ( $$Limit )", u"IsEmpty ( Most )", u"Get ( CurrentDate ) > 0"}) {
    SCOPED_TRACE(unistring(formula).ToUTF8());
    CheckBy(u"Price", formula);
    eve.ProcessNotifications();
    std::future<int> hers = addMeanwhile(id += 10);
    EXPECT_EQ(add(*file, id + 1), 0);
    DBLock copy(DBLockUser(*file, 0), DBLock::MakePath(*file, KNull), kDBLockR);
    EXPECT_EQ(copy.Lock(0), 0);
    EXPECT_EQ(copy.Unlock(0), 0);
    EXPECT_EQ(add(*file, id), 0);
    answer();
    EXPECT_EQ(hers.get(), kErrorNotUnique) << "somebody else has it by now";
    Liar::TellTruth();
    EXPECT_EQ(add(*remote, id + 2), 0);
  }

  // Nor whoever wants to close the file.
  CheckBy(u"Price", u"IsEmpty ( $$Limit )");
  eve.ProcessNotifications();
  std::future<int> hers = addMeanwhile(1000);
  std::uint32_t const usual = RCNetworkStack::GetPatience().answer.exchange(100);
  DBSession::GetNetHostSession(false)->GetIndex().GetGuests(file->GetSerialNumber()).front()->Detach();
  RCNetworkStack::GetPatience().answer = usual;
  EXPECT_NE(hers.get(), 0);
  answer();
  Liar::TellTruth();
}

// Others could change the same record amid his commit, and indexes would have what neither of them has stored.
TEST_F(ForgingGuestTest, GivesBackNothingThatHeCommits) {
  CheckBy(u"Price", u"IsEmpty ( $$Limit )");  // which his process is asked for
  eve.ProcessNotifications();
  HBKey<30> path;
  path.Concat(orders, KItems, HBSerialKey<9>(1));
  DBLockUser const user(*remote, 7);
  DBLockPathPtr const place = DBLock::MakePath(*remote, path);
  DBLock lock(user, place, kDBLockW);
  ASSERT_EQ(lock.Lock(0), 0);
  DBLock other(DBLockUser(*file, 0), DBLock::MakePath(*file, path), kDBLockW);
  int asked = 0;
  Liar::Tell<RCDownloadFromTemp>(93, [&](RCTransaction&) {
    ++asked;
    DBLockMgr& locks = DBLockMgr::Get();
    static_cast<void>(locks.Unlock(user, place, kDBLockAny, 0, DBMesgAddr::sNoAddress));
    EXPECT_EQ(other.Lock(0), kErrorLockConflict);
    locks.KillAllLocks(user, remote->GetMainFile()->GetRemoteSerialNumber(), false);
    EXPECT_EQ(other.Lock(0), kErrorLockConflict);
  });
  HBTempPosition held;
  HBTempPosition records;
  HBPosition fields;
  HBPosition record;
  fields.PutAnchor(held, path);
  fields.Put(KeyOf(u"Price"), nullptr, 0);
  record.PutAnchor(records, path);
  record.Put(KeyOf(u"Price"), unistring(u"8"));
  RCCommitRecords call(*remote);
  EXPECT_TRUE(call.Bring(records));
  EXPECT_EQ(call.Call(7, held, true), 0);
  EXPECT_EQ(asked, 1);
  Liar::TellTruth();
  EXPECT_EQ(other.Lock(0), 0) << "his transaction has ended";
  EXPECT_EQ(other.Unlock(0), 0);
}

TEST_F(ForgingGuestTest, GivesBackItsLocksInAllFilesAtOnce) {
  HBKey<30> path;
  path.Concat(orders, KItems, HBSerialKey<9>(1));
  DBLockUser const user(*remote, 7);
  DBLock lock(user, DBLock::MakePath(*remote, path), kDBLockW);
  DBLock other(DBLockUser(*file, 0), DBLock::MakePath(*file, path), kDBLockW);
  ASSERT_EQ(lock.Lock(0), 0);
  EXPECT_EQ(other.Lock(0), kErrorLockConflict);
  DBLockMgr::Get().KillAllLocks(user, 0, false);
  EXPECT_EQ(other.Lock(0), 0);
  EXPECT_EQ(other.Unlock(0), 0);
}

// Only what is his own, or what he may see.
TEST_F(ForgingGuestTest, KeepsAndCommitsNoOthers) {
  auto const change = [&](std::uint64_t entry, std::int32_t delta) {
    return Make<RCAdjustReferenceCount>().Call(LibraryEntry::GetLoosePath(orders, HBSerialKey<5>(entry)),
                                               delta);
  };
  auto const count = [&](std::uint64_t entry, std::int32_t delta) {
    return Make<RCAdjustReferenceCount>().Call(LibraryEntry::GetPath(orders, HBSerialKey<5>(entry)), delta);
  };
  EXPECT_EQ(count(1, 0), 1u);
  EXPECT_EQ(count(1, -1), RCAdjustReferenceCount::kFailed) << "others count on it";
  EXPECT_EQ(count(2, 0), RCAdjustReferenceCount::kFailed);
  EXPECT_EQ(change(2, 1), 0u);
  EXPECT_EQ(change(1, 2), 2u);
  EXPECT_EQ(change(1, -5), 0u);
  EXPECT_EQ(change(2, -5), 0u);
  EXPECT_EQ(Make<RCAdjustReferenceCount>().Call(orders, 1), RCAdjustReferenceCount::kFailed);
  EXPECT_EQ(GetCounts(), "1 1 1");

  // A record refers to it by a text, which his process may write as it likes.
  struct Forger final : DBHostContainers {
    Error Save(DBBinaryData&, DBFileUser const& by, HBSerialKey<5> const& table, HBAbstractKey const&,
               unistring const&, HBSerialKey<5>& key, std::shared_ptr<DBStoredContainer>& stored) override {
      key = HBSerialKey<5>(2);
      stored = DBContainerStore::Get().Hold(by, table, HBSerialKey<5>(1));
      return 0;
    }
  } forger;
  DBHostContainers* const own = &DBHostContainers::Get();
  DBHostContainers::Install(&forger);
  EXPECT_NE(Change(*remote, u"Inside", "mine"), 0);
  DBHostContainers::Install(own);
  EXPECT_EQ(Look(*file, u"Inside"), "seen");
  EXPECT_EQ(GetCounts(), "1 1 1");
}

// Whose nodes are a reference for some who read them, and none for others: wrongly counted, or with a part where styles lie.
TEST_F(ForgingGuestTest, CommitsNothingThatOthersReadOtherwise) {
  HBKey<30> path;
  path.Concat(orders, KItems, HBSerialKey<9>(1));
  HBKey<30> secret(path);
  secret.Append(KeyOf(u"Secure"));
  char reference[10];
  std::uint32_t size = 0;
  HBPosition(file->GetMainFile(), secret).Get(HBSerialKey<5>(1), reference, size, sizeof reference);
  ASSERT_GT(size, 1u);
  struct Nodes {
    std::uint32_t count;
    std::uint32_t before;  // of its bytes, in a piece of their own
    HBKey<5> rest;
  };
  HBKey<5> const behind("\xFF\xFF", 2);
  for (Nodes const& nodes : {Nodes{99, 0, HBSerialKey<5>(1)}, {1, 1, behind}, {0, 0, behind}, {0, 0, KEnd}}) {
    SCOPED_TRACE(std::to_string(nodes.count) + " " + nodes.rest.KeyToText().ToUTF8());
    DBLock lock(DBLockUser(*remote, 7), DBLock::MakePath(*remote, path), kDBLockW);
    ASSERT_EQ(lock.Lock(0), 0);
    HBTempPosition held;
    HBTempPosition records;
    HBPosition fields;
    HBPosition record;
    HBPosition value;
    fields.PutAnchor(held, path);
    fields.Put(KeyOf(u"Inside"), nullptr, 0);
    record.PutAnchor(records, path);
    value.PutAnchor(record, KeyOf(u"Inside"));
    std::uint32_t const count = __builtin_bswap32(nodes.count);
    std::uint32_t const header[] = {count, count, 0};
    value.Put(KBegin, header, sizeof header);
    if (nodes.before != 0) value.Put(HBSerialKey<5>(1), reference, nodes.before);
    value.Put(nodes.rest, reference + nodes.before, size - nodes.before);
    RCCommitRecords call(*remote);
    EXPECT_TRUE(call.Bring(records));
    EXPECT_EQ(call.Call(7, held, false), kErrorNoWriteAccess);
    static_cast<void>(lock.Unlock(0));
    EXPECT_EQ(Look(*file, u"Inside"), "seen");
  }
  EXPECT_EQ(GetCounts(), "1 1 1");
}

TEST_F(ForgingGuestTest, PutsNothingWhereHeMayNot) {
  auto const upload = [&](char16_t const* field, std::string const& bytes, CRC const* digest,
                          unistring const& folder, HBSerialKey<5>& key) {
    HBTempPosition value;
    value.Put(DBBinaryData::MakeDataKey(QuadChar::kType_JPEG), bytes.data(),
              static_cast<std::uint32_t>(bytes.size()));
    std::string const table =
        DBStoredContainer::PackTable({{QuadChar::kType_JPEG, static_cast<std::uint32_t>(bytes.size())}});
    value.Put(KType, table.data(), static_cast<std::uint32_t>(table.size()));
    if (digest) value.Put(KCount, digest->GetBytes(), CRC::kSize);
    HBSerialKey<5> const target = field ? KeyOf(field) : HBSerialKey<5>(KUnknown);
    return RCUploadBinaryData(*remote).Call(value, orders, target, folder, key);
  };
  HBSerialKey<5> key;
  for (char16_t const* const field : {u"Secure", u"Open", u"Customer"})
    EXPECT_EQ(upload(field, "mine", nullptr, {}, key), 201);
  std::string const film = Noise(5000000, 1);
  EXPECT_EQ(upload(u"Secure", film, nullptr, {}, key), 201);

  // Who names another one's digest doesn't get that, nor takes its place.
  CRC const secret = DBContainerStore::Get().Hold(*file, orders, HBSerialKey<5>(2))->GetCRC();
  ASSERT_EQ(upload(u"Inside", "mine", &secret, {}, key), 0);
  EXPECT_EQ(key.GetValue(), 4u);
  EXPECT_NE(DBContainerStore::Get().Hold(*file, orders, key)->GetCRC(), secret);

  DBPrivileges set(*file, remote->GetPrivileges()->GetKey());
  ASSERT_EQ(set.Open(), 0);
  set.SetFieldAccess(orders, KeyOf(u"Open"), DBAccessLevel::kReadWrite);
  ASSERT_EQ(set.Commit(), 0);
  std::size_t const before = GetFiles().size();
  for (char16_t const* const folder : {u"../../../up", u"/tmp/up", u"..\\..\\up", u".."})
    EXPECT_EQ(upload(u"Open", unistring(folder).ToUTF8(), nullptr, folder, key), 0);
  EXPECT_EQ(GetFiles().size(), before + 4) << "all below the folder of the file";
}

// What a table has only once refers to pictures, too. He may try to have it written where nobody looks, or looks too early.
TEST_F(ForgingGuestTest, PutsNoOthersIntoGlobalValues) {
  AddFields({{u"Logo", kDataContainer, DBField::kGlobal}});
  eve.ProcessNotifications();
  HBKey<15> const logo(KeyOf(u"Logo"));
  auto const put = [&](std::uint64_t entry, bool isBelow, bool isCopied) {
    DBData picture;
    std::string tree;
    picture.Clear(kDataContainer);
    picture.GetBinaryData(true).Reset(file.get(), orders, HBSerialKey<5>(entry));
    picture.SaveReference(logo, tree);
    HBTempPosition root;
    DBProgramPosition program;
    program.SetRootPosition(root, KIndex);
    HBKey<15> sent;
    HBKey<15> source;
    program.GetNextUploadDataKey(sent);
    program.GetNextUploadDataKey(source);
    HBPosition values;
    HBPosition instruction;
    HBSerialKey<5> number;
    program.GetDataPosition(values, sent);
    if (!isBelow) values.SetAnchor(HBPosition(values), KGlobal);
    values.PutTrees(tree);
    if (isCopied) {
      program.CreateNextInstruction(DBQueryProgram::kCopyNodeOp, instruction, number);
      instruction.Put(KSrc, sent);
      instruction.Put(KDest, source);
    }
    HBKey<15> destination(orders);
    if (isBelow) destination.Append(KGlobal);
    program.CreateNextInstruction(DBQueryProgram::kUploadMultipleOp, instruction, number);
    instruction.Put(KSrc, isCopied ? source : sent);
    instruction.Put(KDest, destination);
    instruction.PutSwapped(KFileId, remote->GetHost()->GetFileId());
    return DBRemoteQueryProgram(*remote).Call(program.GetRoot());
  };
  EXPECT_NE(put(2, false, false), 0);
  EXPECT_NE(put(2, false, true), 0);
  EXPECT_NE(put(2, true, false), 0);
  EXPECT_EQ(Download(Name(2)), "#100");
  EXPECT_EQ(GetCounts(), "1 1 1");
  EXPECT_EQ(put(1, false, false), 0);
  EXPECT_EQ(GetCounts(), "2 1 1");
}

// He has logged in to another file, too, by which the host has this one open for him.
TEST_F(ForgingGuestTest, PutsNothingIntoOtherFiles) {
  AddFields({{u"Logo", kDataContainer, DBField::kGlobal}});
  std::shared_ptr<DBFileUser> desk;
  HBSerialKey<5> const there = AddDesk(session, *file, orders, engine.GetPath("Desk.jkd12"), desk);
  AddAccount(*desk, u"Eve", u"pear", DBPrivileges::KDataEntry());
  LetGuestsIn(*desk);
  ASSERT_EQ(desk->SetShareable(true), 0);
  UniversalPath hosted;
  std::shared_ptr<DBFileUser> hers;
  MakePathFromNetAddress(hosted, address, u"Desk");
  ASSERT_EQ(eve.OpenFileUser(hers, hosted), 0);

  HBTempPosition root;
  DBProgramPosition program;
  program.SetRootPosition(root, KIndex);
  HBKey<15> answer;
  program.GetNextDownloadDataKey(answer);
  program.AddInstruction(DBQueryProgram::kSimpleFindOp, *hers, there, KUpload, answer);
  EXPECT_EQ(DBRemoteQueryProgram(*hers).Call(program.GetRoot()), 0);

  HBTempPosition second;
  DBProgramPosition edit;
  edit.SetRootPosition(second, KIndex);
  edit.AddInstruction(DBQueryProgram::kUploadMultipleOp, *remote, KNull, SendLogo(edit), orders);
  EXPECT_NE(DBRemoteQueryProgram(*hers).Call(edit.GetRoot()), 0);
  EXPECT_EQ(GetCounts(), "1 1 1");
  EXPECT_EQ(Download(Name(2)), "#100");
}

// His commit may bring something to several files.
TEST_F(ForgingGuestTest, ChangesNoneOfSeveralFilesWithoutTheRightsInAll) {
  std::shared_ptr<DBFileUser> desk;
  AddDesk(session, *file, orders, engine.GetPath("Desk.jkd12"), desk);
  HBSerialKey<5> const notes = [&] {
    DBSchema schema(*desk);
    EXPECT_EQ(schema.GetTableCatalog().Open(), 0);
    DBTable table(schema.GetTableCatalog(), KUnknown);
    EXPECT_EQ(table.Create(), 0);
    EXPECT_EQ(table.SetName(u"Notes"), 0);
    EXPECT_EQ(table.Commit(), 0);
    HBSerialKey<5> const key(table.GetKey());
    EXPECT_EQ(schema.Commit(), 0);
    return key;
  }();
  DBTransaction changes;
  DBRecordCursor note(*desk, notes);
  ASSERT_EQ(note.Create(changes), 0);
  ASSERT_EQ(changes.Commit(), 0);
  AddAccount(*desk, u"Eve", u"pear", DBPrivileges::KReadOnly());
  AddAccount(*desk, u"Ann", u"rose", DBPrivileges::KDataEntry());
  LetGuestsIn(*desk);
  ASSERT_EQ(desk->SetShareable(true), 0);
  UniversalPath hosted;
  MakePathFromNetAddress(hosted, address, u"Desk");
  HBKey<30> order;
  HBKey<30> noted;
  order.Concat(orders, KItems, HBSerialKey<9>(2));
  noted.Concat(notes, KItems, note.GetRowKey());
  auto const removeBoth = [&](DBFileUser const& shop, DBFileUser const& other) {
    DBLock one(DBLockUser(shop, 7), DBLock::MakePath(shop, order), kDBLockW);
    DBLock two(DBLockUser(other, 7), DBLock::MakePath(other, noted), kDBLockW);
    EXPECT_EQ(one.Lock(0), 0);
    static_cast<void>(two.Lock(0));
    HBTempPosition held;
    HBPosition part;
    std::uint8_t const state = DBTransaction::kDeleted;
    held.Put(order, &state, 1);
    part.PutAnchor(held, GetPathOfPart(other.GetHost()->GetFileId()));
    if (&other != &shop) part.Put(noted, &state, 1);
    RCCommitRecords call(shop);
    Error const error = call.Call(7, held, false);
    static_cast<void>(one.Unlock(0));
    static_cast<void>(two.Unlock(0));
    return error == 0;
  };
  Guest ann;
  Open(ann);
  std::shared_ptr<DBFileUser> hers;
  std::shared_ptr<DBFileUser> anns;
  ASSERT_EQ(eve.OpenFileUser(hers, hosted), 0);
  ASSERT_EQ(ann.session.OpenFileUser(anns, hosted), 0);
  auto const isThere = [&] {
    return std::pair(DBRecordCursor(*file, orders, HBSerialKey<9>(2)).RowExists(), note.RowExists());
  };
  EXPECT_FALSE(removeBoth(*remote, *hers));
  EXPECT_FALSE(removeBoth(*ann.file, *ann.file)) << "one file twice";
  EXPECT_EQ(isThere(), std::pair(true, true));
  EXPECT_TRUE(removeBoth(*ann.file, *anns));
  EXPECT_EQ(isThere(), std::pair(false, false));
}

// With full access he chooses folders of the host, and a library says which of their files are pictures.
TEST_F(ForgingGuestTest, NamesNoFilesOfTheHost) {
  ASSERT_EQ(eve.CloseFileUser(remote), 0);
  ASSERT_TRUE(file->EnableQnappWithFullAccess());
  DBSession administrators(DBAuthenticationInfo(u"Admin", u""));
  ASSERT_EQ(administrators.OpenFileUser(remote, path), 0);
  TestFolder const folder;
  std::ofstream(folder.GetPath() + "/key") << "of somebody else";
  DBContainerPlace place;
  place.baseFolder = 77;
  place.encryptionType = 0;
  DBBaseDirectoryCatalog& folders = file->GetBaseDirectoryCatalog();
  ASSERT_EQ(DBBaseDirectoryEntry(folders, KUnknown)
                .CreateNewEntry(unistring::FromUTF8(folder.GetPath()) + u"/", false, 77),
            0);
  ASSERT_EQ(folders.Commit(), 0);

  DBContainerFile named;
  named.size = 16;
  named.name = u"key";
  HBTempPosition entry;
  std::string const table = DBStoredContainer::PackTable(
      {{QuadChar::kType_REMO, 8}, {QuadChar(QuadChar::kType_JPEG).GetRemoteQuad(), 28}});
  entry.Put(KType, table.data(), static_cast<std::uint32_t>(table.size()));
  auto const put = [&](QuadChar type, auto const& written) {
    ByteBuffer data;
    EXPECT_EQ(written.Write(data), 0);
    std::string bytes(data.GetSize(), '\0');
    EXPECT_EQ(data.Get(0, bytes.size(), bytes.data()), 0);
    entry.Put(DBBinaryData::MakeDataKey(type), bytes.data(), static_cast<std::uint32_t>(bytes.size()));
  };
  put(QuadChar::kType_REMO, place);
  put(QuadChar(QuadChar::kType_JPEG).GetRemoteQuad(), named);

  // The library of the file, of a table, and of what has none.
  HBSerialKey<5> const number(900);
  HBSerialKey<5> const occurrence(file->GetTableAliasCatalog().GetFirstTableAliasKey(orders));
  for (HBSerialKey<5> const& owner : {HBSerialKey<5>(KUnknown), orders, occurrence, HBSerialKey<5>(0x30)}) {
    HBKey<255> const path = LibraryEntry::GetPath(owner, number);
    EXPECT_NE(RCUploadToHost(*remote).Call(entry, KNull, path, RCUploadToHost::kFile), 0);
    EXPECT_FALSE(HBPosition(file->GetMainFile(), KNull).NodeExists(path)) << path.KeyToText().ToUTF8();
    RCDownloadFile call(RCConnectionPtr(remote->GetHost()->GetConnection()), administrators.GetSessionID(),
                        remote->GetHost()->GetFileId());
    DBHostContainers::Stream stream{owner, number, QuadChar::kType_JPEG, 16};
    stream.baseFolder = 77;
    stream.name = u"key";
    std::string_view data;
    EXPECT_NE(call.Call(stream, 0, 1000, data), 0) << path.KeyToText().ToUTF8();
  }
  EXPECT_NE(RCUploadToHost(*remote).Call(HBTempPosition(), KNull, LibraryEntry::GetLoosePath(orders, number),
                                         RCUploadToHost::kFile),
            0);
}

// The host writes there with the rights of its own process, whatever the guest may change of the file.
TEST_F(ForgingGuestTest, KeepsContainersNowhereButBesideTheFile) {
  ASSERT_EQ(eve.CloseFileUser(remote), 0);
  ASSERT_TRUE(file->EnableQnappWithFullAccess());
  DBBaseDirectoryCatalog& own = file->GetBaseDirectoryCatalog();
  ASSERT_EQ(DBBaseDirectoryEntry(own, KUnknown).CreateNewEntry(u"/data/Pictures/", false), 0);
  ASSERT_EQ(own.Commit(), 0);
  DBSession administrators(DBAuthenticationInfo(u"Admin", u""));
  ASSERT_EQ(administrators.OpenFileUser(remote, path), 0);
  DBBaseDirectoryCatalog& folders = remote->GetBaseDirectoryCatalog();
  TestFolder const home;
  struct {
    unistring path;
    bool isRelative;
    int error;
  } const cases[] = {{unistring::FromUTF8(home.GetPath()) + u"/", false, kErrorBadBaseFolder},
                     {u"Pictures/", false, kErrorBadBaseFolder},
                     {u"../Others/", true, kErrorBadBaseFolder},
                     {u"Pictures\\..\\..\\Others", true, kErrorBadBaseFolder},
                     {u"./", true, kErrorBadBaseFolder},
                     {u"Pictures/", true, 0},
                     {u"/data/Pictures/", false, 0}};
  for (auto const& c : cases) {
    SCOPED_TRACE(c.path.ToUTF8());
    std::int64_t const count = own.GetMemberCount();
    EXPECT_EQ(DBBaseDirectoryEntry(folders, KUnknown).CreateNewEntry(c.path, c.isRelative), 0);
    EXPECT_EQ(folders.Commit(), c.error);
    if (folders.IsOpen()) folders.Abort();
    file->GetSession().ProcessNotifications();
    EXPECT_EQ(own.GetMemberCount(), count + (c.error == 0));
  }
  // One that is there already may not be led elsewhere, and may be saved as it is.
  for (auto const& [name, error] : {std::pair(u"/etc/", int{kErrorBadBaseFolder}), {u"/data/Pictures/", 0}}) {
    std::unique_ptr<DBBaseDirectoryEntry> const folder = folders.Find(1);
    ASSERT_TRUE(folder && folders.Open() == 0 && folder->Open() == 0);
    ASSERT_EQ(folder->SetName(name), 0);
    ASSERT_EQ(folder->Commit(), 0);
    EXPECT_EQ(folders.Commit(), error);
    if (folders.IsOpen()) folders.Abort();
  }
  HBTempPosition all;
  HBKey<5> members;
  members.Concat(KBaseDirectories, KItems);
  all.CopyFrom(HBPosition(file->GetMainFile(), KNull), members, 0, nullptr);
  EXPECT_NE(RCUploadToHost(*remote).Call(all, members, members, RCUploadToHost::kFile), 0);

  // Nor behind an edit of another kind.
  HBTempPosition root;
  DBProgramPosition program;
  HBPosition instruction;
  HBPosition folder;
  HBSerialKey<5> number;
  HBKey<15> source;
  program.SetRootPosition(root, KIndex);
  program.CreateNextInstruction(DBQueryProgram::kDeleteTableOp, instruction, number);
  instruction.Put(KSrc, HBSerialKey<5>(4711));
  instruction.PutSwapped(KFileId, remote->GetHost()->GetFileId());
  program.GetNextUploadDataKey(source);
  program.GetDataPosition(folder, source);
  folder.SetAnchor(folder, HBInt32Key(50));
  folder.Put(KName, unistring(u"/etc/"));
  program.CreateNextInstruction(DBQueryProgram::kUploadMultipleOp, instruction, number);
  instruction.Put(KSrc, source);
  instruction.Put(KDest, members);
  instruction.PutSwapped(KFileId, remote->GetHost()->GetFileId());
  EXPECT_EQ(DBRemoteQueryProgram(*remote).Call(program.GetRoot()), kErrorBadBaseFolder);
}

// While the host has the file for his edit, it must not wait for a list that it hasn't taken before.
TEST_F(ForgingGuestTest, DeletesNoTableWithoutAName) {
  ASSERT_EQ(eve.CloseFileUser(remote), 0);
  DBSession administrators(DBAuthenticationInfo(u"Admin", u""));
  ASSERT_EQ(administrators.OpenFileUser(remote, path), 0);
  for (HBKey<2> const& name : {KNull, KUnknown, HBKey<2>(0x85)}) {
    HBTempPosition root;
    DBProgramPosition program;
    HBPosition instruction;
    HBSerialKey<5> number;
    program.SetRootPosition(root, KIndex);
    program.CreateNextInstruction(DBQueryProgram::kDeleteTableOp, instruction, number);
    if (!name.IsEmpty()) instruction.Put(KSrc, name);
    instruction.PutSwapped(KFileId, remote->GetHost()->GetFileId());
    EXPECT_NE(DBRemoteQueryProgram(*remote).Call(program.GetRoot()), 0) << name.KeyToText().ToUTF8();
  }
}

// A program that begins as a question, and writes the edit itself.
TEST_F(ForgingGuestTest, WritesNoInstructionsWithOthers) {
  AddFields({{u"Logo", kDataContainer, DBField::kGlobal}});
  eve.ProcessNotifications();
  HBTempPosition root;
  DBProgramPosition program;
  program.SetRootPosition(root, KIndex);
  HBKey<15> const sent = SendLogo(program);
  HBKey<15> hidden;
  HBPosition later;
  HBPosition instruction;
  HBSerialKey<5> number;
  program.GetNextUploadDataKey(hidden);
  program.GetDataPosition(later, hidden);
  later.PutSwapped(KOpcode, std::uint8_t{DBQueryProgram::kUploadMultipleOp});
  later.Put(KSrc, sent);
  later.Put(KDest, orders);
  later.PutSwapped(KFileId, remote->GetHost()->GetFileId());
  program.CreateNextInstruction(DBQueryProgram::kCopyNodeOp, instruction, number);
  HBKey<15> next(KInstructions);
  next.Append(HBSerialKey<5>(9));
  instruction.Put(KSrc, hidden);
  instruction.Put(KDest, next);
  EXPECT_NE(DBRemoteQueryProgram(*remote).Call(program.GetRoot()), 0);
  EXPECT_EQ(GetCounts(), "1 1 1");
  EXPECT_EQ(Download(Name(2)), "#100");
}

// Names of records, as if a find had left them there for the host to fill in.
TEST_F(ForgingGuestTest, GetsNoRecordsAlongThatHeMayNotRead) {
  auto const ask = [&] {
    HBTempPosition root;
    DBProgramPosition program;
    program.SetRootPosition(root, KIndex);
    HBKey<15> answer;
    program.GetNextDownloadDataKey(answer);
    HBPosition instruction =
        program.AddInstruction(DBQueryProgram::kQueryVersionOp, *remote, orders, KNull, KNull);
    instruction.PutSwapped(KSrc, std::uint16_t{70});
    instruction.Put(KFirstRecords, answer);
    answer.Append(HBSerialKey<9>(1));
    program.GetRoot().Put(answer, nullptr, 0);
    EXPECT_EQ(DBRemoteQueryProgram(*remote).Call(program.GetRoot()), 0);
    return program.GetRoot().Get(answer);
  };
  EXPECT_EQ(ask(), HBPosition::kBranchNode);
  DBPrivileges set(*file, remote->GetPrivileges()->GetKey());
  ASSERT_EQ(set.Open(), 0);
  set.SetTableAccess(orders, DBAccess());
  ASSERT_EQ(set.Commit(), 0);
  eve.ProcessNotifications();
  EXPECT_NE(ask(), HBPosition::kBranchNode);
}

// And a host of whom somebody has a file: he says that another one of this process has to be closed.
TEST_F(ForgingGuestTest, HostsCloseNoFilesButTheirs) {
  std::shared_ptr<DBFileUser> hers;
  ASSERT_EQ(eve.OpenFileUser(hers, file->GetUniversalPath()), 0);
  RCConnection& host = *remote->GetHost()->GetConnection();
  auto const close = [&](DBSession& of, std::int32_t number, bool isHosts = false) {
    DBMesg message(DBMesg::kUsualCapacity);
    message.SendTo().Set(of.GetSessionID(), nullptr);
    message.AttnCode() = DBNotifications::kFirstDisconnection;
    if (isHosts) message.AttnCode() |= DBNotifications::kHostFileId;
    if (isHosts) {  // as a longer item
      unsigned char* const item = message.PushBuffer(6);
      for (int i = 0; i < 6; ++i) item[i] = i < 4 ? static_cast<unsigned char>(number >> (24 - 8 * i)) : '\0';
    } else {
      message.Push(number);
    }
    message.Push(unistring());
    message.Push(unistring());
    message.Push(std::int32_t{0});
    message.Marshall();
    std::unique_ptr<unsigned char[]> bytes;
    auto const size = static_cast<std::uint16_t>(message.TakeData(bytes));
    RCConnection::GetBackChannelCallback()(host, DBNotifications::kFirstDisconnection, bytes.get(), size);
    of.ProcessNotifications();
    of.ProcessMessages();
  };
  close(session, file->GetSerialNumber());
  EXPECT_TRUE(file->IsOpen());
  // He chooses the number by which he knows his own one, and may take that of another file here.
  ASSERT_EQ(hers->GetSerialNumber(), remote->GetHost()->GetFileId());
  close(eve, hers->GetSerialNumber(), true);
  EXPECT_TRUE(hers->IsOpen());
  close(eve, remote->GetSerialNumber());
  EXPECT_FALSE(remote->IsOpen());
}

// With those that he may change he sends the others, too.
TEST_F(ForgingGuestTest, ChangesNoGlobalValuesOfOtherFields) {
  AddFields({{u"Rate", kDataText, DBField::kGlobal}, {u"Motto", kDataText, DBField::kGlobal}});
  DBPrivileges set(*file, remote->GetPrivileges()->GetKey());
  ASSERT_EQ(set.Open(), 0);
  set.SetFieldAccess(orders, KeyOf(u"Rate"), DBAccessLevel::kReadOnly);
  ASSERT_EQ(set.Commit(), 0);
  eve.ProcessNotifications();
  HBKey<15> path(orders);
  path.Append(KGlobal);
  HBPosition stored(file->GetMainFile(), path);
  stored.Put(KeyOf(u"Rate"), unistring(u"7"));
  auto const read = [&](char16_t const* field) {
    unistring value;
    HBPosition(file->GetMainFile(), path).Get(KeyOf(field), value);
    return value.ToUTF8();
  };
  HBTempPosition values;
  values.Put(KeyOf(u"Rate"), unistring(u"1"));
  values.Put(KeyOf(u"Motto"), unistring(u"Mine"));
  values.Put(KeyOf(u"Customer"), unistring(u"Eve"));  // who makes it global would find that
  EXPECT_EQ(RCUploadToHost(*remote).Call(values, KNull, path, RCUploadToHost::kFile), 0);
  EXPECT_EQ(read(u"Rate"), "7");
  EXPECT_EQ(read(u"Customer"), "");
  EXPECT_EQ(read(u"Motto"), "Mine");
  static_cast<void>(RCUploadToHost(*remote).Call(values, KLibrary, path, RCUploadToHost::kFile));  // nothing
  EXPECT_EQ(read(u"Rate"), "7");
}

}  // namespace
}  // namespace Velmar
