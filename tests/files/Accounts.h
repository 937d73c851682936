#pragma once

#include <gtest/gtest.h>

#include "DBPrivilegeExtensions.h"
#include "DBUserAccount.h"

namespace Velmar {

// Somebody who may do in the file what a privilege set allows.
inline void AddAccount(DBFileUser& file, unistring const& name, unistring const& password,
                       HBSerialKey<7> const& privileges) {
  DBUserAccount account(file, KUnknown);
  ASSERT_EQ(account.Create(), 0);
  ASSERT_EQ(account.SetName(name), 0);
  account.SetPrivilegesKey(privileges);
  ASSERT_EQ(account.SetPassword(password, false), 0);
  ASSERT_EQ(account.Commit(), 0);
}

// Whoever has an account by now may come over the network.
inline void LetGuestsIn(DBFileUser& file) {
  DBPrivilegeExtensions applications(file, DBPrivilegeExtensions::kApp);
  ASSERT_EQ(applications.Open(), 0);
  applications.AddAllPrivilegeSets();
  ASSERT_EQ(applications.Commit(), 0);
}

}  // namespace Velmar
