/*
 * Turns texts, numbers, dates and times into byte keys that sort as the values do.
 * MakeSortIndexKey picks the way by type; what is empty or can't be read as the type gets a fixed
 * entry instead. The functions for fields take type and language from DBValueContext and end in
 * the same place, always ascending. The bool that comes back tells whether the key stands for the
 * whole value. ConvertToIndexKeyFragment cuts a finished key down to its first level, and Path
 * holds a key of its own or none.
 */
#include "DBMetaTree.h"

#include <algorithm>
#include <cstring>

#include "DBData.h"
#include "support/Collation.h"
#include "support/TextIterator.h"
#include "vaultine/values/DBValueContext.h"

namespace Velmar {

// The key of a text: [n + 2][n + 1][01][the n bytes of its collation key], n at most 200 for sorting and 218
// in an index. An empty one is 02 01 01. A descending key has the bytes of its sub-key complemented and FF FF
// at the end; a text without accents gets the 00 00 in front of them first, or else it would not sort behind
// those that have some.

namespace {

constexpr unsigned char kTextMark = 0x01;
constexpr unsigned char kMostSortBytes = 200;
// Lengths are kept in single bytes, so this has to stay well below 255: a full index key starts
// with 218 + 2 = 220.
constexpr unsigned char kMostIndexBytes = 218;

// Goes in steps of two, since only a pair of zeros at an even place ends a level. In 1C 00 00 1D
// the zeros stand at 1 and 2 and belong to two different pairs, so they don't count.
bool HasAccents(unsigned char const* key, std::uint32_t length) noexcept {
  for (std::uint32_t at = 0; at + 1 < length; at += 2) {
    if (key[at] == 0 && key[at + 1] == 0) return true;
  }
  return false;
}

// The key's buffer must hold three bytes in front, `room` bytes of collation key and the two zeros
// that may follow.
bool MakeTextKey(HBAbstractKey& key, std::u16string_view text, Locale::Type language, unsigned char room,
                 int level, bool descending) {
  if (text.empty()) {
    key = DBMetaTree::KNullEntry;
    return true;
  }
  unsigned char* const bytes = key.GetKeyString();
  // Goes in as the room there is and comes back as the bytes used.
  unsigned char length = room;
  bool const whole = MakeCollationKey(language, text.data(), text.size(), bytes + 3, length, level);
  // The text has characters, but none that give the key a byte, so it isn't treated as empty.
  if (length == 0) {
    key = DBMetaTree::KInvalidEntry;
    return whole;
  }
  // Say the first level is X, and ~X its complement. An accented text becomes ~X FF FF, its
  // accents complemented, FF FF. Without the extra zeros the plain one would be ~X FF FF, a mere
  // beginning of that, and sort in front; with them it is ~X FF FF FF FF and sorts behind.
  if (descending && !HasAccents(bytes + 3, length)) {
    bytes[3 + length++] = 0;
    bytes[3 + length++] = 0;
  }
  // The second byte counts the mark and the collation key, the first one also the second: 4 bytes
  // of collation key give 06 05 01.
  bytes[0] = static_cast<unsigned char>(length + 2);
  bytes[1] = static_cast<unsigned char>(length + 1);
  bytes[2] = kTextMark;
  return whole;
}

enum class Made { kPlain, kOrdered };  // whether the key already has the order that was asked for

Made MakeDateTimeKey(HBAbstractKey& key, TextIterator const& iterator, DBDataType type, bool descending,
                     bool& whole) {
  DateTime value(iterator);
  if (value.LastParsingResults() == DateTime::kNothing) {
    key = DBMetaTree::KNullEntry;
    return Made::kPlain;
  }
  DateTime::DateState const date = value.GetDateState();
  DateTime::TimeStyle const time = value.GetTimeStyle();
  bool const isDayTime = time == DateTime::kHoursMinutes || time == DateTime::kWithSeconds;
  bool valid = value.LastParsingResults() != DateTime::kUnreadable;
  if (valid && type == kDataDate) {
    // An incomplete date will do, but a time beside it won't.
    valid = date != DateTime::kNoDate && time == DateTime::kNoTime;
  } else if (valid && type == kDataTime) {
    valid = date == DateTime::kNoDate && time != DateTime::kNoTime;
  } else if (valid) {
    // An incomplete date, or one without a time of day, still gets a key, but the caller learns
    // that it isn't a whole point in time.
    whole = date == DateTime::kComplete && isDayTime;
    valid = date != DateTime::kNoDate || isDayTime;
    // A time alone is put on the first day of year 1. Its date bytes are then 80 04 41, behind the
    // 80 00 00 of a key without a date.
    if (valid && date == DateTime::kNoDate) value.SetDate(1, 1, 1, true);
  }
  if (!valid) {
    key = DBMetaTree::KInvalidEntry;
    return Made::kPlain;
  }
  key = DBDateTimeKey(value, descending);
  return Made::kOrdered;
}

}  // namespace

bool DBMetaTree::MakeSortIndexKey(HBAbstractKey& key, TextIterator const& iterator, DBDataType type,
                                  International const* international, MakeKeyType keyType, bool descending,
                                  int level) {
  bool whole = true;
  Made made = Made::kPlain;
  switch (type) {
    case kDataText: {
      std::u16string_view text;
      switch (keyType) {
        case kSortText:
          // Runs from the present word to the end of the text, not just to the end of the value.
          text = iterator.GetText().substr(iterator.GetWordBegin());
          break;
        case kIndexWord:
          text = iterator.GetWordView();
          break;
        case kIndexValue:
        case kSortValue:
          text = iterator.GetValueView();
          break;
      }
      bool const forIndex = keyType == kIndexValue || keyType == kIndexWord;
      whole = MakeTextKey(key, text, international->GetType(), forIndex ? kMostIndexBytes : kMostSortBytes,
                          level, descending);
      break;
    }
    case kDataNumber: {
      FixPt const number(iterator);
      FixPt::ParsingResults const results = number.LastParsingResults();
      if (results == FixPt::kNothing) {
        key = KNullEntry;
      } else if (results == FixPt::kNoNumber || results == FixPt::kNaN) {
        key = KInvalidEntry;
      } else {
        key = DBFixPtKey(number, descending);
        made = Made::kOrdered;
      }
      break;
    }
    case kDataDate:
    case kDataTime:
    case kDataTimeStamp:
      made = MakeDateTimeKey(key, iterator, type, descending, whole);
      break;
    default:
      key = KInvalidEntry;
  }
  // Numbers and dates were complemented as their keys were made, and a second time would undo it.
  // The fixed entries are still plain, so they are inverted here along with texts.
  if (descending && made == Made::kPlain) key.Invert();
  return whole;
}

bool DBMetaTree::MakeSortIndexKey(HBAbstractKey& key, TextIterator const& iterator, DBDataType type,
                                  Locale::Type language, MakeKeyType keyType, bool descending, int level) {
  return MakeSortIndexKey(key, iterator, type, &Locale::FixedInternationals(language), keyType, descending,
                          level);
}

// --- Keys of fields ----------------------------------------------------------------------------------------

namespace {

bool MakeFieldKey(HBAbstractKey& key, TextIterator const& iterator, DBField const& field,
                  DBMetaTree::MakeKeyType keyType, int level) {
  DBValueContext& context = DBValueContext::Get();
  return DBMetaTree::MakeSortIndexKey(key, iterator, context.GetDataType(field),
                                      context.GetIndexLanguage(field), keyType, false, level);
}

// Only the first value counts. The iterator stands before it at first, so it has to be moved on
// before a key can be made.
bool MakeFirstValueKey(HBAbstractKey& key, std::u16string_view text, Locale const& locale,
                       DBField const& field, int level) {
  TextIterator iterator(text, locale);
  if (iterator.GetNextValue()) return MakeFieldKey(key, iterator, field, DBMetaTree::kIndexValue, level);
  key = DBMetaTree::KNullEntry;
  return true;
}

}  // namespace

bool DBMetaTree::MakeIndexKey(HBAbstractKey& key, DBData const& value, DBField const& field) {
  // A DBData brings its own locale; the bare text below has none, and is read in that of the
  // field.
  return MakeFirstValueKey(key, value.GetAsText().View(), value.GetLocale(), field, 0);
}

bool DBMetaTree::MakeIndexKey(HBAbstractKey& key, TextBuffer const& text, DBField const& field) {
  return MakeFirstValueKey(key, text.View(), DBValueContext::Get().GetLocale(field), field, 0);
}

bool DBMetaTree::MakeLevelOneIndexKey(HBAbstractKey& key, TextBuffer const& text, DBField const& field) {
  return MakeFirstValueKey(key, text.View(), DBValueContext::Get().GetLocale(field), field, 1);
}

// Takes the word or value at which the iterator stands, so the caller must have moved it there.
bool DBMetaTree::MakeIndexKey(HBAbstractKey& key, TextIterator const& iterator, DBField const& field,
                              bool byValue) {
  return MakeFieldKey(key, iterator, field, byValue ? kIndexValue : kIndexWord, 0);
}

bool DBMetaTree::MakeLevelOneIndexKey(HBAbstractKey& key, TextIterator const& iterator, DBField const& field,
                                      bool byValue) {
  return MakeFieldKey(key, iterator, field, byValue ? kIndexValue : kIndexWord, 1);
}

// The first level of a collation key ends at a pair of zeros at an even place; a second pair in front of it
// means that the key has bytes of one zero each there.
void DBMetaTree::ConvertToIndexKeyFragment(HBAbstractKey& key) noexcept {
  // Example: 07 06 01 1C 1D 00 00 05 loses the mark 01, is cut at the pair of zeros and ends as 03
  // 02 1C 1D.
  if (key.IsEmpty()) return;
  unsigned char* const bytes = key.GetKeyString();
  unsigned char* const data = bytes + 2;
  std::uint32_t length = bytes[1];
  auto const dropFront = [&](std::uint32_t count) {
    // Comes before the move, which then takes just the bytes that remain.
    length -= count;
    std::memmove(data, data + count, length);
  };
  if (length > 0 && data[0] == kTextMark) dropFront(1);
  if (length >= 2 && data[0] == 0 && data[1] == 0) {
    dropFront(2);
    // Behind a leading pair one zero is enough to end the level: 00 00 1C 1D 00 05 leaves 1C 1D.
    length = static_cast<std::uint32_t>(std::find(data, data + length, 0) - data);
  } else {
    for (std::uint32_t at = 0; at + 1 < length; at += 2) {
      // Shortening the length also ends the loop, so the first pair is the one that counts.
      if (data[at] == 0 && data[at + 1] == 0) length = at;
    }
  }
  bytes[1] = static_cast<unsigned char>(length);
  bytes[0] = static_cast<unsigned char>(length + 1);
}

// --- Path --------------------------------------------------------------------------------------------------

DBMetaTree::Path& DBMetaTree::Path::operator=(Path const& other) {
  if (other.mKey) {
    SetBinPath(*other.mKey);
  } else {
    Clear();
  }
  return *this;
}

void DBMetaTree::Path::SetBinPath(HBAbstractKey const& key) {
  // Made when first needed and used again afterwards.
  if (!mKey) mKey = std::make_unique<HBKey<255>>();
  *mKey = key;
}

void DBMetaTree::Path::SetBinPath(HBAbstractKey const& key, HBAbstractKey const& below) {
  SetBinPath(key);
  // `below` must not be this path's own key, which the line above has just overwritten.
  mKey->Append(below);
}

// Without a key the path stands at KBegin. Otherwise the reference is to the path's own key, and
// changes with it.
HBAbstractKey const& DBMetaTree::Path::GetBinPath() const noexcept {
  return mKey ? static_cast<HBAbstractKey const&>(*mKey) : KBegin;
}

}  // namespace Velmar
