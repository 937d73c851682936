#pragma once

#include <gtest/gtest.h>
#include <sys/mman.h>

#include "../support/Killed.h"
#include "../support/TestFolder.h"
#include "DBFieldCatalog.h"
#include "DBRecordCursor.h"
#include "DBSession.h"
#include "DBTableAlias.h"
#include "DBTableProxy.h"
#include "DBTransaction.h"
#include "HBTranLogManagerMain.h"
#include "RCNetworkStack.h"
#include "VQL.h"
#include "VaultineController.h"

namespace Velmar {

// What the processes of a test tell each other, however they end.
struct Board {
  std::atomic<int> port{0};
  std::atomic<int> answered{0};  // commits
  std::atomic<int> isDone{0};
};

// Somebody who works with lists of numbers, in a process of his own. What fails there is printed, and its answer is 1.
class Worker {
  std::string const mFolder;
  int mResult = 0;
  VaultineController mEngine;
  DBSession mSession;

public:
  explicit Worker(std::string const& folder)
      : mFolder(folder), mSession(DBAuthenticationInfo(u"Admin", u"")) {
    HBTranLogManagerMain::instance().SetPrefLogPath(PathOf("log/"));
    HBTranLogManagerMain::instance().SetPrefLogSize(2, 8);
  }
  UniversalPath PathOf(std::string const& name) const {
    return UniversalPath(unistring::FromUTF8(mFolder + "/" + name));
  }
  void Expect(bool isSo, char const* what, int code = 0) {
    if (isSo) return;
    std::fprintf(stderr, "%s: %d\n", what, code);
    mResult = 1;
  }
  int GetResult() const { return mResult; }

  // The database survives what its host doesn't, since it is logged.
  void Start(bool isLogged) {
    Expect(mEngine.Start(true, 16 << 10, nullptr, isLogged, isLogged), "no engine");
  }
  void Open(UniversalPath const& path, std::uint32_t flags = 0) {
    DBError const error =
        mSession.OpenFileUser(file, path, nullptr, DBAuthenticationInfo::EmptyInfo(), flags);
    Expect(error == 0, "can't open the file", error.GetCode());
    if (error != 0) ::_exit(mResult);
  }
  void Create(std::string const& name) {
    DBError const error = mSession.CreateFileUser(file, PathOf(name));
    DBExpressionEnv const formulas(file.get(), KUnknown);
    DBData done;
    Expect(error == 0 && VQL::ExecuteFileSQLTextResult(&formulas, Text(u"CREATE TABLE List (Number INT)"),
                                                       Text(), {}, done, u'\t', u'\n') == 0,
           "can't create a file");
  }
  void BeginToShare() {
    RCNetworkStack::SetListeningPort(0);
    RCNetworkStack::SetListening(RCNetworkStack::kListensPlainly);
    file->EnableQnappWithFullAccess();
    Expect(file->SetShareable(true) == 0, "can't share the file");
  }
  [[noreturn]] void Share(Board& board) {
    BeginToShare();
    board.port = mResult == 0 ? RCNetworkStack::GetListeningPort() : -1;
    for (;;) ::pause();
  }
  void OpenAsGuest(Board const& board, unistring const& host = u"127.0.0.1",
                   unistring const& name = u"Shared") {
    RCNetAddress address(host);
    address.SetPort(static_cast<std::uint16_t>(board.port.load()));
    UniversalPath path;
    MakePathFromNetAddress(path, address, name);
    Open(path);
  }

  DBRecordCursor Begin() const {
    return DBRecordCursor(*file, HBSerialKey<5>(file->GetTableAliasCatalog().GetKeyByName(u"List")));
  }
  static DBError Put(DBTransaction& transaction, DBRecordCursor& record, int number) {
    DBData value;
    value.SetAsNumber(FixPt(number));
    DBFieldCatalog& fields = record.GetTableProxy().GetFieldCatalog();
    DBField const field(fields, fields.GetKeyByName(u"Number"));
    return record.PutData(transaction, value, DBFieldSpec(record.GetTableAliasKey(), field.GetKey()), field);
  }
  static DBError Get(DBRecordCursor const& record, int& number, unistring const& name = u"Number") {
    DBData value;
    DBFieldCatalog& fields = record.GetTableProxy().GetFieldCatalog();
    DBField const field(fields, fields.GetKeyByName(name));
    DBError const error =
        record.GetData(value, DBFieldSpec(record.GetTableAliasKey(), field.GetKey()), field);
    number = static_cast<int>(value.GetAsNumber().AsLongLong());
    return error;
  }
  DBError Add(int number) const {
    DBTransaction transaction;
    DBRecordCursor record = Begin();
    DBError error = record.Create(transaction);
    if (error == 0) error = Put(transaction, record, number);
    return error == 0 ? transaction.Commit() : error;
  }
  std::vector<int> ReadAll() const {
    std::vector<int> numbers;
    for (DBRecordCursor record = Begin(); record.GetNext();) {
      if (Get(record, numbers.emplace_back()) != 0) numbers.back() = -1;
    }
    return numbers;
  }

  std::shared_ptr<DBFileUser> file;
};

// Hosts and guests that are killed.
class WorkersTest : public ::testing::Test {
protected:
  WorkersTest()
      : board(*new (::mmap(nullptr, sizeof(Board), PROT_READ | PROT_WRITE, MAP_SHARED | MAP_ANONYMOUS, -1, 0))
                  Board) {}
  ~WorkersTest() override { ::munmap(&board, sizeof(Board)); }

  // A process of its own for each, which ends with the test.
  template <class Work>
  pid_t StartWorker(std::string const& folder, Work const& work) {
    return StartProcess([&] {
      Worker worker(folder);
      work(worker);
      return worker.GetResult();
    });
  }
  pid_t StartHost() {
    board.port = 0;
    pid_t const host = StartWorker(folder.GetPath(), [&](Worker& worker) {
      worker.Start(true);
      worker.Create("Shared.jkd12");
      worker.Share(board);
    });
    EXPECT_TRUE(WaitUntil(host, [&] { return board.port != 0; }));
    return host;
  }

  TestFolder const folder, other;
  Board& board;
};

}  // namespace Velmar
