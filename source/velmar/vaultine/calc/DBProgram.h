#pragma once

#include <memory>
#include <vector>

#include "DBCalc.h"
#include "DBField.h"
#include "vaultine/calc/DBBuiltins.h"

namespace Velmar {

class DBProgram;

// A function of the file that a program calls, and where the last solver found it.
struct DBCallee {
  HBSerialKey<5> key;
  mutable DBProgram* program = nullptr;
  mutable std::uint64_t binding = 0;
};

// A formula as it runs: steps one after the other, on registers. Those of a function begin with its
// parameters; variables and what is pending follow as they are needed, as on a stack whose height is always
// known. Each step names where its result goes and what it takes; a variable or constant is used where it is.
// Jumps pass over what is not evaluated. Constants are shared with the values that come from them, so a
// program belongs to one thread.
class DBProgram {
public:
  // `a` and `b` are places unless something else is said here. Steps marked with * change `a`, which is
  // pending, and move it to the target.
  enum Step : std::uint8_t {
    kReturn,
    kMove,  // nobody reads `a` again before it changes
    kCopy,
    kField,      // b: which; flags: FieldFlags
    kScoped,     // b: which name
    kCall,       // a: the first of `count` arguments, which lie side by side; b: which function
    kCallLast,   // the same; its result is the caller's
    kExternal,   // the same
    kFunction,   // of the engine, by its pointer; a, count: the same; flags: FunctionFlags
    kOfNumbers,  // a function that is called with two numbers by its pointer; count: the operator
    kGet,        // b: the selector
    kJump,       // target: where to, as in all steps that jump
    kJumpIfFalse,
    kChoose,  // count: how many results; as many jumps follow, and one for none of them
    kAnd,     // target: behind the second operand, which may not matter; `a` becomes a boolean
    kOr,
    kEndAnd,
    kEndOr,
    kXor,
    kNot,
    // count: the operator; flags: OperandFlags
    kAdd,
    kSubtract,
    kMultiply,
    kModulo,  // also as kOfNumbers
    kOperator,
    kCompare,           // flags: also for which order it is true
    kJumpUnless,        // the same
    kAssignScoped,      // *; the repetition lies behind `a`; b: which name
    kScopedRepetition,  // a: the repetition; b: which name
    kBeginLoop,         // a: the first of the variables that each pass fills; count: how many
    kLoopBack,
    kEndLoop,
    kBeginPrecision,
    kEndPrecision,  // *
    kBeginRecursion,
    kEndRecursion,
    kBeginError,         // keeps the error so far aside
    kEndError,           // *
    kEndValid,           // *
    kEvaluate,           // *
    kGetField,           // *
    kGetRepetition,      // *; the repetition lies behind `a`
    kExtend,             // *
    kIsValidExpression,  // *
  };
  enum FunctionFlags : std::uint8_t {
    kHasResult = 1,  // also when every field that was read is empty
    kReadsSelf = 2,
  };
  enum FieldFlags : std::uint8_t {
    kIsReference = 1,  // the field itself, without its value
    kIsOperand = 2,    // its value alone
  };
  // An operand that nobody reads again: a text can grow where it is.
  enum OperandFlags : std::uint8_t {
    kTakesFirst = 1,
    kTakesSecond = 2,
    kIsAlone = 4,  // the first one
    kIfLess = 8,
    kIfEqual = 16,
    kIfGreater = 32,
  };
  struct Instruction {
    Step step;
    std::uint8_t flags;
    std::uint16_t count;
    std::uint32_t target;
    std::uint32_t a;
    std::uint32_t b;
    union {
      DBBuiltin function;
      DBNumberFunction ofNumbers;
    };
  };

  // Of a function, with so many parameters as its first variables. Dates and numbers in texts are the file's.
  explicit DBProgram(DBCalc const& tree, DBFileUser const* fileUser = nullptr, std::uint16_t parameters = 0)
      : mFileUser(fileUser), mParameters(parameters) {
    for (std::uint16_t i = 0; i < parameters; ++i) mVisible.push_back(i);
    Compile(tree);
  }
  // Null for damaged bytes.
  static std::shared_ptr<DBProgram> Read(SwapIStream& stream, DBFileUser const* fileUser = nullptr,
                                         std::uint16_t parameters = 0);

  std::uint16_t CountParameters() const noexcept { return mParameters; }
  std::uint32_t CountRegisters() const noexcept { return mRegisters; }
  // A place is a register, or with this bit a constant.
  static constexpr std::uint32_t kConstant = 0x80000000;

  Instruction const* GetStart() const noexcept { return mCode.data(); }
  DBDataArg const* GetConstants() const noexcept { return mConstants.data(); }
  DBFieldSpec const& GetField(std::uint32_t index) const noexcept { return mFields[index]; }
  // Its definition, looked up once for as long as the schema stays and its file is open. Programs keep no other file open: whoever
  // runs this one has it among his `files` until he is done.
  using OtherFiles = std::vector<std::shared_ptr<DBFileUser const>>;
  DBField const& GetDefinition(std::uint32_t index, OtherFiles& files) const;
  unistring const& GetName(std::uint32_t index) const noexcept { return mNames[index]; }
  DBCallee const& GetFunction(std::uint32_t index) const noexcept { return mFunctions[index]; }
  DBPluginOpcode const& GetExternal(std::uint32_t index) const noexcept { return mExternals[index]; }

private:
  struct Task;
  void Compile(DBCalc const& tree);
  bool CompileStep(Task& task, std::vector<Task>& tasks);  // true when the node is done
  bool CompileOperator(Task& task, std::vector<Task>& tasks);
  bool CompileFunction(Task& task, std::vector<Task>& tasks);
  bool CompileLet(Task& task, std::vector<Task>& tasks);
  bool CompileWhile(Task& task, std::vector<Task>& tasks);
  bool CompileAssignment(Task& task, std::vector<Task>& tasks);
  bool Go(Task& task, std::vector<Task>& tasks, std::uint32_t operand, std::uint32_t target,
          bool isReference = false);
  bool GoToOperand(Task& task, std::vector<Task>& tasks, std::uint32_t operand, std::uint32_t target);
  bool GoToDefinition(Task& task, std::vector<Task>& tasks, std::uint32_t operand, std::uint32_t variable);
  void EndDefinition(Task& task);
  bool AddConstant(DBCalc const& node);  // false when it is none
  bool FindPlace(DBCalc const* operand, std::uint32_t& place, std::uint8_t& flags, std::uint8_t taken);
  bool FindVariable(DBCalc const& variable, std::uint32_t& place) const;
  Instruction& Emit(Step step, std::uint32_t target = 0, std::uint32_t a = 0, std::uint32_t b = 0,
                    std::size_t count = 0);
  std::uint32_t EmitJump(Step step, std::uint32_t target, std::uint32_t a = 0);
  std::uint32_t EmitJumpIfFalse(DBCalc const* condition, std::uint32_t place);
  void JumpToHere(std::uint32_t chain);

  std::vector<Instruction> mCode;
  std::vector<DBDataArg> mConstants;
  std::vector<DBFieldSpec> mFields;
  struct Definition {
    std::unique_ptr<DBField> field;
    bool isOwn = false;                         // of the program's own file
    std::weak_ptr<DBFileUser const> otherFile;  // else
  };
  mutable std::vector<Definition> mDefinitions;
  mutable std::uint32_t mSchemaVersion = 0;
  std::vector<unistring> mNames;
  std::vector<DBCallee> mFunctions;
  std::vector<DBPluginOpcode> mExternals;
  DBFileUser const* const mFileUser;
  std::uint16_t const mParameters;
  std::uint32_t mRegisters = 0;
  std::vector<std::uint32_t>
      mVisible;  // registers of the variables where the next step is, by their stored numbers
  std::vector<DBCalc const*> mLastReads;  // of variables that the value around them replaces
};

}  // namespace Velmar
