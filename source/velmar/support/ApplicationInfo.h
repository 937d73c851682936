#pragma once

#include "support/Export.h"
#include "support/Unistring.h"

namespace Velmar {

// Who runs the engine: set by the application before it starts the engine.
class VELMAR_EXPORT ApplicationInfo {
public:
  enum Type : int {
    kServer = 3,
    kLightClient = 5,
    kTool = 99,        // runs the engine's deferred jobs on its background thread
    kOtherTool = 100,  // the same; who says nothing is one
  };

  static int GetApplicationType() noexcept;
  static void SetApplicationType(int type) noexcept;
  static int GetOAuthApplicationType() noexcept { return GetApplicationType(); }

  static unistring GetVersionString() { return u"18.0.3"; }
  static unistring GetMajorVersionString() { return u"18"; }
  static int GetVelmarMajorNumber() noexcept { return 18; }
  static int GetVelmarMniorNumber() noexcept { return 0; }
  static int GetVelmarRevisionNumber() noexcept { return 3; }
  static int GetVelmarBuildNumber() noexcept { return 378649; }

  static int GetExecutableType() noexcept { return 18; }  // a Linux build
  static int MaskExeType(int type) noexcept { return type & 15; }
};

}  // namespace Velmar
