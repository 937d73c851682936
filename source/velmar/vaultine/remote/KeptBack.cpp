#include "vaultine/remote/KeptBack.h"

#include <algorithm>

#include "DBPrivileges.h"
#include "DBRecordCursor.h"
#include "DBRidList.h"
#include "vaultine/index/DBIndexEntries.h"
#include "vaultine/index/DBIndexWriter.h"
#include "vaultine/remote/GuestRights.h"
#include "vaultine/remote/NeededFields.h"
#include "vaultine/remote/NetGuestFile.h"
#include "vaultine/values/DBRowValues.h"

namespace Velmar {

KeptBack::KeptBack(RCTransaction const& call, HBAbstractKey const& place) {
  HBKey<255> table(KNull);
  if (!place.IsEmpty()) place.Extract(table, 1);
  if (!table.IsValidSerialKey() || !IsBaseTableKey(table) || table == KUnknown) return;
  mTable = table;
  std::vector<RefCountedObjPtr<NetGuestFile>> const guests = GetLogins(call);
  mIsAll = guests.empty();
  for (RefCountedObjPtr<NetGuestFile> const& guest : guests) {
    std::shared_ptr<NeededFields const> needs = guest->GetHiddenData().GetNeeds();
    if (!needs || needs->HasAll(mTable)) {
      mReaders.clear();
      return;
    }
    auto const reader = std::find_if(mReaders.begin(), mReaders.end(), [&](Reader const& other) {
      return NetGuestFile::HaveSamePrivileges(*other.guest, *guest) &&
             (other.seesAll || NetGuestFile::AreSameUser(*other.guest, *guest));
    });
    if (reader == mReaders.end()) {
      mReaders.push_back({guest, needs, !needs->HidesRecords(mTable), {}});
      mJudges = mJudges || !mReaders.back().seesAll;
    } else if (!reader->seesAll) {
      OwnRights const own(*guest);
      if (own && DBAccess(*own, mTable).GetRowAccessLevel(DBAccess::kCreate) == DBAccess::kAllRows)
        reader->others.push_back(guest);
    }
  }
  if (mReaders.empty()) return;
  HBKey<15> path;
  path.Concat(mTable, KItems);
  mRecords.GetAnchor(&GetFile(), path);
}

KeptBack::~KeptBack() = default;

void KeptBack::Note() const {
  if (mIsAll) return;
  GuestNews& news = mReaders.front().guest->GetNews();
  if (mJudges) {
    news.NoteHiddenRecords(mTable);
  } else {
    news.NoteKeptBack();
  }
}

DBFile& KeptBack::GetFile() const { return *mReaders.front().guest->GetFileUser().GetMainFile(); }

std::vector<KeptBack::Sight> KeptBack::Judge(std::span<std::uint64_t const> rows) const {
  std::vector<Sight> seen(rows.size(), Sight(mReaders.size(), true));
  for (std::size_t reader = 0; reader < mReaders.size(); ++reader) {
    if (mReaders[reader].seesAll) continue;
    NetGuestFile::Sight const sight(*mReaders[reader].guest, mTable);
    DBFileUser& fileUser = sight.GetFileUser();
    DBAccess const access(fileUser, mTable);
    DBRecordCursor record(fileUser, mTable);
    for (std::size_t i = 0; i < rows.size(); ++i) {
      record.Set(HBSerialKey<9>(rows[i]));
      auto const hasMade = [&](RefCountedObjPtr<NetGuestFile> const& other) {
        return DBAccess::WasCreatedHere(other->GetNotes(), mTable, record.GetRowKey());
      };
      auto const& others = mReaders[reader].others;
      seen[i][reader] = sight && (access.HasRowAccess(DBAccess::kView, &record) ||
                                  std::any_of(others.begin(), others.end(), hasMade));
    }
  }
  return seen;
}

// What belongs to no field is the engine's.
bool KeptBack::Travels(HBAbstractKey const& value, Sight const& sight) const {
  if (!(value < KModCount)) return true;
  HBSerialKey<5> field;
  DBFieldSpec::StripRepetition(value, field);
  for (std::size_t i = 0; i < mReaders.size(); ++i) {
    if (mReaders[i].needs->Has(mTable, field, sight[i])) return true;
  }
  return false;
}

// --- Places ------------------------------------------------------------------------------------------------

namespace {

HBKey<255> GetPartOf(HBAbstractKey const& place, int number) {
  HBKey<255> part(KNull);
  if (place.SubKeyCount() >= number) place.Extract(part, number);
  return part;
}

}  // namespace

bool KeptBack::IsHarmless(HBAbstractKey const& place) {
  constexpr HBKey<2> const* kWithValues[] = {&KItems, &KIndex, &KGlobal, &KStatistics};
  HBKey<255> const second = GetPartOf(place, 2);
  return !second.IsEmpty() && std::none_of(std::begin(kWithValues), std::end(kWithValues),
                                           [&](HBKey<2> const* key) { return second == *key; });
}

bool KeptBack::IsWhole(HBAbstractKey const& place) const {
  HBKey<255> const field = GetPartOf(place, 3);
  return IsNothing() || IsHarmless(place) ||
         (GetPartOf(place, 2) == KIndex && field.IsValidSerialKey() && HasWholeIndex(HBSerialKey<5>(field)));
}

std::shared_ptr<HBPosition> KeptBack::Copy(HBAbstractKey const& place) {
  HBKey<255> const second = GetPartOf(place, 2);
  HBKey<255> const third = GetPartOf(place, 3);
  int const depth = place.SubKeyCount();
  HBPosition below;
  if (!below.GetAnchor(&GetFile(), place)) return nullptr;
  if (IsHarmless(place)) return std::make_shared<HBPosition>(below);
  if (second == KGlobal && depth == 2) return CopyGlobals(below);
  if (depth != 3 || !third.IsValidSerialKey()) return nullptr;
  if (second == KIndex) return CopyIndex(below, HBSerialKey<5>(third));
  if (!(second == KItems)) return nullptr;
  auto copy = std::make_shared<HBTempPosition>();
  copy->CopyFrom(mRecords, third, 0, nullptr);
  TakeFrom(*copy, third);
  return copy->GetAnchor(HBPosition(*copy), third) ? copy : nullptr;
}

// --- Records -----------------------------------------------------------------------------------------------

namespace {

constexpr int kMostReadings = 10;  // others may change a record as fast as it is judged

std::string_view GetChangeCount(DBRowValues const& values) {
  DBRowValues::Value const count = values.Find(KModCount);
  return count ? count.GetBytes() : std::string_view();
}

}  // namespace

// Since it was read. One that has become hidden, or visible, would travel as something between.
bool KeptBack::IsAsItWas(HBAbstractKey const& row, std::string_view changes) {
  if (!mJudges) return true;
  HBKey<30> path(row);
  path.Append(KModCount);
  char now[16];
  std::uint32_t size = 0;
  HBPosition::NodeState const state = mRecords.Get(path, now, size, sizeof now);
  return std::string_view(now, state == HBPosition::kNoNode ? 0 : size) == changes;
}

void KeptBack::TakeFrom(std::string& records) {
  struct Record {
    HBKey<255> row;
    std::string_view nodes;
    std::string_view values;
  };
  if (IsNothing()) return;
  if (mIsAll) {
    mHasTaken = mHasTaken || !records.empty();
    return records.clear();
  }
  std::vector<Record> all;
  std::vector<std::uint64_t> rows;
  auto const* const bytes = reinterpret_cast<unsigned char const*>(records.data());
  for (std::size_t at = 0; at < records.size(); at += all.back().nodes.size()) {
    HNode const node(bytes + at);
    std::uint32_t const size = HNode::SizeOfTree(node.Bytes(), records.size() - at);
    Record& record = all.emplace_back();
    node.GetKey(record.row);
    record.nodes = node.GetBytes(size);
    if (node.HasChildren()) record.values = record.nodes.substr(node.Size() + 1, size - node.Size() - 2);
    rows.push_back(record.row.GetSerialKeyValue());
  }
  std::vector<Sight> const seen = Judge(rows);
  std::string left;
  left.reserve(records.size());
  for (std::size_t i = 0; i < all.size(); ++i) {
    DBRowValues values;
    values.LookAt(all[i].values);
    Sight sight = seen[i];
    std::string again;
    bool exists = true;
    for (int attempt = 0; exists && !IsAsItWas(all[i].row, GetChangeCount(values)); ++attempt) {
      again.clear();
      exists = mRecords.ReadTree(all[i].row, again, SIZE_MAX);
      values.LookAt(again);
      sight = attempt < kMostReadings ? Judge({&rows[i], 1}).front() : Sight(mReaders.size(), false);
      if (attempt == kMostReadings) break;
    }
    if (!exists) continue;
    HNode::OpenList(left, HSubKey(all[i].row.GetKeyString() + 1));
    for (DBRowValues::Value const value : values) {
      bool const travels = Travels(value.GetKey(), sight);
      if (travels) left += value.GetTree();
      mHasTaken = mHasTaken || !travels;
    }
    HNode::CloseList(left);
  }
  records = std::move(left);
}

void KeptBack::TakeFrom(HBPosition& copy, HBAbstractKey const& row) {
  if (IsNothing()) return;
  if (mIsAll) {
    copy.Delete(row);
    mHasTaken = true;
    return;
  }
  std::uint64_t const number = row.GetSerialKeyValue();
  HBPosition record;
  Sight sight;
  for (int attempt = 0;; ++attempt) {
    if (!record.GetAnchor(copy, row)) return;
    char changes[16];
    std::uint32_t size = 0;
    if (record.Get(KModCount, changes, size, sizeof changes) == HBPosition::kNoNode) size = 0;
    sight = attempt < kMostReadings ? Judge({&number, 1}).front() : Sight(mReaders.size(), false);
    if (attempt == kMostReadings || IsAsItWas(row, {changes, size})) break;
    copy.CopyFrom(mRecords, row, 0, nullptr);
  }
  TakeValues(record, sight);
  mHasTaken = true;
}

void KeptBack::TakeValues(HBPosition& values, Sight const& sight) const {
  std::vector<HBKey<255>> hidden;
  HBKey<255> key;
  for (values.GetBegin(); values.GetNext(key) != HBPosition::kNoNode;) {
    if (!Travels(key, sight)) hidden.push_back(key);
  }
  for (HBKey<255> const& value : hidden) values.Delete(value);
}

std::shared_ptr<HBPosition> KeptBack::CopyGlobals(HBPosition const& values) const {
  auto copy = std::make_shared<HBTempPosition>();
  copy->CopyFromAnchor(values, 0);
  TakeValues(*copy, Sight(mReaders.size(), true));
  return copy;
}

// --- Indexes -----------------------------------------------------------------------------------------------

namespace {

// Those of the entries' rows that are in a list, with the counts that belong to them; see DBIndexTree.cpp.
std::shared_ptr<HBPosition> CopyEntries(HBPosition const& from, DBAbstractRidList& rows) {
  auto copy = std::make_shared<HBTempPosition>();
  for (int kind = 0; kind < DBIndexTree::kKinds; ++kind) {
    HBPosition index(from);
    HBPosition list;
    HBPosition target;
    DBIndexCounts counts;
    if (!counts.Read(index, kind)) continue;
    counts = {};
    target.SetAnchor(*copy, HBKey<2>(kind));
    if (list.GetAnchor(from, HBKey<2>(kind))) {
      DBIndexEntries entries(list);
      entries.SetRange({DBMetaTree::KNullEntry}, {DBMetaTree::KTooLongEntry});
      std::vector<std::uint64_t> all;
      while (entries.Next()) {
        all.clear();
        entries.AppendRowsTo(all);
        std::erase_if(all, [&](std::uint64_t row) { return !rows.IsSet(HBSerialKey<9>(row)); });
        if (all.empty()) continue;
        HBKey<225> const key = entries.GetKey();
        DBRidList(target, key).Add(all);
        if (!IsCountedIndexKey({reinterpret_cast<char const*>(key.GetKeyString()) + 2, key[1]})) continue;
        counts.total += static_cast<std::int64_t>(all.size());
        ++counts.unique;
      }
    }
    counts.Write(*copy, kind);
  }
  return copy;
}

}  // namespace

bool KeptBack::HasWholeIndex(HBSerialKey<5> const& field) const {
  return std::any_of(mReaders.begin(), mReaders.end(),
                     [&](Reader const& reader) { return reader.needs->Has(mTable, field, reader.seesAll); });
}

void KeptBack::AddSeenRows(HBSerialKey<5> const& field, DBAbstractRidList& rows) const {
  for (Reader const& reader : mReaders) {
    if (!reader.needs->Has(mTable, field, true)) continue;
    NetGuestFile::Sight const sight(*reader.guest, mTable);
    if (!sight) continue;
    DBFileUser& fileUser = sight.GetFileUser();
    DBTempRidList seen(fileUser);
    seen.Copy(GetFile().GetMasterRecList(mTable));
    seen.FilterByAccess(fileUser, mTable);
    rows.OrRids(seen);
    for (RefCountedObjPtr<NetGuestFile> const& other : reader.others)
      DBAccess::AddCreatedRows(other->GetNotes(), mTable, rows);
  }
}

std::shared_ptr<HBPosition> KeptBack::CopyIndex(HBPosition const& index, HBSerialKey<5> const& field) const {
  if (HasWholeIndex(field)) return std::make_shared<HBPosition>(index);
  std::uint32_t const stamp = GetFile().GetRecordStamp();
  DBTempRidList seen;
  AddSeenRows(field, seen);
  if (seen.IsClear()) return nullptr;
  std::shared_ptr<HBPosition> copy = CopyEntries(index, seen);
  if (GetFile().GetRecordStamp() == stamp) return copy;
  // A record that was hidden meanwhile may have its new value there.
  seen.Clear();
  AddSeenRows(field, seen);
  return CopyEntries(*copy, seen);
}

}  // namespace Velmar
