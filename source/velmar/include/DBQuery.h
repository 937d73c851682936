#pragma once

#include <memory>

#include "DBError.h"
#include "HBKey.h"
#include "HBPosition.h"

namespace Velmar {

class DBCursor;
class DBData;
class DBFilterCalc;
class DBRecordCursor;
class DBRelatedSet;
class DBResultSet;

// Follows relationships. What its user may not see is in no result.
class VELMAR_EXPORT DBQuery {
public:
  // Looks for the records of a related set, and leaves those that a filter lets through. 103: no way leads to them; 1:
  // cancelled.
  static DBError PerformJoin(DBRelatedSet& set, DBFilterCalc* filter = nullptr);
  // All records of the result's occurrence that are related to any record of the cursor's set, however long the way is.
  static DBError FullJoin(DBCursor const& cursor, std::shared_ptr<DBResultSet> const& result);
  // Whether a field of the cursor's record by which an occurrence is related to it has several repetitions.
  static bool HasRepeatingMatchFields(DBRecordCursor const& cursor, HBSerialKey<5> const& related);
  // Whether some record of the cursor's table, seen or not, has a value by the index of a field, which is built when it is
  // missing. Rows that are named below a position do not count. Keys of long texts end before these do: with the value itself
  // only the same text is found. False also when nobody can tell, and for a field that the user may not see.
  static bool IsExisting(DBRecordCursor const& cursor, HBSerialKey<5> const& field,
                         HBAbstractKey const& entry, HBPosition const& except = {},
                         DBData const* value = nullptr);
};

}  // namespace Velmar
