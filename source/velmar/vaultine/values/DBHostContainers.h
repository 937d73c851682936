#pragma once

#include <cstdint>
#include <memory>
#include <string>

#include "DBContainerPlace.h"
#include "HBKey.h"
#include "support/ByteBuffer.h"
#include "support/Coord.h"
#include "support/Error.h"
#include "support/QuadChar.h"
#include "support/Unistring.h"

namespace Velmar {

class DBBinaryData;
class DBContainerUses;
class DBFile;
class DBFileUser;
class DBFieldSpec;
class DBRecordCursor;
class DBStoredContainer;
class TransferLogUpdate;

// The containers of files that other processes share. The list of an entry's streams and the short ones come with the file's copy;
// the others are asked for here, and so is all that only the host can do. The floor that reaches hosts installs it. Whoever calls
// it holds no file's storage lock.
class DBHostContainers {
public:
  static DBHostContainers& Get() noexcept { return *sInstance; }
  static void Install(DBHostContainers* containers) noexcept { sInstance = containers ? containers : &sNone; }
  virtual ~DBHostContainers() = default;

  // Puts a value into the library of a table, where its field wants it: `folder` is that of open storage. The host keeps the
  // entry for this file user until he lets go of it. Without a field it gets the key that it has there.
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
  // The key that it has there by now. What a field gets has another one here until it is committed, and a host who was lost gets what he
  // had to keep again.
  virtual HBSerialKey<5> GetKeyAtHost(DBFile const& /*file*/, HBSerialKey<5> const& /*table*/,
                                      HBSerialKey<5> const& key) {
    return key;
  }
  // Whether there is another one by now than he was to keep: he has gone back to an older copy of his file.
  virtual bool HasAnother(DBFile const& /*file*/, HBSerialKey<5> const& /*table*/,
                          HBSerialKey<5> const& /*key*/) {
    return false;
  }
  // How many records have it, after that number was changed: for those who keep a container elsewhere.
  virtual Error AdjustReferenceCount(DBFileUser const& /*fileUser*/, HBSerialKey<5> const& /*table*/,
                                     HBSerialKey<5> const& /*key*/, std::int32_t /*delta*/,
                                     std::uint32_t& /*count*/) {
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
    CRC digest{};      // of the bytes, or of the whole value
    unistring host{};  // who says so: what he tells is nothing that another one has
    std::string
        secret{};  // that encrypts them on this machine's disk; empty: they may lie there as they come
  };
  using Uses = std::shared_ptr<DBContainerUses>;  // of the file, which may be closed at any time
  virtual Error Open(Uses const& /*uses*/, Stream const& /*stream*/, ByteBuffer& /*data*/) {
    return kErrorMissing;
  }
  // The same of what this process has put there, as long as the host keeps it for it: he may be lost, and has it no more. Whoever reads
  // it keeps its owner, who has the entry in his hands. False: somebody else has put it.
  virtual bool OpenSent(Uses const& /*uses*/, Stream const& /*stream*/,
                        std::shared_ptr<void const> const& /*owner*/, ByteBuffer& /*data*/) {
    return false;
  }
  virtual void KeepCopy(Stream const& /*stream*/, ByteBuffer const& /*data*/) {
  }  // of somebody who has them here
  virtual bool IsHere(Stream const& /*stream*/) { return true; }
  virtual Error Fetch(Uses const& /*uses*/, Stream const& /*stream*/) { return kErrorMissing; }  // all of it

  // What the host does with an entry, for somebody who may have it.
  struct Entry {
    HBSerialKey<5> table;
    HBSerialKey<5> key;
  };
  // A small picture of it, encrypted unless it lies openly there.
  virtual Error GetThumbnail(DBFileUser const& /*fileUser*/, Entry const& /*entry*/,
                             CoordSize const& /*size*/, ByteBuffer& /*bytes*/, bool& /*isEncrypted*/) {
    return kErrorNotPossible;
  }
  virtual Error Verify(Uses const& /*uses*/, Entry const& /*entry*/, bool /*checkData*/) {
    return kErrorNotPossible;
  }
  virtual Error GetURL(DBFileUser const& /*fileUser*/, Entry const& /*entry*/, unistring const& /*hint*/,
                       int /*type*/, unistring& /*url*/) {
    return kErrorNotPossible;
  }
  // Brings the value of a record to where its field wants it by now.
  virtual void Transfer(DBRecordCursor const& /*record*/, DBFieldSpec const& /*field*/,
                        unistring const& /*folder*/, TransferLogUpdate& /*log*/) {}

private:
  static DBHostContainers sNone;
  static inline DBHostContainers* sInstance = &sNone;
};

inline DBHostContainers DBHostContainers::sNone;

}  // namespace Velmar
