#pragma once

#include <openssl/err.h>
#include <openssl/evp.h>

#include <memory>
#include <string>
#include <string_view>

#include "OpenSSL.h"
#include "support/MemoryBIO.h"

namespace Velmar {

using BioPtr = std::unique_ptr<BIO, OpenSSL::BIO_deleter>;
using KeyPtr = std::unique_ptr<EVP_PKEY, OpenSSL::EVP_PKEY_deleter>;

// Takes back what the operations of its block put on the thread's list of errors, where the next connection would take it
// for its own.
struct QuietErrors {
  QuietErrors() { ERR_set_mark(); }
  ~QuietErrors() { ERR_pop_to_mark(); }
  QuietErrors(QuietErrors const&) = delete;
  QuietErrors& operator=(QuietErrors const&) = delete;
};

BioPtr ReadFrom(std::string_view text);  // which must outlive it
// A private key in any form; null when there is none, or when it needs another passphrase.
KeyPtr ReadPrivateKey(std::string_view pem, std::string const& passphrase);

}  // namespace Velmar
