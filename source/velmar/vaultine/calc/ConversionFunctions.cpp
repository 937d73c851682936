#include "DBCalcFormula.h"
#include "DBCalcScan.h"
#include "DBField.h"
#include "DBFieldCatalog.h"
#include "DBFileUser.h"
#include "DBTableAlias.h"
#include "vaultine/calc/DBBuiltins.h"
#include "vaultine/schema/RCSerialize.h"

namespace Velmar {

namespace {

constexpr std::uint32_t kMaxCoded = 80;
constexpr int kGroup = 100000;  // each character takes five digits

DBError GetAsBoolean(DBArguments const& a) {
  a.Result().SetBool(a[0].AsBool());
  return 0;
}

DBError GetAsText(DBArguments const& a) {
  a.EditText();
  return 0;
}

DBError GetAsNumber(DBArguments const& a) {
  if (a[0].IsEmpty()) return 0;
  FixPt number = a.GetNumber(0);
  if (number.LastParsingResults() == FixPt::kNoNumber) number.SetEmpty();
  number.ForgetOtherText();
  a.Result().SetNumber(number);
  return 0;
}

DBError GetAsDate(DBArguments const& a) {
  if (a[0].IsEmpty()) return a.SetText(u"");
  DateTime const date = a[0].GetData(a.GetFileUser()).GetAsDate();
  a.Result().SetDateTime(date, kDataDate, a.GetFileUser());
  return date.IsValidDate() ? 0 : kErrorBadDate;
}

DBError GetAsTime(DBArguments const& a) {
  if (a[0].IsEmpty()) return 0;
  DateTime const time = a[0].GetData(a.GetFileUser()).GetAsTime();
  a.Result().SetDateTime(time, kDataTime, a.GetFileUser());
  return time.IsValidTime() ? 0 : kErrorBadTime;
}

DBError GetAsTimestamp(DBArguments const& a) {
  if (a[0].IsEmpty()) return 0;
  DateTime const timeStamp = a[0].GetData(a.GetFileUser()).GetAsTimeStamp();
  a.Result().SetDateTime(timeStamp, kDataTimeStamp, a.GetFileUser());
  return timeStamp.IsValidTimeStamp() ? 0 : kErrorBadDate;
}

DBError GetAsURLEncoded(DBArguments const& a) {
  a.EditText().URLEncode();
  return 0;
}

DBError GetFieldName(DBArguments const& a) {
  DBFieldSpec const* const spec = a[0].GetSpec();
  if (!spec || !a.GetFileUser()) return kErrorNoField;
  DBTableAliasCatalog& names = a.GetFileUser()->GetTableAliasCatalog();
  DBFieldSpec field = *spec;
  if (!IsAliasTableKey(field.GetTableKey())) {  // of Self: a calculation has its own view of the table
    DBField const self(*a.GetFileUser(), field);
    DBCalcFormula const* const formula = self.GetFieldType() == DBField::kCalculation
                                             ? self.GetCalculationCode(DBField::kFieldFormula)
                                             : nullptr;
    field.SetTableKey(formula ? formula->GetCalcTableAliasKey()
                              : names.GetFirstTableAliasKey(field.GetTableKey()));
  }
  unistring name(names.GetMemberName(field.GetTableKey()) + u"::" +
                 DBField(*a.GetFileUser(), field).GetName());
  if (field.GetRepetition() > 1)
    name += unistring::FromASCII("[" + std::to_string(field.GetRepetition()) + "]");
  return a.SetText(name);
}

// The first character has the lowest digits: AB is 66 00065.
DBError Code(DBArguments const& a) {
  if (a[0].IsEmpty()) return 0;
  Text const& text = a.GetText(0);
  if (text.GetLength() > kMaxCoded) return kErrorOutsideLimits;
  FixPt code;  // whole numbers keep all their digits
  for (std::uint32_t i = text.GetLength(); i-- > 0;) {
    code *= FixPt(kGroup);
    code += FixPt(static_cast<int>(text[i]));
  }
  a.Result().SetNumber(code);
  return 0;
}

DBError Char(DBArguments const& a) {
  FixPt rest = a.GetNumber(0);
  if (rest.IsNaN()) return kErrorOutsideLimits;
  rest.SetPrecision(FixPt::kMaxPrecision);
  rest.Truncate(0);
  unistring text;
  FixPt const group(kGroup);
  while (rest >= FixPt(1)) {
    auto const unit = static_cast<char16_t>((rest % group).AsLong());
    if (unit != 0) text += unit;
    rest /= group;
    rest.Truncate(0);
  }
  return a.SetText(text);
}

DBError SerialIncrement(DBArguments const& a) {
  unistring text = a.GetText(0).AsUnistring();
  Locale const locale = a.GetLocale(0);
  if (text.empty()) {
    text = a.GetNumber(1).AsUnistring(locale);
  } else {
    RCSerialize::IncrementSerialNumber(text, a.GetNumber(1), locale);
  }
  return a.SetText(text);
}

constexpr DBFunctionInfo kConversionFunctions[] = {
    {48, "GetAsText", kOneArg, GetAsText},
    {62, "GetAsBoolean", kOneArg, GetAsBoolean},
    {104, "GetAsNumber", kOneArg, GetAsNumber},
    {105, "GetAsTimeStamp", kOneArg, GetAsTimestamp},
    {106, "GetAsTime", kOneArg, GetAsTime},
    {107, "GetAsDate", kOneArg, GetAsDate},
    {111, "SerialIncrement", kTwoArgs, SerialIncrement},
    {3200, "GetAsURLEncoded", kOneArg, GetAsURLEncoded},
    {3201, "GetFieldName", kOneArg, GetFieldName},
    {3202, "Code", kOneArg, Code},
    {3203, "Char", kOneArg, Char},
};

}  // namespace

std::span<DBFunctionInfo const> const gConversionFunctions = kConversionFunctions;

}  // namespace Velmar
