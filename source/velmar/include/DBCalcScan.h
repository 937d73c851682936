#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <vector>

#include "DBCalc.h"
#include "DBCalcFormula.h"
#include "DBExpressionEnv.h"
#include "support/Locale.h"

namespace Velmar {

class DBTableAliasCatalog;
class DBVarMap;

// The functions that a file defines, by name and without regard to letter case.
class VELMAR_EXPORT DBFunctionNames {
public:
  struct Function {
    HBSerialKey<5> key;
    std::uint16_t arity = 0;
  };
  void AddFunction(unistring const& name, HBSerialKey<5> const& key, std::uint16_t arity) {
    mFunctions[Fold(name)] = {name, {key, arity}};
  }
  void RemoveFunction(HBAbstractKey const& key);
  Function const* Find(unistring const& name) const;
  unistring FindName(HBAbstractKey const& key) const;  // empty when there is none
  bool FindArity(HBAbstractKey const& key, std::uint16_t& arity) const;

private:
  static unistring Fold(unistring const& name);
  std::map<unistring, std::pair<unistring, Function>> mFunctions;
};

// Names of another file in a formula that is scanned for this one. Each rewrites a copy of the name before it
// is looked up.
class VELMAR_EXPORT DBTableFieldNameRemap {
public:
  virtual ~DBTableFieldNameRemap() = default;
  virtual void RemapTableName(unistring& name) const = 0;
  virtual void RemapFieldName(HBSerialKey<5> const& table, unistring& name) const = 0;
};

// Reads the text of a formula token by token, and finds out what its names stand for.
class VELMAR_EXPORT DBCalcScan {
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
  void SetOptions(unsigned options) noexcept { mOptions = options; }  // of DBCalcFormula
  unsigned GetOptions() const noexcept { return mOptions; }
  void SetIgnorePrivileges(bool ignore) noexcept { mIgnorePrivileges = ignore; }

  // The stored form of a text: its tokens, with fields and functions by their keys; see DBCalcTokens.cpp.
  DBError Tokenize(SwapOStream& tokens, Text const& text, HBSerialKey<5> const& context);
  DBError UnTokenize(Text& text, SwapIStream& tokens) const;
  static bool UsesField(SwapIStream& tokens, std::vector<HBSerialKey<5>> const& tables,
                        HBSerialKey<5> const& field);
  unistring GetQualifiedFieldName(DBFieldSpec const& field, std::uint8_t format) const;
  // Names a field whatever it is called.
  static unistring MakeFieldReferenceKeys(HBSerialKey<5> const& table, HBSerialKey<5> const& field);

  // --- Names that can stand in a formula without "${" and "}" ---
  static bool IsIdentifierChar(char16_t c) noexcept;
  static bool IsWhitespace(char16_t c) noexcept;
  static bool IsValidName(unistring const& name, bool allowColon);
  bool ValidateName(unistring const& name, bool allowColon) const {
    return IsValidName(name, allowColon) && !HasZeroArgFunctionName(name);
  }
  static bool ValidFieldName(DBTableAliasCatalog& names, unistring const& name);
  static bool ValidTableName(DBTableAliasCatalog& names, unistring const& name);
  bool HasZeroArgFunctionName(unistring const& name) const;
  static bool IsBuiltinFunctionName(unistring const& name);
  static void QuoteName(unistring& name) { name = u"${" + name + u"}"; }

  // --- Variables within other texts, such as "Dear $name" ---
  static bool IsVariable(Text const& text, std::uint32_t position, std::uint32_t& length);
  static bool ContainsVariables(Text const& text);
  static bool ExpandVariables(Text& text, DBVarMap const& globals, DBVarMap const& locals);

  // --- Functions that applications add. 1210: it is there already; 14: impossible bounds; 1208: there is
  // none ---
  using Callback = short (*)(short functionId, DBExpressionEnv const& env, DBDataVect const& arguments,
                             DBData& result);
  struct ExternalFunction {
    DBPluginOpcode id;
    unistring name;
    unistring prototype;
    unistring description;
    short minArgs = 0;
    short maxArgs = 0;  // below 0: no limit
    std::uint32_t flags = 0;
    Callback callback = nullptr;
  };
  static DBError RegisterExternalFunction(QuadChar const& pluginId, short functionId, unistring const& name,
                                          unistring const& prototype, unistring const& description,
                                          short minArgs, short maxArgs, std::uint32_t flags,
                                          Callback callback);
  static DBError UnRegisterExternalFunction(QuadChar const& pluginId, short functionId);
  static bool FindExternalFunction(DBPluginOpcode const& id, ExternalFunction& function);
  static std::vector<ExternalFunction> GetExternalFunctionsForPlugin_Extended(QuadChar const& pluginId);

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
  bool GetBareName(unistring const& name, Token& token);
  void GetFieldReference(unistring const& word, bool isBracketed, Token& token);
  unistring GetIdentifierName(Token& token);
  int FindTable(unistring name, HBSerialKey<5>& table) const;
  int FindField(HBSerialKey<5> const& table, unistring name, std::uint8_t format, Token& token) const;
  bool MayUseUnrelated(DBFieldSpec const& field) const;
  bool FindVariable(unistring const& name, Token& token) const;
  bool IsVariableWord(unistring const& name) const;
  std::size_t FindWordOperator(std::u16string_view text) const;
  void Save(Token const& token);
  void SaveText(std::uint16_t kind, std::u16string_view text);

  Locale mLocale;
  DBTableAliasCatalog* mNames;
  DBFunctionNames mFunctions;
  DBTableFieldNameRemap const* mRemap = nullptr;
  unsigned mOptions = 0;
  bool mIgnorePrivileges = false;
  std::u16string_view mText;
  std::uint32_t mPosition = 0;
  std::uint32_t mWordsEnd = 0;  // of the last row of words, perhaps with operators in it
  HBSerialKey<5> mContext = KUnknown;
  SwapOStream* mTokens = nullptr;
};

}  // namespace Velmar
