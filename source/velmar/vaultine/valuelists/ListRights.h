#pragma once

namespace Velmar {

class DBValueList;

// Of the fields from which a list has its values, or that of another file for which it stands. One of typed values has none.

// Whether its user sees them in all records. What a temporary table has nobody counts on: the next one with its key is made by whoever
// wants one. False also when the other file can't be reached.
bool SeesAllValues(DBValueList const& list);

// Whether some are of a temporary table, whose formulas are its user's own.
bool HasTemporaryFields(DBValueList const& list);

}  // namespace Velmar
