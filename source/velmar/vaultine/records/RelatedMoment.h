#pragma once

#include <algorithm>
#include <memory>
#include <optional>
#include <span>
#include <utility>
#include <vector>

#include "DBFileUser.h"
#include "DBHost.h"
#include "DBSession.h"
#include "DBTableProxy.h"
#include "vaultine/locks/DBLockMgr.h"
#include "vaultine/schema/DBFormerRows.h"
#include "vaultine/schema/DBPatience.h"
#include "vaultine/schema/DBRelationWay.h"

namespace Velmar {

// For who finds out which records are related to one, and reads these afterwards. It is over with the next commit in the file of a table. A
// guest may read what others have committed before he hears of it: so he asks for news in the end, and goes by those of the tables on the
// way to the records.
class RelatedMoment {
public:
  // The way leads from each occurrence to the next one.
  RelatedMoment(DBTableProxy const& table, DBFileUser& names, std::span<HBSerialKey<5> const> occurrences)
      : mFile(table.GetFileUser().GetMainFile()), mStamp(mFile ? mFile->GetRecordStamp() : 0) {
    if (table.IsForeignTable()) mForeign = &table;
    if (mForeign) mForeignChanges = mForeign->GetChangeCount();
    if (!mFile || !mFile->GetHost() || !DBHostMoment::sBegin) return;
    std::vector<DBHostMoment::Table> tables;
    auto const add = [&](HBSerialKey<5> const& occurrence) {
      DBTableProxy const& each = names.GetTableProxy(occurrence);
      if (each.GetFileUser().GetMainFile() == mFile) tables.push_back({each.GetTableKey(), nullptr, nullptr});
    };
    add(occurrences.front());
    for (std::size_t i = 1; i < occurrences.size(); ++i) {
      auto const way = DBRelationWay::Find(names, occurrences[i - 1], occurrences[i]);
      for (std::size_t step = 0; way && step < way->GetSteps().size(); ++step) add(way->GetSteps()[step].to);
    }
    mOfGuest = DBHostMoment::sBegin(table.GetFileUser(), std::move(tables), false);
  }
  bool IsOfGuest() const noexcept { return mOfGuest != nullptr; }
  bool IsOver() const {
    if (mForeign && mForeign->GetChangeCount() != mForeignChanges) return true;
    return mOfGuest ? !mOfGuest->End() : mFile && mFile->GetRecordStamp() != mStamp;
  }

private:
  DBFile const* const mFile;
  std::uint32_t const mStamp;
  DBTableProxy const* mForeign = nullptr;  // where reading brings rows to light that others have added
  std::uint32_t mForeignChanges = 0;
  std::unique_ptr<DBHostMoment> mOfGuest;
};

// Keeps commits out of a table for a while. Nothing is locked when one takes too long, such as that of the caller himself.
class Silence {
public:
  explicit Silence(DBTableProxy const& table)
      : mLock(DBLockUser(table.GetFileUser(), DBLockMgr::NextTransactionId()), RecordsPath(table), kDBLockR),
        mOuter(std::exchange(sInner, this)) {
    if (!table.GetFileUser().HasSession()) return;
    // Others may wait for what the caller's transactions hold. Requests of finds are nobody else's.
    std::vector<DBTableProxy*> const tables = table.GetFileUser().GetTableProxyList();
    bool const mayWait = table.GetFileUser().GetSession().GetTransactionList().GetCount() == 0 ||
                         std::none_of(tables.begin(), tables.end(), [](DBTableProxy* each) {
                           return IsBaseTableKey(each->GetTableKey()) && each->HasHeldRows();
                         });
    mIsLocked = IsBaseTableKey(table.GetTableKey()) && mLock.Lock(mayWait ? kMostWait : 0) == 0;
    // What was committed before a guest had the lock may not have been told yet.
    if (DBHost* const host = table.GetFileUser().GetHost(); host && mIsLocked) host->TakeNews();
  }
  ~Silence() {
    Unlock();
    sInner = mOuter;
  }
  Silence(Silence const&) = delete;
  Silence& operator=(Silence const&) = delete;
  // Those of this thread. Formulas may ask the application, and when it changes records then, it would wait for itself.
  static void EndOwn() {
    for (Silence* each = sInner; each; each = each->mOuter) each->Unlock();
  }

private:
  void Unlock() {
    if (std::exchange(mIsLocked, false)) static_cast<void>(mLock.Unlock(0));
  }

  static constexpr std::uint32_t kMostWait = 2;  // seconds
  static inline thread_local Silence* sInner = nullptr;
  DBLock mLock;
  Silence* const mOuter;
  bool mIsLocked = false;
};

// Reads until no commit comes in between. In a busy file there is always one more, and at last they have to wait, unless it takes long.
template <class Read>
DBError ReadAtOneMoment(DBTableProxy const& table, DBFileUser& names, std::span<HBSerialKey<5> const> way,
                        bool takesLong, Read const& read) {
  constexpr int kAttempts = 4;
  std::optional<Silence> silence;
  for (int attempt = 1;; ++attempt) {
    if (attempt == kAttempts && !takesLong) silence.emplace(table);
    RelatedMoment const moment(table, names, way);
    DBError const error = read();
    if (error != 0 || attempt == kAttempts || !moment.IsOver()) return error;
  }
}

}  // namespace Velmar
