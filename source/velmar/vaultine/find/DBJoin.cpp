#include "vaultine/find/DBJoin.h"

#include <algorithm>

#include "DBFieldCatalog.h"
#include "DBFileUser.h"
#include "DBMetaTree.h"
#include "DBRelatedSet.h"
#include "DBRidList.h"
#include "DBTableAlias.h"
#include "DBTableProxy.h"
#include "support/Task.h"
#include "support/TextIterator.h"
#include "vaultine/find/DBFinderByIndex.h"
#include "vaultine/find/DBFinderByRows.h"
#include "vaultine/find/DBRowWalk.h"
#include "vaultine/index/DBIndexRows.h"

namespace Velmar {

// The values of the given rows become keys as the index of the other side makes them, and are looked up
// there. With one field that must be equal, which is nearly always, that is done for all rows at once.

namespace {

enum : int { kAccessDenied = 9, kNoField = 102, kNoRelationship = 103 };
constexpr int kJoinTask = 138;

}  // namespace

HBKey<220> DBJoin::MakeKey(std::string_view bytes) noexcept {
  HBKey<220> key(KNull);
  key.Append(reinterpret_cast<unsigned char const*>(bytes.data()), static_cast<int>(bytes.size()));
  return key;
}

bool DBJoin::IsMatchable(std::string_view key) noexcept {
  return !key.empty() && key != DBFinderByRows::GetBytes(DBMetaTree::KNullEntry) &&
         static_cast<unsigned char>(key[0]) < 0xFE;
}

// Reads one match field of the given rows.
class DBJoin::Projection {
public:
  Projection(DBJoin const& join, Predicate const& predicate, DBRecordCursor const& cursor,
             DBRowReader& reader)
      : mWanted(join.mFileUser.GetTableProxy(join.mTo).GetFieldCatalog(), predicate.wanted),
        mGiven(join.mFileUser.GetTableProxy(join.mFrom).GetFieldCatalog(), predicate.given),
        mValues(cursor, reader, DBFieldSpec(join.mFrom, predicate.given), mGiven, join.mRepetition),
        mKeys(mWanted, 1 << DBIndexTree::kByValue, mWanted.GetFileUser().GetLocale()) {}

  // Adds the keys of the row where the reader is, and those values whose keys were cut.
  DBError Read(Keys& keys, std::vector<unistring>* longValues) {
    mKeys.Clear();
    mValues.Any([&](DBData const& value) {
      mKeys.Add(value);
      if (longValues && mWanted.GetDataType() == kDataText) AddLongValues(value, *longValues);
      return false;
    });
    mKeys.Any([&](std::string_view key) {
      if (IsMatchable(key) && !(longValues && DBFinderByRows::MayBeCut(key))) keys.emplace_back(key);
      return false;
    });
    return mValues.GetError();
  }

private:
  void AddLongValues(DBData const& value, std::vector<unistring>& longValues) {
    constexpr std::size_t kSurelyWhole = 20;
    std::u16string_view const text = value.GetAsText().View();
    if (text.size() <= kSurelyWhole) return;
    HBKey<220> key;
    for (TextIterator values(text, value.GetLocale()); values.GetNextValue();) {
      DBMetaTree::MakeIndexKey(key, TextBuffer(values.GetValueView()), mWanted);
      if (DBFinderByRows::MayBeCut(key)) longValues.push_back(values.GetValue());
    }
  }

  DBField const mWanted;
  DBField const mGiven;
  DBFieldTester mValues;
  DBIndexKeys mKeys;
};

DBJoin::DBJoin(DBFileUser& fileUser, HBSerialKey<5> const& from, HBSerialKey<5> const& to)
    : mFileUser(fileUser), mFrom(from), mTo(to) {}

DBError DBJoin::Setup() {
  HBSerialKey<7> key;
  if (!mFileUser.GetTableAliasCatalog().GetNextRelation(mFrom, mTo, key)) return kNoRelationship;
  DBRelation const relation(mFileUser.GetRelationCatalog(), key);
  bool const fromLeft = relation.GetDirection(mFrom);
  mPredicates.clear();
  mTakesAll = relation.IsCartesianProduct(fromLeft);
  auto const predicates = relation.GetJoinPredicates();
  if (predicates.empty()) return kNoRelationship;
  if (mTakesAll) return 0;
  for (auto const& [number, predicate] : predicates) {
    Predicate const one{fromLeft ? DBJoinPred::TransposeType(predicate.GetType()) : predicate.GetType(),
                        predicate.GetRelatedField(fromLeft), predicate.GetRelatedField(!fromLeft)};
    DBField const wanted(mFileUser.GetTableProxy(mTo).GetFieldCatalog(), one.wanted);
    DBField const given(mFileUser.GetTableProxy(mFrom).GetFieldCatalog(), one.given);
    mIsHidden = mIsHidden || wanted.GetAccessLevel() == DBField::kNoAccess ||
                given.GetAccessLevel() == DBField::kNoAccess;
    // One value for the whole table tells no rows apart.
    if (one.type < DBJoinPred::kJoinCartesian && !wanted.HasOptions(DBField::kGlobal))
      mPredicates.push_back(one);
  }
  return 0;
}

DBError DBJoin::Find(DBAbstractRidList& result, DBAbstractRidList& rows, Task& task) {
  result.Clear();
  DBError error = Setup();
  if (error != 0 || (mIsHidden && !mIsUnrestricted) || rows.IsClear()) return error;
  if (mTakesAll || mPredicates.empty()) {
    result.Copy(mFileUser.GetTableProxy(mTo).GetMasterRecList());
  } else {
    bool const isEqual = mPredicates.size() == 1 && mPredicates[0].type == DBJoinPred::kJoinEqual;
    error = isEqual ? FindEqual(result, rows, task) : FindRowByRow(result, rows, task);
    result.AndRids(mFileUser.GetTableProxy(mTo).GetMasterRecList());
  }
  if (error == 0 && !mIsUnrestricted) result.FilterByAccess(mFileUser, mTo);
  return error;
}

DBError DBJoin::FindRelated(DBRelatedSet const& set, DBAbstractRidList& result) {
  DBFileUser& fileUser = set.GetFileUser();
  std::vector<HBSerialKey<5>> way;
  HBSerialKey<5> const& from = set.GetParent().GetTableAliasKey();
  if (!fileUser.GetTableAliasCatalog().GetRelatedTableList(from, set.GetTableKey(), way))
    return kNoRelationship;
  if (way.size() == 2) {
    DBJoin join(fileUser, way[0], way[1]);
    join.mIsUnrestricted = set.IsUnrestricted();
    join.mRepetition = set.GetParentRepetition();
    if (join.FindFew(result, set.GetParent().GetRowKey())) return 0;
  }
  Task task(kJoinTask, Task::kCancellable, 0, 0);
  task.Begin();
  DBTempRidList rows(fileUser);
  rows.Add(set.GetParent().GetRowKey());
  // Who sees everything in this file may see less in another one that is on the way.
  auto const seesAll = [&](HBSerialKey<5> const& table) {
    DBFileUser const& owner = fileUser.GetTableProxy(table).GetFileUser();
    return &owner == &fileUser || owner.GetAllAccess(set.GetParent().GetAccessFlags()) != DBFileUser::kNotAll;
  };
  DBError error;
  for (std::size_t i = 1; i < way.size() && error == 0; ++i) {
    DBJoin join(fileUser, way[i - 1], way[i]);
    join.mIsUnrestricted = set.IsUnrestricted() && seesAll(way[i - 1]) && seesAll(way[i]);
    if (i == 1) join.mRepetition = set.GetParentRepetition();
    DBTempRidList related(fileUser);
    error = join.Find(related, rows, task);
    rows.Take(related);
  }
  result.Copy(rows);
  return error;
}

DBError DBJoin::FindAll(DBFileUser& fileUser, HBSerialKey<5> const& from, HBSerialKey<5> const& to,
                        DBAbstractRidList& rows, DBAbstractRidList& result) {
  DBJoin join(fileUser, from, to);
  join.mIsUnrestricted = true;
  Task task(kJoinTask, Task::kCancellable, 0, 0);
  task.Begin();
  return join.Find(result, rows, task);
}

// --- One field that must be equal --------------------------------------------------------------------------

DBError DBJoin::FindEqual(DBAbstractRidList& result, DBAbstractRidList& rows, Task& task) {
  constexpr std::size_t kMostKeys = 1 << 21;  // in memory at once
  DBRecordCursor cursor(mFileUser, mFrom);
  if (mIsUnrestricted) cursor.SetAccessFlags(DBCursor::kIgnorePrivileges | DBCursor::kHideAccessErrors);
  DBRowReader reader(cursor);
  Projection projection(*this, mPredicates[0], cursor, reader);
  Keys keys;
  std::vector<unistring> longValues;
  DBRowWalk walk(reader, rows);
  DBError error;
  for (std::uint64_t row = 0; error == 0 && walk.Next(row);) {
    constexpr int kFileClosed = 100;
    if (projection.Read(keys, &longValues) == kFileClosed) return kFileClosed;
    if (keys.size() >= kMostKeys) error = FindKeys(result, keys, task);
    if (!task.Continue()) error = task.GetError();
  }
  if (error == 0) error = FindKeys(result, keys, task);
  for (unistring const& value : longValues) {
    if (error == 0) error = FindLongValue(result, value, task);
  }
  return error;
}

// Nearly always one record leads to a few, and the index names them: then no other lists are needed. False when
// it takes more than that; nothing is said about the result then.
bool DBJoin::FindFew(DBAbstractRidList& result, HBSerialKey<9> const& row) {
  DBTableProxy& table = mFileUser.GetTableProxy(mTo);
  // In another file its user may have other rights.
  if (&table.GetFileUser() != &mFileUser || &mFileUser.GetTableProxy(mFrom).GetFileUser() != &mFileUser)
    return false;
  if (Setup() != 0 || mIsHidden || mPredicates.size() != 1 || mPredicates[0].type != DBJoinPred::kJoinEqual)
    return false;
  // The index does not have what this user's transactions have changed.
  if (DBRidList none(false); table.GetHeldRows(none)) return false;
  DBRecordCursor cursor(mFileUser, mFrom, row);
  if (mIsUnrestricted) cursor.SetAccessFlags(DBCursor::kIgnorePrivileges | DBCursor::kHideAccessErrors);
  Keys keys;
  std::vector<unistring> longValues;
  DBRowReader reader(cursor);
  if (Projection(*this, mPredicates[0], cursor, reader).Read(keys, &longValues) != 0 || !longValues.empty())
    return false;
  DBField field(table.GetFieldCatalog(), mPredicates[0].wanted);
  HBPosition index;
  if (!DBFinderByIndex::Open(index, field, DBIndexTree::kByValue)) return false;
  result.Clear();
  DBAbstractRidList& all = table.GetMasterRecList();
  DBIndexEntries entry(index);
  for (std::string const& key : keys) {
    if (!entry.Find(MakeKey(key))) continue;
    if (!entry.HasAllRows()) return false;
    for (std::uint64_t const found : entry.GetRows()) {
      if (HBSerialKey<9> const related(found); all.IsSet(related)) result.Add(related);
    }
  }
  if (!mIsUnrestricted) result.FilterByAccess(mFileUser, mTo);
  return true;
}

DBError DBJoin::FindKeys(DBAbstractRidList& result, Keys& keys, Task& task) {
  std::sort(keys.begin(), keys.end());
  keys.erase(std::unique(keys.begin(), keys.end()), keys.end());
  DBFieldSpec const spec(mTo, mPredicates[0].wanted);
  DBTableProxy& table = mFileUser.GetTableProxy(mTo);
  DBField field(table.GetFieldCatalog(), spec.GetFieldKey());
  HBPosition index;
  DBError error;
  // The index does not have what this user's transactions have changed.
  DBTempRidList unindexed(mFileUser);
  bool hasUnindexed = table.GetHeldRows(unindexed);
  if (DBFinderByIndex::Open(index, field, DBIndexTree::kByValue)) {
    DBTempRidList found(mFileUser);
    DBIndexEntries entries(index);
    DBIndexRows indexed(found);
    constexpr std::size_t kAtOnce = 512;
    for (std::size_t i = 0; i < keys.size(); i += kAtOnce) {
      entries.FindEach(std::span(keys).subspan(i, std::min(kAtOnce, keys.size() - i)));
      while (entries.Next()) indexed.Add(entries);
      if (!task.Continue()) return task.GetError();
    }
    indexed.Finish();
    found.PruneRids(unindexed);
    result.OrRids(found);
  } else {
    unindexed.Copy(table.GetMasterRecList());
    hasUnindexed = true;
  }
  if (hasUnindexed) {
    DBTempRidList found(mFileUser);
    DBFinder finder(spec, DBFinder::kIndexMatch);
    finder.SetIgnoresPrivileges(mIsUnrestricted);
    error = DBFinderByRows(finder, mFileUser, field)
                .FindByKeys(found, unindexed, task, [&](std::string_view key) {
                  return std::binary_search(keys.begin(), keys.end(), key);
                });
    result.OrRids(found);
  }
  keys.clear();
  return error;
}

DBError DBJoin::FindLongValue(DBAbstractRidList& result, unistring const& text, Task& task) {
  DBFieldSpec const spec(mTo, mPredicates[0].wanted);
  DBTableProxy& table = mFileUser.GetTableProxy(mTo);
  HBKey<220> key;
  DBMetaTree::MakeIndexKey(key, TextBuffer(text), DBField(table.GetFieldCatalog(), spec.GetFieldKey()));
  DBFinder finder(spec, key, key);
  finder.SetOptions(DBFinder::kIncludeBegin | DBFinder::kIncludeEnd);
  finder.SetBeginText(text);
  finder.SetEndText(text, false);
  finder.SetIgnoresPrivileges(mIsUnrestricted);
  DBTempRidList found(mFileUser);
  DBError const error = finder.Find(mFileUser, found, table.GetMasterRecList(), task);
  result.OrRids(found);
  return error;
}

// --- Everything else ---------------------------------------------------------------------------------------

DBError DBJoin::FindRowByRow(DBAbstractRidList& result, DBAbstractRidList& rows, Task& task) {
  DBRecordCursor cursor(mFileUser, mFrom);
  if (mIsUnrestricted) cursor.SetAccessFlags(DBCursor::kIgnorePrivileges | DBCursor::kHideAccessErrors);
  DBRowReader reader(cursor);
  std::vector<std::unique_ptr<Projection>> projections;
  for (Predicate const& predicate : mPredicates)
    projections.push_back(std::make_unique<Projection>(*this, predicate, cursor, reader));
  std::vector<Keys> keys(mPredicates.size());
  DBRowWalk walk(reader, rows);
  for (std::uint64_t row = 0; walk.Next(row);) {
    if (!task.Continue()) return task.GetError();
    for (std::size_t i = 0; i < keys.size(); ++i) {
      keys[i].clear();
      if (projections[i]->Read(keys[i], nullptr) != 0) keys[i].clear();
    }
    if (DBError const error = AddRelated(result, keys, task); error != 0) return error;
  }
  return 0;
}

DBError DBJoin::FindProjected(DBFileUser& fileUser, std::vector<DBJoinPred> const& predicates,
                              HBSerialKey<5> const& table, HBPosition& projected, DBAbstractRidList& result) {
  result.Clear();
  DBJoin join(fileUser, KUnknown, table);
  DBTableProxy& proxy = fileUser.GetTableProxy(table);
  for (DBJoinPred const& predicate : predicates) {
    DBField const wanted(proxy.GetFieldCatalog(), predicate.GetLeftField());
    if (wanted.GetDataType() == kDataNone) return kNoField;
    if (wanted.GetAccessLevel() == DBField::kNoAccess) return kAccessDenied;
    if (predicate.GetType() < DBJoinPred::kJoinCartesian && !wanted.HasOptions(DBField::kGlobal))
      join.mPredicates.push_back({predicate.GetType(), predicate.GetLeftField(), predicate.GetRightField()});
  }
  Task task(kJoinTask, Task::kCancellable, 0, 0);
  task.Begin();
  std::vector<Keys> keys(join.mPredicates.size());
  HBPosition fields;
  HBPosition values;
  DBError error;
  for (HBKey<255> row; error == 0 && projected.GetNext(row) != HBPosition::kNoNode;) {
    if (!fields.GetAnchor(projected, row)) continue;
    for (std::size_t i = 0; i < keys.size(); ++i) {
      keys[i].clear();
      if (!values.GetAnchor(fields, join.mPredicates[i].given)) continue;
      values.VisitChildren([&](HBAbstractKey const& key, HBPosition::NodeState, std::string_view) {
        keys[i].emplace_back(DBFinderByRows::GetBytes(key));
      });
    }
    error = task.Continue() ? join.AddRelated(result, keys, task) : DBError(task.GetError());
  }
  if (error != 0) {
    result.Clear();
    return error;
  }
  result.AndRids(proxy.GetMasterRecList());
  result.FilterByAccess(fileUser, table);
  return 0;
}

// Rows with the same values are related to the same ones, which are looked for once. A row without a value is
// related to nothing.
DBError DBJoin::AddRelated(DBAbstractRidList& result, std::vector<Keys> const& keys, Task& task) {
  std::string values;
  for (Keys const& one : keys) {
    if (one.empty()) return 0;
    for (std::string const& key : one) values.append(1, static_cast<char>(key.size())).append(key);
    values.append(1, '\0');
  }
  if (!mKnown.insert(values).second) return 0;
  DBTempRidList related(mFileUser);
  related.Copy(mFileUser.GetTableProxy(mTo).GetMasterRecList());
  for (std::size_t i = 0; i < keys.size() && !related.IsClear(); ++i) {
    DBTempRidList fewer(mFileUser);
    if (DBError const error = FindPredicate(fewer, related, mPredicates[i], keys[i], task); error != 0)
      return error;
    related.Take(fewer);
  }
  result.OrRids(related);
  return 0;
}

// Any value of the row will do, but a row that shall differ must differ from all of them.
DBError DBJoin::FindPredicate(DBAbstractRidList& result, DBAbstractRidList& base, Predicate const& predicate,
                              Keys const& keys, Task& task) {
  DBFieldSpec const spec(mTo, predicate.wanted);
  if (predicate.type == DBJoinPred::kJoinEqual || predicate.type == DBJoinPred::kJoinNotEqual) {
    DBTempRidList equal(mFileUser);
    for (std::string const& key : keys) {
      DBFinder finder(spec, DBFinder::kIndexMatch);
      finder.SetBeginKey(MakeKey(key));
      finder.SetIgnoresPrivileges(mIsUnrestricted);
      DBTempRidList found(mFileUser);
      if (DBError const error = finder.Find(mFileUser, found, base, task); error != 0) return error;
      equal.OrRids(found);
    }
    if (predicate.type == DBJoinPred::kJoinEqual) {
      result.Take(equal);
    } else {
      result.DiffRids(base, equal);
    }
    return 0;
  }
  bool const isBelow =
      predicate.type == DBJoinPred::kJoinLessThan || predicate.type == DBJoinPred::kJoinLessOrEqual;
  bool const isIncluded =
      predicate.type == DBJoinPred::kJoinLessOrEqual || predicate.type == DBJoinPred::kJoinGreaterOrEqual;
  HBKey<220> const end = MakeKey(isBelow ? *std::max_element(keys.begin(), keys.end())
                                         : *std::min_element(keys.begin(), keys.end()));
  DBFinder finder(spec, isBelow ? HBKey<220>(DBMetaTree::KNullEntry) : end,
                  isBelow ? end : HBKey<220>(DBMetaTree::KInvalidEntry));
  finder.SetIgnoresPrivileges(mIsUnrestricted);
  if (isIncluded) finder.SetOptions(isBelow ? DBFinder::kIncludeEnd : DBFinder::kIncludeBegin);
  return finder.Find(mFileUser, result, base, task);
}

}  // namespace Velmar
