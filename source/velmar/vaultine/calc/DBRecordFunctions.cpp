#include "vaultine/calc/DBRecordFunctions.h"

namespace Velmar {

namespace {

template <std::uint16_t opcode>
DBError Solve(DBArguments const& a) {
  return DBRecordFunctions::sSolver ? DBRecordFunctions::sSolver(opcode, a) : DBError(kErrorNotPossible);
}

constexpr DBFunctionInfo kRecordFunctions[] = {
    {127, "Average", kVarArgs, Solve<127>, {1, 0}},  {128, "Count", kVarArgs, Solve<128>, {1, 0}},
    {129, "Max", kVarArgs, Solve<129>, {1, 0}},      {130, "Min", kVarArgs, Solve<130>, {1, 0}},
    {131, "StDev", kVarArgs, Solve<131>, {1, 0}},    {132, "StDevP", kVarArgs, Solve<132>, {1, 0}},
    {133, "Sum", kVarArgs, Solve<133>, {1, 0}},      {134, "GetSummary", kFieldAndArg, Solve<134>},
    {135, "List", kVarArgs, Solve<135>, {1, 0}},     {138, "Last", kOneField, Solve<138>},
    {139, "GetNthRecord", kFieldAndArg, Solve<139>}, {141, "NPV", kFieldAndArg, Solve<141>},
    {160, "Variance", kVarArgs, Solve<160>, {1, 0}}, {161, "VarianceP", kVarArgs, Solve<161>, {1, 0}},
    {224, "Lookup", kVarArgs, Solve<224>, {1, 2}},   {225, "LookupNext", kVarArgs, Solve<225>, {2, 2}},
};

}  // namespace

std::span<DBFunctionInfo const> const gRecordFunctions = kRecordFunctions;

}  // namespace Velmar
