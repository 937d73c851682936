#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <string>

#include "support/ByteBuffer.h"
#include "support/Error.h"
#include "support/Streams.h"

namespace Velmar {

// How containers are encrypted outside of their database: AES-CBC that begins with a vector of zeros, and behind the
// last byte 1 to 16 that each tell their number, so that n bytes become 16 * (n / 16) + 16. Type 1 has a key of 16
// bytes, types 2 to 7 one of 32; any other key gives the first bytes of its SHA-256. Files are written with it, so it
// never changes.

VELMAR_EXPORT std::uint64_t PadSizeForEncryption(std::uint64_t size) noexcept;

// A buffer's bytes, encrypted as they are read: nothing is held but a window. The buffer is read on the thread that
// reads the stream. Reading goes forwards; any way back begins anew.
class VELMAR_EXPORT EncryptSwapIStream : public SwapIStream {
public:
  EncryptSwapIStream(ByteBuffer const& plain, int type, void const* key, std::size_t keyLength);
  ~EncryptSwapIStream() override;
  std::uint64_t SizeOf() const override;

private:
  class Window;
  std::unique_ptr<Window> const mWindow;
};

// The other way, from any place on. `size` is that of the plain bytes. Also reads what was stored without the bytes
// behind the last one; with fewer than that, reading fails where they end.
class VELMAR_EXPORT DecryptSwapIStream : public SwapIStream {
public:
  DecryptSwapIStream(ByteBuffer const& encrypted, int type, void const* key, std::size_t keyLength,
                     std::uint64_t size);
  ~DecryptSwapIStream() override;
  std::uint64_t SizeOf() const override;

private:
  class Window;
  std::unique_ptr<Window> const mWindow;
};

// What goes on from one piece of a large content to the next. All pieces but the last have a multiple of 16 bytes.
struct ChunkBufferInfo {
  bool isLast = false;
  unsigned char vector[16] = {};
};

// The same for bytes in memory, in place. Without a chunk they are the whole content. Bytes that the key doesn't fit
// are an error, kErrorWrongKey, and then worth nothing.
VELMAR_EXPORT Error EncryptBufferAES(int type, std::string& bytes, void const* key, std::size_t keyLength,
                                     ChunkBufferInfo* chunk = nullptr);
VELMAR_EXPORT Error DecryptBufferAES(int type, std::string& bytes, void const* key, std::size_t keyLength,
                                     ChunkBufferInfo* chunk = nullptr);

}  // namespace Velmar
