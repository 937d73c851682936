#include "HBLogFile.h"

#include <algorithm>
#include <cstring>

#include "support/DateTime.h"
#include "support/Debug.h"
#include "support/Random.h"
#include "support/Unicode.h"
#include "vaultine/storage/BigEndian.h"

namespace Velmar {

// A redo log is a header of 176 bytes and then records without gaps. Numbers are big-endian, texts UTF-8.
//
//   header    0 database's name, 128 bytes       152 time of creation, u64 microseconds since 1970
//           128 highest LSN of pages, u64        160 time of the last close, u64
//           136 LSN at creation, u64             168 version, u16: 1
//           144 number of records, u32           170 zeros
//           148 flags, u32: 1 = closed with the database
//   record    0 LSN, u64                           12 length of what follows, u16
//             8 page or length in pages, u32       14 type, u16
//
// A file that grew to 9 pages at change 5 adds: 00 00 00 00 00 00 00 05  00 00 00 09  00 00  00 04.

namespace {
constexpr std::uint32_t kLogHeaderSize = 176;
constexpr std::uint32_t kWriteSize = 65536;
constexpr std::uint16_t kVersion = 1;
}  // namespace

// --- Records -----------------------------------------------------------------------------------------------

HBLogRecord::HBLogRecord(std::uint64_t lsn, Type type, std::uint32_t length)
    : mLSN(lsn), mLength(static_cast<std::uint16_t>(std::min(length, kMostPayload))), mType(type) {}

HBLogRecord::HBLogRecord(std::uint64_t lsn, std::uint32_t page, void const* data, std::uint32_t length)
    : HBLogRecord(lsn, kPageImage, length) {
  mPage = page;
  if (data) std::memcpy(mPayload, data, mLength);
}

HBLogRecord::HBLogRecord(Type type, std::uint32_t page, std::uint64_t lsn)
    : mLSN(lsn), mPage(page), mType(type) {}

HBLogRecord::HBLogRecord(std::uint64_t lsn, unistring const& folder, unistring const& path,
                         unistring const& a, unistring const& b, Type type)
    : mLSN(lsn), mType(type) {
  unistring copyName = unistring::FromASCII(UUniqueID::GenerateAsHex(true));
  copyName += u'_';
  copyName += b;
  SetStringsFromBuffer({folder, path, a, b, copyName});
}

bool HBLogRecord::SetStringsFromBuffer(std::vector<unistring> const& texts) {
  mLength = 0;
  for (unistring const& text : texts) {
    std::string bytes;
    if (!text.ConvertToNonUnichars(bytes, Unicode::kUTF8)) return false;
    if (bytes.size() + 1 > kMostPayload - mLength) return false;
    std::memcpy(mPayload + mLength, bytes.c_str(), bytes.size() + 1);
    mLength = static_cast<std::uint16_t>(mLength + bytes.size() + 1);
  }
  return !texts.empty();
}

bool HBLogRecord::GetStringsFromBuffer(unistring* texts, std::size_t count) const {
  std::size_t at = 0;
  for (std::size_t i = 0; i < count; ++i) {
    void const* const end = at < mLength ? std::memchr(mPayload + at, 0, mLength - at) : nullptr;
    if (!end) return false;
    std::size_t const length = static_cast<unsigned char const*>(end) - (mPayload + at);
    if (!texts[i].ConvertFromNonUnichars(mPayload + at, length, Unicode::kUTF8)) return false;
    at += length + 1;
  }
  return true;
}

bool HBLogRecord::GetRemoteContainerFileInfo(unistring& folder, unistring& path, unistring& a, unistring& b,
                                             unistring& copyName) const {
  unistring texts[5];
  if ((mType != kContainerStored && mType != kContainerDeleted) || !GetStringsFromBuffer(texts, 5))
    return false;
  folder = texts[0];
  path = texts[1];
  a = texts[2];
  b = texts[3];
  copyName = texts[4];
  return true;
}

void HBLogRecord::Dump() const {
  DebugPrint(10) << "LSN " << mLSN << " Type " << mType << " Page " << mPage << " Len " << mLength;
}

// --- The file ----------------------------------------------------------------------------------------------

HBLogFile::HBLogFile(UniversalPath const& path) : File(path), mCopyFolder(path) {
  mCopyFolder.SetToChild(path.GetBasename() + u"_" + path.GetExtension());
}

Error HBLogFile::CreateOpen(unistring const& uuid, std::uint64_t startMSN) {
  Error error = Create();
  if (error == 0) error = File::Open(kPermissionExclusive);
  if (error != 0) return error;
  mHeader = {};
  std::string name;
  if (uuid.ConvertToNonUnichars(name, Unicode::kUTF8)) {
    std::memcpy(mHeader.uuid, name.data(), std::min(name.size(), sizeof mHeader.uuid));
  }
  mHeader.endMSN = mHeader.startMSN = startMSN;
  mHeader.startUTC = DateTime::NowAsMicroSecSinceEpoch();
  mHeader.version = kVersion;
  mWritePosition = 0;
  error = UpdateHeaderToFile();
  if (error != 0) {
    static_cast<void>(File::Close());
    static_cast<void>(Delete());  // else it would be in the way when there is room again
  }
  return error;
}

Error HBLogFile::Open(Permission permission) {
  Error error = File::Open(permission);
  if (error != 0) return error;
  error = GetEOF(mWritePosition);
  if (error != 0) {
    static_cast<void>(File::Close());
    return error;
  }
  return ReadHeaderFromFile();
}

Error HBLogFile::UpdateHeaderToFile() {
  unsigned char bytes[kLogHeaderSize] = {};
  std::memcpy(bytes, mHeader.uuid, sizeof mHeader.uuid);
  PutBig64(bytes + 128, mHeader.endMSN);
  PutBig64(bytes + 136, mHeader.startMSN);
  PutBig32(bytes + 144, mHeader.recordCount);
  PutBig32(bytes + 148, mHeader.flags);
  PutBig64(bytes + 152, mHeader.startUTC);
  PutBig64(bytes + 160, mHeader.endUTC);
  PutBig16(bytes + 168, mHeader.version);
  std::uint32_t written = 0;
  Error const error = Write(bytes, kLogHeaderSize, 0, written);
  if (error != 0) return error;
  mWritePosition = std::max<std::int64_t>(mWritePosition, written);
  return written == kLogHeaderSize ? 0 : -1;
}

Error HBLogFile::ReadHeaderFromFile() {
  unsigned char bytes[kLogHeaderSize];
  std::uint32_t count = 0;
  Error const error = Read(bytes, kLogHeaderSize, 0, count);
  if (error != 0 && error != kErrorEndOfFile) return error;
  if (count != kLogHeaderSize || GetBig16(bytes + 168) != kVersion) return kErrorNotADatabase;
  std::memcpy(mHeader.uuid, bytes, sizeof mHeader.uuid);
  mHeader.endMSN = GetBig64(bytes + 128);
  mHeader.startMSN = GetBig64(bytes + 136);
  mHeader.recordCount = GetBig32(bytes + 144);
  mHeader.flags = GetBig32(bytes + 148);
  mHeader.startUTC = GetBig64(bytes + 152);
  mHeader.endUTC = GetBig64(bytes + 160);
  mHeader.version = kVersion;
  return 0;
}

unistring HBLogFile::GetUUID() const {
  unistring text;
  text.ConvertFromNonUnichars(mHeader.uuid, strnlen(mHeader.uuid, sizeof mHeader.uuid), Unicode::kUTF8);
  return text;
}

bool HBLogFile::AddNewRecord(std::unique_ptr<HBLogRecord> record, bool keepsFile) {
  if (!IsOpen()) return false;
  if (record->mType == HBLogRecord::kContainerStored && keepsFile && !CopyRemoteContainerFile(*record))
    return false;
  // A container file may come before pages that were changed earlier, and a kill keeps those from coming at all.
  if (record->mType == HBLogRecord::kPageImage || record->mType == HBLogRecord::kNewEOF)
    mHeader.endMSN = std::max(mHeader.endMSN, record->mLSN);
  ++mHeader.recordCount;
  unsigned char head[HBLogRecord::kHeadSize];
  PutBig64(head, record->mLSN);
  PutBig32(head + 8, record->mPage);
  PutBig16(head + 12, record->mLength);
  PutBig16(head + 14, record->mType);
  mBuffer.insert(mBuffer.end(), head, head + sizeof head);
  mBuffer.insert(mBuffer.end(), record->mPayload, record->mPayload + record->mLength);
  return WriteFullBlocks();
}

// Writes end on multiples of 64 KiB in the file; the rest waits in the buffer for more, or for the close. So does what could not be
// written, until it is too much: then the log ends with the last whole flush that it has, which its header tells, and closing it fails.
bool HBLogFile::WriteFullBlocks() {
  constexpr std::size_t kMost = 1 << 30;
  constexpr std::size_t kMostWaiting = 64 << 20;
  std::size_t const toBoundary = kWriteSize - mWritePosition % kWriteSize;
  if (mBuffer.size() < toBoundary) return true;
  std::size_t const size =
      std::min(toBoundary + (mBuffer.size() - toBoundary) / kWriteSize * kWriteSize, kMost);
  std::uint32_t written = 0;
  Error const error = Write(mBuffer.data(), static_cast<std::uint32_t>(size), mWritePosition, written);
  mWritePosition += written;
  mBuffer.erase(mBuffer.begin(), mBuffer.begin() + written);
  if (error != 0 && mBuffer.size() > kMostWaiting) {
    DebugPrint(2) << "Redo log " << GetPath().GetUserEntryFormat() << " ends early, error code "
                  << error.GetCode();
    std::vector<unsigned char>().swap(mBuffer);
    static_cast<void>(File::Close());
  }
  return error == 0 && written == size;
}

Error HBLogFile::WriteBuffer() {
  if (mBuffer.empty()) return 0;
  std::uint32_t written = 0;
  Error const error =
      Write(mBuffer.data(), static_cast<std::uint32_t>(mBuffer.size()), mWritePosition, written);
  mWritePosition += written;
  mBuffer.erase(mBuffer.begin(), mBuffer.begin() + written);
  return error == 0 && !mBuffer.empty() ? Error(kErrorReadWrite) : error;
}

// The header counts them once they are there, also after a power cut.
Error HBLogFile::KeepRecords() {
  Error error = WriteBuffer();
  if (error == 0) error = File::Flush(false);
  return error == 0 ? UpdateHeaderToFile() : error;
}

Error HBLogFile::Close(bool databaseClosed) {
  if (!IsOpen()) return kErrorReadWrite;  // it has ended early
  Error error;
  if (!IsReadOnly()) {
    error = WriteBuffer();
    if (error == 0) error = File::Flush(false);
    if (error == 0) {
      mHeader.endUTC = DateTime::NowAsMicroSecSinceEpoch();
      mHeader.flags = databaseClosed ? 1 : 0;
      error = UpdateHeaderToFile();
    }
  }
  error.Set(File::Close());
  return error;
}

std::unique_ptr<HBLogRecord> HBLogFile::GetNextLogRecord() {
  if (mNextRecord >= mHeader.recordCount) return nullptr;
  if (mNextRecord == 0) mReadPosition = kLogHeaderSize;
  unsigned char bytes[HBLogRecord::kHeadSize + HBLogRecord::kMostPayload];
  std::uint32_t count = 0;
  Error const error = Read(bytes, sizeof bytes, mReadPosition, count);
  if ((error != 0 && error != kErrorEndOfFile) || count < HBLogRecord::kHeadSize) return nullptr;
  std::uint32_t const length = GetBig16(bytes + 12);
  // A record that lies about its length, or was cut short, ends the log: applied, it would put undefined
  // bytes into a database.
  if (length > HBLogRecord::kMostPayload || length > count - HBLogRecord::kHeadSize) return nullptr;
  auto record = std::make_unique<HBLogRecord>();
  record->mLSN = GetBig64(bytes);
  record->mPage = GetBig32(bytes + 8);
  record->mLength = static_cast<std::uint16_t>(length);
  record->mType = static_cast<HBLogRecord::Type>(GetBig16(bytes + 14));
  std::memcpy(record->mPayload, bytes + HBLogRecord::kHeadSize, length);
  mReadPosition += HBLogRecord::kHeadSize + length;
  ++mNextRecord;
  return record;
}

// The log keeps a copy of each container file, so that it is complete by itself.
bool HBLogFile::CopyRemoteContainerFile(HBLogRecord const& record) {
  unistring folder, path, a, b, copyName;
  if (!record.GetRemoteContainerFileInfo(folder, path, a, b, copyName)) return false;
  UniversalPath source;
  if (!source.SetCommandLineFormat(folder + path + a + b)) return false;
  if (!source.Exists() || mCopyFolder.CreateIfNotExists() != 0) return false;
  File original(source);
  File copy(mCopyFolder.MakeUniversalPath(copyName));
  if (copy.Exists() && copy.Delete() != 0) return false;
  if (original.Open(kPermissionProbe) != 0 || copy.Create() != 0 || copy.Open(kPermissionReadWrite) != 0)
    return false;
  Error error = original.CopyData(copy, kDefaultCopyBufferSize, nullptr);
  error.Set(copy.Close());
  return error == 0;
}

void HBLogFile::Dump() {
  unistring const path = GetPath().GetUserEntryFormat();
  DebugPrint(10) << "=== Start of redo log " << path;
  DebugPrint(10) << "UUID " << GetUUID() << " StartMSN " << mHeader.startMSN << " EndMSN " << mHeader.endMSN
                 << " nrec " << mHeader.recordCount << " flags " << mHeader.flags << " StartUTC "
                 << mHeader.startUTC << " EndUTC " << mHeader.endUTC << " Version " << mHeader.version;
  mNextRecord = 0;
  std::uint32_t count = 0;
  while (std::unique_ptr<HBLogRecord> const record = GetNextLogRecord()) {
    record->Dump();
    ++count;
  }
  if (count != mHeader.recordCount) {
    DebugPrint(10) << "*** Ending record count " << count << " doesn't match header count "
                   << mHeader.recordCount;
  }
  std::int64_t eof = 0;
  if (GetEOF(eof) == 0 && eof != mReadPosition && (count != 0 || eof != kLogHeaderSize)) {
    DebugPrint(10) << "*** Ending position " << mReadPosition << " doesn't match log size " << eof;
  }
  DebugPrint(10) << "=== End of redo log " << path;
}

}  // namespace Velmar
