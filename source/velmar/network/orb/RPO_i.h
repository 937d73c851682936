#pragma once

#include <cstdint>

#include "RCNetworkStack.h"
#include "orb/RCJKD12.hh"

namespace Velmar {

// What peers call of this process: a host's guests, and a guest's host, which has nothing but Perform, Notify and Disconnect to
// say. Each process has one under the name that all know, and one under its own. The network stack does the work.
class RPO_i final : public POA_RCJKD12 {
public:
  // A guest says so when he connects, and then his host does, too. From then on each call of either has the mark that follows from the
  // connection's key: its number can be guessed, and others may come from the same address. Older peers have none, and don't look.
  static constexpr char const* kMarksCalls = "marks";

  RPO_i(RCNetworkStack& stack, PortableServer::POA_ptr adapter)
      : mStack(stack), mAdapter(PortableServer::POA::_duplicate(adapter)) {}
  PortableServer::POA_ptr _default_POA() override { return PortableServer::POA::_duplicate(mAdapter); }

  CORBA::ULong Connect(RCJKD12_ptr caller, char const*, char const*, OctetSeq& information,
                       CORBA::String_out reserved) override;
  void Tickle(CORBA::ULong id, char const* mark, OctetSeq& data) override;
  void Disconnect(CORBA::ULong id, char const* mark) override;
  void Perform(CORBA::ULong id, char const* mark, CORBA::ULong capacity, OctetSeq& call,
               OctetSeq_out backChannel) override;
  void Notify(CORBA::ULong id, char const* mark, OctetSeq const& data, OctetSeq_out backChannel) override;
  CORBA::Boolean Reconnect(CORBA::ULong, RCJKD12_ptr, char const*) override { return false; }

private:
  class Upcall;
  _CORBA_Boolean _dispatch(omniCallHandle& call) override;  // each of them comes through here
  RCConnectionPtr Find(std::uint32_t id, char const* mark) const;
  // A guest looks whether this is his host.
  bool Knows(std::uint32_t id, char const* mark, OctetSeq& from) const;

  RCNetworkStack& mStack;
  PortableServer::POA_var const mAdapter;
};

}  // namespace Velmar
