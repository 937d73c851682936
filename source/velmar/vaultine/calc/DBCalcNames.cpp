#include "DBCalcNames.h"

#include <algorithm>
#include <array>
#include <unordered_map>

#include "DBCalcScan.h"
#include "DBFileUser.h"
#include "DBTableAlias.h"
#include "DBVarMap.h"
#include "vaultine/calc/DBFunctionTable.h"

namespace Velmar {

// --- Custom functions --------------------------------------------------------------------------------------

class DBFunctionNames::Table {
public:
  explicit Table(std::vector<Function> functions) : mFunctions(std::move(functions)) {
    for (Function const& function : mFunctions) {
      mByName[Fold(function.name)] = &function;
      mByKey[function.key.GetValue()] = &function;
    }
  }
  Table(Table const&) = delete;
  Table& operator=(Table const&) = delete;

  Function const* Find(unistring const& name) const {
    auto const found = mByName.find(Fold(name));
    return found == mByName.end() ? nullptr : found->second;
  }
  Function const* Find(HBSerialKey<5> const& key) const {
    auto const found = mByKey.find(key.GetValue());
    return found == mByKey.end() ? nullptr : found->second;
  }

private:
  static std::u16string Fold(std::u16string_view name) {
    std::u16string folded(name);
    for (char16_t& c : folded) c = Unicode::FoldCase(c);
    return folded;
  }
  std::vector<Function> const mFunctions;
  std::unordered_map<std::u16string, Function const*> mByName;
  std::unordered_map<std::uint64_t, Function const*> mByKey;
};

DBFunctionNames::DBFunctionNames(std::vector<Function> functions)
    : mTable(std::make_shared<Table const>(std::move(functions))) {}

void DBFunctionNames::RemoveFunction(HBAbstractKey const& key) {
  std::erase_if(mOwn, [&](Function const& function) { return function.key == key; });
  mRemoved.emplace_back(key);
}

DBFunctionNames::Function const* DBFunctionNames::Unless(Function const* known) const {
  bool const isRemoved = known && std::find(mRemoved.begin(), mRemoved.end(), known->key) != mRemoved.end();
  return isRemoved ? nullptr : known;
}

DBFunctionNames::Function const* DBFunctionNames::Find(unistring const& name) const {
  for (std::size_t i = mOwn.size(); i-- > 0;) {
    if (mOwn[i].name.CaseInsensitiveCompare(name) == 0) return &mOwn[i];
  }
  return Unless(mTable ? mTable->Find(name) : nullptr);
}

DBFunctionNames::Function const* DBFunctionNames::Find(HBSerialKey<5> const& key) const {
  for (std::size_t i = mOwn.size(); i-- > 0;) {
    if (mOwn[i].key == key) return &mOwn[i];
  }
  return Unless(mTable ? mTable->Find(key) : nullptr);
}

void DBFunctionNameRemap::RemapFunctionName(unistring& name) const {
  if (auto const found = mTargets.find(name); found != mTargets.end()) name = found->second.name;
}

HBSerialKey<7> DBFunctionNameRemap::GetFunctionKey(unistring const& name) const {
  auto const found = mTargets.find(name);
  return found == mTargets.end() ? HBSerialKey<7>(KNull) : found->second.key;
}

std::uint16_t DBFunctionNameRemap::GetFuncArity(unistring const& name) const {
  auto const found = mTargets.find(name);
  return found == mTargets.end() ? 0 : found->second.arity;
}

// --- Names -------------------------------------------------------------------------------------------------

bool DBCalcNames::IsWhitespace(char16_t c) noexcept {
  c = Unicode::ConvertToASCII(c);
  return (c >= 9 && c <= 13) || c == u' ';
}

bool DBCalcNames::IsIdentifierChar(char16_t c) noexcept {
  // A bit for each character of ASCII.
  static constexpr auto kStops = [] {
    std::array<std::uint64_t, 2> bits{1, 0};
    for (char const stop : std::string_view("\"$&()*+,-/;<=>[\\]^}"))
      bits[stop / 64] |= std::uint64_t{1} << stop % 64;
    return bits;
  }();
  if (c >= 0x80) {
    c = Unicode::ConvertToASCII(c);
    if (c >= 0x80) return c != u'\u00B6' && c != u'\u2260' && c != u'\u2264' && c != u'\u2265';
  }
  return !(kStops[c / 64] >> c % 64 & 1);
}

bool DBCalcNames::IsValidName(unistring const& name, bool allowColon) {
  if (name.empty() || Unicode::IsNumber(name.front()) || Unicode::ConvertToASCII(name.front()) == u'.' ||
      IsWhitespace(name.front()) || IsWhitespace(name.back()) || name.find(u"::") != name.npos ||
      (!allowColon && name.find(u':') != name.npos)) {
    return false;
  }
  return std::all_of(name.begin(), name.end(), IsIdentifierChar);
}

bool DBCalcNames::ValidFieldName(DBTableAliasCatalog& names, unistring const& name) {
  return DBCalcScan(names.GetFileUser().GetLocale(), &names).ValidateName(name, true);
}

bool DBCalcNames::ValidTableName(DBTableAliasCatalog& names, unistring const& name) {
  return DBCalcScan(names.GetFileUser().GetLocale(), &names).ValidateName(name, false);
}

bool DBCalcNames::IsBuiltinFunctionName(unistring const& name) {
  DBFunctionTable const& table = DBFunctionTable::Get();
  DBPluginOpcode external;
  return table.FindCall(name) || table.FindSelector(name) || table.FindExternal(name, external);
}

// --- Variables within texts --------------------------------------------------------------------------------

// Whether a range goes on there, of which a variable may be the beginning. A single point may belong to its name.
static bool IsRange(Text const& text, std::uint32_t position) {
  char16_t const c = Unicode::ConvertToASCII(text[position]);
  return c == u'…' || (c == u'.' && position + 1 < text.GetLength() &&
                       Unicode::ConvertToASCII(text[position + 1]) == u'.');
}

bool DBCalcNames::IsVariable(Text const& text, std::uint32_t position, std::uint32_t& length) {
  length = 0;
  if (Unicode::ConvertToASCII(text[position]) != u'$') return false;
  std::uint32_t end = position;
  bool hasName = false;
  while (end < text.GetLength()) {
    bool const isDollar = Unicode::ConvertToASCII(text[end]) == u'$';
    if (!isDollar && (!IsIdentifierChar(text[end]) || IsRange(text, end))) break;
    hasName |= !isDollar;
    end = std::min(text.NextGrapheme(end), text.GetLength());
  }
  while (hasName && end > position && IsWhitespace(text[end - 1])) --end;
  length = end - position;
  return hasName;
}

bool DBCalcNames::ContainsVariables(Text const& text) {
  std::uint32_t length = 0;
  for (std::uint32_t at = 0; at < text.GetLength(); ++at) {
    if (IsVariable(text, at, length)) return true;
  }
  return false;
}

bool DBCalcNames::ExpandVariables(Text& text, DBVarMap const& globals, DBVarMap const& locals) {
  bool changed = false;
  std::uint32_t length = 0;
  for (std::uint32_t at = 0; at < text.GetLength(); at += length) {
    if (!IsVariable(text, at, length)) {
      length = std::max(length, 1u);
      continue;
    }
    unistring const name(text.View().substr(at, length));
    DBData value;
    DBVarMap const& variables = name.size() > 1 && name[1] == u'$' ? globals : locals;
    if (!variables.GetVariableValue(name, value)) continue;
    text.Replace(at, length, value.GetAsText());
    length = value.GetAsText().GetLength();
    changed = true;
  }
  return changed;
}

}  // namespace Velmar
