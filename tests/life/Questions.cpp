#include "Questions.h"

#include <sstream>

#include "DBExpressionEnv.h"
#include "DBFieldCatalog.h"
#include "DBFileReference.h"
#include "DBRelatedSet.h"
#include "DBRelation.h"
#include "DBRequestSet.h"
#include "DBTable.h"
#include "DBTableProxy.h"
#include "DBValueList.h"
#include "DBValueListIter.h"
#include "VQL.h"

namespace Velmar {

std::string Ask(DBFileUser& file, std::string const& statement) {
  DBExpressionEnv const env(&file);
  DBData result;
  DBError const error =
      VQL::ExecuteFileSQLTextResult(&env, Text(U(statement)), Text(), DBDataVect(), result, u',', u';');
  std::string const text = result.GetAsText().AsUnistring().ToUTF8();
  Must(error, statement, ": ", text);
  return text;
}

namespace {

// Which customers of a person somebody asks for: those that have a field between two values.
struct Question {
  char const* field;
  DBDataType type;
  std::string least, most;
  std::string typed, sql;  // as a find and a statement say it

  bool IsMet(Values const& customer) const {
    std::string const value = Get(customer, field);
    if (least == most) return value == least;
    return !value.empty() && std::stol(value) >= std::stol(least) && std::stol(value) <= std::stol(most);
  }
};

Question DrawQuestion(Draw& draw, Holdings const& view) {
  int const least = 1 + draw.Below(50), most = least + 1 + draw.Below(30);
  std::string const from = std::to_string(least), to = std::to_string(most);
  Question const rates{"Rate", kDataNumber, from, to, from + "..." + to, " BETWEEN " + from + " AND " + to};
  if (view.customers.empty() || draw.OneIn(3)) return rates;
  Values const& one = draw.From(view.customers).second;
  std::string const name = Get(one, "Name"), day = Get(one, "Since");
  if (!name.empty() && draw.OneIn(2))
    return {"Name", kDataText, name, name, "==" + name, " = '" + name + "'"};
  if (day.empty()) return rates;
  int month = 0, number = 0;
  std::sscanf(day.c_str(), "%d/%d/", &month, &number);
  char literal[32];
  std::snprintf(literal, sizeof literal, " = DATE '2024-%02d-%02d'", month, number);
  return {"Since", kDataDate, day, day, day, literal};
}

// A file of somebody's own, whose one record is related to what he asks for. It is in another language; he types as before.
class Desk {
public:
  Desk(DBFileUser& customers, UniversalPath const& path, std::string const& owner, Question const& question)
      : mPath(path) {
    static_cast<void>(mPath.Delete());  // which a disaster may have left
    Must(customers.GetSession().CreateFileUser(mFile, mPath, Locale::kGerman));
    DBFileReference reference(*mFile, KUnknown);
    Must(reference.Create());
    Must(reference.SetName(u"Life"));
    Must(reference.Set(std::vector{customers.GetUniversalPath()}));
    Must(reference.Commit());
    Define(customers, Key(reference.GetKey()), question);
    DBTransaction changes;
    DBRecordCursor record(*mFile, wanted);
    Must(record.Create(changes));
    for (auto const& [name, text] :
         {std::pair("Owner", owner), {"Least", question.least}, {"Most", question.most}}) {
      DBField const field = Person::FieldOf(record, name);
      DBData value;
      Must(value.SetAsText(U(text), Locale(Locale::kEnglish), field.GetDataType()));
      Must(record.PutData(changes, value, DBFieldSpec(wanted, field.GetKey()), field));
    }
    Must(changes.Commit());
  }
  ~Desk() {
    static_cast<void>(mFile->GetSession().CloseFileUser(mFile));
    static_cast<void>(mPath.Delete());
  }
  Desk(Desk const&) = delete;
  Desk& operator=(Desk const&) = delete;

  DBFileUser& GetFile() const { return *mFile; }
  DBRecordCursor GetRecord() const { return DBRecordCursor(*mFile, wanted, HBSerialKey<9>(1)); }
  DBFieldSpec GetSpec(char const* field) const {
    DBFieldCatalog& fields = mFile->GetTableProxy(customers).GetFieldCatalog();
    return DBFieldSpec(customers, fields.GetKeyByName(U(field)));
  }

  Key wanted, customers;

private:
  void Define(DBFileUser& of, Key const& reference, Question const& question) {
    DBSchema schema(*mFile);
    Must(schema.Open());
    Must(schema.GetTableCatalog().Open());
    Must(schema.GetTableAliasCatalog().Open());
    DBTable table(schema.GetTableCatalog(), KUnknown);
    Must(table.Create());
    Must(table.SetName(u"Wanted"));
    Must(table.Commit());
    DBFieldCatalog& fields = schema.GetFieldCatalog(table.GetKey());
    Must(fields.Open());
    for (auto const& [name, type] :
         {std::pair(u"Owner", kDataNumber), {u"Least", question.type}, {u"Most", question.type}}) {
      DBField field(fields, KUnknown);
      Must(field.Create());
      Must(field.SetName(name));
      field.SetFieldType(DBField::kDataField);
      field.SetDataType(type);
      Must(field.Commit());
    }
    for (char16_t const* const name : {u"Customers", u"Orders"}) {
      DBTableAlias occurrence(schema.GetTableAliasCatalog(), KUnknown);
      Must(occurrence.Create(Key(of.GetTableCatalog().GetKeyByName(name)), reference));
      Must(occurrence.SetName(name));
      Must(occurrence.Commit());
    }
    Must(schema.Commit());
    wanted = Key(mFile->GetTableAliasCatalog().GetKeyByName(u"Wanted"));
    customers = Key(mFile->GetTableAliasCatalog().GetKeyByName(u"Customers"));
    Key const orders(mFile->GetTableAliasCatalog().GetKeyByName(u"Orders"));
    Relate(wanted, customers,
           {{DBJoinPred::kJoinEqual, "Owner", "Owner"},
            {DBJoinPred::kJoinLessOrEqual, "Least", question.field},
            {DBJoinPred::kJoinGreaterOrEqual, "Most", question.field}});
    Relate(customers, orders, {{DBJoinPred::kJoinEqual, "Code", "Customer"}});
  }
  struct Match {
    DBJoinPred::Type type;
    char const *left, *right;
  };
  void Relate(Key const& left, Key const& right, std::vector<Match> const& matches) const {
    auto const find = [&](Key const& table, char const* name) {
      return Key(mFile->GetTableProxy(table).GetFieldCatalog().GetKeyByName(U(name)));
    };
    DBSchema schema(*mFile);
    Must(schema.Open());
    Must(schema.GetRelationCatalog().Open());
    DBRelation relation(schema.GetRelationCatalog(), KUnknown);
    Must(relation.Create());
    Must(relation.SetTables(left, right));
    for (Match const& match : matches)
      relation.AddJoinPredicate(DBJoinPred(match.type, find(left, match.left), find(right, match.right)));
    Must(relation.Commit());
    Must(schema.Commit());
  }

  UniversalPath mPath;
  std::shared_ptr<DBFileUser> mFile;
};

// --- The roads -------------------------------------------------------------------------------------------------

struct Asker {
  DBFileUser& file;  // that has the customers, or refers to them
  Desk const& desk;
  std::string const owner;
  Question const& question;

  Key GetTable() const { return Key(file.GetTableAliasCatalog().GetKeyByName(u"Customers")); }
  std::string GetCondition() const {
    return " FROM Customers WHERE Owner = " + owner + " AND " + question.field + question.sql;
  }
};

// Codes, in any order, as one text.
class Codes {
public:
  void Add(std::string const& code) { mCodes.insert(code); }
  void AddLines(std::string const& text, char end) {
    std::istringstream lines(text);
    for (std::string code; std::getline(lines, code, end);) Add(code);
  }
  std::string Get() const {
    std::string all;
    for (std::string const& code : mCodes) all += code + ' ';
    return all;
  }

private:
  std::multiset<std::string> mCodes;
};

std::string ReadCodes(DBRecordCursor record) {
  Codes codes;
  while (record.GetNext()) codes.Add(Person::Get(record, "Code"));
  return codes.Get();
}

std::shared_ptr<DBResultSet> Find(Asker const& asker) {
  auto const requests = DBRequestSet::Create(asker.file, asker.GetTable());
  DBRequestCursor request(requests);
  DBTransaction typing;
  Must(request.Create(typing));
  for (auto const& [name, typed] :
       {std::pair("Owner", "=" + asker.owner), {asker.question.field, asker.question.typed}}) {
    DBField const field = Person::FieldOf(request, name);
    DBData value;
    Must(value.SetAsText(U(typed), Locale(Locale::kEnglish)));
    Must(request.PutData(typing, value, DBFieldSpec(asker.GetTable(), field.GetKey()), field));
  }
  auto found = DBResultSet::Create(asker.file, asker.GetTable());
  DBError const error = found->Find(requests);
  if (error == kErrorNoMatch) return nullptr;
  Must(error, "a find");
  return found;
}

std::string Evaluate(Asker const& asker, std::string const& formula) {
  DBRecordCursor const record = asker.desk.GetRecord();
  DBExpressionEnv env(&asker.desk.GetFile(), asker.desk.wanted);
  env.SetCursors(&record, nullptr);
  DBData result;
  Must(Error(env.Evaluate(Text(U(formula)), result)), formula);
  return result.GetAsText().AsUnistring().ToUTF8();
}

std::string FindCodes(Asker const& asker) {
  auto const found = Find(asker);
  return found ? ReadCodes(DBRecordCursor(found)) : "";
}
std::string SelectCodes(Asker const& asker) {
  Codes codes;
  codes.AddLines(Ask(asker.file, "SELECT Code" + asker.GetCondition()), ';');
  return codes.Get();
}
std::string ReadRelated(Asker const& asker) {
  DBError error;
  auto const set = DBRelatedSet::Create(asker.desk.GetRecord(), asker.desk.customers, 0, &error);
  Must(error, "related records");
  return ReadCodes(DBRecordCursor(set));
}
std::string ListCodes(Asker const& asker) {
  Codes codes;
  codes.AddLines(Evaluate(asker, "List(Customers::Code)"), '\r');
  return codes.Get();
}
std::string OfferCodes(Asker const& asker) {
  DBFileUser& file = asker.desk.GetFile();
  DBValueList list(file, KUnknown);
  Must(list.Create());
  Must(list.SetName(u"Codes"));
  list.SetType(DBValueList::kFieldValues);
  list.SetPrimaryFieldSpec(asker.desk.GetSpec("Code"));
  list.SetOptions(DBValueList::kOnlyRelated);
  list.SetStartTable(asker.desk.wanted);
  Must(list.Commit());
  DBValueListIterPtr const values(list, asker.desk.GetRecord(), kDataText, file.GetLocale(), true);
  Must(values->GetStatus(), "a value list");
  Codes codes;
  for (DBData code; values->GetNextPrimary(code);) codes.Add(code.GetAsText().AsUnistring().ToUTF8());
  return codes.Get();
}

std::string SumFound(Asker const& asker) {
  auto const found = Find(asker);
  if (!found) return "";
  DBRecordCursor first(found);
  Must(first.GetNext(), "nothing is among what was found");
  return Person::Get(first, "Rates");
}
std::string SelectSum(Asker const& asker) {
  return Ask(asker.file, "SELECT SUM(Rate)" + asker.GetCondition());
}
std::string SumRelated(Asker const& asker) { return Evaluate(asker, "Sum(Customers::Rate)"); }
std::string SelectInFormula(Asker const& asker) {
  return Evaluate(asker, "ExecuteSQL(\"SELECT SUM(Rate)" + asker.GetCondition() + "\"; \",\"; \";\")");
}

std::string SelectOrders(Asker const& asker) {
  return Ask(asker.file,
             "SELECT SUM(Total) FROM Orders WHERE Customer IN (SELECT Code" + asker.GetCondition() + ")");
}
std::string SumOrders(Asker const& asker) { return Evaluate(asker, "Sum(Orders::Total)"); }
std::string SumTurnovers(Asker const& asker) { return Evaluate(asker, "Sum(Customers::Turnover)"); }

enum Answer { kCodes, kRates, kOrders };
struct Road {
  char const* name;
  Answer answer;
  std::string (*take)(Asker const& asker);
  bool isOfDesk = false;  // begins at its record
};
Road const kRoads[] = {
    {"a find", kCodes, FindCodes},
    {"SELECT", kCodes, SelectCodes},
    {"related records", kCodes, ReadRelated, true},
    {"a formula", kCodes, ListCodes, true},
    {"a value list", kCodes, OfferCodes, true},
    {"a summary", kRates, SumFound},
    {"SELECT", kRates, SelectSum},
    {"a formula", kRates, SumRelated, true},
    {"SELECT in a formula", kRates, SelectInFormula, true},
    {"SELECT", kOrders, SelectOrders},
    {"a formula", kOrders, SumOrders, true},
    {"a formula over another one", kOrders, SumTurnovers, true},
};

}  // namespace

void AskByEveryRoad(DBFileUser& file, Person const& owner, Holdings const& known, Draw& draw) {
  Holdings const view = Calculate(known);
  Question const question = DrawQuestion(draw, view);
  Codes codes;
  long rates = 0, orders = 0;
  for (auto const& [row, customer] : view.customers) {
    if (!question.IsMet(customer)) continue;
    codes.Add(Get(customer, "Code"));
    rates += GetNumber(customer, "Rate");
    orders += GetNumber(customer, "Turnover");
  }
  std::string const answers[] = {codes.Get(), std::to_string(rates), std::to_string(orders)};
  Desk const desk(file, owner.life.GetPath("Desk" + owner.own + ".jkd12"), owner.own, question);
  for (DBFileUser* const place : {&file, &desk.GetFile()}) {
    Asker const asker{*place, desk, owner.own, question};
    for (Road const& road : kRoads) {
      if (road.isOfDesk && place == &file) continue;
      std::string answer = road.take(asker);
      if (road.answer != kCodes && answer.empty()) answer = "0";  // of nothing
      Must(answer == answers[road.answer], road.name, place == &file ? " in the file" : " in another file",
           " answers ", answer, " for ", question.field, question.sql, ", should be ", answers[road.answer]);
    }
  }
}

}  // namespace Velmar
