#include "DBFilterCalc.h"

#include "DBCalc.h"
#include "DBFileUser.h"
#include "DBKeys.h"
#include "HBPosition.h"

namespace Velmar {

namespace {

constexpr int kIncomplete = 1224;

DBCalcFormula* Copy(DBFileUser const& fileUser, DBCalcFormula const* formula) {
  if (!formula) return nullptr;
  BufferSwapIStream stream(formula->GetPolish().data(), formula->GetPolish().size());
  DBCalc::Ptr const tree = DBCalc::ReadAsPolish(stream);
  return DBCalcFormula::ConvertToFormula(fileUser, formula->GetCalcTableAliasKey(), tree.get());
}

}  // namespace

DBFilterCalc::DBFilterCalc(DBFileUser const& fileUser, HBPosition const& position, HBAbstractKey const& key,
                           DBFilterType type)
    : mFileUser(fileUser), mFormula(DBCalcFormula::Get(fileUser, position, key)), mType(type) {}

DBFilterCalc::DBFilterCalc(DBFilterCalc const& other)
    : mFileUser(other.mFileUser), mFormula(Copy(other.mFileUser, other.mFormula.get())), mType(other.mType) {}

// NOT BUILT YET: filters that a search evaluates. Asked for each record, they admit the same.
void DBFilterCalc::SetFilterType(HBSerialKey<5> const& /*table*/, HBSerialKey<5> const* /*related*/) {
  mType = kClientOnlyFilter;
}

DBError DBFilterCalc::Solve(DBData& result, DBCursor const* parent, DBCursor const* child, DBData const* self,
                            DBFieldSpec const* fieldSpec, DBField const* field, std::uint16_t repetition) {
  return mFormula ? mFormula->Solve(result, parent, child, self, fieldSpec, field, repetition) : kIncomplete;
}

DBError DBFilterCalc::Write(HBPosition& position, HBAbstractKey const& key) const {
  if (!mFormula) return 0;
  HBPosition formula;
  formula.SetAnchor(position, key);
  formula.Put(KAlias, mFormula->GetCalcTableAliasKey());
  formula.Put(KPolish, mFormula->GetPolish().data(), static_cast<std::uint32_t>(mFormula->GetPolish().size()));
  return 0;
}

}  // namespace Velmar
