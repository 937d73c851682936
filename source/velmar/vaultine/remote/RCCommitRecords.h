#pragma once

#include "vaultine/remote/RCUploadDownload.h"

namespace Velmar {

// 71: numbers for new records. Until the transaction ends nobody changes the table as a whole.
class RCCreateRecord final : public RCTransaction {
public:
  explicit RCCreateRecord(DBFileUser const& fileUser) : RCTransaction(fileUser, 71, 2063) {}
  using RCTransaction::RCTransaction;

  DBError Call(std::uint32_t transaction, HBSerialKey<5> const& table, std::uint32_t count,
               HBSerialKey<9>& first, std::uint32_t& edits);
  bool Perform() override;

private:
  DBError Reserve(std::uint32_t transaction, HBAbstractKey const& table, std::uint32_t count,
                  HBAbstractKey& first) const;
};

// 14: a transaction's records, whole and under the keys of the file, to where the host keeps them for the commit.
class RCUploadListToHostTempLocation final : public RCUploadDownload {
public:
  explicit RCUploadListToHostTempLocation(DBFileUser const& fileUser)
      : RCUploadDownload(fileUser, 14, 1048877) {}
  using RCUploadDownload::RCUploadDownload;

  Error Call(HBPosition const& records) { return Exchange(&records, nullptr); }

private:
  void PushRequest() override;
  void PopRequest() override;
  void PerformOperation() override;
};

// 70: the commit. The tree that comes with it names the records, and what has happened to each; see DBHost::Commit. When it is refused
// the reply is empty, but for guests who ask why: they hear which record they may not have like this. Under KEnd it has a number, which
// no other commit has. Whoever was lost before he got his answer sends that alone: 504 tells him that his commit is stored. Under
// KRequired it names, by its field, each error that the guest's user has let pass. Several files here get their parts of a commit at once, see
// GetPathOfParts, and all of them or none. Under KFileReferences it names those that get theirs next, where they come one after the other.
class RCCommitRecords final : public RCUploadDownload {
public:
  struct Refused {
    int code = 0;
    HBSerialKey<5> table;
    HBSerialKey<9> row;
  };
  explicit RCCommitRecords(DBFileUser const& fileUser)
      : RCUploadDownload(fileUser, 70, 1048627 + kMostBrought) {}
  using RCUploadDownload::RCUploadDownload;

  // The records themselves, which else go there before; see RCOpen::kTakesRecordsWithCommits. False when they are many.
  bool Bring(HBPosition const& records);
  Error Call(std::uint32_t transaction, HBPosition const& held, bool checksAll);
  Refused const& GetRefused() const noexcept { return mRefused; }

private:
  void PushRequest() override;
  void PopRequest() override;
  void PerformOperation() override;
  void PushAddition() override;
  void PopAddition() override;

  static constexpr std::uint32_t kMostBrought = 32 << 10;
  std::shared_ptr<HBPosition> TakeBrought();

  enum Flags : std::uint8_t {
    kCompleteBeforeReturning = 0x01,
    kLetsPass = 0x02,  // what holds for people's entries only; when errors are named, only these
    kBringsRecords = 0x10,
    kAsksWhy = 0x20,
  };
  std::string mRecords;  // as SerializeSubTree has them
  std::uint32_t mTransaction = 0;
  std::uint8_t mFlags = kCompleteBeforeReturning;
  Refused mRefused;
};

}  // namespace Velmar
