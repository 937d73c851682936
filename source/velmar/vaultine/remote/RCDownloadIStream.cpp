#include "vaultine/remote/RCDownloadIStream.h"

#include <algorithm>

#include "RCConnection.h"
#include "vaultine/remote/DBHostedFile.h"
#include "vaultine/remote/RCContainerCalls.h"

namespace Velmar {

Error RCDownloadIStream::Fetch() {
  for (std::uint64_t block = 0; block * StreamCopy::kBlock < mStream.size; ++block) {
    if (Error const error = Read(block); error != 0) return error;
    if (!mCopy) break;  // it would come for nothing, and be as long as the host says
  }
  return 0;
}

Error RCDownloadIStream::Read(std::uint64_t block) {
  if (!std::exchange(mHasLooked, true)) mCopy = StreamCopy::Find(mStream);
  auto const bring = [&](std::string& bytes) { return Download(block * StreamCopy::kBlock, bytes); };
  return mCopy ? mCopy->Read(block, mBlock, bring) : bring(mBlock);
}

Error RCDownloadIStream::Download(std::uint64_t at, std::string& bytes) const {
  auto const length =
      static_cast<std::uint32_t>(std::min<std::uint64_t>(StreamCopy::kBlock, mStream.size - at));
  auto const ask = [&](RCConnectionPtr const& host, std::uint32_t session, std::int32_t file) {
    RCDownloadFile call(host, session, file);
    std::string_view data;
    if (Error const error = call.Call(mStream, at, length, data); error != 0) return error;
    // It is another one, or cut off, unless its end needed no padding.
    if (data.size() != length && (mStream.baseFolder < 0 || data.size() + 16 != length))
      return Error(kErrorMissing);
    bytes.assign(data);
    return Error();
  };
  return DBHostedFile::AskByAnyLogin(*mUses, ask);
}

RCDownloadIStream::int_type RCDownloadIStream::underflow() {
  std::uint64_t const next = GetNext();
  std::uint64_t const block = next / StreamCopy::kBlock;
  ShowNothing(next);
  if (next >= mStream.size || Read(block) != 0) return traits_type::eof();
  if (next - block * StreamCopy::kBlock >= mBlock.size()) return traits_type::eof();  // it was no padding
  Show(block * StreamCopy::kBlock, mBlock.data(), mBlock.size(), next);
  return traits_type::to_int_type(*gptr());
}

}  // namespace Velmar
