#pragma once

#include <memory>
#include <vector>

#include "HBPosition.h"
#include "support/ByteBuffer.h"
#include "support/Streams.h"
#include "vaultine/values/DBContainerUses.h"

namespace Velmar {

// A long value of the file, from any place on: its pieces have one length, so each is found by its number. It takes the
// file for a moment at a time, and fails once that is closed.
class StoredStream final : public SwapIStream, private std::streambuf {
public:
  // The value stays as long as the stream has its owner.
  StoredStream(std::shared_ptr<DBContainerUses> uses, HBKey<255> const& path,
               std::shared_ptr<void const> owner);
  bool IsThere() const noexcept { return mPiece != 0; }
  std::uint64_t SizeOf() const override { return mSize; }

  // Puts a value there that nobody reads yet: others work in the file between its parts.
  static Error Write(HBPosition const& parent, HBAbstractKey const& key, ByteBuffer const& data);

protected:
  int_type underflow() override;
  pos_type seekoff(off_type offset, std::ios_base::seekdir from, std::ios_base::openmode) override;
  pos_type seekpos(pos_type target, std::ios_base::openmode mode) override {
    return seekoff(target, std::ios_base::beg, mode);
  }

private:
  bool Load(std::uint64_t at);

  std::shared_ptr<DBContainerUses> const mUses;
  HBKey<255> const mPath;
  std::shared_ptr<void const> const mOwner;
  std::uint64_t mSize = 0;
  std::uint32_t mPiece = 0;   // the length of all but the last; 0: there is no such value
  std::uint64_t mOffset = 0;  // of the window
  std::vector<char> mWindow;
};

}  // namespace Velmar
