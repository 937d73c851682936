#pragma once

#include "vaultine/values/DBHostContainers.h"

namespace Velmar {

// What guests of this process do with the containers of their hosts.
class HostedContainers final : public DBHostContainers {
public:
  Error Save(DBBinaryData& value, DBFileUser const& fileUser, HBSerialKey<5> const& table,
             HBAbstractKey const& field, unistring const& folder, HBSerialKey<5>& key,
             std::shared_ptr<DBStoredContainer>& stored) override;
  Error Keep(DBFileUser const& fileUser, HBSerialKey<5> const& table, HBSerialKey<5> const& key) override;
  HBSerialKey<5> GetKeyAtHost(DBFile const& file, HBSerialKey<5> const& table,
                              HBSerialKey<5> const& key) override;
  bool HasAnother(DBFile const& file, HBSerialKey<5> const& table, HBSerialKey<5> const& key) override;
  Error AdjustReferenceCount(DBFileUser const& fileUser, HBSerialKey<5> const& table,
                             HBSerialKey<5> const& key, std::int32_t delta, std::uint32_t& count) override;
  void Release(DBFile& file) override;
  Error Open(Uses const& uses, Stream const& stream, ByteBuffer& data) override;
  bool OpenSent(Uses const& uses, Stream const& stream, std::shared_ptr<void const> const& owner,
                ByteBuffer& data) override;
  void KeepCopy(Stream const& stream, ByteBuffer const& data) override;
  bool IsHere(Stream const& stream) override;
  Error Fetch(Uses const& uses, Stream const& stream) override;
  Error GetThumbnail(DBFileUser const& fileUser, Entry const& entry, CoordSize const& size, ByteBuffer& bytes,
                     bool& isEncrypted) override;
  Error Verify(Uses const& uses, Entry const& entry, bool checkData) override;
  Error GetURL(DBFileUser const& fileUser, Entry const& entry, unistring const& hint, int type,
               unistring& url) override;
  void Transfer(DBRecordCursor const& record, DBFieldSpec const& field, unistring const& folder,
                TransferLogUpdate& log) override;
};

}  // namespace Velmar
