#pragma once

#include "support/QuadChar.h"

namespace Velmar {

// While an enabled plug-in gives way to another copy of itself, those who call its functions wait for that one: formulas would store "?".
// They wait for some seconds at most, since it may never be enabled, or need what they hold.
class PlugInExchange {
public:
  static void Begin(QuadChar const& plugIn);
  static void End(QuadChar const& plugIn);

  // Never the thread that makes the exchange. Others may wait within a call of a plug-in, too: an exchange that finds one before it has
  // disabled the old copy ends at once, and later on it needs the end of none.
  static bool KeepsOff(QuadChar const& plugIn);
  static void Await(QuadChar const& plugIn);
  // Changes with each exchange that ends: who has found no plug-in may have looked while it was away, and looks again.
  static unsigned CountEnded();
};

}  // namespace Velmar
