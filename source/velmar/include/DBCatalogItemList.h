#pragma once

#include <cstdint>
#include <memory>
#include <vector>

#include "DBCalc.h"
#include "DBCalcFormula.h"
#include "DBCatalog.h"

namespace Velmar {

// Parts of a catalog's member, or of a catalog, that have formulas: for the kinds of members that
// applications define. The list gives its items a place and keys; what else an item holds is theirs. Changes
// need the owner open.
class VELMAR_EXPORT DBCatalogItemList : public RefCountedObj {
public:
  DBCatalogMember* GetOwner() const noexcept { return mMember; }  // null when it belongs to a catalog
  DBCatalogCommon& GetCommonOwner() const noexcept { return mOwner; }
  DBFileUser& GetFileUser() const { return mOwner.GetFileUser(); }
  bool GetUseSystemLocale() const noexcept { return mUsesSystemLocale; }  // to read and write formulas
  void SetUseSystemLocale(bool use) noexcept { mUsesSystemLocale = use; }
  Locale GetLocale() const;

  bool GetDataPos(HBPosition& position) const { return mOwner.GetDataPos(position, KItems, true); }
  DBError MakeDataKey(HBAbstractKey& key);  // for an empty one the next. 8000: the owner is not open
  void DeleteExtendedData(HBAbstractKey const& item);

  // An item has formulas by their numbers. Null, and an empty text, when there is none.
  DBCalcFormula* GetCalculation(HBAbstractKey const& item, std::uint16_t number) const;
  std::unique_ptr<DBCalc> GetCalculationTree(HBAbstractKey const& item, std::uint16_t number) const;
  DBError GetCalculationText(HBAbstractKey const& item, HBSerialKey<5>& context, Text& text,
                             std::uint16_t number) const;
  // Without options, a formula that is to give no number may also be a plain text.
  DBError SetCalculation(HBAbstractKey const& item, HBSerialKey<5> const& context, Text const& text,
                         DBDataType result, std::uint16_t number, unsigned options = 0);

  virtual bool HasTag(std::uint64_t /*item*/, unistring const& /*tag*/) const { return false; }
  virtual void AddTag(std::uint64_t /*item*/, unistring const& /*tag*/) {}
  virtual void RemoveTag(std::uint64_t /*item*/, unistring const& /*tag*/) {}
  virtual unistring GetTagListString(std::uint64_t /*item*/) const { return {}; }
  virtual void SetTagListString(std::uint64_t /*item*/, unistring const& /*tags*/) {}

protected:
  explicit DBCatalogItemList(DBCatalogMember& member) : mOwner(member), mMember(&member) {}
  explicit DBCatalogItemList(DBCatalog& catalog) : mOwner(catalog) {}

private:
  DBCatalogCommon& mOwner;
  DBCatalogMember* const mMember = nullptr;
  bool mUsesSystemLocale = false;
};

// An order of items by their numbers, kept as one value.
class VELMAR_EXPORT IndexList {
public:
  std::int16_t GetCount() const noexcept { return static_cast<std::int16_t>(mIndexes.size()); }
  void SetCount(std::int16_t count, std::int16_t fill) { mIndexes.resize(count, fill); }
  bool IsValid(std::int16_t i) const noexcept { return i >= 0 && i < GetCount(); }
  std::int16_t& operator[](std::int16_t i) noexcept { return mIndexes[i]; }
  std::int16_t operator[](std::int16_t i) const noexcept { return mIndexes[i]; }
  void Append(std::int16_t value) { mIndexes.push_back(value); }
  void Clear() noexcept { mIndexes.clear(); }
  void Reorder(std::int16_t from, std::int16_t to);  // those in between move up or down

  bool Load(HBPosition& position, HBAbstractKey const& key);  // false, and empty, when there is none
  void Save(HBPosition& position, HBAbstractKey const& key) const;

private:
  std::vector<std::int16_t> mIndexes;
};

}  // namespace Velmar
