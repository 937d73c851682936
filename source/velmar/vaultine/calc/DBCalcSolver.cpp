#include "DBCalcSolver.h"

#include <cxxabi.h>

#include <algorithm>
#include <atomic>

#include "DBCalcParse.h"
#include "DBCursor.h"
#include "DBField.h"
#include "DBFieldCatalog.h"
#include "DBFileUser.h"
#include "DBFunction.h"
#include "DBTableProxy.h"
#include "support/Digits.h"
#include "support/Thread.h"
#include "vaultine/calc/DBExternalHost.h"
#include "vaultine/calc/DBFunctionChange.h"
#include "vaultine/calc/DBOccurrence.h"
#include "vaultine/calc/DBOpcodes.h"
#include "vaultine/calc/DBProgram.h"

namespace Velmar {

namespace {

constexpr std::uint16_t kAllOptions = 0xFFFF;
constexpr int kDefaultPrecision = FixPt::kDefaultPrecision;
constexpr int kHighestPrecision = 400;
constexpr std::uint16_t kRepetitionNumber = 1068;  // for Get
// Calls within each other, more than anybody needs, would take all memory where a formula allows them without a limit.
constexpr std::size_t kMostRegisters = 4 << 20;

// Null for what is no number, or none that arithmetic takes as it is.
FixPt const* GetPlainNumber(DBDataArg const& value) {
  if (!value.IsNumber()) return nullptr;
  FixPt const& number = value.GetNumber();
  return number.LastParsingResults() == FixPt::kNumber ? &number : nullptr;
}

// Texts that lie about would be copied when another value changes them.
void GiveBack(DBDataArg* values, std::uint32_t count) noexcept {
  for (DBDataArg* const end = values + count; values != end; ++values) {
    if (values->IsOwner()) values->SetEmpty();
  }
}

// Not where people type: what they have entered into further repetitions stays when a formula that can't tell which of
// them changes is evaluated anew.
bool LooksForRepetitions(DBExpressionEnv const& env, DBCalcSolver::Options const& options) noexcept {
  return options.hasMoreRepetitions && !env.GetAutoExtend();
}

// An edit of all functions may be given up, and records would keep the results. A new function has only that.
bool ReadFunction(DBFunctionCatalog& functions, HBSerialKey<5> const& key, std::string& polish,
                  std::uint16_t& arity) {
  return (functions.IsOpen() && ReadStoredFunction(functions.GetFileUser(), key, polish, arity)) ||
         DBFunction(functions, key).GetBody(polish, arity);
}

void MoveResult(DBDataArg* registers, DBProgram::Instruction const& step) noexcept {
  if (step.target != step.a) registers[step.target] = std::move(registers[step.a]);
}

}  // namespace

DBCalcSolver::DBCalcSolver(DBFileUser const* fileUser) : mFileUser(fileUser) {
  if (fileUser) mFieldValue.SetFileUser(fileUser);
}
DBCalcSolver::~DBCalcSolver() = default;

void DBCalcSolver::Merge(DBError const& error) {
  if (error == 0) return;
  if (mError == 0 || mError == kErrorNoRecord || error == kErrorTooDeep || error == kErrorOutOfMemory ||
      error == kErrorNoExpression)
    mError = error;
}

// Null when it has gone, or its body is damaged. A program remembers where it found a function, for this
// solver.
DBProgram* DBCalcSolver::FindFunction(DBCallee const& callee) {
  if (callee.binding == mBinding && mBinding != 0) return callee.program;
  if (!mFileUser) return nullptr;
  auto found = std::find_if(mFunctions.begin(), mFunctions.end(),
                            [&](Function const& function) { return function.key == callee.key; });
  if (found == mFunctions.end()) {
    std::string polish;
    std::uint16_t arity = 0;
    if (!ReadFunction(mFileUser->GetFunctionCatalog(), callee.key, polish, arity)) return nullptr;
    BufferSwapIStream stream(polish.data(), polish.size());
    found = mFunctions.insert(found, {callee.key, DBProgram::Read(stream, mFileUser, arity)});
  }
  callee.program = found->program.get();
  callee.binding = mBinding;
  return callee.program;
}

DBError DBCalcSolver::Solve(DBProgram& program, DBExpressionEnv const& env, DBDataArg& result,
                            Options& options) {
  // Mostly all of it is as the last formula left it.
  if (mIsNested) ForgetNesting();
  mPrecision = result.IsNumber() ? std::max(kDefaultPrecision, result.GetNumber().GetPrecision() -
                                                                   result.GetNumber().GetExtraPrecision())
                                 : kDefaultPrecision;
  mIsUsual = mPrecision == kDefaultPrecision;
  mLimit = kMaxCalls;
  mCalls = 1;
  mError = 0;
  mFieldWasRead = mInputWasSeen = mHasMoreRepetitions = false;
  if (mFileUser && mFunctionStamp != mFileUser->GetFunctionCatalog().GetStamp()) ForgetFunctions();
  if (mRegisters.size() < program.CountRegisters()) mRegisters.resize(program.CountRegisters());
  DBOccurrence const own(env.GetCursor(), mFileUser, env.GetTableContext());
  bool isDone = false;
  try {
    isDone = Run(program, env, options);
  } catch (std::bad_alloc const&) {
    mError = kErrorOutOfMemory;
  } catch (abi::__forced_unwind&) {  // the thread is cancelled
    throw;
  } catch (...) {  // by the application, which has to answer in the midst of commits and edits, too
    mError = kErrorPlugInFailed;
  }
  mOtherFiles.clear();
  options.hasMoreRepetitions = mHasMoreRepetitions;
  if (!isDone || IsFatal()) {
    result.SetToNaN();
  } else if (mFieldWasRead && !mInputWasSeen && !options.alwaysEvaluate) {
    result.SetEmpty(kDataText);
  } else {
    result = std::move(mRegisters[0]);
  }
  if (isDone) {
    GiveBack(mRegisters.data(), program.CountRegisters());
  } else {
    mRegisters.clear();
    mIsNested = true;
  }
  return mError == kErrorNoRecord ? DBError() : mError;
}

// What an evaluation left that ended within a function or form, and the fields that its texts named.
void DBCalcSolver::ForgetNesting() {
  mFrames.clear();
  mPrecisions.clear();
  mLimits.clear();
  mPasses.clear();
  mSavedErrors.clear();
  mReferences.clear();
  mIsNested = false;
}

void DBCalcSolver::ForgetFunctions() {
  static std::atomic<std::uint64_t> sBindings{0};
  mFunctionStamp = mFileUser->GetFunctionCatalog().GetStamp();
  mFunctions.clear();
  mBinding = ++sBindings;
}

// --- The steps ---------------------------------------------------------------------------------------------

// False when it ended before its result.
bool DBCalcSolver::Run(DBProgram const& formula, DBExpressionEnv const& env, Options const& options) {
  using Instruction = DBProgram::Instruction;
  DBProgram const* program = &formula;
  Instruction const* next = program->GetStart();
  DBDataArg* registers = mRegisters.data();  // of the function
  DBDataArg const* constants = program->GetConstants();
  auto const at = [&](std::uint32_t place) -> DBDataArg const& {
    return (place & DBProgram::kConstant ? constants : registers)[place & ~DBProgram::kConstant];
  };
  auto const jump = [&](Instruction const& step) { next = program->GetStart() + step.target; };
  auto const enter = [&](DBProgram const* function, void const* place, std::size_t begin) {
    program = function;
    next = static_cast<Instruction const*>(place);
    registers = mRegisters.data() + begin;
    constants = program->GetConstants();
  };
  auto const calculate = [&](Instruction const& step) {
    DBDataArg& target = registers[step.target];
    if (!CalculateNumbers(step.step, target, at(step.a), at(step.b)))
      CallOperator(&step, target, at(step.a), at(step.b), env);
  };

  while (true) {
    Instruction const& step = *next++;
    switch (step.step) {
      // Steps that can't fail go on at once.
      case DBProgram::kMove:
        registers[step.target] = std::move(registers[step.a]);
        continue;
      case DBProgram::kCopy:
        registers[step.target] = at(step.a);
        continue;
      case DBProgram::kAdd:
        if (mIsUsual && registers[step.target].SetSum(at(step.a), at(step.b))) continue;
        calculate(step);
        break;
      case DBProgram::kSubtract:
        if (mIsUsual && registers[step.target].SetDifference(at(step.a), at(step.b))) continue;
        calculate(step);
        break;
      case DBProgram::kMultiply:
        if (mIsUsual && registers[step.target].SetProduct(at(step.a), at(step.b))) continue;
        calculate(step);
        break;
      case DBProgram::kModulo:
        if (mIsUsual && registers[step.target].SetRest(at(step.a), at(step.b))) continue;
        [[fallthrough]];
      case DBProgram::kOfNumbers:
        if (!CallOfNumbers(&step, registers[step.target], at(step.a), at(step.b)))
          CallOperator(&step, registers[step.target], at(step.a), at(step.b), env);
        break;
      case DBProgram::kOperator:
        CallOperator(&step, registers[step.target], at(step.a), at(step.b), env);
        break;
      case DBProgram::kCompare:
        if (int const order = DBDataArg::Compare(at(step.a), at(step.b)); order != DBDataArg::kOther) {
          registers[step.target].SetBool(step.flags & (DBProgram::kIfLess << (order + 1)));
          continue;
        }
        registers[step.target].SetBool(Compare(&step, at(step.a), at(step.b), env));
        break;
      case DBProgram::kJumpUnless: {
        DBDataArg const& a = at(step.a);
        DBDataArg const& b = at(step.b);
        if (int const order = DBDataArg::Compare(a, b); order != DBDataArg::kOther) [[likely]] {
          if (!(step.flags & DBProgram::kIfLess << (order + 1))) jump(step);
          continue;
        }
        if (!Compare(&step, a, b, env)) jump(step);
        break;
      }
      case DBProgram::kJump:
        jump(step);
        continue;
      case DBProgram::kJumpIfFalse:
        if (!registers[step.a].AsBool()) jump(step);
        continue;

      case DBProgram::kReturn: {
        if (mFrames.empty()) {
          if (step.a != 0) registers[0] = std::move(registers[step.a]);
          return true;
        }
        DBDataArg result = std::move(registers[step.a]);
        GiveBack(registers, program->CountRegisters());
        Frame const caller = mFrames.back();
        mFrames.pop_back();
        enter(caller.program, caller.next, caller.registers);
        registers[caller.target] = std::move(result);
        continue;
      }
      case DBProgram::kCall:
      case DBProgram::kCallLast: {
        DBProgram* const function = FindFunction(program->GetFunction(step.b));
        if (!function) {
          registers[step.target].SetToNaN();
          Merge(kErrorNoFunction);
          break;
        }
        if (++mCalls > mLimit) {
          mError = kErrorTooDeep;
          return false;
        }
        // The arguments are the function's first registers. One that is called last takes those of its
        // caller.
        auto begin = static_cast<std::uint32_t>(registers - mRegisters.data());
        std::uint32_t const count = step.count;
        if (step.step == DBProgram::kCallLast && !mFrames.empty()) {
          std::move(registers + step.a, registers + step.a + count, registers);
          GiveBack(registers + count, program->CountRegisters() - count);
        } else {
          mFrames.push_back({program, next, begin, step.target});
          mIsNested = true;
          begin += step.a;
        }
        std::size_t const end = begin + function->CountRegisters();
        if (end > kMostRegisters) {
          mError = kErrorTooDeep;
          return false;
        }
        if (end > mRegisters.size()) mRegisters.resize(std::max(end, 2 * mRegisters.size()));
        enter(function, function->GetStart(), begin);
        // The function may have got other parameters since this formula was stored.
        for (std::uint32_t i = count; i < function->CountParameters(); ++i) registers[i].SetToNaN();
        continue;
      }

      case DBProgram::kField:
        ReadField(registers[step.target], *program, &step, env, options);
        break;
      case DBProgram::kScoped:
        ReadScoped(registers[step.target], program->GetName(step.b));
        break;
      case DBProgram::kGet: {
        DBDataArg& value = registers[step.target];
        value.SetEmpty();
        if (!mFileUser) {
          value.SetToNaN();
          Merge(kErrorFileClosed);
        } else {
          Merge(const_cast<DBFileUser*>(mFileUser)->GetValue(static_cast<std::uint16_t>(step.b),
                                                             env.GetCursor(), env.GetRepetition(),
                                                             value.EditData(mFileUser)));
          value.Update();
        }
        if (step.b == kRepetitionNumber && LooksForRepetitions(env, options)) mHasMoreRepetitions = true;
        break;
      }
      case DBProgram::kExternal:
        CallExternal(program->GetExternal(step.b), registers + step.a, step.count, env);
        MoveResult(registers, step);
        break;
      case DBProgram::kFunction: {
        DBDataArg& result = registers[step.a];
        if (step.count == 0) result.SetEmpty();
        if (step.flags & DBProgram::kHasResult) mInputWasSeen = true;
        CallBuiltin(step.function, &result, std::max<std::uint32_t>(step.count, 1), env);
        if (step.flags & DBProgram::kReadsSelf) {
          mFieldWasRead = true;
          mInputWasSeen = mInputWasSeen || !result.IsEmpty();
        }
        MoveResult(registers, step);
        break;
      }

      case DBProgram::kChoose: {
        FixPt const& number = registers[step.a].GetNumber();
        if (number.IsNaN()) {
          // In place of the empty value that stands for none of them.
          next = program->GetStart() + next[step.count].target + 1;
          registers[step.target].SetToNaN();
          continue;
        }
        std::int64_t const choice = number.AsLongLong();
        next += choice >= 0 && choice < step.count ? choice : step.count;
        continue;
      }
      // While all fields that were read are empty, a second operand may still show that there is something to
      // evaluate.
      case DBProgram::kAnd:
      case DBProgram::kOr: {
        bool const isTrue = registers[step.a].AsBool();
        registers[step.a].SetBool(isTrue);
        if (isTrue == (step.step == DBProgram::kOr) && (!mFieldWasRead || mInputWasSeen)) jump(step);
        continue;
      }
      case DBProgram::kEndAnd:
        registers[step.target].SetBool(registers[step.a].AsBool() && registers[step.b].AsBool());
        continue;
      case DBProgram::kEndOr:
        registers[step.target].SetBool(registers[step.a].AsBool() || registers[step.b].AsBool());
        continue;
      case DBProgram::kXor:
        registers[step.target].SetBool(registers[step.a].AsBool() != registers[step.b].AsBool());
        continue;
      case DBProgram::kNot:
        registers[step.target].SetBool(!registers[step.a].AsBool());
        continue;

      case DBProgram::kAssignScoped:
        AssignScoped(program->GetName(step.b), registers[step.a], registers[step.a + 1]);
        MoveResult(registers, step);
        break;
      case DBProgram::kScopedRepetition:
        ReadScoped(registers[step.target], MakeVariableKey(program->GetName(step.b), registers[step.a]));
        break;

      case DBProgram::kBeginLoop:
        mIsNested = true;
        mPasses.push_back(0);
        for (std::uint16_t i = 0; i < step.count; ++i) registers[step.a + i].SetEmpty(kDataText);
        continue;
      case DBProgram::kLoopBack:
        if (++mPasses.back() > mLimit) {
          mError = kErrorTooDeep;
          return false;
        }
        jump(step);
        continue;
      case DBProgram::kEndLoop:
        mPasses.pop_back();
        continue;

      case DBProgram::kBeginPrecision:
        mIsNested = true;
        mPrecisions.push_back(
            std::exchange(mPrecision, static_cast<int>(std::clamp<std::int64_t>(
                                          registers[step.a].GetNumber().AsLong(), 1, kHighestPrecision))));
        mIsUsual = mPrecision == kDefaultPrecision;
        continue;
      case DBProgram::kEndPrecision: {
        DBDataArg& value = registers[step.a];
        int const precision = std::exchange(mPrecision, mPrecisions.back());
        mPrecisions.pop_back();
        mIsUsual = mPrecision == kDefaultPrecision;
        if (IsNumberType(value.GetType())) {
          FixPt number = value.GetNumber();
          number.SetPrecisionExact(precision);
          value.SetNumber(std::move(number));
        }
        MoveResult(registers, step);
        continue;
      }
      case DBProgram::kBeginRecursion:
        mIsNested = true;
        mLimits.push_back(
            std::exchange(mLimit, static_cast<std::uint32_t>(std::clamp<std::int64_t>(
                                      registers[step.a].GetNumber().AsLongLong(), 0, 0xFFFFFFFF))));
        continue;
      case DBProgram::kEndRecursion:
        mLimit = mLimits.back();
        mLimits.pop_back();
        MoveResult(registers, step);
        continue;
      case DBProgram::kBeginError:
        mIsNested = true;
        mSavedErrors.push_back(mError);
        mError = 0;
        continue;
      case DBProgram::kEndError:
      case DBProgram::kEndValid: {
        DBDataArg& value = registers[step.a];
        if (mError == kErrorNoRecord) mError = 0;
        int const code = mError.GetCode();
        if (step.step == DBProgram::kEndError) {
          value.SetNumber(FixPt(code));
        } else {
          value.SetBool(code == 0 && value.GetData(mFileUser).IsValid());
          mInputWasSeen = true;
        }
        mError = mSavedErrors.back();
        mSavedErrors.pop_back();
        MoveResult(registers, step);
        break;
      }

      case DBProgram::kEvaluate:
      case DBProgram::kGetField:
        EvaluateText(registers[step.a], env, options, step.step == DBProgram::kGetField);
        MoveResult(registers, step);
        break;
      case DBProgram::kGetRepetition:
      case DBProgram::kExtend: {
        bool const extends = step.step == DBProgram::kExtend;
        ReadRepetition(registers[step.a], extends ? 1 : registers[step.a + 1].GetNumber().AsLong(), env,
                       options, extends);
        MoveResult(registers, step);
        break;
      }
      case DBProgram::kIsValidExpression:
        if (mFileUser) {
          registers[step.a].SetBool(IsValidExpression(registers[step.a], env));
        } else {
          Merge(kErrorFileClosed);
        }
        MoveResult(registers, step);
        break;
      default:
        __builtin_unreachable();
    }
    if (mError != 0 && IsFatal()) return false;
  }
}

void DBCalcSolver::CallBuiltin(DBBuiltin function, DBDataArg* arguments, std::uint32_t count,
                               DBExpressionEnv const& env) {
  DBError error = function({arguments, count, env, mPrecision, &mInputWasSeen});
  if (arguments->GetType() == kDataText &&
      arguments->GetText(mFileUser).GetLength() > DBArguments::kLongestText) {
    error = kErrorOutOfMemory;
  }
  if (error != 0) {
    arguments->SetToNaN();
    Merge(error);
  }
  GiveBack(arguments + 1, count - 1);
}

// Numbers that are long, rounded, of different exponents or come from fields. False for all else.
bool DBCalcSolver::CalculateNumbers(std::uint8_t step, DBDataArg& target, DBDataArg const& a,
                                    DBDataArg const& b) {
  FixPt const* const first = GetPlainNumber(a);
  FixPt const* const second = GetPlainNumber(b);
  if (!first || !second || !mIsUsual) return false;
  FixPt number = *first;
  // Counts, and numbers that come from texts, have no guard digits yet; those of the second one must stay.
  AddGuardDigits(number);
  if (step == DBProgram::kAdd) {
    number.Add(*second, number);
  } else if (step == DBProgram::kSubtract) {
    number.Subtract(*second, number);
  } else {
    number.Multiply(*second, number);
  }
  target.SetNumber(std::move(number));
  return true;
}

// False for all that is no number.
bool DBCalcSolver::CallOfNumbers(void const* instruction, DBDataArg& target, DBDataArg const& a,
                                 DBDataArg const& b) {
  FixPt const* const first = GetPlainNumber(a);
  FixPt const* const second = GetPlainNumber(b);
  if (!first || !second || !mIsUsual) return false;
  FixPt number = *first;
  DBError const error = static_cast<DBProgram::Instruction const*>(instruction)->ofNumbers(number, *second);
  target.SetNumber(std::move(number));
  if (error != 0) {
    target.SetToNaN();
    Merge(error);
  }
  return true;
}

// Operands that nobody reads again are taken, so that a text can grow where it is.
void DBCalcSolver::CallOperator(void const* instruction, DBDataArg& target, DBDataArg const& a,
                                DBDataArg const& b, DBExpressionEnv const& env) {
  auto const& step = *static_cast<DBProgram::Instruction const*>(instruction);
  auto const take = [](DBDataArg const& value, bool isLast) {
    // As one expression it would be a copy either way, with some compilers.
    if (isLast) return DBDataArg(std::move(const_cast<DBDataArg&>(value)));
    return value;
  };
  bool const isAlone = step.flags & DBProgram::kIsAlone;
  DBDataArg values[2];
  if (!isAlone) values[1] = take(b, &a != &b && step.flags & DBProgram::kTakesSecond);
  values[0] = take(a, (&a != &b || isAlone) && (&a == &target || step.flags & DBProgram::kTakesFirst));
  CallBuiltin(DBOpcodes::Find(step.count)->function, values, isAlone ? 1 : 2, env);
  target = std::move(values[0]);
}

bool DBCalcSolver::Compare(void const* instruction, DBDataArg const& a, DBDataArg const& b,
                           DBExpressionEnv const& env) {
  auto const& step = *static_cast<DBProgram::Instruction const*>(instruction);
  FixPt const* const first = GetPlainNumber(a);
  FixPt const* const second = GetPlainNumber(b);
  if (first && second) return step.flags & (DBProgram::kIfLess << (first->Compare(*second) + 1));
  if (a.GetType() == kDataText && b.GetType() == kDataText)
    return step.flags & (DBProgram::kIfLess << (CompareTexts(a, b, mFileUser) + 1));
  DBDataArg result;
  CallOperator(instruction, result, a, b, env);
  return result.AsBool();
}

// --- Fields and variables ----------------------------------------------------------------------------------

void DBCalcSolver::ReadField(DBDataArg& value, DBProgram const& program, void const* instruction,
                             DBExpressionEnv const& env, Options const& options) {
  auto const& step = *static_cast<DBProgram::Instruction const*>(instruction);
  DBFieldSpec const& spec = program.GetField(step.b);
  if (step.flags & DBProgram::kIsReference) {
    mFieldWasRead = true;  // by the function that gets it
    value.SetEmpty();
    value.SetSpec(&spec, mFileUser);
    // Without a number of its own it is the repetition that is being calculated, as for a field that is read here.
    if (env.GetRepetition() > 1 && spec.GetRepetition() == 1 && mFileUser &&
        program.GetDefinition(step.b, mOtherFiles).GetMaxRepetitions() > 1) {
      DBFieldSpec same = spec;
      same.SetRepetition(env.GetRepetition());
      value.SetSpec(KeepReference(same), mFileUser);
    }
    return;
  }
  DBCursor const* const cursor = env.GetCursor(spec.GetTableKey());
  if (!cursor || !mFileUser) {
    value.SetToNaN();
    Merge(kErrorNoExpression);
    return;
  }
  mFieldWasRead = true;
  DBField const& field = program.GetDefinition(step.b, mOtherFiles);
  std::int16_t const repetition = env.GetRepetition();
  if (repetition == 1 && !options.hasMoreRepetitions && (step.flags & DBProgram::kIsOperand) &&
      field.GetDataType() == kDataNumber) {
    if (std::int64_t whole; cursor->GetWholeNumber(whole, spec, field, mFieldValue)) {
      value.SetWhole(whole);
      mInputWasSeen = true;
      return;
    }
    // Who calculates with it doesn't ask where it came from, and a plain number needs no room of its own.
    DBError const error = cursor->GetData(mFieldValue, spec, field, DBData::kAllParts, options.readOptions);
    if (error == 0 && mFieldValue.IsTyped(kDataNumber)) {
      value.SetNumber(mFieldValue.GetAsNumber());
      value.TakeNumber().SetExtraPrecision(DBDataArg::kGuardDigits);
      mInputWasSeen = true;
      return;
    }
    value.EditData(mFileUser) = mFieldValue;
    EndReading(value, spec, field, error);
    return;
  }
  DBFieldSpec place = spec;
  std::uint16_t const repetitions =
      repetition > 1 || options.hasMoreRepetitions ? field.GetMaxRepetitions() : 1;
  if (repetition > 1 && (repetitions > 1 || (!env.GetAutoExtend() && !field.HasOptions(DBField::kPure))))
    place.SetRepetition(repetition);
  value.SetEmpty();
  DBError const error =
      cursor->GetData(value.EditData(mFileUser), place, field, DBData::kAllParts, options.readOptions);
  EndReading(value, spec, field, error);
  if (error != 0) return;
  for (std::int16_t next = static_cast<std::int16_t>(place.GetRepetition() + 1);
       options.hasMoreRepetitions && next <= repetitions && !mHasMoreRepetitions; ++next) {
    DBTempDataPtr further;
    place.SetRepetition(next);
    mHasMoreRepetitions =
        cursor->GetData(*further, place, field, DBData::kPresenceOnly, options.readOptions) == 0;
  }
}

void DBCalcSolver::TakeValue(DBDataArg& value, DBField const& field) {
  if (&field.GetFileUser() != mFileUser) BringIn(value.EditData(mFileUser), *mFileUser);
  value.Update();
}

void DBCalcSolver::EndReading(DBDataArg& value, DBFieldSpec const& spec, DBField const& field,
                              DBError const& error) {
  TakeValue(value, field);
  if (error != 0 && error != kErrorNoRecord) value.SetToNaN();  // only what isn't there is empty
  value.SetSpec(&spec, mFileUser);
  Merge(error);
  // What its user may not see is no input. But a result says that something is missing while a file isn't open.
  mInputWasSeen = mInputWasSeen || error == kErrorFileClosed || (error == 0 && !value.IsEmpty());
}

// Of the field that the value came from. Extend gives its first one to all repetitions of a calculation.
void DBCalcSolver::ReadRepetition(DBDataArg& value, std::int32_t repetition, DBExpressionEnv const& env,
                                  Options const& options, bool extends) {
  if (!value.GetSpec() || !mFileUser) {
    if (extends) value.SetToNaN();
    Merge(kErrorNoField);
    return;
  }
  DBFieldSpec place = *value.GetSpec();
  DBCursor const* const cursor = env.GetCursor(place.GetTableKey());
  DBField const field(mFileUser->GetTableProxy(place.GetTableKey()).GetFieldCatalog(), place.GetFieldKey());
  if (!cursor || repetition < 1 || repetition > field.GetMaxRepetitions()) {
    value.SetToNaN();
    Merge(cursor ? kErrorOutOfRange : kErrorNoExpression);
    return;
  }
  mFieldWasRead = true;
  place.SetRepetition(static_cast<std::int16_t>(repetition));
  DBError const error = cursor->GetData(value.EditData(mFileUser), place, field, DBData::kAllParts,
                                        extends ? kAllOptions : options.readOptions);
  EndReading(value, *KeepReference(place), field, error);
}

DBFieldSpec const* DBCalcSolver::KeepReference(DBFieldSpec const& field) {
  mIsNested = true;
  return &mReferences.emplace_back(field);
}

void DBCalcSolver::ReadScoped(DBDataArg& value, unistring const& name) {
  value.SetEmpty();
  if (name.empty()) {
    value.SetToNaN();
    return;
  }
  bool const isGlobal = name.size() > 1 && name[1] == u'$';
  if (mFileUser && (isGlobal ? mFileUser->GetGlobalVars() : mFileUser->GetScopedVars())
                       .GetVariableValue(name, value.EditData(mFileUser))) {
    DBData& data = value.EditData(mFileUser);  // perhaps of a file in another language
    Locale const own = mFileUser->GetLocale();
    if (!data.GetLocale().Equivalent(own)) BringIn(data, *mFileUser);
    // Texts compare as those of the file do, whoever set them, and whichever operand they are. Exact ones were meant to be exact.
    if (data.GetNativeType() == kDataText && !data.GetLocale().IsSameLanguage(own) &&
        data.GetLocale().GetType() != Locale::kExact)
      data.Translate(nullptr, kDataText, own.WithFormatsOf(data.GetLocale()));
    value.Update();
  } else {
    value.SetText(u"", mFileUser);
  }
}

// The third repetition of $x is kept as $x\3.
unistring DBCalcSolver::MakeVariableKey(unistring const& name, DBDataArg const& repetition) const {
  std::int64_t const number = repetition.IsEmpty() ? 1 : repetition.GetNumber().AsLongLong();
  return number == 1 ? name : unistring(name + u"\\" + ToDigits(number));
}

void DBCalcSolver::AssignScoped(unistring const& name, DBDataArg const& value, DBDataArg const& repetition) {
  if (!mFileUser || name.empty()) return;
  unistring const key = MakeVariableKey(name, repetition);
  DBVarMap& variables =
      name.size() > 1 && name[1] == u'$' ? mFileUser->GetGlobalVars() : mFileUser->GetScopedVars();
  if (value.IsEmpty()) {
    variables.DeleteVariable(key);
  } else {
    variables.SetVariableValue(key, value.GetData(mFileUser), false);
  }
}

// --- What is not part of the engine, and texts that are formulas -------------------------------------------

void DBCalcSolver::CallExternal(DBPluginOpcode const& id, DBDataArg* values, std::uint32_t count,
                                DBExpressionEnv const& env) {
  DBDataVect arguments;
  for (std::uint32_t i = 0; i < count; ++i) arguments.PushBack(values[i].GetData(mFileUser));
  DBDataArg& result = *values;
  result.SetEmpty();
  DBCalcScan::ExternalFunction function;
  DBError error;
  DBExternalHost& host = DBExternalHost::Get();
  bool const isThere = host.Enter(id.plugin);
  if (!isThere || !DBCalcScan::FindExternalFunction(id, function) || !function.callback) {
    error = kErrorNoFunction;
  } else if (static_cast<int>(count) < function.minArgs) {
    error = kErrorTooFewParameters;
  } else if (function.maxArgs >= 0 && static_cast<int>(count) > function.maxArgs) {
    error = kErrorTooManyParameters;
  } else {
    error = host.Call(function.callback, id.function, env, arguments, result.EditData(mFileUser));
    result.Update();
  }
  if (isThere) host.Leave();
  if (error == 0) return;
  DBExternalHost::NoteFailure();
  if (error == kErrorNoFunction) DBExternalHost::NoteMissingFunction();
  result.SetToNaN();
  Merge(error);
}

// What is no formula here may be one where there are other functions. Those without parameters look like fields.
static void NoteUnknown(DBError const& error) {
  if (error == kErrorUnknownFunction || error == kErrorNoField) DBExternalHost::NoteMissing();
}

// The file's own formulas give everybody the same value, whatever he may see himself.
static bool IsOfFile(DBExpressionEnv const& env) {
  return env.GetCursor() && env.GetCursor()->HasAccessFlag(DBCursor::kHideAccessErrors);
}

bool DBCalcSolver::IsValidExpression(DBDataArg const& value, DBExpressionEnv const& env) {
  DBTableAliasCatalog* const names = mFileUser ? &mFileUser->GetTableAliasCatalog() : nullptr;
  DBCalcParse parser(value.GetData(mFileUser).GetLocale(), names);
  parser.SetIgnorePrivileges(IsOfFile(env));
  DBCalc::Ptr tree;
  DBError const error = parser.DoParse(tree, value.GetText(mFileUser), env.GetTableContext());
  NoteUnknown(error);
  return error == 0;
}

// A solver of its own runs the text, on this thread's stack.
void DBCalcSolver::EvaluateText(DBDataArg& value, DBExpressionEnv const& env, Options const& options,
                                bool isFieldName) {
  if (Thread::OutOfStack()) {
    mError = kErrorTooDeep;
    return;
  }
  bool const isEmpty = value.IsEmpty();
  if (isFieldName) mInputWasSeen = mInputWasSeen || !isEmpty;
  DBTableAliasCatalog* const names = mFileUser ? &mFileUser->GetTableAliasCatalog() : nullptr;
  DBCalcParse parser(value.GetData(mFileUser).GetLocale(), names);
  parser.SetIgnorePrivileges(IsOfFile(env));
  DBCalc::Ptr tree;
  DBError error = parser.DoParse(tree, value.GetText(mFileUser), env.GetTableContext());
  if (!isFieldName) NoteUnknown(error);
  // Who is too deep must hear of it: else each record of a total goes as deep again. And nothing is entered for a field of a file that
  // isn't open.
  if (isFieldName && error != kErrorTooDeep && error != kErrorFileClosed &&
      (!tree || (tree->GetOpcode() != DBCalc::kDBFieldOp && tree->GetOpcode() != DBCalc::kGetRepetitionOp))) {
    if (isEmpty) return;
    error = kErrorNoField;
    tree.reset();
  }
  if (!tree) {
    value.SetToNaN();
    Merge(error);
    return;
  }
  DBProgram program(*tree, mFileUser);
  DBCalcSolver solver(mFileUser);
  Options inner;
  inner.readOptions = options.readOptions;
  inner.hasMoreRepetitions = LooksForRepetitions(env, options);
  DBDataArg result;
  FixPt precision;
  precision.SetPrecision(mPrecision);
  result.SetNumber(precision);
  Merge(solver.Solve(program, env, result, inner));
  mHasMoreRepetitions = mHasMoreRepetitions || inner.hasMoreRepetitions;
  if (result.GetSpec()) result.SetSpec(KeepReference(*result.GetSpec()), mFileUser);
  value = std::move(result);
}

}  // namespace Velmar
