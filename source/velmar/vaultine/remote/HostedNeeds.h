#pragma once

#include <memory>
#include <mutex>

#include "HBKey.h"

namespace Velmar {

class DBFileUser;
class DBTableProxy;
class NeededFields;

// At a guest: what the host of a file keeps back from an account of this process, by the same rules. Any thread may ask.
class HostedNeeds {
public:
  // See MissedValues::Has.
  bool IsKeptBack(DBTableProxy const& table, HBSerialKey<5> const& field, HBSerialKey<9> const* row);

private:
  std::shared_ptr<NeededFields const> Get(DBFileUser const& fileUser, HBSerialKey<7> const& set);

  std::mutex mMutex;
  HBSerialKey<7> mSet = KUnknown;  // of which they were found out
  std::uint32_t mVersion = 0;      // of rights and definitions then
  std::shared_ptr<NeededFields const> mNeeds;
};

}  // namespace Velmar
