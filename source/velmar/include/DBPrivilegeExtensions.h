#pragma once

#include <cstdint>
#include <mutex>
#include <set>
#include <vector>

#include "DBMemberOrdering.h"
#include "DBSecurityCatalog.h"

namespace Velmar {

class DBPrivilegeExtensionsCatalog;

// A right with a keyword, such as to come as a client of a certain kind, and the privilege sets that have it.
// Logins ask for it: whoever has come by it goes on when it is taken from his set. To end that at once, disable his account.
// Changes need it open, and do nothing otherwise.
class VELMAR_EXPORT DBPrivilegeExtensions : public DBCatalogMember {
public:
  enum SharingState : std::uint8_t { kAllSets = 0, kListedSets = 1, kNoSet = 2 };
  // Guests on other machines need kApp: files that nobody shares with their privilege set are not there for them (802).
  enum BuiltInExtensions : std::uint8_t {
    kPagelane = 0,
    kXDBC = 1,
    kApp = 2,
    kReauthenticate10 = 3,
    kXML = 4,
    kPHP = 5,
    kExtScriptAccess = 6,
    kURLScript = 7,
    kREST = 8,
  };
  static constexpr char16_t const* kBuiltInExtensions[] = {u"qnpagelane",         u"qnxdbc",      u"qnapp",
                                                           u"qnreauthenticate10", u"qnxml",       u"qnphp",
                                                           u"qnextscriptaccess",  u"qnurlscript", u"qnrest"};

  DBPrivilegeExtensions(DBPrivilegeExtensionsCatalog& catalog, HBAbstractKey const& key);
  DBPrivilegeExtensions(DBFileUser const& fileUser, HBAbstractKey const& key);
  DBPrivilegeExtensions(DBFileUser const& fileUser, BuiltInExtensions which);

  SharingState GetSharingState() const;
  unistring GetDescription() const;
  void SetDescription(unistring const& text) { SetMemberData(KDescription, text); }

  std::vector<HBSerialKey<7>> GetPrivilegeSetList() const;
  bool IsPrivilegeSetInList(HBAbstractKey const& privilegeSet) const;
  bool AnyPrivilegeSetInList() const;
  void AddPrivilegeSet(HBAbstractKey const& privilegeSet);
  void AddAllPrivilegeSets();  // those of now, not those to come
  void RemovePrivilegeSet(HBAbstractKey const& privilegeSet);
  void RemoveAllPrivilegeSets();

  DBError Duplicate(DBCatalogMember const& source) override;   // for sets of the same name in another file
  DBError ValidateName(unistring const& name) const override;  // 19: letters and digits only
  CRC ComputeCRC() const override;
  bool DoRecover(Task& task, RecoverInfo& info) override;

protected:
  DBError DoCommitProcessing(InteractiveErrorHandler* handler) override;

private:
  void SetSharingState(SharingState state);
};

// Its questions about keywords may be asked on any thread.
class VELMAR_EXPORT DBPrivilegeExtensionsCatalog : public DBSecurityCatalog, public M_DBNameList {
public:
  explicit DBPrivilegeExtensionsCatalog(DBFileUser& fileUser);

  DBError Create() override;                  // with those that the engine knows
  DBError Open(bool force = false) override;  // 207: not this user
  std::unique_ptr<DBCatalogMember> MakeMember(HBAbstractKey const& key) override {
    return std::make_unique<DBPrivilegeExtensions>(*this, key);
  }
  DBError MayStore(DBCatalogMember const* member, bool deleting) override;
  bool IsEnabled(unistring const& keyword);  // for any privilege set
  bool HasBeenTampered();
  void DeleteCustomListNodeForConversion();  // older files have an order of their users' there
  void ClearCachedData() override;
  void ClearCachedData(HBAbstractKey const& key, DBCatalogMember const* spare) override;

private:
  std::mutex mMutex;
  std::set<unistring> mEnabled;
  bool mEnabledIsKnown = false;
};

}  // namespace Velmar
