/*
 * Turns the values of a field into index keys and gathers them, row by row, as changes to be
 * written in index order. DBIndexKeys takes values from a record or one at a time, cuts text into
 * lines and words, and puts the key bytes into one buffer. Finish must follow the last value,
 * because it sorts the keys and drops duplicates, and AddDifferenceTo relies on that order. The
 * results go to DBIndexChanges, where Sort arranges those of many records by kind, key and row.
 */
#include "vaultine/index/DBIndexKeys.h"

#include <algorithm>
#include <cstring>

#include "support/TextIterator.h"
#include "vaultine/values/DBRecordValues.h"
#include "vaultine/values/DBValueContext.h"

namespace Velmar {

// --- Changes -----------------------------------------------------------------------------------------------

void DBIndexChanges::Add(DBIndexTree::IndexKind kind, std::string_view key, std::uint64_t row, bool adds) {
  std::uint64_t prefix = 0;
  std::memcpy(&prefix, key.data(), std::min<std::size_t>(key.size(), 7));
  // On a little-endian machine this makes a number that sorts like the bytes themselves, the kind
  // on top and up to seven key bytes below. Kind 1 with key 41 42 gives 0x0141420000000000.
  // Shorter keys are filled up with zeros, so 41 and 41 00 have the same prefix and need the full
  // comparison.
  prefix = __builtin_bswap64(prefix) >> 8 | std::uint64_t{kind} << 56;
  // The offset is the buffer's size before the bytes are appended, so this has to come first. The
  // length has 8 bits, which limits a key to 255 bytes.
  mChanges.push_back({prefix, row, mBytes.size(), key.size(), kind, adds});
  mBytes.insert(mBytes.end(), key.begin(), key.end());
}

// Each key is copied and gets a new offset here, behind those already present, so at the same key
// and row the later changes sort last. The argument must be another object, since the list it
// walks would otherwise grow under it.
void DBIndexChanges::Add(DBIndexChanges const& later) {
  for (Change const& change : later.mChanges)
    Add(static_cast<DBIndexTree::IndexKind>(change.kind), later.GetKey(change), change.row, change.adds);
}

bool DBIndexChanges::IsBefore(DBIndexChanges const& a, Change const& x, DBIndexChanges const& b,
                              Change const& y) noexcept {
  if (x.prefix != y.prefix) return x.prefix < y.prefix;
  if (int const order = a.GetKey(x).compare(b.GetKey(y)); order != 0) return order < 0;
  // Offsets rise in the order of the calls to Add, so a withdrawal and a filing of one row under
  // one key stay in sequence although std::sort isn't stable.
  return x.row != y.row ? x.row < y.row : x.offset < y.offset;
}

void DBIndexChanges::Sort() {
  auto const isBefore = [this](Change const& x, Change const& y) { return IsBefore(*this, x, *this, y); };
  // One pass over changes that are already in order, such as those of a single finished record,
  // saves the sort.
  if (!std::is_sorted(mChanges.begin(), mChanges.end(), isBefore))
    std::sort(mChanges.begin(), mChanges.end(), isBefore);
}

// --- Keys of a record --------------------------------------------------------------------------------------

namespace {

// Texts are filed by the language of the field's index, all others are read as the file writes them.
Locale GetKeyLocale(DBField const& field, Locale const& locale) {
  DBValueContext& context = DBValueContext::Get();
  return context.GetDataType(field) == kDataText
             ? Locale(Locale::FixedInternationals(context.GetIndexLanguage(field)))
             : locale;
}

}  // namespace

// The mask for the kinds reads mType, so mType has to stay declared before mKinds in the class.
// Numbers and dates keep at most the kind by value, whatever was asked for.
DBIndexKeys::DBIndexKeys(DBField const& field, std::uint8_t kinds, Locale const& locale)
    : mField(field.GetKey()),
      mRepeats(field.GetMaxRepetitions() > 1),
      mType(DBValueContext::Get().GetDataType(field)),
      mKinds(mType == kDataText ? kinds : static_cast<std::uint8_t>(kinds & 1 << DBIndexTree::kByValue)),
      mLocale(GetKeyLocale(field, locale)) {}

// Keeps the bytes of the first sub-key without either length byte: from 03 02 41 42 it stores 41
// 42 with length 2.
void DBIndexKeys::Add(DBIndexTree::IndexKind kind, HBAbstractKey const& key) {
  unsigned char const* const raw = key.GetKeyString();
  mKeys.push_back({static_cast<std::uint32_t>(mBytes.size()), raw[1], kind});
  mBytes.insert(mBytes.end(), raw + 2, raw + 2 + raw[1]);
}

void DBIndexKeys::Add(DBData const& value) {
  if (value.IsEmpty()) return;
  // A value that has the field's type gives one key directly. Any other is read as text and may
  // give several, one for each line.
  if (value.IsTyped(mType)) {
    if (!Has(DBIndexTree::kByValue)) return;
    if (mType == kDataNumber) {
      Add(DBIndexTree::kByValue, DBFixPtKey(value.GetAsNumber(), false));
    } else {
      Add(DBIndexTree::kByValue, DBDateTimeKey(value.GetAsDate(), false));
    }
    return;
  }
  AddText(value.GetAsText().View());
}

void DBIndexKeys::AddText(std::u16string_view text) {
  International const* const rules = &mLocale.international();
  HBKey<225> key;
  for (TextIterator value(text, mLocale); value.GetNextValue();) {
    if (value.GetValueView().empty()) continue;
    auto const addValue = [&](DBIndexTree::IndexKind kind, TextIterator const& from, bool isPlain) {
      // The marker entry comes in addition to the key, not in its place, so a text that was too
      // long is filed under both.
      if (!DBMetaTree::MakeSortIndexKey(key, from, mType, rules, DBMetaTree::kIndexValue, false, 0)) {
        Add(kind, isPlain && mType == kDataTimeStamp ? HBKey<3>(DBMetaTree::KInvalidEntry)
                                                     : HBKey<3>(DBMetaTree::KTooLongEntry));
      }
      Add(kind, key);
    };
    if (Has(DBIndexTree::kByValue)) addValue(DBIndexTree::kByValue, value, true);
    // AddWords moves the iterator on through its words, so the key of the whole value is made
    // before it.
    if (Has(DBIndexTree::kByWord)) AddWords(DBIndexTree::kByWord, value);
    if (!Has(DBIndexTree::kByRelaxedValue) && !Has(DBIndexTree::kByRelaxedWord)) continue;
    Text relaxed(value.GetValue());
    relaxed.RelaxText(*rules);
    TextIterator whole(relaxed.View(), mLocale);
    // If relaxing leaves nothing of the text, the line gets no relaxed keys, but its plain ones
    // stay.
    if (!whole.GetNextValue()) continue;
    if (Has(DBIndexTree::kByRelaxedValue)) addValue(DBIndexTree::kByRelaxedValue, whole, false);
    if (Has(DBIndexTree::kByRelaxedWord)) AddWords(DBIndexTree::kByRelaxedWord, whole);
  }
}

bool DBIndexKeys::Owns(HBAbstractKey const& value) const {
  HBKey<10> owner;
  std::int16_t repetition = 1;
  DBFieldSpec::ExtractRepetition(value, owner, repetition);
  return owner == mField;
}

// The key starts at the field itself and GetNext moves it on from value to value, until one
// belongs to another field. A value that can't be read is skipped, and the repetitions after it
// are still tried.
void DBIndexKeys::Read(DBRecordValues const& values) {
  DBTempDataPtr value;
  Clear();
  HBKey<15> key(mField);
  if (values.Get(*value, key, mType, 0) == 0) Add(*value);
  while (mRepeats && values.GetNext(key) && Owns(key)) {
    if (values.Get(*value, key, mType, 0) == 0) Add(*value);
  }
  Finish();
}

void DBIndexKeys::AddWords(DBIndexTree::IndexKind kind, TextIterator& value) {
  HBKey<225> key;
  while (value.GetNextWord()) {
    if (!DBMetaTree::MakeSortIndexKey(key, value, mType, &mLocale.international(), DBMetaTree::kIndexWord,
                                      false, 0))
      Add(kind, DBMetaTree::KTooLongEntry);
    Add(kind, key);
  }
}

// Kind comes before bytes, as in the prefix of a change. Offsets mean something only in their own
// object's buffer, so each key is looked up in the one it came from.
int DBIndexKeys::Compare(Key const& key, DBIndexKeys const& other, Key const& with) const noexcept {
  if (key.kind != with.kind) return key.kind < with.kind ? -1 : 1;
  return GetBytes(key).compare(other.GetBytes(with));
}

void DBIndexKeys::Finish() {
  // Lines that were all empty count as no value too. The key for that is added only here, since a
  // value added later would not remove it.
  if (Has(DBIndexTree::kByValue) && std::none_of(mKeys.begin(), mKeys.end(), [](Key const& key) {
        return key.kind == DBIndexTree::kByValue;
      })) {
    Add(DBIndexTree::kByValue, DBMetaTree::KNullEntry);
  }
  if (mKeys.size() < 2) return;
  std::sort(mKeys.begin(), mKeys.end(),
            [this](Key const& a, Key const& b) { return Compare(a, *this, b) < 0; });
  // Only the list shrinks; the bytes of dropped keys stay in the buffer, so the other offsets
  // remain valid.
  mKeys.erase(std::unique(mKeys.begin(), mKeys.end(),
                          [this](Key const& a, Key const& b) { return Compare(a, *this, b) == 0; }),
              mKeys.end());
}

void DBIndexKeys::AddTo(DBIndexChanges& changes, std::uint64_t row, bool adds) const {
  for (Key const& key : mKeys)
    changes.Add(static_cast<DBIndexTree::IndexKind>(key.kind), GetBytes(key), row, adds);
}

// Merges two finished lists. From Ann, Bob to Bob, Cy it withdraws Ann, passes over Bob and files
// Cy; with isKnown false it files Bob as well.
void DBIndexKeys::AddDifferenceTo(DBIndexChanges& changes, std::uint64_t row, DBIndexKeys const& before,
                                  bool isKnown) const {
  auto old = before.mKeys.begin();
  auto now = mKeys.begin();
  while (old != before.mKeys.end() || now != mKeys.end()) {
    int const order = old == before.mKeys.end() ? 1
                      : now == mKeys.end()      ? -1
                                                : before.Compare(*old, *this, *now);
    if (order < 0)
      changes.Add(static_cast<DBIndexTree::IndexKind>(old->kind), before.GetBytes(*old), row, false);
    if (order > 0 || (order == 0 && !isKnown))
      changes.Add(static_cast<DBIndexTree::IndexKind>(now->kind), GetBytes(*now), row, true);
    // Equal keys move both sides on, otherwise only the side with the smaller key moves.
    old += order <= 0;
    now += order >= 0;
  }
}

}  // namespace Velmar
