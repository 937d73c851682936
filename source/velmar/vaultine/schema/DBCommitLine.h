#pragma once

#include <atomic>
#include <cstdint>
#include <mutex>
#include <utility>
#include <vector>

namespace Velmar {

// Where the commits of one table stand that come at the same time. Whoever is first writes his own, and then those
// that have come meanwhile, while their threads wait: so the file is not idle until the next thread has woken up, which
// takes longer than a short commit.
class DBCommitLine {
public:
  class Entry {
  public:
    Entry() = default;
    Entry(Entry const&) = delete;
    Entry& operator=(Entry const&) = delete;

  private:
    friend class DBCommitLine;
    enum State : std::uint32_t { kWaits, kSleeps, kLeads, kDone };
    State Wait() noexcept;
    void Wake(State state) noexcept;

    std::atomic<std::uint32_t> mState{kWaits};
    Entry* mNext = nullptr;  // to be woken by this one
  };

  // Comes back when the entry was among those that somebody's `writeAll` has got. Not with a storage lock in hand.
  template <class WriteAll>
  void Write(Entry& entry, WriteAll const& writeAll) {
    if (!Enter(entry)) return;
    std::vector<Entry*> turn;
    for (int turns = 0; TakeTurn(turn, turns); ++turns) {
      writeAll(turn);
      Dismiss(turn, entry);
    }
  }

private:
  bool Enter(Entry& entry);  // whether its thread is to write
  bool TakeTurn(std::vector<Entry*>& turn, int turns);
  static void Dismiss(std::vector<Entry*> const& turn, Entry const& own) noexcept;

  std::mutex mMutex;
  std::vector<Entry*> mWaiting;
  bool mIsBusy = false;
};

}  // namespace Velmar
