#pragma once

#include <cstddef>
#include <cstdint>

#include "HBPosition.h"

namespace Velmar {

// Reads what lies below one anchor in many nodes of the same length, whose keys are the numbers from 1 on, from page to page:
// a long value. From the piece with this number on it fills the room with whole pieces, as they are at one moment. The last
// one may be shorter. A length of 0 becomes that of the first. Answers how many bytes there are; none when a piece is missing.
std::size_t ReadPieces(HBPosition& pieces, std::uint64_t first, std::uint32_t& length, char* to,
                       std::size_t room);

}  // namespace Velmar
