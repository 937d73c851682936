#pragma once

#include <bit>
#include <cstddef>
#include <cstdint>
#include <cstring>
#include <memory>
#include <vector>

#include "DBData.h"

namespace Velmar {

// A value while a formula is evaluated, in 16 bytes. A number stands in place, with its kind in the byte that
// FixPt leaves for it; all else is a DBData that copies share until one of them changes, with its address in
// the coefficient's place. For one thread.
class VELMAR_EXPORT DBDataArg {
public:
  static constexpr int kGuardDigits = 2;  // of numbers on their way, see FixPt

  DBDataArg() noexcept { SetKind(kDataNone, kNoNumber); }  // empty, of no kind
  DBDataArg(FixPt const& number, DBDataType type = kDataNumber) noexcept : mNumber(number) {
    SetKind(type, 0);
  }
  explicit DBDataArg(DBData const& value) : DBDataArg() { EditData(nullptr) = value; }
  DBDataArg(DBDataArg const& other) noexcept {
    if (other.IsOwner()) other.Share();
    mNumber.CopyFields(other.mNumber);
  }
  DBDataArg(DBDataArg&& other) noexcept { TakeFrom(other); }
  ~DBDataArg() {
    if (IsShared()) Drop();  // digits belong to the number
  }
  DBDataArg& operator=(DBDataArg const& other) noexcept {
    if (this == &other) return *this;
    if (other.IsOwner()) other.Share();
    if (IsOwner()) Drop();
    mNumber.CopyFields(other.mNumber);
    return *this;
  }
  DBDataArg& operator=(DBDataArg&& other) noexcept {
    if (this == &other) return *this;
    if (IsOwner()) Drop();
    TakeFrom(other);
    return *this;
  }

  DBDataType GetType() const noexcept { return static_cast<DBDataType>((Kind() & kTypeMask) ^ kDataNumber); }
  bool IsNumber() const noexcept {
    return !(Kind() & kNoNumber);
  }  // by its kind; no text that looks like one
  bool IsEmpty() const { return IsShared() ? GetShared()->data.IsEmpty() : !IsNumber() || mNumber.IsEmpty(); }
  bool AsBool() const {
    if (IsShared() && !IsNumber()) return GetShared()->data.GetAsBoolean();
    return IsNumber() && !GetNumber().IsZero() && !GetNumber().IsEmpty();
  }
  FixPt const& GetNumber() const { return Kind() == 0 ? mNumber : GetOtherNumber(); }
  // It holds texts, dates or many digits, which are worth giving back.
  bool IsOwner() const noexcept {
    constexpr auto kOwners = std::bit_cast<std::uint32_t>(FixPt::Scale{FixPt::kLong, kShared, 0});
    return std::bit_cast<std::uint32_t>(mNumber.mScale) & kOwners;
  }

  // Texts of numbers and dates follow the locale of the file.
  DBData const& GetData(DBFileUser const* fileUser) const {
    if (!IsShared()) MakeData(fileUser);
    return GetShared()->data;
  }
  // With the text that a number was read from, which may tell more than the number.
  void CopyTo(DBData& value, DBFileUser const* fileUser) const {
    if (IsNumber() && !IsShared()) {
      value.SetAsNumber(GetNumber(), GetType());
    } else {
      value = GetData(fileUser);
    }
  }
  Text const& GetText(DBFileUser const* fileUser) const { return GetData(fileUser).GetAsText(); }
  // Its own, to be changed; then Update.
  DBData& EditData(DBFileUser const* fileUser);
  void Update();

  // The place for the result of arithmetic.
  FixPt& TakeNumber() noexcept {
    if (Kind() != 0) MakeNumber();
    return mNumber;
  }
  void SetNumber(FixPt const& number) { SetNumber(FixPt(number)); }  // it may be part of this value
  void SetNumber(FixPt&& number) noexcept { TakeNumber() = std::move(number); }
  void SetBool(bool value) noexcept {
    if (IsOwner()) Drop();
    mNumber.CopyFields(kBooleans[value].mNumber);
  }
  void SetCount(std::uint32_t count) noexcept {
    if (IsOwner()) Drop();
    mNumber.CopyFields(kZero);
    mNumber.mCoefficient = count;
  }
  // From a field, with guard digits for what is calculated with it; below FixPt::kShortLimit.
  void SetWhole(std::int64_t number) noexcept {
    SetCount(0);
    mNumber.mCoefficient = number;
    mNumber.SetExtraPrecision(kGuardDigits);
  }
  void SetToNaN() { TakeNumber().SetToNaN(); }
  void SetNumberAs(FixPt const& number, DBDataType type,
                   DBFileUser const* fileUser);  // the number behind a date or time
  void SetDateTime(DateTime const& value, DBDataType type, DBFileUser const* fileUser);
  void SetText(std::u16string_view text, DBFileUser const* fileUser);
  void SetEmpty(DBDataType type = kDataNone) noexcept;

  // Arithmetic of the common case: both are short and exact, with the same exponent. False, and nothing done,
  // for all others. Either may be this value.
  bool SetSum(DBDataArg const& a, DBDataArg const& b) noexcept {
    return a.mNumber.HasScaleOf(b.mNumber) && SetLike(a, a.mNumber.mCoefficient + b.mNumber.mCoefficient);
  }
  bool SetDifference(DBDataArg const& a, DBDataArg const& b) noexcept {
    return a.mNumber.HasScaleOf(b.mNumber) && SetLike(a, a.mNumber.mCoefficient - b.mNumber.mCoefficient);
  }
  // Of any two exponents.
  bool SetProduct(DBDataArg const& a, DBDataArg const& b) noexcept {
    if ((a.Kind() | b.Kind()) != 0 || a.mNumber.mScale.flags != FixPt::kNumber ||
        b.mNumber.mScale.flags != FixPt::kNumber || a.mNumber.mExtraPrecision == 0 || IsOwner())
      return false;
    FixPt product;
    product.mPrecision = a.mNumber.mPrecision;
    if (!a.mNumber.SetProduct(b.mNumber, product)) return false;
    // All but the digits is that of the first one, with another exponent. Written in pieces, it would have to be
    // waited for when it is read as a whole.
    static_assert(std::endian::native == std::endian::little && offsetof(FixPt::Scale, exponent) == 2);
    std::uint64_t rest;
    std::memcpy(&rest, &a.mNumber.mScale, sizeof rest);
    rest = (rest & ~std::uint64_t{0xFFFF0000}) |
           static_cast<std::uint32_t>(static_cast<std::uint16_t>(product.mScale.exponent)) << 16;
    mNumber.mCoefficient = product.mCoefficient;
    std::memcpy(static_cast<void*>(&mNumber.mScale), &rest, sizeof rest);
    return true;
  }
  bool SetRest(DBDataArg const& a, DBDataArg const& b) noexcept {
    if (!a.mNumber.HasScaleOf(b.mNumber) || b.mNumber.mCoefficient == 0 || a.mNumber.mExtraPrecision == 0 ||
        a.mNumber.mPrecision < FixPt::kDefaultPrecision)
      return false;
    std::int64_t rest = a.mNumber.mCoefficient % b.mNumber.mCoefficient;
    if (rest != 0 && (rest < 0) != (b.mNumber.mCoefficient < 0)) rest += b.mNumber.mCoefficient;
    return SetLike(a, rest);
  }
  // -1, 0 or 1, or kOther.
  static constexpr int kOther = 2;
  static int Compare(DBDataArg const& a, DBDataArg const& b) {
    if (a.mNumber.HasScaleOf(b.mNumber)) {
      return (a.mNumber.mCoefficient > b.mNumber.mCoefficient) -
             (a.mNumber.mCoefficient < b.mNumber.mCoefficient);
    }
    bool const areExact =
        (a.Kind() | b.Kind()) == 0 && (a.mNumber.mScale.flags | b.mNumber.mScale.flags) == FixPt::kNumber;
    return areExact ? a.mNumber.CompareUnaligned(b.mNumber) : kOther;
  }

  // The field that it was read from, or null. Belongs to the program that read it.
  DBFieldSpec const* GetSpec() const noexcept { return IsShared() ? GetShared()->spec : nullptr; }
  void SetSpec(DBFieldSpec const* field, DBFileUser const* fileUser);

private:
  struct Shared {
    DBData data;
    FixPt number;  // of a number: with its guard digits
    DBFieldSpec const* spec = nullptr;
    std::uint32_t references = 1;
  };
  // The kind of a value: its type, so that 0 is a number in place, and:
  static constexpr std::uint8_t kTypeMask = 0x07;
  static constexpr std::uint8_t kNoNumber = 0x40;  // empty, or a text, date, ...
  static constexpr std::uint8_t kShared = 0x80;    // an address stands in the coefficient's place

  std::uint8_t Kind() const noexcept { return mNumber.mScale.kind; }
  void SetKind(DBDataType type, std::uint8_t flags) const noexcept {
    mNumber.mScale.kind = static_cast<std::uint8_t>((type ^ kDataNumber) | flags);
  }
  void SetType(DBDataType type) noexcept { SetKind(type, Kind() & ~kTypeMask); }
  bool IsShared() const noexcept { return Kind() & kShared; }
  Shared* GetShared() const noexcept { return std::bit_cast<Shared*>(mNumber.mCoefficient); }
  void SetShared(Shared* shared) const noexcept {
    mNumber.Forget();
    mNumber.mCoefficient = std::bit_cast<std::int64_t>(shared);
    mNumber.mScale.kind |= kShared;
  }
  void TakeFrom(DBDataArg& other) noexcept {
    mNumber.CopyFields(other.mNumber);
    if (!other.IsOwner()) return;
    other.mNumber.Forget();
    other.SetKind(kDataNone, kNoNumber);
  }
  bool SetLike(DBDataArg const& a, std::int64_t coefficient) noexcept {
    constexpr auto kLimit = static_cast<std::int64_t>(FixPt::kShortLimit);
    if (coefficient <= -kLimit || coefficient >= kLimit ||
        a.mNumber.mScale.exponent > FixPt::kHighestSafeExponent || IsOwner())
      return false;
    mNumber.CopyFields(a.mNumber);
    mNumber.mCoefficient = coefficient;
    return true;
  }
  void MakeData(DBFileUser const* fileUser) const;
  FixPt const& GetOtherNumber() const;
  void MakeNumber() noexcept;
  void Share() const noexcept {
    if (IsShared()) {
      ++GetShared()->references;
    } else {
      mNumber.Share();
    }
  }
  void Drop() noexcept;  // what it owns; an empty value of its type stays

  static std::vector<std::unique_ptr<Shared>>& KeptValues();
  static Shared* Take(DBFileUser const* fileUser);
  static void GiveBack(Shared* shared) noexcept;

  static DBDataArg const kBooleans[2];
  // Copied whole: a new one would be written in pieces, and have to be waited for when it is read.
  static FixPt const kZero;

  mutable FixPt mNumber;
};

static_assert(sizeof(DBDataArg) == 16);

}  // namespace Velmar
