/*
 * Walks the stored values of a record in two ways: DBRowDataIterator goes through all values of a
 * row, DBFieldIterator through the repetitions of one field. Both read from a DBRecordValues that
 * comes from the cursor's row or the global row, and the field iterator can also use a related row
 * or a given position. Reset has to come first. The row iterator fetches its values there, while
 * the field iterator waits until FindValues is first needed and keeps them until the next Reset.
 */
#include "DBRowData.h"

#include "DBCursor.h"
#include "DBField.h"
#include "DBFileUser.h"
#include "DBKeys.h"
#include "DBRowSet.h"
#include "DBTableProxy.h"
#include "vaultine/records/DBCursorValues.h"
#include "vaultine/records/FirstRecord.h"

namespace Velmar {

namespace {

DBError GetGlobalValues(DBTableProxy& proxy, std::shared_ptr<DBRecordValues const>& values) {
  HBPosition row;
  DBError const error = proxy.GetGlobalRowPos(row);
  if (error == 0) values = std::make_shared<DBNodeValues>(proxy.GetFileUser(), row, proxy.GetTableKey());
  return error;
}

}  // namespace

// --- A row -------------------------------------------------------------------------------------------------

DBError DBRowDataIterator::Reset(DBCursor const& cursor, bool globalRow) {
  mTable = cursor.GetTableAliasKey();
  mIsGlobal = globalRow;
  // If fetching fails, no values of an earlier row remain, and Get, GetNext and GetPrev return
  // false.
  mValues = nullptr;
  GetBegin();
  return globalRow ? GetGlobalValues(cursor.GetTableProxy(), mValues) : cursor.GetValues(mValues);
}

void DBRowDataIterator::GetBegin() noexcept { mKey = KBegin; }
void DBRowDataIterator::GetEnd() noexcept { mKey = KModCount; }

bool DBRowDataIterator::Get(HBSerialKey<5> const& field) {
  mKey = field;
  if (!mValues || mValues->Has(field)) return mValues != nullptr;
  // The field may have no value under its own key but some under its repetitions. The next key
  // then still belongs to the field, which counts as found.
  HBKey<15> next(field);
  if (!mValues->GetNext(next)) return false;
  DBFieldSpec const found(next);
  return found.GetFieldKey() == field;
}

bool DBRowDataIterator::Get(DBFieldSpec const& field) {
  field.GetFieldRepetitionKey(mKey);
  return mValues && mValues->Has(mKey);
}

bool DBRowDataIterator::Take(bool found, DBFieldSpec& field) const {
  if (!found) return false;
  field.Set(mKey);
  // Keys in a row need not name a table, so the cursor's alias is filled in.
  if (field.GetTableKey() == KUnknown) field.SetTableKey(mTable);
  return true;
}

bool DBRowDataIterator::GetNext(DBFieldSpec& field) { return Take(mValues && mValues->GetNext(mKey), field); }
bool DBRowDataIterator::GetPrev(DBFieldSpec& field) { return Take(mValues && mValues->GetPrev(mKey), field); }

// --- A field -----------------------------------------------------------------------------------------------

void DBFieldIterator::Reset(DBCursor const& cursor, DBFieldSpec const& spec, DBField const& field) {
  // Only the pointer is kept, so the cursor must live as long as the iterator may still fetch
  // values.
  mCursor = &cursor;
  mValues = nullptr;
  mTable = spec.GetTableKey();
  mMaxRepetitions = field.GetMaxRepetitions();
  // Unstored and summary fields have nothing in the record, so their repetitions are merely
  // counted up to the maximum.
  mIsStored = !field.HasOptions(DBField::kUnstored) && field.GetFieldType() != DBField::kSummary;
  mIsGlobal = field.HasOptions(DBField::kGlobal);
  mWithTables = !mIsGlobal && cursor.IsFindRequest();
  // In a find request the keys carry the table themselves, so no related row is looked up.
  mIsRelated = !mIsGlobal && !mWithTables && !(mTable == KUnknown) && !cursor.IsSameTableAlias(mTable);
}

void DBFieldIterator::Reset(HBPosition& position, DBFieldSpec const& spec, std::int16_t maxRepetitions,
                            bool isStored, bool withTables) {
  mCursor = nullptr;
  mTable = spec.GetTableKey();
  // The values are set at once, and FindValues returns without needing a cursor.
  mValues = std::make_shared<DBNodeValues>(position);
  mMaxRepetitions = maxRepetitions;
  mIsStored = isStored;
  mWithTables = withTables;
  mIsGlobal = mIsRelated = false;
}

HBKey<15> DBFieldIterator::KeyOf(DBFieldSpec const& spec) const {
  HBKey<15> key;
  // The key must have the form used in the values, with the table or without, or Has and GetNext
  // would look in the wrong place.
  if (mWithTables) {
    spec.GetFieldSpecKey(key);
  } else {
    spec.GetFieldRepetitionKey(key);
  }
  return key;
}

DBError DBFieldIterator::FindValues() {
  if (mValues) return 0;
  if (!mCursor) return kErrorNoRecord;
  if (mIsRelated) {
    std::unique_ptr<DBCursor> related;
    if (DBError const error = GetFirstRelated(*mCursor, mTable, related); error != 0) return error;
    mRelated = std::move(related);
    // A related cursor that stands on no row is reported as no record.
    return mRelated->IsValidRowKey() ? mRelated->GetValues(mValues) : DBError(kErrorNoRecord);
  }
  return mIsGlobal ? GetGlobalValues(mCursor->GetAliasFileUser().GetTableProxy(mTable), mValues)
                   : mCursor->GetValues(mValues);
}

bool DBFieldIterator::GetRepetition(DBFieldSpec const& spec, DBError& error) {
  error = mIsStored ? FindValues() : DBError();
  return error == 0 && (!mIsStored || mValues->Has(KeyOf(spec)));
}

bool DBFieldIterator::Step(DBFieldSpec& spec, DBError& error, bool forward) {
  // The wider type keeps the step past the largest 16-bit repetition from wrapping round.
  std::int32_t const next = spec.GetRepetition() + (forward ? 1 : -1);
  error = 0;
  if (next < 1 || next > mMaxRepetitions) return false;
  if (!mIsStored) {
    spec.SetRepetition(static_cast<std::int16_t>(next));
    return true;
  }
  error = FindValues();
  if (error != 0) return false;
  HBKey<15> key = KeyOf(spec);
  // Gaps are skipped: with values in repetitions 1 and 4, a step forward from 1 leads to 4, where
  // an unstored field would go to 2.
  if (!(forward ? mValues->GetNext(key) : mValues->GetPrev(key))) return false;
  DBFieldSpec const found(key);
  bool const isSameTable = !mWithTables || found.GetTableKey() == spec.GetTableKey();
  // The neighbouring key may belong to another field or table or lie above the maximum. The walk
  // ends there and spec keeps its repetition.
  if (!(found.GetFieldKey() == spec.GetFieldKey()) || !isSameTable || found.GetRepetition() > mMaxRepetitions)
    return false;
  spec.SetRepetition(found.GetRepetition());
  return true;
}

}  // namespace Velmar
