#pragma once

#include <compare>
#include <cstdint>

namespace Velmar {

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
  kType_VQLConst = Pack("VQLC"),
  kType_main = Pack("main"),

  // The kind of a database file.
  kType_JD12 = Pack("JD12"),
};

}  // namespace Velmar
