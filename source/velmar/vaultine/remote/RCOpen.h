#pragma once

#include "DBError.h"
#include "RCTransaction.h"

namespace Velmar {

class NetHostInternalFileUser;

// 78: a guest asks for a file that a host shares, by its name. He learns how to name it in his calls, and what hides the
// secrets of his login, which comes next.
class RCOpen final : public RCTransaction {
public:
  // Beside those that guests keep: small commits bring their records along.
  static constexpr std::uint32_t kTakesRecordsWithCommits = 0x1000000;
  // When another login of the same process may see more of what it has read, it hears of that with its answer.
  static constexpr std::uint32_t kTellsOfRights = 0x2000000;
  // A commit may bring parts for several files; see GetPathOfParts.
  static constexpr std::uint32_t kStoresFilesTogether = 0x4000000;
  struct File {
    std::uint64_t incarnation = 0;  // another one each time that the host opens it; asked with 0 any will do
    std::uint32_t options = 0;      // DBFile::HostOptions
    unistring sharedId;             // of its encryption
    std::uint8_t encryption = 0;
    std::uint16_t protocol = 8;
    std::int32_t number = 0;
    bool isReadOnly = true;
    std::uint32_t randomSeed = 0;
    unistring hostName;
    std::uint32_t edits = 0;  // see HostEdits.h
  };
  explicit RCOpen(RCConnectionPtr const& connection) : RCTransaction(connection, 78, 2334, 0, 0) {}
  using RCTransaction::RCTransaction;

  // 8513: clients of this kind are not let in; an empty keyword stands for "qnapp".
  DBError Call(UniversalPath const& path, unistring const& keyword, File& file);
  bool ValidTransaction() const override { return true; }
  bool Perform() override;

private:
  DBError Find(UniversalPath const& path, std::uint64_t incarnation, unistring const& keyword,
               std::shared_ptr<NetHostInternalFileUser>& found) const;
  static File Describe(NetHostInternalFileUser& fileUser);
  void PushReply(File const& file, DBError const& error);
};

}  // namespace Velmar
