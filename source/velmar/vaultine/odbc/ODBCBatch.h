#pragma once

#include <memory>
#include <vector>

#include "HBPosition.h"
#include "vaultine/odbc/ODBCColumn.h"

namespace QNODBC {

// A result as it travels from a host to his guest, below a node:
//   00 / 00       how many rows the statement has changed, 32 bits; -1: not known
//   00 / C        column C, from 1 on; from 20001 on a parameter, with what came out of it
//   R             row R: for each column a byte that is 1 for NULL, else the value as a text; bytes are 0x and their digits
class ODBCBatch {
public:
  using Columns = std::vector<std::shared_ptr<ODBCColumn>>;

  explicit ODBCBatch(ODBCConnection::DBMSType system)
      : mSystem(system), mOwn(new Velmar::HBTempPosition), mTop(*mOwn) {}
  ODBCBatch(ODBCConnection::DBMSType system, Velmar::HBPosition& top) : mSystem(system), mTop(top) {}
  Velmar::HBPosition& GetPosition() noexcept { return mTop; }

  void PutRowCount(long count);
  void PutColumn(std::uint64_t number, ODBCColumn const& column);
  void PutParameter(std::uint64_t number, ODBCColumn const& parameter, bool hasValue);
  void PutRow(Columns const& columns);

  bool Read(long& rowCount, Columns& columns, Columns& parameters);  // false: it is none
  // False at the end, or with an error where the rest is lost.
  bool NextRow(Columns& columns, DBError& error);
  // Else a disk that fails has closed the file, and rows that were there read as missing.
  bool IsReadable() const { return mTop.IsValid(true); }

private:
  ODBCConnection::DBMSType const mSystem;
  std::unique_ptr<Velmar::HBTempPosition> const mOwn;
  Velmar::HBPosition& mTop;
  std::uint64_t mRow = 0;
};

}  // namespace QNODBC
