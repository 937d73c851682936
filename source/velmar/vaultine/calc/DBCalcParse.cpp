#include "DBCalcParse.h"

#include <optional>

#include "DBField.h"
#include "DBFieldCatalog.h"
#include "DBFile.h"
#include "DBFileUser.h"
#include "DBTableAlias.h"
#include "support/Streams.h"
#include "support/Thread.h"
#include "vaultine/calc/DBLetVarHelper.h"
#include "vaultine/calc/DBOpcodes.h"

namespace Velmar {

namespace {

// 0 for what is no operator between two values.
int LevelOf(std::uint16_t opcode) {
  if (opcode == DBCalc::kOrOp || opcode == DBCalc::kXorOp) return 1;
  if (opcode == DBCalc::kAndOp) return 2;
  if (opcode >= DBCalc::kDBIsLessThanOp && opcode <= DBCalc::kDBIsGrtrThanOp) return 3;
  if (opcode == DBCalc::kDBConcatOp) return 4;
  if (opcode == DBCalc::kDBAddOp || opcode == DBCalc::kDBSubOp) return 5;
  if (opcode == DBCalc::kDBMultOp || opcode == DBCalc::kDBDivideOp) return 6;
  return opcode == DBCalc::kDBPowerOp ? 7 : 0;
}

DBCalc::Ptr MakeNumber(int value) {
  return std::make_unique<DBCalc>(DBCalc::kDBNumData, DBCalc::Number{FixPt(value), FixPt::kFormatPlain});
}

}  // namespace

// --- Tokens ------------------------------------------------------------------------------------------------

std::uint16_t DBCalcParse::Peek() {
  if (!mHasPending) {
    mPending = ScanToken();
    if (mPending.opcode == DBCalc::kSelfOp && !(GetOptions() & DBCalcFormula::kAllowSelf)) {
      mPending.opcode = DBCalc::kDBErrorOp;
      mPending.error = kErrorFunctionUnsupported;
    }
    mHasPending = true;
  }
  return mPending.opcode;
}

DBCalcScan::Token DBCalcParse::Take() {
  Peek();
  mHasPending = false;
  if (mPending.error != 0) Fail(mPending.error, mPending.begin, mPending.end);
  mEnd = mPending.end;
  return std::move(mPending);
}

DBCalc::Ptr DBCalcParse::Fail(int code, std::uint32_t begin, std::uint32_t end) {
  if (mError == 0) {
    mError = code;
    mErrorBegin = begin;
    mErrorEnd = end;
  }
  return nullptr;
}

// At the next token, whose own error counts more.
DBCalc::Ptr DBCalcParse::Fail(int code) {
  Peek();
  return Fail(mPending.error != 0 ? mPending.error : code, mPending.begin, mPending.end);
}

bool DBCalcParse::Expect(std::uint16_t opcode) {
  if (HasFailed()) return false;
  if (Peek() != opcode) {
    Fail(kErrorValueExpected);
    return false;
  }
  Take();
  return true;
}

void DBCalcParse::CloseArgument(std::uint16_t opcode) {
  if (HasFailed()) return;
  std::uint16_t const next = Peek();
  if (next == opcode) {
    Take();
    return;
  }
  bool const wantsSeparator = opcode == DBCalc::kDBSeparatorOp;
  bool const closes = next == DBCalc::kDBRParenOp || next == DBCalc::kDBRBraceOp;
  if (next == DBCalc::kDBEofOp) {
    Fail(wantsSeparator ? kErrorTooFewParameters : kErrorOpenParenthesis);
  } else if (wantsSeparator && closes) {
    Fail(kErrorTooFewParameters);
  } else {
    Fail(!wantsSeparator && next == DBCalc::kDBSeparatorOp ? kErrorTooManyParameters
                                                           : kErrorOperatorExpected);
  }
}

// Somebody may exchange the names of two fields after one of them was found, and before the other.
DBError DBCalcParse::DoParse(DBCalc::Ptr& tree, Text const& text, HBSerialKey<5> const& context,
                             Variables* variables, SwapOStream* tokens) {
  constexpr int kMostAttempts = 10;
  Variables none;
  Variables& known = variables ? *variables : none;
  std::size_t const count = known.size();
  auto const getVersion = [this] {
    DBFile const* const file =
        GetTableAliasCatalog() ? GetTableAliasCatalog()->GetFileUser().GetMainFile() : nullptr;
    return file ? file->GetSchemaVersion() : 0;
  };
  for (int attempt = 1;; ++attempt) {
    std::uint32_t const version = getVersion();
    std::optional<BufferSwapOStream> stored;
    if (tokens) stored.emplace();
    DBError const error = ParseOnce(tree, text, context, known, stored ? &*stored : nullptr);
    if (getVersion() != version && attempt < kMostAttempts) {
      known.resize(count);
      continue;
    }
    if (stored) tokens->PutBytes(stored->GetBytes().data(), stored->GetBytes().size());
    return error;
  }
}

DBError DBCalcParse::ParseOnce(DBCalc::Ptr& tree, Text const& text, HBSerialKey<5> const& context,
                               Variables& variables, SwapOStream* tokens) {
  Begin(text, context, variables, tokens);
  mHasPending = false;
  mError = 0;
  tree = Peek() == DBCalc::kDBEofOp ? std::make_unique<DBCalc>(DBCalc::kDBEmptyOp) : ParseExpr();
  if (!HasFailed() && Peek() != DBCalc::kDBEofOp) {
    Peek();
    Fail(mPending.error ? mPending.error : kErrorOperatorExpected, mPending.begin,
         static_cast<std::uint32_t>(GetFormula().size()));
  }
  mVariables = nullptr;
  if (!HasFailed()) return 0;
  tree.reset();
  return DBScanError(mError, mErrorBegin, mErrorEnd);
}

// --- Expressions -------------------------------------------------------------------------------------------

DBCalc::Ptr DBCalcParse::ParseExpr(int level) {
  if (Thread::OutOfStack()) return Fail(kErrorTooDeep);
  Ptr left = ParseUnary();
  while (!HasFailed()) {
    std::uint16_t const opcode = Peek();
    int const own = LevelOf(opcode);
    if (own == 0 || own < level) break;
    Take();
    Ptr right = ParseExpr(own + 1);
    if (mError == kErrorFormulaEndsEarly) mError = kErrorValueExpected;
    if (!HasFailed()) left = DBCalc::Make(opcode, std::move(left), std::move(right));
  }
  return HasFailed() ? nullptr : std::move(left);
}

DBCalc::Ptr DBCalcParse::ParseUnary() {
  std::uint16_t const opcode = Peek();
  if (opcode == DBCalc::kDBEofOp) return Fail(kErrorFormulaEndsEarly);
  std::uint16_t const prefix = opcode == DBCalc::kNotOp     ? opcode
                               : opcode == DBCalc::kDBSubOp ? DBCalc::kDBNegateOp
                               : opcode == DBCalc::kDBAddOp ? DBCalc::kGetAsNumberOp
                                                            : 0;
  if (prefix == 0) return ParsePrimary();
  if (Thread::OutOfStack()) return Fail(kErrorTooDeep);
  Take();
  Ptr operand = ParseUnary();
  return HasFailed() ? nullptr : DBCalc::Make(prefix, std::move(operand));
}

DBCalc::Ptr DBCalcParse::ParsePrimary() {
  Token token = Take();
  if (HasFailed()) return nullptr;
  switch (token.opcode) {
    case DBCalc::kDBNumData:
    case DBCalc::kDBStringData:
    case DBCalc::kDBVarOp:
      return std::move(token.node);
    case DBCalc::kDBLParenOp: {
      Ptr inner = ParseExpr();
      if (!HasFailed() && Peek() != DBCalc::kDBRParenOp) return Fail(kErrorOpenParenthesis);
      if (!HasFailed()) Take();
      return inner;
    }
    case DBCalc::kDBSymbolOp:
      return Fail(kErrorUnknownName, token.begin, token.end);
    case DBCalc::kDBFieldOp:
    case DBCalc::kDBScopedVarOp:
      return ParseRepetition(std::move(token.node));
    case DBCalc::kDBFncCallOp:
      return ParseCustomCall(std::move(token.node));
    case DBCalc::kDBPluginOp:
      return ParsePluginCall(std::move(token.node));
    default:
      break;
  }
  DBCalcNArgs const kind = DBOpcodes::GetNumberOfArgs(token.opcode);
  if (kind == kNoArgs) return DBCalc::Make(token.opcode);
  bool const isFunction = DBOpcodes::FindFunction(token.opcode) &&
                          !(token.opcode >= DBCalc::kAndOp && token.opcode <= DBCalc::kXorOp);
  if (!isFunction) return Fail(kErrorValueExpected, token.begin, token.end);
  if (Peek() != DBCalc::kDBLParenOp) return Fail(kErrorValueExpected);
  Take();
  std::uint16_t const outer = std::exchange(mFunction, token.opcode);
  Ptr call = ParseArguments(token.opcode);
  mFunction = outer;
  return HasFailed() ? nullptr : std::move(call);
}

DBCalc::Ptr DBCalcParse::ParseRepetition(Ptr reference) {
  if (Peek() != DBCalc::kDBLBraceOp) return reference;
  Take();
  Ptr repetition = ParseExpr();
  CloseArgument(DBCalc::kDBRBraceOp);
  if (HasFailed()) return nullptr;
  if (reference->GetOpcode() == DBCalc::kDBFieldOp)
    return DBCalc::Make(DBCalc::kGetRepetitionOp, std::move(reference), std::move(repetition));
  return DBCalc::Make(DBCalc::kDBGetVarRepOp, std::move(repetition), std::move(reference));
}

// --- Arguments ---------------------------------------------------------------------------------------------

// A form that may give a field, not only its value.
bool DBCalcParse::IsFieldLike(DBCalc const& node) noexcept {
  switch (node.GetOpcode()) {
    case DBCalc::kDBFieldOp:
    case DBCalc::kDBVarOp:
    case DBCalc::kDBScopedVarOp:
    case DBCalc::kDBFncCallOp:
    case DBCalc::kDBTailCallOp:
    case DBCalc::kIfOp:
    case DBCalc::kCaseOp:
    case DBCalc::kChooseOp:
    case DBCalc::kExtendOp:
    case DBCalc::kGetRepetitionOp:
    case DBCalc::kLastOp:
    case DBCalc::kEvaluateOp:
    case DBCalc::kGetFieldOp:
    case DBCalc::kLetOp:
    case DBCalc::kDBSetVariableOp:
    case DBCalc::kDBGetVarRepOp:
    case DBCalc::kWhileOp:
      return true;
    default:
      return false;
  }
}

DBCalc::Ptr DBCalcParse::ParseArguments(std::uint16_t opcode) {
  DBCalcNArgs const kind = DBOpcodes::GetNumberOfArgs(opcode);
  int arity = DBOpcodes::Arity(kind);
  switch (opcode) {
    case DBCalc::kIfOp:
      return ParseIf();
    case DBCalc::kCaseOp:
      return ParseCase();
    case DBCalc::kChooseOp:
      return ParseChoose();
    case DBCalc::kGetOp:
      return ParseGet();
    case DBCalc::kEvaluateOp:
      return ParseEvaluate();
    case DBCalc::kLetOp:
      return ParseLet();
    case DBCalc::kWhileOp:
      return ParseWhile();
    case DBCalc::kSetPrecisionOp:
    case DBCalc::kSetRecursionOp:
      arity = 2;
      break;
    case DBCalc::kEvaluationErrorOp:
    case DBCalc::kIsValidOp:
    case DBCalc::kIsValidExpressionOp:
    case DBCalc::kGetFieldOp:
      arity = 1;
      break;
    default:
      if (kind == kFieldAndArg) return ParseFieldAndArgument(opcode);
      if (kind == kVarArgs) return ParseVariableArguments(opcode);
      break;
  }
  Ptr call = DBCalc::Make(opcode);
  for (int i = 0; i < arity && !HasFailed(); ++i) {
    Peek();
    std::uint32_t const begin = mPending.begin;
    Ptr argument = ParseExpr();
    if (mError == kErrorFormulaEndsEarly) mError = kErrorValueExpected;
    if (HasFailed()) break;
    if (kind == kOneField && !IsFieldLike(*argument)) return Fail(kErrorFieldExpected, begin, mEnd);
    call->Add(std::move(argument));
    CloseArgument(i + 1 < arity ? DBCalc::kDBSeparatorOp : DBCalc::kDBRParenOp);
  }
  return call;
}

DBCalc::Ptr DBCalcParse::ParseIf() {
  Ptr test = ParseExpr();
  CloseArgument(DBCalc::kDBSeparatorOp);
  Ptr node = DBCalc::Make(DBCalc::kIfOp, std::move(test));
  if (!HasFailed()) node->Add(ParseExpr());
  if (!HasFailed() && Peek() == DBCalc::kDBSeparatorOp) {
    Take();
    node->Add(ParseExpr());
  }
  CloseArgument(DBCalc::kDBRParenOp);
  return node;
}

// test; result; test; result ... perhaps a last result for when no test is true.
DBCalc::Ptr DBCalcParse::ParseCase() {
  Ptr node = DBCalc::Make(DBCalc::kCaseOp);
  while (!HasFailed()) {
    Ptr test = ParseExpr();
    if (!HasFailed() && Peek() == DBCalc::kDBRParenOp && !node->GetOperands().empty()) {
      node->Add(std::make_unique<DBCalc>(DBCalc::kDBBoolData, DBCalc::Number{FixPt(1)}));
      node->Add(std::move(test));
      break;
    }
    CloseArgument(DBCalc::kDBSeparatorOp);
    if (HasFailed()) break;
    node->Add(std::move(test));
    node->Add(ParseExpr());
    if (HasFailed() || Peek() != DBCalc::kDBSeparatorOp) break;
    if (node->GetOperands().size() == 2 * DBCalc::kMaxArguments) return Fail(kErrorTooManyParameters);
    Take();
    if (Peek() == DBCalc::kDBRParenOp) break;
  }
  CloseArgument(DBCalc::kDBRParenOp);
  return node;
}

DBCalc::Ptr DBCalcParse::ParseChoose() {
  Ptr node = DBCalc::Make(DBCalc::kChooseOp, ParseExpr());
  CloseArgument(DBCalc::kDBSeparatorOp);
  while (!HasFailed()) {
    node->Add(ParseExpr());
    if (HasFailed() || Peek() != DBCalc::kDBSeparatorOp) break;
    if (node->GetOperands().size() > DBCalc::kMaxArguments) return Fail(kErrorTooManyParameters);
    Take();
  }
  CloseArgument(DBCalc::kDBRParenOp);
  return node;
}

DBCalc::Ptr DBCalcParse::ParseGet() {
  mExpectsSelector = true;
  std::uint16_t const selector = Peek();
  mExpectsSelector = false;
  if (selector == DBCalc::kDBEofOp || selector == DBCalc::kDBRParenOp) return Fail(kErrorValueExpected);
  if (selector <= DBCalc::kFirstSelector || selector >= DBCalc::kWhileOp)
    return Fail(kErrorUnknownSelector, mPending.begin, mPending.end);
  Take();
  std::uint16_t const next = Peek();
  if (next != DBCalc::kDBRParenOp) {
    return Fail(next == DBCalc::kDBSeparatorOp ? kErrorTooManyParameters
                : next == DBCalc::kDBEofOp     ? kErrorOpenParenthesis
                                               : kErrorUnknownSelector);
  }
  Take();
  return std::make_unique<DBCalc>(DBCalc::kGetOp, selector);
}

// The fields behind the text are only there to have it evaluated again when they change.
DBCalc::Ptr DBCalcParse::ParseEvaluate() {
  Ptr node = DBCalc::Make(DBCalc::kEvaluateOp, ParseExpr());
  if (!HasFailed() && Peek() == DBCalc::kDBSeparatorOp) {
    Take();
    bool const isList = Peek() == DBCalc::kDBLBraceOp;
    if (isList) Take();
    do {
      if (isList && Peek() == DBCalc::kDBRBraceOp) break;
      if (Peek() != DBCalc::kDBFieldOp) return Fail(kErrorValueExpected);
      node->Add(Take().node);
      if (!isList || Peek() != DBCalc::kDBSeparatorOp) break;
      Take();
    } while (true);
    if (isList) CloseArgument(DBCalc::kDBRBraceOp);
  }
  CloseArgument(DBCalc::kDBRParenOp);
  return node;
}

// --- Let and While -----------------------------------------------------------------------------------------

DBCalc::Ptr DBCalcParse::ParseLet() {
  Ptr node = DBCalc::Make(DBCalc::kLetOp);
  std::size_t const scopeStart = mVariables->size();
  ParseDefinitions(*node, scopeStart);
  CloseArgument(DBCalc::kDBSeparatorOp);
  if (!HasFailed()) node->Add(ParseExpr());
  CloseArgument(DBCalc::kDBRParenOp);
  mVariables->resize(scopeStart);
  return node;
}

DBCalc::Ptr DBCalcParse::ParseWhile() {
  Ptr node = DBCalc::Make(DBCalc::kWhileOp);
  std::size_t const scopeStart = mVariables->size();
  ParseDefinitions(*node, scopeStart);
  node->SetContent(static_cast<std::uint16_t>(node->GetOperands().size()));
  CloseArgument(DBCalc::kDBSeparatorOp);
  if (!HasFailed()) node->Add(ParseExpr());
  CloseArgument(DBCalc::kDBSeparatorOp);
  if (!HasFailed()) ParseDefinitions(*node, scopeStart);
  CloseArgument(DBCalc::kDBSeparatorOp);
  if (!HasFailed()) node->Add(ParseExpr());
  CloseArgument(DBCalc::kDBRParenOp);
  mVariables->resize(scopeStart);
  return node;
}

void DBCalcParse::ParseDefinitions(DBCalc& node, std::size_t scopeStart) {
  mResolvesSymbols = false;
  bool const isList = Peek() == DBCalc::kDBLBraceOp;
  if (isList) {
    Take();
    if (Peek() == DBCalc::kDBRBraceOp) {
      mResolvesSymbols = true;
      Take();
      return;
    }
  }
  while (!HasFailed()) {
    node.Add(ParseDefinition(scopeStart, isList));
    if (HasFailed() || !isList) break;
    if (node.GetOperands().size() > DBCalc::kMaxArguments) {
      Fail(kErrorTooManyParameters);
    } else if (Peek() == DBCalc::kDBRBraceOp) {
      Take();
      break;
    } else {
      mResolvesSymbols = false;
      if (!Expect(DBCalc::kDBSeparatorOp)) break;
    }
  }
  mResolvesSymbols = true;
}

// Who names a variable of the same form again gives it another value.
DBCalc::Ptr DBCalcParse::ParseDefinition(std::size_t scopeStart, bool isInList) {
  Token token = Take();
  mResolvesSymbols = true;
  if (HasFailed()) return nullptr;
  if (token.opcode != DBCalc::kDBSymbolOp)
    return Fail(isInList ? kErrorNoListHere : kErrorValueExpected, token.begin, token.end);
  unistring name = token.node->Get<DBCalc::Symbol>().name;
  Ptr target;
  Ptr repetition;
  if (Unicode::ConvertToASCII(name.front()) == u'$') {
    name[0] = u'$';
    if (name.size() > 1 && Unicode::ConvertToASCII(name[1]) == u'$') name[1] = u'$';
    target = std::make_unique<DBCalc>(DBCalc::kDBScopedVarOp, name);
    if (Peek() == DBCalc::kDBLBraceOp) {
      Take();
      repetition = ParseExpr();
      CloseArgument(DBCalc::kDBRBraceOp);
    }
  }
  if (!Expect(DBCalc::kDBIsEqualOp)) return nullptr;
  Ptr value = ParseExpr();
  if (mError == kErrorFormulaEndsEarly) mError = kErrorValueExpected;
  if (HasFailed()) return nullptr;
  int const known = target ? -1 : DBLetVarHelper::Find(*mVariables, name);
  if (known >= static_cast<int>(scopeStart))
    target = std::make_unique<DBCalc>(DBCalc::kDBVarOp, static_cast<std::uint16_t>(known));
  // Every definition has a place of its own, also one that only gives another variable its value. Its number has 16 bits.
  if (mVariables->size() > 0xFFFF) return Fail(kErrorTooManyParameters, token.begin, token.end);
  mVariables->push_back(target ? unistring() : name);
  if (!target) return value;
  if (!repetition) repetition = MakeNumber(1);
  return DBCalc::Make(DBCalc::kDBSetVariableOp, std::move(value), std::move(repetition), std::move(target));
}

// --- Functions with a variable number of arguments ---------------------------------------------------------

DBCalc::Ptr DBCalcParse::ParseVariableArguments(std::uint16_t opcode) {
  DBFunctionInfo const& info = *DBOpcodes::FindFunction(opcode);
  if (opcode == DBCalc::kSubstituteOp || opcode == DBCalc::kJsonSetElementOp) return ParseLists(opcode);
  if (info.varArgs.most == 0) return ParseAggregate(opcode);
  Ptr node = DBCalc::Make(opcode);
  while (!HasFailed()) {
    if (Peek() == DBCalc::kDBLBraceOp) return Fail(kErrorValueExpected);
    node->Add(ParseExpr());
    if (mError == kErrorFormulaEndsEarly) mError = kErrorValueExpected;
    if (HasFailed() || node->GetOperands().size() == info.varArgs.most || Peek() != DBCalc::kDBSeparatorOp)
      break;
    Take();
  }
  if (!HasFailed() && Peek() == DBCalc::kDBRParenOp && node->GetOperands().size() < info.varArgs.least)
    return Fail(kErrorTooFewParameters);
  CloseArgument(DBCalc::kDBRParenOp);
  return node;
}

DBCalc::Ptr DBCalcParse::ParseAggregate(std::uint16_t opcode) {
  Ptr node = DBCalc::Make(opcode);
  std::uint32_t begin = 0;
  while (!HasFailed()) {
    Peek();
    begin = mPending.begin;
    node->Add(ParseExpr());
    if (HasFailed()) break;
    if (node->GetOperands().size() > DBCalc::kMaxArguments) return Fail(kErrorTooManyParameters, begin, mEnd);
    std::uint16_t const next = Peek();
    if (next == DBCalc::kDBRParenOp) break;
    if (next == DBCalc::kDBEofOp) return Fail(kErrorOpenParenthesis, begin, mEnd);
    if (next != DBCalc::kDBSeparatorOp) return Fail(kErrorValueExpected, begin, mEnd);
    Take();
  }
  if (HasFailed()) return nullptr;
  if (node->GetOperands().size() == 1 && !IsFieldLike(*node->GetOperands().front()))
    return Fail(kErrorFieldExpected, begin, mEnd);
  Take();
  return node;
}

// text; search; replacement, or text; [search; replacement]; [...]. The same with one more for
// JsonSetElement.
DBCalc::Ptr DBCalcParse::ParseLists(std::uint16_t opcode) {
  std::size_t const items = opcode == DBCalc::kSubstituteOp ? 2 : 3;
  if (Peek() == DBCalc::kDBLBraceOp) return Fail(kErrorNoListHere);
  Ptr node = DBCalc::Make(opcode, ParseExpr());
  CloseArgument(DBCalc::kDBSeparatorOp);
  if (HasFailed()) return nullptr;
  if (Peek() != DBCalc::kDBLBraceOp) {
    for (std::size_t i = 0; i < items && !HasFailed(); ++i) {
      if (Peek() == DBCalc::kDBLBraceOp) return Fail(kErrorNoListHere);
      node->Add(ParseExpr());
      CloseArgument(i + 1 < items ? DBCalc::kDBSeparatorOp : DBCalc::kDBRParenOp);
    }
    return node;
  }
  while (!HasFailed()) {
    if (Peek() != DBCalc::kDBLBraceOp)
      return Fail(Peek() == DBCalc::kDBRParenOp ? kErrorValueExpected : kErrorNoListHere);
    Take();
    Ptr list = DBCalc::Make(DBCalc::kDBListOp);
    for (std::size_t i = 0; i < items && !HasFailed(); ++i) {
      list->Add(ParseExpr());
      CloseArgument(i + 1 < items ? DBCalc::kDBSeparatorOp : DBCalc::kDBRBraceOp);
    }
    node->Add(std::move(list));
    if (node->GetOperands().size() > DBCalc::kMaxArguments) return Fail(kErrorTooManyParameters);
    if (HasFailed() || Peek() != DBCalc::kDBSeparatorOp) break;
    Take();
  }
  if (!HasFailed() && Peek() != DBCalc::kDBRParenOp) return Fail(kErrorOpenParenthesis);
  if (!HasFailed()) Take();
  return node;
}

bool DBCalcParse::IsSummaryField(DBCalc const& node) const {
  DBFieldSpec const& field = node.Get<DBCalc::FieldReference>().field;
  return DBField(GetTableAliasCatalog()->DBSchemaCatalog::GetFieldCatalog(field.GetTableKey()),
                 field.GetFieldKey())
             .GetFieldType() == DBField::kSummary;
}

DBCalc::Ptr DBCalcParse::ParseFieldAndArgument(std::uint16_t opcode) {
  bool const isSummary = opcode == DBCalc::kGetSummaryOp;
  bool const checks = isSummary && GetTableAliasCatalog() && !(GetOptions() & DBCalcFormula::kAnySummary);
  Peek();
  std::uint32_t const begin = mPending.begin;
  Ptr first = ParseExpr();
  std::uint32_t const end = mEnd;
  CloseArgument(DBCalc::kDBSeparatorOp);
  if (HasFailed()) return nullptr;
  bool const isField = first->GetOpcode() == DBCalc::kDBFieldOp;
  if (!IsFieldLike(*first)) return Fail(isSummary ? kErrorSummaryExpected : kErrorFieldExpected, begin, end);
  if (checks && isField && !IsSummaryField(*first)) return Fail(kErrorSummaryExpected, begin, end);
  Peek();
  std::uint32_t const secondBegin = mPending.begin;
  Ptr second = ParseExpr();
  std::uint32_t const secondEnd = mEnd;
  CloseArgument(DBCalc::kDBRParenOp);
  if (HasFailed()) return nullptr;
  if (isSummary && !IsFieldLike(*second)) return Fail(kErrorFieldExpected, secondBegin, secondEnd);
  if (checks && isField && second->GetOpcode() == DBCalc::kDBFieldOp && IsSummaryField(*second) &&
      !(first->Get<DBCalc::FieldReference>().field == second->Get<DBCalc::FieldReference>().field)) {
    return Fail(kErrorBadBreakField, secondBegin, secondEnd);
  }
  return DBCalc::Make(opcode, std::move(first), std::move(second));
}

// --- Functions of files and applications -------------------------------------------------------------------

DBCalc::Ptr DBCalcParse::ParseCustomCall(Ptr call) {
  DBFunctionNames::Function const* const function = GetCustomFunctions().Find(call->Get<HBSerialKey<5>>());
  std::uint16_t const arity = function ? function->arity : 0;
  if (Peek() == DBCalc::kDBLParenOp) {
    Take();
    while (!HasFailed() && Peek() != DBCalc::kDBRParenOp) {
      call->Add(ParseExpr());
      if (mError == kErrorFormulaEndsEarly) mError = kErrorValueExpected;
      if (HasFailed()) return nullptr;
      if (call->GetOperands().size() > arity) return Fail(kErrorTooManyParameters);
      if (Peek() != DBCalc::kDBRParenOp && !Expect(DBCalc::kDBSeparatorOp)) return nullptr;
    }
    if (!HasFailed() && call->GetOperands().size() < arity) return Fail(kErrorTooFewParameters);
    Expect(DBCalc::kDBRParenOp);
  } else if (arity != 0) {
    return Fail(kErrorTooFewParameters);
  }
  return HasFailed() ? nullptr : std::move(call);
}

DBCalc::Ptr DBCalcParse::ParsePluginCall(Ptr call) {
  ExternalFunction function;
  if (!FindExternalFunction(call->Get<DBPluginOpcode>(), function)) return Fail(kErrorUnknownFunction);
  if (function.maxArgs != 0 && Peek() == DBCalc::kDBLParenOp) {
    Take();
    while (!HasFailed() && Peek() != DBCalc::kDBRParenOp) {
      call->Add(ParseExpr());
      int const count = static_cast<int>(call->GetOperands().size());
      if (HasFailed()) return nullptr;
      if (count > static_cast<int>(DBCalc::kMaxArguments)) return Fail(kErrorTooManyParameters);
      if (count == function.maxArgs || Peek() == DBCalc::kDBRParenOp) break;
      CloseArgument(DBCalc::kDBSeparatorOp);
    }
    if (!HasFailed() && static_cast<int>(call->GetOperands().size()) < function.minArgs)
      return Fail(kErrorTooFewParameters);
    CloseArgument(DBCalc::kDBRParenOp);
  } else if (function.minArgs > 0) {
    return Fail(kErrorTooFewParameters);
  }
  return HasFailed() ? nullptr : std::move(call);
}

}  // namespace Velmar
