#include <algorithm>
#include <array>
#include <cstring>
#include <vector>

#include "HBEncryptionInfo.h"
#include "HBFile.h"
#include "support/Random.h"
#include "vaultine/storage/BigEndian.h"
#include "vaultine/storage/HBEngine.h"
#include "vaultine/storage/HBFileHeader.h"
#include "vaultine/storage/HCacheMgr.h"
#include "vaultine/storage/HFlushJournal.h"

namespace Velmar {

using namespace HBFileHeader;

// The first 4096 bytes of a database file; pages follow, each a block long, from number 1 on. Numbers are
// big-endian.
//
//      0  signature, 19 bytes, with the text "HBAM" at 15
//     19  "7" plain, "e" encrypted ("3": an older layout)
//     20  block size, u32: 4096
//     48  encryption record, 384 bytes, zeros in a plain file; see HBEncryptionInfo.cpp
//    512  a constant of 40 bytes
//   2048  0xAC when the file was closed cleanly
//   2049  0x4A while commits are in the log that the file lacks, and its journal alone leads there, or while a flush
//         writes its pages here, which the journal has; 0x55 while it is being made of a file at work, and has pages
//         of several moments; 0x46 when it was closed on a full disk, and its last flush is in a journal; else 0
//   2050  change sequence number at that close, u64
//   2058  while it is open and its changes are logged, the number of this opening, u64, by which its journal and log
//         are known; after a close on a full disk the check sum of its last flush; zeros in any other closed file
//   2066  since it was changed, a random number, u64, by which its flushes are known; zeros in a closed file
//   3072  header of the remote container storage, 1024 bytes
//
// A new file of three blocks, closed at change 7, holds at 2048: AC 00 00 00 00 00 00 00 00 07.

namespace {

constexpr std::uint32_t kHeaderSize = 4096;
constexpr std::uint32_t kSmallBlock = 512;
constexpr std::array<unsigned char, 19> kSignature = {0x00, 0x01, 0x00, 0x00, 0x00, 0x02, 0x00,
                                                      0x01, 0x00, 0x05, 0x00, 0x02, 0x00, 0x02,
                                                      0xC0, 0x48, 0x42, 0x41, 0x4D};
constexpr std::array<unsigned char, 40> kSecondBlock = {
    0x00, 0x00, 0x00, 0x00, 0x00, 0x00, 0x00, 0x01, 0x00, 0x1E, 0x00, 0x0E, 0x00, 'H',
    'B',  'A',  'M',  '2',  '1',  '2',  '5',  'J',  'A',  'N',  '1',  '1',  0xC1, 0x02,
    0x48, 0x08, 'V',  'e',  'x',  ' ',  '1',  '2',  '.',  '0',  0xC0, 0xC0};
constexpr std::uint32_t kContainerHeaderAt = 3072;
constexpr std::uint32_t kContainerHeaderSize = 1024;

bool IsEmpty(unsigned char const* bytes, std::size_t size) {
  return std::all_of(bytes, bytes + size, [](unsigned char byte) { return byte == 0; });
}

}  // namespace

// The root page says by itself what it is, and an encrypted one is looked at when the pass phrase fits.
bool HBFileHeader::HasPagesBehind(File const& file, EncryptionInfoRec& encryption) {
  std::array<unsigned char, kHeaderSize + 20> start{};
  std::int64_t eof = 0;
  if (file.GetEOF(eof) != 0 || !ReadWhole(file, start.data(), start.size(), 0)) return false;
  unsigned char const* const root = &start[kHeaderSize];
  std::uint32_t const level = GetBig16(root + 12);
  std::uint32_t const last = GetBig32(root + 8);
  encryption = {};
  if (level >= 1 && level <= 16 && last >= 2 && last < eof / kHeaderSize) return true;
  std::copy_n(&start[kEncryptionAt], sizeof encryption.bytes, encryption.bytes);
  return (encryption.bytes[0] == HBEncryptionInfo::kAES128 ||
          encryption.bytes[0] == HBEncryptionInfo::kAES256) &&
         std::equal(kSecondBlock.begin(), kSecondBlock.end(), &start[kSmallBlock]);
}

Error HBFile::SetHBType() {
  mType = kNotADatabase;
  mBlockSize = mDataStart = mPageDataSize = 0;
  mEncryptionType = 0;
  *mEncryptionInfo = HBEncryptionInfo();
  std::int64_t eof = 0;
  Error error = GetEOF(eof);
  if (error != 0 || eof < 1024) return error;

  std::array<unsigned char, kEncryptionAt> start{};
  std::uint32_t count = 0;
  error = Read(start.data(), kEncryptionAt, 0, count);
  if (error != 0 || count != kEncryptionAt) return error;

  if (std::equal(kSignature.begin(), kSignature.end(), start.begin())) {
    std::uint32_t const blockSize = GetBig32(&start[kBlockSizeAt]);
    unsigned char const format = start[kFormatAt];
    if (format == '7' || format == 'e') {
      // Page images hold just this much; a header that claims another block size is no database of ours.
      if (blockSize != kHeaderSize) return 0;
      if (eof < 3 * static_cast<std::int64_t>(blockSize))
        return kErrorNeedsRecovery;  // only its beginning was copied
      EncryptionInfoRec record;
      // Without it the file would be taken for a plain one, and its journal for that of another.
      if (format == 'e' && !ReadWhole(*this, record.bytes, sizeof record.bytes, kEncryptionAt))
        return kErrorReadWrite;
      mType = kCurrentFormat;
      mBlockSize = mDataStart = blockSize;
      mPageDataSize = blockSize - 20;
      if (format == 'e') {
        mEncryptionInfo->FromDiskFormat(record);
        mEncryptionType = record.bytes[0];
        if (mEncryptionType != 0) mPageDataSize -= 32;
      }
    } else if (format == '3' && eof >= 2 * static_cast<std::int64_t>(blockSize) + 2048) {
      mType = kOlderLayout;
      mBlockSize = blockSize;
      mDataStart = 2048;
      mPageDataSize = blockSize - 14;
    }
  }
  if (mType != kNotADatabase) return 0;

  // Layouts of long ago are recognised only to be refused by their own error.
  if (GetBig16(&start[0]) == 0 || GetBig16(&start[6]) != 1 || start[10] != 0 || start[11] != 2) return 0;
  std::array<unsigned char, 22> probe{};
  if (eof >= 4096 && ReadWhole(*this, probe.data(), 22, 3072) && GetBig16(&probe[0]) == 0 &&
      GetBig32(&probe[2]) == 0 && GetBig16(&probe[10]) == 1 && std::memcmp(&probe[17], "HBAM3", 5) == 0) {
    mType = kOlderLayout;
    mBlockSize = 1024;
    mDataStart = 2048;
    mPageDataSize = 1010;
  } else if (ReadWhole(*this, probe.data(), 18, 512) && GetBig32(&probe[0]) == 0 &&
             GetBig16(&probe[6]) == 1 && std::memcmp(&probe[13], "HBAM2", 5) == 0) {
    mType = kOlderLayout;
    mBlockSize = 512;
    mDataStart = 0;
    mPageDataSize = 502;
  }
  return 0;
}

// What a creation leaves that was broken off before its first flush: a beginning of the header and of two
// empty pages, or nothing at all.
bool HBFile::HasNoPages() const {
  constexpr std::int64_t kWithoutContent = 2 * kSmallBlock;
  std::vector<unsigned char> bytes(3 * kHeaderSize);
  std::int64_t eof = 0;
  if (GetEOF(eof) != 0 || eof > static_cast<std::int64_t>(bytes.size()) ||
      !ReadWhole(*this, bytes.data(), static_cast<std::uint32_t>(eof), 0))
    return false;
  bytes[kNeedsJournalAt] = 0;
  PutBig64(&bytes[kOpeningAt], 0);
  PutBig64(&bytes[kNumberAt], 0);
  return IsEmpty(&bytes[kWithoutContent], bytes.size() - kWithoutContent) &&
         (std::equal(kSignature.begin(), kSignature.end(), bytes.begin()) ||
          IsEmpty(bytes.data(), kWithoutContent));
}

bool HBFile::HasFirstPage() const {
  std::array<unsigned char, HPage::kBlockSize> page;
  return ReadWhole(*this, page.data(), page.size(), GetPageOffset(1)) && !IsEmpty(page.data(), page.size());
}

Error HBFile::CreateSmallBlockHeader(bool extend, std::uint32_t blockSize) {
  std::array<unsigned char, kSmallBlock> block{};
  auto const write = [&](std::uint32_t number) {
    std::uint32_t written = 0;
    return Write(block.data(), kSmallBlock, std::int64_t{number} * kSmallBlock, written);
  };
  std::copy(kSignature.begin(), kSignature.end(), block.begin());
  block[kFormatAt] = '7';
  PutBig32(&block[kBlockSizeAt], blockSize);
  if (mEncryptionType != 0) {
    block[kFormatAt] = 'e';
    EncryptionInfoRec record;
    mEncryptionInfo->ToDiskFormat(&record);
    std::copy(std::begin(record.bytes), std::end(record.bytes), &block[kEncryptionAt]);
  }
  if (Error const error = write(0); error != 0) return error;
  block.fill(0);
  std::copy(kSecondBlock.begin(), kSecondBlock.end(), block.begin());
  if (Error const error = write(1); error != 0 || !extend) return error;
  block.fill(0);
  std::uint32_t const end = std::max(3 * blockSize, 2 * blockSize + 2048) / kSmallBlock;
  for (std::uint32_t number = 2; number < end; ++number) {
    if (Error const error = write(number); error != 0) return error;
  }
  return 0;
}

Error HBFile::WriteCleanCloseAndSCN(bool clean) {
  std::array<unsigned char, kHeaderSize> header;
  // What could not be read must not be written back: it would wipe the signature.
  std::uint32_t count = 0;
  Error error = Read(header.data(), kHeaderSize, 0, count);
  if (error == 0 && count != kHeaderSize) error = kErrorEndOfFile;
  if (error != 0) return error;
  header[kCleanCloseAt] = clean ? kClean : 0;
  if (clean || header[kNeedsJournalAt] != kUnfinished) header[kNeedsJournalAt] = 0;
  if (clean) {
    std::uint64_t const last = GetSCN();
    PutBig64(&header[kSCNAt], last);
    mFlushJournal->SetMarked(last);
  }
  PutBig64(&header[kOpeningAt], clean ? 0 : mFlushJournal->GetOpening());
  PutBig64(&header[kNumberAt], 0);
  if (!clean) static_cast<void>(Random::BytesOfSystem(&header[kNumberAt], 8));
  error = Write(header.data(), kHeaderSize, 0, count);
  if (error == 0 && count != kHeaderSize) error = kErrorReadWrite;
  return error;
}

// A file that has changed gets the mark when it is closed. Before that, what a kill leaves beside it would be
// taken for old.
bool HBFile::ConvertCleanClose() {
  MutexHolder const lock(mFirstWriteMutex);
  if (mFirstWriteDone) return true;
  unsigned char mark = 0;
  if (!ReadWhole(*this, &mark, 1, kCleanCloseAt)) return false;
  return mark == kClean || WriteCleanCloseAndSCN(mOpenedClean) == 0;
}

std::uint8_t HBFile::ReadCleanCloseAndSCN() {
  std::array<unsigned char, kHeaderSize> header{};
  ReadWhole(*this, header.data(), kHeaderSize, 0);
  if (header[kCleanCloseAt] == kClean) {
    std::uint64_t const stored = GetBig64(&header[kSCNAt]);
    mFlushJournal->SetMarked(stored);
    if (stored > GetSCN()) SetSCN(stored);
    return kClean;
  }
  if (header[kCleanCloseAt] == 0xA1 && header[kCleanCloseAt + 1] == 0xA8)
    return kClean;  // the older form of the mark
  return 0;
}

bool HBFile::IsHBAMFile(UniversalPath const& path) {
  if (HBEngine::sEngine && HBEngine::sEngine->IsFileOpen(path)) return true;
  HBFile probe(path);
  if (probe.File::Open(kPermissionProbe) != 0)
    return false;  // of whose pages nothing is read, and so no key is asked for
  bool const isOne = probe.SetHBType() == 0 && probe.GetHBType() == kCurrentFormat && !probe.HasNoPages();
  probe.mType = kNotYetOpened;
  static_cast<void>(probe.File::Close());
  return isOne;
}

bool HBFile::GetDBInfo(UniversalPath const& path, unistring& name, std::uint64_t& scn, std::int64_t& eof,
                       bool& encrypted) {
  File file(path);
  if (file.Open(kPermissionProbe) != 0) return false;
  std::array<unsigned char, kHeaderSize> header;
  if (!ReadWhole(file, header.data(), kHeaderSize, 0) || header[kCleanCloseAt] != kClean) return false;
  scn = GetBig64(&header[kSCNAt]);
  name = path.GetBasename();
  encrypted =
      std::memcmp(&header[15], "HBAM", 4) == 0 && (header[kEncryptionAt] == 1 || header[kEncryptionAt] == 2);
  return file.GetEOF(eof) == 0;
}

bool HBFile::GetDBInfo(UniversalPath const& path, unistring& name, std::uint64_t& scn, bool& encrypted) {
  std::int64_t eof = 0;
  return GetDBInfo(path, name, scn, eof, encrypted);
}

bool HBFile::GetDBInfo(UniversalPath const& path, unistring& name, std::uint64_t& scn) {
  bool encrypted = false;
  return GetDBInfo(path, name, scn, encrypted);
}

bool HBFile::GetDBInfo(UniversalPath const& path, std::uint64_t& scn, std::int64_t& eof) {
  unistring name;
  bool encrypted = false;
  return GetDBInfo(path, name, scn, eof, encrypted);
}

Error HBFile::CopyRemoteContainerHeaderTo(File& target) const {
  std::array<unsigned char, kContainerHeaderSize> header;
  std::uint32_t count = 0;
  Error const error =
      const_cast<HBFile*>(this)->Read(header.data(), kContainerHeaderSize, kContainerHeaderAt, count);
  return error != 0 ? error : target.Write(header.data(), kContainerHeaderSize, kContainerHeaderAt, count);
}

}  // namespace Velmar
