#pragma once

#include <cstdint>
#include <memory>
#include <utility>

#include "support/Thread.h"

namespace Velmar {

class DBFileUser;

// For whom a thread works. Threads that it starts work for the same session, with the same rights.
class VELMAR_EXPORT DBSessionInfo : public Thread::Storage {
public:
  static DBSessionInfo& Get() { return Thread::Storage::Get<DBSessionInfo>(); }
  std::unique_ptr<Storage> CopyToChildThread() const override {
    auto copy = std::make_unique<DBSessionInfo>(*this);
    copy->mFullAccess = nullptr;  // it may outlive what it was given for
    return copy;
  }

  std::uint32_t sessionId = 0;  // 0: for none
  std::uint8_t summaryOpDefault = 1;
  bool allowSummaryDisable = true;
  bool summariesEnabled = true;
  bool cacheNaNSummaries = true;
  bool hasAccessOverride = false;
  // Whose rule is asked. He may have gone: threads that were started meanwhile can outlive that.
  DBFileUser const* ruleOf = nullptr;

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
  // The same for a rule that says which records somebody may have. What can't be calculated for it is an error there: it would take "?" for a
  // value, and show what it hides.
  class Rule {
  public:
    explicit Rule(DBFileUser const& fileUser)
        : mInfo(Get()), mFormer(std::exchange(mInfo.ruleOf, &fileUser)) {}
    ~Rule() { mInfo.ruleOf = mFormer; }
    Rule(Rule const&) = delete;
    Rule& operator=(Rule const&) = delete;

  private:
    AccessOverride const mMayReadAll;
    DBSessionInfo& mInfo;
    DBFileUser const* const mFormer;
  };

  // To find out in between what its user may read himself.
  class OwnRights {
  public:
    OwnRights()
        : mInfo(Get()),
          mHadOverride(std::exchange(mInfo.hasAccessOverride, false)),
          mFormer(std::exchange(mInfo.ruleOf, nullptr)) {}
    ~OwnRights() {
      mInfo.hasAccessOverride = mHadOverride;
      mInfo.ruleOf = mFormer;
    }
    OwnRights(OwnRights const&) = delete;
    OwnRights& operator=(OwnRights const&) = delete;

  private:
    DBSessionInfo& mInfo;
    bool const mHadOverride;
    DBFileUser const* const mFormer;
  };

  // While the engine itself works in a file, it may do everything there. Other threads of the same user keep his rights.
  class FullAccess {
  public:
    explicit FullAccess(DBFileUser const& fileUser)
        : mFileUser(fileUser), mInfo(Get()), mOuter(std::exchange(mInfo.mFullAccess, this)) {}
    ~FullAccess() { mInfo.mFullAccess = mOuter; }
    FullAccess(FullAccess const&) = delete;
    FullAccess& operator=(FullAccess const&) = delete;

  private:
    friend class DBSessionInfo;
    DBFileUser const& mFileUser;
    DBSessionInfo& mInfo;
    FullAccess const* const mOuter;
  };
  bool HasFullAccess(DBFileUser const& fileUser) const noexcept {
    for (FullAccess const* given = mFullAccess; given; given = given->mOuter) {
      if (&given->mFileUser == &fileUser) return true;
    }
    return false;
  }

private:
  FullAccess const* mFullAccess = nullptr;
};

}  // namespace Velmar
