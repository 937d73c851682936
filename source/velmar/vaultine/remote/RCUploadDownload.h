#pragma once

#include <memory>

#include "DBError.h"
#include "HBPosition.h"
#include "RCTransaction.h"

namespace Velmar {

// A remote call that moves what lies below a node, in pieces of at most a megabyte: up, down, or first up and then down. At the
// other end each piece makes a call object of its own. What has to last until the next piece stays with the connection, under a
// number that travels, and belongs to this call alone.
class RCUploadDownload : public RCTransaction {
public:
  static constexpr std::uint32_t kMostData = 0xFFF00;
  using RCTransaction::RCTransaction;
  bool Perform() final;  // a piece

protected:
  // Where it is called. Sends all that lies below the source, and puts what comes back below the destination; either may be
  // missing. Readers of the destination find all of it there, or nothing.
  Error Exchange(HBPosition const* source, HBPosition* destination);
  virtual void PushRequest() {}  // with each piece, behind the data
  virtual void PopResult() {}
  std::uint32_t CountPieces() const noexcept { return mPieces; }  // whose replies have come

  // At the other end. First it is asked where the upload goes: a temporary position, unless the call has one of its own; null
  // refuses the call. With the last piece the operation is performed; it may put something else in the place of mTransfer, which
  // travels back, or nothing.
  virtual void PopRequest() {}
  virtual std::shared_ptr<HBPosition> PrepareTransfer();
  virtual bool WantsMore(bool /*isFirst*/) { return true; }  // after a piece; else its result tells why
  virtual void PerformOperation() {}
  virtual void PushResult() {}
  std::shared_ptr<HBPosition> mTransfer;
  std::shared_ptr<void> mOwner;  // of a file in which mTransfer stands; when he is gone the call ends

private:
  struct Trailer;
  struct Kept;
  void PushTrailer(Trailer const& trailer);
  bool PopTrailer(Trailer& trailer);
  Error SendPiece(Trailer& trailer);
  Error Receive(Trailer& trailer, HBPosition* destination);
  void Keep(Trailer& trailer, bool isUpload);
  bool FindKept(std::uint64_t number, bool isUpload);
  bool TakeUpload(Trailer& trailer);

  std::uint32_t mPieces = 0;
  std::shared_ptr<Kept> mKept;
};

}  // namespace Velmar
