#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "support/Locale.h"
#include "support/RefCounted.h"
#include "support/Unicode.h"

namespace Velmar {

class FontMapper;
class StyleTranslator;
class SwapIStream;
class SwapOStream;

// A stream of UTF-16 text.
class VELMAR_EXPORT IUnicodeStreamShim : public RefCountedObj {
public:
  virtual std::uint64_t SizeOf() const = 0;                        // in units
  virtual std::size_t Read(char16_t* to, std::size_t count) = 0;  // fewer only at the end
};

// How characters look. The mask says what of it counts: an unset part leaves the text as it is.
struct BaseCharacterStyle {
  enum Mask : std::uint8_t { kFont = 1, kSize = 2, kColor = 4 };
  enum Face : std::uint16_t {
    kStrikethrough = 1,
    kSmallCaps = 2,
    kSuperscript = 4,
    kSubscript = 8,
    kUpper = 16,
    kLower = 32,
    kTitleCase = 48,
    kCaseFaces = 48,  // one field of two bits
    kWordUnderline = 64,
    kDoubleUnderline = 128,
    kBold = 256,
    kItalic = 512,
    kUnderline = 1024,
    kHighlight = 4096,
    kCondense = 8192,
    kExtend = 16384,
    kAllFaces = 32767,
  };
  static constexpr std::uint32_t kColorChannel_ON = 0xFF;
  static constexpr std::uint32_t kColor_Black = 0x000000FF;
  static constexpr std::uint32_t MakeColor(std::uint8_t r, std::uint8_t g, std::uint8_t b) noexcept {
    return static_cast<std::uint32_t>(r) << 24 | static_cast<std::uint32_t>(g) << 16 | static_cast<std::uint32_t>(b) << 8 | kColorChannel_ON;
  }

  std::uint8_t mask = 0;
  std::uint16_t font = 0;
  std::uint16_t size = 12;  // in points
  std::uint32_t color = kColor_Black;
  std::uint16_t faces = 0;
  std::uint16_t facesThatCount = 0;

  void SetFont(std::uint16_t id) noexcept { font = id, mask |= kFont; }
  void SetSize(std::uint16_t points) noexcept { size = points, mask |= kSize; }
  void SetColor(std::uint32_t value) noexcept { color = value, mask |= kColor; }
  // Makes only these faces count, so adding bold leaves italic alone.
  void AddFace(std::uint16_t bits) noexcept {
    faces = static_cast<std::uint16_t>((faces & ~(bits & kCaseFaces ? kCaseFaces : 0)) | bits);
    facesThatCount = static_cast<std::uint16_t>(facesThatCount | bits | (bits & kCaseFaces ? kCaseFaces : 0));
  }
  bool IsPlain() const noexcept { return mask == 0 && facesThatCount == 0; }
  friend bool operator==(BaseCharacterStyle const&, BaseCharacterStyle const&) = default;
};
using CharacterStyle = BaseCharacterStyle;

struct ParagraphStyle {
  struct TabStop {
    std::int32_t position;
    std::uint8_t kind;
    friend bool operator==(TabStop const&, TabStop const&) = default;
  };
  std::uint8_t alignment = 0;
  // In hundredths of a point.
  std::int32_t firstIndent = 0;
  std::int32_t leftIndent = 0;
  std::int32_t rightIndent = 0;
  std::int32_t lineSpacing = 0;
  std::vector<TabStop> tabStops;
  friend bool operator==(ParagraphStyle const&, ParagraphStyle const&) = default;
};

// Plain characters, without allocation up to some twenty. Positions count units from 0; reading behind the end gives
// 0, and a range that starts there changes nothing. One thread at a time. Editing operations answer 0 for success.
class VELMAR_EXPORT TextBuffer {
public:
  static constexpr std::uint32_t kPastEnd = 0xFFFFFFFF;

  TextBuffer() noexcept = default;
  TextBuffer(std::u16string_view text) { Assign(text); }
  TextBuffer(unistring const& text) { Assign(text); }
  TextBuffer(char16_t const* text) { Assign(text); }
  TextBuffer(TextBuffer const& other) { Assign(other.View()); }
  TextBuffer(TextBuffer&& other) noexcept { Swap(other); }
  TextBuffer& operator=(TextBuffer const& other) {
    if (this != &other) Assign(other.View());
    return *this;
  }
  TextBuffer& operator=(TextBuffer&& other) noexcept {
    Swap(other);
    return *this;
  }
  virtual ~TextBuffer() {
    if (mData != mInline) delete[] mData;
  }

  std::uint32_t GetLength() const noexcept { return mSize; }
  bool IsEmpty() const noexcept { return mSize == 0; }
  std::u16string_view View() const noexcept { return {mData, mSize}; }
  operator std::u16string_view() const noexcept { return View(); }
  char16_t operator[](std::uint32_t i) const noexcept { return i < mSize ? mData[i] : 0; }
  char16_t const* TryGetPointer() const noexcept { return mData; }
  int Get(unistring& text) const {
    text = View();
    return 0;
  }
  unistring AsUnistring() const { return unistring(View()); }
  void Reserve(std::uint32_t units);

  virtual int Reset() {
    mSize = 0;
    return 0;
  }
  int Set(std::u16string_view text) { return Reset(), Assign(text); }
  int Set(char16_t const* units, std::uint32_t count) { return Set(std::u16string_view(units, count)); }
  int Append(std::u16string_view text) { return Replace(mSize, 0, text); }
  int Append(char16_t c) { return Replace(mSize, 0, {&c, 1}); }
  TextBuffer& operator+=(std::u16string_view text) {
    Append(text);
    return *this;
  }
  int Insert(std::uint32_t at, std::u16string_view text) { return Replace(at, 0, text); }
  int Delete(std::uint32_t start, std::uint32_t count) { return Replace(start, count, {}); }
  int Replace(std::uint32_t start, std::uint32_t count, std::u16string_view text);

  bool ConvertToUTF8(std::string& out) const;
  bool ConvertFromUTF8(std::string_view bytes);
  bool ConvertFromNonUnichars(std::string_view bytes, Unicode::Encoding encoding);
  void ReplaceAllNewLines(char16_t c);

  // --- Characters as people count them; counts start at 1 ---
  std::uint32_t NextGrapheme(std::uint32_t position) const noexcept;  // the end of the one that starts there, or kPastEnd
  std::uint32_t NextGraphemes(std::uint32_t position, std::uint32_t count) const noexcept;
  std::uint32_t PreviousGraphemes(std::uint32_t position, std::uint32_t count) const noexcept;
  std::uint32_t CountGraphemes() const noexcept;
  std::uint32_t GetPositionFromGraphemeCount(std::uint32_t count) const noexcept;
  std::uint32_t GetGraphemeCountFromPosition(std::uint32_t position) const noexcept;

  // As a literal of the formula language, without its quotation marks, and back.
  void MakeLiteral(bool quoted = false);
  void GetLiteral();
  void URLEncode();
  // Makes the text of a number or date ready to be read: outer white space goes, full-width characters become plain,
  // and for numbers all kinds of minus signs one.
  void NumberDateTimeCleaner(bool dateMode, std::uint32_t start = 0, std::uint32_t count = kPastEnd);

  // --- Comparing and searching: places are units, kPastEnd for none; an empty pattern is found nowhere ---
  friend bool operator==(TextBuffer const& a, TextBuffer const& b) noexcept { return a.View() == b.View(); }
  friend bool operator<(TextBuffer const& a, TextBuffer const& b) noexcept { return a.View() < b.View(); }
  std::uint32_t FindLiteral(std::u16string_view pattern, std::uint32_t start = 0) const noexcept;
  std::uint32_t FindGrapheme(std::u16string_view pattern, std::uint32_t start = 0) const noexcept;
  std::uint32_t IsMatchLiteral(std::u16string_view pattern, std::uint32_t start) const noexcept;  // the length matched
  std::uint32_t FindFoldingCase(std::u16string_view pattern, std::uint32_t start = 0) const noexcept;
  std::uint32_t FindPrevLiteralFoldingCase(std::u16string_view pattern, std::uint32_t start) const noexcept;
  std::uint32_t IsMatchFoldingCase(std::u16string_view pattern, std::uint32_t start) const noexcept;
  std::uint32_t FindFoldingAll(std::u16string_view pattern, std::uint32_t start = 0) const noexcept;
  std::uint32_t FindLiteralFoldingAll(std::u16string_view pattern, std::uint32_t start = 0) const noexcept {
    return FindFoldingAll(pattern, start);
  }
  std::uint32_t IsMatchFoldingAll(std::u16string_view pattern, std::uint32_t start) const noexcept;
  // By the first level of sort weights: just what a search in an index finds.
  std::uint32_t IsMatchWithLocale(std::u16string_view pattern, std::uint32_t start, Locale const& locale) const;
  std::uint32_t FindWithLocale(std::u16string_view pattern, std::uint32_t start, Locale const& locale) const;
  bool SortEqual(std::u16string_view other, Locale const& locale) const { return SortCompare(other, locale, true) == 0; }
  // Without `equalCase` letter case and then the units decide among equals.
  int SortCompare(std::u16string_view other, Locale const& locale, bool equalCase) const;

  void FoldCase(bool upper, Locale::Type language);
  void ProperCase(Locale const& locale);  // the first letter of each word
  bool IsWordBreak(std::uint32_t position, Locale const& locale) const noexcept;
  bool IsWordBegin(std::uint32_t position, Locale const& locale) const noexcept;
  bool HasNonEmptyValues() const noexcept;
  void RelaxText(International const& international);

protected:
  int Assign(std::u16string_view text) {
    mSize = 0;
    return ReplaceUnits(0, 0, text);
  }
  virtual void RangeReplaced(std::uint32_t /*start*/, std::uint32_t /*count*/, std::uint32_t /*newCount*/) {}
  void Swap(TextBuffer& other) noexcept;

private:
  static constexpr std::uint32_t kInlineUnits = 22;
  int ReplaceUnits(std::uint32_t start, std::uint32_t count, std::u16string_view text);

  char16_t* mData = mInline;
  std::uint32_t mSize = 0;
  std::uint32_t mCapacity = kInlineUnits;
  char16_t mInline[kInlineUnits];
};

// A text with styles: the text object inside every value. A plain one costs nothing for them.
class VELMAR_EXPORT Text : public TextBuffer {
public:
  Text() noexcept = default;
  Text(std::u16string_view text) : TextBuffer(text) {}
  Text(unistring const& text) : TextBuffer(text) {}
  Text(char16_t const* text) : TextBuffer(text) {}
  Text(TextBuffer const& text) : TextBuffer(text) {}
  Text(Text const& other);
  Text(Text&& other) noexcept;
  Text& operator=(Text const& other);
  Text& operator=(Text&& other) noexcept;
  ~Text() override;

  int Reset() override;  // of the styles too
  // Binds the text to a stream, which is read when its characters are needed: see FullyLoadFromStream.
  void Reset(RefCountedObjPtr<IUnicodeStreamShim> stream);
  // Reads the rest; needed before the stored text is overwritten or its file closes.
  Error FullyLoadFromStream();

  using TextBuffer::Append;
  using TextBuffer::Insert;
  using TextBuffer::Replace;
  using TextBuffer::Set;
  int Set(Text const& text) { return *this = text, 0; }
  int Append(Text const& text) { return Replace(GetLength(), 0, text); }
  int Insert(std::uint32_t at, Text const& text) { return Replace(at, 0, text); }
  int Replace(std::uint32_t start, std::uint32_t count, Text const& text);  // with its styles
  Text GetRange(std::uint32_t start, std::uint32_t count) const;            // the same

  int HasNonDefaultStyle() const noexcept;  // 1 of characters, 2 of paragraphs, 3 both
  // Applies what counts of a style over a range; with flag 0 sets it back to the text's default.
  void SetStyle(BaseCharacterStyle const& style, int flag = 1, std::uint32_t start = 0, std::int64_t count = -1);
  void RemoveStyle(BaseCharacterStyle const& style);  // only where the text has just these attributes
  void SetParagraphStyle(ParagraphStyle const& style, std::uint32_t start = 0);
  BaseCharacterStyle GetStyleAt(std::uint32_t position) const noexcept;
  BaseCharacterStyle GetDefaultCharacterStyle() const noexcept { return {}; }
  void ResetAllStyleBuffers() noexcept;
  std::size_t GetStyleEntryCount() const noexcept;
  void TranslateCharacterStyles(StyleTranslator& translator);

  unistring GetAsCSS(FontMapper const& fonts, std::u16string_view extra = {}) const;
  unistring GetAsSVG(FontMapper const& fonts) const;

  // The forms in files; see TextStyles.cpp. Runs behind the end of the text are left out when read.
  void SaveCharacterStyles(SwapOStream& stream) const;
  bool LoadCharacterStyles(SwapIStream& stream);
  void SaveParagraphStyles(SwapOStream& stream) const;
  bool LoadParagraphStyles(SwapIStream& stream);

  // Marks texts whose stored form has one byte for each character.
  bool IsSingleByte() const noexcept { return mSingleByte; }
  void SetSingleByte(bool on) noexcept { mSingleByte = on; }

protected:
  void RangeReplaced(std::uint32_t start, std::uint32_t count, std::uint32_t newCount) override;

private:
  // A run begins at its start and ends where the next one begins.
  template <class Style>
  struct Run {
    std::uint32_t start;
    Style style;
  };
  struct Styles {
    std::vector<Run<BaseCharacterStyle>> characters;
    std::vector<Run<ParagraphStyle>> paragraphs;
  };
  Styles& GetStyles();
  void SplitRunAt(std::uint32_t position);
  void JoinRuns();
  template <class Visit>
  void ForEachRun(Visit&& visit) const;

  std::unique_ptr<Styles> mStyles;
  RefCountedObjPtr<IUnicodeStreamShim> mStream;
  bool mSingleByte = false;
};

}  // namespace Velmar
