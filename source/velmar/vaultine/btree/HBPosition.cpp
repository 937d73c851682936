#include "HBPosition.h"

#include <algorithm>

#include "HBSupplier.h"
#include "vaultine/btree/HBOpTracer.h"
#include "vaultine/btree/HPosChange.h"
#include "vaultine/storage/HBEngine.h"
#include "vaultine/storage/HBWholeChange.h"

namespace Velmar {

// Anchors, values and steps. Whole sub-trees: HBPositionCopy.cpp; texts and buffers: HBStreams.cpp.

namespace {

HBPosition::NodeState StateOf(HPosInfo const& walker) {
  return walker.IsLeaf() ? HBPosition::kLeafNode : HBPosition::kBranchNode;
}

// For one that was stored as a value.
PStringProxy RoomIn(HBAbstractKey& key, std::uint32_t most) {
  key.Clear();
  std::uint32_t const room = key.GetRoom() + 1;
  return {key.GetKeyString(), 0, most ? std::min(most, room) : room};
}

// Looks for a node under the key, and again as long as something comes from where the rest of the file's tree is.
template <class Search>
void SearchSupplied(HBAMSlot& slot, HBAbstractKey const& key, Search const& finds) {
  HBSupplier* const supplier = slot.file->GetSupplier();
  std::uint64_t before = supplier ? supplier->CountArrivals() : 0;
  std::uint16_t const anchorLevel = slot.anchorLevel;
  if (finds() || !supplier) return;
  HBKey<255> path(slot.anchorKey);
  path.Append(key);
  while (supplier->Supply(path, before)) {
    before = supplier->CountArrivals();
    slot.anchorLevel = anchorLevel;  // which had left the copy, too
    if (finds()) return;
  }
}
// The same for who goes on from where he stands: his anchor may have left the copy since, and comes again.
template <class Go>
void GoSupplied(HBAMSlot& slot, Go const& go) {
  HBSupplier* const supplier = slot.file->GetSupplier();
  std::uint16_t const anchorLevel = slot.anchorLevel;
  for (;;) {
    std::uint64_t const before = supplier ? supplier->CountArrivals() : 0;
    go();
    if (!supplier || slot.anchorLevel != HSlotPos::kNone || !supplier->Supply(slot.anchorKey, before)) return;
    slot.anchorLevel = anchorLevel;
  }
}
void SupplyBelow(HBAMSlot const& slot) {
  if (HBSupplier* const supplier = slot.file->GetSupplier()) supplier->SupplyBelow(slot.anchorKey);
}

bool EnterNode(HBAMSlot& slot, HBAbstractKey const& key) {
  HBAMSlot former = slot;
  bool entered = false;
  SearchSupplied(former, key, [&] {
    slot = former;
    FileShare const share(slot.file);
    HPosInfo walker(slot, HPosInfo::Access::kReadPages);
    bool const found = walker.FindKey(key);
    entered = found && walker.EnterChildren();
    return found;
  });
  return entered;
}

thread_local int tOnlyLooks = 0;

}  // namespace

HBSupplier::OnlyLooking::OnlyLooking() noexcept { ++tOnlyLooks; }
HBSupplier::OnlyLooking::~OnlyLooking() { --tOnlyLooks; }
bool HBSupplier::OnlyLooking::IsOn() noexcept { return tOnlyLooks != 0; }

// --- Anchors -----------------------------------------------------------------------------------------------

HBPosition::HBPosition(HBFile const* file, HBAbstractKey const& key) {
  SetAnchorToRoot(file);
  if (!key.IsEmpty()) SetAnchor(*this, key);
}

HBPosition::HBPosition(HBPosition const& from) : mSlot(from.mSlot), mHBType(from.mHBType) {}

HBPosition& HBPosition::operator=(HBPosition const& from) {
  if (this == &from) return *this;
  if (Associate(from.mSlot.file)) mSlot = from.mSlot;
  return *this;
}

bool HBPosition::Associate(HBFile* file) {
  if (!file || !file->IsOpen() || file->GetHBType() != HBFile::kCurrentFormat) {
    Disassociate();
    return false;
  }
  if (mHBType != HBFile::kCurrentFormat) mSlot = {};
  mHBType = HBFile::kCurrentFormat;
  return true;
}

// A slot to search with, beginning in the page of this position: who goes from one record to the next often
// stays there.
HBAMSlot HBPosition::SearchFromHere(HBAMSlot const& from) const noexcept {
  HBAMSlot slot = from;
  if (mHBType == HBFile::kCurrentFormat && mSlot.file == from.file && &mSlot != &from) {
    slot.currentPage = mSlot.currentPage;
    slot.frameHint = mSlot.frameHint;
    slot.nearby = mSlot.anchorNearby;
    slot.current = {};
  }
  return slot;
}

// Moves to an anchor that was found or made with such a slot. Its children mostly lie in the same page.
bool HBPosition::TakeAnchor(HBAMSlot& slot) {
  slot.anchorNearby = mSlot.currentPage == slot.currentPage;
  slot.nearby = true;
  if (!Associate(slot.file)) return false;
  mSlot = slot;
  return true;
}

void HBPosition::Disassociate() {
  mSlot = {};
  mHBType = 0;
}

void HBPosition::SetAnchorToRoot(HBFile const* file) {
  if (!Associate(const_cast<HBFile*>(file))) return;
  HBAMSlot root;
  root.file = const_cast<HBFile*>(file);
  mSlot = SearchFromHere(root);
  mSlot.anchorLevel = 0;
  mSlot.currentKey = HPosInfo::kBeginOfList;
}

bool HBPosition::IsLive() const noexcept {
  return mHBType == HBFile::kCurrentFormat && mSlot.anchorLevel != HSlotPos::kNone && mSlot.file &&
         mSlot.file->IsOpen();
}

void HBPosition::Invalidate() {
  mSlot.anchorLevel = HSlotPos::kNone;
  mSlot.current = {};
}

bool HBPosition::IsValid(bool quick) {
  if (!IsLive() || quick) return IsLive();
  if (mSlot.anchorLevel == 0) return true;
  HBAMSlot slot = mSlot;
  FileShare const share(slot.file);
  if (HPosInfo(slot, HPosInfo::Access::kReadPages).FindKey(KNull)) return true;
  Invalidate();
  return false;
}

bool HBPosition::SameAnchor(HBPosition const& other) const noexcept {
  return IsLive() && mSlot.file == other.mSlot.file && mSlot.anchorKey == other.mSlot.anchorKey;
}

void HBPosition::GetAnchorPath(HBAbstractKey& path) const {
  if (mHBType == HBFile::kCurrentFormat) {
    path = mSlot.anchorKey;
  } else {
    path.Clear();
  }
}

bool HBPosition::GetAnchor(HBPosition const& from, HBAbstractKey const& key) {
  if (!from.IsLive()) {
    if (this != &from) Disassociate();
    return false;
  }
  if (key.IsEmpty()) {
    *this = from;
    return IsValid(false);
  }
  HBAMSlot slot = SearchFromHere(from.mSlot);
  bool const entered = EnterNode(slot, key);
  if (entered) {
    if (!TakeAnchor(slot)) return false;
  } else if (this != &from) {
    // A later operation must not act on the anchor of before.
    Associate(slot.file);
    Invalidate();
  }
  return entered;
}

bool HBPosition::GetAnchor(HBFile const* file, HBAbstractKey const& key) {
  SetAnchorToRoot(file);
  if (GetAnchor(*this, key)) return true;
  Invalidate();
  return false;
}

bool HBPosition::SetAnchor(HBPosition const& from, HBAbstractKey const& key) {
  if (!from.IsLive()) {
    if (this != &from) Disassociate();
    return false;
  }
  if (key.IsEmpty()) {
    *this = from;
    return false;
  }
  HBAMSlot slot = SearchFromHere(from.mSlot);
  bool made = false;
  if (!EnterNode(slot, key)) {
    FileLock const lock(slot.file);
    HPosChange walker(slot);
    bool isThere = false;  // another thread may have made it meanwhile
    bool const entered = walker.InsertKey(key, &isThere) && walker.EnterChildren();
    if (!entered) slot.anchorLevel = HSlotPos::kNone;
    made = entered && !isThere;
  }
  TakeAnchor(slot);
  return made;
}

bool HBPosition::SetAnchor(HBFile const* file, HBAbstractKey const& key) {
  SetAnchorToRoot(file);
  return SetAnchor(*this, key);
}

void HBPosition::SetAnchor(HBPosition const& from) {
  if (!from.IsLive()) return Disassociate();
  HBAMSlot slot = from.mSlot;
  {
    FileShare const share(slot.file);
    HPosInfo(slot, HPosInfo::Access::kReadPages).EnterChildren();
  }
  if (Associate(slot.file)) mSlot = slot;
}

void HBPosition::PutAnchor(HBPosition const& from, HBAbstractKey const& key) {
  if (!from.IsLive()) return Disassociate();
  if (key.IsEmpty()) {
    *this = from;
    DeleteBelow();
    return;
  }
  HBAMSlot slot = SearchFromHere(from.mSlot);
  {
    FileLock const lock(slot.file);
    HPosChange walker(slot);
    if (!walker.InsertKey(key) || !walker.EnterChildren()) slot.anchorLevel = HSlotPos::kNone;
  }
  TakeAnchor(slot);
}

void HBPosition::PutAnchor(HBPosition const& from, HBAbstractKey const& key,
                           std::vector<KeyValue> const& values) {
  if (!from.IsLive()) return Disassociate();
  HBAMSlot slot = SearchFromHere(from.mSlot);
  if (!HPosChange::Make(slot, [&](HPosChange& change) { return change.PutList(key, values); })) {
    FileLock const lock(slot.file);
    PutAnchor(from, key);
    Put(values);
    return;
  }
  TakeAnchor(slot);
  if (HBEngine::sEngine->OpTracing()) TracePuts(values);
}

void HBPosition::PutAnchor(HBFile const* file, HBAbstractKey const& key) {
  SetAnchorToRoot(file);
  PutAnchor(*this, key);
}

bool HBPosition::HoistAnchor() {
  if (!IsLive()) return false;
  FileShare const share(mSlot.file);
  return HPosInfo(mSlot, HPosInfo::Access::kReadPages).MoveAnchorUp();
}

// --- Reading -----------------------------------------------------------------------------------------------

HBPosition::NodeState HBPosition::Get(HBAbstractKey const& key) {
  NodeState state = kNoNode;
  if (!IsLive()) return state;
  SearchSupplied(mSlot, key, [&] {
    FileShare const share(mSlot.file);
    HPosInfo walker(mSlot, HPosInfo::Access::kReadPages);
    if (walker.FindKey(key)) state = StateOf(walker);
    return state != kNoNode;
  });
  return state;
}

HBPosition::NodeState HBPosition::Get(HBAbstractKey const& key, BlobProxy& value, bool nodeOnly) {
  NodeState state = kNoNode;
  if (!IsLive()) return state;
  SearchSupplied(mSlot, key, [&] {
    FileShare const share(mSlot.file);
    HPosInfo walker(mSlot, HPosInfo::Access::kReadPages);
    if (!walker.FindKey(key)) return false;
    state = StateOf(walker);
    if (state == kLeafNode) value.Append(walker.GetNode().Data(), walker.GetNode().DataLength());
    // In the same hold of the file: somebody else may be about to replace them.
    if (state == kBranchNode && !nodeOnly) walker.ReadPieces(key, value);
    return true;
  });
  return state;
}

HBPosition::NodeState HBPosition::Get(HBAbstractKey const& key, HBAbstractKey& valueKey,
                                      std::uint16_t maxLen) {
  PStringProxy value = RoomIn(valueKey, maxLen);
  return Get(key, value);
}

HBPosition::NodeState HBPosition::Get(HBAbstractKey const& key, void* buffer, std::uint32_t& size,
                                      std::uint32_t maxLen) {
  BlobProxy value(buffer, maxLen);
  NodeState const state = Get(key, value);
  if (state != kNoNode) {
    size = value.GetPosition();
    std::memset(static_cast<char*>(buffer) + size, 0, maxLen - size);
  }
  return state;
}

// --- Writing -----------------------------------------------------------------------------------------------

void HBPosition::Put(HBAbstractKey const& key, BlobProxy& value, bool asLongValue, std::uint32_t maxLen) {
  std::uint32_t const length = std::min(value.GetRest(), maxLen);
  if (asLongValue || length > HBFile::GetChunkSize()) {
    PutLongValue(key, value, length);
    return;
  }
  if (!IsLive()) return;
  unsigned char const* const data = value.Take(length);
  HPosChange::Make(mSlot, [&](HPosChange& change) { return change.PutValue(key, data, length); });
}

void HBPosition::PutLongValue(HBAbstractKey const& key, BlobProxy& value, std::uint32_t length) {
  if (!IsLive()) return;
  HBWholeChange const change(mSlot.file);  // a kill must not leave the first pieces alone
  HBPosition below;
  below.PutAnchor(*this, key);
  if (!below.IsLive()) return;
  below.PutSwapped(KBegin, length);
  HBSerialKey<5> piece(0);
  while (length > 0) {
    std::uint32_t const size = std::min(length, HBFile::GetChunkSize());
    piece.IncrementSerialKey(1);
    below.Put(piece, value.Take(size), size);
    length -= size;
  }
}

void HBPosition::Put(HBAbstractKey const& key, HBAbstractKey const& valueKey) {
  Put(key, valueKey.GetKeyString() + 1, valueKey.Length());
}

void HBPosition::Put(HBAbstractKey const& key, void const* data, std::uint32_t length) {
  BlobProxy value = BlobProxy::Of(data, length);
  Put(key, value);
}

void HBPosition::Put(std::vector<KeyValue> const& values) {
  if (!IsLive()) return;
  FileLock const lock(mSlot.file);
  for (KeyValue const& value : values) {
    HPosChange(mSlot).PutValue(*value.key, value.value.data(),
                               static_cast<std::uint32_t>(value.value.size()));
    // The others mostly lie beside it.
    mSlot.nearby = true;
  }
  if (HBEngine::sEngine->OpTracing()) TracePuts(values);
}

void HBPosition::TracePuts(std::vector<KeyValue> const& values) const {
  for (KeyValue const& value : values) HBOpTracer::Instance().Trace(HBOpTracer::kPut, *this, *value.key);
}

void HBPosition::PutNode(HBAbstractKey const& key) {
  if (!IsLive()) return;
  {
    FileLock const lock(mSlot.file);
    HPosChange(mSlot).InsertKey(key);
  }
  if (HBEngine::sEngine->OpTracing()) HBOpTracer::Instance().Trace(HBOpTracer::kPut, *this, key);
}

void HBPosition::PutNodeIfMissing(HBAbstractKey const& key) {
  if (Get(key) != kNoNode || !IsLive()) return;
  FileLock const lock(mSlot.file);
  HBSupplier::OnlyLooking const looking;
  if (Get(key) == kNoNode) PutNode(key);  // another thread may have made it meanwhile
}

bool HBPosition::Delete(HBAbstractKey const& key) {
  if (!IsLive()) return false;
  bool const deleted = HPosChange::Make(mSlot, [&](HPosChange& change) { return change.DeleteKey(key); });
  if (deleted && HBEngine::sEngine->OpTracing())
    HBOpTracer::Instance().Trace(HBOpTracer::kDelete, *this, key);
  return deleted;
}

bool HBPosition::DeleteBelow() {
  if (!IsLive()) return false;
  bool deleted = false;
  {
    FileLock const lock(mSlot.file);
    deleted = HPosChange(mSlot).DeleteBelowAnchor();
  }
  if (deleted && HBEngine::sEngine->OpTracing())
    HBOpTracer::Instance().Trace(HBOpTracer::kDelete, *this, KNull);
  return deleted;
}

void HBPosition::Transform(HBAbstractKey const& key, HBTransformer& transformer) {
  if (!IsLive()) return;
  FileLock const lock(mSlot.file);
  HPosChange walker(mSlot);
  bool const exists = walker.FindKey(key);
  if (exists && walker.IsLeaf())
    transformer.Blob().Append(walker.GetNode().Data(), walker.GetNode().DataLength());
  if (!transformer(exists)) return;
  BlobProxy& value = transformer.Blob();
  value.Rewind();
  std::uint32_t const length = value.GetRest();
  walker.PutValue(key, value.Take(length), length);
}

void HBPosition::VisitChildren(void* context, Visitor visit) const {
  if (!IsLive()) return;
  SupplyBelow(mSlot);
  HBAMSlot slot = mSlot;
  FileShare const share(slot.file);
  HPosInfo walker(slot, HPosInfo::Access::kReadPages);
  if (!walker.FirstChild()) return;
  while (walker.NextSlot()) {
    HNode const node = walker.GetNode();
    visit(context, walker.GetCurrentKey(), StateOf(walker),
          {reinterpret_cast<char const*>(node.Data()), node.DataLength()});
  }
}

bool HBPosition::ReadTree(HBAbstractKey const& key, std::string& nodes, std::size_t most) {
  if (!IsLive()) return false;
  HBSupplier* const supplier = mSlot.file->GetSupplier();
  for (HBSupplier::Found found = HBSupplier::kElsewhere; found == HBSupplier::kElsewhere;) {
    std::uint64_t const before = supplier ? supplier->CountArrivals() : 0;
    {
      FileShare const share(mSlot.file);
      if (HPosInfo(mSlot, HPosInfo::Access::kReadPages).ReadTree(key, nodes, most)) return true;
    }
    if (!supplier) return false;
    HBKey<255> path(mSlot.anchorKey);
    path.Append(key);
    found = supplier->SupplyTree(path, before, nodes);
    if (found != HBSupplier::kHere) continue;
    // It may be gone from the file again. Whoever goes on from here does so where it stands, or would.
    mSlot.current = {};
    mSlot.currentKey = key;
    mSlot.state = HBAMSlot::kOnNode;
    return true;
  }
  return false;
}

void HBPosition::PutTrees(std::string_view nodes) {
  while (!nodes.empty()) {
    auto const* const bytes = reinterpret_cast<unsigned char const*>(nodes.data());
    std::uint32_t const size = HNode::SizeOfTree(bytes, nodes.size());
    HNode const node(bytes);
    HBKey<255> key;
    node.GetKey(key);
    if (!node.HasChildren()) {
      Put(key, node.Data(), node.DataLength());
    } else if (!HNode::IsNote(bytes, nodes.size())) {
      HBPosition below;
      below.PutAnchor(*this, key);
      below.PutTrees(nodes.substr(node.Size() + 1, size - node.Size() - 2));
    }
    nodes.remove_prefix(size);
  }
}

// --- Steps -------------------------------------------------------------------------------------------------

void HBPosition::GetBegin() {
  if (!IsLive()) return;
  GoSupplied(mSlot, [&] {
    FileShare const share(mSlot.file);
    HPosInfo(mSlot, HPosInfo::Access::kReadPages).FirstChild();
  });
}

void HBPosition::GetEnd() {
  if (!IsLive()) return;
  GoSupplied(mSlot, [&] {
    FileShare const share(mSlot.file);
    HPosInfo(mSlot, HPosInfo::Access::kReadPages).LastChild();
  });
}

HBPosition::NodeState HBPosition::Step(HBAbstractKey& key, BlobProxy& value, bool forward) {
  if (!IsLive()) return kNoNode;
  SupplyBelow(mSlot);
  NodeState state = kNoNode;
  GoSupplied(mSlot, [&] {
    FileShare const share(mSlot.file);
    HPosInfo walker(mSlot, HPosInfo::Access::kReadPages);
    if (!(forward ? walker.NextSlot() : walker.PrevSlot())) return;
    key = walker.GetCurrentKey();
    HNode const node = walker.GetNode();
    if (std::uint32_t const length = node.DataLength()) value.Append(node.Data(), length);
    state = StateOf(walker);
  });
  return state;
}

HBPosition::NodeState HBPosition::GetNext(HBAbstractKey& key) {
  NullBlobProxy nothing;
  return Step(key, nothing, true);
}

HBPosition::NodeState HBPosition::GetPrev(HBAbstractKey& key) {
  NullBlobProxy nothing;
  return Step(key, nothing, false);
}

HBPosition::NodeState HBPosition::Step(HBAbstractKey& key, HBAbstractKey& valueKey, std::uint16_t maxLen,
                                       bool forward) {
  PStringProxy value = RoomIn(valueKey, maxLen);
  return Step(key, value, forward);
}

HBPosition::NodeState HBPosition::Step(HBAbstractKey& key, void* buffer, std::uint32_t& size,
                                       std::uint32_t maxLen, bool forward) {
  bool const pads = maxLen != 0;
  BlobProxy value(buffer, pads ? maxLen : 4096);
  NodeState const state = Step(key, value, forward);
  if (state != kNoNode) {
    size = value.GetPosition();
    if (pads) std::memset(static_cast<char*>(buffer) + size, 0, maxLen - size);
  }
  return state;
}

// --- Temporary nodes ---------------------------------------------------------------------------------------

namespace {
constexpr HBKey<3> KTemp(3, 2, 0xFF, 0x00);
}

HBTempPosition::HBTempPosition(HBFile* file) : mTempKey(KNull) {
  if (!file && HBEngine::sEngine) file = HBEngine::sEngine->GetGlobalTempFile();
  CreateNode(file);
}

void HBTempPosition::CreateNode(HBFile* file) {
  if (!file || !file->IsOpen()) return;
  HBPosition root;
  root.SetAnchor(file, KTemp);
  do {
    file->GetNextTempKey(mTempKey);
  } while (root.NodeExists(mTempKey));
  PutAnchor(root, mTempKey);
}

void HBTempPosition::RemoveNode() {
  if (!IsAssociated() || mTempKey.IsEmpty()) return;
  HBPosition root;
  if (root.GetAnchor(GetFilePtr(), KTemp)) root.Delete(mTempKey);
  mTempKey.Clear();
}

void HBTempPosition::Disassociate() {
  RemoveNode();
  HBPosition::Disassociate();
}

}  // namespace Velmar
