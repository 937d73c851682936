#pragma once

#include <cstdint>
#include <string>

namespace Velmar {

// Somebody who signs people in for a database server.
struct OAuthProviderInfo {
  enum AuthType : std::int32_t { kOAuth = 1 };  // the others are the servers' own numbers

  std::string Name, Provider, ClientID, AuthCodeEndpoint, ResponseType, Scope, Icon;
  AuthType Type = kOAuth;
  std::int32_t ProviderID = 2;
};

}  // namespace Velmar
