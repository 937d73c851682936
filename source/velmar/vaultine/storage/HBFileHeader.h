#pragma once

#include <cstddef>
#include <cstdint>
#include <cstring>

#include "HBEncryptionInfo.h"
#include "support/File.h"

// Places in the header of a database file, which HBFileHeader.cpp describes.
namespace Velmar::HBFileHeader {

constexpr std::size_t kFormatAt = 19;
constexpr std::size_t kBlockSizeAt = 20;
constexpr std::size_t kEncryptionAt = 48;
constexpr std::size_t kCleanCloseAt = 2048;
constexpr std::size_t kNeedsJournalAt = 2049;
constexpr std::size_t kSCNAt = 2050;
constexpr std::size_t kOpeningAt = 2058;
constexpr unsigned char kClean = 0xAC;
constexpr unsigned char kNeedsJournal = 0x4A;
constexpr unsigned char kUnfinished = 0x55;  // in the same place
constexpr unsigned char kLacksFlush = 0x46;  // as well

// Whether pages follow a header that is damaged, and how they are encrypted.
bool HasPagesBehind(File const& file, EncryptionInfoRec& encryption);
bool LacksPages(File const& file, bool isInUse);

}  // namespace Velmar::HBFileHeader

namespace Velmar {

inline bool ReadWhole(File const& file, void* buffer, std::uint32_t size, std::int64_t offset) {
  std::uint32_t count = 0;
  return file.Read(buffer, size, offset, count) == 0 && count == size;
}

// Whether a copy of the file would be no whole database: after a kill a part of it may lie in the files beside it, and while it is in use
// a log may have its last commits.
inline bool HBFileHeader::LacksPages(File const& file, bool isInUse) {
  char start[kFormatAt + 1];
  char marks[2];
  return ReadWhole(file, start, sizeof start, 0) && std::memcmp(start + 15, "HBAM", 4) == 0 &&
         (start[kFormatAt] == '7' || start[kFormatAt] == 'e') &&
         ReadWhole(file, marks, sizeof marks, kCleanCloseAt) && marks[0] == 0 && (!isInUse || marks[1] != 0);
}

}  // namespace Velmar
