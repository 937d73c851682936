#pragma once

#include <utility>
#include <vector>

#include "DBHost.h"
#include "RCConnection.h"
#include "vaultine/remote/HostedCopy.h"
#include "vaultine/schema/DBFormerRows.h"

namespace Velmar {

// A guest reads his copy as it is. When no news of his tables came meanwhile, and all that the host had told before is known, this was
// how they were at one moment.
class HostedMoment final : public DBHostMoment {
public:
  HostedMoment(DBFile& file, HostedCopy& copy, std::vector<Table> const& tables);
  void Follow(bool isNewer) override;
  bool End() override;

private:
  bool HasNews() const;
  DBFile& mFile;
  HostedCopy& mCopy;
  bool mHasNewer = false;
  std::uint64_t mChanges;                                // of the copy, when it was last asked for news
  std::vector<std::pair<Table, std::uint64_t>> mTables;  // with the count of their news
};

// Others commit all the time: the host keeps for him what they change.
class KeptMoment final : public DBHostMoment {
public:
  KeptMoment(RCConnectionPtr connection, std::uint32_t session, std::int32_t file, HostedCopy& copy)
      : mConnection(std::move(connection)), mSession(session), mFile(file), mCopy(copy) {}
  ~KeptMoment() override { KeptMoment::End(); }

  bool Begin(std::vector<Table> const& tables);  // false: he doesn't
  bool IsKept() const noexcept override { return true; }
  void Follow(bool isNewer) override;
  void Bring(DBFormerRows const& rows, std::uint64_t row) override;
  bool End() override;

private:
  void Ask(HBPosition const* wanted);
  bool Take(HBPosition const* wanted);

  RCConnectionPtr const mConnection;
  std::uint32_t const mSession;
  std::int32_t const mFile;
  HostedCopy& mCopy;
  std::uint32_t mNumber = 0;
  std::uint64_t mNext = 0;  // whoever asks for this row walks on
  std::size_t mAhead = 0;   // so many came along with the last one
  std::uint64_t mComings = 0;
  std::vector<Table> mTables;
};

}  // namespace Velmar
