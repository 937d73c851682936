#include "HBBulkPosition.h"

#include <algorithm>
#include <cstring>

#include "vaultine/btree/FileLock.h"
#include "vaultine/btree/HPosInfo.h"

namespace Velmar {

struct HBBulkPosition::Grip {
  explicit Grip(HBPosition& position) : lock(position.GetFilePtr()), walker(position.GetSlot()) {}
  FileLock lock;  // released last
  HPosInfo walker;
};

HBBulkPosition::HBBulkPosition() noexcept = default;
HBBulkPosition::~HBBulkPosition() = default;

bool HBBulkPosition::Grab(HBPosition& position) {
  Release();
  if (!position.IsValid(true)) return false;
  mGrip = std::make_unique<Grip>(position);
  if (!mGrip->walker.IsValid()) mGrip.reset();
  return mGrip != nullptr;
}

void HBBulkPosition::Release() { mGrip.reset(); }

HBPosition::NodeState HBBulkPosition::Get(HBAbstractKey const& key, BlobProxy& value) {
  if (!mGrip || !mGrip->walker.FindKey(key)) return HBPosition::kNoNode;
  HNode const node = mGrip->walker.GetNode();
  if (std::uint32_t const length = node.DataLength()) value.Append(node.Data(), length);
  return HBPosition::kLeafNode;
}

HBPosition::NodeState HBBulkPosition::GetNext(HBAbstractKey& key, BlobProxy& value) {
  if (!mGrip || !mGrip->walker.NextSlot()) return HBPosition::kNoNode;
  key = mGrip->walker.GetCurrentKey();
  HNode const node = mGrip->walker.GetNode();
  if (std::uint32_t const length = node.DataLength()) value.Append(node.Data(), length);
  return HBPosition::kLeafNode;
}

HBPosition::NodeState HBBulkPosition::Get(HBAbstractKey const& key, void* buffer, std::uint32_t& length,
                                          std::uint32_t capacity) {
  BlobProxy value(buffer, capacity);
  HBPosition::NodeState const state = Get(key, value);
  if (state != HBPosition::kNoNode) length = value.GetPosition();
  return state;
}

HBPosition::NodeState HBBulkPosition::GetNext(HBAbstractKey& key, void* buffer, std::uint32_t& length,
                                              std::uint32_t capacity) {
  if (!mGrip || !mGrip->walker.NextSlot()) return HBPosition::kNoNode;
  key = mGrip->walker.GetCurrentKey();
  HNode const node = mGrip->walker.GetNode();
  length = std::min(node.DataLength(), capacity);
  if (length != 0) std::memcpy(buffer, node.Data(), length);
  return HBPosition::kLeafNode;
}

HBPosition::NodeState HBBulkPosition::GetNext(HBAbstractKey& key) {
  NullBlobProxy nothing;
  return GetNext(key, nothing);
}

}  // namespace Velmar
