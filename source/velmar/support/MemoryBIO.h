#pragma once

#include <openssl/bio.h>

#include <string>

namespace Velmar {

// What has been written into a BIO that keeps it in memory.
inline std::string ContentOf(BIO* memory) {
  char* bytes = nullptr;
  long const size = BIO_get_mem_data(memory, &bytes);
  return {bytes, static_cast<std::size_t>(size)};
}

}  // namespace Velmar
