// A host and a guest in two processes.
//   hosted host FILE PORT ROWS [KEY.pem CA.pem]       makes the file, shares it, and ends with its input
//   hosted guest HOST PORT NAME [KEY.pem CA.pem]      lists, opens, reads, finds
//   hosted trouble HOST PORT PROXY FILE NAME [long]   the same through a proxy that does what FILE says
//   hosted storm HOST PROXY FILE NAME THREADS SECONDS  commits while the proxy cuts
//   hosted sleeper HOST PORT NAME                     is stopped and woken while it changes a record
//   hosted calls HOST PORT THREADS BYTES [KEY CA]     calls per second
#include <sys/prctl.h>
#include <csignal>

#include <chrono>
#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <optional>
#include <thread>

#include "DBFieldCatalog.h"
#include "DBFind.h"
#include "DBQuickFind.h"
#include "DBRecordCursor.h"
#include "DBRelation.h"
#include "DBSchema.h"
#include "DBSession.h"
#include "DBTable.h"
#include "DBTableAlias.h"
#include "DBTableProxy.h"
#include "DBTransaction.h"
#include "VQL.h"
#include "VaultineController.h"
#include "support/ApplicationInfo.h"
#include "support/Task.h"
#include "support/Thread.h"
#include "vaultine/locks/DBLockError.h"
#include "vaultine/remote/Hosts.h"

using namespace Velmar;
using Clock = std::chrono::steady_clock;

static void Try(DBError const& error, char const* what) {
  if (error == 0) return;
  std::printf("%s: error %d %s\n", what, error.GetCode(),
              DBError::GetErrorDescriptionString(error).ToUTF8().c_str());
  std::exit(1);
}
static double Since(Clock::time_point begin) {
  return std::chrono::duration<double>(Clock::now() - begin).count();
}

static HBSerialKey<5> AddField(DBFieldCatalog& fields, unistring const& name, DBDataType type) {
  DBField field(fields, KUnknown);
  Try(field.Create(), "field");
  Try(field.SetName(name), "field name");
  field.SetFieldType(DBField::kDataField);
  field.SetDataType(type);
  Try(field.Commit(), "field commit");
  return field.GetKey();
}

static int Host(char** arguments, int count) {
  ApplicationInfo::SetApplicationType(ApplicationInfo::kServer);
  VaultineController engine;
  engine.Start(true, 65536, nullptr, false, false);
  {
    DBSession session;
    std::shared_ptr<DBFileUser> file;
    UniversalPath const path(unistring::FromUTF8(std::filesystem::absolute(arguments[0]).string()));
    std::filesystem::remove(arguments[0]);
    Try(session.CreateFileUser(file, path), "create");
    HBSerialKey<5> table = KUnknown;
    {
      DBSchema schema(*file);
      Try(schema.Open(), "schema");
      Try(schema.GetTableCatalog().Open(), "tables");
      Try(schema.GetRelationCatalog().Open(), "relations");
      DBTable made(schema.GetTableCatalog(), KUnknown);
      Try(made.Create(), "table");
      Try(made.SetName(u"Items"), "name");
      Try(made.Commit(), "table");
      table = made.GetKey();
      DBFieldCatalog& fields = schema.GetFieldCatalog(table);
      Try(fields.Open(), "fields");
      AddField(fields, u"Name", kDataText);
      AddField(fields, u"Price", kDataNumber);
      AddField(fields, u"Note", kDataText);
      Try(schema.Commit(), "schema commit");
    }
    DBFieldCatalog& fields = file->GetTableProxy(table).GetFieldCatalog();
    DBTransaction changes;
    DBRecordCursor cursor(*file, table);
    int const rows = std::atoi(arguments[2]);
    for (int i = 0; i < rows; ++i) {
      Try(cursor.Create(changes, nullptr, true), "record");
      unistring const texts[] = {unistring::FromASCII("Item " + std::to_string(i)),
                                 unistring::FromASCII(std::to_string(i % 1000)),
                                 u"a note of some length, as people write them"};
      static char16_t const* const names[] = {u"Name", u"Price", u"Note"};
      for (int f = 0; f < 3; ++f) {
        DBField const field(fields, fields.GetKeyByName(names[f]));
        DBData value;
        value.SetAsText(texts[f], file->GetLocale(), field.GetDataType());
        Try(cursor.PutData(changes, value, DBFieldSpec(table, field.GetKey()), field), "value");
      }
    }
    Try(changes.Commit(), "commit");
    Try(file->GetMainFile()->Flush(), "flush");
    Try(Hosts::Share(*file, static_cast<std::uint16_t>(std::atoi(arguments[1])),
                     count > 3 ? arguments[3] : "", count > 4 ? arguments[4] : ""),
        "share");
    if (char const* const patience = std::getenv("PATIENCE"))
      Hosts::SetPatience(60000, std::uint32_t(std::atoi(patience)));
    std::puts("ready");
    std::fflush(stdout);
    while (std::getchar() != EOF) {
    }
    Hosts::Stop();
  }
  engine.Shutdown();
  return 0;
}

static int Guest(char** arguments, int count) {
  std::uint16_t const port = static_cast<std::uint16_t>(std::atoi(arguments[1]));
  VaultineController engine;
  engine.Start(true, 65536, nullptr, false, false);
  {
    Clock::time_point begin = Clock::now();
    Try(Hosts::StartGuest(count > 3 ? arguments[3] : "", count > 4 ? arguments[4] : ""), "start");
    std::printf("ORB started in %.1f ms\n", Since(begin) * 1e3);
    std::vector<unistring> names;
    begin = Clock::now();
    Try(Hosts::GetFileList(arguments[0], port, names), "file list");
    std::printf("connected and listed in %.1f ms:", Since(begin) * 1e3);
    for (unistring const& name : names) std::printf(" %s", name.ToUTF8().c_str());
    std::puts("");

    DBSession session;
    std::shared_ptr<DBFileUser> file;
    UniversalPath path;
    path.SetType(unistring(kType_QNNet));
    path.SetPath(unistring::FromUTF8("/" + std::string(arguments[0]) + ":" + arguments[1] + "/"));
    path.SetName(unistring::FromUTF8(arguments[2]));
    std::uint64_t calls = Hosts::CountCalls();
    begin = Clock::now();
    DBError const wrong = session.OpenFileUser(file, path, nullptr, DBAuthenticationInfo(u"Admin", u"guess"));
    std::printf("wrong password: %d, %.1f ms, %ld calls\n", wrong.GetCode(), Since(begin) * 1e3,
                long(Hosts::CountCalls() - calls));
    calls = Hosts::CountCalls();
    begin = Clock::now();
    Try(session.OpenFileUser(file, path), "open");
    std::printf("opened %s in %.1f ms, %ld calls\n", file->GetDisplayName().ToUTF8().c_str(),
                Since(begin) * 1e3, long(Hosts::CountCalls() - calls));
    auto const report = [&](char const* what, long rows, std::uint64_t before, Clock::time_point from) {
      double const time = Since(from);
      std::printf("%s: %ld rows, %ld calls, %.1f ms, %.2f us a row\n", what, rows,
                  long(Hosts::CountCalls() - before), time * 1e3, rows ? time * 1e6 / double(rows) : 0);
      std::fflush(stdout);
    };
    HBSerialKey<5> const table = file->GetTableCatalog().GetKeyByName(u"Items");
    DBTableProxy& proxy = file->GetTableProxy(table);
    DBFieldCatalog& fields = proxy.GetFieldCatalog();
    DBField const name(fields, fields.GetKeyByName(u"Name"));
    DBField const price(fields, fields.GetKeyByName(u"Price"));
    std::printf("table %s, %ld records, field %s\n",
                file->GetTableCatalog().GetMemberName(table).ToUTF8().c_str(), long(proxy.GetRowCount()),
                name.GetName().ToUTF8().c_str());
    for (char const* const what : {"first reading", "second reading"}) {
      DBRecordCursor cursor(*file, table);
      DBData value;
      long rows = 0;
      double sum = 0;
      std::uint64_t const before = Hosts::CountCalls();
      begin = Clock::now();
      while (cursor.GetNext()) {
        Try(cursor.GetData(value, DBFieldSpec(table, price.GetKey()), price), "read");
        sum += std::atof(value.GetAsText().AsUnistring().ToUTF8().c_str());
        if (++rows == 1) {
          Try(cursor.GetData(value, DBFieldSpec(table, name.GetKey()), name), "read");
          std::printf("first: %s\n", value.GetAsText().AsUnistring().ToUTF8().c_str());
          report("  one record", 1, before, begin);
        }
      }
      report(what, rows, before, begin);
      std::printf("  sum %.0f\n", sum);
    }
    std::uint64_t before = Hosts::CountCalls();
    begin = Clock::now();
    DBData result;
    DBError const error = VQL::ExecuteSQLCalc(
        *file, u"SELECT COUNT(*), SUM(\"Price\") FROM \"Items\" WHERE \"Name\" LIKE 'Item 12%'", u",", u"|",
        {}, result);
    report("SQL", 0, before, begin);
    std::printf("  %d %s\n", error.GetCode(), result.GetAsText().AsUnistring().ToUTF8().c_str());
    // A change, a new record, and a deletion.
    before = Hosts::CountCalls();
    begin = Clock::now();
    {
      DBTransaction changes;
      DBRecordCursor cursor(*file, table);
      Try(DBError(cursor.GetNext() ? 0 : 101), "first record");
      DBData value;
      value.SetAsText(u"changed by a guest", file->GetLocale(), kDataText);
      Try(cursor.PutData(changes, value, DBFieldSpec(table, name.GetKey()), name), "change");
      std::printf("changed: %ld calls\n", long(Hosts::CountCalls() - before));
      DBRecordCursor made(*file, table);
      Try(made.Create(changes, nullptr, true), "create");
      Try(made.PutData(changes, value, DBFieldSpec(table, name.GetKey()), name), "fill");
      std::printf("created: %ld calls\n", long(Hosts::CountCalls() - before));
      Try(changes.Commit(), "commit");
    }
    report("change and new record committed", 2, before, begin);
    {
      DBRecordCursor cursor(*file, table);
      DBData value;
      Try(DBError(cursor.GetNext() ? 0 : 101), "first record");
      Try(cursor.GetData(value, DBFieldSpec(table, name.GetKey()), name), "read again");
      std::printf("now: \"%s\", %ld records\n", value.GetAsText().AsUnistring().ToUTF8().c_str(),
                  long(proxy.GetRowCount()));
    }
    for (int rows : {1, 100, 10000}) {
      before = Hosts::CountCalls();
      begin = Clock::now();
      DBTransaction changes;
      DBRecordCursor made(*file, table);
      DBData value;
      value.SetAsText(u"one of many", file->GetLocale(), kDataText);
      for (int i = 0; i < rows; ++i) {
        Try(made.Create(changes, nullptr, true), "create");
        Try(made.PutData(changes, value, DBFieldSpec(table, name.GetKey()), name), "fill");
      }
      Try(changes.Commit(), "commit");
      report("new records", rows, before, begin);
    }
    std::printf("%ld records\n", long(proxy.GetRowCount()));
    Try(session.CloseFileUser(file), "close");
  }
  Hosts::Stop();
  engine.Shutdown();
  return 0;
}

// hold: changes the first record and commits at the next line. watch: tries to change it, too, and tells its value each
// time it is another one, without a call of its own in between.
static int Pair(char** arguments, bool holds) {
  VaultineController engine;
  engine.Start(true, 65536, nullptr, false, false);
  {
    Try(Hosts::StartGuest("", ""), "start");
    DBSession session;
    session.SetSessionName(holds ? u"Holder" : u"Watcher");
    std::shared_ptr<DBFileUser> file;
    UniversalPath path;
    path.SetType(unistring(kType_QNNet));
    path.SetPath(unistring::FromUTF8("/" + std::string(arguments[0]) + ":" + arguments[1] + "/"));
    path.SetName(unistring::FromUTF8(arguments[2]));
    Try(session.OpenFileUser(file, path), "open");
    HBSerialKey<5> const table = file->GetTableCatalog().GetKeyByName(u"Items");
    DBFieldCatalog& fields = file->GetTableProxy(table).GetFieldCatalog();
    DBField const name(fields, fields.GetKeyByName(u"Name"));
    DBRecordCursor cursor(*file, table);
    cursor.GetNext();
    DBData value;
    DBTransaction changes;
    value.SetAsText(u"held and committed", file->GetLocale(), kDataText);
    DBError error = cursor.PutData(changes, value, DBFieldSpec(table, name.GetKey()), name);
    if (std::getenv("PATIENT")) {
      Clock::time_point const begin = Clock::now();
      while (error == 301 && Since(begin) < 20) {
        std::this_thread::sleep_for(std::chrono::milliseconds(5));
        error = cursor.PutData(changes, value, DBFieldSpec(table, name.GetKey()), name);
      }
      std::printf("at %ld: ",
                  long(std::chrono::system_clock::now().time_since_epoch().count() / 1000000 % 100000));
    }
    std::printf("change: %d %s\n", error.GetCode(),
                DBError::GetErrorDescriptionString(error).ToUTF8().c_str());
    DBLockError detail(0);
    if (detail.Retrieve(error)) std::printf("by: %s\n", detail.GetConflictNameList().ToUTF8().c_str());
    std::fflush(stdout);
    if (holds) {
      std::getchar();
      Clock::time_point const begin = Clock::now();
      DBError const committed = changes.Commit();
      std::printf("commit: %d after %.1f ms, at %ld\n", committed.GetCode(), Since(begin) * 1e3,
                  long(std::chrono::system_clock::now().time_since_epoch().count() / 1000000 % 100000));
      std::fflush(stdout);
      while (std::getchar() != EOF) {
      }
    } else {
      changes.Abort();
      std::string last;
      for (Clock::time_point const begin = Clock::now(); Since(begin) < 4;) {
        DBRecordCursor reader(*file, table, cursor.GetRowKey());
        DBError const read = reader.GetData(value, DBFieldSpec(table, name.GetKey()), name);
        std::string const now =
            read == 0 ? value.GetAsText().AsUnistring().ToUTF8() : "error " + std::to_string(read.GetCode());
        if (now != last) {
          std::printf("value: %s, at %ld\n", now.c_str(),
                      long(std::chrono::system_clock::now().time_since_epoch().count() / 1000000 % 100000));
          std::fflush(stdout);
          last = now;
        }
        std::this_thread::sleep_for(std::chrono::milliseconds(1));
      }
    }
    session.CloseFileUser(file);
  }
  Hosts::Stop();
  engine.Shutdown();
  return 0;
}

static int Calls(char** arguments, int count) {
  VaultineController engine;
  engine.Start(true, 65536, nullptr, false, false);
  std::uint16_t const port = static_cast<std::uint16_t>(std::atoi(arguments[1]));
  Try(Hosts::StartGuest(count > 4 ? arguments[4] : "", count > 5 ? arguments[5] : ""), "start");
  int const threads = std::atoi(arguments[2]);
  auto const bytes = static_cast<std::uint32_t>(std::atoi(arguments[3]));
  Try(Hosts::Ping(arguments[0], port, bytes), "ping");
  std::atomic<long> done{0};
  Clock::time_point const begin = Clock::now();
  {
    std::vector<std::jthread> workers;
    for (int i = 0; i < threads; ++i)
      workers.emplace_back([&] {
        TaskHandler handler;
        if (std::getenv("WATCHED")) Thread::CurrentThread()->SetTaskHandler(&handler);
        while (Since(begin) < 2) {
          Try(Hosts::Ping(arguments[0], port, bytes), "ping");
          ++done;
        }
        Thread::CurrentThread()->SetTaskHandler(nullptr);
      });
  }
  double const time = Since(begin);
  std::printf("%d threads, %u bytes each way: %.0f calls/s, %.1f us a call\n", threads, bytes,
              double(done) / time, time * threads * 1e6 / double(done));
  Hosts::Stop();
  engine.Shutdown();
  return 0;
}

// Somebody who has not logged in, and knows the calls. Then one who sends whatever comes to his mind.
static int Hostile(char** arguments) {
  VaultineController engine;
  engine.Start(true, 65536, nullptr, false, false);
  Try(Hosts::StartGuest("", ""), "start");
  std::uint16_t const port = static_cast<std::uint16_t>(std::atoi(arguments[1]));
  std::string reply;
  auto const number = [](std::uint64_t value, int size) {
    std::string bytes;
    for (int i = size - 1; i >= 0; --i) bytes += static_cast<char>(value >> (8 * i));
    return bytes;
  };
  int served = 0;
  for (int file = 1; file < 20; ++file) {
    for (std::string const& key : {std::string("\x01\x03", 2), std::string("\x02\x80\x01\x01\x05", 5),
                                   std::string("\x01\x17\x01\x01\x01\x05", 6)}) {
      std::string const call = number(90, 1) + number(0, 7) + number(1, 4) + number(std::uint64_t(file), 4) +
                               number(0, 4) + number(0, 4) + number(0, 8) + number(0, 8) + number(0xFFFF, 2) +
                               number(0, 1) + key + number(key.size(), 1);
      Try(Hosts::Raw(arguments[0], port, call, reply), "raw");
      if (reply.size() > 60) ++served;
    }
  }
  std::printf("without a login: %d of 57 readings answered with data\n", served);
  // The same from one who has.
  DBSession session;
  std::shared_ptr<DBFileUser> file;
  std::uint64_t own = 1, serial = 1;
  if (arguments[4]) {
    UniversalPath path;
    path.SetType(unistring(kType_QNNet));
    path.SetPath(unistring::FromUTF8("/" + std::string(arguments[0]) + ":" + arguments[1] + "/"));
    path.SetName(unistring::FromUTF8(arguments[4]));
    Try(session.OpenFileUser(file, path), "open");
    own = session.GetSessionID();
    serial = std::uint64_t(file->GetMainFile()->GetRemoteSerialNumber());
  }
  std::uint64_t state = std::strtoull(arguments[3], nullptr, 10);
  auto const random = [&](std::uint64_t below) {
    state = state * 6364136223846793005u + 1442695040888963407u;
    return (state >> 33) % below;
  };
  long calls = 0;
  static int const opcodes[] = {77, 78, 80, 81, 90, 92, 60, 62, 71, 14, 70, 127, 65, 86, 89};
  for (Clock::time_point const begin = Clock::now(); Since(begin) < std::atof(arguments[2]); ++calls) {
    std::string call = number(std::uint64_t(opcodes[random(15)]), 1) + number(0, 7) + number(own, 4) +
                       number(serial, 4) + number(0, 4);
    std::size_t const size = random(8) == 0 ? random(5000) : random(120);
    while (call.size() < size) {
      switch (random(4)) {
        case 0:
          call += number(random(300), 4);
          break;
        case 1:
          call += number(0xFFFFFFFFFFFFFFFF, int(random(9)));
          break;
        case 2:
          call += "\x01\x05";
          break;
        default:
          call += static_cast<char>(random(256));
      }
    }
    if (Hosts::Raw(arguments[0], port, call, reply) != 0 && Hosts::Ping(arguments[0], port, 10) != 0) {
      std::printf("the host is gone after %ld calls\n", calls);
      return 1;
    }
  }
  std::printf("%ld calls of rubbish, and the host goes on\n", calls);
  std::fflush(stdout);
  if (file) session.CloseFileUser(file);
  Hosts::Stop();
  engine.Shutdown();
  return 0;
}

// A guest behind proxy.py, whose file he writes, and another one beside it. What a person meets: a host that stands still, a
// connection that is cut while records are being changed, and others who go on meanwhile.
struct Impatient final : TaskHandler {
  bool Continue(Task&) override {
    if (Since(begin) > 1) Hosts::GiveUp(*file);
    return Since(begin) <= 1;
  }
  DBFileUser* file = nullptr;
  Clock::time_point begin;
};

struct Items {
  Items(std::string const& host, std::string const& port, std::string const& name) {
    UniversalPath path;
    path.SetType(unistring(kType_QNNet));
    path.SetPath(unistring::FromUTF8("/" + host + ":" + port + "/"));
    path.SetName(unistring::FromUTF8(name));
    Try(session.OpenFileUser(file, path), "open");
    table = file->GetTableCatalog().GetKeyByName(u"Items");
    fields = &file->GetTableProxy(table).GetFieldCatalog();
    field.emplace(*fields, fields->GetKeyByName(u"Name"));
  }
  ~Items() { session.CloseFileUser(file); }
  std::string Read(std::uint64_t row) {
    DBRecordCursor cursor(*file, table, HBSerialKey<9>(row));
    DBData value;
    DBError const error = cursor.GetData(value, DBFieldSpec(table, field->GetKey()), *field);
    return error == 0 ? value.GetAsText().AsUnistring().ToUTF8() : "error " + std::to_string(error.GetCode());
  }
  DBError Change(DBTransaction& changes, std::uint64_t row, unistring const& text) {
    DBRecordCursor cursor(*file, table, HBSerialKey<9>(row));
    DBData value;
    value.SetAsText(text, file->GetLocale(), kDataText);
    return cursor.PutData(changes, value, DBFieldSpec(table, field->GetKey()), *field);
  }
  long ReadAll() {
    DBRecordCursor cursor(*file, table);
    DBData value;
    long rows = 0;
    for (; cursor.GetNext(); ++rows)
      Try(cursor.GetData(value, DBFieldSpec(table, field->GetKey()), *field), "read");
    return rows;
  }
  DBSession session;
  std::shared_ptr<DBFileUser> file;
  HBSerialKey<5> table;
  DBFieldCatalog* fields = nullptr;
  std::optional<DBField> field;
};

static int Trouble(char** arguments) {
  VaultineController engine;
  engine.Start(true, 65536, nullptr, false, false);
  Try(Hosts::StartGuest("", ""), "start");
  std::string const host = arguments[0];
  auto const line = [&](char const* how) {
    std::ofstream(arguments[3]) << how << std::endl;
    std::printf("-- %s\n", how);
  };
  auto const failures = [bad = 0](bool isRight, char const* what) mutable {
    std::printf("%s %s\n", isRight ? "ok   " : "WRONG", what);
    std::fflush(stdout);
    return bad += !isRight;
  };
  auto check = failures;
  int bad = 0;
  line("ok");
  {
    Items other(host, arguments[1], arguments[4]);  // straight
    Items items(host, arguments[2], arguments[4]);  // through the proxy
    bool const isLong = arguments[5] != nullptr;
    if (!isLong) Hosts::SetPatience(2000, 1000);
    items.Read(1);
    line("stall");
    Clock::time_point begin = Clock::now();
    std::string read = items.Read(500);  // on this thread
    std::printf("a host that stands still: %s after %.2f s, then %s\n", read.c_str(), Since(begin),
                items.Read(1).c_str());
    bad = check(read == "error 20603", "the call ends with its reason");
    line("ok");
    Hosts::SetPatience(60000, 30000);
    begin = Clock::now();
    Try(Hosts::Reconnect(*items.file), "reconnect");
    std::printf("reconnected in %.1f ms: %s\n", Since(begin) * 1e3, items.Read(500).c_str());
    bad = check(items.Read(500) == "Item 499", "it goes on where it was");

    line("stall");
    Impatient impatient;
    impatient.file = items.file.get();
    impatient.begin = begin = Clock::now();
    Thread::CurrentThread()->SetTaskHandler(&impatient);
    read = items.Read(700);
    Thread::CurrentThread()->SetTaskHandler(nullptr);
    std::printf("given up by its user: %s after %.2f s\n", read.c_str(), Since(begin));
    bad = check(read == "error 20603" && Since(begin) < 1.5, "he need not wait");
    line("ok");
    Try(Hosts::Reconnect(*items.file), "reconnect");

    long const rows = items.ReadAll();
    DBTransaction changes;
    Try(items.Change(changes, 1, u"changed by a guest"), "change");
    {
      DBRecordCursor made(*items.file, items.table);
      Try(made.Create(changes, nullptr, true), "create");
      DBData value;
      value.SetAsText(unistring(std::u16string(
                          std::size_t(std::getenv("LONG") ? std::atoi(std::getenv("LONG")) : 300000), u'x')),
                      items.file->GetLocale(), kDataText);
      Try(made.PutData(changes, value, DBFieldSpec(items.table, items.field->GetKey()), *items.field),
          "fill");
    }
    line("cut");
    DBError error = changes.Commit();
    std::printf("commit: %d, %ld records still held\n", error.GetCode(), long(changes.GetRowCount()));
    bad = check(error == 20603 && changes.GetRowCount() == 2, "a commit that fails loses nothing");
    {
      DBTransaction meanwhile;
      Try(other.Change(meanwhile, 50, u"changed meanwhile"), "change of another");
      DBRecordCursor made(*other.file, other.table);
      Try(made.Create(meanwhile, nullptr, true), "create of another");
      DBRecordCursor gone(*other.file, other.table, HBSerialKey<9>(60));
      Try(gone.Delete(meanwhile), "deletion of another");
      Try(meanwhile.Commit(), "commit of another");
    }
    line("ok");
    std::uint64_t calls = Hosts::CountCalls();
    begin = Clock::now();
    Try(Hosts::Reconnect(*items.file), "reconnect");
    error = changes.RelockRecords();
    std::printf("reconnected in %.1f ms, locked again: %d, %ld calls\n", Since(begin) * 1e3, error.GetCode(),
                long(Hosts::CountCalls() - calls));
    bad = check(error == 0, "nobody has touched the records");
    DBTransaction refused;
    bad = check(other.Change(refused, 1, u"x") == 301, "others are refused them");
    calls = Hosts::CountCalls();
    bad = check(items.Read(50) == "changed meanwhile", "what others did is there");
    std::string const gone = items.Read(60);
    long const now = items.ReadAll();
    std::printf("a deleted record: %s; %ld records, there were %ld\n", gone.c_str(), now, rows);
    bad = check(gone == "error 101" && now == rows + 1, "so is what they deleted and made, beside one's own");
    std::printf("%ld calls for it\n", long(Hosts::CountCalls() - calls));
    error = changes.Commit();
    bad = check(error == 0, "the commit can be made again");
    std::this_thread::sleep_for(std::chrono::milliseconds(600));
    bad = check(other.Read(1) == "changed by a guest" && other.ReadAll() == rows + 1, "and others see it");
    std::printf("the other one: %s; %ld records; oneself %ld\n", other.Read(1).c_str(), other.ReadAll(),
                items.ReadAll());
    int longOnes = 0;
    for (std::uint64_t row = std::uint64_t(rows); row < std::uint64_t(rows) + 200; ++row)
      longOnes +=
          other.Read(row) ==
          std::string(std::size_t(std::getenv("LONG") ? std::atoi(std::getenv("LONG")) : 300000), 'x');
    bad = check(longOnes == 1, "long values as well");

    Try(items.Change(changes, 2, u"mine"), "change");
    line("cut");
    items.Read(999999);
    static_cast<void>(Hosts::Ping(host, std::uint16_t(std::atoi(arguments[2])), 10));
    std::this_thread::sleep_for(std::chrono::milliseconds(1500));  // the host lets the locks go
    {
      DBTransaction meanwhile;
      Try(other.Change(meanwhile, 2, u"theirs"), "change of another");
      Try(meanwhile.Commit(), "commit of another");
    }
    line("ok");
    Try(Hosts::Reconnect(*items.file), "reconnect");
    error = changes.RelockRecords();
    DBError const late = changes.Commit();
    std::printf("locked again: %d, commit: %d\n", error.GetCode(), late.GetCode());
    bad = check(error == 307 && late == 307, "whose record another has changed can't overwrite it");
    changes.Abort();
    bad = check(items.Read(2) == "theirs", "but sees what it is now");
    DBTransaction again;
    bad = check(items.Change(again, 2, u"mine") == 0 && again.Commit() == 0, "and can change it anew");
  }
  Clock::time_point const begin = Clock::now();
  Hosts::Stop();
  engine.Shutdown();
  std::printf("stopped in %.1f ms; %d wrong\n", Since(begin) * 1e3, bad);
  return bad != 0;
}

// Sessions that share one copy, each with a record of its own that counts its commits, behind a proxy that is cut again and
// again. None may be lost or made twice.
static int Storm(char** arguments) {
  VaultineController engine;
  engine.Start(true, 65536, nullptr, false, false);
  Try(Hosts::StartGuest("", ""), "start");
  std::atomic<bool> isOver{false};
  std::atomic<long> commits{0}, reconnections{0}, relocked{0}, refused{0}, wrong{0};
  int const count = std::atoi(arguments[4]);
  auto const how = [&](char const* what) { std::ofstream(arguments[2]) << what << std::endl; };
  how("ok");
  {
    std::vector<std::jthread> workers;
    for (int i = 0; i < count; ++i)
      workers.emplace_back([&, i] {
        Items items(arguments[0], arguments[1], arguments[3]);
        std::uint64_t const row = std::uint64_t(i + 1);
        long own = 0;
        DBError error;
        int attempts = 0;
        auto const goOn = [&] {
          if (++attempts % 1000 == 0)
            std::printf("%d: still error %d\n", i, error.GetCode()), std::fflush(stdout);
          while (error == 20603 || error == 20602 || error == 8002 || error == 100) {
            error = Hosts::Reconnect(*items.file);
            if (error == 0) ++reconnections;
            if (error != 0) std::this_thread::sleep_for(std::chrono::milliseconds(20));
          }
        };
        while (!isOver) {
          DBTransaction changes;
          error = items.Change(changes, row, unistring::FromASCII(std::to_string(own + 1)));
          if (error == 0) error = changes.Commit();
          while (error != 0 && changes.GetRowCount() != 0) {
            goOn();
            error = changes.RelockRecords();
            if (error == 0) ++relocked;
            if (error == 307) break;  // it has come through, though its answer has not
            if (error == 0) error = changes.Commit();
          }
          if (error == 0) {
            ++own, ++commits;
          } else if (error == 307) {
            changes.Abort();
            ++refused;
            std::string text = items.Read(row);
            while (text.starts_with("error")) {
              error = std::atoi(text.c_str() + 6);
              goOn();
              text = items.Read(row);
            }
            if (text == std::to_string(own + 1))
              ++own;
            else
              ++wrong, std::printf("%d: %s instead of %ld\n", i, text.c_str(), own + 1),
                  own = std::atol(text.c_str());
          } else {
            goOn();
          }
          items.Read(100 + std::uint64_t(std::rand() % 1500));
        }
        std::string text = items.Read(row);
        while (text.starts_with("error")) {
          error = std::atoi(text.c_str() + 6);
          goOn();
          text = items.Read(row);
        }
        if (text != std::to_string(own))
          ++wrong, std::printf("%d: %s at the end, not %ld\n", i, text.c_str(), own);
      });
    for (Clock::time_point const begin = Clock::now(); Since(begin) < std::atof(arguments[5]);) {
      std::this_thread::sleep_for(std::chrono::milliseconds(300 + std::rand() % 300));
      how("cut");
      std::this_thread::sleep_for(std::chrono::milliseconds(std::rand() % 100));
      how("ok");
    }
    isOver = true;
  }
  std::printf("%ld commits, %ld reconnections, %ld times locked again, %ld refused, %ld wrong\n",
              commits.load(), reconnections.load(), relocked.load(), refused.load(), wrong.load());
  Hosts::Stop();
  engine.Shutdown();
  return wrong != 0;
}

// One who falls asleep with a changed record: stopped after "asleep", and woken again.
static int Sleeper(char** arguments) {
  VaultineController engine;
  engine.Start(true, 65536, nullptr, false, false);
  Try(Hosts::StartGuest("", ""), "start");
  {
    Items items(arguments[0], arguments[1], arguments[2]);
    long const rows = items.ReadAll();
    DBTransaction changes;
    Try(items.Change(changes, 5, u"before the sleep"), "change");
    std::puts("asleep");
    std::fflush(stdout);
    std::getchar();
    DBError error = changes.Commit();
    std::printf("commit: %d\n", error.GetCode());
    if (error != 0) {
      std::uint64_t const calls = Hosts::CountCalls();
      Clock::time_point const begin = Clock::now();
      Try(Hosts::Reconnect(*items.file), "reconnect");
      error = changes.RelockRecords();
      std::printf("reconnected in %.1f ms, %ld calls, locked again: %d\n", Since(begin) * 1e3,
                  long(Hosts::CountCalls() - calls), error.GetCode());
      std::printf("commit: %d\n", changes.Commit().GetCode());
    }
    std::uint64_t const calls = Hosts::CountCalls();
    std::printf("%ld records, then %ld; the first: %s; %ld calls\n", rows, items.ReadAll(),
                items.Read(1).c_str(), long(Hosts::CountCalls() - calls));
  }
  Hosts::Stop();
  engine.Shutdown();
  return 0;
}

int main(int count, char** arguments) {
  prctl(PR_SET_PDEATHSIG, SIGKILL);
  std::string const what = count > 1 ? arguments[1] : "";
  if (what == "host") return Host(arguments + 2, count - 2);
  if (what == "hold" || what == "watch") return Pair(arguments + 2, what == "hold");
  if (what == "storm") return Storm(arguments + 2);
  if (what == "sleeper") return Sleeper(arguments + 2);
  if (what == "trouble") return Trouble(arguments + 2);
  if (what == "hostile") return Hostile(arguments + 2);
  if (what == "guest") return Guest(arguments + 2, count - 2);
  return Calls(arguments + 2, count - 2);
}
