#include "ODBCQuery.h"
#include "vaultine/odbc/ODBCColumn.h"
#include "vaultine/odbc/ODBCHost.h"
#include "vaultine/odbc/OdbcApi.h"

// What a data source says about its tables. The drivers call the same types by different names, and leave much out.

namespace QNODBC {

using namespace Velmar;

namespace {

// A name as a pattern that only it matches.
unistring EscapePattern(unistring const& name, char16_t escape) {
  if (escape == 0) return name;
  unistring pattern;
  for (char16_t const c : name) {
    if (c == u'%' || c == u'_' || c == escape) pattern += escape;
    pattern += c;
  }
  return pattern;
}

bool IsCharacters(short type) {
  return type == SQL_WLONGVARCHAR || type == SQL_WVARCHAR || type == SQL_WCHAR || type == SQL_LONGVARCHAR ||
         type == SQL_CHAR || type == SQL_VARCHAR;
}

void FixupOracle(unistring const& type, ODBCColumn& column) {
  if (IsCharacters(column.sqlType) && (type.starts_with(u'n') || type.starts_with(u'N')))
    column.flags |= ODBCColumn::kUnicode;
  if (type == u"LONG" || type.find(u"INTERVAL") != unistring::npos) {
    column.sqlType = SQL_VARBINARY;
  } else if (type == u"DATE") {
    column.sqlType = SQL_TYPE_DATE;
  } else if (column.sqlType == SQL_DOUBLE) {
    column.scale = 15;
  } else if (column.sqlType == SQL_FLOAT || column.sqlType == SQL_REAL) {
    column.scale = 7;
  }
  if (type == u"ROWID") column.width = 18;
}

void FixupSQLServer(unistring const& type, ODBCColumn& column) {
  if (IsCharacters(column.sqlType)) {
    column.flags |= ODBCColumn::kUnicode;
    if (column.width == 0 && column.sqlType == SQL_VARCHAR) column.sqlType = SQL_LONGVARCHAR;
    if (column.width == 0 && column.sqlType == SQL_WVARCHAR) column.sqlType = SQL_WLONGVARCHAR;
  }
  if (column.sqlType == SQL_REAL) column.scale = 7;
  if (column.sqlType == SQL_DOUBLE) column.scale = 15;

  struct Named {
    char16_t const* type;
    short sqlType;  // 0: as it is
    std::uint32_t flag;
  };
  constexpr Named kNamed[] = {
      {u"uniqueidentifier", SQL_VARCHAR, ODBCColumn::kGUID},
      {u"xml", SQL_BINARY, 0},
      {u"identity", 0, ODBCColumn::kAutoUnique},  // "int identity"
      {u"smalldatetime", 0, ODBCColumn::kSmallDatetime},
      {u"date", SQL_DATE, 0},
      {u"time", SQL_TIME, 0},
      {u"datetimeoffset", SQL_VARCHAR, ODBCColumn::kDatetimeOffset},
      {u"datetime2", 0, ODBCColumn::kDatetime2},
  };
  for (Named const& named : kNamed) {
    bool const isPart = named.flag == ODBCColumn::kAutoUnique;
    if (isPart ? type.find(named.type) == unistring::npos : type != named.type) continue;
    if (named.sqlType != 0) column.sqlType = named.sqlType;
    column.flags |= named.flag;
    return;
  }
}

void FixupMySQL(ODBCColumn& column) {
  if (IsCharacters(column.sqlType)) column.flags |= ODBCColumn::kUnicode;
  if (column.sqlType == SQL_BIT) column.sqlType = SQL_VARBINARY;
  if (column.sqlType == SQL_FLOAT || column.sqlType == SQL_DOUBLE) column.scale = 14;
  if (column.sqlType == SQL_REAL) column.scale = 6;
}

// "one" of "enum('one','two')".
unistring GetFirstOfEnumeration(unistring const& type) {
  unistring first;
  for (std::size_t i = type.find(u'\'') + 1; i < type.size(); ++i) {
    if (type[i] == u'\'' && (i + 1 == type.size() || type[++i] != u'\'')) break;
    first += type[i];
  }
  return first;
}

unistring QuoteForMySQL(unistring const& name) {
  unistring quoted(u"`");
  for (char16_t const c : name) quoted.append(c == u'`' ? 2 : 1, c);
  return unistring(quoted + u"`");
}

}  // namespace

DBError ODBCQuery::AskCatalog(std::function<short(void*)> const& function) {
  return Execute([&](bool& hasRun) -> DBError {
    hasRun = SQL_SUCCEEDED(Await([=, statement = mHandle] { return function(statement); }));
    return hasRun ? SetupColumns(true) : GetError();
  });
}

DBError ODBCQuery::Tables(unistring const& types, unistring const& catalog, unistring const& schema,
                          unistring const& table) {
  if (mConnection->IsRemoteConnection())
    return AskHost({ODBCRequest::kTables, {types, catalog, schema, table}});
  char16_t const escape = mConnection->mEscape;
  unistring const inCatalog = mConnection->IsMySQL() ? catalog : EscapePattern(catalog, escape);
  unistring inSchema = schema;
  if (mConnection->IsMSSQLServer())
    inSchema = schema.empty() && !table.empty() ? unistring(u"%") : EscapePattern(schema, escape);
  unistring const pattern = EscapePattern(table, escape);
  Name const c(inCatalog), s(inSchema), t(pattern), k(types);
  return AskCatalog([=](SQLHSTMT statement) {
    return SQLTablesW(statement, c.GetUnits(), c.GetLength(), s.GetUnits(), s.GetLength(), t.GetUnits(),
                      t.GetLength(), k.GetUnits(), k.GetLength());
  });
}

DBError ODBCQuery::Columns(unistring const& catalog, unistring const& schema, unistring const& table,
                           unistring const& column) {
  if (mConnection->IsRemoteConnection())
    return AskHost({ODBCRequest::kColumns, {catalog, schema, table, column}});
  auto const convert = [this](unistring const& name) {
    if (!mConnection->IsOracle()) return EscapePattern(name, mConnection->mEscape);
    return name.find(u'\\') == unistring::npos ? name : unistring(u'"' + name + u'"');
  };
  unistring const inSchema = convert(schema);
  unistring const ofTable = convert(table);
  unistring const pattern = convert(column);
  Name const c(catalog), s(inSchema), t(ofTable), n(pattern);
  return AskCatalog([=, isOracle = mConnection->IsOracle()](SQLHSTMT statement) {
    // It takes names for patterns here, unlike the rest of the session.
    if (isOracle)
      SQLSetStmtAttrW(statement, SQL_ATTR_METADATA_ID, reinterpret_cast<SQLPOINTER>(SQL_FALSE), 0);
    return SQLColumnsW(statement, c.GetUnits(), c.GetLength(), s.GetUnits(), s.GetLength(), t.GetUnits(),
                       t.GetLength(), n.GetUnits(), n.GetLength());
  });
}

DBError ODBCQuery::Statistics(unistring const& catalog, unistring const& schema, unistring const& table,
                              unsigned short unique, unsigned short reserved) {
  if (mConnection->IsRemoteConnection())
    return AskHost({ODBCRequest::kStatistics, {catalog, schema, table}, {0, unique, reserved}});
  Name const c(catalog), s(schema), t(table);
  return AskCatalog([=](SQLHSTMT statement) {
    return SQLStatisticsW(statement, c.GetUnits(), c.GetLength(), s.GetUnits(), s.GetLength(), t.GetUnits(),
                          t.GetLength(), unique, reserved);
  });
}

DBError ODBCQuery::PrimaryKeys(unistring const& catalog, unistring const& schema, unistring const& table) {
  if (mConnection->IsRemoteConnection())
    return AskHost({ODBCRequest::kPrimaryKeys, {catalog, schema, table}});
  Name const c(catalog), s(schema), t(table);
  return AskCatalog([=](SQLHSTMT statement) {
    return SQLPrimaryKeysW(statement, c.GetUnits(), c.GetLength(), s.GetUnits(), s.GetLength(), t.GetUnits(),
                           t.GetLength());
  });
}

DBError ODBCQuery::SpecialColumns(short identifierType, unistring const& catalog, unistring const& schema,
                                  unistring const& table, unsigned short scope, unsigned short nullable) {
  if (mConnection->IsRemoteConnection())
    return AskHost({ODBCRequest::kSpecialColumns,
                    {catalog, schema, table},
                    {static_cast<std::uint16_t>(identifierType), scope, nullable}});
  Name const c(catalog), s(schema), t(table);
  return AskCatalog([=](SQLHSTMT statement) {
    return SQLSpecialColumnsW(statement, static_cast<SQLUSMALLINT>(identifierType), c.GetUnits(),
                              c.GetLength(), s.GetUnits(), s.GetLength(), t.GetUnits(), t.GetLength(), scope,
                              nullable);
  });
}

DBError ODBCQuery::ColumnInfoOnly(unistring const& catalog, unistring const& schema, unistring const& table) {
  if (mConnection->IsRemoteConnection()) return AskHost({ODBCRequest::kColumnInfo, {catalog, schema, table}});
  Reset();
  // Places in what SQLColumns answers.
  enum : int {
    kTableName = 2,
    kName = 3,
    kDataType = 4,
    kTypeName = 5,
    kSize = 6,
    kDigits = 8,
    kNullable = 10,
    kDefault = 12
  };
  ODBCQuery listing(*mConnection);
  if (DBError const error = listing.Columns(catalog, schema, table, {}); error != 0) return error;
  unistring described;
  while (listing.NextRow()) {
    // Names that differ in case alone are two tables for some systems, and one for their drivers.
    unistring const owner = listing.GetColumnUnistringData(kTableName);
    if (mColumns.empty() || (owner == table && described != table)) {
      mColumns.clear();
      described = owner;
    }
    if (owner != described) continue;
    auto const number = [&listing](int index) { return listing.GetColumnUnistringData(index).StringToNum(); };
    auto column = std::make_unique<ODBCColumn>();
    column->name = listing.GetColumnUnistringData(kName);
    column->sqlType = static_cast<short>(number(kDataType));
    column->width = static_cast<std::uint32_t>(number(kSize));
    column->scale = static_cast<short>(number(kDigits));
    if (number(kNullable) == SQL_NULLABLE) column->flags |= ODBCColumn::kNullable;
    bool isNull = false;
    unistring const byDefault = listing.GetColumnUnistringData(kDefault, &isNull);
    bool const hasDefault = !isNull && !(mConnection->IsOracle() && byDefault.empty()) &&
                            !byDefault.CaseInsensitiveEqual(u"NULL") &&
                            !byDefault.CaseInsensitiveEqual(u"(NULL)") &&
                            !byDefault.CaseInsensitiveEqual(u"TRUNCATED");
    if (hasDefault) column->defaultValue = byDefault;

    unistring const type = listing.GetColumnUnistringData(kTypeName);
    if (mConnection->IsOracle()) FixupOracle(type, *column);
    if (mConnection->IsMSSQLServer()) FixupSQLServer(type, *column);
    if (mConnection->IsMySQL()) FixupMySQL(*column);
    if (column->sqlType == SQL_CHAR || column->sqlType == SQL_WCHAR) column->flags |= ODBCColumn::kFixedWidth;
    mColumns.push_back(std::move(column));
  }
  DBError error = listing.GetFetchError();
  if (error == 0 && mConnection->IsMySQL()) error = FixupMySQLTypes(catalog, table);
  if (error != 0) {
    mColumns.clear();
    return error;
  }
  mColumnCount = static_cast<short>(mColumns.size());
  return 0;
}

// Its own description of a table knows more than the driver, such as who numbers the rows. Where it has none the columns do all the same.
DBError ODBCQuery::FixupMySQLTypes(unistring const& catalog, unistring const& table) {
  enum : int { kType = 1, kDefault = 4, kExtra = 5 };
  unistring statement(u"DESCRIBE ");
  if (!catalog.empty()) statement += QuoteForMySQL(catalog) + u".";
  statement += QuoteForMySQL(table);
  ODBCQuery description(*mConnection);
  auto const ask = [statement](SQLHSTMT handle) {
    return SQLExecDirectW(handle, Units(statement.c_str()), static_cast<SQLINTEGER>(statement.size()));
  };
  if (DBError const error = description.AskCatalog(ask); error != 0)
    return error == kErrorConnectionLost ? error : DBError();
  for (std::size_t i = 0; i < mColumns.size() && description.NextRow(); ++i) {
    ODBCColumn& column = *mColumns[i];
    bool isNull = false;
    unistring const byDefault = description.GetColumnUnistringData(kDefault, &isNull);
    if (!isNull) column.defaultValue = byDefault;
    unistring const type = description.GetColumnUnistringData(kType);
    if (type.find(u"binary") < type.find(u'(')) column.sqlType = SQL_BINARY;  // values may be called so, too
    if (type.starts_with(u"enum(") || type.starts_with(u"set(")) column.flags |= ODBCColumn::kRanked;
    if (type.starts_with(u"enum(")) {
      column.flags |= ODBCColumn::kEnumeration;
      // One that takes no NULL begins with its first text.
      if (isNull && !(column.flags & ODBCColumn::kNullable))
        column.defaultValue = GetFirstOfEnumeration(type);
    }
    if (description.GetColumnUnistringData(kExtra).find(u"auto_increment") != unistring::npos)
      column.flags |= ODBCColumn::kAutoUnique;
  }
  return description.GetFetchError();
}

}  // namespace QNODBC
