#pragma once

#include <atomic>
#include <cstddef>
#include <cstdint>
#include <cstring>

#include "HBEncryptionInfo.h"
#include "support/File.h"
#include "vaultine/storage/BigEndian.h"

// Places in the header of a database file, which HBFileHeader.cpp describes.
namespace Velmar::HBFileHeader {

constexpr std::size_t kFormatAt = 19;
constexpr std::size_t kBlockSizeAt = 20;
constexpr std::size_t kEncryptionAt = 48;
constexpr std::size_t kCleanCloseAt = 2048;
constexpr std::size_t kNeedsJournalAt = 2049;
constexpr std::size_t kSCNAt = 2050;
constexpr std::size_t kOpeningAt = 2058;
constexpr std::size_t kNumberAt = 2066;
constexpr unsigned char kClean = 0xAC;
constexpr unsigned char kNeedsJournal = 0x4A;
constexpr unsigned char kUnfinished = 0x55;  // in the same place
constexpr unsigned char kLacksFlush = 0x46;  // as well

// Whether pages follow a header that is damaged, and how they are encrypted.
bool HasPagesBehind(File const& file, EncryptionInfoRec& encryption);
char ReadFormat(File const& file);  // 0 for what is no database
bool LacksPages(File const& file, bool isInUse);
// Whether what was committed in a pause lies beside a file that looks closed. The engine sets it, for those who know no journals.
inline std::atomic<bool (*)(File const& file, bool isInUse)> sLacksRest{nullptr};
bool IsCut(File const& file);

}  // namespace Velmar::HBFileHeader

namespace Velmar {

// Much is told by a few bytes: by a fault that passes a file must not lose what they lead to.
inline Error ReadTwice(File const& file, void* buffer, std::uint32_t size, std::int64_t offset) {
  std::uint32_t count = 0;
  Error const error = file.Read(buffer, size, offset, count);
  return error == 0 || error == kErrorEndOfFile ? error : file.Read(buffer, size, offset, count);
}
inline bool ReadWhole(File const& file, void* buffer, std::uint32_t size, std::int64_t offset) {
  return ReadTwice(file, buffer, size, offset) == 0;
}

inline char HBFileHeader::ReadFormat(File const& file) {
  char start[kFormatAt + 1];
  bool const isDatabase = ReadWhole(file, start, sizeof start, 0) &&
                          std::memcmp(start + 15, "HBAM", 4) == 0 &&
                          (start[kFormatAt] == '7' || start[kFormatAt] == 'e');
  return isDatabase ? start[kFormatAt] : '\0';
}

// Whether a copy of the file would be no whole database: after a kill a part of it may lie in the files
// beside it, and while it is in use a log may have its last commits.
inline bool HBFileHeader::LacksPages(File const& file, bool isInUse) {
  char marks[2];
  if (ReadFormat(file) == 0 || !ReadWhole(file, marks, sizeof marks, kCleanCloseAt)) return false;
  if (marks[0] == 0) return !isInUse || marks[1] != 0;
  auto const lacksRest = sLacksRest.load();
  return lacksRest && lacksRest(file, isInUse);
}

// Whether the end of a database is missing. Its first page tells which one is the last; that of an encrypted
// one can't be read.
inline bool HBFileHeader::IsCut(File const& file) {
  constexpr std::int64_t kBlock = 4096;
  std::int64_t size = 0;
  unsigned char last[4];
  char const format = ReadFormat(file);
  if (format == 0 || file.GetEOF(size) != 0) return false;
  return size % kBlock != 0 || !ReadWhole(file, last, sizeof last, kBlock + 8) ||
         (format == '7' && GetBig32(last) >= size / kBlock);
}

}  // namespace Velmar
