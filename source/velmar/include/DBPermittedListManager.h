#pragma once

#include <map>
#include <memory>
#include <mutex>
#include <set>
#include <string>
#include <utility>

#include "RCNetAddress.h"
#include "support/Certificate.h"
#include "support/KeyStorage.h"

namespace Velmar {

// Hosts whose certificates somebody has accepted although something was wrong with them: by address and port the error that is
// passed over, and behind it the certificate's fingerprint. Without that, as former releases have written it, any certificate will do.
// Only this user can read it, and all his processes share it. Any thread may use it.
class VELMAR_EXPORT DBPermittedListManager {
public:
  static DBPermittedListManager& TheManager();

  bool DeleteAll();
  bool DeleteKey(unistring const& key);  // false: it wasn't there
  bool SetValue(unistring const& key, unistring const& value);
  bool GetValue(unistring const& key, unistring& value);
  std::map<std::string, std::string> GetDecryptedMap();
  static unistring GetErrorMessage(std::pair<std::string const, std::string> const& entry);  // for people

  static unistring GetKey(RCNetAddress const& address);
  // Passes over an error of a host's certificate while it lives; 0 for none. It is for the one that somebody was shown, or for any. The
  // list doesn't show it, and other processes don't know of it.
  class VELMAR_EXPORT Permission {
  public:
    Permission(RCNetAddress const& address, int error, Certificate const& shown = {});
    ~Permission();
    void Keep();  // in the list, for the next time, too
    Permission(Permission const&) = delete;
    Permission& operator=(Permission const&) = delete;

  private:
    std::pair<unistring, unistring> const mPermitted;
  };
  // By the list, or by a permission. Without a certificate: whether it is for some.
  bool IsPermitted(unistring const& key, int error, Certificate const& shown = {});

private:
  DBPermittedListManager();
  KeyValueStore mStore;
  std::mutex mMutex;
  std::multiset<std::pair<unistring, unistring>> mPermissions;  // those that live, as the list has them
};

}  // namespace Velmar
