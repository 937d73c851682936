#pragma once

#include <memory>

#include "DBError.h"
#include "HBFile.h"

namespace Velmar {

class DBFile;
class DBLogger;

// A file that may be damaged, and that nobody has open. Checks it, or makes a new file of what can be read. Each operation
// opens and closes it by itself; a logger gets a line for all that it finds.
class VELMAR_EXPORT DBDamagedFile {
public:
  explicit DBDamagedFile(UniversalPath const& path);
  ~DBDamagedFile();
  DBDamagedFile(DBDamagedFile const&) = delete;
  DBDamagedFile& operator=(DBDamagedFile const&) = delete;

  // Also whether it can be opened, and whether somebody gets full access to it without a real password.
  DBError Verify(HVerifyStats* stats, DBLogger* logger, bool* isInsecure);
  // DBFileUser::Recover then puts the new file in order. Where the accounts are lost, or damaged and so disabled, only a
  // host gets in to do that and to make new ones: ApplicationInfo::kServer with DBAuthenticationInfo::kDefaultAdministrator.
  DBError Recover(UniversalPath const& destination, HRecoverStats& stats, DBLogger* logger);
  DBError Copy(UniversalPath const& destination);  // byte by byte
  DBError CopyCompressed(UniversalPath const& destination, bool clone);

private:
  DBError Open();
  DBError VerifyCatalogs(bool* isInsecure);

  std::unique_ptr<DBFile> const mFile;
};

}  // namespace Velmar
