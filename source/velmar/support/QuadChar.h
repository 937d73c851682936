#pragma once

#include <compare>
#include <cstdint>
#include <string_view>

#include "support/Export.h"

namespace Velmar {

class unistring;

// A code of four characters: the kind of a data stream, the id of a plug-in. Character 0 stands in the lowest
// byte, so that the code in memory, in files and on the wire is its four characters in order: "PNG " is 50 4E
// 47 20. Streams in files are ordered by the 32-bit numbers.
class QuadChar {
public:
  // As a number, from a text of exactly four characters.
  static constexpr std::uint32_t Pack(char const (&text)[5]) noexcept {
    std::uint32_t value = 0;
    for (int i = 3; i >= 0; --i) value = value << 8 | static_cast<unsigned char>(text[i]);
    return value;
  }

  enum Type : std::uint32_t;

  constexpr QuadChar() noexcept = default;
  constexpr QuadChar(Type type) noexcept : mValue(type) {}
  constexpr explicit QuadChar(std::uint32_t value) noexcept : mValue(value) {}
  constexpr explicit QuadChar(char const (&text)[5]) noexcept : mValue(Pack(text)) {}

  constexpr std::uint32_t GetValue() const noexcept { return mValue; }
  friend constexpr auto operator<=>(QuadChar const&, QuadChar const&) noexcept = default;
  VELMAR_EXPORT unistring GetQuadAsText() const;  // its four characters

  // What the engine knows of the streams of containers: QuadChar.cpp has a row for each. Stored values depend on the
  // answers. Of a type that it doesn't know, which others may store, it knows nothing bad.

  // Data that can lie outside the file have a second type, for the stream that then tells where. kType_None: no such.
  VELMAR_EXPORT QuadChar GetRemoteQuad() const noexcept;
  VELMAR_EXPORT QuadChar GetEmbeddedQuad() const noexcept;
  bool IsRemotableType() const noexcept { return GetRemoteQuad().mValue != 0; }
  bool IsRemoteType() const noexcept { return GetEmbeddedQuad().mValue != 0; }

  VELMAR_EXPORT bool IsReservedType() const noexcept;  // the value's own bookkeeping, which others don't see
  VELMAR_EXPORT bool IsExcludedFromCRC() const noexcept;  // where the data lie, and their key
  // Which stream stands for a value: the one with the lowest number, and none below 0.
  VELMAR_EXPORT int GetPriority() const noexcept;

  VELMAR_EXPORT bool IsImageType() const noexcept;  // also PDF
  VELMAR_EXPORT bool IsAudioType() const noexcept;
  VELMAR_EXPORT bool IsVideoType() const noexcept;
  VELMAR_EXPORT bool IsInteractiveType() const noexcept;  // played, or leafed through
  VELMAR_EXPORT bool IsFileType() const noexcept;         // any file, perhaps packed
  VELMAR_EXPORT bool IsPlainTextType() const noexcept;
  VELMAR_EXPORT bool IsExportableType() const noexcept;              // means something as a file of its own
  VELMAR_EXPORT bool IsNativelySupportedImageType() const noexcept;  // Image2D decodes it
  bool IsNativelySupportedImageOrPDF() const noexcept;
  bool IsCoreImageType() const noexcept { return IsNativelySupportedImageType(); }  // shown by all machines
  VELMAR_EXPORT bool IsImageTypeSupportedOnMac() const noexcept;
  VELMAR_EXPORT bool IsImageTypeSupportedOnWindows() const noexcept;

  // Extensions have their dot here, and are found with and without it, in any letter case.
  VELMAR_EXPORT std::u16string_view GetFileExtension() const noexcept;  // empty when it has none
  // Of pictures, sounds, films and PDF; all else gives kType_None, and is kept as a file.
  VELMAR_EXPORT static QuadChar GetTypeFromFileExtension(std::u16string_view extension) noexcept;
  // For what comes from a server: texts count too, and all else gives kType_FILE.
  VELMAR_EXPORT static QuadChar GetContentTypeFromFileExtension(std::u16string_view extension) noexcept;
  VELMAR_EXPORT static QuadChar GetTypeFromMime(
      std::u16string_view type) noexcept;  // parameters may follow it
  VELMAR_EXPORT std::u16string_view GetMimeType() const noexcept;

private:
  std::uint32_t mValue = 0;
};

// Codes stand in files: none ever changes.
enum QuadChar::Type : std::uint32_t {
  kType_None = 0,
  kType_Unknown = Pack("????"),

  // Data that can lie outside the file, each with the stream that then tells where it lies.
  kType_FILE = Pack("FILE"),
  kType_file = Pack("file"),
  kType_ZLIB = Pack("ZLIB"),
  kType_zlib = Pack("zlib"),
  kType_FLDR = Pack("FLDR"),
  kType_fldr = Pack("fldr"),
  kType_JPEG = Pack("JPEG"),
  kType_jpeg = Pack("jpeg"),
  kType_PNG = Pack("PNG "),
  kType_png = Pack("png "),
  kType_GIFf = Pack("GIFf"),
  kType_gifF = Pack("gifF"),
  kType_BMP = Pack("BMP "),
  kType_bmp = Pack("bmp "),
  kType_TIFF = Pack("TIFF"),
  kType_tiff = Pack("tiff"),
  kType_PICT = Pack("PICT"),
  kType_pict = Pack("pict"),
  kType_QIF = Pack("QIF "),
  kType_qif = Pack("qif "),
  kType_SGI = Pack("SGI "),
  kType_sgi = Pack("sgi "),
  kType_TGA = Pack("TGA "),
  kType_tga = Pack("tga "),
  kType_JP2 = Pack("JP2 "),
  kType_jp2 = Pack("jp2 "),
  kType_MACP = Pack("MACP"),
  kType_macp = Pack("macp"),
  kType_PSD = Pack("PSD "),
  kType_psd = Pack("psd "),
  kType_FPX = Pack("FPX "),
  kType_fpx = Pack("fpx "),
  kType_META = Pack("META"),
  kType_meta = Pack("meta"),
  kType_EPS = Pack("EPS "),
  kType_eps = Pack("eps "),
  kType_EPSF = Pack("EPSF"),
  kType_epsf = Pack("epsf"),
  kType_MOV = Pack("MOV "),
  kType_mov = Pack("mov "),
  kType_WMV = Pack("WMV "),
  kType_wmv = Pack("wmv "),
  kType_MPEG = Pack("MPEG"),
  kType_mpeg = Pack("mpeg"),
  kType_MP4 = Pack("MP4 "),
  kType_mp4 = Pack("mp4 "),
  kType_AVI = Pack("AVI "),
  kType_avi = Pack("avi "),
  kType_M4V = Pack("M4V "),
  kType_m4v = Pack("m4v "),
  kType_MP3 = Pack("MP3 "),
  kType_mp3 = Pack("mp3 "),
  kType_WAV = Pack("WAV "),
  kType_wav = Pack("wav "),
  kType_AU = Pack("AU  "),
  kType_au = Pack("au  "),
  kType_AIFF = Pack("AIFF"),
  kType_aiff = Pack("aiff"),
  kType_M4A = Pack("M4A "),
  kType_m4a = Pack("m4a "),
  kType_WMA = Pack("WMA "),
  kType_wma = Pack("wma "),
  kType_PDF = Pack("PDF "),
  kType_pdf = Pack("pdf "),

  // Data that always lie in the file.
  kType_EMBO = Pack("EMBO"),
  kType_HTML = Pack("HTML"),
  kType_METO = Pack("METO"),
  kType_SVG = Pack("SVG "),
  kType_TEXT = Pack("TEXT"),
  kType_XMLO = Pack("XMLO"),
  kType_XMLO2 = Pack("XML2"),
  kType_snd = Pack("snd "),

  // What describes a value.
  kType_BARCODE = Pack("BARC"),
  kType_BARCODE_TYPE = Pack("BART"),
  kType_DPI = Pack("DPI "),
  kType_ENCR = Pack("ENCR"),
  kType_FNAM = Pack("FNAM"),
  kType_FORK = Pack("FORK"),
  kType_FRAME_COUNT = Pack("FRAM"),
  kType_GLYPH = Pack("GLPH"),
  kType_MAIN = Pack("MAIN"),
  kType_REMO = Pack("REMO"),
  kType_ROT8 = Pack("ROT8"),
  kType_SIGN = Pack("SIGN"),
  kType_SIZE = Pack("SIZE"),
  kAtom_ilst = Pack("ilst"),  // tags that came beside the data
  kType_VQLConst = Pack("VQLC"),
  kType_main = Pack("main"),

  // The kind of a database file.
  kType_JD12 = Pack("JD12"),
};

inline bool QuadChar::IsNativelySupportedImageOrPDF() const noexcept {
  return *this == kType_PDF || IsNativelySupportedImageType();
}

}  // namespace Velmar
