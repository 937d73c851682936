#include "vaultine/values/CollectedBytes.h"

#include "support/File.h"
#include "support/Streams.h"

namespace Velmar {

namespace {

constexpr std::size_t kMostInMemory = 1 << 20;
constexpr std::uint32_t kReadAtOnce = 64 << 10;

}  // namespace

Error CollectedBytes::Add(void const* bytes, std::size_t size) {
  mBytes.append(static_cast<char const*>(bytes), size);
  return mBytes.size() < kMostInMemory ? Error() : Write();
}

Error CollectedBytes::Write() {
  if (!mFile) {
    auto file = std::make_shared<File>();
    Error error = file->Create();
    if (error == 0) error = file->Open(File::kPermissionReadWrite);
    if (error != 0) return error;
    file->SetDeleteOnClose();
    mFile = std::move(file);
  }
  std::uint32_t count = 0;
  Error const error = mFile->Write(mBytes.data(), static_cast<std::uint32_t>(mBytes.size()), mSize, count);
  mSize += count;
  mBytes.clear();
  return error;
}

Error CollectedBytes::MoveTo(ByteBuffer& buffer) {
  if (!mFile) {
    std::string const bytes = std::exchange(mBytes, {});
    return buffer.Set(bytes.data(), bytes.size());
  }
  if (Error const error = Write(); error != 0) return error;
  mSize = 0;
  return buffer.Reset(new FileBackedIStream(std::exchange(mFile, nullptr), kReadAtOnce));
}

}  // namespace Velmar
