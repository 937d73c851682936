/*
 * Makes a temporary table with a single field through the catalog of the user's table proxy and
 * returns the keys of both. A step that fails is reported to the running test but doesn't stop the
 * helper, so the keys come back even then.
 */
#pragma once

#include <gtest/gtest.h>

#include "DBField.h"
#include "DBFieldCatalog.h"
#include "DBFileUser.h"
#include "DBTableProxy.h"
#include "DBTempTableMgr.h"

namespace Velmar {

// A temporary table of this user, with one field.
inline DBFieldSpec MakeTempTable(DBFileUser& user, std::uint32_t validation = 0,
                                 DBDataType type = kDataText) {
  HBSerialKey<5> table;
  EXPECT_EQ(DBTempTableMgr::CreateTempTable(user, table), 0);
  DBFieldCatalog& fields = user.GetTableProxy(table).GetFieldCatalog();
  EXPECT_EQ(fields.Open(), 0);
  DBField made(fields, KUnknown);
  HBSerialKey<5> const key(DBField::kFirstTemporaryField);
  EXPECT_EQ(made.Create(&key), 0);
  made.SetFieldType(DBField::kDataField);
  made.SetDataType(type);
  made.SetValidationOptions(validation);
  EXPECT_EQ(made.Commit(), 0);
  EXPECT_EQ(fields.Commit(), 0);
  return {table, key};
}

}  // namespace Velmar
