#pragma once

#include <cstdint>

#include "support/ByteBuffer.h"
#include "support/Digest.h"
#include "support/Error.h"
#include "support/QuadChar.h"
#include "support/Unistring.h"

namespace Velmar {

// Where a container's data lie outside of the database, as a field wants it and as the value's stream REMO tells.
struct VELMAR_EXPORT DBContainerPlace {
  int encryptionType = 0;        // 0: open storage, whose files keep their names
  std::int32_t baseFolder = -1;  // its number in the file's catalog
  unistring path;                // below that folder, for open storage alone

  friend bool operator==(DBContainerPlace const&, DBContainerPlace const&) = default;
  bool IsSecure() const noexcept { return encryptionType != 0; }

  static DBContainerPlace Read(ByteBuffer const& remo);  // what is missing keeps its default
  Error Write(ByteBuffer& remo) const;
  // The folder below the base, and what stands before each file's name: a path that ends with ":" has such a beginning.
  void GetRelativeFolder(unistring& folder, unistring& prefix) const;

  // Files of secure storage are found by the digest that is stored with the value. Adds to both texts.
  static unistring GenerateSecureString(CRC const& crc, QuadChar const& type);
  static void GenerateSecureName(CRC const& crc, QuadChar const& type, unistring& folder, unistring& name);
};

// One file outside, as the stream of the data's second type tells.
struct VELMAR_EXPORT DBContainerFile {
  std::uint32_t size = 0;  // of the data, before any encryption
  CRC digest;              // of the bytes in the file
  unistring name;          // of secure storage without its first four characters

  static bool Read(ByteBuffer const& reference, DBContainerFile& file);  // false when it is cut off
  Error Write(ByteBuffer& reference) const;
};

}  // namespace Velmar
