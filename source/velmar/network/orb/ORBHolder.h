#pragma once

#include <unistd.h>

#include <string>

#include "RCNetworkStack.h"
#include "orb/RCJKD12.hh"
#include "support/Random.h"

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
  // Hosts know their guests by it. Machines that are made from one image may have one address and port, too, each in its own network.
  std::string const name = "QNRPO" + UUniqueID::GenerateAsHex(false);
  RCJKD12_var self;  // the object that peers call
};

}  // namespace Velmar
