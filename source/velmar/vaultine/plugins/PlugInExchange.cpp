#include "vaultine/plugins/PlugInExchange.h"

#include <algorithm>
#include <atomic>
#include <chrono>
#include <condition_variable>
#include <mutex>
#include <thread>
#include <vector>

namespace Velmar {

namespace {

using Clock = std::chrono::steady_clock;
constexpr std::chrono::seconds kLongest(5);

struct Exchange {
  QuadChar plugIn;
  std::thread::id maker;
  Clock::time_point end;
};
// Never freed: threads that end late may still call.
struct Exchanges {
  std::mutex mutex;
  std::condition_variable ended;
  std::vector<Exchange> list;
  std::atomic<bool> areAny{false};  // so that calls look no further
  std::atomic<unsigned> countEnded{0};
};
Exchanges& GetExchanges() {
  static auto* const exchanges = new Exchanges;
  return *exchanges;
}

// When to go on at the latest; the past when nothing keeps this thread off.
Clock::time_point FindEnd(std::vector<Exchange> const& list, QuadChar const& plugIn) {
  for (Exchange const& each : list) {
    if (each.plugIn == plugIn && each.maker != std::this_thread::get_id()) return each.end;
  }
  return {};
}

std::size_t Remove(std::vector<Exchange>& list, QuadChar const& plugIn) {
  return std::erase_if(list, [&](Exchange const& each) { return each.plugIn == plugIn; });
}

}  // namespace

void PlugInExchange::Begin(QuadChar const& plugIn) {
  Exchanges& exchanges = GetExchanges();
  std::lock_guard const lock(exchanges.mutex);
  Remove(exchanges.list, plugIn);
  exchanges.list.push_back({plugIn, std::this_thread::get_id(), Clock::now() + kLongest});
  exchanges.areAny = true;
}

void PlugInExchange::End(QuadChar const& plugIn) {
  Exchanges& exchanges = GetExchanges();
  std::lock_guard const lock(exchanges.mutex);
  if (Remove(exchanges.list, plugIn) != 0) ++exchanges.countEnded;
  exchanges.areAny = !exchanges.list.empty();
  exchanges.ended.notify_all();
}

bool PlugInExchange::KeepsOff(QuadChar const& plugIn) {
  Exchanges& exchanges = GetExchanges();
  if (!exchanges.areAny) return false;
  std::lock_guard const lock(exchanges.mutex);
  return Clock::now() < FindEnd(exchanges.list, plugIn);
}

void PlugInExchange::Await(QuadChar const& plugIn) {
  if (!KeepsOff(plugIn)) return;
  Exchanges& exchanges = GetExchanges();
  std::unique_lock lock(exchanges.mutex);
  for (Clock::time_point end; Clock::now() < (end = FindEnd(exchanges.list, plugIn));)
    exchanges.ended.wait_until(lock, end);
}

unsigned PlugInExchange::CountEnded() { return GetExchanges().countEnded; }

}  // namespace Velmar
