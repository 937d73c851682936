#pragma once

#include <optional>
#include <vector>

#include "DBData.h"
#include "DBFinder.h"
#include "HBKey.h"
#include "ODBCConnection.h"

namespace Velmar {

class DBField;
struct DBTimeRange;

// A column of an external table, as statements need it.
struct DBSQLColumn {
  // Bits 1 to 0x400 but for the two in the middle are stored with the field that shows the column.
  enum Flags : std::uint32_t {
    kLongText = 0x1,
    kNational = 0x4,  // characters of all languages
    kIdentity = 0x8,  // the system numbers the rows
    kNullable = 0x10,
    kSmallDatetime = 0x20,
    kGUID = 0x40,
    kTimeStampAsDate = 0x80,
    kTimeStampAsTime = 0x100,
    kDatetimeOffset = 0x200,
    kDatetime2 = 0x400,
    kEnumeration = 0x800,    // one text of a few
    kAnyLanguage = 0x1000,   // its texts are to be compared by all languages, rather than as the column does
    kRanked = 0x2000,        // sorted by the numbers of its texts, but compared by the texts
    kDateWithTime = 0x4000,  // a date has a time of day there, by which keys differ
    kStoredFlags = 0x7E5,
  };

  DBSQLColumn() = default;
  explicit DBSQLColumn(DBField const& field);  // of a field that shows one
  bool Has(std::uint32_t flag) const noexcept { return flags & flag; }
  friend bool operator==(DBSQLColumn const&, DBSQLColumn const&) = default;

  unistring name;
  HBSerialKey<5> field = KNull;        // that shows it; KNull: none
  DBDataType type = kDataText;         // as which the field shows it
  DBDataType naturalType = kDataText;  // of what the system sends
  short sqlType = 0;                   // by the numbers of ODBC
  std::uint32_t width = 0;             // in characters; 0: any
  std::uint32_t flags = 0;
  std::optional<unistring> defaultValue;
};

// The values that tell a row of an external table from all others, one for each column of its key; none for NULL.
using DBRowKeyValues = std::vector<std::optional<unistring>>;

// How a database system writes names, constants and conditions. All that goes into a statement comes from here, and no value can
// change what the statement does.
class DBSQLDialect {
public:
  enum Comparison : std::uint32_t {
    kEqual = 0,
    kNotEqual = 1,
    kGreater = 2,
    kGreaterOrEqual = 3,
    kLess = 4,
    kLessOrEqual = 5
  };

  DBSQLDialect() = default;
  explicit DBSQLDialect(QNODBC::ODBCConnection const& connection);
  bool IsOracle() const noexcept { return mSystem == QNODBC::ODBCConnection::kDBMS_Oracle; }
  bool IsSQLServer() const noexcept { return mSystem == QNODBC::ODBCConnection::kDBMS_SQLServer; }
  bool IsMySQL() const noexcept { return mSystem == QNODBC::ODBCConnection::kDBMS_MySQL; }

  // Names.
  unistring QuoteName(unistring const& name) const;
  // A column in a form that can be compared, which that of a long text can't everywhere.
  unistring QuoteColumn(DBSQLColumn const& column, unistring const& tableAlias = {}) const;
  // In which values that the column takes for the same stay different.
  unistring GetExactColumn(DBSQLColumn const& column) const;
  // All of them, with "," between.
  unistring QuoteNames(std::vector<DBSQLColumn> const& columns, unistring const& tableAlias = {}) const;

  // To be read, with all that tells one value from another.
  unistring GetReadable(DBSQLColumn const& column) const;
  unistring GetReadable(std::vector<DBSQLColumn> const& columns) const;

  // Whether it can have a text without characters, which some systems take for none.
  bool KeepsEmptyTexts(DBSQLColumn const& column) const noexcept;

  // A date that counts as none here, since the driver shows it as that. Empty where the column can't have it.
  unistring GetZeroDate(DBSQLColumn const& column) const;

  // Than it has: its values equal no constant.
  bool ShowsFewerDigits(DBSQLColumn const& column) const noexcept;

  // It takes numbers below 100 for those of our time.
  bool IsYear(DBSQLColumn const& column) const noexcept;

  // Constants. Texts of dates and times have the form of Locale::kExact.
  unistring QuoteText(unistring const& text, std::uint32_t flags) const;
  // Empty for an empty value, which is compared in other ways, and for a text that is no value of its type.
  unistring GetConstant(DBData const& value, DBSQLColumn const& column) const;
  unistring GetConstant(unistring const& text, DBDataType type, std::uint32_t flags) const;

  // Patterns of LIKE.
  unistring EscapeForLike(unistring const& text) const;    // so that it matches itself alone
  unistring GetLikePattern(DBFinder const& finder) const;  // of texts that begin as the finder wants
  unistring GetLikeCondition(DBSQLColumn const& column, unistring const& pattern) const;
  // Satisfied by all texts that the engine may take for such ones, in any language, and by others. Empty where only it can tell.
  unistring GetTextCondition(DBSQLColumn const& column, unistring const& pattern) const;

  // One end of a range of dates or times.
  struct Bound {
    DateTime value;
    Comparison comparison = kGreater;
    bool isOpen = false;  // there is nothing to compare
  };
  // False when the column can't have a value in the range.
  bool GetLowerBound(DBFinder const& finder, DBSQLColumn const& column, Bound& bound) const;
  bool GetUpperBound(DBFinder const& finder, DBSQLColumn const& column, Bound& bound) const;
  // A condition that all dates satisfy which the finder's pattern matches, perhaps an empty one. `isExact` says that no others do.
  unistring GetDateTimeCondition(DBFinder const& finder, DBSQLColumn const& column, bool& isExact) const;

  // What texts a column has, as those who look for equal ones must know. Asked of the table: whether it has any beyond plain ones,
  // whether any has several lines, and how it compares. Empty where the column's own way has to do.
  unistring GetTextSurvey(DBSQLColumn const& column) const;
  static bool IsPlainText(unistring const& text) noexcept;
  unistring GetLinesCondition(DBSQLColumn const& column) const;  // that a text has several

  // Rows by their keys. Empty when a value can't be one of its column.
  unistring GetRowCondition(std::vector<DBSQLColumn> const& key, DBRowKeyValues const& values,
                            bool negate = false) const;
  // Rows whose value of a column lies behind this one, in the order that the system gives them.
  unistring GetFollowingCondition(DBSQLColumn const& column, std::optional<unistring> const& value,
                                  unistring const& table) const;
  // Appends a condition for as many of these rows, from `begin` on, as let the statement stay within the system's length, and
  // answers how many. 0: not even one does.
  std::size_t AppendRowsCondition(std::vector<DBSQLColumn> const& key,
                                  std::vector<DBRowKeyValues> const& rows, std::size_t begin,
                                  unistring& statement) const;

private:
  bool AppendKeyValue(DBSQLColumn const& column, unistring const& text, unistring& statement) const;
  unistring WriteLike(unistring const& operand, unistring const& pattern, std::uint32_t flags) const;
  unistring GetDateLiteral(unistring const& text, std::uint32_t flags) const;
  unistring GetTimeLiteral(unistring const& text, std::uint32_t flags) const;
  unistring GetTimeStampLiteral(unistring const& text, std::uint32_t flags) const;
  bool KeepsFractions(DBSQLColumn const& column) const noexcept;
  bool IsRounded(DBSQLColumn const& column) const noexcept;
  void ReadBound(HBAbstractKey const& key, DBSQLColumn const& column, Bound& bound) const;
  bool ApplyLimits(DBSQLColumn const& column, bool isUpper, Bound& bound) const;
  unistring GetWeekdayCondition(std::int32_t const (&daysToMatch)[7], DBSQLColumn const& column) const;
  unistring GetPartCondition(DBTimeRange const& range, int part, DBSQLColumn const& column) const;

  QNODBC::ODBCConnection::DBMSType mSystem = QNODBC::ODBCConnection::kDBMS_Other;
  char16_t mQuote = 0;
  bool mIsVersion10 = false;
  bool mHasFractions = false;  // of seconds, in types of its own
  bool mKnowsWeekdays = false;
  bool mConvertsTimeStamps = false;  // there a literal of ODBC doesn't do
  std::size_t mMaxLength = 8000;     // of a statement
};

}  // namespace Velmar
