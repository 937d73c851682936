#pragma once

#include <cstdint>

#include "DBExternalFunctions.h"

namespace Velmar {

// How formulas call functions that are not the engine's own. The folder of plug-ins, whose code comes and
// goes, hands itself in.
class DBExternalHost {
public:
  virtual ~DBExternalHost() = default;
  static DBExternalHost& Get() noexcept { return *sInstance; }
  static void Install(DBExternalHost* host) noexcept { sInstance = host ? host : &sDirect; }

  virtual bool IsEnabled(QuadChar const& /*plugIn*/) { return false; }
  // False: it can't be called now. Else its code stays until Leave.
  virtual bool Enter(QuadChar const&) { return true; }
  virtual void Leave() noexcept {}
  virtual int Call(DBExternalFunctions::Callback function, short id, DBExpressionEnv const& env,
                   DBDataVect const& arguments, DBData& result) {
    return function(id, env, arguments, result);
  }

  // How often formulas have asked on this thread for what only another process may have: functions that aren't here, and what a guest
  // has before him or in other files. Whoever evaluates them for a guest sees by it that the guest had better do so himself. What decides
  // about his access counts only where nobody can tell here: else no guest does that himself.
  static std::uint32_t CountMissing() noexcept { return sMissing; }
  static void NoteMissing() noexcept { ++sMissing; }
  // How often that was a function, also one of a calculation that a formula reads.
  static std::uint32_t CountMissingFunctions() noexcept { return sMissingFunctions; }
  static void NoteMissingFunction() noexcept {
    NoteMissing();
    ++sMissingFunctions;
  }
  // How often one has given an error of its own, or was missing. Its number may be that of anything.
  static std::uint32_t CountFailures() noexcept { return sFailures; }
  static void NoteFailure() noexcept { ++sFailures; }

private:
  static inline constinit thread_local std::uint32_t sMissing = 0;
  static inline constinit thread_local std::uint32_t sMissingFunctions = 0;
  static inline constinit thread_local std::uint32_t sFailures = 0;
  static DBExternalHost sDirect;
  static DBExternalHost* sInstance;
};

}  // namespace Velmar
