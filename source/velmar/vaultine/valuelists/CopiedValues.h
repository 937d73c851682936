#pragma once

#include <map>

#include "HBPosition.h"
#include "support/Locale.h"

namespace Velmar {

// Below the node of a value list.
inline constexpr HBKey<2> KTypedValues(0x03);
inline constexpr HBKey<2> KCopiedValues(0x04);

// Typed values that a list has brought from files of other languages. Nobody knows whether they are numbers, dates or texts before somebody
// uses them, and so they stay as they are: 1,5 is one and a half for a number field here, too, and the same text for a text field.
class CopiedValues {
public:
  explicit CopiedValues(HBPosition const& list);
  // In which one somebody has typed it: that of its list's file, unless it was copied.
  Locale const& GetLanguage(unistring const& value, Locale const& own) const;

  // All that it has by now was typed in this one, but for what was copied before.
  static void Note(HBPosition& list, Locale const& language);
  // Forgets those that the list has no more: whoever types one anew means it in the list's own language.
  static void KeepOnly(HBPosition& list, Text const& typed);

private:
  std::map<unistring, Locale> mLanguages;
};

}  // namespace Velmar
