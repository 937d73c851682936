#pragma once

#include <gtest/gtest.h>

#include <initializer_list>

#include "DBFileUser.h"
#include "DBPrivilegeExtensions.h"
#include "DBPrivileges.h"
#include "DBTableAlias.h"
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

// A set that shows all of a table's records, but one of their fields.
inline HBSerialKey<7> AddClerks(DBFileUser& file, HBSerialKey<5> const& table, HBSerialKey<5> const& hidden) {
  DBPrivileges set(file, KUnknown);
  EXPECT_EQ(set.Create(), 0);
  EXPECT_EQ(set.SetName(u"Clerks"), 0);
  DBAccess access;
  access.SetRowAccessLevel(DBAccess::kView, DBAccess::kAllRows);
  access.SetDefaultFieldAccess(DBAccessLevel::kReadOnly);
  set.SetTableAccess(table, access);
  set.SetFieldAccess(table, hidden, DBAccessLevel::kNone);
  EXPECT_EQ(set.Commit(), 0);
  return HBSerialKey<7>(set.GetKey());
}

// Whoever has an account by now may come over the network.
inline void LetGuestsIn(DBFileUser& file) {
  DBPrivilegeExtensions applications(file, DBPrivilegeExtensions::kApp);
  ASSERT_EQ(applications.Open(), 0);
  applications.AddAllPrivilegeSets();
  ASSERT_EQ(applications.Commit(), 0);
}

// Whoever has the set may do these to all records of a table.
inline void AllowRecords(DBPrivileges& set, HBSerialKey<5> const& table,
                         std::initializer_list<DBAccess::Selector> rights) {
  ASSERT_EQ(set.Create(), 0);
  ASSERT_EQ(set.SetName(u"Clerks"), 0);
  DBAccess access;
  for (DBAccess::Selector const right : rights) access.SetRowAccessLevel(right, DBAccess::kAllRows);
  access.SetDefaultFieldAccess(DBAccessLevel::kReadWrite);
  set.SetTableAccess(table, access);
}

// And one more where a rule lets him.
inline void LimitRecords(DBPrivileges& set, HBSerialKey<5> const& table,
                         std::initializer_list<DBAccess::Selector> rights, DBAccess::Selector limited,
                         char16_t const* rule) {
  AllowRecords(set, table, rights);
  DBAccess access = set.GetTableAccess(table);
  access.SetRowAccessLevel(limited, DBAccess::kLimitedRows);
  set.SetTableAccess(table, access);
  HBSerialKey<5> const own = set.GetFileUser().GetTableAliasCatalog().GetFirstTableAliasKey(table);
  ASSERT_EQ(set.SetCalculation(table, limited, own, Text(unistring(rule)), Locale()), 0);
}

}  // namespace Velmar
