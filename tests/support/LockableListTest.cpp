#include "support/LockableList.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <atomic>
#include <thread>
#include <vector>

namespace Velmar {
namespace {

constinit LockableList<int> sList;  // can be global

std::vector<int> Walk(LockableList<int>& list) {
  std::vector<int> items;
  list.ForEach([&](int item) {
    items.push_back(item);
    return true;
  });
  return items;
}

TEST(LockableListTest, WalksFromTheLastSubListToTheFirst) {
  for (int const item : {0x10, 0x1F0, 0x11, 0x200, 0x12}) sList.AtomicAddItem(item);
  EXPECT_EQ(sList.GetCount(), 5u);
  EXPECT_EQ(Walk(sList), (std::vector<int>{0x1F0, 0x10, 0x11, 0x12, 0x200}));
  EXPECT_TRUE(sList.AtomicRemoveItem(0x11));
  EXPECT_FALSE(sList.AtomicRemoveItem(0x11));
  EXPECT_EQ(Walk(sList), (std::vector<int>{0x1F0, 0x10, 0x12, 0x200}));
}

TEST(LockableListTest, MayChangeDuringOnesOwnWalk) {
  // All in one sub-list. Each item is removed when it is visited, with one before and one behind it.
  LockableList<int> list;
  for (int i = 0; i < 10; ++i) list.AtomicAddItem(i);
  std::vector<int> visited;
  list.ForEach([&](int item) {
    visited.push_back(item);
    if (item == 4) {
      for (int const gone : {4, 1, 6}) list.AtomicRemoveItem(gone);
      EXPECT_EQ(Walk(list), (std::vector<int>{0, 2, 3, 5, 7, 8, 9}));
      list.AtomicAddItem(11);
    }
    return item != 11;
  });
  EXPECT_EQ(visited, (std::vector<int>{0, 1, 2, 3, 4, 5, 7, 8, 9, 11}));
}

TEST(LockableListThreadsTest, NothingVanishesDuringAWalk) {
  struct Item {
    std::atomic<bool> lives{true};
    ~Item() { lives = false; }
  };
  LockableList<Item*> list;
  std::atomic<int> busy{4};
  std::vector<std::thread> threads;
  for (int thread = 0; thread < 4; ++thread) {
    threads.emplace_back([&] {
      for (int i = 0; i < 2000; ++i) {
        Item items[3];
        for (Item& item : items) list.AtomicAddItem(&item);
        for (Item& item : items) ASSERT_TRUE(list.AtomicRemoveItem(&item));
      }
      --busy;
    });
  }
  while (busy > 0) {
    list.ForEach([](Item* item) { return item->lives.load(); });
  }
  for (std::thread& thread : threads) thread.join();
  EXPECT_EQ(list.GetCount(), 0u);
}

}  // namespace
}  // namespace Velmar
