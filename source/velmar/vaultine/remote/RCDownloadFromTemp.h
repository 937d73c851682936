#pragma once

#include "vaultine/remote/RCDownload.h"

namespace Velmar {

class DBVarMap;

// 93: a host asks a guest for the variables of his formulas, which his own process has, and for the global values of a table. Each variable
// is a node with its name, type and value.
class RCDownloadFromTemp final : public RCDownloadFromHost {
public:
  RCDownloadFromTemp(RCConnectionPtr const& guest, std::uint32_t session, std::int32_t file)
      : RCDownloadFromHost(guest, 93, 1048874, session, file) {}
  using RCDownloadFromHost::RCDownloadFromHost;

  // Those of the file or of its scripts. Without an answer there are none.
  void Call(bool areGlobal, DBFileUser const& fileUser, DBVarMap& variables);
  // Global values, as the table has them. None when he has none of his own.
  void Call(HBSerialKey<5> const& table, HBPosition const& values);

private:
  std::shared_ptr<HBPosition> PrepareTransfer() override;
};

}  // namespace Velmar
