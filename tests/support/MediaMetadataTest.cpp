#include "support/MediaMetadata.h"

#include <gtest/gtest.h>

#include <functional>
#include <random>

#include "Places.h"
#include "support/Thread.h"
#include "support/WholeFile.h"

namespace Velmar {

namespace {

std::string Number(std::size_t value) {
  return {static_cast<char>(value >> 24), static_cast<char>(value >> 16), static_cast<char>(value >> 8),
          static_cast<char>(value)};
}

std::string Picture() {
  std::string bytes;
  EXPECT_EQ(ReadWholeFile(UniversalPath(unistring::FromUTF8(std::string(kTestData) + "/pictures/alpha.png")),
                          bytes),
            0);
  return bytes;
}

// In seven bits each.
std::string SafeNumber(std::size_t value) {
  std::string bytes;
  for (int shift = 21; shift >= 0; shift -= 7) bytes += static_cast<char>(value >> shift & 0x7F);
  return bytes;
}

// Behind a tag, ten seconds of silence.
std::string AddSilence(int version, int flags, std::string const& frames) {
  std::string bytes = "ID3" + std::string(1, static_cast<char>(version)) + '\0' + static_cast<char>(flags) +
                      SafeNumber(frames.size()) + frames;
  for (int i = 0; i < 383; ++i) bytes += "\xFF\xFB\x90\x64" + std::string(413, '\0');
  return bytes;
}

std::string MakeMP3(int version = 3, bool hasSafeBytes = false) {
  std::string frames;
  auto const add = [&](char const* id, std::string const& content) {
    frames += id + (version == 4 ? SafeNumber(content.size()) : Number(content.size())) +
              std::string(2, '\0') + content;
  };
  auto const text = [](char const* value) { return std::string(1, '\0') + value; };
  add("TIT2", text("Gr\xF6\xDF"
                   "e"));
  add("TPE1", text("Nobody"));
  add("TALB", text("None"));
  add(version == 4 ? "TDRC" : "TYER", text("2020"));
  add("TCON", text("Jazz"));
  add("TRCK", text("7/12"));
  add("TCMP", text("1"));
  add("APIC", text("image/png") + std::string("\0\3\0", 3) + Picture());
  if (!hasSafeBytes) return AddSilence(version, 0, frames);
  for (std::size_t at = 0; (at = frames.find('\xFF', at)) != frames.npos; at += 2)
    frames.insert(at + 1, 1, '\0');
  return AddSilence(version, 0x80, frames);
}

std::string Atom(std::string const& name, std::string const& content) {
  return Number(content.size() + 8) + name + content;
}

std::string MakeM4A() {
  auto const item = [](char const* name, int kind, std::string const& content) {
    return Atom(name, Atom("data", Number(static_cast<std::size_t>(kind)) + Number(0) + content));
  };
  std::string const items = item("\251nam", 1,
                                 "Gr\xC3\xB6\xC3\x9F"
                                 "e") +
                            item("\251ART", 1, "Nobody") + item("cpil", 21, "\1") +
                            item("trkn", 0, std::string("\0\0\0\7\0\14\0\0", 8)) +
                            item("covr", 14, Picture());
  std::string const meta = Atom("meta", Number(0) + Atom("ilst", items));
  return Atom("ftyp", "M4A " + Number(0)) + Atom("moov", Atom("udta", meta));
}

}  // namespace

TEST(MediaMetadata, ReadsTagsOfSounds) {
  struct {
    QuadChar type;
    std::string bytes;
  } const sounds[] = {{QuadChar::kType_MP3, MakeMP3()},
                      {QuadChar::kType_MP3, MakeMP3(4)},
                      {QuadChar::kType_MP3, MakeMP3(3, true)},
                      {QuadChar::kType_M4A, MakeM4A()}};
  for (auto const& sound : sounds) {
    SCOPED_TRACE(sound.type.GetQuadAsText().ToUTF8());
    auto const data = AudioMetadata::Load(ByteBuffer(sound.bytes.data(), sound.bytes.size()), sound.type);
    ASSERT_TRUE(data);
    EXPECT_EQ(data->title, u"Größe");
    EXPECT_EQ(data->artist, u"Nobody");
    EXPECT_EQ(data->track, 7);
    EXPECT_TRUE(data->isCompilation);
    EXPECT_EQ(data->coverType, QuadChar::kType_PNG);
    EXPECT_EQ(data->cover.GetSize(), Picture().size());
    if (sound.type == QuadChar::kType_MP3) {
      EXPECT_EQ(data->album, u"None");
      EXPECT_EQ(data->date, u"2020");
      EXPECT_EQ(data->genre, u"Jazz");
      EXPECT_NEAR(static_cast<double>(data->milliseconds), 10000, 50);
    }
  }
}

TEST(MediaMetadata, WhatCameWithASoundCountsMore) {
  AudioMetadata data;
  data.title = u"Old";
  data.artist = u"Nobody";
  std::string const list =
      "<plist version=\"1.0\"><dict><key>title</key><string>Fish &amp; "
      "Chips</string>\n<key>isCompilation</key>"
      "<true/><key>track</key><integer>3</integer></dict></plist>";
  ASSERT_TRUE(data.AddPropertyList(ByteBuffer(list.data(), list.size())));
  EXPECT_EQ(data.title, u"Fish & Chips");
  EXPECT_EQ(data.artist, u"Nobody");
  EXPECT_EQ(data.track, 3);
  EXPECT_TRUE(data.isCompilation);
  for (std::size_t size = 0; size < list.size(); ++size) data.AddPropertyList(ByteBuffer(list.data(), size));
  EXPECT_FALSE(data.AddPropertyList(ByteBuffer("title", 5)));
}

// Run under the address sanitizer, this finds what a hostile file would.
TEST(MediaMetadata, BadBytesAreHarmless) {
  std::mt19937 random(1);
  for (QuadChar const type : {QuadChar::kType_MP3, QuadChar::kType_M4A}) {
    std::string const bytes = type == QuadChar::kType_MP3 ? MakeMP3() : MakeM4A();
    EXPECT_FALSE(AudioMetadata::Load(ByteBuffer("A text", 6), type));
    EXPECT_FALSE(AudioMetadata::Load(ByteBuffer(), type));
    for (int i = 0; i < 300; ++i) {
      std::string damaged = bytes;
      for (int n = 0; n < 4; ++n) damaged[random() % 400] = static_cast<char>(random());
      AudioMetadata::Load(ByteBuffer(damaged.data(), damaged.size()), type);
    }
  }
}

// A small file may unpack to any size, and hold parts within parts without end.
TEST(MediaMetadata, TakesOnlyWhatIsPlain) {
  auto const load = [](std::string const& bytes, QuadChar type) {
    return AudioMetadata::Load(ByteBuffer(bytes.data(), bytes.size()), type);
  };
  std::string const packed("\0\0\0\4\x78\1\1\4\0\xFB\xFF\0Big\2\3\1\x13", 19);
  auto const sound =
      load(AddSilence(3, 0, "TIT2" + Number(packed.size()) + std::string("\0\x80", 2) + packed),
           QuadChar::kType_MP3);
  ASSERT_TRUE(sound);
  EXPECT_EQ(sound->title, u"");

  constexpr std::size_t kDepth = 200'000;
  constexpr std::size_t kChapter = 27;  // with its header
  std::string chapters;
  std::string atoms = Atom("ftyp", "M4A " + Number(0));
  for (std::size_t left = kDepth; left > 0; --left) {
    chapters += "CHAP" + Number(left * kChapter - 10) + std::string(19, '\0');
    atoms += Number(left * 8) + "moov";
  }
  EXPECT_TRUE(load(AddSilence(3, 0, chapters), QuadChar::kType_MP3));
  class Reader final : public Thread {
  public:
    explicit Reader(std::function<void()> const& read) : mRead(read) { SetStackSize(128 << 10); }

  private:
    void Main() override { mRead(); }
    std::function<void()> const mRead;
  } reader([&] { static_cast<void>(load(atoms, QuadChar::kType_M4A)); });
  ASSERT_TRUE(reader.Start());
  reader.Wait();
}

}  // namespace Velmar
