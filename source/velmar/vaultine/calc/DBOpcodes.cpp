#include "vaultine/calc/DBOpcodes.h"

#include <algorithm>
#include <array>

namespace Velmar {

// A new function is a row in the table of its kind, beside its code, and its texts in resources/English.txt:
// names, prototypes and descriptions, under its number or, from 1000 on, its place in the group of that. No other
// row has its number, and none of kTokens. Here are the rows that have no code of their own.

namespace {

// Forms, whose operands are not all evaluated: DBProgram has the steps of each.
constexpr DBFunctionInfo kForms[] = {
    {30, "Not", kOneArg},
    {31, "And", kTwoArgs},
    {32, "Or", kTwoArgs},
    {33, "Xor", kTwoArgs},
    {34, "True", kNoArgs},
    {35, "False", kNoArgs},
    {61, "SetPrecision", kSpecialForm},
    {64, "SetRecursion", kSpecialForm},
    {74, "EvaluationError", kSpecialForm},
    {75, "If", kSpecialForm},
    {76, "Case", kSpecialForm},
    {77, "Choose", kSpecialForm},
    {79, "IsValid", kSpecialForm},
    {136, "Extend", kOneField},
    {137, "GetRepetition", kFieldAndArg},
    {155, "Get", kSpecialForm},
    {220, "Evaluate", kSpecialForm},
    {221, "GetField", kSpecialForm},
    {222, "IsValidExpression", kSpecialForm},
    {223, "Let", kSpecialForm},
    {2000, "While", kSpecialForm},
};

// Floors above hand in the code of these.
DBBuiltin gInstalled[6];
template <std::size_t place>
DBError Call(DBArguments const& arguments) {
  return gInstalled[place] ? gInstalled[place](arguments) : DBError(kErrorNotPossible);
}
constexpr DBFunctionInfo kInstalled[] = {
    {2302, "ExecuteSQL", kVarArgs, Call<0>, {3, 1000}},
    {3204, "GetWidth", kOneArg, Call<1>},
    {3205, "GetHeight", kOneArg, Call<2>},
    {3206, "VerifyContainer", kOneArg, Call<3>},
    {3500, "GetContainerAttribute", kTwoArgs, Call<4>},
    {3800, "GetThumbnail", kThreeArgs, Call<5>},
};

DBError NoFunction(DBArguments const&) { return kErrorNoExpression; }
constexpr DBFunctionInfo kUnnamed[] = {
    {2300, "", kVarArgs, NoFunction, {1, 2}},  // formulas may have it
};

// From 1001 on.
constexpr char const* kSelectors[] = {
    "applicationVersion",
    "currentDate",
    "lastError",
    "activeFieldName",
    "fileName",
    "fileSize",
    "foundCount",
    "hostName",
    "layoutCount",
    "layoutName",
    "layoutNumber",
    "systemLanguage",
    "windowMode",
    "multiUserState",
    "pageNumber",
    "systemPlatform",
    "ActivePortalRowNumber",
    "printerName",
    "totalRecordCount",
    "recordNumber",
    "activeRepetitionNumber",
    "requestCount",
    "screenDepth",
    "screenHeight",
    "screenWidth",
    "scriptName",
    "sortState",
    "systemVersion",
    "currentTime",
    "userCount",
    "userName",
    "accountName",
    "lastMessageChoice",
    "currentPrivilegeSetName",
    "activeModifierKeys",
    "networkProtocol",
    "recordID",
    "recordModificationCount",
    "activeFieldContents",
    "filePath",
    "lastExternalErrorDetail",
    "layoutAccess",
    "recordAccess",
    "highContrastState",
    "highContrastColor",
    "statusAreaState",
    "layoutViewState",
    "windowName",
    "windowHeight",
    "windowLeft",
    "windowTop",
    "windowVisible",
    "windowWidth",
    "systemNICAddress",
    "systemIPAddress",
    "activeFieldTableName",
    "activeSelectionSize",
    "activeSelectionStart",
    "applicationLanguage",
    "currentHostTimeStamp",
    "layoutTableName",
    "scriptParameter",
    "currentTimeStamp",
    "windowDesktopHeight",
    "windowDesktopWidth",
    "windowContentHeight",
    "windowContentWidth",
    "calculationRepetitionNumber",
    "currentExtendedPrivileges",
    "AllowAbortState",
    "ErrorCaptureState",
    "DesktopPath",
    "DocumentsPath",
    "QuenlarPath",
    "HostIPAddress",
    "RequestOmitState",
    "PreferencesPath",
    "RecordOpenCount",
    "RecordOpenState",
    "ScriptResult",
    "SystemDrive",
    "TextRulerVisible",
    "AllowFormattingBarState",
    "UseSystemFormatsState",
    "WindowZoomLevel",
    "CustomMenuSetName",
    "VaultineVersion",
    "ActiveLayoutObjectName",
    "temporaryPath",
    "HostApplicationVersion",
    "TriggerModifierKeys",
    "TriggerKeystroke",
    "DocumentsPathListing",
    "AccountPrivilegeSetName",
    "AccountExtendedPrivileges",
    "QuickFindText",
    "TriggerCurrentPanel",
    "TriggerTargetPanel",
    "WindowStyle",
    "InstalledQNPlugins",
    "UUID",
    "PersistentID",
    "ConnectionState",
    "CurrentTimeUTCMilliseconds",
    "Device",
    "WindowOrientation",
    "TriggerGestureInfo",
    "EncryptionState",
    "ScriptAnimationState",
    "ModifiedFields",
    "NetworkType",
    "ConnectionAttributes",
    "screenScaleFactor",
    "",
    "ApplicationArchitecture",
    "TriggerExternalEvent",
    "TouchKeyboardState",
    "MenubarState",
    "RegionMonitorEvents",
    "AccountGroupName",
    "ActiveRecordNumber",
    "UUIDNumber",
    "OpenDataFileInfo",
    "AccountType",
    "",
};

constexpr struct {
  std::uint16_t opcode;
  char const* name;
} kTokens[] = {
    {0, "kDBEmptyOp"},
    {1, "kDBEofOp"},
    {2, "kDBErrorOp"},
    {3, "kDBSeparatorOp"},
    {4, "kDBLParenOp"},
    {5, "kDBRParenOp"},
    {6, "kDBLBraceOp"},
    {7, "kDBRBraceOp"},
    {11, "kDBSymbolOp"},
    {12, "kDBWhiteSpaceOp"},
    {13, "kDBCCmmtOp"},
    {14, "kDBCmmtOp"},
    {16, "kDBNumData"},
    {17, "kDBBoolData"},
    {18, "kDBDateTimeData"},
    {19, "kDBStringData"},
    {20, "kDBKeyData"},
    {21, "kDBPluginOpData"},
    {22, "kDBFieldOp"},
    {23, "kDBFieldRefOp"},
    {24, "kDBVarOp"},
    {25, "kDBListOp"},
    {26, "kDBScopedVarOp"},
    {27, "kDBFncCallOp"},
    {28, "kDBTailCallOp"},
    {29, "kDBPluginOp"},
    {36, "kDBParagraphOp"},
    {37, "kDBAddOp"},
    {38, "kDBSubOp"},
    {39, "kDBMultOp"},
    {40, "kDBDivideOp"},
    {41, "kDBPowerOp"},
    {44, "kDBNegateOp"},
    {65, "kDBIsLessThanOp"},
    {66, "kDBIsLessThanOrEqlOp"},
    {67, "kDBIsSingleCharLessThanOrEqlOp"},
    {68, "kDBIsEqualOp"},
    {69, "kDBIsNotEqualOp"},
    {70, "kDBIsSingleCharNotEqualOp"},
    {71, "kDBIsGrtrThanOrEqlOp"},
    {72, "kDBIsSingleCharGrtrThanOrEqlOp"},
    {73, "kDBIsGrtrThanOp"},
    {80, "kDBConcatOp"},
    {156, "kDBGetParameterOp"},
    {227, "kDBSetVariableOp"},
    {228, "kDBGetVarRepOp"},
};

// Steps of an evaluation, from 500 on, as diagnostics name them.
constexpr char const* kSteps[] = {
    "kDBSkipOp",
    "kDBGetNextOp",
    "kDBExitScopeOp",
    "kDBSetVarOp",
    "kDBMakeListOp",
    "kDBPerformCallOp",
    "kDBPerformTailCallOp",
    "kDBExitFunctionOp",
    "kDBBoolConverterOp",
    "kDBSolvePluginOp",
    "kDBSolveAggregateOp",
    "kDBExitPrecScopeOp",
    "kDBSolveSubstituteOp",
    "kDBSolveFactorialOp",
    "kDBSolveTextFontOp",
    "kDBSolveLookupOp",
    "kDBSolveLookupNextOp",
    "kDBFalseArgOp",
    "kDBTrueArgOp",
    "kDBMakeLetOp",
    "kDBMakeCaseOp",
    "kDBMakeChooseOp",
    "kDBMakeTailCallOp",
    "kDBMakeFncCallOp",
    "kDBMakeEvaluateOp",
    "kDBMakeGetFieldOp",
    "kDBMakePluginOp",
    "kDBSolveEvalErrorOp",
    "kDBSolveIsValidOp",
    "kDBSolveTextColorRemoveOp",
    "kDBSolveTextFontRemoveOp",
    "kDBSolveTextSizeRemoveOp",
    "kDBMakeLoop1Op",
    "kDBMakeLoop2Op",
    "kDBLoopMarkOp",
    "kDBLoopIfOp",
    "kDBLoopRewindOp",
    "kDBExitRecurScopeOp",
};

constexpr struct {
  std::uint16_t base;
  std::uint32_t resource;
} kFunctionGroups[] = {{4100, 145}, {3800, 144}, {3500, 143}, {3200, 142}, {2900, 141},
                       {2300, 140}, {2000, 139}, {1000, 131}, {0, 130}};

}  // namespace

namespace {
std::vector<std::span<DBFunctionInfo const>>& GetAdded() {
  static auto& added = *new std::vector<std::span<DBFunctionInfo const>>;
  return added;
}
}  // namespace

void DBOpcodes::Install(std::uint16_t opcode, DBBuiltin function) {
  auto const row = std::find_if(std::begin(kInstalled), std::end(kInstalled),
                                [&](DBFunctionInfo const& known) { return known.opcode == opcode; });
  gInstalled[row - std::begin(kInstalled)] = function;
}

void DBOpcodes::Add(std::span<DBFunctionInfo const> functions) { GetAdded().push_back(functions); }

std::vector<DBFunctionInfo> const& DBOpcodes::GetAll() {
  // Threads and static objects may still calculate while the process ends.
  static auto const& functions = *new std::vector<DBFunctionInfo> const([] {
    std::vector<DBFunctionInfo> all;
    std::vector<std::span<DBFunctionInfo const>> groups = {
        kForms,         kUnnamed,       kInstalled,           gOperators,     gMathFunctions,
        gTextFunctions, gListFunctions, gConversionFunctions, gDateFunctions, gRecordFunctions};
    groups.insert(groups.end(), GetAdded().begin(), GetAdded().end());
    for (auto const& group : groups) all.insert(all.end(), group.begin(), group.end());
    return all;
  }());
  return functions;
}

DBFunctionInfo const* DBOpcodes::Find(std::uint16_t opcode) noexcept {
  static auto const* const byOpcode = [] {
    auto* const table = new std::array<DBFunctionInfo const*, 4200>{};
    for (DBFunctionInfo const& function : GetAll()) (*table)[function.opcode] = &function;
    return table;
  }();
  return opcode < byOpcode->size() ? (*byOpcode)[opcode] : nullptr;
}

DBFunctionInfo const* DBOpcodes::FindFunction(std::uint16_t opcode) noexcept {
  DBFunctionInfo const* const function = Find(opcode);
  return function && function->name != kSign ? function : nullptr;
}

DBCalcNArgs DBOpcodes::GetNumberOfArgs(std::uint16_t opcode) noexcept {
  if (DBFunctionInfo const* const info = Find(opcode)) return info->kind;
  if (opcode == 0 || (opcode >= 22 && opcode <= 28) || opcode == 227 || opcode == 228) return kSpecialForm;
  if ((opcode >= 16 && opcode <= 21) || opcode == 36) return kNoArgs;
  return opcode == 29 ? kVarArgs : kNotCallable;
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
  auto const group = std::find_if(std::begin(kFunctionGroups), std::end(kFunctionGroups),
                                  [&](auto const& candidate) { return opcode >= candidate.base; });
  resource = group->resource;
  index = opcode - group->base;
}

}  // namespace Velmar
