#include "vaultine/remote/RCOpen.h"

#include "DBPrivilegeExtensions.h"
#include "DBUserAccount.h"
#include "HBEncryptionInfo.h"
#include "NetHostInternalFileUser.h"
#include "NetHostSession.h"
#include "RCConnection.h"
#include "RCNetworkStack.h"
#include "vaultine/remote/GuestIndex.h"
#include "vaultine/remote/HostEdits.h"
#include "vaultine/storage/HBEngine.h"

namespace Velmar {

namespace {

constexpr std::uint32_t kHiddenFromApplications = 0x06;  // as flags of a file

}  // namespace

// --- The guest ---------------------------------------------------------------------------------------------

DBError RCOpen::Call(UniversalPath const& path, unistring const& keyword, File& file) {
  constexpr std::size_t kLongest = 384;
  unistring const& name = path.GetName();
  unistring const folder = path.GetPath();
  if (name.size() > kLongest || folder.size() > kLongest || keyword.size() > kLongest)
    return kErrorCannotCreate;
  Push(file.incarnation);
  Push(keyword);
  Push(name);
  Push(folder);
  Push(kCallVersion);
  if (Error const error = Send(); error != 0) return error;
  if (GetTransactionLength() < 2) return kErrorHostLost;
  DBError const error = Pop<std::uint16_t>();
  Pop(file.hostName);
  file.randomSeed = ~Pop<std::uint32_t>();
  file.isReadOnly = Pop<std::uint8_t>() != 0;
  Pop(file.number);
  Pop(file.protocol);
  if (error == kErrorInHostsWords) return ErrorString(kErrorInHostsWords, file.hostName);
  if (error != 0) return error;
  Pop(file.encryption);
  Pop(file.sharedId);
  Pop(file.options);
  Pop(file.incarnation);
  if (HasFailed()) return kErrorHostLost;
  file.edits = PopEdits(*this);
  return error;
}

// --- The host ----------------------------------------------------------------------------------------------

bool RCOpen::Perform() {
  Pop<std::uint16_t>();
  UniversalPath path;
  path.SetPath(Pop<unistring>());
  path.SetName(Pop<unistring>());
  unistring const keyword = Pop<unistring>();
  auto const incarnation = Pop<std::uint64_t>();
  if (HasFailed()) return false;
  std::shared_ptr<NetHostInternalFileUser> found;
  DBError const error = Find(path, incarnation, keyword, found);
  if (error == 0 && incarnation != 0) GetConnection().hasComeBack = true;
  ResetPerformPush();
  PushEdits(*this, error == 0 ? found->GetMainFile() : nullptr);
  PushReply(error == 0 ? Describe(*found) : File(), error);
  return true;
}

// Guests leave the usual extension out. With another one it has to be just that file. Two names may differ in their capitals alone.
DBError RCOpen::Find(UniversalPath const& path, std::uint64_t incarnation, unistring const& keyword,
                     std::shared_ptr<NetHostInternalFileUser>& found) const {
  std::shared_ptr<NetHostSession> const host = DBSession::GetNetHostSession(false);
  if (!host) return kErrorDoesNotExist;
  unistring const& name = path.GetName();
  unistring const wanted = path.GetBasename();
  bool const isBaseName =
      name == wanted || name.CaseInsensitiveEqual(wanted + HBEngine::sEngine->GetDefaultExtension());
  for (auto const& file : host->GetIndex().GetFiles()) {
    UniversalPath const own = file->GetUniversalPath();
    bool const isWanted = own.GetBasename().CaseInsensitiveEqual(wanted) &&
                          (isBaseName || own.GetName().CaseInsensitiveEqual(name));
    bool const isOpen = file->HasFile() && !file->IsMarkedExclusive();
    // Whoever has lost it may have something to save there.
    if (!isWanted || !isOpen || (file->IsAboutToClose() && incarnation == 0)) continue;
    bool const isJustThat = incarnation != 0 ? file->GetMainFile()->GetIncarnationID() == incarnation
                                             : own.GetBasename() == wanted;
    if (!found || isJustThat) found = file;
    if (isJustThat) break;
  }
  if (!found) {
    int const reason = host->GetFileLastError(name);
    return reason != 0 ? reason : kErrorDoesNotExist;
  }
  // Who comes back wants the file that he knows, and no other of its name.
  if (incarnation != 0 && found->GetMainFile()->GetIncarnationID() != incarnation) return kErrorDoesNotExist;
  NetHostInternalFileUser::Question const question(*found);
  bool const isApplication = keyword.empty() || keyword == u"qnapp";
  if (isApplication && (found->GetMainFile()->GetFlags() & kHiddenFromApplications))
    return kErrorKindNotAllowed;
  return found->GetPrivilegeExtensionsCatalog().IsEnabled(isApplication ? unistring(u"qnapp") : keyword)
             ? DBError()
             : DBError(kErrorKindNotAllowed);
}

RCOpen::File RCOpen::Describe(NetHostInternalFileUser& fileUser) {
  DBFile const& main = *fileUser.GetMainFile();
  File file;
  file.incarnation = main.GetIncarnationID();
  file.sharedId = main.GetEncryptionInfo().GetSharedID();
  file.encryption = static_cast<std::uint8_t>(main.GetEncryptionInfo().GetEncryptionType());
  file.number = main.GetSerialNumber();
  file.isReadOnly = fileUser.IsReadOnly();
  file.randomSeed = main.GetRndSeed();
  file.options = DBFile::kHasHostOptions | DBFile::kKeepsCommitNumbers | DBFile::kEntersForGuests |
                 kTakesRecordsWithCommits | kTellsOfRights | kStoresFilesTogether;
  NetHostInternalFileUser::Question const question(fileUser);
  auto const& host = static_cast<NetHostSession const&>(fileUser.GetSession());
  if (!host.IsInsecureFullAccessAllowed(&main)) file.options |= DBFile::kForbidsInsecureAccess;
  if (!host.IsAutoLoginAllowed(&main)) file.options |= DBFile::kForbidsAutoLogin;
  if (host.IsGuestAccountAllowed(&main) && fileUser.IsGuestAccountEnabled())
    file.options |= DBFile::kAllowsGuests;
  if (fileUser.GetUserAccountCatalog().HasEnabledAccountType(
          DBUserAccount::UserType(DBUserAccount::kGroupBit)))
    file.options |= DBFile::kHasExternalAccounts;
  return file;
}

void RCOpen::PushReply(File const& file, DBError const& error) {
  Push(file.incarnation);
  Push(file.options);
  Push(file.sharedId);
  Push(file.encryption);
  Push(file.protocol);
  Push(file.number);
  Push(std::uint8_t{file.isReadOnly});
  Push(error == 0 ? ~file.randomSeed : 0);
  Push(RCNetworkStack::Get().GetHostName());
  Push(static_cast<std::uint16_t>(error.GetCode()));
}

}  // namespace Velmar
