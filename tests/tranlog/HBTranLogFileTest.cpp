#include "vaultine/tranlog/HBTranLogFile.h"

#include <gtest/gtest.h>

#include <fstream>

#include "../storage/Hex.h"
#include "../support/FileFaults.h"
#include "../support/TestFolder.h"

namespace Velmar {
namespace {

HBTranLogChange Change(HBTranLogChange::Type type) {
  HBTranLogChange change;
  change.type = type;
  change.SCN = 9;
  change.beforeSCN = 8;
  return change;
}

TEST(HBTranLogRecordTest, FormsAreAsDescribed) {
  std::string bytes;
  HBTranLogChange insert = Change(HBTranLogChange::kHBPageInsertData);
  insert.slot = {2, 3};
  insert.key = "\x07";
  insert.data = "ab";
  ASSERT_TRUE(insert.Pack(bytes, 5));
  EXPECT_EQ(Hex(bytes.data(), bytes.size()),
            "16 00 04 04 00 00 00 01 00 00 00 02 00 03 00 01 07 00 02 00 61 62");

  bytes.clear();
  HBTranLogRecord commit;
  commit.type = HBTranLogRecord::kHBCommit;
  commit.LSN = {0, 0x100001020};
  commit.tranId = {0, 0x100001008};
  ASSERT_TRUE(commit.Pack(bytes));
  EXPECT_EQ(Hex(bytes.data(), bytes.size()), "11 00 00 00 03 01 00 00 00 00 00 00 00 08 10 00 00");
}

// Every kind of change comes back as it was, and none is read from less than all of its bytes.
TEST(HBTranLogRecordTest, ChangesComeBackWholeOrNotAtAll) {
  for (int type = HBTranLogChange::kHBPageAdd; type <= HBTranLogChange::kHBPageSwap; ++type) {
    HBTranLogChange change = Change(static_cast<HBTranLogChange::Type>(type));
    change.slot = {2, 3};
    change.second = {4, 5};
    change.flag = true;
    change.page = 77;
    change.key = std::string(255, 'k');
    change.data = std::string(4096, 'd');
    change.links = {1, 2, 3};
    change.oldLinks = {4, 5, 6};
    std::string bytes;
    ASSERT_TRUE(change.Pack(bytes, 1)) << type;

    HBTranLogChange read;
    ASSERT_EQ(read.Unpack(bytes + "more", 1), bytes.size()) << type;
    std::string again;
    ASSERT_TRUE(read.Pack(again, 1));
    EXPECT_EQ(again, bytes) << type;
    for (std::size_t size = 0; size < bytes.size(); ++size) {
      ASSERT_EQ(read.Unpack(std::string_view(bytes).substr(0, size), 1), 0u) << type << " of " << size;
    }
  }
  std::string none;
  EXPECT_FALSE(Change(HBTranLogChange::kChangeNone).Pack(none, 1));
  HBTranLogChange tooLong = Change(HBTranLogChange::kHBPageUpdate);
  tooLong.data = std::string(4097, 'd');
  EXPECT_FALSE(tooLong.Pack(none, 1));
}

class HBTranLogFileTest : public testing::Test {
protected:
  static constexpr std::uint64_t kSize = 4 << 20;

  HBTranLogRecord Image(std::uint32_t page, std::size_t size) {
    HBTranLogRecord record;
    record.type = HBTranLogRecord::kHBChange;
    record.page = page;
    record.changes = {Change(HBTranLogChange::kHBPageUpdate)};
    record.changes[0].data = std::string(size, static_cast<char>('a' + page % 26));
    return record;
  }
  // The pages of all records in order; what they hold is checked on the way.
  std::vector<std::uint32_t> Read(HBTranLogFile& file) {
    std::vector<std::uint32_t> pages;
    TLPosition last;
    for (HBTranLogRecord record; file.Scan(record);) {
      EXPECT_EQ(record.prev, last);
      last = record.LSN;
      std::string const& data = record.changes.at(0).data;
      EXPECT_EQ(data, std::string(data.size(), static_cast<char>('a' + record.page % 26)));
      pages.push_back(record.page);
    }
    return pages;
  }
  static std::vector<std::uint32_t> Count(std::uint32_t end) {
    std::vector<std::uint32_t> pages;
    for (std::uint32_t page = 0; page < end; ++page) pages.push_back(page);
    return pages;
  }

  TestFolder mFolder;
  UniversalPath const mPath = mFolder.Get("restore_001.qntl");
};

// Records of all lengths, so that segments end at every distance from the end of a block.
TEST_F(HBTranLogFileTest, RecordsComeBackInOrderOverManySegments) {
  HBTranLogFile file(mPath, kSize);
  ASSERT_EQ(file.OpenLog(false), HBTranLogFileStatus::kNotFound);
  ASSERT_EQ(file.OpenLog(true), HBTranLogFileStatus::kOpened);
  EXPECT_TRUE(file.IsEmpty());
  EXPECT_EQ(Read(file), Count(0));
  std::uint32_t count = 0;
  for (; count < 500; ++count) {
    HBTranLogRecord record = Image(count, count * 37 % 4097);
    ASSERT_TRUE(file.Put(record));
    if (count % 3 == 0 && count > 400) {
      ASSERT_EQ(file.Harden(), 0);
    }
  }
  ASSERT_EQ(file.Harden(), 0);
  EXPECT_EQ(Read(file), Count(count));
  ASSERT_EQ(file.CloseLog(), 0);

  HBTranLogFile again(mPath, kSize);
  ASSERT_EQ(again.OpenLog(false), HBTranLogFileStatus::kOpened);
  EXPECT_TRUE(again.IsCleanClosed());
  EXPECT_EQ(Read(again), Count(count));
  ASSERT_EQ(again.Use(7), 0);
  EXPECT_EQ(Read(again), Count(0));
  ASSERT_EQ(again.Close(), 0);
  HBTranLogFile other(mPath, kSize * 2);
  EXPECT_EQ(other.OpenLog(false), HBTranLogFileStatus::kInconsistent);
}

// Whoever makes one may be killed before he writes anything.
TEST_F(HBTranLogFileTest, FilesThatWereJustMadeAreEmpty) {
  for (std::string const& bytes : {std::string(), std::string(kSize, '\0'), std::string(kSize, 'x')}) {
    std::ofstream(mPath.StdioPath(), std::ios::binary) << bytes;
    HBTranLogFile file(mPath, 0);
    bool const isDamaged = bytes.starts_with('x');
    EXPECT_EQ(file.OpenToRead(),
              isDamaged ? HBTranLogFileStatus::kInconsistent : HBTranLogFileStatus::kOpened);
    EXPECT_TRUE(file.IsEmpty());
  }
}

// Whoever looks for a file of his in the log of a process that goes on writing must not take it for damaged.
TEST_F(HBTranLogFileTest, AFileThatIsBegunAnewMeanwhileIsNoDamage) {
  HBTranLogFile writer(mPath, kSize);
  ASSERT_EQ(writer.OpenLog(true), HBTranLogFileStatus::kOpened);
  auto const write = [&](std::uint32_t count) {
    for (std::uint32_t page = 0; page < count; ++page) {
      HBTranLogRecord record = Image(page, 4096);
      ASSERT_TRUE(writer.Put(record));
    }
    ASSERT_EQ(writer.Harden(), 0);
  };
  write(300);
  HBTranLogFile reader(mPath, 0);
  ASSERT_EQ(reader.OpenToRead(), HBTranLogFileStatus::kOpened);
  HBTranLogRecord record;
  ASSERT_TRUE(reader.Scan(record));
  ASSERT_EQ(writer.Use(2), 0);
  write(600);
  while (reader.Scan(record)) {
  }
  EXPECT_FALSE(reader.IsDamaged());
}

// An answered commit may be in there.
TEST_F(HBTranLogFileTest, AnEndThatCannotBeReadIsNotTakenForATornOne) {
  HBTranLogFile writer(mPath, kSize);
  ASSERT_EQ(writer.OpenLog(true), HBTranLogFileStatus::kOpened);
  HBTranLogRecord record = Image(1, 4096);
  ASSERT_TRUE(writer.Put(record));
  ASSERT_EQ(writer.Harden(), 0);
  for (int read = 2; read <= 3; ++read) {  // the first is the header
    FileFaults faults;
    faults.Fail(FileFaults::kRead, read, EIO);
    EXPECT_EQ(HBTranLogFile(mPath, 0).OpenToRead(), HBTranLogFileStatus::kInconsistent) << read;
  }
  HBTranLogFile reader(mPath, 0);
  ASSERT_EQ(reader.OpenToRead(), HBTranLogFileStatus::kOpened);
  HBTranLogRecord found;
  EXPECT_TRUE(reader.Scan(found));
}

// No record begins before the first segment, whatever the header says.
TEST_F(HBTranLogFileTest, AHeaderThatLeadsNowhereIsDamaged) {
  HBTranLogFile writer(mPath, kSize);
  ASSERT_EQ(writer.OpenLog(true), HBTranLogFileStatus::kOpened);
  HBTranLogRecord record = Image(1, 4096);
  ASSERT_TRUE(writer.Put(record));
  ASSERT_EQ(writer.Harden(), 0);
  ASSERT_EQ(writer.CloseLog(), 0);
  std::fstream(mPath.StdioPath(), std::ios::binary | std::ios::in | std::ios::out).seekp(14).write("\0\5", 2);
  HBTranLogFile reader(mPath, 0);
  ASSERT_EQ(reader.OpenToRead(), HBTranLogFileStatus::kOpened);
  HBTranLogRecord found;
  EXPECT_FALSE(reader.Scan(found));
  EXPECT_TRUE(reader.IsDamaged());
}

// What has room by GetRoom fits, and a full file says so and keeps what it has.
TEST_F(HBTranLogFileTest, AFullFileKeepsWhatItHas) {
  HBTranLogFile file(mPath, kSize);
  ASSERT_EQ(file.OpenLog(true), HBTranLogFileStatus::kOpened);
  std::uint32_t count = 0;
  for (;; ++count) {
    HBTranLogRecord record = Image(count, 4096);
    bool const hasRoom = file.GetRoom() >= 4200;
    if (!file.Put(record)) {
      EXPECT_FALSE(hasRoom);
      break;
    }
  }
  EXPECT_GT(count, kSize / 4200 - 10);
  ASSERT_EQ(file.Harden(), 0);
  EXPECT_EQ(Read(file), Count(count));
}

// Each sync brings three records of more than one segment. A power cut leaves any part of what was written
// since the last one, and the log has just those that were answered for, or all of the next.
TEST_F(HBTranLogFileTest, APowerCutLeavesWholeSyncs) {
  for (std::uint64_t seed = 1; seed <= 60; ++seed) {
    FileFaults faults;
    std::uint32_t answered = 0;
    {
      HBTranLogFile file(mPath, kSize);
      ASSERT_EQ(file.OpenLog(true), HBTranLogFileStatus::kOpened);
      ASSERT_EQ(file.Use(static_cast<std::uint32_t>(seed) + 1), 0);
      ASSERT_EQ(file.Flush(false), 0);
      faults.CutPowerAt(seed % 2 ? FileFaults::kFlush : FileFaults::kWrite, static_cast<int>(seed % 13) + 1,
                        seed);
      for (std::uint32_t page = 0; !faults.IsPowerOff(); page += 3) {
        bool put = true;
        for (std::uint32_t i = 0; i < 3; ++i) {
          HBTranLogRecord record = Image(page + i, 1000 + seed * 40);
          put = put && file.Put(record);
        }
        if (put && file.Harden() == 0) answered = page + 3;
      }
      static_cast<void>(file.Close());
    }
    faults.RestorePower();
    HBTranLogFile file(mPath, kSize);
    ASSERT_EQ(file.OpenLog(false), HBTranLogFileStatus::kOpened);
    std::vector<std::uint32_t> const pages = Read(file);
    EXPECT_TRUE(pages == Count(answered) || pages == Count(answered + 3))
        << "seed " << seed << ": " << pages.size() << " records, " << answered << " answered for";
    ASSERT_EQ(file.Close(), 0);
  }
}

}  // namespace
}  // namespace Velmar
