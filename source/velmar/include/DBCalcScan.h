#pragma once

#include <cstdint>
#include <string_view>
#include <vector>

#include "DBCalc.h"
#include "DBCalcFormula.h"
#include "DBCalcNames.h"
#include "DBExternalFunctions.h"
#include "support/Locale.h"

namespace Velmar {

class DBTableAliasCatalog;

// Receives the text of a formula piece by piece, with what each stands for. A null node: a piece that says
// all by its opcode. Nodes go with the call.
class VELMAR_EXPORT DBUnTokenizeFunctor {
public:
  virtual ~DBUnTokenizeFunctor() = default;
  virtual void operator()(std::uint16_t opcode, unistring const& text, DBFieldSpec const& field) = 0;
  virtual void operator()(std::uint16_t opcode, unistring const& text, DBCalc const* node) = 0;
};

// Reads the text of a formula token by token, and finds out what its names stand for.
class VELMAR_EXPORT DBCalcScan : public DBCalcNames, public DBExternalFunctions {
public:
  // The variables of Let, While and functions around the text, the innermost last. Their places are their
  // numbers.
  using Variables = std::vector<unistring>;
  struct Token {
    std::uint16_t opcode = DBCalc::kDBErrorOp;
    DBCalc::Ptr node;
    int error = 0;
    std::uint32_t begin = 0;
    std::uint32_t end = 0;
  };

  DBCalcScan(Locale const& locale, DBTableAliasCatalog* names);
  DBCalcScan(DBCalcScan const&) = delete;
  DBCalcScan& operator=(DBCalcScan const&) = delete;

  Locale const& GetLocale() const noexcept { return mLocale; }
  DBTableAliasCatalog* GetTableAliasCatalog() const noexcept { return mNames; }
  DBFunctionNames& GetCustomFunctions() noexcept { return mFunctions; }
  void SetTableFieldNameRemap(DBTableFieldNameRemap const* remap) noexcept { mRemap = remap; }
  void SetFunctionNameRemap(DBFunctionNameRemap const* remap) noexcept { mFunctionRemap = remap; }
  void SetOptions(unsigned options) noexcept { mOptions = options; }  // of DBCalcFormula
  unsigned GetOptions() const noexcept { return mOptions; }
  void SetIgnorePrivileges(bool ignore);  // ahead of what is added to the custom functions
  void SetContext(HBSerialKey<5> const& table) noexcept { mContext = table; }  // of the formula to be shown
  // Functions of several plug-ins may have one name, and a text doesn't tell which one it means. It is the one that the formula has
  // called until now.
  void SetFormerFormula(std::string_view polish);

  // The stored form of a text: its tokens, with fields and functions by their keys; see DBCalcTokens.cpp.
  // The text need not be a formula: names that nobody knows are kept. 1200: it has no such form.
  DBError Tokenize(SwapOStream& tokens, Text const& text, HBSerialKey<5> const& context);
  // With the names of today. A function's body needs its parameters, whose names hide others.
  DBError UnTokenize(Text& text, SwapIStream& tokens, Variables const& parameters = {}) const;
  DBError UnTokenizeToFunctor(SwapIStream& tokens, DBUnTokenizeFunctor& functor,
                              Variables const& parameters = {}) const;
  static bool UsesField(SwapIStream& tokens, std::vector<HBSerialKey<5>> const& tables,
                        HBSerialKey<5> const& field);
  unistring GetQualifiedFieldName(DBFieldSpec const& field, std::uint8_t format) const;
  // Names a field whatever it is called.
  static unistring MakeFieldReferenceKeys(HBSerialKey<5> const& table, HBSerialKey<5> const& field);

  bool ValidateName(unistring const& name, bool allowColon) const {
    return IsValidName(name, allowColon) && !HasZeroArgFunctionName(name);
  }
  bool HasZeroArgFunctionName(unistring const& name) const;

  static void Setup();  // of the names of functions, in the user's language
  static void UnSetup();

protected:
  void Begin(Text const& text, HBSerialKey<5> const& context, Variables& variables, SwapOStream* tokens);
  Token ScanToken();
  std::uint32_t SkipBack(std::uint32_t position) const noexcept;  // over white space
  std::u16string_view GetFormula() const noexcept { return mText; }

  bool mResolvesSymbols = true;  // otherwise every word is a symbol: the name of a new variable
  bool mExpectsSelector = false;
  std::uint16_t mFunction = 0;  // whose arguments are read
  Variables* mVariables = nullptr;

private:
  char16_t At(std::uint32_t position) const noexcept { return position < mText.size() ? mText[position] : 0; }
  char16_t Folded(std::uint32_t position) const noexcept { return Unicode::ConvertToASCII(At(position)); }
  bool SkipTill(char16_t c) noexcept;
  void SkipWhite();
  bool SkipComment(Token& token);
  bool GetPunct(Token& token);
  bool GetLiteralString(Token& token);
  bool GetNumber(Token& token);
  bool GetFieldFromKeys(Token& token);
  bool GetBracketedName(unistring& name, Token& token);
  bool GetBracketedReference(Token& token);
  void GetWord(Token& token);
  void GetCall(unistring const& name, Token& token);
  bool GetCustomCall(unistring const& name, Token& token);
  bool GetExternalCall(unistring const& name, bool isBare, Token& token);
  bool GetBareName(unistring const& name, Token& token);
  void KeepUnknownName(std::uint32_t begin, Token& token);
  void GetFieldReference(unistring const& word, bool isBracketed, Token& token);
  unistring GetIdentifierName(Token& token);
  int FindTable(unistring name, HBSerialKey<5>& table) const;
  int FindField(HBSerialKey<5> const& table, unistring name, std::uint8_t format, Token& token) const;
  bool MayUseUnrelated(DBFieldSpec const& field) const;
  bool FindVariable(unistring const& name, Token& token) const;
  bool IsVariableWord(unistring const& name) const;
  std::size_t FindWordOperator(std::u16string_view text) const;
  void Save(Token const& token);
  unistring ShowToken(std::uint16_t opcode, DBCalc const* node) const;
  void SaveText(std::uint16_t kind, std::u16string_view text);

  Locale mLocale;
  DBTableAliasCatalog* mNames;
  DBFunctionNames mFunctions;
  DBTableFieldNameRemap const* mRemap = nullptr;
  DBFunctionNameRemap const* mFunctionRemap = nullptr;
  std::vector<DBPluginOpcode> mFormerCalls;
  unsigned mOptions = 0;
  bool mIgnorePrivileges = false;
  bool mKeepsUnknownNames = false;
  std::u16string_view mText;
  std::uint32_t mPosition = 0;
  std::uint32_t mWordsEnd = 0;  // of the last row of words, perhaps with operators in it
  HBSerialKey<5> mContext = KUnknown;
  SwapOStream* mTokens = nullptr;
};

}  // namespace Velmar
