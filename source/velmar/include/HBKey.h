#pragma once

#include <algorithm>
#include <compare>
#include <concepts>
#include <cstdint>
#include <cstring>
#include <memory>
#include <vector>

#include "support/Locale.h"

namespace Velmar {

class CRCContext;
class HBPosition;
class Text;
template <int N>
class HBKey;

// A path of sub-keys from one node of a file's tree down to another. The bytes are the same in memory and in
// files: the length of what follows, then each sub-key as its length and its bytes. A sub-key without bytes
// is followed by a marker and stands for the begin (01) or the end (FF) of a list of nodes.
//
// Operations take keys by this type: it is always the front of an HBKey<N>, and knows how much room that has.
// Keys come from other machines and damaged files, too, in any length. What has no room leaves a key empty, and a
// path that would get too long becomes KNowhere, so that it never names a node above the one that was meant.
class VELMAR_EXPORT HBAbstractKey {
public:
  HBAbstractKey(HBAbstractKey const&) = delete;
  HBAbstractKey& operator=(HBAbstractKey const& other) noexcept { return *this = other.GetKeyString(); }
  HBAbstractKey& operator=(unsigned char const* raw) noexcept {
    if (raw[0] > mRoom) {
      Clear();
    } else {
      Copy(GetKeyString(), raw, raw[0] + 1u);
    }
    return *this;
  }

  // Whoever writes there himself has room for so many bytes behind the length.
  std::uint32_t GetRoom() const noexcept { return mRoom; }
  unsigned char* GetKeyString() noexcept { return reinterpret_cast<unsigned char*>(this) + 1; }
  unsigned char const* GetKeyString() const noexcept {
    return reinterpret_cast<unsigned char const*>(this) + 1;
  }
  std::uint32_t Length() const noexcept { return GetKeyString()[0]; }
  bool IsEmpty() const noexcept { return Length() == 0; }
  unsigned char operator[](int i) const noexcept { return GetKeyString()[i]; }
  void Clear() noexcept { GetKeyString()[0] = 0; }
  void Set(unsigned char const* bytes, std::int32_t count) noexcept {  // one sub-key
    unsigned char* const raw = GetKeyString();
    if (static_cast<std::uint32_t>(count) >= mRoom) return Clear();
    Copy(raw + 2, bytes, static_cast<std::uint32_t>(count));
    raw[0] = static_cast<unsigned char>(count + 1);
    raw[1] = static_cast<unsigned char>(count);
  }

  // The order of the nodes in the tree: sub-key by sub-key, the shorter one first among equals. Not the order
  // of the encoded bytes.
  int Compare(HBAbstractKey const& other) const noexcept;
  friend bool operator==(HBAbstractKey const& a, HBAbstractKey const& b) noexcept {
    return a.Length() == b.Length() && IsSame(a.GetKeyString() + 1, b.GetKeyString() + 1, a.Length());
  }
  friend std::weak_ordering operator<=>(HBAbstractKey const& a, HBAbstractKey const& b) noexcept {
    return a.Compare(b) <=> 0;
  }
  std::unique_ptr<HBKey<255>> CreateCopy() const;
  std::uint32_t Hash() const noexcept;
  std::uint32_t SubKeyHash(int i) const noexcept;
  void UpdateCRC(CRCContext& context) const;

  // Sub-keys count from 1.
  int SubKeyCount() const noexcept;
  void Extract(HBAbstractKey& out, int i) const noexcept;
  void ExtractKey(HBAbstractKey& out, std::uint32_t at) const noexcept;
  void ExtractLast(HBAbstractKey& out) const noexcept;
  void TruncateLast() noexcept;
  bool SubKeyEqual(HBAbstractKey const& other, int i) const noexcept;
  bool Contains(HBAbstractKey const& other) const noexcept;     // begins with all sub-keys of the other
  bool SubContains(HBAbstractKey const& other) const noexcept;  // its one sub-key holds the other's bytes

  void Append(unsigned char const* bytes, int count) noexcept;  // as one more sub-key
  void Append(HBAbstractKey const& key) noexcept;
  void Append(HBAbstractKey const& key1, HBAbstractKey const& key2) noexcept;
  HBAbstractKey& operator+=(HBAbstractKey const& key) noexcept {
    Append(key);
    return *this;
  }
  void Prepend(HBAbstractKey const& key) noexcept;
  template <class... Keys>
  void Concat(HBAbstractKey const& first, Keys const&... more) noexcept {
    if (&first != this) *this = first;
    (Append(more), ...);
  }
  // Lengthens the last sub-key by the other's bytes, or leaves it as it is when they have no room.
  void ConjoinData(unsigned char const* subKey) noexcept;
  void Conjoin(HBAbstractKey const& key) noexcept;
  void CombineSubKeys() noexcept;  // the whole key becomes one sub-key, inner lengths included
  void Invert() noexcept;          // the last sub-key then sorts in reverse
  void IncrementRawKey() noexcept;
  // A key between the first sub-keys of two others; true when there is none.
  bool Interpolate(HBAbstractKey const& low, HBAbstractKey const& high) noexcept;

  bool IsValid() const noexcept { return IsValid(GetKeyString()); }
  static bool IsValid(unsigned char const* raw) noexcept;
  bool CopyValid(HBAbstractKey const& source, std::uint32_t maxLen) noexcept;  // for keys from outside

  // A serial number as the sub-key of this key; see HBSerialKey.
  std::uint64_t GetSerialKeyValue() const noexcept;
  void SetSerialKeyValue(std::uint64_t value) noexcept;
  void IncrementSerialKey(std::uint32_t count) noexcept { SetSerialKeyValue(GetSerialKeyValue() + count); }
  void DecrementSerialKey(std::uint32_t count) noexcept {
    std::uint64_t const value = GetSerialKeyValue();
    SetSerialKeyValue(value > count ? value - count : 0);
  }
  bool IsValidSerialKey() const noexcept;
  static void TruncateSerialKey(HBAbstractKey const& source, HBAbstractKey& number) noexcept;
  // The next unused number below a position's anchor, or the first of a block of them. The counter lies there
  // under KSerNum.
  void GenerateSerialKey(HBPosition& position, std::uint32_t count = 1);
  void RegenerateSerialKey(HBPosition& position, HBPosition& counterPosition);  // this one proved to be taken

  void SetTextKeyValue(unistring const& text, Locale::Type type, unsigned char capacity);
  void SetTextKeyValue(Text const& text, Locale::Type type, unsigned char capacity);

  // Hexadecimal sub-keys with "." between them.
  void KeyToText(unistring& text) const;
  void KeyToText(Text& text) const;
  unistring KeyToText() const;
  bool TextToKey(unistring const& text, int capacity) noexcept;
  bool TextToKey(Text const& text, int capacity);

protected:
  constexpr explicit HBAbstractKey(unsigned char room) noexcept : mRoom(room) {}
  ~HBAbstractKey() = default;

#if defined __GNUC__ && !defined __clang__
#pragma GCC diagnostic push
// It takes the way of long keys for one that short ones could go.
#pragma GCC diagnostic ignored "-Wstringop-overflow"
#pragma GCC diagnostic ignored "-Wstringop-overread"
#pragma GCC diagnostic ignored "-Warray-bounds"
#endif
  // Keys are copied and compared everywhere and mostly short: from both ends at once that takes less time
  // than a call.
  template <class Word>
  static bool HasSameEnds(unsigned char const* a, unsigned char const* b, std::uint32_t size) noexcept {
    Word firstA, firstB, lastA, lastB;
    std::memcpy(&firstA, a, sizeof firstA);
    std::memcpy(&firstB, b, sizeof firstB);
    std::memcpy(&lastA, a + size - sizeof lastA, sizeof lastA);
    std::memcpy(&lastB, b + size - sizeof lastB, sizeof lastB);
    return ((firstA ^ firstB) | (lastA ^ lastB)) == 0;
  }
  static bool IsSame(unsigned char const* a, unsigned char const* b, std::uint32_t size) noexcept {
    if (size < 4)
      return size == 0 || (a[0] == b[0] && a[size / 2] == b[size / 2] && a[size - 1] == b[size - 1]);
    if (size <= 8) return HasSameEnds<std::uint32_t>(a, b, size);
    if (size <= 16) return HasSameEnds<std::uint64_t>(a, b, size);
    return std::memcmp(a, b, size) == 0;
  }
  template <class Word>
  static void CopyEnds(unsigned char* to, unsigned char const* from, std::uint32_t size) noexcept {
    Word first, last;
    std::memcpy(&first, from, sizeof first);
    std::memcpy(&last, from + size - sizeof last, sizeof last);
    std::memcpy(to, &first, sizeof first);
    std::memcpy(to + size - sizeof last, &last, sizeof last);
  }
  static void Copy(unsigned char* to, unsigned char const* from, std::uint32_t size) noexcept {
    if (size < 4) {
      if (size == 0) return;
      unsigned char const first = from[0], middle = from[size / 2], last = from[size - 1];
      to[0] = first;
      to[size / 2] = middle;
      to[size - 1] = last;
      return;
    }
    if (size - 4 <= 4) return CopyEnds<std::uint32_t>(to, from, size);
    if (size - 8 <= 8) return CopyEnds<std::uint64_t>(to, from, size);
    std::memmove(to, from, size);
  }
#if defined __GNUC__ && !defined __clang__
#pragma GCC diagnostic pop
#endif

private:
  void LeadNowhere() noexcept;

  unsigned char mRoom;  // behind the length, which follows
};

// A key with room for N bytes behind its length. Without an argument it holds no defined value; a key that is
// too long for it leaves it empty.
template <int N>
class HBKey : public HBAbstractKey {
  static_assert(N >= 2 && N <= 255);

public:
  HBKey() noexcept : HBAbstractKey(N) {}
  // One sub-key of one byte. A template, because a literal 0 would pass for a null pointer too.
  template <std::integral T>
  constexpr explicit HBKey(T byte) noexcept
      : HBAbstractKey(N), mBytes{2, 1, static_cast<unsigned char>(byte)} {}
  constexpr HBKey(unsigned char b0, unsigned char b1, unsigned char b2, unsigned char b3) noexcept
      : HBAbstractKey(N), mBytes{b0, b1, b2} {
    if constexpr (N >= 3) mBytes[3] = b3;
  }
  HBKey(void const* bytes, std::int32_t count) noexcept : HBAbstractKey(N) {
    Set(static_cast<unsigned char const*>(bytes), count);
  }
  HBKey(HBKey const& other) noexcept : HBAbstractKey(N) { *this = other; }
  HBKey(HBAbstractKey const& other) noexcept : HBAbstractKey(N) { *this = other; }
  explicit HBKey(unsigned char const* raw) noexcept : HBAbstractKey(N) { Take(raw); }
  HBKey& operator=(HBKey const& other) noexcept {
    if constexpr (N > 7) return Take(other.mBytes);
    constexpr int kFirst = N < 7 ? -1 : 0;
    std::memcpy(this->GetKeyString() + kFirst, other.GetKeyString() + kFirst, sizeof(std::uint64_t));
    return *this;
  }
  HBKey& operator=(HBAbstractKey const& other) noexcept {
    if constexpr (N > 6) return Take(other.GetKeyString());
    std::uint64_t word;
    std::memcpy(&word, other.GetKeyString() - 1, sizeof word);
    word = (word >> 8 & 0xFF) > N ? N : (word & ~std::uint64_t{0xFF}) | N;
    std::memcpy(this->GetKeyString() - 1, &word, sizeof word);
    return *this;
  }
  HBKey& operator=(unsigned char const* raw) noexcept { return Take(raw); }

  static constexpr int GetByteCount() noexcept { return N; }

  // The length and what follows it.
  std::uint64_t GetFirstBytes() const noexcept {
    std::uint64_t bytes;
    std::memcpy(&bytes, N < 7 ? this->GetKeyString() - 1 : mBytes, sizeof bytes);
    return N < 7 ? bytes >> 8 : bytes;
  }

private:
  HBKey& Take(unsigned char const* raw) noexcept {
    std::uint32_t const length = raw[0];
    if (length > N) {
      mBytes[0] = 0;
    } else {
      Copy(mBytes, raw, length + 1);
    }
    return *this;
  }

  // Short ones are copied and compared in one step, whatever stands behind their ends. So all have at least eight bytes with
  // the room in front.
  unsigned char mBytes[std::max(N + 1, 7)];
};

template <int N, int M>
requires(N <= 7 || M <= 7) bool operator==(HBKey<N> const& a, HBKey<M> const& b) noexcept {
  std::uint32_t const length = N <= M ? a.Length() : b.Length();
  return (a.GetFirstBytes() ^ b.GetFirstBytes()) << (56 - 8 * length) == 0;
}

inline constexpr HBKey<2> KNull(0, 0, 0, 0);
inline constexpr HBKey<2> KBegin(0x00);
inline constexpr HBKey<2> KUnknown(0x00);
inline constexpr HBKey<2> KEnd(0xFF);
inline constexpr HBKey<2> KSerNum(0x00);
inline constexpr HBKey<2> KItems(0x05);     // the records of a table
inline constexpr HBKey<2> KModCount(0xFC);  // how often the node above was changed
// The begin and the end of a list of nodes: no key of their own, but a marker behind an empty sub-key.
inline constexpr HBKey<2> KBeginH(0, 0x01, 0, 0);
inline constexpr HBKey<2> KEndH(0, 0xFF, 0, 0);
// No node is there or below.
inline constexpr HBKey<2> KNowhere(2, 0, 0, 0);

// A key of one sub-key that holds a number, so that the order of the keys is that of the numbers: the leading
// one-bits of the first byte tell how many bytes follow, and each length begins where the last one ended.
//      127   02 01 7F         16,511   03 02 BF FF
//      128   03 02 80 00      16,512   04 03 C0 00 00
// The greatest number that has room stands for all larger ones: with 5 bytes 270,549,119, which is less than times in seconds.
template <int N>
class HBSerialKey : public HBKey<N> {
public:
  HBSerialKey() noexcept : HBKey<N>(KNull) {}
  explicit HBSerialKey(std::uint64_t value) noexcept { *this = value; }
  HBSerialKey(HBAbstractKey const& other) noexcept : HBKey<N>(other) {}
  using HBKey<N>::operator=;
  HBSerialKey& operator=(std::uint64_t value) noexcept {
    if constexpr (kIsWide) {
      if (value < kFirst[5]) {
        std::uint32_t const count = 1u + (value >= kFirst[2]) + (value >= kFirst[3]) + (value >= kFirst[4]);
        std::uint32_t const bytes = __builtin_bswap32(
            static_cast<std::uint32_t>(value - kFirst[count] + kMarks[count]) << (32 - 8 * count));
        std::uint64_t const key = std::uint64_t{bytes} << 24 | count << 16 | (count + 1) << 8 | N;
        std::memcpy(this->GetKeyString() - 1, &key, sizeof key);
        return *this;
      }
    }
    this->SetSerialKeyValue(value < kGreatest ? value : kGreatest);
    return *this;
  }
  std::uint64_t GetValue() const noexcept {
    if constexpr (kIsWide) {
      unsigned char const* const raw = this->GetKeyString();
      if (std::uint32_t const count = raw[1]; raw[0] == count + 1u && count - 1 < 4) {
        std::uint32_t bytes;
        std::memcpy(&bytes, raw + 2, sizeof bytes);
        return (__builtin_bswap32(bytes) >> (32 - 8 * count) & ~kMarks[count]) + kFirst[count];
      }
    }
    return this->GetSerialKeyValue();
  }

private:
  // What has room here; it stands for all larger numbers.
  static constexpr std::uint64_t kGreatest = [] {
    if (N > 9) return ~std::uint64_t{0};
    std::uint64_t next = 0;
    for (int count = 1; count < N; ++count) next += std::uint64_t{1} << 7 * count;
    return next - 1;
  }();
  // Up to four bytes are written and read in one step where there is room for them: lists of rows live from
  // it.
  static constexpr bool kIsWide = N >= 5;
  static constexpr std::uint32_t kFirst[] = {0, 0, 0x80, 0x4080, 0x204080, 0x10204080};
  static constexpr std::uint32_t kMarks[] = {0, 0, 0x8000, 0xC00000, 0xE0000000};
};

// Keys of one number of fixed width, here and below.
class VELMAR_EXPORT HBInt16Key : public HBKey<3> {
public:
  explicit HBInt16Key(std::uint16_t value = 0) noexcept { SetValue(value); }
  std::uint16_t GetValue() const noexcept { return static_cast<std::uint16_t>((*this)[2] << 8 | (*this)[3]); }
  void SetValue(std::uint16_t value) noexcept;
  void Increment(int count) noexcept { SetValue(static_cast<std::uint16_t>(GetValue() + count)); }
  void Decrement(int count) noexcept { SetValue(static_cast<std::uint16_t>(GetValue() - count)); }
};

class VELMAR_EXPORT HBInt32Key : public HBKey<5> {
public:
  explicit HBInt32Key(std::uint32_t value = 0) noexcept { SetValue(value); }
  std::uint32_t GetValue() const noexcept;
  void SetValue(std::uint32_t value) noexcept;
  void Increment(int count) noexcept { SetValue(GetValue() + static_cast<std::uint32_t>(count)); }
  void Decrement(int count) noexcept { SetValue(GetValue() - static_cast<std::uint32_t>(count)); }
};

// Several keys that order things one after the other.
class VELMAR_EXPORT HBCompositeKey {
public:
  explicit HBCompositeKey(int reserve = 2) { mKeys.reserve(reserve); }
  void AddKey(HBKey<220> const& key) { mKeys.push_back(key); }
  friend bool operator<(HBCompositeKey const& a, HBCompositeKey const& b) noexcept;

private:
  std::vector<HBKey<220>> mKeys;
};

}  // namespace Velmar
