// Related records beside SQLite with an index on the foreign key: customers and their orders, ten for each.
// Both keep a write-ahead log and have the same cache.
#include <chrono>
#include <cstdio>
#include <filesystem>
#include <random>
#include <string>
#include <vector>

#include "Benchmark.h"
#include "DBRecordCursor.h"
#include "DBRelation.h"
#include "DBSession.h"
#include "DBTableAlias.h"
#include "DBTableProxy.h"
#include "DBTransaction.h"
#include "SQLite.h"
#include "Tables.h"
#include "VaultineController.h"

using namespace Velmar;

namespace {

// Customers are numbered from 1 to kCustomers in both stores. Orders pick theirs at random, so ten
// is the average and a customer may have more, fewer or none.
constexpr int kCustomers = 100'000;
constexpr int kOrders = 1'000'000;
constexpr int kDeleted = 1'000;  // customers
constexpr int kBatch = 1'000;
// In kilobytes: 400 << 10 is 409,600, or 400 MB.
constexpr std::uint32_t kCacheKB = 400 << 10;

// The same for both.
struct Data {
  // The fixed seed gives the same orders in each run. The remainder lies between 0 and 99,999, so
  // one is added to reach the customers' numbers, which begin at 1.
  Data() {
    std::mt19937 random(7);
    for (int i = 0; i < kOrders; ++i) {
      customers.push_back(static_cast<int>(random() % kCustomers) + 1);
      sums.push_back(static_cast<int>(random() % 1'000) + 1);
    }
  }
  // Both lists go by the order's place: customers[i] and sums[i] belong to the same order.
  std::vector<int> customers;
  std::vector<int> sums;
};

class OurStore {
public:
  // Fields and new records go by the base table. The relationship joins aliases, so whatever reads
  // or deletes through it needs the alias.
  struct Table {
    HBSerialKey<5> base;
    HBSerialKey<5> alias;
  };

  OurStore(std::string const& path, Data const& data) {
    Check(mSession.CreateFileUser(mFile, UniversalPath(unistring::FromUTF8(path))) == 0,
          "can't create a file");
    DBSchema schema(*mFile);
    Check(schema.Open() == 0, "can't open the schema");
    for (auto const& [table, name] : {std::pair(&mCustomers, u"Customers"), {&mOrders, u"Orders"}}) {
      table->base = AddTable(schema, name);
      table->alias = schema.GetTableAliasCatalog().GetFirstTableAliasKey(table->base);
    }
    HBSerialKey<5> const id = AddField(schema, mCustomers.base, u"Id", kDataNumber);
    HBSerialKey<5> const customer = AddField(schema, mOrders.base, u"Customer", kDataNumber);
    AddField(schema, mOrders.base, u"Sum", kDataNumber);
    Check(schema.GetRelationCatalog().Open() == 0, "can't open the relationships");
    DBRelation relation(schema.GetRelationCatalog(), KUnknown);
    Check(relation.Create() == 0 && relation.SetTables(mCustomers.alias, mOrders.alias) == 0,
          "can't create a relationship");
    // A customer's orders are those whose Customer equals its Id.
    relation.AddJoinPredicate(DBJoinPred(DBJoinPred::kJoinEqual, id, customer));
    // The counterpart of ON DELETE CASCADE in the peer's table. Without it Delete would leave the
    // orders in place and the two counts would differ.
    relation.SetOption(DBRelation::kCascadeDeletes, true, true);
    Check(relation.Commit() == 0, "can't commit a relationship");
    // These formulas reach Orders through the relationship, so it is committed before them. First
    // names the field without a function around it, which stands for the value of the first
    // related order.
    AddCalculation(schema, mCustomers.base, u"Total", u"Sum ( Orders::Sum )");
    AddCalculation(schema, mCustomers.base, u"Count", u"Count ( Orders::Sum )");
    AddCalculation(schema, mCustomers.base, u"First", u"Orders::Sum");
    // Fill and AddUp look fields up by name in the file's own catalog, so the schema has to be
    // committed before either is called.
    Check(schema.Commit() == 0, "can't commit the schema");
    Fill(mCustomers, {u"Id"}, kCustomers, [](int row, int) { return row + 1; });
    // Field 0 is Customer and field 1 is Sum, as in the list of names; changing the order of one
    // means changing the other.
    Fill(mOrders, {u"Customer", u"Sum"}, kOrders,
         [&](int row, int field) { return field == 0 ? data.customers[row] : data.sums[row]; });
    // As the peer's, the index is there before anybody asks.
    DBFieldCatalog& fields = mFile->GetTableProxy(mOrders.base).GetFieldCatalog();
    Check(DBField(fields, customer).BuildIndexIfMissing(DBField::kIndexed) == 0, "can't build an index");
  }

  // Goes through the customers by record key and has the engine work out the named calculation for
  // each. The total is returned so that it can be held against the peer's.
  std::int64_t AddUp(char16_t const* name) {
    DBFieldCatalog& fields = mFile->GetTableProxy(mCustomers.base).GetFieldCatalog();
    HBSerialKey<7> key;
    fields.GetKeyByName(name, key, true);
    DBField const field(fields, key);
    DBFieldSpec const spec(mCustomers.alias, key);
    DBRecordCursor customer(*mFile, mCustomers.alias);
    DBData value;
    std::int64_t sum = 0;
    for (int i = 1; i <= kCustomers; ++i) {
      // Counts on the records having the keys 1 to kCustomers, in the order in which Fill made
      // them in the new file.
      customer.Set(HBSerialKey<9>(static_cast<std::uint64_t>(i)));
      Check(customer.GetData(value, spec, field) == 0, "can't read");
      sum += value.GetAsNumber().AsLongLong();
    }
    return sum;
  }
  // Deletes kDeleted records from the first one on in a single transaction, then returns how many
  // orders are left: about 990,000 of the million.
  std::int64_t Delete() {
    DBTransaction transaction;
    DBRecordCursor customer(*mFile, mCustomers.alias, HBSerialKey<9>(1));
    Check(customer.Delete(transaction, kDeleted) == 0 && transaction.Commit() == 0, "can't delete");
    return static_cast<std::int64_t>(mFile->GetTableProxy(mOrders.base).GetRowCount());
  }

private:
  // Asks get(row, field) for each value, with both counted from 0. The fields are looked up once,
  // before the loop, and not again for each record.
  template <class Get>
  void Fill(Table const& table, std::vector<char16_t const*> const& names, int count, Get&& get) {
    DBFieldCatalog& catalog = mFile->GetTableProxy(table.base).GetFieldCatalog();
    std::vector<std::unique_ptr<DBField>> fields;
    for (char16_t const* const name : names) {
      HBSerialKey<7> key;
      catalog.GetKeyByName(name, key, true);
      fields.push_back(std::make_unique<DBField>(catalog, key));
    }
    DBTransaction transaction;
    DBRecordCursor cursor(*mFile, table.base);
    DBData value;
    for (int row = 0; row < count; ++row) {
      Check(cursor.Create(transaction) == 0, "can't create a record");
      for (int i = 0; i < static_cast<int>(fields.size()); ++i) {
        value.SetAsNumber(FixPt(get(row, i)));
        Check(
            cursor.PutData(transaction, value, DBFieldSpec(table.base, fields[i]->GetKey()), *fields[i]) == 0,
            "can't write a value");
      }
      // With batches of 1,000 this commits after rows 999, 1,999 and so on. The same transaction
      // object then takes the next batch.
      if (row % kBatch == kBatch - 1) Check(transaction.Commit() == 0, "can't commit");
    }
    // Takes what is left of an unfinished batch. The present counts are multiples of kBatch, so
    // nothing is left for it.
    Check(transaction.Commit() == 0, "can't commit");
  }

  // Declared before mFile, so it is destroyed after it: the file is let go while its session still
  // exists.
  DBSession mSession;
  std::shared_ptr<DBFileUser> mFile;
  Table mCustomers;
  Table mOrders;
};

class SQLiteStore {
public:
  SQLiteStore(std::string const& path, Data const& data) : mFile(path, kCacheKB) {
    // SQLite ignores foreign keys unless a connection turns them on, and the setting has no effect
    // inside a transaction, so it comes before BEGIN.
    mFile.Run("PRAGMA journal_mode = WAL; PRAGMA synchronous = OFF; PRAGMA foreign_keys = ON");
    mFile.Run("CREATE TABLE customers (id INTEGER PRIMARY KEY)");
    mFile.Run(
        "CREATE TABLE orders (id INTEGER PRIMARY KEY, customer INTEGER REFERENCES customers ON DELETE "
        "CASCADE, "
        "sum INTEGER)");
    // One transaction for the whole load; otherwise each insert would be a commit of its own.
    mFile.Run("BEGIN");
    {
      SQLite::Statement customer(mFile, "INSERT INTO customers VALUES (?1)");
      for (int i = 1; i <= kCustomers; ++i) {
        sqlite3_bind_int(customer, 1, i);
        customer.Run();
      }
      // The id is left out, so SQLite numbers the orders as they come. The lowest id of a customer
      // is therefore its first order, as First needs.
      SQLite::Statement order(mFile, "INSERT INTO orders (customer, sum) VALUES (?1, ?2)");
      for (int i = 0; i < kOrders; ++i) {
        sqlite3_bind_int(order, 1, data.customers[i]);
        sqlite3_bind_int(order, 2, data.sums[i]);
        order.Run();
      }
    }
    // Made after the load, as ours is. Without it each lookup by customer, and each cascade, would
    // read the whole table of orders.
    mFile.Run("COMMIT; CREATE INDEX by_customer ON orders (customer)");
  }
  std::int64_t AddUp(char16_t const* name) {
    // A view compares the characters; comparing the bare pointers would compare addresses. A name
    // other than Total or Count gets the query for the first order.
    std::u16string_view const what(name);
    return Select(what == u"Total"   ? "SELECT sum(sum) FROM orders WHERE customer = ?1"
                  : what == u"Count" ? "SELECT count(sum) FROM orders WHERE customer = ?1"
                                     : "SELECT sum FROM orders WHERE customer = ?1 ORDER BY id LIMIT 1");
  }
  std::int64_t Delete() {
    mFile.Run("DELETE FROM customers WHERE id <= " + std::to_string(kDeleted));
    SQLite::Statement const count(mFile, "SELECT count(*) FROM orders");
    sqlite3_step(count);
    return sqlite3_column_int64(count, 0);
  }

private:
  std::int64_t Select(char const* sql) {
    SQLite::Statement const select(mFile, sql);
    std::int64_t sum = 0;
    for (int i = 1; i <= kCustomers; ++i) {
      sqlite3_bind_int(select, 1, i);
      // A customer without orders adds nothing: sum gives a row with NULL, which reads as 0, and
      // the query with LIMIT gives no row.
      if (sqlite3_step(select) == SQLITE_ROW) sum += sqlite3_column_int64(select, 0);
      // SQLite refuses new values for a statement that has been stepped and not reset.
      sqlite3_reset(select);
    }
    return sum;
  }

  SQLite mFile;
};

}  // namespace

int main() {
  std::string folder = std::filesystem::temp_directory_path() / "velmar-related-XXXXXX";
  // mkdtemp writes the real name over the six X's in place, so folder holds the path from here on.
  Check(mkdtemp(folder.data()) != nullptr, "can't make a folder");
  Data const data;
  {
    // Declared before the stores, so the engine outlives them. The block ends all three before the
    // folder is removed.
    VaultineController controller;
    controller.Start(true, kCacheKB, nullptr, false, false);
    OurStore ours(folder + "/ours.jkd12", data);
    SQLiteStore theirs(folder + "/theirs.db", data);
    CompareOnce("sum_of_each_customers_orders", "sqlite", kCustomers, ours, theirs,
                [](auto& store) { return store.AddUp(u"Total"); });
    CompareOnce("first_related_value", "sqlite", kCustomers, ours, theirs,
                [](auto& store) { return store.AddUp(u"First"); });
    CompareOnce("count_of_each_customers_orders", "sqlite", kCustomers, ours, theirs,
                [](auto& store) { return store.AddUp(u"Count"); });
    // Has to stay last: it takes away customers and orders that the rows above read.
    CompareOnce("delete_customers_with_orders", "sqlite", kDeleted, ours, theirs,
                [](auto& store) { return store.Delete(); });
  }
  std::filesystem::remove_all(folder);
}
