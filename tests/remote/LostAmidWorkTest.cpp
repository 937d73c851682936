/*
 * Takes the host from a guest at chosen moments of a commit, an SQL statement or the making of a
 * related record, and checks that the step is refused with kErrorHostLost while her earlier
 * changes survive. The fixture's User has hooks by which a test calls LoseHost from within the
 * engine's own work. CommitWhenHostIsBack then reconnects, locks the records again and commits,
 * and the host's orders show what was kept. The last test goes through a faulty network instead
 * and cuts the line after a growing number of bytes.
 */
#include <functional>
#include <utility>

#include "../files/SessionWith.h"
#include "../peers/BadNetwork.h"
#include "DBRelatedSet.h"
#include "DBRelation.h"
#include "SharedShop.h"
#include "VQLParserDriver.h"
#include "VQLQuery.h"
#include "support/Task.h"
#include "vaultine/find/DBFinds.h"
#include "vaultine/remote/RCLogin.h"
#include "vaultine/sql/Sql.h"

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
      // The hook is emptied before it runs, so it strikes once, even if losing the host leads back
      // here.
      if (whenAsked) std::exchange(whenAsked, nullptr)();
      return DBFileUser::GetValue(selector, cursor, repetition, value);
    }
    void OnDataChange(std::uint32_t, DBTableProxy&, HBSerialKey<9> const* row,
                      DBFieldSpec const* field) override {
      if (whenTold && field && row && row->GetValue() == changedRow) std::exchange(whenTold, nullptr)();
    }
    std::function<void()> whenAsked;  // for what is entered
    std::function<void()> whenTold;   // of a value of this record
    std::uint64_t changedRow = 1;
  };

  void Open() {
    ASSERT_EQ(hers.OpenFileUser(ann, path, nullptr, {u"Ann", u"rose"}), 0);
    ASSERT_EQ(GetOrders(*ann), GetOrders(*file));
  }
  User& GetUser() const { return static_cast<User&>(*ann); }
  void LoseHost() {
    DBFile const& copy = *ann->GetMainFile();
    // The host is told to end her session without her own object knowing of it; TakeNews then lets
    // her find out that she has been put out.
    RCLogout::Call(RCConnectionPtr(copy.GetConnection()), ann->GetSessionID(), copy.GetRemoteSerialNumber());
    ann->GetHost()->TakeNews();
    EXPECT_FALSE(ann->HasFile());
  }
  void CommitWhenHostIsBack() {
    // The order matters: locks can only be had from a host she is logged in to, and a commit is
    // refused while the records are locked for her former login.
    ASSERT_EQ(hers.ReconnectFile(*ann), 0);
    ASSERT_EQ(changes.RelockRecords(), 0);
    EXPECT_EQ(changes.Commit(), 0);
  }
  // Orders to others of the same customer, which may be made by the relationship.
  HBSerialKey<5> RelateCustomers() {
    HBSerialKey<5> const others = AddOccurrence(u"Others");
    DBSchema schema(*file);
    EXPECT_EQ(schema.GetRelationCatalog().Open(), 0);
    DBRelation relation(schema.GetRelationCatalog(), KUnknown);
    EXPECT_EQ(relation.Create(), 0);
    EXPECT_EQ(relation.SetTables(file->GetTableAliasCatalog().GetFirstTableAliasKey(orders), others), 0);
    HBSerialKey<5> const customer(FieldOf(DBRecordCursor(*file, orders), u"Customer").GetKey());
    // Both sides name the same field, since both occurrences are of the one table: an order is
    // related to all orders with its customer.
    relation.AddJoinPredicate(DBJoinPred(DBJoinPred::kJoinEqual, customer, customer));
    relation.SetOption(DBRelation::kCreateRelated, true, true);
    EXPECT_EQ(relation.Commit(), 0);
    EXPECT_EQ(schema.Commit(), 0);
    return others;
  }
  DBRecordCursor OrderOf(DBFileUser& user, std::uint64_t row) const {
    return DBRecordCursor(user, orders, HBSerialKey<9>(row));
  }
  DBError Run(char16_t const* statement) {
    VQL::VQLParserDriver driver(statement, *ann);
    if (DBError const error = driver.ParseQuery(); error != 0) return error;
    Task task(0, Task::kCancellable, 0, 0);
    return driver.TakeQuery()->Execute(changes, task);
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
  // Names the field whose dependents are to wait, so Total isn't calculated when Quantity is put.
  // The refused commit must not forget that: 5 x 7 = 35 has to come from the later one.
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
  // Two records, because the loss strikes at the first value that is entered; the later commit
  // must enter her name in both.
  for (std::uint64_t const row : {1, 2}) {
    DBRecordCursor order = OrderOf(*ann, row);
    ASSERT_EQ(Put(order, changes, u"Quantity", u"5"), 0);
  }
  GetUser().whenAsked = [&] { LoseHost(); };
  EXPECT_EQ(changes.Commit(), kErrorHostLost);
  CommitWhenHostIsBack();
  for (std::uint64_t const row : {1, 2}) EXPECT_EQ(Get(OrderOf(*file, row), u"By"), "Ann") << row;
}

// Also what she has seen calculated meanwhile.
TEST_F(LostAmidWorkTest, AStatementLeavesNothingOfItself) {
  InstallFinds();
  VQL::InstallSql();
  AddFields({{u"Note", kDataText},
             {u"Rate", kDataNumber, DBField::kGlobal},
             {u"Twice", kDataNumber, DBField::kGlobal, 0, u"Rate * 2"}});
  Open();
  unistring const longer(2000, u'n');
  struct Case {
    char16_t const* field;  // that she had changed before
    unistring value;
    char16_t const* statement;
    char const* order;
  };
  Case const cases[] = {
      {u"Quantity", u"4", u"UPDATE Orders SET Quantity = 9, Price = 10 WHERE Number = 1", "1 Ann 4 x 7 = 28"},
      {u"Customer", u"Cleo", u"UPDATE Orders SET Quantity = 9, Price = 10 WHERE Number = 1",
       "1 Cleo 4 x 7 = 28"},
      {u"Note", longer, u"UPDATE Orders SET Note = 'x', Price = 10 WHERE Number = 1", "1 Cleo 4 x 7 = 28"},
      {u"Rate", u"3", u"UPDATE Orders SET Rate = 8, Price = 10 WHERE Number = 1", "1 Cleo 4 x 7 = 28"},
  };
  // The cases build on each other, as each ends with a commit: Quantity 4 from the first still
  // gives 4 x 7 = 28 in the last. A price of 10 or a quantity of 9 would show a remnant of the
  // statement.
  for (Case const& one : cases) {
    SCOPED_TRACE(unistring(one.statement).ToUTF8());
    DBRecordCursor order = OrderOf(*ann, 1);
    ASSERT_EQ(order.OpenRow(changes), 0);
    ASSERT_EQ(Put(order, changes, one.field, one.value), 0);
    GetUser().whenTold = [&] {
      // Has Total calculated from what the statement has put so far, which must be forgotten with
      // it.
      Get(OrderOf(*ann, 1), u"Total");
      LoseHost();
    };
    EXPECT_EQ(Run(one.statement), kErrorHostLost);
    ASSERT_EQ(hers.ReconnectFile(*ann), 0);
    EXPECT_TRUE(Get(OrderOf(*ann, 1), one.field) == one.value.ToUTF8());
    CommitWhenHostIsBack();
    EXPECT_EQ(GetOrders(*file)[0], one.order);
  }
  EXPECT_TRUE(Get(OrderOf(*file, 1), u"Note") == longer.ToUTF8());
  // From her own 3, not from the 8 of the statement, which would give 16.
  EXPECT_EQ(Get(OrderOf(*ann, 1), u"Twice"), "6");
}

// It can't read any more what they had, and must not put back nothing.
TEST_F(LostAmidWorkTest, AStatementLeavesTheRecordsBehindTheLoss) {
  InstallFinds();
  VQL::InstallSql();
  Open();
  for (std::uint64_t const row : {1, 2}) {
    DBRecordCursor order = OrderOf(*ann, row);
    ASSERT_EQ(Put(order, changes, u"Quantity", u"5"), 0);
  }
  // Strikes when record 1 is changed. Its former 5 has to return, and record 2 must keep its own:
  // 5 x 1.5 = 7.5.
  GetUser().whenTold = [&] { LoseHost(); };
  EXPECT_EQ(Run(u"UPDATE Orders SET Quantity = 9"), kErrorHostLost);
  CommitWhenHostIsBack();
  EXPECT_EQ(GetOrders(*file), (Orders{"1 Ann 5 x 7 = 35", "2 Ben 5 x 1.5 = 7.5"}));
}

// A new one would have been related to hers by the value that both get.
TEST_F(LostAmidWorkTest, ARefusedRelatedRecordLeavesNoValue) {
  InstallFinds();
  AddOrder(u"", u"1", u"1");
  HBSerialKey<5> const others = RelateCustomers();
  HBSerialKey<5> const origin = file->GetTableAliasCatalog().GetFirstTableAliasKey(orders);
  Open();
  DBRecordCursor order = OrderOf(*ann, 3);
  ASSERT_EQ(Put(order, changes, u"Quantity", u"5"), 0);
  DBRecordCursor made(DBRelatedSet::Create(DBRecordCursor(*ann, origin, HBSerialKey<9>(3)), others));
  // Stands behind the last related record, where putting a value makes a new one.
  made.GetEnd();
  // Order 3 has no customer yet and would get Zoe along with the new record. Afterwards it still
  // has none, hence the two spaces in the expected line, and there is no fourth order.
  GetUser().changedRow = 3;
  GetUser().whenTold = [&] { LoseHost(); };
  DBField const customer = FieldOf(made, u"Customer");
  DBData value;
  ASSERT_EQ(value.SetAsText(u"Zoe", Locale()), 0);
  EXPECT_EQ(made.PutData(changes, value, DBFieldSpec(others, customer.GetKey()), customer), kErrorHostLost);
  CommitWhenHostIsBack();
  EXPECT_EQ(GetOrders(*file), (Orders{"1 Ann 3 x 7 = 21", "2 Ben 2 x 1.5 = 3", "3  5 x 1 = 5"}));
}

// Rather than that she may not do it, or that the relationship doesn't allow it.
TEST_F(LostAmidWorkTest, SheHearsOfTheLossWhereverTheLineBreaks) {
  constexpr int kMoments = 20;
  InstallFinds();
  VQL::InstallSql();
  HBSerialKey<5> const others = RelateCustomers();
  HBSerialKey<5> const origin = file->GetTableAliasCatalog().GetFirstTableAliasKey(orders);
  std::function<DBError()> const steps[] = {
      [&] { return Run(u"UPDATE Orders SET Quantity = 9 WHERE Customer = 'Ben'"); },
      [&] { return Run(u"UPDATE Orders SET Price = 1 WHERE Number IN (SELECT Number FROM Others)"); },
      [&] {
        DBError error;
        auto const set =
            DBRelatedSet::Create(DBRecordCursor(*ann, origin, HBSerialKey<9>(1)), others, 0, &error);
        if (error != 0) return error;
        DBRecordCursor made(set);
        made.GetEnd();
        return Put(made, changes, u"Quantity", u"5");
      }};
  BadNetwork way(address.GetPort());
  RCNetAddress around(u"127.0.0.1");
  around.SetPort(static_cast<std::uint16_t>(way.GetPort()));
  MakePathFromNetAddress(path, around, u"Shop");
  for (auto const& step : steps) {
    for (long moment = 0, bytes = 0; moment <= kMoments; ++moment) {
      SCOPED_TRACE(testing::Message() << &step - steps << " at " << moment);
      ASSERT_EQ(hers.OpenFileUser(ann, path, nullptr, {u"Ann", u"rose"}), 0);
      long const before = way.bytes;
      // Moment 0 runs undisturbed and measures the step. If that took 2000 bytes, moment 1 sets
      // the end 1 byte further on, moment 2 101 bytes and moment 20 1901, so the cuts are spread
      // over the whole step.
      if (moment > 0) way.last = before + 1 + bytes * (moment - 1) / kMoments;
      DBError const error = step();
      if (moment == 0) bytes = way.bytes - before;
      // A cut that comes late may find the step already done, so success counts too; any other
      // error would hide the loss.
      EXPECT_TRUE(error == 0 || (moment > 0 && error == kErrorHostLost)) << error.GetCode();
      way.last = 1;  // nobody says farewell to a host that is gone
      changes.Abort();
      ASSERT_EQ(hers.CloseFileUser(ann), 0);
      way.last = 0;
    }
  }
}

}  // namespace
}  // namespace Velmar
