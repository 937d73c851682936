#pragma once

#include <memory>
#include <vector>

#include "DBCalc.h"
#include "DBField.h"
#include "vaultine/calc/DBBuiltins.h"

namespace Velmar {

// A formula as it runs: steps one after the other, on a stack of values. Jumps pass over what is not
// evaluated. Every variable has a slot of its own in the frame of its formula or function; the parameters
// come first. Constants are shared with the values that come from them, so a program belongs to one thread.
class DBProgram {
public:
  enum Step : std::uint16_t {
    kReturn,
    kConstant,  // value: which one
    kField,     // value: which; count 1: the reference alone
    kLocal,     // value: the slot; count 1: nobody reads it again before it changes
    kUpdate,    // the same, when the next two steps compute its new value and store it
    kScoped,    // value: which name
    kCall,      // value: which function
    kExternal,
    kFunction,  // of the engine, by its pointer; value: FunctionFlags
    kGet,       // value: the selector
    kJump,      // value: where to
    kJumpIfFalse,
    kChoose,  // count: how many results; as many jumps follow, and one for none of them
    kAnd,     // value: behind the second operand, which may not matter
    kOr,
    kEndAnd,
    kEndOr,
    kXor,
    kNot,
    // value: where the second operand is, when it isn't on the stack
    kAdd,
    kSubtract,
    kMultiply,
    kDivide,
    kConcat,
    kCompare,      // count: the operator
    kStore,        // value: the slot
    kAssignLocal,  // the same, and the value stays; count 1: a repetition lies on the stack
    kAssignScoped,
    kLocalRepetition,
    kScopedRepetition,
    kBeginLoop,  // value: the first of the slots that each pass fills; count: how many
    kLoopBack,   // value: the condition
    kEndLoop,
    kBeginPrecision,
    kEndPrecision,
    kBeginRecursion,
    kEndRecursion,
    kBeginError,  // keeps the error so far aside
    kEndError,
    kEndValid,
    kEvaluate,
    kGetField,
    kGetRepetition,
    kExtend,
    kIsValidExpression,
  };
  enum FunctionFlags : std::uint32_t {
    kTakesLastFirst = 1,
    kHasResult = 2,  // also when every field that was read is empty
    kReadsSelf = 4,
  };
  struct Instruction {
    Step step;
    std::uint16_t count;
    std::uint32_t value;
    DBBuiltin function;
  };

  // Of a function, with so many parameters as its first variables. Dates and numbers in texts are the file's.
  explicit DBProgram(DBCalc const& tree, DBFileUser const* fileUser = nullptr, std::uint16_t parameters = 0)
      : mFileUser(fileUser), mParameters(parameters) {
    for (std::uint16_t i = 0; i < parameters; ++i) mVisible.push_back(mSlots++);
    Compile(tree);
  }
  // Null for damaged bytes.
  static std::shared_ptr<DBProgram> Read(SwapIStream& stream, DBFileUser const* fileUser = nullptr,
                                         std::uint16_t parameters = 0);

  std::uint16_t CountParameters() const noexcept { return mParameters; }
  std::uint32_t CountSlots() const noexcept { return mSlots; }
  // The second operand of an operator: a constant or variable that needs no copy.
  static constexpr std::uint32_t kOnStack = 0;
  static constexpr std::uint32_t PlaceOf(std::uint32_t index, bool isConstant) noexcept {
    return (index + 1) << 1 | isConstant;
  }
  static constexpr bool IsConstant(std::uint32_t place) noexcept { return place & 1; }
  static constexpr std::uint32_t IndexOf(std::uint32_t place) noexcept { return (place >> 1) - 1; }

  Instruction const* GetStart() const noexcept { return mCode.data(); }
  DBDataArg const& GetConstant(std::uint32_t index) const noexcept { return mConstants[index]; }
  DBFieldSpec const& GetField(std::uint32_t index) const noexcept { return mFields[index]; }
  // Its definition, looked up once.
  DBField const& GetDefinition(std::uint32_t index) const;
  unistring const& GetName(std::uint32_t index) const noexcept { return mNames[index]; }
  HBSerialKey<5> const& GetFunction(std::uint32_t index) const noexcept { return mFunctions[index]; }
  DBPluginOpcode const& GetExternal(std::uint32_t index) const noexcept { return mExternals[index]; }

private:
  struct Task;
  void Compile(DBCalc const& tree);
  bool CompileStep(Task& task, std::vector<Task>& tasks);  // true when the node is done
  bool AddConstant(DBCalc const& node);                    // false when it is none
  bool CompileConstant(DBCalc const& node);
  std::uint32_t FindPlace(DBCalc const* operand);
  bool FindSlot(DBCalc const& variable, std::uint32_t& slot) const;
  void CompileBind();
  std::uint32_t Emit(Step step, std::uint32_t value = 0, std::size_t count = 0, DBBuiltin function = nullptr);
  void JumpToHere(std::uint32_t chain);

  std::vector<Instruction> mCode;
  std::vector<DBDataArg> mConstants;
  std::vector<DBFieldSpec> mFields;
  mutable std::vector<std::unique_ptr<DBField>> mDefinitions;
  std::vector<unistring> mNames;
  std::vector<HBSerialKey<5>> mFunctions;
  std::vector<DBPluginOpcode> mExternals;
  DBFileUser const* const mFileUser;
  std::uint16_t const mParameters;
  std::uint32_t mSlots = 0;
  std::vector<std::uint32_t>
      mVisible;  // slots of the variables where the next step is, by their stored numbers
  std::vector<DBCalc const*> mLastReads;  // of variables that the value around them replaces
};

}  // namespace Velmar
