#pragma once

#include <cstdint>
#include <memory>

#include "DBData.h"
#include "DBError.h"
#include "DBKeys.h"
#include "HBPosition.h"

namespace Velmar {

class DBBundleLock;
class DBFileUser;
class RecoverInfo;

// A named place in a file where something of its schema or its accounts is described: a member of a catalog,
// or a catalog. It is read where it lies, and changed only while it is open, in a copy that its commit puts
// in place. One thread at a time.
class VELMAR_EXPORT DBCatalogCommon {
public:
  enum AccessMode : std::uint32_t {
    kAccessNormal = 0,     // a member has its catalog's mode
    kAccessTemporary = 1,  // commits go to the temporary file: recovery works there first
    kAccessDirect = 2,     // changes are made in the file itself
    kAccessPrivate = 3,    // lives in the temporary file alone, without locks
  };

  virtual ~DBCatalogCommon();
  // While somebody holds it, clean-ups of temporary files leave it where it is. It holds itself while it is open.
  void HoldKey();
  void ReleaseKey() noexcept;
  DBCatalogCommon(DBCatalogCommon const&) = delete;
  DBCatalogCommon& operator=(DBCatalogCommon const&) = delete;

  HBSerialKey<7> const& GetKey() const noexcept { return mKey; }
  virtual void SetKey(HBAbstractKey const& key);  // not while it is open
  virtual bool IsOpen() const noexcept { return mLock != nullptr; }
  bool IsNew() const noexcept { return mIsNew; }
  bool IsDirty() const noexcept { return mIsDirty; }
  void SetDirty(bool dirty) noexcept { mIsDirty = dirty; }

  virtual DBFileUser& GetFileUser() const = 0;
  virtual AccessMode GetAccessMode() const { return mAccessMode; }
  virtual void SetAccessMode(AccessMode mode) { mAccessMode = mode; }
  virtual void GetKeyPath(HBAbstractKey& path) const = 0;  // from the root of the tree where it lies
  virtual DBBundleLock* GetLock() const { return mLock.get(); }
  virtual void ClearCachedData() {}
  virtual unistring GetCatalogName() const = 0;

  // On the node of its data, or on one below; `create` makes that one while it is open.
  bool GetDataPos(HBPosition& position) const;
  bool GetDataPos(HBPosition& position, HBAbstractKey const& key, bool create) const;

  // Small values by name. What is missing reads as empty, 0 or false. Numbers are read only at their exact
  // width.
  unistring GetMemberData(HBAbstractKey const& key) const;
  bool GetMemberData(HBAbstractKey const& key, DBData& value, DBDataType type) const;
  bool GetMemberData(HBAbstractKey const& key, HBAbstractKey& value, std::uint16_t room) const;
  bool GetMemberData(HBAbstractKey const& key, void* bytes, std::uint32_t& length, std::uint32_t room) const;
  template <class T>
  bool GetMemberDataSwapped(HBAbstractKey const& key, T& value) const {
    HBPosition position;
    value = 0;
    return GetDataPos(position) && position.GetSwapped(key, value);
  }
  // Do nothing unless it is open. Empty values and 0 have no node.
  virtual void SetMemberData(HBAbstractKey const& key, unistring const& text);
  void SetMemberData(HBAbstractKey const& key, void const* bytes, std::uint32_t length);
  void SetMemberData(HBAbstractKey const& key, HBAbstractKey const& value);
  template <class T>
  void SetMemberDataSwapped(HBAbstractKey const& key, T value) {
    HBPosition position;
    if (!BeginWrite(position)) return;
    if (value == 0) {
      position.Delete(key);
    } else {
      position.PutSwapped(key, value);
    }
  }

  bool HasTag(unistring const& tag) const;
  void AddTag(unistring const& tag);
  void RemoveTag(unistring const& tag);
  unistring GetTagListString() const { return GetMemberData(KTags); }
  void SetTagListString(unistring const& tags) { SetMemberData(KTags, tags); }

  HBSerialKey<9> GetModCount() const;  // grows with every commit

  // Whether an error of the disk has closed the temporary file: what an edit has changed reads as nothing then.
  bool HasLostCopies() const;
  // For a change of its file that has failed when a part of it was stored: that must not reach the disk, and a closed file keeps
  // what it had before.
  void GiveUpHalf() const;

  // For all who read more than one value of an object, or one that is long: `read` is called again when
  // somebody stored a change meanwhile. It may find what does not fit together until then, and leaves nothing
  // of an earlier call behind.
  template <class Read>
  void ReadInOnePiece(Read&& read) const {
    for (std::uint32_t version = GetSettledVersion();;) {
      read();
      std::uint32_t const after = GetSettledVersion();
      if (after == version) return;
      version = after;
    }
  }

protected:
  explicit DBCatalogCommon(HBAbstractKey const& key);
  virtual void GetDataPosKey(HBAbstractKey& key) const {
    key = KNull;
  }  // the node of the data, below its path
  bool WorksInFile() const { return GetAccessMode() == kAccessNormal || GetAccessMode() == kAccessDirect; }
  DBError MayWorkDirectly() const;  // asked in each mode
  // The tree where it lies now.
  virtual HBPosition GetRoot() const;
  static HBPosition GetMainRoot(DBFileUser const& fileUser);
  static HBPosition GetTempRoot(DBFileUser const& fileUser);
  std::uint32_t GetSettledVersion() const;  // of what it reads: its own copy stays the same
  bool BeginWrite(HBPosition& position);
  void IncrementModCount();
  bool RecoverModCount(RecoverInfo& info);

  std::unique_ptr<DBBundleLock> mLock;  // its own; what is changed lies below the lock's position
  bool mIsNew = false;
  bool mIsDirty = false;
  void ForgetHolds() noexcept;  // its file user goes

private:
  struct HeldKey;
  std::unique_ptr<HeldKey> mHeldKey;
  HBSerialKey<7> mKey;
  AccessMode mAccessMode = kAccessNormal;
};

}  // namespace Velmar
