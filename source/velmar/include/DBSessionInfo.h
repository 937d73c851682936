#pragma once

#include <cstdint>
#include <memory>
#include <utility>

#include "support/Thread.h"

namespace Velmar {

// For whom a thread works. Threads that it starts work for the same session, with the same rights.
class VELMAR_EXPORT DBSessionInfo : public Thread::Storage {
public:
  static DBSessionInfo& Get() { return Thread::Storage::Get<DBSessionInfo>(); }
  std::unique_ptr<Storage> CopyToChildThread() const override {
    return std::make_unique<DBSessionInfo>(*this);
  }

  std::uint32_t sessionId = 0;  // 0: for none
  std::uint8_t summaryOpDefault = 1;
  bool allowSummaryDisable = true;
  bool summariesEnabled = true;
  bool cacheNaNSummaries = true;
  bool hasAccessOverride = false;

  // While a formula decides about access, it may read everything.
  class AccessOverride {
  public:
    AccessOverride() : mInfo(Get()), mFormer(std::exchange(mInfo.hasAccessOverride, true)) {}
    ~AccessOverride() { mInfo.hasAccessOverride = mFormer; }
    AccessOverride(AccessOverride const&) = delete;
    AccessOverride& operator=(AccessOverride const&) = delete;

  private:
    DBSessionInfo& mInfo;
    bool const mFormer;
  };
};

}  // namespace Velmar
