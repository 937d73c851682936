#pragma once

#include <cstdint>
#include <vector>

#include "support/Error.h"

namespace Velmar {

class HBAbstractKey;
class HBFile;
class HBPosition;
class HFrame;
class HPage;
struct HRecoverStats;
struct HVerifyStats;

// What the file layer asks of the tree that stands on it: a file owns its root position and rebuilds,
// verifies and compacts its tree, yet knows nothing of nodes. The tree installs its one instance while the
// library loads.
class HBTree {
public:
  static HBTree& Get() noexcept { return *sInstance; }
  static void Install(HBTree& tree) noexcept { sInstance = &tree; }

  virtual HBPosition* NewPosition() = 0;
  virtual HBPosition* NewTempPosition() = 0;  // below the engine's temporary file
  virtual void DeletePosition(HBPosition* position) noexcept = 0;

  virtual void AnchorToRoot(HBPosition& position, HBFile const* file) = 0;
  virtual bool IsAnchored(HBPosition const& position) const noexcept = 0;
  virtual void Disassociate(HBPosition& position) = 0;
  virtual bool DeleteNode(HBFile& file, HBAbstractKey const& key) = 0;

  // Called by the storage lock; see there.
  virtual void SplitOutgrownPages(HBFile& file, std::vector<std::uint32_t> const& pages) = 0;
  // Splits pages until each has so many bytes free.
  virtual Error MakeRoomInPages(HBFile& file, std::int32_t bytes) = 0;
  virtual void CreateInitialPages(HBFile& file) = 0;
  virtual Error VerifyFilePages(HBFile& file, HVerifyStats* stats) = 0;
  virtual Error RecoverFile(HBFile& source, HBFile& destination, HBFile& temporary, HRecoverStats& stats) = 0;
  virtual bool MendPage(HPage& page) = 0;  // one that can't be read; false when it is lost
  virtual bool VerifySlots(HFrame& frame) = 0;
  // Who has the file meanwhile lets nobody be asked whether to go on: the application could wait for a thread that wants it, too.
  virtual Error RemoveFreeBlocks(HBPosition& root, bool hasFile) = 0;
  virtual Error MergeBlocks(HBPosition& root, std::uint32_t& pagesFreed) = 0;
  virtual Error Cluster(HBPosition& root) = 0;

  virtual bool ReadTraceConfiguration() = 0;  // whether operations are to be traced

protected:
  ~HBTree() = default;

private:
  static inline HBTree* sInstance = nullptr;
};

}  // namespace Velmar
