#include <algorithm>
#include <cmath>

#include "DBCalc.h"
#include "vaultine/calc/DBBuiltins.h"

namespace Velmar {

namespace {

// --- + and - -----------------------------------------------------------------------------------------------

// What comes of two kinds of values: a date less a date is a number of days, a date and a time are a
// timestamp.
DBDataType GetResultType(DBDataType a, DBDataType b) {
  static constexpr std::uint8_t kTypes[7][7] = {
      {0, 0, 0, 0, 0, 0, 0}, {0, 2, 2, 3, 4, 5, 2}, {0, 2, 2, 3, 4, 5, 2}, {0, 3, 3, 2, 5, 4, 2},
      {0, 4, 4, 5, 4, 5, 2}, {0, 5, 5, 4, 5, 4, 2}, {0, 2, 2, 2, 2, 2, 2},
  };
  auto const row = [](DBDataType type) { return type > kDataContainer ? kDataNumber : type; };
  return static_cast<DBDataType>(kTypes[row(a)][row(b)]);
}

DBError AddOrSubtract(DBArguments const& a, bool subtracts) {
  if (a.AreAllEmpty()) return 0;
  DBFileUser const* const fileUser = a.GetFileUser();
  DBDataType const left = a[0].GetType();
  DBDataType const right = a[1].GetType();
  DBDataType type =
      GetResultType(left == kDataNone ? kDataNumber : left, right == kDataNone ? kDataNumber : right);
  // With a time, dates count in seconds.
  bool const inSeconds = (left == kDataDate && (right == kDataTime || right == kDataTimeStamp)) ||
                         (right == kDataDate && (left == kDataTime || left == kDataTimeStamp));
  auto const number = [&](DBDataArg const& value) {
    return inSeconds && value.GetType() == kDataDate
               ? value.GetData(fileUser).GetAsDate().GetSecondsSinceEpoch()
               : value.GetNumber();
  };
  FixPt result = number(a[0]);
  a.PrepareNumber(result);
  FixPt const other = number(a[1]);
  if (subtracts) {
    result.Subtract(other, result);
  } else {
    result.Add(other, result);
  }
  bool const isBeforeDates = (type == kDataDate || type == kDataTimeStamp) && result.Sign() <= 0;
  if (subtracts && isBeforeDates) type = kDataNumber;
  a.Result().SetNumberAs(result, type, fileUser);
  if (isBeforeDates || !IsDateTimeType(type)) return 0;
  DBData const& value = a[0].GetData(fileUser);
  if (type == kDataTime) return value.GetAsTime().IsValidTime() ? 0 : kErrorBadTime;
  return (type == kDataDate ? value.GetAsDate().IsValidDate() : value.GetAsTimeStamp().IsValidTimeStamp())
             ? 0
             : kErrorBadDate;
}

DBError Add(DBArguments const& a) { return AddOrSubtract(a, false); }
DBError Subtract(DBArguments const& a) { return AddOrSubtract(a, true); }

// --- Other operators ---------------------------------------------------------------------------------------

template <class Operation>
DBError Combine(DBArguments const& a, Operation&& operation) {
  if (a.AreAllEmpty()) return 0;
  if (!a[0].IsNumber()) a.Result().SetNumber(FixPt(a.GetNumber(0)));
  FixPt& number = a.Result().TakeNumber();
  a.PrepareNumber(number);
  return operation(number, a.GetNumber(1));
}

void Prepare(FixPt& number) {
  number.MinPrecision(FixPt::kDefaultPrecision);
  AddGuardDigits(number);
}
DBError DivideBy(FixPt& x, FixPt const& y) {
  Prepare(x);
  return x.Divide(y, x);
}
DBError RaiseTo(FixPt& x, FixPt const& y) {
  Prepare(x);
  return x.Power(y, x);
}
DBError TakeRest(FixPt& x, FixPt const& y) {
  Prepare(x);
  return x.Mod(y, x);
}
// Of exact numbers it is exact, too. 1 / (1/3) is 3, though its digits are a little less.
DBError DivideWhole(FixPt& x, FixPt const& y) {
  Prepare(x);
  bool const isExact = !x.IsRounded() && !y.IsRounded() && !y.IsZero();
  if (isExact) x -= x % y;
  DBError const error = x.Divide(y, x);
  if (!isExact && error == 0 && !x.IsNaN()) x.Floor(true);
  return error;
}

DBError Multiply(DBArguments const& a) {
  return Combine(a, [](FixPt& x, FixPt const& y) {
    x.Multiply(y, x);
    return 0;
  });
}
DBError Divide(DBArguments const& a) { return Combine(a, DivideBy); }
DBError Power(DBArguments const& a) { return Combine(a, RaiseTo); }
DBError Mod(DBArguments const& a) { return Combine(a, TakeRest); }
DBError Div(DBArguments const& a) { return Combine(a, DivideWhole); }

// --- One number --------------------------------------------------------------------------------------------

// Empty values and "?" stay as they are.
template <class Operation>
DBError Change(DBArguments const& a, Operation&& operation) {
  if (a[0].IsEmpty() || a.GetNumber(0).IsNaN()) return 0;
  FixPt number = a.GetNumber(0);
  number.MinPrecision(a.precision);
  operation(number);
  a.Result().SetNumber(number);
  return 0;
}

DBError Negate(DBArguments const& a) {
  return Change(a, [](FixPt& n) { n.Negate(); });
}
DBError Floor(DBArguments const& a) {
  return Change(a, [](FixPt& n) { n.Floor(true); });
}
DBError Ceiling(DBArguments const& a) {
  return Change(a, [](FixPt& n) { n.Ceiling(true); });
}
DBError Sign(DBArguments const& a) {
  return Change(a, [](FixPt& n) { n = FixPt(n.Sign()); });
}
DBError Round(DBArguments const& a) {
  return Change(a, [&](FixPt& n) { n.Round(a.GetNumber(1).AsLong()); });
}

void CutDecimals(FixPt& number, int decimals) {
  int const extra = number.RemoveExtraPrecision();
  number.Truncate(decimals);
  number.SetExtraPrecision(extra);
}
DBError Int(DBArguments const& a) {
  return Change(a, [](FixPt& n) { CutDecimals(n, 0); });
}
DBError Truncate(DBArguments const& a) {
  return Change(a, [&](FixPt& n) { CutDecimals(n, a.GetNumber(1).AsLong()); });
}

DBError Abs(DBArguments const& a) {
  DBDataType const type = a[0].GetType();
  if (a[0].IsEmpty() || (type != kDataTime && type != kDataTimeStamp))
    return Change(a, [](FixPt& n) { n.Abs(); });
  FixPt seconds = a.GetNumber(0);
  seconds.Abs();
  a.Result().SetNumberAs(seconds, type, a.GetFileUser());
  return 0;
}

template <class Operation>
DBError Compute(DBArguments const& a, Operation&& operation) {
  if (a[0].IsEmpty() || a.GetNumber(0).IsNaN()) return 0;
  FixPt const number = a.GetNumber(0);
  FixPt result = a.MakeNumber();
  int const error = operation(number, result);
  a.Result().SetNumber(result);
  return error;
}

DBError Sqrt(DBArguments const& a) {
  return Compute(a, [](FixPt const& n, FixPt& r) { return n.Power(FixPt(0.5), r); });
}
template <int (FixPt::*function)(FixPt&) const>
DBError Logarithm(DBArguments const& a) {
  return Compute(a, [](FixPt const& n, FixPt& r) {
    r.SetExtraPrecision(GetGuardDigits(function));
    return (n.*function)(r);
  });
}

// --- Angles, in radians ------------------------------------------------------------------------------------

template <double (FixPt::*function)() const>
DBError Trigonometry(DBArguments const& a) {
  return Change(a, [](FixPt& n) {
    int const precision = n.GetPrecision() - n.GetExtraPrecision();
    n.SetPrecision(FixPt::kDefaultPrecision);
    n = FixPt((n.*function)());
    n.SetPrecision(precision);
  });
}

template <double (FixPt::*function)() const>
DBError InverseTrigonometry(DBArguments const& a) {
  if (a[0].IsEmpty()) return 0;
  FixPt const& number = a.GetNumber(0);
  return number.IsNaN() || std::abs(number.AsFloat()) > 1 ? DBError(kErrorBadLiteral)
                                                          : Trigonometry<function>(a);
}

DBError Radians(DBArguments const& a) {
  return Change(a, [](FixPt& n) { n = n * GetPi(n) / FixPt(180); });
}
DBError Degrees(DBArguments const& a) {
  return Change(a, [](FixPt& n) { n = n * FixPt(180) / GetPi(n); });
}
DBError Pi(DBArguments const& a) {
  a.Result().SetNumber(GetPi(a.MakeNumber()));
  return 0;
}
DBError Random(DBArguments const& a) {
  a.Result().SetNumber(FixPt(DBCalc::DrawRandom()));
  return 0;
}

// --- Counting and finance ----------------------------------------------------------------------------------

DBError Factorial(DBArguments const& a) {
  if (a[0].IsEmpty() || (a.count > 1 && a[1].IsEmpty())) {
    a.Result().SetNumber(FixPt(1));
    return 0;
  }
  FixPt const count = a.GetNumber(a.count > 1 ? 1 : 0);
  return Compute(a, [&](FixPt const& n, FixPt& result) { return n.FallFact(count, result); });
}

DBError Combination(DBArguments const& a) {
  if (a[0].IsEmpty() || a.GetNumber(0).IsNaN()) return 0;
  if (a[1].IsEmpty()) return a.SetText(u"");
  FixPt const set = a.GetNumber(0);
  FixPt chosen = a.GetNumber(1);
  if (set < chosen) return kErrorOutOfRange;
  // There are as many ways to leave the others, and their product may be too large where this one isn't.
  if (set.IsWholeNumber()) chosen = std::min(chosen, set - chosen);
  FixPt ways = a.MakeNumber();
  FixPt orders = a.MakeNumber();
  int error = set.FallFact(chosen, ways);
  if (error == 0) error = chosen.FallFact(chosen, orders);
  if (error != 0) return error;
  FixPt result = a.MakeNumber();
  error = ways.Divide(orders, result);
  a.Result().SetNumber(result);
  return error;
}

template <int (FixPt::*function)(FixPt const&, FixPt const&, FixPt&) const>
DBError Finance(DBArguments const& a) {
  if (a.AreAllEmpty()) return 0;
  FixPt const numbers[] = {a.GetNumber(0), a.GetNumber(1), a.GetNumber(2)};
  if (std::any_of(std::begin(numbers), std::end(numbers), [](FixPt const& n) { return n.IsNaN(); })) {
    a.Result().SetToNaN();
    return 0;
  }
  FixPt result = a.MakeNumber();
  int const error = (numbers[0].*function)(numbers[1], numbers[2], result);
  a.Result().SetNumber(result);
  return error;
}

// --- The same for plain numbers ----------------------------------------------------------------------------

template <class Operation>
DBError ChangeNumber(FixPt& number, Operation&& operation) {
  number.MinPrecision(FixPt::kDefaultPrecision);
  operation(number);
  return 0;
}

DBError NegateNumber(FixPt& number, FixPt const&) {
  return ChangeNumber(number, [](FixPt& n) { n.Negate(); });
}
DBError CutNumber(FixPt& number, FixPt const&) {
  return ChangeNumber(number, [](FixPt& n) { CutDecimals(n, 0); });
}
DBError TruncateNumber(FixPt& number, FixPt const& decimals) {
  return ChangeNumber(number, [&](FixPt& n) { CutDecimals(n, decimals.AsLong()); });
}
DBError RoundNumber(FixPt& number, FixPt const& decimals) {
  return ChangeNumber(number, [&](FixPt& n) { n.Round(decimals.AsLong()); });
}
DBError FloorNumber(FixPt& number, FixPt const&) {
  return ChangeNumber(number, [](FixPt& n) { n.Floor(true); });
}
DBError CeilNumber(FixPt& number, FixPt const&) {
  return ChangeNumber(number, [](FixPt& n) { n.Ceiling(true); });
}

constexpr DBFunctionInfo kMathFunctions[] = {
    {37, kSign, kTwoArgs, Add},
    {38, kSign, kTwoArgs, Subtract},
    {39, kSign, kTwoArgs, Multiply},
    {40, kSign, kTwoArgs, Divide, {}, DivideBy},
    {41, kSign, kTwoArgs, Power, {}, RaiseTo},
    {42, "Div", kTwoArgs, Div, {}, DivideWhole},
    {43, "Mod", kTwoArgs, Mod, {}, TakeRest},
    {44, kSign, kOneArg, Negate, {}, NegateNumber},
    {45, "Abs", kOneArg, Abs},
    {46, "Exp", kOneArg, Logarithm<&FixPt::Exp>},
    {47, "Int", kOneArg, Int, {}, CutNumber},
    {49, "Random", kNoArgs, Random},
    {50, "Round", kTwoArgs, Round, {}, RoundNumber},
    {51, "Sign", kOneArg, Sign},
    {52, "Sqrt", kOneArg, Sqrt},
    {53, "Truncate", kTwoArgs, Truncate, {}, TruncateNumber},
    {54, "Floor", kOneArg, Floor, {}, FloorNumber},
    {55, "Ceiling", kOneArg, Ceiling, {}, CeilNumber},
    {56, "Lg", kOneArg, Logarithm<&FixPt::Lg>},
    {57, "Ln", kOneArg, Logarithm<&FixPt::Ln>},
    {58, "Log", kOneArg, Logarithm<&FixPt::Log>},
    {59, "Factorial", kVarArgs, Factorial, {1, 2}},
    {60, "Combination", kTwoArgs, Combination},
    {140, "FV", kThreeArgs, Finance<&FixPt::Fv>},
    {142, "PMT", kThreeArgs, Finance<&FixPt::Pmt>},
    {143, "PV", kThreeArgs, Finance<&FixPt::Pv>},
    {148, "Atan", kOneArg, Trigonometry<&FixPt::ATan>},
    {149, "Cos", kOneArg, Trigonometry<&FixPt::Cos>},
    {150, "Degrees", kOneArg, Degrees},
    {151, "Pi", kNoArgs, Pi},
    {152, "Radians", kOneArg, Radians},
    {153, "Sin", kOneArg, Trigonometry<&FixPt::Sin>},
    {154, "Tan", kOneArg, Trigonometry<&FixPt::Tan>},
    {157, "Acos", kOneArg, InverseTrigonometry<&FixPt::ACos>},
    {158, "Asin", kOneArg, InverseTrigonometry<&FixPt::ASin>},
};

}  // namespace

std::span<DBFunctionInfo const> const gMathFunctions = kMathFunctions;

}  // namespace Velmar
