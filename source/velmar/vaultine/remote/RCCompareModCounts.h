#pragma once

#include "vaultine/remote/RCUploadDownload.h"

namespace Velmar {

// 89: which nodes have changed another number of times at the host than the guest's copies of them, or are gone. The tree has
// those counts under the keys of the nodes, and comes back with what differs.
class RCCompareModCounts final : public RCUploadDownload {
public:
  RCCompareModCounts(RCConnectionPtr const& connection, std::uint32_t session, std::int32_t file)
      : RCUploadDownload(connection, 89, 1048622, session, file) {}
  using RCUploadDownload::RCUploadDownload;

  Error Call(HBPosition const& counts, HBPosition& different) { return Exchange(&counts, &different); }

private:
  void PushRequest() override { Push(GetFileId()); }
  void PopRequest() override { Pop<std::uint32_t>(); }
  void PerformOperation() override;
};

}  // namespace Velmar
