#pragma once

#include "DBExpressionEnv.h"
#include "VQLQuery.h"

// Statements in SQL, run at once in a transaction of their own: what they change is there when they come back.
//
// Names that SQL uses itself, such as "Language", "Day" or "Month", stand in double quotes. So do those that begin with no letter
// or have other characters than A to Z, digits and _, such as "Größe" or "In stock". Without them 2nd is the number 2, under the name nd.
//
// Fields are VARCHAR, DECIMAL, DATE, TIME, TIMESTAMP or, for containers, BLOB. Numbers and dates come as SQL writes them, 1225.6 and
// 2025-01-27, whatever the file's language: DBData::SetLocale gives single values its form. Dates are written so, too, DATE '2025-01-27': a
// text that isn't, as in Born > '1/27/2025', compares with no date, and nothing is found.
//
// An index has no name of its own: CREATE INDEX ON Members (Phone), and DROP INDEX ON Members (Phone).
//
// Texts are compared and ordered by their code units; for people, sort a DBResultSet. A field without a value is like nothing: NOT LIKE 'A%'
// takes it, while <> 'A' and NOT IN ('A') don't. An empty text is no value either: Phone <> '' finds nothing, Phone IS NOT NULL does.
//
// Groups are made by columns, not by expressions: for sums by month the table has a formula field with the month. Nor are sums part of one:
// SUM(A), SUM(B) for SUM(A) / SUM(B). Times are added up as seconds, SUM(NUMVAL(Duration)). The first ten rows are FETCH FIRST 10 ROWS ONLY.
//
// What is stored is of the field's own type, parameters too: a number field refuses the text '12' (8309). Conditions take it as a parameter.
//
// An INSERT or UPDATE of several records leaves out those that can't be stored, such as a second one with a unique value, and fails only when
// none is left. Values are stored as a program's; see DBCursor::PutData. One that a statement gives to a field stays, though the field looks
// its values up or calculates them from others. What a field allows (value lists, ranges, lengths) binds statements only when it has
// DBField::kStrictType.
//
// Parameters without a name (?) are counted clause by clause: those in FROM, such as in the condition of a join, come before those of the
// select list.
//
// Tables of an external database are as they were read before, without what others have changed there since:
// DBFileUser::SyncAllDataSources before a SELECT brings that.
//
// A table that the login may not see is an error, "<No Access>"; columns that it may not see are empty. A statement has all its tables as they
// are at one moment, but not what formula fields read from other ones, such as a sum of related records: where that must agree with stored
// values while others work, join these tables.
namespace VQL {

// The rows of a result, or after an error one row with one text: "ERROR: " and why. In another open file of
// the same session, when one is named; 100: it isn't open.
VELMAR_EXPORT DBError ExecuteFileSQL(DBExpressionEnv const* env, Text const& sql, Text const& fileName,
                                     DBDataVect const& parameters, DBRowVect& rows);
// The same as one text. Tabs and line breaks within values stay as they are, so exports are made of the rows.
VELMAR_EXPORT DBError ExecuteFileSQLTextResult(DBExpressionEnv const* env, Text const& sql,
                                               Text const& fileName, DBDataVect const& parameters,
                                               DBData& result, std::uint16_t fieldSeparator,
                                               std::uint16_t rowSeparator);
// For formulas: queries alone. 3: it is none.
VELMAR_EXPORT DBError ExecuteSQLCalc(DBFileUser& fileUser, unistring const& sql,
                                     unistring const& fieldSeparator, unistring const& rowSeparator,
                                     DBDataVect const& parameters, DBData& result);

}  // namespace VQL
