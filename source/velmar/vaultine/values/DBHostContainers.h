#pragma once

#include <cstdint>
#include <memory>

#include "DBContainerPlace.h"
#include "HBKey.h"
#include "support/ByteBuffer.h"
#include "support/Error.h"
#include "support/QuadChar.h"
#include "support/Unistring.h"

namespace Velmar {

class DBBinaryData;
class DBFile;
class DBFileUser;
class DBStoredContainer;

// The containers of files that other processes share. The list of an entry's streams and the short ones come with the file's copy;
// the others are asked for here, and so is all that only the host can do. The floor that reaches hosts installs it. Whoever calls
// it holds no file's storage lock.
class DBHostContainers {
public:
  static DBHostContainers& Get() noexcept { return *sInstance; }
  static void Install(DBHostContainers* containers) noexcept { sInstance = containers ? containers : &sNone; }
  virtual ~DBHostContainers() = default;

  // Puts a value into the library of a table, where its field wants it: `folder` is that of open storage. The host keeps the
  // entry for this file user until he lets go of it.
  virtual Error Save(DBBinaryData& /*value*/, DBFileUser const& /*fileUser*/, HBSerialKey<5> const& /*table*/,
                     HBAbstractKey const& /*field*/, unistring const& /*folder*/, HBSerialKey<5>& /*key*/,
                     std::shared_ptr<DBStoredContainer>& /*stored*/) {
    return kErrorNotPossible;
  }
  // The same for one that the library has already, and the caller in his hands. 10: it has gone, or isn't for him.
  virtual Error Keep(DBFileUser const& /*fileUser*/, HBSerialKey<5> const& /*table*/,
                     HBSerialKey<5> const& /*key*/) {
    return kErrorNotPossible;
  }
  // Lets go of all that nobody here has in his hands any more.
  virtual void Release(DBFile& /*file*/) {}

  // The bytes of one stream, as the host has them: those of encrypted storage are encrypted. From any place on, and none of them
  // before somebody reads them.
  struct Stream {
    HBSerialKey<5> table;
    HBSerialKey<5> entry;
    QuadChar type;
    std::uint64_t size = 0;
    std::int32_t baseFolder = -1;  // -1: they lie in the database, and have neither of the following
    unistring folder{};
    unistring name{};
    CRC digest{};
  };
  virtual Error Open(DBFile& /*file*/, Stream const& /*stream*/, ByteBuffer& /*data*/) {
    return kErrorMissing;
  }

private:
  static DBHostContainers sNone;
  static inline DBHostContainers* sInstance = &sNone;
};

inline DBHostContainers DBHostContainers::sNone;

}  // namespace Velmar
