#include "vaultine/remote/RCDownload.h"

#include "DBKeys.h"
#include "DBRidList.h"
#include "NetHostInternalFileUser.h"
#include "vaultine/accounts/SecretNodes.h"
#include "vaultine/locks/DBLockMgr.h"
#include "vaultine/remote/GuestIndex.h"
#include "vaultine/remote/GuestRights.h"
#include "vaultine/remote/NetGuestFile.h"
#include "vaultine/values/DBRowValues.h"

namespace Velmar {

// --- A node ------------------------------------------------------------------------------------------------

// It comes together aside: whoever finds a node at the destination finds it whole.
Error RCDownloadFromHost::Call(HBAbstractKey const& key, HBPosition const& destination,
                               HBAbstractKey const& to, HBPosition::NodeState& state) {
  mKey = key;
  HBTempPosition come;
  HBPosition below;
  below.PutAnchor(come, to);  // only a branch has more than one node
  Error error = Exchange(nullptr, &below);
  state = error == 0 ? mState : HBPosition::kNoNode;
  HBPosition parent(destination);
  if (state == HBPosition::kNoNode) parent.Delete(to);
  if (state == HBPosition::kLeafNode)
    parent.Put(to, mValue.data(), static_cast<std::uint32_t>(mValue.size()));
  if (state == HBPosition::kBranchNode && !parent.CopyFrom(come, to, to, 0, nullptr)) error = kErrorReadWrite;
  return error;
}

void RCDownloadFromHost::PopResult() {
  auto const state = Pop<std::uint8_t>();
  std::string value(Pop<std::uint16_t>(), '\0');
  Pop(value.data(), static_cast<std::uint32_t>(value.size()));
  if (CountPieces() > 1) return;  // the first one tells
  mState = static_cast<HBPosition::NodeState>(state);
  mValue = std::move(value);
}

namespace {

// What has changed in the list of a table's records may still be in memory alone.
void FlushList(DBFile& file, HBAbstractKey const& path) {
  HBKey<255> table;
  HBKey<255> part(KNull);
  path.Extract(table, 1);
  if (path.SubKeyCount() > 1) path.Extract(part, 2);
  if (IsBaseTableKey(table) && part == KMasterList) file.GetMasterRecList(HBSerialKey<5>(table)).Flush(false);
}

}  // namespace

std::shared_ptr<HBPosition> RCDownloadFromHost::PrepareTransfer() {
  std::shared_ptr<NetHostInternalFileUser> const file = FindSharedFile(*this);
  RefCountedObjPtr<NetGuestFile> const guest = FindGuest(*this);
  if (!file) return nullptr;
  if (!MayGuestRead(*this, mKey)) return std::make_shared<HBPosition>();
  if (guest) guest->GetNews().Follow(mKey);
  mOwner = file;
  FlushList(*file->GetMainFile(), mKey);
  HBPosition root(file->GetMainFile(), KNull);
  unsigned char value[4096];
  BlobProxy blob(value, sizeof value);
  mState = root.Get(mKey, blob, true);
  if (mState == HBPosition::kLeafNode)
    mValue.assign(reinterpret_cast<char const*>(value), blob.GetPosition());
  if (mState != HBPosition::kBranchNode) return std::make_shared<HBPosition>();
  auto below = std::make_shared<HBPosition>();
  below->GetAnchor(root, mKey);
  if (GuestContainers::IsEntry(mKey)) return GuestContainers::CopyShortStreams(*below);
  if (!SecretNodes::MayLieBelow(mKey)) return below;
  auto copy = std::make_shared<HBTempPosition>();
  copy->CopyFrom(*below, 0, nullptr);
  SecretNodes::Hide(*copy, mKey);
  return copy;
}

void RCDownloadFromHost::PerformOperation() {
  if (mState != HBPosition::kBranchNode) mTransfer = nullptr;
}

void RCDownloadFromHost::PushResult() {
  Push(mValue.data(), static_cast<std::uint32_t>(mValue.size()));
  Push(static_cast<std::uint16_t>(mValue.size()));
  Push(static_cast<std::uint8_t>(mState));
}

// --- A node that nobody changes ----------------------------------------------------------------------------

Error RCDownloadWithLock::Call(HBAbstractKey const& key, HBPosition const& destination,
                               HBAbstractKey const& to, HBPosition::NodeState& state) {
  Error const error = RCDownloadFromHost::Call(key, destination, to, state);
  return error == 0 ? Error(mResult) : error;
}

void RCDownloadWithLock::PopResult() {
  auto const result = Pop<std::uint16_t>();
  if (CountPieces() <= 1) mResult = result;
  RCDownloadFromHost::PopResult();
}

// The lock is the guest's: his own don't stand in his way.
std::shared_ptr<HBPosition> RCDownloadWithLock::PrepareTransfer() {
  if (!MayGuestRead(*this, mKey)) {
    mResult = kErrorAccessDenied;
    return nullptr;
  }
  DBLock lock(DBLockUser(GetSessionId(), 0, &GetConnection(), true),
              DBLock::MakePath(static_cast<std::int32_t>(GetFileId()), mKey, 0), kDBLockR);
  if (DBError const error = lock.Lock(0); error != 0) {
    mResult = static_cast<std::uint16_t>(error.GetCode());
    return nullptr;
  }
  std::shared_ptr<HBPosition> prepared = RCDownloadFromHost::PrepareTransfer();
  static_cast<void>(lock.Unlock(0));
  return prepared;
}

void RCDownloadWithLock::PushResult() {
  RCDownloadFromHost::PushResult();
  Push(mResult);
}

// --- Some of many nodes ------------------------------------------------------------------------------------

Error RCDownloadList::Call(HBAbstractKey const& parent, HBPosition const& list, HBPosition& to) {
  mParent = parent;
  Error const error = Exchange(&list, &to);
  return error == 0 ? Error(mResult) : error;
}

void RCDownloadList::PushRequest() {
  Push(mParent);
  Push(std::uint8_t{1});
}

void RCDownloadList::PopRequest() {
  Pop<std::uint8_t>();  // a lock on the parent, which a commit under way would refuse
  Pop(mParent);
}

// Each node is read whole, before or after a commit, and so no commit makes one look gone.
void RCDownloadList::PerformOperation() {
  constexpr std::size_t kMostAtOnce = 1 << 20;
  RefCountedObjPtr<NetGuestFile> const guest = FindGuest(*this);
  std::shared_ptr<HBPosition> const wanted = std::exchange(mTransfer, nullptr);
  if (!guest) {
    mResult = kErrorFileClosed;
    return;
  }
  DBTempRidList own;
  if (!MayGuestRead(*this, mParent)) {
    mResult = kErrorAccessDenied;
    HBKey<255> table(KNull);
    HBKey<255> part(KNull);
    mParent.Extract(table, 1);
    if (mParent.SubKeyCount() == 2) mParent.Extract(part, 2);
    if (part == KItems && table.IsValidSerialKey() && IsBaseTableKey(table)) AddOwnRows(*this, table, own);
    if (own.IsClear()) return;
  }
  guest->GetNews().Follow(mParent);
  HBPosition nodes;
  if (!nodes.GetAnchor(guest->GetFileUser().GetMainFile(), mParent)) return;
  auto found = std::make_shared<HBTempPosition>();
  HBKey<255> key;
  std::string tree;
  for (wanted->GetBegin(); wanted->GetNext(key) != HBPosition::kNoNode;) {
    tree.clear();
    if (mResult != 0 && !(key.IsValidSerialKey() && own.IsSet(HBSerialKey<9>(key)))) continue;
    if (!nodes.ReadTree(key, tree, kMostAtOnce)) continue;
    DBRowValues values;
    values.LookAt(tree);
    bool hasLong = false;
    for (DBRowValues::Value const value : values)
      hasLong = hasLong || value.GetKind() == DBRowValues::kInFile;
    if (hasLong) {  // they were only noted
      found->CopyFrom(nodes, key, 0, nullptr);
      continue;
    }
    HBPosition below;
    below.PutAnchor(*found, key);
    below.PutTrees(tree);
  }
  mTransfer = found;
}

}  // namespace Velmar
