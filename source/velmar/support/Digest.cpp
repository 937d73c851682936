#include "support/Digest.h"

#include <openssl/crypto.h>
#include <openssl/evp.h>

#include <algorithm>

#include "support/ByteBuffer.h"
#include "support/TakeMemory.h"
#include "support/Unicode.h"

namespace Velmar {

namespace {

// Looked up once: OpenSSL's own look-up for each use costs as much as the digest of a small value. They are
// in use until the process ends.
EVP_MD const* Fetch(char const* name, char const* properties) {
  return TakeMemory([&] { return EVP_MD_fetch(nullptr, name, properties); });
}
// It only finds out what has changed, and so may be used where a machine allows secrets no such digest.
EVP_MD const* MD5() {
  static EVP_MD const* const digest = Fetch("MD5", "-fips");
  return digest;
}
EVP_MD const* SHA256Digest() {
  static EVP_MD const* const digest = Fetch("SHA256", nullptr);
  return digest;
}

// It takes all its memory here, so that nothing fails later.
EVP_MD_CTX* MakeContext(EVP_MD const* type) {
  return TakeMemory([&]() -> EVP_MD_CTX* {
    EVP_MD_CTX* const context = EVP_MD_CTX_new();
    if (context && EVP_DigestInit_ex(context, type, nullptr) == 1) return context;
    EVP_MD_CTX_free(context);
    return nullptr;
  });
}

}  // namespace

unistring CRC::ConvertDataToBase16String(void const* data, std::size_t size) {
  unistring text;
  text.reserve(size * 2);
  for (std::size_t i = 0; i < size; ++i) {
    unsigned char const byte = static_cast<unsigned char const*>(data)[i];
    text += Unicode::NybbleToHex(byte >> 4);
    text += Unicode::NybbleToHex(byte & 15);
  }
  return text;
}

bool CRC::ConvertBase16StringToData(std::u16string_view text, void* data, std::size_t size) {
  if (text.size() != size * 2) return false;
  for (std::size_t i = 0; i < size; ++i) {
    int const high = Unicode::DecodeHexNybble(text[2 * i]);
    int const low = Unicode::DecodeHexNybble(text[2 * i + 1]);
    if (high < 0 || low < 0) return false;
    static_cast<unsigned char*>(data)[i] = static_cast<unsigned char>(high << 4 | low);
  }
  return true;
}

bool CRC::SetFromBase16String(unistring const& text) {
  return ConvertBase16StringToData(text, mBytes.data(), kSize);
}

CRCContext::CRCContext() : mContext(MakeContext(MD5())) {}
CRCContext::~CRCContext() { EVP_MD_CTX_free(mContext); }
void CRCContext::Update(void const* data, std::size_t size) { EVP_DigestUpdate(mContext, data, size); }

void CRCContext::Update(Locale::Type type) {
  unsigned char const bytes[4] = {0, 0, 0, static_cast<unsigned char>(type)};
  Update(bytes, 4);
}

Error CRCContext::Update(ByteBuffer const& data) {
  return data.ForEachPart([this](unsigned char const* bytes, std::uint32_t size) -> Error {
    Update(bytes, size);
    return 0;
  });
}

CRC CRCContext::Get() {
  CRC result;
  EVP_DigestFinal_ex(mContext, result.GetBytes(), nullptr);
  EVP_DigestInit_ex(mContext, MD5(), nullptr);
  return result;
}

void SHA256::Clear() noexcept { OPENSSL_cleanse(mBytes.data(), mBytes.size()); }

SHA256Context::SHA256Context(void const* key, std::size_t length)
    : mContext(MakeContext(SHA256Digest())), mIsKeyed(key != nullptr) {
  if (!key) return;
  if (length <= kBlock) {
    std::copy_n(static_cast<unsigned char const*>(key), length, mKey.begin());
  } else {
    EVP_DigestUpdate(mContext, key, length);
    EVP_DigestFinal_ex(mContext, mKey.data(), nullptr);
  }
}

SHA256Context::~SHA256Context() {
  EVP_MD_CTX_free(mContext);
  OPENSSL_cleanse(mKey.data(), mKey.size());
}

void SHA256Context::UpdateWithKey(unsigned char padding) {
  std::array<unsigned char, kBlock> padded;
  for (std::size_t i = 0; i < kBlock; ++i) padded[i] = mKey[i] ^ padding;
  EVP_DigestUpdate(mContext, padded.data(), kBlock);
  OPENSSL_cleanse(padded.data(), kBlock);
}

void SHA256Context::Begin() {
  mHasBegun = true;
  EVP_DigestInit_ex(mContext, SHA256Digest(), nullptr);
  if (mIsKeyed) UpdateWithKey(0x36);
}

void SHA256Context::Update(void const* data, std::size_t size) {
  if (!mHasBegun) Begin();
  EVP_DigestUpdate(mContext, data, size);
}

// With a key: the digest of the key and the digest of the key and the data (RFC 2104).
SHA256 SHA256Context::Get() {
  if (!mHasBegun) Begin();
  SHA256 result;
  EVP_DigestFinal_ex(mContext, result.GetBytes(), nullptr);
  if (mIsKeyed) {
    EVP_DigestInit_ex(mContext, SHA256Digest(), nullptr);
    UpdateWithKey(0x5C);
    EVP_DigestUpdate(mContext, result.GetBytes(), SHA256::kSize);
    EVP_DigestFinal_ex(mContext, result.GetBytes(), nullptr);
  }
  mHasBegun = false;
  return result;
}

}  // namespace Velmar
