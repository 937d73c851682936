#include "DBCalcFormula.h"

#include <new>

#include "DBCalcParse.h"
#include "DBCalcSolver.h"
#include "DBCursor.h"
#include "DBField.h"
#include "DBFieldCatalog.h"
#include "DBFileUser.h"
#include "DBFunction.h"
#include "DBTableAlias.h"
#include "support/Thread.h"
#include "vaultine/btree/LockedReading.h"
#include "vaultine/calc/DBProgram.h"
#include "vaultine/calc/DBStoredValue.h"

namespace Velmar {

// A formula is a node with three values:
//   04  the occurrence that names without a table belong to, its key without the length
//   05  its text as tokens; see DBCalcTokens.cpp. Taken away, the formula can still be evaluated, but not be read.
//   06  what is evaluated; see DBPolish.cpp

namespace {

// One of its forms, with the occurrence that belongs to it. False when it has none.
bool Read(HBPosition const& position, HBAbstractKey const& key, HBAbstractKey const& form, std::string& bytes,
          HBSerialKey<5>& context) {
  context = KUnknown;
  bytes.clear();
  return ReadLocked(position, key, [&] {
    HBPosition formula;
    if (!formula.GetAnchor(position, key)) return false;
    HBKey<5> table(KUnknown);
    formula.Get(KAlias, table);
    context = table;
    return ReadWhole(formula, form, bytes);
  });
}

void Store(HBPosition& position, HBAbstractKey const& key, HBSerialKey<5> const& context,
           std::string const& tokens, std::string const& polish) {
  HBPosition formula;
  formula.SetAnchor(position, key);
  formula.Put(KAlias, context);
  formula.Put(KPolish, polish.data(), static_cast<std::uint32_t>(polish.size()));
  formula.Put(KFormula, tokens.data(), static_cast<std::uint32_t>(tokens.size()));
}

// Some settings take texts that are no formulas. Only one that is wrong from its begin is meant so.
bool ShouldQuote(DBError const& error, unsigned options) {
  DBScanError const* const place = DBScanError::Retrieve(error);
  bool const isAtBegin = place && place->Begin() == 0;
  switch (options & 7) {
    case DBCalcFormula::kQuoteUnknownNames:
      return ((error == kErrorNoField || error == kErrorNoTable) && isAtBegin) || error == kErrorBadLiteral;
    case DBCalcFormula::kQuoteNonFormulas:
      return (error == kErrorNoField || error == kErrorNoTable || error == kErrorValueExpected) && isAtBegin;
    case DBCalcFormula::kQuoteAll:
      return error != 0;
    default:
      return false;
  }
}

Text Quoted(Text const& text) {
  Text quoted(text);
  quoted.MakeLiteral(false);
  quoted.Insert(0, u"\"");
  quoted.Append(u"\"");
  return quoted;
}

}  // namespace

DBScanError const* DBScanError::Retrieve(Error const& error) noexcept {
  return dynamic_cast<DBScanError const*>(ExtendedError::GetPtr(error));
}

// --- Formulas in memory ------------------------------------------------------------------------------------

DBCalcFormula* DBCalcFormula::Get(DBFileUser const& fileUser, HBPosition const& position,
                                  HBAbstractKey const& key) {
  HBPosition formula;
  if (!formula.GetAnchor(position, key)) return nullptr;
  std::string polish;
  HBSerialKey<5> context;
  // Without it there is nothing to evaluate.
  static_cast<void>(Read(position, key, KPolish, polish, context));
  return new DBCalcFormula(fileUser, std::move(polish), context);
}

DBCalcFormula* DBCalcFormula::GetAlways(DBFileUser const& fileUser, HBPosition const& position,
                                        HBAbstractKey const& key) {
  DBCalcFormula* const formula = Get(fileUser, position, key);
  return formula ? formula : new DBCalcFormula(fileUser, std::string(1, '\0'), KUnknown);
}

DBCalcFormula* DBCalcFormula::ConvertToFormula(DBFileUser const& fileUser, HBSerialKey<5> const& context,
                                               DBCalc const* tree) {
  BufferSwapOStream polish;
  return tree && tree->WriteAsPolish(polish) == 0 ? new DBCalcFormula(fileUser, polish.TakeBytes(), context)
                                                  : nullptr;
}

void DBCalcFormula::UpdateCRC(CRCContext& context) const {
  context.Update(mPolish.data(), mPolish.size());
  context.Update(mContext.GetKeyString(), mContext.Length() + 1);
}

bool DBCalcFormula::IsNumericConstant(FixPt& number) {
  if (mPolish.empty() || mPolish[0] != DBCalc::kDBNumData) return false;
  DBTempDataPtr value;
  static_cast<void>(Solve(*value, nullptr, nullptr, nullptr, nullptr, nullptr));
  number = value->GetAsNumber();
  return true;
}

DBError DBCalcFormula::Solve(DBData& result, DBCursor const* parent, DBCursor const* child,
                             DBData const* self, DBFieldSpec const* fieldSpec, DBField const* field,
                             std::uint16_t repetition) {
  if (Thread::OutOfStack()) {
    static_cast<void>(result.SetAsText(u"?", Locale()));  // whatever it held would be stored for the result
    return kErrorTooDeep;
  }
  try {
    DBDataArg value;
    DBError error;
    if (!mProgram) {
      BufferSwapIStream stream(mPolish.data(), mPolish.size());
      mProgram = DBProgram::Read(stream, mFileUser);
    }
    if (mProgram) {
      DBExpressionEnv env(mFileUser, mContext == KUnknown && parent ? parent->GetTableAliasKey() : mContext);
      env.SetCursors(parent, child);
      env.SetSelf(self, fieldSpec, field);
      env.SetRepetition(mRepetition);
      env.SetAutoExtend(mAutoExtend);
      DBCalcSolver::Options options{repetition, mAlwaysEvaluate, mHasMoreReps};
      DBFunctionCatalog::SolverLoan const solver(mFileUser->GetFunctionCatalog());
      error = solver->Solve(*mProgram, env, value, options);
      mHasMoreReps = options.hasMoreRepetitions;
    } else {
      error = kErrorNoExpression;
      value.SetToNaN();
    }
    result.SetFileUser(mFileUser);  // a number becomes a text as the file writes it, like all else
    value.CopyTo(result, mFileUser);
    return error;
  } catch (std::bad_alloc const&) {
    static_cast<void>(result.SetAsText(u"?", Locale()));
    return kErrorOutOfMemory;
  }
}

// --- Formulas in files -------------------------------------------------------------------------------------

DBError DBCalcFormula::Set(HBPosition& position, HBAbstractKey const& key, Text const& text,
                           HBSerialKey<5> const& context, DBTableAliasCatalog* names, Locale const& locale,
                           unsigned options) {
  if (text.IsEmpty()) {
    position.Delete(key);
    return 0;
  }
  DBCalcParse parser(locale, names);
  parser.SetOptions(options);
  DBCalc::Ptr tree;
  BufferSwapOStream tokens;
  BufferSwapOStream polish;
  std::string former;
  HBSerialKey<5> formerContext;
  if (Read(position, key, KPolish, former, formerContext)) parser.SetFormerFormula(former);
  DBError error = parser.DoParse(tree, text, context, nullptr, &tokens);
  if (error != 0)
    return ShouldQuote(error, options) ? Set(position, key, Quoted(text), context, names, locale, 0) : error;
  tree->Optimize();
  error = tree->WriteAsPolish(polish);
  if (error == 0) Store(position, key, context, tokens.GetBytes(), polish.GetBytes());
  return error;
}

void DBCalcFormula::Set(HBPosition& position, HBAbstractKey const& key, DBFieldSpec const& field,
                        HBSerialKey<5> const& context) {
  DBCalc const node(DBCalc::kDBFieldOp, DBCalc::FieldReference{field, DBCalc::kWithTable});
  BufferSwapOStream polish;
  BufferSwapOStream tokens;
  static_cast<void>(node.WriteAsPolish(polish));
  static_cast<void>(node.WriteAsPolish(tokens));
  if (field.GetRepetition() > 1) {
    DBCalc::WriteOpcode(tokens, DBCalc::kDBLBraceOp);
    static_cast<void>(
        DBCalc(DBCalc::kDBNumData, DBCalc::Number{FixPt(static_cast<int>(field.GetRepetition()))})
            .WriteConstant(tokens));
    DBCalc::WriteOpcode(tokens, DBCalc::kDBRBraceOp);
  }
  Store(position, key, context, tokens.GetBytes(), polish.GetBytes());
}

DBError DBCalcFormula::Get(HBPosition const& position, HBAbstractKey const& key, Text& text,
                           HBSerialKey<5>& context, DBTableAliasCatalog* names, Locale const& locale) {
  DBCalcScan scanner(locale, names);
  return Get(position, key, text, context, scanner);
}

DBError DBCalcFormula::Get(HBPosition const& position, HBAbstractKey const& key, Text& text,
                           HBSerialKey<5>& context, DBCalcScan& scanner) {
  text.Reset();
  std::string tokens;
  if (!Read(position, key, KFormula, tokens, context)) return kErrorMissing;
  BufferSwapIStream stream(tokens.data(), tokens.size());
  scanner.SetContext(context);
  return scanner.UnTokenize(text, stream);
}

DBError DBCalcFormula::IsValid(Text& text, HBSerialKey<5> const& context, DBTableAliasCatalog* names,
                               Locale const& locale, unsigned options) {
  if (text.IsEmpty()) return 0;
  DBCalcParse parser(locale, names);
  parser.SetOptions(options);
  DBCalc::Ptr tree;
  DBError const error = parser.DoParse(tree, text, context);
  if (!ShouldQuote(error, options) && !(tree && tree->GetOpcode() == DBCalc::kDBEmptyOp)) return error;
  text = Quoted(text);
  return 0;
}

void DBCalcFormula::DeleteTextualPortion(HBPosition const& position, HBAbstractKey const& key) {
  HBPosition formula;
  if (formula.GetAnchor(position, key)) formula.Delete(KFormula);
}

bool DBCalcFormula::UsesField(HBPosition const& position, HBAbstractKey const& key,
                              std::vector<HBSerialKey<5>> const& tables, HBSerialKey<5> const& field) {
  std::string tokens;
  HBSerialKey<5> context;
  if (!Read(position, key, KFormula, tokens, context)) return false;
  BufferSwapIStream stream(tokens.data(), tokens.size());
  return DBCalcScan::UsesField(stream, tables, field);
}

DBCalc::Ptr DBCalcFormula::LoadCalc(HBPosition const& position, HBAbstractKey const& key,
                                    HBSerialKey<5>& context) {
  std::string polish;
  if (!Read(position, key, KPolish, polish, context)) return nullptr;
  BufferSwapIStream stream(polish.data(), polish.size());
  return DBCalc::ReadAsPolish(stream);
}

// The first node that tells decides: a stored value can't follow what lies outside of its record.
bool DBCalcFormula::CalcMustBeUnstored(DBField const& field, HBSerialKey<5> const& context, Text const& text,
                                       Locale const& locale, DBError& error) {
  if (text.IsEmpty() || field.HasOptions(DBField::kGlobal)) return false;
  DBCalcParse parser(locale, &field.GetTableAliasCatalog());
  parser.SetOptions(kAllowSelf);
  DBCalc::Ptr tree;
  error = parser.DoParse(tree, text, context);
  bool mustBe = false;
  if (!tree) return mustBe;
  tree->ForEach([&](DBCalc const& node) {
    switch (node.GetOpcode()) {
      case DBCalc::kLookupOp:
      case DBCalc::kLookupNextOp:
      case DBCalc::kGetNthRecordOp:
        return false;
      case DBCalc::kGetSummaryOp:
        mustBe = true;
        return false;
      case DBCalc::kDBFieldOp: {
        DBFieldSpec const& used = node.Get<DBCalc::FieldReference>().field;
        DBField const source(field.GetSchemaCatalog().GetFieldCatalog(used.GetTableKey()),
                             used.GetFieldKey());
        mustBe = !(used.GetTableKey() == context) || source.GetFieldType() == DBField::kSummary ||
                 source.HasAnyOfOptions(DBField::kGlobal | DBField::kUnstored);
        return !mustBe;
      }
      default:
        return true;
    }
  });
  return mustBe;
}

}  // namespace Velmar
