#include "vaultine/storage/HFlushJournal.h"

#include <algorithm>
#include <memory>

#include "HBFile.h"
#include "support/Debug.h"
#include "vaultine/storage/BigEndian.h"
#include "vaultine/storage/HPage.h"

namespace Velmar {

// "Sales.jkd12.flush" beside "Sales.jkd12", numbers big-endian:
//
//      0  "HBAMFLSH"                    12  length of the database in pages: before the flush (1), after it
//      (2) 8  state: 0 nothing to do,       16  number of pages that follow
//         1 begun, 2 committed          24  the database's last change
//                                       32  check sum of the pages and their numbers
//                                       40  the newest change that the database held before the flush
//   4096  the pages as they are to stand in the database, and then their numbers, 32 bits each
//
// A flush that began in a file of 9 pages: 48 42 41 4D 46 4C 53 48  00 00 00 01  00 00 00 09.

namespace {

constexpr std::uint32_t kBlock = HPage::kBlockSize;
constexpr std::uint32_t kStateSize = 48;
constexpr std::uint32_t kIdle = 0;
constexpr std::uint32_t kBegun = 1;
constexpr std::uint32_t kCommitted = 2;

UniversalPath JournalPath(HBFile const& file) {
  UniversalPath path = file.GetPath();
  path.SetName(path.GetName() + u".flush");
  return path;
}

std::uint64_t Check(std::uint64_t sum, void const* data, std::size_t size) noexcept {
  // Four sums side by side, since each step waits for the one before it.
  unsigned char const* const bytes = static_cast<unsigned char const*>(data);
  std::uint64_t sums[4] = {sum, 1, 2, 3};
  for (std::size_t at = 0; at + 8 <= size; at += 8) {
    std::uint64_t& one = sums[at / 8 % 4];
    one = (one ^ GetBig64(bytes + at)) * 0x9E3779B97F4A7C15u;
    one ^= one >> 32;
  }
  for (std::uint64_t const one : sums) sum = (sum ^ one) * 0x9E3779B97F4A7C15u;
  return sum ^ sum >> 32;
}

bool ReadWhole(File const& file, void* buffer, std::uint32_t size, std::int64_t offset) {
  std::uint32_t count = 0;
  return file.Read(buffer, size, offset, count) == 0 && count == size;
}

// The newest change in a database. After a power cut the journal on the disk can be older than it, which must
// not go back then; and an older copy may have taken its place, to which the journal's pages do not fit.
std::uint64_t FindNewestChange(HBFile const& file, std::uint32_t pages) {
  std::uint64_t newest = 0;
  constexpr std::uint32_t kAtOnce = 64;
  auto const blocks = std::make_unique<unsigned char[]>(kAtOnce * kBlock);
  for (std::uint32_t first = 1; first < pages; first += kAtOnce) {
    std::uint32_t count = 0;
    static_cast<void>(
        file.Read(blocks.get(), std::min(kAtOnce, pages - first) * kBlock, file.GetPageOffset(first), count));
    for (unsigned char const* page = blocks.get(); page < blocks.get() + count / kBlock * kBlock;
         page += kBlock) {
      newest = std::max(newest, std::uint64_t{GetBig32(page)} << 32 | GetBig32(page + 16));
    }
  }
  return newest;
}

}  // namespace

HFlushJournal::HFlushJournal(HBFile const& file) : mFile(JournalPath(file)) {
  static_cast<void>(mFile.GetPath().Delete());
  mWorks = mFile.Create() == 0 && mFile.Open(File::kPermissionReadWrite) == 0;
}

HFlushJournal::~HFlushJournal() {
  static_cast<void>(mFile.Close());
  if (mIdle || !mWorks) static_cast<void>(mFile.GetPath().Delete());
}

void HFlushJournal::Write(void const* data, std::uint32_t size, std::int64_t offset) {
  std::uint32_t written = 0;
  if (!mWorks || (mFile.Write(data, size, offset, written) == 0 && written == size)) return;
  // Mostly a full disk, whose last bytes the database needs more.
  mWorks = false;
  static_cast<void>(mFile.SetEOF(0));
}

void HFlushJournal::WriteState(std::uint32_t state, std::uint32_t pages) {
  unsigned char bytes[kStateSize] = {'H', 'B', 'A', 'M', 'F', 'L', 'S', 'H'};
  PutBig32(bytes + 8, state);
  PutBig32(bytes + 12, pages);
  PutBig32(bytes + 16, static_cast<std::uint32_t>(mPages.size()));
  PutBig64(bytes + 24, mSCN);
  PutBig64(bytes + 32, mCheck);
  PutBig64(bytes + 40, mNewestBefore);
  Write(bytes, kStateSize, 0);
  mIdle = state == kIdle;
}

void HFlushJournal::Begin(std::uint32_t pages, std::uint64_t scn) {
  mPages.clear();
  mSCN = scn;
  mNewestBefore = mNewest;
  mCheck = 0;
  WriteState(kBegun, pages);
}

void HFlushJournal::Add(unsigned char const* blocks, std::uint32_t firstPage, std::uint32_t count) {
  Write(blocks, count * kBlock, std::int64_t{kBlock} * (1 + mPages.size()));
  for (std::uint32_t i = 0; i < count; ++i) {
    mCheck = Check(mCheck, blocks + std::size_t{i} * kBlock, kBlock);
    mPages.push_back(firstPage + i);
  }
}

void HFlushJournal::Commit(std::uint32_t pages) {
  std::vector<unsigned char> numbers((mPages.size() + 1) / 2 * 8);
  for (std::size_t i = 0; i < mPages.size(); ++i) PutBig32(&numbers[4 * i], mPages[i]);
  mCheck = Check(mCheck, numbers.data(), numbers.size());
  if (!numbers.empty()) {
    Write(numbers.data(), static_cast<std::uint32_t>(numbers.size()),
          std::int64_t{kBlock} * (1 + mPages.size()));
  }
  WriteState(kCommitted, pages);
}

void HFlushJournal::End() {
  mPages.clear();
  WriteState(kIdle, 0);
}

void HFlushJournal::Delete(HBFile const& file) { static_cast<void>(JournalPath(file).Delete()); }

Error HFlushJournal::Recover(HBFile& file) {
  File journal(JournalPath(file));
  if (!journal.Exists() || journal.Open(File::kPermissionRead) != 0) return 0;
  unsigned char state[kStateSize];
  Error error;
  if (ReadWhole(journal, state, kStateSize, 0) && std::equal(state, state + 8, "HBAMFLSH")) {
    std::uint32_t const length = GetBig32(state + 12);
    std::uint32_t const count = GetBig32(state + 16);
    std::int64_t const numbersAt = std::int64_t{kBlock} * (1 + std::int64_t{count});
    std::int64_t size = 0;
    std::uint32_t pages = 0;
    error = file.GetPagedEOF(pages, kBlock);
    error.Set(journal.GetEOF(size));
    std::uint64_t const newest =
        error == 0 && GetBig32(state + 8) != kIdle ? FindNewestChange(file, pages) : 0;
    if (newest != 0 && (newest > GetBig64(state + 24) || newest < GetBig64(state + 40))) {
      DebugPrint(2) << "The journal does not belong to " << file.GetPath().GetUserEntryFormat();
    } else if (error == 0 && GetBig32(state + 8) == kBegun && length >= 3 && length < pages) {
      error = file.SetPagedEOF(length, kBlock);
    } else if (error == 0 && GetBig32(state + 8) == kCommitted && length >= 3 &&
               size >= numbersAt + 4 * std::int64_t{count}) {
      std::vector<unsigned char> numbers((std::size_t{count} + 1) / 2 * 8);
      auto const block = std::make_unique<unsigned char[]>(kBlock);
      std::uint64_t check = 0;
      bool sound = numbers.empty() ||
                   ReadWhole(journal, numbers.data(), static_cast<std::uint32_t>(numbers.size()), numbersAt);
      for (std::uint32_t i = 0; i < count && sound; ++i) {
        sound = ReadWhole(journal, block.get(), kBlock, std::int64_t{kBlock} * (1 + i));
        check = Check(check, block.get(), kBlock);
        std::uint32_t const page = GetBig32(&numbers[4 * i]);
        sound = sound && page != 0 && page < length;
      }
      // A power cut may have left any part of it; the file is then verified as it is.
      sound = sound && Check(check, numbers.data(), numbers.size()) == GetBig64(state + 32);
      for (std::uint32_t i = 0; i < count && sound && error == 0; ++i) {
        if (!ReadWhole(journal, block.get(), kBlock, std::int64_t{kBlock} * (1 + i))) error = kErrorReadWrite;
        std::uint32_t written = 0;
        if (error == 0)
          error = file.Write(block.get(), kBlock, file.GetPageOffset(GetBig32(&numbers[4 * i])), written);
      }
      if (sound && error == 0) error = file.SetPagedEOF(length, kBlock);
      DebugPrint(2) << (sound ? "Ended a flush of " : "Found a damaged journal of ") << count << " pages in "
                    << file.GetPath().GetUserEntryFormat() << ", error " << error.GetCode();
    }
  }
  if (error != 0) return error;  // the journal stays for another attempt
  error = file.File::Flush(false);
  static_cast<void>(journal.Close());
  if (error == 0) Delete(file);
  return error;
}

}  // namespace Velmar
