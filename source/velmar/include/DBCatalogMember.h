#pragma once

#include <cstdint>

#include "DBCatalogCommon.h"
#include "IObjectTransfer.h"

namespace Velmar {

class DBCatalog;
class DBSchema;
class M_DBNameList;
class Task;

// Something that a catalog lists: a table, a field, an account. Made for a key, which may name a member or
// become that of a new one. Opened once more while it is open, the inner commit or abort ends the inner
// changes alone. When its file is closed, or the DBSchema that it belongs to has gone, what it has not committed is lost, and nothing
// may be asked of it any more but its key: whoever opens the file again makes another one.
class VELMAR_EXPORT DBCatalogMember : public DBCatalogCommon {
public:
  enum Flags : std::uint64_t {
    kMNone = 0,
    kMFolderBegin = 0x01,
    kMFolderEnd = 0x02,
    kMFolderCollapsed = 0x04,
    kMHidden = 0x08,
    kMSeparator = 0x10,
    kMCheckedOut = 0x20,
    kMFolderStateMask = 0x1F,
    kMAllFlagsMask = 0x3F,
  };
  static constexpr std::uint32_t kMaxNameLength = 100;  // characters as people count them
  static unistring const FolderEndName;

  ~DBCatalogMember() override;

  DBCatalog& GetParentCatalog() const noexcept { return *mCatalog; }
  bool IsOpen() const noexcept override { return mLock != nullptr || mInCatalogLock; }
  DBFileUser& GetFileUser() const override;
  AccessMode GetAccessMode() const override;
  void GetKeyPath(HBAbstractKey& path) const override;
  DBBundleLock* GetLock() const override;
  unistring GetCatalogName() const override;
  void ClearCachedData() override;
  bool Exists() const;
  bool IsTouched(HBAbstractKey const& path) const;  // it lies there or below
  virtual DBSchema* GetSchemaPtr() const { return nullptr; }

  // 309: checked out; 8000: its catalog must be open first; 8003: somebody else changes it. A commit of what isn't open does nothing (0).
  // Without `abortOnError` the edit stays open after an error. One that has lost its host is refused each time (20603), until Abort.
  virtual DBError Open(bool ignoreCheckOut = false);
  virtual DBError Commit(bool abortOnError = true, InteractiveErrorHandler* handler = nullptr);
  virtual void Abort();
  virtual DBError Create(HBAbstractKey const* key = nullptr);
  // A copy names others by the same keys. In another table or file these are other ones, or nothing: what a field calculates, looks up
  // or sums up is to be set anew there, formulas by their texts.
  virtual DBError Duplicate(DBCatalogMember const& source) { return CreateCopy(source); }
  virtual DBError Delete(InteractiveErrorHandler* handler = nullptr);
  virtual DBError Validate(InteractiveErrorHandler*) { return 0; }

  virtual unistring GetName() const { return GetMemberData(KName); }
  // 11: too long, empty or with control characters; 12: another has it; 8200: stored, but with spaces at an
  // end or, of a table or a field, with something that formulas take for more than a name ("-"): there it stands in ${ }.
  virtual DBError SetName(unistring const& name);
  virtual DBError ValidateName(unistring const& name) const { return BasicValidateName(name); }
  static bool IsValidNameLength(unistring const& name);
  static DBError BasicValidateName(unistring const& name);
  static DBError NameHasLeadingTrailingSpaces(unistring const& name);
  static DBError CleanNameForConversion(unistring& name, bool strip);

  virtual std::uint64_t GetMemberFlags() const;
  virtual void SetMemberFlags(std::uint64_t flags);  // the framework's six; the others stay
  virtual std::uint64_t GetPrivateMemberFlags() const;
  virtual void SetPrivateMemberFlags(std::uint64_t flags);
  bool HasMemberFlags(std::uint64_t mask) const { return (GetMemberFlags() & mask) == mask; }
  bool HasAnyMemberFlag(std::uint64_t mask) const { return (GetMemberFlags() & mask) != 0; }
  bool IsFolderBegin() const { return HasMemberFlags(kMFolderBegin); }
  bool IsFolderEnd() const { return HasMemberFlags(kMFolderEnd); }
  bool IsFolderEntry() const { return HasAnyMemberFlag(kMFolderBegin | kMFolderEnd); }
  bool IsHidden() const { return HasMemberFlags(kMHidden); }
  bool IsCheckedOut() const { return HasMemberFlags(kMCheckedOut); }
  std::uint64_t GetFolderState() const { return GetMemberFlags() & kMFolderStateMask; }
  void SetFolderState(std::uint64_t state) {
    SetMemberFlags((GetMemberFlags() & ~std::uint64_t{kMFolderStateMask}) | (state & kMFolderStateMask));
  }
  void CheckOut() { SetMemberFlags(GetMemberFlags() | kMCheckedOut); }
  void CheckIn() { SetMemberFlags(GetMemberFlags() & ~std::uint64_t{kMCheckedOut}); }

  DBError GetCRC(CRC& crc) const;  // 10 when it keeps none
  // Of its data as they are now. It is another one than the kept one when somebody else has changed them.
  virtual CRC ComputeCRC() const {
    CRC kept;
    static_cast<void>(GetCRC(kept));
    return kept;
  }

  // Repairs what a damaged file has left of it. Called with the member open; true when it has to be committed. It may
  // also delete itself, when it is nothing any more.
  virtual bool DoRecover(Task& task, RecoverInfo& info);
  // Gives it a name when it has none, or one that another member has, too.
  bool RecoverName(RecoverInfo& info, M_DBNameList const& names);

  // Hands it to what an application writes or reads it with; null when there is none.
  IObjectTransfer::Results CallSerializeToXML(IObjectTransfer::Results const& results, QN_XML_Result* parent,
                                              IObjectTransfer* transfer) const;
  IObjectTransfer::Results CallDeserializeFromXML(IObjectTransfer::Results const& results,
                                                  QN_XML_Result* parent, IObjectTransfer* transfer);

protected:
  DBCatalogMember(DBCatalog& catalog, HBAbstractKey const& key);
  bool HasCatalog() const noexcept { return mCatalog != nullptr; }  // else it has outlasted that
  DBError CreateCopy(DBCatalogMember const& source, HBAbstractKey const* key = nullptr);
  HBPosition GetRoot() const override;

  // Called with the member open; an error ends the commit or the deletion.
  virtual DBError DoCommitProcessing(InteractiveErrorHandler* handler) { return Validate(handler); }
  virtual DBError DoDeleteProcessing(InteractiveErrorHandler*) { return 0; }
  virtual void DoAbortProcessing() {}
  // Puts the edit in place, or takes the member out, with all that belongs to it in the file.
  virtual DBError StoreCommitted(bool deleting) { return Store(deleting); }

private:
  friend class DBCatalog;
  void GetPath(HBAbstractKey& path, HBAbstractKey const& list) const;
  HBKey<30> GetStoredPath() const;
  DBError DoOpen();
  DBError Store(bool deleting);
  void PutInPlace(bool deleting);
  void DropCopies();
  void Close() noexcept;

  DBCatalog* mCatalog;
  bool mInCatalogLock = false;  // open below the lock of its catalog
  std::uint32_t mLevel = 0;     // of nested openings
  mutable bool mFlagsAreLoaded = false;
  mutable bool mPrivateFlagsAreLoaded = false;
  mutable std::uint64_t mFlags = 0;
  mutable std::uint64_t mPrivateFlags = 0;
};

}  // namespace Velmar
