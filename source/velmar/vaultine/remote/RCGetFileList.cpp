#include "vaultine/remote/RCGetFileList.h"

#include <algorithm>

#include "DBUserAccount.h"
#include "NetHostInternalFileUser.h"
#include "NetHostSession.h"
#include "RCNetworkStack.h"
#include "support/Debug.h"
#include "vaultine/remote/GuestIndex.h"
#include "vaultine/remote/HostLogin.h"

namespace Velmar {

// For each file, under a number:
//   01      the host's number of it, 4 bytes     07  its folder     10  its name
//   18 18 / 18  the settings that it keeps for its applications
//   18 18 / size / "NIAM", 18 18 / size / 04  where its thumbnail is on the host's web server, and its id

namespace {

constexpr std::uint16_t kShowsHidden = 1;
constexpr char16_t kHiddenMark = 0xE007;  // behind the keyword of older applications
constexpr HBKey<3> KDocument(3, 2, 0x18, 0x18);
constexpr unsigned char kMain[] = {'N', 'I', 'A', 'M'};
constexpr DBFileThumbnails::ThumbnailSize kSizes[] = {DBFileThumbnails::kSmall, DBFileThumbnails::kLarge,
                                                      DBFileThumbnails::kMini};

HBKey<20> Below(HBAbstractKey const& entry, HBAbstractKey const& key) {
  HBKey<20> path;
  path.Concat(entry, key);
  return path;
}

HBKey<20> ThumbnailPath(HBAbstractKey const& entry, int size, HBAbstractKey const& part) {
  HBKey<20> path;
  path.Concat(entry, KDocument, HBKey<2>(size));
  path.Append(part);
  return path;
}

HBKey<128> SortKey(RCFileListItem const& item) {
  HBKey<128> key(KNull);
  key.SetTextKeyValue(item.GetPath().GetName(), Locale::Type(4), 127);
  return key;
}

}  // namespace

bool RCFileListItem::GetDocumentThumbnailRef(DBFileThumbnails::ThumbnailSize size, unistring& url,
                                             unistring& id) const {
  auto const found = mThumbnails.find(size);
  url = found != mThumbnails.end() ? found->second.url : unistring();
  id = found != mThumbnails.end() ? found->second.path : unistring();
  return !url.empty() && !id.empty();
}

std::vector<UniversalPath> RCFileList::GetPaths() const {
  std::vector<UniversalPath> paths;
  for (RCFileListItem const& item : *this) paths.push_back(item.GetPath());
  return paths;
}

// --- The guest ---------------------------------------------------------------------------------------------

DBError RCGetFileList::Call(RCFileListResults& results) {
  mKeyword = results.keyword;
  mFlags = results.showsHidden ? kShowsHidden : 0;
  if (mKeyword.ends_with(kHiddenMark)) {
    mKeyword.pop_back();
    mFlags = kShowsHidden;
  }
  mCredentials = results.credentials;
  HBTempPosition entries;
  if (Exchange(nullptr, &entries) != 0) return kErrorHostLost;
  results.hostName = mHostName;
  results.files.clear();
  HBKey<255> entry(KNull);
  for (entries.GetBegin(); entries.GetNext(entry) != HBPosition::kNoNode;) {
    if (!entry.IsValidSerialKey()) continue;
    unistring name;
    entries.Get(Below(entry, KName), name);
    UniversalPath path;
    MakePathFromNetAddress(path, GetConnection().GetRequestedAddress(), name);
    path.SetName(path.GetBasename());
    results.files.emplace_back(std::move(path));
    ReadThumbnails(entries, entry, results.files.back());
    entry.TruncateLast();
  }
  std::stable_sort(results.files.begin(), results.files.end(),
                   [](auto const& a, auto const& b) { return SortKey(a) < SortKey(b); });
  DBNextLoginStep::TakeOver(mError, results.credentials);
  return mError;
}

void RCGetFileList::ReadThumbnails(HBPosition& entries, HBAbstractKey const& entry,
                                   RCFileListItem& item) const {
  constexpr std::uint16_t kNotPublished = 100;
  int port = 0;
  bool isSecure = false;
  DocumentPrefs settings;
  HBPosition document;
  if (!GetConnection().GetRemoteWebServiceSettings(port, isSecure)) return;
  if (!document.GetAnchor(entries, Below(entry, KDocument)) || !settings.Read(document, KDefaults) ||
      settings.thumbnails == kNotPublished)
    return;
  for (auto const size : kSizes) {
    DBFileThumbnailInfo thumbnail;
    unistring location;
    entries.Get(ThumbnailPath(entry, size, HBKey<5>(kMain, 4)), location);
    entries.Get(ThumbnailPath(entry, size, HBKey<2>(4)), thumbnail.path);
    if (location.empty()) continue;
    thumbnail.url = DocumentThumbnailUrl::Build(GetConnection().GetRequestedAddress().GetAddressString(),
                                                isSecure, port, location);
    item.SetDocumentThumbnailRef(size, thumbnail);
  }
}

void RCGetFileList::PushRequest() {
  PushCredentials(*this, mCredentials);
  Push(mKeyword);
  Push(mFlags);
  Push(kCallVersion);
}

void RCGetFileList::PopResult() {
  mError = Pop<std::uint16_t>();
  Pop(mHostName);
  Pop(mCount);
  PopNextStep(*this, DBPassword::GetCallDigest(), mError);
}

// --- The host ----------------------------------------------------------------------------------------------

void RCGetFileList::PopRequest() {
  Pop<std::uint16_t>();
  Pop(mFlags);
  Pop(mKeyword);
  mCredentials = PopCredentials(*this);
}

void RCGetFileList::PerformOperation() { mError = List(*mTransfer); }

DBError RCGetFileList::List(HBPosition& entries) {
  constexpr int kList = 43;
  std::shared_ptr<NetHostSession> const host = DBSession::GetNetHostSession(false);
  if (!host) return 0;
  DBAuthenticationInfo::AuthTypes const type = mCredentials.GetType();
  bool const needsLogin = DBUserAccountCatalog::RequiresLoginForFileList();
  bool const isNobody =
      type == DBAuthenticationInfo::kNone || type == DBAuthenticationInfo::kDefaultAdministrator;
  if (DBError const error = AskAuthenticator(mCredentials, GetConnection()); error != 0) return error;
  if (needsLogin && isNobody) return kErrorNoSession;
  // An identity service knows which files somebody may see: the application asks it.
  std::set<DBFile const*> chosen;
  if (mCredentials.CarriesToken()) {
    DBUserAccountCatalog::FileFilter const choose = DBUserAccountCatalog::GetDBFilteringUsingZOROCall();
    DBAuthenticationInfo credentials = mCredentials;
    credentials.SetPrivilegeExtension(mKeyword);
    LockableList<DBFile*> files;
    if (!choose || choose(credentials, files) != 0) return 0;
    files.ForEach([&chosen](DBFile const* file) { return chosen.insert(file), true; });
  }
  FileListFilter filter(*this, mCredentials, mKeyword, mFlags & kShowsHidden, needsLogin);
  HBSerialKey<9> entry(0);
  for (auto const& file : host->GetIndex().GetFiles()) {
    if (mCredentials.CarriesToken() && !chosen.contains(file->GetMainFile())) continue;
    if (!filter.Accepts(*file)) continue;
    UniversalPath const path = file->GetUniversalPath();
    entry.IncrementSerialKey(1);
    entries.PutSwapped(Below(entry, KIndex), file->GetSerialNumber());
    entries.Put(Below(entry, KEntry), path.GetPath());
    entries.Put(Below(entry, KName), path.GetName());
    for (auto const size : kSizes) {
      DBFileThumbnailInfo thumbnail;
      if (!file->GetMainFile()->GetRemoteDocThumbnail(size, thumbnail) || thumbnail.url.empty() ||
          thumbnail.path.empty())
        continue;
      entries.Put(ThumbnailPath(entry, size, HBKey<5>(kMain, 4)), thumbnail.url);
      entries.Put(ThumbnailPath(entry, size, HBKey<2>(4)), thumbnail.path);
    }
    HBKey<5> settings;
    settings.Concat(KStatus, KDefaults);
    HBKey<20> place;
    place.Concat(entry, KDocument, KDefaults);
    entries.CopyFrom(HBPosition(file->GetMainFile(), KNull), settings, place, 0, nullptr);
    ++mCount;
  }
  DebugPrint(kList) << "RCGetFileList: filecount " << mCount << ", numAuthFailed "
                    << filter.CountFailedLogins();
  return needsLogin && mCount == 0 && filter.CountFailedLogins() > 0 ? kErrorAccessDenied : 0;
}

void RCGetFileList::PushResult() {
  PushNextStep(*this, DBPassword::GetCallDigest(), mError);
  Push(mCount);
  Push(RCNetworkStack::Get().GetHostName());
  Push(static_cast<std::uint16_t>(mError.GetCode()));
}

}  // namespace Velmar
