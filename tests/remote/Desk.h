#pragma once

#include "DBAuthFile.h"
#include "DBFileReference.h"
#include "DBSchema.h"
#include "DBTableAlias.h"
#include "SharedShop.h"

namespace Velmar {

// Another file beside a shop has its orders as "There" then. Answers by which key.
inline HBSerialKey<5> AddOrders(DBFileUser& shop, HBSerialKey<5> const& orders, DBFileUser& desk) {
  EXPECT_EQ(DBAuthFileCatalog::AddAuthorization(shop, desk), 0);
  EXPECT_EQ(DBAuthFileCatalog::AddAuthorization(desk, shop), 0);
  DBFileReference reference(desk, KUnknown);
  EXPECT_EQ(reference.Create(), 0);
  EXPECT_EQ(reference.SetName(u"Shop"), 0);
  UniversalPath beside;
  EXPECT_TRUE(beside.SetUserEntryFormat(u"file:" + shop.GetUniversalPath().GetName()));
  EXPECT_TRUE(reference.Set({beside}));
  EXPECT_EQ(reference.Commit(), 0);
  DBSchema schema(desk);
  EXPECT_EQ(schema.Open(), 0);
  EXPECT_EQ(schema.GetTableAliasCatalog().Open(), 0);
  DBTableAlias there(schema.GetTableAliasCatalog(), KUnknown);
  EXPECT_EQ(there.Create(orders, HBSerialKey<5>(reference.GetKey())), 0);
  EXPECT_EQ(there.SetName(u"There"), 0);
  EXPECT_EQ(there.Commit(), 0);
  HBSerialKey<5> const key(there.GetKey());
  EXPECT_EQ(schema.Commit(), 0);
  return key;
}
inline HBSerialKey<5> AddDesk(DBSession& session, DBFileUser& shop, HBSerialKey<5> const& orders,
                              UniversalPath const& path, std::shared_ptr<DBFileUser>& desk) {
  EXPECT_EQ(session.CreateFileUser(desk, path), 0);
  return AddOrders(shop, orders, *desk);
}

}  // namespace Velmar
