#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "HBPosition.h"

namespace Velmar {

// Bytes for which there is no room in memory, in a temporary file. They are written from the first to the last, and read from
// any place. They go with the object.
class DBTempBytes {
public:
  explicit DBTempBytes(HBFile* file) : mNode(file) {}

  void Append(std::string_view bytes);
  std::uint64_t GetSize() const noexcept { return mNodes * kNodeSize + mTail.size(); }
  // Appends so many from a place on, or those that there are. False when one is missing there: the file is closed.
  bool Read(std::uint64_t begin, std::size_t count, std::string& bytes);

private:
  static constexpr std::size_t kNodeSize = 1000;
  HBTempPosition mNode;
  std::uint64_t mNodes = 0;
  std::string mTail;  // which fills no node yet
};

}  // namespace Velmar
