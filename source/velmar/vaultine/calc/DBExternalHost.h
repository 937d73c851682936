#pragma once

#include "DBExternalFunctions.h"

namespace Velmar {

// How formulas call functions that are not the engine's own. The folder of plug-ins, whose code comes and
// goes, hands itself in.
class DBExternalHost {
public:
  virtual ~DBExternalHost() = default;
  static DBExternalHost& Get() noexcept { return *sInstance; }
  static void Install(DBExternalHost* host) noexcept { sInstance = host ? host : &sDirect; }

  // False: it can't be called now. Else its code stays until Leave.
  virtual bool Enter(QuadChar const&) { return true; }
  virtual void Leave() noexcept {}
  virtual int Call(DBExternalFunctions::Callback function, short id, DBExpressionEnv const& env,
                   DBDataVect const& arguments, DBData& result) {
    return function(id, env, arguments, result);
  }

private:
  static DBExternalHost sDirect;
  static DBExternalHost* sInstance;
};

}  // namespace Velmar
