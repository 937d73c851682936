#pragma once

#include <array>
#include <cstddef>
#include <string>

#include "support/Export.h"

namespace Velmar {

// From the system's secure source. False when it has none to give, and then nothing secret may be made of
// them.
VELMAR_EXPORT bool Random_Bytes(void* bytes, std::size_t count) noexcept;

struct Random {
  static bool Bytes(void* bytes, std::size_t count) noexcept { return Random_Bytes(bytes, count); }
  // As secure, up to 256 bytes, and not by OpenSSL: a forked process would wait for ever for the locks that another thread had there. So
  // all that files need while they are open comes from here.
  VELMAR_EXPORT static bool BytesOfSystem(void* bytes, std::size_t count) noexcept;
};

// 16 random bytes that nobody else has; null until made with true.
class VELMAR_EXPORT UUniqueID {
public:
  constexpr UUniqueID() noexcept = default;
  explicit UUniqueID(bool make) noexcept {
    if (make) Random_Bytes(mBytes.data(), mBytes.size());
  }
  friend bool operator==(UUniqueID const&, UUniqueID const&) = default;
  friend auto operator<=>(UUniqueID const&, UUniqueID const&) = default;
  bool IsNull() const noexcept { return *this == UUniqueID(); }
  void SetBytes(unsigned char const (&bytes)[16]) noexcept { mBytes = std::to_array(bytes); }
  unsigned char const* GetBytes() const noexcept { return mBytes.data(); }

  std::string ConvertToHex(bool dashes = false) const;  // upper case; dashes after 8, 12, 16 and 20 digits
  static std::string GenerateAsHex(bool dashes) { return UUniqueID(true).ConvertToHex(dashes); }

private:
  std::array<unsigned char, 16> mBytes{};
};

}  // namespace Velmar
