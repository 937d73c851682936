#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "support/Export.h"

namespace Velmar {

namespace Unicode {
enum Encoding : int;
}

// UTF-16 text. Lengths, indexes and limits count code units unless a name says otherwise, and every value is
// kept exactly: U+0000 and lone surrogates too. The standard string is its base, so all of that works as
// usual; there is no virtual destructor because nothing deletes a string through its base.
class VELMAR_EXPORT unistring : public std::u16string {
public:
  constexpr unistring() noexcept = default;
  unistring(std::u16string text) noexcept : std::u16string(std::move(text)) {}
  unistring(std::u16string_view text) : std::u16string(text) {}
  unistring(char16_t const* text) : std::u16string(text) {}
  unistring(char16_t const* text, std::size_t count) : std::u16string(text, count) {}
  unistring(std::size_t count, char16_t c) : std::u16string(count, c) {}

  std::uint32_t length32() const noexcept { return static_cast<std::uint32_t>(size()); }
  std::uint32_t size32() const noexcept { return length32(); }

  // One order for all three: simple case folding unit by unit, then the length. Maps kept by one are searched
  // by another.
  int CaseInsensitiveCompare(unistring const& other, int = 0) const noexcept;
  bool CaseInsensitiveEqual(unistring const& other) const noexcept;

  void Lowercase();
  void Uppercase();

  // Returns how many were replaced; what was put in is not searched again.
  std::uint32_t ReplaceAll(std::u16string_view oldText, std::u16string_view newText);
  // CR, LF and CR LF each become `c`; 0xFFFF leaves them, 0 writes CR LF.
  void ReplaceAllNewLines(char16_t c);
  void ReduceCRLFtoCR();
  std::size_t FindLastPattern(std::u16string_view pattern) const noexcept { return rfind(pattern); }

  // The pieces between any of the characters in `delimiters`; empty pieces are left out.
  std::vector<unistring> Tokenize(std::u16string_view delimiters) const;

  // Leading blanks, sign, digits; saturated; 0 when there is no number.
  std::int64_t StringToNum() const noexcept;
  bool IsAnInteger(int base = 10) const noexcept;
  // The number at the end, looked for from index `from`; `begin` tells where it stands. 0 when there is none.
  std::uint64_t ExtractTrailingNumber(std::size_t from, std::size_t& begin) const noexcept;

  // Both leave no half surrogate pair at the cut.
  void TruncatingAppend(std::u16string_view text, std::size_t limit);
  void TruncateTo(std::size_t limit);

  void SecureClear() noexcept;  // overwrites, then empties

  // On failure false, and the output is empty: callers use it as an object's key.
  bool ConvertToStdString(std::string& out, Unicode::Encoding encoding) const;
  bool ConvertFromStdString(std::string_view text, Unicode::Encoding encoding);
  bool ConvertToNonUnichars(std::string& out, Unicode::Encoding encoding) const;
  bool ConvertFromNonUnichars(void const* bytes, std::size_t count, Unicode::Encoding encoding);
  // Writes the terminator too and never cuts inside a character; selector 1 is UTF-8. Returns the length.
  std::size_t ConvertToCString(char* buffer, std::size_t size, int selector = 1) const;

  // For callers that cannot fail: a lone surrogate or an invalid byte becomes U+FFFD.
  std::string ToUTF8() const;
  static unistring FromUTF8(std::string_view text);
  static unistring FromASCII(std::string_view text);

  std::string ConvertToUTF8URL() const;  // percent-encoded, for one piece of a path
  bool ConvertFromUTF8URL(std::string_view url);
  void ConvertFromXMLEntities();
};

VELMAR_EXPORT void SecureClear(std::string& text) noexcept;

// For passwords: its memory is overwritten whenever it is cleared, reassigned, grown or destroyed.
class VELMAR_EXPORT unistringSecure {
public:
  unistringSecure() noexcept = default;
  unistringSecure(unistring const& text) { Assign(text); }
  unistringSecure(char16_t const* text) { Assign(text); }
  unistringSecure(unistringSecure const& other) { Assign(other.mText); }
  unistringSecure(unistringSecure&& other) noexcept;
  ~unistringSecure() { Clear(); }
  unistringSecure& operator=(unistringSecure const& other);
  unistringSecure& operator=(unistringSecure&& other) noexcept;
  unistringSecure& operator=(unistring const& other);

  operator unistring const&() const noexcept { return mText; }
  unistring const& Get() const noexcept { return mText; }
  void Append(std::u16string_view text);
  void Clear() noexcept;
  bool empty() const noexcept { return mText.empty(); }
  std::size_t size() const noexcept { return mText.size(); }
  friend bool operator==(unistringSecure const& a, unistringSecure const& b) noexcept {
    return a.mText == b.mText;
  }

private:
  void Assign(std::u16string_view text);
  unistring mText;
};

}  // namespace Velmar

template <>
struct std::hash<Velmar::unistring> {
  std::size_t operator()(Velmar::unistring const& text) const noexcept {
    return std::hash<std::u16string_view>()(text);
  }
};
