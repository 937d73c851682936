#pragma once

#include <cstddef>

// Places in the header of a database file, which HBFileHeader.cpp describes.
namespace Velmar::HBFileHeader {

constexpr std::size_t kFormatAt = 19;
constexpr std::size_t kBlockSizeAt = 20;
constexpr std::size_t kEncryptionAt = 48;
constexpr std::size_t kCleanCloseAt = 2048;
constexpr std::size_t kSCNAt = 2050;
constexpr std::size_t kOpeningAt = 2058;
constexpr unsigned char kClean = 0xAC;

}  // namespace Velmar::HBFileHeader
