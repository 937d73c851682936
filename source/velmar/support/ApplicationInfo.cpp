#include "support/ApplicationInfo.h"

#include <atomic>

namespace Velmar {

namespace {
std::atomic<int> sType{ApplicationInfo::kOtherTool};
}

int ApplicationInfo::GetApplicationType() noexcept { return sType.load(std::memory_order_relaxed); }
void ApplicationInfo::SetApplicationType(int type) noexcept { sType = type; }

}  // namespace Velmar
