#include "VQLError.h"

#include <algorithm>
#include <iterator>

#include "DBResource.h"
#include "support/Digits.h"

namespace VQL {

namespace {

// {0} and {1} are the parameters. Number 0 is the form of a place.
constexpr char const* kMessages[] = {
    "({0}:{1})",
    "There is an error in the syntax of the query.",
    "The table named \"{0}\" does not exist.",
    "The table named \"{0}\" already exists in this query.",
    "The query is too complex. The maximum number of tables has been exceeded.",
    "Expressions involving aggregations are not supported.",
    "The column named \"{0}\" appears in more than one table in the column reference's scope.",
    "The column named \"{0}\" does not exist in any table in the column reference's scope.",
    "The table named \"{0}\" does not exist in the column reference's scope.",
    "The column named \"{1}\" does not exist in table \"{0}\".",
    "The literal value \"{0}\" is not a valid DATE, TIME or TIMESTAMP.",
    "Predicate must contain a logical operation (=, <, OR, AND, IS NULL, ...).",
    "The ordinal reference \"{0}\" in the ORDER BY clause is not valid.",
    "Incompatible types in assignment.",
    "The number of values in a VALUES row value constructor does not match the number of values in the "
    "target.",
    "The number of values in an INSERT...SELECT statement does not match the number of values in the target.",
    "A subquery contains an illegal outer reference to a column in the INSERT's target table.",
    "An expression contains data types that cannot be compared.",
    "An expression contains incompatible data types.",
    "The result data type of a CASE expression cannot be inferred; they are all NULL.",
    "An invalid number of parameters was supplied to the function \"{0}\"",
    "Parameter number {0} to the function \"{1}\" is not of the correct type.",
    "A subquery expression must have exactly one value in the SELECT list.",
    "A CAST expression requested an invalid data type conversion.",
    "A reference to ROWID must be qualified if more than one table is present in the query.",
    "All non-aggregated column references in the SELECT list and HAVING clause must be in the GROUP BY "
    "clause.",
    "The number of columns in both inputs to a UNION operation must be the same.",
    "The data types of corresponding columns in the inputs to a UNION operation must be the same.",
    "Field repetitions must be numeric and between 1 and {0}.",
    "A field repetition in the SET clause of an UPDATE statement must be a constant.",
    "\"{0}\" is an invalid function.",
    "The the parameter's type cannot be inferred in this context. At least one query parameter must be an "
    "expression, a column or a constant.",
    "A query may contain either named parameters or dynamic parameters, but not both.",
    "Column names in FROM clause subqueries must be unique.",
    "The number of output columns in a FROM clause subquery must match the number of columns in the table's "
    "name list.",
    "Cursor support is not enabled for this query.",
    "A cursor with the name \"{0}\" already exists.",
    "There is no cursor with the name \"{0}\".",
    "The cursor \"{0}\" is already open.",
    "The cursor \"{0}\" is not open.",
    "The target cursor \"{0}\" does not reference a query that is valid for WHERE CURRENT OF <cursor>.",
    "The target cursor \"{0}\" does not reference the same table as the current statement.",
    "The default value for column \"{0}\" does not match the column's data type.",
    "The string \"{0}\" is not a valid stream name.",
    "The column \"{0}\" is not valid in this context. The targets of GETAS and PUTAS must be Container "
    "fields.",
    "The value {0} is not a valid binary string.",
    "Container fields are not allowed in UNION DISTINCT queries.",
    "The database schema has changed. This prepared query is no longer valid.",
    "This statement contains an invalid operation on Quenlar system table \"{0}\".",
    "Aggregation expressions are not allowed in the WHERE clause.",
    "The offset count in OFFSET clause is not valid. ",
    "The FETCH ... WITH TIES clause is not allowed without a corresponding ORDER BY clause.",
    "The fetch count in FETCH clause is not valid. ",
    "The cursor is already open.",
    "The cursor is not open.",
    "The cursor has already been declared.",
    "The cursor is missing.",
};

struct ErrorText {
  int code;
  char const* text;
};
// For errors that have no text in the resources; in the order of their codes.
constexpr ErrorText kErrorTexts[] = {
    {-1, "<internal error>"},
    {1, "Operation aborted"},
    {2, "Memory allocation failure"},
    {3, "Unavailable command"},
    {4, "Unknown command"},
    {5, "Invalid command"},
    {6, "Read-only file"},
    {7, "Out of stack space"},
    {8, "Empty result"},
    {9, "Access denied"},
    {10, "Data missing"},
    {11, "Invalid name"},
    {12, "Duplicate name"},
    {13, "Outstanding references"},
    {14, "Number out of range"},
    {15, "Divide by zero"},
    {16, "Operation failed, request retry"},
    {17, "Character set conversion failure"},
    {18, "Login required"},
    {19, "Non-alphanumeric ASCII characters"},
    {100, "File missing"},
    {101, "Record missing"},
    {102, "Field missing"},
    {103, "Relationship missing"},
    {104, "Script missing"},
    {105, "Layout missing"},
    {106, "Table missing"},
    {107, "Index missing"},
    {108, "Value list missing"},
    {109, "Privileges missing"},
    {110, "Related tables missing"},
    {111, "Invalid field repetition"},
    {112, "Window missing"},
    {113, "Function missing"},
    {114, "File reference missing"},
    {118, "Theme missing"},
    {130, "Core component missing"},
    {131, "Language missing"},
    {200, "No record access"},
    {201, "Cannot modify field"},
    {202, "Cannot read field"},
    {203, "Cannot print"},
    {204, "Cannot read all sort fields"},
    {205, "Cannot import over all records"},
    {206, "Cannot change password"},
    {207, "Cannot modify schema"},
    {208, "Password too short"},
    {209, "Password not different"},
    {210, "Invalid account/password"},
    {211, "Password expired"},
    {212, "Invalid account/password"},
    {213, "Invalid account/password"},
    {214, "Account temporarily locked"},
    {216, "Cannot duplicate guest account"},
    {217, "Cannot modify administrator account"},
    {300, "File locked or in use"},
    {301, "Record is locked by another user"},
    {302, "Data table is locked by another user"},
    {303, "Database schema is locked by another user"},
    {304, "Layout is locked by another user"},
    {306, "Record modification ID does not match"},
    {308, "Theme is locked by another user"},
    {400, "Empty query specified"},
    {401, "No records satisfy this request"},
    {402, "No field looks up values based on the indicated field"},
    {404, "Defined sort order is invalid"},
    {406, "Invalid replace/reserialize criteria"},
    {407, "One or both join fields are missing"},
    {408, "Specified field has inappropriate data type"},
    {412, "Tried to recover file with wrong version of Quenlar"},
    {413, "Specified field has inappropriate field type"},
    {414, "Layout cannot display the result"},
    {500, "Field failed date value validation test"},
    {501, "Field failed time value validation test"},
    {502, "Field failed numeric value validation test"},
    {503, "Field failed range validation test"},
    {504, "Field failed unique value validation test"},
    {505, "Field failed existing value validation test"},
    {506, "Field failed member value validation test"},
    {507, "Field failed calculation result test"},
    {508, "Field failed query value validation test"},
    {509, "Field failed required value validation test"},
    {510, "Join value is empty or unavailable"},
    {511, "Field failed maximum character count validation test"},
    {513, "Field failed maximum character count validation test"},
    {800, "Unable to create file"},
    {801, "Unable to create temp file"},
    {802, "Unable to open file"},
    {803, "File already open but single user"},
    {804, "File cannot be opened as read only in its current state"},
    {805, "File is damaged, use recover"},
    {806, "File cannot be opened with this version of Quenlar"},
    {807, "Unrecognized file"},
    {808, "Cannot open file because of damaged access privileges"},
    {809, "Disk full"},
    {810, "Disk/volume is locked"},
    {811, "Attempting to open a temp file as a normal Quenlar file"},
    {812, "Reached current host user limit"},
    {813, "Synchronization error"},
    {814, "Too many files open, name each file that cannot be opened"},
    {815, "Couldn't open the lookup file"},
    {816, "Unable to convert file"},
    {819, "Cannot use block copy on a remote file"},
    {820, "File is in the process of being closed"},
    {821, "Force disconnected from the host"},
    {822, "JKY files are not found"},
    {823, "Cannot set exclusive because guests are connected"},
    {824, "File is damaged or not a Quenlar file"},
    {825, "File is not authorized to access protected file"},
    {1200, "Parse error"},
    {1201, "Too few arguments"},
    {1202, "Too many arguments"},
    {1203, "Unexpected end"},
    {1204, "Number, text constant, field name or ( expected"},
    {1205, "Comment is not terminated with '*/'"},
    {1206, "Text constant missing trailing quotation mark"},
    {1207, "Unbalanced parenthesis"},
    {1208, "Operator missing, function not found, or ( not expected"},
    {1209, "Field, layout, etc. name"},
    {1210, "Plugin function was already registered"},
    {1211, "List usage is not allowed in this function"},
    {1212, "Operator (e.g. +, -, *, ...) is expected here"},
    {1213, "Variable has already been defined in the Let function"},
    {1214, "A function parameter contains an expression where a field is required"},
    {1215, "Parameter is an invalid Get function parameter"},
    {1216, "Only summary fields allowed as first argument in GetSummary"},
    {1217, "Break field is invalid"},
    {1218, "Bad format for the data type"},
    {1219, "Field cannot be used in its own formula"},
    {1220, "Field type must be normal or calculated"},
    {1221, "Data type must be number, date, time, timestamp"},
    {1222, "The calculation cannot be stored"},
    {1223, "Expression is not implemented"},
    {1224, "Expression is not defined"},
    {1225, "Calc function is not supported"},
    {2055, "Field is not indexable"},
    {3312, "Operation cannot be performed because some objects locked"},
    {4100, " button requires a field to be active"},
    {8000, "Cannot unlock if not present"},
    {8001, "Lock isn't granted, but hasn't timed out yet"},
    {8002, "Lock cancelled"},
    {8003, "Timeout/rejection due to lock conflict"},
    {8005, "You need to update your schema"},
    {8006, "We need to be picky about what type you can upgrade to"},
    {8200, "Warning: name cannot be used in calculation expressions"},
    {8201, "Cycle in the join graph"},
    {8202, "Cannot join an alias to itself"},
    {8203, "Cannot join on these fields"},
    {8204, "Exceeding number of tables allowed"},
    {8205, "External value list definition points back to itself in loop"},
    {8207, "Field option requires index"},
    {8208, "Field type or data type cannot be changed due to dependency"},
    {8209, "Select a field from each list before clicking the add button"},
    {8210, "Cannot delete a field, used in a privilege"},
    {8300, "Unsupported temp-table operation"},
    {8301, "Column type mismatch in UNION."},
    {8302, "Union - source and destination must differ"},
    {8303, "A scalar subquery returned multiple rows."},
    {8304, "Schema changes (DDL) are not allowed until transaction is committed or rolled back"},
    {8305, "Cannot create index - this column already has an index"},
    {8306, "Cannot perform a schema change on an external table"},
    {8307, "Cannot lock this select for update because the query contains computed columns."},
    {8308, "Default value in CREATE or ALTER TABLE does not match column type."},
    {8315, "Invalid container base directory specified"},
    {8400, "Some external authentications schemes require multiple authentication calls"},
    {8401, "Privilege set still has user accounts referencing it"},
    {8402, "Cannot duplicate the administrator privileges"},
    {8403, "Cannot allow the creation of and disallow the modification of new objects"},
    {20600, "Can't initialize networking stack"},
    {20601, "Can initialize for outbound only"},
    {20602, "Can't create a connection"},
    {20603, "Lost communications with host/guest"},
};

unistring Fill(int message, std::vector<unistring> const& parameters) {
  unistring text = NonLocalizedStrings(message);
  DBResource::SetParamText(text, parameters);
  return text;
}

}  // namespace

unistring NonLocalizedStrings(int message) {
  if (message < 0 || message >= static_cast<int>(std::size(kMessages))) return {};
  unistring text = unistring::FromASCII(kMessages[message]);
  for (char16_t digit = u'0'; digit < u'2'; ++digit)
    text.ReplaceAll(unistring(u"{") + digit + u"}", unistring(u"\x7F") + digit);
  return text;
}

VQLError::VQLError(int code, Place place, int message, std::vector<unistring> const& parameters)
    : ErrorString(code, Fill(message, parameters)), mMessage(message), mPlace(place) {}

bool VQLError::Retrieve(Error const& error) {
  auto const* const detail = dynamic_cast<VQLError const*>(ExtendedError::GetPtr(error));
  if (detail) *this = *detail;
  return detail != nullptr;
}

unistring VQLError::GetFormattedString() const {
  unistring number = ToDigits(std::max(mMessage, 0));
  if (number.size() < 4) number.insert(0, 4 - number.size(), u'0');
  return unistring(u"VQL") + number + u"/" + Fill(0, {ToDigits(mPlace.line), ToDigits(mPlace.column)}) +
         u": " + GetText();
}

unistring ErrorToString(int code) {
  unistring text = u" (" + ToDigits(code) + u"): ";
  auto const* const found = std::find_if(std::begin(kErrorTexts), std::end(kErrorTexts),
                                         [code](auto& row) { return row.code == code; });
  if (found != std::end(kErrorTexts)) return text + unistring::FromASCII(found->text);
  return code == 0 ? text : text + u"Quenlar error";
}

unistring ErrorToString(DBError const& error) {
  if (error == VQLError::kMeaning || error == VQLError::kSyntax) return VQLError(error).GetFormattedString();
  bool isKnown = false;
  unistring const text = error.GetErrorString(&isKnown);
  return isKnown ? text : ErrorToString(error.GetCode());
}

}  // namespace VQL
