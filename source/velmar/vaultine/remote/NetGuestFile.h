#pragma once

#include <array>
#include <atomic>
#include <compare>
#include <deque>
#include <functional>
#include <mutex>
#include <optional>
#include <thread>
#include <vector>

#include "DBFileUser.h"
#include "support/RefCounted.h"
#include "vaultine/frame/DBMesgAddr.h"
#include "vaultine/locks/DBLock.h"
#include "vaultine/remote/CommitNumbers.h"
#include "vaultine/remote/GivenRows.h"
#include "vaultine/remote/GuestContainers.h"
#include "vaultine/remote/GuestMoments.h"
#include "vaultine/remote/GuestNews.h"
#include "vaultine/remote/GuestRights.h"
#include "vaultine/sessions/DBFileView.h"
#include "vaultine/sessions/Opening.h"

namespace Velmar {

// A session of a guest, by the number that he gave it, and a file of this machine.
struct NetGuestId {
  RCConnection* connection = nullptr;
  std::uint32_t session = 0;
  std::int32_t file = 0;
  friend auto operator<=>(NetGuestId const&, NetGuestId const&) = default;
};

// What a guest's process tells of itself when it logs in: formulas that run here for him answer with it.
struct GuestEnvironment {
  // In the order in which the values travel.
  enum Value {
    kSystemDrive,
    kPreferencesPath,
    kDocumentsPath,
    kDesktopPath,
    kApplicationPath,
    kSystemVersion,
    kPrinterName,
    kApplicationLanguage,
    kFilePath,
    kValues
  };
  struct Kind {
    std::uint16_t selector;  // of the function Get
    std::uint16_t mostBytes;
  };
  static constexpr std::array<Kind, kValues> kKinds{{{1081, 256},
                                                     {1077, 256},
                                                     {1073, 256},
                                                     {1072, 256},
                                                     {1074, 256},
                                                     {1028, 100},
                                                     {1018, 100},
                                                     {1059, 100},
                                                     {1040, 200}}};
  std::array<unistring, kValues> values;
};

// A guest's login to a shared file, and the session in which the host works for him: his rights are those of its file user, and
// so are his locks and transactions. It ends when he logs out, or is gone. Calls that have found it may hold it longer.
class NetGuestFile final : public RefCountedObj {
public:
  NetGuestFile(NetGuestId const& id, unistring const& sessionName, GuestEnvironment environment);
  ~NetGuestFile() override;

  // Opens the file for him. With a new password that of his account is changed, too.
  DBError Login(DBFileUser const& file, DBAuthenticationInfo const& credentials,
                unistring const* newPassword);
  // As another user, who has all that is open. The former login holds until that has succeeded.
  DBError Relogin(DBAuthenticationInfo const& credentials, unistring const* newPassword);
  void Activate() noexcept { mIsActive = true; }  // the index has it
  // When it returns, nothing of his is under way any more, and others can have what he had locked.
  void Detach();
  // Of a file to which his own refers, unless something of his is under way. What needs it opens it again.
  void LetGo(DBFile const& referred);
  // Hands on a message about the whole file; see DBNotifications.
  void Tell(std::uint32_t code, unistring const& text1, unistring const& text2, std::int32_t value) const;

  NetGuestId const& GetId() const noexcept { return mId; }
  std::uint64_t GetNumber() const noexcept { return mNumber; }  // no other login of this process has it
  RCConnection& GetConnection() const noexcept { return *mId.connection; }
  bool IsActive() const noexcept { return mIsActive; }
  bool IsLeaving() const noexcept { return mIsLeaving; }  // as soon as what is under way has ended
  unistring const& GetUserName() const noexcept { return mName; }
  DBSession& GetSession() const noexcept;
  DBFileUser& GetFileUser() const noexcept { return *mFileUser; }
  // By his account. A script that the host runs for him may do more than he, and shows him no more.
  bool MayDoAll() const { return mFileUser->HasGlobalAccess() && !HasOtherRights(); }
  // While such a script has been given full access, or another login.
  bool HasOtherRights() const {
    return mFileUser->IsGivenFullAccess() || !mFileUser->HasAccount(GetAccountKey());
  }
  HBKey<15> GetAccountKey() const {
    std::lock_guard const lock(mOwnLoginMutex);
    return mOwnLogin.account;
  }
  // With the rights of his own login. Null: there is no room for a temporary file.
  DBFileUser* LookAsHimself(std::optional<DBFileView>& view) const;
  // Of the records that he has made himself; see DBAccess::WasCreatedHere.
  HBPosition GetNotes() const;
  // Ends what a script was given here: full access, or another login. For who has his turn.
  void ReturnToOwnLogin();
  GuestNews& GetNews() const noexcept { return *mNews; }
  // The logins of a process share one copy of the file, which follows what any of them has read.
  void ShareNews(NetGuestFile const& other) noexcept { mNews = other.mNews; }
  HiddenData& GetHiddenData() noexcept { return mHiddenData; }
  GuestContainers& GetContainers() noexcept { return mContainers; }
  GivenRows& GetGivenRows() noexcept { return mGivenRows; }
  CommitNumbers& GetCommitNumbers() noexcept { return mCommitNumbers; }
  GuestMoments& GetMoments() noexcept { return mMoments; }
  GuestEnvironment const& GetEnvironment() const noexcept { return mEnvironment; }

  // A session does one thing at a time. Whoever changes something for the guest, or runs something of his, waits for his turn;
  // reading the file's own nodes and asking for locks take none. False: he is gone, and nothing begins any more.
  class Turn {
  public:
    explicit Turn(NetGuestFile& guest) : Turn(guest, std::unique_lock(guest.mTurn)) {}
    Turn(NetGuestFile& guest, std::unique_lock<std::mutex> lock);  // whose time has come
    ~Turn();
    explicit operator bool() const noexcept { return mHasBegun; }

  private:
    friend NetGuestFile;
    // Of this thread. A commit to several files has one for each of them.
    static inline constinit thread_local Turn* sInner = nullptr;
    NetGuestFile& mGuest;
    std::unique_lock<std::mutex> const mLock;
    bool const mHasBegun;
    Turn* mOuter;
  };
  // Formulas of one login's file that ask for another one's find it as the guest has it there; for who has the turns of both.
  using SharedReferences = DBSession::Opening::SharedReferences;
  // What he has locked for a transaction stays his until its commit has ended: others could change the same records amid it.
  class Commit {
  public:
    Commit(NetGuestFile& guest, std::uint32_t transaction);
    ~Commit();
    Commit(Commit const&) = delete;
    Commit& operator=(Commit const&) = delete;

  private:
    NetGuestFile& mGuest;
  };
  void GiveBack(std::uint32_t transaction, std::function<void()> const& release);  // not amid its commit
  // For the rest of his turn: what follows from an edit is stored for everybody, and a script has global values of its own, which begin as
  // those of the file. An earlier one has perhaps entered others here.
  void ReadGlobalsOfFile();
  // What he may see decides about what the others of his process get, too. They wait for a moment, and then it is found out beside his
  // work: a script of his may take hours, or wait for one of them, or see more than he.
  class Sight {
  public:
    // Of a table's records, those that he has made himself among them.
    explicit Sight(NetGuestFile& guest, HBSerialKey<5> const& table = KUnknown);
    explicit operator bool() const noexcept { return mTurn ? bool{*mTurn} : mGuest.IsActive(); }
    DBFileUser& GetFileUser() const noexcept {
      return mTurn ? mGuest.GetFileUser() : *mBeside->GetFileUser();
    }

  private:
    NetGuestFile& mGuest;
    std::optional<Turn> mTurn;
    std::optional<DBFileView> mBeside;
  };

  // Locks for which others wait, as commits do while he reads records as one. When he has had some for too long without a break all of them
  // end, wherever they are: who copies the file waits for any. Until the next look he gets none, and others have their turn.
  bool MayHaveShortLock();
  void NoteShortLock(DBLockType type, DBLockUser const& user, DBLockPathPtr const& path);
  // Is called once a second. A commit waits for them, but for no more than ten.
  void EndShortLocks(std::uint32_t milliseconds = 7'000);
  // From the first part of a commit in several files until that of this one is stored.
  DBError LockOutCopies(std::uint32_t timeout);
  void AllowCopies() { EndShortLocksFor(0); }
  // A lock that he didn't get, perhaps since others read there, and for which he asks again and again: he comes before those who want to
  // read next. Null: he has it.
  void NoteAwaited(DBLockPathPtr const& path);
  bool Awaits(DBLockPathObj const& path) const;
  static inline std::atomic<std::uint32_t> sMostBetweenAsks{1'000};  // milliseconds, over a slow line

  // The serial numbers that he has taken stay taken, also when this process is killed while he still fills in their records. One
  // who takes very many waits for the disk now and then: he commits them soon.
  DBError KeepSerialNumbers();

  bool IsAtWork();  // somebody has his turn at this moment
  // Of two logins to one file. Users who have the same set may see different records.
  static bool HaveSamePrivileges(NetGuestFile const& a, NetGuestFile const& b);
  static bool AreSameUser(NetGuestFile const& a, NetGuestFile const& b);
  // Whether he has logged in with the same name and password.
  bool IsLogin(DBAuthenticationInfo const& credentials) const;

  std::shared_ptr<HBPosition> records;  // that he has sent for his next commit
  std::atomic<bool> hasEnough{false};   // of the program that runs for him
  std::atomic<int> locksInVain{0};      // of records that his commits may not change

private:
  class Session;
  class FileUser;
  class Question;

  NetGuestId const mId;
  static inline std::atomic<std::uint64_t> sLastNumber{0};
  std::uint64_t const mNumber = ++sLastNumber;
  RCConnectionPtr const mConnection;
  unistring const mName;
  GuestEnvironment const mEnvironment;
  std::mutex mTurn;
  std::atomic<std::thread::id> mWorker{};  // reads global fields as the guest has them
  std::mutex mCommitMutex;
  std::optional<std::uint32_t> mCommitted;  // the transaction that is being committed
  std::atomic<bool> mIsActive{false};
  std::atomic<bool> mIsLeaving{false};
  std::atomic<Tick> mAskedSince{Tick()};  // never: nobody waits for an answer of his
  std::unique_ptr<Session> const mSession;
  std::shared_ptr<DBFileUser> mFileUser;  // goes before its session
  void NoteOwnLogin();
  mutable std::mutex mOwnLoginMutex;  // others may just look by it
  struct OwnLogin {
    HBKey<15> account;
    DBAuthenticationInfo credentials;
    unistringSecure password;
  };
  OwnLogin mOwnLogin;
  std::shared_ptr<GuestNews> mNews;
  HiddenData mHiddenData{*this};
  GuestContainers mContainers{*this};
  GivenRows mGivenRows;
  CommitNumbers mCommitNumbers;
  void EndShortLocksFor(std::uint32_t commit);
  struct ShortLock {
    bool IsHeld() const;  // most have been given back
    void End() const;
    DBLockType type;
    DBLockUser user;
    DBLockPathPtr path;
  };
  std::mutex mShortLocksMutex;
  std::deque<ShortLock> mShortLocks;
  Tick mShortLocksSince;
  bool mIsTurnOfOthers = false;
  mutable std::mutex mAwaitedMutex;
  DBLockPathPtr mAwaited;
  Tick mAskedLast;
  GuestMoments mMoments{mId.connection};
  std::atomic<Tick> mNumbersKept{Tick()};
  std::atomic<std::uint32_t> mNumbersAtOnce{0};
};

}  // namespace Velmar
