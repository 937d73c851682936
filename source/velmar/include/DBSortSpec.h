#pragma once

#include <cstdint>
#include <vector>

#include "DBError.h"
#include "DBFieldSpec.h"
#include "support/Digest.h"
#include "support/Locale.h"

namespace Velmar {

class DBFileUser;
class DBTableAliasCatalog;
class HBPosition;

// How records are ordered: fields, the most significant first, each with its direction and perhaps a value
// list whose order comes first, a language, or a summary by which its groups are ordered.
class VELMAR_EXPORT DBSortSpec {
public:
  class VELMAR_EXPORT Entry {
  public:
    enum SortOrder : std::uint8_t { kAscending = 0, kDescending = 1 };
    Entry() = default;
    Entry(SortOrder order, DBFieldSpec const& field, HBSerialKey<5> const& valueList = KNull,
          DBFieldSpec const& summary = {}, Locale::Type locale = Locale::kNone)
        : mField(field), mSummary(summary), mValueList(valueList), mOrder(order), mLocale(locale) {}

    DBFieldSpec const& GetFieldSpec() const noexcept { return mField; }
    void SetFieldSpec(DBFieldSpec const& field) noexcept { mField = field; }
    DBFieldSpec const& GetSummarySpec() const noexcept { return mSummary; }  // no table: none
    void SetSummarySpec(DBFieldSpec const& summary) noexcept { mSummary = summary; }
    HBSerialKey<5> const& GetValueListKey() const noexcept { return mValueList; }
    void SetValueListKey(HBSerialKey<5> const& key) noexcept { mValueList = key; }
    SortOrder GetSortOrder() const noexcept { return static_cast<SortOrder>(mOrder & 1); }
    void SetSortOrder(SortOrder order) noexcept { mOrder = order; }
    Locale::Type GetLocaleOverride() const noexcept { return mLocale; }
    void SetLocaleOverride(Locale::Type type) noexcept { mLocale = type; }
    // For the application: neither stored nor compared.
    std::int32_t GetAppFlags() const noexcept { return mAppFlags; }
    void SetAppFlags(std::int32_t flags) noexcept { mAppFlags = flags; }

    friend bool operator==(Entry const& a, Entry const& b) noexcept;
    friend bool operator<(Entry const& a, Entry const& b) noexcept;
    bool Read(SwapIStream& stream);
    void Write(SwapOStream& stream) const;
    void UpdateCRC(CRCContext& context) const;

  private:
    DBFieldSpec mField;
    DBFieldSpec mSummary;
    HBSerialKey<5> mValueList = KNull;
    std::uint8_t mOrder = kAscending;
    Locale::Type mLocale = Locale::kNone;
    std::int32_t mAppFlags = 0;
  };

  bool IsEmpty() const noexcept { return mEntries.empty(); }
  std::vector<Entry>& GetEntries() noexcept { return mEntries; }
  std::vector<Entry> const& GetEntries() const noexcept { return mEntries; }
  void Add(Entry const& entry) { mEntries.push_back(entry); }
  // Levels count down to the last entry, which has level 1.
  std::uint16_t GetMaxLevel() const noexcept { return static_cast<std::uint16_t>(mEntries.size()); }
  Entry const& GetEntryByLevel(std::uint16_t level) const noexcept {
    return mEntries[mEntries.size() - level];
  }
  std::uint16_t FindEntryLevel(DBFieldSpec const& field) const noexcept;  // 0: none
  // The same where the field is named by another occurrence of its table, perhaps in another file. Each file user knows one
  // side's occurrences.
  std::uint16_t FindEntryLevelByBaseTable(DBFileUser const& ownNames, DBFileUser const& fieldNames,
                                          DBFieldSpec const& field) const;
  std::uint16_t GetFlags() const noexcept { return mFlags; }
  void SetFlags(std::uint16_t flags) noexcept { mFlags = flags; }
  bool HasFlags(std::uint16_t mask) const noexcept { return mFlags & mask; }

  bool HasTable(HBSerialKey<5> const& table) const noexcept;
  bool HasField(DBFieldSpec const& field) const noexcept;  // whatever the repetition
  bool ToggleEntryOrder(DBFieldSpec const& field, bool removeIfDescending);
  bool RemoveEntry(DBFieldSpec const& field);
  // Takes out fields that are gone. 204: all others are hidden from the user; 404: something of it can't be sorted by, is no
  // summary or no value list.
  DBError Validate(DBTableAliasCatalog const& occurrences);

  bool Read(SwapIStream& stream);
  void Write(SwapOStream& stream) const;
  bool Read(HBPosition const& position, HBAbstractKey const& key);
  void Write(HBPosition const& position, HBAbstractKey const& key) const;
  void UpdateCRC(CRCContext& context) const;
  CRC GetCRC() const;
  void GetCRCKey(HBAbstractKey& key) const;

  friend bool operator==(DBSortSpec const&, DBSortSpec const&) noexcept = default;
  friend bool operator<(DBSortSpec const& a, DBSortSpec const& b) noexcept;

private:
  std::vector<Entry> mEntries;
  std::uint16_t mFlags = 0;
};

}  // namespace Velmar
