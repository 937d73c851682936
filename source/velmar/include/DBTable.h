#pragma once

#include "DBMemberOrdering.h"
#include "DBSchema.h"
#include "DBTableIdentity.h"

namespace Velmar {

class DBTableCatalog;

// A table of a file. Its records, fields and indexes lie under its key at the root of the file. Statements and formulas know it by the
// names of its occurrences (DBTableAlias): a new one gets one, and when it is renamed, so are those of its name. When it is deleted they
// stay, and keep their names from the next table: delete them, too. So may those of a table that an older release has renamed, which have
// its former name: rename them before there is a new table of that name, or its statements reach the old one. A copy that Duplicate makes
// has no fields.
class VELMAR_EXPORT DBTable : public DBSchemaMember {
public:
  DBTable(DBTableCatalog& catalog, HBAbstractKey const& key);

  // Where its records are: KLocalToFile, or the reference of an external source.
  HBSerialKey<5> GetFileRefKey() const;
  void SetFileRefKey(HBAbstractKey const& key) { SetMemberData(KFileReferences, key); }
  bool IsShadowTable() const { return !(GetFileRefKey() == KLocalToFile); }
  // One of this file has its key; one of an external source has what the source calls it. Null: it can't be read.
  class QuenlarTableIdentity;
  RefCountedObjPtr<DBTableIdentity> GetTableIdentity() const;
  void SetTableIdentity(DBTableIdentity const& identity);
  // The first field of the highest confidence that reaches the least one; see
  // DBField::GetPrimaryKeyConfidence.
  HBSerialKey<5> GetMostLikelyPrimaryKeyField(std::uint16_t least, std::uint16_t* confidence = nullptr) const;
  DBError ValidateName(unistring const& name) const override;

  bool DoRecover(Task& task, RecoverInfo& info) override;

protected:
  DBError DoCommitProcessing(InteractiveErrorHandler* handler) override;
  DBError DoDeleteProcessing(InteractiveErrorHandler* handler) override;
};

class VELMAR_EXPORT DBTable::QuenlarTableIdentity : public DBTableIdentity {
public:
  explicit QuenlarTableIdentity(HBSerialKey<5> const& table = KUnknown)
      : DBTableIdentity(KLocalToFile), mTable(table) {}
  bool operator==(DBTableIdentity const& other) const override {
    auto const* const same = dynamic_cast<QuenlarTableIdentity const*>(&other);
    return same && same->mTable == mTable;
  }
  bool ReadFromStream(SwapIStream& stream) override { return stream.GetKey(mTable.GetKeyString(), 6); }
  void WriteToStream(SwapOStream& stream) const override { stream.PutKey(mTable.GetKeyString()); }

private:
  HBSerialKey<5> mTable;
};

// By where the records are.
class VELMAR_EXPORT DBTableFilter : public DBCatalog::DBMemberFilter {
public:
  DBTableFilter(DBTableCatalog& catalog, HBAbstractKey const& source) : mCatalog(catalog), mSource(source) {}
  bool MemberSatisfiesFilter(HBAbstractKey const& key) override;

private:
  DBTableCatalog& mCatalog;
  HBSerialKey<5> const mSource;
};

// The tables of a file. Their records go with them.
class VELMAR_EXPORT DBTableCatalog : public DBSchemaCatalog, public M_DBNameList, public M_DBCustomList {
public:
  explicit DBTableCatalog(DBFileUser& fileUser);
  ~DBTableCatalog() override;

  std::unique_ptr<DBCatalogMember> MakeMember(HBAbstractKey const& key) override {
    return std::make_unique<DBTable>(*this, key);
  }
  bool TableExists(HBAbstractKey const& key) const;  // also a temporary one
  // Those of one source, KLocalToFile for the file itself; KNull: all.
  std::unique_ptr<DBMemberTypedIterator<DBTable>> MakeTableIterator(OrderingID ordering,
                                                                    HBAbstractKey const& source);
  bool ValidateMemberKey(HBAbstractKey const& key) const override {
    return key.IsValidSerialKey() && IsBaseTableKey(key);
  }
  DBError GenerateMemberKey(HBAbstractKey& key) override;
  bool HasAccessControl() const override { return true; }
  bool HasAccessToMember(HBAbstractKey const& key) const override;
  DBError Validate(InteractiveErrorHandler* handler) override;
  DBError Commit(bool abortOnError = true, InteractiveErrorHandler* handler = nullptr) override;
  // The last steps of a commit that deletes tables: their data go, and once the file is free for others they may work again (false).
  void FinishDeletion(bool committed);
  void HoldDeletedLists();  // until then; before the file is locked for it
  // What lies under the key of a table that the catalog has no more.
  static void DeleteData(DBFileUser& fileUser, HBSerialKey<5> const& table);

protected:
  DBError DoCommitProcessing(InteractiveErrorHandler* handler) override;
  DBError StoreCommitted() override;
  bool DoRecover(Task& task, RecoverInfo& info) override;

private:
  bool mHoldsDeletedLists = false;
  std::vector<std::pair<HBSerialKey<7>, std::unique_ptr<DBLock>>> mDeleted;  // nobody works in them any more
};

}  // namespace Velmar
