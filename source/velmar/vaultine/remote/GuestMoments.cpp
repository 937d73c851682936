#include "vaultine/remote/GuestMoments.h"

#include <algorithm>

#include "DBFile.h"
#include "vaultine/btree/FileLock.h"
#include "vaultine/schema/DBTableFacts.h"

namespace Velmar {

void GuestMoments::Begin(std::uint32_t number, DBFile& file, std::vector<Table> const& tables) {
  constexpr std::size_t kMost =
      8;  // of a login. One that has been lost on the way ends with it, or before the others
  constexpr std::size_t kMostMemory = 16 << 20;
  auto const moment = std::make_shared<std::list<Kept>>();
  for (Table const& table : tables) {
    Kept& kept = moment->emplace_back(table.key);
    kept.readers = file.GetTableFacts(table.key).GetReaders();
    kept.rows.Begin(table.fields, kMostMemory);
  }
  {
    FileShare const share(&file);  // no commit is under way
    for (Kept& kept : *moment) kept.readers->Add(kept.rows);
  }
  Moment oldest;  // goes when the mutex is free again
  std::lock_guard const lock(mMutex);
  mMoments[number] = moment;
  if (mMoments.size() <= kMost) return;
  auto const first = mMoments.begin()->first == number ? std::next(mMoments.begin()) : mMoments.begin();
  oldest = std::move(first->second);
  mMoments.erase(first);
}

bool GuestMoments::Take(std::uint32_t number, News& news) {
  Moment moment;
  {
    std::lock_guard const lock(mMutex);
    auto const found = mMoments.find(number);
    if (found == mMoments.end()) return false;
    moment = found->second;
  }
  for (Kept& kept : *moment) news.emplace_back(kept.table, kept.rows.Take());
  return std::all_of(moment->begin(), moment->end(), [](Kept const& kept) { return kept.rows.IsWhole(); });
}

void GuestMoments::End(std::uint32_t number) {
  Moment ended;
  std::lock_guard const lock(mMutex);
  auto const found = mMoments.find(number);
  if (found == mMoments.end()) return;
  ended = std::move(found->second);
  mMoments.erase(found);
}

void GuestMoments::Clear() {
  std::map<std::uint32_t, Moment> all;
  std::lock_guard const lock(mMutex);
  all.swap(mMoments);
}

}  // namespace Velmar
