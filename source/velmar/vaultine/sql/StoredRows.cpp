#include "vaultine/sql/StoredRows.h"

#include <algorithm>

#include "DBFileUser.h"
#include "DBSession.h"
#include "vaultine/locks/DBLockMgr.h"

namespace VQL {

namespace {

constexpr std::uint64_t kBlockSize = 16 << 10;

}  // namespace

StoredRows::StoredRows(DBFileUser& fileUser, std::size_t columns)
    : mFileUser(fileUser), mColumns(columns), mBytes(fileUser.GetTempFile()) {}

int StoredRows::Add(Value const* row) {
  if (mPlaces.empty() || mBytes.GetSize() - mPlaces.back().offset >= kBlockSize) {
    HBFile& file = *mFileUser.GetTempFile();
    if (std::uint64_t const free = file.GetFreeSpaceOnVol(); free < DBSession::GetMinDiskSpaceForWrites()) {
      DBLockMgr::SendLowDiskEvent(file, free);
      return kErrorDiskFull;
    }
    mPlaces.push_back({mCount, mBytes.GetSize()});
  }
  mRow.clear();
  for (std::size_t i = 0; i < mColumns; ++i) row[i].AppendTo(mRow, mContainers);
  mBytes.Append(mRow);
  ++mCount;
  return 0;
}

Value const* StoredRows::Get(std::size_t row) {
  auto const isBehind = [](std::size_t wanted, Place const& place) { return wanted < place.firstRow; };
  auto const isIn = [&](Block const& block) {
    std::size_t const next = block.number + 1;
    return next != 0 && row >= mPlaces[block.number].firstRow &&
           (next == mPlaces.size() || row < mPlaces[next].firstRow);
  };
  if (!isIn(mBlocks[mLastBlock])) {
    mLastBlock = 1 - mLastBlock;
    if (!isIn(mBlocks[mLastBlock])) {
      auto const behind = std::upper_bound(mPlaces.begin(), mPlaces.end(), row, isBehind);
      if (!Load(static_cast<std::size_t>(behind - mPlaces.begin()) - 1)) return nullptr;
    }
  }
  Block const& block = mBlocks[mLastBlock];
  return block.values.data() + (row - mPlaces[block.number].firstRow) * mColumns;
}

Value const* StoredRows::Load(std::size_t number) {
  Block& block = mBlocks[mLastBlock];
  block.number = ~std::size_t{0};
  bool const isLast = number + 1 == mPlaces.size();
  std::uint64_t const end = isLast ? mBytes.GetSize() : mPlaces[number + 1].offset;
  std::string bytes;
  if (!mFileUser.IsOpen() || !mBytes.Read(mPlaces[number].offset, end - mPlaces[number].offset, bytes))
    return nullptr;
  std::size_t const rows = (isLast ? mCount : mPlaces[number + 1].firstRow) - mPlaces[number].firstRow;
  block.values.resize(rows * mColumns);
  std::string_view rest(bytes);
  for (Value& value : block.values) rest.remove_prefix(value.ReadFrom(rest, mContainers));
  block.number = number;
  return block.values.data();
}

}  // namespace VQL
