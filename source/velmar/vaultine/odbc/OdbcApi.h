#pragma once

// The driver manager's functions. Its headers define short names for the types of Windows, so only sources of this folder
// include them.
#include <sql.h>
#include <sqlext.h>
#include <sqlucode.h>

#include "support/Unistring.h"

namespace QNODBC {

static_assert(sizeof(SQLWCHAR) == sizeof(char16_t), "the driver manager must speak UTF-16");

inline SQLWCHAR* Units(char16_t const* text) {
  return reinterpret_cast<SQLWCHAR*>(const_cast<char16_t*>(text));
}

// A text as argument, of which ODBC wants two. For the functions of the catalog "" is a name that nothing has, and no name a
// null pointer.
struct Name {
  explicit Name(Velmar::unistring const& name) : text(name) {}
  SQLWCHAR* GetUnits() const { return text.empty() ? nullptr : Units(text.c_str()); }
  SQLSMALLINT GetLength() const { return static_cast<SQLSMALLINT>(text.size()); }
  Velmar::unistring text;
};

}  // namespace QNODBC
