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

}  // namespace
}  // namespace Velmar
