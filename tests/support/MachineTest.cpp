#include "support/Machine.h"

#include <gtest/gtest.h>

#include <fstream>

#include "TestFolder.h"
#include "support/ApplicationInfo.h"
#include "support/Directory.h"

namespace Velmar {
namespace {

TEST(MachineTest, KeepsItsPersistentID) {
  TestFolder folder;
  Directory::SetDirectory(2, Directory(folder.Get("shared/")));
  auto const askAnew = [] {
    Machine::SetPersistentID(u"");
    return Machine::GetPersistentID();
  };
  unistring const id = askAnew();
  EXPECT_EQ(id.size(), 32u);
  EXPECT_EQ(askAnew(), id);

  std::ofstream(folder.GetPath() + "/shared/MachineID") << "damaged";
  unistring const other = askAnew();
  EXPECT_EQ(other.size(), 32u);
  EXPECT_NE(other, id);
  EXPECT_EQ(askAnew(), other);

  // Where it can't be kept there is one all the same.
  std::ofstream(folder.GetPath() + "/file") << "in the way";
  Directory::SetDirectory(2, Directory(folder.Get("file/")));
  EXPECT_EQ(askAnew().size(), 32u);
  EXPECT_EQ(Machine::GetPersistentID(), Machine::GetPersistentID());
  Machine::SetPersistentID(u"ours");
  EXPECT_EQ(Machine::GetPersistentID(), u"ours");
}

TEST(MachineTest, TellsWhatItHas) {
  EXPECT_GE(Machine::GetProcessorCount(), 1);
  EXPECT_GT(Machine::GetPhysicalMemorySize(), 0u);
  EXPECT_GT(Machine::GetAvailableMemorySize(), 0u);
  EXPECT_LE(Machine::GetAvailableMemorySize(), Machine::GetPhysicalMemorySize());
  EXPECT_FALSE(Machine::GetComputerName().empty());
  unistring addresses;
  EXPECT_GE(Machine::GetNetInterfaceCount(addresses), 1);
  EXPECT_NE(addresses.find(u"127.0.0.1"), addresses.npos);
}

TEST(ApplicationInfoTest, ATypeIsOneForTheProcess) {
  EXPECT_EQ(ApplicationInfo::GetApplicationType(), 100);
  ApplicationInfo::SetApplicationType(ApplicationInfo::kServer);
  EXPECT_EQ(ApplicationInfo::GetOAuthApplicationType(), 3);
  ApplicationInfo::SetApplicationType(ApplicationInfo::kOtherTool);
}

}  // namespace
}  // namespace Velmar
