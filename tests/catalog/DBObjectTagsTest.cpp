#include "vaultine/catalog/DBObjectTags.h"

namespace Velmar {
namespace {

TEST(ObjectTags, StoredFormAndChanges) {
  unistring list;
  DBObjectTags::Add(list, DBObjectTags::kPrimaryTag);
  DBObjectTags::Add(list, DBObjectTags::kDefaultObjectTag);
  DBObjectTags::Add(list, DBObjectTags::kPrimaryTag);
  DBObjectTags::Add(list, u"x");
  EXPECT_EQ(list, u"primary\uE001default\uE001x");
  EXPECT_FALSE(DBObjectTags::HasTag(list, u"prim"));
  DBObjectTags::Remove(list, u"default");
  EXPECT_EQ(list, u"primary\uE001x");
  DBObjectTags::Remove(list, u"x");
  DBObjectTags::Remove(list, u"x");
  EXPECT_EQ(list, u"primary");
  DBObjectTags::Remove(list, u"primary");
  EXPECT_TRUE(list.empty());
}

}  // namespace
}  // namespace Velmar
