#pragma once

#include <cstdint>
#include <list>
#include <set>
#include <span>
#include <string>
#include <utility>

#include "DBField.h"
#include "DBRidList.h"
#include "vaultine/index/DBIndexKeys.h"
#include "vaultine/records/DBCursorValues.h"

namespace Velmar {

class DBTableProxy;

// Which of the records that a transaction has made or changed may have a value. To read all of them for each value that is looked for would
// take ever longer. What a record has had stays here, so whoever finds it compares it as it is now.
class HeldKeys final : public DBHeldRows::Known {
public:
  // Of the records that an index has by other values than this user's transactions have given them: adds those that may have one of these
  // keys, and those that it has under them.
  static void AddRows(DBAbstractRidList& rows, DBTableProxy& table, DBField const& field,
                      std::span<std::string const> keys, DBAbstractRidList& indexed);

private:
  struct Values {
    Values(DBTableProxy& table, HBAbstractKey const& key);
    bool Add(DBRecordCursor const& record);  // false: its value can't be read now
    DBField const field;
    DBIndexKeys keys;
    std::set<std::pair<std::size_t, std::uint64_t>> rows;  // by the hashes of their keys
    DBTempRidList all;                                     // that an index may have by a former value
  };
  Values& Find(DBHeldRows& held, DBTableProxy& table, HBAbstractKey const& field);
  void Follow(DBHeldRows& held, DBTableProxy& table, DBAbstractRidList& unknown);

  std::uint32_t mSchemaVersion = 0;
  std::list<Values> mFields;
};

}  // namespace Velmar
