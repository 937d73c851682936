#include "support/CipherStreams.h"

#include <openssl/crypto.h>

#include <algorithm>
#include <cstring>
#include <vector>

#include "support/Cipher.h"
#include "support/Digest.h"
#include "support/WindowBuffer.h"

namespace Velmar {

namespace {

constexpr std::size_t kBlock = 16;
constexpr std::size_t kConvertedAtOnce = 256 << 10;

using Vector = unsigned char[kBlock];

// As long as the cipher wants it, and gone from memory afterwards.
class CipherKey {
public:
  CipherKey(int type, void const* key, std::size_t length) noexcept : mType(type == 1 ? 1 : 2) {
    if (type < 1 || type > 7) return;
    mLength = type == 1 ? 16 : 32;
    if (length == mLength) {
      std::memcpy(mBytes, key, mLength);
      return;
    }
    SHA256Context context;
    context.Update(key, length);
    SHA256 digest = context.Get();
    std::memcpy(mBytes, digest.GetBytes(), mLength);
    digest.Clear();
  }
  ~CipherKey() { OPENSSL_cleanse(mBytes, sizeof mBytes); }
  CipherKey(CipherKey const&) = delete;
  CipherKey& operator=(CipherKey const&) = delete;

  // Both leave the vector for what follows.
  Error Encrypt(char* bytes, std::size_t size, Vector& vector) const {
    Error const error = Encrypt_With_AES(mType, bytes, bytes, size, mBytes, mLength, vector);
    if (error == 0 && size != 0) std::memcpy(vector, bytes + size - kBlock, kBlock);
    return error;
  }
  Error Decrypt(char* bytes, std::size_t size, Vector& vector) const {
    Vector last;
    if (size >= kBlock) std::memcpy(last, bytes + size - kBlock, kBlock);
    Error const error = Decrypt_With_AES(mType, bytes, bytes, size, mBytes, mLength, vector);
    if (error == 0 && size != 0) std::memcpy(vector, last, kBlock);
    return error;
  }

private:
  int const mType;
  std::size_t mLength = 0;  // 0: there is no such cipher, and each call fails
  unsigned char mBytes[32] = {};
};

// Gives the bytes of a buffer as something else, a window at a time.
class ConvertedWindow : public WindowBuffer {
public:
  ConvertedWindow(ByteBuffer const& source, int type, void const* key, std::size_t keyLength,
                  std::uint64_t size)
      : mSource(source), mKey(type, key, keyLength), mSize(size) {}
  std::uint64_t SizeOf() const override { return mSize; }

protected:
  // Fills mBytes from there on, where a block begins. False when the source can't be read.
  virtual bool Convert(std::uint64_t offset, std::size_t size) = 0;

  int_type underflow() override {
    std::uint64_t const next = GetNext();
    if (next >= mSize) return traits_type::eof();
    std::uint64_t const begin = next / kBlock * kBlock;
    std::size_t const size =
        static_cast<std::size_t>(std::min<std::uint64_t>(mSize - begin, kConvertedAtOnce));
    ShowNothing(next);
    if (!Convert(begin, size)) return traits_type::eof();
    Show(begin, mBytes.data(), size, next);
    return traits_type::to_int_type(*gptr());
  }

  ByteBuffer const mSource;
  CipherKey const mKey;
  std::vector<char> mBytes;

private:
  std::uint64_t const mSize;
};

}  // namespace

std::uint64_t PadSizeForEncryption(std::uint64_t size) noexcept { return size / kBlock * kBlock + kBlock; }

// --- Encrypting --------------------------------------------------------------------------------------------

class EncryptSwapIStream::Window final : public ConvertedWindow {
public:
  Window(ByteBuffer const& plain, int type, void const* key, std::size_t keyLength)
      : ConvertedWindow(plain, type, key, keyLength, PadSizeForEncryption(plain.GetSize())) {}

private:
  // Each block depends on all before it.
  bool Convert(std::uint64_t offset, std::size_t size) override {
    if (offset < mNext) {
      mNext = 0;
      std::memset(mVector, 0, kBlock);
    }
    while (mNext < offset) {
      if (!Add(static_cast<std::size_t>(std::min<std::uint64_t>(offset - mNext, kConvertedAtOnce))))
        return false;
    }
    return Add(size);
  }
  bool Add(std::size_t size) {
    std::uint64_t const plain = std::min<std::uint64_t>(mSource.GetSize() - mNext, size);
    mBytes.assign(size, static_cast<char>(kBlock - mSource.GetSize() % kBlock));
    if (mSource.Get(mNext, static_cast<std::size_t>(plain), mBytes.data()) != 0 ||
        mKey.Encrypt(mBytes.data(), size, mVector) != 0)
      return false;
    mNext += size;
    return true;
  }

  std::uint64_t mNext = 0;  // what the vector is for
  Vector mVector = {};
};

EncryptSwapIStream::EncryptSwapIStream(ByteBuffer const& plain, int type, void const* key,
                                       std::size_t keyLength)
    : SwapIStream(nullptr), mWindow(std::make_unique<Window>(plain, type, key, keyLength)) {
  SetBuffer(mWindow.get());
}
EncryptSwapIStream::~EncryptSwapIStream() = default;
std::uint64_t EncryptSwapIStream::SizeOf() const { return mWindow->SizeOf(); }

// --- Decrypting --------------------------------------------------------------------------------------------

class DecryptSwapIStream::Window final : public ConvertedWindow {
public:
  using ConvertedWindow::ConvertedWindow;

private:
  // The block before tells how the first one was mixed.
  bool Convert(std::uint64_t offset, std::size_t size) override {
    Vector vector = {};
    mBytes.resize((size + kBlock - 1) / kBlock * kBlock);
    return (offset == 0 || mSource.Get(offset - kBlock, kBlock, vector) == 0) &&
           mSource.Get(offset, mBytes.size(), mBytes.data()) == 0 &&
           mKey.Decrypt(mBytes.data(), mBytes.size(), vector) == 0;
  }
};

DecryptSwapIStream::DecryptSwapIStream(ByteBuffer const& encrypted, int type, void const* key,
                                       std::size_t keyLength, std::uint64_t size)
    : SwapIStream(nullptr), mWindow(std::make_unique<Window>(encrypted, type, key, keyLength, size)) {
  SetBuffer(mWindow.get());
}
DecryptSwapIStream::~DecryptSwapIStream() = default;
std::uint64_t DecryptSwapIStream::SizeOf() const { return mWindow->SizeOf(); }

// --- In memory ---------------------------------------------------------------------------------------------

Error EncryptBufferAES(int type, std::string& bytes, void const* key, std::size_t keyLength,
                       ChunkBufferInfo* chunk) {
  ChunkBufferInfo whole;
  whole.isLast = true;
  ChunkBufferInfo& state = chunk ? *chunk : whole;
  if (state.isLast) {
    std::size_t const padding = kBlock - bytes.size() % kBlock;
    bytes.append(padding, static_cast<char>(padding));
  }
  return CipherKey(type, key, keyLength).Encrypt(bytes.data(), bytes.size(), state.vector);
}

Error DecryptBufferAES(int type, std::string& bytes, void const* key, std::size_t keyLength,
                       ChunkBufferInfo* chunk) {
  ChunkBufferInfo whole;
  whole.isLast = true;
  ChunkBufferInfo& state = chunk ? *chunk : whole;
  if (Error const error = CipherKey(type, key, keyLength).Decrypt(bytes.data(), bytes.size(), state.vector);
      error != 0 || !state.isLast)
    return error;
  std::size_t const padding = bytes.empty() ? 0 : static_cast<unsigned char>(bytes.back());
  if (padding == 0 || padding > kBlock ||
      bytes.find_first_not_of(bytes.back(), bytes.size() - padding) != std::string::npos)
    return kErrorWrongKey;
  bytes.resize(bytes.size() - padding);
  return 0;
}

}  // namespace Velmar
