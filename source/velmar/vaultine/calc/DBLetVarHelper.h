#pragma once

#include <cstdint>
#include <vector>

#include "support/Unistring.h"

namespace Velmar {

// Knows which variables of Let and While can be named at a place in a formula, from the tokens before it.
class DBLetVarHelper {
public:
  // Those of a function's parameters are there from the start.
  explicit DBLetVarHelper(std::vector<unistring> const& parameters = {}) : mVariables(parameters) {}

  void ProcessToken(std::uint16_t opcode, unistring const& name = {});  // its name, when it is a symbol
  bool IsDeclaring() const noexcept;  // whether the next word names a variable
  std::vector<unistring>& GetVariables() noexcept { return mVariables; }
  bool IsLetLocalVar(unistring const& name) const { return Find(mVariables, name) >= 0; }

  // The innermost variable of this name, or -1. Like names of fields, "e" and "é" are different ones, and "e"
  // and "E" are not.
  static int Find(std::vector<unistring> const& variables, unistring const& name);

private:
  // What an opening bracket began.
  struct Level {
    std::uint16_t form = 0;  // Let or While, or 0 for all others
    bool isList = false;     // of its definitions
    std::uint16_t argument = 0;
    std::size_t variables = 0;  // before it
    unistring declared;         // its value comes first
  };
  bool HasDefinitions(Level const& level) const noexcept;

  std::vector<Level> mLevels;
  std::vector<unistring> mVariables;
  std::uint16_t mPrevious = 0;
};

}  // namespace Velmar
