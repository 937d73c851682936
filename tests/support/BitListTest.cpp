/*
 * Runs BitList side by side with a std::set and expects the same answers from both. The same
 * numbers are added to both and then removed in random order, with all queries compared along the
 * way. Further tests cover numbers above the highest allowed one and lists that were moved from,
 * which must be empty and usable again.
 */
#include "support/BitList.h"

#include <gtest/gtest.h>

#include <random>
#include <set>

namespace Velmar {
namespace {

constexpr std::uint32_t kMost = 0x80000000;

TEST(BitListTest, AgreesWithASet) {
  // Numbers around the borders of words, blocks and words of blocks, and some at random.
  std::vector<std::uint32_t> numbers = {0,    1,      63,     64,     4095,       4096,
                                        4097, 262143, 262144, 262145, 0x7FFFFFFF, kMost};
  std::mt19937 random(7);
  for (int i = 0; i < 300; ++i) numbers.push_back(random() % 1000000);
  BitList list;
  std::set<std::uint32_t> set;
  auto const check = [&] {
    ASSERT_EQ(list.Count(), set.size());
    ASSERT_EQ(list.First(), set.empty() ? BitList::kNone : *set.begin());
    ASSERT_EQ(list.Last(), set.empty() ? BitList::kNone : *set.rbegin());
    for (std::uint32_t const number : numbers) {
      ASSERT_EQ(list.Contains(number), set.count(number) == 1) << number;
      // Next looks for the first number above the given one and Previous for the last below it,
      // whether or not the number itself is in the list.
      auto const next = set.upper_bound(number), same = set.lower_bound(number);
      ASSERT_EQ(list.Next(number), next == set.end() ? BitList::kNone : *next) << number;
      ASSERT_EQ(list.Previous(number), same == set.begin() ? BitList::kNone : *std::prev(same)) << number;
    }
  };
  check();
  // Numbers can occur twice; Add must then return false, as insert does.
  for (std::uint32_t const number : numbers) EXPECT_EQ(list.Add(number), set.insert(number).second);
  check();
  BitList copy(list);
  EXPECT_TRUE(copy == list);
  while (!set.empty()) {
    // Often picks a number that is already gone, so that Remove has to report failure too.
    std::uint32_t const number = numbers[random() % numbers.size()];
    EXPECT_EQ(list.Remove(number), set.erase(number) == 1);
    if (set.size() % 64 == 0) check();
  }
  EXPECT_FALSE(copy == list);
  EXPECT_TRUE(list == BitList());  // whatever blocks it has had
}

TEST(BitListTest, RefusesNumbersThatNoFileHas) {
  BitList list;
  EXPECT_FALSE(list.Add(kMost + 1));
  EXPECT_FALSE(list.Remove(BitList::kNone));
  EXPECT_EQ(list.Next(BitList::kNone), BitList::kNone);
  EXPECT_TRUE(list.IsEmpty());
}

TEST(BitListTest, IsEmptyOnceItWasMovedAway) {
  BitList list;
  list.Add(5);
  BitList taken(std::move(list));
  EXPECT_EQ(taken.First(), 5u);
  EXPECT_EQ(list.Count(), 0u);
  list.Add(9);
  EXPECT_EQ(list.Last(), 9u);
  taken = std::move(list);
  EXPECT_EQ(taken.Count(), 1u);
  EXPECT_TRUE(list.IsEmpty());
}

}  // namespace
}  // namespace Velmar
