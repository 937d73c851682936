#include "vaultine/calc/DBFunctionChange.h"

#include <map>

#include "DBCalcFormula.h"
#include "DBFieldCatalog.h"
#include "DBFileUser.h"
#include "DBFunction.h"
#include "DBTable.h"
#include "DBTableProxy.h"
#include "vaultine/locks/DBLockError.h"
#include "vaultine/schema/DBPatience.h"
#include "vaultine/schema/DBSchemaContext.h"

namespace Velmar {

namespace {

DBCalc::Ptr MakeTree(std::string const& polish) {
  BufferSwapIStream stream(polish.data(), polish.size());
  return DBCalc::ReadAsPolish(stream);
}

}  // namespace

bool ReadStoredFunction(DBFileUser const& fileUser, HBAbstractKey const& function, std::string& polish,
                        std::uint16_t& arity) {
  HBKey<15> path;
  path.Concat(KGlobalFunctions, KItems, function);
  HBPosition stored;
  return stored.GetAnchor(fileUser.GetMainFile(), path) && DBFunction::ReadBody(stored, polish, arity);
}

void DBFunctionChange::Add(HBAbstractKey const& function, HBPosition const* edited) {
  std::string before;
  std::string now;
  std::uint16_t arityBefore = 0;
  std::uint16_t arityNow = 0;
  bool const existed = ReadStoredFunction(mFileUser, function, before, arityBefore);
  bool const exists = edited && DBFunction::ReadBody(*edited, now, arityNow);
  if (existed != exists || arityBefore != arityNow || before != now) mFunctions.emplace(function);
}

bool DBFunctionChange::AreCalledBy(DBCalc const& formula) const {
  return !formula.ForEach([&](DBCalc const& node) {
    bool const isCall = node.GetOpcode() == DBCalc::kDBFncCallOp || node.GetOpcode() == DBCalc::kDBTailCallOp;
    return !isCall || !mFunctions.contains(node.Get<HBSerialKey<5>>());
  });
}

void DBFunctionChange::AddCallers() {
  std::vector<std::pair<HBSerialKey<5>, DBCalc::Ptr>> others;
  DBMemberTypedIterator<DBFunction> functions(mFileUser.GetFunctionCatalog(), DBCatalog::kByKey);
  while (DBFunction const* const function = functions.GetNext()) {
    std::string polish;
    std::uint16_t arity = 0;
    if (!function->GetBody(polish, arity)) continue;
    if (DBCalc::Ptr body = MakeTree(polish)) others.emplace_back(function->GetKey(), std::move(body));
  }
  for (bool hasMore = true; hasMore;) {
    hasMore = false;
    for (auto const& [key, body] : others)
      hasMore |= !mFunctions.contains(key) && AreCalledBy(*body) && mFunctions.insert(key).second;
  }
}

std::vector<DBFieldSpec> DBFunctionChange::FindFields() const {
  std::vector<DBFieldSpec> found;
  DBMemberTypedIterator<DBTable> tables(mFileUser.GetTableCatalog(), DBCatalog::kByKey);
  tables.SetIgnorePrivileges(true);
  while (DBTable const* const table = tables.GetNext()) {
    DBFieldCatalog& catalog = mFileUser.GetTableProxy(table->GetKey()).GetFieldCatalog();
    DBMemberTypedIterator<DBField> fields(catalog, DBCatalog::kByKey);
    fields.SetIgnorePrivileges(true);
    while (DBField const* const field = fields.GetNext()) {
      if (field->GetFieldType() != DBField::kCalculation || field->HasOptions(DBField::kUnstored)) continue;
      RefCountedObjPtr<DBCalcFormula> const formula = field->GetCalculationCode(DBField::kFieldFormula);
      DBCalc::Ptr const tree = formula ? MakeTree(formula->GetPolish()) : nullptr;
      if (tree && AreCalledBy(*tree)) found.emplace_back(table->GetKey(), field->GetKey());
    }
  }
  return found;
}

// The host does it. But his guest's copy of the file has the functions before he has taken them, and others of the process calculate from
// it, too: none of them may have a record then that would keep a value of what he refuses.
DBError DBFunctionChange::StoreAtHost(std::function<DBError()> const& store) {
  DBFile const* const file = mFileUser.GetMainFile();
  if (!file || file->CountFileUsers() < 2) return store();
  constexpr std::uint32_t kPatience = 2;  // seconds, as for an edit of the fields
  struct Locks : std::map<HBSerialKey<5>, DBLock> {
    ~Locks() {
      for (auto& [table, lock] : *this) static_cast<void>(lock.Unlock(0));
    }
  } tables;
  AddCallers();
  DBRecordContext::Get().LetChange();
  for (DBFieldSpec const& field : FindFields()) {
    if (tables.contains(field.GetTableKey())) continue;
    DBLock lock(DBLockUser(mFileUser, 0), RecordsPath(mFileUser.GetTableProxy(field.GetTableKey())),
                kDBLockW);
    if (DBError const error = lock.Lock(kPatience); error != 0)
      return error == kErrorLockConflict ? DBLockError::WithCode(error, kErrorSchemaInUse) : error;
    tables.emplace(field.GetTableKey(), lock);
  }
  return store();
}

// A recovery gives functions back what they had.
DBError DBFunctionChange::Store(std::function<DBError()> const& store, bool isForGuest) {
  bool const isRecovery = mFileUser.GetOpeningFlags() & HBFile::kOpenForRecover;
  if (mFunctions.empty() || isRecovery) return store();
  if (mFileUser.IsRemote()) return StoreAtHost(store);
  AddCallers();
  std::vector<DBFieldSpec> const followers = FindFields();
  if (followers.empty()) return store();
  DBSchema schema(mFileUser);
  // A guest has the catalog of functions locked by now, for which whoever commits definitions may wait.
  if (DBError const error = schema.Open(!isForGuest); error != 0) return error;
  for (DBFieldSpec const& field : followers) {
    DBFieldCatalog& fields = schema.GetFieldCatalog(field.GetTableKey());
    DBError error = fields.Open();
    if (error == 0) error = DBField(fields, field.GetFieldKey()).EvaluateAgain();
    if (error != 0) return error;
  }
  DBError stored = kErrorPlugInFailed;  // when it throws
  DBError const error = schema.Commit(nullptr, [&] {
    stored = store();
    mFileUser.FollowSchema();  // the records follow by what this file user knows
    return stored;
  });
  return schema.IsOpen() ? error : stored;  // whoever hears of an error takes them for not stored
}

}  // namespace Velmar
