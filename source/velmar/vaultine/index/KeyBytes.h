#pragma once

#include <string_view>

#include "HBKey.h"

namespace Velmar {

// A key of one part, as indexes have it for a value, of its bytes.
template <int N>
HBKey<N> KeyOf(std::string_view bytes) noexcept {
  HBKey<N> key(KNull);
  key.Append(reinterpret_cast<unsigned char const*>(bytes.data()), static_cast<int>(bytes.size()));
  return key;
}

}  // namespace Velmar
