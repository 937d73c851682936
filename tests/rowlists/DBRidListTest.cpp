/*
 * Checks row lists against a std::set that goes through the same changes. Change alters list and
 * set together, Read turns the list back into a set, and ToText gives the printed form for short
 * cases. The fixture keeps one TreeFile for the lists and installs itself as the value context, so
 * temporary lists and access filters come from its overrides. Lists are read while changes may
 * still be in memory, and again once they were flushed or opened anew. FilterTest adds a filter
 * that counts how often it is asked.
 */
#include "DBRidList.h"

#include <gtest/gtest.h>

#include <random>
#include <set>
#include <sstream>

#include "../btree/TreeFile.h"
#include "vaultine/values/DBValueContext.h"

namespace Velmar {
namespace {

using Rid = HBSerialKey<9>;
using Rows = std::set<std::uint64_t>;

Rows Read(DBAbstractRidList& list) {
  Rows rows;
  DBRidListIter iterator(list);
  // Rows come in ascending order, so the end is the right hint and an insertion takes constant
  // time.
  for (Rid row; iterator.NextRid(row);) rows.insert(rows.end(), row.GetValue());
  return rows;
}

// A long run prints as "3965..3974", two neighbours as "3, 4", and an empty list as nothing.
std::string ToText(DBAbstractRidList& list) {
  std::ostringstream text;
  text << list;
  return text.str();
}

// kShapes stands last so that it counts the shapes. kScattered has no label of its own in Change
// and runs in the default branch.
enum Shape { kDense, kSparse, kClustered, kScattered, kShapes };

// Adds and removes rows in both.
void Change(DBAbstractRidList& list, Rows& rows, Shape shape, std::mt19937& random) {
  auto const below = [&](std::uint64_t limit) {
    // The bounds of the distribution are inclusive, hence limit - 1; a limit of 0 would wrap
    // around. Where a row is drawn the caller adds 1, which keeps 0 out.
    return std::uniform_int_distribution<std::uint64_t>(0, limit - 1)(random);
  };
  auto const changeOne = [&](std::uint64_t row, bool add) {
    if (add) {
      list.Add(Rid(row));
      rows.insert(row);
    } else {
      // erase returns 1 just when the set had the row, and Remove must say the same of the list.
      EXPECT_EQ(list.Remove(Rid(row)), rows.erase(row) == 1) << row;
    }
  };
  switch (shape) {
    case kDense:
      // About three of four changes add, so the range fills up densely but keeps holes.
      for (int i = 0; i < 20000; ++i) changeOne(1 + below(20000), below(4) != 0);
      break;
    case kSparse:
      for (int i = 0; i < 1500; ++i) changeOne(1 + below(2000000), below(5) != 0);
      break;
    case kClustered:
      for (int i = 0; i < 30; ++i) {
        std::uint64_t const first = 1 + below(400000);
        // In six of the 30 rounds (i = 0, 5, ... 25) a range may have up to 20000 rows, otherwise
        // up to 1000. It may overlap an older one, and rows in both must count once.
        std::uint64_t const count = 1 + below(i % 5 ? 1000 : 20000);
        list.AddRange(Rid(first), static_cast<std::int64_t>(count));
        for (std::uint64_t row = first; row < first + count; ++row) rows.insert(row);
        changeOne(first + below(count), false);
      }
      break;
    default:
      // Rows are powers of two from 1 to 2^49, so the gaps between them grow with the row. Only 50
      // are possible, so the 40 changes will often meet the same one again.
      for (int i = 0; i < 40; ++i) changeOne(std::uint64_t{1} << below(50), below(5) != 0);
  }
}

class DBRidListTest : public ::testing::Test, protected DBValueContext {
protected:
  void SetUp() override {
    root.SetAnchorToRoot(file.Get());
    Install(this);
  }
  // Takes the context back before the fixture is destroyed, or the installed pointer would outlive
  // it.
  void TearDown() override { Install(nullptr); }
  // The user is ignored, and temporary lists get the same file that root stands in, which is why
  // Show(root) can tell what they leave behind.
  HBFile* GetTempFile(DBFileUser const&) override { return file.Get(); }

  TreeFile file;
  HBPosition root;
};

TEST_F(DBRidListTest, HoldsTheRowsOfASet) {
  std::mt19937 random(11);
  for (int shape = 0; shape < kShapes; ++shape) {
    SCOPED_TRACE(shape);
    Rows rows;
    {
      // The block ends the list's life after a round without a flush, so what round 2 changed must
      // have reached the node by the time the next list opens it.
      DBRidList list(root, Key("05"));
      for (int round = 0; round < 3; ++round) {
        Change(list, rows, static_cast<Shape>(shape), random);
        if (round == 1) list.Flush(true);
        ASSERT_EQ(list.GetCount(), static_cast<std::int64_t>(rows.size()));
        ASSERT_EQ(Read(list), rows);
      }
    }
    DBRidList again;
    // With false no node is made: this succeeds because the block above left one, whereas
    // ListsWithoutANode sees it fail for a node that isn't there.
    ASSERT_TRUE(again.Initialize(root, Key("05"), false));
    for (std::uint64_t const row : rows) ASSERT_TRUE(again.IsSet(Rid(row)));
    ASSERT_EQ(Read(again), rows);
    ASSERT_EQ(again.GetCount(), static_cast<std::int64_t>(rows.size()));

    // Ranks, forwards, backwards and from the ends.
    DBRow row;
    std::int64_t rank = 0;
    for (std::uint64_t const expected : rows) {
      // Ranks begin at 1. Only ranks 97, 194 and so on are tried, and the last one, to keep large
      // lists quick.
      if (++rank % 97 != 0 && rank != static_cast<std::int64_t>(rows.size())) continue;
      ASSERT_TRUE(again.GetRidAbsolute(rank, row));
      ASSERT_EQ(row.GetKey().GetValue(), expected);
      // Forgets the rank that GetRidAbsolute has set, so that GetRowOffset must find it from the
      // key.
      row.ResetOffset();
      ASSERT_TRUE(again.GetRowOffset(row));
      ASSERT_EQ(row.GetOffset(), rank);
    }
    std::vector<std::uint64_t> backwards;
    DBRidListIter iterator(again);
    Rid rid;
    for (bool more = iterator.GetLastRid(rid); more; more = iterator.PrevRid(rid))
      backwards.push_back(rid.GetValue());
    // Given four iterators, std::equal compares the lengths too, so a row missing at either end is
    // noticed.
    ASSERT_TRUE(std::equal(backwards.begin(), backwards.end(), rows.rbegin(), rows.rend()));
    // The next shape starts on the same node with an empty set, so no row may stay behind here.
    again.Clear();
    EXPECT_TRUE(again.IsClear());
    again.Flush(false);
    EXPECT_EQ(Show(root), "05()");
  }
}

TEST_F(DBRidListTest, CombinesAsSetsDo) {
  std::mt19937 random(5);
  struct Operation {
    char const* name;
    void (*combine)(DBAbstractRidList& result, DBAbstractRidList& a, DBAbstractRidList& b);
    // Tells whether a row belongs in the outcome, given whether a and b have it.
    bool (*keeps)(bool inA, bool inB);
  } const operations[] = {
      {"and", [](auto& result, auto& a, auto& b) { result.AndRids(a, b); },
       [](bool a, bool b) { return a && b; }},
      {"or", [](auto& result, auto& a, auto& b) { result.OrRids(a, b); },
       [](bool a, bool b) { return a || b; }},
      {"diff", [](auto& result, auto& a, auto& b) { result.DiffRids(a, b); },
       [](bool a, bool b) { return a && !b; }},
      {"and in place", [](auto&, auto& a, auto& b) { a.AndRids(b); }, [](bool a, bool b) { return a && b; }},
      {"or in place", [](auto&, auto& a, auto& b) { a.OrRids(b); }, [](bool a, bool b) { return a || b; }},
      {"prune", [](auto&, auto& a, auto& b) { a.PruneRids(b); }, [](bool a, bool b) { return a && !b; }},
      {"invert", [](auto&, auto& a, auto& b) { a.InvertRids(b); }, [](bool a, bool b) { return b && !a; }},
      {"or into the second", [](auto&, auto& a, auto& b) { a.OrRids(b, a); },
       [](bool a, bool b) { return a || b; }},
      {"diff into the second", [](auto&, auto& a, auto& b) { a.DiffRids(b, a); },
       [](bool a, bool b) { return b && !a; }},
  };
  // The quotient chooses the shape of a, the remainder that of b: 6 gives 6 / 4 = 1, sparse, and 6
  // % 4 = 2, clustered.
  for (int shapes = 0; shapes < kShapes * kShapes; ++shapes) {
    root.DeleteBelow();
    Rows rowsA, rowsB;
    DBRidList a(root, Key("01")), b(root, Key("02")), former(root, Key("03")), result(root, Key("04"));
    Change(a, rowsA, static_cast<Shape>(shapes / kShapes), random);
    Change(b, rowsB, static_cast<Shape>(shapes % kShapes), random);
    // Some share what the first has.
    for (std::uint64_t const row : rowsA) {
      // About a third of the first list's rows go into the second, as sparse or scattered lists
      // would otherwise have hardly a row in common.
      if (random() % 3 == 0) {
        b.Add(Rid(row));
        rowsB.insert(row);
      }
    }
    former.Copy(a);
    for (Operation const& operation : operations) {
      SCOPED_TRACE(testing::Message()
                   << operation.name << " of shapes " << shapes / kShapes << " and " << shapes % kShapes);
      // The outcome lies in a instead of result if the name has a space or begins with 'p' or 'i'.
      // A new operation must be named to match, or the wrong list is compared.
      bool const inPlace = std::string_view(operation.name).find(' ') != std::string_view::npos ||
                           operation.name[0] == 'p' || operation.name[0] == 'i';
      // Operations must give the right count whether or not a was counted before, so chance
      // decides.
      if (random() % 2) a.GetCount();
      Rows expected;
      Rows both = rowsA;
      both.insert(rowsB.begin(), rowsB.end());
      for (std::uint64_t const row : both) {
        if (operation.keeps(rowsA.count(row), rowsB.count(row))) expected.insert(expected.end(), row);
      }
      operation.combine(result, a, b);
      DBRidList& changed = inPlace ? a : result;
      ASSERT_EQ(changed.GetCount(), static_cast<std::int64_t>(expected.size()));
      ASSERT_EQ(Read(changed), expected);
      changed.Flush(true);
      ASSERT_EQ(changed.GetCount(), static_cast<std::int64_t>(expected.size()));
      ASSERT_EQ(Read(changed), expected) << "once stored";
      // The second list is never the destination, not even where it is passed as the first
      // operand, so it must keep its rows.
      ASSERT_EQ(Read(b), rowsB);
      // Operations in place have changed a; the next one needs the rows that rowsA still
      // describes.
      a.Copy(former);
    }
  }
}

TEST_F(DBRidListTest, ListsWithoutANode) {
  DBRidList none, list(root, Key("01")), result(root, Key("02"));
  list.AddRange(Rid(3965), 10);
  // Without a node there is nowhere to put the row: the call does nothing, and the list stays
  // empty.
  none.Add(Rid(1));
  EXPECT_FALSE(none.IsValid() || none.IsSet(Rid(1)) || none.Remove(Rid(1)));
  EXPECT_EQ(none.GetCount(), 0);
  EXPECT_TRUE(none.IsClear());
  EXPECT_FALSE(none.Initialize(root, Key("09"), false));
  EXPECT_FALSE(none.IsValid());

  list.OrRids(none);
  list.PruneRids(none);
  // Between lists with nodes, InvertRids leaves the argument's rows that the list lacks. An
  // argument without a node is not treated as an empty one: the list stays as it is.
  list.InvertRids(none);
  EXPECT_EQ(ToText(list), "3965..3974");
  result.OrRids(none, list);
  EXPECT_EQ(ToText(result), "3965..3974");
  result.DiffRids(list, none);
  EXPECT_EQ(ToText(result), "3965..3974");
  result.DiffRids(list, list);
  EXPECT_EQ(ToText(result), "");
  // Unlike the calls above, AndRids takes a list without a node for an empty one, and nothing
  // remains.
  list.AndRids(none);
  EXPECT_TRUE(list.IsClear());
  list.Disassociate();
  EXPECT_FALSE(list.IsValid());
}

// Once it was lost, with the disk that has it, only what lay there is.
TEST_F(DBRidListTest, TemporaryListsOutliveTheirFile) {
  DBTempRidList before;
  before.AddRange(Rid(3), 2);
  HBTempPosition lost;
  HBEngine::sEngine->GetGlobalTempFile()->ForceClose(kErrorReadWrite);
  // The rows 3 and 4 were added before the file was closed and not flushed by the test; they must
  // still be there beside the new one.
  before.Add(Rid(7));
  EXPECT_EQ(ToText(before), "3, 4, 7");
  EXPECT_FALSE(lost.IsValid(true));
  HBTempPosition next;
  DBRidList(next, Key("01")).Copy(before);
  EXPECT_EQ(DBRidList(next, Key("01")).GetCount(), 3);
  // Writing comes after the loss as well, and must not cost the list its rows.
  before.Flush(true);
  EXPECT_EQ(ToText(before), "3, 4, 7");
}

TEST_F(DBRidListTest, KeepsRowsThatAreNoneOut) {
  DBRidList list(root, Key("01"));
  // KEnd marks a place behind the rows and is no row itself, so adding it, alone or as the start
  // of a range, changes nothing. Neither does a range of length 0.
  list.Add(KEnd);
  list.AddRange(KEnd, 5);
  list.AddRange(Rid(7), 0);
  EXPECT_FALSE(list.Remove(KEnd) || list.IsSet(KEnd) || list.HasOneRid());
  EXPECT_TRUE(list.IsClear());
  list.Add(Rid(72624976668147839));  // the last there is
  EXPECT_TRUE(list.HasOneRid());
  list.AddRange(Rid(1), 1);
  EXPECT_FALSE(list.HasOneRid());
  EXPECT_EQ(ToText(list), "1, 72624976668147839");
}

TEST_F(DBRidListTest, GoesToRanksFromWhereARowStands) {
  DBRidList list(root, Key("01"));
  for (std::uint64_t const row : {3, 5, 8, 5000, 9000, 90000}) list.Add(Rid(row));
  // The list has rows 3, 5, 8, 5000, 9000 and 90000 with ranks 1 to 6. A case starts at a row with
  // the rank it claims, perhaps outdated, and goes delta steps. The new rank comes from the
  // claimed one: 8 with rank 4 goes one back to 5 with rank 3, although 5 is really second.
  struct {
    std::uint64_t from;
    // A rank of 0 means that it isn't known; the step then goes by the key, and the rank stays 0.
    std::int64_t rank, delta;
    bool found;
    // Where the step leads out of the list, this is kEndRow behind the last row or 0 before the
    // first.
    std::uint64_t to;
    std::int64_t newRank;
  } const cases[] = {
      {5, 2, 1, true, 8, 3},
      {5, 2, -1, true, 3, 1},
      {5, 2, 3, true, 9000, 5},
      {5, 2, 5, false, DBBitmap::kEndRow, 0},
      {5, 2, -2, false, 0, 0},
      {5, 0, 1, true, 8, 0},
      {5, 0, -1, true, 3, 0},
      {5, 0, 0, true, 3, 0},
      {90000, 0, 1, false, DBBitmap::kEndRow, 0},
      {3, 0, -1, false, 0, 0},
      {6, 3, 1, true, 8, 3},  // 6 was removed: the next row has its rank now
      // One was removed before it: a step is a step all the same.
      {8, 4, -1, true, 5, 3},
      {90000, 7, -1, true, 9000, 6},
      {90000, 7, -6, false, 0, 0},
      {8, 4, 1, true, 5000, 5},
      {8, 2, -2, true, 3, 0},  // one was added
      // It was removed itself, and two before it.
      {6, 5, 1, true, 8, 5},
      {6, 5, -1, true, 5, 4},
      {70000, 8, -1, true, 9000, 7},
  };
  for (auto const& c : cases) {
    SCOPED_TRACE(testing::Message() << c.from << " rank " << c.rank << " by " << c.delta);
    DBRow row{Rid(c.from)};
    row.SetOffset(c.rank);
    EXPECT_EQ(list.GetRidRelative(c.delta, row), c.found);
    EXPECT_EQ(DBBitmap::RowNumber(row.GetKey()), c.to);
    EXPECT_EQ(row.GetOffset(), c.newRank);
  }
  DBRow behind{Rid(8)};
  // Row 8 is really third. Two steps on from the claimed 4 would end at 9000, but the absolute
  // rank 6 must give 90000.
  behind.SetOffset(4);
  EXPECT_TRUE(list.GetRidAbsolute(list.GetCount(), behind));
  EXPECT_EQ(behind.GetKey(), Rid(90000));
  DBRow row{Rid(4)};
  row.SetOffset(7);
  // Row 4 isn't in the list, so its claimed rank is wiped instead of being kept.
  EXPECT_FALSE(list.GetRowOffset(row));
  EXPECT_EQ(row.GetOffset(), 0);
  EXPECT_FALSE(list.GetRidAbsolute(7, row));
  EXPECT_EQ(row.GetKey(), KEnd);
  EXPECT_FALSE(list.GetRidAbsolute(0, row));
  EXPECT_EQ(row.GetKey(), KBegin);
}

TEST_F(DBRidListTest, IteratorsFollowChanges) {
  std::mt19937 random(9);
  DBRidList list(root, Key("01"));
  Rows rows;
  Change(list, rows, kClustered, random);
  Change(list, rows, kSparse, random);
  DBRidListIter forwards(list), backwards(list);
  backwards.GetEnd();
  // The rows where the two iterators stand, as the set sees them; 0 and kEndRow lie outside the
  // rows at either end.
  std::uint64_t low = 0, high = DBBitmap::kEndRow;
  for (int step = 0; step < 50000; ++step) {
    if (random() % 4 == 0) {
      // Near one of them, where a change matters.
      std::uint64_t const near = random() % 2 ? low : std::min<std::uint64_t>(high, 2000000);
      // Yields rows from near - 10 to near + 9. The subtraction is signed, so near 0 it may go
      // below zero, and max makes that 1.
      std::uint64_t const row =
          std::max<std::int64_t>(1, static_cast<std::int64_t>(near + random() % 20) - 10);
      if (random() % 2) {
        list.Add(Rid(row));
        rows.insert(row);
      } else {
        list.Remove(Rid(row));
        rows.erase(row);
      }
    }
    Rid row;
    // The row expected next is the first above low, even if low itself was removed since or a row
    // was put in just behind it.
    auto const next = rows.upper_bound(low);
    ASSERT_EQ(forwards.NextRid(row), next != rows.end());
    if (next == rows.end()) {
      ASSERT_TRUE(forwards.AtEOF());
      forwards.GetBegin();
      low = 0;
    } else {
      ASSERT_EQ(row.GetValue(), *next);
      low = *next;
    }
    auto const previous = rows.lower_bound(high);
    ASSERT_EQ(backwards.PrevRid(row), previous != rows.begin());
    if (previous == rows.begin()) {
      backwards.GetEnd();
      high = DBBitmap::kEndRow;
    } else {
      high = *std::prev(previous);
      ASSERT_EQ(row.GetValue(), high);
    }
    if (step % 1000 == 0) {
      // GetRid moves the iterator to a row whether the list has it or not, and the next step must
      // go on from there.
      low = random() % 2000000;
      EXPECT_EQ(forwards.GetRid(Rid(low)), rows.count(low) == 1);
    }
  }
  list.Initialize(root, Key("02"), true);
  Rid row;
  // The list has moved to another, empty node, and an iterator made before must follow it there.
  EXPECT_FALSE(forwards.NextRid(row));
  list.AddRange(Rid(2), 3);
  EXPECT_TRUE(forwards.GetFirstRid(row) && row.GetValue() == 2 && forwards.NextRid(row) &&
              forwards.PrevRid(row) && row.GetValue() == 2);
}

TEST_F(DBRidListTest, ReadsAndCopiesNodes) {
  DBRidList list(root, Key("01"));
  for (std::uint64_t const row : {5, 6, 70000}) list.Add(Rid(row));
  list.Flush(false);
  EXPECT_TRUE(DBAbstractRidList::IsSet(root, Key("01"), Rid(6)));
  EXPECT_FALSE(DBAbstractRidList::IsSet(root, Key("01"), Rid(7)));
  EXPECT_FALSE(DBAbstractRidList::IsSet(root, Key("09"), Rid(6)));
  // Not flushed before the copy is made, yet the copy must have it.
  list.Add(Rid(8));
  HBPosition copy(root, Key("02"));
  list.CopyNodeTo(copy);
  DBRidList other(root, Key("02"));
  EXPECT_EQ(ToText(other), "5, 6, 8, 70000");
  list.Clear();
  list.CopyNodeFrom(copy);
  EXPECT_EQ(ToText(list), "5, 6, 8, 70000");
  EXPECT_EQ(list.GetCount(), 4);
}

TEST_F(DBRidListTest, ADamagedListIsNoList) {
  // The damage is met once by walking and counting and once by asking for a row. Either closes the
  // file, so each round needs a new one.
  for (bool const walks : {false, true}) {
    TreeFile damaged;
    HBPosition node(damaged.Get(), Key("05"));
    node.Put(Rid(1), nullptr, 0);
    node.Put(Rid(64), "\0\0\1", 3);
    DBRidList list(damaged.Get(), Key("05"));
    EXPECT_FALSE(walks ? DBRidListIter(list).IsAssociated() && list.GetCount() != 0 : list.IsSet(Rid(1)));
    EXPECT_FALSE(list.IsValid());
    EXPECT_FALSE(damaged->IsOpen());
  }
}

TEST_F(DBRidListTest, TemporaryListsLeaveNothing) {
  int const place = 0;
  auto const& fileUser = reinterpret_cast<DBFileUser const&>(place);
  {
    DBTempRidList list(fileUser), other(fileUser);
    list.AddRange(Rid(1), 10000);
    other.Add(Rid(10000));
    other.AndRids(list);
    other.Flush(false);
    EXPECT_EQ(ToText(other), "10000");
    // The flush has put something below FF00; once both lists are gone, that node must be empty
    // again.
    EXPECT_NE(Show(root), "FF00()");
  }
  EXPECT_EQ(Show(root), "FF00()");
}

// --- Filters -----------------------------------------------------------------------------------------------

class FilterTest : public DBRidListTest {
protected:
  struct OddRows : DBRowFilter {
    explicit OddRows(FilterTest& test) : test(test) {}
    void Narrow(DBAbstractRidList& rows) override {
      // Takes out multiples of 4 only, 250 of the first 1000 rows. Narrow may leave rows that
      // Admits then refuses, such as 2.
      for (std::uint64_t row = 4; row <= 1000; row += 4) rows.Remove(Rid(row));
    }
    bool Admits(Rid const& row) override { return ++test.asked, row.GetValue() % 2 == 1; }
    // asked counts up from 0, so a stopsAt of -1 never interrupts.
    bool IsInterrupted() override { return test.asked == test.stopsAt; }
    FilterTest& test;
  };
  std::unique_ptr<DBRowFilter> MakeAccessFilter(DBFileUser const&, HBSerialKey<5> const&) override {
    // No filter at all means that the user sees each row.
    return seesAll ? nullptr : std::make_unique<OddRows>(*this);
  }

  bool seesAll = false;
  int asked = 0, stopsAt = -1;
};

TEST_F(FilterTest, LeavesWhatAUserMaySee) {
  int const place = 0;
  auto const& fileUser = reinterpret_cast<DBFileUser const&>(place);
  struct {
    bool seesAll;
    int stopsAt;
    // An interrupted filtering leaves an empty list, not the rows admitted until then.
    char const* left;
  } const cases[] = {{true, -1, "2..7"}, {false, -1, "3, 5, 7"}, {false, 3, ""}};
  for (auto const& c : cases) {
    DBRidList list(root, Key("01"));
    list.AddRange(Rid(2), 6);
    asked = 0;
    seesAll = c.seesAll;
    stopsAt = c.stopsAt;
    list.FilterByAccess(fileUser, HBSerialKey<5>(129));
    EXPECT_EQ(ToText(list), c.left);
    list.Clear();
  }
}

TEST_F(FilterTest, AsksOfManyRowsOnlyAboutThosePossible) {
  int const place = 0;
  DBRidList list(root, Key("01"));
  list.AddRange(Rid(1), 1000);
  list.FilterByAccess(reinterpret_cast<DBFileUser const&>(place), HBSerialKey<5>(129));
  EXPECT_EQ(list.GetCount(), 500);
  // Narrow takes 250 of the 1000 rows out unasked. Of the 750 that are asked about, the 250 even
  // ones are refused, which leaves 500.
  EXPECT_EQ(asked, 750);
}

}  // namespace
}  // namespace Velmar
