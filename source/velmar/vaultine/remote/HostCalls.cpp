#include "vaultine/remote/HostCalls.h"

#include <unistd.h>

#include <cstring>
#include <map>
#include <mutex>
#include <thread>

#include "DBPrivilegeExtensions.h"
#include "DBQueryProgram.h"
#include "DBRecordCursor.h"
#include "DBSessionInfo.h"
#include "DBTableProxy.h"
#include "DBTransaction.h"
#include "DBUserAccount.h"
#include "network/orb/QNSSLContext.h"
#include "support/ApplicationInfo.h"
#include "support/Digest.h"
#include "support/Task.h"
#include "vaultine/frame/DBMesg.h"
#include "vaultine/locks/DBLockError.h"
#include "vaultine/locks/DBLockMgr.h"
#include "vaultine/locks/DBLockSessions.h"
#include "vaultine/remote/DBHostedFile.h"
#include "vaultine/remote/RCUploadDownload.h"
#include "vaultine/schema/DBRecordNotifications.h"
#include "vaultine/schema/DBSchemaContext.h"
#include "vaultine/schema/DBTableFacts.h"
#include "vaultine/schema/RCSerialize.h"
#include "vaultine/values/DBRowValues.h"

namespace Velmar {

namespace {

// --- The host ----------------------------------------------------------------------------------------------

// A session's use of a hosted file from another machine.
struct NetGuestFile {
  std::unique_ptr<DBSession> session;    // his own here, which knows his rights
  std::shared_ptr<DBFileUser> fileUser;  // closed before its session
  HBKey<15> account = KNull;
  std::mutex commits;
  bool isGone = false;                  // under that mutex: nothing begins any more
  std::mutex mutex;                     // of all that follows
  std::shared_ptr<HBPosition> records;  // of its next commit
  std::uint32_t seenSchema = 0;
  std::uint32_t seenRights = 0;
  // What others do to the tables of which it has something.
  std::map<HBSerialKey<5>, std::unique_ptr<DBTableChanges::Reader>> followed;
  void FollowTable(HBAbstractKey const& path) {
    HBKey<255> table(KNull);
    path.Extract(table, 1);
    if (!IsBaseTableKey(table) || path.SubKeyCount() < 2) return;
    std::lock_guard const lock(mutex);
    std::unique_ptr<DBTableChanges::Reader>& reader = followed[HBSerialKey<5>(table)];
    if (!reader)
      reader = std::make_unique<DBTableChanges::Reader>(
          fileUser->GetMainFile()->GetTableChanges(HBSerialKey<5>(table)), 0x80000000);
  }
};

// The files that this machine shares, each opened by the host for itself, and who of the guests uses them.
class NetHost {
public:
  static NetHost& Get() {
    static auto* const host = new NetHost;
    return *host;
  }
  DBError Share(UniversalPath const& path) {
    DBAuthenticationInfo own;
    own.SetToPredefined(DBAuthenticationInfo::kDefaultAdministrator);
    // One for each file: whoever closes one while another is opened would wait for him who waits for it.
    auto* session = new DBSession(own);
    {
      std::lock_guard const lock(mMutex);
      mSessions.emplace_back(session);
    }
    std::shared_ptr<DBFileUser> mine;
    sIsSharing = true;
    DBError const error = session->OpenFileUser(mine, path, nullptr, own);
    sIsSharing = false;
    std::lock_guard const lock(mMutex);
    if (error == 0) mFiles[mine->GetSerialNumber()] = mine;
    return error;
  }
  static inline thread_local bool sIsSharing = false;
  // For tests: whoever opens a file that another session has open does so over the network.
  static bool OpenAsGuest(DBFile& file, UniversalPath& hosted) {
    if (sIsSharing) return false;
    std::fputs("becomes a guest\n", stderr);
    static std::string const port = std::to_string(20000 + getpid() % 20000);
    static bool const isStarted = [] {
      RegisterCallsOnce();
      RCNetworkStack::SetListeningPort(static_cast<std::uint16_t>(std::stoi(port)));
      RCNetworkStack::SetListening(RCNetworkStack::kListensPlainly);
      return RCNetworkStack::Get().Initialize(false) == 0;
    }();
    if (!isStarted) return false;
    if (!Get().FindFile(file.GetSerialNumber()) && Get().Share(file.GetPath()) != 0) return false;
    hosted = UniversalPath();
    hosted.SetType(unistring(kType_QNNet));
    hosted.SetPath(unistring::FromUTF8("/127.0.0.2:" + port +
                                       "/"));  // the ORB takes its own address for a way around the network
    hosted.SetName(file.GetPath().GetName());
    return true;
  }
  static void RegisterCallsOnce();
  std::shared_ptr<DBFileUser> FindFile(std::int32_t serial) {
    std::lock_guard const lock(mMutex);
    auto const found = mFiles.find(serial);
    return found != mFiles.end() ? found->second : nullptr;
  }
  std::shared_ptr<DBFileUser> FindFile(unistring const& baseName) {
    std::lock_guard const lock(mMutex);
    for (auto const& [serial, file] : mFiles) {
      if (file->GetUniversalPath().GetBasename().CaseInsensitiveEqual(baseName)) return file;
    }
    return nullptr;
  }
  std::vector<unistring> GetNames() {
    std::lock_guard const lock(mMutex);
    std::vector<unistring> names;
    for (auto const& [serial, file] : mFiles) names.push_back(file->GetUniversalPath().GetName());
    return names;
  }
  std::shared_ptr<NetGuestFile> FindGuest(RCTransaction const& call) {
    std::lock_guard const lock(mMutex);
    auto const found = mGuests.find(IdOf(call));
    return found != mGuests.end() ? found->second : nullptr;
  }
  static DBError Open(NetGuestFile& guest, DBFileUser const& shared,
                      DBAuthenticationInfo const& credentials) {
    guest.session = std::make_unique<DBSession>(credentials);
    sIsSharing = true;
    DBError const error =
        guest.session->OpenFileUser(guest.fileUser, shared.GetUniversalPath(), nullptr, credentials);
    sIsSharing = false;
    return error;
  }
  void AddGuest(RCTransaction const& call, std::shared_ptr<NetGuestFile> guest) {
    std::lock_guard const lock(mMutex);
    std::swap(mGuests[IdOf(call)], guest);
    if (guest) mClosings.emplace_back([guest]() mutable { guest.reset(); });
  }
  void RemoveGuest(RCTransaction const& call) {
    std::lock_guard const lock(mMutex);
    if (auto const guest = mGuests.extract(IdOf(call))) {
      // Not here: who closes the file at the other end may have locks that this takes.
      mClosings.emplace_back([last = std::move(guest.mapped())]() mutable { last.reset(); });
    }
    if (!DBSession::sAsGuest) return;
    for (auto const& [id, guest] : mGuests) {
      if (std::get<2>(id) == call.GetHeader().file) return;
    }
    auto const found = mFiles.find(static_cast<std::int32_t>(call.GetHeader().file));
    if (found == mFiles.end()) return;
    mClosings.emplace_back([last = std::move(found->second)]() mutable { last.reset(); });
    mFiles.erase(found);
  }
  // A guest who comes back over another connection: the host may not know yet that the former one is gone, and would refuse
  // him his own locks. Sessions of several processes may have the same number.
  void DropFormerLogin(RCTransaction const& call) {
    Drop([&](GuestId const& id) {
      auto const& [from, session, file] = id;
      return from != &call.GetConnection() && session == call.GetHeader().session &&
             file == call.GetHeader().file &&
             (!from->IsConnected() || call.GetConnection().GetPeerObject() == from->GetPeerObject());
    });
  }
  void RemoveGuests(RCConnection& connection) {
    Drop([&](GuestId const& id) { return std::get<0>(id) == &connection; });
  }
  // Whoever is gone may still have a commit under way. Others get his locks when that is over, and not before.
  template <class Test>
  void Drop(Test const& test) {
    std::map<GuestId, std::shared_ptr<NetGuestFile>> gone;
    {
      std::lock_guard const lock(mMutex);
      std::erase_if(mGuests, [&](auto& guest) { return test(guest.first) && gone.insert(guest).second; });
    }
    for (auto& [id, guest] : gone) {
      auto const& [from, session, file] = id;
      {
        std::lock_guard const lock(guest->commits);
        guest->isGone = true;
      }
      DBLockMgr::Get().LocalKillAllLocks({session, 0, const_cast<RCConnection*>(from), true},
                                         static_cast<std::int32_t>(file), true);
      std::lock_guard const lock(mMutex);
      mClosings.emplace_back([last = std::move(guest)]() mutable { last.reset(); });
    }
  }
  static void AddNews(RCConnection& connection) {
    std::vector<std::pair<std::int32_t, std::shared_ptr<NetGuestFile>>> files;
    {
      std::lock_guard const lock(Get().mMutex);
      for (auto const& [id, guest] : Get().mGuests) {
        if (std::get<0>(id) == &connection) files.emplace_back(std::get<2>(id), guest);
      }
    }
    for (auto const& [file, guest] : files) {
      std::lock_guard const lock(guest->mutex);
      auto const send = [&, file = file](std::uint32_t code, HBAbstractKey const& key) {
        DBMesg message;
        message.AttnCode() = code;
        message.Push(file);
        message.Push(key);
        message.Marshall();
        std::unique_ptr<unsigned char[]> bytes;
        std::uint32_t const size = message.TakeData(bytes);
        connection.AddBackChannelMsg(new RCConnection::BackChannelMsg(
            static_cast<int>(code), std::move(bytes), static_cast<std::uint16_t>(size)));
      };
      DBFile const& main = *guest->fileUser->GetMainFile();
      std::uint32_t const schema = main.GetSchemaVersion();
      std::uint32_t const rights = main.GetRightsVersion();
      if (schema % 2 == 0 && (schema != guest->seenSchema || rights != guest->seenRights)) {
        guest->seenSchema = schema;
        guest->seenRights = rights;
        send(0x803, KNull);
      }
      for (auto const& [table, reader] : guest->followed) {
        if (!reader->HasNews()) continue;
        DBNotifyLists news;
        reader->Read(news);
        if (news.truncated || news.allChanged) {
          send(0x805, table);
          continue;
        }
        auto const tell = [&, &table = table](DBRowRanges const& rows, std::uint32_t code) {
          rows.ForEachRow([&](HBSerialKey<9> const& row) {
            HBKey<30> key;
            key.Concat(table, KItems, row);
            send(0x1801 | code, key);
          });
        };
        tell(news.created, 0x100);
        tell(news.changed, 0x200);
        tell(news.deleted, 0x400);
      }
    }
  }
  void Stop() {
    std::vector<std::jthread> closings;
    {
      std::lock_guard const lock(mMutex);
      closings.swap(mClosings);
    }
    closings.clear();
    std::lock_guard const lock(mMutex);
    mGuests.clear();
    mFiles.clear();
    mSessions.clear();
  }

private:
  using GuestId = std::tuple<RCConnection const*, std::uint32_t, std::uint32_t>;
  static GuestId IdOf(RCTransaction const& call) {
    return {&call.GetConnection(), call.GetHeader().session, call.GetHeader().file};
  }
  std::mutex mMutex;
  std::vector<std::jthread> mClosings;
  std::vector<std::unique_ptr<DBSession>> mSessions;
  std::map<std::int32_t, std::shared_ptr<DBFileUser>> mFiles;
  std::map<GuestId, std::shared_ptr<NetGuestFile>> mGuests;
};

// What a guest may read before it has logged in.
bool IsForLogin(HBAbstractKey const& key) {
  HBKey<15> accounts(KUserAccounts);
  accounts.Append(KIndex);
  return key.Contains(KStatus) || key.Contains(accounts);
}

// A read lock of a guest on a node, for as long as it is copied.
class GuestLock {
public:
  GuestLock(RCTransaction const& call, std::int32_t file, HBAbstractKey const& key)
      : mUser(call.GetHeader().session, 0, &call.GetConnection(), true),
        mPath(DBLock::MakePath(file, key, 0)) {
    mError = DBLockMgr::Get().Lock(kDBLockR, mUser, mPath, 0, nullptr);
  }
  ~GuestLock() {
    if (mError == 0)
      static_cast<void>(DBLockMgr::Get().Unlock(mUser, mPath, kDBLockR, 0, DBMesgAddr::sNoAddress));
  }
  DBError const& GetError() const { return mError; }

private:
  DBLockUser mUser;
  DBLockPathPtr mPath;
  DBError mError;
};

PasswordHash LoginHash(std::uint32_t number, RCConnection const& connection) {
  PasswordHash hash(20);
  static_cast<void>(PasswordHash::ComputePasswordHash(unistring::FromASCII(std::to_string(number)),
                                                      connection.GetConnectionKey().GetBytes(), 10,
                                                      "velmar login pepper of 30 byte", 1, hash));
  return hash;
}

// --- 77: which files there are -------------------------------------------------------------------------------

class RCGetFileList final : public RCUploadDownload {
public:
  using RCUploadDownload::RCUploadDownload;
  bool ValidTransaction() const override { return true; }
  DBError Call(std::vector<unistring>& names) {
    HBTempPosition list;
    if (Error const error = Exchange(nullptr, &list); error != 0) return DBError(error);
    HBKey<255> key;
    for (list.GetBegin(); list.GetNext(key) != HBPosition::kNoNode;) {
      HBKey<255> name(key);
      name.Append(KName);
      list.Get(name, names.emplace_back());
    }
    return 0;
  }

private:
  void PushRequest() override { Push(std::uint16_t{7}); }
  void PopRequest() override { Pop<std::uint16_t>(); }
  void PopResult() override { Pop<std::uint16_t>(); }
  void PushResult() override { Push(std::uint16_t{0}); }
  void PerformOperation() override {
    HBSerialKey<9> entry(0);
    for (unistring const& name : NetHost::Get().GetNames()) {
      entry.IncrementSerialKey(1);
      HBKey<255> key(entry);
      key.Append(KName);
      mTransfer->Put(key, name);
    }
  }
};

// --- 78: open a file -----------------------------------------------------------------------------------------

class RCOpen final : public RCTransaction {
public:
  using RCTransaction::RCTransaction;
  bool ValidTransaction() const override { return true; }
  bool Perform() override {
    Pop<std::uint16_t>();
    Pop<unistring>();
    unistring const name = Pop<unistring>();
    Pop<unistring>();
    auto const wanted = Pop<std::uint64_t>();
    UniversalPath path;
    path.SetName(name);
    std::shared_ptr<DBFileUser> file = NetHost::Get().FindFile(path.GetBasename());
    // A guest that comes back wants the file that he knows, and no other of its name.
    if (file && wanted != 0 && file->GetMainFile()->GetIncarnationID() != wanted) file = nullptr;
    ResetPerformPush();
    DBFile const* const main = file ? file->GetMainFile() : nullptr;
    Push(main ? main->GetIncarnationID() : 0);
    Push(std::uint32_t{main ? 0x10000u : 0});
    Push(unistring());
    Push(std::uint8_t{0});
    Push(std::uint16_t{8});
    Push(main ? main->GetSerialNumber() : 0);
    Push(std::uint8_t{!main || file->IsReadOnly()});
    Push(main ? ~main->GetRndSeed() : 0);
    Push(unistring());
    Push(static_cast<std::uint16_t>(main ? 0 : kErrorDoesNotExist));
    return true;
  }
};

// --- 80, 81: login and logout --------------------------------------------------------------------------------

class RCLogin final : public RCTransaction {
public:
  using RCTransaction::RCTransaction;
  bool Perform() override {
    auto const serial = Pop<std::int32_t>();
    auto const mode = Pop<std::uint8_t>();
    Pop<unistring>();
    DBError error = kErrorFileClosed;
    HBKey<255> account(KNull);
    if (std::shared_ptr<DBFileUser> const file = NetHost::Get().FindFile(serial)) {
      DBFile const& main = *file->GetMainFile();
      PasswordHash const hash = LoginHash(main.GetRndSeed() + main.InternalCreation(), GetConnection());
      unistring name, password, extension;
      PopEncrypt(hash, name);
      PopEncrypt(hash, password);
      PopEncrypt(hash, extension);
      DBAuthenticationInfo credentials(name, password);
      credentials.SetPrivilegeExtension(extension);
      auto const guest = std::make_shared<NetGuestFile>();
      bool const isAllowed = credentials.GetType() != DBAuthenticationInfo::kDefaultAdministrator;
      if (isAllowed && mode == 1) error = file->GetUserAccountCatalog().LoginValid(credentials, account);
      if (isAllowed && mode != 1) NetHost::Get().DropFormerLogin(*this);
      if (isAllowed && mode != 1) error = NetHost::Open(*guest, *file, credentials);
      if (error == 0 && mode != 1) {
        account = guest->fileUser->GetUserAccountKey();
        guest->fileUser->ActForGuest(GetHeader().session, &GetConnection());
        guest->account = account;
        guest->seenSchema = main.GetSettledSchemaVersion();
        guest->seenRights = main.GetRightsVersion();
        NetHost::Get().AddGuest(*this, guest);
      }
    }
    ResetPerformPush();
    Push(std::uint16_t{8});
    Push(account);
    Push(static_cast<std::uint16_t>(error.GetCode()));
    return true;
  }
};

class RCLogout final : public RCTransaction {
public:
  using RCTransaction::RCTransaction;
  bool Perform() override {
    NetHost::Get().RemoveGuest(*this);
    ResetPerformPush();
    return true;
  }
};

// --- 90, 92: nodes of the file -------------------------------------------------------------------------------

class RCDownloadWithLock final : public RCUploadDownload {
public:
  using RCUploadDownload::RCUploadDownload;
  Error Call(HBAbstractKey const& wanted, HBPosition const& to, HBPosition::NodeState& found) {
    mKey = wanted;
    HBPosition root(to);
    HBPosition below;
    // Only a branch has more than one node.
    below.PutAnchor(root, wanted);
    if (Error const error = Exchange(nullptr, &below); error != 0 || mResult != 0) {
      root.Delete(wanted);
      return error != 0 ? error : Error(mResult);
    }
    found = static_cast<HBPosition::NodeState>(mState);
    if (mState == HBPosition::kNoNode) root.Delete(wanted);
    if (mState == HBPosition::kLeafNode)
      root.Put(wanted, mValue.data(), static_cast<std::uint32_t>(mValue.size()));
    return 0;
  }

private:
  void PushRequest() override { Push(mKey); }
  void PopRequest() override { Pop(mKey); }
  std::shared_ptr<HBPosition> PrepareTransfer() override {
    auto const file = static_cast<std::int32_t>(GetHeader().file);
    std::shared_ptr<DBFileUser> const user = NetHost::Get().FindFile(file);
    if (!user || !(IsForLogin(mKey) || NetHost::Get().FindGuest(*this))) {
      mResult = kErrorFileClosed;
      return nullptr;
    }
    if (auto const guest = NetHost::Get().FindGuest(*this)) guest->FollowTable(mKey);
    mLock = std::make_unique<GuestLock>(*this, file, mKey);
    mResult = static_cast<std::uint16_t>(mLock->GetError().GetCode());
    if (mResult != 0) return nullptr;
    HBPosition root(user->GetMainFile(), KNull);
    unsigned char value[4096];
    std::uint32_t size = 0;
    mState = static_cast<std::uint8_t>(root.Get(mKey));
    if (mState == HBPosition::kLeafNode) {
      root.Get(mKey, value, size, sizeof value);
      mValue.assign(reinterpret_cast<char const*>(value), size);
    }
    auto below = std::make_shared<HBPosition>();
    if (mState == HBPosition::kBranchNode) below->GetAnchor(root, mKey);
    return below;
  }
  void PerformOperation() override {
    if (mState != HBPosition::kBranchNode) mTransfer = nullptr;
  }
  void End() override { mLock.reset(); }
  void PushResult() override {
    Push(mValue.data(), static_cast<std::uint32_t>(mValue.size()));
    Push(static_cast<std::uint16_t>(mValue.size()));
    Push(mState);
    Push(mResult);
  }
  void PopResult() override {
    auto const result = Pop<std::uint16_t>();
    auto const state = Pop<std::uint8_t>();
    std::string value(Pop<std::uint16_t>(), '\0');
    Pop(value.data(), static_cast<std::uint32_t>(value.size()));
    if (mPieces > 1) return;  // the first reply tells
    mResult = result;
    mState = state;
    mValue = std::move(value);
  }

  HBKey<255> mKey = KNull;
  std::uint8_t mState = HBPosition::kBranchNode;
  std::uint16_t mResult = 0;
  std::string mValue;
  std::unique_ptr<GuestLock> mLock;
};

class RCDownloadList final : public RCUploadDownload {
public:
  using RCUploadDownload::RCUploadDownload;
  Error Call(HBAbstractKey const& parent, HBPosition const& list, HBPosition& to) {
    mKey = parent;
    Error const error = Exchange(&list, &to);
    return error != 0 ? error : Error(mResult);
  }

private:
  void PushRequest() override {
    Push(mKey);
    Push(std::uint8_t{1});
  }
  void PopRequest() override {
    Pop<std::uint8_t>();
    Pop(mKey);
  }
  void PerformOperation() override {
    std::shared_ptr<NetGuestFile> const guest = NetHost::Get().FindGuest(*this);
    if (!guest) {
      mResult = kErrorFileClosed;
      return;
    }
    // Without a lock: each record is read whole, before or after a commit, and no commit may make it look gone.
    HBPosition nodes;
    if (!nodes.GetAnchor(guest->fileUser->GetMainFile(), mKey)) return;
    auto found = std::make_shared<HBTempPosition>();
    HBKey<255> key;
    std::string tree;
    for (mTransfer->GetBegin(); mTransfer->GetNext(key) != HBPosition::kNoNode;) {
      tree.clear();
      if (!nodes.ReadTree(key, tree, 1 << 20)) continue;
      DBRowValues values;
      values.LookAt(tree);
      bool hasLong = false;
      for (DBRowValues::Value const value : values)
        hasLong = hasLong || value.GetKind() == DBRowValues::kInFile;  // which was only noted
      if (hasLong) {
        found->CopyFrom(nodes, key, key, 0, nullptr);
        continue;
      }
      HBPosition below;
      below.PutAnchor(*found, key);
      below.PutTrees(tree);
    }
    mTransfer = found;
  }
  void PushResult() override { Push(mResult); }
  void PopResult() override { mResult = Pop<std::uint16_t>(); }

  HBKey<255> mKey = KNull;
  std::uint16_t mResult = 0;
};

// --- 89: which copies are old --------------------------------------------------------------------------------

class RCCompareModCounts final : public RCUploadDownload {
public:
  using RCUploadDownload::RCUploadDownload;
  Error Call(HBPosition const& counts, HBPosition& different) { return Exchange(&counts, &different); }

private:
  void PushRequest() override { Push(GetHeader().file); }
  void PopRequest() override { Pop<std::uint32_t>(); }
  void PerformOperation() override {
    std::shared_ptr<NetGuestFile> const guest = NetHost::Get().FindGuest(*this);
    if (!guest) throw std::runtime_error("no such guest");
    HBPosition const file(guest->fileUser->GetMainFile(), KNull);
    auto different = std::make_shared<HBTempPosition>();
    HBKey<255> path(KNull);
    Compare(*guest, file, *mTransfer, path, *different);
    mTransfer = different;
  }
  static void Compare(NetGuestFile& guest, HBPosition const& file, HBPosition const& counts,
                      HBKey<255> const& prefix, HBPosition& different) {
    HBPosition nodes(counts);
    HBKey<255> key(KNull);
    unsigned char sent[16];
    std::uint32_t size = 0;
    for (nodes.GetBegin();;) {
      HBPosition::NodeState const state = nodes.GetNext(key, sent, size, sizeof sent);
      if (state == HBPosition::kNoNode) return;
      HBKey<255> path(prefix);
      path.Append(key);
      if (state == HBPosition::kBranchNode) {
        if (path.SubKeyCount() == 2) guest.FollowTable(path);
        HBPosition below;
        if (below.GetAnchor(nodes, key)) Compare(guest, file, below, path, different);
        continue;
      }
      HBKey<255> place(path);
      place.Append(KModCount);
      unsigned char own[16] = {};
      std::uint32_t ownSize = 0;
      HBPosition root(file);
      root.Get(place, own, ownSize, sizeof own);
      if (ownSize != size || std::memcmp(own, sent, size) != 0) different.Put(path, &kChanged, 1);
    }
  }
  static constexpr unsigned char kChanged = 1;
};

// --- 60, 61, 62, 65: locks -----------------------------------------------------------------------------------

DBLockUser GuestUser(RCTransaction const& call, std::uint32_t transaction) {
  return {call.GetHeader().session, transaction, &call.GetConnection(), true};
}

class DBRemoteLock final : public RCTransaction {
public:
  using RCTransaction::RCTransaction;
  bool Perform() override {
    auto const type = Pop<std::uint16_t>();
    auto const transaction = Pop<std::uint32_t>();
    auto const file = Pop<std::int32_t>();
    Pop<std::uint32_t>();
    HBKey<255> key(KNull);
    Pop(key);
    Pop<std::uint8_t>();
    Pop<std::uint32_t>();
    Pop<std::uint64_t>();
    DBError error = kErrorNotAvailable;
    // Only in the file of the call: with a guest go the locks of his file.
    if (type <= kDBLockX + 2 && file == static_cast<std::int32_t>(GetHeader().file) &&
        NetHost::Get().FindGuest(*this))
      error = DBLockMgr::Get().LocalLock(static_cast<DBLockType>(type), kDBLockNone,
                                         GuestUser(*this, transaction), DBLock::MakePath(file, key, 0),
                                         nullptr, 0);
    // One that was granted while he went would stay for ever.
    if (error == 0 && !NetHost::Get().FindGuest(*this)) {
      DBLockMgr::Get().LocalKillAllLocks(GuestUser(*this, transaction), file, true);
      error = kErrorNotAvailable;
    }
    ResetPerformPush();
    if (error != 0) {
      DBLockError detail(error.GetCode());
      Push(std::uint8_t{0});
      Push(detail.Retrieve(error) ? detail.GetUserNameList() : unistring());
    }
    Push(static_cast<std::uint16_t>(error.GetCode()));
    return true;
  }
};

class DBRemoteUnlock final : public RCTransaction {
public:
  using RCTransaction::RCTransaction;
  bool Perform() override {
    auto const type = Pop<std::uint16_t>();
    auto const transaction = Pop<std::uint32_t>();
    auto const file = Pop<std::int32_t>();
    HBKey<255> key(KNull);
    Pop(key);
    Pop<std::uint32_t>();
    Pop<std::uint32_t>();
    static_cast<void>(DBLockMgr::Get().LocalUnlock(GuestUser(*this, transaction),
                                                   DBLock::MakePath(file, key, 0),
                                                   static_cast<DBLockType>(type), nullptr));
    ResetPerformPush();
    return true;
  }
};

class DBRemoteKillAllLocks final : public RCTransaction {
public:
  using RCTransaction::RCTransaction;
  bool Perform() override {
    bool const anyTransaction = Pop<std::uint8_t>() != 0;
    auto const transaction = Pop<std::uint32_t>();
    DBLockMgr::Get().LocalKillAllLocks(GuestUser(*this, transaction),
                                       static_cast<std::int32_t>(GetHeader().file), anyTransaction);
    ResetPerformPush();
    return true;
  }
};

class GuestLocks final : public DBLockRemote {
public:
  DBError KillAllLocks(DBLockUser const& user, std::int32_t file, bool anyTransaction) override {
    DBRemoteKillAllLocks call(user.GetConnection(), 65, 29, user.GetSessionId(), file);
    call.Push(file);
    call.Push(user.GetTransactionId());
    call.Push(std::uint8_t{anyTransaction});
    return call.Send() != 0 ? kErrorHostLost : 0;
  }
  DBError Lock(DBLockType type, DBLockUser const& user, DBLockPathPtr const& path, std::uint32_t timeout,
               DBLockArgs const*) override {
    for (std::uint32_t waited = 0;; waited += 20) {
      DBRemoteLock call(user.GetConnection(), 60, 2085, user.GetSessionId(), path->GetHostFileId());
      call.Push(std::uint64_t{0});
      call.Push(timeout);
      call.Push(std::uint8_t{0});
      call.Push(path->GetKey());
      call.Push(std::uint32_t{0});
      call.Push(path->GetHostFileId());
      call.Push(user.GetTransactionId());
      call.Push(static_cast<std::uint16_t>(type));
      if (call.Send() != 0 || call.GetTransactionLength() < 2) return kErrorHostLost;
      auto const error = call.Pop<std::uint16_t>();
      if (error == 0) return 0;
      unistring const names = call.Pop<unistring>();
      if (error != kErrorLockConflict || waited / 1000 >= timeout || type == kDBLockW)
        return Conflict(error, type, user, path, names);
      Thread::Sleep(20);
    }
  }
  DBError Upgrade(DBLockType from, DBLockType to, DBLockUser const& user, DBLockPathPtr const& path,
                  std::uint32_t timeout) override {
    DBError const error = Lock(to, user, path, timeout, nullptr);
    return error == 0 ? Unlock(from, user, path, {}) : error;
  }
  DBError Unlock(DBLockType type, DBLockUser const& user, DBLockPathPtr const& path,
                 DBLockArgs const&) override {
    DBRemoteUnlock call(user.GetConnection(), 62, 320, user.GetSessionId(), path->GetHostFileId());
    call.Push(std::uint32_t{0});
    call.Push(std::uint32_t{0});
    call.Push(path->GetKey());
    call.Push(path->GetHostFileId());
    call.Push(user.GetTransactionId());
    call.Push(static_cast<std::uint16_t>(type));
    return call.Send() != 0 ? kErrorHostLost : 0;
  }
  DBError RequestNotification(DBLockUser const&, DBLockPathPtr const&, DBLockArgs const&) override {
    return 0;
  }

private:
  static DBError Conflict(int code, DBLockType type, DBLockUser const& user, DBLockPathPtr const& path,
                          unistring const& names) {
    DBLockError detail(code, type, user, path);
    detail.SetUserNameList(names);
    return DBError(detail);
  }
};

// --- 71, 14, 70: new records, and commits ----------------------------------------------------------------------

class RCCreateRecord final : public RCTransaction {
public:
  using RCTransaction::RCTransaction;
  bool Perform() override {
    auto const transaction = Pop<std::uint32_t>();
    auto const count = Pop<std::uint32_t>();
    HBKey<10> table(KNull);
    Pop(table);
    auto const guest = NetHost::Get().FindGuest(*this);
    ResetPerformPush();
    Push(std::uint32_t{guest ? 0u : 18u});
    HBSerialKey<9> first(0);
    if (guest) {
      HBKey<15> records(table);
      records.Append(KItems);
      static_cast<void>(DBLockMgr::Get().LocalLock(
          kDBLockIW, kDBLockNone, GuestUser(*this, transaction),
          DBLock::MakePath(static_cast<std::int32_t>(GetHeader().file), records, 0), nullptr, 0));
      DBTableProxy& proxy = guest->fileUser->GetTableProxy(HBSerialKey<5>(table));
      first = HBSerialKey<9>(proxy.GetFacts().TakeRowIds(guest->fileUser->GetMainFile(), table, count));
    }
    Push(first);
    return true;
  }
};

class RCUploadRecords final : public RCUploadDownload {
public:
  using RCUploadDownload::RCUploadDownload;
  Error Call(HBPosition const& records) { return Exchange(&records, nullptr); }

private:
  void PerformOperation() override {
    if (auto const guest = NetHost::Get().FindGuest(*this)) {
      std::lock_guard const lock(guest->mutex);
      guest->records = mTransfer;
    }
    mTransfer = nullptr;
  }
};

class RCCommitRecords final : public RCUploadDownload {
public:
  using RCUploadDownload::RCUploadDownload;
  Error Call(std::uint32_t transaction, HBPosition const& held) {
    mId = transaction;
    return Exchange(&held, nullptr);
  }

private:
  void PushRequest() override {
    Push(std::uint8_t{1});
    Push(mId);
  }
  void PopRequest() override {
    mId = Pop<std::uint32_t>();
    Pop<std::uint8_t>();
  }
  // A guest that gets no answer knows that nothing was committed.
  void PerformOperation() override {
    auto const guest = NetHost::Get().FindGuest(*this);
    if (!guest) throw std::runtime_error("no such guest");
    std::shared_ptr<HBPosition> const records = std::exchange(guest->records, nullptr);
    std::lock_guard const lock(guest->commits);  // a session does one thing at a time
    if (guest->isGone) throw std::runtime_error("the guest is gone");
    DBTransaction transaction(false, mId);
    HBKey<255> table(KNull);
    HBPosition tables(*mTransfer);
    DBError error;
    for (tables.GetBegin(); tables.GetNext(table) != HBPosition::kNoNode;) {
      DBRecordCursor cursor(*guest->fileUser, HBSerialKey<5>(table));
      HBKey<255> items(table);
      items.Append(KItems);
      HBPosition rows;
      HBKey<255> row(KNull);
      unsigned char state[2];
      std::uint32_t size = 0;
      if (!rows.GetAnchor(*mTransfer, items)) continue;
      for (rows.GetBegin(); error == 0;) {
        HBPosition::NodeState const found = rows.GetNext(row, state, size, sizeof state);
        if (found == HBPosition::kNoNode) break;
        std::vector<HBKey<10>> fields;
        if (found == HBPosition::kBranchNode) {
          HBPosition below;
          below.GetAnchor(rows, row);
          HBKey<255> field(KNull);
          for (below.GetBegin(); below.GetNext(field) != HBPosition::kNoNode;) fields.emplace_back(field);
        }
        HBPosition values;
        if (records) values.GetAnchor(*records, items);
        cursor.Set(HBSerialKey<9>(row));
        auto const what =
            found == HBPosition::kBranchNode ? DBTransaction::kModified : DBTransaction::RowState(state[0]);
        error = transaction.AdoptRow(cursor, what, values, fields);
      }
    }
    if (error == 0) error = transaction.Commit(nullptr, false);
    if (error != 0) transaction.LeaveLocks();
    if (error != 0) throw std::runtime_error("commit of a guest failed: " + std::to_string(error.GetCode()));
    mTransfer = nullptr;
  }
  std::uint32_t mId = 0;
};

// --- 72, 85: serial numbers and indexes -----------------------------------------------------------------------

class RCHostSerialize final : public RCTransaction {
public:
  using RCTransaction::RCTransaction;
  bool Perform() override {
    auto const flags = Pop<std::uint32_t>();
    auto const step = Pop<std::int32_t>();
    auto value = Pop<unistring>();
    HBKey<10> field(KNull);
    HBKey<10> table(KNull);
    Pop(field);
    Pop(table);
    DBError error = 18;
    if (auto const guest = NetHost::Get().FindGuest(*this))
      error = RCSerialize::NextSerialValue(*guest->fileUser, table, field, value, step, flags);
    ResetPerformPush();
    Push(static_cast<std::int32_t>(error.GetCode()));
    Push(value);
    return true;
  }
};

class RCBuildIndex final : public RCTransaction {
public:
  using RCTransaction::RCTransaction;
  bool Perform() override {
    HBKey<10> table(KNull);
    HBKey<10> field(KNull);
    Pop(table);
    Pop(field);
    auto const options = Pop<std::uint32_t>();
    DBError error = kErrorFileClosed;
    if (auto const guest = NetHost::Get().FindGuest(*this)) {
      std::lock_guard const lock(guest->commits);
      error = DBField(*guest->fileUser, table, field).BuildIndexIfMissing(options);
    }
    ResetPerformPush();
    Push(unistring());
    Push(static_cast<std::uint16_t>(error.GetCode()));
    return true;
  }
};

// --- 86: query programs --------------------------------------------------------------------------------------

class RCQueryProgram final : public RCUploadDownload {
public:
  using RCUploadDownload::RCUploadDownload;
  DBError Call(HBPosition& program) {
    HBPosition answers;
    answers.SetAnchor(program, KDownload);
    if (Exchange(&program, &answers) != 0) return kErrorHostLost;
    HBKey<4> error(KNull);
    if (answers.Get(KBegin, error, 4) == HBPosition::kNoNode) return 0;
    return error.Length() == 3 ? error[2] << 8 | error[3] : 0;
  }

private:
  void PerformOperation() override {
    auto const guest = NetHost::Get().FindGuest(*this);
    DBError error = 18;
    std::shared_ptr<HBPosition> const whole = mTransfer;
    if (guest) {
      std::lock_guard const lock(guest->commits);
      std::vector<HBSerialKey<5>> tables;
      bool const isEdit = FindEdited(*whole, tables);
      DBFile::SchemaChange change(isEdit ? guest->fileUser->GetMainFile() : nullptr);
      error = DBQueryProgram(*whole).Execute(guest->session.get());
      if (DBError const closed = change.End(); error == 0) error = closed;
      guest->fileUser->FollowSchema();
      // The guest holds the locks of these tables.
      for (HBSerialKey<5> const& table : tables)
        static_cast<void>(DBRecordContext::Get().ApplySchemaChanges(*guest->fileUser, table, false));
    }
    auto* const answers = new HBPosition;
    answers->SetAnchor(*whole, KDownload);
    mTransfer =
        std::shared_ptr<HBPosition>(answers, [whole](HBPosition const* position) { delete position; });
    if (error == 0) return;
    unsigned char const code[] = {2, static_cast<unsigned char>(error.GetCode() >> 8),
                                  static_cast<unsigned char>(error.GetCode())};
    mTransfer->Put(KBegin, code, sizeof code);
  }
  // Whether the program writes catalogs, and the tables whose fields are among them.
  static bool FindEdited(HBPosition const& program, std::vector<HBSerialKey<5>>& tables) {
    HBPosition instructions;
    HBPosition instruction;
    HBKey<255> key(KNull);
    bool isEdit = false;
    if (!instructions.GetAnchor(program, KInstructions)) return false;
    while (instructions.GetNext(key) != HBPosition::kNoNode) {
      std::uint8_t opcode = 0;
      if (!instruction.GetAnchor(instructions, key) || !instruction.GetSwapped(KOpcode, opcode)) continue;
      if (opcode != DBQueryProgram::kUploadMultipleOp) continue;
      isEdit = true;
      HBKey<255> path(KNull);
      HBKey<255> table(KNull);
      instruction.Get(KDest, path, 255);
      if (path.IsValid() && path.SubKeyCount() > 1) path.Extract(table, 1);
      if (table.Length() <= 5 && IsBaseTableKey(table)) tables.emplace_back(table);
    }
    return isEdit;
  }
};

// Nothing, to measure what a call costs.
class RCNothing final : public RCTransaction {
public:
  using RCTransaction::RCTransaction;
  bool ValidTransaction() const override { return true; }
  bool Perform() override { return true; }
};

// Each call looks for its guest by itself.
class GuestRules final : public RCCallRules {
  bool MayPerform(RCTransaction const&) override { return true; }
  void AddNews(RCConnection& guest) override { NetHost::AddNews(guest); }
  void Disconnected(RCConnection& peer) override { NetHost::Get().RemoveGuests(peer); }
};

// News of those who ask for nothing.
class Ticks {
public:
  static void Start() {
    if (!sThread.joinable()) sThread = std::jthread(&Run);
  }
  static void Stop() { sThread = {}; }

private:
  static void Run(std::stop_token const& stop) {
    while (!stop.stop_requested()) {
      std::this_thread::sleep_for(std::chrono::milliseconds(250));
      RCNetworkStack::Get().GetConnectionList().TickleAConnection();
    }
  }
  static inline std::jthread sThread;
};

// What the trial asks of the network.
DBError Start(bool asGuest, std::uint16_t port, std::string const& certificate,
              std::string const& authorities) {
  static std::string keyFile, authorityFile;
  keyFile = certificate;
  authorityFile = authorities;
  if (!authorityFile.empty()) QNSSLContext::SetContext(authorityFile.c_str(), keyFile.c_str(), "");
  RCNetworkStack::SetListeningPort(port);
  RCNetworkStack::SetListening(authorityFile.empty() ? RCNetworkStack::kListensPlainly
                                                     : RCNetworkStack::kListensEncrypted);
  RCNetworkStack::Get().SetConnectionStatsGathering(true, false);
  DBError const started(RCNetworkStack::Get().Initialize(asGuest));
  if (started == 0) Ticks::Start();
  return started;
}

void RegisterCalls() {
  RCNetworkStack& network = RCNetworkStack::Get();
  network.Register<RCGetFileList>(77, "GetFileList");
  network.Register<RCOpen>(78, "Open File");
  network.Register<RCLogin>(80, "Login");
  network.Register<RCLogout>(81, "Logout");
  network.Register<RCDownloadWithLock>(90, "Download With Lock");
  network.Register<RCDownloadList>(92, "Download List");
  network.Register<RCCompareModCounts>(89, "Compare Mod Counts");
  network.Register<DBRemoteLock>(60, "Lock");
  network.Register<DBRemoteUnlock>(62, "Unlock");
  network.Register<DBRemoteKillAllLocks>(65, "Kill All Locks");
  network.Register<RCCreateRecord>(71, "Host Create Record");
  network.Register<RCUploadRecords>(14, "RCUploadListToHostTempLocation");
  network.Register<RCCommitRecords>(70, "Host Commit");
  network.Register<RCHostSerialize>(72, "Host Get Serial");
  network.Register<RCBuildIndex>(85, "Build Index");
  network.Register<RCQueryProgram>(86, "Query Program");
  network.Register<RCNothing>(127, "Nothing");
  static GuestRules rules;
  network.SetCallRules(&rules);
}

void NetHost::RegisterCallsOnce() {
  RegisterCalls();
  Ticks::Start();
  DBHostedFile::Install();
  static GuestLocks locks;
  DBLockRemote::Install(&locks);
}

}  // namespace

class GuestsOfOneself {
public:
  GuestsOfOneself() {
    if (!std::getenv("VELMAR_AS_GUEST")) return;
    DBSession::sAsGuest = &NetHost::OpenAsGuest;
    if (*std::getenv("VELMAR_AS_GUEST") == '2') DBHost::sIsAskedForNews = true;
    DBSession::sStopNetwork = [] { Hosts::Stop(); };
  }
} const sGuestsOfOneself;

Error BindHost(std::string const& host, std::uint16_t port, RCConnectionPtr& connection) {
  RCNetAddress address(unistring::FromUTF8(host));
  address.SetPort(port);
  Task task(3, Task::kCancellable, 0, 0);
  return RCNetworkStack::Get().BindRemoteConnection(address, connection, task, nullptr, true);
}

// --- The guest's calls ---------------------------------------------------------------------------------------

Error CallOpenFile(RCConnectionPtr const& connection, unistring const& name, std::int32_t& remoteSerial,
                   std::uint32_t& randomSeed, std::uint64_t& incarnation, bool& isReadOnly) {
  RCOpen call(connection, 78, 2334, 0, 0);
  call.Push(incarnation);
  call.Push(unistring(u"qnapp"));
  call.Push(name);
  call.Push(unistring());
  call.Push(std::uint16_t{7});
  if (Error const error = call.Send(); error != 0) return error;
  if (call.GetTransactionLength() < 2) return kErrorHostLost;
  auto const error = call.Pop<std::uint16_t>();
  call.Pop<unistring>();
  randomSeed = ~call.Pop<std::uint32_t>();
  isReadOnly = call.Pop<std::uint8_t>();
  remoteSerial = call.Pop<std::int32_t>();
  call.Pop<std::uint16_t>();
  call.Pop<std::uint8_t>();
  call.Pop<unistring>();
  call.Pop<std::uint32_t>();
  incarnation = call.Pop<std::uint64_t>();
  return call.HasFailed() ? Error(kErrorHostLost) : Error(error);
}

DBError CallLogin(RCConnectionPtr const& connection, std::uint32_t session, std::int32_t remoteSerial,
                  std::uint32_t number, DBAuthenticationInfo& credentials, HBAbstractKey& account) {
  RCLogin call(connection, 80, 9001, session, remoteSerial);
  PasswordHash const hash = LoginHash(number, *connection.get());
  call.PushEncrypt(hash, credentials.GetPrivilegeExtension());
  call.PushEncrypt(hash, credentials.GetPassword());
  call.PushEncrypt(hash, credentials.GetUserNameW());
  call.Push(unistring());
  call.Push(std::uint8_t{0});
  call.Push(remoteSerial);
  if (Error const error = call.Send(); error != 0) return DBError(error);
  if (call.GetTransactionLength() < 2) return kErrorHostLost;
  auto const error = call.Pop<std::uint16_t>();
  HBKey<255> key(KNull);
  call.Pop(key);
  account = key;
  return error;
}

void CallLogout(RCConnectionPtr const& connection, std::uint32_t session, std::int32_t remoteSerial) {
  constexpr int kMost = 2000;  // milliseconds: whoever closes a file keeps others from opening theirs
  RCLogout call(connection, 81, 20, session, remoteSerial);
  call.SetPatience(kMost);
  static_cast<void>(call.Send());
}

Error CallDownload(RCConnectionPtr const& connection, std::uint32_t session, std::int32_t remoteSerial,
                   HBAbstractKey const& key, HBPosition const& to, HBPosition::NodeState& state) {
  return RCDownloadWithLock(connection, 90, 1048876, session, remoteSerial).Call(key, to, state);
}

Error CallCompareModCounts(RCConnectionPtr const& connection, std::uint32_t session,
                           std::int32_t remoteSerial, HBPosition const& counts, HBPosition& different) {
  return RCCompareModCounts(connection, 89, 1048622, session, remoteSerial).Call(counts, different);
}

Error CallDownloadList(RCConnectionPtr const& connection, std::uint32_t session, std::int32_t remoteSerial,
                       HBAbstractKey const& parent, HBPosition const& list, HBPosition& to) {
  return RCDownloadList(connection, 92, 1048875, session, remoteSerial).Call(parent, list, to);
}

Error CallCreateRecord(RCConnectionPtr const& connection, std::uint32_t session, std::int32_t remoteSerial,
                       std::uint32_t transaction, HBAbstractKey const& table, std::uint32_t count,
                       std::uint64_t& first) {
  RCCreateRecord call(connection, 71, 2063, session, remoteSerial);
  call.Push(table);
  call.Push(count);
  call.Push(transaction);
  if (Error const error = call.Send(); error != 0) return error;
  HBKey<10> row(KNull);
  call.Pop(row);
  auto const error = call.Pop<std::uint32_t>();
  first = HBSerialKey<9>(row).GetSerialKeyValue();
  return call.HasFailed() ? kErrorHostLost : static_cast<int>(error);
}

DBError CallSerialize(RCConnectionPtr const& connection, std::uint32_t session, std::int32_t remoteSerial,
                      HBAbstractKey const& table, HBAbstractKey const& field, unistring& value,
                      std::int32_t step, std::uint32_t flags) {
  RCHostSerialize call(connection, 72, 2565, session, remoteSerial);
  call.Push(table);
  call.Push(field);
  call.Push(value);
  call.Push(step);
  call.Push(flags);
  if (Error const error = call.Send(); error != 0) return DBError(error);
  value = call.Pop<unistring>();
  auto const error = call.Pop<std::int32_t>();
  return call.HasFailed() ? kErrorHostLost : error;
}

DBError CallBuildIndex(RCConnectionPtr const& connection, std::uint32_t session, std::int32_t remoteSerial,
                       HBAbstractKey const& table, HBAbstractKey const& field, std::uint32_t options) {
  RCBuildIndex call(connection, 85, 202, session, remoteSerial);
  call.Push(options);
  call.Push(field);
  call.Push(table);
  if (Error const error = call.Send(); error != 0) return DBError(error);
  auto const error = call.Pop<std::uint16_t>();
  return call.HasFailed() ? kErrorHostLost : int{error};
}

DBError CallProgram(RCConnectionPtr const& connection, std::uint32_t session, std::int32_t remoteSerial,
                    HBPosition& program) {
  return RCQueryProgram(connection, 86, 1048618, session, remoteSerial).Call(program);
}
DBError CallCommit(RCConnectionPtr const& connection, std::uint32_t session, std::int32_t remoteSerial,
                   std::uint32_t transaction, HBPosition const& records, HBPosition const& held) {
  Error error = RCUploadRecords(connection, 14, 1048877, session, remoteSerial).Call(records);
  if (error == 0)
    error = RCCommitRecords(connection, 70, 1048623, session, remoteSerial).Call(transaction, held);
  if (error == 0) return 0;
  return connection.get()->IsConnected() ? kErrorTableInUse : kErrorHostLost;
}

// --- What applications call ----------------------------------------------------------------------------------

DBError Hosts::Share(DBFileUser& fileUser, std::uint16_t port, std::string const& certificate,
                     std::string const& authorities) {
  RegisterCalls();
  if (DBError const error = fileUser.SetShareable(true); error != 0) return error;
  if (DBError const error = NetHost::Get().Share(fileUser.GetUniversalPath()); error != 0) return error;
  return Start(false, port, certificate, authorities);
}

DBError Hosts::StartGuest(std::string const& certificate, std::string const& authorities) {
  RegisterCalls();
  DBHostedFile::Install();
  static GuestLocks locks;
  DBLockRemote::Install(&locks);
  return Start(true, 5003, certificate, authorities);
}

void Hosts::SetPatience(std::uint32_t silence, std::uint32_t patience) {
  RCNetworkStack::GetPatience().silence = silence;
  RCNetworkStack::GetPatience().answer = patience;
}

void Hosts::GiveUp(DBFileUser& fileUser) {
  if (RCConnection* const host = fileUser.GetMainFile()->GetConnection()) host->GiveUp();
}

DBError Hosts::Reconnect(DBFileUser& fileUser) { return fileUser.GetHost()->Reconnect(); }

DBError Hosts::GetFileList(std::string const& host, std::uint16_t port, std::vector<unistring>& names) {
  RCConnectionPtr connection;
  if (Error const error = BindHost(host, port, connection); error != 0) return DBError(error);
  return RCGetFileList(connection, 77, 1053538, 0, 0).Call(names);
}

void Hosts::Stop() {
  NetHost::Get().Stop();
  Ticks::Stop();
  static_cast<void>(RCNetworkStack::Get().Uninitialize());
}

std::uint64_t Hosts::CountCalls() {
  RCStatsItem total;
  RCNetworkStack::Get().GetConnectionList().GetTotalStatistics(total, false);
  return total.counts[RCStatsItem::kCompleted];
}

DBError Hosts::Raw(std::string const& host, std::uint16_t port, std::string const& bytes,
                   std::string& reply) {
  RCConnectionPtr connection;
  if (Error const error = BindHost(host, port, connection); error != 0) return DBError(error);
  RCNothing call(connection, 127, std::max<std::uint32_t>(20, static_cast<std::uint32_t>(bytes.size())), 0,
                 0);
  call.SetTransactionLength(0);
  call.Push(bytes.data(), static_cast<std::uint32_t>(bytes.size()));
  DBError const error(call.Send());
  reply.assign(reinterpret_cast<char const*>(call.GetBuffer()), call.GetTransactionLength());
  return error;
}

DBError Hosts::Ping(std::string const& host, std::uint16_t port, std::uint32_t bytes) {
  RCConnectionPtr connection;
  if (Error const error = BindHost(host, port, connection); error != 0) return DBError(error);
  RCNothing call(connection, 127, bytes + 20, 0, 0);
  call.SetTransactionLength(bytes + 20);
  return DBError(call.Send());
}

}  // namespace Velmar

extern "C" {
extern char const velmarGuests;
char const velmarGuests = 0;
}
