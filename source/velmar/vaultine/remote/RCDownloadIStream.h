#pragma once

#include <memory>

#include "support/Streams.h"
#include "vaultine/remote/RCContainerCalls.h"
#include "vaultine/values/DBContainerUses.h"

namespace Velmar {

// A stream of a container that lies at the host of its file. It brings a block at a time, from the place that somebody reads on,
// and fails once the file is closed or the host is lost. One thread at a time.
class RCDownloadIStream final : public SwapIStream, private std::streambuf {
public:
  RCDownloadIStream(std::shared_ptr<DBContainerUses> uses, DBHostContainers::Stream stream)
      : SwapIStream(this), mUses(std::move(uses)), mStream(std::move(stream)) {}
  std::uint64_t SizeOf() const override { return mStream.size; }

protected:
  int_type underflow() override;
  pos_type seekoff(off_type offset, std::ios_base::seekdir from, std::ios_base::openmode) override;
  pos_type seekpos(pos_type target, std::ios_base::openmode mode) override {
    return seekoff(target, std::ios_base::beg, mode);
  }

private:
  bool Load(std::uint64_t at);

  std::shared_ptr<DBContainerUses> const mUses;
  DBHostContainers::Stream const mStream;
  std::unique_ptr<RCDownloadFile> mCall;  // whose buffer has the block
  std::uint64_t mOffset = 0;              // of the block
};

}  // namespace Velmar
