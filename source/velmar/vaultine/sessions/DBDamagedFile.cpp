/*
 * Checks, recovers and copies a database file that may be damaged, without opening it the usual
 * way first. Each public operation begins with Open, which refuses a file that this program has
 * open and prefers to read only. Verify looks at the pages, closes the file and then opens it once
 * more through a session to check its catalogs. Recover and Copy write to a draft beside the
 * destination's name, which is given to it at the end. Recover also rebuilds the lists of records
 * from the records themselves.
 */
#include "DBDamagedFile.h"

#include <vector>

#include "DBBitmap.h"
#include "DBFile.h"
#include "DBFileUser.h"
#include "DBKeys.h"
#include "DBRidList.h"
#include "DBSession.h"
#include "DBUserAccount.h"
#include "vaultine/files/FileDraft.h"
#include "vaultine/files/UnfinishedFile.h"
#include "vaultine/sessions/DamagedFileLogThread.h"
#include "vaultine/storage/FlushJournalFile.h"
#include "vaultine/storage/HBEngine.h"

namespace Velmar {

namespace {

// The thread lasts as long as the returned pointer. Callers hold it in an inner scope, so that it
// ends before they close the file that it refers to.
std::unique_ptr<DamagedFileLogThread> LogTo(DBLogger* logger, HBFile const& file) {
  return logger ? std::make_unique<DamagedFileLogThread>(file, logger) : nullptr;
}

// What leads to records can have lost some: nobody would see them any more, and new ones would take their places. So the new file gets it by
// the records that it has, before anybody can open it. Indexes are built when somebody needs them.
void FindRecords(HBFile& file) {
  // The tables are gathered before any of them is changed, so that the walk over the root isn't
  // disturbed by its own changes.
  std::vector<HBSerialKey<5>> tables;
  HBPosition root(&file, KNull);
  HBKey<255> key;
  while (root.GetNext(key) != HBPosition::kNoNode) {
    if (key.Length() <= 5 && key.IsValidSerialKey() && !(key == KUnknown) && IsBaseTableKey(key))
      tables.emplace_back(key);
  }
  for (HBSerialKey<5> const& name : tables) {
    HBPosition table;
    HBPosition records;
    if (!table.GetAnchor(&file, name)) continue;
    table.Delete(KIndex);
    DBRidList all(table, KMasterList);
    // The list is emptied and filled again from the records found below, so entries without a
    // record vanish too.
    all.Clear();
    HBSerialKey<9> last(KNull);
    bool const hasAny = records.GetAnchor(table, KItems);
    for (HBPosition::NodeState state; hasAny && (state = records.GetNext(key)) != HBPosition::kNoNode;) {
      // A record counts if it is a branch with a valid row key; anything else below the items is
      // passed over. After the loop the last one met is left in last.
      if (state == HBPosition::kBranchNode && DBBitmap::IsRowKey(key)) all.Add(last = key);
    }
    HBKey<15> known(KNull);
    bool const isCounted = table.Get(KSerNum, known) == HBPosition::kLeafNode && DBBitmap::IsRowKey(known);
    // The counter is raised if need be but not lowered: with 7 as the last record a stored 5
    // becomes 7, while a stored 9 stays, so numbers given out before aren't used again. A table
    // without records keeps what it has.
    if (!last.IsEmpty() && !(isCounted && !(known < last))) table.Put(KSerNum, last);
  }
}

}  // namespace

DBDamagedFile::DBDamagedFile(UniversalPath const& path) : mFile(std::make_unique<DBFile>(path, nullptr)) {}
DBDamagedFile::~DBDamagedFile() = default;

DBError DBDamagedFile::Open() {
  if (!HBEngine::sEngine) return kErrorNotAvailable;
  bool isOpen = false;
  HBEngine::sEngine->GetFileList().ForEach([&](HBFile* file) {
    // A file counts as open only if its path is the same; the search ends with the first one
    // found.
    isOpen = isOpen || (file->IsOpen() && file->GetPath() == mFile->GetPath());
    return !isOpen;
  });
  if (isOpen) return kErrorFileIsOpen;
  Error error = mFile->ForceOpen(File::kPermissionRead);
  if (error == kErrorPermission) {
    // A flush that a crash broke off has to be ended first. Nothing else is written to the file.
    mFile->DetachFreeListOnClose(false);
    // Opening for writing and closing again serves only to end that flush. The work itself then
    // goes on with a file that is open for reading.
    error = mFile->ForceOpen(File::kPermissionReadWrite);
    if (error == 0) error = mFile->Close();
    if (error == 0) error = mFile->ForceOpen(File::kPermissionRead);
  }
  if (error == kErrorOtherVersion || error == kErrorNotADatabase)
    return DBFileError(kErrorOtherFormat, mFile->GetPath(), unistring());
  return error;
}

DBError DBDamagedFile::Verify(HVerifyStats* stats, DBLogger* logger, bool* isInsecure) {
  DBError error = Open();
  if (error != 0) {
    if (!logger) return error;
    // With a logger the caller gets the mapped error, the same one that is logged; without a
    // logger it gets the error as Open returned it.
    error = DBError::GetFileBasedMappedError(error, &mFile->GetPath());
    logger->Log(151, 34, error.GetCode(), std::int64_t{error.GetCode()});
    logger->Flush();
    return error;
  }
  {
    auto const log = LogTo(logger, *mFile);
    HVerifyStats own;
    error = mFile->Verify(stats ? stats : &own);  // which looks closer when somebody counts
  }
  error.Set(mFile->Close());
  // The session in VerifyCatalogs opens the file by its path, so it has to be closed here first.
  // Catalogs are looked at only if the pages and the closing gave no error.
  return error == 0 ? VerifyCatalogs(isInsecure) : error;
}

DBError DBDamagedFile::VerifyCatalogs(bool* isInsecure) {
  // As its pages were verified: they count also when the log of what came after them is lost.
  constexpr std::uint32_t kCatalogsOnly = HBFile::kOpenVerifyCatalogsOnly | HBFile::kOpenForceClean;
  DBSession session{DBAuthenticationInfo::EmptyInfo()};
  std::shared_ptr<DBFileUser> fileUser;
  DBError const error = session.OpenFileUser(fileUser, mFile->GetPath(), nullptr,
                                             DBAuthenticationInfo::EmptyInfo(), kCatalogsOnly);
  bool const isTaken = error == kErrorSingleUser;  // by another program, since its pages were verified
  // These errors say that the file can't be looked at now or by this version, not that its
  // catalogs are bad. Others are reported as kErrorTampered.
  if (isTaken || error == kErrorOtherVersion || error == kErrorCannotConvert) return error;
  if (error != 0) return DBFileError(kErrorTampered, mFile->GetPath(), unistring());
  // Written only once the file user is open; after an earlier error the caller's value is left as
  // it was.
  if (isInsecure) *isInsecure = fileUser->GetUserAccountCatalog().IsInsecure();
  return session.CloseFileUser(fileUser);
}

DBError DBDamagedFile::Recover(UniversalPath const& destination, HRecoverStats& stats, DBLogger* logger) {
  if (DBError const error = Open(); error != 0) return error;
  FileDraft draft(destination);
  Error error = draft.Begin();
  if (error != 0) {
    static_cast<void>(mFile->Close());
    return error;
  }
  HBFile target(draft.GetPath());
  HBFile order;  // has keys of its pages, and these have values
  // The recovered file and the scratch file get the encryption of the damaged one, so its contents
  // aren't written out in the clear.
  HBEncryptionInfo const* const encryption = mFile->IsEncrypted() ? &mFile->GetEncryptionInfo() : nullptr;
  error = target.CreateOpen(nullptr, encryption);
  if (error == 0) {
    UnfinishedFile::Begin(target);
    error = order.CreateOpen(nullptr, encryption);
    if (error == 0) {
      auto const log = LogTo(logger, *mFile);
      error = HBFile::RecoverFile(mFile.get(), &target, &order, stats);
    }
    // The scratch file is of no use after the recovery, so an error in closing it doesn't matter.
    static_cast<void>(order.Close());
    if (error == 0) {
      HBKey<15> version;
      version.Concat(KStatus, KVersion);
      HBPosition root(&target, KNull);
      std::uint16_t known = 0;
      // A version that was recovered is kept; the current one is put in only where none was found.
      if (!root.GetSwapped(version, known)) root.PutSwapped(version, DBFile::kCurrentVersion);
      error = mFile->CopyRemoteContainerHeaderTo(target);
      FindRecords(target);
      UnfinishedFile::End(target);
    }
    // Called after a failure as well, and given the error, so that the draft is brought to an end
    // either way.
    error = draft.Finish(target, error);
  }
  static_cast<void>(mFile->Close());
  return error;
}

DBError DBDamagedFile::Copy(UniversalPath const& destination) {
  if (DBError const error = Open(); error != 0) return error;
  // Opening was for its checks and to end a flush that was broken off. The bytes are then copied
  // through plain files, whatever their contents.
  static_cast<void>(mFile->Close());
  FileDraft draft(destination);
  Error error = draft.Begin();
  if (error != 0) return error;
  File from(mFile->GetPath());
  File to(draft.GetPath());
  error = from.Open(File::kPermissionRead);
  if (error == 0) error = to.Create();
  if (error == 0) error = to.Open(File::kPermissionReadWrite);
  if (error == 0) error = from.CopyData(to, kDefaultCopyBufferSize, nullptr);
  if (error == 0) error = FlushJournalFile::ForgetJournal(to);  // its journal stays with the original
  if (error == 0) error = to.Flush(true);
  // Both files are closed even after a failed step, as far as they were opened at all.
  if (to.IsOpen()) error.Set(to.Close());
  if (from.IsOpen()) error.Set(from.Close());
  // The destination's name is given only after data, flush and closing have succeeded, so a
  // partial copy doesn't appear under it.
  return error == 0 ? draft.GiveName() : error;
}

DBError DBDamagedFile::CopyCompressed(UniversalPath const& destination, bool clone) {
  if (DBError const error = Open(); error != 0) return error;
  DBError const error = mFile->CopyCompressed(destination, nullptr, clone);
  static_cast<void>(mFile->Close());
  return error;
}

}  // namespace Velmar
