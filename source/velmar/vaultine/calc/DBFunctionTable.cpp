#include "vaultine/calc/DBFunctionTable.h"

#include <algorithm>

#include "DBResource.h"
#include "vaultine/calc/DBExternalHost.h"
#include "vaultine/calc/DBOpcodes.h"

namespace Velmar {

DBExternalHost DBExternalHost::sDirect;
DBExternalHost* DBExternalHost::sInstance = &DBExternalHost::sDirect;

DBFunctionTable& DBFunctionTable::Get() {
  static auto& table = *new DBFunctionTable;  // formulas may outlive static objects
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
  for (DBFunctionInfo const& info : DBOpcodes::GetAll()) {
    if (info.name == kSign) continue;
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

// A plug-in that is enabled stays so, and would not add its functions again.
void DBFunctionTable::Clear() {
  std::unique_lock const lock(mMutex);
  std::erase_if(mExternal,
                [](auto const& each) { return !DBExternalHost::Get().IsEnabled(each.first.plugin); });
  NameExternal();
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
  if (mExternalNames.empty()) return false;
  auto const found = mExternalNames.find(Fold(name));
  if (found != mExternalNames.end()) id = found->second;
  return found != mExternalNames.end();
}

bool DBFunctionTable::FindExternal(DBPluginOpcode const& id, External& function) const {
  std::shared_lock const lock(mMutex);
  auto const found = mExternal.find(id);
  if (found != mExternal.end()) function = found->second;
  return found != mExternal.end();
}

bool DBFunctionTable::FindBareExternal(std::u16string_view name, DBPluginOpcode& id) const {
  External function;
  return FindExternal(name, id) && FindExternal(id, function) && function.minArgs <= 0;
}

std::vector<DBFunctionTable::External> DBFunctionTable::GetExternal(QuadChar const& pluginId) const {
  std::vector<External> functions;
  {
    std::shared_lock const lock(mMutex);
    for (auto const& [id, function] : mExternal) {
      if (id.plugin == pluginId) functions.push_back(function);
    }
  }
  std::stable_sort(functions.begin(), functions.end(), [](External const& a, External const& b) {
    return a.prototype.CaseInsensitiveCompare(b.prototype) < 0;
  });
  return functions;
}

// Of several functions with one name the first one that can be called has it, in the order of their plug-ins' ids: in whatever order those are
// enabled at the next start, texts call the same one.
void DBFunctionTable::NameExternal() {
  mExternalNames.clear();
  for (bool const hasCode : {true, false}) {
    for (auto const& [id, function] : mExternal) {
      if ((function.callback != nullptr) != hasCode) continue;
      mExternalNames.emplace(Fold(function.name), id);
      if (!function.localizedName.empty()) mExternalNames.emplace(Fold(function.localizedName), id);
    }
  }
}

DBError DBFunctionTable::Add(External function, bool isLocalized) {
  // The two groups that come with the engine may replace their functions.
  constexpr QuadChar kBuiltIn[] = {QuadChar("QNTA"), QuadChar("QNTB")};
  bool const isBuiltIn = function.id.plugin == kBuiltIn[0] || function.id.plugin == kBuiltIn[1];
  std::unique_lock const lock(mMutex);
  auto const known = mExternal.find(function.id);
  if (!isBuiltIn && known != mExternal.end() && known->second.callback) return kErrorFunctionExists;
  if (function.minArgs < 0 || (function.maxArgs > 0 && function.minArgs > function.maxArgs))
    return kErrorOutOfRange;
  if (isLocalized) {
    function.localizedName = function.name;
    if (known != mExternal.end()) function.name = known->second.name;
  } else if (known != mExternal.end()) {
    function.localizedName = known->second.localizedName;
  }
  mExternal[function.id] = std::move(function);
  NameExternal();
  return 0;
}

DBError DBFunctionTable::Remove(DBPluginOpcode const& id) {
  std::unique_lock const lock(mMutex);
  if (mExternal.erase(id) == 0) return kErrorUnknownFunction;
  NameExternal();
  return 0;
}

void DBFunctionTable::ForgetCode(QuadChar const& pluginId,
                                 std::function<bool(DBExternalFunctions::Callback)> const& hasGone) {
  std::unique_lock const lock(mMutex);
  for (auto& [id, function] : mExternal) {
    if (id.plugin == pluginId && function.callback && hasGone(function.callback)) function.callback = nullptr;
  }
  NameExternal();
}

DBError DBExternalFunctions::RegisterExternalFunction(QuadChar const& pluginId, short functionId,
                                                      unistring const& name, unistring const& prototype,
                                                      unistring const& description, short minArgs,
                                                      short maxArgs, std::uint32_t flags, Callback callback,
                                                      bool isLocalized) {
  return DBFunctionTable::Get().Add(
      {{pluginId, functionId}, name, prototype, description, minArgs, maxArgs, flags, callback, {}},
      isLocalized);
}

DBError DBExternalFunctions::UnRegisterExternalFunction(QuadChar const& pluginId, short functionId) {
  return DBFunctionTable::Get().Remove({pluginId, functionId});
}

bool DBExternalFunctions::FindExternalFunction(DBPluginOpcode const& id, ExternalFunction& function) {
  return DBFunctionTable::Get().FindExternal(id, function);
}

bool DBExternalFunctions::IsRegisteredExternalFunction(QuadChar const& pluginId, short functionId) {
  ExternalFunction function;
  return FindExternalFunction({pluginId, functionId}, function);
}

unistring DBExternalFunctions::GetExternalFunctionName(QuadChar const& pluginId, short functionId) {
  ExternalFunction function;
  FindExternalFunction({pluginId, functionId}, function);
  return function.name;
}

unistring DBExternalFunctions::GetExternalPrototype(QuadChar const& pluginId, short functionId) {
  ExternalFunction function;
  FindExternalFunction({pluginId, functionId}, function);
  return function.prototype;
}

std::vector<std::pair<unistring, unistring>> DBExternalFunctions::GetAllExternalPrototypes(
    QuadChar const& pluginId) {
  constexpr std::uint32_t kIsOffered = 0xFF00;
  std::vector<std::pair<unistring, unistring>> prototypes;
  for (ExternalFunction const& function : DBFunctionTable::Get().GetExternal(pluginId)) {
    if (function.flags & kIsOffered) prototypes.emplace_back(function.prototype, function.description);
  }
  return prototypes;
}

std::vector<DBExternalFunctions::ExternalFunction>
DBExternalFunctions::GetExternalFunctionsForPlugin_Extended(QuadChar const& pluginId) {
  return DBFunctionTable::Get().GetExternal(pluginId);
}

}  // namespace Velmar
