#pragma once

#include <cstddef>
#include <cstdint>
#include <string_view>
#include <vector>

#include "support/Error.h"
#include "support/Unistring.h"

namespace Velmar {

// What is made of a password: bytes that are overwritten when they are no longer needed. Comparing two takes
// the same time wherever they differ.
class VELMAR_EXPORT PasswordHash {
public:
  constexpr PasswordHash() noexcept = default;
  explicit PasswordHash(std::size_t size) : mBytes(size) {}
  PasswordHash(void const* bytes, std::size_t size) { Set(bytes, size); }
  PasswordHash(PasswordHash const& other) = default;
  PasswordHash(PasswordHash&& other) noexcept = default;
  PasswordHash& operator=(PasswordHash const& other);
  PasswordHash& operator=(PasswordHash&& other) noexcept;
  ~PasswordHash() { Clear(); }

  void Set(void const* bytes, std::size_t size);
  void Clear() noexcept;
  unsigned char const* GetBytes() const noexcept { return mBytes.data(); }
  std::size_t GetSize() const noexcept { return mBytes.size(); }
  friend bool operator==(PasswordHash const& a, PasswordHash const& b) noexcept { return a.Equals(b); }

  // Fills `out` with as many bytes as it has. Passwords stand in files under what this gives, so it never
  // changes: PBKDF2 with HMAC-SHA-512 over the UTF-8 text, the pepper behind the salt. Fewer than 10,000
  // rounds count as 10,000, because stored hashes ask for one and could else be tried billions of times a
  // second. After an error `out` is empty.
  static Error ComputePasswordHash(unistring const& text, void const* salt, std::size_t saltLength,
                                   std::string_view pepper, std::uint32_t iterations, PasswordHash& out,
                                   int algorithm = 1);

private:
  bool Equals(PasswordHash const& other) const noexcept;

  std::vector<unsigned char> mBytes;
};

}  // namespace Velmar
