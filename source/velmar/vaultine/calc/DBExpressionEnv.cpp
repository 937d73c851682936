#include "DBExpressionEnv.h"

#include "DBCalcParse.h"
#include "DBCalcSolver.h"
#include "DBCursor.h"
#include "DBField.h"
#include "DBFileUser.h"
#include "DBTableAlias.h"
#include "vaultine/calc/DBOccurrence.h"
#include "vaultine/calc/DBProgram.h"

namespace Velmar {

// The second cursor when the way to the table leads away from the first.
DBCursor const* DBExpressionEnv::GetCursor(HBSerialKey<5> const& table) const {
  if (!mOtherCursor || !mCursor || table == mTable || table == mCursor->GetTableAliasKey()) return mCursor;
  HBSerialKey<5> const& other = mOtherCursor->GetTableAliasKey();
  if (table == other) return mOtherCursor;
  DBTableAliasCatalog& graph = mCursor->GetAliasFileUser().GetTableAliasCatalog();
  HBKey<7> back;
  HBKey<7> on;
  bool const leadsAway = graph.GetNextRelation(other, mCursor->GetTableAliasKey(), back) &&
                         graph.GetNextRelation(other, table, on) && !(back == on);
  return leadsAway ? mOtherCursor : mCursor;
}

void DBExpressionEnv::SetSelf(DBData const* value, DBFieldSpec const* spec, DBField const* field) noexcept {
  mSelfValue = value;
  mSelfSpec = spec;
  mSelfField = field;
  mSelfRead.reset();
}

DBData const* DBExpressionEnv::GetSelfData(DBError& error) const {
  if (mSelfValue) return mSelfValue;
  if (mSelfRead || !mSelfSpec || !mSelfField) return mSelfRead.get();
  DBCursor const* const cursor = GetCursor(mSelfSpec->GetTableKey());
  auto value = std::make_unique<DBData>();
  value->SetFileUser(mFileUser);
  DBDataType const type = mSelfField->GetDataType();
  value->Clear(type);  // while this very value is made there is none
  if (cursor && !cursor->HasAccessFlag(DBCursor::kEvaluating)) {
    DBOccurrence const ofField(cursor, mFileUser, mSelfSpec->GetTableKey());
    error = cursor->GetData(*value, *mSelfSpec, *mSelfField);
    if (error == kErrorNoRecord) error = 0;
    if (error != 0) return nullptr;
  }
  // What was typed into a number field may have more than digits, which a conversion leaves out.
  if (value->GetNativeType() != type) value->ConvertData(type);
  mSelfRead = std::move(value);
  return mSelfRead.get();
}

int DBExpressionEnv::Evaluate(Text const& formula, DBData& result) const {
  bool const wasOpen = mFileUser && mFileUser->IsOpen();
  DBCalcParse parser(mFileUser ? mFileUser->GetLocale() : Locale(),
                     mFileUser ? &mFileUser->GetTableAliasCatalog() : nullptr);
  DBCalc::Ptr tree;
  DBDataArg value;
  DBError error = parser.DoParse(tree, formula, mTable);
  if (tree) {
    DBProgram program(*tree, mFileUser);
    DBCalcSolver::Options options;
    error = DBCalcSolver(mFileUser).Solve(program, *this, value, options);
  } else {
    value.SetToNaN();
  }
  result = value.GetData(mFileUser);
  // Without its host nobody knows what a name means. And who loses it on the way may have taken what was missing for empty.
  bool const isLost = mFileUser && !mFileUser->IsOpen() && (wasOpen || (error != 0 && mFileUser->IsRemote()));
  return isLost ? mFileUser->WhyClosed().GetCode() : error.GetCode();
}

}  // namespace Velmar
