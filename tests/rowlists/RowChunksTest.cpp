/*
 * Checks RowChunks, which keeps rows in numbered chunks and moves them between memory and a node,
 * against std::set. ReadForwards and CountBackwards walk the chunks from either end and show what
 * a list holds. Most tests run with hardly any memory as well as plenty, or call Write and then
 * Drop, so that rows must come back from the file. The last two tests cut memory short and require
 * that allocations still succeed.
 */
#include "vaultine/rowlists/RowChunks.h"

#include <gtest/gtest.h>

#include <functional>
#include <memory>
#include <new>
#include <optional>
#include <random>
#include <set>
#include <utility>
#include <vector>

#include "../btree/TreeFile.h"
#include "../support/FewAddresses.h"
#include "../support/NoMemory.h"
#include "../support/Sanitized.h"
#include "vaultine/storage/HPage.h"
#include "vaultine/storage/HSlotMemory.h"

namespace Velmar {
namespace {

using Rows = std::set<std::uint64_t>;

Rows ReadForwards(RowChunks& list) {
  Rows rows;
  std::uint64_t number = 0;
  // GetNext gives the first chunk numbered at or above its argument, so the walk goes on from the
  // last number plus 1.
  while (RowChunk const* const chunk = list.GetNext(number)) {
    std::uint16_t places[700];
    std::uint32_t from = 0;
    // Places come in portions of up to 700, each starting behind the last place of the one before;
    // a count of 0 ends the chunk.
    while (std::uint32_t const count = chunk->GetPlacesFrom(from, places, 700)) {
      for (std::uint32_t i = 0; i < count; ++i) rows.insert(rows.end(), chunk->GetFirstRow() + places[i]);
      from = places[count - 1] + 1u;
    }
    number = chunk->GetNumber() + 1;
  }
  return rows;
}

std::size_t CountBackwards(RowChunks& list) {
  std::size_t count = 0;
  // kNone lies above the chunk numbers, so the first call gives the last chunk. GetPrevious looks
  // strictly below its argument, hence no minus 1 in the loop.
  std::uint64_t number = RowChunk::kNone;
  while (RowChunk const* const chunk = list.GetPrevious(number)) {
    count += chunk->GetCount();
    number = chunk->GetNumber();
  }
  return count;
}

// A list that must always make room holds the same rows as one with all the memory it wants.
TEST(RowChunksTest, ListsLargerThanTheirMemory) {
  TreeFile file;
  std::mt19937 random(17);
  HBPosition nodes[3];
  for (int i = 0; i < 3; ++i) nodes[i].SetAnchor(file.Get(), HBKey<2>(i + 5));
  // With one byte, room has to be made again and again; the others are a middling amount and the
  // most a list may take.
  for (std::size_t const memory : {std::size_t{1}, std::size_t{100000}, RowChunks::kMostBytes}) {
    RowChunks lists[3] = {RowChunks(memory), RowChunks(memory), RowChunks(memory)};
    Rows rows[3];
    for (int i = 0; i < 3; ++i) {
      nodes[i].DeleteBelow();
      lists[i].SetNode(nodes[i]);
      for (int change = 0; change < 3000; ++change) {
        // List 1 gets only even rows and list 2 multiples of three, over two and three times the
        // range, so the lists overlap in part.
        std::uint64_t const row = random() % (400 * RowChunk::kRows) * (i + 1);
        RowChunk& chunk = lists[i].Get(RowChunk::NumberOf(row));
        if (change % 5) {
          EXPECT_EQ(chunk.Set(row % RowChunk::kRows), rows[i].insert(row).second);
        } else if (!rows[i].empty()) {
          // lower_bound finds a row because the value sought is at most the largest one; without
          // min it could return the end. The row found may lie in another chunk than the one
          // fetched above, so its own is fetched.
          std::uint64_t const old = *rows[i].lower_bound(std::min(row, *rows[i].rbegin()));
          EXPECT_TRUE(lists[i].Get(RowChunk::NumberOf(old)).Clear(old % RowChunk::kRows));
          rows[i].erase(old);
        }
      }
      ASSERT_EQ(ReadForwards(lists[i]), rows[i]);
      ASSERT_EQ(CountBackwards(lists[i]), rows[i].size());
    }
    for (int step = 0; step < 12; ++step) {
      auto const operation = static_cast<RowChunk::Operation>(step % 3);
      // b always differs from a: a = 2 gives (2 + 1 + 1) % 3 = 1 or (2 + 1 + 0) % 3 = 0. The
      // destination may be either of them, which covers combining in place.
      int const to = static_cast<int>(random() % 3), a = static_cast<int>(random() % 3),
                b = (a + 1 + static_cast<int>(random() % 2)) % 3;
      SCOPED_TRACE(testing::Message()
                   << memory << ": " << to << " = " << a << ", " << operation << ", " << b);
      Rows expected;
      for (std::uint64_t const row : rows[a]) {
        // And keeps rows that b has, the difference those it lacks: the comparison with kAnd tells
        // which of the two is wanted.
        if (operation == RowChunk::kOr || (operation == RowChunk::kAnd) == (rows[b].count(row) == 1))
          expected.insert(row);
      }
      if (operation == RowChunk::kOr) expected.insert(rows[b].begin(), rows[b].end());
      lists[to].Combine(operation, lists[a], lists[b]);
      rows[to] = expected;
      // All three are read, since combining must leave operands alone that aren't the destination.
      for (int i = 0; i < 3; ++i) ASSERT_EQ(ReadForwards(lists[i]), rows[i]) << "list " << i;
      // The copy is compared in the next step, and the one of step 11 after the loop. Source and
      // destination may be the same list.
      if (step % 4 == 3) {
        lists[to].Copy(lists[b]);
        rows[to] = rows[b];
      }
    }
    // What lies in the file is the same.
    for (int i = 0; i < 3; ++i) {
      lists[i].Write();
      // Drop gives up what is in memory, so the following reads come from the node. Without Write
      // before it the changes would be lost.
      lists[i].Drop();
      ASSERT_EQ(CountBackwards(lists[i]), rows[i].size());
      ASSERT_EQ(ReadForwards(lists[i]), rows[i]);
    }
  }
}

// A table gets and loses one record after the other, and each time its list is written.
TEST(RowChunksTest, SingleChangesAmongNeighbours) {
  TreeFile file;
  std::mt19937 random(3);
  HBPosition node(file.Get(), HBKey<2>(5));
  // From lists with hardly any gap to lists of scattered rows.
  for (std::uint32_t const gaps : {2000u, 20u, 3u, 1u}) {
    constexpr std::uint64_t kRange = 2 * DBBitmap::kRows + 100;
    Rows rows;
    RowChunks list;
    node.DeleteBelow();
    list.SetNode(node);
    for (std::uint64_t row = 0; row < kRange; ++row) {
      // With gaps = 2000 about one row in 2000 is missing, with 3 one in three. With 1 the
      // remainder is 0 each time, and only multiples of 50 are left.
      if (random() % gaps != 0 || row % 50 == 0) rows.insert(row);
    }
    std::vector<std::uint64_t> const first(rows.begin(), rows.end());
    list.Add(first);
    for (int change = 0; change < 4000; ++change) {
      std::uint64_t const row = random() % kRange;
      // Rows serve directly as places below, so the range has to fit into chunk 0. The chunk is
      // fetched anew for each change because Drop may have given it up.
      RowChunk& chunk = list.Get(0);
      if (rows.erase(row) != 0) {
        ASSERT_TRUE(chunk.Clear(static_cast<std::uint32_t>(row)));
      } else {
        ASSERT_TRUE(chunk.Set(static_cast<std::uint32_t>(row)));
        ASSERT_FALSE(chunk.Set(static_cast<std::uint32_t>(row)));
        rows.insert(row);
      }
      ASSERT_EQ(chunk.GetCount(), rows.size());
      list.Write();
      // The costly comparison runs for eight of the 4000 changes; the count is checked after each.
      if (change % 500 != 0) continue;
      ASSERT_EQ(ReadForwards(list), rows) << gaps;
      list.Drop();
      ASSERT_EQ(ReadForwards(list), rows) << gaps;
    }
  }
}

// Rows come in any order, few or many, near or far; and who outgrows his memory gets a node then.
TEST(RowChunksTest, ManyRowsAtOnce) {
  TreeFile file;
  std::mt19937 random(5);
  for (std::size_t const memory : {std::size_t{1}, RowChunks::kMostBytes}) {
    HBPosition node;
    RowChunks list(memory), taken(memory);
    // Called when the list outgrows its memory. Until then it has no node, and node stays
    // unassociated.
    list.SetNodeMaker([&] {
      node.SetAnchor(file.Get(), HBKey<2>(5));
      return &node;
    });
    HBPosition other(file.Get(), HBKey<2>(6));
    taken.SetNode(other);
    Rows all;
    // The first two are sparse and fuller draws from a million rows, the third hardly puts two
    // rows into one chunk, and the last draws many rows twice. Since all grows along, each call
    // also has to merge with rows from before.
    for (auto const& [count, range] : {std::pair<int, std::uint64_t>{50, 1000000},
                                       {30000, 1000000},
                                       {300, RowChunk::kRows * 100000ull},
                                       {70000, 100000}}) {
      std::vector<std::uint64_t> rows;
      for (int i = 0; i < count; ++i) rows.push_back(1 + random() % range);
      all.insert(rows.begin(), rows.end());
      list.Add(rows);
      ASSERT_EQ(ReadForwards(list), all) << count << " rows";
    }
    EXPECT_EQ(node.IsAssociated(), memory == 1);
    // The rows move over: taken has them afterwards, and list is empty.
    taken.Take(list);
    EXPECT_EQ(ReadForwards(taken), all);
    EXPECT_EQ(CountBackwards(list), 0u);
    taken.Write();
    taken.Drop();
    EXPECT_EQ(ReadForwards(taken), all);
  }
}

// Many lists that nobody uses any more leave the next one little, and it still has all its rows.
TEST(RowChunksTest, ListsShareTheirMemory) {
  constexpr std::size_t kMost = 1 << 20;
  constexpr int kLists = 12;
  constexpr std::uint64_t kChunks = 2000, kStep = 2111;
  TreeFile file;
  RowListMemory memory(kMost);
  std::vector<HBPosition> nodes(kLists);
  std::vector<std::unique_ptr<RowChunks>> lists;
  for (int i = 0; i < kLists; ++i) {
    nodes[i].SetAnchor(file.Get(), HBKey<2>(i + 5));
    lists.push_back(std::make_unique<RowChunks>(RowChunks::kMostBytes, memory));
    lists[i]->SetNode(nodes[i]);
    for (std::uint64_t row = 0; row < kChunks * RowChunk::kRows; row += kStep)
      lists[i]->Get(RowChunk::NumberOf(row)).Set(static_cast<std::uint32_t>(row % RowChunk::kRows));
    // Each of the 12 lists may go over by 1/256 of the limit: 1048576 / 256 = 4096 bytes, so 49152
    // bytes in all.
    EXPECT_LE(memory.GetUsed(), kMost + kLists * kMost / 256) << "list " << i;
  }
  EXPECT_GT(memory.GetUsed(), kMost / 2);
  // Rows are 0, 2111, 4222 and so on below the end, hence the plus 1 for row 0: an end of 5000
  // would give 4999 / 2111 + 1 = 3.
  for (auto const& list : lists)
    EXPECT_EQ(CountBackwards(*list), (kChunks * RowChunk::kRows - 1) / kStep + 1);
  lists.clear();
  EXPECT_EQ(memory.GetUsed(), 0u);
}

#ifndef VELMAR_SANITIZED
// What a commit changes asks for memory again, as operator new does: a commit can't be broken off, and all others wait for it.
TEST(RowChunksTest, CommitsWaitForMemory) {
  // Static because the new handler can't capture anything, yet has to end the shortage.
  static std::optional<NoMemory> none;
  std::vector<std::pair<void*, std::size_t>> slots;
  // Reserved beforehand, so that the vector itself asks for no memory during the shortage.
  slots.reserve(2000);
  RowChunk chunk;
  std::function<void()> const uses[] = {[&] { chunk.Set(7); }, [] { HPage const page; },
                                        [&] {  // more than were left by others
                                          while (none && slots.size() < slots.capacity()) {
                                            std::size_t size = 12 << 10;
                                            void* const block = HSlotMemory::Take(size);
                                            slots.emplace_back(block, size);
                                          }
                                        }};
  // operator new calls the handler when it fails and then tries again, which succeeds once none is
  // gone.
  std::new_handler const handler = std::set_new_handler([] { none.reset(); });
  for (auto const& use : uses) {
    none.emplace();
    EXPECT_NO_THROW(use());
    // If none were still there, the use would not have run into the shortage, and the test would
    // show nothing.
    EXPECT_FALSE(none.has_value());
    none.reset();
  }
  std::set_new_handler(handler);
  for (auto const& [block, size] : slots) HSlotMemory::Give(block, size);
}

// Nor do pages wait for as large a piece as they usually share.
TEST(RowChunksTest, PagesChangeWithoutLargePieces) {
  constexpr std::size_t kLeftByOthers = 1500, kInOne = 180;
  std::vector<std::pair<void*, std::size_t>> slots;
  slots.reserve(kLeftByOthers + kInOne);
  auto const take = [&] {
    std::size_t size = 12 << 10;
    void* const block = HSlotMemory::Take(size);
    slots.emplace_back(block, size);
  };
  while (slots.size() < kLeftByOthers) take();
  {
    // The 180 further blocks of 12288 bytes come to 2211840, less than the 3145728 passed here.
    FewAddresses const few(3 << 20);
    while (slots.size() < slots.capacity()) ASSERT_NO_THROW(take()) << slots.size();
  }
  for (auto const& [block, size] : slots) HSlotMemory::Give(block, size);
}
#endif

}  // namespace
}  // namespace Velmar
