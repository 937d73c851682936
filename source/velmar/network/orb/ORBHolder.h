#pragma once

#include <unistd.h>

#include "RCNetworkStack.h"
#include "orb/RCJKD12.hh"

namespace Velmar {

// What the network stack has while it runs.
struct RCNetworkStack::ORBHolder {
  // Both throw what the ORB throws.
  void Activate(RCNetworkStack& stack);
  void NameSelf();

  CORBA::ORB_var orb;
  bool isOwn = false;
  pid_t process = ::getpid();  // whose threads it has
  PortableServer::POA_var adapter;
  RCJKD12_var self;  // the object that peers call
};

}  // namespace Velmar
