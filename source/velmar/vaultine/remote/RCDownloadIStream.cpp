#include "vaultine/remote/RCDownloadIStream.h"

#include <shared_mutex>

#include "RCConnection.h"
#include "vaultine/remote/DBHostedFile.h"

namespace Velmar {

RCDownloadIStream::int_type RCDownloadIStream::underflow() {
  std::uint64_t const next = mOffset + static_cast<std::uint64_t>(egptr() - eback());
  return next < mStream.size && Load(next) ? traits_type::to_int_type(*gptr()) : traits_type::eof();
}

bool RCDownloadIStream::Load(std::uint64_t at) {
  {
    std::shared_lock const lock(mUses->closing);
    if (!mUses->file) return false;
    auto& file = static_cast<DBFile&>(*mUses->file);
    mCall = std::make_unique<RCDownloadFile>(RCConnectionPtr(file.GetConnection()),
                                             static_cast<DBHostedFile&>(file).GetReader(),
                                             file.GetRemoteSerialNumber());
  }
  std::string_view data;
  mOffset = at;
  setg(nullptr, nullptr, nullptr);
  if (mCall->Call(mStream, at, RCDownloadFile::kMostData, data) != 0 || data.empty()) return false;
  char* const bytes = const_cast<char*>(data.data());
  setg(bytes, bytes, bytes + data.size());
  return true;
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
