#include "DBData.h"
#include "DBMetaTree.h"
#include "support/TextIterator.h"

namespace Velmar {

namespace {

template <class T>
int Order(T const& a, T const& b) {
  return a == b ? 0 : a < b ? -1 : 1;
}

bool SameTime(DBData const& a, DBData const& b, DBDataType type) {
  return a.GetAsDateType(type) == b.GetAsDateType(type);
}

int CompareUnits(DBData const& a, DBData const& b) {
  int const order = a.GetAsText().View().compare(b.GetAsText().View());
  return (order > 0) - (order < 0);
}

// Whole days, or the time to the microsecond.
int CompareTimes(DBData const& a, DBData const& b, DBDataType type) {
  DateTime const& first = a.GetAsDateType(type);
  DateTime const& second = b.GetAsDateType(type);
  switch (type) {
    case kDataDate:
      return Order(first.GetDaysSinceEpoch(), second.GetDaysSinceEpoch());
    case kDataTime:
      return Order(first.GetMicroSecsSinceMidnight(), second.GetMicroSecsSinceMidnight());
    default:
      return Order(first.GetMicroSecsSinceYearOne(), second.GetMicroSecsSinceYearOne());
  }
}

HBKey<255> IndexKeyOf(std::u16string_view text, DBDataType type, International const& international) {
  HBKey<255> key(DBMetaTree::KNullEntry);
  TextIterator iterator(text, international);
  if (iterator.GetNextValue())
    DBMetaTree::MakeSortIndexKey(key, iterator, type, &international, DBMetaTree::kIndexValue, false, 0);
  return key;
}

}  // namespace

bool DBData::Equal(DBData const& a, DBData const& b, DBDataType type) {
  switch (type) {
    case kDataText:
      return a.GetAsText().SortEqual(b.GetAsText(), a.mLocale);
    case kDataNumber:
      return a.GetAsNumber() == b.GetAsNumber();
    case kDataDate:
    case kDataTime:
    case kDataTimeStamp:
      return SameTime(a, b, type);
    case kDataContainer:
      return a.GetAsText().SortEqual(b.GetAsText(), a.mLocale) &&
             DBBinaryData::IsEqual(a.GetBinaryData(), b.GetBinaryData());
    default:
      return true;
  }
}

int DBData::Compare(DBData const& a, DBData const& b, DBDataType type) {
  switch (type) {
    case kDataText:
      return a.GetAsText().SortCompare(b.GetAsText(), a.mLocale, true);
    case kDataNumber:
      return a.GetAsNumber().Compare(b.GetAsNumber());
    case kDataDate:
    case kDataTime:
    case kDataTimeStamp:
      return CompareTimes(a, b, type);
    case kDataContainer:
      if (int const order = a.GetAsText().SortCompare(b.GetAsText(), a.mLocale, true)) return order;
      return DBBinaryData::Compare(a.GetBinaryData(), b.GetBinaryData());
    default:
      return 0;
  }
}

bool DBData::ExactEqual(DBData const& a, DBData const& b, DBDataType type) {
  switch (type) {
    case kDataText:
      return a.GetAsText() == b.GetAsText();
    case kDataContainer:
      return a.GetAsText() == b.GetAsText() && DBBinaryData::IsEqual(a.GetBinaryData(), b.GetBinaryData());
    default:
      return Equal(a, b, type);
  }
}

int DBData::ExactCompare(DBData const& a, DBData const& b, DBDataType type) {
  switch (type) {
    case kDataText:
      return CompareUnits(a, b);
    case kDataDate:
    case kDataTime:
    case kDataTimeStamp:
      return SameTime(a, b, type) ? 0 : CompareTimes(a, b, type);
    case kDataContainer:
      if (int const order = CompareUnits(a, b)) return order;
      return DBBinaryData::Compare(a.GetBinaryData(), b.GetBinaryData());
    default:
      return Compare(a, b, type);
  }
}

bool DBData::IndexEqual(DBData const& a, DBData const& b, DBDataType type) {
  if (type != kDataText) return Equal(a, b, type);
  return IndexCompare(a, b.GetAsText(), kDataText, a.mLocale.international()) == 0;
}

int DBData::IndexCompare(DBData const& a, Text const& b, DBDataType type,
                         International const& international) {
  return IndexKeyOf(a.GetAsText().View(), type, international)
      .Compare(IndexKeyOf(b.View(), type, international));
}

}  // namespace Velmar
