#include "vaultine/sql/RecordChanges.h"

#include <algorithm>
#include <cstring>
#include <map>
#include <optional>
#include <utility>

#include "DBFieldCatalog.h"
#include "DBFileUser.h"
#include "DBKeys.h"
#include "DBTableProxy.h"
#include "DBTransaction.h"
#include "VQLError.h"
#include "support/MemoryReserve.h"
#include "support/Task.h"
#include "vaultine/records/DBDependents.h"
#include "vaultine/records/DBRowReader.h"
#include "vaultine/sql/Messages.h"
#include "vaultine/values/DBRowValues.h"

namespace VQL {

namespace {

constexpr std::uint32_t kFollowsOthers = DBField::kLookup | DBField::kEnterCalculation;
constexpr std::uint16_t kAsEngine = DBCursor::kIgnorePrivileges | DBCursor::kHideAccessErrors;
constexpr std::uint16_t kIsLong = 0xFFFF;  // instead of a value's length

// As records have it, behind its length. False for a long one, which is only noted.
bool AppendStored(std::string& values, DBData& value, DBFileUser const& fileUser, DBDataType type) {
  char bytes[DBData::kMostInNode];
  std::optional<std::size_t> const size = value.SaveBytes(fileUser, type, bytes);
  std::uint16_t const length = size ? static_cast<std::uint16_t>(*size) : kIsLong;
  values.append(reinterpret_cast<char const*>(&length), sizeof length).append(bytes, size.value_or(0));
  return size.has_value();
}

bool EndsStatement(DBError const& error) {
  return error == kErrorDiskFull || error == kErrorCannotStoreFile || error == kErrorFileClosed ||
         IsLoss(error);
}

DBData ReadValue(DBRecordCursor const& record, DBFieldSpec const& place, DBField const& field) {
  DBData value;
  if (record.GetData(value, place, field) != 0) value.Clear(field.GetDataType());
  return value;
}

// A parameter may get its value once the statement has been read. Of "12,50" a field would have the 12; dates it checks itself.
bool IsCut(Value const& value, DBDataType type) {
  if (value.GetType() != kDataText || !IsNumberType(type)) return false;
  Value number(value);
  number.ConvertTo(type);
  return number.IsNull();
}

HBKey<10> GetPlace(DBFieldSpec const& spec) {
  HBKey<10> key;
  spec.GetFieldRepetitionKey(key);
  return key;
}

HBKey<15> GetGlobalsPath(DBTableProxy const& table) {
  HBKey<15> path(table.GetTableKey());
  path.Append(KGlobal);
  return path;
}

}  // namespace

DBError ContainerExpr::Build(Value& value, QuadChar type, unistring const& fileName) {
  bool const isPlain = type == QuadChar() && fileName.empty();
  if (!value.IsContainer() || value.GetContainer().GetCount() == 0) return 0;
  DBBinaryData& source = value.GetContainer();
  bool const isLiteral = source.GetIndex(QuadChar::kType_VQLConst) >= 0;
  if (isPlain && !isLiteral) return 0;
  ByteBuffer bytes;
  ByteBuffer* literal = nullptr;
  Error error = isLiteral ? source.GetData(QuadChar::kType_VQLConst, literal) : source.GetContent(bytes);
  if (error != 0) return error;
  if (literal) bytes = *literal;
  DBBinaryData made;
  error = !fileName.empty() ? made.LoadFromByteBuffer(bytes, fileName)
                            : made.LoadFromByteBuffer(bytes, isPlain ? QuadChar(QuadChar::kType_FILE) : type);
  if (error == 0) value.SetContainer(made);
  return error;
}

int ContainerExpr::Solve(Value& result) {
  if (int const error = mValue.Solve(result); error != 0) return error;
  if (!result.IsNull() && !result.IsContainer()) result.SetContainer(DBBinaryData());
  return Build(result, mType, mFileName).GetCode();
}

// Of the whole table: some are entered from others.
void RecordChange::KeepGlobals(TableInfo const& table) {
  mWrittenGlobals.clear();
  auto const isGlobal = [](DBField const& field) {
    return field.HasOptions(DBField::kGlobal) && field.GetFieldType() == DBField::kDataField;
  };
  bool const isGiven = std::any_of(mTargets.begin(), mTargets.end(), [&](TargetField const& target) {
    return isGlobal(*target.column->field);
  });
  if (!isGiven && !table.GetProxy().GetFieldCatalog().HasEnteredGlobal()) return;
  DBRecordCursor record(GetFileUser(), table.GetKey());
  record.SetAccessFlags(kAsEngine);
  DBMemberTypedIterator<DBField> fields(table.GetProxy().GetFieldCatalog(), DBCatalog::kByKey);
  fields.SetIgnorePrivileges(true);
  while (DBField const* const field = fields.GetNext()) {
    bool const isWritten = field->HasAnyOfOptions(kFollowsOthers) ||
                           std::any_of(mTargets.begin(), mTargets.end(), [&](TargetField const& target) {
                             return target.column->key == field->GetKey();
                           });
    for (std::int16_t i = 1; isGlobal(*field) && i <= field->GetMaxRepetitions(); ++i) {
      DBFieldSpec const place(table.GetKey(), HBSerialKey<5>(field->GetKey()), i);
      mGlobals.emplace_back(place, ReadValue(record, place, *field));
      if (isWritten) mWrittenGlobals.push_back(place);
    }
  }
  mGlobalsOfGuest.reset();
  DBFileUser const& owner = table.GetProxy().GetFileUser();
  if (!owner.IsRemote()) return;
  HBPosition const own(owner.GetTempFile(), KNull);
  mGlobalsOfGuest.emplace(owner.GetTempFile());
  if (!mGlobalsOfGuest->CopyFrom(own, GetGlobalsPath(table.GetProxy()), 0, nullptr)) mGlobalsOfGuest.reset();
}

// A guest has them in his temporary file. Once his host is lost he can write none by their fields any more.
void RecordChange::PutGlobalsBackWithoutHost(DBTableProxy& table) {
  HBPosition own(table.GetFileUser().GetTempFile(), KNull);
  own.CopyFrom(*mGlobalsOfGuest, GetGlobalsPath(table), 0, nullptr);
  for (auto const& [place, value] : std::exchange(mGlobals, {})) {
    HBKey<10> const key = GetPlace(place);
    if (!table.IsEnteredGlobal(key)) continue;
    if (value.GetNativeType() == kDataContainer)
      table.KeepGlobalContainer(key, value.GetBinaryData().GetStored());
    table.SetGlobalRecordDirty(key);
  }
}

void RecordChange::PutGlobalsBack() {
  if (mGlobals.empty()) return;
  MemoryReserve const reserve;  // the statement may have failed for want of it
  DBTableProxy& table = GetFileUser().GetTableProxy(mGlobals.front().first.GetTableKey());
  if (mGlobalsOfGuest && !table.GetFileUser().HasFile()) return PutGlobalsBackWithoutHost(table);
  PutGlobals(std::exchange(mGlobals, {}));
}

RecordChange::Globals RecordChange::ReadGlobals() {
  Globals now;
  for (DBFieldSpec const& place : mWrittenGlobals) {
    DBRecordCursor record(GetFileUser(), place.GetTableKey());
    record.SetAccessFlags(kAsEngine);
    now.emplace_back(place, ReadValue(record, place, DBField(GetFileUser(), place)));
  }
  return now;
}

void RecordChange::PutGlobals(Globals former) {
  std::vector<HBSerialKey<5>> const none;
  DBTransaction transaction;
  for (auto& [place, value] : former) {
    DBField const field(GetFileUser(), place);
    DBRecordCursor record(GetFileUser(), place.GetTableKey());
    record.SetAccessFlags(kAsEngine);
    record.SetAutoEntryEnabled(true, &none);  // what was entered is put back, too
    DBData const now = ReadValue(record, place, field);
    if (!(now.GetAsText() == value.GetAsText()) || !DBData::ExactEqual(now, value, field.GetDataType()))
      static_cast<void>(record.PutData(transaction, value, place, field, nullptr, false));
  }
}

// A field that looks its value up, or calculates it from others, takes what the statement gives it, wherever that stands among the
// values of those others. NULL leaves it free to do so.
void RecordChange::BeginRecord(TableInfo& table) {
  bool const areEntered = std::any_of(mTargets.begin(), mTargets.end(), [](TargetField const& target) {
    return target.column->field->HasAnyOfOptions(kFollowsOthers);
  });
  if (!areEntered) return;
  std::uint32_t const version = table.GetProxy().GetFileUser().GetLocalSchemaVersion();
  if (mFields.empty() || version != mSchemaVersion) {  // what others have added is entered, too
    mFields.clear();
    mRoundedFields.clear();
    mSchemaVersion = version;
    DBMemberTypedIterator<DBField> fields(table.GetProxy().GetFieldCatalog(), DBCatalog::kByKey);
    fields.SetIgnorePrivileges(true);
    while (DBField const* const field = fields.GetNext()) {
      mFields.emplace_back(field->GetKey());
      if (field->GetSqlScale() >= 0 && !field->HasOptions(DBField::kLookup))
        mRoundedFields.emplace_back(field->GetKey());
    }
  }
  mFreeFields = mFields;
  table.GetCursor().SetAutoEntryEnabled(true, &mFreeFields);
}

DBError RecordChange::Put(TableInfo& table, TargetField const& target, Value const& value) {
  HBSerialKey<5> const& key = target.column->key;
  bool const isRounded = std::find(mRoundedFields.begin(), mRoundedFields.end(), key) != mRoundedFields.end();
  // The formula that cuts off decimals has the default of its column, too. Only a new record gets that in place of NULL.
  bool const staysEmpty = isRounded && value.IsNull() && GetType() == Query::kUpdateQuery;
  if (staysEmpty) {
    std::vector<HBSerialKey<5>> others = mFreeFields;
    std::erase(others, key);
    table.GetCursor().SetAutoEntryEnabled(true, &others);
  }
  DBError const error = PutValue(table, target, value);
  if (staysEmpty) table.GetCursor().SetAutoEntryEnabled(true, &mFreeFields);  // another repetition is cut off
  if (error == 0 && !value.IsNull() && !isRounded && target.column->field->HasAnyOfOptions(kFollowsOthers)) {
    std::erase(mFreeFields, key);
    table.GetCursor().SetAutoEntryEnabled(true, &mFreeFields);
  }
  return error;
}

DBError RecordChange::PutValue(TableInfo& table, TargetField const& target, Value const& value) {
  TableInfo::Column const& column = *target.column;
  if (value.IsNull() && column.field->HasValidationOptions(DBField::kNotEmpty)) return kErrorMustNotBeEmpty;
  if (IsCut(value, column.type)) return VQLError(VQLError::kMeaning, {}, kWrongType);
  if (value.IsContainer()) {
    Value made(value);  // the result of a query stays as it is
    if (made.GetContainer().GetCount() == 0) return 0;
    if (DBError const error = ContainerExpr::Build(made, {}, {}); error != 0) return error;
    made.Get(mData);
  } else {
    value.Get(mData);
  }
  return table.GetCursor().PutData(*GetEnv().transaction, mData,
                                   DBFieldSpec(table.GetKey(), column.key, target.repetition), *column.field,
                                   nullptr, false);
}

void RecordChange::NoteFailure(DBError const& error) {
  if (error == 0 || !EndsStatement(mRowError)) mRowError = error;
}

DBError RecordChange::Finish() {
  DBError const error = std::exchange(mRowError, DBError());
  if (DBError const loss = Velmar::GetLoss(GetFileUser()); loss != 0) {
    mResultSize = 0;
    return loss;  // what was read as NULL is in records that lie elsewhere
  }
  if (EndsStatement(error)) mResultSize = 0;
  if (!GetEnv().task->Continue()) {
    mResultSize = 0;
    return kErrorCancelled;
  }
  return mResultSize == 0 && error != 0 ? WhyNothingChanged(error) : DBError();
}

// A guest may hear with his first record that others have changed the table.
DBError RecordChange::WhyNothingChanged(DBError const& error) const {
  DBError const change = CheckTables();
  return change != 0 ? change : error;
}

// --- INSERT ------------------------------------------------------------------------------------------------

void InsertStatement::AddRow(std::vector<Expression*> values) {
  for (Expression*& value : values) {
    auto const* const constant = dynamic_cast<Constant*>(value);
    if (constant && constant->IsDefault()) value = nullptr;
  }
  mRows.push_back(std::move(values));
}

DBError InsertStatement::AddRecord(auto&& write) {
  DBTransaction& transaction = *GetEnv().transaction;
  DBRecordCursor& cursor = mTable->GetCursor();
  Globals globals = ReadGlobals();
  BeginRecord(*mTable);
  mHeldRows.push_back(0);  // so that one that is there is known, also when memory ends
  if (DBError const error = cursor.Create(transaction); error != 0) {
    mHeldRows.pop_back();
    return mResultSize == 0 ? WhyNothingChanged(error) : error;
  }
  mHeldRows.back() = cursor.GetRowKey().GetValue();
  DBError error = write();
  if (error == 0 && !mTable->GetProxy().IsForeignTable()) error = transaction.Validate(cursor);
  if (error == 0) {
    ++mResultSize;
    mLastModifiedRow = cursor.GetRowKey();
    return 0;
  }
  static_cast<void>(transaction.RemoveRow(cursor));
  mHeldRows.pop_back();
  PutGlobals(std::move(globals));
  NoteFailure(error);
  return 0;
}

// Its transaction may have other work, and go on after an error.
DBError InsertStatement::Run() {
  if (DBError const error = mTable->OpenCursor(); error != 0) return error;
  NoteFailure(0);  // a former run may have ended before it told
  KeepGlobals(*mTable);
  DBError error = Try([this] { return RunQueries(); });
  DBDependents::Half const half(*GetEnv().transaction);
  if (error == 0) error = Try([this] { return AddRecords(); });
  if (error != 0) {
    ReleaseRows(*mTable);
    PutGlobalsBack();
  }
  return error;
}

// Before the first record is added, and until then the transaction has only its other work.
DBError InsertStatement::RunQueries() {
  if (DBError const error = TakeNews(); error != 0) return error;
  if (mSource) return RunAtOnce(*mSource);
  // Queries keep what they have found, and would count new records.
  auto const runQueries = [&] {
    Value value;
    for (std::vector<Expression*> const& row : mRows) {
      for (Expression* const expression : row) {
        if (expression) static_cast<void>(expression->Solve(value));
      }
    }
    return 0;
  };
  return HasQueries() ? RunAtOnce(runQueries) : DBError();
}

DBError InsertStatement::AddRecords() {
  Task& task = *GetEnv().task;
  if (!mSource) {
    Value value;
    for (std::vector<Expression*> const& row : mRows) {
      if (!task.Continue()) break;
      DBError const error = AddRecord([&]() -> DBError {
        for (std::size_t i = 0; i < row.size(); ++i) {
          if (!row[i]) continue;
          if (int const code = row[i]->Solve(value); code != 0) return code;
          if (DBError const refused = Put(*mTable, mTargets[i], value); refused != 0) return refused;
        }
        return 0;
      });
      if (error != 0) return error;
    }
    return Finish();
  }
  ResultRows const& rows = mSource->GetRows();
  for (std::size_t row = 0; row < rows.GetCount() && task.Continue(); ++row) {
    DBError const error = AddRecord([&]() -> DBError {
      for (std::size_t i = 0; i < mTargets.size(); ++i) {
        if (DBError const refused = Put(*mTable, mTargets[i], rows[row][i]); refused != 0) return refused;
      }
      return 0;
    });
    if (error != 0) return error;
  }
  return Finish();
}

// --- UPDATE ------------------------------------------------------------------------------------------------

DBError UpdateStatement::Run() {
  auto& query = static_cast<SelectQuery&>(*GetResult());
  TableInfo& table = *query.GetTables()[0];
  for (TargetField const& target : mTargets) {
    if (target.column->field->GetAccessLevel() == DBField::kReadWrite) continue;
    if (DBError const loss = Velmar::GetLoss(table.GetProxy().GetFileUser()); loss != 0) return loss;
    return DBFieldError(kErrorAccessDenied, mFileUser,
                        DBFieldSpec(table.GetKey(), target.column->key, target.repetition));
  }
  if (DBError const error = HoldRows(query, 0); error != 0) return error;
  mWritten.clear();
  mFormer.clear();
  ResultRows const& rows = query.GetRows();
  DBDependents::Half const half(*GetEnv().transaction);
  DBError const error = Try([&] {
    KeepGlobals(table);
    for (std::size_t row = 0; row < rows.GetCount() && GetEnv().task->Continue(); ++row) {
      HBSerialKey<9> const key = GetRowKey(rows[row][0]);
      table.GetCursor().Set(key);
      if (!Write(table, rows[row] + 1)) continue;
      ++mResultSize;
      mLastModifiedRow = key;
    }
    return Finish();
  });
  if (error != 0) {
    MemoryReserve const reserve;  // the statement may have failed for want of it
    for (FormerRecord const& former : mFormer) PutBack(table, former);
    ReleaseRows(table);
    PutGlobalsBack();
  }
  mFormer.clear();
  return error;
}

// After a failure the record is as it was before the statement.
bool UpdateStatement::Write(TableInfo& table, Value const* values) {
  bool const isOwn = HoldsByItself(table.GetCursor().GetRowKey().GetValue());
  if (DBError const loss = isOwn ? DBError() : Keep(table); loss != 0) {
    NoteFailure(loss);
    return false;
  }
  Globals globals = ReadGlobals();
  BeginRecord(table);
  for (std::size_t i = 0; i < mTargets.size(); ++i) {
    DBError const error = Put(table, mTargets[i], values[i]);
    if (error == 0) continue;
    NoteFailure(error);
    if (isOwn) {
      static_cast<void>(GetEnv().transaction->RemoveRow(table.GetCursor()));
    } else {
      PutBack(table, mFormer.back());
      mFormer.pop_back();
    }
    PutGlobals(std::move(globals));
    return false;
  }
  return true;
}

// Of a record that the transaction held before: the fields that are named, and those that may follow them.
DBError UpdateStatement::Keep(TableInfo& table) {
  if (mWritten.empty()) {
    DBFieldCatalog& catalog = table.GetProxy().GetFieldCatalog();
    auto const add = [&](HBSerialKey<5> const& key, std::int16_t repetition) {
      mWritten.push_back(
          {DBFieldSpec(table.GetKey(), key, repetition), std::make_unique<DBField>(catalog, key)});
    };
    for (TargetField const& target : mTargets) add(target.column->key, target.repetition);
    DBMemberTypedIterator<DBField> fields(catalog, DBCatalog::kByKey);
    fields.SetIgnorePrivileges(true);
    while (DBField const* const field = fields.GetNext()) {
      std::int16_t const last = field->HasAnyOfOptions(kFollowsOthers) ? field->GetMaxRepetitions() : 0;
      for (std::int16_t i = 1; i <= last; ++i) add(HBSerialKey<5>(field->GetKey()), i);
    }
    NoteCalculated(catalog);
  }
  DBRecordCursor record(table.GetCursor());
  record.SetAccessFlags(kAsEngine);
  FormerRecord former{record.GetRowKey(), {}, {}, {}, {}};
  for (auto const& [place, field] : mWritten) {
    DBTempDataPtr value;
    DBError const error = record.GetData(*value, place, *field);
    if (EndsStatement(error)) return error;  // nothing would be put back in place of what is there
    if (error != 0) value->Clear(field->GetDataType());
    if (!AppendStored(former.values, *value, table.GetProxy().GetFileUser(), field->GetDataType()))
      former.longValues.push_back(*value);
    DBHeldRow const* const held = table.GetProxy().FindWorkingValues(former.row);
    former.areChanged.push_back(held && held->Find(GetPlace(place)));
    former.areLeft.push_back(held && held->GetLeftToHost().contains(GetPlace(place)));
  }
  mFormer.push_back(std::move(former));  // whole, or not at all
  return 0;
}

// Before the first value is written: once the host of the file is lost nobody can tell.
void UpdateStatement::NoteCalculated(DBFieldCatalog const& catalog) {
  std::vector<HBSerialKey<5>> changed;
  for (WrittenField const& written : mWritten) {
    HBSerialKey<5> const key = written.place.GetFieldKey();
    if (changed.empty() || !(changed.back() == key)) changed.push_back(key);
  }
  std::map<HBSerialKey<7>, DBDepend::DBTriggerRec> triggers;
  DBDepend::ExpandDependencyList(catalog, changed, false, triggers);
  mCalculated.clear();
  for (auto const& [number, trigger] : triggers) {
    bool const isOfRecord = !(trigger.flags & DBDepend::DBTriggerRec::kGlobal);
    if (trigger.GetFieldType() == DBField::kCalculation && isOfRecord) mCalculated.push_back(trigger.field);
  }
}

void UpdateStatement::PutBack(TableInfo& table, FormerRecord const& former) {
  std::vector<HBSerialKey<5>> const none;
  DBRecordCursor record(table.GetCursor());
  record.Set(former.row);
  record.SetAccessFlags(kAsEngine);
  record.SetAutoEntryEnabled(true, &none);  // what was entered is put back, too
  DBTableProxy& proxy = table.GetProxy();
  DBFileUser const& fileUser = proxy.GetFileUser();
  bool isAnyRefused = false;  // without the host of the file, or on a full disk
  std::string_view values = former.values;
  auto nextLong = former.longValues.begin();
  auto isChanged = former.areChanged.begin();
  auto isLeft = former.areLeft.begin();
  for (auto const& [place, field] : mWritten) {
    DBDataType const type = field->GetDataType();
    std::uint16_t length = 0;
    std::memcpy(&length, values.data(), sizeof length);
    std::string_view const stored = values.substr(0, sizeof length + (length == kIsLong ? 0 : length));
    values.remove_prefix(stored.size());
    DBData value;
    if (length == kIsLong) {
      value = *nextLong++;
    } else {
      static_cast<void>(value.LoadBytes(fileUser, stored.substr(sizeof length), type));
    }
    DBTempDataPtr now;
    std::string bytes;
    if (record.GetData(*now, place, *field) != 0) now->Clear(type);
    bool const isShort = AppendStored(bytes, *now, fileUser, type);
    bool const isSame =
        fileUser.HasFile() && bytes == stored && (isShort || DBData::ExactEqual(*now, value, type));
    bool const isRefused =
        !isSame && record.PutData(*GetEnv().transaction, value, place, *field, nullptr, false) != 0;
    isAnyRefused = isAnyRefused || isRefused;
    DBHeldRow* const held = proxy.FindWorkingValues(former.row);
    if (!*isChanged++) {
      // A guest reads nothing in a field that is hidden from him, and his host would take that for its value.
      if (held) held->Forget(GetPlace(place));
      proxy.NoteWorkingValue();
    } else if (held && isRefused) {
      DBDependents::PutBack(record, *held, place, value, type);
    }
    bool const wasLeft = *isLeft++;
    if (held && wasLeft) {
      held->LeaveToHost(GetPlace(place));
    } else if (held) {
      held->TakeFromHost(GetPlace(place));
    }
  }
  DBHeldRow* const held = proxy.FindWorkingValues(former.row);
  if (held && isAnyRefused) DBDependents::CalculateAnew(record, *held, mCalculated);
}

// --- DELETE ------------------------------------------------------------------------------------------------

DBError DeleteStatement::Run() {
  auto& query = static_cast<SelectQuery&>(*GetResult());
  if (DBError const error = HoldRows(query, 0, DBRecordCursor::kToDelete); error != 0) return error;
  DBError const error =
      GetEnv().task->Continue() ? Try([&] { return DeleteHeld(query); }) : DBError(kErrorCancelled);
  if (error != 0) ReleaseRows(*query.GetTables()[0]);
  return error;
}

DBError DeleteStatement::DeleteHeld(SelectQuery& query) {
  ResultRows const& rows = query.GetRows();
  if (rows.GetCount() == 0) return 0;
  TableInfo const& table = *query.GetTables()[0];
  DBError error;
  auto const found = DBResultSet::Create(table.GetFileUser(), table.GetKey(), KNull, false, &error);
  if (error != 0) return error;
  for (std::size_t row = 0; row < rows.GetCount(); ++row) found->GetRowIdList().Add(GetRowKey(rows[row][0]));
  error = DBRecordCursor(found).DeleteAll(*GetEnv().transaction);
  if (error == 0) error = Velmar::GetLoss(GetFileUser());
  if (error != 0) return error;
  mLastModifiedRow = GetRowKey(rows[rows.GetCount() - 1][0]);
  mResultSize = static_cast<std::int64_t>(rows.GetCount());
  return 0;
}

int CursorRow::Solve(Value& result) {
  result.SetNull();
  SQLCursorEntry const* const cursor = mCursors.FindCursor(mId);
  if (!cursor) return kErrorNoCursor;
  HBSerialKey<9> const row = cursor->GetRowKey();
  if (row == KUnknown) return kErrorCursorNotOpen;
  result = Value(FixPt(row.GetValue()));
  return 0;
}

}  // namespace VQL
