#pragma once

#include "DBError.h"
#include "RCTransaction.h"

namespace Velmar {

// 72: the serial numbers of a field, as RCSerialize gives them out.
class RCHostSerialize final : public RCTransaction {
public:
  explicit RCHostSerialize(DBFileUser const& fileUser) : RCTransaction(fileUser, 72, 2565) {}
  using RCTransaction::RCTransaction;

  DBError Call(DBFileUser const& fileUser, HBSerialKey<5> const& table, HBSerialKey<5> const& field,
               unistring& value, std::int32_t step, std::uint32_t flags);
  bool Perform() override;
};

// 73: what waits for a table since its definition was edited is done now.
class RCUpdateTable final : public RCTransaction {
public:
  explicit RCUpdateTable(DBFileUser const& fileUser) : RCTransaction(fileUser, 73, 26) {}
  using RCTransaction::RCTransaction;

  DBError Call(HBSerialKey<5> const& table);
  bool Perform() override;
};

// 85: a field gets the indexes that are missing.
class RCBuildIndex final : public RCTransaction {
public:
  explicit RCBuildIndex(DBFileUser const& fileUser) : RCTransaction(fileUser, 85, 202 + 1024) {}
  using RCTransaction::RCTransaction;

  DBError Call(HBSerialKey<5> const& table, HBSerialKey<5> const& field, std::uint32_t options);
  bool Perform() override;
};

}  // namespace Velmar
