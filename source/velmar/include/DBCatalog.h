#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <mutex>
#include <set>
#include <vector>

#include "DBCatalogMember.h"
#include "support/RefCounted.h"

namespace Velmar {

class DBCatalogList;
class DBMemberOrdering;

// All members of one kind in one file, as one file user sees them. Opened, it keeps all others from changing
// it, and its members change in its copy until it commits; members of some catalogs can also be opened by
// themselves.
class VELMAR_EXPORT DBCatalog : public DBCatalogCommon, public RefCountedObj {
public:
  enum Options : std::uint32_t {
    kLocksAllMembers = 0x01,  // members change only while the catalog is open
    kPreloadAllMembers = 0x02,
    kWaitForWriteLocks = 0x04,
    kPrefersAutoCommit = 0x08,  // for its users
    kNeedMemberNameUnique = 0x10,
    kIgnoreAllowsCatalogModFlag = 0x20,
    kNeedsFullAccess = 0x40,  // to change it: all others get 207
  };
  enum OrderingID : std::uint8_t { kByKey = 1, kByName = 2, kByType = 3, kByCustomOrder = 4 };

  class DBMemberFilter {
  public:
    virtual ~DBMemberFilter() = default;
    virtual bool MemberSatisfiesFilter(HBAbstractKey const& key) = 0;
  };
  class DBMemberIterator;

  ~DBCatalog() override;
  DBFileUser& GetFileUser() const override { return mFileUser; }
  std::uint32_t GetOptions() const noexcept { return mOptions; }
  bool LocksAllMembers() const noexcept { return mOptions & kLocksAllMembers; }
  void GetKeyPath(HBAbstractKey& path) const override { path = mPath; }
  HBKey<15> const& GetCatalogKeyPath() const noexcept { return mPath; }
  unistring GetCatalogName() const override;
  static unistring GetCatalogName(HBAbstractKey const& path, bool ofMember);
  bool IsTouched(HBAbstractKey const& path) const;
  bool Exists() const;

  // 309: checked out; 6: the file allows no changes; 8003: somebody else has it open. Errors of a commit are as with DBCatalogMember.
  virtual DBError Open(bool force = false);
  virtual DBError Commit(bool abortOnError = true, InteractiveErrorHandler* handler = nullptr);
  virtual void Abort();
  // Its node, in a new file or for a new table; it stays open. One that is there already is opened, and keeps what it has.
  virtual DBError Create();
  virtual DBError Validate(InteractiveErrorHandler*) { return 0; }
  // Whether the file user may put this member in place as it is now, or delete it; or the catalog's own data,
  // without a member. Asked for every change, wherever it comes from. 207: no.
  virtual DBError MayStore(DBCatalogMember const* member, bool deleting);

  virtual std::unique_ptr<DBCatalogMember> MakeMember(HBAbstractKey const& key) = 0;
  bool MemberExists(HBAbstractKey const& key) const;
  virtual bool ValidateMemberKey(HBAbstractKey const& key) const { return key.IsValidSerialKey(); }
  // For an empty key the next one; any other is registered, and -1 when a member has it.
  virtual DBError GenerateMemberKey(HBAbstractKey& key);
  HBSerialKey<7> GetLastMemberKey() const;
  std::uint32_t GetMemberCount(bool ignoreFolders = false);
  virtual bool HasAccessControl() const { return false; }
  virtual bool HasAccessToMember(HBAbstractKey const&) const { return true; }
  virtual std::uint64_t GetFolderState(HBAbstractKey const& key);
  unistring GetMemberName(HBAbstractKey const& key) const;
  // The members that an open catalog has changed, or has deleted.
  std::vector<HBSerialKey<7>> GetChangedMembers(bool deleted) const;
  bool HasNewOpenMembers(HBAbstractKey const* key = nullptr);  // any, or this one; a commit would lose them
  // A list in its data, also below another one.
  DBCatalogList GetList(HBAbstractKey const& path) const;

  bool IsCheckedOut() const;
  DBError CheckOut();
  DBError CheckIn();
  void GetDefaultOrdering(OrderingID& ordering, bool& ascending) const;
  void SetDefaultOrdering(OrderingID ordering, bool ascending);
  bool WriteDefaults();  // true when it opened the catalog for that, and the caller has to commit

  void ClearCachedData() override;
  virtual void ClearCachedData(HBAbstractKey const& key, DBCatalogMember const* spare);

  // Puts in order what a damaged file has left of it, and tells the log of it. True when something was repaired. A task
  // that is stopped leaves everything as it was. The name is what the task shows meanwhile, or its text.
  bool Recover(Task& task, unistring const& name, RecoverInfo& info);
  bool Recover(Task& task, std::uint32_t name, RecoverInfo& info);
  void RebuildNameListKeys(Task& task, unistring const& name, RecoverInfo& info);  // the order of names alone
  // Makes the lists of its members anew where they lie in the file, for somebody who has put members there and holds it.
  void RebuildListsInFile();

protected:
  DBCatalog(DBFileUser& fileUser, HBAbstractKey const& key, HBAbstractKey const& path, std::uint32_t options);
  // From here on an open catalog has the member among those that its edit changes, also when nobody has opened it.
  void TakeIntoEdit(HBAbstractKey const& key);
  void GetDataPosKey(HBAbstractKey& key) const override { key = KIndex; }
  virtual DBError DoCommitProcessing(InteractiveErrorHandler* handler) { return Validate(handler); }
  // Puts the edit in place, with all that belongs to it in the file.
  virtual DBError StoreCommitted() { return Store(false); }
  // The steps of that, for changes of which this is a part: a host may refuse them at their end, and what has been let go by then can't be
  // stored any more.
  DBError PutInPlace(bool onlyData);
  void LetGo(bool onlyData);
  virtual void DoAbortProcessing() {}
  // What Validate asks of the whole catalog, for a member that changes by itself.
  virtual DBError ValidateChange(DBCatalogMember const& /*member*/, bool /*deleting*/) { return 0; }
  // A list in its data that is large and follows from the rest: an edit begins without it and stores what it
  // made of it.
  virtual HBKey<2> GetDerivedListKey() const { return KNull; }
  virtual bool StoreDerivedList(HBPosition const& /*target*/, HBPosition const& /*edited*/) const {
    return true;
  }
  // After a member was put in place or taken out; true when the catalog's other data changed with it.
  virtual bool UpdateCatalog(DBCatalogMember& /*member*/, bool /*deleting*/) { return false; }

  // Steps of a recovery, with the catalog open: its own data before its members repair themselves, and what follows from
  // them.
  virtual bool DoRecover(Task& task, RecoverInfo& info);
  virtual bool DoPostMemberRecover(Task& /*task*/, RecoverInfo& /*info*/) { return false; }
  bool RecoverBalancedFolders(Task& task, RecoverInfo& info);

private:
  friend class DBCatalogMember;
  friend class DBMemberOrdering;
  friend class DBSchema;  // commits several catalogs together

  DBError DoOpen(HBAbstractKey const& key);
  DBError Store(bool onlyData);
  DBCatalogList GetNode(HBAbstractKey const& path) const;
  bool IsReadInPlace(HBAbstractKey const& list) const;
  void BeginData(HBPosition const& stored);
  bool StoreData(HBPosition const& target) const;
  bool StoreMembers(HBPosition const& target) const;
  // While it is open it keeps what it changes apart from what is stored.
  bool KeepsChangesApart() const noexcept;
  HBPosition GetStoredRoot() const;
  HBPosition GetMemberRoot(HBAbstractKey const& key) const;  // where a member lies that is not open
  void Close();
  DBError CheckName(DBCatalogMember const& member) const;
  // Around a member's commit or deletion. The first opens the data of a catalog that is not open, and LetGo(true) ends that afterwards.
  DBError BeginUpdate(DBCatalogMember& member, bool deleting, bool& wasOpen);
  DBError EndUpdate(DBCatalogMember& member, bool deleting, bool wasOpen);
  void AdjustMemberCount(std::int32_t delta);
  bool BeginRecovery(RecoverInfo& info);
  bool RecoverLists(Task& task, RecoverInfo& info);
  bool RecoverMemberList(RecoverInfo& info);
  bool RecoverMembers(Task& task, RecoverInfo& info);

  DBFileUser& mFileUser;
  HBKey<15> const mPath;
  std::uint32_t const mOptions;
  std::vector<DBMemberOrdering*> mOrderings;  // parts of the same object
  std::mutex mMembersMutex;
  std::set<DBCatalogMember*> mMembers;  // that exist in memory
};

// Walks the members of a catalog as they were when the walk began, by key or in one of its orders. Members
// that the user may not see are left out, and those that a filter refuses. One member object serves the whole
// walk. But what is still open when the walk goes on stays the member that it is, until it is committed, or the iterator goes.
class VELMAR_EXPORT DBCatalog::DBMemberIterator {
public:
  DBMemberIterator(DBCatalog& catalog, OrderingID ordering);
  virtual ~DBMemberIterator();

  void Reset(bool toEnd = false);
  bool Next(std::uint32_t count = 1);
  bool Prev(std::uint32_t count = 1);
  bool Get(std::uint32_t index);  // counted from 1 among the visible
  bool Get(HBAbstractKey const& key);
  DBCatalogMember& Current();         // one that does not exist when the iterator stands on none
  HBSerialKey<7> CurrentKey() const;  // KUnknown then
  std::uint32_t CurrentIndex() const noexcept { return mIndex; }
  bool IsValidMember() const noexcept { return mIndex >= 1 && mIndex <= mKeys.size(); }
  std::uint32_t GetNumberAccessible() {
    Load();
    return static_cast<std::uint32_t>(mKeys.size());
  }
  bool GetKeyByIndex(std::uint32_t index, HBAbstractKey& key);
  bool GetIndexByKey(HBAbstractKey const& key, std::uint32_t& index);
  // Among all members as they are now, not the visible alone; the last one for those beyond them.
  std::uint32_t GetTrueIndexFromIndex(std::uint32_t index) const;

  void SetIgnorePrivileges(bool ignore);
  bool GetIgnorePrivileges() const noexcept { return mIgnoresPrivileges; }
  void AddFilter(std::unique_ptr<DBMemberFilter> filter);
  bool HasFilters() const noexcept { return !mFilters.empty(); }
  void RemoveFilters();

private:
  bool IsShown(HBSerialKey<7> const& key) const;
  void Load();
  bool Arrive();
  std::vector<HBSerialKey<7>> ReadKeys() const;

  DBCatalog& mCatalog;
  OrderingID const mOrdering;
  std::unique_ptr<DBCatalogMember> mMember;
  std::vector<std::unique_ptr<DBCatalogMember>> mLeftMembers;  // some of them open
  std::vector<HBSerialKey<7>> mKeys;
  std::vector<std::unique_ptr<DBMemberFilter>> mFilters;
  std::uint32_t mIndex = 0;  // 0 before the first
  bool mIsLoaded = false;
  bool mIgnoresPrivileges;
};

// The same with members of their own class.
template <class Member>
class DBMemberTypedIterator : public DBCatalog::DBMemberIterator {
public:
  using DBMemberIterator::DBMemberIterator;
  Member& Current() { return static_cast<Member&>(DBMemberIterator::Current()); }
  Member* GetNext() { return Next() ? &Current() : nullptr; }
};

// By a part of the name; folders stay.
class VELMAR_EXPORT DBNameFilter : public DBCatalog::DBMemberFilter {
public:
  DBNameFilter(DBCatalog& catalog, unistring const& text) : mCatalog(catalog) { FilterByText(text); }
  void FilterByText(unistring const& text);
  bool MemberSatisfiesFilter(HBAbstractKey const& key) override;

private:
  DBCatalog& mCatalog;
  unistring mText;
};

// By what a member is. A folder is two of them, one where it begins and one where it ends.
class VELMAR_EXPORT DBTypeFilter : public DBCatalog::DBMemberFilter {
public:
  enum FilterType : std::uint32_t { kPlainMembers = 0, kFolderHeaders = 1, kAllButFolderEnds = 2 };
  DBTypeFilter(DBCatalog& catalog, FilterType type) : mCatalog(catalog), mType(type) {}
  bool MemberSatisfiesFilter(HBAbstractKey const& key) override;

private:
  DBCatalog& mCatalog;
  FilterType mType;
};

}  // namespace Velmar
