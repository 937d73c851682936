#include "support/MediaMetadata.h"

#include <taglib/attachedpictureframe.h>
#include <taglib/id3v2framefactory.h>
#include <taglib/id3v2tag.h>
#include <taglib/mp4file.h>
#include <taglib/mpegfile.h>
#include <taglib/tpropertymap.h>

#include <algorithm>

#include "support/ImageFormats.h"
#include "support/PropertyList.h"

namespace Velmar {

namespace {

// Lets the library read a buffer where it lies.
class BufferFile final : public TagLib::IOStream {
public:
  explicit BufferFile(ByteBuffer const& bytes) : mBytes(bytes) {}

  TagLib::FileName name() const override { return ""; }
  TagLib::ByteVector readBlock(unsigned long length) override {
    auto const size = static_cast<long>(std::min<std::uint64_t>(length, mBytes.GetSize() - mAt));
    TagLib::ByteVector block(static_cast<unsigned>(size), 0);
    if (mBytes.Get(static_cast<std::uint64_t>(mAt), block.size(), block.data()) != 0) return {};
    mAt += size;
    return block;
  }
  void seek(long offset, Position from) override {
    long const begin = from == Beginning ? 0 : from == Current ? mAt : length();
    mAt = std::clamp(offset, -begin, length() - begin) + begin;
  }
  long tell() const override { return mAt; }
  long length() override { return static_cast<long>(mBytes.GetSize()); }
  bool readOnly() const override { return true; }
  bool isOpen() const override { return true; }
  void writeBlock(TagLib::ByteVector const&) override {}
  void insert(TagLib::ByteVector const&, unsigned long, unsigned long) override {}
  void removeBlock(unsigned long, unsigned long) override {}
  void truncate(long) override {}

private:
  ByteBuffer const mBytes;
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
  BufferFile source(sound);
  if (type == QuadChar::kType_MP3) {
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
