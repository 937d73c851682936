#include "vaultine/remote/HostedCopy.h"

#include "DBIndexTree.h"
#include "support/Clock.h"
#include "support/Debug.h"
#include "vaultine/index/NeedsIndex.h"
#include "vaultine/locks/AskPatiently.h"
#include "vaultine/remote/GuestContainers.h"
#include "vaultine/remote/HostedPlaces.h"
#include "vaultine/remote/HostedTurns.h"

namespace Velmar {

bool HostedCopy::Supply(HBAbstractKey const& path, std::uint64_t before) {
  std::uint64_t const losses = mLosses;
  return Bring(path, before) || HasNextHost(losses);
}

// What can't come any more is missing only while the file is closed for that.
void HostedCopy::Lose(Error const& error) {
  if (error != kErrorAccessDenied) ++mLosses;
  mHost.Lost(error);
}

// Whoever has asked in vain follows news before he goes on, and others may have found the next host by then: that one has it.
bool HostedCopy::HasNextHost(std::uint64_t losses) const { return mLosses != losses && mFile.IsOpen(); }

bool HostedCopy::Bring(HBAbstractKey const& path, std::uint64_t before) {
  if (OnlyLooking::IsOn()) return false;
  Where const where = Locate(path);
  switch (where.kind) {
    case Where::kNowhere:
      return false;
    case Where::kContainer:
      return BringPlace(where.place, before, true);
    case Where::kTable:
      return BringPlace(PathOf(where.table, KCatalog), before);
    case Where::kRecords:
      return MakeRecords(where.table);
    case Where::kRecord:
      return BringRow(where.table, where.row, before, nullptr) != kNothing;
    case Where::kPlace:
      return BringPlace(where.place, before) && !ComesInVain(where.place);
  }
  return false;
}

// The way to a table's records, where there are some. In an empty table it would look like one.
bool HostedCopy::MakeRecords(HBSerialKey<5> const& table) {
  if (mFile.GetMasterRecList(table).IsClear()) return false;
  OnlyLooking const looking;
  HBPosition().SetAnchor(HBPosition(&mFile, KNull), PathOf(table, KItems));
  return mFile.IsOpen();
}

HBSupplier::Found HostedCopy::SupplyTree(HBAbstractKey const& path, std::uint64_t before,
                                         std::string& nodes) {
  Where const where = Locate(path);
  bool const isRecord = where.kind == Where::kRecord && path.SubKeyCount() == where.place.SubKeyCount();
  if (isRecord && !OnlyLooking::IsOn()) {
    std::uint64_t const losses = mLosses;
    Found const found = BringRow(where.table, where.row, before, &nodes);
    return found == kNothing && HasNextHost(losses) ? kElsewhere : found;
  }
  return Supply(path, before) ? kElsewhere : kNothing;
}

// Edits come into place in a moment. What follows from one that takes longer is told when it has ended.
Error HostedCopy::AskForPlace(std::function<Error(bool evenIfLocked)> const& ask) {
  constexpr std::int64_t kUsual = 2;  // seconds
  MicroTick const start = MicroTick::CurrentTick();
  return AskPatiently([&] { return ask(start.DiffCurrentMicroSecs() >= kUsual * 1000000); });
}

// A container is only made, for whoever wants to go through it to a place that may come.
bool HostedCopy::BringPlace(Place const& place, std::uint64_t before, bool isContainer) {
  for (;;) {
    {
      std::unique_lock lock(mMutex);
      auto const isMine = [&] {
        auto const moving = mMoving.find(place);
        return moving != mMoving.end() && moving->second.mover.IsThis();
      };
      if (isMine()) return false;  // it is being written
      if (!mThere.contains(place)) AssertMayAsk();
      WaitForTurn(lock, [&](bool mayBegin) {
        return mThere.contains(place) || (mayBegin && !mMoving.contains(place));
      });
      if (auto const found = mThere.find(place); found != mThere.end()) return found->second > before;
      mMoving[place] = {};
    }
    OwnWork const work;
    HBPosition::NodeState state = isContainer ? HBPosition::kBranchNode : HBPosition::kNoNode;
    Error error;
    bool givesWay = false;
    for (bool isWhole = false; !isWhole && !givesWay;) {
      HBTempPosition now;
      auto const ask = [&](bool evenIfLocked) {
        Error const answer = mHost.Download(place, now, state, evenIfLocked);
        givesWay = HasLeft(place) || (answer == kErrorLockConflict && GiveWay(place));
        return givesWay ? Error() : answer;
      };
      if (!isContainer && error == 0) error = AskForPlace(ask);
      if (error != 0) Lose(error);  // before somebody can begin to bring the next host
      // A host who has gone back to an older copy of his file may make that picture yet.
      bool const mayCome = state == HBPosition::kNoNode && GuestContainers::IsEntry(place);
      isWhole = !givesWay && Put(place, error == 0 && !mayCome ? &now : nullptr, isContainer);
      if (!isWhole && !givesWay && !now.IsValid(true)) error = kErrorReadWrite;
    }
    if (givesWay) continue;
    DebugPrint(43) << "HostedCopy " << place.KeyToText() << " error " << error.GetCode();
    return error == 0 && state != HBPosition::kNoNode;
  }
}

// Others may commit faster than an index comes, and whoever wants it would wait until they stop. So he does without, and knows by the count
// of drops that it isn't missing.
bool HostedCopy::ComesInVain(Place const& place) {
  constexpr std::uint32_t kMost = 5;
  std::lock_guard const lock(mMutex);
  if (!IsIndex(place) || NeedsIndex::IsHere()) return false;
  if (mThere.contains(place)) {
    mVain.erase(place);
    return false;
  }
  if (++mVain[place] < kMost) return false;
  DBIndexTree::CountDrop();
  return true;
}

// Whoever has locked a place at the host may be an editor here, who waits until nothing comes any more.
bool HostedCopy::GiveWay(Place const& place) {
  std::lock_guard const lock(mMutex);
  if (mWaitingEditors == 0 || mEdits != 0) return false;
  mMoving.erase(place);
  mChanged.notify_all();
  return true;
}

// False: it has changed while it came, and nobody finds it as it was, or is lost. Null: it can't come.
bool HostedCopy::Put(Place const& place, HBPosition const* now, bool isContainer) {
  HBFile* const aside = now ? now->GetFilePtr() : nullptr;
  OnlyLooking const looking;  // who holds the file must wait for nothing that others bring or forget
  HBFile::ReadWriteGrab(&mFile, aside);
  bool isOutdated = false;
  {
    std::lock_guard const lock(mMutex);
    isOutdated = now && std::exchange(mMoving[place].isOutdated, false);
    if (isOutdated && IsIndex(place)) {
      now = nullptr;  // and so may the next one be: whoever wants it asks again, or does without
      isOutdated = false;
    }
    if (!isOutdated) {
      // Whoever looks for it waits for the file. The list of a table's records he makes himself when it can't come: an empty one, which
      // is compared with the next host's.
      if (now || IsRecordList(place)) mThere[place] = CountArrivals() + 1;
      mMoving.erase(place);
      ++mChanges;
      CountArrival();
      mChanged.notify_all();
    }
  }
  HBPosition root(&mFile, KNull);
  if (!isOutdated && isContainer) HBPosition().SetAnchor(root, place);
  if (!isOutdated && !isContainer && now) root.CopyFrom(*now, place, place, 0, nullptr);
  if (!isOutdated && !isContainer && aside && !aside->IsOpen()) {
    // A full disk has taken it before all was here.
    root.Delete(place);
    std::lock_guard const lock(mMutex);
    mThere.erase(place);
    mMoving[place] = {};
    isOutdated = true;
  }
  HBFile::ReadWriteRelease(&mFile, aside);
  return !isOutdated;
}

}  // namespace Velmar
