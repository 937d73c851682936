/*
 * Adds tables, fields and calculations to a schema, each committed to its own catalog before its
 * key is returned. The key from the table helper goes into the field helpers, and committing the
 * schema itself is left to the caller. A failing step ends the program.
 */
#pragma once

#include <functional>

#include "Benchmark.h"
#include "DBFieldCatalog.h"
#include "DBTable.h"

namespace Velmar {

// What an edit of a schema adds for a benchmark.
inline HBSerialKey<5> AddTable(DBSchema& schema, unistring const& name) {
  DBTable table(schema.GetTableCatalog(), KUnknown);
  Check(schema.GetTableCatalog().Open() == 0 && table.Create() == 0 && table.SetName(name) == 0 &&
            table.Commit() == 0,
        "can't create a table");
  return HBSerialKey<5>(table.GetKey());
}

inline HBSerialKey<5> AddField(DBSchema& schema, HBSerialKey<5> const& table, unistring const& name,
                               DBDataType type, std::function<void(DBField&)> const& describe = nullptr) {
  DBFieldCatalog& fields = schema.GetFieldCatalog(table);
  DBField field(fields, KUnknown);
  Check(fields.Open() == 0 && field.Create() == 0 && field.SetName(name) == 0, "can't create a field");
  field.SetFieldType(DBField::kDataField);
  field.SetDataType(type);
  // Runs after the defaults are set and before the commit, so it can replace them: AddCalculation
  // turns the plain data field into a calculation here.
  if (describe) describe(field);
  Check(field.Commit() == 0, "can't commit a field");
  return HBSerialKey<5>(field.GetKey());
}

inline HBSerialKey<5> AddCalculation(DBSchema& schema, HBSerialKey<5> const& table, unistring const& name,
                                     unistring const& formula) {
  return AddField(schema, table, name, kDataNumber, [&](DBField& field) {
    field.SetFieldType(DBField::kCalculation);
    Check(field.SetCalculation(DBField::kFieldFormula, KUnknown, Text(formula)) == 0, "can't set a formula");
  });
}

}  // namespace Velmar
