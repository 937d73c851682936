#pragma once

#include <functional>
#include <memory>
#include <mutex>
#include <vector>

#include "DBCatalog.h"

namespace Velmar {

class DBField;
class DBFieldCatalog;
class DBLock;
class DBRelationCatalog;
class DBTableAliasCatalog;
class DBTableCatalog;
class M_DBNameList;

// One edit of a file's tables, fields, occurrences and relationships. All changes are made through its
// catalogs and are put in place together by its Commit, or not at all. A catalog that is committed by itself is in place at once, without
// the others, and stays so when the rest is given up. What follows from it needs the others, though: records that are there already get no
// values of its new calculations then, and so applications commit the edit. Only one edit of a file is open at a time: a second
// one gets 303, and a catalog of it answers 8003 while somebody uses what it has. Both pass: try again after a moment.
// Each catalog is opened before its members can be made, changed or deleted (8000); a new table opens that of the occurrences. As long as
// somebody has the fields of a table open, none of its serial numbers are given out, and new records answer 303: an application that lets
// people think about fields opens them when they are done.
class VELMAR_EXPORT DBSchema {
public:
  explicit DBSchema(DBFileUser& fileUser);
  ~DBSchema();  // aborts what was not committed
  DBSchema(DBSchema const&) = delete;
  DBSchema& operator=(DBSchema const&) = delete;

  DBFileUser& GetFileUser() const noexcept { return mFileUser; }
  // 207: the user may not change the schema. Whoever has locked what another edit may need doesn't wait until that is committed.
  DBError Open(bool waits = true);
  bool IsOpen() const noexcept { return mLock != nullptr; }
  bool IsDirty() const;
  DBError Validate(InteractiveErrorHandler* handler = nullptr);
  // After an error the edit stays open; when it doesn't, it is in place, and records that couldn't follow it (809: the disk is full) do so
  // with the next edit of their table, or opening of the file. 13: a table or a field that was created is not committed yet, or a
  // relationship that has got other tables.
  // 303: somebody holds records of a table whose stored values follow the edit, and he may do that for long.
  // `store` puts other things in place that the records follow, too. What it answers is the result.
  // Whoever is asked meanwhile, such as a task handler, can't commit the same edit (13). When he aborts it, that comes with the end: 1, or
  // nothing when it was in place already.
  DBError Commit(InteractiveErrorHandler* handler = nullptr, std::function<DBError()> const& store = {});
  void Abort();

  DBTableCatalog& GetTableCatalog() noexcept { return *mTables; }
  DBTableAliasCatalog& GetTableAliasCatalog() noexcept { return *mAliases; }
  DBRelationCatalog& GetRelationCatalog() noexcept { return *mRelations; }
  // Of a table, or of the one behind an occurrence.
  DBFieldCatalog& GetFieldCatalog(HBAbstractKey const& table);
  DBError StripAllCalculationText();  // for a file that is handed on: formulas still work
  DBError CreateDefaultTable(HBSerialKey<5>* key = nullptr);  // named after the file
  // Puts in order what a damaged file has left of its tables, fields and relationships, and of their records; see
  // DBCatalog::Recover. False: it was refused or stopped, and the definitions are as they were.
  bool Recover(Task& task, RecoverInfo& info);

private:
  struct Committing;
  struct Edit;
  DBError ValidateCatalogs(InteractiveErrorHandler* handler);
  DBError Store(InteractiveErrorHandler* handler, std::function<DBError()> const& store);
  DBError PrepareAll(Edit& edit, InteractiveErrorHandler* handler);
  static DBError Prepare(DBCatalog& catalog, InteractiveErrorHandler* handler);
  DBError PutInPlace(Edit& edit);
  DBError LetRecordsFollow(Edit const& edit, std::function<DBError()> const& store, DBError error);
  DBFieldCatalog& FindFieldCatalog(HBAbstractKey const& baseTable);
  void DropFieldsWithoutTable();
  void ReleaseTableLocks();
  bool HasNewOpenMembers();
  bool HasUncommittedWays() const;
  void RecoverCatalogs(Task& task, RecoverInfo& info);

  DBFileUser& mFileUser;
  std::shared_ptr<DBFileUser> const mOwner;  // an edit keeps the file open
  std::unique_ptr<DBLock> mLock;
  bool mIsCommitting = false;
  bool mIsInPlace = false;  // what follows in the records is still to be done
  bool mIsGivenUp = false;  // while it was being committed
  std::unique_ptr<DBTableCatalog> mTables;
  std::unique_ptr<DBTableAliasCatalog> mAliases;
  std::unique_ptr<DBRelationCatalog> mRelations;
  std::mutex mFieldCatalogsMutex;
  std::vector<std::unique_ptr<DBFieldCatalog>> mFieldCatalogs;
};

// The catalogs of a schema. One that belongs to an edit changes with it; the others are for reading.
class VELMAR_EXPORT DBSchemaCatalog : public DBCatalog {
public:
  DBSchema* GetSchemaPtr() const noexcept { return mSchema; }
  void SetSchemaPtr(DBSchema* schema) noexcept { mSchema = schema; }
  DBError Open(bool force = false) override;

  DBTableCatalog& GetTableCatalog() const;
  DBTableAliasCatalog& GetTableAliasCatalog() const;
  DBRelationCatalog& GetRelationCatalog() const;
  DBFieldCatalog& GetFieldCatalog(HBAbstractKey const& table) const;

protected:
  DBSchemaCatalog(DBFileUser& fileUser, HBAbstractKey const& key, HBAbstractKey const& path)
      : DBCatalog(fileUser, key, path, kLocksAllMembers | kNeedMemberNameUnique) {}

private:
  DBSchema* mSchema = nullptr;
};

// What tables, fields, occurrences and relationships have in common. Each finds its neighbours in the same edit.
class VELMAR_EXPORT DBSchemaMember : public DBCatalogMember {
public:
  DBSchemaCatalog& GetSchemaCatalog() const noexcept {
    return static_cast<DBSchemaCatalog&>(GetParentCatalog());
  }
  DBSchema* GetSchemaPtr() const override { return GetSchemaCatalog().GetSchemaPtr(); }
  DBTableCatalog& GetTableCatalog() const { return GetSchemaCatalog().GetTableCatalog(); }
  DBTableAliasCatalog& GetTableAliasCatalog() const { return GetSchemaCatalog().GetTableAliasCatalog(); }
  DBRelationCatalog& GetRelationCatalog() const { return GetSchemaCatalog().GetRelationCatalog(); }

protected:
  DBSchemaMember(DBSchemaCatalog& catalog, HBAbstractKey const& key) : DBCatalogMember(catalog, key) {}
  // What all kinds ask of a name; formulas ask for more.
  DBError CheckName(unistring const& name, M_DBNameList const& names) const;
  // When it commits: another member may have taken the name since, and a new one may have none.
  DBError CheckNameAgain(M_DBNameList const& names) const;
};

}  // namespace Velmar
