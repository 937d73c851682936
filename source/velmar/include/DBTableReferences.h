#pragma once

#include <algorithm>
#include <cstdint>
#include <vector>

#include "HBKey.h"
#include "support/Locks.h"

namespace Velmar {

// Who has to do with a table: an occurrence of it, by whom it is needed, and whatever he wants to have beside it. Any thread may use
// the list; who grabs it gives it back with ReleaseList.
class VELMAR_EXPORT DBTableReferences {
public:
  struct Reference {
    HBSerialKey<5> table;
    void* owner = nullptr;
    std::uint32_t value = 0;
  };
  using List = std::vector<Reference>;

  // Once for each table and owner: the first value stays.
  void Add(HBSerialKey<5> const& table, void* owner, std::uint32_t value) {
    SharingLockHolder const lock(mLock, SharingLockHolder::kExclusive);
    if (Find(table, owner) == mList.end()) mList.push_back({table, owner, value});
  }
  void Remove(HBSerialKey<5> const& table, void* owner) {
    SharingLockHolder const lock(mLock, SharingLockHolder::kExclusive);
    if (auto const found = Find(table, owner); found != mList.end()) mList.erase(found);
  }
  void RemoveAll(void* owner) {
    SharingLockHolder const lock(mLock, SharingLockHolder::kExclusive);
    std::erase_if(mList, [&](Reference const& reference) { return reference.owner == owner; });
  }

  List const& GrabListVectorForRead() const noexcept {
    mLock.ReaderGrab();
    return mList;
  }
  List::iterator GrabListForRead() noexcept {
    mLock.ReaderGrab();
    return mList.begin();
  }
  List::iterator GrabListForWrite() noexcept {
    mLock.WriterGrab();
    mIsWriting = true;
    return mList.begin();
  }
  List::iterator EndOfList() noexcept { return mList.end(); }
  void ReleaseList() const noexcept {
    if (!mIsWriting) return mLock.ReaderRelease();
    mIsWriting = false;
    mLock.WriterRelease();
  }

private:
  List::iterator Find(HBSerialKey<5> const& table, void* owner) {
    return std::find_if(mList.begin(), mList.end(), [&](Reference const& reference) {
      return reference.owner == owner && reference.table == table;
    });
  }

  mutable SharingLock mLock;
  mutable bool mIsWriting = false;
  List mList;
};

}  // namespace Velmar
