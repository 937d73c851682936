#include "vaultine/valuelists/DBValueListData.h"

#include <algorithm>
#include <numeric>

#include "HBFile.h"

namespace Velmar {

// A node holds 16 values, each as two texts with their lengths in front, in two units.

DBValueListData::DBValueListData(DBValueOrder const& primary, DBValueOrder const& secondary, Shown shown)
    : mPrimary(primary),
      mSecondary(secondary),
      mShown(shown),
      mSerialNumber(sLastSerialNumber.fetch_add(1, std::memory_order_relaxed) + 1) {}

void DBValueListData::Append(Value const& value) {
  for (unistring const* const text : {&value.primary, &value.secondary}) {
    mUnits.push_back(static_cast<char16_t>(text->size() >> 16));
    mUnits.push_back(static_cast<char16_t>(text->size()));
    mUnits.insert(mUnits.end(), text->begin(), text->end());
  }
  if (mShown != kByPrimary) mPrimaryTexts.push_back(value.primary);
  if (++mCount % kValuesInNode == 0) Store();
}

void DBValueListData::Store() {
  if (mUnits.empty()) return;
  mNode.Put(HBSerialKey<5>((mCount - 1) / kValuesInNode + 1), mUnits.data(),
            static_cast<std::uint32_t>(mUnits.size() * sizeof(char16_t)));
  mUnits.clear();
}

void DBValueListData::Finish() {
  Store();
  mUnits = {};
  mByPrimary.resize(mPrimaryTexts.size());
  std::iota(mByPrimary.begin(), mByPrimary.end(), 0u);
  std::stable_sort(mByPrimary.begin(), mByPrimary.end(), [this](std::uint32_t a, std::uint32_t b) {
    return mPrimary.Compare(mPrimaryTexts[a], mPrimaryTexts[b]) < 0;
  });
  mPrimaryTexts = {};
  mSortedCount = mCount;
  if (mShown != kByPrimary || mPrimary.GetType() != kDataText || mCount < 2) return;
  Reader reader(RefCountedObjPtr<DBValueListData>(this));
  Value last;
  Value before;
  if (reader.Get(mCount - 1, last) && last.primary == u"?" && reader.Get(mCount - 2, before) &&
      mPrimary.Compare(before.primary, last.primary) > 0)
    --mSortedCount;
}

bool DBValueListData::IsReadable() const noexcept {
  return mNode.GetFilePtr() && mNode.GetFilePtr()->IsOpen();
}

bool DBValueListData::Reader::Get(std::uint32_t place, Value& value) {
  if (place >= mData->mCount) return false;
  std::uint32_t const node = place / kValuesInNode;
  if (node != mLoaded) {
    mUnits.clear();
    VectorBlobProxy<char16_t> blob(mUnits);
    mLoaded = mNode.Get(HBSerialKey<5>(node + 1), blob) != HBPosition::kNoNode ? node : ~0u;
  }
  std::size_t at = 0;
  auto const next = [&] {
    if (at + 2 > mUnits.size()) return std::u16string_view();
    std::size_t const length = std::size_t{mUnits[at]} << 16 | mUnits[at + 1];
    std::u16string_view const text(mUnits.data() + at + 2, std::min(length, mUnits.size() - at - 2));
    at += 2 + length;
    return text;
  };
  for (std::uint32_t skipped = 2 * (place % kValuesInNode); skipped > 0; --skipped) next();
  value.primary = next();
  value.secondary = next();
  return mLoaded == node;
}

// --- Finding -----------------------------------------------------------------------------------------------

namespace {

// The first of the places for which the condition no longer holds.
template <class Condition>
std::uint32_t SearchPlace(std::uint32_t count, Condition&& isBefore) {
  std::uint32_t first = 0;
  while (count > 0) {
    std::uint32_t const half = count / 2;
    if (isBefore(first + half)) {
      first += half + 1;
      count -= half + 1;
    } else {
      count = half;
    }
  }
  return first;
}

}  // namespace

std::int64_t DBValueListData::Find(Reader& reader, std::u16string_view primary) {
  DBValueListData const& data = reader.GetData();
  Value value;
  auto const placeOf = [&](std::uint32_t rank) {
    return data.mByPrimary.empty() ? rank : data.mByPrimary[rank];
  };
  std::uint32_t const rank = SearchPlace(data.mSortedCount, [&](std::uint32_t at) {
    return reader.Get(placeOf(at), value) && data.mPrimary.Compare(value.primary, primary) < 0;
  });
  bool const isThere = rank < data.mSortedCount && reader.Get(placeOf(rank), value) &&
                       data.mPrimary.Compare(value.primary, primary) == 0;
  return isThere ? placeOf(rank) : std::int64_t{-1};
}

std::uint32_t DBValueListData::FindBeginning(Reader& reader, DBTypedBeginning const& typed) {
  DBValueListData const& data = reader.GetData();
  Value value;
  return SearchPlace(data.mSortedCount, [&](std::uint32_t at) {
    return reader.Get(at, value) &&
           typed.Compare(data.IsSortedBySecondary() ? value.secondary : value.primary) < 0;
  });
}

std::uint32_t DBValueListData::FindEnd(Reader& reader, DBTypedBeginning const& typed) {
  DBValueListData const& data = reader.GetData();
  Value value;
  std::uint32_t const end = SearchPlace(data.mSortedCount, [&](std::uint32_t at) {
    return reader.Get(at, value) &&
           typed.Compare(data.IsSortedBySecondary() ? value.secondary : value.primary) <= 0;
  });
  bool const takesLast =
      end == data.mSortedCount && reader.Get(end, value) && typed.Compare(value.primary) == 0;
  return takesLast ? data.mCount : end;  // all begin with nothing
}

}  // namespace Velmar
