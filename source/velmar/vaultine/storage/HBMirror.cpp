#include <algorithm>
#include <atomic>
#include <cstring>
#include <map>
#include <mutex>
#include <set>

#include "HBEncryptionHandler.h"
#include "HBFile.h"
#include "support/Debug.h"
#include "support/Task.h"
#include "support/Thread.h"
#include "vaultine/storage/HBEngine.h"
#include "vaultine/storage/HBFileHeader.h"
#include "vaultine/storage/HCacheMgr.h"

namespace Velmar {

using namespace HBFileHeader;

// Copies of files at work. While the bytes of a file are copied, its pages go on being written, and are only
// noted; then they are copied again, and from there on each page that is written goes to both files. At the end a
// flush makes the mirror what the file is at that moment.

namespace {

struct Mirror {
  HBFile* file;
  bool isCopying;
  BitList pages;  // written meanwhile
};

// The mutex comes after the storage lock of a file, and is held while a mirror is written.
auto& sMirrorsMutex = *new Mutex;
auto& sMirrors = *new std::map<HBFile const*, Mirror>;
std::atomic<bool> sIsActive{false};

// The files that have one, or had until a moment ago. All others flush without waiting for the disk of a mirror.
std::mutex sSourcesMutex;
auto& sSources = *new std::set<HBFile const*>;

bool MayHaveMirror(HBFile const& source) {
  if (!sIsActive) return false;
  std::lock_guard const lock(sSourcesMutex);
  return sSources.contains(&source);
}

// The same pages under the mirror's own keys. One that was damaged stays so.
Error WriteToMirror(HBFile const& source, HBFile& mirror, unsigned char const* blocks,
                    std::uint32_t firstPage, std::uint32_t count) {
  bool const hasOwnKeys =
      source.IsEncrypted() && mirror.IsEncrypted() &&
      source.GetEncryptionInfo().GetEncryptionSalt() != mirror.GetEncryptionInfo().GetEncryptionSalt();
  for (std::uint32_t i = 0; i < count; ++i) {
    unsigned char block[HPage::kBlockSize];
    std::memcpy(block, blocks + std::size_t{i} * HPage::kBlockSize, HPage::kBlockSize);
    std::uint32_t const page = firstPage + i;
    if (hasOwnKeys && source.DecryptBlock(block, page) == 0) {
      HBEncryptionInfo const& info = mirror.GetEncryptionInfo();
      Error const error =
          HBEncryptionHandler::EncryptPage(info.GetEncryptionType(), block, HPage::kBlockSize, page, info);
      if (error != 0) return error;
    }
    std::uint32_t written = 0;
    Error const error = mirror.File::Write(block, HPage::kBlockSize, mirror.GetPageOffset(page), written);
    if (error != 0) return error;
  }
  return 0;
}

// Changes the blocks of a file on their way into its mirror. One that is never finished must neither look like a file that was
// closed, nor pass its verification: that finds nothing wrong with half a commit.
class MirrorTransformer : public FileCopyTransformer {
public:
  Error operator()(void* buffer, std::uint32_t, std::int64_t offset) override {
    auto* const header = static_cast<unsigned char*>(buffer);
    if (offset != 0) return 0;
    std::fill(header + kCleanCloseAt, header + kNumberAt + 8, 0);
    header[kNeedsJournalAt] = kUnfinished;
    return 0;
  }
};

// It gets its own keys, too.
class HBEncryptedFileCopyTransformer final : public MirrorTransformer {
public:
  HBEncryptedFileCopyTransformer(HBFile const& source, HBEncryptionInfo const& mirror)
      : mSource(source), mMirror(mirror) {}

  Error operator()(void* buffer, std::uint32_t length, std::int64_t offset) override {
    static_cast<void>(MirrorTransformer::operator()(buffer, length, offset));
    if (length % HPage::kBlockSize != 0 || offset % HPage::kBlockSize != 0) return 0;
    auto* block = static_cast<unsigned char*>(buffer);
    std::uint32_t page = static_cast<std::uint32_t>(offset / HPage::kBlockSize);
    for (unsigned char const* const end = block + length; block < end; block += HPage::kBlockSize, ++page) {
      if (page == 0) {
        EncryptionInfoRec record;
        mMirror.ToDiskFormat(&record);
        std::memcpy(block + kEncryptionAt, record.bytes, sizeof record.bytes);
      } else if (mSource.DecryptBlock(block, page) == 0) {
        Error const error = HBEncryptionHandler::EncryptPage(mMirror.GetEncryptionType(), block,
                                                             HPage::kBlockSize, page, mMirror);
        if (error != 0) return error;
      }
    }
    return 0;
  }

private:
  HBFile const& mSource;
  HBEncryptionInfo const& mMirror;
};

Error CopyBytes(HBFile& source, HBFile& mirror, bool transform) {
  HBEncryptionInfo const info = mirror.GetEncryptionInfo();
  MirrorTransformer plain;
  HBEncryptedFileCopyTransformer encrypted(source, info);
  bool const transforms = transform && source.IsEncrypted() && mirror.IsEncrypted();
  File file(mirror.GetPath());
  Error error = file.Open(File::kPermissionExclusive);
  if (error == 0) error = source.CopyData(file, 256 * HPage::kBlockSize, transforms ? &encrypted : &plain);
  error.Set(file.Close());
  return error;
}

// Of a page as it is now, in the cache or not. Who compacts the file may have cut it off since its length was asked for:
// then the mirror has a free page there, until it gets its own length.
Error CopyCachedPage(HBFile& source, HBFile& mirror, std::uint32_t page) {
  HCacheMgr& cache = *HBEngine::sEngine->GetCacheMgr();
  HFrame* const frame = cache.PinPage(404, &source, page, kPinNoFreeCheck | kPinAllowEOF);
  Error error = frame ? 0 : kErrorDamaged;
  if (frame) {
    alignas(64) unsigned char block[HPage::kBlockSize];
    MutexHolder const lock(sMirrorsMutex);
    mirror.PageToBlock(frame->GetPage(), page, block);
    std::uint32_t written = 0;
    error = mirror.File::Write(block, HPage::kBlockSize, mirror.GetPageOffset(page), written);
  }
  cache.UnpinPage(405, frame);
  return error;
}

// No flush will bring the rest of what was changed since the pause. But one may be under way, of somebody who compacts the file, and what
// it writes to both must not come before what was read.
Error CopyStoredPage(HBFile& source, HBFile& mirror, std::uint32_t page) {
  MutexHolder const lock(sMirrorsMutex);
  unsigned char block[HPage::kBlockSize];
  std::uint32_t count = 0;
  Error const error = source.Read(block, HPage::kBlockSize, source.GetPageOffset(page), count);
  if (error != 0 || count != HPage::kBlockSize) return error == kErrorEndOfFile ? Error(0) : error;
  return WriteToMirror(source, mirror, block, page, 1);
}

Error CopyPage(HBFile& source, HBFile& mirror, std::uint32_t page) {
  source.WriterGrab();
  Error const error =
      source.IsFilePaused() ? CopyStoredPage(source, mirror, page) : CopyCachedPage(source, mirror, page);
  source.WriterRelease();
  return error;
}

Error CopyPages(HBFile& source, HBFile& mirror, BitList const& pages) {
  Task task(0, Task::kCancellable, 0, pages.Count());
  task.Begin();
  int count = 0;
  for (std::uint32_t page = pages.First(); page != BitList::kNone; page = pages.Next(page)) {
    std::uint32_t end = 0;
    if (Error const error = source.GetPagedEOF(end, HPage::kBlockSize); error != 0) return error;
    if (page >= end) break;
    if (Error const error = CopyPage(source, mirror, page); error != 0) return error;
    if (++count % 25 == 0) Thread::Sleep(0);
    if (!task.ContinueIncrement(1)) return task.GetError();
  }
  return 0;
}

}  // namespace

Error HBEngine::AddMirrorFile(HBFile* source, HBFile* mirror) {
  if (!source || !mirror) return -1;
  if (!mirror->IsOpen()) return kErrorFileNotOpen;
  if (mirror->IsReadOnly()) return -1;
  if (Error const error = mCache->FlushFile(mirror, kFlushInvalidate); error != 0) return error;
  MutexHolder const lock(sMirrorsMutex);
  {
    std::lock_guard const sources(sSourcesMutex);
    sSources.insert(source);
  }
  return sMirrors.try_emplace(source, Mirror{mirror, sIsActive, {}}).second ? 0 : -1;
}

HBFile* HBEngine::FindMirrorFile(HBFile const* source) {
  if (!sIsActive) return nullptr;
  MutexHolder const lock(sMirrorsMutex);
  auto const found = sMirrors.find(source);
  return found == sMirrors.end() ? nullptr : found->second.file;
}

void HBEngine::BeginMirroring() {
  MutexHolder const lock(sMirrorsMutex);
  for (auto& [source, mirror] : sMirrors) mirror.isCopying = true;
  sIsActive = true;
}

void HBEngine::ClearMirrorFiles() {
  MutexHolder const lock(sMirrorsMutex);
  sIsActive = false;
  sMirrors.clear();
  std::lock_guard const sources(sSourcesMutex);
  sSources.clear();
}

Error HBEngine::BackupMirroredFile(HBFile* source, bool transform) {
  HBFile* const mirror = FindMirrorFile(source);
  if (mirror) mirror->DetachFreeListOnClose(false);  // an empty file that was closed would look whole
  Error error = !mirror ? Error(-1) : mirror->IsOpen() ? mirror->Close() : Error(kErrorDamaged);
  if (error == 0) error = source->Flush();  // a new file has nothing on the disk before
  if (error == kErrorRetry) error = 0;      // one that is paused has all there that belongs to a copy
  if (error == 0) error = CopyBytes(*source, *mirror, transform);
  if (error == 0) {
    mirror->SetOpeningFlags(HBFile::kOpenNoTranLog | HBFile::kOpenForceClean);
    mirror->SetStatsGathering(false);
    mirror->DetachFreeListOnClose(true);
    error = mirror->Open(File::kPermissionReadWrite);
  }
  if (error == 0) error = mirror->DoFirstWrite();
  if (error == 0) {
    BitList pages;
    {
      MutexHolder const lock(sMirrorsMutex);
      Mirror& entry = sMirrors.at(source);
      entry.isCopying = false;
      pages = std::move(entry.pages);
    }
    error = CopyPages(*source, *mirror, pages);
  }
  if (error != 0) {
    DebugPrint(10) << "BackupMirroredFile error " << error.GetCode() << " file "
                   << source->GetPath().GetUserEntryFormat();
    ClearMirrorFiles();
  }
  return error;
}

namespace {

// The mirror gets the last pages that it lacks with one flush of its source, and at the end of that all of the source's
// moment: its length, its free pages and its change number. What the next flush writes would be half of another moment,
// so the last one forgets the pair before anybody else may flush.
void CompleteMirror(HBFile& source, HBFile& mirror, bool isLast) {
  HCacheMgr& cache = *HBEngine::sEngine->GetCacheMgr();
  BitList freePages;
  std::uint64_t scn = 0;
  std::uint32_t length = UINT32_MAX;
  cache.FlushBetween(
      source,
      [&] {
        scn = source.GetSCN();
        if (source.IsFilePaused()) return;  // on the disk it has no free pages
        freePages = source.GetFreeList();
        HFrame* const root = cache.PinPage(406, &source, 1);
        if (root) length = root->GetPage().GetNextPage() + 1;
        cache.UnpinPage(406, root);
      },
      [&](Error error) {
        std::uint32_t pages = 0;
        scn = std::max(scn, source.GetFlushSCNMax());  // the flush itself may have changed the last page
        if (error == 0) error = source.GetPagedEOF(pages, HPage::kBlockSize);
        // On a nearly full disk new pages take their room at once.
        pages = std::min(pages, length);
        MutexHolder const lock(sMirrorsMutex);
        if (error == 0 && mirror.IsOpen()) error = mirror.SetEOF(std::int64_t{pages} * HPage::kBlockSize);
        if (error != 0) mirror.ForceClose(error);
        if (isLast) sMirrors.erase(&source);
      });
  // What the cache has of the mirror is older than what was written past it.
  static_cast<void>(cache.FlushFile(&mirror, kFlushInvalidate | kFlushDiscard));
  mirror.WriterGrab();
  mirror.GetFreeList() = freePages;
  mirror.SetSCN(scn);
  mirror.WriterRelease();
}

void CompleteMirrors(bool areLast) {
  std::map<HBFile const*, HBFile*> pairs;
  {
    MutexHolder const lock(sMirrorsMutex);
    for (auto const& [source, mirror] : sMirrors) pairs.emplace(source, mirror.file);
  }
  for (auto const& [source, mirror] : pairs) CompleteMirror(const_cast<HBFile&>(*source), *mirror, areLast);
}

}  // namespace

void HBEngine::FlushMirroredFiles() { CompleteMirrors(false); }

void HBEngine::EndMirroring() {
  CompleteMirrors(true);
  ClearMirrorFiles();
}

void HBEngine::MirrorPages(HBFile const& source, unsigned char const* blocks, std::uint32_t firstPage,
                           std::uint32_t count) {
  if (!MayHaveMirror(source)) return;
  MutexHolder const lock(sMirrorsMutex);
  auto const found = sMirrors.find(&source);
  if (found == sMirrors.end()) return;
  Mirror& mirror = found->second;
  if (mirror.isCopying) {
    for (std::uint32_t i = 0; i < count; ++i) mirror.pages.Add(firstPage + i);
  } else if (mirror.file->IsOpen()) {
    // Who closes a mirror that lacks pages learns why.
    Error const error = WriteToMirror(source, *mirror.file, blocks, firstPage, count);
    if (error != 0) mirror.file->ForceClose(error);
  }
}

void HBEngine::MirrorLength(HBFile const& source, std::uint32_t pages) {
  if (!MayHaveMirror(source)) return;
  MutexHolder const lock(sMirrorsMutex);
  auto const found = sMirrors.find(&source);
  if (found == sMirrors.end() || found->second.isCopying || !found->second.file->IsOpen()) return;
  if (Error const error = found->second.file->SetEOF(std::int64_t{pages} * HPage::kBlockSize); error != 0)
    found->second.file->ForceClose(error);
}

}  // namespace Velmar
