#include "Diary.h"

#include "DBFieldCatalog.h"
#include "DBFile.h"
#include "DBFileReference.h"
#include "DBRelation.h"
#include "DBTable.h"
#include "DBTableProxy.h"
#include "Questions.h"

namespace Velmar {
namespace {

DBRecordCursor GetDay(Person const& me, std::uint64_t row = 0) {
  return DBRecordCursor(*me.diary, Key(me.diary->GetTableAliasCatalog().GetKeyByName(u"Days")),
                        row == 0 ? HBSerialKey<9>(KBegin) : HBSerialKey<9>(row));
}

void Define(Person const& me) {
  DBFileReference life(*me.diary, KUnknown);
  Must(life.Create());
  Must(life.SetName(u"Life"));
  Must(life.Set(me.file->GetUniversalPath()));
  Must(life.Commit());
  DBSchema schema(*me.diary);
  Must(schema.Open());
  Must(schema.GetTableCatalog().Open());
  Must(schema.GetRelationCatalog().Open());
  DBTableAliasCatalog& graph = schema.GetTableAliasCatalog();
  Must(graph.Open());
  DBTable table(schema.GetTableCatalog(), KUnknown);
  Must(table.Create());
  Must(table.SetName(u"Days"));
  Must(table.Commit());
  DBTableAlias occurrence(graph, KUnknown);
  Must(occurrence.Create(Key(me.file->GetTableCatalog().GetKeyByName(u"Customers")), life.GetKey()));
  Must(occurrence.SetName(u"Customers"));
  Must(occurrence.Commit());
  Key const customers(occurrence.GetKey()), days(graph.GetKeyByName(u"Days"));
  DBFieldCatalog& fields = schema.GetFieldCatalog(days);
  Must(fields.Open());
  DBFieldCatalog& ofCustomers = me.file->GetTableProxy(me.GetTable("Customers")).GetFieldCatalog();
  struct {
    char16_t const* name;
    DBDataType type;
    std::uint32_t options;
    char16_t const* formula;
  } const wanted[] = {
      {u"Customer", kDataText, DBField::kIndexed, nullptr},
      {u"Text", kDataText, 0, nullptr},
      {u"Rate", kDataNumber, DBField::kLookup, nullptr},
      {u"Buyer", kDataText, DBField::kEnterCalculation | DBField::kReplaceExisting, u"Customers::Name"},
      {u"Present name", kDataText, DBField::kUnstored, u"Customers::Name"}};
  for (auto const& [name, type, options, formula] : wanted) {
    bool const isEntered = options & DBField::kEnterCalculation;
    DBField field(fields, KUnknown);
    Must(field.Create());
    Must(field.SetName(name));
    field.SetFieldType(formula && !isEntered ? DBField::kCalculation : DBField::kDataField);
    field.SetDataType(type);
    field.SetOptions(options);
    if (options == DBField::kLookup)
      field.SetLookupDef({.source = {customers, ofCustomers.GetKeyByName(u"Rate")}, .context = days});
    if (formula)
      Must(field.SetCalculation(isEntered ? DBField::kEntryFormula : DBField::kFieldFormula, days,
                                Text(formula)));
    Must(field.Commit());
    if (options != DBField::kIndexed) continue;
    DBRelation relation(schema.GetRelationCatalog(), KUnknown);
    Must(relation.Create());
    Must(relation.SetTables(customers, days));
    relation.AddJoinPredicate(
        DBJoinPred(DBJoinPred::kJoinEqual, Key(ofCustomers.GetKeyByName(u"Code")), Key(field.GetKey())));
    relation.SetOption(DBRelation::kCascadeDeletes, true, true);
    Must(relation.Commit());
  }
  Must(schema.Commit());
}

// Guests find their host at another address each time.
void Open(Person& me) {
  if (me.diary) return;
  UniversalPath const path = me.life.GetPath("Diary" + me.own + ".jkd12");
  if (!me.hasDiary) {
    static_cast<void>(path.Delete());  // which a disaster may have left
    Must(me.session->CreateFileUser(me.diary, path, Locale::kEnglish));
    Define(me);
    Must(me.diary->GetMainFile()->Flush());
    if (Disaster::sIsHere) throw Interrupted();
    me.hasDiary = true;
    return;
  }
  Must(me.session->OpenFileUser(me.diary, path));
  me.markedDays.clear();
  me.markedCustomers.clear();
  std::unique_ptr<DBFileReference> const life = me.diary->GetFileRefCatalog().Find(u"Life");
  Must(life != nullptr, "the diary has lost the other file");
  if (life->GetFirstUniversalPath() == me.file->GetUniversalPath()) return;
  Must(life->Open());
  Must(life->Set(me.file->GetUniversalPath()));
  Must(life->Commit());
}

void Write(Person& me, Draw& draw) {
  bool const isNew = me.open.days.empty() || draw.OneIn(2);
  DBRecordCursor day = GetDay(me, isNew ? 0 : draw.From(me.open.days).first);
  if (isNew) Must(day.Create(*me.changes));
  Values& values = me.open.days[day.GetRowKey().GetValue()];
  auto const put = [&](char const* field, std::string const& text) {
    Must(me.Put(*me.changes, day, field, text));
    Set(values, field, text);
  };
  if (draw.OneIn(2)) put("Text", draw.Text());
  if (me.open.customers.empty()) return;
  Values const& customer = draw.From(me.open.customers).second;
  put("Customer", Get(customer, "Code"));
  if (customer.contains("Rate")) Set(values, "Rate", Get(customer, "Rate"));
  Set(values, "Buyer", Get(customer, "Name"));
}

// He comes back to some days and some customers by the same name.
void LookAtMarked(Person& me, Draw& draw) {
  me.Commit();
  auto const look = [&](char16_t const* table, Records const& records, std::set<std::uint64_t>& marked) {
    Key const occurrence(me.diary->GetTableAliasCatalog().GetKeyByName(table));
    auto const found = DBResultSet::Create(*me.diary, occurrence, HBSerialKey<5>(1));
    found->SetPersistence(true);
    std::set<std::uint64_t> rows;
    for (DBRecordCursor record(found); record.GetNext();) rows.insert(record.GetRowKey().GetValue());
    std::erase_if(marked, [&](std::uint64_t row) { return !records.contains(row); });
    Must(rows == marked, rows.size(), " records are marked, should be ", marked.size());
    if (records.empty()) return;
    std::uint64_t const row = draw.From(records).first;
    found->AddRow(DBRow(HBSerialKey<9>(row)));
    marked.insert(row);
  };
  look(u"Days", me.open.days, me.markedDays);
  look(u"Customers", me.open.customers, me.markedCustomers);
}

// Also over both files at once.
void Report(Person& me, Draw& draw) {
  int const least = draw.Below(60);
  auto const isMet = [&](auto const& day) {
    return GetNumber(GetCustomerOf(me.open, day.second), "Rate") > least;
  };
  auto const wanted = std::count_if(me.open.days.begin(), me.open.days.end(), isMet);
  std::string const answer = Ask(*me.diary,
                                 "SELECT COUNT(*) FROM Days d JOIN Customers c ON d.Customer = c.Code "
                                 "WHERE c.Rate > " +
                                     std::to_string(least));
  Must(answer == std::to_string(wanted), "the diary has ", answer, " days, should have ", wanted);
}

}  // namespace

void KeepDiary(Person& me, Draw& draw) {
  if (me.diary && draw.OneIn(5)) {
    me.Commit();
    return CloseDiary(me);
  }
  Open(me);
  for (int n = draw.Below(5); n > 0; --n) Write(me, draw);
  if (!me.open.days.empty() && draw.OneIn(3)) {
    std::uint64_t const row = draw.From(me.open.days).first;
    Must(GetDay(me, row).Delete(*me.changes));
    me.open.days.erase(row);
  }
  draw.OneIn(2) ? Report(me, draw) : CompareDiary(me);
  if (draw.OneIn(2)) LookAtMarked(me, draw);
}

void CloseDiary(Person& me) {
  if (me.diary) Must(me.session->CloseFileUser(me.diary));
  me.diary.reset();
}

Records ReadDiary(Person& me) {
  Records days;
  if (!me.hasDiary) return days;
  Open(me);
  for (DBRecordCursor day = GetDay(me); day.GetNext();) {
    Values& values = days[day.GetRowKey().GetValue()];
    for (char const* const field : {"Customer", "Text", "Rate", "Buyer"})
      Set(values, field, Person::Get(day, field));
  }
  return days;
}

void CompareDiary(Person& me) {
  std::string const difference = Compare(ReadDiary(me), me.open.days);
  Must(difference.empty(), "in a diary, day ", difference);
  for (auto const& [row, values] : me.open.days) {
    std::string const name = Person::Get(GetDay(me, row), "Present name");
    std::string const wanted = Get(GetCustomerOf(me.open, values), "Name");
    Must(name == wanted, "in a diary, day ", row, " has \"", name, "\", should have \"", wanted, "\"");
  }
}

void ForgetDaysOf(Person& me, Values const& customer) {
  if (!me.diary) return;
  std::erase_if(me.open.days, [&](auto const& day) {
    return day.second.contains("Customer") && Get(day.second, "Customer") == Get(customer, "Code");
  });
}

}  // namespace Velmar
