#include "vaultine/remote/RCFormerRows.h"

#include <algorithm>

#include "DBFieldCatalog.h"
#include "DBKeys.h"
#include "DBPrivileges.h"
#include "DBRecordCursor.h"
#include "DBTableProxy.h"
#include "vaultine/records/DBCursorValues.h"
#include "vaultine/remote/GuestIndex.h"
#include "vaultine/remote/GuestRights.h"
#include "vaultine/remote/NetGuestFile.h"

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

bool MaySeeFields(DBFileUser& fileUser, GuestMoments::Table const& table) {
  DBFieldCatalog& catalog = fileUser.GetTableProxy(table.key).GetFieldCatalog();
  auto const maySee = [](DBField const& field) { return field.GetAccessLevel() >= DBField::kReadOnly; };
  if (!table.fields.empty()) {
    return std::all_of(table.fields.begin(), table.fields.end(), [&](HBKey<10> const& field) {
      return field == KModCount || maySee(DBField(catalog, field));
    });
  }
  DBMemberTypedIterator<DBField> all(catalog, DBCatalog::kByKey);
  all.SetIgnorePrivileges(true);
  while (DBField const* const field = all.GetNext()) {
    if (!maySee(*field)) return false;
  }
  return true;
}

bool SeesAllRows(NetGuestFile const& guest, HBSerialKey<5> const& table) {
  DBFileUser const& fileUser = guest.GetFileUser();
  return fileUser.HasGlobalAccess() ||
         DBAccess(fileUser, table).GetRowAccessLevel(DBAccess::kView) == DBAccess::kAllRows;
}

// Who doesn't see all fields gets none of what was there.
bool MaySee(RCTransaction const& call, NetGuestFile& guest, GuestMoments::Table& table) {
  HBKey<15> records;
  records.Concat(table.key, KItems);
  DBFileUser& fileUser = guest.GetFileUser();
  if (!HBPosition(fileUser.GetMainFile(), KNull).NodeExists(table.key) || !MayGuestRead(call, records))
    return false;
  if (fileUser.HasGlobalAccess()) return true;
  if (!SeesAllRows(guest, table.key)) table.fields.clear();  // his rules may read any of them
  NetGuestFile::Turn const turn(guest);
  return turn && MaySeeFields(fileUser, table);
}

// Records that his rules kept from him then are as good as new ones.
void HideRows(NetGuestFile& guest, HBSerialKey<5> const& table, DBFormerRows::News& news) {
  if (news.rows.empty() || SeesAllRows(guest, table)) return;
  NetGuestFile::Turn const turn(guest);
  auto const rows = std::make_shared<DBFormerRows>();
  rows->Begin({}, SIZE_MAX);
  for (auto const& [row, nodes] : news.rows) rows->Keep(row, nodes);
  DBRecordCursor cursor(guest.GetFileUser(), table);
  DBCursorValues::SetFormerRows(cursor, rows);
  std::erase_if(news.rows, [&](auto const& former) {
    cursor.Set(HBSerialKey<9>(former.first));
    if (turn && cursor.IsReadable()) return false;
    news.made.emplace_back(former.first, former.first);
    return true;
  });
}

void PutNews(HBPosition& to, HBSerialKey<5> const& table, DBFormerRows::News const& news) {
  HBKey<15> path;
  path.Concat(table, KItems);
  HBPosition records;
  if (!news.rows.empty()) records.SetAnchor(to, path);
  for (auto const& [row, nodes] : news.rows) {
    HBPosition record;
    record.PutAnchor(records, HBSerialKey<9>(row));
    record.PutTrees(nodes);
  }
  path.Concat(table, KMasterList);
  HBPosition made;
  if (!news.made.empty()) made.SetAnchor(to, path);
  for (auto const& [first, last] : news.made) made.Put(HBSerialKey<9>(first), HBSerialKey<9>(last));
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
  GuestMoments::News news;
  if (!moments.Take(mMoment, news)) return SetFailed();
  auto rows = std::make_shared<HBTempPosition>();
  for (auto& [table, lately] : news) {
    HideRows(*guest, table, lately);
    PutNews(*rows, table, lately);
  }
  mTransfer = std::move(rows);
}

}  // namespace Velmar
