#include "vaultine/calc/DBLetVarHelper.h"

#include "DBCalc.h"
#include "support/Collation.h"
#include "support/Text.h"

namespace Velmar {

int DBLetVarHelper::Find(std::vector<unistring> const& variables, unistring const& name) {
  TextBuffer const wanted(name);
  for (std::size_t i = variables.size(); i-- > 0;) {
    if (variables[i].size() == name.size() && wanted.IsMatchFoldingAll(variables[i], 0) == name.size() &&
        !name.empty() && CompareCollation(Locale::kGeneral, variables[i], name) == 0)
      return static_cast<int>(i);
  }
  return -1;
}

// Let(definitions; result), While(definitions; condition; definitions; result)
bool DBLetVarHelper::HasDefinitions(Level const& level) const noexcept {
  return level.isList || (level.form != 0 &&
                          (level.argument == 0 || (level.form == DBCalc::kWhileOp && level.argument == 2)));
}

bool DBLetVarHelper::IsDeclaring() const noexcept {
  bool const isFirst = mPrevious == DBCalc::kDBLParenOp || mPrevious == DBCalc::kDBLBraceOp ||
                       mPrevious == DBCalc::kDBSeparatorOp;
  return isFirst && !mLevels.empty() && HasDefinitions(mLevels.back());
}

void DBLetVarHelper::ProcessToken(std::uint16_t opcode, unistring const& name) {
  if (opcode >= DBCalc::kDBWhiteSpaceOp && opcode <= DBCalc::kDBCmmtOp) return;
  bool const isDeclaring = IsDeclaring();
  bool const ends =
      opcode == DBCalc::kDBSeparatorOp || opcode == DBCalc::kDBRParenOp || opcode == DBCalc::kDBRBraceOp;
  if (opcode == DBCalc::kDBLParenOp || opcode == DBCalc::kDBLBraceOp) {
    bool const isForm = mPrevious == DBCalc::kLetOp || mPrevious == DBCalc::kWhileOp;
    mLevels.push_back({isForm ? mPrevious : std::uint16_t{0},
                       opcode == DBCalc::kDBLBraceOp && isDeclaring,
                       0,
                       mVariables.size(),
                       {}});
  } else if (isDeclaring && opcode == DBCalc::kDBSymbolOp && name[0] != u'$') {
    mLevels.back().declared = name;
  } else if (ends && !mLevels.empty()) {
    Level& level = mLevels.back();
    if (!level.declared.empty()) mVariables.push_back(std::exchange(level.declared, {}));
    ++level.argument;
    if (opcode != DBCalc::kDBSeparatorOp) {
      if (level.form != 0) mVariables.resize(level.variables);
      mLevels.pop_back();
    }
  }
  mPrevious = opcode;
}

}  // namespace Velmar
