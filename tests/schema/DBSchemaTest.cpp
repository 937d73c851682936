/*
 * Tests what an edit made through DBSchema does to the tables, fields, aliases and relationships
 * of a file. The fixture builds a small shop in one committed edit; the tests then change catalogs
 * and members through further edits and compare what the file's user reads, or a dump of the main
 * file, before and after the commit. What an edit holds reaches the user at a commit, so many
 * tests look from both sides of it. The last test kills a process that keeps editing and checks
 * that the file left behind holds whole edits.
 */
#include "../support/Killed.h"
#include "DBPrivileges.h"
#include "SchemaTest.h"
#include "vaultine/locks/DBLock.h"
#include "vaultine/locks/DBLockError.h"
#include "vaultine/schema/DBDepend.h"

namespace Velmar {
namespace {

// Customers and their orders, related by the customer's number.
class DBSchemaTest : public SchemaTest {
protected:
  // Builds the shop in one edit. Fields come before the formulas that name them, and the
  // relationship before CustomerName, whose formula reaches into the other table. The edit ends
  // with this method, so each test starts with its own.
  void SetUp() override {
    SchemaTest::SetUp();
    DBSchema schema(*user);
    customers = AddTable(schema, u"Customers");
    orders = AddTable(schema, u"Orders");
    id = AddField(schema, customers, u"Id", {kDataNumber, nullptr, DBField::kEnterSerial});
    AddField(schema, customers, u"Name", {});
    customerId = AddField(schema, orders, u"CustomerId", {kDataNumber});
    AddField(schema, orders, u"Quantity", {kDataNumber});
    price = AddField(schema, orders, u"Price", {kDataNumber});
    AddField(schema, orders, u"Total", {kDataNumber, u"Quantity * Price"});
    // Both aliases are looked up in the edit's own catalog. Nothing is committed at this point, so
    // the catalog of the user would not know them yet.
    customersAlias = FindAlias(schema.GetTableAliasCatalog(), u"Customers");
    ordersAlias = FindAlias(schema.GetTableAliasCatalog(), u"Orders");
    ASSERT_EQ(Relate(schema, customersAlias, ordersAlias, {DBJoinPred::kJoinEqual, id, customerId}, relation),
              0);
    AddField(schema, orders, u"CustomerName", {kDataText, u"Customers::Name"});
    ASSERT_EQ(schema.Commit(), 0);
  }

  static HBSerialKey<5> FindAlias(DBTableAliasCatalog const& aliases, char16_t const* name) {
    return HBSerialKey<5>(aliases.GetKeyByName(name));
  }

  // What the file has, as another one reads it who looks for the first time.
  std::string Describe(DBFileUser& fileUser) const {
    std::string text;
    DBMemberTypedIterator<DBTable> tables(fileUser.GetTableCatalog(), DBCatalog::kByKey);
    while (DBTable* const table = tables.GetNext()) {
      text += table->GetName().ToUTF8() + ":";
      // Fields come in their custom order, so a changed order would show in the text. Tables come
      // by key instead, which keeps a renamed table in its place.
      DBMemberTypedIterator<DBField> fields(fileUser.GetTableProxy(table->GetKey()).GetFieldCatalog(),
                                            DBCatalog::kByCustomOrder);
      while (DBField* const field = fields.GetNext()) {
        text += " " + field->GetName().ToUTF8() + " " + std::to_string(field->GetDataType());
        HBSerialKey<5> context;
        Text formula;
        // A formula is printed with the names of the moment: after Customers is renamed to
        // Clients, the untouched formula of CustomerName reads Clients::Name.
        if (field->GetFieldType() == DBField::kCalculation &&
            field->GetCalculationText(DBField::kFieldFormula, context, formula) == 0) {
          text += " = " + formula.AsUnistring().ToUTF8();
        }
        text += ";";
      }
      text += "\n";
    }
    DBTableAliasCatalog& aliases = fileUser.GetTableAliasCatalog();
    std::vector<HBSerialKey<5>> path;
    // Adds the aliases on the way from Customers to Orders, each followed by a space and without a
    // line break at the end. If the two are not related, nothing is added and the text ends with
    // the last table's line.
    if (aliases.GetRelatedTableList(customersAlias, ordersAlias, path)) {
      for (HBSerialKey<5> const& alias : path) text += DBTableAlias(aliases, alias).GetName().ToUTF8() + " ";
    }
    return text;
  }

  // Tables and fields are remembered by key, not by name, so tests can rename them and still find
  // them. A table and its alias have separate keys, which must not be mixed up: orders finds
  // fields and records, ordersAlias takes part in relationships.
  HBSerialKey<5> customers, orders, id, customerId, price, customersAlias, ordersAlias;
  HBSerialKey<7> relation;
};

// The number after a field's name is its data type as Describe prints it, 1 for kDataText and 2
// for kDataNumber. The last line is the path between the two aliases, with its closing space.
constexpr char const* kShop =
    "Customers: Id 2; Name 1;\n"
    "Orders: CustomerId 2; Quantity 2; Price 2; Total 2 = Quantity * Price; CustomerName 1 = "
    "Customers::Name;\n"
    "Customers Orders ";

// The same text has to come from the user who made the shop and from the one after Reopen, which
// shows that nothing lives in memory alone. The change count is raised first, so that a count
// other than the initial one has to survive too.
TEST_F(DBSchemaTest, KeepsTablesFieldsAndRelationshipsInTheFile) {
  EXPECT_EQ(Describe(*user), kShop);
  user->GetTableProxy(orders).TouchChangeCount();
  std::uint32_t const changes = user->GetTableProxy(orders).GetChangeCount();
  Reopen();
  EXPECT_EQ(Describe(*user), kShop);
  EXPECT_EQ(user->GetTableProxy(orders).GetChangeCount(), changes);
  EXPECT_EQ(user->GetMainFile()->Verify(nullptr), 0);
}

// Each refused step must leave no trace in the edit: at the end it still commits, and the shop
// reads as it did before.
TEST_F(DBSchemaTest, RefusesWhatIsUsedOrRelatedAlready) {
  DBSchema schema(*user);
  ASSERT_EQ(schema.GetFieldCatalog(orders).Open(), 0);
  DBField field(schema.GetFieldCatalog(orders), price);
  DBError const used = field.Delete();
  EXPECT_EQ(used, 13);
  // The error carries more than its number: from it comes the field that stands in the way, here
  // Total, whose formula multiplies by Price.
  DBFieldError const* const dependent = DBFieldError::Retrieve(used);
  ASSERT_TRUE(dependent);
  EXPECT_EQ(DBField(*user, dependent->GetFieldSpec()).GetName(), u"Total");

  // A privilege set whose view calculation reads Price is a second reason to refuse. The same
  // deletion then answers 8210 instead of 13, and the error brings the name of the set, not a
  // field.
  DBPrivileges privileges(*user, KUnknown);
  ASSERT_EQ(privileges.Create(), 0);
  ASSERT_EQ(privileges.SetName(u"Clerks"), 0);
  EXPECT_EQ(privileges.SetCalculation(orders, DBAccess::kView, ordersAlias, Text(u"Price < 100"), Locale()),
            0);
  ASSERT_EQ(privileges.Commit(), 0);
  DBError const limits = field.Delete();
  EXPECT_EQ(limits, 8210);
  auto const* const name = dynamic_cast<ErrorString const*>(ExtendedError::GetPtr(limits));
  ASSERT_TRUE(name);
  EXPECT_EQ(name->GetText(), u"Clerks");

  // The pair is already related, and naming it the other way round, Orders first, does not make it
  // a new one. An alias joined to itself gets an error of its own.
  HBSerialKey<7> second;
  EXPECT_EQ(Relate(schema, ordersAlias, customersAlias, {DBJoinPred::kJoinEqual, customerId, id}, second),
            8201);
  EXPECT_EQ(
      Relate(schema, ordersAlias, ordersAlias, {DBJoinPred::kJoinEqual, customerId, customerId}, second),
      8202);
  ASSERT_EQ(schema.GetTableAliasCatalog().Open(), 0);
  // This alias takes part in the relationship made in SetUp, so it cannot go either.
  EXPECT_EQ(DBTableAlias(schema.GetTableAliasCatalog(), ordersAlias).Delete(), 13);
  EXPECT_EQ(schema.Commit(), 0);
  EXPECT_EQ(Describe(*user), kShop);
}

// Every kind of change, and at the end the whole edit given up, refused or committed.
TEST_F(DBSchemaTest, StoresAllChangesAtTheCommitAndNoneBefore) {
  // Runs twice, first in an edit that is given up and then in one that is committed. The second
  // run can succeed only if the first left nothing behind, neither the name Invoices nor a deleted
  // relationship.
  auto const change = [&](DBSchema& schema) {
    HBSerialKey<5> const invoices = AddTable(schema, u"Invoices");
    HBSerialKey<5> const date = AddField(schema, invoices, u"Date", {kDataDate});
    AddField(schema, invoices, u"Due", {kDataDate, u"Date + 30"});
    EXPECT_EQ(Change<DBTable>(schema.GetTableCatalog(), customers,
                              [](DBTable& table) { EXPECT_EQ(table.SetName(u"Clients"), 0); }),
              0);
    EXPECT_EQ(Change<DBField>(schema.GetFieldCatalog(orders), price,
                              [](DBField& field) { field.SetDataType(kDataText); }),
              0);
    // A relationship cannot be opened before its catalog is open in the edit; after the catalog's
    // Open the same key can be deleted.
    EXPECT_EQ(DBRelation(schema.GetRelationCatalog(), relation).Open(), 8000);
    ASSERT_EQ(schema.GetRelationCatalog().Open(), 0);
    ASSERT_EQ(DBRelation(schema.GetRelationCatalog(), relation).Delete(), 0);
    HBSerialKey<7> made;
    EXPECT_EQ(Relate(schema, FindAlias(schema.GetTableAliasCatalog(), u"Invoices"), ordersAlias,
                     {DBJoinPred::kJoinCartesian, date, customerId}, made),
              0);
    // Id goes after the relationship that joined on it, as a field in use would be refused.
    DBFieldCatalog& fields = schema.GetFieldCatalog(customers);
    ASSERT_EQ(fields.Open(), 0);
    EXPECT_EQ(DBField(fields, id).Delete(), 0);
    fields.ShiftItemPosition(1, 1);
  };
  // This text of the main file from its root down is a stricter measure than Describe, since it
  // would also show leftovers that belong to no table, field or path.
  std::string const before = Show(HBPosition(user->GetMainFile(), KNull));
  {
    DBSchema schema(*user);
    change(schema);
    EXPECT_TRUE(schema.IsDirty());
    EXPECT_EQ(Describe(*user), kShop);
    // A member that is still open when everything is given up has nowhere to write.
    DBRelation open(schema.GetRelationCatalog(), KUnknown);
    ASSERT_EQ(open.Create(), 0);
    // Abort closes the whole edit beneath the relationship just created. The calls after it check
    // that the orphaned member takes a late change without harm and knows that it is closed.
    schema.Abort();
    open.AddJoinPredicate(DBJoinPred());
    EXPECT_FALSE(open.IsOpen());
    EXPECT_FALSE(schema.IsOpen());
  }
  EXPECT_EQ(Show(HBPosition(user->GetMainFile(), KNull)), before);

  // Held by pointer so that the edit can be ended before Reopen, while the reference keeps the
  // lines between readable.
  auto edit = std::make_unique<DBSchema>(*user);
  DBSchema& schema = *edit;
  change(schema);
  // Another lock user, number 77, holds the records of Orders, which the commit needs. The refusal
  // keeps the edit open with its changes, so the later attempts commit the same edit without
  // making the changes again.
  HBKey<15> records;
  records.Concat(orders, KItems);
  DBLock work(DBLockUser(*user, 77), DBLock::MakePath(*user, records), kDBLockXR);
  ASSERT_EQ(work.Lock(0), 0);
  EXPECT_EQ(schema.Commit(), 303);
  EXPECT_TRUE(schema.IsOpen());
  EXPECT_EQ(Show(HBPosition(user->GetMainFile(), KNull)), before);

  // Who does not mind the other one still has no table of his own.
  struct : InteractiveErrorHandler {
    void Process(Error& error) override { error = 0; }
  } careless;
  EXPECT_EQ(schema.Commit(&careless), 303);
  EXPECT_EQ(Show(HBPosition(user->GetMainFile(), KNull)), before);
  // Nor who gives up by an exception. The turn to be asked would stay his.
  struct : InteractiveErrorHandler {
    void Process(Error&) override { throw 1; }
  } annoyed;
  EXPECT_EQ(schema.Commit(&annoyed), 303);

  // Asked whether to try again, the user waits for the other one to finish.
  struct Patient : InteractiveErrorHandler {
    explicit Patient(DBLock& work) : work(work) {}
    // The lock has to be released before the answer 16, because the commit then tries for the
    // table again and would find it still taken.
    void Process(Error& error) override {
      EXPECT_EQ(error, 8003);
      EXPECT_EQ(work.Unlock(0), 0);
      error = 16;
    }
    DBLock& work;
  } patient(work);
  ASSERT_EQ(schema.Commit(&patient), 0);
  // Price went from 2 to 1 as it became text, and Id is gone. CustomerName follows the new name of
  // its table. There is no path line, since the relationship of Customers and Orders was deleted
  // and the new one joins Invoices to Orders. Invoices has the newest key and comes last.
  char const* const after =
      "Clients: Name 1;\n"
      "Orders: CustomerId 2; Quantity 2; Price 1; Total 2 = Quantity * Price; CustomerName 1 = "
      "Clients::Name;\n"
      "Invoices: Date 3; Due 3 = Date + 30;\n";
  EXPECT_EQ(Describe(*user), after);
  edit.reset();
  Reopen();
  EXPECT_EQ(Describe(*user), after);
}

// Copies of the file would wait for its end for ever.
TEST_F(DBSchemaTest, AnEditEndsWhateverTheApplicationThrows) {
  DBSchema schema(*user);
  AddField(schema, AddTable(schema, u"Invoices"), u"Date", {kDataDate});
  // The function handed to Commit throws, and the exception must not get out: it becomes
  // kErrorPlugInFailed. Unlike a refusal over a lock, this ends the edit, so there is no second
  // try.
  EXPECT_EQ(schema.Commit(nullptr, []() -> DBError { throw 1; }), kErrorPlugInFailed);
  EXPECT_FALSE(schema.IsOpen());
}

TEST_F(DBSchemaTest, TellsThatItsEditIsLost) {
  std::string const before = Show(HBPosition(user->GetMainFile(), KNull));
  DBSchema schema(*user);
  AddField(schema, AddTable(schema, u"Invoices"), u"Date", {kDataDate});
  // The changes wait in the user's temporary file until the commit. Closing that with an error
  // takes them away, and the commit has to pass on this very error and leave the main file alone.
  user->GetTempFile()->ForceClose(kErrorReadWrite);
  EXPECT_EQ(schema.Commit(), kErrorReadWrite);
  EXPECT_EQ(Show(HBPosition(user->GetMainFile(), KNull)), before);
}

TEST_F(DBSchemaTest, NamesATableAfterTheFileAndGuessesPrimaryKeys) {
  DBSchema schema(*user);
  HBSerialKey<5> shop;
  ASSERT_EQ(schema.CreateDefaultTable(&shop), 0);
  ASSERT_EQ(schema.Commit(), 0);
  DBTableCatalog& tables = user->GetTableCatalog();
  EXPECT_EQ(DBTable(tables, shop).GetName(), u"Shop");
  // Id reaches a confidence of exactly 40, so a limit of 40 still accepts it and a limit of 50
  // gives KUnknown. Orders has no candidate even with a limit of 0.
  std::uint16_t confidence = 0;
  EXPECT_EQ(DBTable(tables, customers).GetMostLikelyPrimaryKeyField(40, &confidence), id);
  EXPECT_EQ(confidence, 40);
  EXPECT_EQ(DBTable(tables, customers).GetMostLikelyPrimaryKeyField(50, &confidence), KUnknown);
  EXPECT_EQ(DBTable(tables, orders).GetMostLikelyPrimaryKeyField(0), KUnknown);
}

// Two sessions take turns at editing one file. The file has to be shareable before the second one
// can open it, and each session learns of the other's commit when it processes its notifications.
TEST_F(DBSchemaTest, HasOneEditorAtATimeAndTellsTheOthers) {
  ASSERT_EQ(user->SetShareable(true), 0);
  DBSession other;
  std::shared_ptr<DBFileUser> theirs;
  ASSERT_EQ(other.OpenFileUser(theirs, engine.GetPath()), 0);
  EXPECT_EQ(Describe(*theirs), kShop);
  {
    DBSchema schema(*user);
    ASSERT_EQ(Change<DBField>(schema.GetFieldCatalog(orders), price,
                              [](DBField& field) { EXPECT_EQ(field.SetName(u"Cost"), 0); }),
              0);
    // The first edit holds the schema from its first opened catalog until its commit. Meanwhile
    // the second is refused with 303, whether it opens as a whole or just one of its catalogs.
    DBSchema second(*theirs);
    DBError const error = second.Open();
    EXPECT_EQ(error, 303);
    DBLockError conflict(0);
    ASSERT_TRUE(conflict.Retrieve(error));  // and who it is
    EXPECT_FALSE(conflict.GetConflictNameList().empty());
    EXPECT_EQ(second.GetTableCatalog().Open(), 303);
    ASSERT_EQ(schema.Commit(), 0);
    other.ProcessNotifications();
    EXPECT_EQ(DBField(*theirs, orders, price).GetName(), u"Cost");
    EXPECT_EQ(Describe(*theirs), Describe(*user));
    // The edit that was refused is used again as it is: once the first one has committed, its
    // catalogs open without a new DBSchema.
    ASSERT_EQ(Change<DBField>(second.GetFieldCatalog(orders), price,
                              [](DBField& field) { field.SetDataType(kDataText); }),
              0);
    ASSERT_EQ(second.Commit(), 0);
  }
  session.ProcessNotifications();
  EXPECT_EQ(DBField(*user, orders, price).GetDataType(), kDataText);
}

TEST_F(DBSchemaTest, KnowsWhichFieldsDecideWhatIsRelated) {
  // Reads the first entry of the field's dependency list and asks whether a relationship put it
  // there. A field without a list gives false. Price has a list, since Total depends on it, but
  // its first entry is not relational until a relationship uses the field.
  auto const decides = [&](HBSerialKey<5> const& table, HBSerialKey<5> const& field) {
    HBPosition list;
    HBKey<255> place;
    DBDepend::DBTriggerRec trigger;
    return user->GetTableProxy(table).GetFieldCatalog().GetDependencyListPos(list, field) &&
           trigger.ReadNext(list, place) && trigger.type == kDependRelational;
  };
  EXPECT_TRUE(decides(customers, id));
  EXPECT_TRUE(decides(orders, customerId));
  EXPECT_FALSE(decides(orders, price));
  DBSchema schema(*user);
  // A new field that has nothing to do with the relationship must not cost the other fields their
  // entries when the edit is committed.
  AddField(schema, orders, u"Place", {});
  ASSERT_EQ(schema.Commit(), 0);
  EXPECT_TRUE(decides(customers, id));
  EXPECT_TRUE(decides(orders, customerId));

  ASSERT_EQ(Change<DBRelation>(schema.GetRelationCatalog(), relation,
                               [&](DBRelation& changed) {
                                 // The predicate is replaced under its own key, so the
                                 // relationship keeps one condition, now Id less than Price.
                                 // CustomerId loses its entry and Price gains one.
                                 changed.SetJoinPredicate(changed.GetJoinPredicates().front().first,
                                                          {DBJoinPred::kJoinLessThan, id, price});
                               }),
            0);
  ASSERT_EQ(schema.Commit(), 0);
  EXPECT_TRUE(decides(customers, id));
  EXPECT_FALSE(decides(orders, customerId));
  EXPECT_TRUE(decides(orders, price));

  ASSERT_EQ(schema.GetRelationCatalog().Open(), 0);
  ASSERT_EQ(DBRelation(schema.GetRelationCatalog(), relation).Delete(), 0);
  ASSERT_EQ(schema.Commit(), 0);
  // Both entries go with the relationship. Price still has Total depending on it, so its list does
  // not simply vanish.
  EXPECT_FALSE(decides(customers, id));
  EXPECT_FALSE(decides(orders, price));
}

// Both looked for their names while neither had one yet.
TEST_F(DBSchemaTest, CommitsOnlyFieldsWithNamesOfTheirOwn) {
  DBSchema schema(*user);
  DBFieldCatalog& fields = schema.GetFieldCatalog(orders);
  ASSERT_EQ(fields.Open(), 0);
  DBField first(fields, KUnknown);
  DBField second(fields, KUnknown);
  // SetName accepts the same name twice because neither field is in the catalog yet. The clash is
  // found when the second one is committed.
  for (DBField* const field : {&first, &second}) {
    ASSERT_EQ(field->Create(), 0);
    field->SetFieldType(DBField::kDataField);
    field->SetDataType(kDataText);
    EXPECT_EQ(field->SetName(u"Same"), 0);
  }
  EXPECT_EQ(first.Commit(), 0);
  // A refused commit leaves the field open, so it can take another name and be committed without
  // being created again.
  EXPECT_EQ(second.Commit(false), 12);
  EXPECT_EQ(second.SetName(u"Place"), 0);
  EXPECT_EQ(second.Commit(), 0);

  DBField nameless(fields, KUnknown);
  ASSERT_EQ(nameless.Create(), 0);
  nameless.SetFieldType(DBField::kDataField);
  nameless.SetDataType(kDataText);
  EXPECT_EQ(nameless.Commit(false), 11);
  // What was created and not committed would be lost.
  EXPECT_EQ(schema.Commit(), 13);
  // Giving up the nameless field clears the way: the edit that answered 13 a moment ago now
  // commits with Same and Place.
  nameless.Abort();
  EXPECT_EQ(schema.Commit(), 0);
  EXPECT_EQ(Names(user->GetTableProxy(orders).GetFieldCatalog(), DBCatalog::kByName),
            "CustomerId, CustomerName, Place, Price, Quantity, Same, Total");
}

// One Delete has to do for a field opened twice. The field is gone from the edit's catalog at
// once, and from the user's after the commit.
TEST_F(DBSchemaTest, DeletesAFieldThatIsOpenTwice) {
  DBSchema schema(*user);
  HBSerialKey<5> const place = AddField(schema, orders, u"Place", {});
  ASSERT_EQ(schema.Commit(), 0);
  DBFieldCatalog& fields = schema.GetFieldCatalog(orders);
  ASSERT_EQ(fields.Open(), 0);
  DBField field(fields, place);
  ASSERT_EQ(field.Open(), 0);
  ASSERT_EQ(field.Open(), 0);
  ASSERT_EQ(field.Delete(), 0);
  EXPECT_FALSE(fields.MemberExists(place));
  ASSERT_EQ(schema.Commit(), 0);
  EXPECT_FALSE(user->GetTableProxy(orders).GetFieldCatalog().MemberExists(place));
  EXPECT_EQ(Describe(*user), kShop);
}

TEST_F(DBSchemaTest, DeletesATableWithAllThatItHas) {
  // The proxy is used before the deletion, so that there is something in memory that outlives the
  // table. The reference stays usable afterwards and answers 106.
  HBPosition root(user->GetMainFile(), KNull);
  DBTableProxy& proxy = user->GetTableProxy(orders);
  EXPECT_EQ(proxy.GetRowCount(), 0u);
  EXPECT_EQ(proxy.GetStatus(), 0);
  auto edit = std::make_unique<DBSchema>(*user);
  DBSchema& schema = *edit;
  ASSERT_EQ(schema.GetTableCatalog().Open(), 0);
  ASSERT_EQ(DBTable(schema.GetTableCatalog(), orders).Delete(), 0);
  // Deleting in the edit does not touch the data; the table's node leaves the main file with the
  // commit.
  EXPECT_TRUE(root.NodeExists(orders));
  ASSERT_EQ(schema.Commit(), 0);
  EXPECT_FALSE(root.NodeExists(orders));
  EXPECT_EQ(proxy.GetStatus(), 106);
  // The alias is not deleted with its table. It stays in the catalog and reports 106 when asked
  // for access, and it keeps its name, which is why the alias of the new Orders is called Orders
  // Copy below.
  EXPECT_EQ(DBTableAlias(user->GetTableAliasCatalog(), ordersAlias).GetAccessError(), 106);
  EXPECT_EQ(Names(user->GetTableCatalog(), DBCatalog::kByKey), "Customers");

  // Nobody gets its key again, so that nothing that still names it finds another table.
  EXPECT_FALSE(AddTable(schema, u"Orders") == orders);
  ASSERT_EQ(schema.Commit(), 0);
  edit.reset();
  Reopen();
  EXPECT_FALSE(HBPosition(user->GetMainFile(), KNull).NodeExists(orders));
  EXPECT_EQ(Names(user->GetTableAliasCatalog(), DBCatalog::kByName), "Customers, Orders, Orders Copy");
}

TEST_F(DBSchemaTest, KeepsNoFieldsOfATableThatWasGivenUp) {
  DBSchema schema(*user);
  ASSERT_EQ(schema.GetTableCatalog().Open(), 0);
  DBTable table(schema.GetTableCatalog(), KUnknown);
  ASSERT_EQ(table.Create(), 0);
  // The key is copied while the table is still being made, because the field is added under it and
  // the file searched for it after the table has been given up.
  HBSerialKey<5> const key(table.GetKey());
  AddField(schema, key, u"Place", {});
  table.Abort();
  // A field of a real table gives the commit something to write, so the check below is not passed
  // just because nothing was stored.
  AddField(schema, orders, u"Place", {});
  ASSERT_EQ(schema.Commit(), 0);
  EXPECT_FALSE(HBPosition(user->GetMainFile(), KNull).NodeExists(key));
}

TEST_F(DBSchemaTest, RefusesFieldsOfATableThatOthersHaveDeleted) {
  DBSchema late(*user);
  // The catalog is fetched while Orders still exists but opened after another edit has deleted it.
  // Opening must find that out and fail instead of bringing fields of a missing table into the
  // edit.
  DBFieldCatalog& fields = late.GetFieldCatalog(orders);
  {
    DBSchema schema(*user);
    ASSERT_EQ(schema.GetTableCatalog().Open(), 0);
    ASSERT_EQ(DBTable(schema.GetTableCatalog(), orders).Delete(), 0);
    ASSERT_EQ(schema.Commit(), 0);
  }
  EXPECT_EQ(fields.Open(), 106);
  EXPECT_FALSE(fields.IsOpen());
  ASSERT_EQ(late.GetTableCatalog().Open(), 0);
  DBTable guests(late.GetTableCatalog(), KUnknown);
  ASSERT_EQ(guests.Create(), 0);
  EXPECT_EQ(fields.Open(), 106) << "another one is still being made";
  guests.Abort();
  // The refusals do not spoil the edit; it still takes a field for Customers and commits.
  AddField(late, customers, u"Place", {});
  EXPECT_EQ(late.Commit(), 0);
}

// What was committed by itself stays when the edit is given up: a field of a table, and those of a table that there will never be.
TEST_F(DBSchemaTest, ANewTableHasNoFieldsOfOneThatWasGivenUp) {
  {
    DBSchema schema(*user);
    HBSerialKey<5> const guests = AddTable(schema, u"Guests");
    AddField(schema, guests, u"Who", {});
    AddField(schema, customers, u"Place", {});
    // Commits the field catalogs alone, without the table catalog and the edit, which then ends
    // uncommitted. Guests never becomes a table, though its field was committed.
    for (HBSerialKey<5> const& table : {guests, customers})
      ASSERT_EQ(schema.GetFieldCatalog(table).Commit(), 0);
  }
  DBSchema schema(*user);
  // The key of Guests was never used by a committed table, so Rooms may get it. A leftover field
  // Who would then show up beside Number.
  HBSerialKey<5> const rooms = AddTable(schema, u"Rooms");
  AddField(schema, rooms, u"Number", {kDataNumber});
  ASSERT_EQ(schema.Commit(), 0);
  EXPECT_EQ(Names(user->GetTableCatalog(), DBCatalog::kByKey), "Customers, Orders, Rooms");
  EXPECT_EQ(Names(user->GetTableProxy(rooms).GetFieldCatalog(), DBCatalog::kByKey), "Number");
  EXPECT_EQ(Names(user->GetTableProxy(customers).GetFieldCatalog(), DBCatalog::kByKey), "Id, Name, Place");
}

// They hear of it when the file is free again, and by then others may have made records there.
TEST_F(DBSchemaTest, SetsOfAnEmptiedTableLeaveItTheRecordsThatCameSince) {
  DBTableProxy& proxy = user->GetTableProxy(orders);
  // The record goes straight into the table's master list, like one made by others after the table
  // was emptied. Pruning sets by KAll must not take it from the list, so the count stays 1 until
  // DeleteAllRows.
  user->GetMainFile()->GetMasterRecList(orders).Add(HBSerialKey<9>(7));
  proxy.PruneRecordSets(KAll);
  EXPECT_EQ(proxy.GetRowCount(), 1u);
  proxy.DeleteAllRows();
  EXPECT_EQ(proxy.GetRowCount(), 0u);
}

// Only the last of several commits of a field counts, and what its records need is known from the file.
TEST_F(DBSchemaTest, RemembersWhatRecordsNeedThroughSeveralCommitsOfAField) {
  using Ops = DBFieldCatalog;
  DBSchema schema(*user);
  DBFieldCatalog& fields = schema.GetFieldCatalog(customers);
  HBSerialKey<5> const name(fields.GetKeyByName(u"Name"));
  // Makes a new DBField at each call, so it sees what the last commit of the field left in the
  // catalog.
  auto const operations = [&] { return fields.GetDeferredOps(DBField(fields, name)); };
  ASSERT_EQ(Change<DBField>(fields, name, [](DBField& field) { field.SetDataType(kDataDate); }), 0);
  EXPECT_EQ(operations(), Ops::kConvertToDate | Ops::kEvaluateDependents | Ops::kUpdateDependencies);
  ASSERT_EQ(Change<DBField>(fields, name, [](DBField& field) { EXPECT_EQ(field.SetName(u"Birthday"), 0); }),
            0);
  EXPECT_EQ(operations(),
            Ops::kConvertToDate | Ops::kEvaluateDependents | Ops::kUpdateDependencies | Ops::kNameChanged);
  // The file still has Name as text, so going back to text needs no conversion and no evaluation
  // of dependents. The new name stays pending, because it does differ from the file.
  ASSERT_EQ(Change<DBField>(fields, name, [](DBField& field) { field.SetDataType(kDataText); }), 0);
  EXPECT_EQ(operations(), Ops::kUpdateDependencies | Ops::kNameChanged);
  ASSERT_EQ(schema.Commit(), 0);
  EXPECT_EQ(DBField(*user, customers, name).GetName(), u"Birthday");
  EXPECT_FALSE(user->GetTableProxy(customers).GetFieldCatalog().HasDeferredItems(0xFFFFFFFF));
}

TEST_F(DBSchemaTest, ReadsDamagedDefinitionsAsEmptyOnes) {
  HBPosition root(user->GetMainFile(), KNull);
  HBKey<15> fields(orders);
  fields.Append(KCatalog);
  // The definition of a field, an alias and a relationship, each found under its catalog, KItems,
  // its own key and KType.
  struct {
    HBAbstractKey const& catalog;
    HBAbstractKey const& member;
  } const places[] = {{fields, price}, {KTableAliasCatalog, ordersAlias}, {KRelationCatalog, relation}};
  unsigned char const bytes[] = {0xFF, 2, 0xFF, 0, 1, 0xFF, 0xFF, 0xFF, 0xFF, 7};
  // Eleven rounds, from an empty value to the full ten bytes. Each writes the last bytes of the
  // array: size 3 stores 0xFF, 0xFF, 7. That way the definition breaks off, or starts, at
  // different places.
  for (std::uint32_t size = 0; size <= sizeof bytes; ++size) {
    SCOPED_TRACE(size);
    for (auto const& [catalog, member] : places) {
      HBKey<30> path(catalog);
      path.Append(KItems, member);
      path.Append(KType);
      ASSERT_TRUE(root.NodeExists(path));
      root.Put(path, bytes + sizeof bytes - size, size);
    }
    // The bytes were put into the file behind the catalogs' backs, so they have to be told before
    // they read the definitions anew.
    user->NotifyCatalogChange(KNull, false);
    DBField const field(*user, orders, price);
    EXPECT_EQ(field.GetFieldType(), DBField::kUntyped);
    EXPECT_EQ(field.GetMaxRepetitions(), 1);
    // The name survives because it is not part of the value under KType that was overwritten.
    EXPECT_EQ(field.GetName(), u"Price");
    DBTableAliasCatalog& aliases = user->GetTableAliasCatalog();
    EXPECT_EQ(DBTableAlias(aliases, ordersAlias).GetBaseTableKey(), KUnknown);
    EXPECT_EQ(user->GetTableProxy(ordersAlias).GetStatus(), 106);
    EXPECT_EQ(DBRelation(user->GetRelationCatalog(), relation).GetLeftTable(), KUnknown);
    std::vector<HBSerialKey<5>> path;
    EXPECT_FALSE(aliases.GetRelatedTableList(customersAlias, ordersAlias, path));
  }
  DBSchema schema(*user);
  // A damaged field cannot be committed as it is, even without a change. Giving it a field type
  // and a data type makes it whole again.
  EXPECT_EQ(Change<DBField>(schema.GetFieldCatalog(orders), price, [](DBField&) {}), 408);
  ASSERT_EQ(Change<DBField>(schema.GetFieldCatalog(orders), price,
                            [](DBField& field) {
                              field.SetFieldType(DBField::kDataField);
                              field.SetDataType(kDataNumber);
                            }),
            0);
  EXPECT_EQ(schema.Commit(), 0);
  EXPECT_EQ(DBField(*user, orders, price).GetDataType(), kDataNumber);
}

// Edits a file in a process of its own, and looks at it in this one.
class Editor : public SchemaTest {
public:
  explicit Editor(std::string const& folder) : SchemaTest(folder) {}
  // The framework demands a body, but this class is made directly and its methods are called by
  // the crash test.
  void TestBody() override {}

  // Calls ready once the file is set up and before the first edit, then edits until the process is
  // killed. A failed commit ends the process at once with status 1, without any cleaning up.
  template <class Ready>
  void EditWithoutEnd(Ready&& ready) {
    SetUp();
    ready();
    for (int round = 1;; ++round) {
      DBSchema schema(*user);
      unistring const number = unistring::FromASCII(std::to_string(round));
      HBSerialKey<5> const table = AddTable(schema, unistring(u"T" + number));
      AddField(schema, table, u"A", {kDataNumber});
      AddField(schema, table, u"B", {kDataNumber, u"A + 1"});
      // From the fourth round on, each edit adds one table and deletes the one made three rounds
      // before: round 4 adds T4 and deletes T1, leaving T2 to T4. Addition and deletion share a
      // commit, so no whole edit leaves more than the three tables that Check allows.
      if (round > 3) {
        DBTableCatalog& tables = schema.GetTableCatalog();
        static_cast<void>(DBTable(tables, tables.GetKeyByName(unistring(
                                              u"T" + unistring::FromASCII(std::to_string(round - 3)))))
                              .Delete());
      }
      if (schema.Commit() != 0) _exit(1);
    }
  }
  void Check() {
    DBError const error = session.OpenFileUser(user, engine.GetPath());
    if (error == 805) return;  // killed while it wrote a page
    ASSERT_EQ(error, 0);
    DBTableCatalog& tables = user->GetTableCatalog();
    EXPECT_LE(tables.GetMemberCount(), 3u);
    DBMemberTypedIterator<DBTable> table(tables, DBCatalog::kByKey);
    // Each table that is there must have both fields, an alias and the trigger from A to B. A lack
    // of one would mean that part of an edit had reached the file.
    while (table.Next()) {
      HBSerialKey<5> const key(table.CurrentKey());
      DBFieldCatalog& fields = user->GetTableProxy(key).GetFieldCatalog();
      EXPECT_EQ(Names(fields, DBCatalog::kByName), "A, B");
      EXPECT_FALSE(user->GetTableAliasCatalog().GetFirstTableAliasKey(key) == KUnknown);
      HBPosition triggers;
      EXPECT_TRUE(fields.GetDependencyListPos(triggers, fields.GetKeyByName(u"A")));
    }
    // No table's data without the table.
    HBPosition root(user->GetMainFile(), KNull);
    HBKey<255> key;
    // Walks the top level of the file. A node passes if its key is not above KUnknown or is no
    // base table's; otherwise the catalog must know the table.
    while (root.GetNext(key) != HBPosition::kNoNode)
      EXPECT_TRUE(!(KUnknown < key) || !IsBaseTableKey(key) || tables.TableExists(key));
  }
};

TEST(DBSchemaCrashTest, FileHoldsWholeEditsAfterAKill) {
  for (int round = 0; round < 2; ++round) {
    SCOPED_TRACE(round);
    // Each round has a new folder and its own moment for the kill, after 1.17 and 1.64 seconds, so
    // that it falls at different points of an edit. A second Editor then opens the file that was
    // left there.
    TestFolder const folder;
    RunAndKill(static_cast<useconds_t>(1'170'000 + 470'000 * round),
               [&](auto&& ready) { Editor(folder.GetPath()).EditWithoutEnd(ready); });
    Editor(folder.GetPath()).Check();
  }
}

}  // namespace
}  // namespace Velmar
