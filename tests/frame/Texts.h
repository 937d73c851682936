#pragma once

#include <gtest/gtest.h>

#include "DBResource.h"
#include "vaultine/storage/HBEngine.h"

namespace Velmar {

// Tests with the texts that the build made.
class TextsTest : public ::testing::Test {
protected:
  void SetUp() override {
    HBEngine::Startup(true, 0, nullptr, false, false);
    ASSERT_TRUE(DBResource::OpenResource());
  }
  void TearDown() override {
    EXPECT_TRUE(DBResource::CloseResource());
    HBEngine::Shutdown();
  }
};

}  // namespace Velmar
