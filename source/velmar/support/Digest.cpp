#include "support/Digest.h"

#include <openssl/core_names.h>
#include <openssl/evp.h>
#include <openssl/params.h>

#include "support/Unicode.h"

namespace Velmar {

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

bool CRC::SetFromBase16String(unistring const& text) { return ConvertBase16StringToData(text, mBytes.data(), kSize); }

CRCContext::CRCContext() : mContext(EVP_MD_CTX_new()) { EVP_DigestInit_ex(mContext, EVP_md5(), nullptr); }
CRCContext::~CRCContext() { EVP_MD_CTX_free(mContext); }
void CRCContext::Update(void const* data, std::size_t size) { EVP_DigestUpdate(mContext, data, size); }

void CRCContext::Update(Locale::Type type) {
  unsigned char const bytes[4] = {0, 0, 0, static_cast<unsigned char>(type)};
  Update(bytes, 4);
}

CRC CRCContext::Get() {
  CRC result;
  EVP_DigestFinal_ex(mContext, result.GetBytes(), nullptr);
  EVP_DigestInit_ex(mContext, EVP_md5(), nullptr);
  return result;
}

SHA256Context::SHA256Context(void const* key, std::size_t length) {
  if (key) {
    mKey.assign(static_cast<char const*>(key), length);
    EVP_MAC* const mac = EVP_MAC_fetch(nullptr, "HMAC", nullptr);
    mKeyed = EVP_MAC_CTX_new(mac);
    EVP_MAC_free(mac);
  } else {
    mContext = EVP_MD_CTX_new();
  }
  Begin();
}

SHA256Context::~SHA256Context() {
  EVP_MD_CTX_free(mContext);
  EVP_MAC_CTX_free(mKeyed);
  SecureClear(mKey);
}

void SHA256Context::Begin() {
  if (mContext) {
    EVP_DigestInit_ex(mContext, EVP_sha256(), nullptr);
    return;
  }
  char digest[] = "SHA256";
  OSSL_PARAM const parameters[] = {OSSL_PARAM_construct_utf8_string(OSSL_MAC_PARAM_DIGEST, digest, 0), OSSL_PARAM_construct_end()};
  EVP_MAC_init(mKeyed, reinterpret_cast<unsigned char const*>(mKey.data()), mKey.size(), parameters);
}

void SHA256Context::Update(void const* data, std::size_t size) {
  if (mContext) {
    EVP_DigestUpdate(mContext, data, size);
  } else {
    EVP_MAC_update(mKeyed, static_cast<unsigned char const*>(data), size);
  }
}

SHA256 SHA256Context::Get() {
  SHA256 result;
  if (mContext) {
    EVP_DigestFinal_ex(mContext, result.GetBytes(), nullptr);
  } else {
    std::size_t size = 0;
    EVP_MAC_final(mKeyed, result.GetBytes(), &size, SHA256::kSize);
  }
  Begin();
  return result;
}

}  // namespace Velmar
