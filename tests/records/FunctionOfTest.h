/*
 * Registers a function for formulas as long as an object of this type lives, and has each call run
 * sWork and return sError; sWork has to be set before a formula is calculated, as calling an empty
 * std::function throws.
 */
#pragma once

#include <gtest/gtest.h>

#include <functional>

#include "DBExternalFunctions.h"

namespace Velmar {

// Formulas can call it: Meanwhile is 1, and does some work.
struct FunctionOfTest {
  FunctionOfTest() {
    EXPECT_EQ(
        DBExternalFunctions::RegisterExternalFunction(kId, 1, u"Meanwhile", u"Meanwhile", {}, 0, 0, 0, Run),
        0);
  }
  ~FunctionOfTest() {
    DBExternalFunctions::UnRegisterExternalFunction(kId, 1);
    sWork = nullptr;
    sError = 0;
  }
  static short Run(short, DBExpressionEnv const&, DBDataVect const&, DBData& result) {
    sWork();
    result.SetAsNumber(FixPt(1));
    return sError;
  }
  inline static std::function<void()> sWork;
  inline static short sError = 0;
  QuadChar const kId{"Test"};
};

}  // namespace Velmar
