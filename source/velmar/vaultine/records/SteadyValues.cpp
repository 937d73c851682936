/*
 * Decides whether a value depends only on things whose changes can be counted, and counts them.
 * From a field the check runs on through its formula, the relations to its table, their match
 * fields, sort order and access filters, and from these back to fields. The stored fields it meets
 * are gathered on the way, and the counting methods sum up counters of the tables.
 */
#include "vaultine/records/SteadyValues.h"

#include <algorithm>

#include "DBCalc.h"
#include "DBCalcFormula.h"
#include "DBFieldCatalog.h"
#include "DBFileUser.h"
#include "DBPrivileges.h"
#include "DBTableProxy.h"
#include "support/Streams.h"
#include "vaultine/calc/DBFieldSources.h"
#include "vaultine/records/DBRowReader.h"
#include "vaultine/records/DBSortKeys.h"
#include "vaultine/schema/DBRecordNotifications.h"
#include "vaultine/schema/DBRelationWay.h"

namespace Velmar {

bool SteadyValues::Have(HBSerialKey<5> const& table, DBFieldSpec const& read) {
  DBTableProxy& proxy = mFileUser.GetTableProxy(read.GetTableKey());
  if (&proxy.GetFileUser() != &mFileUser || proxy.HasOwnRecords()) return false;
  mStored[proxy.GetTableKey()].insert(read.GetFieldKey());
  DBField const field(proxy.GetFieldCatalog(), read.GetFieldKey());
  bool const isGlobal = field.HasOptions(DBField::kGlobal);
  // A global value is the same from every record, so it needs no way.
  if (!isGlobal && !DBSortKeys::AreOwn(mFileUser, read.GetTableKey(), table) &&
      !HasWay(table, read.GetTableKey()))
    return false;
  if (field.GetFieldType() == DBField::kDataField) return true;
  if (field.GetFieldType() != DBField::kCalculation || isGlobal || DBRowReader::IsAwaited(field))
    return false;
  // A stored result passes like data. An unstored one is entered before its formula is read, so
  // circles end: A reads B, B reads A, and the second visit to A gives true. The entry stays after
  // a no, so the first no has to be final.
  return !field.HasOptions(DBField::kUnstored) ||
         !mFields.emplace(proxy.GetTableKey(), read.GetFieldKey()).second ||
         HasFormula(field.GetCalculationCode(DBField::kFieldFormula));
}

// With limited rows the filter decides which records are seen, so its formula has to pass too;
// without a filter the answer is no.
bool SteadyValues::HaveRows(HBSerialKey<5> const& table) {
  if (mFileUser.HasGlobalAccess()) return true;
  DBAccess const access(mFileUser, mFileUser.GetTableProxy(table).GetTableKey());
  return access.GetRowAccessLevel(DBAccess::kView) != DBAccess::kLimitedRows ||
         HasFormula(access.GetAccessFilter(DBAccess::kView));
}

std::uint64_t SteadyValues::CountChanges() const {
  // Definitions may be read anew before this session has heard of their edit.
  std::uint64_t changes = mFileUser.GetMainFile()->GetSchemaVersion();
  // One sum stands for all counters: schema version 7 and tables with 3 + 1 and 5 + 0 give 16, and
  // one more change gives 17.
  for (DBTableProxy const* const table : mFileUser.GetTableProxyList()) {
    if (!table->HasOwnRecords()) changes += table->GetDataVersion() + table->CountGlobalChanges();
  }
  return changes;
}

std::uint64_t SteadyValues::CountOthers(Fields const& fields) const {
  std::uint64_t count = 0;
  for (auto const& [table, ofTable] : fields) count += CountOthers(mFileUser.GetTableProxy(table), ofTable);
  return count;
}

// An external source may give a newer record to whoever is about to change one.
std::uint64_t SteadyValues::CountOthers(DBTableProxy& table, std::set<HBSerialKey<5>> const& fields) {
  return table.HasOwnRecords() ? 0 : table.GetNotifications().GetOwnEntries().CountOthers(fields);
}

// The order of the related records tells which one comes first.
bool SteadyValues::HasWay(HBSerialKey<5> const& from, HBSerialKey<5> const& to) {
  if (!mWays.emplace(from, to).second) return true;
  auto const way = DBRelationWay::Find(mFileUser, from, to);
  if (!way || !way->IsWithinFile() || way->LacksField()) return false;
  for (DBRelationWay::Step const& step : way->GetSteps()) {
    if (!HaveRows(step.to) || !std::all_of(step.fields.begin(), step.fields.end(),
                                           [&](DBFieldSpec const& by) { return Have(by.GetTableKey(), by); }))
      return false;
  }
  if (!way->GetOrder()) return true;
  auto const& order = way->GetOrder()->GetEntries();
  // An order by summary or value list rests on more than the fields of single records, so it is
  // refused.
  return std::all_of(order.begin(), order.end(), [&](DBSortSpec::Entry const& entry) {
    DBFieldSpec const& by = entry.GetFieldSpec();
    return by.HasSpec() && !entry.GetSummarySpec().HasSpec() && entry.GetValueListKey().IsEmpty() &&
           Have(to, by);
  });
}

bool SteadyValues::HasFormula(DBCalcFormula const* formula) {
  if (!formula) return false;
  BufferSwapIStream stream(formula->GetPolish().data(), formula->GetPolish().size());
  DBCalc::Ptr const tree = DBCalc::ReadAsPolish(stream);
  // Each field is looked for from the formula's own table occurrence, not from that of whoever
  // asked first. A formula that gives no tree is refused.
  return tree && tree->ForEach([&](DBCalc const& node) {
    bool const isField = node.GetOpcode() == DBCalc::kDBFieldOp || node.GetOpcode() == DBCalc::kDBFieldRefOp;
    return isField ? Have(formula->GetCalcTableAliasKey(), node.Get<DBCalc::FieldReference>().field)
                   : DBFieldSources::IsSteady(node);
  });
}

}  // namespace Velmar
