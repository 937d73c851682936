/*
 * Lets two sessions share one file and checks that the second learns of records the first one
 * commits. The writer creates the file and a table, then shares it before the reader opens it by
 * the same path. Each of a hundred rounds commits one record, waits until the controller has
 * forwarded its notifications and lets the reader process them, after which the reader's change
 * count must have grown.
 */
#include <gtest/gtest.h>

#include "../support/TestFolder.h"
#include "DBFieldCatalog.h"
#include "DBRecordCursor.h"
#include "DBSession.h"
#include "DBTable.h"
#include "DBTableProxy.h"
#include "DBTransaction.h"
#include "VaultineController.h"

namespace Velmar {

namespace {

TEST(DBNotifyThreadsTest, ASessionLearnsWhichRecordsAnotherOneChanges) {
  TestFolder const folder;
  VaultineController controller;
  ASSERT_TRUE(controller.Start(true, 16384, nullptr, false, false));
  DBSession writer, reader;
  std::shared_ptr<DBFileUser> written, read;
  ASSERT_EQ(
      writer.CreateFileUser(written, UniversalPath(unistring::FromUTF8(folder.GetPath() + "/Shop.jkd12"))),
      0);
  DBSchema schema(*written);
  ASSERT_EQ(schema.Open(), 0);
  DBTable table(schema.GetTableCatalog(), KUnknown);
  ASSERT_EQ(schema.GetTableCatalog().Open(), 0);
  ASSERT_EQ(table.Create(), 0);
  ASSERT_EQ(table.SetName(u"Orders"), 0);
  ASSERT_EQ(table.Commit(), 0);
  ASSERT_EQ(schema.Commit(), 0);
  HBSerialKey<5> const orders(table.GetKey());
  ASSERT_EQ(written->SetShareable(true), 0);
  ASSERT_EQ(reader.OpenFileUser(read, written->GetUniversalPath()), 0);

  DBTableProxy const& seen = read->GetTableProxy(orders);
  for (int i = 0; i < 100; ++i) {
    // Read before the commit, so that growth left over from an earlier round can't satisfy the
    // check below.
    std::uint32_t const changes = seen.GetChangeCount();
    DBTransaction transaction;
    DBRecordCursor cursor(*written, orders);
    ASSERT_EQ(cursor.Create(transaction), 0);
    ASSERT_EQ(transaction.Commit(), 0);
    ASSERT_EQ(controller.WaitForNotificationFowarding(), 0);
    EXPECT_EQ(controller.GetSendMesgCount(), 0);
    reader.ProcessNotifications();
    EXPECT_GT(seen.GetChangeCount(), changes);
  }
}

}  // namespace

}  // namespace Velmar
