#include "network/MediaKinds.h"

#include <algorithm>
#include <string>

#include "support/Unistring.h"

namespace Velmar {

namespace {

// What kinds of data are called outside: the extensions of their files, and their media types.
struct Row {
  QuadChar::Type type;
  std::u16string_view extensions, mediaTypes;
};
constexpr Row kRows[] = {
    {QuadChar::kType_JPEG, u"jpg jpeg jpe", u"image/jpeg image/jpg"},
    {QuadChar::kType_PNG, u"png", u"image/png"},
    {QuadChar::kType_GIFf, u"gif", u"image/gif"},
    {QuadChar::kType_BMP, u"bmp", u"image/bmp image/x-ms-bmp"},
    {QuadChar::kType_TIFF, u"tif tiff", u"image/tiff"},
    {QuadChar::kType_SVG, u"svg", u"image/svg+xml"},
    {QuadChar::kType_JP2, u"jp2", u"image/jp2"},
    {QuadChar::kType_PSD, u"psd", u"image/vnd.adobe.photoshop"},
    {QuadChar::kType_TGA, u"tga", u"image/x-tga"},
    {QuadChar::kType_SGI, u"sgi", u"image/x-sgi"},
    {QuadChar::kType_PICT, u"pict pct", u"image/x-pict"},
    {QuadChar::kType_EPS, u"eps", u"application/postscript"},
    {QuadChar::kType_PDF, u"pdf", u"application/pdf"},
    {QuadChar::kType_MOV, u"mov qt", u"video/quicktime"},
    {QuadChar::kType_MP4, u"mp4", u"video/mp4"},
    {QuadChar::kType_M4V, u"m4v", u"video/x-m4v"},
    {QuadChar::kType_MPEG, u"mpg mpeg", u"video/mpeg"},
    {QuadChar::kType_AVI, u"avi", u"video/x-msvideo"},
    {QuadChar::kType_WMV, u"wmv", u"video/x-ms-wmv"},
    {QuadChar::kType_MP3, u"mp3", u"audio/mpeg audio/mp3"},
    {QuadChar::kType_M4A, u"m4a", u"audio/mp4 audio/x-m4a"},
    {QuadChar::kType_WAV, u"wav", u"audio/x-wav audio/wav"},
    {QuadChar::kType_AIFF, u"aif aiff", u"audio/x-aiff audio/aiff"},
    {QuadChar::kType_AU, u"au", u"audio/basic"},
    {QuadChar::kType_WMA, u"wma", u"audio/x-ms-wma"},
    {QuadChar::kType_HTML, u"html htm", u"text/html"},
    {QuadChar::kType_TEXT, u"txt text", u"text/plain"},
};

bool HasName(std::u16string_view names, std::u16string const& name) {
  return !name.empty() && name.find(u' ') == name.npos &&
         (u' ' + std::u16string(names) + u' ').find(u' ' + name + u' ') != names.npos;
}

QuadChar Find(std::u16string_view Row::*names, std::u16string_view name) {
  unistring lower(name);
  lower.Lowercase();
  for (Row const& row : kRows) {
    if (HasName(row.*names, lower)) return row.type;
  }
  return QuadChar::kType_FILE;
}

}  // namespace

QuadChar GetKindOfMediaType(std::u16string_view mediaType) { return Find(&Row::mediaTypes, mediaType); }

QuadChar GetKindOfExtension(std::u16string_view extension) {
  return Find(&Row::extensions, extension.substr(extension.starts_with(u'.') ? 1 : 0));
}

bool IsPlainText(QuadChar kind) noexcept {
  return kind == QuadChar::kType_TEXT || kind == QuadChar::kType_HTML;
}

}  // namespace Velmar
