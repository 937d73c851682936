#include "vaultine/records/DBRowReader.h"

#include <algorithm>
#include <typeinfo>

#include "DBFieldCatalog.h"
#include "DBFile.h"
#include "DBFileUser.h"
#include "DBKeys.h"
#include "DBPrivileges.h"
#include "DBSession.h"
#include "DBSessionInfo.h"
#include "DBTableProxy.h"
#include "support/MemoryReserve.h"
#include "vaultine/records/DBAccessFilter.h"
#include "vaultine/records/DBCursorValues.h"
#include "vaultine/records/MissedValues.h"
#include "vaultine/schema/DBFormerRows.h"

namespace Velmar {

DBError GetLoss(DBFileUser const& fileUser) {
  if (fileUser.GetMainFile() && !fileUser.HasFile()) return fileUser.WhyClosed();
  // An account that has gone meanwhile sees nothing any more, which must not pass for what there is.
  DBPrivileges const* const privileges = fileUser.GetPrivileges();
  if (privileges && privileges->GetKey() == KUnknown) return kErrorWrongAccount;
  return fileUser.GetTempFile() && !fileUser.GetTempFile()->IsOpen() ? DBError(kErrorReadWrite) : DBError();
}

bool IsLoss(DBError const& error) noexcept {
  int const code = error.GetCode();
  bool const isOfSource = code == kErrorNoDataSource || (code >= kErrorNoOdbc && code <= kErrorKeyTooLong);
  bool const isOfOtherFile = code == kErrorHostLost || code == kErrorReadWrite;
  bool const isWantOfMemory = code == kErrorOutOfMemory && MemoryReserve::WasRefused();
  return isOfSource || isOfOtherFile || isWantOfMemory || code == kErrorCancelled;
}

// What couldn't be calculated. A rule that passes over it would show what it is to hide.
static bool HasNoResult(DBError const& error) noexcept {
  constexpr int kReasons[] = {kErrorFileClosed, kErrorNoFunction, kErrorPlugInFailed, kErrorTooDeep,
                              kErrorOutOfMemory};
  return std::find(std::begin(kReasons), std::end(kReasons), error.GetCode()) != std::end(kReasons);
}

DBError GetLoss(DBTableProxy const& table, DBError const& error) {
  if (DBError const loss = GetLoss(table.GetFileUser()); loss != 0) return loss;
  // Who may read more than his account is refused only what a host keeps back. In other files a script has its user's rights.
  DBFieldError const* const refusal = DBFieldError::Retrieve(error);
  DBFileUser const* const refused = refusal ? refusal->GetFileUser() : nullptr;
  bool const isKeptBack = refused && refused->IsRemote() && MissedValues::MayMiss(*refused) &&
                          (error == kErrorNoReadAccess || error == kErrorNoRecordAccess);
  return isKeptBack || IsLoss(error) || (DBSessionInfo::Get().ruleOf && HasNoResult(error)) ? error
                                                                                            : DBError();
}

DBError GetLoss(DBTableProxy const& table) {
  DBError const loss = GetLoss(table.GetFileUser());
  return loss != 0 ? loss : table.TakeListError();
}

bool DBRowReader::IsStored(DBField const& field) {
  DBField::FieldDefinition const& definition = field.GetFieldDefinition();
  return (definition.fieldType == DBField::kDataField || definition.fieldType == DBField::kCalculation) &&
         !(definition.options & (DBField::kGlobal | DBField::kUnstored)) &&
         definition.dataType != kDataContainer && !IsAwaited(field);
}

bool DBRowReader::IsAwaited(DBField const& field) {
  return field.GetFieldType() == DBField::kCalculation &&
         !field.HasAnyOfOptions(DBField::kGlobal | DBField::kUnstored) &&
         (field.GetFieldCatalog().GetDeferredOps(field) & DBFieldCatalog::kEvaluateDependents);
}

std::size_t DBRowReader::AddField(DBField const& field) {
  mFields.push_back({&field, HBSerialKey<5>(field.GetKey()), field.GetDataType(), -1});
  mIsPrepared = false;
  return mFields.size() - 1;
}

// Which of the fields simply lie in the record, for this user.
bool DBRowReader::Prepare() {
  DBTableProxy& proxy = mCursor.GetTableProxy();
  DBFileUser& fileUser = mCursor.GetRecordFileUser();
  std::uint32_t const version = fileUser.GetAccessVersion();
  if (mIsPrepared && version == mSchemaVersion) return mReadsPages;
  mIsPrepared = true;
  mSchemaVersion = version;
  mReadsPages = false;
  mReader = HBRowReader();  // its user may have seen more when he read those rows
  HBKey<15> path;
  path.Concat(proxy.GetTableKey(), KItems);
  HBPosition rows;
  if (IsTempTableKey(proxy.GetTableKey())) return false;
  if (proxy.IsForeignTable()) {
    rows.SetAnchor(proxy.GetRecordFile(), path);  // they come when they are asked for
  } else if (!rows.GetAnchor(proxy.GetRecordFile(), path)) {
    return false;
  }
  bool const seesAll = fileUser.GetAllAccess(mCursor.GetAccessFlags()) != DBFileUser::kNotAll;
  if (!seesAll &&
      DBAccess(fileUser, proxy.GetTableKey()).GetRowAccessLevel(DBAccess::kView) != DBAccess::kAllRows)
    return false;
  std::vector<HBKey<10>> columns;
  for (Field& field : mFields) {
    DBField::FieldDefinition const& definition = field.field->GetFieldDefinition();
    field.column = -1;
    if (!IsStored(*field.field) || (!seesAll && field.field->GetAccessLevel() < DBField::kReadOnly) ||
        MissedValues::Has(proxy, field.key))
      continue;
    field.column = static_cast<std::int32_t>(columns.size());
    field.type = static_cast<DBDataType>(definition.dataType);
    columns.emplace_back(field.key);
  }
  mReadsPages = !columns.empty();
  mReader = HBRowReader(rows, std::move(columns));
  return mReadsPages;
}

void DBRowReader::SetRow(std::uint64_t row) {
  mCursor.Set(HBSerialKey<9>(row));
  DBFile const* const file = mCursor.GetRecordFileUser().GetMainFile();
  DBFormerRows const* const former = DBCursorValues::GetFormerRows(mCursor);
  bool const isSameMoment = former && former->GetMoment() == mFormerMoment;
  bool const isCurrent = mIsPrepared && file &&
                         (mMoment == Moment::kRead || isSameMoment || file->GetRecordStamp() == mFileStamp) &&
                         mSchemaVersion == mCursor.GetRecordFileUser().GetAccessVersion();
  ++mAt;
  bool const isNext = isCurrent && mAt < mReader.GetRows().size() && mReader.GetRows()[mAt] == row;
  mIsAtHand = isNext || (isCurrent && FindRow(row));
  bool isKnown =
      former && former->Find(row);  // whoever has left it there may have changed it again and again
  if (!mIsAtHand && !isKnown) {
    mFormerMoment = former ? former->GetMoment() : 0;
    mIsAtHand = Read(row, isCurrent);
    if (former) former->Follow();
    isKnown = former && former->Find(row);
  }
  mIsAtHand = mIsAtHand && !isKnown && !IsHeld(row);
}

bool DBRowReader::FindRow(std::uint64_t row) {
  std::vector<std::uint64_t> const& rows = mReader.GetRows();
  if (rows.empty() || row < rows.front() || row > rows.back()) return false;
  auto const found = std::lower_bound(rows.begin(), rows.end(), row);
  if (*found != row) return false;
  mAt = static_cast<std::size_t>(found - rows.begin());
  return true;
}

// Where others, or the caller himself, commit all the time, little is read in advance. Most lists are short, and come
// whole.
bool DBRowReader::Read(std::uint64_t row, bool wasCurrent) {
  if (wasCurrent && (mMoment == Moment::kRead || (row >= mLookedFrom && row <= mLookedTo)))
    return false;  // it was not there
  std::size_t const fewest = mExpectsAll ? 8 : 32;
  constexpr std::size_t kMost = 512;
  mRowsAtOnce = wasCurrent ? std::min(mRowsAtOnce * 4, kMost) : fewest;
  DBFileUser& fileUser = mCursor.GetRecordFileUser();
  if (!fileUser.HasFile() || !Prepare()) return false;
  mFileStamp = fileUser.GetMainFile()->GetRecordStamp();
  mAt = 0;
  if (mMoment != Moment::kAny) {
    ReadAtOnce();
    return FindRow(row);
  }
  DBTableProxy& proxy = mCursor.GetTableProxy();
  if (proxy.IsForeignTable()) mRowsAtOnce = kMost;
  if (mExpectsAll) {
    if (proxy.IsForeignTable())
      static_cast<void>(proxy.LoadRecordsFrom(HBSerialKey<9>(row), static_cast<std::int64_t>(mRowsAtOnce)));
    mReader.ReadFrom(row, mRowsAtOnce);
    mLookedTo = mReader.GetRows().empty() ? UINT64_MAX : mReader.GetRows().back();
  } else {
    if (mNext >= mExpected.size() || mExpected[mNext] != row)
      mNext = static_cast<std::size_t>(std::lower_bound(mExpected.begin(), mExpected.end(), row) -
                                       mExpected.begin());
    std::span<std::uint64_t const> next = mExpected.subspan(mNext);
    next = next.first(std::min(next.size(), mRowsAtOnce));
    if (next.empty() || next.front() != row) next = {&row, 1};
    if (proxy.IsForeignTable()) {
      DBTempRidList wanted(fileUser);
      wanted.Add(next);
      static_cast<void>(proxy.LoadRecords(wanted));  // the cursor says why a record is missing
    }
    mReader.Read(next);
    mNext += next.size();
    mLookedTo = next.back();
  }
  mLookedFrom = row;
  return !mReader.GetRows().empty() && mReader.GetRows().front() == row;
}

// Neither the session's own changes nor what an application supplies in place of stored values are in the pages, and of an external
// table only the records that somebody has asked for.
bool DBRowReader::FindRows(std::size_t field, std::uint64_t& next,
                           std::function<bool(std::string_view)> const& skips,
                           std::vector<std::uint64_t>& found) {
  constexpr std::size_t kMost = 1 << 14;
  DBFileUser& fileUser = mCursor.GetRecordFileUser();
  DBTableProxy& proxy = mCursor.GetTableProxy();
  if (typeid(fileUser) != typeid(DBFileUser) || proxy.HasHeldRows() || proxy.IsForeignTable()) return false;
  if (!fileUser.HasFile() || !Prepare() || mFields[field].column < 0) return false;
  mReader.Find(next, kMost, static_cast<std::size_t>(mFields[field].column), skips, found);
  return true;
}

void DBRowReader::ExpectAtOnce(std::span<std::uint64_t const> rows) {
  if (!std::is_sorted(rows.begin(), rows.end())) {
    mAscending.assign(rows.begin(), rows.end());
    std::sort(mAscending.begin(), mAscending.end());
    rows = mAscending;
  }
  Expect(false, rows);
  mMoment = Moment::kToCome;
}

// Whoever commits waits for that. So a long list is first read in pieces, which does as well if nobody commits meanwhile.
void DBRowReader::ReadAtOnce() {
  constexpr std::size_t kPiece = 10'000;
  DBFile const& file = *mCursor.GetRecordFileUser().GetMainFile();
  std::size_t const size = mExpected.size();
  mMoment = Moment::kRead;
  mReader.Read(mExpected.first(std::min(size, kPiece)));
  if (size <= kPiece) return;
  bool const hasFormer = DBCursorValues::GetFormerRows(mCursor) != nullptr;
  for (std::size_t at = kPiece; at < size && (hasFormer || file.GetRecordStamp() == mFileStamp); at += kPiece)
    mReader.ReadMore(mExpected.subspan(at, std::min(size - at, kPiece)));
  if (!hasFormer && file.GetRecordStamp() != mFileStamp) mReader.Read(mExpected);
}

// What the session's own transactions make of a record is not in its page.
bool DBRowReader::IsHeld(std::uint64_t row) {
  DBTableProxy& proxy = mCursor.GetTableProxy();
  if (mCursor.HasAccessFlag(DBCursor::kInFile)) return false;
  if (std::uint32_t const stamp = proxy.GetDirtyCount(); stamp != mTableStamp) {
    mTableStamp = stamp;
    mHasHeld = proxy.HasHeldRows();
  }
  return mHasHeld && proxy.IsHeld(row);
}

bool DBRowReader::GetBytes(std::string_view& bytes, std::size_t field) {
  Field const& wanted = mFields[field];
  if (!mIsAtHand || wanted.column < 0) return false;
  if (mCursor.GetRecordFileUser().OnDataRequest(mCursor, *wanted.field, 1, mSupplied) != kErrorMissing)
    return false;
  HBRowReader::Value const value = Get(wanted);
  bytes = value.state == HBRowReader::kMissing ? std::string_view() : value.bytes;
  return value.state != HBRowReader::kBranch;
}

DBError DBRowReader::GetData(DBData& value, std::size_t field) {
  Field const& wanted = mFields[field];
  HBRowReader::Value const found =
      mIsAtHand && wanted.column >= 0 ? Get(wanted) : HBRowReader::Value{HBRowReader::kBranch, {}};
  if (found.state == HBRowReader::kBranch)
    return mCursor.GetData(value, DBFieldSpec(mCursor.GetTableAliasKey(), wanted.key), *wanted.field);
  DBFileUser& fileUser = mCursor.GetRecordFileUser();
  if (DBError const error = fileUser.OnDataRequest(mCursor, *wanted.field, 1, value); error != kErrorMissing)
    return error;
  if (found.state == HBRowReader::kMissing) {
    value.Clear(wanted.type);
    return 0;
  }
  DBError const error = value.LoadBytes(fileUser, found.bytes, wanted.type);
  return error == kErrorMissing ? DBError() : error;
}

}  // namespace Velmar
