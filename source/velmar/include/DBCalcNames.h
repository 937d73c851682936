#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <vector>

#include "HBKey.h"
#include "support/Text.h"

namespace Velmar {

class DBTableAliasCatalog;
class DBVarMap;

// The functions that a file defines, by name and without regard to letter case. They lie in one table that
// all parsers of the file share and nobody changes; each keeps beside it the few that it knows better.
class VELMAR_EXPORT DBFunctionNames {
public:
  struct Function {
    unistring name;
    HBSerialKey<5> key;
    std::uint16_t arity = 0;
  };
  DBFunctionNames() = default;
  explicit DBFunctionNames(std::vector<Function> functions);

  void AddFunction(unistring const& name, HBSerialKey<5> const& key, std::uint16_t arity) {
    mOwn.push_back({name, key, arity});
  }
  void RemoveFunction(HBAbstractKey const& key);
  Function const* Find(unistring const& name) const;  // null: there is none
  Function const* Find(HBSerialKey<5> const& key) const;

private:
  class Table;
  Function const* Unless(Function const* removed) const;

  std::shared_ptr<Table const> mTable;
  std::vector<Function> mOwn;  // the last one counts
  std::vector<HBSerialKey<5>> mRemoved;
};

// Names of another file in a formula that is scanned for this one. Each rewrites a copy of the name before it
// is looked up.
class VELMAR_EXPORT DBTableFieldNameRemap {
public:
  virtual ~DBTableFieldNameRemap() = default;
  virtual void RemapTableName(unistring& name) const = 0;
  virtual void RemapFieldName(HBSerialKey<5> const& table, unistring& name) const = 0;
};

// The same for functions, which may not be in this file yet: by the name as it is written, letter case
// included.
class VELMAR_EXPORT DBFunctionNameRemap {
public:
  struct Target {
    unistring name;
    HBSerialKey<7> key;
    std::uint16_t arity = 0;
  };
  virtual ~DBFunctionNameRemap() = default;
  void Add(unistring const& name, Target target) { mTargets[name] = std::move(target); }
  std::map<unistring, Target> const& GetTargets() const noexcept { return mTargets; }

  void RemapFunctionName(unistring& name) const;               // stays when it has no other one
  HBSerialKey<7> GetFunctionKey(unistring const& name) const;  // empty: there is none
  std::uint16_t GetFuncArity(unistring const& name) const;

private:
  std::map<unistring, Target> mTargets;
};

// What can be a name in formulas, and variables within other texts.
class VELMAR_EXPORT DBCalcNames {
public:
  // --- Names that can stand in a formula without "${" and "}" ---
  static bool IsIdentifierChar(char16_t c) noexcept;
  static bool IsWhitespace(char16_t c) noexcept;
  static bool IsValidName(unistring const& name, bool allowColon);
  static bool ValidFieldName(DBTableAliasCatalog& names, unistring const& name);
  static bool ValidTableName(DBTableAliasCatalog& names, unistring const& name);
  static bool IsBuiltinFunctionName(unistring const& name);
  static void QuoteName(unistring& name) { name = u"${" + name + u"}"; }

  // --- Such as "Dear $name" ---
  static bool IsVariable(Text const& text, std::uint32_t position, std::uint32_t& length);
  static bool ContainsVariables(Text const& text);
  static bool ExpandVariables(Text& text, DBVarMap const& globals, DBVarMap const& locals);
};

}  // namespace Velmar
