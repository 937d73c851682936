#pragma once

#include <map>
#include <mutex>
#include <string>
#include <vector>

#include <omniORB4/CORBA.h>

#include "support/Thread.h"
#include "support/Unistring.h"

namespace Velmar {

// The options that an ORB begins with: what suits the engine, and over it what a file in the application's folder says.
class ORBConfig {
public:
  explicit ORBConfig(unistring const& fileName = {}) : mFileName(fileName) {}

  void SetDefaultConfig();
  void InsertKeyValuePair(std::string const& key, std::string const& value);
  void InsertKeyValuePair(std::string const& key, int value) {
    InsertKeyValuePair(key, std::to_string(value));
  }
  void ClearORBConfig();
  void MergeORBConfig(std::vector<std::string>& arguments);  // appends them all

  // Without transport and port; both empty before the call has found its line.
  static void GetConnectionAddressPair(omniCallHandle& call, std::string& local, std::string& peer);
  // Who has made the call that the thread serves, as "giop:tcp:192.0.2.1:49152".
  static char const* GetSelfThreadPeerAddress();
  static void InitializeThreadTracking();  // once for each ORB, when it is made

private:
  static void OmniORBLogFunction(char const* message);

  std::mutex mMutex;
  std::map<std::string, std::string> mOptions;
  unistring const mFileName;
};

// A thread's own.
class ClientNetAddress : public omni_thread::value_t {
public:
  ClientNetAddress() = default;
  ClientNetAddress(char const* netAddress, char const* peerIdentity) {
    SetNetAddress(netAddress);
    SetPeerIdentity(peerIdentity);
  }
  char const* GetNetAddress() const noexcept { return mNetAddress; }
  void SetNetAddress(char const* address) noexcept { Copy(mNetAddress, address); }
  char const* GetPeerIdentity() const noexcept { return mPeerIdentity; }
  void SetPeerIdentity(char const* identity) noexcept { Copy(mPeerIdentity, identity); }

private:
  template <std::size_t N>
  static void Copy(char (&to)[N], char const* from) noexcept {
    std::size_t const length = from ? std::char_traits<char>::length(from) : 0;
    std::size_t const copied = length < N ? length : N - 1;
    if (copied > 0) std::char_traits<char>::copy(to, from, copied);
    to[copied] = 0;
  }
  char mNetAddress[64] = "";
  char mPeerIdentity[128] = "";
};
class ClientNetAddressThreadStore : public ClientNetAddress, public Thread::Storage {};

}  // namespace Velmar
