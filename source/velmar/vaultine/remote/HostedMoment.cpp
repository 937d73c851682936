#include "vaultine/remote/HostedMoment.h"

#include <algorithm>
#include <atomic>

#include "DBKeys.h"
#include "vaultine/remote/RCFormerRows.h"

namespace Velmar {

HostedMoment::HostedMoment(DBFile& file, HostedCopy& copy, std::vector<Table> const& tables)
    : mFile(file), mCopy(copy), mChanges(copy.CountChanges()) {
  for (Table const& table : tables) mTables.emplace_back(table, mCopy.CountNews(table.key));
}

bool HostedMoment::HasNews() const {
  return std::any_of(mTables.begin(), mTables.end(),
                     [&](auto const& table) { return mCopy.HasNews(table.first.key, table.second); });
}

// Others may commit as fast as he reads: as soon as it is in vain he needn't go on.
void HostedMoment::Follow(bool isNewer) {
  mHasNewer = mHasNewer || isNewer;
  std::uint64_t const changes = mCopy.CountChanges();
  if (std::exchange(mChanges, changes) == changes || !HasNews()) return;
  for (auto const& [table, news] : mTables) table.rows->Lose();
}

// Where nothing has come or gone since somebody has asked, nobody has to ask again.
bool HostedMoment::End() {
  std::uint64_t const heard = mCopy.CountHeard();
  if (mHasNewer || !mCopy.IsSettled(heard)) {
    if (!mFile.GetHost()->TakeNews() || mFile.GetLossReason() != 0) return false;
    mCopy.Settle(heard);
  }
  return !HasNews();
}

bool KeptMoment::Begin(std::vector<Table> const& tables) {
  static std::atomic<std::uint32_t> sLast{0};
  mTables = tables;
  HBTempPosition wanted;
  for (Table const& table : tables) {
    HBPosition fields;
    fields.SetAnchor(wanted, table.key);
    for (HBKey<10> const& field : *table.fields) fields.PutNode(field);
  }
  for (Table const& table : tables) {  // one that is there twice may be read in two ways
    if (table.fields->empty()) wanted.PutNode(table.key);
  }
  std::uint32_t const number = ++sLast;
  if (RCFormerRows(mConnection, mSession, mFile).Call(RCFormerRows::kBegin, number, &wanted, nullptr) != 0)
    return false;
  mNumber = number;
  return true;
}

// What is in the copy is no older than the moment, and what has come since may be newer.
void KeptMoment::Follow(bool isNewer) {
  if (isNewer || mCopy.CountComings() != mComings) Ask(nullptr);
}

// The longer somebody goes from one record to the next, the more come along.
void KeptMoment::Bring(DBFormerRows const& rows, std::uint64_t row) {
  constexpr std::size_t kFirst = 25;
  constexpr std::size_t kMost = 500;
  auto const table =
      std::find_if(mTables.begin(), mTables.end(), [&](Table const& known) { return known.rows == &rows; });
  HBKey<15> path;
  path.Concat(table->key, KItems);
  if (mCopy.CountMissing(path, {&row, 1}) == 0) return;
  mAhead = mNext == row ? std::min(2 * mAhead, kMost) : kFirst;
  HBTempPosition wanted;
  HBPosition records;
  records.SetAnchor(wanted, path);
  DBRidListIter following(*rows.GetList());
  following.GotoRid(HBSerialKey<9>(row - 1));
  HBSerialKey<9> next;
  bool hasMore = following.NextRid(next);
  for (std::size_t count = 0; hasMore && count < mAhead; ++count, hasMore = following.NextRid(next))
    records.PutNode(next);
  mNext = hasMore ? next.GetValue() : 0;
  Ask(&wanted);
}

void KeptMoment::Ask(HBPosition const* wanted) {
  if (mNumber == 0) return;
  mComings = mCopy.CountComings();
  if (Take(wanted)) return;
  for (Table const& table : mTables) table.rows->Lose();
}

bool KeptMoment::Take(HBPosition const* wanted) {
  HBTempPosition news;
  if (RCFormerRows(mConnection, mSession, mFile).Call(RCFormerRows::kGoOn, mNumber, wanted, &news) != 0)
    return false;
  for (Table const& table : mTables) {
    HBKey<255> row;
    HBKey<15> path;
    path.Concat(table.key, KMasterList);
    HBPosition made;
    HBKey<10> last;
    bool hasMore = made.GetAnchor(news, path);
    while (hasMore && made.GetNext(row, last, 10) != HBPosition::kNoNode)
      table.rows->KeepNew(row.GetSerialKeyValue(), last.GetSerialKeyValue());
    for (bool const isChanged : {true, false}) {
      path.Concat(table.key, isChanged ? KItems : RCFormerRows::kUnchanged);
      HBPosition records;
      hasMore = records.GetAnchor(news, path);
      while (hasMore && records.GetNext(row) != HBPosition::kNoNode) {
        std::string nodes;
        static_cast<void>(HBPosition(records).ReadTree(row, nodes, SIZE_MAX));
        if (isChanged) {
          table.rows->Keep(row.GetSerialKeyValue(), std::move(nodes));
        } else {
          table.rows->KeepBrought(row.GetSerialKeyValue(), std::move(nodes));
        }
      }
    }
  }
  return news.GetFilePtr()->IsOpen();
}

bool KeptMoment::End() {
  if (std::uint32_t const number = std::exchange(mNumber, 0); number != 0)
    static_cast<void>(  // he forgets it by himself, later
        RCFormerRows(mConnection, mSession, mFile).Call(RCFormerRows::kEnd, number, nullptr, nullptr));
  return true;
}

}  // namespace Velmar
