/*
 * Carries the outcome of an ODBC statement through a tree of nodes: one side puts row count,
 * descriptions and rows, the other takes them out with Read and then NextRow. The row count and
 * descriptions lie in a tree of their own, anchored at KBegin, while the rows are numbered beside
 * it. Fields have no names, so both sides must keep the same order.
 */
#include "vaultine/odbc/ODBCBatch.h"

#include "HBStreams.h"

namespace QNODBC {

using namespace Velmar;

namespace {

// Keeps parameters clear of the columns as long as there are fewer than 20000 of these: parameter
// 3 is stored under 20003.
constexpr std::uint64_t kFirstParameter = 20000;
constexpr std::uint32_t kIsParameter = 0x8;  // among the flags of a column

// The leading byte is 1 for null, with nothing after it, and 0 before a text. So an empty text
// stays distinct from null.
void PutText(SwapOStream& stream, std::optional<unistring> const& text) {
  stream.Put(std::uint8_t{!text});
  if (text) stream.Put(*text);
}

std::optional<unistring> GetText(SwapIStream& stream) {
  if (stream.GetByte() != 0) return {};
  unistring text;
  stream.Get(text);
  return text;
}

std::optional<unistring> GetValue(ODBCColumn const& column) {
  unistring text;
  return column.GetTextToSend(text) ? std::optional(text) : std::nullopt;
}

void PutDescription(SwapOStream& stream, ODBCColumn const& column, std::uint32_t flags) {
  stream.Put(column.name);
  stream.Put(static_cast<std::uint16_t>(column.sqlType));
  stream.Put(column.width);
  stream.Put(static_cast<std::uint16_t>(column.scale));
  stream.Put(flags);
  PutText(stream, column.defaultValue);
}

void GetDescription(SwapIStream& stream, ODBCColumn& column) {
  stream.Get(column.name);
  column.sqlType = static_cast<short>(stream.Get<std::uint16_t>());
  stream.Get(column.width);
  column.scale = static_cast<short>(stream.Get<std::uint16_t>());
  stream.Get(column.flags);
  column.defaultValue = GetText(stream);
}

HBPosition GetDescriptions(HBPosition const& top) {
  HBPosition descriptions;
  descriptions.SetAnchor(top, KBegin);
  return descriptions;
}

}  // namespace

void ODBCBatch::PutRowCount(long count) {
  // Read fails without this node, so it is needed even for a batch with no rows. A count of -1
  // travels as 0xFFFFFFFF and is read back as -1.
  GetDescriptions(mTop).PutSwapped(KBegin, static_cast<std::uint32_t>(count));
}

void ODBCBatch::PutColumn(std::uint64_t number, ODBCColumn const& column) {
  HBCharOStream stream(GetDescriptions(mTop), HBSerialKey<5>(number));
  PutDescription(stream, column, column.flags);
}

void ODBCBatch::PutParameter(std::uint64_t number, ODBCColumn const& parameter, bool hasValue) {
  HBCharOStream stream(GetDescriptions(mTop), HBSerialKey<5>(kFirstParameter + number));
  PutDescription(stream, parameter, parameter.flags | kIsParameter);
  PutText(stream, hasValue ? GetValue(parameter) : std::nullopt);
}

void ODBCBatch::PutRow(Columns const& columns) {
  HBCharOStream stream(mTop, HBSerialKey<9>(++mRow));
  for (auto const& column : columns) PutText(stream, GetValue(*column));
}

bool ODBCBatch::Read(long& rowCount, Columns& columns, Columns& parameters) {
  HBPosition descriptions;
  std::uint32_t count = 0;
  if (!descriptions.GetAnchor(mTop, KBegin) || !descriptions.GetSwapped(KBegin, count)) return false;
  rowCount = static_cast<std::int32_t>(count);
  HBKey<255> key(KBegin);
  // Starts on the node of the row count, so that the first step forward reaches the first
  // description.
  for (descriptions.Get(key); descriptions.GetNext(key) != HBPosition::kNoNode;) {
    HBCharIStream stream(descriptions, key);
    auto column = std::make_unique<ODBCColumn>();
    GetDescription(stream, *column);
    // This flag alone, not the key, tells the two kinds apart and says that a value follows the
    // description.
    bool const isParameter = column->flags & kIsParameter;
    if (isParameter) column->SetValue(GetText(stream), mSystem);
    if (stream.HasFailed()) return false;
    (isParameter ? parameters : columns).push_back(std::move(column));
  }
  return true;
}

bool ODBCBatch::NextRow(Columns& columns, DBError& error) {
  HBSerialKey<9> const row(mRow + 1);
  // The number moves on only once the row is found. At the end error is left untouched, so the
  // caller must look at it to tell the end from a failure.
  if (!mTop.NodeExists(row)) {
    if (!IsReadable()) error = kErrorReadWrite;
    return false;
  }
  ++mRow;
  HBCharIStream stream(mTop, row);
  for (auto const& column : columns) column->SetValue(GetText(stream), mSystem);
  if (stream.HasFailed()) error = kErrorHostLost;
  return !stream.HasFailed();
}

}  // namespace QNODBC
