#include "DBRecordCursor.h"

#include <optional>

#include "DBFieldCatalog.h"
#include "DBFileUser.h"
#include "DBPrivileges.h"
#include "DBRelatedSet.h"
#include "DBSession.h"
#include "DBSessionInfo.h"
#include "DBTableProxy.h"
#include "DBTransaction.h"
#include "support/StopWatch.h"
#include "vaultine/calc/DBBuiltins.h"
#include "vaultine/calc/DBExternalHost.h"
#include "vaultine/records/DBCursorValues.h"
#include "vaultine/records/DBDependents.h"
#include "vaultine/records/DBHeldCalculator.h"
#include "vaultine/records/DBRowReader.h"
#include "vaultine/records/DBSummary.h"
#include "vaultine/records/FirstRecord.h"
#include "vaultine/records/MissedValues.h"
#include "vaultine/records/RelatedMoment.h"
#include "vaultine/records/TransactionRecords.h"
#include "vaultine/schema/DBFormerRows.h"
#include "vaultine/schema/DBTableFacts.h"

namespace Velmar {

// A record lies below its table's key and 05: each value under the key of its field, longer by the number of
// the repetition unless it is the first, and under FC how often it was changed. Field 1 of record 7 in table
// 129, repetition 3:
//   80 01 · 05 · 07 · 01 03

DBRecordCursor::DBRecordCursor(DBFileUser& fileUser, HBSerialKey<5> const& table, HBSerialKey<9> const& row)
    : DBRecordCursor(DBRecordSet::Create(fileUser, table), row) {}

DBRecordCursor::DBRecordCursor() = default;

DBRecordCursor::DBRecordCursor(std::shared_ptr<DBRecordSet> const& set, HBSerialKey<9> const& row) {
  DBCursor::SetRowSet(set);
  mRow.SetKey(row);
}

DBRecordCursor::DBRecordCursor(DBRecordCursor const& other) : DBCursor() {
  DBCursor::SetRowSet(other.mRowSet);
  CopyPlace(other);
}

// While the rows of a set are being sorted, formulas read them by a cursor that doesn't keep it.
std::unique_ptr<DBCursor> DBRecordCursor::MakeLastingCursor() const {
  if (!mRowSet || mRowSet.use_count() != 0) return MakeCursor();
  auto copy = std::make_unique<DBRecordCursor>(*mAliasFileUser, mTable);
  copy->CopyPlace(*this);
  return copy;
}

DBRecordCursor& DBRecordCursor::operator=(DBRecordCursor const& other) {
  if (this == &other) return *this;
  ResetState();
  SetRowSet(other.mRowSet);
  mOwnAlias = mFormerAlias = KUnknown;
  CopyPlace(other);
  return *this;
}

void DBRecordCursor::CopyPlace(DBRecordCursor const& other) {
  mAliasFileUser = other.mAliasFileUser;
  mTable = other.mTable;
  mRow = other.mRow;
  mFlags = other.mFlags;
  mFileStamp = 0;  // the record may have changed since its access was asked for
  if (DBFormerRows const* const former = DBCursorValues::GetFormerRows(*this);
      former != DBCursorValues::GetFormerRows(other))
    DBCursorValues::SetFormerRows(*this, other.mStored ? other.mStored->former : nullptr);
  mRightsVersion = other.mRightsVersion;
  mEntersData = other.mEntersData;
  mEnteredFields = other.mEnteredFields;
  mIgnoresOrder = other.mIgnoresOrder;
  mPrefetchCount = other.mPrefetchCount;
}

DBRecordCursor::~DBRecordCursor() { DBCursor::SetRowSet(nullptr); }

// Nothing that it knows of the former table holds for another one.
void DBRecordCursor::SetRowSet(std::shared_ptr<DBRowSet> const& set) {
  if (set == mRowSet) return;
  ResetState();
  ResetDependencies();
  mOwnAlias = mFormerAlias = KUnknown;
  mStored.reset();
  mWorking = nullptr;
  mRows = HBPosition();
  mPlans.clear();
  mCascadesVersion = 0;
  DBCursor::SetRowSet(set);
}

void DBRecordCursor::SetRecordSet(std::shared_ptr<DBRecordSet> const& set) { SetRowSet(set); }
void DBRecordCursor::SetRelatedSet(std::shared_ptr<DBRelatedSet> const& set) { SetRowSet(set); }

void DBRecordCursor::ResetState() const noexcept {
  DBCursor::ResetState();
  mHeldBy = 0;
  mIsSetUp = false;
}

bool DBRecordCursor::SetTableAlias(DBFileUser& fileUser, HBSerialKey<5> const& table) const {
  // Formulas go to their own occurrence and back, for each record.
  std::uint32_t const version = fileUser.GetLocalSchemaVersion();
  bool const isSameFile = &fileUser == mAliasFileUser;
  if (isSameFile && table == mFormerAlias && version == mAliasVersion) {
    std::swap(mTable, mFormerAlias);
  } else {
    HBSerialKey<5> const former = mTable;
    if (!DBCursor::SetTableAlias(fileUser, table)) return false;
    mFormerAlias = isSameFile ? former : mTable;  // another file has other occurrences under the same keys
    mAliasVersion = version;
  }
  mOwnAlias = KUnknown;
  return true;
}

HBKey<30> DBRecordCursor::GetKeyPath() const {
  HBKey<30> path;
  path.Concat(mProxy->GetTableKey(), KItems, mRow.GetKey());
  return path;
}

DBError DBRecordCursor::SetupRow() const {
  std::uint32_t const tableStamp = mProxy->GetDirtyCount();
  if (mIsSetUp && mTableStamp == tableStamp) return 0;
  mIsSetUp = false;
  mIsRead = false;
  mWorking = nullptr;
  mAskedFor.clear();
  if (!mRow.IsKnownKey()) return kErrorNoRecord;
  if (!mFileUser->HasFile()) return mFileUser->WhyClosed();
  std::uint32_t const fileStamp = mFileUser->GetMainFile()->GetRecordStamp();
  bool const mayBeHeld =
      !HasAccessFlag(kInFile) && mFileUser->GetSession().GetTransactionList().GetCount() > 0;
  if (mayBeHeld) mWorking = mProxy->FindWorkingValues(mRow.GetKey());
  if (!mWorking || !mWorking->isWhole) {
    if (mayBeHeld && !mWorking && !RowExists())
      return mFileUser->IsOpen() ? DBError(kErrorNoRecord) : mFileUser->WhyClosed();
    // What a transaction holds stays as it is, and many are only written to.
    bool const mayWait = mWorking && !mWorking->isUnlocked;
    if (DBError const error = mayWait ? DBError() : BringRows(); error != 0) return error;
    if (!mayWait && !ReadStored()) {
      if (!mFileUser->IsOpen()) return mFileUser->WhyClosed();
      // An external source that can't answer says nothing about its rows. The next moment it may.
      if (DBError const error = mProxy->LoadRecordsFrom(mRow.GetKey(), 1); error != 0) return error;
      if (!mProxy->IsForeignTable() || !ReadStored()) return kErrorNoRecord;
    }
  }
  if (!mWorking) mHeldBy = 0;  // its transaction has ended
  // Somebody else may have changed what decides about the record, unless this session holds it.
  if (mFileStamp != fileStamp && !mWorking) mFlags &= ~std::uint16_t{kCheckedAccess};
  mFileStamp = fileStamp;
  mTableStamp = tableStamp;
  mIsSetUp = true;
  return 0;
}

bool DBRecordCursor::IsOutdated() const {
  DBFile const* const file = mFileUser->GetMainFile();
  return mIsSetUp &&
         (mTableStamp != mProxy->GetDirtyCount() || !file || file->GetRecordStamp() != mFileStamp);
}

namespace {

// A record of an external source. Whoever goes from one to the next mostly goes on, and gets the next ones of the set with it.
void LoadWithNext(DBTableProxy& proxy, DBRowSet const& set, HBSerialKey<9> const& row) {
  constexpr int kAtOnce = 500;
  if (!proxy.IsForeignTable()) return;
  HBKey<15> path;
  path.Concat(proxy.GetTableKey(), KItems);
  HBPosition records;
  DBTempRidList next(proxy.GetFileUser());
  next.Add(row);
  DBRidListIter others(set.GetRowIdList());
  HBSerialKey<9> other;
  others.GotoRid(row);
  bool const goesOn =
      !others.PrevRid(other) || (records.GetAnchor(proxy.GetRecordFile(), path) && records.NodeExists(other));
  others.GotoRid(row);
  for (int i = 1; goesOn && i < kAtOnce && others.NextRid(other); ++i) next.Add(other);
  others.Disassociate();
  static_cast<void>(proxy.LoadRecords(next));
}

}  // namespace

// Whoever changes a record leaves what it was before he does so, and it is looked for behind the record itself.
bool DBRecordCursor::ReadStored() const {
  if (!mStored) mStored = std::make_unique<StoredRow>();
  DBFormerRows const* const rows = mWorking ? nullptr : mStored->former.get();
  DBFormerRows::Row const* former = rows ? rows->Find(mRow.GetKey().GetValue()) : nullptr;
  if (rows && !former) former = rows->Bring(mRow.GetKey().GetValue());
  bool exists = !former && mStored->Read(*this);
  if (rows && !former) {
    rows->Follow(!exists);
    former = rows->Find(mRow.GetKey().GetValue());
  }
  if (former) {
    exists = former->exists;
    mStored->nodes = former->nodes;
  }
  mStored->values.LookAt(mStored->nodes);
  return mIsRead = exists;
}

// In one search, and in one hold of the file: no commit comes in between.
bool DBRecordCursor::StoredRow::Read(DBRecordCursor const& cursor) {
  constexpr std::size_t kMostInMemory = 1 << 20;  // of one value; what is longer is read where it lies
  DBTableProxy& table = *cursor.mProxy;
  HBSerialKey<9> const& row = cursor.mRow.GetKey();
  nodes.clear();
  if (!cursor.mRows.IsValid(true)) {
    HBKey<15> records;
    records.Concat(table.GetTableKey(), KItems);
    LoadWithNext(table, *cursor.mRowSet, row);  // who finds none asks why
    if (!cursor.mRows.GetAnchor(table.GetRecordFile(), records)) return false;
  }
  bool exists = TakeNext(cursor);
  if (!exists) {
    exists = cursor.mRows.ReadTree(row, nodes, kMostInMemory);
    if (exists) ReadNext(cursor);
  }
  if (!exists && table.IsForeignTable()) {
    LoadWithNext(table, *cursor.mRowSet, row);
    exists = cursor.mRows.ReadTree(row, nodes, kMostInMemory);
  } else if (exists && table.IsForeignTable()) {
    // Whoever has stopped the reading of others goes on with what is there.
    table.GetForeignDataSource()->EnableDataFetch(table.GetTableKey(), true);
  }
  return exists;
}

// Empty results are read all the time, and mostly no edit has left anything to be done.
bool DBRecordCursor::StoredRow::IsAwaited(DBField const& calculation) {
  std::uint32_t const schema = calculation.GetFileUser().GetLocalSchemaVersion();
  if (settledSchema == schema) return false;
  if (calculation.GetFieldCatalog().HasDeferredItems(DBFieldCatalog::kEvaluateDependents))
    return DBRowReader::IsAwaited(calculation);
  settledSchema = schema;
  return false;
}

void DBCursorValues::SetFormerRows(DBRecordCursor& cursor, std::shared_ptr<DBFormerRows const> rows) {
  if (!cursor.mStored && rows) cursor.mStored = std::make_unique<DBRecordCursor::StoredRow>();
  cursor.ResetState();
  if (cursor.mStored) cursor.mStored->former = std::move(rows);
}

DBRowValues const& DBRecordCursor::GetStored() const {
  static DBRowValues const none;
  return mIsRead || ReadStored() ? mStored->values : none;
}

// Of the same record, if it was read there: while somebody holds that, it stays as it is in the file.
void DBRecordCursor::TakeStored(DBRecordCursor const& reader) {
  mIsRead = reader.mIsSetUp && reader.mIsRead;
  if (!mIsRead) return;
  if (!mStored) mStored = std::make_unique<StoredRow>();
  mStored->nodes = reader.mStored->nodes;
  mStored->values.LookAt(mStored->nodes);
}

// Without a search: a transaction has the record. Its access was asked for when that took it.
void DBRecordCursor::StandOn(DBHeldRow& held) {
  if (HBSerialKey<9> const row(held.row); !(row == mRow.GetKey())) {
    mRow.Set(row, 0);
    mIsRead = false;
  }
  mFlags = static_cast<std::uint16_t>((mFlags & ~kInFile) | kCheckedAccess | kHideAccessErrors |
                                      kEvaluatingDependents);
  mIsSetUp = !held.isUnlocked && mFileUser->HasFile();
  if (!mIsSetUp) return;
  mWorking = &held;
  mAskedFor.clear();
  mFileStamp = mFileUser->GetMainFile()->GetRecordStamp();
  mTableStamp = mProxy->GetDirtyCount();
}

// Whoever asks for a field a second time begins to read anew, and wants to know what has changed. Formulas
// may ask as often as they like.
bool DBRecordCursor::BeginsAnew(DBFieldSpec const& field) const {
  std::uint64_t const number = field.GetFieldKey().GetValue();
  if (number >= DBField::kFirstTemporaryField || HasAccessFlag(kEvaluating)) return false;
  std::uint64_t const bit = std::uint64_t{1} << (number % 64);
  std::size_t const place = number / 64;
  bool const isSecond = place < mAskedFor.size() && (mAskedFor[place] & bit);
  if (isSecond) mAskedFor.clear();
  if (place >= mAskedFor.size()) mAskedFor.resize(place + 1);
  mAskedFor[place] |= bit;
  DBFile const* const file = mFileUser->GetMainFile();
  return isSecond && !mWorking && file && file->GetRecordStamp() != mFileStamp;
}

// The last one that has a value. Calculations that wait go on waiting.
std::int16_t DBRecordCursor::GetLastRepetition(HBSerialKey<5> const& field) const {
  std::int16_t last = 1;
  if (SetupRow() != 0) return last;
  auto const look = [&](DBRowValues const& values, DBRowValues const* newer) {
    for (DBRowValues::Value const value : values) {
      HBKey<10> const key = value.GetKey();
      DBFieldSpec const spec(key);
      if (spec.GetRepetition() <= last || !(spec.GetFieldKey() == field)) continue;
      if (value.GetKind() != DBRowValues::kDeleted && !(newer && newer->Find(key)))
        last = spec.GetRepetition();
    }
  };
  if (mWorking) look(*mWorking, nullptr);
  if (!mWorking || !mWorking->isWhole) look(GetStored(), mWorking);
  return last;
}

DBError DBRecordCursor::LoadValue(DBData& value, HBAbstractKey const& key, DBDataType type,
                                  unsigned parts) const {
  if (DBError const error = GetReadAccess(); error != 0) return error;
  std::optional<DBTransaction::Memory::Use> calculating;
  if (DBStaleValue const* const stale = mWorking ? mWorking->FindStale(key) : nullptr) {
    calculating.emplace(*mWorking);
    StopWatch const stop;
    DBTransaction::GetCalculator(*mWorking).Calculate(*mWorking, *stale);
    if (!mFileUser->HasFile()) return mFileUser->WhyClosed();
    if (stop.HasStopped() && mWorking->FindStale(key)) return kErrorCancelled;
  }
  DBRowValues::Value found = mWorking ? mWorking->Find(key) : DBRowValues::Value();
  bool const isOwn = found || (mWorking && mWorking->isWhole);
  if (!isOwn) found = GetStored().Find(key);
  // Of a record that a transaction holds only this is read, and its host may be gone.
  if (!found && !isOwn && !mFileUser->HasFile()) return mFileUser->WhyClosed();
  if (!found || found.GetKind() == DBRowValues::kDeleted) return kErrorMissing;
  if (parts == DBData::kPresenceOnly) return 0;
  if (found.GetKind() == DBRowValues::kBytes || found.GetKind() == DBRowValues::kBranch) {
    auto const load = [&](DBData& to, DBDataType as) {
      return found.GetKind() == DBRowValues::kBytes ? to.LoadBytes(*mFileUser, found.GetBytes(), as)
                                                    : to.LoadTree(*mFileUser, found.GetTree(), as, parts);
    };
    DBError const error = load(value, type);
    if (type != kDataContainer) return error;
    HBSerialKey<5> entry;
    DBTempDataPtr text;
    static_cast<void>(load(*text, kDataText));
    bool const isReference = DBData::ReadContainerKey(text->GetAsText(), entry);
    value.BindContainer(*mFileUser, mProxy->GetTableKey());
    if (!isReference || value.GetBinaryData().GetStored()) return error;
    if (isOwn || entry == mLostEntry) {
      // One that is hidden from its user: the host makes what formulas make of it.
      if (mFileUser->IsRemote()) {
        DBExternalHost::NoteMissingFunction();
        value.GetAsText();  // with a name it isn't empty, though nothing of it is here
      }
      return error;
    }
    // Somebody has put another one into the record since it was read. One that the record still has then is really lost.
    HBSerialKey<5> const former = std::exchange(mLostEntry, entry);
    if (DBHost* const host = mFileUser->GetHost()) host->NoteChanged(mProxy->GetTableKey(), mRow.GetKey());
    std::shared_ptr<DBFormerRows const> rows;  // have no picture that nobody needs any more
    if (mStored) rows.swap(mStored->former);
    ResetState();
    DBError const newer = LoadValue(value, key, type, parts);
    if (rows) ResetState();
    if (rows) rows.swap(mStored->former);
    mLostEntry = former;
    return newer;
  }
  bool const isInTempFile = isOwn || mProxy->HasOwnRecords();
  HBPosition place;
  if (!place.GetAnchor(isInTempFile ? mFileUser->GetTempFile() : mFileUser->GetMainFile(),
                       isOwn ? mProxy->GetCopyPath(mRow.GetKey().GetValue()) : GetKeyPath()))
    return mFileUser->IsOpen() ? DBError(kErrorMissing) : mFileUser->WhyClosed();
  DBError const error = value.Load(*mFileUser, place, key, type, parts, mProxy->GetTableKey());
  // Nobody else deletes a record's own copy: it found no room there.
  return isOwn && error == kErrorMissing && type != kDataContainer ? DBError(kErrorReadWrite) : error;
}

DBError DBRecordCursor::GetValues(std::shared_ptr<DBRecordValues const>& values) const {
  DBError const error = GetReadAccess();
  if (error == 0) values = std::make_shared<DBCursorValues>(*this);
  return error;
}

bool DBRecordCursor::IsEmpty() const {
  if (GetReadAccess() != 0) return false;
  HBKey<15> key(KBegin);
  return !DBCursorValues(*this).GetNext(key);
}

bool DBRecordCursor::RowExists() const {
  if (!mRow.IsKnownKey()) return false;
  bool const isThere = mProxy->GetMasterRecList().IsSet(mRow.GetKey());
  DBFormerRows const* const rows = DBCursorValues::GetFormerRows(*this);
  if (!rows) return isThere;
  if (!isThere) rows->Follow(true);
  DBFormerRows::Row const* const former = rows->Find(mRow.GetKey().GetValue());
  return former ? former->exists : isThere;
}

std::uint64_t DBRecordCursor::GetModCount() const {
  if (GetReadAccess() != 0 || (mWorking && mWorking->isWhole)) return 0;
  DBRowValues::Value const found = GetStored().Find(KModCount);
  HBSerialKey<9> count(0);
  if (std::string_view const bytes = found ? found.GetBytes() : std::string_view();
      !bytes.empty() && bytes.size() < 10) {
    count.GetKeyString()[0] = static_cast<unsigned char>(bytes.size());
    std::copy(bytes.begin(), bytes.end(), count.GetKeyString() + 1);
  }
  return count.GetValue();
}

// --- Access ------------------------------------------------------------------------------------------------

namespace {

// What comes later can't be asked for again by a formula: with an error in its place that goes on, and has a wrong result.
class FlagsForNow {
public:
  FlagsForNow(std::uint16_t& flags, unsigned on, unsigned off) noexcept
      : mFlags(flags), mChanged(static_cast<std::uint16_t>(on | off)), mFormer(flags & mChanged) {
    Set(on);
  }
  FlagsForNow(FlagsForNow const&) = delete;
  ~FlagsForNow() { Set(mFormer); }

private:
  void Set(unsigned flags) noexcept { mFlags = static_cast<std::uint16_t>((mFlags & ~mChanged) | flags); }
  std::uint16_t& mFlags;
  std::uint16_t const mChanged;
  unsigned const mFormer;
};

bool MayDo(DBRecordCursor const& cursor, DBAccess::Selector selector) {
  DBFileUser& fileUser = cursor.GetRecordFileUser();
  return fileUser.HasGlobalAccess() ||
         DBAccess(fileUser, cursor.GetTableProxy().GetTableKey()).HasRowAccess(selector, &cursor);
}

}  // namespace

// A formula that decides about a record reads all of it. That says nothing of what its user may.
bool DBRecordCursor::MayDoAll() const {
  DBFileUser::AllAccess const why = mFileUser->GetAllAccess(mFlags);
  return why == DBFileUser::kCursorIgnoresPrivileges || why == DBFileUser::kAccessFormula;
}

// Its user may have other rights by now. A record that he holds is his until he lets it go.
void DBRecordCursor::FollowRights() const noexcept {
  std::uint32_t const version = mFileUser->GetAccessVersion();
  if (version == mRightsVersion || mWorking || mHeldBy) return;
  mRightsVersion = version;
  mFlags &= static_cast<std::uint16_t>(~kCheckedAccess);
}

// What was found out about the record's access holds until the record may have changed.
bool DBRecordCursor::HasAccess(bool toWrite) const {
  AccessFlags const checked = toWrite ? kWriteChecked : kReadChecked;
  AccessFlags const granted = toWrite ? kWriteGranted : kReadGranted;
  if (HasAccessFlag(checked)) static_cast<void>(SetupRow());  // drops it when it is too old
  FollowRights();
  // It is about one state of the record, whatever the formula asks for again: among others who commit all the time it would never end.
  auto const ask = [&] {
    FlagsForNow const flags(mFlags, kEvaluating, DBRelatedSet::kAcceptsDeferred);
    return MayDo(*this, toWrite ? DBAccess::kEdit : DBAccess::kView);
  };
  // Who has taken the place of its user sees what he may see. The other one may come back. What the record keeps is made of all of it.
  bool const isOfOther = mWorking && !HasAccessFlag(kEvaluatingDependents) &&
                         mFileUser->GetAccessVersion() != mRightsVersion && SetupRow() == 0 && mWorking &&
                         !static_cast<DBTransaction::Table const&>(mWorking->rows).IsOfSamePerson(*mWorking);
  if (isOfOther) return ask();
  while (!HasAccessFlag(checked)) {
    std::uint32_t const stamp = mFileStamp;
    bool const mayDo = ask();
    if (stamp != mFileStamp && mIsSetUp) continue;  // it changed under the formula
    mFlags |= mayDo ? checked | granted : checked;
  }
  return HasAccessFlag(granted);
}

bool DBRecordCursor::IsReadable() const { return MayDoAll() || HasAccess(false); }

bool DBRecordCursor::IsWriteable() const {
  if (mFileUser->IsReadOnly() && !mProxy->HasOwnRecords()) return false;
  if (mFileUser->GetAllAccess(mFlags) == DBFileUser::kFullAccessSet) {
    mFlags |= kCheckedAccess;
    return true;
  }
  return MayDoAll() || (HasAccess(false) && HasAccess(true));
}

bool DBRecordCursor::IsDeleteable() const {
  FlagsForNow const flags(mFlags, 0, DBRelatedSet::kAcceptsDeferred);
  return MayDoAll() || MayDo(*this, DBAccess::kDelete);
}

DBError DBRecordCursor::GetReadAccess() const {
  for (;;) {
    if (DBError const error = SetupRow(); error != 0) {
      // A host keeps back the records of tables of which his guest may see none.
      bool const isKeptBack =
          error == kErrorNoRecord && mFileUser->IsRemote() && RowExists() &&
          (DBAccess(*mFileUser, mProxy->GetTableKey()).GetRowAccessLevel(DBAccess::kView) ==
               DBAccess::kNoRows ||
           MissedValues::Has(*mProxy, KUnknown));
      return isKeptBack ? DBError(DBFieldError(kErrorNoRecordAccess, *mFileUser, {mTable, KUnknown})) : error;
    }
    std::uint32_t const stamp = mFileStamp;
    if (!IsReadable()) return kErrorNoRecordAccess;
    if (stamp == mFileStamp) return 0;  // the record that is at hand is the one that may be read
  }
}

DBError DBRecordCursor::GetAccessError(int code, DBField const& field) const {
  if (!mFileUser->HasFile()) return mFileUser->WhyClosed();
  if (DBError const status = mProxy->GetStatus(); status != 0) return status;
  if (!field.Exists()) return kErrorNoField;
  bool const isOfField = code == kErrorNoWriteAccess || code == kErrorNoReadAccess;
  return isOfField && mFileUser->GetAllFieldAccess(mFlags) != DBFileUser::kNotAll ? 0 : code;
}

bool DBRecordCursor::IsSameTableAlias(HBSerialKey<5> const& table) const {
  if (table == mTable || table == KUnknown || table == mOwnAlias) return true;
  if (table == mProxy->GetTableKey() && mAliasFileUser == mFileUser) return true;
  if (IsAliasTableKey(mTable) || &mAliasFileUser->GetTableProxy(table) != mProxy) return false;
  mOwnAlias = table;
  return true;
}

// --- Reading -----------------------------------------------------------------------------------------------

// Most readings are of a stored value in a record that is at hand. False where there is more to be asked.
bool DBRecordCursor::IsStoredAtHand(DBFieldSpec const& spec, DBField const& field) const {
  bool const isAtHand = mIsSetUp && (mFlags & (kReadGranted | kIgnorePrivileges)) &&
                        spec.GetRepetition() == 1 &&
                        (spec.GetTableKey() == mTable || spec.GetTableKey() == mOwnAlias) &&
                        mTableStamp == mProxy->GetDirtyCount() && mFileUser->HasFile();
  if (!isAtHand) return false;
  FieldPlan const& plan = GetPlan(field);
  return plan.isReadable && plan.key == spec.GetFieldKey() && !(mWorking && mWorking->FindStale(plan.key));
}

bool DBRecordCursor::GetWholeNumber(std::int64_t& number, DBFieldSpec const& spec, DBField const& field,
                                    DBData& room) const {
  FollowRights();
  if (!IsStoredAtHand(spec, field)) return false;
  DBRowValues::Value const found = StoredRow::Find(*this, spec.GetFieldKey());
  return found && found.GetKind() == DBRowValues::kBytes && DBData::ReadWhole(found.GetBytes(), number) &&
         !BeginsAnew(spec) && mFileUser->OnDataRequest(*this, field, 1, room) == kErrorMissing;
}

DBError DBRecordCursor::GetData(DBData& value, DBFieldSpec const& spec, DBField const& field, unsigned parts,
                                std::uint16_t options) const {
  bool const isAtHand = mIsSetUp && mTableStamp == mProxy->GetDirtyCount();
  DBError setup;
  if (!isAtHand || BeginsAnew(spec)) {
    mIsSetUp = false;
    setup = SetupRow();
    if (setup == 0) static_cast<void>(BeginsAnew(spec));
  }
  FollowRights();
  if (!HasAccessFlag(kReadChecked) && mFileUser->GetAllAccess(mFlags) == DBFileUser::kFullAccessSet)
    static_cast<void>(HasAccess(false));
  if (parts == DBData::kAllParts && IsStoredAtHand(spec, field)) {
    if (DBError const error = mFileUser->OnDataRequest(*this, field, 1, value); error != kErrorMissing)
      return error;
    DBRowValues::Value const found = StoredRow::Find(*this, spec.GetFieldKey());
    DBRowValues::Kind const kind = found ? found.GetKind() : DBRowValues::kDeleted;
    if (kind == DBRowValues::kBytes || kind == DBRowValues::kBranch) {
      DBDataType const type = field.GetDataType();
      DBError const error = kind == DBRowValues::kBytes
                                ? value.LoadBytes(*mFileUser, found.GetBytes(), type)
                                : value.LoadTree(*mFileUser, found.GetTree(), type, parts);
      return error == kErrorMissing ? DBError() : error;
    }
  }
  DBField::FieldDefinition const& definition = field.GetFieldDefinition();
  value.Clear(static_cast<DBDataType>(definition.dataType));
  value.SetFileUser(mFileUser);  // numbers and dates become texts as those do that lie in the file
  if (!mFileUser->HasFile()) return mFileUser->WhyClosed();
  bool const isGlobal = definition.options & DBField::kGlobal;
  if (!IsSameTableAlias(spec.GetTableKey())) {
    return isGlobal ? DBRecordCursor(*mAliasFileUser, spec.GetTableKey()).GetData(value, spec, field, parts)
                    : GetRelatedData(value, spec, field, parts, options);
  }
  // Temporary summaries of the table's fields are defined in a table of their own.
  bool const isOwn = field.IsTemporary() || field.GetBaseTableKey() == mProxy->GetTableKey();
  if (!isOwn || !(spec.GetFieldKey() == field.GetKey())) return kErrorNoField;
  if (definition.fieldType == DBField::kUntyped || field.GetAccessLevel() == DBField::kNoAccess) {
    if (DBError const error = GetAccessError(kErrorNoReadAccess, field); error != 0) return error;
  }
  if (DBError const error = mFileUser->OnDataRequest(*this, field, spec.GetRepetition(), value);
      error != kErrorMissing) {
    return error == 0 && parts == DBData::kPresenceOnly && value.IsEmpty() ? DBError(kErrorEmpty) : error;
  }
  if (definition.fieldType == DBField::kSummary) {
    FlagsForNow const flags(mFlags, 0, DBRelatedSet::kAcceptsDeferred);
    return DBSummary::GetData(value, *this, spec, field, options);
  }
  if (definition.options & DBField::kUnstored) return GetCalculatedData(value, spec, field);

  HBKey<10> key;
  spec.GetFieldRepetitionKey(key);
  auto const type = static_cast<DBDataType>(definition.dataType);
  if (!isGlobal && setup == kErrorWorkDeferred) return setup;
  DBError const error =
      isGlobal ? LoadGlobalValue(value, key, type, parts) : LoadValue(value, key, type, parts);
  if (error != kErrorMissing) return error;
  if (!isGlobal && MissedValues::MayMiss(mProxy->GetFileUser())) {
    bool const isEntered = mWorking && (mWorking->isWhole || mWorking->Find(key));
    if (!isEntered && MissedValues::Has(*mProxy, spec.GetFieldKey(), &mRow.GetKey()))
      return DBFieldError(kErrorNoReadAccess, *mFileUser, spec);
  }
  if (mFileUser->FollowSchema())  // the field may have gone, or have its values somewhere else
    return GetData(value, spec, DBField(mProxy->GetFieldCatalog(), spec.GetFieldKey()), parts, options);
  // Whoever changes the record has its results calculated for it.
  if (definition.fieldType == DBField::kCalculation && !isGlobal && !mWorking &&
      (mStored->IsAwaited(field) || mProxy->GetFacts().MayLackResults(mFileStamp)))
    return GetCalculatedData(value, spec, field);
  return parts == DBData::kPresenceOnly ? kErrorEmpty : 0;  // a field without a value is as good as any
}

DBError DBRecordCursor::GetRelatedData(DBData& value, DBFieldSpec const& spec, DBField const& field,
                                       unsigned parts, std::uint16_t options) const {
  std::unique_ptr<DBCursor> related;
  auto const read = [&] {
    return ReadFound(related, [&] {
      DBError const error = DBCursorValues::GetShownRelated(*this, spec.GetTableKey(), related);
      if (error != 0) return error;
      // What a record is to keep waits for all that it is made of.
      if (!HasAccessFlag(kEvaluatingDependents))
        related->SetAccessFlags(mFlags & DBRelatedSet::kAcceptsDeferred);
      if (related->IsValidRowKey()) return related->GetData(value, spec, field, parts, options);
      DBError const loss = GetLoss(related->GetTableProxy());
      return loss != 0 ? loss : DBError(kErrorNoRecord);
    });
  };
  if (field.GetFieldType() != DBField::kSummary) return read();
  // The records are found before they are added up. When somebody puts others in their place in between, half of his commit would count.
  HBSerialKey<5> const way[] = {mTable, spec.GetTableKey()};
  return ReadBetweenCommits(mAliasFileUser->GetTableProxy(spec.GetTableKey()), *mAliasFileUser, way, true,
                            read);
}

DBError DBRecordCursor::LoadGlobalValue(DBData& value, HBAbstractKey const& key, DBDataType type,
                                        unsigned parts) const {
  HBPosition globals;
  DBError error = mProxy->GetGlobalRowPos(globals);
  if (error == 0) error = value.Load(*mFileUser, globals, key, type, parts, mProxy->GetTableKey());
  if (error == kErrorMissing && !mFileUser->IsOpen()) error = mFileUser->WhyClosed();
  // One whose host has given it up is not empty: who reads it hears that it is gone.
  if (error == 0 && type == kDataContainer && !(value.GetBinaryData().GetKey() == KUnknown) &&
      !value.GetBinaryData().GetStored())
    value.GetBinaryData().Bind(mProxy->GetKeptContainer(key));
  return error;
}

DBError DBRecordCursor::GetCalculatedData(DBData& value, DBFieldSpec const& spec,
                                          DBField const& field) const {
  RefCountedObjPtr<DBCalcFormula> const formula = field.GetCalculationCode(DBField::kFieldFormula);
  if (!formula) return 0;
  FlagsForNow const flags(mFlags, kHideAccessErrors | kEvaluating, DBRelatedSet::kAcceptsDeferred);
  formula->SetRepNumber(spec.GetRepetition());
  formula->SetAlwaysEvaluate(field.HasOptions(DBField::kAlwaysEvaluate));
  formula->SetAutoExtend(false);
  DBFieldSpec const own(mProxy->GetTableKey(), spec.GetFieldKey(), spec.GetRepetition());
  std::uint32_t const failures = DBExternalHost::CountFailures();
  DBError error = formula->Solve(value, *this, own, field);
  value.ConvertData(field.GetDataType());
  // The text of a statement has formats of its own.
  if (!value.GetLocale().Equivalent(mFileUser->GetLocale())) BringIn(value, *mFileUser);
  // A rule would take "?" for what the function gives.
  if (error != 0 && DBSessionInfo::Get().ruleOf && DBExternalHost::CountFailures() != failures)
    error = kErrorPlugInFailed;
  // Of the others the value tells. But nothing is entered that was made while another file isn't open.
  bool const isMissed = error == kErrorFileClosed && HasAccessFlag(kEvaluatingDependents);
  return error == kErrorOutOfMemory || error == kErrorTooDeep || isMissed ? error : GetLoss(*mProxy, error);
}

}  // namespace Velmar
