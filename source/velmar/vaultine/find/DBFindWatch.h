#pragma once

#include <map>
#include <memory>
#include <vector>

#include "DBFile.h"
#include "DBFind.h"
#include "DBRidList.h"
#include "vaultine/schema/DBFormerRows.h"
#include "vaultine/schema/DBRecordNotifications.h"

namespace Velmar {

// A find goes from one request to the next, and from table to table. Who commits meanwhile may change a record so that it
// matches each of them at another time, and is missed, though it has matched all the time. This one knows which records
// are to be looked at again.
class DBFindWatch {
public:
  explicit DBFindWatch(DBFind const& find);

  // Gives the records of the find's table that others have changed since the last call, and those that are related to changed
  // records of other tables now. Those that were related to them before are among the found ones: with `andFound` all of them
  // are given when other tables have changed. False: nothing has changed.
  // What a host has answered may go by changes that other threads of his guest are only hearing of. So these come first.
  bool GetChanges(DBAbstractRidList& rows, DBAbstractRidList& found, bool andFound);

private:
  struct Table {
    HBSerialKey<5> key;
    std::unique_ptr<DBTableChanges::Reader> changes;  // null for a table that nobody else has
    std::unique_ptr<DBTempRidList> rows;              // that have changed
  };
  using Way = std::vector<Table>;  // from the find's table to one that has criteria
  void Watch(std::vector<HBSerialKey<5>> const& tables);
  bool ReadNews(Way& way) const;
  void FollowBack(Way& way, DBAbstractRidList& rows) const;

  DBFileUser& mFileUser;
  std::vector<Way> mWays;
  std::map<DBFile const*, std::unique_ptr<DBHostMoment>> mHosted;  // by their files
};

}  // namespace Velmar
