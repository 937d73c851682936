#include "vaultine/tranlog/HBTranLogRecord.h"

#include <algorithm>
#include <limits>

#include "vaultine/storage/CheckSum.h"
#include "vaultine/tranlog/TLBytes.h"

namespace Velmar {

// Numbers are little-endian. Every record begins with
//
//     0  u32     length, this field included
//     4  u8      type
//     5  6 bytes the record before it
//    11  6 bytes where its transaction begins; a begin record doesn't have this
//
// A place takes 6 bytes: how many generations older than the record's own, u8; its block in the segment, u8;
// its offset in the file, u32. Offset 0 is no place. Then follow
//
//     kHBBegin       u16 length and bytes of the file's name, the same of its folder
//     kHBConsistnpt  u64 change number
//     kHBChange      u32 page, u64 lowest change number, u32 highest - lowest, u32 unit (see SubTran),
//                    u16 number of changes, the changes
//
// The commit at the beginning of generation 1 of a transaction that begins right there, at 4104, has
// 11 00 00 00  03  00 00 08 10 00 00  00 00 08 10 00 00.

namespace {

constexpr std::uint64_t kMost16 = std::numeric_limits<std::uint16_t>::max();

bool PutPosition(std::string& out, TLPosition position, TLPosition own) {
  std::uint32_t const older = own.GetGeneration() - position.GetGeneration();
  if (position && older > 255) return false;
  out += static_cast<char>(older);
  out += static_cast<char>(position.segBlock);
  TLPut(out, position.GetOffset());
  return true;
}

TLPosition GetPosition(TLFields& in, TLPosition own) {
  std::uint32_t const older = in.Get<std::uint8_t>();
  std::uint16_t const block = in.Get<std::uint8_t>();
  std::uint32_t const offset = in.Get<std::uint32_t>();
  if (offset == 0) return {};
  return {block, std::uint64_t{own.GetGeneration() - older} << 32 | offset};
}

bool PutText(std::string& out, std::string const& text) {
  if (text.size() > kMost16) return false;
  TLPut(out, static_cast<std::uint16_t>(text.size()));
  out += text;
  return true;
}

bool PutChanges(std::string& out, HBTranLogRecord& record) {
  auto const [lowest, highest] = std::minmax_element(record.changes.begin(), record.changes.end(),
                                                     [](auto& a, auto& b) { return a.SCN < b.SCN; });
  bool const isEmpty = record.changes.empty();
  record.minSCN = isEmpty ? 0 : lowest->SCN;
  record.maxSCN = isEmpty ? 0 : highest->SCN;
  if (record.changes.size() > kMost16) return false;
  TLPut(out, record.page);
  TLPut(out, record.minSCN);
  TLPut(out, static_cast<std::uint32_t>(record.maxSCN - record.minSCN));
  TLPut(out, record.subTran);
  TLPut(out, static_cast<std::uint16_t>(record.changes.size()));
  return std::all_of(record.changes.begin(), record.changes.end(),
                     [&](HBTranLogChange const& change) { return change.Pack(out, record.minSCN); });
}

bool GetChanges(TLFields& in, HBTranLogRecord& record, bool withChanges) {
  record.page = in.Get<std::uint32_t>();
  record.minSCN = in.Get<std::uint64_t>();
  record.maxSCN = record.minSCN + in.Get<std::uint32_t>();
  record.subTran = in.Get<std::uint32_t>();
  std::uint32_t const count = in.Get<std::uint16_t>();
  record.changes.clear();
  if (!withChanges) {
    in.GetBytes(in.GetRest().size());
    return true;
  }
  for (std::uint32_t i = 0; i < count; ++i) {
    std::size_t const length = record.changes.emplace_back().Unpack(in.GetRest(), record.minSCN);
    if (length == 0) return false;
    in.GetBytes(length);
  }
  return true;
}

bool PutBody(std::string& out, HBTranLogRecord& record) {
  switch (record.type) {
    case HBTranLogRecord::kHBBegin:
      return PutText(out, record.fileName) && PutText(out, record.filePath);
    case HBTranLogRecord::kHBConsistnpt:
      TLPut(out, record.maxSCN);
      return true;
    case HBTranLogRecord::kHBChange:
      return PutChanges(out, record);
    case HBTranLogRecord::kHBAbort:
    case HBTranLogRecord::kHBCommit:
    case HBTranLogRecord::kHBCheckpoint:
      return true;
    case HBTranLogRecord::kUnknown:
      break;
  }
  return false;
}

bool GetBody(TLFields& in, HBTranLogRecord& record, bool withChanges) {
  switch (record.type) {
    case HBTranLogRecord::kHBBegin:
      record.fileName = in.GetBytes(in.Get<std::uint16_t>());
      record.filePath = in.GetBytes(in.Get<std::uint16_t>());
      return true;
    case HBTranLogRecord::kHBConsistnpt:
      record.maxSCN = in.Get<std::uint64_t>();
      return true;
    case HBTranLogRecord::kHBChange:
      return GetChanges(in, record, withChanges);
    case HBTranLogRecord::kHBAbort:
    case HBTranLogRecord::kHBCommit:
    case HBTranLogRecord::kHBCheckpoint:
      return true;
    case HBTranLogRecord::kUnknown:
      break;
  }
  return false;
}

}  // namespace

bool HBTranLogRecord::Pack(std::string& out) {
  std::size_t const begin = out.size();
  TLPut(out, std::uint32_t{0});
  out += static_cast<char>(type);
  if (!PutPosition(out, prev, LSN) || (type != kHBBegin && !PutPosition(out, tranId, LSN)) ||
      !PutBody(out, *this)) {
    out.resize(begin);
    return false;
  }
  length = static_cast<std::uint32_t>(out.size() - begin);
  TLPutAt(out, begin, length);
  return true;
}

bool HBTranLogRecord::Unpack(std::string_view bytes, bool withChanges) {
  length = TLFields(bytes).Get<std::uint32_t>();
  if (length > bytes.size()) return false;
  TLFields in(bytes.substr(0, length));
  in.GetBytes(4);
  type = static_cast<Type>(in.Get<std::uint8_t>());
  prev = GetPosition(in, LSN);
  tranId = type == kHBBegin ? LSN : GetPosition(in, LSN);
  return GetBody(in, *this, withChanges) && in.IsWhole() && in.GetRest().empty();
}

std::uint64_t HBTranLogRecord::SumUp(std::uint64_t sum) const noexcept {
  std::uint64_t const head[] = {page, subTran, changes[0].SCN};
  return CheckSum(CheckSum(sum, head, sizeof head), changes[0].data.data(), changes[0].data.size());
}

}  // namespace Velmar
