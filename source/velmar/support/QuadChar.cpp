#include "support/QuadChar.h"

#include <algorithm>
#include <iterator>

#include "support/Unistring.h"

namespace Velmar {

namespace {

enum Class : std::uint8_t { kOther, kDescription, kFile, kText, kImage, kAudio, kVideo, kObject };
enum Trait : std::uint8_t {
  kNative = 1,  // Image2D decodes it
  kMac = 2,     // shown on such machines
  kWindows = 4,
  kReserved = 8,
};
constexpr std::uint8_t kEverywhere = kNative | kMac | kWindows;

struct Row {
  QuadChar::Type type;
  QuadChar::Type remote;  // of the stream that tells where it lies outside
  Class kind;
  std::int8_t priority;
  std::uint8_t traits;
  std::u16string_view extensions;  // the first one is written
  std::u16string_view mimeTypes;
};

// Stored values depend on it: rows come to it, and none ever changes.
constexpr Row kTypeRows[] = {
    {QuadChar::kType_FILE, QuadChar::kType_file, kFile, 0, 0, u".dat", u"application/octet-stream"},
    {QuadChar::kType_ZLIB, QuadChar::kType_zlib, kFile, 0, 0, u".gz", u""},
    {QuadChar::kType_FLDR, QuadChar::kType_fldr, kFile, 0, 0, u"", u""},

    {QuadChar::kType_PDF, QuadChar::kType_pdf, kImage, 50, kMac, u".pdf",
     u"application/pdf application/x-pdf"},
    {QuadChar::kType_JPEG, QuadChar::kType_jpeg, kImage, 40, kEverywhere, u".jpg .jpeg .jpe",
     u"image/jpeg image/jpg image/pjpeg"},
    {QuadChar::kType_PNG, QuadChar::kType_png, kImage, 30, kEverywhere, u".png", u"image/png image/x-png"},
    {QuadChar::kType_GIFf, QuadChar::kType_gifF, kImage, 30, kEverywhere, u".gif", u"image/gif"},
    {QuadChar::kType_BMP, QuadChar::kType_bmp, kImage, 20, kEverywhere, u".bmp .dib",
     u"image/bmp image/x-bmp image/x-ms-bmp"},
    {QuadChar::kType_TIFF, QuadChar::kType_tiff, kImage, 20, kEverywhere, u".tif .tiff", u"image/tiff"},
    {QuadChar::kType_PICT, QuadChar::kType_pict, kImage, 20, kMac, u".pct .pict .pic",
     u"image/pict image/x-pict"},
    {QuadChar::kType_QIF, QuadChar::kType_qif, kImage, 20, kMac, u".qif .qtif .qti", u"image/x-quicktime"},
    {QuadChar::kType_SGI, QuadChar::kType_sgi, kImage, 20, kMac, u".sgi .rgb", u"image/sgi image/x-sgi"},
    {QuadChar::kType_TGA, QuadChar::kType_tga, kImage, 20, kMac, u".tga .targa",
     u"image/x-tga image/x-targa"},
    {QuadChar::kType_JP2, QuadChar::kType_jp2, kImage, 20, kMac, u".jp2", u"image/jp2"},
    {QuadChar::kType_MACP, QuadChar::kType_macp, kImage, 20, kMac, u".mac .pntg", u"image/x-macpaint"},
    {QuadChar::kType_PSD, QuadChar::kType_psd, kImage, 20, kMac, u".psd",
     u"image/vnd.adobe.photoshop image/x-photoshop"},
    {QuadChar::kType_FPX, QuadChar::kType_fpx, kImage, 20, kMac, u".fpx", u"image/vnd.fpx"},
    {QuadChar::kType_META, QuadChar::kType_meta, kImage, -1, kWindows | kReserved, u".wmf .emf",
     u"image/wmf image/x-wmf image/emf"},
    {QuadChar::kType_EPS, QuadChar::kType_eps, kImage, 20, 0, u".eps", u"application/postscript"},
    {QuadChar::kType_EPSF, QuadChar::kType_epsf, kImage, 20, 0, u".epsf", u""},
    {QuadChar::kType_SVG, QuadChar::kType_None, kImage, 20, 0, u".svg", u"image/svg+xml"},

    {QuadChar::kType_MOV, QuadChar::kType_mov, kVideo, 10, 0, u".mov .qt", u"video/quicktime"},
    {QuadChar::kType_WMV, QuadChar::kType_wmv, kVideo, 10, 0, u".wmv .asf", u"video/x-ms-wmv video/x-ms-asf"},
    {QuadChar::kType_MPEG, QuadChar::kType_mpeg, kVideo, 10, 0, u".mpg .mpeg .mpe", u"video/mpeg"},
    {QuadChar::kType_MP4, QuadChar::kType_mp4, kVideo, 10, 0, u".mp4", u"video/mp4"},
    {QuadChar::kType_AVI, QuadChar::kType_avi, kVideo, 10, 0, u".avi", u"video/x-msvideo video/avi"},
    {QuadChar::kType_M4V, QuadChar::kType_m4v, kVideo, 10, 0, u".m4v", u"video/x-m4v"},
    {QuadChar::kType_MP3, QuadChar::kType_mp3, kAudio, 10, 0, u".mp3", u"audio/mpeg audio/mp3"},
    {QuadChar::kType_WAV, QuadChar::kType_wav, kAudio, 10, 0, u".wav",
     u"audio/wav audio/x-wav audio/vnd.wave"},
    {QuadChar::kType_AU, QuadChar::kType_au, kAudio, 10, 0, u".au .snd", u"audio/basic"},
    {QuadChar::kType_AIFF, QuadChar::kType_aiff, kAudio, 10, 0, u".aif .aiff .aifc",
     u"audio/aiff audio/x-aiff"},
    {QuadChar::kType_M4A, QuadChar::kType_m4a, kAudio, 10, 0, u".m4a", u"audio/mp4 audio/x-m4a"},
    {QuadChar::kType_WMA, QuadChar::kType_wma, kAudio, 10, 0, u".wma", u"audio/x-ms-wma"},
    {QuadChar::kType_snd, QuadChar::kType_None, kAudio, 10, 0, u"", u""},

    {QuadChar::kType_TEXT, QuadChar::kType_None, kText, 20, 0, u".txt .text", u"text/plain"},
    {QuadChar::kType_HTML, QuadChar::kType_None, kText, 20, 0, u".htm .html",
     u"text/html application/xhtml+xml"},

    // Documents of other programs come before the pictures that show them.
    {QuadChar::kType_EMBO, QuadChar::kType_None, kObject, 5, 0, u"", u""},
    {QuadChar::kType_XMLO, QuadChar::kType_None, kObject, 5, 0, u"", u""},
    {QuadChar::kType_XMLO2, QuadChar::kType_None, kObject, 5, 0, u"", u""},
    {QuadChar::kType_METO, QuadChar::kType_None, kOther, 5, 0, u"", u""},

    {QuadChar::kType_BARCODE, QuadChar::kType_None, kDescription, -1, 0, u"", u""},
    {QuadChar::kType_BARCODE_TYPE, QuadChar::kType_None, kDescription, -1, 0, u"", u""},
    {QuadChar::kType_DPI, QuadChar::kType_None, kDescription, -1, 0, u"", u""},
    {QuadChar::kType_FNAM, QuadChar::kType_None, kDescription, -1, 0, u"", u""},
    {QuadChar::kType_FORK, QuadChar::kType_None, kDescription, -1, 0, u"", u""},
    {QuadChar::kType_FRAME_COUNT, QuadChar::kType_None, kDescription, -1, 0, u"", u""},
    {QuadChar::kType_MAIN, QuadChar::kType_None, kDescription, -1, 0, u"", u""},
    {QuadChar::kType_ROT8, QuadChar::kType_None, kDescription, -1, 0, u"", u""},
    {QuadChar::kType_SIGN, QuadChar::kType_None, kDescription, -1, 0, u"", u""},
    {QuadChar::kType_SIZE, QuadChar::kType_None, kDescription, -1, 0, u"", u""},
    {QuadChar::kAtom_ilst, QuadChar::kType_None, kDescription, -1, 0, u"", u""},
    {QuadChar::kType_REMO, QuadChar::kType_None, kDescription, -1, kReserved, u"", u""},
    {QuadChar::kType_ENCR, QuadChar::kType_None, kDescription, -1, kReserved, u"", u""},
    {QuadChar::kType_GLYPH, QuadChar::kType_None, kDescription, -1, kReserved, u"", u""},
    {QuadChar::kType_VQLConst, QuadChar::kType_None, kDescription, -1, kReserved, u"", u""},
    {QuadChar::kType_main, QuadChar::kType_None, kDescription, -1, kReserved, u"", u""},
};

constexpr Row kUnknownRow{QuadChar::kType_Unknown, QuadChar::kType_None, kOther, 60, 0, u"", u""};
constexpr Row kNoneRow{QuadChar::kType_None, QuadChar::kType_None, kDescription, -1, 0, u"", u""};
constexpr int kPriorityOfNone = 255;

Row const& FindTypeRow(QuadChar type) noexcept {
  auto const row = std::find_if(std::begin(kTypeRows), std::end(kTypeRows),
                                [&](Row const& candidate) { return type == QuadChar(candidate.type); });
  if (row != std::end(kTypeRows)) return *row;
  return type == QuadChar() ? kNoneRow : kUnknownRow;
}

char16_t ToSmall(char16_t c) noexcept { return c >= 'A' && c <= 'Z' ? static_cast<char16_t>(c + 32) : c; }

// Whether a list of words, in small letters, has this one.
bool Contains(std::u16string_view list, std::u16string_view word) noexcept {
  while (!list.empty()) {
    std::u16string_view const next = list.substr(0, list.find(u' '));
    if (std::equal(next.begin(), next.end(), word.begin(), word.end(),
                   [](char16_t a, char16_t b) { return a == ToSmall(b); }))
      return true;
    list.remove_prefix(std::min(next.size() + 1, list.size()));
  }
  return false;
}

QuadChar FindExtension(std::u16string_view extension, bool withTexts) noexcept {
  if (!extension.empty() && extension[0] == '.') extension.remove_prefix(1);
  if (extension.empty() || extension.size() > 8) return {};
  char16_t dotted[9] = {u'.'};
  std::copy(extension.begin(), extension.end(), dotted + 1);
  for (Row const& row : kTypeRows) {
    bool const counts = row.kind >= kImage || (withTexts && row.kind == kText);
    if (counts && Contains(row.extensions, {dotted, extension.size() + 1})) return row.type;
  }
  return {};
}

}  // namespace

unistring QuadChar::GetQuadAsText() const {
  unistring text;
  for (int i = 0; i < 4; ++i) text += static_cast<char16_t>(mValue >> (8 * i) & 0xFF);
  return text;
}

QuadChar QuadChar::GetRemoteQuad() const noexcept { return FindTypeRow(*this).remote; }

QuadChar QuadChar::GetEmbeddedQuad() const noexcept {
  if (mValue == 0) return {};
  auto const row = std::find_if(std::begin(kTypeRows), std::end(kTypeRows),
                                [&](Row const& row) { return row.remote == mValue; });
  return row == std::end(kTypeRows) ? QuadChar() : QuadChar(row->type);
}

bool QuadChar::IsReservedType() const noexcept {
  return (FindTypeRow(*this).traits & kReserved) != 0 || IsRemoteType();
}
bool QuadChar::IsExcludedFromCRC() const noexcept { return *this == kType_ENCR || IsRemoteType(); }
int QuadChar::GetPriority() const noexcept {
  if (mValue == 0) return kPriorityOfNone;
  return IsRemoteType() ? -1 : FindTypeRow(*this).priority;
}

bool QuadChar::IsImageType() const noexcept { return FindTypeRow(*this).kind == kImage; }
bool QuadChar::IsAudioType() const noexcept { return FindTypeRow(*this).kind == kAudio; }
bool QuadChar::IsVideoType() const noexcept { return FindTypeRow(*this).kind == kVideo; }
bool QuadChar::IsInteractiveType() const noexcept {
  return IsAudioType() || IsVideoType() || *this == kType_PDF;
}
bool QuadChar::IsFileType() const noexcept { return FindTypeRow(*this).kind == kFile; }
bool QuadChar::IsPlainTextType() const noexcept { return FindTypeRow(*this).kind == kText; }
bool QuadChar::IsExportableType() const noexcept {
  Class const kind = FindTypeRow(*this).kind;
  return kind != kDescription && kind != kObject && !IsRemoteType();
}
bool QuadChar::IsNativelySupportedImageType() const noexcept {
  return (FindTypeRow(*this).traits & kNative) != 0;
}
bool QuadChar::IsImageTypeSupportedOnMac() const noexcept { return (FindTypeRow(*this).traits & kMac) != 0; }
bool QuadChar::IsImageTypeSupportedOnWindows() const noexcept {
  return (FindTypeRow(*this).traits & kWindows) != 0;
}

std::u16string_view QuadChar::GetFileExtension() const noexcept {
  std::u16string_view const extensions = FindTypeRow(*this).extensions;
  return extensions.substr(0, extensions.find(u' '));
}

QuadChar QuadChar::GetTypeFromFileExtension(std::u16string_view extension) noexcept {
  return FindExtension(extension, false);
}

QuadChar QuadChar::GetContentTypeFromFileExtension(std::u16string_view extension) noexcept {
  QuadChar const type = FindExtension(extension, true);
  return type == QuadChar() ? QuadChar(kType_FILE) : type;
}

QuadChar QuadChar::GetTypeFromMime(std::u16string_view type) noexcept {
  type = type.substr(0, type.find(u';'));
  while (!type.empty() && type.front() == ' ') type.remove_prefix(1);
  while (!type.empty() && type.back() == ' ') type.remove_suffix(1);
  if (type.empty()) return kType_FILE;
  auto const row = std::find_if(std::begin(kTypeRows), std::end(kTypeRows),
                                [&](Row const& row) { return Contains(row.mimeTypes, type); });
  return row == std::end(kTypeRows) ? QuadChar(kType_FILE) : QuadChar(row->type);
}

std::u16string_view QuadChar::GetMimeType() const noexcept {
  auto const row = std::find_if(std::begin(kTypeRows), std::end(kTypeRows),
                                [this](Row const& row) { return *this == row.type; });
  if (row == std::end(kTypeRows) || row->mimeTypes.empty()) return u"application/octet-stream";
  return row->mimeTypes.substr(0, row->mimeTypes.find(u' '));
}

}  // namespace Velmar
