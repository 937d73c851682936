#pragma once

#include <cstdint>
#include <map>

#include "HBKey.h"
#include "support/Thread.h"

namespace Velmar {

// Whoever changes a record hears nothing of what goes wrong with the fields that follow by themselves:
// calculations, lookups and entered data. An application that wants to know has its thread count these
// failures, by field: until behind the commit, for which most calculations wait.
class VELMAR_EXPORT DBEvalErrors : public Thread::Storage {
public:
  using Counts = std::map<HBSerialKey<5>, std::uint64_t>;
  static DBEvalErrors& Get();  // of the calling thread

  void StartRecording() noexcept { mIsRecording = true; }
  Counts StopRecording() {
    mIsRecording = false;
    return std::exchange(mCounts, {});
  }
  void AddError(HBSerialKey<5> const& field) {
    if (mIsRecording) ++mCounts[field];
  }

private:
  Counts mCounts;
  bool mIsRecording = false;
};

}  // namespace Velmar
