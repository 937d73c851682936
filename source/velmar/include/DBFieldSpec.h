#pragma once

#include <compare>
#include <cstdint>
#include <vector>

#include "HBKey.h"
#include "support/Locale.h"
#include "support/Unistring.h"

namespace Velmar {

class CRCContext;
class DBError;
class DBField;
class DBFileUser;
class DBTableAliasCatalog;
class SwapIStream;
class SwapOStream;

// One field of one table, and which of its repetitions. The table is a base table, a table occurrence or,
// with KUnknown, that of the context.
class VELMAR_EXPORT DBFieldSpec {
public:
  DBFieldSpec() noexcept : mTable(KUnknown), mField(KUnknown) {}
  DBFieldSpec(HBAbstractKey const& table, HBAbstractKey const& field, std::int16_t repetition = 1) noexcept
      : mTable(table), mField(field), mRepetition(repetition) {}
  explicit DBFieldSpec(HBKey<15> const& key) noexcept : DBFieldSpec() { Set(key); }

  HBSerialKey<5> const& GetTableKey() const noexcept { return mTable; }
  HBSerialKey<5> const& GetFieldKey() const noexcept { return mField; }
  std::int16_t GetRepetition() const noexcept { return mRepetition; }
  void SetTableKey(HBSerialKey<5> const& key) noexcept { mTable = key; }
  void SetFieldKey(HBAbstractKey const& key) noexcept { mField = key; }
  void SetRepetition(std::int16_t repetition) noexcept { mRepetition = repetition; }
  bool HasSpec() const noexcept { return !(mTable == KUnknown); }

  friend bool operator==(DBFieldSpec const& a, DBFieldSpec const& b) noexcept {
    return a.mTable == b.mTable && a.mField == b.mField && a.mRepetition == b.mRepetition;
  }
  friend bool operator<(DBFieldSpec const& a, DBFieldSpec const& b) noexcept;

  // Keys; their bytes are described in DBFieldSpec.cpp.
  void GetFieldRepetitionKey(HBAbstractKey& key) const noexcept;  // of the field's value in a record
  void GetFieldSpecKey(HBKey<15>& key) const noexcept;            // with the table, when it is known
  void Set(HBAbstractKey const& key) noexcept;                    // from either
  static bool IsPackedKey(HBAbstractKey const& key) noexcept;     // made with a table
  static void AppendRepetition(HBAbstractKey& key, std::int16_t repetition) noexcept;
  static void ExtractRepetition(HBAbstractKey const& key, HBAbstractKey& field,
                                std::int16_t& repetition) noexcept;
  static void StripRepetition(HBAbstractKey const& key, HBAbstractKey& field) noexcept;

  // As people write it: "Invoices::Amount[3]".
  enum NameFlags : std::uint32_t {
    kWithoutTable = 1,
    kAsInFormulas = 2,      // names that formulas would not understand stand in ${ }
    kWithAccessErrors = 4,  // in place of what is missing or hidden
  };
  unistring GetName(DBTableAliasCatalog& names, DBField const& field, std::uint32_t flags = 0) const;
  unistring GetName(DBTableAliasCatalog& names, std::uint32_t flags = 0) const;
  unistring GetName(DBFileUser const& fileUser, std::uint32_t flags = 0) const;
  // 102: no such field; 106: no such occurrence.
  DBError Set(DBTableAliasCatalog& names, unistring const& name, HBSerialKey<5> const& defaultTable);
  DBError Set(DBFileUser const& fileUser, unistring const& name, HBSerialKey<5> const& defaultTable);

  void Write(SwapOStream& stream) const;
  bool Read(SwapIStream& stream);
  void UpdateCRC(CRCContext& context) const;

private:
  HBSerialKey<5> mTable;
  HBSerialKey<5> mField;
  std::int16_t mRepetition = 1;
};

VELMAR_EXPORT bool operator<(DBFieldSpec const& a, DBFieldSpec const& b) noexcept;

// By their names. Those of the table come first and without its name, unless none has its table's.
VELMAR_EXPORT void SortFieldSpecList(std::vector<DBFieldSpec>& list, DBFileUser const& fileUser,
                                     HBSerialKey<5> const& table, Locale const& locale,
                                     bool withoutTables = false);
// Drops every entry that equals the one before it.
VELMAR_EXPORT void CleanSortedFieldSpecList(std::vector<DBFieldSpec>& list);

// In the order of their arrival, each once.
class VELMAR_EXPORT DBUniqueFieldSpecList {
public:
  bool Add(DBFieldSpec const& field);
  bool Remove(DBFieldSpec const& field);
  bool Contains(DBFieldSpec const& field) const noexcept;
  std::vector<DBFieldSpec> const& GetList() const noexcept { return mList; }

private:
  std::vector<DBFieldSpec> mList;
};

}  // namespace Velmar
