#pragma once

#include <cstring>

#include "DBMetaTree.h"
#include "support/Collation.h"
#include "support/TextIterator.h"

namespace Velmar {

// How the values of a list compare: texts as a language sorts them, all others as what they are.
class DBValueOrder {
public:
  DBValueOrder(DBDataType type, Locale::Type language, Locale const& locale)
      : mType(type), mLanguage(language), mLocale(locale) {}

  DBDataType GetType() const noexcept { return mType; }
  Locale::Type GetLanguage() const noexcept { return mLanguage; }
  Locale const& GetLocale() const noexcept { return mLocale; }  // in which the texts are written

  int Compare(std::u16string_view a, std::u16string_view b) const {
    if (mType == kDataText) return CompareCollation(mLanguage, a, b);
    return MakeKey(a).Compare(MakeKey(b));
  }
  HBKey<255> MakeKey(std::u16string_view text) const {
    HBKey<255> key(DBMetaTree::KNullEntry);
    TextIterator value(text, mLocale);
    if (value.GetNextValue())
      DBMetaTree::MakeSortIndexKey(key, value, mType, mLanguage, DBMetaTree::kIndexValue, false, 0);
    return key;
  }

private:
  DBDataType mType;
  Locale::Type mLanguage;
  Locale mLocale;
};

// What somebody has typed so far. Texts begin with it whatever their accents and letter case are, as long as
// the language takes them for the same letters; of other values the whole counts.
class DBTypedBeginning {
public:
  DBTypedBeginning(DBValueOrder const& order, std::u16string_view typed) : mOrder(order) {
    if (order.GetType() == kDataText) {
      MakeCollationKey(order.GetLanguage(), typed.data(), typed.size(), mBytes, mLength, 1);
    } else if (!typed.empty()) {
      mKey = order.MakeKey(typed);
    }
  }

  // 0: the text begins with it; negative: the text sorts before all those that do.
  int Compare(std::u16string_view text) const {
    if (mOrder.GetType() != kDataText) return mKey.IsEmpty() ? 0 : mOrder.MakeKey(text).Compare(mKey);
    unsigned char bytes[kMostBytes];
    unsigned char length = mLength;
    MakeCollationKey(mOrder.GetLanguage(), text.data(), text.size(), bytes, length, 1);
    int const order = std::memcmp(bytes, mBytes, std::min(length, mLength));
    return order != 0 ? order : length - mLength;
  }

private:
  static constexpr unsigned char kMostBytes = 252;
  DBValueOrder const& mOrder;
  unsigned char mBytes[kMostBytes];
  unsigned char mLength = kMostBytes;
  HBKey<255> mKey = KNull;
};

}  // namespace Velmar
