#pragma once

#include <array>
#include <cstdint>
#include <map>
#include <memory>
#include <mutex>
#include <vector>

#include "DBCalcFormula.h"
#include "DBMemberOrdering.h"
#include "DBSecurityCatalog.h"

namespace Velmar {

class DBAbstractRidList;
class DBPrivilegesCatalog;
class DBRidList;
class DBTableProxy;

enum class DBAccessLevel : std::uint8_t { kNone = 1, kReadOnly = 2, kReadWrite = 3 };

// What a privilege set allows in one table: with its records, and with those of its fields that have no level
// of their own. One thread at a time; copies are cheap.
class VELMAR_EXPORT DBAccess {
public:
  enum Selector : std::uint8_t { kCreate = 0, kView = 1, kEdit = 2, kDelete = 3 };
  // Limited rows are those for which a formula is true. One that compares people says
  // Exact ( Lower ( Owner ) ; Lower ( Get ( AccountName ) ) ), since = takes Hùng for Hung, and the name has the letter case of the login.
  // kCreate has no limited rows: with kLimitedRows nobody creates any. Who may create records sees and changes his own whatever formulas
  // say, as long as his login lasts: a report that he has made, also when somebody has signed it meanwhile.
  enum RowLevel : std::uint8_t { kNoRows = 0, kAllRows = 1, kLimitedRows = 2 };

  DBAccess() = default;                                               // nothing is allowed
  DBAccess(DBFileUser const& fileUser, HBSerialKey<5> const& table);  // for the login of the file user
  friend bool operator==(DBAccess const& a, DBAccess const& b) noexcept;

  RowLevel GetRowAccessLevel(Selector selector) const;
  void SetRowAccessLevel(Selector selector, RowLevel level) noexcept { mRows[selector] = level; }
  DBAccessLevel GetDefaultFieldAccess() const noexcept { return mFields; }
  void SetDefaultFieldAccess(DBAccessLevel level) noexcept { mFields = level; }
  DBCalcFormula const* GetAccessFilter(Selector selector) const noexcept;  // null unless the rows are limited

  bool HasAnyAccess() const;
  bool HasRowAccess(Selector selector, DBCursor const* cursor) const;  // for the record of the cursor
  bool AllowsRow(Selector selector, DBCursor const& cursor) const;     // the same, whoever asks

  // Users see and finish the records that they have created, whatever formulas say of them meanwhile.
  static void NoteCreatedRow(DBFileUser const& fileUser, HBSerialKey<5> const& table,
                             HBSerialKey<9> const& row);
  static void AddCreatedRows(DBFileUser const& fileUser, HBSerialKey<5> const& table,
                             DBAbstractRidList& rows);
  static void AddCreatedRows(HBPosition const& notes, HBSerialKey<5> const& table, DBAbstractRidList& rows);
  static void ForgetCreatedRow(DBFileUser const& fileUser, HBSerialKey<5> const& table,
                               HBSerialKey<9> const& row);
  static bool WasCreatedHere(DBFileUser const& fileUser, DBCursor const& cursor);
  static bool WasCreatedHere(DBFileUser const& fileUser, HBSerialKey<5> const& table,
                             HBSerialKey<9> const& row);
  static bool WasCreatedHere(HBPosition const& notes, HBSerialKey<5> const& table, HBSerialKey<9> const& row);

  // As it is stored; see DBAccess.cpp.
  static HBKey<2> GetFormulaKey(Selector selector) noexcept;
  void Load(HBPosition& node, DBFileUser const& fileUser);
  void Save(HBPosition& node) const;
  void UpdateCRC(CRCContext& context) const;

private:
  bool HasGlobalAccess() const;

  std::array<RowLevel, 4> mRows{};
  class Formula;
  std::array<std::shared_ptr<Formula>, 4> mFormulas;
  DBAccessLevel mFields = DBAccessLevel::kNone;
  DBFileUser const* mFileUser = nullptr;  // none while it is only looked at
};

VELMAR_EXPORT bool operator==(DBAccess const& a, DBAccess const& b) noexcept;

// What the accounts that use it may do. Changes need it open, and do nothing otherwise. A new set allows nothing:
// tables are opened by SetDefaultTableAccess and SetTableAccess, value lists by DBValueListCatalog::SetDefaultPrivileges.
//
// What a set hides of a shared file stays at the host. It comes to a guest's process, where a program made for that could read it, as
// far as the engine there reads it for its user:
//   - of all records, hidden ones among them: fields that relate records or sort related ones, that the rules of the set read, and that
//     checks of his entries compare with other records
//   - of records that he sees: also fields of which something that he sees is calculated, and those that his changes calculate, enter
//     or check
//   - all records of a table whose rule for viewing asks for more than the record itself and its user: for related records, global
//     values, variables or the time. Its answer may be another one at any moment
//   - all fields, where such a formula names fields while it runs, as with Evaluate, GetField and functions of plug-ins
// Definitions, the numbers of records and how often each was changed are no secrets. The logins of one process share what it gets.
class VELMAR_EXPORT DBPrivileges : public DBCatalogMember {
public:
  // The engine heeds these options; applications have the others.
  enum FileOptions : std::uint16_t {
    kCreateValueLists = 0x0001,
    kChangeOwnPassword = 0x0004,
    kManageExtendedPrivileges = 0x0008,
    kManageAccounts = 0x0010,
    kCopyFile = 0x0200,
    kCreateScripts = 0x0800,
    kCreateLayouts = 0x1000,
    kNormalMenus = 0x6000,
  };
  // For a kind of objects or one of them: the access to the object, and three that applications define.
  using AccessQuad = std::array<DBAccessLevel, 4>;

  static HBSerialKey<7> const& KFullAccess() noexcept;
  static HBSerialKey<7> const& KDataEntry() noexcept;
  static HBSerialKey<7> const& KReadOnly() noexcept;

  DBPrivileges(DBPrivilegesCatalog& catalog, HBAbstractKey const& key);
  DBPrivileges(DBFileUser const& fileUser, HBAbstractKey const& key);

  unistring GetName() const override;  // in the language of the resources
  unistring GetNameNonLocalized() const;
  unistring GetDescription() const;
  void SetDescription(unistring const& text) { SetMemberData(KDescription, text); }

  std::uint16_t GetFileOptions() const;
  void SetFileOptions(std::uint16_t options);
  bool HasFileOptions(std::uint16_t options) const { return (GetFileOptions() & options) == options; }
  bool HasGlobalAccess() const noexcept { return GetKey() == KIndex; }
  std::uint16_t GetPasswordExpiration() const;  // in days; 0: never
  void SetPasswordExpiration(std::uint16_t days);
  std::uint16_t GetMinPasswordLength() const;
  void SetMinPasswordLength(std::uint16_t length);

  // Tables without a rule of their own have the usual one.
  DBAccess GetDefaultTableAccess() const;
  void SetDefaultTableAccess(DBAccess const& access);
  DBAccess GetTableAccess(HBSerialKey<5> const& table) const;
  void SetTableAccess(HBSerialKey<5> const& table, DBAccess const& access);
  void ResetTableAccess(HBSerialKey<5> const& table);
  void ResetAllTableAccess();
  std::vector<HBSerialKey<5>> GetTables() const;  // with a rule of their own
  bool AllTableAccessDefaulted() const { return GetTables().empty(); }

  DBAccessLevel GetFieldAccess(HBSerialKey<5> const& table, HBAbstractKey const& field) const;
  void SetFieldAccess(HBSerialKey<5> const& table, HBAbstractKey const& field, DBAccessLevel level);
  void ResetFieldAccess(HBSerialKey<5> const& table, HBAbstractKey const& field);
  void ResetAllFieldAccess(HBSerialKey<5> const& table);
  std::vector<HBSerialKey<5>> GetFields(HBSerialKey<5> const& table) const;  // with a level of their own
  bool AllFieldAccessDefaulted(HBSerialKey<5> const& table) const { return GetFields(table).empty(); }

  // The formula of limited rows. A missing one is an empty text. 8000: the set is not open.
  DBError GetCalculationText(HBSerialKey<5> const& table, DBAccess::Selector selector,
                             HBSerialKey<5>& context, Text& text, Locale const& locale) const;
  DBError SetCalculation(HBSerialKey<5> const& table, DBAccess::Selector selector,
                         HBSerialKey<5> const& context, Text const& text, Locale const& locale);
  bool CalculationUsesField(std::vector<HBSerialKey<5>> const& tables, HBSerialKey<5> const& field) const;
  void StripAllCalculationText();

  // Objects of an application, by their kinds: KLayoutDefs, KScriptDefs, KValueLists and others.
  AccessQuad GetDefaultApplicationAccess(HBAbstractKey const& kind) const;
  void SetDefaultApplicationAccess(HBAbstractKey const& kind, AccessQuad const& access);
  AccessQuad GetApplicationAccess(HBAbstractKey const& kind, HBAbstractKey const& object) const;
  void SetApplicationAccess(HBAbstractKey const& kind, HBAbstractKey const& object, AccessQuad const& access);
  void ResetApplicationAccess(HBAbstractKey const& kind, HBAbstractKey const& object);
  void ResetAllApplicationAccess(HBAbstractKey const& kind);
  bool AllApplicationAccessDefaulted(HBAbstractKey const& kind) const;
  DBAccessLevel GetMaxApplicationAccess(HBAbstractKey const& kind, unsigned element) const;  // of all objects

  void AllowModificationsOfBuiltIns(bool allow) noexcept { mAllowsBuiltIns = allow; }
  DBError Open(bool ignoreCheckOut = false) override;  // 217: the three sets of every file don't change
  DBError Delete(InteractiveErrorHandler* handler = nullptr) override;  // 8401, 8406: an account uses it
  // In another file the rules are for what has the same names there. Where something with a rule has no namesake, only what has a rule is
  // open. 8402: full access is given by one set alone.
  DBError Duplicate(DBCatalogMember const& source) override;
  DBError ValidateName(unistring const& name) const override;
  DBError Validate(InteractiveErrorHandler* handler) override;  // 8403: new objects could not be changed
  void ClearCachedData() override;
  CRC ComputeCRC() const override;
  void SetBuiltInRights();  // those that the set has in every file; nothing for others
  bool DoRecover(Task& task, RecoverInfo& info) override;

protected:
  DBError DoCommitProcessing(InteractiveErrorHandler* handler) override;

private:
  bool GetTablePos(HBPosition& position, HBSerialKey<5> const& table) const;
  bool SetTablePos(HBPosition& position, HBSerialKey<5> const& table);
  DBAccess LoadTableAccess(HBSerialKey<5> const& table) const;

  mutable std::mutex mTablesMutex;
  mutable std::map<HBSerialKey<5>, DBAccess> mTables;  // what records were asked about, while it is not open
  mutable std::uint32_t mTablesVersion = 0;            // DBFileUser::GetAccessVersion at that time
  bool mAllowsBuiltIns = false;
};

// The privilege sets of a file, of which each account has one.
class VELMAR_EXPORT DBPrivilegesCatalog : public DBSecurityCatalog,
                                          public M_DBNameList,
                                          public M_DBCustomList,
                                          public M_DBCrcIndex {
public:
  explicit DBPrivilegesCatalog(DBFileUser& fileUser);

  DBError Create() override;  // with "[Full Access]", "[Data Entry Only]" and "[Read-Only Access]"
  DBError Open(bool force = false) override;  // 207: only with full access
  std::unique_ptr<DBCatalogMember> MakeMember(HBAbstractKey const& key) override {
    return std::make_unique<DBPrivileges>(*this, key);
  }
  bool HasBeenTampered();
  DBError StripAllCalculationText();
  // The first set with a formula that uses the field of one of the occurrences; KUnknown when none does.
  HBSerialKey<7> FindFieldReference(std::vector<HBSerialKey<5>> const& tables, HBSerialKey<5> const& field);

protected:
  bool DoPostMemberRecover(Task& task, RecoverInfo& info) override;
};

}  // namespace Velmar
