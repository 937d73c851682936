#pragma once

#include <cstdint>
#include <string>

#include "support/File.h"
#include "vaultine/tranlog/HBTranLogRecord.h"

namespace Velmar {

enum class HBTranLogFileStatus { kOpened = 1, kNotFound = 2, kFailed = 3, kInconsistent = 4 };

// One file of the transaction log. It has its full length from the beginning, and is used again and again, each
// time under a higher generation. What was put into it is in the log once Harden has answered 0: all of that,
// or after a kill or a power cut nothing of it. One thread at a time.
class HBTranLogFile : public File {
public:
  static constexpr std::uint32_t kMostSegment = 1 << 20;

  HBTranLogFile(UniversalPath const& path, std::uint64_t size);

  HBTranLogFileStatus OpenLog(bool create);
  // What another process has left, or still writes, whatever its size. One that it had just made is empty. Changes nothing.
  HBTranLogFileStatus OpenToRead();
  Error CloseLog();  // with the mark of a clean close

  // Else nobody finds what is written there: its folder may be gone, or somebody rotates logs.
  bool IsInPlace() const;

  // Empties the file and begins anew.
  Error Use(std::uint32_t generation);
  // Gives the record its place. False when the file has no room for it.
  [[nodiscard]] bool Put(HBTranLogRecord& record);
  Error Harden(bool syncs = true);  // one sync for all that was put since the last one

  // The record behind the given one, or the first when that has no place yet. False at the end of the log, and
  // where it is damaged.
  bool Scan(HBTranLogRecord& record);
  bool IsDamaged() const noexcept { return mIsDamaged; }

  bool IsEmpty() const noexcept { return mHead >= mTail; }
  bool IsCleanClosed() const noexcept { return mCleanClosed; }
  std::uint32_t GetGenID() const noexcept { return mTail.GetGeneration(); }
  // For so many bytes of packed records there is surely room.
  std::uint64_t GetRoom() const noexcept;
  std::uint64_t GetUsed() const noexcept { return mSegment + mPending.size(); }
  Error const& GetError() const noexcept { return mError; }

private:
  struct Ends {
    TLPosition tail;  // where the next record would stand
    TLPosition last;  // where the last one stands
  };

  bool ReadEnds();
  Error WriteHeader(bool closed);
  bool ReadHeader();
  bool IsUnwritten();
  bool IsUsedAnew() const;
  void WriteSegment();
  bool LoadSegment(std::uint32_t segment);
  bool DropTornEnd();
  bool UnpackAt(HBTranLogRecord& record, std::uint32_t offset) const;

  std::uint64_t mFileSize;
  bool mCleanClosed = false;
  bool mIsDamaged = false;
  Error mError;  // the first, since the file was last used anew

  TLPosition mHead;
  TLPosition mTail;
  TLPosition mLast;
  std::uint32_t mRecordCount = 0;

  std::string mPending;        // packed records of the segment to come,
  std::uint32_t mSegment = 0;  // which begins here
  std::uint32_t mCheckedFrom = 0;
  std::uint64_t mCheckSum = 0;  // of all segments since the last sync
  Ends mHardened;               // as they were then

  std::string mLoaded;  // data of the segment that was read last
  std::uint32_t mLoadedAt = 0;
  std::uint32_t mLoadedLength = 0;
};

}  // namespace Velmar
