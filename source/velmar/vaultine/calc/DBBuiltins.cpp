#include "vaultine/calc/DBBuiltins.h"

#include <array>

#include "DBCalc.h"
#include "DBFileUser.h"

namespace Velmar {

Text& DBArguments::EditText() const {
  DBData& data = values[0].EditData(GetFileUser());
  if (data.GetNativeType() != kDataText) {
    Text const text(data.GetAsText());
    static_cast<void>(data.SetAsText(text, data.GetLocale()));
  }
  values[0].Update();
  return *data.operator->();
}

namespace {

// NOT BUILT YET: functions over several records, JSON, ciphers, styles and containers.
DBError NotBuilt(DBArguments const&) { return kErrorNotPossible; }

template <int value>
DBError Constant(DBArguments const& a) {
  a.Result().SetNumber(FixPt(value));
  return 0;
}

// --- Comparisons -------------------------------------------------------------------------------------------

// The kinds of both values decide what they are compared as.
enum Way { kNever, kAsTexts, kAsNumbers, kAsContainers, kAsSeconds };

Way GetWay(DBDataType a, DBDataType b) {
  if (a == kDataNone || b == kDataNone) return kNever;
  if (a == kDataText || b == kDataText) return kAsTexts;
  if (a == kDataContainer && b == kDataContainer) return kAsContainers;
  if ((a == kDataDate && (b == kDataTime || b == kDataTimeStamp)) ||
      (b == kDataDate && (a == kDataTime || a == kDataTimeStamp)))
    return kAsSeconds;
  return (a == kDataTime && b == kDataTimeStamp) || (a == kDataTimeStamp && b == kDataTime) ? kNever
                                                                                            : kAsNumbers;
}

FixPt GetSeconds(DBDataArg const& value, DBFileUser const* fileUser) {
  return value.GetType() == kDataDate ? value.GetData(fileUser).GetAsDate().GetSecondsSinceEpoch()
                                      : value.GetNumber();
}

template <class Test>
DBError CompareWith(DBArguments const& a, Test&& test) {
  DBDataArg& left = a[0];
  DBDataArg const& right = a[1];
  DBFileUser const* const fileUser = a.GetFileUser();
  int order = 0;
  switch (GetWay(left.GetType(), right.GetType())) {
    case kNever:
      left.SetBool(false);
      return 0;
    case kAsTexts: {
      Text const& text = a.GetText(0);
      Text const& other = a.GetText(1);
      if (!(text.View() == other.View())) order = text.SortCompare(other.View(), a.GetLocale(0), true);
      break;
    }
    case kAsNumbers:
      order = left.GetNumber().Compare(right.GetNumber());
      break;
    case kAsSeconds:
      order = GetSeconds(left, fileUser).Compare(GetSeconds(right, fileUser));
      break;
    case kAsContainers:
      order = DBData::Compare(left.GetData(fileUser), right.GetData(fileUser), kDataContainer);
      break;
  }
  left.SetBool(test(order));
  return 0;
}

DBError IsEqual(DBArguments const& a) {
  return CompareWith(a, [](int order) { return order == 0; });
}
DBError IsNotEqual(DBArguments const& a) {
  return CompareWith(a, [](int order) { return order != 0; });
}
DBError IsLessThan(DBArguments const& a) {
  return CompareWith(a, [](int order) { return order < 0; });
}
DBError IsLessThanOrEql(DBArguments const& a) {
  return CompareWith(a, [](int order) { return order <= 0; });
}
DBError IsGrtrThan(DBArguments const& a) {
  return CompareWith(a, [](int order) { return order > 0; });
}
DBError IsGrtrThanOrEql(DBArguments const& a) {
  return CompareWith(a, [](int order) { return order >= 0; });
}

DBError IsEmpty(DBArguments const& a) {
  a.Result().SetBool(a[0].IsEmpty());
  return 0;
}

DBError Quote(DBArguments const& a) {
  Text& text = a.EditText();
  text.MakeLiteral(false);
  text.Insert(0, u"\"");
  text.Append(u"\"");
  return 0;
}

DBError Self(DBArguments const& a) {
  DBError error;
  if (DBData const* const value = a.env.GetSelfData(error)) {
    a.Result().EditData(a.GetFileUser()) = *value;
    a.Result().Update();
    a.Result().SetSpec(a.env.GetSelfSpec(), a.GetFileUser());
  } else {
    a.Result().SetEmpty();
  }
  return error;
}

constexpr DBBuiltinEntry kOperators[] = {
    {DBCalc::kDBIsLessThanOp, IsLessThan},
    {DBCalc::kDBIsLessThanOrEqlOp, IsLessThanOrEql},
    {DBCalc::kDBIsSingleCharLessThanOrEqlOp, IsLessThanOrEql},
    {DBCalc::kDBIsEqualOp, IsEqual},
    {DBCalc::kDBIsNotEqualOp, IsNotEqual},
    {DBCalc::kDBIsSingleCharNotEqualOp, IsNotEqual},
    {DBCalc::kDBIsGrtrThanOrEqlOp, IsGrtrThanOrEql},
    {DBCalc::kDBIsSingleCharGrtrThanOrEqlOp, IsGrtrThanOrEql},
    {DBCalc::kDBIsGrtrThanOp, IsGrtrThan},
    {DBCalc::kIsEmptyOp, IsEmpty},
    {226, Quote},
    {DBCalc::kSelfOp, Self},
    // Styles, as bits.
    {170, Constant<0>},
    {171, Constant<256>},
    {172, Constant<512>},
    {173, Constant<1024>},
    {174, Constant<8192>},
    {175, Constant<16384>},
    {176, Constant<1>},
    {177, Constant<2>},
    {178, Constant<4>},
    {179, Constant<8>},
    {180, Constant<16>},
    {181, Constant<32>},
    {182, Constant<48>},
    {183, Constant<64>},
    {184, Constant<128>},
    {185, Constant<32767>},
    {200, Constant<4096>},
    // Lower and Higher; scripts; kinds of JSON values and of paths.
    {188, Constant<0>},
    {189, Constant<1>},
    {190, Constant<0>},
    {191, Constant<1>},
    {192, Constant<2>},
    {193, Constant<3>},
    {194, Constant<4>},
    {195, Constant<5>},
    {196, Constant<6>},
    {197, Constant<7>},
    {198, Constant<8>},
    {199, Constant<10>},
    {2901, Constant<1>},
    {2902, Constant<2>},
    {2903, Constant<3>},
    {2904, Constant<4>},
    {2905, Constant<5>},
    {2906, Constant<6>},
    {2907, Constant<0>},
    {2908, Constant<1>},
    {2909, Constant<2>},
    {2910, Constant<3>},
    {2911, Constant<4>},
};

}  // namespace

std::span<DBBuiltinEntry const> const gOperators = kOperators;

DBBuiltin FindBuiltin(std::uint16_t opcode) noexcept {
  static auto const* const table = [] {
    auto* const functions = new std::array<DBBuiltin, 4200>;
    functions->fill(NotBuilt);
    for (auto const& group :
         {gOperators, gMathFunctions, gTextFunctions, gListFunctions, gConversionFunctions, gDateFunctions}) {
      for (auto const& [number, function] : group) (*functions)[number] = function;
    }
    return functions;
  }();
  return opcode < table->size() ? (*table)[opcode] : NotBuilt;
}

}  // namespace Velmar
