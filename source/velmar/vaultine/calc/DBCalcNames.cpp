#include "DBCalcScan.h"
#include "DBFileUser.h"
#include "DBTableAlias.h"
#include "DBVarMap.h"
#include "support/TextIterator.h"
#include "vaultine/calc/DBFunctionTable.h"

namespace Velmar {

void DBCalcScan::Setup() { DBFunctionTable::Get().Reload(); }
void DBCalcScan::UnSetup() { DBFunctionTable::Get().Clear(); }

// --- Custom functions --------------------------------------------------------------------------------------

unistring DBFunctionNames::Fold(unistring const& name) {
  unistring folded = name;
  for (char16_t& c : folded) c = Unicode::FoldCase(c);
  return folded;
}

void DBFunctionNames::RemoveFunction(HBAbstractKey const& key) {
  std::erase_if(mFunctions, [&](auto const& entry) { return entry.second.second.key == key; });
}

DBFunctionNames::Function const* DBFunctionNames::Find(unistring const& name) const {
  auto const found = mFunctions.find(Fold(name));
  return found == mFunctions.end() ? nullptr : &found->second.second;
}

unistring DBFunctionNames::FindName(HBAbstractKey const& key) const {
  for (auto const& [folded, entry] : mFunctions) {
    if (entry.second.key == key) return entry.first;
  }
  return {};
}

bool DBFunctionNames::FindArity(HBAbstractKey const& key, std::uint16_t& arity) const {
  for (auto const& [folded, entry] : mFunctions) {
    if (!(entry.second.key == key)) continue;
    arity = entry.second.arity;
    return true;
  }
  return false;
}

// --- Names -------------------------------------------------------------------------------------------------

bool DBCalcScan::IsValidName(unistring const& name, bool allowColon) {
  if (name.empty() || Unicode::IsNumber(name.front()) || Unicode::ConvertToASCII(name.front()) == u'.' ||
      IsWhitespace(name.front()) || IsWhitespace(name.back()) || name.find(u"::") != name.npos ||
      (!allowColon && name.find(u':') != name.npos)) {
    return false;
  }
  return std::all_of(name.begin(), name.end(), IsIdentifierChar);
}

// Whether a variable with "$" is read whole without brackets.
bool DBCalcScan::IsVariableWord(unistring const& name) const {
  auto const isDollar = [](char16_t c) { return Unicode::ConvertToASCII(c) == u'$'; };
  bool const looksBracketed = name.size() > 1 && Unicode::ConvertToASCII(name[1]) == u'{';
  return !name.empty() && isDollar(name.front()) && !looksBracketed && !IsWhitespace(name.back()) &&
         name.find(u"::") == name.npos &&
         std::all_of(name.begin(), name.end(),
                     [&](char16_t c) { return IsIdentifierChar(c) || isDollar(c); }) &&
         FindWordOperator(name) == name.npos;
}

bool DBCalcScan::HasZeroArgFunctionName(unistring const& name) const {
  DBFunctionNames::Function const* const custom = mFunctions.Find(name);
  DBPluginOpcode external;
  DBFunctionTable const& table = DBFunctionTable::Get();
  if ((custom && custom->arity == 0) || table.FindBare(name) || table.FindExternal(name, external))
    return true;
  return FindWordOperator(name) != name.npos;
}

bool DBCalcScan::ValidFieldName(DBTableAliasCatalog& names, unistring const& name) {
  return DBCalcScan(names.GetFileUser().GetLocale(), &names).ValidateName(name, true);
}

bool DBCalcScan::ValidTableName(DBTableAliasCatalog& names, unistring const& name) {
  return DBCalcScan(names.GetFileUser().GetLocale(), &names).ValidateName(name, false);
}

bool DBCalcScan::IsBuiltinFunctionName(unistring const& name) {
  DBFunctionTable const& table = DBFunctionTable::Get();
  DBPluginOpcode external;
  return table.FindCall(name) || table.FindSelector(name) || table.FindExternal(name, external);
}

// --- Variables within texts --------------------------------------------------------------------------------

bool DBCalcScan::IsVariable(Text const& text, std::uint32_t position, std::uint32_t& length) {
  length = 0;
  if (Unicode::ConvertToASCII(text[position]) != u'$') return false;
  std::uint32_t end = position;
  bool hasName = false;
  while (end < text.GetLength()) {
    bool const isDollar = Unicode::ConvertToASCII(text[end]) == u'$';
    if (!isDollar && !IsIdentifierChar(text[end])) break;
    hasName |= !isDollar;
    end = std::min(text.NextGrapheme(end), text.GetLength());
  }
  while (hasName && end > position && IsWhitespace(text[end - 1])) --end;
  length = end - position;
  return hasName;
}

bool DBCalcScan::ContainsVariables(Text const& text) {
  std::uint32_t length = 0;
  for (std::uint32_t at = 0; at < text.GetLength(); ++at) {
    if (IsVariable(text, at, length)) return true;
  }
  return false;
}

bool DBCalcScan::ExpandVariables(Text& text, DBVarMap const& globals, DBVarMap const& locals) {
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
