#include "DBAuthenticationInfo.h"
#include "DBSortSpec.h"
#include "HostInfo.h"
#include "IPAddress.h"
#include "Impersonator.h"
#include "RCNetworkStack.h"
#include "VaultineController.h"
#include "support/ApplicationInfo.h"
#include "support/ByteBuffer.h"
#include "support/FixPt.h"
#include "support/Locale.h"
#include "vaultine/locks/DBLockError.h"
#include "vaultine/locks/DBLockMgr.h"
#include "vaultine/locks/DBLockSessions.h"
#include "vaultine/storage/EngineEvents.h"
#include "vaultine/storage/HBEngine.h"
#include "vaultine/storage/HCacheMgr.h"

using namespace Velmar;

// Who has a record, and what the engine tells of its work.
static bool HearsOfOthers() {
  VaultineController engine;
  if (!engine.Start(true, 4096, nullptr, false, false)) return false;
  auto const events = std::make_shared<MsgQ>();
  EngineEventSender::SetEngineEventQ(events);
  EngineEventSender::Send(33, 1, 2, 3);
  std::unique_ptr<Msg> const event(events->TryGetMsg());

  HBKey<5> table;
  table.Concat(HBSerialKey<5>(129), KItems);
  DBLockUser const anna(1, 1, nullptr), ben(2, 2, nullptr);
  DBLockPathPtr const place = DBLock::MakePath(1, table, 1);
  DBLockMgr& locks = *engine.GetLockMgr();
  DBLockError conflict(0);
  return event && event->GetCode() == 33 && locks.Lock(kDBLockX, anna, place, 0, nullptr) == 0 &&
         conflict.Retrieve(locks.Lock(kDBLockX, ben, place, 0, nullptr)) &&
         !conflict.GetConflictNameList().empty() && locks.NotifyOfConflict(conflict.GetLock(), 16, {}) == 0;
}

static bool SetsTheCache() {
  VaultineController engine;
  if (!engine.Start(true, 4096, nullptr, false, false)) return false;
  HCacheMgr& cache = *HBEngine::sEngine->GetCacheMgr();
  cache.SetFlushDelay(10);
  StatsItem<2> hitsAndMisses;
  cache.GetAndResetCacheHitStatsInfo(hitsAndMisses);
  return cache.SetCacheSize(8192) > 8000 && cache.FlushEntireCache();
}

// A call of its own, and the hosts that it finds.
static bool ReachesOthers() {
  class Script final : public RCTransaction {
  public:
    using RCTransaction::RCTransaction;
    bool Perform() override {
      unistring const name = Pop<unistring>();
      ResetPerformPush();
      Push(name);
      return true;
    }
  };
  VaultineController engine;
  if (!engine.Start(true, 4096, nullptr, false, false)) return false;
  engine.Network().Register<Script>(30, "Perform Script on Server");
  std::vector<HostInfo> const hosts{HostInfo(u"192.0.2.1:5003")};
  RCConnectionPtr connection;
  DBError const error = engine.Network().BindAnyRemoteConnection(hosts, connection, 1);
  return error == kErrorNoHost && !connection && hosts[0].address.GetPort() == 5003 &&
         IPAddress::IsAddressOneOfMine(u"localhost") && !Impersonator(u"anna", u"").Impersonate({});
}

// Exporting a class does nothing for the operators beside it.
static bool Compares() {
  DBSortSpec byName, byPrice;
  byName.Add(
      DBSortSpec::Entry(DBSortSpec::Entry::kAscending, DBFieldSpec(HBSerialKey<5>(129), HBSerialKey<5>(1))));
  byPrice.Add(
      DBSortSpec::Entry(DBSortSpec::Entry::kAscending, DBFieldSpec(HBSerialKey<5>(129), HBSerialKey<5>(2))));
  return byName == DBSortSpec(byName) && !(byName == byPrice) && byName < byPrice &&
         ByteBuffer("ab", 2) == ByteBuffer("ab", 2) &&
         !(DBAuthenticationInfo(u"anna", u"") == DBAuthenticationInfo(u"ben", u""));
}

int main() {
  Locale const english(Locale::kEnglish);
  FixPt const sum = FixPt(u"0.1", english) + FixPt(u"0.2", english);
  if (sum.AsUnistring(english) != u"0.3" || !Compares()) return 1;
  return HearsOfOthers() && SetsTheCache() && ReachesOthers() ? 0 : 1;
}
