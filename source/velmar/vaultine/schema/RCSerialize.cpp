#include "vaultine/schema/RCSerialize.h"

#include "DBFileUser.h"
#include "DBKeys.h"
#include "HBPosition.h"
#include "support/MemoryReserve.h"
#include "support/Unicode.h"
#include "vaultine/catalog/Patience.h"
#include "vaultine/locks/DBLockError.h"
#include "vaultine/locks/DBLockMgr.h"
#include "vaultine/storage/HBTranLogSeam.h"

namespace Velmar {

DBError RCSerialize::NextSerialValue(DBFileUser& fileUser, HBSerialKey<5> const& table,
                                     HBSerialKey<5> const& field, unistring& value, std::int32_t step,
                                     std::uint32_t flags) {
  if (DBHost* const host = fileUser.GetHost())
    return host->NextSerialValue(fileUser, table, field, value, step, flags);
  MemoryReserve const reserve;  // others wait for its lock
  HBKey<30> path;
  path.Concat(table, KCatalog, KItems, field);
  // Below the definition: whoever edits the field keeps it off, and who builds its index does not.
  HBKey<30> number(path);
  number.Append(KSerialValue);
  DBLock lock(DBLockUser(fileUser, DBLockMgr::NextTransactionId()), DBLock::MakePath(fileUser, number),
              flags == kRead ? kDBLockR : kDBLockX);
  DBError error = lock.Lock(GetPatience(fileUser));
  if (error != 0) return error == kErrorLockConflict ? DBLockError::WithCode(error, 303) : error;
  HBPosition position;
  if (!position.GetAnchor(fileUser.GetMainFile(), path)) {
    error = kErrorNoField;
  } else {
    if (!(flags & kStore) && position.Get(KSerialValue, value) == HBPosition::kNoNode) value = u"1";
    unistring next = value;
    if (flags & kAdvance) IncrementSerialNumber(next, FixPt(step), fileUser.GetLocale());
    if (flags != kRead) position.Put(KSerialValue, next);
  }
  error.Set(lock.Unlock(0));
  // One that is taken lasts with its record.
  if (error == 0 && (flags & kStore)) error = HardenChanges(*fileUser.GetMainFile());
  return error;
}

void RCSerialize::IncrementSerialNumber(unistring& text, FixPt const& step, Locale const& locale) {
  FixPt whole(step);
  whole.Truncate(0);
  if (text.empty()) {
    text = u"1";
    return;
  }
  auto const isDigit = [](char16_t c) {
    return (c >= u'0' && c <= u'9') || (c >= u'\uFF10' && c <= u'\uFF19');
  };
  std::size_t end = text.size();
  while (end > 0 && !isDigit(text[end - 1])) --end;
  std::size_t begin = end;
  bool isWide = false;
  while (begin > 0 && isDigit(text[begin - 1])) isWide |= text[--begin] >= u'\uFF10';
  if (end == 0) {
    text += whole.AsUnistring(locale);
    return;
  }
  unistring digits = text.substr(begin, end - begin);
  for (char16_t& c : digits) {
    if (c >= u'\uFF10') c = static_cast<char16_t>(c - u'\uFF10' + u'0');
  }
  FixPt number(digits, locale);
  // Numbers that fall go on below zero. With those that grow a hyphen belongs to the text: after -1 they have always
  // given out -2, and those that were given out never come again.
  bool const isBelowZero = begin == 1 && text[0] == u'-' && end == text.size() && whole < FixPt(0);
  if (isBelowZero) {
    number.Negate();
    --begin;
  }
  number.SetPrecision(FixPt::kMaxPrecision);
  FixPt next(number);
  number.Add(whole, next);
  unistring result = next.AsUnistring(FixPt::Separators{u'.', 0});
  if (result.size() < end - begin)
    result.insert(result[0] == u'-' ? 1 : 0, end - begin - result.size(), u'0');
  if (isWide) {
    for (char16_t& c : result) {
      if (c >= u'0' && c <= u'9') c = static_cast<char16_t>(c - u'0' + u'\uFF10');
    }
  }
  text.replace(begin, end - begin, result);
}

}  // namespace Velmar
