#pragma once

#include <array>
#include <cstdint>
#include <memory>
#include <vector>

#include "DBMemberOrdering.h"
#include "support/Path.h"

namespace Velmar {

class DBAuthenticationInfo;
class DBFileRefCatalog;

// Another source of data by name: a file, which is looked for at several places, or an external source.
// Tables and value lists of a file name others by the keys of these. A file lets in those that DBAuthFileCatalog::AddAuthorization has
// named, and is opened by itself, with the login of the file that refers to it, when DBSession::SetAutoOpenMode allows it.
class VELMAR_EXPORT DBFileReference : public DBCatalogMember {
public:
  // What an external source asks for. Name and password are formulas; they are stored so that a look at the
  // file does not show them.
  struct OdbcAuthProperties {
    unistring userName;
    unistring password;
    unistring servicePrincipal;  // for single sign-on
    bool prompts = false;        // the user is asked each time
    bool usesSingleSignOn = false;
  };
  // Which of its tables are shown.
  struct OdbcFilterProperties {
    unistring catalogName;
    unistring schemaName;
    unistring tableName;
    std::array<bool, 4> switches{};
  };

  DBFileReference(DBFileRefCatalog& catalog, HBAbstractKey const& key);
  DBFileReference(DBFileUser const& fileUser, HBAbstractKey const& key);
  DBError ValidateName(unistring const& name) const override;
  DBError Duplicate(DBCatalogMember const& source) override;

  // Where it is looked for, in this order. Relative paths begin at the folder of the file that refers to it.
  std::vector<UniversalPath> GetUniversalPathList() const;
  UniversalPath GetFirstUniversalPath() const;  // an empty one when there is none
  bool Set(std::vector<UniversalPath> const& paths);
  bool Set(UniversalPath const& path) { return Set(std::vector{path}); }
  unistring GetUniversalPathListAsString(char16_t separator = u'\r') const;
  bool SetUniversalPathListFromString(unistring const& text, char16_t separator = u'\r');
  bool HasData() const;

  static bool IsForeignReference(UniversalPath const& path);
  bool IsForeignReference() const { return IsForeignReference(GetFirstUniversalPath()); }
  bool IsOdbcReference() const { return IsForeignReference(); }
  bool IsQuenlarReference() const;  // a database file, perhaps named by a variable

  // The file user of the session for the file that it names; see DBFileUser::GetReferencedFileUser.
  DBError GetReferencedFileUser(std::shared_ptr<DBFileUser>& fileUser, bool open = true,
                                bool retry = false) const;

  unistring GetDsn() const { return GetFirstUniversalPath().GetName(); }
  bool SetDsn(unistring const& dsn) { return Set(UniversalPath(kType_Odbc, {}, dsn)); }
  OdbcAuthProperties GetOdbcAuthProperties() const;
  // A formula that can't be stored leaves a source that asks for the credentials. 8000: the reference is not
  // open.
  DBError SetOdbcAuthProperties(OdbcAuthProperties const& properties, bool& userNameIsInvalid);
  void GetOdbcAuthentication(DBAuthenticationInfo& credentials) const;  // what a connection logs in with
  OdbcFilterProperties GetOdbcFilterProperties() const;
  bool SetOdbcFilterProperties(OdbcFilterProperties const& properties);
  void StripAllCalculationText();
  bool CalculationUsesField(std::vector<HBSerialKey<5>> const& tables, HBSerialKey<5> const& field) const;
  bool DoRecover(Task& task, RecoverInfo& info) override;

  // Goes into how credentials are stored. Files are read with the one that they were written with, so an
  // engine sets its own, if at all, before it opens any.
  static std::array<unsigned char, 12> sCredentialSeed;

private:
  std::uint16_t GetOdbcFlags() const;
  void ReadCredentials(HBPosition& plain) const;
};

// What other files and sources a file refers to.
class VELMAR_EXPORT DBFileRefCatalog : public DBCatalog, public M_DBNameList, public M_DBCustomList {
public:
  explicit DBFileRefCatalog(DBFileUser& fileUser);

  std::unique_ptr<DBCatalogMember> MakeMember(HBAbstractKey const& key) override {
    return std::make_unique<DBFileReference>(*this, key);
  }
  void Abort() override;

  // The first one by key, or null.
  std::unique_ptr<DBFileReference> Find(unistring const& name);
  std::unique_ptr<DBFileReference> Find(UniversalPath const& path);
  std::unique_ptr<DBFileReference> Find(std::vector<UniversalPath> const& paths);
  std::unique_ptr<DBFileReference> Find(DBFileUser const& fileUser);  // that leads to this open file

  DBError StripAllCalculationText();
  // The first with credentials that read the field of one of the occurrences; KUnknown when none does.
  HBSerialKey<7> FindFieldReference(std::vector<HBSerialKey<5>> const& tables, HBSerialKey<5> const& field);
};

}  // namespace Velmar
