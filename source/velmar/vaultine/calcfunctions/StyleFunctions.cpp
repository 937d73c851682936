#include "DBFileUser.h"
#include "DBFontMapper.h"
#include "vaultine/calcfunctions/DBCalcFunctions.h"

namespace Velmar {

// Styles of a whole text.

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
  a.Result().SetNumber(a.GetNumber(0) * FixPt(65536) + a.GetNumber(1) * FixPt(256) + a.GetNumber(2));
  return 0;
}

FontMapper const& GetFonts(DBArguments const& a) {
  static auto const& none = *new FontMapper;
  return a.GetFileUser() ? a.GetFileUser()->GetFontMapper() : none;
}
DBError GetAsCSS(DBArguments const& a) { return a.SetText(a.GetText(0).GetAsCSS(GetFonts(a))); }
DBError GetAsSVG(DBArguments const& a) { return a.SetText(a.GetText(0).GetAsSVG(GetFonts(a))); }

// --- Fonts -------------------------------------------------------------------------------------------------

constexpr auto kNoScript = static_cast<SystemFontID::CodeSet>(9);

SystemFontID::CodeSet GetScript(DBArguments const& a) {
  return a.count > 2 && !a[2].IsEmpty() ? static_cast<SystemFontID::CodeSet>(a.GetInteger(2)) : kNoScript;
}

BaseCharacterStyle MakeFont(std::uint16_t font) {
  BaseCharacterStyle style;
  style.SetFont(font);
  return style;
}

DBError TextFont(DBArguments const& a) {
  std::uint16_t font = 0;
  if (!a.GetFileUser() || !a.GetFileUser()->GetFontCatalog().SearchForBestMatch(a.GetText(1).AsUnistring(),
                                                                                GetScript(a), font, true))
    return 0;
  a.EditText().SetStyle(MakeFont(font));
  return 0;
}

// Without a name every font, with one all that have it, and with a script the one that fits best.
DBError TextFontRemove(DBArguments const& a) {
  Text& text = a.EditText();
  if (!a.GetFileUser() || a.count == 1) {
    text.SetStyle(MakeFont(0), 0);
    return 0;
  }
  DBFontCatalog& fonts = a.GetFileUser()->GetFontCatalog();
  unistring const name = a.GetText(1).AsUnistring();
  if (a.count == 2 || a[2].IsEmpty()) {
    for (std::uint16_t const font : fonts.GetFontsByName(name)) text.RemoveStyle(MakeFont(font));
  }
  std::uint16_t font = 0;
  if (fonts.SearchForBestMatch(name, GetScript(a), font, false)) text.RemoveStyle(MakeFont(font));
  return 0;
}

// The application answers into an empty text.
template <class Ask>
DBError AskApplication(DBArguments const& a, Ask&& ask) {
  if (!a.GetFileUser()) return kErrorFileClosed;
  a.Result().SetEmpty(kDataText);
  DBError const error = ask(*a.GetFileUser(), a.Result().EditData(a.GetFileUser()));
  a.Result().Update();
  return error;
}

DBError GetLayoutObjectAttribute(DBArguments const& a) {
  unistring const object = a.GetText(0).AsUnistring();
  unistring const name = a.GetText(1).AsUnistring();
  auto const repetition = static_cast<std::int16_t>(a.count > 2 ? a.GetInteger(2) : 0);
  std::int64_t const portalRow = a.count > 3 ? a.GetInteger(3) : 0;
  return AskApplication(a, [&](DBFileUser const& fileUser, DBData& value) {
    return fileUser.GetLayoutObjectAttribute(a.env.GetCursor(), object, fileUser.FindAttribute(name),
                                             portalRow, repetition, value);
  });
}

DBError GetSensor(DBArguments const& a) {
  unistring const name = a.GetText(0).AsUnistring();
  double const option1 = a.count > 1 ? static_cast<std::uint16_t>(a.GetInteger(1)) : 0;
  double const option2 = a.count > 2 ? a.GetNumber(2).AsFloat() : 0;
  return AskApplication(a, [&](DBFileUser const& fileUser, DBData& value) -> DBError {
    std::int16_t const sensor = fileUser.FindSensorName(name);
    if (sensor < 0) return kErrorUnknownFunction;
    return fileUser.GetSensor(a.env.GetCursor(), sensor, option1, option2, value);
  });
}

DBError GetAVPlayerAttribute(DBArguments const& a) {
  DBDataArg const attribute = a[0];
  a.Result().SetEmpty(kDataText);
  if (!a.GetFileUser()) return 0;
  DBError const error =
      const_cast<DBFileUser*>(a.GetFileUser())
          ->GetAVPlayerAttribute(attribute.GetData(a.GetFileUser()), a.Result().EditData(a.GetFileUser()));
  a.Result().Update();
  return error;
}

constexpr DBFunctionInfo kStyleFunctions[] = {
    {108, "GetAsSVG", kOneArg, GetAsSVG},
    {109, "GetAsCSS", kOneArg, GetAsCSS},
    {162, "TextFont", kVarArgs, TextFont, {2, 3}},
    {163, "TextSize", kTwoArgs, TextSize},
    {164, "TextColor", kTwoArgs, TextColor},
    {165, "TextStyleAdd", kTwoArgs, TextStyleAdd},
    {166, "TextStyleRemove", kTwoArgs, TextStyleRemove},
    {167, "RGB", kThreeArgs, RGB},
    {168, "TextColorRemove", kVarArgs, TextColorRemove, {1, 2}},
    {169, "TextFontRemove", kVarArgs, TextFontRemove, {1, 3}},
    {186, "TextSizeRemove", kVarArgs, TextSizeRemove, {1, 2}},
    {187, "TextFormatRemove", kOneArg, TextFormatRemove},
    {2301, "GetLayoutObjectAttribute", kVarArgs, GetLayoutObjectAttribute, {2, 4}},
    {2309, "GetSensor", kVarArgs, GetSensor, {1, 3}},
    {3208, "GetAVPlayerAttribute", kOneArg, GetAVPlayerAttribute},
};

}  // namespace

std::span<DBFunctionInfo const> const gStyleFunctions = kStyleFunctions;

}  // namespace Velmar
