/*
 * Gives pages chosen nodes and links, runs VerifySlots, VerifyLinks and VerifyIndexPages on them,
 * and checks both the verdict and the message. The fixture starts an engine with a new file, keeps
 * pages pinned for the length of a test and gathers debug output in mPrinted. Fill writes nodes
 * into a pinned page, while the tests set the links themselves. VerifySlots hands its message back
 * in a string; the other two print theirs, so those tests search mPrinted.
 */
#include "vaultine/btree/HPageVerify.h"

#include <gtest/gtest.h>
#include <unistd.h>

#include <algorithm>
#include <filesystem>

#include "../storage/Hex.h"
#include "HBFile.h"
#include "support/Debug.h"
#include "vaultine/storage/HBEngine.h"
#include "vaultine/storage/HCacheMgr.h"

namespace Velmar {
namespace {

// A new file (its root names page 2, which holds an empty list), and pages of any content beside its own.
class HPageVerify : public ::testing::Test {
protected:
  void SetUp() override {
    // The process id keeps apart the folders of test processes that run at the same time.
    mFolder = std::filesystem::temp_directory_path() / ("HPageVerify" + std::to_string(getpid()));
    std::filesystem::create_directory(mFolder);
    HBEngine::Startup(true, 0, nullptr, false, false);
    mFile = std::make_unique<HBFile>(UniversalPath(unistring::FromUTF8((mFolder / "pages.jkd12").string())));
    ASSERT_EQ(mFile->CreateOpen(), 0);
    gDebugger.SetBit(14, true);
    gDebugger.SetOutput([this](std::string_view line) { mPrinted += std::string(line) + "\n"; });
  }
  // The output is taken back first, as its lambda holds `this`. Pages are unpinned while the file
  // is still open, and the file goes before the engine it belongs to.
  void TearDown() override {
    gDebugger.SetOutput(nullptr);
    gDebugger.SetBit(14, false);
    for (HFrame* const frame : mPinned) Cache().UnpinPage(0, frame);
    mFile->ForceClose(1);  // nobody reads these pages again
    mFile.reset();
    HBEngine::Shutdown();
    std::filesystem::remove_all(mFolder);
  }

  static HCacheMgr& Cache() { return *HBEngine::sEngine->GetCacheMgr(); }

  // The pin lasts until TearDown, so the reference holds for the whole test. A page pinned twice
  // is listed twice and unpinned twice.
  HFrame& Pin(std::uint32_t number) {
    mPinned.push_back(Cache().PinPage(0, mFile.get(), number, kPinNoFreeCheck));
    return *mPinned.back();
  }
  HFrame& NewPage() {
    std::uint32_t number = 0;
    mPinned.push_back(Cache().GetNewPage(mFile.get(), number));
    return *mPinned.back();
  }
  // Nodes in their disk form.
  static void Fill(HFrame& frame, std::uint16_t level, std::string_view hex) {
    // A failed ASSERT in here returns from Fill alone, which is why the callers wrap it in
    // ASSERT_NO_FATAL_FAILURE.
    std::string const nodes = Bytes(hex);
    HPage& page = frame.GetPage();
    page.SetLevel(level);
    std::copy(nodes.begin(), nodes.end(), page.GetImage() + HPage::kHeaderSize);
    // What the nodes leave of the node area is free: 14 bytes of nodes take 14 from it. The sum
    // has to be right, or VerifySlots would report the free space in cases that are about
    // something else.
    page.SetFreeSpace(static_cast<std::int32_t>(page.GetNodeAreaSize() - nodes.size()));
    ASSERT_TRUE(page.FromDiskFmt(false));
  }
  bool Printed(std::string_view text) const { return mPrinted.find(text) != std::string::npos; }

  std::filesystem::path mFolder;
  std::unique_ptr<HBFile> mFile;
  std::vector<HFrame*> mPinned;
  std::string mPrinted;
};

TEST_F(HPageVerify, NamesTheFirstFaultAmongTheNodes) {
  // A key of 220 bytes (0xDC), one more than the longest part that TreeModel makes up.
  std::string const longKey = "80 18 DC" + [] {
    std::string bytes;
    for (int i = 0; i < 0xDC; ++i) bytes += " 41";
    return bytes;
  }() + " 40";
  // An empty message stands for a page without a fault: VerifySlots must then return true and
  // leave the string empty.
  struct { std::uint16_t level; std::string nodes; char const* message; } const cases[] = {
      {0, "80 20 41 80 02 01 68 69 40 20 42 80 40 40", ""},
      {0, "20 41 00 43 40 20 42 80 00 41", ""},  // continued from and to other pages
      {1, "1B 00 01 00 00 00 02 C3 41 00 00 00 03", ""},
      {0, "80 00 42 00 41 40", "Keys out of order at: (1,2)"},
      {0, "80 00 41 00 41 40", "Keys out of order at: (1,2)"},
      {0, "80 00 41 80 40", "Bad BH/EH transition at: (1,2)"},
      {0, "80 21 41 AA 80 40 40", "Can't have both data and children at: (1,1)"},
      {0, longKey, "Key too large at: (1,1)"},
      {1, "80 C3 41 00 00 00 03", "BH/EH node in the index: (1,0)"},
      {1, "03 42 00 00 00 02 C3 41 00 00 00 03", ""},  // an index page's order shows in the pages below
  };
  for (auto const& c : cases) {
    SCOPED_TRACE(c.nodes.substr(0, 60));
    // A new page for each case, so that none meets the nodes or links of an earlier one.
    HFrame& frame = NewPage();
    frame.GetPage().SetPreviousPage(2);
    ASSERT_NO_FATAL_FAILURE(Fill(frame, c.level, c.nodes));
    std::string message;
    EXPECT_EQ(VerifySlots(frame, message, false), *c.message == 0);
    EXPECT_EQ(message, c.message);
  }
}

// Without the flag VerifySlots only reports the wrong sum, with it the sum is put right and the
// result is true. The last call shows that the page then passes by itself.
TEST_F(HPageVerify, SetsTheFreeSpaceRightWhenToldTo) {
  HFrame& frame = Pin(2);
  frame.GetPage().SetFreeSpace(4071);
  std::string message;
  EXPECT_FALSE(VerifySlots(frame, message, false));
  EXPECT_EQ(message, "FreeSpace of 4071 is incorrect, should be 4074");
  EXPECT_TRUE(VerifySlots(frame, message, true));
  EXPECT_EQ(frame.GetPage().GetFreeSpace(), 4074);
  EXPECT_TRUE(VerifySlots(frame, message, false));
}

TEST_F(HPageVerify, FindsWrongLinks) {
  HFrame& page = NewPage();
  ASSERT_NO_FATAL_FAILURE(Fill(page, 0, "80 40"));
  // This is page 3, so the second case links the page to itself.
  std::uint32_t const number = page.GetPageNumber();
  EXPECT_TRUE(VerifyLinks(page, nullptr));
  // mPrinted grows over these cases without being cleared, which works as no message is contained
  // in another.
  struct { std::uint32_t previous; std::uint32_t next; char const* message; } const cases[] = {
      {1, 0, "Invalid prev page link 1"},
      {number, 0, "Invalid prev page link 3"},
      {0, 1, "Invalid next page link 1"},
      {0, 0xFFFFFFFF, "Invalid next page link 4294967295"},
  };
  for (auto const& c : cases) {
    SCOPED_TRACE(c.message);
    page.GetPage().SetPreviousPage(c.previous);
    page.GetPage().SetNextPage(c.next);
    EXPECT_FALSE(VerifyLinks(page, nullptr));
    EXPECT_TRUE(Printed("VERIFY PAGE: #3 " + std::string(c.message)));
  }

  // Two pages that both claim the same next one.
  HFrame& other = NewPage();
  ASSERT_NO_FATAL_FAILURE(Fill(other, 0, "80 40"));
  page.GetPage().SetPreviousPage(0);
  page.GetPage().SetNextPage(9);
  other.GetPage().SetPreviousPage(number);
  other.GetPage().SetNextPage(9);
  // Without maps a page is judged by itself. With them, the first page that names 9 as its next
  // one passes, and the second fails because 9 is already taken.
  HLinkMaps maps;
  EXPECT_TRUE(VerifyLinks(page, &maps));
  EXPECT_FALSE(VerifyLinks(other, &maps));
  EXPECT_TRUE(Printed("Duplicate next page link of page 9 at level 0"));

  mFile->AddFreePageNum(number);
  // Checked without the maps, so that the links noted above play no part in the result.
  EXPECT_FALSE(VerifyLinks(page, nullptr));
  EXPECT_TRUE(Printed("Page is incorrectly on the free list"));
}

TEST_F(HPageVerify, ComparesIndexEntriesWithThePagesBelow) {
  HFrame& root = Pin(1);
  HFrame& page = NewPage();
  ASSERT_EQ(page.GetPageNumber(), 3u);
  page.GetPage().SetPreviousPage(2);
  ASSERT_NO_FATAL_FAILURE(Fill(page, 0, "00 42 40"));
  root.GetPage().SetPreviousPage(0);
  ASSERT_NO_FATAL_FAILURE(Fill(Pin(2), 0, "80 00 41"));
  // An entry ends with its page number, high byte first: 00 00 00 63 is page 99. Verdict and
  // message are checked apart, since the third case prints something and is sound all the same.
  struct { char const* entry; bool sound; char const* message; } const cases[] = {
      {"C3 42 00 00 00 03", true, nullptr},
      {"D3 41 41 41 00 00 00 03", true, nullptr},  // the node of the entry has been deleted since
      {"E0 42 DB 00 01 00 00 00 03", true, "Data page #3 has the parent of begin hierarchy issue"},
      {"C3 41 00 00 00 03", false, "Index entry in page #1 doesn't match first leaf of data page #3"},
      {"C3 43 00 00 00 03", false, "Index entry in page #1 doesn't match first leaf of data page #3"},
      {"C3 42 00 00 00 02", false, "doesn't match first leaf of data page #2"},
      {"C3 42 00 00 00 63", false, "Index page #1 points to missing data page #99"},
  };
  for (auto const& c : cases) {
    SCOPED_TRACE(c.entry);
    // Cleared for each case, since two of them share a message and others expect none.
    mPrinted.clear();
    ASSERT_NO_FATAL_FAILURE(Fill(root, 1, "1B 00 01 00 00 00 02 " + std::string(c.entry)));
    BitList referenced;
    EXPECT_EQ(VerifyIndexPages(root, &referenced), c.sound);
    EXPECT_EQ(Printed("VERIFY INDEX"), c.message != nullptr);
    EXPECT_TRUE(!c.message || Printed(c.message)) << mPrinted;
    // Page 3 is noted as referenced just where its entry is sound.
    EXPECT_EQ(referenced.Contains(3), c.sound);
  }
  ASSERT_NO_FATAL_FAILURE(Fill(root, 1, "C3 42 00 00 00 03"));
  BitList named;
  // The entry is the one that passed in the first case; with page 3 noted beforehand it counts as
  // a second reference.
  named.Add(3);
  EXPECT_FALSE(VerifyIndexPages(root, &named));
  EXPECT_TRUE(Printed("duplicates an index entry to data page #3"));
}

TEST(HConvertKeyToHex, ShowsMarkersByName) {
  // The first byte counts the seven behind it. Then each sub-key follows its own length: 1 for 41,
  // 2 for AF00. A length of 0 comes before a marker, here 01, which is shown as BH.
  unsigned char const key[] = {7, 1, 0x41, 2, 0xAF, 0x00, 0x00, 0x01};
  EXPECT_EQ(HConvertKeyToHex(HBKey<7>(key)), "41.AF00.BH");
  EXPECT_EQ(HConvertKeyToHex(KNull), "");
}

}  // namespace
}  // namespace Velmar
