#include "DBCatalogItemList.h"

#include <algorithm>

#include "DBFileUser.h"
#include "DBTableAlias.h"
#include "vaultine/storage/BigEndian.h"

namespace Velmar {

// Below the data of the owner:
//   05 / 00            the last key
//   05 / I             item I
//   05 / I / N / 05    its formula N, 2 bytes; see DBCalcFormula.cpp
// An IndexList has 2 bytes for each number, big-endian: 1 and 258 are 00 01 01 02.

namespace {

HBKey<30> FormulaKey(HBAbstractKey const& item, std::uint16_t number) {
  HBKey<30> key;
  key.Concat(item, HBInt16Key(number), KFormula);
  return key;
}

}  // namespace

Locale DBCatalogItemList::GetLocale() const {
  return mUsesSystemLocale ? Locale(Locale::kSystem) : GetFileUser().GetLocale();
}

DBError DBCatalogItemList::MakeDataKey(HBAbstractKey& key) {
  if (!key.IsEmpty()) return 0;
  HBPosition items;
  if (!mOwner.IsOpen() || !GetDataPos(items)) return kErrorNotOpenForChange;
  key.GenerateSerialKey(items);
  return 0;
}

void DBCatalogItemList::DeleteExtendedData(HBAbstractKey const& item) {
  if (HBPosition items; mOwner.IsOpen() && !item.IsEmpty() && GetDataPos(items)) items.Delete(item);
}

DBCalcFormula* DBCatalogItemList::GetCalculation(HBAbstractKey const& item, std::uint16_t number) const {
  HBPosition items;
  return item.IsEmpty() || !GetDataPos(items)
             ? nullptr
             : DBCalcFormula::Get(GetFileUser(), items, FormulaKey(item, number));
}

std::unique_ptr<DBCalc> DBCatalogItemList::GetCalculationTree(HBAbstractKey const& item,
                                                              std::uint16_t number) const {
  HBPosition items;
  HBSerialKey<5> context;
  return item.IsEmpty() || !GetDataPos(items)
             ? nullptr
             : DBCalcFormula::LoadCalc(items, FormulaKey(item, number), context);
}

DBError DBCatalogItemList::GetCalculationText(HBAbstractKey const& item, HBSerialKey<5>& context, Text& text,
                                              std::uint16_t number) const {
  HBPosition items;
  text.Reset();
  if (item.IsEmpty() || !GetDataPos(items)) return 0;
  DBError const error = DBCalcFormula::Get(items, FormulaKey(item, number), text, context,
                                           &GetFileUser().GetTableAliasCatalog(), GetLocale());
  return error == kErrorMissing ? DBError() : error;
}

DBError DBCatalogItemList::SetCalculation(HBAbstractKey const& item, HBSerialKey<5> const& context,
                                          Text const& text, DBDataType result, std::uint16_t number,
                                          unsigned options) {
  HBPosition items;
  if (!mOwner.IsOpen() || item.IsEmpty() || !GetDataPos(items)) return kErrorNotOpenForChange;
  if (result != kDataNumber) options |= DBCalcFormula::kQuoteUnknownNames;
  return DBCalcFormula::Set(items, FormulaKey(item, number), text, context,
                            &GetFileUser().GetTableAliasCatalog(), GetLocale(), options);
}

// --- Orders ------------------------------------------------------------------------------------------------

void IndexList::Reorder(std::int16_t from, std::int16_t to) {
  auto const begin = mIndexes.begin();
  if (from < to) std::rotate(begin + from, begin + from + 1, begin + to + 1);
  if (from > to) std::rotate(begin + to, begin + from, begin + from + 1);
}

bool IndexList::Load(HBPosition& position, HBAbstractKey const& key) {
  std::vector<unsigned char> bytes;
  VectorBlobProxy<unsigned char> blob(bytes);
  bool const found = position.Get(key, blob) != HBPosition::kNoNode;
  bytes.resize((bytes.size() + 1) / 2 * 2);
  mIndexes.resize(bytes.size() / 2);
  for (std::size_t i = 0; i < mIndexes.size(); ++i)
    mIndexes[i] = static_cast<std::int16_t>(GetBig16(&bytes[2 * i]));
  return found;
}

void IndexList::Save(HBPosition& position, HBAbstractKey const& key) const {
  std::vector<unsigned char> bytes(2 * mIndexes.size());
  for (std::size_t i = 0; i < mIndexes.size(); ++i)
    PutBig16(&bytes[2 * i], static_cast<std::uint16_t>(mIndexes[i]));
  position.Put(key, bytes.data(), static_cast<std::uint32_t>(bytes.size()));
}

}  // namespace Velmar
