#include <fcntl.h>
#include <grp.h>
#include <sys/stat.h>
#include <sys/syscall.h>
#include <sys/xattr.h>
#include <unistd.h>

#include <array>
#include <atomic>
#include <cerrno>
#include <cstdarg>
#include <cstring>
#include <fstream>
#include <functional>
#include <new>
#include <set>
#include <thread>

#include "../files/PassPhrase.h"
#include "../records/TempTable.h"
#include "../support/Bytes.h"
#include "../support/FileFaults.h"
#include "../support/FullDisks.h"
#include "../support/ProgramLocale.h"
#include "Album.h"
#include "DBDamagedFile.h"
#include "DBLibrary.h"
#include "DBLibraryRecoverer.h"
#include "DBLogger.h"
#include "DBRowData.h"
#include "DBTaskKind.h"
#include "DeferredJob.h"
#include "HBEncryptionHandler.h"
#include "HBEncryptionInfo.h"
#include "HBLogFile.h"
#include "support/File.h"
#include "support/MsgQ.h"
#include "support/Task.h"
#include "support/Thread.h"
#include "support/WatchedCall.h"
#include "vaultine/containers/ExternalFile.h"
#include "vaultine/containers/LibraryEntry.h"

// A disk that fails below the folder of the orders' pictures. As systems do, it takes for written what it has not written: here that
// shows as a time long ago.
static std::atomic<bool> gDiskFails{false};
static std::atomic<std::function<void(std::string const& path)>*> gOnSync{nullptr};
extern "C" int fsync(int file) {
  std::error_code failed;
  auto const path = std::filesystem::read_symlink("/proc/self/fd/" + std::to_string(file), failed).string();
  if (auto* const tell = gOnSync.load()) (*tell)(path);
  if (!gDiskFails || path.find("/Orders/") == path.npos) return static_cast<int>(::syscall(SYS_fsync, file));
  timespec const longAgo[2] = {};
  ::futimens(file, longAgo);
  errno = EIO;
  return -1;
}

// A disk as sticks have it: each file has one name from the beginning.
static std::atomic<bool> gFilesHaveOneName{false};
extern "C" int openat(int folder, char const* path, int flags, ...) {
  va_list rest;
  va_start(rest, flags);
  int const rights = (flags & (O_CREAT | O_TMPFILE)) != 0 ? va_arg(rest, int) : 0;
  va_end(rest);
  if (!gFilesHaveOneName || (flags & O_TMPFILE) != O_TMPFILE)
    return static_cast<int>(::syscall(SYS_openat, folder, path, flags, rights));
  errno = EOPNOTSUPP;
  return -1;
}
extern "C" int linkat(int folder, char const* path, int toFolder, char const* name, int flags) noexcept {
  if (!gFilesHaveOneName) return static_cast<int>(::syscall(SYS_linkat, folder, path, toFolder, name, flags));
  errno = EPERM;
  return -1;
}

// Disks of networks call users by other numbers than this machine does.
static std::atomic<bool> gHasOtherNumber{false};
extern "C" uid_t geteuid() noexcept {
  return gHasOtherNumber ? 4321 : static_cast<uid_t>(::syscall(SYS_geteuid));
}

namespace Velmar {

namespace {

using Files = std::vector<std::string>;

class DBContainersTest : public Album {
protected:
  void SetType(char16_t const* name, DBDataType type) {
    ChangeField(name, [type](DBField& field) { field.SetDataType(type); });
  }
  // A value that has its data from a file.
  static DBData MakeValue(UniversalPath const& path) {
    DBData value;
    value.Clear(kDataContainer);
    auto const source = std::make_shared<File>(path);
    EXPECT_EQ(source->Open(File::kPermissionRead), 0);
    EXPECT_EQ(value.GetBinaryData(true).Add(QuadChar::kType_FILE).Reset(new FileBackedIStream(source, 4096)),
              0);
    return value;
  }
};

}  // namespace

TEST_F(DBContainersTest, OnePictureIsOneEntryWhoeverHasIt) {
  std::string const photo = Noise(300000, 1);
  HBSerialKey<9> const first = AddPicture(u"Inside", photo);
  HBSerialKey<9> const second = AddPicture(u"Inside", photo);
  EXPECT_EQ(GetCounts(), "2");
  {
    DBTransaction transaction;
    DBRecordCursor const source(*file, orders, first);
    DBRecordCursor copy(*file, orders);
    ASSERT_EQ(copy.Create(transaction, &source), 0);
    EXPECT_EQ(GetPicture(copy, u"Inside"), photo);
    ASSERT_EQ(transaction.Commit(), 0);
  }
  EXPECT_EQ(GetCounts(), "3");
  {  // nothing of this lasts
    DBTransaction transaction;
    DBRecordCursor cursor(*file, orders, first);
    ASSERT_EQ(PutPicture(cursor, transaction, u"Inside", Noise(5000, 2)), 0);
    EXPECT_EQ(GetPicture(cursor, u"Inside"), Noise(5000, 2));
    EXPECT_EQ(GetCounts(), "3 0");
    transaction.Abort();
  }
  EXPECT_EQ(GetCounts(), "3");
  DBData kept;
  ASSERT_EQ(GetValue(DBRecordCursor(*file, orders, first), u"Inside", kept), 0);
  {
    DBTransaction transaction;
    DBRecordCursor cursor(*file, orders);
    while (cursor.GetNext()) ASSERT_EQ(cursor.Delete(transaction), 0);
    ASSERT_EQ(transaction.Commit(), 0);
  }
  EXPECT_EQ(GetCounts(), "0");  // it is still in our hands
  EXPECT_EQ(Content(kept), photo);
  kept.Clear(kDataText);
  kept = DBData();
  EXPECT_EQ(GetCounts(), "");
  static_cast<void>(second);
}

TEST_F(DBContainersTest, WhatIsChangedInAValueIsStored) {
  for (char16_t const* const name : {u"Inside", u"Secure", u"Open"}) {
    DBRecordCursor cursor(*file, orders, AddPicture(name, "a letter"));
    DBData value;
    ASSERT_EQ(GetValue(cursor, name, value), 0);
    ByteBuffer* data = nullptr;
    ASSERT_EQ(value.GetBinaryData().GetData(QuadChar::kType_main, data), 0);
    ASSERT_EQ(data->Append(", signed", 8), 0);
    DBTransaction transaction;
    ASSERT_EQ(PutValue(cursor, transaction, name, value), 0);
    ASSERT_EQ(transaction.Commit(), 0);
    EXPECT_EQ(GetPicture(cursor, name), "a letter, signed");
  }
}

// As with records, the disk can have lost the last write to the page of their counter.
TEST_F(DBContainersTest, NewPicturesTakeNoOthersPlaceWhenTheirCounterIsOld) {
  HBSerialKey<9> const first = AddPicture(u"Inside", Noise(5000, 1));
  HBSerialKey<9> const second = AddPicture(u"Inside", Noise(5000, 2));
  HBPosition(file->GetMainFile(), LibraryEntry::GetIndexPath(orders)).Delete(KSerNum);
  HBSerialKey<9> const third = AddPicture(u"Inside", Noise(5000, 3));
  unsigned seed = 0;
  for (HBSerialKey<9> const& row : {first, second, third})
    EXPECT_EQ(GetPicture(DBRecordCursor(*file, orders, row), u"Inside"), Noise(5000, ++seed)) << seed;
}

TEST_F(DBContainersTest, AfterTheLastKeyThereIsNoFurtherPicture) {
  HBFile* const main = file->GetMainFile();
  LibraryEntry::Key const last(~std::uint64_t{0});
  AddPicture(u"Inside", Noise(5000, 1));
  HBPosition(main, LibraryEntry::GetIndexPath(orders)).Put(KSerNum, LibraryEntry::Key(last.GetValue() - 1));
  HBSerialKey<9> const row = AddPicture(u"Inside", Noise(5000, 2));
  EXPECT_EQ(LibraryEntry::GetAll(main, orders).back(), last);
  {
    DBTransaction transaction;
    DBRecordCursor cursor(*file, orders);
    ASSERT_EQ(cursor.Create(transaction), 0);
    for (char16_t const* const field : {u"Inside", u"Open"})
      EXPECT_EQ(PutPicture(cursor, transaction, field, Noise(5000, 3)), kErrorOutOfRange);
    EXPECT_EQ(PutPicture(cursor, transaction, u"Inside", Noise(5000, 1)), 0) << "one that is there";
    ASSERT_EQ(transaction.Commit(), 0);
  }
  EXPECT_EQ(GetPicture(DBRecordCursor(*file, orders, row), u"Inside"), Noise(5000, 2));
  EXPECT_EQ(GetCounts(), "2 1");
  EXPECT_EQ(GetFiles(), Files());
}

// Who knows which picture will come may have put one with the same digest.
TEST_F(DBContainersTest, NoOtherPictureTakesItsPlace) {
  std::string const photo = Noise(5000, 1);
  for (char16_t const* const field : {u"Inside", u"Open", u"Secure"}) {
    DBBinaryData real;
    UniversalPath path;
    path.SetName(u"photo.jpg");
    ASSERT_EQ(real.GenerateFNAM(path, kType_Image), 0);
    ASSERT_EQ(real.Add(QuadChar::kType_JPEG).Set(photo.data(), photo.size()), 0);
    DBData value;
    value.Clear(kDataContainer);
    DBBinaryData& forged = value.GetBinaryData(true);
    std::string all;
    for (std::int32_t i = 0; i < real.GetCount(); ++i) {
      ByteBuffer* data = nullptr;
      ASSERT_EQ(real.GetData(i, data), 0);
      std::string bytes(data->GetSize(), '\0');
      ASSERT_EQ(data->Get(0, bytes.size(), bytes.data()), 0);
      HBKey<5> const type = DBBinaryData::MakeDataKey(real.GetType(i));
      if (i != 0) all.append(reinterpret_cast<char const*>(type.GetKeyString()) + 2, 4);
      all += bytes;
    }
    ASSERT_EQ(forged.Add(real.GetType(0)).Set(all.data(), all.size()), 0);
    ASSERT_TRUE(DBBinaryData::IsEqual(real, forged));
    DBTransaction transaction;
    DBRecordCursor cursor(*file, orders);
    ASSERT_EQ(cursor.Create(transaction), 0);
    ASSERT_EQ(PutValue(cursor, transaction, field, value), 0);
    ASSERT_EQ(transaction.Commit(), 0);
    EXPECT_EQ(GetPicture(DBRecordCursor(*file, orders, AddPicture(field, photo)), field), photo);
  }
}

// Whoever brings a file into a record may meet another program that writes it. What is stored then must not pass for what the file
// was before.
TEST_F(DBContainersTest, AFileThatIsWrittenMeanwhileIsNoOthersPicture) {
  TestFolder folder;
  UniversalPath const path = folder.Get("scan.bin");
  std::string const name = path.StdioPath();
  // Writes the file when somebody begins to read it for the second time: the first one has made the digest.
  struct Writer final : FileWatcher {
    int Before(Operation operation, int descriptor, std::int64_t offset, std::size_t&) override {
      struct stat its {};
      struct stat wanted {};
      if (operation != kRead || offset != 0 || ::fstat(descriptor, &its) != 0 ||
          ::stat(path.c_str(), &wanted) != 0 || its.st_ino != wanted.st_ino || ++begins != 2)
        return 0;
      std::ofstream(path, std::ios::binary | std::ios::in) << bytes;
      return 0;
    }
    void After(Operation, int) override {}
    std::string path;
    std::string bytes;
    int begins = 0;
  };
  auto const add = [&](char16_t const* field, DBData& value) {
    DBTransaction transaction;
    DBRecordCursor cursor(*file, orders);
    EXPECT_EQ(cursor.Create(transaction), 0);
    EXPECT_EQ(PutValue(cursor, transaction, field, value), 0);
    EXPECT_EQ(transaction.Commit(), 0);
    DBData stored;
    ByteBuffer content;
    EXPECT_EQ(GetValue(cursor, field, stored), 0);
    EXPECT_EQ(stored.GetBinaryData().GetContent(content), 0);
    std::string_view bytes;
    EXPECT_EQ(content.GetWhole(bytes), 0);
    return std::string(bytes);
  };
  unsigned seed = 0;
  for (char16_t const* const field : {u"Inside", u"Open", u"Secure"}) {
    for (std::size_t const size : {std::size_t{5000}, std::size_t{2} << 20}) {
      std::string const former = Noise(size, ++seed);
      std::string const newer = Noise(size, ++seed);
      std::ofstream(name, std::ios::binary) << former;
      std::filesystem::last_write_time(name, std::filesystem::file_time_type::clock::now() -
                                                 std::chrono::hours(1));  // as files mostly are
      DBData value = MakeValue(path);
      if (size == 5000) {  // somebody has asked for the digest long ago
        CRC digest;
        ASSERT_EQ(value.GetBinaryData().GetCRC(digest), 0);
        std::ofstream(name, std::ios::binary | std::ios::in) << newer;
        EXPECT_TRUE(add(field, value) == newer);
      } else {
        Writer writer;
        writer.path = name;
        writer.bytes = newer;
        FileWatcher::sWatcher = &writer;
        std::string const stored = add(field, value);
        WatchedCall::EndWatch();
        EXPECT_GE(writer.begins, 2);
        EXPECT_TRUE(stored == newer);
      }
      std::ofstream(name, std::ios::binary | std::ios::in) << former;
      value = MakeValue(path);
      EXPECT_TRUE(add(field, value) == former);
    }
  }
}

TEST_F(DBContainersTest, WhatSomebodyHasDeletedIsNotCopied) {
  HBSerialKey<9> const row = AddPicture(u"Inside", Noise(5000, 1));
  ASSERT_EQ(file->SetShareable(true), 0);
  DBRecordCursor const source(*file, orders, row);
  EXPECT_EQ(GetPicture(source, u"Inside").size(), 5000u);
  {
    DBSession other;
    std::shared_ptr<DBFileUser> user;
    ASSERT_EQ(other.OpenFileUser(user, engine.GetPath()), 0);
    DBTransaction transaction;
    ASSERT_EQ(DBRecordCursor(*user, orders, row).Delete(transaction), 0);
    ASSERT_EQ(transaction.Commit(), 0);
  }
  DBTransaction transaction;
  DBRecordCursor copy(*file, orders);
  EXPECT_EQ(copy.Create(transaction, &source), kErrorNoRecord);
}

TEST_F(DBContainersTest, EachFieldKeepsItWhereItWantsIt) {
  std::string const photo = Noise(1500000, 1);
  HBSerialKey<9> const row = AddPicture(u"Inside", photo);
  EXPECT_EQ(GetFiles(), Files());
  auto const getPlaces = [&] {
    bool inFile = false, open = false, encrypted = false;
    file->HasContainerDataStorageTypes(inFile, open, encrypted, false);
    return std::array{inFile, open, encrypted};
  };
  EXPECT_EQ(getPlaces(), (std::array{true, false, false}));
  {
    DBTransaction transaction;
    DBRecordCursor cursor(*file, orders, row);
    DBData value;
    ASSERT_EQ(GetValue(cursor, u"Inside", value), 0);
    ASSERT_EQ(PutValue(cursor, transaction, u"Open", value), 0);
    ASSERT_EQ(GetValue(cursor, u"Open", value), 0);
    ASSERT_EQ(PutValue(cursor, transaction, u"Secure", value), 0);
    ASSERT_EQ(transaction.Commit(), 0);
  }
  EXPECT_EQ(GetCounts(), "1 1 1");
  EXPECT_EQ(getPlaces(), (std::array{true, true, true}));
  Files const files = GetFiles();
  ASSERT_EQ(files.size(), 2u);
  EXPECT_EQ(files[0], "Orders/Open/photo.jpg");
  EXPECT_EQ(files[1].substr(0, 7), "Secure/");
  std::string bytes;
  ASSERT_EQ(ReadWholeFile(engine.GetPath("Shop/" + files[0]), bytes), 0);
  EXPECT_EQ(bytes, photo);
  ASSERT_EQ(ReadWholeFile(engine.GetPath("Shop/" + files[1]), bytes), 0);
  EXPECT_EQ(bytes.size(), photo.size() / 16 * 16 + 16);
  EXPECT_NE(bytes.substr(0, 100), photo.substr(0, 100));

  Reopen();
  {
    DBRecordCursor const cursor(*file, orders, row);
    for (char16_t const* name : {u"Inside", u"Open", u"Secure"}) {
      DBData value;
      ASSERT_EQ(GetValue(cursor, name, value), 0);
      DBBinaryData& container = value.GetBinaryData();
      EXPECT_TRUE(container.IsFullyUnloaded());
      EXPECT_EQ(container.GetMasterSize(), photo.size());
      EXPECT_EQ(container.VerifyRemoteContainer(true), 0);
      char tail[10];  // without reading what comes before
      ASSERT_EQ(container.GetData(container.GetIndex(QuadChar::kType_JPEG), 1499990, 10, tail), 0);
      EXPECT_EQ(std::string(tail, 10), photo.substr(1499990));
      EXPECT_EQ(Content(value), photo);
    }
  }
  Delete(row);
  EXPECT_EQ(GetCounts(), "");
  EXPECT_EQ(getPlaces(), (std::array{false, false, false}));
  EXPECT_EQ(GetFiles(), Files());
}

// Values are used again, and what somebody has said of one holds for his.
TEST_F(DBContainersTest, NobodysPictureStaysWhereAnotherWasToStay) {
  HBSerialKey<9> const row = AddPicture(u"Inside", Noise(5000, 1));
  { DBTempDataPtr()->GetBinaryData(true).SetReuseLibraryObject(true); }
  DBTransaction transaction;
  DBRecordCursor order(*file, orders, row);
  {
    DBTempDataPtr value;
    ASSERT_EQ(GetValue(order, u"Inside", *value), 0);
    ASSERT_EQ(PutValue(order, transaction, u"Secure", *value), 0);
  }
  ASSERT_EQ(transaction.Commit(), 0);
  DBData stored;
  ASSERT_EQ(GetValue(order, u"Secure", stored), 0);
  EXPECT_EQ(stored.GetBinaryData().GetRCType(), DBBinaryData::kSecureStorage);
}

TEST_F(DBContainersTest, FilesOfOneNameDoNotMeet) {
  HBSerialKey<9> const first = AddPicture(u"Open", "one");
  HBSerialKey<9> const second = AddPicture(u"Open", "two");
  Files const files = GetFiles();
  ASSERT_EQ(files.size(), 2u);
  EXPECT_EQ(files[0].size(), files[1].size() + 32);
  EXPECT_EQ(GetPicture(DBRecordCursor(*file, orders, first), u"Open"), "one");
  EXPECT_EQ(GetPicture(DBRecordCursor(*file, orders, second), u"Open"), "two");

  // What somebody has changed there is his.
  ASSERT_EQ(ReplaceWholeFile(engine.GetPath("Shop/Orders/Open/photo.jpg"), "his"), 0);
  Delete(first);
  Delete(second);
  EXPECT_EQ(GetCounts(), "");
  EXPECT_EQ(GetFiles(), Files{"Orders/Open/photo.jpg"});
}

TEST_F(DBContainersTest, DisksWhereFilesHaveOneNameWillDo) {
  gFilesHaveOneName = true;
  HBSerialKey<9> const first = AddPicture(u"Open", "one");
  HBSerialKey<9> const second = AddPicture(u"Open", "two");
  gFilesHaveOneName = false;
  EXPECT_EQ(GetPicture(DBRecordCursor(*file, orders, first), u"Open"), "one");
  EXPECT_EQ(GetPicture(DBRecordCursor(*file, orders, second), u"Open"), "two");
  EXPECT_EQ(GetFiles().size(), 2u);
}

// A record whose file was lost has none, rather than that of the next picture with its name.
TEST_F(DBContainersTest, LostFilesAreNoOthers) {
  HBSerialKey<9> const first = AddPicture(u"Open", "one");
  std::string const path = GetFolder() + "/" + GetFiles().at(0);
  std::filesystem::remove(path);
  HBSerialKey<9> const second = AddPicture(u"Open", "two");
  ASSERT_TRUE(std::filesystem::exists(path));
  EXPECT_EQ(GetPicture(DBRecordCursor(*file, orders, first), u"Open"), "none");
  EXPECT_EQ(GetPicture(DBRecordCursor(*file, orders, second), u"Open"), "two");
  HBSerialKey<9> const third = AddPicture(u"Open", "one");
  EXPECT_EQ(GetPicture(DBRecordCursor(*file, orders, first), u"Open"), "one");
  // What somebody puts there himself is the picture.
  std::string const other =
      GetFolder() + "/" + (GetFiles()[0] == "Orders/Open/photo.jpg" ? GetFiles()[1] : GetFiles()[0]);
  std::filesystem::remove(other);
  std::filesystem::create_hard_link(path, other);
  EXPECT_EQ(GetPicture(DBRecordCursor(*file, orders, third), u"Open"), "two");
}

TEST_F(DBContainersTest, LostFilesComeBackWithTheirContent) {
  for (char16_t const* name : {u"Open", u"Secure"}) {
    SCOPED_TRACE(unistring(name).ToUTF8());
    std::string const photo = Noise(5000, *name);
    HBSerialKey<9> const first = AddPicture(name, photo);
    ASSERT_EQ(GetFiles().size(), 1u);
    std::filesystem::remove(GetFolder() + "/" + GetFiles()[0]);
    EXPECT_EQ(GetPicture(DBRecordCursor(*file, orders, first), name), "none");
    HBSerialKey<9> const second = AddPicture(name, photo);
    EXPECT_EQ(GetCounts(), "2");
    EXPECT_EQ(GetPicture(DBRecordCursor(*file, orders, first), name), photo);
    // A changed file in an open folder is its author's.
    ASSERT_EQ(ReplaceWholeFile(UniversalPath(unistring::FromUTF8(GetFolder() + "/" + GetFiles()[0])), "x"),
              0);
    Delete(AddPicture(name, photo));
    EXPECT_EQ(GetPicture(DBRecordCursor(*file, orders, first), name), photo);
    EXPECT_EQ(GetFiles().size(), name == std::u16string_view(u"Open") ? 2u : 1u);
    if (GetFiles().size() == 2) std::filesystem::remove(GetFolder() + "/" + GetFiles()[1]);
    Delete(first);
    Delete(second);
    EXPECT_EQ(GetCounts(), "");
    EXPECT_EQ(GetFiles(), Files());
  }
}

// Somebody can make two documents with one digest: the second one is no other's, and the first stays what it was.
TEST_F(DBContainersTest, WhatHasTheDigestOfAnotherIsItself) {
  for (char16_t const* name : {u"Inside", u"Open", u"Secure"}) {
    SCOPED_TRACE(unistring(name).ToUTF8());
    std::string const contract = Noise(5000, 1);
    std::string const forged = Noise(5000, 2);
    DBData value;
    HBSerialKey<9> const model = AddPicture(name, forged);
    ASSERT_EQ(GetValue(DBRecordCursor(*file, orders, model), name, value), 0);
    CRC const digest = value.GetBinaryData().GetStored()->GetCRC();
    value = DBData();
    Delete(model);
    ASSERT_EQ(GetCounts(), "");

    HBSerialKey<9> const first = AddPicture(name, contract);
    ASSERT_EQ(GetValue(DBRecordCursor(*file, orders, first), name, value), 0);
    HBSerialKey<5> const entry = value.GetBinaryData().GetKey();
    HBKey<255> same = LibraryEntry::GetIndexPath(orders);
    same.Append(KGlobal, HBKey<17>(digest.GetBytes(), CRC::kSize));
    HBPosition(file->GetMainFile(), same).Put(entry, nullptr, 0);
    value = DBData();

    bool const isOutside = name != std::u16string_view(u"Inside");
    if (isOutside)
      std::filesystem::remove(GetFolder() + "/" + GetFiles().at(0));  // nobody can look at it then
    HBSerialKey<9> const second = AddPicture(name, forged);
    EXPECT_EQ(GetPicture(DBRecordCursor(*file, orders, first), name), isOutside ? "none" : contract);
    AddPicture(name, contract);
    AddPicture(name, forged);
    EXPECT_EQ(GetPicture(DBRecordCursor(*file, orders, first), name), contract);
    EXPECT_EQ(GetPicture(DBRecordCursor(*file, orders, second), name), forged);
    EXPECT_EQ(GetCounts(), "2 2");
    ASSERT_EQ(GetValue(DBRecordCursor(*file, orders, second), name, value), 0);
    HBSerialKey<5> found;
    EXPECT_TRUE(DBLibrary(*file, orders).Lookup(value.GetBinaryData(), found));
    EXPECT_EQ(found, value.GetBinaryData().GetKey());
    value = DBData();

    DBTransaction transaction;
    DBRecordCursor cursor(*file, orders);
    while (cursor.GetNext()) ASSERT_EQ(cursor.Delete(transaction), 0);
    ASSERT_EQ(transaction.Commit(), 0);
    EXPECT_EQ(GetCounts(), "");
  }
}

// The disk of a paused file may still need them. They go with the closing, or with the opening after a power cut.
TEST_F(DBContainersTest, DamagedFilesGoAlsoWhenTheirFileIsPaused) {
  std::string const photo = Noise(5000, 1);
  FileFaults faults;
  for (bool const isCut : {false, true}) {
    SCOPED_TRACE(isCut);
    AddPicture(u"Secure", photo);
    std::string const damaged = GetFolder() + "/" + GetFiles().at(0);
    ASSERT_EQ(ReplaceWholeFile(UniversalPath(unistring::FromUTF8(damaged)), "x"), 0);
    ASSERT_EQ(file->Pause(kDBLockNone, 0), 0);
    HBSerialKey<9> const row = AddPicture(u"Secure", photo);
    EXPECT_EQ(GetFiles().size(), 2u);
    EXPECT_EQ(file->Resume(), 0);
    ASSERT_EQ(file->GetMainFile()->Flush(), 0);
    if (isCut) faults.CutPower();
    EXPECT_EQ(session.CloseFileUser(file) != 0, isCut);
    file.reset();
    faults.RestorePower();
    ASSERT_EQ(session.OpenFileUser(file, engine.GetPath()), 0);
    EXPECT_EQ(GetFiles().size(), 1u);
    EXPECT_EQ(GetPicture(DBRecordCursor(*file, orders, row), u"Secure"), photo);
  }
}

// Keys for guests' pictures are on the disk before they have them; whoever pauses the file brings them there, too.
TEST_F(DBContainersTest, GuestsGetTheirKeysWhileSomebodyPausesTheFile) {
  std::atomic<bool> isOver{false};
  std::jthread pausing([&] {
    for (std::uint32_t i = 0; !isOver; ++i) {
      ASSERT_EQ(file->Pause(kDBLockNone, 0), 0);
      HBPosition(file->GetMainFile(), orders).PutSwapped(HBKey<2>(0x77), i);
      ASSERT_EQ(file->Resume(), 0);
    }
  });
  std::set<int> errors;
  for (std::uint64_t table = 200; table < 4000; ++table)
    errors.insert(LibraryEntry::Reserve(file->GetMainFile(), HBSerialKey<5>(table)).GetCode());
  isOver = true;
  EXPECT_EQ(errors, std::set{0});
}

// A disk that can't be read for a moment doesn't make a picture somebody else's.
TEST_F(DBContainersTest, UnreadableFilesGoLater) {
  ProgramLocale const locale;
  struct Unreadable final : FileWatcher {
    explicit Unreadable(int times) : left(times) { sWatcher = this; }
    ~Unreadable() override { WatchedCall::EndWatch(); }
    int Before(Operation operation, int descriptor, std::int64_t, std::size_t&) override {
      std::error_code failed;
      std::filesystem::path const link = "/proc/self/fd/" + std::to_string(descriptor);
      bool const isPicture = std::filesystem::read_symlink(link, failed).extension() == ".jpg";
      return operation == kRead && isPicture && left-- > 0 ? EIO : 0;
    }
    void After(Operation, int) override {}
    std::atomic<int> left;
  };
  HBSerialKey<9> const row = AddPicture(u"Open", "photo");
  {
    Unreadable const disk(1);
    Delete(AddPicture(u"Open", "photo"));  // which writes it anew
    EXPECT_LE(disk.left, 0);
  }
  EXPECT_EQ(GetFiles().size(), 1u);
  EXPECT_EQ(GetPicture(DBRecordCursor(*file, orders, row), u"Open"), "photo");
  {
    Unreadable const disk(1000);
    Delete(row);
    EXPECT_EQ(GetCounts(), "0");
  }
  EXPECT_EQ(GetFiles().size(), 1u);
  Reopen();
  EXPECT_EQ(GetCounts(), "");
  EXPECT_EQ(GetFiles(), Files());
}

// A kill may part an entry from its file. Then another one has the same bytes under the same name.
TEST_F(DBContainersTest, WhoGoesWithoutHisFileTakesNobodyElses) {
  ProgramLocale const locale;
  static std::vector<std::unique_ptr<DeferredJob>> jobs;
  DBSession::SetJobQueue([](std::unique_ptr<DeferredJob> job) {
    jobs.push_back(std::move(job));
    return true;
  });
  Delete(AddPicture(u"Open", "photo"));
  std::filesystem::remove(GetFolder() + "/" + GetFiles().at(0));
  Reopen();
  DBTransaction transaction;
  DBRecordCursor cursor(*file, orders);
  ASSERT_EQ(cursor.Create(transaction), 0);
  DBData value;
  value.Clear(kDataContainer);
  DBBinaryData& container = value.GetBinaryData(true);
  UniversalPath name;
  name.SetName(u"photo.jpg");
  ASSERT_EQ(container.GenerateFNAM(name, kType_Image), 0);
  ASSERT_EQ(container.Add(QuadChar::kType_JPEG, 5, "photo"), 0);
  ASSERT_EQ(container.AddSignature(), 0);
  ASSERT_EQ(PutValue(cursor, transaction, u"Open", value), 0);
  ASSERT_EQ(transaction.Commit(), 0);
  DBSession::SetJobQueue(nullptr);
  for (auto& job : std::exchange(jobs, {})) DBSession::PerformDeferredJob(std::move(job));
  EXPECT_EQ(GetCounts(), "1");
  EXPECT_EQ(GetPicture(cursor, u"Open"), "photo");

  // So it is when somebody has lost the file.
  std::filesystem::remove(GetFolder() + "/" + GetFiles().at(0));
  HBSerialKey<9> const other = AddPicture(u"Open", "photo");
  container.RemoveAll();  // which has it in its hands
  Delete(cursor.GetRowKey());
  EXPECT_EQ(GetCounts(), "1");
  EXPECT_EQ(GetPicture(DBRecordCursor(*file, orders, other), u"Open"), "photo");
}

TEST_F(DBContainersTest, WhoClosesTheFileTakesTheLastPicturesAlong) {
  static std::vector<std::unique_ptr<DeferredJob>> jobs;
  HBSerialKey<9> const row = AddPicture(u"Open", "photo");
  DBSession::SetJobQueue([](std::unique_ptr<DeferredJob> job) {
    jobs.push_back(std::move(job));
    return true;
  });
  Delete(row);
  EXPECT_EQ(GetFiles().size(), 1u);
  EXPECT_EQ(session.CloseFileUser(file), 0);
  EXPECT_EQ(GetFiles(), Files());
  DBSession::SetJobQueue(nullptr);
  jobs.clear();
}

// The disk may learn of a deletion later than of all that follows. Without its entry nobody would delete the file again.
TEST_F(DBContainersTest, EntriesStayUntilTheDiskHasNoFileOfTheirs) {
  std::size_t entries = 0;
  HBSerialKey<9> const row = AddPicture(u"Open", "photo");
  std::function<void(std::string const&)> look = [&](std::string const& path) {
    if (path.ends_with("/Orders/Open") && GetFiles().empty())
      entries = LibraryEntry::GetAll(file->GetMainFile(), orders).size();
  };
  gOnSync = &look;
  Delete(row);
  EXPECT_EQ(GetCounts(), "");
  gOnSync = nullptr;
  EXPECT_EQ(entries, 1u);
}

TEST_F(DBContainersTest, ACopyLeavesTheOriginalsFilesAlone) {
  std::string const photo = Noise(5000, 1);
  HBSerialKey<9> const row = AddPicture(u"Open", photo);
  ASSERT_EQ(session.CloseFileUser(file), 0);
  std::string const original = engine.GetPath().StdioPath();
  std::filesystem::copy_file(original, original + ".other");
  std::filesystem::rename(original, original + ".first");
  std::filesystem::rename(original + ".other", original);
  ASSERT_EQ(session.OpenFileUser(file, engine.GetPath()), 0);
  EXPECT_EQ(GetPicture(DBRecordCursor(*file, orders, row), u"Open"), photo);
  Delete(row);
  EXPECT_EQ(GetCounts(), "");
  EXPECT_EQ(GetFiles().size(), 1u);
  // Its own ones go.
  Delete(AddPicture(u"Open", "another"));
  EXPECT_EQ(GetCounts(), "");
  EXPECT_EQ(GetFiles().size(), 1u);
}

// Another program copies the folder while somebody works in the database, and the list comes last.
TEST_F(DBContainersTest, ACopyOfTheOpenFolderLeavesTheOriginalsFilesAlone) {
  std::filesystem::path const place = engine.GetPath().StdioPath();
  std::filesystem::path const copy = place.parent_path() / "copy";
  std::filesystem::create_directory(copy);
  AddPicture(u"Open", "former");
  ASSERT_EQ(file->GetMainFile()->Flush(), 0);
  std::filesystem::copy_file(place, copy / place.filename());
  AddPicture(u"Open", "latest", u"latest.jpg");
  std::filesystem::copy_file(place.string() + ".outside", copy / (place.filename().string() + ".outside"));
  Files const files = GetFiles();
  ASSERT_EQ(files.size(), 2u);
  std::shared_ptr<DBFileUser> copied;
  ASSERT_EQ(session.OpenFileUser(copied, engine.GetPath("copy/Shop.jkd12")), 0);
  ContainerStore::Begin(*copied);
  EXPECT_EQ(GetFiles(), files);
}

// What came into the database since has files of the same names, encrypted ones also with the same picture.
TEST_F(DBContainersTest, ABackupShowsNoLaterPictures) {
  namespace fs = std::filesystem;
  std::string const photo = Noise(5000, 1);
  std::string const place = engine.GetPath().StdioPath();
  HBSerialKey<9> const open = AddPicture(u"Open", photo);
  HBSerialKey<9> const secure = AddPicture(u"Secure", photo);
  Files const files = GetFiles();
  ASSERT_EQ(file->Copy(engine.GetPath("Backup.jkd12")), 0);
  Delete(open);
  Delete(secure);
  EXPECT_EQ(GetCounts(), "");
  HBSerialKey<9> const later = AddPicture(u"Open", "another");
  AddPicture(u"Secure", photo);
  ASSERT_EQ(GetFiles(), files);
  ASSERT_EQ(session.CloseFileUser(file), 0);
  fs::rename(place, place + ".live");
  fs::rename(engine.GetPath("Backup.jkd12").StdioPath(), place);
  ASSERT_EQ(session.OpenFileUser(file, engine.GetPath()), 0);
  for (bool const hasItsOwn : {false, true}) {  // under the same numbers
    SCOPED_TRACE(hasItsOwn);
    if (hasItsOwn) {
      AddPicture(u"Open", "new");
      AddPicture(u"Secure", "new");
    }
    EXPECT_EQ(GetPicture(DBRecordCursor(*file, orders, open), u"Open"), "none");
    EXPECT_EQ(GetPicture(DBRecordCursor(*file, orders, secure), u"Secure"), "none");
  }
  Delete(open);
  Delete(secure);
  EXPECT_EQ(GetCounts(), "1 1");
  ASSERT_EQ(session.CloseFileUser(file), 0);
  fs::rename(place + ".live", place);
  ASSERT_EQ(session.OpenFileUser(file, engine.GetPath()), 0);
  EXPECT_EQ(GetPicture(DBRecordCursor(*file, orders, later), u"Open"), "another");
}

// Two copies go on by themselves, and give the same numbers to what is new. One is then put in the place of the other, without its folder.
TEST_F(DBContainersTest, ADatabaseShowsNoPicturesOfItsCopies) {
  namespace fs = std::filesystem;
  UniversalPath const away = engine.GetPath("Away/Shop.jkd12");
  fs::create_directory(engine.GetPath("Away").StdioPath());
  HBSerialKey<9> const old = AddPicture(u"Open", "common");
  ASSERT_EQ(file->Copy(away), 0);
  HBSerialKey<9> const open = AddPicture(u"Open", "the office's", u"new.jpg");
  HBSerialKey<9> const secure = AddPicture(u"Secure", "the same");
  Files const files = GetFiles();
  ASSERT_EQ(session.CloseFileUser(file), 0);
  ASSERT_EQ(session.OpenFileUser(file, away), 0);
  ASSERT_EQ(AddPicture(u"Open", "the laptop's", u"new.jpg"), open);
  ASSERT_EQ(AddPicture(u"Secure", "the same"), secure);
  ASSERT_EQ(session.CloseFileUser(file), 0);
  fs::rename(away.StdioPath(), engine.GetPath().StdioPath());
  ASSERT_EQ(session.OpenFileUser(file, engine.GetPath()), 0);
  EXPECT_EQ(GetPicture(DBRecordCursor(*file, orders, old), u"Open"), "common");
  EXPECT_EQ(GetPicture(DBRecordCursor(*file, orders, open), u"Open"), "none");
  EXPECT_EQ(GetPicture(DBRecordCursor(*file, orders, secure), u"Secure"), "none");
  EXPECT_EQ(GetFiles(), files);
}

// The disk may take minutes for the copy. Killed then, the database has a list of pictures that the backup at its place doesn't know.
TEST_F(DBContainersTest, ABackupDeletesNoPicturesThatCameWhileItWasFinished) {
  struct Finishing final : TaskHandler {
    explicit Finishing(std::function<void()> work) : put(std::move(work)) {
      Thread::CurrentThread()->SetTaskHandler(this);
    }
    ~Finishing() override { Thread::CurrentThread()->SetTaskHandler(nullptr); }
    void End(Task& task) override {
      if (task.GetKind() == kCopying) put();
    }
    std::function<void()> const put;
  };
  std::string const place = engine.GetPath().StdioPath();
  UniversalPath const list = engine.GetPath("Shop.jkd12.outside");
  AddPicture(u"Open", "former");
  {
    Finishing const finishing([&] { AddPicture(u"Open", "latest", u"latest.jpg"); });
    ASSERT_EQ(file->Copy(engine.GetPath("Backup.jkd12")), 0);
  }
  Files const files = GetFiles();
  ASSERT_EQ(files.size(), 2u);
  std::string const written = ReadFile(list);
  ASSERT_EQ(session.CloseFileUser(file), 0);
  std::ofstream(list.StdioPath()) << written;  // only a close empties it
  std::filesystem::rename(engine.GetPath("Backup.jkd12").StdioPath(), place);
  ASSERT_EQ(session.OpenFileUser(file, engine.GetPath()), 0);
  ContainerStore::Begin(*file);
  EXPECT_EQ(GetFiles(), files);
}

// A second database keeps its files there, too. When one of the first has been lost the second may save the same under its name.
TEST_F(DBContainersTest, WhatAnotherDatabaseSavesInTheFolderIsItsOwn) {
  namespace fs = std::filesystem;
  std::string const place = engine.GetPath().StdioPath();
  auto const change = [&](char const* from, char const* to) {
    ASSERT_EQ(session.CloseFileUser(file), 0);
    fs::rename(place, place + from);
    fs::rename(place + to, place);
    ASSERT_EQ(session.OpenFileUser(file, engine.GetPath()), 0);
  };
  ASSERT_EQ(session.CloseFileUser(file), 0);
  fs::copy_file(place, place + ".second");
  ASSERT_EQ(session.OpenFileUser(file, engine.GetPath()), 0);
  for (char16_t const* const name : {u"Open", u"Secure"}) {
    SCOPED_TRACE(unistring(name).ToUTF8());
    std::string const photo = Noise(5000, *name);
    HBSerialKey<9> const first = AddPicture(name, photo);
    fs::remove(GetFolder() + "/" + GetFiles().at(0));
    change(".first", ".second");
    HBSerialKey<9> const second = AddPicture(name, photo);
    Files const its = GetFiles();
    ASSERT_EQ(its.size(), 1u);
    change(".second", ".first");
    HBSerialKey<9> const again = AddPicture(name, photo);
    EXPECT_EQ(GetFiles().size(), 2u);
    Delete(first);
    Delete(again);
    EXPECT_EQ(GetCounts(), "");
    EXPECT_EQ(GetFiles(), its);
    change(".first", ".second");
    EXPECT_TRUE(GetPicture(DBRecordCursor(*file, orders, second), name) == photo);
    Delete(second);
    EXPECT_EQ(GetCounts(), "");
    EXPECT_EQ(GetFiles(), Files());
    change(".second", ".first");
  }
}

TEST_F(DBContainersTest, AnEncryptedDatabaseKeepsItsFiles) {
  std::string const photo = Noise(5000, 1);
  HBSerialKey<9> const row = AddPicture(u"Open", photo);
  unistring const passPhrase = u"Quiet Harbour 7";
  PassPhraseAnswer const answer(passPhrase);
  for (char const type : {HBEncryptionInfo::kAES256, HBEncryptionInfo::kPlain}) {
    HBEncryptionInfo const info = file->GetMainFile()->GetEncryptionInfo();
    ASSERT_EQ(session.CloseFileUser(file), 0);
    ASSERT_EQ(HBEncryptionHandler::EncryptDecryptFile(engine.GetPath(), nullptr, nullptr, info, nullptr,
                                                      info.GetEncryptionType(), type, &passPhrase, nullptr,
                                                      nullptr, false, 4096, 4096),
              0);
    ASSERT_EQ(session.OpenFileUser(file, engine.GetPath()), 0);
    Delete(AddPicture(u"Open", photo));
    EXPECT_EQ(GetCounts(), "1");
    EXPECT_EQ(GetFiles().size(), 1u);
  }
  // A copy of it has none.
  std::string const path = engine.GetPath().StdioPath();
  ASSERT_EQ(session.CloseFileUser(file), 0);
  std::filesystem::copy_file(path, path + ".other");
  std::filesystem::rename(path, path + ".first");
  std::filesystem::rename(path + ".other", path);
  ASSERT_EQ(session.OpenFileUser(file, engine.GetPath()), 0);
  Delete(row);
  EXPECT_EQ(GetCounts(), "");
  EXPECT_EQ(GetFiles().size(), 1u);
  ASSERT_EQ(session.CloseFileUser(file), 0);
  std::filesystem::rename(path + ".first", path);
  ASSERT_EQ(session.OpenFileUser(file, engine.GetPath()), 0);
  Delete(row);
  EXPECT_EQ(GetCounts(), "");
  EXPECT_EQ(GetFiles(), Files());
}

// Earlier builds took the link for the owner of those that came by it.
TEST_F(DBContainersTest, ADatabaseDeletesItsFilesWhateverLinkLeadsToIt) {
  UniversalPath const link = engine.GetPath("Link.jkd12");
  std::filesystem::create_symlink("Shop.jkd12", link.StdioPath());
  HBSerialKey<9> const former = AddPicture(u"Open", "former");
  std::uint64_t const owner = ExternalFile::GetIdentity(link.StdioPath());
  HBPosition(file->GetMainFile(),
             LibraryEntry::GetPath(orders, LibraryEntry::GetAll(file->GetMainFile(), orders).front()))
      .PutSwapped(KOwner, owner);
  std::string const digits = std::to_string(owner);
  ASSERT_EQ(::setxattr((GetFolder() + "/" + GetFiles().front()).c_str(), "user.velmar.owner", digits.data(),
                       digits.size(), 0),
            0);
  HBSerialKey<9> const row = AddPicture(u"Secure", "photo");
  ASSERT_EQ(session.CloseFileUser(file), 0);
  ASSERT_EQ(session.OpenFileUser(file, link), 0);
  Delete(former);
  Delete(row);
  EXPECT_EQ(GetCounts(), "");
  EXPECT_EQ(GetFiles(), Files());
}

// Somebody may open it, wherever he has put it, to delete there what is no longer to lie in the clear.
TEST_F(DBContainersTest, TheBackupOfAnEncryptedDatabaseDeletesNoneOfItsFiles) {
  std::string const photo = Noise(5000, 1);
  UniversalPath const backup = engine.GetPath("Backup.jkd12");
  UniversalPath const moved = engine.GetPath("Moved.jkd12");
  unistring const passPhrase = u"Quiet Harbour 7";
  PassPhraseAnswer const answer(passPhrase);
  for (char const type : {HBEncryptionInfo::kAES256, HBEncryptionInfo::kPlain}) {
    SCOPED_TRACE(int{type});
    HBSerialKey<9> const row = AddPicture(u"Open", photo);
    HBEncryptionInfo const info = file->GetMainFile()->GetEncryptionInfo();
    ASSERT_EQ(session.CloseFileUser(file), 0);
    ASSERT_EQ(HBEncryptionHandler::EncryptDecryptFile(engine.GetPath(), &backup, nullptr, info, nullptr,
                                                      info.GetEncryptionType(), type, &passPhrase, nullptr,
                                                      nullptr, false, 4096, 4096),
              0);
    std::filesystem::rename(backup.StdioPath(), moved.StdioPath());
    for (bool const isDeleted : {false, true}) {
      ASSERT_EQ(session.OpenFileUser(file, moved), 0);
      isDeleted ? Delete(row) : Delete(AddPicture(u"Open", Noise(5000, 2)));
      EXPECT_EQ(GetFiles().size(), 1u);
      ASSERT_EQ(session.CloseFileUser(file), 0);
    }
    ASSERT_EQ(session.OpenFileUser(file, engine.GetPath()), 0);
    EXPECT_TRUE(GetPicture(DBRecordCursor(*file, orders, row), u"Open") == photo);
    Delete(row);
    EXPECT_EQ(GetFiles(), Files());
  }
}

// After a power cut, too, wherever the backup is.
TEST_F(DBContainersTest, AnEncryptedDatabaseIsOnTheDiskUnderItsName) {
  ASSERT_EQ(session.CloseFileUser(file), 0);
  std::string const place = engine.GetPath().StdioPath();
  std::filesystem::create_directory(place + ".backups");
  std::string const backup = place + ".backups/former";
  bool isOnDisk = false;
  std::function<void(std::string const&)> look = [&](std::string const& path) {
    isOnDisk = isOnDisk || (std::filesystem::exists(backup) &&
                            path == std::filesystem::canonical(place).parent_path().string());
  };
  UniversalPath const kept(unistring::FromUTF8(backup));
  unistring const passPhrase = u"Quiet Harbour 7";
  gOnSync = &look;
  EXPECT_EQ(HBEncryptionHandler::EncryptDecryptFile(
                engine.GetPath(), &kept, nullptr, HBEncryptionInfo(), nullptr, HBEncryptionInfo::kPlain,
                HBEncryptionInfo::kAES256, &passPhrase, nullptr, nullptr, false, 4096, 4096),
            0);
  gOnSync = nullptr;
  EXPECT_TRUE(isOnDisk);
}

// It may lack the entries of some, which can still be had by hand, or from the database that was put aside.
TEST_F(DBContainersTest, AFileMadeOfAKilledOneDeletesNoPictures) {
  UniversalPath const list = engine.GetPath("Shop.jkd12.outside");
  AddPicture(u"Open", "scan");
  Files const files = GetFiles();
  std::string const written = ReadFile(list);
  HBPosition(file->GetMainFile(), orders).Delete(KLibrary);  // the page is damaged
  ASSERT_EQ(session.CloseFileUser(file), 0);
  UniversalPath const killed = engine.GetPath("Killed.jkd12");
  std::filesystem::rename(engine.GetPath().StdioPath(), killed.StdioPath());
  for (bool const clones : {false, true}) {
    SCOPED_TRACE(clones);
    std::ofstream(list.StdioPath()) << written;  // only a close empties it
    UniversalPath const path = engine.GetPath();
    HRecoverStats stats;
    DBDamagedFile damaged(killed);
    ASSERT_EQ(clones ? damaged.CopyCompressed(path, true) : damaged.Recover(path, stats, nullptr), 0);
    ASSERT_EQ(session.OpenFileUser(file, path), 0);
    ContainerStore::Begin(*file);
    EXPECT_EQ(GetFiles(), files);
    ASSERT_EQ(session.CloseFileUser(file), 0);
    ASSERT_EQ(path.Delete(), 0);
  }
  std::filesystem::rename(killed.StdioPath(), engine.GetPath().StdioPath());
  ASSERT_EQ(session.OpenFileUser(file, engine.GetPath()), 0);
}

// Of files that other databases may need.
TEST_F(DBContainersTest, AListThatCannotBeReadStays) {
  struct Unreadable : FileWatcher {
    Unreadable() { sWatcher = this; }
    ~Unreadable() override { WatchedCall::EndWatch(); }
    int Before(Operation operation, int descriptor, std::int64_t, std::size_t&) override {
      std::error_code failed;
      auto const path = std::filesystem::read_symlink("/proc/self/fd/" + std::to_string(descriptor), failed);
      return operation == kRead && path.extension() == ".outside" ? EIO : 0;
    }
    void After(Operation, int) override {}
  };
  ASSERT_EQ(session.CloseFileUser(file), 0);
  std::string const list = engine.GetPath().StdioPath() + ".outside";
  std::ofstream(list) << "= 1 2\n";
  {
    Unreadable const unreadable;
    ASSERT_EQ(session.OpenFileUser(file, engine.GetPath()), 0);
    AddPicture(u"Open", "photo");
    ASSERT_EQ(session.CloseFileUser(file), 0);
  }
  std::string bytes;
  EXPECT_EQ(ReadWholeFile(UniversalPath(unistring::FromUTF8(list)), bytes), 0);
  EXPECT_TRUE(bytes.starts_with("= 1 2\n")) << bytes;
}

// In a folder for everybody somebody else may have written it, to have our files deleted.
TEST_F(DBContainersTest, AListOfAStrangerDeletesNothing) {
  if (::geteuid() != 0) GTEST_SKIP() << "only root can be two people";
  ASSERT_EQ(session.CloseFileUser(file), 0);
  std::string const list = engine.GetPath().StdioPath() + ".outside";
  for (auto const& [writer, hasOtherNumber] : {std::pair{65534u, false}, {0u, false}, {0u, true}}) {
    std::string const letter = engine.GetPath("letter.txt").StdioPath();
    std::ofstream(letter) << "Dear Ann";
    std::ofstream(list) << "0 1 1 " << ExternalFile::GetIdentity(letter) << " " << letter << "\n";
    ASSERT_EQ(::chown(list.c_str(), writer, writer), 0);
    gHasOtherNumber = hasOtherNumber;
    ASSERT_EQ(session.OpenFileUser(file, engine.GetPath()), 0);
    ContainerStore::Begin(*file);
    gHasOtherNumber = false;
    ASSERT_EQ(session.CloseFileUser(file), 0);
    EXPECT_EQ(std::filesystem::exists(letter), writer != 0);
  }
}

// An administrator's program stores the first picture in the database of somebody else, and is killed. He sees the picture, and stores
// another.
TEST_F(DBContainersTest, PicturesOfOtherAccountsAreSeen) {
  if (::geteuid() != 0) GTEST_SKIP() << "only root can be two people";
  constexpr uid_t kOther = 65534;
  ASSERT_EQ(::chown(engine.GetPath().StdioPath().c_str(), kOther, kOther), 0);
  std::filesystem::permissions(std::filesystem::path(engine.GetPath().StdioPath()).parent_path(),
                               std::filesystem::perms::all);
  mode_t const usual = ::umask(077);
  HBSerialKey<9> const second = AddPicture(u"Open", "second", u"second.jpg");
  ::umask(usual);
  ASSERT_EQ(session.CloseFileUser(file), 0);
  std::string const list = engine.GetPath().StdioPath() + ".outside";
  std::ofstream(list) << "5 1 1 1 /nowhere\n";
  ASSERT_EQ(::chmod(list.c_str(), 0600), 0);
  ASSERT_EQ(::seteuid(kOther), 0);
  EXPECT_EQ(session.OpenFileUser(file, engine.GetPath()), 0);
  EXPECT_EQ(GetPicture(DBRecordCursor(*file, orders, second), u"Open"), "second");
  EXPECT_EQ(GetPicture(DBRecordCursor(*file, orders, AddPicture(u"Open", "third")), u"Open"), "third");
  EXPECT_EQ(session.CloseFileUser(file), 0);
  ASSERT_EQ(::seteuid(0), 0);
  ASSERT_EQ(session.OpenFileUser(file, engine.GetPath()), 0);
}

// Members of a group that may write the database take turns with it.
TEST_F(DBContainersTest, GroupsSharePictures) {
  if (::geteuid() != 0) GTEST_SKIP() << "only root can be two people";
  constexpr gid_t kGroup = 5000;
  constexpr uid_t kOwner = 1001;
  std::string const path = engine.GetPath().StdioPath();
  std::vector<gid_t> former(static_cast<std::size_t>(::getgroups(0, nullptr)));
  ASSERT_GE(::getgroups(static_cast<int>(former.size()), former.data()), 0);
  ASSERT_EQ(session.CloseFileUser(file), 0);
  ASSERT_TRUE(::chown(path.c_str(), kOwner, kGroup) == 0 && ::chmod(path.c_str(), 0660) == 0);
  std::filesystem::permissions(std::filesystem::path(path).parent_path(), std::filesystem::perms::all);
  ASSERT_EQ(::setgroups(1, &kGroup), 0);
  HBSerialKey<9> first;
  for (uid_t const member : {kOwner + 1, kOwner}) {
    ASSERT_EQ(::seteuid(member), 0);
    EXPECT_EQ(session.OpenFileUser(file, engine.GetPath()), 0);
    if (member == kOwner) {
      EXPECT_EQ(GetPicture(DBRecordCursor(*file, orders, first), u"Open"), "first");
      Delete(first);
    }
    first = AddPicture(u"Open", member == kOwner ? "second" : "first", u"photo.jpg");
    EXPECT_EQ(session.CloseFileUser(file), 0);
    EXPECT_EQ(GetFiles().size(), 1u);
    ASSERT_EQ(::seteuid(0), 0);
  }
  ASSERT_EQ(::setgroups(former.size(), former.data()), 0);
  ASSERT_EQ(session.OpenFileUser(file, engine.GetPath()), 0);
}

// An administrator has made all that the database needs, and lets nobody put anything beside it.
TEST_F(DBContainersTest, PicturesNeedNoOtherFileBesideTheDatabase) {
  if (::geteuid() != 0) GTEST_SKIP() << "only root can be two people";
  constexpr uid_t kOther = 65534;
  std::string const path = engine.GetPath().StdioPath();
  std::string const parent = std::filesystem::path(path).parent_path();
  ASSERT_EQ(session.CloseFileUser(file), 0);
  ASSERT_EQ(::mkdir(GetFolder().c_str(), 0700), 0);
  for (std::string const& each : {path, GetFolder()}) ASSERT_EQ(::chown(each.c_str(), kOther, kOther), 0);
  ASSERT_EQ(::chmod(parent.c_str(), 0555), 0);
  ASSERT_EQ(::seteuid(kOther), 0);
  EXPECT_EQ(session.OpenFileUser(file, engine.GetPath()), 0);
  HBSerialKey<9> const row = AddPicture(u"Open", "his");
  EXPECT_EQ(GetPicture(DBRecordCursor(*file, orders, row), u"Open"), "his");
  Delete(row);
  EXPECT_EQ(GetCounts(), "");
  EXPECT_EQ(GetFiles(), std::vector<std::string>());
  EXPECT_EQ(session.CloseFileUser(file), 0);
  ASSERT_EQ(::seteuid(0), 0);
  ASSERT_EQ(::chmod(parent.c_str(), 0755), 0);
  ASSERT_EQ(session.OpenFileUser(file, engine.GetPath()), 0);
}

TEST_F(DBContainersTest, PicturesNeedNoShortNameOfTheDatabase) {
  UniversalPath const renamed = engine.GetPath(std::string(249, 'n') + ".jkd12");
  ASSERT_EQ(session.CloseFileUser(file), 0);
  std::filesystem::rename(engine.GetPath().StdioPath(), renamed.StdioPath());
  ASSERT_EQ(session.OpenFileUser(file, renamed), 0);
  HBSerialKey<9> const row = AddPicture(u"Open", "photo");
  EXPECT_EQ(GetPicture(DBRecordCursor(*file, orders, row), u"Open"), "photo");
  Delete(row);
  EXPECT_EQ(GetCounts(), "");
  EXPECT_EQ(GetFiles(), Files());
}

// Whoever edits the folders may give that up, and pictures that were put meanwhile would lie where nobody looks.
TEST_F(DBContainersTest, AFolderThatIsBeingEditedIsWhereItWas) {
  HBSerialKey<9> const former = AddPicture(u"Open", Noise(5000, 1));
  DBBaseDirectoryCatalog& folders = file->GetBaseDirectoryCatalog();
  ASSERT_EQ(folders.Open(), 0);
  std::unique_ptr<DBBaseDirectoryEntry> const folder = folders.Find(0);
  ASSERT_TRUE(folder);
  ASSERT_EQ(folder->Open(), 0);
  ASSERT_EQ(folder->SetName(u"Elsewhere/"), 0);
  ASSERT_EQ(folder->Commit(), 0);
  EXPECT_EQ(GetPicture(DBRecordCursor(*file, orders, former), u"Open"), Noise(5000, 1));
  HBSerialKey<9> const open = AddPicture(u"Open", Noise(6000, 2), u"new.jpg");
  HBSerialKey<9> const secure = AddPicture(u"Secure", Noise(7000, 3));
  folders.Abort();
  Reopen();
  EXPECT_EQ(GetPicture(DBRecordCursor(*file, orders, open), u"Open"), Noise(6000, 2));
  EXPECT_EQ(GetPicture(DBRecordCursor(*file, orders, secure), u"Secure"), Noise(7000, 3));
}

TEST_F(DBContainersTest, AFolderStaysWhileRecordsHavePicturesThere) {
  HBSerialKey<9> const row = AddPicture(u"Open", "photo");
  DBBaseDirectoryCatalog& folders = file->GetBaseDirectoryCatalog();
  EXPECT_EQ(folders.Find(0)->DeleteEntry(), kErrorInUse);
  EXPECT_EQ(GetPicture(DBRecordCursor(*file, orders, row), u"Open"), "photo");
  Delete(row);
  {
    DBTransaction transaction;
    DBRecordCursor order(*file, orders);
    ASSERT_EQ(order.Create(transaction), 0);
    ASSERT_EQ(PutPicture(order, transaction, u"Open", "new"), 0);
    EXPECT_EQ(folders.Find(0)->DeleteEntry(), kErrorInUse) << "somebody is about to store one";
    transaction.Abort();
  }
  EXPECT_EQ(folders.Find(0)->DeleteEntry(), 0);
  folders.Abort();
}

TEST_F(DBContainersTest, AFolderThatCannotBeWrittenIsAnError) {
  ASSERT_EQ(ReplaceWholeFile(engine.GetPath("Shop"), "no folder"), 0);
  DBTransaction transaction;
  DBRecordCursor cursor(*file, orders);
  ASSERT_EQ(cursor.Create(transaction), 0);
  EXPECT_EQ(PutPicture(cursor, transaction, u"Open", "x"), kErrorCannotStoreFile);
  EXPECT_EQ(PutPicture(cursor, transaction, u"Inside", "x"), 0);
  ASSERT_EQ(transaction.Commit(), 0);
  EXPECT_EQ(GetCounts(), "1");
}

TEST_F(DBContainersTest, FilesComeToADiskThatWorksAgain) {
  DBFile& database = *file->GetMainFile();
  std::string const path = GetFolder() + "/Orders/Open/photo.jpg";
  auto const getTime = [&] {
    struct stat info = {};
    EXPECT_EQ(::stat(path.c_str(), &info), 0);
    return info.st_mtime;
  };
  gDiskFails = true;
  AddPicture(u"Open", Noise(3000000, 1));
  EXPECT_EQ(database.Flush(), 0);  // the records have nothing to do with that disk
  EXPECT_EQ(getTime(), 0);
  {
    DBTransaction transaction;
    DBRecordCursor cursor(*file, orders);
    ASSERT_EQ(cursor.Create(transaction), 0);
    EXPECT_EQ(PutPicture(cursor, transaction, u"Open", Noise(5000, 2)), kErrorCannotStoreFile);
  }
  EXPECT_EQ(GetFiles(), Files{"Orders/Open/photo.jpg"});
  gDiskFails = false;
  AddPicture(u"Inside", Noise(5000, 3));
  EXPECT_EQ(database.Flush(), 0);
  EXPECT_NE(getTime(), 0);
  std::string bytes;
  ASSERT_EQ(ReadWholeFile(UniversalPath(unistring::FromUTF8(path)), bytes), 0);
  EXPECT_EQ(bytes, Noise(3000000, 1));
  EXPECT_EQ(GetCounts(), "1 1");
}

// Before the records that have them, also when somebody else is bringing them there already.
TEST_F(DBContainersTest, NoFlushOvertakesFilesOnTheirWayToTheDisk) {
  DBFile& database = *file->GetMainFile();
  std::atomic<bool> hasBegun{false};
  std::atomic<bool> isFlushed{false};
  bool wasOvertaken = false;
  std::thread other;
  std::function<void(std::string const&)> look = [&](std::string const& path) {
    if (path.find("/Orders/") == path.npos || hasBegun.exchange(true)) return;
    other = std::thread([&] {
      EXPECT_EQ(database.Flush(), 0);
      isFlushed = true;
    });
    for (int i = 0; i < 200 && !isFlushed; ++i) Thread::Sleep(1);
    wasOvertaken = isFlushed;
  };
  gOnSync = &look;
  AddPicture(u"Open", "photo");
  database.GetContainerUses()->companion->BeforeFlush();
  EXPECT_EQ(database.Flush(), 0);
  gOnSync = nullptr;
  other.join();
  EXPECT_FALSE(wasOvertaken);
}

TEST_F(DBContainersTest, EmptyTablesHaveNoPictures) {
  AddPicture(u"Inside", Noise(5000, 1));
  HBSerialKey<9> const row = AddPicture(u"Secure", Noise(5000, 2));
  DBData kept;
  ASSERT_EQ(GetValue(DBRecordCursor(*file, orders, row), u"Secure", kept), 0);
  file->GetTableProxy(orders).DeleteAllRows();
  EXPECT_EQ(GetCounts(), "0");
  EXPECT_EQ(Content(kept), Noise(5000, 2));
  kept = DBData();
  EXPECT_EQ(GetCounts(), "");
  EXPECT_EQ(GetFiles(), Files());
}

// A process may be killed at any moment behind a flush, and what the file has then is all that the next one knows.
TEST_F(DBContainersTest, NoFlushPartsAnEmptiedTableFromTheCountsOfItsPictures) {
  struct Set final : DBRowSet {
    Set(DBFileUser& user, HBSerialKey<5> const& table)
        : DBRowSet(user, table, user.GetTableProxy(table), HBKey<30>(table), kUniqueKey) {}
    std::unique_ptr<DBCursor> MakeCursor() override { return nullptr; }
    void PruneRow(HBSerialKey<9> const&) override { whenEmptied(); }
    std::function<void()> whenEmptied;
  };
  AddPicture(u"Inside", Noise(5000, 1));
  std::string counts = "none";
  auto const set = std::make_shared<Set>(*file, orders);
  set->whenEmptied = [&] {
    EXPECT_EQ(file->GetMainFile()->Flush(), 0);
    counts = GetCounts();
  };
  file->GetTableProxy(orders).AddRowSet(set);
  file->GetTableProxy(orders).DeleteAllRows();
  EXPECT_EQ(counts, "");
}

TEST_F(DBContainersTest, TemporaryTablesHaveTheirPicturesAsLongAsTheyLast) {
  DBFieldSpec const spec = MakeTempTable(*file, 0, kDataContainer);
  DBField const field(*file, spec);
  DBRecordCursor record(*file, spec.GetTableKey());
  DBData value;
  auto const count = [&] {
    static_cast<ContainerStore&>(DBContainerStore::Get()).SweepAll(*file);
    return LibraryEntry::GetAll(file->GetMainFile(), spec.GetTableKey()).size();
  };
  {
    DBTransaction transaction;
    ASSERT_EQ(record.Create(transaction), 0);
    value.Clear(kDataContainer);
    ASSERT_EQ(value.GetBinaryData(true).Add(QuadChar::kType_JPEG).Set("photo", 5), 0);
    ASSERT_EQ(record.PutData(transaction, value, spec, field), 0);
    ASSERT_EQ(transaction.Commit(), 0);
    value.Clear(kDataText);
  }
  EXPECT_EQ(count(), 1u);
  ASSERT_EQ(record.GetData(value, spec, field), 0);
  EXPECT_EQ(Content(value), "photo");
  value.Clear(kDataText);
  DBTempTableMgr::DestroyTempTable(*file, spec.GetTableKey());
  EXPECT_EQ(count(), 0u);
}

TEST_F(DBContainersTest, DeletedTablesLeaveNoFiles) {
  HBSerialKey<9> const row = AddPicture(u"Secure", Noise(5000, 2));
  AddPicture(u"Inside", Noise(5000, 1));
  DBData kept;
  ASSERT_EQ(GetValue(DBRecordCursor(*file, orders, row), u"Secure", kept), 0);
  {
    DBSchema schema(*file);
    ASSERT_EQ(schema.Open(), 0);
    ASSERT_EQ(schema.GetTableCatalog().Open(), 0);
    DBTable table(schema.GetTableCatalog(), orders);
    ASSERT_EQ(table.Delete(), 0);
    ASSERT_EQ(schema.Commit(), 0);
  }
  EXPECT_EQ(GetCounts(), "0");
  EXPECT_EQ(Content(kept), Noise(5000, 2));
  kept = DBData();
  EXPECT_EQ(GetCounts(), "");
  EXPECT_EQ(GetFiles(), Files());
}

// Whoever deletes a table may never have looked at it.
TEST_F(DBContainersTest, TablesThatSomebodyElseDeletesLeaveNoFiles) {
  AddPicture(u"Secure", Noise(5000, 2));
  AddPicture(u"Inside", Noise(5000, 1));
  DBSession other;
  std::shared_ptr<DBFileUser> user = OpenSecond(other);
  {
    DBSchema schema(*user);
    ASSERT_EQ(schema.GetTableCatalog().Open(), 0);
    ASSERT_EQ(DBTable(schema.GetTableCatalog(), orders).Delete(), 0);
    ASSERT_EQ(schema.Commit(), 0);
  }
  EXPECT_EQ(GetCounts(), "");
  EXPECT_EQ(GetFiles(), Files());
  EXPECT_EQ(other.CloseFileUser(user), 0);
}

TEST_F(DBContainersTest, FieldsThatBecomeTextsGiveTheirsBack) {
  AddPicture(u"Inside", Noise(5000, 1));
  AddPicture(u"Inside", Noise(5000, 2));
  SetType(u"Inside", kDataText);
  EXPECT_EQ(GetCounts(), "");
}

TEST_F(DBContainersTest, FieldsThatWereContainersByMistakeHaveTheirValuesAgain) {
  constexpr std::uint32_t kEntered =
      DBField::kEnterCalculation | DBField::kReplaceExisting | DBField::kAlwaysEvaluate;
  struct {
    char16_t const* name;
    DBDataType type;
    std::uint32_t options;
    char16_t const* value;
    char16_t const* formula = nullptr;
  } const fields[] = {{u"Code", kDataText, DBField::kIndexed, u"007"},
                      {u"Weight", kDataNumber, 0, u"1.5"},
                      {u"Due", kDataDate, 0, u"12/31/2024"},
                      {u"Length", kDataTime, 0, u"25:10:00"},
                      {u"Moment", kDataTimeStamp, 0, u"12/31/2024 10:00:00"},
                      {u"Entered", kDataText, kEntered, u"mine", u"Quantity + 10"},
                      {u"Motto", kDataText, DBField::kGlobal, u"Hello"}};
  for (auto const& field : fields) {
    SCOPED_TRACE(unistring(field.name).ToUTF8());
    AddFields({{field.name, field.type, field.options, 0, field.formula}});
    DBTransaction transaction;
    DBRecordCursor cursor(*file, orders);
    ASSERT_EQ(cursor.Create(transaction), 0);
    ASSERT_EQ(Put(cursor, transaction, field.name, field.value), 0);
    ASSERT_EQ(transaction.Commit(), 0);
    std::string const value = Get(cursor, field.name);
    SetType(field.name, kDataContainer);
    HBSerialKey<9> const other =
        field.options == DBField::kGlobal ? cursor.GetRowKey() : AddPicture(field.name, Noise(5000, 1));
    SetType(field.name, field.type);
    EXPECT_EQ(Get(cursor, field.name), value);
    if (!(other == cursor.GetRowKey())) {
      EXPECT_EQ(Get(DBRecordCursor(*file, orders, other), field.name), field.formula ? "10" : "");
    }
    EXPECT_EQ(GetCounts(), "");
  }
}

// As the file itself refers to the first entry.
TEST_F(DBContainersTest, TypedTextsAreNobodysPicture) {
  AddFields({{u"Motto", kDataText, DBField::kGlobal}});
  AddPicture(u"Inside", "secret");
  unistring const reference = u"01\uE000";
  HBSerialKey<9> row;
  {
    DBTransaction transaction;
    DBRecordCursor cursor(*file, orders);
    ASSERT_EQ(cursor.Create(transaction), 0);
    for (char16_t const* name : {u"Customer", u"Motto", u"Open"})
      ASSERT_EQ(Put(cursor, transaction, name, reference), 0);
    ASSERT_EQ(transaction.Commit(), 0);
    row = cursor.GetRowKey();
  }
  Reopen();
  for (char16_t const* name : {u"Customer", u"Motto"}) SetType(name, kDataContainer);
  for (char16_t const* name : {u"Customer", u"Motto", u"Open"}) {
    SCOPED_TRACE(unistring(name).ToUTF8());
    EXPECT_EQ(GetPicture(DBRecordCursor(*file, orders, row), name), "none");
    EXPECT_EQ(Get(DBRecordCursor(*file, orders, row), name), "01");
  }
  Delete(row);
  EXPECT_EQ(GetCounts(), "1");
}

// A guest may have sent it with a wrong count, and then it is a text for some who read it, and damaged for others.
TEST_F(DBContainersTest, TextsThatAreCountedWronglyAreNobodysPictureEither) {
  AddPicture(u"Inside", "secret");
  AddOrder(u"\u03A9", u"1", u"1");
  HBKey<30> text;
  HBKey<30> picture;
  {
    DBRecordCursor const order(*file, orders);
    text.Concat(orders, KItems, HBSerialKey<9>(2), FieldOf(order, u"Customer").GetKey());
    picture.Concat(orders, KItems, HBSerialKey<9>(1), FieldOf(order, u"Inside").GetKey());
    HBPosition nodes(file->GetMainFile(), text);
    ASSERT_TRUE(nodes.CopyFrom(HBPosition(file->GetMainFile(), picture), HBSerialKey<5>(1), 0, nullptr));
    std::uint32_t const header[] = {__builtin_bswap32(99), __builtin_bswap32(3), 0};
    nodes.Put(KBegin, header, sizeof header);
  }
  Reopen();
  SetType(u"Customer", kDataContainer);
  EXPECT_EQ(GetPicture(DBRecordCursor(*file, orders, HBSerialKey<9>(2)), u"Customer"), "none");
  Delete(HBSerialKey<9>(2));
  EXPECT_EQ(GetCounts(), "1");
}

// Somebody stops a change of fields, or the disk is full then.
struct Trouble : TaskHandler {
  explicit Trouble(bool full) : isFull(full) { Thread::CurrentThread()->SetTaskHandler(this); }
  ~Trouble() override {
    Thread::CurrentThread()->SetTaskHandler(nullptr);
    DBSession::SetMinDiskSpaceForWrites(least);
  }
  void Begin(Task& task) override {
    if (isFull && task.GetKind() == kChangingRecords) DBSession::SetMinDiskSpaceForWrites(~std::uint64_t{0});
  }
  bool Continue(Task& task) override { return isFull || task.GetKind() != kIndexing; }
  bool const isFull;
  std::uint64_t const least = DBSession::GetMinDiskSpaceForWrites();
};

// People go on working, and the next opening does the rest.
TEST_F(DBContainersTest, WhatIsLeftOfAChangeTouchesNoNewValues) {
  char16_t const* picture = u"Inside";
  char16_t const* text = u"Customer";
  for (bool const isFull : {false, true}) {
    SCOPED_TRACE(isFull);
    AddPicture(picture, "old");
    {
      Trouble trouble(isFull);
      DBSchema schema(*file);
      DBFieldCatalog& catalog = schema.GetFieldCatalog(orders);
      ASSERT_EQ(catalog.Open(), 0);
      for (char16_t const* const name : {picture, text, u"Number"}) {
        DBField field(catalog, catalog.GetKeyByName(name));
        ASSERT_EQ(field.Open(), 0);
        if (name == picture) field.SetDataType(kDataText);
        if (name == text) field.SetDataType(kDataContainer);
        field.SetOptions(name == text ? 0u : std::uint32_t{DBField::kIndexed});
        ASSERT_EQ(field.Commit(), 0);
      }
      ASSERT_EQ(schema.Commit(), isFull ? kErrorDiskFull : 0);
    }
    HBSerialKey<9> const row = AddPicture(text, "new");
    {
      DBTransaction transaction;
      DBRecordCursor cursor(*file, orders, row);
      ASSERT_EQ(Put(cursor, transaction, picture, u"new"), 0);
      ASSERT_EQ(transaction.Commit(), 0);
    }
    Reopen();
    EXPECT_EQ(Get(DBRecordCursor(*file, orders, row), picture), "new");
    EXPECT_EQ(GetPicture(DBRecordCursor(*file, orders, row), text), "new");
    EXPECT_EQ(GetCounts(), "1");
    std::swap(picture, text);
  }
}

TEST_F(DBContainersTest, WhatIsLeftOfAChangeKeepsNothingFromTheNextOne) {
  AddPicture(u"Inside", "secret");
  {
    Trouble const trouble(true);
    DBSchema schema(*file);
    DBFieldCatalog& catalog = schema.GetFieldCatalog(orders);
    ASSERT_EQ(catalog.Open(), 0);
    for (char16_t const* const name : {u"Number", u"Customer"}) {
      DBField field(catalog, catalog.GetKeyByName(name));
      ASSERT_EQ(field.Open(), 0);
      name == std::u16string_view(u"Number") ? field.SetDataType(kDataDate)
                                             : field.SetOptions(field.GetOptions() | DBField::kIndexed);
      ASSERT_EQ(field.Commit(), 0);
    }
    ASSERT_EQ(schema.Commit(), kErrorDiskFull);
  }
  DBTransaction transaction;
  DBRecordCursor cursor(*file, orders);
  ASSERT_EQ(cursor.Create(transaction), 0);
  ASSERT_EQ(Put(cursor, transaction, u"Customer", u"01\uE000"), 0);
  ASSERT_EQ(transaction.Commit(), 0);
  SetType(u"Customer", kDataContainer);
  EXPECT_EQ(GetPicture(cursor, u"Customer"), "none");
  EXPECT_EQ(Get(cursor, u"Customer"), "01");
}

TEST_F(DBContainersTest, OthersKeepTheGlobalPictureThatTheyKnow) {
  AddFields({{u"Logo", kDataContainer, DBField::kGlobal}});
  ASSERT_EQ(file->SetShareable(true), 0);
  auto const put = [&](std::string const& bytes) {
    DBTransaction transaction;
    DBRecordCursor cursor(*file, orders);
    ASSERT_EQ(PutPicture(cursor, transaction, u"Logo", bytes), 0);
    ASSERT_EQ(transaction.Commit(), 0);
  };
  put(Noise(5000, 1));
  Reopen();
  DBSession other;
  std::shared_ptr<DBFileUser> theirs = OpenSecond(other);
  EXPECT_EQ(GetPicture(DBRecordCursor(*theirs, orders), u"Logo"), Noise(5000, 1));
  put(Noise(5000, 2));
  AddFields({{u"More", kDataText}});  // brings them into the database
  EXPECT_EQ(GetCounts(), "0 1");
  EXPECT_EQ(GetPicture(DBRecordCursor(*theirs, orders), u"Logo"), Noise(5000, 1));
  EXPECT_EQ(GetPicture(DBRecordCursor(*file, orders), u"Logo"), Noise(5000, 2));
  ASSERT_EQ(other.CloseFileUser(theirs), 0);
  EXPECT_EQ(GetCounts(), "1");

  // It is no record's.
  AddPicture(u"Inside", Noise(5000, 2));
  AddPicture(u"Inside", Noise(5000, 3));
  file->GetTableProxy(orders).DeleteAllRows();
  EXPECT_EQ(GetCounts(), "1");
  Reopen();
  EXPECT_EQ(GetPicture(DBRecordCursor(*file, orders), u"Logo"), Noise(5000, 2));
}

TEST_F(DBContainersTest, GlobalPicturesCountWhenTheDatabaseHasThem) {
  AddFields({{u"Logo", kDataContainer, DBField::kGlobal}});
  std::string const logo = Noise(5000, 1);
  auto const put = [&](std::string const& bytes) {
    DBTransaction transaction;
    DBRecordCursor cursor(*file, orders);
    ASSERT_EQ(PutPicture(cursor, transaction, u"Logo", bytes), 0);
    ASSERT_EQ(transaction.Commit(), 0);
  };
  put(logo);
  EXPECT_EQ(GetCounts(), "0");
  EXPECT_EQ(GetPicture(DBRecordCursor(*file, orders), u"Logo"), logo);
  Reopen();
  EXPECT_EQ(GetCounts(), "1");
  EXPECT_EQ(GetPicture(DBRecordCursor(*file, orders), u"Logo"), logo);
  put({});
  Reopen();
  EXPECT_EQ(GetCounts(), "");
}

TEST_F(DBContainersTest, WhatIsTooLargeIsRefusedWhole) {
  UniversalPath const path = engine.GetPath("film.mov");
  {
    File film(path);
    ASSERT_EQ(film.Create(), 0);
    ASSERT_EQ(film.Open(File::kPermissionWrite), 0);
    ASSERT_EQ(film.SetEOF((std::int64_t{1} << 32) + 100), 0);
  }
  for (char16_t const* name : {u"Inside", u"Secure", u"Open"}) {
    DBTransaction transaction;
    DBRecordCursor cursor(*file, orders);
    DBData value = MakeValue(path);
    ASSERT_EQ(cursor.Create(transaction), 0);
    EXPECT_EQ(PutValue(cursor, transaction, name, value), kErrorOutOfRange);
  }
  // No disk has room for that, with what others are writing.
  std::atomic<std::uint64_t>& reserved = file->GetMainFile()->GetContainerUses()->reserved;
  reserved = std::uint64_t{1} << 62;
  DBTransaction transaction;
  DBRecordCursor cursor(*file, orders);
  ASSERT_EQ(cursor.Create(transaction), 0);
  EXPECT_EQ(PutPicture(cursor, transaction, u"Inside", Noise(2000000, 1)), kErrorDiskFull);
  EXPECT_EQ(PutPicture(cursor, transaction, u"Open", Noise(2000000, 1)), 0);
  EXPECT_EQ(reserved, std::uint64_t{1} << 62);
  std::uint64_t const usual = DBSession::GetMinDiskSpaceForWrites();
  DBSession::SetMinDiskSpaceForWrites(std::uint64_t{1} << 62);  // which others need for their records
  EXPECT_EQ(PutPicture(cursor, transaction, u"Open", Noise(2000000, 2)), kErrorDiskFull);
  EXPECT_EQ(PutPicture(cursor, transaction, u"Inside", ""), 0);  // one that goes needs no room
  DBSession::SetMinDiskSpaceForWrites(usual);
  EXPECT_EQ(transaction.Commit(), 0);
  EXPECT_EQ(GetCounts(), "1");
}

// The record would be stored with the picture of what it was before. One that can be stored later is made with the commit. What is entered,
// too, has all that follows made at once.
TEST_F(DBContainersTest, CalculationsKeepNoFormerPicture) {
  struct ImpatientUser : TaskHandler {
    bool Continue(Task&) override { return !std::exchange(stops, false); }
    bool stops = true;
  };
  unistring const formula = u"If ( Quantity > 2 ; Secure ; Inside )";
  AddFields({{u"Shown", kDataContainer, 0, 0, formula.c_str()}});
  for (bool const entersMore : {false, true}) {
    if (entersMore) AddFields({{u"Twice", kDataNumber, DBField::kEnterCalculation, 0, u"Quantity * 2"}});
    for (bool const isGone : {false, true}) {
      SCOPED_TRACE(std::to_string(entersMore) + std::to_string(isGone));
      DBTransaction transaction;
      DBRecordCursor order(*file, orders);
      ASSERT_EQ(order.Create(transaction), 0);
      ASSERT_EQ(PutPicture(order, transaction, u"Inside", "few"), 0);
      ASSERT_EQ(PutPicture(order, transaction, u"Secure", Noise(300000, isGone + 2 * entersMore)), 0);
      ASSERT_EQ(transaction.Commit(), 0);
      ASSERT_EQ(GetPicture(order, u"Shown"), "few");
      ImpatientUser user;
      std::string const away = GetFolder() + " on another disk";
      if (isGone) {
        std::filesystem::rename(GetFolder(), away);
      } else {
        Thread::CurrentThread()->SetTaskHandler(&user);
      }
      EXPECT_EQ(Put(order, transaction, u"Quantity", u"3"), 0);
      static_cast<void>(GetPicture(order, u"Shown"));
      EXPECT_EQ(transaction.Commit(), 0);
      Thread::CurrentThread()->SetTaskHandler(nullptr);
      if (isGone) std::filesystem::rename(away, GetFolder());
      EXPECT_EQ(user.stops, isGone);
      EXPECT_TRUE(isGone ? Get(order, u"Shown") == "?"
                         : GetPicture(order, u"Shown") == GetPicture(order, u"Secure"));
    }
  }
}

// It is in the file before its record, and would take the room of those that are committed.
TEST_F(DBContainersTest, AFullDiskTakesNoPicture) {
  ASSERT_EQ(session.CloseFileUser(file), 0);
  ASSERT_EQ(session.OpenFileUser(file, engine.GetPath()), 0);
  DBTransaction transaction;
  DBRecordCursor cursor(*file, orders);
  ASSERT_EQ(cursor.Create(transaction), 0);
  {
    FullDisks const disks;
    EXPECT_EQ(PutPicture(cursor, transaction, u"Inside", Noise(500000, 1)), kErrorDiskFull);
  }
  EXPECT_EQ(PutPicture(cursor, transaction, u"Inside", Noise(500000, 1)), 0);
}

// The database has to grow, and would wait for that room for ever.
TEST_F(DBContainersTest, AFullDiskGetsTheRoomOfPicturesThatGo) {
  struct NoRoomToGrow : FullDisks {
    int Before(Operation operation, int descriptor, std::int64_t offset, std::size_t& size) override {
      std::error_code none;
      auto const path = std::filesystem::read_symlink("/proc/self/fd/" + std::to_string(descriptor), none);
      return path.filename() == "Shop.jkd12" ? FullDisks::Before(operation, descriptor, offset, size) : 0;
    }
  };
  HBSerialKey<9> const row = AddPicture(u"Open", Noise(50000, 1));
  ASSERT_EQ(GetFiles().size(), 1u);
  ASSERT_EQ(file->GetMainFile()->Flush(), 0);
  NoRoomToGrow const disk;
  AddOrder(unistring(std::u16string(100000, u'a')), u"1", u"1");
  EXPECT_EQ(file->GetMainFile()->Flush(), kErrorDiskFull);
  Delete(row);
  EXPECT_EQ(GetFiles().size(), 0u);
}

// Each of its pages comes into a flush, which would find no room, and then none could delete anything.
TEST_F(DBContainersTest, ALargePictureThatGoesKeepsNothingElseOffAFullDisk) {
  HBSerialKey<9> const row = AddPicture(u"Inside", Noise(2000000, 1));
  ASSERT_EQ(session.CloseFileUser(file), 0);
  ASSERT_EQ(session.OpenFileUser(file, engine.GetPath()), 0);
  AddOrder(u"Ada", u"1", u"1");  // which takes some room beside the file
  ASSERT_EQ(file->GetMainFile()->Flush(), 0);
  {
    FullDisks const disks;
    Delete(row);
    EXPECT_EQ(file->GetMainFile()->Flush(), 0);
  }
  EXPECT_EQ(GetCounts(), "");
}

TEST_F(DBContainersTest, OfStreamsOfOneTypeTheNewestStays) {
  for (char16_t const* const name : {u"Inside", u"Secure", u"Open"}) {
    SCOPED_TRACE(unistring(name).ToUTF8());
    DBData value;
    for (char const* const bytes : {"oldest", "old", "new"})
      ASSERT_EQ(value.GetBinaryData(true).PublishedAdd(QuadChar::kType_JPEG,
                                                       static_cast<std::uint32_t>(std::strlen(bytes)), bytes),
                0);
    EXPECT_EQ(Content(value), "new");
    DBTransaction transaction;
    DBRecordCursor cursor(*file, orders);
    ASSERT_EQ(cursor.Create(transaction), 0);
    ASSERT_EQ(PutValue(cursor, transaction, name, value), 0);
    EXPECT_EQ(Content(value), "new");
    ASSERT_EQ(transaction.Commit(), 0);
    EXPECT_EQ(GetPicture(cursor, name), "new");
  }
}

TEST_F(DBContainersTest, StreamsOutliveTheirValueAndItsRecord) {
  std::string const photo = Noise(300000, 1);
  HBSerialKey<9> const row = AddPicture(u"Inside", photo);
  DBBinaryData taken;
  {
    DBData value;
    ByteBuffer* data = nullptr;
    ASSERT_EQ(GetValue(DBRecordCursor(*file, orders, row), u"Inside", value), 0);
    ASSERT_EQ(value.GetBinaryData().GetData(QuadChar::kType_JPEG, data), 0);
    taken.AddStreamFromByteBuffer(QuadChar::kType_FILE, *data);
  }
  Delete(row);
  EXPECT_EQ(GetCounts(), "0");
  char tail[10];
  ASSERT_EQ(taken.GetData(0, 299990, 10, tail), 0);
  EXPECT_EQ(std::string(tail, 10), photo.substr(299990));
  taken.RemoveAll();
  EXPECT_EQ(GetCounts(), "");
}

TEST_F(DBContainersTest, NoLinkLeadsOutOfTheFolder) {
  HBSerialKey<9> const row = AddPicture(u"Open", "mine");
  std::string const secret = engine.GetPath("secret").StdioPath();
  std::string const folder = GetFolder() + "/Orders/Open";
  std::filesystem::create_directory(secret);
  ASSERT_EQ(ReplaceWholeFile(UniversalPath(unistring::FromUTF8(secret + "/photo.jpg")), "hers"), 0);
  auto const look = [&] { return GetPicture(DBRecordCursor(*file, orders, row), u"Open"); };
  std::filesystem::rename(folder + "/photo.jpg", folder + "/other.jpg");
  std::filesystem::create_symlink("other.jpg", folder + "/photo.jpg");
  EXPECT_EQ(look(), "mine");  // somebody has put it in order
  std::filesystem::remove(folder + "/photo.jpg");
  std::filesystem::create_symlink(secret + "/photo.jpg", folder + "/photo.jpg");
  EXPECT_EQ(look(), "none");
  std::filesystem::remove_all(folder);
  std::filesystem::create_directory_symlink(secret, folder);
  EXPECT_EQ(look(), "none");
  DBTransaction transaction;
  DBRecordCursor cursor(*file, orders, row);
  EXPECT_EQ(PutPicture(cursor, transaction, u"Open", "another", u"new.jpg"), kErrorCannotStoreFile);
  EXPECT_FALSE(std::filesystem::exists(secret + "/new.jpg"));
}

// Whoever wants what a sweep is about to delete waits for its end.
TEST_F(DBContainersTest, ASweepThatIsBrokenOffKeepsNobodyWaiting) {
  HBSerialKey<9> const row = AddPicture(u"Open", "photo");
  {
    DBData value;  // somebody still shows it
    ASSERT_EQ(GetValue(DBRecordCursor(*file, orders, row), u"Open", value), 0);
    ASSERT_EQ(Content(value), "photo");
    Delete(row);
  }
  DBContainerCalls::SetRCDeleteFromCisternCall([](DBBinaryData&, UniversalPath const&, UniversalPath const&,
                                                  std::uint64_t, bool) -> Error { throw std::bad_alloc(); });
  EXPECT_THROW(GetCounts(), std::bad_alloc);
  DBContainerCalls::SetRCDeleteFromCisternCall(nullptr);
  HBSerialKey<9> const again = AddPicture(u"Open", "photo");
  EXPECT_EQ(GetPicture(DBRecordCursor(*file, orders, again), u"Open"), "photo");
  Delete(again);
  EXPECT_EQ(GetFiles(), std::vector<std::string>());
}

TEST_F(DBContainersTest, FilesWaitForTheirFolderToComeBack) {
  HBSerialKey<9> const row = AddPicture(u"Secure", "x");
  std::filesystem::rename(GetFolder(), GetFolder() + ".away");
  Delete(row);
  EXPECT_EQ(GetCounts(), "0");
  std::filesystem::rename(GetFolder() + ".away", GetFolder());
  Reopen();
  EXPECT_EQ(GetCounts(), "");
  EXPECT_EQ(GetFiles(), Files());
}

// Folders get other names while people work.
TEST_F(DBContainersTest, PicturesFollowADatabaseThatIsMoved) {
  namespace fs = std::filesystem;
  std::string const former = engine.GetPath("Former").StdioPath();
  std::string const newer = engine.GetPath("Newer").StdioPath();
  ASSERT_EQ(session.CloseFileUser(file), 0);
  fs::create_directory(former);
  fs::rename(engine.GetPath().StdioPath(), former + "/Shop.jkd12");
  for (bool const isAlone : {false, true}) {  // its pictures come later
    SCOPED_TRACE(isAlone);
    std::vector<HBSerialKey<9>> rows;
    auto const add = [&] {
      for (char16_t const* const field : {u"Open", u"Secure"})
        rows.push_back(AddPicture(field, std::to_string(isAlone) + std::to_string(rows.size())));
    };
    ASSERT_EQ(session.OpenFileUser(file, engine.GetPath("Former/Shop.jkd12")), 0);
    add();
    if (isAlone) {
      fs::create_directory(newer);
      fs::rename(former + "/Shop.jkd12", newer + "/Shop.jkd12");
    } else {
      fs::rename(former, newer);
    }
    add();
    EXPECT_EQ(fs::exists(former), isAlone);
    auto const check = [&] {
      for (std::size_t i = 0; i < rows.size(); ++i)
        EXPECT_EQ(GetPicture(DBRecordCursor(*file, orders, rows[i]), i % 2 == 0 ? u"Open" : u"Secure"),
                  std::to_string(isAlone) + std::to_string(i));
    };
    check();
    ASSERT_EQ(session.CloseFileUser(file), 0);
    if (isAlone) fs::rename(former + "/Shop", newer + "/Shop");
    ASSERT_EQ(session.OpenFileUser(file, engine.GetPath("Newer/Shop.jkd12")), 0);
    check();
    ASSERT_EQ(session.CloseFileUser(file), 0);
    for (std::string const& folder : {former, newer})
      EXPECT_FALSE(fs::exists(folder + "/Shop.jkd12.outside"));
    if (!isAlone) fs::rename(newer, former);
  }
  ASSERT_EQ(session.OpenFileUser(file, engine.GetPath("Newer/Shop.jkd12")), 0);
}

TEST_F(DBContainersTest, ValuesOutliveTheirFile) {
  std::string const photo = Noise(300000, 1);
  DBData value;
  ASSERT_EQ(GetValue(DBRecordCursor(*file, orders, AddPicture(u"Inside", photo)), u"Inside", value), 0);
  DBData opened = value;
  ByteBuffer* data = nullptr;
  ASSERT_EQ(opened.GetBinaryData().GetData(QuadChar::kType_JPEG, data), 0);
  ASSERT_EQ(session.CloseFileUser(file), 0);
  char byte;
  EXPECT_EQ(value.GetBinaryData().GetData(QuadChar::kType_JPEG, data), kErrorMissing);
  EXPECT_EQ(
      opened.GetBinaryData().GetData(opened.GetBinaryData().GetIndex(QuadChar::kType_JPEG), 0, 1, &byte),
      kErrorReadWrite);
}

TEST_F(DBContainersTest, ApplicationsHearOfFilesOutside) {
  auto const queue = std::make_shared<MsgQ>();
  file->GetMainFile()->SetRemoteStorageEventQ(queue);
  Delete(AddPicture(u"Open", "x"));
  EXPECT_EQ(GetCounts(), "");
  for (auto const event : {RemoteStorageEventMsg::kStored, RemoteStorageEventMsg::kGone}) {
    std::unique_ptr<Msg> const message(queue->TryGetMsg());
    ASSERT_TRUE(message);
    EXPECT_EQ(message->GetCode(), event);
    EXPECT_EQ(static_cast<RemoteStorageEventMsg&>(*message).GetPath(),
              engine.GetPath("Shop/Orders/Open/photo.jpg"));
  }
  EXPECT_EQ(queue->Count(), 0u);
}

// So that a copy of the database can be brought forward with its files, whatever way has led to it.
TEST_F(DBContainersTest, TheRedoLogHasTheFilesOutside) {
  std::filesystem::create_directory(engine.GetPath("Links").StdioPath());
  UniversalPath const link = engine.GetPath("Links/Shop.jkd12");
  std::filesystem::create_symlink(engine.GetPath().StdioPath(), link.StdioPath());
  for (UniversalPath const& way : {engine.GetPath(), link}) {
    SCOPED_TRACE(way.StdioPath());
    ASSERT_EQ(session.CloseFileUser(file), 0);
    ASSERT_EQ(session.OpenFileUser(file, way), 0);
    UniversalPath const path = engine.GetPath(way == link ? "link.log" : "changes.log");
    ASSERT_EQ(file->GetMainFile()->SetLogFile(path), 0);
    std::string const picture = Noise(10000, 1);
    HBSerialKey<9> const row = AddPicture(u"Open", picture);
    AddPicture(u"Inside", Noise(100, 2));
    Delete(row);
    GetCounts();
    ASSERT_EQ(file->GetMainFile()->SetLogFile(UniversalPath()), 0);

    HBLogFile log(path);
    ASSERT_EQ(log.Open(File::kPermissionRead), 0);
    std::vector<HBLogRecord::Type> types;
    while (std::unique_ptr<HBLogRecord> const record = log.GetNextLogRecord()) {
      unistring folder, relative, a, b, copy;
      if (!record->GetRemoteContainerFileInfo(folder, relative, a, b, copy)) continue;
      types.push_back(record->GetType());
      UniversalPath outside;
      ASSERT_TRUE(outside.SetCommandLineFormat(unistring(folder + relative + a + b)));
      EXPECT_EQ(outside, engine.GetPath("Shop/Orders/Open/photo.jpg"));
      UniversalPath const kept = log.GetRemoteContainerRedoLogDirectory().MakeUniversalPath(copy);
      std::string content;
      EXPECT_EQ(ReadWholeFile(kept, content) == 0, record->GetType() == HBLogRecord::kContainerStored);
      EXPECT_TRUE(content.empty() || content == picture);
    }
    EXPECT_EQ(types, (std::vector{HBLogRecord::kContainerStored, HBLogRecord::kContainerDeleted}));
    EXPECT_EQ(log.Close(false), 0);
    EXPECT_TRUE(
        engine.GetPath("Shop.jkd12.outside").Exists());  // what the next opening looks for after a kill
  }
}

TEST_F(DBContainersTest, TheLibraryShowsWhatIsThere) {
  AddPicture(u"Inside", Noise(5000, 1));
  AddPicture(u"Secure", "two");
  GetCounts();
  DBLibrary library(*file, orders);
  EXPECT_EQ(library.GetMemberCount(), 2u);
  std::string found;
  DBMemberTypedIterator<DBLibraryMember> members(library, DBCatalog::kByKey);
  while (DBLibraryMember* const member = members.GetNext()) {
    DBBinaryData value;
    ASSERT_EQ(member->Get(value), 0);
    HBSerialKey<5> key;
    EXPECT_TRUE(library.Lookup(value, key));
    EXPECT_EQ(key, member->GetKey());
    EXPECT_EQ(member->GetReferenceCount(), 1u);
    EXPECT_EQ(member->Delete(), kErrorInUse);
    EXPECT_EQ(member->Open(), kErrorNotPossible);
    found += std::to_string(value.GetMasterSize()) +
             (member->HasFullyLoadedBinaryStream(QuadChar::kType_JPEG) ? "+ " : "- ");
  }
  EXPECT_EQ(found, "5000+ 3- ");

  // Those of the whole file, which no record counts.
  DBBinaryData value;
  ASSERT_EQ(value.Add(QuadChar::kType_PNG, 5, "glyph"), 0);
  ASSERT_EQ(value.Add(QuadChar::kType_GLYPH, 1, "\1"), 0);
  ASSERT_EQ(value.Save(*file, KUnknown, KNull, nullptr, nullptr), 0);
  HBSerialKey<5> const key = value.GetKey();
  ASSERT_EQ(DBLibrary::AdjustReferenceCount(*file, KUnknown, key, 1), 0);
  value.RemoveAll();
  GetCounts();
  DBLibrary glyphs(*file, KUnknown);
  DBLibraryMember member(glyphs, key);
  ByteBuffer data;
  ASSERT_EQ(member.GetDataIntoByteBuffer(QuadChar::kType_PNG, data), 0);
  EXPECT_TRUE(data == ByteBuffer("glyph", 5));
  char bytes[8];
  BlobProxy blob(bytes, sizeof bytes);
  ASSERT_EQ(member.GetDataIntoBlobProxy(QuadChar::kType_PNG, blob), 0);
  EXPECT_EQ(blob.GetSize(), 5u);
  EXPECT_TRUE(member.IsGlyph());
  EXPECT_EQ(glyphs.GetGlyphs(), std::vector<HBSerialKey<5>>{key});
  DBMemberTypedIterator<DBLibraryMember> inOrder(glyphs, DBCatalog::kByType);
  ASSERT_TRUE(inOrder.Next());
  EXPECT_EQ(inOrder.CurrentKey(), key);
  EXPECT_FALSE(inOrder.Next());
  ASSERT_EQ(member.SetGlyph(false), 0);
  EXPECT_FALSE(member.IsGlyph());
  EXPECT_TRUE(glyphs.GetGlyphs().empty());
  EXPECT_EQ(member.AdjustReferenceCount(-1), 0u);
  EXPECT_EQ(member.Get(value), kErrorMissing);

  DBLibraryMember brought(glyphs, KUnknown);
  ASSERT_EQ(value.Add(QuadChar::kType_PNG, 5, "glyph"), 0);
  ASSERT_EQ(brought.Set(value), 0);
  EXPECT_EQ(brought.Delete(), 0);
  EXPECT_FALSE(brought.Exists());
}

TEST_F(DBContainersTest, AValueCanLieAnywhere) {
  std::string const photo = Noise(300000, 1);
  HBSerialKey<9> const row = AddPicture(u"Secure", photo);
  DBData stored;
  ASSERT_EQ(GetValue(DBRecordCursor(*file, orders, row), u"Secure", stored), 0);
  HBTempPosition place(file->GetTempFile());
  ASSERT_EQ(stored.GetBinaryData().SaveToPosition(place, true), 0);
  DBBinaryData copy;
  ASSERT_EQ(copy.Load(place), 0);
  EXPECT_EQ(copy.GetIndex(QuadChar::kType_jpeg), -1);
  EXPECT_EQ(copy.GetMasterSize(), photo.size());
  char tail[5];
  ASSERT_EQ(copy.GetData(copy.GetIndex(QuadChar::kType_JPEG), 299995, 5, tail), 0);
  EXPECT_EQ(std::string(tail, 5), photo.substr(299995));

  // What it holds no more goes.
  DBBinaryData other;
  ASSERT_EQ(other.Add(QuadChar::kType_FILE, 3, "abc"), 0);
  ASSERT_EQ(other.SaveToPosition(place, false), 0);
  ASSERT_EQ(copy.Load(place), 0);
  EXPECT_EQ(copy.GetCount(), 1);
  EXPECT_TRUE(DBBinaryData::IsEqual(copy, other));
  place.Put(HBKey<2>(0x02), "\0\2FILE\0\0\0\3", 10);
  EXPECT_EQ(copy.Load(place), kErrorMissing);
}

TEST_F(DBContainersTest, ARecoveryCountsAnew) {
  std::string const photo = Noise(5000, 1);
  AddPicture(u"Inside", photo);
  HBSerialKey<9> const row = AddPicture(u"Inside", photo);
  AddPicture(u"Inside", Noise(5000, 2));
  HBFile* const main = file->GetMainFile();
  HBSerialKey<5> const first(1);
  HBSerialKey<5> const second(2);
  // As a damaged file may have it: too few, too many, no lists, and a picture whose record was lost.
  LibraryEntry::ChangeCount(main, orders, first, -1);
  LibraryEntry::ChangeCount(main, orders, second, 4);
  HBPosition(main, KNull).Delete(LibraryEntry::GetIndexPath(orders));
  HBPosition records(main, orders);
  ASSERT_TRUE(HBPosition(records, KItems).Delete(HBSerialKey<9>(3)));
  {
    DBLogger logger(engine.GetPath("Recover.log"), false);
    RecoverInfo info(&logger);
    Task task(0, Task::kCancellable, 0, 0);
    file->Recover(task, info);
  }
  std::string log;
  ASSERT_EQ(ReadWholeFile(engine.GetPath("Recover.log"), log), 0);
  EXPECT_NE(log.find("the number of uses was wrong by 1."), std::string::npos) << log;
  EXPECT_NE(log.find("Found 1 container contents that no record uses."), std::string::npos) << log;
  EXPECT_EQ(GetCounts(), "2 5");
  EXPECT_EQ(GetPicture(DBRecordCursor(*file, orders, row), u"Inside"), photo);
  AddPicture(u"Inside", photo);
  EXPECT_EQ(GetCounts(), "3 5");

  // Records still name what was lost, and get no other picture instead.
  HBPosition(main, orders).Delete(KLibrary);
  {
    DBLogger logger(engine.GetPath("Recover.log"), false);
    RecoverInfo info(&logger);
    Task task(0, Task::kCancellable, 0, 0);
    file->Recover(task, info);
  }
  AddPicture(u"Inside", "new");
  EXPECT_EQ(GetPicture(DBRecordCursor(*file, orders, row), u"Inside"), "none");
  EXPECT_EQ(GetCounts(), "1");
  {
    DBTransaction transaction;
    DBRecordCursor const source(*file, orders, row);
    DBRecordCursor copy(*file, orders);
    ASSERT_EQ(copy.Create(transaction, &source), 0);
    EXPECT_EQ(GetPicture(copy, u"Inside"), "none");
    ASSERT_EQ(transaction.Commit(), 0);
  }
  EXPECT_EQ(GetCounts(), "1");
  // It is read anew once, also when the one that was to come is lost, too.
  DBTransaction transaction;
  DBRecordCursor source(*file, orders, row);
  ASSERT_EQ(PutPicture(source, transaction, u"Inside", "newer"), 0);
  HBPosition(main, orders).Delete(KLibrary);
  DBRecordCursor copy(*file, orders);
  ASSERT_EQ(copy.Create(transaction, &source), 0);
  EXPECT_EQ(GetPicture(copy, u"Inside"), "none");
}

// Whoever enters the same picture again writes it anew, and gives that up. Somebody else still has it for a record that he hasn't
// committed yet.
TEST_F(DBContainersTest, RepairedPicturesStayForAllWhoHaveThem) {
  std::string const photo = Noise(5000, 1);
  DBTransaction transaction;
  DBRecordCursor cursor(*file, orders);
  ASSERT_EQ(cursor.Create(transaction), 0);
  ASSERT_EQ(PutPicture(cursor, transaction, u"Secure", photo), 0);
  ASSERT_EQ(GetFiles().size(), 1u);
  std::filesystem::remove(GetFolder() + "/" + GetFiles()[0]);
  {
    DBTransaction other;
    DBRecordCursor same(*file, orders);
    ASSERT_EQ(same.Create(other), 0);
    ASSERT_EQ(PutPicture(same, other, u"Secure", photo), 0);
  }
  static_cast<ContainerStore&>(DBContainerStore::Get()).SweepAll(*file);
  EXPECT_EQ(GetPicture(cursor, u"Secure"), photo);
  EXPECT_EQ(transaction.Commit(), 0);
  EXPECT_EQ(GetCounts(), "1");
  EXPECT_EQ(GetPicture(cursor, u"Secure"), photo);
}

// What has lost its record gets a new one.
TEST_F(DBContainersTest, LostRecordsLeaveTheirPictures) {
  AddFields({{u"From", kDataText}});
  std::string const photo = Noise(300000, 1);
  HBSerialKey<9> const row = AddPicture(u"Secure", photo);
  AddPicture(u"Secure", photo);
  AddPicture(u"Inside", "kept");
  HBFile* const main = file->GetMainFile();
  HBPosition records(main, orders);
  for (std::uint64_t const lost : {1, 2}) HBPosition(records, KItems).Delete(HBSerialKey<9>(lost));

  // One of the whole file, which the application has.
  DBLibrary shared(*file, KUnknown);
  DBLibraryMember icon(shared, KUnknown);
  DBBinaryData value;
  ASSERT_EQ(value.Add(QuadChar::kType_PNG, 4, "icon"), 0);
  ASSERT_EQ(icon.Set(value), 0);
  EXPECT_EQ(icon.Set(value), kErrorNotPossible);
  EXPECT_EQ(icon.AdjustReferenceCount(3), 3u);

  DBLogger logger(engine.GetPath("Recover.log"), false);
  RecoverInfo info(&logger);
  Task task(0, Task::kCancellable, 0, 0);
  file->Recover(task, info);
  ASSERT_EQ(info.GetStranded().size(), 1u);
  EXPECT_EQ(icon.GetReferenceCount(), 3u);
  struct : DBLibraryMemberChecker {
    bool operator()(DBLibraryMember& member) override { return member.GetReferenceCount() == 3; }
  } checker;
  EXPECT_TRUE(DBLibraryRecoverer(*file, KUnknown, info).ApplyReferenceCountDeltas(&checker));
  EXPECT_EQ(icon.GetReferenceCount(), 1u);
  EXPECT_FALSE(DBLibraryRecoverer(*file, KUnknown, info).ApplyReferenceCountDeltas());
  EXPECT_EQ(info.GetStranded().size(), 2u);

  EXPECT_EQ(DBLibraryRecoverer::MoveStrandedObjects(*file, info), kErrorNoTable);
  ChangeField(u"Customer", [](DBField& field) { field.SetValidationOptions(DBField::kNotEmpty); });
  DBRecordCursor cursor(*file, orders);
  info.SetTarget({orders, HBSerialKey<5>(FieldOf(cursor, u"Inside").GetKey()),
                  HBSerialKey<5>(FieldOf(cursor, u"From").GetKey())});
  ASSERT_EQ(DBLibraryRecoverer::MoveStrandedObjects(*file, info), 0);
  std::string found;
  while (cursor.GetNext()) {
    DBData inside;
    ASSERT_EQ(GetValue(cursor, u"Inside", inside), 0);
    found += std::to_string(inside.GetBinaryData().GetMasterSize()) + Get(cursor, u"From") + " ";
  }
  EXPECT_EQ(found, "4 300000Orders 4 ");
  EXPECT_EQ(GetCounts(), "1 1 1");
  EXPECT_EQ(GetFiles(), Files());
  static_cast<void>(row);
}

// A page is lost, with some of its pieces.
TEST_F(DBContainersTest, APictureThatIsPutAgainReplacesTheDamagedOne) {
  std::string const photo = Noise(300000, 1);
  HBSerialKey<9> const row = AddPicture(u"Inside", photo);
  HBKey<255> pieces = LibraryEntry::GetPath(orders, HBSerialKey<5>(1));
  pieces.Append(DBBinaryData::MakeDataKey(QuadChar::kType_JPEG));
  HBPosition stream(file->GetMainFile(), pieces);
  for (std::uint64_t const lost : {200, 201, 202}) ASSERT_TRUE(stream.Delete(HBSerialKey<5>(lost)));
  EXPECT_EQ(GetPicture(DBRecordCursor(*file, orders, row), u"Inside"), "unreadable");
  {
    DBTransaction transaction;
    DBRecordCursor cursor(*file, orders, row);
    ASSERT_EQ(PutPicture(cursor, transaction, u"Inside", photo), 0);
    ASSERT_EQ(transaction.Commit(), 0);
  }
  EXPECT_TRUE(GetPicture(DBRecordCursor(*file, orders, row), u"Inside") == photo);
  AddPicture(u"Inside", photo);
  EXPECT_EQ(GetCounts(), "2");
}

// Who copies a record whose picture a damaged page has taken along hears so, and the other one keeps its own.
TEST_F(DBContainersTest, ALostPictureTakesNoOthersPlace) {
  AddFields({{u"Logo", kDataContainer, DBField::kGlobal}});
  DBRecordCursor const damaged(*file, orders, AddPicture(u"Inside", "lost"));
  DBRecordCursor other(*file, orders, AddPicture(u"Inside", "good"));
  DBData value;
  DBTransaction transaction;
  ASSERT_EQ(PutPicture(other, transaction, u"Logo", "good"), 0);
  HBPosition(file->GetMainFile(), KNull).Delete(LibraryEntry::GetPath(orders, HBSerialKey<5>(1)));
  for (char16_t const* const field : {u"Inside", u"Logo"}) {
    ASSERT_EQ(GetValue(damaged, u"Inside", value), 0);
    EXPECT_EQ(PutValue(other, transaction, field, value), kErrorMissing);
    ASSERT_EQ(transaction.Commit(), 0);
    EXPECT_EQ(GetPicture(other, field), "good");
  }
}

// Their records find them empty.
TEST_F(DBContainersTest, ARecoveryTellsOfLostPictures) {
  for (unsigned i = 1; i <= 4; ++i) AddPicture(u"Inside", Noise(300000, i));
  auto const recover = [&] {
    UniversalPath const path = engine.GetPath("Recover.log");
    {
      DBLogger logger(path, false);
      RecoverInfo info(&logger);
      Task task(0, Task::kCancellable, 0, 0);
      file->Recover(task, info);
    }
    return ReadFile(path);
  };
  EXPECT_EQ(recover().find("lost or damaged"), std::string::npos);
  HBPosition pictures(file->GetMainFile(), LibraryEntry::GetItemsPath(orders));
  EXPECT_TRUE(pictures.Delete(HBSerialKey<5>(2)));
  EXPECT_TRUE(HBPosition(pictures, HBSerialKey<5>(4)).Delete(KType));  // what it consists of
  HBPosition const third(pictures, HBSerialKey<5>(3));
  EXPECT_TRUE(HBPosition(third, DBBinaryData::MakeDataKey(QuadChar::kType_JPEG)).Delete(HBSerialKey<5>(200)));
  std::string const log = recover();
  EXPECT_NE(log.find("3 container contents that records use are lost or damaged."), std::string::npos) << log;
}

}  // namespace Velmar
