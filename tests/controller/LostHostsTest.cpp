/*
 * Asks twelve kinds of things of a shared file whose host gets killed, and expects the same error
 * from each instead of a shortened or empty answer. A door is a function that takes the open file
 * and gives its result as text, or an error as text that begins with #, so that reading, finding,
 * editing and SQL can be tested alike. The host fills the file and shares it. One guest process
 * for each door calls it once, reports on the board, and calls again until the answer changes.
 */
#include <thread>

#include "../remote/Answers.h"
#include "../support/Sanitized.h"
#include "DBExpressionEnv.h"
#include "DBFind.h"
#include "DBRelation.h"
#include "DBRequestSet.h"
#include "DBValueList.h"
#include "DBValueListIter.h"
#include "Workers.h"
#include "support/Task.h"

namespace Velmar {
namespace {

// All that an application may ask of a file whose host has been killed: it hears that, and takes nothing for missing.

using Key = HBSerialKey<5>;

// The alias comes from the cursor and the field's key from a search by name, made anew at each
// call.
DBFieldSpec SpecOf(DBRecordCursor const& record, char16_t const* name) {
  return DBFieldSpec(record.GetTableAliasKey(), record.GetTableProxy().GetFieldCatalog().GetKeyByName(name));
}
// Takes text for number fields, too, and lets a request have a condition such as >5. Only the
// error of PutData comes back.
template <class Record>  // or a request
DBError Enter(DBTransaction& transaction, Record& record, DBFieldSpec const& spec, unistring const& text) {
  DBFileUser& file = record.GetAliasFileUser();
  DBData value;
  static_cast<void>(value.SetAsText(text, file.GetLocale()));
  return record.PutData(transaction, value, spec, DBField(file, spec));
}

// Customer 3 is set as the current record, and the formula gets to the orders through the relation
// that MakeShop makes between Name and Customer.
std::string SumRelated(DBFileUser& file) {
  Key const table = TableOf(file, u"Customers");
  DBRecordCursor customer(file, table, HBSerialKey<9>(3));
  DBExpressionEnv formulas(&file, table);
  formulas.SetCursors(&customer, nullptr);
  DBData answer;
  return Show(formulas.Evaluate(Text(u"Name & Sum(Orders::Quantity)"), answer), answer);
}

// Who comes to the end of a set asks whether that was all.
std::string ReadOrders(DBFileUser& file, DBRecordCursor order) {
  std::string quantities;
  while (order.GetNext()) {
    DBData value;
    DBFieldSpec const spec = SpecOf(order, u"Quantity");
    if (DBError const error = order.GetData(value, spec, DBField(file, spec)); error != 0) return Show(error);
    quantities += Show(0, value);
  }
  // GetNext is false at the end and also when the host is gone. Without this look at the file, 400
  // of 1000 quantities would pass for a whole answer.
  return file.IsOpen() ? quantities : Show(file.WhyClosed());
}
std::string Walk(DBFileUser& file) {
  return ReadOrders(file, DBRecordCursor(file, TableOf(file, u"Orders")));
}
std::string Sort(DBFileUser& file) {
  auto const set = DBRecordSet::Create(file, TableOf(file, u"Orders"));
  DBSortSpec order;
  order.Add({DBSortSpec::Entry::kAscending, SpecOf(DBRecordCursor(set), u"Quantity")});
  // An error here is returned at once, but a sort that worked proves nothing about the reading
  // after it, so ReadOrders checks again.
  DBError const error = set->Sort(order);
  return error == 0 ? ReadOrders(file, DBRecordCursor(set)) : Show(error);
}

// The request is only filled in within its transaction, never committed, and Parse takes it from
// the set. Quantities run from 0 to 12 in turn, so 538 of the 1000 orders are above 5: 7 in each
// of 76 full turns and 6 in the last 12 orders.
std::string Find(DBFileUser& file) {
  Key const table = TableOf(file, u"Orders");
  auto const requests = DBRequestSet::Create(file, table);
  DBTransaction asked;
  DBRequestCursor request(requests);
  DBError error = request.Create(asked);
  if (error == 0) error = Enter(asked, request, SpecOf(DBRecordCursor(file, table), u"Quantity"), u">5");
  auto const found = DBResultSet::Create(file, table);
  DBFind find(file, table);
  Task task(137, Task::kCancellable, 0, 0);
  if (error == 0) error = find.Parse(requests);
  if (error == 0) error = find.Find(found, task);
  return error == 0 ? std::to_string(found->GetRowIdList().GetCount()) : Show(error);
}

std::string ListValues(DBFileUser& file) {
  DBValueList const list(file, file.GetValueListCatalog().GetKeyByName(u"Buyers"));
  DBValueListIterPtr const values(list, DBRecordCursor(file, TableOf(file, u"Orders")), kDataText,
                                  file.GetLocale(), false);
  std::string texts;
  for (DBData value; values->GetNextFull(value);) texts += Show(0, value);
  // The loop ends in the same way after the last value and after an error; the status tells which
  // it was.
  return values->GetStatus() == 0 ? texts : Show(values->GetStatus());
}

std::string Change(DBFileUser& file) {
  DBTransaction changes;
  DBRecordCursor record(file, TableOf(file, u"Changed"), HBSerialKey<9>(1));
  DBError const error = Enter(changes, record, SpecOf(record, u"Number"), u"3");
  return Show(error == 0 ? changes.Commit() : error);
}

// Each step runs only if those before it had no error, so the first error is the one that is
// shown.
std::string Edit(DBFileUser& file) {
  DBSchema schema(file);
  DBFieldCatalog& fields = schema.GetFieldCatalog(TableOf(file, u"Edited"));
  DBError error = schema.Open();
  if (error == 0) error = fields.Open();
  DBField field(fields, fields.GetKeyByName(u"Number"));
  if (error == 0) error = field.Open();
  // Switches between 3 and 4, so that every call has a real change to commit.
  if (error == 0) field.SetMaxRepetitions(field.GetMaxRepetitions() == 3 ? 4 : 3);
  if (error == 0) error = field.Commit();
  return Show(error == 0 ? schema.Commit() : error);
}

// The name also becomes part of a file name, as in Own1a find.jkd12. Since the guests share one
// folder, no two doors may have the same name.
struct Door {
  char const* name;
  std::string (*open)(DBFileUser& file);
};
// A door is opened again and again, so it has to work repeatedly. UPDATE sets 5 where 5 is
// already, and DELETE looks for a 6 that Updated doesn't have, so neither uses up what the next
// call needs.
Door const kDoors[] = {
    {"records", Walk},
    {"an order", Sort},
    {"a find", Find},
    {"a value list", ListValues},
    {"related records", SumRelated},
    {"a change", Change},
    {"an edit", Edit},
    {"SELECT",
     [](DBFileUser& file) { return Query(file, u"SELECT SUM(Quantity) FROM Orders WHERE Quantity > 5"); }},
    {"a join",
     [](DBFileUser& file) {
       return Query(file, u"SELECT COUNT(*) FROM Customers, Orders WHERE Name = Customer");
     }},
    {"UPDATE",
     [](DBFileUser& file) { return Query(file, u"UPDATE Updated SET Number = 5 WHERE Number = 5"); }},
    {"DELETE", [](DBFileUser& file) { return Query(file, u"DELETE FROM Updated WHERE Number = 6"); }},
    {"INSERT", [](DBFileUser& file) { return Query(file, u"INSERT INTO Inserted (Number) VALUES (1)"); }},
};

// Fills the file before it is shared. Order i goes to customer i % 10 with quantity i % 13: order
// 27 is for C7 and has quantity 1. Tables come first, then records, and then the relation and the
// value list, which need the keys of the fields.
void MakeShop(Worker& worker) {
  constexpr int kOrders = 1000, kCustomers = 10;
  DBFileUser& file = *worker.file;
  auto const expect = [&](DBError const& error) { worker.Expect(error == 0, "no shop", error.GetCode()); };
  for (char16_t const* const statement :
       {u"CREATE TABLE Orders (Customer VARCHAR, Quantity INT, Note VARCHAR)",
        u"CREATE TABLE Customers (Name VARCHAR)", u"CREATE TABLE Changed (Number INT)",
        u"CREATE TABLE Updated (Number INT)", u"CREATE TABLE Inserted (Number INT)",
        u"CREATE TABLE Edited (Number INT)", u"INSERT INTO Changed (Number) VALUES (1)",
        u"INSERT INTO Updated (Number) VALUES (5)"})
    worker.Expect(Query(file, statement).empty(), "no table");
  DBTransaction changes;
  DBRecordCursor order(file, TableOf(file, u"Orders"));
  DBRecordCursor customer(file, TableOf(file, u"Customers"));
  DBFieldSpec const buyer = SpecOf(order, u"Customer");
  DBFieldSpec const name = SpecOf(customer, u"Name");
  for (int i = 0; i < kOrders; ++i) {
    unistring const who = unistring::FromASCII("C" + std::to_string(i % kCustomers));
    expect(order.Create(changes));
    expect(Enter(changes, order, buyer, who));
    expect(Enter(changes, order, SpecOf(order, u"Quantity"), unistring::FromASCII(std::to_string(i % 13))));
    // Only the first ten turns make a customer, so C0 to C9 are there once each and every order
    // finds its buyer in a join.
    if (i < kCustomers) expect(customer.Create(changes));
    if (i < kCustomers) expect(Enter(changes, customer, name, who));
  }
  expect(changes.Commit());
  DBSchema schema(file);
  expect(schema.Open());
  expect(schema.GetRelationCatalog().Open());
  DBRelation relation(schema.GetRelationCatalog(), KUnknown);
  expect(relation.Create());
  // Customers are on the left and orders on the right, and the predicate below has to name its
  // fields in the same order.
  expect(relation.SetTables(customer.GetTableAliasKey(), order.GetTableAliasKey()));
  relation.AddJoinPredicate(
      DBJoinPred(DBJoinPred::kJoinEqual, Key(name.GetFieldKey()), Key(buyer.GetFieldKey())));
  // The relation is committed into the open schema first, and the schema after it.
  expect(relation.Commit());
  expect(schema.Commit());
  DBValueList list(file, KUnknown);
  expect(list.Create());
  expect(list.SetName(u"Buyers"));
  list.SetType(DBValueList::kFieldValues);
  list.SetPrimaryFieldSpec(buyer);
  expect(list.Commit());
}

using LostHostsTest = WorkersTest;

// A guest at each door: when the host is killed in the midst of their calls, and when their next call is the first one after it.
TEST_F(LostHostsTest, EveryDoorSaysSo) {
#ifdef VELMAR_SANITIZED
  GTEST_SKIP() << "thirteen processes at once take minutes there";
#endif
  // In the first round the guests go on calling while the host dies. In the second they wait for
  // isDone, which is set only after the kill.
  for (bool const isBusy : {true, false}) {
    board.port = board.answered = board.isDone = 0;
    std::filesystem::remove(folder.GetPath() + "/Shared.jkd12");
    pid_t const host = StartWorker(folder.GetPath(), [&](Worker& worker) {
      worker.Start(true);
      worker.Create("Shared.jkd12");
      MakeShop(worker);
      // In the quiet round this thread ends at once. In the busy one it waits for the port and
      // then rewrites the Note of all orders, with 20 ms between. No door reads Note, so the usual
      // answers stay the same.
      std::thread busy([&] {  // what the guests have is outdated all the time
        while (isBusy) {
          if (board.port != 0) Query(*worker.file, u"UPDATE Orders SET Note = 'new'");
          ::usleep(20'000);
        }
      });
      worker.Share(board);
    });
    ASSERT_TRUE(WaitUntil(host, [&] { return board.port != 0; }));
    std::vector<pid_t> guests;
    for (Door const& door : kDoors) {
      guests.push_back(StartWorker(other.GetPath(), [&](Worker& worker) {
        worker.Start(false);
        worker.OpenAsGuest(board);
        std::string const usual = door.open(*worker.file);
        // An empty answer passes, since usual[0] is then the null character. The inner parentheses
        // make a std::string first; two plain literals can't be added.
        worker.Expect(usual[0] != '#', (door.name + (" answers at first " + usual)).c_str());
        // Counted even when the answer was an error, so that the count can still reach twelve if
        // this guest gives up.
        ++board.answered;
        if (usual[0] == '#') return;
        while (!isBusy && board.isDone == 0) ::usleep(100);
        // Starting with the usual answer makes the loop call the door at least once more.
        std::string now = usual;
        // Somebody edits fields meanwhile, and a slow machine takes long for that.
        // Nor is a field found whose definition was on its way when the host went.
        while (now == usual || now == Show(kErrorTableInUse) || now == Show(kErrorFileClosed))
          now = door.open(*worker.file);
        // The error has to stay: the answer that ended the loop and the two after it must all be
        // the same.
        for (int i = 0; i < 3; ++i) {
          worker.Expect(now == "#20603", (door.name + (" answers " + now + ", not " + usual)).c_str());
          now = door.open(*worker.file);
        }
        // Round and door are both in the name, because guests of both rounds create their files in
        // the same folder.
        worker.Create("Own" + std::to_string(isBusy) + door.name + ".jkd12");
        worker.Expect(worker.Add(7) == 0 && worker.ReadAll() == std::vector{7},
                      "his other files are lost, too");
      }));
    }
    // The host must live until every door has given its first answer, or there would be no usual
    // one to compare with.
    for (pid_t const guest : guests)
      EXPECT_TRUE(WaitUntil(guest, [&] { return board.answered == static_cast<int>(std::size(kDoors)); }));
    KillProcess(host);
    // Set after the kill, so that the next call of a waiting guest can't reach a living host.
    board.isDone = 1;
    for (pid_t const guest : guests) EXPECT_EQ(WaitForProcess(guest), 0);
  }
}

}  // namespace
}  // namespace Velmar
