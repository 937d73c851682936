#include "DBFilterCalc.h"

#include <algorithm>
#include <optional>

#include "DBCalc.h"
#include "DBCursor.h"
#include "DBFieldCatalog.h"
#include "DBFileUser.h"
#include "DBIndexRange.h"
#include "DBIndexTree.h"
#include "DBKeys.h"
#include "DBMetaTree.h"
#include "DBTableProxy.h"
#include "DBTaskKind.h"
#include "support/Task.h"
#include "support/Thread.h"

namespace Velmar {

namespace {

DBCalc::Ptr ReadTree(DBCalcFormula const* formula) {
  if (!formula) return nullptr;
  BufferSwapIStream stream(formula->GetPolish().data(), formula->GetPolish().size());
  return DBCalc::ReadAsPolish(stream);
}

DBCalcFormula* Copy(DBFileUser const& fileUser, DBCalcFormula const* formula) {
  return formula ? DBCalcFormula::ConvertToFormula(fileUser, formula->GetCalcTableAliasKey(),
                                                   ReadTree(formula).get())
                 : nullptr;
}

// Constants, and what Get answers whatever the record: dates and times, and who the user is.
bool IsSameForAll(DBCalc const& node) {
  constexpr std::uint16_t kSelectors[] = {1002, 1029, 1031, 1032, 1034, 1060, 1063};
  if (node.GetOpcode() == DBCalc::kDBNumData || node.GetOpcode() == DBCalc::kDBStringData) return true;
  return node.GetOpcode() == DBCalc::kGetOp && std::find(std::begin(kSelectors), std::end(kSelectors),
                                                         node.Get<std::uint16_t>()) != std::end(kSelectors);
}

bool IsIndexedField(DBFileUser const& fileUser, DBCalc const& node, HBSerialKey<5> const& table) {
  if (node.GetOpcode() != DBCalc::kDBFieldOp) return false;
  DBFieldSpec const& spec = node.Get<DBCalc::FieldReference>().field;
  return spec.GetTableKey() == table && DBField(fileUser, spec).IsIndexable();
}

// A comparison that an index can answer.
struct Comparison {
  Comparison(DBFileUser const& fileUser, DBCalc const& node, HBSerialKey<5> const& table) {
    using Pred = DBJoinPred;
    constexpr Pred::Type kTypes[] = {
        Pred::kJoinLessThan,       Pred::kJoinLessOrEqual,    Pred::kJoinLessOrEqual,
        Pred::kJoinEqual,          Pred::kJoinNotEqual,       Pred::kJoinNotEqual,
        Pred::kJoinGreaterOrEqual, Pred::kJoinGreaterOrEqual, Pred::kJoinGreaterThan};
    std::uint16_t const opcode = node.GetOpcode();
    auto const& operands = node.GetOperands();
    if (opcode < DBCalc::kDBIsLessThanOp || opcode > DBCalc::kDBIsGrtrThanOp || operands.size() != 2 ||
        !operands[0] || !operands[1])
      return;
    type = kTypes[opcode - DBCalc::kDBIsLessThanOp];
    for (int const first : {0, 1}) {
      if (!IsIndexedField(fileUser, *operands[first], table) || !IsSameForAll(*operands[1 - first])) continue;
      field = &operands[first]->Get<DBCalc::FieldReference>().field;
      value = operands[1 - first].get();
      if (first == 1) type = Pred::TransposeType(type);
      return;
    }
  }
  explicit operator bool() const noexcept { return field != nullptr; }
  DBJoinPred::Type type = DBJoinPred::kJoinNone;
  DBFieldSpec const* field = nullptr;
  DBCalc const* value = nullptr;
};

bool IsBoth(DBCalc const& node) {
  auto const& operands = node.GetOperands();
  return (node.GetOpcode() == DBCalc::kAndOp || node.GetOpcode() == DBCalc::kOrOp) && operands.size() == 2 &&
         operands[0] && operands[1];
}

bool IsOptimizableFilter(DBFileUser const& fileUser, DBCalc const& node, HBSerialKey<5> const& table) {
  if (Thread::OutOfStack()) return false;
  if (!IsBoth(node)) return static_cast<bool>(Comparison(fileUser, node, table));
  return IsOptimizableFilter(fileUser, *node.GetOperands()[0], table) &&
         IsOptimizableFilter(fileUser, *node.GetOperands()[1], table);
}

// The entries of an index that a comparison takes. None where they don't tell: where kinds of values meet, formulas have
// rules of their own; texts of several lines and fields that repeat have an entry for each value; long texts share one.
std::optional<DBIndexRange> FindRange(DBData const& value, DBField const& field, DBJoinPred::Type type) {
  if (value.IsEmpty() || value.GetNativeType() != field.GetDataType() || field.GetMaxRepetitions() != 1 ||
      type == DBJoinPred::kJoinNotEqual)
    return {};
  HBKey<220> key;
  if (field.GetDataType() == kDataText) {
    if (type != DBJoinPred::kJoinEqual ||
        field.GetIndexLanguage() != field.GetFileUser().GetLocale().GetType() ||
        !DBMetaTree::MakeLevelOneIndexKey(key, TextBuffer(value.GetAsText().View()), field) ||
        key == DBMetaTree::KNullEntry)  // its first line is empty, and has no entry
      return {};
    // Formulas compare texts without their accents, which follow the letters in a key, behind two zeros.
    constexpr unsigned char kBehindAccents[] = {0, 1};
    std::string bytes(reinterpret_cast<char const*>(key.GetKeyString()) + 2, key[1]);
    bytes.append(std::begin(kBehindAccents), std::end(kBehindAccents));
    HBKey<220> end(KNull);
    end.Append(reinterpret_cast<unsigned char const*>(bytes.data()), static_cast<int>(bytes.size()));
    if (end < key) return {};  // the longest keys leave no room for it
    return DBIndexRange(key, end);
  }
  if (!DBMetaTree::MakeIndexKey(key, value, field) || key == DBMetaTree::KNullEntry ||
      key == DBMetaTree::KInvalidEntry)
    return {};
  DBIndexRange range;
  range.SetRangeEnds(type);
  range.SetBeginKey(key);
  range.SetEndKey(key);
  return range;
}

// Rows that may satisfy a comparison, and all that do.
DBError FindRows(DBFileUser& fileUser, Comparison const& comparison, HBSerialKey<5> const& table,
                 DBAbstractRidList& rows) {
  DBTableProxy& proxy = fileUser.GetTableProxy(table);
  DBField field(proxy.GetFieldCatalog(), comparison.field->GetFieldKey());
  RefCountedObjPtr<DBCalcFormula> const formula(
      DBCalcFormula::ConvertToFormula(fileUser, table, comparison.value));
  DBTempDataPtr value;
  if (!formula || formula->Solve(*value, nullptr, nullptr, nullptr, nullptr, nullptr) != 0)
    return kErrorNotPossible;
  std::optional<DBIndexRange> const range = FindRange(*value, field, comparison.type);
  if (!range) {
    rows.Copy(proxy.GetMasterRecList());
    return 0;
  }
  std::uint64_t const drops = DBIndexTree::GetDropCount();
  HBPosition index;
  if (DBIndexTree::IsLate(field) ||
      field.BuildIndexIfMissing(DBIndexTree::GetOption(DBIndexTree::kByValue)) != 0 ||
      !DBIndexTree::GetIndexPosition(index, proxy.GetFileUser().GetMainFile(), proxy.GetTableKey(),
                                     HBSerialKey<5>(field.GetKey()), DBIndexTree::kByValue))
    return kErrorNotPossible;
  Task task(kFinding, Task::kCancellable, 0, 0);
  DBAbstractRidList& all = proxy.GetMasterRecList();
  DBError error = range->Find(index, rows, all, task);
  // What is empty or can't be read as its type lies at the ends of an index. Formulas may take it for 0.
  for (HBKey<220> const& end : {HBKey<220>(DBMetaTree::KNullEntry), HBKey<220>(DBMetaTree::KInvalidEntry)}) {
    if (field.GetDataType() == kDataText) break;
    DBTempRidList others(fileUser);
    if (error == 0) error = DBIndexRange(end, end).Find(index, others, all, task);
    rows.OrRids(others);
  }
  return error == 0 && drops != DBIndexTree::GetDropCount() ? DBError(kErrorNotPossible) : error;
}

DBError FindRows(DBFileUser& fileUser, DBCalc const& node, HBSerialKey<5> const& table,
                 DBAbstractRidList& rows) {
  if (Thread::OutOfStack()) return kErrorNotPossible;
  if (!IsBoth(node)) {
    Comparison const comparison(fileUser, node, table);
    return comparison ? FindRows(fileUser, comparison, table, rows) : DBError(kErrorNotPossible);
  }
  DBTempRidList others(fileUser);
  DBError error = FindRows(fileUser, *node.GetOperands()[0], table, rows);
  if (error == 0) error = FindRows(fileUser, *node.GetOperands()[1], table, others);
  if (error != 0) return error;
  if (node.GetOpcode() == DBCalc::kAndOp) {
    rows.AndRids(others);
  } else {
    rows.OrRids(others);
  }
  return 0;
}

}  // namespace

DBFilterCalc::DBFilterCalc(DBFileUser const& fileUser, HBPosition const& position, HBAbstractKey const& key,
                           DBFilterType type)
    : mFileUser(fileUser), mFormula(DBCalcFormula::Get(fileUser, position, key)), mType(type) {}

DBFilterCalc::DBFilterCalc(DBFileUser const& fileUser, DBCalcFormula const& formula)
    : mFileUser(fileUser), mFormula(Copy(fileUser, &formula)), mType(kUndecidedFilter) {}

DBFilterCalc::DBFilterCalc(DBFilterCalc const& other)
    : mFileUser(other.mFileUser), mFormula(Copy(other.mFileUser, other.mFormula.get())), mType(other.mType) {}

namespace {

// Texts and numbers only: other constants are no nodes that an index could be asked for.
DBCalc::Ptr MakeConstant(DBCursor const& record, DBFieldSpec const& spec) {
  DBField const field(record.GetAliasFileUser(), spec);
  DBDataType const type = field.GetDataType();
  DBTempDataPtr value;
  if (field.GetMaxRepetitions() != 1 || (type != kDataNumber && type != kDataText) ||
      record.GetData(*value, spec, field) != 0 || value->IsEmpty())
    return nullptr;
  return type == kDataText
             ? std::make_unique<DBCalc>(DBCalc::kDBStringData, value->GetAsText().AsUnistring())
             : std::make_unique<DBCalc>(DBCalc::kDBNumData, DBCalc::Number{value->GetAsNumber()});
}

}  // namespace

void DBFilterCalc::Evaluate(DBCursor const& record) {
  DBCalc::Ptr tree = ReadTree(mFormula.get());
  std::vector<DBCalc::Ptr*> open{&tree};
  while (tree && !open.empty()) {
    DBCalc::Ptr& node = *open.back();
    open.pop_back();
    for (DBCalc::Ptr& operand : node->GetOperands()) {
      if (operand) open.push_back(&operand);
    }
    if (node->GetOpcode() != DBCalc::kDBFieldOp) continue;
    DBFieldSpec const& spec = node->Get<DBCalc::FieldReference>().field;
    if (!(spec.GetTableKey() == record.GetTableAliasKey())) continue;
    if (DBCalc::Ptr constant = MakeConstant(record, spec)) node = std::move(constant);
  }
  mEvaluated = RefCountedObjPtr<DBCalcFormula>(
      tree ? DBCalcFormula::ConvertToFormula(mFileUser, mFormula->GetCalcTableAliasKey(), tree.get())
           : nullptr);
}

void DBFilterCalc::SetFilterType(HBSerialKey<5> const& table, HBSerialKey<5> const* /*related*/) {
  DBCalc::Ptr const tree = ReadTree(mEvaluated ? mEvaluated.get() : mFormula.get());
  mType = tree && IsOptimizableFilter(mFileUser, *tree, table) ? kOptimizableFilter : kClientOnlyFilter;
}

DBError DBFilterCalc::GetFilteredSet(DBFileUser& fileUser, HBSerialKey<5> const& table,
                                     DBAbstractRidList& rows) const {
  DBCalc::Ptr const tree =
      IsOptimizable() ? ReadTree(mEvaluated ? mEvaluated.get() : mFormula.get()) : nullptr;
  return tree ? FindRows(fileUser, *tree, table, rows) : DBError(kErrorNotPossible);
}

DBError DBFilterCalc::Solve(DBData& result, DBCursor const* parent, DBCursor const* child, DBData const* self,
                            DBFieldSpec const* fieldSpec, DBField const* field, std::uint16_t repetition) {
  return mFormula ? mFormula->Solve(result, parent, child, self, fieldSpec, field, repetition)
                  : kErrorNoExpression;
}

DBError DBFilterCalc::Write(HBPosition& position, HBAbstractKey const& key) const {
  if (!mFormula) return 0;
  HBPosition formula;
  formula.SetAnchor(position, key);
  formula.Put(KAlias, mFormula->GetCalcTableAliasKey());
  formula.Put(KPolish, mFormula->GetPolish().data(),
              static_cast<std::uint32_t>(mFormula->GetPolish().size()));
  return 0;
}

}  // namespace Velmar
