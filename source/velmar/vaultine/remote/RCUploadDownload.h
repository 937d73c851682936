#pragma once

#include "DBError.h"
#include "HBPosition.h"
#include "RCTransaction.h"

namespace Velmar {

// Remote calls that move what lies below a node, in pieces of at most a megabyte. Behind the data of each piece stand: their
// length, 4 bytes; the host's handles of the call's own position and of the one that it walks, 8 bytes each; the state, 2
// bytes; the key of the list in which the next piece goes on. The values of the call follow.
class RCUploadDownload : public RCTransaction {
public:
  static constexpr std::uint32_t kMostData = 0xFFF00;
  static constexpr std::uint32_t kTrailer = 23;
  using RCTransaction::RCTransaction;

  bool Perform() final;  // one piece

protected:
  // On the guest; either position may be missing.
  Error Exchange(HBPosition const* source, HBPosition* destination);
  virtual void PushRequest() {}
  virtual void PopResult() {}

  // On the host.
  virtual void PopRequest() {}
  virtual std::shared_ptr<HBPosition> PrepareTransfer();  // where the upload goes; null: refused
  virtual void PerformOperation() {}  // it may replace mTransfer, or empty it: nothing comes back
  virtual void PushResult() {}
  virtual void End() {}

  std::shared_ptr<HBPosition> mTransfer;
  std::uint32_t mReceivedBytes = 0;
  std::uint32_t mPieces = 0;

private:
  void PushTrailer(std::uint32_t size, std::uint64_t own, std::uint64_t transfer, std::int16_t state,
                   HBAbstractKey const& list);
};

}  // namespace Velmar
