#pragma once

#include <cstdint>
#include <memory>

#include "DBFieldSpec.h"
#include "DBMemberOrdering.h"
#include "DBPrivileges.h"
#include "DBSortSpec.h"

namespace Velmar {

class DBValueListCatalog;

// Values to choose from: those that somebody has typed, those of a field, or the list of another file. This
// is the definition alone; a DBValueListIterPtr reads the values. Without full access it can only be of fields that its maker sees in all
// records of the file: else its commit answers 9.
class VELMAR_EXPORT DBValueList : public DBCatalogMember {
public:
  enum ValueListType : std::uint8_t { kCustomValues = 0, kFieldValues = 1, kExternalList = 2 };
  enum Options : std::uint16_t {
    kOnlyRelated = 0x0001,        // values of the records that are related to the current one
    kSortBySecondary = 0x0002,    // by the second field
    kShowOnlySecondary = 0x0004,  // the first one is what gets entered
  };
  struct Definition {
    std::uint8_t type = kCustomValues;
    std::uint16_t options = 0;  // applications have the other bits
    DBFieldSpec primary;
    DBFieldSpec secondary;  // shown beside it; without a table there is none
    HBSerialKey<5> startTable = KUnknown;
    HBSerialKey<7> externalFile = KUnknown;
    HBSerialKey<7> externalList = KUnknown;
    unistring separator = u" ";
    DBSortSpec sortSpec;  // only the language of its first entry counts: values always ascend
  };

  DBValueList(DBValueListCatalog& catalog, HBAbstractKey const& key);
  DBValueList(DBFileUser const& fileUser, HBAbstractKey const& key);
  void ClearCachedData() override;

  // 9: the privilege set does not allow it.
  DBError Create(HBAbstractKey const* key = nullptr) override;
  DBError Duplicate(DBCatalogMember const& source) override;
  DBError Open(bool ignoreCheckOut = false) override;
  DBError OpenCustomListEdit();  // to change the typed values alone, which takes less
  DBError Delete(InteractiveErrorHandler* handler = nullptr) override;
  DBError SetName(unistring const& name) override;
  DBError ValidateName(unistring const& name) const override;

  // Setters do nothing unless the list is open.
  Definition const& GetDefinition() const;
  ValueListType GetType() const { return static_cast<ValueListType>(GetDefinition().type); }
  std::uint16_t GetOptions() const { return GetDefinition().options; }
  bool HasOptions(std::uint16_t mask) const { return (GetOptions() & mask) == mask; }
  DBFieldSpec const& GetPrimaryFieldSpec() const { return GetDefinition().primary; }
  DBFieldSpec const& GetSecondaryFieldSpec() const { return GetDefinition().secondary; }
  HBSerialKey<5> const& GetStartTable() const { return GetDefinition().startTable; }
  HBSerialKey<7> const& GetExternalFileReference() const { return GetDefinition().externalFile; }
  HBSerialKey<7> const& GetExternalValueListKey() const { return GetDefinition().externalList; }
  unistring const& GetSeparator() const { return GetDefinition().separator; }
  DBSortSpec const& GetSortSpec() const { return GetDefinition().sortSpec; }
  void SetType(ValueListType type) {
    Change([&](Definition& d) { d.type = type; });
  }
  void SetOptions(std::uint16_t options) {
    Change([&](Definition& d) { d.options = options; });
  }
  void SetPrimaryFieldSpec(DBFieldSpec const& field) {
    Change([&](Definition& d) { d.primary = field; });
  }
  void SetSecondaryFieldSpec(DBFieldSpec const& field) {
    Change([&](Definition& d) { d.secondary = field; });
  }
  void SetStartTable(HBSerialKey<5> const& table) {
    Change([&](Definition& d) { d.startTable = table; });
  }
  void SetSeparator(unistring const& separator) {
    Change([&](Definition& d) { d.separator = separator; });
  }
  void SetSortSpec(DBSortSpec const& spec) {
    Change([&](Definition& d) { d.sortSpec = spec; });
  }
  void SetExternal(HBSerialKey<7> const& file, HBSerialKey<7> const& list);

  // The typed values, a line for each, which ends with u'\r' as in all texts. False when there are none. Those that a copy has brought from a
  // file of another language stand as they were typed there, and iterators read them so.
  bool GetCustomListData(Text& values) const;
  void SetCustomListData(Text const& values);

  bool IsCustomList() const;  // or stands for one of another file
  // Whether it shows a second field; with a mask, only when one of these options is set, too.
  static bool HasSecondaryField(DBValueList const& list, std::uint16_t mask = 0);
  bool SupportsAutoComplete() const;
  // The list that one of another file stands for in the end. 100: the file can't be reached; 108: it has no
  // such list; 8205: the lists refer to each other.
  static DBError ResolveExternalValueList(DBValueList const& list, std::shared_ptr<DBFileUser>& fileUser,
                                          HBSerialKey<7>& key);
  static DBError CycleCheck(DBValueList const& list);
  bool DoRecover(Task& task, RecoverInfo& info) override;

private:
  template <class Action>
  void Change(Action&& action) {
    if (!IsOpen() || mChangesOnlyValues) return;
    GetDefinition();
    action(mDefinition);
    PutDefinition();
  }
  void PutDefinition();

  void ReadDefinition() const;
  mutable Definition mDefinition;
  mutable bool mIsLoaded = false;
  bool mChangesOnlyValues = false;
};

// By kind, and those of one kind by name.
class VELMAR_EXPORT M_DBValueListTypeList : public DBMemberOrdering {
public:
  HBKey<2> GetOrderedListKey() const override { return KTypeList; }
  bool Update(DBCatalogMember& member, bool deleting) override;

protected:
  explicit M_DBValueListTypeList(DBCatalog& catalog) : DBMemberOrdering(catalog) {}
};

// The value lists of a file, and who may see and change which.
class VELMAR_EXPORT DBValueListCatalog : public DBCatalog,
                                         public M_DBNameList,
                                         public M_DBCustomList,
                                         public M_DBValueListTypeList {
public:
  explicit DBValueListCatalog(DBFileUser& fileUser);

  std::unique_ptr<DBCatalogMember> MakeMember(HBAbstractKey const& key) override {
    return std::make_unique<DBValueList>(*this, key);
  }
  void Abort() override;
  DBError MayStore(DBCatalogMember const* member, bool deleting) override;
  bool HasAccessControl() const override { return true; }
  bool HasAccessToMember(HBAbstractKey const& key) const override { return !IsValueListHidden(key); }
  // kNone: hidden. kReadOnly: seen, and its typed values may be changed.
  DBAccessLevel GetValueListAccess(HBAbstractKey const& key) const;
  bool IsValueListHidden(HBAbstractKey const& key) const {
    return GetValueListAccess(key) == DBAccessLevel::kNone;
  }
  bool AnyValueListEditable() const;

  // What a privilege set says of value lists: of all of them, and of those with a level of their own.
  static DBAccessLevel GetDefaultPrivileges(DBPrivileges const& set);
  static void SetDefaultPrivileges(DBPrivileges& set, DBAccessLevel level);
  static DBAccessLevel GetPrivileges(DBPrivileges const& set, HBAbstractKey const& list);
  static void SetPrivileges(DBPrivileges& set, HBAbstractKey const& list, DBAccessLevel level);
  static void ResetPrivileges(DBPrivileges& set, HBAbstractKey const& list);
  static void ResetAllPrivileges(DBPrivileges& set);
  static bool AllPrivilegesDefaulted(DBPrivileges const& set);
};

}  // namespace Velmar
