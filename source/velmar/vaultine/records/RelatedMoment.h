#pragma once

#include <algorithm>
#include <memory>
#include <mutex>
#include <optional>
#include <span>
#include <utility>
#include <vector>

#include "DBFileUser.h"
#include "DBHost.h"
#include "DBSession.h"
#include "DBTableProxy.h"
#include "DBTransaction.h"
#include "support/Clock.h"
#include "support/MemoryReserve.h"
#include "support/ThreadScope.h"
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
    MemoryReserve const reserve;  // else its thread would go on with what is no longer there
    if (!table.GetFileUser().HasSession()) return;
    // A formula that checks records for a commit would wait for that: it has locked its tables by then.
    bool mayWait = true;
    table.GetFileUser().GetSession().GetTransactionList().ForEach(
        [&](DBTransaction const* each) { return mayWait = !each->IsCommitting(); });
    if (!IsBaseTableKey(table.GetTableKey()) || mLock.Lock(mayWait ? kMostWait : 0) != 0) return;
    {
      std::lock_guard const lock(sMutex);
      sLocked.push_back({this, mLock, Tick::CurrentTick()});
    }
    // What was committed before a guest had the lock may not have been told yet.
    if (DBHost* const host = table.GetFileUser().GetHost()) host->TakeNews();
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
  // Is called once a second: the application may also let another thread change them, and wait for that. Those of guests end at
  // their hosts.
  static void EndLong(std::uint32_t seconds = 10) {
    std::vector<DBLock> ended;
    {
      std::lock_guard const lock(sMutex);
      std::erase_if(sLocked, [&](Locked const& each) {
        bool const isLong = each.lock.IsLocal() && each.since.DiffCurrentSecs() >= seconds;
        if (isLong) ended.push_back(each.lock);
        return isLong;
      });
    }
    for (DBLock& lock : ended) static_cast<void>(lock.Unlock(0));
  }

private:
  struct Locked {
    Silence const* owner;
    DBLock lock;
    Tick since;
  };
  void Unlock() {
    {
      std::lock_guard const lock(sMutex);
      if (std::erase_if(sLocked, [this](Locked const& each) { return each.owner == this; }) == 0) return;
    }
    static_cast<void>(mLock.Unlock(0));
  }

  static constexpr std::uint32_t kMostWait = 2;  // seconds
  static inline thread_local Silence* sInner = nullptr;
  static inline std::mutex sMutex;
  static inline std::vector<Locked> sLocked;
  DBLock mLock;
  Silence* const mOuter;
};

// Its thread begins anew itself when somebody commits in between, and related records are looked for but once each time.
class FindsOnce : public ThreadScope<FindsOnce> {};

// Reads until no commit comes in between. In a busy file there is always one more, and at last they have to wait: for a large set only
// when it is read within some five seconds, since a commit gives up after ten.
template <class Read>
DBError ReadBetweenCommits(DBTableProxy const& table, DBFileUser& names, std::span<HBSerialKey<5> const> way,
                           bool isLarge, Read const& read) {
  constexpr int kAttempts = 4;
  constexpr std::uint32_t kMostBefore = 15000;  // milliseconds, of all attempts but the last
  Tick const start = Tick::CurrentTick();
  std::optional<Silence> silence;
  for (int attempt = 1;; ++attempt) {
    if (attempt == kAttempts && (!isLarge || start.DiffCurrentmSecs() < kMostBefore)) silence.emplace(table);
    RelatedMoment const moment(table, names, way);
    DBError const error = read();
    if (error != 0 || attempt == kAttempts || !moment.IsOver()) return error;
  }
}

// The same for who reads nothing but what lies on the way.
template <class Read>
DBError ReadAtOneMoment(DBTableProxy const& table, DBFileUser& names, std::span<HBSerialKey<5> const> way,
                        bool isLarge, Read const& read) {
  return ReadBetweenCommits(table, names, way, isLarge, [&] {
    FindsOnce const once;
    return read();
  });
}

}  // namespace Velmar
