#pragma once

#include <cstddef>
#include <cstdint>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "DBData.h"
#include "HBKey.h"

namespace VQL {

using namespace Velmar;

// A value of a statement: NULL, a text, a number, a truth value, a date, a time or both, or a container. An empty text is
// NULL, too, and a container that only names a file is a text. Copies share their text or container; for one thread.
class Value {
public:
  Value() noexcept {}
  explicit Value(FixPt const& number) noexcept : mNumber(number), mType(kDataNumber) {}
  explicit Value(FixPt&& number) noexcept : mNumber(std::move(number)), mType(kDataNumber) {}
  explicit Value(std::u16string_view text) { SetText(text); }
  Value(DateTime const& time, DBDataType type) noexcept { SetTime(time, type); }
  explicit Value(DBData const& data) { Set(data, data.GetNativeType()); }
  static Value FromBool(bool truth) noexcept {
    Value value{FixPt(truth ? 1 : 0)};
    value.mType = kDataBoolean;
    return value;
  }
  Value(Value const& other) noexcept : mNumber(other.mNumber), mTime(other.mTime), mType(other.mType) {
    if (IsShared()) ++GetShared().references;
  }
  Value(Value&& other) noexcept
      : mNumber(std::move(other.mNumber)), mTime(other.mTime), mType(std::exchange(other.mType, kDataNone)) {}
  Value& operator=(Value const& other) noexcept {
    if (this != &other) *this = Value(other);
    return *this;
  }
  Value& operator=(Value&& other) noexcept {
    std::swap(mNumber, other.mNumber);
    std::swap(mTime, other.mTime);
    std::swap(mType, other.mType);
    return *this;
  }
  ~Value() {
    if (IsShared()) Drop();
  }

  DBDataType GetType() const noexcept { return mType; }  // kDataNone: it is NULL
  bool IsNull() const noexcept { return mType == kDataNone; }
  bool IsTime() const noexcept { return IsDateTimeType(mType); }
  bool IsContainer() const noexcept { return mType == kDataContainer; }
  DBBinaryData& GetContainer() const noexcept;    // which may be read, not changed
  std::u16string_view GetText() const noexcept {  // of a text
    return {reinterpret_cast<char16_t const*>(&GetCharacters() + 1), GetCharacters().length};
  }
  FixPt const& GetNumber() const noexcept { return mNumber; }  // of a number or truth value
  DateTime GetTime() const noexcept;                           // of a date, time or both
  bool IsTrue() const;  // as a condition: a number that is not 0; NULL isn't true

  void SetNull() noexcept {
    if (IsShared()) Drop();
    mNumber = FixPt();
    mType = kDataNone;
  }
  void SetText(std::u16string_view text);
  void SetContainer(DBBinaryData const& container);
  void SetBool(bool truth) noexcept { *this = FromBool(truth); }
  void SetTime(DateTime const& time, DBDataType type) noexcept;  // NULL when it isn't valid
  void Set(DBData const& data, DBDataType type);                 // a value that a field of that type has
  // The same from its stored bytes, where they tell it at once: whole numbers, and texts of plain characters.
  bool SetStored(std::string_view bytes, DBDataType type);
  // How such a value compares with this one, which is of the field's type: -1, 0 or 1. False where SetStored is.
  bool CompareStored(std::string_view bytes, int& order) const noexcept;

  // For a temporary file. A number loses its guard digits there, and of a container it has the place among those that stay.
  void AppendTo(std::string& bytes, std::vector<Value>& containers) const;
  std::size_t ReadFrom(std::string_view bytes,
                       std::vector<Value> const& containers);  // how many are its own
  std::size_t GetMemory() const noexcept {
    return sizeof *this + (mType == kDataText ? sizeof(Characters) + 2 * GetCharacters().length : 0);
  }

  // Turns it into another kind. What can't be read whole as one becomes NULL. Texts of numbers and times are
  // those of statements: 1234.5, 2024-05-07, 13:04:05.
  void ConvertTo(DBDataType type);
  unistring AsText() const;
  void Get(DBData& data) const;

  // -1, 0 or 1, for two values of one kind; NULL comes before all others. Texts by their code units.
  static int Compare(Value const& a, Value const& b) noexcept;
  static int Compare(Value const* a, Value const* b,
                     std::size_t count) noexcept;  // rows: the first that differ decide
  friend bool operator==(Value const& a, Value const& b) noexcept { return Compare(a, b) == 0; }
  std::size_t GetHash() const;

private:
  struct Shared {
    std::uint32_t references;
  };
  struct Characters : Shared {  // followed by its units
    std::uint32_t length;
  };
  struct Container;
  bool IsShared() const noexcept { return mType == kDataText || mType == kDataContainer; }
  Shared& GetShared() const noexcept { return *reinterpret_cast<Shared*>(mTime); }
  char16_t* MakeText(std::size_t length);  // which the caller fills
  Characters& GetCharacters() const noexcept { return *reinterpret_cast<Characters*>(mTime); }
  void Drop() noexcept;
  static constexpr bool IsNumeric(DBDataType type) noexcept { return IsNumberType(type); }

  FixPt mNumber;
  std::int64_t mTime = 0;  // days, or microseconds; or where the characters or the container are
  DBDataType mType = kDataNone;
};

Locale GetSqlLocale() noexcept;
// The record whose number this is.
inline HBSerialKey<9> GetRowKey(Value const& rowId) {
  return HBSerialKey<9>(static_cast<std::uint64_t>(rowId.GetNumber().AsLongLong()));
}

}  // namespace VQL
