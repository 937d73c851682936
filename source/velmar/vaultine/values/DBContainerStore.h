#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "HBKey.h"
#include "support/ByteBuffer.h"
#include "support/Digest.h"
#include "support/Error.h"
#include "support/QuadChar.h"

namespace Velmar {

class DBBinaryData;
class DBCursor;
class DBFileUser;
class HBFile;
class RecoverInfo;
class Task;

// One entry of a table's library. As long as somebody has this, the entry stays in the file as it is, whatever becomes
// of the records that use it. Any thread; when the file is closed everything answers 10.
class DBStoredContainer {
public:
  struct Stream {
    QuadChar type;
    std::uint32_t size;
  };
  virtual ~DBStoredContainer() = default;

  // The list of streams, as files have it: how many, 2 bytes, and for each its type and its size, 4 bytes each.
  static std::string PackTable(std::vector<Stream> const& streams);
  static std::vector<Stream> UnpackTable(std::string_view bytes);  // what it has of it

  // In the order of their types. Of what lies outside both streams are there: the data, and where they lie.
  virtual Error ReadTable(std::vector<Stream>& streams, CRC& crc) = 0;
  virtual Error OpenStream(QuadChar type, ByteBuffer& buffer) = 0;  // reads nothing yet
  // Data of a host's database may first have to come here, which takes as long as the network.
  virtual bool IsHere(QuadChar /*type*/) { return true; }
  virtual Error Fetch(QuadChar /*type*/) { return 0; }
  virtual bool MayBeReadFromAfar() const { return false; }  // by who can wait for each part of it
  virtual CRC GetCRC() const = 0;                           // files outside are named after it
  virtual Error GetBaseFolder(std::int32_t /*number*/, unistring& /*folder*/) { return kErrorBadPath; }
  // Who has the file open under this number; null when he has closed it.
  virtual std::shared_ptr<DBFileUser> FindFileUser(std::uint32_t /*opening*/) const { return nullptr; }
  virtual bool IsInCistern() const { return false; }  // its database, with all its files
  // False: it has none.
  virtual bool AskHost(DBBinaryData& /*value*/, int /*request*/, unistring& /*answer*/) { return false; }
  virtual bool VerifyAtHost(bool /*checkData*/, Error& /*error*/) { return false; }
};

// Where containers are kept, which stands on values. Until it is installed there is no such place.
class DBContainerStore {
public:
  static DBContainerStore& Get() noexcept { return *sInstance; }
  static void Install(DBContainerStore* store) noexcept { sInstance = store ? store : &sNone; }
  virtual ~DBContainerStore() = default;

  // Null: there is no such entry.
  virtual std::shared_ptr<DBStoredContainer> Hold(DBFileUser const& /*fileUser*/,
                                                  HBSerialKey<5> const& /*table*/,
                                                  HBAbstractKey const& /*key*/) {
    return nullptr;
  }
  // Finds an entry with the same content or makes one. No record counts for it yet.
  virtual Error Save(DBBinaryData& /*value*/, DBFileUser const& /*fileUser*/, HBSerialKey<5> const& /*table*/,
                     HBAbstractKey const& /*field*/, DBCursor const* /*cursor*/, Task* /*task*/,
                     HBSerialKey<5>& /*key*/, std::shared_ptr<DBStoredContainer>& /*stored*/) {
    return kErrorNotPossible;
  }
  virtual Error AdjustReferenceCount(DBFileUser const& /*fileUser*/, HBSerialKey<5> const& /*table*/,
                                     HBAbstractKey const& /*key*/, std::int32_t /*delta*/) {
    return kErrorNotPossible;
  }
  // Whether a record has one whose file lies below a base folder. Of a hosted file its host knows.
  virtual bool IsUsed(DBFileUser const& /*fileUser*/, std::uint32_t /*baseFolder*/) { return false; }
  // Brings a stream here; 7100 when a job of the session does that, and tells those whom the value names.
  virtual Error Fetch(DBBinaryData& /*value*/, QuadChar /*type*/) { return kErrorMissing; }
  // Deletes the entries that no record has and nobody holds.
  virtual void Sweep(DBFileUser const& /*fileUser*/) {}
  // The same by the last one who has the file. Of many he leaves the files outside to the next opening.
  virtual void SweepLast(DBFileUser const& /*fileUser*/) {}
  // All records of a table have gone at once. What its global values have stays.
  virtual void ReleaseAll(DBFileUser const& /*fileUser*/, HBSerialKey<5> const& /*table*/) {}
  // The values that a table has only once go from the temporary file into the database, in the midst of that change.
  virtual void CountGlobals(DBFileUser const& /*fileUser*/, HBSerialKey<5> const& /*table*/) {}
  // What the file user's own ones refer to, which no record counts for him: in his temporary file, or still in the database. False when
  // something has gone since they were copied there.
  using Globals = std::map<HBKey<10>, std::shared_ptr<DBStoredContainer>>;
  virtual bool HoldGlobals(DBFileUser const& /*fileUser*/, HBFile* /*values*/,
                           HBSerialKey<5> const& /*table*/, Globals& /*held*/) {
    return true;
  }

  // A copy that was made node by node may have half of what was written or deleted meanwhile. Nobody uses it yet.
  virtual void SettleCopy(HBFile& /*copy*/) {}

  // After damage: makes the lists of a table's library anew, and counts again by what records have. An entry that none has
  // keeps its count, since nothing else may be left of what it holds. That of the whole file (KUnknown) keeps all its counts.
  // Whether something was wrong.
  using Counts = std::map<HBSerialKey<5>, std::uint32_t>;
  virtual bool Recover(DBFileUser const& /*fileUser*/, HBSerialKey<5> const& /*table*/,
                       Counts const& /*found*/, RecoverInfo& /*info*/) {
    return false;
  }

private:
  static DBContainerStore sNone;
  static inline DBContainerStore* sInstance = &sNone;
};

inline DBContainerStore DBContainerStore::sNone;

}  // namespace Velmar
