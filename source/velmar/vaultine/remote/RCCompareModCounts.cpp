#include "vaultine/remote/RCCompareModCounts.h"

#include <cstring>

#include "DBKeys.h"
#include "vaultine/remote/GuestIndex.h"
#include "vaultine/remote/GuestRights.h"
#include "vaultine/remote/KeptBack.h"
#include "vaultine/remote/NetGuestFile.h"
#include "vaultine/remote/RCDownload.h"

namespace Velmar {

namespace {

constexpr unsigned char kGone = 0;
constexpr unsigned char kChanged = 1;

// What he may not read is otherwise for him than he has it.
void TellGone(HBPosition nodes, HBKey<255> const& prefix, HBPosition& different) {
  HBKey<255> key;
  for (nodes.GetBegin(); nodes.GetNext(key) != HBPosition::kNoNode;) {
    HBKey<255> path(prefix);
    path.Append(key);
    different.Put(path, &kGone, 1);
  }
}

// Not all parts of a table are for everybody who may see its records. Beside their list, what is there says something of values.
bool MayCompare(RCTransaction const& call, HBAbstractKey const& path) {
  HBKey<255> part;
  path.Extract(part, 2);
  bool const areRecords = path.SubKeyCount() == 2 && part == KItems;
  return MayGuestRead(call, path) &&
         (areRecords || KeptBack::IsHarmless(path) || KeptBack(call, path).IsNothing());
}

void Compare(RCTransaction const& call, NetGuestFile& guest, HBPosition const& file, HBPosition const& counts,
             HBKey<255> const& prefix, HBPosition& different) {
  HBPosition nodes(counts);
  HBKey<255> key;
  unsigned char sent[16];
  unsigned char own[16];
  std::uint32_t size = 0;
  std::vector<HBKey<30>> same;
  for (nodes.GetBegin();;) {
    std::memset(sent, 0, sizeof sent);
    HBPosition::NodeState const state = nodes.GetNext(key, sent, size, sizeof sent);
    if (state == HBPosition::kNoNode) break;
    HBKey<255> path(prefix);
    path.Append(key);
    if (state == HBPosition::kBranchNode) {
      HBPosition below;
      guest.GetNews().Follow(path);
      if (!below.GetAnchor(nodes, key)) continue;
      if (path.SubKeyCount() == 1 || MayCompare(call, path)) {
        Compare(call, guest, file, below, path, different);
      } else {
        TellGone(below, path, different);
      }
      continue;
    }
    if (prefix.IsEmpty()) continue;
    HBPosition root(file);
    bool const exists = root.NodeExists(path);
    HBKey<255> place(path);
    place.Append(KModCount);
    std::uint32_t ownSize = 0;
    std::memset(own, 0, sizeof own);
    if (exists) root.Get(place, own, ownSize, sizeof own);
    if (!exists || std::memcmp(own, sent, sizeof own) != 0) {
      different.Put(path, exists ? &kChanged : &kGone, 1);
    } else if (key.Length() < 30) {
      same.emplace_back(key);
    }
  }
  if (prefix.SubKeyCount() == 2) NoteRead(guest, prefix, same);
}

}  // namespace

void RCCompareModCounts::PerformOperation() {
  RefCountedObjPtr<NetGuestFile> const guest = FindGuest(*this);
  std::shared_ptr<HBPosition> const counts = std::exchange(mTransfer, nullptr);
  if (!guest) return SetFailed();
  auto different = std::make_shared<HBTempPosition>();
  Compare(*this, *guest, HBPosition(guest->GetFileUser().GetMainFile(), KNull), *counts, KNull, *different);
  mTransfer = different;
}

}  // namespace Velmar
