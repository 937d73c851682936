#pragma once

#include <cstdint>
#include <utility>
#include <vector>

#include "DBCalc.h"
#include "DBExpressionEnv.h"

namespace Velmar {

// The functions that applications add to formulas, for the whole process. Any thread may add, remove and call
// them. Errors: 1210 it is there already, 14 impossible bounds, 1208 there is none. Formulas call those of enabled plug-ins, and the
// application's own, whose plug-in is "QNTA" or "QNTB"; all others give 113. They go when the engine stops, and are added again after its
// next start: without them records would store "?". Those of enabled plug-ins stay.
//
// A formula that gives a record its value may call one that takes cursors elsewhere, writes, makes records or gives up the transaction.
// When it changes what its own formula reads, that is solved once more. The transaction, and the cursor by which the record is being
// written, have to stay until it returns.
class VELMAR_EXPORT DBExternalFunctions {
public:
  using Callback = short (*)(short functionId, DBExpressionEnv const& env, DBDataVect const& arguments,
                             DBData& result);
  struct ExternalFunction {
    DBPluginOpcode id;
    unistring name;
    unistring prototype;
    unistring description;
    short minArgs = 0;
    short maxArgs = 0;  // below 0: no limit
    std::uint32_t flags = 0;
    Callback callback = nullptr;
    unistring localizedName;  // formulas show this one, and may use both
  };
  // The groups that belong to the engine may register a function again: it is replaced, and has a second name
  // when that is in the user's language.
  static DBError RegisterExternalFunction(QuadChar const& pluginId, short functionId, unistring const& name,
                                          unistring const& prototype, unistring const& description,
                                          short minArgs, short maxArgs, std::uint32_t flags,
                                          Callback callback, bool isLocalized = false);
  static DBError UnRegisterExternalFunction(QuadChar const& pluginId, short functionId);
  static bool IsRegisteredExternalFunction(QuadChar const& pluginId, short functionId);
  static bool FindExternalFunction(DBPluginOpcode const& id, ExternalFunction& function);
  static unistring GetExternalFunctionName(QuadChar const& pluginId,
                                           short functionId);  // empty: there is none
  static unistring GetExternalPrototype(QuadChar const& pluginId, short functionId);
  // Prototypes with their descriptions, of those that are offered to people.
  static std::vector<std::pair<unistring, unistring>> GetAllExternalPrototypes(QuadChar const& pluginId);
  // In the order of their prototypes.
  static std::vector<ExternalFunction> GetExternalFunctionsForPlugin_Extended(QuadChar const& pluginId);
};

}  // namespace Velmar
