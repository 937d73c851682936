/*
 * Checks a find request, or rewrites it for another locale. In both classes dates and times go as
 * a whole through DBTimeCriteriaParser, which reads the cleaned text and writes it back with
 * Format. Other types go through ParsePredicate of the base class, with Process as the hook for a
 * single term, and a changed term is put back into the request by Substitute.
 */
#include "vaultine/find/DBRequestValidator.h"

#include <algorithm>

#include "DBData.h"
#include "support/Unicode.h"
#include "vaultine/find/DBTimeCriteriaParser.h"
#include "vaultine/values/DateTypes.h"

namespace Velmar {

DBRequestValidator::DBRequestValidator(DBData& value, DBDataType type, bool isStrict, bool allowsOthers)
    : DBFindParser(value, type, false), mIsStrict(isStrict), mAllowsOthers(allowsOthers) {}

DBError DBRequestValidator::Validate() {
  if (!IsDateOrTime(GetDataType())) return ParsePredicate();
  GetText().NumberDateTimeCleaner(true);
  DBTimeCriteriaParser parser(GetLocale(), mIsStrict);
  DBError const error = parser.Parse(GetText(), GetDataType(), true);
  // Only a criterion that could be read is rewritten; after an error the text keeps what the
  // cleaner has made of it.
  if (error == 0) parser.Format(GetText(), GetLocale());
  return error;
}

DBError DBRequestValidator::Process(Text& token, std::uint32_t position, Opcode /*opcode*/, bool /*relaxed*/,
                                    std::uint32_t& next, std::uint32_t& end) {
  if (token.IsEmpty() || GetDataType() == kDataText || !mIsStrict) return 0;
  std::u16string_view const term = token.View();
  // Stars alone find whatever the field holds.
  if (std::all_of(term.begin(), term.end(), [](char16_t c) { return Unicode::ConvertToASCII(c) == u'*'; }))
    return 0;
  std::uint32_t const length = token.GetLength();
  DBError const error = DBData::Validate(token, GetLocale(), GetDataType(), mIsStrict, mAllowsOthers);
  // A term is put back only if validation has changed its length, and if its place in the request
  // spans at least its former length.
  if (error != 0 || token.GetLength() == length || next - position < length) return error;
  return Substitute(token, position, length, next, end);
}

DBRequestTranslator::DBRequestTranslator(DBData& value, DBDataType type, Locale const& to)
    : DBFindParser(value, type, false), mTo(to) {}

void DBRequestTranslator::Translate() {
  if (!IsDateOrTime(GetDataType())) {
    static_cast<void>(ParsePredicate());
    return;
  }
  // Cleaned in a copy, so a request that can't be parsed keeps its text.
  Text cleaned(GetText());
  cleaned.NumberDateTimeCleaner(true);
  DBTimeCriteriaParser parser(GetLocale(), false);
  if (parser.Parse(cleaned, GetDataType(), true) == 0) parser.Format(GetText(), mTo);
}

DBError DBRequestTranslator::Process(Text& token, std::uint32_t position, Opcode /*opcode*/, bool /*relaxed*/,
                                     std::uint32_t& next, std::uint32_t& end) {
  if (GetDataType() != kDataNumber || token.IsEmpty()) return 0;
  std::uint32_t const length = token.GetLength();
  Text number(GetText().View().substr(position, length));
  DBData::TranslateToLocale(number, GetLocale(), mTo, kDataNumber);
  return Substitute(number, position, length, next, end);
}

}  // namespace Velmar
