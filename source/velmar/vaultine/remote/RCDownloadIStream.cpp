#include "vaultine/remote/RCDownloadIStream.h"

#include <algorithm>
#include <shared_mutex>

#include "RCConnection.h"
#include "vaultine/remote/DBHostedFile.h"
#include "vaultine/remote/RCContainerCalls.h"

namespace Velmar {

Error RCDownloadIStream::Fetch() {
  for (std::uint64_t block = 0; block * StreamCopy::kBlock < mStream.size; ++block) {
    if (Error const error = Read(block); error != 0) return error;
  }
  return 0;
}

Error RCDownloadIStream::Read(std::uint64_t block) {
  if (!std::exchange(mHasLooked, true)) mCopy = StreamCopy::Find(mStream);
  auto const bring = [&](std::string& bytes) { return Download(block * StreamCopy::kBlock, bytes); };
  return mCopy ? mCopy->Read(block, mBlock, bring) : bring(mBlock);
}

Error RCDownloadIStream::Download(std::uint64_t at, std::string& bytes) const {
  std::unique_ptr<RCDownloadFile> call;
  {
    std::shared_lock const lock(mUses->closing);
    if (!mUses->file) return kErrorMissing;
    auto& file = static_cast<DBFile&>(*mUses->file);
    call = std::make_unique<RCDownloadFile>(RCConnectionPtr(file.GetConnection()),
                                            static_cast<DBHostedFile&>(file).GetReader(),
                                            file.GetRemoteSerialNumber());
  }
  std::string_view data;
  auto const length =
      static_cast<std::uint32_t>(std::min<std::uint64_t>(StreamCopy::kBlock, mStream.size - at));
  if (Error const error = call->Call(mStream, at, length, data); error != 0) return error;
  // It is another one, or cut off, unless its end needed no padding.
  if (data.size() != length && (mStream.baseFolder < 0 || data.size() + 16 != length)) return kErrorMissing;
  bytes.assign(data);
  return 0;
}

RCDownloadIStream::int_type RCDownloadIStream::underflow() {
  std::uint64_t const next = mOffset + static_cast<std::uint64_t>(egptr() - eback());
  std::uint64_t const block = next / StreamCopy::kBlock;
  setg(nullptr, nullptr, nullptr);
  mOffset = next;
  if (next >= mStream.size || Read(block) != 0) return traits_type::eof();
  mOffset = block * StreamCopy::kBlock;
  setg(mBlock.data(), mBlock.data() + (next - mOffset), mBlock.data() + mBlock.size());
  return traits_type::to_int_type(*gptr());
}

RCDownloadIStream::pos_type RCDownloadIStream::seekoff(off_type offset, std::ios_base::seekdir from,
                                                       std::ios_base::openmode) {
  off_type const begin = static_cast<off_type>(mOffset);
  off_type const target = offset + (from == std::ios_base::beg   ? 0
                                    : from == std::ios_base::cur ? begin + (gptr() - eback())
                                                                 : static_cast<off_type>(mStream.size));
  if (target < 0 || target > static_cast<off_type>(mStream.size)) return pos_type(off_type(-1));
  if (target >= begin && target <= begin + (egptr() - eback())) {
    setg(eback(), eback() + (target - begin), egptr());
  } else {
    mOffset = static_cast<std::uint64_t>(target);
    setg(nullptr, nullptr, nullptr);
  }
  return target;
}

}  // namespace Velmar
