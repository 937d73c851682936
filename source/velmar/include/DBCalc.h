#pragma once

#include <compare>
#include <cstdint>
#include <functional>
#include <memory>
#include <variant>
#include <vector>

#include "DBError.h"
#include "support/FixPt.h"
#include "support/QuadChar.h"
#include "support/Streams.h"
#include "support/Text.h"

namespace Velmar {

// A function that an application adds to formulas.
struct DBPluginOpcode {
  QuadChar plugin;
  std::int16_t function = 0;
  friend auto operator<=>(DBPluginOpcode const&, DBPluginOpcode const&) noexcept = default;
};

// A node of a formula's tree: an operator, a function or a form with its operands, or a constant or name
// without any. Their order is that of the text. Trees are made by the parser or read from the stored form,
// and are not evaluated themselves.
class VELMAR_EXPORT DBCalc {
public:
  // Those that have no text of their own, or one that is no name. Functions and their numbers stand in
  // DBOpcodes.cpp.
  enum Opcode : std::uint16_t {
    kDBEmptyOp = 0,
    kDBEofOp = 1,
    kDBErrorOp = 2,
    kDBSeparatorOp = 3,
    kDBLParenOp = 4,
    kDBRParenOp = 5,
    kDBLBraceOp = 6,
    kDBRBraceOp = 7,
    kDBSymbolOp = 11,
    kDBWhiteSpaceOp = 12,
    kDBCCmmtOp = 13,
    kDBCmmtOp = 14,
    kDBNumData = 16,
    kDBBoolData = 17,
    kDBDateTimeData = 18,
    kDBStringData = 19,
    kDBKeyData = 20,
    kDBPluginOpData = 21,
    kDBFieldOp = 22,
    kDBFieldRefOp = 23,
    kDBVarOp = 24,
    kDBListOp = 25,
    kDBScopedVarOp = 26,
    kDBFncCallOp = 27,
    kDBTailCallOp = 28,
    kDBPluginOp = 29,
    kNotOp = 30,
    kAndOp = 31,
    kOrOp = 32,
    kXorOp = 33,
    kTrueOp = 34,
    kFalseOp = 35,
    kDBParagraphOp = 36,
    kDBAddOp = 37,
    kDBSubOp = 38,
    kDBMultOp = 39,
    kDBDivideOp = 40,
    kDBPowerOp = 41,
    kModOp = 43,
    kDBNegateOp = 44,
    kSetPrecisionOp = 61,
    kGetAsBooleanOp = 62,
    kSetRecursionOp = 64,
    kDBIsLessThanOp = 65,
    kDBIsLessThanOrEqlOp = 66,
    kDBIsSingleCharLessThanOrEqlOp = 67,
    kDBIsEqualOp = 68,
    kDBIsNotEqualOp = 69,
    kDBIsSingleCharNotEqualOp = 70,
    kDBIsGrtrThanOrEqlOp = 71,
    kDBIsSingleCharGrtrThanOrEqlOp = 72,
    kDBIsGrtrThanOp = 73,
    kEvaluationErrorOp = 74,
    kIfOp = 75,
    kCaseOp = 76,
    kChooseOp = 77,
    kIsEmptyOp = 78,
    kIsValidOp = 79,
    kDBConcatOp = 80,
    kSubstituteOp = 99,
    kGetAsNumberOp = 104,
    kGetSummaryOp = 134,
    kExtendOp = 136,
    kGetRepetitionOp = 137,
    kLastOp = 138,
    kGetNthRecordOp = 139,
    kGetOp = 155,
    kDBGetParameterOp = 156,
    kEvaluateOp = 220,
    kGetFieldOp = 221,
    kIsValidExpressionOp = 222,
    kLetOp = 223,
    kLookupOp = 224,
    kLookupNextOp = 225,
    kDBSetVariableOp = 227,
    kDBGetVarRepOp = 228,
    kFirstSelector = 1000,
    kWhileOp = 2000,
    kJsonSetElementOp = 2307,
    kSelfOp = 2900,
    kGetFieldNameOp = 3201,
  };
  // How a field reference was written, so that it can be shown again.
  enum FieldNameFormat : std::uint8_t { kBracketedField = 1, kBracketedTable = 2, kWithTable = 4 };
  struct FieldReference {
    DBFieldSpec field;
    std::uint8_t format = 0;
    friend bool operator==(FieldReference const&, FieldReference const&) noexcept = default;
  };
  struct Symbol {
    unistring name;
    bool isBracketed = false;
    friend bool operator==(Symbol const&, Symbol const&) noexcept = default;
  };
  struct Number {
    FixPt value;
    std::uint16_t format = 0;  // FixPt::FormatOptions
    friend bool operator==(Number const& a, Number const& b) noexcept { return a.value == b.value; }
  };
  // A number for: a local variable; the selector of Get; the first variables of While; whether Evaluate is to
  // give a field itself.
  using Content = std::variant<std::monostate, std::uint16_t, Number, unistring, Symbol, FieldReference,
                               HBSerialKey<5>, DBPluginOpcode>;
  using Ptr = std::unique_ptr<DBCalc>;
  static constexpr std::size_t kMaxArguments = 1000;

  explicit DBCalc(std::uint16_t opcode, Content content = {})
      : mOpcode(opcode), mContent(std::move(content)) {}
  template <class... Operands>
  static Ptr Make(std::uint16_t opcode, Operands&&... operands) {
    Ptr node = std::make_unique<DBCalc>(opcode);
    node->mOperands.reserve(sizeof...(operands));
    (node->mOperands.push_back(std::forward<Operands>(operands)), ...);
    return node;
  }
  ~DBCalc();
  DBCalc(DBCalc const&) = delete;
  DBCalc& operator=(DBCalc const&) = delete;
  Ptr DeepCopy() const;
  friend bool operator==(DBCalc const& a, DBCalc const& b);

  std::uint16_t GetOpcode() const noexcept { return mOpcode; }
  Content const& GetContent() const noexcept { return mContent; }
  void SetContent(Content content) { mContent = std::move(content); }
  template <class T>
  T const& Get() const {
    return std::get<T>(mContent);
  }
  std::vector<Ptr> const& GetOperands() const noexcept { return mOperands; }
  std::vector<Ptr>& GetOperands() noexcept { return mOperands; }
  void Add(Ptr operand) { mOperands.push_back(std::move(operand)); }

  // Visits the whole tree, operands after their node, while the function answers true.
  bool ForEach(std::function<bool(DBCalc const&)> const& visit) const;
  void GetAllFields(DBUniqueFieldSpecList& fields) const;

  // To be called on the whole tree before it is stored: marks the calls that end the formula, and the fields
  // that a function wants themselves and not their value.
  void Optimize();

  // The form that is stored and evaluated; see DBPolish.cpp.
  DBError WriteAsPolish(SwapOStream& stream) const;
  static Ptr ReadAsPolish(SwapIStream& stream);      // null for damaged bytes
  DBError WriteConstant(SwapOStream& stream) const;  // a token of the text
  static void WriteOpcode(SwapOStream& stream, std::uint16_t opcode);
  static std::uint16_t ReadOpcode(SwapIStream& stream);  // kDBEofOp at the end

  static unistring GetEnglishNameOfDBOpcode(std::uint16_t opcode);
  // Whose first draw decides what Random gives from then on.
  static void SetRandSeed(std::int64_t seed) noexcept;
  static double DrawRandom() noexcept;

private:
  void WriteContent(SwapOStream& stream) const;
  bool ReadContent(SwapIStream& stream);

  std::uint16_t mOpcode;
  Content mContent;
  std::vector<Ptr> mOperands;
};

VELMAR_EXPORT std::uint64_t GetRandSeed() noexcept;

}  // namespace Velmar
