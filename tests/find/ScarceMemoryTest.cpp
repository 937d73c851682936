#include <new>
#include <string>
#include <utility>

#include "../support/RefusedMemory.h"
#include "RelatedRecords.h"

#ifndef VELMAR_SANITIZED

namespace {
thread_local int tRequests = -1;  // that still find memory; the next one finds none
}

bool IsMemoryRefused() noexcept { return tRequests >= 0 && tRequests-- == 0; }

namespace Velmar {
namespace {

class ScarceMemoryTest : public RelatedRecords {
protected:
  void AddListOfThings() {
    DBSchema schema(*file);
    ASSERT_EQ(schema.Open(), 0);
    DBFieldCatalog& fields = schema.GetFieldCatalog(items.base);
    ASSERT_EQ(fields.Open(), 0);
    DBField list(fields, KUnknown);
    ASSERT_EQ(list.Create(), 0);
    ASSERT_EQ(list.SetName(u"Things"), 0);
    list.SetFieldType(DBField::kSummary);
    list.SetDataType(kDataText);
    DBField::SummaryDef summary;
    summary.type = DBField::SummaryDef::kList;
    summary.field = DBFieldSpec(KUnknown, FieldKey(fields, u"What"));
    list.SetSummaryDef(summary);
    ASSERT_EQ(list.Commit(), 0);
    ASSERT_EQ(schema.Commit(), 0);
  }
};

// Whichever request finds none: all values are there, or it is an error.
TEST_F(ScarceMemoryTest, ListsAreWhole) {
  AddListOfThings();
  Add(sales, {{u"Who", u"Ann"}});
  std::string whole;
  for (char const c : {'a', 'b', 'c', 'd'}) {
    std::string const thing(30, c);
    Add(items, {{u"Sale", u"1"}, {u"What", unistring::FromUTF8(thing)}});
    whole += (whole.empty() ? "" : "\r") + thing;
  }
  for (auto const& [table, formula] :
       {std::pair(sales, u"List ( Items::What )"), {items, u"Things & \"\""}}) {
    for (int requests = 0; tRequests == -1; ++requests) {
      DBRecordCursor const cursor(DBResultSet::Create(*file, table.alias), HBSerialKey<9>(1));
      std::string list;
      tRequests = requests;
      try {
        list = Evaluate(cursor, table, formula);
      } catch (std::bad_alloc const&) {
        list = "#2";
      }
      EXPECT_TRUE(list == whole || list == "#2") << requests << " " << list;
    }
    tRequests = -1;
  }
}

}  // namespace
}  // namespace Velmar

#endif
