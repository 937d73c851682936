#include "support/Scsu.h"

#include <gtest/gtest.h>
#include <unicode/ucnv.h>

#include <memory>
#include <random>

#include "NoMemory.h"
#include "Sanitized.h"
#include "support/Text.h"

using namespace Velmar;
using namespace std::string_literals;

namespace {

std::string CompressOneByOne(std::u16string_view text, bool& hasLongUnits) {
  SCSUCompress compress;
  std::string bytes;
  for (char16_t const c : text) {
    EXPECT_TRUE(compress.Put(c));
    unsigned char byte;
    for (int i = 0; compress.NextByte(byte); ++i) bytes += static_cast<char>(byte);
  }
  hasLongUnits = compress.HasLongUnits();
  return bytes;
}

// The examples of the standard, and what callers count on: one byte for each letter of most languages.
TEST(ScsuTest, CompressesAsOthersReadIt) {
  struct {
    std::u16string text;
    std::string bytes;
    bool hasLongUnits;
  } const cases[] = {
      {u"", "", false},
      {u"Öl fließt", "\xD6l flie\xDFt", false},
      {u"a\0\r\n\t"s, "a\0\r\n\t"s, false},
      {std::u16string(1000, u'x'), std::string(1000, 'x'), false},
      {u"Москва", "\x12\x9C\xBE\xC1\xBA\xB2\xB0", true},
      {u"5 €", "5 \x06\x2C"s, true},
      {u"\u0001", "\x01\x01", true},
      {u"да", "\x12\xB4\xB0", true},
      {u"東京 ab", "\x0F\x67\x71\x4E\xAC\xE0 ab", true},
  };
  for (auto const& c : cases) {
    SCOPED_TRACE(unistring(c.text).ToUTF8());
    bool hasLongUnits;
    EXPECT_EQ(SCSUCompressFromUnistring(c.text, &hasLongUnits), c.bytes);
    EXPECT_EQ(hasLongUnits, c.hasLongUnits);
    EXPECT_EQ(CompressOneByOne(c.text, hasLongUnits), c.bytes);
    EXPECT_EQ(hasLongUnits, c.hasLongUnits);
  }
}

TEST(ScsuTest, ReadsWhatOthersWriteAndTheyReadOurs) {
  UErrorCode error = U_ZERO_ERROR;
  std::unique_ptr<UConverter, void (*)(UConverter*)> const peer(ucnv_open("SCSU", &error), ucnv_close);
  ASSERT_TRUE(U_SUCCESS(error));
  // Runs of different scripts, so that windows and modes change in every way.
  struct {
    int first, count;
  } const scripts[] = {{0x20, 0x5F},   {0xA0, 0x60},  {0x100, 0x150},  {0x370, 0x80},
                       {0x400, 0x100}, {0x5D0, 0x1B}, {0x2010, 0x150}, {0x3041, 0xB0},
                       {0x4E00, 500},  {0xAC00, 500}, {0xFF01, 0xEF},  {0xE000, 0x100},
                       {0x1F600, 80},  {0x20000, 99}, {0, 0x20},       {0xF900, 0x60}};
  std::mt19937 random(1);
  for (int i = 0; i < 5000; ++i) {
    std::u16string text;
    for (auto runs = random() % 8; runs > 0; --runs) {
      auto const& script = scripts[random() % std::size(scripts)];
      for (auto left = random() % (i % 50 ? 6 : 900); left > 0; --left) {
        unsigned const c = script.first + random() % script.count;
        if (c >= 0x10000) text += static_cast<char16_t>(0xD7C0 + (c >> 10));
        text += static_cast<char16_t>(c >= 0x10000 ? 0xDC00 | (c & 0x3FF) : c);
      }
    }
    std::string const ours = SCSUCompressFromUnistring(text);
    std::u16string read(text.size() + 1, u' ');
    error = U_ZERO_ERROR;
    int const units = ucnv_toUChars(peer.get(), read.data(), static_cast<int>(read.size()), ours.data(),
                                    static_cast<int>(ours.size()), &error);
    ASSERT_EQ(read.substr(0, static_cast<std::size_t>(units)), text);

    std::string theirs(text.size() * 4 + 16, ' ');
    error = U_ZERO_ERROR;
    theirs.resize(
        static_cast<std::size_t>(ucnv_fromUChars(peer.get(), theirs.data(), static_cast<int>(theirs.size()),
                                                 text.data(), static_cast<int>(text.size()), &error)));
    bool hasLongUnits;
    unistring back;
    for (std::string const& bytes : {ours, theirs, CompressOneByOne(text, hasLongUnits)}) {
      ASSERT_TRUE(SCSUExpandToUnistring(bytes, back));
      ASSERT_EQ(back, text);
    }
  }
}

TEST(ScsuTest, KeepsEveryUnit) {
  std::mt19937 random(1);
  for (int i = 0; i < 2000; ++i) {
    std::u16string text;
    for (auto left = random() % 20; left > 0; --left) {
      text +=
          random() % 2 ? static_cast<char16_t>(random()) : static_cast<char16_t>(0xD7FF + random() % 0x2803);
    }
    std::string const bytes = SCSUCompressFromUnistring(text);
    unistring back;
    ASSERT_TRUE(SCSUExpandToUnistring(bytes, back));
    ASSERT_EQ(back, text);
    // Bytes cut anywhere are the beginning of the text.
    std::size_t const cut = random() % (bytes.size() + 1);
    ASSERT_TRUE(SCSUExpandToUnistring(std::string_view(bytes).substr(0, cut), back));
    ASSERT_EQ(back, text.substr(0, back.size()));
  }
}

TEST(ScsuTest, RefusesDamagedBytes) {
  for (std::string const& damaged : {"ab\x0C"
                                     "cd"s,
                                     "ab\x18\x00"
                                     "cd"s,
                                     "ab\x1F\xA8"
                                     "cd"s,
                                     "ab\x0F\xF2\x00"s}) {
    unistring text;
    EXPECT_FALSE(SCSUExpandToUnistring(damaged, text));
    EXPECT_EQ(text, u"ab");
  }
}

#ifndef VELMAR_SANITIZED
TEST(ScsuTest, ATextWithoutMemoryIsNoEmptyOne) {
  std::string const bytes(1000, 'x');
  TextBuffer text;
  bool isRead = true;
  {
    NoMemory const none;
    isRead = SCSUExpandToText(bytes, text);
  }
  EXPECT_FALSE(isRead);
}
#endif

}  // namespace
