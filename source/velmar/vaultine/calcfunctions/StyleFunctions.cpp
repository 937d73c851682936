#include "support/Fonts.h"
#include "vaultine/calcfunctions/DBCalcFunctions.h"

namespace Velmar {

// Styles of a whole text. NOT BUILT YET: fonts, which need the list of those that a file uses.

namespace {

BaseCharacterStyle MakeColor(DBArguments const& a, std::uint32_t index) {
  auto const color = static_cast<std::uint32_t>(a.GetInteger(index));
  BaseCharacterStyle style;
  style.SetColor(BaseCharacterStyle::MakeColor(static_cast<std::uint8_t>(color >> 16),
                                               static_cast<std::uint8_t>(color >> 8),
                                               static_cast<std::uint8_t>(color)));
  return style;
}

BaseCharacterStyle MakeSize(DBArguments const& a, std::uint32_t index) {
  BaseCharacterStyle style;
  style.SetSize(static_cast<std::uint16_t>(a.GetInteger(index)));
  return style;
}

DBError TextSize(DBArguments const& a) {
  BaseCharacterStyle const style = MakeSize(a, 1);
  Text& text = a.EditText();
  if (style.size != 0) text.SetStyle(style);
  return 0;
}

DBError TextColor(DBArguments const& a) {
  BaseCharacterStyle const style = MakeColor(a, 1);
  a.EditText().SetStyle(style);
  return 0;
}

// Plain takes all faces away.
DBError TextStyleAdd(DBArguments const& a) {
  auto const faces = static_cast<std::uint16_t>(a.GetInteger(1));
  BaseCharacterStyle style;
  if (faces == 0) {
    style.SetFaces(0);
  } else {
    style.AddFace(faces);
  }
  a.EditText().SetStyle(style);
  return 0;
}

DBError TextStyleRemove(DBArguments const& a) {
  BaseCharacterStyle style;
  style.SetFaces(static_cast<std::uint16_t>(a.GetInteger(1)));
  a.EditText().RemoveStyle(style);
  return 0;
}

// With a second argument only what looks like that.
DBError TextColorRemove(DBArguments const& a) {
  BaseCharacterStyle const style = a.count == 2 ? MakeColor(a, 1) : BaseCharacterStyle();
  Text& text = a.EditText();
  if (a.count == 2) {
    text.RemoveStyle(style);
  } else {
    BaseCharacterStyle any;
    any.SetColor(any.color);
    text.SetStyle(any, 0);
  }
  return 0;
}

DBError TextSizeRemove(DBArguments const& a) {
  BaseCharacterStyle const style = a.count == 2 ? MakeSize(a, 1) : BaseCharacterStyle();
  Text& text = a.EditText();
  if (a.count == 2) {
    text.RemoveStyle(style);
  } else {
    BaseCharacterStyle any;
    any.SetSize(any.size);
    text.SetStyle(any, 0);
  }
  return 0;
}

DBError TextFormatRemove(DBArguments const& a) {
  a.EditText().ResetAllStyleBuffers();
  return 0;
}

DBError RGB(DBArguments const& a) {
  FixPt color = a.MakeNumber();
  color = a.GetNumber(0) * FixPt(65536) + a.GetNumber(1) * FixPt(256) + a.GetNumber(2);
  a.Result().SetNumber(color);
  return 0;
}

DBError GetAsCSS(DBArguments const& a) { return a.SetText(a.GetText(0).GetAsCSS(FontMapper())); }
DBError GetAsSVG(DBArguments const& a) { return a.SetText(a.GetText(0).GetAsSVG(FontMapper())); }

constexpr DBFunctionInfo kFunctions[] = {
    {108, "GetAsSVG", kOneArg, GetAsSVG},
    {109, "GetAsCSS", kOneArg, GetAsCSS},
    {163, "TextSize", kTwoArgs, TextSize},
    {164, "TextColor", kTwoArgs, TextColor},
    {165, "TextStyleAdd", kTwoArgs, TextStyleAdd},
    {166, "TextStyleRemove", kTwoArgs, TextStyleRemove},
    {167, "RGB", kThreeArgs, RGB},
    {168, "TextColorRemove", kVarArgs, TextColorRemove, {1, 2}},
    {186, "TextSizeRemove", kVarArgs, TextSizeRemove, {1, 2}},
    {187, "TextFormatRemove", kOneArg, TextFormatRemove},
};

}  // namespace

std::span<DBFunctionInfo const> const gStyleFunctions = kFunctions;

}  // namespace Velmar
