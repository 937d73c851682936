#include <algorithm>

#include "DBFieldCatalog.h"
#include "DBFileUser.h"
#include "DBTableAlias.h"
#include "support/Collation.h"
#include "vaultine/schema/DBSchemaContext.h"

namespace Velmar {

// How references to fields are written and read: field, table::field, either name in ${ } and a repetition in
// [ ].

namespace {

// Takes a name in ${ } from the front of a text.
bool TakeQuoted(std::u16string_view& text, std::u16string_view& name) {
  if (!text.starts_with(u"${")) return false;
  std::size_t const end = text.find(u'}', 2);
  if (end == text.npos) return false;
  name = text.substr(2, end - 2);
  text.remove_prefix(end + 1);
  return true;
}

}  // namespace

unistring DBFieldSpec::GetName(DBTableAliasCatalog& names, DBField const& field, std::uint32_t flags) const {
  auto const quote = [&](unistring const& name) {
    bool const isPlain = !(flags & kAsInFormulas) || DBFormulaContext::Get().IsFieldName(names, name);
    return isPlain ? name : unistring(u"${" + name + u"}");
  };
  unistring text;
  if (!(flags & kWithoutTable) && IsAliasTableKey(mTable)) {
    if (unistring const table = DBTableAlias(names, mTable).GetName(); !table.empty())
      text = quote(table) + u"::";
  }
  unistring const name = field.GetName();
  if (name.empty() || ((flags & kWithAccessErrors) && field.GetAccessLevel() == DBField::kNoAccess)) {
    return flags & kWithAccessErrors ? unistring(text + field.GetAccessError(0).GetErrorString())
                                     : unistring();
  }
  text += quote(name);
  if (mRepetition >= 2) text += unistring::FromASCII("[" + std::to_string(mRepetition) + "]");
  return text;
}

unistring DBFieldSpec::GetName(DBTableAliasCatalog& names, std::uint32_t flags) const {
  return GetName(names, DBField(names.DBSchemaCatalog::GetFieldCatalog(mTable), mField), flags);
}

unistring DBFieldSpec::GetName(DBFileUser const& fileUser, std::uint32_t flags) const {
  return GetName(fileUser.GetTableAliasCatalog(), flags);
}

DBError DBFieldSpec::Set(DBTableAliasCatalog& names, unistring const& name,
                         HBSerialKey<5> const& defaultTable) {
  *this = DBFieldSpec(defaultTable, KUnknown);
  std::u16string_view rest = name;
  std::u16string_view table;
  std::u16string_view behind = rest;
  if (rest.starts_with(u"${")) {
    if (TakeQuoted(behind, table) && behind.starts_with(u"::")) rest = behind.substr(2);
  } else if (std::size_t const colon = std::min(rest.find(u':'), rest.size());
             rest.substr(colon).starts_with(u"::")) {
    table = rest.substr(0, colon);
    rest.remove_prefix(colon + 2);
  }
  if (rest.data() != name.data()) {
    mTable = names.GetKeyByName(unistring(table));
    if (mTable == KUnknown) return kErrorNoTable;
  }
  std::u16string_view field;
  DBFieldCatalog& fields = names.DBSchemaCatalog::GetFieldCatalog(mTable);
  if (HBSerialKey<5> const whole(fields.GetKeyByName(unistring(rest))); !(whole == KUnknown)) {
    mField = whole;  // "Price(net)" names no repetition of "Price" where it is there
    return 0;
  }
  if (!TakeQuoted(rest, field)) {
    std::size_t bracket = rest.find(u'[');
    if (bracket == rest.npos) bracket = rest.find(u'(');
    field = rest.substr(0, bracket);
    rest.remove_prefix(field.size());
  }
  mField = fields.GetKeyByName(unistring(field));
  if (mField == KUnknown) return kErrorNoField;
  bool const hasRepetition = rest.size() > 2 && (rest.front() == u'[' || rest.front() == u'(') &&
                             (rest.back() == u']' || rest.back() == u')');
  if (hasRepetition) {
    FixPt const number(unistring(rest.substr(1, rest.size() - 2)), names.GetFileUser().GetLocale());
    mRepetition = static_cast<std::int16_t>(std::clamp<std::int32_t>(number.AsLong(), 1, INT16_MAX));
  }
  return 0;
}

DBError DBFieldSpec::Set(DBFileUser const& fileUser, unistring const& name,
                         HBSerialKey<5> const& defaultTable) {
  return Set(fileUser.GetTableAliasCatalog(), name, defaultTable);
}

void SortFieldSpecList(std::vector<DBFieldSpec>& list, DBFileUser const& fileUser,
                       HBSerialKey<5> const& table, Locale const& locale, bool withoutTables) {
  struct Named {
    bool isOther;
    unistring name;
    DBFieldSpec field;
  };
  std::vector<Named> fields;
  for (DBFieldSpec const& field : list) {
    bool const isOther = !withoutTables && !(field.GetTableKey() == table);
    std::uint32_t const flags = isOther ? 0 : std::uint32_t{DBFieldSpec::kWithoutTable};
    fields.push_back({isOther, field.GetName(fileUser, flags), field});
  }
  std::stable_sort(fields.begin(), fields.end(), [&](Named const& a, Named const& b) {
    return a.isOther != b.isOther ? b.isOther : CompareCollation(locale.GetType(), a.name, b.name) < 0;
  });
  std::transform(fields.begin(), fields.end(), list.begin(), [](Named const& named) { return named.field; });
}

}  // namespace Velmar
