#include "vaultine/extsources/DBSQLDialect.h"

#include <algorithm>

#include "DBField.h"
#include "support/Digits.h"
#include "support/Unicode.h"

namespace Velmar {

using QNODBC::ODBCConnection;

namespace {

// Of ODBC and all systems, also later versions; in order.
constexpr char16_t kReservedWords[] =
    u"ABSOLUTE ACCESS ACCESSIBLE ACTION ADA ADD ALL ALLOCATE ALTER ANALYZE AND ANY ARE AS ASC ASENSITIVE "
    u"ASSERTION AT AUDIT AUTHORIZATION AVG BACKUP BEFORE BEGIN BETWEEN BFILE BIGINT BINARY BIT BIT_LENGTH "
    u"BLOB BOTH BREAK BROWSE BULK BY CALL CASCADE CASCADED CASE CAST CATALOG CHANGE CHAR CHARACTER "
    u"CHARACTER_LENGTH CHAR_LENGTH CHECK CHECKPOINT CLOB CLOSE CLUSTER CLUSTERED COALESCE COLLATE "
    u"COLLATION COLUMN COMMENT COMMIT COMMITTED COMPRESS COMPUTE CONDITION CONFIRM CONNECT CONNECTION "
    u"CONSTRAINT CONSTRAINTS CONTAINS CONTAINSTABLE CONTINUE CONTROLROW CONVERT CORRESPONDING COUNT "
    u"CREATE CROSS CUBE CUME_DIST CURRENT CURRENT_DATE CURRENT_ROLE CURRENT_TIME CURRENT_TIMESTAMP "
    u"CURRENT_USER CURSOR "
    u"DATABASE DATABASES DATE DAY DAY_HOUR DAY_MICROSECOND DAY_MINUTE DAY_SECOND DBCC DEALLOCATE DEC "
    u"DECIMAL DECLARE DEFAULT DEFERRABLE DEFERRED DELAYED DELETE DELETE_DOMAIN_ID DENSE_RANK DENY DESC "
    u"DESCRIBE DESCRIPTOR DETERMINISTIC DIAGNOSTICS DISCONNECT DISK DISTINCT DISTINCTROW DISTRIBUTED DIV "
    u"DOMAIN DOUBLE DO_DOMAIN_IDS DROP DUAL DUMMY DUMP EACH ELSE ELSEIF EMPTY ENCLOSED END END-EXEC "
    u"ERRLVL ERROREXIT ESCAPE ESCAPED EXCEPT EXCEPTION EXCLUSIVE EXEC EXECUTE EXISTS EXIT EXPLAIN "
    u"EXTERNAL EXTRACT FALSE FETCH FILE FILLFACTOR FIRST FIRST_VALUE FLOAT FLOAT4 FLOAT8 FLOPPY FOR FORCE "
    u"FOREIGN FORTRAN FOUND FREETEXT FREETEXTTABLE FROM FULL FULLTEXT FUNCTION GENERATED GET GLOBAL GO "
    u"GOTO GRANT GROUP GROUPING GROUPS HAVING HIGH_PRIORITY HOLDLOCK HOUR HOUR_MICROSECOND HOUR_MINUTE "
    u"HOUR_SECOND IDENTIFIED IDENTITY IDENTITYCOL IDENTITY_INSERT IF IGNORE IGNORE_DOMAIN_IDS IMMEDIATE "
    u"IN INCLUDE INCREMENT INDEX INDICATOR INFILE INITIAL INITIALLY INNER INOUT INPUT INSENSITIVE INSERT "
    u"INT INT1 INT2 INT3 INT4 INT8 INTEGER INTERSECT INTERVAL INTO IO_AFTER_GTIDS IO_BEFORE_GTIDS IS "
    u"ISOLATION ITERATE JOIN JSON_TABLE KEY KEYS KILL LABEL LAG LANGUAGE LAST LAST_VALUE LATERAL LEAD "
    u"LEADING LEAVE LEFT LEVEL LIKE LIMIT LINEAR LINENO LINES LOAD LOCAL LOCALTIME LOCALTIMESTAMP LOCK "
    u"LONG LONGBLOB LONGTEXT LOOP LOWER LOW_PRIORITY MANUAL MASTER_BIND MASTER_DEMOTE_TO_REPLICA "
    u"MASTER_DEMOTE_TO_SLAVE MASTER_SSL_VERIFY_SERVER_CERT MATCH MAX MAXEXTENTS MAXVALUE MEDIUMBLOB "
    u"MEDIUMINT MEDIUMTEXT MERGE MIDDLEINT MIN MINUS MINUTE MINUTE_MICROSECOND MINUTE_SECOND MIRROREXIT "
    u"MOD MODE MODIFIES MODIFY MODULE MONTH NAMES NATIONAL NATURAL NCHAR NCLOB NEXT NO NOAUDIT NOCHECK "
    u"NOCOMPRESS NONCLUSTERED NONE NOT NOWAIT NO_WRITE_TO_BINLOG NTH_VALUE NTILE NULL NULLIF NUMBER "
    u"NUMERIC OCTET_LENGTH OF OFF OFFLINE OFFSET OFFSETS ON ONCE ONLINE ONLY OPEN OPENDATASOURCE "
    u"OPENQUERY OPENROWSET OPENXML OPTIMIZE OPTIMIZER_COSTS OPTION OPTIONALLY OR ORDER OUT OUTER OUTFILE "
    u"OUTPUT OVER OVERLAPS PAD PAGE_CHECKSUM PARALLEL PARSE_VCOL_EXPR PARTIAL PARTITION PASCAL PCTFREE "
    u"PERCENT PERCENT_RANK PERM PERMANENT PIVOT PLAN PLI PORTION POSITION PRECISION PREPARE PRESERVE "
    u"PRIMARY PRINT PRIOR PRIVILEGES PROC PROCEDURE PROCESSEXIT PUBLIC PURGE QUALIFY RAID0 RAISERROR "
    u"RANGE RANK RAW READ READS READTEXT READ_WRITE REAL RECONFIGURE RECURSIVE REFERENCES REF_SYSTEM_ID "
    u"REGEXP RELATIVE RELEASE RENAME REPEAT REPEATABLE REPLACE REPLICATION REQUIRE RESIGNAL RESOURCE "
    u"RESTORE RESTRICT RETURN RETURNING REVERT REVOKE RIGHT RLIKE ROLLBACK ROW ROWCOUNT ROWGUIDCOL ROWID "
    u"ROWLABEL ROWNUM ROWS ROW_NUMBER RULE SAVE SCHEMA SCHEMAS SCROLL SECOND SECOND_MICROSECOND SECTION "
    u"SECURITYAUDIT SELECT SEMANTICKEYPHRASETABLE SEMANTICSIMILARITYDETAILSTABLE SEMANTICSIMILARITYTABLE "
    u"SENSITIVE SEPARATOR SERIALIZABLE SESSION SESSION_USER SET SETUSER SHARE SHOW SHUTDOWN SIGNAL SIZE "
    u"SMALLINT SOME SONAME SPACE SPATIAL SPECIFIC SQL SQLCA SQLCODE SQLERROR SQLEXCEPTION SQLSTATE "
    u"SQLWARNING SQL_BIG_RESULT SQL_CALC_FOUND_ROWS SQL_SMALL_RESULT SSL START STARTING STATISTICS "
    u"STATS_AUTO_RECALC STATS_PERSISTENT STATS_SAMPLE_PAGES STORED STRAIGHT_JOIN SUBSTRING SUCCESSFUL SUM "
    u"SYNONYM SYSDATE SYSTEM SYSTEM_USER TABLE TABLESAMPLE TAPE TEMP TEMPORARY TERMINATED TEXTSIZE THEN "
    u"TIME TIMESTAMP TIMEZONE_HOUR TIMEZONE_MINUTE TINYBLOB TINYINT TINYTEXT TO TOP TRAILING TRAN "
    u"TRANSACTION TRANSLATE TRANSLATION TRIGGER TRIM TRUE TRUNCATE TRY_CONVERT TSEQUAL TSEQUEL UID "
    u"UNCOMMITTED UNDO UNION UNIQUE UNKNOWN UNLOCK UNPIVOT UNSIGNED UPDATE UPDATETEXT UPGRADE UPPER USAGE "
    u"USE USER USING UTC_DATE UTC_TIME UTC_TIMESTAMP VALIDATE VALUE VALUES VARBINARY VARCHAR VARCHAR2 "
    u"VARCHARACTER VARYING VIEW VIRTUAL WAITFOR WHEN WHENEVER WHERE WHILE WINDOW WITH WITHIN WORK WRITE "
    u"WRITETEXT X509 XOR YEAR YEAR_MONTH ZEROFILL ZONE ";

bool IsReserved(unistring name) {
  static auto const& words = *new std::vector<unistring> const(unistring(kReservedWords).Tokenize(u" "));
  for (char16_t& c : name) {
    if (c >= u'a' && c <= u'z') c = static_cast<char16_t>(c - 32);
  }
  return std::binary_search(words.begin(), words.end(), name);
}

constexpr bool IsLetter(char16_t c) {
  return (c >= u'A' && c <= u'Z') || (c >= u'a' && c <= u'z') || c == u'_';
}
constexpr bool IsDigit(char16_t c) { return c >= u'0' && c <= u'9'; }

// Each `c` twice.
unistring Double(unistring const& text, char16_t c) {
  unistring doubled;
  doubled.reserve(text.size());
  for (char16_t const unit : text) doubled.append(unit == c ? 2 : 1, unit);
  return doubled;
}

// Whether a text is a number and nothing else: no sum of several, and no name of a column.
bool IsNumberText(unistring const& text) {
  auto at = text.begin();
  auto const skipSign = [&] { at += at != text.end() && (*at == u'-' || *at == u'+'); };
  auto const skipDigits = [&] {
    auto const begin = at;
    at = std::find_if_not(at, text.end(), IsDigit);
    return at != begin;
  };
  skipSign();
  bool isNumber = skipDigits();
  if (at != text.end() && *at == u'.') {
    ++at;
    isNumber = skipDigits() || isNumber;
  }
  if (isNumber && at != text.end() && (*at == u'e' || *at == u'E')) {
    ++at;
    skipSign();
    isNumber = skipDigits();
  }
  return isNumber && at == text.end();
}

// Systems cut constants of more digits, and take them for other numbers. Only binary numbers are that long.
unistring ShortenNumber(unistring const& text, std::ptrdiff_t mostDigits) {
  if (std::count_if(text.begin(), text.end(), IsDigit) <= mostDigits ||
      text.find_first_of(u"eE") != text.npos)
    return text;
  std::size_t const point = std::min(text.find(u'.'), text.size());
  std::size_t const first = text.find_first_of(u"123456789");
  std::size_t const last = text.find_last_of(u"123456789");
  if (first == text.npos) return text;
  unistring digits;
  std::copy_if(text.begin() + static_cast<std::ptrdiff_t>(first),
               text.begin() + static_cast<std::ptrdiff_t>(last) + 1, std::back_inserter(digits), IsDigit);
  auto const exponent = static_cast<std::ptrdiff_t>(point - first) - (first < point);
  return unistring((text.starts_with(u'-') ? u"-" : u"") + digits.substr(0, 1) + u"." + digits.substr(1) +
                   u"E" + ToDigits(exponent));
}

bool IsDateTimeText(unistring const& text) {
  return !text.empty() && std::all_of(text.begin(), text.end(), [](char16_t c) {
    return IsDigit(c) || c == u'.' || c == u'-' || c == u':' || c == u' ';
  });
}

// Such as 6F9619FF-8B86-D011-B42D-00C04FC964FF, perhaps in braces.
bool IsGUIDText(std::u16string_view text) {
  constexpr std::size_t kSize = 36;
  if (text.size() == kSize + 2 && text.front() == u'{' && text.back() == u'}') text = text.substr(1, kSize);
  for (std::size_t i = 0; i < text.size(); ++i) {
    bool const isDash = i == 8 || i == 13 || i == 18 || i == 23;
    if (isDash ? text[i] != u'-' : Unicode::DecodeHexNybble(text[i]) < 0) return false;
  }
  return text.size() == kSize;
}

}  // namespace

DBSQLColumn::DBSQLColumn(DBField const& shown)
    : name(shown.GetESSName()),
      field(shown.GetKey()),
      type(shown.GetDataType()),
      naturalType(type),
      flags(shown.GetESSOptions()) {}

DBSQLDialect::DBSQLDialect(ODBCConnection const& connection)
    : mSystem(connection.GetDBMSType()),
      mQuote(connection.GetQuoteChar()),
      mIsVersion10(connection.IsVersion10()),
      mHasFractions(IsMySQL() || connection.GreaterOrEqualVersion10()),
      mKnowsWeekdays(connection.HasDayOfWeekFunction()),
      mConvertsTimeStamps(IsOracle() && connection.GetConnectionHostType() == 1),
      // Some drivers name a length that no memory has.
      mMaxLength(std::min<std::size_t>(connection.GetMaxQueryLength(), 1 << 20)) {}

// --- Names -------------------------------------------------------------------------------------------------

// Oracle takes names without quotes for others, in capitals.
unistring DBSQLDialect::QuoteName(unistring const& name) const {
  bool const isPlain =
      !IsOracle() && !name.empty() && IsLetter(name[0]) && !IsReserved(name) &&
      std::all_of(name.begin(), name.end(), [](char16_t c) { return IsLetter(c) || IsDigit(c); });
  if (isPlain || name.empty() || mQuote == 0) return name;
  return unistring(mQuote + Double(name, mQuote) + mQuote);
}

unistring DBSQLDialect::QuoteColumn(DBSQLColumn const& column, unistring const& tableAlias) const {
  unistring name = QuoteName(column.name);
  if (!tableAlias.empty()) name = tableAlias + u"." + name;
  if (column.Has(DBSQLColumn::kAnyLanguage))
    return unistring(u"CONVERT(" + name + u" USING utf8mb4) COLLATE utf8mb4_unicode_ci");
  if (!column.Has(DBSQLColumn::kLongText)) return name;
  if (IsOracle()) return unistring(u"TO_NCHAR(" + name + u")");
  if (IsSQLServer()) return unistring(u"cast(" + name + u" as nvarchar(max))");
  return name;
}

unistring DBSQLDialect::GetExactColumn(DBSQLColumn const& column) const {
  unistring const name = QuoteColumn(column);
  if (column.naturalType != kDataText || column.Has(DBSQLColumn::kGUID)) return name;
  // It compares them by their moments, wherever these were.
  if (column.Has(DBSQLColumn::kDatetimeOffset)) return unistring(u"CAST(" + name + u" AS varchar(36))");
  if (IsMySQL()) return unistring(u"CONVERT(" + name + u" USING utf8mb4) COLLATE utf8mb4_bin");
  if (IsSQLServer()) return unistring(name + u" COLLATE Latin1_General_BIN");
  return name;
}

unistring DBSQLDialect::QuoteNames(std::vector<DBSQLColumn> const& columns,
                                   unistring const& tableAlias) const {
  unistring names;
  for (DBSQLColumn const& column : columns) {
    if (!names.empty()) names += u',';
    if (!tableAlias.empty()) names += tableAlias + u".";
    names += QuoteName(column.name);
  }
  return names;
}

unistring DBSQLDialect::GetReadable(DBSQLColumn const& column) const {
  unistring const name = QuoteName(column.name);
  return column.Has(DBSQLColumn::kDateWithTime) ? unistring(u"CAST(" + name + u" AS TIMESTAMP)") : name;
}

unistring DBSQLDialect::GetReadable(std::vector<DBSQLColumn> const& columns) const {
  unistring list;
  for (DBSQLColumn const& column : columns) list += (list.empty() ? u"" : u",") + GetReadable(column);
  return list;
}

bool DBSQLDialect::KeepsEmptyTexts(DBSQLColumn const& column) const noexcept {
  return column.naturalType == kDataText && !IsOracle() &&
         !column.Has(DBSQLColumn::kGUID | DBSQLColumn::kDatetimeOffset | DBSQLColumn::kEnumeration);
}

unistring DBSQLDialect::GetZeroDate(DBSQLColumn const& column) const {
  if (!IsMySQL()) return {};
  return column.naturalType == kDataDate        ? u"'0000-00-00'"
         : column.naturalType == kDataTimeStamp ? u"'0000-00-00 00:00:00'"
                                                : u"";
}

bool DBSQLDialect::ShowsFewerDigits(DBSQLColumn const& column) const noexcept {
  constexpr short kReal = 7;
  return IsMySQL() && column.sqlType == kReal;
}

// Other small numbers have five digits.
bool DBSQLDialect::IsYear(DBSQLColumn const& column) const noexcept {
  constexpr short kSmallInteger = 5;
  return IsMySQL() && column.sqlType == kSmallInteger && column.width == 4;
}

// --- Constants ---------------------------------------------------------------------------------------------

unistring DBSQLDialect::QuoteText(unistring const& text, std::uint32_t flags) const {
  unistring const escaped = Double(IsMySQL() ? Double(text, u'\\') : text, u'\'');
  bool const isNational = (flags & DBSQLColumn::kNational) && !IsMySQL();
  return unistring((isNational ? u"N'" : u"'") + escaped + u"'");
}

unistring DBSQLDialect::GetDateLiteral(unistring const& text, std::uint32_t flags) const {
  if (flags & DBSQLColumn::kTimeStampAsDate) return GetTimeStampLiteral(text + u" 00:00:00", flags);
  if (IsSQLServer() && mIsVersion10) return unistring(u"cast('" + text + u"' as date)");
  return unistring(u"{d '" + text + u"'}");
}

unistring DBSQLDialect::GetTimeLiteral(unistring const& text, std::uint32_t flags) const {
  if (flags & DBSQLColumn::kTimeStampAsTime) return GetTimeStampLiteral(u"1900-01-01 " + text, flags);
  if (IsSQLServer() && mIsVersion10) return unistring(u"cast('" + text + u"' as time)");
  // A literal of ODBC is a time of day, and MySQL also has spans of days.
  if (IsMySQL()) return unistring(u"'" + text + u"'");
  return unistring(u"{t '" + text + u"'}");
}

unistring DBSQLDialect::GetTimeStampLiteral(unistring const& text, std::uint32_t flags) const {
  if (mConvertsTimeStamps) return unistring(u"to_timestamp('" + text + u"')");
  if (flags & DBSQLColumn::kDatetime2) return unistring(u"cast('" + text + u"' as datetime2)");
  return unistring(u"{ts '" + text + u"'}");
}

unistring DBSQLDialect::GetConstant(unistring const& text, DBDataType type, std::uint32_t flags) const {
  if (type == kDataText)
    return (flags & DBSQLColumn::kGUID) && !IsGUIDText(text) ? unistring() : QuoteText(text, flags);
  if (!IsDateTimeType(type))
    return IsNumberText(text) ? ShortenNumber(text, IsSQLServer() ? 38 : 65) : unistring();
  if (!IsDateTimeText(text)) return {};
  return type == kDataDate   ? GetDateLiteral(text, flags)
         : type == kDataTime ? GetTimeLiteral(text, flags)
                             : GetTimeStampLiteral(text, flags);
}

// Fields keep what people have typed in their own language, and may hold texts that are no numbers.
unistring DBSQLDialect::GetConstant(DBData const& value, DBSQLColumn const& column) const {
  if (value.IsEmpty()) return {};
  if (IsNumberType(column.type))
    return GetConstant(value.GetAsNumber().AsUnistring(FixPt::Separators()), kDataNumber, column.flags);
  if (!IsDateTimeType(column.type)) return QuoteText(value.GetAsText().AsUnistring(), column.flags);
  return GetConstant(value.GetAsDateType(column.type).AsUnistring(Locale::kExact), column.type, column.flags);
}

// --- Rows by their keys ------------------------------------------------------------------------------------

bool DBSQLDialect::AppendKeyValue(DBSQLColumn const& column, unistring const& text,
                                  unistring& statement) const {
  unistring constant;
  if (!column.Has(DBSQLColumn::kDateWithTime)) {
    constant = GetConstant(text, column.naturalType, column.flags);
  } else if (IsDateTimeText(text)) {
    constant = u"TO_DATE('" + text + u"','YYYY-MM-DD HH24:MI:SS')";
  }
  statement += constant;
  return !constant.empty();
}

unistring DBSQLDialect::GetRowCondition(std::vector<DBSQLColumn> const& key, DBRowKeyValues const& values,
                                        bool negate) const {
  unistring condition;
  for (std::size_t i = 0; i < key.size(); ++i) {
    if (i != 0) condition += u" AND ";
    condition += QuoteColumn(key[i]);
    if (i >= values.size() || !values[i]) {
      condition += u" IS NULL";
    } else {
      condition += u'=';
      if (!AppendKeyValue(key[i], *values[i], condition)) return {};
    }
  }
  return negate ? unistring(u"NOT (" + condition + u")") : condition;
}

// The number of a ranked text is that of any row that has it. Where others have deleted the last one, all may follow.
unistring DBSQLDialect::GetFollowingCondition(DBSQLColumn const& column,
                                              std::optional<unistring> const& value,
                                              unistring const& table) const {
  unistring const name = QuoteName(column.name);
  if (!value) return unistring(name + u" IS NOT NULL");
  if (!column.Has(DBSQLColumn::kRanked)) {
    unistring condition(name + u">");
    AppendKeyValue(column, *value, condition);
    return condition;
  }
  return unistring(name + u"+0>COALESCE((SELECT " + name + u"+0 FROM " + table + u" WHERE " +
                   GetRowCondition({column}, {value}) + u" LIMIT 1),0)");
}

std::size_t DBSQLDialect::AppendRowsCondition(std::vector<DBSQLColumn> const& key,
                                              std::vector<DBRowKeyValues> const& rows, std::size_t begin,
                                              unistring& statement) const {
  constexpr std::size_t kMostInList = 1000;  // that Oracle takes; the others gain nothing by more
  std::size_t const end = std::min(begin + kMostInList, rows.size());
  std::size_t next = begin;
  if (key.size() != 1) {
    for (; next < end; ++next) {
      unistring const row = GetRowCondition(key, rows[next]);
      constexpr std::size_t kAround = 4;  // "OR()"
      if (row.empty() || statement.size() + row.size() + kAround > mMaxLength) break;
      statement += (next == begin ? u"(" : u"OR(") + row + u")";
    }
    return next - begin;
  }
  // A key of one column: (c IN (x,y) OR c IS NULL).
  unistring const column = QuoteColumn(key[0]);
  unistring const isNull = column + u" IS NULL";
  unistring list;
  bool hasNull = false;
  for (; next < end; ++next) {
    unistring value;
    bool const addsNull = rows[next].empty() || !rows[next][0];
    if (!addsNull) {
      if (!list.empty()) value = u",";
      if (!AppendKeyValue(key[0], *rows[next][0], value)) break;
    }
    constexpr std::size_t kAround = 12;  // "(" " IN (" ")" " OR " ")"
    std::size_t const nullLength = hasNull || addsNull ? isNull.size() : 0;
    if (statement.size() + column.size() + kAround + list.size() + value.size() + nullLength > mMaxLength)
      break;
    list += value;
    hasNull = hasNull || addsNull;
  }
  if (next == begin) return 0;
  if (!list.empty()) list = column + u" IN (" + list + u")";
  if (!list.empty() && hasNull) list += u" OR ";
  if (hasNull) list = u"(" + list + isNull + u")";
  statement += list;
  return next - begin;
}

}  // namespace Velmar
