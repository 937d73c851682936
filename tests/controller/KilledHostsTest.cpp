/*
 * Runs hosts and guests as processes of their own, kills one of them at work, and has another
 * process read what is left in the file. The processes tell each other through the board how far
 * they are. Where commits are counted, a guest stores a number in answered after the commit has
 * succeeded, so the board lags behind the file by one commit at most and the checks allow answered
 * or answered + 1. What a wait looks at must be zero before the processes of a round start, or the
 * wait ends too early.
 */
#include "Workers.h"

namespace Velmar {
namespace {

using KilledHostsTest = WorkersTest;

// Whoever works there hears it, reads no record that looks empty, and goes on with his other files.
TEST_F(KilledHostsTest, WhatTheyHaveAnsweredIsThere) {
  // The host dies 1 ms, 120 ms or 700 ms after the first answered commit, with few or many commits
  // behind it.
  for (useconds_t const after : {1'000u, 120'000u, 700'000u}) {
    // Record i has to hold i + 1 at the end of each round, so nothing of the last round's file may
    // be left.
    std::filesystem::remove(folder.GetPath() + "/Shared.jkd12");
    std::filesystem::remove_all(folder.GetPath() + "/log");
    board.answered = 0;
    pid_t const host = StartHost();
    pid_t const guest = StartWorker(other.GetPath(), [&](Worker& worker) {
      worker.Start(false);
      worker.OpenAsGuest(board);
      // Taken before the guest adds a record, and read only after the host is gone.
      DBRecordCursor first = worker.Begin();
      DBError error;
      // Only an error ends this loop. A number goes on the board after its commit has returned 0,
      // so the one that fails isn't counted.
      for (int number = 1; error == 0; ++number) {
        error = worker.Add(number);
        if (error == 0) board.answered = number;
      }
      worker.Expect(error == kErrorHostLost, "a commit fails otherwise", error.GetCode());
      // No record holds 0, so a read that claims success but brings nothing fails below. No next
      // record, kErrorHostLost or the 1 of the first record will pass.
      int number = 0;
      worker.Expect(!first.GetNext() || Worker::Get(first, number) == kErrorHostLost || number == 1,
                    "a record is empty");
      worker.Expect(!worker.file->IsOpen() && worker.file->WhyClosed() == kErrorHostLost,
                    "the file seems to be there", worker.file->WhyClosed().GetCode());
      // The delay in the name, as in Own1000.jkd12, keeps the rounds apart, for this folder isn't
      // emptied between them.
      worker.Create("Own" + std::to_string(after) + ".jkd12");
      worker.Expect(worker.Add(7) == 0 && worker.ReadAll() == std::vector{7},
                    "his other files are lost, too");
    });
    // Without this wait, the kill after 1 ms could come before the guest has even opened the file.
    EXPECT_TRUE(WaitUntil(guest, [&] { return board.answered > 0; }));
    ::usleep(after);
    KillProcess(host);
    EXPECT_EQ(WaitForProcess(guest), 0);
    // The guest has ended by now, so answered no longer changes while it is compared.
    EXPECT_EQ(WaitForProcess(StartWorker(folder.GetPath(),
                                         [&](Worker& worker) {
                                           worker.Start(true);
                                           worker.Open(worker.PathOf("Shared.jkd12"));
                                           std::vector<int> const numbers = worker.ReadAll();
                                           int const count = static_cast<int>(numbers.size());
                                           // With answered at 41, both 41 and 42 records are
                                           // right: the host may have written the 42nd and died
                                           // before the guest heard of it. 40 would mean that an
                                           // answered commit is gone.
                                           worker.Expect(
                                               count == board.answered || count == board.answered + 1,
                                               "commits are lost", count - board.answered);
                                           // The count alone would miss records that are doubled,
                                           // empty or out of order.
                                           for (int i = 0; i < count; ++i)
                                             worker.Expect(numbers[static_cast<std::size_t>(i)] == i + 1,
                                                           "a record is another one", i);
                                         })),
              0);
  }
}

// Before one of its writes or another: amid the part of the first file, or of the second one, or between them.
TEST_F(KilledHostsTest, BothOfItsFilesHaveACommitOrNone) {
  using Files = std::array<std::shared_ptr<DBFileUser>, 2>;
  // Enters the number into a new record of each file within one transaction, and commits once for
  // both. worker.file is switched because Begin makes its cursor for that file; it stays on the
  // last one afterwards.
  auto const add = [](Worker& worker, Files const& files, int number) {
    DBTransaction changes;
    DBError error;
    for (std::size_t i = 0; i < files.size() && error == 0; ++i) {
      worker.file = files[i];
      DBRecordCursor record = worker.Begin();
      error = record.Create(changes);
      if (error == 0) error = Worker::Put(changes, record, number);
    }
    return error == 0 ? changes.Commit() : error;
  };
  // Rounds with 100, 102, 104 and 106 move the kill through the commit.
  for (int writes = 100; writes < 108; writes += 2) {
    SCOPED_TRACE(writes);
    TestFolder const own;
    // A port from the last round would let the guest start before the new host listens, and a
    // leftover isDone would start the Killer before the first commit.
    board.port = board.answered = board.isDone = 0;
    pid_t const host = StartWorker(own.GetPath(), [&](Worker& worker) {
      worker.Start(true);
      worker.Create("Bank.jkd12");
      worker.BeginToShare();
      // The next Create puts another file into worker.file; this pointer keeps the first one
      // alive.
      std::shared_ptr<DBFileUser> const bank = worker.file;
      worker.Create("Shared.jkd12");
      worker.file->EnableQnappWithFullAccess();
      worker.Expect(worker.file->SetShareable(true) == 0, "can't share the file");
      // Set last, when both files are there, since the test starts the guest as soon as it sees a
      // port.
      board.port = RCNetworkStack::GetListeningPort();
      while (board.isDone == 0) ::usleep(100);
      // Made only after the guest's first commit, so that creating and opening the files is over
      // by then. The endless loop keeps it in scope until the process dies.
      Killer const killer(writes);
      for (;;) ::pause();
    });
    EXPECT_TRUE(WaitUntil(host, [&] { return board.port != 0; }));
    EXPECT_EQ(WaitForProcess(StartWorker(
                  other.GetPath(),
                  [&](Worker& worker) {
                    worker.Start(false);
                    Files files;
                    for (std::size_t i : {0, 1}) {
                      worker.OpenAsGuest(board, u"127.0.0.1", i == 0 ? u"Bank" : u"Shared");
                      files[i] = worker.file;
                    }
                    DBError error = add(worker, files, 1);
                    board.isDone = 1;
                    for (int number = 2; error == 0; ++number) {
                      // The commit before this one has been answered. If number 5 fails, answered
                      // is 4, and each file may hold 4 or 5 records.
                      board.answered = number - 1;
                      error = add(worker, files, number);
                    }
                    worker.Expect(error == kErrorHostLost, "a commit fails otherwise", error.GetCode());
                  })),
              0);
    // The test doesn't kill this host itself: -1 is expected because its Killer has to do it.
    EXPECT_EQ(WaitForProcess(host), -1);
    EXPECT_EQ(WaitForProcess(StartWorker(own.GetPath(),
                                         [&](Worker& worker) {
                                           worker.Start(true);
                                           worker.Open(worker.PathOf("Bank.jkd12"));
                                           auto const count = static_cast<int>(worker.ReadAll().size());
                                           worker.Open(worker.PathOf("Shared.jkd12"));
                                           // A commit adds one record to each file. With 37 in
                                           // Bank and 38 in Shared, more is 1 and only half a
                                           // commit was kept; below zero, Shared is the one that
                                           // lacks it.
                                           int const more = static_cast<int>(worker.ReadAll().size()) - count;
                                           worker.Expect(more == 0, "half a commit is there", more);
                                           // Equal counts could still hide a commit that both
                                           // files have lost.
                                           worker.Expect(
                                               count == board.answered || count == board.answered + 1,
                                               "commits are lost", count - board.answered);
                                         })),
              0);
  }
}

// A guest still has the records that he was filling in, whose numbers nobody else gets from the next host.
TEST_F(KilledHostsTest, TheNumbersThatTheyGaveStayGiven) {
  constexpr int kRecords = 4;
  pid_t const host = StartWorker(folder.GetPath(), [&](Worker& worker) {
    worker.Start(true);
    worker.Create("Shared.jkd12");
    // Opening goes from the outside in, first schema and catalog, then the field; the commits go
    // the other way, the field's before the schema's.
    DBSchema schema(*worker.file);
    DBFieldCatalog& fields = schema.GetFieldCatalog(worker.Begin().GetTableProxy().GetTableKey());
    worker.Expect(schema.Open() == 0 && fields.Open() == 0, "no edit");
    DBField number(fields, fields.GetKeyByName(u"Number"));
    worker.Expect(number.Open() == 0, "no field");
    // Create now fills in the number, which is why one can be read below without any Put.
    number.SetOptions(DBField::kEnterSerial);
    worker.Expect(number.Commit() == 0 && schema.Commit() == 0, "no serial numbers");
    worker.Share(board);
  });
  ASSERT_TRUE(WaitUntil(host, [&] { return board.port != 0; }));
  pid_t const guest = StartWorker(other.GetPath(), [&](Worker& worker) {
    worker.Start(false);
    worker.OpenAsGuest(board);
    // Never committed: the guest sleeps with four new records that are only in this transaction,
    // though their numbers are given.
    DBTransaction changes;
    DBRecordCursor record = worker.Begin();
    int number = 0;
    for (int i = 0; i < kRecords; ++i)
      worker.Expect(record.Create(changes) == 0 && Worker::Get(record, number) == 0, "no record");
    board.answered = number;
    ::pause();
  });
  EXPECT_TRUE(WaitUntil(guest, [&] { return board.answered != 0; }));
  // The host goes first, while the guest still holds his records, so it has no chance to see him
  // leave.
  KillProcess(host);
  KillProcess(guest);
  EXPECT_EQ(board.answered, kRecords);
  EXPECT_EQ(WaitForProcess(StartWorker(
                folder.GetPath(),
                [&](Worker& worker) {
                  worker.Start(true);
                  worker.Open(worker.PathOf("Shared.jkd12"));
                  DBTransaction changes;
                  DBRecordCursor record = worker.Begin();
                  int number = 0;
                  worker.Expect(record.Create(changes) == 0 && Worker::Get(record, number) == 0, "no record");
                  // None of the guest's four records was committed, yet 1 to 4 are used up, so
                  // this one has to get 5.
                  worker.Expect(number == kRecords + 1, "a number comes again", number);
                })),
            0);
}

// A guest who is killed amid a commit leaves all of it or nothing, and others get what he had locked.
TEST_F(KilledHostsTest, KilledGuestsLeaveNoHalfCommits) {
  constexpr int kRecords = 50;
  // Writes one number into all records in a single transaction, so that two different numbers in
  // the file betray half a commit. It stops at the first error, such as a locked record, and then
  // commits nothing.
  auto const changeAll = [](Worker& worker, int number) {
    DBTransaction changes;
    DBError error;
    for (DBRecordCursor record = worker.Begin(); error == 0 && record.GetNext();)
      error = Worker::Put(changes, record, number);
    return error == 0 ? changes.Commit() : error;
  };
  // One host serves all four rounds; only guests are killed in between.
  pid_t const host = StartHost();
  EXPECT_EQ(WaitForProcess(StartWorker(other.GetPath(),
                                       [&](Worker& worker) {
                                         worker.Start(false);
                                         worker.OpenAsGuest(board);
                                         for (int i = 0; i < kRecords; ++i)
                                           worker.Expect(worker.Add(0) == 0, "can't add");
                                       })),
            0);
  for (useconds_t const after : {300u, 7'000u, 41'000u, 130'000u}) {
    board.answered = 0;
    pid_t const guest = StartWorker(other.GetPath(), [&](Worker& worker) {
      worker.Start(false);
      worker.OpenAsGuest(board);
      // The guest should be killed in this loop. If he gets past it, a change has failed, and that
      // is reported as an error.
      for (int number = 1; changeAll(worker, number) == 0; ++number) board.answered = number;
      worker.Expect(false, "can't change the records");
    });
    EXPECT_TRUE(WaitUntil(guest, [&] { return board.answered > 0; }));
    ::usleep(after);
    KillProcess(guest);
    int const answered = board.answered;
    EXPECT_EQ(WaitForProcess(StartWorker(other.GetPath(),
                                         [&](Worker& worker) {
                                           worker.Start(false);
                                           worker.OpenAsGuest(board);
                                           // Starts with this error so that the loop runs at least
                                           // once. 6000 tries with 10 ms between them leave a
                                           // minute or more for the dead guest's locks to go; any
                                           // other error ends the loop at once.
                                           DBError error = kErrorRecordInUse;
                                           for (int i = 0; error == kErrorRecordInUse && i < 6000; ++i) {
                                             std::vector<int> const numbers = worker.ReadAll();
                                             // With answered at 8, all 50 records must hold 8 or
                                             // all must hold 9. The size is compared first, so
                                             // numbers[0] isn't read from an empty vector.
                                             worker.Expect(
                                                 numbers.size() == kRecords &&
                                                     numbers == std::vector(kRecords, numbers[0]) &&
                                                     (numbers[0] == answered || numbers[0] == answered + 1),
                                                 "half a commit is there", numbers.empty() ? 0 : numbers[0]);
                                             // Works only when none of the records is locked any
                                             // more, and sets them back to 0, so that the next
                                             // guest can start with 1 again.
                                             error = changeAll(worker, 0);
                                             if (error == kErrorRecordInUse) ::usleep(10'000);
                                           }
                                           worker.Expect(error == 0, "his locks stay", error.GetCode());
                                         })),
              0);
  }
  KillProcess(host);
}

}  // namespace
}  // namespace Velmar
