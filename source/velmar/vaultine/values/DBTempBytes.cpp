#include "vaultine/values/DBTempBytes.h"

#include <algorithm>

namespace Velmar {

void DBTempBytes::Append(std::string_view bytes) {
  mTail += bytes;
  std::size_t written = 0;
  for (; mTail.size() - written >= kNodeSize; written += kNodeSize)
    mNode.Put(HBSerialKey<9>(++mNodes), mTail.data() + written, kNodeSize);
  if (written != 0) mTail.erase(0, written);
}

bool DBTempBytes::Read(std::uint64_t begin, std::size_t count, std::string& bytes) {
  std::uint64_t const end = std::min(begin + count, GetSize());
  std::uint64_t const stored = mNodes * kNodeSize;
  HBKey<255> name;
  for (bool isFirst = true; begin < std::min(end, stored); isFirst = false) {
    char node[kNodeSize];
    std::uint32_t size = 0;
    if (isFirst) name = HBSerialKey<9>(begin / kNodeSize + 1);
    HBPosition::NodeState const state =
        isFirst ? mNode.Get(name, node, size, sizeof node) : mNode.GetNext(name, node, size, sizeof node);
    if (state == HBPosition::kNoNode || size != kNodeSize) return false;
    std::size_t const skipped = begin % kNodeSize;
    std::size_t const taken = std::min<std::size_t>(kNodeSize - skipped, end - begin);
    bytes.append(node + skipped, taken);
    begin += taken;
  }
  if (begin < end) bytes.append(mTail, begin - stored, end - begin);
  return true;
}

}  // namespace Velmar
