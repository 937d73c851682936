#pragma once

#include <cstdint>

#include "DBError.h"
#include "support/FixPt.h"

namespace Velmar {

class DBFileUser;

// Hands out the serial numbers of fields. All sessions of a file get different ones.
struct RCSerialize {
  enum Flags : std::uint32_t { kRead = 0, kStore = 1, kAdvance = 2 };
  // kStore makes `value` the next one; kAdvance gives the next one and steps on. 102: no such field; 303: it
  // is being changed.
  static DBError NextSerialValue(DBFileUser& fileUser, HBSerialKey<5> const& table,
                                 HBSerialKey<5> const& field, unistring& value, std::int32_t step,
                                 std::uint32_t flags);
  // The last number in a text grows by the step and keeps its width: INV0099 becomes INV0100.
  static void IncrementSerialNumber(unistring& text, FixPt const& step, Locale const& locale);
};

}  // namespace Velmar
