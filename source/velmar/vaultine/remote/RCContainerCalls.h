#pragma once

#include "DBBinaryData.h"
#include "DBFileUser.h"
#include "vaultine/remote/RCUploadDownload.h"
#include "vaultine/values/DBHostContainers.h"

namespace Velmar {

// 87: by the path of an entry, how many records have it, for those who keep containers elsewhere. By the path that notes entries
// without records, how often the guest has it in his hands: so the host keeps it meanwhile.
class RCAdjustReferenceCount final : public RCTransaction {
public:
  static constexpr std::uint32_t kFailed = 0xFFFFFFFF;
  RCAdjustReferenceCount(RCConnectionPtr const& connection, std::uint32_t session, std::int32_t file)
      : RCTransaction(connection, 87, 56, session, file) {}
  using RCTransaction::RCTransaction;

  std::uint32_t Call(HBAbstractKey const& path, std::int32_t delta);  // the new number
  bool Perform() override;
};

// 88: a container that a guest puts into a field.
class RCUploadBinaryData final : public RCUploadDownload {
public:
  explicit RCUploadBinaryData(DBFileUser const& fileUser)
      : RCUploadDownload(fileUser, 88, 1049156), mDatabase(fileUser.GetMainFile()->GetPath().GetName()) {}
  RCUploadBinaryData(RCConnectionPtr const& connection, std::uint32_t session, std::int32_t file)
      : RCUploadDownload(connection, 88, 1049156, session, file) {}
  using RCUploadDownload::RCUploadDownload;

  // It lies below the position, in the form that files have. Open storage has a folder.
  DBError Call(HBPosition const& value, HBSerialKey<5> const& table, HBAbstractKey const& field,
               unistring const& folder, HBSerialKey<5>& key);
  // Before that, to hosts that take large files another way: what has gone there is empty then, and noted below the position.
  void SendExternalFiles(DBBinaryData& value, HBPosition& position);

private:
  Error UploadExternalFiles(DBBinaryData& value, std::vector<QuadChar>& types, unistring& name);
  // The folder is what the application has used for it.
  static Error ReceiveExternalFiles(HBPosition const& position, DBBinaryData& value, UniversalPath& folder);
  void PushRequest() override;
  void PopResult() override;
  void PopRequest() override;
  bool WantsMore(bool isFirst) override;
  void PerformOperation() override;
  void PushResult() override;

  unistring const mDatabase{};
  HBKey<10> mTable = KNull;
  HBKey<15> mField = KNull;
  unistring mFolder;
  HBKey<10> mKey = KNull;
  DBError mResult = kErrorHostLost;
};

// 95: a part of a stream, as the host has it.
class RCDownloadFile final : public RCTransaction {
public:
  static constexpr std::uint32_t kMostData = 1048570;
  RCDownloadFile(RCConnectionPtr const& connection, std::uint32_t session, std::int32_t file)
      : RCTransaction(connection, 95, 1 << 20, session, file) {}
  using RCTransaction::RCTransaction;

  // The bytes lie in the call's buffer.
  Error Call(DBHostContainers::Stream const& stream, std::uint64_t offset, std::uint32_t most,
             std::string_view& data);
  bool Perform() override;

private:
  Error PushPart(ByteBuffer const& data, std::uint64_t offset, std::uint32_t most);
};

}  // namespace Velmar
