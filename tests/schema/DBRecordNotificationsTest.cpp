/*
 * Checks how sessions learn which records of a table others have created, changed or deleted.
 * Commits are added to a DBTableChanges under the number of a session, and a Reader collects what
 * other sessions have added since it was made or last read. The later tests check that this stays
 * small when somebody does not read for long or when many come and go.
 */
#include "vaultine/schema/DBRecordNotifications.h"

#include <gtest/gtest.h>
#include <malloc.h>

#include <optional>

namespace Velmar {
namespace {

constexpr std::uint32_t kCreated = 0x101, kChanged = 0x201, kDeleted = 0x401;

// Adds one range, with last included, as a commit of its own.
void Commit(DBTableChanges& changes, std::uint32_t session, std::uint64_t first, std::uint64_t last,
            std::uint32_t code) {
  DBNotifyLists lists;
  lists.Add(first, last, code);
  changes.Add(session, lists);
}

std::string RowsAsText(DBRowRanges const& rows) {
  std::string text;
  rows.ForEachRange([&](std::uint64_t first, std::uint64_t last) {
    text += (text.empty() ? "" : ",") + std::to_string(first);
    if (last != first) text += "-" + std::to_string(last);
  });
  return text;
}

// "created / changed / deleted", with * for all
std::string Read(DBTableChanges::Reader& reader) {
  DBNotifyLists news;
  reader.Read(news);
  // Reading uses the news up, so a second call gives empty lists until somebody else commits.
  EXPECT_FALSE(reader.HasNews());
  return (news.truncated ? "*" : "") + RowsAsText(news.created) + " / " +
         (news.allChanged ? "*" : RowsAsText(news.changed)) + " / " + RowsAsText(news.deleted);
}

TEST(DBRecordNotificationsTest, EachFollowerHearsOnceOfWhatOthersDo) {
  DBTableChanges changes;
  DBTableChanges::Reader anna(changes, 1), ben(changes, 2);
  std::optional<DBTableChanges::Reader> cleo;
  EXPECT_FALSE(anna.HasNews());
  Commit(changes, 1, 1, 10, kCreated);
  EXPECT_EQ(Read(ben), "1-10 /  / ");
  Commit(changes, 2, 11, 11, kCreated);
  Commit(changes, 2, 4, 4, kChanged);
  // Cleo starts here and must not hear of 11 and 4, which were committed before.
  cleo.emplace(changes, 3);
  Commit(changes, 1, 5, 6, kChanged);
  Commit(changes, 2, 2, 2, kDeleted);
  EXPECT_EQ(Read(*cleo), " / 5-6 / 2");
  EXPECT_EQ(Read(*cleo), " /  / ");
  EXPECT_EQ(Read(ben), " / 5-6 / ");
  Commit(changes, 3, 7, 7, kChanged);
  cleo.reset();
  // Anna hears of everything since the start except her own 1-10 and 5-6. What Cleo did is told
  // although she has left.
  EXPECT_EQ(Read(anna), "11 / 4,7 / 2");
  EXPECT_EQ(Read(ben), " / 7 / ");

  DBNotifyLists truncated;
  // Without a range the code stands for the whole table.
  truncated.Add(kDeleted);
  Commit(changes, 1, 12, 12, kCreated);
  changes.Add(1, truncated);
  Commit(changes, 1, 13, 13, kCreated);
  // Session 1 created 12 and then emptied the table itself, so 12 is gone and 13 remains.
  EXPECT_EQ(Read(ben), "*13 /  / ");
}

// Whoever reads asks the table which of them are there.
TEST(DBRecordNotificationsTest, RecordsThatComeAfterATableWasEmptiedAreTold) {
  DBTableChanges changes;
  DBTableChanges::Reader anna(changes, 1), ben(changes, 2), cleo(changes, 3);
  DBNotifyLists truncated;
  truncated.Add(kDeleted);
  Commit(changes, 1, 1, 1, kCreated);
  changes.Add(2, truncated);
  Commit(changes, 1, 3, 3, kCreated);
  // 1 is told although it came before the emptying, because another session did that.
  EXPECT_EQ(Read(cleo), "*1,3 /  / ");
  EXPECT_EQ(Read(anna), "* /  / ");
}

TEST(DBRecordNotificationsTest, WhoNeverAsksHearsInTheEndOfEverything) {
  constexpr std::uint64_t kRows = 5 * DBRowRanges::kMostRanges;
  DBTableChanges changes;
  DBTableChanges::Reader idle(changes, 1), busy(changes, 2);
  for (std::uint64_t row = 1; row <= kRows; ++row) {
    // Even numbers do not touch, so no two can be joined without a gap. Changed are 2, 6, 10 and
    // so on, deleted 4, 8, 12.
    Commit(changes, 3, 2 * row, 2 * row, row % 2 ? kChanged : kDeleted);
    if (row % 1000 == 0) Read(busy);
  }
  DBNotifyLists news;
  idle.Read(news);
  // Too many single changes become one mark for all.
  EXPECT_TRUE(news.allChanged);
  std::size_t ranges = 0;
  // The next deleted record that must be covered. Ranges may be joined across gaps and cover more,
  // so a range may begin before it but not after it.
  std::uint64_t next = 4;
  news.deleted.ForEachRange([&](std::uint64_t first, std::uint64_t last) {
    ++ranges;
    EXPECT_LE(first, next);  // none is left out
    while (next <= last) next += 4;
  });
  EXPECT_GT(next, 2 * kRows);
  EXPECT_LE(ranges, DBRowRanges::kMostRanges);
}

TEST(DBRecordNotificationsTest, ManyWhoComeAndGoLeaveNoMoreThanOne) {
  DBTableChanges changes;
  DBTableChanges::Reader idle(changes, 1);
  std::size_t const before = mallinfo2().uordblks;
  for (std::uint32_t session = 2; session < 5000; ++session) {
    std::optional<DBTableChanges::Reader> const guest(std::in_place, changes, session);
    // The guest is still there when it commits and leaves at the end of the round.
    Commit(changes, session, 7, 7, kChanged);
    Commit(changes, session, session + 100, session + 100, kCreated);
  }
  // With 4998 guests this allows about 20 bytes for each, too little to keep an entry per session.
  EXPECT_LT(mallinfo2().uordblks, before + 100'000);
  // The records created, 102 to 5099, have grown into one range.
  EXPECT_EQ(Read(idle), "102-5099 / 7 / ");

  // Of two who were there at the same time neither has ended what the other one did.
  {
    DBTableChanges::Reader const anna(changes, 2), ben(changes, 3);
    Commit(changes, 2, 1, 1, kCreated);
    DBNotifyLists truncated;
    truncated.Add(kDeleted);
    changes.Add(3, truncated);
    Commit(changes, 2, 2, 2, kCreated);
  }
  // Both have left before this is read, and 1 must still be told next to the emptying.
  EXPECT_EQ(Read(idle), "*1-2 /  / ");
}

}  // namespace
}  // namespace Velmar
