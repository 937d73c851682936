// Pictures and sounds, and what a value tells about them without decoding them.

#include <algorithm>

#include "DBBinaryData.h"
#include "DBResource.h"
#include "support/Digits.h"
#include "support/Image2D.h"
#include "support/MediaMetadata.h"
#include "support/Streams.h"
#include "vaultine/frame/ResourceKeys.h"

namespace Velmar {

namespace {

// Numbers are big-endian, and codes stand as their four characters.
//
// SIZE  width, height          u16 each
// DPI   horizontal, vertical   u16 each, at least 1
// FRAM  frames                 u16, only of moving pictures
// ROT8  orientation            i16, only of turned ones
// MAIN  the master type        4
// SIGN  0, mark, microseconds  u16, u16, i64: see DateTime
// BARC, BART                   a compressed text

constexpr double kThumbnailQuality = 0.8;
constexpr int kLongSide = 0xFFFF;  // or longer: the picture itself knows

std::uint16_t GetShort(std::string const& bytes, std::size_t at) noexcept {
  return static_cast<std::uint16_t>(static_cast<unsigned char>(bytes[at]) << 8 |
                                    static_cast<unsigned char>(bytes[at + 1]));
}

template <class... Numbers>
Error Put(ByteBuffer& buffer, Numbers... numbers) {
  BufferSwapOStream stream;
  (stream.Put(numbers), ...);
  return buffer.Set(stream.GetBytes().data(), stream.GetBytes().size());
}

}  // namespace

// --- Pictures ----------------------------------------------------------------------------------------------

Error DBBinaryData::LoadFromImage(Image2D const& image) {
  QuadChar const type = image.GetType();
  Error error;
  if (ByteBuffer const* const bytes = image.GetDataBuffer()) {
    Add(type) = *bytes;
  } else {
    error = AddStreamFromFile(type, image.GetPath());
  }
  if (error == 0) error = GenerateDimensions(&image);
  if (error == 0) error = GenerateFNAM(image.GetPath(), kType_Image);
  if (error != 0) return error;
  if (type == QuadChar::kType_PDF && GenerateFallbackImage(QuadChar::kType_PNG, &image) == 0) {
    Remove(QuadChar::kType_MAIN);
    error = Add(QuadChar::kType_MAIN, 4, MakeDataKey(type).GetKeyString() + 2);
  }
  for (QuadChar const shown :
       {QuadChar::kType_JPEG, QuadChar::kType_GIFf, QuadChar::kType_PNG, QuadChar::kType_SVG}) {
    if (type == shown) return error;
  }
  return GenerateFallbackImage(QuadChar::kType_JPEG, &image);
}

Error DBBinaryData::LoadImageFromFile(UniversalPath const& path) {
  RemoveAll();
  std::unique_ptr<Image2D> const image = Image2D::LoadImage(path);
  return image ? LoadFromImage(*image) : Error(kErrorNoPicture);
}

Error DBBinaryData::LoadImageFromByteBuffer(ByteBuffer const& bytes, QuadChar const& type,
                                            UniversalPath const* path) {
  ByteBuffer const content = bytes;  // they may be of this value
  RemoveAll();
  if (!type.IsNativelySupportedImageType()) return kErrorNoPicture;
  std::unique_ptr<Image2D> const image = Image2D::LoadImage(content, type, path ? *path : UniversalPath());
  return image ? LoadFromImage(*image) : Error(kErrorNoPicture);
}

Error DBBinaryData::LoadImageFromMemory(void const* data, std::uint32_t size, QuadChar const& type,
                                        UniversalPath const* path) {
  return LoadImageFromByteBuffer(ByteBuffer(data, size), type, path);
}

std::unique_ptr<Image2D> DBBinaryData::LoadNativeImage() {
  QuadChar type = GetMasterType();
  if (!type.IsNativelySupportedImageOrPDF()) type = QuadChar::kType_JPEG;
  ByteBuffer* data = nullptr;
  ByteBuffer* metadata = nullptr;
  static_cast<void>(GetData(QuadChar::kAtom_ilst, metadata));  // most have none
  return GetData(type, data) == 0 ? Image2D::LoadImage(*data, type, GetFileName(), GetOrientation(), metadata)
                                  : nullptr;
}

Error DBBinaryData::GenerateDimensions(Image2D const* image) {
  std::unique_ptr<Image2D> const own = image ? nullptr : LoadNativeImage();
  if (own) image = own.get();
  if (!image) return kErrorNoPicture;
  for (QuadChar const old :
       {QuadChar::kType_SIZE, QuadChar::kType_DPI, QuadChar::kType_FRAME_COUNT, QuadChar::kType_ROT8})
    Remove(old);
  QuadChar const type = image->GetType();
  int const orientation = image->GetPhotoOrientation();
  CoordSize size = image->GetDimensions();
  if (Image2D::IsSideways(orientation)) std::swap(size.width, size.height);  // as it lies in the data
  Error error;
  if (!size.IsEmpty())
    error =
        Put(Add(QuadChar::kType_SIZE), static_cast<std::uint16_t>(std::min(size.width.AsInt(), kLongSide)),
            static_cast<std::uint16_t>(std::min(size.height.AsInt(), kLongSide)));
  bool const isPhoto = type == QuadChar::kType_JPEG || type == QuadChar::kType_TIFF;
  std::uint32_t horizontal = 0;
  std::uint32_t vertical = 0;
  if (error == 0 && (isPhoto || type == QuadChar::kType_PNG) && image->GetDPI(horizontal, vertical))
    error = Put(Add(QuadChar::kType_DPI), static_cast<std::uint16_t>(horizontal),
                static_cast<std::uint16_t>(vertical));
  bool const isMoving = image->GetFrameCount() > 1;
  bool const isTurned = isPhoto && orientation > 1;
  if (error == 0 && isMoving)
    error = Put(Add(QuadChar::kType_FRAME_COUNT), static_cast<std::uint16_t>(image->GetFrameCount()));
  if (error == 0 && isTurned) error = Put(Add(QuadChar::kType_ROT8), static_cast<std::int16_t>(orientation));
  if (error != 0 || (!isMoving && !isTurned)) return error;
  Remove(QuadChar::kType_MAIN);
  return Add(QuadChar::kType_MAIN, 4, MakeDataKey(type).GetKeyString() + 2);
}

// The value tells how it is turned, and that holds for the other picture, too.
Error DBBinaryData::GenerateFallbackImage(QuadChar const& type, Image2D const* image) {
  std::unique_ptr<Image2D> const own = image ? nullptr : LoadNativeImage();
  if (own) image = own.get();
  if (!image) return kErrorNoPicture;
  CoordSize size = image->GetDimensions();
  ByteBuffer picture;
  Error error;
  if (image->GetType() == QuadChar::kType_TIFF && image->GetPhotoOrientation() > 1) {
    if (Image2D::IsSideways(image->GetPhotoOrientation())) std::swap(size.width, size.height);
    error = image->CreateThumbnail(type, kThumbnailQuality, size, picture, 1);
  } else {
    error = image->CreateThumbnail(type, kThumbnailQuality, size, picture);
  }
  if (error == 0) Add(type) = std::move(picture);
  return error;
}

bool DBBinaryData::GetDPI(std::uint32_t& horizontal, std::uint32_t& vertical) {
  std::string const bytes = ReadStart(QuadChar::kType_DPI, 4);
  if (bytes.empty() || GetShort(bytes, 0) == 0 || GetShort(bytes, 2) == 0) return false;
  horizontal = GetShort(bytes, 0);
  vertical = GetShort(bytes, 2);
  return true;
}

int DBBinaryData::GetOrientation() {
  std::string const bytes = ReadStart(QuadChar::kType_ROT8, 2);
  return bytes.empty() ? 0 : static_cast<std::int16_t>(GetShort(bytes, 0));
}

CoordSize DBBinaryData::GetImageDimensions(DPIAdjustmentType adjust) {
  std::string const bytes = ReadStart(QuadChar::kType_SIZE, 4);
  if (bytes.empty()) return {};
  double width = GetShort(bytes, 0);
  double height = GetShort(bytes, 2);
  if (Image2D::IsSideways(GetOrientation())) std::swap(width, height);
  if (std::max(width, height) == kLongSide) {
    if (std::unique_ptr<Image2D> const image = LoadNativeImage()) {
      width = image->GetDimensions().width;
      height = image->GetDimensions().height;
    }
  }
  std::uint32_t horizontal = 0;
  std::uint32_t vertical = 0;
  if (adjust == kAt72DPI && GetDPI(horizontal, vertical)) {
    width = std::trunc(72.0 / horizontal * width);
    height = std::trunc(72.0 / vertical * height);
  }
  return {std::max(width, 1.0), std::max(height, 1.0)};
}

// --- Sounds, barcodes, signatures --------------------------------------------------------------------------

std::unique_ptr<AudioMetadata> DBBinaryData::LoadAudioMetadata() {
  ByteBuffer* data = nullptr;
  if (GetData(QuadChar::kType_main, data) != 0) return nullptr;
  std::unique_ptr<AudioMetadata> metadata = AudioMetadata::Load(*data, GetMasterType());
  if (metadata && GetData(QuadChar::kAtom_ilst, data) == 0) metadata->AddPropertyList(*data);
  return metadata;
}

// Names it, since what is added could be taken for it otherwise. 8 for an empty value.
Error DBBinaryData::WriteMasterType() {
  QuadChar const type = GetMasterType();
  if (type == QuadChar()) return kErrorEmpty;
  Remove(QuadChar::kType_MAIN);
  return Add(QuadChar::kType_MAIN, 4, MakeDataKey(type).GetKeyString() + 2);
}

Error DBBinaryData::AddMetadata(ByteBuffer const& metadata) {
  if (Error const error = WriteMasterType(); error != 0) return error;
  Remove(QuadChar::kAtom_ilst);
  Add(QuadChar::kAtom_ilst) = metadata;
  return 0;
}

Error DBBinaryData::AddText(QuadChar const& type, unistring const& text) {
  BufferSwapOStream stream;
  stream.Put(text);
  Remove(type);
  return Add(type).Set(stream.GetBytes().data(), stream.GetBytes().size());
}

unistring DBBinaryData::GetStreamText(QuadChar const& type) {
  ByteBuffer* data = nullptr;
  if (GetData(GetIndex(type), data) != 0) return {};
  std::string bytes(static_cast<std::size_t>(data->GetSize()), '\0');
  unistring text;
  if (data->Get(0, bytes.size(), bytes.data()) != 0) return {};
  BufferSwapIStream stream(bytes.data(), bytes.size());
  return stream.Get(text) ? text : unistring();
}

Error DBBinaryData::AddBarcode(unistring const& text, unistring const& type) {
  if (type.empty()) return kErrorEmpty;
  Error error = WriteMasterType();
  if (error == 0) error = AddText(QuadChar::kType_BARCODE_TYPE, type);
  if (error == 0 && !text.empty()) error = AddText(QuadChar::kType_BARCODE, text);
  return error;
}

Error DBBinaryData::AddSignature() {
  if (Error const error = WriteMasterType(); error != 0) return error;
  DateTime const now = DateTime::NowMicroSec();
  Remove(QuadChar::kType_SIGN);
  return Put(Add(QuadChar::kType_SIGN), std::uint16_t{0}, now.mark, now.GetMicroSecSinceEpoch());
}

Error DBBinaryData::GetSignature(DateTime& when) {
  constexpr std::size_t kSize = 12;
  when.Invalidate();
  ByteBuffer* data = nullptr;
  if (Error const error = GetData(GetIndex(QuadChar::kType_SIGN), data); error != 0) return error;
  char bytes[kSize];
  if (Error const error = data->Get(0, kSize, bytes); error != 0) return error;
  BufferSwapIStream stream(bytes, kSize);
  static_cast<void>(stream.Get<std::uint16_t>());
  auto const mark = stream.Get<std::uint16_t>();
  when.SetMicroSecSinceEpoch(stream.Get<std::int64_t>(), mark);
  return 0;
}

// --- As a text ---------------------------------------------------------------------------------------------

unistring DBBinaryData::ConvertToText() {
  if (GetIndex(QuadChar::kType_BARCODE) >= 0) return GetBarcodeText();
  unistring text = GetFileName().GetName();
  DBContainerPlace place;
  if (!GetPlace(place)) {
    if (GetIndex(QuadChar::kType_snd) >= 0) return u"?";
    return GetIndex(QuadChar::kType_EMBO) >= 0 ? GetMessageText(1289) : text;
  }
  auto const number = [](double value) { return ToDigits(static_cast<std::int64_t>(value)); };
  text = u"remote:" + text;
  CoordSize const size = GetImageDimensions(kInPixels);
  if (!size.IsEmpty()) text += u"\rsize:" + number(size.width) + u"," + number(size.height);
  std::uint32_t horizontal = 0;
  std::uint32_t vertical = 0;
  if (GetDPI(horizontal, vertical) && !(horizontal == 72 && vertical == 72)) {
    text += u"\rDPI:" + number(horizontal);
    if (vertical != horizontal) text += u"," + number(vertical);
  }
  for (std::int32_t i = 0; i < GetCount(); ++i) {
    unistring const path = GetRemoteFilepath(GetType(i), false);
    if (!path.empty()) text += u"\r" + GetType(i).GetQuadAsText() + u":" + path;
  }
  return text;
}

}  // namespace Velmar
