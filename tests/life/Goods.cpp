#include "Goods.h"

#include "DBDataSource.h"
#include "DBFieldCatalog.h"
#include "DBFileReference.h"
#include "DBRequestSet.h"
#include "DBTable.h"
#include "DBTableProxy.h"
#include "MariaDB.h"

namespace Velmar {
namespace {

std::string MakeNote(Draw& draw) { return draw.OneIn(3) ? draw.Text() : draw.Name(); }

void PutSome(Person& me, Draw& draw, DBRecordCursor& record, Values& values) {
  if (draw.OneIn(2)) me.Put(record, values, "price", draw.Number());
  if (draw.OneIn(2)) me.Put(record, values, "name", draw.Name());
  if (draw.OneIn(3)) me.Put(record, values, "note", MakeNote(draw));
}

DBError Find(Person& me, std::shared_ptr<DBResultSet> const& found,
             std::map<std::string, std::string> const& criteria) {
  auto const requests = DBRequestSet::Create(*me.file, me.GetTable("Goods"));
  DBRequestCursor request(requests);
  DBTransaction typing;
  Must(request.Create(typing));
  for (auto const& [name, typed] : criteria) {
    DBField const field = me.FieldOf(request, name);
    DBData value;
    Must(value.SetAsText(U(typed), me.file->GetLocale()));
    Must(request.PutData(typing, value, DBFieldSpec(me.GetTable("Goods"), field.GetKey()), field));
  }
  return found->Find(requests);
}
DBRecordCursor FindGood(Person& me, std::uint64_t number) {
  auto const found = DBResultSet::Create(*me.file, me.GetTable("Goods"));
  Must(Find(me, found, {{"number", "==" + std::to_string(number)}}), "good ", number);
  Must(found->GetRowCount() == 1, "there are ", found->GetRowCount(), " goods ", number);
  DBRecordCursor record(found);
  Must(record.GetNext());
  return record;
}

}  // namespace

bool HaveGoods(unsigned seed) {
  bool const haveThem = seed % 4 == 3 && std::filesystem::exists("/usr/sbin/mariadbd");
  if (haveThem) QNODBC::MariaDB::GetEmpty();
  return haveThem;
}

void DefineGoods(DBFileUser& file) {
  QNODBC::MariaDB::GetEmpty().Run(
      "CREATE TABLE shop.Goods (number INT PRIMARY KEY, owner INT NOT NULL, name VARCHAR(60), price INT, "
      "note LONGTEXT); "
      "CREATE TABLE shop.Sales (number INT AUTO_INCREMENT PRIMARY KEY, Owner INT, Quantity INT)");
  DBFileReference shop(file.GetFileRefCatalog(), KUnknown);
  Must(shop.Create());
  Must(shop.SetName(u"Shop"));
  shop.SetDsn(u"shop");
  bool isInvalid = false;
  Must(shop.SetOdbcAuthProperties({u"\"root\"", u"\"\"", {}}, isInvalid));
  Must(shop.Commit());
  DBDataSource& source = *file.GetForeignDataSource(shop.GetKey(), true);
  DBSchema schema(file);
  Must(schema.Open());
  Must(schema.GetTableCatalog().Open());
  Must(schema.GetTableAliasCatalog().Open());
  for (char16_t const* const name : {u"Goods", u"Sales"}) {
    std::vector<DBDataSource::TableInfo> tables;
    Must(source.GetTableList({.catalog = u"shop", .schema = {}, .table = name}, tables));
    Must(tables.size() == 1, "there are ", tables.size(), " tables");
    DBTable table(schema.GetTableCatalog(), KUnknown);
    Must(table.Create());
    Must(table.SetName(name));
    table.SetFileRefKey(shop.GetKey());
    table.SetTableIdentity(*tables[0].identity);
    Must(table.Commit());
    Must(source.SyncTable(table, DBDataSource::kCreateFields));
    DBTableAlias occurrence(schema.GetTableAliasCatalog(), KUnknown);
    Must(occurrence.Create(Key(table.GetKey()), shop.GetKey()));
    Must(occurrence.SetName(name));
    Must(occurrence.Commit());
  }
  Must(schema.Commit());
}

Records ReadGoods(Person const& person, DBFileUser& from) {
  Records goods;
  DBRecordCursor record(from, Key(from.GetTableAliasCatalog().GetKeyByName(u"Goods")));
  DBField const owner = Person::FieldOf(record, "owner");
  for (DBData value; record.GetNext();) {
    // Others delete theirs meanwhile.
    if (record.GetData(value, DBFieldSpec(record.GetTableAliasKey(), owner.GetKey()), owner) != 0) continue;
    if (value.GetAsText().AsUnistring() != U(person.own)) continue;
    Values& values = goods[std::stoull(Person::Get(record, "number"))];
    for (char const* const name : {"name", "price", "note"}) Set(values, name, Person::Get(record, name));
  }
  return goods;
}

void AddGoods(Person& me, Draw& draw) {
  if (!me.life.hasGoods) return;
  for (int i = draw.OneIn(10) ? 300 : 1 + draw.Below(4); i > 0; --i) {
    std::uint64_t const number = static_cast<std::uint64_t>(me.number * 1000000 + ++me.codes);
    DBRecordCursor record = me.At("Goods");
    Must(record.Create(*me.changes));
    Must(me.Put(*me.changes, record, "number", std::to_string(number)));
    Must(me.Put(*me.changes, record, "owner", me.own));
    PutSome(me, draw, record, me.open.goods[number]);
  }
}

void ChangeGoods(Person& me, Draw& draw) {
  for (int i = draw.Below(4); i >= 0 && !me.open.goods.empty(); --i) {
    auto& [number, values] = draw.From(me.open.goods);
    DBRecordCursor record = FindGood(me, number);
    PutSome(me, draw, record, values);
  }
}

void DeleteGoods(Person& me, Draw& draw) {
  for (int i = draw.Below(20); i >= 0 && !me.open.goods.empty(); --i) {
    std::uint64_t const number = draw.From(me.open.goods).first;
    Must(FindGood(me, number).Delete(*me.changes));
    me.open.goods.erase(number);
  }
}

// Of one price, or any from there on, in the order of their names.
void FindGoods(Person& me, Draw& draw) {
  if (!me.life.hasGoods) return;
  int const price = 1 + draw.Below(60);
  bool const isLeast = draw.OneIn(2);
  std::set<std::uint64_t> expected;
  for (auto const& [number, good] : me.open.goods) {
    long const is = GetNumber(good, "price");
    if (is == price || (isLeast && is > price)) expected.insert(number);
  }
  auto const found = DBResultSet::Create(*me.file, me.GetTable("Goods"));
  DBError const error =
      Find(me, found, {{"owner", me.own}, {"price", (isLeast ? "≥" : "=") + std::to_string(price)}});
  Must(error == (expected.empty() ? kErrorNoMatch : 0), "goods for ", price, ": ", error.GetCode());
  if (expected.empty()) return;
  DBSortSpec order;
  order.Add({DBSortSpec::Entry::kAscending,
             DBFieldSpec(me.GetTable("Goods"), me.FieldOf(me.At("Goods"), "name").GetKey())});
  Must(found->Sort(order));
  std::set<std::uint64_t> numbers;
  for (DBRecordCursor record(found); record.GetNext();) numbers.insert(std::stoull(me.Get(record, "number")));
  Must(numbers == expected, numbers.size(), " goods for ", price, ", should be ", expected.size());
}

}  // namespace Velmar
