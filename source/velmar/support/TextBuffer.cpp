#include <algorithm>
#include <cstring>

#include <unicode/unorm2.h>
#include <unicode/ustring.h>

#include "support/Collation.h"
#include "support/Text.h"
#include "support/Unicode.h"

namespace Velmar {

// --- Editing --------------------------------------------------------------------------------------------------

void TextBuffer::Reserve(std::uint32_t units) {
  if (units <= mCapacity) return;
  std::uint32_t const capacity = std::max(units, mCapacity * 2);
  char16_t* const data = new char16_t[capacity];
  std::copy_n(mData, mSize, data);
  if (mData != mInline) delete[] mData;
  mData = data;
  mCapacity = capacity;
}

void TextBuffer::Swap(TextBuffer& other) noexcept {
  if (this == &other) return;
  bool const inlineHere = mData == mInline;
  bool const inlineThere = other.mData == other.mInline;
  std::swap(mData, other.mData);
  std::swap(mSize, other.mSize);
  std::swap(mCapacity, other.mCapacity);
  if (inlineHere || inlineThere) std::swap_ranges(mInline, mInline + kInlineUnits, other.mInline);
  if (inlineThere) mData = mInline;
  if (inlineHere) other.mData = other.mInline;
}

int TextBuffer::ReplaceUnits(std::uint32_t start, std::uint32_t count, std::u16string_view text) {
  std::uint32_t const added = static_cast<std::uint32_t>(text.size());
  // A part of this very text would move away under the copy.
  if (added && text.data() >= mData && text.data() < mData + mCapacity) return ReplaceUnits(start, count, std::u16string(text));
  Reserve(mSize - count + added);
  std::memmove(mData + start + added, mData + start + count, (mSize - start - count) * sizeof(char16_t));
  std::copy(text.begin(), text.end(), mData + start);
  mSize = mSize - count + added;
  return 0;
}

int TextBuffer::Replace(std::uint32_t start, std::uint32_t count, std::u16string_view text) {
  if (start > mSize) return 0;
  count = std::min(count, mSize - start);
  std::uint32_t const added = static_cast<std::uint32_t>(text.size());
  ReplaceUnits(start, count, text);
  RangeReplaced(start, count, added);
  return 0;
}

bool TextBuffer::ConvertToUTF8(std::string& out) const { return AsUnistring().ConvertToStdString(out, Unicode::kUTF8); }

bool TextBuffer::ConvertFromUTF8(std::string_view bytes) { return ConvertFromNonUnichars(bytes, Unicode::kUTF8); }

bool TextBuffer::ConvertFromNonUnichars(std::string_view bytes, Unicode::Encoding encoding) {
  unistring text;
  bool const good = text.ConvertFromStdString(bytes, encoding);
  Set(text);
  return good;
}

void TextBuffer::ReplaceAllNewLines(char16_t c) {
  if (c == 0xFFFF) return;
  for (std::uint32_t i = 0; i < mSize; ++i) {
    if (mData[i] != u'\r' && mData[i] != u'\n') continue;
    std::uint32_t const length = mData[i] == u'\r' && (*this)[i + 1] == u'\n' ? 2 : 1;
    if (c != 0 && length == 1) {
      mData[i] = c;
    } else if (c != 0) {
      Replace(i, 2, {&c, 1});
    } else {
      if (length == 1) Replace(i, 1, u"\r\n");
      ++i;
    }
  }
}

// --- Characters -----------------------------------------------------------------------------------------------

std::uint32_t TextBuffer::NextGrapheme(std::uint32_t position) const noexcept {
  if (position >= mSize) return kPastEnd;
  for (++position; position < mSize; ++position) {
    char16_t const next = mData[position];
    if ((next != u'\n' && next < 0x01AA) || Unicode::IsComplexGraphemeBreak(mData[position - 1], next)) break;
  }
  return position;
}

std::uint32_t TextBuffer::NextGraphemes(std::uint32_t position, std::uint32_t count) const noexcept {
  while (count-- > 0 && position != kPastEnd) position = NextGrapheme(position);
  return position;
}

std::uint32_t TextBuffer::PreviousGraphemes(std::uint32_t position, std::uint32_t count) const noexcept {
  position = std::min(position, mSize);
  for (; count > 0 && position > 0; --count) {
    for (--position; position > 0; --position) {
      char16_t const next = mData[position];
      if ((next != u'\n' && next < 0x01AA) || Unicode::IsComplexGraphemeBreak(mData[position - 1], next)) break;
    }
  }
  return position;
}

std::uint32_t TextBuffer::CountGraphemes() const noexcept { return static_cast<std::uint32_t>(Unicode::CountGraphemes(View())); }

std::uint32_t TextBuffer::GetPositionFromGraphemeCount(std::uint32_t count) const noexcept {
  return count == 0 ? 0 : NextGraphemes(0, count - 1);
}

std::uint32_t TextBuffer::GetGraphemeCountFromPosition(std::uint32_t position) const noexcept {
  std::uint32_t count = 1;
  for (std::uint32_t at = NextGrapheme(0); at <= position && at < mSize; at = NextGrapheme(at)) ++count;
  return position >= mSize && mSize > 0 ? count + 1 : count;
}

// --- Forms for formulas and addresses -------------------------------------------------------------------------

void TextBuffer::MakeLiteral(bool quoted) {
  std::u16string out;
  out.reserve(mSize + 2);
  if (quoted) out += u'"';
  for (char16_t c : View()) {
    if (c == u'"' || c == 0x00B6 || c == u'\\') out += u'\\';
    out += c == u'\r' ? char16_t{0x00B6} : c == 0xE004 ? u'\r' : c;
  }
  if (quoted) out += u'"';
  Replace(0, mSize, out);
}

void TextBuffer::GetLiteral() {
  std::u16string out;
  out.reserve(mSize);
  for (std::uint32_t i = 0; i < mSize; ++i) {
    char16_t const c = mData[i];
    if (c == u'\\' && i + 1 < mSize) {
      out += mData[++i];
    } else {
      out += c == 0x00B6 ? u'\r' : c == u'\r' ? char16_t{0xE004} : c;
    }
  }
  Replace(0, mSize, out);
}

void TextBuffer::URLEncode() { Replace(0, mSize, unistring::FromASCII(AsUnistring().ConvertToUTF8URL())); }

void TextBuffer::NumberDateTimeCleaner(bool dateMode, std::uint32_t start, std::uint32_t count) {
  if (start >= mSize) return;
  std::uint32_t end = start + std::min(count, mSize - start);
  for (std::uint32_t i = start; i < end; ++i) {
    char16_t& c = mData[i];
    c = Unicode::ConvertToASCII(c);
    if (!dateMode && (c == 0x2212 || (c >= 0x2010 && c <= 0x2015))) c = u'-';
  }
  while (end > start && Unicode::IsLeadingTrailingSpace(mData[end - 1])) Delete(--end, 1);
  while (start < end && Unicode::IsLeadingTrailingSpace(mData[start])) {
    Delete(start, 1);
    --end;
  }
}

// --- Searching ------------------------------------------------------------------------------------------------

namespace {

using Fold = char16_t (*)(char16_t) noexcept;

bool Matches(std::u16string_view text, std::size_t at, std::u16string_view pattern, Fold fold) noexcept {
  if (at + pattern.size() > text.size()) return false;
  for (std::size_t i = 0; i < pattern.size(); ++i) {
    if (text[at + i] != pattern[i] && fold(text[at + i]) != fold(pattern[i])) return false;
  }
  return true;
}

std::uint32_t Find(std::u16string_view text, std::u16string_view pattern, std::uint32_t start, Fold fold) noexcept {
  if (pattern.empty()) return TextBuffer::kPastEnd;
  char16_t const first = fold(pattern[0]);
  for (std::size_t i = start; i + pattern.size() <= text.size(); ++i) {
    if (fold(text[i]) == first && Matches(text, i, pattern, fold)) return static_cast<std::uint32_t>(i);
  }
  return TextBuffer::kPastEnd;
}

std::uint32_t Matched(std::u16string_view text, std::uint32_t at, std::u16string_view pattern, Fold fold) noexcept {
  return !pattern.empty() && Matches(text, at, pattern, fold) ? static_cast<std::uint32_t>(pattern.size()) : 0;
}

}  // namespace

std::uint32_t TextBuffer::FindLiteral(std::u16string_view pattern, std::uint32_t start) const noexcept {
  std::size_t const found = pattern.empty() ? std::u16string_view::npos : View().find(pattern, start);
  return found == std::u16string_view::npos ? kPastEnd : static_cast<std::uint32_t>(found);
}

std::uint32_t TextBuffer::FindGrapheme(std::u16string_view pattern, std::uint32_t start) const noexcept {
  for (std::uint32_t at = FindLiteral(pattern, start); at != kPastEnd; at = FindLiteral(pattern, at + 1)) {
    std::uint32_t const end = at + static_cast<std::uint32_t>(pattern.size());
    bool const begins = at == 0 || Unicode::IsComplexGraphemeBreak(mData[at - 1], mData[at]);
    if (begins && (end >= mSize || Unicode::IsComplexGraphemeBreak(mData[end - 1], mData[end]))) return at;
  }
  return kPastEnd;
}

std::uint32_t TextBuffer::IsMatchLiteral(std::u16string_view pattern, std::uint32_t start) const noexcept {
  return start < mSize && !pattern.empty() && View().substr(start, pattern.size()) == pattern ? static_cast<std::uint32_t>(pattern.size()) : 0;
}

std::uint32_t TextBuffer::FindFoldingCase(std::u16string_view pattern, std::uint32_t start) const noexcept {
  return Find(View(), pattern, start, Unicode::FoldCase);
}

std::uint32_t TextBuffer::FindPrevLiteralFoldingCase(std::u16string_view pattern, std::uint32_t start) const noexcept {
  if (pattern.empty() || pattern.size() > mSize) return kPastEnd;
  for (std::size_t i = std::min<std::size_t>(start, mSize - pattern.size()) + 1; i-- > 0;) {
    if (Matches(View(), i, pattern, Unicode::FoldCase)) return static_cast<std::uint32_t>(i);
  }
  return kPastEnd;
}

std::uint32_t TextBuffer::IsMatchFoldingCase(std::u16string_view pattern, std::uint32_t start) const noexcept {
  return Matched(View(), start, pattern, Unicode::FoldCase);
}

std::uint32_t TextBuffer::FindFoldingAll(std::u16string_view pattern, std::uint32_t start) const noexcept {
  return Find(View(), pattern, start, Unicode::FoldAll);
}

std::uint32_t TextBuffer::IsMatchFoldingAll(std::u16string_view pattern, std::uint32_t start) const noexcept {
  return Matched(View(), start, pattern, Unicode::FoldAll);
}

std::uint32_t TextBuffer::IsMatchWithLocale(std::u16string_view pattern, std::uint32_t start, Locale const& locale) const {
  std::size_t matched = 0;
  if (start >= mSize || (start > 0 && !Unicode::IsComplexGraphemeBreak(mData[start - 1], mData[start]))) return 0;
  return MatchesCollation(locale.GetType(), View().substr(start), pattern, matched) ? static_cast<std::uint32_t>(matched) : 0;
}

std::uint32_t TextBuffer::FindWithLocale(std::u16string_view pattern, std::uint32_t start, Locale const& locale) const {
  for (std::uint32_t at = start; at < mSize; at = NextGrapheme(at)) {
    if (IsMatchWithLocale(pattern, at, locale)) return at;
  }
  return kPastEnd;
}

int TextBuffer::SortCompare(std::u16string_view other, Locale const& locale, bool equalCase) const {
  int const order = CompareCollation(locale.GetType(), View(), other);
  if (order || equalCase) return order;
  // Small letters first, as people write lists.
  std::size_t const both = std::min<std::size_t>(mSize, other.size());
  for (std::size_t i = 0; i < both; ++i) {
    if (mData[i] == other[i]) continue;
    bool const upperHere = Unicode::GetCategory(mData[i]) == Unicode::kUpperCase;
    bool const upperThere = Unicode::GetCategory(other[i]) == Unicode::kUpperCase;
    if (upperHere != upperThere) return upperHere ? 1 : -1;
  }
  int const units = View().compare(other);
  return units < 0 ? -1 : units > 0;
}

// --- Words and languages --------------------------------------------------------------------------------------

void TextBuffer::FoldCase(bool upper, Locale::Type language) {
  // Unit by unit where it can be, so that styles keep their places; what a language does otherwise (ß, final sigma,
  // the Turkish i) is asked of the conversion library.
  bool const simple = language != Locale::kTurkish &&
                      std::none_of(mData, mData + mSize, [](char16_t c) { return c == 0xDF || c == 0x3A3 || c == 0x3C3 || (c & 0xF800) == 0xD800; });
  if (simple) {
    std::transform(mData, mData + mSize, mData, upper ? Unicode::ToUpper : Unicode::ToLower);
    return;
  }
  char const* const locale = language == Locale::kTurkish ? "tr" : "";
  std::u16string out(mSize * 3 + 4, u'\0');
  for (std::uint32_t at = 0; at < mSize;) {
    // Word by word: a sigma needs to know whether it is the last letter.
    std::uint32_t end = at;
    while (end < mSize && Unicode::GetWordBreakClass(mData[end]) == Unicode::kWordLetter) ++end;
    if (end == at) end = at + (Unicode::IsHighSurrogate(mData[at]) && at + 1 < mSize ? 2 : 1);
    UErrorCode error = U_ZERO_ERROR;
    int const room = static_cast<int>(out.size());
    int const count = static_cast<int>(end - at);
    int const size = upper ? u_strToUpper(out.data(), room, mData + at, count, locale, &error)
                           : u_strToLower(out.data(), room, mData + at, count, locale, &error);
    if (U_FAILURE(error)) return;
    if (size == count) {
      std::copy_n(out.data(), size, mData + at);
    } else {
      Replace(at, end - at, {out.data(), static_cast<std::size_t>(size)});
    }
    at += static_cast<std::uint32_t>(size);
  }
}

void TextBuffer::ProperCase(Locale const& locale) {
  FoldCase(false, locale.GetType());
  std::size_t begin = 0;
  std::size_t end = 0;
  for (std::size_t from = 0; Unicode::FindWord(View(), from, begin, end); from = end) {
    TextBuffer first(View().substr(begin, 1));
    first.FoldCase(true, locale.GetType());
    if (first.GetLength() == 1) mData[begin] = first[0];
  }
}

bool TextBuffer::IsWordBreak(std::uint32_t position, Locale const&) const noexcept {
  std::size_t begin = 0;
  std::size_t end = 0;
  // Words never reach over white space, so looking back to the last is enough.
  std::size_t from = std::min(position, mSize);
  while (from > 0 && Unicode::GetWordBreakClass(mData[from - 1]) != Unicode::kWordSpace) --from;
  for (; Unicode::FindWord(View(), from, begin, end) && begin <= position; from = end) {
    if (position < end) return false;
  }
  return true;
}

bool TextBuffer::IsWordBegin(std::uint32_t position, Locale const&) const noexcept {
  std::size_t begin = 0;
  std::size_t end = 0;
  std::size_t from = std::min(position, mSize);
  while (from > 0 && Unicode::GetWordBreakClass(mData[from - 1]) != Unicode::kWordSpace) --from;
  for (; Unicode::FindWord(View(), from, begin, end) && begin <= position; from = end) {
    if (begin == position) return true;
  }
  return false;
}

bool TextBuffer::HasNonEmptyValues() const noexcept {
  std::size_t begin = 0;
  std::size_t end = 0;
  return Unicode::FindWord(View(), 0, begin, end);
}

// The spelling under which relaxed indexes file Japanese text. It decides keys in files, and so does the order of
// the steps: compatible forms, hiragana, full-size kana without voiced marks; then signs between kana go, and
// repetition marks become what they repeat.
void TextBuffer::RelaxText(International const& international) {
  if (international.GetType() != Locale::kJapanese) return;
  UErrorCode error = U_ZERO_ERROR;
  UNormalizer2 const* const nfkc = unorm2_getNFKCInstance(&error);
  std::u16string text(mSize * 4 + 16, u'\0');
  int const size = unorm2_normalize(nfkc, mData, static_cast<int>(mSize), text.data(), static_cast<int>(text.size()), &error);
  if (U_FAILURE(error)) return;
  text.resize(size);

  auto const isHiragana = [](char16_t c) { return c >= 0x3041 && c <= 0x3096; };
  constexpr std::u16string_view kSmall = u"ぁぃぅぇぉっゃゅょゎゕゖ";
  constexpr std::u16string_view kFull = u"あいうえおつやゆよわかけ";
  for (char16_t& c : text) {
    if (c >= 0x30A1 && c <= 0x30F6) c = static_cast<char16_t>(c - 0x60);
    if (std::size_t const small = kSmall.find(c); small != kSmall.npos) c = kFull[small];
    if (c == 0x3094) c = 0x3046;
    if (c >= 0x304C && c <= 0x3062 && c % 2 == 0) --c;
    if (c == 0x3065 || c == 0x3067 || c == 0x3069) --c;
    if (c >= 0x3070 && c <= 0x307D) c = static_cast<char16_t>(0x306F + (c - 0x306F) / 3 * 3);
  }
  std::u16string out;
  for (std::size_t i = 0; i < text.size(); ++i) {
    char16_t const c = text[i];
    bool const drops = c == 0x30FC || c == 0x301C || c == 0x30FB || Unicode::IsLeadingTrailingSpace(c);
    if (drops && !out.empty() && isHiragana(out.back()) && (c == 0x30FC || i + 1 >= text.size() || isHiragana(text[i + 1]))) continue;
    bool const repeats = c == 0x3005 || c == 0x309D || c == 0x309E || c == 0x30FD || c == 0x30FE;
    out += repeats && !out.empty() ? out.back() : c;
  }
  Set(out);
}

}  // namespace Velmar
