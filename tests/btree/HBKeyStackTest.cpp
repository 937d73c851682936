/*
 * Checks stacks and queues that live in lists of a tree file, where the key variants hold newer
 * entries in memory and write older ones out. A fresh file backs each test, and containers that
 * are alive together have keys of their own below the root, so that Show can tell them apart. What
 * comes out is compared with the text of the tree, or with a std::deque taken through the same
 * steps.
 */
#include "HBKeyStack.h"

#include <gtest/gtest.h>

#include <deque>
#include <random>

#include "TreeFile.h"

namespace Velmar {
namespace {

class HBKeyStackTest : public ::testing::Test {
protected:
  void SetUp() override { root.SetAnchorToRoot(file.Get()); }

  TreeFile file;
  HBPosition root;
  HBKey<255> key;
};

TEST_F(HBKeyStackTest, StoresOnlyWhatIsOld) {
  {
    HBKeyStack stack(root, Key("01"));
    EXPECT_FALSE(stack.Pop(key));
    for (int i = 1; i <= 8; ++i) stack.Push(HBKey<2>(i));
    EXPECT_EQ(Show(root), "01()");
    // Keys 1 to 8 stayed in memory. The ninth push moves the oldest four out, and each is stored
    // as a length byte and its bytes, so key 01 becomes 0101.
    stack.Push(HBKey<2>(9));
    EXPECT_EQ(Show(root), "01(01=0101 02=0102 03=0103 04=0104)");
    for (int i = 9; i >= 1; --i) {
      ASSERT_TRUE(stack.Pop(key));
      EXPECT_EQ(key, HBKey<2>(i));
    }
    EXPECT_EQ(Show(root), "01()");
  }
  // The end of the scope has removed the node of the stack too, so the queue starts at key 01 with
  // nothing there.
  EXPECT_EQ(Show(root), "");
  HBKeyQueue queue(root, Key("01"));
  for (int i = 1; i <= 10; ++i) queue.EnQ(HBKey<2>(i));
  ASSERT_TRUE(queue.DeQ(key));
  EXPECT_EQ(Show(root), "01(02=0102 03=0103 04=0104)");
}

// All four beside a list in memory.
TEST_F(HBKeyStackTest, KeepsTheOrder) {
  std::mt19937 random(1);
  HBKeyStack keyStack(root, Key("01"));
  HBKeyQueue keyQueue(root, Key("02"));
  HBStack stack(root, Key("03"));
  HBQueue queue(root, Key("04"));
  std::deque<HBKey<255>> model;
  std::deque<HBKey<255>> queued;
  for (int i = 0; i < 3000; ++i) {
    bool const grows = i / 300 % 2 == 0;  // by turns, past what is kept in memory and back
    // Two draws in three follow the phase: steps 0 to 299 mostly push, steps 300 to 599 mostly
    // pop.
    if (random() % 3 != 0 ? grows : !grows) {
      HBKey<255> const pushed = random() % 10 ? HBKey<255>(HBSerialKey<9>(random())) : HBKey<255>(KNull);
      keyStack.Push(pushed);
      stack.Push(pushed);
      keyQueue.EnQ(pushed);
      queue.EnQ(pushed);
      model.push_back(pushed);
      queued.push_back(pushed);
      continue;
    }
    ASSERT_EQ(keyStack.Pop(key), !model.empty());
    if (!model.empty()) {
      ASSERT_EQ(key, model.back());
      ASSERT_TRUE(stack.Pop(key) && key == model.back());
      ASSERT_TRUE(keyQueue.Front(key) && key == queued.front());
      ASSERT_TRUE(keyQueue.DeQ(key) && key == queued.front());
      ASSERT_TRUE(queue.DeQ(key) && key == queued.front());
      model.pop_back();
      queued.pop_front();
    }
    ASSERT_EQ(keyStack.Count(), model.size());
    ASSERT_EQ(queue.Count(), model.size());
  }
}

TEST_F(HBKeyStackTest, HoldsBytes) {
  HBQueue queue(root, Key("01"));
  HBStack stack(root, Key("02"));
  unsigned char buffer[10];
  std::uint32_t size = 0;
  EXPECT_FALSE(stack.Top(buffer, size, 10));
  for (char const* const text : {"one", "two"}) {
    queue.EnQ(reinterpret_cast<unsigned char const*>(text), 3);
    stack.Push(reinterpret_cast<unsigned char const*>(text), 3);
  }
  EXPECT_TRUE(stack.Top(buffer, size, 10));
  EXPECT_EQ(size, 3u);
  // Top clears the rest of the buffer: three letters, then seven zeros. The explicit length keeps
  // those zeros in the expected string.
  EXPECT_EQ(std::string(buffer, buffer + 10), std::string("two\0\0\0\0\0\0\0", 10));
  EXPECT_TRUE(queue.DeQ(buffer, size, 10));
  EXPECT_EQ(std::string(buffer, buffer + size), "one");
  queue.Clear();
  EXPECT_FALSE(queue.DeQ(buffer, size, 10));
  // A cleared queue can be filled again and numbers its entries from 01. The stack still has both
  // texts, as Top takes nothing away.
  queue.EnQ(Key("05"));
  EXPECT_EQ(Show(root), "01(01=0105) 02(01=6F6E65 02=74776F)");
}

}  // namespace
}  // namespace Velmar
