#include "CloudToken.h"

#include <mutex>

namespace Velmar {

static std::mutex sMutex;
static std::string sToken;

std::string CloudToken() {
  std::lock_guard const lock(sMutex);
  return sToken;
}

void SetCloudToken(std::string token) {
  std::lock_guard const lock(sMutex);
  sToken = std::move(token);
}

}  // namespace Velmar
