#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <string>

#include "support/ByteBuffer.h"
#include "support/CipherStreams.h"
#include "support/Error.h"

namespace Velmar {

// Bytes that come one piece after the other. Beyond 1 MB they lie in a temporary file, encrypted: they may be of a database that is.
class CollectedBytes {
public:
  Error Add(void const* bytes, std::size_t size);
  Error MoveTo(ByteBuffer& buffer);  // and there are none any more
  // The same bytes for another thread. False: the buffer has none of a temporary file.
  static bool Share(ByteBuffer const& buffer, ByteBuffer& copy);

private:
  struct Store;
  class Stream;
  Error Write(bool isLast);

  std::string mBytes;
  std::shared_ptr<Store> mStore;
  ChunkBufferInfo mLast;
};

}  // namespace Velmar
