#pragma once

#include <memory>
#include <optional>
#include <string>
#include <string_view>

#include "DBError.h"
#include "HBSubTree.h"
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
  // The same for nodes of one list, as PutTreesInOrder takes them. Those that come lie below a node of that path at the host.
  Error Exchange(std::string_view trees, HBAbstractKey const& path, HBLooseNodes& come);
  virtual void PushRequest() {}  // with each piece, behind the data
  virtual void PopResult() {}
  // Then it comes into its place at once, and its caller takes away what has come of a call that fails.
  virtual bool HasOwnDestination() const noexcept { return false; }
  std::uint32_t CountPieces() const noexcept { return mPieces; }  // whose replies have come

  // At the other end. First it is asked where the upload goes: a temporary position, unless the call has one of its own; null
  // refuses the call. With the last piece the operation is performed; it may put something else in the place of mTransfer, which
  // travels back, or nothing.
  virtual void PopRequest() {}
  virtual std::shared_ptr<HBPosition> PrepareTransfer();
  // A call that only answers is refused when it brings anything: its position is no place for that, and who sends it may be anybody.
  virtual bool TakesData() const noexcept { return true; }
  // After a piece. Else its result tells why, or it fails: the half that has come must not pass for all.
  virtual bool WantsMore(bool isFirst);
  bool HasRoom(HBPosition const& position) const;  // on the disk, for another piece
  // The folder of temporary files may be full. What is read from a closed one is nothing, and must not pass for all. Null is fine.
  static bool IsBroken(HBPosition const* position);
  virtual void PerformOperation() {}
  virtual void PushResult() {}
  // Where guests who don't know of it see nothing.
  virtual void PushAddition() {}
  virtual void PopAddition() {}

  std::shared_ptr<HBPosition> mTransfer;
  // Without positions, for who wants it so: what has come in one piece, and what travels back in one. Both may be missing.
  virtual bool TakesNodes() const noexcept { return false; }
  std::optional<std::string> mNodesCome;
  std::string mNodesBack;
  std::shared_ptr<void> mOwner;  // of a file in which mTransfer stands; when he is gone the call ends
  HBKey<255> mPlace = KNull;     // where it stands there, unless it is a copy
  // Before each further piece: rights may have ended.
  virtual bool MayGoOn() const { return true; }

private:
  struct Trailer;
  struct Kept;
  void PushTrailer(Trailer const& trailer);
  bool PopTrailer(Trailer& trailer);
  Error SendPiece(Trailer& trailer);
  Error Receive(Trailer& trailer, HBPosition* destination);
  Error ReceiveAll(Trailer& trailer, HBPosition* to);
  void Keep(Trailer& trailer, bool isUpload);
  bool FindKept(std::uint64_t number, bool isUpload);
  bool TakeUpload(Trailer& trailer);
  bool TakeNodes(Trailer const& trailer);
  void PushList(std::string_view trees);
  bool PutReply(Trailer& trailer, std::int16_t& depth);

  std::uint32_t mPieces = 0;
  std::shared_ptr<Kept> mKept;
};

}  // namespace Velmar
