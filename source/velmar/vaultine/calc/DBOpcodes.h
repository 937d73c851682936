#pragma once

#include <cstdint>
#include <vector>

#include "vaultine/calc/DBBuiltins.h"

namespace Velmar {

// The functions, constants and word operators of formulas, and what is known about every other opcode.
struct DBOpcodes {
  // Sum, Average and the like: of several values, or of one field over many records.
  static constexpr bool IsAggregate(std::uint16_t opcode) noexcept {
    return (opcode >= 127 && opcode <= 133) || opcode == 135 || opcode == 160 || opcode == 161;
  }
  // Those of a folder above this one, once, before anybody asks for a function.
  static void Add(std::span<DBFunctionInfo const> functions);
  // The code of one that is known here, from a floor above; until then it answers 5.
  static void Install(std::uint16_t opcode, DBBuiltin function);
  static std::vector<DBFunctionInfo> const& GetAll();                        // operators too
  static DBFunctionInfo const* Find(std::uint16_t opcode) noexcept;          // null: it is none of them
  static DBFunctionInfo const* FindFunction(std::uint16_t opcode) noexcept;  // null for signs, too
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
