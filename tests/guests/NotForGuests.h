#pragma once

#include <cstdlib>

#include "gtest/gtest.h"

// Whether other sessions are guests of the one that opens a file first; see GuestsOfOneself.cpp.
inline bool AreGuests() { return std::getenv("VELMAR_AS_GUEST") != nullptr; }

// For tests in which another session does what only sessions of the host can do.
#define NOT_FOR_GUESTS(reason) \
  if (AreGuests()) GTEST_SKIP() << reason
