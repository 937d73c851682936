#include <cstdlib>
#include <mutex>
#include <set>

#include "DBPrivilegeExtensions.h"
#include "DBPrivileges.h"
#include "DBSession.h"
#include "DBSessionInfo.h"
#include "RCNetworkStack.h"
#include "SpoofUser.h"
#include "vaultine/accounts/DBSharing.h"
#include "vaultine/remote/Hosts.h"

namespace Velmar {

// With VELMAR_AS_GUEST=2 whoever opens a file in these tests that another session has open does so over a network, as a guest of
// the same process. So all that holds between two sessions is tried between a host and a guest.

namespace {

class GuestsOfOneself {
public:
  GuestsOfOneself() {
    if (!std::getenv("VELMAR_AS_GUEST")) return;
    RCNetworkStack::SetListeningPort(0);
    RCNetworkStack::SetListening(RCNetworkStack::kListensPlainly);
    DBSession::sAsGuest = &Open;
    DBHost::sIsAskedForNews = true;
  }

private:
  static bool Open(DBSession& session, DBFile& file, UniversalPath& hosted) {
    if (SpoofUser::Get().IsValid() || session.IsOfHost())
      return false;  // the host itself, and for its guests
    InstallHosts();
    static std::mutex sMutex;
    static std::set<std::int32_t> sShared;  // files; their first user may be at work from then on
    std::lock_guard const lock(sMutex);
    if (!sShared.contains(file.GetSerialNumber()) || !DBSharing::Get().HasBegun(file)) {
      if (!Share(file)) return false;
      sShared.insert(file.GetSerialNumber());
    }
    // The ORB takes its usual address for a way around the network.
    RCNetAddress address(u"127.0.0.2");
    address.SetPort(RCNetworkStack::GetListeningPort());
    MakePathFromNetAddress(hosted, address, file.GetPath().GetName());
    return true;
  }

  static bool Share(DBFile& file) {
    std::shared_ptr<DBFileUser> const owner = file.GetFileUsers().front();
    {
      DBSessionInfo::FullAccess const all(*owner);
      DBPrivilegeExtensions applications(*owner, DBPrivilegeExtensions::kApp);
      bool mayAll = true;
      DBMemberTypedIterator<DBPrivileges> sets(owner->GetPrivilegesCatalog(), DBCatalog::kByKey);
      while (DBPrivileges const* const set = sets.GetNext())
        mayAll = mayAll && applications.IsPrivilegeSetInList(HBSerialKey<7>(set->GetKey()));
      if (!mayAll) {
        if (applications.Open() != 0) return false;
        applications.AddAllPrivilegeSets();
        if (applications.Commit() != 0) return false;
      }
    }
    if (DBSharing::Get().HasBegun(file)) return true;
    if (DBError const error = DBSharing::Get().Begin(*owner); error != 0) {
      std::fprintf(stderr, "can't share the file: %d\n", error.GetCode());
      std::abort();  // nothing would be tried
    }
    return true;
  }
} const sGuestsOfOneself;

}  // namespace

}  // namespace Velmar
