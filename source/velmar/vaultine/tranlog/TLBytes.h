#pragma once

#include <bit>
#include <concepts>
#include <cstdint>
#include <cstring>
#include <string>
#include <string_view>

namespace Velmar {

static_assert(std::endian::native == std::endian::little, "records of the log stand in the machine's order");

// Numbers in records of the log are little-endian and unaligned.
template <std::unsigned_integral Number>
void TLPut(std::string& out, Number value) {
  out.append(reinterpret_cast<char const*>(&value), sizeof value);
}
template <std::unsigned_integral Number>
void TLPutAt(std::string& out, std::size_t at, Number value) {
  std::memcpy(out.data() + at, &value, sizeof value);
}

// Takes fields off the front of what was read. Once something is missing, all further fields are, too.
class TLFields {
public:
  explicit TLFields(std::string_view bytes) noexcept : mRest(bytes) {}

  template <std::unsigned_integral Number>
  Number Get() noexcept {
    Number value = 0;
    std::string_view const bytes = GetBytes(sizeof value);
    if (!bytes.empty()) std::memcpy(&value, bytes.data(), sizeof value);
    return value;
  }
  std::string_view GetBytes(std::size_t count) noexcept {
    if (count > mRest.size()) {
      mRest = {};
      mIsWhole = false;
      return {};
    }
    std::string_view const bytes = mRest.substr(0, count);
    mRest.remove_prefix(count);
    return bytes;
  }
  std::string_view GetRest() const noexcept { return mRest; }
  bool IsWhole() const noexcept { return mIsWhole; }  // nothing was missing so far

private:
  std::string_view mRest;
  bool mIsWhole = true;
};

}  // namespace Velmar
