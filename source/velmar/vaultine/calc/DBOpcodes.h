#pragma once

#include <cstdint>
#include <span>

namespace Velmar {

// How many operands a function takes; field-like ones name fields, or give something that may be one.
enum DBCalcNArgs : std::uint8_t {
  kNoArgs = 0,
  kOneArg = 1,
  kOneField = 2,
  kTwoArgs = 3,
  kFieldAndArg = 4,
  kThreeArgs = 5,
  kFourArgs = 6,
  kVarArgs = 7,
  kSpecialForm = 8,
  kNotCallable = 9,
};

struct DBFunctionInfo {
  std::uint16_t opcode;
  char const* name;  // English; formulas may always use it
  std::uint8_t kind;
  std::uint16_t minArgs;
  std::uint16_t maxArgs;  // 0: no limit
};

// The functions, constants and word operators of formulas, and what is known about every other opcode.
struct DBOpcodes {
  // Sum, Average and the like: of several values, or of one field over many records.
  static constexpr bool IsAggregate(std::uint16_t opcode) noexcept {
    return (opcode >= 127 && opcode <= 133) || opcode == 135 || opcode == 160 || opcode == 161;
  }
  static std::span<DBFunctionInfo const> GetFunctions() noexcept;  // by opcode
  static DBFunctionInfo const* FindFunction(std::uint16_t opcode) noexcept;
  static DBCalcNArgs GetNumberOfArgs(std::uint16_t opcode) noexcept;
  static int Arity(DBCalcNArgs kind) noexcept;  // -1: not fixed
  static char const* GetSelectorName(std::uint16_t selector) noexcept;
  static char const* GetTokenName(std::uint16_t opcode) noexcept;
  static constexpr std::uint16_t kFirstSelector = 1001;
  static constexpr std::uint16_t kLastSelector = 1125;
  // Where its texts are in the resource database.
  static void GetResource(std::uint16_t opcode, std::uint32_t& resource, std::uint32_t& index) noexcept;
};

}  // namespace Velmar
