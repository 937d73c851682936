#include "vaultine/remote/HostedCopy.h"

#include <algorithm>

#include "DBIndexTree.h"
#include "DBKeys.h"
#include "DBRidList.h"
#include "support/Debug.h"
#include "support/LockOrder.h"
#include "support/Thread.h"
#include "vaultine/btree/FileLock.h"
#include "vaultine/remote/RCDownload.h"
#include "vaultine/schema/RowKey.h"
#include "vaultine/storage/HPage.h"

namespace Velmar {

// --- Rows that are here ------------------------------------------------------------------------------------

std::uint64_t HeldRows::FindEnd(std::uint64_t row) const noexcept {
  auto const next = mRuns.upper_bound(row);
  return next != mRuns.begin() && std::prev(next)->second >= row ? std::prev(next)->second : 0;
}

void HeldRows::Add(std::uint64_t first, std::uint64_t last) {
  auto next = mRuns.upper_bound(first);
  if (next != mRuns.begin() && std::prev(next)->second + 1 >= first) {
    --next;
    first = next->first;
  }
  while (next != mRuns.end() && next->first <= last + 1) {
    last = std::max(last, next->second);
    next = mRuns.erase(next);
  }
  mRuns.emplace_hint(next, first, last);
}

bool HeldRows::Remove(std::uint64_t row) {
  auto const next = mRuns.upper_bound(row);
  if (next == mRuns.begin() || std::prev(next)->second < row) return false;
  auto const run = std::prev(next);
  std::uint64_t const last = run->second;
  if (last > row) mRuns.emplace_hint(next, row + 1, last);
  if (run->first == row) {
    mRuns.erase(run);
  } else {
    run->second = row - 1;
  }
  return true;
}

// --- Places ------------------------------------------------------------------------------------------------

namespace {

constexpr std::uint64_t kLastRow = DBBitmap::kEndRow - 1;
constexpr std::uint32_t kMostAtOnce = 2000;
constexpr int kMostAhead = 5;  // others may go on editing definitions

bool HasItems(HBAbstractKey const& path, int at) {
  HBKey<255> part(KNull);
  if (path.SubKeyCount() >= at) path.Extract(part, at);
  return part == KItems;
}

struct Where {
  enum Kind {
    kNowhere,    // not the host's
    kContainer,  // of places
    kTable,
    kRecords,
    kRecord,
    kPlace
  } kind = kNowhere;
  HBKey<30> place = KNull;
  HBSerialKey<5> table = KUnknown;  // of records
  std::uint64_t row = 0;
};

HBKey<30> TakeFirst(HBAbstractKey const& path, int count) {
  HBKey<30> first(KNull);
  HBKey<255> part;
  for (int i = 1; i <= count; ++i) {
    path.Extract(part, i);
    first.Append(part);
  }
  return first;
}

// How much comes at once: of a table each record, each index and each container by itself, all else of it in pieces that belong
// together. What is told of accounts before a login is a piece of its own.
Where Locate(HBAbstractKey const& path) {
  Where where;
  HBKey<255> first;
  HBKey<255> second(KNull);
  int const depth = path.SubKeyCount();
  if (depth == 0) return where;
  path.Extract(first, 1);
  if (first[2] == 0xFF) return where;  // temporary nodes
  bool const isTable = IsBaseTableKey(first) && !(first == KUnknown);
  if (depth > 1) path.Extract(second, 2);
  bool const areRecords = isTable && second == KItems;
  int const library = isTable ? 2 : 1;
  bool const isOfLibrary = (isTable ? second : first) == KLibrary;
  int const size = isOfLibrary ? library + 1 + HasItems(path, library + 1)
                   : isTable   ? 2 + (areRecords || second == KIndex)
                               : (first == KAccess ? 3 : 1);
  where.place = TakeFirst(path, std::min(size, depth));
  if (where.place == KNowhere) return {};  // longer than any that a sound host has
  if (isTable) where.table = HBSerialKey<5>(first);
  if (depth >= size) {
    where.kind = areRecords ? Where::kRecord : Where::kPlace;
  } else {
    where.kind = isTable && depth == 1 ? Where::kTable : areRecords ? Where::kRecords : Where::kContainer;
  }
  if (where.kind == Where::kRecord) {
    HBKey<255> row;
    path.Extract(row, 3);
    where.row = row.GetSerialKeyValue();
  }
  return where;
}

HBKey<30> PathOf(HBSerialKey<5> const& table, HBAbstractKey const& second) {
  HBKey<30> path;
  path.Concat(table, second);
  return path;
}

bool IsRecordList(HBAbstractKey const& place) {
  HBKey<255> second(KNull);
  if (place.SubKeyCount() > 1) place.Extract(second, 2);
  return IsBaseTableKey(place) && second == KMasterList;
}

struct Waiting {
  int depth = 0;
  bool isFollowing = false;
  std::vector<std::function<void()>> news;
};
thread_local Waiting tWaiting;

// Of what catalogs keep, rather than of records.
bool IsDefinition(HBAbstractKey const& place) {
  HBKey<255> part(KNull);
  if (IsBaseTableKey(place)) {
    place.Extract(part, 2);
    return !(part == KMasterList || part == KIndex || part == KLibrary);
  }
  place.Extract(part, 1);
  return !(part == KLibrary);
}

// All of it, which may be a single value.
std::string ReadPlace(HBPosition from, HBAbstractKey const& place) {
  constexpr std::size_t kMost = 64 << 20;
  unsigned char value[4096];
  BlobProxy blob(value, sizeof value);
  HBPosition::NodeState const state = from.Get(place, blob, true);
  std::string all(1, static_cast<char>(state));
  if (state == HBPosition::kLeafNode) all.append(reinterpret_cast<char const*>(value), blob.GetPosition());
  if (state == HBPosition::kBranchNode) from.ReadTree(place, all, kMost);
  return all;
}

}  // namespace

// While a thread brings or edits something it can't follow what comes along with the host's answers.
class HostedCopy::OwnWork {
public:
  OwnWork() { ++tWaiting.depth; }
  ~OwnWork() { End(); }
  OwnWork(OwnWork const&) = delete;
  OwnWork& operator=(OwnWork const&) = delete;
  // What comes while it follows the first waits for its turn: others may go on for long.
  static bool WillFollow() noexcept { return tWaiting.depth == 1 && !tWaiting.isFollowing; }
  static void End() {
    if (tWaiting.depth == 1 && !tWaiting.isFollowing) {
      tWaiting.isFollowing = true;
      while (!tWaiting.news.empty()) {
        std::vector<std::function<void()>> news;
        news.swap(tWaiting.news);
        tWaiting.depth = 0;  // it may have to bring something itself
        for (auto const& follow : news) follow();
        tWaiting.depth = 1;
      }
      tWaiting.isFollowing = false;
    }
    --tWaiting.depth;
  }
};

void HostedCopy::AfterOwnWork(std::function<void()> follow) {
  if (tWaiting.depth == 0 && !tWaiting.isFollowing) return follow();
  tWaiting.news.push_back(std::move(follow));
}

void HostedCopy::BeginOwnWork() noexcept { ++tWaiting.depth; }
void HostedCopy::EndOwnWork() { OwnWork::End(); }
bool HostedCopy::IsAtOwnWork() noexcept { return tWaiting.depth != 0; }

// --- What somebody misses ----------------------------------------------------------------------------------

bool HostedCopy::Supply(HBAbstractKey const& path, std::uint64_t before) {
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
      return BringPlace(where.place, before);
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
  if (isRecord && !OnlyLooking::IsOn()) return BringRow(where.table, where.row, before, &nodes);
  return Supply(path, before) ? kElsewhere : kNothing;
}

Error HostedCopy::AskPatiently(std::function<Error()> const& ask) {
  constexpr int kPause = 10;          // milliseconds
  constexpr std::int64_t kMost = 30;  // seconds, of which the host may wait some himself
  MicroTick const start = MicroTick::CurrentTick();
  for (;;) {
    Error const error = ask();
    if (error != kErrorLockConflict || start.DiffCurrentMicroSecs() >= kMost * 1000000) return error;
    Thread::Sleep(kPause);
  }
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
        return moving != mMoving.end() && moving->second.by == std::this_thread::get_id();
      };
      if (isMine()) return false;  // it is being written
      if (!mThere.contains(place)) AssertMayAsk();
      WaitForTurn(lock, [&](bool mayBegin) {
        return mThere.contains(place) || (mayBegin && !mMoving.contains(place));
      });
      if (auto const found = mThere.find(place); found != mThere.end()) return found->second > before;
      mMoving[place] = {std::this_thread::get_id()};
    }
    OwnWork const work;
    HBPosition::NodeState state = isContainer ? HBPosition::kBranchNode : HBPosition::kNoNode;
    Error error;
    bool givesWay = false;
    for (bool isWhole = false; !isWhole && !givesWay;) {
      HBTempPosition now;
      auto const ask = [&](bool evenIfLocked) {
        Error const answer = mHost.Download(place, now, state, evenIfLocked);
        givesWay = answer == kErrorLockConflict && GiveWay(place);
        return givesWay ? Error() : answer;
      };
      if (!isContainer) error = AskForPlace(ask);
      if (error != 0) mHost.Lost(error);  // before somebody can begin to bring the next host
      isWhole = !givesWay && Put(place, error == 0 ? &now : nullptr, isContainer);
    }
    if (givesWay) continue;
    DebugPrint(43) << "HostedCopy " << place.KeyToText() << " error " << error.GetCode();
    return error == 0 && state != HBPosition::kNoNode;
  }
}

// Whoever has locked a place at the host may be an editor here, who waits until nothing comes any more.
bool HostedCopy::GiveWay(Place const& place) {
  std::lock_guard const lock(mMutex);
  if (mWaitingEditors == 0 || mEdits != 0) return false;
  mMoving.erase(place);
  mChanged.notify_all();
  return true;
}

// False: it has changed while it came, and nobody finds it as it was. Null: it can't come.
bool HostedCopy::Put(Place const& place, HBPosition const* now, bool isContainer) {
  HBFile* const aside = now ? now->GetFilePtr() : nullptr;
  OnlyLooking const looking;  // who holds the file must wait for nothing that others bring or forget
  HBFile::ReadWriteGrab(&mFile, aside);
  bool isOutdated = false;
  {
    std::lock_guard const lock(mMutex);
    isOutdated = now && std::exchange(mMoving[place].isOutdated, false);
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
  HBFile::ReadWriteRelease(&mFile, aside);
  return !isOutdated;
}

// --- Records -----------------------------------------------------------------------------------------------

// Whoever brings a place needs the file for a moment. Others who had it and waited for the place would wait for ever; an editor has
// the copy for himself.
void HostedCopy::AssertMayAsk() const {
  if (mEditor != std::this_thread::get_id()) LockOrder::AssertMayWait();
}

bool HostedCopy::IsMine(HBSerialKey<5> const& table) {
  return std::any_of(mMovingRows.begin(), mMovingRows.end(), [&](MovingRows const& rows) {
    return rows.table == table && rows.by == std::this_thread::get_id();
  });
}

std::uint64_t HostedCopy::CountNews(HBSerialKey<5> const& table) {
  std::lock_guard const lock(mMutex);
  return mTables[table].news;
}

bool HostedCopy::HasNews(HBSerialKey<5> const& table, std::uint64_t since) {
  std::lock_guard const lock(mMutex);
  Table const& known = mTables[table];
  return known.news != since || known.following != 0;
}

bool HostedCopy::IsMoving(HBSerialKey<5> const& table, std::uint64_t first, std::uint64_t last,
                          bool isWritten) const {
  return std::any_of(mMovingRows.begin(), mMovingRows.end(), [&](MovingRows const& rows) {
    return rows.table == table && rows.first <= last && rows.last >= first && rows.isWritten >= isWritten;
  });
}

namespace {

// What lies below the node of a record, if it has come.
std::optional<std::string_view> FindRow(std::string_view trees, std::uint64_t row) {
  HBSerialKey<9> const wanted(row);
  HBKey<255> key;
  auto const* const bytes = reinterpret_cast<unsigned char const*>(trees.data());
  for (std::size_t at = 0; at < trees.size();) {
    HNode const node(bytes + at);
    std::uint32_t const size = HNode::SizeOfTree(node.Bytes(), trees.size() - at);
    node.GetKey(key);
    if (key == wanted) {
      std::uint32_t const head = node.Size() + 1;  // with the begin of its list
      return node.HasChildren() ? trees.substr(at + head, size - head - 1) : std::string_view();
    }
    at += size;
  }
  return std::nullopt;
}

std::string RemoveRows(std::string_view trees, std::set<std::uint64_t> const& rows) {
  std::string left;
  auto const* const bytes = reinterpret_cast<unsigned char const*>(trees.data());
  for (std::size_t at = 0; at < trees.size();) {
    HNode const node(bytes + at);
    std::uint32_t const size = HNode::SizeOfTree(node.Bytes(), trees.size() - at);
    HBKey<255> key;
    node.GetKey(key);
    if (!rows.contains(key.GetSerialKeyValue())) left += node.GetBytes(size);
    at += size;
  }
  return left;
}

}  // namespace

// The longer somebody goes from one record to the next, the more come along. Who jumps about gets each by itself.
std::uint32_t HostedCopy::CountAhead(HBSerialKey<5> const& table, std::uint64_t row) {
  constexpr std::uint32_t kFirst = 25;
  constexpr std::uint32_t kFewPieces = 4;
  constexpr std::uint32_t kManyPieces = 64;
  Table& known = mTables[table];
  if (known.ahead == 0 || (known.next == row && known.ahead == 1)) {
    known.ahead = kFirst;
  } else {
    known.ahead = known.next == row ? std::min(2 * known.ahead, kMostAtOnce) : 1;
  }
  known.pieces = known.ahead == kMostAtOnce ? std::clamp(4 * known.pieces, kFewPieces, kManyPieces) : 0;
  known.left = known.pieces;
  return known.ahead;
}

// Others may change it as fast as it comes. Whoever wants all of it gets it as it was at the host when he asked.
HBSupplier::Found HostedCopy::BringRow(HBSerialKey<5> const& table, std::uint64_t row, std::uint64_t before,
                                       std::string* nodes) {
  std::uint32_t ahead = 0;
  std::uint64_t news = 0;
  {
    std::unique_lock lock(mMutex);
    if (IsMine(table)) return kNothing;  // it is being written
    if (mTables[table].held.FindEnd(row) == 0) AssertMayAsk();
    WaitForTurn(lock, [&](bool mayBegin) { return mayBegin && !IsMoving(table, row, row); });
    if (mTables[table].held.FindEnd(row) != 0) return CountArrivals() != before ? kElsewhere : kNothing;
    ahead = CountAhead(table, row);
    news = mTables[table].news;
  }
  DBRidList& all = mFile.GetMasterRecList(table);
  if (!all.IsSet(HBSerialKey<9>(row))) return kNothing;  // a new one of somebody here
  Arrival come;
  if (!BringFrom(table, row, ahead, news, come)) return kNothing;
  if (come.isAhead) return kElsewhere;
  if (come.nodes.place) {  // they are long: half as many are enough the next time
    std::lock_guard const lock(mMutex);
    mTables[table].ahead = std::max(ahead / 4, 2u);
  } else if (ahead == kMostAtOnce) {
    ReadAhead(table);
  }
  if (std::optional<std::string_view> const found = FindRow(come.nodes.trees, row)) {
    if (!nodes) return kElsewhere;
    *nodes += *found;
    return kHere;
  }
  bool const wasAsked = std::binary_search(come.asked.begin(), come.asked.end(), row);
  if (!wasAsked || (come.nodes.place && come.nodes.place->NodeExists(HBSerialKey<9>(row)))) return kElsewhere;
  if (come.isKeptBack) return kNothing;
  // News of several calls may overtake each other: one that is gone may have come into the list again.
  all.Remove(HBSerialKey<9>(row));
  return kNothing;
}

// So many, the first of them in this row or behind it.
bool HostedCopy::BringFrom(HBSerialKey<5> const& table, std::uint64_t row, std::uint32_t count,
                           std::uint64_t news, Arrival& come) {
  DBRidListIter following(mFile.GetMasterRecList(table));
  following.GotoRid(HBSerialKey<9>(row - 1));
  HBSerialKey<9> next;
  while (come.asked.size() < count && following.NextRid(next)) come.asked.push_back(next.GetValue());
  if (come.asked.empty()) return false;
  // Who changes the list holds it while he takes the mutex.
  come.after = following.NextRid(next) ? next.GetValue() : 0;
  return BringRows(table, come.asked.back(), news, come);
}

// Whoever goes through many records finds the next ones there: they come while he looks at these, several pieces at a time.
void HostedCopy::ReadAhead(HBSerialKey<5> const& table) {
  if (!mAhead.Start()) return;
  for (unsigned i = 0; i < kPiecesAtOnce; ++i) {
    mAhead.Post([this, table] {
      while (BringNext(table)) {
      }
    });
  }
}

// False when there is no more to come. Records that are as large as that are not read far ahead.
bool HostedCopy::BringNext(HBSerialKey<5> const& table) {
  Arrival come;
  std::uint64_t news = 0;
  {
    std::lock_guard const lock(mMutex);
    Table const& known = mTables[table];
    if (known.left != 0) come.ahead = known.next;
    news = known.news;
  }
  return come.ahead != 0 && BringFrom(table, come.ahead, kMostAtOnce, news, come) && !come.nodes.place;
}

void HostedCopy::EndReadingAhead() {
  {
    std::lock_guard const lock(mMutex);
    for (auto& [table, known] : mTables) known.left = 0;
  }
  mAhead.End(true);
}

bool HostedCopy::BringRows(HBSerialKey<5> const& table, std::vector<std::uint64_t> rows, std::uint64_t last,
                           std::uint64_t news) {
  Arrival come;
  come.asked = std::move(rows);
  return BringRows(table, last, news, come);
}

// Those that are asked for, in ascending order, but for what is here. There were no others between them, nor up to the last number,
// when there had been so many news; 0: there may be.
bool HostedCopy::BringRows(HBSerialKey<5> const& table, std::uint64_t last, std::uint64_t news,
                           Arrival& come) {
  std::vector<std::uint64_t>& rows = come.asked;
  std::list<MovingRows>::iterator moving;
  {
    std::unique_lock lock(mMutex);
    std::uint64_t const end = std::max(last, rows.back());
    AssertMayAsk();
    WaitForTurn(lock, [&](bool mayBegin) { return mayBegin && !IsMoving(table, rows.front(), end); });
    Table& known = mTables[table];
    if (come.ahead != 0 && (known.left == 0 || known.next != come.ahead)) return true;  // others have begun
    if (come.ahead != 0) --known.left;
    mMovingRows.push_front({table, rows.front(), end, std::this_thread::get_id()});
    moving = mMovingRows.begin();
    if (known.news != news || known.following != 0) last = 0;
    std::erase_if(rows, [&](std::uint64_t row) { return known.held.FindEnd(row) != 0; });
    if (come.after && (come.ahead != 0 || !rows.empty())) known.next = *come.after;
  }
  OwnWork const work;
  Error error;
  std::uint32_t edits = 0;
  if (!rows.empty()) {
    error = AskPatiently([&] { return mHost.DownloadRows(PathOf(table, KItems), rows, come.nodes, edits); });
    DebugPrint(43) << "HostedCopy " << table.KeyToText() << " " << rows.size() << " rows from "
                   << rows.front() << " error " << error.GetCode();
  }
  if (error != 0 && error != kErrorAccessDenied) mHost.Lost(error);  // as above
  std::unique_lock lock(mMutex);
  if (error == kErrorAccessDenied) {  // so much as he gives is all that there is for us
    Table& known = mTables[table];
    known.isKeptBack = come.isKeptBack = true;
    come.isAhead = OwnWork::WillFollow() && !HasEdits(edits) && known.timesAhead < kMostAhead;
    known.timesAhead = come.isAhead ? known.timesAhead + 1 : 0;
    error = 0;
  }
  // What has changed while it came is missing still.
  bool const stays = error == 0 && !moving->isAllOutdated && !come.isAhead;
  if (error == 0 && !rows.empty()) {
    moving->isWritten = true;
    ++mComings;
    ++mChanges;
    lock.unlock();
    // To ask for the list of records now could mean to wait for somebody who waits for these.
    OnlyLooking const looking;
    HBPosition records;
    records.SetAnchor(HBPosition(&mFile, KNull), PathOf(table, KItems));
    if (stays) PutRows(records, come.nodes, moving->outdated);
    lock.lock();
  }
  HeldRows& held = mTables[table].held;
  if (stays && last != 0) held.Add(moving->first, last);
  for (std::uint64_t const row : rows) {
    if (stays && last == 0) held.Add(row, row);
  }
  for (std::uint64_t const row : moving->outdated) held.Remove(row);
  mMovingRows.erase(moving);
  CountArrival();
  mChanged.notify_all();
  return error == 0;
}

void HostedCopy::TakeRows(HBSerialKey<5> const& table, std::uint64_t news, HBPosition const& come) {
  if (!HasList(table)) return;
  DBRidList& all = mFile.GetMasterRecList(table);
  std::vector<std::uint64_t> rows;
  HBPosition from(come);
  HBKey<255> row;
  std::string trees;
  bool isKeptBack = false;  // in part
  for (HBPosition::NodeState state; (state = from.GetNext(row)) != HBPosition::kNoNode;) {
    if (row == KKeptBack) {
      std::uint32_t edits = 0;
      HBPosition(come).GetSwapped(KKeptBack, edits);
      if (!HasEdits(edits)) return;
      isKeptBack = true;
      continue;
    }
    // News of a record that isn't in the list are on their way.
    if (state != HBPosition::kBranchNode || !row.IsValidSerialKey() || !all.IsSet(HBSerialKey<9>(row)))
      return;
    rows.push_back(row.GetSerialKeyValue());
    HNode::OpenList(trees, HSubKey(row.GetKeyString() + 1));
    from.ReadTree(row, trees, SIZE_MAX);
    HNode::CloseList(trees);
  }
  if (rows.empty()) return;
  std::set<std::uint64_t> known;
  std::list<MovingRows>::iterator moving;
  {
    std::lock_guard const lock(mMutex);
    Table& there = mTables[table];
    if (there.news != news || there.following != 0 || !MayBegin() ||
        IsMoving(table, rows.front(), rows.back()))
      return;
    for (std::uint64_t const each : rows) {
      if (there.held.FindEnd(each) != 0) known.insert(each);
    }
    if (known.size() == rows.size()) return;
    there.isKeptBack = there.isKeptBack || isKeptBack;
    mMovingRows.push_front({table, rows.front(), rows.back(), std::this_thread::get_id(), true});
    moving = mMovingRows.begin();
    ++mComings;
    ++mChanges;
  }
  {
    OnlyLooking const looking;
    HBPosition records;
    records.SetAnchor(HBPosition(&mFile, KNull), PathOf(table, KItems));
    PutTreesInOrder(records, known.empty() ? trees : RemoveRows(trees, known));
  }
  std::lock_guard const lock(mMutex);
  for (std::uint64_t const each : rows) mTables[table].held.Add(each, each);
  mMovingRows.erase(moving);
  CountArrival();
  mChanged.notify_all();
}

void HostedCopy::PutRows(HBPosition& records, HBLooseNodes const& come,
                         std::set<std::uint64_t> const& outdated) {
  if (come.place) {
    HBPosition from(*come.place);
    HBKey<255> row;
    for (from.GetBegin(); from.GetNext(row) != HBPosition::kNoNode;) {
      if (!outdated.contains(row.GetSerialKeyValue())) records.CopyFrom(*come.place, row, 0, nullptr);
    }
  } else if (outdated.empty()) {
    PutTreesInOrder(records, come.trees);
  } else {
    PutTreesInOrder(records, RemoveRows(come.trees, outdated));
  }
}

void HostedCopy::SupplyBelow(HBAbstractKey const& path) {
  if (!OnlyLooking::IsOn() && path.SubKeyCount() == 2) SupplyRows(path, 1, SIZE_MAX);
}

void HostedCopy::SupplyRows(HBAbstractKey const& path, std::uint64_t first, std::size_t most) {
  Where const where = Locate(path);
  if (where.kind != Where::kRecords) return;
  HBSerialKey<5> const& table = where.table;
  auto const findEnd = [&](std::uint64_t row) {
    std::lock_guard const lock(mMutex);
    return IsMine(table) ? kLastRow : mTables[table].held.FindEnd(row);
  };
  first = std::max<std::uint64_t>(first, 1);
  std::uint64_t const news = CountNews(table);  // first: what is here now may go
  std::uint64_t end = findEnd(first);           // of those that are here
  if (end == kLastRow) return;
  DBRidListIter all(mFile.GetMasterRecList(table));
  all.GotoRid(HBSerialKey<9>(first - 1));
  std::vector<std::uint64_t> rows;
  HBSerialKey<9> next;
  bool hasMore = true;
  while (most-- > 0 && (hasMore = all.NextRid(next))) {
    std::uint64_t const row = next.GetValue();
    if (row <= end || (end = findEnd(row)) != 0) continue;
    rows.push_back(row);
    if (rows.size() < kMostAtOnce) continue;
    std::uint64_t const last = rows.back();
    if (!BringRows(table, std::exchange(rows, {}), last, news)) return;
  }
  if (!hasMore) {
    // From here on nothing is missing, until somebody tells of a new one.
    if (rows.empty()) rows.push_back(first);
    BringRows(table, std::move(rows), kLastRow, news);
  } else if (!rows.empty()) {
    std::uint64_t const last = rows.back();
    BringRows(table, std::move(rows), last, news);
  }
}

void HostedCopy::SupplyRows(HBAbstractKey const& path, std::span<std::uint64_t const> rows) {
  Where const where = Locate(path);
  if (where.kind != Where::kRecords || rows.empty()) return;
  std::vector<std::uint64_t> missing;
  {
    std::lock_guard const lock(mMutex);
    HeldRows const& held = mTables[where.table].held;
    std::copy_if(rows.begin(), rows.end(), std::back_inserter(missing),
                 [&](std::uint64_t row) { return held.FindEnd(row) == 0; });
  }
  if (missing.empty()) return;
  DBRidList& all = mFile.GetMasterRecList(where.table);
  std::erase_if(missing, [&](std::uint64_t row) { return !all.IsSet(HBSerialKey<9>(row)); });
  for (std::size_t at = 0; at < missing.size(); at += kMostAtOnce) {
    auto const from = missing.begin() + static_cast<std::ptrdiff_t>(at);
    std::size_t const count = std::min<std::size_t>(kMostAtOnce, missing.size() - at);
    if (!BringRows(where.table, {from, from + static_cast<std::ptrdiff_t>(count)}, 0, 0)) return;
  }
}

// Who asks of record after record soon has asked for as much as an index is.
bool HostedCopy::ShouldAsk(HBAbstractKey const& path) {
  constexpr std::uint32_t kMostQuestions = 500;
  Where const where = Locate(path);
  if (where.kind == Where::kNowhere) return false;
  std::lock_guard const lock(mMutex);
  if (where.kind == Where::kRecords) return mTables[where.table].held.FindEnd(1) != kLastRow;
  return !mThere.contains(where.place) && ++mAsked[where.place] <= kMostQuestions;
}

std::size_t HostedCopy::CountMissing(HBAbstractKey const& path, std::span<std::uint64_t const> rows) {
  std::lock_guard const lock(mMutex);
  HeldRows const& held = mTables[Locate(path).table].held;
  return static_cast<std::size_t>(
      std::count_if(rows.begin(), rows.end(), [&](std::uint64_t row) { return held.FindEnd(row) == 0; }));
}

// --- Edits -------------------------------------------------------------------------------------------------

// Editors go first, but one may follow the other for as long as somebody edits definitions at the host. So each of them lets those
// begin who waited before the last one ended.
template <class IsReady>
void HostedCopy::WaitForTurn(std::unique_lock<std::mutex>& lock, IsReady const& isReady) {
  std::uint64_t const ended = mEndedEdits;
  ++mWaitingOthers;
  mChanged.wait(lock, [&] { return isReady(MayBegin() || (mEdits == 0 && mEndedEdits != ended)); });
  --mWaitingOthers;
  if (mEndedEdits != ended && --mFirstOthers == 0) mChanged.notify_all();
}

void HostedCopy::BeginEdit() {
  std::unique_lock lock(mMutex);
  if (mEdits == 0 || mEditor != std::this_thread::get_id()) {
    ++mWaitingEditors;
    std::uint64_t const turn = mAskedEdits++;
    mChanged.wait(lock, [&] {
      return mEndedEdits == turn && mFirstOthers == 0 && mMoving.empty() && mMovingRows.empty();
    });
    --mWaitingEditors;
  }
  mEditor = std::this_thread::get_id();
  ++mEdits;
  ++tWaiting.depth;
}

void HostedCopy::EndEdit() {
  {
    std::lock_guard const lock(mMutex);
    if (--mEdits == 0) {
      mEditor = std::thread::id();
      mFirstOthers = mWaitingOthers;
      ++mEndedEdits;
      mChanged.notify_all();
    }
  }
  OwnWork::End();
}

// --- What the host tells -----------------------------------------------------------------------------------

// Nobody misses meanwhile what is only about to come anew.
bool HostedCopy::FollowSchema(std::optional<std::uint32_t> edits) {
  BeginEdit();
  std::uint64_t const told = mTold;
  bool const isOld = !edits || !HasEdits(*edits);  // another thread may have brought them meanwhile
  Error const error = isOld ? RefreshPlaces() : Error();
  if (error != 0) mHost.Lost(error);
  if (isOld) {
    mFile.TouchRights();
    mFile.TouchRecordStamp();
    if (error == 0) mFollowed = told;
  }
  EndEdit();
  return isOld;
}

// What catalogs keep. What of it is other at the host comes into its place in one change. Indexes and containers go, since they may
// be large. The caller has begun an edit.
Error HostedCopy::RefreshPlaces() {
  std::uint32_t const edits = mHost.CountEdits();
  std::vector<Place> places;
  std::vector<Place> large;
  {
    std::lock_guard const lock(mMutex);
    for (auto const& [place, arrival] : mThere) {
      if (Locate(place).kind != Where::kPlace || IsRecordList(place)) continue;
      (IsDefinition(place) ? places : large).push_back(place);
    }
  }
  for (Place const& place : large) Forget(place);
  std::vector<Place> gone;
  std::list<std::pair<Place, HBTempPosition>> others;
  for (Place const& place : places) {
    HBTempPosition& now =
        others.emplace_back(std::piecewise_construct, std::tuple(place), std::tuple()).second;
    HBPosition::NodeState state = HBPosition::kNoNode;
    Error const error = mHost.Download(place, now, state, false);
    if (error == kErrorLockConflict || error == kErrorAccessDenied) {
      // Whoever wants it waits until it has changed, or asks once somebody is logged in again.
      gone.push_back(place);
    } else if (error != 0) {
      return error;  // all stays as it was, and is compared with the next host
    } else if (ReadPlace(HBPosition(&mFile, KNull), place) == ReadPlace(now, place)) {
      others.pop_back();
    }
  }
  FollowRights();
  {
    std::lock_guard const lock(mMutex);
    for (Place const& place : gone) mThere.erase(place);
  }
  if (!others.empty()) {
    DBFile::SchemaChange const change(&mFile);
    HBPosition root(&mFile, KNull);
    for (auto const& [place, now] : others) root.CopyFrom(now, place, place, 0, nullptr);
  }
  mSeenEdits = edits;
  return 0;
}

void HostedCopy::FollowRights() {
  std::vector<HBSerialKey<5>> tables;
  {
    std::lock_guard const lock(mMutex);
    for (auto& [table, known] : mTables) {
      ++known.news;  // records that are coming along may lack something that he may see by now
      if (std::exchange(known.isKeptBack, false)) tables.push_back(table);
    }
  }
  for (HBSerialKey<5> const& table : tables) ForgetRows(table, {});
}

// From the moment when records or an index of theirs leave the copy until the list is right. Whoever goes by the list meanwhile doesn't
// know which others there are between his records, and who walks through the index finds nothing.
class HostedCopy::Following {
public:
  Following(HostedCopy& copy, HBSerialKey<5> const& table) : mCopy(copy), mTable(table) {
    std::lock_guard const lock(mCopy.mMutex);
    ++mCopy.mTables[mTable].following;
  }
  ~Following() {
    std::lock_guard const lock(mCopy.mMutex);
    Table& known = mCopy.mTables[mTable];
    --known.following;
    ++known.news;
    ++mCopy.mChanges;
  }
  Following(Following const&) = delete;
  Following& operator=(Following const&) = delete;

private:
  HostedCopy& mCopy;
  HBSerialKey<5> const mTable;
};

void HostedCopy::Forget(Place const& place) {
  std::optional<Following> following;
  if (IsBaseTableKey(place)) following.emplace(*this, HBSerialKey<5>(TakeFirst(place, 1)));
  std::unique_lock lock(mMutex);
  WaitForTurn(lock, [](bool mayBegin) { return mayBegin; });
  if (auto const moving = mMoving.find(place); moving != mMoving.end()) moving->second.isOutdated = true;
  if (mThere.erase(place) == 0) return;
  mMoving[place] = {std::this_thread::get_id()};
  lock.unlock();
  {
    FileLock const alone(&mFile);
    HBPosition(&mFile, KNull).Delete(place);
    if (!IsDefinition(place)) DBIndexTree::CountDrop();  // for whoever is reading it
  }
  lock.lock();
  mMoving.erase(place);
  mChanged.notify_all();
}

void HostedCopy::ForgetIndex(HBSerialKey<5> const& table, HBSerialKey<5> const& field) {
  Place place = PathOf(table, KIndex);
  place.Append(field);
  Forget(place);
}

// Changes of any record may have changed them.
void HostedCopy::ForgetIndexes(HBSerialKey<5> const& table) {
  Place const indexes = PathOf(table, KIndex);
  std::vector<Place> places;
  {
    std::lock_guard const lock(mMutex);
    std::erase_if(mAsked, [&](auto const& asked) { return asked.first.Contains(indexes); });
    for (auto at = mThere.upper_bound(indexes); at != mThere.end() && at->first.Contains(indexes); ++at)
      places.push_back(at->first);
    for (auto const& [place, moving] : mMoving) {
      if (place.Contains(indexes) && place.SubKeyCount() > 2) places.push_back(place);
    }
  }
  for (Place const& place : places) Forget(place);
  Place members = PathOf(table, KLibrary);
  members.Append(KIndex);
  Forget(members);
}

// Ascending rows; none: all.
void HostedCopy::ForgetRows(HBSerialKey<5> const& table, std::vector<std::uint64_t> rows) {
  bool const areAll = rows.empty();
  std::list<MovingRows>::iterator moving;
  {
    std::unique_lock lock(mMutex);
    std::uint64_t const last = areAll ? kLastRow : rows.back();
    WaitForTurn(lock, [&](bool mayBegin) {
      return mayBegin && !IsMoving(table, areAll ? 0 : rows.front(), last, true);
    });
    Table& known = mTables[table];
    ++known.news;
    ++mChanges;
    for (MovingRows& coming : mMovingRows) {
      if (!(coming.table == table)) continue;
      coming.isAllOutdated = coming.isAllOutdated || areAll;
      for (std::uint64_t const row : rows) {
        if (row >= coming.first && row <= coming.last) coming.outdated.insert(row);
      }
    }
    if (areAll) {
      known.held.Clear();
    } else {
      std::erase_if(rows, [&](std::uint64_t row) { return !known.held.Remove(row); });
      if (rows.empty()) return;
    }
    std::uint64_t const first = areAll ? 0 : rows.front();
    // Whoever has locked one and wants it gone, too, waits until it is: he would read it as it was.
    mMovingRows.push_front({table, first, areAll ? kLastRow : rows.back(), std::this_thread::get_id(), true});
    moving = mMovingRows.begin();
  }
  HBPosition root(&mFile, KNull);
  if (areAll) {  // the way to them stays, for whoever is reading them
    OnlyLooking const looking;
    FileLock const alone(&mFile);
    bool const exists = root.NodeExists(PathOf(table, KItems));
    root.Delete(PathOf(table, KItems));
    if (exists) HBPosition().SetAnchor(root, PathOf(table, KItems));
  }
  for (std::uint64_t const row : rows) root.Delete(RowKey(table, row));
  std::lock_guard const lock(mMutex);
  CountArrival();  // before a newer one can come, for those who have read some ahead
  mMovingRows.erase(moving);
  mChanged.notify_all();
}

// All sessions of this process hear of it as of each other. A record leaves before the list tells of it: so nobody takes one that
// is still to come for missing.
void HostedCopy::FollowRows(HBSerialKey<5> const& table, DBNotifyLists const& news, std::uint64_t number) {
  DBNotifyLists all = news;
  Following const following(*this, table);
  // Ranges that are full also tell of rows between them, to which nothing has happened.
  bool const areAll = news.truncated || news.allChanged || news.created.IsFull() || news.deleted.IsFull() ||
                      news.others.IsFull();
  std::uint64_t const told = mTold;
  if (areAll) {
    ForgetRows(table, {});
    if (Error const error = RefreshList(table, all); error != 0) return mHost.Lost(error);
    if (HasList(table) && mFile.GetMasterRecList(table).IsClear()) {
      BeginEdit();  // nobody brings the next record meanwhile
      if (mFile.GetMasterRecList(table).IsClear()) HBPosition(&mFile, KNull).Delete(PathOf(table, KItems));
      EndEdit();
    }
  } else {
    std::set<std::uint64_t> all;
    for (DBRowRanges const* const ranges : {&news.created, &news.changed, &news.deleted, &news.others})
      ranges->ForEachRow([&](HBSerialKey<9> const& row) { all.insert(row.GetValue()); });
    if (all.empty()) return;
    Rows rows;
    rows.all.assign(all.begin(), all.end());
    news.created.ForEachRow([&](HBSerialKey<9> const& row) { rows.created.push_back(row.GetValue()); });
    news.deleted.ForEachRow([&](HBSerialKey<9> const& row) { rows.deleted.push_back(row.GetValue()); });
    ForgetRows(table, rows.all);
    if (!ChangeList(table, rows, number)) return;
  }
  ForgetIndexes(table);
  DBTableChanges& changes = mFile.GetTableChanges(table);
  changes.Add(0, all);
  changes.CountCommit();
  mFile.TouchRecordStamp();
  if (!areAll) return;
  std::lock_guard const lock(mMutex);
  std::uint64_t& followed = mTables[table].followed;
  followed = std::max(followed, told);
}

bool HostedCopy::HasFollowed(HBSerialKey<5> const& table, std::uint64_t told) {
  std::lock_guard const lock(mMutex);
  return told <= mTables[table].followed;
}

void HostedCopy::FollowOwn(HBSerialKey<5> const& table, Rows const& rows) {
  if (rows.all.empty()) return;
  Following const following(*this, table);
  ForgetRows(table, rows.all);
  ChangeList(table, rows, kNow);
  ForgetIndexes(table);
  mFile.GetTableChanges(table).CountCommit();
  mFile.TouchRecordStamp();
}

// News of several calls may overtake each other. But no record has the number of one that is gone, unless the next host has begun with
// nothing and gives it out anew. False: a former host has told them, and they came too late.
bool HostedCopy::ChangeList(HBSerialKey<5> const& table, Rows const& rows, std::uint64_t number) {
  DBRidList* const list = HasList(table) ? &mFile.GetMasterRecList(table) : nullptr;
  if (list) list->Grab();
  std::vector<std::uint64_t> created = rows.created;
  std::unique_lock lock(mMutex);
  bool const isOfThisHost = number > mToldBefore;
  if (isOfThisHost) {
    Table& known = mTables[table];
    for (std::uint64_t const row : rows.deleted) known.gone.Add(row, row);
    std::erase_if(created, [&](std::uint64_t row) { return known.gone.FindEnd(row) != 0; });
    if (known.isRefreshed) known.come.insert(known.come.end(), created.begin(), created.end());
  }
  lock.unlock();
  if (list && isOfThisHost) {
    if (!created.empty()) list->Add(created);
    for (std::uint64_t const row : rows.deleted) list->Remove(HBSerialKey<9>(row));
  }
  if (list) list->Release();
  return isOfThisHost;
}

// Whether the list of all records is here; one that is coming has them all when it is.
bool HostedCopy::HasList(HBSerialKey<5> const& table) {
  Place const place = PathOf(table, KMasterList);
  std::unique_lock lock(mMutex);
  mChanged.wait(lock, [&] { return !mMoving.contains(place); });
  return mThere.contains(place);
}

// Others keep the list itself: so it gets what it lacks and loses what is gone.
Error HostedCopy::RefreshList(HBSerialKey<5> const& table, DBNotifyLists& differences) {
  Place const place = PathOf(table, KMasterList);
  if (!HasList(table)) return 0;
  DBRidList& all = mFile.GetMasterRecList(table);
  {
    std::unique_lock lock(mMutex);
    WaitForTurn(lock, [&](bool mayBegin) { return mayBegin && !mMoving.contains(place); });
    mMoving[place] = {std::this_thread::get_id()};
    mTables[table].isRefreshed = true;
  }
  OwnWork const work;
  HBTempPosition now;
  HBPosition::NodeState state = HBPosition::kNoNode;
  Error const error =
      AskForPlace([&](bool evenIfLocked) { return mHost.Download(place, now, state, evenIfLocked); });
  if (error == 0) {
    DBRidList fresh(now, place);
    DBTempRidList gone;
    DBTempRidList come;
    HBSerialKey<9> row;
    all.Grab();
    gone.DiffRids(all, fresh);
    come.DiffRids(fresh, all);
    {
      std::lock_guard const lock(mMutex);
      Table& known = mTables[table];
      for (std::uint64_t const newer : known.come) gone.Remove(HBSerialKey<9>(newer));
      for (DBRidListIter each(gone); each.NextRid(row);) known.gone.Add(row.GetValue(), row.GetValue());
      for (DBRidListIter each(come); each.NextRid(row);) {
        if (known.gone.FindEnd(row.GetValue()) != 0) come.Remove(row);
      }
    }
    all.PruneRids(gone);
    all.OrRids(come);
    all.Release();
    for (DBRidListIter each(gone); each.NextRid(row);) differences.Add(row.GetValue(), row.GetValue(), 0x400);
    for (DBRidListIter each(come); each.NextRid(row);) differences.Add(row.GetValue(), row.GetValue(), 0x100);
  }
  std::lock_guard const lock(mMutex);
  mTables[table].isRefreshed = false;
  mTables[table].come.clear();
  mMoving.erase(place);
  mChanged.notify_all();
  return error;
}

// --- After the host was lost -------------------------------------------------------------------------------

// The host tells of all that changes from the first reading of a table on, so nothing falls between.
Error HostedCopy::CompareWithHost(bool keepsRecords) {
  if (Error const error = RefreshPlaces(); error != 0) return error;
  std::vector<HBSerialKey<5>> tables;
  {
    std::lock_guard const lock(mMutex);
    if (!keepsRecords) mToldBefore = mTold;
    for (auto const& [place, arrival] : mThere) {  // there may be no more of a table than its fields
      if (IsBaseTableKey(place) && place.SubKeyCount() > 1)
        mTables.try_emplace(HBSerialKey<5>(TakeFirst(place, 1)));
    }
    for (auto& [table, known] : mTables) {
      tables.push_back(table);
      if (!keepsRecords) known.gone.Clear();
    }
  }
  for (HBSerialKey<5> const& table : tables) {
    DBNotifyLists differences;
    differences.allChanged = !keepsRecords;
    Error error;
    if (keepsRecords) error = RefreshList(table, differences);
    if (keepsRecords && error == 0) error = CompareRecords(table, differences);
    if (error != 0) return error;
    FollowRows(table, differences);
    ForgetIndexes(table);
    mFile.GetTableChanges(table).CountCommit();  // lists of values may have come without any record
    if (keepsRecords) continue;
    // What the former host had besides is gone for now: this one may give the same numbers to its next records.
    std::lock_guard const lock(mMutex);
    mTables[table].gone.Clear();
  }
  return 0;
}

// By the counts of their changes.
Error HostedCopy::CompareRecords(HBSerialKey<5> const& table, DBNotifyLists& differences) {
  OnlyLooking const looking;
  Place const items = PathOf(table, KItems);
  HBPosition records;
  if (!records.GetAnchor(&mFile, items)) return 0;
  HBTempPosition counts;
  HBPosition wanted;
  wanted.SetAnchor(counts, items);
  HBPosition reader(records);  // whoever reads a node goes there
  HBKey<255> row;
  bool isEmpty = true;
  for (records.GetBegin(); records.GetNext(row) != HBPosition::kNoNode; isEmpty = false) {
    HBKey<255> path(row);
    path.Append(KModCount);
    HBKey<10> count(KNull);
    reader.Get(path, count);
    wanted.Put(row, count);
  }
  if (isEmpty) return 0;
  HBTempPosition changed;
  if (Error const error = mHost.CompareCounts(counts, changed); error != 0) return error;
  HBPosition different;
  if (!different.GetAnchor(changed, items)) return 0;
  while (different.GetNext(row) != HBPosition::kNoNode)
    differences.Add(row.GetSerialKeyValue(), row.GetSerialKeyValue(), 0x200);
  return 0;
}

}  // namespace Velmar
