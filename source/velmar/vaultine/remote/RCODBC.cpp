#include "vaultine/remote/RCODBC.h"

#include <map>
#include <mutex>

#include "DBFileReference.h"
#include "DBFileUser.h"
#include "DBPassword.h"
#include "DBTable.h"
#include "HBStreams.h"
#include "NetHostSession.h"
#include "RCConnection.h"
#include "RCNetworkStack.h"
#include "support/ApplicationInfo.h"
#include "support/MemoryReserve.h"
#include "vaultine/odbc/ODBCResultWatch.h"
#include "vaultine/remote/GuestIndex.h"
#include "vaultine/remote/GuestRights.h"

namespace QNODBC {

using namespace Velmar;

namespace {

// --- What a host has connected for its guests --------------------------------------------------------------------------

using ConnectionPtr = RefCountedObjPtr<ODBCConnection>;

constexpr std::ptrdiff_t kMostConnections = 100;  // of a login, which needs one or two for each source

class HostedConnections {
public:
  static HostedConnections& Get() {
    static auto* const connections = new HostedConnections;
    return *connections;
  }
  struct Hosted {
    ConnectionPtr connection;
    NetGuestId login;
    unistring source;                      // when the file has lent its credentials for it
    std::vector<HBSerialKey<5>> tables{};  // that the file shows of it
  };
  // A place for one that is about to be made: whoever connects several times at once has no more than others. 0: he has all that he
  // may.
  std::uint32_t Reserve(NetGuestId const& login) {
    std::lock_guard const lock(mMutex);
    auto const own = std::count_if(mConnections.begin(), mConnections.end(),
                                   [&](auto const& each) { return each.second.login == login; });
    if (own >= kMostConnections) return 0;
    mConnections[mNext].login = login;
    return mNext++;
  }
  // Nothing when the place is gone, as after a logout.
  void Put(std::uint32_t number, ConnectionPtr connection, unistring source,
           std::vector<HBSerialKey<5>> tables) {
    std::lock_guard const lock(mMutex);
    auto const found = mConnections.find(number);
    if (found == mConnections.end()) return;
    found->second.connection = std::move(connection);
    found->second.source = std::move(source);
    found->second.tables = std::move(tables);
  }
  // Numbers can be guessed, and the line over which a call comes can't. Without a connection: he has no such one.
  Hosted Find(std::uint32_t number, RCConnection const& guest) const {
    std::lock_guard const lock(mMutex);
    auto const found = mConnections.find(number);
    return found != mConnections.end() && found->second.login.connection == &guest ? found->second : Hosted();
  }
  void Remove(std::uint32_t number) {
    Drop([number](auto const& each) { return each.first == number; });
  }
  void RemoveAll(RCConnection const& guest) {
    Drop([&guest](auto const& each) { return each.second.login.connection == &guest; });
  }
  void RemoveAll(NetGuestId const& login) {
    Drop([&login](auto const& each) { return each.second.login == login; });
  }
  bool HasAny(RCConnection const& guest) const {
    std::lock_guard const lock(mMutex);
    return std::any_of(mConnections.begin(), mConnections.end(),
                       [&guest](auto const& each) { return each.second.login.connection == &guest; });
  }

private:
  // They close outside of the lock, which may take long.
  template <class Test>
  void Drop(Test const& test) {
    std::vector<ConnectionPtr> gone;
    std::lock_guard const lock(mMutex);
    std::erase_if(mConnections, [&](auto& each) {
      if (!test(each)) return false;
      gone.push_back(std::move(each.second.connection));
      return true;
    });
  }

  mutable std::mutex mMutex;
  std::map<std::uint32_t, Hosted> mConnections;
  std::uint32_t mNext = 1;
};

// What a reply says of an error: the driver's text travels before the code.
void PushError(RCTransaction& call, DBError const& error) {
  call.Push(ErrorString(error).GetText());
  call.Push(static_cast<std::uint16_t>(error.GetCode()));
}
DBError PopError(RCTransaction& call) {
  auto const code = call.Pop<std::uint16_t>();
  unistring const message = call.Pop<unistring>();
  if (call.HasFailed()) return kErrorHostLost;
  return code == kErrorExternalDatabase ? DBError(ErrorString(code, message)) : DBError(code);
}

// A driver may wait for ever. It is left alone with that when the host ends, or his guest has gone.
std::function<bool()> HasGuest(RCTransaction const& call) {
  return [&call] { return call.GetConnection().IsConnected(); };
}

// --- What a guest has there --------------------------------------------------------------------------------------------

// It lasts as long as the login at the host, which ends with the line, or sooner when he puts out this one alone. For the next login it is
// made anew, but for transactions: theirs are lost.
class GuestConnection final : public ODBCHostedConnection {
public:
  GuestConnection(DBFileUser const& fileUser, unistring dataSource, DBAuthenticationInfo const& credentials,
                  bool isConnectionString, bool autoCommit)
      : mFileUser(fileUser.weak_from_this()),
        mDataSource(std::move(dataSource)),
        mCredentials(credentials),
        mIsConnectionString(isConnectionString),
        mAutoCommit(autoCommit) {}
  ~GuestConnection() override {
    if (mHost && mHost->IsConnected()) static_cast<void>(RCODBCCommand(mHost).Call(mNumber, kDisconnect));
  }
  DBError Connect(DBFileUser const& fileUser, ODBCDescription& description) {
    RCODBCConnect call(fileUser);
    std::uint32_t const login = fileUser.GetHostLogin();
    std::uint32_t number = 0;
    DBError const error =
        call.Call(mDataSource, mCredentials, mIsConnectionString, mAutoCommit, description, number);
    if (error != 0) return error;
    mHost = call.GetConnectionPtr();
    mLogin = login;
    mNumber = number;
    return 0;
  }
  DBError Ask(ODBCRequest const& request, HBPosition& batch) override {
    if (std::shared_ptr<DBFileUser const> const fileUser = mFileUser.lock(); !IsThere(fileUser.get())) {
      ODBCDescription ignored;
      bool const mayConnect = (mAutoCommit || mHasEnded) && fileUser;
      if (DBError const error = mayConnect ? Connect(*fileUser, ignored) : DBError(kErrorHostLost);
          error != 0)
        return error;
    }
    mHasEnded = false;
    return RCODBCQuery(mHost).Call(mNumber, request, batch);
  }
  DBError Do(Command command) override {
    bool const isThere = IsThere(mFileUser.lock().get());
    // What waited for a commit has gone with the former connection, and the next one may begin with each statement by itself.
    DBError const error = isThere                  ? RCODBCCommand(mHost).Call(mNumber, command)
                          : command == kAutoCommit ? DBError()
                                                   : DBError(kErrorHostLost);
    if (error == 0 && (command == kAutoCommit || command == kManualCommit))
      mAutoCommit = command == kAutoCommit;
    if (error == kErrorHostLost && (command == kCommit || command == kRollback)) mHasEnded = true;
    return error;
  }

private:
  bool IsThere(DBFileUser const* fileUser) const {
    return fileUser && fileUser->GetHostLogin() == mLogin && mHost->IsConnected();
  }

  std::weak_ptr<DBFileUser const> const mFileUser;
  unistring const mDataSource;
  DBAuthenticationInfo const mCredentials;
  bool const mIsConnectionString;
  bool mAutoCommit;
  bool mHasEnded = false;  // the transaction that was lost: whoever began it has heard of that
  RCConnectionPtr mHost;
  std::uint32_t mLogin = 0;
  std::uint32_t mNumber = 0;
};

class Hosts final : public ODBCHosts {
public:
  DBError Connect(DBFileUser const& fileUser, unistring const& dataSource,
                  DBAuthenticationInfo const& credentials, bool isConnectionString, bool autoCommit,
                  ODBCDescription& description, std::unique_ptr<ODBCHostedConnection>& connection) override {
    auto made =
        std::make_unique<GuestConnection>(fileUser, dataSource, credentials, isConnectionString, autoCommit);
    DBError const error = made->Connect(fileUser, description);
    if (error == 0) connection = std::move(made);
    return error;
  }
  DBError GetSources(DBFileUser const& fileUser, DSNList& list, bool systemOnly) override {
    return RCGetDSNList(fileUser).Call(list, systemOnly);
  }
};

}  // namespace

void InstallODBCHosts() {
  RCNetworkStack& network = RCNetworkStack::Get();
  network.Register<RCGetDSNList>(20, "Get DSN List");
  network.Register<RCODBCConnect>(21, "Create ODBC Connection");
  network.Register<RCODBCCommand>(22, "ODBC Connection Command");
  network.Register<RCODBCQuery>(23, "ODBC Query");
  static auto& hosts = *new Hosts;
  ODBCHosts::sInstalled = &hosts;
}
void DropODBCConnections(RCConnection const& guest) { HostedConnections::Get().RemoveAll(guest); }
void DropODBCConnections(NetGuestId const& login) { HostedConnections::Get().RemoveAll(login); }
bool HasODBCConnections(RCConnection const& guest) { return HostedConnections::Get().HasAny(guest); }

// --- 20: data sources --------------------------------------------------------------------------------------------------

DBError RCGetDSNList::Call(DSNList& list, bool systemOnly) {
  mSystemOnly = systemOnly;
  HBTempPosition answer;
  if (Error const error = Exchange(nullptr, &answer); error != 0) return error;
  HBCharIStream stream(answer, KItems);
  for (auto count = stream.Get<std::uint16_t>(); count > 0 && !stream.HasFailed(); --count) {
    DSNInfo& source = list.emplace_back();
    stream.Get(source.name);
    stream.Get(source.description);
  }
  return 0;
}

void RCGetDSNList::PerformOperation() {
  DSNList list;
  if (FindGuest(*this)) GetDSNList(nullptr, list, mSystemOnly & 1);
  HBCharOStream stream(*mTransfer, KItems);
  stream.Put(static_cast<std::uint16_t>(list.size()));
  for (DSNInfo const& source : list) {
    stream.Put(source.name);
    stream.Put(source.description);
  }
}

// --- 21: connecting ----------------------------------------------------------------------------------------------------

namespace {

constexpr std::uint32_t kFormatVersion = 7;

// How far a single sign-on of Windows has come. Only hosts there take part in one, and so no guest of this machine begins it.
constexpr std::uint8_t kNoSignOn = 0;

}  // namespace

PasswordHash RCODBCConnect::MakeHash(unistring const& dataSource) const {
  PasswordHash hash(DBPassword::kHashSize);
  static_cast<void>(
      PasswordHash::ComputePasswordHash(dataSource, GetConnection().GetConnectionKey().GetBytes(),
                                        DBPassword::kSaltSize, DBPassword::GetPepper(), 1, hash));
  return hash;
}

DBError RCODBCConnect::Call(unistring const& dataSource, DBAuthenticationInfo const& credentials,
                            bool isConnectionString, bool autoCommit, ODBCDescription& description,
                            std::uint32_t& number) {
  PasswordHash const hash = MakeHash(dataSource);
  Push(kNoSignOn);
  Push(kFormatVersion);
  Push(std::uint8_t{autoCommit});
  Push(std::uint8_t{isConnectionString});
  PushEncrypt(hash, credentials.GetPassword());
  PushEncrypt(hash, credentials.GetUserNameW());
  Push(dataSource);
  if (Error const error = Send(); error != 0) return error;
  DBError const error = PopError(*this);
  number = Pop<std::uint32_t>();
  Pop(description.version);
  description.quote = static_cast<char16_t>(Pop<std::uint16_t>());
  for (bool* const has : {&description.hasDayOfWeek, &description.hasYearMonthDay,
                          &description.hasHourMinuteSecond, &description.hasExtract})
    *has = Pop<std::uint8_t>() != 0;
  description.system = static_cast<ODBCSystems::DBMSType>(Pop<std::uint8_t>());
  Pop(description.maxQueryLength);
  description.hostType = ApplicationInfo::MaskExeType(GetConnection().GetRemoteExecutableType());
  return HasFailed() ? DBError(kErrorHostLost) : error;
}

// Those that the file shows of a source. Several references may lead there.
static std::vector<HBSerialKey<5>> GetTables(DBFileUser& fileUser, unistring const& dataSource) {
  std::vector<HBSerialKey<5>> found;
  DBMemberTypedIterator<DBTable> tables(fileUser.GetTableCatalog(), DBCatalog::kByKey);
  tables.SetIgnorePrivileges(true);
  while (DBTable const* const table = tables.GetNext()) {
    DBFileReference const reference(fileUser.GetFileRefCatalog(), table->GetFileRefKey());
    if (reference.IsOdbcReference() && reference.GetDsn() == dataSource) found.emplace_back(table->GetKey());
  }
  return found;
}
static bool MayChangeAny(DBFileUser const& fileUser, std::vector<HBSerialKey<5>> const& tables) {
  return std::any_of(tables.begin(), tables.end(),
                     [&](HBSerialKey<5> const& table) { return MayChangeRecords(fileUser, table); });
}

// Older guests don't say which reference they mean. False: the file has none, and the host would connect as itself. Only who has full
// access may let it do that.
static bool FindCredentials(DBFileUser& fileUser, unistring const& dataSource, unistring const& wanted,
                            DBAuthenticationInfo& credentials) {
  DBFileRefCatalog& references = fileUser.GetFileRefCatalog();
  auto reference = std::make_unique<DBFileReference>(
      references, HBSerialKey<7>(static_cast<std::uint64_t>(wanted.StringToNum())));
  if (!reference->Exists() || !reference->IsOdbcReference() || reference->GetDsn() != dataSource)
    reference = references.Find(UniversalPath(kType_Odbc, {}, dataSource));
  if (reference) reference->GetOdbcAuthentication(credentials);
  return reference || fileUser.HasGlobalAccess();
}

// Tables for which the file lends him its credentials.
static bool MayUseAny(NetGuestFile& guest, std::vector<HBSerialKey<5>> const& tables) {
  OwnRights const own(guest);
  return tables.empty() || (own && MayChangeAny(*own, tables)) ||
         std::any_of(tables.begin(), tables.end(),
                     [&](HBSerialKey<5> const& table) { return !guest.GetHiddenData().HasTable(table); });
}

// Who may not know the credentials that his file has for a source can't send any. There they are those for his account.
static bool FindCredentials(NetGuestFile& guest, unistring const& dataSource, unistring const& wanted,
                            DBAuthenticationInfo& credentials, std::vector<HBSerialKey<5>>& tables) {
  NetGuestFile::Turn const turn(guest);
  if (!turn || !FindCredentials(guest.GetFileUser(), dataSource, wanted, credentials)) return false;
  tables = GetTables(guest.GetFileUser(), dataSource);
  return true;
}

static bool HasFullAccess(NetGuestFile& guest) {
  NetGuestFile::Turn const turn(guest);
  return turn && guest.GetFileUser().HasGlobalAccess();
}

DBError RCODBCConnect::Connect(ODBCDescription& description, std::uint32_t& number) {
  unistring dataSource = Pop<unistring>();
  PasswordHash const hash = MakeHash(dataSource);
  unistring name, password;
  PopEncrypt(hash, name);
  PopEncrypt(hash, password);
  bool const isConnectionString = Pop<std::uint8_t>() != 0;
  bool const autoCommit = Pop<std::uint8_t>() != 0;
  Pop<std::uint32_t>();
  std::uint8_t const signOn = Pop<std::uint8_t>();
  DBAuthenticationInfo credentials(name, password);
  RefCountedObjPtr<NetGuestFile> const guest = FindGuest(*this);
  unistring account = name;
  if (HasFailed() || signOn != kNoSignOn || !guest ||
      !RestrictConnection(dataSource, isConnectionString, account, password) ||
      (IsAccountOfHost(account) && !HasFullAccess(*guest)))
    return kErrorWrongAccount;
  bool const areLent = account.empty();
  std::vector<HBSerialKey<5>> tables;
  if (areLent) {
    if (!FindCredentials(*guest, dataSource, password, credentials, tables)) return kErrorWrongAccount;
    if (!MayUseAny(*guest, tables)) return kErrorNoRecordAccess;  // other credentials wouldn't help him
  }
  password.SecureClear();
  number = HostedConnections::Get().Reserve(guest->GetId());
  if (number == 0) return kErrorNoConnection;
  auto* const made = new ODBCConnection;
  ConnectionPtr const connection(made);
  ODBCConnection::DeleteODBCConnection(made);  // from here on it is the pointer's
  DBError error = ODBCResultWatch::Await(
      [=] { return connection->Connect(nullptr, dataSource, credentials, isConnectionString, autoCommit); },
      HasGuest(*this));
  if (error == 0 && connection->IsOfFiles() && !areLent && !HasFullAccess(*guest)) error = kErrorWrongAccount;
  if (error == 0) {
    description = connection->GetDescription();
    HostedConnections::Get().Put(number, connection, areLent ? dataSource : unistring(), std::move(tables));
  }
  // He may have gone meanwhile, and nobody would ever close it.
  if (error != 0 || !FindGuest(*this)) HostedConnections::Get().Remove(number);
  return error;
}

bool RCODBCConnect::Perform() {
  ODBCDescription description;
  std::uint32_t number = 0;
  DBError const error = Connect(description, number);
  ResetPerformPush();
  Push(description.maxQueryLength);
  Push(static_cast<std::uint8_t>(description.system));
  for (bool const has : {description.hasExtract, description.hasHourMinuteSecond, description.hasYearMonthDay,
                         description.hasDayOfWeek})
    Push(std::uint8_t{has});
  Push(static_cast<std::uint16_t>(description.quote));
  Push(description.version);
  Push(number);
  PushError(*this, error);
  return true;
}

// --- 22: commands ------------------------------------------------------------------------------------------------------

DBError RCODBCCommand::Call(std::uint32_t connection, std::uint16_t command) {
  Push(command);
  Push(connection);
  Error const error = Send();
  return error != 0 ? DBError(error) : PopError(*this);
}

bool RCODBCCommand::Perform() {
  constexpr int kErrorNoSuchCommand = 4;
  auto const number = Pop<std::uint32_t>();
  auto const command = Pop<std::uint16_t>();
  ConnectionPtr const connection = HostedConnections::Get().Find(number, GetConnection()).connection;
  DBError error = kErrorNotPossible;
  if (connection && !HasFailed()) {
    switch (command) {
      case ODBCHostedConnection::kDisconnect:
        HostedConnections::Get().Remove(number);
        error = 0;
        break;
      case ODBCHostedConnection::kAutoCommit:
      case ODBCHostedConnection::kManualCommit:
        error = ODBCResultWatch::Await(
            [=] { return connection->SetAutoCommitMode(command == ODBCHostedConnection::kAutoCommit); },
            HasGuest(*this));
        break;
      case ODBCHostedConnection::kCommit:
      case ODBCHostedConnection::kRollback:
        error = ODBCResultWatch::Await(
            [=] { return connection->Commit(command == ODBCHostedConnection::kRollback); }, HasGuest(*this));
        break;
      default:
        error = kErrorNoSuchCommand;
    }
  }
  ResetPerformPush();
  PushError(*this, error);
  return true;
}

// --- 23: statements ----------------------------------------------------------------------------------------------------

DBError RCODBCQuery::Call(std::uint32_t connection, ODBCRequest const& request, HBPosition& batch) {
  HBTempPosition sent;
  {
    HBCharOStream stream(sent, KBegin);
    request.Write(connection, stream);
  }
  Error const error = Exchange(&sent, &batch);
  return error != 0 ? DBError(error) : mError;
}

static RefCountedObjPtr<NetGuestFile> FindLogin(NetGuestId const& login) {
  std::shared_ptr<NetHostSession> const host = DBSession::GetNetHostSession(false);
  return host ? host->GetIndex().Find(login) : nullptr;
}

// His rights may have ended since he has connected.
static bool MayRead(NetGuestId const& login, std::vector<HBSerialKey<5>> const& tables) {
  RefCountedObjPtr<NetGuestFile> const guest = FindLogin(login);
  return guest && MayUseAny(*guest, tables);
}

// With the file's credentials he may do there what his account may do here: who can't change any of the source's tables only reads.
static bool MayChange(NetGuestId const& login, unistring const& dataSource) {
  RefCountedObjPtr<NetGuestFile> const guest = FindLogin(login);
  if (!guest) return false;
  NetGuestFile::Turn const turn(*guest);
  if (!turn) return false;
  DBFileUser& fileUser = guest->GetFileUser();
  return fileUser.HasGlobalAccess() || MayChangeAny(fileUser, GetTables(fileUser, dataSource));
}

void RCODBCQuery::PerformOperation() {
  MemoryReserve::Pause const untilItsEnd;  // its result may take any amount
  ODBCRequest request;
  std::uint32_t number = 0;
  HBCharIStream sent(*mTransfer, KBegin);
  bool const isComplete = request.Read(number, sent);
  HostedConnections::Hosted const hosted = HostedConnections::Get().Find(number, GetConnection());
  auto const batch = std::make_shared<HBTempPosition>();
  if (!isComplete || !hosted.connection) {
    mError = kErrorNotPossible;
  } else if (request.SendsFiles()) {
    mError = kErrorAccessDenied;
  } else if (!hosted.source.empty() && !MayRead(hosted.login, hosted.tables)) {
    mError = kErrorAccessDenied;
  } else if (!hosted.source.empty() && !request.OnlyReads(*hosted.connection) &&
             !MayChange(hosted.login, hosted.source)) {
    mError = kErrorNoWriteAccess;
  } else {
    mError = request.Run(*hosted.connection, *batch, HasGuest(*this));
  }
  mTransfer = nullptr;
  if (mError == 0) mTransfer = batch;
}

void RCODBCQuery::PushResult() { PushError(*this, mError); }
// Each piece has one, and that tells of the statement with which it has run.
void RCODBCQuery::PopResult() {
  DBError const error = PopError(*this);
  if (mError == 0) mError = error;
}

}  // namespace QNODBC
