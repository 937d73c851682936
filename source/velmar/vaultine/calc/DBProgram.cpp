#include "vaultine/calc/DBProgram.h"

#include "DBFieldCatalog.h"
#include "DBFileUser.h"
#include "DBTableProxy.h"
#include "vaultine/calc/DBOpcodes.h"

namespace Velmar {

namespace {

constexpr std::uint32_t kNone = 0xFFFFFFFF;

// Their field need not be read before they are called.
bool TakesReference(std::uint16_t opcode) {
  return opcode == DBCalc::kGetRepetitionOp || opcode == DBCalc::kExtendOp || opcode == DBCalc::kLastOp ||
         opcode == DBCalc::kGetFieldNameOp || opcode == DBCalc::kGetNthRecordOp ||
         opcode == DBCalc::kLookupOp || opcode == DBCalc::kLookupNextOp;
}

DBProgram::Step StepOf(std::uint16_t opcode) {
  switch (opcode) {
    case DBCalc::kDBAddOp:
      return DBProgram::kAdd;
    case DBCalc::kDBSubOp:
      return DBProgram::kSubtract;
    case DBCalc::kDBMultOp:
      return DBProgram::kMultiply;
    case DBCalc::kDBDivideOp:
      return DBProgram::kDivide;
    case DBCalc::kDBConcatOp:
      return DBProgram::kConcat;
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
    default:
      return opcode >= DBCalc::kDBIsLessThanOp && opcode <= DBCalc::kDBIsGrtrThanOp ? DBProgram::kCompare
                                                                                    : DBProgram::kFunction;
  }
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

// A node that is being compiled: how many of its operands are done, and places in the code that it must come
// back to. Nothing recurses, since formulas may be deep.
struct DBProgram::Task {
  DBCalc const* node;
  std::uint32_t done = 0;
  std::uint32_t place = kNone;
  std::uint32_t chain =
      kNone;  // of jumps to its end, linked through their values; of a loop, the place of its condition
  std::uint32_t exit = kNone;
  std::uint32_t begin = kNone;
  bool isReference = false;
};

std::shared_ptr<DBProgram> DBProgram::Read(SwapIStream& stream, DBFileUser const* fileUser,
                                           std::uint16_t parameters) {
  DBCalc::Ptr const tree = DBCalc::ReadAsPolish(stream);
  return tree ? std::make_shared<DBProgram>(*tree, fileUser, parameters) : nullptr;
}

std::uint32_t DBProgram::Emit(Step step, std::uint32_t value, std::size_t count, DBBuiltin function) {
  mCode.push_back({step, static_cast<std::uint16_t>(count), value, function});
  return static_cast<std::uint32_t>(mCode.size() - 1);
}

void DBProgram::JumpToHere(std::uint32_t chain) {
  while (chain != kNone) chain = std::exchange(mCode[chain].value, static_cast<std::uint32_t>(mCode.size()));
}

void DBProgram::Compile(DBCalc const& tree) {
  std::vector<Task> tasks{{&tree}};
  while (!tasks.empty()) {
    std::size_t const index = tasks.size() - 1;
    Task task = tasks[index];
    if (CompileStep(task, tasks)) {
      tasks.pop_back();
    } else {
      tasks[index] = task;
    }
  }
  Emit(kReturn);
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
    case DBCalc::kDBStringData:
      value.SetText(node.Get<unistring>(), mFileUser);
      break;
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

bool DBProgram::CompileConstant(DBCalc const& node) {
  if (!AddConstant(node)) return false;
  Emit(kConstant, static_cast<std::uint32_t>(mConstants.size() - 1));
  return true;
}

std::uint32_t DBProgram::FindPlace(DBCalc const* operand) {
  std::uint32_t slot = 0;
  if (!operand) return kOnStack;
  if (operand->GetOpcode() == DBCalc::kDBVarOp)
    return FindSlot(*operand, slot) ? PlaceOf(slot, false) : kOnStack;
  return AddConstant(*operand) ? PlaceOf(static_cast<std::uint32_t>(mConstants.size() - 1), true) : kOnStack;
}

bool DBProgram::FindSlot(DBCalc const& variable, std::uint32_t& slot) const {
  auto const number = variable.Get<std::uint16_t>();
  if (number >= mVisible.size()) return false;
  slot = mVisible[number];
  return true;
}

// Gives the value of a definition to its variable.
void DBProgram::CompileBind() {
  Instruction& last = mCode.back();
  if (last.step == kAssignLocal && last.count == 0) {
    // It only changes another variable. The number counts, though nobody can name it.
    last.step = kStore;
    mVisible.push_back(last.value);
    Instruction* const update = mCode.size() > 2 ? &last - 2 : nullptr;
    if (update && update->step == kLocal && update->count == 1 && update->value == last.value &&
        update[1].step >= kAdd && update[1].step <= kMultiply && update[1].value != kOnStack) {
      update->step = kUpdate;
    }
  } else {
    Emit(kStore, mSlots);
    mVisible.push_back(mSlots++);
  }
}

bool DBProgram::CompileStep(Task& task, std::vector<Task>& tasks) {
  DBCalc const& node = *task.node;
  std::uint16_t const opcode = node.GetOpcode();
  auto const& operands = node.GetOperands();
  auto const size = static_cast<std::uint32_t>(operands.size());
  auto const here = [&] { return static_cast<std::uint32_t>(mCode.size()); };
  static DBCalc const kEmpty(DBCalc::kDBEmptyOp);
  // Compiles an operand and comes back.
  auto const go = [&](std::uint32_t operand, bool isReference = false) {
    ++task.done;
    tasks.push_back({operand < size && operands[operand] ? operands[operand].get() : &kEmpty, 0, kNone, kNone,
                     kNone, kNone, isReference});
    return false;
  };
  auto const jumpToEnd = [&] { task.chain = Emit(kJump, task.chain); };
  auto const add = [](auto& list, auto const& item) {
    list.push_back(item);
    return static_cast<std::uint32_t>(list.size() - 1);
  };
  if (CompileConstant(node)) return true;

  switch (opcode) {
    case DBCalc::kDBFieldOp:
    case DBCalc::kDBFieldRefOp:
      Emit(kField, add(mFields, node.Get<DBCalc::FieldReference>().field),
           task.isReference || opcode == DBCalc::kDBFieldRefOp);
      return true;
    case DBCalc::kDBVarOp:
      if (std::uint32_t slot = 0; FindSlot(node, slot)) {
        Emit(kLocal, slot, std::erase(mLastReads, &node));
      } else {
        Emit(kConstant, add(mConstants, DBDataArg(FixPt(FixPt::kNaN))));
      }
      return true;
    case DBCalc::kDBScopedVarOp:
      Emit(kScoped, add(mNames, node.Get<unistring>()));
      return true;
    case DBCalc::kGetOp:
      Emit(kGet, node.Get<std::uint16_t>());
      return true;

    case DBCalc::kIfOp:
      if (task.done == 0) return go(0);
      if (task.done == 1) {
        task.place = Emit(kJumpIfFalse, kNone);
        return go(1);
      }
      if (task.done == 2) {
        jumpToEnd();
        JumpToHere(task.place);
        return go(2);
      }
      JumpToHere(task.chain);
      return true;
    case DBCalc::kCaseOp:
      if (task.done % 2 == 1) {
        task.place = Emit(kJumpIfFalse, kNone);
        return go(task.done);
      }
      if (task.done > 0) {
        jumpToEnd();
        JumpToHere(task.place);
      }
      if (task.done < size) return go(task.done);
      CompileConstant(kEmpty);
      JumpToHere(task.chain);
      return true;
    case DBCalc::kChooseOp: {
      if (task.done == 0) return go(0);
      std::uint32_t const results = size - 1;
      if (task.done == 1) {
        task.place = Emit(kChoose, 0, results) + 1;
        for (std::uint32_t i = 0; i <= results; ++i) Emit(kJump, kNone);
      } else {
        jumpToEnd();
      }
      JumpToHere(task.place + task.done - 1);
      if (task.done <= results) return go(task.done);
      CompileConstant(kEmpty);
      JumpToHere(task.chain);
      return true;
    }
    case DBCalc::kAndOp:
    case DBCalc::kOrOp:
      if (task.done == 0) return go(0);
      if (task.done == 1) {
        task.place = Emit(opcode == DBCalc::kAndOp ? kAnd : kOr, kNone);
        return go(1);
      }
      Emit(opcode == DBCalc::kAndOp ? kEndAnd : kEndOr);
      JumpToHere(task.place);
      return true;

    case DBCalc::kLetOp:
      if (task.done == 0) {
        task.place = static_cast<std::uint32_t>(mVisible.size());
      } else if (task.done < size) {
        CompileBind();
      }
      if (task.done < size) return go(task.done);
      mVisible.resize(task.place);
      return true;
    case DBCalc::kWhileOp: {
      // initial values · begin · condition · to the end if false · changed values · back · end · result
      std::uint32_t const initial = node.Get<std::uint16_t>();
      if (task.done == 0) task.place = static_cast<std::uint32_t>(mVisible.size());
      if (task.done > 0 && task.done != initial + 1 && task.done < size) CompileBind();
      if (task.done == initial) {
        task.begin = Emit(kBeginLoop);
        task.chain = here();
      } else if (task.done == initial + 1) {
        task.exit = Emit(kJumpIfFalse, kNone);
        mCode[task.begin].value = mSlots;
      }
      if (task.done == size - 1) {
        // The result may name them, also when there was no pass.
        mCode[task.begin].count = static_cast<std::uint16_t>(mSlots - mCode[task.begin].value);
        Emit(kLoopBack, task.chain);
        JumpToHere(task.exit);
        Emit(kEndLoop);
      }
      if (task.done < size) return go(task.done);
      mVisible.resize(task.place);
      return true;
    }

    case DBCalc::kDBSetVariableOp:
    case DBCalc::kDBGetVarRepOp: {
      bool const assigns = opcode == DBCalc::kDBSetVariableOp;
      std::uint32_t const values = assigns ? 2 : 1;
      DBCalc const* const target = size > values ? operands[values].get() : nullptr;
      std::uint32_t slot = 0;
      bool const isLocal = target && target->GetOpcode() == DBCalc::kDBVarOp && FindSlot(*target, slot);
      // Local variables have one repetition, whatever the number.
      bool const isPlain =
          assigns && isLocal && operands[1] && operands[1]->GetOpcode() == DBCalc::kDBNumData;
      if (task.done == 0 && isPlain) {
        DBCalc const* const read = FindLastRead(operands[0].get(), target->Get<std::uint16_t>());
        if (read) mLastReads.push_back(read);
      }
      if (task.done < (isPlain ? 1 : values)) return go(task.done);
      if (isLocal) {
        Emit(assigns ? kAssignLocal : kLocalRepetition, slot, !isPlain);
      } else {
        bool const isScoped = target && target->GetOpcode() == DBCalc::kDBScopedVarOp;
        Emit(assigns ? kAssignScoped : kScopedRepetition,
             add(mNames, isScoped ? target->Get<unistring>() : unistring()));
      }
      return true;
    }
    case DBCalc::kSetPrecisionOp:
    case DBCalc::kSetRecursionOp: {
      bool const isPrecision = opcode == DBCalc::kSetPrecisionOp;
      if (task.done == 0) return go(1);
      if (task.done == 1) {
        Emit(isPrecision ? kBeginPrecision : kBeginRecursion);
        return go(0);
      }
      Emit(isPrecision ? kEndPrecision : kEndRecursion);
      return true;
    }
    case DBCalc::kEvaluationErrorOp:
    case DBCalc::kIsValidOp:
      if (task.done == 0) {
        Emit(kBeginError);
        return go(0);
      }
      Emit(opcode == DBCalc::kIsValidOp ? kEndValid : kEndError);
      return true;
    case DBCalc::kEvaluateOp:
      if (task.done == 0) return go(0);
      Emit(kEvaluate);
      return true;

    // Arguments are evaluated as they are stored, the last one first.
    case DBCalc::kDBFncCallOp:
    case DBCalc::kDBTailCallOp:
    case DBCalc::kDBPluginOp:
      if (task.done < size) return go(size - 1 - task.done);
      if (opcode == DBCalc::kDBPluginOp) {
        Emit(kExternal, add(mExternals, node.Get<DBPluginOpcode>()), size);
      } else {
        Emit(kCall, add(mFunctions, node.Get<HBSerialKey<5>>()), size);
      }
      return true;
    case DBCalc::kDBListOp:  // its items are arguments of the function around it
      return task.done < size ? go(size - 1 - task.done) : true;
    default: {
      bool const isVariadic = DBOpcodes::GetNumberOfArgs(opcode) == kVarArgs;
      Step const step = StepOf(opcode);
      if (step >= kAdd && step <= kCompare && task.done == 1) {
        std::uint32_t const place = FindPlace(size > 1 ? operands[1].get() : nullptr);
        if (place != kOnStack) {
          Emit(step, place, opcode);
          return true;
        }
      }
      if (task.done < size) {
        std::uint32_t const operand = isVariadic ? size - 1 - task.done : task.done;
        return go(operand, operand == 0 && TakesReference(opcode));
      }
      std::uint32_t count = size;
      for (auto const& operand : operands) {
        if (operand && operand->GetOpcode() == DBCalc::kDBListOp)
          count += static_cast<std::uint32_t>(operand->GetOperands().size()) - 1;
      }
      if (step == kFunction) {
        std::uint32_t flags = 0;
        if (isVariadic) flags |= kTakesLastFirst;
        if (opcode == DBCalc::kSelfOp) flags |= kReadsSelf;
        if (opcode == DBCalc::kIsEmptyOp || opcode == DBCalc::kGetAsBooleanOp ||
            opcode == DBCalc::kGetFieldNameOp) {
          flags |= kHasResult;
        }
        Emit(step, flags, count, FindBuiltin(opcode));
      } else {
        Emit(step, kOnStack, opcode);
      }
      return true;
    }
  }
}

DBField const& DBProgram::GetDefinition(std::uint32_t index) const {
  if (mDefinitions.size() <= index) mDefinitions.resize(mFields.size());
  std::unique_ptr<DBField>& definition = mDefinitions[index];
  if (!definition) {
    DBFieldSpec const& spec = mFields[index];
    definition = std::make_unique<DBField>(mFileUser->GetTableProxy(spec.GetTableKey()).GetFieldCatalog(),
                                           spec.GetFieldKey());
  }
  return *definition;
}

}  // namespace Velmar
