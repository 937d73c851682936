#pragma once

#include <cstdint>
#include <memory>

#include "support/ByteBuffer.h"
#include "support/QuadChar.h"
#include "support/Unistring.h"

namespace Velmar {

// What a sound tells about itself; empty or 0 what it leaves out.
struct VELMAR_EXPORT AudioMetadata {
  unistring title;
  unistring artist;
  unistring album;
  unistring date;  // yyyy-mm-dd, or less of it
  unistring genre;
  unistring composer;
  unistring comment;
  ByteBuffer cover;    // a picture
  QuadChar coverType;  // kType_None without one
  std::int64_t milliseconds = 0;
  bool isCompilation = false;
  std::int32_t track = 0;

  // Of MP3 and M4A; null when the bytes are no such sound. Only what is needed is read.
  static std::unique_ptr<AudioMetadata> Load(ByteBuffer const& sound, QuadChar type);
  // A property list that came with the sound: the names above are its keys, and its values count more. False when it is
  // none.
  bool AddPropertyList(ByteBuffer const& list);
};

}  // namespace Velmar
