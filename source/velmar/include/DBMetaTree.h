#pragma once

#include <cstdint>
#include <memory>

#include "DBDataType.h"
#include "HBKey.h"
#include "support/DateTime.h"
#include "support/FixPt.h"

namespace Velmar {

class DBData;
class DBField;
class TextBuffer;
class TextIterator;

// Keys whose order is that of the values: index entries and sorted rows are filed under them. One sub-key
// each, at most 223 bytes; see DBMetaTree.cpp and DBFixPtKey.cpp for their bytes.
class VELMAR_EXPORT DBMetaTree {
public:
  static constexpr HBKey<2> KNullEntry{0x01};                 // an empty value: before all others
  static constexpr HBKey<3> KInvalidEntry{3, 2, 0xFE, 0xFF};  // no value of its type: behind them
  static constexpr HBKey<3> KTooLongEntry{3, 2, 0xFF,
                                          0x80};  // what an index also files values under whose key was cut

  // Which part of a text a key covers.
  enum MakeKeyType : std::uint32_t {
    kSortText = 0,    // from the current word to the end
    kIndexValue = 1,  // the current value
    kIndexWord = 2,   // the current word
    kSortValue = 3,
  };

  // Where a row lies in a sorted set.
  class VELMAR_EXPORT Path {
  public:
    Path() = default;
    Path(Path const& other) { *this = other; }
    Path(Path&&) noexcept = default;
    Path& operator=(Path const& other);
    Path& operator=(Path&&) noexcept = default;

    bool IsClear() const noexcept { return !mKey; }
    void Clear() noexcept { mKey.reset(); }
    void SetBinPath(HBAbstractKey const& key);
    void SetBinPath(HBAbstractKey const& key, HBAbstractKey const& below);
    HBAbstractKey const& GetBinPath() const noexcept;  // KBegin when it is clear

  private:
    std::unique_ptr<HBKey<255>> mKey;
  };

  // The key of the text where the iterator stands, read as a value of a type. False when it does not hold the
  // whole value: it was cut, or is a timestamp with a part missing.
  static bool MakeSortIndexKey(HBAbstractKey& key, TextIterator const& iterator, DBDataType type,
                               International const* international, MakeKeyType keyType, bool descending,
                               int level);
  static bool MakeSortIndexKey(HBAbstractKey& key, TextIterator const& iterator, DBDataType type,
                               Locale::Type language, MakeKeyType keyType, bool descending, int level);

  // As a field files its values: by its type and the language of its index. Level 1 leaves out accents.
  static bool MakeIndexKey(HBAbstractKey& key, DBData const& value, DBField const& field);
  static bool MakeIndexKey(HBAbstractKey& key, TextBuffer const& text, DBField const& field);
  static bool MakeIndexKey(HBAbstractKey& key, TextIterator const& iterator, DBField const& field,
                           bool byValue);
  static bool MakeLevelOneIndexKey(HBAbstractKey& key, TextBuffer const& text, DBField const& field);
  static bool MakeLevelOneIndexKey(HBAbstractKey& key, TextIterator const& iterator, DBField const& field,
                                   bool byValue);

  // Turns the key of a text into the bytes with which the keys of all longer texts begin.
  static void ConvertToIndexKeyFragment(HBAbstractKey& key) noexcept;
};

// The key of a number.
class VELMAR_EXPORT DBFixPtKey : public HBKey<105> {
public:
  DBFixPtKey() noexcept : HBKey<105>(1, 0, 0, 0) {}
  using HBKey<105>::operator=;
  DBFixPtKey(FixPt const& number, bool descending) { Set(number, descending); }
  DBFixPtKey(long long number, bool descending) { Set(number, descending); }
  void Set(FixPt const& number, bool descending);
  void Set(long long number, bool descending) noexcept;
  FixPt::ParsingResults Get(FixPt& number) const { return Get(*this, number); }
  static FixPt::ParsingResults Get(HBAbstractKey const& key, FixPt& number);
};

// The key of a date, a time or both.
class VELMAR_EXPORT DBDateTimeKey : public HBKey<110> {
public:
  DBDateTimeKey() noexcept : HBKey<110>(1, 0, 0, 0) {}
  DBDateTimeKey(DateTime const& value, bool descending) { Set(value, descending); }
  void Set(DateTime const& value, bool descending);
  // Only of an ascending key.
  DateTime::ParsingResults Get(DateTime& value) const { return Get(*this, value); }
  static DateTime::ParsingResults Get(HBAbstractKey const& key, DateTime& value);
};

}  // namespace Velmar
