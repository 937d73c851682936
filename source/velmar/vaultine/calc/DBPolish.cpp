#include <algorithm>

#include "DBCalc.h"
#include "vaultine/calc/DBOpcodes.h"

namespace Velmar {

// The stored form of a formula: each node is its opcode, what it holds and then its operands. Numbers are
// big-endian, counts have 2 bytes, keys begin with the byte of their length. Opcodes from 1000 on take two
// bytes: 9B for the selectors of Get, F8 to FE for the later groups. For example Abs(-2) is 2D 2C 10 and the
// number 2.
//
// Arguments of variable number stand last first behind their count, so do those of custom functions. What is
// missing is the byte 00. All other forms are in WriteAsPolish.

namespace {

constexpr std::uint16_t kOpcodeGroups[] = {2000, 2300, 2900, 3200, 3500, 3800, 4100};
constexpr unsigned char kFirstEscape = 0xF8;

void PutCount(SwapOStream& stream, std::size_t count) { stream.Put(static_cast<std::uint16_t>(count)); }

bool HasReversedArguments(std::uint16_t opcode) {
  return opcode == DBCalc::kDBListOp || opcode == DBCalc::kDBFncCallOp || opcode == DBCalc::kDBTailCallOp ||
         opcode == DBCalc::kDBPluginOp || opcode == DBCalc::kSetPrecisionOp ||
         opcode == DBCalc::kSetRecursionOp || DBOpcodes::GetNumberOfArgs(opcode) == kVarArgs;
}

}  // namespace

void DBCalc::WriteOpcode(SwapOStream& stream, std::uint16_t opcode) {
  for (int i = static_cast<int>(std::size(kOpcodeGroups)) - 1; i >= 0; --i) {
    if (opcode < kOpcodeGroups[i] || opcode > kOpcodeGroups[i] + 255) continue;
    stream.Put(static_cast<std::uint8_t>(kFirstEscape + i))
        .Put(static_cast<std::uint8_t>(opcode - kOpcodeGroups[i]));
    return;
  }
  if (opcode >= kFirstSelector) stream.Put(static_cast<std::uint8_t>(kGetOp));
  stream.Put(static_cast<std::uint8_t>(opcode >= kFirstSelector ? opcode - kFirstSelector : opcode));
}

std::uint16_t DBCalc::ReadOpcode(SwapIStream& stream) {
  std::uint8_t const byte = stream.GetByte();
  if (stream.HasFailed()) return kDBEofOp;
  return byte < kFirstEscape || byte == 0xFF
             ? byte
             : static_cast<std::uint16_t>(kOpcodeGroups[byte - kFirstEscape] + stream.GetByte());
}

// --- Writing -----------------------------------------------------------------------------------------------

void DBCalc::WriteContent(SwapOStream& stream) const {
  switch (mOpcode) {
    case kDBSymbolOp:
      stream.Put(TextBuffer(Get<Symbol>().name)).Put(static_cast<std::uint8_t>(Get<Symbol>().isBracketed));
      break;
    case kDBNumData:
    case kDBBoolData:
      Get<Number>().value.WriteAsPolish(stream);
      break;
    case kDBStringData: {
      // A line break typed within the quotes is only there for the eye.
      unistring text = Get<unistring>();
      std::replace(text.begin(), text.end(), u'\uE004', u' ');
      stream.Put(TextBuffer(text));
      break;
    }
    case kDBKeyData:
      stream.PutKey(Get<HBSerialKey<5>>().GetKeyString());
      break;
    case kDBPluginOpData: {
      std::uint32_t const plugin = Get<DBPluginOpcode>().plugin.GetValue();
      stream.PutBytes(&plugin, sizeof plugin).Put(Get<DBPluginOpcode>().function);
      break;
    }
    case kDBFieldOp:
    case kDBFieldRefOp: {
      auto const& [field, format] = Get<FieldReference>();
      stream.Put(format);
      field.Write(stream);
      break;
    }
    case kDBVarOp:
      stream.Put(Get<std::uint16_t>());
      break;
    case kDBScopedVarOp:
      stream.Put(Get<unistring>());
      break;
    case kGetOp:
      stream.Put(static_cast<std::uint8_t>(Get<std::uint16_t>() - kFirstSelector));
      break;
    default:
      break;
  }
}

DBError DBCalc::WriteAsPolish(SwapOStream& stream) const {
  struct Item {
    DBCalc const* node;
    std::size_t count;  // written when there is no node; kMissing stands for an operand
  };
  constexpr std::size_t kMissing = ~std::size_t{0};
  std::vector<Item> open{{this, 0}};
  std::vector<Item> next;
  while (!open.empty()) {
    auto const [node, count] = open.back();
    open.pop_back();
    if (!node) {
      if (count == kMissing) {
        stream.Put(std::uint8_t{0});
      } else {
        PutCount(stream, count);
      }
      continue;
    }
    std::uint16_t const opcode = node->mOpcode;
    std::vector<Ptr> const& operands = node->mOperands;
    std::size_t const size = operands.size();
    if (opcode == kDBDateTimeData || (opcode > kFirstSelector && opcode < kWhileOp))
      return kErrorNoExpression;
    if (opcode != kDBBoolData) {
      WriteOpcode(stream, opcode);
    } else {
      WriteOpcode(stream, kDBNumData);
    }
    switch (opcode) {
      case kDBFncCallOp:
      case kDBTailCallOp:
        PutCount(stream, size);
        stream.Put(static_cast<std::uint8_t>(kDBKeyData)).PutKey(node->Get<HBSerialKey<5>>().GetKeyString());
        break;
      case kDBPluginOp: {
        PutCount(stream, size);
        DBCalc const function(kDBPluginOpData, node->mContent);
        WriteOpcode(stream, kDBPluginOpData);
        function.WriteContent(stream);
        break;
      }
      case kCaseOp:
        PutCount(stream, size / 2);
        break;
      case kChooseOp:
      case kLetOp:
        PutCount(stream, size - 1);
        break;
      case kEvaluateOp:
        PutCount(stream, size);
        [[fallthrough]];
      case kGetFieldOp:
        PutCount(stream,
                 std::holds_alternative<std::uint16_t>(node->mContent) ? node->Get<std::uint16_t>() : 0);
        break;
      case kWhileOp:
        PutCount(stream, node->Get<std::uint16_t>());
        break;
      default:
        if (opcode == kDBListOp || DBOpcodes::GetNumberOfArgs(opcode) == kVarArgs) PutCount(stream, size);
        node->WriteContent(stream);
        break;
    }
    next.clear();
    for (std::size_t i = 0; i < size; ++i) {
      // Behind the condition of a loop comes the number of variables that it changes.
      if (opcode == kWhileOp && i == node->Get<std::uint16_t>() + 1u) next.push_back({nullptr, size - i - 1});
      next.push_back(operands[i] ? Item{operands[i].get(), 0} : Item{nullptr, kMissing});
    }
    if (opcode == kIfOp && size == 2) next.push_back({nullptr, kMissing});
    if (!HasReversedArguments(opcode)) std::reverse(next.begin(), next.end());
    open.insert(open.end(), next.begin(), next.end());
  }
  return stream.HasFailed() ? DBError(kErrorTooDeep) : DBError();
}

// A token of the text keeps how a number was written, and the breaks within a text.
DBError DBCalc::WriteConstant(SwapOStream& stream) const {
  if (mOpcode == kDBNumData || mOpcode == kDBBoolData) {
    stream.Put(static_cast<std::uint8_t>(kDBNumData));
    Get<Number>().value.WriteAsPolish(stream);
    stream.Put(Get<Number>().format);
    return 0;
  }
  if (mOpcode != kDBStringData) return WriteAsPolish(stream);
  stream.Put(static_cast<std::uint8_t>(kDBStringData)).Put(TextBuffer(Get<unistring>()));
  return 0;
}

// --- Reading -----------------------------------------------------------------------------------------------

bool DBCalc::ReadContent(SwapIStream& stream) {
  auto const readKey = [&] {
    unsigned char raw[6] = {};
    bool const isKey = stream.GetKey(raw, sizeof raw) && HBAbstractKey::IsValid(raw);
    return isKey ? HBSerialKey<5>(HBKey<5>(raw)) : HBSerialKey<5>(KUnknown);
  };
  auto const readText = [&] {
    unistring text;
    stream.Get(text);
    return text;
  };
  switch (mOpcode) {
    case kDBSymbolOp: {
      unistring name = readText();
      mContent = Symbol{std::move(name), stream.GetByte() == 1};
      break;
    }
    case kDBNumData:
    case kDBBoolData: {
      Number number;
      if (!number.value.ReadAsPolish(stream)) return false;
      mContent = number;
      break;
    }
    case kDBStringData:
      mContent = readText();
      break;
    case kDBKeyData:
      mContent = readKey();
      break;
    case kDBPluginOpData: {
      std::uint32_t plugin = 0;
      stream.GetBytes(&plugin, sizeof plugin);
      mContent = DBPluginOpcode{QuadChar(plugin), stream.Get<std::int16_t>()};
      break;
    }
    case kDBFieldOp:
    case kDBFieldRefOp: {
      FieldReference reference;
      reference.format = std::min<std::uint8_t>(stream.GetByte(), 7);
      if (!reference.field.Read(stream)) return false;
      mContent = reference;
      break;
    }
    case kDBVarOp:
      mContent = stream.Get<std::uint16_t>();
      break;
    case kDBScopedVarOp: {
      unistring name;
      stream.Get(name);
      mContent = std::move(name);
      break;
    }
    case kGetOp:
      mContent = static_cast<std::uint16_t>(kFirstSelector + stream.GetByte());
      break;
    default:
      break;
  }
  return !stream.HasFailed();
}

DBCalc::Ptr DBCalc::ReadAsPolish(SwapIStream& stream) {
  struct Open {
    Ptr node;
    std::size_t missing;  // operands to come
  };
  std::vector<Open> open;
  while (true) {
    Ptr node = std::make_unique<DBCalc>(ReadOpcode(stream));
    std::uint16_t const opcode = node->mOpcode;
    DBCalcNArgs const kind = DBOpcodes::GetNumberOfArgs(opcode);
    std::size_t operands = 0;
    auto const readCount = [&] { return stream.Get<std::uint16_t>(); };
    switch (opcode) {
      case kDBFncCallOp:
      case kDBTailCallOp:
      case kDBPluginOp: {
        operands = readCount();
        DBCalc callee(ReadOpcode(stream));
        if (callee.mOpcode != (opcode == kDBPluginOp ? kDBPluginOpData : kDBKeyData) ||
            !callee.ReadContent(stream))
          return nullptr;
        node->mContent = callee.mContent;
        break;
      }
      case kIfOp:
        operands = 3;
        break;
      case kCaseOp:
        operands = readCount() * 2u;
        break;
      case kChooseOp:
      case kLetOp:
        operands = readCount() + 1u;
        break;
      case kEvaluateOp:
        operands = readCount();
        node->mContent = readCount();
        break;
      case kGetFieldOp:
        operands = 1;
        node->mContent = readCount();
        break;
      case kWhileOp:
        node->mContent = readCount();
        operands = node->Get<std::uint16_t>() + 1u;
        break;
      case kDBListOp:
        operands = readCount();
        break;
      case kSetPrecisionOp:
      case kSetRecursionOp:
      case kDBGetVarRepOp:
        operands = 2;
        break;
      case kDBSetVariableOp:
        operands = 3;
        break;
      case kEvaluationErrorOp:
      case kIsValidOp:
      case kIsValidExpressionOp:
        operands = 1;
        break;
      default:
        if (kind == kNotCallable && opcode != kDBSymbolOp) return nullptr;
        operands = kind == kVarArgs  ? readCount()
                   : kind < kVarArgs ? static_cast<std::size_t>(DBOpcodes::Arity(kind))
                                     : 0;
        if (!node->ReadContent(stream)) return nullptr;
        break;
    }
    if (stream.HasFailed() || operands > 2 * kMaxArguments + 1) return nullptr;
    open.push_back({std::move(node), operands});
    while (open.back().missing == 0) {
      Ptr done = std::move(open.back().node);
      if (done->mOpcode == kWhileOp && done->mOperands.size() == done->Get<std::uint16_t>() + 1u) {
        std::uint16_t const changed = stream.Get<std::uint16_t>();
        if (stream.HasFailed() || changed > kMaxArguments) return nullptr;
        open.back() = {std::move(done), changed + 1u};
        break;
      }
      if (HasReversedArguments(done->mOpcode)) std::reverse(done->mOperands.begin(), done->mOperands.end());
      open.pop_back();
      // Lists are arguments of these alone, and no values.
      std::uint16_t const outer = open.empty() ? std::uint16_t{kDBEmptyOp} : open.back().node->mOpcode;
      if (done->mOpcode == kDBListOp && outer != kSubstituteOp && outer != kJsonSetElementOp) return nullptr;
      if (open.empty()) return done;
      open.back().node->Add(std::move(done));
      --open.back().missing;
    }
  }
}

}  // namespace Velmar
