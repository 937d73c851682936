#include "vaultine/remote/RCUploadDownload.h"

#include <vector>

#include "HBSubTree.h"
#include "RCConnection.h"

namespace Velmar {

void RCUploadDownload::PushTrailer(std::uint32_t size, std::uint64_t own, std::uint64_t transfer,
                                   std::int16_t state, HBAbstractKey const& list) {
  Push(size);
  Push(own);
  Push(transfer);
  Push(state);
  Push(list);
}

Error RCUploadDownload::Exchange(HBPosition const* source, HBPosition* destination) {
  HBKey<255> list(KNull);
  std::uint64_t own = 0;
  std::uint64_t transfer = 0;
  std::int16_t state = 0;
  HBPosition walk;
  if (source) {
    walk = *source;
    walk.GetBegin();
  }
  std::int16_t depth = 0;
  do {
    ResetCallPush();
    std::uint32_t used = 0;
    if (source) {
      bool const isDone = SerializeSubTree(GetBuffer() + kHeaderSize, used, kMostData, depth, walk);
      SetTransactionLength(kHeaderSize + used);
      if (isDone) source = nullptr;
    }
    PushTrailer(used, own, transfer, -1, list);
    PushRequest();
    if (Error const error = Send(); error != 0) return error;
    ++mPieces;
    PopResult();
    if (GetTransactionLength() < kTrailer) return kErrorHostLost;
    Pop(list);
    state = Pop<std::int16_t>();
    transfer = Pop<std::uint64_t>();
    own = Pop<std::uint64_t>();
    if (source && transfer == 0) return 0;  // the host has had enough; the call's result tells why
  } while (source);
  HBKey<255> open(KNull);
  for (;;) {
    std::uint32_t const size = Pop<std::uint32_t>();
    if (size > GetTransactionLength()) return kErrorHostLost;
    mReceivedBytes += size;
    bool failed = false;
    if (destination && size > 0)
      static_cast<void>(DeserializeSubTree(GetBuffer(), 0, size, open, *destination, failed));
    if (failed) return kErrorHostLost;
    if (transfer == 0) return HasFailed() ? Error(kErrorHostLost) : Error();
    ResetCallPush();
    PushTrailer(0, own, transfer, state, list);
    PushRequest();
    if (Error const error = Send(); error != 0) return error;
    ++mPieces;
    PopResult();
    if (GetTransactionLength() < kTrailer) return kErrorHostLost;
    Pop(list);
    state = Pop<std::int16_t>();
    transfer = Pop<std::uint64_t>();
    own = Pop<std::uint64_t>();
  }
}

std::shared_ptr<HBPosition> RCUploadDownload::PrepareTransfer() { return std::make_shared<HBTempPosition>(); }

bool RCUploadDownload::Perform() {
  PopRequest();
  HBKey<255> list(KNull);
  Pop(list);
  std::int16_t state = Pop<std::int16_t>();
  std::uint64_t transfer = Pop<std::uint64_t>();
  Pop<std::uint64_t>();
  std::uint32_t const size = Pop<std::uint32_t>();
  bool isValid =
      !HasFailed() && size <= GetTransactionLength() - std::min(GetTransactionLength(), kHeaderSize);
  RCConnection& connection = GetConnection();
  std::uint32_t used = 0;
  if (isValid && state < 0) {
    if (transfer == 0) {
      mTransfer = PrepareTransfer();
      isValid = mTransfer != nullptr;
    } else {
      mTransfer = connection.GetStoredPosition(transfer);
      isValid = mTransfer != nullptr;
    }
    if (isValid && size > 0) {
      bool failed = false;
      bool const isDone =
          DeserializeSubTree(GetBuffer(), kHeaderSize, kHeaderSize + size, list, *mTransfer, failed);
      isValid = !failed;
      if (isValid && !isDone) {
        if (transfer == 0) transfer = connection.StorePositionAllocation(mTransfer);
        ResetPerformPush();
        PushTrailer(0, transfer, transfer, -1, list);
        PushResult();
        return true;
      }
    }
    if (isValid) {
      if (transfer != 0) connection.FreePositionAllocation(transfer);
      transfer = 0;
      PerformOperation();
      if (mTransfer) mTransfer->GetBegin();
    }
    state = 0;
  } else if (isValid) {
    mTransfer = connection.GetStoredPosition(transfer);
    isValid = mTransfer != nullptr;
  }
  ResetPerformPush();
  if (isValid && mTransfer) {
    bool const isDone = SerializeSubTree(GetBuffer(), used, kMostData, state, *mTransfer);
    if (!isDone && state > 0) {
      if (transfer == 0) transfer = connection.StorePositionAllocation(mTransfer);
    } else {
      state = 0;
    }
  } else {
    state = isValid ? -1 : 0;
  }
  if (state <= 0) {
    if (transfer != 0) connection.FreePositionAllocation(transfer);
    transfer = 0;
    End();
  }
  SetTransactionLength(used);
  PushTrailer(used, transfer, transfer, state, KNull);
  PushResult();
  return isValid;
}

}  // namespace Velmar
