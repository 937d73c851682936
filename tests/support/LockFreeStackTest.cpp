#include "support/LockFreeStack.h"

#include <gtest/gtest.h>

#include <cstring>
#include <memory>
#include <set>
#include <thread>
#include <vector>

namespace Velmar {
namespace {

template <int Size>
struct Item : LockFreeStackItem {
  Item() { ++sLiving; }
  virtual ~Item() { --sLiving; }
  int number = 0;
  int owner = 0;  // plain, so that the thread sanitizer sees when two threads hold the same item
  char room[Size];
  static inline std::atomic<int> sLiving{0};
};
using Small = Item<100>;

constinit LockFreeStack<Small> sPool(true);  // works before its constructor would have run

TEST(LockFreeStackTest, GivesBackTheLastFirst) {
  Small items[5];
  LockFreeStack<Small> stack;
  EXPECT_EQ(stack.Pop(), nullptr);
  stack.PushArray(items, 4);
  stack.Push(&items[4]);
  EXPECT_EQ(stack.GetDepth(), 5u);
  EXPECT_EQ(stack.Pop(), &items[4]);
  EXPECT_EQ(stack.Pop(), &items[0]);
  EXPECT_EQ(stack.GetDepth(), 3u);
  stack.Clear();  // does not own them
  EXPECT_EQ(stack.GetDepth(), 0u);
  EXPECT_EQ(Small::sLiving, 5);
}

template <int Size>
void FillAndFree() {
  constexpr int kCount = 300;
  std::set<Item<Size>*> items;
  for (int round = 0; round < 2; ++round) {
    std::set<Item<Size>*> now;
    for (int i = 0; i < kCount; ++i) {
      auto* const item = new Item<Size>;
      std::memset(item->room, i, Size);
      item->number = i;
      now.insert(item);
    }
    ASSERT_EQ(now.size(), std::size_t{kCount});
    for (Item<Size>* const item : now) {
      for (char const c : {item->room[0], item->room[Size / 2], item->room[Size - 1]}) {
        ASSERT_EQ(c, static_cast<char>(item->number));
      }
      delete item;
    }
    if (round == 1) {
      EXPECT_EQ(now, items);  // the memory is used again
    }
    items = now;
  }
}

TEST(LockFreeStackTest, ItemsOfAnySizeHaveTheirOwnMemory) {
  FillAndFree<1>();
  FillAndFree<4500>();
  FillAndFree<40000>();
  FillAndFree<200000>();
}

TEST(LockFreeStackThreadsTest, AnItemBelongsToOneThreadAtATime) {
  std::vector<std::thread> threads;
  for (int thread = 1; thread <= 8; ++thread) {
    threads.emplace_back([thread] {
      for (int i = 0; i < 20000; ++i) {
        Small* item = sPool.Pop();
        if (!item) item = new Small;
        ASSERT_EQ(item->owner, 0);
        item->owner = thread;
        if (i % 16 == thread) {
          item->owner = 0;
          delete item;  // while another thread may still look at its link
          item = new Small;
        }
        item->number += i;
        item->owner = 0;
        sPool.Push(item);
      }
    });
  }
  for (std::thread& thread : threads) thread.join();
  EXPECT_EQ(sPool.GetDepth(), static_cast<std::uint32_t>(Small::sLiving));
  sPool.Clear();
  EXPECT_EQ(Small::sLiving, 0);
}

}  // namespace
}  // namespace Velmar
