#include <gtest/gtest.h>

#include <chrono>
#include <thread>

#include "../btree/TreeFile.h"
#include "DBRidList.h"

namespace Velmar {
namespace {

// Even rows stay, odd ones come and go: a walk meets each even row once, and in order.
TEST(DBRidListThreadsTest, WalksWhileOthersChangeTheList) {
  constexpr std::uint64_t kRows = 150000;
  TreeFile file;
  DBRidList list(file.Get(), Key("05"));
  for (std::uint64_t row = 2; row <= kRows; row += 2) list.Add(HBSerialKey<9>(row));
  std::atomic<bool> done{false};
  // Who takes the lock again at once can keep it from who walks, for as long as he likes.
  auto const breathe = [] { std::this_thread::sleep_for(std::chrono::microseconds(100)); };
  std::vector<std::jthread> threads;
  for (std::uint64_t i = 0; i < 2; ++i) {
    threads.emplace_back([&, i] {
      for (std::uint64_t step = 1; !done; ++step) {
        HBSerialKey<9> const row((step * 7919 + i * 31) % (kRows / 2) * 2 + 1);
        step % 3 ? list.Add(row) : static_cast<void>(list.Remove(row));
        breathe();
      }
    });
  }
  threads.emplace_back([&] {
    DBRidList other(file.Get(), Key("06"));
    while (!done) {
      other.OrRids(list);
      list.OrRids(other);
      breathe();
    }
  });
  for (int walk = 0; walk < 5; ++walk) {
    DBRidListIter iterator(list);
    HBSerialKey<9> row;
    std::uint64_t last = 0, even = 0;
    while (iterator.NextRid(row)) {
      ASSERT_GT(row.GetValue(), last);
      last = row.GetValue();
      even += last % 2 == 0;
    }
    EXPECT_EQ(even, kRows / 2);
  }
  done = true;
}

}  // namespace
}  // namespace Velmar
