#pragma once

#include <memory>
#include <vector>

#include "vaultine/sql/Value.h"

namespace VQL {

// What a file consists of, as rows: "Quenlar_Tables" has the occurrences of its tables and "Quenlar_Fields"
// their fields, as far as the user may see them. A statement sees them as they were when it was read.
struct SystemTable {
  struct Column {
    char16_t const* name;
    DBDataType type;
  };
  std::vector<Column> columns;
  std::vector<std::vector<Value>> rows;

  static bool IsName(unistring const& name);
  static std::shared_ptr<SystemTable const> Make(DBFileUser& fileUser, unistring const& name);
};

}  // namespace VQL
