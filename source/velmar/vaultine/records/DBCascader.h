#pragma once

#include <map>
#include <memory>
#include <optional>
#include <vector>

#include "DBRecordCursor.h"
#include "DBRidList.h"

namespace Velmar {

// Deletes records with all that relationships delete along with them. Every record is held first, however
// many steps it takes to find them all: when one can't be had, or may not be deleted, nothing is.
class DBCascader {
public:
  DBCascader(DBTransaction& transaction, InteractiveErrorHandler* handler)
      : mTransaction(transaction), mHandler(handler) {}
  ~DBCascader() { GiveBack(); }
  DBCascader(DBCascader const&) = delete;
  DBCascader& operator=(DBCascader const&) = delete;

  DBError Delete(DBRecordCursor const& cursor, std::vector<std::uint64_t> const& rows, bool cascades);

  // The occurrences by which a file knows a table, which may be another file's.
  static std::vector<HBSerialKey<5>> GetOccurrences(DBFileUser& fileUser, DBTableProxy const& table);

  // Finds lie above records, and hand in what finds all rows that are related to given ones, whoever may see
  // them.
  using Join = DBError (*)(DBFileUser& fileUser, HBSerialKey<5> const& from, HBSerialKey<5> const& to,
                           DBAbstractRidList& rows, DBAbstractRidList& related);
  static void Install(Join join) noexcept { sJoin = join; }

private:
  struct Table {
    Table(DBFileUser& fileUser, HBSerialKey<5> const& table)
        : cursor(fileUser, table), all(fileUser), next(fileUser) {}
    DBRecordCursor cursor;
    DBTempRidList all;   // that were reached
    DBTempRidList next;  // and held, but not followed yet
    std::vector<std::uint64_t> rows;
    std::vector<std::uint64_t> held;       // for this alone
    std::optional<std::uint64_t> commits;  // when records were first looked for here
  };
  Table& FindTable(DBTableProxy& proxy);
  DBError Hold(Table& table, DBAbstractRidList& rows);
  void Release(Table& table, DBAbstractRidList& rows);
  DBError HoldRow(Table& table, HBSerialKey<9> const& row, bool& isLeftOut);
  void GiveBack();
  bool HoldsAll();
  DBError FollowAll();
  bool HaveOthersCommitted();  // since it was asked last
  DBError Follow(Table& table, DBAbstractRidList& rows);
  DBError Follow(DBFileUser& fileUser, HBSerialKey<5> const& from, DBAbstractRidList& rows);
  DBError HoldRelated(DBFileUser& fileUser, HBSerialKey<5> const& from, HBSerialKey<5> const& to,
                      DBAbstractRidList& rows, Table& table);
  DBError AddTakenAway(DBFileUser& fileUser, HBSerialKey<5> const& from, HBSerialKey<5> const& to,
                       DBAbstractRidList& rows, DBAbstractRidList& related) const;

  static Join sJoin;
  DBTransaction& mTransaction;
  InteractiveErrorHandler* const mHandler;
  std::map<DBTableProxy*, std::unique_ptr<Table>> mTables;
  int mWaits = 0;  // for records that somebody else had
  bool mHasAsked = false;
  bool mIsFollowing = false;  // beyond the records that were asked for
  bool mIsDone = false;
};

}  // namespace Velmar
