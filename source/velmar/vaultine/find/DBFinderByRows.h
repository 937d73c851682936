#pragma once

#include <functional>
#include <string_view>

#include "DBFinder.h"
#include "vaultine/find/DBFieldTester.h"
#include "vaultine/index/DBIndexKeys.h"

namespace Velmar {

// Finds rows by reading them. The keys of their values are made as an index makes them, so that both find the
// same.
class DBFinderByRows {
public:
  DBFinderByRows(DBFinder const& finder, DBFileUser& fileUser, DBField const& field);
  DBError Find(DBAbstractRidList& result, DBAbstractRidList& base, Task& task);

  // Those rows of a list whose value in an index was cut: it is compared itself.
  DBError FindByTexts(DBAbstractRidList& result, DBAbstractRidList& rows, Task& task);
  // Rows that share a value with others of the list. A text of several lines is one value.
  DBError FindDuplicates(DBAbstractRidList& result, DBAbstractRidList& rows, Task& task);
  // Rows with a key that passes a test.
  DBError FindByKeys(DBAbstractRidList& result, DBAbstractRidList& rows, Task& task,
                     std::function<bool(std::string_view)> const& test) {
    return Scan(result, rows, task, [&] { return AnyKey(test); });
  }
  // Rows that have nothing at all in the field, not even a line without characters.
  DBError FindNothing(DBAbstractRidList& result, DBAbstractRidList& rows, Task& task);

  // A key this long may have been cut.
  static bool MayBeCut(std::string_view key) noexcept { return key.size() > 210; }
  static bool MayBeCut(HBAbstractKey const& key) noexcept { return key.Length() > 211; }
  static std::string_view GetBytes(HBAbstractKey const& key) noexcept {
    return {reinterpret_cast<char const*>(key.GetKeyString()) + 2, key.Length() == 0 ? 0u : key[1]};
  }

private:
  // Calls a test with each row of the list, and keeps those for which it is true. Rows that can't be read are
  // left out.
  DBError Scan(DBAbstractRidList& result, DBAbstractRidList& rows, Task& task,
               std::function<bool()> const& test);
  // The same for a test that asks for nothing but the field's values: it is not asked again about one that it knows.
  DBError ScanValues(DBAbstractRidList& result, DBAbstractRidList& rows, Task& task,
                     std::function<bool()> const& test);
  // Leaves those rows of a long list whose stored values may pass. That takes a fraction of a look at each record; where
  // more than these bytes decide, all rows stay.
  template <class MayPass>
  void KeepPossible(DBAbstractRidList& possible, DBAbstractRidList& rows, Task& task, MayPass const& mayPass);
  // Whether a word, a line or the whole text does, by the scope.
  bool AnyUnit(DBFindScope scope, std::function<bool(TextBuffer const&)> const& test);
  bool AnyKey(std::function<bool(std::string_view)> const& test);
  // Whole numbers as they are mostly stored, by their digits: no key is needed to compare them.
  struct WholeRange {
    std::int64_t low = 0;
    std::int64_t high = -1;
    bool isKnown = false;
  };
  WholeRange GetWholeRange(HBAbstractKey const& begin, HBAbstractKey const& end, bool hasBegin,
                           bool hasEnd) const;
  // Scan for values whose keys pass a test; `range` has the same whole numbers.
  DBError FindKeys(DBAbstractRidList& result, DBAbstractRidList& rows, Task& task, WholeRange const& range,
                   std::function<bool(std::string_view)> const& test);
  bool IsInRange(std::u16string_view text) const;
  // What makes a record the duplicate of another one, and the key of that with whether it was not cut.
  bool AnyOwnText(std::function<bool(std::u16string_view)> const& test);
  bool AnyOwnKey(std::function<bool(std::string_view, bool isWhole)> const& test);
  std::u16string_view GetOwnText(std::u16string_view text) const;
  DBError FindEqualTexts(DBAbstractRidList& result, DBAbstractRidList& rows, Task& task);
  DBError FindDuplicatesAtOneMoment(DBAbstractRidList& result, Task& task);

  DBFinder const& mFinder;
  DBFileUser& mFileUser;
  DBField const& mField;
  Locale const mLocale;
  DBRecordCursor mCursor;
  DBRowReader mReader;
  DBFieldTester mValues;
  DBIndexKeys mKeys;
};

}  // namespace Velmar
