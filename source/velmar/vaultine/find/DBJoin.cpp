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

// Makes the keys by which records are looked for out of the values of one match field.
class DBJoin::MatchKeys {
public:
  explicit MatchKeys(DBField const& wanted)
      : mWanted(wanted), mKeys(wanted, 1 << DBIndexTree::kByValue, wanted.GetFileUser().GetLocale()) {}

  void Clear() noexcept { mKeys.Clear(); }
  // Those values whose keys are cut may be wanted themselves.
  void Add(DBData const& value, std::vector<unistring>* longValues) {
    mKeys.Add(value);
    if (longValues && mWanted.GetDataType() == kDataText) AddLongValues(value, *longValues);
  }
  void AppendTo(Keys& keys, bool withCutOnes) const {
    mKeys.Any([&](std::string_view key) {
      if (IsMatchable(key) && (withCutOnes || !DBFinderByRows::MayBeCut(key))) keys.emplace_back(key);
      return false;
    });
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

  DBField const& mWanted;
  DBIndexKeys mKeys;
};

// Reads one match field of the given rows.
class DBJoin::Projection {
public:
  Projection(DBJoin const& join, Predicate const& predicate, DBRecordCursor const& cursor,
             DBRowReader& reader)
      : mWanted(join.mFileUser.GetTableProxy(join.mStep.to).GetFieldCatalog(), predicate.wanted),
        mGiven(join.mFileUser.GetTableProxy(join.mStep.from).GetFieldCatalog(), predicate.given),
        mValues(cursor, reader, DBFieldSpec(join.mStep.from, predicate.given), mGiven, join.mRepetition),
        mKeys(mWanted) {}

  // Adds the keys of the row where the reader is, and those values whose keys were cut.
  DBError Read(Keys& keys, std::vector<unistring>* longValues) {
    mKeys.Clear();
    mValues.Any([&](DBData const& value) {
      mKeys.Add(value, longValues);
      return false;
    });
    mKeys.AppendTo(keys, !longValues);
    return mValues.GetError();
  }

private:
  DBField const mWanted;
  DBField const mGiven;
  DBFieldTester mValues;
  MatchKeys mKeys;
};

// Whether a field that the user may not read decides.
bool DBJoin::IsHidden() const {
  return std::any_of(mStep.fields.begin(), mStep.fields.end(), [&](DBFieldSpec const& field) {
    return DBField(mFileUser, field).GetAccessLevel() == DBField::kNoAccess;
  });
}

DBError DBJoin::Find(DBAbstractRidList& result, DBAbstractRidList& rows, Task& task) {
  result.Clear();
  if (mStep.fields.empty() && !mStep.takesAll) return kErrorNoRelationship;
  if (rows.IsClear() || (!mStep.takesAll && !mIsUnrestricted && IsHidden())) return 0;
  DBError error;
  if (mStep.predicates.empty()) {
    result.Copy(mFileUser.GetTableProxy(mStep.to).GetMasterRecList());
  } else {
    bool const isEqual = mStep.predicates.size() == 1 && mStep.predicates[0].type == DBJoinPred::kJoinEqual;
    error = isEqual ? FindEqual(result, rows, task) : FindRowByRow(result, rows, task);
    result.AndRids(mFileUser.GetTableProxy(mStep.to).GetMasterRecList());
  }
  if (error == 0 && !mIsUnrestricted) result.FilterByAccess(mFileUser, mStep.to);
  return error;
}

DBError DBJoin::FindRelated(DBRelatedSet const& set, DBCursor const& parent, DBAbstractRidList& result) {
  DBFileUser& fileUser = set.GetFileUser();
  if (!set.GetWay()) return kErrorNoRelationship;
  auto const& steps = set.GetWay()->GetSteps();
  bool const isRequest = parent.IsFindRequest();
  if (steps.size() == 1 && !isRequest) {
    DBJoin join(fileUser, steps[0]);
    join.mIsUnrestricted = set.IsUnrestricted();
    join.mRepetition = set.GetParentRepetition();
    if (join.FindFew(result, static_cast<DBRecordCursor const&>(parent))) return 0;
  }
  Task task(kJoinTask, Task::kCancellable, 0, 0);
  task.Begin();
  DBTempRidList rows(fileUser);
  if (!isRequest) rows.Add(parent.GetRowKey());
  // Who sees everything in this file may see less in another one that is on the way.
  auto const seesAll = [&](HBSerialKey<5> const& table) {
    DBFileUser const& owner = fileUser.GetTableProxy(table).GetFileUser();
    return &owner == &fileUser || owner.GetAllAccess(parent.GetAccessFlags()) != DBFileUser::kNotAll;
  };
  DBError error;
  for (std::size_t i = 0; i < steps.size() && error == 0; ++i) {
    DBJoin join(fileUser, steps[i]);
    join.mIsUnrestricted = set.IsUnrestricted() && seesAll(steps[i].from) && seesAll(steps[i].to);
    if (i == 0) join.mRepetition = set.GetParentRepetition();
    DBTempRidList related(fileUser);
    error = i == 0 && isRequest ? join.FindOfRequest(related, parent, task) : join.Find(related, rows, task);
    rows.Take(related);
  }
  result.Copy(rows);
  return error;
}

DBError DBJoin::FindAll(DBFileUser& fileUser, HBSerialKey<5> const& from, HBSerialKey<5> const& to,
                        DBAbstractRidList& rows, DBAbstractRidList& result) {
  Task task(kJoinTask, Task::kCancellable, 0, 0);
  task.Begin();
  return FindNeighbours(fileUser, from, to, rows, result, task, true);
}

// What it looks for stands in place of the values of a record.
DBError DBJoin::FindOfRequest(DBAbstractRidList& result, DBCursor const& request, Task& task) {
  result.Clear();
  if (mStep.fields.empty() && !mStep.takesAll) return kErrorNoRelationship;
  if (!mStep.takesAll && !mIsUnrestricted && IsHidden()) return 0;
  std::vector<Keys> keys;
  for (Predicate const& predicate : mStep.predicates) {
    DBField const given(mFileUser.GetTableProxy(mStep.from).GetFieldCatalog(), predicate.given);
    DBField const wanted(mFileUser.GetTableProxy(mStep.to).GetFieldCatalog(), predicate.wanted);
    MatchKeys matchKeys(wanted);
    std::int16_t const last = mRepetition != 0 ? mRepetition : given.GetMaxRepetitions();
    for (std::int16_t repetition = mRepetition != 0 ? mRepetition : std::int16_t{1}; repetition <= last;
         ++repetition) {
      DBTempDataPtr value;
      if (request.GetData(*value, DBFieldSpec(mStep.from, predicate.given, repetition), given) == 0)
        matchKeys.Add(*value, nullptr);
    }
    matchKeys.AppendTo(keys.emplace_back(), true);
  }
  DBError const error = AddRelated(result, keys, task);
  if (!mIsUnrestricted) result.FilterByAccess(mFileUser, mStep.to);
  return error;
}

bool DBJoin::LeadsBack(DBFileUser& fileUser, HBSerialKey<5> const& from, HBSerialKey<5> const& to) {
  std::shared_ptr<DBRelationWay const> const way = DBRelationWay::Find(fileUser, from, to);
  if (!way || way->GetSteps().size() != 1 || way->GetSteps()[0].takesAll) return false;
  DBRelationWay::Step const& step = way->GetSteps()[0];
  if (step.predicates.size() * 2 != step.fields.size()) return false;
  return std::all_of(step.predicates.begin(), step.predicates.end(), [&](Predicate const& predicate) {
    DBField const wanted(fileUser, DBFieldSpec(to, predicate.wanted));
    DBField const given(fileUser, DBFieldSpec(from, predicate.given));
    return predicate.type == DBJoinPred::kJoinEqual && wanted.GetDataType() == given.GetDataType() &&
           !given.HasOptions(DBField::kGlobal) &&
           (wanted.GetDataType() != kDataText || wanted.GetIndexLanguage() == given.GetIndexLanguage());
  });
}

DBError DBJoin::FindNeighbours(DBFileUser& fileUser, HBSerialKey<5> const& from, HBSerialKey<5> const& to,
                               DBAbstractRidList& rows, DBAbstractRidList& result, Task& task,
                               bool isUnrestricted) {
  std::shared_ptr<DBRelationWay const> const way = DBRelationWay::Find(fileUser, from, to);
  if (!way || way->GetSteps().size() != 1) return kErrorNoRelationship;
  DBJoin join(fileUser, way->GetSteps()[0]);
  join.mIsUnrestricted = isUnrestricted;
  return join.Find(result, rows, task);
}

// --- One field that must be equal --------------------------------------------------------------------------

DBError DBJoin::FindEqual(DBAbstractRidList& result, DBAbstractRidList& rows, Task& task) {
  constexpr std::size_t kMostKeys = 1 << 21;  // in memory at once
  DBRecordCursor cursor(mFileUser, mStep.from);
  if (mIsUnrestricted) cursor.SetAccessFlags(DBCursor::kIgnorePrivileges | DBCursor::kHideAccessErrors);
  DBRowReader reader(cursor);
  Projection projection(*this, mStep.predicates[0], cursor, reader);
  Keys keys;
  std::vector<unistring> longValues;
  DBRowWalk walk(reader, rows);
  DBError error;
  for (std::uint64_t row = 0; error == 0 && walk.Next(row);) {
    if (projection.Read(keys, &longValues) == kErrorFileClosed) return kErrorFileClosed;
    if (keys.size() >= kMostKeys) error = FindKeys(result, keys, task);
    if (!task.Continue()) error = task.GetError();
  }
  if (error == 0) error = FindKeys(result, keys, task);
  for (unistring const& value : longValues) {
    if (error == 0) error = FindLongValue(result, value, task);
  }
  return error;
}

// What the next record needs again.
struct DBJoin::Few : DBRelationWay::Prepared {
  explicit Few(DBJoin const& join)
      : wanted(join.mFileUser.GetTableProxy(join.mStep.to).GetFieldCatalog(),
               join.mStep.predicates[0].wanted),
        given(join.mFileUser.GetTableProxy(join.mStep.from).GetFieldCatalog(),
              join.mStep.predicates[0].given),
        spec(join.mStep.from, join.mStep.predicates[0].given),
        matchKeys(wanted),
        index(Open(wanted)),
        entries(index) {}
  static HBPosition Open(DBField& field) {
    HBPosition index;
    DBFinderByIndex::Open(index, field, DBIndexTree::kByValue);
    return index;
  }
  std::uint64_t const drops = DBIndexTree::GetDropCount();
  DBField wanted;
  DBField const given;
  DBFieldSpec const spec;
  MatchKeys matchKeys;
  HBPosition index;
  DBIndexEntries entries;
  Keys keys;
  std::vector<unistring> longValues;
};

// Nearly always one record leads to a few, and the index names them: then no other lists are needed. False when
// it takes more than that; nothing is said about the result then.
bool DBJoin::FindFew(DBAbstractRidList& result, DBRecordCursor const& record) {
  DBTableProxy& table = mFileUser.GetTableProxy(mStep.to);
  // In another file its user may have other rights.
  if (&table.GetFileUser() != &mFileUser || &record.GetFileUser() != &mFileUser) return false;
  if (mStep.predicates.size() != 1 || mStep.predicates[0].type != DBJoinPred::kJoinEqual) return false;
  // The index does not have what this user's transactions have changed.
  if (table.HasHeldRows() || (!mIsUnrestricted && IsHidden())) return false;
  // Formulas of the match field may come here again, and find nothing prepared.
  std::unique_ptr<DBRelationWay::Prepared> prepared = std::move(mStep.prepared);
  if (!prepared) prepared = std::make_unique<Few>(*this);
  Few& few = static_cast<Few&>(*prepared);
  DBTempDataPtr value;
  if (few.given.GetMaxRepetitions() != 1 || record.GetData(*value, few.spec, few.given) != 0) return false;
  few.keys.clear();
  few.longValues.clear();
  few.matchKeys.Clear();
  few.matchKeys.Add(*value, &few.longValues);
  few.matchKeys.AppendTo(few.keys, false);
  if (!few.longValues.empty()) return false;
  result.Clear();
  DBAbstractRidList& all = table.GetMasterRecList();
  for (std::string const& key : few.keys) {
    if (few.entries.Find(MakeKey(key))) {
      if (!few.entries.HasAllRows()) return false;
      for (std::uint64_t const found : few.entries.GetRows()) {
        if (HBSerialKey<9> const related(found); all.IsSet(related)) result.Add(related);
      }
    } else if (!few.index.IsValid(false)) {
      return false;  // somebody has deleted the index meanwhile
    }
  }
  if (few.drops != DBIndexTree::GetDropCount()) return false;
  if (!mIsUnrestricted) result.FilterByAccess(mFileUser, mStep.to);
  mStep.prepared = std::move(prepared);
  return true;
}

DBError DBJoin::FindKeys(DBAbstractRidList& result, Keys& keys, Task& task) {
  std::sort(keys.begin(), keys.end());
  keys.erase(std::unique(keys.begin(), keys.end()), keys.end());
  DBFieldSpec const spec(mStep.to, mStep.predicates[0].wanted);
  DBTableProxy& table = mFileUser.GetTableProxy(mStep.to);
  DBField field(table.GetFieldCatalog(), spec.GetFieldKey());
  HBPosition index;
  DBError error;
  // The index does not have what this user's transactions have changed.
  DBTempRidList unindexed(mFileUser);
  bool hasUnindexed = table.GetHeldRows(unindexed);
  std::uint64_t const drops = DBIndexTree::GetDropCount();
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
    if (drops != DBIndexTree::GetDropCount()) return FindKeys(result, keys, task);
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
  DBFieldSpec const spec(mStep.to, mStep.predicates[0].wanted);
  DBTableProxy& table = mFileUser.GetTableProxy(mStep.to);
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
  DBRecordCursor cursor(mFileUser, mStep.from);
  if (mIsUnrestricted) cursor.SetAccessFlags(DBCursor::kIgnorePrivileges | DBCursor::kHideAccessErrors);
  DBRowReader reader(cursor);
  std::vector<std::unique_ptr<Projection>> projections;
  for (Predicate const& predicate : mStep.predicates)
    projections.push_back(std::make_unique<Projection>(*this, predicate, cursor, reader));
  std::vector<Keys> keys(mStep.predicates.size());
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
  DBRelationWay::Step step;
  step.to = table;
  DBTableProxy& proxy = fileUser.GetTableProxy(table);
  for (DBJoinPred const& predicate : predicates) {
    DBField const wanted(proxy.GetFieldCatalog(), predicate.GetLeftField());
    if (wanted.GetDataType() == kDataNone) return kErrorNoField;
    if (wanted.GetAccessLevel() == DBField::kNoAccess) return kErrorAccessDenied;
    if (predicate.GetType() < DBJoinPred::kJoinCartesian && !wanted.HasOptions(DBField::kGlobal))
      step.predicates.push_back({predicate.GetType(), predicate.GetLeftField(), predicate.GetRightField()});
  }
  Task task(kJoinTask, Task::kCancellable, 0, 0);
  task.Begin();
  DBJoin join(fileUser, step);
  std::vector<Keys> keys(step.predicates.size());
  HBPosition fields;
  HBPosition values;
  DBError error;
  for (HBKey<255> row; error == 0 && projected.GetNext(row) != HBPosition::kNoNode;) {
    if (!fields.GetAnchor(projected, row)) continue;
    for (std::size_t i = 0; i < keys.size(); ++i) {
      keys[i].clear();
      if (!values.GetAnchor(fields, step.predicates[i].given)) continue;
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
  related.Copy(mFileUser.GetTableProxy(mStep.to).GetMasterRecList());
  for (std::size_t i = 0; i < keys.size() && !related.IsClear(); ++i) {
    DBTempRidList fewer(mFileUser);
    if (DBError const error = FindPredicate(fewer, related, mStep.predicates[i], keys[i], task); error != 0)
      return error;
    related.Take(fewer);
  }
  result.OrRids(related);
  return 0;
}

// Any value of the row will do, but a row that shall differ must differ from all of them.
DBError DBJoin::FindPredicate(DBAbstractRidList& result, DBAbstractRidList& base, Predicate const& predicate,
                              Keys const& keys, Task& task) {
  DBFieldSpec const spec(mStep.to, predicate.wanted);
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
