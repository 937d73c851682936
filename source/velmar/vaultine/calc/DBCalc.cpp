#include "DBCalc.h"

#include <atomic>

#include "support/MemoryReserve.h"
#include "vaultine/calc/DBOpcodes.h"

namespace Velmar {

// Long chains of operators are deep trees: nothing here recurses into operands.
DBCalc::~DBCalc() {
  MemoryReserve const reserve;
  std::vector<Ptr> doomed = std::move(mOperands);
  while (!doomed.empty()) {
    Ptr const node = std::move(doomed.back());
    doomed.pop_back();
    if (!node) continue;
    for (Ptr& operand : node->mOperands) doomed.push_back(std::move(operand));
    node->mOperands.clear();
  }
}

DBCalc::Ptr DBCalc::DeepCopy() const {
  Ptr copy = std::make_unique<DBCalc>(mOpcode, mContent);
  std::vector<std::pair<DBCalc const*, DBCalc*>> open{{this, copy.get()}};
  while (!open.empty()) {
    auto const [from, to] = open.back();
    open.pop_back();
    for (Ptr const& operand : from->mOperands) {
      to->Add(operand ? std::make_unique<DBCalc>(operand->mOpcode, operand->mContent) : nullptr);
      if (operand) open.emplace_back(operand.get(), to->mOperands.back().get());
    }
  }
  return copy;
}

VELMAR_EXPORT bool operator==(DBCalc const& a, DBCalc const& b) {
  std::vector<std::pair<DBCalc const*, DBCalc const*>> open{{&a, &b}};
  while (!open.empty()) {
    auto const [left, right] = open.back();
    open.pop_back();
    if (!left || !right) {
      if (left != right) return false;
      continue;
    }
    if (left->mOpcode != right->mOpcode || left->mContent != right->mContent ||
        left->mOperands.size() != right->mOperands.size())
      return false;
    for (std::size_t i = 0; i < left->mOperands.size(); ++i)
      open.emplace_back(left->mOperands[i].get(), right->mOperands[i].get());
  }
  return true;
}

bool DBCalc::ForEach(std::function<bool(DBCalc const&)> const& visit) const {
  std::vector<DBCalc const*> open{this};
  while (!open.empty()) {
    DBCalc const* const node = open.back();
    open.pop_back();
    if (!visit(*node)) return false;
    for (auto operand = node->mOperands.rbegin(); operand != node->mOperands.rend(); ++operand) {
      if (*operand) open.push_back(operand->get());
    }
  }
  return true;
}

void DBCalc::GetAllFields(DBUniqueFieldSpecList& fields) const {
  fields = DBUniqueFieldSpecList();
  ForEach([&](DBCalc const& node) {
    if (node.mOpcode == kDBFieldOp || node.mOpcode == kDBFieldRefOp)
      fields.Add(node.Get<FieldReference>().field);
    return true;
  });
}

void DBCalc::Optimize() {
  enum Position { kInside, kLast, kAsField };
  constexpr std::uint16_t kNPVOp = 141;
  std::vector<std::pair<DBCalc*, Position>> open{{this, kLast}};
  while (!open.empty()) {
    DBCalc* const node = open.back().first;
    Position const position = open.back().second;
    open.pop_back();
    auto const visit = [&](std::size_t begin, std::size_t end, Position where) {
      for (std::size_t i = begin; i < std::min(end, node->mOperands.size()); ++i) {
        if (node->mOperands[i]) open.emplace_back(node->mOperands[i].get(), where);
      }
    };
    std::size_t const size = node->mOperands.size();
    switch (node->mOpcode) {
      case kDBFieldOp:
        if (position == kAsField) node->mOpcode = kDBFieldRefOp;
        break;
      case kDBFncCallOp:
        if (position == kLast) node->mOpcode = kDBTailCallOp;
        visit(0, size, kInside);
        break;
      case kEvaluateOp:
      case kGetFieldOp:
        node->mContent = static_cast<std::uint16_t>(position == kAsField);
        visit(0, size, kInside);
        break;
      case kIfOp:
      case kChooseOp:
        visit(0, 1, kInside);
        visit(1, size, position);
        break;
      case kCaseOp:
        for (std::size_t i = 0; i < size; ++i) visit(i, i + 1, i % 2 ? position : kInside);
        break;
      case kLetOp:
      case kWhileOp:
        visit(0, size - 1, kInside);
        visit(size - 1, size, position);
        break;
      case kDBPluginOp:
        break;
      case kGetSummaryOp:
        visit(0, size, kAsField);
        break;
      case kExtendOp:
      case kLastOp:
      case kGetRepetitionOp:
      case kGetNthRecordOp:
      case kNPVOp:
      case kLookupOp:
      case kLookupNextOp:
        visit(0, 1, kAsField);
        visit(1, size, kInside);
        break;
      default:
        visit(0, size, DBOpcodes::IsAggregate(node->mOpcode) ? kAsField : kInside);
        break;
    }
  }
}

unistring DBCalc::GetEnglishNameOfDBOpcode(std::uint16_t opcode) {
  DBFunctionInfo const* const function = DBOpcodes::FindFunction(opcode);
  char const* name = function ? function->name : DBOpcodes::GetSelectorName(opcode);
  if (!*name) name = DBOpcodes::GetTokenName(opcode);
  return unistring::FromASCII(*name ? std::string(name) : std::to_string(opcode));
}

// --- Random numbers ----------------------------------------------------------------------------------------

namespace {

constexpr std::uint64_t kMultiplier = 0x045C1E2FF69EA0FD;
constexpr std::uint64_t kIncrement = 0x701BAA6FB9843512;
std::atomic<std::uint64_t> gRandomState{0};

}  // namespace

double DBCalc::DrawRandom() noexcept {
  std::uint64_t state = gRandomState.load(std::memory_order_relaxed);
  std::uint64_t first;
  std::uint64_t next;
  do {
    first = state * kMultiplier;
    next = first * kMultiplier + kIncrement;
  } while (!gRandomState.compare_exchange_weak(state, next, std::memory_order_relaxed));
  std::uint64_t const bits = ((first + 823543) >> 32 << 32 | next >> 32) & ((std::uint64_t{1} << 53) - 1);
  return static_cast<double>(bits) * 0x1p-53;
}

void DBCalc::SetRandSeed(std::int64_t seed) noexcept {
  gRandomState = static_cast<std::uint64_t>(seed) * kMultiplier * kMultiplier + kIncrement;
}

std::uint64_t GetRandSeed() noexcept { return gRandomState; }

}  // namespace Velmar
