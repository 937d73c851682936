#pragma once

#include <cstdint>

#include "DBCatalog.h"

namespace Velmar {

// An order of a catalog's members besides that of their keys, kept below the catalog's data. Catalogs have
// theirs as bases; the catalog keeps them right when its members change.
class VELMAR_EXPORT DBMemberOrdering {
public:
  virtual ~DBMemberOrdering() = default;
  virtual HBKey<2> GetOrderedListKey() const = 0;
  virtual bool Update(DBCatalogMember& member, bool deleting) = 0;  // whether the order changed
  std::vector<HBSerialKey<7>> GetKeys() const;                      // all members, in order
  void Rebuild();                                                   // while the catalog is open
  // The same for what a damaged file has left of it; whether it was another order.
  virtual bool MixInRecover(RecoverInfo& info);

protected:
  explicit DBMemberOrdering(DBCatalog& catalog);
  DBCatalogList GetOrderedList() const;
  bool FindOrderedKey(DBCatalogList& list, HBAbstractKey const& member, HBAbstractKey& ordered) const;
  // Puts a member under its key in the order, and takes it away from where it was.
  bool MoveTo(DBCatalogMember& member, bool deleting, HBAbstractKey const& ordered);
  void LogRecovery(RecoverInfo& info) const;

  DBCatalog& mCatalog;
  bool mIsRebuilding = false;  // and has no member that comes
};

// By name, without regard to letter case. Finds members by their names and keeps them apart.
class VELMAR_EXPORT M_DBNameList : public DBMemberOrdering {
public:
  HBKey<2> GetOrderedListKey() const override { return KNameList; }
  bool Update(DBCatalogMember& member, bool deleting) override;
  // False, or an empty key, also for members that the login may not see, unless `anyAccess` is set.
  bool GetKeyByName(unistring const& name, HBAbstractKey& key, bool anyAccess = false,
                    bool skipFolderHeaders = false) const;
  HBSerialKey<7> GetKeyByName(unistring const& name) const {
    HBSerialKey<7> key;
    GetKeyByName(name, key);
    return key;
  }
  virtual bool IsNameUnique(unistring const& name, HBAbstractKey const& exceptKey) const;

protected:
  explicit M_DBNameList(DBCatalog& catalog) : DBMemberOrdering(catalog) {}

private:
  bool FindName(HBKey<255> const& nameKey, HBAbstractKey& key, bool anyAccess, bool skipFolderHeaders) const;
};

// In the order that users give them: 1, 2, 3 and so on.
class VELMAR_EXPORT M_DBCustomList : public DBMemberOrdering {
public:
  HBKey<2> GetOrderedListKey() const override { return KCustomList; }
  bool Update(DBCatalogMember& member, bool deleting) override;
  void ShiftItemPosition(std::uint32_t position, std::int32_t shift);
  // By the places that an iterator in this order shows, whatever it leaves out.
  void ShiftItemPosition(DBCatalog::DBMemberIterator& iterator, std::uint32_t index, std::int32_t shift);
  void RebuildOrdering(DBCatalog::DBMemberIterator& iterator, bool reverse);
  void SetNewItemShiftCount(std::int32_t count) noexcept { mNewItemShiftCount = count; }
  bool MixInRecover(RecoverInfo& info) override;

protected:
  explicit M_DBCustomList(DBCatalog& catalog) : DBMemberOrdering(catalog) {}

private:
  std::int32_t mNewItemShiftCount = 0;
};

// By the digest of their data, to find one with the same.
class VELMAR_EXPORT M_DBCrcIndex : public DBMemberOrdering {
public:
  HBKey<2> GetOrderedListKey() const override { return KGlobal; }
  bool Update(DBCatalogMember& member, bool deleting) override;
  bool GetFirstKeyByCRC(CRC const& crc, HBAbstractKey& key) const;

protected:
  explicit M_DBCrcIndex(DBCatalog& catalog) : DBMemberOrdering(catalog) {}
};

// Makes names that nobody has yet by counting up a number at their end.
class VELMAR_EXPORT DBUniqueName {
public:
  explicit DBUniqueName(std::uint16_t maxLength) noexcept : mMaxLength(maxLength) {}
  virtual ~DBUniqueName() = default;
  virtual void RequestNewName(unistring& name);  // when numbers can't make it fit
  virtual bool IsUniqueName(unistring const& name) = 0;
  // With `truncate` long names lose their ends; `resourceSeparator` numbers them as copies.
  void MakeName(unistring& name, bool resourceSeparator, bool truncate);

private:
  std::uint16_t mMaxLength;
};

// In up to two catalogs; each may have one member that does not count.
class VELMAR_EXPORT DBCatalogUniqueName : public DBUniqueName {
public:
  DBCatalogUniqueName(std::uint16_t maxLength, M_DBNameList const* first, HBAbstractKey const& exceptFirst,
                      M_DBNameList const* second = nullptr,
                      HBAbstractKey const& exceptSecond = KUnknown) noexcept
      : DBUniqueName(maxLength),
        mFirst(first),
        mSecond(second),
        mExceptFirst(exceptFirst),
        mExceptSecond(exceptSecond) {}
  bool IsUniqueName(unistring const& name) override;
  static void AppendNameWithIndex(unistring& name, int index);

private:
  M_DBNameList const* mFirst;
  M_DBNameList const* mSecond;
  HBKey<7> mExceptFirst;
  HBKey<7> mExceptSecond;
};

// Among names in memory.
class VELMAR_EXPORT DBCatalogUniqueDisplayName : public DBUniqueName {
public:
  DBCatalogUniqueDisplayName(std::uint16_t maxLength, std::set<unistring> const& names) noexcept
      : DBUniqueName(maxLength), mNames(names) {}
  bool IsUniqueName(unistring const& name) override { return !mNames.contains(name); }

private:
  std::set<unistring> const& mNames;
};

}  // namespace Velmar
