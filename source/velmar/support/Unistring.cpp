#include "support/Unistring.h"

#include <openssl/crypto.h>

#include <algorithm>

#include "support/Encoding.h"
#include "support/Encodings.h"
#include "support/Unicode.h"

namespace Velmar {

int unistring::CaseInsensitiveCompare(unistring const& other, int) const noexcept {
  return Unicode::StringCaseCompare(data(), size(), other.data(), other.size());
}

bool unistring::CaseInsensitiveEqual(unistring const& other) const noexcept {
  return size() == other.size() && CaseInsensitiveCompare(other) == 0;
}

void unistring::Lowercase() { std::transform(begin(), end(), begin(), Unicode::ToLower); }
void unistring::Uppercase() { std::transform(begin(), end(), begin(), Unicode::ToUpper); }

std::uint32_t unistring::ReplaceAll(std::u16string_view oldText, std::u16string_view newText) {
  if (oldText.empty()) return 0;
  std::uint32_t count = 0;
  std::u16string result;
  std::size_t at = 0;
  for (std::size_t found; (found = find(oldText, at)) != npos; at = found + oldText.size(), ++count) {
    result.append(*this, at, found - at);
    result += newText;
  }
  if (count == 0) return 0;
  result.append(*this, at, npos);
  swap(result);
  return count;
}

void unistring::ReplaceAllNewLines(char16_t c) {
  if (c == 0xFFFF) return;
  std::u16string result;
  result.reserve(size());
  for (std::size_t i = 0; i < size(); ++i) {
    char16_t const unit = (*this)[i];
    if (unit != u'\r' && unit != u'\n') {
      result += unit;
      continue;
    }
    if (unit == u'\r' && i + 1 < size() && (*this)[i + 1] == u'\n') ++i;
    if (c == 0) {
      result += u"\r\n";
    } else {
      result += c;
    }
  }
  swap(result);
}

void unistring::ReduceCRLFtoCR() { ReplaceAll(u"\r\n", u"\r"); }

std::vector<unistring> unistring::Tokenize(std::u16string_view delimiters) const {
  std::vector<unistring> pieces;
  for (std::size_t begin = find_first_not_of(delimiters); begin != npos;) {
    std::size_t const end = find_first_of(delimiters, begin);
    pieces.emplace_back(data() + begin, std::min(end, size()) - begin);
    begin = end == npos ? npos : find_first_not_of(delimiters, end);
  }
  return pieces;
}

std::int64_t unistring::StringToNum() const noexcept {
  std::size_t i = 0;
  while (i < size() && Unicode::IsLeadingTrailingSpace((*this)[i])) ++i;
  bool const negative = i < size() && (*this)[i] == u'-';
  if (i < size() && ((*this)[i] == u'-' || (*this)[i] == u'+')) ++i;
  std::uint64_t const limit = static_cast<std::uint64_t>(INT64_MAX) + (negative ? 1 : 0);
  std::uint64_t value = 0;
  for (; i < size() && (*this)[i] >= u'0' && (*this)[i] <= u'9'; ++i) {
    std::uint64_t const digit = (*this)[i] - u'0';
    value = value > (limit - digit) / 10 ? limit : value * 10 + digit;
  }
  return negative ? static_cast<std::int64_t>(0 - value) : static_cast<std::int64_t>(value);
}

bool unistring::IsAnInteger(int base) const noexcept {
  std::size_t const first = !empty() && ((*this)[0] == u'-' || (*this)[0] == u'+') ? 1 : 0;
  return size() > first &&
         std::all_of(begin() + static_cast<std::ptrdiff_t>(first), end(), [base](char16_t c) {
           int const value = Unicode::DecodeHexNybble(c);
           return value >= 0 && value < base;
         });
}

std::uint64_t unistring::ExtractTrailingNumber(std::size_t from, std::size_t& begin) const noexcept {
  begin = size();
  while (begin > from && (*this)[begin - 1] >= u'0' && (*this)[begin - 1] <= u'9') --begin;
  if (begin == size()) {
    begin = 0;
    return 0;
  }
  return static_cast<std::uint64_t>(unistring(substr(begin)).StringToNum());
}

void unistring::TruncateTo(std::size_t limit) {
  if (size() <= limit) return;
  if (limit > 0 && Unicode::IsHighSurrogate((*this)[limit - 1]) && Unicode::IsLowSurrogate((*this)[limit]))
    --limit;
  resize(limit);
}

void unistring::TruncatingAppend(std::u16string_view text, std::size_t limit) {
  append(text);
  TruncateTo(limit);
}

void unistring::SecureClear() noexcept {
  // Over the whole capacity: what was longer before may still stand behind the end.
  OPENSSL_cleanse(data(), capacity() * sizeof(char16_t));
  clear();
}

void SecureClear(std::string& text) noexcept {
  OPENSSL_cleanse(text.data(), text.capacity());
  text.clear();
}

// --- Encodings ---------------------------------------------------------------------------------------------

bool unistring::ConvertToStdString(std::string& out, Unicode::Encoding encoding) const {
  if (Encode(*this, encoding, out)) return true;
  out.clear();
  return false;
}

bool unistring::ConvertFromStdString(std::string_view text, Unicode::Encoding encoding) {
  if (Decode(text, encoding, *this)) return true;
  clear();
  return false;
}

bool unistring::ConvertToNonUnichars(std::string& out, Unicode::Encoding encoding) const {
  return ConvertToStdString(out, encoding);
}

bool unistring::ConvertFromNonUnichars(void const* bytes, std::size_t count, Unicode::Encoding encoding) {
  return ConvertFromStdString({static_cast<char const*>(bytes), count}, encoding);
}

std::size_t unistring::ConvertToCString(char* buffer, std::size_t size, int) const {
  if (size == 0) return 0;
  std::string const bytes = ToUTF8();
  std::size_t length = std::min(bytes.size(), size - 1);
  while (length > 0 && length < bytes.size() && (bytes[length] & 0xC0) == 0x80) --length;
  std::copy_n(bytes.data(), length, buffer);
  buffer[length] = 0;
  return length;
}

std::string unistring::ToUTF8() const {
  std::string out;
  EncodeUTF8(*this, out, true);
  return out;
}

unistring unistring::FromUTF8(std::string_view text) {
  unistring out;
  DecodeUTF8(text, out, true);
  return out;
}

unistring unistring::FromASCII(std::string_view text) {
  unistring out;
  out.assign(text.begin(), text.end());
  return out;
}

std::string unistring::ConvertToUTF8URL() const { return ConversionUtils::ConvertToURL(ToUTF8()); }

bool unistring::ConvertFromUTF8URL(std::string_view url) {
  std::string bytes;
  for (std::size_t i = 0; i < url.size(); ++i) {
    int const high = i + 2 < url.size() && url[i] == '%'
                         ? Unicode::DecodeHexNybble(static_cast<unsigned char>(url[i + 1]))
                         : -1;
    int const low = high >= 0 ? Unicode::DecodeHexNybble(static_cast<unsigned char>(url[i + 2])) : -1;
    if (low >= 0) {
      bytes += static_cast<char>(high << 4 | low);
      i += 2;
    } else {
      bytes += url[i];
    }
  }
  return ConvertFromStdString(bytes, Unicode::kUTF8);
}

namespace {

// The character that an entity stands for, or 0x110000 when it is none.
std::uint32_t GetXMLEntity(std::u16string_view name) noexcept {
  constexpr std::uint32_t kNone = 0x110000;
  constexpr std::pair<std::u16string_view, char16_t> kNamed[] = {
      {u"amp", u'&'}, {u"lt", u'<'}, {u"gt", u'>'}, {u"quot", u'"'}, {u"apos", u'\''}};
  for (auto const& [named, character] : kNamed) {
    if (name == named) return character;
  }
  if (name.size() < 2 || name[0] != u'#') return kNone;
  unsigned const base = name[1] == u'x' ? 16 : 10;
  name.remove_prefix(base == 16 ? 2 : 1);
  std::uint32_t code = name.empty() ? kNone : 0;
  for (char16_t const c : name) {
    int const digit = Unicode::DecodeHexNybble(c);
    if (digit < 0 || digit >= static_cast<int>(base)) return kNone;
    code = std::min(code * base + static_cast<unsigned>(digit), kNone);
  }
  return code;
}

}  // namespace

void unistring::ConvertFromXMLEntities() {
  constexpr std::size_t kLongest = 10;  // "&#1114111;"
  std::u16string result;
  result.reserve(size());
  for (std::size_t i = 0; i < size(); ++i) {
    char16_t const c = (*this)[i];
    std::u16string_view const entity = std::u16string_view(*this).substr(i, c == u'&' ? kLongest : 0);
    std::size_t const end = entity.find(u';');
    std::uint32_t const code = end == npos ? 0x110000 : GetXMLEntity(entity.substr(1, end - 1));
    if (code < 0x110000) {
      AppendCodePoint(result, code);
      i += end;
    } else {
      result += c;
    }
  }
  swap(result);
}

// --- Secure strings ----------------------------------------------------------------------------------------

void unistringSecure::Assign(std::u16string_view text) {
  mText.SecureClear();
  // Growing would leave the old characters behind in freed memory, but now there are none.
  mText.append(text);
}

unistringSecure::unistringSecure(unistringSecure&& other) noexcept { *this = std::move(other); }

unistringSecure& unistringSecure::operator=(unistringSecure const& other) {
  if (this != &other) Assign(other.mText);
  return *this;
}

unistringSecure& unistringSecure::operator=(unistringSecure&& other) noexcept {
  if (this != &other) {
    mText.SecureClear();
    mText.swap(other.mText);
    other.mText.SecureClear();  // a short text had only been copied
  }
  return *this;
}

unistringSecure& unistringSecure::operator=(unistring const& other) {
  if (&other != &mText) Assign(other);
  return *this;
}

void unistringSecure::Append(std::u16string_view text) {
  if (mText.size() + text.size() > mText.capacity()) {
    // By hand: growing in place would leave the old characters behind in freed memory.
    unistring longer;
    longer.reserve((mText.size() + text.size()) * 2);
    longer.append(mText);
    longer.append(text);
    mText.SecureClear();
    mText.swap(longer);
    longer.SecureClear();
    return;
  }
  mText.append(text);
}

void unistringSecure::Clear() noexcept { mText.SecureClear(); }

}  // namespace Velmar
