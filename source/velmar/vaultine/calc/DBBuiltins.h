#pragma once

#include <algorithm>
#include <cstdint>
#include <new>
#include <span>

#include "DBDataArg.h"
#include "DBExpressionEnv.h"

namespace Velmar {

// Results that may be rounded have guard digits for what follows: 1/3*3 is 1. SQL takes as many as formulas, so that both say the same.
inline void AddGuardDigits(FixPt& number) noexcept {
  if (number.GetExtraPrecision() == 0) number.SetExtraPrecision(DBDataArg::kGuardDigits);
}
// Of the results of logarithms and Exp.
constexpr int GetGuardDigits(int (FixPt::*function)(FixPt&) const) noexcept {
  return function == &FixPt::Ln ? 3 : function == &FixPt::Log ? 5 : 4;
}
inline FixPt GetPi(FixPt const& likeThis) {
  FixPt pi;
  pi.SetPrecision(likeThis);
  pi.Pi();
  return pi;
}

// What a function of the engine is called with. The first value becomes its result; an error shows as "?".
// The others may be converted, but nobody reads them any more.
struct DBArguments {
  DBDataArg* values;
  std::uint32_t count;
  DBExpressionEnv const& env;
  int precision;                 // that numbers are computed to, at least
  bool* inputWasSeen = nullptr;  // set by functions that read fields themselves, and found a value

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
  // For arithmetic that may round.
  FixPt MakeNumber() const {
    FixPt number;
    number.SetPrecision(GetNumber(0));
    PrepareNumber(number);
    return number;
  }
  void PrepareNumber(FixPt& number) const {
    number.MinPrecision(precision);
    AddGuardDigits(number);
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
  // The first argument's text with its styles, and fonts as the file numbers them, to be made the result.
  Text& EditText() const;
  DBError SetText(std::u16string_view text) const {
    values[0].SetText(text, GetFileUser());
    return 0;
  }
};

// A text that lacks a part would be a wrong result: without memory for it the function ends.
template <class... Part>
void AppendWhole(Text& text, Part const&... part) {
  if (text.Append(part...) != 0) throw std::bad_alloc();
}

// Makes a value of another file one of this: there fonts have other numbers, and numbers and dates may be written otherwise.
void BringIn(DBData& value, DBFileUser const& fileUser);

// -1, 0 or 1, as the operators of formulas take them: in the language of the first one.
int CompareTexts(DBDataArg const& a, DBDataArg const& b, DBFileUser const* fileUser);

using DBBuiltin = DBError (*)(DBArguments const& arguments);
// For one or two plain numbers, none of them empty or "?", at the usual precision. The first one becomes the
// result.
using DBNumberFunction = DBError (*)(FixPt& number, FixPt const& other);

// How many operands a function takes; field-like ones name fields, or give something that may be one.
enum DBCalcNArgs : std::uint8_t {
  kNoArgs = 0,
  kOneArg = 1,
  kOneField = 2,
  kTwoArgs = 3,
  kFieldAndArg = 4,
  kThreeArgs = 5,
  kFourArgs = 6,
  kVarArgs = 7,
  kSpecialForm = 8,
  kNotCallable = 9,
};

// All there is about a function, constant or operator of formulas, in one row beside its code.
struct DBFunctionInfo {
  std::uint16_t opcode;  // as files have it: never changes
  char const* name;      // English; formulas may always use it
  DBCalcNArgs kind;
  DBBuiltin function = nullptr;  // null: a form, for which programs have steps of their own
  struct {
    std::uint16_t least;
    std::uint16_t most;  // 0: no limit
  } varArgs = {};        // of kVarArgs
  DBNumberFunction ofNumbers = nullptr;
};
constexpr char const* kSign = nullptr;  // the name of an operator that is none

extern std::span<DBFunctionInfo const> const gOperators;
extern std::span<DBFunctionInfo const> const gMathFunctions;
extern std::span<DBFunctionInfo const> const gTextFunctions;
extern std::span<DBFunctionInfo const> const gListFunctions;
extern std::span<DBFunctionInfo const> const gConversionFunctions;
extern std::span<DBFunctionInfo const> const gDateFunctions;
extern std::span<DBFunctionInfo const> const gRecordFunctions;

}  // namespace Velmar
