#include <mutex>
#include <thread>
#include <unordered_map>
#include <vector>

#include "Benchmark.h"
#include "vaultine/locks/DBLockMgr.h"

using namespace Velmar;

namespace {

constexpr int kLocks = 20000;
constexpr int kThreads = 8;

DBLockPathPtr RecordPath(std::uint64_t record) {
  HBKey<31> key;
  key.Concat(HBSerialKey<5>(0x81), KItems, HBSerialKey<9>(record));
  return DBLock::MakePath(1, key, 1);
}

// One transaction that locks and unlocks records of its own, one after the other.
void LockRecords(std::uint32_t session) {
  DBLockUser const user(session, DBLockMgr::NextTransactionId(), nullptr);
  for (int i = 0; i < kLocks; ++i) {
    DBLockPathPtr const path = RecordPath(session * 1000000ull + i);
    Consume(DBLockMgr::Get().Lock(kDBLockW, user, path, 5, nullptr));
    Consume(DBLockMgr::Get().Unlock(user, path, kDBLockW, 0, DBMesgAddr::sNoAddress));
  }
}

// The least that can keep two users off one record: a table of owners under one mutex.
void LockInTable() {
  static std::mutex mutex;
  static std::unordered_map<std::uint64_t, std::uint32_t> owners;
  for (int i = 0; i < kLocks; ++i) {
    {
      std::lock_guard lock(mutex);
      Consume(owners.emplace(i, 1).second);
    }
    std::lock_guard lock(mutex);
    Consume(owners.erase(i));
  }
}

}  // namespace

int main() {
  DBLockMgr lockMgr;
  CompareWithPeer(
      "lock_record", "mutex_and_map", kLocks, [] { LockRecords(1); }, LockInTable);
  CompareWithPeer(
      "lock_record_8_threads", "1_thread", kThreads * kLocks,
      [] {
        std::vector<std::jthread> threads;
        for (std::uint32_t i = 1; i <= kThreads; ++i) threads.emplace_back(LockRecords, i);
      },
      [] {
        for (std::uint32_t i = 1; i <= kThreads; ++i) LockRecords(i);
      });
}
