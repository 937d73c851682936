// Tables of a MySQL as an application reads them, beside the bare calls of its driver.
#include <sql.h>
#include <sqlext.h>
#include <sqlucode.h>

#include <memory>
#include <string>

#include "Benchmark.h"
#include "DBDataSource.h"
#include "DBFieldCatalog.h"
#include "DBFileReference.h"
#include "DBRecordCursor.h"
#include "DBRequestSet.h"
#include "DBSession.h"
#include "DBTable.h"
#include "DBTableAlias.h"
#include "DBTableProxy.h"
#include "DBTransaction.h"
#include "MariaDB.h"
#include "VaultineController.h"

using namespace Velmar;

namespace {

constexpr int kRows = 100'000;
constexpr int kManyRows = 1'000'000;
constexpr int kFinds = 200;

// Our side: a file that refers to the data source "shop" and reads its tables through occurrences.
// The constructor makes the reference that Import needs.
struct Ours {
  explicit Ours(std::string const& folder) {
    UniversalPath const path(unistring::FromUTF8(folder + "/external.jkd12"));
    Check(session.CreateFileUser(file, path) == 0, "can't create a file");
    DBFileReference member(file->GetFileRefCatalog(), KUnknown);
    bool isInvalid = false;
    Check(member.Create() == 0 && member.SetName(u"Shop") == 0, "can't refer to the data source");
    member.SetDsn(u"shop");
    Check(member.SetOdbcAuthProperties({u"\"root\"", u"\"\"", {}}, isInvalid) == 0 && member.Commit() == 0,
          "can't refer to the data source");
    // Import ties each table and its occurrence to the data source by this key.
    reference = member.GetKey();
  }
  // Makes a table that names its counterpart on the server, lets the source create the fields from
  // the columns there, and then puts an occurrence on it. The schema is committed last, when all
  // parts are in place. The key returned is the occurrence's, which is what ReadAll and Find
  // expect, not the table's.
  HBSerialKey<5> Import(char16_t const* name) {
    DBSchema schema(*file);
    Check(schema.Open() == 0 && schema.GetTableCatalog().Open() == 0 &&
              schema.GetTableAliasCatalog().Open() == 0,
          "can't open the schema");
    DBTable table(schema.GetTableCatalog(), KUnknown);
    Check(table.Create() == 0 && table.SetName(name) == 0, "can't create a table");
    table.SetFileRefKey(reference);
    table.SetTableIdentity(ODBCTableIdentity(reference, u"shop", {}, name));
    Check(table.Commit() == 0, "can't create a table");
    DBDataSource& source = *file->GetForeignDataSource(reference, true);
    Check(source.Connect() == 0 && source.SyncTable(table, DBDataSource::kCreateFields) == 0,
          "can't read the table");
    DBTableAlias occurrence(schema.GetTableAliasCatalog(), KUnknown);
    Check(occurrence.Create(HBSerialKey<5>(table.GetKey()), reference) == 0 &&
              occurrence.SetName(name) == 0 && occurrence.Commit() == 0 && schema.Commit() == 0,
          "can't import the table");
    return HBSerialKey<5>(occurrence.GetKey());
  }
  DBFieldSpec GetField(HBSerialKey<5> const& table, char16_t const* name) const {
    return {table, HBSerialKey<5>(file->GetTableProxy(table).GetFieldCatalog().GetKeyByName(name))};
  }
  // Adds up the text length of the three fields over all records, the same sum that Theirs::Read
  // makes. Row 1 holds "1", "name of 1" and "7", which gives 1 + 9 + 1 = 11.
  std::int64_t ReadAll(HBSerialKey<5> const& table) {
    DBTableProxy& proxy = file->GetTableProxy(table);
    // CompareWithPeer calls this many times, and without the reset later passes could be answered
    // from rows already held instead of by the server.
    proxy.ResetForeignDataSource(proxy.GetForeignDataSource());  // what was read goes
    DBFieldSpec const specs[] = {GetField(table, u"id"), GetField(table, u"name"),
                                 GetField(table, u"amount")};
    // Specs and fields are looked up once, before the loop, so their cost doesn't grow with the
    // rows.
    DBField const fields[] = {{*file, specs[0]}, {*file, specs[1]}, {*file, specs[2]}};
    std::int64_t units = 0;
    DBData value;
    for (DBRecordCursor cursor(*file, table); cursor.GetNext();) {
      for (int i = 0; i < 3; ++i) {
        Check(cursor.GetData(value, specs[i], fields[i]) == 0, "can't read a record");
        units += static_cast<std::int64_t>(value.GetAsText().View().size());
      }
    }
    return units;
  }
  // Asks for one id by a request record, then reads the name from the first record found and
  // returns its length. The transaction for the request isn't committed: it only carries what is
  // typed into the request.
  std::int64_t Find(HBSerialKey<5> const& table, int id) {
    DBTransaction typing;
    auto const requests = DBRequestSet::Create(*file, table);
    DBRequestCursor request(requests);
    DBFieldSpec const spec = GetField(table, u"id");
    DBData value;
    value.SetAsNumber(FixPt(id));
    Check(request.Create(typing) == 0 && request.PutData(typing, value, spec, DBField(*file, spec)) == 0,
          "can't ask");
    auto const found = DBResultSet::Create(*file, table);
    Check(found->Find(requests) == 0, "found nothing");
    DBRecordCursor row(found);
    DBFieldSpec const name = GetField(table, u"name");
    // A new cursor stands before the first record, so GetNext has to come before the data.
    Check(row.GetNext() && row.GetData(value, name, DBField(*file, name)) == 0, "can't read what was found");
    return static_cast<std::int64_t>(value.GetAsText().View().size());
  }

  DBSession session;
  std::shared_ptr<DBFileUser> file;
  HBSerialKey<5> reference = KUnknown;
};

class Theirs {
public:
  Theirs() {
    SQLAllocHandle(SQL_HANDLE_ENV, SQL_NULL_HANDLE, &mEnvironment);
    // ODBC wants its version set before a connection can be allocated from the environment.
    SQLSetEnvAttr(mEnvironment, SQL_ATTR_ODBC_VERSION, reinterpret_cast<SQLPOINTER>(SQL_OV_ODBC3), 0);
    SQLAllocHandle(SQL_HANDLE_DBC, mEnvironment, &mConnection);
    Check(SQL_SUCCEEDED(SQLDriverConnect(mConnection, nullptr, Text("DSN=shop;UID=root"), SQL_NTS, nullptr, 0,
                                         nullptr, SQL_DRIVER_NOPROMPT)),
          "can't connect");
  }
  ~Theirs() {
    // ODBC asks for this order: disconnect, then free the connection, then the environment it came
    // from.
    SQLDisconnect(mConnection);
    SQLFreeHandle(SQL_HANDLE_DBC, mConnection);
    SQLFreeHandle(SQL_HANDLE_ENV, mEnvironment);
  }
  // The length of all that a statement answers.
  std::int64_t Read(std::string const& statement, int columns) {
    SQLHSTMT handle = nullptr;
    SQLAllocHandle(SQL_HANDLE_STMT, mConnection, &handle);
    Check(SQL_SUCCEEDED(SQLExecDirect(handle, Text(statement.c_str()), SQL_NTS)), statement.c_str());
    // Room for at most three columns of 127 units and an ending zero each. The longest value here
    // is a name, which the table limits to 40.
    SQLWCHAR values[3][128];
    SQLLEN lengths[3] = {};
    // Columns are bound once, counted from 1, and the driver then fills the same buffers at each
    // fetch.
    for (int i = 0; i < columns; ++i)
      SQLBindCol(handle, static_cast<SQLUSMALLINT>(i + 1), SQL_C_WCHAR, values[i], sizeof values[i],
                 &lengths[i]);
    std::int64_t units = 0;
    while (SQL_SUCCEEDED(SQLFetch(handle))) {
      // The driver reports bytes, and a unit has two: "name of 1" comes as 18 and counts 9. A NULL
      // is reported as -1, which the division turns into 0.
      for (int i = 0; i < columns; ++i) units += lengths[i] / 2;
    }
    SQLFreeHandle(SQL_HANDLE_STMT, handle);
    return units;
  }

private:
  static SQLCHAR* Text(char const* text) { return reinterpret_cast<SQLCHAR*>(const_cast<char*>(text)); }
  SQLHENV mEnvironment = nullptr;
  SQLHDBC mConnection = nullptr;
};

void Measure(std::string const& folder) {
  QNODBC::MariaDB const& server = QNODBC::MariaDB::GetEmpty();
  std::string const columns = "(id INT PRIMARY KEY, name VARCHAR(40), amount INT)";
  // MariaDB answers seq_1_to_N with the numbers from 1 to N. The count is appended below, so
  // seq_1_to_100000 fills the smaller table.
  std::string const rows =
      " SELECT seq AS id, CONCAT('name of ', seq) AS name, seq * 7 AS amount FROM seq_1_to_";
  // The tables have to be there before Import, which takes the fields from their columns.
  server.Run("USE shop; CREATE TABLE some" + columns + rows + std::to_string(kRows) + "; CREATE TABLE many" +
             columns + rows + std::to_string(kManyRows));
  Ours ours(folder);
  Theirs theirs;
  HBSerialKey<5> const some = ours.Import(u"some");
  HBSerialKey<5> const many = ours.Import(u"many");
  // Compares the sums once, before any timing, so that the rows below measure two readers that do
  // the same work.
  Check(ours.ReadAll(some) == theirs.Read("SELECT * FROM some", 3), "the two read different values");
  CompareWithPeer(
      "read_100000_rows", "odbc", kRows, [&] { Consume(ours.ReadAll(some)); },
      [&] { Consume(theirs.Read("SELECT * FROM some", 3)); });
  CompareWithPeer(
      "find_key_among_a_million", "odbc", kFinds,
      [&] {
        // The ids run from 4321 to 4321 * 200 = 864,200, all within the million rows, so each find
        // meets a record. The peer asks for the same ids.
        for (int i = 0; i < kFinds; ++i) Consume(ours.Find(many, 4321 * (i + 1)));
      },
      [&] {
        for (int i = 0; i < kFinds; ++i)
          Consume(theirs.Read("SELECT name FROM many WHERE id = " + std::to_string(4321 * (i + 1)), 1));
      });
}

}  // namespace

int main() {
  std::string const folder =
      std::filesystem::temp_directory_path() / ("bench_external" + std::to_string(getpid()));
  std::filesystem::create_directory(folder);
  VaultineController engine;
  // The engine has to run before Measure creates a session and a file.
  Check(engine.Start(true, 400 << 10, nullptr, false, false), "the engine does not start");
  Measure(folder);
  std::filesystem::remove_all(folder);
}
