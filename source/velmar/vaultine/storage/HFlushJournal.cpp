#include "vaultine/storage/HFlushJournal.h"

#include <algorithm>
#include <memory>
#include <mutex>
#include <utility>

#include "HBFile.h"
#include "support/Debug.h"
#include "support/Directory.h"
#include "support/Thread.h"
#include "vaultine/storage/BigEndian.h"
#include "vaultine/storage/CheckSum.h"
#include "vaultine/storage/HBTranLogSeam.h"
#include "vaultine/storage/HPage.h"

namespace Velmar {

// "Sales.jkd12.flush" beside "Sales.jkd12", whatever links lead there; when that was renamed after a kill, it
// is found by what it says of its database. It has blocks of 4096 bytes, and numbers are big-endian. The
// first block:
//
//      0  "HBAMFLSH"
//      8  state: 0 nothing to do, 1 begun, 2 committed
//     12  length of the database in pages, after the flush
//     16  number of pages of the flush
//     20  the block where their table begins
//     24  the database's last change
//     32  check sum of the table
//     40  the newest change that the database held before the flush
//     48  the system's number for the database, which stays when it is renamed
//     56  the opening under which the database's changes are logged, 0 when they are not
//     64  number of the flush, which counts in a logged database,
//     72  and of the last one that is in the database as a whole
//     80  the page that has the newest change
//     84  the last group of changes that the log has for sure
//    512  the folder of the log: u16 length, UTF-8, u64 number that the folder had
//
// Pages in the form of the database follow, in any order. The table tells which of them belong to the flush,
// in 16 bytes each: page, block, and 64 bits of check sum. What it does not name was put aside later.
//
// Page 7 in block 1 has 00 00 00 07  00 00 00 01, and its sum.

namespace {

constexpr std::uint32_t kBlock = HPage::kBlockSize;
constexpr std::uint32_t kStateSize = 84;
constexpr std::uint32_t kLastGroupAt = 84;
constexpr std::uint32_t kFolderAt = 512;
constexpr std::uint32_t kMostKept = 4096;  // blocks, 16 MB
constexpr std::uint32_t kIdle = 0;
constexpr std::uint32_t kBegun = 1;
constexpr std::uint32_t kCommitted = 2;

UniversalPath JournalPath(File const& file) {
  UniversalPath path = file.GetResolvedPath();
  path.SetName(path.GetName() + u".flush");
  return path;
}

// Where a flush finds room for its journal when the disk of the database is full.
UniversalPath SparePath(HBFile const& file) {
  return Directory::GetTemporaryDirectory().MakeUniversalPath(
      unistring::FromASCII(std::to_string(file.GetFileIdentifier())) + u".flushing");
}

bool ReadWhole(File const& file, void* buffer, std::uint32_t size, std::int64_t offset) {
  std::uint32_t count = 0;
  return file.Read(buffer, size, offset, count) == 0 && count == size;
}

bool ReadBlock(File const& journal, unsigned char (&state)[kStateSize]) {
  return ReadWhole(journal, state, kStateSize, 0) && std::equal(state, state + 8, "HBAMFLSH");
}

// The database that still needs it, 0 for none.
std::uint64_t GetOwner(File const& journal, bool isInUse = false) {
  unsigned char state[kStateSize];
  bool const isNeeded =
      ReadBlock(journal, state) && (isInUse || GetBig32(state + 8) != kIdle || GetBig64(state + 56) != 0);
  return isNeeded ? GetBig64(state + 48) : 0;
}

// A power cut could bring it back beside a database that has changed since, so it says first that it is over.
void Discard(UniversalPath const& path) {
  File journal(path);
  if (journal.Open(File::kPermissionReadWrite) == 0) {
    unsigned char state[kStateSize];
    std::uint32_t written = 0;
    if (ReadBlock(journal, state) && GetBig64(state + 56) != 0) {
      std::fill(std::begin(state), std::end(state), 0);
      static_cast<void>(journal.Write(state, kStateSize, 0, written));
      static_cast<void>(journal.Flush(false));
    }
    static_cast<void>(journal.Close());
  }
  static_cast<void>(path.Delete());
}

Error RenameFor(std::uint64_t owner, UniversalPath const& path) {
  UniversalPath aside = path;
  aside.SetName(unistring::FromASCII(std::to_string(owner)) + u".flush");
  return File(path).Rename(aside);
}

// The journal of a database whose name is used by another one now goes on under its number. That database may even be
// open.
void MakeWay(UniversalPath const& path, std::uint64_t user) {
  File journal(path);
  if (!journal.Exists()) return;
  bool const isInUse =
      journal.Open(File::kPermissionRead) == kErrorPermission && journal.Open(File::kPermissionProbe) == 0;
  std::uint64_t owner = GetOwner(journal, isInUse);
  if (isInUse && owner == 0) owner = journal.GetFileIdentifier();  // it has said nothing yet
  static_cast<void>(journal.Close());
  if (isInUse && owner == user) return;  // a database that was closed by force, and not yet for good
  if (owner == 0 || owner == user) {
    Discard(path);
  } else {
    static_cast<void>(RenameFor(owner, path));
  }
}

// The journal of a database, at the usual place or under another name beside it. Not valid when there is none.
UniversalPath FindJournalAt(UniversalPath const& usual, std::uint64_t identifier) {
  auto const belongs = [&](UniversalPath const& path) {
    File journal(path);
    if (journal.Open(File::kPermissionRead) != 0) return false;
    std::uint64_t const owner = GetOwner(journal);
    static_cast<void>(journal.Close());
    return owner == identifier;
  };
  if (usual.Exists() && belongs(usual)) return usual;
  UniversalPath found;
  static_cast<void>(Directory(usual).ProcessFiles(
      [&](UniversalPath const& path) {
        if (!path.GetExtension().CaseInsensitiveEqual(u"flush") || !belongs(path)) return Error();
        found = path;
        return Error(kErrorCancelled);  // that is enough
      },
      1));
  return found;
}

// Where the journal of a database lies that was not closed cleanly; the usual place when there is none. It can't follow
// one that is moved to another folder just before its process is killed, but the log knows where that lay.
UniversalPath FindJournal(File const& file) {
  UniversalPath const usual = JournalPath(file);
  std::uint64_t const identifier = file.GetFileIdentifier();
  UniversalPath found = FindJournalAt(usual, identifier);
  HBTranLog* const log = HBTranLog::sLog;
  if (!found.IsValid() && log) {
    UniversalPath const former = log->FindFormerPlace(file);
    if (former.IsValid()) found = FindJournalAt(JournalPath(File(former)), identifier);
  }
  return found.IsValid() ? found : usual;
}

// Somebody works on a copy of a killed database, or an older one, and the killed one lies beside it. Both get a journal.
Error ShareWithOwner(UniversalPath const& path, File const& database) {
  std::uint64_t const identifier = database.GetFileIdentifier();
  File journal(path);
  if (Error const error = journal.Open(File::kPermissionRead); error != 0) return error;
  std::uint64_t const owner = GetOwner(journal);
  if (owner == 0 || owner == identifier) return 0;
  Error const found = Directory(path).ProcessFiles(
      [owner](UniversalPath const& other) {
        return Error(File(other).GetFileIdentifier() == owner ? kErrorCancelled : 0);
      },
      1);
  if (found != kErrorCancelled) return 0;
  UniversalPath own = path;
  own.SetName(path.GetName() + u"~");
  File copy(own);
  static_cast<void>(copy.Delete());
  Error error = copy.Create();
  if (error == 0) error = copy.Open(File::kPermissionReadWrite);
  if (error == 0) error = journal.CopyData(copy, 0, nullptr);
  unsigned char bytes[8];
  PutBig64(bytes, identifier);
  std::uint32_t written = 0;
  if (error == 0) error = copy.Write(bytes, sizeof bytes, 48, written);
  if (error == 0) error = copy.Flush(false);
  static_cast<void>(copy.Close());
  if (error == 0) error = RenameFor(owner, path);
  if (error == 0) error = copy.Rename(path);
  if (error != 0) static_cast<void>(copy.Delete());
  return error;
}

// The newest change in a database. After a power cut the journal on the disk can be older than it, which must
// not go back then; and an older copy may have taken its place, to which the journal's pages do not fit.
std::uint64_t FindNewestChange(HBFile const& file, std::uint32_t begin, std::uint32_t end) {
  std::uint64_t newest = 0;
  constexpr std::uint32_t kAtOnce = 64;
  auto const blocks = std::make_unique<unsigned char[]>(kAtOnce * kBlock);
  for (std::uint32_t first = begin; first < end; first += kAtOnce) {
    std::uint32_t count = 0;
    static_cast<void>(
        file.Read(blocks.get(), std::min(kAtOnce, end - first) * kBlock, file.GetPageOffset(first), count));
    for (std::uint32_t i = 0; i < count / kBlock; ++i)
      newest = std::max(newest, file.GetChangeOfBlock(&blocks[std::size_t{i} * kBlock], first + i));
  }
  return newest;
}

}  // namespace

// --- Blocks ------------------------------------------------------------------------------------------------

// Made when it is first needed. What did not work is tried again by the next flush.
bool HFlushJournal::IsReady() {
  if (mFile) return true;
  auto file = std::make_unique<File>(JournalPath(mDatabase));
  MakeWay(file->GetPath(), mDatabase.GetFileIdentifier());
  Error error = file->Create();
  if (error == 0) error = file->Open(File::kPermissionReadWrite);
  mIsDiskFull = error == kErrorDiskFull;
  if (error != 0) return false;
  mFile = std::move(file);
  return true;
}

UniversalPath HFlushJournal::FollowDatabase() {
  std::lock_guard lock(mMutex);
  if (!mFile) return mDatabase.GetResolvedPath();
  StayBesideDatabase();
  UniversalPath place = mFile->GetResolvedPath();
  place.SetName(place.GetBasename());
  return place;
}

void HFlushJournal::StayBesideDatabase() {
  UniversalPath const wanted = JournalPath(mDatabase);
  UniversalPath const path = mFile->GetResolvedPath();
  if (path == wanted ||
      File(mDatabase.GetResolvedPath()).GetFileIdentifier() != mDatabase.GetFileIdentifier())
    return;
  MakeWay(wanted, mDatabase.GetFileIdentifier());
  File moved(path);
  if (moved.Open(File::kPermissionProbe) == 0 && moved.Rename(wanted) == 0)
    static_cast<void>(moved.Flush(true));
}

// After a flush of the journal has failed, what was written to it may never reach the disk, and no later flush would tell.
// So all of it is written anew.
bool HFlushJournal::Renew() {
  std::unique_lock lock(mMutex);
  while (mUnderWay != 0) {
    lock.unlock();
    Thread::Sleep(1);
    lock.lock();
  }
  UniversalPath const path = mFile->GetResolvedPath();
  UniversalPath anew = path;
  anew.SetName(path.GetName() + u"~");
  auto file = std::make_unique<File>(anew);
  static_cast<void>(file->Delete());
  bool isDone = file->Create() == 0 && file->Open(File::kPermissionReadWrite) == 0 &&
                mFile->CopyData(*file, 0, nullptr) == 0;
  auto const block = std::make_unique_for_overwrite<unsigned char[]>(kBlock);
  for (Images const* const images : {&mAside, &mTaken}) {
    for (auto const& [page, image] : *images) {
      if (image.memory || image.isSpare) continue;
      isDone = isDone && ReadWhole(*file, block.get(), kBlock, std::int64_t{kBlock} * image.block) &&
               CheckSum(0, block.get(), kBlock) == image.check;
    }
  }
  isDone = isDone && file->Flush(false) == 0 && file->Rename(path) == 0 && file->Flush(true) == 0;
  if (isDone) {
    mFile = std::move(file);
  } else {
    static_cast<void>(file->Delete());
  }
  return isDone;
}

std::uint32_t HFlushJournal::TakeBlocks(std::uint32_t count) {
  if (count == 1 && !mFreeBlocks.empty()) {
    std::uint32_t const block = mFreeBlocks.back();
    mFreeBlocks.pop_back();
    return block;
  }
  return std::exchange(mEnd, mEnd + count);
}

void HFlushJournal::Erase(Images& images, std::uint32_t page) {
  auto const found = images.find(page);
  if (found == images.end()) return;
  GiveBack(found->second);
  images.erase(found);
}

void HFlushJournal::CountPages() noexcept {
  mAsideCount = static_cast<std::uint32_t>(mAside.size());
  mCount = static_cast<std::uint32_t>(mAside.size() + mTaken.size());
}

bool HFlushJournal::WriteBlocks(void const* data, std::uint32_t count, std::uint32_t block) {
  std::uint32_t written = 0;
  Error const error =
      (mSpare ? mSpare : mFile)->Write(data, count * kBlock, std::int64_t{kBlock} * block, written);
  if (error == kErrorDiskFull) mIsDiskFull = true;
  return error == 0 && written == count * kBlock;
}

bool HFlushJournal::ReadBlocks(Image const& image, unsigned char* blocks, std::uint32_t count) const {
  if (image.memory) {  // on a full disk there may be no file
    std::copy_n(image.memory.get(), kBlock, blocks);
    return true;
  }
  File const& file = image.isSpare ? *mSpare : *mFile;
  return ReadWhole(file, blocks, count * kBlock, std::int64_t{kBlock} * image.block);
}

// --- Pages between two flushes -----------------------------------------------------------------------------

void HFlushJournal::PutAside(std::uint32_t page, unsigned char const* block) {
  std::uint32_t at = 0;
  bool isReady = false;
  {
    std::lock_guard lock(mMutex);
    isReady = IsReady();
    // Nobody reads the old image meanwhile: the page is in its last owner's hand.
    auto const known = mAside.find(page);
    bool const hasBlock = known != mAside.end() && !known->second.memory;
    if (isReady) at = hasBlock ? known->second.block : TakeBlocks(1);
    ++mUnderWay;
  }
  Image image{at, 0, nullptr};
  if (isReady && WriteBlocks(block, 1, at)) {
    image.check = CheckSum(0, block, kBlock);
  } else {
    image.memory = std::make_unique_for_overwrite<unsigned char[]>(kBlock);
    std::copy_n(block, kBlock, image.memory.get());
  }
  std::lock_guard lock(mMutex);
  --mUnderWay;
  if (image.memory && isReady) mFreeBlocks.push_back(at);
  mAside[page] = std::move(image);
  CountPages();
}

bool HFlushJournal::Read(std::uint32_t page, unsigned char* block, Error& error) const {
  if (mCount.load(std::memory_order_acquire) == 0) return false;
  std::shared_lock lock(mMutex);
  auto found = mAside.find(page);
  if (found == mAside.end()) {
    found = mTaken.find(page);
    if (found == mTaken.end()) return false;
  }
  if (!ReadBlocks(found->second, block, 1)) error = kErrorReadWrite;
  return error == 0;
}

void HFlushJournal::Forget(std::uint32_t page) {
  if (!HasPagesAside()) return;
  std::lock_guard lock(mMutex);
  Erase(mAside, page);
  CountPages();
}

void HFlushJournal::ForgetAll() {
  std::lock_guard lock(mMutex);
  mAside.clear();
  mTaken.clear();
  mFreeBlocks.clear();
  mEnd = 1;
  mTableBlocks = 0;
  CountPages();
}

// --- A flush -----------------------------------------------------------------------------------------------

bool HFlushJournal::WriteState(File& file, std::uint32_t state, std::uint32_t length, std::uint32_t table,
                               std::uint32_t count, std::uint64_t check) {
  unsigned char bytes[kStateSize] = {'H', 'B', 'A', 'M', 'F', 'L', 'S', 'H'};
  PutBig32(bytes + 8, state);
  PutBig32(bytes + 12, length);
  PutBig32(bytes + 16, count);
  PutBig32(bytes + 20, table);
  PutBig64(bytes + 24, mSCN);
  PutBig64(bytes + 32, check);
  PutBig64(bytes + 40, mNewest);
  PutBig64(bytes + 48, mDatabase.GetFileIdentifier());
  PutBig64(bytes + 56, mOpening);
  PutBig64(bytes + 64, mFlush);
  PutBig64(bytes + 72, mEndedFlush);
  PutBig32(bytes + 80, mNewestPage);
  std::uint32_t written = 0;
  Error const error = file.Write(bytes, kStateSize, 0, written);
  if (error == kErrorDiskFull) mIsDiskFull = true;
  bool const isWritten = error == 0 && written == kStateSize;
  if (!isWritten) mWorks = false;
  mIdle = state == kIdle;
  return isWritten;
}

bool HFlushJournal::NameOpening(HBLoggedOpening const& opening) {
  std::lock_guard lock(mMutex);
  std::string const folder = opening.folder.GetCommandLineFormat().ToUTF8();
  std::string text(2, '\0');
  PutBig16(reinterpret_cast<unsigned char*>(text.data()), static_cast<std::uint16_t>(folder.size()));
  text += folder;
  text.resize(text.size() + 8);
  PutBig64(reinterpret_cast<unsigned char*>(&text[text.size() - 8]), opening.folderNumber);
  if (text.size() > kBlock - kFolderAt || !IsReady()) return false;
  std::uint32_t written = 0;
  Error const error = mFile->Write(text.data(), static_cast<std::uint32_t>(text.size()), kFolderAt, written);
  if (error != 0 || written != text.size()) return false;
  mFlush = mEndedFlush = opening.flush;
  mSCN = mDatabase.GetSCN();
  mOpening = opening.number;
  if (WriteState(*mFile, kIdle) && mFile->Flush(true) == 0) return true;
  mOpening = 0;
  static_cast<void>(WriteState(*mFile, kIdle));
  return false;
}

void HFlushJournal::NoteLogged(std::uint32_t group) {
  std::shared_lock const lock(mMutex);
  unsigned char bytes[4];
  PutBig32(bytes, group);
  std::uint32_t written = 0;
  if (mFile) static_cast<void>(mFile->Write(bytes, sizeof bytes, kLastGroupAt, written));
}

void HFlushJournal::Begin(std::uint32_t length, std::uint64_t scn, bool single, std::uint64_t number) {
  std::lock_guard lock(mMutex);
  mFlushing = true;
  mLengthBefore = length;
  mSCN = scn;
  mIsDiskFull = false;
  mFlush = number;
  mWorks = (number != 0 || !single) && IsReady();
  // What the log has since the last flush leads to the journal where it is.
  bool const isInLog =
      number != 0 && static_cast<std::uint32_t>(number) != static_cast<std::uint32_t>(mEndedFlush);
  if (mWorks && !isInLog) StayBesideDatabase();
  if (mWorks) static_cast<void>(WriteState(*mFile, kBegun, length));
}

void HFlushJournal::TakePagesAside() {
  std::lock_guard lock(mMutex);
  // The cache may have had a newer form of a page, and that is here already.
  for (auto const& [page, image] : mAside) {
    if (!mTaken.try_emplace(page, image).second) GiveBack(image);
  }
  mAside.clear();
  CountPages();
}

bool HFlushJournal::Takes(std::uint32_t firstPage, std::uint32_t count) const {
  if (firstPage < mLengthBefore || mIsDiskFull || mFlush != 0) return true;
  if (mCount.load(std::memory_order_relaxed) == 0) return false;
  std::shared_lock lock(mMutex);
  for (std::uint32_t page = firstPage; page < firstPage + count; ++page) {
    if (mAside.contains(page) || mTaken.contains(page)) return true;
  }
  return false;
}

void HFlushJournal::Add(std::uint32_t firstPage, unsigned char const* blocks, std::uint32_t count) {
  std::vector<Image> images(count);
  if (mWorks) {
    std::lock_guard lock(mMutex);
    images[0].block = TakeBlocks(count);
  }
  // Mostly it is a full disk that keeps it from working.
  if (mWorks && !WriteBlocks(blocks, count, images[0].block)) mWorks = false;
  bool const works = mWorks;
  for (std::uint32_t i = 0; i < count; ++i) {
    unsigned char const* const block = blocks + std::size_t{i} * kBlock;
    if (works) {
      images[i].block = images[0].block + i;
      images[i].check = CheckSum(0, block, kBlock);
    } else {
      images[i].memory = std::make_unique_for_overwrite<unsigned char[]>(kBlock);
      std::copy_n(block, kBlock, images[i].memory.get());
    }
  }
  std::lock_guard lock(mMutex);
  for (std::uint32_t i = 0; i < count; ++i) {
    Erase(mTaken, firstPage + i);
    mTaken.emplace(firstPage + i, std::move(images[i]));
  }
  CountPages();
}

// What a full disk had no room for before.
bool HFlushJournal::StoreFromMemory() {
  for (auto& [page, image] : mTaken) {
    if (!image.memory) continue;
    std::uint32_t const block = TakeBlocks(1);
    if (!WriteBlocks(image.memory.get(), 1, block)) {
      mFreeBlocks.push_back(block);
      return false;
    }
    image = {block, CheckSum(0, image.memory.get(), kBlock), nullptr};
  }
  return true;
}

// The pages of the flush go to another disk, if there is room for them. What was put aside since stays where
// it is.
bool HFlushJournal::MoveToSpare() {
  auto spare = std::make_unique<File>(SparePath(mDatabase));
  static_cast<void>(spare->GetPath().Delete());
  if (spare->Create() != 0 || spare->Open(File::kPermissionReadWrite) != 0) return false;
  auto const block = std::make_unique_for_overwrite<unsigned char[]>(kBlock);
  std::vector<std::pair<std::uint32_t, Image>> moved;
  for (auto const& [page, image] : mTaken) {
    std::uint32_t const at = static_cast<std::uint32_t>(moved.size()) + 1;
    std::uint32_t written = 0;
    if (!ReadBlocks(image, block.get(), 1) ||
        spare->Write(block.get(), kBlock, std::int64_t{kBlock} * at, written) != 0 || written != kBlock) {
      static_cast<void>(spare->Close());
      static_cast<void>(spare->GetPath().Delete());
      return false;
    }
    moved.emplace_back(page, Image{at, CheckSum(0, block.get(), kBlock), nullptr, true});
  }
  for (auto& [page, image] : moved) {
    Image& old = mTaken[page];
    GiveBack(old);
    old = std::move(image);
  }
  mSpare = std::move(spare);
  mWorks = true;
  return true;
}

void HFlushJournal::DropSpare() {
  if (!mSpare) return;
  static_cast<void>(mSpare->Close());
  static_cast<void>(mSpare->GetPath().Delete());
  mSpare.reset();
}

bool HFlushJournal::Commit(std::uint32_t length, bool exact) {
  std::vector<unsigned char> table;
  std::uint32_t at = 0;
  std::uint32_t count = 0;
  {
    std::lock_guard lock(mMutex);
    if (exact) {
      std::erase_if(mTaken, [&](auto const& image) { return image.first >= length; });
    } else {
      for (auto const& [page, image] : mTaken) length = std::max(length, page + 1);
    }
    count = static_cast<std::uint32_t>(mTaken.size());
    // Where no journal can be made at all, such as in a folder that only its owner may change, the flush goes
    // on without.
    if (count == 0 || (!mWorks && MayGoWithout())) return true;
    if (mWorks) mWorks = StoreFromMemory();
    if (!mWorks && !MoveToSpare()) return false;
    std::uint32_t const blocks = (count * 16 + kBlock - 1) / kBlock;
    table.resize(std::size_t{blocks} * kBlock);
    unsigned char* entry = table.data();
    for (auto const& [page, image] : mTaken) {
      PutBig32(entry, page);
      PutBig32(entry + 4, image.block);
      PutBig64(entry + 8, image.check);
      entry += 16;
    }
    at = mSpare ? count + 1 : std::exchange(mEnd, mEnd + blocks);
    if (!mSpare) {
      mTable = at;
      mTableBlocks = blocks;
    }
  }
  if (!WriteBlocks(table.data(), static_cast<std::uint32_t>(table.size() / kBlock), at)) {
    mWorks = false;
    return MayGoWithout();
  }
  File& file = mSpare ? *mSpare : *mFile;
  if (!WriteState(file, kCommitted, length, at, count, CheckSum(0, table.data(), table.size())) ||
      (mFlush != 0 && file.Flush(mSpare != nullptr) != 0 && (mSpare || !Renew())))
    mWorks = false;
  return mWorks || MayGoWithout();
}

void HFlushJournal::PutBack() {
  std::lock_guard lock(mMutex);
  mFlushing = false;
  for (auto& [page, image] : mTaken) {
    if (!image.isSpare) continue;
    auto memory = std::make_unique_for_overwrite<unsigned char[]>(kBlock);
    static_cast<void>(ReadBlocks(image, memory.get(), 1));  // it was written a moment ago
    image = {0, 0, std::move(memory)};
  }
  DropSpare();
  for (auto& [page, image] : mTaken) {
    if (mAside.contains(page)) {
      GiveBack(image);
    } else {
      mAside.emplace(page, std::move(image));
    }
  }
  mTaken.clear();
  for (; mTableBlocks > 0; --mTableBlocks) mFreeBlocks.push_back(mTable++);
  CountPages();
}

Error HFlushJournal::WriteAll(Write const& write) {
  std::vector<std::pair<std::uint32_t, Image const*>> pages;  // nobody else changes these images now
  {
    std::shared_lock lock(mMutex);
    pages.reserve(mTaken.size());
    for (auto const& [page, image] : mTaken) pages.emplace_back(page, &image);
  }
  std::sort(pages.begin(), pages.end());
  constexpr std::size_t kAtOnce = 64;
  auto const blocks = std::make_unique_for_overwrite<unsigned char[]>(kAtOnce * kBlock);
  for (std::size_t begin = 0, end = 0; begin < pages.size(); begin = end) {
    while (end < pages.size() && end - begin < kAtOnce &&
           pages[end].first == pages[begin].first + (end - begin))
      ++end;
    // Neighbours that came together lie together.
    for (std::size_t from = begin, to = begin; from < end; from = to) {
      Image const& first = *pages[from].second;
      for (++to; to < end && !first.memory && !pages[to].second->memory &&
                 pages[to].second->block == first.block + (to - from);)
        ++to;
      if (!ReadBlocks(first, &blocks[(from - begin) * kBlock], static_cast<std::uint32_t>(to - from)))
        return kErrorReadWrite;
    }
    std::uint32_t const count = static_cast<std::uint32_t>(end - begin);
    if (Error const error = write(blocks.get(), pages[begin].first, count); error != 0) return error;
    for (std::uint32_t i = 0; i < count; ++i) {
      std::uint32_t const page = pages[begin + i].first;
      std::uint64_t const change = mDatabase.GetChangeOfBlock(&blocks[std::size_t{i} * kBlock], page);
      if (change <= mNewest) continue;
      mNewest = change;
      mNewestPage = page;
    }
  }
  return 0;
}

// What was logged before the flush must not come back after a power cut, so that a logged file waits here once
// more.
Error HFlushJournal::End() {
  bool const isLogged = mOpening != 0;
  bool isWritten = true;
  {
    std::lock_guard lock(mMutex);
    mEndedFlush = mFlush;
    if (mIsLogOver) mOpening = 0;
    if (mFile && (!mIdle || isLogged)) isWritten = WriteState(*mFile, kIdle);
  }
  if (isLogged && (!isWritten || (mFile->Flush(false) != 0 && !Renew()))) return kErrorReadWrite;
  std::lock_guard lock(mMutex);
  mFlushing = false;
  DropSpare();
  for (auto const& [page, image] : mTaken) GiveBack(image);
  for (; mTableBlocks > 0; --mTableBlocks) mFreeBlocks.push_back(mTable++);
  mTaken.clear();
  CountPages();
  if (mAside.empty() && mUnderWay == 0) {
    mFreeBlocks.clear();
    // What a large flush has taken is worth giving back to the disk.
    if (mFile && mEnd > kMostKept) static_cast<void>(mFile->SetEOF(kBlock));
    mEnd = 1;
  }
  return 0;
}

void HFlushJournal::Close(bool closedCleanly) {
  ForgetAll();
  mFlushing = false;
  if (mSpare) static_cast<void>(mSpare->Close());  // it belongs to the next opening
  mSpare.reset();
  if (!mFile) return;
  UniversalPath const path = mFile->GetResolvedPath();
  bool const isThere = File(path).GetFileIdentifier() == mFile->GetFileIdentifier();
  static_cast<void>(mFile->Close());
  if (isThere && mIdle && (closedCleanly || mOpening == 0)) Discard(path);
  mFile.reset();
  mIdle = true;
  mNewest = 0;
  mNewestPage = 0;
  mOpening = 0;
}

// --- After a kill ------------------------------------------------------------------------------------------

void HFlushJournal::MakeWayFor(HBFile const& file) { MakeWay(JournalPath(file), file.GetFileIdentifier()); }
void HFlushJournal::DeleteFollowed(HBFile const& file) { Discard(FindJournal(file)); }

namespace {

// Pages behind the last one that the root knows of are from a flush that was not committed. This asks the
// file alone: what the journal says of its length may be older than a flush that has reached the disk.
Error CutToLastPage(HBFile& file) {
  unsigned char root[kBlock];
  std::uint32_t pages = 0;
  if (Error const error = file.GetPagedEOF(pages, kBlock); error != 0) return error;
  if (!ReadWhole(file, root, sizeof root, file.GetPageOffset(1))) return kErrorReadWrite;
  // The first flush of a new file: it had two empty pages.
  if (std::all_of(root, root + sizeof root, [](unsigned char byte) { return byte == 0; }))
    return file.SetPagedEOF(3, kBlock);
  if (Error const error = file.DecryptBlock(root, 1); error != 0) return error;
  std::uint32_t const last = GetBig32(root + 8);
  return last >= 2 && last < pages - 1 ? file.SetPagedEOF(last + 1, kBlock) : Error(0);
}

std::uint32_t CountPages(HBFile const& file) {
  std::int64_t length = 0;
  return file.GetEOF(length) == 0 ? static_cast<std::uint32_t>(length / kBlock) : 0;
}

struct Broken {
  std::uint32_t state = kIdle;
  std::uint32_t length = 0;
  std::uint64_t scn = 0;
  std::uint64_t newestBefore = 0;
  std::uint32_t newestPage = 0;
  std::uint64_t opening = 0;
  std::uint64_t flush = 0;
  std::uint64_t endedFlush = 0;
  bool fits = true;                  // the database
  std::vector<unsigned char> table;  // empty when a power cut has left only a part of it
};

Broken ReadState(File const& journal) {
  Broken broken;
  unsigned char state[kStateSize];
  std::int64_t size = 0;
  if (!ReadBlock(journal, state)) return broken;
  broken.state = GetBig32(state + 8);
  broken.length = GetBig32(state + 12);
  broken.scn = GetBig64(state + 24);
  broken.newestBefore = GetBig64(state + 40);
  broken.opening = GetBig64(state + 56);
  broken.flush = GetBig64(state + 64);
  broken.endedFlush = GetBig64(state + 72);
  broken.newestPage = GetBig32(state + 80);
  std::size_t const bytes = std::size_t{GetBig32(state + 16)} * 16;
  std::int64_t const at = std::int64_t{kBlock} * GetBig32(state + 20);
  if (broken.state != kCommitted || journal.GetEOF(size) != 0 || at + static_cast<std::int64_t>(bytes) > size)
    return broken;
  broken.table.resize((bytes + kBlock - 1) / kBlock * kBlock);
  if (!ReadWhole(journal, broken.table.data(), static_cast<std::uint32_t>(broken.table.size()), at) ||
      CheckSum(0, broken.table.data(), broken.table.size()) != GetBig64(state + 32))
    broken.table.clear();
  broken.table.resize(broken.table.empty() ? 0 : bytes);
  return broken;
}

// Calls `use` with each page of the flush; false when one is damaged.
template <class Use>
bool ForEachPage(File const& journal, Broken const& broken, Use const& use) {
  auto const block = std::make_unique<unsigned char[]>(kBlock);
  for (std::size_t i = 0; i < broken.table.size(); i += 16) {
    std::uint32_t const page = GetBig32(&broken.table[i]);
    if (page == 0 || page >= broken.length ||
        !ReadWhole(journal, block.get(), kBlock, std::int64_t{kBlock} * GetBig32(&broken.table[i + 4])) ||
        CheckSum(0, block.get(), kBlock) != GetBig64(&broken.table[i + 8]) || !use(page, block.get()))
      return false;
  }
  return true;
}

// Whether it is still the database that the journal was written for, and not an older copy in its place. That of a
// logged one was on the disk before each of its flushes, so that a single page tells. Only the flush that was broken off
// can have cut that page off.
bool Fits(HBFile const& file, Broken const& broken) {
  std::uint32_t const pages = CountPages(file);
  std::uint32_t const page = broken.newestPage;
  if (broken.opening != 0 && page >= pages)
    return broken.state == kCommitted && page >= broken.length && pages == broken.length;
  if (broken.opening != 0) return page == 0 || FindNewestChange(file, page, page + 1) >= broken.newestBefore;
  // Behind the flush's last page others may have taken their room already, or a shorter file not yet given it
  // up.
  std::uint32_t const end = std::min(pages, broken.length);
  std::uint64_t const newest = FindNewestChange(file, 1, end);
  return newest <= broken.scn && std::max(newest, FindNewestChange(file, end, pages)) >= broken.newestBefore;
}

Error WriteFlush(HBFile& file, File const& journal, Broken const& broken) {
  Error error;
  ForEachPage(journal, broken, [&](std::uint32_t page, unsigned char const* block) {
    std::uint32_t written = 0;
    error = file.Write(block, kBlock, file.GetPageOffset(page), written);
    return error == 0;
  });
  if (error == 0) error = file.SetPagedEOF(broken.length, kBlock);
  DebugPrint(2) << "Ended a flush of " << broken.table.size() / 16 << " pages in "
                << file.GetPath().GetUserEntryFormat() << ", error " << error.GetCode();
  return error;
}

// Ends what the journal holds, or takes it back.
Error EndFlush(HBFile& file, File const& journal, Broken& broken) {
  bool const isCommitted = broken.state == kCommitted;
  if (!isCommitted && broken.opening == 0) return broken.state == kBegun ? CutToLastPage(file) : Error(0);
  if (!Fits(file, broken)) {
    DebugPrint(2) << "The journal does not belong to " << file.GetPath().GetUserEntryFormat();
    broken.opening = 0;
    broken.fits = false;
    return 0;
  }
  // A power cut may have left any part of the journal.
  bool const isWhole =
      isCommitted && !broken.table.empty() && ForEachPage(journal, broken, [](auto, auto) { return true; });
  if (!isWhole) return broken.state == kIdle ? Error(0) : CutToLastPage(file);
  broken.endedFlush = broken.flush;
  return WriteFlush(file, journal, broken);
}

// The journal of a logged database goes on until its log has been read: it names that.
Error KeepName(File& journal, Broken const& broken, HBLoggedOpening& logged) {
  unsigned char state[kStateSize];
  unsigned char text[kBlock - kFolderAt] = {};  // older journals end behind the folder
  std::uint32_t count = 0;
  static_cast<void>(journal.Read(text, sizeof text, kFolderAt, count));
  std::uint32_t const length = count < 2 ? 0 : GetBig16(text);
  if (!ReadBlock(journal, state) || length + 2 > count || length + 10 > sizeof text) return kErrorReadWrite;
  std::string_view const folder(reinterpret_cast<char const*>(text) + 2, length);
  unsigned char group[4] = {};
  static_cast<void>(journal.Read(group, sizeof group, kLastGroupAt, count));
  logged = {broken.opening,
            broken.endedFlush,
            GetBig32(group),
            broken.scn,
            UniversalPath(unistring::FromUTF8(folder)),
            GetBig64(text + 2 + length)};
  if (broken.state == kIdle) return 0;
  PutBig32(state + 8, kIdle);
  PutBig64(state + 64, broken.endedFlush);
  PutBig64(state + 72, broken.endedFlush);
  Error const error = journal.Write(state, kStateSize, 0, count);
  return error != 0 ? error : journal.Flush(false);
}

}  // namespace

Error HFlushJournal::Settle(HBFile& file, bool closedCleanly, bool writes, HBLoggedOpening& logged) {
  if (closedCleanly) {
    if (writes) MakeWayFor(file);
    return 0;
  }
  UniversalPath const spare = SparePath(file);
  File usual(FindJournal(file));
  File journal(spare.Exists() ? spare : usual.GetPath());
  if (!journal.Exists()) return 0;
  if (writes && usual.Exists()) {
    Error const error = ShareWithOwner(usual.GetPath(), file);
    if (error == kErrorPermission)
      MakeWayFor(file);  // somebody works with it, perhaps for a database that was here
    if (error != 0) return error == kErrorPermission && !usual.Exists() ? Error(0) : error;
  }
  if (Error const error = journal.Open(File::kPermissionRead); error != 0) return error;
  Broken broken = ReadState(journal);
  if (broken.state != kIdle && !writes) return 20402;
  Error error = EndFlush(file, journal, broken);
  if (error == 0 && writes) error = file.File::Flush(false);
  static_cast<void>(journal.Close());
  if (error != 0) return error;  // the journal stays for another attempt
  if (broken.opening != 0) {
    error = usual.Open(writes ? File::kPermissionReadWrite : File::kPermissionRead);
    if (error == 0) error = KeepName(usual, broken, logged);
    if (error != 0) return error;
  }
  if (!writes) return 0;
  static_cast<void>(spare.Delete());
  if (!broken.fits) {
    MakeWayFor(file);
  } else if (broken.opening == 0) {
    Discard(usual.GetPath());
  }
  return 0;
}

Error HFlushJournal::Redo(HBFile& file, LoggedPages const& pages, std::uint32_t length) {
  File journal(FindJournal(file));
  unsigned char state[kStateSize];
  Error error = journal.Open(File::kPermissionReadWrite);
  if (error == 0 && !ReadBlock(journal, state)) error = kErrorReadWrite;
  std::vector<unsigned char> table;
  unsigned char block[kBlock];
  std::uint32_t at = 0;
  std::uint32_t written = 0;
  for (auto const& [page, image] : pages) {
    if (page >= length) break;
    if (error != 0) return error;
    std::fill(std::copy(image.begin(), image.end(), block), std::end(block), 0);
    error = journal.Write(block, kBlock, std::int64_t{kBlock} * ++at, written);
    table.resize(table.size() + 16);
    PutBig32(&table[table.size() - 16], page);
    PutBig32(&table[table.size() - 12], at);
    PutBig64(&table[table.size() - 8], CheckSum(0, block, kBlock));
  }
  table.resize((table.size() + kBlock - 1) / kBlock * kBlock);
  if (error == 0)
    error = journal.Write(table.data(), static_cast<std::uint32_t>(table.size()),
                          std::int64_t{kBlock} * (at + 1), written);
  PutBig32(state + 8, kCommitted);
  PutBig32(state + 12, length);
  PutBig32(state + 16, at);
  PutBig32(state + 20, at + 1);
  PutBig64(state + 32, CheckSum(0, table.data(), table.size()));
  PutBig32(state + 80, 0);  // all newer pages are here
  if (error == 0) error = journal.Write(state, kStateSize, 0, written);
  if (error == 0) error = journal.Flush(false);
  if (error == 0) error = WriteFlush(file, journal, ReadState(journal));
  return error == 0 ? file.File::Flush(false) : error;
}

bool HFlushJournal::HasLog(HBFile const& file) {
  File journal(FindJournal(file));
  unsigned char state[kStateSize];
  return journal.Open(File::kPermissionProbe) == 0 && ReadBlock(journal, state) && GetBig64(state + 56) != 0;
}

bool HFlushJournal::IsNamed(std::uint64_t opening, File const& database) {
  auto const names = [opening](UniversalPath const& path) {
    File journal(path);
    unsigned char state[kStateSize];
    return journal.Open(File::kPermissionProbe) == 0 && ReadBlock(journal, state) &&
           GetBig64(state + 56) == opening;
  };
  UniversalPath const usual = JournalPath(database);
  if (names(usual)) return true;
  Error const found = Directory(usual).ProcessFiles(
      [&](UniversalPath const& path) {
        bool const isIt = path.GetExtension().CaseInsensitiveEqual(u"flush") && names(path);
        return Error(isIt ? kErrorCancelled : 0);
      },
      1);
  return found == kErrorCancelled;
}

}  // namespace Velmar
