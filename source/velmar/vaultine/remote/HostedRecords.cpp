#include "vaultine/remote/HostedCopy.h"

#include <algorithm>

#include "DBRidList.h"
#include "support/Debug.h"
#include "support/MemoryReserve.h"
#include "vaultine/locks/AskPatiently.h"
#include "vaultine/remote/HostedPlaces.h"
#include "vaultine/remote/HostedTurns.h"
#include "vaultine/remote/RCDownload.h"
#include "vaultine/storage/HPage.h"

namespace Velmar {

namespace {

constexpr std::uint32_t kMostAtOnce = 2000;
constexpr int kMostAhead = 5;  // others may go on editing definitions

}  // namespace

bool HostedCopy::IsMine(HBSerialKey<5> const& table) {
  return std::any_of(mMovingRows.begin(), mMovingRows.end(),
                     [&](MovingRows const& rows) { return rows.table == table && rows.mover.IsThis(); });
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
  if (come.isAhead || come.isLeft) return kElsewhere;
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
      MemoryReserve const reserve;  // these threads have nobody to tell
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
  for (;;) {
    Arrival come;
    come.asked = rows;
    bool const isDone = BringRows(table, last, news, come);
    if (!come.isLeft) return isDone;
  }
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
    mMovingRows.push_front({table, rows.front(), end});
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
  if (moving->isLeft) {  // by this thread
    std::lock_guard const lock(mMutex);
    mLeftRows.erase(moving);
    come.isLeft = true;
    return true;
  }
  if (error != 0 && error != kErrorAccessDenied) Lose(error);  // as above
  std::unique_lock lock(mMutex);
  if (error == kErrorAccessDenied) {  // so much as he gives is all that there is for us
    Table& known = mTables[table];
    known.isKeptBack = come.isKeptBack = true;
    error = 0;
  }
  if (error == 0 && !rows.empty()) {
    Table& known = mTables[table];
    come.isAhead = OwnWork::WillFollow() && !HasEdits(edits) && known.timesAhead < kMostAhead;
    known.timesAhead = come.isAhead ? known.timesAhead + 1 : 0;
  }
  // What has changed while it came is missing still.
  bool stays = error == 0 && !moving->isAllOutdated && !come.isAhead;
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
    if (stays && come.nodes.place && !come.nodes.place->IsValid(true)) {
      // A full disk has taken the rest. Those that nobody counts as being here would stay as they are now.
      for (std::uint64_t const row : rows) records.Delete(HBSerialKey<9>(row));
      stays = false;
      error = kErrorReadWrite;
      Lose(error);
    }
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
    if (!from.ReadTree(row, trees, SIZE_MAX)) return;  // a full disk has closed the file in which they lie
    HNode::CloseList(trees);
  }
  if (rows.empty()) return;
  MemoryReserve const reserve;  // others wait for what begins here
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
    bool const isRepeated = known.size() == rows.size();
    there.repeated = isRepeated ? there.repeated + 1 : 0;
    if (isRepeated) return;
    there.isKeptBack = there.isKeptBack || isKeptBack;
    mMovingRows.push_front({table, rows.front(), rows.back(), true});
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

// Who goes from one to the next doesn't ask for those that haven't come.
void HostedCopy::SupplyRows(HBAbstractKey const& path, std::uint64_t first, std::size_t most) {
  std::uint64_t losses = 0;
  do {
    losses = mLosses;
    BringRowsFrom(path, first, most);
  } while (HasNextHost(losses));
}

void HostedCopy::BringRowsFrom(HBAbstractKey const& path, std::uint64_t first, std::size_t most) {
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

// Who asks of record after record soon has asked for as much as an index is. The answers bring records along, though. Once these are here it
// is worth as much as one question for each 200 of the table's.
bool HostedCopy::ShouldAsk(HBAbstractKey const& path) {
  constexpr std::uint32_t kFew = 10;
  constexpr std::uint32_t kMost = 500;  // each question is counted twice
  constexpr std::int64_t kRowsForEach = 100;
  Where const where = Locate(path);
  if (where.kind == Where::kNowhere) return false;
  std::unique_lock lock(mMutex);
  Table const& table = mTables[where.table];
  if (where.kind == Where::kRecords) return table.held.FindEnd(1) != kLastRow;
  if (mThere.contains(where.place)) return false;
  std::uint32_t const asked = ++mAsked[where.place];
  if (asked <= 2 * kFew || asked > kMost || table.repeated < kFew) return asked <= kMost;
  lock.unlock();  // whoever changes their list has that first
  return asked - 2 * kFew <= mFile.GetMasterRecList(where.table).GetCount() / kRowsForEach;
}

std::uint32_t HostedCopy::CountQuestions(HBAbstractKey const& path) {
  std::lock_guard const lock(mMutex);
  auto const asked = mAsked.find(Locate(path).place);
  return asked == mAsked.end() ? 0 : asked->second;
}

std::size_t HostedCopy::CountMissing(HBAbstractKey const& path, std::span<std::uint64_t const> rows) {
  std::lock_guard const lock(mMutex);
  HeldRows const& held = mTables[Locate(path).table].held;
  return static_cast<std::size_t>(
      std::count_if(rows.begin(), rows.end(), [&](std::uint64_t row) { return held.FindEnd(row) == 0; }));
}

}  // namespace Velmar
