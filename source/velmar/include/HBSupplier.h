#pragma once

#include <atomic>
#include <cstdint>
#include <span>
#include <string>

#include "HBKey.h"

namespace Velmar {

// Brings what a file's tree does not have yet: one whose nodes are another machine's. Positions ask it for what they miss, and hold
// no lock of the file meanwhile. Any thread may ask.
class VELMAR_EXPORT HBSupplier {
public:
  // How often something has come. Whoever searches in vain tells what it was before.
  std::uint64_t CountArrivals() const noexcept { return mArrivals.load(std::memory_order_acquire); }
  virtual bool Supply(HBAbstractKey const& path,
                      std::uint64_t before) = 0;  // true: it is worth to look again
  // The same for who reads the node whole. Others may change it as fast as it comes: so he gets what has come, in the form of
  // HBPosition::ReadTree, and need not look again.
  enum Found { kNothing, kElsewhere, kHere };
  virtual Found SupplyTree(HBAbstractKey const& path, std::uint64_t before, std::string& nodes) = 0;
  virtual void SupplyBelow(HBAbstractKey const& path) = 0;  // all of it
  // Of a node whose children are rows: so many from one on, or these.
  virtual void SupplyRows(HBAbstractKey const& path, std::uint64_t first, std::size_t most) = 0;
  virtual void SupplyRows(HBAbstractKey const& path, std::span<std::uint64_t const> rows) = 0;
  // Whether what somebody wants to know had better be found out there: not all of the node is here, nor was so much asked of it
  // that it is worth to bring it.
  virtual bool ShouldAsk(HBAbstractKey const& path) = 0;
  // How often that was so since the node has changed.
  virtual std::uint32_t CountQuestions(HBAbstractKey const&) { return 0; }
  virtual std::size_t CountMissing(HBAbstractKey const& path, std::span<std::uint64_t const> rows) = 0;

  // While a thread has one it takes what is there, and nothing comes: who holds the file keeps others from bringing it.
  class VELMAR_EXPORT OnlyLooking {
  public:
    OnlyLooking() noexcept;
    ~OnlyLooking();
    OnlyLooking(OnlyLooking const&) = delete;
    OnlyLooking& operator=(OnlyLooking const&) = delete;
    static bool IsOn() noexcept;  // for this thread
  };

protected:
  ~HBSupplier() = default;
  void CountArrival() noexcept { mArrivals.fetch_add(1, std::memory_order_release); }

private:
  std::atomic<std::uint64_t> mArrivals{0};
};

}  // namespace Velmar
