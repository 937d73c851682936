/*
 * Times the storage engine with puts, gets, walks, copies and deletes in two trees of nodes, and
 * prints the milliseconds. Three passes repeat the same 26 measurements below ever longer key
 * paths. The tests of a pass must run in their order, since many of them work on what an earlier
 * one has left in the trees. Each measurement adds its time to the row of its pass, and the rows
 * come out as one table at the end.
 */
#include "HBAMBenchmark.h"

#include <string>
#include <vector>

#include "DBData.h"
#include "DBFileUser.h"
#include "HBPosition.h"
#include "support/Clock.h"
#include "support/Debug.h"
#include "vaultine/storage/HBEngine.h"

namespace Velmar {

namespace {

constexpr int kPasses = 3;
// Twenty characters: no put may ask for a greater length, as its bytes are read from here.
constexpr char kDigits[] = "01234567890123456789";

// An object is good for one Run, because neither the paths nor the rows of times are set back.
class StorageBenchmark {
public:
  // The divisions drop the rest: 2500 operations give 250 and 25. Below 100 operations the last is
  // 0, and the tests that repeat by it do nothing.
  StorageBenchmark(DBFileUser& fileUser, std::uint32_t operations)
      : mFileUser(fileUser),
        mRoot(fileUser.GetMainFile() ? HBPosition(fileUser.GetMainFile(), KNull)
                                     : HBPosition(HBEngine::sEngine->GetGlobalUnusedPosition())),
        mAll(operations),
        mTenth(operations / 10),
        mHundredth(operations / 100) {}

  void Run() {
    for (int pass = 0; pass < kPasses; ++pass) {
      DebugPrint(2) << "##### Key Depth: " << 2 * pass + 1 << "  (all results in milliseconds)";
      // The paths are kept from the pass before, so each pass makes them longer by two names.
      for (int i = 0; i < 2; ++i) mKeys[i].Append(kNames[i], kNames[i]);
      Anchor(0);
      Anchor(1);
      // Every pass draws the same numbers again, so its times differ by the depth of the keys and
      // not by the choice of them.
      mRandom = 1;
      // The row must be there before the first test, because Measure adds to the last one.
      mTimes.emplace_back();
      TestSmallValues();
      TestWalksAndCopies();
      TestLargeValues();
      TestTexts();
      // The next pass has other paths and would not reach these nodes any more, so they go now.
      for (HBKey<30> const& key : mKeys) mRoot.Delete(key);
    }
    PrintTable();
  }

private:
  static constexpr HBKey<2> kNames[2] = {HBKey<2>(0xF1), HBKey<2>(0xF2)};

  void Anchor(int i) { mAt[i].PutAnchor(mRoot, mKeys[i]); }

  // Always the same numbers, so that two runs compare.
  std::uint32_t Draw(std::uint32_t range) noexcept {
    // From 1 the sum is 1022, which leaves 2 when divided by 3. So 23 is added, and Draw(1000)
    // gives 45.
    mRandom += 1021;
    if (mRandom % 3 == 1) {
      mRandom /= 2;
    } else if (mRandom % 3 == 2) {
      mRandom += 23;
    }
    // A range of 0, which few operations lead to, counts as 1 and gives 0 instead of a division by
    // zero. The result is always below the range.
    std::int32_t const drawn = mRandom % static_cast<std::int32_t>(std::max(range, 1u));
    return static_cast<std::uint32_t>(drawn < 0 ? -drawn : drawn);
  }
  // The range decides on the width and not the number drawn, so all keys of one test have the same
  // form: 2 bytes up to a range of 65535, and 4 from there on.
  HBKey<5> DrawKey(std::uint32_t range) noexcept {
    std::uint32_t const number = Draw(range);
    return range < 0x10000 ? HBKey<5>(HBInt16Key(static_cast<std::uint16_t>(number)))
                           : HBKey<5>(HBInt32Key(number));
  }

  template <class Work>
  void Measure(std::string const& what, Work&& work) {
    Tick const start = Tick::CurrentTick();
    work();
    std::uint32_t const time = start.DiffCurrentmSecs();
    // The letter comes from the number of times already in the row, and so names the column of the
    // table. The 26 measurements use up a to z; one more would need another naming here and in the
    // header.
    DebugPrint(2) << std::string(1, static_cast<char>('a' + mTimes.back().size())) + ") " + what + " = "
                  << time;
    mTimes.back().push_back(time);
  }
  template <class Work>
  static void Times(std::uint32_t count, Work&& work) {
    for (std::uint32_t i = 0; i < count; ++i) work();
  }
  static std::string Text(std::uint32_t number) { return std::to_string(number); }

  void PutInOrder(char const* what, std::uint32_t length) {
    // Each call starts again from the same key. A second call without a new anchor between them
    // therefore puts its values on the keys of the first.
    HBSerialKey<9> key(KBegin);
    Measure("Put -- " + Text(mAll) + " sequential puts (" + what + ")", [&] {
      Times(mAll, [&] {
        key.IncrementSerialKey(1);
        mAt[0].Put(key, kDigits, length);
      });
    });
  }

  void TestSmallValues() {
    HBKey<255> key;
    PutInOrder("null data", 0);
    mAt[0].GetBegin();
    Measure("GetNext -- traverse " + Text(mAll) + " empty terminal nodes", [&] {
      while (mAt[0].GetNext(key) != HBPosition::kNoNode) {
      }
    });
    mAt[0].GetEnd();
    Measure("GetPrev -- traverse " + Text(mAll) + " empty terminal nodes", [&] {
      while (mAt[0].GetPrev(key) != HBPosition::kNoNode) {
      }
    });
    mAt[0].GetBegin();
    Measure("GetNext/Put -- copy " + Text(mAll) + " empty terminal nodes", [&] {
      while (mAt[0].GetNext(key) != HBPosition::kNoNode) mAt[1].Put(key, nullptr, 0);
    });
    Anchor(0);
    std::string const wide = " wide random ";
    Measure("Put -- " + Text(mAll) + wide + "integer (0-" + Text(mTenth) + ") keys (null data)",
            [&] { Times(mAll, [&] { mAt[0].Put(DrawKey(mTenth), nullptr, 0); }); });
    Measure("PutDelete -- " + Text(mAll) + wide + "deletes (0-" + Text(mTenth) + ", null data)",
            [&] { Times(mAll, [&] { mAt[0].Delete(DrawKey(mTenth)); }); });
    Anchor(0);
    std::string const narrow = " narrow random ";
    Measure("Put -- " + Text(mAll) + narrow + "(0-1000) integer keys (null data)",
            [&] { Times(mAll, [&] { mAt[0].Put(DrawKey(1000), nullptr, 0); }); });
    Measure("Get -- " + Text(mAll) + narrow + "gets (0-1000, null data)",
            [&] { Times(mAll, [&] { mAt[0].Get(DrawKey(1000)); }); });
    Measure("Delete -- " + Text(mAll) + narrow + "deletes (0-1000, null data)",
            [&] { Times(mAll, [&] { mAt[0].Delete(DrawKey(1000)); }); });
    Anchor(0);
    PutInOrder("1 byte", 1);
    Anchor(0);
    PutInOrder("10 bytes", 10);
    Measure("Put -- " + Text(mAll) + narrow + "keys (0-1000) on top of existing keys",
            [&] { Times(mAll, [&] { mAt[0].Put(DrawKey(1000), nullptr, 0); }); });
    PutInOrder("20 bytes intermingle with existing", 20);
    PutInOrder("10 bytes overwriting existing", 10);
  }

  void TestWalksAndCopies() {
    HBKey<255> key;
    mAt[0].GetBegin();
    Measure("GetNext -- traverse " + Text(mAll) + " terminal nodes", [&] {
      while (mAt[0].GetNext(key) != HBPosition::kNoNode) {
      }
    });
    mAt[0].GetBegin();
    // Leaves no more than the first 100 nodes, which makes this tree the small one that is copied
    // next.
    for (int i = 0; i < 100; ++i) mAt[0].GetNext(key);
    while (mAt[0].GetNext(key) != HBPosition::kNoNode) mAt[0].Delete(key);
    Anchor(1);
    HBSerialKey<9> number(KBegin);
    Measure("CopyNode -- copy " + Text(mHundredth) + " small nodes (100 elements each, one level)", [&] {
      Times(mHundredth, [&] {
        number.IncrementSerialKey(1);
        mAt[1].CopyFrom(mRoot, mKeys[0], number, 0, nullptr);
      });
    });
    // Takes the whole second tree, which the copies above have just filled: with 10000 operations,
    // 100 nodes of 100 elements. It has to come before the deletes below, which empty that tree.
    Measure("CopyNode -- copy large node (" + Text(mAll) + " elements, two levels)",
            [&] { mAt[0].CopyFrom(mRoot, mKeys[1], DrawKey(mHundredth), 0, nullptr); });
    std::uint32_t deleted = 0;
    mAt[1].GetBegin();
    Measure("Delete -- delete small nodes sequentially (100 elements each)", [&] {
      for (; mAt[1].GetNext(key) != HBPosition::kNoNode; ++deleted) mAt[1].Delete(key);
    });
  }

  void PutLarge(char const* what, std::uint32_t range, char16_t letter) {
    Measure("BigPut -- " + Text(mHundredth) + what, [&] {
      Times(mHundredth, [&] {
        // Drawn in a statement of its own: the order in which arguments are evaluated is not
        // fixed, and key and length could otherwise swap their numbers with another compiler.
        HBKey<5> const key = DrawKey(range);
        mAt[0].Put(key, unistring(500 + Draw(10000), letter));
      });
    });
  }

  void TestLargeValues() {
    constexpr std::uint32_t kNarrow = 200;
    Anchor(0);
    PutLarge(" wide random puts (500-10499 characters)", mHundredth, u'\u30F5');
    PutLarge(" narrow random (0-200) puts (500-10499 characters) over existing", kNarrow, u'\u5143');
    unistring text;
    Measure("BigGet -- " + Text(mHundredth) + " narrow random (0-200) gets",
            [&] { Times(mHundredth, [&] { mAt[0].Get(DrawKey(kNarrow), text); }); });
    HBPosition found;
    Measure("GetAnchor -- " + Text(mTenth) + " narrow random (0-200)",
            [&] { Times(mTenth, [&] { found.GetAnchor(mAt[0], DrawKey(kNarrow)); }); });
    Measure("GetAnchor -- " + Text(mTenth) + " wide random (0-" + Text(mTenth) + ")",
            [&] { Times(mTenth, [&] { found.GetAnchor(mAt[0], DrawKey(mTenth)); }); });
    // Draws from the same range as the measurement before, but goes the whole path from the root
    // each time. Their difference shows what an anchor near the values saves.
    Measure("GetAnchor from root -- " + Text(mTenth) + " wide random (0-" + Text(mTenth) + ")", [&] {
      Times(mTenth, [&] {
        HBKey<30> path(mKeys[0]);
        path.Append(DrawKey(mTenth));
        found.GetAnchor(mRoot, path);
      });
    });
  }

  void TestTexts() {
    mAt[1].SetAnchor(mRoot, mKeys[1]);
    HBSerialKey<9> key(KBegin);
    DBData value;
    static_cast<void>(value.SetAsText(u"This is a text test.", mFileUser.GetLocale()));
    Measure("Text data save -- " + Text(mAll) + " occurrences of 20 characters", [&] {
      Times(mAll, [&] {
        key.IncrementSerialKey(1);
        static_cast<void>(value.Save(mFileUser, mAt[1], key, kDataText, HBSerialKey<5>(KUnknown), nullptr));
      });
    });
    // Back to the start, so that the loads meet the keys of the saves in the same order.
    key = KBegin;
    Measure("Text data load -- " + Text(mAll) + " occurrences of 20 characters", [&] {
      Times(mAll, [&] {
        key.IncrementSerialKey(1);
        static_cast<void>(
            value.Load(mFileUser, mAt[1], key, kDataText, DBData::kAllParts, HBSerialKey<5>(KUnknown)));
        static_cast<void>(value.FullyLoadFromStream());
      });
    });
  }

  void PrintTable() const {
    // Ten blanks are as wide as "Depth 1" with its three blanks, which keeps the letters above
    // their times.
    std::string header(10, ' ');
    for (char letter = 'a'; letter <= 'z'; ++letter) header += std::string("\t") + letter;
    DebugPrint(2) << "##### Table Output";
    DebugPrint(2) << header;
    for (std::size_t pass = 0; pass < mTimes.size(); ++pass) {
      std::string line = "Depth " + std::to_string(2 * pass + 1) + "   ";
      for (std::uint32_t const time : mTimes[pass]) line += "\t" + std::to_string(time);
      DebugPrint(2) << line;
    }
  }

  DBFileUser& mFileUser;
  HBPosition mRoot;
  HBPosition mAt[2];
  HBKey<30> mKeys[2] = {KNull, KNull};
  std::uint32_t const mAll;
  std::uint32_t const mTenth;
  std::uint32_t const mHundredth;
  std::int32_t mRandom = 1;
  std::vector<std::vector<std::uint32_t>> mTimes;
};

}  // namespace

void Benchmark_HBAM(DBFileUser& fileUser, std::uint32_t operations) {
  StorageBenchmark(fileUser, operations).Run();
}

}  // namespace Velmar
