#pragma once

#include <arpa/inet.h>
#include <dlfcn.h>

#include <string>

#include "../support/Places.h"
#include "network/orb/Ondrel.h"

namespace Velmar {

// The service of a network that exists only in this process.
struct FakeNetwork {
  FakeNetwork() {
    Ondrel::sLibraryName = kFakeDiscovery;
    Ondrel::sServiceSocket = nullptr;
    sWasThere = true;
  }
  static inline bool sWasThere = false;  // the engine keeps the library that it has loaded
  template <class Function>
  static Function* Find(char const* name) {
    static void* const library = dlopen(kFakeDiscovery, RTLD_NOW);
    return reinterpret_cast<Function*>(dlsym(library, name));
  }
  void Add(char const* name, char const* target, int port = 5003, std::string const& text = "\5ver=1",
           std::string const& ipv4 = {}, std::string const& ipv6 = {}) const {
    Find<void(char const*, char const*, std::uint16_t, std::string const&, std::string const&,
              std::string const&)>("FakeHost")(name, target, htons(static_cast<std::uint16_t>(port)), text,
                                               ipv4, ipv6);
  }
  void Remove(char const* name) const { Find<void(char const*)>("FakeGone")(name); }
  void Restart() const { Find<void()>("FakeRestart")(); }
  bool Has(char const* name, std::string& text) const {
    return Find<bool(char const*, std::string&)>("FakeFind")(name, text);
  }
};

}  // namespace Velmar
