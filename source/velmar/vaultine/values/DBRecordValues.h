#pragma once

#include <memory>
#include <span>

#include "DBData.h"
#include "HBKey.h"

namespace Velmar {

// The stored values of one record, as its file has them or as a transaction has changed them. Validation,
// indexes, iterators and summaries read records through this, wherever the values lie. Their keys are those
// of the fields, longer by the repetition unless it is the first; see DBRecordCursor.cpp.
class DBRecordValues {
public:
  virtual ~DBRecordValues() = default;
  // 10: there is none.
  virtual DBError Get(DBData& value, HBAbstractKey const& key, DBDataType type,
                      unsigned parts = DBData::kAllParts) const = 0;
  virtual bool Has(HBAbstractKey const& key) const = 0;
  // The key of the next value behind the given one, or before it. KBegin and KModCount are the ends.
  virtual bool GetNext(HBKey<15>& key) const = 0;
  virtual bool GetPrev(HBKey<15>& key) const = 0;
};

// What a commit does to one record.
struct DBRecordChange {
  HBSerialKey<9> row;
  DBRecordValues const* before;  // null: it is new
  DBRecordValues const* after;   // null: it is deleted
  std::span<HBKey<15> const>
      changed;  // of a record that stays: the keys of the values that were written, in their order
};

// Keeps what belongs to the records of a table up to date with them, such as its indexes. Made for one table
// in one commit, which holds the lock on the table's indexes meanwhile.
class DBRecordFollower {
public:
  // Null when the table has nothing to be kept up to date.
  using Maker = std::unique_ptr<DBRecordFollower> (*)(DBFileUser& fileUser, HBSerialKey<5> const& table,
                                                      std::uint32_t transaction);
  // There is one of each kind, and what a table has of both is told of the same changes.
  enum Kind : unsigned { kIndexes = 0, kContainers = 1 };
  static void Install(Maker maker, Kind kind = kIndexes) noexcept { sMakers[kind] = maker; }
  static std::unique_ptr<DBRecordFollower> Make(DBFileUser& fileUser, HBSerialKey<5> const& table,
                                                std::uint32_t transaction);
  virtual ~DBRecordFollower() = default;

  // For all records, before anything is written: an error keeps the whole commit from being written, 504 for
  // a value that must be unique.
  virtual DBError Check(DBRecordChange const& change) = 0;
  // For all of them again, while the commit has the file for itself: what is written here reaches the disk
  // together with the records, or not at all. It can't be refused any more.
  virtual void Follow(DBRecordChange const& change) = 0;
  // Known when all were checked: whether it has to follow, and whether containers may be left without a record.
  virtual bool HasWork() const { return true; }
  virtual bool ReleasesContainers() const { return false; }
  // Then, too: how many bytes of the disk a flush may need for what is written here.
  virtual std::uint64_t GetRoom() { return 0; }

private:
  class Both;
  static inline Maker sMakers[2] = {};
};

class DBRecordFollower::Both : public DBRecordFollower {
public:
  Both(std::unique_ptr<DBRecordFollower> a, std::unique_ptr<DBRecordFollower> b) noexcept
      : mFollowers{std::move(a), std::move(b)} {}
  DBError Check(DBRecordChange const& change) override {
    DBError const error = mFollowers[0]->Check(change);
    return error != 0 ? error : mFollowers[1]->Check(change);
  }
  void Follow(DBRecordChange const& change) override {
    for (auto const& follower : mFollowers) follower->Follow(change);
  }
  bool HasWork() const override { return mFollowers[0]->HasWork() || mFollowers[1]->HasWork(); }
  bool ReleasesContainers() const override { return mFollowers[1]->ReleasesContainers(); }
  std::uint64_t GetRoom() override { return mFollowers[0]->GetRoom() + mFollowers[1]->GetRoom(); }

private:
  std::unique_ptr<DBRecordFollower> const mFollowers[2];
};

inline std::unique_ptr<DBRecordFollower> DBRecordFollower::Make(DBFileUser& fileUser,
                                                                HBSerialKey<5> const& table,
                                                                std::uint32_t transaction) {
  std::unique_ptr<DBRecordFollower> made[2];
  for (int i = 0; i < 2; ++i) {
    if (sMakers[i]) made[i] = sMakers[i](fileUser, table, transaction);
  }
  if (made[0] && made[1]) return std::make_unique<Both>(std::move(made[0]), std::move(made[1]));
  return made[0] ? std::move(made[0]) : std::move(made[1]);
}

}  // namespace Velmar
