#include "vaultine/remote/GuestMoments.h"

#include <algorithm>

#include "DBFile.h"
#include "DBKeys.h"
#include "vaultine/btree/FileLock.h"
#include "vaultine/schema/DBTableFacts.h"

namespace Velmar {

namespace {

constexpr std::size_t kMostMemory = 16 << 20;  // of a table

// Lines may share a count.
class LineMemory final : public DBFormerRows::Account {
public:
  static LineMemory& Of(void const* line) noexcept {
    static LineMemory sLines[1 << 12];
    return sLines[reinterpret_cast<std::uintptr_t>(line) / 64 % std::size(sLines)];
  }
  void Add(std::size_t bytes) noexcept override {
    mOwn += bytes;
    sAll += bytes;
  }
  bool HasRoom() const noexcept override {
    std::size_t const most = GuestMoments::sMostMemory;
    std::size_t const all = sAll;
    return all < most && mOwn < 2 * (most - all);
  }

private:
  std::atomic<std::size_t> mOwn{0};
  static inline std::atomic<std::size_t> sAll{0};
};

}  // namespace

GuestMoments::GuestMoments(void const* line) : mAccount(LineMemory::Of(line)) {}

void GuestMoments::Begin(std::uint32_t number, DBFile& file, std::vector<Table> const& tables) {
  constexpr std::size_t kMost =
      8;  // of a login. One that has been lost on the way ends with it, or before the others
  auto const moment = std::make_shared<std::list<Kept>>();
  for (Table const& table : tables) {
    Kept& kept = moment->emplace_back(table, mAccount);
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

// While no commit is under way. When they are more than memory has room for he reads them by himself.
void GuestMoments::Kept::Read(DBFile& file, std::vector<std::uint64_t> wanted, News& news) const {
  DBFormerRows read;
  read.Begin(table.fields, kMostMemory);
  HBKey<15> path;
  path.Concat(table.key, KItems);
  HBPosition records;
  if (!records.GetAnchor(&file, path)) return;
  {
    FileLock const alone(&file);
    std::erase_if(wanted, [&](std::uint64_t row) { return rows.Find(row) != nullptr; });
    read.Keep(records, wanted);
  }
  if (read.IsWhole()) news.wanted = read.Take().rows;
}

bool GuestMoments::Take(std::uint32_t number, DBFile& file, Rows const& wanted, std::vector<News>& news) {
  Moment moment;
  {
    std::lock_guard const lock(mMutex);
    auto const found = mMoments.find(number);
    if (found == mMoments.end()) return false;
    moment = found->second;
  }
  for (Kept& kept : *moment) {
    News& own = news.emplace_back(News{kept.table.key});
    if (auto const rows = wanted.find(kept.table.key); rows != wanted.end())
      kept.Read(file, rows->second, own);
    own.lately = kept.rows.Take();
  }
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
