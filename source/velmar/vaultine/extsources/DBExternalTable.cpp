#include "vaultine/extsources/DBExternalTable.h"

#include <algorithm>
#include <utility>

#include "DBFieldCatalog.h"
#include "DBTable.h"
#include "vaultine/extsources/DBOdbcSource.h"

// What the source says of the table.

namespace Velmar {

using QNODBC::ODBCQuery;

DBExternalTable::DBExternalTable(DBOdbcSource& source, HBSerialKey<5> const& table)
    : mSource(source),
      mTable(table),
      mDescription(std::make_unique<ODBCQuery>(source.GetConnection())),
      mStore(source.GetFileUser()),
      mUnbound(source.GetFileUser()) {}

DBError DBExternalTable::GetStatus() const {
  return mStatus != 0 ? mStatus : mKeyKind == kNoKey ? DBError(kErrorNoRowKey) : DBError();
}

DBError DBExternalTable::Describe(DBTable const& table, DBFieldCatalog& fields, bool validatesKey) {
  auto const held = table.GetTableIdentity();
  auto const* const identity = dynamic_cast<ODBCTableIdentity const*>(held.get());
  if (!identity || !(identity->GetSourceKey() == mSource.GetFileRefKey())) return mStatus = kErrorNoTable;
  mCatalog = identity->GetCatalogName();
  mSchema = identity->GetSchemaName();
  mTableName = identity->GetTableName();
  DBSQLDialect const& dialect = mSource.GetDialect();
  mName.clear();
  for (unistring const& part : {mCatalog, mSchema}) {
    if (!part.empty()) mName += dialect.QuoteName(part) + u".";
  }
  mName += dialect.QuoteName(mTableName);

  if (&mDescription->GetODBCConnection() != &mSource.GetConnection())
    mDescription =
        std::make_unique<ODBCQuery>(mSource.GetConnection());  // the former one has the former login
  DBError error = mDescription->ColumnInfoOnly(mCatalog, mSchema, mTableName);
  if (error != 0 || mDescription->GetNumberOfColumns() <= 0) {
    // Some drivers list a table only once it has been asked for.
    std::int64_t ignored = 0;
    if (error = CountRows(ignored); error == 0)
      error = mDescription->ColumnInfoOnly(mCatalog, mSchema, mTableName);
    if (error == 0 && mDescription->GetNumberOfColumns() <= 0) error = kErrorNoTable;
  }
  if (error != 0) return mStatus = error;
  std::vector<DBSQLColumn> const formerKey = std::exchange(mKey, {});
  KeyKind const formerKind = std::exchange(mKeyKind, kNoKey);
  mStatus = FindKey(fields, validatesKey);
  if (mStatus != 0) {  // the server has gone meanwhile, and the rows that people hold are still theirs
    mKey = formerKey;
    mKeyKind = formerKind;
    return mStatus;
  }
  bool const isSame = std::equal(mKey.begin(), mKey.end(), formerKey.begin(), formerKey.end(),
                                 [](DBSQLColumn const& a, DBSQLColumn const& b) {
                                   return a.name == b.name && a.sqlType == b.sqlType && a.flags == b.flags &&
                                          a.defaultValue == b.defaultValue;
                                 });
  if (!isSame) ResetRows();
  mHasRepeatedKey = false;  // as far as anybody knows
  return GetStatus();
}

DBSQLColumn DBExternalTable::GetColumn(int index) const {
  constexpr int kLongTexts[] = {-10, -1};
  DBSQLColumn column;
  column.name = mDescription->GetColumnName(index);
  column.sqlType = mDescription->GetColumnType(index);
  column.width = mDescription->GetColumnWidth(index);
  column.naturalType = column.type = mDescription->GetColumnDBDataType(index);
  auto const set = [&column](bool isOn, std::uint32_t flag) { column.flags |= isOn ? flag : 0; };
  set(std::count(std::begin(kLongTexts), std::end(kLongTexts), column.sqlType) != 0, DBSQLColumn::kLongText);
  set(mDescription->GetColumnHasUnicodeType(index), DBSQLColumn::kNational);
  set(mDescription->GetColumnAutoUniqueValue(index), DBSQLColumn::kIdentity);
  set(mDescription->GetColumnNullable(index), DBSQLColumn::kNullable);
  set(mDescription->GetColumnHasDatetimeSecondPrecision(index), DBSQLColumn::kSmallDatetime);
  set(mDescription->GetColumnIsGUID(index), DBSQLColumn::kGUID);
  set(mDescription->GetColumnIsDatetimeOffset(index), DBSQLColumn::kDatetimeOffset);
  set(mDescription->GetColumnIsDatetime2(index), DBSQLColumn::kDatetime2);
  set(mDescription->GetColumnIsEnumeration(index), DBSQLColumn::kEnumeration);
  set(mDescription->GetColumnIsRanked(index), DBSQLColumn::kRanked);
  set(mSource.GetDialect().IsOracle() && column.naturalType == kDataDate, DBSQLColumn::kDateWithTime);
  if (mDescription->GetColumnHasDefaultValue(index)) {
    bool isNull = false;
    mDescription->GetColumnDefaultValueAsUnistring(index, column.defaultValue.emplace(), isNull);
  }
  return column;
}

// --- The key -----------------------------------------------------------------------------------------------

// Whether its values tell rows apart, and can be written into statements.
bool DBExternalTable::IsReliable(DBSQLColumn const& column) const {
  if (column.naturalType == kDataContainer) return false;
  DBSQLDialect const& dialect = mSource.GetDialect();
  if (!dialect.IsOracle() && !dialect.IsMySQL()) return true;
  bool const mayRepeat =
      column.Has(DBSQLColumn::kNullable) && !column.Has(DBSQLColumn::kIdentity) && !column.defaultValue;
  // The driver shows all dates that are zero as none.
  bool const mayBeZero = column.naturalType == kDataDate || column.naturalType == kDataTimeStamp;
  return !mayRepeat && !(dialect.IsMySQL() && (mayBeZero || dialect.ShowsFewerDigits(column)));
}

bool DBExternalTable::AddColumn(unistring const& name, std::vector<DBSQLColumn>& key) const {
  for (int i = 0; i < mDescription->GetNumberOfColumns(); ++i) {
    if (mDescription->GetColumnName(i) != name) continue;
    key.push_back(GetColumn(i));
    return true;
  }
  return false;
}

// A step that fails leaves the next one to be tried; only a lost connection says nothing about the table.
DBError DBExternalTable::FindKey(DBFieldCatalog& fields, bool validatesKey) {
  DBError error = FindPrimaryKey();
  if (mKeyKind == kNoKey && !IsLost(error) && !mSource.GetDialect().IsMySQL()) error = FindSpecialColumns();
  if (mKeyKind == kNoKey && !IsLost(error)) error = FindUniqueIndex();
  if (mKeyKind == kNoKey && !IsLost(error)) error = FindDesignatedKey(fields, validatesKey);
  return IsLost(error) ? error : DBError();
}

DBError DBExternalTable::FindPrimaryKey() {
  enum : int { kColumnName = 3, kPosition = 4 };
  ODBCQuery query(mSource.GetConnection());
  if (DBError const error = query.PrimaryKeys(mCatalog, mSchema, mTableName); error != 0) return error;
  std::vector<DBSQLColumn> key;
  while (query.NextRow()) {
    if (query.GetColumnUnistringData(kPosition).StringToNum() == 1 && !key.empty()) break;  // another key
    if (AddColumn(query.GetColumnUnistringData(kColumnName), key) && !IsReliable(key.back())) return 0;
  }
  if (query.GetFetchError() != 0 || key.empty()) return query.GetFetchError();
  mKey = std::move(key);
  mKeyKind = kPrimaryKey;
  return 0;
}

DBError DBExternalTable::FindSpecialColumns() {
  constexpr short kBestRowId = 1;
  constexpr unsigned short kForSession = 2;
  constexpr int kColumnName = 1;
  ODBCQuery query(mSource.GetConnection());
  if (DBError const error = query.SpecialColumns(kBestRowId, mCatalog, mSchema, mTableName, kForSession, 1);
      error != 0)
    return error;
  std::vector<DBSQLColumn> key;
  while (query.NextRow()) {
    if (AddColumn(query.GetColumnUnistringData(kColumnName), key) && !IsReliable(key.back())) return 0;
  }
  if (query.GetFetchError() != 0 || key.empty()) return query.GetFetchError();
  mKey = std::move(key);
  mKeyKind = kSpecialColumns;
  return 0;
}

// The first of one number, else the first of several columns, else the last of one: short ones before, and those first in whose
// order the rows lie.
DBError DBExternalTable::FindUniqueIndex() {
  enum : int { kNonUnique = 3, kType = 6, kPosition = 7, kColumnName = 8 };
  constexpr std::int64_t kClustered = 1;
  struct Candidate {
    std::int64_t type;
    std::vector<DBSQLColumn> key;
    bool isReliable = true;
  };
  ODBCQuery query(mSource.GetConnection());
  if (DBError const error = query.Statistics(mCatalog, mSchema, mTableName, 0, 0); error != 0) return error;
  std::vector<Candidate> candidates;
  while (query.NextRow()) {
    auto const number = [&query](int index) { return query.GetColumnUnistringData(index).StringToNum(); };
    if (number(kNonUnique) != 0 || number(kType) == 0) continue;
    if (number(kPosition) == 1) candidates.push_back({number(kType), {}});
    if (candidates.empty()) continue;
    Candidate& last = candidates.back();
    last.isReliable = AddColumn(query.GetColumnUnistringData(kColumnName), last.key) && last.isReliable &&
                      IsReliable(last.key.back());
  }
  if (query.GetFetchError() != 0) return query.GetFetchError();
  for (Candidate& each : candidates) {
    if (!each.isReliable) continue;
    if (DBError const error = CheckNulls(each.key, each.isReliable); error != 0) return error;
  }
  std::erase_if(candidates, [](Candidate const& each) { return !each.isReliable; });
  std::stable_sort(candidates.begin(), candidates.end(), [](Candidate const& a, Candidate const& b) {
    auto const rank = [](Candidate const& each) {
      return std::tuple(each.key.size(), each.type != kClustered, each.type);
    };
    return rank(a) < rank(b);
  });
  for (Candidate& each : candidates) {
    if (each.key.size() > 1 && !mKey.empty()) break;
    mKey = std::move(each.key);
    mKeyKind = kUniqueIndex;
    if (mKey.size() > 1 || mKey[0].naturalType == kDataNumber) break;
  }
  return 0;
}

// An index is unique, and yet several rows may have the same values when one of these is NULL.
DBError DBExternalTable::CheckNulls(std::vector<DBSQLColumn> const& key, bool& areApart) {
  DBSQLDialect const& dialect = mSource.GetDialect();
  unistring hasNull;
  for (DBSQLColumn const& column : key) {
    if (!dialect.IsSQLServer() && column.Has(DBSQLColumn::kNullable))
      hasNull += (hasNull.empty() ? u"" : u" OR ") + dialect.QuoteName(column.name) + u" IS NULL";
  }
  if (hasNull.empty()) return 0;
  ODBCQuery query(mSource.GetConnection());
  DBError const error =
      query.ExecuteDirect(u"SELECT COUNT(*) FROM " + mName + u" WHERE " + hasNull + u" GROUP BY " +
                              dialect.QuoteNames(key) + u" HAVING COUNT(*) > 1",
                          1);
  areApart = error == 0 && !query.NextRow();
  return error != 0 ? error : query.GetFetchError();
}

DBError DBExternalTable::FindDesignatedKey(DBFieldCatalog& fields, bool validatesKey) {
  std::vector<DBSQLColumn> key;
  DBMemberTypedIterator<DBField> iterator(fields, DBCatalog::kByKey);
  iterator.SetIgnorePrivileges(true);
  while (DBField const* const field = iterator.GetNext()) {
    if (field->HasOptions(DBField::kDesignatedKey) && AddColumn(field->GetESSName(), key) &&
        key.back().naturalType == kDataContainer)
      return 0;
  }
  if (key.empty()) return 0;
  DBSQLDialect const& dialect = mSource.GetDialect();
  for (DBSQLColumn const& column : key) {  // whole numbers are mostly found by what is shown of them
    if (!dialect.ShowsFewerDigits(column)) continue;
    unistring const name = dialect.QuoteName(column.name);
    ODBCQuery query(mSource.GetConnection());
    DBError const error = query.ExecuteDirect(
        u"SELECT 1 FROM " + mName + u" WHERE " + name + u"<>CAST(" + name + u" AS CHAR)", 1);
    if (error != 0 || query.NextRow() || query.GetFetchError() != 0)
      return error != 0 ? error : query.GetFetchError();
  }
  auto const hasRows = [&](unistring const& statement) {
    ODBCQuery query(mSource.GetConnection());
    return query.ExecuteDirect(statement, 1) != 0 || query.NextRow() || query.GetFetchError() != 0;
  };
  if (validatesKey) {
    unistring const count = u"SELECT COUNT(*) FROM " + mName;
    if (hasRows(count + u" GROUP BY " + dialect.QuoteNames(key) + u" HAVING COUNT(*) > 1")) return 0;
    unistring zeros;
    for (DBSQLColumn const& column : key) {
      unistring const zero = dialect.GetZeroDate(column);
      if (!zero.empty())
        zeros += (zeros.empty() ? u"" : u" OR ") + dialect.QuoteName(column.name) + u"=" + zero;
    }
    if (!zeros.empty() && hasRows(count + u" WHERE " + zeros + u" HAVING COUNT(*) > 0")) return 0;
  }
  mKey = std::move(key);
  mKeyKind = kDesignatedKey;
  return 0;
}

// --- Columns that records have -----------------------------------------------------------------------------

void DBExternalTable::MatchFields(DBFieldCatalog& fields) {
  mColumns = mKey;
  DBMemberTypedIterator<DBField> iterator(fields, DBCatalog::kByKey);
  iterator.SetIgnorePrivileges(true);
  while (DBField const* const field = iterator.GetNext()) {
    if (!field->IsShadow() || field->GetFieldType() == DBField::kUntyped) continue;
    unistring const name = field->GetESSName();
    auto column = std::find_if(mColumns.begin(), mColumns.end(),
                               [&](DBSQLColumn const& each) { return each.name == name; });
    if (column == mColumns.end()) {
      std::vector<DBSQLColumn> found;
      if (!AddColumn(name, found)) continue;  // the column has gone, and its values with it
      column = mColumns.insert(mColumns.end(), found[0]);
    }
    column->field = field->GetKey();
    column->type = field->GetDataType();  // the column may be another one since
    column->flags |= field->GetESSOptions() & (DBSQLColumn::kTimeStampAsDate | DBSQLColumn::kTimeStampAsTime);
  }
  constexpr std::uint32_t kMostWidth = 8000;
  std::uint32_t width = 0;
  mIsShort = mKeyKind != kDesignatedKey;
  for (DBSQLColumn const& column : mColumns) {
    mIsShort = mIsShort && column.width != 0 && column.width <= kMostWidth;
    width += std::min(column.width, kMostWidth);
  }
  mIsShort = mIsShort && width <= kMostWidth;
}

DBError DBExternalTable::CountRows(std::int64_t& count) {
  unistring const from = mKeyKind != kDesignatedKey
                             ? mName
                             : unistring(u"(SELECT DISTINCT " + mSource.GetDialect().QuoteNames(mKey) +
                                         u" FROM " + mName + u") COUNTER_TABLE");
  ODBCQuery query(mSource.GetConnection());
  if (DBError const error = query.ExecuteDirect(u"SELECT COUNT(*) FROM " + from); error != 0) return error;
  if (!query.NextRow())
    return query.GetFetchError() != 0 ? query.GetFetchError() : DBError(kErrorStatementFailed);
  count = query.GetColumnUnistringData(0).StringToNum();
  return 0;
}

}  // namespace Velmar
