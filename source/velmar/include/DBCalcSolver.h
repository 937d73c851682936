#pragma once

#include <deque>
#include <memory>
#include <vector>

#include "DBDataArg.h"
#include "DBExpressionEnv.h"

namespace Velmar {

class DBFunctionCatalog;
class DBProgram;
struct DBArguments;
struct DBCallee;
struct DBPluginOpcode;

// Evaluates formulas. What is pending is kept in registers of its own: neither deep formulas nor functions
// that call themselves use the thread's stack. Made once and used for many formulas, by one thread at a time.
//
// The first error stays, and a value still comes out. 7 (too many calls or passes, or the stack), 2 and 1224
// end the evaluation; 101, a missing record, gives way to any other and is none at the end.
class VELMAR_EXPORT DBCalcSolver {
public:
  explicit DBCalcSolver(DBFileUser const* fileUser);
  ~DBCalcSolver();
  DBCalcSolver(DBCalcSolver const&) = delete;
  DBCalcSolver& operator=(DBCalcSolver const&) = delete;

  struct Options {
    std::uint16_t readOptions = 0xFFFF;  // for the cursor
    bool alwaysEvaluate = true;          // otherwise the result is empty when all fields that were read are
    bool hasMoreRepetitions = false;     // in: look for them; out: a field that was read has a further one
  };
  DBError Solve(DBProgram& program, DBExpressionEnv const& env, DBDataArg& result, Options& options);

  static constexpr std::uint32_t kMaxCalls = 50000;  // unless SetRecursion says otherwise

private:
  // Whoever called a function, and waits for it.
  struct Frame {
    DBProgram const* program;
    void const* next;         // instruction
    std::uint32_t registers;  // where they begin
    std::uint32_t target;     // for the result
  };
  struct Function {
    HBSerialKey<5> key;
    std::shared_ptr<DBProgram> program;
  };

  bool Run(DBProgram const& formula, DBExpressionEnv const& env, Options const& options);
  void ForgetNesting();
  void ForgetFunctions();
  void Merge(DBError const& error);
  bool IsFatal() const noexcept {
    return mError == kErrorTooDeep || mError == kErrorOutOfMemory || mError == kErrorNoExpression;
  }
  DBProgram* FindFunction(DBCallee const& callee);
  void ReadField(DBDataArg& value, DBProgram const& program, void const* instruction,
                 DBExpressionEnv const& env, Options const& options);
  void TakeValue(DBDataArg& value, DBField const& field);
  void EndReading(DBDataArg& value, DBFieldSpec const& spec, DBField const& field, DBError const& error);
  void ReadRepetition(DBDataArg& value, std::int32_t repetition, DBExpressionEnv const& env,
                      Options const& options, bool extends);
  DBFieldSpec const* KeepReference(DBFieldSpec const& field);
  void ReadScoped(DBDataArg& value, unistring const& name);
  void AssignScoped(unistring const& name, DBDataArg const& value, DBDataArg const& repetition);
  unistring MakeVariableKey(unistring const& name, DBDataArg const& repetition) const;
  void CallExternal(DBPluginOpcode const& id, DBDataArg* arguments, std::uint32_t count,
                    DBExpressionEnv const& env);
  void EvaluateText(DBDataArg& value, DBExpressionEnv const& env, Options const& options, bool isFieldName);
  bool IsValidExpression(DBDataArg const& value, DBExpressionEnv const& env);
  void CallBuiltin(DBError (*function)(DBArguments const&), DBDataArg* arguments, std::uint32_t count,
                   DBExpressionEnv const& env);
  // Out of the way of the quick steps.
  [[gnu::noinline]] bool CalculateNumbers(std::uint8_t step, DBDataArg& target, DBDataArg const& a,
                                          DBDataArg const& b);
  [[gnu::noinline]] bool CallOfNumbers(void const* instruction, DBDataArg& target, DBDataArg const& a,
                                       DBDataArg const& b);
  [[gnu::noinline]] void CallOperator(void const* instruction, DBDataArg& target, DBDataArg const& a,
                                      DBDataArg const& b, DBExpressionEnv const& env);
  [[gnu::noinline]] bool Compare(void const* instruction, DBDataArg const& a, DBDataArg const& b,
                                 DBExpressionEnv const& env);

  DBFileUser const* const mFileUser;
  std::vector<DBDataArg> mRegisters;
  std::vector<Frame> mFrames;
  // In force, and those around it.
  int mPrecision = 0;
  std::uint32_t mLimit = 0;
  std::vector<int> mPrecisions;
  std::vector<std::uint32_t> mLimits;
  std::vector<std::uint32_t> mPasses;
  std::vector<DBError> mSavedErrors;
  std::vector<Function> mFunctions;
  std::vector<std::shared_ptr<DBFileUser const>> mOtherFiles;  // that the formula reads
  std::deque<DBFieldSpec> mReferences;                         // to fields that texts named
  DBData mFieldValue;                                          // the last that was read to calculate with it
  std::uint32_t mFunctionStamp = 0;
  std::uint64_t mBinding = 0;  // a new number whenever functions change, unlike that of any other solver
  std::uint32_t mCalls = 0;
  DBError mError;
  bool mIsUsual = true;    // the precision
  bool mIsNested = false;  // something was kept that the next formula must not find
  bool mFieldWasRead = false;
  bool mInputWasSeen = false;
  bool mHasMoreRepetitions = false;
};

}  // namespace Velmar
