#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "support/Error.h"
#include "support/KeyStorage.h"
#include "support/Unistring.h"

namespace Velmar {

class HTTPHeader;

// Keeps secrets with a helper that runs on this machine, or in the machine's own store when told so. False for all that
// fails; a helper that doesn't answer is given up after 20 seconds. Init comes first; then any thread may use it.
class VELMAR_EXPORT KeyStorageRequestor : public KeyStorageProviderInterface {
public:
  static KeyStorageRequestor* GetInstance();
  void Init(bool useLocalStorage) noexcept { mUseLocalStorage = useLocalStorage; }

  // A value has room in the helper's RSA key, less 11 bytes.
  bool SetValue(unistring const& key, unistring const& value, bool encryptsKey) override;
  bool GetValue(unistring const& key, unistring& value, bool encryptsKey) override;
  bool DeleteKey(unistring const& key, bool encryptsKey) override;

  bool GetPublicKey(std::string& key) const;  // asked for each time
  bool GetServerID(std::string& id) const;
  static bool CalculateServerID(std::string const& text, std::string& id);
  // Lets the helper work for somebody who is signed in.
  bool SetHelperSession(std::string const& sessionKey, std::string const& clientAddress,
                        std::string const& userName) const;

private:
  KeyStorageRequestor() = default;
  Error Ask(char const* processor, std::vector<HTTPHeader> const& headers, std::string& reply) const;
  bool GetServerInfo(char const* name, std::string& text) const;

  std::uint16_t mPort = 16002;
  bool mUseLocalStorage = false;
};

}  // namespace Velmar
