#pragma once

#include <utility>

#include "HBKey.h"
#include "support/ThreadScope.h"
#include "vaultine/catalog/Patience.h"

namespace Velmar {

// While a commit of this thread keeps the indexes of a table from those who build them. It may have to wait for others then, and
// the application hears of that. When it looks for records there, who builds an index for them would wait for this thread.
class KeepsIndexes : public ThreadScope<KeepsIndexes> {};

// The reverse: while this thread builds an index of a table. Whoever hears how far that is can't commit changes of the table there while
// that keeps commits off, since his would wait for this thread.
class BuildsIndex {
public:
  BuildsIndex(DBFile const* file, HBSerialKey<5> const& table) noexcept
      : mKeepsCopiesOff(file), mFile(file), mTable(table), mOuter(std::exchange(sInnermost, this)) {}
  ~BuildsIndex() { sInnermost = mOuter; }
  BuildsIndex(BuildsIndex const&) = delete;
  BuildsIndex& operator=(BuildsIndex const&) = delete;
  static bool IsHere(DBFile const* file, HBSerialKey<5> const& table) noexcept {
    return Find(sInnermost, file, table) != nullptr;
  }
  // Within another one, perhaps of another session, it would wait for itself.
  std::uint32_t GetPatience() const noexcept { return Find(mOuter, mFile, mTable) ? 0 : kNoTimeLimit; }

private:
  static BuildsIndex const* Find(BuildsIndex const* one, DBFile const* file,
                                 HBSerialKey<5> const& table) noexcept {
    while (one && !(one->mFile == file && one->mTable == table)) one = one->mOuter;
    return one;
  }

  static inline thread_local BuildsIndex const* sInnermost = nullptr;
  KeepsCopiesOff const mKeepsCopiesOff;
  DBFile const* const mFile;
  HBSerialKey<5> const mTable;
  BuildsIndex const* const mOuter;
};

}  // namespace Velmar
