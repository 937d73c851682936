#pragma once

#include "RCFileList.h"
#include "vaultine/remote/RCUploadDownload.h"

namespace Velmar {

// 77: which files a host shares.
class RCGetFileList final : public RCUploadDownload {
public:
  explicit RCGetFileList(RCConnectionPtr const& connection)
      : RCUploadDownload(connection, 77, 1053538, 0, 0) {}
  using RCUploadDownload::RCUploadDownload;

  DBError Call(RCFileListResults& results);
  bool ValidTransaction() const override { return true; }

private:
  void PushRequest() override;
  void PopResult() override;
  void PopRequest() override;
  bool TakesData() const noexcept override { return false; }
  void PerformOperation() override;
  void PushResult() override;
  DBError List(HBPosition& entries);
  void ReadThumbnails(HBPosition& entries, HBAbstractKey const& entry, RCFileListItem& item) const;

  DBAuthenticationInfo mCredentials;
  unistring mKeyword;
  std::uint16_t mFlags = 0;
  std::uint16_t mCount = 0;
  unistring mHostName;
  DBError mError;
};

}  // namespace Velmar
