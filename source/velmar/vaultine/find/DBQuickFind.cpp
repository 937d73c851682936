#include "DBQuickFind.h"

#include <utility>

#include "DBData.h"
#include "DBFieldCatalog.h"
#include "DBFileUser.h"
#include "DBFindParser.h"
#include "DBTableProxy.h"
#include "vaultine/find/DBPredicateBuilder.h"

namespace Velmar {

namespace {

// What a find would take for more than itself.
bool HasMeaning(std::u16string_view text, std::size_t at) noexcept {
  char16_t const c = Unicode::ConvertToASCII(text[at]);
  auto const isStop = [&](std::size_t i) {
    return i < text.size() && Unicode::ConvertToASCII(text[i]) == u'.';
  };
  if (c == u'.') return isStop(at + 1) || (at > 0 && isStop(at - 1));
  return std::u16string_view(u"!\"#'*<=>?@\\~…≤≥").find(c) != std::u16string_view::npos;
}

unistring GetPhrase(std::u16string_view text, std::size_t& at) {
  unistring phrase(1, text[at++]);
  while (at < text.size()) {
    char16_t const c = text[at++];
    phrase += c;
    if (Unicode::ConvertToASCII(c) == u'"') return phrase;
    if (Unicode::ConvertToASCII(c) != u'\\') continue;
    phrase += at < text.size() ? text[at++] : c;
  }
  return phrase.size() == 1 ? unistring(u"\\\"") : phrase + u"\"";
}

unistring GetNextWord(std::u16string_view text, std::size_t& at) {
  if (Unicode::ConvertToASCII(text[at]) == u'"') return GetPhrase(text, at);
  unistring word;
  for (; at < text.size() && !DBFindParser::IsWhiteSpace(text[at]); ++at) {
    bool const isQuote = text[at] == u'\\' && at + 1 < text.size() && text[at + 1] == u'"';
    if (isQuote) {
      word += text[at++];
    } else if (HasMeaning(text, at)) {
      word += u'\\';
    }
    word += text[at];
  }
  return word;
}

}  // namespace

std::uint32_t DBQuickFind::GetSchemaVersion(DBFieldSpec const& field) const {
  DBFileUser& owner = mFileUser.GetTableProxy(field.GetTableKey()).GetFileUser();
  owner.FollowSchema();
  return owner.GetLocalSchemaVersion();
}

void DBQuickFind::AddFieldSpec(DBFieldSpec const& field) {
  mFields.push_back(field);
  mSchemaVersion += GetSchemaVersion(field);
}

DBError DBQuickFind::FollowFields() {
  mFileUser.FollowSchema();  // which also knows where the fields are
  std::uint32_t version = mFileUser.GetLocalSchemaVersion();
  for (DBFieldSpec const& field : mFields) version += GetSchemaVersion(field);
  if (mSchemaVersion == version) return 0;
  mFinds.clear();
  DBError error;
  for (std::size_t i = 0; i < mWords.size() && error == 0; ++i) error = AddWord(mWords[i]);
  if (error == 0) mSchemaVersion = version;  // records with only some of the words would be too many
  return error;
}

DBError DBQuickFind::ParseString(unistring const& text) {
  if (DBError const error = FollowFields(); error != 0) return error;
  TextBuffer const buffer(text);
  std::uint32_t start = 0;
  DBFindParser::SkipWhiteSpaces(buffer, start);
  for (std::size_t at = start; at < text.size(); at = start) {
    unistring const word = GetNextWord(text, at);
    if (DBError const error = AddWord(word); error != 0) return error;
    mWords.push_back(word);
    start = static_cast<std::uint32_t>(at);
    DBFindParser::SkipWhiteSpaces(buffer, start);
  }
  return 0;
}

DBError DBQuickFind::AddWord(unistring const& word) {
  auto const find = std::make_shared<DBFind>(mFileUser, mTable);
  find->SetIgnoreNonIndexable(true);
  DBError error;
  for (DBFieldSpec const& spec : mFields) {
    error = AddRequest(*find, spec, word);
    if (error == kErrorBadDate || error == kErrorBadTime || error == kErrorBadCriterion) error = 0;
    if (error != 0) break;
  }
  find->Optimize();
  if (!find->IsEmpty()) mFinds.push_back({word, find});
  return error;
}

DBError DBQuickFind::AddRequest(DBFind& find, DBFieldSpec const& spec, unistring const& word) const {
  DBFieldCatalog& fields = mFileUser.GetTableProxy(spec.GetTableKey()).GetFieldCatalog();
  DBField const field(fields, spec.GetFieldKey());
  if (!fields.GetFileUser().IsOpen() || field.GetAccessLevel() == DBField::kNoAccess) return 0;
  DBDataType const type = field.GetDataType();
  bool const isPhrase = word.size() > 1 && Unicode::ConvertToASCII(word.front()) == u'"';
  DBTempDataPtr value;
  DBError error = value->SetAsText(
      type != kDataText && isPhrase ? unistring(word.substr(1, word.size() - 2)) : word, mLocale, type);
  if (error != 0) return error;
  value->SetIsFindRequest(true);
  value->Translate(nullptr, type, mFileUser.GetLocale());
  auto request = std::make_unique<DBFindRow>(find, false);
  error = DBPredicateBuilder(*value, field, spec).BuildFinders(*request);
  if (error == 0 && !request->IsEmpty()) find.Add(std::move(request));
  return error == kErrorNoMatch ? DBError() : error;
}

}  // namespace Velmar
