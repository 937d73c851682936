/*
 * Walks the parsed tree of a field's formula and records which fields it depends on, and whether
 * on the same repetition, the whole field or both. A stack of open nodes carries a set of use bits
 * from a function down to its operands, and where a field is reached these bits decide the byte
 * stored for it. On the way the walk adds options to the owning field, such as unstored, that
 * follow from what the formula reads. The schema gets at this through the context object that
 * InstallFormulas puts in place.
 */
#include <algorithm>

#include "DBCalcFormula.h"
#include "DBCalcScan.h"
#include "DBFileUser.h"
#include "DBTableAlias.h"
#include "vaultine/calc/DBFormulas.h"
#include "vaultine/calc/DBOpcodes.h"
#include "vaultine/schema/DBDepend.h"

namespace Velmar {

namespace {

// What the functions around a field do with it.
enum Use : std::uint32_t {
  // The field itself is handed over, not a value computed from it. Without this bit VisitField
  // starts from kDependSameRep, whatever else is set.
  kArgument = 1,
  kAsWhole = 2,
  kSummaryOfGroup = 4,
  kBreakField = 8,
  // Set below GetNthRecord and the lookups: a field of another table then does not make the
  // calculation unstored.
  kRelatedRecord = 16,
  kHandedOn = 32,  // under another name, by which functions get all of it: Let(x = Parts; Sum(x))
};

// Selectors whose value does not change while a record stays the same.
constexpr std::uint16_t kSteadySelectors[] = {1001, 1002, 1005, 1006, 1008, 1012, 1014, 1016, 1018, 1019,
                                              1028, 1029, 1030, 1031, 1032, 1034, 1036, 1037, 1038, 1040,
                                              1043, 1054, 1055, 1059, 1060, 1063, 1068, 1069, 1072, 1073,
                                              1074, 1075, 1077, 1081, 1089, 1090, 1094, 1095, 1120, 1124};

// Keeps references to the field and to the dependencies, so both must outlive it; the context is
// copied.
class Walk {
public:
  Walk(DBField& field, DBField::CalculationSelector selector, HBSerialKey<5> const& context,
       HBPosition& dependencies)
      : mField(field), mSelector(selector), mContext(context), mDependencies(dependencies) {
    // Entries of a validation formula go below KValidation, those of any other selector below
    // KDirect, so the two sets do not mix.
    mPath.Concat(selector == DBField::kValidationFormula ? KValidation : KDirect, field.GetKey());
  }

  void Run(DBCalc const& tree) {
    mOpen.push_back({&tree, 0});
    while (!mOpen.empty()) {
      // A copy, because the entry is popped at once and Visit may grow the vector and move its
      // contents. The last operand pushed comes off first, so Visit can't count on an order from
      // left to right.
      auto const [node, use] = mOpen.back();
      mOpen.pop_back();
      Visit(*node, use);
    }
  }

private:
  void Visit(DBCalc const& node, std::uint32_t use);
  void VisitField(DBFieldSpec const& field, std::uint32_t use);
  // Replaces what is stored under the same key. To join two uses the old value must be read first,
  // as the end of VisitField does.
  void Put(HBAbstractKey const& key, std::uint8_t value) {
    HBKey<30> path;
    path.Concat(mPath, key);
    mDependencies.Put(path, &value, 1);
  }
  void SetOption(std::uint32_t option) {
    if (!mField.HasOptions(option)) mField.OverrideOptions(mField.GetOptions() | option, false);
  }
  // An operand that is absent or null is passed over, so callers can name operand 1 without
  // counting first.
  void Follow(DBCalc const& node, std::size_t operand, std::uint32_t use) {
    if (operand < node.GetOperands().size() && node.GetOperands()[operand])
      mOpen.emplace_back(node.GetOperands()[operand].get(), use);
  }
  void FollowAll(DBCalc const& node, std::uint32_t use, std::size_t from = 0) {
    for (std::size_t i = from; i < node.GetOperands().size(); ++i) Follow(node, i, use);
  }

  DBField& mField;
  DBField::CalculationSelector const mSelector;
  HBSerialKey<5> const mContext;
  HBPosition& mDependencies;
  HBKey<15> mPath;
  std::vector<std::pair<DBCalc const*, std::uint32_t>> mOpen;
};

void Walk::Visit(DBCalc const& node, std::uint32_t use) {
  // For operands that are tested or computed with. In Sum(If(a; b; c)) the If gets kArgument and
  // kAsWhole; a loses kArgument and becomes kDependSameRep, while b and c keep both bits and
  // become kDependWhole.
  std::uint32_t const inner = use & ~std::uint32_t{kArgument};
  std::uint32_t const named = kArgument | kHandedOn;
  std::uint16_t const opcode = node.GetOpcode();
  std::size_t const last = node.GetOperands().size() - 1;
  switch (opcode) {
    case DBCalc::kDBFieldOp:
    case DBCalc::kDBFieldRefOp:
      VisitField(node.Get<DBCalc::FieldReference>().field, use);
      return;
    case DBCalc::kSelfOp:
      // Self is looked up in the formula's own context, so VisitField takes it for a field of its
      // own table.
      VisitField(DBFieldSpec(mContext, mField.GetKey()), inner);
      return;
    case DBCalc::kDBScopedVarOp:
      SetOption(DBField::kForeignData);
      return;
    case DBCalc::kGetOp:
      // The binary search needs the list in ascending order. A selector that is not in it counts
      // as changing: 1008 is listed and sets nothing, 1007 is not and sets kForeignData.
      if (!std::binary_search(std::begin(kSteadySelectors), std::end(kSteadySelectors),
                              node.Get<std::uint16_t>()))
        SetOption(DBField::kForeignData);
      return;
    case DBCalc::kGetSummaryOp:
      Follow(node, 0, use | kArgument | kSummaryOfGroup);
      Follow(node, 1, use | kArgument | kBreakField);
      return;
    case DBCalc::kGetNthRecordOp:
      Follow(node, 0, use | kArgument | kRelatedRecord);
      Follow(node, 1, use | kArgument);
      return;
    case DBCalc::kLookupOp:
    case DBCalc::kLookupNextOp:
      Follow(node, 0, use | kArgument | kRelatedRecord);
      Follow(node, 1, use);
      return;
    case DBCalc::kIfOp:
      Follow(node, 0, inner);
      FollowAll(node, use, 1);
      return;
    case DBCalc::kChooseOp:
      Follow(node, 0, inner);
      FollowAll(node, use, 1);
      return;
    case DBCalc::kCaseOp:
      for (std::size_t i = 0; i < node.GetOperands().size(); ++i) Follow(node, i, i % 2 ? use : inner);
      return;
    case DBCalc::kLetOp:
    case DBCalc::kWhileOp:
      // The walk does not trace where a name is used later. For a calculation Let(x = Parts;
      // Sum(x)), Parts is visited with kArgument and kHandedOn and becomes kDependBoth, which
      // covers x alone as well as Sum(x).
      for (std::size_t i = 0; i < last; ++i) Follow(node, i, named);
      Follow(node, last, use);
      return;
    case DBCalc::kDBFncCallOp:
    case DBCalc::kDBTailCallOp:
      // The body of the called function is not entered. It may read one repetition of a parameter
      // or all of them, so arguments are treated like the names of a Let.
      FollowAll(node, named);
      return;
    case DBCalc::kGetFieldOp:
      // Which repetition of which field it reads is not known before.
      if (mSelector != DBField::kValidationFormula)
        Put(KModification, mSelector == DBField::kFieldFormula ? kDependWhole : kDependSameRep);
      Follow(node, 0, inner);
      return;
    case DBCalc::kEvaluateOp:
      Follow(node, 0, inner);
      FollowAll(node, inner | kArgument | kAsWhole, 1);
      return;
    case DBCalc::kSetPrecisionOp:
    case DBCalc::kSetRecursionOp:
    case DBCalc::kDBSetVariableOp:
      Follow(node, 0, use);
      Follow(node, 1, inner);
      return;
    case DBCalc::kDBGetVarRepOp:
      Follow(node, 0, inner);
      return;
    case DBCalc::kDBPluginOp:
      FollowAll(node, inner);
      SetOption(DBField::kForeignData);
      return;
    case DBCalc::kIsEmptyOp:
    case DBCalc::kGetAsBooleanOp:
    case DBCalc::kGetFieldNameOp:
      // These have a result for a record that is still empty.
      if (mSelector != DBField::kValidationFormula) Put(KCreation, 1);
      if (mSelector == DBField::kFieldFormula) Put(KCreationPure, 1);
      // No return here: the operands must still be followed below.
      break;
    case 2301:
    case 2309:
      SetOption(DBField::kForeignData);
      break;
    default:
      break;
  }
  DBCalcNArgs const kind = DBOpcodes::GetNumberOfArgs(opcode);
  if (kind == kOneField || (DBOpcodes::IsAggregate(opcode) && last == 0)) {
    // An aggregate with a single operand starts again from 0, so outer bits do not reach through
    // it: in Let(x = Sum(Parts); x) Parts becomes kDependWhole and not kDependBoth.
    Follow(node, 0, (DBOpcodes::IsAggregate(opcode) ? 0 : use) | kArgument | kAsWhole);
  } else if (kind == kFieldAndArg) {
    Follow(node, 0, use | kArgument | kAsWhole);
    Follow(node, 1, inner);
  } else {
    FollowAll(node, inner);
  }
}

void Walk::VisitField(DBFieldSpec const& used, std::uint32_t use) {
  bool const isOwnTable = used.GetTableKey() == mContext;
  bool const isCalculation = mField.GetFieldType() == DBField::kCalculation;
  auto const makeUnstored = [&] {
    if (isCalculation && !mField.HasOptions(DBField::kGlobal)) SetOption(DBField::kUnstored);
  };
  std::uint8_t kind =
      (use & kArgument) && (use & kAsWhole) && !(use & kSummaryOfGroup) ? kDependWhole : kDependSameRep;
  // What was typed into other repetitions than the changed one is not entered anew.
  bool const keepsOthers = !isCalculation && mField.GetMaxRepetitions() > 1;
  if ((use & kArgument) && (use & kHandedOn) && !(use & kAsWhole) && !keepsOthers) kind = kDependBoth;
  if ((use & kArgument) && (use & kSummaryOfGroup)) {
    Put(KSummaryFields, kDependNone);
    DBField::SummaryDef summary;
    // A group's result moves with the values that are summarized, so the field behind the summary
    // is recorded too, as a whole, and the calculation can't be stored.
    if (isOwnTable && DBField(mField.GetFieldCatalog(), used.GetFieldKey()).GetSummaryDef(summary)) {
      HBKey<15> key;
      summary.field.GetFieldSpecKey(key);
      Put(key, kDependWhole);
      if (summary.NeedsAuxField()) {
        summary.auxiliary.GetFieldSpecKey(key);
        Put(key, kDependBoth);
      }
      makeUnstored();
    }
  }
  HBKey<15> key(used.GetFieldKey());
  if (!isOwnTable) {
    DBFieldSpec(used.GetTableKey(), used.GetFieldKey()).GetFieldSpecKey(key);
    // A value fetched by lookup or entered by formula is kept, so a field of another table does
    // not make it unstored. The relational dependency below is written for it in any case.
    bool const isStored = (use & kRelatedRecord) || mSelector == DBField::kEntryFormula;
    if (!isStored) {
      makeUnstored();
      if (isCalculation && DBTableAlias(mField.GetTableAliasCatalog(), used.GetTableKey()).IsExternalTable())
        SetOption(DBField::kForeignData);
    }
    // Global calculations, and what is entered by way of one that is not stored, follow when another record becomes the
    // related one.
    if (isStored || isCalculation)
      DBDepend::WriteRelationalDependency(mDependencies, mField, mContext, used.GetTableKey());
  }
  HBKey<30> path;
  path.Concat(mPath, key);
  // Joins two uses of one field: in Parts + Sum(Parts) one visit brings kDependSameRep, the other
  // kDependWhole, and the later one stores kDependBoth. That differs from either, so further
  // visits leave it as it is.
  if (std::uint8_t known = 0; mDependencies.GetSwapped(path, known) && known != kind) kind = kDependBoth;
  Put(key, kind);
}

// --- What the schema asks ----------------------------------------------------------------------------------

class Formulas : public DBFormulaContext {
public:
  bool IsFieldName(DBTableAliasCatalog& names, unistring const& name) override {
    return DBCalcScan::ValidFieldName(names, name);
  }
  bool IsTableName(DBTableAliasCatalog& names, unistring const& name) override {
    return DBCalcScan::ValidTableName(names, name);
  }
  DBError Store(HBPosition& node, HBAbstractKey const& key, Text const& text, HBSerialKey<5> const& context,
                DBTableAliasCatalog& names, Locale const& locale, unsigned options) override {
    return DBCalcFormula::Set(node, key, text, context, &names, locale, options);
  }
  DBError GetText(HBPosition const& node, HBAbstractKey const& key, Text& text, HBSerialKey<5>& context,
                  DBTableAliasCatalog& names, Locale const& locale) override {
    return DBCalcFormula::Get(node, key, text, context, &names, locale);
  }
  RefCountedObjPtr<DBCalcFormula> Load(DBFileUser const& fileUser, HBPosition const& node,
                                       HBAbstractKey const& key) override {
    return DBCalcFormula::Get(fileUser, node, key);
  }
  bool IsSame(DBCalcFormula const& a, DBCalcFormula const& b) override { return a == b; }
  bool SetContext(HBPosition const& node, HBAbstractKey const& key, HBSerialKey<5> const& context) override {
    return SetFormulaContext(node, key, context);
  }
  bool Recover(HBPosition const& node, HBAbstractKey const& key, DBTableAliasCatalog& names,
               Locale const& locale, RecoverInfo& info) override {
    return DBCalcFormula::Recover(node, key, names, locale, info);
  }

  void WriteDependencies(DBField& field, DBField::CalculationSelector selector,
                         HBPosition& dependencies) override {
    HBPosition node;
    HBSerialKey<5> context;
    if (!field.GetDataPos(node)) return;
    DBCalc::Ptr const tree = DBCalcFormula::LoadCalc(node, DBField::GetCalculationKey(selector), context);
    if (!tree || tree->GetOpcode() == DBCalc::kDBEmptyOp) return;
    Walk(field, selector, context, dependencies).Run(*tree);
    if (selector != DBField::kFieldFormula) return;
    // A formula without fields is evaluated once; one that is always evaluated, for each new record.
    HBKey<15> path;
    path.Concat(KDirect, field.GetKey());
    // Has to follow the walk, whose entries it looks for. Anything below the path counts, so an
    // entry left by an earlier formula would pass for a field in use.
    bool const usesFields = dependencies.NodeExists(path);
    if (usesFields && !field.HasOptions(DBField::kAlwaysEvaluate)) return;
    // For 2 * 3 the walk wrote nothing, so both lists get 0; a formula with fields and
    // kAlwaysEvaluate gets 1.
    std::uint8_t const value = usesFields;
    for (HBKey<3> const& list : {KCreation, KCreationPure}) {
      HBKey<15> entry;
      entry.Concat(path, list);
      dependencies.Put(entry, &value, 1);
    }
  }
};

}  // namespace

void InstallFormulas() {
  // Created once and not destroyed at exit, so the installed pointer stays valid; a second call
  // installs the same object.
  static auto& formulas = *new Formulas;
  DBFormulaContext::Install(&formulas);
}

}  // namespace Velmar
