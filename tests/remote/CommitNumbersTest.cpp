/*
 * Checks how long a file remembers the numbers of commits that were added to it, and which copies
 * take them along. Numbers are added through CommitNumbers objects, one for each login, and looked
 * up in the main file.
 */
#include "vaultine/remote/CommitNumbers.h"

#include "../records/Shop.h"
#include "DBDamagedFile.h"

namespace Velmar {
namespace {

using CommitNumbersTest = Shop;

TEST_F(CommitNumbersTest, OfEachLoginTheLastOnesStay) {
  constexpr std::uint64_t kBusy = 1'000'000;
  HBFile& main = *file->GetMainFile();
  CommitNumbers away;
  CommitNumbers busy;
  away.Add(main, 1);
  for (std::uint64_t i = 0; i < 10'000; ++i) busy.Add(main, kBusy + i);
  EXPECT_TRUE(CommitNumbers::Have(main, 1));
  // The last one added so far is kBusy + 9'999, so this one lies 49 before it.
  EXPECT_TRUE(CommitNumbers::Have(main, kBusy + 9'950));
  EXPECT_FALSE(CommitNumbers::Have(main, 2));
  // Whoever comes and goes takes the place of who has been away for longest.
  for (std::uint64_t login = 10; login < 10'000; ++login) {
    CommitNumbers().Add(main, login);
    // This happens nine times, from 1'000 to 9'000, so busy is never away for long. Its last
    // number is kBusy + 19'000, which the end of the test looks for.
    if (login % 1'000 == 0) busy.Add(main, kBusy + 10'000 + login);
  }
  EXPECT_FALSE(CommitNumbers::Have(main, 1));
  EXPECT_TRUE(CommitNumbers::Have(main, 7'000));
  for (std::uint64_t login = 10'000; login < 11'000; ++login) CommitNumbers().Add(main, login);
  EXPECT_TRUE(CommitNumbers::Have(main, kBusy + 19'000));
}

TEST_F(CommitNumbersTest, ACopyKnowsWhatItHas) {
  CommitNumbers().Add(*file->GetMainFile(), 42);
  UniversalPath const copy = engine.GetPath("Copy.jkd12");
  UniversalPath const compressed = engine.GetPath("Compressed.jkd12");
  UniversalPath const clone = engine.GetPath("Clone.jkd12");
  UniversalPath const recovered = engine.GetPath("Recovered.jkd12");
  ASSERT_EQ(file->Copy(copy), 0);
  ASSERT_EQ(file->CopyCompressed(compressed, false), 0);
  ASSERT_EQ(file->CopyCompressed(clone, true), 0);
  HRecoverStats stats;
  ASSERT_EQ(DBDamagedFile(copy).Recover(recovered, stats, nullptr), 0);
  for (UniversalPath const& path : {copy, compressed, clone, recovered}) {
    SCOPED_TRACE(path.StdioPath());
    EXPECT_EQ(DBDamagedFile(path).Verify(nullptr, nullptr, nullptr), 0);
    std::shared_ptr<DBFileUser> there;
    ASSERT_EQ(session.OpenFileUser(there, path), 0);
    // 42 was added before any copy was made. Only the clone must not know it.
    EXPECT_EQ(CommitNumbers::Have(*there->GetMainFile(), 42), !(path == clone));
    ASSERT_EQ(session.CloseFileUser(there), 0);
  }
}

}  // namespace
}  // namespace Velmar
