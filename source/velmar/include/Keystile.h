#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "support/Error.h"

namespace Velmar {

// Signs people in who work for another organisation: its page leaves a cookie in their browser, and its service tells whose
// that is. Init comes first; then any thread may ask.
class VELMAR_EXPORT Keystile {
public:
  struct ProfileResults {
    std::int32_t Status = 0;
    std::string Reason;  // why the service refuses the cookie
    std::string EmployeeID, EmailAddress, DivisionNum, DepartmentNum;
    std::vector<std::string> Groups;  // also the division and the department
  };

  static Keystile& GetInstance();

  // What the organisation has given the application. Changes nothing when any of the texts is empty, and tells whether
  // there is anything to work with.
  bool Init(std::string const& applicationID, std::string const& applicationKey,
            std::string const& administratorPassword, bool useTrialService, bool isInside);
  std::string GetLoginURL(std::string const& path, std::int32_t rv) const;  // empty before Init
  // Success only when the service knows the cookie. -1: it doesn't, or there was no Init; 5: an argument is empty; 18: none
  // of the browser's cookies is the service's.
  Error GetProfileFromCookie(std::string const& cookies, std::string const& address,
                             ProfileResults& profile) const;

private:
  Keystile() = default;
  char const* GetHost(bool isInside) const;

  bool mInitialized = false, mUseUAT = true, mInternalFacing = true;
  std::string mAppID, mAppIDKey, mAppAdminPassword;
};

}  // namespace Velmar
