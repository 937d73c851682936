#include "DBFieldSpec.h"

#include <gtest/gtest.h>

#include "../storage/Hex.h"
#include "support/Streams.h"

namespace Velmar {
namespace {

std::string HexOf(HBAbstractKey const& key) { return Hex(key.GetKeyString(), key.Length() + 1); }

HBSerialKey<5> Serial(std::uint64_t number) { return HBSerialKey<5>(number); }

TEST(DBFieldSpec, HasTheseKeys) {
  struct {
    std::int16_t repetition;
    char const* ofValue;
    char const* withTable;
  } const cases[] = {
      {1, "02 01 05", "07 06 00 02 80 01 01 05"},
      {2, "03 02 05 02", "08 07 00 02 80 01 02 05 02"},
      {127, "03 02 05 7F", "08 07 00 02 80 01 02 05 7F"},
      {128, "04 03 05 80 00", "09 08 00 02 80 01 03 05 80 00"},
      {32767, "04 03 05 FF 7F", "09 08 00 02 80 01 03 05 FF 7F"},
      {0, "03 02 05 00", "08 07 00 02 80 01 02 05 00"},
  };
  for (auto const& c : cases) {
    SCOPED_TRACE(c.repetition);
    DBFieldSpec const ofContext(KUnknown, Serial(5), c.repetition);
    DBFieldSpec const ofTable(Serial(129), Serial(5), c.repetition);
    HBKey<15> key;
    ofTable.GetFieldRepetitionKey(key);
    EXPECT_EQ(HexOf(key), c.ofValue);
    ofContext.GetFieldSpecKey(key);
    EXPECT_EQ(HexOf(key), c.ofValue);
    EXPECT_FALSE(DBFieldSpec::IsPackedKey(key));
    EXPECT_EQ(DBFieldSpec(key), ofContext);
    ofTable.GetFieldSpecKey(key);
    EXPECT_EQ(HexOf(key), c.withTable);
    EXPECT_TRUE(DBFieldSpec::IsPackedKey(key));
    EXPECT_EQ(DBFieldSpec(key), ofTable);
  }
  // The longest numbers that a key of a field has.
  DBFieldSpec const longest(Serial(0x0FFFFFFF), Serial(0x0FFFFFFF), 32767);
  HBKey<15> key;
  longest.GetFieldSpecKey(key);
  EXPECT_EQ(DBFieldSpec(key), longest);
}

TEST(DBFieldSpec, ReadsDamagedKeys) {
  struct {
    char const* key;
    HBSerialKey<5> table;
    HBSerialKey<5> field;
  } const cases[] = {
      {"05 04 00 02 80 01", Serial(129), Serial(0)},  // no field
      {"03 02 00 02", KNull, Serial(0)},              // a table without its bytes
      {"04 03 00 7F 80", KNull, Serial(0)},
      {"00", KUnknown, Serial(0)},
  };
  for (auto const& c : cases) {
    SCOPED_TRACE(c.key);
    DBFieldSpec field(Serial(1), Serial(1), 9);
    field.Set(HBKey<15>(reinterpret_cast<unsigned char const*>(Bytes(c.key).data())));
    EXPECT_EQ(field, DBFieldSpec(c.table, c.field));
  }
}

TEST(DBFieldSpec, TravelsInStreams) {
  DBFieldSpec const field(Serial(129), Serial(5), 300);
  BufferSwapOStream out;
  field.Write(out);
  EXPECT_EQ(Hex(out.GetBytes().data(), out.GetBytes().size()), "03 02 80 01 02 01 05 01 2C");

  DBFieldSpec read;
  BufferSwapIStream in(out.GetBytes().data(), out.GetBytes().size());
  EXPECT_TRUE(read.Read(in));
  EXPECT_EQ(read, field);

  for (char const* const damaged : {"", "03 02 80", "06 05 01 02 03 04 05 02 01 05 00 01",
                                    "03 02 80 01 02 01 05 01", "03 07 80 01 02 01 05 00 01"}) {
    std::string const bytes = Bytes(damaged);
    BufferSwapIStream stream(bytes.data(), bytes.size());
    EXPECT_FALSE(read.Read(stream)) << damaged;
  }
}

TEST(DBFieldSpec, ListsHoldEachOnce) {
  DBFieldSpec const a(Serial(129), Serial(1));
  DBFieldSpec const b(Serial(129), Serial(1), 2);
  DBFieldSpec const c(Serial(130), Serial(1));
  EXPECT_TRUE(a < b && b < c && !(c < a));
  std::vector<DBFieldSpec> sorted = {a, a, a, b, b};
  CleanSortedFieldSpecList(sorted);
  EXPECT_EQ(sorted, (std::vector<DBFieldSpec>{a, b}));

  DBUniqueFieldSpecList list;
  EXPECT_TRUE(list.Add(c));
  EXPECT_TRUE(list.Add(a));
  EXPECT_FALSE(list.Add(c));
  EXPECT_EQ(list.GetList(), (std::vector<DBFieldSpec>{c, a}));
  EXPECT_TRUE(list.Remove(c));
  EXPECT_FALSE(list.Remove(c));
  EXPECT_FALSE(list.Contains(c));
}

}  // namespace
}  // namespace Velmar
