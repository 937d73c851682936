#pragma once

#include <memory>
#include <set>
#include <utility>
#include <vector>

#include "DBAuthenticationInfo.h"
#include "DBKeys.h"
#include "DBSession.h"
#include "HBKey.h"
#include "support/ForkLock.h"
#include "support/Locks.h"

namespace Velmar {

// An opening holds the session's mutex, and the list of files while it decides which file it is. It lets go
// of both as soon as the others may go on, and takes them again in the same order.
struct DBSession::Opening {
  explicit Opening(DBSession const& session) : session(session.mOpeningMutex), list(sDBFileListChangeMutex) {}
  MutexHolder<LongWaitMutex> session;
  MutexHolder<ReentrantMutex> list;
  static inline ForkLock const sListAtFork{sDBFileListChangeMutex};

  // The open file to which the first of the paths leads, see InternalFindFile. One that is just being closed is waited for without the
  // locks.
  DBFile* Find(std::vector<UniversalPath>& paths, DBFileUser const* parent);

  // That one login reaches.
  struct FileUsers : std::set<DBFileUser const*> {
    bool areOpened = false;  // by it. A script that takes another login in place goes on with its values.
  };

  // For a file user that its session has closed while somebody still had it: the login that a new one would get. Whoever has it keeps
  // the former one until then. Lets go of the session's mutex when it has succeeded.
  static DBError LoginAgain(DBFileUser& fileUser, DBFileUser const* parent,
                            DBAuthenticationInfo const& credentials, MutexHolder<LongWaitMutex>& session,
                            FileUsers* reached = nullptr);
  static constexpr int kLogsInAgain = 2;  // its AuthStatus meanwhile

  // As long as this thread makes it. The application hears of others' changes meanwhile, and may open and close the file there.
  class Making {
  public:
    explicit Making(DBFileUser const& fileUser) noexcept
        : mFileUser(&fileUser), mOuter(std::exchange(sInner, this)) {}
    ~Making() { sInner = mOuter; }
    Making(Making const&) = delete;
    Making& operator=(Making const&) = delete;
    static bool Is(DBFileUser const& fileUser) noexcept {
      Making const* one = sInner;
      while (one && one->mFileUser != &fileUser) one = one->mOuter;
      return one != nullptr;
    }

  private:
    static inline constinit thread_local Making const* sInner = nullptr;
    DBFileUser const* const mFileUser;
    Making const* const mOuter;
  };

  // Who uses a file that somebody else shares is announced to the application.
  static bool IsAnnounced(DBFileUser const& fileUser) {
    return fileUser.IsShared() && !fileUser.InitiatedSharing();
  }

  // After another login: what was the former user's is nothing to this one. Files may refer to each other: each is reached once.
  static void TakeOver(DBFileUser& fileUser, HBAbstractKey const& account, DBAuthenticationInfo const& former,
                       MutexHolder<LongWaitMutex>* session, FileUsers* reached = nullptr);
  // In the temporary file of a guest: the records that he had created before a script of his took another login, see DBAccess.
  static constexpr HBKey<2> const& kCreatedBefore = KDeferred;
  // A login that still stands, behind another one for which the file user was lent. Its password is not asked for again: it may have changed.
  static void GiveBack(DBFileUser& fileUser, HBAbstractKey const& account,
                       DBAuthenticationInfo const& credentials, unistring const& password);
  // By the login of the one where it began: a file on the way may have refused it.
  static void TakeOverReferences(DBFileUser& fileUser, unistring const& formerName, FileUsers& reached,
                                 DBFileUser const& first);
  // Whether the file user's login is of the same person as a former one with that name and account.
  static bool IsSamePerson(DBFileUser const& fileUser, unistring const& formerName,
                           HBAbstractKey const& formerAccount);

  // For who works for one person in several sessions. As long as it lasts, files of the one that refer to a file of the other have it as that
  // one has it: with the records that it changes, and with its login.
  class SharedReferences {
  public:
    SharedReferences() = default;
    ~SharedReferences();
    SharedReferences(SharedReferences const&) = delete;
    SharedReferences& operator=(SharedReferences const&) = delete;
    void Share(std::shared_ptr<DBFileUser> const& fileUser, DBSession const& with);
    bool AreAny() const noexcept { return !mShared.empty(); }

  private:
    struct Shared {
      std::shared_ptr<DBFileUser> in;
      std::shared_ptr<DBFileUser> own;
      std::shared_ptr<DBFileUser> other;
    };
    static bool Replace(DBFileUser& in, std::shared_ptr<DBFileUser> const& former,
                        std::shared_ptr<DBFileUser> const& now);
    std::vector<Shared> mShared;
  };
};

}  // namespace Velmar
