#pragma once

#include "RCTransaction.h"
#include "support/DateTime.h"

namespace Velmar {

// What formulas ask the other end for.

// 82: its clock. Asked once a minute; in between it is this machine's, with the difference that there was then.
class RCHostTimeStamp final : public RCTransaction {
public:
  using RCTransaction::RCTransaction;
  explicit RCHostTimeStamp(DBFileUser const& fileUser) : RCTransaction(fileUser, 82, kSize) {}
  RCHostTimeStamp(RCConnection& guest, std::uint32_t session)
      : RCTransaction(RCConnectionPtr(&guest), 82, kSize, session, 0) {}
  bool IsKnown() const;    // then nobody is asked
  DateTime Guess() const;  // at any time, by the last answer
  DateTime Call();
  bool Perform() override;

private:
  static constexpr std::uint32_t kSize = 131;
};

// 83: how many bytes a file has there, or 0.
class RCGetFileSize final : public RCTransaction {
public:
  using RCTransaction::RCTransaction;
  static std::int64_t Call(DBFileUser const& fileUser);
  bool Perform() override;
};

// 84: how many have it open, or 0.
class RCGetCalcGuestCount final : public RCTransaction {
public:
  using RCTransaction::RCTransaction;
  static std::uint32_t Call(DBFileUser const& fileUser);
  bool Perform() override;
};

}  // namespace Velmar
