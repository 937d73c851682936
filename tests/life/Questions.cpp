#include "Questions.h"

#include <map>
#include <set>
#include <sstream>

#include "DBExpressionEnv.h"
#include "DBFieldCatalog.h"
#include "DBFileReference.h"
#include "DBQuery.h"
#include "DBRelatedSet.h"
#include "DBRelation.h"
#include "DBRequestSet.h"
#include "DBTable.h"
#include "DBTableProxy.h"
#include "DBValueList.h"
#include "DBValueListIter.h"
#include "VQL.h"

namespace Velmar {

DBError Ask(DBFileUser& file, std::string const& statement, std::string& answer) {
  DBExpressionEnv const env(&file);
  DBData result;
  DBError const error =
      VQL::ExecuteFileSQLTextResult(&env, Text(U(statement)), Text(), DBDataVect(), result, u',', u';');
  answer = result.GetAsText().AsUnistring().ToUTF8();
  return error;
}

std::string Ask(DBFileUser& file, std::string const& statement) {
  std::string answer;
  Must(Ask(file, statement, answer), statement, ": ", answer);
  return answer;
}

std::string Evaluate(DBRecordCursor const& record, std::string const& formula) {
  DBExpressionEnv env(&record.GetAliasFileUser(), record.GetTableAliasKey());
  env.SetCursors(&record, nullptr);
  DBData result;
  Must(Error(env.Evaluate(Text(U(formula)), result)), formula);
  return result.GetAsText().AsUnistring().ToUTF8();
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
  Key GetPurses() const { return Key(mFile->GetTableAliasCatalog().GetKeyByName(u"Purses")); }
  DBFieldSpec GetSpec(Key const& table, char const* field) const {
    return DBFieldSpec(table, mFile->GetTableProxy(table).GetFieldCatalog().GetKeyByName(U(field)));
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
    for (auto const& [name, table] : {std::pair(u"Customers", u"Customers"),
                                      {u"Namesakes", u"Customers"},
                                      {u"Orders", u"Orders"},
                                      {u"Purses", u"Purses"}}) {
      DBTableAlias occurrence(schema.GetTableAliasCatalog(), KUnknown);
      Must(occurrence.Create(Key(of.GetTableCatalog().GetKeyByName(table)), reference));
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
    Relate(wanted, GetPurses(), {{DBJoinPred::kJoinCartesian, "Owner", "Money"}});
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
  std::string const occurrence;  // of the customers

  Key GetTable(char const* name) const { return Key(file.GetTableAliasCatalog().GetKeyByName(U(name))); }
  Key GetTable() const { return GetTable(occurrence.c_str()); }
  std::string GetCondition() const {
    return " FROM " + occurrence + " WHERE Owner = " + owner + " AND " + question.field + question.sql;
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

using Criteria = std::vector<std::pair<char const*, std::string>>;
std::shared_ptr<DBResultSet> Find(DBFileUser& file, Key const& table, Criteria const& criteria) {
  auto const requests = DBRequestSet::Create(file, table);
  DBRequestCursor request(requests);
  DBTransaction typing;
  Must(request.Create(typing));
  for (auto const& [name, typed] : criteria) {
    DBField const field = Person::FieldOf(request, name);
    DBData value;
    Must(value.SetAsText(U(typed), Locale(Locale::kEnglish)));
    Must(request.PutData(typing, value, DBFieldSpec(table, field.GetKey()), field));
  }
  auto found = DBResultSet::Create(file, table);
  DBError const error = found->Find(requests);
  if (error == kErrorNoMatch) return nullptr;
  Must(error, "a find");
  return found;
}
std::shared_ptr<DBResultSet> Find(Asker const& asker) {
  return Find(asker.file, asker.GetTable(),
              {{"Owner", "=" + asker.owner}, {asker.question.field, asker.question.typed}});
}
void Sort(DBResultSet& found, char const* field) {
  DBSortSpec order;
  DBRecordCursor const record(found.GetFileUser(), found.GetTableKey());
  order.Add({DBSortSpec::Entry::kAscending, {found.GetTableKey(), Person::FieldOf(record, field).GetKey()}});
  Must(found.Sort(order));
}

std::string Evaluate(Asker const& asker, std::string const& formula) {
  return Evaluate(asker.desk.GetRecord(), formula);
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
std::string ReadValues(DBValueListIterPtr const& values) {
  Codes codes;
  for (DBData code; values->GetNextPrimary(code);) codes.Add(code.GetAsText().AsUnistring().ToUTF8());
  Must(values->GetStatus(), "a value list");
  return codes.Get();
}
std::string OfferRelated(Asker const& asker, Key const& table, char const* field) {
  DBFileUser& file = asker.desk.GetFile();
  DBValueList list(file, KUnknown);
  Must(list.Create());
  Must(list.SetName(U(std::string("Related ") + field)));
  list.SetType(DBValueList::kFieldValues);
  list.SetPrimaryFieldSpec(asker.desk.GetSpec(table, field));
  list.SetOptions(DBValueList::kOnlyRelated);
  list.SetStartTable(asker.desk.wanted);
  Must(list.Commit());
  return ReadValues({list, asker.desk.GetRecord(), kDataText, file.GetLocale(), true});
}
std::string OfferCodes(Asker const& asker) { return OfferRelated(asker, asker.desk.customers, "Code"); }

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

long ToNumber(std::string const& text) { return text.empty() ? 0 : std::stol(text); }
std::string SelectOrders(Asker const& asker) {
  return Ask(asker.file,
             "SELECT SUM(Total) FROM Orders WHERE Customer IN (SELECT Code" + asker.GetCondition() + ")");
}
std::string SumOrders(Asker const& asker) { return Evaluate(asker, "Sum(Orders::Total)"); }
std::string SumJoined(Asker const& asker) {
  auto const customers = Find(asker.file, asker.GetTable("Customers"),
                              {{"Owner", "=" + asker.owner}, {asker.question.field, asker.question.typed}});
  if (!customers) return "";
  auto const orders = DBResultSet::Create(asker.file, asker.GetTable("Orders"));
  Must(DBQuery::FullJoin(DBRecordCursor(customers), orders), "the orders of all");
  long sum = 0;
  for (DBRecordCursor order(orders); order.GetNext();) sum += ToNumber(Person::Get(order, "Total"));
  return std::to_string(sum);
}
std::string SumTurnovers(Asker const& asker) { return Evaluate(asker, "Sum(Customers::Turnover)"); }

// The rates of those who have the same name, and what they come to from one to the next.
std::string Describe(std::map<std::string, long> const& sums) {
  std::string text;
  for (auto const& [name, sum] : sums) text += name + ": " + std::to_string(sum) + ", ";
  return text;
}
template <class Read>
std::string ReadGroups(Asker const& asker, Read const& read) {
  std::map<std::string, long> sums;
  auto const found = Find(asker);
  if (!found) return "";
  Sort(*found, "Name");
  for (DBRecordCursor group(found); group.SetToFirstOfNextBucket(0);) {
    std::string const name = Person::Get(group, "Name");
    Must(!sums.contains(name), "the group of ", name, " comes twice");
    sums[name] = ToNumber(read(group));
  }
  return Describe(sums);
}
std::string SumGroups(Asker const& asker) {
  return ReadGroups(asker, [](DBRecordCursor const& group) {
    DBField const rates = Person::FieldOf(group, "Rates");
    DBData sum;
    Must(group.GetData(sum, DBFieldSpec(group.GetTableAliasKey(), rates.GetKey()), rates, DBData::kAllParts,
                       1));
    return sum.GetAsText().AsUnistring().ToUTF8();
  });
}
std::string GetSummaries(Asker const& asker) {
  return ReadGroups(asker,
                    [](DBRecordCursor const& group) { return Evaluate(group, "GetSummary(Rates; Name)"); });
}
// At the last record of each name it has them all.
std::string SumSoFarByName(Asker const& asker) {
  std::map<std::string, long> sums;
  auto const found = Find(asker);
  if (!found) return "";
  Sort(*found, "Name");
  for (DBRecordCursor record(found); record.GetNext();)
    sums[Person::Get(record, "Name")] = ToNumber(Person::Get(record, "Rates by name"));
  return Describe(sums);
}
std::string SelectGroups(Asker const& asker) {
  std::map<std::string, long> sums;
  std::istringstream rows(
      Ask(asker.file, "SELECT Name, SUM(Rate)" + asker.GetCondition() + " GROUP BY Name"));
  for (std::string row; std::getline(rows, row, ';');)
    sums[row.substr(0, row.find(','))] = ToNumber(row.substr(row.find(',') + 1));
  return Describe(sums);
}
std::string SumSoFar(Asker const& asker) {
  std::map<std::string, long> sums;
  auto const found = Find(asker);
  if (!found) return "";
  Sort(*found, "Code");
  for (DBRecordCursor record(found); record.GetNext();)
    sums[Person::Get(record, "Code")] = ToNumber(Person::Get(record, "Rates so far"));
  return Describe(sums);
}

// Customers who have several orders.
std::string FindRepeated(Asker const& asker) {
  std::set<std::string> customers;
  if (auto const found =
          Find(asker.file, asker.GetTable("Orders"), {{"Owner", "=" + asker.owner}, {"Customer", "!"}})) {
    for (DBRecordCursor order(found); order.GetNext();) customers.insert(Person::Get(order, "Customer"));
  }
  Codes codes;
  for (std::string const& customer : customers) codes.Add(customer);
  return codes.Get();
}
std::string SelectRepeated(Asker const& asker) {
  Codes codes;
  codes.AddLines(Ask(asker.file, "SELECT Customer FROM Orders WHERE Owner = " + asker.owner +
                                     " AND Customer IS NOT NULL GROUP BY Customer HAVING COUNT(*) > 1"),
                 ';');
  return codes.Get();
}

// Names and money of purses, which others move all the time.
std::string SelectPurses(Asker const& asker) {
  Codes names;
  names.AddLines(Ask(asker.file, "SELECT Name FROM Purses"), ';');
  return names.Get();
}
std::string ListPurses(Asker const& asker) {
  Codes names;
  names.AddLines(Evaluate(asker, "List(Purses::Name)"), '\r');
  return names.Get();
}
std::string OfferPurses(Asker const& asker) {
  DBRecordCursor const purse(asker.file, asker.GetTable("Purses"));
  DBFieldSpec const name(purse.GetTableAliasKey(), Person::FieldOf(purse, "Name").GetKey());
  DBValueListIterPtr values;
  values.Setup(asker.file, name, asker.file.GetLocale(), true, true);
  return ReadValues(values);
}
std::string OfferRelatedPurses(Asker const& asker) {
  return OfferRelated(asker, asker.desk.GetPurses(), "Name");
}
std::string FindTwins(Asker const& asker) {
  return Find(asker.file, asker.GetTable("Purses"), {{"Name", "!"}}) ? "some" : "none";
}
std::string FindPurse(Asker const& asker) {
  auto const found =
      Find(asker.file, asker.GetTable("Purses"), {{"Name", "==" + NamePurse(std::stoi(asker.owner) % 10)}});
  return found ? std::to_string(found->GetRowCount()) : "none";
}
std::string SumMoney(Asker const& asker) {
  DBRecordCursor purse(asker.file, asker.GetTable("Purses"));
  Must(purse.GetNext(), "there are no purses");
  return Person::Get(purse, "All");
}
std::string SumMoneySoFar(Asker const& asker) {
  auto const all = DBResultSet::Create(asker.file, asker.GetTable("Purses"));
  Sort(*all, "Name");
  DBRecordCursor purse(all);
  purse.GetEnd();
  Must(purse.GetPrev(), "there is no last purse");
  return Person::Get(purse, "So far");
}
std::string SelectMoney(Asker const& asker) { return Ask(asker.file, "SELECT SUM(Money) FROM Purses"); }
std::string SumRelatedMoney(Asker const& asker) { return Evaluate(asker, "Sum(Purses::Money)"); }

enum Answer {
  kCodes,
  kGroups,
  kSoFar,
  kRepeated,
  kPurseNames,
  kTwins,
  kPurse,
  kRates,
  kOrders,
  kMoney,
  kAnswers
};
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
    {"all that is related to a found set", kOrders, SumJoined},
    {"a formula over another one", kOrders, SumTurnovers, true},
    {"a summary by name", kGroups, SumGroups},
    {"a formula by name", kGroups, GetSummaries},
    {"SELECT by name", kGroups, SelectGroups},
    {"a running total by name", kGroups, SumSoFarByName},
    {"a running total", kSoFar, SumSoFar},
    {"a find for what is there twice", kRepeated, FindRepeated},
    {"SELECT for what is there twice", kRepeated, SelectRepeated},
    {"SELECT of all purses", kPurseNames, SelectPurses},
    {"a list of all purses", kPurseNames, ListPurses, true},
    {"a value list of all purses", kPurseNames, OfferPurses},
    {"a value list of related purses", kPurseNames, OfferRelatedPurses, true},
    {"a find for purses that are there twice", kTwins, FindTwins},
    {"a find for a purse", kPurse, FindPurse},
    {"a summary of all purses", kMoney, SumMoney},
    {"a running total of all purses", kMoney, SumMoneySoFar},
    {"SELECT of all money", kMoney, SelectMoney},
    {"a formula of all money", kMoney, SumRelatedMoney, true},
};

}  // namespace

void AskByEveryRoad(DBFileUser& file, Person const& owner, Holdings const& known, Draw& draw) {
  Holdings const view = Calculate(known);
  Question const question = DrawQuestion(draw, view);
  std::string answers[kAnswers];
  Codes codes, repeated, purses;
  long rates = 0, orders = 0, soFar = 0;
  std::map<std::string, long> byName, byCode;
  for (auto const& [row, customer] : view.customers) {
    if (!question.IsMet(customer)) continue;
    long const rate = GetNumber(customer, "Rate");
    codes.Add(Get(customer, "Code"));
    rates += rate;
    orders += GetNumber(customer, "Turnover");
    byName[Get(customer, "Name")] += rate;
    byCode[Get(customer, "Code")] = rate;
  }
  for (auto& [code, rate] : byCode) rate = soFar += rate;
  std::map<std::string, int> counts;
  for (auto const& [row, order] : view.orders) ++counts[Get(order, "Customer")];
  for (auto const& [code, count] : counts) {
    if (!code.empty() && count > 1) repeated.Add(code);
  }
  bool const seesAll = &file == owner.file.get();
  for (int i = 0; i < (seesAll ? kPurses : kPurses / 2); ++i) purses.Add(NamePurse(i));
  answers[kCodes] = codes.Get();
  answers[kGroups] = Describe(byName);
  answers[kSoFar] = Describe(byCode);
  answers[kRepeated] = repeated.Get();
  answers[kPurseNames] = purses.Get();
  answers[kTwins] = "none";
  answers[kPurse] = "1";
  answers[kRates] = std::to_string(rates);
  answers[kOrders] = std::to_string(orders);
  answers[kMoney] = std::to_string(100 * kPurses);
  Desk const desk(file, owner.life.GetPath("Desk" + owner.own + ".jkd12"), owner.own, question);
  for (DBFileUser* const place : {&file, &desk.GetFile()}) {
    Asker const asker{*place, desk, owner.own, question, draw.OneIn(2) ? "Customers" : "Namesakes"};
    for (Road const& road : kRoads) {
      if (road.isOfDesk && place == &file) continue;
      if (road.answer == kMoney && !seesAll) continue;  // money moves between purses that he sees and others
      std::string answer = road.take(asker);
      if (road.answer >= kRates && answer.empty()) answer = "0";  // of nothing
      Must(answer == answers[road.answer], road.name, place == &file ? " in the file" : " in another file",
           " answers ", answer, " for ", question.field, question.sql, ", should be ", answers[road.answer]);
    }
  }
}

}  // namespace Velmar
