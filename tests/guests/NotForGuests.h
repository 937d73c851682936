#pragma once

#include <cstdlib>

#include "gtest/gtest.h"

// For tests in which another session does what only sessions of the host can do.
#define NOT_FOR_GUESTS(reason) \
  if (std::getenv("VELMAR_AS_GUEST")) GTEST_SKIP() << reason
