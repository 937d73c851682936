#pragma once

#include <span>
#include <string>
#include <vector>

#include "vaultine/remote/RCUploadDownload.h"

namespace Velmar {

class NetGuestFile;

// A guest has such records, and so he may soon want their pictures. Whoever may see all is asked no more about them.
void NoteRead(NetGuestFile& guest, HBAbstractKey const& records, std::span<HBKey<30> const> rows);

// Names of a table's records stand at a place, for an answer that brings these along. They give way to those records that are short;
// nothing stays there when the login gets none of the table's. Beside them is this node when something had to stay at the host, with the
// number of edits that his definitions have seen.
inline constexpr HBKey<2> KKeptBack(0xFF);
void PutNamedRecords(RCTransaction const& call, HBSerialKey<5> const& table, HBPosition& place);

// 15: a node of a shared file, with all that lies below it. What the guest may not know is missing.
class RCDownloadFromHost : public RCUploadDownload {
public:
  RCDownloadFromHost(RCConnectionPtr const& connection, std::uint32_t session, std::int32_t file)
      : RCDownloadFromHost(connection, 15, 1048874, session, file) {}
  using RCUploadDownload::RCUploadDownload;

  // Puts it at `to` below the destination, which only the caller has: it comes in pieces. Where the host has none there is none
  // then, as after an error.
  Error Call(HBAbstractKey const& key, HBPosition const& destination, HBAbstractKey const& to,
             HBPosition::NodeState& state);
  bool HasBegun() const noexcept { return CountPieces() > 1; }  // after an error: a part of it had come

protected:
  void PushRequest() override { Push(mKey); }
  void PopResult() override;
  bool HasOwnDestination() const noexcept override { return true; }
  void PopRequest() override { Pop(mKey); }
  std::shared_ptr<HBPosition> PrepareTransfer() override;  // the node itself
  bool TakesData() const noexcept override { return false; }
  bool MayGoOn() const override;
  void PerformOperation() override;
  void PushResult() override;
  void SetState(HBPosition::NodeState state) noexcept { mState = state; }

  HBKey<255> mKey = KNull;

private:
  HBPosition::NodeState mState = HBPosition::kNoNode;
  std::string mValue;  // of a node without others below it
};

// 90: the same when nobody is about to change it; 8003 otherwise.
class RCDownloadWithLock final : public RCDownloadFromHost {
public:
  RCDownloadWithLock(RCConnectionPtr const& connection, std::uint32_t session, std::int32_t file)
      : RCDownloadFromHost(connection, 90, 1048876, session, file) {}
  using RCDownloadFromHost::RCDownloadFromHost;

  Error Call(HBAbstractKey const& key, HBPosition const& destination, HBAbstractKey const& to,
             HBPosition::NodeState& state);

private:
  void PopResult() override;
  std::shared_ptr<HBPosition> PrepareTransfer() override;
  void PushResult() override;

  std::uint16_t mResult = 0;
};

// 92: those of the nodes below a key that a list names.
class RCDownloadList final : public RCUploadDownload {
public:
  RCDownloadList(RCConnectionPtr const& connection, std::uint32_t session, std::int32_t file)
      : RCUploadDownload(connection, 92, 1048875, session, file) {}
  using RCUploadDownload::RCUploadDownload;

  // `list` has a node for each of them. They are as the host's definitions were after so many edits. 9: by their rules something has
  // stayed there.
  Error Call(HBAbstractKey const& parent, std::string_view list, HBLooseNodes& come);
  std::uint32_t GetEdits() const noexcept { return mEdits; }

private:
  void PushRequest() override;
  void PopResult() override;
  void PopAddition() override;
  void PopRequest() override;
  bool TakesNodes() const noexcept override { return true; }
  void PerformOperation() override;
  void PushResult() override { Push(mResult); }
  void PushAddition() override;

  std::vector<HBKey<30>> ReadWanted();

  HBKey<255> mParent = KNull;
  std::uint16_t mResult = 0;
  std::uint32_t mEdits = 0;
};

}  // namespace Velmar
