#pragma once

#include <map>
#include <memory>
#include <string>
#include <utility>

#include "RCNetAddress.h"
#include "support/KeyStorage.h"

namespace Velmar {

// Hosts whose certificates somebody has accepted although something was wrong with them: by address and port the error that is
// passed over. Only this user can read it, and all his processes share it. Any thread may use it.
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
  // Passes over an error of a host's certificate while it lives; 0 for none.
  class VELMAR_EXPORT Permission {
  public:
    Permission(RCNetAddress const& address, int error);
    ~Permission();
    void Keep() noexcept { mIsGiven = false; }  // it stays
    Permission(Permission const&) = delete;
    Permission& operator=(Permission const&) = delete;

  private:
    unistring const mKey;
    bool mIsGiven;
    bool mWasThere = false;
    unistring mFormer;
  };

private:
  DBPermittedListManager();
  KeyValueStore mStore;
};

}  // namespace Velmar
