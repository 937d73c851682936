#include <functional>
#include <utility>

#include "../files/SessionWith.h"
#include "SharedShop.h"
#include "vaultine/remote/RCLogin.h"

namespace Velmar {
namespace {

// Ann loses her host amid a step of her work, which is then refused. Once he is back her transaction has what it had before, and can be
// committed whole.
class LostAmidWorkTest : public SharedShop {
protected:
  struct User : DBFileUser {
    using DBFileUser::DBFileUser;
    DBError GetValue(std::uint16_t selector, DBCursor const* cursor, std::int16_t repetition,
                     DBData& value) override {
      if (whenAsked) std::exchange(whenAsked, nullptr)();
      return DBFileUser::GetValue(selector, cursor, repetition, value);
    }
    std::function<void()> whenAsked;  // for what is entered
  };

  void Open() {
    ASSERT_EQ(hers.OpenFileUser(ann, path, nullptr, {u"Ann", u"rose"}), 0);
    ASSERT_EQ(GetOrders(*ann), GetOrders(*file));
  }
  User& GetUser() const { return static_cast<User&>(*ann); }
  void LoseHost() {
    DBFile const& copy = *ann->GetMainFile();
    RCLogout::Call(RCConnectionPtr(copy.GetConnection()), ann->GetSessionID(), copy.GetRemoteSerialNumber());
    ann->GetHost()->TakeNews();
    EXPECT_FALSE(ann->HasFile());
  }
  void CommitWhenHostIsBack() {
    ASSERT_EQ(hers.ReconnectFile(*ann), 0);
    ASSERT_EQ(changes.RelockRecords(), 0);
    EXPECT_EQ(changes.Commit(), 0);
  }
  DBRecordCursor OrderOf(DBFileUser& user, std::uint64_t row) const {
    return DBRecordCursor(user, orders, HBSerialKey<9>(row));
  }

  SessionWith<User> hers;
  std::shared_ptr<DBFileUser> ann;
  DBTransaction changes{false};
};

// What follows from an import is calculated with the commit, or the next one.
TEST_F(LostAmidWorkTest, AnImportIsFollowed) {
  Open();
  DBRecordCursor order = OrderOf(*ann, 1);
  HBTempPosition fields(ann->GetTempFile());
  fields.Put(FieldOf(order, u"Quantity").GetKey(), nullptr, 0);
  ASSERT_TRUE(order.DeferDependencies(changes, fields, false));
  ASSERT_EQ(Put(order, changes, u"Quantity", u"5"), 0);
  LoseHost();
  EXPECT_EQ(changes.Commit(), kErrorHostLost);
  CommitWhenHostIsBack();
  EXPECT_EQ(GetOrders(*file)[0], "1 Ann 5 x 7 = 35");
}

TEST_F(LostAmidWorkTest, WhoHasChangedARecordIsEntered) {
  AddFields({{u"By", kDataText, DBField::kEnterVariable, 0, nullptr, 1, DBField::kModifierAccount}});
  Open();
  for (std::uint64_t const row : {1, 2}) {
    DBRecordCursor order = OrderOf(*ann, row);
    ASSERT_EQ(Put(order, changes, u"Quantity", u"5"), 0);
  }
  GetUser().whenAsked = [&] { LoseHost(); };
  EXPECT_EQ(changes.Commit(), kErrorHostLost);
  CommitWhenHostIsBack();
  for (std::uint64_t const row : {1, 2}) EXPECT_EQ(Get(OrderOf(*file, row), u"By"), "Ann") << row;
}

}  // namespace
}  // namespace Velmar
