#include <algorithm>
#include <optional>

#include "DBError.h"
#include "DBFieldCatalog.h"
#include "DBFileUser.h"
#include "DBIndexRange.h"
#include "DBIndexTree.h"
#include "DBKeys.h"
#include "DBMetaTree.h"
#include "DBRecordCursor.h"
#include "DBRelatedSet.h"
#include "DBRelation.h"
#include "DBSession.h"
#include "DBTableAlias.h"
#include "DBTableProxy.h"
#include "DBTaskKind.h"
#include "DBTransaction.h"
#include "support/Collation.h"
#include "support/Task.h"
#include "support/TextIterator.h"
#include "support/Thread.h"
#include "vaultine/index/DBIndexKeys.h"
#include "vaultine/index/NeedsIndex.h"
#include "vaultine/records/DBCursorValues.h"
#include "vaultine/records/DBDependents.h"
#include "vaultine/records/DBRowReader.h"
#include "vaultine/records/DBUniqueValues.h"
#include "vaultine/records/FirstRecord.h"

namespace Velmar {

namespace {

bool TakesEqual(DBJoinPred const& predicate) noexcept { return predicate.HasEquality(); }

// One field by which records are related, as one of them has it.
class MatchValue {
public:
  MatchValue(DBRecordCursor const& record, HBSerialKey<5> const& field)
      : mField(record.GetTableProxy().GetFieldCatalog(), field), mSpec(record.GetTableAliasKey(), field) {}

  DBError Read(DBRecordCursor const& record) { return record.GetData(mValue, mSpec, mField); }
  // A number or date in a text means what it did for whom who has written it, whatever the language of the text's file.
  void ReadAs(Locale const& locale) { mValue.SetLocale(locale); }
  DBError Write(DBRecordCursor& record, DBTransaction& transaction, DBData const& value) const {
    DBTempDataPtr copy;
    *copy = value;
    return record.PutData(transaction, *copy, mSpec, mField);
  }
  DBData const& GetValue() const noexcept { return mValue; }
  DBField const& GetField() const noexcept { return mField; }
  DBFieldSpec const& GetSpec() const noexcept { return mSpec; }
  bool IsEmpty() const { return mValue.IsEmpty(); }
  DBError Refuse(DBRecordCursor const& record) const {
    return DBFieldError(kErrorBadMatchValue, record.GetAliasFileUser(), mSpec);
  }

private:
  DBField const mField;
  DBFieldSpec const mSpec;
  DBData mValue;
};

}  // namespace

DBError DBRecordCursor::GetRelated(HBSerialKey<5> const& table, std::unique_ptr<DBCursor>& related) const {
  // Calculations of two tables may need each other.
  if (Thread::OutOfStack()) return kErrorTooDeep;
  DBError error;
  std::shared_ptr<DBRelatedSet> const set = DBRelatedSet::Create(*this, table, 0, &error);
  if (error == 0) {
    related = std::make_unique<DBRecordCursor>(set);
    // What they calculate may come from a file that isn't open, and then isn't entered.
    related->SetAccessFlags(mFlags & kEvaluatingDependents);
  }
  if (error == kErrorWorkDeferred) {
    // Nobody else holds the set until the caller asks again, who may go through all records on a screen before.
    constexpr std::size_t kMostOnScreen = 1000;
    if (!mStored) mStored = std::make_unique<StoredRow>();
    std::erase(mStored->awaited, set);
    if (mStored->awaited.size() == kMostOnScreen) mStored->awaited.erase(mStored->awaited.begin());
    mStored->awaited.push_back(set);
  }
  return error;
}

// --- Looking up --------------------------------------------------------------------------------------------

namespace {

// A value by which a record is looked up, as an index files it. Keys of long texts are cut: where they are the same, the
// texts decide.
struct Entry {
  HBKey<255> key = KNull;
  unistring text = {};
  HBSerialKey<9> row = {};
};

int Compare(Entry const& a, Entry const& b, DBField const& field) {
  int const order = a.key.Compare(b.key);
  return order != 0 || a.text.empty() || b.text.empty()
             ? order
             : CompareCollation(field.GetIndexLanguage(), a.text, b.text);
}

// Each value of a field has one, which is a line of its text.
void AddEntries(std::vector<Entry>& entries, DBIndexKeys& keys, DBData const& value, DBField const& field,
                HBSerialKey<9> const& row) {
  constexpr std::size_t kSurelyWhole = 20;
  if (value.IsEmpty()) return;
  keys.Clear();
  keys.Add(value);
  keys.Any([&](std::string_view bytes) {
    HBKey<255> const key(bytes.data(), static_cast<std::int32_t>(bytes.size()));
    if (key < DBMetaTree::KInvalidEntry && !DBUniqueValues::IsCut(field, key))
      entries.push_back({key, {}, row});
    return false;
  });
  if (field.GetDataType() != kDataText) return;
  for (TextIterator values(value.GetAsText().View(), value.GetLocale()); values.GetNextValue();) {
    if (values.GetValueView().size() <= kSurelyWhole) continue;
    Entry entry{KNull, values.GetValue(), row};
    DBMetaTree::MakeIndexKey(entry.key, values, field, true);
    if (DBUniqueValues::IsCut(field, entry.key)) entries.push_back(std::move(entry));
  }
}

// Those of one repetition where the field has it, and else of all.
DBError AddEntries(std::vector<Entry>& entries, DBIndexKeys& keys, DBRecordCursor const& record,
                   HBSerialKey<5> const& given, std::int16_t repetition, DBField const& wanted) {
  DBField const field(record.GetTableProxy().GetFieldCatalog(), given);
  bool const isOne = repetition != 0 && repetition <= field.GetMaxRepetitions();
  int const last = isOne ? repetition : field.GetMaxRepetitions();
  DBTempDataPtr value;
  for (int i = isOne ? repetition : 1; i <= last; ++i) {
    DBFieldSpec const spec(record.GetTableAliasKey(), given, static_cast<std::int16_t>(i));
    if (DBError const error = record.GetData(*value, spec, field); error != 0) return error;
    AddEntries(entries, keys, *value, wanted, {});
  }
  return 0;
}

// An index has records as they were before the user's transactions changed them, and only the first letters of long texts.
// These are the entries that they are to have.
std::vector<Entry> MakeEntries(DBRecordCursor& record, DBAbstractRidList& rows, DBField const& field) {
  std::vector<Entry> entries;
  DBIndexKeys keys(field, 1 << DBIndexTree::kByValue, field.GetFileUser().GetLocale());
  DBFieldSpec spec(record.GetTableAliasKey(), field.GetKey());
  DBTempDataPtr value;
  DBRidListIter iterator(rows);
  for (HBSerialKey<9> row; iterator.NextRid(row);) {
    record.Set(row);
    for (int repetition = 1; repetition <= field.GetMaxRepetitions(); ++repetition) {
      spec.SetRepetition(static_cast<std::int16_t>(repetition));
      if (record.GetData(*value, spec, field) == 0) AddEntries(entries, keys, *value, field, row);
    }
  }
  return entries;
}

bool Satisfies(DBJoinPred::Type type, int order) noexcept {
  switch (type) {
    case DBJoinPred::kJoinEqual:
      return order == 0;
    case DBJoinPred::kJoinLessThan:
      return order < 0;
    case DBJoinPred::kJoinLessOrEqual:
      return order <= 0;
    case DBJoinPred::kJoinGreaterThan:
      return order > 0;
    default:
      return order >= 0;
  }
}

// What has no value would come before all others in an index, but isn't related to any.
bool IsBelow(DBJoinPred::Type type) noexcept {
  return type == DBJoinPred::kJoinLessThan || type == DBJoinPred::kJoinLessOrEqual;
}

// Walks an index from a value on until one of the stored candidates has an entry, or one of the others is nearer. Of several records
// with the same value it is the first.
DBError FindNearest(HBPosition& index, Entry const& from, bool upwards, DBAbstractRidList& stored,
                    std::vector<Entry> const& others, DBRecordCursor& record, DBField const& field,
                    HBSerialKey<9>& row) {
  auto const isBehind = [&](Entry const& a, Entry const& b) {
    int const order = Compare(a, b, field);
    return upwards ? order > 0 : order < 0;
  };
  std::optional<Entry> nearest;
  auto const isNearer = [&](Entry const& a, Entry const& b) {
    return isBehind(b, a) || (!isBehind(a, b) && a.row.GetValue() < b.row.GetValue());
  };
  auto const take = [&](std::vector<Entry> const& entries) {
    for (Entry const& entry : entries) {
      if (isBehind(entry, from) && (!nearest || isNearer(entry, *nearest))) nearest = entry;
    }
  };
  take(others);
  HBKey<255> key(from.key);
  index.Get(key);
  for (bool isFound = false;
       !isFound && (upwards ? index.GetNext(key) : index.GetPrev(key)) != HBPosition::kNoNode;) {
    if (!(DBMetaTree::KNullEntry < key && key < DBMetaTree::KInvalidEntry)) break;
    if (nearest && (upwards ? nearest->key < key : key < nearest->key)) break;
    DBRidList rows(index, key, false);
    DBTempRidList both(record.GetRecordFileUser());
    both.AndRids(rows, stored);
    if (DBUniqueValues::IsCut(field, key)) {
      take(MakeEntries(record, both, field));
      isFound = !both.IsClear();
    } else if (DBRidListIter first(both); first.GetFirstRid(row)) {
      take({{key, {}, row}});
      isFound = true;
    }
    index.Get(key);
  }
  if (!nearest) return kErrorNoMatch;
  row = nearest->row;
  return 0;
}

// What one match field asks of the records that are looked up.
struct LookupCondition {
  DBField& field;
  DBJoinPred::Type type;
  std::vector<Entry> sought;

  // Who has to differ must do so from each value.
  bool MustDiffer() const noexcept { return type == DBJoinPred::kJoinNotEqual; }
  DBJoinPred::Type GetIndexType() const noexcept { return MustDiffer() ? DBJoinPred::kJoinEqual : type; }
  Entry const& GetLast() const {
    return *std::max_element(sought.begin(), sought.end(),
                             [&](Entry const& a, Entry const& b) { return Compare(a, b, field) < 0; });
  }
};

// The records that may be looked up: all that the user may see, and then those that satisfy one condition after the other.
class LookupCandidates {
public:
  LookupCandidates(DBFileUser& fileUser, HBSerialKey<5> const& table)
      : mProxy(fileUser.GetTableProxy(table)),
        mOwner(mProxy.GetFileUser()),
        mRecord(fileUser, table),
        mRows(mOwner) {
    mRows.Copy(mProxy.GetMasterRecList());
    mRows.FilterByAccess(mOwner, mProxy.GetTableKey());
  }

  // If none satisfies the condition, the one with the nearest value is looked for, and ends the search.
  DBError Narrow(LookupCondition const& condition, bool upwards, std::optional<HBSerialKey<9>>& nearest) {
    // Where others change the index all the time, the records themselves tell at last.
    for (int readings = 1;; ++readings) {
      bool readsRows = readings > DBIndexTree::kMostReadings || DBIndexTree::IsLate(condition.field);
      HBPosition index;
      std::uint64_t const drops = DBIndexTree::GetDropCount();
      auto const isLost = [&] { return !readsRows && drops != DBIndexTree::GetDropCount(); };
      DBError error = DBIndexTree::Open(index, condition.field, DBIndexTree::kByValue);
      bool const hasNone = IsIndexOutOfReach(error) || error == kErrorCannotIndex;
      readsRows = readsRows || hasNone;
      if (error != 0 && !hasNone) return error == kErrorNoIndex ? DBError(kErrorNoMatch) : error;
      DBTempRidList apart(mOwner);
      if (readsRows) {
        apart.Copy(mRows);
      } else {
        FindApart(apart, index, condition);
      }
      DBTempRidList stored(mOwner);
      stored.DiffRids(mRows, apart);
      std::vector<Entry> const entries = MakeEntries(mRecord, apart, condition.field);
      DBTempRidList matching(mOwner);
      error = FindMatching(matching, index, condition, stored, entries);
      if (error != 0) return error;
      if (isLost()) continue;
      if (!matching.IsClear()) {
        mRows.Copy(matching);
        return 0;
      }
      HBSerialKey<9> row;
      error =
          FindNearest(index, condition.GetLast(), upwards, stored, entries, mRecord, condition.field, row);
      if (isLost()) continue;
      if (error == 0) nearest = row;
      return error;
    }
  }

private:
  // Those of which the index doesn't tell what they have.
  void FindApart(DBTempRidList& apart, HBPosition& index, LookupCondition const& condition) {
    mProxy.GetHeldRows(apart);
    for (Entry const& one : condition.sought) {
      if (DBRidList alike(false); !one.text.empty() && alike.Initialize(index, one.key, false))
        apart.OrRids(alike);
    }
    apart.AndRids(mRows);
  }

  DBError FindMatching(DBTempRidList& matching, HBPosition& index, LookupCondition const& condition,
                       DBTempRidList& stored, std::vector<Entry> const& entries) {
    DBJoinPred::Type const type = condition.GetIndexType();
    DBIndexRange range;
    range.SetRangeEnds(type);
    range.SetIncludeBeginEnd(range.GetIncludeBegin() && !IsBelow(type), range.GetIncludeEnd());
    for (Entry const& one : condition.sought) {
      range.SetBeginKey(one.key);
      range.SetEndKey(one.key);
      DBTempRidList found(mOwner);
      if (DBError const error = range.Find(index, found, stored, mTask); error != 0) return error;
      matching.OrRids(found);
    }
    matching.AndRids(stored);
    for (Entry const& entry : entries) {
      if (std::any_of(condition.sought.begin(), condition.sought.end(), [&](Entry const& one) {
            return Satisfies(type, Compare(entry, one, condition.field));
          }))
        matching.Add(entry.row);
    }
    if (condition.MustDiffer()) {
      DBTempRidList others(mOwner);
      others.DiffRids(mRows, matching);
      matching.Take(others);
    }
    return 0;
  }

  DBTableProxy& mProxy;
  DBFileUser& mOwner;
  DBRecordCursor mRecord;
  DBTempRidList mRows;
  Task mTask{kFinding, Task::kCancellable, 0, 0};
};

}  // namespace

// The match fields are tried one after the other. The nearest value is looked for in the first one that no
// record matches, among those that match the fields before it.
DBError DBRecordCursor::FindLookupRow(HBSerialKey<5> const& table, std::int16_t repetition, LookupType lookup,
                                      HBSerialKey<9>& row) const {
  if (Thread::OutOfStack()) return kErrorTooDeep;
  DBError error;
  std::shared_ptr<DBRelatedSet> const set = DBRelatedSet::Create(*this, table, repetition, &error);
  if (error != 0) return error;
  DBRecordCursor first(set);
  error = GoToFirst(first);
  if (error != 0) return error;
  if (first.IsValidRowKey()) {
    row = first.GetRowKey();
    return 0;
  }
  if (lookup != kLookupLower && lookup != kLookupHigher) return kErrorNoMatch;
  DBRelation relation(mAliasFileUser->GetRelationCatalog(), KUnknown);
  bool fromLeft = true;
  if (!relation.SetAtLast(mTable, table, fromLeft)) return kErrorNoRelationship;
  std::unique_ptr<DBCursor> source = MakeCursor();
  if (HBSerialKey<5> const& neighbour = relation.GetRelatedTable(!fromLeft); !(neighbour == mTable)) {
    std::shared_ptr<DBRelatedSet> const between = DBRelatedSet::Create(*this, neighbour, repetition, &error);
    if (error != 0) return error;
    source = std::make_unique<DBRecordCursor>(between);
    error = GoToFirst(*source);
    if (error != 0) return error;
    if (!source->IsValidRowKey()) return kErrorNoMatch;
    repetition = 0;
  }
  DBFieldCatalog& fields = mAliasFileUser->GetTableProxy(table).GetFieldCatalog();
  LookupCandidates candidates(*mAliasFileUser, table);
  for (auto const& [number, predicate] : relation.GetJoinPredicates()) {
    if (predicate.GetType() >= DBJoinPred::kJoinCartesian) continue;
    DBField wanted(fields, predicate.GetRelatedField(fromLeft));
    LookupCondition condition{
        wanted, fromLeft ? DBJoinPred::TransposeType(predicate.GetType()) : predicate.GetType(), {}};
    DBIndexKeys keys(wanted, 1 << DBIndexTree::kByValue, source->GetRecordFileUser().GetLocale());
    error = AddEntries(condition.sought, keys, static_cast<DBRecordCursor const&>(*source),
                       predicate.GetRelatedField(!fromLeft), repetition, wanted);
    if (error != 0 || condition.sought.empty()) return kErrorNoMatch;
    std::optional<HBSerialKey<9>> nearest;
    error = candidates.Narrow(condition, lookup == kLookupHigher, nearest);
    if (nearest) row = *nearest;
    if (error != 0 || nearest) return error;
  }
  return kErrorNoMatch;
}

// --- New related records -----------------------------------------------------------------------------------

// Gives a new record, and those on the way to it, the values by which they are related to the record where
// the way begins. That one's own values win; where it has none, it gets those of the new record.
class DBRecordCursor::Linker {
public:
  // The first value of the new record, and the locale in which it was typed.
  Linker(DBTransaction& transaction, DBRecordCursor& origin, DBFieldSpec const& typed, Locale const& locale)
      : mTransaction(transaction), mOrigin(origin), mTyped(typed), mLocale(locale) {}

  DBError Link(DBRecordCursor& made) {
    DBFileUser& fileUser = mOrigin.GetAliasFileUser();
    DBRelation relation(fileUser.GetRelationCatalog(), KUnknown);
    bool fromLeft = true;
    if (!relation.SetAtLast(mOrigin.GetTableAliasKey(), made.GetTableAliasKey(), fromLeft))
      return kErrorNoRelationship;
    HBSerialKey<5> const neighbour = relation.GetRelatedTable(!fromLeft);
    if (neighbour == mOrigin.GetTableAliasKey()) {
      DBError error = RequireValues(made, relation, fromLeft);
      bool created = false;
      if (error == 0) error = EnsurePartner(mOrigin, made, relation, fromLeft, false, false, created);
      return error != 0 ? error : CopyMatchFields(mOrigin, made, relation, fromLeft);
    }
    DBError error;
    std::shared_ptr<DBRelatedSet> const set = DBRelatedSet::Create(mOrigin, neighbour, 0, &error);
    if (error != 0) return error;
    DBRecordCursor partner(set);
    error = GoToFirst(partner);
    if (error != 0) return error;
    bool const hasNone = !partner.IsValidRowKey();
    bool created = false;
    error = EnsurePartner(partner, made, relation, fromLeft, set->CanCreateRelated(), hasNone, created);
    if (error == 0 && created) error = Link(partner);
    return error != 0 ? error : CopyMatchFields(partner, made, relation, fromLeft);
  }

  // When the new record is refused, those on the way to it go, too, and what was empty before is so again.
  void TakeBack() {
    for (auto made = mMade.rbegin(); made != mMade.rend(); ++made)
      static_cast<void>(mTransaction.RemoveRow(*made));
    for (auto written = mWritten.rbegin(); written != mWritten.rend(); ++written) {
      auto& [record, field, isOfRecord, isHeldForIt] = *written;
      if (isHeldForIt) {
        static_cast<void>(mTransaction.RemoveRow(record));
      } else if (MatchValue(record, field).Write(record, mTransaction, DBData()) != 0 && isOfRecord) {
        Empty(record, field);
      }
    }
  }

private:
  // A field of a record that was there before.
  struct Written {
    DBRecordCursor record;
    HBSerialKey<5> field;
    bool isOfRecord;  // rather than of the table
    bool isHeldForIt;
  };

  // Without its host nobody can write there any more.
  static void Empty(DBRecordCursor const& record, HBSerialKey<5> const& field) {
    DBHeldRow* const held = record.GetTableProxy().FindWorkingValues(record.GetRowKey());
    if (!held) return;
    DBTempDataPtr none;
    DBDependents::PutBack(record, *held, DBFieldSpec(KUnknown, field), *none, kDataText);
    DBDependents::LeaveToCommit(*held);
  }

  // Between the two of them. Otherwise the new record is refused, and its values must not be in the other one by then.
  DBError RequireValues(DBRecordCursor const& made, DBRelation const& relation, bool fromLeft) const {
    auto const isMissing = [](DBRecordCursor const& record, MatchValue& value) {
      return value.Read(record) == 0 && value.IsEmpty();  // who writes finds out about errors
    };
    for (auto const& [number, predicate] : relation.GetJoinPredicates()) {
      if (predicate.GetType() >= DBJoinPred::kJoinCartesian) continue;
      MatchValue own(made, predicate.GetRelatedField(fromLeft));
      if (!isMissing(made, own)) continue;
      if (!TakesEqual(predicate)) return own.Refuse(made);
      MatchValue other(mOrigin, predicate.GetRelatedField(!fromLeft));
      if (isMissing(mOrigin, other)) return other.Refuse(mOrigin);
    }
    return 0;
  }

  // As a number or date of the other one, which the text's own file would read otherwise.
  bool IsForeignText(MatchValue const& own, MatchValue const& other) const {
    return own.GetSpec() == mTyped && own.GetField().GetDataType() == kDataText &&
           other.GetField().GetDataType() != kDataText &&
           !mLocale.Equivalent(own.GetField().GetFileUser().GetLocale());
  }

  DBError EnsurePartner(DBRecordCursor& partner, DBRecordCursor& made, DBRelation const& relation,
                        bool fromLeft, bool mayCreate, bool hasNone, bool& created) {
    bool hasWritten = false;
    for (auto const& [number, predicate] : relation.GetJoinPredicates()) {
      if (predicate.GetType() >= DBJoinPred::kJoinCartesian && !hasNone) continue;
      bool const takesEqual = TakesEqual(predicate);
      MatchValue own(made, predicate.GetRelatedField(fromLeft));
      MatchValue other(partner, predicate.GetRelatedField(!fromLeft));
      if (own.Read(made) != 0) return kErrorCannotCreateRelated;
      bool hasOther = !hasNone && other.Read(partner) == 0 && !other.IsEmpty();
      // A record on the way that leads to another one stays as it is, and the new one gets its own.
      if (!own.IsEmpty() && hasOther && takesEqual && !hasWritten && &partner != &mOrigin) hasNone = true;
      if (hasNone && !created) {
        if (!mayCreate) return kErrorCannotCreateRelated;
        if (DBError const error = partner.Create(mTransaction); error != 0) return error;
        mMade.push_back(partner);
        created = true;
      }
      if (created) hasOther = other.Read(partner) == 0 && !other.IsEmpty();
      if (own.IsEmpty() || !takesEqual) continue;
      if (hasOther) {
        mIsMatched = true;
        continue;
      }
      if (!created) {
        if (DBError const loss = GetLoss(partner.GetRecordFileUser()); loss != 0)
          return loss;  // it may have one
        bool const isOfRecord = !other.GetField().HasOptions(DBField::kGlobal);
        mWritten.push_back({partner, predicate.GetRelatedField(!fromLeft), isOfRecord,
                            isOfRecord && !mTransaction.IsHeld(partner)});
      }
      if (IsForeignText(own, other)) own.ReadAs(mLocale);
      if (DBError const error = other.Write(partner, mTransaction, own.GetValue()); error != 0) return error;
      hasWritten = true;
    }
    return 0;
  }

  // The new record's value may be another one than its partner's, where they are related by a range.
  static bool IsWithinRange(MatchValue const& own, MatchValue const& other, DBJoinPred::Type type) {
    if (type == DBJoinPred::kJoinEqual || own.IsEmpty()) return false;
    DBField const& field = own.GetField();
    Locale const locale = field.GetFileUser().GetLocale();
    DBIndexKeys keys(field, 1 << DBIndexTree::kByValue, locale);
    DBTempDataPtr limit;
    *limit = other.GetValue();
    limit->Translate(&field.GetFileUser(), field.GetDataType(), locale);
    std::vector<Entry> values;
    std::vector<Entry> limits;
    AddEntries(values, keys, own.GetValue(), field, {});
    AddEntries(limits, keys, *limit, field, {});
    return !values.empty() && !limits.empty() && Satisfies(type, Compare(values[0], limits[0], field));
  }

  DBError CopyMatchFields(DBRecordCursor& partner, DBRecordCursor& made, DBRelation const& relation,
                          bool fromLeft) {
    for (auto const& [number, predicate] : relation.GetJoinPredicates()) {
      if (predicate.GetType() == DBJoinPred::kJoinCartesian) continue;
      MatchValue own(made, predicate.GetRelatedField(fromLeft));
      if (DBError const error = own.Read(made); error != 0) return error;
      MatchValue other(partner, predicate.GetRelatedField(!fromLeft));
      bool const isWrittenAnew = !mIsMatched && IsForeignText(own, other);
      if (!own.IsEmpty() && !mIsMatched && !isWrittenAnew) continue;
      if (!TakesEqual(predicate)) {
        if (own.IsEmpty()) return own.Refuse(made);
        continue;
      }
      if (other.Read(partner) != 0 || other.IsEmpty()) return other.Refuse(partner);
      DBJoinPred::Type const type =
          fromLeft ? DBJoinPred::TransposeType(predicate.GetType()) : predicate.GetType();
      if (!isWrittenAnew && IsWithinRange(own, other, type)) continue;
      DBError const error = own.Write(made, mTransaction, other.GetValue());
      if (error != 0) return error.GetCode() >= 500 && error.GetCode() <= 511 ? other.Refuse(partner) : error;
    }
    return 0;
  }

  DBTransaction& mTransaction;
  DBRecordCursor& mOrigin;
  DBFieldSpec const mTyped;
  Locale const mLocale;
  bool mIsMatched = false;
  std::vector<DBRecordCursor> mMade;
  std::vector<Written> mWritten;
};

// Behind the last record of a related set, where the relationship lets users make records.
DBError DBRecordCursor::PutIntoNewRecord(DBTransaction& transaction, DBData& value, DBFieldSpec const& spec,
                                         DBField const& field, InteractiveErrorHandler* handler,
                                         bool validate) {
  auto const set = std::dynamic_pointer_cast<DBRelatedSet>(mRowSet);
  // Nobody has typed what follows from a global value.
  if (!set || HasAccessFlag(kEvaluatingDependents) || !set->CanCreateRelated()) return kErrorNoRecord;
  DBError error = Create(transaction, nullptr, true);
  if (error != 0) return error;
  HBSerialKey<9> const made = mRow.GetKey();
  DBRecordCursor parent(static_cast<DBRecordCursor const&>(set->GetParent()));
  bool const isText = value.GetNativeType() == kDataText;
  Locale const locale = isText ? value.GetLocale() : GetRecordFileUser().GetLocale();
  error = PutData(transaction, value, spec, field, handler, validate);
  auto const goBack = [&] {  // whoever hears of a value may have taken the cursor elsewhere
    SetRelatedSet(set);
    Set(made);
  };
  goBack();
  if (error == 0) {
    DBRecordCursor own(*this);
    DBFieldSpec const typed(GetTableAliasKey(), spec.GetFieldKey(), spec.GetRepetition());
    Linker linker(transaction, parent, typed, locale);
    error = linker.Link(own);
    if (error != 0) linker.TakeBack();
    goBack();
  }
  if (error != 0) {
    // A match field that can't be read any more isn't one without a value.
    DBError loss = GetLoss(GetRecordFileUser());
    if (loss == 0) loss = GetLoss(set->GetFileUser());
    if (loss != 0) error = loss;
    static_cast<void>(transaction.RemoveRow(*this));
    GetEnd();
  }
  return error;
}

DBError DBCursorValues::GetShownRelated(DBRecordCursor const& cursor, HBSerialKey<5> const& table,
                                        std::unique_ptr<DBCursor>& related) {
  if (DBError const error = cursor.GetRelated(table, related); error != 0) return error;
  bool const isOfFormula =
      cursor.GetAccessFlags() & (DBCursor::kEvaluating | DBCursor::kEvaluatingDependents);
  if (isOfFormula || !cursor.mStored || !cursor.GetAliasFileUser().HasSession()) return GoToFirst(*related);
  for (DBRecordCursor::StoredRow::Written const& written : cursor.mStored->written) {
    if (!(written.parent == cursor.GetRowKey() && written.table == table)) continue;
    bool isOver = true;
    cursor.GetAliasFileUser().GetSession().GetTransactionList().ForEach([&](DBTransaction const* open) {
      isOver = open->GetId() != written.transaction;
      return isOver;
    });
    if (!isOver && related->GetRowSet()->HasRow(written.row)) {
      related->Set(written.row);
      return 0;
    }
  }
  return GoToFirst(*related);
}

void DBCursorValues::NoteWritten(DBRecordCursor const& cursor, DBTransaction const& transaction,
                                 HBSerialKey<5> const& table, HBSerialKey<9> const& row) {
  if (!cursor.mStored) cursor.mStored = std::make_unique<DBRecordCursor::StoredRow>();
  auto& written = cursor.mStored->written;
  std::erase_if(written, [&](auto const& former) {
    return former.table == table || !(former.parent == cursor.GetRowKey());
  });
  written.push_back({cursor.GetRowKey(), table, row, transaction.GetId()});
}

// Into the first related record. When there is none it is made.
DBError DBRecordCursor::PutRelatedData(DBTransaction& transaction, DBData& value, DBFieldSpec const& spec,
                                       DBField const& field, InteractiveErrorHandler* handler,
                                       bool validate) {
  std::unique_ptr<DBCursor> related;
  DBError const error = DBCursorValues::GetShownRelated(*this, spec.GetTableKey(), related);
  if (error != 0) return error;
  // Whoever hears of the value reads it there.
  if (related->IsValidRowKey())
    DBCursorValues::NoteWritten(*this, transaction, spec.GetTableKey(), related->GetRowKey());
  return related->PutData(transaction, value, spec, field, handler, validate);
}

}  // namespace Velmar
