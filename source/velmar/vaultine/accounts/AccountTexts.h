#pragma once

#include <cstdint>

#include "DBResource.h"
#include "vaultine/frame/ResourceKeys.h"

namespace Velmar {

// A text of the resources, or the English one where an application runs without them.
inline unistring GetAccountText(std::uint32_t id, char16_t const* english) {
  unistring const text = GetMessageText(id);
  return text.empty() ? unistring(english) : text;
}

}  // namespace Velmar
