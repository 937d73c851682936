#include "HBTranLogManagerMain.h"

#include "support/Debug.h"
#include "vaultine/storage/EngineEvents.h"
#include "vaultine/tranlog/TLLog.h"
#include "vaultine/tranlog/TLOldLogs.h"

namespace Velmar {

namespace {

constexpr int kPrefLogPathSet = 122;
constexpr int kPrefMegabytesSet = 123;
constexpr int kPrefFileCountSet = 124;
constexpr int kPrefsSet = 125;

}  // namespace

HBTranLogManagerMain& HBTranLogManagerMain::instance() {
  static auto& one = *new HBTranLogManagerMain;
  return one;
}

void HBTranLogManagerMain::SetPrefLogPath(UniversalPath const& path) {
  // "/var/log/shop" is a folder here, also without a separator behind it.
  UniversalPath const folder =
      path.GetName().empty() ? path : UniversalPath(path.GetCommandLineFormat() + u"/");
  if (!folder.IsValid() || folder == mPrefLogPath) return;
  mPrefLogPath = folder;
  EngineEventSender::Send(kPrefLogPathSet, folder, 0, 0);
  EngineEventSender::Send(kPrefsSet, 0);
}

void HBTranLogManagerMain::SetPrefLogSize(int count, std::uint32_t megabytes) {
  constexpr int kMostFiles = static_cast<int>(TLOldLogs::kMostFiles);
  int const countBefore = mPrefFileCount;
  std::uint32_t const megabytesBefore = mPrefMegabytes;
  if (count >= 2 && count <= kMostFiles) {
    mPrefFileCount = count;
  } else if (count != 0) {
    DebugPrint(70) << "QNTS: invalid log file count preference " << count << " min/max 2/" << kMostFiles;
  }
  if (megabytes >= 1 && megabytes <= 4096) {
    mPrefMegabytes = megabytes;
  } else if (megabytes != 0) {
    DebugPrint(70) << "QNTS: invalid log file sizeMB preference " << megabytes << " min/max 1/4096";
  }
  if (mPrefFileCount != countBefore)
    EngineEventSender::Send(kPrefFileCountSet, static_cast<std::uint32_t>(mPrefFileCount), 0, 0);
  if (mPrefMegabytes != megabytesBefore) EngineEventSender::Send(kPrefMegabytesSet, mPrefMegabytes, 0, 0);
  if (mPrefFileCount != countBefore || mPrefMegabytes != megabytesBefore)
    EngineEventSender::Send(kPrefsSet, 0);
}

void HBTranLogManagerMain::GetPrefLogSize(int& count, std::uint32_t& megabytes) const noexcept {
  count = mPrefFileCount;
  megabytes = mPrefMegabytes;
}

void HBTranLogManagerMain::SetPrefSyncWrite(std::uint32_t mode) {
  constexpr std::uint32_t kAsItIs = 0xFFFFFFFF;
  if (mode <= 2) {
    mSyncWrite = mode;
  } else if (mode != kAsItIs) {
    DebugPrint(70) << "QNTS: invalid SyncWrite preference " << mode;
  }
}

void HBTranLogManagerMain::Install() { HBTranLog::sLog = &TLLog::instance(); }
Error HBTranLogManagerMain::Startup() { return TLLog::instance().Startup(); }
void HBTranLogManagerMain::Shutdown() { TLLog::instance().Shutdown(); }
bool HBTranLogManagerMain::IsDisabled() const noexcept { return TLLog::instance().IsDisabled(); }
void HBTranLogManagerMain::Dump() const { TLLog::instance().Dump(); }

}  // namespace Velmar
