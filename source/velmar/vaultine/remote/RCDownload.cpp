#include "vaultine/remote/RCDownload.h"

#include "DBKeys.h"
#include "DBRidList.h"
#include "HBSubTree.h"
#include "NetHostInternalFileUser.h"
#include "vaultine/accounts/SecretNodes.h"
#include "vaultine/locks/DBLockError.h"
#include "vaultine/locks/DBLockMgr.h"
#include "vaultine/remote/GuestIndex.h"
#include "vaultine/remote/GuestRights.h"
#include "vaultine/remote/HostEdits.h"
#include "vaultine/remote/HostedPlaces.h"
#include "vaultine/remote/KeptBack.h"
#include "vaultine/remote/NetGuestFile.h"
#include "vaultine/storage/HBEngine.h"
#include "vaultine/storage/HPage.h"

namespace Velmar {

// --- A node ------------------------------------------------------------------------------------------------

Error RCDownloadFromHost::Call(HBAbstractKey const& key, HBPosition const& destination,
                               HBAbstractKey const& to, HBPosition::NodeState& state) {
  mKey = key;
  HBPosition parent(destination);
  HBPosition below;
  below.PutAnchor(parent, to);  // only a branch has more than one node
  Error const error = Exchange(nullptr, &below);
  state = error == 0 ? mState : HBPosition::kNoNode;
  if (state != HBPosition::kBranchNode) parent.Delete(to);
  if (state == HBPosition::kLeafNode)
    parent.Put(to, mValue.data(), static_cast<std::uint32_t>(mValue.size()));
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

void NoteRead(NetGuestFile& guest, HBAbstractKey const& records, std::span<HBKey<30> const> rows) {
  HBKey<255> table(KNull);
  HBKey<255> part(KNull);
  records.Extract(table, 1);
  records.Extract(part, 2);
  if (part == KItems && table.IsValidSerialKey() && IsBaseTableKey(table) && !guest.MayDoAll())
    guest.GetNews().NoteRead(HBSerialKey<5>(table), rows);
}

namespace {

// What has changed in the list of a table's records may still be in memory alone. For one that a guest has made up there would be a
// list from now on.
void FlushList(DBFile& file, HBAbstractKey const& path) {
  HBKey<255> table;
  HBKey<255> part(KNull);
  path.Extract(table, 1);
  if (path.SubKeyCount() > 1) path.Extract(part, 2);
  if (IsBaseTableKey(table) && !(table == KUnknown) && part == KMasterList &&
      HBPosition(&file, KNull).NodeExists(table))
    file.GetMasterRecList(HBSerialKey<5>(table)).Flush(false);
}

}  // namespace

std::shared_ptr<HBPosition> RCDownloadFromHost::PrepareTransfer() {
  std::shared_ptr<NetHostInternalFileUser> const file = FindSharedFile(*this);
  RefCountedObjPtr<NetGuestFile> const guest = FindGuest(*this);
  if (!file) return nullptr;
  if (!MayGuestRead(*this, mKey)) return FindGuest(*this) ? std::make_shared<HBPosition>() : nullptr;
  if (guest) guest->GetNews().Follow(mKey);
  if (guest && mKey.SubKeyCount() == 3) {
    HBKey<255> records(mKey);
    HBKey<30> row;
    mKey.Extract(row, 3);
    records.TruncateLast();
    NoteRead(*guest, records, {&row, 1});
  }
  mOwner = file;
  FlushList(*file->GetMainFile(), mKey);
  if (KeptBack kept(*this, mKey); !kept.IsNothing() && !KeptBack::IsHarmless(mKey)) {
    if (kept.IsWhole(mKey)) mPlace = mKey;
    if (kept.IsAll()) return nullptr;
    kept.Note();
    HBFile const* const aside = HBEngine::sEngine->GetGlobalTempFile();
    std::shared_ptr<HBPosition> const left = kept.Copy(mKey);
    if (!file->GetMainFile()->IsOpen() || !aside->IsOpen()) return nullptr;
    mState = left ? HBPosition::kBranchNode : HBPosition::kNoNode;
    return left ? left : std::make_shared<HBPosition>();
  }
  HBPosition root(file->GetMainFile(), KNull);
  unsigned char value[4096];
  BlobProxy blob(value, sizeof value);
  mState = root.Get(mKey, blob, true);
  if (!file->GetMainFile()->IsOpen())
    return nullptr;  // a closed file has nothing, and he would take it for missing
  if (mState == HBPosition::kLeafNode)
    mValue.assign(reinterpret_cast<char const*>(value), blob.GetPosition());
  if (mState != HBPosition::kBranchNode) return std::make_shared<HBPosition>();
  auto below = std::make_shared<HBPosition>();
  below->GetAnchor(root, mKey);
  if (GuestContainers::IsEntry(mKey)) return GuestContainers::CopyShortStreams(*below);
  if (!SecretNodes::MayLieBelow(mKey)) {
    mPlace = mKey;
    return below;
  }
  auto copy = std::make_shared<HBTempPosition>();
  copy->CopyFrom(*below, 0, nullptr);
  SecretNodes::Hide(*copy, mKey);
  return copy;
}

bool RCDownloadFromHost::MayGoOn() const {
  return mPlace.IsEmpty() || (MayGuestRead(*this, mPlace) && KeptBack(*this, mPlace).IsWhole(mPlace));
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

// What nobody but sessions of the guest's process have locked he may read: they have one copy, and whoever edits it there may be waiting
// for what he reads.
std::shared_ptr<HBPosition> RCDownloadWithLock::PrepareTransfer() {
  constexpr std::uint32_t kMostWait = 1;  // seconds
  auto const refuse = [&](DBError const& reason) {
    mResult = static_cast<std::uint16_t>(reason.GetCode());
    return std::make_shared<HBPosition>();
  };
  if (!MayGuestRead(*this, mKey)) return refuse(kErrorAccessDenied);
  DBLock lock(DBLockUser(GetSessionId(), 0, &GetConnection(), true),
              DBLock::MakePath(static_cast<std::int32_t>(GetFileId()), mKey, 0), kDBLockR);
  DBError error = lock.Lock(0);
  DBLockError conflict(error.GetCode());
  // An index has at every moment what the records have. Whoever has locked it for values that must be unique may be asking the guest
  // himself.
  bool const mayRead = IsIndex(mKey) || (conflict.Retrieve(error) && conflict.IsWithinGuest());
  // Others may take one serial number of a table after the other, and whoever only looks in from time to time always finds one of them
  // there.
  if (error == kErrorLockConflict && !mayRead && IsBaseTableKey(mKey)) error = lock.Lock(kMostWait);
  if (error != 0 && !mayRead) return refuse(error);
  std::shared_ptr<HBPosition> prepared = RCDownloadFromHost::PrepareTransfer();
  if (error == 0) static_cast<void>(lock.Unlock(0));
  return prepared ? prepared : refuse(kErrorFileClosed);
}

void RCDownloadWithLock::PushResult() {
  RCDownloadFromHost::PushResult();
  Push(mResult);
}

// --- Some of many nodes ------------------------------------------------------------------------------------

Error RCDownloadList::Call(HBAbstractKey const& parent, std::string_view list, HBLooseNodes& come) {
  mParent = parent;
  Error const error = Exchange(list, parent, come);
  return error == 0 ? Error(mResult) : error;
}

// The first piece tells it.
void RCDownloadList::PopResult() {
  auto const result = Pop<std::uint16_t>();
  if (CountPieces() <= 1) mResult = result;
}

void RCDownloadList::PopAddition() {
  std::uint32_t const edits = PopEdits(*this);
  if (CountPieces() <= 1) mEdits = edits;
}

void RCDownloadList::PushAddition() {
  if (RefCountedObjPtr<NetGuestFile> const guest = FindGuest(*this))
    PushEdits(*this, guest->GetFileUser().GetMainFile());
}

void RCDownloadList::PushRequest() {
  Push(mParent);
  Push(std::uint8_t{1});
}

void RCDownloadList::PopRequest() {
  Pop<std::uint8_t>();  // a lock on the parent, which a commit under way would refuse
  Pop(mParent);
}

namespace {

// Copies those of a list of nodes that are wanted, whole pages of them at a time. Each is read as it is before or after a commit, and so
// no commit makes one look gone.
class WantedNodes {
public:
  WantedNodes(HBPosition const& from, std::vector<HBKey<30>> const& wanted, KeptBack& kept)
      : mFrom(from), mWanted(wanted), mKept(kept) {}
  // Up to the first long one.
  std::string CopyShort() {
    constexpr std::size_t kMost = 8 << 10;
    std::string nodes;
    while (mNext != mWanted.end() && nodes.size() < kMost) {
      if (mFrom.Get(*mNext) == HBPosition::kNoNode) {
        ++mNext;
      } else if (!CopyMany(nodes)) {
        break;
      }
    }
    mKept.TakeFrom(nodes);
    return nodes;
  }
  // As nodes in their form on the disk, or below a place when they are many.
  std::shared_ptr<HBPosition> Copy(std::string& nodes) {
    while (mNext != mWanted.end()) {
      if (mFrom.Get(*mNext) == HBPosition::kNoNode) {
        ++mNext;
      } else if (!CopyMany(nodes)) {
        PutAside(nodes);
        mAside->CopyFrom(mFrom, *mNext, 0, nullptr);
        mKept.TakeFrom(*mAside, *mNext++);
      } else if (nodes.size() >= RCUploadDownload::kMostData) {
        PutAside(nodes);
      }
    }
    if (mAside) {
      PutAside(nodes);
    } else {
      mKept.TakeFrom(nodes);
    }
    return mAside;
  }

private:
  void PutAside(std::string& nodes) {
    if (!mAside) mAside = std::make_shared<HBTempPosition>();
    mKept.TakeFrom(nodes);
    PutTreesInOrder(*mAside, nodes);
    nodes.clear();
  }
  // From the next one on. False when that is too long for it.
  bool CopyMany(std::string& nodes) {
    constexpr std::uint32_t kOfOne = 512;
    constexpr std::uint32_t kFirst = 4 << 10;
    constexpr std::uint32_t kMost = 256 << 10;
    bool const isLast = mNext + 1 == mWanted.end();
    mSize = std::clamp(mSize, isLast && mSize == 0 ? kOfOne : kFirst, kMost);
    mBytes.resize(mSize);
    std::uint32_t size = 0;
    std::int16_t depth = 0;
    static_cast<void>(SerializeSubTree(mBytes.data(), size, mSize, depth, mFrom));
    std::size_t const before = nodes.size();
    bool isWhole = false;
    for (std::uint32_t at = 0; mNext != mWanted.end() && at < size && !HNode(&mBytes[at]).IsEnd();) {
      std::uint32_t const length = HNode::SizeOfWholeTree(&mBytes[at], size - at);
      if (length == 0) break;
      HNode const node(&mBytes[at]);
      HBKey<255> key;
      node.GetKey(key);
      while (mNext != mWanted.end() && *mNext < key) ++mNext;
      if (mNext != mWanted.end() && *mNext == key) {
        nodes += node.GetBytes(length);
        ++mNext;
      }
      isWhole = true;
      at += length;
    }
    // Where few of them are wanted more would be read in vain.
    bool const isTooLarge = !isWhole && mSize == kOfOne;
    mSize = 4 * (isWhole ? static_cast<std::uint32_t>(nodes.size() - before) : mSize);
    return isTooLarge ? mFrom.Get(*mNext) != HBPosition::kNoNode && CopyMany(nodes) : isWhole;
  }

  HBPosition mFrom;
  std::vector<HBKey<30>> const& mWanted;
  KeptBack& mKept;
  std::vector<HBKey<30>>::const_iterator mNext = mWanted.begin();
  std::shared_ptr<HBPosition> mAside;
  std::uint32_t mSize = 0;
  std::vector<unsigned char> mBytes;
};

}  // namespace

void PutNamedRecords(RCTransaction const& call, HBSerialKey<5> const& table, HBPosition& place) {
  RefCountedObjPtr<NetGuestFile> const guest = FindGuest(call);
  HBKey<15> records;
  records.Concat(table, KItems);
  std::vector<HBKey<30>> wanted;
  HBKey<255> row;
  for (place.GetBegin(); place.GetNext(row) != HBPosition::kNoNode;) {
    if (row.Length() < 30) wanted.emplace_back(row);
  }
  place.DeleteBelow();
  HBPosition nodes;
  KeptBack kept(call, records);
  if (!guest || wanted.empty() || !MayGuestRead(call, records) ||
      !nodes.GetAnchor(guest->GetFileUser().GetMainFile(), records))
    return;
  NoteRead(*guest, records, wanted);
  PutTreesInOrder(place, WantedNodes(nodes, wanted, kept).CopyShort());
  if (!kept.HasTaken()) return;
  kept.Note();
  place.PutSwapped(KKeptBack, CountEdits(*guest->GetFileUser().GetMainFile()));
}

void RCDownloadList::PerformOperation() {
  RefCountedObjPtr<NetGuestFile> const guest = FindGuest(*this);
  std::vector<HBKey<30>> wanted = ReadWanted();
  // Whoever was put out meanwhile would take what he doesn't get for what isn't there.
  auto const keepBack = [&] { mResult = FindGuest(*this) ? kErrorAccessDenied : kErrorFileClosed; };
  if (!guest) return keepBack();
  HBKey<255> table(KNull);
  HBKey<255> part(KNull);
  if (!mParent.IsEmpty()) mParent.Extract(table, 1);
  if (mParent.SubKeyCount() == 2) mParent.Extract(part, 2);
  bool const areRecords = part == KItems && table.IsValidSerialKey() && IsBaseTableKey(table);
  if (!areRecords && !KeptBack::IsHarmless(mParent) && !KeptBack(*this, mParent).IsNothing())
    return keepBack();
  if (!MayGuestRead(*this, mParent)) {  // but for those that he has made
    keepBack();
    DBTempRidList own;
    if (areRecords) AddOwnRows(*this, table, own);
    std::erase_if(wanted, [&](HBKey<30> const& key) {
      return !key.IsValidSerialKey() || !own.IsSet(HBSerialKey<9>(key));
    });
    if (wanted.empty()) return;
  }
  guest->GetNews().Follow(mParent);
  NoteRead(*guest, mParent, wanted);
  HBPosition nodes;
  KeptBack kept(*this, areRecords ? mParent : HBKey<255>(KNull));
  bool const isThere = nodes.GetAnchor(guest->GetFileUser().GetMainFile(), mParent);
  if (isThere && SecretNodes::MayLieBelow(mParent)) {
    mTransfer = std::make_shared<HBTempPosition>();
    for (HBKey<30> const& key : wanted) mTransfer->CopyFrom(nodes, key, 0, nullptr);
    SecretNodes::Hide(*mTransfer, mParent);
  } else if (isThere) {
    mTransfer = WantedNodes(nodes, wanted, kept).Copy(mNodesBack);
  }
  if (kept.HasTaken()) {
    kept.Note();
    keepBack();  // he asks again when he may have more
  }
  if (!guest->GetFileUser().GetMainFile()->IsOpen())
    mResult = kErrorFileClosed;  // and what is not here may be there
}

// In ascending order, as they have come.
std::vector<HBKey<30>> RCDownloadList::ReadWanted() {
  std::vector<HBKey<30>> wanted;
  HBKey<255> key;
  auto const add = [&] {
    if (key.Length() < 30) wanted.emplace_back(key);
  };
  std::string const nodes = mNodesCome.value_or(std::string());
  auto const* const bytes = reinterpret_cast<unsigned char const*>(nodes.data());
  for (std::size_t at = 0; at < nodes.size(); at += HNode::SizeOfTree(bytes + at, nodes.size() - at)) {
    HNode(bytes + at).GetKey(key);
    add();
  }
  std::shared_ptr<HBPosition> const list = std::exchange(mTransfer, nullptr);
  if (list) list->GetBegin();
  while (list && list->GetNext(key) != HBPosition::kNoNode) add();
  return wanted;
}

}  // namespace Velmar
