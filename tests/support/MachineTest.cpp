#include "support/Machine.h"

#include <gtest/gtest.h>

#include <filesystem>
#include <fstream>

#include "ProgramLocale.h"
#include "TestFolder.h"
#include "support/ApplicationInfo.h"
#include "support/ControlGroup.h"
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

// A service has a limit of its own, within what all services may have.
TEST(MachineTest, AServiceHasWhatItsGroupsAllow) {
  ProgramLocale const locale;
  TestFolder const folder;
  std::string const root = folder.GetPath();
  std::filesystem::create_directories(root + "/system.slice/sales.service");
  auto const write = [&](char const* name, char const* text) { std::ofstream(root + "/" + name) << text; };
  write("membership", "4:memory:/other\n0::/system.slice/sales.service\n");
  write("system.slice/memory.max", "900000000\n");
  write("system.slice/memory.current", "800000000\n");
  write("system.slice/memory.stat", "anon 5\ninactive_file 300000000\n");
  write("system.slice/sales.service/memory.max", "max\n");
  write("system.slice/sales.service/cpu.max", "150000 100000\n");
  ControlGroup const group((root + "/membership").c_str(), root);
  EXPECT_EQ(group.GetMemory(), 900'000'000u);
  EXPECT_EQ(group.GetFreeMemory(), 400'000'000u);
  EXPECT_EQ(group.GetProcessors(), 2);
  write("system.slice/sales.service/memory.max", "500000000\n");
  write("system.slice/sales.service/memory.current", "450000000\n");
  EXPECT_EQ(group.GetMemory(), 500'000'000u);
  EXPECT_EQ(group.GetFreeMemory(), 50'000'000u);
}

// Who sorts a large table there would have the system end his program.
TEST(MachineTest, SmallOnesLeaveOthersMemory) {
  std::size_t const size = Machine::GetPhysicalMemorySize() << 20;
  EXPECT_EQ(Machine::GetMemoryForWork(size), size / 8);
  EXPECT_EQ(Machine::GetMemoryForWork(1), 1u);
}

TEST(ApplicationInfoTest, ATypeIsOneForTheProcess) {
  EXPECT_EQ(ApplicationInfo::GetApplicationType(), 100);
  ApplicationInfo::SetApplicationType(ApplicationInfo::kServer);
  EXPECT_EQ(ApplicationInfo::GetOAuthApplicationType(), 3);
  ApplicationInfo::SetApplicationType(ApplicationInfo::kOtherTool);
}

}  // namespace
}  // namespace Velmar
