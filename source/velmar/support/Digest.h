#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <string_view>

#include "support/Error.h"
#include "support/Export.h"
#include "support/Locale.h"
#include "support/Unistring.h"

struct evp_md_ctx_st;

namespace Velmar {

class ByteBuffer;

// Digests stand in files and on the wire: what goes in and what comes out never changes. A text is fed as its
// UTF-16 bytes, low byte first, and a language as its number in 4 bytes, big-endian.

// The digest of a content: MD5, 16 bytes. Equal ones count as equal contents.
class VELMAR_EXPORT CRC {
public:
  static constexpr std::size_t kSize = 16;

  friend bool operator==(CRC const&, CRC const&) = default;
  unsigned char* GetBytes() noexcept { return mBytes.data(); }
  unsigned char const* GetBytes() const noexcept { return mBytes.data(); }
  bool SetFromBase16String(unistring const& text);
  unistring ConvertToBase16String() const { return ConvertDataToBase16String(mBytes.data(), kSize); }

  // Two upper-case digits for each byte; reading fails on anything else.
  static unistring ConvertDataToBase16String(void const* data, std::size_t size);
  static bool ConvertBase16StringToData(std::u16string_view text, void* data, std::size_t size);

private:
  std::array<unsigned char, kSize> mBytes{};
};

// Fed in pieces. After Get it begins anew. Each context belongs to one thread at a time.
class VELMAR_EXPORT CRCContext {
public:
  CRCContext();
  ~CRCContext();
  CRCContext(CRCContext const&) = delete;
  CRCContext& operator=(CRCContext const&) = delete;

  void Update(void const* data, std::size_t size);
  void Update(std::u16string_view text) { Update(text.data(), text.size() * 2); }
  void Update(Locale::Type type);
  Error Update(ByteBuffer const& data);  // when it can't be read
  CRC Get();

private:
  evp_md_ctx_st* mContext;
};

class VELMAR_EXPORT SHA256 {
public:
  static constexpr std::size_t kSize = 32;
  friend bool operator==(SHA256 const&, SHA256 const&) = default;
  unsigned char* GetBytes() noexcept { return mBytes.data(); }
  unsigned char const* GetBytes() const noexcept { return mBytes.data(); }
  void Clear() noexcept;  // for one that is used as a key

private:
  std::array<unsigned char, kSize> mBytes{};
};

// Made with a key it gives HMAC-SHA-256.
class VELMAR_EXPORT SHA256Context {
public:
  SHA256Context() : SHA256Context(nullptr, 0) {}
  SHA256Context(void const* key, std::size_t length);
  ~SHA256Context();
  SHA256Context(SHA256Context const&) = delete;
  SHA256Context& operator=(SHA256Context const&) = delete;

  void Update(void const* data, std::size_t size);
  void Update(std::u16string_view text) { Update(text.data(), text.size() * 2); }
  SHA256 Get();

private:
  static constexpr std::size_t kBlock = 64;
  void Begin();
  void UpdateWithKey(unsigned char padding);

  evp_md_ctx_st* mContext;
  std::array<unsigned char, kBlock> mKey{};
  bool mIsKeyed;
  bool mHasBegun = false;
};

}  // namespace Velmar
