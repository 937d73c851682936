#include <gtest/gtest.h>

#include <new>
#include <utility>

#include "../support/RefusedMemory.h"
#include "TreeFile.h"
#include "support/Directory.h"

#ifndef VELMAR_SANITIZED

namespace {
thread_local int tRequests = -1;  // that still find memory; the next one finds none
}

bool IsMemoryRefused() noexcept { return tRequests >= 0 && tRequests-- == 0; }

namespace Velmar {
namespace {

// Whichever request finds none as pages are split and joined: the file has all that was changed, and nothing else.
TEST(HBScarceMemoryTest, ChangesAreWhole) {
  constexpr std::uint64_t kCount = 3000;
  TreeFile file;
  bool wasScarce = true;
  for (int requests = 0; wasScarce; ++requests) {
    std::uint64_t changed = 0;
    tRequests = requests;
    try {
      HBPosition at(file.Get(), HBKey<2>(1));
      char const value[100] = {};
      for (; changed < kCount; ++changed)
        at.Put(HBSerialKey<5>(changed * 7 % kCount + 1), value, sizeof value);
      for (; changed < 2 * kCount - 1; ++changed) at.Delete(HBSerialKey<5>(changed * 11 % kCount + 1));
    } catch (std::bad_alloc const&) {
    }
    wasScarce = std::exchange(tRequests, -1) < 0;
    ASSERT_EQ(file->Close(), 0) << requests;
    ASSERT_EQ(file->Open(File::kPermissionReadWrite), 0) << requests;
    ASSERT_EQ(file->Verify(nullptr), 0) << requests;
    HBPosition at(file.Get(), HBKey<2>(1));
    std::uint64_t count = 0;
    HBKey<255> key;
    for (at.GetBegin(); at.GetNext(key) != HBPosition::kNoNode;) ++count;
    ASSERT_EQ(count, changed <= kCount ? changed : 2 * kCount - changed) << requests;
    HBPosition(file.Get(), KNull).Delete(HBKey<2>(1));
  }
}

// Or whoever asks hears of it.
TEST(HBScarceMemoryTest, FoldersAreListed) {
  TreeFile const file;  // with the engine's reserve
  TestFolder const folder;
  for (char const* const name : {"a", "b"}) ASSERT_EQ(File(folder.Get(name)).Create(), 0);
  Directory const listed(folder.Get(""));
  bool wasScarce = true;
  for (int requests = 0; wasScarce; ++requests) {
    std::size_t count = 2;
    tRequests = requests;
    try {
      count = listed.EnumerateContents().size();
    } catch (std::bad_alloc const&) {
    }
    wasScarce = std::exchange(tRequests, -1) < 0;
    EXPECT_EQ(count, 2u) << requests;
  }
}

}  // namespace
}  // namespace Velmar

#endif
