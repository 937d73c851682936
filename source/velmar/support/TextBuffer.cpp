#include <algorithm>
#include <new>

#include "support/Text.h"
#include "support/TextRewrite.h"
#include "support/Unicode.h"

namespace Velmar {

// --- Editing -----------------------------------------------------------------------------------------------

// Values return to pools and live on: what a long text needed is given back.
constexpr std::uint32_t kKeptUnits = 4096;

void TextBuffer::Reserve(std::uint32_t units) {
  if (units <= mCapacity) return;
  std::uint32_t const capacity =
      static_cast<std::uint32_t>(std::clamp<std::uint64_t>(std::uint64_t{mCapacity} * 2, units, kPastEnd));
  char16_t* const data = new char16_t[capacity];
  std::copy_n(mUnits, mLength, data);
  FreeUnits();
  mUnits = data;
  mCapacity = capacity;
}

void TextBuffer::Swap(TextBuffer& other) noexcept {
  if (this == &other) return;
  bool const inlineHere = mUnits == mInline;
  bool const inlineThere = other.mUnits == other.mInline;
  std::swap(mUnits, other.mUnits);
  std::swap(mLength, other.mLength);
  std::swap(mCapacity, other.mCapacity);
  std::swap(mIsPending, other.mIsPending);
  if (inlineHere || inlineThere) std::swap_ranges(mInline, mInline + kInlineUnits, other.mInline);
  if (inlineThere) mUnits = mInline;
  if (inlineHere) other.mUnits = other.mInline;
}

int TextBuffer::Reset() {
  mLength = 0;
  mIsPending = false;
  if (mCapacity > kKeptUnits) {
    FreeUnits();
    mUnits = mInline;
    mCapacity = kInlineUnits;
  }
  return 0;
}

int TextBuffer::Set(std::u16string_view text) {
  if (text.data() >= mUnits && text.data() < mUnits + mCapacity) return Set(std::u16string(text));
  Reset();
  if (text.size() > mCapacity) return Append(text);
  std::char_traits<char16_t>::copy(mUnits, text.data(), text.size());
  mLength = static_cast<std::uint32_t>(text.size());
  return 0;
}

void TextBuffer::ReplaceUnits(std::uint32_t start, std::uint32_t count, std::u16string_view text) {
  std::uint64_t const length = std::uint64_t{mLength} - count + text.size();
  if (length >= kPastEnd) throw std::bad_alloc();
  // A part of this very text would move away under the copy.
  if (!text.empty() && text.data() >= mUnits && text.data() < mUnits + mCapacity) {
    return ReplaceUnits(start, count, std::u16string(text));
  }
  Reserve(static_cast<std::uint32_t>(length));
  char16_t* const at = mUnits + start;
  std::char_traits<char16_t>::move(at + text.size(), at + count, mLength - start - count);
  std::copy(text.begin(), text.end(), at);
  mLength = static_cast<std::uint32_t>(length);
}

// What comes last belongs to the last run: styles need not hear of it.
int TextBuffer::Append(std::u16string_view text) {
  try {
    ReplaceUnits(GetLength(), 0, text);
  } catch (std::bad_alloc const&) {
    return kErrorOutOfMemory;
  }
  return 0;
}

int TextBuffer::Replace(std::uint32_t start, std::uint32_t count, std::u16string_view text) {
  std::uint32_t const length = GetLength();
  if (start > length) return 0;
  count = std::min(count, length - start);
  try {
    ReplaceUnits(start, count, text);
    RangeReplaced(start, count, static_cast<std::uint32_t>(text.size()));
  } catch (std::bad_alloc const&) {
    return kErrorOutOfMemory;
  }
  return 0;
}

bool TextBuffer::ConvertToUTF8(std::string& out) const {
  return AsUnistring().ConvertToStdString(out, Unicode::kUTF8);
}

bool TextBuffer::ConvertFromUTF8(std::string_view bytes) {
  return ConvertFromNonUnichars(bytes, Unicode::kUTF8);
}

bool TextBuffer::ConvertFromNonUnichars(std::string_view bytes, Unicode::Encoding encoding) {
  unistring text;
  return text.ConvertFromStdString(bytes, encoding) && Set(text) == 0;
}

void TextBuffer::ReplaceAllNewLines(char16_t c) {
  if (c == 0xFFFF || View().find_first_of(u"\r\n") == std::u16string_view::npos) return;
  Rewrite([&](std::uint32_t i, std::u16string& out) {
    if (mUnits[i] != u'\r' && mUnits[i] != u'\n') {
      out += mUnits[i];
      return i + 1;
    }
    if (c == 0) {
      out += u"\r\n";
    } else {
      out += c;
    }
    return mUnits[i] == u'\r' && (*this)[i + 1] == u'\n' ? i + 2 : i + 1;
  });
}

// --- Characters --------------------------------------------------------------------------------------------

static bool IsBreak(std::u16string_view text, std::uint32_t position) noexcept {
  char16_t const next = text[position];
  return (next != u'\n' && next < 0x01AA) || Unicode::IsComplexGraphemeBreak(text[position - 1], next);
}

std::uint32_t TextBuffer::NextGrapheme(std::uint32_t position) const noexcept {
  std::u16string_view const text = View();
  if (position >= text.size()) return kPastEnd;
  for (++position; position < text.size() && !IsBreak(text, position); ++position) {
  }
  return position;
}

std::uint32_t TextBuffer::NextGraphemes(std::uint32_t position, std::uint32_t count) const noexcept {
  std::u16string_view const text = View();
  for (; count > 0; --count) {
    if (position >= text.size()) return kPastEnd;
    for (++position; position < text.size() && !IsBreak(text, position); ++position) {
    }
  }
  return position;
}

std::uint32_t TextBuffer::PreviousGraphemes(std::uint32_t position, std::uint32_t count) const noexcept {
  std::u16string_view const text = View();
  position = std::min(position, GetLength());
  for (; count > 0 && position > 0; --count) {
    for (--position; position > 0 && !IsBreak(text, position); --position) {
    }
  }
  return position;
}

std::u16string_view TextBuffer::GetGrapheme(std::uint32_t position) const noexcept {
  std::uint32_t const end = NextGrapheme(position);
  return end == kPastEnd ? std::u16string_view() : View().substr(position, end - position);
}

std::uint32_t TextBuffer::CountGraphemes() const noexcept {
  return static_cast<std::uint32_t>(Unicode::CountGraphemes(View()));
}

std::uint32_t TextBuffer::GetPositionFromGraphemeCount(std::uint32_t count) const noexcept {
  return count == 0 ? 0 : NextGraphemes(0, count - 1);
}

std::uint32_t TextBuffer::GetGraphemeCountFromPosition(std::uint32_t position) const noexcept {
  std::u16string_view const text = View();
  std::uint32_t count = 1;
  for (std::uint32_t at = 1; at <= position && at < text.size(); ++at) count += IsBreak(text, at);
  return position >= text.size() && !text.empty() ? count + 1 : count;
}

// --- Forms for formulas and addresses ----------------------------------------------------------------------

namespace {

// Formulas take the full-width forms of quotation mark and backslash for these.
bool NeedsEscape(char16_t c) noexcept {
  char16_t const plain = Unicode::ConvertToASCII(c);
  return plain == u'"' || plain == u'\\' || c == 0x00B6;
}

}  // namespace

void TextBuffer::MakeLiteral(bool quoted) {
  Rewrite([&](std::uint32_t i, std::u16string& out) {
    char16_t const c = mUnits[i];
    if (NeedsEscape(c)) out += u'\\';
    out += c == u'\r' ? char16_t{0x00B6} : c == 0xE004 ? u'\r' : c;
    return i + 1;
  });
  if (!quoted) return;
  Insert(0, u"\"");
  Append(u'"');
}

void TextBuffer::GetLiteral() {
  Rewrite([&](std::uint32_t i, std::u16string& out) {
    char16_t const c = mUnits[i];
    if (c == u'\\' && NeedsEscape((*this)[i + 1])) {
      out += mUnits[i + 1];
      return i + 2;
    }
    out += c == 0x00B6 ? u'\r' : c == u'\r' ? char16_t{0xE004} : c;
    return i + 1;
  });
}

void TextBuffer::URLEncode() {
  Replace(0, GetLength(), unistring::FromASCII(AsUnistring().ConvertToUTF8URL()));
}

void TextBuffer::NumberDateTimeCleaner(bool dateMode, std::uint32_t start, std::uint32_t count) {
  std::uint32_t const length = GetLength();
  if (start >= length) return;
  std::uint32_t end = start + std::min(count, length - start);
  for (std::uint32_t i = start; i < end; ++i) {
    char16_t const plain = Unicode::ConvertToASCII(mUnits[i]);
    bool const isLetter = (plain | 32) >= u'a' && (plain | 32) <= u'z';
    if (!isLetter) mUnits[i] = plain;
    if (!dateMode && (plain == 0x2212 || (plain >= 0x2010 && plain <= 0x2015))) mUnits[i] = u'-';
  }
  std::uint32_t last = end;
  while (last > start && Unicode::IsLeadingTrailingSpace(mUnits[last - 1])) --last;
  if (last < end) Delete(last, end - last);
  std::uint32_t first = start;
  while (first < last && Unicode::IsLeadingTrailingSpace(mUnits[first])) ++first;
  if (first > start) Delete(start, first - start);
}

}  // namespace Velmar
