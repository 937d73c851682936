#pragma once

#include <cstdint>
#include <optional>
#include <string>

#include "support/ByteBuffer.h"
#include "support/Digest.h"
#include "support/Error.h"
#include "support/Task.h"
#include "vaultine/values/DBContainerUses.h"

namespace Velmar {

// A new file beside the database. Until it has a name nobody finds it, and when its writer dies it is gone: so there is
// never half a file. Where a file system has no such files it has a name of its own meanwhile.
class ExternalFile {
public:
  // In a folder below another one, which is made when it is missing. Both are there for the owner of the database and for a group that
  // may write it, whoever has it open: an administrator, or one of the group.
  ExternalFile(std::string const& base, std::string const& folder, std::string const& database);
  ~ExternalFile();
  ExternalFile(ExternalFile const&) = delete;
  ExternalFile& operator=(ExternalFile const&) = delete;

  // The digest is that of the bytes in the file. 809: the disk is full; 852: it can't be written; 1: the task was stopped.
  Error Write(ByteBuffer const& data, CRC& digest, Task& task);
  // To the disk, with its name, before something there refers to it.
  void StartSync();
  Error Sync();
  // What a sync couldn't bring there counts as written nevertheless, and the next one would pass it over. Files that have gone
  // meanwhile, and those that others have changed, are left alone.
  Error SyncAgain();
  std::uint64_t GetIdentity() const;      // of the file, whatever its name
  bool SetName(std::string const& name);  // false when there is one of this name
  // Several databases may write into one folder, and where a file was lost, another entry may get its name. 0 and nothing where a file
  // system doesn't keep that, and for copies that lack it.
  void SetOwner(std::uint64_t owner, DBContainerUses::Entry const& entry);
  static std::uint64_t GetOwner(std::string const& path);
  static std::optional<DBContainerUses::Entry> GetEntry(std::string const& path);

  // Names come again. The identity tells whether it is still the same file; 0: there is none.
  static std::uint64_t GetIdentity(std::string const& path);
  static void SyncFolder(std::string const& folder);  // so that what was deleted there stays deleted
  static bool IsOnDiskOf(std::string const& file, std::string const& folder);  // or will be, when it is made

private:
  int mFolder = -1;
  std::string mOwnName;
  int mFile = -1;
  CRC mDigest;       // of what was written
  int mFailure = 0;  // the system's number, without a file
};

}  // namespace Velmar
