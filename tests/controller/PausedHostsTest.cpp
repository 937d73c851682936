#include <thread>

#include "Workers.h"
#include "vaultine/locks/DBLockType.h"
#include "vaultine/remote/HostRules.h"

namespace Velmar {
namespace {

using PausedHostsTest = WorkersTest;

// Counts the locks that guests have asked for.
struct CountingRules final : RCCallRules {
  bool MayPerform(RCTransaction const& call) override { return usual.MayPerform(call); }
  void PerformAs(RCTransaction const& call, std::function<void()> const& perform) override {
    constexpr int kLock = 60;
    usual.PerformAs(call, perform);
    locks += call.GetOpCode() == kLock;
  }
  void AddNews(RCConnection& guest) override { usual.AddNews(guest); }
  void Disconnected(RCConnection& peer) override { usual.Disconnected(peer); }
  HostRules usual;
  std::atomic<int> locks{0};
};

// The host makes a backup while a guest adds a calculation. What it depends on can only be stored behind that.
TEST_F(PausedHostsTest, CalculateWhatGuestsAddMeanwhile) {
  pid_t const host = StartWorker(folder.GetPath(), [&](Worker& worker) {
    worker.Start(false);
    worker.Create("Shared.jkd12");
    worker.Expect(worker.Add(3) == 0, "can't add");
    std::thread([&] {
      static CountingRules rules;
      while (board.isDone == 0) ::usleep(1000);
      RCNetworkStack::Get().SetCallRules(&rules);
      worker.Expect(worker.file->Pause(kDBLockR, 0) == 0, "can't pause");
      board.isDone = 2;
      while (rules.locks < 2) ::usleep(1000);  // the first was refused by then
      worker.Expect(worker.file->Resume() == 0, "can't resume");
    }).detach();
    worker.Share(board);
  });
  ASSERT_TRUE(WaitUntil(host, [&] { return board.port > 0; }));
  EXPECT_EQ(WaitForProcess(StartWorker(
                other.GetPath(),
                [&](Worker& worker) {
                  worker.Start(false);
                  worker.OpenAsGuest(board);
                  DBSchema schema(*worker.file);
                  DBFieldCatalog& fields = schema.GetFieldCatalog(worker.Begin().GetBaseTableKey());
                  DBField twice(fields, KUnknown);
                  worker.Expect(schema.Open() == 0 && fields.Open() == 0 && twice.Create() == 0, "no field");
                  worker.Expect(twice.SetName(u"Twice") == 0, "no name");
                  twice.SetFieldType(DBField::kCalculation);
                  twice.SetDataType(kDataNumber);
                  worker.Expect(twice.SetCalculation(DBField::kFieldFormula, KUnknown,
                                                     Text(unistring(u"Number * 2"))) == 0,
                                "no formula");
                  board.isDone = 1;
                  while (board.isDone != 2) ::usleep(1000);
                  worker.Expect(twice.Commit() == 0 && schema.Commit() == 0, "no edit");
                  for (int const expected : {6, 10}) {
                    DBRecordCursor record = worker.Begin();
                    worker.Expect(record.GetNext(), "no record");
                    int number = 0;
                    worker.Expect(Worker::Get(record, number, u"Twice") == 0 && number == expected,
                                  "not calculated", number);
                    DBTransaction changes;
                    worker.Expect(Worker::Put(changes, record, 5) == 0 && changes.Commit() == 0, "no change");
                  }
                })),
            0);
  KillProcess(host);
}

}  // namespace
}  // namespace Velmar
