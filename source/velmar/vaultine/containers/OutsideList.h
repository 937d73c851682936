#pragma once

#include <atomic>
#include <cstdint>
#include <functional>
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <set>
#include <string>
#include <utility>
#include <vector>

#include "HBKey.h"
#include "support/Path.h"
#include "vaultine/containers/ExternalFile.h"
#include "vaultine/values/DBContainerUses.h"

namespace Velmar {

class DBFile;

// What was written outside since the database was last flushed: a file beside it, with a line for each. The database
// comes to the disk later than those files, so after a kill some may belong to entries that are not there.
//
// A number that lies in the database tells whether the list is its own. A backup that somebody puts in its place has
// another one, and then the files may be needed by the database that he has put aside. A copy of the whole folder has the same, but its
// files are the original's.
class OutsideList final : public DBContainerUses::Companion {
public:
  explicit OutsideList(DBFile& file);

  // From here on until it goes, its owner may name new files.
  class Use {
  public:
    explicit Use(OutsideList& list);
    ~Use();
    Use(Use const&) = delete;
    Use& operator=(Use const&) = delete;

    // Before the file gets that name. False: it could not be noted, and must have none. Where nobody may put a list beside the database
    // nothing is noted. `repairs`: the entry has another file until then.
    bool Add(HBSerialKey<5> const& table, HBSerialKey<5> const& entry, std::uint64_t identity,
             std::string const& path, bool repairs);

  private:
    friend class OutsideList;
    OutsideList& mList;
    std::vector<std::string> mLines;
  };

  // After a kill, before anything new is written: deletes the files whose entry never came to the disk. With a name the entry must
  // also know a file that is called so.
  using HasEntry =
      std::function<bool(HBSerialKey<5> const& table, HBSerialKey<5> const& entry, std::string const& name)>;
  void Settle(HasEntry const& hasEntry);

  // An entry that goes takes the file of that name along, whichever entry has written it, if it has the same content. A kill can part
  // the two, so the name is nobody else's until the entry has gone, too.
  void KeepName(DBContainerUses::Entry const& entry, std::string const& path);
  void ReleaseName(std::string const& path);
  bool SetName(ExternalFile& file, DBContainerUses::Entry const& entry,
               std::string const& path);  // false when it isn't free

  // A copy of the database names files that belong to the original: so each entry tells whose they are.
  std::uint64_t GetOwner() const noexcept { return mOwner; }
  // Also as earlier builds named him, by the link that leads to the database.
  bool IsOwner(std::uint64_t owner) const;
  static std::uint64_t GetIdentity(File const& database);
  // Before a file takes the place of another one, and is the same database.
  static void HandOver(UniversalPath const& former, UniversalPath const& made);

  // Files that have their names, and come to the disk with the next flush of the database. As long as some of them don't, it is tried
  // with each flush, and whoever brings another one waits and hears of it.
  Error SyncLater(std::unique_ptr<ExternalFile> file);
  void BeforeFlush() override;
  // What has to wait until the disk has all that the database says now: for a flush that begins the list anew, or the closing.
  void DoWhenFlushed(std::function<void()> work);
  void OnClosed() override;

private:
  void FindOwner(std::vector<std::pair<std::uint64_t, std::uint64_t>> const& replaced);
  void Begin(std::uint32_t copies);
  bool Append(std::string const& lines);
  void Store(std::string const& lines);
  void EndWaiting();
  std::string GetOpenLines(std::uint64_t number) const;
  std::string MakeMark(std::uint64_t number) const;

  DBFile& mFile;
  std::string mPath;
  std::mutex mMutex;
  std::set<Use*> mUses;
  std::vector<std::uint64_t> mNumbers;  // that the disk may have, the newest last; none before the first line
  std::optional<std::uint32_t> mCopies;  // of the database, when it got the newest
  std::size_t mCount = 0;
  std::string mForeign;    // lines of other databases
  bool mIsUnread = false;  // though it is there: it only grows until the next opening
  std::uint64_t mOwner = 0;
  std::vector<std::function<void()>> mWaiting;
  std::mutex mKeptMutex;
  std::map<std::string, DBContainerUses::Entry> mKept;  // by path
  std::mutex mSyncing;  // a flush waits for those that somebody else has taken
  std::mutex mNewFilesMutex;
  std::vector<std::unique_ptr<ExternalFile>> mNewFiles;
  std::vector<std::unique_ptr<ExternalFile>> mFailedFiles;
  std::atomic<bool> mHasFailed{false};
};

}  // namespace Velmar
