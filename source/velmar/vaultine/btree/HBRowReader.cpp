#include "vaultine/btree/HBRowReader.h"

#include "HBFile.h"
#include "HBSupplier.h"
#include "vaultine/btree/FileLock.h"
#include "vaultine/btree/HPosAhead.h"

namespace Velmar {

class HBRowReader::Walker : HPosAhead {
public:
  Walker(HBRowReader& reader, HBAMSlot& slot)
      : HPosAhead(slot), mReader(reader), mLevel(static_cast<std::uint16_t>(slot.anchorLevel + 1)) {
    for (HBKey<10> const& column : reader.mColumns) mColumns.emplace_back(column.GetKeyString() + 1);
  }
  // The anchor may go with the last row, and come again with the next one.
  ~Walker() { mSlot.anchorLevel = static_cast<std::uint16_t>(mLevel - 1); }
  Walker(Walker const&) = delete;
  Walker& operator=(Walker const&) = delete;

  void ReadFrom(std::uint64_t first, std::size_t most) {
    bool const isFound = FindKey(HBSerialKey<9>(first));
    if (!IsValid() || mSlot.current.level != mLevel) return;
    std::uint32_t index = mSlot.current.index + (!isFound && mSlot.state == HBAMSlot::kAfterNode);
    do {
      for (; index < GetPage().CountOf(mLevel); ++index) {
        HSlotPos const row{mLevel, static_cast<std::uint16_t>(index)};
        HNode const node = GetPage().GetNode(row);
        if (node.IsEnd()) return;
        if (node.IsBegin()) continue;
        std::uint32_t const page = mSlot.currentPage;
        if (!Take(row) || mReader.mNumbers.size() == most) return;
        if (mSlot.currentPage != page) index = 0;  // the row ends there, under the first node
      }
      index = 0;
    } while (NextPage());
  }

  void Read(std::span<std::uint64_t const> rows) {
    constexpr std::uint64_t kUsualRowsInPage = 32;
    if (rows.size() < 2 || (rows.back() - rows.front()) / rows.size() < kUsualRowsInPage / 2) {
      for (std::uint64_t const row : rows) {
        HBSerialKey<9> const key(row);
        if (IsTaken(key)) continue;
        Search search(mSlot.anchorKey, key);
        bool const isFound = Locate(search, Nearby::kYes);
        if (search.lost) return Lose();
        if (isFound && !Take(search.parent, key)) return;
      }
    } else {
      auto const keyAt = [&](std::size_t i) { return HBSerialKey<9>(rows[i]); };
      FindEach(rows.size(), keyAt,
               [&](HSlotPos row) { return IsTaken(GetCurrentKey()) || Take(row, GetCurrentKey()); });
    }
    mSlot.current = {};
  }

  std::uint64_t Find(std::uint64_t first, std::size_t most, HSubKey const& column,
                     std::function<bool(std::string_view)> const& skips, std::vector<std::uint64_t>& found) {
    bool const isFound = FindKey(HBSerialKey<9>(first));
    if (!IsValid() || mSlot.current.level != mLevel) return 0;
    std::uint32_t index = mSlot.current.index + (!isFound && mSlot.state == HBAMSlot::kAfterNode);
    do {
      HPage const& page = GetPage();
      std::uint32_t const count = page.CountOf(mLevel);
      for (; index < count; ++index) {
        HSlotPos const row{mLevel, static_cast<std::uint16_t>(index)};
        HNode const node = page.GetNode(row);
        if (node.IsEnd()) return 0;
        if (node.IsBegin()) continue;
        HBSerialKey<9> key;
        key.Set(node.KeyBytes(), static_cast<std::int32_t>(node.KeyLength()));
        if (page.ContinuesToNext(row) || !Skips(page, row, column, skips)) found.push_back(key.GetValue());
        if (--most == 0) return key.GetValue() + 1;
      }
      // A row that is cut here goes on in the next page behind a copy of its node, and perhaps in the one after that.
      HSlotPos const last{mLevel, static_cast<std::uint16_t>(count - 1)};
      index = count != 0 && !page.GetNode(last).IsMarker() && page.ContinuesToNext(last);
    } while (NextPage());
    return 0;
  }

private:
  static bool Skips(HPage const& page, HSlotPos row, HSubKey const& column,
                    std::function<bool(std::string_view)> const& skips) {
    HPage::Range const children = page.GetChildRange(row);
    std::uint32_t const index = page.FindShortKey(column, row.level + 1, children);
    if (index == children.end) return skips({});
    HSlotPos const value{static_cast<std::uint16_t>(row.level + 1), static_cast<std::uint16_t>(index)};
    if (!page.GetChildRange(value).IsEmpty()) return false;
    HNode const node = page.GetNode(value);
    return skips({reinterpret_cast<char const*>(node.Data()), node.DataLength()});
  }

  // Whoever asks for a row twice has it, and no page contradicts another.
  bool IsTaken(HBSerialKey<9> const& key) const noexcept {
    return !mReader.mNumbers.empty() && key.GetValue() <= mReader.mNumbers.back();
  }

  // False when the page contradicts what was read before.
  bool Take(HSlotPos row) {
    HBSerialKey<9> key;
    HNode const node = GetPage().GetNode(row);
    key.Set(node.KeyBytes(), static_cast<std::int32_t>(node.KeyLength()));
    return Take(row, key);
  }

  bool Take(HSlotPos row, HBSerialKey<9> const& key) {
    std::uint64_t const number = key.GetValue();
    if (!mReader.mNumbers.empty() && number <= mReader.mNumbers.back()) return Refuse();
    mReader.mNumbers.push_back(number);
    mReader.mCells.resize(mReader.mCells.size() + mColumns.size());
    TakeValues(row);
    // What does not fit into the page goes on in the next, behind a copy of the row's node.
    while (GetPage().ContinuesToNext(row)) {
      if (!NextPage()) return false;
      row = {mLevel, 0};
      if (GetPage().CountOf(mLevel) == 0 ||
          GetPage().GetNode(row).Compare(HSubKey(key.GetKeyString() + 1)) != 0)
        return Refuse();
      TakeValues(row);
    }
    return true;
  }

  void TakeValues(HSlotPos row) {
    HPage const& page = GetPage();
    Cell* cell = &mReader.mCells[mReader.mCells.size() - mColumns.size()];
    HPage::Range const children = page.GetChildRange(row);
    for (HSubKey const& column : mColumns) {
      if (std::uint32_t const index = page.FindShortKey(column, row.level + 1, children);
          index != children.end) {
        HSlotPos const value{static_cast<std::uint16_t>(row.level + 1), static_cast<std::uint16_t>(index)};
        cell->state = page.GetChildRange(value).IsEmpty() && cell->state == kMissing ? kValue : kBranch;
        HNode const node = page.GetNode(value);
        cell->begin = static_cast<std::uint32_t>(mReader.mBytes.size());
        cell->length = static_cast<std::uint16_t>(node.DataLength());
        mReader.mBytes.insert(mReader.mBytes.end(), node.Data(), node.Data() + cell->length);
      }
      ++cell;
    }
  }

  bool NextPage() {
    HFrame* const frame = PinNeighbour(true);
    if (!frame) return false;
    Hold(frame);
    mCache.PrefetchPage(mSlot.file, GetPage().GetNextPage());
    return true;
  }

  bool Refuse() {
    mSlot.file->ForceClose(824);
    Lose();
    return false;
  }

  HBRowReader& mReader;
  std::uint16_t const mLevel;
  std::vector<HSubKey> mColumns;
};

void HBRowReader::ReadFrom(std::uint64_t first, std::size_t most) {
  Clear();
  if (!mRows.IsValid(true)) return;
  if (HBSupplier* const supplier = mRows.GetFilePtr()->GetSupplier())
    supplier->SupplyRows(mRows.GetAnchorPath(), first, most);
  FileShare const share(mRows.GetFilePtr());
  Walker(*this, mRows.GetSlot()).ReadFrom(first, most);
}

void HBRowReader::Find(std::uint64_t& next, std::size_t most, std::size_t column,
                       std::function<bool(std::string_view)> const& skips,
                       std::vector<std::uint64_t>& found) const {
  std::uint64_t const first = std::exchange(next, 0);
  HBPosition rows = mRows;
  if (!rows.IsValid(true)) return;
  if (HBSupplier* const supplier = rows.GetFilePtr()->GetSupplier())
    supplier->SupplyRows(rows.GetAnchorPath(), first, most);
  HBRowReader unused;
  FileShare const share(rows.GetFilePtr());
  next = Walker(unused, rows.GetSlot())
             .Find(first, most, HSubKey(mColumns[column].GetKeyString() + 1), skips, found);
}

void HBRowReader::ReadMore(std::span<std::uint64_t const> rows) {
  if (!mRows.IsValid(true)) return;
  if (HBSupplier* const supplier = mRows.GetFilePtr()->GetSupplier())
    supplier->SupplyRows(mRows.GetAnchorPath(), rows);
  FileShare const share(mRows.GetFilePtr());
  Walker(*this, mRows.GetSlot()).Read(rows);
}

}  // namespace Velmar
