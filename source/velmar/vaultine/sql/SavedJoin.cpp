#include "vaultine/sql/SavedJoin.h"

namespace VQL {

SavedJoin::SavedJoin(std::vector<TableInfo*> const& tables) {
  for (TableInfo* const table : tables) mParts.emplace_back(*table);
}

bool SavedJoin::Add() {
  constexpr std::size_t kMostPlaces = 4 << 20;
  if (mPlaces.size() >= kMostPlaces) return false;
  for (Part& part : mParts) {
    if (part.table.IsNull()) {
      mPlaces.push_back(kNull);
      continue;
    }
    auto const next = static_cast<std::uint32_t>(part.rows.GetCount());
    auto const [known, isNew] = part.places.try_emplace(part.table.GetRow(), next);
    if (isNew) part.rows.Add();
    if (part.rows.IsFull()) return false;
    mPlaces.push_back(known->second);
  }
  return true;
}

bool SavedJoin::Enter(std::size_t number) const {
  std::uint32_t const* place = mPlaces.data() + number * mParts.size();
  for (Part const& part : mParts) {
    part.table.SetToNull(*place == kNull);
    if (*place != kNull && !part.rows.Enter(*place)) return false;
    ++place;
  }
  return true;
}

void SavedJoin::Leave() const noexcept {
  for (Part const& part : mParts) part.table.SetToNull(false);
}

}  // namespace VQL
