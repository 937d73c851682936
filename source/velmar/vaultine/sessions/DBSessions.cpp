#include "vaultine/sessions/DBSessions.h"

#include <filesystem>

#include "DBBaseDirectory.h"
#include "DBField.h"
#include "DBFontMapper.h"
#include "DBNotifications.h"
#include "DBPrivileges.h"
#include "DBSession.h"
#include "DBUserAccount.h"
#include "support/ApplicationInfo.h"
#include "support/FileBelow.h"
#include "vaultine/accounts/DBSharing.h"
#include "vaultine/files/DBRowLocks.h"
#include "vaultine/files/UsedForGuests.h"
#include "vaultine/locks/DBLockSessions.h"
#include "vaultine/locks/DBLockUser.h"
#include "vaultine/schema/DBSchemaContext.h"
#include "vaultine/storage/HBEngine.h"

namespace Velmar {

namespace {

class LockSessions : public DBLockSessions {
public:
  DBLockFileUser Describe(DBFileUser const& fileUser) override {
    DBLockFileUser described;
    described.sessionId = fileUser.GetSessionID();
    described.hostFileId = described.clientFileId = fileUser.GetSerialNumber();
    described.isHosted = fileUser.IsRemote();
    described.hostLogin = fileUser.GetHostLogin();
    if (described.isHosted) {  // also by another one, for whom this host is a guest himself
      described.hostFileId = fileUser.GetMainFile()->GetRemoteSerialNumber();
      described.connection = fileUser.GetMainFile()->GetConnection();
    } else if (fileUser.GetGuest()) {
      described.sessionId = fileUser.GetGuestSession();
      described.connection = fileUser.GetGuest();
    }
    described.isOpen = fileUser.HasFile();
    described.tempFile = fileUser.GetTempFile();
    return described;
  }
  unistring GetDisplayName(DBFileUser const& fileUser) override { return fileUser.GetDisplayName(); }
  bool GetHolderNames(DBLockUser const& user, std::int32_t fileId, unistring& name,
                      unistring& account) override {
    if (RCConnection* const guest = user.GetConnection())
      return DBSharing::Get().GetGuestNames(*guest, user.GetSessionId(), fileId, name, account);
    return DBSession::GetUserNames(user.GetSessionId(), fileId, name, account);
  }
  bool GetAccountName(DBLockUser const& user, std::int32_t fileId, unistring& account) override {
    unistring name;
    return GetHolderNames(user, fileId, name, account);
  }
  void SendMesg(DBMesg const& message) override {
    DBMesg copy(message);
    DBNotifications::SendMesg(copy, true);
  }
  void ProcessNotifications(std::uint32_t sessionId) override {
    DBSession* const session = DBSession::GetSessionFromID(sessionId);
    if (!session) return;
    session->GetNotificationQueue().ProcessNotifications(
        DBNotifications::kSchema | DBNotifications::kCatalogs, false);
    session->ProcessRecordNotifications();
  }
  void ShowRecordLocks(DBLockPathObj const* record) override {
    if (!HBEngine::sEngine) return;
    HBEngine::sEngine->GetFileList().ForEach([&](HBFile* file) {
      bool const isMeant = !record || file->GetSerialNumber() == record->GetHostFileId();
      if (auto* const main = isMeant ? dynamic_cast<DBFile*>(file) : nullptr)
        main->ShowRecordLocks(record ? &record->GetKey() : nullptr);
      return !record || !isMeant;
    });
  }
};

RequestTranslator sTranslator = nullptr;

class ValueContext : public DBValueContext {
public:
  void TranslateRequest(DBData& criteria, DBDataType type, Locale const& to) override {
    if (sTranslator) sTranslator(criteria, type, to);
  }
  Locale GetLocale(DBFileUser const& fileUser) override { return fileUser.GetLocale(); }
  // Of the same session, whose thread this is. Of a file that was closed nobody knows the fonts.
  std::unique_ptr<StyleTranslator> MakeFontTranslator(std::uint32_t from, DBFileUser const& to) override {
    if (!to.HasSession()) return nullptr;
    for (std::shared_ptr<DBFileUser> const& fileUser : to.GetSession().GetFileUserListCopy()) {
      if (fileUser->GetCreateStamp() == from && fileUser->GetMainFile() != to.GetMainFile())
        return std::make_unique<DBFontStyleTranslator>(fileUser->GetFontMapper(), to.GetFontMapper());
    }
    return nullptr;
  }
  std::uint32_t GetOpening(DBFileUser const& fileUser) override { return fileUser.GetCreateStamp(); }
  HBFile* GetTempFile(DBFileUser const& fileUser) override { return fileUser.GetTempFile(); }
  std::vector<UniversalPath> GetParentPaths(DBFileUser const& fileUser) override {
    DBBaseDirectoryCatalog const& folders = fileUser.GetBaseDirectoryCatalog();
    if (folders.GetCopyMode() == DBBaseDirectoryCatalog::kFromOriginal) return {folders.GetPathToOriginal()};
    return {fileUser.GetDefaultParentPath(), fileUser.GetUniversalPath()};
  }
  bool MayReadFiles(DBFileUser const& fileUser) override {
    bool const isForGuest =
        IsUsedForGuests(fileUser) || (fileUser.HasSession() && fileUser.GetSession().IsForGuest());
    return !isForGuest && ApplicationInfo::GetApplicationType() != ApplicationInfo::kServer;
  }
  bool MayFormulasRead(DBFileUser const& fileUser, UniversalPath const& file) override {
    if (!fileUser.GetHost()) return true;
    auto const resolve = [](UniversalPath const& path) {
      std::error_code missing;
      return std::filesystem::canonical(path.StdioPath(), missing).string();
    };
    std::string const place = resolve(file);
    auto const isBelow = [&](UniversalPath folder) {
      folder.SetName({});
      return IsPathBelow(resolve(folder), place);
    };
    return isBelow(fileUser.GetDefaultParentPath()) ||
           (fileUser.HasSession() && isBelow(fileUser.GetSession().GetTempSessionDirectory().GetPath()));
  }
  DBDataType GetDataType(DBField const& field) override { return field.GetDataType(); }
  Locale::Type GetIndexLanguage(DBField const& field) override { return field.GetIndexLanguage(); }
  Locale GetLocale(DBField const& field) override { return field.GetFileUser().GetLocale(); }
  std::unique_ptr<DBRowFilter> MakeAccessFilter(DBFileUser const& fileUser,
                                                HBSerialKey<5> const& table) override {
    return DBRecordContext::Get().MakeAccessFilter(const_cast<DBFileUser&>(fileUser), table);
  }
  std::unique_ptr<DBRowFilter> MakePortalFilter(DBFileUser const& fileUser, HBSerialKey<5> const& table,
                                                DBFilterCalc& filter) override {
    return DBRecordContext::Get().MakePortalFilter(const_cast<DBFileUser&>(fileUser), table, filter);
  }
};

}  // namespace

void InstallRequestTranslator(RequestTranslator translator) noexcept { sTranslator = translator; }

void InstallSessions() {
  static auto& sessions = *new LockSessions;
  static auto& values = *new ValueContext;
  DBLockSessions::Install(&sessions);
  DBValueContext::Install(&values);
}

}  // namespace Velmar
