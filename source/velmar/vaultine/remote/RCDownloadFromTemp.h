#pragma once

#include "vaultine/remote/RCDownload.h"

namespace Velmar {

class DBVarMap;

// 93: a host asks a guest for the variables of his formulas, which his own process has. Each is a node with its name, type and
// value.
class RCDownloadFromTemp final : public RCDownloadFromHost {
public:
  RCDownloadFromTemp(RCConnectionPtr const& guest, std::uint32_t session, std::int32_t file)
      : RCDownloadFromHost(guest, 93, 1048874, session, file) {}
  using RCDownloadFromHost::RCDownloadFromHost;

  // Those of the file or of its scripts. Without an answer there are none.
  void Call(bool areGlobal, DBFileUser const& fileUser, DBVarMap& variables);

private:
  std::shared_ptr<HBPosition> PrepareTransfer() override;
};

}  // namespace Velmar
