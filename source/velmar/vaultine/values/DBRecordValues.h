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
  static void Install(Maker maker) noexcept { sMaker = maker; }
  static std::unique_ptr<DBRecordFollower> Make(DBFileUser& fileUser, HBSerialKey<5> const& table,
                                                std::uint32_t transaction) {
    return sMaker ? sMaker(fileUser, table, transaction) : nullptr;
  }
  virtual ~DBRecordFollower() = default;

  // For all records, before anything is written: an error keeps the whole commit from being written, 504 for
  // a value that must be unique.
  virtual DBError Check(DBRecordChange const& change) = 0;
  // For all of them again, while the commit has the file for itself: what is written here reaches the disk
  // together with the records, or not at all. It can't be refused any more.
  virtual void Follow(DBRecordChange const& change) = 0;

private:
  static inline Maker sMaker = nullptr;
};

}  // namespace Velmar
