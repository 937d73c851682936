#include "vaultine/calc/DBBuiltins.h"

#include "DBCalc.h"
#include "DBFileUser.h"
#include "support/Collation.h"

namespace Velmar {

Text& DBArguments::EditText() const {
  DBData& data = values[0].EditData(GetFileUser());
  if (data.GetNativeType() != kDataText) {
    Text const text(data.GetAsText());
    if (data.SetAsText(text, data.GetLocale()) != 0) throw std::bad_alloc();
  }
  if (GetFileUser()) data.TranslateFonts(*GetFileUser());  // what literals get added has the file's
  values[0].Update();
  return *data.operator->();
}

void BringIn(DBData& value, DBFileUser const& fileUser) {
  DBDataType const type = value.GetNativeType();
  if (IsNumberType(type) || IsDateTimeType(type)) {
    value.Translate(&fileUser, type, fileUser.GetLocale());
  } else {
    value.TranslateFonts(fileUser);
  }
}

int CompareTexts(DBDataArg const& a, DBDataArg const& b, DBFileUser const* fileUser) {
  DBData const& data = a.GetData(fileUser);
  if (a.GetType() != b.GetType() && !data.GetLocale().Equivalent(b.GetData(fileUser).GetLocale())) {
    // A text may have formats of its own, as that of a statement has. Whatever is no text yet is written in these.
    DBData values[] = {data, b.GetData(fileUser)};
    int const other = a.GetType() != kDataText ? 0 : 1;
    values[other].Translate(nullptr, (other == 0 ? a : b).GetType(), values[1 - other].GetLocale());
    return CompareCharacters(data.GetLocale().GetType(), values[0].GetAsText().View(),
                             values[1].GetAsText().View());
  }
  std::u16string_view const text = data.GetAsText().View();
  std::u16string_view const other = b.GetText(fileUser).View();
  return text == other ? 0 : CompareCharacters(data.GetLocale().GetType(), text, other);
}

namespace {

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
    case kAsTexts:
      order = CompareTexts(left, right, fileUser);
      break;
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

constexpr DBFunctionInfo kOperators[] = {
    {65, kSign, kTwoArgs, IsLessThan},
    {66, kSign, kTwoArgs, IsLessThanOrEql},
    {67, kSign, kTwoArgs, IsLessThanOrEql},
    {68, kSign, kTwoArgs, IsEqual},
    {69, kSign, kTwoArgs, IsNotEqual},
    {70, kSign, kTwoArgs, IsNotEqual},
    {71, kSign, kTwoArgs, IsGrtrThanOrEql},
    {72, kSign, kTwoArgs, IsGrtrThanOrEql},
    {73, kSign, kTwoArgs, IsGrtrThan},
    {78, "IsEmpty", kOneArg, IsEmpty},
    {226, "Quote", kOneArg, Quote},
    {2900, "Self", kNoArgs, Self},
    // Styles, as bits.
    {170, "Plain", kNoArgs, Constant<0>},
    {171, "Bold", kNoArgs, Constant<256>},
    {172, "Italic", kNoArgs, Constant<512>},
    {173, "Underline", kNoArgs, Constant<1024>},
    {174, "Condense", kNoArgs, Constant<8192>},
    {175, "Extend", kNoArgs, Constant<16384>},
    {176, "Strikethrough", kNoArgs, Constant<1>},
    {177, "SmallCaps", kNoArgs, Constant<2>},
    {178, "Superscript", kNoArgs, Constant<4>},
    {179, "Subscript", kNoArgs, Constant<8>},
    {180, "Uppercase", kNoArgs, Constant<16>},
    {181, "Lowercase", kNoArgs, Constant<32>},
    {182, "Titlecase", kNoArgs, Constant<48>},
    {183, "WordUnderline", kNoArgs, Constant<64>},
    {184, "DoubleUnderline", kNoArgs, Constant<128>},
    {185, "AllStyles", kNoArgs, Constant<32767>},
    {200, "HighlightYellow", kNoArgs, Constant<4096>},
    // Lower and Higher; scripts; kinds of JSON values and of paths.
    {188, "Lower", kNoArgs, Constant<0>},
    {189, "Higher", kNoArgs, Constant<1>},
    {190, "Roman", kNoArgs, Constant<0>},
    {191, "Greek", kNoArgs, Constant<1>},
    {192, "Cyrillic", kNoArgs, Constant<2>},
    {193, "CentralEurope", kNoArgs, Constant<3>},
    {194, "ShiftJIS", kNoArgs, Constant<4>},
    {195, "TraditionalChinese", kNoArgs, Constant<5>},
    {196, "SimplifiedChinese", kNoArgs, Constant<6>},
    {197, "OEM", kNoArgs, Constant<7>},
    {198, "Symbol", kNoArgs, Constant<8>},
    {199, "Other", kNoArgs, Constant<10>},
    {2901, "JSONString", kNoArgs, Constant<1>},
    {2902, "JSONNumber", kNoArgs, Constant<2>},
    {2903, "JSONObject", kNoArgs, Constant<3>},
    {2904, "JSONArray", kNoArgs, Constant<4>},
    {2905, "JSONBoolean", kNoArgs, Constant<5>},
    {2906, "JSONNull", kNoArgs, Constant<6>},
    {2907, "JSONRaw", kNoArgs, Constant<0>},
    {2908, "PosixPath", kNoArgs, Constant<1>},
    {2909, "WinUNCPath", kNoArgs, Constant<2>},
    {2910, "WinDrivePath", kNoArgs, Constant<3>},
    {2911, "URLPath", kNoArgs, Constant<4>},
};

}  // namespace

std::span<DBFunctionInfo const> const gOperators = kOperators;

}  // namespace Velmar
