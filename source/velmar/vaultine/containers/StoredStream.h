#pragma once

#include <memory>

#include "HBPosition.h"
#include "support/ByteBuffer.h"
#include "support/Streams.h"
#include "support/Task.h"
#include "support/WindowBuffer.h"
#include "vaultine/values/DBContainerUses.h"

namespace Velmar {

// A long value of the file, from any place on: its pieces have one length, so each is found by its number. It takes the
// file for a moment at a time, and fails once that is closed.
class StoredStream final : public SwapIStream, private WindowBuffer {
public:
  static constexpr std::uint32_t kLongestPiece = 1000;  // a value that isn't longer lies in one node

  // The value stays as long as the stream has its owner.
  StoredStream(std::shared_ptr<DBContainerUses> uses, HBKey<255> const& path,
               std::shared_ptr<void const> owner);
  bool IsThere() const noexcept { return mSize != 0; }
  std::uint64_t SizeOf() const override { return mSize; }

  // Puts a value there that nobody reads yet: others work in the file between its parts. The task can stop it.
  static Error Write(HBPosition const& parent, HBAbstractKey const& key, ByteBuffer const& data, Task& task);
  // The same for one that nobody reads any more.
  static void Delete(HBPosition const& parent, HBAbstractKey const& key);

protected:
  int_type underflow() override;
  std::streamsize xsgetn(char* to, std::streamsize count) override;

private:
  std::size_t ReadWhole(std::uint64_t at, char* to, std::size_t room);
  bool Load(std::uint64_t at);

  std::shared_ptr<DBContainerUses> const mUses;
  std::shared_ptr<void const> const mOwner;
  std::uint64_t mSize = 0;
  HBPosition mPieces;
  std::uint32_t mPiece = 0;  // the length of all but the last; 0: nobody has looked yet
  std::unique_ptr<char[]> mWindow;
};

}  // namespace Velmar
