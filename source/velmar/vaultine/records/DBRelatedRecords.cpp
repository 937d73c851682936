#include "DBFieldCatalog.h"
#include "DBFileUser.h"
#include "DBIndexRange.h"
#include "DBIndexTree.h"
#include "DBKeys.h"
#include "DBMetaTree.h"
#include "DBRecordCursor.h"
#include "DBRelatedSet.h"
#include "DBRelation.h"
#include "DBTableAlias.h"
#include "DBTableProxy.h"
#include "DBTransaction.h"
#include "support/Task.h"
#include "support/Thread.h"

namespace Velmar {

namespace {

bool TakesEqual(DBJoinPred const& predicate) noexcept { return predicate.HasEquality(); }

// One field by which records are related, as one of them has it.
class MatchValue {
public:
  MatchValue(DBRecordCursor const& record, HBSerialKey<5> const& field)
      : mField(record.GetTableProxy().GetFieldCatalog(), field), mSpec(record.GetTableAliasKey(), field) {}

  DBError Read(DBRecordCursor const& record) { return record.GetData(mValue, mSpec, mField); }
  DBError Write(DBRecordCursor& record, DBTransaction& transaction, DBData const& value) const {
    DBTempDataPtr copy;
    *copy = value;
    return record.PutData(transaction, *copy, mSpec, mField);
  }
  DBData const& GetValue() const noexcept { return mValue; }
  bool IsEmpty() const { return mValue.IsEmpty(); }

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
  std::shared_ptr<DBRecordSet> const set = DBRelatedSet::Create(*this, table, 0, &error);
  if (error == 0) related = std::make_unique<DBRecordCursor>(set);
  return error;
}

// --- Looking up --------------------------------------------------------------------------------------------

namespace {

// Walks an index from a key on until one of the candidates has an entry.
DBError FindNearest(DBFileUser const& fileUser, HBPosition& index, HBAbstractKey const& from, bool upwards,
                    DBAbstractRidList& candidates, HBSerialKey<9>& row) {
  HBKey<255> key(from);
  index.Get(key);
  while ((upwards ? index.GetNext(key) : index.GetPrev(key)) != HBPosition::kNoNode) {
    if (!upwards && !(DBMetaTree::KNullEntry < key)) break;
    if (upwards && !(key < DBMetaTree::KInvalidEntry)) break;
    DBRidList rows(index, key, false);
    DBTempRidList both(fileUser);
    both.AndRids(rows, candidates);
    if (DBRidListIter first(both); first.GetFirstRid(row)) return 0;
    index.Get(key);
  }
  return kErrorNoMatch;
}

}  // namespace

// The match fields are tried one after the other. The nearest value is looked for in the first one that no
// record matches, among those that match the fields before it.
DBError DBRecordCursor::FindLookupRow(HBSerialKey<5> const& table, std::int16_t repetition, LookupType type,
                                      HBSerialKey<9>& row) const {
  if (Thread::OutOfStack()) return kErrorTooDeep;
  DBError error;
  std::shared_ptr<DBRelatedSet> const set = DBRelatedSet::Create(*this, table, repetition, &error);
  if (error != 0) return error;
  if (DBRow first; set->GetRowIdList().GetRidAbsolute(1, first)) {
    row = first.GetKey();
    return 0;
  }
  if (type != kLookupLower && type != kLookupHigher) return kErrorNoMatch;
  DBRelation relation(mAliasFileUser->GetRelationCatalog(), KUnknown);
  bool fromLeft = true;
  if (!relation.SetAtLast(mTable, table, fromLeft)) return kErrorNoRelationship;
  std::unique_ptr<DBCursor> source = MakeCursor();
  if (HBSerialKey<5> const& neighbour = relation.GetRelatedTable(!fromLeft); !(neighbour == mTable)) {
    error = GetRelated(neighbour, source);
    if (error != 0) return error;
    if (!source->GetNext()) return kErrorNoMatch;
  }
  DBTableProxy& proxy = mAliasFileUser->GetTableProxy(table);
  DBFileUser& owner = proxy.GetFileUser();
  DBTempRidList candidates(owner);
  candidates.Copy(proxy.GetMasterRecList());
  candidates.FilterByAccess(owner, proxy.GetTableKey());
  Task task(137, Task::kCancellable, 0, 0);
  for (auto const& [number, predicate] : relation.GetJoinPredicates()) {
    if (predicate.GetType() >= DBJoinPred::kJoinCartesian) continue;
    MatchValue given(static_cast<DBRecordCursor const&>(*source), predicate.GetRelatedField(!fromLeft));
    DBField wanted(proxy.GetFieldCatalog(), predicate.GetRelatedField(fromLeft));
    if (given.Read(static_cast<DBRecordCursor const&>(*source)) != 0 || given.IsEmpty()) return kErrorNoMatch;
    HBKey<220> key;
    DBMetaTree::MakeIndexKey(key, given.GetValue(), wanted);
    HBPosition index;
    std::uint64_t const drops = DBIndexTree::GetDropCount();
    error = DBIndexTree::Open(index, wanted, DBIndexTree::kByValue);
    if (error != 0) return error == kErrorNoIndex ? DBError(kErrorNoMatch) : error;
    DBIndexRange range;
    range.SetRangeEnds(fromLeft ? DBJoinPred::TransposeType(predicate.GetType()) : predicate.GetType());
    range.SetBeginKey(key);
    range.SetEndKey(key);
    DBTempRidList matching(owner);
    error = range.Find(index, matching, candidates, task);
    if (error != 0) return error;
    if (drops != DBIndexTree::GetDropCount()) return FindLookupRow(table, repetition, type, row);
    matching.AndRids(candidates);
    if (matching.IsClear()) return FindNearest(owner, index, key, type == kLookupHigher, candidates, row);
    candidates.Copy(matching);
  }
  return kErrorNoMatch;
}

// --- New related records -----------------------------------------------------------------------------------

// Gives a new record, and those on the way to it, the values by which they are related to the record where
// the way begins. That one's own values win; where it has none, it gets those of the new record.
class DBRecordCursor::Linker {
public:
  Linker(DBTransaction& transaction, DBRecordCursor& origin) : mTransaction(transaction), mOrigin(origin) {}

  DBError Link(DBRecordCursor& made) {
    DBFileUser& fileUser = mOrigin.GetAliasFileUser();
    DBRelation relation(fileUser.GetRelationCatalog(), KUnknown);
    bool fromLeft = true;
    if (!relation.SetAtLast(mOrigin.GetTableAliasKey(), made.GetTableAliasKey(), fromLeft))
      return kErrorNoRelationship;
    HBSerialKey<5> const neighbour = relation.GetRelatedTable(!fromLeft);
    if (neighbour == mOrigin.GetTableAliasKey()) {
      bool created = false;
      DBError const error = EnsurePartner(mOrigin, made, relation, fromLeft, false, false, created);
      return error != 0 ? error : CopyMatchFields(mOrigin, made, relation, fromLeft);
    }
    DBError error;
    std::shared_ptr<DBRelatedSet> const set = DBRelatedSet::Create(mOrigin, neighbour, 0, &error);
    if (error != 0) return error;
    DBRecordCursor partner(set);
    bool const hasNone = !partner.GetNext();
    bool created = false;
    error = EnsurePartner(partner, made, relation, fromLeft, set->CanCreateRelated(), hasNone, created);
    if (error == 0 && created) error = Link(partner);
    if (error == 0) error = CopyMatchFields(partner, made, relation, fromLeft);
    if (error != 0 && created) static_cast<void>(mTransaction.RemoveRow(partner));
    return error;
  }

private:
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
        created = true;
      }
      if (created) hasOther = other.Read(partner) == 0 && !other.IsEmpty();
      if (own.IsEmpty() || !takesEqual) continue;
      if (hasOther) {
        mIsMatched = true;
        continue;
      }
      if (DBError const error = other.Write(partner, mTransaction, own.GetValue()); error != 0) return error;
      hasWritten = true;
    }
    return 0;
  }

  DBError CopyMatchFields(DBRecordCursor& partner, DBRecordCursor& made, DBRelation const& relation,
                          bool fromLeft) {
    for (auto const& [number, predicate] : relation.GetJoinPredicates()) {
      if (predicate.GetType() == DBJoinPred::kJoinCartesian) continue;
      MatchValue own(made, predicate.GetRelatedField(fromLeft));
      if (DBError const error = own.Read(made); error != 0) return error;
      if (!own.IsEmpty() && !mIsMatched) continue;
      if (!TakesEqual(predicate)) {
        if (own.IsEmpty()) return kErrorBadMatchValue;
        continue;
      }
      MatchValue other(partner, predicate.GetRelatedField(!fromLeft));
      if (other.Read(partner) != 0 || other.IsEmpty()) return kErrorBadMatchValue;
      DBError const error = own.Write(made, mTransaction, other.GetValue());
      if (error != 0)
        return error.GetCode() >= 500 && error.GetCode() <= 511 ? DBError(kErrorBadMatchValue) : error;
    }
    return 0;
  }

  DBTransaction& mTransaction;
  DBRecordCursor& mOrigin;
  bool mIsMatched = false;
};

// Behind the last record of a related set, where the relationship lets users make records.
DBError DBRecordCursor::PutIntoNewRecord(DBTransaction& transaction, DBData& value, DBFieldSpec const& spec,
                                         DBField const& field, InteractiveErrorHandler* handler,
                                         bool validate) {
  auto const set = std::dynamic_pointer_cast<DBRelatedSet>(mRowSet);
  if (!set || !set->CanCreateRelated()) return kErrorNoRecord;
  DBError error = Create(transaction, nullptr, true);
  if (error != 0) return error;
  DBRecordCursor parent(static_cast<DBRecordCursor const&>(set->GetParent()));
  error = PutData(transaction, value, spec, field, handler, validate);
  if (error == 0) error = Linker(transaction, parent).Link(*this);
  if (error != 0) {
    static_cast<void>(transaction.RemoveRow(*this));
    GetEnd();
  }
  return error;
}

// Into the first related record. When there is none it is made.
DBError DBRecordCursor::PutRelatedData(DBTransaction& transaction, DBData& value, DBFieldSpec const& spec,
                                       DBField const& field, InteractiveErrorHandler* handler,
                                       bool validate) {
  DBError error;
  std::shared_ptr<DBRelatedSet> const set = DBRelatedSet::Create(*this, spec.GetTableKey(), 0, &error);
  if (error != 0) return error;
  DBRecordCursor related(set);
  related.GetNext();
  return related.PutData(transaction, value, spec, field, handler, validate);
}

}  // namespace Velmar
