#include "support/MemoryReserve.h"

#include <gtest/gtest.h>

#include <new>

namespace Velmar {
namespace {

std::new_handler sAsked = nullptr;

// An application's own handler stays while the engine is started anew.
TEST(MemoryReserveTest, AsksNobodyWhoAsksIt) {
  MemoryReserve::Install();
  sAsked = std::set_new_handler([] { sAsked(); });
  MemoryReserve::Remove();
  MemoryReserve::Install();
  EXPECT_THROW(std::get_new_handler()(), std::bad_alloc);
  std::set_new_handler(sAsked);
  MemoryReserve::Remove();
}

// Other threads may have taken all of it, and give it back when they can't go on.
TEST(MemoryReserveTest, WaitsForOthersWhenItIsEmpty) {
  constexpr int kMoreThanThereIs = 20;
  MemoryReserve::Install();
  {
    MemoryReserve const reserve;
    for (int i = 0; i < kMoreThanThereIs; ++i) EXPECT_NO_THROW(std::get_new_handler()());
  }
  EXPECT_THROW(std::get_new_handler()(), std::bad_alloc);
  MemoryReserve::Remove();
}

}  // namespace
}  // namespace Velmar
