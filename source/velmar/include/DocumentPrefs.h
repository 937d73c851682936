#pragma once

#include <cstdint>

#include "HBKey.h"

namespace Velmar {

class HBPosition;

// Settings that a file keeps for its applications; the engine itself reads three bits of the flags. See
// DocumentPrefs.cpp for the record.
struct VELMAR_EXPORT DocumentPrefs {
  enum Flags : std::uint32_t { kShareOnNetwork = 0x80, kSharePages = 0x1000, kNoCatalogMods = 0x2000 };

  std::uint32_t flags = 0x403;
  std::uint8_t fieldViewOrder = 1;
  bool fieldViewAscending = true;
  HBKey<5> keys[6] = {HBKey<5>(KNull), HBKey<5>(KNull), HBKey<5>(1),
                      HBKey<5>(KNull), HBKey<5>(KNull), HBKey<5>(KNull)};
  std::uint16_t numbers[3] = {1, 0, 1};
  std::uint32_t number4 = 512;
  std::uint16_t numbers5and6[2] = {0, 0};
  std::uint16_t thumbnails = 100;
  std::uint16_t number7 = 1;

  friend bool operator==(DocumentPrefs const&, DocumentPrefs const&) = default;
  void Initialize() { *this = DocumentPrefs(); }
  bool Read(HBPosition& position,
            HBAbstractKey const& key);  // false, and the usual settings, when there are none
  void Write(HBPosition& position, HBAbstractKey const& key) const;
  // What somebody has changed since he read them; others may have changed the rest, and other bits of options.
  void TakeChanges(DocumentPrefs const& asRead, DocumentPrefs const& now);
};

}  // namespace Velmar
