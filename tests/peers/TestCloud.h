#pragma once

#include <atomic>
#include <string>

#include "TestStore.h"

// All hosts of the cloud in one handler: with WebTransfer::TestWith every request arrives here, and the host that it was
// meant for tells who answers. It signs in whoever brings the code "code", and renews while the refresh token is "again".
class TestCloud {
public:
  static constexpr char const* kDomain = "cloud.test";
  WebReply operator()(WebRequest const& request);
  static std::string MakeToken(long expires, std::string const& claims = {});  // a JWT, unsigned

  TestStore store{"id", "secret"};
  std::atomic<int> renewals = 0;
  std::atomic<long> lifetime = 3600;  // of new tokens, in seconds

private:
  WebReply Identity(WebRequest const& request);
  WebReply DatabaseServer(WebRequest const& request);
};
