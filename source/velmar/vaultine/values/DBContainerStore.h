#pragma once

#include <cstdint>
#include <memory>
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
  // In the order of their types. Of what lies outside both streams are there: the data, and where they lie.
  virtual Error ReadTable(std::vector<Stream>& streams, CRC& crc) = 0;
  virtual Error OpenStream(QuadChar type, ByteBuffer& buffer) = 0;  // reads nothing yet
  virtual CRC GetCRC() const = 0;                                   // files outside are named after it
  virtual Error GetBaseFolder(std::int32_t /*number*/, unistring& /*folder*/) { return kErrorBadPath; }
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
  // Deletes the entries that no record has and nobody holds.
  virtual void Sweep(DBFileUser const& /*fileUser*/) {}

private:
  static DBContainerStore sNone;
  static inline DBContainerStore* sInstance = &sNone;
};

inline DBContainerStore DBContainerStore::sNone;

}  // namespace Velmar
