#pragma once

#include <memory>
#include <set>
#include <vector>

#include "DBFileUser.h"
#include "vaultine/containers/StoredContainer.h"

namespace Velmar {

// Deletes the entries that no record has and nobody holds, and with them their files outside.
class ContainerSweep {
public:
  explicit ContainerSweep(DBFileUser const& fileUser);
  ~ContainerSweep();
  ContainerSweep(ContainerSweep const&) = delete;
  ContainerSweep& operator=(ContainerSweep const&) = delete;

  // What has files outside takes a flush, and can be left to somebody who has time. Answers whether there is any. Nothing goes that was
  // released less than so many seconds ago.
  bool Run(bool leavesOutside, std::uint32_t age = 0);

private:
  using Entry = DBContainerUses::Entry;
  struct Going {
    Entry entry;
    std::shared_ptr<StoredContainer> stored;
    std::vector<StoredContainer::File> files;
    bool mayGo = false;
  };

  std::vector<Entry> Take(std::uint32_t age);
  bool Claim(Entry const& entry);
  bool TakeRoomToDelete(Entry const& entry, std::shared_ptr<void>& room) const;
  void Delete(Entry const& entry);
  void Spare(Entry const& entry, bool isForNext);
  bool HasFolder(StoredContainer const& stored) const;
  bool DeleteOutside(Going const& going, StoredContainer::File const& place);
  bool DeleteFromCistern(Going const& going, StoredContainer::File const& place, UniversalPath const& path);

  DBFileUser const& mFileUser;
  DBFile& mFile;
  std::shared_ptr<DBContainerUses> const mUses;
  std::set<Entry> mClaimed;  // whoever wants one of them waits until it is spared
};

}  // namespace Velmar
