#include "vaultine/calc/DBProgram.h"

#include <algorithm>

#include "DBFieldCatalog.h"
#include "DBFileUser.h"
#include "DBTableProxy.h"
#include "vaultine/calc/DBOpcodes.h"

namespace Velmar {

namespace {

constexpr std::uint32_t kNone = 0xFFFFFFFF;
DBCalc const& GetEmptyNode() {
  static auto const& kEmpty = *new DBCalc const(DBCalc::kDBEmptyOp);
  return kEmpty;
}

// Their field need not be read before they are called.
bool TakesReference(std::uint16_t opcode, std::uint32_t operand, std::uint32_t count) {
  if (opcode == DBCalc::kGetSummaryOp) return true;
  if (operand != 0) return false;
  constexpr std::uint16_t kNpv = 141;
  return (DBOpcodes::IsAggregate(opcode) && count == 1) || opcode == kNpv ||
         opcode == DBCalc::kGetRepetitionOp || opcode == DBCalc::kExtendOp || opcode == DBCalc::kLastOp ||
         opcode == DBCalc::kGetFieldNameOp || opcode == DBCalc::kGetNthRecordOp ||
         opcode == DBCalc::kLookupOp || opcode == DBCalc::kLookupNextOp;
}

bool IsComparison(std::uint16_t opcode) {
  return opcode >= DBCalc::kDBIsLessThanOp && opcode <= DBCalc::kDBIsGrtrThanOp;
}

std::uint8_t GetOrders(std::uint16_t opcode) {
  switch (opcode) {
    case DBCalc::kDBIsLessThanOp:
      return DBProgram::kIfLess;
    case DBCalc::kDBIsLessThanOrEqlOp:
    case DBCalc::kDBIsSingleCharLessThanOrEqlOp:
      return DBProgram::kIfLess | DBProgram::kIfEqual;
    case DBCalc::kDBIsEqualOp:
      return DBProgram::kIfEqual;
    case DBCalc::kDBIsNotEqualOp:
    case DBCalc::kDBIsSingleCharNotEqualOp:
      return DBProgram::kIfLess | DBProgram::kIfGreater;
    case DBCalc::kDBIsGrtrThanOp:
      return DBProgram::kIfGreater;
    default:
      return DBProgram::kIfGreater | DBProgram::kIfEqual;
  }
}

// kFunction for what has no step of its own.
DBProgram::Step StepOf(std::uint16_t opcode) {
  switch (opcode) {
    case DBCalc::kDBAddOp:
      return DBProgram::kAdd;
    case DBCalc::kDBSubOp:
      return DBProgram::kSubtract;
    case DBCalc::kDBMultOp:
      return DBProgram::kMultiply;
    case DBCalc::kDBConcatOp:
      return DBProgram::kOperator;
    case DBCalc::kNotOp:
      return DBProgram::kNot;
    case DBCalc::kXorOp:
      return DBProgram::kXor;
    case DBCalc::kIsValidExpressionOp:
      return DBProgram::kIsValidExpression;
    case DBCalc::kGetFieldOp:
      return DBProgram::kGetField;
    case DBCalc::kGetRepetitionOp:
      return DBProgram::kGetRepetition;
    case DBCalc::kExtendOp:
      return DBProgram::kExtend;
    case DBCalc::kModOp:
      return DBProgram::kModulo;
    default:
      if (IsComparison(opcode)) return DBProgram::kCompare;
      if (DBFunctionInfo const* const info = DBOpcodes::Find(opcode); info && info->ofNumbers)
        return DBProgram::kOfNumbers;
      return DBProgram::kFunction;
  }
}

// For what has none, damaged formulas alone name it.
DBBuiltin FindBuiltin(std::uint16_t opcode) {
  DBFunctionInfo const* const info = DBOpcodes::Find(opcode);
  return info && info->function ? info->function
                                : [](DBArguments const&) -> DBError { return kErrorNotPossible; };
}

// Only these take their operands where they are.
bool IsOperator(DBProgram::Step step) {
  return (step >= DBProgram::kAdd && step <= DBProgram::kCompare) || step == DBProgram::kOfNumbers;
}

std::uint32_t GetWidth(DBCalc const* operand) {
  return operand && operand->GetOpcode() == DBCalc::kDBListOp
             ? static_cast<std::uint32_t>(operand->GetOperands().size())
             : 1;
}

template <class T>
std::uint32_t AppendTo(std::vector<T>& list, T const& item) {
  list.push_back(item);
  return static_cast<std::uint32_t>(list.size() - 1);
}

}  // namespace

// In `s = s & "more"` the text need not be copied. Null when the variable is read more than once.
static DBCalc const* FindLastRead(DBCalc const* value, std::uint16_t variable) {
  constexpr int kMostNodes = 64;  // looking through long ones again and again would take too long
  int nodes = 0;
  DBCalc const* read = nullptr;
  bool const isOnly = !value || value->ForEach([&](DBCalc const& node) {
    if (++nodes > kMostNodes || node.GetOpcode() == DBCalc::kWhileOp) return false;
    if (node.GetOpcode() != DBCalc::kDBVarOp || node.Get<std::uint16_t>() != variable) return true;
    return !std::exchange(read, &node);
  });
  return isOnly ? read : nullptr;
}

// A node that is being compiled: how many of its operands are done, and places that it must come back to.
// Nothing recurses, since formulas may be deep.
struct DBProgram::Task {
  DBCalc const* node;
  std::uint32_t target;  // of its value
  std::uint32_t top;     // the first register that is free
  bool isOwn = true;     // nobody else reads the target: it may hold what is pending
  bool isReference = false;
  bool isReversed = false;  // a list
  bool isOperand = false;   // of an operator, which takes the value alone
  std::uint8_t flags = 0;
  std::uint32_t done = 0;
  std::uint32_t a = kNone;
  std::uint32_t b = kNone;
  std::uint32_t place = kNone;
  // Of jumps to its end, linked through their targets; of a loop, the place of its condition.
  std::uint32_t chain = kNone;
  std::uint32_t exit = kNone;
  std::uint32_t variable = kNone;  // that is being defined

  std::uint32_t Reserve(std::uint32_t count) noexcept { return std::exchange(top, top + count); }
  // For what is pending: the target where that is allowed.
  std::uint32_t ReserveOwn() noexcept { return isOwn ? target : Reserve(1); }
  // Side by side, with nothing behind them that is still needed: a function's registers begin there.
  std::uint32_t ReserveLast(std::uint32_t count) noexcept {
    if (!isOwn || target + 1 != top) return Reserve(count);
    Reserve(count - 1);
    return target;
  }
};

std::shared_ptr<DBProgram> DBProgram::Read(SwapIStream& stream, DBFileUser const* fileUser,
                                           std::uint16_t parameters) {
  DBCalc::Ptr const tree = DBCalc::ReadAsPolish(stream);
  return tree ? std::make_shared<DBProgram>(*tree, fileUser, parameters) : nullptr;
}

DBProgram::Instruction& DBProgram::Emit(Step step, std::uint32_t target, std::uint32_t a, std::uint32_t b,
                                        std::size_t count) {
  mCode.push_back({step, 0, static_cast<std::uint16_t>(count), target, a, b, {nullptr}});
  return mCode.back();
}

std::uint32_t DBProgram::EmitJump(Step step, std::uint32_t target, std::uint32_t a) {
  Emit(step, target, a);
  return static_cast<std::uint32_t>(mCode.size() - 1);
}

std::uint32_t DBProgram::EmitJumpIfFalse(DBCalc const* condition, std::uint32_t place) {
  if (!condition || !IsComparison(condition->GetOpcode())) return EmitJump(kJumpIfFalse, kNone, place);
  mCode.back().step = kJumpUnless;
  mCode.back().target = kNone;
  return static_cast<std::uint32_t>(mCode.size() - 1);
}

void DBProgram::JumpToHere(std::uint32_t chain) {
  while (chain != kNone) chain = std::exchange(mCode[chain].target, static_cast<std::uint32_t>(mCode.size()));
}

void DBProgram::Compile(DBCalc const& tree) {
  std::vector<Task> tasks{{&tree, mParameters, mParameters + 1u}};
  while (!tasks.empty()) {
    std::size_t const index = tasks.size() - 1;
    Task task = tasks[index];
    bool const isDone = CompileStep(task, tasks);
    mRegisters = std::max(mRegisters, task.top);
    if (isDone) {
      tasks.pop_back();
    } else {
      tasks[index] = task;
    }
  }
  Emit(kReturn, 0, mParameters);
}

// Compiles an operand and comes back.
bool DBProgram::Go(Task& task, std::vector<Task>& tasks, std::uint32_t operand, std::uint32_t target,
                   bool isReference) {
  auto const& operands = task.node->GetOperands();
  ++task.done;
  Task next{operand < operands.size() && operands[operand] ? operands[operand].get() : &GetEmptyNode(),
            target, task.top, target != task.target || task.isOwn, isReference};
  tasks.push_back(next);
  return false;
}

bool DBProgram::GoToOperand(Task& task, std::vector<Task>& tasks, std::uint32_t operand,
                            std::uint32_t target) {
  Go(task, tasks, operand, target);
  tasks.back().isOperand = true;
  return false;
}

bool DBProgram::AddConstant(DBCalc const& node) {
  DBDataArg value;
  switch (node.GetOpcode()) {
    case DBCalc::kDBEmptyOp:
      value.SetEmpty(kDataText);
      break;
    case DBCalc::kDBNumData:
    case DBCalc::kDBBoolData: {
      FixPt number = node.Get<DBCalc::Number>().value;
      number.SetExtraPrecision(DBDataArg::kGuardDigits);
      value = DBDataArg(number, node.GetOpcode() == DBCalc::kDBBoolData ? kDataBoolean : kDataNumber);
      break;
    }
    case DBCalc::kDBStringData: {
      unistring text = node.Get<unistring>();
      std::replace(text.begin(), text.end(), u'\uE004', u' ');  // as in the stored form
      value.SetText(text, mFileUser);
      break;
    }
    case DBCalc::kDBParagraphOp:
      value.SetText(u"\r", mFileUser);
      break;
    case DBCalc::kTrueOp:
      value.SetBool(true);
      break;
    case DBCalc::kFalseOp:
      value.SetBool(false);
      break;
    default:
      return false;
  }
  mConstants.push_back(std::move(value));
  return true;
}

bool DBProgram::FindVariable(DBCalc const& variable, std::uint32_t& place) const {
  auto const number = variable.Get<std::uint16_t>();
  if (number >= mVisible.size()) return false;
  place = mVisible[number];
  return true;
}

// Where an operand is that needs no step.
bool DBProgram::FindPlace(DBCalc const* operand, std::uint32_t& place, std::uint8_t& flags,
                          std::uint8_t taken) {
  if (!operand) operand = &GetEmptyNode();
  if (operand->GetOpcode() == DBCalc::kDBVarOp) {
    if (!FindVariable(*operand, place)) return false;
    if (std::erase(mLastReads, operand)) flags |= taken;
    return true;
  }
  if (!AddConstant(*operand)) return false;
  place = kConstant | static_cast<std::uint32_t>(mConstants.size() - 1);
  return true;
}

bool DBProgram::CompileStep(Task& task, std::vector<Task>& tasks) {
  DBCalc const& node = *task.node;
  std::uint16_t const opcode = node.GetOpcode();
  auto const& operands = node.GetOperands();
  auto const size = static_cast<std::uint32_t>(operands.size());
  auto const go = [&](std::uint32_t operand, std::uint32_t target) {
    return Go(task, tasks, operand, target);
  };
  auto const jumpToEnd = [&] { task.chain = EmitJump(kJump, task.chain); };
  auto const copyConstant = [&] {
    Emit(kCopy, task.target, kConstant | static_cast<std::uint32_t>(mConstants.size() - 1));
  };
  if (AddConstant(node)) {
    copyConstant();
    return true;
  }

  switch (opcode) {
    case DBCalc::kDBFieldOp:
    case DBCalc::kDBFieldRefOp:
      Emit(kField, task.target, 0, AppendTo(mFields, node.Get<DBCalc::FieldReference>().field)).flags =
          task.isReference ? kIsReference
          : task.isOperand ? kIsOperand
                           : 0;
      return true;
    case DBCalc::kDBVarOp:
      if (std::uint32_t place = 0; FindVariable(node, place)) {
        Step const step = std::erase(mLastReads, &node) ? kMove : kCopy;
        if (place != task.target) Emit(step, task.target, place);
      } else {
        mConstants.emplace_back(FixPt(FixPt::kNaN));
        copyConstant();
      }
      return true;
    case DBCalc::kDBScopedVarOp:
      Emit(kScoped, task.target, 0, AppendTo(mNames, node.Get<unistring>()));
      return true;
    case DBCalc::kGetOp:
      Emit(kGet, task.target, 0, node.Get<std::uint16_t>());
      return true;

    case DBCalc::kIfOp:
      if (task.done == 0) return go(0, task.a = task.ReserveOwn());
      if (task.done == 1) {
        task.place = EmitJumpIfFalse(operands[0].get(), task.a);
        return go(1, task.target);
      }
      if (task.done == 2) {
        jumpToEnd();
        JumpToHere(task.place);
        return go(2, task.target);
      }
      JumpToHere(task.chain);
      return true;
    case DBCalc::kCaseOp:
      if (task.done % 2 == 1) {
        task.place = EmitJumpIfFalse(operands[task.done - 1].get(), task.a);
        return go(task.done, task.target);
      }
      if (task.done > 0) {
        jumpToEnd();
        JumpToHere(task.place);
      } else {
        task.a = task.ReserveOwn();
      }
      if (task.done < size) return go(task.done, task.a);
      AddConstant(GetEmptyNode());
      copyConstant();
      JumpToHere(task.chain);
      return true;
    case DBCalc::kChooseOp: {
      if (task.done == 0) return go(0, task.a = task.ReserveOwn());
      std::uint32_t const results = size - 1;
      if (task.done == 1) {
        Emit(kChoose, task.target, task.a, 0, results);
        task.place = static_cast<std::uint32_t>(mCode.size());
        for (std::uint32_t i = 0; i <= results; ++i) Emit(kJump, kNone);
      } else {
        jumpToEnd();
      }
      JumpToHere(task.place + task.done - 1);
      if (task.done <= results) return go(task.done, task.target);
      AddConstant(GetEmptyNode());
      copyConstant();
      JumpToHere(task.chain);
      return true;
    }
    case DBCalc::kAndOp:
    case DBCalc::kOrOp:
      if (task.done == 0) return go(0, task.a = task.ReserveOwn());
      if (task.done == 1) {
        task.place = EmitJump(opcode == DBCalc::kAndOp ? kAnd : kOr, kNone, task.a);
        return go(1, task.b = task.Reserve(1));
      }
      Emit(opcode == DBCalc::kAndOp ? kEndAnd : kEndOr, task.a, task.a, task.b);
      JumpToHere(task.place);
      if (task.a != task.target) Emit(kMove, task.target, task.a);
      return true;

    case DBCalc::kLetOp:
      return CompileLet(task, tasks);
    case DBCalc::kWhileOp:
      return CompileWhile(task, tasks);
    case DBCalc::kDBSetVariableOp:
    case DBCalc::kDBGetVarRepOp:
      return CompileAssignment(task, tasks);

    case DBCalc::kSetPrecisionOp:
    case DBCalc::kSetRecursionOp: {
      bool const isPrecision = opcode == DBCalc::kSetPrecisionOp;
      if (task.done == 0) return go(1, task.a = task.ReserveOwn());
      if (task.done == 1) {
        Emit(isPrecision ? kBeginPrecision : kBeginRecursion, 0, task.a);
        return go(0, task.a);
      }
      Emit(isPrecision ? kEndPrecision : kEndRecursion, task.target, task.a);
      return true;
    }
    case DBCalc::kEvaluationErrorOp:
    case DBCalc::kIsValidOp:
      if (task.done == 0) {
        Emit(kBeginError);
        return go(0, task.a = task.ReserveOwn());
      }
      Emit(opcode == DBCalc::kIsValidOp ? kEndValid : kEndError, task.target, task.a);
      return true;
    case DBCalc::kEvaluateOp:
      if (task.done == 0) return go(0, task.a = task.ReserveOwn());
      Emit(kEvaluate, task.target, task.a);
      return true;

    // Arguments are evaluated as they are stored, the last one first.
    case DBCalc::kDBFncCallOp:
    case DBCalc::kDBTailCallOp:
    case DBCalc::kDBPluginOp:
      if (task.done == 0) task.a = task.ReserveLast(std::max(size, 1u));
      if (task.done < size) return go(size - 1 - task.done, task.a + size - 1 - task.done);
      if (opcode == DBCalc::kDBPluginOp) {
        Emit(kExternal, task.target, task.a, AppendTo(mExternals, node.Get<DBPluginOpcode>()), size);
      } else {
        Emit(opcode == DBCalc::kDBTailCallOp ? kCallLast : kCall, task.target, task.a,
             AppendTo(mFunctions, DBCallee{node.Get<HBSerialKey<5>>()}), size);
      }
      return true;
    case DBCalc::kDBListOp: {  // its items are arguments of the function around it
      mRegisters = std::max(mRegisters, task.target + size);
      if (task.done == size) return true;
      std::uint32_t const item = size - 1 - task.done;
      return go(item, task.target + (task.isReversed ? task.done : item));
    }
    default:
      return IsOperator(StepOf(opcode)) ? CompileOperator(task, tasks) : CompileFunction(task, tasks);
  }
}

// Variables and constants are taken where they are, but for a first operand that the second one might change.
bool DBProgram::CompileOperator(Task& task, std::vector<Task>& tasks) {
  std::uint16_t const opcode = task.node->GetOpcode();
  auto const& operands = task.node->GetOperands();
  auto const get = [&](std::size_t i) { return i < operands.size() ? operands[i].get() : nullptr; };
  bool const isAlone = operands.size() == 1;
  if (task.done == 0) {
    bool const isSecondPlaced = isAlone || FindPlace(get(1), task.b, task.flags, kTakesSecond);
    bool const isConstant = get(0) && get(0)->GetOpcode() != DBCalc::kDBVarOp;
    if (!((isSecondPlaced || isConstant) && FindPlace(get(0), task.a, task.flags, kTakesFirst)))
      return GoToOperand(task, tasks, 0, task.a = task.ReserveOwn());
    ++task.done;
  } else if (task.done == 1) {
    task.flags |= kTakesFirst;
  }
  if (task.done == 1 && !isAlone && task.b == kNone) {
    bool const isTargetFree = task.isOwn && task.a != task.target;
    return GoToOperand(task, tasks, 1, task.b = isTargetFree ? task.target : task.Reserve(1));
  }
  if (task.done == 2) task.flags |= kTakesSecond;
  Step const step = StepOf(opcode);
  Instruction& last = Emit(step, task.target, task.a, isAlone ? task.a : task.b, opcode);
  last.flags = task.flags | (isAlone ? kIsAlone : 0) | (step == kCompare ? GetOrders(opcode) : 0);
  if (step == kOfNumbers || step == kModulo) last.ofNumbers = DBOpcodes::Find(opcode)->ofNumbers;
  return true;
}

bool DBProgram::CompileFunction(Task& task, std::vector<Task>& tasks) {
  std::uint16_t const opcode = task.node->GetOpcode();
  auto const& operands = task.node->GetOperands();
  auto const size = static_cast<std::uint32_t>(operands.size());
  bool const isVariadic = DBOpcodes::GetNumberOfArgs(opcode) == kVarArgs;
  if (task.done == 0) {
    task.b = 0;
    for (auto const& operand : operands) task.b += GetWidth(operand.get());
    task.a = task.ReserveLast(std::max(task.b, 2u));
    task.place = isVariadic ? task.a + task.b : task.a;
  }
  if (task.done < size) {
    std::uint32_t const operand = isVariadic ? size - 1 - task.done : task.done;
    std::uint32_t const width = GetWidth(operands[operand].get());
    if (isVariadic) task.place -= width;
    Go(task, tasks, operand, task.place, TakesReference(opcode, operand, size));
    tasks.back().isReversed = !isVariadic;
    if (!isVariadic) task.place += width;
    return false;
  }
  Step const step = StepOf(opcode);
  Instruction& last = Emit(step, task.target, task.a, task.a + 1, task.b);
  if (step != kFunction) return true;
  last.function = FindBuiltin(opcode);
  if (opcode == DBCalc::kSelfOp) last.flags |= kReadsSelf;
  if (opcode == DBCalc::kIsEmptyOp || opcode == DBCalc::kGetAsBooleanOp || opcode == DBCalc::kGetFieldNameOp)
    last.flags |= kHasResult;
  return true;
}

// --- Variables ---------------------------------------------------------------------------------------------

// The variable that a node assigns a value to, when that takes no more than the value: local variables have
// one repetition, whatever the number.
static DBCalc const* GetPlainTarget(DBCalc const* node) {
  if (!node || node->GetOpcode() != DBCalc::kDBSetVariableOp || node->GetOperands().size() < 3)
    return nullptr;
  DBCalc const* const repetition = node->GetOperands()[1].get();
  DBCalc const* const target = node->GetOperands()[2].get();
  return repetition && repetition->GetOpcode() == DBCalc::kDBNumData && target &&
                 target->GetOpcode() == DBCalc::kDBVarOp
             ? target
             : nullptr;
}

// Gives a value to a new variable, or to the one that the definition only changes. The number counts then
// too, though nobody can name it.
bool DBProgram::GoToDefinition(Task& task, std::vector<Task>& tasks, std::uint32_t operand,
                               std::uint32_t variable) {
  DBCalc const* const definition = task.node->GetOperands()[operand].get();
  DBCalc const* const target = GetPlainTarget(definition);
  if (target && FindVariable(*target, task.variable)) {
    DBCalc const* const value = definition->GetOperands()[0].get();
    if (DBCalc const* const read = FindLastRead(value, target->Get<std::uint16_t>()))
      mLastReads.push_back(read);
    ++task.done;
    tasks.push_back({value ? value : &GetEmptyNode(), task.variable, task.top, false});
    return false;
  }
  task.variable = variable == kNone ? task.Reserve(1) : variable;
  return Go(task, tasks, operand, task.variable);
}

void DBProgram::EndDefinition(Task& task) {
  if (task.variable != kNone) mVisible.push_back(std::exchange(task.variable, kNone));
}

bool DBProgram::CompileLet(Task& task, std::vector<Task>& tasks) {
  auto const size = static_cast<std::uint32_t>(task.node->GetOperands().size());
  if (task.done == 0) task.place = static_cast<std::uint32_t>(mVisible.size());
  EndDefinition(task);
  if (task.done + 1 < size) return GoToDefinition(task, tasks, task.done, kNone);
  if (task.done < size) return Go(task, tasks, task.done, task.target);
  mVisible.resize(task.place);
  return true;
}

// initial values · begin · condition · to the end if false · changed values · back · end · result
bool DBProgram::CompileWhile(Task& task, std::vector<Task>& tasks) {
  auto const& operands = task.node->GetOperands();
  auto const size = static_cast<std::uint32_t>(operands.size());
  std::uint32_t const initial = task.node->Get<std::uint16_t>();
  if (task.done == 0) task.place = static_cast<std::uint32_t>(mVisible.size());
  EndDefinition(task);
  if (task.done < initial) return GoToDefinition(task, tasks, task.done, kNone);
  if (task.done == initial) {
    // The result may name the variables of a pass, also when there was none.
    std::uint32_t const changed = size > initial + 2 ? size - initial - 2 : 0;
    task.b = task.Reserve(changed);
    Emit(kBeginLoop, 0, task.b, 0, changed);
    task.chain = static_cast<std::uint32_t>(mCode.size());
    return Go(task, tasks, task.done, task.a = task.Reserve(1));
  }
  if (task.done == initial + 1) task.exit = EmitJumpIfFalse(operands[initial].get(), task.a);
  if (task.done + 1 < size) return GoToDefinition(task, tasks, task.done, task.b + task.done - initial - 1);
  if (task.done + 1 == size) {
    Emit(kLoopBack, task.chain);
    JumpToHere(task.exit);
    Emit(kEndLoop);
    return Go(task, tasks, task.done, task.target);
  }
  mVisible.resize(task.place);
  return true;
}

bool DBProgram::CompileAssignment(Task& task, std::vector<Task>& tasks) {
  auto const& operands = task.node->GetOperands();
  bool const assigns = task.node->GetOpcode() == DBCalc::kDBSetVariableOp;
  std::uint32_t const values = assigns ? 2 : 1;
  if (task.done == 0) task.a = task.ReserveLast(values);
  if (task.done < values) return Go(task, tasks, task.done, task.a + task.done);
  DBCalc const* const target = operands.size() > values ? operands[values].get() : nullptr;
  std::uint32_t place = 0;
  if (target && target->GetOpcode() == DBCalc::kDBVarOp && FindVariable(*target, place)) {
    if (assigns) Emit(kCopy, place, task.a);
    Emit(kCopy, task.target, place);
    return true;
  }
  bool const isScoped = target && target->GetOpcode() == DBCalc::kDBScopedVarOp;
  Emit(assigns ? kAssignScoped : kScopedRepetition, task.target, task.a,
       AppendTo(mNames, isScoped ? target->Get<unistring>() : unistring()));
  return true;
}

DBField const& DBProgram::GetDefinition(std::uint32_t index, OtherFiles& files) const {
  if (std::uint32_t const version = mFileUser->GetLocalSchemaVersion();
      mDefinitions.empty() || version != mSchemaVersion) {
    mDefinitions.clear();
    mDefinitions.resize(mFields.size());
    mSchemaVersion = version;
  }
  Definition& known = mDefinitions[index];
  if (known.isOwn) return *known.field;
  std::shared_ptr<DBFileUser const> file = known.otherFile.lock();
  if (!file || !file->HasFile()) {  // it may have been opened since
    DBFieldSpec const& spec = mFields[index];
    DBFieldCatalog& fields = mFileUser->GetTableProxy(spec.GetTableKey()).GetFieldCatalog();
    file = fields.GetFileUser().weak_from_this().lock();
    known = {std::make_unique<DBField>(fields, spec.GetFieldKey()), &fields.GetFileUser() == mFileUser, file};
    if (known.isOwn) return *known.field;
  }
  if (std::find(files.begin(), files.end(), file) == files.end()) files.push_back(std::move(file));
  return *known.field;
}

}  // namespace Velmar
