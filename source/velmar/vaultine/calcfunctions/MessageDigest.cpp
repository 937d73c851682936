#include "vaultine/calcfunctions/MessageDigest.h"

#include <openssl/des.h>
#include <openssl/evp.h>

#include <cstring>
#include <new>

namespace Velmar {

void MessageDigest::Free::operator()(EVP_MD_CTX* context) const noexcept { EVP_MD_CTX_free(context); }

std::optional<MessageDigest> MessageDigest::Make(unistring const& name) {
  constexpr struct {
    char const* name;
    EVP_MD const* (*type)();
  } kTypes[] = {{"SHA512", EVP_sha512}, {"MD5", EVP_md5},       {"MDC2", nullptr},     {"SHA1", EVP_sha1},
                {"SHA224", EVP_sha224}, {"SHA256", EVP_sha256}, {"SHA384", EVP_sha384}};
  for (auto const& type : kTypes) {
    if (name.empty() || name.CaseInsensitiveCompare(unistring::FromASCII(type.name)) == 0)
      return MessageDigest(type.type ? type.type() : nullptr);
  }
  return {};
}

MessageDigest::MessageDigest(EVP_MD const* type) : mType(type) {
  if (type) mContext.reset(EVP_MD_CTX_new());
  if (type && !mContext) throw std::bad_alloc();
  Begin();
}

void MessageDigest::Begin() {
  if (mType) {
    if (EVP_DigestInit_ex(mContext.get(), mType, nullptr) != 1) throw std::bad_alloc();
    return;
  }
  std::memset(mHalves[0], 0x52, sizeof mHalves[0]);
  std::memset(mHalves[1], 0x25, sizeof mHalves[1]);
  mPending.clear();
}

void MessageDigest::Update(std::string_view bytes) {
  if (mType) {
    EVP_DigestUpdate(mContext.get(), bytes.data(), bytes.size());
    return;
  }
  mPending.append(bytes);
  unsigned char block[8];
  std::size_t at = 0;
  for (; mPending.size() - at >= sizeof block; at += sizeof block) {
    std::memcpy(block, mPending.data() + at, sizeof block);
    AddBlock(block);
  }
  mPending.erase(0, at);
}

// Both halves encrypt the block, each under itself as the key, and then swap their right sides.
void MessageDigest::AddBlock(unsigned char const (&block)[8]) {
  constexpr unsigned char kMarks[] = {0x40, 0x20};
  for (int i = 0; i < 2; ++i) {
    DES_cblock key;
    DES_cblock input;
    DES_cblock output;
    DES_key_schedule schedule;
    std::memcpy(key, mHalves[i], sizeof key);
    std::memcpy(input, block, sizeof input);
    key[0] = static_cast<unsigned char>((key[0] & 0x9F) | kMarks[i]);
    DES_set_odd_parity(&key);
    DES_set_key_unchecked(&key, &schedule);
    DES_ecb_encrypt(&input, &output, &schedule, DES_ENCRYPT);
    for (int j = 0; j < 8; ++j) mHalves[i][j] = static_cast<unsigned char>(output[j] ^ block[j]);
  }
  for (int j = 4; j < 8; ++j) std::swap(mHalves[0][j], mHalves[1][j]);
}

std::string MessageDigest::Get() {
  std::string digest(EVP_MAX_MD_SIZE, '\0');
  if (mType) {
    unsigned length = 0;
    EVP_DigestFinal_ex(mContext.get(), reinterpret_cast<unsigned char*>(digest.data()), &length);
    digest.resize(length);
  } else {
    if (!mPending.empty()) Update(std::string(8 - mPending.size(), '\0'));
    digest.assign(reinterpret_cast<char const*>(mHalves), sizeof mHalves);
  }
  Begin();
  return digest;
}

std::string MessageDigest::MakeKeyBlock(std::string_view key, unsigned char filling) {
  std::size_t const size = mType ? static_cast<std::size_t>(EVP_MD_get_block_size(mType)) : 8;
  std::string block(key);
  if (key.size() > size) {
    Update(key);
    block = Get();
  }
  block.resize(size);  // a digest of MDC-2 is longer than its blocks: the rest counts nothing
  for (char& c : block) c = static_cast<char>(c ^ filling);
  return block;
}

}  // namespace Velmar
