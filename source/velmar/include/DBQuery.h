#pragma once

#include <memory>

#include "DBError.h"
#include "HBKey.h"

namespace Velmar {

class DBCursor;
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
};

}  // namespace Velmar
