#include "vaultine/calc/DBOpcodes.h"

#include <algorithm>

namespace Velmar {

// Formulas in files carry these numbers: none ever changes. Names, prototypes and descriptions in the user's language come
// from the resource database, under the number itself or that of its group.

namespace {

constexpr DBFunctionInfo kFunctions[] = {
    {30, "Not", 1, 1, 1},
    {31, "And", 3, 2, 2},
    {32, "Or", 3, 2, 2},
    {33, "Xor", 3, 2, 2},
    {34, "True", 0, 0, 0},
    {35, "False", 0, 0, 0},
    {42, "Div", 3, 2, 2},
    {43, "Mod", 3, 2, 2},
    {45, "Abs", 1, 1, 1},
    {46, "Exp", 1, 1, 1},
    {47, "Int", 1, 1, 1},
    {48, "GetAsText", 1, 1, 1},
    {49, "Random", 0, 0, 0},
    {50, "Round", 3, 2, 2},
    {51, "Sign", 1, 1, 1},
    {52, "Sqrt", 1, 1, 1},
    {53, "Truncate", 3, 2, 2},
    {54, "Floor", 1, 1, 1},
    {55, "Ceiling", 1, 1, 1},
    {56, "Lg", 1, 1, 1},
    {57, "Ln", 1, 1, 1},
    {58, "Log", 1, 1, 1},
    {59, "Factorial", 7, 1, 2},
    {60, "Combination", 3, 2, 2},
    {61, "SetPrecision", 8, 0, 0},
    {62, "GetAsBoolean", 1, 1, 1},
    {63, "GetValue", 3, 2, 2},
    {64, "SetRecursion", 8, 0, 0},
    {74, "EvaluationError", 8, 0, 0},
    {75, "If", 8, 0, 0},
    {76, "Case", 8, 0, 0},
    {77, "Choose", 8, 0, 0},
    {78, "IsEmpty", 1, 1, 1},
    {79, "IsValid", 8, 0, 0},
    {81, "Exact", 3, 2, 2},
    {82, "Length", 1, 1, 1},
    {83, "WordCount", 1, 1, 1},
    {84, "Lower", 1, 1, 1},
    {85, "Upper", 1, 1, 1},
    {86, "Proper", 1, 1, 1},
    {87, "Left", 3, 2, 2},
    {88, "Middle", 5, 3, 3},
    {89, "Right", 3, 2, 2},
    {90, "LeftWords", 3, 2, 2},
    {91, "MiddleWords", 5, 3, 3},
    {92, "RightWords", 3, 2, 2},
    {93, "LeftValues", 3, 2, 2},
    {94, "MiddleValues", 5, 3, 3},
    {95, "RightValues", 3, 2, 2},
    {96, "PatternCount", 3, 2, 2},
    {97, "Position", 6, 4, 4},
    {98, "Replace", 6, 4, 4},
    {99, "Substitute", 7, 2, 0},
    {100, "Trim", 1, 1, 1},
    {101, "Filter", 3, 2, 2},
    {102, "FilterValues", 3, 2, 2},
    {104, "GetAsNumber", 1, 1, 1},
    {105, "GetAsTimeStamp", 1, 1, 1},
    {106, "GetAsTime", 1, 1, 1},
    {107, "GetAsDate", 1, 1, 1},
    {108, "GetAsSVG", 1, 1, 1},
    {109, "GetAsCSS", 1, 1, 1},
    {110, "ValueCount", 1, 1, 1},
    {111, "SerialIncrement", 3, 2, 2},
    {112, "Date", 5, 3, 3},
    {113, "Day", 1, 1, 1},
    {114, "DayName", 1, 1, 1},
    {115, "DayOfWeek", 1, 1, 1},
    {116, "DayOfYear", 1, 1, 1},
    {117, "Month", 1, 1, 1},
    {118, "MonthName", 1, 1, 1},
    {119, "WeekOfYear", 1, 1, 1},
    {120, "WeekOfYearFiscal", 3, 2, 2},
    {121, "Year", 1, 1, 1},
    {122, "Hour", 1, 1, 1},
    {123, "Minute", 1, 1, 1},
    {124, "Seconds", 1, 1, 1},
    {125, "Time", 5, 3, 3},
    {126, "Timestamp", 3, 2, 2},
    {127, "Average", 7, 1, 0},
    {128, "Count", 7, 1, 0},
    {129, "Max", 7, 1, 0},
    {130, "Min", 7, 1, 0},
    {131, "StDev", 7, 1, 0},
    {132, "StDevP", 7, 1, 0},
    {133, "Sum", 7, 1, 0},
    {134, "GetSummary", 4, 2, 2},
    {135, "List", 7, 1, 0},
    {136, "Extend", 2, 1, 1},
    {137, "GetRepetition", 4, 2, 2},
    {138, "Last", 2, 1, 1},
    {139, "GetNthRecord", 4, 2, 2},
    {140, "FV", 5, 3, 3},
    {141, "NPV", 4, 2, 2},
    {142, "PMT", 5, 3, 3},
    {143, "PV", 5, 3, 3},
    {148, "Atan", 1, 1, 1},
    {149, "Cos", 1, 1, 1},
    {150, "Degrees", 1, 1, 1},
    {151, "Pi", 0, 0, 0},
    {152, "Radians", 1, 1, 1},
    {153, "Sin", 1, 1, 1},
    {154, "Tan", 1, 1, 1},
    {155, "Get", 8, 0, 0},
    {157, "Acos", 1, 1, 1},
    {158, "Asin", 1, 1, 1},
    {160, "Variance", 7, 1, 0},
    {161, "VarianceP", 7, 1, 0},
    {162, "TextFont", 7, 2, 3},
    {163, "TextSize", 3, 2, 2},
    {164, "TextColor", 3, 2, 2},
    {165, "TextStyleAdd", 3, 2, 2},
    {166, "TextStyleRemove", 3, 2, 2},
    {167, "RGB", 5, 3, 3},
    {168, "TextColorRemove", 7, 1, 2},
    {169, "TextFontRemove", 7, 1, 3},
    {170, "Plain", 0, 0, 0},
    {171, "Bold", 0, 0, 0},
    {172, "Italic", 0, 0, 0},
    {173, "Underline", 0, 0, 0},
    {174, "Condense", 0, 0, 0},
    {175, "Extend", 0, 0, 0},
    {176, "Strikethrough", 0, 0, 0},
    {177, "SmallCaps", 0, 0, 0},
    {178, "Superscript", 0, 0, 0},
    {179, "Subscript", 0, 0, 0},
    {180, "Uppercase", 0, 0, 0},
    {181, "Lowercase", 0, 0, 0},
    {182, "Titlecase", 0, 0, 0},
    {183, "WordUnderline", 0, 0, 0},
    {184, "DoubleUnderline", 0, 0, 0},
    {185, "AllStyles", 0, 0, 0},
    {186, "TextSizeRemove", 7, 1, 2},
    {187, "TextFormatRemove", 1, 1, 1},
    {188, "Lower", 0, 0, 0},
    {189, "Higher", 0, 0, 0},
    {190, "Roman", 0, 0, 0},
    {191, "Greek", 0, 0, 0},
    {192, "Cyrillic", 0, 0, 0},
    {193, "CentralEurope", 0, 0, 0},
    {194, "ShiftJIS", 0, 0, 0},
    {195, "TraditionalChinese", 0, 0, 0},
    {196, "SimplifiedChinese", 0, 0, 0},
    {197, "OEM", 0, 0, 0},
    {198, "Symbol", 0, 0, 0},
    {199, "Other", 0, 0, 0},
    {200, "HighlightYellow", 0, 0, 0},
    {220, "Evaluate", 8, 0, 0},
    {221, "GetField", 8, 0, 0},
    {222, "IsValidExpression", 8, 0, 0},
    {223, "Let", 8, 0, 0},
    {224, "Lookup", 7, 1, 2},
    {225, "LookupNext", 7, 2, 2},
    {226, "Quote", 1, 1, 1},
    {230, "DayNameJ", 1, 1, 1},
    {231, "MonthNameJ", 1, 1, 1},
    {232, "YearName", 3, 2, 2},
    {233, "LunarDate", 1, 1, 1},
    {234, "SolarDate", 3, 2, 2},
    {235, "KanjiNumeral", 1, 1, 1},
    {236, "NumToJText", 5, 3, 3},
    {237, "Katakana", 1, 1, 1},
    {238, "Hiragana", 1, 1, 1},
    {239, "KanaHankaku", 1, 1, 1},
    {240, "KanaZenkaku", 1, 1, 1},
    {241, "RomanHankaku", 1, 1, 1},
    {242, "RomanZenkaku", 1, 1, 1},
    {243, "TrimAll", 5, 3, 3},
    {2000, "While", 8, 0, 0},
    {2300, "", 7, 1, 2},
    {2301, "GetLayoutObjectAttribute", 7, 2, 4},
    {2302, "ExecuteSQL", 7, 3, 1000},
    {2303, "Base64Decode", 7, 1, 2},
    {2304, "Furigana", 7, 1, 2},
    {2305, "SortValues", 7, 1, 3},
    {2306, "UniqueValues", 7, 1, 3},
    {2307, "JsonSetElement", 7, 2, 0},
    {2308, "HexDecode", 7, 1, 2},
    {2309, "GetSensor", 7, 1, 3},
    {2900, "Self", 0, 0, 0},
    {2901, "JSONString", 0, 0, 0},
    {2902, "JSONNumber", 0, 0, 0},
    {2903, "JSONObject", 0, 0, 0},
    {2904, "JSONArray", 0, 0, 0},
    {2905, "JSONBoolean", 0, 0, 0},
    {2906, "JSONNull", 0, 0, 0},
    {2907, "JSONRaw", 0, 0, 0},
    {2908, "PosixPath", 0, 0, 0},
    {2909, "WinUNCPath", 0, 0, 0},
    {2910, "WinDrivePath", 0, 0, 0},
    {2911, "URLPath", 0, 0, 0},
    {3200, "GetAsURLEncoded", 1, 1, 1},
    {3201, "GetFieldName", 1, 1, 1},
    {3202, "Code", 1, 1, 1},
    {3203, "Char", 1, 1, 1},
    {3204, "GetWidth", 1, 1, 1},
    {3205, "GetHeight", 1, 1, 1},
    {3206, "VerifyContainer", 1, 1, 1},
    {3207, "Base64Encode", 1, 1, 1},
    {3208, "GetAVPlayerAttribute", 1, 1, 1},
    {3209, "JsonFormatElements", 1, 1, 1},
    {3210, "HexEncode", 1, 1, 1},
    {3500, "GetContainerAttribute", 3, 2, 2},
    {3501, "JsonGetElement", 3, 2, 2},
    {3502, "JsonDeleteElement", 3, 2, 2},
    {3503, "JsonListKeys", 3, 2, 2},
    {3504, "JsonListValues", 3, 2, 2},
    {3505, "CryptDigest", 3, 2, 2},
    {3506, "Base64EncodeRFC", 3, 2, 2},
    {3507, "TextDecode", 3, 2, 2},
    {3508, "CryptEncrypt", 3, 2, 2},
    {3509, "CryptDecrypt", 3, 2, 2},
    {3510, "CryptEncryptBase64", 3, 2, 2},
    {3511, "CryptDecryptBase64", 3, 2, 2},
    {3800, "GetThumbnail", 5, 3, 3},
    {3801, "CryptAuthCode", 5, 3, 3},
    {3802, "TextEncode", 5, 3, 3},
    {4100, "CryptGenerateSignature", 6, 4, 4},
    {4101, "CryptVerifySignature", 6, 4, 4},
    {4102, "ConvertFromQNPath", 3, 2, 2},
    {4103, "ConvertToQNPath", 3, 2, 2},
};

// From 1001 on.
constexpr char const* kSelectors[] = {
    "applicationVersion", "currentDate", "lastError", "activeFieldName", "fileName", "fileSize", "foundCount", "hostName", "layoutCount",
    "layoutName", "layoutNumber", "systemLanguage", "windowMode", "multiUserState", "pageNumber", "systemPlatform", "ActivePortalRowNumber",
    "printerName", "totalRecordCount", "recordNumber", "activeRepetitionNumber", "requestCount", "screenDepth", "screenHeight",
    "screenWidth", "scriptName", "sortState", "systemVersion", "currentTime", "userCount", "userName", "accountName", "lastMessageChoice",
    "currentPrivilegeSetName", "activeModifierKeys", "networkProtocol", "recordID", "recordModificationCount", "activeFieldContents",
    "filePath", "lastExternalErrorDetail", "layoutAccess", "recordAccess", "highContrastState", "highContrastColor", "statusAreaState",
    "layoutViewState", "windowName", "windowHeight", "windowLeft", "windowTop", "windowVisible", "windowWidth", "systemNICAddress",
    "systemIPAddress", "activeFieldTableName", "activeSelectionSize", "activeSelectionStart", "applicationLanguage", "currentHostTimeStamp",
    "layoutTableName", "scriptParameter", "currentTimeStamp", "windowDesktopHeight", "windowDesktopWidth", "windowContentHeight",
    "windowContentWidth", "calculationRepetitionNumber", "currentExtendedPrivileges", "AllowAbortState", "ErrorCaptureState", "DesktopPath",
    "DocumentsPath", "QuenlarPath", "HostIPAddress", "RequestOmitState", "PreferencesPath", "RecordOpenCount", "RecordOpenState",
    "ScriptResult", "SystemDrive", "TextRulerVisible", "AllowFormattingBarState", "UseSystemFormatsState", "WindowZoomLevel",
    "CustomMenuSetName", "VaultineVersion", "ActiveLayoutObjectName", "temporaryPath", "HostApplicationVersion", "TriggerModifierKeys",
    "TriggerKeystroke", "DocumentsPathListing", "AccountPrivilegeSetName", "AccountExtendedPrivileges", "QuickFindText",
    "TriggerCurrentPanel", "TriggerTargetPanel", "WindowStyle", "InstalledQNPlugins", "UUID", "PersistentID", "ConnectionState",
    "CurrentTimeUTCMilliseconds", "Device", "WindowOrientation", "TriggerGestureInfo", "EncryptionState", "ScriptAnimationState",
    "ModifiedFields", "NetworkType", "ConnectionAttributes", "screenScaleFactor", "", "ApplicationArchitecture", "TriggerExternalEvent",
    "TouchKeyboardState", "MenubarState", "RegionMonitorEvents", "AccountGroupName", "ActiveRecordNumber", "UUIDNumber", "OpenDataFileInfo",
    "AccountType", "",
};

constexpr struct {
  std::uint16_t opcode;
  char const* name;
} kTokens[] = {
    {0, "kDBEmptyOp"}, {1, "kDBEofOp"}, {2, "kDBErrorOp"}, {3, "kDBSeparatorOp"}, {4, "kDBLParenOp"}, {5, "kDBRParenOp"},
    {6, "kDBLBraceOp"}, {7, "kDBRBraceOp"}, {11, "kDBSymbolOp"}, {12, "kDBWhiteSpaceOp"}, {13, "kDBCCmmtOp"}, {14, "kDBCmmtOp"},
    {16, "kDBNumData"}, {17, "kDBBoolData"}, {18, "kDBDateTimeData"}, {19, "kDBStringData"}, {20, "kDBKeyData"}, {21, "kDBPluginOpData"},
    {22, "kDBFieldOp"}, {23, "kDBFieldRefOp"}, {24, "kDBVarOp"}, {25, "kDBListOp"}, {26, "kDBScopedVarOp"}, {27, "kDBFncCallOp"},
    {28, "kDBTailCallOp"}, {29, "kDBPluginOp"}, {36, "kDBParagraphOp"}, {37, "kDBAddOp"}, {38, "kDBSubOp"}, {39, "kDBMultOp"},
    {40, "kDBDivideOp"}, {41, "kDBPowerOp"}, {44, "kDBNegateOp"}, {65, "kDBIsLessThanOp"}, {66, "kDBIsLessThanOrEqlOp"},
    {67, "kDBIsSingleCharLessThanOrEqlOp"}, {68, "kDBIsEqualOp"}, {69, "kDBIsNotEqualOp"}, {70, "kDBIsSingleCharNotEqualOp"},
    {71, "kDBIsGrtrThanOrEqlOp"}, {72, "kDBIsSingleCharGrtrThanOrEqlOp"}, {73, "kDBIsGrtrThanOp"}, {80, "kDBConcatOp"},
    {156, "kDBGetParameterOp"}, {227, "kDBSetVariableOp"}, {228, "kDBGetVarRepOp"},
};

// Steps of an evaluation, from 500 on, as diagnostics name them.
constexpr char const* kSteps[] = {
    "kDBSkipOp", "kDBGetNextOp", "kDBExitScopeOp", "kDBSetVarOp", "kDBMakeListOp", "kDBPerformCallOp", "kDBPerformTailCallOp",
    "kDBExitFunctionOp", "kDBBoolConverterOp", "kDBSolvePluginOp", "kDBSolveAggregateOp", "kDBExitPrecScopeOp", "kDBSolveSubstituteOp",
    "kDBSolveFactorialOp", "kDBSolveTextFontOp", "kDBSolveLookupOp", "kDBSolveLookupNextOp", "kDBFalseArgOp", "kDBTrueArgOp",
    "kDBMakeLetOp", "kDBMakeCaseOp", "kDBMakeChooseOp", "kDBMakeTailCallOp", "kDBMakeFncCallOp", "kDBMakeEvaluateOp", "kDBMakeGetFieldOp",
    "kDBMakePluginOp", "kDBSolveEvalErrorOp", "kDBSolveIsValidOp", "kDBSolveTextColorRemoveOp", "kDBSolveTextFontRemoveOp",
    "kDBSolveTextSizeRemoveOp", "kDBMakeLoop1Op", "kDBMakeLoop2Op", "kDBLoopMarkOp", "kDBLoopIfOp", "kDBLoopRewindOp",
    "kDBExitRecurScopeOp",
};

constexpr struct {
  std::uint16_t base;
  std::uint32_t resource;
} kGroups[] = {{4100, 145}, {3800, 144}, {3500, 143}, {3200, 142}, {2900, 141}, {2300, 140}, {2000, 139}, {1000, 131}, {0, 130}};

}  // namespace

std::span<DBFunctionInfo const> DBOpcodes::GetFunctions() noexcept { return kFunctions; }

DBFunctionInfo const* DBOpcodes::FindFunction(std::uint16_t opcode) noexcept {
  auto const at = std::lower_bound(std::begin(kFunctions), std::end(kFunctions), opcode,
                                   [](DBFunctionInfo const& info, std::uint16_t value) { return info.opcode < value; });
  return at != std::end(kFunctions) && at->opcode == opcode ? at : nullptr;
}

DBCalcNArgs DBOpcodes::GetNumberOfArgs(std::uint16_t opcode) noexcept {
  if (DBFunctionInfo const* const info = FindFunction(opcode)) return static_cast<DBCalcNArgs>(info->kind);
  if (opcode == 0 || (opcode >= 22 && opcode <= 28) || opcode == 227 || opcode == 228) return kSpecialForm;
  if ((opcode >= 16 && opcode <= 21) || opcode == 36) return kNoArgs;
  if (opcode == 29) return kVarArgs;
  if (opcode == 44) return kOneArg;
  return (opcode >= 37 && opcode <= 41) || (opcode >= 65 && opcode <= 73) || opcode == 80 ? kTwoArgs : kNotCallable;
}

int DBOpcodes::Arity(DBCalcNArgs kind) noexcept {
  constexpr int kCounts[] = {0, 1, 1, 2, 2, 3, 4, -1, -1, -1};
  return kCounts[kind];
}

char const* DBOpcodes::GetSelectorName(std::uint16_t selector) noexcept {
  return selector > 1000 && selector <= 1000 + std::size(kSelectors) ? kSelectors[selector - 1001] : "";
}

char const* DBOpcodes::GetTokenName(std::uint16_t opcode) noexcept {
  if (opcode >= 500 && opcode < 500 + std::size(kSteps)) return kSteps[opcode - 500];
  for (auto const& [number, name] : kTokens) {
    if (number == opcode) return name;
  }
  return "";
}

void DBOpcodes::GetResource(std::uint16_t opcode, std::uint32_t& resource, std::uint32_t& index) noexcept {
  auto const group = std::find_if(std::begin(kGroups), std::end(kGroups), [&](auto const& candidate) { return opcode >= candidate.base; });
  resource = group->resource;
  index = opcode - group->base;
}

}  // namespace Velmar
