#pragma once

#include "vaultine/remote/RCUploadDownload.h"

namespace Velmar {

// 100: a guest reads records that belong together, and meanwhile his host keeps for him how they were before others changed them. To
// begin it brings the tables, each with the fields that are read or without any, which means all of them. What has changed since the
// last call comes back by table: the records below KItems, and below KMasterList the last one of each run of new ones by its first.
// Such a call may name records, below the table and KItems: those that nobody has changed come below kUnchanged.
class RCFormerRows final : public RCUploadDownload {
public:
  enum Step : std::uint8_t { kBegin, kGoOn, kEnd };
  static constexpr HBKey<2> kUnchanged{0x27};
  RCFormerRows(RCConnectionPtr const& connection, std::uint32_t session, std::int32_t file)
      : RCUploadDownload(connection, 100, 1048622, session, file) {}
  using RCUploadDownload::RCUploadDownload;

  // The caller gives the moment its number. An error: the host doesn't know it, or can't keep so much.
  Error Call(Step step, std::uint32_t moment, HBPosition const* tables, HBPosition* rows);

private:
  void PushRequest() override;
  void PopRequest() override;
  void PerformOperation() override;

  Step mStep = kEnd;
  std::uint32_t mMoment = 0;
};

}  // namespace Velmar
