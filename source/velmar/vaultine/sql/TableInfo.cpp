#include "vaultine/sql/TableInfo.h"

#include <algorithm>

#include "DBFieldCatalog.h"
#include "DBFile.h"
#include "DBFileUser.h"
#include "DBPrivileges.h"
#include "DBTableProxy.h"
#include "vaultine/schema/DBTableFacts.h"

namespace VQL {

TableInfo::TableInfo(DBFileUser& fileUser, unistring const& name, HBSerialKey<5> const& table)
    : mName(name),
      mKey(table),
      mFileUser(&fileUser),
      mProxy(&fileUser.GetTableProxy(table)),
      mResultsStamp(GetResultsStamp()) {}

TableInfo::TableInfo(unistring const& name, std::shared_ptr<SystemTable const> table)
    : mName(name), mSystemTable(std::move(table)) {
  for (SystemTable::Column const& described : mSystemTable->columns) {
    Column& column = mColumns.emplace_back();
    column.name = described.name;
    column.type = described.type;
    column.index = static_cast<std::uint16_t>(mColumns.size() - 1);
  }
}

DBError TableInfo::GetAccess() {
  if (mSystemTable) return 0;
  if (DBError const status = mProxy->GetStatus(); status != 0) return status;
  DBAccess const access(mProxy->GetFileUser(), mProxy->GetTableKey());
  DBAccess::RowLevel const level = access.GetRowAccessLevel(DBAccess::kView);
  if (level == DBAccess::kNoRows) {
    DBError const loss = Velmar::GetLoss(mProxy->GetFileUser());  // without a host nobody may see any
    return loss != 0 ? loss : DBFieldError(kErrorNoRecordAccess, *mFileUser, DBFieldSpec(mKey, KUnknown));
  }
  mChecksRows = level == DBAccess::kLimitedRows;
  if (mChecksRows) mAccess = access;
  return OpenCursor();
}

bool TableInfo::HasFormerRules() const {
  return !mChecksRows || DBAccess(mProxy->GetFileUser(), mProxy->GetTableKey()) == mAccess;
}

DBError TableInfo::OpenCursor() {
  if (!mCursor) {
    mCursor = std::make_unique<DBRecordCursor>(*mFileUser, mKey);
    mReader = MakeReader(mWithEachRow);
  }
  return mCursor->GetRowSet()->GetStatus();
}

// --- Columns -----------------------------------------------------------------------------------------------

TableInfo::Column& TableInfo::GetSpecialColumn(Column::Kind kind) {
  for (Column& column : mColumns) {
    if (column.kind == kind) return column;
  }
  Column& column = mColumns.emplace_back();
  column.kind = kind;
  column.name = kind == Column::kRowId ? u"ROWID" : u"ROWMODID";
  return column;
}

TableInfo::Column& TableInfo::AddField(HBSerialKey<5> const& field) {
  for (Column& column : mColumns) {
    if (column.field && column.key == field) return column;
  }
  Column& column = mColumns.emplace_back();
  column.key = field;
  column.field = std::make_unique<DBField>(mProxy->GetFieldCatalog(), field);
  column.name = column.field->GetName();
  column.type = column.field->GetDataType();
  column.repetitions = column.field->GetMaxRepetitions();
  column.language = column.field->GetIndexLanguage();
  column.isStored = DBRowReader::IsStored(*column.field);
  return column;
}

TableInfo::Column* TableInfo::FindColumn(HBSerialKey<5> const& field) {
  return DBField(mProxy->GetFieldCatalog(), field).Exists() ? &AddField(field) : nullptr;
}

TableInfo::Column* TableInfo::FindColumn(unistring const& name) {
  if (mSystemTable) {
    for (Column& column : mColumns) {
      if (column.name.CaseInsensitiveEqual(name)) return &column;
    }
    return nullptr;
  }
  HBSerialKey<7> key = KUnknown;
  if (mProxy->GetFieldCatalog().GetKeyByName(name, key, true)) return &AddField(HBSerialKey<5>(key));
  return name.CaseInsensitiveEqual(u"ROWMODID") ? &GetSpecialColumn(Column::kRowModId) : nullptr;
}

std::vector<TableInfo::Column*> TableInfo::GetAllColumns() {
  std::vector<Column*> all;
  if (mSystemTable) {
    for (Column& column : mColumns) {
      if (column.kind == Column::kField) all.push_back(&column);
    }
    return all;
  }
  DBMemberTypedIterator<DBField> fields(mProxy->GetFieldCatalog(), DBCatalog::kByKey);
  while (DBField const* const field = fields.GetNext())
    all.push_back(&AddField(HBSerialKey<5>(field->GetKey())));
  return all;
}

std::uint32_t TableInfo::GetResultsStamp() const {
  return mProxy->GetFileUser().HasFile() ? mProxy->GetFacts().GetResultsStamp() : 0;
}

// In an index of another language there is nothing like the keys that were looked for. Where a calculation has been stored meanwhile,
// the records that were read lack its results.
bool TableInfo::HasAllColumns() const {
  if (mSystemTable) return true;
  bool const hasFormerResults = GetResultsStamp() == mResultsStamp;
  return mProxy->GetStatus() == 0 && std::all_of(mColumns.begin(), mColumns.end(), [&](Column const& column) {
           return !column.field ||
                  (column.field->Exists() && column.field->GetDataType() == column.type &&
                   column.field->GetIndexLanguage() == column.language &&
                   DBRowReader::IsStored(*column.field) == column.isStored &&
                   (hasFormerResults || column.field->GetFieldType() != DBField::kCalculation));
         });
}

// --- One state of the table --------------------------------------------------------------------------------

void TableInfo::AddTo(Velmar::DBMoment& moment) const {
  if (!mCursor) return;
  std::vector<HBKey<10>> columns;
  bool const areStored =
      !mChecksRows && std::all_of(mColumns.begin(), mColumns.end(), [](Column const& column) {
        return column.kind == Column::kRowId ||
               (column.place >= 0 && column.repetitions == 1 && DBRowReader::IsStored(*column.field));
      });
  for (Column const* const column : mExpected) columns.emplace_back(column->key);
  if (columns.empty()) columns.emplace_back(KModCount);
  // An edit of definitions may be about to change them in all records.
  bool const mayFollowEdit =
      !areStored ||
      (!mExpected.empty() && mExpected.front()->field->GetFieldCatalog().HasDeferredItems(~std::uint32_t{0}));
  moment.Add(*mCursor, areStored ? std::move(columns) : std::vector<HBKey<10>>(), mayFollowEdit);
}

// --- Rows --------------------------------------------------------------------------------------------------

void TableInfo::Expect(Column& column) {
  if (!column.field || column.place >= 0) return;
  ExpectLater(column);
  mWithEachRow = mExpected.size();
  if (mReader) mReader->AddField(*column.field);
}

void TableInfo::ExpectLater(Column& column) {
  if (!column.field || column.place >= 0) return;
  column.place = static_cast<int>(mExpected.size());
  mExpected.push_back(&column);
}

std::unique_ptr<DBRowReader> TableInfo::MakeReader(std::size_t columns) {
  auto reader = std::make_unique<DBRowReader>(*mCursor);
  for (std::size_t i = 0; i < columns; ++i) reader->AddField(*mExpected[i]->field);
  return reader;
}

void TableInfo::ExpectNews() {
  mHasNews = !mSystemTable && mProxy->IsForeignTable();
  DBFile* const file = mHasNews ? mProxy->GetFileUser().GetMainFile() : nullptr;
  if (file) file->TouchRecordStamp();  // what the reader has in memory is read again in any case
}

// Who changes all of them also means those that others have added since they were counted.
void TableInfo::TakeNews(bool ofAllRows) {
  if (!std::exchange(mHasNews, false)) return;
  mProxy->DropLoadedRecords();
  DBError const error = ofAllRows ? mProxy->NumberRecords() : DBError();
  if (error != 0) NoteError(error);
}

bool TableInfo::SetRow(std::uint64_t row) {
  mRow = row;
  mSaved = nullptr;
  mIsWhole = false;
  if (mSystemTable) return true;
  DBFormerRows const* const rows = GetFormerRows();
  if (rows && !rows->IsWhole()) return false;  // all begins anew, the sooner the better
  mReader->SetRow(row);
  bool const isSeen = !mChecksRows || mCursor->IsReadable();
  // A guest hears that a record is none of his when it is read, and rules may allow one that has no values.
  if (rows) {
    if (DBFormerRows::Row const* const former = rows->Find(row); former && !former->exists) return false;
  }
  if (isSeen) return true;
  NoteError(mProxy->LoadRecordsFrom(HBSerialKey<9>(row), 1));
  return false;
}

bool TableInfo::FindRows(std::uint64_t& next, std::vector<std::uint64_t>& rows) {
  Column const& column = *mSkipped.column;
  if (mChecksRows || column.place < 0) return false;
  int const behind = mSkipped.isDescending ? -1 : 1;
  auto const skips = [&](std::string_view bytes) {
    int order = 0;
    return mSkipped.last.CompareStored(bytes, order) && order == behind;
  };
  return mReader->FindRows(static_cast<std::size_t>(column.place), next, skips, rows);
}

void TableInfo::ReadWhole() {
  if (!mWholeReader) mWholeReader = MakeReader(mExpected.size());
  mWholeReader->Expect({&mRow, 1});
  mWholeReader->SetRow(mRow);
  mIsWhole = true;
}

int TableInfo::Read(Column const& column, std::int16_t repetition, Value& value) {
  if (IsAtHand(column) && repetition == 1 && !mGroup && !mIsNull) return ReadExpected(column, value);
  value.SetNull();
  if (mGroup) {
    auto const found = std::find_if(mGroup->begin(), mGroup->end(), [&](GroupValue const& known) {
      return known.table == this && known.column == &column && known.repetition == repetition;
    });
    if (found != mGroup->end()) value = found->value;
    return 0;
  }
  if (mIsNull) return 0;
  if (mSaved) mCursor->Set(HBSerialKey<9>(mRow));
  if (column.kind == Column::kRowId) {
    value = Value(FixPt(mRow));
  } else if (column.kind == Column::kRowModId) {
    value = Value(FixPt(mCursor->GetModCount()));
  } else if (mSystemTable) {
    if (repetition == 1) value = mSystemTable->rows[mRow - 1][column.index];
  } else {
    DBError const error = mCursor->GetData(mData, DBFieldSpec(mKey, column.key, repetition), *column.field);
    if (error != 0) return NoteError(error);
    value.Set(mData, column.type);
  }
  return 0;
}

int TableInfo::NoteError(DBError const& error) {
  if (mLoss == 0) mLoss = Velmar::GetLoss(*mProxy, error);
  if (!mChecksRows && error == kErrorNoRecordAccess) mWasRefused = true;
  return error.GetCode();
}

int TableInfo::ReadExpected(Column const& column, Value& value) {
  auto const place = static_cast<std::size_t>(column.place);
  if (mSaved) {
    value = mSaved[place];
    return 0;
  }
  DBRowReader& reader = mIsWhole ? *mWholeReader : *mReader;
  if (std::string_view bytes; reader.GetBytes(bytes, place) && value.SetStored(bytes, column.type)) return 0;
  value.SetNull();
  if (DBError const error = reader.GetData(mData, place); error != 0) return NoteError(error);
  value.Set(mData, column.type);
  return 0;
}

void SavedRows::Clear() {
  mRows.clear();
  mIsFull = false;
  mValues.Reset(mTable.mExpected.size());
}

// What can't be read is asked for again later, so that it has its error then.
void SavedRows::Add() {
  Value* const values = mValues.Add();
  bool hasValues = !mTable.mExpected.empty();
  for (std::size_t i = 0; i < mTable.mExpected.size() && hasValues; ++i)
    hasValues = mTable.Read(*mTable.mExpected[i], 1, values[i]) == 0;
  mRows.push_back({mTable.mRow, hasValues});
  mIsFull = mValues.IsFull();
}

bool SavedRows::Enter(std::size_t number) const {
  Row const& row = mRows[number];
  if (!row.hasValues) return mTable.SetRow(row.number);
  mTable.mRow = row.number;
  mTable.mSaved = mValues[number];
  return true;
}

}  // namespace VQL
