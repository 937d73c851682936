#include "vaultine/files/FileDraft.h"

#include <new>

#include "HBFile.h"
#include "support/Directory.h"
#include "support/MemoryReserve.h"
#include "vaultine/storage/FileDrafts.h"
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
  static_cast<void>(file.KeepInMemory(true));  // its pages would look like those of a database
  if (Error const error = file.CreateOpen(); error != 0) return error;
  static_cast<void>(HBEngine::sEngine->GetCacheMgr()->FlushFile(&file, kFlushInvalidate | kFlushDiscard));
  return file.Close();
}

}  // namespace

FileDraft::~FileDraft() {
  if (!mPath.IsValid()) return;
  MemoryReserve const reserve;  // it may not be finished for want of it
  try {
    FileDrafts::Delete(mPath);
    if (IsNameFree()) static_cast<void>(mName.Delete());
  } catch (std::bad_alloc const&) {
    // Others have taken all of that, too. The next one of its name deletes what is left.
  }
}

Error FileDraft::Begin() {
  if (mName.GetKind() == File::kKindTemporary) return kErrorDoesNotExist;  // it has no name, and would go
  if (Error const error = CreateEmpty(mName.GetPath()); error != 0) return error;
  // A link may lead to another disk. Not every folder has a name that can be told.
  UniversalPath const place = mName.GetResolvedPath();
  if (File(place).GetFileIdentifier() == mName.GetFileIdentifier()) mName.SetPath(place);
  Error error = mName.Open(File::kPermissionReadWrite);
  // Another process may have made a database of it since it was closed.
  constexpr std::size_t kRootAt = HPage::kBlockSize;
  if (error == 0 && FlushJournalFile::ReadNumber(mName, kRootAt + 8) != 0) error = kErrorExistsAlready;
  if (error == 0) error = mName.SetEOF(0);
  if (error != 0) return error;
  FileDrafts::DeleteLeft(mName.GetPath());
  mPath = FileDrafts::MakePath(mName.GetPath());
  if (!FindWritableFile(mPath))  // only the owner of the folder makes files there, and has made this one
    mPath = Directory::GetTemporaryDirectory().MakeUniversalPath(mPath.GetName());
  return 0;
}

// Whoever has put another file there meanwhile keeps it.
bool FileDraft::IsNameFree() const {
  std::int64_t size = 0;
  return File(mName.GetPath()).GetEOF(size) != 0 || size == 0;
}

Error FileDraft::GiveName() {
  if (!IsNameFree()) return kErrorExistsAlready;
  FileDrafts::CopyRights(mName.GetPath(), mPath);  // somebody may have made the empty file beforehand
  File file(mPath);
  Error error = file.Open(File::kPermissionProbe);
  if (error != 0) return error;
  error = file.Rename(mName.GetPath());
  if (error != 0) {  // some disks of networks replace no file, or none that is open
    static_cast<void>(mName.Close());
    if (IsNameFree()) static_cast<void>(mName.Delete());
    if (File(mName.GetPath()).GetFileIdentifier() == 0) error = file.Rename(mName.GetPath());
  }
  if (error != 0) return CopyToName(file);
  mPath = UniversalPath();
  error = file.Flush(true);  // with its name
  if (error != 0) static_cast<void>(file.Delete());
  return error;
}

// Where nothing may take the place of that file.
Error FileDraft::CopyToName(File& draft) const {
  File file(mName.GetPath());
  Error error = file.Create();
  if (error == 0 || error == kErrorExistsAlready) error = file.Open(File::kPermissionReadWrite);
  if (error != 0) return error;
  if (!IsNameFree()) return kErrorExistsAlready;
  error = draft.CopyData(file, kDefaultCopyBufferSize, nullptr);
  if (error == 0) error = file.Flush(true);
  if (error != 0) static_cast<void>(file.SetEOF(0));
  return error;
}

Error FileDraft::Finish(HBFile& file, Error error) {
  if (error != 0) file.ForceClose(error);  // nobody needs the rest of its pages
  error.Set(file.Close());
  return error == 0 ? GiveName() : error;
}

}  // namespace Velmar
