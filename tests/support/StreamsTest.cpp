#include "support/Streams.h"

#include <gtest/gtest.h>

#include <cstdio>
#include <filesystem>
#include <limits>

#include "../storage/Hex.h"
#include "Bytes.h"
#include "FileFaults.h"
#include "ProgramLocale.h"
#include "support/BlobProxy.h"
#include "support/ByteBuffer.h"
#include "support/File.h"
#include "support/Text.h"

namespace Velmar {
namespace {

std::string HexOf(std::string const& bytes) { return Hex(bytes.data(), bytes.size()); }

std::shared_ptr<File> MakeFile(std::string const& bytes) {
  auto file = std::make_shared<File>();
  EXPECT_EQ(file->Create(), 0);
  EXPECT_EQ(file->Open(File::kPermissionReadWrite), 0);
  file->SetDeleteOnClose();
  std::uint32_t count = 0;
  EXPECT_EQ(file->Write(bytes.data(), static_cast<std::uint32_t>(bytes.size()), 0, count), 0);
  return file;
}

TEST(Streams, StoredFormsKeepTheirBytes) {
  struct Case {
    char const* name;
    void (*write)(SwapOStream&);
    char const* bytes;
  } const cases[] = {
      {"u8", [](SwapOStream& out) { out.Put(std::uint8_t{0x80}); }, "80"},
      {"i16", [](SwapOStream& out) { out.Put(std::int16_t{-2}); }, "FF FE"},
      {"u32", [](SwapOStream& out) { out.Put(std::uint32_t{0x01020304}); }, "01 02 03 04"},
      {"i64", [](SwapOStream& out) { out.Put(std::numeric_limits<std::int64_t>::min()); },
       "80 00 00 00 00 00 00 00"},
      {"double", [](SwapOStream& out) { out.Put(1.5); }, "3F F8 00 00 00 00 00 00"},
      {"bool", [](SwapOStream& out) { out.Put(true); }, "01"},
      {"length 253", [](SwapOStream& out) { out.PutLength(253); }, "FD"},
      {"length 254", [](SwapOStream& out) { out.PutLength(254); }, "FE 00 FE"},
      {"length 65535", [](SwapOStream& out) { out.PutLength(65535); }, "FE FF FF"},
      {"length 65536", [](SwapOStream& out) { out.PutLength(65536); }, "FF 00 01 00 00"},
      {"string", [](SwapOStream& out) { out.PutString("ab", 2); }, "02 61 62"},
      {"key", [](SwapOStream& out) { out.PutKey(reinterpret_cast<unsigned char const*>("\x02xyz")); },
       "02 78 79"},
      {"empty text", [](SwapOStream& out) { out.Put(unistring()); }, "00"},
      {"text", [](SwapOStream& out) { out.Put(Text(u"né")); }, "02 6E E9"},
  };
  for (Case const& c : cases) {
    SCOPED_TRACE(c.name);
    BufferSwapOStream out;
    c.write(out);
    EXPECT_EQ(HexOf(out.GetBytes()), c.bytes);
    EXPECT_FALSE(out.HasFailed());
  }
}

TEST(Streams, ReadsBackAndFailsOnlyPastTheEnd) {
  BufferSwapOStream out;
  std::string const longText(70000, 'x');
  unistring const odd(u"\0\xD800 漢字\xE000\xFFFF", 7);
  out.Put(std::int32_t{-5})
      .Put(-0.25)
      .PutString(longText.data(), longText.size())
      .Put(odd)
      .Put(Text(u"styled"));
  out.Put(std::uint8_t{9});
  BufferSwapIStream in(out.GetBytes().data(), out.GetBytes().size());
  for (int pass = 0; pass < 2; ++pass) {
    EXPECT_EQ(in.Get<std::int32_t>(), -5);
    EXPECT_EQ(in.Get<double>(), -0.25);
    std::string bytes;
    EXPECT_TRUE(in.GetString(bytes));
    EXPECT_TRUE(bytes == longText);
    unistring text;
    EXPECT_TRUE(in.Get(text));
    EXPECT_EQ(text, odd);
    std::int64_t const here = in.Tell();
    EXPECT_TRUE(in.SkipText());
    std::int64_t const after = in.Tell();
    EXPECT_TRUE(in.Seek(here));
    Text styled(u"before");
    EXPECT_TRUE(in.Get(styled));
    EXPECT_EQ(styled, u"styled");
    EXPECT_EQ(in.Tell(), after);

    EXPECT_EQ(in.Peek(), 9);
    EXPECT_EQ(in.Get<std::uint8_t>(), 9);
    EXPECT_FALSE(in.HasFailed());
    EXPECT_LT(in.Peek(), 0);
    in.PutBack();
    EXPECT_EQ(in.GetByte(), 9);
    EXPECT_FALSE(in.HasFailed());
    in.GetByte();
    EXPECT_TRUE(in.HasFailed());
    in.Reset();
  }
}

TEST(Streams, KeysThatDoNotFitAreSteppedOver) {
  std::string const bytes = Bytes("03 61 62 63 01 7A 05 61");
  BufferSwapIStream in(bytes.data(), bytes.size());
  unsigned char key[3] = {9, 9, 9};
  EXPECT_FALSE(in.GetKey(key, sizeof key));
  EXPECT_EQ(key[0], 0);
  EXPECT_FALSE(in.HasFailed());
  EXPECT_TRUE(in.GetKey(key, sizeof key));
  EXPECT_EQ(Hex(key, 2), "01 7A");
  unsigned char large[16];
  EXPECT_FALSE(in.GetKey(large, sizeof large));  // longer than what is left
  EXPECT_TRUE(in.HasFailed());
}

TEST(Streams, DamagedInputEndsInAFailedStream) {
  struct Case {
    char const* name;
    char const* bytes;
  } const cases[] = {
      {"no length", ""},
      {"half a length", "FE 01"},
      {"a length of 4 GB", "FF FF FF FF FF 61 62"},
      {"a text cut short", "05 61 62"},
      {"a byte that no text has", "02 61 0C"},
  };
  for (Case const& c : cases) {
    SCOPED_TRACE(c.name);
    std::string const bytes = Bytes(c.bytes);
    BufferSwapIStream in(bytes.data(), bytes.size());
    unistring text;
    EXPECT_FALSE(in.Get(text));
    EXPECT_TRUE(in.HasFailed());
    in.Reset();
    Text styled;
    EXPECT_FALSE(in.Get(styled));
    in.Reset();
    if (c.bytes[0] != '0' || c.bytes[1] != '2') {
      std::string raw;
      EXPECT_FALSE(in.GetString(raw));
    }
  }
}

TEST(Streams, FilesAreReadThroughAWindow) {
  std::string const bytes = Counting(1000);
  for (std::uint32_t const window : {1u, 7u, 100u, 1000u, 4096u}) {
    SCOPED_TRACE(window);
    FileSwapIStreamPersistent in(MakeFile(bytes), window);
    EXPECT_EQ(in.SizeOf(), 1000u);
    std::string all(1000, '\0');
    EXPECT_TRUE(in.GetBytes(all.data(), all.size()));
    EXPECT_TRUE(all == bytes);
    for (int const place : {0, 500, 6, 999, 101}) {
      EXPECT_TRUE(in.Seek(place));
      EXPECT_EQ(in.GetByte(), static_cast<unsigned char>(bytes[place]));
      in.PutBack();
      EXPECT_EQ(in.Tell(), place);
    }
    // Back over every border of the window.
    EXPECT_TRUE(in.Seek(1000));
    for (int place = 999; place >= 0; --place) {
      in.PutBack();
      ASSERT_EQ(in.Peek(), static_cast<unsigned char>(bytes[place]));
    }
    EXPECT_FALSE(in.HasFailed());
    in.PutBack();
    EXPECT_TRUE(in.HasFailed());
    in.ClearFailed();
    EXPECT_FALSE(in.Seek(1001));
  }
}

TEST(Streams, TextFilesKeepLinesAndFields) {
  ProgramLocale const locale;
  std::string const path = testing::TempDir() + "velmar_lines_" + std::to_string(::getpid());
  for (Unicode::Encoding const encoding : {Unicode::kUTF8, Unicode::kUTF16}) {
    unifileostream out(path, encoding);
    out << unistring(u"one 漢字  -12 ");
    out.Hex(0xFEDCBA9876543210);
    out.EndLine();
    out.EndLine();
    out << -7;
    ASSERT_TRUE(out.Close());

    unifileistream in(path, encoding);
    ASSERT_TRUE(in.IsGood());
    unistring line;
    ASSERT_TRUE(in.GetLine(line));
    std::u16string_view rest = line;
    unistring field;
    std::int64_t number = 0;
    std::uint64_t hex = 0;
    EXPECT_TRUE(unifileistream::GetField(rest, field));
    EXPECT_EQ(field, u"one");
    EXPECT_TRUE(unifileistream::GetField(rest, field));
    EXPECT_EQ(field, u"漢字");
    EXPECT_TRUE(unifileistream::GetField(rest, field));
    EXPECT_EQ(field, u"");
    EXPECT_TRUE(unifileistream::GetField(rest, number));
    EXPECT_EQ(number, -12);
    EXPECT_TRUE(unifileistream::GetHexField(rest, hex));
    EXPECT_EQ(hex, 0xFEDCBA9876543210);
    EXPECT_FALSE(unifileistream::GetField(rest, field));
    ASSERT_TRUE(in.GetLine(line));
    EXPECT_EQ(line, u"");
    ASSERT_TRUE(in.GetLine(line));
    EXPECT_EQ(line, u"-7");
    EXPECT_FALSE(in.GetLine(line));
  }
  {
    FileFaults disk;
    disk.Fail(FileFaults::kRead, 1, EIO);
    EXPECT_FALSE(unifileistream(path, Unicode::kUTF8).IsGood()) << "what could be read is not all";
  }
  std::filesystem::remove(path);
  EXPECT_FALSE(unifileistream(path, Unicode::kUTF8).IsGood());
}

// --- Buffers -----------------------------------------------------------------------------------------------

TEST(ByteBuffer, ReadsTheSameFromMemoryAndStream) {
  std::string const bytes = Counting(1000);
  ByteBuffer const memory(bytes.data(), bytes.size());
  for (std::uint32_t const window : {1u, 300u, 1000u, 5000u}) {
    SCOPED_TRACE(window);
    ByteBuffer streamed;
    ASSERT_EQ(streamed.SetWindowSize(window), 0);
    ASSERT_EQ(streamed.Reset(new FileBackedIStream(MakeFile(bytes), 64)), 0);
    EXPECT_TRUE(streamed.IsStreamed());
    EXPECT_TRUE(streamed == memory);

    ByteBuffer const copy = streamed;
    unsigned char const* part = nullptr;
    std::uint32_t available = 0;
    EXPECT_EQ(copy.GetUnitPointer(999, part, available), 0);
    EXPECT_EQ(available, 1u);
    EXPECT_EQ(*part, static_cast<unsigned char>(bytes[999]));
    EXPECT_EQ(copy.GetUnitPointer(1000, part, available), 0);
    EXPECT_EQ(part, nullptr);
    EXPECT_EQ(streamed.GetUnitPointer(10, part, available), 0);
    EXPECT_LE(available, window);
    EXPECT_EQ(*part, static_cast<unsigned char>(bytes[10]));

    char some[400];
    EXPECT_EQ(streamed.Get(600, 400, some), 0);
    EXPECT_TRUE(std::string(some, 400) == bytes.substr(600));
    EXPECT_EQ(streamed.Get(601, 400, some), kErrorEndOfFile);
    EXPECT_EQ(streamed.Get(~0ull, 2, some), kErrorEndOfFile);

    EXPECT_EQ(streamed.Append("end", 3), 0);
    EXPECT_FALSE(streamed.IsStreamed());
    EXPECT_EQ(streamed.GetSize(), 1003u);
    EXPECT_EQ(copy.GetSize(), 1000u);
  }
}

TEST(ByteBuffer, CopiesAreNotTouchedByChanges) {
  ByteBuffer first("abcdef", 6);
  ByteBuffer second;
  EXPECT_EQ(second.Set(first), 0);
  EXPECT_EQ(second.Append("g", 1), 0);
  EXPECT_TRUE(first == ByteBuffer("abcdef", 6));
  EXPECT_TRUE(second == ByteBuffer("abcdefg", 7));
  // From its own bytes.
  unsigned char const* part = nullptr;
  std::uint32_t available = 0;
  EXPECT_EQ(first.GetUnitPointer(2, part, available), 0);
  EXPECT_EQ(first.Set(part, available), 0);
  EXPECT_TRUE(first == ByteBuffer("cdef", 4));
}

TEST(ByteBuffer, AFileThatBecameShorterIsAnError) {
  auto const file = MakeFile(Counting(1000));
  ByteBuffer buffer;
  ASSERT_EQ(buffer.Reset(new FileBackedIStream(file, 64)), 0);
  ASSERT_EQ(file->SetEOF(500), 0);
  EXPECT_NE(buffer.LoadFromStream(), 0);
  char byte = 0;
  EXPECT_EQ(buffer.Get(10, 1, &byte), kErrorReadWrite);  // the window reaches beyond the end
}

TEST(BlobProxy, CutsWhatDoesNotFit) {
  unsigned char room[4] = {};
  BlobProxy fixed(room, sizeof room);
  fixed.Append("ab", 2);
  fixed.Append("cdef", 4);
  EXPECT_EQ(fixed.GetSize(), 4u);
  EXPECT_EQ(std::string(reinterpret_cast<char*>(room), 4), "abcd");
  fixed.Rewind();
  EXPECT_EQ(*fixed.Take(3), 'a');
  EXPECT_EQ(*fixed.Take(3), 'd');
  EXPECT_EQ(fixed.GetRest(), 0u);

  unsigned char string[4] = {7, 7, 7, 7};
  PStringProxy counted(string, 0, sizeof string);
  EXPECT_EQ(string[0], 0);
  counted.Append("abcdef", 6);
  EXPECT_EQ(Hex(string, 4), "03 61 62 63");

  NullBlobProxy nothing;
  nothing.Append("ab", 2);
  EXPECT_EQ(nothing.GetSize(), 0u);

  std::vector<std::uint16_t> numbers;
  VectorBlobProxy growing(numbers);
  growing.Append("abc", 3);
  EXPECT_EQ(numbers.size(), 2u);
  growing.Append("defg", 4);
  EXPECT_EQ(numbers.size(), 4u);
  EXPECT_EQ(std::string(reinterpret_cast<char*>(numbers.data()), growing.GetSize()), "abcdefg");
}

}  // namespace
}  // namespace Velmar
