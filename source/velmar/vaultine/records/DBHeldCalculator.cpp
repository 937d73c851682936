#include "vaultine/records/DBHeldCalculator.h"

#include <algorithm>
#include <optional>

#include "DBEvalErrors.h"
#include "DBFieldCatalog.h"
#include "DBFileUser.h"
#include "DBTable.h"
#include "support/MemoryReserve.h"
#include "support/StopWatch.h"
#include "vaultine/calc/DBExternalHost.h"
#include "vaultine/catalog/MemberChange.h"
#include "vaultine/records/TransactionRecords.h"
#include "vaultine/schema/DBDepend.h"
#include "vaultine/schema/DBRecordNotifications.h"
#include "vaultine/values/DateTypes.h"

namespace Velmar {

// How many calculations have found no room or were stopped. What another one was made of meanwhile, also in another table, isn't
// there.
static thread_local std::uint32_t tFailures = 0;

void DBHeldCalculator::Note(DBRecordCursor const& writer, DBHeldRow& held, HBAbstractKey const& value,
                            bool allRepetitions) {
  writer.GetTableProxy().NoteWorkingValue();  // what was made of its former one is outdated
  writer.GetTableProxy().GetNotifications().GetOwnEntries().NoteValue(value);
  if (NoteOutdated(held, value)) return;
  // What can't be made now goes on waiting beside this. Once several records wait, trying them again with each value would hold up an
  // import for hours.
  DBHeldRow* const other = held.rows.GetStale();
  if (other && other != &held && !held.rows.HasSeveralStale()) static_cast<void>(Calculate(*other));
  if (!held.hasStale && mDepth == 0) StandWith(writer);
  held.NoteStale(value, allRepetitions);
}

void DBHeldCalculator::StandWith(DBRecordCursor const& writer) {
  if (mCursor) {
    *mCursor = writer;
  } else {
    mCursor = std::make_unique<DBRecordCursor>(writer);
  }
  mCursor->TakeStored(writer);
}

DBError DBHeldCalculator::Calculate(DBHeldRow& held) {
  std::uint32_t const failures = tFailures;
  StopWatch const stop;
  while (held.hasStale && mCursor->GetRecordFileUser().HasFile()) {
    Calculate(held, held.GetFirstStale());
    if (tFailures != failures) return stop.HasStopped() ? kErrorCancelled : kErrorDiskFull;
  }
  return 0;
}

void DBHeldCalculator::Calculate(DBHeldRow& held, DBStaleValue const& stale) {
  MemoryReserve const reserve;  // nobody would calculate it again
  DBStaleValue const taken = held.Take(stale);
  // Where a calculation of another record has led here, that goes on behind this one.
  std::optional<DBRecordCursor> another;
  DBRecordCursor* cursor = mCursor.get();
  if (mDepth != 0 && !(cursor->GetRowKey() == HBSerialKey<9>(held.row))) cursor = &another.emplace(*cursor);
  Solving solving(*this, held, taken.key);
  do {
    cursor->StandOn(held);
    Solve(*cursor, held, taken);
  } while (solving.IsOnceMore());
  if (held.state == DBTransaction::kNotHeld) return;  // it was given up meanwhile
  for (DBStaleValue const& value : solving.mTooEarly) held.NoteStale(value.key, value.allRepetitions);
  for (Solving* outer = solving.mOuter; outer; outer = outer->mOuter) {
    if (&outer->mHeld == &held && Follows(taken.key, outer->mValue)) outer->mTooEarly.push_back(taken);
  }
}

// A formula asks for what it is made of, and only a function of the application for what is made of it.
bool DBHeldCalculator::Follows(HBAbstractKey const& value, HBAbstractKey const& used) {
  HBSerialKey<5> const field = DBFieldSpec(value).GetFieldKey();
  HBSerialKey<5> const other = DBFieldSpec(used).GetFieldKey();
  auto const [known, isNew] = mFollowing.emplace(std::pair(field, other), false);
  HBPosition list;
  HBKey<255> place;
  DBDepend::DBTriggerRec trigger;
  for (bool more = isNew && mCursor->GetTableProxy().GetFieldCatalog().GetDependencyListPos(list, other);
       more && !known->second && trigger.ReadNext(list, place);)
    known->second = trigger.type < kDependRelational && trigger.field == field;
  return known->second;
}

std::uint64_t DBHeldCalculator::GetFieldsVersion(DBTableProxy& table) {
  std::uint32_t const schema = table.GetFileUser().GetLocalSchemaVersion();
  if (mVersion.second == 0 || mVersion.first != schema) mVersion = {schema, Velmar::GetFieldsVersion(table)};
  return mVersion.second;
}

std::shared_ptr<DBHeldCalculator::Identities const> DBHeldCalculator::GetIdentities(DBTableProxy& table) {
  std::uint32_t const schema = table.GetFileUser().GetLocalSchemaVersion();
  if (mIdentities.second && mIdentities.first == schema) return mIdentities.second;
  auto const all = std::make_shared<Identities>();
  all->table = GetIdentity(DBTable(table.GetFileUser().GetTableCatalog(), table.GetTableKey()));
  all->formulas = GetFormulasVersion(table);
  DBMemberTypedIterator<DBField> fields(table.GetFieldCatalog(), DBCatalog::kByKey);
  fields.SetIgnorePrivileges(true);
  while (DBField const* const field = fields.GetNext())
    all->fields.emplace(field->GetKey(), GetIdentity(*field));
  mIdentities = {schema, all};
  return all;
}

DBField const& DBHeldCalculator::FindField(HBSerialKey<5> const& key) {
  std::uint32_t const version = mCursor->GetRecordFileUser().GetLocalSchemaVersion();
  if (version != mFieldsVersion && mDepth == 0) {
    mFields.clear();
    mFollowing.clear();
    mFieldsVersion = version;
  }
  auto const found =
      std::find_if(mFields.begin(), mFields.end(), [&](auto const& known) { return known->GetKey() == key; });
  if (found != mFields.end()) return **found;
  return *mFields.emplace_back(std::make_unique<DBField>(mCursor->GetTableProxy().GetFieldCatalog(), key));
}

void DBHeldCalculator::Solve(DBRecordCursor const& cursor, DBHeldRow& held, DBStaleValue const& stale) {
  DBFieldSpec spec(stale.key);
  spec.SetTableKey(cursor.GetTableProxy().GetTableKey());
  DBField const& field = FindField(spec.GetFieldKey());
  // Others may have changed it when the related records are read, and another calculation then reads it anew.
  RefCountedObjPtr<DBCalcFormula> const formula = field.GetCalculationCode(DBField::kFieldFormula);
  auto const last = static_cast<std::int16_t>(field.GetMaxRepetitions());
  if (!formula || spec.GetRepetition() > last) return;
  DBDataType const type = field.GetDataType();
  if (mDepth == mResults.size()) mResults.push_back(std::make_unique<DBData>());
  DBData& value = *mResults[mDepth];
  struct Inside {
    explicit Inside(std::size_t& count) : depth(++count) {}
    ~Inside() { --depth; }
    std::size_t& depth;
  } const inside(mDepth);
  // What is behind the last repetition of its fields may have been made of more.
  std::int16_t const lastStored =
      stale.allRepetitions && last > 1 ? cursor.GetLastRepetition(spec.GetFieldKey()) : std::int16_t{1};
  for (std::int16_t repetition = spec.GetRepetition();; ++repetition) {
    spec.SetRepetition(repetition);
    formula->SetRepNumber(repetition);
    formula->SetAlwaysEvaluate(field.HasOptions(DBField::kAlwaysEvaluate));
    formula->SetAutoExtend(false);
    formula->SetHasMoreReps(stale.allRepetitions && repetition < last);
    std::uint32_t const failures = tFailures;
    StopWatch const stop;
    std::uint32_t const missing = DBExternalHost::CountMissingFunctions();
    DBError error = formula->Solve(value, cursor, spec, field);
    if (!cursor.GetRecordFileUser().HasFile()) return held.NoteStale(stale.key, stale.allRepetitions);
    if (DBExternalHost::CountMissingFunctions() != missing) held.NoteMissingFunction(spec.GetFieldKey());
    value.ConvertData(type);
    if (IsDateOrTime(type) && !value.IsEmpty()) static_cast<void>(value.Validate(type, false, true));
    HBKey<10> key;
    spec.GetFieldRepetitionKey(key);
    bool const isMade = tFailures == failures && (error == 0 || !stop.HasStopped());
    DBError const stored = isMade ? cursor.StoreValue(held, value, key, type) : DBError(kErrorDiskFull);
    if (stored == kErrorDiskFull || stored == kErrorCancelled) {
      // Its former value would pass for the new one, and a long value that is not there does for none.
      DBTableProxy const& table = cursor.GetTableProxy();
      HBPosition(table.GetFileUser().GetTempFile(), table.GetCopyPath(held.row)).Delete(key);
      held.Set(key, DBRowValues::kInFile);
      held.NoteStale(stale.key, stale.allRepetitions);
      ++tFailures;
    } else if (stored != 0) {
      if (!cursor.GetRecordFileUser().HasFile()) return held.NoteStale(stale.key, stale.allRepetitions);
      // A picture that can't be read now. The former one would pass for it, too.
      static_cast<void>(value.SetAsText(u"?", Locale()));
      static_cast<void>(cursor.StoreValue(held, value, key, type));
      // A guest may be losing his host just now, of which the file hears a moment later. With the commit that one makes it himself.
      if (cursor.GetRecordFileUser().IsRemote()) held.NoteMissingFunction(spec.GetFieldKey());
    }
    if (error == 0) error = stored;
    if (error != 0) DBEvalErrors::Get().AddError(spec.GetFieldKey());
    if (!stale.allRepetitions || repetition >= last) break;
    if (!formula->GetHasMoreReps() && repetition >= lastStored) break;
  }
}

}  // namespace Velmar
