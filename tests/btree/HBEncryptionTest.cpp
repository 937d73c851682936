/*
 * Exercises encrypted b-tree files from creation to recovery: opening by pass phrase, noticing
 * damage, converting between plain and encrypted, mirroring, and behaviour under kills, power cuts
 * and lack of memory. A fixture starts the engine for a test and stops it afterwards. Fill and
 * CountValues are the common yardstick, writing known values and later counting those that came
 * back exactly. Answers plays the application that is asked for pass phrases, through a callback
 * shared by the whole process. Many tests install a watcher or fault object that acts in the midst
 * of file operations, so its scope decides what is observed.
 */
#include <gtest/gtest.h>
#include <sys/inotify.h>
#include <unistd.h>

#include <filesystem>
#include <fstream>
#include <thread>

#include "../support/FileFaults.h"
#include "../support/Killed.h"
#include "../support/NetworkDisk.h"
#include "../support/NoMemory.h"
#include "../support/Sanitized.h"
#include "HBEncryptionHandler.h"
#include "TreeFile.h"
#include "support/Debug.h"
#include "support/MemoryReserve.h"
#include "support/WatchedCall.h"
#include "vaultine/storage/HBBesideFile.h"
#include "vaultine/storage/HBWholeChange.h"
#include "vaultine/storage/HCacheMgr.h"

namespace Velmar {
namespace {

// NothingReadableReachesTheDisk looks for the first word of this text in raw files, so the two
// must be changed together.
constexpr char16_t const* kPassPhrase = u"Quiet Harbour 7";
// Must stay one less than the prime 3001, by which FilesThatComeInPartsAreEncrypted shuffles its
// keys.
constexpr std::uint32_t kValues = 3000;

// What the application answers when it is asked.
struct Answers {
  // Indexed by the number of the attempt, counted from 0.
  std::vector<unistring> passPhrases;
  int asked = 0;

  // The callback keeps a pointer to this object, so it must not be copied or moved while it is in
  // use. The destructor clears the callback for the whole process, hence two of these must not
  // overlap.
  Answers(std::vector<unistring> texts) : passPhrases(std::move(texts)) {
    HBEncryptionHandler::SetFileEncryptionKeyCallback(
        [](HBFile const*, int attempt, unistring& passPhrase, bool& askAgain, bool&, void* context) {
          Answers& answers = *static_cast<Answers*>(context);
          // Counted before the check for a missing answer, so that an empty list still gives asked
          // == 1 along with kErrorCancelled.
          ++answers.asked;
          if (static_cast<std::size_t>(attempt) >= answers.passPhrases.size()) return Error(kErrorCancelled);
          passPhrase = answers.passPhrases[attempt];
          // True while a further answer is left: with three answers it is true for attempts 0 and
          // 1 and false for 2. A single wrong answer therefore ends in kErrorKeyMissing and not in
          // a cancelled second question.
          askAgain = static_cast<std::size_t>(attempt) + 1 < answers.passPhrases.size();
          return Error(0);
        },
        this);
  }
  ~Answers() { HBEncryptionHandler::SetFileEncryptionKeyCallback(nullptr, nullptr); }
};

// Hint and shared ID are read back by TheHeaderTellsWhatItMay, so they belong to what the tests
// expect.
HBEncryptionInfo MakeInfo(char type = HBEncryptionInfo::kAES256) {
  HBEncryptionInfo info;
  info.GenerateWithUserKeyAndType(kPassPhrase, type, HBEncryptionInfo::kFromPassPhrase);
  info.SetEncryptionHint(u"a place");
  info.SetSharedID(u"set");
  return info;
}

// The number makes each value distinct, and the word "readable" is what the tests search for in
// raw files. Value 3000 has 19 + 4 + 300 = 323 bytes.
std::string ValueOf(std::uint32_t i) {
  return "plain and readable " + std::to_string(i) + std::string(300, 'x');
}
// Keys rise from 1 to kValues, which leaves the pages of a plain file full. Tests of conversion
// depend on that, as encrypted pages have less room.
void Fill(HBFile& file) {
  HBPosition at(&file, HBKey<2>(5));
  for (std::uint32_t i = 1; i <= kValues; ++i) {
    std::string const value = ValueOf(i);
    at.Put(HBSerialKey<9>(i), value.data(), static_cast<std::uint32_t>(value.size()));
  }
}
// A value that is missing or differs lowers the count and fails nothing by itself, so callers can
// also expect fewer values, or none.
std::uint32_t CountValues(HBFile& file) {
  HBPosition at(&file, HBKey<2>(5));
  std::uint32_t count = 0;
  for (std::uint32_t i = 1; i <= kValues; ++i) {
    // Larger than the longest value, which has 323 bytes.
    char value[1000];
    std::uint32_t size = 0;
    // Get has to stand on the left of the && because it sets the size and the bytes that the
    // comparison on the right uses.
    count += at.Get(HBSerialKey<9>(i), value, size, sizeof value) == HBPosition::kLeafNode &&
             std::string(value, size) == ValueOf(i);
  }
  return count;
}

std::string ReadAll(std::string const& path) {
  std::ifstream file(path, std::ios::binary);
  return {std::istreambuf_iterator<char>(file), {}};
}

class HBEncryptionTest : public ::testing::Test {
protected:
  // The members are built before this body runs and destroyed after the body of the destructor, so
  // the engine is shut down while the folder object still exists.
  HBEncryptionTest() { HBEngine::Startup(true, 0, nullptr, false, false); }
  ~HBEncryptionTest() override { HBEngine::Shutdown(); }

  void Create(char type = HBEncryptionInfo::kAES256) {
    HBEncryptionInfo const info = MakeInfo(type);
    Create(path, &info);
  }
  // Without info the file is plain. A failed ASSERT leaves just this function, so a caller that
  // must stop as well has to wrap the call in ASSERT_NO_FATAL_FAILURE.
  static void Create(UniversalPath const& place, HBEncryptionInfo const* info = nullptr) {
    HBFile file(place);
    ASSERT_EQ(file.CreateOpen(nullptr, info), 0);
    Fill(file);
    ASSERT_EQ(file.Close(), 0);
  }

  TestFolder folder;
  // Has to be declared after folder, from which it is initialised.
  UniversalPath const path = folder.Get("secret.jkd12");
};

TEST_F(HBEncryptionTest, OpensWithItsPassPhraseAlone) {
  for (char const type : {HBEncryptionInfo::kAES128, HBEncryptionInfo::kAES256}) {
    Create(type);
    struct Case {
      std::vector<unistring> answers;
      int error;
      int asked;
    };
    // The first phrase differs from the right one in the case of its letters alone. The last case
    // is turned down twice, for an empty and a wrong phrase, and opens at the third question.
    for (Case const& c : {Case{{u"quiet harbour 7"}, kErrorKeyMissing, 1}, Case{{}, kErrorCancelled, 1},
                          Case{{u"", u"wrong", kPassPhrase}, 0, 3}}) {
      Answers const answers(c.answers);
      HBFile file(path);
      EXPECT_EQ(file.Open(File::kPermissionReadWrite), c.error);
      EXPECT_EQ(answers.asked, c.asked);
      // Where opening has failed there is nothing to count or to close.
      if (c.error != 0) continue;
      EXPECT_EQ(CountValues(file), kValues);
      EXPECT_EQ(file.Verify(nullptr), 0);
      EXPECT_EQ(file.Close(), 0);
    }
    // The next type starts without a file at the path.
    std::filesystem::remove(folder.GetPath() + "/secret.jkd12");
  }
}

// Any pass phrase would open such a file, or none.
TEST_F(HBEncryptionTest, NewFilesHaveKeysOfTheirPassPhrase) {
  // Three ways to get an info that is not fit for a new file: read back from its disk record, put
  // together by single calls, and generated without kFromPassPhrase.
  HBEncryptionInfo infos[3];
  EncryptionInfoRec record;
  MakeInfo().ToDiskFormat(&record);
  infos[0].FromDiskFormat(record);  // has none yet
  infos[1].SetEncryptionType(HBEncryptionInfo::kAES256);
  infos[1].SetEncryptionSalt(UUniqueID(true));
  infos[1].GenerateEncryptionKeyBlocks(kPassPhrase);
  infos[2].GenerateWithUserKeyAndType(kPassPhrase, HBEncryptionInfo::kAES256, 0);
  for (HBEncryptionInfo const& info : infos) {
    HBFile file(path);
    EXPECT_EQ(file.CreateOpen(nullptr, &info), kErrorKeyMissing);
    // The refusal must come before anything is made at the path, which also gives the next info
    // the same starting point.
    EXPECT_FALSE(file.Exists());
  }
}

TEST_F(HBEncryptionTest, FilesOfOneSetAskOnce) {
  Create();
  // One answer is enough for both questions of this test, since the attempts count from 0 again
  // when the file is opened anew.
  Answers const answers({kPassPhrase});
  // Stays open until the second file has been opened: the pass phrase is remembered as long as a
  // file of the set is open.
  HBFile first(path);
  ASSERT_EQ(first.Open(File::kPermissionReadWrite), 0);
  UniversalPath const copy = folder.Get("copy.jkd12");
  {
    HBEncryptionInfo info;
    // Takes the keys over from the open file, so no pass phrase is needed here. The salt is new,
    // so the two files do not share it.
    info.GenerateWithNewSalt(first.GetEncryptionInfo());
    ASSERT_TRUE(info.HasKeys());
    EXPECT_NE(info.GetEncryptionSalt(), first.GetEncryptionInfo().GetEncryptionSalt());
    HBFile second(copy);
    ASSERT_EQ(second.CreateOpen(nullptr, &info), 0);
    Fill(second);
    ASSERT_EQ(second.Close(), 0);
  }
  HBFile second(copy);
  ASSERT_EQ(second.Open(File::kPermissionReadWrite), 0);
  // Still the one question that the first file needed.
  EXPECT_EQ(answers.asked, 1);
  EXPECT_EQ(CountValues(second), kValues);
  ASSERT_EQ(second.Close(), 0);
  ASSERT_EQ(first.Close(), 0);
  ASSERT_EQ(first.Open(File::kPermissionReadWrite), 0);
  EXPECT_EQ(answers.asked, 2);  // with the last file the pass phrase is forgotten
}

TEST_F(HBEncryptionTest, AChangedByteIsFound) {
  Create();
  Answers const answers({kPassPhrase, kPassPhrase});
  // Places from the first to the last byte of a page, so that no part of it can change unnoticed.
  for (std::size_t const at : {0u, 2000u, 4063u, 4070u, 4095u}) {
    std::string const name = folder.GetPath() + "/secret.jkd12";
    // Written back at the end of the round, so that each round has exactly one damaged bit.
    std::string const whole = ReadAll(name);
    std::string damaged = whole;
    // Page 5 begins at byte 20480, so the offset 4095 changes byte 24575, the last one of that
    // page.
    damaged[5 * 4096 + at] ^= 1;
    std::ofstream(name, std::ios::binary) << damaged;
    HBFile file(path);
    // Opening still succeeds; the damage shows when the page itself is asked for.
    ASSERT_EQ(file.Open(File::kPermissionReadWrite), 0);
    EXPECT_EQ(HBEngine::sEngine->GetCacheMgr()->PinPage(0, &file, 5), nullptr) << at;
    // The failed read closes the file by itself, and the Close below hands the error to the
    // caller.
    EXPECT_FALSE(file.IsOpen());
    EXPECT_EQ(file.Close(), 824);
    std::ofstream(name, std::ios::binary) << whole;
  }
}

// Killed in the midst of a change that is larger than the cache: the journal lies beside the file then.
TEST_F(HBEncryptionTest, NothingReadableReachesTheDisk) {
  Create();
  // The process that is to be killed starts an engine of its own, so the one of the fixture is
  // stopped first and started again afterwards.
  HBEngine::Shutdown();
  RunAndKill(0, [&](auto&& ready) {
    HBEngine::Startup(true, 0, nullptr, false, false);
    Answers const answers({kPassPhrase});
    HBFile file(path);
    // Returns without calling ready, as there would be no change to interrupt.
    if (file.Open(File::kPermissionReadWrite) != 0) return;
    file.WriterGrab();
    HBPosition at(&file, HBKey<2>(6));
    // Comes to 20000 * 300 = 6,000,000 bytes, so that pages of the unfinished change have to leave
    // the cache.
    for (std::uint32_t i = 1; i <= 20000; ++i) at.Put(HBSerialKey<9>(i), ValueOf(i).data(), 300);
    HBPosition root;
    root.SetAnchorToRoot(&file);
    // Deletes the original values within the same unfinished change. Finding them all again below
    // proves that the change was undone.
    root.Delete(HBKey<2>(5));
    // Reported while the change is still open; the process then waits for its end without
    // finishing it.
    ready();
    ::pause();
  });
  HBEngine::Startup(true, 0, nullptr, false, false);
  int files = 0;
  for (auto const& entry : std::filesystem::directory_iterator(folder.GetPath())) {
    std::string const bytes = ReadAll(entry.path());
    ++files;
    EXPECT_EQ(bytes.find("readable"), std::string::npos) << entry.path();
    // The second form is the same word with two bytes to a character. Its length of 10 is given
    // because the text would otherwise end at its first zero byte.
    for (std::string_view const secret : {std::string_view("Quiet"), std::string_view("Q\0u\0i\0e\0t\0", 10)})
      EXPECT_EQ(bytes.find(secret), std::string::npos) << entry.path();
  }
  // The file and its journal. Without this count the search above could pass with no journal there
  // to look at.
  EXPECT_EQ(files, 2);
  Answers const answers({kPassPhrase});
  HBFile file(path);
  ASSERT_EQ(file.Open(File::kPermissionReadWrite), 0);
  EXPECT_EQ(CountValues(file), kValues);
  EXPECT_EQ(file.Verify(nullptr), 0);
}

TEST_F(HBEncryptionTest, DamagedFilesAreRecoveredEncrypted) {
  Create();
  std::string const name = folder.GetPath() + "/secret.jkd12";
  std::string damaged = ReadAll(name);
  // One bit in each of two pages, which is why two unreadable pages are expected below.
  for (std::size_t const page : {4u, 9u}) damaged[page * 4096 + 100] ^= 1;
  std::ofstream(name, std::ios::binary) << damaged;
  Answers const answers({kPassPhrase});
  HBFile source(path);
  // Opened for reading alone, as the recovery writes to the target and not to the damaged file.
  ASSERT_EQ(source.ForceOpen(File::kPermissionRead), 0);
  HBFile target(folder.Get("recovered.jkd12"));
  // The target takes the encryption of the source, so that recovered values do not end up in the
  // clear.
  ASSERT_EQ(target.CreateOpen(nullptr, &source.GetEncryptionInfo()), 0);
  HBFile order;
  ASSERT_EQ(order.CreateOpen(), 0);
  HRecoverStats stats;
  ASSERT_EQ(HBFile::RecoverFile(&source, &target, &order, stats), 0);
  EXPECT_EQ(stats.unreadable, 2u);
  EXPECT_EQ(target.Verify(nullptr), 0);
  // Values have at least 320 bytes, so a page of 4096 holds no more than 12 whole ones. Allowing
  // 20 for each of the two lost pages gives a lower bound of 2960.
  EXPECT_GE(CountValues(target), kValues - 2 * 20);
  ASSERT_EQ(target.Close(), 0);
  EXPECT_EQ(ReadAll(folder.GetPath() + "/recovered.jkd12").find("readable"), std::string::npos);
}

TEST_F(HBEncryptionTest, FilesThatComeInPartsAreEncrypted) {
  {
    HBFile file(path);
    ASSERT_EQ(file.CreateOpen(), 0);
    HBPosition at(&file, HBKey<2>(5));
    // As 3001 is prime, each key from 1 to 3000 comes exactly once, but out of order: i = 1 gives
    // 1917 and i = 2 gives 833.
    for (std::uint32_t i = 1; i <= kValues; ++i) at.Put(HBSerialKey<9>(i * 7919 % 3001), "x", 1);
    ASSERT_EQ(file.Close(), 0);
  }
  // Has to be done while the file is still plain: the parts are encrypted where they lie and the
  // length of the file stays the same, so nothing can move to another page later.
  ASSERT_EQ(HBEncryptionHandler::PrepareFileForEncryption(path), 0);
  std::string const name = folder.GetPath() + "/secret.jkd12";
  std::string bytes = ReadAll(name);
  HBEncryptionInfo info;
  int rest = 0;
  // Encrypts within bytes itself. The info is shared by the calls, so the later part continues
  // with that of the part that held the header; header is 4096 for a part with the header and 0
  // for one without.
  auto const encrypt = [&](std::size_t from, std::size_t length, int header) {
    return HBEncryptionHandler::EncryptMultiPart(reinterpret_cast<unsigned char*>(bytes.data()) + from,
                                                 length, 4096, header, kPassPhrase, "set", &info, rest);
  };
  // Less than a page is left alone and reported as rest. The next call can therefore begin at 0
  // again.
  EXPECT_EQ(encrypt(0, 100, 4096), 0);
  EXPECT_EQ(rest, 100);
  // Three whole pages, 12288 bytes, are encrypted and the 50 bytes after them are not.
  ASSERT_EQ(encrypt(0, 3 * 4096 + 50, 4096), 0);
  EXPECT_EQ(rest, 50);
  // Continues at 12288 and not at 12338, so the 50 bytes that were left over are passed again with
  // the rest of their page.
  ASSERT_EQ(encrypt(3 * 4096, bytes.size() - 3 * 4096, 0), 0);
  EXPECT_EQ(rest, 0);
  std::ofstream(name, std::ios::binary) << bytes;
  Answers const answers({kPassPhrase});
  HBFile file(path);
  ASSERT_EQ(file.Open(File::kPermissionReadWrite), 0);
  EXPECT_TRUE(file.IsEncrypted());
  EXPECT_EQ(file.Verify(nullptr), 0);
  EXPECT_EQ(HBPosition(&file, HBKey<2>(5)).Get(HBSerialKey<9>(3000)), HBPosition::kLeafNode);
}

// Pages are full to the last byte in a plain file that was filled in order, and have less room when encrypted.
TEST_F(HBEncryptionTest, FilesAreConvertedWhole) {
  UniversalPath const plain = folder.Get("plain.jkd12");
  UniversalPath const backup = folder.Get("backup.jkd12");
  ASSERT_NO_FATAL_FAILURE(Create(plain));
  std::string const before = ReadAll(folder.GetPath() + "/plain.jkd12");
  unistring const passPhrase = kPassPhrase;
  // Without a destination the source itself is converted, and kept names the place for its former
  // content.
  auto const convert = [&](UniversalPath const& source, UniversalPath const* kept, UniversalPath const* to,
                           HBEncryptionInfo const& info, char newType) {
    return HBEncryptionHandler::EncryptDecryptFile(source, kept, to, info, nullptr, info.GetEncryptionType(),
                                                   newType, &passPhrase, nullptr, nullptr, false, 4096, 4096);
  };
  ASSERT_EQ(convert(plain, nullptr, &path, HBEncryptionInfo(), HBEncryptionInfo::kAES256), 0);
  // With a destination of its own, the conversion must leave the source as it was, byte for byte.
  EXPECT_EQ(ReadAll(folder.GetPath() + "/plain.jkd12"), before);
  Answers const answers({passPhrase});
  HBEncryptionInfo keys;
  {
    HBFile file(path);
    ASSERT_EQ(file.Open(File::kPermissionReadWrite), 0);
    EXPECT_EQ(CountValues(file), kValues);
    EXPECT_EQ(file.Verify(nullptr), 0);
    // Taken while the file is open, because the conversion back to a plain file needs the info
    // with its keys.
    keys = file.GetEncryptionInfo();
    ASSERT_EQ(file.Close(), 0);
  }
  std::string const encrypted = ReadAll(folder.GetPath() + "/secret.jkd12");
  ASSERT_EQ(convert(path, &backup, nullptr, keys, HBEncryptionInfo::kPlain), 0);
  // The backup is the former encrypted file itself and not a plain or newly encrypted copy.
  EXPECT_EQ(ReadAll(folder.GetPath() + "/backup.jkd12"), encrypted);
  // Remains open during the next two conversions, which must be refused because they would replace
  // it, once as the destination and once as the backup.
  HBFile file(path);
  ASSERT_EQ(file.Open(File::kPermissionReadWrite), 0);
  EXPECT_FALSE(file.IsEncrypted());
  EXPECT_EQ(CountValues(file), kValues);
  EXPECT_EQ(file.Verify(nullptr), 0);
  // Nobody who has a file open loses it to another one.
  EXPECT_EQ(convert(plain, nullptr, &path, HBEncryptionInfo(), HBEncryptionInfo::kAES256), 20402);
  EXPECT_EQ(convert(plain, &path, nullptr, HBEncryptionInfo(), HBEncryptionInfo::kAES256), 20402);
  EXPECT_EQ(ReadAll(folder.GetPath() + "/plain.jkd12"), before);
  ASSERT_EQ(file.Close(), 0);

  std::string damaged = encrypted;
  // The first byte of page 20, at 81920. The conversion has to fail on it and leave the damaged
  // file just as it is.
  damaged[20 * 4096] ^= 1;
  std::ofstream(folder.GetPath() + "/backup.jkd12", std::ios::binary) << damaged;
  EXPECT_EQ(convert(backup, nullptr, nullptr, keys, HBEncryptionInfo::kPlain), 824);
  EXPECT_EQ(ReadAll(folder.GetPath() + "/backup.jkd12"), damaged);
  std::size_t files = 0;
  for ([[maybe_unused]] auto const& entry : std::filesystem::directory_iterator(folder.GetPath())) ++files;
  // The plain file, the converted one and the backup: neither the refused conversions nor the
  // failed one may leave temporary files behind.
  EXPECT_EQ(files, 3u);
}

TEST_F(HBEncryptionTest, FilesOutliveDisksThatReplaceNoOpenFile) {
  UniversalPath const plain = folder.Get("plain.jkd12");
  UniversalPath const backup = folder.Get("backup.jkd12");
  UniversalPath const other = folder.Get("other.jkd12");
  // All three exist beforehand, so that the conversions have to replace files and not just create
  // them. The values go into the first one alone.
  for (UniversalPath const& made : {plain, backup, other}) {
    HBFile file(made);
    ASSERT_EQ(file.CreateOpen(), 0);
    if (made == plain) Fill(file);
    ASSERT_EQ(file.Close(), 0);
  }
  NetworkDisk const disk;
  unistring const passPhrase = kPassPhrase;
  // To another file, with a backup, with the file named as its own backup, and with neither.
  struct {
    UniversalPath const* backup;
    UniversalPath const* destination;
  } const ways[] = {{nullptr, &other}, {&backup, nullptr}, {&plain, nullptr}, {nullptr, nullptr}};
  Answers const answers({passPhrase});
  for (auto const& way : ways) {
    SCOPED_TRACE(&way - ways);
    HBEncryptionInfo info;
    {
      HBFile file(plain);
      ASSERT_EQ(file.Open(File::kPermissionReadWrite), 0);
      // Read anew in each round because the file changes: the first way writes elsewhere and
      // leaves it plain, the second encrypts it, and the last two start from an encrypted one.
      info = file.GetEncryptionInfo();
      ASSERT_EQ(file.Close(), 0);
    }
    EXPECT_EQ(HBEncryptionHandler::EncryptDecryptFile(plain, way.backup, way.destination, info, nullptr,
                                                      info.GetEncryptionType(), HBEncryptionInfo::kAES256,
                                                      &passPhrase, nullptr, nullptr, false, 4096, 4096),
              0);
    // Whichever files took part must be whole, whether they are the source, the backup or the
    // destination.
    for (UniversalPath const* const made : {&plain, way.backup, way.destination}) {
      if (!made) continue;
      HBFile file(*made);
      ASSERT_EQ(file.Open(File::kPermissionReadWrite), 0);
      EXPECT_EQ(CountValues(file), kValues);
    }
  }
}

// Else what a link leads to would stay in the clear, and be worked in by whoever knows it by its own name.
TEST_F(HBEncryptionTest, FilesAreConvertedWhereTheyAre) {
  UniversalPath const plain = folder.Get("plain.jkd12");
  UniversalPath const link = folder.Get("link.jkd12");
  std::filesystem::create_directory(folder.GetPath() + "/backups");
  UniversalPath const kept = folder.Get("backups/plain.jkd12");
  std::filesystem::create_symlink("plain.jkd12", link.StdioPath());
  constexpr std::filesystem::perms kForGroup{0660};  // its members go on working with it
  unistring const passPhrase = kPassPhrase;
  for (UniversalPath const* const backup : {static_cast<UniversalPath const*>(nullptr), &kept}) {
    SCOPED_TRACE(backup != nullptr);
    // Does nothing in the first round. In the second it takes away the encrypted file, so that
    // both rounds start from a plain one.
    std::filesystem::remove(plain.StdioPath());
    ASSERT_NO_FATAL_FAILURE(Create(plain));
    std::filesystem::permissions(plain.StdioPath(), kForGroup);
    ASSERT_EQ(HBEncryptionHandler::PrepareFileForEncryption(link), 0);
    File reader(plain);  // who keeps nobody from it
    // Held open during the conversion: somebody who merely reads must not keep the file from being
    // converted.
    ASSERT_EQ(reader.Open(File::kPermissionRead), 0);
    ASSERT_EQ(HBEncryptionHandler::EncryptDecryptFile(link, backup, nullptr, HBEncryptionInfo(), nullptr,
                                                      HBEncryptionInfo::kPlain, HBEncryptionInfo::kAES256,
                                                      &passPhrase, nullptr, nullptr, false, 4096, 4096),
              0);
    // The link must still be one, and the file it leads to must be the encrypted one, with its
    // former permissions.
    EXPECT_TRUE(std::filesystem::is_symlink(link.StdioPath()));
    EXPECT_EQ(HBEncryptionInfoFileReader().GetEncryptionType(plain), HBEncryptionInfo::kAES256);
    EXPECT_EQ(std::filesystem::status(plain.StdioPath()).permissions(), kForGroup);
  }
  // The backup was asked for through the link, yet it has to hold the former plain file and not
  // another link to the encrypted one.
  EXPECT_FALSE(std::filesystem::is_symlink(kept.StdioPath()));
  HBFile former(kept);
  ASSERT_EQ(former.Open(File::kPermissionReadWrite), 0);
  EXPECT_FALSE(former.IsEncrypted());
  EXPECT_EQ(former.Close(), 0);
}

// The second one comes when the first is about to put its file in place.
TEST_F(HBEncryptionTest, OnlyOneConvertsAFileAtATime) {
  // Static, as is the result below, because the replace call captures nothing and can reach no
  // local variables.
  static std::function<int(UniversalPath const&)> const encrypt = [](UniversalPath const& file) {
    unistring const passPhrase = kPassPhrase;
    return HBEncryptionHandler::EncryptDecryptFile(file, nullptr, nullptr, HBEncryptionInfo(), nullptr,
                                                   HBEncryptionInfo::kPlain, HBEncryptionInfo::kAES256,
                                                   &passPhrase, nullptr, nullptr, false, 4096, 4096)
        .GetCode();
  };
  // Would still be 0 if the replace call did not come, so the error expected at the end also
  // proves that it did.
  static int second = 0;
  {
    HBFile file(path);
    ASSERT_EQ(file.CreateOpen(), 0);
    ASSERT_EQ(file.Close(), 0);
  }
  HBBesideFile::SetReplaceCall([](UniversalPath const& file, UniversalPath const&) {
    // Removed before the second conversion starts, which could otherwise run into this same call
    // again.
    HBBesideFile::SetReplaceCall(nullptr);
    second = encrypt(file);
  });
  EXPECT_EQ(encrypt(path), 0);
  EXPECT_EQ(second, kErrorPermission);
}

// Its pages are such that they could be plain ones.
TEST_F(HBEncryptionTest, AnEncryptedFileIsTakenForNoPlainOne) {
  {
    HBFile file(path);
    ASSERT_EQ(file.CreateOpen(), 0);
    ASSERT_EQ(file.Close(), 0);
  }
  // Opened for reading and writing, which keeps the other bytes; opening for writing alone would
  // empty the file.
  std::fstream(path.StdioPath(), std::ios::in | std::ios::out | std::ios::binary).seekp(19).put('e');
  unistring const passPhrase = kPassPhrase;
  // The caller says that the file is plain. The header must be believed over him, or encrypted
  // pages would be encrypted once more.
  EXPECT_EQ(HBEncryptionHandler::EncryptDecryptFile(path, nullptr, nullptr, HBEncryptionInfo(), nullptr,
                                                    HBEncryptionInfo::kPlain, HBEncryptionInfo::kAES256,
                                                    &passPhrase, nullptr, nullptr, false, 4096, 4096),
            kErrorDamaged);
}

// It may have in the clear what is encrypted by now.
TEST_F(HBEncryptionTest, WhatAKilledConversionHasLeftGoesWithTheNextOne) {
  struct Watch : FileWatcher {
    Watch() { sWatcher = this; }
    ~Watch() override { WatchedCall::EndWatch(); }
    // At the first write, finds the name of the file being written through its descriptor and puts
    // another file beside it. A name like a_1.qntmp leads to a_left.qntmp, which looks like the
    // remains of an earlier conversion of the same file.
    int Before(Operation operation, int descriptor, std::int64_t, std::size_t&) override {
      if (operation != kWrite || !left.empty()) return 0;
      std::string const made =
          std::filesystem::read_symlink("/proc/self/fd/" + std::to_string(descriptor)).string();
      left = made.substr(0, made.rfind('_')) + "_left.qntmp";
      std::ofstream(left) << "in the clear";
      return 0;
    }
    void After(Operation, int) override {}
    std::string left;
  };
  UniversalPath const plain = folder.Get("plain.jkd12");
  {
    HBFile file(plain);
    ASSERT_EQ(file.CreateOpen(), 0);
    ASSERT_EQ(file.Close(), 0);
  }
  unistring const passPhrase = kPassPhrase;
  auto const encrypt = [&] {
    return HBEncryptionHandler::EncryptDecryptFile(plain, nullptr, &path, HBEncryptionInfo(), nullptr,
                                                   HBEncryptionInfo::kPlain, HBEncryptionInfo::kAES256,
                                                   &passPhrase, nullptr, nullptr, false, 4096, 4096);
  };
  Watch const watch;
  ASSERT_EQ(encrypt(), 0);
  // It appeared while the first conversion was already at work, so it is still there; the next one
  // has to clear it away.
  EXPECT_TRUE(std::filesystem::exists(watch.left));
  ASSERT_EQ(encrypt(), 0);
  EXPECT_FALSE(std::filesystem::exists(watch.left));
}

// Its pages are full, so that it is made of a copy. What the disk has of that when the new file gets its name, a power cut would leave.
TEST_F(HBEncryptionTest, NothingInTheClearLiesBesideAnEncryptedFile) {
  struct Watch : FileWatcher {
    explicit Watch(UniversalPath const& file) : path(file) { sWatcher = this; }
    ~Watch() override { WatchedCall::EndWatch(); }
    // Looks at the folder whenever something is flushed once the new file has its name, and adds
    // up the temporary files it finds there.
    int Before(Operation operation, int, std::int64_t, std::size_t&) override {
      if (operation != kFlush || !path.Exists()) return 0;
      isNamed = true;
      for (auto const& entry :
           std::filesystem::directory_iterator(std::filesystem::path(path.StdioPath()).parent_path()))
        copies += entry.path().extension() == ".qntmp";
      return 0;
    }
    void After(Operation, int) override {}
    UniversalPath const path;
    // Shows that a flush was seen after the naming. Without it a count of 0 copies would prove
    // nothing.
    std::atomic<bool> isNamed{false};
    std::atomic<int> copies{0};
  };
  UniversalPath const plain = folder.Get("plain.jkd12");
  {
    HBFile file(plain);
    ASSERT_EQ(file.CreateOpen(), 0);
    HBPosition at(&file, HBKey<2>(5));
    // Filled in order, so the pages are too full to be encrypted as they are.
    for (std::uint32_t i = 1; i <= kValues; ++i) at.Put(HBSerialKey<9>(i), "x", 1);
    ASSERT_EQ(file.Close(), 0);
  }
  unistring const passPhrase = kPassPhrase;
  Watch const watch(path);
  ASSERT_EQ(HBEncryptionHandler::EncryptDecryptFile(plain, nullptr, &path, HBEncryptionInfo(), nullptr,
                                                    HBEncryptionInfo::kPlain, HBEncryptionInfo::kAES256,
                                                    &passPhrase, nullptr, nullptr, false, 4096, 4096),
            0);
  EXPECT_TRUE(watch.isNamed);
  EXPECT_EQ(watch.copies, 0);
}

#ifndef VELMAR_SANITIZED
// Flushing with kFlushInvalidate drops the pages from the cache, so that whatever is read next has
// to come from the disk and be decrypted.
void CreateOutsideTheCache(HBFile& file) {
  HBEncryptionInfo const info = MakeInfo();
  ASSERT_EQ(file.CreateOpen(nullptr, &info), 0);
  Fill(file);
  ASSERT_EQ(HBEngine::sEngine->GetCacheMgr()->FlushFile(&file, kFlushInvalidate), 0);
}

// Others would wait for ever for a page that somebody has begun to read.
TEST_F(HBEncryptionTest, IsReadWithoutMemory) {
  HBFile file(path);
  CreateOutsideTheCache(file);
  std::uint32_t count = 0;
  {
    HBPosition at(&file, HBKey<2>(5));
    char value[1000];
    std::uint32_t size = 0;
    // The position and the buffer are made before this, so that the reads alone go without memory.
    // The block ends before the checks, which may allocate.
    NoMemory const none;
    // Counts what was found without comparing it, since ValueOf would need memory for its text.
    for (std::uint32_t i = 1; i <= kValues; ++i)
      count += at.Get(HBSerialKey<9>(i), value, size, sizeof value) == HBPosition::kLeafNode;
  }
  EXPECT_EQ(count, kValues);
  EXPECT_EQ(file.Close(), 0);
}

// It would be taken for a plain one, and its half-done flush for that of another file.
TEST_F(HBEncryptionTest, LacksNothingAfterAPowerCutWhenItCannotBeReadAtOnce) {
  Answers const answers({kPassPhrase});
  Create();
  HBFile file(path);
  ASSERT_EQ(file.Open(File::kPermissionReadWrite), 0);
  HBEngine::sEngine->GetCacheMgr()->SetFlushDelay(1000);
  HBPosition at(&file, HBKey<2>(5));
  for (std::uint32_t i = 1; i <= kValues; ++i) at.Put(HBSerialKey<9>(i), "new", 3);
  {
    FileFaults faults;
    faults.CutPowerAt(FileFaults::kFlush, 3, 1);  // when pages are taking their places
    // Results are dropped here and at the Close below, as both may fail once the power is gone.
    static_cast<void>(file.Flush());
    EXPECT_TRUE(faults.IsPowerOff());
    static_cast<void>(file.Close());
  }
  {
    FileFaults faults;
    for (int const read : {2, 3}) faults.Fail(FileFaults::kRead, read, EIO);  // of what it is encrypted with
    // An error is the right outcome: with its encryption unread, the file must be neither opened
    // as a plain one nor have its flush discarded.
    EXPECT_NE(file.Open(File::kPermissionReadWrite), 0);
  }
  ASSERT_EQ(file.Open(File::kPermissionReadWrite), 0);
  // The position was used with the file as it was before the power cut, so it starts again at the
  // root.
  at.SetAnchorToRoot(&file);
  EXPECT_EQ(file.Verify(nullptr), 0);
  // All values were overwritten with "new". An old one that still matched would mean that the
  // interrupted flush had been lost.
  EXPECT_EQ(CountValues(file), 0u);
  EXPECT_EQ(file.Close(), 0);
}

// With the handler of an application that has set its own there is no reserve.
TEST_F(HBEncryptionTest, IsReadAgainWhenThereWasNoMemory) {
  HBFile file(path);
  CreateOutsideTheCache(file);
  std::uint32_t count = 0;
  // Adds to the outer count as it goes, so that what was read before an exception still counts.
  auto const readAll = [&] {
    HBPosition at(&file, HBKey<2>(5));
    for (std::uint32_t i = 1; i <= kValues; ++i) count += at.NodeExists(HBSerialKey<9>(i));
  };
  // Without a handler a failed allocation throws std::bad_alloc at once. The former handler is put
  // back below whether or not something was thrown.
  std::new_handler const reserve = std::set_new_handler(nullptr);
  try {
    NoMemory const none;
    readAll();
  } catch (std::bad_alloc const&) {
  }
  std::set_new_handler(reserve);
  // Proves that memory really ran out, and sets the count back to 0 for the second pass. That pass
  // must find every value, including those on the page where the first one broke off.
  EXPECT_LT(std::exchange(count, 0), kValues);
  readAll();
  EXPECT_EQ(count, kValues);
  EXPECT_EQ(file.Close(), 0);
}

// Else it would be closed. The thread has encrypted nothing yet.
TEST_F(HBEncryptionTest, IsWrittenWithoutMemory) {
  HBEncryptionInfo const info = MakeInfo();
  // Not 0 from the start, so that a result which was never set cannot pass for success.
  Error error = -1;
  // A new thread has none of the state that an earlier encryption might have left to the thread of
  // the test.
  std::thread([&] {
    unsigned char block[4096] = {};
    // Made before the other memory is taken away, as it could not be filled afterwards.
    MemoryReserve const reserve;
    NoMemoryBeyondReserve const none;
    error = HBEncryptionHandler::EncryptPage(HBEncryptionInfo::kAES256, block, sizeof block, 1, info);
  }).join();
  EXPECT_EQ(error, 0);
}
#endif

// His changes would go with the file that is replaced.
TEST_F(HBEncryptionTest, NobodyChangesAFileWhileItIsConverted) {
  UniversalPath const plain = folder.Get("plain.jkd12");
  {
    HBFile file(plain);
    ASSERT_EQ(file.CreateOpen(), 0);
    HBPosition at(&file, HBKey<2>(5));
    for (std::uint32_t i = 1; i <= kValues; ++i) at.Put(HBSerialKey<9>(i), "x", 1);  // its pages are full
    ASSERT_EQ(file.Close(), 0);
  }
  struct Other : FileWatcher {
    explicit Other(UniversalPath const& file) : path(file) { sWatcher = this; }
    ~Other() override { WatchedCall::EndWatch(); }
    // Tries to open the file for writing at every write of the conversion, and returns 0 so that
    // the write itself goes on.
    int Before(Operation operation, int, std::int64_t, std::size_t&) override {
      if (operation != kWrite) return 0;
      ++tries;
      successes += File(path).Open(File::kPermissionReadWrite) == 0;
      return 0;
    }
    void After(Operation, int) override {}
    UniversalPath const path;
    std::atomic<int> tries{0};
    std::atomic<int> successes{0};
  };
  unistring const passPhrase = kPassPhrase;
  Other const other(plain);
  EXPECT_EQ(HBEncryptionHandler::EncryptDecryptFile(plain, nullptr, nullptr, HBEncryptionInfo(), nullptr,
                                                    HBEncryptionInfo::kPlain, HBEncryptionInfo::kAES256,
                                                    &passPhrase, nullptr, nullptr, false, 4096, 4096),
            0);
  // At least one attempt must have been made, or the absence of successes would say nothing.
  EXPECT_GT(other.tries, 0);
  EXPECT_EQ(other.successes, 0);
}

// Somebody may put a backup in its place meanwhile.
TEST_F(HBEncryptionTest, AConvertedFileReplacesNoOther) {
  struct Other : FileWatcher {
    explicit Other(std::string const& file) : path(file) {
      // Made before the watch begins, so that just the rename is left to do in the midst of the
      // conversion.
      std::ofstream(path + ".backup") << "restored";
      sWatcher = this;
    }
    ~Other() override { WatchedCall::EndWatch(); }
    int Before(Operation operation, int, std::int64_t, std::size_t&) override {
      // Puts another file at the path with the first write. The exchange lets this happen once; a
      // second rename would throw, as its source is gone by then.
      if (operation == kWrite && !isDone.exchange(true)) std::filesystem::rename(path + ".backup", path);
      return 0;
    }
    void After(Operation, int) override {}
    std::string const path;
    std::atomic<bool> isDone{false};
  };
  UniversalPath const kept = folder.Get("kept.jkd12");
  // An older backup that must survive, because a conversion that fails may not replace it.
  std::ofstream(kept.StdioPath()) << "older";
  for (UniversalPath const* const backup : {static_cast<UniversalPath const*>(nullptr), &kept}) {
    SCOPED_TRACE(backup != nullptr);
    std::filesystem::remove(path.StdioPath());
    ASSERT_NO_FATAL_FAILURE(Create());
    HBEncryptionInfo info;
    {
      // Needed just to get an info with keys. The conversion itself is given no pass phrase.
      Answers const answers({kPassPhrase});
      HBFile file(path);
      ASSERT_EQ(file.Open(File::kPermissionReadWrite), 0);
      info = file.GetEncryptionInfo();
    }
    Other const other(path.StdioPath());
    // The file being converted is no longer the one at the path, so the conversion has to give up
    // and leave the restored file there.
    EXPECT_EQ(HBEncryptionHandler::EncryptDecryptFile(path, backup, nullptr, info, nullptr,
                                                      HBEncryptionInfo::kAES256, HBEncryptionInfo::kPlain,
                                                      nullptr, nullptr, nullptr, false, 4096, 4096),
              kErrorDoesNotExist);
    EXPECT_TRUE(ReadAll(path.StdioPath()) == "restored");
    EXPECT_TRUE(ReadAll(kept.StdioPath()) == "older");
  }
}

// A process that is killed meanwhile leaves a whole file at the path: another one comes there before the former one goes.
TEST_F(HBEncryptionTest, AFileThatIsConvertedIsAlwaysAtItsPath) {
  UniversalPath const plain = folder.Get("plain.jkd12");
  UniversalPath const backup = folder.Get("backup.jkd12");
  {
    HBFile file(plain);
    ASSERT_EQ(file.CreateOpen(), 0);
    ASSERT_EQ(file.Close(), 0);
  }
  int const watch = ::inotify_init1(IN_CLOEXEC);
  // Watched from after the file was made, so that the events are those of the conversion. The
  // kernel queues them, so they can be read when it is over.
  ASSERT_GE(::inotify_add_watch(watch, folder.GetPath().c_str(), IN_MOVE | IN_DELETE), 0);
  unistring const passPhrase = kPassPhrase;
  ASSERT_EQ(HBEncryptionHandler::EncryptDecryptFile(plain, &backup, nullptr, HBEncryptionInfo(), nullptr,
                                                    HBEncryptionInfo::kPlain, HBEncryptionInfo::kAES256,
                                                    &passPhrase, nullptr, nullptr, false, 4096, 4096),
            0);
  // Aligned because the bytes are read as event records.
  alignas(inotify_event) char events[4096];
  ssize_t const size = ::read(watch, events, sizeof events);
  ::close(watch);
  // Stays 0 if the read fails or no event names the file, and the check below then fails.
  std::uint32_t first = 0;
  for (ssize_t at = 0; at < size && first == 0;) {
    auto const& event = *reinterpret_cast<inotify_event const*>(events + at);
    if (std::string_view(event.name) == "plain.jkd12") first = event.mask;
    // Records differ in length: the name follows the fixed part and takes event.len bytes.
    at += static_cast<ssize_t>(sizeof event + event.len);
  }
  // A file moved to the path comes first. Had the former one been moved away or deleted before
  // that, the path would have been empty for a moment.
  EXPECT_EQ(first, std::uint32_t{IN_MOVED_TO});
  EXPECT_TRUE(backup.Exists());
}

// Values change while the file is copied, and now and then it is paused; each round writes the same number into all of them as one change.
TEST_F(HBEncryptionTest, AMirrorIsTheFileAtOneMoment) {
  HBEngine& engine = *HBEngine::sEngine;
  Answers const answers({kPassPhrase});
  for (bool const encrypts : {false, true}) {
    HBEncryptionInfo info = MakeInfo();
    if (encrypts) Create();
    HBFile source(encrypts ? path : folder.Get("plain.jkd12"));
    ASSERT_EQ(encrypts ? source.Open(File::kPermissionReadWrite) : source.CreateOpen(), 0);
    Fill(source);
    HBFile mirror(folder.Get(encrypts ? "mirror2.jkd12" : "mirror1.jkd12"));
    HBEncryptionInfo own;
    // The keys of the source with a new salt, so the mirror can be made without asking for the
    // pass phrase.
    if (encrypts) own.GenerateWithNewSalt(source.GetEncryptionInfo());
    ASSERT_EQ(mirror.CreateOpen(nullptr, encrypts ? &own : nullptr), 0);
    ASSERT_EQ(engine.AddMirrorFile(&source, &mirror), 0);
    // A file that already has a mirror gets no second one, and the mirror is not to be found until
    // mirroring begins.
    EXPECT_EQ(engine.AddMirrorFile(&source, &mirror), -1);
    EXPECT_EQ(engine.FindMirrorFile(&source), nullptr);
    engine.BeginMirroring();
    EXPECT_EQ(engine.FindMirrorFile(&source), &mirror);

    constexpr std::uint32_t kCounters = 500;
    std::atomic<bool> ends{false};
    // Raised at the start of a change, so a value of 2 means that the first change is complete and
    // all counters exist.
    std::atomic<std::uint32_t> round{0};
    std::thread writer([&] {
      HBPosition at(&source, HBKey<2>(6));
      do {
        // Lives for one pass of the loop and joins its 500 writes into one change. Without it a
        // copy could rightly show two numbers at once.
        HBWholeChange const change(&source);
        std::uint32_t const number = ++round;
        for (std::uint32_t i = 1; i <= kCounters; ++i) at.PutSwapped(HBSerialKey<9>(i * 7), number);
      } while (!ends);
    });
    std::thread flusher([&] {
      while (!ends) static_cast<void>(source.Flush());
    });
    std::thread pauser([&] {
      for (; !ends; ::usleep(700)) {
        // Each pause is ended within the same pass, so the thread cannot leave the file paused
        // when it stops.
        EXPECT_EQ(source.Pause(), 0);
        ::usleep(700);
        source.Resume();
      }
    });
    while (round < 2) std::this_thread::yield();  // all counters are there
    Error const error = engine.BackupMirroredFile(&source, encrypts);
    // Mirroring ends while the other threads are still at work on the source.
    engine.EndMirroring();
    ends = true;
    writer.join();
    flusher.join();
    pauser.join();
    // Checked after the joins: a failed ASSERT returns, and destroying a thread that has not been
    // joined would end the whole process.
    ASSERT_EQ(error, 0);
    ASSERT_EQ(mirror.Close(), 0);
    ASSERT_EQ(source.Close(), 0);

    HBFile copy(mirror.GetPath());
    // Has the copy verified while it is opened.
    copy.SetOpeningFlags(HBFile::kOpenForceVerify);
    ASSERT_EQ(copy.Open(File::kPermissionReadWrite), 0);
    EXPECT_EQ(copy.IsEncrypted(), encrypts);
    EXPECT_EQ(CountValues(copy), kValues);
    HBPosition at(&copy, HBKey<2>(6));
    // The number in the first counter is the moment of the copy, and the others must have the
    // same: if it is 40, a single 41 shows a change that was copied in part.
    std::uint32_t moment = 0;
    ASSERT_TRUE(at.GetSwapped(HBSerialKey<9>(7), moment));
    EXPECT_LE(moment, round);
    for (std::uint32_t i = 1; i <= kCounters; ++i) {
      std::uint32_t value = 0;
      ASSERT_TRUE(at.GetSwapped(HBSerialKey<9>(i * 7), value));
      ASSERT_EQ(value, moment);
    }
  }
}

TEST_F(HBEncryptionTest, TheHeaderTellsWhatItMay) {
  Create();
  // No Answers object exists here, so type, hint and shared ID have to be had without a pass
  // phrase.
  HBEncryptionInfoFileReader reader;
  EXPECT_EQ(reader.GetEncryptionType(path), HBEncryptionInfo::kAES256);
  unistring text;
  EXPECT_EQ(reader.GetHint(path, text), 0);
  EXPECT_EQ(text, u"a place");
  EXPECT_EQ(reader.GetSharedID(path, text), 0);
  EXPECT_EQ(text, u"set");
  EXPECT_EQ(reader.GetSharedID(folder.Get("missing"), text), kErrorDoesNotExist);
  // Asked a second time because the first failure must not leave something in the reader that
  // passes for an answer.
  EXPECT_EQ(reader.GetSharedID(folder.Get("missing"), text), kErrorDoesNotExist);

  HBEncryptionInfo info = MakeInfo();
  // Longer than the record has room for: 120 characters are cut to 100, and the 40 of the shared
  // ID to 32.
  info.SetEncryptionHint(unistring(120, u'h'));
  info.SetSharedID(unistring(40, u's'));
  EncryptionInfoRec record;
  info.ToDiskFormat(&record);
  HBEncryptionInfo read;
  read.FromDiskFormat(record);
  EXPECT_EQ(read.GetEncryptionHint(), unistring(100, u'h'));
  EXPECT_EQ(read.GetSharedID(), unistring(32, u's'));
  // The record is enough to tell a right pass phrase from a wrong one. Checking it leaves no keys
  // behind in the info, as the last line shows.
  EXPECT_TRUE(read.CheckEncryptionWithUserKey(kPassPhrase));
  EXPECT_FALSE(read.CheckEncryptionWithUserKey(u""));
  EXPECT_FALSE(read.HasKeys());
}

}  // namespace
}  // namespace Velmar
