#pragma once

#include "HBPosition.h"

namespace Velmar {

// Nodes of a file that a host tells nobody: what passwords have left in accounts, the password of the file's usual login, and the
// credentials of external sources. Guests get empty values in their place. Where they send these back, the file's own stay.
class SecretNodes {
public:
  // Whether there can be any at the place or below.
  static bool MayLieBelow(HBAbstractKey const& place) noexcept;
  static bool IsOne(HBAbstractKey const& place) noexcept;  // or lies in one
  // In a copy of what the file has at a place.
  static void Hide(HBPosition& copy, HBAbstractKey const& place);
  // In what is about to take that place in the file.
  static void Restore(HBPosition& sent, HBAbstractKey const& place, HBPosition const& file);
};

}  // namespace Velmar
