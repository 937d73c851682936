#include "vaultine/remote/NetGuestFile.h"

#include <algorithm>
#include <map>
#include <utility>

#include "DBData.h"
#include "DBField.h"
#include "DBKeys.h"
#include "DBNotifications.h"
#include "DBPrivileges.h"
#include "DBRecordCursor.h"
#include "DBRidList.h"
#include "DBSession.h"
#include "DBTableProxy.h"
#include "DBUserAccount.h"
#include "RCConnection.h"
#include "RCNetworkStack.h"
#include "support/ApplicationInfo.h"
#include "support/MemoryReserve.h"
#include "support/Thread.h"
#include "vaultine/calc/DBExternalHost.h"
#include "vaultine/files/PlatformNumber.h"
#include "vaultine/locks/DBLockMgr.h"
#include "vaultine/locks/DBLockSessions.h"
#include "vaultine/records/CommitChecks.h"
#include "vaultine/records/DBDependents.h"
#include "vaultine/remote/DBRemoteLocks.h"
#include "vaultine/remote/RCDownloadFromTemp.h"
#include "vaultine/remote/RCHostTimeStamp.h"
#include "vaultine/storage/HBTranLogSeam.h"

namespace Velmar {

// While formulas want something of his process, which answers when it likes, or never. All that this thread does for him waits then.
class NetGuestFile::Question {
public:
  explicit Question(NetGuestFile& guest) : mGuest(guest) {
    CommitChecks::LetGoOfAll();
    Note(Tick::CurrentTick());
  }
  ~Question() { Note(Tick()); }
  Question(Question const&) = delete;
  Question& operator=(Question const&) = delete;

private:
  void Note(Tick const& since) {
    mGuest.mAskedSince = since;
    for (Turn const* turn = Turn::sInner; turn; turn = turn->mOuter) turn->mGuest.mAskedSince = since;
  }
  NetGuestFile& mGuest;
};

// --- His file user -----------------------------------------------------------------------------------------

// Answers formulas as the guest's own process would, and hands on what others want of him.
class NetGuestFile::FileUser final : public DBFileUser {
public:
  FileUser(DBSession& session, DBFile* file, std::unique_ptr<HBFile> tempFile, NetGuestFile& guest)
      : DBFileUser(session, file, std::move(tempFile)), mGuest(guest) {
    ActForGuest(guest.mId.session, guest.mId.connection);
  }

  DBError GetValue(std::uint16_t selector, DBCursor const* cursor, std::int16_t repetition,
                   DBData& value) override;
  // As his own process has them at this moment.
  DBVarMap& GetGlobalVars() const override { return Ask(mGlobals, DBFileUser::GetGlobalVars(), true); }
  DBVarMap& GetScopedVars() const override { return Ask(mScoped, DBFileUser::GetScopedVars(), false); }
  DBError OnDataRequest(DBCursor const& cursor, DBField const& field, std::int16_t repetition,
                        DBData& value) override;
  void ForgetValues() {
    if (mGlobals.exchange(false)) DBFileUser::GetGlobalVars().ClearVariables();
    if (mScoped.exchange(false)) DBFileUser::GetScopedVars().ClearVariables();
    mGlobalFields.clear();
    mHasToldTheTime = false;
  }

private:
  DBVarMap& Ask(std::atomic<bool>& isThere, DBVarMap& variables, bool areGlobal) const {
    if (isThere.exchange(true)) return variables;
    Question const question(mGuest);
    RCDownloadFromTemp(mGuest.mConnection, mGuest.mId.session, mGuest.mId.file)
        .Call(areGlobal, *this, variables);
    return variables;
  }

  // He leaves his own when he has heard of it.
  void DisconnectFromNotify() override {
    if (IsRemote()) mGuest.LetGo(*GetMainFile());
  }
  void OnCloseRequest(std::uint32_t code, DBNotifyPkg const& package, DBMesgAddr const&) override {
    SendToGuest(code, package);
  }
  void OnDisconnect(std::uint32_t code, DBNotifyPkg const& package) override { SendToGuest(code, package); }
  // Others that are open here for his work are no matter of his: he would take their end for that of his own.
  void SendToGuest(std::uint32_t code, DBNotifyPkg const& package) const {
    if (mGuest.mFileUser.get() == this) mGuest.Tell(code, package.text1, package.text2, package.value);
  }
  // A commit that takes longer than his answer counts would begin anew for ever.
  DateTime AskTheTime() const {
    RCHostTimeStamp call(*mGuest.mId.connection, mGuest.mId.session);
    if (call.IsKnown() || (mHasToldTheTime.exchange(true) && CommitChecks::AreUnderWay()))
      return call.Guess();
    Question const question(mGuest);
    return call.Call();
  }

  NetGuestFile& mGuest;
  mutable std::atomic<bool> mGlobals{false};
  mutable std::atomic<bool> mScoped{false};
  mutable std::atomic<bool> mHasToldTheTime{false};  // since his turn has begun
  // For who has his turn, by their tables. Null: as the file has it.
  struct GlobalFields {
    explicit GlobalFields(HBFile* file) : own(file) {}
    HBTempPosition own;
    std::map<HBKey<10>, std::optional<DBData>> values;
  };
  std::map<HBSerialKey<5>, GlobalFields> mGlobalFields;
  std::optional<DBData> ReadOwn(DBField const& field, HBKey<10> const& key, HBPosition const& values);
  std::optional<DBData> Load(DBField const& field, HBKey<10> const& key, HBPosition const& globals);
  std::optional<DBData> Calculate(DBField const& field, HBKey<10> const& key);
};

// Global fields are as his process has them, too: formulas decide by them about records that he sees and commits. What he may not change
// is as the file has it, whatever his process says, and so is what may be calculated of that.
DBError NetGuestFile::FileUser::OnDataRequest(DBCursor const& cursor, DBField const& field,
                                              std::int16_t repetition, DBData& value) {
  DBFile const* const file = GetMainFile();
  bool const isOfOther =
      field.HasOptions(DBField::kGlobal) && file && file->GetSerialNumber() != mGuest.mId.file;
  if (isOfOther && GetAllAccess() != kAccessFormula) DBExternalHost::NoteMissing();
  if (!field.HasOptions(DBField::kGlobal) || field.HasOptions(DBField::kUnstored) ||
      field.GetFieldType() == DBField::kSummary || field.GetDataType() == kDataContainer ||
      mGuest.mWorker != std::this_thread::get_id() || !file || isOfOther)
    return DBFileUser::OnDataRequest(cursor, field, repetition, value);
  HBSerialKey<5> const table(field.GetBaseTableKey());
  auto const [fields, isNew] = mGlobalFields.try_emplace(table, GetTempFile());
  GlobalFields& known = fields->second;
  if (isNew) {
    Question const question(mGuest);
    RCDownloadFromTemp(mGuest.mConnection, mGuest.mId.session, mGuest.mId.file).Call(table, known.own);
  }
  HBKey<10> key;
  DBFieldSpec(table, field.GetKey(), repetition).GetFieldRepetitionKey(key);
  auto const [found, isUnknown] = known.values.try_emplace(key);  // a formula may ask for its own result
  if (isUnknown) found->second = ReadOwn(field, key, known.own);
  if (!found->second) return DBFileUser::OnDataRequest(cursor, field, repetition, value);
  value = *found->second;
  return 0;
}

std::optional<DBData> NetGuestFile::FileUser::ReadOwn(DBField const& field, HBKey<10> const& key,
                                                      HBPosition const& values) {
  HBSerialKey<5> const table(field.GetBaseTableKey());
  DBPrivileges const* const rights = GetPrivileges();  // his, also while a formula may read all
  bool const isCalculated = field.GetFieldType() == DBField::kCalculation;
  bool const isHis = isCalculated ||
                     (rights && (rights->GetKey() == DBPrivileges::KFullAccess() ||
                                 rights->GetFieldAccess(table, field.GetKey()) == DBAccessLevel::kReadWrite));
  HBPosition own;
  std::optional<DBData> value;
  if (isHis && own.GetAnchor(values, KGlobal)) {
    value = Load(field, key, own);
    if (!isCalculated || !value) return value;
  }
  // A script of his may have entered others into what this file user has.
  HBKey<30> path;
  path.Concat(table, KGlobal);
  std::optional<DBData> common = Load(field, key, HBPosition(GetMainFile(), path));
  // His process could tell any result of a calculation. So it is made here, of what he may change; but only where he has another one than
  // the file: some follow the moment, or another table's values, and stay as the file has them.
  bool const isOther = value && common && !DBData::ExactEqual(*value, *common, field.GetDataType());
  return isOther && DBDependents::IsOfGlobals(field) ? Calculate(field, key) : common;
}

std::optional<DBData> NetGuestFile::FileUser::Load(DBField const& field, HBKey<10> const& key,
                                                   HBPosition const& globals) {
  std::optional<DBData> value(std::in_place);
  HBSerialKey<5> const table(field.GetBaseTableKey());
  DBError const error = value->Load(*this, globals, key, field.GetDataType(), DBData::kAllParts, table);
  if (error == kErrorMissing) {
    value->Clear(field.GetDataType());
  } else if (error != 0 || value->FullyLoadFromStream() != 0) {
    return std::nullopt;
  }
  return value;
}

std::optional<DBData> NetGuestFile::FileUser::Calculate(DBField const& field, HBKey<10> const& key) {
  RefCountedObjPtr<DBCalcFormula> const formula = field.GetCalculationCode(DBField::kFieldFormula);
  if (!formula) return std::nullopt;
  HBSerialKey<5> const table(field.GetBaseTableKey());
  DBFieldSpec spec(key);
  spec.SetTableKey(table);
  formula->SetRepNumber(spec.GetRepetition());
  formula->SetAlwaysEvaluate(field.HasOptions(DBField::kAlwaysEvaluate));
  formula->SetAutoExtend(false);
  DBRecordCursor record(*this, table);
  record.SetAccessFlags(DBCursor::kHideAccessErrors | DBCursor::kEvaluatingDependents);
  std::optional<DBData> value(std::in_place);
  static_cast<void>(formula->Solve(*value, record, spec, field));  // the value tells what went wrong
  value->ConvertData(field.GetDataType());
  return value;
}

DBError NetGuestFile::FileUser::GetValue(std::uint16_t selector, DBCursor const* cursor,
                                         std::int16_t repetition, DBData& value) {
  RCConnection const& connection = *mGuest.mId.connection;
  auto const text = [&](unistring const& result) { return value.SetAsText(result, GetLocale()); };
  for (std::size_t i = 0; i < GuestEnvironment::kValues; ++i) {
    if (GuestEnvironment::kKinds[i].selector == selector) return text(mGuest.mEnvironment.values[i]);
  }
  switch (selector) {
    case 1001:  // applicationVersion
      return text(connection.GetRemoteVersionString());
    case 1002: {  // currentDate
      DateTime today = AskTheTime();
      today.SetTime(0, 0, 0, 0);
      today.SetTimeStyle(DateTime::kNoTime);
      value.SetAsDate(today);
      return 0;
    }
    case 1007:  // foundCount
    case 1027:  // sortState
    case 1089:  // temporaryPath
    case 1093:  // DocumentsPathListing: the folder is on his machine
      DBExternalHost::NoteMissing();
      value.Clear();
      return 0;
    case 1012:  // systemLanguage
      return text(Locale::GetNonLocalizedLanguage(connection.GetRemoteSystemLanguage()));
    case 1014:  // multiUserState
      value.SetAsNumber(FixPt(2));
      return 0;
    case 1016:  // systemPlatform
      value.SetAsNumber(FixPt(PlatformNumber(connection.GetRemoteExecutableType())));
      return 0;
    case 1029: {  // currentTime
      DateTime time;
      time.SetTime(AskTheTime());
      value.SetAsTime(time);
      return 0;
    }
    case 1054:  // systemNICAddress
      return text(connection.GetRemoteMACAddress());
    case 1055:  // systemIPAddress
      return text(connection.GetRemoteAddress().GetAddressNoBrackets());
    case 1063:  // currentTimeStamp
      value.SetAsTimeStamp(AskTheTime());
      return 0;
    case 1075: {  // HostIPAddress
      unistring addresses;
      RCNetworkStack::GetTCPIPAddresses(addresses, false);
      return text(addresses);
    }
    case 1090:  // HostApplicationVersion
      return text(ApplicationInfo::GetVersionString());
    case 1102:  // PersistentID
      return text(connection.GetRemotePersistentID());
    default:
      return DBFileUser::GetValue(selector, cursor, repetition, value);
  }
}

// --- His session -------------------------------------------------------------------------------------------

class NetGuestFile::Session final : public DBSession {
public:
  explicit Session(NetGuestFile& guest) : mGuest(guest) {
    SetSessionName(guest.mName);
    SetOfEngine();
    SetForGuest();
  }
  // What to answer when the login asks its user: only with a new password there is more to say than at first.
  void SetAnswer(DBAuthenticationInfo const& credentials, unistring const& newPassword) {
    mCredentials = credentials;
    mNewPassword = std::make_unique<unistringSecure>(newPassword);
  }

protected:
  DBError CreateFileUserObject(DBFile* file, std::unique_ptr<HBFile> tempFile,
                               std::shared_ptr<DBFileUser>& fileUser) override {
    fileUser = DBFileUser::Initialize(std::make_unique<FileUser>(*this, file, std::move(tempFile), mGuest));
    return 0;
  }
  DBError Authenticate(DBError const& previous, LoginFlags /*flags*/, UniversalPath const& /*file*/,
                       DBAuthenticationInfo& credentials, std::unique_ptr<unistringSecure>& newPassword,
                       DBHostIdentity const&) override {
    if (!mNewPassword) return previous;
    credentials = mCredentials;
    newPassword = std::move(mNewPassword);
    return 0;
  }

private:
  NetGuestFile& mGuest;
  DBAuthenticationInfo mCredentials;
  std::unique_ptr<unistringSecure> mNewPassword;
};

// --- The login ---------------------------------------------------------------------------------------------

NetGuestFile::NetGuestFile(NetGuestId const& id, unistring const& sessionName, GuestEnvironment environment)
    : mId(id),
      mConnection(id.connection),
      mName(sessionName),
      mEnvironment(std::move(environment)),
      mSession(std::make_unique<Session>(*this)) {}

// The end of the session would wait for a job at work, too, but the job would meet one that is half gone. The file itself stays until
// all has gone that follows it.
NetGuestFile::~NetGuestFile() {
  std::shared_ptr<DBFileUser> fileUser = mFileUser;
  static_cast<void>(mSession->CloseFileUser(fileUser));
}

DBSession& NetGuestFile::GetSession() const noexcept { return *mSession; }

DBError NetGuestFile::Login(DBFileUser const& file, DBAuthenticationInfo const& credentials,
                            unistring const* newPassword) {
  DBAuthenticationInfo given = credentials;
  // Files that this one refers to are opened for him here, too. The account that they keep for everybody has to be one for guests then.
  DBAuthenticationInfo elsewhere;
  elsewhere.SetPrivilegeExtension(credentials.GetPrivilegeExtension());
  mSession->SetUserAuthenticationInfo(elsewhere);
  if (newPassword) {
    mSession->SetAnswer(credentials, *newPassword);
    given.SetPromptForAuth(true);
  }
  DBError const error = mSession->OpenFileUser(mFileUser, file.GetUniversalPath(), nullptr, given);
  if (error != 0) return error;
  NoteOwnLogin();
  mNews = std::make_shared<GuestNews>(*mFileUser->GetMainFile());
  return 0;
}

DBError NetGuestFile::Relogin(DBAuthenticationInfo const& credentials, unistring const* newPassword) {
  Turn const turn(*this);
  if (!turn) return kErrorFileClosed;
  if (newPassword) mSession->SetAnswer(credentials, *newPassword);
  DBError const error = mFileUser->Relogin(credentials, newPassword != nullptr, 1);
  if (error != 0) return error;
  NoteOwnLogin();
  HBPosition(mFileUser->GetTempFile(), KNull).Delete(DBSession::Opening::kCreatedBefore);
  mFileUser->SetPrivileges(mOwnLogin.account, false);  // others may have looked by the former login until now
  mNews->NoteOtherUser(true);
  return 0;
}

void NetGuestFile::NoteOwnLogin() {
  std::lock_guard const lock(mOwnLoginMutex);
  mOwnLogin = {HBKey<15>(mFileUser->GetUserAccountKey()), mFileUser->GetAuthenticationInfo(),
               mFileUser->GetUpdatedPassword()};
}

DBFileUser* NetGuestFile::LookAsHimself(std::optional<DBFileView>& view) const {
  std::unique_lock lock(mOwnLoginMutex);
  HBKey<15> const account(mOwnLogin.account);
  DBAuthenticationInfo const login(mOwnLogin.credentials);
  lock.unlock();  // whoever has the file alone may wait for his turn
  return view.emplace(*mFileUser, account, login).GetFileUser();
}

HBPosition NetGuestFile::GetNotes() const {
  HBPosition const now(mFileUser->GetTempFile(), KNull);
  HBPosition before;
  return before.GetAnchor(now, DBSession::Opening::kCreatedBefore) ? before : now;
}

// Of records that somebody has made.
static void CopyNotes(HBPosition const& notes, HBSerialKey<5> const& table, DBFileUser const& to) {
  DBTempRidList created;
  DBAccess::AddCreatedRows(notes, table, created);
  DBRidListIter rows(created);
  for (HBSerialKey<9> row; rows.NextRid(row);) DBAccess::NoteCreatedRow(to, table, row);
}

void NetGuestFile::ReturnToOwnLogin() {
  if (mFileUser->IsGivenFullAccess()) mFileUser->SetPrivileges(mFileUser->GetUserAccountKey(), false);
  DBAuthenticationInfo const& credentials = mFileUser->GetAuthenticationInfo();
  bool const isOwn = mOwnLogin.account == mFileUser->GetUserAccountKey() &&
                     mOwnLogin.credentials.GetType() == credentials.GetType() &&
                     mOwnLogin.credentials.GetUserNameW() == credentials.GetUserNameW();
  if (!isOwn)
    DBSession::Opening::GiveBack(*mFileUser, mOwnLogin.account, mOwnLogin.credentials, mOwnLogin.password);
  HBPosition before;
  HBKey<255> table;
  if (!before.GetAnchor(mFileUser->GetTempFile(), DBSession::Opening::kCreatedBefore)) return;
  while (before.GetNext(table) != HBPosition::kNoNode) CopyNotes(before, HBSerialKey<5>(table), *mFileUser);
  HBPosition(mFileUser->GetTempFile(), KNull).Delete(DBSession::Opening::kCreatedBefore);
  mNews->NoteOtherUser(true);  // for a moment what he has made was nobody's
}

void NetGuestFile::Detach() {
  constexpr std::uint32_t kPause = 5;  // milliseconds
  mIsLeaving = true;
  {
    std::unique_lock turn(mTurn, std::defer_lock);
    for (; !turn.try_lock(); Thread::Sleep(kPause)) {
      Tick const asked = mAskedSince;
      if (!asked.IsNever() && asked.DiffCurrentmSecs() >= RCNetworkStack::GetPatience().answer)
        mConnection->GiveUp();  // else nobody could close the file
    }
    if (!mIsActive.exchange(false)) return;
  }
  DBLockMgr::Get().LocalKillAllLocks({mId.session, 0, mId.connection, true}, mId.file, true);
  mContainers.Clear();
  mMoments.Clear();
}

void NetGuestFile::LetGo(DBFile const& referred) {
  std::shared_ptr<DBFileUser> fileUser = referred.GetFileUserBySession(mSession.get());
  if (!fileUser || fileUser == mFileUser) return;
  std::unique_lock const turn(mTurn, std::try_to_lock);
  if (turn) static_cast<void>(mSession->CloseFileUser(fileUser));
}

void NetGuestFile::Tell(std::uint32_t code, unistring const& text1, unistring const& text2,
                        std::int32_t value) const {
  DBMesg message(DBMesg::kUsualCapacity + 4 * DBMesg::kMostTextUnits + 8);
  message.SendTo().Set(mId.session, mId.connection);
  message.AttnCode() = code | DBNotifications::kHostFileId;
  message.Push(mId.file);
  message.Push(text2);
  message.Push(text1);
  message.Push(value);
  DBNotifications::SendMesg(message, true);
  RCNetworkStack::Announce();
}

bool NetGuestFile::ShortLock::IsHeld() const {
  return DBLockMgr::Get().FindLock(user, path, type) != kDBLockNone;
}

void NetGuestFile::ShortLock::End() const {
  static_cast<void>(DBLockMgr::Get().LocalUnlock(user, path, type, nullptr));
}

bool NetGuestFile::MayHaveShortLock() {
  std::lock_guard const lock(mShortLocksMutex);
  while (!mShortLocks.empty() && !mShortLocks.front().IsHeld()) mShortLocks.pop_front();
  if (mShortLocks.empty()) mShortLocksSince = Tick::CurrentTick();
  return !mIsTurnOfOthers;
}

void NetGuestFile::NoteShortLock(DBLockType type, DBLockUser const& user, DBLockPathPtr const& path) {
  std::lock_guard const lock(mShortLocksMutex);
  mShortLocks.push_back({type, user, path});
}

void NetGuestFile::EndShortLocks(std::uint32_t milliseconds) {
  std::lock_guard const lock(mShortLocksMutex);
  mIsTurnOfOthers = false;
  if (mShortLocksSince.DiffCurrentmSecs() < milliseconds) return;
  std::erase_if(mShortLocks, [](ShortLock const& known) { return !known.IsHeld(); });
  mIsTurnOfOthers = !mShortLocks.empty();
  for (ShortLock const& held : mShortLocks) held.End();
  mShortLocks.clear();
}

// One that he has given back would be taken for that of the commit, which locks out copies itself.
void NetGuestFile::EndShortLocksFor(std::uint32_t commit) {
  std::lock_guard const lock(mShortLocksMutex);
  std::erase_if(mShortLocks, [&](ShortLock const& known) {
    bool const isCommits = known.type == kDBLockIX && known.user.GetTransactionId() == commit;
    if (isCommits) known.End();
    return isCommits;
  });
}

DBError NetGuestFile::LockOutCopies(std::uint32_t timeout) {
  MemoryReserve const reserve;  // until somebody knows of the lock
  DBLock lock(DBLockUser(mId.session, 0, mId.connection, true), DBLock::MakePath(mId.file, KNull, 0),
              kDBLockIX);
  if (DBError const error = lock.Lock(timeout); error != 0) return error;
  static_cast<void>(MayHaveShortLock());  // its time begins
  NoteShortLock(lock.Type(), lock.GetUser(), lock.GetPath());
  DropLockIfGone(lock.GetUser(), lock.GetPath(), lock.Type());
  return 0;
}

void NetGuestFile::NoteAwaited(DBLockPathPtr const& path) {
  std::lock_guard const lock(mAwaitedMutex);
  mAwaited = path;
  mAskedLast = Tick::CurrentTick();
}

bool NetGuestFile::Awaits(DBLockPathObj const& path) const {
  std::lock_guard const lock(mAwaitedMutex);
  return mAwaited && *mAwaited == path && mAskedLast.DiffCurrentmSecs() < sMostBetweenAsks;
}

DBError NetGuestFile::KeepSerialNumbers() {
  constexpr std::uint32_t kFew = 20;       // as somebody takes who fills in records by hand
  constexpr std::uint32_t kPause = 50;     // milliseconds
  constexpr std::uint32_t kQuiet = 1'000;  // after which he begins anew
  std::uint32_t const since = mNumbersKept.load().DiffCurrentmSecs();
  if (since >= kQuiet) mNumbersAtOnce = 0;
  if (mNumbersAtOnce++ >= kFew && since < kPause) return 0;
  DBError const error(HardenChanges(*mFileUser->GetMainFile()));
  mNumbersKept = Tick::CurrentTick();
  return error;
}

bool NetGuestFile::IsAtWork() {
  std::unique_lock const turn(mTurn, std::try_to_lock);
  return !turn;
}

bool NetGuestFile::HaveSamePrivileges(NetGuestFile const& a, NetGuestFile const& b) {
  OwnRights const one(a);
  OwnRights const two(b);
  DBPrivileges const* const set = one ? (*one).GetPrivileges() : nullptr;
  DBPrivileges const* const other = two ? (*two).GetPrivileges() : nullptr;
  return set && other && set->GetKey() == other->GetKey();
}

// Several people may share an account that a service or a group gives them, and rules may ask for their names.
bool NetGuestFile::AreSameUser(NetGuestFile const& a, NetGuestFile const& b) {
  auto const getUser = [](NetGuestFile const& guest) {
    std::lock_guard const lock(guest.mOwnLoginMutex);
    return std::pair(guest.mOwnLogin.account, guest.mOwnLogin.credentials.GetUserNameW());
  };
  return getUser(a) == getUser(b);
}

bool NetGuestFile::IsLogin(DBAuthenticationInfo const& credentials) const {
  std::lock_guard const lock(mOwnLoginMutex);
  return mOwnLogin.credentials.GetUserNameW().CaseInsensitiveEqual(credentials.GetUserNameW()) &&
         mOwnLogin.password == credentials.GetPassword();
}

// What others have changed is known when his turn begins.
NetGuestFile::Turn::Turn(NetGuestFile& guest, std::unique_lock<std::mutex> lock)
    : mGuest(guest),
      mLock(std::move(lock)),
      mHasBegun(guest.mIsActive && !guest.mIsLeaving),
      mOuter(std::exchange(sInner, this)) {
  if (!mHasBegun || !guest.mFileUser) return;
  guest.ReturnToOwnLogin();  // a script that was given up may have gone on for a moment
  guest.mSession->ProcessNotifications();
  static_cast<FileUser&>(*guest.mFileUser).ForgetValues();
  guest.mWorker = std::this_thread::get_id();
}

NetGuestFile::Turn::~Turn() {
  Turn** at = &sInner;
  while (*at != this) at = &(*at)->mOuter;
  *at = mOuter;
  mGuest.mWorker = std::thread::id();
}

NetGuestFile::Commit::Commit(NetGuestFile& guest, std::uint32_t transaction) : mGuest(guest) {
  guest.EndShortLocksFor(transaction);
  std::lock_guard const lock(guest.mCommitMutex);
  guest.mCommitted = transaction;
}
NetGuestFile::Commit::~Commit() {
  std::lock_guard const lock(mGuest.mCommitMutex);
  mGuest.mCommitted.reset();
}

void NetGuestFile::GiveBack(std::uint32_t transaction, std::function<void()> const& release) {
  std::lock_guard const lock(mCommitMutex);
  if (mCommitted != transaction) release();
}

void NetGuestFile::ReadGlobalsOfFile() {
  mWorker = std::thread::id();
  // Those to which his file refers are open here for the same work. Where nobody else has one, his values are stored when it closes.
  for (std::shared_ptr<DBFileUser> const& fileUser : mSession->GetFileUserListCopy()) {
    if (fileUser != mFileUser && fileUser->IsExclusive()) continue;
    for (DBTableProxy* const table : fileUser->GetTableProxyList()) {
      table->RenewGlobalRecord();
      if (!table->HasOtherGlobals()) continue;
      HBKey<15> path(table->GetTableKey());
      path.Append(KGlobal);
      // Whoever reads one takes them from the file again.
      HBPosition(fileUser->GetTempFile(), KNull).Delete(path);
      table->SetGlobalRecordDirty();
    }
  }
}

NetGuestFile::Sight::Sight(NetGuestFile& guest, HBSerialKey<5> const& table) : mGuest(guest) {
  constexpr int kAttempts = 20;
  constexpr std::uint32_t kPause = 5;  // milliseconds
  std::unique_lock turn(guest.mTurn, std::defer_lock);
  for (int i = 0; i <= kAttempts && !turn && !guest.HasOtherRights(); ++i) {
    if (i > 0) Thread::Sleep(kPause);
    static_cast<void>(turn.try_lock());
  }
  if (!turn && !guest.LookAsHimself(mBeside)) turn.lock();  // there is no room for a temporary file
  if (turn) {
    mTurn.emplace(guest, std::move(turn));
  } else if (!(table == KUnknown)) {
    CopyNotes(guest.GetNotes(), table, *mBeside->GetFileUser());
  }
}

}  // namespace Velmar
