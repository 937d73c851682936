#include <dlfcn.h>

#include <map>

#include "DBPlugIn.h"
#include "vaultine/calc/DBExternalHost.h"
#include "vaultine/calc/DBFunctionTable.h"
#include "vaultine/plugins/DBPlugIns.h"
#include "vaultine/plugins/FaultGuard.h"
#include "vaultine/plugins/PlugInExchange.h"

namespace Velmar {

namespace {

constexpr int kNotAvailable = 4;

struct ScriptStep {
  unistring name;
  unistring definition;
  unistring description;
  std::uint32_t flags = 0;
  DBPlugIn::Function function = nullptr;  // null: its code has gone
};
using StepKey = std::pair<QuadChar, std::int16_t>;

SharingLock sScriptStepLock;
std::map<StepKey, ScriptStep>& GetSteps() {
  static auto* const steps = new std::map<StepKey, ScriptStep>;
  return *steps;
}

class PlugInHost : public DBExternalHost {
public:
  bool IsEnabled(QuadChar const& plugIn) override {
    return DBPlugIn::GetPlugInStatus(plugIn) == DBPlugIn::kEnabled;
  }
  // The two groups that come with the application are no plug-ins.
  bool Enter(QuadChar const& plugIn) override {
    bool const isBuiltIn = plugIn == QuadChar("QNTA") || plugIn == QuadChar("QNTB");
    while (true) {
      unsigned const countBefore = PlugInExchange::CountEnded();
      PlugInExchange::Await(plugIn);
      bool const hasCome = (isBuiltIn || IsEnabled(plugIn)) && DBPlugIn::PrepareExecutePlugin();
      // Whoever begins an exchange from now on sees this call; who has begun one is seen here, also when it is over.
      if (!PlugInExchange::KeepsOff(plugIn) && (hasCome || PlugInExchange::CountEnded() == countBefore))
        return hasCome;
      if (hasCome) DBPlugIn::FinishExecutePlugin();
    }
  }
  void Leave() noexcept override { DBPlugIn::FinishExecutePlugin(); }
  int Call(DBPlugIn::Function function, short id, DBExpressionEnv const& env, DBDataVect const& arguments,
           DBData& result) override {
    return DBPlugIn::SafePlugInCall(function, id, env, arguments, result);
  }
};

}  // namespace

void InstallPlugIns() {
  static auto& host = *new PlugInHost;
  DBExternalHost::Install(&host);
}

int DBPlugIn::SafePlugInCall(Function function, std::int16_t id, DBExpressionEnv const& env,
                             DBDataVect const& arguments, DBData& result) {
  int answer = 0;
  return RunGuarded([&] { answer = function(id, env, arguments, result); }) ? answer : kErrorPlugInFailed;
}

// --- Functions of formulas ---------------------------------------------------------------------------------

int DBPlugIn::RegisterFunction(QuadChar const& plugIn, std::int16_t id, Text const& name,
                               Text const& prototype, Text const& description, std::int16_t minArgs,
                               std::int16_t maxArgs, std::uint32_t flags, Function function) {
  return DBExternalFunctions::RegisterExternalFunction(plugIn, id, name.AsUnistring(),
                                                       prototype.AsUnistring(), description.AsUnistring(),
                                                       minArgs, maxArgs, flags, function)
      .GetCode();
}

int DBPlugIn::UnRegisterFunction(QuadChar const& plugIn, std::int16_t id) {
  return DBExternalFunctions::UnRegisterExternalFunction(plugIn, id).GetCode();
}

// All of them, or those alone whose code has gone: another copy with the same id may still be loaded, whose functions they are.
void DBPlugIn::ForgetFunctions(QuadChar const& plugIn, bool all) {
  auto const hasGone = [all](Function function) {
    Dl_info where;
    return all || ::dladdr(reinterpret_cast<void*>(function), &where) == 0;
  };
  DBFunctionTable::Get().ForgetCode(plugIn, hasGone);
  SharingLockHolder const lock(sScriptStepLock, SharingLockHolder::kExclusive);
  for (auto& [key, step] : GetSteps()) {
    if (key.first == plugIn && step.function && hasGone(step.function)) step.function = nullptr;
  }
}

// --- Steps of scripts --------------------------------------------------------------------------------------

int DBPlugIn::RegisterScriptStep(QuadChar const& plugIn, std::int16_t id, Text const& name,
                                 Text const& definition, Text const& description, std::uint32_t flags,
                                 Function function) {
  ScriptStep const added = {name.AsUnistring(), definition.AsUnistring(), description.AsUnistring(), flags,
                            function};
  SharingLockHolder const lock(sScriptStepLock, SharingLockHolder::kExclusive);
  ScriptStep& step = GetSteps()[{plugIn, id}];
  if (step.function) return kErrorFunctionExists;
  step = added;
  return 0;
}

int DBPlugIn::UnRegisterScriptStep(QuadChar const& plugIn, std::int16_t id) {
  SharingLockHolder const lock(sScriptStepLock, SharingLockHolder::kExclusive);
  return GetSteps().erase({plugIn, id}) ? 0 : kErrorUnknownFunction;
}

int DBPlugIn::GetRegisterScriptStep(QuadChar const& plugIn, std::int16_t id, unistring& name,
                                    unistring& definition, unistring& description, std::uint32_t& flags) {
  SharingLockHolder const lock(sScriptStepLock, SharingLockHolder::kShared);
  auto const step = GetSteps().find({plugIn, id});
  if (step == GetSteps().end()) return kNotAvailable;
  name = step->second.name;
  definition = step->second.definition;
  description = step->second.description;
  flags = step->second.flags;
  return 0;
}

std::vector<std::pair<QuadChar, std::int16_t>> DBPlugIn::GetRegisterredScriptSteps() {
  SharingLockHolder const lock(sScriptStepLock, SharingLockHolder::kShared);
  std::vector<StepKey> keys;
  for (auto const& [key, step] : GetSteps()) keys.push_back(key);
  return keys;
}

// The step may register others, so nothing but its code is held.
int DBPlugIn::CallRegisterScriptStep(QuadChar const& plugIn, std::int16_t id, DBExpressionEnv const& env,
                                     DBDataVect const& arguments, DBData& result) {
  if (GetPlugInStatus(plugIn) != kEnabled || !PrepareExecutePlugin()) return kNotAvailable;
  Function function = nullptr;
  {
    SharingLockHolder const lock(sScriptStepLock, SharingLockHolder::kShared);
    auto const step = GetSteps().find({plugIn, id});
    if (step != GetSteps().end()) function = step->second.function;
  }
  int const answer = function ? SafePlugInCall(function, id, env, arguments, result) : kNotAvailable;
  FinishExecutePlugin();
  return answer;
}

}  // namespace Velmar
