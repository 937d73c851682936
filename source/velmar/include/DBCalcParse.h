#pragma once

#include "DBCalcScan.h"

namespace Velmar {

// Makes the tree of a formula. From the loosest binding to the tightest: Or and Xor; And; comparisons; &; +
// and -; * and /; ^; Not, + and - in front of a value. All operators of one line go from left to right: 2^3^2
// is 64.
class VELMAR_EXPORT DBCalcParse : public DBCalcScan {
public:
  using DBCalcScan::DBCalcScan;

  // A failed parse gives no tree, and an error that carries a DBScanError. `tokens` gets the text in its
  // stored form.
  DBError DoParse(DBCalc::Ptr& tree, Text const& text, HBSerialKey<5> const& context,
                  Variables* variables = nullptr, SwapOStream* tokens = nullptr);

private:
  using Ptr = DBCalc::Ptr;

  DBError ParseOnce(Ptr& tree, Text const& text, HBSerialKey<5> const& context, Variables& variables,
                    SwapOStream* tokens);
  std::uint16_t Peek();
  Token Take();
  bool Expect(std::uint16_t opcode);
  void CloseArgument(std::uint16_t opcode);  // a separator or closing bracket must follow
  Ptr Fail(int code);
  Ptr Fail(int code, std::uint32_t begin, std::uint32_t end);
  bool HasFailed() const noexcept { return mError != 0; }

  Ptr ParseExpr(int level = 0);
  Ptr ParseUnary();
  Ptr ParsePrimary();
  Ptr ParseRepetition(Ptr reference);
  Ptr ParseArguments(std::uint16_t opcode);
  Ptr ParseIf();
  Ptr ParseCase();
  Ptr ParseChoose();
  Ptr ParseGet();
  Ptr ParseEvaluate();
  Ptr ParseLet();
  Ptr ParseWhile();
  void ParseDefinitions(DBCalc& node, std::size_t scopeStart);
  Ptr ParseDefinition(std::size_t scopeStart, bool isInList);
  Ptr ParseVariableArguments(std::uint16_t opcode);
  Ptr ParseAggregate(std::uint16_t opcode);
  Ptr ParseLists(std::uint16_t opcode);
  Ptr ParseFieldAndArgument(std::uint16_t opcode);
  Ptr ParseCustomCall(Ptr call);
  Ptr ParsePluginCall(Ptr call);
  static bool IsFieldLike(DBCalc const& node) noexcept;
  bool IsSummaryField(DBCalc const& node) const;

  Token mPending;
  bool mHasPending = false;
  int mError = 0;
  std::uint32_t mErrorBegin = 0;
  std::uint32_t mErrorEnd = 0;
  std::uint32_t mEnd = 0;  // of the last token taken
};

}  // namespace Velmar
