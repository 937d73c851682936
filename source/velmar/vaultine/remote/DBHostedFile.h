#pragma once

#include <atomic>
#include <functional>
#include <mutex>
#include <optional>
#include <set>

#include "DBFile.h"
#include "vaultine/frame/DBMesgAddr.h"
#include "vaultine/remote/HostedCopy.h"
#include "vaultine/remote/HostedHolds.h"
#include "vaultine/remote/HostedNeeds.h"
#include "vaultine/remote/KeptRecords.h"
#include "vaultine/schema/DBFormerRows.h"
#include "vaultine/schema/FileOpenings.h"

namespace Velmar {

class DBContainerUses;
class DBMesg;

// A file that another process shares, as this one has it: a copy that fills itself, and a connection to its host for all that can
// only be done there. All sessions of this process share it, each with a login of its own.
class DBHostedFile final : public DBFile, DBHost, HostedCopy::Host {
public:
  DBHostedFile(UniversalPath const& path, DBSession& session, unistring const& keyword,
               QNCertVerifyCallBackInfo* certificateCheck);
  ~DBHostedFile() override;
  static void Install();            // from then on sessions open hosted paths
  static void FollowConnections();  // who reads only what is here hears, too, that his host is gone

  Error Open(Permission permission) override;
  Error Close() override;
  // A call that any login may make, for a file that may be closed by now (10). The login that makes it may end meanwhile, and then
  // another one does.
  using Ask = std::function<Error(RCConnectionPtr const& host, std::uint32_t session, std::int32_t file)>;
  static Error AskByAnyLogin(DBContainerUses& uses, Ask const& ask);
  HostedHolds& GetHolds() noexcept { return mHolds; }
  HostedHolds const& GetHolds() const noexcept { return mHolds; }

  static std::unique_ptr<DBHostMoment> BeginMoment(DBFileUser const& fileUser,
                                                   std::vector<DBHostMoment::Table> tables, bool keeps);

  // What an answer of the host relies on is here when this returns; see HostEdits.h.
  static void FollowEdits(RCConnection& host, std::int32_t file, std::uint32_t edits);
  // Hundredths of a second for other threads to follow what they have heard; tests give them less.
  static inline std::atomic<int> sPatience{500};
  // A call to the host only for what comes along with its answer.
  static bool HearNews(RCConnectionPtr const& host, std::uint32_t session, std::int32_t file,
                       std::uint32_t* last = nullptr,  // the number of all that he has told so far
                       bool* isPaused = nullptr);      // his file: whoever changes it waits
  // What a host says without being asked.
  static void Follow(RCConnection& connection, std::int32_t code, unsigned char const* bytes,
                     std::uint16_t length);

private:
  // As the floors below know it.
  RCConnection* GetConnection() const noexcept override { return mConnection.get(); }
  std::int32_t GetFileId() const noexcept override { return mRemoteSerial; }
  bool StoresFilesTogether() const noexcept override { return mStoresFilesTogether; }
  DBHostIdentity GetIdentity() const override;
  DBError Login(DBFileUser& fileUser, DBAuthenticationInfo& credentials, unistring const* newPassword,
                HBAbstractKey& account) override;
  DBError CheckLogin(DBFileUser& fileUser, DBAuthenticationInfo const& credentials,
                     HBAbstractKey& account) override;
  void Logout(DBFileUser const& fileUser) override;
  DBError Reconnect(DBSession& session, unistring const& standby) override;
  void NoteChanged(HBSerialKey<5> const& table, HBSerialKey<9> const& row) override;
  DBError ReserveRows(DBFileUser const& fileUser, std::uint32_t transaction, HBSerialKey<5> const& table,
                      std::uint32_t count, HBSerialKey<9>& first) override;
  DBError Commit(DBFileUser const& fileUser, std::uint32_t transaction, HBPosition const& records,
                 HBPosition const& held, bool checksAll) override;
  struct Part;
  std::vector<Part> FindParts(DBFileUser const& fileUser, HBPosition const& records, HBPosition const& held);
  DBError Run(DBFileUser const& fileUser, HBPosition& program) override;
  DBError NextSerialValue(DBFileUser const& fileUser, HBSerialKey<5> const& table,
                          HBSerialKey<5> const& field, unistring& value, std::int32_t step,
                          std::uint32_t flags) override;
  DBError BuildIndex(DBFileUser const& fileUser, HBSerialKey<5> const& table, HBSerialKey<5> const& field,
                     std::uint32_t options) override;
  DBError Upload(DBFileUser const& fileUser, HBAbstractKey const& key) override;
  void BeginEdit() override;
  void NoteEdited(DBFileUser const& fileUser, HBAbstractKey const& path) override;
  Error EndEdit(Error const& error) override;
  bool TakeNews() override;
  DBError FollowBeforeEdit(HBAbstractKey const& catalog) override;

  // As its copy knows it.
  Error Download(HBAbstractKey const& place, HBPosition const& to, HBPosition::NodeState& state,
                 bool evenIfLocked) override;
  Error DownloadRows(HBAbstractKey const& records, std::vector<std::uint64_t> const& rows, HBLooseNodes& come,
                     std::uint32_t& edits) override;
  Error CompareCounts(HBPosition const& counts, HBPosition& different) override;
  std::uint32_t CountEdits() override;
  void Lost(Error const& error) override;

  // A session that has logged in: the one that has opened the file may not be so far.
  std::uint32_t GetReader();
  KeptRecords::Place GetPlaceToKeep(DBAuthenticationInfo const& credentials, HBAbstractKey const& account);
  DBError FindHost(DBSession& session, UniversalPath& path, bool wasEncrypted,
                   RCConnectionPtr& connection) const;
  DBError OpenThere(RCConnectionPtr const& connection);
  void UsePath(UniversalPath const& path);
  DBError FindSameFile(bool isElsewhere, FileOpenings::Names& openings, HostedCopy::FindLast& findLast);
  DBError Note(DBError const& error);
  std::uint32_t AskForNews();  // the number of the last, or 0
  using FileUsers = std::vector<std::shared_ptr<DBFileUser>>;
  void DropEndedLogins(std::uint32_t newest);
  bool IsOutdated();
  DBError CompareIfOutdated();
  DBError LoginAll(DBSession const& caller, FileUsers& users);  // who have it open
  DBError LoginAgain(DBFileUser& fileUser);
  DBError LoginLater(DBSession const& session);
  void EndFormerLogin(std::uint32_t session);
  bool IsOpenAnew(std::uint32_t session);
  // A session that has logged in, for a call that is made for all of them: it doesn't log out meanwhile. What comes along with the
  // answer is followed after that, since it may have to wait for somebody who edits, and he for the end of a login.
  class Reader {
  public:
    explicit Reader(DBHostedFile& file);
    ~Reader();
    Reader(Reader const&) = delete;
    Reader& operator=(Reader const&) = delete;
    std::uint32_t GetSession() const noexcept { return mSession; }
    bool IsLoggedIn() const noexcept { return mIsLoggedIn; }  // false: nobody is so far

  private:
    DBHostedFile& mFile;
    std::uint32_t mSession;
    bool mIsLoggedIn;
  };
  DBError SendEdit(std::set<HBKey<30>> const& edited);
  using Tell = std::function<void(DBHostedFile&, std::uint64_t told)>;  // see HostedCopy::NoteTold
  static void TellCopies(RCConnection const& host, std::int32_t number, bool isAwaited, Tell const& tell);
  void FollowMessage(DBMesg const& message, std::uint64_t told);
  void FollowSchema(std::optional<std::uint32_t> edits = std::nullopt);
  void TellOfEdits();
  void FollowOwn(HBPosition const& held, std::uint64_t told);

  UniversalPath mHostedPath;
  unistring const mKeyword;
  DBSession* mOpener;                           // while it is opened,
  QNCertVerifyCallBackInfo* mCertificateCheck;  // as this
  HostedCopy mCopy;
  WorkerPool mFollower{u"HostNews", 1};  // for whom nobody waits
  HostedHolds mHolds;
  HostedNeeds mNeeds;
  RCConnectionPtr mConnection;
  std::int32_t mRemoteSerial = 0;
  std::shared_ptr<KeptRecords>
      mKept;  // one for all copies that this process has of the file, by several names of its host
  std::uint32_t mRandomSeed = 0;
  std::uint64_t mIncarnation = 0;
  FileOpenings::Names mOpenings;          // that the file had seen when the copy was compared with it
  std::optional<unistring> mSharedID;     // of the encryption that the file has at its host
  bool mTakesRecordsWithCommits = false;  // the host
  bool mTellsOfRights = false;            // the same
  bool mStoresFilesTogether = false;      // the same
  bool mHasBegunAnew = false;             // since the file was opened here
  int mFollowers = 0;                     // threads that tell it news; under the mutex of all hosted files
  std::mutex mMutex;                      // of what follows
  std::set<std::uint32_t> mLogins;        // sessions of this process
  bool mIsOutdated =
      false;  // since all have left, whom the host told of news: until somebody has compared it
  std::multiset<std::uint32_t> mReading;
  std::set<std::uint32_t> mLeaving;  // those that log out once they have read
  std::condition_variable mHasRead;
  // Of the thread that edits.
  int mEdits = 0;  // one within the other
  std::set<HBKey<30>> mEdited;
  DBFileUser const* mEditor = nullptr;
};

}  // namespace Velmar
