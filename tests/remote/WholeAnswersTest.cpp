/*
 * Asks a fixed list of questions of a file while its host, login, account, disk or temporary file
 * goes away, and checks that no answer is cut short unnoticed. Each question gives a text: the
 * values or their count, or an error as # and its number. So a test gets the whole answer first,
 * arranges the failure, asks again, and takes only the same text or an error. BadNetwork stands
 * between guest and host, counts the bytes that pass, and acts at a given count. The last tests
 * check that nothing is deleted or stored on the strength of a partial answer.
 */
#include "../peers/BadNetwork.h"
#include "../support/FileFaults.h"
#include "Answers.h"
#include "DBExpressionEnv.h"
#include "DBExternalFunctions.h"
#include "DBQuery.h"
#include "DBRelatedSet.h"
#include "DBRelation.h"
#include "DBRequestSet.h"
#include "DBUserAccount.h"
#include "DBValueList.h"
#include "DBValueListIter.h"
#include "NetHostSession.h"
#include "SharedShop.h"
#include "vaultine/find/DBFinds.h"
#include "vaultine/remote/GuestIndex.h"
#include "vaultine/remote/NetGuestFile.h"
#include "vaultine/sql/Sql.h"

namespace Velmar {
namespace {

using Key = HBSerialKey<5>;

// Names are looked up in the file user that is asked, so the same question serves for the host's
// own file and for a guest's.
DBFieldSpec SpecOf(DBFileUser& file, char16_t const* table, char16_t const* name) {
  Key const key = TableOf(file, table);
  return DBFieldSpec(key, file.GetTableProxy(key).GetFieldCatalog().GetKeyByName(name));
}

// Calculates as if from the customer with the key 3. The status of the cursor is looked at first,
// so that a row set that failed is told as an error and not as the value of a formula without its
// record.
std::string Evaluate(DBFileUser& file, char16_t const* formula) {
  Key const table = TableOf(file, u"Customers");
  DBRecordCursor customer(file, table, HBSerialKey<9>(3));
  if (DBError const status = customer.GetRowSet()->GetStatus(); status != 0) return Show(status);
  DBExpressionEnv formulas(&file, table);
  formulas.SetCursors(&customer, nullptr);
  DBData answer;
  return Show(formulas.Evaluate(Text(unistring(formula)), answer), answer);
}
std::string ReadOrders(DBFileUser& file, DBRecordCursor order) {
  if (DBError const status = order.GetRowSet()->GetStatus(); status != 0) return Show(status);
  std::string quantities;
  while (order.GetNext()) {
    DBData value;
    DBFieldSpec const spec = SpecOf(file, u"Orders", u"Quantity");
    if (DBError const error = order.GetData(value, spec, DBField(file, spec)); error != 0) return Show(error);
    quantities += Show(0, value) + " ";
  }
  // GetNext returns false at the end, but also when the file has been closed meanwhile. Only the
  // owner of the records can tell these apart, so without this question a list cut short would
  // pass for a whole one.
  DBFileUser const& owner = order.GetRecordFileUser();
  return owner.IsOpen() ? quantities : Show(owner.WhyClosed());
}
std::string Sort(DBFileUser& file, char16_t const* field) {
  auto const set = DBResultSet::Create(file, TableOf(file, u"Orders"));
  DBSortSpec order;
  order.Add({DBSortSpec::Entry::kAscending, SpecOf(file, u"Orders", field)});
  DBError const error = set->Sort(order);
  return error == 0 ? ReadOrders(file, DBRecordCursor(set)) : Show(error);
}
// Gives the number of orders found, or the first error of all steps: each one is taken only while
// there is none before it. For Quantity >5 that is 1614 of 3000: the 230 full rounds of 0 to 12
// have seven such values each, and the ten orders left over have 6, 7, 8 and 9. With omits it is
// the other 1386.
std::string Find(DBFileUser& file, char16_t const* table, char16_t const* name, char16_t const* typed,
                 bool omits = false) {
  Key const orders = TableOf(file, u"Orders");
  auto const requests = DBRequestSet::Create(file, orders);
  DBTransaction asked;
  DBRequestCursor request(requests);
  DBError error = request.Create(asked);
  DBFieldSpec const spec = SpecOf(file, table, name);
  DBData value;
  static_cast<void>(value.SetAsText(unistring(typed), file.GetLocale()));
  if (error == 0) error = request.PutData(asked, value, spec, DBField(file, spec));
  if (error == 0 && omits) error = request.SetOmitState(asked, true);
  auto const found = DBResultSet::Create(file, orders);
  if (error == 0) error = found->Find(requests);
  return error == 0 ? std::to_string(found->GetRowIdList().GetCount()) : Show(error);
}
// Without a typed text it goes through the whole list, otherwise through the values that begin
// with it.
std::string ListValues(DBFileUser& file, char16_t const* name, char16_t const* typed = nullptr) {
  DBValueList const list(file, file.GetValueListCatalog().GetKeyByName(name));
  DBValueListIterPtr const values(list, DBRecordCursor(file, TableOf(file, u"Customers"), HBSerialKey<9>(3)),
                                  kDataText, file.GetLocale(), typed != nullptr);
  std::string texts;
  if (typed) values->FindSubset(Text(unistring(typed)), 5);
  for (DBData value; typed ? values->GetNextFullFromSubset(value) : values->GetNextFull(value);)
    texts += Show(0, value) + " ";
  // The loop ends in the same way after the last value and after a failure. Only the status tells
  // which it was.
  return values->GetStatus() == 0 ? texts : Show(values->GetStatus());
}
// The set is used only when there is no error. The whole answer is 300.
std::string CountRelated(DBFileUser& file) {
  DBError error;
  auto const set = DBRelatedSet::Create(DBRecordCursor(file, TableOf(file, u"Customers"), HBSerialKey<9>(3)),
                                        TableOf(file, u"Orders"), 0, &error);
  return error == 0 ? std::to_string(set->GetRowCount()) : Show(error);
}
// Goes from all customers to their orders. Each order has a customer, so the whole answer is 3000.
std::string Join(DBFileUser& file) {
  auto const set = DBResultSet::Create(file, TableOf(file, u"Orders"));
  DBError const error = DBQuery::FullJoin(DBRecordCursor(file, TableOf(file, u"Customers")), set);
  return error == 0 ? std::to_string(set->GetRowCount()) : Show(error);
}
std::string Summarize(DBFileUser& file, char16_t const* name) {
  auto const set = DBResultSet::Create(file, TableOf(file, u"Orders"));
  DBRecordCursor order(set);
  if (set->GetStatus() != 0) return Show(set->GetStatus());
  // A summary is read from a record of its set. Without a first record the answer is empty, unless
  // the file has been closed, which must be told.
  if (!order.GetNext()) return file.IsOpen() ? "" : Show(file.WhyClosed());
  DBFieldSpec const spec = SpecOf(file, u"Orders", name);
  DBData value;
  return Show(order.GetData(value, spec, DBField(file, spec)), value);
}

// The function is a plain pointer, so the lambdas in the list can't capture anything and get all
// they need from the file.
struct Question {
  char const* name;
  std::string (*ask)(DBFileUser& file);
};
// The text must be a literal: it serves as the name in messages, and joined to u"" as the UTF-16
// text of the statement.
#define STATEMENT(text)                                          \
  {                                                              \
    text, [](DBFileUser& file) { return Query(file, u"" text); } \
  }
#define FORMULA(text)                                               \
  {                                                                 \
    text, [](DBFileUser& file) { return Evaluate(file, u"" text); } \
  }
// The order matters to OrTheLoginEnds, which pairs questions and endings by their position. With
// 28 questions and seven endings each ending comes four times.
Question const kQuestions[] = {
    {"all records",
     [](DBFileUser& file) { return ReadOrders(file, DBRecordCursor(file, TableOf(file, u"Orders"))); }},
    {"an order", [](DBFileUser& file) { return Sort(file, u"Quantity"); }},
    {"a find", [](DBFileUser& file) { return Find(file, u"Orders", u"Quantity", u">5"); }},
    {"a find by formula", [](DBFileUser& file) { return Find(file, u"Orders", u"Half", u">3"); }},
    {"a find by related records", [](DBFileUser& file) { return Find(file, u"Customers", u"Name", u"C3"); }},
    {"what is omitted", [](DBFileUser& file) { return Find(file, u"Orders", u"Quantity", u">5", true); }},
    {"values", [](DBFileUser& file) { return ListValues(file, u"Quantities"); }},
    {"values in the order of others", [](DBFileUser& file) { return ListValues(file, u"By customers"); }},
    {"values of related records", [](DBFileUser& file) { return ListValues(file, u"Related"); }},
    {"values that begin with a text", [](DBFileUser& file) { return ListValues(file, u"Quantities", u"1"); }},
    {"related records", CountRelated},
    {"records that are related to any", Join},
    {"a summary", [](DBFileUser& file) { return Summarize(file, u"Ordered"); }},
    {"a list of all values", [](DBFileUser& file) { return Summarize(file, u"Listed"); }},
    FORMULA("Sum(Orders::Quantity)"),
    FORMULA("List(Orders::Quantity)"),
    FORMULA("Last(Orders::Quantity)"),
    FORMULA("GetNthRecord(Orders::Quantity; 20)"),
    FORMULA("Lookup(Orders::Quantity; 7)"),
    FORMULA("IsEmpty(Orders::Quantity)"),
    FORMULA("Turnover"),
    FORMULA("Get(totalRecordCount)"),
    FORMULA("ExecuteSQL(\"SELECT SUM(Quantity) FROM Orders\"; \"\"; \"\")"),
    STATEMENT("SELECT COUNT(*) FROM Orders"),
    STATEMENT("SELECT Quantity FROM Orders WHERE Quantity > 5 ORDER BY Quantity"),
    STATEMENT("SELECT Customer, COUNT(*), SUM(Half) FROM Orders GROUP BY Customer"),
    STATEMENT(
        "SELECT Name FROM Customers WHERE Name NOT IN (SELECT Customer FROM Orders WHERE Quantity = 12)"),
    STATEMENT("SELECT COUNT(*) FROM Customers LEFT JOIN Orders ON Name = Customer"),
};

// Whatever somebody asks, and whenever what he asks goes away: he gets the whole answer or hears why there is none.
class WholeAnswersTest : public Shared<Shop> {
protected:
  // The tests count on 300 orders for each customer, so the first number must be divisible by the
  // second.
  static constexpr int kOrders = 3000, kCustomers = 10;
  void SetUp() override {
    InstallFinds();
    VQL::InstallSql();
    Shared::SetUp();
    // The orders of the shop make way for a table of the same name with other fields.
    ASSERT_EQ(Query(*file, u"DROP TABLE Orders"), "");
    for (char16_t const* const statement :
         {u"CREATE TABLE Orders (Customer VARCHAR, Quantity INT, Note VARCHAR)",
          u"CREATE TABLE Customers (Name VARCHAR)"})
      ASSERT_EQ(Query(*file, statement), "");
    DBTransaction changes;
    // Helpers such as AddFields get no table, and work on the one in this member. So it changes
    // below with the table that is being filled or extended, and names Customers when SetUp is
    // done.
    orders = TableOf(*file, u"Orders");
    for (int i = 0; i < kOrders; ++i) {
      DBRecordCursor order(*file, orders);
      ASSERT_EQ(order.Create(changes), 0);
      ASSERT_EQ(Put(order, changes, u"Customer", unistring::FromASCII("C" + std::to_string(i % kCustomers))),
                0);
      // Order 25, for example, is of C5 and has the quantity 12. As 10 and 13 have no common
      // divisor, each customer gets all quantities from 0 to 12. So the question for customers
      // without an order of 12 has no names in its whole answer, and any name there would come
      // from a subselect cut short.
      ASSERT_EQ(Put(order, changes, u"Quantity", unistring::FromASCII(std::to_string(i % 13))), 0);
    }
    orders = TableOf(*file, u"Customers");
    for (int i = 0; i < kCustomers; ++i) {
      DBRecordCursor customer(*file, orders);
      ASSERT_EQ(customer.Create(changes), 0);
      ASSERT_EQ(Put(customer, changes, u"Name", unistring::FromASCII("C" + std::to_string(i))), 0);
    }
    ASSERT_EQ(changes.Commit(), 0);
    // The relation comes before the field Turnover, whose formula reaches the orders through it.
    Relate(*file);
    orders = Key(file->GetTableCatalog().GetKeyByName(u"Orders"));
    AddFields({{u"Half", kDataNumber, DBField::kUnstored, 0, u"Quantity / 2"}});
    AddTotal(u"Ordered", u"Quantity");
    AddTotal(u"Listed", u"Quantity", DBField::SummaryDef::kList);
    orders = Key(file->GetTableCatalog().GetKeyByName(u"Customers"));
    AddFields({{u"Turnover", kDataNumber, DBField::kUnstored, 0, u"Sum(Orders::Quantity)"}});
    // The last value tells whether the list has a second field, the customer, by which its
    // quantities are sorted.
    for (auto const& [name, options, hasOther] : {std::tuple(u"Quantities", 0, false),
                                                  {u"By customers", int{DBValueList::kSortBySecondary}, true},
                                                  {u"Related", int{DBValueList::kOnlyRelated}, false}}) {
      DBValueList list(*file, KUnknown);
      ASSERT_EQ(list.Create(), 0);
      ASSERT_EQ(list.SetName(name), 0);
      list.SetType(DBValueList::kFieldValues);
      list.SetPrimaryFieldSpec(SpecOf(*file, u"Orders", u"Quantity"));
      if (hasOther) list.SetSecondaryFieldSpec(SpecOf(*file, u"Orders", u"Customer"));
      list.SetOptions(static_cast<std::uint16_t>(options));
      // Which values are related depends on where one stands, so this list needs the table to
      // start from.
      if (options & DBValueList::kOnlyRelated) list.SetStartTable(TableOf(*file, u"Customers"));
      ASSERT_EQ(list.Commit(), 0);
    }
  }
  // Opens the shop through the port of the bad network, so that its bytes are counted. It replaces
  // the path of the fixture, and a later OpenFileUser with that path would go the same way. A
  // failure is only noted here, as a function that returns something can't use ASSERT, so callers
  // check the pointer.
  std::shared_ptr<DBFileUser> OpenBy(BadNetwork const& way, DBSession& session) {
    RCNetAddress around(u"127.0.0.1");
    around.SetPort(static_cast<std::uint16_t>(way.GetPort()));
    MakePathFromNetAddress(path, around, u"Shop");
    std::shared_ptr<DBFileUser> remote;
    EXPECT_EQ(session.OpenFileUser(remote, path), 0);
    return remote;
  }
  void Relate(DBFileUser& in) {
    DBSchema schema(in);
    ASSERT_EQ(schema.Open(), 0);
    ASSERT_EQ(schema.GetRelationCatalog().Open(), 0);
    DBRelation relation(schema.GetRelationCatalog(), KUnknown);
    ASSERT_EQ(relation.Create(), 0);
    ASSERT_EQ(relation.SetTables(TableOf(in, u"Customers"), TableOf(in, u"Orders")), 0);
    // An order belongs to the customer whose Name equals its Customer.
    relation.AddJoinPredicate(DBJoinPred(DBJoinPred::kJoinEqual,
                                         Key(SpecOf(in, u"Customers", u"Name").GetFieldKey()),
                                         Key(SpecOf(in, u"Orders", u"Customer").GetFieldKey())));
    // The relation is committed into the schema first, and then the schema as a whole.
    ASSERT_EQ(relation.Commit(), 0);
    ASSERT_EQ(schema.Commit(), 0);
  }
};

TEST_F(WholeAnswersTest, OrTheHostIsLost) {
  constexpr int kMoments = 3;
  for (Question const& question : kQuestions) {
    std::string whole;
    // Moment 0 asks undisturbed, and keeps the whole answer and the number of its bytes. The
    // others set the end within as many bytes: for 900 they lie 1, 301 and 601 bytes behind the
    // start.
    for (long moment = 0, bytes = 0; moment <= kMoments; ++moment) {
      BadNetwork way(address.GetPort());
      // A new session for each moment, so that no answer comes from what an earlier one has read.
      DBSession hers;
      std::shared_ptr<DBFileUser> const remote = OpenBy(way, hers);
      ASSERT_TRUE(remote);
      // Finding the table comes before the count, so that its bytes aren't taken for a part of the
      // question.
      ASSERT_FALSE(TableOf(*remote, u"Orders").IsEmpty());
      long const before = way.bytes;
      if (moment > 0) way.last = before + 1 + bytes * (moment - 1) / kMoments;
      std::string const answer = question.ask(*remote);
      if (moment == 0) {
        whole = answer;
        bytes = way.bytes - before;
        EXPECT_NE(answer.substr(0, 1), "#") << question.name;
      } else if (answer != whole) {
        // An answer may still be whole if the end came too late to matter. Any other must be this
        // very error.
        EXPECT_EQ(answer, "#20603") << question.name << ", " << moment;
      }
      way.last = 1;  // nobody says farewell to a host that is gone
    }
  }
}

// Somebody has related records before him, and asks whether there are others by now.
TEST_F(WholeAnswersTest, WhatWasThereStaysWithoutTheHost) {
  BadNetwork way(address.GetPort());
  DBSession hers;
  std::shared_ptr<DBFileUser> const remote = OpenBy(way, hers);
  ASSERT_TRUE(remote);
  auto const set =
      DBRelatedSet::Create(DBRecordCursor(*remote, TableOf(*remote, u"Customers"), HBSerialKey<9>(3)),
                           TableOf(*remote, u"Orders"));
  EXPECT_EQ(set->GetRowCount(), kOrders / kCustomers);
  // Some of the related records go away at the host, so the guest has a reason to ask again.
  ASSERT_EQ(Query(*file, u"DELETE FROM Orders WHERE Quantity = 1"), "");
  remote->GetHost()->TakeNews();
  // The news of the change has come through, and the next exchange fails. The set must keep its
  // 300 rows then, and neither become empty nor lose a part.
  way.last = way.bytes + 1;
  EXPECT_EQ(set->Refresh(), kErrorHostLost);
  EXPECT_EQ(set->GetRowCount(), kOrders / kCustomers);
}

// While he asks: the host lets him go, or an administrator takes his account away. Later it is there again for the next one. It
// happens when his question goes out, or when he has heard a part of the answer.
TEST_F(WholeAnswersTest, OrTheLoginEnds) {
  auto const setEnabled = [&](bool isEnabled) {
    DBUserAccount ann(*file, u"Ann");
    EXPECT_EQ(ann.Open(), 0);
    ann.SetEnabled(isEnabled);
    EXPECT_EQ(ann.Commit(), 0);
  };
  auto const remove = [&] {
    DBUserAccount ann(*file, u"Ann");
    EXPECT_EQ(ann.Open(), 0);
    EXPECT_EQ(ann.Delete(), 0);
  };
  auto const changePassword = [&] {
    DBUserAccount ann(*file, u"Ann");
    EXPECT_EQ(ann.Open(), 0);
    EXPECT_EQ(ann.SetPassword(u"lily", false), 0);
    EXPECT_EQ(ann.Commit(), 0);
  };
  // Puts out all guests of the file, which here is the one who asks.
  auto const letGo = [&] {
    GuestIndex& guests = DBSession::GetNetHostSession(false)->GetIndex();
    for (auto const& guest : guests.GetGuests(file->GetSerialNumber())) guests.Remove(guest->GetId(), true);
  };
  struct Ending {
    char const* name;
    std::function<void()> happen;
    long behind;  // so many bytes
  } const endings[] = {
      {"let go at once", letGo, 1},
      {"disabled amid it", [&] { setEnabled(false); }, 1500},
      {"disabled at once", [&] { setEnabled(false); }, 1},
      {"let go amid it", letGo, 1500},
      {"deleted at once", remove, 1},
      {"a new password amid it", changePassword, 1500},
      {"deleted amid it", remove, 1500},
  };
  std::size_t number = 0;
  int lost = 0;
  for (Question const& question : kQuestions) {
    Ending const& ending = endings[number++ % std::size(endings)];
    // The whole answer comes from the host's own file, which none of the endings touches. It must
    // be no error itself, or the comparison below would prove nothing.
    std::string const whole = question.ask(*file);
    EXPECT_NE(whole.substr(0, 1), "#") << question.name;
    BadNetwork way(address.GetPort());
    // She logs in as Ann, since the endings that change an account change hers.
    DBSession hers(DBAuthenticationInfo(u"Ann", u"rose"));
    std::shared_ptr<DBFileUser> const remote = OpenBy(way, hers);
    ASSERT_TRUE(remote);
    ASSERT_FALSE(TableOf(*remote, u"Orders").IsEmpty());
    // What is to happen is set before the moment, as the moment may come with the next bytes.
    way.then = ending.happen;
    way.thenAt = way.bytes + ending.behind;
    std::string const answer = question.ask(*remote);
    // An ending that hasn't come by now must not happen later, when the account is made anew or
    // the file is closed.
    way.thenAt = 0;
    EXPECT_TRUE(answer == whole || answer[0] == '#')
        << question.name << ", " << ending.name << ": " << answer;
    lost += answer != whole;
    // Ann may be disabled, have another password or be gone. She is deleted if she is still there
    // and added again, so that the next question finds her as at the start.
    if (DBUserAccount(*file, u"Ann").Exists()) remove();
    AddAccount(*file, u"Ann", u"rose", DBPrivileges::KDataEntry());
  }
  // If every question had been answered in whole, no ending would have come in time, and the test
  // would have shown nothing.
  EXPECT_GT(lost, 0);
}

// Somebody who works at the host has lost his account before he asks, and may have heard of it or not.
TEST_F(WholeAnswersTest, OrTheAccountIsGone) {
  UniversalPath const place = file->GetUniversalPath();
  for (bool const hears : {false, true}) {
    for (Question const& question : kQuestions) {
      std::string const whole = question.ask(*file);
      DBSession hers;
      std::shared_ptr<DBFileUser> mine;
      // The file is opened by its own path, without the network, and before the account is
      // deleted. So the login is one that was good when it began.
      ASSERT_EQ(hers.OpenFileUser(mine, place, nullptr, {u"Ann", u"rose"}), 0);
      DBUserAccount ann(*file, u"Ann");
      ASSERT_EQ(ann.Open(), 0);
      ASSERT_EQ(ann.Delete(), 0);
      // In the second round the session learns of the deletion before it asks. In the first it has
      // to find out by itself, or may still answer in whole.
      if (hears) hers.ProcessNotifications();
      std::string const answer = question.ask(*mine);
      EXPECT_TRUE(answer == whole || answer[0] == '#') << question.name << ", " << hears << ": " << answer;
      AddAccount(*file, u"Ann", u"rose", DBPrivileges::KDataEntry());
    }
  }
}

TEST_F(WholeAnswersTest, OrTheDiskFails) {
  UniversalPath const place = file->GetUniversalPath();
  ASSERT_EQ(file->SetShareable(false), 0);
  // The fixture lets go of the file, so that each round below opens it anew and has to read from
  // the disk.
  ASSERT_EQ(session.CloseFileUser(file), 0);
  for (Question const& question : kQuestions) {
    std::string whole;
    // With 0 nothing fails, which gives the whole answer. The others let reading fail early or
    // later on.
    for (int const reading : {0, 1, 5, 15}) {
      DBSession own;
      std::shared_ptr<DBFileUser> mine;
      ASSERT_EQ(own.OpenFileUser(mine, place), 0);
      // Declared after the session and the file user, so it is gone before they are closed.
      FileFaults faults;
      if (reading > 0) faults.Fail(FileFaults::kRead, reading, EIO, true);
      std::string const answer = question.ask(*mine);
      if (reading == 0) whole = answer;
      EXPECT_TRUE(answer == whole || answer[0] == '#') << question.name << ", " << reading << ": " << answer;
    }
  }
}

// The disk was full, say: then all lists that lie there read as empty.
TEST_F(WholeAnswersTest, OrTheTemporaryFileIsLost) {
  UniversalPath const place = file->GetUniversalPath();
  for (Question const& question : kQuestions) {
    DBSession own;
    std::shared_ptr<DBFileUser> mine;
    ASSERT_EQ(own.OpenFileUser(mine, place), 0);
    // Asked first while the temporary file is still good. The same file user asks again after it
    // is lost, and may have lists there from the first time.
    std::string const whole = question.ask(*mine);
    mine->GetTempFile()->ForceClose(kErrorReadWrite);
    std::string const answer = question.ask(*mine);
    // An empty answer would fail here, unless the whole one is empty too.
    EXPECT_TRUE(answer == whole || answer == "#20409") << question.name << " answers " << answer;
  }
}

// Nor does a record go without those that go with it, when the file is a guest's and lost amid the answers of his host.
TEST_F(WholeAnswersTest, OrNothingIsDeleted) {
  DBSchema schema(*file);
  ASSERT_EQ(schema.Open(), 0);
  ASSERT_EQ(schema.GetRelationCatalog().Open(), 0);
  DBRelation relation(schema.GetRelationCatalog(), KUnknown);
  bool isLeft = true;
  ASSERT_TRUE(relation.SetAtFirst(TableOf(*file, u"Customers"), TableOf(*file, u"Orders"), isLeft));
  ASSERT_EQ(relation.Open(), 0);
  // The option belongs to one side of the relation, and isLeft names the same side as in
  // SetAtFirst above.
  relation.SetOption(DBRelation::kCascadeDeletes, isLeft, true);
  ASSERT_EQ(relation.Commit(), 0);
  ASSERT_EQ(schema.Commit(), 0);
  bool isLost = true;
  // The loss comes 100 bytes later each time, until it is too late to hinder the deletion. So it
  // strikes all along the exchange, however long that is.
  for (long moment = 1; isLost; moment += 100) {
    BadNetwork way(address.GetPort());
    DBSession hers;
    std::shared_ptr<DBFileUser> const remote = OpenBy(way, hers);
    ASSERT_TRUE(remote);
    DBRecordCursor customer(*remote, TableOf(*remote, u"Customers"), HBSerialKey<9>(3));
    // The customer is read before the loss is arranged, so that it falls into the deletion.
    ASSERT_TRUE(customer.RowExists());
    way.then = [&] { remote->GetTempFile()->ForceClose(kErrorDiskFull); };
    way.thenAt = way.bytes + moment;
    DBTransaction changes;
    isLost = customer.Delete(changes) != 0;
    way.thenAt = 0;
    // Either nothing is in the transaction, or the customer and all his 300 orders, which makes
    // 301. It is never committed, so the next round finds the same records.
    EXPECT_EQ(changes.GetRowCount(), isLost ? 0 : 1 + kOrders / kCustomers) << moment;
  }
}

// Many of them are stored for the next one who asks, in a file that may fail like any other.
TEST_F(WholeAnswersTest, RelatedRecordsAreNotMissingWhenTheirListIsDamaged) {
  // All orders now go to C3, the fourth customer, whose key is 4. That makes his list 3000 rows
  // long.
  ASSERT_EQ(Query(*file, u"UPDATE Orders SET Customer = 'C3'"), "");
  auto const ask = [&] {
    return DBRelatedSet::Create(DBRecordCursor(*file, TableOf(*file, u"Customers"), HBSerialKey<9>(4)),
                                TableOf(*file, u"Orders"));
  };
  // The path tells where the list of the set lies in the temporary file. It hides the path of the
  // fixture here.
  HBKey<40> path(ask()->GetKeyPath());
  EXPECT_EQ(ask()->GetRowCount(), kOrders);
  path.Append(KItems);
  HBPosition rows(file->GetTempFile(), path);
  // Writes over one part in the middle of the stored list. The length is given because the bytes
  // begin with zeros, at which a text would end.
  rows.Put(HBSerialKey<9>(64), "\0\0\1", 3);
  // A set made from the damaged list must say so, and not just count fewer rows.
  EXPECT_EQ(ask()->GetStatus(), kErrorReadWrite);
}

// What a new record gets by itself is never made of nothing in place of what can't be read.
TEST_F(WholeAnswersTest, OrNobodyStoresWhatIsMadeOfThem) {
  orders = TableOf(*file, u"Customers");
  std::uint32_t const entered = DBField::kEnterCalculation | DBField::kAlwaysEvaluate;
  AddFields({{u"Total", kDataNumber, entered, 0, u"Sum(Orders::Quantity)"}});
  // Once at the host itself, and once as a guest over the network.
  for (UniversalPath const& from : {file->GetUniversalPath(), path}) {
    DBSession own;
    std::shared_ptr<DBFileUser> mine;
    ASSERT_EQ(own.OpenFileUser(mine, from), 0);
    mine->GetTempFile()->ForceClose(kErrorDiskFull);
    DBTransaction changes;
    // Total is calculated when the record is made. Without the lists of the temporary file there
    // is no sum, so there must be no record either.
    EXPECT_EQ(DBRecordCursor(*mine, orders).Create(changes), kErrorReadWrite);
  }
}

// A disk may fail for one record alone, which would be left out like those that are refused.
TEST_F(WholeAnswersTest, OrAStatementChangesNoRecord) {
  // Static, so that the function can count without capturing anything.
  static int calls;
  auto const read = [](short, DBExpressionEnv const&, DBDataVect const&, DBData&) -> short {
    // Only the third call fails. Those before and after it succeed, as with a disk that has one
    // bad place.
    return ++calls == 3 ? kErrorReadWrite : 0;
  };
  QuadChar const reads("Read");
  ASSERT_EQ(DBExternalFunctions::RegisterExternalFunction(reads, 1, u"ReadDisk", u"ReadDisk ( text )", {}, 1,
                                                          1, 0, read),
            0);
  orders = TableOf(*file, u"Customers");
  // Total is calculated again whenever the Name changes, so the UPDATE below calls the function
  // for its records.
  std::uint32_t const entered = DBField::kEnterCalculation | DBField::kReplaceExisting;
  AddFields({{u"Total", kDataNumber, entered, 0, u"ReadDisk ( Name )"}});
  // Counting starts here, since adding the field may have called the function for the customers
  // already there.
  calls = 0;
  EXPECT_EQ(Query(*file, u"UPDATE Customers SET Name = 'Ann'"), "#20409");
  // Those changed before the third call are taken back too, so none of the ten has the new name.
  EXPECT_EQ(Query(*file, u"SELECT COUNT(*) FROM Customers WHERE Name = 'Ann'"), "0");
  // The registration isn't bound to the file, and would otherwise last into other tests.
  DBExternalFunctions::UnRegisterExternalFunction(reads, 1);
}

}  // namespace
}  // namespace Velmar
