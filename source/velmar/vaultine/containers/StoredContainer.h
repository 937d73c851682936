#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <string>
#include <vector>

#include "DBContainerPlace.h"
#include "vaultine/containers/LibraryEntry.h"
#include "vaultine/values/DBHostContainers.h"

namespace Velmar {

class DBFileUser;

// An entry in the hands of values and transactions. Small streams come with it, the others are read where they lie.
class StoredContainer final : public DBStoredContainer, public std::enable_shared_from_this<StoredContainer> {
public:
  StoredContainer(std::shared_ptr<DBContainerUses> uses, DBContainerUses::Entry const& entry,
                  DBFileUser const& fileUser);
  ~StoredContainer() override;
  bool Exists() const noexcept { return mExists; }

  Error ReadTable(std::vector<Stream>& streams, CRC& crc) override;
  Error OpenStream(QuadChar type, ByteBuffer& buffer) override;
  CRC GetCRC() const override { return mCRC; }
  Error GetBaseFolder(std::int32_t number, unistring& folder) override;
  std::shared_ptr<DBFileUser> FindFileUser(std::uint32_t opening) const override;
  bool IsInCistern() const override { return mIsInCistern; }
  bool IsHere(QuadChar type) override;
  Error Fetch(QuadChar type) override;
  bool MayBeReadFromAfar() const override { return mIsHosted; }
  bool AskHost(DBBinaryData& value, int request, unistring& answer) override;
  bool VerifyAtHost(bool checkData, Error& error) override;
  void KeepCopy(DBBinaryData& value) const;  // which it was made of
  // Its files were lost, and have been written anew. The other one knows them, and stays as long as this, so that the entry counts as held.
  void SetRepaired(std::shared_ptr<DBStoredContainer> repaired);

  struct File {
    unistring base;
    unistring folder;
    unistring name;
    CRC digest;
    bool isSecure = false;

    std::string GetPath() const;  // empty for one that leads out of its folder
  };
  std::vector<File> GetFiles() const;                            // outside
  Error OpenOutside(File const& place, ByteBuffer& data) const;  // one of these, as it lies there
  std::uint64_t GetOwner() const noexcept { return mOwner; }
  // Whether the file was lost, and another database or entry has one of that name there now.
  bool IsOthers(File const& place) const;
  unistring const& GetBase() const noexcept { return mBase; }
  // The folder below which a place lies, with slashes; of a copy itself, wherever that is reading others just now.
  static Error FindBase(DBFileUser const& fileUser, DBContainerPlace const& place, unistring& base,
                        bool isAtCopy = false);

private:
  StoredContainer(std::shared_ptr<DBContainerUses> uses,
                  DBContainerUses::Entry const& entry);  // which doesn't know its folder
  bool FindFile(QuadChar type, File& place, DBContainerFile& file) const;
  Error OpenFile(File const& place, ByteBuffer& data) const;
  bool HasNameOfAnother(File const& place) const;  // entry, which has written the file
  HBSerialKey<5> GetKeyAtHost() const;             // by now
  std::shared_ptr<DBStoredContainer> FindNewer() const;
  bool FindAtHost(QuadChar type, DBHostContainers::Stream& stream) const;
  bool OpenSent(QuadChar type, ByteBuffer& buffer) const;
  Error Download(File const& place, ByteBuffer& data) const;

  std::shared_ptr<DBContainerUses> const mUses;
  DBContainerUses::Entry const mEntry;
  HBSerialKey<5> mKeyThere;  // of what was read: that of the entry, or what its host has called it
  bool mExists = false;
  bool mIsInCistern = false;
  bool mIsHosted = false;  // by another process
  unistring mHost;         // at this address
  CRC mCRC;
  std::uint64_t mOwner = 0;
  std::vector<Stream> mTable;
  std::map<QuadChar, std::string> mSmall;
  std::shared_ptr<DBStoredContainer> mRepaired;  // under the mutex of the uses
  DBContainerPlace mPlace;
  unistring mBase;
};

}  // namespace Velmar
