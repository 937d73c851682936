#pragma once

#include <string>

#include "DBTableProxy.h"

namespace Velmar {

// While it lives, the file user has the global values that others get: those of the file, and what he has entered since the last upload.
// What is stored for everybody follows these. Then he has his own again, but for what another of his threads has entered meanwhile.
class DBTableProxy::CommonGlobals {
public:
  explicit CommonGlobals(DBTableProxy& table);
  ~CommonGlobals();
  CommonGlobals(CommonGlobals const&) = delete;
  CommonGlobals& operator=(CommonGlobals const&) = delete;
  // His own could not be kept, and nothing has changed.
  bool HasFailed() const noexcept { return mHasFailed; }

private:
  DBTableProxy& mTable;
  HBTempPosition mOwn;
  std::string mCommon;
  std::map<HBKey<10>, std::shared_ptr<DBStoredContainer>> mContainers;
  bool mHasOwn = false;
  bool mHasFailed = false;
};

}  // namespace Velmar
