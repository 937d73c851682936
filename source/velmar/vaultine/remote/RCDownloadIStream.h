#pragma once

#include <memory>
#include <string>

#include "support/Streams.h"
#include "support/WindowBuffer.h"
#include "vaultine/remote/StreamCopy.h"
#include "vaultine/values/DBContainerUses.h"

namespace Velmar {

// A stream of a container that lies at the host of its file. It brings a block at a time, from the place that somebody reads on,
// unless this machine has that already. It fails once the file is closed or the host is lost. One thread at a time.
class RCDownloadIStream final : public SwapIStream, private WindowBuffer {
public:
  RCDownloadIStream(std::shared_ptr<DBContainerUses> uses, DBHostContainers::Stream stream)
      : SwapIStream(this), mUses(std::move(uses)), mStream(std::move(stream)) {}
  std::uint64_t SizeOf() const override { return mStream.size; }

  // All that isn't here yet.
  Error Fetch();

protected:
  int_type underflow() override;

private:
  Error Read(std::uint64_t block);
  Error Download(std::uint64_t at, std::string& bytes) const;

  std::shared_ptr<DBContainerUses> const mUses;
  DBHostContainers::Stream const mStream;
  std::shared_ptr<StreamCopy> mCopy;
  bool mHasLooked = false;  // for the copy
  std::string mBlock;
};

}  // namespace Velmar
