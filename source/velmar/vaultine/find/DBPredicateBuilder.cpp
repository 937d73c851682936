#include "vaultine/find/DBPredicateBuilder.h"

#include <algorithm>

#include "DBData.h"
#include "DBFieldCatalog.h"
#include "DBFileUser.h"
#include "DBMetaTree.h"
#include "DBRequestSet.h"
#include "DBRowData.h"
#include "DBTableProxy.h"
#include "vaultine/find/DBTimeCriteriaParser.h"

namespace Velmar {

namespace {

// These write words without spaces between them, so a text is looked for anywhere in a value.
bool HasNoSpaces(Locale::Type language) noexcept {
  return language == 31 || language == 45 || language == 46;
}

bool IsRomanOnlyText(std::u16string_view text) noexcept {
  return std::all_of(text.begin(), text.end(),
                     [](char16_t c) { return c < 0x1100 || (c >= 0xFF01 && c <= 0xFF5E); });
}

void AddLiteral(DBFinder& finder, std::u16string_view text, bool isQuoted) {
  if (text.empty()) return;
  finder.GetRegexTypes().push_back(kRegexLiteral);
  finder.GetRegexLiterals().emplace_back(text, isQuoted);
}

// Keys and patterns of numbers are made as the field's own file writes these, which may be another one. Dates are read here.
DBData& InLanguageOf(DBField const& field, DBData& criterion) {
  if (field.GetDataType() != kDataNumber) return criterion;
  criterion.SetIsFindRequest(true);
  criterion.Translate(nullptr, kDataNumber, field.GetFileUser().GetLocale());
  return criterion;
}

std::u16string_view GetFirstLine(std::u16string_view text) noexcept {
  return text.substr(0, text.find(u'\r'));
}

}  // namespace

DBPredicateBuilder::DBPredicateBuilder(DBData& value, DBField const& field, DBFieldSpec const& spec)
    : DBFindParser(InLanguageOf(field, value), field.GetDataType(), true), mField(field), mSpec(spec) {}

DBError DBPredicateBuilder::BuildFinders(DBFindRow& request) {
  mRequest = &request;
  DBDataType const type = GetDataType();
  if (type != kDataDate && type != kDataTime && type != kDataTimeStamp) return ParsePredicate();
  GetText().NumberDateTimeCleaner(true);
  DBTimeCriteriaParser parser(GetLocale(), false);
  DBError const error = parser.Parse(GetText(), type, false);
  if (error != 0) return error;
  for (DBTimeRegex const& pattern : parser.GetPatterns()) pattern.AddFinders(type, mSpec, request);
  return 0;
}

// --- Operators ---------------------------------------------------------------------------------------------

DBError DBPredicateBuilder::Process(Text& token, std::uint32_t /*position*/, Opcode opcode, bool relaxed,
                                    std::uint32_t& /*next*/, std::uint32_t& /*end*/) {
  switch (opcode) {
    case kDuplicates:
      AddMatch(DBFinder::kFindDuplicates, KBegin);
      return 0;
    case kLaterDuplicates:
      AddMatch(DBFinder::kFindDupsMinusFirst, KBegin);
      return 0;
    case kInvalid:
      AddMatch(DBFinder::kIndexMatch, DBMetaTree::KInvalidEntry);
      return 0;
    case kEmpty:
      AddMatch(DBFinder::kIndexMatch, DBMetaTree::KNullEntry);
      return 0;
    case kExactlyEmpty:
      AddMatch(DBFinder::kIndexMatch, DBMetaTree::KNullEntry, kFindRepetition);
      return 0;
    case kOpenBegin:
      mRequest->Add(mField,
                    std::make_unique<DBFinder>(mSpec, DBMetaTree::KNullEntry, DBMetaTree::KInvalidEntry));
      return 0;
    default:
      break;
  }
  for (std::uint32_t at = 0; at < token.GetLength(); opcode = kText) {
    std::uint32_t const start = at;
    switch (opcode) {
      case kEqual:
      case kExact:
      case kText:
        AddPattern(opcode, relaxed, token, at);
        break;
      case kLess:
      case kLessOrEqual:
      case kGreater:
      case kGreaterOrEqual:
      case kRangeBegin:
        if (!AddRange(opcode, token, at)) return kErrorNoMatch;
        break;
      case kRangeEnd:
        EndRange(token, at);
        break;
      default:
        break;
    }
    if (at == start) break;
  }
  return mRequest->IsEmpty() ? DBError(kErrorNoMatch) : DBError();
}

void DBPredicateBuilder::AddMatch(DBFinder::FindKind kind, HBAbstractKey const& key, DBFindScope scope) {
  auto finder = std::make_unique<DBFinder>(mSpec, kind);
  finder->SetBeginKey(key);
  finder->SetScope(scope);
  mRequest->Add(mField, std::move(finder));
}

bool DBPredicateBuilder::AddRange(Opcode opcode, Text const& token, std::uint32_t& at) {
  DBFindOperand operand;
  bool const hasOperand = GetOperand(operand, token, at);
  if (!hasOperand && opcode != kRangeBegin) return false;
  auto finder = std::make_unique<DBFinder>(mSpec, DBMetaTree::KNullEntry, DBMetaTree::KInvalidEntry);
  finder->SetScope(IsText() ? kFindWord : kFindValue);
  if (hasOperand) {
    std::u16string_view const text = GetFirstLine(operand.GetText());
    HBKey<220> key;
    DBMetaTree::MakeIndexKey(key, operand.GetText(), mField);
    if (opcode == kLess || opcode == kLessOrEqual) {
      finder->SetEndKey(key);
      if (mField.IsShadow()) finder->SetTypedEnd(operand.GetText());
      if (IsText()) finder->SetEndText(text, false);
      if (opcode == kLessOrEqual) finder->SetOptions(DBFinder::kIncludeEnd);
    } else {
      finder->SetBeginKey(key);
      if (mField.IsShadow()) finder->SetTypedBegin(operand.GetText());
      if (IsText()) finder->SetBeginText(text);
      if (opcode != kGreater) finder->SetOptions(DBFinder::kIncludeBegin);
    }
  }
  mRequest->Add(mField, std::move(finder));
  SkipWhiteSpaces(token, at);
  return true;
}

// Of the range that was begun before. With a star at its end everything that begins so is within.
void DBPredicateBuilder::EndRange(Text const& token, std::uint32_t& at) {
  DBFinder* const range = mRequest->LastFinder();
  DBFindOperand operand;
  if (!GetOperand(operand, token, at) || !range) return;
  TextBuffer& text = operand.GetText();
  std::uint32_t const last = text.GetLength() - 1;
  bool const isPrefix = IsText() && text.GetLength() > 1 && Unicode::ConvertToASCII(text[last]) == u'*';
  if (isPrefix) text.Delete(last, 1);
  HBKey<220> key;
  if (isPrefix) {
    DBMetaTree::MakeLevelOneIndexKey(key, text, mField);
    DBFindRow::EndPrefix(key);
  } else {
    DBMetaTree::MakeIndexKey(key, text, mField);
  }
  range->SetEndKey(key);
  if (mField.IsShadow()) range->SetTypedEnd(text);
  range->AddOptions(DBFinder::kIncludeEnd);
  if (IsText()) range->SetEndText(GetFirstLine(text), isPrefix);
}

bool DBPredicateBuilder::GetOperand(DBFindOperand& operand, Text const& token, std::uint32_t& at) const {
  SkipWhiteSpaces(token, at);
  std::uint32_t const end = token.GetLength();
  auto const charAt = [&](std::uint32_t i) { return Unicode::ConvertToASCII(token[i]); };
  bool isQuoted = charAt(at) == u'"' && at < end;
  at += isQuoted;
  for (; at < end; ++at) {
    char16_t const c = charAt(at);
    if (isQuoted && c == u'"') {
      operand.SetQuoted(true);
      isQuoted = false;
      ++at;
      break;
    }
    if (c == u'\\' && at + 1 < end) ++at;
    if (!isQuoted && (c == u'\r' || (c == u' ' && !IsGroupingSpace(token, at)))) {
      SkipWhiteSpaces(token, at);
      break;
    }
    operand.Append(token[at]);
  }
  if (GetDataType() != kDataNumber) return true;
  FixPt::ParsingResults const results = FixPt(operand.GetText().View(), GetLocale()).LastParsingResults();
  return results == FixPt::kNumber || results == FixPt::kNumberAndText;
}

// --- Patterns ----------------------------------------------------------------------------------------------

void DBPredicateBuilder::AddPattern(Opcode opcode, bool relaxed, Text const& token, std::uint32_t& at) {
  auto finder = std::make_unique<DBFinder>(mSpec, DBFinder::kMatch);
  if (relaxed) finder->SetOptions(DBFinder::kRelaxedMatch);
  if (IsText()) finder->SetScope(opcode == kExact ? kFindRepetition : kFindWord);
  GetRegExpr(*finder, token, at, opcode);
  if (finder->GetRegexTypes() == std::vector{kRegexAnyChars}) {
    finder->SetKind(DBFinder::kNotIndexMatch);
    finder->SetBeginKey(DBMetaTree::KNullEntry);
    finder->SetOptions(0);
    if (finder->GetScope() == kFindWord) finder->SetScope(kFindValue);
  }
  mRequest->Add(mField, std::move(finder));
}

void DBPredicateBuilder::GetRegExpr(DBFinder& finder, Text const& token, std::uint32_t& at,
                                    Opcode opcode) const {
  bool const isWhole = finder.GetScope() == kFindRepetition;
  std::vector<DBRegexType>& types = finder.GetRegexTypes();
  Text literal;
  while (at < token.GetLength()) {
    switch (Unicode::ConvertToASCII(token[at])) {
      case u'"':
        at = GetQuoted(finder, token, at + 1);
        continue;
      case u'\r':
      case u' ':
        if (!isWhole) SkipWhiteSpaces(token, at);
        break;
      case u'#':
        types.push_back(kRegexOneDigit);
        ++at;
        break;
      case u'*':
        finder.AddStarToEnd();
        ++at;
        break;
      case u'@':
        // A run stands behind single characters, so that equal patterns look alike.
        types.insert(types.end() - (!types.empty() && types.back() == kRegexAnyChars), kRegexOneChar);
        ++at;
        break;
      default:
        break;
    }
    at = ScanForRegExDelimiter(literal, token, at, isWhole);
    AddLiteral(finder, literal, false);
  }
  if (opcode == kText) CompleteSimplePattern(finder);
}

std::uint32_t DBPredicateBuilder::GetQuoted(DBFinder& finder, Text const& token, std::uint32_t at) const {
  std::uint32_t const end = token.GetLength();
  unistring text;
  for (; at < end && Unicode::ConvertToASCII(token[at]) != u'"'; ++at) {
    if (Unicode::ConvertToASCII(token[at]) == u'\\' && ++at == end) break;
    text += token[at];
  }
  AddLiteral(finder, text, true);
  return std::min(at + 1, end);
}

std::uint32_t DBPredicateBuilder::ScanForRegExDelimiter(Text& out, Text const& token, std::uint32_t start,
                                                        bool isWhole) const {
  out.Reset();
  std::uint32_t const end = token.GetLength();
  for (std::uint32_t at = start; at < end; ++at) {
    char16_t const c = Unicode::ConvertToASCII(token[at]);
    if (c == u'"' || c == u'#' || c == u'*' || c == u'@') return at;
    if (c == u'\r' && !isWhole) return at;
    if (token[at] == u' ' && !isWhole && !IsGroupingSpace(token, at)) return at;
    if (c == u'\\' && at + 1 < end) ++at;
    out.Append(token[at]);
  }
  return end;
}

// Plain text finds words that begin with it.
void DBPredicateBuilder::CompleteSimplePattern(DBFinder& finder) const {
  std::vector<DBRegexType> const& types = finder.GetRegexTypes();
  bool const isPlain =
      std::all_of(types.begin(), types.end(), [](DBRegexType type) { return type == kRegexLiteral; });
  if (!IsText() || types.empty() || !isPlain) return;
  finder.SetIsSimple(true);
  std::u16string_view const first = finder.GetRegexLiterals()[0].GetText();
  if (HasNoSpaces(mField.GetIndexLanguage()) && !IsRomanOnlyText(first)) {
    int const kind = Unicode::GetWordBreakClass(first[0]);
    if (kind < Unicode::kWordKanji || kind > Unicode::kWordJoiner) finder.AddToFront(kRegexWordBoundary);
    finder.AddStarToFront();
  }
  finder.AddStarToEnd();
}

// --- Requests ----------------------------------------------------------------------------------------------

namespace {

DBError AddCriteria(DBFindRow& row, DBRequestCursor const& request) {
  DBFileUser& fileUser = request.GetAliasFileUser();
  DBRowDataIterator criteria;
  DBError error = criteria.Reset(request, false);
  DBTempDataPtr value;
  for (DBFieldSpec spec; error == 0 && criteria.GetNext(spec);) {
    DBFieldCatalog& fields = fileUser.GetTableProxy(spec.GetTableKey()).GetFieldCatalog();
    DBFileUser const& owner = fields.GetFileUser();
    if (!owner.IsOpen())
      return DBFileError(owner.WhyClosed().GetCode(), owner.GetUniversalPath(), unistring());
    DBField const field(fields, spec.GetFieldKey());
    if (!field.Exists()) return kErrorBadCriterion;
    if (field.GetAccessLevel() == DBField::kNoAccess) continue;
    error = request.GetData(*value, spec, field, 0);
    if (error == 0 && !value->IsEmpty()) error = DBPredicateBuilder(*value, field, spec).BuildFinders(row);
  }
  return error;
}

}  // namespace

DBError DBPredicateBuilder::ParseRequestSet(DBFind& find, std::shared_ptr<DBRequestSet> const& requests) {
  DBRequestCursor request(requests);
  while (request.GetNext()) {
    auto row = std::make_unique<DBFindRow>(find, request.GetOmitState());
    if (DBError const error = AddCriteria(*row, request); error != 0) return error;
    if (!row->IsEmpty()) find.Add(std::move(row));
  }
  return find.IsEmpty() ? DBError(kErrorNoRequest) : DBError();
}

}  // namespace Velmar
