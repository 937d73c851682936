#include "vaultine/find/DBFinderByRows.h"

#include <algorithm>
#include <cstring>
#include <functional>
#include <vector>

#include "DBFileUser.h"
#include "DBMetaTree.h"
#include "DBTableProxy.h"
#include "support/Task.h"
#include "support/TextIterator.h"
#include "vaultine/find/DBFindPattern.h"
#include "vaultine/find/DBRowWalk.h"
#include "vaultine/find/DBTimeRegex.h"

namespace Velmar {

namespace {

Locale GetTextLocale(DBField const& field, DBFileUser const& fileUser) {
  return field.GetDataType() == kDataText ? Locale(Locale::FixedInternationals(field.GetIndexLanguage()))
                                          : fileUser.GetLocale();
}

HBKey<255> MakeKey(std::string_view bytes) noexcept {
  HBKey<255> key(KNull);
  key.Append(reinterpret_cast<unsigned char const*>(bytes.data()), static_cast<int>(bytes.size()));
  return key;
}

// A whole number as we write it.
bool ReadWhole(std::string_view bytes, std::int64_t& number) noexcept {
  if (bytes.empty() || bytes.size() > 15 || (bytes[0] == '0' && bytes.size() > 1)) return false;
  for (char const digit : bytes) {
    if (digit < '0' || digit > '9') return false;
    number = number * 10 + (digit - '0');
  }
  return true;
}

// What a test has said about the last values, by their stored bytes: most fields repeat theirs.
class KnownValues {
public:
  struct Value {
    std::uint8_t length = 0;
    bool passes = false;
    char bytes[62];
    bool Is(std::string_view other) const noexcept {
      return length == other.size() && std::memcmp(bytes, other.data(), length) == 0;
    }
    void Set(std::string_view value, bool has) noexcept {
      length = static_cast<std::uint8_t>(value.size());
      passes = has;
      std::memcpy(bytes, value.data(), length);
    }
  };
  KnownValues() : mValues(kCount) {}
  // Its place, or null for one that is not kept.
  Value* Find(std::string_view bytes) noexcept {
    if (bytes.empty() || bytes.size() > sizeof Value::bytes) return nullptr;
    return &mValues[std::hash<std::string_view>()(bytes) % kCount];
  }

private:
  static constexpr std::size_t kCount = 1 << 14;
  std::vector<Value> mValues;
};

bool IsValueKey(std::string_view key) noexcept {
  return key != DBFinderByRows::GetBytes(DBMetaTree::KNullEntry) && key[0] != '\xFE' && key[0] != '\xFF';
}

}  // namespace

DBFinderByRows::DBFinderByRows(DBFinder const& finder, DBFileUser& fileUser, DBField const& field)
    : mFinder(finder),
      mFileUser(fileUser),
      mField(field),
      mLocale(GetTextLocale(field, field.GetFileUser())),
      mCursor(fileUser, finder.GetFieldSpec().GetTableKey()),
      mReader(mCursor),
      mValues(mCursor, mReader, finder.GetFieldSpec(), field),
      mKeys(field, static_cast<std::uint8_t>(1 << finder.IndexKindNeeded()),
            field.GetFileUser().GetLocale()) {
  if (finder.mIgnoresPrivileges)
    mCursor.SetAccessFlags(DBCursor::kIgnorePrivileges | DBCursor::kHideAccessErrors);
}

// --- Reading rows ------------------------------------------------------------------------------------------

DBError DBFinderByRows::Scan(DBAbstractRidList& result, DBAbstractRidList& rows, Task& task,
                             std::function<bool()> const& test) {
  constexpr std::int64_t kShown = 10000;  // fewer are done before anybody sees how far they are
  DBTempRidList found(mFileUser);
  DBError error;
  std::int64_t done = 0;
  if (std::int64_t const count = rows.GetCount(); count > kShown) task.Reset(count);
  {
    DBRowWalk walk(mReader, rows);
    for (std::uint64_t row = 0; error == 0 && walk.Next(row);) {
      bool const passes = test();
      if (mValues.GetError() == kErrorFileClosed) error = mValues.GetError();
      if (passes && mValues.GetError() == 0) found.Add(HBSerialKey<9>(row));
      if (!task.Continue(++done)) error = task.GetError();
    }
  }
  result.Take(found);
  return error;
}

DBError DBFinderByRows::ScanValues(DBAbstractRidList& result, DBAbstractRidList& rows, Task& task,
                                   std::function<bool()> const& test) {
  constexpr std::int64_t kMany = 20000;
  if (rows.GetCount() < kMany) return Scan(result, rows, task, test);
  KnownValues known;
  return Scan(result, rows, task, [&] {
    std::string_view bytes;
    KnownValues::Value* const value = mValues.GetBytes(bytes) ? known.Find(bytes) : nullptr;
    if (!value) return test();
    if (!value->Is(bytes)) {
      bool const passes = test();
      if (mValues.GetError() != 0) return false;
      value->Set(bytes, passes);
    }
    return value->passes;
  });
}

bool DBFinderByRows::AnyUnit(std::function<bool(TextBuffer const&)> const& test) {
  TextBuffer unit;
  return mValues.Any([&](DBData const& value) {
    if (value.IsEmpty()) return false;
    Text relaxed;
    Text const* text = &value.GetAsText();
    if (mFinder.HasOptions(DBFinder::kRelaxedMatch)) {
      relaxed.Set(text->View());
      relaxed.RelaxText(mLocale.international());
      text = &relaxed;
    }
    if (mFinder.GetScope() == kFindRepetition) return test(*text);
    for (TextIterator values(text->View(), mLocale); values.GetNextValue();) {
      if (mFinder.GetScope() == kFindValue) {
        unit.Set(values.GetValueView());
        if (test(unit)) return true;
        continue;
      }
      while (values.GetNextWord()) {
        unit.Set(values.GetWordView());
        if (test(unit)) return true;
      }
    }
    return false;
  });
}

bool DBFinderByRows::AnyKey(std::function<bool(std::string_view)> const& test) {
  mKeys.Clear();
  mValues.Any([&](DBData const& value) {
    mKeys.Add(value);
    return false;
  });
  mKeys.Finish();
  return mValues.GetError() == 0 && mKeys.Any(test);
}

DBFinderByRows::WholeRange DBFinderByRows::GetWholeRange(HBAbstractKey const& begin, HBAbstractKey const& end,
                                                         bool hasBegin, bool hasEnd) const {
  WholeRange range;
  if (mField.GetDataType() != kDataNumber) return range;
  constexpr std::int64_t kMost = 1'000'000'000'000'000;  // what has more digits is not read as one
  auto const get = [](HBAbstractKey const& key, std::int64_t& whole) {
    FixPt number;
    if (DBFixPtKey::Get(key, number) != FixPt::kNumber || number < FixPt(-kMost) || FixPt(kMost) < number)
      return false;
    whole = number.AsLongLong();
    return FixPt(whole) == number;
  };
  bool const isOpenBelow = begin == DBMetaTree::KNullEntry && !hasBegin;
  bool const isOpenAbove = end == DBMetaTree::KInvalidEntry && !hasEnd;
  range.low = -kMost;
  range.high = kMost;
  range.isKnown = (isOpenBelow || get(begin, range.low)) && (isOpenAbove || get(end, range.high));
  range.low += !isOpenBelow && !hasBegin;
  range.high -= !isOpenAbove && !hasEnd;
  return range;
}

DBError DBFinderByRows::FindKeys(DBAbstractRidList& result, DBAbstractRidList& rows, Task& task,
                                 WholeRange const& range, std::function<bool(std::string_view)> const& test) {
  auto const passes = [&] {
    std::string_view bytes;
    std::int64_t number = 0;
    if (range.isKnown && mValues.GetBytes(bytes) && ReadWhole(bytes, number))
      return range.low <= number && number <= range.high;
    return AnyKey(test);
  };
  return range.isKnown ? Scan(result, rows, task, passes) : ScanValues(result, rows, task, passes);
}

// --- The kinds ---------------------------------------------------------------------------------------------

bool DBFinderByRows::IsInRange(std::u16string_view text) const {
  if (text.empty()) return false;
  International const& rules = mLocale.international();
  if (mFinder.mBeginText) {
    int const order = rules.Compare(text, *mFinder.mBeginText);
    if (order < 0 || (order == 0 && !mFinder.HasOptions(DBFinder::kIncludeBegin))) return false;
  }
  if (!mFinder.mEndText) return true;
  if (mFinder.mEndIsPrefix && TextBuffer(text).IsMatchWithLocale(*mFinder.mEndText, 0, mLocale) != 0)
    return true;
  int const order = rules.Compare(text, *mFinder.mEndText);
  return order < 0 || (order == 0 && mFinder.HasOptions(DBFinder::kIncludeEnd));
}

DBError DBFinderByRows::FindByTexts(DBAbstractRidList& result, DBAbstractRidList& rows, Task& task) {
  return Scan(result, rows, task,
              [this] { return AnyUnit([this](TextBuffer const& unit) { return IsInRange(unit.View()); }); });
}

DBError DBFinderByRows::FindNothing(DBAbstractRidList& result, DBAbstractRidList& rows, Task& task) {
  return Scan(result, rows, task,
              [this] { return !mValues.Any([](DBData const& value) { return !value.IsEmpty(); }); });
}

DBError DBFinderByRows::Find(DBAbstractRidList& result, DBAbstractRidList& base, Task& task) {
  std::string_view const begin = GetBytes(mFinder.mBegin);
  std::string_view const end = GetBytes(mFinder.mEnd);
  switch (mFinder.mKind) {
    case DBFinder::kIndexMatch:
    case DBFinder::kNotIndexMatch: {
      bool const isEmpty = mFinder.mBegin == DBMetaTree::KNullEntry && mFinder.mScope == kFindRepetition;
      DBTempRidList found(mFileUser);
      WholeRange const range = GetWholeRange(mFinder.mBegin, mFinder.mBegin, true, true);
      DBError const error =
          isEmpty ? FindNothing(found, base, task)
                  : FindKeys(found, base, task, range, [&](std::string_view key) { return key == begin; });
      if (mFinder.mKind == DBFinder::kNotIndexMatch) {
        result.DiffRids(base, found);
      } else {
        result.Take(found);
      }
      return error;
    }
    case DBFinder::kIndexRange: {
      if (mFinder.mBegin.Compare(mFinder.mEnd) > 0) {
        result.Clear();
        return 0;
      }
      bool const isLong = MayBeCut(mFinder.mBegin) || MayBeCut(mFinder.mEnd);
      if (isLong && (mFinder.mBeginText || mFinder.mEndText)) return FindByTexts(result, base, task);
      bool const hasBegin = mFinder.HasOptions(DBFinder::kIncludeBegin);
      bool const hasEnd = mFinder.HasOptions(DBFinder::kIncludeEnd);
      auto const isWithin = [&](std::string_view key) {
        if (key == begin) return hasBegin;
        return key > begin && (key < end || (hasEnd && key == end));
      };
      return FindKeys(result, base, task, GetWholeRange(mFinder.mBegin, mFinder.mEnd, hasBegin, hasEnd),
                      isWithin);
    }
    case DBFinder::kMatch: {
      DBFindPattern pattern(mFinder, mLocale);
      return ScanValues(result, base, task, [&] {
        return AnyUnit([&](TextBuffer const& unit) { return pattern.Matches(unit); });
      });
    }
    case DBFinder::kDateTimeMatch: {
      DBTimeRegex const& pattern = mFinder.GetTimeRegex();
      DBDataType const type = mField.GetDataType();
      auto const matches = [&](std::string_view key) {
        DateTime value;
        int part = 0;
        return DBDateTimeKey::Get(MakeKey(key), value) == DateTime::kAsTyped &&
               pattern.Test(value, type, part) == 0;
      };
      return ScanValues(result, base, task, [&] { return AnyKey(matches); });
    }
    case DBFinder::kRowIdMatch:
    case DBFinder::kNotRowIdMatch:
    case DBFinder::kRowIdRange: {
      HBSerialKey<9> const first(mFinder.mBegin);
      HBSerialKey<9> const last(mFinder.mEnd);
      return Scan(result, base, task, [&] {
        HBSerialKey<9> const& row = mCursor.GetRowKey();
        if (mFinder.mKind != DBFinder::kRowIdRange)
          return (row == first) == (mFinder.mKind == DBFinder::kRowIdMatch);
        int const fromFirst = row.Compare(first);
        int const toLast = row.Compare(last);
        if (fromFirst == 0) return mFinder.HasOptions(DBFinder::kIncludeBegin);
        return fromFirst > 0 && (toLast < 0 || (toLast == 0 && mFinder.HasOptions(DBFinder::kIncludeEnd)));
      });
    }
    case DBFinder::kFindDuplicates:
    case DBFinder::kFindDupsMinusFirst: {
      // A record outside of the base has the value, too.
      DBTempRidList found(mFileUser);
      DBTableProxy& table = mFileUser.GetTableProxy(mFinder.mField.GetTableKey());
      DBError const error = FindDuplicates(found, table.GetMasterRecList(), task);
      result.AndRids(found, base);
      return error;
    }
    default:
      result.Copy(base);
      return 0;
  }
}

// --- Duplicates --------------------------------------------------------------------------------------------

// Below a temporary node: under each key the first row that had it, or nothing once a second one came. Rows
// whose keys may have been cut wait until their values are compared.
DBError DBFinderByRows::FindDuplicates(DBAbstractRidList& result, DBAbstractRidList& rows, Task& task) {
  bool const withFirst = mFinder.mKind == DBFinder::kFindDuplicates;
  HBFile* const file = mFileUser.GetTempFile();
  HBTempPosition seen(file);
  HBTempPosition longOnes(file);
  DBTempRidList firstRows(mFileUser);
  DBError error = Scan(result, rows, task, [&] {
    bool isDuplicate = false;
    HBSerialKey<9> const row(mCursor.GetRowKey());
    AnyKey([&](std::string_view bytes) {
      if (!IsValueKey(bytes)) return false;
      HBKey<255> const key = MakeKey(bytes);
      if (MayBeCut(bytes)) {
        DBRidList(longOnes, key, false).Add(row);
        return false;
      }
      HBKey<10> first = KNull;
      if (seen.Get(key, first, 10) == HBPosition::kNoNode) {
        seen.Put(key, row);
        return false;
      }
      isDuplicate = true;
      if (first.IsEmpty()) return false;
      if (withFirst) firstRows.Add(HBSerialKey<9>(first));
      seen.Put(key, KNull);
      return false;
    });
    return isDuplicate;
  });
  result.OrRids(firstRows);
  longOnes.GetBegin();
  for (HBKey<255> key; error == 0 && longOnes.GetNext(key) != HBPosition::kNoNode;) {
    DBRidList same(longOnes, key, false);
    DBTempRidList found(mFileUser);
    error = FindEqualTexts(found, same, GetBytes(key), task);
    result.OrRids(found);
    longOnes.Get(key);
  }
  return error;
}

DBError DBFinderByRows::FindEqualTexts(DBAbstractRidList& result, DBAbstractRidList& rows,
                                       std::string_view key, Task& task) {
  struct Value {
    unistring text;
    std::uint64_t row;
  };
  std::vector<Value> values;
  DBTempRidList ignored(mFileUser);
  HBKey<225> made;
  DBError const error = Scan(ignored, rows, task, [&] {
    return AnyUnit([&](TextBuffer const& unit) {
      TextIterator whole(unit.View(), mLocale);
      if (!whole.GetNextValue()) return false;
      DBMetaTree::MakeSortIndexKey(made, whole, mField.GetDataType(), &mLocale.international(),
                                   DBMetaTree::kIndexValue, false, 0);
      if (GetBytes(made) == key) values.push_back({unit.AsUnistring(), mCursor.GetRowKey().GetValue()});
      return false;
    });
  });
  International const& rules = mLocale.international();
  std::stable_sort(values.begin(), values.end(),
                   [&](Value const& a, Value const& b) { return rules.Compare(a.text, b.text) < 0; });
  result.Clear();
  for (auto first = values.begin(); first != values.end();) {
    auto const end = std::find_if(
        first, values.end(), [&](Value const& other) { return rules.Compare(first->text, other.text) != 0; });
    bool const isShared =
        std::any_of(first, end, [&](Value const& other) { return other.row != first->row; });
    for (auto value = first; isShared && value != end; ++value) {
      if (value->row != first->row || mFinder.mKind == DBFinder::kFindDuplicates)
        result.Add(HBSerialKey<9>(value->row));
    }
    first = end;
  }
  return error;
}

}  // namespace Velmar
