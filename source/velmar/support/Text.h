#pragma once

#include <concepts>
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
  virtual std::uint64_t SizeOf() const = 0;                       // in units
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
    return static_cast<std::uint32_t>(r) << 24 | static_cast<std::uint32_t>(g) << 16 |
           static_cast<std::uint32_t>(b) << 8 | kColorChannel_ON;
  }

  std::uint8_t mask = 0;
  std::uint16_t font = 0;
  std::uint16_t size = 12;  // in points
  std::uint32_t color = kColor_Black;
  std::uint16_t faces = 0;
  std::uint16_t facesThatCount = 0;

  void SetFaces(std::uint16_t bits) noexcept { faces = bits, facesThatCount = kAllFaces; }  // and no others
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

// Plain characters, without allocation up to some twenty. Positions count units from 0; reading behind the
// end gives 0, and a range that starts there changes nothing. One thread at a time. Editing operations answer
// 0, or 2 when memory is short.
class VELMAR_EXPORT TextBuffer {
public:
  static constexpr std::uint32_t kPastEnd = 0xFFFFFFFF;

  TextBuffer() noexcept = default;
  TextBuffer(std::u16string_view text) { ReplaceUnits(0, 0, text); }
  TextBuffer(std::u16string const& text) : TextBuffer(std::u16string_view(text)) {}
  TextBuffer(char16_t const* text) : TextBuffer(std::u16string_view(text)) {}
  TextBuffer(TextBuffer const& other) : TextBuffer(other.View()) {}
  TextBuffer(TextBuffer&& other) noexcept : TextBuffer() {
    other.View();
    Swap(other);
    other.Reset();
  }
  TextBuffer& operator=(TextBuffer const& other) {
    if (this != &other) Set(other.View());
    return *this;
  }
  virtual ~TextBuffer() { FreeUnits(); }

  std::uint32_t GetLength() const noexcept { return static_cast<std::uint32_t>(View().size()); }
  std::uint32_t GetLoadedLength() const noexcept { return mLength; }  // of what is in memory
  bool IsEmpty() const noexcept {
    if (mIsPending) [[unlikely]]
      LoadUpTo(0);
    return mLength == 0;
  }
  std::u16string_view View() const noexcept {
    if (mIsPending) [[unlikely]]
      LoadUpTo(kPastEnd);
    return {mUnits, mLength};
  }
  operator std::u16string_view() const noexcept { return View(); }
  char16_t operator[](std::uint32_t i) const noexcept {
    if (i >= mLength && mIsPending) [[unlikely]]
      LoadUpTo(i);
    return i < mLength ? mUnits[i] : 0;
  }
  char16_t const* TryGetPointer() const noexcept { return View().data(); }
  int Get(unistring& text) const {
    text = View();
    return 0;
  }
  unistring AsUnistring() const { return unistring(View()); }
  void Reserve(std::uint32_t units);

  virtual int Reset();
  int Set(std::u16string_view text);
  int Set(char16_t const* units, std::uint32_t count) { return Set(std::u16string_view(units, count)); }
  // Units without styles of their own look like those that they replace, or like those before them.
  int Append(std::u16string_view text);
  int Append(char16_t c) {
    if (mIsPending || mLength == mCapacity) return Append(std::u16string_view(&c, 1));
    mUnits[mLength++] = c;
    return 0;
  }
  TextBuffer& operator+=(std::u16string_view text) {
    Append(text);
    return *this;
  }
  int Insert(std::uint32_t at, std::u16string_view text) { return Replace(at, 0, text); }
  int Delete(std::uint32_t start, std::uint32_t count) { return Replace(start, count, {}); }
  int Replace(std::uint32_t start, std::uint32_t count, std::u16string_view text);

  // Each answers false, and the text stays as it was, for characters or bytes that don't convert.
  bool ConvertToUTF8(std::string& out) const;
  bool ConvertFromUTF8(std::string_view bytes);
  bool ConvertFromNonUnichars(std::string_view bytes, Unicode::Encoding encoding);
  void ReplaceAllNewLines(char16_t c);  // 0xFFFF leaves them, 0 writes CR LF

  // --- Characters as people count them; counts start at 1 ---
  std::uint32_t NextGrapheme(
      std::uint32_t position) const noexcept;  // the end of the one that starts there, or kPastEnd
  std::uint32_t NextGraphemes(std::uint32_t position, std::uint32_t count) const noexcept;
  std::uint32_t PreviousGraphemes(std::uint32_t position, std::uint32_t count) const noexcept;
  std::u16string_view GetGrapheme(std::uint32_t position) const noexcept;
  std::uint32_t CountGraphemes() const noexcept;
  std::uint32_t GetPositionFromGraphemeCount(std::uint32_t count) const noexcept;
  std::uint32_t GetGraphemeCountFromPosition(std::uint32_t position) const noexcept;

  // As a literal of the formula language, and back.
  void MakeLiteral(bool quoted = false);
  void GetLiteral();
  void URLEncode();
  // Makes the text of a number or date ready to be read: outer white space goes, full-width digits and signs
  // become plain, and for numbers all kinds of minus signs one.
  void NumberDateTimeCleaner(bool dateMode, std::uint32_t start = 0, std::uint32_t count = kPastEnd);

  // --- Comparing and searching: places are units, kPastEnd for none; an empty pattern is found nowhere ---
  friend bool operator==(TextBuffer const& a, TextBuffer const& b) noexcept { return a.View() == b.View(); }
  template <class S>
  requires(std::convertible_to<S const&, std::u16string_view> &&
           !std::derived_from<S, TextBuffer>) friend bool
  operator==(TextBuffer const& a, S const& b) noexcept {
    return a.View() == std::u16string_view(b);
  }
  friend bool operator<(TextBuffer const& a, TextBuffer const& b) noexcept { return a.View() < b.View(); }
  std::uint32_t FindLiteral(std::u16string_view pattern, std::uint32_t start = 0) const noexcept;
  std::uint32_t FindGrapheme(std::u16string_view pattern, std::uint32_t start = 0) const noexcept;
  std::uint32_t IsMatchLiteral(std::u16string_view pattern,
                               std::uint32_t start) const noexcept;  // the length matched
  std::uint32_t FindFoldingCase(std::u16string_view pattern, std::uint32_t start = 0) const noexcept;
  std::uint32_t FindPrevLiteralFoldingCase(std::u16string_view pattern, std::uint32_t start) const noexcept;
  std::uint32_t IsMatchFoldingCase(std::u16string_view pattern, std::uint32_t start) const noexcept;
  std::uint32_t FindFoldingAll(std::u16string_view pattern, std::uint32_t start = 0) const noexcept;
  std::uint32_t FindLiteralFoldingAll(std::u16string_view pattern, std::uint32_t start = 0) const noexcept {
    return FindFoldingAll(pattern, start);
  }
  std::uint32_t IsMatchFoldingAll(std::u16string_view pattern, std::uint32_t start) const noexcept;
  // By the first level of sort weights: just what a search in an index finds.
  std::uint32_t IsMatchWithLocale(std::u16string_view pattern, std::uint32_t start,
                                  Locale const& locale) const;
  std::uint32_t FindWithLocale(std::u16string_view pattern, std::uint32_t start, Locale const& locale) const;
  bool SortEqual(std::u16string_view other, Locale const& locale) const {
    return SortCompare(other, locale, true) == 0;
  }
  // Without `equalCase` letter case and then the units decide among equals.
  int SortCompare(std::u16string_view other, Locale const& locale, bool equalCase) const;

  void FoldCase(bool upper, Locale::Type language);
  void ProperCase(Locale const& locale);  // the first letter of each word
  bool IsWordBreak(std::uint32_t position, Locale const& locale) const noexcept;  // no word covers it
  bool IsWordBegin(std::uint32_t position, Locale const& locale) const noexcept;
  void RelaxText(International const& international);

protected:
  // Characters that have not been read yet: see Text::Reset. A text that awaits some says so through the
  // flag.
  virtual void LoadUpTo(std::uint32_t /*position*/) const noexcept {}
  void AppendLoaded(std::u16string_view units) { ReplaceUnits(mLength, 0, units); }
  bool mIsPending = false;

  // Where styles follow what happened to the units.
  virtual void RangeReplaced(std::uint32_t /*start*/, std::uint32_t /*count*/, std::uint32_t /*newCount*/) {}
  virtual bool HasRuns() const noexcept { return false; }
  virtual void UnitsMoved(std::vector<std::uint32_t> const& /*places*/) {}  // by old place, the end's too

  void Swap(TextBuffer& other) noexcept;

private:
  static constexpr std::uint32_t kInlineUnits = 22;
  void ReplaceUnits(std::uint32_t start, std::uint32_t count, std::u16string_view text);
  void FreeUnits() noexcept {
    if (mUnits != mInline) delete[] mUnits;
  }
  // Writes the text anew in one pass: `step(i, out)` writes what the unit at i and perhaps some after it
  // become, and gives the next place. Styles stay with their characters.
  template <class Step>
  void Rewrite(Step&& step);
  bool GetWordAt(std::uint32_t position, std::uint32_t& begin) const noexcept;

  std::uint32_t mLength = 0;
  std::uint32_t mCapacity = kInlineUnits;
  char16_t mInline[kInlineUnits];
  char16_t* mUnits = mInline;
};

// A text with styles: the text object inside every value. A plain one costs nothing for them.
class VELMAR_EXPORT Text : public TextBuffer {
public:
  Text() noexcept;
  Text(std::u16string_view text);
  Text(std::u16string const& text) : Text(std::u16string_view(text)) {}
  Text(char16_t const* text) : Text(std::u16string_view(text)) {}
  Text(TextBuffer const& text) : Text(text.View()) {}
  Text(Text const& other);
  Text(Text&& other) noexcept;
  Text& operator=(Text const& other);
  Text& operator=(Text&& other) noexcept;
  ~Text() override;

  int Reset() override;  // of the styles too
  // Binds the text to a stream, which is read as far as its characters are asked for. Nobody else may read
  // from it meanwhile; a copy of the text reads it whole.
  void Reset(RefCountedObjPtr<IUnicodeStreamShim> stream);
  // Reads the rest: needed before the stored text is overwritten or its file closes. An error, now and later,
  // when the stream had fewer characters than it promised.
  Error FullyLoadFromStream();
  IUnicodeStreamShim const* GetStream() const noexcept { return mStream.get(); }  // null once it was read

  using TextBuffer::Append;
  using TextBuffer::Insert;
  using TextBuffer::Replace;
  using TextBuffer::Set;
  // With the styles that the other text has.
  template <std::derived_from<Text> T>
  int Set(T const& text) {
    return SetStyled(text);
  }
  template <std::derived_from<Text> T>
  int Append(T const& text) {
    return ReplaceStyled(GetLength(), 0, text);
  }
  // A part of it, whose paragraphs keep their styles, too: a whole text without any joins the last paragraph.
  int Append(Text const& text, std::uint32_t start, std::uint32_t count);
  template <std::derived_from<Text> T>
  int Insert(std::uint32_t at, T const& text) {
    return ReplaceStyled(at, 0, text);
  }
  template <std::derived_from<Text> T>
  int Replace(std::uint32_t start, std::uint32_t count, T const& text) {
    return ReplaceStyled(start, count, text);
  }
  using TextBuffer::operator+=;
  template <std::derived_from<Text> T>
  Text& operator+=(T const& text) {
    Append(text);
    return *this;
  }

  int HasNonDefaultStyle() const noexcept;  // 1 of characters, 2 of paragraphs, 3 both
  // Applies what counts of a style over a range; with flag 0 sets it back to the text's default.
  void SetStyle(BaseCharacterStyle const& style, int flag = 1, std::uint32_t start = 0,
                std::int64_t count = -1);
  void RemoveStyle(BaseCharacterStyle const& style);  // only where the text has just these attributes
  void SetParagraphStyle(ParagraphStyle const& style, std::uint32_t start = 0);
  BaseCharacterStyle GetStyleAt(std::uint32_t position) const noexcept;
  BaseCharacterStyle GetDefaultCharacterStyle() const noexcept { return {}; }
  void ResetAllStyleBuffers() noexcept;
  std::size_t GetStyleEntryCount() const noexcept;
  void TranslateCharacterStyles(StyleTranslator& translator);

  unistring GetAsCSS(FontMapper const& fonts, std::u16string_view extra = {}) const;
  unistring GetAsSVG(FontMapper const& fonts) const;

  // The forms in files; see TextStyles.cpp. Runs behind the end of the text are left out when read; after a
  // short or unknown form the styles are as they were.
  void SaveCharacterStyles(SwapOStream& stream) const;
  bool LoadCharacterStyles(SwapIStream& stream);
  void SaveParagraphStyles(SwapOStream& stream) const;
  bool LoadParagraphStyles(SwapIStream& stream);

  // Marks texts whose stored form has one byte for each character.
  bool IsSingleByte() const noexcept { return mIsSingleByte; }
  void SetSingleByte(bool on) noexcept { mIsSingleByte = on; }

protected:
  void LoadUpTo(std::uint32_t position) const noexcept override;
  void RangeReplaced(std::uint32_t start, std::uint32_t count, std::uint32_t newCount) override;
  bool HasRuns() const noexcept override { return mStyles != nullptr; }
  void UnitsMoved(std::vector<std::uint32_t> const& places) override;

private:
  struct Styles;
  int SetStyled(Text const& text);
  int ReplaceStyled(std::uint32_t start, std::uint32_t count, Text const& text);
  Styles& GetStyles();
  void DropEmptyStyles() noexcept;
  std::uint64_t GetPromisedLength() const noexcept;
  template <class Visit>
  void ForEachRun(Visit&& visit) const;

  std::unique_ptr<Styles> mStyles;
  RefCountedObjPtr<IUnicodeStreamShim> mStream;  // while characters are awaited
  bool mIsSingleByte = false;
  bool mIsDamaged = false;
};

}  // namespace Velmar
