#pragma once

#include "vaultine/sql/Expression.h"

namespace VQL {

// What there is to know of an expression's type.
struct FunctionInfo {
  ExprType type;
  char const* name;  // by which it is called, unless that is a word of the language
  // A letter for each operand, small when it may be missing: T a text, N a number, D a date, H a time, each
  // also a timestamp; V any value, C one that compares with the first. Operands come as what their letter says.
  char const* operands;
  DBDataType result;
  // Gets no operand that is NULL: then the result is NULL, too. Null for those that Expr solves itself, and for those that
  // become another expression.
  int (*solve)(Value const* operands, std::size_t count, Value& result) = nullptr;
};
FunctionInfo const& GetFunctionInfo(ExprType type) noexcept;

// Of + and -: kDataNone when they don't go together.
DBDataType GetSumType(DBDataType a, DBDataType b) noexcept;
bool MatchesPattern(std::u16string_view text, std::u16string_view pattern) noexcept;  // LIKE

}  // namespace VQL
