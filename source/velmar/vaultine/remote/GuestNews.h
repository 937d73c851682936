#pragma once

#include <atomic>
#include <functional>
#include <map>
#include <memory>
#include <mutex>
#include <set>
#include <span>
#include <vector>

#include "HBKey.h"
#include "vaultine/schema/DBRecordNotifications.h"

namespace Velmar {

class DBFile;

// What a guest is to be told of a file: that records of tables from which he has something have changed, or definitions and
// rights. Any thread may call it.
class GuestNews {
public:
  static constexpr std::uint32_t kNobody = 0x80000000;  // as session: a guest hears of his own changes, too
  explicit GuestNews(DBFile& file);

  // From before he reads something at this place.
  void Follow(HBAbstractKey const& place);
  // The records of a table that he has got lately: their pictures are what he asks for next.
  void NoteRead(HBSerialKey<5> const& table, std::span<HBKey<30> const> rows);
  std::vector<std::uint64_t> GetRead(HBSerialKey<5> const& table, std::uint64_t& seen);  // since then
  // Something of what he has read had to stay: because of the rights of his logins or, of a table's records, of who they are. When
  // another one of his process may see more, or a formula of another file reads it, he reads that anew.
  void NoteKeptBack() noexcept { mHasLess = true; }
  void NoteHiddenRecords(HBSerialKey<5> const& table);
  void NoteOtherUser(bool hasOtherRights) noexcept;
  // What has happened since the last time, as codes and keys of notifications.
  using Tell = std::function<void(std::uint32_t code, HBAbstractKey const& key)>;
  void Take(Tell const& tell);
  bool HasAny();
  // Whether there are definitions of which he has not been told.
  bool HasDefinitions();

private:
  struct Read {
    std::uint64_t forgotten = 0;
    std::vector<std::uint64_t> rows;
  };
  bool HasMoreToRead() const;
  static void TakeTable(DBTableChanges::Reader& changes, HBSerialKey<5> const& table, Tell const& tell);

  DBFile& mFile;
  std::atomic<bool> mHasLess{false};
  std::atomic<bool> mAreRightsOther{false};
  std::atomic<bool> mIsUserOther{false};
  std::atomic<std::uint32_t> mSeenEdits;  // of all files
  std::mutex mMutex;
  std::uint32_t mSeenSchema;
  std::uint32_t mSeenRights;
  std::map<HBSerialKey<5>, std::unique_ptr<DBTableChanges::Reader>> mTables;
  std::map<HBSerialKey<5>, Read> mRead;
  std::set<HBSerialKey<5>> mHiding;  // tables
};

}  // namespace Velmar
