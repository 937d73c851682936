#pragma once

#include <cstdint>
#include <string>

#include "HBPosition.h"
#include "vaultine/storage/BigEndian.h"

namespace Velmar {

// The numbers of a login's last commits. They come into the file with the records, as one change: so its next host, too, can tell who has lost
// the former one whether a commit was stored. A copy has those of what it has.
class CommitNumbers {
public:
  static constexpr HBKey<2> kCommits{0xF6};  // of the file; no clone gets it

  // Amid the change that stores the commit.
  void Add(HBFile& file, std::uint64_t commit) {
    if (mNumbers.size() == kMost * sizeof commit) mNumbers.erase(0, sizeof commit);
    mNumbers.resize(mNumbers.size() + sizeof commit);
    PutBig64(reinterpret_cast<unsigned char*>(mNumbers.data() + mNumbers.size() - sizeof commit), commit);
    HBPosition logins;
    logins.SetAnchor(&file, kCommits);
    HBKey<255> last(KNull);
    logins.GetEnd();
    logins.GetPrev(last);
    std::uint64_t const newest = last.IsValidSerialKey() ? last.GetSerialKeyValue() : 0;
    // Those that have been idle for longest go first.
    if (mPlace == 0 || newest - mPlace > kMostLogins / 2) {
      if (mPlace != 0) logins.Delete(HBSerialKey<9>(mPlace));
      mPlace = newest + 1;
      if (mPlace > kMostLogins) logins.Delete(HBSerialKey<9>(mPlace - kMostLogins));
    }
    logins.Put(HBSerialKey<9>(mPlace), mNumbers.data(), static_cast<std::uint32_t>(mNumbers.size()));
  }
  static bool Have(HBFile const& file, std::uint64_t commit) {
    HBPosition logins;
    bool isThere = false;
    if (!logins.GetAnchor(&file, kCommits)) return false;
    logins.VisitChildren([&](HBAbstractKey const&, HBPosition::NodeState, std::string_view numbers) {
      for (; numbers.size() >= sizeof commit; numbers.remove_prefix(sizeof commit))
        isThere |= GetBig64(reinterpret_cast<unsigned char const*>(numbers.data())) == commit;
    });
    return isThere;
  }

private:
  static constexpr std::size_t kMost = 100;  // of a login
  static constexpr std::uint64_t kMostLogins = 5000;

  std::string mNumbers;
  std::uint64_t mPlace = 0;  // among the logins; 0: none yet
};

}  // namespace Velmar
