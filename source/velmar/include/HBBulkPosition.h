#pragma once

#include <memory>

#include "HBPosition.h"

namespace Velmar {

// Reads many values below one position quickly: takes the file's lock once and keeps the page in hand.
// Nothing else may use the position between Grab and Release, and other threads wait for the file.
class VELMAR_EXPORT HBBulkPosition {
public:
  HBBulkPosition() noexcept;
  ~HBBulkPosition();
  HBBulkPosition(HBBulkPosition const&) = delete;
  HBBulkPosition& operator=(HBBulkPosition const&) = delete;

  bool Grab(HBPosition& position);
  void Release();

  // A missing key leaves the walk in its gap, so that GetNext gives the first key after it.
  HBPosition::NodeState Get(HBAbstractKey const& key, BlobProxy& value);
  HBPosition::NodeState Get(HBAbstractKey const& key, void* buffer, std::uint32_t& length,
                            std::uint32_t capacity);
  HBPosition::NodeState GetNext(HBAbstractKey& key, BlobProxy& value);
  HBPosition::NodeState GetNext(HBAbstractKey& key, void* buffer, std::uint32_t& length,
                                std::uint32_t capacity);
  HBPosition::NodeState GetNext(HBAbstractKey& key);

private:
  struct Grip;
  std::unique_ptr<Grip> mGrip;
};

}  // namespace Velmar
