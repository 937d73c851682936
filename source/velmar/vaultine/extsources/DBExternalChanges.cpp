#include "vaultine/extsources/DBExternalChanges.h"

#include <algorithm>
#include <cmath>

#include "DBFieldCatalog.h"
#include "DBTableProxy.h"
#include "support/Digits.h"
#include "support/Unicode.h"
#include "vaultine/extsources/DBExternalTable.h"
#include "vaultine/extsources/DBOdbcSource.h"
#include "vaultine/values/DBRecordValues.h"

namespace Velmar {

using QNODBC::ODBCConnection;
using QNODBC::ODBCQuery;

namespace {

bool Load(DBRecordValues const& values, DBSQLColumn const& column, DBData& value) {
  value.Clear();
  return column.field != KNull && values.Get(value, column.field, column.type) == 0 && !value.IsEmpty();
}

// Where a text column takes no NULL, no text is an empty one.
bool IsEmptyText(DBSQLDialect const& dialect, DBSQLColumn const& column, DBData const& value) {
  return value.IsEmpty() && !column.Has(DBSQLColumn::kNullable) && dialect.KeepsEmptyTexts(column);
}

bool IsSame(DBData const& a, DBData const& b, DBDataType type) {
  return a.IsEmpty() || b.IsEmpty() ? a.IsEmpty() == b.IsEmpty() : DBData::ExactEqual(a, b, type);
}

bool HasSame(DBExternalTable const& table, DBRecordValues const& a, DBRecordValues const& b) {
  DBTempDataPtr first;
  DBTempDataPtr second;
  std::vector<DBSQLColumn> const& columns = table.GetColumns();
  return std::all_of(columns.begin(), columns.end(), [&](DBSQLColumn const& column) {
    Load(a, column, *first);
    Load(b, column, *second);
    return IsSame(*first, *second, column.type);
  });
}

// 102: somebody has deleted a field for which the record has got something, or the column that it shows.
DBError CheckFields(DBFileUser& fileUser, DBExternalTable const& table, DBRecordChange const& change) {
  DBFieldCatalog& fields = fileUser.GetTableProxy(table.GetTableKey()).GetFieldCatalog();
  std::vector<DBSQLColumn> const& columns = table.GetColumns();
  auto const isLost = [&](HBKey<15> const& key) {
    if (std::any_of(columns.begin(), columns.end(),
                    [&](DBSQLColumn const& column) { return HBKey<15>(column.field) == key; }))
      return false;
    DBField const field(fields, DBFieldSpec(key).GetFieldKey());
    return !field.Exists() || field.IsShadow();
  };
  bool hasLost = change.before && std::any_of(change.changed.begin(), change.changed.end(), isLost);
  for (HBKey<15> key(KBegin); !change.before && !hasLost && change.after->GetNext(key);)
    hasLost = isLost(key);
  if (!hasLost) return 0;
  return fileUser.HasFile() ? DBError(kErrorNoField) : fileUser.WhyClosed();
}

int FindColumn(ODBCQuery const& columns, DBSQLColumn const& column) {
  int index = 0;
  while (index < columns.GetNumberOfColumns() && columns.GetColumnName(index) != column.name) ++index;
  return index;
}

// Whether the column may have made the one of the other: it rounds numbers and times to the digits that it has, and one of a fixed
// width has no blanks behind a text.
bool IsStoredAs(DBData const& stored, DBData const& given, DBSQLColumn const& column, short digits) {
  enum : short { kWideChar = -8, kChar = 1, kFloat = 6, kReal = 7, kDouble = 8 };
  if (IsSame(stored, given, column.type)) return true;
  if (stored.IsEmpty() || given.IsEmpty()) return false;
  if (IsNumberType(column.type)) {
    FixPt difference;
    stored.GetAsNumber().Subtract(given.GetAsNumber(), difference);
    double const part = column.sqlType == kReal                                 ? 1e-5
                        : column.sqlType == kFloat || column.sqlType == kDouble ? 1e-14
                                                                                : 0;
    // Floating ones mostly have no number of decimals, which reads as 0 and says nothing.
    double const place = part != 0 && digits == 0 ? 0 : 0.501 * std::pow(10, -digits);
    return std::abs(difference.AsFloat()) <= std::max(place, std::abs(given.GetAsNumber().AsFloat()) * part);
  }
  if (column.type == kDataTime || column.type == kDataTimeStamp) {
    constexpr std::int64_t kSecond = 1'000'000;
    auto const get = [&](DBData const& value) {
      DateTime const& time = value.GetAsDateType(column.type);
      return column.type == kDataTime ? time.GetMicroSecsSinceMidnight() : time.GetMicroSecsSinceYearOne();
    };
    return std::abs(get(stored) - get(given)) < kSecond;
  }
  unistring text = given.GetAsText().AsUnistring();
  Unicode::StripTrailingSpaces(text);
  return (column.sqlType == kChar || column.sqlType == kWideChar) && stored.GetAsText().AsUnistring() == text;
}

// What a record had when it was written, or what the source has made of that: it rounds values, enters some itself, and has triggers.
class WrittenValues final : public DBRecordValues {
public:
  WrittenValues(std::vector<DBSQLColumn> const& columns, DBRecordValues const& values) {
    DBTempDataPtr value;
    for (DBSQLColumn const& column : columns) {
      if (Load(values, column, *value)) mValues[HBKey<15>(column.field)] = *value;
    }
  }
  WrittenValues(std::vector<DBSQLColumn> const& columns, std::shared_ptr<DBRecordValues const> given,
                ODBCQuery& stored)
      : mGiven(std::move(given)) {
    DBTempDataPtr before;
    DBTempDataPtr now;
    for (std::size_t i = 0; i < columns.size(); ++i) {
      if (columns[i].field == KNull) continue;
      Load(*mGiven, columns[i], *before);
      DBExternalTable::ReadValue(stored, static_cast<int>(i), columns[i], *now);
      if (!IsSame(*before, *now, columns[i].type)) mValues[HBKey<15>(columns[i].field)] = *now;
    }
  }
  DBError Get(DBData& value, HBAbstractKey const& key, DBDataType type, unsigned part) const override {
    auto const found = mValues.find(HBKey<15>(key));
    if (found == mValues.end()) return mGiven ? mGiven->Get(value, key, type, part) : DBError(kErrorMissing);
    value = found->second;
    return 0;
  }
  bool Has(HBAbstractKey const& key) const override {
    return mValues.contains(HBKey<15>(key)) || (mGiven && mGiven->Has(key));
  }
  bool GetNext(HBKey<15>&) const override { return false; }
  bool GetPrev(HBKey<15>&) const override { return false; }

private:
  std::map<HBKey<15>, DBData> mValues;
  std::shared_ptr<DBRecordValues const> mGiven;  // which has the others
};

}  // namespace

DBError DBExternalChanges::Connect() {
  if (mIsLost) return kErrorConnectionLost;
  if (mConnection) return 0;
  mConnection.reset(new ODBCConnection);
  DBError const error = mConnection->Connect(&mSource.GetFileUser(), mSource.GetSourceName(),
                                             mSource.GetCredentials(), false, false);
  if (error != 0) {
    mConnection.reset();
  } else {
    mQuery = std::make_unique<ODBCQuery>(*mConnection);
  }
  return error;
}

DBError DBExternalChanges::End(bool rollback) {
  constexpr short kCommit = 0;
  constexpr short kRollback = 1;
  mHasDeleted = false;
  if (std::exchange(mIsLost, false)) return rollback ? DBError() : DBError(kErrorConnectionLost);
  std::vector<Saved> saved = std::exchange(mSaved, {});
  DBError const error = mConnection ? mConnection->Commit(rollback ? kRollback : kCommit) : DBError();
  if (!rollback && DBExternalTable::IsLost(error)) {
    ++mLostCommits;
    mWasSaved.reset();
    for (Saved& each : saved) {
      each.commit = mLostCommits;
      std::pair const place(each.table->GetTableKey(), each.row.GetValue());
      mInDoubt.insert_or_assign(place, std::move(each));
    }
  }
  if (rollback || error != 0) return error;
  bool const hasOtherTexts = std::exchange(mHasOtherTexts, false);
  for (Saved const& each : saved) {
    mInDoubt.erase({each.table->GetTableKey(), each.row.GetValue()});  // others may still wait for their turn
    if (hasOtherTexts) each.table->NoteTexts();
    if (each.key) {
      each.table->NoteSaved(each.row, *each.key);
    } else {
      each.table->NoteDeleted(each.row);
      if (!each.isDeleted) each.table->NoteUnseen();
    }
  }
  return 0;
}

void DBExternalChanges::Disconnect() {
  mQuery.reset();
  mConnection.reset();
}

void DBExternalChanges::GiveUp() {
  mSaved.clear();
  Disconnect();
  mIsLost = true;
}

DBError DBExternalChanges::Write(DBExternalTable& table, DBRecordChange const& change, bool overwrites) {
  Saved saved{&table, change.row, !change.after, !change.before};
  if (table.HasRepeatedKey()) return kErrorNoRowKey;
  bool isSaved = false;
  DBError error = mSaved.empty() && !mWasSaved ? AskWhetherSaved() : DBError();
  if (error == 0) error = FindInDoubt(table, change, overwrites, saved, isSaved);
  if (error == 0 && change.after && !isSaved) error = CheckFields(mSource.GetFileUser(), table, change);
  if (error != 0) return error;
  constexpr std::size_t kMostKept = 1000;  // nobody changes more by hand before he tries again
  if (change.after && mSaved.size() < kMostKept) {
    saved.made = std::make_shared<WrittenValues>(table.GetColumns(), *change.after);
    if (change.before) saved.before = std::make_shared<WrittenValues>(table.GetColumns(), *change.before);
  }
  if (isSaved) {
    mSaved.push_back(std::move(saved));
    return 0;
  }
  if (saved.key) {
    error = UpdateMade(table, change, saved);
  } else if (!change.before) {
    error = Insert(table, *change.after, saved);
  } else {
    DBRowKeyValues key;
    unistring const condition = table.GetKeyOf(change.row, key)
                                    ? mSource.GetDialect().GetRowCondition(table.GetKey(), key)
                                    : unistring();
    if (condition.empty()) return kErrorNoRecord;
    error = change.after ? Update(table, change, key, overwrites, saved)
            : table.GetKeyKind() == table.kDesignatedKey || mSource.GetDialect().IsSQLServer()
                ? DeleteOne(table, condition, overwrites)
                : Delete(table, condition, overwrites);
  }
  if (error == 0) mSaved.push_back(std::move(saved));
  return error;
}

// --- Statements --------------------------------------------------------------------------------------------

DBError DBExternalChanges::AppendValue(DBSQLColumn const& column, DBData const& value, Statement& statement) {
  if (value.IsEmpty()) {
    statement.text += IsEmptyText(mSource.GetDialect(), column, value) ? u"''" : u"NULL";
  } else if (column.type == kDataText && !column.Has(DBSQLColumn::kGUID | DBSQLColumn::kDatetimeOffset)) {
    statement.text += u'?';
    statement.parameters.push_back(value.GetAsText().AsUnistring());
    mHasOtherTexts = mHasOtherTexts || !DBSQLDialect::IsPlainText(statement.parameters.back());
  } else {
    unistring const constant = mSource.GetDialect().GetConstant(value, column);
    if (constant.empty()) return IsNumberType(column.type) ? kErrorBadNumber : kErrorBadDate;
    statement.text += constant;
  }
  return 0;
}

DBError DBExternalChanges::Run(Statement const& statement) {
  return statement.parameters.empty() ? mQuery->ExecuteDirect(statement.text)
                                      : mQuery->PrepareAndExecute(statement.text, statement.parameters);
}

// The first servers that can say what they have stored call themselves 9. They don't for tables with triggers.
bool DBExternalChanges::KnowsOutput(DBExternalTable const& table) const {
  return mSource.GetDialect().IsSQLServer() && !mConnection->GetVersionString().starts_with(u"08") &&
         !table.refusesOutput;
}

DBError DBExternalChanges::RunWithOutput(DBExternalTable& table, Statement const& statement) {
  DBError const error = Run(statement);
  table.refusesOutput =
      error == kErrorExternalDatabase && ErrorString(error).GetText().find(u"OUTPUT") != unistring::npos;
  return error;
}

// A statement that keeps others from changing the row until the end of the transaction.
unistring DBExternalChanges::GetLockingSelect(DBExternalTable const& table,
                                              std::vector<DBSQLColumn> const& columns,
                                              unistring const& condition) const {
  DBSQLDialect const& dialect = mSource.GetDialect();
  return unistring(u"SELECT " + dialect.GetReadable(columns) + u" FROM " + table.GetName() +
                   (dialect.IsSQLServer() ? u" WITH (UPDLOCK)" : u"") + u" WHERE " + condition +
                   (dialect.IsSQLServer() ? u"" : u" FOR UPDATE"));
}

// Those who have named a key may be wrong, and any other may have got more columns since it was asked for.
DBError DBExternalChanges::CheckIsOne(DBExternalTable& table) {
  if (!mQuery->NextRow()) return mQuery->GetFetchError();
  table.NoteRepeatedKey();
  return kErrorNoRowKey;
}

// The row that the query has found has all columns, and is as this transaction leaves it.
void DBExternalChanges::NoteStored(DBExternalTable& table, Saved& saved) {
  if (saved.made) saved.stored = std::make_shared<WrittenValues>(table.GetColumns(), saved.made, *mQuery);
}

// The key as the source writes it, from the statement that has just run.
DBError DBExternalChanges::ReadKey(DBExternalTable& table, Saved& saved) {
  if (mQuery->NextRow()) saved.key = table.ReadKey(*mQuery);
  return mQuery->GetFetchError();
}

DBError DBExternalChanges::SelectKey(DBExternalTable& table, unistring const& condition, Saved& saved) {
  std::vector<DBSQLColumn> const& columns = table.IsShort() ? table.GetColumns() : table.GetKey();
  DBError error = mQuery->ExecuteDirect(u"SELECT " + mSource.GetDialect().GetReadable(columns) + u" FROM " +
                                        table.GetName() + u" WHERE " + condition);
  if (error == 0) error = ReadKey(table, saved);
  if (error == 0 && saved.key && table.IsShort()) NoteStored(table, saved);
  return error;
}

// --- New rows ----------------------------------------------------------------------------------------------

// What has no value is left to the source, which may enter some.
DBError DBExternalChanges::Insert(DBExternalTable& table, DBRecordValues const& values, Saved& saved) {
  DBSQLDialect const& dialect = mSource.GetDialect();
  std::vector<DBSQLColumn> const& key = table.GetKey();
  if (dialect.IsSQLServer() && !KnowsOutput(table)) return InsertWithVariables(table, values, saved);
  DBTempDataPtr value;
  unistring names;
  Statement list;
  for (DBSQLColumn const& column : table.GetColumns()) {
    if (column.Has(DBSQLColumn::kIdentity)) continue;
    if (!Load(values, column, *value) && (column.defaultValue || !IsEmptyText(dialect, column, *value)))
      continue;
    if (!names.empty()) {
      names += u',';
      list.text += u',';
    }
    names += dialect.QuoteName(column.name);
    if (DBError const error = AppendValue(column, *value, list); error != 0) return error;
  }
  Statement insert{u"INSERT INTO " + table.GetName(), std::move(list.parameters)};
  if (dialect.IsSQLServer()) {
    if (!names.empty()) insert.text += u"(" + names + u")";
    insert.text += u" OUTPUT " + dialect.QuoteNames(key, u"INSERTED") +
                   (names.empty() ? u" DEFAULT VALUES" : u" VALUES(" + list.text + u")");
    DBError const error = RunWithOutput(table, insert);
    if (table.refusesOutput) return InsertWithVariables(table, values, saved);
    return error != 0 ? error : ReadKey(table, saved);
  }
  if (names.empty()) {
    names = dialect.QuoteNames(key);
    for (std::size_t i = 0; i < key.size(); ++i) list.text += i == 0 ? u"DEFAULT" : u",DEFAULT";
  }
  insert.text += u"(" + names + u") VALUES(" + list.text + u")";
  if (dialect.IsOracle()) return RunForRowId(table, insert, saved);
  if (DBError const error = Run(insert); error != 0) return error;
  unistring condition;
  for (std::size_t i = 0; i < key.size(); ++i) {
    DBSQLColumn const& column = table.GetColumns()[i];
    unistring const name = dialect.QuoteName(column.name);
    condition += (i == 0 ? u"" : u" AND ") + name;
    if (!column.Has(DBSQLColumn::kIdentity) && Load(values, column, *value)) {
      condition += u"=" + dialect.GetConstant(*value, column);
    } else {
      condition += column.Has(DBSQLColumn::kIdentity) ? unistring(u"=LAST_INSERT_ID()")
                   : column.Has(DBSQLColumn::kEnumeration)
                       ? u"=" + dialect.QuoteText(column.defaultValue.value_or(unistring()), column.flags)
                   : column.defaultValue                  ? u"=DEFAULT(" + name + u")"
                   : IsEmptyText(dialect, column, *value) ? unistring(u"=''")
                                                          : unistring(u" IS NULL");
    }
  }
  if (DBError const error = mQuery->ExecuteDirect(u"SELECT " + dialect.GetReadable(table.GetColumns()) +
                                                  u" FROM " + table.GetName() + u" WHERE " + condition);
      error != 0)
    return error;
  if (!mQuery->NextRow()) return mQuery->GetFetchError();
  DBRowKeyValues const found = table.ReadKey(*mQuery);
  if (!IsAsMade(table, saved.row, values)) {
    // A trigger may have given it another key, as that was another row's. Others have seen that one before, but in a table without
    // transactions they see each at once. To ask for these takes longer.
    unistring const isThisRow = dialect.GetRowCondition(key, found);
    if (IsSeenByOthers(table, isThisRow) && HasTransactions(table).value_or(true)) return 0;
  }
  saved.key = found;
  NoteStored(table, saved);
  return 0;
}

// Oracle says where it has put the row.
DBError DBExternalChanges::RunForRowId(DBExternalTable& table, Statement const& statement, Saved& saved) {
  DBError const error = mQuery->PrepareAndExecute(
      u"BEGIN " + statement.text + u" RETURNING ROWIDTOCHAR(ROWID) INTO ?; END;", statement.parameters);
  if (error != 0) return error;
  unistring rowId;
  bool isNull = false;
  mQuery->GetOutputParameterAsUnistring(static_cast<int>(statement.parameters.size()), rowId, isNull);
  if (rowId.empty()) return 0;
  return SelectKey(table, u"ROWID=" + mSource.GetDialect().QuoteText(rowId, 0), saved);
}

namespace {

unistring GetVariableType(ODBCQuery const& columns, DBSQLColumn const& column) {
  int const index = FindColumn(columns, column);
  unistring const size = ToDigits(columns.GetColumnWidth(index));
  switch (column.sqlType) {
    case -7:
    case -6:
    case 4:
    case 5:
      return u"int";
    case -5:
      return u"bigint";
    case 2:
    case 3:
      return u"decimal(" + size + u"," + ToDigits(columns.GetColumnScale(index)) + u")";
    case 6:
    case 7:
    case 8:
      return u"float";
    case 11:
    case 93:
      return u"datetime";
    default:
      return u"nvarchar(" + size + u")";
  }
}

}  // namespace

// A server that can't say what it has stored gets the values of the key in variables, so that they are known before.
DBError DBExternalChanges::InsertWithVariables(DBExternalTable& table, DBRecordValues const& values,
                                               Saved& saved) {
  DBSQLDialect const& dialect = mSource.GetDialect();
  std::size_t const keySize = table.GetKey().size();
  auto const append = [](unistring& list, unistring const& item) {
    list += (list.empty() ? u"" : u",") + item;
  };
  unistring declared;
  unistring assigned;
  unistring names;
  unistring constants;
  unistring key;
  DBTempDataPtr value;
  std::size_t index = 0;
  for (DBSQLColumn const& column : table.GetColumns()) {
    bool const isKey = index++ < keySize;
    if (column.Has(DBSQLColumn::kIdentity)) {
      if (isKey) append(key, u"scope_identity()");
      continue;
    }
    unistring constant;
    if (Load(values, column, *value)) {
      constant = dialect.GetConstant(*value, column);
      if (constant.empty()) return IsNumberType(column.type) ? kErrorBadNumber : kErrorBadDate;
    } else if (!column.defaultValue && IsEmptyText(dialect, column, *value)) {
      constant = u"''";
    }
    if (isKey) {
      if (constant.empty()) constant = column.defaultValue.value_or(u"NULL");
      unistring const variable = u"@c" + ToDigits(index);
      append(declared, variable + u" " + GetVariableType(table.GetDescription(), column));
      append(assigned, variable + u"=" + constant);
      append(key, variable);
      constant = variable;
    }
    if (constant.empty()) continue;
    append(names, dialect.QuoteName(column.name));
    append(constants, constant);
  }
  unistring batch;
  if (!declared.empty()) batch = u"declare " + declared + u";select " + assigned + u";";
  batch += u"INSERT INTO " + table.GetName() +
           (names.empty() ? u" DEFAULT VALUES" : u"(" + names + u") VALUES(" + constants + u")") +
           u";select " + key;
  DBError const error = mQuery->ExecuteDirect(batch);
  return error != 0 ? error : ReadKey(table, saved);
}

// --- Rows that are there -----------------------------------------------------------------------------------

bool DBExternalChanges::IsChanged(DBExternalTable& table, DBRecordValues const& before) {
  DBFileUser const& fileUser = mSource.GetFileUser();
  std::vector<DBSQLColumn> const& columns = table.GetColumns();
  DBTempDataPtr now;
  DBTempDataPtr then;
  for (std::size_t i = 0; i < columns.size(); ++i) {
    if (columns[i].field == KNull) continue;
    DBExternalTable::ReadValue(*mQuery, static_cast<int>(i), columns[i], *now);
    Load(before, columns[i], *then);
    if (IsSame(*now, *then, columns[i].type)) continue;
    if (!IsDateTimeType(columns[i].type) || now->IsEmpty()) return true;
    // MySQL has dates without a month or a day. Here only their texts tell one from another.
    for (DBData* const value : {&*now, &*then})
      value->Translate(&fileUser, columns[i].type, fileUser.GetLocale());
    if (now->GetAsText() != then->GetAsText()) return true;
  }
  return false;
}

// Whether the row that the query has found has all that the change gives it.
bool DBExternalChanges::HasWritten(DBExternalTable& table, DBRecordChange const& change) {
  std::vector<DBSQLColumn> const& columns = table.GetColumns();
  DBTempDataPtr now;
  DBTempDataPtr wanted;
  for (std::size_t i = 0; i < columns.size(); ++i) {
    bool const hasValue = Load(*change.after, columns[i], *wanted);
    bool const isWritten = change.before ? std::find(change.changed.begin(), change.changed.end(),
                                                     HBKey<15>(columns[i].field)) != change.changed.end()
                                         : hasValue;
    if (!isWritten) continue;
    DBExternalTable::ReadValue(*mQuery, static_cast<int>(i), columns[i], *now);
    // Of a change that was not saved the former value may be as close.
    ODBCQuery const& description = table.GetDescription();
    bool const isThere = change.before
                             ? IsSame(*now, *wanted, columns[i].type)
                             : IsStoredAs(*now, *wanted, columns[i],
                                          description.GetColumnScale(FindColumn(description, columns[i])));
    if (!isThere) return false;
  }
  return true;
}

// Whether the row that the query has found is the one that was made so. Another user's may have got its key, if it was never saved.
bool DBExternalChanges::IsAsMade(DBExternalTable& table, HBSerialKey<9> const& row,
                                 DBRecordValues const& made) {
  std::vector<DBSQLColumn> const& columns = table.GetColumns();
  DBTempDataPtr value;
  for (std::size_t i = 0; i < columns.size(); ++i) {
    DBSQLColumn const& column = columns[i];
    bool const mayComeThere =
        column.field == KNull || column.Has(DBSQLColumn::kIdentity) || column.defaultValue.has_value();
    if (mayComeThere || Load(made, column, *value)) continue;
    DBExternalTable::ReadValue(*mQuery, static_cast<int>(i), column, *value);
    if (!value->IsEmpty()) return false;
  }
  return HasWritten(table, {row, nullptr, &made, {}});
}

// Whether that row is still as the source had it when it was written.
bool DBExternalChanges::IsAsWritten(DBExternalTable& table, Saved const& saved) {
  if (saved.stored) return !IsChanged(table, *saved.stored);
  return saved.isNew ? IsAsMade(table, saved.row, *saved.made) : !IsChanged(table, *saved.made);
}

// In MySQL some tables have none, and save each row at once. It doesn't say on which ones a view lies.
std::optional<bool> DBExternalChanges::HasTransactions(DBExternalTable const& table) const {
  DBSQLDialect const& dialect = mSource.GetDialect();
  if (!dialect.IsMySQL()) return true;
  ODBCQuery query(mSource.GetConnection());
  DBError const error = query.ExecuteDirect(
      u"SELECT transactions FROM information_schema.tables JOIN information_schema.engines USING (engine) "
      u"WHERE table_schema=" +
      dialect.QuoteText(table.GetCatalog(), 0) + u" AND table_name=" +
      dialect.QuoteText(table.GetTableName(), 0));
  if (error != 0) return false;
  if (!query.NextRow()) return std::nullopt;
  return query.GetColumnUnistringData(0) != u"NO";
}

bool DBExternalChanges::TakesBack(DBExternalTable& table) const {
  table.hasTransactions = table.hasTransactions || HasTransactions(table).value_or(false);
  return table.hasTransactions;
}
bool DBExternalChanges::TakesBack() const {
  return std::all_of(mSaved.begin(), mSaved.end(),
                     [this](Saved const& each) { return TakesBack(*each.table); });
}

// The source may still be about to save the row. So this waits for whoever has it.
DBError DBExternalChanges::LookFor(DBExternalTable const& table, DBRowKeyValues const& key, bool& isThere) {
  DBError const error = mQuery->ExecuteDirect(
      GetLockingSelect(table, table.GetColumns(), mSource.GetDialect().GetRowCondition(table.GetKey(), key)));
  if (error != 0) return error;
  isThere = mQuery->NextRow();
  return mQuery->GetFetchError();
}

// A source saves what it was given in one transaction as a whole, or nothing of it. New rows tell which: others change old ones meanwhile, and
// these look then as if they had never been written, or as if they had.
DBError DBExternalChanges::AskWhetherSaved() {
  constexpr int kMostMissing = 3;  // somebody may have deleted one
  int missing = 0;
  for (auto const& [place, each] : mInDoubt) {
    DBExternalTable* table = nullptr;
    if (each.commit != mLostCommits || !each.isNew || !each.key || !each.made ||
        mSource.FindTable(place.first, table) != 0 || !HasTransactions(*table).value_or(true))
      continue;
    bool isThere = false;
    if (DBError const error = LookFor(*table, *each.key, isThere); error != 0) return error;
    if (isThere && !IsAsWritten(*table, each)) continue;  // nor does it tell whose it is
    mWasSaved = isThere;
    if (isThere || ++missing == kMostMissing) break;
  }
  return 0;
}

// Whether the source has saved a row that was written before it was lost. A new one, written again, would be there twice.
DBError DBExternalChanges::FindInDoubt(DBExternalTable& table, DBRecordChange const& change, bool overwrites,
                                       Saved& saved, bool& isSaved) {
  auto const known = mInDoubt.find({table.GetTableKey(), change.row.GetValue()});
  if (known == mInDoubt.end() || known->second.isDeleted != saved.isDeleted) return 0;
  std::optional<DBRowKeyValues> key = known->second.key;
  if (saved.isDeleted && !table.GetKeyOf(change.row, key.emplace())) key.reset();
  // Where the source has made the key of a new one, only its user can see whether it is there.
  if (!key) return change.before || overwrites ? DBError() : DBError(kErrorChangedMeanwhile);
  bool const isChange = change.before && change.after;
  // Its user has read it anew since, and given up what he had entered.
  if (isChange && known->second.before && !HasSame(table, *known->second.before, *change.before)) return 0;
  bool const isKnown = isChange && mWasSaved && known->second.commit == mLostCommits;
  if (isKnown && !*mWasSaved) return 0;
  bool isThere = false;
  if (DBError const error = LookFor(table, *key, isThere); error != 0) return error;
  DBRecordValues const* const made = known->second.made.get();
  bool const isMade = isThere && made && IsAsWritten(table, known->second);
  isSaved = !isMade && (saved.isDeleted ? !isThere
                        : isKnown       ? isThere && made && HasSame(table, *made, *change.after)
                                        : isThere && HasWritten(table, change));
  if (isSaved || isMade) saved.key = known->second.key;
  // Both he and others have gone on with it.
  return isKnown && !isSaved && !isMade && !overwrites ? kErrorChangedMeanwhile : 0;
}

// One that is there as it was written last. Its user may have gone on with it since.
DBError DBExternalChanges::UpdateMade(DBExternalTable& table, DBRecordChange const& change, Saved& saved) {
  std::vector<HBKey<15>> fields;
  for (DBSQLColumn const& column : table.GetColumns()) fields.emplace_back(column.field);
  DBRowKeyValues const key = *saved.key;
  DBRecordValues const* const made = mInDoubt.at({table.GetTableKey(), change.row.GetValue()}).made.get();
  return Update(table, {change.row, made, change.after, fields}, key, true, saved);
}

DBError DBExternalChanges::Update(DBExternalTable& table, DBRecordChange const& change,
                                  DBRowKeyValues const& key, bool overwrites, Saved& saved) {
  DBSQLDialect const& dialect = mSource.GetDialect();
  std::vector<DBSQLColumn> const& columns = table.GetColumns();
  Statement update{u"UPDATE " + table.GetName() + u" SET ", {}};
  unistring newKey;
  bool changesRow = false;
  bool changesKey = false;
  DBTempDataPtr before;
  DBTempDataPtr after;
  for (std::size_t i = 0; i < columns.size(); ++i) {
    DBSQLColumn const& column = columns[i];
    bool isChanged = std::find(change.changed.begin(), change.changed.end(), HBKey<15>(column.field)) !=
                     change.changed.end();
    if (isChanged) {
      Load(*change.before, column, *before);
      Load(*change.after, column, *after);
      isChanged = !IsSame(*before, *after, column.type);
    }
    unistring const name = dialect.QuoteName(column.name);
    if (isChanged) {
      update.text += (changesRow ? u"," : u"") + name + u"=";
      if (DBError const error = AppendValue(column, *after, update); error != 0) return error;
      changesRow = true;
    }
    if (i >= key.size()) continue;
    changesKey = changesKey || isChanged;
    if (i != 0) newKey += u" AND ";
    newKey += !isChanged                             ? dialect.GetRowCondition({column}, {key[i]})
              : IsEmptyText(dialect, column, *after) ? unistring(name + u"=''")
              : after->IsEmpty()                     ? unistring(name + u" IS NULL")
                                                     : name + u"=" + dialect.GetConstant(*after, column);
  }

  unistring const condition = dialect.GetRowCondition(table.GetKey(), key);
  unistring const select = changesRow ? GetLockingSelect(table, columns, condition)
                                      : unistring(u"SELECT " + dialect.GetReadable(columns) + u" FROM " +
                                                  table.GetName() + u" WHERE " + condition);
  if (DBError const error = mQuery->ExecuteDirect(select); error != 0) return error;
  if (!mQuery->NextRow()) {
    if (mQuery->GetFetchError() != 0) return mQuery->GetFetchError();
    return overwrites && !mHasDeleted ? Insert(table, *change.after, saved) : DBError(kErrorChangedMeanwhile);
  }
  if (!overwrites && IsChanged(table, *change.before)) return kErrorChangedMeanwhile;
  if (!changesRow) {
    saved.key = key;
    NoteStored(table, saved);
    return 0;
  }
  if (DBError const error = CheckIsOne(table); error != 0) return error;

  unistring const where = u" WHERE " + condition;
  if (changesKey && dialect.IsOracle())
    return RunForRowId(table, {update.text + where, update.parameters}, saved);
  if (changesKey && KnowsOutput(table)) {
    unistring const output = u" OUTPUT " + dialect.QuoteNames(table.GetKey(), u"INSERTED");
    DBError const error = RunWithOutput(table, {update.text + output + where, update.parameters});
    if (!table.refusesOutput) return error != 0 ? error : ReadKey(table, saved);
  }
  if (DBError const error = Run({update.text + where, update.parameters}); error != 0) return error;
  // In MySQL triggers and columns with the time of the change make other keys, and a view may have lost the row.
  if (changesKey || dialect.IsMySQL()) return SelectKey(table, newKey, saved);
  saved.key = key;
  return 0;
}

DBError DBExternalChanges::DeleteOne(DBExternalTable& table, unistring const& condition, bool overwrites) {
  if (DBError const error = mQuery->ExecuteDirect(GetLockingSelect(table, table.GetKey(), condition));
      error != 0)
    return error;
  DBError const error = mQuery->NextRow() ? CheckIsOne(table) : mQuery->GetFetchError();
  return error != 0 ? error : Delete(table, condition, overwrites);
}

// Before the end of the transaction. In MySQL and Oracle reading waits for no transaction.
bool DBExternalChanges::IsSeenByOthers(DBExternalTable const& table, unistring const& condition) const {
  ODBCQuery query(mSource.GetConnection());
  return query.ExecuteDirect(u"SELECT 1 FROM " + table.GetName() + u" WHERE " + condition) == 0 &&
         query.NextRow();
}

// What others still see has gone with another row.
bool DBExternalChanges::HasTakenAlong(DBExternalTable const& table, unistring const& condition) const {
  DBSQLDialect const& dialect = mSource.GetDialect();
  return mHasDeleted && (dialect.IsMySQL() || dialect.IsOracle()) && IsSeenByOthers(table, condition);
}

// SQL Server doesn't count reliably what triggers have a hand in.
DBError DBExternalChanges::Delete(DBExternalTable& table, unistring const& condition, bool overwrites) {
  DBError const error = mQuery->ExecuteDirect(u"DELETE FROM " + table.GetName() + u" WHERE " + condition);
  if (error != 0) return error;
  bool const isCounted = !mSource.GetDialect().IsSQLServer();
  if (isCounted && mQuery->GetNumberOfRows() > 1) {  // the transaction takes them back
    table.NoteRepeatedKey();
    return kErrorNoRowKey;
  }
  bool const isMissing = isCounted && mQuery->GetNumberOfRows() == 0;
  if (isMissing && !overwrites && !HasTakenAlong(table, condition)) return kErrorStatementFailed;
  mHasDeleted = true;
  return 0;
}

}  // namespace Velmar
