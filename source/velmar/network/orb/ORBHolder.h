#pragma once

#include "RCNetworkStack.h"
#include "orb/RCJKD12.hh"

namespace Velmar {

// What the network stack has while it runs.
struct RCNetworkStack::ORBHolder {
  void Activate(RCNetworkStack& stack);  // throws what the ORB throws

  CORBA::ORB_var orb;
  bool isOwn = false;
  PortableServer::POA_var adapter;
  RCJKD12_var self;  // the object that peers call
};

}  // namespace Velmar
