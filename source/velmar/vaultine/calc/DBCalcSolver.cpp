#include "DBCalcSolver.h"

#include <algorithm>

#include "DBCalcParse.h"
#include "DBCursor.h"
#include "DBField.h"
#include "DBFieldCatalog.h"
#include "DBFileUser.h"
#include "DBFunction.h"
#include "DBTableProxy.h"
#include "support/Thread.h"
#include "vaultine/calc/DBOpcodes.h"
#include "vaultine/calc/DBProgram.h"

namespace Velmar {

namespace {

constexpr int kOutOfStack = 7;
constexpr int kNoFile = 100;
constexpr int kMissing = 101;
constexpr int kNoFieldReference = 102;
constexpr int kNotAvailable = 113;
constexpr int kNoRecord = 1224;
constexpr std::uint16_t kAllOptions = 0xFFFF;
constexpr int kDefaultPrecision = FixPt::kDefaultPrecision;
constexpr int kHighestPrecision = 400;

bool AreNumbers(DBDataArg const& a, DBDataArg const& b) {
  return a.IsNumber() && b.IsNumber() && a.GetNumber().LastParsingResults() == FixPt::kNumber &&
         b.GetNumber().LastParsingResults() == FixPt::kNumber;
}

bool CompareNumbers(std::uint16_t opcode, FixPt const& a, FixPt const& b) {
  switch (opcode) {
    case DBCalc::kDBIsLessThanOp:
      return a < b;
    case DBCalc::kDBIsLessThanOrEqlOp:
    case DBCalc::kDBIsSingleCharLessThanOrEqlOp:
      return a <= b;
    case DBCalc::kDBIsEqualOp:
      return a == b;
    case DBCalc::kDBIsNotEqualOp:
    case DBCalc::kDBIsSingleCharNotEqualOp:
      return !(a == b);
    case DBCalc::kDBIsGrtrThanOp:
      return a > b;
    default:
      return a >= b;
  }
}

void Compute(DBProgram::Step step, FixPt& number, FixPt const& other) {
  if (step == DBProgram::kAdd) {
    number.Add(other, number);
  } else if (step == DBProgram::kSubtract) {
    number.Subtract(other, number);
  } else {
    number.Multiply(other, number);
  }
}

}  // namespace

DBCalcSolver::DBCalcSolver(DBFileUser const* fileUser) : mFileUser(fileUser) {}
DBCalcSolver::~DBCalcSolver() = default;

void DBCalcSolver::Merge(DBError const& error) {
  if (error == 0) return;
  if (mError == 0 || mError == kMissing || error == kOutOfStack || error == 2 || error == kNoRecord)
    mError = error;
}

DBDataArg DBCalcSolver::Pop() {
  DBDataArg value = std::move(mValues.back());
  mValues.pop_back();
  return value;
}

DBProgram* DBCalcSolver::FindFunction(HBSerialKey<5> const& key) {
  for (Function const& function : mFunctions) {
    if (function.key == key) return function.program.get();
  }
  if (!mFileUser) return nullptr;
  std::string polish;
  DBFunction const function(mFileUser->GetFunctionCatalog(), key);
  if (!function.GetBody(polish)) return nullptr;
  BufferSwapIStream stream(polish.data(), polish.size());
  mFunctions.push_back({key, DBProgram::Read(stream, mFileUser, function.GetArity())});
  return mFunctions.back().program.get();
}

DBError DBCalcSolver::Solve(DBProgram& program, DBExpressionEnv const& env, DBDataArg& result,
                            Options& options) {
  mValues.clear();
  mVariables.clear();
  mFrames.clear();
  mPrecisions.assign(1, std::max(kDefaultPrecision,
                                 result.GetNumber().GetPrecision() - result.GetNumber().GetExtraPrecision()));
  mLimits.assign(1, kMaxCalls);
  mPasses.clear();
  mSavedErrors.clear();
  mReferences.clear();
  mCalls = 1;
  mError = 0;
  mFieldWasRead = mInputWasSeen = false;
  if (mFileUser && mFunctionStamp != mFileUser->GetFunctionCatalog().GetStamp()) {
    mFunctionStamp = mFileUser->GetFunctionCatalog().GetStamp();
    mFunctions.clear();
  }
  mFrames.push_back({&program, program.GetStart(), 0});
  bool const looksForRepetitions = std::exchange(options.hasMoreRepetitions, false);
  Options run = options;
  run.hasMoreRepetitions = looksForRepetitions;
  mHasMoreRepetitions = false;
  try {
    Run(env, run);
  } catch (std::bad_alloc const&) {
    mError = kErrorOutOfMemory;
  }
  options.hasMoreRepetitions = mHasMoreRepetitions;
  if (IsFatal() || mValues.empty()) {
    result.SetToNaN();
  } else if (mFieldWasRead && !mInputWasSeen && !options.alwaysEvaluate) {
    result.SetEmpty(kDataText);
  } else {
    result = std::move(mValues.back());
  }
  mValues.clear();
  mVariables.clear();
  return mError == kMissing ? DBError() : mError;
}

// --- The steps ---------------------------------------------------------------------------------------------

void DBCalcSolver::Run(DBExpressionEnv const& env, Options& options) {
  DBProgram const* program = mFrames.back().program;
  auto const* next = program->GetStart();
  mVariables.resize(program->CountSlots());
  DBDataArg* variables = mVariables.data();  // of the function
  auto const jump = [&](std::uint32_t to) { next = program->GetStart() + to; };
  // The operands of an operator. The second one is only taken off the stack if it lies there.
  struct Operands {
    DBDataArg& first;
    DBDataArg const& second;
  };
  auto const getOperands = [&](std::uint32_t place) -> Operands {
    if (place == DBProgram::kOnStack) return {mValues[mValues.size() - 2], mValues.back()};
    std::uint32_t const index = DBProgram::IndexOf(place);
    return {mValues.back(), DBProgram::IsConstant(place) ? program->GetConstant(index) : variables[index]};
  };
  auto const dropSecond = [&](std::uint32_t place) {
    if (place == DBProgram::kOnStack) mValues.pop_back();
  };
  auto const callOperator = [&](DBProgram::Instruction const& step, DBDataArg const& second) {
    static DBBuiltin const* const builtins = [] {
      static DBBuiltin table[81];
      for (std::uint16_t i = 0; i < 81; ++i) table[i] = FindBuiltin(i);
      return table;
    }();
    if (step.value != DBProgram::kOnStack) mValues.push_back(second);
    CallBuiltin(builtins[step.count], 2, env, false);
  };

  while (true) {
    DBProgram::Instruction const& step = *next++;
    switch (step.step) {
      case DBProgram::kReturn: {
        Frame const& frame = mFrames.back();
        std::size_t const end = frame.variables;
        mFrames.pop_back();
        if (mFrames.empty()) return;
        mVariables.resize(end);
        program = mFrames.back().program;
        next = static_cast<DBProgram::Instruction const*>(mFrames.back().next);
        variables = mVariables.data() + mFrames.back().variables;
        break;
      }
      case DBProgram::kConstant:
        mValues.push_back(program->GetConstant(step.value));
        break;
      case DBProgram::kField:
        ReadField(*program, step.value, env, options, step.count != 0);
        break;
      case DBProgram::kLocal:
        if (next->step == DBProgram::kStore) {
          variables[next++->value] = variables[step.value];
        } else if (step.count != 0) {
          mValues.push_back(std::move(variables[step.value]));
        } else {
          mValues.push_back(variables[step.value]);
        }
        break;
      case DBProgram::kUpdate: {
        DBDataArg& a = variables[step.value];
        DBDataArg const& b = getOperands(next->value).second;
        if (!AreNumbers(a, b) || mPrecisions.back() != kDefaultPrecision) {
          mValues.push_back(std::move(a));
          break;
        }
        Compute(next->step, a.TakeNumber(), b.GetNumber());
        next += 2;
        break;
      }
      case DBProgram::kScoped:
        ReadScoped(program->GetName(step.value));
        break;
      case DBProgram::kGet: {
        DBDataArg& value = mValues.emplace_back();
        if (!mFileUser) {
          value.SetToNaN();
          Merge(kNoFile);
        } else {
          Merge(const_cast<DBFileUser*>(mFileUser)->GetValue(static_cast<std::uint16_t>(step.value),
                                                             env.GetCursor(), env.GetRepetition(),
                                                             value.EditData(mFileUser)));
          value.Update();
        }
        break;
      }

      case DBProgram::kCall: {
        DBProgram* const function = FindFunction(program->GetFunction(step.value));
        if (!function) {
          mValues.resize(mValues.size() - step.count);
          mValues.emplace_back(FixPt(FixPt::kNaN));
          Merge(kNotAvailable);
          break;
        }
        if (++mCalls > mLimits.back()) {
          mError = kOutOfStack;
          return;
        }
        // The first argument was evaluated last, and is the first variable.
        auto const begin = static_cast<std::uint32_t>(mVariables.size());
        for (std::uint16_t i = 0; i < step.count; ++i) mVariables.push_back(Pop());
        // The function may have got other parameters since this formula was stored.
        static DBDataArg const kNoValue{FixPt(FixPt::kNaN)};
        if (step.count != function->CountParameters())
          mVariables.resize(begin + function->CountParameters(), kNoValue);
        mVariables.resize(begin + function->CountSlots());
        mFrames.back().next = next;
        mFrames.push_back({function, function->GetStart(), begin});
        program = function;
        next = function->GetStart();
        variables = mVariables.data() + begin;
        break;
      }
      case DBProgram::kExternal:
        CallExternal(program->GetExternal(step.value), step.count, env);
        break;
      case DBProgram::kFunction:
        if (step.count == 0) mValues.emplace_back();
        if (step.value & DBProgram::kHasResult) mInputWasSeen = true;
        CallBuiltin(step.function, std::max<std::uint32_t>(step.count, 1), env,
                    step.value & DBProgram::kTakesLastFirst);
        if (step.value & DBProgram::kReadsSelf) {
          mFieldWasRead = true;
          mInputWasSeen = mInputWasSeen || !Top().IsEmpty();
        }
        break;

      case DBProgram::kJump:
        jump(step.value);
        break;
      case DBProgram::kJumpIfFalse:
        if (!Pop().AsBool()) jump(step.value);
        break;
      case DBProgram::kChoose: {
        DBDataArg const selector = Pop();
        FixPt const& number = selector.GetNumber();
        if (number.IsNaN()) {
          // In place of the empty value that stands for none of them.
          jump(next[step.count].value + 1);
          mValues.emplace_back(FixPt(FixPt::kNaN));
          break;
        }
        std::int64_t const choice = number.AsLongLong();
        next += choice >= 0 && choice < step.count ? choice : step.count;
        break;
      }
      // While all fields that were read are empty, a second operand may still show that there is something to
      // evaluate.
      case DBProgram::kAnd:
      case DBProgram::kOr: {
        bool const decides = Top().AsBool() == (step.step == DBProgram::kOr);
        Top().SetBool(Top().AsBool());
        if (decides && (!mFieldWasRead || mInputWasSeen)) jump(step.value);
        break;
      }
      case DBProgram::kEndAnd:
      case DBProgram::kEndOr: {
        bool const second = Pop().AsBool();
        bool const first = Top().AsBool();
        Top().SetBool(step.step == DBProgram::kEndAnd ? first && second : first || second);
        break;
      }
      case DBProgram::kXor: {
        bool const second = Pop().AsBool();
        Top().SetBool(Top().AsBool() != second);
        break;
      }
      case DBProgram::kNot:
        Top().SetBool(!Top().AsBool());
        break;

      case DBProgram::kAdd:
      case DBProgram::kSubtract:
      case DBProgram::kMultiply: {
        auto const [a, b] = getOperands(step.value);
        if (!AreNumbers(a, b) || mPrecisions.back() != kDefaultPrecision) {
          callOperator(step, b);
          break;
        }
        Compute(step.step, a.TakeNumber(), b.GetNumber());
        dropSecond(step.value);
        break;
      }
      case DBProgram::kDivide:
      case DBProgram::kConcat:
        callOperator(step, getOperands(step.value).second);
        break;
      case DBProgram::kCompare: {
        auto const [a, b] = getOperands(step.value);
        if (!AreNumbers(a, b)) {
          callOperator(step, b);
          break;
        }
        bool const isTrue = CompareNumbers(step.count, a.GetNumber(), b.GetNumber());
        dropSecond(step.value);
        if (next->step == DBProgram::kJumpIfFalse) {
          mValues.pop_back();
          if (isTrue) {
            ++next;
          } else {
            jump(next->value);
          }
        } else {
          Top().SetBool(isTrue);
        }
        break;
      }

      case DBProgram::kStore:
        variables[step.value] = std::move(Top());
        mValues.pop_back();
        break;
      case DBProgram::kAssignLocal:
        if (step.count != 0) mValues.pop_back();
        variables[step.value] = Top();
        break;
      case DBProgram::kAssignScoped: {
        DBDataArg const repetition = Pop();
        AssignScoped(program->GetName(step.value), repetition);
        break;
      }
      case DBProgram::kLocalRepetition:
        Top() = variables[step.value];
        break;
      case DBProgram::kScopedRepetition: {
        DBDataArg const repetition = Pop();
        ReadScoped(MakeVariableKey(program->GetName(step.value), repetition));
        break;
      }

      case DBProgram::kBeginLoop:
        mPasses.push_back(0);
        for (std::uint16_t i = 0; i < step.count; ++i) variables[step.value + i].SetEmpty(kDataText);
        break;
      case DBProgram::kLoopBack:
        if (++mPasses.back() > mLimits.back()) {
          mError = kOutOfStack;
          return;
        }
        jump(step.value);
        break;
      case DBProgram::kEndLoop:
        mPasses.pop_back();
        break;

      case DBProgram::kBeginPrecision:
        mPrecisions.push_back(
            static_cast<int>(std::clamp<std::int64_t>(Pop().GetNumber().AsLong(), 1, kHighestPrecision)));
        break;
      case DBProgram::kEndPrecision: {
        int const precision = mPrecisions.back();
        mPrecisions.pop_back();
        if (IsNumberType(Top().GetType())) {
          FixPt number = Top().GetNumber();
          number.SetPrecisionExact(precision);
          Top().SetNumber(number);
        }
        break;
      }
      case DBProgram::kBeginRecursion: {
        std::int64_t const limit = Pop().GetNumber().AsLongLong();
        mLimits.push_back(static_cast<std::uint32_t>(std::clamp<std::int64_t>(limit, 0, 0xFFFFFFFF)));
        break;
      }
      case DBProgram::kEndRecursion:
        mLimits.pop_back();
        break;
      case DBProgram::kBeginError:
        mSavedErrors.push_back(mError);
        mError = 0;
        break;
      case DBProgram::kEndError:
      case DBProgram::kEndValid: {
        if (mError == kMissing) mError = 0;
        int const code = mError.GetCode();
        if (step.step == DBProgram::kEndError) {
          Top().SetNumber(FixPt(code));
        } else {
          Top().SetBool(code == 0 &&
                        (Top().IsNumber() ? !Top().GetNumber().IsNaN() : Top().GetData(mFileUser).IsValid()));
          mInputWasSeen = true;
        }
        mError = mSavedErrors.back();
        mSavedErrors.pop_back();
        break;
      }

      case DBProgram::kEvaluate:
      case DBProgram::kGetField:
        EvaluateText(env, options, step.step == DBProgram::kGetField);
        break;
      case DBProgram::kGetRepetition:
      case DBProgram::kExtend:
        ReadRepetition(env, options, step.step == DBProgram::kExtend);
        break;
      case DBProgram::kIsValidExpression:
        if (mFileUser) {
          Top().SetBool(IsValidExpression(env));
        } else {
          Merge(kNoFile);
        }
        break;
    }
    if (mError != 0 && IsFatal()) return;
  }
}

void DBCalcSolver::CallBuiltin(DBBuiltin function, std::uint32_t count, DBExpressionEnv const& env,
                               bool isReversed) {
  DBDataArg* const arguments = mValues.data() + mValues.size() - count;
  if (isReversed) std::reverse(arguments, arguments + count);
  DBError error = function({arguments, count, env, mPrecisions.back()});
  if (arguments->GetType() == kDataText &&
      arguments->GetText(mFileUser).GetLength() > DBArguments::kLongestText) {
    error = kErrorOutOfMemory;
  }
  if (error != 0) {
    arguments->SetToNaN();
    Merge(error);
  }
  while (count-- > 1) mValues.pop_back();
}

// --- Fields and variables ----------------------------------------------------------------------------------

void DBCalcSolver::ReadField(DBProgram const& program, std::uint32_t index, DBExpressionEnv const& env, Options& options,
                             bool isReference) {
  DBFieldSpec const& spec = program.GetField(index);
  DBDataArg& value = mValues.emplace_back();
  value.SetSpec(&spec);
  if (isReference) return;
  DBCursor const* const cursor = env.GetCursor(spec.GetTableKey());
  if (!cursor || !mFileUser) {
    value.SetToNaN();
    Merge(kNoRecord);
    return;
  }
  mFieldWasRead = true;
  DBField const& field = program.GetDefinition(index);
  DBFieldSpec place = spec;
  std::int16_t const repetition = env.GetRepetition();
  std::uint16_t const repetitions =
      repetition > 1 || options.hasMoreRepetitions ? field.GetMaxRepetitions() : 1;
  if (repetition > 1 && (repetitions > 1 || (!env.GetAutoExtend() && !field.HasOptions(DBField::kPure))))
    place.SetRepetition(repetition);
  DBError const error =
      cursor->GetData(value.EditData(mFileUser), place, field, DBData::kAllParts, options.readOptions);
  value.Update();
  value.SetSpec(&spec);
  if (error != 0) {
    Merge(error);
    return;
  }
  mInputWasSeen = mInputWasSeen || !value.IsEmpty();
  for (std::int16_t next = static_cast<std::int16_t>(place.GetRepetition() + 1);
       options.hasMoreRepetitions && next <= repetitions && !mHasMoreRepetitions; ++next) {
    DBTempDataPtr further;
    place.SetRepetition(next);
    mHasMoreRepetitions =
        cursor->GetData(*further, place, field, DBData::kPresenceOnly, options.readOptions) == 0;
  }
}

// Of the field on the stack. Extend gives its first one to all repetitions of a calculation.
void DBCalcSolver::ReadRepetition(DBExpressionEnv const& env, Options& options, bool extends) {
  std::int32_t const repetition = extends ? 1 : Pop().GetNumber().AsLong();
  DBDataArg& value = Top();
  if (!value.GetSpec() || !mFileUser) {
    if (extends) value.SetToNaN();
    Merge(kNoFieldReference);
    return;
  }
  DBFieldSpec place = *value.GetSpec();
  DBCursor const* const cursor = env.GetCursor(place.GetTableKey());
  DBField const field(mFileUser->GetTableProxy(place.GetTableKey()).GetFieldCatalog(), place.GetFieldKey());
  if (!cursor || repetition < 1 || repetition > field.GetMaxRepetitions()) {
    value.SetToNaN();
    Merge(cursor ? kErrorOutOfRange : kNoRecord);
    return;
  }
  mFieldWasRead = true;
  place.SetRepetition(static_cast<std::int16_t>(repetition));
  DBError const error = cursor->GetData(value.EditData(mFileUser), place, field, DBData::kAllParts,
                                        extends ? kAllOptions : options.readOptions);
  value.Update();
  value.SetSpec(&mReferences.emplace_back(place));
  mInputWasSeen = mInputWasSeen || (error == 0 && !value.IsEmpty());
  Merge(error);
}

void DBCalcSolver::ReadScoped(unistring const& name) {
  DBDataArg& value = mValues.emplace_back();
  if (name.empty()) {
    value.SetToNaN();
    return;
  }
  bool const isGlobal = name.size() > 1 && name[1] == u'$';
  if (mFileUser && (isGlobal ? mFileUser->GetGlobalVars() : mFileUser->GetScopedVars())
                       .GetVariableValue(name, value.EditData(mFileUser))) {
    value.Update();
  } else {
    value.SetText(u"", mFileUser);
  }
}

// The third repetition of $x is kept as $x\3.
unistring DBCalcSolver::MakeVariableKey(unistring const& name, DBDataArg const& repetition) const {
  std::int64_t const number = repetition.IsEmpty() ? 1 : repetition.GetNumber().AsLongLong();
  return number == 1 ? name : unistring(name + u"\\" + unistring::FromASCII(std::to_string(number)));
}

void DBCalcSolver::AssignScoped(unistring const& name, DBDataArg const& repetition) {
  if (!mFileUser || name.empty()) return;
  unistring const key = MakeVariableKey(name, repetition);
  DBVarMap& variables =
      name.size() > 1 && name[1] == u'$' ? mFileUser->GetGlobalVars() : mFileUser->GetScopedVars();
  if (Top().IsEmpty()) {
    variables.DeleteVariable(key);
  } else {
    variables.SetVariableValue(key, Top().GetData(mFileUser), false);
  }
}

// --- What is not part of the engine, and texts that are formulas -------------------------------------------

void DBCalcSolver::CallExternal(DBPluginOpcode const& id, std::uint32_t count, DBExpressionEnv const& env) {
  DBDataVect arguments;
  for (std::uint32_t i = 0; i < count; ++i) arguments.PushBack(Pop().GetData(mFileUser));
  DBDataArg& result = mValues.emplace_back();
  DBCalcScan::ExternalFunction function;
  DBError error;
  if (!DBCalcScan::FindExternalFunction(id, function) || !function.callback) {
    error = kNotAvailable;
  } else if (static_cast<int>(count) < function.minArgs) {
    error = 1201;
  } else if (function.maxArgs >= 0 && static_cast<int>(count) > function.maxArgs) {
    error = 1202;
  } else {
    error = function.callback(id.function, env, arguments, result.EditData(mFileUser));
    result.Update();
  }
  if (error == 0) return;
  result.SetToNaN();
  Merge(error);
}

bool DBCalcSolver::IsValidExpression(DBExpressionEnv const& env) {
  DBTableAliasCatalog* const names = mFileUser ? &mFileUser->GetTableAliasCatalog() : nullptr;
  DBCalcParse parser(Top().GetData(mFileUser).GetLocale(), names);
  DBCalc::Ptr tree;
  return parser.DoParse(tree, Top().GetText(mFileUser), env.GetTableContext()) == 0;
}

// A solver of its own runs the text, on this thread's stack.
void DBCalcSolver::EvaluateText(DBExpressionEnv const& env, Options& options, bool isFieldName) {
  if (Thread::OutOfStack()) {
    mError = kOutOfStack;
    return;
  }
  bool const isEmpty = Top().IsEmpty();
  if (isFieldName) mInputWasSeen = mInputWasSeen || !isEmpty;
  DBTableAliasCatalog* const names = mFileUser ? &mFileUser->GetTableAliasCatalog() : nullptr;
  DBCalcParse parser(Top().GetData(mFileUser).GetLocale(), names);
  if (isFieldName && env.GetCursor() && env.GetCursor()->HasAccessFlag(DBCursor::kHideAccessErrors))
    parser.SetIgnorePrivileges(true);
  DBCalc::Ptr tree;
  DBError error = parser.DoParse(tree, Top().GetText(mFileUser), env.GetTableContext());
  if (isFieldName &&
      (!tree || (tree->GetOpcode() != DBCalc::kDBFieldOp && tree->GetOpcode() != DBCalc::kGetRepetitionOp))) {
    if (isEmpty) return;
    error = kNoFieldReference;
    tree.reset();
  }
  if (!tree) {
    Top().SetToNaN();
    Merge(error);
    return;
  }
  DBProgram program(*tree, mFileUser);
  DBCalcSolver solver(mFileUser);
  Options inner;
  inner.readOptions = options.readOptions;
  DBDataArg result;
  FixPt precision;
  precision.SetPrecision(mPrecisions.back());
  result.SetNumber(precision);
  Merge(solver.Solve(program, env, result, inner));
  if (result.GetSpec()) result.SetSpec(&mReferences.emplace_back(*result.GetSpec()));
  Top() = std::move(result);
}

}  // namespace Velmar
