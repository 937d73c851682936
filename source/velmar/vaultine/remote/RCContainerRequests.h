#pragma once

#include "RCTransaction.h"
#include "vaultine/values/DBHostContainers.h"

namespace Velmar {

constexpr int kMoreFollows = 16;  // the result of a call that brings a part, and not the last one

// What a guest has done with a container that stays with the host.
class RCContainerRequest : public RCTransaction {
public:
  using Entry = DBHostContainers::Entry;
  using RCTransaction::RCTransaction;

protected:
  void Push(Entry const& entry) {
    RCTransaction::Push(entry.table);
    RCTransaction::Push(entry.key);
  }
  using RCTransaction::Push;
  // At the host: the value, when its sender may have it.
  bool PopValue(DBBinaryData& value);
  bool FindValue(HBAbstractKey const& table, HBAbstractKey const& key, DBBinaryData& value);
};

// 96: a small picture of it, in pieces.
class RCDownloadThumbnail final : public RCContainerRequest {
public:
  explicit RCDownloadThumbnail(DBFileUser const& fileUser) : RCContainerRequest(fileUser, 96, 1 << 20) {}
  using RCContainerRequest::RCContainerRequest;
  Error Call(Entry const& entry, CoordSize const& size, ByteBuffer& bytes, bool& isEncrypted);
  bool Perform() override;
};

// 97: whether its files are there, and as they were stored.
class RCVerifyContainer final : public RCContainerRequest {
public:
  RCVerifyContainer(RCConnectionPtr const& connection, std::uint32_t session, std::int32_t file)
      : RCContainerRequest(connection, 97, 44, session, file) {}
  using RCContainerRequest::RCContainerRequest;
  Error Call(Entry const& entry, bool checkData);
  bool Perform() override;
};

// 98: what the host's application answers, mostly where it can be played.
class RCGetContainerURL final : public RCContainerRequest {
public:
  explicit RCGetContainerURL(DBFileUser const& fileUser) : RCContainerRequest(fileUser, 98, 4119) {}
  using RCContainerRequest::RCContainerRequest;
  Error Call(Entry const& entry, unistring const& hint, int type, unistring& url);
  bool Perform() override;
};

// 99: the value of a record goes to where its field wants it by now.
class RCTransferContainer final : public RCTransaction {
public:
  explicit RCTransferContainer(DBFileUser const& fileUser) : RCTransaction(fileUser, 99, 554) {}
  using RCTransaction::RCTransaction;
  void Call(DBRecordCursor const& record, DBFieldSpec const& field, unistring const& folder,
            TransferLogUpdate& log);
  bool Perform() override;
};

}  // namespace Velmar
