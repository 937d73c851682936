#pragma once

#include <optional>
#include <string>
#include <vector>

#include "DBBinaryData.h"
#include "DBFileUser.h"
#include "support/Task.h"
#include "vaultine/containers/OutsideList.h"
#include "vaultine/containers/SourceFiles.h"
#include "vaultine/containers/StoredContainer.h"

namespace Velmar {

class DBField;

// Brings one value into a table's library; see ContainerSave.cpp for the steps.
class ContainerSave {
public:
  ContainerSave(DBFileUser const& fileUser, HBSerialKey<5> const& table)
      : mFileUser(fileUser), mFile(*fileUser.GetMainFile()), mUses(mFile.GetContainerUses()), mTable(table) {}

  Error Run(DBBinaryData& value, HBAbstractKey const& field, DBCursor const* cursor);
  // Where a field wants its containers; false: in the database. Open storage has a folder, which the field's formula gives.
  static bool GetPlace(DBField const& field, unistring const& path, DBContainerPlace& place);
  // The same for one value; the folder also when somebody else finds the place.
  static bool ChoosePlace(DBBinaryData& value, DBFileUser const& fileUser, HBSerialKey<5> const& table,
                          HBAbstractKey const& field, DBCursor const* cursor, unistring& folder,
                          DBContainerPlace& place);
  // Whether the table has it already, as the field wants it; null: in the database.
  static bool IsInPlace(DBBinaryData& value, DBFileUser const& fileUser, HBSerialKey<5> const& table,
                        DBContainerPlace const* wanted);
  // Whether what it was saved as before can be trusted. Nobody but the engine writes encrypted files.
  static Error CheckFormer(DBBinaryData& value);
  // Whether an entry that has the value's digest has its content, too; null: a value without files outside.
  static bool HasSameStreams(DBBinaryData& value, StoredContainer& entry, DBContainerPlace const* place);
  static unistring SolvePath(DBField const& field, DBCursor const* cursor);

  HBSerialKey<5> const& GetKey() const noexcept { return mKey; }
  std::shared_ptr<DBStoredContainer> const& GetStored() const noexcept { return mStored; }

private:
  struct NewFile {
    StoredContainer::File place;
    std::string path;
    std::uint64_t identity;
  };

  Error Take(DBBinaryData const& value);
  Error FindPlace(DBBinaryData& value, HBAbstractKey const& fieldKey, DBCursor const* cursor);
  bool Share(DBBinaryData& value, Error& error);
  Error Repair(DBBinaryData& value, StoredContainer& entry);
  void DeleteFormer(StoredContainer const& entry);
  Error CheckSizes(DBBinaryData& value);
  Error MakeEntry(DBBinaryData& value);
  Error WriteStreams(DBBinaryData& value, std::vector<LibraryEntry::Stream>& streams);
  Error WriteOutside(DBBinaryData& value, QuadChar type, ByteBuffer const& data, CRC const& crc,
                     DBContainerFile& reference);
  Error Upload(QuadChar type, NewFile const& made, DBContainerFile& reference);
  std::vector<unistring> MakeNames(DBBinaryData& value, QuadChar type, CRC const& crc) const;
  Error Announce();
  void GiveUpFiles();

  DBFileUser const& mFileUser;
  DBFile& mFile;
  std::shared_ptr<DBContainerUses> const mUses;
  HBSerialKey<5> const mTable;
  HBSerialKey<5> mKey;
  std::shared_ptr<DBStoredContainer> mStored;
  std::optional<SourceFiles> mSources;
  CRC mCRC;
  std::uint64_t mSize = 0;
  std::uint64_t mSizeInside = 0;
  std::optional<Task> mTask;
  std::optional<DBContainerPlace> mPlace;  // outside
  unistring mBase;
  std::string mSecret;
  std::optional<OutsideList::Use> mOutside;
  bool mRepairs = false;  // files of an entry that is there
  std::vector<NewFile> mFiles;
};

}  // namespace Velmar
