#pragma once

#include <cstdint>
#include <string_view>
#include <vector>

#include "VQLError.h"

namespace VQL {

// The words of the language. None of them is a name, unless it stands in double quotes.
// clang-format off
#define VQL_WORDS(X) \
  X(Absolute, "ABSOLUTE") X(Action, "ACTION") X(Add, "ADD") X(All, "ALL") X(Allocate, "ALLOCATE") \
  X(Alter, "ALTER") X(And, "AND") X(Any, "ANY") X(Are, "ARE") X(As, "AS") X(Asc, "ASC") \
  X(Assertion, "ASSERTION") X(At, "AT") X(Authorization, "AUTHORIZATION") X(Avg, "AVG") X(Begin, "BEGIN") \
  X(Between, "BETWEEN") X(Binary, "BINARY") X(Bit, "BIT") X(BitLength, "BIT_LENGTH") X(Blob, "BLOB") \
  X(Boolean, "BOOLEAN") X(Both, "BOTH") X(By, "BY") X(Cascade, "CASCADE") X(Cascaded, "CASCADED") \
  X(Case, "CASE") X(Cast, "CAST") X(Catalog, "CATALOG") X(Char, "CHAR") X(Character, "CHARACTER") \
  X(CharacterLength, "CHARACTER_LENGTH") X(CharLength, "CHAR_LENGTH") X(Check, "CHECK") X(Chr, "CHR") \
  X(Close, "CLOSE") X(Coalesce, "COALESCE") X(Collate, "COLLATE") X(Collation, "COLLATION") \
  X(Column, "COLUMN") X(Commit, "COMMIT") X(Connect, "CONNECT") X(Connection, "CONNECTION") \
  X(Constraint, "CONSTRAINT") X(Constraints, "CONSTRAINTS") X(Continue, "CONTINUE") X(Convert, "CONVERT") \
  X(Corresponding, "CORRESPONDING") X(Count, "COUNT") X(Create, "CREATE") X(Cross, "CROSS") \
  X(Curdate, "CURDATE") X(Current, "CURRENT") X(CurrentDate, "CURRENT_DATE") X(CurrentTime, "CURRENT_TIME") \
  X(CurrentTimestamp, "CURRENT_TIMESTAMP") X(CurrentUser, "CURRENT_USER") X(Cursor, "CURSOR") \
  X(Curtime, "CURTIME") X(Curtimestamp, "CURTIMESTAMP") X(Date, "DATE") X(Dateval, "DATEVAL") X(Day, "DAY") \
  X(Dayname, "DAYNAME") X(Dayofweek, "DAYOFWEEK") X(Deallocate, "DEALLOCATE") X(Dec, "DEC") \
  X(Decimal, "DECIMAL") X(Declare, "DECLARE") X(Default, "DEFAULT") X(Deferrable, "DEFERRABLE") \
  X(Deferred, "DEFERRED") X(Delete, "DELETE") X(Desc, "DESC") X(Describe, "DESCRIBE") \
  X(Descriptor, "DESCRIPTOR") X(Diagnostics, "DIAGNOSTICS") X(Disconnect, "DISCONNECT") \
  X(Distinct, "DISTINCT") X(Domain, "DOMAIN") X(Double, "DOUBLE") X(Drop, "DROP") X(Else, "ELSE") \
  X(End, "END") X(EndExec, "END-EXEC") X(Escape, "ESCAPE") X(Every, "EVERY") X(Except, "EXCEPT") \
  X(Exception, "EXCEPTION") X(Exec, "EXEC") X(Execute, "EXECUTE") X(Exists, "EXISTS") \
  X(External, "EXTERNAL") X(Extract, "EXTRACT") X(False, "FALSE") X(Fetch, "FETCH") X(First, "FIRST") \
  X(Float, "FLOAT") X(For, "FOR") X(Foreign, "FOREIGN") X(Found, "FOUND") X(From, "FROM") X(Full, "FULL") \
  X(Get, "GET") X(Getas, "GETAS") X(Global, "GLOBAL") X(Go, "GO") X(Goto, "GOTO") X(Grant, "GRANT") \
  X(Group, "GROUP") X(Having, "HAVING") X(Hour, "HOUR") X(Identity, "IDENTITY") X(Immediate, "IMMEDIATE") \
  X(In, "IN") X(Index, "INDEX") X(Indicator, "INDICATOR") X(Initially, "INITIALLY") X(Inner, "INNER") \
  X(Input, "INPUT") X(Insensitive, "INSENSITIVE") X(Insert, "INSERT") X(Int, "INT") X(Integer, "INTEGER") \
  X(Intersect, "INTERSECT") X(Interval, "INTERVAL") X(Into, "INTO") X(Is, "IS") X(Isolation, "ISOLATION") \
  X(Join, "JOIN") X(Key, "KEY") X(Language, "LANGUAGE") X(Last, "LAST") X(Leading, "LEADING") \
  X(Left, "LEFT") X(Length, "LENGTH") X(Level, "LEVEL") X(Like, "LIKE") X(Local, "LOCAL") \
  X(Longvarbinary, "LONGVARBINARY") X(Lower, "LOWER") X(Ltrim, "LTRIM") X(Match, "MATCH") X(Max, "MAX") \
  X(Min, "MIN") X(Minute, "MINUTE") X(Module, "MODULE") X(Month, "MONTH") X(Monthname, "MONTHNAME") \
  X(Names, "NAMES") X(National, "NATIONAL") X(Natural, "NATURAL") X(Nchar, "NCHAR") X(Next, "NEXT") \
  X(No, "NO") X(Not, "NOT") X(Null, "NULL") X(Nullif, "NULLIF") X(Numeric, "NUMERIC") X(Numval, "NUMVAL") \
  X(OctetLength, "OCTET_LENGTH") X(Of, "OF") X(Offset, "OFFSET") X(On, "ON") X(Only, "ONLY") \
  X(Open, "OPEN") X(Option, "OPTION") X(Or, "OR") X(Order, "ORDER") X(Outer, "OUTER") X(Output, "OUTPUT") \
  X(Overlaps, "OVERLAPS") X(Pad, "PAD") X(Part, "PART") X(Partial, "PARTIAL") X(Percent, "PERCENT") \
  X(Position, "POSITION") X(Precision, "PRECISION") X(Prepare, "PREPARE") X(Preserve, "PRESERVE") \
  X(Primary, "PRIMARY") X(Prior, "PRIOR") X(Privileges, "PRIVILEGES") X(Procedure, "PROCEDURE") \
  X(Public, "PUBLIC") X(Putas, "PUTAS") X(Read, "READ") X(Real, "REAL") X(References, "REFERENCES") \
  X(Relative, "RELATIVE") X(Restrict, "RESTRICT") X(Revoke, "REVOKE") X(Right, "RIGHT") \
  X(Rollback, "ROLLBACK") X(Round, "ROUND") X(Row, "ROW") X(Rowid, "ROWID") X(Rows, "ROWS") \
  X(Rtrim, "RTRIM") X(Schema, "SCHEMA") X(Scroll, "SCROLL") X(Second, "SECOND") X(Section, "SECTION") \
  X(Secure, "SECURE") X(Select, "SELECT") X(Session, "SESSION") X(SessionUser, "SESSION_USER") \
  X(Set, "SET") X(Size, "SIZE") X(Smallint, "SMALLINT") X(Some, "SOME") X(Space, "SPACE") X(Sql, "SQL") \
  X(Sqlcode, "SQLCODE") X(Sqlerror, "SQLERROR") X(Sqlstate, "SQLSTATE") X(Strval, "STRVAL") \
  X(Substring, "SUBSTRING") X(Sum, "SUM") X(SystemUser, "SYSTEM_USER") X(Table, "TABLE") \
  X(Temporary, "TEMPORARY") X(Then, "THEN") X(Ties, "TIES") X(Time, "TIME") X(Timestamp, "TIMESTAMP") \
  X(Timestampval, "TIMESTAMPVAL") X(Timeval, "TIMEVAL") X(TimezoneHour, "TIMEZONE_HOUR") \
  X(TimezoneMinute, "TIMEZONE_MINUTE") X(To, "TO") X(Today, "TODAY") X(Trailing, "TRAILING") \
  X(Transaction, "TRANSACTION") X(Translate, "TRANSLATE") X(Translation, "TRANSLATION") X(Trim, "TRIM") \
  X(True, "TRUE") X(Truncate, "TRUNCATE") X(Union, "UNION") X(Unique, "UNIQUE") X(Unknown, "UNKNOWN") \
  X(Update, "UPDATE") X(Upper, "UPPER") X(Usage, "USAGE") X(User, "USER") X(Username, "USERNAME") \
  X(Using, "USING") X(Value, "VALUE") X(Values, "VALUES") X(Varbinary, "VARBINARY") X(Varchar, "VARCHAR") \
  X(Varying, "VARYING") X(View, "VIEW") X(When, "WHEN") X(Whenever, "WHENEVER") X(Where, "WHERE") \
  X(With, "WITH") X(Work, "WORK") X(Write, "WRITE") X(Year, "YEAR") X(Zone, "ZONE")
// clang-format on

enum Symbol : std::uint16_t {
  kEndOfText,
  kIdentifier,
  kUnsigned,
  kFloat,
  kString,
  kBits,
  kHex,
  kOpen,
  kClose,
  kOpenBrace,
  kCloseBrace,
  kOpenBracket,
  kCloseBracket,
  kPeriod,
  kPlus,
  kMinus,
  kSlash,
  kStar,
  kComma,
  kEqualSign,
  kLessSign,
  kLessEqualSign,
  kGreaterSign,
  kGreaterEqualSign,
  kNotEqualSign,
  kConcatSign,
  kRaiseSign,
  kColon,
  kQuestion,
#define VQL_SYMBOL(name, text) kWord##name,
  VQL_WORDS(VQL_SYMBOL)
#undef VQL_SYMBOL
};

struct Token {
  Symbol symbol;
  std::u16string_view text;  // as it stands in the statement
  VQLError::Place place;
};

// Cuts a statement into its words and signs; the last one is kEndOfText. 8310 at the first place where none
// begins or one is not complete. The tokens point into the text.
DBError ReadTokens(std::u16string_view text, std::vector<Token>& tokens);

// A name without its quotes, and the characters of a string.
unistring Unquote(std::u16string_view text);

}  // namespace VQL
