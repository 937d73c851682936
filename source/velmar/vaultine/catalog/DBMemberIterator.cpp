#include <algorithm>

#include "DBCatalog.h"
#include "DBMemberOrdering.h"
#include "vaultine/catalog/DBCatalogList.h"

namespace Velmar {

DBCatalog::DBMemberIterator::DBMemberIterator(DBCatalog& catalog, OrderingID ordering)
    : mCatalog(catalog),
      mOrdering(ordering),
      mMember(catalog.MakeMember(KUnknown)),
      mIgnoresPrivileges(!catalog.HasAccessControl()) {}

DBCatalog::DBMemberIterator::~DBMemberIterator() = default;

std::vector<HBSerialKey<7>> DBCatalog::DBMemberIterator::ReadKeys() const {
  std::vector<HBSerialKey<7>> keys;
  HBKey<2> const lists[] = {KNull, KNull, KNameList, KTypeList, KCustomList};
  if (mOrdering == kByKey) {
    DBCatalogList list = mCatalog.LocksAllMembers() ? mCatalog.GetNode(KItems) : mCatalog.GetList(KList);
    HBKey<255> key;
    while (list.GetNext(key)) {
      if (key.Length() <= 7) keys.emplace_back(key);
    }
  } else if (mOrdering <= kByCustomOrder) {
    for (DBMemberOrdering const* const ordering : mCatalog.mOrderings) {
      if (ordering->GetOrderedListKey() == lists[mOrdering]) keys = ordering->GetKeys();
    }
  }
  return keys;
}

bool DBCatalog::DBMemberIterator::IsShown(HBSerialKey<7> const& key) const {
  return (mIgnoresPrivileges || mCatalog.HasAccessToMember(key)) &&
         std::all_of(mFilters.begin(), mFilters.end(),
                     [&](auto& filter) { return filter->MemberSatisfiesFilter(key); });
}

void DBCatalog::DBMemberIterator::Load() {
  if (std::exchange(mIsLoaded, true)) return;
  mKeys = ReadKeys();
  std::erase_if(mKeys, [this](HBSerialKey<7> const& key) { return !IsShown(key); });
}

void DBCatalog::DBMemberIterator::Reset(bool toEnd) {
  mKeys.clear();
  mIsLoaded = false;
  mIndex = toEnd ? GetNumberAccessible() + 1 : 0;
}

// Whoever has opened a member and goes on may still change it and commit it, but means another one by what he finds here.
bool DBCatalog::DBMemberIterator::Arrive() {
  HBSerialKey<7> const key = CurrentKey();
  if ((mLeftMembers.empty() && !mMember->IsOpen()) || mMember->GetKey() == key) return IsValidMember();
  auto const former = std::find_if(mLeftMembers.begin(), mLeftMembers.end(),
                                   [&](auto& member) { return member->GetKey() == key; });
  if (former != mLeftMembers.end()) {
    former->swap(mMember);
  } else if (mMember->IsOpen()) {
    mLeftMembers.push_back(mCatalog.MakeMember(key));
    mLeftMembers.back().swap(mMember);
  }
  return IsValidMember();
}

bool DBCatalog::DBMemberIterator::Next(std::uint32_t count) {
  Load();
  mIndex =
      static_cast<std::uint32_t>(std::min<std::uint64_t>(std::uint64_t{mIndex} + count, mKeys.size() + 1));
  return Arrive();
}

bool DBCatalog::DBMemberIterator::Prev(std::uint32_t count) {
  Load();
  mIndex = mIndex > count ? mIndex - count : 0;
  return Arrive();
}

bool DBCatalog::DBMemberIterator::Get(std::uint32_t index) {
  Load();
  mIndex = index <= mKeys.size() ? index : 0;
  return Arrive();
}

bool DBCatalog::DBMemberIterator::Get(HBAbstractKey const& key) {
  std::uint32_t index = 0;
  GetIndexByKey(key, index);
  return Get(index);
}

bool DBCatalog::DBMemberIterator::GetKeyByIndex(std::uint32_t index, HBAbstractKey& key) {
  Load();
  bool const found = index >= 1 && index <= mKeys.size();
  key = found ? static_cast<HBAbstractKey const&>(mKeys[index - 1]) : KUnknown;
  return found;
}

bool DBCatalog::DBMemberIterator::GetIndexByKey(HBAbstractKey const& key, std::uint32_t& index) {
  Load();
  auto const at =
      std::find_if(mKeys.begin(), mKeys.end(), [&](HBSerialKey<7> const& other) { return other == key; });
  index = at == mKeys.end() ? 0 : static_cast<std::uint32_t>(at - mKeys.begin()) + 1;
  return index != 0;
}

std::uint32_t DBCatalog::DBMemberIterator::GetTrueIndexFromIndex(std::uint32_t index) const {
  if (mIgnoresPrivileges && mFilters.empty()) return index;
  std::uint32_t place = 0;
  for (HBSerialKey<7> const& key : ReadKeys()) {
    ++place;
    if (IsShown(key) && --index == 0) break;
  }
  return place;
}

HBSerialKey<7> DBCatalog::DBMemberIterator::CurrentKey() const {
  return IsValidMember() ? mKeys[mIndex - 1] : HBSerialKey<7>(KUnknown);
}

DBCatalogMember& DBCatalog::DBMemberIterator::Current() {
  mMember->SetKey(CurrentKey());
  return *mMember;
}

void DBCatalog::DBMemberIterator::SetIgnorePrivileges(bool ignore) {
  mIgnoresPrivileges = ignore;
  Reset();
}

void DBCatalog::DBMemberIterator::AddFilter(std::unique_ptr<DBMemberFilter> filter) {
  mFilters.push_back(std::move(filter));
  Reset();
}

void DBCatalog::DBMemberIterator::RemoveFilters() {
  mFilters.clear();
  Reset();
}

// --- Filters -----------------------------------------------------------------------------------------------

void DBNameFilter::FilterByText(unistring const& text) {
  mText = text;
  mText.Lowercase();
}

bool DBNameFilter::MemberSatisfiesFilter(HBAbstractKey const& key) {
  if (mText.empty() ||
      (mCatalog.GetFolderState(key) & (DBCatalogMember::kMFolderBegin | DBCatalogMember::kMFolderEnd)))
    return true;
  unistring name = mCatalog.GetMemberName(key);
  name.Lowercase();
  return name.find(mText) != unistring::npos;
}

bool DBTypeFilter::MemberSatisfiesFilter(HBAbstractKey const& key) {
  std::uint64_t const state = mCatalog.GetFolderState(key);
  switch (mType) {
    case kPlainMembers:
      return !(state & (DBCatalogMember::kMFolderBegin | DBCatalogMember::kMFolderEnd));
    case kFolderHeaders:
      return state & DBCatalogMember::kMFolderBegin;
    case kAllButFolderEnds:
      return !(state & DBCatalogMember::kMFolderEnd);
  }
  return false;
}

}  // namespace Velmar
