#include "DBCalcParse.h"
#include "DBField.h"
#include "DBFieldCatalog.h"
#include "DBFileUser.h"
#include "DBResource.h"
#include "DBTableAlias.h"
#include "vaultine/calc/DBFunctionTable.h"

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

constexpr std::uint32_t kMessages = 129;
enum Placeholder : std::uint32_t {
  kHidden = 55,
  kTableGone = 59,
  kFieldGone = 60,
  kUnknownName = 62,
  kHiddenFunction = 102
};

unistring GetPlaceholder(Placeholder id) { return DBResource::GetResourceString(kMessages, id, 1); }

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
  DBCalcParse parser(mLocale, mNames);
  parser.SetOptions(mOptions | DBCalcFormula::kAnySummary | DBCalcFormula::kAllowSelf);
  parser.SetIgnorePrivileges(mIgnorePrivileges);
  parser.SetTableFieldNameRemap(mRemap);
  parser.GetCustomFunctions() = mFunctions;
  DBCalc::Ptr tree;
  return parser.DoParse(tree, text, context, nullptr, &tokens) == 0 ? 0 : 1200;
}

// --- Showing -----------------------------------------------------------------------------------------------

DBError DBCalcScan::UnTokenize(Text& text, SwapIStream& tokens) const {
  text.Reset();
  std::uint16_t opcode = 0;
  DBCalc::Ptr node;
  while (ReadToken(tokens, opcode, node)) {
    if (!node && NeedsNode(opcode)) continue;
    unistring piece;
    switch (opcode) {
      case DBCalc::kDBErrorOp:
        return 1218;
      case DBCalc::kDBSymbolOp: {
        auto const& [name, isBracketed] = node->Get<DBCalc::Symbol>();
        piece = name;
        if (isBracketed) QuoteName(piece);
        break;
      }
      case DBCalc::kDBWhiteSpaceOp:
        piece = node->Get<unistring>();
        break;
      case DBCalc::kDBScopedVarOp:
        piece = node->Get<unistring>();
        if (!IsVariableWord(piece)) QuoteName(piece);
        break;
      case DBCalc::kDBCCmmtOp:
        piece = u"/*" + node->Get<unistring>() + u"*/";
        break;
      case DBCalc::kDBCmmtOp:
        piece = u"//" + node->Get<unistring>();
        break;
      case DBCalc::kDBNumData:
      case DBCalc::kDBBoolData:
        piece = node->Get<DBCalc::Number>().value.GetFormattedText(node->Get<DBCalc::Number>().format, 0,
                                                                   mLocale);
        break;
      case DBCalc::kDBStringData: {
        Text literal(node->Get<unistring>());
        literal.MakeLiteral(false);
        piece = u"\"" + literal.AsUnistring() + u"\"";
        break;
      }
      case DBCalc::kDBFieldOp:
      case DBCalc::kDBFieldRefOp: {
        auto const& [field, format] = node->Get<DBCalc::FieldReference>();
        piece = GetQualifiedFieldName(field, format);
        break;
      }
      case DBCalc::kDBFncCallOp:
        if (node) piece = mFunctions.FindName(node->Get<HBSerialKey<5>>());
        if (piece.empty()) {
          bool const mayKnow = mNames && mNames->GetFileUser().HasGlobalAccess();
          piece = GetPlaceholder(mayKnow ? kUnknownName : kHiddenFunction);
        }
        break;
      case DBCalc::kDBPluginOp: {
        ExternalFunction function;
        piece = node && FindExternalFunction(node->Get<DBPluginOpcode>(), function)
                    ? function.name
                    : GetPlaceholder(kUnknownName);
        break;
      }
      case DBCalc::kDBSeparatorOp:
        piece = u";";
        break;
      case DBCalc::kDBLParenOp:
        piece = u"(";
        break;
      case DBCalc::kDBRParenOp:
        piece = u")";
        break;
      case DBCalc::kDBLBraceOp:
        piece = u"[";
        break;
      case DBCalc::kDBRBraceOp:
        piece = u"]";
        break;
      case DBCalc::kDBParagraphOp:
        piece = u"\u00B6";
        break;
      case DBCalc::kDBAddOp:
        piece = u"+";
        break;
      case DBCalc::kDBSubOp:
      case DBCalc::kDBNegateOp:
        piece = u"-";
        break;
      case DBCalc::kDBMultOp:
        piece = u"*";
        break;
      case DBCalc::kDBDivideOp:
        piece = u"/";
        break;
      case DBCalc::kDBPowerOp:
        piece = u"^";
        break;
      case DBCalc::kDBConcatOp:
        piece = u"&";
        break;
      case DBCalc::kDBIsLessThanOp:
        piece = u"<";
        break;
      case DBCalc::kDBIsLessThanOrEqlOp:
        piece = u"<=";
        break;
      case DBCalc::kDBIsSingleCharLessThanOrEqlOp:
        piece = u"\u2264";
        break;
      case DBCalc::kDBIsEqualOp:
        piece = u"=";
        break;
      case DBCalc::kDBIsNotEqualOp:
        piece = u"<>";
        break;
      case DBCalc::kDBIsSingleCharNotEqualOp:
        piece = u"\u2260";
        break;
      case DBCalc::kDBIsGrtrThanOrEqlOp:
        piece = u">=";
        break;
      case DBCalc::kDBIsSingleCharGrtrThanOrEqlOp:
        piece = u"\u2265";
        break;
      case DBCalc::kDBIsGrtrThanOp:
        piece = u">";
        break;
      default:
        piece = DBFunctionTable::Get().GetName(opcode);
        if (piece.empty()) piece = GetPlaceholder(kUnknownName);
        break;
    }
    text.Append(piece);
  }
  return 0;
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
      text = GetPlaceholder(kHidden);
    } else if (!alias.Exists()) {
      text = GetPlaceholder(kTableGone);
    } else {
      append(alias.GetName(), format & DBCalc::kBracketedTable, false);
    }
    text += u"::";
  }
  DBField const member(mNames->DBSchemaCatalog::GetFieldCatalog(table), field.GetFieldKey());
  unistring const name = member.GetName();
  if (name.empty()) return unistring(text + GetPlaceholder(kFieldGone));
  if (member.GetAccessLevel() == DBField::kNoAccess) return unistring(text + GetPlaceholder(kHidden));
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

}  // namespace Velmar
