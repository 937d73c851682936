#include "HBKey.h"

#include <algorithm>
#include <array>

#include "support/Digest.h"
#include "support/Text.h"
#include "support/Unicode.h"
#include "vaultine/storage/BigEndian.h"

namespace Velmar {

namespace {

// Steps through the sub-keys of a key. One without bytes is followed by its marker. A key from a damaged file, or from another machine,
// may end within its last one.
struct SubKeys {
  explicit SubKeys(unsigned char const* raw) noexcept : at(raw + 1), end(raw + 1 + raw[0]) {}
  bool More() const noexcept { return at < end; }
  std::uint32_t Size() const noexcept { return at[0] ? at[0] + 1u : 2u; }
  std::uint32_t Length() const noexcept {
    return std::min<std::uint32_t>(at[0], static_cast<std::uint32_t>(end - at - 1));
  }
  // The begin of a list before all others, its end after them.
  int Rank() const noexcept { return at[0] ? 1 : end - at > 1 && at[1] == 0xFF ? 2 : 0; }
  void Next() noexcept { at += Size(); }

  unsigned char const* at;
  unsigned char const* end;
};

int CompareSubKeys(SubKeys const& a, SubKeys const& b) noexcept {
  if (a.at[0] == 0 || b.at[0] == 0) return a.Rank() - b.Rank();
  std::uint32_t const lengthA = a.Length();
  std::uint32_t const lengthB = b.Length();
  int const order = std::memcmp(a.at + 1, b.at + 1, std::min(lengthA, lengthB));
  return order ? order : static_cast<int>(lengthA) - static_cast<int>(lengthB);
}

std::uint32_t HashBytes(unsigned char const* bytes, std::uint32_t count) noexcept {
  std::uint32_t hash = 0;
  for (std::uint32_t i = 0; i < count; ++i) hash = (hash << 1) ^ (hash >> 20) ^ bytes[i];
  return hash;
}

// By the number of bytes of the encoded number: the marker in its first byte, and the first number of the
// form.
constexpr std::array<unsigned char, 10> kMarkers = {0, 0x00, 0x80, 0xC0, 0xE0, 0xF0, 0xF8, 0xFC, 0xFE, 0xFF};
constexpr std::array<std::uint64_t, 10> kOffsets = {
    0, 0, 0x80, 0x4080, 0x204080, 0x10204080, 0x810204080, 0x40810204080, 0x2040810204080, 0x102040810204080};

}  // namespace

int HBAbstractKey::Compare(HBAbstractKey const& other) const noexcept {
  SubKeys a(GetKeyString());
  SubKeys b(other.GetKeyString());
  for (; a.More() && b.More(); a.Next(), b.Next()) {
    if (int const order = CompareSubKeys(a, b)) return order;
  }
  return static_cast<int>(a.More()) - static_cast<int>(b.More());
}

std::uint32_t HBAbstractKey::Hash() const noexcept { return HashBytes(GetKeyString() + 1, Length()); }

std::uint32_t HBAbstractKey::SubKeyHash(int i) const noexcept {
  SubKeys at(GetKeyString());
  if (!at.More()) return 0;
  for (SubKeys next = at; --i > 0;) {
    next.Next();
    if (!next.More()) break;
    at = next;
  }
  return HashBytes(at.at, at.Length() + 1);
}

void HBAbstractKey::UpdateCRC(CRCContext& context) const { context.Update(GetKeyString(), Length() + 1); }

// --- Sub-keys ----------------------------------------------------------------------------------------------

int HBAbstractKey::SubKeyCount() const noexcept {
  int count = 0;
  if (Length() < 2) return 0;
  for (SubKeys at(GetKeyString()); at.More(); at.Next()) ++count;
  return count;
}

void HBAbstractKey::ExtractKey(HBAbstractKey& out, std::uint32_t at) const noexcept {
  unsigned char const* const raw = GetKeyString();
  std::uint32_t const size = at <= Length() ? (raw[at] ? raw[at] + 1u : 2u) : 256;
  if (at + size > Length() + 1 || size > out.mRoom) return out.Clear();
  unsigned char* const to = out.GetKeyString();
  std::memmove(to + 1, raw + at, size);
  to[0] = static_cast<unsigned char>(size);
}

void HBAbstractKey::Extract(HBAbstractKey& out, int i) const noexcept {
  SubKeys at(GetKeyString());
  for (int n = 1; n < i && at.More(); ++n) at.Next();
  if (i < 1 || !at.More()) {
    out.Clear();
  } else {
    ExtractKey(out, static_cast<std::uint32_t>(at.at - GetKeyString()));
  }
}

void HBAbstractKey::ExtractLast(HBAbstractKey& out) const noexcept { Extract(out, SubKeyCount()); }

void HBAbstractKey::TruncateLast() noexcept {
  unsigned char const* last = GetKeyString() + 1;
  for (SubKeys at(GetKeyString()); at.More(); at.Next()) last = at.at;
  GetKeyString()[0] = static_cast<unsigned char>(last - GetKeyString() - 1);
}

bool HBAbstractKey::SubKeyEqual(HBAbstractKey const& other, int i) const noexcept {
  SubKeys at(GetKeyString());
  if (!at.More() || other.IsEmpty()) return IsEmpty() == other.IsEmpty();
  for (SubKeys next = at; --i > 0;) {
    next.Next();
    if (!next.More()) break;
    at = next;
  }
  return CompareSubKeys(at, SubKeys(other.GetKeyString())) == 0;
}

bool HBAbstractKey::Contains(HBAbstractKey const& other) const noexcept {
  SubKeys mine(GetKeyString());
  for (SubKeys its(other.GetKeyString()); its.More(); its.Next(), mine.Next()) {
    if (!mine.More() || CompareSubKeys(mine, its) != 0) return false;
  }
  return true;
}

bool HBAbstractKey::SubContains(HBAbstractKey const& other) const noexcept {
  unsigned char const* const a = GetKeyString();
  unsigned char const* const b = other.GetKeyString();
  if (a[0] == 0 || b[0] == 0 || a[1] != a[0] - 1 || b[1] != b[0] - 1 || b[1] > a[1]) return false;
  return std::search(a + 2, a + 2 + a[1], b + 2, b + 2 + b[1]) != a + 2 + a[1] || b[1] == 0;
}

// --- Building keys -----------------------------------------------------------------------------------------

void HBAbstractKey::LeadNowhere() noexcept { *this = KNowhere; }

void HBAbstractKey::Append(unsigned char const* bytes, int count) noexcept {
  unsigned char* const raw = GetKeyString();
  std::uint32_t const length = raw[0];
  std::uint32_t const size = static_cast<std::uint32_t>(count);
  if (size >= mRoom || length + 1 + size > mRoom) return LeadNowhere();
  Copy(raw + length + 2, bytes, size);
  raw[length + 1] = static_cast<unsigned char>(size);
  raw[0] = static_cast<unsigned char>(length + 1 + size);
}

void HBAbstractKey::Append(HBAbstractKey const& key) noexcept {
  unsigned char* const raw = GetKeyString();
  std::uint32_t const length = raw[0];
  std::uint32_t const added = key.Length();
  if (length + added > mRoom) return LeadNowhere();
  Copy(raw + length + 1, key.GetKeyString() + 1, added);
  raw[0] = static_cast<unsigned char>(length + added);
}

void HBAbstractKey::Append(HBAbstractKey const& key1, HBAbstractKey const& key2) noexcept {
  Append(key1);
  Append(key2);
}

void HBAbstractKey::Prepend(HBAbstractKey const& key) noexcept {
  unsigned char* const raw = GetKeyString();
  std::uint32_t const length = raw[0];
  std::uint32_t const added = key.Length();
  if (length + added > mRoom) return LeadNowhere();
  std::memmove(raw + added + 1, raw + 1, length);
  std::memcpy(raw + 1, key.GetKeyString() + 1, added);
  raw[0] = static_cast<unsigned char>(length + added);
}

void HBAbstractKey::ConjoinData(unsigned char const* subKey) noexcept {
  unsigned char* const raw = GetKeyString();
  if (std::uint32_t{raw[0]} + subKey[0] > mRoom) return;
  unsigned char const* last = raw + 1;
  for (SubKeys at(raw); at.More(); at.Next()) last = at.at;
  std::memmove(raw + raw[0] + 1, subKey + 1, subKey[0]);
  raw[last - raw] = static_cast<unsigned char>(raw[last - raw] + subKey[0]);
  raw[0] = static_cast<unsigned char>(raw[0] + subKey[0]);
}

void HBAbstractKey::Conjoin(HBAbstractKey const& key) noexcept {
  if (IsEmpty()) {
    *this = key;
  } else if (!key.IsEmpty()) {
    ConjoinData(key.GetKeyString() + 1);
  }
}

void HBAbstractKey::CombineSubKeys() noexcept {
  unsigned char* const raw = GetKeyString();
  if (raw[0]) raw[1] = static_cast<unsigned char>(raw[0] - 1);
}

void HBAbstractKey::Invert() noexcept {
  unsigned char* const raw = GetKeyString();
  unsigned char* last = nullptr;
  for (SubKeys at(raw); at.More(); at.Next()) last = raw + (at.at - raw);
  if (!last) return;
  for (unsigned char* byte = last + 1; byte <= raw + raw[0]; ++byte)
    *byte = static_cast<unsigned char>(~*byte);
  for (int i = 0; i < 2 && raw[0] < mRoom; ++i, ++*last) raw[++raw[0]] = 0xFF;
}

void HBAbstractKey::IncrementRawKey() noexcept {
  if (IsEmpty()) *this = KBegin;
  unsigned char* const raw = GetKeyString();
  for (std::uint32_t i = raw[0]; i >= 2; --i) {
    if (++raw[i] != 0) return;
  }
  if (raw[0] == mRoom) return Clear();
  std::memmove(raw + 3, raw + 2, raw[0] - 1u);
  raw[2] = 1;
  ++raw[0];
  ++raw[1];
}

bool HBAbstractKey::Interpolate(HBAbstractKey const& low, HBAbstractKey const& high) noexcept {
  unsigned char const* const a = low.GetKeyString();
  unsigned char const* const b = high.GetKeyString();
  unsigned char* const raw = GetKeyString();
  std::uint32_t const lengthLow = a[0] ? a[1] : 0;
  std::uint32_t const lengthHigh = b[0] ? b[1] : 0;
  for (std::uint32_t i = 0; i < lengthHigh; ++i) {
    if (i + 2 > mRoom) break;
    bool const inLow = i < lengthLow;
    if (inLow && a[i + 2] == b[i + 2]) {
      raw[i + 2] = a[i + 2];
      continue;
    }
    raw[i + 2] = static_cast<unsigned char>(inLow ? a[i + 2] + (b[i + 2] - a[i + 2]) / 2 : b[i + 2] >> 1);
    raw[1] = static_cast<unsigned char>(i + 1);
    raw[0] = static_cast<unsigned char>(i + 2);
    return false;
  }
  return true;
}

bool HBAbstractKey::IsValid(unsigned char const* raw) noexcept {
  SubKeys at(raw);
  while (at.More()) at.Next();
  return at.at == at.end;
}

bool HBAbstractKey::CopyValid(HBAbstractKey const& source, std::uint32_t maxLen) noexcept {
  bool const valid = source.Length() <= std::min<std::uint32_t>(maxLen, mRoom) && source.IsValid();
  *this = valid ? source.GetKeyString() : KBegin.GetKeyString();
  return valid;
}

// --- Serial numbers ----------------------------------------------------------------------------------------

std::uint64_t HBAbstractKey::GetSerialKeyValue() const noexcept {
  unsigned char const* const raw = GetKeyString();
  if (raw[0] < 2) return 0;
  std::uint32_t const count = std::min<std::uint32_t>(raw[0] - 1u, 9);
  std::uint64_t value = count < 9 ? raw[2] & static_cast<unsigned char>(~kMarkers[count]) : 0;
  for (std::uint32_t i = 1; i < count; ++i) value = value << 8 | raw[i + 2];
  return value + kOffsets[count];
}

void HBAbstractKey::SetSerialKeyValue(std::uint64_t value) noexcept {
  std::uint32_t count = 1;
  while (count < 9 && value >= kOffsets[count + 1]) ++count;
  if (count >= mRoom) return Clear();
  unsigned char* const raw = GetKeyString();
  std::uint64_t rest = value - kOffsets[count];
  for (std::uint32_t i = count; i >= 1; --i) {
    raw[i + 1] = static_cast<unsigned char>(rest);
    rest >>= 8;
  }
  raw[2] |= kMarkers[count];
  raw[0] = static_cast<unsigned char>(count + 1);
  raw[1] = static_cast<unsigned char>(count);
}

bool HBAbstractKey::IsValidSerialKey() const noexcept {
  unsigned char const* const raw = GetKeyString();
  return raw[0] >= 2 && raw[0] <= 9 && raw[1] == raw[0] - 1 && raw[2] >= kMarkers[raw[1]] &&
         raw[2] < kMarkers[raw[1] + 1];
}

// A number with more bytes behind it in the same sub-key is cut back to the number.
void HBAbstractKey::TruncateSerialKey(HBAbstractKey const& source, HBAbstractKey& number) noexcept {
  unsigned char const* const raw = source.GetKeyString();
  if (raw[0] == 0) {
    number.Clear();
    return;
  }
  int count = 1;
  while (count < 8 && raw[2] >= kMarkers[count + 1]) ++count;
  number.Set(raw + 2, std::min({count, int{raw[1]}, raw[0] - 1}));
}

void HBInt16Key::SetValue(std::uint16_t value) noexcept {
  unsigned char bytes[2];
  PutBig16(bytes, value);
  Set(bytes, 2);
}

std::uint32_t HBInt32Key::GetValue() const noexcept { return GetBig32(GetKeyString() + 2); }

void HBInt32Key::SetValue(std::uint32_t value) noexcept {
  unsigned char bytes[4];
  PutBig32(bytes, value);
  Set(bytes, 4);
}

VELMAR_EXPORT bool operator<(HBCompositeKey const& a, HBCompositeKey const& b) noexcept {
  return std::lexicographical_compare(a.mKeys.begin(), a.mKeys.end(), b.mKeys.begin(), b.mKeys.end(),
                                      [](auto const& x, auto const& y) { return x.Compare(y) < 0; });
}

// --- Texts -------------------------------------------------------------------------------------------------

namespace {

// `room` holds how many bytes were written.
void FinishTextKey(HBAbstractKey& key, unsigned char written) noexcept {
  if (written == 0) {
    key = KBegin;
    return;
  }
  key.GetKeyString()[0] = static_cast<unsigned char>(written + 1);
  key.GetKeyString()[1] = written;
}

}  // namespace

void HBAbstractKey::SetTextKeyValue(unistring const& text, Locale::Type type, unsigned char capacity) {
  unsigned char size = static_cast<unsigned char>(std::min<int>(capacity, mRoom + 1) - 2);
  Locale::FixedInternationals(type).MakeKey(text, GetKeyString() + 2, size, false, 0);
  FinishTextKey(*this, size);
}

void HBAbstractKey::SetTextKeyValue(Text const& text, Locale::Type type, unsigned char capacity) {
  unsigned char size = static_cast<unsigned char>(std::min<int>(capacity, mRoom + 1) - 2);
  Locale::FixedInternationals(type).MakeKey(GetKeyString() + 2, size, text, 0, 0xFFFFFFFF, false, 0);
  FinishTextKey(*this, size);
}

void HBAbstractKey::KeyToText(unistring& text) const {
  text.clear();
  text.reserve(16);
  for (SubKeys at(GetKeyString()); at.More(); at.Next()) {
    if (at.at != GetKeyString() + 1) text += u'.';
    for (std::uint32_t i = 1; i <= at.Length(); ++i) {
      text += Unicode::NybbleToHex(at.at[i] >> 4);
      text += Unicode::NybbleToHex(at.at[i] & 15);
    }
  }
}

std::unique_ptr<HBKey<255>> HBAbstractKey::CreateCopy() const { return std::make_unique<HBKey<255>>(*this); }

void HBAbstractKey::KeyToText(Text& text) const { text = Text(KeyToText()); }
bool HBAbstractKey::TextToKey(Text const& text, int capacity) {
  return TextToKey(text.AsUnistring(), capacity);
}

unistring HBAbstractKey::KeyToText() const {
  unistring text;
  KeyToText(text);
  return text;
}

bool HBAbstractKey::TextToKey(unistring const& text, int capacity) noexcept {
  unsigned char* const raw = GetKeyString();
  raw[0] = 0;
  capacity = std::min(capacity, mRoom + 1);
  int at = 1;  // where the next sub-key's length goes
  for (std::size_t begin = 0; begin < text.size();) {
    std::size_t const end = std::min(text.find_first_of(u".\uE000", begin), text.size());
    std::size_t const digits = end - begin;
    int const bytes = static_cast<int>((digits + 1) / 2);
    if (digits == 0 || digits > 440 || at + bytes >= capacity) return false;
    std::memset(raw + at + 1, 0, bytes);
    for (std::size_t i = 0; i < digits; ++i) {
      int const value = Unicode::DecodeHexNybble(text[end - 1 - i]);
      if (value < 0) return false;
      raw[at + bytes - i / 2] |= static_cast<unsigned char>(i % 2 ? value << 4 : value);
    }
    raw[at] = static_cast<unsigned char>(bytes);
    at += bytes + 1;
    begin = end + 1;
  }
  raw[0] = static_cast<unsigned char>(at - 1);
  return true;
}

}  // namespace Velmar
