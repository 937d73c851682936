#include "vaultine/calc/DBFunctionTable.h"

#include "DBResource.h"
#include "vaultine/calc/DBOpcodes.h"

namespace Velmar {

DBFunctionTable& DBFunctionTable::Get() {
  static DBFunctionTable table;
  static std::once_flag loaded;
  std::call_once(loaded, [] { table.Load(); });
  return table;
}

std::u16string DBFunctionTable::Fold(std::u16string_view name) {
  std::u16string folded(name);
  for (char16_t& c : folded) c = Unicode::FoldCase(c);
  return folded;
}

std::uint16_t DBFunctionTable::Find(Names const& names, std::u16string_view name) {
  auto const found = names.find(Fold(name));
  return found == names.end() ? 0 : found->second;
}

void DBFunctionTable::Load() {
  auto const add = [&](Names& names, std::uint16_t opcode, char const* english) {
    std::uint32_t resource = 0;
    std::uint32_t index = 0;
    DBOpcodes::GetResource(opcode, resource, index);
    unistring const localized = DBResource::GetResourceString(resource, index, 1);
    unistring const name = unistring::FromASCII(english);
    if (!localized.empty()) names.emplace(Fold(localized), opcode);
    if (!name.empty()) names.emplace(Fold(name), opcode);
    mLocalized[opcode] = localized.empty() ? name : localized;
  };
  for (DBFunctionInfo const& info : DBOpcodes::GetFunctions()) {
    bool const isBare =
        info.kind == kNoArgs || (info.opcode >= DBCalc::kNotOp && info.opcode <= DBCalc::kXorOp);
    add(isBare ? mBare : mCalls, info.opcode, info.name);
  }
  for (std::uint16_t selector = DBOpcodes::kFirstSelector; selector <= DBOpcodes::kLastSelector; ++selector) {
    add(mSelectors, selector, DBOpcodes::GetSelectorName(selector));
  }
}

void DBFunctionTable::Reload() {
  std::unique_lock const lock(mMutex);
  for (Names* const names : {&mCalls, &mBare, &mSelectors}) names->clear();
  mLocalized.clear();
  Load();
}

void DBFunctionTable::Clear() {
  std::unique_lock const lock(mMutex);
  mExternal.clear();
}

// A word operator or constant followed by "(" is not a call of something else.
std::uint16_t DBFunctionTable::FindCall(std::u16string_view name) const {
  std::shared_lock const lock(mMutex);
  std::uint16_t const opcode = Find(mCalls, name);
  return opcode ? opcode : Find(mBare, name);
}

std::uint16_t DBFunctionTable::FindBare(std::u16string_view name) const {
  std::shared_lock const lock(mMutex);
  return Find(mBare, name);
}

std::uint16_t DBFunctionTable::FindSelector(std::u16string_view name) const {
  std::shared_lock const lock(mMutex);
  return Find(mSelectors, name);
}

unistring DBFunctionTable::GetName(std::uint16_t opcode) const {
  std::shared_lock const lock(mMutex);
  auto const found = mLocalized.find(opcode);
  return found == mLocalized.end() ? unistring() : found->second;
}

// --- Functions of applications -----------------------------------------------------------------------------

bool DBFunctionTable::FindExternal(std::u16string_view name, DBPluginOpcode& id) const {
  std::shared_lock const lock(mMutex);
  for (auto const& [key, function] : mExternal) {
    if (function.name.CaseInsensitiveCompare(unistring(name)) != 0) continue;
    id = key;
    return true;
  }
  return false;
}

bool DBFunctionTable::FindExternal(DBPluginOpcode const& id, DBCalcScan::ExternalFunction& function) const {
  std::shared_lock const lock(mMutex);
  auto const found = mExternal.find(id);
  if (found != mExternal.end()) function = found->second;
  return found != mExternal.end();
}

std::vector<DBCalcScan::ExternalFunction> DBFunctionTable::GetExternal(QuadChar const& pluginId) const {
  std::shared_lock const lock(mMutex);
  std::vector<DBCalcScan::ExternalFunction> functions;
  for (auto const& [id, function] : mExternal) {
    if (id.plugin == pluginId) functions.push_back(function);
  }
  return functions;
}

DBError DBFunctionTable::Add(DBCalcScan::ExternalFunction const& function) {
  // The two groups that come with the engine may replace their functions.
  constexpr QuadChar kBuiltIn[] = {QuadChar("QNTA"), QuadChar("QNTB")};
  bool const isBuiltIn = function.id.plugin == kBuiltIn[0] || function.id.plugin == kBuiltIn[1];
  std::unique_lock const lock(mMutex);
  if (!isBuiltIn && mExternal.contains(function.id)) return 1210;
  if (function.minArgs < 0 || (function.maxArgs > 0 && function.minArgs > function.maxArgs))
    return kErrorOutOfRange;
  mExternal[function.id] = function;
  return 0;
}

DBError DBFunctionTable::Remove(DBPluginOpcode const& id) {
  std::unique_lock const lock(mMutex);
  return mExternal.erase(id) ? 0 : 1208;
}

DBError DBCalcScan::RegisterExternalFunction(QuadChar const& pluginId, short functionId,
                                             unistring const& name, unistring const& prototype,
                                             unistring const& description, short minArgs, short maxArgs,
                                             std::uint32_t flags, Callback callback) {
  return DBFunctionTable::Get().Add(
      {{pluginId, functionId}, name, prototype, description, minArgs, maxArgs, flags, callback});
}

DBError DBCalcScan::UnRegisterExternalFunction(QuadChar const& pluginId, short functionId) {
  return DBFunctionTable::Get().Remove({pluginId, functionId});
}

bool DBCalcScan::FindExternalFunction(DBPluginOpcode const& id, ExternalFunction& function) {
  return DBFunctionTable::Get().FindExternal(id, function);
}

std::vector<DBCalcScan::ExternalFunction> DBCalcScan::GetExternalFunctionsForPlugin_Extended(
    QuadChar const& pluginId) {
  return DBFunctionTable::Get().GetExternal(pluginId);
}

}  // namespace Velmar
