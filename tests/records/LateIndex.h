/*
 * Changes a field definition in one session while a lock of another session holds back what has to
 * follow. EditField opens schema, catalog and field, and commits the field before the schema.
 * LateIndex locks first, starts the change on a thread and returns once the other session sees the
 * new language.
 */
#pragma once

#include <thread>

#include "../support/WaitFor.h"
#include "DBFieldCatalog.h"
#include "DBFileUser.h"
#include "DBKeys.h"
#include "DBSchema.h"
#include "DBTableProxy.h"
#include "gtest/gtest.h"
#include "vaultine/locks/DBLock.h"

namespace Velmar {

template <class Act>
void EditField(DBFileUser& fileUser, HBSerialKey<5> const& table, HBSerialKey<5> const& key, Act const& act) {
  DBSchema schema(fileUser);
  EXPECT_EQ(schema.Open(), 0);
  DBFieldCatalog& fields = schema.GetFieldCatalog(table);
  EXPECT_EQ(fields.Open(), 0);
  DBField field(fields, key);
  EXPECT_EQ(field.Open(), 0);
  act(field);
  EXPECT_EQ(field.Commit(), 0);
  EXPECT_EQ(schema.Commit(), 0);
}
inline void SetIndexLanguage(DBFileUser& fileUser, HBSerialKey<5> const& table, HBSerialKey<5> const& key,
                             Locale::Type language) {
  EditField(fileUser, table, key, [&](DBField& field) { field.SetIndexLanguage(language); });
}

// Somebody has given a field another language, and a commit of somebody else keeps him from its index until that may follow.
class LateIndex {
public:
  LateIndex(DBFileUser& editor, DBFileUser& other, HBSerialKey<5> const& table, HBSerialKey<5> const& key,
            Locale::Type language)
      : mCommits(DBLockUser(other, 0), DBLock::MakePath(other, PathOf(table)), kDBLockR) {
    EXPECT_EQ(mCommits.Lock(0), 0);
    // The keys are copied, as the thread may outlast the references given to the constructor; the
    // editor itself has to live until Follow has returned.
    mEditor = std::thread([=, &editor] { SetIndexLanguage(editor, table, key, language); });
    DBFieldCatalog& fields = other.GetTableProxy(table).GetFieldCatalog();
    EXPECT_TRUE(
        WaitFor([&] { return other.FollowSchema(), DBField(fields, key).GetIndexLanguage() == language; }));
  }
  // Has to be called before the object goes, since destroying a thread that was not joined ends
  // the program.
  void Follow() {
    EXPECT_EQ(mCommits.Unlock(0), 0);
    mEditor.join();
  }

private:
  static HBKey<15> PathOf(HBSerialKey<5> const& table) {
    HBKey<15> path;
    path.Concat(table, KIndex, KEnd);
    return path;
  }
  DBLock mCommits;
  std::thread mEditor;
};

}  // namespace Velmar
