#pragma once

#include <cstdint>
#include <deque>
#include <string>
#include <utility>

#include "DBDataArg.h"
#include "DBFieldSpec.h"
#include "vaultine/calc/DBFieldSources.h"

namespace Velmar {

class DBCursor;
struct DBArguments;

// Gives formulas their functions over several records, as a part of InstallCursors.
void InstallRecordFunctions();

// While a thread asks one formula about each of the records that are related to one: what it makes of all of them, such as their latest
// date, is the same every time.
class TotalsOfAll {
public:
  explicit TotalsOfAll(DBCursor const& parent) noexcept
      : mParent(parent), mOuter(std::exchange(sCurrent, this)) {}
  ~TotalsOfAll() { sCurrent = mOuter; }
  TotalsOfAll(TotalsOfAll const&) = delete;
  TotalsOfAll& operator=(TotalsOfAll const&) = delete;

  struct Total {
    std::uint16_t opcode;
    int precision;
    DBFieldSpec field;
    DBFieldSources sources;
    bool readsVariables;
    std::string variables{};
    DBDataArg value{};
    bool isKnown = false;
  };
  static Total* Find(std::uint16_t opcode, DBArguments const& a);  // null: it may be another one next time

private:
  DBCursor const& mParent;
  TotalsOfAll* const mOuter;
  std::deque<Total> mTotals;
  static inline constinit thread_local TotalsOfAll* sCurrent = nullptr;
};

}  // namespace Velmar
