#pragma once

#include <atomic>
#include <map>
#include <mutex>
#include <optional>

#include "DBMemberOrdering.h"
#include "DBSchema.h"

namespace Velmar {

class DBCatalogList;
class DBTable;
class DBTableIdentity;
class DBTableAliasCatalog;
class DBTableProxy;

// An occurrence: a table as it stands in the graph of relationships. Formulas and finds name tables by their
// occurrences. Set to the key of a table, it stands for that table itself. Its relationships are deleted before it can be (13).
class VELMAR_EXPORT DBTableAlias : public DBSchemaMember {
public:
  // How an application draws it; the engine keeps this for it.
  struct ViewAttributes {
    double rectangle[4] = {};  // left, top, right, bottom
    std::uint32_t words[2] = {};
    std::uint32_t color = 0x777777FF;
  };
  struct Definition {
    HBSerialKey<5> file = KLocalToFile;  // a reference, when the table is in another file
    HBSerialKey<5> table = KUnknown;
    ViewAttributes view;
  };
  static bool IsBaseTable(HBAbstractKey const& key) noexcept { return IsBaseTableKey(key); }
  static bool IsAliasTable(HBAbstractKey const& key) noexcept { return IsAliasTableKey(key); }
  static bool IsTempTable(HBAbstractKey const& key) noexcept { return IsTempTableKey(key); }

  DBTableAlias(DBTableAliasCatalog& catalog, HBAbstractKey const& key);
  void ClearCachedData() override;

  using DBSchemaMember::Create;
  // Of a table's own key: of an occurrence, GetBaseTableKey tells it.
  DBError Create(HBSerialKey<5> const& baseTable, HBSerialKey<5> const& file = KLocalToFile);
  HBSerialKey<5> const& GetBaseTableKey() const { return GetDefinition().table; }
  HBSerialKey<5> const& GetBaseTableFileKey() const { return GetDefinition().file; }
  void SetBaseTableKey(HBSerialKey<5> const& table);
  void SetBaseTableFile(HBSerialKey<5> const& file);
  ViewAttributes const& GetViewAttributes() const { return GetDefinition().view; }
  void SetViewAttributes(ViewAttributes const& view);
  bool IsExternalTable() const { return !(GetBaseTableFileKey() == KLocalToFile); }
  DBFileUser& GetBaseTableFile() const;  // that has the table; one without a file when it can't be reached
  // Why it can't be used: 106, 117 for a missing reference, or what keeps the other file from being opened.
  DBError GetAccessError() const;
  DBFieldCatalog& GetFieldCatalog() const { return GetSchemaCatalog().GetFieldCatalog(GetKey()); }
  // Of an external source, whose fields are in this file all the same; or, unless `here`, of another file's source.
  bool IsForeignTable(bool here = false) const;
  RefCountedObjPtr<DBTableIdentity> GetTableIdentity() const;
  DBTableProxy& GetTableProxy() const;

  unistring GetName() const override;
  DBError SetName(unistring const& name) override;
  DBError ValidateName(unistring const& name) const override;
  DBError Validate(InteractiveErrorHandler* handler) override;
  DBError Duplicate(DBCatalogMember const& source) override;

  // Its neighbours in the graph, each with the relationship that leads there.
  std::vector<std::pair<HBSerialKey<5>, HBSerialKey<7>>> GetLinks() const;
  bool GetLink(HBAbstractKey const& neighbour, HBAbstractKey& relation) const;
  void AddLink(HBAbstractKey const& neighbour, HBAbstractKey const& relation);
  bool DeleteLink(HBAbstractKey const& neighbour);
  bool HasRelated() const { return !GetLinks().empty(); }
  bool HasCascade() const;  // deleting here deletes related records

  bool DoRecover(Task& task, RecoverInfo& info) override;

protected:
  DBError DoCommitProcessing(InteractiveErrorHandler*) override;
  DBError DoDeleteProcessing(InteractiveErrorHandler* handler) override;

private:
  Definition const& GetDefinition() const;
  void PutDefinition();

  mutable Definition mDefinition;
  mutable bool mIsLoaded = false;
};

// The occurrences of a file, and the graph of its relationships: a forest, so that one path at most leads
// from one occurrence to another.
class VELMAR_EXPORT DBTableAliasCatalog : public DBSchemaCatalog, public M_DBNameList, public M_DBCustomList {
public:
  explicit DBTableAliasCatalog(DBFileUser& fileUser);

  std::unique_ptr<DBCatalogMember> MakeMember(HBAbstractKey const& key) override {
    return std::make_unique<DBTableAlias>(*this, key);
  }
  bool ValidateMemberKey(HBAbstractKey const& key) const override {
    return key.IsValidSerialKey() && IsAliasTableKey(key);
  }
  DBError GenerateMemberKey(HBAbstractKey& key) override;  // 8204: none is left
  bool HasAccessControl() const override { return true; }
  bool HasAccessToMember(HBAbstractKey const& key) const override;
  void ClearCachedData() override;
  void ClearCachedData(HBAbstractKey const& key, DBCatalogMember const* spare) override;

  DBError ConnectAliases(HBSerialKey<5> const& a, HBSerialKey<5> const& b, HBAbstractKey const& relation);
  void DisconnectAliases(HBSerialKey<5> const& a, HBSerialKey<5> const& b);
  // The first of the occurrences, those of a way perhaps, that has a direct relationship by the field.
  HBSerialKey<5> FindMatchField(std::vector<HBSerialKey<5>> const& occurrences, HBSerialKey<5> const& field);
  // The first relationship on the way; false when no way leads there.
  bool GetNextRelation(HBAbstractKey const& from, HBAbstractKey const& to, HBAbstractKey& relation) const;
  // Appends the occurrences on the way, both ends too.
  bool GetRelatedTableList(HBSerialKey<5> const& from, HBSerialKey<5> const& to,
                           std::vector<HBSerialKey<5>>& path);

  HBSerialKey<5> GetBaseTableKey(HBAbstractKey const& key);     // a table's own key comes back as it is
  DBFileUser& GetBaseFileUser(HBAbstractKey const& key) const;  // that has the table of a table or occurrence
  HBSerialKey<5> GetFirstTableAliasKey(HBAbstractKey const& baseTable);
  HBSerialKey<5> GetFirstTableAliasKey(DBFileUser const& fileUser, HBAbstractKey const& baseTable);
  std::vector<HBSerialKey<5>> GetAllLocalTableAliases(HBAbstractKey const& baseTable);
  // After a table got another name, whose commit calls it: its occurrences that had the old one, perhaps with a number, follow. Where
  // another one has the new name already, they keep theirs.
  DBError UpdateAliasNames(DBTable const& table, unistring const& oldName);

protected:
  DBError DoCommitProcessing(InteractiveErrorHandler* handler) override;
  HBKey<2> GetDerivedListKey() const override { return KDependencies; }
  bool StoreDerivedList(HBPosition const& target, HBPosition const& edited) const override;
  bool DoRecover(Task& task, RecoverInfo& info) override;

private:
  friend class DBDepend;
  friend class DBTableAlias;
  DBCatalogList GetWays(HBAbstractKey const& from) const;  // to the others, each with its first step

  // The occurrences of each table, by their keys.
  struct Place {
    HBSerialKey<5> alias;
    HBSerialKey<5> file;
  };
  std::vector<Place> GetPlaces(HBAbstractKey const& baseTable);

  std::mutex mDefinitionsMutex;
  std::map<HBSerialKey<7>, DBTableAlias::Definition> mDefinitions;  // while the catalog is not open
  std::optional<std::map<HBSerialKey<5>, std::vector<Place>>> mPlaces;
  std::atomic<bool> mHasCurrentLists{false};  // of triggers: none in the file comes from an older version
  std::uint32_t mChanges = 0;                 // places that were read before the last one are not kept
};

}  // namespace Velmar
