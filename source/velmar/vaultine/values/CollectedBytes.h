#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <string>

#include "support/ByteBuffer.h"
#include "support/Error.h"

namespace Velmar {

class File;

// Bytes that come one piece after the other. Beyond 1 MB they lie in a temporary file.
class CollectedBytes {
public:
  Error Add(void const* bytes, std::size_t size);
  Error MoveTo(ByteBuffer& buffer);  // and there are none any more

private:
  Error Write();

  std::string mBytes;
  std::shared_ptr<File> mFile;
  std::int64_t mSize = 0;  // of the file
};

}  // namespace Velmar
