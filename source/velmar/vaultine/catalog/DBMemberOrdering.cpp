#include "DBMemberOrdering.h"

#include <unicode/uchar.h>
#include <unicode/uset.h>
#include <unicode/utf16.h>

#include <algorithm>
#include <cstring>
#include <utility>

#include "DBResource.h"
#include "support/Collation.h"
#include "support/Digits.h"
#include "vaultine/catalog/DBCatalogList.h"
#include "vaultine/frame/ResourceKeys.h"
#include "vaultine/storage/BigEndian.h"

namespace Velmar {

// Orders lie below the data of their catalog; each entry has a member's key as its value:
//   01 / N       by name: N is the collation key of the name in the general language, at most 208 bytes.
//                A second member with an equal name has its own key joined to N.
//   03 / n       as users arranged them: n is 1, 2, 3 ... in 4 bytes
//   08 / C / K   by digest: C are its 16 bytes, K the member; without a value

namespace {

constexpr unsigned char kMostNameBytes = 208;

// Collation leaves apart the cases of letters that take two units.
void FoldPairs(unistring& name) {
  for (std::size_t i = 0; i + 1 < name.size(); ++i) {
    if (!U16_IS_LEAD(name[i]) || !U16_IS_TRAIL(name[i + 1])) continue;
    UChar32 const letter = U16_GET_SUPPLEMENTARY(name[i], name[i + 1]);
    UChar32 const folded =
        uset_contains(GetKnownCharacters(), letter) ? u_foldCase(letter, U_FOLD_CASE_DEFAULT) : letter;
    name[i] = U16_LEAD(folded);
    name[++i] = U16_TRAIL(folded);
  }
}

HBKey<255> NameKey(unistring name) {
  FoldPairs(name);
  unsigned char bytes[kMostNameBytes];
  unsigned char length = kMostNameBytes;
  MakeCollationKey(Locale::kGeneral, name.data(), name.size(), bytes, length, 0);
  return length == 0 ? HBKey<255>(KBegin) : HBKey<255>(bytes, length);
}

bool BeginsWith(HBAbstractKey const& entry, HBAbstractKey const& name) noexcept {
  return entry[1] >= name[1] && std::memcmp(entry.GetKeyString() + 2, name.GetKeyString() + 2, name[1]) == 0;
}

HBKey<255> WithMember(HBKey<255> key, HBAbstractKey const& member) {
  if (member.IsValid()) key.Conjoin(member);  // a host may have sent any
  return key;
}

}  // namespace

DBMemberOrdering::DBMemberOrdering(DBCatalog& catalog) : mCatalog(catalog) {
  catalog.mOrderings.push_back(this);
}

DBCatalogList DBMemberOrdering::GetOrderedList() const { return mCatalog.GetList(GetOrderedListKey()); }

std::vector<HBSerialKey<7>> DBMemberOrdering::GetKeys() const {
  std::vector<HBSerialKey<7>> keys;
  mCatalog.ReadInOnePiece([&] {
    DBCatalogList list = GetOrderedList();
    HBKey<255> entry;
    HBKey<7> member;
    keys.clear();
    while (list.GetNext(entry, member)) {
      if (!member.IsValid()) continue;  // a damaged file may have anything there
      if (!member.IsEmpty()) {
        keys.emplace_back(member);
      } else if (entry.Length() <= 7) {
        keys.emplace_back(entry);  // the members themselves are in order
      }
    }
  });
  return keys;
}

bool DBMemberOrdering::FindOrderedKey(DBCatalogList& list, HBAbstractKey const& member,
                                      HBAbstractKey& ordered) const {
  HBKey<7> found;
  HBKey<255> entry;
  list.GetBegin();
  while (list.GetNext(entry, found)) {
    if (!(found == member)) continue;
    ordered = entry;
    return true;
  }
  return false;
}

void DBMemberOrdering::Rebuild() {
  GetOrderedList().Clear();
  DBCatalog::DBMemberIterator iterator(mCatalog, DBCatalog::kByKey);
  iterator.SetIgnorePrivileges(true);
  mIsRebuilding = true;
  while (iterator.Next()) Update(iterator.Current(), false);
  mIsRebuilding = false;
}

bool DBMemberOrdering::MoveTo(DBCatalogMember& member, bool deleting, HBAbstractKey const& ordered) {
  DBCatalogList list = GetOrderedList();
  HBKey<7> const key(member.GetKey());
  HBKey<255> const own = WithMember(HBKey<255>(ordered), key);
  HBKey<7> found;
  if (!deleting && !member.IsNew()) {
    // The usual commit changes nothing here, and most members are many.
    if (list.Get(ordered, found) && found == key) return false;
    if (list.Exists(own)) return false;
  }
  bool changed = false;
  HBKey<255> former;
  if (!member.IsNew() && !mIsRebuilding && FindOrderedKey(list, key, former)) {
    list.Delete(former);
    changed = true;
  }
  if (deleting) return changed;
  list.Put(list.Exists(ordered) ? own : HBKey<255>(ordered), key);
  return true;
}

// --- By name -----------------------------------------------------------------------------------------------

bool M_DBNameList::Update(DBCatalogMember& member, bool deleting) {
  return MoveTo(member, deleting, NameKey(member.GetName()));
}

bool M_DBNameList::GetKeyByName(unistring const& name, HBAbstractKey& key, bool anyAccess,
                                bool skipFolderHeaders) const {
  HBKey<255> const nameKey = NameKey(name);
  bool isFound = false;
  mCatalog.ReadInOnePiece([&] { isFound = FindName(nameKey, key, anyAccess, skipFolderHeaders); });
  return isFound;
}

bool M_DBNameList::FindName(HBKey<255> const& nameKey, HBAbstractKey& key, bool anyAccess,
                            bool skipFolderHeaders) const {
  key = KUnknown;
  DBCatalogList list = GetOrderedList();
  HBKey<255> entry(nameKey);
  HBKey<7> member;
  // Between members with equal names may stand longer ones that begin alike.
  bool isFirst = list.Get(nameKey, member);
  list.GoTo(nameKey);
  while (isFirst || (list.GetNext(entry, member) && BeginsWith(entry, nameKey))) {
    if (!std::exchange(isFirst, false) && !(entry == WithMember(nameKey, member))) continue;
    if (!member.IsValid()) continue;
    if (skipFolderHeaders && (mCatalog.GetFolderState(member) & DBCatalogMember::kMFolderBegin)) continue;
    if (!anyAccess && !mCatalog.HasAccessToMember(member)) continue;
    key = member;
    return true;
  }
  return false;
}

bool M_DBNameList::IsNameUnique(unistring const& name, HBAbstractKey const& exceptKey) const {
  HBKey<7> key;
  return !GetKeyByName(name, key, true) || key == exceptKey;
}

// --- As users arranged them --------------------------------------------------------------------------------

bool M_DBCustomList::Update(DBCatalogMember& member, bool deleting) {
  DBCatalogList list = GetOrderedList();
  HBKey<7> const key(member.GetKey());
  HBKey<255> entry;
  if (!member.IsNew() && FindOrderedKey(list, key, entry)) {
    if (!deleting) return false;
    HBInt32Key place(GetBig32(entry.GetKeyString() + 2));
    HBInt32Key next(place);
    HBKey<7> moved;
    for (next.Increment(1); list.Get(next, moved); next.Increment(1), place.Increment(1))
      list.Put(place, moved);
    list.Delete(place);
    return true;
  }
  if (deleting) return false;
  HBInt32Key place(0);
  if (list.GetLast(entry) && entry.Length() == 5) place = HBInt32Key(GetBig32(entry.GetKeyString() + 2));
  place.Increment(1);
  list.Put(place, key);
  if (member.IsNew() && mNewItemShiftCount < 0) ShiftItemPosition(place.GetValue(), mNewItemShiftCount);
  return true;
}

void M_DBCustomList::ShiftItemPosition(std::uint32_t position, std::int32_t shift) {
  DBCatalogList list = GetOrderedList();
  HBKey<7> moved;
  if (shift == 0 || !list.Get(HBInt32Key(position), moved)) return;
  int const step = shift > 0 ? 1 : -1;
  HBKey<7> passed;
  for (; shift != 0; shift -= step) {
    HBInt32Key const next(position + static_cast<std::uint32_t>(step));
    if (!list.Get(next, passed)) break;
    list.Put(HBInt32Key(position), passed);
    position = next.GetValue();
  }
  list.Put(HBInt32Key(position), moved);
  mCatalog.SetDirty(true);
}

void M_DBCustomList::ShiftItemPosition(DBCatalog::DBMemberIterator& iterator, std::uint32_t index,
                                       std::int32_t shift) {
  std::uint32_t const from = iterator.GetTrueIndexFromIndex(index);
  std::int64_t const wanted = std::int64_t{index} + shift;
  std::uint32_t const to =
      wanted < 1 ? 1 : iterator.GetTrueIndexFromIndex(static_cast<std::uint32_t>(wanted));
  ShiftItemPosition(from, static_cast<std::int32_t>(to - from));
}

void M_DBCustomList::RebuildOrdering(DBCatalog::DBMemberIterator& iterator, bool reverse) {
  DBCatalogList list = GetOrderedList();
  iterator.RemoveFilters();
  bool const ignored = iterator.GetIgnorePrivileges();
  iterator.SetIgnorePrivileges(true);
  std::vector<HBSerialKey<7>> keys;
  while (iterator.Next()) keys.push_back(iterator.CurrentKey());
  if (reverse) std::reverse(keys.begin(), keys.end());
  list.Clear();
  HBInt32Key place(0);
  for (HBSerialKey<7> const& key : keys) {
    place.Increment(1);
    list.Put(place, key);
  }
  mCatalog.SetDirty(true);
  iterator.SetIgnorePrivileges(ignored);
}

// --- By digest ---------------------------------------------------------------------------------------------

bool M_DBCrcIndex::Update(DBCatalogMember& member, bool deleting) {
  DBCatalogList list = GetOrderedList();
  bool changed = false;
  HBKey<255> digest;
  while (!member.IsNew() && !mIsRebuilding && !changed && list.GetNext(digest)) {
    changed = digest.Length() == CRC::kSize + 1 && list.GetBelow(digest).Delete(member.GetKey());
  }
  CRC crc;
  if (deleting || member.GetCRC(crc) != 0) return changed;
  list.GetBelow(HBKey<17>(crc.GetBytes(), CRC::kSize)).Put(member.GetKey(), KNull);
  return true;
}

bool M_DBCrcIndex::GetFirstKeyByCRC(CRC const& crc, HBAbstractKey& key) const {
  HBKey<255> member;
  bool const found = GetOrderedList().GetBelow(HBKey<17>(crc.GetBytes(), CRC::kSize)).GetNext(member);
  key = found ? static_cast<HBAbstractKey const&>(member) : KUnknown;
  return found;
}

// --- Unique names ------------------------------------------------------------------------------------------

void DBUniqueName::RequestNewName(unistring& name) { name = GetMessageText(105); }

void DBUniqueName::MakeName(unistring& name, bool resourceSeparator, bool truncate) {
  unistring separator = resourceSeparator ? GetMessageText(103) : unistring();
  if (separator.empty()) separator = u" ";
  std::size_t room = name.size();
  if (truncate && room > mMaxLength) {
    room = mMaxLength;
    name.TruncateTo(room);
  }
  for (int attempt = 1; !IsUniqueName(name); ++attempt) {
    std::size_t const found = name.FindLastPattern(separator);
    std::size_t number = name.size();
    std::uint64_t current = 0;
    if (found != unistring::npos && found + separator.size() < name.size()) {
      current = name.ExtractTrailingNumber(found + separator.size(), number);
      constexpr std::size_t kMostDigits = 18;
      if (name.size() - number > kMostDigits)
        current = 0;  // more would come out as the same number each time
    }
    bool numbers = true;
    if (found == unistring::npos || (current == 0 && found + separator.size() != name.size())) {
      name += separator;
      number = name.size();
      numbers = !resourceSeparator;
    }
    if (numbers && attempt < 100) {
      name.resize(number);
      name += ToDigits(current ? current + 1 : 2);
    } else if (numbers) {
      if (name.size() > mMaxLength / 2u) {
        name.TruncateTo(room /= 2);  // shorter each time, or else all that comes of it could be taken, too
        name += ToDigits(current ? current + 1 : 2);
      }
      attempt = 0;
    }
    if (name.size() <= mMaxLength) continue;
    if (truncate && room > 1) {
      name.TruncateTo(--room);
    } else {
      RequestNewName(name);
    }
  }
}

bool DBCatalogUniqueName::IsUniqueName(unistring const& name) {
  return !(mFirst && !mFirst->IsNameUnique(name, mExceptFirst)) &&
         !(mSecond && !mSecond->IsNameUnique(name, mExceptSecond));
}

void DBCatalogUniqueName::AppendNameWithIndex(unistring& name, int index) {
  if (index >= 2) name.TruncatingAppend(unistring::FromASCII(" " + std::to_string(index)), 97);
}

}  // namespace Velmar
