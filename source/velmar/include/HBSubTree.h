#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <string_view>

#include "HBPosition.h"

namespace Velmar {

// Everything below a node as a run of bytes, in as many buffers as it takes: how it travels to other
// processes.

// Appends what lies below a position's anchor, from where its walk stands, and leaves the walk at the first
// node that is not written yet. `used` counts the bytes of the buffer in use, `depth` the lists that are
// open: 0 at first, and 0 again with the last node. False when the buffer is full.
[[nodiscard]] VELMAR_EXPORT bool SerializeSubTree(unsigned char* buffer, std::uint32_t& used,
                                                  std::uint32_t capacity, std::int16_t& depth,
                                                  HBPosition& position);

// Makes the nodes from `begin` to `end` of a buffer anew below a position's anchor. `openList` is the key of
// the list in which the next buffer goes on, empty at first. True with the last node. The bytes come from
// outside: those that are no nodes, or lead too deep, set `failed` and end it.
[[nodiscard]] VELMAR_EXPORT bool DeserializeSubTree(unsigned char const* buffer, std::uint32_t begin,
                                                    std::uint32_t end, HBKey<255>& openList,
                                                    HBPosition& position, bool& failed);

// Nodes of one list, each with all that lies below it, in the form in which pages have them and in the order of their keys.
VELMAR_EXPORT void PutTreesInOrder(HBPosition& position, std::string_view trees);
// Nodes that stand in no file yet: in that form or, when they are many, below a place of their own.
struct HBLooseNodes {
  std::string trees;
  std::unique_ptr<HBPosition> place;
};
// Such nodes out of bytes that come from outside. False when these are anything else than a list of them that may lie below a node
// of that path.
[[nodiscard]] VELMAR_EXPORT bool ReadTreesInOrder(std::string_view bytes, HBAbstractKey const& path,
                                                  std::string& trees);

}  // namespace Velmar
