#include "vaultine/files/FileDraft.h"

#include <sys/stat.h>
#include <unistd.h>

#include <ctime>
#include <string>

#include "HBFile.h"
#include "support/Digits.h"
#include "support/Directory.h"
#include "support/Random.h"
#include "vaultine/storage/CheckSum.h"
#include "vaultine/storage/FlushJournalFile.h"
#include "vaultine/storage/HBEngine.h"
#include "vaultine/storage/HCacheMgr.h"

namespace Velmar {

namespace {

// A database without pages: what a broken creation has left there is taken over like by any other one.
Error CreateEmpty(UniversalPath const& path) {
  HBFile file(path);
  file.SetOpeningFlags(HBFile::kOpenNoTranLog);
  file.DetachFreeListOnClose(false);
  if (Error const error = file.CreateOpen(); error != 0) return error;
  static_cast<void>(HBEngine::sEngine->GetCacheMgr()->FlushFile(&file, kFlushInvalidate | kFlushDiscard));
  return file.Close();
}

constexpr std::u16string_view kDraftPrefix = u"velmar_copy_";

// Of all drafts for a name: by its sum, since the name itself may be as long as names can be.
unistring MakePrefix(UniversalPath const& path) {
  std::string const name = path.GetName().ToUTF8();
  return unistring(kDraftPrefix) + ToDigits(CheckSum(0, name.data(), name.size())) + u"_";
}

void DeleteDraft(UniversalPath const& path) {
  HBFile file(path);
  if (!file.Exists()) return;
  static_cast<void>(FlushJournalFile::SparePath(file).Delete());
  static_cast<void>(FlushJournalFile::DiscardJournals(file));
  static_cast<void>(file.Delete());
}

// Nobody else makes a file of this name now. Those of others, who may be at work on disks of networks where no lock tells of it, are
// written all the time.
void DeleteLeftDrafts(UniversalPath const& place) {
  Directory const folder(place);
  unistring const ours = MakePrefix(place);
  auto const isOld = [](UniversalPath const& path) {
    constexpr std::time_t kDay = 24 * 60 * 60;
    struct stat info;
    return ::stat(path.StdioPath().c_str(), &info) == 0 && info.st_mtime + kDay < std::time(nullptr);
  };
  auto const isLeft = [&](Directory::Entry const& entry) {
    return !entry.isFolder && entry.name.starts_with(kDraftPrefix) &&
           entry.name.ends_with(kTempFileExtension) &&
           (entry.name.starts_with(ours) || isOld(folder.MakeUniversalPath(entry.name)));
  };
  for (Directory::Entry const& entry : folder.EnumerateContents(isLeft))
    DeleteDraft(folder.MakeUniversalPath(entry.name));
}

// Somebody may have made the empty file beforehand, for others to read the new one.
void CopyRights(std::string const& from, std::string const& to) {
  struct stat info;
  if (::stat(from.c_str(), &info) == 0 && ::chown(to.c_str(), info.st_uid, info.st_gid) == 0)
    static_cast<void>(::chmod(to.c_str(), info.st_mode & 07777));
}

}  // namespace

FileDraft::~FileDraft() {
  if (!mPath.IsValid()) return;
  DeleteDraft(mPath);
  if (IsNameFree()) static_cast<void>(mName.Delete());
}

Error FileDraft::Begin() {
  if (Error const error = CreateEmpty(mName.GetPath()); error != 0) return error;
  // A link may lead to another disk. Not every folder has a name that can be told.
  UniversalPath const place = mName.GetResolvedPath();
  if (place.Exists()) mName.SetPath(place);
  Error error = mName.Open(File::kPermissionReadWrite);
  if (error == 0) error = mName.SetEOF(0);
  if (error != 0) return error;
  DeleteLeftDrafts(mName.GetPath());
  mPath = mName.GetPath();
  mPath.SetName(MakePrefix(mPath) + unistring::FromASCII(UUniqueID::GenerateAsHex(false)) +
                unistring(kTempFileExtension));
  return 0;
}

// Whoever has put another file there meanwhile keeps it.
bool FileDraft::IsNameFree() const {
  std::int64_t size = 0;
  return File(mName.GetPath()).GetEOF(size) != 0 || size == 0;
}

Error FileDraft::GiveName() {
  if (!IsNameFree()) return kErrorExistsAlready;
  CopyRights(mName.GetPath().StdioPath(), mPath.StdioPath());
  File file(mPath);
  Error error = file.Open(File::kPermissionProbe);
  if (error == 0) error = file.Rename(mName.GetPath());
  if (error != 0) return error;
  mPath = UniversalPath();
  error = file.Flush(true);  // with its name
  if (error != 0) static_cast<void>(file.Delete());
  return error;
}

Error FileDraft::Finish(HBFile& file, Error error) {
  if (error != 0) file.ForceClose(error);  // nobody needs the rest of its pages
  error.Set(file.Close());
  return error == 0 ? GiveName() : error;
}

}  // namespace Velmar
