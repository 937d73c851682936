/*
 * Finds rows by reading one field's values row by row, without asking an index. Find turns each
 * kind of search into a test on the current row and hands it to Scan, which walks the rows and
 * collects those that pass. ScanValues and FindKeys stand in between for searches that the stored
 * bytes can settle, and first drop rows that can't pass. The tests read through the shared cursor,
 * mValues and mKeys, so they mean something only while Scan stands on a row. Duplicates are looked
 * for in the whole table and cut down to the base afterwards.
 */
#include "vaultine/find/DBFinderByRows.h"

#include <algorithm>
#include <cstring>
#include <functional>
#include <optional>
#include <string>
#include <typeinfo>
#include <vector>

#include "DBFileUser.h"
#include "DBFind.h"
#include "DBKeys.h"
#include "DBMetaTree.h"
#include "DBTableProxy.h"
#include "support/Collation.h"
#include "support/Task.h"
#include "support/TextIterator.h"
#include "vaultine/find/DBFindPattern.h"
#include "vaultine/find/DBRowWalk.h"
#include "vaultine/find/DBTimeRegex.h"
#include "vaultine/index/KeyBytes.h"
#include "vaultine/records/DBCursorValues.h"
#include "vaultine/records/DBMoment.h"
#include "vaultine/schema/DBFormerRows.h"

namespace Velmar {

namespace {

// A text field is compared by the language of its index, so that what is found here agrees with
// the order of its keys. Other types go by the user's own locale.
Locale GetTextLocale(DBField const& field, DBFileUser const& fileUser) {
  return field.GetDataType() == kDataText ? Locale(Locale::FixedInternationals(field.GetIndexLanguage()))
                                          : fileUser.GetLocale();
}

// A whole number that is compared as its key would be.
bool ReadShort(std::string_view bytes, std::int64_t& number) noexcept {
  // With at most 15 bytes a number stays below 10^15. That lies within the limits that
  // GetWholeRange sets for an open side, so an open side can't shut out a number read here.
  constexpr std::size_t kMostDigits = 15;
  return bytes.size() <= kMostDigits && DBData::ReadWhole(bytes, number);
}

// What a test has said about the last values, by their stored bytes: most fields repeat theirs.
class KnownValues {
public:
  // One slot of 64 bytes: the length, the answer and up to 62 bytes of value. Length 0 marks an
  // unused slot, which matches nothing, because Find gives no slot for empty bytes.
  struct Value {
    std::uint8_t length = 0;
    bool passes = false;
    char bytes[62];
    bool Is(std::string_view other) const noexcept {
      return length == other.size() && std::memcmp(bytes, other.data(), length) == 0;
    }
    // The value must fit into the 62 bytes, which holds for whatever Find gave a slot for. What
    // the slot knew before is overwritten.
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
    // Different values may fall on the same slot, so the caller has to ask Is() before it believes
    // the answer. The value set last wins.
    return &mValues[std::hash<std::string_view>()(bytes) % kCount];
  }

private:
  // 16384 slots of 64 bytes make 1 MiB, which is why ScanValues sets this up for many rows only.
  static constexpr std::size_t kCount = 1 << 14;
  std::vector<Value> mValues;
};

// Most texts are plain ASCII, and that is how they are stored. Where a search needs some letters in a row, this keeps back
// those that don't have them before anything is made of their bytes.
class PlainTexts {
public:
  PlainTexts(DBFinder const& finder, DBField const& field) {
    // Relaxed searches change a text before they compare it, so its stored bytes prove nothing.
    // mWanted then stays empty, and CanTell() says no.
    if (field.GetDataType() != kDataText || finder.HasOptions(DBFinder::kRelaxedMatch)) return;
    Locale::Type const language = field.GetIndexLanguage();
    std::string const wanted = GetWanted(finder, language);
    char16_t units[128];
    GetPlainUnits(language, units);
    std::fill_n(units, 0x20, u'\0');  // stored, these are no characters
    // Bytes with the same unit share a class, which is the place of the first of them plus one. If
    // 'A' (65) and 'a' (97) have the same unit, both get 66. Control characters and bytes from
    // 0x80 on keep class 0.
    for (std::size_t c = 0x20; c < std::size(units); ++c) {
      auto const first = static_cast<std::size_t>(std::find(units, units + c, units[c]) - units);
      mClasses[c] = static_cast<char>(units[c] == 0 ? 0 : first + 1);
    }
    // The key holds units of two bytes, the high one first. Each is translated into the class of
    // the characters that have it, so that later a stored byte is compared by one look into the
    // table.
    for (std::size_t i = 0; i + 1 < wanted.size(); i += 2) {
      auto const unit = static_cast<char16_t>(static_cast<unsigned char>(wanted[i]) << 8 |
                                              static_cast<unsigned char>(wanted[i + 1]));
      if (unit == 0) break;  // accents follow
      auto const found =
          static_cast<std::size_t>(std::find(std::begin(units), std::end(units), unit) - units);
      // Classes go up to 128, so 0xFF equals none of them. A wanted letter that no plain character
      // has is thus lacking in every plain text, while texts with other bytes stay undecided.
      mWanted += static_cast<char>(found < std::size(units) ? found + 1 : 0xFF);
    }
  }
  bool CanTell() const noexcept { return !mWanted.empty(); }
  // True is a proof that the letters are not there, and false means only that they may be. A
  // caller may drop a row on true but has to run the full test on false.
  bool Lack(std::string_view text) const noexcept {
    if (!CanTell()) return false;
    // The number of places where the wanted letters still have room. For 10 bytes and 3 letters it
    // is 10 - 2 = 8, so they may begin at 0 to 7; for 2 bytes it is 0. HasWanted relies on this
    // and checks no bounds.
    std::size_t const last = text.size() - std::min(text.size(), mWanted.size() - 1);
    bool isPlain = true;
    for (std::size_t i = 0; i < text.size(); ++i) {
      char const kind = ClassOf(text[i]);
      // The loop goes on to the end even when no place fits, since one byte of class 0 anywhere
      // makes the text undecidable.
      isPlain &= kind != 0;
      if (kind == mWanted[0] && i < last && HasWanted(text.data() + i)) return false;
    }
    return isPlain;
  }

private:
  // The first level of a key that begins, or makes, all that is found; see Collation.cpp.
  static std::string GetWanted(DBFinder const& finder, Locale::Type language) {
    // A pattern is narrowed by its longest literal, which keeps back the most rows. Without
    // literals there is nothing to look for, and the filter is off.
    if (finder.GetKind() == DBFinder::kMatch) {
      std::u16string_view longest;
      for (DBFindOperand const& literal : finder.GetRegexLiterals()) {
        if (std::u16string_view const text = literal.GetText(); text.size() > longest.size()) longest = text;
      }
      unsigned char key[253];
      unsigned char length = sizeof key;
      MakeCollationKey(language, longest.data(), longest.size(), key, length, 1);
      return {reinterpret_cast<char const*>(key), length};
    }
    HBKey<220> end(finder.GetBeginKey());
    if (finder.GetKind() == DBFinder::kIndexRange) DBFindRow::EndPrefix(end);
    // A range can be narrowed by letters only if it is a prefix search, that is, if its end is
    // just what EndPrefix makes of its beginning. Between two unrelated ends the texts need no
    // letters in common.
    bool const isPrefix = finder.GetKind() == DBFinder::kIndexRange && end == finder.GetEndKey();
    // A search for all but one value uses the same letters, because Find first collects the rows
    // that do have the value and then subtracts them.
    bool const isMatch =
        finder.GetKind() == DBFinder::kIndexMatch || finder.GetKind() == DBFinder::kNotIndexMatch;
    std::string_view const key = DBFinderByRows::GetBytes(finder.GetBeginKey());
    return std::string((isPrefix || isMatch) && key.size() > 1 && key[0] == 1 ? key.substr(1)
                                                                              : std::string_view());
  }
  char ClassOf(char c) const noexcept { return mClasses[static_cast<unsigned char>(c)]; }
  bool HasWanted(char const* at) const noexcept {
    for (std::size_t i = 1; i < mWanted.size(); ++i) {
      if (ClassOf(at[i]) != mWanted[i]) return false;
    }
    return true;
  }

  char mClasses[256] = {};  // those that sort alike have one; 0: more than its byte decides
  std::string mWanted;
};

// Rows that can't pass, in runs.
struct OtherRows {
  explicit OtherRows(DBFileUser const& fileUser) : rows(fileUser) {}
  // The run is first up to, but without, end. With first 5 and end 8, EndRun(9) adds rows 5, 6 and
  // 7 and begins an empty run at 9. An empty run adds nothing.
  void EndRun(std::uint64_t next) {
    if (end > first) rows.AddRange(HBSerialKey<9>(first), static_cast<std::int64_t>(end - first));
    first = end = next;
  }
  DBTempRidList rows;
  std::uint64_t first = 1;  // of the last run
  std::uint64_t end = 1;
};

// Looks at most rows where they lie, and copies none. It leaves the last ones, from the number that it gives: only whole pieces show
// that nothing has ended the reading.
template <class MayPass>
std::uint64_t SkipInPages(OtherRows& others, HBRowReader const& reader, std::int64_t count, Task& task,
                          MayPass const& mayPass) {
  constexpr std::size_t kAtOnce = 1 << 14;
  std::vector<std::uint64_t> possible;
  std::int64_t done = 0;
  while (task.Continue(done)) {
    std::uint64_t next = others.end;
    possible.clear();
    reader.Find(
        next, kAtOnce, 0, [&](std::string_view bytes) { return !mayPass(bytes); }, possible);
    // Leaves before the last piece is used. others.end still stands where the last whole piece
    // ended, and the caller reads on from there.
    if (next == 0) break;
    // Each possible row closes the run before it and the next run begins behind it. From row 1
    // with 4 and 9 possible, this adds 1 to 3 and 5 to 8 and leaves a run open at 10.
    for (std::uint64_t const row : possible) {
      others.end = row;
      others.EndRun(row + 1);
    }
    others.end = next;
    // Only for showing progress: a piece counts as 16384 rows however many it held, and the sum is
    // kept from passing the total.
    done = std::min(count, done + static_cast<std::int64_t>(kAtOnce));
  }
  return others.end;
}

bool IsValueKey(std::string_view key) noexcept {
  return key != DBFinderByRows::GetBytes(DBMetaTree::KNullEntry) && key[0] != '\xFE' && key[0] != '\xFF';
}

}  // namespace

// mReader and mValues work on mCursor and follow it from row to row. mKeys makes keys for just the
// index kind that the search needs, as a mask of one bit: kind 3 gives 8.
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
  // The rows are gathered apart and handed over at the end, so a caller may pass the same list as
  // rows and as result.
  DBTempRidList found(mFileUser);
  DBError error;
  std::int64_t done = 0;
  if (std::int64_t const count = rows.GetCount(); count > kShown) task.Reset(count);
  {
    // The block ends the walk before the result is changed, in case both are one list.
    DBRowWalk walk(mReader, rows);
    for (std::uint64_t row = 0; error == 0 && walk.Next(row);) {
      bool const passes = test();
      // Asked after the test, because it is the test that reads the values. A loss ends the whole
      // scan, while an error of the values drops this row alone, even if the test said yes.
      error = mValues.GetLoss();
      if (passes && error == 0 && mValues.GetError() == 0) found.Add(HBSerialKey<9>(row));
      if (!task.Continue(++done)) error.Set(task.GetError());
    }
  }
  // Also done after an error or a stop, so the result then holds what was found up to there. The
  // error tells that it is not complete.
  result.Take(found);
  return error;
}

template <class MayPass>
void DBFinderByRows::KeepPossible(DBAbstractRidList& possible, DBAbstractRidList& rows, Task& task,
                                  MayPass const& mayPass) {
  constexpr std::int64_t kMany = 20000;
  constexpr std::size_t kAtOnce = 512;
  // Starts with all rows and takes away those that are proven not to pass, so every early return
  // below is correct and merely slower. For the same reason mayPass has to say true when in doubt.
  possible.Copy(rows);
  DBTableProxy& table = mCursor.GetTableProxy();
  std::int64_t const count = rows.GetCount();
  bool const isPlain = mField.GetMaxRepetitions() == 1 && DBRowReader::IsStored(mField);
  // An application's own class may supply values.
  DBFileUser const& owner = table.GetFileUser();
  bool const isStored = IsBaseTableKey(table.GetTableKey()) && typeid(owner) == typeid(DBFileUser);
  // The reader goes through the records of the whole table, whichever rows were asked for, and
  // that pays only for a large share of them. Of 100000 records, 30000 wanted rows are left to
  // Scan.
  if (count < kMany || count < table.GetMasterRecList().GetCount() / 2 || !isPlain || !isStored) return;
  HBKey<15> path;
  path.Concat(table.GetTableKey(), KItems);
  HBPosition records;
  if (!records.GetAnchor(table.GetFileUser().GetMainFile(), path)) return;
  HBRowReader reader(records, {HBKey<10>(mField.GetKey())});
  OtherRows others(mFileUser);
  task.Reset(count);
  // A guest's copy may lack some, which stay possible.
  bool const hasAll = !records.GetFilePtr()->GetSupplier();
  // Where the pages can be trusted to be complete, this loop gets just the rest that SkipInPages
  // left; otherwise it begins at record 1.
  std::uint64_t next = hasAll ? SkipInPages(others, reader, count, task, mayPass) : 1;
  std::int64_t done = hasAll ? count : 0;
  for (; task.Continue(done); next = reader.GetRows().back() + 1) {
    reader.ReadFrom(next, kAtOnce);
    std::vector<std::uint64_t> const& read = reader.GetRows();
    if (read.empty()) break;
    done = std::min(count, done + static_cast<std::int64_t>(read.size()));
    for (std::size_t i = 0; i < read.size(); ++i) {
      HBRowReader::Value const value = reader.Get(i, 0);
      // A value that is kept as a branch can't be judged by one piece of bytes and stays possible.
      // A missing one is tested as an empty value.
      bool const mayBe = value.state == HBRowReader::kBranch ||
                         mayPass(value.state == HBRowReader::kMissing ? std::string_view() : value.bytes);
      // A row that can't pass extends the run only if it follows directly. After a run up to 6,
      // row 9 closes it and begins another, so that numbers which were not read don't get into the
      // runs.
      if (mayBe || read[i] != others.end) others.EndRun(mayBe ? read[i] + 1 : read[i]);
      if (!mayBe) others.end = read[i] + 1;
    }
  }
  // The last run is still open here, and without this its rows would stay possible.
  others.EndRun(others.end);
  // What this user's transactions make of a record is not in its page.
  DBTempRidList held(mFileUser);
  if (table.GetHeldRows(held)) others.rows.PruneRids(held);
  possible.PruneRids(others.rows);
}

DBError DBFinderByRows::ScanValues(DBAbstractRidList& result, DBAbstractRidList& rows, Task& task,
                                   std::function<bool()> const& test) {
  constexpr std::int64_t kFew = 20;  // are read sooner than it is known what tells of their bytes
  constexpr std::int64_t kMany = 20000;
  if (rows.GetCount() <= kFew) return Scan(result, rows, task, test);
  PlainTexts const texts(mFinder, mField);
  DBTempRidList possible(mFileUser);
  if (texts.CanTell()) {
    KeepPossible(possible, rows, task, [&](std::string_view bytes) { return !texts.Lack(bytes); });
  } else {
    possible.Copy(rows);
  }
  // An answer is used again for other rows with the same bytes, so a test given to this method
  // must depend on the field's value alone and not on the row.
  std::optional<KnownValues> known;
  if (possible.GetCount() >= kMany) known.emplace();
  return Scan(result, possible, task, [&] {
    std::string_view bytes;
    if (!mValues.GetBytes(bytes)) return test();
    // Asked again for each row, as KeepPossible may have returned early or kept rows that a
    // transaction holds.
    if (texts.Lack(bytes)) return false;
    KnownValues::Value* const value = known ? known->Find(bytes) : nullptr;
    if (!value) return test();
    if (!value->Is(bytes)) {
      bool const passes = test();
      // An answer that came with an error is not remembered, or it would be given to later rows
      // with the same bytes.
      if (mValues.GetError() != 0) return false;
      value->Set(bytes, passes);
    }
    return value->passes;
  });
}

// Stops at the first unit that passes. A repetition with the lines "red fox" and "owl" is tested
// once as a repetition, twice as values and three times as words. Empty repetitions are not tested
// at all.
bool DBFinderByRows::AnyUnit(DBFindScope scope, std::function<bool(TextBuffer const&)> const& test) {
  TextBuffer unit;
  return mValues.Any([&](DBData const& value) {
    if (value.IsEmpty()) return false;
    Text relaxed;
    Text const* text = &value.GetAsText();
    if (mFinder.HasOptions(DBFinder::kRelaxedMatch)) {
      // Relaxes a copy, since the value belongs to mValues and is read by others.
      relaxed.Set(text->View());
      relaxed.RelaxText(mLocale.international());
      text = &relaxed;
    }
    if (scope == kFindRepetition) return test(*text);
    for (TextIterator values(text->View(), mLocale); values.GetNextValue();) {
      if (scope == kFindValue) {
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
  // The keys of the row before have to go first. The callback says false for each repetition so
  // that all of them are added, and Finish comes before any key is tested.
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
    // Refuses what is no number, what is too large and, by the comparison below, what has a
    // fraction: 2.5 becomes 2, which is not equal to it. The range is then unknown, and keys are
    // compared instead.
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
  // Makes both ends inclusive. More than 5 and up to 10 becomes 6 to 10. An open side keeps its
  // limit and is not moved.
  range.low += !isOpenBelow && !hasBegin;
  range.high -= !isOpenAbove && !hasEnd;
  return range;
}

// The test on keys must accept the same values as the range, because either may decide: short
// whole numbers go by the range, and all others by their keys.
DBError DBFinderByRows::FindKeys(DBAbstractRidList& result, DBAbstractRidList& rows, Task& task,
                                 WholeRange const& range, std::function<bool(std::string_view)> const& test) {
  auto const passes = [&] {
    std::string_view bytes;
    std::int64_t number = 0;
    if (range.isKnown && mValues.GetBytes(bytes) && ReadShort(bytes, number))
      return range.low <= number && number <= range.high;
    return AnyKey(test);
  };
  if (!range.isKnown) return ScanValues(result, rows, task, passes);
  DBTempRidList possible(mFileUser);
  KeepPossible(possible, rows, task, [&](std::string_view bytes) {
    std::int64_t number = 0;
    return !ReadShort(bytes, number) || (range.low <= number && number <= range.high);
  });
  return Scan(result, possible, task, passes);
}

// --- The kinds ---------------------------------------------------------------------------------------------

bool DBFinderByRows::IsInRange(std::u16string_view text) const {
  International const& rules = mLocale.international();
  if (rules.Compare(text, {}) == 0) return false;  // it has no key, and so no place among others
  if (mFinder.mBeginText) {
    int const order = rules.Compare(text, *mFinder.mBeginText);
    if (order < 0 || (order == 0 && !mFinder.HasOptions(DBFinder::kIncludeBegin))) return false;
  }
  if (!mFinder.mEndText) return true;
  // Has to come before the order is asked. With the prefix "ca" as the end, "cat" sorts behind it
  // and would be dropped there.
  if (mFinder.mEndIsPrefix && TextBuffer(text).IsMatchWithLocale(*mFinder.mEndText, 0, mLocale) != 0)
    return true;
  int const order = rules.Compare(text, *mFinder.mEndText);
  return order < 0 || (order == 0 && mFinder.HasOptions(DBFinder::kIncludeEnd));
}

DBError DBFinderByRows::FindByTexts(DBAbstractRidList& result, DBAbstractRidList& rows, Task& task) {
  return Scan(result, rows, task, [this] {
    return AnyUnit(mFinder.GetScope(), [this](TextBuffer const& unit) { return IsInRange(unit.View()); });
  });
}

DBError DBFinderByRows::FindNothing(DBAbstractRidList& result, DBAbstractRidList& rows, Task& task) {
  // A row that can't be read has no value to show either and passes this test, but Scan drops it
  // because of the error.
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
      // One value is a range from itself to itself: a search for 7 becomes 7 to 7.
      WholeRange const range = GetWholeRange(mFinder.mBegin, mFinder.mBegin, true, true);
      DBError const error =
          isEmpty ? FindNothing(found, base, task)
                  : FindKeys(found, base, task, range, [&](std::string_view key) { return key == begin; });
      if (mFinder.mKind == DBFinder::kNotIndexMatch) {
        // A row with several values is left out as soon as one of them is equal, which a negated
        // test on single values would not do.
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
      // Different long texts may have the same cut key, so near the ends of the range keys can't
      // decide. The texts themselves are compared if there are any.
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
      DBFindPattern pattern(mFinder, mLocale, task);
      return ScanValues(result, base, task, [&] {
        return AnyUnit(mFinder.GetScope(), [&](TextBuffer const& unit) { return pattern.Matches(unit); });
      });
    }
    case DBFinder::kDateTimeMatch: {
      DBTimeRegex const& pattern = mFinder.GetTimeRegex();
      DBDataType const type = mField.GetDataType();
      auto const matches = [&](std::string_view key) {
        DateTime value;
        int part = 0;
        // The key is turned back into a date, and keys that don't give one as it was typed are
        // passed over. Test() says 0 for a match.
        return DBDateTimeKey::Get(KeyOf<255>(key), value) == DateTime::kAsTyped &&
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
      DBError const error = FindDuplicatesAtOneMoment(found, task);
      result.AndRids(found, base);
      return error;
    }
    default:
      result.Copy(base);
      return 0;
  }
}

// --- Duplicates --------------------------------------------------------------------------------------------

// A value that a commit brings from one record to another is not there twice.
DBError DBFinderByRows::FindDuplicatesAtOneMoment(DBAbstractRidList& result, Task& task) {
  DBMoment moment;
  moment.Add(mCursor);
  for (int attempt = 0;; ++attempt) {
    moment.Begin(attempt);
    // If former rows are kept with a list, that list is searched instead of the table's present
    // one, and the rows that are gone since are added to it.
    DBFormerRows const* const former = DBCursorValues::GetFormerRows(mCursor);
    DBAbstractRidList* const kept = former ? former->GetList() : nullptr;
    DBTempRidList all(mFileUser);
    all.Copy(kept ? *kept : mCursor.GetTableProxy().GetMasterRecList());
    std::vector<std::uint64_t> gone;
    if (former) former->AddTo(gone);
    all.Add(gone);
    DBError const error = FindDuplicates(result, all, task);
    // Unless the moment held, everything is read again, and FindDuplicates replaces the result
    // each time. Attempts count from 0, so the pass numbered kAttempts is the last, and its result
    // is returned as it is.
    if (moment.End() || error != 0 || attempt == DBMoment::kAttempts) return error;
  }
}

// An index has a line once, however often a text says it. Where there is no other one that counts, and else the whole text.
std::u16string_view DBFinderByRows::GetOwnText(std::u16string_view text) const {
  if (text.find(u'\r') == text.npos) return text;
  International const& rules = mLocale.international();
  std::u16string_view only;
  // "fox\rfox" gives "fox", and "\rfox\rowl\r" gives "fox\rowl" without the outer breaks. Lines
  // that compare as empty don't count. The view points into the given text and lives no longer
  // than that.
  for (TextIterator lines(text, mLocale); lines.GetNextValue();) {
    std::u16string_view const line = lines.GetValueView();
    if (rules.Compare(line, {}) == 0) continue;
    if (only.empty()) only = line;
    if (rules.Compare(line, only) == 0) continue;
    std::size_t const begin = text.find_first_not_of(u'\r');
    return text.substr(begin, text.find_last_not_of(u'\r') + 1 - begin);
  }
  return only;
}

bool DBFinderByRows::AnyOwnText(std::function<bool(std::u16string_view)> const& test) {
  bool const isOfWords = mFinder.GetScope() == kFindWord;
  return AnyUnit(isOfWords ? kFindWord : kFindRepetition, [&](TextBuffer const& unit) {
    return test(isOfWords ? unit.View() : GetOwnText(unit.View()));
  });
}

bool DBFinderByRows::AnyOwnKey(std::function<bool(std::string_view, bool)> const& test) {
  if (mField.GetDataType() != kDataText) return AnyKey([&](std::string_view key) { return test(key, true); });
  HBKey<225> key;
  return AnyOwnText([&](std::u16string_view text) {
    TextIterator values(text, mLocale);
    if (!values.GetNextValue()) return false;
    // A text of one line gets the key of a value, and one with more lines a sort key of the whole
    // text. isWhole tells the test whether the key was cut and equal keys therefore prove nothing.
    bool const isLine = values.GetValueView().size() == text.size();
    bool const isWhole =
        DBMetaTree::MakeSortIndexKey(key, values, kDataText, &mLocale.international(),
                                     isLine ? DBMetaTree::kIndexValue : DBMetaTree::kSortText, false, 0);
    return test(GetBytes(key), isWhole);
  });
}

// Below a temporary node: under each key the first row that had it, or nothing once a second one came. Rows
// whose keys were cut wait until their values are compared.
DBError DBFinderByRows::FindDuplicates(DBAbstractRidList& result, DBAbstractRidList& rows, Task& task) {
  bool const withFirst = mFinder.mKind == DBFinder::kFindDuplicates;
  HBFile* const file = mFileUser.GetTempFile();
  HBTempPosition seen(file);
  HBTempPosition longOnes(file);
  DBTempRidList firstRows(mFileUser);
  DBError error = Scan(result, rows, task, [&] {
    bool isDuplicate = false;
    HBSerialKey<9> const row(mCursor.GetRowKey());
    AnyOwnKey([&](std::string_view bytes, bool isWhole) {
      if (!IsValueKey(bytes)) return false;
      HBKey<255> const key = KeyOf<255>(bytes);
      if (!isWhole) {
        DBRidList(longOnes, key, false).Add(row);
        return false;
      }
      // If rows 3, 7 and 9 share a key, 3 is stored; 7 finds it, notes it in firstRows and empties
      // the entry; 9 finds it empty and counts as a duplicate without noting 3 again. A row that
      // meets its own number has merely repeated its value.
      HBKey<10> first = KNull;
      if (seen.Get(key, first) == HBPosition::kNoNode) {
        seen.Put(key, row);
        return false;
      }
      if (first == row) return false;
      isDuplicate = true;
      if (first.IsEmpty()) return false;
      if (withFirst) firstRows.Add(HBSerialKey<9>(first));
      seen.Put(key, KNull);
      return false;
    });
    return isDuplicate;
  });
  // Comes after Scan, which replaces the result. Without kFindDuplicates the list is empty, and
  // the first rows stay out.
  result.OrRids(firstRows);
  longOnes.GetBegin();
  for (HBKey<255> key; error == 0 && longOnes.GetNext(key) != HBPosition::kNoNode;) {
    DBRidList same(longOnes, key, false);
    DBTempRidList found(mFileUser);
    if (!same.HasOneRid()) error = FindEqualTexts(found, same, task);
    result.OrRids(found);
    // Puts the position back on the key after the list has used it, so that GetNext goes on with
    // the following one.
    longOnes.Get(key);
  }
  return error;
}

DBError DBFinderByRows::FindEqualTexts(DBAbstractRidList& result, DBAbstractRidList& rows, Task& task) {
  struct Value {
    unistring text;
    std::uint64_t row;
  };
  std::vector<Value> values;
  DBTempRidList ignored(mFileUser);
  International const& rules = mLocale.international();
  // This scan serves only to collect the texts; its test says false throughout, and its list stays
  // empty. The texts are copied because the views end with their row.
  DBError const error = Scan(ignored, rows, task, [&] {
    return AnyOwnText([&](std::u16string_view text) {
      if (rules.Compare(text, {}) != 0) values.push_back({unistring(text), mCursor.GetRowKey().GetValue()});
      return false;
    });
  });
  // Stable, so that among equal texts the row that was read first stays in front. It is the one
  // that is left out when the first is not wanted.
  std::stable_sort(values.begin(), values.end(),
                   [&](Value const& a, Value const& b) { return rules.Compare(a.text, b.text) < 0; });
  result.Clear();
  for (auto first = values.begin(); first != values.end();) {
    auto const end = std::find_if(
        first, values.end(), [&](Value const& other) { return rules.Compare(first->text, other.text) != 0; });
    // A text that one row has twice is no duplicate; another row must have it. For rows 4, 4 and 8
    // the result is 8, and 4 too if the first is wanted.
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
