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
struct DBPluginOpcode;

// Evaluates formulas. What is pending is kept on stacks of its own: neither deep formulas nor functions that
// call themselves use the thread's stack. Made once and used for many formulas, by one thread at a time.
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
  struct Frame {
    DBProgram const* program;
    void const* next;  // instruction
    std::uint32_t variables;
  };
  struct Function {
    HBSerialKey<5> key;
    std::shared_ptr<DBProgram> program;
  };

  void Run(DBExpressionEnv const& env, Options& options);
  void Merge(DBError const& error);
  bool IsFatal() const noexcept { return mError == 7 || mError == 2 || mError == 1224; }
  DBDataArg& Top() noexcept { return mValues.back(); }
  DBDataArg Pop();
  DBProgram* FindFunction(HBSerialKey<5> const& key);
  void ReadField(DBProgram const& program, std::uint32_t index, DBExpressionEnv const& env, Options& options, bool isReference);
  void ReadRepetition(DBExpressionEnv const& env, Options& options, bool extends);
  void ReadScoped(unistring const& name);
  void AssignScoped(unistring const& name, DBDataArg const& repetition);
  unistring MakeVariableKey(unistring const& name, DBDataArg const& repetition) const;
  void CallExternal(DBPluginOpcode const& id, std::uint32_t count, DBExpressionEnv const& env);
  void EvaluateText(DBExpressionEnv const& env, Options& options, bool isFieldName);
  bool IsValidExpression(DBExpressionEnv const& env);
  void CallBuiltin(DBError (*function)(DBArguments const&), std::uint32_t count, DBExpressionEnv const& env,
                   bool isReversed);

  DBFileUser const* const mFileUser;
  std::vector<DBDataArg> mValues;
  std::vector<DBDataArg> mVariables;
  std::vector<Frame> mFrames;
  std::vector<int> mPrecisions;
  std::vector<std::uint32_t> mLimits;
  std::vector<std::uint32_t> mPasses;
  std::vector<DBError> mSavedErrors;
  std::vector<Function> mFunctions;
  std::deque<DBFieldSpec> mReferences;  // to fields that texts named
  std::uint32_t mFunctionStamp = 0;
  std::uint32_t mCalls = 0;
  DBError mError;
  bool mFieldWasRead = false;
  bool mInputWasSeen = false;
  bool mHasMoreRepetitions = false;
};

}  // namespace Velmar
