#pragma once

#include <string>

#include "vaultine/remote/RCUploadDownload.h"

namespace Velmar {

class NetGuestFile;

// 13: a node of the guest's, with all that lies below it, takes the place of one of the file, or goes to where the host keeps the records
// of his next commit. Where he has none, that of the host goes. It counts as an edit that his rights must allow.
class RCUploadToHost : public RCUploadDownload {
public:
  enum Place : std::uint8_t { kFile = 0, kTemporary = 0x80 };

  explicit RCUploadToHost(DBFileUser const& fileUser) : RCUploadToHost(fileUser, 13, 1048877) {}
  using RCUploadDownload::RCUploadDownload;

  Error Call(HBPosition const& source, HBAbstractKey const& key, HBAbstractKey const& to, Place place);

protected:
  void PushRequest() override;
  void PopRequest() override;
  void PerformOperation() override;
  Error Store(NetGuestFile& guest);  // whose turn it is

  HBKey<255> mTo = KNull;

private:
  std::uint8_t mPlace = kFile;
  std::uint8_t mState = HBPosition::kBranchNode;
  std::string mValue;  // of a node without others below it
};

// 91: the same under a lock. 8003: somebody has it.
class RCUploadWithLock final : public RCUploadToHost {
public:
  explicit RCUploadWithLock(DBFileUser const& fileUser) : RCUploadToHost(fileUser, 91, 1048879) {}
  using RCUploadToHost::RCUploadToHost;

  Error Call(HBPosition const& source, HBAbstractKey const& key, HBAbstractKey const& to);

private:
  void PopResult() override { Pop(mResult); }
  void PerformOperation() override;
  void PushResult() override { Push(mResult); }

  std::uint16_t mResult = 0;
};

}  // namespace Velmar
