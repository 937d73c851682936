#include "vaultine/remote/RCUploadDownload.h"

#include "DBSession.h"
#include "HBFile.h"
#include "RCConnection.h"
#include "vaultine/btree/HPosInfo.h"
#include "vaultine/remote/GuestIndex.h"
#include "vaultine/remote/TakenRoom.h"
#include "vaultine/storage/HPage.h"

namespace Velmar {

// Behind the data of each piece, and before the values of the call. A request has its data behind the header, a reply at its
// front.
struct RCUploadDownload::Trailer {
  static constexpr std::uint32_t kLeastSize = 23;
  static constexpr std::int16_t kUploads = -1;  // and asks for what follows from it

  std::uint32_t size = 0;         // of the data
  std::uint64_t place = 0;        // where the other end has it, and
  std::uint64_t transfer = 0;     // where it goes on; 0 in a reply: this was the last piece
  std::int16_t state = kUploads;  // else what SerializeSubTree knows of the lists that are open
  HBKey<255> list = KNull;        // in which the next piece goes on
};

void RCUploadDownload::PushTrailer(Trailer const& trailer) {
  Push(trailer.size);
  Push(trailer.place);
  Push(trailer.transfer);
  Push(trailer.state);
  Push(trailer.list);
}

bool RCUploadDownload::PopTrailer(Trailer& trailer) {
  if (ContentAvailable() < Trailer::kLeastSize) return false;
  Pop(trailer.list);
  Pop(trailer.state);
  Pop(trailer.transfer);
  Pop(trailer.place);
  Pop(trailer.size);
  return !HasFailed() && trailer.size <= ContentAvailable();
}

bool RCUploadDownload::IsBroken(HBPosition const* position) {
  return position && !(position->GetFilePtr() && position->GetFilePtr()->IsOpen());
}

// One without a file stands for nothing, unless it should have got a temporary one.
static bool HasLostItsFile(HBPosition const& position) {
  HBFile const* const file = position.GetFilePtr();
  return file ? !file->IsOpen() : dynamic_cast<HBTempPosition const*>(&position) != nullptr;
}

// --- Where it is called ------------------------------------------------------------------------------------

Error RCUploadDownload::SendPiece(Trailer& trailer) {
  PushTrailer(trailer);
  PushRequest();
  if (Error const error = Send(); error != 0) return error;
  ++mPieces;
  PopResult();
  if (!PopTrailer(trailer)) return kErrorHostLost;
  if (ContentAvailable() > trailer.size) PopAddition();
  return HasFailed() ? Error(kErrorHostLost) : Error();
}

Error RCUploadDownload::Exchange(HBPosition const* source, HBPosition* destination) {
  HBPosition walk;
  if (source) {
    walk = *source;
    walk.GetBegin();
  }
  Trailer trailer;
  std::int16_t depth = 0;
  bool isSent = !source;
  do {
    ResetCallPush();
    trailer.size = 0;
    trailer.state = Trailer::kUploads;
    if (!isSent) {
      isSent = SerializeSubTree(GetBuffer() + kHeaderSize, trailer.size, kMostData, depth, walk);
      SetTransactionLength(kHeaderSize + trailer.size);
      if (IsBroken(source)) return kErrorReadWrite;
    }
    if (Error const error = SendPiece(trailer); error != 0) return error;
    if (!isSent && trailer.transfer == 0) return 0;  // the host has had enough; the call's result tells why
  } while (!isSent);
  Error const error = Receive(trailer, destination);
  return error == 0 && IsBroken(destination) ? Error(kErrorReadWrite) : error;
}

Error RCUploadDownload::Exchange(std::string_view trees, HBAbstractKey const& path, HBLooseNodes& come) {
  Trailer trailer;
  ResetCallPush();
  trailer.size = static_cast<std::uint32_t>(trees.size()) + 2;
  PushList(trees);
  if (Error const error = SendPiece(trailer); error != 0) return error;
  if (trailer.transfer != 0) {
    come.place = std::make_unique<HBTempPosition>();
    Error const error = ReceiveAll(trailer, come.place.get());
    return error == 0 && IsBroken(come.place.get()) ? Error(kErrorReadWrite) : error;
  }
  if (trailer.size == 0) return 0;
  return ReadTreesInOrder(HNode(GetBuffer()).GetBytes(trailer.size), path, come.trees)
             ? Error()
             : Error(kErrorHostLost);
}

void RCUploadDownload::PushList(std::string_view trees) {
  Push(std::uint8_t{HNode::kBegin});
  Push(trees.data(), static_cast<std::uint32_t>(trees.size()));
  Push(std::uint8_t{HNode::kEnd});
}

// More than one piece is put together aside.
Error RCUploadDownload::Receive(Trailer& trailer, HBPosition* destination) {
  if (!destination || trailer.transfer == 0 || HasOwnDestination()) return ReceiveAll(trailer, destination);
  HBTempPosition whole;
  if (Error const error = ReceiveAll(trailer, &whole); error != 0) return error;
  // What the destination has besides stays.
  HBKey<255> node;
  for (whole.GetBegin(); whole.GetNext(node) != HBPosition::kNoNode;) {
    if (!destination->CopyFrom(whole, node, 0, nullptr)) return kErrorReadWrite;
  }
  return IsBroken(&whole) ? Error(kErrorReadWrite) : Error();  // then it has nothing, or no more
}

// A host can't keep anybody for ever: each piece but the last one has something, and the disk an end.
Error RCUploadDownload::ReceiveAll(Trailer& trailer, HBPosition* to) {
  HBKey<255> list(KNull);
  for (bool isWhole = true;;) {
    bool failed = false;
    if (to && trailer.size != 0)
      isWhole = DeserializeSubTree(GetBuffer(), 0, trailer.size, list, *to, failed);
    if (trailer.transfer == 0) return isWhole && !failed ? Error() : Error(kErrorHostLost);
    if (failed || trailer.size == 0) return kErrorHostLost;
    if (to && !HasRoom(*to)) return kErrorDiskFull;
    ResetCallPush();
    trailer.size = 0;
    if (Error const error = SendPiece(trailer); error != 0) return error;
  }
}

// --- At the other end --------------------------------------------------------------------------------------

// 0 for who has none.
static std::uint64_t GetLoginNumber(RCTransaction const& call) {
  RefCountedObjPtr<NetGuestFile> const guest = FindGuest(call);
  return guest ? guest->GetNumber() : 0;
}

// The connection knows it by a number, which could come from anybody, with any call, twice at once, and after the end of the login
// that began it.
struct RCUploadDownload::Kept final : HBPosition {
  bool IsFor(RCOpHeader const& header, bool uploads) const noexcept {
    return opcode == header.opcode && session == header.session && file == header.file && isUpload == uploads;
  }
  std::shared_ptr<HBPosition> position;
  std::weak_ptr<void> owner;
  bool hasOwner = false;
  HBKey<255> place = KNull;
  std::int8_t opcode = 0;
  std::uint32_t session = 0;
  std::uint32_t file = 0;
  std::uint64_t login = 0;
  bool isUpload = false;
  std::atomic<bool> isInUse{false};
  std::optional<TakenRoom> room;  // of an answer
};

void RCUploadDownload::Keep(Trailer& trailer, bool isUpload) {
  if (trailer.transfer != 0) return;
  auto const kept = std::make_shared<Kept>();
  if (HBFile* const file = mTransfer->GetFilePtr();
      !isUpload && file && file->GetKind() == File::kKindTemporary) {
    static_cast<void>(TakenRoom::Make(GetConnection(), *file));
    kept->room.emplace(GetConnection());
    kept->room->Add(std::uint64_t{HPosInfo::CountDataPages(*file, mTransfer->GetAnchorPath())} *
                    HPage::kBlockSize);
  }
  kept->position = mTransfer;
  kept->owner = mOwner;
  kept->hasOwner = mOwner != nullptr;
  kept->place = mPlace;
  kept->opcode = GetOpCode();
  kept->session = GetSessionId();
  kept->file = GetFileId();
  kept->login = GetLoginNumber(*this);
  kept->isUpload = isUpload;
  trailer.transfer = GetConnection().StorePositionAllocation(kept);
}

bool RCUploadDownload::FindKept(std::uint64_t number, bool isUpload) {
  auto const kept = std::dynamic_pointer_cast<Kept>(GetConnection().GetStoredPosition(number));
  if (!kept || !kept->IsFor(GetHeader(), isUpload) || kept->login != GetLoginNumber(*this) ||
      kept->isInUse.exchange(true))
    return false;
  mKept = kept;
  mOwner = kept->owner.lock();
  mPlace = kept->place;
  if ((!kept->hasOwner || mOwner) && MayGoOn()) mTransfer = kept->position;
  return mTransfer != nullptr;
}

std::shared_ptr<HBPosition> RCUploadDownload::PrepareTransfer() {
  return std::make_shared<SentNodes>(GetConnection());
}

bool RCUploadDownload::HasRoom(HBPosition const& position) const {
  HBFile const* const file = position.GetFilePtr();
  return file && file->GetFreeSpaceOnVol() >= DBSession::GetMinDiskSpaceForWrites() &&
         TakenRoom::Make(GetConnection(), *file);
}

bool RCUploadDownload::WantsMore(bool /*isFirst*/) {
  if (!HasRoom(*mTransfer)) SetFailed();
  return !HasFailed();
}

// False: more is to come, or it can't be taken, and then there is no place any more.
bool RCUploadDownload::TakeUpload(Trailer& trailer) {
  if (trailer.size != 0 && !TakesData()) return false;
  if (trailer.transfer != 0) {
    FindKept(trailer.transfer, true);
  } else if (TakeNodes(trailer)) {
    return true;
  } else {
    mTransfer = PrepareTransfer();
  }
  if (!mTransfer || trailer.size == 0) return mTransfer != nullptr;
  bool failed = false;
  bool const isWhole = DeserializeSubTree(GetBuffer(), kHeaderSize, kHeaderSize + trailer.size, trailer.list,
                                          *mTransfer, failed);
  if (auto* const sent = dynamic_cast<SentNodes*>(mTransfer.get())) sent->room.Add(trailer.size);
  failed = failed || IsBroken(mTransfer.get());
  if (failed) mTransfer = nullptr;
  return isWhole && !failed;
}

bool RCUploadDownload::TakeNodes(Trailer const& trailer) {
  if (!TakesNodes() || trailer.size == 0) return false;
  std::string nodes;
  if (!ReadTreesInOrder(HNode(GetBuffer() + kHeaderSize).GetBytes(trailer.size), KNull, nodes)) return false;
  mNodesCome = std::move(nodes);
  return true;
}

// False: the next reply goes on. Whoever leaves no room for a whole piece gets none: no sound guest does that.
bool RCUploadDownload::PutReply(Trailer& trailer, std::int16_t& depth) {
  if (mTransfer && StackSpaceAvailable() < kMostData) {
    SetFailed();
    return true;
  }
  if (mTransfer) return SerializeSubTree(GetBuffer(), trailer.size, kMostData, depth, *mTransfer);
  if (mNodesBack.empty()) return true;
  PushList(mNodesBack);
  trailer.size = GetTransactionLength();
  return true;
}

bool RCUploadDownload::Perform() {
  PopRequest();
  Trailer trailer;
  bool isValid = PopTrailer(trailer) && ContentAvailable() == kHeaderSize + trailer.size;
  std::int16_t depth = 0;
  bool hasMore = false;  // in one direction or the other
  if (isValid && trailer.state < 0) {
    hasMore = !TakeUpload(trailer) && mTransfer;
    isValid = mTransfer || mNodesCome;
    if (hasMore && !WantsMore(trailer.transfer == 0)) {
      hasMore = false;
      mTransfer = nullptr;
    } else if (hasMore) {
      Keep(trailer, true);
    } else if (isValid) {
      PerformOperation();
      if (mTransfer) mTransfer->GetBegin();
    }
  } else if (isValid) {
    isValid = FindKept(trailer.transfer, false);
    if (!isValid) SetFailed();  // else what has come until then would pass for all
    depth = trailer.state;
  }
  std::uint64_t const former = hasMore ? 0 : std::exchange(trailer.transfer, 0);
  trailer.size = 0;
  ResetPerformPush();
  if (!hasMore) {
    bool const isWhole = !isValid || PutReply(trailer, depth);
    // One that was closed meanwhile has nothing more, which is no end.
    isValid = isValid && !(mTransfer && HasLostItsFile(*mTransfer));
    bool const isAnswered = mTransfer || !mNodesBack.empty();
    trailer.state = isValid && !isAnswered             ? Trailer::kUploads
                    : !isValid || isWhole || depth < 0 ? std::int16_t{0}
                                                       : depth;
    trailer.list = KNull;
    if (trailer.state > 0) {
      if (mKept && !mKept->isUpload) trailer.transfer = former;
      Keep(trailer, false);
    }
    if (former != 0 && trailer.transfer != former) GetConnection().FreePositionAllocation(former);
  }
  // What this end couldn't take, or can't give, must not pass for done: a full disk may be the reason.
  if (!isValid) SetFailed();
  SetTransactionLength(trailer.size);
  trailer.place = trailer.transfer;
  PushAddition();
  PushTrailer(trailer);
  PushResult();
  if (mKept) mKept->isInUse = false;
  return isValid;
}

}  // namespace Velmar
