#include "../peers/BadNetwork.h"
#include "SharedShop.h"

namespace Velmar {
namespace {

class ReconnectTest : public SharedShop {
protected:
  void SetUp() override {
    SharedShop::SetUp();
    way.emplace(address.GetPort());
    RCNetAddress around(u"127.0.0.1");
    around.SetPort(static_cast<std::uint16_t>(way->GetPort()));
    MakePathFromNetAddress(path, around, u"Shop");
    ASSERT_EQ(hers.OpenFileUser(remote, path), 0);
    ASSERT_EQ(GetOrders(*remote).size(), 2u);
  }
  void LoseHost() {
    way.reset();
    remote->GetMainFile()->GetConnection()->Disconnect();
    DBTransaction changes;
    DBRecordCursor order(*remote, orders);
    EXPECT_NE(order.Create(changes), 0);
  }
  std::optional<BadNetwork> way;
  DBSession hers{DBAuthenticationInfo(u"Ann", u"rose")};
  std::shared_ptr<DBFileUser> remote;
};

// What has changed meanwhile is there, and those who stand by are asked in their order.
TEST_F(ReconnectTest, GoesToWhomStandsBy) {
  LoseHost();
  AddOrder(u"Cleo", u"1", u"100");
  EXPECT_EQ(hers.ReconnectFile(*remote), 802);
  unistring settings;
  DBFileUser::EncodeStandbySettings({u"", u"127.0.0.4:1", address.GetAddressPortString(true)}, settings);
  remote->SetStandbySettings(settings);
  ASSERT_EQ(hers.ReconnectFile(*remote), 0);
  EXPECT_EQ(GetOrders(*remote), GetOrders(*file));
  EXPECT_EQ(GetOrders(*remote).size(), 3u);
  EXPECT_EQ(MakeNetAddressFromPath(remote->GetUniversalPath()), address);
}

TEST_F(ReconnectTest, NobodyTakesWhatIsLostForEmpty) {
  AddOrder(u"Cleo", u"1", u"100");
  remote->GetHost()->TakeNews();
  way.reset();
  remote->GetMainFile()->GetConnection()->Disconnect();
  DBRecordCursor order(*remote, orders, HBSerialKey<9>(3));
  for (char16_t const* const field : {u"Customer", u"Total"}) EXPECT_EQ(Get(order, field), "#20603");
  DBTransaction changes;
  EXPECT_EQ(Put(order, changes, u"Quantity", u"2"), 20603);
  EXPECT_EQ(order.Create(changes), 20603);
}

TEST(StandbySettings, HaveAMarkBehindEachField) {
  std::vector<unistring> fields;
  for (auto const& [text, count] : {std::pair(u"", 0u),
                                    {u"a", 0u},
                                    {u"\xE004", 0u},
                                    {u"\xE004"
                                     u"a",
                                     0u},
                                    {u"\xE004"
                                     u"a\xE004\xE004"
                                     u"b\xE004",
                                     3u}}) {
    DBFileUser::ParseStandbySettings(text, fields);
    EXPECT_EQ(fields.size(), count);
  }
  EXPECT_EQ(fields, (std::vector<unistring>{u"a", u"", u"b"}));
}

}  // namespace
}  // namespace Velmar
