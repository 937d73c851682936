#pragma once

#include "../files/Accounts.h"
#include "../records/Shop.h"
#include "DBPermittedListManager.h"
#include "DBPrivileges.h"
#include "RCConnection.h"
#include "RCNetworkStack.h"
#include "support/Directory.h"
#include "support/Task.h"
#include "vaultine/remote/Hosts.h"

namespace Velmar {

// The hosts whose certificates somebody has accepted are noted here. The engine asks once for the place.
struct PermittedHosts {
  PermittedHosts() {
    Directory::SetDirectory(2, Directory(folder.Get("")));
    DBPermittedListManager::TheManager();
    Directory::SetDirectory(2, {});
  }
  TestFolder const folder;
};

// A shop shares its orders. Its guests live in the same process, and come over the network all the same.
template <class File>
class Shared : public File {
protected:
  using File::file;

  void SetUp() override {
    static PermittedHosts const permitted;
    InstallHosts();
    RCNetworkStack::SetListeningPort(0);
    RCNetworkStack::SetListening(listening);
    File::SetUp();
    this->AddOrder(u"Ann", u"3", u"7");
    this->AddOrder(u"Ben", u"2", u"1.5");
    AddGuest(u"Ann", u"rose", DBPrivileges::KDataEntry());
    ASSERT_EQ(file->SetShareable(true), 0);
    address = RCNetAddress(u"127.0.0.2");  // the ORB takes its usual address for a way around the network
    address.SetPort(RCNetworkStack::GetListeningPort());
    MakePathFromNetAddress(path, address, u"Shop");
  }
  void AddGuest(unistring const& name, unistring const& password, HBSerialKey<7> const& privileges) {
    AddAccount(*file, name, password, privileges);
    LetGuestsIn(*file);
  }
  RCConnectionPtr Connect() {
    RCConnectionPtr connection;
    Task task(3, Task::kCancellable, 0, 0);
    EXPECT_EQ(RCNetworkStack::Get().BindRemoteConnection(address, connection, task, nullptr, true), 0);
    return connection;
  }

  RCNetworkStack::Listening listening = RCNetworkStack::kListensPlainly;
  RCNetAddress address;
  UniversalPath path;
};
using SharedShop = Shared<Shop>;

}  // namespace Velmar
