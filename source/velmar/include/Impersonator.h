#pragma once

#include "support/Unistring.h"

namespace Velmar {

enum class ImpersonationType : int { kInteractive = 0, kService = 1 };

// Lets a thread work under another account of the system, until the object goes. Only Windows can: here the accounts of a process
// are decided when it starts, and the answer is always no.
class VELMAR_EXPORT Impersonator {
public:
  Impersonator(unistring const& account, unistring const& /*password*/) : mAccount(account) {}
  bool Impersonate(ImpersonationType /*type*/) noexcept { return false; }
  void Revert() noexcept {}
  unistring const& GetAccount() const noexcept { return mAccount; }

private:
  unistring mAccount;
};

}  // namespace Velmar
