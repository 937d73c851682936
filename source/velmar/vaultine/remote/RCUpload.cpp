#include "vaultine/remote/RCUpload.h"

#include "DBQueryProgram.h"
#include "vaultine/locks/DBLockMgr.h"
#include "vaultine/remote/DBRemoteQueryProgram.h"
#include "vaultine/remote/GuestIndex.h"
#include "vaultine/remote/GuestRights.h"
#include "vaultine/remote/NetGuestFile.h"
#include "vaultine/remote/TakenRoom.h"

namespace Velmar {

Error RCUploadToHost::Call(HBPosition const& source, HBAbstractKey const& key, HBAbstractKey const& to,
                           Place place) {
  mTo = to;
  mPlace = place;
  HBPosition node(source);
  unsigned char value[4096];
  BlobProxy blob(value, sizeof value);
  mState = key.IsEmpty() ? HBPosition::kBranchNode : node.Get(key, blob, true);
  if (mState == HBPosition::kLeafNode) mValue.assign(reinterpret_cast<char*>(value), blob.GetPosition());
  if (mState != HBPosition::kBranchNode) return Exchange(nullptr, nullptr);
  HBPosition below;
  return below.GetAnchor(source, key) ? Exchange(&below, nullptr) : Error(kErrorReadWrite);
}

void RCUploadToHost::PushRequest() {
  Push(mValue.data(), static_cast<std::uint32_t>(mValue.size()));
  Push(static_cast<std::uint16_t>(mValue.size()));
  Push(static_cast<std::uint8_t>(mPlace | mState));
  Push(mTo);
}

void RCUploadToHost::PopRequest() {
  Pop(mTo);
  auto const what = Pop<std::uint8_t>();
  mPlace = what & kTemporary;
  mState = what & static_cast<std::uint8_t>(~kTemporary);
  mValue.assign(Pop<std::uint16_t>(), '\0');
  Pop(mValue.data(), static_cast<std::uint32_t>(mValue.size()));
}

Error RCUploadToHost::Store(NetGuestFile& guest) {
  std::shared_ptr<HBPosition> const sent = std::exchange(mTransfer, nullptr);
  if (HasFailed() || mTo.IsEmpty()) return kErrorFileClosed;
  HBTempPosition aside;
  bool const isKept = mPlace == kTemporary;
  if (isKept && !guest.records) guest.records = std::make_shared<SentNodes>(GetConnection());
  HBPosition& to = isKept ? *guest.records : aside;
  to.Delete(mTo);
  if (mState == HBPosition::kLeafNode) to.Put(mTo, mValue.data(), static_cast<std::uint32_t>(mValue.size()));
  if (mState == HBPosition::kBranchNode) {
    HBPosition below;
    below.PutAnchor(to, mTo);
    if (!below.CopyFromAnchor(*sent, 0)) return kErrorReadWrite;
  }
  if (!to.GetFilePtr()->IsOpen()) return kErrorReadWrite;  // what has not come would be deleted
  if (isKept) {
    auto const* const come = dynamic_cast<SentNodes const*>(sent.get());
    auto* const kept = dynamic_cast<SentNodes*>(guest.records.get());
    if (come && kept) kept->room.Add(come->room.GetBytes() + mValue.size());
    return 0;
  }
  HBTempPosition root;
  DBProgramPosition program;
  program.SetRootPosition(root, KIndex);
  AddUpload(program, static_cast<std::int32_t>(GetFileId()), aside, mTo);
  return Error(RunForGuest(guest, program.GetRoot()).GetCode());
}

void RCUploadToHost::PerformOperation() {
  RefCountedObjPtr<NetGuestFile> const guest = FindGuest(*this);
  // What is kept for his commit grows with each call. There is no room for a reason.
  if (!guest || (mPlace == kTemporary && mTransfer && !HasRoom(*mTransfer))) return SetFailed();
  NetGuestFile::Turn const turn(*guest);
  if (!turn || Store(*guest) != 0) SetFailed();
}

Error RCUploadWithLock::Call(HBPosition const& source, HBAbstractKey const& key, HBAbstractKey const& to) {
  Error const error = RCUploadToHost::Call(source, key, to, kFile);
  return error == 0 ? Error(mResult) : error;
}

void RCUploadWithLock::PerformOperation() {
  RefCountedObjPtr<NetGuestFile> const guest = FindGuest(*this);
  if (!guest || !MayGuestLock(*guest, kDBLockX, mTo)) {
    mTransfer = nullptr;
    mResult = kErrorAccessDenied;
    return;
  }
  // His turn may come late, and others wait for the lock.
  NetGuestFile::Turn const turn(*guest);
  DBLock lock(DBLockUser(GetSessionId(), 0, &GetConnection(), true),
              DBLock::MakePath(static_cast<std::int32_t>(GetFileId()), mTo, 0), kDBLockX);
  DBError const error = turn ? lock.Lock(0) : DBError(kErrorFileClosed);
  mResult = static_cast<std::uint16_t>(error != 0 ? error.GetCode() : Store(*guest).GetCode());
  mTransfer = nullptr;
  if (error == 0) static_cast<void>(lock.Unlock(0));
}

}  // namespace Velmar
