#include "HBPosition.h"
#include "support/Task.h"
#include "vaultine/btree/HBOpTracer.h"
#include "vaultine/btree/LockedReading.h"
#include "vaultine/storage/HBEngine.h"

namespace Velmar {

// Whole sub-trees: their size, whether they are equal, and copies of them.

namespace {

constexpr std::uint32_t kMostData = 1000;

// Both files' storage locks at once, so that neither tree changes during a copy. Recursive: the operations
// inside take them again.
class TwoFileLock {
public:
  TwoFileLock(HBFile* first, HBFile* second) : mFirst(first), mSecond(second) {
    HBFile::ReadWriteGrab(first, second);
  }
  ~TwoFileLock() { HBFile::ReadWriteRelease(mFirst, mSecond); }
  TwoFileLock(TwoFileLock const&) = delete;
  TwoFileLock& operator=(TwoFileLock const&) = delete;

private:
  HBFile* mFirst;
  HBFile* mSecond;
};

bool CopyNode(HBPosition& from, HBPosition& to, HBAbstractKey const& key, bool exists, Task* task);

// Makes the children of one anchor equal to those of another, stepping through both in key order and writing
// only where they differ in kind. A source that has been closed by an error lacks nothing: nobody knows.
bool SyncChildren(HBPosition& from, HBPosition& to, Task* task) {
  HBKey<255> source;
  HBKey<255> target;
  from.GetBegin();
  to.GetBegin();
  bool inSource = from.GetNext(source) != HBPosition::kNoNode;
  bool inTarget = to.GetNext(target) != HBPosition::kNoNode;
  while (inSource || inTarget) {
    int const order = !inTarget ? -1 : !inSource ? 1 : source.Compare(target);
    if (order <= 0 && !CopyNode(from, to, source, order == 0, task)) return false;
    if (order > 0) {
      if (!from.IsValid(true)) return false;
      to.Delete(target);
    }
    if (task && !task->ContinueIncrement(1)) return false;
    // Looked up, since copying moved both walks.
    if (order <= 0) {
      HBKey<255> const last(source);
      bool const isThere = from.Get(last) != HBPosition::kNoNode;
      inSource = from.GetNext(source) != HBPosition::kNoNode;
      // A damaged key leads the walk back, which would never end, or past others.
      if (!isThere || (inSource && source.Compare(last) <= 0)) {
        if (from.IsValid(true)) from.GetFilePtr()->ForceClose(kErrorDamaged);
        return false;
      }
    }
    if (order >= 0) {
      to.Get(target);
      inTarget = to.GetNext(target) != HBPosition::kNoNode;
    } else if (inTarget) {
      to.Get(target);
    }
  }
  return true;
}

// A value that is there already is not written: most copies go back to where they came from, with little
// changed.
bool CopyNode(HBPosition& from, HBPosition& to, HBAbstractKey const& key, bool exists, Task* task) {
  unsigned char buffer[kMostData];
  BlobProxy value(buffer, kMostData);
  HBPosition::NodeState const state = from.Get(key, value, true);
  if (state == HBPosition::kNoNode) return from.IsValid(true);
  if (state == HBPosition::kLeafNode) {
    unsigned char known[kMostData];
    std::uint32_t size = 0;
    if (!exists || to.Get(key, known, size, kMostData) != HBPosition::kLeafNode ||
        size != value.GetPosition() || std::memcmp(known, buffer, size) != 0) {
      to.Put(key, buffer, value.GetPosition());
    }
    return true;
  }
  HBPosition below;
  HBPosition target;
  if (!below.GetAnchor(from, key)) return false;
  target.SetAnchor(to, key);
  return SyncChildren(below, target, task);
}

}  // namespace

std::int64_t HBPosition::SizeOfBelow() {
  HBPosition below;
  below.SetAnchor(*this);
  std::int64_t total = 0;
  HBKey<255> key;
  unsigned char buffer[4096];
  std::uint32_t size = 0;
  below.GetBegin();
  for (NodeState state; (state = below.GetNext(key, buffer, size, sizeof buffer)) != kNoNode;) {
    total += state == kLeafNode ? size : below.SizeOfBelow();
  }
  return total;
}

bool HBPosition::ContentsIdentical(HBPosition const& other) {
  if (SameAnchor(other)) return true;
  HBPosition a(*this);
  HBPosition b(other);
  return IdenticalBelow(a, b, 0);
}

bool HBPosition::IdenticalBelow(HBPosition& a, HBPosition& b, int depth) {
  if (depth >= 50) return false;
  a.GetBegin();
  b.GetBegin();
  HBKey<255> keyA;
  HBKey<255> keyB;
  unsigned char valueA[kMostData];
  unsigned char valueB[kMostData];
  for (;;) {
    std::uint32_t sizeA = 0;
    std::uint32_t sizeB = 0;
    NodeState const stateA = a.GetNext(keyA, valueA, sizeA, kMostData);
    NodeState const stateB = b.GetNext(keyB, valueB, sizeB, kMostData);
    if (stateA != stateB) return false;
    if (stateA == kNoNode) return a.IsLive() && b.IsLive();
    if (!(keyA == keyB)) return false;
    if (stateA == kLeafNode) {
      if (sizeA != sizeB || std::memcmp(valueA, valueB, sizeA) != 0) return false;
      continue;
    }
    HBPosition belowA;
    HBPosition belowB;
    belowA.SetAnchor(a);
    belowB.SetAnchor(b);
    if (!IdenticalBelow(belowA, belowB, depth + 1)) return false;
  }
}

namespace {

bool CopyLocked(HBPosition& source, HBAbstractKey const& fromKey, HBPosition& target,
                HBAbstractKey const& toKey, int mode, Task* task) {
  unsigned char buffer[kMostData];
  BlobProxy value(buffer, kMostData);
  HBPosition::NodeState const state =
      fromKey.IsEmpty() ? HBPosition::kBranchNode : source.Get(fromKey, value, true);
  if (state == HBPosition::kNoNode) {
    if (!source.IsValid(true)) return false;
    if (!toKey.IsEmpty()) {
      if (mode & 1) {
        target.Put(toKey, nullptr, 0);
      } else {
        target.Delete(toKey);
      }
    }
    return true;
  }
  if (state == HBPosition::kLeafNode) {
    target.Put(toKey, buffer, value.GetPosition());
    return true;
  }
  HBPosition below(source);
  HBPosition into(target);
  if (!fromKey.IsEmpty() && !below.GetAnchor(source, fromKey)) return false;
  if (!toKey.IsEmpty()) into.SetAnchor(target, toKey);
  return SyncChildren(below, into, task);
}

}  // namespace

bool HBPosition::CopyFrom(HBPosition const& from, HBAbstractKey const& fromKey, HBAbstractKey const& toKey,
                          int mode, Task* task) {
  if (!IsLive() || !from.IsLive()) return false;
  if (this == &from && fromKey == toKey) return true;
  HBPosition source(from);
  HBPosition target(*this);
  bool const copied = ReadLocked(
      from, fromKey, [&] { return TwoFileLock(source.GetFilePtr(), target.GetFilePtr()); },
      [&] { return CopyLocked(source, fromKey, target, toKey, mode, task) && IsLive() && from.IsLive(); });
  if (copied && HBEngine::sEngine->OpTracing()) HBOpTracer::Instance().Trace(HBOpTracer::kCopy, *this, toKey);
  return copied;
}

bool HBPosition::CopyFromAnchor(HBPosition const& from, int mode) {
  return CopyFrom(from, KNull, KNull, mode, nullptr);
}

bool HBPosition::ShallowCopyFrom(HBPosition const& from, HBAbstractKey const& key, int depth) {
  if (this != &from) ShallowCopy(*this, from, key, depth);
  return true;
}

void HBPosition::ShallowCopy(HBPosition& to, HBPosition const& from, HBAbstractKey const& key, int depth) {
  HBPosition source(from);
  HBPosition target(to);
  unsigned char buffer[kMostData];
  BlobProxy value(buffer, kMostData);
  switch (source.Get(key, value, true)) {
    case kNoNode:
      return;
    case kLeafNode:
      target.Put(key, buffer, value.GetPosition());
      return;
    case kBranchNode:
      break;
  }
  HBPosition below;
  if (!below.GetAnchor(source, key)) return;
  HBPosition into;
  into.PutAnchor(target, key);
  if (depth < 1) return;
  HBKey<255> child;
  while (below.GetNext(child) != kNoNode) ShallowCopy(into, below, child, depth - 1);
}

}  // namespace Velmar
