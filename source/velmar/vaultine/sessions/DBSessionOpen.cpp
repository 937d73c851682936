#include <algorithm>
#include <optional>
#include <tuple>

#include "DBAuthFile.h"
#include "DBBaseDirectory.h"
#include "DBFieldCatalog.h"
#include "DBPrivilegeExtensions.h"
#include "DBPrivileges.h"
#include "DBSession.h"
#include "DBSessionInfo.h"
#include "DBTable.h"
#include "DBTableProxy.h"
#include "DBUserAccount.h"
#include "HBEncryptionHandler.h"
#include "HBStreams.h"
#include "support/ApplicationInfo.h"
#include "support/Debug.h"
#include "support/MemoryReserve.h"
#include "support/Thread.h"
#include "vaultine/accounts/DBSharing.h"
#include "vaultine/files/BriefUse.h"
#include "vaultine/files/CloneLanguage.h"
#include "vaultine/files/DBEventSender.h"
#include "vaultine/files/DocumentThumbnails.h"
#include "vaultine/files/LinkedFile.h"
#include "vaultine/files/OpenFlags.h"
#include "vaultine/files/UnfinishedFile.h"
#include "vaultine/files/UnsettledFile.h"
#include "vaultine/frame/DBMesgAddr.h"
#include "vaultine/schema/DBDepend.h"
#include "vaultine/schema/DBSchemaContext.h"
#include "vaultine/sessions/DBFileView.h"
#include "vaultine/sessions/DamagedFileLogThread.h"
#include "vaultine/sessions/LoginAttempts.h"
#include "vaultine/sessions/Opening.h"
#include "vaultine/sessions/PassPhraseQuestions.h"
#include "vaultine/storage/HBEngine.h"
#include "vaultine/storage/HBWholeChange.h"
#include "vaultine/values/DBContainerStore.h"

namespace Velmar {

// What a file says about itself, below [02]:
//   05  the version of its format, 2 bytes     03  the same as a text
//   FE  when it was created, 4 bytes           0D  its locale

namespace {

constexpr int kBeingVerified = 8501;
constexpr char16_t const* kVersionText = u"\"18.0\"";

DBError FileError(int code, int inner, UniversalPath const& path, unistring const& text = {}) {
  return DBFileError(code, Error(inner), path, text);
}

DBError DamagedFile(UniversalPath const& path) {
  if (gDebugger.IsPrintable(2)) DebugStreamMsg() << "CannotOpenDamagedFile file: " << path.GetName();
  return FileError(kErrorNeedsRecovery, 0, path);
}

// What can't be read in the copy of a host's file may be whole there, and its host lost.
DBError WhyUnreadable(DBFile const& file, int error = kErrorNeedsRecovery) {
  if (int const loss = file.GetLossReason(); loss != 0) return loss;
  // Hosts share whole files only: the line broke amid the question, and another session has found the host again since.
  if (error == kErrorNeedsRecovery && file.GetPath().IsHosted()) return kErrorHostLost;
  return error == kErrorNeedsRecovery ? DamagedFile(file.GetPath()) : FileError(error, 0, file.GetPath());
}

HBKey<5> StatusKey(HBAbstractKey const& key) {
  HBKey<5> path;
  path.Concat(KStatus, key);
  return path;
}

// Files of the former layout only tell their version by their extension.
DBError OlderFile(UniversalPath const& path) {
  static constexpr std::pair<char16_t const*, char16_t const*> kVersions[] = {
      {u"QN", u"2.0"}, {u"JD3", u"3.0"}, {u"JD5", u"5.0"}};
  for (auto const& [extension, version] : kVersions) {
    if (path.GetExtension().CaseInsensitiveEqual(extension))
      return FileError(kErrorOtherVersion, 0, path, version);
  }
  return FileError(kErrorOtherVersion, 0, path, u"1.0");
}

// What a file notes of languages changes how its texts are compared: with another note they would not be found.
DBError CheckLangOptions(HBFile& file, bool& isNoted) {
  HBPosition options;
  HBKey<255> option;
  isNoted = options.GetAnchor(HBPosition(&file, KNull), StatusKey(KLangOption));
  while (isNoted && options.GetNext(option) != HBPosition::kNoNode) {
    if (!(option == HBSerialKey<5>(DBFileUser::kLangOption))) return kErrorBadLanguageOptions;
  }
  return 0;
}

bool ReadLocale(HBFile& file, Locale& locale) {
  HBCharIStream stream(HBPosition(&file, KNull), StatusKey(KFormat));
  return stream.good() && locale.Read(stream) == 0;
}

void WriteLocale(HBFile& file, Locale const& locale) {
  HBCharOStream stream(HBPosition(&file, KNull), StatusKey(KFormat));
  locale.Write(stream);
}

bool IsAnyHost(UniversalPath const& path) { return path.IsHosted() && path.GetPathElement(1) == u"*"; }

// The usual extension may be left out.
bool IsSameHosted(UniversalPath const& wanted, UniversalPath const& open) {
  auto const getName = [](UniversalPath path) {
    if (path.GetExtension().empty()) path.SetExtension(HBEngine::sEngine->GetDefaultExtension());
    return path.GetName();
  };
  if (!wanted.IsHosted()) return false;
  return IsAnyHost(wanted)
             ? getName(wanted).CaseInsensitiveEqual(getName(open))
             : wanted.GetPath().CaseInsensitiveEqual(open.GetPath()) && getName(wanted) == getName(open);
}

// Also by another way to its host.
bool IsSameAtHost(DBFile const& file, DBFile const& opened) {
  return file.GetHost() && file.GetRemoteSerialNumber() == opened.GetRemoteSerialNumber() &&
         RCConnectionAccess::Get().HaveSameHost(*file.GetConnection(), *opened.GetConnection());
}

// Those who have it can only look at what has come, until they reconnect it. Whoever opens it now gets a copy of his own. A forked process
// has lost its parent's hosts, and hasn't heard of it.
bool IsLost(DBFile const& file) {
  return !file.IsLocal() && (!file.IsOpen() || !RCConnectionAccess::Get().IsConnected(*file.GetConnection()));
}

// Hosts list their files without the extension, and names may have dots.
void AddWithExtension(UniversalPath const& path, unistring const& extension,
                      std::vector<UniversalPath>& candidates) {
  unistring const own = path.GetExtension();
  if (path.IsHosted() ? !own.CaseInsensitiveEqual(extension) : own.empty()) {
    candidates.push_back(path);
    candidates.back().SetName(path.GetName() + u"." + extension);
  }
  candidates.push_back(path);
}

std::optional<UniversalPath> GetLinkedPath(DBFileUser const* parent) {
  return parent && parent->GetMainFile() ? FollowLink(*parent->GetMainFile()) : std::nullopt;
}

// Relative paths lead to files beside the parent's. At a host all files lie beside each other. False: it leads nowhere.
bool MakeAbsolute(UniversalPath& path, DBFileUser const* parent) {
  if (path.IsAbsolute() || path.IsHosted()) return true;
  if (!parent || !parent->IsRemote())
    return path.SetAbsoluteFrom(parent ? parent->GetUniversalPath() : GetWorkingFolder());
  unistring const name = path.GetName();
  path = parent->GetUniversalPath();
  path.SetName(name);
  return true;
}

}  // namespace

// --- Finding open files ------------------------------------------------------------------------------------

// Also brings the paths into the form in which they are tried: absolute, and each one without an extension
// behind the same with the usual one.
DBFile* DBSession::InternalFindFile(std::vector<UniversalPath>& paths, DBFileUser const* parent) {
  unistring extension = parent ? parent->GetUniversalPath().GetExtension() : unistring();
  if (extension.empty()) extension = HBEngine::sEngine->GetDefaultExtension().substr(1);
  std::vector<UniversalPath> candidates;
  for (UniversalPath& path : paths) {
    if (path.GetType() == kType_FileMac || path.GetType() == kType_FileWin) continue;
    UniversalPath const wanted = path;
    if (!MakeAbsolute(path, parent)) continue;
    auto const first = static_cast<std::ptrdiff_t>(candidates.size());
    AddWithExtension(path, extension, candidates);
    if (wanted.IsAbsolute() || wanted.IsHosted()) continue;
    std::optional<UniversalPath> const linked = GetLinkedPath(parent);
    if (!linked) continue;
    // What does not lie beside the link by which the parent was opened lies beside the file itself.
    if (std::any_of(candidates.begin() + first, candidates.end(), std::mem_fn(&UniversalPath::Exists)))
      continue;
    path = wanted;
    if (path.SetAbsoluteFrom(*linked)) AddWithExtension(path, extension, candidates);
  }
  paths = std::move(candidates);

  // One look at the disk for each candidate, however many files are open. When several of them are, such as a file and its backup, the
  // first one counts.
  DBFile* found = nullptr;
  for (UniversalPath const& path : paths) {
    std::uint64_t const identifier = path.IsHosted() ? 0 : File(path).GetFileIdentifier();
    sDBFileList.ForEach([&](DBFile* file) {
      if (found && IsLost(*file)) return true;
      bool const isWanted = file->IsLocal() ? identifier != 0 && file->GetOpenedIdentifier() == identifier
                                            : IsSameHosted(path, file->GetPath());
      if (isWanted) found = file;
      return !found || IsLost(*found);
    });
    if (found && !IsLost(*found)) break;
  }
  return found;
}

DBFile* DBSession::Opening::Find(std::vector<UniversalPath>& paths, DBFileUser const* parent) {
  for (;;) {
    std::vector<UniversalPath> candidates = paths;
    DBFile* const found = InternalFindFile(candidates, parent);
    std::uint64_t const closing = found ? 0 : UnsettledFile::Find(candidates);
    if (closing == 0) {
      paths = std::move(candidates);
      return found;
    }
    list.Release();
    session.Release();
    UnsettledFile::Await(closing);
    session.Grab();
    list.Grab();
  }
}

void DBSession::Opening::SharedReferences::Share(std::shared_ptr<DBFileUser> const& fileUser,
                                                 DBSession const& with) {
  std::shared_ptr<DBFileUser> const own = fileUser->GetMainFile()->GetFileUserBySession(&with);
  if (!own || own == fileUser) return;
  for (std::shared_ptr<DBFileUser> const& in : with.GetFileUserListCopy()) {
    mShared.push_back({in, own, fileUser});
    if (!Replace(*in, own, fileUser)) mShared.pop_back();
  }
}

DBSession::Opening::SharedReferences::~SharedReferences() {
  MemoryReserve const reserve;  // else one session would go on with what is the other's
  for (Shared const& each : mShared) static_cast<void>(Replace(*each.in, each.other, each.own));
}

// Cached formulas and fields of the one go with it, see DBFileUser::TakeReferences.
bool DBSession::Opening::SharedReferences::Replace(DBFileUser& in, std::shared_ptr<DBFileUser> const& former,
                                                   std::shared_ptr<DBFileUser> const& now) {
  bool refers = false;
  {
    std::lock_guard const lock(in.mReferencesMutex);
    for (auto& [key, known] : in.mReferences) {
      if (known.fileUser != former) continue;
      known.fileUser = now;
      refers = true;
    }
  }
  if (refers) in.ForgetCatalogs(KNull);
  return refers;
}

// Which may be open by another name of its host, or since somebody else typed its pass phrase meanwhile. A session has one login at a
// host, also when another way leads there: a second one would put the first out.
DBFile* DBSession::FindSameFile(DBFile const& opened) const {
  DBFile* found = nullptr;
  sDBFileList.ForEach([&](DBFile* file) {
    bool const isSame =
        opened.IsLocal()
            ? file->IsLocal() && file->GetOpenedIdentifier() == opened.GetOpenedIdentifier()
            : IsSameAtHost(*file, opened) && !IsLost(*file) &&
                  (file->GetConnection() == opened.GetConnection() || file->GetFileUserBySession(this));
    if (isSame) found = file;
    return !found;
  });
  return found;
}

namespace {

// Who goes from one file to the next with one variable has it hold the parent, which must last until the end. Any other one goes first:
// it may be the same file, which somebody else opens now.
std::shared_ptr<DBFileUser> LetGo(std::shared_ptr<DBFileUser>& fileUser, DBFileUser const* parent) {
  std::shared_ptr<DBFileUser> former = std::move(fileUser);
  if (former.get() != parent) former.reset();
  return former;
}

}  // namespace

bool DBSession::FindFileUser(std::shared_ptr<DBFileUser>& fileUser, std::vector<UniversalPath> const& paths,
                             DBFileUser const* parent, bool* isOpen) const {
  std::shared_ptr<DBFileUser> const keptParent = LetGo(fileUser, parent);
  if (isOpen) *isOpen = false;
  if (paths.empty() || !HBEngine::sEngine) return false;
  Opening opening(*this);
  std::vector<UniversalPath> candidates = paths;
  DBFile* const file = opening.Find(candidates, parent);
  if (isOpen) *isOpen = file != nullptr;
  if (file) fileUser = file->GetFileUserBySession(this);
  bool const isLoggingIn = fileUser && !fileUser->mPrivileges && fileUser->mAuthStatus == 1;
  bool const isAsking = fileUser && fileUser->mAuthStatus == 1 && mLoginQuestions.IsMine();
  if (isLoggingIn || (fileUser && !fileUser->IsValid() && !isAsking)) fileUser.reset();
  return fileUser != nullptr;
}

// Copies have the same name, and may be open beside the original. Whoever asks means his own file, and then what lies beside that. Two in
// one folder can differ in letter case alone.
bool DBSession::FindFileUser(std::shared_ptr<DBFileUser>& fileUser, unistring const& name,
                             DBFileUser const* parent) const {
  std::shared_ptr<DBFileUser> const keptParent = LetGo(fileUser, parent);
  if (!HBEngine::sEngine) return false;
  UniversalPath asked;
  asked.SetName(name);
  // What follows another dot than that of the usual extension is a part of the name.
  unistring const basename = asked.GetBasename();
  bool const hasExtension =
      asked.GetName().CaseInsensitiveEqual(basename + HBEngine::sEngine->GetDefaultExtension());
  unistring const wanted = hasExtension ? basename : asked.GetName();
  unistring const folder = parent ? parent->GetUniversalPath().GetPath() : unistring();
  auto const isBesideLinked = [parent](UniversalPath const& place) {  // asks the disk
    std::optional<UniversalPath> const linked = GetLinkedPath(parent);
    return linked && place.GetPath() == linked->GetPath();
  };
  std::tuple<int, bool, bool> nearest;
  for (std::shared_ptr<DBFileUser> const& candidate : mFileUsers.GetCopy()) {
    UniversalPath const place = candidate->GetUniversalPath();
    bool const isLost = candidate->IsRemote() && !candidate->IsOpen();
    bool const isNamed =
        place.GetBasename().CaseInsensitiveEqual(wanted) || place.GetName().CaseInsensitiveEqual(wanted);
    if (isLost || !isNamed) continue;
    bool const isOwn = candidate.get() == parent;
    bool const isBeside = isOwn || place.GetPath() == folder;
    int const rank = isBeside ? 2 : isBesideLinked(place);
    std::tuple const nearness(rank, place.GetBasename() == wanted, isOwn);
    if (fileUser && nearness <= nearest) continue;
    nearest = nearness;
    fileUser = candidate;
  }
  if (fileUser && parent && parent != fileUser.get()) {
    DBAuthFileCatalog& authorized = fileUser->GetAuthFileCatalog();
    if (authorized.GetRequiresAuthorization() && authorized.VerifyAuthorization(*parent) != 0)
      fileUser.reset();
  }
  return fileUser != nullptr;
}

// --- Opening -----------------------------------------------------------------------------------------------

DBError DBSession::OpenFileUser(std::shared_ptr<DBFileUser>& fileUser,
                                std::vector<UniversalPath> const& paths, DBFileUser const* parent,
                                DBAuthenticationInfo const& givenCredentials, std::uint32_t flags,
                                QNCertVerifyCallBackInfo* certificateCheck) {
  DBSessionInfo::Get().sessionId = mSessionId;
  DBAuthenticationInfo const credentials = givenCredentials;  // which may be those of the file user that goes
  std::shared_ptr<DBFileUser> const keptParent = LetGo(fileUser, parent);
  if (!HBEngine::sEngine) return kErrorNotAvailable;
  if (!mIsValid) return kErrorTooManyGuests;
  Opening opening(*this);
  std::vector<UniversalPath> candidates = paths;
  DBFile* const known = opening.Find(candidates, parent);
  if (known && !IsLost(*known)) return UseOpenFile(fileUser, *known, parent, credentials, flags, opening);
  if (!known && flags & kOpenIfInUse) return kErrorFileClosed;
  if (candidates.empty())
    return paths.empty() ? DBError(kErrorFileClosed)
                         : FileError(kErrorCannotOpenFile, kErrorDoesNotExist, paths.front());

  std::unique_ptr<DBFile> file;
  unistring keyword = credentials.GetPrivilegeExtension();
  if (keyword.empty() && mCredentials.GetType() != DBAuthenticationInfo::kNone)
    keyword = mCredentials.GetPrivilegeExtension();
  if (keyword.empty() && parent) keyword = parent->GetAuthenticationInfo().GetPrivilegeExtension();
  DBError error = OpenFirst(file, candidates, keyword, certificateCheck, flags, opening);
  if (DBFile* const open = error == 0 ? FindSameFile(*file) : nullptr)
    return UseOpenFile(fileUser, *open, parent, credentials, flags, opening);
  if (error == 0) error = CheckFormat(*file, flags);
  if (error != 0) return error;
  DBFile* const opened = file.get();
  unistring const name = opened->GetPath().GetName();
  return NoteOpening(name, MakeFileUser(fileUser, opened, std::move(file), parent, kOpenedFile, credentials,
                                        flags, opening));
}

namespace {

// What programs of people find wrong with a file stands beside it, for whoever helps them.
Error OpenFile(DBFile& file, File::Permission permission) {
  std::optional<DamagedFileLogThread> log;
  if (!file.GetPath().IsHosted() && ApplicationInfo::GetApplicationType() < ApplicationInfo::kServer)
    log.emplace(file);
  return file.Open(permission);
}

// With the list in hand, but for the time in which somebody types the pass phrase, or all pages are looked at: others open and close files
// of their own meanwhile.
Error OpenFile(DBFile& file, File::Permission permission, MutexHolder<ReentrantMutex>& list) {
  HBEncryptionHandler::AroundQuestions const around([&](std::function<void()> const& ask) {
    list.Release();
    LockMutex const question(gPassPhraseQuestions);
    ask();
    list.Grab();
  });
  std::uint32_t const flags = file.GetOpeningFlag();
  file.SetOpeningFlags(flags | HBFile::kOpenRetryOnVerify | HBFile::kOpenKeepKeyIfRetry);
  Error error = OpenFile(file, permission);
  file.SetOpeningFlags(flags);
  if (error != kErrorRetry || file.HasOpeningFlag(HBFile::kOpenRetryOnVerify)) return error;
  UnsettledFile const verified(file.GetFileIdentifier());
  file.SetOpeningFlags(flags | HBFile::kOpenKeepKeyIfRetry);
  list.Release();
  error = OpenFile(file, permission);
  list.Grab();
  file.SetOpeningFlags(flags);
  return error;
}

// Until nobody keeps the file from it who only opens or closes it himself. Who waits lets others open theirs, and is nobody to wait for. What
// another program reads opens for reading, too. But others only look whether they can have it: whoever took these for readers couldn't write
// until his next opening, nor would he let them.
Error OpenBesideOthers(DBFile& file, File::Permission permission, std::optional<BriefUse>& use,
                       MutexHolder<ReentrantMutex>& list, bool& isWritten) {
  constexpr std::uint32_t kLongest = 10;  // seconds
  constexpr int kMostLooks = 20;
  Tick const begin = Tick::CurrentTick();
  for (int looks = 0;;) {
    bool const hadOthers = use->HasOthers();
    Error const error = OpenFile(file, permission, list);
    if (error != kErrorPermission || begin.DiffCurrentSecs() >= kLongest) return error;
    if (!hadOthers && !use->HasOthers()) {
      if (++looks > kMostLooks || file.IsReadOnly() || file.GetHardLinkCount() > 1) return error;
      isWritten = File(file.GetPath()).Open(File::kPermissionRead) == kErrorPermission;
      if (isWritten) return error;
    }
    use.reset();
    list.Release();
    Thread::Sleep(1);
    list.Grab();
    use.emplace(file);
  }
}

Error OpenToWrite(DBFile& file, MutexHolder<ReentrantMutex>& list, bool& isWritten) {
  std::optional<BriefUse> use(file);
  return OpenBesideOthers(file, File::kPermissionReadWrite, use, list, isWritten);
}

// What a killed process has left beside a file has to come into it before anybody reads it. Nobody has the file then, and it is opened
// first as by somebody who changes it. Its reader keeps the pass phrase meanwhile, and nobody types it again.
Error OpenToRead(DBFile& file, DBSession& session, MutexHolder<ReentrantMutex>& list) {
  std::optional<BriefUse> use(file);
  bool isWritten = false;
  Error const refused = OpenFile(file, File::kPermissionRead, list);
  // To who may not cut off what a broken flush has left at its end, it looks damaged.
  if (refused != kErrorPermission && refused != kErrorNeedsRecovery) return refused;
  DBFile writer(file.GetPath(), &session);
  writer.SetOpeningFlags(file.GetOpeningFlag());
  Error error = OpenBesideOthers(writer, File::kPermissionReadWrite, use, list, isWritten);
  if (error == 0) error = writer.Close();
  // Who keeps it from writing may be another reader, who has done the same.
  bool const mayBeDone = error == kErrorPermission && (refused == kErrorPermission || !writer.IsReadOnly());
  if (error != 0 && !mayBeDone) return refused == kErrorNeedsRecovery ? refused : error;
  return OpenBesideOthers(file, File::kPermissionRead, use, list, isWritten);
}

// Why a file isn't open. One that is nowhere is missing at the first of its paths.
DBError WhyNotOpened(DBFile& file, Error const& result, UniversalPath const& path,
                     UniversalPath const& first) {
  switch (int const code = result.GetCode(); code) {
    case kErrorCancelled:
    case 212:
    case 214:
    case 20604:  // its host says why
      return result;
    case 213:
      return kErrorWrongAccount;
    case kErrorNeedsRecovery:
      return DamagedFile(path);
    case 807:
      return FileError(code, 0, path);
    case kErrorCannotConvert:
      return OlderFile(path);
    case kErrorPermission: {
      File probe(path);
      bool const isInUse = file.Exists() && probe.Open(File::kPermissionProbe) == 0;
      return FileError(isInUse ? kErrorSingleUser : kErrorCannotOpenFile, code, path);
    }
    case kErrorDoesNotExist: {
      unistring const log = ErrorString(result).GetText();  // what is missing, when the file is there
      return FileError(kErrorCannotOpenFile, code, log.empty() ? first : path, log);
    }
    default:
      return DBFileError(kErrorCannotOpenFile, result, path, unistring());
  }
}

// Whether the host refuses his other files, too.
bool IsForAllFiles(Error const& error) noexcept {
  return error == kErrorTooManyGuests || error == kErrorUnverifiedReply || error == kErrorWrongHost ||
         error.GetCode() >= kErrorCertificateExpired;
}

bool IsOnlyRead(std::uint32_t flags) noexcept {
  return flags & (HBFile::kOpenVerifyCatalogsOnly | HBFile::kOpenReadOnly);
}

}  // namespace

// He may take long to answer, and his answer is his last word.
Error DBSession::OpenAtHost(DBFile& file, UniversalPath const& path, std::uint32_t flags, Opening& opening) {
  opening.list.Release();
  opening.session.Release();
  Error result = SignIn(path.GetPathElement(1), kMostAttempts);
  if (result == 0)
    result = OpenFile(file, IsOnlyRead(flags) ? File::kPermissionRead : File::kPermissionReadWrite);
  // Where it is open already, nobody may answer any more on the way by which it came.
  for (std::shared_ptr<DBFileUser> const& other : mFileUsers.GetCopy()) {
    if (result == 0 && IsSameAtHost(*other->GetMainFile(), file)) other->GetHost()->TakeNews();
  }
  opening.session.Grab();
  opening.list.Grab();
  return result;
}

Error DBSession::OpenHere(DBFile& file, UniversalPath const& path, std::uint32_t flags, Opening& opening) {
  bool const readOnly = IsOnlyRead(flags);
  bool isWritten = false;  // by another program
  Error result = flags & HBFile::kOpenVerifyCatalogsOnly ? OpenFile(file, File::kPermissionRead, opening.list)
                 : readOnly                              ? OpenToRead(file, *this, opening.list)
                                                         : OpenToWrite(file, opening.list, isWritten);
  if (result == kErrorRetry && (flags & HBFile::kOpenRetryOnVerify)) {
    // Checking every page takes long: others go on meanwhile.
    file.SetOpeningFlags(flags & ~HBFile::kOpenRetryOnVerify);
    static_cast<void>(NoteOpening(path.GetName(), kBeingVerified));
    opening.list.Release();
    opening.session.Release();
    result = OpenFile(file, readOnly ? File::kPermissionRead : File::kPermissionReadWrite);
    opening.session.Grab();
    opening.list.Grab();
  }
  if (result == kErrorPermission && !readOnly && !isWritten) {
    file.SetOpeningFlags(flags & ~HBFile::kOpenRetryOnVerify);
    result = OpenFile(file, File::kPermissionRead, opening.list);
  }
  return result;
}

// The first candidate that exists decides.
DBError DBSession::OpenFirst(std::unique_ptr<DBFile>& file, std::vector<UniversalPath> const& paths,
                             unistring const& keyword, QNCertVerifyCallBackInfo* certificateCheck,
                             std::uint32_t flags, Opening& opening) {
  DBError error = kErrorFileClosed;
  UniversalPath silent;  // whose host does not answer, lets nobody in, or isn't trusted
  for (UniversalPath const& path : paths) {
    if (path.IsHosted() && path.GetPath() == silent.GetPath()) continue;
    file = path.IsHosted() && DBFile::sMakeHosted
               ? DBFile::sMakeHosted(path, *this, keyword, certificateCheck)
               : std::make_unique<DBFile>(path, this);
    file->SetOpeningFlags(flags & HBFile::kOpenRetryOnVerify ? flags | HBFile::kOpenKeepKeyIfRetry : flags);
    file->SetStatsGathering(flags & HBFile::kOpenGatherStats);
    Error const result =
        path.IsHosted() ? OpenAtHost(*file, path, flags, opening) : OpenHere(*file, path, flags, opening);
    file->SetOpeningFlags(IsAnyHost(path) ? flags | kIsAnybodys : flags);
    if (result == 0) return 0;
    if (IsForAllFiles(result)) silent = path;
    error = WhyNotOpened(*file, result, path, paths.front());
    if (file->Exists() || error == kErrorCancelled || error == kErrorAccountLocked) break;
  }
  file.reset();
  return error;
}

DBError DBSession::CheckFormat(DBFile& file, std::uint32_t flags) {
  HBPosition root(&file, KNull);
  UniversalPath const& path = file.GetPath();
  if (file.GetHBType() == HBFile::kOlderLayout) return FileError(kErrorCannotConvert, 0, path);
  std::uint16_t version = 0;
  if (!root.GetSwapped(StatusKey(KVersion), version)) return WhyUnreadable(file);
  if (!path.IsHosted() && UnfinishedFile::Is(file)) return DamagedFile(path);
  std::uint16_t const least =
      flags & HBFile::kOpenIgnoreConvAndTampering ? DBFile::kMinUpgradableVersion : DBFile::kCurrentVersion;
  if (version < least || version > DBFile::kMaxSupportedVersion) {
    unistring text;
    root.Get(StatusKey(KDescription), text);
    if (text.empty()) text = unistring::FromASCII(std::to_string(version) + ".0");
    return FileError(version < least ? kErrorCannotConvert : kErrorOtherVersion, 0, path, text);
  }
  if (flags & (HBFile::kOpenVerifyCatalogsOnly | HBFile::kOpenIgnoreConvAndTampering) || !file.IsReadOnly())
    return 0;
  return root.NodeExists(StatusKey(KFormat)) ? DBError() : WhyUnreadable(file, kErrorCannotOpenReadOnly);
}

// A protected file lets itself be opened from another one only when that was authorised.
DBError DBSession::CheckAuthorization(DBFileUser& fileUser, DBFileUser const* parent) {
  DBAuthFileCatalog& authorized = fileUser.GetAuthFileCatalog();
  if (!parent || !authorized.GetRequiresAuthorization()) return 0;
  DBError const error = authorized.VerifyAuthorization(*parent);
  return error == 0 ? error : AddAuthorization(error, const_cast<DBFileUser&>(*parent), fileUser);
}

// By these credentials, if there are any.
DBError DBSession::ReconnectAs(DBFileUser& fileUser, DBAuthenticationInfo const& credentials) {
  DBAuthenticationInfo const former = fileUser.mCredentials;
  unistringSecure const formerPassword(fileUser.GetUpdatedPassword());
  if (credentials.GetType() != DBAuthenticationInfo::kNone) {
    fileUser.mCredentials = credentials;
    fileUser.SetUpdatedPassword(credentials.GetPassword());
  }
  DBError const error = ReconnectFile(fileUser);
  if (error != 0) {  // later attempts don't go by what may be mistyped
    fileUser.mCredentials = former;
    fileUser.SetUpdatedPassword(formerPassword.Get());
  }
  return error;
}

// The session has the file already.
DBError DBSession::UseOwnFileUser(std::shared_ptr<DBFileUser>& fileUser, std::shared_ptr<DBFileUser> mine,
                                  DBFileUser const* parent, DBAuthenticationInfo const& credentials,
                                  std::uint32_t flags, Opening& opening) {
  bool const isAsked = mine->AuthStatus() == 1 && !mine->IsValid() && !mLoginQuestions.IsMine();
  // It is just logging in.
  if (!mine->GetPrivileges() || isAsked || mine->AuthStatus() == Opening::kLogsInAgain) {
    if (mine->AuthStatus() == 0 || mLoginQuestions.IsMine()) return kErrorCancelled;
    UniversalPath const path = mine->GetMainFile()->GetPath();
    mine.reset();
    opening.list.Release();
    opening.session.Release();
    if (mOpeningMutex.IsMine()) return kErrorCancelled;  // by an opening around this one
    // Another thread is asked for the password, and this one has the file with the answer.
    { LockMutex const question(mLoginQuestions); }
    Thread::Sleep(1);  // it may be one that has yet to be asked
    return OpenFileUser(fileUser, path, parent, credentials, flags);
  }
  // Its session has closed it, or what referred to it, while somebody still had it. Whoever opens it now may be somebody else.
  bool const isLeft = mine->mOpeningFlags & kIsLeft && !(parent && parent->mOpeningFlags & kIsLeft);
  bool const isClosed = (!mine->IsValid() || isLeft) && mine->AuthStatus() == 0;
  if (mine->IsRemote() && !mine->IsOpen()) {  // its host has let in the others alone
    UniversalPath const path = mine->GetMainFile()->GetPath();
    opening.list.Release();
    opening.session.Release();
    if (isClosed) {  // nor may he ever let its former user in again, whom a reconnection asks for
      mine->DBFileUser::Disconnect({}, true);
      return OpenFileUser(fileUser, path, parent, credentials, flags);
    }
    DBError const error = ReconnectAs(*mine, credentials);
    if (error == 0) fileUser = mine;
    return error;
  }
  opening.list.Release();
  if (isClosed) {
    DBError const error = Opening::LoginAgain(*mine, parent, credentials, opening.session);
    if (error != 0 && Opening::IsAnnounced(*mine))
      DBEventSender::SendRefusal(DBEventSender::kLoginFailed, credentials, *mine, error);
    if (error == kErrorWrongAccount || error == kErrorWrongPassword) LoginDelay();
    if (error != 0) return error;
  }
  // The application may ask somebody, and other threads open their files for his answer.
  opening.session.Release();
  if (DBError const error = CheckAuthorization(*mine, parent); error != 0) return error;
  if (!mine->IsOpen()) return mine->WhyClosed();  // a disk error has closed it, and it would read as empty
  opening.session.Grab();
  mine->SetIsValid(true);
  mine->mIsDestroyed = false;
  constexpr std::uint32_t kNoted = kOpenForReference | kIsLeft;
  if (isClosed || !(flags & kOpenForReference))
    mine->mOpeningFlags = (mine->mOpeningFlags & ~kNoted) | (flags & kNoted);
  fileUser = mine;
  bool const isOther = !isClosed && credentials.GetType() != DBAuthenticationInfo::kNone &&
                       !(credentials == mine->GetAuthenticationInfo());
  return isOther ? kErrorInUse : 0;
}

DBError DBSession::UseOpenFile(std::shared_ptr<DBFileUser>& fileUser, DBFile& file, DBFileUser const* parent,
                               DBAuthenticationInfo const& credentials, std::uint32_t flags,
                               Opening& opening) {
  if (std::shared_ptr<DBFileUser> mine = file.GetFileUserBySession(this))
    return UseOwnFileUser(fileUser, std::move(mine), parent, credentials, flags, opening);
  // New guests have been refused already, and the others come back to save something.
  bool const closes = file.IsAboutToClose() && !mIsOfEngine;
  if (closes || (file.IsLocal() && !file.GetSharingFlag()))
    return FileError(kErrorSingleUser, kErrorPermission, file.GetPath());
  if (UniversalPath hosted; sAsGuest && file.IsLocal() && sAsGuest(*this, file, hosted)) {
    opening.list.Release();
    opening.session.Release();
    return OpenFileUser(fileUser, hosted, parent, credentials, flags & ~kOpenIfInUse);
  }
  unistring const name = file.GetPath().GetName();
  return NoteOpening(
      name, MakeFileUser(fileUser, &file, nullptr, parent, kFileOpenAlready, credentials, flags, opening));
}

// --- Creating ----------------------------------------------------------------------------------------------

DBError DBSession::CreateFileUser(std::shared_ptr<DBFileUser>& fileUser, UniversalPath const& givenPath,
                                  Locale::Type localeType) {
  DBSessionInfo::Get().sessionId = mSessionId;
  fileUser.reset();
  if (!HBEngine::sEngine) return kErrorNotAvailable;
  Opening opening(*this);
  UniversalPath path = givenPath;
  if (!path.IsAbsolute() && !path.SetAbsoluteFrom(GetWorkingFolder()))
    return FileError(kErrorCannotCreateFile, kErrorDoesNotExist, path);
  std::vector<UniversalPath> candidates{path};
  if (opening.Find(candidates, nullptr)) return FileError(kErrorCannotCreateFile, kErrorPermission, path);

  auto file = std::make_unique<DBFile>(path, this);
  static_cast<void>(
      file->KeepInMemory(true));  // a process that is killed before it is whole leaves no half of it
  if (Error const error = file->CreateOpen(); error != 0)
    return DBFileError(kErrorCannotCreateFile, error, path, unistring());
  file->SetDeleteOnClose();  // a creation that fails leaves nothing
  HBPosition root(file.get(), KNull);
  auto const created = static_cast<std::uint32_t>(CurrentTime());
  root.PutSwapped(StatusKey(KVersion), DBFile::kCurrentVersion);
  root.Put(StatusKey(KDescription), unistring(kVersionText));
  root.PutSwapped(StatusKey(KModified), created);
  file->SetInternalCreation(created);
  file->NonConstLocale() = Locale(localeType);
  WriteLocale(*file, file->GetLocale());
  DBFile* const opened = file.get();
  return NoteOpening(path.GetName(), MakeFileUser(fileUser, opened, std::move(file), nullptr, kNewFile,
                                                  DBAuthenticationInfo::EmptyInfo(), 0, opening));
}

// --- The file user of an open file -------------------------------------------------------------------------

// Its temporary file begins with what the file says about itself.
std::unique_ptr<HBFile> DBSession::MakeTempFile(DBFile& file, CreateType type, DBError& error) {
  std::unique_ptr<HBFile> tempFile = DBFileView::MakeTempFile(file, error);
  if (!tempFile) return nullptr;
  HBPosition root(&file, KNull);
  HBPosition temporary(tempFile.get(), KNull);
  temporary.CopyFrom(root, KStatus, 0, nullptr);
  temporary.Delete(StatusKey(KThumbNails));  // only what the application puts there
  if (error = FillFromSavedTempFile(file, *tempFile); error != 0) return nullptr;
  if (type != kOpenedFile) return tempFile;
  std::uint32_t created = 0;
  root.GetSwapped(StatusKey(KModified), created);
  file.SetInternalCreation(created);
  if (!ReadLocale(file, file.NonConstLocale())) {
    file.NonConstLocale() = Locale();
    WriteLocale(*tempFile, file.GetLocale());
    if (!file.IsReadOnly()) {
      HBWholeChange const change(&file);  // what is translated a second time means something else
      CloneLanguage::Set(file, file.GetLocale());
      WriteLocale(file, file.GetLocale());
    }
  }
  return tempFile;
}

DBError DBSession::CreateFileUserObject(DBFile* file, std::unique_ptr<HBFile> tempFile,
                                        std::shared_ptr<DBFileUser>& fileUser) {
  fileUser = DBFileUser::Initialize(std::make_unique<DBFileUser>(*this, file, std::move(tempFile)));
  return 0;
}

DBFileUser& DBSession::GetNullFileUser() {
  LockMutex const lock(mOpeningMutex);
  if (!mNullFileUser) static_cast<void>(CreateFileUserObject(nullptr, nullptr, mNullFileUser));
  return *mNullFileUser;
}

// Those of a new file are made, and those that come from a disk are looked at.
DBError DBSession::PrepareAccounts(DBFileUser& fileUser, CreateType type, std::uint32_t flags) {
  if (type == kNewFile) {
    DBSessionInfo::FullAccess const all(fileUser);  // nobody has an account yet
    DBUserAccountCatalog& accounts = fileUser.GetUserAccountCatalog();
    DBError const error = accounts.Create();
    return error == 0 ? accounts.Commit(true, nullptr) : error;
  }
  std::uint32_t const first = fileUser.GetMainFile()->GetOpeningFlag();  // of who has opened it first
  bool const wasChecked =
      !fileUser.IsLocal() || (type == kFileOpenAlready && !(first & HBFile::kOpenIgnoreConvAndTampering));
  return wasChecked || flags & HBFile::kOpenIgnoreConvAndTampering ? DBError() : CheckAccounts(fileUser);
}

// Who has opened it logs in, and all is done that has to be done before anybody works in it.
DBError DBSession::AdmitFileUser(DBFileUser& fileUser, DBFileUser const* parent, bool isNew,
                                 DBAuthenticationInfo const& credentials, Opening& opening) {
  DBUserAccountCatalog& accounts = fileUser.GetUserAccountCatalog();
  DBError error =
      isNew ? EnterFileUser(fileUser, nullptr,
                            {accounts.GetDocumentDefaultUserName(), accounts.GetDocumentDefaultPassword()},
                            opening)
            : EnterFileUser(fileUser, parent, credentials, opening);
  if (error != 0) return error;
  error = AuthorizeParent(fileUser, parent, opening);
  if (error == 0 && !isNew) error = EngineOnOpenFileUser(fileUser);
  opening.session.Release();
  if (error == 0) fileUser.WriteCatalogDefaults();
  if (error == 0) error = FinishFileUserObject(fileUser, isNew);
  if (!isNew || error != 0) return error;
  // Whoever hears that there is a new file finds it again, whatever happens now.
  error = fileUser.GetMainFile()->KeepInMemory(false);
  if (error == 0) fileUser.GetMainFile()->ClearDeleteOnClose();
  return error;
}

DBError DBSession::MakeFileUser(std::shared_ptr<DBFileUser>& outFileUser, DBFile* file,
                                std::unique_ptr<DBFile> owned, DBFileUser const* parent, CreateType type,
                                DBAuthenticationInfo const& credentials, std::uint32_t flags,
                                Opening& opening) {
  if (!file->IsOpen()) return WhyUnreadable(*file);
  DBError error;
  std::unique_ptr<HBFile> tempFile = MakeTempFile(*file, type, error);
  bool hasLangOptions = false;
  if (error == 0) error = CheckLangOptions(*file, hasLangOptions);
  if (error != 0) return error;
  mIsExplicitOpen = !parent;
  // From here on the last reference closes everything. One that failed to open has no last work.
  std::shared_ptr<DBFileUser> fileUser;
  struct Failed {
    ~Failed() {
      if (!fileUser) return;
      MemoryReserve const reserve;         // it may have failed for want of it
      static_cast<void>(owned.release());  // also when the application throws once it has made it
      fileUser->FlushCachedMembers();
      fileUser->mCredentials.Clear();
      fileUser->mAuthStatus = 0;
      fileUser->mTimeLastAuthenticated.mark = 1;
      fileUser->mIsDestroyed = true;
    }
    std::shared_ptr<DBFileUser>& fileUser;
    std::unique_ptr<DBFile>& owned;
  } failed{fileUser, owned};
  error = CreateFileUserObject(file, std::move(tempFile), fileUser);
  if (fileUser) static_cast<void>(owned.release());
  if (error != 0 || !fileUser) return error != 0 ? error : DBError(kErrorCancelled);
  if (type != kFileOpenAlready) {
    HBEngine::NoteUse();
    sDBFileList.AtomicAddItem(file);
  }
  mFileUsers.Add(fileUser);
  opening.list.Release();

  Opening::Making const making(*fileUser);
  fileUser->mAuthStatus = 1;
  fileUser->mTimeLastAuthenticated = DateTime::Now();
  fileUser->mOpeningFlags = flags;
  if (hasLangOptions) fileUser->SetLangOptionsChecked();
  error = PrepareAccounts(*fileUser, type, flags);
  if (error == 0 && !(flags & HBFile::kOpenVerifyCatalogsOnly))
    error = AdmitFileUser(*fileUser, parent, type == kNewFile, credentials, opening);
  if (error != 0) return error;
  fileUser->mTimeLastAuthenticated = DateTime::Now();
  fileUser->mAuthStatus = 0;
  DBContainerStore::Get().Sweep(*fileUser);  // what a killed process has left
  outFileUser = std::move(fileUser);
  return 0;
}

DBError DBSession::EnterFileUser(DBFileUser& fileUser, DBFileUser const* parent,
                                 DBAuthenticationInfo const& credentials, Opening& opening) {
  HBKey<255> account(KNull);
  DBError const error = Login(fileUser, parent, credentials, account, opening.session);
  bool const isAnnounced = Opening::IsAnnounced(fileUser);
  if (error != 0) {
    if (isAnnounced) DBEventSender::SendRefusal(DBEventSender::kLoginFailed, credentials, fileUser, error);
    if (error == kErrorWrongAccount || error == kErrorWrongPassword) LoginDelay();
    return error;
  }
  fileUser.SetPrivileges(account, fileUser.IsLocal() && fileUser.GetAuthenticationInfo().GetType() ==
                                                            DBAuthenticationInfo::kDefaultAdministrator);
  fileUser.mLoginName = fileUser.GetUserNameW();
  if (isAnnounced) {
    // Of guests on other machines the host tells that.
    if (!fileUser.GetGuest() && mFileUsers.GetCopy().size() == 1)
      DBEventSender::Send(DBEventSender::kFirstLogin, fileUser.GetAuthenticationInfo(), fileUser);
    DBEventSender::Send(DBEventSender::kLoginSucceeded, fileUser.GetAuthenticationInfo(), fileUser);
  }
  return 0;
}

// A file may ask for a permission from those that refer to it.
DBError DBSession::AuthorizeParent(DBFileUser& fileUser, DBFileUser const* parent, Opening& opening) {
  DBAuthFileCatalog& authorized = fileUser.GetAuthFileCatalog();
  if (!parent || !authorized.GetRequiresAuthorization() || authorized.VerifyAuthorization(*parent) == 0)
    return 0;
  // As in a login, other threads open their files for somebody's answer. This one they get behind it.
  fileUser.SetIsValid(false);
  opening.session.Release();
  std::optional<LockMutex<LongWaitMutex>> question;
  if (mOpeningMutex.IsMine()) {  // within another opening they don't
    fileUser.SetIsValid(true);
  } else {
    question.emplace(mLoginQuestions);
  }
  DBError const error = CheckAuthorization(fileUser, parent);
  opening.session.Grab();
  if (error == 0) fileUser.SetIsValid(true);
  ++DBFileUser::sCreateCount;  // those who have looked for it in vain try it again
  return error;
}

// What goes wrong with a guest's login is his own affair.
DBError DBSession::NoteOpening(unistring const& fileName, DBError const& error) const {
  if (!mIsOfEngine) DBSharing::Get().NoteOpening(fileName, error);
  return error;
}

DBError DBSession::CheckAccounts(DBFileUser& fileUser) {
  bool const isChanged = fileUser.GetUserAccountCatalog().HasBeenTampered() ||
                         fileUser.GetPrivilegesCatalog().HasBeenTampered() ||
                         fileUser.GetPrivilegeExtensionsCatalog().HasBeenTampered() ||
                         fileUser.GetAuthFileCatalog().HasBeenTampered();
  return isChanged ? FileError(kErrorTampered, 0, fileUser.GetUniversalPath()) : DBError();
}

// Changes of fields that waited for nobody to work in their tables. Older files also get lists of what
// depends on their fields.
DBError DBSession::EngineOnOpenFileUser(DBFileUser& fileUser) {
  if (!fileUser.IsExclusive() || fileUser.IsReadOnly()) return 0;
  bool const mayRebuild = !(fileUser.GetOpeningFlags() & HBFile::kOpenForRecover);
  bool isOutdated = false;
  DBMemberTypedIterator<DBTable> tables(fileUser.GetTableCatalog(), DBCatalog::kByKey);
  tables.SetIgnorePrivileges(true);
  while (DBTable* const table = tables.GetNext()) {
    HBSerialKey<5> const key(table->GetKey());
    DBError const error = DBRecordContext::Get().ApplySchemaChanges(fileUser, key, true);
    if (error != 0 && error != kErrorLockConflict) return error;
    isOutdated |= DBFieldCatalog::GetDependencyListVersion(fileUser, key) < DBDepend::kVersion;
  }
  return isOutdated && mayRebuild ? DBFieldCatalog::RebuildDependencyLists(fileUser) : DBError();
}

DBError DBSession::FinishFileUserObject(DBFileUser& fileUser, bool isNew) {
  ProcessNotifications();
  if (!isNew) fileUser.ReadPreferences();
  unistring prefix;
  if (auto const setter = DBUserAccountCatalog::GetDBRCPathPrefixSetter();
      setter && setter(fileUser.GetUniversalPath(), prefix) == 0)
    fileUser.GetBaseDirectoryCatalog().InitPathPrefix(prefix);
  fileUser.ApplyRemoteThumbnailStorageManagerSettings();
  if (isNew) fileUser.ClearThumbnailCaches();             // of a file that had the same name
  static_cast<void>(fileUser.ApplyDocumentThumbnails());  // which most files and applications don't have
  return 0;
}

}  // namespace Velmar
