#pragma once

#include <atomic>
#include <condition_variable>
#include <cstdint>
#include <functional>
#include <list>
#include <memory>
#include <mutex>
#include <optional>
#include <vector>

#include "DBFileUser.h"
#include "support/Clock.h"
#include "support/Directory.h"
#include "support/LockableList.h"
#include "support/MutexedMap.h"
#include "support/NotificationSubject.h"
#include "support/Task.h"

namespace Velmar {

class Certificate;
struct DBHostIdentity;
class DBNotifications;
class DBTransaction;
class NetGuestFile;
class NetHostSession;
class RCConnectionPtr;
class DeferredJob;
class QNCertVerifyCallBackInfo;
class RCNetAddress;
struct RCFileListResults;

// One client of the engine: a login or a window of work. The application makes it, opens files through it and
// lets it process its notifications; it may derive its own to take part in logins. Sessions must be gone
// before the engine stops. One thread at a time works with a session and with all that was made through it, unless a
// header says otherwise; other sessions work beside it, also in the same file.
// What files ask of the session that has them open is virtual: they know no more of it.
class VELMAR_EXPORT DBSession {
public:
  // What the application learns about a login that it is asked for.
  struct LoginFlags {
    enum Bits : std::uint8_t {
      kRepeated = 0x01,  // the last credentials failed
      kNoGuest = 0x02,
      kRelogin = 0x04,
      kOverrideDefault = 0x08,
      kNoKeychain = 0x10,
      kSignInOnly = 0x20,
      kExternalSource = 0x40,  // to which the path leads, not to a file
      kMayUseToken = 0x80,
    };
    std::uint8_t bits = 0;
  };
  // Which files are opened because others refer to them: kAutoOpenUsual, unless SetAutoOpenMode says more. What lies in the rest answers 100,
  // and is "?" in formulas, until the session opens them itself. So it is with files that need a login at another host than the file that
  // refers to them has: no password goes there unasked.
  enum AutoOpenMode : std::uint8_t {
    kAutoOpenLocal = 1,
    kAutoOpenHostedOrRelative = 2,
    kAutoOpenUsual = 3,      // those that somebody in the process has open
    kAutoOpenRestoring = 4,  // none
  };

  explicit DBSession(DBAuthenticationInfo const& info = DBAuthenticationInfo::EmptyInfo());
  virtual ~DBSession();
  DBSession(DBSession const&) = delete;
  DBSession& operator=(DBSession const&) = delete;

  std::uint32_t GetSessionID() const noexcept { return mSessionId; }
  unistring const& GetSessionName() const noexcept { return mName; }
  void SetSessionName(unistring const& name) { mName = name; }
  virtual unistring GetShortSessionName() const;  // without the address that hosts append
  DBAuthenticationInfo const& GetUserAuthenticationInfo() const noexcept { return mCredentials; }
  void SetUserAuthenticationInfo(DBAuthenticationInfo const& info) { mCredentials = info; }
  bool GetSessionValid() const noexcept { return mIsValid; }
  void SetSessionValid(bool valid) noexcept { mIsValid = valid; }
  AutoOpenMode GetAutoOpenMode() const noexcept { return mAutoOpenMode; }
  void SetAutoOpenMode(AutoOpenMode mode) noexcept {
    mAutoOpenMode = mode;
    ++DBFileUser::sCreateCount;  // what nobody might open before is tried again
  }
  Tick SessionStartTicks() const noexcept { return mStart; }
  void IndicateNotIdle() noexcept { mLastActivity = MillisecondsAwakeOrAsleep(); }
  // Also while the machine slept: whoever opens it the next morning may be somebody else.
  std::uint32_t SecondsIdle() const noexcept {
    return static_cast<std::uint32_t>((MillisecondsAwakeOrAsleep() - mLastActivity) / 1000);
  }
  std::uint64_t GetNextRCTransactionID() noexcept {
    return mNextRemoteId.fetch_add(1, std::memory_order_relaxed) + 1;
  }
  void PostError(DBError const& error) { mPostedError = error; }
  DBError const& GetPostError() const noexcept { return mPostedError; }

  // Opens the first of the paths that leads to a database and logs in. Relative paths are looked for beside the
  // parent's file, whose login is tried too. 13: the session has the file open already, under another account; it is
  // given all the same. 803: another program has it, or a session of this one that has not called
  // DBFileUser::SetShareable; neither is waited for. What another program shares is opened by its network path, also on
  // the same machine: "qnnet:/127.0.0.1/Orders", as UniversalPath::SetUserEntryFormat reads it. Other errors name the
  // file in a DBFileError, but for those of a login. The flags are HBFile's opening flags. A file that was not closed
  // cleanly may have to be verified first, which reads all of it: others open and close their files meanwhile, and with
  // HBFile::kOpenRetryOnVerify other threads of this session do, too.
  virtual DBError OpenFileUser(std::shared_ptr<DBFileUser>& fileUser, std::vector<UniversalPath> const& paths,
                               DBFileUser const* parent = nullptr,
                               DBAuthenticationInfo const& credentials = DBAuthenticationInfo::EmptyInfo(),
                               std::uint32_t flags = 0, QNCertVerifyCallBackInfo* certificateCheck = nullptr);
  DBError OpenFileUser(std::shared_ptr<DBFileUser>& fileUser, UniversalPath const& path,
                       DBFileUser const* parent = nullptr,
                       DBAuthenticationInfo const& credentials = DBAuthenticationInfo::EmptyInfo(),
                       std::uint32_t flags = 0, QNCertVerifyCallBackInfo* certificateCheck = nullptr) {
    return OpenFileUser(fileUser, std::vector{path}, parent, credentials, flags, certificateCheck);
  }
  // A new file, logged in as its administrator: "Admin", as whom everybody opens it who brings no login, until he has a password. What is
  // typed into it is read, and numbers and dates become texts, as is usual in its language: the system's, or the one given here. 800: the
  // DBFileError that comes with it tells why, by 20405 that its folder isn't there, by 20406 that there is such a file already, by 20402
  // that this program has it open.
  DBError CreateFileUser(std::shared_ptr<DBFileUser>& fileUser, UniversalPath const& path,
                         Locale::Type locale = Locale::kSystem);

  virtual bool FindFileUser(std::shared_ptr<DBFileUser>& fileUser, std::vector<UniversalPath> const& paths,
                            DBFileUser const* parent = nullptr, bool* isOpen = nullptr) const;
  bool FindFileUser(std::shared_ptr<DBFileUser>& fileUser, UniversalPath const& path,
                    DBFileUser const* parent = nullptr, bool* isOpen = nullptr) const {
    return FindFileUser(fileUser, std::vector{path}, parent, isOpen);
  }
  bool FindFileUser(std::shared_ptr<DBFileUser>& fileUser, unistring const& name,
                    DBFileUser const* parent) const;

  // 13: somebody still uses it, mostly the caller himself: cursors, sets, transactions and a DBSchema of it must have gone first. It
  // ends when they let go of it. What only refers to it keeps nothing open, as finds, members and iterators of its catalogs, and a
  // DBExpressionEnv: once it has gone they may be destroyed, but not used. After any other error the pointer tells more: when it is null
  // the file user is gone, and the file has lost what was not written yet; else the caller still has it. After 809, since the disk is
  // full, its next opening finds all committed records once there is room.
  DBError CloseFileUser(std::shared_ptr<DBFileUser>& fileUser);
  virtual DBError DestroyFileUser(DBFileUser& fileUser);  // the session's last work on it
  virtual DBError CloseAllFileUsers();
  static void CloseFiles();  // of all sessions, whoever still uses them: the engine stops
  virtual void DisconnectAllFileUsers(bool includeLocal);
  virtual void DisconnectFrom(RCConnection& host);  // and closes its files

  // What a host shares, and a connection to it; see RCFileList.h. Who has no token for a host of the cloud is asked to sign in.
  // The second form tells on the thread that processes the session's functions that it is done, unless the session has gone, or
  // nobody has signed in. No password goes to a host without encryption where the process had an encrypted connection last: 20633, until
  // somebody accepts that there is none, as who opens a file there is asked.
  DBError GetRemoteFileList(RCFileListResults& results);
  void AsyncGetRemoteFileList(std::shared_ptr<RCFileListResults> const& results,
                              std::function<void()> completion);
  DBError ConnectToServer(RCNetAddress const& address, DBAuthenticationInfo const& credentials,
                          RCConnectionPtr& connection, bool permitsAnyCertificate = false);

  // Opens the file again after its host was lost, there or at one that stands by for him, and logs its users in as before. 802:
  // nobody answers; 100: the host has another file in its place (20404), nothing is open, or another session has opened it; 212: its account
  // is another one now, or somebody else has come by it; 20409: what was here of it has been closed by a full disk, and only a new
  // opening helps; others are those of a login.
  virtual DBError ReconnectFile(DBFileUser& fileUser);
  // True: files of others are opened over encrypted connections alone, or from hosts for which somebody has accepted that there are
  // none. Else that is so only where the process had an encrypted one last.
  virtual bool ShouldCheckPermittedList() const { return false; }
  // Something is wrong with the certificate of a host ("name:port") whose file is to be opened: an application may ask its user, and
  // `remembers` then accepts the same for the next time, too.
  enum CertificateAlertStatus : int { kPermitHost = 1, kRefuseHost = 2 };
  virtual CertificateAlertStatus IsHostPermitted(DBError const& /*error*/, unistring const& /*host*/,
                                                 Certificate const& /*certificate*/, bool& /*remembers*/) {
    return kRefuseHost;
  }
  // What becomes of a host whose certificate has an error (0: none): only somebody who was asked may have accepted it, see
  // DBPermittedListManager. The engine has it decide about all its connections.
  static bool CertificateVerificationCallback(Certificate const& certificate, int error,
                                              QNCertVerifyCallBackInfo* info);
  static bool CheckPermittedListForHost(unistring const& host, int error);  // "name:port"

  // How many minutes its user may be away before he has to say again who he is. False: as long as he likes.
  static bool CheckReauthenticateSetting(DBFileUser const& fileUser, double& minutes);
  virtual bool SecurityTimeoutsAreInUse();  // in any of its files

  // The application gives up its process. In a new one a new session opens the files again, with their temporary files, and logs in; who
  // was away too long is asked for his password. Each saving replaces the last one, but 13: somebody has restored that in vain, and it waits
  // for another attempt or DeleteHibernationState; 20402: somebody else saves, or restores that. What a disk answers that doesn't take the
  // last commits: they go with the process, while all that was entered is saved.
  virtual DBError SaveForHibernation();
  // 1: cancelled; 10: a file was replaced; 13: the session has one open; 212: another account; 809, 852: the disk, or a folder for pictures,
  // takes nothing now; 20402: somebody else restores them; 20409: they can't be read now; 20414: the keychain has no key for what was saved
  // of an encrypted file. Then none is opened, and it can be tried again. What its file users answer and 805, when a part of what was saved
  // is damaged, close none.
  virtual DBError RestoreFromHibernation();
  // For what a file user restores: it finds no room now, and could never go on without what that keeps from it. Then the restoring ends
  // with this error, and can be tried again. False when none is under way.
  bool PostponeRestoring(DBError const& error) noexcept;
  // For an application that adds something: between the two, it is the file that the saving writes.
  virtual DBError CreateHibernationFile();
  virtual void CloseHibernationFile(bool deleteIt);
  bool WritingHibernationFile() const noexcept;
  static bool HasHibernationState();
  static void DeleteHibernationState(bool deleteTempFiles);  // also when the process has gone on after all

  // The one that shares files with guests. With `create` it is made when there is none.
  static std::shared_ptr<NetHostSession> GetNetHostSession(bool create);
  static void SetNetHostSession(std::shared_ptr<NetHostSession> session);  // the application's own
  static bool DeleteNetHostSession();  // false: it has files open, or is not there

  bool IsOfHost() const noexcept { return mIsOfHost; }
  bool IsForGuest() const noexcept { return mIsForGuest; }  // at a host
  bool HasFileUsers() const { return !mFileUsers.GetCopy().empty(); }
  std::vector<std::shared_ptr<DBFileUser>> GetFileUserListCopy() const { return mFileUsers.GetCopy(); }
  bool HasRemoteFiles() const;  // on other machines
  std::shared_ptr<DBFileUser> GetFileUserRefFromID(std::int32_t fileSerial) const;
  // By the number that a host has for the file.
  std::int32_t GetSerialFromHostID(std::int32_t hostId, RCConnection const* host) const;  // 0: not open
  std::shared_ptr<DBFileUser> GetFileUserRefFromHostID(std::int32_t hostId, RCConnection const* host) const;
  virtual DBFileUser& GetNullFileUser();  // without a file

  static bool IsFileOpen(DBFile const* file);
  static DBSession* GetSessionFromID(std::uint32_t id);
  // While they are visited, the session and the file user don't go. False: there is none. Others wait meanwhile, and so would the visitor for
  // himself: he only looks at them, and opens, closes and changes nothing.
  static bool VisitSession(std::uint32_t id, std::function<void(DBSession&)> const& visit);
  bool VisitFileUser(std::int32_t fileSerial, std::function<void(DBFileUser const&)> const& visit) const;
  static std::shared_ptr<DBFileUser> GetFileUserRefFromIDs(std::uint32_t sessionId, std::int32_t fileSerial);
  // Who that is, as people know them. False: nobody.
  static bool GetUserNames(std::uint32_t sessionId, std::int32_t fileSerial, unistring& name,
                           unistring& account);
  static std::uint32_t CountAllNotifications();
  static std::uint32_t
  CountValidSessions();  // of the application, not those in which the engine works for guests
  static LockableList<DBSession*>& GetSessionList() noexcept { return sSessionList; }
  // Closes the files of that name under those who still have them, so that a later opening reads them anew.
  static void RemoveZombieDatabase(unistring const& baseName);
  static void DumpDBFiles();

  // The application calls it now and then, on the thread that works with the session. What was committed before is seen then.
  virtual void ProcessNotifications();
  bool ProcessRecordNotifications();  // those alone; false when some are left for the next call
  void ProcessMessages();
  void PostNotifingSubject(SubjectMsg* message) { mSubjects.PostMsg(message); }
  DBNotifications& GetNotificationQueue() noexcept { return *mNotifications; }
  // True when the session runs the function itself, now or on another thread: once the condition allows it, if there is one.
  // Without `asynchronous` it answers when the function has run, since that uses what its caller has at hand.
  virtual bool PerformFunctionOnRenderThreadIfNeeded(bool /*asynchronous*/,
                                                     std::function<void()> const& /*function*/,
                                                     std::function<bool()> const& /*condition*/,
                                                     bool /*flag*/) {
    return false;
  }
  bool PerformFunctionOnRenderThreadIfNeeded(bool asynchronous, std::function<void()> const& function) {
    return PerformFunctionOnRenderThreadIfNeeded(asynchronous, function, nullptr, false);
  }
  // Work for the thread that shows something to people. Any thread may queue it; without `asynchronous` it
  // waits until the function has run, so the thread that processes them must not. With a condition, the
  // function stays queued as long as that is false.
  void PerformFunction(std::function<void()> function, bool asynchronous,
                       std::function<bool()> const& condition = nullptr);
  void AddFunctions(TaskHandler::FunctionList functions);
  // The application calls it on that thread, whose task handler has to say that it can present UI: elsewhere this does nothing. What
  // may not run now waits behind the others. The session must not go meanwhile: a window that closes itself deletes it afterwards.
  virtual void ProcessFunctions(TaskHandler::FunctionType type);

  // Work that is done later on the engine's threads, one job after the other. Any thread may call these; the
  // session takes the jobs over, and drops them when their file is closed. True when the work is taken care
  // of, and the error tells how: 7100 when it will be done, or else how the same work of another job has
  // failed. False when the caller is to do it himself. Only without `defer` it waits for the same work.
  // What the same work is, DeferredJob::operator== decides.
  bool ScheduleJob(std::unique_ptr<DeferredJob> job, bool defer, DBError& error);
  DBError LookupDeferredJob(DeferredJob const& job, bool defer);  // 0: nobody does or did the same work
  // Whatever others do. False: the engine is about to stop, or the job wasn't made with a file user of this session.
  bool AddDeferredJob(std::unique_ptr<DeferredJob> job);
  bool HasDeferredJob() const;       // one at work, or one that has failed
  virtual void PauseDeferredJobs();  // once the one at work is done
  virtual void ResumeDeferredJobs();
  static void PerformDeferredJob(std::unique_ptr<DeferredJob> job);
  // Where jobs wait for a thread, which performs each of them. False when it takes no more: the job is then gone.
  using JobQueue = bool (*)(std::unique_ptr<DeferredJob> job);
  static void SetJobQueue(JobQueue queue) noexcept { sJobQueue = queue; }

  // Those that hold records.
  LockableList<DBTransaction*>& GetTransactionList() noexcept { return mTransactions; }

  // A folder of its own, made when it is first asked for and deleted with the session.
  virtual Directory const& GetTempSessionDirectory() const;

  // Who wants to play a container of a host asks it for a URL. The hint goes there, and the application may change the answer.
  virtual unistring GetServerURLHostHint(DBFileUser const& fileUser) const;
  virtual unistring OverrideServerURLResult(unistring const& url, unistring const& /*extension*/) const {
    return url;
  }
  void DeleteTempSessionDirectory() const;
  void DeleteAllTempSessionDirectories() const;

  // How summary fields behave. By default what is not known yet is computed (1), only while summaries are enabled (2), or
  // never (3); the last two don't try again what has failed either. Whoever stops a sum disables them until somebody enables them again:
  // then they answer 1, and so do finds and sorts that need them.
  virtual bool GetAllowSummaryDisable() const { return mSummaries.allowSummaryDisable; }
  virtual void SetAllowSummaryDisable(bool allow) { mSummaries.allowSummaryDisable = allow; }
  virtual bool GetSummariesEnabled() const { return mSummaries.summariesEnabled; }
  virtual void SetSummariesEnabled(bool enabled) { mSummaries.summariesEnabled = enabled; }
  virtual std::uint8_t GetSummaryOpDefault() const { return mSummaries.summaryOpDefault; }
  virtual void SetSummaryOpDefault(std::uint8_t op) { mSummaries.summaryOpDefault = op; }
  virtual bool GetCacheNaNSummaries() const { return mSummaries.cacheNaNSummaries; }
  virtual void SetCacheNaNSummaries(bool cache) { mSummaries.cacheNaNSummaries = cache; }

  // Bytes that must be free where files are written to, else changes are refused with 809: 50 MB if nobody sets it.
  static std::uint64_t GetMinDiskSpaceForWrites() noexcept;
  static void SetMinDiskSpaceForWrites(std::uint64_t bytes) noexcept;

  // Makes the session's temporary files smaller when their disk has little room left; with `force` always. 809 is posted
  // when that was not enough.
  void PurgeTempFile(bool force);
  // By how much room, how often at most, and from which part of that room on a file is worth it.
  static std::uint64_t GetMinTempFileVolumeSpace() noexcept { return sMinTempFileVolumeSpace; }
  static void SetMinTempFileVolumeSpace(std::uint64_t bytes) noexcept { sMinTempFileVolumeSpace = bytes; }
  static std::uint32_t GetMinSecsToNextPurge() noexcept { return sMinSecsToNextPurge; }
  static void SetMinSecsToNextPurge(std::uint32_t seconds) noexcept { sMinSecsToNextPurge = seconds; }
  static std::uint32_t GetMinPurgeSizeDivisor() noexcept { return sMinPurgeSizeDivisor; }
  static void SetMinPurgeSizeDivisor(std::uint32_t divisor) noexcept { sMinPurgeSizeDivisor = divisor; }
  // Of the files on this machine that the session has open, with their temporary ones.
  std::int64_t GetTotalLocalFileSize() const;
  void GetTotalLocalFileStats(StatsItem<2>& stats, bool reset) const;

  virtual bool ShouldDestroyFileUser() const { return true; }
  // True: only credentials that were given count.
  virtual bool OverrideDefaultAuthentication() { return false; }

protected:
  // Makes the application's own kind of file user.
  virtual DBError CreateFileUserObject(DBFile* file, std::unique_ptr<HBFile> tempFile,
                                       std::shared_ptr<DBFileUser>& fileUser);
  virtual DBError FinishFileUserObject(DBFileUser& fileUser, bool isNew);
  // Asks the user for credentials, and perhaps for a new password, which external sources don't take. Without
  // an answer the error stays as it is.
  virtual DBError Authenticate(DBError const& previous, LoginFlags /*flags*/, UniversalPath const& /*file*/,
                               DBAuthenticationInfo& /*credentials*/,
                               std::unique_ptr<unistringSecure>& /*newPassword*/,
                               DBHostIdentity const& /*host*/) {
    return previous;
  }
  // Before a file of the cloud is opened the process needs a token of its identity service. Who has none is asked to sign in:
  // without a file, and with kMayUseToken.
  DBError ZoroLogInOrRefresh(unistring const& hostName);
  // A protected file refuses the file from which it is opened: the application may authorise that.
  virtual DBError AddAuthorization(DBError const& error, DBFileUser& /*parent*/, DBFileUser& /*fileUser*/) {
    return error;
  }
  virtual void SetAuthenticateFileUser(DBFileUser* /*fileUser*/) {}
  // A file that another one refers to could not be opened: the application may supply it.
  virtual DBError OpenFileUserFailed(DBError const&, HBAbstractKey const& /*reference*/,
                                     DBFileUser const& /*parent*/, std::shared_ptr<DBFileUser>&) {
    return kErrorFileClosed;
  }
  static bool CheckPermittedList(int error);  // for the host of the connection that is just made
  static bool AllowAutoLoginAfterRestore(DBFileUser const& fileUser);
  // What else must not be read by others goes into the file user's temporary file, below KHibernation and a key of two bytes: there
  // DBFileUser::RestoreFromHibernation finds it again. Whatever lies elsewhere in that file goes with the process.
  virtual void SaveSensitiveInfoForHibernation(HBFile& /*tempFile*/) {}
  bool IsRestoringFromHibernation() const noexcept;
  Task* RestoreFromHibernationTask() const noexcept;
  unistring GetCurrentHibernationUsername() const;  // who is just logging in
  bool IsExplicitOpen() const noexcept { return mIsExplicitOpen; }
  static void LoginDelay();  // what a wrong password costs
  void SetOfEngine() noexcept { mIsOfEngine = true; }
  void SetForGuest() noexcept { mIsForGuest = true; }
  // For the destructor of whoever overrides something here: jobs call it on their threads until they have ended.
  void EndDeferredJobs();

public:
  // For tests: leads a session that would use an open file of this process to the same file by way of its host.
  static inline bool (*sAsGuest)(DBSession& session, DBFile& file, UniversalPath& hosted) = nullptr;

private:
  friend class DBDataSource;
  friend class DBFileUser;
  friend class DBFileView;
  friend class NetGuestFile;
  friend class NetHostSession;
  enum CreateType { kNewFile, kOpenedFile, kFileOpenAlready };
  struct Opening;  // the locks of an opening, see DBSessionOpen.cpp
  struct Hibernation;

  static DBFile* InternalFindFile(std::vector<UniversalPath>& paths, DBFileUser const* parent);
  DBFile* FindSameFile(DBFile const& opened) const;
  DBError SignIn(unistring const& host, int attempts = 1);
  DBError OpenFirst(std::unique_ptr<DBFile>& file, std::vector<UniversalPath> const& paths,
                    unistring const& keyword, QNCertVerifyCallBackInfo* certificateCheck, std::uint32_t flags,
                    Opening& opening);
  Error OpenAtHost(DBFile& file, UniversalPath const& path, std::uint32_t flags, Opening& opening);
  Error OpenHere(DBFile& file, UniversalPath const& path, std::uint32_t flags, Opening& opening);
  DBError UseOpenFile(std::shared_ptr<DBFileUser>& fileUser, DBFile& file, DBFileUser const* parent,
                      DBAuthenticationInfo const& credentials, std::uint32_t flags, Opening& opening);
  DBError UseOwnFileUser(std::shared_ptr<DBFileUser>& fileUser, std::shared_ptr<DBFileUser> mine,
                         DBFileUser const* parent, DBAuthenticationInfo const& credentials,
                         std::uint32_t flags, Opening& opening);
  DBError ReconnectAs(DBFileUser& fileUser, DBAuthenticationInfo const& credentials);
  static DBError CheckFormat(DBFile& file, std::uint32_t flags);
  virtual DBError CheckAuthorization(DBFileUser& fileUser, DBFileUser const* parent);
  DBError MakeFileUser(std::shared_ptr<DBFileUser>& fileUser, DBFile* file, std::unique_ptr<DBFile> owned,
                       DBFileUser const* parent, CreateType type, DBAuthenticationInfo const& credentials,
                       std::uint32_t flags, Opening& opening);
  DBError PrepareAccounts(DBFileUser& fileUser, CreateType type, std::uint32_t flags);
  DBError AdmitFileUser(DBFileUser& fileUser, DBFileUser const* parent, bool isNew,
                        DBAuthenticationInfo const& credentials, Opening& opening);
  DBError EnterFileUser(DBFileUser& fileUser, DBFileUser const* parent,
                        DBAuthenticationInfo const& credentials, Opening& opening);
  DBError AuthorizeParent(DBFileUser& fileUser, DBFileUser const* parent, Opening& opening);
  DBError NoteOpening(unistring const& fileName, DBError const& error) const;
  DBError CheckAccounts(DBFileUser& fileUser);
  std::unique_ptr<HBFile> MakeTempFile(DBFile& file, CreateType type, DBError& error);
  DBError Login(DBFileUser& fileUser, DBFileUser const* parent, DBAuthenticationInfo const& credentials,
                HBAbstractKey& account, MutexHolder<LongWaitMutex>& opening);
  DBError UILogin(DBFileUser& fileUser, DBAuthenticationInfo credentials, LoginFlags flags, DBError error,
                  HBAbstractKey& account, int attempts);
  DBError EngineOnOpenFileUser(DBFileUser& fileUser);
  DBError SaveFileUser(DBFileUser& fileUser, unistring& lines);
  DBError RestoreFileUser(std::vector<std::shared_ptr<DBFileUser>>& restored);
  DBError FillFromSavedTempFile(DBFile const& file, HBFile& tempFile);
  void CloseUnused(std::vector<std::shared_ptr<DBFileUser>> candidates);
  void TakeNews();
  void RemoveFileUser(DBFileUser& fileUser) { mFileUsers.Remove(&fileUser); }
  std::vector<std::shared_ptr<DBFileUser>> GetAllFileUsers() const;  // also those that were put out

  bool QueueDeferredJob(std::unique_ptr<DeferredJob> job);
  std::unique_ptr<DeferredJob> PickHighestPriorityJob();
  void StartNextJob();
  void DropQueuedJob();
  using JobList = std::list<std::unique_ptr<DeferredJob>>;
  template <class Condition>
  static void TakeOut(JobList& from, JobList& dropped, Condition const& isDropped);
  DBError FindFailure(DeferredJob const& job, JobList& forgotten);
  void DeferredJobFinished(std::unique_ptr<DeferredJob> job);
  void DrainDeferredJobs(DBFileUser const& fileUser);
  void WaitForJob(std::unique_lock<std::mutex>& lock, std::function<bool()> const& isDone);
  void RunFunctions(TaskHandler::FunctionType type);
  void DoWhatJobsAskFor();

  DBAuthenticationInfo mCredentials;
  unistring mName;
  std::uint32_t const mSessionId;
  Tick const mStart;
  std::atomic<std::int64_t> mLastActivity;
  std::atomic<std::uint64_t> mNextRemoteId{0};
  mutable LongWaitMutex mOpeningMutex;  // one opening of a session at a time
  LongWaitMutex mLoginQuestions;        // and one question for a password, without the former
  MutexedMap<DBFileUser> mFileUsers;
  ReentrantMutex mRecordNotificationsMutex;  // held by who works them off
  LockableList<DBTransaction*> mTransactions;
  std::shared_ptr<DBFileUser> mNullFileUser;
  AutoOpenMode mAutoOpenMode = kAutoOpenUsual;
  DBError mPostedError;
  Tick mLastPurge;
  MsgQ mSubjects;
  bool mIsExplicitOpen = false;
  bool mIsOfHost = false;    // and so logs in by itself
  bool mIsForGuest = false;  // who gets no login unasked that the host's program keeps from guests
  std::atomic<bool> mIsValid{true};
  std::atomic<bool> mIsOfEngine{false};  // the application has not made it
  mutable Directory mTempFolder;
  std::unique_ptr<Hibernation> mHibernation;
  struct {
    std::uint8_t summaryOpDefault = 1;
    bool allowSummaryDisable = true;
    bool summariesEnabled = true;
    bool cacheNaNSummaries = true;
  } mSummaries;

  std::mutex mFunctionsMutex;
  TaskHandler::FunctionList mFunctions;
  std::atomic<std::uint32_t> mProcessingFunctions{0};

  mutable std::mutex mJobsMutex;  // guards those below
  std::condition_variable mJobEnded;
  JobList mWaitingJobs;
  JobList mFailedJobs;
  DeferredJob* mRunningJob = nullptr;    // queued for a thread, or performed
  std::optional<std::int32_t> mJobFile;  // the file of that job until all is done that belongs to it
  bool mJobHasThread = false;
  bool mJobsPaused = false;
  static inline std::atomic<JobQueue> sJobQueue{nullptr};

  std::unique_ptr<DBNotifications> mNotifications;  // needs all the others

  static LockableList<DBSession*>& sSessionList;
  // Of those that no session has any more, though the application does.
  static inline auto& sPutOut = *new MutexedMap<DBFileUser>;
  static LockableList<DBFile*>& sDBFileList;
  static inline auto& sDBFileListChangeMutex = *new ReentrantMutex;  // taken after a session's opening mutex
  static std::atomic<std::uint32_t> sLastUniqueDBSessionID;
  static inline std::atomic<std::uint64_t> sMinTempFileVolumeSpace{1048576000};
  static inline std::atomic<std::uint32_t> sMinSecsToNextPurge{5};
  static inline std::atomic<std::uint32_t> sMinPurgeSizeDivisor{100};
};

}  // namespace Velmar
