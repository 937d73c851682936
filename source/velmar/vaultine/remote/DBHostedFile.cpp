#include "vaultine/remote/DBHostedFile.h"

#include <algorithm>
#include <condition_variable>
#include <functional>
#include <shared_mutex>

#include "DBFileUser.h"
#include "DBKeys.h"
#include "DBNotifications.h"
#include "DBPrivileges.h"
#include "DBQueryProgram.h"
#include "DBRidList.h"
#include "DBSession.h"
#include "DBTableProxy.h"
#include "DBTransaction.h"
#include "HBEncryptionInfo.h"
#include "HBSubTree.h"
#include "NetHostSession.h"
#include "RCConnection.h"
#include "RCNetworkStack.h"
#include "ZORO.h"
#include "network/orb/RCHearing.h"
#include "support/Digest.h"
#include "support/Digits.h"
#include "support/Directory.h"
#include "support/MemoryReserve.h"
#include "support/Thread.h"
#include "vaultine/catalog/Patience.h"
#include "vaultine/files/HostedEnd.h"
#include "vaultine/files/OpenFlags.h"
#include "vaultine/frame/DBMesg.h"
#include "vaultine/locks/AskPatiently.h"
#include "vaultine/records/CommitParts.h"
#include "vaultine/records/MissedValues.h"
#include "vaultine/remote/DBRemoteQueryProgram.h"
#include "vaultine/remote/GuestIndex.h"
#include "vaultine/remote/HostBinding.h"
#include "vaultine/remote/HostEdits.h"
#include "vaultine/remote/HostLogin.h"
#include "vaultine/remote/HostedMoment.h"
#include "vaultine/remote/RCCommitRecords.h"
#include "vaultine/remote/RCCompareModCounts.h"
#include "vaultine/remote/RCDownload.h"
#include "vaultine/remote/RCLogin.h"
#include "vaultine/remote/RCOpen.h"
#include "vaultine/remote/RCSchemaCalls.h"
#include "vaultine/remote/RCUpload.h"
#include "vaultine/storage/HBEngine.h"
#include "vaultine/storage/HBPad.h"
#include "vaultine/storage/HPage.h"
#include "vaultine/valuelists/DBValueListCache.h"
#include "vaultine/values/DBContainerUses.h"
#include "vaultine/values/DBRowValues.h"

namespace Velmar {

namespace {

// Those that are open, for what hosts tell. Not the engine's list: whoever has that may wait for a place that is on its way, and
// what comes along with it would wait for him.
std::mutex sHostedMutex;
auto& sFollowed = *new std::condition_variable;
auto& sHosted =
    *new std::vector<DBHostedFile*>;  // a thread looks at them also while an exit() ends the process

thread_local int tFollowing = 0;            // this thread does what it has been told to
thread_local std::vector<DBFile*> tEnding;  // once it has done that

// The application may close files while this thread waits for an answer. Their ends wait for those who follow something there, and one
// of them is this thread, or waits for it in turn.
bool EndsLater(DBFile& file) {
  if (tFollowing != 0) tEnding.push_back(&file);
  return tFollowing != 0;
}

}  // namespace

// --- Opening -----------------------------------------------------------------------------------------------

DBHostedFile::DBHostedFile(UniversalPath const& path, DBSession& session, unistring const& keyword,
                           QNCertVerifyCallBackInfo* certificateCheck)
    : DBFile(UniversalPath(), &session),
      mHostedPath(path),
      mKeyword(keyword),
      mOpener(&session),
      mCertificateCheck(certificateCheck),
      mCopy(*this, *this) {}
DBHostedFile::~DBHostedFile() {
  static_cast<void>(DBHostedFile::Close());
  PausingThreads::Forget(*this);
}

void DBHostedFile::Install() {
  DBHostMoment::sBegin = &BeginMoment;
  HostedEnd::sEndsLater = &EndsLater;
  MissedValues::sAsk = [](DBTableProxy const& table, HBSerialKey<5> const& field, HBSerialKey<9> const* row) {
    return static_cast<DBHostedFile*>(table.GetFileUser().GetMainFile())
        ->mNeeds.IsKeptBack(table, field, row);
  };
  DBFile::sMakeHosted = [](UniversalPath const& path, DBSession& session, unistring const& keyword,
                           QNCertVerifyCallBackInfo* certificateCheck) -> std::unique_ptr<DBFile> {
    return std::make_unique<DBHostedFile>(path, session, keyword, certificateCheck);
  };
}

// A person may be asked about the host, and may take any time to answer.
DBError DBHostedFile::FindHost(DBSession& session, UniversalPath& path, bool wasEncrypted,
                               RCConnectionPtr& connection) const {
  // 20601: others can't reach this machine, but it them.
  if (Error const error = RCNetworkStack::Get().Initialize(true); error != 0 && error != kErrorPortInUse)
    return error;
  if (IsAnyHost(path)) {
    if (DBError const error = FindHostNearby(session, mKeyword, path); error != 0) return error;
  }
  return BindToHost(session, MakeNetAddressFromPath(path), mCertificateCheck, wasEncrypted, connection);
}

DBError DBHostedFile::OpenThere(RCConnectionPtr const& connection) {
  RCOpen::File file;
  file.incarnation = mIncarnation;
  if (DBError const error = RCOpen(connection).Call(mHostedPath, mKeyword, file); error != 0) return error;
  RCConnectionPtr const former = mConnection;  // which may end with the last who counts on it
  SetReadOnlyAtHost(file.isReadOnly);
  SetFlags((GetFlags() & ~kAllHostOptions) | (file.options & kAllHostOptions));
  std::lock_guard const lock(sHostedMutex);
  mConnection = connection;
  mRemoteSerial = file.number;
  mRandomSeed = file.randomSeed;
  mIncarnation = file.incarnation;
  mSharedID = file.encryption != 0 ? std::optional(file.sharedId) : std::nullopt;
  mTakesRecordsWithCommits = (file.options & RCOpen::kTakesRecordsWithCommits) != 0;
  mTellsOfRights = (file.options & RCOpen::kTellsOfRights) != 0;
  mStoresFilesTogether = (file.options & RCOpen::kStoresFilesTogether) != 0;
  mCopy.BeginWith(file.edits);
  return 0;
}

Error DBHostedFile::Open(Permission) {
  RCConnectionPtr connection;
  if (GetOpeningFlag() & kWasEncrypted) ExpectEncryption(MakeNetAddressFromPath(mHostedPath));
  DBError bound = FindHost(*std::exchange(mOpener, nullptr), mHostedPath, false, connection);
  if (bound == 0) bound = OpenThere(connection);
  mCertificateCheck = nullptr;
  if (bound != 0) return bound;
  HBEncryptionInfo encryption;
  if (mSharedID) {
    // What is encrypted there stands nowhere in the clear here, either.
    encryption = HBEngine::sEngine->GetDefaultEncryptionInfo();
    encryption.SetSharedID(*mSharedID);
  } else {
    SetCryptPad(std::make_unique<HBPad>(Tick::CurrentmSec()));
  }
  if (Error const error = HBFile::CreateOpen(nullptr, &encryption); error != 0) return error;
  SetLossReason(0);
  SetHost(this);
  SetPath(mHostedPath);  // the temporary one has no name any more
  SetIncarnationID(mIncarnation);
  {
    std::lock_guard const lock(sHostedMutex);
    auto const same = std::find_if(sHosted.begin(), sHosted.end(), [&](DBHostedFile* other) {
      return other->mRemoteSerial == mRemoteSerial && other->mConnection.get() == mConnection.get();
    });
    mKept = same != sHosted.end() ? (*same)->mKept : std::make_shared<KeptRecords>();
  }
  SetSupplier(&mCopy);
  // An opening reads it while others wait for the list of all files, and by then the host may be silent.
  bool const isThere = HBPosition(this, KNull).NodeExists(KStatus);
  if (!IsOpen()) return GetLossReason();
  if (!isThere) return kErrorHostLost;  // another session has found the host again since
  mOpenings = FileOpenings::GetNames(HBPosition(this, KNull));
  std::lock_guard const lock(sHostedMutex);
  sHosted.push_back(this);
  return 0;
}

// The copy may be closed by now, by a disk that is full.
Error DBHostedFile::Close() {
  mCopy.EndReadingAhead();
  bool wasOpen = HBFile::IsOpen();
  {
    std::unique_lock lock(sHostedMutex);
    if (std::erase(sHosted, this) != 0) wasOpen = true;
    sFollowed.wait(lock, [&] { return mFollowers == 0; });
  }
  mFollower.End(true);
  if (!wasOpen) return 0;
  if (GetLossReason() == 0)
    SetLossReason(kErrorFileClosed);  // before anybody takes for missing what can't come any more
  SetSupplier(nullptr);
  mHolds.Clear();
  return DBFile::Close();
}

// --- Logins ------------------------------------------------------------------------------------------------

DBHostIdentity DBHostedFile::GetIdentity() const {
  RCConnection const& connection = *mConnection;
  return {connection.GetRemoteIdentity(), connection.GetRequestedAddress().GetAddressString(),
          connection.GetConnectionType(), MayHaveToken(connection), connection.GetCloudVersion()};
}

// The host doesn't know what a former login has created, and gives no more of it than of others' records.
static void ForgetCreatedRows(DBFileUser& fileUser) {
  for (DBTableProxy* const table : fileUser.GetTableProxyList()) {
    DBTempRidList created(fileUser);
    DBAccess::AddCreatedRows(fileUser, table->GetTableKey(), created);
    DBRidListIter rows(created);
    for (HBSerialKey<9> row; rows.NextRid(row);) {
      DBHeldRow const* const held = table->FindWorkingValues(row);
      if (held && held->state == DBTransaction::kNew) continue;  // it will be made by this one
      DBAccess::ForgetCreatedRow(fileUser, table->GetTableKey(), row);
    }
  }
}

DBError DBHostedFile::Login(DBFileUser& fileUser, DBAuthenticationInfo& credentials,
                            unistring const* newPassword, HBAbstractKey& account) {
  if (credentials.CarriesToken() && !MayHaveToken(*mConnection)) return kErrorWrongAccount;
  bool isKnown = false;
  {
    std::lock_guard const lock(mMutex);
    isKnown = mLogins.contains(fileUser.GetSessionID());
    mLeaving.erase(fileUser.GetSessionID());  // it has come back, and its former login ends now
  }
  auto const login = [&] {
    return RCLogin(fileUser).Call(fileUser, mRandomSeed + InternalCreation(), credentials,
                                  isKnown ? RCLogin::kReplace : RCLogin::kNew, newPassword, account);
  };
  mKept->BeginLogin();
  DBError error = login();
  bool const wasPutOut =
      error == kErrorBadReply && isKnown && !HearNews(mConnection, fileUser.GetSessionID(), mRemoteSerial);
  if (wasPutOut) {  // and hasn't noticed it: there is nothing to replace
    isKnown = false;
    error = login();
  }
  if (error == kErrorSingleUser && !isKnown) {
    EndFormerLogin(fileUser.GetSessionID());
    error = login();
  }
  mKept->EndLogin(error == 0 ? GetPlaceToKeep(credentials, account) : KeptRecords::Place());
  if (error != 0 && credentials.GetIsOAuth()) credentials.ClearOAuthInfo();
  if (error != 0) return error;
  bool isOnly = false;
  {
    std::lock_guard const lock(mMutex);
    isOnly = mLogins.empty();
    mLogins.insert(fileUser.GetSessionID());
    if (!isKnown) fileUser.NoteHostLogin();
  }
  if (wasPutOut) {
    ForgetCreatedRows(fileUser);
    mHolds.Renew(*this, !mHasBegunAnew, fileUser.GetSessionID());
  }
  if (!isOnly && !isKnown && GetLossReason() == 0) DropEndedLogins(fileUser.GetSessionID());
  if (!mTellsOfRights) mCopy.FollowRights();
  DBError const compared = IsOutdated() ? CompareIfOutdated() : DBError();
  if (compared == 0 && !isOnly && mTellsOfRights) TakeNews();  // other threads may be hearing of it
  return compared;
}

DBError DBHostedFile::CheckLogin(DBFileUser& fileUser, DBAuthenticationInfo const& credentials,
                                 HBAbstractKey& account) {
  if (credentials.CarriesToken() && !MayHaveToken(*mConnection)) return kErrorWrongAccount;
  DBAuthenticationInfo tried = credentials;  // the answer puts a name in the place of a token
  return RCLogin(fileUser).Call(fileUser, mRandomSeed + InternalCreation(), tried, RCLogin::kCheck, nullptr,
                                account);
}

// The host may have put somebody out who hasn't noticed. When he was the last one, the host has told nobody of news since.
void DBHostedFile::DropEndedLogins(std::uint32_t newest) {
  for (;;) {
    std::uint32_t other = 0;
    {
      std::lock_guard const lock(mMutex);
      auto const found = std::find_if(mLogins.begin(), mLogins.end(),
                                      [&](std::uint32_t session) { return session != newest; });
      if (found == mLogins.end()) {
        mIsOutdated = true;
        return;
      }
      other = *found;
    }
    if (HearNews(mConnection, other, mRemoteSerial)) return;
    std::lock_guard const lock(mMutex);
    mLogins.erase(other);
    mIsOutdated = true;  // the others may have come after him, too
  }
}

bool DBHostedFile::IsOutdated() {
  std::lock_guard const lock(mMutex);
  return mIsOutdated;
}

// Who logs in meanwhile waits for it, too. Whoever does so amid a question to the host compares once he has the answer.
DBError DBHostedFile::CompareIfOutdated() {
  if (mCopy.IsBringing()) {
    TellCopies(*mConnection, mRemoteSerial, true, [](DBHostedFile& hosted, std::uint64_t) {
      if (DBError const error = hosted.CompareIfOutdated(); error != 0) hosted.Lost(error.GetCode());
    });
    return 0;
  }
  HostedCopy::Edit const edit(mCopy);
  DBError const error = IsOutdated() ? DBError(mCopy.CompareWithHost()) : DBError();
  if (error == 0) {
    std::lock_guard const lock(mMutex);
    mIsOutdated = false;
  }
  return error;
}

// Others than hosts of the cloud are near enough to tell everything again.
KeptRecords::Place DBHostedFile::GetPlaceToKeep(DBAuthenticationInfo const& credentials,
                                                HBAbstractKey const& account) {
  if (!DoesSupportCacheTempFile() || mConnection->GetCloudVersion() == 0) return {};
  auto const digest = [](std::initializer_list<unistring> parts) {
    CRCContext context;
    for (unistring const& part : parts) {
      context.Update(part);
      context.Update(u":");
    }
    return context.Get().ConvertToBase16String();
  };
  return {digest({mConnection->GetRemotePersistentID(), mConnection->GetRemoteAddress().GetAddressString()}),
          unistring(kCachePrefixFile) +
              digest({Directory::GetDirectory(0).GetPath().GetPath(), mHostedPath.GetBasename(),
                      ToDigits(mIncarnation), credentials.GetUserNameW(), account.KeyToText()})};
}

// The host still knows the session by one that has broken off, or by a copy that was lost. Its locks go with it.
void DBHostedFile::EndFormerLogin(std::uint32_t session) {
  {
    std::lock_guard const lock(sHostedMutex);
    for (DBHostedFile* const other : sHosted) {
      if (other == this || other->mRemoteSerial != mRemoteSerial ||
          other->mConnection.get() != mConnection.get())
        continue;
      std::lock_guard const others(other->mMutex);
      other->mLogins.erase(session);
      other->mLeaving.erase(session);
    }
  }
  RCLogout::Call(mConnection, session, mRemoteSerial);
}

// Once this copy was lost the session may have opened the file with another one, also while its application was asked amid the reconnection. Its
// login belongs to that one.
bool DBHostedFile::IsOpenAnew(std::uint32_t session) {
  std::lock_guard const lock(sHostedMutex);
  bool const isThere = std::any_of(sHosted.begin(), sHosted.end(), [&](DBHostedFile* other) {
    if (other == this || other->mRemoteSerial != mRemoteSerial ||
        other->mConnection.get() != mConnection.get() || other->GetLossReason() != 0)
      return false;
    std::lock_guard const others(other->mMutex);
    return other->mLogins.contains(session);
  });
  if (!isThere) return false;
  std::lock_guard const logins(mMutex);
  mLogins.erase(session);
  return true;
}

// By whose logins this thread waits for answers. The application is asked meanwhile, and may close the file: nobody would end that wait.
static thread_local std::multiset<std::pair<DBHostedFile const*, std::uint32_t>> tReading;

void DBHostedFile::Logout(DBFileUser const& fileUser) {
  std::uint32_t const session = fileUser.GetSessionID();
  {
    std::unique_lock lock(mMutex);
    if (mLogins.erase(session) == 0) return;
    mIsOutdated = mIsOutdated || mLogins.empty();
    // Such a call is made for all who have the file, and would tell them that they are lost. Who closes the file amid one of his own
    // doesn't wait for it: the other thread may be closing the file whose login this one needs.
    if (!tReading.empty() && mReading.contains(session)) return void(mLeaving.insert(session));
    mHasRead.wait(lock, [&] { return !mReading.contains(session); });
  }
  if (mConnection->IsConnected()) RCLogout::Call(mConnection, fileUser.GetSessionID(), mRemoteSerial);
}

std::uint32_t DBHostedFile::GetReader() {
  std::lock_guard const lock(mMutex);
  return mLogins.empty() ? GetSessionID() : *mLogins.begin();
}

Error DBHostedFile::AskByAnyLogin(DBContainerUses& uses, Ask const& ask) {
  Error error = kErrorHostLost;
  for (std::uint32_t reader = 0; error != 0;) {
    RCConnectionPtr host;
    std::int32_t number = 0;
    {
      std::shared_lock const lock(uses.closing);
      if (!uses.file) return kErrorMissing;
      auto& file = static_cast<DBHostedFile&>(*uses.file);
      if (std::uint32_t const former = std::exchange(reader, file.GetReader()); former == reader)
        return error;
      host = file.GetConnection();
      number = file.GetFileId();
    }
    error = ask(host, reader, number);
  }
  return 0;
}

DBHostedFile::Reader::Reader(DBHostedFile& file) : mFile(file) {
  HostedCopy::BeginOwnWork();
  std::lock_guard const lock(mFile.mMutex);
  mIsLoggedIn = !mFile.mLogins.empty();
  mSession = mIsLoggedIn ? *mFile.mLogins.begin() : mFile.GetSessionID();
  tReading.emplace(&mFile, mSession);
  mFile.mReading.insert(mSession);
}
DBHostedFile::Reader::~Reader() {
  bool hasLeft = false;
  {
    std::lock_guard const lock(mFile.mMutex);
    tReading.erase(tReading.find({&mFile, mSession}));
    mFile.mReading.erase(mFile.mReading.find(mSession));
    mFile.mHasRead.notify_all();
    hasLeft = !mFile.mReading.contains(mSession) && mFile.mLeaving.erase(mSession) != 0;
  }
  if (hasLeft && !mFile.IsOpenAnew(mSession)) {
    MemoryReserve const reserve;
    RCLogout::Call(mFile.mConnection, mSession, mFile.mRemoteSerial);
  }
  HostedCopy::EndOwnWork();
}

DBError DBHostedFile::LoginAgain(DBFileUser& fileUser) {
  DBAuthenticationInfo credentials = fileUser.GetAuthenticationInfo();
  credentials.SetNewPassword(fileUser.GetUpdatedPassword());
  // Whoever came with the token of the cloud has left only his name. Somebody else may have signed in there since.
  ZORO& identity = ZORO::GetInstance();
  bool const usesToken = !credentials.GetIsOAuth() && credentials.GetAccountType() != 0 &&
                         MayHaveToken(*mConnection) && identity.HaveSecurityToken();
  if (usesToken) credentials.SetOAuthInfo({{}, {}, unistringSecure(identity.GetToken(false))});
  HBKey<255> account(KNull);
  DBError error = Login(fileUser, credentials, nullptr, account);
  bool const isOther = usesToken && !credentials.GetUserNameW().CaseInsensitiveEqual(fileUser.GetUserNameW());
  if (error == 0 && (isOther || !(account == fileUser.GetUserAccountKey()))) {
    Logout(fileUser);
    error = kErrorWrongAccount;
  }
  if (error == 0 && fileUser.GetAuthenticationInfo().GetIsOAuth()) fileUser.NoteSignIn(credentials);
  if (error == 0) ForgetCreatedRows(fileUser);
  fileUser.SetShutOut(error != 0);
  return error;
}

// A login is the session's. A file user that it has left to whoever still has it says nothing once the file is open there anew.
static bool IsReplaced(DBFileUser const& fileUser, std::vector<std::shared_ptr<DBFileUser>> const& users) {
  return std::any_of(users.begin(), users.end(), [&](auto const& other) {
    return other->GetSessionID() == fileUser.GetSessionID() &&
           other->GetCreateStamp() > fileUser.GetCreateStamp();
  });
}

// Somebody's new password is his own affair: it keeps nobody else from the file. A host takes his time with each refusal, and so
// those who have the same one aren't tried.
DBError DBHostedFile::LoginAll(DBSession const& caller, FileUsers& users) {
  {
    std::lock_guard const lock(mMutex);
    mLogins.clear();
    mIsOutdated = false;  // the copy is compared once all are back
  }
  users = GetFileUsers();
  auto const isCaller = [&](auto const& fileUser) {
    return fileUser->GetSessionID() == caller.GetSessionID();
  };
  std::partition(users.begin(), users.end(), isCaller);
  std::vector<DBFileUser const*> refused;
  for (std::shared_ptr<DBFileUser> const& fileUser : users) {
    // Nobody works with what has outlasted its session. Who is just logging in does so himself.
    if (!fileUser->HasSession() || fileUser->AuthStatus() == 1 || IsReplaced(*fileUser, users)) continue;
    if (IsOpenAnew(fileUser->GetSessionID())) {
      if (isCaller(fileUser)) return kErrorFileClosed;
      continue;
    }
    bool const isRefused = std::any_of(refused.begin(), refused.end(), [&](DBFileUser const* other) {
      return other->GetUserNameW().CaseInsensitiveEqual(fileUser->GetUserNameW()) &&
             other->GetUpdatedPassword() == fileUser->GetUpdatedPassword();
    });
    if (isRefused) {
      fileUser->SetShutOut(true);
    } else if (DBError const error = LoginAgain(*fileUser); error != 0) {
      if (isCaller(fileUser)) return error;
      refused.push_back(fileUser.get());
    }
  }
  return 0;
}

// Others have the file again already, or the host has put out this one alone, which nobody notices who asks by another login.
DBError DBHostedFile::LoginLater(DBSession const& session) {
  std::uint32_t const id = session.GetSessionID();
  bool isKnown = false;
  RCConnectionPtr host;
  {  // another session may bring the next one
    std::lock_guard const lock(sHostedMutex);
    std::lock_guard const logins(mMutex);
    isKnown = mLogins.contains(id);
    host = mConnection;
  }
  if (isKnown && HearNews(host, id, mRemoteSerial)) return 0;
  if (isKnown) {
    std::lock_guard const lock(mMutex);
    mLogins.erase(id);
  }
  if (IsOpenAnew(id)) return kErrorFileClosed;
  FileUsers const users = GetFileUsers();
  for (std::shared_ptr<DBFileUser> const& fileUser : users) {
    if (fileUser->GetSessionID() != id || IsReplaced(*fileUser, users)) continue;
    if (DBError const error = LoginAgain(*fileUser); error != 0) return error;
    mHolds.Renew(*this, !mHasBegunAnew, id);
    TouchRights();
    TellOfEdits();
  }
  return 0;
}

// A new connection; then all who use the file are logged in again, and what the host has otherwise by now goes from the copy. Its
// records may be in other pages of the host's file, but never under other keys.
DBError DBHostedFile::Reconnect(DBSession& session, unistring const& standby) {
  // A full disk has closed the copy, and no host brings that back.
  if (!HBFile::IsOpen()) return kErrorReadWrite;
  AskForNews();  // who has read only what is here hasn't noticed that the host is gone
  auto const isThere = [this] {
    std::lock_guard const lock(sHostedMutex);
    return mConnection.get()->IsConnected() && GetLossReason() == 0;
  };
  if (isThere()) return LoginLater(session);
  if (mCopy.IsBringing()) return kErrorHostLost;  // amid a question that hasn't noticed the loss yet
  UniversalPath path;
  unistring machine;
  bool wasEncrypted = false;  // whoever has taken the place of such a host would get everybody's password
  {
    std::lock_guard const lock(sHostedMutex);
    path = mHostedPath;
    wasEncrypted = mConnection->IsEncrypted();
    machine = mConnection->GetRemotePersistentID();
  }
  if (unistring const name = path.GetName(); !standby.empty())
    MakePathFromNetAddress(path, RCNetAddress(standby), name);
  RCConnectionPtr next;
  DBError failure = FindHost(session, path, wasEncrypted, next);  // nobody waits for that
  // Whoever lets the last one go closes it, and waits for others who may wait for the end of this edit.
  FileUsers users;
  FileUsers others;
  // What the former host has told isn't true of the next one. Within an edit it waits for the end of that.
  if (!HostedCopy::IsAtOwnWork()) mFollower.Wait();
  std::optional<HostedCopy::Edit> edit(std::in_place, mCopy);
  if (isThere()) {  // another session was faster
    edit.reset();
    return LoginLater(session);
  }
  if (!wasEncrypted && mConnection->IsEncrypted()) {  // and has lost him again: less would do just now
    edit.reset();
    return Reconnect(session, standby);
  }
  UniversalPath const former = mHostedPath;
  UsePath(path);
  SetLossReason(kErrorHostLost);
  SetSupplier(nullptr);  // the copy as it is
  DBError error;
  std::uint64_t const incarnation = mIncarnation;
  if (failure == 0) failure = OpenThere(next);
  if (failure == kErrorDoesNotExist && next) {  // the host has opened the file anew, or another one stands by
    mIncarnation = 0;
    failure = OpenThere(next);
    if (failure != 0) mIncarnation = incarnation;
  }
  if (failure != 0) error = DBError(DBFileError(kErrorCannotOpenFile, failure, mHostedPath, unistring()));
  FileOpenings::Names openings;
  HostedCopy::FindLast findLast;
  bool const isElsewhere = standby.empty() && mConnection->GetRemotePersistentID() != machine;
  if (error == 0) error = FindSameFile(isElsewhere, openings, findLast);
  if (error == 0) error = LoginAll(session, users);
  if (error == 0) mHolds.Renew(*this, mIncarnation == incarnation);
  mHasBegunAnew |= error == 0 && mIncarnation != incarnation;
  SetSupplier(&mCopy);  // from here on others wait for what they look for
  // What it has committed last may be lost, and then the counts of changes tell nothing.
  bool const isSameOpening = mIncarnation == incarnation;
  if (error == 0) error = DBError(mCopy.CompareWithHost(isSameOpening, isSameOpening ? nullptr : findLast));
  if (error == 0 && IsOpenAnew(session.GetSessionID())) error = kErrorFileClosed;
  if (error == 0) {
    GetValueListCache().Clear();  // an older copy of the file may have counted as many edits of a list
    mOpenings = openings;
    SetPath(mHostedPath);
    SetIncarnationID(mIncarnation);
    // A definition that was read without the host is none, and known as such until now.
    DBFile::SchemaChange const change(this);
    SetLossReason(0);
    TouchRights();
    TouchRecordStamp();
  } else {
    others = GetFileUsers();
    for (std::shared_ptr<DBFileUser> const& fileUser : others) Logout(*fileUser);  // till the next attempt
    UsePath(former);
    mIncarnation = incarnation;  // of which the copy is
  }
  edit.reset();
  if (error == 0) TellOfEdits();  // which nobody has told of meanwhile
  return error;
}

void DBHostedFile::UsePath(UniversalPath const& path) {
  std::lock_guard const lock(sHostedMutex);
  mHostedPath = path;
}

// The host may have another one of that name by now. In another network somebody else may have his address, and a file that began as a copy of
// the same: it has gone its own way since.
DBError DBHostedFile::FindSameFile(bool isElsewhere, FileOpenings::Names& openings,
                                   HostedCopy::FindLast& findLast) {
  HBTempPosition now;
  HBPosition::NodeState state = HBPosition::kNoNode;
  if (Error const error = Download(KStatus, now, state, false); error != 0) return DBError(error);
  HBKey<5> path;
  path.Concat(KStatus, KModified);
  std::uint32_t created = 0;
  now.GetSwapped(path, created);
  openings = FileOpenings::GetNames(now);
  FileOpenings::Names known = mOpenings;
  bool const isAnother = isElsewhere && FileOpenings::HaveParted(known, openings);
  known.insert(GetIncarnationID());
  findLast = [there = FileOpenings(now), known](HBSerialKey<5> const& table) {
    return there.FindLast(table, known);
  };
  return created == InternalCreation() && !isAnother
             ? DBError()
             : DBFileError(kErrorFileClosed, Error(20404), mHostedPath, unistring());
}

// --- Changes -----------------------------------------------------------------------------------------------

// Whoever serves nobody any more has closed the file, or is gone.
DBError DBHostedFile::Note(DBError const& error) {
  if (error == kErrorHostLost || error == kErrorFileClosed || error == kErrorTooManyGuests) AskForNews();
  return error;
}

void DBHostedFile::NoteChanged(HBSerialKey<5> const& table, HBSerialKey<9> const& row) {
  constexpr std::uint32_t kChanged = 0x200;
  DBNotifyLists news;
  news.Add(row.GetValue(), row.GetValue(), kChanged);
  mCopy.FollowRows(table, news);
}

DBError DBHostedFile::ReserveRows(DBFileUser const& fileUser, std::uint32_t transaction,
                                  HBSerialKey<5> const& table, std::uint32_t count, HBSerialKey<9>& first) {
  std::uint32_t edits = 0;
  DBError const error = Note(RCCreateRecord(fileUser).Call(transaction, table, count, first, edits));
  if (error == 0) FollowEdits(*mConnection, mRemoteSerial, edits);
  return error;
}

// What the session has entered into one of the files to which a commit brings something.
struct DBHostedFile::Part {
  Part(DBHostedFile& hosted, DBFileUser const& user, HBPosition const& come, HBPosition const& states)
      : file(hosted), fileUser(user), records(come), held(states) {}
  // False: he is lost, or this login to him.
  bool IsLoggedIn() const {
    return fileUser.GetHostLogin() == login &&
           HearNews(file.mConnection, fileUser.GetSessionID(), file.mRemoteSerial);
  }
  DBHostedFile& file;
  DBFileUser const& fileUser;
  HBPosition const records;
  HBPosition const held;
  std::uint32_t const definitions = file.GetSchemaVersion();
  std::uint32_t const login = fileUser.GetHostLogin();
  std::uint64_t told = 0;
};

std::vector<DBHostedFile::Part> DBHostedFile::FindParts(DBFileUser const& fileUser, HBPosition const& records,
                                                        HBPosition const& held) {
  std::vector<Part> parts;
  parts.emplace_back(*this, fileUser, records, held);
  if (!HBPosition(held).NodeExists(GetPathOfParts())) return parts;
  for (auto const& other : fileUser.GetSession().GetFileUserListCopy()) {
    if (!other->IsRemote() || other.get() == &fileUser) continue;
    auto& file = static_cast<DBHostedFile&>(*other->GetMainFile());
    HBKey<15> const path = GetPathOfPart(file.mRemoteSerial);
    HBPosition itsRecords;
    HBPosition itsHeld;
    if (file.mConnection.get() != mConnection.get() || !itsHeld.GetAnchor(held, path)) continue;
    itsRecords.GetAnchor(records, path);
    parts.emplace_back(file, *other, itsRecords, itsHeld);
  }
  return parts;
}

DBError DBHostedFile::Commit(DBFileUser const& fileUser, std::uint32_t transaction, HBPosition const& records,
                             HBPosition const& held, bool checksAll) {
  if (!mStoresFilesTogether && HBPosition(held).NodeExists(GetPathOfParts())) return kErrorNotPossible;
  std::vector<Part> parts = FindParts(fileUser, records, held);
  auto const haveOtherRules = [&] {
    return std::any_of(parts.begin(), parts.end(),
                       [](Part const& part) { return part.file.GetSchemaVersion() != part.definitions; });
  };
  auto const findLoss = [&] {
    for (Part const& part : parts) {
      part.file.AskForNews();
      if (Error const loss = part.file.GetLossReason(); loss != 0) return DBError(loss);
    }
    return DBError();
  };
  for (Part const& part : parts) part.file.mHolds.Translate(part.fileUser, part.records);
  constexpr int kAttempts = 3;
  for (int attempt = 1; attempt <= kAttempts; ++attempt) {
    // When another session finds the next host before the answer is read, that one may have other records under these numbers.
    for (Part& part : parts) part.told = part.file.mCopy.NoteTold();
    RCCommitRecords commit(fileUser);
    Error error;
    if (!mTakesRecordsWithCommits || !commit.Bring(records))
      error = RCUploadListToHostTempLocation(fileUser).Call(records);
    if (haveOtherRules()) break;  // they have come with the answer
    if (error == 0) error = commit.Call(transaction, held, checksAll);
    if (error == 0) {
      for (Part const& part : parts) part.file.FollowOwn(part.held, part.told);
      return 0;
    }
    if (DBError const loss = findLoss(); loss != 0) return loss;
    if (auto const& [code, table, row] = commit.GetRefused(); code != 0)
      return ErrorDetail(code, static_cast<std::int32_t>(table.GetValue()),
                         static_cast<std::int64_t>(row.GetValue()));
    // He has no word for other reasons. Mostly there are definitions of which he hadn't told.
    if (attempt < kAttempts) {
      for (Part const& part : parts) part.file.FollowSchema();
    }
    if (haveOtherRules()) break;
  }
  if (DBError const loss = findLoss(); loss != 0) return loss;
  return std::all_of(parts.begin(), parts.end(), std::mem_fn(&Part::IsLoggedIn)) ? kErrorTableInUse
                                                                                 : kErrorHostLost;
}

// By table, what has happened to each of its records; see DBHost.
void DBHostedFile::FollowOwn(HBPosition const& held, std::uint64_t told) {
  HBPosition tables(held);
  HBKey<255> table;
  HBKey<255> row;
  for (tables.GetBegin(); tables.GetNext(table) != HBPosition::kNoNode;) {
    HBKey<255> items(table);
    items.Append(KItems);
    HBPosition records;
    if (!records.GetAnchor(tables, items)) continue;
    HostedCopy::Rows rows;
    for (;;) {
      unsigned char state = 0;  // of one that is new or deleted
      std::uint32_t size = 0;
      if (records.GetNext(row, &state, size, 1) == HBPosition::kNoNode) break;
      rows.all.push_back(row.GetSerialKeyValue());
      if (state == DBTransaction::kNew) rows.created.push_back(rows.all.back());
      if (state == DBTransaction::kDeleted) rows.deleted.push_back(rows.all.back());
    }
    mCopy.FollowOwn(HBSerialKey<5>(table), rows, told);
  }
}

// Threads that read for a session have one of their own, which the host doesn't know.
DBError DBHostedFile::Run(DBFileUser const& fileUser, HBPosition& program) {
  {
    std::lock_guard const lock(mMutex);
    if (!mLogins.contains(fileUser.GetSessionID())) return kErrorNotPossible;
  }
  std::vector<RecordsAlong> const along = FindRecordsAlong(program);
  std::vector<std::uint64_t> news;
  for (RecordsAlong const& records : along) news.push_back(mCopy.CountNews(records.table));
  DBError const error = Note(DBRemoteQueryProgram(fileUser).Call(program));
  mCopy.NoteAnswer();
  for (std::size_t i = 0; i < along.size() && error == 0; ++i) {
    HBPosition come;
    if (come.GetAnchor(program, along[i].place)) mCopy.TakeRows(along[i].table, news[i], come);
  }
  return error;
}

DBError DBHostedFile::NextSerialValue(DBFileUser const& fileUser, HBSerialKey<5> const& table,
                                      HBSerialKey<5> const& field, unistring& value, std::int32_t step,
                                      std::uint32_t flags) {
  return Note(RCHostSerialize(fileUser).Call(fileUser, table, field, value, step, flags));
}

DBError DBHostedFile::BuildIndex(DBFileUser const& fileUser, HBSerialKey<5> const& table,
                                 HBSerialKey<5> const& field, std::uint32_t options) {
  DBError const error = Note(RCBuildIndex(fileUser).Call(table, field, options));
  if (error == 0) mCopy.ForgetIndex(table, field);
  return error;
}

DBError DBHostedFile::Upload(DBFileUser const& fileUser, HBAbstractKey const& key) {
  if (!fileUser.GetTempFile()->IsOpen()) return kErrorReadWrite;
  HBPosition const own(fileUser.GetTempFile(), KNull);
  auto const upload = [&](HBPosition const& values) {
    return Note(DBError(AskPatiently([&] { return RCUploadWithLock(fileUser).Call(values, key, key); })));
  };
  HBKey<255> table(KNull);
  key.Extract(table, 1);
  HBKey<255> globals(table);
  globals.Append(KGlobal);
  HBPosition values;
  if (!(globals == key) || !IsBaseTableKey(table) || !values.GetAnchor(own, key)) return upload(own);
  // The user's own pictures are the host's once he has them, and not before.
  HBTempPosition sent(fileUser.GetTempFile());
  if (!sent.CopyFrom(own, key, 0, nullptr)) return kErrorReadWrite;
  mHolds.TranslateGlobals(fileUser, HBSerialKey<5>(table), HBPosition(sent, key));
  DBError const error = upload(sent);
  if (error == 0) mHolds.TranslateGlobals(fileUser, HBSerialKey<5>(table), values);
  return error;
}

void DBHostedFile::BeginEdit() {
  mCopy.BeginEdit();
  ++mEdits;
}

// What were put where the host's has not come yet would be gone when that does.
void DBHostedFile::NoteEdited(DBFileUser const& fileUser, HBAbstractKey const& path) {
  static_cast<void>(mCopy.Supply(path, 0));
  mEdited.insert(HBKey<30>(path));
  mEditor = &fileUser;
}

Error DBHostedFile::EndEdit(Error const& error) {
  Error result = error;
  if (--mEdits == 0) {
    std::set<HBKey<30>> edited;
    edited.swap(mEdited);
    if (!edited.empty() && error == 0) result = Error(SendEdit(edited).GetCode());
    if (!edited.empty() && result != 0) mCopy.FollowSchema();  // back to what the host has
  }
  mCopy.EndEdit();
  return result;
}

// All catalogs of an edit travel in one program, which the host runs as one change. Tables that are gone come last.
DBError DBHostedFile::SendEdit(std::set<HBKey<30>> const& edited) {
  HBTempPosition root;
  DBProgramPosition program;
  program.SetRootPosition(root, KIndex);
  HBPosition instruction;
  HBSerialKey<5> number;
  for (HBKey<30> const& path : edited) {
    if (path.SubKeyCount() > 1) AddUpload(program, mRemoteSerial, HBPosition(this, KNull), path);
  }
  for (HBKey<30> const& table : edited) {
    if (table.SubKeyCount() != 1) continue;
    program.CreateNextInstruction(DBQueryProgram::kDeleteTableOp, instruction, number);
    instruction.Put(KSrc, table);
    instruction.PutSwapped(KFileId, mRemoteSerial);
  }
  // What a copy that was closed meanwhile doesn't have would be deleted there.
  return HBFile::IsOpen() ? Run(*mEditor, program.GetRoot()) : DBError(kErrorFileClosed);
}

// --- The copy ----------------------------------------------------------------------------------------------

namespace {

// An answer may end halfway because somebody's rights have. Asked anew, the host tells what is left of them: he isn't lost.
template <class Call>
Error DownloadWhole(RCConnectionPtr const host, std::uint32_t session, std::int32_t file,
                    HBAbstractKey const& place, HBPosition const& to, HBPosition::NodeState& state) {
  constexpr int kAttempts = 3;
  for (int attempt = 1;; ++attempt) {
    Call call(host, session, file);
    Error const error = call.Call(place, to, place, state);
    bool const isHalf = error == kErrorHostLost && call.HasBegun() && host->IsConnected();
    if (!isHalf || attempt == kAttempts) return error;
  }
}

}  // namespace

Error DBHostedFile::Download(HBAbstractKey const& place, HBPosition const& to, HBPosition::NodeState& state,
                             bool evenIfLocked) {
  Reader const reader(*this);
  if (evenIfLocked) {  // for whom the host knows
    std::lock_guard const lock(mMutex);
    evenIfLocked = !mLogins.empty();
  }
  // Whoever edits has the lock that counts. Another one would have to wait for those who wait for his.
  if (mEdits != 0 || evenIfLocked)
    return DownloadWhole<RCDownloadFromHost>(mConnection, reader.GetSession(), mRemoteSerial, place, to,
                                             state);
  Error const error =
      DownloadWhole<RCDownloadWithLock>(mConnection, reader.GetSession(), mRemoteSerial, place, to, state);
  // Whom the host has put out he gives nothing either, and that isn't all there is. Others may have logged in since.
  bool const isPutOut = error == kErrorAccessDenied && reader.IsLoggedIn() &&
                        !HearNews(mConnection, reader.GetSession(), mRemoteSerial);
  return isPutOut ? Error(kErrorHostLost) : error;
}

Error DBHostedFile::DownloadRows(HBAbstractKey const& records, std::vector<std::uint64_t> const& rows,
                                 HBLooseNodes& come, std::uint32_t& edits) {
  auto const download = [&](KeptRecords::Rows const& missing, HBLooseNodes& arrived) {
    std::string wanted;
    for (std::uint64_t const row : missing)
      HNode::AppendTo(wanted, HSubKey(HBSerialKey<9>(row).GetKeyString() + 1), {});
    Reader const reader(*this);
    RCDownloadList call(mConnection, reader.GetSession(), mRemoteSerial);
    Error const error = call.Call(records, wanted, arrived);
    edits = call.GetEdits();
    return error;
  };
  auto const compare = [&](HBPosition const& counts, HBPosition& different) {
    return CompareCounts(counts, different);
  };
  Error const error = mKept->Read(records, rows, mCopy.GetSeenEdits(), {download, compare}, come);
  if (!mCopy.HasEdits(edits)) FollowEdits(*mConnection, mRemoteSerial, edits);
  return error;
}

// What somebody has locked for so long that nobody waits any more comes with the next connection, as after any other loss. What nobody
// here may have isn't lost.
void DBHostedFile::Lost(Error const& error) {
  if (error == kErrorAccessDenied) return;
  SetLossReason(error == kErrorLockConflict ? int{kErrorHostLost} : error.GetCode());
}

Error DBHostedFile::CompareCounts(HBPosition const& counts, HBPosition& different) {
  Reader const reader(*this);
  return RCCompareModCounts(mConnection, reader.GetSession(), mRemoteSerial).Call(counts, different);
}

// --- What the host tells -----------------------------------------------------------------------------------

// The answer may overtake news that other threads of this process are hearing, or will be in a moment.
bool DBHostedFile::TakeNews() {
  constexpr std::uint32_t kPause = 10;
  // Tests ask with nearly every reading, and their host is in the same process.
  std::shared_ptr<NetHostSession> const host = DBSession::GetNetHostSession(false);
  if (sIsAskedForNews && host && !host->GetIndex().HasNews(mRemoteSerial, *mConnection)) return true;
  std::uint32_t wanted = 0;  // what comes later may never end
  RCConnectionPtr connection;
  {
    std::lock_guard const lock(sHostedMutex);
    connection = mConnection;
  }
  for (int i = 0; i < sPatience; ++i) {
    std::uint32_t const last = AskForNews();
    // In the last two cases others may wait for this thread.
    if (last == 0 || tFollowing != 0 || HostedCopy::IsAtOwnWork()) return true;
    if (i == 0) wanted = last;
    // Whoever has got the next one has compared all with the host.
    if (!connection->IsConnected() || connection->WaitUntilFollowed(wanted, kPause)) return true;
  }
  return false;  // somebody edits definitions all that time, or the machine has too much to do
}

// After the host has begun to keep what changes, the copy hears of all that was before.
std::unique_ptr<DBHostMoment> DBHostedFile::BeginMoment(DBFileUser const& fileUser,
                                                        std::vector<DBHostMoment::Table> tables, bool keeps) {
  auto& file = static_cast<DBHostedFile&>(*fileUser.GetMainFile());
  std::uint32_t const session = fileUser.GetSessionID();
  if (keeps) {
    std::lock_guard const lock(file.mMutex);
    keeps = file.mLogins.contains(session);
  }
  if (keeps) {
    auto kept = std::make_unique<KeptMoment>(file.mConnection, session, file.mRemoteSerial, file.mCopy);
    if (kept->Begin(tables)) {
      if (!file.TakeNews()) {
        for (DBHostMoment::Table const& table : tables) table.rows->Lose();
      }
      return kept;
    }
  }
  return std::make_unique<HostedMoment>(file, file.mCopy, tables);
}

std::uint32_t DBHostedFile::AskForNews() {
  static thread_local bool isAsking = false;
  if (isAsking || GetLossReason() != 0) return 0;
  RCConnectionPtr host;
  std::int32_t file = 0;
  {  // another session may bring the next one
    std::lock_guard const lock(sHostedMutex);
    host = mConnection;
    file = mRemoteSerial;
  }
  if (!host.get()) return 0;
  {
    std::lock_guard const lock(mMutex);
    if (mLogins.empty()) return 0;
  }
  MemoryReserve const reserve;  // else this thread would never ask again
  isAsking = true;
  std::uint32_t last = 0;
  bool isThere = false;
  bool isPaused = false;
  {
    Reader const reader(*this);
    isThere = HearNews(host, reader.GetSession(), file, &last, &isPaused);
  }
  PausingThreads::NoteAtHost(*this, isPaused);
  if (!isThere) {  // or he has closed the file
    std::lock_guard const lock(sHostedMutex);
    bool const isFormer =
        mConnection.get() != host.get() || mRemoteSerial != file;  // others are back already
    if (!isFormer) Lost(kErrorHostLost);
  }
  isAsking = false;
  return last;
}

bool DBHostedFile::HearNews(RCConnectionPtr const& host, std::uint32_t session, std::int32_t file,
                            std::uint32_t* last, bool* isPaused) {
  RCTransaction call(host, 84, 24, session, file);
  call.Push(file);
  Error const error = call.Send();
  bool const isOpen = call.Pop<std::uint32_t>() != 0;  // there
  if (error != 0 || call.HasFailed() || !isOpen) return false;
  FollowEdits(*host, file, PopEdits(call));
  if (last && call.ContentAvailable() >= sizeof *last) *last = call.Pop<std::uint32_t>();
  if (isPaused) *isPaused = call.ContentAvailable() != 0 && call.Pop<std::uint8_t>() != 0;
  return true;
}

std::uint32_t DBHostedFile::CountEdits() {
  Reader const reader(*this);
  RCTransaction call(mConnection, 84, 24, reader.GetSession(), mRemoteSerial);
  call.Push(mRemoteSerial);
  if (call.Send() != 0) return 0;
  call.Pop<std::uint32_t>();
  return PopEdits(call);
}

// Otherwise all edits come with each answer.
DBError DBHostedFile::FollowBeforeEdit(HBAbstractKey const& catalog) {
  bool const isNewest = !HostedCopy::IsAtOwnWork() || mCopy.HasEdits(CountEdits());
  return isNewest ? DBError() : DBError(mCopy.RefreshCatalog(catalog));
}

void DBHostedFile::FollowConnections() {
  std::lock_guard const lock(sHostedMutex);
  for (DBHostedFile* const file : sHosted) {
    if (!file->mConnection->IsConnected() && file->GetLossReason() == 0) file->Lost(kErrorHostLost);
  }
}

void DBHostedFile::Follow(RCConnection& connection, std::int32_t, unsigned char const* bytes,
                          std::uint16_t length) {
  auto const message = std::make_shared<DBMesg>(std::max<std::uint32_t>(length, 800));
  if (!message->SetAndUnmarshall(&connection, bytes, length)) return;
  constexpr std::uint16_t kItemsWithNumber = 3;  // hosts that give none have two
  std::shared_ptr<void> followed;                // when the last copy lets go of it
  if (std::uint32_t number = 0; message->GetItemCount() == kItemsWithNumber && message->Pop(number))
    followed.reset(static_cast<void*>(nullptr),
                   [host = RCConnectionPtr(&connection), number](void*) { host->NoteFollowed(number); });
  TellCopies(connection, message->GetFileId(), IsHearingAnswer(),
             [message, followed](DBHostedFile& hosted, std::uint64_t told) {
               hosted.FollowMessage(*message, told);
             });
}

void DBHostedFile::FollowEdits(RCConnection& host, std::int32_t file, std::uint32_t edits) {
  TellCopies(host, file, true, [edits](DBHostedFile& hosted, std::uint64_t) {
    if (!hosted.mCopy.HasEdits(edits)) hosted.FollowSchema(edits);
  });
}

// A process may have a file twice, by two names of its host. Both copies hear what is told to any login. Who closes one waits while
// that one hears it, and for nobody who still has to wait for the other.
// Somebody who waits for it follows before he goes on. What he hears on the way may have no end, while others edit definitions, and a
// host who has pushed it must not wait for that either: a thread of the file does.
void DBHostedFile::TellCopies(RCConnection const& host, std::int32_t number, bool isAwaited,
                              Tell const& tell) {
  std::vector<std::function<void()>> awaited;
  {
    std::lock_guard const lock(sHostedMutex);
    for (DBHostedFile* const hosted : sHosted) {
      if (hosted->mRemoteSerial != number || hosted->mConnection.get() != &host) continue;
      auto const follow = [hosted, tell, told = hosted->mCopy.NoteTold()] {
        MemoryReserve const reserve;  // what was told is told only once
        {
          std::lock_guard const lock(sHostedMutex);
          if (std::find(sHosted.begin(), sHosted.end(), hosted) == sHosted.end()) return;  // closed by now
          std::lock_guard const logins(hosted->mMutex);
          if (hosted->mIsOutdated && hosted->mLogins.empty()) return;  // who comes next compares all of it
          ++hosted->mFollowers;
        }
        ++tFollowing;
        try {
          tell(*hosted, told);
        } catch (std::bad_alloc const&) {
          hosted->Lost(kErrorHostLost);  // what it has missed comes with the next connection
        }
        {
          std::lock_guard const lock(sHostedMutex);
          if (--hosted->mFollowers == 0) sFollowed.notify_all();
        }
        if (--tFollowing != 0) return;
        for (DBFile* const file : std::exchange(tEnding, {})) delete file;
      };
      bool const isLeft = (!isAwaited || tFollowing != 0) && hosted->mFollower.Start();
      if (!isLeft || !hosted->mFollower.Post(follow)) awaited.push_back(follow);
    }
  }
  for (std::function<void()>& follow : awaited) HostedCopy::AfterOwnWork(std::move(follow));
}

void DBHostedFile::FollowSchema(std::optional<std::uint32_t> edits) {
  if (mCopy.FollowSchema(edits)) TellOfEdits();
}

// Sessions hear of them like of each other's edits.
void DBHostedFile::TellOfEdits() {
  std::lock_guard const lock(mMutex);
  for (std::uint32_t const session : mLogins) {
    DBMesg message(DBMesg::kUsualCapacity);
    message.SendTo().Set(session, nullptr);
    message.AttnCode() = DBNotifications::kAllCatalogs;
    message.Push(GetSerialNumber());
    message.Push(KNull);
    DBNotifications::SendMesg(message, true);
  }
}

// Type 3: what catalogs keep. Type 5: all of a table. Others: one record, whose key this is.
void DBHostedFile::FollowMessage(DBMesg const& message, std::uint64_t told) {
  constexpr std::uint32_t kType = 0xFF;
  HBKey<255> key(KNull);
  HBKey<255> table;
  HBKey<255> row;
  if (!message.GetMesgKey(key)) return;
  if ((message.AttnCode() & kType) == 3) return mCopy.HasFollowed(told) ? void() : FollowSchema();
  DBNotifyLists news;
  key.Extract(table, 1);
  if ((message.AttnCode() & kType) == 5) {
    if (mCopy.HasFollowed(HBSerialKey<5>(table), told)) return;
    news.allChanged = true;
  } else if (key.SubKeyCount() == 3) {
    key.Extract(row, 3);
    news.Add(row.GetSerialKeyValue(), row.GetSerialKeyValue(), message.AttnCode());
  }
  mCopy.FollowRows(HBSerialKey<5>(table), news, told);
}

}  // namespace Velmar
