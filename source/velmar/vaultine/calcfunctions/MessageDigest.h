#pragma once

#include <openssl/types.h>

#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <string_view>

#include "support/Unistring.h"

namespace Velmar {

// One of the digests that formulas know by name, fed in pieces.
class MessageDigest {
public:
  // Without regard to case; none for an unknown name, SHA512 for an empty one.
  static std::optional<MessageDigest> Make(unistring const& name);

  void Update(std::string_view bytes);
  std::string Get();  // then it begins anew
  // An HMAC is the digest of what this gives with 5C, and then that of what it gives with 36 and the data.
  std::string MakeKeyBlock(std::string_view key, unsigned char filling);
  EVP_MD const* GetType() const noexcept { return mType; }  // null: MDC-2

private:
  explicit MessageDigest(EVP_MD const* type);
  void Begin();
  void AddBlock(unsigned char const (&block)[8]);

  struct Free {
    void operator()(EVP_MD_CTX* context) const noexcept;
  };
  EVP_MD const* mType;
  std::unique_ptr<EVP_MD_CTX, Free> mContext;
  // Of MDC-2, which OpenSSL need not have.
  unsigned char mHalves[2][8] = {};
  std::string mPending;
};

}  // namespace Velmar
