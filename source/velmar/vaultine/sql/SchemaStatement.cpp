#include "vaultine/sql/SchemaStatement.h"

#include "DBBaseDirectory.h"
#include "DBFieldCatalog.h"
#include "DBFileUser.h"
#include "DBQueryProgramRunner.h"
#include "DBRelation.h"
#include "DBSchema.h"
#include "DBTable.h"
#include "DBTableAlias.h"
#include "DBTableProxy.h"
#include "vaultine/locks/DBLockMgr.h"
#include "vaultine/schema/DBPatience.h"

namespace VQL {

namespace {

DBError SetupExternalStorage(DBFileUser& fileUser, DBField& field, FieldDescription const& wanted) {
  HBInt32Key folder(0);
  if (!fileUser.GetBaseDirectoryCatalog().GetKeyByName(*wanted.folder, folder))
    return kErrorNoContainerFolder;
  field.SetBaseDirectoryID(folder.GetValue());
  field.SetOptions(field.GetOptions() | DBField::kRemoteContainer);
  if (!wanted.openPath) return 0;
  field.SetOptions(field.GetOptions() | DBField::kOpenContainer);
  return field.SetCalculation(DBField::kStoragePathFormula, field.GetBaseTableKey(), Text(*wanted.openPath));
}

void SetDefault(DBField& field, FieldDescription const& wanted) {
  if (wanted.variable) {
    field.SetSqlEntryVariable(*wanted.variable);
  } else {
    field.SetSqlEntryConstant(wanted.constant);
  }
}

DBError CreateField(DBFieldCatalog& catalog, FieldDescription const& wanted) {
  DBField field(catalog, KUnknown);
  if (DBError const error = field.Create(); error != 0) return error;
  DBError error = field.SetName(wanted.name);
  if (error == kErrorNotFormulaName) error = 0;
  if (error == 0) {
    field.SetSqlDataType(wanted.type, wanted.size, wanted.scale);
    field.SetMaxRepetitions(static_cast<std::uint16_t>(wanted.repetitions));
    if (wanted.variable || !wanted.constant.empty()) SetDefault(field, wanted);
    field.SetOptions(field.GetOptions() | wanted.options);
    field.SetValidationOptions(field.GetValidationOptions() | wanted.validation);
    if (wanted.folder) error = SetupExternalStorage(catalog.GetFileUser(), field, wanted);
  }
  if (error == 0) return field.Commit();
  field.Abort();
  return error;
}

DBError Finish(DBSchema& schema, DBError error) {
  if (error == 0) error = schema.Commit();
  if (error != 0) schema.Abort();
  return error;
}

}  // namespace

DBError SchemaStatement::Run() {
  switch (mChange) {
    case StatementNode::kCreateTable:
      return CreateTable();
    case StatementNode::kDropTable:
      return mTable == KUnknown ? DBError(kErrorNoTable) : DropTable(mFileUser, mTable);
    case StatementNode::kTruncate:
      return Truncate();
    case StatementNode::kCreateIndex:
      return CreateIndex();
    case StatementNode::kDropIndex:
      return DropIndex();
    default:
      return AlterTable();
  }
}

DBError SchemaStatement::Edit(std::function<DBError(DBFieldCatalog&)> const& change) {
  if (mTable == KUnknown) return kErrorNoTable;
  DBSchema schema(mFileUser);
  DBFieldCatalog& fields = schema.GetFieldCatalog(mTable);
  if (fields.GetSchemaPtr() != &schema) return kErrorExternalTable;
  DBError error = fields.Open();
  if (error == 0) error = change(fields);
  return Finish(schema, error);
}

// --- Tables ------------------------------------------------------------------------------------------------

DBError SchemaStatement::CreateTable() {
  if (mName.empty()) return kErrorNotPossible;
  DBSchema schema(mFileUser);
  DBTableCatalog& tables = schema.GetTableCatalog();
  DBError error = schema.Open();
  if (error == 0) error = tables.Open();
  if (error != 0) return Finish(schema, error);
  if (!schema.GetTableAliasCatalog().IsNameUnique(mName, KUnknown)) return Finish(schema, kErrorNameInUse);
  DBTable table(tables, KUnknown);
  error = table.Create();
  if (error == 0) error = table.SetName(mName);
  if (error == kErrorNotFormulaName) error = 0;
  if (error == 0) error = table.Commit();
  if (error != 0) return Finish(schema, error);
  DBFieldCatalog& fields = schema.GetFieldCatalog(table.GetKey());
  error = fields.Open();
  for (FieldDescription const& field : mFields) {
    if (error == 0) error = CreateField(fields, field);
  }
  return Finish(schema, error);
}

DBError SchemaStatement::AlterTable() {
  FieldDescription const& wanted = mFields[0];
  return Edit([&](DBFieldCatalog& fields) -> DBError {
    if (mChange == StatementNode::kAddColumn) {
      // A field of the file's own has no column there that could take its values.
      return mFileUser.GetTableProxy(mTable).IsForeignTable() ? DBError(kErrorExternalTable)
                                                              : CreateField(fields, wanted);
    }
    if (wanted.key == KUnknown) return kErrorNoField;
    DBField field(fields, wanted.key);
    if (mChange == StatementNode::kDropColumn) return field.Delete();
    if (DBError const error = field.Open(); error != 0) return error;
    SetDefault(field, wanted);
    return field.Commit();
  });
}

DBError DropTable(DBFileUser& fileUser, HBSerialKey<5> const& table) {
  DBSchema schema(fileUser);
  DBTableAliasCatalog& aliases = schema.GetTableAliasCatalog();
  DBTableAlias alias(aliases, table);
  if (!alias.Exists()) return kErrorNoTable;
  DBError error = schema.Open();
  if (error == 0) error = schema.GetTableCatalog().Open();
  if (error == 0) error = schema.GetRelationCatalog().Open();
  if (error == 0) error = aliases.Open();
  for (auto const& [neighbour, key] : alias.GetLinks()) {
    if (error != 0) break;
    error = DBRelation(schema.GetRelationCatalog(), key).Delete();
  }
  bool const isHere = !alias.IsExternalTable() || alias.IsForeignTable(true);
  HBSerialKey<5> const base = alias.GetBaseTableKey();
  if (error == 0) error = alias.Delete();
  if (error == 0 && isHere && aliases.GetAllLocalTableAliases(base).empty())
    error = DBTable(schema.GetTableCatalog(), base).Delete();
  return Finish(schema, error);
}

DBError SchemaStatement::Truncate() {
  if (mTable == KUnknown) return kErrorNoTable;
  DBTableProxy& table = mFileUser.GetTableProxy(mTable);
  if (DBError const error = table.GetStatus(); error != 0) return error;
  if (table.IsForeignTable()) return kErrorNotAvailable;
  DBFileUser& owner = table.GetFileUser();
  if (!owner.HasGlobalAccess()) return kErrorAccessDenied;
  // Who works in the table is a reason to refuse at once, but not who has paused the file.
  struct Change : DBLock {
    using DBLock::DBLock;
    ~Change() override { static_cast<void>(Unlock(0)); }
  } change(DBLockUser(owner, DBLockMgr::NextTransactionId()), DBLock::MakePath(owner, KNull), kDBLockIX);
  if (DBError const error = LockOutCopies(change, owner); error != 0) return error;
  constexpr std::uint32_t kNoTimeout = 0;
  std::uint32_t const id = DBLockMgr::NextTransactionId();
  DBLockUser const user(owner, id);
  DBLockPathPtr const place = DBLock::MakePath(owner, table.GetTableKey());
  try {
    DBError const error = DBLockMgr::Get().Lock(kDBLockW, user, place, kNoTimeout, nullptr);
    return error != 0 ? error : DBQueryProgramRunner(owner).DeleteTable(table.GetTableKey(), true, id);
  } catch (...) {  // nobody else would let go of it, and others would wait
    static_cast<void>(DBLockMgr::Get().Unlock(user, place, kDBLockAny, 0, DBMesgAddr::sNoAddress));
    throw;
  }
}

// --- Indexes -----------------------------------------------------------------------------------------------

DBError SchemaStatement::CreateIndex() {
  if (mTable == KUnknown) return kErrorNotPossible;
  HBSerialKey<5> const& key = mFields[0].key;
  if (key == KUnknown) return kErrorNoField;
  DBField field(mFileUser, mTable, key);
  if (field.HasOptions(DBField::kIndexed)) return kErrorHasIndex;
  if (field.HasOptions(DBField::kNotIndexable)) {
    DBError const error = Edit([&](DBFieldCatalog& fields) -> DBError {
      DBField allowed(fields, key);
      if (DBError const refused = allowed.Open(); refused != 0) return refused;
      allowed.SetOptions(allowed.GetOptions() & ~std::uint32_t{DBField::kNotIndexable});
      return allowed.Commit();
    });
    if (error != 0) return error;
    field.ClearCachedData();
  }
  return field.BuildIndexIfMissing(DBField::kIndexed);
}

DBError SchemaStatement::DropIndex() {
  bool hadIndex = false;
  DBError const error = Edit([&](DBFieldCatalog& fields) -> DBError {
    if (mFields[0].key == KUnknown) return kErrorNoField;
    DBField field(fields, mFields[0].key);
    hadIndex = field.GetIndexingChoice() != DBField::kNoIndex;
    if (DBError const refused = field.Open(); refused != 0) return refused;
    field.SetOptions((field.GetOptions() & ~std::uint32_t{DBField::kIndexMask}) | DBField::kNotIndexable);
    return field.Commit();
  });
  return error == 0 && !hadIndex ? DBError(kErrorNoIndex) : error;
}

}  // namespace VQL
