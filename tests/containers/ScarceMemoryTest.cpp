#include <optional>
#include <utility>

#include "../support/RefusedMemory.h"
#include "Album.h"

#ifndef VELMAR_SANITIZED

namespace {
thread_local bool tIsNext = false;  // a request that finds none
}

bool IsMemoryRefused() noexcept { return std::exchange(tIsNext, false); }

namespace Velmar {
namespace {

// Values go as they leave their scope, where nobody could hear of it.
TEST_F(Album, PicturesThatNoRecordHasGoWithoutMemory) {
  HBSerialKey<9> const row = AddPicture(u"Inside", "a");
  std::optional<DBData> value(std::in_place);
  ASSERT_EQ(GetValue(DBRecordCursor(*file, orders, row), u"Inside", *value), 0);
  Delete(row);
  tIsNext = true;
  value.reset();
  EXPECT_FALSE(std::exchange(tIsNext, false));
  EXPECT_EQ(GetCounts(), "");
}

}  // namespace
}  // namespace Velmar

#endif
