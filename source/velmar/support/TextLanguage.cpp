#include <unicode/unorm2.h>
#include <unicode/ustring.h>

#include <algorithm>

#include "support/Collation.h"
#include "support/TakeMemory.h"
#include "support/Text.h"
#include "support/TextRewrite.h"
#include "support/Unicode.h"

namespace Velmar {

// --- Letter case -------------------------------------------------------------------------------------------

namespace {

// What is more than a change of single units: ß, the Greek sigma, ŉ and ligatures, pairs.
bool ChangesByContext(char16_t c) noexcept {
  return c == 0xDF || c == 0x130 || c == 0x149 || c == 0x1F0 || c == 0x3A3 || c == 0x3C3 ||
         (c >= 0x1E96 && c <= 0x1E9A) || (c & 0xF800) == 0xD800 || (c >= 0xFB00 && c <= 0xFB17);
}

std::size_t ChangeCase(bool upper, bool turkish, std::u16string_view text, std::u16string& out) {
  UErrorCode error = U_ZERO_ERROR;
  out.resize(text.size() * 3 + 1);
  auto const change = upper ? u_strToUpper : u_strToLower;
  int const size = change(out.data(), static_cast<int>(out.size()), text.data(),
                          static_cast<int>(text.size()), turkish ? "tr" : "", &error);
  if (U_FAILURE(error)) out = text;
  out.resize(U_FAILURE(error) ? text.size() : static_cast<std::size_t>(size));
  return out.size();
}

}  // namespace

void TextBuffer::FoldCase(bool upper, Locale::Type language) {
  std::u16string_view const text = View();
  bool const turkish = language == Locale::kTurkish;
  if (!turkish && std::none_of(text.begin(), text.end(), ChangesByContext)) {
    std::transform(text.begin(), text.end(), mUnits, upper ? Unicode::ToUpper : Unicode::ToLower);
    return;
  }
  // Pieces end at white space, since a sigma must know whether it ends its word. Where one becomes longer its
  // characters go one by one, so that styles stay with them.
  constexpr std::size_t kLongestPiece = 4096;
  std::u16string changed;
  std::size_t oneByOneUntil = 0;
  Rewrite([&](std::uint32_t i, std::u16string& out) {
    std::size_t end = i;
    if (i >= oneByOneUntil) {
      while (end < text.size() && end - i < kLongestPiece &&
             Unicode::GetWordBreakClass(text[end]) != Unicode::kWordSpace) {
        ++end;
      }
      if (ChangeCase(upper, turkish, text.substr(i, end - i), changed) != end - i) oneByOneUntil = end;
    }
    if (i < oneByOneUntil || end == i) {
      bool const isPair = Unicode::IsHighSurrogate(text[i]) && Unicode::IsLowSurrogate((*this)[i + 1]);
      end = i + (isPair ? 2 : 1);
      ChangeCase(upper, turkish, text.substr(i, end - i), changed);
    }
    out += changed;
    return static_cast<std::uint32_t>(end);
  });
}

void TextBuffer::ProperCase(Locale const& locale) {
  FoldCase(false, locale.GetType());
  std::size_t begin = 0;
  std::size_t end = 0;
  for (std::size_t from = 0; Unicode::FindWord(View(), from, begin, end); from = end) {
    TextBuffer first(View().substr(begin, 1));
    first.FoldCase(true, locale.GetType());
    if (first.GetLength() == 1) mUnits[begin] = first[0];
  }
}

// --- Words -------------------------------------------------------------------------------------------------

bool TextBuffer::GetWordAt(std::uint32_t position, std::uint32_t& begin) const noexcept {
  std::u16string_view const text = View();
  if (position >= text.size()) return false;
  // Back to where a word surely ends: between characters of two kinds, neither of which belongs to its
  // neighbour.
  auto const isDependent = [](char16_t c) {
    return Unicode::IsMark(c) || c == 0x30FC || Unicode::GetWordBreakClass(c) == Unicode::kWordJoiner;
  };
  std::size_t from = position;
  while (from > 0 && (isDependent(text[from]) || isDependent(text[from - 1]) ||
                      Unicode::GetWordBreakClass(text[from]) == Unicode::GetWordBreakClass(text[from - 1]))) {
    --from;
  }
  std::size_t first = 0;
  std::size_t end = 0;
  for (; Unicode::FindWord(text, from, first, end) && first <= position; from = end) {
    if (position >= end) continue;
    begin = static_cast<std::uint32_t>(first);
    return true;
  }
  return false;
}

bool TextBuffer::IsWordBreak(std::uint32_t position, Locale const&) const noexcept {
  std::uint32_t begin = 0;
  return !GetWordAt(position, begin);
}

bool TextBuffer::IsWordBegin(std::uint32_t position, Locale const&) const noexcept {
  std::uint32_t begin = 0;
  return GetWordAt(position, begin) && begin == position;
}

// --- Relaxed Japanese --------------------------------------------------------------------------------------

// The spelling under which relaxed indexes file Japanese text. Keys in files are made of it, so neither the
// steps nor their order may change: compatible forms; katakana becomes hiragana, small kana full-sized,
// voiced kana plain; then ー 〜 ・ and white space go where they stand between kana, and 々 ゝ ゞ become the
// character before them. Returns stay, since they separate values, and each value is relaxed as if it stood
// alone.
//     スーパー・マーケット   すはまけつと

namespace {

constexpr char16_t kFirstKana = 0x3041;
constexpr char16_t kLastKana = 0x3096;
constexpr char16_t kRelaxedKana[] =
    u"ああいいううええおおかかききくくけけここささししすすせせそそたたちちつつつててととなにぬねのはははひひ"
    u"ひふふふへへへほほほ"
    u"まみむめもややゆゆよよらりるれろわわゐゑをんうかけ";
static_assert(sizeof kRelaxedKana / sizeof(char16_t) - 1 == kLastKana - kFirstKana + 1);

bool IsKana(char16_t c) noexcept { return c >= kFirstKana && c <= kLastKana; }

char16_t RelaxKana(char16_t c) noexcept {
  if (c >= 0x30A1 && c <= 0x30F6) c -= 0x60;
  if (IsKana(c)) return kRelaxedKana[c - kFirstKana];
  if (c >= 0x30F7 && c <= 0x30FA) return u"わゐゑを"[c - 0x30F7];  // ヷ and its kin
  if (c >= 0x31F0 && c <= 0x31FF)
    return u"くしすとぬはひふへほむらりるれろ"[c - 0x31F0];  // small ones of Ainu
  return c;
}

bool IsVoicedMark(char16_t c) noexcept { return c >= 0x3099 && c <= 0x309C; }

bool GoesBetweenKana(char16_t c) noexcept {
  return c == 0x30FC || c == 0x301C || c == 0x30FB || (c != u'\r' && Unicode::IsLeadingTrailingSpace(c));
}

}  // namespace

void TextBuffer::RelaxText(International const& international) {
  if (international.GetType() != Locale::kJapanese || IsEmpty()) return;
  std::u16string_view const original = View();
  UErrorCode error = U_ZERO_ERROR;
  static UNormalizer2 const* const nfkc = TakeMemory([&] {
    error = U_ZERO_ERROR;
    return unorm2_openFiltered(unorm2_getNFKCInstance(&error), GetKnownCharacters(), &error);
  });
  std::u16string text(original.size() * 2 + 16, u'\0');
  for (;;) {
    int const size = unorm2_normalize(nfkc, original.data(), static_cast<int>(original.size()), text.data(),
                                      static_cast<int>(text.size()), &error);
    text.resize(static_cast<std::size_t>(std::max(size, 0)));
    if (error != U_BUFFER_OVERFLOW_ERROR) break;
    error = U_ZERO_ERROR;
  }
  if (U_FAILURE(error)) return;

  std::erase_if(text, IsVoicedMark);
  std::transform(text.begin(), text.end(), text.begin(), RelaxKana);
  std::u16string out;
  for (std::size_t i = 0; i < text.size();) {
    std::size_t end = i;
    while (end < text.size() && GoesBetweenKana(text[end])) ++end;
    if (end > i) {
      bool const afterKana = !out.empty() && IsKana(out.back());
      bool const beforeKana = end == text.size() || text[end] == u'\r' || IsKana(text[end]);
      // A long vowel belongs to its kana whatever follows.
      for (; i < end; ++i) {
        if (!afterKana || (!beforeKana && text[i] != 0x30FC)) out += text[i];
      }
      continue;
    }
    char16_t const c = text[i++];
    bool const repeats = c == 0x3005 || c == 0x309D || c == 0x309E || c == 0x30FD || c == 0x30FE;
    out += repeats && !out.empty() && out.back() != u'\r' ? out.back() : c;
  }
  Set(out);
}

}  // namespace Velmar
