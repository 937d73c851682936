#pragma once

#include "DBCalcFormula.h"

namespace Velmar {

class DBAbstractRidList;

// A formula that says of each record whether it belongs to a set, such as the rows of a portal.
class VELMAR_EXPORT DBFilterCalc {
public:
  enum DBFilterType {
    kUndecidedFilter = 0,
    kClientOnlyFilter = 1,   // asked for one record after the other
    kOptimizableFilter = 2,  // can be part of a search
  };

  // Without a formula when none is stored there.
  DBFilterCalc(DBFileUser const& fileUser, HBPosition const& position, HBAbstractKey const& key,
               DBFilterType type = kUndecidedFilter);
  DBFilterCalc(DBFileUser const& fileUser, DBCalcFormula const& formula);
  DBFilterCalc(DBFilterCalc const& other);  // with a formula of its own
  DBFilterCalc& operator=(DBFilterCalc const&) = delete;

  // Records that are related to this one are to be searched for: then its fields are constants, too.
  void Evaluate(DBCursor const& record);

  // Whether it compares indexed fields of an occurrence with values that are the same for all its records.
  void SetFilterType(HBSerialKey<5> const& table, HBSerialKey<5> const* related = nullptr);
  DBFilterType GetFilterType() const noexcept { return mType; }
  bool IsClientOnlyFilter() const noexcept { return mType == kClientOnlyFilter; }
  bool IsOptimizable() const noexcept { return mType == kOptimizableFilter; }
  DBCalcFormula* GetCalcFormula() const noexcept { return mFormula.get(); }

  // All rows that an optimizable filter may admit, as far as the index has them: what transactions have changed may be
  // missing, and a row may hold more than its index tells. Whoever needs to be sure solves the filter for each.
  DBError GetFilteredSet(DBFileUser& fileUser, HBSerialKey<5> const& table, DBAbstractRidList& rows) const;

  // 1224 without a formula.
  DBError Solve(DBData& result, DBCursor const* parent, DBCursor const* child = nullptr,
                DBData const* self = nullptr, DBFieldSpec const* fieldSpec = nullptr,
                DBField const* field = nullptr, std::uint16_t repetition = 0xFFFF);
  void SetAutoExtend(bool on) noexcept {
    if (mFormula) mFormula->SetAutoExtend(on);
  }
  DBError Write(HBPosition& position, HBAbstractKey const& key) const;  // what is evaluated, without its text
  void UpdateCRC(CRCContext& context) const {
    if (mFormula) mFormula->UpdateCRC(context);
  }
  friend bool operator==(DBFilterCalc const& a, DBFilterCalc const& b) noexcept {
    return a.mFormula && b.mFormula ? *a.mFormula == *b.mFormula : a.mFormula == b.mFormula;
  }

private:
  DBFileUser const& mFileUser;
  RefCountedObjPtr<DBCalcFormula> mFormula;
  RefCountedObjPtr<DBCalcFormula> mEvaluated;  // with the values of that record
  DBFilterType mType;
};

}  // namespace Velmar
