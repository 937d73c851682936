#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <mutex>
#include <vector>

#include "HBSubTree.h"
#include "support/Unistring.h"

namespace Velmar {

class HBFile;

// Records of a host's file that stay on this machine when it is closed, in an encrypted file of the user's cache. Whoever wants them
// after the next opening asks the host which of them have changed, and fetches only these.
//
// They are those of one account, since each gets what it may see; of one opening of the file at the host, since a kill may have taken
// what was committed last, and then counts of changes tell nothing; and of one state of its definitions. Whenever something is wrong
// with them, the host has them all. Any thread may ask.
class KeptRecords {
public:
  using Rows = std::vector<std::uint64_t>;  // ascending
  struct Host {                             // as HostedCopy::Host has them
    std::function<Error(Rows const& rows, HBLooseNodes& come)> download;
    std::function<Error(HBPosition const& counts, HBPosition& different)> compareCounts;
  };
  // Where they lie: a folder for each host, and a name for each account at each opening of a file.
  struct Place {
    unistring folder;
    unistring name;
    friend bool operator==(Place const&, Place const&) = default;
  };

  // From the begin of a login on, the host may give what that one may see. So nothing stays while it isn't known who it is, and
  // nothing more after a second account. An empty place: the login has failed, or its host's records don't stay.
  void BeginLogin();
  void EndLogin(Place const& place);

  // Such records of a table, by definitions that have seen so many edits.
  Error Read(HBAbstractKey const& records, Rows const& rows, std::uint32_t edits, Host const& host,
             HBLooseNodes& come);

private:
  std::shared_ptr<HBFile> Take(std::uint32_t edits, std::uint32_t& logins);
  bool MayPut(std::uint32_t logins);

  std::mutex mMutex;  // of all that follows
  Place mPlace;
  std::shared_ptr<HBFile> mFile;  // null: nothing stays
  std::uint32_t mEdits = 0;       // for which that was opened
  std::uint32_t mLogins = 0;      // that have begun
  int mLoggingIn = 0;
  bool mHasEnded = false;
};

}  // namespace Velmar
