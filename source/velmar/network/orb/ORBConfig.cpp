#include "network/orb/ORBConfig.h"

#include <omniORB4/callHandle.h>

#include "support/Debug.h"
#include "support/Directory.h"
#include "support/PropertyReader.h"

namespace Velmar {

void ORBConfig::SetDefaultConfig() {
  for (auto const& [key, value] : {std::pair{"offerBiDirectionalGIOP", "1"},
                                   {"acceptBiDirectionalGIOP", "1"},
                                   {"clientTransportRule", "* ssl,tcp,bidir"},
                                   {"oneCallPerConnection", "0"},
                                   {"maxGIOPConnectionPerServer", "10"},
                                   {"endPointPublish", "all(ipv4),all(ipv6)"}})
    InsertKeyValuePair(key, std::string(value));
}

void ORBConfig::InsertKeyValuePair(std::string const& key, std::string const& value) {
  std::lock_guard const lock(mMutex);
  mOptions[key] = value;
}

void ORBConfig::ClearORBConfig() {
  std::lock_guard const lock(mMutex);
  mOptions.clear();
}

void ORBConfig::MergeORBConfig(std::vector<std::string>& arguments) {
  std::lock_guard const lock(mMutex);
  if (!mFileName.empty()) {
    UniversalPath const file = Directory::GetDirectory(1).MakeUniversalPath(mFileName);
    if (PropertyReader::ReadPropertyFile(file, mOptions) == 0 && !mOptions.contains("traceFile"))
      omniORB::setLogFunction(&OmniORBLogFunction);
  }
  for (auto const& [key, value] : mOptions) {
    arguments.push_back("-ORB" + key);
    arguments.push_back(value);
  }
}

void ORBConfig::OmniORBLogFunction(char const* message) { DebugPrint(2) << message; }

void ORBConfig::GetConnectionAddressPair(omniCallHandle& call, std::string& local, std::string& peer) {
  auto const hostOf = [](char const* endpoint) -> std::string {  // "giop:tcp:HOST:PORT"
    std::string const text = endpoint ? endpoint : "";
    std::size_t const begin = text.find(':', text.find(':') + 1) + 1;
    std::size_t const end = text.rfind(':');
    return begin > 0 && end != text.npos && end >= begin ? text.substr(begin, end - begin) : std::string();
  };
  local = hostOf(call.myaddress());
  peer = hostOf(call.peeraddress());
}

}  // namespace Velmar
