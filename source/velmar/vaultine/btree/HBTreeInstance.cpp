/*
 * Connects the storage layer's HBTree interface with the code that works on positions and pages.
 * The one instance installs itself while static objects are constructed, and calls made through
 * the interface are then passed on to positions, HPosChange and the functions for verifying,
 * mending and recovery. It keeps no state of its own; files and positions come from the caller.
 */
#include "DBTaskKind.h"
#include "HBFile.h"
#include "HBPosition.h"
#include "support/Task.h"
#include "vaultine/btree/HBOpTracer.h"
#include "vaultine/btree/HBRecover.h"
#include "vaultine/btree/HBVerify.h"
#include "vaultine/btree/HPageMend.h"
#include "vaultine/btree/HPageVerify.h"
#include "vaultine/btree/HPosChange.h"
#include "vaultine/storage/HBTree.h"

namespace Velmar {

namespace {

// What files ask of their trees.
class Tree final : public HBTree {
public:
  Tree() noexcept { Install(*this); }

  // The caller owns what this and NewTempPosition return, and gives it back through
  // DeletePosition.
  HBPosition* NewPosition() override { return new HBPosition; }
  HBPosition* NewTempPosition() override { return new HBTempPosition; }
  void DeletePosition(HBPosition* position) noexcept override { delete position; }

  void AnchorToRoot(HBPosition& position, HBFile const* file) override { position.SetAnchorToRoot(file); }
  bool IsAnchored(HBPosition const& position) const noexcept override { return position.IsAssociated(); }
  void Disassociate(HBPosition& position) override { position.Disassociate(); }
  bool DeleteNode(HBFile& file, HBAbstractKey const& key) override {
    HBPosition root;
    root.SetAnchorToRoot(&file);
    return root.Delete(key);
  }

  void SplitOutgrownPages(HBFile& file, std::vector<std::uint32_t> const& pages) override {
    HPosChange::SplitOutgrownPages(file, pages);
  }
  Error MakeRoomInPages(HBFile& file, std::int32_t bytes) override {
    return HPosChange::MakeRoomInPages(file, bytes);
  }
  void CreateInitialPages(HBFile& file) override { HPosChange::CreateInitialPages(file); }
  Error VerifyFilePages(HBFile& file, HVerifyStats* stats) override {
    // Without the qualifier the name would find this method itself. With stats the walk goes on
    // behind a bad page and counts it; with null the first one ends it.
    return Velmar::VerifyFilePages(file, stats);
  }
  Error RecoverFile(HBFile& source, HBFile& destination, HBFile& temporary, HRecoverStats& stats) override {
    return RecoverFilePages(source, destination, temporary, stats);
  }
  // False means not for recovery: a second begin marker among the records then makes it give up,
  // and only a doubled end on the path from the page's first node can be dropped.
  bool MendPage(HPage& page) override { return Velmar::MendPage(page, false); }
  bool VerifySlots(HFrame& frame) override {
    std::string message;
    return Velmar::VerifySlots(frame.GetPage(), message);
  }
  Error RemoveFreeBlocks(HBPosition& root, bool hasFile) override {
    if (!root.IsAssociated()) return 3;
    HBFile& file = *root.GetFilePtr();
    if (file.IsFreeListClear()) return 0;
    // No task is passed here, so this way offers no progress and no cancelling.
    if (hasFile) return HPosChange::RemoveFreePages(file, nullptr);
    // After a large deletion this takes long. Whoever stops it has a file that is verified when it is opened again.
    Task task(kFreeingPages, Task::kCancellable, 0, file.CountPages());
    task.Begin(file.GetPath().GetUserEntryFormat());
    return HPosChange::RemoveFreePages(file, &task);
  }
  Error MergeBlocks(HBPosition& root, std::uint32_t& pagesFreed) override {
    // Set before the test, so the caller reads 0 also when the position has no file.
    pagesFreed = 0;
    return root.IsAssociated() ? HPosChange::MergeThinPages(*root.GetFilePtr(), pagesFreed) : 3;
  }
  Error Cluster(HBPosition& root) override {
    return root.IsAssociated() ? HPosChange::OrderPages(*root.GetFilePtr()) : 3;
  }

  bool ReadTraceConfiguration() override { return HBOpTracer::Instance().ParseConfigFile(); }
};

Tree sTree;

}  // namespace

}  // namespace Velmar

// Nothing refers to the instance by name; this symbol, which the link asks for, brings it in.
extern "C" {
// A const at namespace scope has internal linkage in C++. This declaration makes the symbol
// external, so that the linker can find it.
extern char const velmarTree;
char const velmarTree = 0;
}
