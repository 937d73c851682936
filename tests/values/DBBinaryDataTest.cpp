#include "DBBinaryData.h"

#include <gtest/gtest.h>

#include <cstdlib>
#include <filesystem>

#include "../support/Bytes.h"
#include "../support/Places.h"
#include "../support/TestFolder.h"
#include "support/CipherStreams.h"
#include "support/Directory.h"
#include "support/Image2D.h"
#include "support/MediaMetadata.h"
#include "support/Task.h"
#include "support/WholeFile.h"
#include "vaultine/values/DBContainerStore.h"
#include "vaultine/values/DBValueContext.h"

namespace Velmar {

namespace {

UniversalPath Picture(char const* name) {
  return UniversalPath(unistring::FromUTF8(std::string(kTestData) + "/pictures/" + name));
}

void Write(UniversalPath const& path, std::string const& bytes) {
  ASSERT_EQ(ReplaceWholeFile(path, bytes), 0);
}

std::string Read(UniversalPath const& path) {
  std::string bytes;
  EXPECT_EQ(ReadWholeFile(path, bytes), 0);
  return bytes;
}

std::string Content(DBBinaryData& value, QuadChar type) {
  ByteBuffer* data = nullptr;
  if (value.GetData(type, data) != 0) return "none";
  std::string bytes(data->GetSize(), '\0');
  EXPECT_EQ(data->Get(0, bytes.size(), bytes.data()), 0);
  return bytes;
}

Error Add(DBBinaryData& value, QuadChar type, std::string const& bytes) {
  return value.Add(type, static_cast<std::uint32_t>(bytes.size()), bytes.data());
}

// The types in their order, such as "FNAM JPEG SIZE".
std::string Types(DBBinaryData const& value) {
  std::string types;
  for (int i = 0; i < value.GetCount(); ++i)
    types += (i ? " " : "") + value.GetType(i).GetQuadAsText().ToUTF8();
  return types;
}

}  // namespace

// --- Streams -----------------------------------------------------------------------------------------------

TEST(DBBinaryData, StreamsStandInTheOrderOfTheirTypes) {
  DBBinaryData value;
  for (char const* bytes : {"1", "2", ""}) ASSERT_EQ(Add(value, QuadChar::kType_JPEG, bytes), 0);
  ASSERT_EQ(Add(value, QuadChar::kType_FNAM, "n"), 0);
  EXPECT_EQ(Types(value), "JPEG JPEG JPEG FNAM");  // by their numbers
  EXPECT_EQ(value.GetIndex(QuadChar::kType_JPEG), 1);
  EXPECT_EQ(Content(value, QuadChar::kType_JPEG), "2");
  EXPECT_EQ(value.GetType(-1), QuadChar());
  EXPECT_EQ(value.GetSize(4), 0u);
  ByteBuffer* data = nullptr;
  EXPECT_EQ(value.GetData(4, data), kErrorMissing);
  EXPECT_FALSE(data);
  EXPECT_TRUE(value.Remove(QuadChar::kType_JPEG));
  EXPECT_FALSE(value.Remove(QuadChar::kType_PNG));
  EXPECT_EQ(Types(value), "JPEG JPEG FNAM");
}

TEST(DBBinaryData, OneStreamStandsForTheValue) {
  struct {
    std::vector<QuadChar> types;
    char const* main;
    QuadChar master;
    QuadChar viewable;
  } const cases[] = {
      {{}, nullptr, {}, {}},
      {{QuadChar::kType_FNAM, QuadChar::kType_JPEG}, nullptr, QuadChar::kType_JPEG, QuadChar::kType_JPEG},
      {{QuadChar::kType_PDF, QuadChar::kType_JPEG}, nullptr, QuadChar::kType_JPEG, QuadChar::kType_JPEG},
      {{QuadChar::kType_PDF, QuadChar::kType_JPEG}, "PDF ", QuadChar::kType_PDF, QuadChar::kType_PDF},
      {{QuadChar::kType_PSD, QuadChar::kType_JPEG}, nullptr, QuadChar::kType_PSD, QuadChar::kType_JPEG},
      {{QuadChar::kType_JPEG, QuadChar::kType_FILE}, nullptr, QuadChar::kType_FILE, QuadChar::kType_FILE},
      {{QuadChar::kType_VQLConst}, nullptr, {}, {}},
  };
  for (auto const& c : cases) {
    DBBinaryData value;
    for (QuadChar const type : c.types) ASSERT_EQ(Add(value, type, "12"), 0);
    if (c.main) {
      ASSERT_EQ(Add(value, QuadChar::kType_MAIN, c.main), 0);
    }
    SCOPED_TRACE(Types(value));
    EXPECT_EQ(value.GetMasterType(), c.master);
    EXPECT_EQ(value.GetViewableType(), c.viewable);
    EXPECT_EQ(value.GetMasterSize(), c.master == QuadChar() ? 0u : 2u);
    EXPECT_EQ(Content(value, QuadChar::kType_main), c.master == QuadChar() ? "none" : "12");
  }
}

TEST(DBBinaryData, EqualContentsHaveOneDigest) {
  DBBinaryData a;
  DBBinaryData b;
  for (DBBinaryData* value : {&a, &b}) {
    ASSERT_EQ(Add(*value, QuadChar::kType_JPEG, "a picture"), 0);
    ASSERT_EQ(Add(*value, QuadChar::kType_FNAM, "name"), 0);
  }
  EXPECT_TRUE(DBBinaryData::IsEqual(a, b));
  ASSERT_EQ(Add(a, QuadChar::kType_ENCR, "key"), 0);
  ASSERT_EQ(Add(a, QuadChar::kType_jpeg, "place"), 0);
  EXPECT_TRUE(DBBinaryData::IsEqual(a, b));
  a.SetType(a.GetIndex(QuadChar::kType_JPEG), QuadChar::kType_PNG);
  EXPECT_FALSE(DBBinaryData::IsEqual(a, b));
  a = b;
  EXPECT_TRUE(DBBinaryData::IsEqual(a, b));
  ASSERT_EQ(Add(a, QuadChar::kType_REMO, "x"), 0);
  EXPECT_FALSE(DBBinaryData::IsEqual(a, b));
  EXPECT_EQ(b.GetMasterMD5(), u"101A0E3E2F58188B3E2FFC1057316C13");
}

TEST(DBBinaryData, WhatIsWrittenIntoAStreamCounts) {
  DBBinaryData value;
  ByteBuffer& picture = value.Add(QuadChar::kType_PNG);
  ByteBuffer& name = value.Add(QuadChar::kType_FNAM);  // it goes before the other
  ASSERT_EQ(picture.Set("one", 3), 0);
  ASSERT_EQ(name.Set("n", 1), 0);
  EXPECT_EQ(Content(value, QuadChar::kType_PNG), "one");
  DBBinaryData former = value;
  EXPECT_TRUE(DBBinaryData::IsEqual(value, former));
  ASSERT_EQ(picture.Set("two", 3), 0);
  DBBinaryData copy = value;
  EXPECT_FALSE(DBBinaryData::IsEqual(copy, former));
  EXPECT_FALSE(DBBinaryData::IsEqual(value, former));
  EXPECT_TRUE(DBBinaryData::IsEqual(copy, value));
}

TEST(DBBinaryData, ComesInPieces) {
  std::string const bytes = Counting((3 << 20) + 5);
  DBBinaryData value;
  std::uint32_t const index = value.BeginAdd(QuadChar::kType_MP4);
  for (std::size_t at = 0; at < bytes.size(); at += 100000) {
    std::string const piece = bytes.substr(at, 100000);
    ASSERT_EQ(value.AppendAdd(index, static_cast<std::uint32_t>(piece.size()), piece.data()), 0);
  }
  ASSERT_EQ(value.FinishAdd(index), 0);
  EXPECT_EQ(Content(value, QuadChar::kType_MP4), bytes);
  EXPECT_LT(value.GetMemoryFootprint(), 1000u);  // it lies in a file
  DBBinaryData copy = value;
  value.RemoveAll();
  EXPECT_EQ(Content(copy, QuadChar::kType_MP4), bytes);

  std::uint32_t const picture = value.BeginAdd(QuadChar::kType_PNG);
  std::uint32_t const name = value.BeginAdd(QuadChar::kType_FNAM);  // it goes before the other
  ASSERT_EQ(value.AppendAdd(picture, 7, "picture"), 0);
  ASSERT_EQ(value.AppendAdd(name, 4, "name"), 0);
  ASSERT_EQ(value.FinishAdd(name), 0);
  ASSERT_EQ(value.FinishAdd(picture), 0);
  EXPECT_EQ(Content(value, QuadChar::kType_PNG), "picture");
  EXPECT_EQ(Content(value, QuadChar::kType_FNAM), "name");

  EXPECT_EQ(copy.AppendAdd(index, 1, "x"), kErrorOutOfRange);
  EXPECT_EQ(copy.FinishAdd(index), kErrorOutOfRange);
  EXPECT_EQ(copy.AppendAdd(7, 1, "x"), kErrorOutOfRange);
  EXPECT_EQ(copy.AppendAdd(copy.BeginAdd(QuadChar::kType_MP4), 1, "x"),
            kErrorOutOfRange);  // the older one's index
}

// It may be of an encrypted database.
TEST(DBBinaryData, WhatIsTooLongForMemoryCannotBeReadOnTheDisk) {
  TestFolder const folder;
  ::setenv("TMPDIR", folder.GetPath().c_str(), 1);
  std::string bytes;
  for (int i = 0; bytes.size() < 2500000; ++i) bytes += "secret " + std::to_string(i);
  DBBinaryData value;
  std::uint32_t const index = value.BeginAdd(QuadChar::kType_MP4);
  for (std::size_t at = 0; at < bytes.size(); at += 99999) {
    std::string const piece = bytes.substr(at, 99999);
    ASSERT_EQ(value.AppendAdd(index, static_cast<std::uint32_t>(piece.size()), piece.data()), 0);
  }
  ASSERT_EQ(value.FinishAdd(index), 0);
  DBBinaryData copy = value;
  int files = 0;
  for (auto const& entry : std::filesystem::recursive_directory_iterator(folder.GetPath())) {
    if (!entry.is_regular_file()) continue;
    ++files;
    EXPECT_EQ(Read(UniversalPath(unistring::FromUTF8(entry.path().string()))).find("secret"),
              std::string::npos);
  }
  EXPECT_EQ(files, 1);
  std::string middle(1000, '\0');
  ASSERT_EQ(copy.GetData(0, 1234567, 1000, middle.data()), 0);
  EXPECT_EQ(middle, bytes.substr(1234567, 1000));
  EXPECT_EQ(Content(value, QuadChar::kType_MP4), bytes);
  ::setenv("TMPDIR", "/tmp", 1);
}

TEST(DBBinaryData, OthersDoNotSeeItsBookkeeping) {
  DBBinaryData value;
  for (QuadChar const type :
       {QuadChar::kType_REMO, QuadChar::kType_jpeg, QuadChar::kType_FNAM, QuadChar::kType_JPEG})
    ASSERT_EQ(Add(value, type, type.GetQuadAsText().ToUTF8()), 0);
  EXPECT_EQ(value.GetPublishedCount(), 2);
  EXPECT_EQ(value.GetPublishedType(0), QuadChar::kType_JPEG);
  EXPECT_EQ(value.GetPublishedType(1), QuadChar::kType_FNAM);
  EXPECT_EQ(value.GetPublishedType(2), QuadChar());
  EXPECT_EQ(value.GetPublishedIndex(QuadChar::kType_FNAM), 1);
  EXPECT_EQ(value.GetPublishedIndex(QuadChar::kType_REMO), -1);
  char bytes[4];
  ASSERT_EQ(value.GetPublishedData(1, 1, 3, bytes), 0);
  EXPECT_EQ(std::string(bytes, 3), "NAM");
  EXPECT_EQ(value.GetPublishedData(2, 0, 1, bytes), kErrorMissing);
  EXPECT_EQ(value.PublishedAdd(QuadChar::kType_ENCR, 1, "x"), kErrorNotPossible);
  EXPECT_FALSE(value.PublishedRemove(QuadChar::kType_REMO));
  EXPECT_TRUE(value.PublishedRemove(QuadChar::kType_FNAM));

  std::uint32_t index = 0;
  EXPECT_EQ(value.PublishedBeginAdd(QuadChar::kType_main, index), kErrorNotPossible);
  ASSERT_EQ(value.PublishedBeginAdd(QuadChar("ABCD"), index), 0);
  ASSERT_EQ(value.AppendAdd(index, 4, "1234"), 0);
  ASSERT_EQ(value.FinishAdd(index), 0);
  EXPECT_EQ(Content(value, QuadChar("ABCD")), "1234");

  index = value.PublishedConstructAdd(u"file:song.mp3");
  ASSERT_EQ(value.AppendAdd(index, 4, "1234"), 0);
  ASSERT_EQ(value.FinishAdd(index), 0);
  EXPECT_EQ(Types(value), "MP3  FNAM");
  EXPECT_EQ(value.ConvertToText(), u"song.mp3");
}

// --- Files -------------------------------------------------------------------------------------------------

TEST(DBBinaryData, FilesBecomeStreamsAndFilesAgain) {
  TestFolder const folder;
  struct {
    QuadChar type;
    std::size_t size;
    std::string (*expected)(std::string const&);
  } const cases[] = {
      {QuadChar::kType_FILE, 2500000, [](std::string const& bytes) { return bytes; }},
      {QuadChar::kType_FILE, 0, [](std::string const& bytes) { return bytes; }},
      {QuadChar::kType_ZLIB, 2500000, [](std::string const& bytes) { return bytes; }},
      {QuadChar::kType_ZLIB, 0, [](std::string const& bytes) { return bytes; }},
      {QuadChar::kType_PICT, 600,
       [](std::string const& bytes) { return std::string(512, '\0') + bytes.substr(512); }},
      {QuadChar::kType_PICT, 100, [](std::string const&) { return std::string(512, '\0'); }},
  };
  int number = 0;
  for (auto const& c : cases) {
    SCOPED_TRACE(c.type.GetQuadAsText().ToUTF8() + std::to_string(c.size));
    std::string const bytes = Counting(c.size);
    UniversalPath const from = folder.Get("from" + std::to_string(++number));
    UniversalPath const to = folder.Get("to" + std::to_string(number));
    Write(from, bytes);
    DBBinaryData value;
    ASSERT_EQ(value.AddStreamFromFile(c.type, from), 0);
    if (c.type == QuadChar::kType_FILE) {
      EXPECT_EQ(value.GetStreamFilePath(c.type), from);
    } else if (c.type == QuadChar::kType_ZLIB && c.size != 0) {
      EXPECT_EQ(value.GetMasterSize(true), c.size);
      EXPECT_LT(value.GetMasterSize(), c.size / 2);
      EXPECT_EQ(Content(value, c.type).substr(0, 16), std::string("\x1F\x8B\x08\x08\0\0\0\0\2\3from3", 16));
    }
    ASSERT_EQ(value.WriteStreamToFile(c.type, to), 0);
    EXPECT_EQ(Read(to), c.expected(bytes));
    EXPECT_EQ(value.WriteStreamToFile(c.type, to), kErrorExistsAlready);
  }
  DBBinaryData value;
  EXPECT_EQ(value.AddStreamFromFile(QuadChar::kType_FILE, folder.Get("none")), kErrorDoesNotExist);
  EXPECT_EQ(value.AddStreamFromFile(QuadChar::kType_FORK, folder.Get("from1")), kErrorNotPossible);
  EXPECT_EQ(value.GetCount(), 0);
  EXPECT_EQ(value.WriteStreamToFile(QuadChar::kType_FILE, folder.Get("new")), kErrorMissing);
  EXPECT_FALSE(folder.Get("new").Exists());
  ASSERT_EQ(value.Add(QuadChar::kType_FILE, 3, "abc"), 0);
  EXPECT_EQ(value.WriteStreamToFile(QuadChar::kType_FILE, UniversalPath()), kErrorDoesNotExist);
}

TEST(DBBinaryData, PackedStreamsMayBeginLaterAndAreChecked) {
  TestFolder const folder;
  std::string const bytes = Counting(100000);
  Write(folder.Get("from"), bytes);
  DBBinaryData value;
  ASSERT_EQ(value.AddStreamFromFile(QuadChar::kType_ZLIB, folder.Get("from")), 0);
  std::string const packed = Content(value, QuadChar::kType_ZLIB);
  struct {
    std::string bytes;
    int error;
  } const cases[] = {{"OTHER..." + packed, 0},
                     {packed + "and more", 0},
                     {packed.substr(0, packed.size() - 20), kErrorMissing},
                     {"no packed data at all", kErrorMissing}};
  for (auto const& c : cases) {
    DBBinaryData other;
    ASSERT_EQ(Add(other, QuadChar::kType_ZLIB, c.bytes), 0);
    EXPECT_EQ(other.WriteStreamToFile(QuadChar::kType_ZLIB, folder.Get("to")), c.error);
    EXPECT_EQ(folder.Get("to").Exists(), c.error == 0);
    if (c.error == 0) {
      EXPECT_EQ(Read(folder.Get("to")), bytes);
    }
    static_cast<void>(folder.Get("to").Delete());
  }
}

TEST(DBBinaryData, ATaskCanStopIt) {
  TestFolder const folder;
  Write(folder.Get("from"), Counting(3000000));
  TaskHandler handler;
  handler.SetTerminated(true);
  Task task(0, Task::kCancellable, 0, 0, &handler);
  task.Begin();
  DBBinaryData value;
  EXPECT_EQ(value.AddStreamFromFile(QuadChar::kType_ZLIB, folder.Get("from"), &task), kErrorCancelled);
  EXPECT_EQ(value.GetCount(), 0);
  ASSERT_EQ(value.AddStreamFromFile(QuadChar::kType_FILE, folder.Get("from")), 0);
  EXPECT_EQ(value.WriteStreamToFile(QuadChar::kType_FILE, folder.Get("to"), &task), kErrorCancelled);
  EXPECT_FALSE(folder.Get("to").Exists());
}

TEST(DBBinaryData, GivesUnitsToABuffer) {
  std::string const bytes = Counting(2500000);
  DBBinaryData value;
  ASSERT_EQ(Add(value, QuadChar::kType_FILE, bytes), 0);
  std::string unit(1 << 20, '\0');
  std::uint32_t written = 0;
  auto const write = [&](char* to, std::uint32_t offset, std::uint32_t size) {
    return value.WriteStreamToBuffer(QuadChar::kType_main, to, offset, size, written);
  };
  ASSERT_EQ(write(unit.data(), 5, 1 << 20), 0);
  EXPECT_EQ(written, 1u << 20);
  EXPECT_EQ(unit, bytes.substr(5, 1 << 20));
  ASSERT_EQ(write(unit.data(), 2499990, 1 << 20), 0);
  EXPECT_EQ(written, 10u);
  EXPECT_EQ(write(unit.data(), 2500000, 1 << 20), kErrorEndOfFile);
  EXPECT_EQ(write(unit.data(), 0, 1000), kErrorOutOfMemory);
  EXPECT_EQ(write(nullptr, 0, 1 << 20), kErrorEmpty);
}

TEST(DBBinaryData, TheNameOfAFileTellsWhatItBecomes) {
  TestFolder const folder;
  struct {
    char const* name;
    std::string bytes;
    bool asFile;
    char const* types;
    QuadChar master;
  } const cases[] = {
      {"a.png", Read(Picture("alpha.png")), false, "PNG  SIZE DPI  FNAM", QuadChar::kType_PNG},
      {"a.png", Read(Picture("alpha.png")), true, "FILE FNAM", QuadChar::kType_FILE},
      {"b.jpg", Read(Picture("camera.jpg")), false, "JPEG MAIN ROT8 SIZE DPI  FNAM", QuadChar::kType_JPEG},
      {"c.jpg", "no picture", false, "FILE FNAM", QuadChar::kType_FILE},
      {"d.pdf", "%PDF-", false, "PDF  FNAM", QuadChar::kType_PDF},
      {"e.mp3", "sound", false, "MP3  FNAM", QuadChar::kType_MP3},
      {"f.psd", "drawing", false, "FILE FNAM", QuadChar::kType_FILE},
      {"g.txt", "text", false, "FILE FNAM", QuadChar::kType_FILE},
      {"h", "", false, "FILE FNAM", QuadChar::kType_FILE},
  };
  for (auto const& c : cases) {
    SCOPED_TRACE(c.name);
    UniversalPath const path = folder.Get(c.name);
    Write(path, c.bytes);
    DBBinaryData value;
    ASSERT_EQ(value.LoadFromFile(path, c.asFile), 0);
    DBBinaryData other;
    ASSERT_EQ(other.LoadFromBytes(
                  path, {}, std::make_unique<ByteBuffer>(c.bytes.data(), c.bytes.size()).get(), c.asFile),
              0);
    for (DBBinaryData* made : {&value, &other}) {
      std::string types = Types(*made);
      std::vector<std::string> found;
      EXPECT_EQ(types.size(), std::strlen(c.types)) << types;
      for (std::size_t at = 0; at < std::strlen(c.types); at += 5)
        EXPECT_NE(types.find(std::string(c.types + at, 4)), std::string::npos) << types;
      EXPECT_EQ(made->GetMasterType(), c.master);
      EXPECT_EQ(made->ConvertToText(), unistring::FromASCII(c.name));
      EXPECT_EQ(Content(*made, QuadChar::kType_main), c.bytes);
    }
    EXPECT_TRUE(DBBinaryData::IsEqual(value, other));
  }
  DBBinaryData value;
  EXPECT_EQ(value.LoadFromFile(folder.Get("none")), kErrorDoesNotExist);
  EXPECT_EQ(value.GetCount(), 0);
}

TEST(DBBinaryData, NamesAreAlwaysThere) {
  DBBinaryData value;
  EXPECT_EQ(value.GetFileName().GetName(), u".txt");  // behind the engine's word for it
  ASSERT_EQ(Add(value, QuadChar::kType_FILE, "x"), 0);
  EXPECT_EQ(value.GetFileName().GetName(), u".dat");
  value.SetType(0, QuadChar::kType_PNG);
  EXPECT_EQ(value.GetFileName().GetName(), u".png");
  ASSERT_EQ(value.GenerateFNAM(UniversalPath(unistring(u"/a/b/Report.EMF")), kType_Image), 0);
  UniversalPath path;
  ASSERT_EQ(value.GetFNAM(path), 0);
  EXPECT_EQ(path.GetUserEntryFormat(), u"image:Report.EMF");
  EXPECT_EQ(value.GetExtensionForStream(QuadChar::kType_META), u".emf");
  EXPECT_EQ(value.GetExtensionForStream(QuadChar::kType_ZLIB), u".EMF.gz");
  EXPECT_EQ(value.GetExtensionForStream(QuadChar::kType_PICT), u"._pct");
  EXPECT_EQ(value.GetExtensionForStream(QuadChar::kType_JPEG), u".jpg");
}

// --- Sizes -------------------------------------------------------------------------------------------------

TEST(DBBinaryData, CountsWhatLiesWhere) {
  DBBinaryData value;
  ASSERT_EQ(Add(value, QuadChar::kType_JPEG, "x"), 0);
  ASSERT_EQ(Add(value, QuadChar::kType_PNG, std::string(4097, 'x')), 0);
  ASSERT_EQ(Add(value, QuadChar::kType_FNAM, "name"), 0);
  EXPECT_EQ(value.GetRemotableSize(0), 4098u);
  EXPECT_EQ(value.GetRemotableSize(4096), 4096u + 8192u);
  std::int64_t embedded = 0;
  std::int64_t external = 0;
  std::int16_t files = 0;
  value.GetTotalSize(embedded, external, files);
  EXPECT_EQ(embedded, 4098 + 4 + 3 * 8);
  EXPECT_EQ(external, 0);
  EXPECT_EQ(value.GetRCType(), DBBinaryData::kEmbedded);

  ASSERT_EQ((DBContainerPlace{0, 3, u"Pictures/"}).Write(value.Add(QuadChar::kType_REMO)), 0);
  DBContainerFile file;
  file.size = 70000;
  ASSERT_EQ(file.Write(value.Add(QuadChar::kType_png)), 0);
  EXPECT_EQ(value.GetRCType(), DBBinaryData::kOpenStorage);
  EXPECT_EQ(value.GetRemotableSize(0), 70000u);
  value.GetTotalSize(embedded, external, files);
  EXPECT_EQ(embedded, 4 + 8 + 18 + 8);
  EXPECT_EQ(external, 70001);
  EXPECT_EQ(files, 2);
  EXPECT_EQ(value.GetMasterType(), QuadChar::kType_PNG);
  EXPECT_EQ(value.GetMasterSize(), 70000u);
  EXPECT_EQ(DBBinaryData::ExtractDataType(DBBinaryData::MakeDataKey(QuadChar::kType_PNG)),
            QuadChar::kType_PNG);
}

// --- Where it lies -----------------------------------------------------------------------------------------

TEST(DBContainerPlace, PinnedBytes) {
  struct {
    DBContainerPlace place;
    std::string bytes;
    char16_t const* folder;
    char16_t const* prefix;
  } const cases[] = {
      {{0, 3, u"Some/Pictures"}, std::string("\0\0\0\0\3\0\0\0Some/Pictures\0", 22), u"Some\\Pictures", u""},
      {{0, -1, u""}, std::string("\0\0\0\0\xFF\xFF\xFF\xFF", 8), u"", u""},
      {{2, 200, u""}, std::string("\2\0\0\0\xC8\0\0\0", 8), u"Secure\\", u""},
      {{0, 1, u"a/b/c:"}, std::string("\0\0\0\0\1\0\0\0a/b/c:\0", 15), u"a\\b\\", u"c"},
      {{0, 1, u"c:"}, std::string("\0\0\0\0\1\0\0\0c:\0", 11), u"", u"c"},
  };
  for (auto const& c : cases) {
    ByteBuffer buffer;
    ASSERT_EQ(c.place.Write(buffer), 0);
    EXPECT_TRUE(buffer == ByteBuffer(c.bytes.data(), c.bytes.size()));
    EXPECT_EQ(DBContainerPlace::Read(buffer), c.place);
    unistring folder;
    unistring prefix;
    c.place.GetRelativeFolder(folder, prefix);
    EXPECT_EQ(folder, c.folder);
    EXPECT_EQ(prefix, c.prefix);
  }
  EXPECT_EQ(DBContainerPlace::Read(ByteBuffer("\2\0", 2)), DBContainerPlace());
}

// Files of secure storage are found by it.
TEST(DBContainerPlace, SecureNamesNeverChange) {
  CRC crc;
  unistring folder;
  unistring name;
  DBContainerPlace::GenerateSecureName(crc, QuadChar::kType_JPEG, folder, name);
  EXPECT_EQ(folder + name, u"26\\0E\\4DDBE1C0\\1841A7BA\\EF0E14F4\\CFDD");
  EXPECT_NE(DBContainerPlace::GenerateSecureString(crc, QuadChar::kType_PNG),
            DBContainerPlace::GenerateSecureString(crc, QuadChar::kType_JPEG));
}

namespace {

// A stored value with one file outside, encrypted or not.
class Stored : public DBStoredContainer {
public:
  Stored(unistring base, int encryption)
      : mBase(std::move(base)), mPlace{encryption, 7, encryption ? u"" : u"Pictures/"} {}
  Error ReadTable(std::vector<Stream>& streams, CRC&) override {
    for (QuadChar const type :
         {QuadChar::kType_PNG, QuadChar::kType_REMO, QuadChar::kType_ENCR, QuadChar::kType_png})
      streams.push_back({type, 100});
    return 0;
  }
  Error OpenStream(QuadChar type, ByteBuffer& buffer) override {
    if (type == QuadChar::kType_REMO) return mPlace.Write(buffer);
    if (type == QuadChar::kType_ENCR) return buffer.Set("secret", 6);
    DBContainerFile file;
    file.size = 9;
    file.name = u"a.png";
    CRCContext context;
    context.Update("a picture", 9);
    file.digest = context.Get();
    return type == QuadChar::kType_png ? file.Write(buffer) : buffer.Set("a picture", 9);
  }
  CRC GetCRC() const override { return {}; }
  Error GetBaseFolder(std::int32_t number, unistring& folder) override {
    folder = mBase + u"\\";
    return number == 7 ? 0 : kErrorBadPath;
  }

private:
  unistring const mBase;
  DBContainerPlace const mPlace;
};

class Store : public DBContainerStore, DBValueContext {
public:
  Store() {
    DBContainerStore::Install(this);
    DBValueContext::Install(this);
  }
  ~Store() override {
    DBContainerStore::Install(nullptr);
    DBValueContext::Install(nullptr);
  }
  std::uint32_t GetOpening(DBFileUser const&) override { return 1; }
  std::shared_ptr<DBStoredContainer> Hold(DBFileUser const&, HBSerialKey<5> const&,
                                          HBAbstractKey const&) override {
    return stored;
  }
  std::shared_ptr<DBStoredContainer> stored;
};

DBFileUser const& AnyFile() {
  static std::max_align_t file;
  return reinterpret_cast<DBFileUser const&>(file);  // nobody looks into it
}

}  // namespace

TEST(DBBinaryData, FilesOutsideAreFoundAndChecked) {
  TestFolder const folder;
  unistring const base = unistring::FromUTF8(folder.GetPath());
  Store store;
  for (int const encryption : {0, 2}) {
    SCOPED_TRACE(encryption);
    store.stored = std::make_shared<Stored>(base, encryption);
    DBBinaryData value(&AnyFile(), HBSerialKey<5>(1), HBSerialKey<5>(1));
    EXPECT_EQ(value.GetRCType(), encryption ? DBBinaryData::kSecureStorage : DBBinaryData::kOpenStorage);
    unistring const path = value.GetRemoteFilepath(QuadChar::kType_PNG, false);
    EXPECT_TRUE(encryption ? path.starts_with(u"Secure/") && path.size() == 7 + 33 + 9
                           : path == u"Pictures/a.png")
        << path.ToUTF8();
    EXPECT_EQ(value.GetRemoteFilepath(QuadChar::kType_FNAM, false), u"");
    std::map<UniversalPath, DBBinaryData::DBBinaryFileInfo> files;
    DBBinaryData::RCType kind;
    ASSERT_EQ(value.GetAllStreamingFilesInfo(files, kind), 0);
    ASSERT_EQ(files.size(), 1u);
    auto const& [whole, info] = *files.begin();
    EXPECT_EQ(whole.GetCommandLineFormat(), base + u"/" + path);
    EXPECT_EQ(info.key, encryption ? "secret" : "");
    EXPECT_EQ(info.extension, u".png");
    if (!encryption) {
      EXPECT_EQ(value.ConvertToText(), u"remote:.png\rPNG :Pictures/a.png");
    }

    Error warning;
    EXPECT_EQ(value.VerifyRemoteContainer(true, &warning), kErrorDoesNotExist);
    ASSERT_EQ(Directory(whole).CreateAll(), 0);
    Write(whole, encryption ? std::string(16, 'x') : "a picture");
    EXPECT_EQ(value.VerifyRemoteContainer(false), 0);
    EXPECT_EQ(value.VerifyRemoteContainer(true), encryption ? kErrorDamaged : 0);
    Write(whole, "another one");
    EXPECT_EQ(value.VerifyRemoteContainer(false), kErrorDamaged);
    EXPECT_EQ(warning, 0);
  }
}

TEST(DBBinaryData, LeavesItsTableWithAllItsData) {
  Store store;
  store.stored = std::make_shared<Stored>(u"/a", 2);
  DBBinaryData value(&AnyFile(), HBSerialKey<5>(1), HBSerialKey<5>(1));
  EXPECT_TRUE(value.IsFullyUnloaded());
  std::string key;
  ASSERT_EQ(value.GetEncryptionKey(key), 0);
  EXPECT_EQ(key, "secret");
  ASSERT_EQ(value.PublishedAdd(QuadChar::kType_FNAM, 1, "n"), 0);
  EXPECT_EQ(Types(value), "PNG  FNAM");
  EXPECT_EQ(Content(value, QuadChar::kType_PNG), "a picture");
  EXPECT_EQ(value.GetKey(), KUnknown);
  EXPECT_EQ(value.GetEncryptionKey(key), kErrorEmpty);
  EXPECT_EQ(value.SetEncryptionKey("other"), kErrorEmpty);
}

TEST(DBBinaryData, DecryptsAFileOutside) {
  TestFolder const folder;
  std::string bytes = "a picture";
  ASSERT_EQ(EncryptBufferAES(2, bytes, "secret", 6), 0);
  Write(folder.Get("from"), bytes);
  ASSERT_TRUE(DBBinaryData::DecryptFile(folder.Get("from"), folder.Get("to"), 2, "secret", 6));
  EXPECT_EQ(Read(folder.Get("to")), "a picture");
  EXPECT_FALSE(DBBinaryData::DecryptFile(folder.Get("from"), folder.Get("to"), 2, "wrong", 5));
  EXPECT_FALSE(DBBinaryData::DecryptFile(folder.Get("none"), folder.Get("to"), 2, "secret", 6));
}

// --- Pictures and media ------------------------------------------------------------------------------------

TEST(DBBinaryData, PicturesTellAboutThemselves) {
  struct {
    char const* name;
    CoordSize pixels;
    CoordSize shown;  // at 72 dots an inch
    int orientation;
    bool isMoving;
    QuadChar master;
    std::vector<QuadChar> others;
  } const cases[] = {
      {"camera.jpg", {30, 40}, {15, 20}, 6, false, QuadChar::kType_JPEG, {}},
      {"alpha.png", {20, 10}, {10, 5}, 0, false, QuadChar::kType_PNG, {}},
      {"moving.gif", {16, 8}, {16, 8}, 0, true, QuadChar::kType_GIFf, {}},
      {"pages.tif", {9, 12}, {2, 2}, 8, true, QuadChar::kType_TIFF, {QuadChar::kType_JPEG}},
      {"plain.bmp", {5, 4}, {5, 4}, 0, false, QuadChar::kType_BMP, {QuadChar::kType_JPEG}},
      {"page.pdf",
       {200, 100},
       {200, 100},
       0,
       false,
       QuadChar::kType_PDF,
       {QuadChar::kType_JPEG, QuadChar::kType_PNG}},
  };
  for (auto const& c : cases) {
    SCOPED_TRACE(c.name);
    DBBinaryData value;
    ASSERT_EQ(value.LoadImageFromFile(Picture(c.name)), 0);
    EXPECT_EQ(value.GetMasterType(), c.master);
    EXPECT_TRUE(value.HasDimensions());
    EXPECT_EQ(value.GetImageDimensions(DBBinaryData::kInPixels), c.pixels);
    EXPECT_EQ(value.GetImageDimensions(DBBinaryData::kAt72DPI), c.shown);
    EXPECT_EQ(value.GetOrientation(), c.orientation);
    EXPECT_EQ(value.IsAnimatedGIF(), c.isMoving);
    EXPECT_EQ(value.ConvertToText(), unistring::FromASCII(c.name));
    EXPECT_TRUE(value.IsExportable());
    std::unique_ptr<Image2D> const image = value.LoadNativeImage();
    ASSERT_TRUE(image);
    EXPECT_EQ(image->GetDimensions(), c.pixels);
    for (QuadChar const type : c.others) {
      ByteBuffer* data = nullptr;
      ASSERT_EQ(value.GetData(type, data), 0);
      auto const other = Image2D::LoadImage(*data, type, {}, c.orientation);
      ASSERT_TRUE(other);
      EXPECT_EQ(other->GetDimensions(), c.pixels);
    }
  }
}

TEST(DBBinaryData, WhatIsNoPictureSaysSo) {
  DBBinaryData value;
  Error warning;
  EXPECT_EQ(value.VerifyRemoteContainer(true, &warning), 0);
  EXPECT_EQ(warning, 4);
  ASSERT_EQ(Add(value, QuadChar::kType_FILE, "x"), 0);
  EXPECT_EQ(value.GenerateDimensions(), kErrorNoPicture);
  EXPECT_EQ(value.GenerateFallbackImage(QuadChar::kType_JPEG), kErrorNoPicture);
  EXPECT_EQ(value.LoadImageFromMemory("x", 1, QuadChar::kType_PNG), kErrorNoPicture);
  EXPECT_EQ(value.LoadImageFromMemory("x", 1, QuadChar::kType_PSD), kErrorNoPicture);
  EXPECT_EQ(value.LoadImageFromFile(Picture("huge.png")), kErrorNoPicture);
  EXPECT_EQ(value.GetCount(), 0);
  EXPECT_EQ(value.GetImageDimensions(DBBinaryData::kInPixels), CoordSize());
  EXPECT_FALSE(value.LoadAudioMetadata());
}

TEST(DBBinaryData, BarcodesAndSignatures) {
  DBBinaryData value;
  DateTime when;
  EXPECT_EQ(value.AddBarcode(u"4006381333931", u"EAN-13"), kErrorEmpty);
  EXPECT_EQ(value.AddSignature(), kErrorEmpty);
  EXPECT_EQ(value.GetSignature(when), kErrorMissing);
  ASSERT_EQ(value.LoadImageFromFile(Picture("alpha.png")), 0);
  EXPECT_EQ(value.AddBarcode(u"4006381333931", u""), kErrorEmpty);
  ASSERT_EQ(value.AddBarcode(u"4006381333931", u"EAN-13"), 0);
  EXPECT_EQ(value.GetBarcodeText(), u"4006381333931");
  EXPECT_EQ(value.GetBarcodeType(), u"EAN-13");
  EXPECT_EQ(value.ConvertToText(), u"4006381333931");
  DateTime const before = DateTime::NowMicroSec();
  ASSERT_EQ(value.AddSignature(), 0);
  ASSERT_EQ(value.GetSignature(when), 0);
  EXPECT_GE(when.GetMicroSecSinceEpoch(), before.GetMicroSecSinceEpoch());
  EXPECT_EQ(value.GetMasterType(), QuadChar::kType_PNG);
}

// --- Texts -------------------------------------------------------------------------------------------------

TEST(DBBinaryData, CleansPathsOfOpenStorage) {
  struct {
    char16_t const* path;
    char16_t const* clean;
  } const cases[] = {{u"", u""},
                     {u"  /\\", u""},
                     {u"Pictures", u"Pictures/"},
                     {u"a\\b\\", u"a/b/"},
                     {u" /Secure/x", u"x/"},
                     {u"secure/Secure/x/", u"x/"},
                     {u"./Secure/x", u"x/"},
                     {u"Secure", u"Secure/"},
                     {u"a/../../b", u"a/b/"},
                     {u"a/b:", u"a/b:"}};
  for (auto const& c : cases) {
    unistring path = c.path;
    DBBinaryData::CleanupOpenStoragePath(path);
    EXPECT_EQ(path, c.clean) << unistring(c.path).ToUTF8();
  }
}

TEST(DBBinaryData, KnowsValidBaseFolders) {
  struct {
    unistring path;
    bool isValid;
    bool isRelative;
  } const cases[] = {
      {u"C:\\Data\\Pictures", true, false},
      {u"\\\\server\\share\\", true, false},
      {u"/srv/pictures/", true, false},
      {u"Pictures/Big/", true, true},
      {u"Pictures\\Big", true, true},
      {u"", false, false},
      {unistring(201, u'a'), false, false},
      {u"/a/../b", false, false},
      {u"a/b\\c", false, true},
      {u"C:\\Data \\x", false, false},
      {u"/srv/with /x", true, false},
      {u"con/x", false, true},
      {u"a//b", false, true},
      {u"a?b", false, true},
      {u"C:\\a:b", false, false},
  };
  for (auto const& c : cases) {
    SCOPED_TRACE(c.path.ToUTF8());
    bool isRelative = true;
    EXPECT_EQ(DBBinaryData::IsBaseDirectoryValid(c.path, isRelative), c.isValid ? 0 : kErrorBadBaseFolder);
    EXPECT_EQ(isRelative, c.isRelative);
  }
}

TEST(DBBinaryData, ReadsReferencesToFiles) {
  struct {
    char16_t const* text;
    char16_t const* kind;
    CoordSize size;
  } const cases[] = {
      {u"image:a.png\rsize:640,480", u"image", {640, 480}},
      {u"size:1,2\rFILEUNIX:/a/b", u"file", {1, 2}},
      {u"remote:x\rfile:a", u"", {}},
      {u"a text", u"", {}},
      {u"movie:a.mov\r", u"movie", {}},
      {u"size:12", u"", {}},
  };
  for (auto const& c : cases) {
    unistring kind = u"old";
    EXPECT_EQ(DBBinaryData::IsFileReferenceValid(c.text, kind), *c.kind != 0);
    EXPECT_EQ(kind, c.kind);
    EXPECT_EQ(DBBinaryData::GetImageDimensionsFromFileReference(c.text), c.size);
  }
  UniversalPath found;
  QuadChar type;
  unistring const reference = u"image:" + Picture("alpha.png").GetCommandLineFormat();
  EXPECT_TRUE(DBBinaryData::ResolveFileReference(reference, unistring(kType_Image), AnyFile(), found, type));
  EXPECT_EQ(type, QuadChar::kType_PNG);
  EXPECT_FALSE(
      DBBinaryData::ResolveFileReference(u"image:/none.png", unistring(kType_Image), AnyFile(), found, type));
}

TEST(DBBinaryData, CleansTexts) {
  unistring text = u"<a> & 'b' \"c\"";
  DBBinaryData::CleanupForHTML(text);
  EXPECT_EQ(text, u"&lt;a&gt; &amp; &apos;b&apos; &quot;c&quot;");
  text = u"a b#c.png";
  DBBinaryData::CleanupForURL(text);
  EXPECT_EQ(text, u"a_b_c.png");
  EXPECT_TRUE(DBBinaryData::IsPathFromContainerCache(u"/home/x/Quenlar/ContainerCache/a"));
  EXPECT_FALSE(DBBinaryData::IsPathFromContainerCache(u"/home/x/quenlar/ContainerCache/a"));
}

}  // namespace Velmar
