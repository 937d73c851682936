#include "support/MediaMetadata.h"

#include <taglib/attachedpictureframe.h>
#include <taglib/id3v2framefactory.h>
#include <taglib/id3v2tag.h>
#include <taglib/mp4file.h>
#include <taglib/mpegfile.h>
#include <taglib/tpropertymap.h>

#include <algorithm>
#include <string>
#include <utility>

#include "support/ImageFormats.h"
#include "support/PropertyList.h"
#include "support/Thread.h"

namespace Velmar {

namespace {

std::uint32_t ReadSize(std::string_view bytes, int bits) noexcept {
  std::uint32_t value = 0;
  for (char const byte : bytes)
    value = value << bits | (static_cast<unsigned char>(byte) & ((1u << bits) - 1));
  return value;
}
std::string WriteSize(std::size_t value, int bits, int count) {
  std::string bytes;
  for (int i = count; i-- > 0;) bytes += static_cast<char>(value >> i * bits & ((1u << bits) - 1));
  return bytes;
}

// Those of a tag before a sound: each has a name, its size and, but for the oldest version, two bytes that say how it is packed.
class Frames {
public:
  Frames(std::string_view bytes, int version)
      : mBytes(bytes),
        mVersion(version),
        mNameSize(version == 2 ? 3 : 4),
        mHeaderSize(version == 2 ? 6 : 10) {}

  // The library unpacks frames to any size, and calls itself for those that hold others. It gets texts and pictures as they are.
  std::string GetPlain() const {
    std::string plain;
    for (std::size_t at = 0, size = 0; IsFrame(at); at += mHeaderSize + size) {
      size = GetSize(at);
      if (size > mBytes.size() - at - mHeaderSize) break;
      std::string_view const name = mBytes.substr(at, mNameSize);
      bool const isWanted =
          name[0] == 'T' || name == "COM" || name == "COMM" || name == "PIC" || name == "APIC";
      int const packed = mVersion == 4 ? 0x0C : mVersion == 3 ? 0xC0 : 0;
      if (!isWanted || (mBytes[at + mHeaderSize - 1] & packed) != 0) continue;
      plain.append(name).append(WriteSize(size, mVersion == 4 ? 7 : 8, mNameSize));
      plain.append(mBytes.substr(at + 2 * mNameSize, mHeaderSize - 2 * mNameSize + size));
    }
    return plain;
  }

private:
  bool IsFrame(std::size_t at) const {
    std::string_view const name = at < mBytes.size() ? mBytes.substr(at, mNameSize) : std::string_view();
    return at + mHeaderSize <= mBytes.size() && std::all_of(name.begin(), name.end(), [](char c) {
             return (c >= 'A' && c <= 'Z') || (c >= '0' && c <= '9');
           });
  }
  // Some programs write the sizes of version 4 like those of version 3.
  std::size_t GetSize(std::size_t at) const {
    std::string_view const bytes = mBytes.substr(at + mNameSize, mNameSize);
    std::size_t const size = ReadSize(bytes, 8);
    std::size_t const safe = ReadSize(bytes, 7);
    bool const isSafe =
        mVersion == 4 && (IsFrame(at + mHeaderSize + safe) || !IsFrame(at + mHeaderSize + size));
    return isSafe ? safe : size;
  }

  std::string_view const mBytes;
  int const mVersion;
  std::size_t const mNameSize;
  std::size_t const mHeaderSize;
};

// A zero behind each FF.
void RemoveSafeBytes(std::string& bytes) {
  std::size_t size = 0;
  char last = 0;
  for (char const byte : bytes) {
    if (last != '\xFF' || byte != 0) bytes[size++] = byte;
    last = byte;
  }
  bytes.resize(size);
}

// A tag that the library may read, in the place of the sound's own, which ends at `end`. A sound without one gets an empty one, so that
// none is looked for elsewhere.
std::string MakePlainTag(ByteBuffer const& sound, std::uint64_t& end) {
  enum Flags : unsigned char { kHasSafeBytes = 0x80, kHasExtendedHeader = 0x40, kHasFooter = 0x10 };
  constexpr std::size_t kHeader = 10;
  std::string header(kHeader, '\0');
  std::string frames;
  int version = 4;
  unsigned char flags = 0;
  end = 0;
  if (sound.GetSize() > kHeader && sound.Get(0, kHeader, header.data()) == 0 && header.starts_with("ID3") &&
      header[3] >= 2 && header[3] <= 4) {
    version = header[3];
    flags = static_cast<unsigned char>(header[5]);
    std::uint64_t const size = ReadSize(std::string_view(header).substr(6), 7);
    std::string bytes(static_cast<std::size_t>(std::min(size, sound.GetSize() - kHeader)), '\0');
    if (sound.Get(kHeader, bytes.size(), bytes.data()) != 0) bytes.clear();
    end = std::min(kHeader + size + (flags & kHasFooter ? kHeader : 0), sound.GetSize());
    if (version < 4 && (flags & kHasSafeBytes)) RemoveSafeBytes(bytes);
    std::size_t begin = 0;
    if (version > 2 && (flags & kHasExtendedHeader))
      begin =
          version == 4 ? ReadSize(bytes.substr(0, 4), 7) : ReadSize(bytes.substr(0, 4), 8) + std::size_t{4};
    frames = Frames(std::string_view(bytes).substr(std::min(begin, bytes.size())), version).GetPlain();
  }
  return "ID3" + WriteSize(static_cast<std::size_t>(version), 8, 1) + '\0' +
         static_cast<char>(version == 4 ? flags & kHasSafeBytes : 0) + WriteSize(frames.size(), 7, 4) +
         frames;
}

// Lets the library read a buffer where it lies, but for its beginning.
class BufferFile final : public TagLib::IOStream {
public:
  explicit BufferFile(ByteBuffer const& bytes, std::string beginning = {}, std::uint64_t replaced = 0)
      : mBytes(bytes), mBeginning(std::move(beginning)), mReplaced(replaced) {}

  TagLib::FileName name() const override { return ""; }
  TagLib::ByteVector readBlock(unsigned long length) override {
    if (IsTooDeep()) return {};
    auto const size = static_cast<long>(std::min(length, static_cast<unsigned long>(this->length() - mAt)));
    auto const own =
        static_cast<std::size_t>(std::clamp(static_cast<long>(mBeginning.size()) - mAt, 0l, size));
    TagLib::ByteVector block(static_cast<unsigned>(size), 0);
    std::copy_n(mBeginning.data() + (own == 0 ? 0 : mAt), own, block.data());
    std::uint64_t const from = static_cast<std::uint64_t>(mAt) + own - mBeginning.size() + mReplaced;
    if (own < block.size() && mBytes.Get(from, block.size() - own, block.data() + own) != 0) return {};
    mAt += size;
    return block;
  }
  void seek(long offset, Position from) override {
    long const begin = from == Beginning ? 0 : from == Current ? mAt : length();
    mAt = std::clamp(offset, -begin, length() - begin) + begin;
  }
  long tell() const override { return mAt; }
  long length() override { return static_cast<long>(mBeginning.size() + mBytes.GetSize() - mReplaced); }
  bool readOnly() const override { return true; }
  bool isOpen() const override { return true; }
  void writeBlock(TagLib::ByteVector const&) override {}
  void insert(TagLib::ByteVector const&, unsigned long, unsigned long) override {}
  void removeBlock(unsigned long, unsigned long) override {}
  void truncate(long) override {}

private:
  // The library calls itself for each part within another one. Where there are too many of them the file ends.
  bool IsTooDeep() const noexcept {
    constexpr std::ptrdiff_t kMost = 256 << 10;  // threads may have less
    return Thread::OutOfStack() || mStack - static_cast<char const*>(__builtin_frame_address(0)) > kMost;
  }

  ByteBuffer const mBytes;
  std::string const mBeginning;
  std::uint64_t const mReplaced;
  char const* const mStack = static_cast<char const*>(__builtin_frame_address(0));
  long mAt = 0;
};

void SetCover(AudioMetadata& data, TagLib::ByteVector const& picture) {
  std::string_view const bytes(picture.data(), picture.size());
  data.coverType = FindImageType(bytes);
  if (!(data.coverType == QuadChar())) static_cast<void>(data.cover.Set(bytes.data(), bytes.size()));
}

void SetTags(AudioMetadata& data, TagLib::File const& file) {
  TagLib::PropertyMap const tags = file.properties();
  auto const get = [&](char const* name) {
    TagLib::StringList const values = tags[name];
    return values.isEmpty() ? unistring() : unistring::FromUTF8(values.front().to8Bit(true));
  };
  data.title = get("TITLE");
  data.artist = get("ARTIST");
  data.album = get("ALBUM");
  data.date = get("DATE").substr(0, 10);
  data.genre = get("GENRE");
  data.composer = get("COMPOSER");
  data.comment = get("COMMENT");
  data.isCompilation = get("COMPILATION").StringToNum() != 0;
  data.track = static_cast<std::int32_t>(get("TRACKNUMBER").StringToNum());
  if (file.audioProperties()) data.milliseconds = file.audioProperties()->lengthInMilliseconds();
}

}  // namespace

std::unique_ptr<AudioMetadata> AudioMetadata::Load(ByteBuffer const& sound, QuadChar type) {
  auto data = std::make_unique<AudioMetadata>();
  if (type == QuadChar::kType_MP3) {
    std::uint64_t end = 0;
    std::string tag = MakePlainTag(sound, end);
    BufferFile source(sound, std::move(tag), end);
    TagLib::MPEG::File file(&source, TagLib::ID3v2::FrameFactory::instance());
    if (!file.isValid() || !file.audioProperties() || file.audioProperties()->sampleRate() == 0)
      return nullptr;
    SetTags(*data, file);
    if (TagLib::ID3v2::Tag const* const tag = file.ID3v2Tag()) {
      for (TagLib::ID3v2::Frame const* frame : tag->frameList("APIC")) {
        auto const* const picture = dynamic_cast<TagLib::ID3v2::AttachedPictureFrame const*>(frame);
        if (picture && data->coverType == QuadChar()) SetCover(*data, picture->picture());
      }
    }
    return data;
  }
  if (!(type == QuadChar::kType_M4A)) return nullptr;
  BufferFile source(sound);
  TagLib::MP4::File file(&source);
  if (!file.isValid() || !file.tag()) return nullptr;
  SetTags(*data, file);
  for (TagLib::MP4::CoverArt const& picture : file.tag()->item("covr").toCoverArtList()) {
    if (data->coverType == QuadChar()) SetCover(*data, picture.data());
  }
  return data;
}

bool AudioMetadata::AddPropertyList(ByteBuffer const& list) {
  struct {
    std::string_view key;
    unistring AudioMetadata::*text;
  } const texts[] = {{"title", &AudioMetadata::title},    {"artist", &AudioMetadata::artist},
                     {"album", &AudioMetadata::album},    {"date", &AudioMetadata::date},
                     {"genre", &AudioMetadata::genre},    {"composer", &AudioMetadata::composer},
                     {"comment", &AudioMetadata::comment}};
  return ForEachProperty(list, [&](std::string_view key, unistring const& text, bool isTrue) {
    for (auto const& entry : texts) {
      if (entry.key == key) this->*entry.text = text;
    }
    if (key == "track") track = static_cast<std::int32_t>(text.StringToNum());
    if (key == "isCompilation") isCompilation = isTrue;
  });
}

}  // namespace Velmar
