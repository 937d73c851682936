#include "RCStatistics.h"

#include <algorithm>
#include <array>
#include <utility>

#include "RCNetworkStack.h"
#include "network/orb/DebugLevels.h"
#include "support/Debug.h"
#include "support/Digits.h"

namespace Velmar {

// --- Calls that are being performed --------------------------------------------------------------------------------------

void RCConnection::IncrementTransactionCount(std::uint32_t sessionId) {
  std::lock_guard const lock(mCallsMutex);
  ++mCallCounts[sessionId];
}

void RCConnection::DecrementTransactionCount(std::uint32_t sessionId) {
  std::lock_guard const lock(mCallsMutex);
  auto const found = mCallCounts.find(sessionId);
  if (found != mCallCounts.end() && --found->second == 0) mCallCounts.erase(found);
}

std::uint32_t RCConnection::GetTransactionCount(std::uint32_t sessionId) const {
  std::lock_guard const lock(mCallsMutex);
  auto const found = mCallCounts.find(sessionId);
  return found != mCallCounts.end() ? found->second : 0;
}

bool RCConnection::HasTransactions() const {
  std::lock_guard const lock(mCallsMutex);
  return !mCallCounts.empty();
}

void RCConnection::AddTransaction(RCTransaction& call) {
  if (mGathersStats) {
    std::lock_guard const lock(mStatsMutex);
    GetStatsRecorder(call.GetSessionId(), true).Add(RCStatsItem::kReceived, call.GetInputLength());
  }
  std::lock_guard const lock(mCallsMutex);
  mCalls.insert(&call);
}

// A call that began before the last look counts from there on.
std::uint64_t RCConnection::RemoveTransaction(RCTransaction& call) {
  call.SetEndTick();
  std::uint64_t const elapsed = call.GetEndTick().DiffMicroSecs(call.GetStartTick());
  std::uint64_t counted = 0;
  {
    std::lock_guard const lock(mCallsMutex);
    mCalls.erase(&call);
    counted = std::min(elapsed, call.GetEndTick().DiffMicroSecs(mLastStatistics));
  }
  if (!mGathersStats) return elapsed;
  auto const slept = static_cast<std::uint32_t>(call.GetSleepTickerDeltaPtr()->exchange(0));
  auto const waited = static_cast<std::uint32_t>(call.GetIOTickerDeltaPtr()->exchange(0));
  {
    std::lock_guard const lock(mStatsMutex);
    Recorder& recorder = GetStatsRecorder(call.GetSessionId(), false);
    recorder.Add(RCStatsItem::kCompleted, 1);
    recorder.Add(RCStatsItem::kSent, call.GetTransactionLength());
    recorder.Add(RCStatsItem::kElapsed, counted);
    recorder.Add(RCStatsItem::kSlept, slept);
    recorder.Add(RCStatsItem::kWaited, waited);
  }
  RCNetworkStack::AddToTopCalls(call, elapsed, static_cast<std::uint32_t>(counted), slept, waited);
  return elapsed;
}

void RCConnection::DumpTransactionList() const {
  std::lock_guard const lock(mCallsMutex);
  for (RCTransaction const* const call : mCalls) {
    DebugPrint(2) << "  sess: " << call->GetSessionId() << " op: " << int{call->GetOpCode()}
                  << " elapsed: " << call->GetStartTick().DiffCurrentMicroSecs()
                  << " task: " << call->GetLastTaskId() << " pct: " << call->GetPercentDone();
  }
}

// --- What a connection has moved -----------------------------------------------------------------------------------------

void RCConnection::SetStatsGathering(bool on) {
  std::lock_guard const lock(mCallsMutex);
  if (on) mLastStatistics = MicroTick::CurrentTick();
  mGathersStats = on;
}

// Those of a session, or else those of the connection. Under the mutex of the statistics.
RCConnection::Recorder& RCConnection::GetStatsRecorder(std::uint32_t sessionId, bool create) {
  if (create) {
    std::unique_ptr<Recorder>& recorder = mSessionStats[sessionId];
    if (!recorder) recorder = std::make_unique<Recorder>();
    return *recorder;
  }
  auto const found = mSessionStats.find(sessionId);
  return found != mSessionStats.end() ? *found->second : mTotals;
}

void RCConnection::CountCallsInProgress() {
  std::lock_guard const lock(mCallsMutex);
  MicroTick const now = MicroTick::CurrentTick();
  std::uint64_t const period = now.DiffMicroSecs(mLastStatistics);
  for (RCTransaction* const call : mCalls) {
    std::uint64_t const elapsed = now.DiffMicroSecs(call->GetStartTick());
    std::uint64_t const counted = std::min(elapsed, period);
    auto const slept = static_cast<std::uint32_t>(call->GetSleepTickerDeltaPtr()->exchange(0));
    auto const waited = static_cast<std::uint32_t>(call->GetIOTickerDeltaPtr()->exchange(0));
    {
      std::lock_guard const statsLock(mStatsMutex);
      Recorder& recorder = GetStatsRecorder(call->GetSessionId(), false);
      recorder.Add(RCStatsItem::kInProgress, 1);
      recorder.Add(RCStatsItem::kElapsed, counted);
      recorder.Add(RCStatsItem::kSlept, slept);
      recorder.Add(RCStatsItem::kWaited, waited);
    }
    RCNetworkStack::AddToTopCalls(*call, elapsed, static_cast<std::uint32_t>(counted), slept, waited);
  }
  mLastStatistics = now;
}

static bool IsEmpty(StatsItem<RCStatsItem::kCounters> const& counts) {
  for (int i = 0; i < RCStatsItem::kCounters; ++i) {
    if (counts[i] != 0) return false;
  }
  return true;
}

void RCConnection::GetAndResetStatsInfo(std::vector<RCStatsItem>& items, bool reset) {
  CountCallsInProgress();
  std::lock_guard const lock(mStatsMutex);
  std::size_t const begin = items.size();
  std::erase_if(mSessionStats, [&](auto const& session) {
    RCStatsItem const item{mId, session.first, session.second->Get(reset)};
    if (IsEmpty(item.counts)) return true;
    items.push_back(item);
    return false;
  });
  RCStatsItem const own{mId, 0, mTotals.Get(reset)};
  if (IsEmpty(own.counts)) return;
  if (items.size() == begin + 1 && !IsRemoteMultiSession()) {
    items.back().counts += own.counts;
  } else {
    items.push_back(own);
  }
}

void RCConnectionList::SetStatsGathering(bool on) {
  ForEach([&](RCConnection& connection) { connection.SetStatsGathering(on); });
}

void RCConnectionList::GatherStatistics(std::vector<RCStatsItem>& items, bool reset) {
  ForEach([&](RCConnection& connection) { connection.GetAndResetStatsInfo(items, reset); });
}

void RCConnectionList::GetTotalStatistics(RCStatsItem& total, bool reset) {
  std::vector<RCStatsItem> items;
  GatherStatistics(items, reset);
  if (items.size() == 1) {
    total = items[0];
    return;
  }
  total.counts.Clear();
  for (RCStatsItem const& item : items) total.counts += item.counts;
}

// --- The slowest calls ---------------------------------------------------------------------------------------------------

namespace {

// Two maps in turn: the application reads the one while the other fills.
struct TopCallsStore {
  std::mutex mutex;
  std::array<RCNetworkStack::TopCalls, 2> maps;
  int current = 0;
  std::atomic<std::size_t> count{0};    // of the current one,
  std::atomic<std::uint64_t> least{0};  // and its fastest
  LockFreeStack<RCTopCallEntry> spare{true};

  void Note() {
    RCNetworkStack::TopCalls const& map = maps[current];
    count = map.size();
    least = map.empty() ? 0 : map.begin()->first;
  }
  void Clear(int which) {
    for (auto const& [elapsed, entry] : maps[which]) spare.Push(entry);
    maps[which].clear();
    Note();
  }
};
TopCallsStore& GetTopCalls() {
  static auto* const calls = new TopCallsStore;
  return *calls;
}

}  // namespace

void RCTopCallEntry::Set(RCTransaction const& call, std::uint64_t elapsedTime, std::uint32_t countedTime,
                         std::uint32_t sleptTime, std::uint32_t waitedTime) {
  connectionId = call.GetConnectionPtr()->GetConnectionId();
  sessionId = call.GetSessionId();
  start = call.GetStartTick();
  end = call.GetEndTick();
  elapsed = elapsedTime;
  inputLength = call.GetInputLength();
  outputLength = end.GetValue() != 0 ? call.GetTransactionLength() : 0;
  counted = countedTime;
  slept = sleptTime;
  waited = waitedTime;
  lastTaskId = static_cast<std::uint32_t>(call.GetLastTaskId());
  percentDone = call.GetPercentDone();
  opcode = call.GetOpCode();
  file = call.GetFileId() != 0 ? call.GetFileId() : static_cast<std::uint32_t>(call.GetTargetFile());
  targetKey = call.GetTargetKey();
}

void RCNetworkStack::AddToTopCalls(RCTransaction const& call, std::uint64_t elapsed, std::uint32_t counted,
                                   std::uint32_t slept, std::uint32_t waited) {
  TopCallsStore& calls = GetTopCalls();
  if (!sGatherTopCalls || (calls.count >= sTopCallsMaximum && elapsed <= calls.least)) return;
  RCTopCallEntry* entry = calls.spare.Pop();
  if (!entry) entry = new RCTopCallEntry;
  entry->Set(call, elapsed, counted, slept, waited);
  std::lock_guard const lock(calls.mutex);
  TopCalls& map = calls.maps[calls.current];
  map.emplace(elapsed, entry);
  if (map.size() > sTopCallsMaximum) {
    calls.spare.Push(map.begin()->second);
    map.erase(map.begin());
  }
  calls.Note();
}

void RCNetworkStack::ClearTopCallsMap() {
  TopCallsStore& calls = GetTopCalls();
  std::lock_guard const lock(calls.mutex);
  calls.Clear(calls.current);
}

void RCNetworkStack::SetConnectionStatsGathering(bool statistics, bool topCalls) {
  if (topCalls && !sGatherTopCalls) ClearTopCallsMap();
  sGatherTopCalls = topCalls;
  sGatherStatistics = statistics;
  mConnections.SetStatsGathering(statistics);
}

RCNetworkStack::TopCalls const* RCNetworkStack::GatherConnectionStats(std::vector<RCStatsItem>& items) {
  items.clear();
  mConnections.GatherStatistics(items, true);
  if (!sGatherTopCalls) return nullptr;
  TopCallsStore& calls = GetTopCalls();
  std::lock_guard const lock(calls.mutex);
  int const ended = std::exchange(calls.current, 1 - calls.current);
  calls.Clear(calls.current);
  return &calls.maps[ended];
}

// --- For diagnosis -------------------------------------------------------------------------------------------------------

static unistring GetSystemName(int executableType) {
  switch (executableType) {
    case 0:
      return u"Mac32";
    case 1:
      return u"Win32";
    case 2:
      return u"Linux32***";
    case 3:
      return u"iOS";
    case 16:
      return u"Mac64";
    case 17:
      return u"Win64";
    case 18:
      return u"Linux64";
  }
  return ToDigits(executableType);
}

void RCNetworkStack::DumpConnectionInfo() const {
  constexpr int kDump = 2;
  if (!gDebugger.IsPrintable(kDump)) return;
  std::string const rule(80, '-');
  DebugPrint(kDump) << "-- Connections: " << rule;
  DebugPrint(kDump)
      << "ConnID\tConnct?\tInited?\tRefs\tLastHeardSec\tIPaddress\tResolvedAddress\tName\tOS\tVersion\t"
         "Language\tMACaddress";
  mConnections.ForEach([&](RCConnection const& connection) {
    {
      DebugStreamMsg line;
      line << connection.GetConnectionId() << "\t" << (connection.IsConnected() ? "connect\t" : "disconn\t")
           << (connection.GotFromBindCall() ? "local\t" : "remote\t") << connection.GetReferenceCount()
           << "\t" << Tick(connection.GetLastHeardFrom()).DiffCurrentSecs();
      for (unistring const& text :
           {connection.GetRemoteAddress().GetAddressString(),
            connection.GetResolvedAddress().GetAddressString(), connection.GetRemoteName(),
            GetSystemName(connection.GetRemoteExecutableType()), connection.GetRemoteVersionString(),
            Locale::GetNonLocalizedLanguage(connection.GetRemoteSystemLanguage()),
            connection.GetRemoteMACAddress()})
        line << "\t" << unistring(text.substr(0, text.find(u'\r')));
    }
    if (gDebugger.HasBit(kShowsCalls)) connection.DumpTransactionList();
  });
  DebugPrint(kDump) << rule << "----------------";
}

}  // namespace Velmar
