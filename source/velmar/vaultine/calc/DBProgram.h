#pragma once

#include <memory>
#include <vector>

#include "DBCalc.h"
#include "vaultine/calc/DBBuiltins.h"

namespace Velmar {

// A formula as it runs: steps one after the other, on a stack of values. Jumps pass over what is not evaluated. Constants are
// shared with the values that come from them, so a program belongs to one thread.
class DBProgram {
public:
  enum Step : std::uint16_t {
    kReturn,
    kConstant,        // value: which one
    kField,           // value: which; count 1: the reference alone
    kLocal,           // value: the variable's place
    kScoped,          // value: which name
    kCall,            // value: which function
    kExternal,
    kFunction,        // of the engine, by its pointer
    kGet,             // value: the selector
    kJump,            // value: where to
    kJumpIfFalse,
    kChoose,          // count: how many results; as many jumps follow, and one for none of them
    kAnd,             // value: behind the second operand, which may not matter
    kOr,
    kEndAnd,
    kEndOr,
    kXor,
    kNot,
    kAdd,
    kSubtract,
    kMultiply,
    kDivide,
    kConcat,
    kCompare,         // count: the operator
    kBind,            // the next variable
    kDrop,            // value: how many variables stay
    kAssignLocal,
    kAssignScoped,
    kLocalRepetition,
    kScopedRepetition,
    kBeginLoop,
    kLoopBack,        // value: the condition
    kEndLoop,         // value: how many variables the result may use
    kBeginPrecision,
    kEndPrecision,
    kBeginRecursion,
    kEndRecursion,
    kBeginError,      // keeps the error so far aside
    kEndError,
    kEndValid,
    kEvaluate,
    kGetField,
    kIsValidExpression,
  };
  struct Instruction {
    Step step;
    std::uint16_t count;
    std::uint32_t value;
    DBBuiltin function;
  };

  explicit DBProgram(DBCalc const& tree) { Compile(tree); }
  static std::shared_ptr<DBProgram> Read(SwapIStream& stream);  // null for damaged bytes

  Instruction const* GetStart() const noexcept { return mCode.data(); }
  DBDataArg const& GetConstant(std::uint32_t index) const noexcept { return mConstants[index]; }
  DBFieldSpec const& GetField(std::uint32_t index) const noexcept { return mFields[index]; }
  unistring const& GetName(std::uint32_t index) const noexcept { return mNames[index]; }
  HBSerialKey<5> const& GetFunction(std::uint32_t index) const noexcept { return mFunctions[index]; }
  DBPluginOpcode const& GetExternal(std::uint32_t index) const noexcept { return mExternals[index]; }

private:
  struct Task;
  void Compile(DBCalc const& tree);
  bool CompileStep(Task& task, std::vector<Task>& tasks);  // true when the node is done
  bool CompileConstant(DBCalc const& node);
  std::uint32_t Emit(Step step, std::uint32_t value = 0, std::size_t count = 0, DBBuiltin function = nullptr);
  void JumpToHere(std::uint32_t chain);

  std::vector<Instruction> mCode;
  std::vector<DBDataArg> mConstants;
  std::vector<DBFieldSpec> mFields;
  std::vector<unistring> mNames;
  std::vector<HBSerialKey<5>> mFunctions;
  std::vector<DBPluginOpcode> mExternals;
  std::uint32_t mBound = 0;  // variables, where the next step is
};

}  // namespace Velmar
