#pragma once

#include <functional>
#include <map>
#include <mutex>
#include <shared_mutex>
#include <string>
#include <unordered_map>
#include <vector>

#include "DBExternalFunctions.h"

namespace Velmar {

// The names of all functions that every file knows: those of the engine, in English and in the user's
// language, and those that applications add. Any thread may use it.
class DBFunctionTable {
public:
  static DBFunctionTable& Get();

  // 0: there is none. The same name can stand for a function and, without arguments, for something else.
  std::uint16_t FindCall(std::u16string_view name) const;
  std::uint16_t FindBare(std::u16string_view name) const;
  std::uint16_t FindSelector(std::u16string_view name) const;
  unistring GetName(std::uint16_t opcode) const;  // as formulas show it; empty for an unknown one

  // Those of applications.
  using External = DBExternalFunctions::ExternalFunction;
  bool FindExternal(std::u16string_view name, DBPluginOpcode& id) const;
  bool FindBareExternal(std::u16string_view name, DBPluginOpcode& id) const;  // one that needs no arguments
  bool FindExternal(DBPluginOpcode const& id, External& function) const;
  std::vector<External> GetExternal(QuadChar const& pluginId) const;
  DBError Add(External function, bool isLocalized);
  DBError Remove(DBPluginOpcode const& id);
  // The functions stay known, and are no longer called.
  void ForgetCode(QuadChar const& pluginId,
                  std::function<bool(DBExternalFunctions::Callback)> const& hasGone);

  void Reload();  // after the resources of another language were opened
  void Clear();

private:
  using Names = std::unordered_map<std::u16string, std::uint16_t>;
  static std::u16string Fold(std::u16string_view name);
  static std::uint16_t Find(Names const& names, std::u16string_view name);
  void Load();
  void NameExternal();

  mutable std::shared_mutex mMutex;
  Names mCalls;
  Names mBare;
  Names mSelectors;
  std::unordered_map<std::uint16_t, unistring> mLocalized;
  std::map<DBPluginOpcode, External> mExternal;
  std::unordered_map<std::u16string, DBPluginOpcode> mExternalNames;
};

}  // namespace Velmar
