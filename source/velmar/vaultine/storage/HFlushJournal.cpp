#include "vaultine/storage/HFlushJournal.h"

#include <linux/magic.h>
#include <sys/resource.h>
#include <sys/vfs.h>

#include <algorithm>
#include <cerrno>
#include <filesystem>
#include <memory>
#include <mutex>
#include <utility>

#include "HBFile.h"
#include "support/Debug.h"
#include "support/Digits.h"
#include "support/MemoryReserve.h"
#include "support/Random.h"
#include "support/Thread.h"
#include "vaultine/storage/BigEndian.h"
#include "vaultine/storage/CheckSum.h"
#include "vaultine/storage/FlushJournalFile.h"
#include "vaultine/storage/HBJointChange.h"
#include "vaultine/storage/HBTranLogSeam.h"

namespace Velmar {

using namespace FlushJournalFile;

namespace {

constexpr std::uint32_t kMostKept = 4096;  // blocks, 16 MB: of the file, for the next flush
constexpr std::uint32_t kLeastKept = 256;  // with which somebody can delete something once the disk is full
constexpr std::uint32_t kReserve = 64;     // beyond what is counted

// Some other file has to be closed first.
bool HasTooManyFiles(Error const& error) {
  std::int32_t number = 0;
  std::int64_t offset = 0;
  return ErrorDetail::Retrieve(error, number, offset) && (number == EMFILE || number == ENFILE);
}

}  // namespace

// --- Blocks ------------------------------------------------------------------------------------------------

// Made when it is first needed. What did not work is tried again by the next flush.
bool HFlushJournal::IsReady() {
  if (mFile) return true;
  auto file = std::make_unique<File>(JournalPath(mDatabase));
  MakeWay(file->GetPath(), mDatabase.GetFileIdentifier());
  Error const error = CreateFor(mDatabase, *file);
  // The first block takes its room at once: what lies behind it is worth nothing without.
  if (error == 0) static_cast<void>(WriteFirstBlock(*file));
  // Whoever puts a page aside amid a flush may find room that this did not.
  bool const isForNow = error == kErrorDiskFull || (!mIsLast && HasTooManyFiles(error));
  if (isForNow) mIsDiskFull = true;
  // Where none can be made, commits leave the next try to a flush.
  mRoom = error == 0 || isForNow ? 0 : UINT32_MAX;
  if (error != 0) return false;
  mFile = std::move(file);
  mIsNew = true;
  return true;
}

// All but its state.
bool HFlushJournal::WriteFirstBlock(File& file) const {
  unsigned char block[kBlock] = {};
  static_cast<void>(ReadWhole(file, block, kBlock, 0));
  PutBig32(block + kLastGroupAt, mLastGroup);
  std::copy(mLogFolder.begin(), mLogFolder.end(), block + kFolderAt);
  std::copy_n(kName, sizeof kName, block + kNameAgainAt);
  std::uint32_t written = 0;
  Error const error = file.Write(block, kBlock, 0, written);
  if (error == 0) NoteNumberOnDisk(file, mDatabase);
  return error == 0;
}

bool HFlushJournal::IsEmptied() const {
  unsigned char name[sizeof kName] = {};
  std::uint32_t count = 0;
  Error const error = mFile->Read(name, sizeof name, kNameAgainAt, count);
  return (error == 0 || error == kErrorEndOfFile) && !std::equal(name, name + sizeof name, kName);
}

// Somebody may have emptied it for the sake of its room. What it lacks then the log may have.
Error HFlushJournal::ComeBack() {
  {
    std::lock_guard const lock(mMutex);
    if (!mFile || (!IsDeleted() && !IsEmptied()) || mDatabase.GetHardLinkCount() == 0) return 0;
    mRoom = 0;
    bool const hasFirstBlock = WriteFirstBlock(*mFile);
    if (!IsDeleted()) {
      if (hasFirstBlock && WriteState(*mFile, kIdle)) static_cast<void>(mFile->Flush(false));
      return HasAllPages(*mFile) ? 0 : kErrorReadWrite;
    }
    if (mCount == 0 && mUnderWay == 0 && !mHasRest) static_cast<void>(mFile->SetEOF(kBlock));
  }
  static_cast<void>(Renew());
  return 0;
}

UniversalPath HFlushJournal::FollowDatabase() {
  std::lock_guard lock(mMutex);
  if (!mFile) return mDatabase.GetResolvedPath();
  if (IsDeleted() || IsEmptied()) return {};
  UniversalPath place = StayBesideDatabase();
  place.SetName(place.GetBasename());
  return place;
}

UniversalPath HFlushJournal::StayBesideDatabase() {
  UniversalPath const wanted = JournalPath(mDatabase);
  UniversalPath const path = mFile->GetResolvedPath();
  if (path == wanted ||
      File(mDatabase.GetResolvedPath()).GetFileIdentifier() != mDatabase.GetFileIdentifier())
    return path;
  MakeWay(wanted, mDatabase.GetFileIdentifier());
  File moved(path);
  if (moved.Open(File::kPermissionProbe) != 0) return path;
  // The log leads to the old place until it has the next changes.
  if (path.GetPath() != wanted.GetPath()) {
    UniversalPath kept = path;
    kept.SetName(ToDigits(mDatabase.GetFileIdentifier()) + u"-kept.flush");
    static_cast<void>(kept.Delete());
    std::error_code error;
    std::filesystem::create_hard_link(path.StdioPath(), kept.StdioPath(), error);
    if (!error) mKept.push_back(kept);
  }
  if (moved.Rename(wanted) == 0) static_cast<void>(moved.Flush(true));
  return mFile->GetResolvedPath();
}

void HFlushJournal::DeleteKept() {
  for (UniversalPath const& path : std::exchange(mKept, {})) static_cast<void>(path.Delete());
}

bool HFlushJournal::HasAllPages(File const& file) const {
  auto const block = std::make_unique_for_overwrite<unsigned char[]>(kBlock);
  for (Images const* const images : {&mAside, &mTaken, &mLeft}) {
    for (auto const& [page, image] : *images) {
      if (image.memory || image.isSpare) continue;
      if (!ReadWhole(file, block.get(), kBlock, std::int64_t{kBlock} * image.block) ||
          CheckSum(0, block.get(), kBlock) != image.check)
        return false;
    }
  }
  return true;
}

// After a flush of the journal has failed, what was written to it may never reach the disk, and no later
// flush would tell. So all of it is written anew.
bool HFlushJournal::Renew() {
  std::unique_lock lock(mMutex);
  while (mUnderWay != 0) {
    lock.unlock();
    Thread::Sleep(1);
    lock.lock();
  }
  UniversalPath const path = IsDeleted() ? JournalPath(mDatabase) : mFile->GetResolvedPath();
  if (IsDeleted()) MakeWay(path, mDatabase.GetFileIdentifier());
  UniversalPath anew = path;
  anew.SetName(path.GetName() + u"~");
  auto file = std::make_unique<File>(anew);
  static_cast<void>(file->Delete());
  bool const isDone = CreateFor(mDatabase, *file) == 0 && mFile->CopyData(*file, 0, nullptr) == 0 &&
                      HasAllPages(*file) && file->Flush(false) == 0 && file->Rename(path) == 0;
  if (!isDone) {
    static_cast<void>(file->Delete());
    return false;
  }
  mFile = std::move(file);  // the former one is gone
  LinkFromWaiting();
  mIsNew = mFile->Flush(true) != 0;
  return !mIsNew;
}

bool HFlushJournal::Sync(bool full) { return GetFileOfFlush().Flush(full) == 0 || (!mSpare && Renew()); }

std::uint32_t HFlushJournal::TakeBlocks(std::uint32_t count) {
  if (count == 1 && !mFreeBlocks.empty()) {
    std::uint32_t const block = mFreeBlocks.back();
    mFreeBlocks.pop_back();
    return block;
  }
  return std::exchange(mEnd, mEnd + count);
}

// Once a second, perhaps for days, and each time others are free.
std::uint32_t HFlushJournal::TakeBlocksOfTable(std::uint32_t count) {
  std::sort(mFreeBlocks.begin(), mFreeBlocks.end());
  for (auto first = mFreeBlocks.begin(); mFreeBlocks.end() - first >= count; ++first) {
    std::uint32_t const block = *first;
    if (first[count - 1] != block + count - 1) continue;
    mFreeBlocks.erase(first, first + count);
    return block;
  }
  return TakeBlocks(count);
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

bool HFlushJournal::WriteBlocks(File& file, void const* data, std::uint32_t count, std::uint32_t block) {
  std::uint32_t written = 0;
  Error const error = file.Write(data, count * kBlock, std::int64_t{kBlock} * block, written);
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
  bool hasBlock = false;
  {
    std::lock_guard lock(mMutex);
    // Until a forked process commits here the journal is its parent's, too, and gets nothing from it.
    isReady = mDatabase.IsOwn() && (mFile || mDatabase.IsOpen()) && IsReady();
    // Nobody reads the old image meanwhile: the page is in its last owner's hand.
    auto const known = mAside.find(page);
    hasBlock = known != mAside.end() && !known->second.memory && !mHasRest;
    if (isReady) at = hasBlock ? known->second.block : TakeBlocks(1);
    ++mUnderWay;
  }
  Image image{at, 0, nullptr};
  if (isReady && WriteBlocks(*mFile, block, 1, at)) {
    image.check = CheckSum(0, block, kBlock);
  } else {
    image.memory = std::make_unique_for_overwrite<unsigned char[]>(kBlock);
    std::copy_n(block, kBlock, image.memory.get());
  }
  std::lock_guard lock(mMutex);
  --mUnderWay;
  if (image.memory && isReady) mFreeBlocks.push_back(at);
  if (!hasBlock) Erase(mAside, page);
  mAside[page] = std::move(image);
  mHasNewsAside = true;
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

// Writes under the mutex, so that no former form of a page gets to the file behind its new one.
Error HFlushJournal::WriteOrKeep(std::uint32_t page, unsigned char const* block, std::uint32_t most,
                                 Write const& write) {
  std::lock_guard lock(mMutex);
  Error const error = write(block, page, 1);
  if (error == 0) {
    mAside.erase(page);
    constexpr int kMoreAtOnce = 4;  // than there come
    for (int i = 0; i < kMoreAtOnce && !mAside.empty(); ++i) {
      auto const kept = mAside.begin();
      if (write(kept->second.memory.get(), kept->first, 1) != 0) break;
      mAside.erase(kept);
    }
  } else if (mAside.size() < most || mAside.contains(page)) {
    Image& image = mAside[page];
    if (!image.memory) image.memory = std::make_unique_for_overwrite<unsigned char[]>(kBlock);
    std::copy_n(block, kBlock, image.memory.get());
  } else {
    return error;
  }
  CountPages();
  return 0;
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
  mLeft.clear();
  ForgetRest();
  mFreeBlocks.clear();
  mEnd = 1;
  mLength = 0;
  mTableBlocks = 0;
  mHasTail = false;
  CountPages();
}

// Blocks that a flush takes here. Whoever lets go of what he has kept has changed his pages by then.
std::uint32_t HFlushJournal::CountBlocksToFlush(std::uint32_t changing, Count const& countWaiting) const {
  std::uint32_t const kept = *mKeptRoom;
  std::uint32_t const pages = kept + countWaiting() + changing;
  return mEnd + pages + CountTableBlocks(mCount + pages);
}

// What others fill a disk with comes between two flushes. The end of the file comes to the disk with the next one: were
// there no room for it, it would stay here, and nobody could open the file any more. There is always some more than is
// wanted, for pages that nobody has counted. Who makes the file longer leaves as much that somebody can delete something
// once the disk is full.
bool HFlushJournal::TakeRoomToFlush(Count const& countWaiting, std::uint64_t changed, std::uint64_t made,
                                    std::shared_ptr<void>* kept) {
  constexpr std::uint32_t kMoreToGrow = kReserve / 2;
  auto const changing = static_cast<std::uint32_t>((changed + made + kBlock - 1) / kBlock);
  std::uint32_t const parting = made == 0 ? 0 : changing;  // in two, as each of them may be full
  std::lock_guard lock(mMutex);
  std::uint32_t const blocks = CountBlocksToFlush(changing, countWaiting);
  // Counted after that: who has let go of what he kept has made them.
  std::uint32_t const behind = CountPagesBehind();
  std::uint32_t const free = mDatabase.CountFreePages();
  std::uint32_t const growing = parting > free ? parting - free : 0;
  if (growing != 0 && mLength + behind + growing + kReserve > mLongest) return false;
  std::uint32_t const wanted = blocks + behind + growing + kReserve + (growing != 0 ? kMoreToGrow : 0);
  if (wanted > mRoom && !TakeRoom(wanted)) return false;
  if (kept) {
    std::uint32_t const both = changing + parting;
    *mKeptRoom += both;
    *kept = {nullptr, [room = mKeptRoom, both](void*) { *room -= both; }};
  }
  mWanted = std::max(mWanted, wanted);
  return true;
}

// The end of the file, which has no room yet.
std::uint32_t HFlushJournal::CountPagesBehind() {
  if (mLength == 0) MeasureFile();
  std::uint32_t const end = mDatabase.GetLastPageNum(true) + 1;  // 0 before the first new page
  return end > mLength ? end - mLength : 0;
}

// Once between two flushes, since it takes a part of a small commit. Some processes may write no long files, and some
// disks have none: however much room there is, no flush could end then.
void HFlushJournal::MeasureFile() {
  constexpr std::uint64_t kLongestOnFat = UINT32_MAX;
  rlimit most{};
  struct statfs disk {};
  std::int64_t size = 0;
  mLongest = UINT32_MAX;
  if (::getrlimit(RLIMIT_FSIZE, &most) != 0 || mDatabase.GetEOF(size) != 0) return;
  mLength = static_cast<std::uint32_t>(size / kBlock);
  std::uint64_t longest = most.rlim_cur;
  if (::statfs(mDatabase.GetResolvedPath().StdioPath().c_str(), &disk) == 0 &&
      disk.f_type == MSDOS_SUPER_MAGIC)
    longest = std::min(longest, kLongestOnFat);
  mLongest = static_cast<std::uint32_t>(std::min<std::uint64_t>(longest / kBlock, UINT32_MAX));
}

bool HFlushJournal::TakeRoom(std::uint32_t wanted) {
  // The last flush of a closed one may wait where another journal would be made.
  if (!mDatabase.IsOwn() || !mDatabase.IsOpen()) return true;
  bool const isMade = !mFile;
  if (!IsReady()) return !mIsDiskFull;
  // The file is marked as changed by now. A daemon whose parent ends before the next flush would look through
  // all of it for news.
  if (isMade && !mFlushing) {
    mSCN = mDatabase.GetSCN();
    static_cast<void>(WriteState(*mFile, kIdle));
  }
  std::int64_t size = 0;
  if (mFile->GetEOF(size) != 0) return true;
  mRoom = static_cast<std::uint32_t>(size / kBlock);
  // More for those who come next, if there is any.
  return wanted <= mRoom || GrowTo(wanted + kReserve) != kErrorDiskFull || GrowTo(wanted) != kErrorDiskFull;
}

// Where there is no room for all of it nothing changes, also for pages that were put aside behind it.
Error HFlushJournal::GrowTo(std::uint32_t end) {
  mRoom = std::max(mRoom, mEnd);
  if (end <= mRoom) return 0;
  Error const error = mFile->TakeRoom(std::int64_t{kBlock} * mRoom, std::int64_t{kBlock} * end);
  if (error == 0) mRoom = end;
  return error;
}

// If need be in small steps: what is free for a moment others take, who fill the disk all the time. A step takes some disks
// milliseconds, and after each of them others go on with the file.
bool HFlushJournal::GiveRoomTo(HBFile& file, std::uint32_t end, Count const& countWaiting) {
  constexpr std::uint32_t kStep = 32;
  std::uint32_t before = 0;
  auto const giveSome = [&](std::uint32_t wanted) {
    std::uint32_t const rest = std::max(CountBlocksToFlush(0, countWaiting), mRoom - std::min(mRoom, wanted));
    if (!mFile || rest >= mRoom || mFile->SetEOF(std::int64_t{kBlock} * rest) != 0) return false;
    before = std::max(before, std::exchange(mRoom, rest));
    return true;
  };
  auto const takeStep = [&](std::uint32_t at, std::uint32_t next) {
    std::lock_guard const lock(mMutex);
    for (int lost = 0; file.TakeRoom(file.GetPageOffset(at), file.GetPageOffset(next)) == kErrorDiskFull;) {
      if (++lost > 4 || !giveSome(next - at)) return false;
    }
    return true;
  };
  bool const isThere =
      file.TakeRoom(file.GetPageOffset(mLengthBefore), file.GetPageOffset(end)) != kErrorDiskFull;
  std::uint32_t at = isThere ? end : mLengthBefore;
  while (at < end && takeStep(at, std::min(at + kStep, end))) at += kStep;
  std::lock_guard const lock(mMutex);
  mLength = 0;
  if (at >= end) return true;
  // What is changed next has to have room here.
  static_cast<void>(file.SetEOF(file.GetPageOffset(mLengthBefore)));
  while (mRoom < before) {
    if (GrowTo(std::min(mRoom + kStep, before)) != 0) break;
  }
  return false;
}

// --- A flush -----------------------------------------------------------------------------------------------

bool HFlushJournal::WriteState(File& file, std::uint32_t state, std::uint32_t length, std::uint32_t table,
                               std::uint32_t count, std::uint64_t check) {
  Head head{state, length, count, table, mSCN, check};
  head.flush = mFlush;
  if (mHasRest && state <= kBegun)
    head = mRest;  // until another one is committed the next opening begins with that
  head.newest = mNewest;
  head.newestPage = mNewestPage;
  head.database = mDatabase.GetFileIdentifier();
  head.opening = mOpening;
  head.endedFlush = mEndedFlush;
  Error const error = WriteHead(file, head);
  if (error == kErrorDiskFull) mIsDiskFull = true;
  if (error != 0) mWorks = false;
  mIdle = error == 0 && head.state == kIdle;
  return error == 0;
}

bool HFlushJournal::NameOpening(HBLoggedOpening const& opening) {
  std::lock_guard lock(mMutex);
  std::string const folder = opening.folder.GetCommandLineFormat().ToUTF8();
  std::string text(2, '\0');
  PutBig16(reinterpret_cast<unsigned char*>(text.data()), static_cast<std::uint16_t>(folder.size()));
  text += folder;
  text.resize(text.size() + 8);
  PutBig64(reinterpret_cast<unsigned char*>(&text[text.size() - 8]), opening.folderNumber);
  if (text.size() > kNameAgainAt - kFolderAt || !IsReady()) return false;
  std::uint32_t written = 0;
  Error const error = mFile->Write(text.data(), static_cast<std::uint32_t>(text.size()), kFolderAt, written);
  if (error != 0 || written != text.size()) return false;
  mLogFolder = text;
  mFlush = mEndedFlush = mRest.flush = opening.flush;  // the log begins behind what stays here
  mSCN = mDatabase.GetSCN();
  mOpening = opening.number;
  if (WriteState(*mFile, kIdle) && mFile->Flush(true) == 0) return true;
  mOpening = 0;
  static_cast<void>(WriteState(*mFile, kIdle));
  return false;
}

void HFlushJournal::NoteLogged(std::uint32_t group) {
  {
    std::shared_lock const lock(mMutex);
    unsigned char bytes[4];
    PutBig32(bytes, group);
    std::uint32_t written = 0;
    if (mFile) static_cast<void>(mFile->Write(bytes, sizeof bytes, kLastGroupAt, written));
    mLastGroup = group;
    if (mKept.empty()) return;
  }
  std::lock_guard const lock(mMutex);
  DeleteKept();
}

void HFlushJournal::Begin(std::uint32_t length, std::uint64_t scn, std::uint64_t number, bool isAtRest) {
  std::lock_guard lock(mMutex);
  mIsAtRest = isAtRest;
  mFlushing = true;
  LeaveStep();
  mWaits = false;
  mMayHaveCommitted = false;
  mLengthBefore = length;
  mWanted = 0;
  mSCN = scn;
  mIsDiskFull = false;
  mFlush = number;
  if (mNewestPage == 0) mNewest = ReadNumber(mDatabase, HBFileHeader::kSCNAt);  // for former builds
  mWorks = IsReady();
  // What the log has since the last flush leads to the journal where it is.
  bool const isInLog =
      number != 0 && static_cast<std::uint32_t>(number) != static_cast<std::uint32_t>(mEndedFlush);
  if (mWorks && !isInLog) StayBesideDatabase();
  if (mWorks) static_cast<void>(WriteState(*mFile, kBegun, length));
}

void HFlushJournal::TakePagesAside() {
  std::lock_guard lock(mMutex);
  // The cache may have had a newer form of a page, and that is here already.
  mTaken.merge(mAside);
  for (auto const& [page, image] : mAside) GiveBack(image);
  mAside.clear();
  mHasNewsAside = false;
  CountPages();
}

void HFlushJournal::Add(std::uint32_t firstPage, unsigned char const* blocks, std::uint32_t count) {
  // One by one they find room among the free blocks, which would be more with each second of a pause.
  if (mHasRest && count > 1) {
    for (std::uint32_t i = 0; i < count; ++i) Add(firstPage + i, blocks + std::size_t{i} * kBlock, 1);
    return;
  }
  std::vector<Image> images(count);
  if (mWorks) {
    std::lock_guard lock(mMutex);
    images[0].block = TakeBlocks(count);
  }
  // Mostly it is a full disk that keeps it from working.
  if (mWorks && !WriteBlocks(*mFile, blocks, count, images[0].block)) mWorks = false;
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
    if (!WriteBlocks(*mFile, image.memory.get(), 1, block)) {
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
  if (mIsAtRest) return false;  // where nobody would look for it
  unistring const name = SparePath(mDatabase).GetName();
  auto const folders = GetSpareFolders();
  return std::any_of(folders.begin(), folders.end(),
                     [&](Directory const& folder) { return MoveTo(folder.MakeUniversalPath(name)); });
}

bool HFlushJournal::MoveTo(UniversalPath const& place) {
  auto spare = std::make_unique<File>(place);
  static_cast<void>(place.Delete());
  if (spare->Create() != 0 || spare->Open(File::kPermissionReadWrite) != 0) return false;
  auto const block = std::make_unique<unsigned char[]>(kBlock);
  auto const write = [&](std::uint32_t at) {
    std::uint32_t written = 0;
    return spare->Write(block.get(), kBlock, std::int64_t{kBlock} * at, written) == 0 && written == kBlock;
  };
  // Another place may have room for what makes a journal of them, too.
  std::uint32_t const end = static_cast<std::uint32_t>(mTaken.size()) + 1;
  PutBig64(&block[kDatabaseAt], mDatabase.GetFileIdentifier());
  mDatabase.GetResolvedPath().StdioPath().copy(reinterpret_cast<char*>(&block[kFolderAt]),
                                               kNameAgainAt - kFolderAt);
  bool isWritten = write(0);
  NoteNumberOnDisk(*spare, mDatabase);  // former builds look for that
  for (std::uint32_t at = end; isWritten && at <= end + mTaken.size() * 16 / kBlock + 1; ++at)
    isWritten = write(at);
  Images moved;
  for (auto const& [page, image] : mTaken) {
    std::uint32_t const at = static_cast<std::uint32_t>(moved.size()) + 1;
    isWritten = isWritten && ReadBlocks(image, block.get(), 1) &&
                (image.memory || CheckSum(0, block.get(), kBlock) == image.check) && write(at);
    if (!isWritten) break;
    moved.emplace(page, Image{at, CheckSum(0, block.get(), kBlock), nullptr, true});
  }
  if (!isWritten) {
    static_cast<void>(spare->Close());
    static_cast<void>(place.Delete());
    return false;
  }
  if (!mSpare) mTaken.swap(mLeft);
  mTaken = std::move(moved);
  LeadToSpare(place);
  mSpare = std::move(spare);
  mWorks = true;
  return true;
}

void HFlushJournal::DropSpare() {
  if (!mSpare) return;
  static_cast<void>(mSpare->Close());
  static_cast<void>(DeleteSpare(mSpare->GetPath()));
  mSpare.reset();
  mTaken = std::exchange(mLeft, {});
}

std::uint32_t HFlushJournal::GetEnd() const {
  std::shared_lock const lock(mMutex);
  std::uint32_t end = 0;
  for (auto const& [page, image] : mTaken) end = std::max(end, page + 1);
  return end;
}

// All pages of the flush are on the disk then, and the next opening finds them.
bool HFlushJournal::Seal(std::uint32_t length) {
  std::vector<unsigned char> table;
  std::uint32_t at = 0;
  std::uint32_t count = 0;
  bool const isJoint = !mJoint.empty();
  std::uint32_t const jointBlocks = isJoint ? CountJointBlocks(mJoint.size() - 10) : 0;
  {
    std::lock_guard lock(mMutex);
    count = static_cast<std::uint32_t>(mTaken.size());
    std::uint32_t const blocks = CountTableBlocks(count) + jointBlocks;
    table.resize(std::size_t{blocks} * kBlock);
    unsigned char* entry = table.data();
    for (auto const& [page, image] : mTaken) {
      PutBig32(entry, page);
      PutBig32(entry + 4, image.block);
      PutBig64(entry + 8, image.check);
      entry += 16;
    }
    GiveBackTable();  // of a step that one of the others has left
    at = mSpare ? count + 1 : TakeBlocksOfTable(blocks);
    if (!mSpare) {
      mTable = at;
      mTableBlocks = blocks;
    }
  }
  std::size_t const size = std::size_t{CountTableBlocks(count)} * kBlock;
  std::uint64_t const check = CheckSum(0, table.data(), size);
  if (isJoint) {
    unsigned char* const block = &table[size];
    std::copy(mJoint.begin(), mJoint.end(), block + 16);
    PutBig64(block + 8, check);
    PutBig64(block, CheckSum(0, block + 8, table.size() - size - 8));
  }
  Error const noted =
      NoteDatabase(GetFileOfFlush(), mDatabase, mIsAtRest ? kTimeOfWriting : HBFileHeader::kNumberAt);
  if (noted == kErrorDiskFull) mIsDiskFull = true;
  if (noted != 0) return false;
  bool const waits = isJoint && mFollows;
  if (waits && mHasRest && !mSpare && !WriteFormer(*mFile, check, mRest)) return false;
  // The disk has all of it before it takes the place of what stays here. So has it of all that stays: what is
  // damaged there later was not torn by a power cut.
  bool const isWritten =
      WriteBlocks(GetFileOfFlush(), table.data(), static_cast<std::uint32_t>(table.size() / kBlock), at) &&
      ((!mHasRest && !mIsAtRest) || Sync()) &&
      WriteState(GetFileOfFlush(), waits ? kWaits : kCommitted, length, at, count, check);
  mWaits = waits && isWritten;
  if (isJoint && !waits && !mSpare) mMayHaveCommitted = isWritten;
  return isWritten && Sync(mSpare || std::exchange(mIsNew, false));
}

bool HFlushJournal::FindPlace() {
  std::lock_guard const lock(mMutex);
  return mWorks || (!mTaken.empty() && MoveToSpare());
}

void HFlushJournal::Join(std::vector<HFlushJournal*> journals) {
  for (HFlushJournal* const journal : journals) journal->LeaveStep();
  std::erase_if(journals, [](HFlushJournal const* journal) { return !journal->mWorks; });  // on a full disk
  std::string joint(10, '\0');
  std::vector<UniversalPath> paths;
  for (HFlushJournal const* const journal : journals) {
    paths.push_back(journal->GetFileOfFlush().GetResolvedPath());
    joint += paths.back().GetCommandLineFormat().ToUTF8() + '\0';
  }
  auto* const bytes = reinterpret_cast<unsigned char*>(joint.data());
  if (journals.size() < 2 || joint.size() - 10 > UINT16_MAX || !Random::BytesOfSystem(bytes, 8)) return;
  PutBig16(bytes + 8, static_cast<std::uint16_t>(joint.size() - 10));
  for (HFlushJournal* const journal : journals) {
    journal->mJoint = joint;
    journal->mFollows = journal != journals.front();
  }
  journals.front()->mWaiting.assign(paths.begin() + 1, paths.end());
  journals.front()->LinkFromWaiting();
  journals.front()->mIsNew = true;  // the disk has these links before it is committed
}

void HFlushJournal::LinkFromWaiting() const {
  for (UniversalPath const& waiting : mWaiting) LinkToFirst(GetFileOfFlush().GetResolvedPath(), waiting);
}

// A fault that passes costs nothing.
bool HFlushJournal::CommitWithFirst() {
  mWaiting.clear();
  if (!std::exchange(mWaits, false)) return true;
  File& journal = GetFileOfFlush();
  if (SetCommitted(journal) != 0 && SetCommitted(journal) != 0) return false;
  if (!Sync()) return MayGoWithout();
  ForgetFirst(GetFileOfFlush().GetResolvedPath());
  return true;
}

bool HFlushJournal::TakeBackCommit() {
  if (mMayHaveCommitted)
    mMayHaveCommitted = !WriteState(*mFile, kBegun, mLengthBefore) || (mFile->Flush(false) != 0 && !Renew());
  return !mMayHaveCommitted;
}

bool HFlushJournal::Commit(std::uint32_t length, bool exact) {
  {
    std::lock_guard lock(mMutex);
    if (exact) {
      std::erase_if(mTaken, [&](auto const& image) { return image.first >= length; });
    } else {
      for (auto const& [page, image] : mTaken) length = std::max(length, page + 1);
    }
    // Beside some databases no journal can be made: in a folder that only its owner may change, or behind a
    // name that leaves no room for a longer one. If there is none elsewhere, the flush goes on without.
    if (mTaken.empty() || (!mWorks && MayGoWithout() && !MoveToSpare())) return true;
    if (mWorks) mWorks = StoreFromMemory();
    if (!mWorks && (!MoveToSpare() || !mJoint.empty())) return false;
  }
  mWorks = Seal(length);
  // A kill would leave half a flush of one that goes on without.
  if (!mWorks && !mSpare) {
    bool const isDiskFull = mIsDiskFull;
    bool isMoved = false;
    {
      std::lock_guard lock(mMutex);
      isMoved = MoveToSpare();
    }
    if (isMoved && !mJoint.empty()) {
      // It may have said here that it is committed, and the others are about to wait for another step.
      static_cast<void>(WriteState(*mFile, kBegun, mLengthBefore));
      return false;
    }
    mWorks = isMoved && Seal(length);
    if (!mWorks) mIsDiskFull = isDiskFull;  // that of the database
  }
  // The next opening may look for that disk in vain. Without room here for the first block a file that is not
  // logged is verified all the same.
  if (mWorks && mSpare && mFile) {
    bool const isTold = WriteState(*mFile, kIsElsewhere, length, 0, mLacksChanges) &&
                        (mFlush == 0 || mFile->Flush(false) == 0);
    mWorks = isTold || mFlush == 0;
  }
  // Nor can the others of a joint flush wait for it, or go without it where their disk fails as well.
  return mWorks || (mJoint.empty() && !(mWaitsWithOthers && mFile) && MayGoWithout());
}

void HFlushJournal::GiveBackTable() {
  for (; mTableBlocks > 0; --mTableBlocks) GiveBack(mTable++);
}

void HFlushJournal::ForgetRest() {
  mHasRest = false;
  mFreeBlocks.insert(mFreeBlocks.end(), mBlocksOfRest.begin(), mBlocksOfRest.end());
  mBlocksOfRest.clear();
}

Error HFlushJournal::LetGoOfRest(bool hasNewHeader) {
  if (!mHasRest) return 0;  // nor has any temporary file, whose first page comes with the lock in hand
  auto const write = [&] {
    std::lock_guard const lock(mMutex);
    return hasNewHeader ? NoteLostLook(*mFile) : NoteDatabase(*mFile, mDatabase, HBFileHeader::kSCNAt);
  };
  Error error = write();
  if (error != 0) error = write();  // a fault that passes costs nothing
  return error != 0 || mFile->Flush(false) == 0 || Renew() ? error : Error(kErrorReadWrite);
}

void HFlushJournal::StayCommitted() {
  Head head;
  if (!mWorks || ReadHead(*mFile, head) != 0) return;
  std::lock_guard lock(mMutex);
  ForgetRest();
  mRest = head;
  mHasRest = true;
  mSaved = mSCN;
}

bool HFlushJournal::StaysWhole() const { return mHasRest && mRest.scn == mSCN; }

void HFlushJournal::PutBack() {
  std::lock_guard lock(mMutex);
  mFlushing = false;
  if (!StaysWhole()) mHasNewsAside = true;
  if (!mJoint.empty() && mFollows) ForgetFirst(GetFileOfFlush().GetResolvedPath());
  LeaveStep();
  // It may have said already that it is committed.
  if (mFile && !mIdle) static_cast<void>(WriteState(*mFile, kBegun, mLengthBefore));
  DropSpare();
  mAside.merge(mTaken);
  for (auto const& [page, image] : mTaken) GiveBack(image);
  mTaken.clear();
  GiveBackTable();
  CountPages();
}

// Without its journal the database would open as if nothing were missing, also where it has been moved.
void HFlushJournal::LeaveFlush(HBFile& file, std::uint32_t length) {
  // What several files have in common no log has.
  bool const isInLog = mOpening != 0 && !mIsLogOver && !mWaitsWithOthers;
  if (isInLog || file.IsDeleteOnClose()) return;
  std::uint64_t const opening = mOpening.exchange(0);
  TakePagesAside();
  if (!Commit(length, true) || !mWorks) {
    if (mWaitsWithOthers) PutBack();  // the next opening must not find what they lose
    mOpening = opening;
    return;
  }
  mSaved = mSCN;
  File& journal = GetFileOfFlush();
  Head head;
  if (ReadHead(journal, head) != 0) return;
  if (SetMissingFlush(file, head.check) == 0) {
    // A backup may take its place that was not closed cleanly either, and must not get this.
    head.state = kIsLeft;
    if (WriteHead(journal, head) == 0) static_cast<void>(journal.Flush(false));
  }
  // Some disks have no room to change the header either. Then the next opening looks for it where it is.
  if (!mSpare) return;
  UniversalPath const former = mSpare->GetPath();
  UniversalPath name = former;
  name.SetName(SparePath(file).GetName());
  if (name.Exists() || mSpare->Rename(name) != 0) return;
  static_cast<void>(mSpare->Flush(true));
  static_cast<void>(DeleteSpare(former));  // of which the link is left
  LeadToSpare(name);
}

Error HFlushJournal::WriteAll(Write const& write) {
  std::vector<std::pair<std::uint32_t, Image const*>> pages;  // nobody else changes these images now
  {
    std::shared_lock lock(mMutex);
    if (mFile && IsEmptied() && !HasAllPages(*mFile))
      return kErrorReadWrite;  // or the file would get half of it
    pages.reserve(mTaken.size());
    for (auto const& [page, image] : mTaken) pages.emplace_back(page, &image);
  }
  std::sort(pages.begin(), pages.end());
  auto const last =
      std::find_if(pages.begin(), pages.end(), [this](auto const& page) { return page.first == mEndAtRest; });
  if (last != pages.end()) std::rotate(pages.begin(), last, last + 1);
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

// What was logged before the flush must not come back after a power cut: a logged file waits once more.
Error HFlushJournal::End() {
  bool const isLogged = mOpening != 0;
  bool isWritten = true;
  {
    std::lock_guard lock(mMutex);
    mEndedFlush = mFlush;
    ForgetRest();
    if (mIsLogOver) mOpening = 0;
    if (mFile && (!mIdle || isLogged)) isWritten = WriteState(*mFile, kIdle) || WriteState(*mFile, kIdle);
  }
  if (isLogged && (!isWritten || (mFile->Flush(false) != 0 && !Renew()))) return kErrorReadWrite;
  mSaved = mSCN;
  std::lock_guard lock(mMutex);
  mFlushing = false;
  mLength = 0;
  DropSpare();
  for (auto const& [page, image] : mTaken) GiveBack(image);
  GiveBackTable();
  mTaken.clear();
  CountPages();
  if (mAside.empty() && mUnderWay == 0) {
    mFreeBlocks.clear();
    // What a large flush has taken is worth giving back to the disk, but for what the next one has to store.
    std::uint32_t const room = std::max(mEnd, mRoom);
    mEnd = 1;
    std::uint32_t const kept = CountBlocksToFlush(0, [] { return 0; }) + kReserve;
    std::uint32_t const wanted =
        std::max({mDatabase.HasChangedPages() ? kMostKept : kLeastKept, kept, mWanted});
    if (mFile && room > kMostKept && room / 2 > wanted && mFile->SetEOF(std::int64_t{kBlock} * wanted) == 0)
      mRoom = wanted;
  }
  return 0;
}

void HFlushJournal::Delete(bool closesCleanly) {
  MemoryReserve const reserve;  // the file would stay locked
  std::lock_guard const lock(mMutex);
  // Where a log is over, the file may still name it: then this says that the file has all of that.
  if (!mFile || (!closesCleanly && (!mIdle || mOpening != 0 || mIsLogOver))) return;
  UniversalPath const path = mFile->GetResolvedPath();
  if (File(path).GetFileIdentifier() != mFile->GetFileIdentifier()) return;
  Discard(path, *mFile);
  DeleteKept();
}

void HFlushJournal::Close() {
  HJointFiles::Forget(mDatabase);
  ForgetAll();
  std::lock_guard const lock(mMutex);  // when a program ends, somebody may still ask for room
  mFlushing = false;
  mIsLast = false;
  mWaitsWithOthers = false;
  mRoom = 0;
  if (mSpare) static_cast<void>(mSpare->Close());  // it belongs to the next opening
  mSpare.reset();
  mKept.clear();
  mFile.reset();
  mIdle = true;
  mNewest = 0;
  mNewestPage = 0;
  mOpening = 0;
  mLastGroup = 0;
  mLogFolder.clear();
}

// --- Forked processes --------------------------------------------------------------------------------------

bool HFlushJournal::HasNothingSince(std::uint64_t scn) const {
  File journal(mFile ? mFile->GetResolvedPath() : JournalPath(mDatabase));
  Head head;
  unsigned char group[4] = {};
  if (journal.Open(File::kPermissionProbe) != 0 || ReadHead(journal, head) != 0) {
    std::int64_t length = 0;
    return mDatabase.GetEOF(length) == 0 &&
           FindNewestChange(mDatabase, 1, static_cast<std::uint32_t>(length / kBlock)) <= scn;
  }
  static_cast<void>(ReadWhole(journal, group, sizeof group, kLastGroupAt));
  if (head.scn > scn || GetBig32(group) != mLastGroup) return false;
  if (head.state == kIdle) return true;
  // Those of a joint flush wait for each other: whoever opens them anew has all of it or nothing.
  bool const isOwn = head.database == mDatabase.GetFileIdentifier() &&
                     (!mFile || mFile->GetFileIdentifier() == journal.GetFileIdentifier());
  return isOwn && (head.state == kBegun || head.state == kCommitted) && !HJointFiles::HadAtFork(mDatabase);
}

void HFlushJournal::TakeBack() {
  std::lock_guard const lock(mMutex);
  for (File* const file : {mFile.get(), mSpare.get()}) {
    if (file) static_cast<void>(file->TakeBack());
  }
}

void HFlushJournal::Leave() {
  ForgetAll();
  std::lock_guard const lock(mMutex);
  mSpare.reset();
  mFile.reset();
  mKept.clear();
}

}  // namespace Velmar
