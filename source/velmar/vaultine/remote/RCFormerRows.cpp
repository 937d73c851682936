#include "vaultine/remote/RCFormerRows.h"

#include <algorithm>

#include "DBKeys.h"
#include "DBPrivileges.h"
#include "DBRecordCursor.h"
#include "DBTableProxy.h"
#include "vaultine/records/DBCursorValues.h"
#include "vaultine/remote/GuestIndex.h"
#include "vaultine/remote/GuestRights.h"
#include "vaultine/remote/NeededFields.h"
#include "vaultine/remote/NetGuestFile.h"
#include "vaultine/values/DBRowValues.h"

namespace Velmar {

Error RCFormerRows::Call(Step step, std::uint32_t moment, HBPosition const* tables, HBPosition* rows) {
  mStep = step;
  mMoment = moment;
  return Exchange(tables, rows);
}

void RCFormerRows::PushRequest() {
  Push(mMoment);
  Push(static_cast<std::uint8_t>(mStep));
}

void RCFormerRows::PopRequest() {
  mStep = static_cast<Step>(Pop<std::uint8_t>());
  Pop(mMoment);
}

namespace {

bool SeesAllRows(NetGuestFile const& guest, HBSerialKey<5> const& table) {
  OwnRights const own(guest);
  return own && DBAccess(*own, table).GetRowAccessLevel(DBAccess::kView) == DBAccess::kAllRows;
}

bool MaySee(RCTransaction const& call, NetGuestFile& guest, GuestMoments::Table& table) {
  HBKey<15> records;
  records.Concat(table.key, KItems);
  if (!HBPosition(guest.GetFileUser().GetMainFile(), KNull).NodeExists(table.key) ||
      !MayGuestRead(call, records))
    return false;
  if (!SeesAllRows(guest, table.key)) table.fields.clear();  // his rules may read any of them
  return true;
}

using Records = std::vector<std::pair<std::uint64_t, std::string>>;

// Records that his rules keep from him are as good as new ones.
void HideRows(NetGuestFile& guest, HBSerialKey<5> const& table, Records& records, DBFormerRows::News& news) {
  if (records.empty() || SeesAllRows(guest, table)) return;
  NetGuestFile::Sight const sight(guest, table);
  auto const rows = std::make_shared<DBFormerRows>();
  rows->Begin({}, SIZE_MAX);
  for (auto const& [row, nodes] : records) rows->Keep(row, nodes);
  DBRecordCursor cursor(sight.GetFileUser(), table);
  DBCursorValues::SetFormerRows(cursor, rows);
  std::erase_if(records, [&](auto const& record) {
    cursor.Set(HBSerialKey<9>(record.first));
    if (sight && cursor.IsReadable()) return false;
    news.made.emplace_back(record.first, record.first);
    return true;
  });
}

// What his engine reads for nobody stays here, as it does of records that he gets otherwise.
void HideFields(NetGuestFile& guest, HBSerialKey<5> const& table, Records& records) {
  std::shared_ptr<NeededFields const> const needs = guest.GetHiddenData().GetNeeds();
  if (!needs || needs->HasAll(table)) return;
  for (auto& [row, nodes] : records) {
    DBRowValues values;
    values.LookAt(nodes);
    std::string left;
    for (DBRowValues::Value const value : values) {
      HBSerialKey<5> field;
      DBFieldSpec::StripRepetition(value.GetKey(), field);
      if (!(value.GetKey() < KModCount) || needs->Has(table, field, true)) left += value.GetTree();
    }
    nodes = std::move(left);
  }
}

void PutRecords(HBPosition& to, HBSerialKey<5> const& table, HBAbstractKey const& name,
                Records const& records) {
  HBKey<15> path;
  path.Concat(table, name);
  HBPosition place;
  if (!records.empty()) place.SetAnchor(to, path);
  for (auto const& [row, nodes] : records) {
    HBPosition record;
    record.PutAnchor(place, HBSerialKey<9>(row));
    record.PutTrees(nodes);
  }
}

void PutNews(HBPosition& to, GuestMoments::News const& news) {
  PutRecords(to, news.table, KItems, news.lately.rows);
  PutRecords(to, news.table, RCFormerRows::kUnchanged, news.wanted);
  HBKey<15> path;
  path.Concat(news.table, KMasterList);
  HBPosition made;
  if (!news.lately.made.empty()) made.SetAnchor(to, path);
  for (auto const& [first, last] : news.lately.made) made.Put(HBSerialKey<9>(first), HBSerialKey<9>(last));
}

GuestMoments::Rows ReadWanted(HBPosition& from) {
  constexpr std::size_t kMost = 1000;
  GuestMoments::Rows wanted;
  HBKey<255> table;
  for (from.GetBegin(); from.GetNext(table) != HBPosition::kNoNode;) {
    HBKey<255> path(table);
    path.Append(KItems);
    HBPosition records;
    if (!table.IsValidSerialKey() || table.Length() > 5 || !records.GetAnchor(from, path)) continue;
    std::vector<std::uint64_t>& rows = wanted[HBSerialKey<5>(table)];
    HBKey<255> row;
    while (rows.size() < kMost && records.GetNext(row) != HBPosition::kNoNode) {
      if (row.IsValidSerialKey()) rows.push_back(row.GetSerialKeyValue());
    }
  }
  return wanted;
}

std::vector<GuestMoments::Table> ReadTables(HBPosition& from) {
  constexpr std::size_t kMostFields = 200;  // whole records take less time than more of them
  std::vector<GuestMoments::Table> tables;
  HBKey<255> key;
  for (from.GetBegin(); from.GetNext(key) != HBPosition::kNoNode;) {
    if (!key.IsValidSerialKey() || !IsBaseTableKey(key)) return {};
    GuestMoments::Table& table = tables.emplace_back(GuestMoments::Table{HBSerialKey<5>(key), {}});
    HBPosition fields;
    if (!fields.GetAnchor(from, key)) continue;
    for (HBKey<255> field; fields.GetNext(field) != HBPosition::kNoNode;) {
      if (field.Length() >= 10) return {};
      table.fields.emplace_back(field);
    }
    if (table.fields.size() > kMostFields) table.fields.clear();
  }
  return tables;
}

}  // namespace

void RCFormerRows::PerformOperation() {
  RefCountedObjPtr<NetGuestFile> const guest = FindGuest(*this);
  std::shared_ptr<HBPosition> const asked = std::exchange(mTransfer, nullptr);
  if (!guest) return SetFailed();
  GuestMoments& moments = guest->GetMoments();
  if (mStep == kEnd) return moments.End(mMoment);
  if (mStep == kBegin) {
    std::vector<GuestMoments::Table> tables = ReadTables(*asked);
    bool const mayAll = std::all_of(tables.begin(), tables.end(),
                                    [&](GuestMoments::Table& table) { return MaySee(*this, *guest, table); });
    if (tables.empty() || !mayAll) return SetFailed();
    return moments.Begin(mMoment, *guest->GetFileUser().GetMainFile(), tables);
  }
  std::vector<GuestMoments::News> news;
  GuestMoments::Rows const wanted = asked ? ReadWanted(*asked) : GuestMoments::Rows();
  if (!moments.Take(mMoment, *guest->GetFileUser().GetMainFile(), wanted, news)) return SetFailed();
  auto rows = std::make_shared<HBTempPosition>();
  for (GuestMoments::News& each : news) {
    for (Records* const records : {&each.lately.rows, &each.wanted}) {
      HideRows(*guest, each.table, *records, each.lately);
      HideFields(*guest, each.table, *records);
    }
    PutNews(*rows, each);
  }
  mTransfer = std::move(rows);
}

}  // namespace Velmar
