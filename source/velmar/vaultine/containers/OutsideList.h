#pragma once

#include <cstdint>
#include <functional>
#include <mutex>
#include <string>
#include <vector>

#include "HBKey.h"
#include "support/Error.h"
#include "vaultine/values/DBContainerUses.h"

namespace Velmar {

class DBFile;

// What was written outside since the database was last flushed: a file beside it, with a line for each. The database
// comes to the disk later than those files, so after a kill some may belong to entries that are not there.
class OutsideList final : public DBContainerUses::Companion {
public:
  explicit OutsideList(DBFile& file);

  // From here on until it goes, its owner may name new files. Nobody is kept waiting but by a list that became long.
  class Use {
  public:
    explicit Use(OutsideList& list);
    ~Use();
    Use(Use const&) = delete;
    Use& operator=(Use const&) = delete;

    // Before the file gets that name. False: it could not be noted, and must have none.
    bool Add(HBSerialKey<5> const& table, HBSerialKey<5> const& entry, std::uint64_t identity,
             std::string const& path);

  private:
    OutsideList& mList;
  };

  // After a kill, before anything new is written: deletes the files whose entry never came to the disk.
  using HasEntry = std::function<bool(HBSerialKey<5> const& table, HBSerialKey<5> const& entry)>;
  void Settle(HasEntry const& hasEntry);
  void OnClosed() override;

private:
  DBFile& mFile;
  std::string const mPath;
  std::mutex mMutex;
  int mUsers = 0;
  int mLines = 0;
};

}  // namespace Velmar
