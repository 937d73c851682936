#pragma once

#include <gtest/gtest.h>

#include <functional>

#include "DBField.h"
#include "DBFieldCatalog.h"

namespace Velmar {

// A new one, in an edit of its schema.
inline HBSerialKey<5> DefineField(
    DBFieldCatalog& fields, unistring const& name, DBField::FieldType kind, DBDataType type,
    std::function<void(DBField&)> const& define = [](DBField&) {}) {
  EXPECT_EQ(fields.Open(), 0);
  DBField field(fields, KUnknown);
  EXPECT_EQ(field.Create(), 0);
  EXPECT_EQ(field.SetName(name), 0);
  field.SetFieldType(kind);
  field.SetDataType(type);
  define(field);
  EXPECT_EQ(field.Commit(), 0);
  return HBSerialKey<5>(field.GetKey());
}

}  // namespace Velmar
