#include "vaultine/tranlog/HBTranLogFile.h"

#include <algorithm>
#include <array>

#include "support/Debug.h"
#include "vaultine/storage/BigEndian.h"
#include "vaultine/storage/CheckSum.h"
#include "vaultine/tranlog/TLBytes.h"

namespace Velmar {

// The first block of 4096 bytes is the header, big-endian. A place takes 16 bytes: u16 block in its segment, 6
// bytes without meaning, u64 address.
//
//      0  the first record that still belongs to the log
//     16  where the next record would stand
//     32  the last record
//     48  u32 number of records
//     52  u32 flags: 1 = closed cleanly
//     56  u32 version, 00 01 00 00
//     60  u32 the first segment written for the last sync
//     64  u64 check sum of it and all segments behind it, then 8 zeros
//     80  where the next record would have stood before that sync
//     96  the last record before it
//
// Segments follow, each at a multiple of 4096; numbers are little-endian:
//
//      0  u32 check word: length ^ generation
//      4  u32 length of the records
//      8  the records, and up to 3 bytes that make their length a multiple of 4
//         u32 offset of the segment's end in the file ^ check word
//
// One sync covers segments and header. A power cut may leave any part of them: then the sum is wrong, and the
// log ends where it did before.
//
// The first segment of generation 1 with 17 bytes of records: 10 00 00 00  11 00 00 00, 20 bytes, and its end at
// 4096 + 32, which is 20 10 00 00, gives 30 10 00 00.

namespace {

constexpr std::uint32_t kBlock = TLPosition::kBlockSize;
constexpr std::uint32_t kFirstSegment = kBlock;
constexpr std::uint32_t kFrontSize = 8;
constexpr std::uint32_t kFrameSize = 12;
constexpr std::uint32_t kMostData = HBTranLogFile::kMostSegment - kFrameSize;
constexpr std::uint32_t kVersion = 0x00010000;
constexpr std::size_t kHeaderSize = 112;

constexpr std::uint32_t RoundUp(std::uint64_t offset, std::uint32_t to) {
  return static_cast<std::uint32_t>((offset + to - 1) / to * to);
}
// Behind a segment whose records end here.
constexpr std::uint32_t NextSegment(std::uint32_t end) { return RoundUp(RoundUp(end, 4) + 4, kBlock); }

void PutPlace(unsigned char* out, TLPosition position) {
  PutBig16(out, position.segBlock);
  PutBig64(out + 8, position.logAddr);
}
TLPosition GetPlace(unsigned char const* in) { return {GetBig16(in), GetBig64(in + 8)}; }

}  // namespace

HBTranLogFile::HBTranLogFile(UniversalPath const& path, std::uint64_t size)
    : File(path), mFileSize(size + kBlock) {}

// --- Opening and closing -----------------------------------------------------------------------------------

HBTranLogFileStatus HBTranLogFile::OpenLog(bool create) {
  mError = Open(kPermissionReadWrite);
  if (mError == kErrorDoesNotExist && !create) return HBTranLogFileStatus::kNotFound;
  if (mError == kErrorDoesNotExist) {
    mError = Create();
    if (mError == 0) mError = Open(kPermissionReadWrite);
    if (mError == 0) mError = SetEOF(static_cast<std::int64_t>(mFileSize));
    if (mError == 0) mError = Use(1);
    if (mError == 0) mError = File::Flush(true);
    mCleanClosed = true;
    if (mError == 0) return HBTranLogFileStatus::kOpened;
    static_cast<void>(Close());
    static_cast<void>(Delete());
  }
  if (mError != 0) {
    DebugPrint(70) << "QNTS: failed to open log file " << GetPath().GetUserEntryFormat() << ", error "
                   << mError.GetCode();
    return HBTranLogFileStatus::kFailed;
  }
  std::int64_t size = 0;
  mError = GetEOF(size);
  if (mError == 0 && size == static_cast<std::int64_t>(mFileSize) && ReadEnds()) {
    // From now on a crash leaves it as not closed.
    mError = WriteHeader(false);
    if (mError == 0) return HBTranLogFileStatus::kOpened;
  }
  DebugPrint(70) << "QNTS: log file consistency check failed " << GetPath().GetUserEntryFormat()
                 << ", file size " << size << " does not match configured size " << mFileSize;
  static_cast<void>(Close());
  return HBTranLogFileStatus::kInconsistent;
}

HBTranLogFileStatus HBTranLogFile::OpenToRead() {
  std::int64_t size = 0;
  mError = Open(kPermissionProbe);
  if (mError == 0) mError = GetEOF(size);
  if (mError != 0) return HBTranLogFileStatus::kFailed;
  mFileSize = static_cast<std::uint64_t>(size);
  return ReadEnds() || IsUnwritten() ? HBTranLogFileStatus::kOpened : HBTranLogFileStatus::kInconsistent;
}

// Whoever is killed between the making of the file and its header leaves it so. Header and records don't both go by damage.
bool HBTranLogFile::IsUnwritten() {
  std::array<char, kFirstSegment + kFrontSize> begin{};
  std::uint32_t count = 0;
  Error const error = Read(begin.data(), static_cast<std::uint32_t>(begin.size()), 0, count);
  return (error == 0 || error == kErrorEndOfFile) &&
         std::all_of(begin.begin(), begin.end(), [](char byte) { return byte == 0; });
}

bool HBTranLogFile::ReadEnds() {
  if (!ReadHeader()) return false;
  return mCleanClosed || DropTornEnd();
}

Error HBTranLogFile::CloseLog() {
  Error error = WriteHeader(true);
  if (error == 0) error = File::Flush(false);
  error.Set(Close());
  return error;
}

bool HBTranLogFile::IsInPlace() const {
  std::int64_t size = 0;
  return GetEOF(size) == 0 && size == static_cast<std::int64_t>(mFileSize) &&
         File(GetPath()).GetFileIdentifier() == GetFileIdentifier();
}

Error HBTranLogFile::Use(std::uint32_t generation) {
  mHead = mTail = mLast = TLPosition::In(generation, kFirstSegment, kFirstSegment + kFrontSize);
  mHardened = {mTail, mLast};
  mRecordCount = 0;
  mPending.clear();
  mSegment = mCheckedFrom = kFirstSegment;
  mCheckSum = 0;
  mLoadedAt = 0;
  mError = WriteHeader(false);
  // Under the old header, new segments would look like damaged ones after a power cut.
  if (mError == 0) mError = File::Flush(false);
  return mError;
}

Error HBTranLogFile::WriteHeader(bool closed) {
  std::array<unsigned char, kHeaderSize> header{};
  PutPlace(&header[0], mHead);
  PutPlace(&header[16], mTail);
  PutPlace(&header[32], mLast);
  PutBig32(&header[48], mRecordCount);
  PutBig32(&header[52], closed);
  PutBig32(&header[56], kVersion);
  PutBig32(&header[60], mCheckedFrom);
  PutBig64(&header[64], mCheckSum);
  PutPlace(&header[80], mHardened.tail);
  PutPlace(&header[96], mHardened.last);
  std::uint32_t written = 0;
  Error const error = Write(header.data(), kHeaderSize, 0, written);
  return error == 0 && written != kHeaderSize ? Error(kErrorReadWrite) : error;
}

bool HBTranLogFile::ReadHeader() {
  std::array<unsigned char, kHeaderSize> header{};
  std::uint32_t count = 0;
  mError = Read(header.data(), kHeaderSize, 0, count);
  if (mError != 0 || count != kHeaderSize || GetBig32(&header[56]) != kVersion) return false;
  mHead = GetPlace(&header[0]);
  mTail = GetPlace(&header[16]);
  mLast = GetPlace(&header[32]);
  mRecordCount = GetBig32(&header[48]);
  mCleanClosed = (GetBig32(&header[52]) & 1) != 0;
  mCheckedFrom = GetBig32(&header[60]);
  mCheckSum = GetBig64(&header[64]);
  mHardened = {GetPlace(&header[80]), GetPlace(&header[96])};
  mSegment = NextSegment(mTail.GetOffset());
  return true;
}

// --- Writing -----------------------------------------------------------------------------------------------

std::uint64_t HBTranLogFile::GetRoom() const noexcept {
  std::uint64_t const rest = mFileSize - std::min<std::uint64_t>(mFileSize, mSegment + mPending.size());
  // A segment ends early when the next record doesn't fit, and the one behind it begins with a new block.
  return rest / kMostSegment * (kMostSegment - 4 * kBlock) +
         std::max<std::uint64_t>(rest % kMostSegment, 4 * kBlock) - 4 * kBlock;
}

bool HBTranLogFile::Put(HBTranLogRecord& record) {
  if (mError != 0) return false;
  for (bool isFirst = mPending.empty();; isFirst = true) {
    std::size_t const before = mPending.size();
    record.LSN =
        TLPosition::In(GetGenID(), mSegment, mSegment + kFrontSize + static_cast<std::uint32_t>(before));
    record.prev = mRecordCount ? mLast : TLPosition();
    if (record.type == HBTranLogRecord::kHBBegin) record.tranId = record.LSN;
    if (!record.Pack(mPending)) return false;
    if (mPending.size() <= kMostData && mSegment + kFrameSize + RoundUp(mPending.size(), 4) <= mFileSize)
      break;
    mPending.resize(before);
    if (isFirst || mPending.size() + record.length <= kMostData) return false;
    WriteSegment();
    if (mError != 0) return false;
  }
  mLast = record.LSN;
  ++mRecordCount;
  return true;
}

void HBTranLogFile::WriteSegment() {
  std::uint32_t const length = static_cast<std::uint32_t>(mPending.size());
  std::uint32_t const check = length ^ GetGenID();
  std::string segment;
  segment.reserve(kFrameSize + length + 3);
  TLPut(segment, check);
  TLPut(segment, length);
  segment += mPending;
  segment.resize(RoundUp(segment.size(), 4));
  TLPut(segment, static_cast<std::uint32_t>(mSegment + segment.size() + 4) ^ check);

  std::uint32_t written = 0;
  mError = Write(segment.data(), static_cast<std::uint32_t>(segment.size()), mSegment, written);
  if (mError == 0 && written != segment.size()) mError = kErrorReadWrite;
  if (mError != 0) return;
  mCheckSum = CheckSum(mCheckSum, segment.data(), segment.size());
  std::uint32_t const end = mSegment + kFrontSize + length;
  mTail = TLPosition::In(GetGenID(), mSegment, end);
  mSegment = NextSegment(end);
  mPending.clear();
}

Error HBTranLogFile::Harden(bool syncs) {
  if (mError == 0 && !mPending.empty()) WriteSegment();
  if (mError != 0) return mError;
  mError = WriteHeader(false);
  if (mError == 0 && syncs) mError = File::Flush(false);
  if (mError != 0 || !syncs) return mError;
  mHardened = {mTail, mLast};
  mCheckedFrom = mSegment;
  mCheckSum = 0;
  return 0;
}

// --- Reading -----------------------------------------------------------------------------------------------

bool HBTranLogFile::LoadSegment(std::uint32_t segment) {
  if (mLoadedAt != 0 && segment == mLoadedAt) return true;
  mLoadedAt = 0;
  std::uint32_t count = 0;
  mLoaded.resize(kBlock);
  if (segment >= mTail.GetOffset()) return false;
  mError = Read(mLoaded.data(), kBlock, segment, count);
  if (mError != 0 || count != kBlock) return false;
  TLFields front(mLoaded);
  std::uint32_t const check = front.Get<std::uint32_t>();
  std::uint32_t const length = front.Get<std::uint32_t>();
  std::uint32_t const size = kFrameSize + RoundUp(length, 4);
  if (check != (length ^ GetGenID()) || length > kMostData || segment + std::uint64_t{size} > mFileSize)
    return false;
  mLoaded.resize(size);
  if (size > kBlock) {
    mError = Read(mLoaded.data() + kBlock, size - kBlock, segment + kBlock, count);
    if (mError != 0 || count != size - kBlock) return false;
  }
  if (TLFields(std::string_view(mLoaded).substr(size - 4)).Get<std::uint32_t>() != ((segment + size) ^ check))
    return false;
  mLoadedAt = segment;
  mLoadedLength = length;
  return true;
}

// What the last sync did not bring to the disk as a whole was never answered for. What can't be read may well have been: then
// this is false.
bool HBTranLogFile::DropTornEnd() {
  std::uint32_t segment = mCheckedFrom;
  std::uint64_t sum = 0;
  while (segment < mTail.GetOffset() && LoadSegment(segment)) {
    sum = CheckSum(sum, mLoaded.data(), mLoaded.size());
    segment = NextSegment(segment + kFrontSize + mLoadedLength);
  }
  if (mError != 0 && mError != kErrorEndOfFile) return false;
  mError = 0;
  if (sum == mCheckSum && segment >= mTail.GetOffset()) return true;
  DebugPrint(70) << "QNTS: the last records did not reach the disk in " << GetPath().GetUserEntryFormat();
  mTail = mHardened.tail;
  mLast = mHardened.last;
  mSegment = mCheckedFrom;
  mCheckSum = 0;
  mLoadedAt = 0;
  return true;
}

bool HBTranLogFile::UnpackAt(HBTranLogRecord& record, std::uint32_t offset) const {
  std::uint32_t const end = mLoadedAt + kFrontSize + mLoadedLength;
  record.LSN = TLPosition::In(GetGenID(), mLoadedAt, offset);
  return offset < end && record.Unpack(std::string_view(mLoaded).substr(offset - mLoadedAt, end - offset));
}

// Another process goes on writing while this reads. What it had here is then needed by nobody.
bool HBTranLogFile::IsUsedAnew() const {
  unsigned char tail[16];
  std::uint32_t count = 0;
  return Read(tail, sizeof tail, 16, count) == 0 && count == sizeof tail &&
         GetPlace(tail).GetGeneration() != GetGenID();
}

bool HBTranLogFile::Scan(HBTranLogRecord& record) {
  if (IsEmpty()) return false;
  std::uint32_t segment = record.LSN ? record.LSN.GetSegment() : mHead.GetSegment();
  std::uint32_t next = record.LSN ? record.LSN.GetOffset() + record.length : mHead.GetOffset();
  bool isThere = LoadSegment(segment);
  if (isThere && next >= segment + kFrontSize + mLoadedLength) {
    segment = NextSegment(next);
    next = segment + kFrontSize;
    if (next >= mTail.GetOffset()) return false;
    isThere = LoadSegment(segment);
  }
  isThere = isThere && UnpackAt(record, next);
  mIsDamaged = !isThere && !IsUsedAnew();
  return isThere;
}

}  // namespace Velmar
