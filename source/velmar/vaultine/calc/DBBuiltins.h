#pragma once

#include <algorithm>
#include <cstdint>
#include <span>

#include "DBDataArg.h"
#include "DBExpressionEnv.h"

namespace Velmar {

// What a function of the engine is called with. The first value becomes its result; an error shows as "?".
// The others may be converted, but nobody reads them any more.
struct DBArguments {
  DBDataArg* values;
  std::uint32_t count;
  DBExpressionEnv const& env;
  int precision;  // that numbers are computed to, at least

  DBDataArg& Result() const noexcept { return values[0]; }
  DBDataArg& operator[](std::uint32_t index) const noexcept { return values[index]; }
  DBFileUser const* GetFileUser() const noexcept { return env.GetFileUser(); }
  Text const& GetText(std::uint32_t index) const { return values[index].GetText(GetFileUser()); }
  FixPt const& GetNumber(std::uint32_t index) const { return values[index].GetNumber(); }
  // As a count or position: what is no number is 0.
  std::int64_t GetInteger(std::uint32_t index) const {
    // Small enough to be negated and added.
    constexpr std::int64_t kMost = std::int64_t{1} << 60;
    FixPt const& number = GetNumber(index);
    return number.IsNaN() ? 0 : std::clamp(number.AsLongLong(), -kMost, kMost);
  }
  Locale GetLocale(std::uint32_t index) const { return values[index].GetData(GetFileUser()).GetLocale(); }
  // For arithmetic that may round. Guard digits are for what follows: 1/3*3 is 1.
  FixPt MakeNumber() const {
    FixPt number;
    number.SetPrecision(GetNumber(0));
    PrepareNumber(number);
    return number;
  }
  void PrepareNumber(FixPt& number) const {
    number.MinPrecision(precision);
    if (number.GetExtraPrecision() == 0) number.SetExtraPrecision(DBDataArg::kGuardDigits);
  }
  // A short formula can double a text again and again: it ends with error 2 before it has taken all memory.
#ifdef FUZZING_BUILD_MODE_UNSAFE_FOR_PRODUCTION
  static constexpr std::uint32_t kLongestText = 10'000;
#else
  static constexpr std::uint32_t kLongestText = 500'000'000;
#endif
  bool AreAllEmpty() const {
    for (std::uint32_t i = 0; i < count; ++i) {
      if (!values[i].IsEmpty()) return false;
    }
    return true;
  }
  // The first argument's text with its styles, to be made the result.
  Text& EditText() const;
  DBError SetText(std::u16string_view text) const {
    values[0].SetText(text, GetFileUser());
    return 0;
  }
};

using DBBuiltin = DBError (*)(DBArguments const& arguments);
struct DBBuiltinEntry {
  std::uint16_t opcode;
  DBBuiltin function;
};

// A function of one or two numbers, none of them empty or "?", at the usual precision. The first one becomes
// the result.
using DBNumberFunction = DBError (*)(FixPt& number, FixPt const& other);

extern std::span<DBBuiltinEntry const> const gOperators;
extern std::span<DBBuiltinEntry const> const gMathFunctions;
extern std::span<DBBuiltinEntry const> const gTextFunctions;
extern std::span<DBBuiltinEntry const> const gListFunctions;
extern std::span<DBBuiltinEntry const> const gConversionFunctions;
extern std::span<DBBuiltinEntry const> const gDateFunctions;

DBBuiltin FindBuiltin(
    std::uint16_t opcode) noexcept;  // one that answers 5 for a function that is not built yet
DBNumberFunction FindNumberFunction(std::uint16_t opcode) noexcept;  // null for all others

}  // namespace Velmar
