#include "DBCalcScan.h"
#include "DBField.h"
#include "DBFieldCatalog.h"
#include "DBFileUser.h"
#include "DBResource.h"
#include "DBTableAlias.h"
#include "vaultine/calc/DBFormulas.h"
#include "vaultine/calc/DBFunctionTable.h"
#include "vaultine/calc/DBLetVarHelper.h"
#include "vaultine/calc/DBStoredValue.h"
#include "vaultine/frame/ResourceKeys.h"

namespace Velmar {

// The text of a formula is stored as its tokens, one after the other, white space and comments too. Most are
// their opcode alone, as in DBPolish.cpp. The others:
//   0C, 0D, 0E   white space, the inside of a comment of either kind: a text constant
//   0B           a variable's name and whether it stood in brackets
//   10, 13       a constant; numbers with their format in 2 bytes
//   16, 1A       a field, and a variable with "$", in their polish form
//   1B           a custom function: its key constant
//   1D           a function of an application: 00 00 and its identity
//   9C           the selector of Get, less 1000, in 1 byte
// Names are therefore always those of today.

namespace {
enum Placeholder : std::uint32_t {
  kHidden = 55,
  kTableGone = 59,
  kFieldGone = 60,
  kUnknownName = 62,
  kHiddenFunction = 102
};

// The next token; false at the end. Without a node when its bytes are damaged.
bool ReadToken(SwapIStream& stream, std::uint16_t& opcode, DBCalc::Ptr& node) {
  node.reset();
  if (stream.Peek() < 0) return false;
  opcode = DBCalc::ReadOpcode(stream);
  auto const readNode = [&](std::uint16_t kind) {
    node = DBCalc::ReadAsPolish(stream);
    if (node && node->GetOpcode() != kind) node.reset();
  };
  switch (opcode) {
    case DBCalc::kDBSymbolOp:
    case DBCalc::kDBStringData:
    case DBCalc::kDBFieldOp:
    case DBCalc::kDBFieldRefOp:
    case DBCalc::kDBScopedVarOp:
      stream.PutBack();
      readNode(opcode);
      break;
    case DBCalc::kDBNumData:
    case DBCalc::kDBBoolData:
      stream.PutBack();
      readNode(opcode);
      if (node) {
        node->SetContent(DBCalc::Number{node->Get<DBCalc::Number>().value, stream.Get<std::uint16_t>()});
      }
      break;
    case DBCalc::kDBWhiteSpaceOp:
    case DBCalc::kDBCCmmtOp:
    case DBCalc::kDBCmmtOp:
      readNode(DBCalc::kDBStringData);
      break;
    case DBCalc::kDBFncCallOp:
      readNode(DBCalc::kDBKeyData);
      break;
    case DBCalc::kDBPluginOp:
      stream.Skip(2);
      readNode(DBCalc::kDBPluginOpData);
      break;
    case DBCalc::kDBGetParameterOp:
      opcode = static_cast<std::uint16_t>(DBCalc::kFirstSelector + stream.GetByte());
      break;
    default:
      break;
  }
  return true;
}

bool IsBetweenTokens(std::uint16_t opcode) {
  return opcode >= DBCalc::kDBWhiteSpaceOp && opcode <= DBCalc::kDBCmmtOp;
}

// Whether a token is nothing without its node.
bool NeedsNode(std::uint16_t opcode) {
  return (opcode >= DBCalc::kDBSymbolOp && opcode <= DBCalc::kDBCmmtOp) ||
         (opcode >= DBCalc::kDBNumData && opcode <= DBCalc::kDBBoolData) || opcode == DBCalc::kDBStringData ||
         opcode == DBCalc::kDBFieldOp || opcode == DBCalc::kDBFieldRefOp || opcode == DBCalc::kDBScopedVarOp;
}

}  // namespace

// --- Writing -----------------------------------------------------------------------------------------------

void DBCalcScan::SaveText(std::uint16_t kind, std::u16string_view text) {
  mTokens->Put(static_cast<std::uint8_t>(kind))
      .Put(static_cast<std::uint8_t>(DBCalc::kDBStringData))
      .Put(TextBuffer(text));
}

void DBCalcScan::Save(Token const& token) {
  switch (token.opcode) {
    case DBCalc::kDBVarOp: {
      bool const isBracketed = token.begin > 0 && Folded(token.begin - 1) == u'{';
      DBCalc const symbol(
          DBCalc::kDBSymbolOp,
          DBCalc::Symbol{unistring(mText.substr(token.begin, token.end - token.begin - isBracketed)),
                         isBracketed});
      static_cast<void>(symbol.WriteAsPolish(*mTokens));
      break;
    }
    case DBCalc::kDBSymbolOp:
    case DBCalc::kDBScopedVarOp:
    case DBCalc::kDBFieldOp:
    case DBCalc::kDBNumData:
    case DBCalc::kDBStringData:
      static_cast<void>(token.node->WriteConstant(*mTokens));
      break;
    case DBCalc::kDBFncCallOp:
      mTokens->Put(static_cast<std::uint8_t>(token.opcode));
      static_cast<void>(DBCalc(DBCalc::kDBKeyData, token.node->GetContent()).WriteAsPolish(*mTokens));
      break;
    case DBCalc::kDBPluginOp:
      mTokens->Put(static_cast<std::uint8_t>(token.opcode)).Put(std::uint16_t{0});
      static_cast<void>(DBCalc(DBCalc::kDBPluginOpData, token.node->GetContent()).WriteAsPolish(*mTokens));
      break;
    default:
      if (token.opcode > DBCalc::kFirstSelector && token.opcode < DBCalc::kWhileOp) {
        mTokens->Put(static_cast<std::uint8_t>(DBCalc::kDBGetParameterOp))
            .Put(static_cast<std::uint8_t>(token.opcode - DBCalc::kFirstSelector));
      } else {
        DBCalc::WriteOpcode(*mTokens, token.opcode);
      }
      break;
  }
}

DBError DBCalcScan::Tokenize(SwapOStream& tokens, Text const& text, HBSerialKey<5> const& context) {
  DBLetVarHelper variables;
  Begin(text, context, variables.GetVariables(), &tokens);
  mFunction = DBCalc::kGetFieldNameOp;  // fields of unrelated tables are kept, too
  mKeepsUnknownNames = true;
  std::uint16_t opcode = 0;
  while (opcode != DBCalc::kDBEofOp && opcode != DBCalc::kDBErrorOp) {
    mResolvesSymbols = !variables.IsDeclaring();
    Token const token = ScanToken();
    opcode = token.opcode;
    if (opcode == DBCalc::kGetOp) mExpectsSelector = true;
    if (opcode > DBCalc::kFirstSelector && opcode < DBCalc::kWhileOp) mExpectsSelector = false;
    variables.ProcessToken(
        opcode, opcode == DBCalc::kDBSymbolOp ? token.node->Get<DBCalc::Symbol>().name : unistring());
  }
  mKeepsUnknownNames = false;
  mVariables = nullptr;
  return opcode == DBCalc::kDBEofOp ? 0 : kErrorFormulaSyntax;
}

// --- Showing -----------------------------------------------------------------------------------------------

namespace {

constexpr struct {
  std::uint16_t opcode;
  char16_t const* text;
} kSigns[] = {
    {DBCalc::kDBSeparatorOp, u";"},
    {DBCalc::kDBLParenOp, u"("},
    {DBCalc::kDBRParenOp, u")"},
    {DBCalc::kDBLBraceOp, u"["},
    {DBCalc::kDBRBraceOp, u"]"},
    {DBCalc::kDBParagraphOp, u"\u00B6"},
    {DBCalc::kDBAddOp, u"+"},
    {DBCalc::kDBSubOp, u"-"},
    {DBCalc::kDBNegateOp, u"-"},
    {DBCalc::kDBMultOp, u"*"},
    {DBCalc::kDBDivideOp, u"/"},
    {DBCalc::kDBPowerOp, u"^"},
    {DBCalc::kDBConcatOp, u"&"},
    {DBCalc::kDBIsLessThanOp, u"<"},
    {DBCalc::kDBIsLessThanOrEqlOp, u"<="},
    {DBCalc::kDBIsSingleCharLessThanOrEqlOp, u"\u2264"},
    {DBCalc::kDBIsEqualOp, u"="},
    {DBCalc::kDBIsNotEqualOp, u"<>"},
    {DBCalc::kDBIsSingleCharNotEqualOp, u"\u2260"},
    {DBCalc::kDBIsGrtrThanOrEqlOp, u">="},
    {DBCalc::kDBIsSingleCharGrtrThanOrEqlOp, u"\u2265"},
    {DBCalc::kDBIsGrtrThanOp, u">"},
};

unistring GetLiteral(unistring const& text) {
  Text literal(text);
  literal.MakeLiteral(false);
  return unistring(u"\"" + literal.AsUnistring() + u"\"");
}

class Collector : public DBUnTokenizeFunctor {
public:
  explicit Collector(Text& text) : mText(text) {}
  void operator()(std::uint16_t, unistring const& text, DBFieldSpec const&) override { mText.Append(text); }
  void operator()(std::uint16_t, unistring const& text, DBCalc const*) override { mText.Append(text); }

private:
  Text& mText;
};

}  // namespace

DBError DBCalcScan::UnTokenize(Text& text, SwapIStream& tokens, Variables const& parameters) const {
  text.Reset();
  Collector collector(text);
  return UnTokenizeToFunctor(tokens, collector, parameters);
}

DBError DBCalcScan::UnTokenizeToFunctor(SwapIStream& tokens, DBUnTokenizeFunctor& functor,
                                        Variables const& parameters) const {
  std::vector<std::pair<std::uint16_t, DBCalc::Ptr>> items;
  for (std::pair<std::uint16_t, DBCalc::Ptr> item; ReadToken(tokens, item.first, item.second);) {
    if (item.second || !NeedsNode(item.first)) items.push_back(std::move(item));
  }
  auto const isCall = [&](std::size_t i) {
    while (++i < items.size() && IsBetweenTokens(items[i].first)) {
    }
    return i < items.size() && items[i].first == DBCalc::kDBLParenOp;
  };
  DBLetVarHelper variables(parameters);
  for (std::size_t i = 0; i < items.size(); ++i) {
    auto const& [opcode, node] = items[i];
    if (opcode == DBCalc::kDBErrorOp) return kErrorBadLiteral;
    bool const isSymbol = opcode == DBCalc::kDBSymbolOp;
    variables.ProcessToken(opcode, isSymbol ? node->Get<DBCalc::Symbol>().name : unistring());
    // A variable may have the name that a field, table or function has got since. Brackets name the field or
    // table, and a call the function.
    if (opcode == DBCalc::kDBFieldOp || opcode == DBCalc::kDBFieldRefOp) {
      auto const& [field, format] = node->Get<DBCalc::FieldReference>();
      unistring text = GetQualifiedFieldName(field, format);
      unistring first(text.substr(0, format & DBCalc::kWithTable ? text.find(u"::") : text.size()));
      if (std::size_t const size = first.size(); variables.IsLetLocalVar(first)) {
        QuoteName(first);
        text.replace(0, size, first);
      }
      functor(opcode, text, field);
    } else {
      unistring text = ShowToken(opcode, node.get());
      if (opcode == DBCalc::kDBFncCallOp && variables.IsLetLocalVar(text) && !isCall(i)) text += u"()";
      functor(opcode, text, node.get());
    }
  }
  return 0;
}

unistring DBCalcScan::ShowToken(std::uint16_t opcode, DBCalc const* node) const {
  unistring text;
  switch (opcode) {
    case DBCalc::kDBSymbolOp:
      text = node->Get<DBCalc::Symbol>().name;
      // In brackets a field would come before the variable.
      if (Token field; node->Get<DBCalc::Symbol>().isBracketed &&
                       !(FindField(mContext, text, 0, field) == 0 && ValidateName(text, true)))
        QuoteName(text);
      return text;
    case DBCalc::kDBWhiteSpaceOp:
      return node->Get<unistring>();
    case DBCalc::kDBScopedVarOp:
      text = node->Get<unistring>();
      if (!IsVariableWord(text)) QuoteName(text);
      return text;
    case DBCalc::kDBCCmmtOp:
      return unistring(u"/*" + node->Get<unistring>() + u"*/");
    case DBCalc::kDBCmmtOp:
      return unistring(u"//" + node->Get<unistring>());
    case DBCalc::kDBNumData:
    case DBCalc::kDBBoolData:
      return node->Get<DBCalc::Number>().value.GetFormattedText(node->Get<DBCalc::Number>().format, 0,
                                                                mLocale);
    case DBCalc::kDBStringData:
      return GetLiteral(node->Get<unistring>());
    case DBCalc::kDBFncCallOp: {
      DBFunctionNames::Function const* const function =
          node ? mFunctions.Find(node->Get<HBSerialKey<5>>()) : nullptr;
      if (function) return function->name;
      bool const mayKnow = mNames && mNames->GetFileUser().HasGlobalAccess();
      return GetMessageText(mayKnow ? kUnknownName : kHiddenFunction);
    }
    case DBCalc::kDBPluginOp:
      if (ExternalFunction function; node && FindExternalFunction(node->Get<DBPluginOpcode>(), function))
        text = function.localizedName.empty() ? function.name : function.localizedName;
      break;
    default:
      for (auto const& sign : kSigns) {
        if (sign.opcode == opcode) return unistring(sign.text);
      }
      text = DBFunctionTable::Get().GetName(opcode);
      break;
  }
  return text.empty() ? GetMessageText(kUnknownName) : text;
}

unistring DBCalcScan::GetQualifiedFieldName(DBFieldSpec const& field, std::uint8_t format) const {
  unistring text;
  if (!mNames) return text;
  auto const append = [&](unistring name, bool isBracketed, bool isField) {
    if (isBracketed || !ValidateName(name, isField)) QuoteName(name);
    text += name;
  };
  HBSerialKey<5> const& table = field.GetTableKey();
  if (format & DBCalc::kWithTable) {
    DBTableAlias const alias(*mNames, table);
    if (!mNames->HasAccessToMember(table)) {
      text = GetMessageText(kHidden);
    } else if (!alias.Exists()) {
      text = GetMessageText(kTableGone);
    } else {
      append(alias.GetName(), format & DBCalc::kBracketedTable, false);
    }
    text += u"::";
  }
  DBField const member(mNames->DBSchemaCatalog::GetFieldCatalog(table), field.GetFieldKey());
  unistring const name = member.GetName();
  if (name.empty()) return unistring(text + GetMessageText(kFieldGone));
  if (member.GetAccessLevel() == DBField::kNoAccess) return unistring(text + GetMessageText(kHidden));
  append(name, format & DBCalc::kBracketedField, true);
  return text;
}

bool DBCalcScan::UsesField(SwapIStream& tokens, std::vector<HBSerialKey<5>> const& tables,
                           HBSerialKey<5> const& field) {
  std::uint16_t opcode = 0;
  DBCalc::Ptr node;
  while (ReadToken(tokens, opcode, node)) {
    if (!node || (opcode != DBCalc::kDBFieldOp && opcode != DBCalc::kDBFieldRefOp)) continue;
    DBFieldSpec const& used = node->Get<DBCalc::FieldReference>().field;
    if ((field.IsEmpty() || used.GetFieldKey() == field) &&
        std::find(tables.begin(), tables.end(), used.GetTableKey()) != tables.end())
      return true;
  }
  return false;
}

// --- Another occurrence ------------------------------------------------------------------------------------

namespace {

bool IsFieldOf(DBCalc const& node, HBSerialKey<5> const& table) {
  return (node.GetOpcode() == DBCalc::kDBFieldOp || node.GetOpcode() == DBCalc::kDBFieldRefOp) &&
         node.Get<DBCalc::FieldReference>().field.GetTableKey() == table;
}

void SetTable(DBCalc& node, HBSerialKey<5> const& table) {
  DBCalc::FieldReference reference = node.Get<DBCalc::FieldReference>();
  reference.field.SetTableKey(table);
  node.SetContent(reference);
}

}  // namespace

bool SetFormulaContext(HBPosition const& node, HBAbstractKey const& key, HBSerialKey<5> const& context) {
  HBSerialKey<5> former;
  DBCalc::Ptr const tree = DBCalcFormula::LoadCalc(node, key, former);
  HBPosition formula;
  if (!tree || !formula.GetAnchor(node, key)) return true;  // there is nothing to evaluate
  std::vector<DBCalc*> own;
  std::vector<DBCalc*> open{tree.get()};
  while (!open.empty()) {
    DBCalc* const part = open.back();
    open.pop_back();
    if (IsFieldOf(*part, context)) return false;
    if (IsFieldOf(*part, former)) own.push_back(part);
    for (DBCalc::Ptr const& operand : part->GetOperands()) {
      if (operand) open.push_back(operand.get());
    }
  }
  for (DBCalc* const field : own) SetTable(*field, context);
  BufferSwapOStream polish;
  if (tree->WriteAsPolish(polish) != 0) return false;

  std::string tokens;
  bool const hasText = ReadWhole(formula, KFormula, tokens);
  BufferSwapIStream stream(tokens.data(), tokens.size());
  BufferSwapOStream text;
  std::uint16_t opcode = 0;
  DBCalc::Ptr token;
  for (std::int64_t from = 0; ReadToken(stream, opcode, token); from = stream.Tell()) {
    if (token && IsFieldOf(*token, former)) {
      SetTable(*token, context);
      static_cast<void>(token->WriteConstant(text));
    } else {
      text.PutBytes(tokens.data() + from, static_cast<std::size_t>(stream.Tell() - from));
    }
  }
  auto const put = [&](HBAbstractKey const& form, std::string const& bytes) {
    formula.Put(form, bytes.data(), static_cast<std::uint32_t>(bytes.size()));
  };
  formula.Put(KAlias, context);
  put(KPolish, polish.GetBytes());
  if (hasText) put(KFormula, text.GetBytes());
  return true;
}

}  // namespace Velmar
