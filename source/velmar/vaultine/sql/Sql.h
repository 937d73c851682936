#pragma once

#include <cstdint>

namespace VQL {

// Lets formulas ask in SQL. The engine's controller does this when it starts.
void InstallSql();

// Bytes for one statement, or for its result. The system would end the application for too much.
std::uint64_t GetMostMemory();

}  // namespace VQL
