#pragma once

namespace Velmar {

class HBFile;
class Locale;

// A clone takes the language of whoever opens it first. Until then it knows the one in which people have typed what its fields enter
// by themselves and allow, and these texts go on meaning the same.
class CloneLanguage {
public:
  static void Begin(HBFile& clone);  // while it still has that of its original
  static void Set(HBFile& clone, Locale const& language);
};

}  // namespace Velmar
