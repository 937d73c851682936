#pragma once

#include <cstdint>
#include <memory>
#include <vector>

#include "support/Directory.h"
#include "support/File.h"

namespace Velmar {

// One change in a redo log. In memory its numbers are in the machine's order.
class VELMAR_EXPORT HBLogRecord {
public:
  enum Type : std::uint16_t {
    kPageImage = 1,
    kContainerStored = 2,
    kContainerDeleted = 3,
    kNewEOF = 4,
  };
  static constexpr std::uint32_t kHeadSize = 16;
  static constexpr std::uint32_t kMostPayload = 4096;

  HBLogRecord() = default;
  HBLogRecord(std::uint64_t lsn, Type type, std::uint32_t length);
  HBLogRecord(std::uint64_t lsn, std::uint32_t page, void const* data, std::uint32_t length);  // a page image
  HBLogRecord(Type type, std::uint32_t page, std::uint64_t lsn);
  // A container file: its database's folder, its path there and two texts of the caller's; the name of the
  // copy that the log keeps is made from the last.
  HBLogRecord(std::uint64_t lsn, unistring const& folder, unistring const& path, unistring const& a,
              unistring const& b, Type type);

  std::uint64_t GetLSN() const noexcept { return mLSN; }
  std::uint32_t GetPage() const noexcept { return mPage; }
  Type GetType() const noexcept { return mType; }
  std::uint16_t GetBuffLength() const noexcept { return mLength; }
  unsigned char const* GetData() const noexcept { return mPayload; }
  bool GetRemoteContainerFileInfo(unistring& folder, unistring& path, unistring& a, unistring& b,
                                  unistring& copyName) const;
  void Dump() const;

private:
  friend class HBLogFile;
  bool SetStringsFromBuffer(std::vector<unistring> const& texts);
  bool GetStringsFromBuffer(unistring* texts, std::size_t count) const;

  std::uint64_t mLSN = 0;
  std::uint32_t mPage = 0;
  std::uint16_t mLength = 0;
  Type mType = kPageImage;
  unsigned char mPayload[kMostPayload] = {};
};

// The redo log of one database file: every page it wrote, every change of its length and of its remote
// container files, so that a copy of an earlier state can be brought forward: HBFile::ApplyRedoLog takes the records, but
// HBFile::SetPagedEOF the lengths. The log must have begun before the copy was made: else closing that may have moved pages. That of an
// encrypted database fits copies with the same keys, as DBFile::Copy makes them without `newSalt`; others answer 824 and stay as they
// are. A copy that is to follow several logs is told HBFile::DetachFreeListOnClose(false) whenever it was opened: else closing it may
// move pages, which the next log would miss. Several logs are applied in their order and without a gap, which their records don't tell:
// GetStartMSN of each is GetMSN of the one before. One thread at a time; the database file sees to that with its redo-log mutex.
class VELMAR_EXPORT HBLogFile : public File {
public:
  struct LogHeader {
    char uuid[128] = {};
    std::uint64_t endMSN = 0;
    std::uint64_t startMSN = 0;
    std::uint32_t recordCount = 0;
    std::uint32_t flags = 0;
    std::uint64_t startUTC = 0;
    std::uint64_t endUTC = 0;
    std::uint16_t version = 0;
  };

  explicit HBLogFile(UniversalPath const& path);

  Error CreateOpen(unistring const& uuid, std::uint64_t startMSN);
  Error Open(Permission permission);
  Error Close(bool databaseClosed);

  // Keeps a copy of a container file that was stored, unless somebody else keeps the file.
  bool AddNewRecord(std::unique_ptr<HBLogRecord> record, bool keepsFile = true);
  // Whatever happens from now on, those that were added can be read.
  Error KeepRecords();
  // Null at the end, and at damage: then fewer have come than GetLogRecordCount, and a copy may have half of a change.
  std::unique_ptr<HBLogRecord> GetNextLogRecord();
  Error UpdateHeaderToFile();
  Error ReadHeaderFromFile();
  void Dump();

  unistring GetUUID() const;
  LogHeader const& GetLogHeader() const noexcept { return mHeader; }
  std::uint64_t GetMSN() const noexcept { return mHeader.endMSN; }
  std::uint64_t GetStartMSN() const noexcept { return mHeader.startMSN; }
  std::uint64_t GetStartUTC() const noexcept { return mHeader.startUTC; }
  std::uint64_t GetEndUTC() const noexcept { return mHeader.endUTC; }
  bool WasDBClosed() const noexcept { return (mHeader.flags & 1) != 0; }
  std::uint32_t GetLogRecordCount() const noexcept { return mHeader.recordCount; }
  std::uint32_t GetCurrentLogRecord() const noexcept { return mNextRecord; }
  std::int64_t GetCurrentRecordPos() const noexcept { return mReadPosition; }
  Directory const& GetRemoteContainerRedoLogDirectory() const noexcept { return mCopyFolder; }

private:
  bool CopyRemoteContainerFile(HBLogRecord const& record);
  bool WriteFullBlocks();
  Error WriteBuffer();

  LogHeader mHeader;
  std::uint32_t mNextRecord = 0;
  Directory mCopyFolder;
  std::int64_t mReadPosition = 0;
  std::vector<unsigned char> mBuffer;
  std::int64_t mWritePosition = 0;
};

}  // namespace Velmar
