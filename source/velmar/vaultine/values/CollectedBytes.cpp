#include "vaultine/values/CollectedBytes.h"

#include <utility>

#include "support/File.h"
#include "support/Random.h"
#include "support/Streams.h"

namespace Velmar {

namespace {

constexpr std::size_t kMostInMemory = 1 << 20;
constexpr std::uint32_t kReadAtOnce = 64 << 10;
constexpr int kCipher = 2;
constexpr std::size_t kCipherBlock = 16;

}  // namespace

struct CollectedBytes::Store {
  std::shared_ptr<File> file = std::make_shared<File>();
  unsigned char key[32];
  std::int64_t written = 0;
  std::uint64_t size = 0;  // of the bytes themselves

  ByteBuffer Open() const {
    ByteBuffer encrypted;
    // It can't fail at its begin.
    static_cast<void>(encrypted.Reset(new FileBackedIStream(file, kReadAtOnce)));
    return encrypted;
  }
};

class CollectedBytes::Stream final : public DecryptSwapIStream {
public:
  explicit Stream(std::shared_ptr<Store const> store)
      : DecryptSwapIStream(store->Open(), kCipher, store->key, sizeof store->key, store->size),
        mStore(std::move(store)) {}
  std::shared_ptr<Store const> const& GetStore() const noexcept { return mStore; }

private:
  std::shared_ptr<Store const> const mStore;
};

Error CollectedBytes::Add(void const* bytes, std::size_t size) {
  mBytes.append(static_cast<char const*>(bytes), size);
  return mBytes.size() < kMostInMemory ? Error() : Write(false);
}

Error CollectedBytes::Write(bool isLast) {
  if (!mStore) {
    auto store = std::make_shared<Store>();
    if (!Random::Bytes(store->key, sizeof store->key)) return kErrorNotAvailable;
    Error error = store->file->Create();
    if (error == 0) error = store->file->Open(File::kPermissionReadWrite);
    if (error != 0) return error;
    store->file->SetDeleteOnClose();
    mStore = std::move(store);
  }
  std::string rest = isLast ? std::string() : mBytes.substr(mBytes.size() / kCipherBlock * kCipherBlock);
  mBytes.resize(mBytes.size() - rest.size());
  mStore->size += mBytes.size();
  mLast.isLast = isLast;
  Error error = EncryptBufferAES(kCipher, mBytes, mStore->key, sizeof mStore->key, &mLast);
  std::uint32_t count = 0;
  if (error == 0)
    error =
        mStore->file->Write(mBytes.data(), static_cast<std::uint32_t>(mBytes.size()), mStore->written, count);
  mStore->written += count;
  mBytes = std::move(rest);
  return error;
}

Error CollectedBytes::MoveTo(ByteBuffer& buffer) {
  if (!mStore) {
    std::string const bytes = std::exchange(mBytes, {});
    return buffer.Set(bytes.data(), bytes.size());
  }
  if (Error const error = Write(true); error != 0) return error;
  mLast = {};
  return buffer.Reset(new Stream(std::exchange(mStore, nullptr)));
}

bool CollectedBytes::Share(ByteBuffer const& buffer, ByteBuffer& copy) {
  auto const* const stream = dynamic_cast<Stream const*>(buffer.GetStream().get());
  return stream && copy.Reset(new Stream(stream->GetStore())) == 0;
}

}  // namespace Velmar
