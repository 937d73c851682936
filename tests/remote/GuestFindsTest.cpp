#include <atomic>
#include <deque>
#include <functional>
#include <optional>
#include <random>
#include <thread>

#include "../files/SessionWith.h"
#include "../find/RelatedTables.h"
#include "../records/Window.h"
#include "../schema/DefineField.h"
#include "../support/WaitFor.h"
#include "DBAuthFile.h"
#include "DBCalcFormula.h"
#include "DBExternalFunctions.h"
#include "DBFileReference.h"
#include "DBFind.h"
#include "DBFunction.h"
#include "DBIndexCursor.h"
#include "DBIndexSet.h"
#include "DBMetaTree.h"
#include "DBPrivileges.h"
#include "DBQueryProgramRunner.h"
#include "DBRelatedSet.h"
#include "DBRequestSet.h"
#include "DBValueListIter.h"
#include "HBStreams.h"
#include "HBSupplier.h"
#include "Liar.h"
#include "NetHostSession.h"
#include "SharedShop.h"
#include "VQL.h"
#include "VQLParserDriver.h"
#include "VQLQuery.h"
#include "support/Task.h"
#include "support/Thread.h"
#include "vaultine/find/DBJoin.h"
#include "vaultine/find/HostWork.h"
#include "vaultine/locks/DBLockMgr.h"
#include "vaultine/remote/DBRemoteQueryProgram.h"
#include "vaultine/remote/GuestIndex.h"
#include "vaultine/remote/HostRules.h"
#include "vaultine/remote/NetGuestFile.h"
#include "vaultine/remote/RCDownload.h"
#include "vaultine/schema/DBRecordNotifications.h"
#include "vaultine/sql/Sql.h"
#include "vaultine/valuelists/DBFieldValues.h"

namespace Velmar {
namespace {

using Rows = std::vector<std::uint64_t>;

// What hosts find for their guests, beside what these find in their copies and what sessions of the host find. Orders are related to
// those of the same customer, and to larger ones.
class GuestFindsTest : public Shared<RelatedTables> {
protected:
  void SetUp() override {
    Shared::SetUp();
    DBSchema schema(*file);
    ASSERT_EQ(schema.Open(), 0);
    all = {orders, schema.GetTableAliasCatalog().GetFirstTableAliasKey(orders)};
    same = AddOccurrence(schema, all, u"Same");
    larger = AddOccurrence(schema, all, u"Larger");
    Relate(schema, all, same, {{u"Customer", u"Customer"}});
    Relate(schema, same, larger,
           {{u"Quantity", u"Quantity", DBJoinPred::kJoinLessThan}, {u"Customer", u"Customer"}});
    alike = AddOccurrence(schema, all, u"Alike");
    Relate(schema, all, alike, {{u"Quantity", u"Quantity"}});
    ASSERT_EQ(schema.Commit(), 0);

    DBPrivileges set(*file, KUnknown);
    ASSERT_EQ(set.Create(), 0);
    ASSERT_EQ(set.SetName(u"Some orders"), 0);
    DBAccess access;
    access.SetDefaultFieldAccess(DBAccessLevel::kReadWrite);
    access.SetRowAccessLevel(DBAccess::kEdit, DBAccess::kAllRows);
    access.SetRowAccessLevel(DBAccess::kView, DBAccess::kLimitedRows);
    set.SetTableAccess(orders, access);
    ASSERT_EQ(
        set.SetCalculation(orders, DBAccess::kView, all.alias, Text(unistring(u"Quantity > 3")), Locale()),
        0);
    set.SetFieldAccess(orders, KeyOf(*file, u"Price"), DBAccessLevel::kNone);
    ASSERT_EQ(set.Commit(), 0);
    AddGuest(u"Eve", u"pear", set.GetKey());
    AddOrders(200);
  }
  ~GuestFindsTest() override { HostWork::sIsWanted = true; }

  Table AddWay(char16_t const* name, std::vector<Match> const& matches) {
    DBSchema schema(*file);
    EXPECT_EQ(schema.Open(), 0);
    Table const there = AddOccurrence(schema, all, name);
    Relate(schema, all, there, matches);
    EXPECT_EQ(schema.Commit(), 0);
    return there;
  }
  HBSerialKey<5> KeyOf(DBFileUser& fileUser, char16_t const* name) const {
    return HBSerialKey<5>(FieldOf(DBRecordCursor(fileUser, orders), name).GetKey());
  }
  std::uint32_t Choose(std::uint32_t below) { return static_cast<std::uint32_t>(random() % below); }
  unistring ChooseCustomer() {
    static char16_t const* const kNames[] = {u"Ann",  u"ann",      u"Ben", u"Cleo",
                                             u"Änne", u"Dora Ben", u"",    u"Zoë"};
    std::uint32_t const choice = Choose(10);
    return choice < 8 ? unistring(kNames[choice])
                      : unistring(130, u'l') + kNames[choice - 8];  // keys are shorter
  }
  unistring ChooseNumber(std::uint32_t below) { return unistring::FromASCII(std::to_string(Choose(below))); }
  void AddOrders(int count) {
    DBTransaction transaction;
    DBRecordCursor order(*file, orders);
    for (int i = 0; i < count; ++i) {
      ASSERT_EQ(order.Create(transaction), 0);
      ASSERT_EQ(Put(order, transaction, u"Customer", ChooseCustomer()), 0);
      ASSERT_EQ(Put(order, transaction, u"Quantity", ChooseNumber(8)), 0);
      ASSERT_EQ(Put(order, transaction, u"Price", ChooseNumber(50)), 0);
    }
    ASSERT_EQ(transaction.Commit(), 0);
  }

  struct Criterion {
    char16_t const* field;
    unistring text;
    HBSerialKey<5> table = KUnknown;  // else that of the find
  };
  Criterion ChooseCriterion() {
    static char16_t const* const kSigns[] = {u"", u"=", u"<", u">", u"=="};
    switch (Choose(6)) {
      case 0:
        return {u"Customer", unistring(kSigns[Choose(5)]) + ChooseCustomer()};
      case 1:
        return {u"Customer", ChooseCustomer().substr(0, 2) + u"*n"};
      case 2:
        return {u"Customer", u"!"};
      case 3:
        return {u"Price", unistring(kSigns[Choose(4)]) + ChooseNumber(50)};
      case 4:
        return {u"Total", ChooseNumber(40) + u"..." + ChooseNumber(300)};
      default:
        return {u"Quantity", unistring(kSigns[Choose(4)]) + ChooseNumber(8)};
    }
  }
  struct Request {
    std::vector<Criterion> criteria;
    bool omits = false;
  };
  using Requests = std::vector<Request>;
  Requests ChooseRequests() {
    Requests requests(1 + Choose(3));
    for (Request& request : requests) {
      request.omits = &request != &requests.front() && Choose(3) == 0;
      for (std::uint32_t i = 0; i <= Choose(3); ++i) {
        request.criteria.push_back(ChooseCriterion());
        if (Choose(5) == 0) request.criteria.back().table = Choose(2) ? same.alias : larger.alias;
      }
    }
    return requests;
  }
  std::string ToText(Requests const& requests) {
    std::string text;
    for (Request const& request : requests) {
      text += request.omits ? "omit" : "find";
      for (auto const& [field, wanted, table] : request.criteria)
        text += std::string(" ") +
                (table == KUnknown     ? ""
                 : table == same.alias ? "Same::"
                                       : "Larger::") +
                unistring(field).ToUTF8() + " \"" + wanted.ToUTF8() + "\"";
      text += "; ";
    }
    return text;
  }

  // The rows that are found, or its error.
  Rows Find(DBFileUser& fileUser, Requests const& wanted) {
    auto const requests = DBRequestSet::Create(fileUser, all.alias);
    DBTransaction transaction;
    DBRequestCursor request(requests);
    for (auto const& [criteria, omits] : wanted) {
      EXPECT_EQ(request.Create(transaction), 0);
      EXPECT_EQ(request.SetOmitState(transaction, omits), 0);
      for (auto const& [name, text, table] : criteria) {
        DBField const field = FieldOf(DBRecordCursor(fileUser, orders), name);
        DBData value;
        static_cast<void>(value.SetAsText(text, fileUser.GetLocale(), field.GetDataType()));
        DBFieldSpec const spec(table == KUnknown ? all.alias : table, field.GetKey());
        static_cast<void>(request.PutData(transaction, value, spec, field));
      }
    }
    EXPECT_EQ(transaction.Commit(), 0);
    DBFind find(fileUser, all.alias);
    DBError error = find.Parse(requests);
    DBTempRidList found(fileUser);
    if (error == 0) error = find.Find(found);
    if (error != 0 && error != 401) return {~0ull, static_cast<std::uint64_t>(error.GetCode())};
    return ToRows(found);
  }
  static Rows ToRows(DBAbstractRidList& list) {
    Rows rows;
    DBRidListIter each(list);
    for (HBSerialKey<9> row; each.NextRid(row);) rows.push_back(row.GetValue());
    return rows;
  }
  // The records with the next lower values, for some orders.
  Rows LookUp(DBFileUser& fileUser, Table const& table) const {
    Rows rows;
    for (std::uint64_t row = 1; row <= 20; ++row) {
      HBSerialKey<9> found(0);
      DBRecordCursor const order(fileUser, all.alias, HBSerialKey<9>(row));
      static_cast<void>(order.FindLookupRow(table.alias, 1, DBCursor::kLookupLower, found));
      rows.push_back(found.GetValue());
    }
    return rows;
  }
  std::vector<unistring> ListCustomers(DBFileUser& fileUser) const {
    DBFieldValuesSpec spec;
    spec.primary = DBFieldSpec(orders, KeyOf(fileUser, u"Customer"));
    RefCountedObjPtr<DBValueListData> data;
    Task task(3, Task::kCancellable, 0, 0);
    bool more = false;
    EXPECT_EQ(DBFieldValues(fileUser, spec).GenerateSome(data, task, u"", 0, more), 0);
    std::vector<unistring> names;
    DBValueListData::Reader reader(data);
    DBValueListData::Value value;
    while (reader.Get(static_cast<std::uint32_t>(names.size()), value)) names.push_back(value.primary);
    return names;
  }
  // Guests hear of it with the next commit.
  void DeleteIndexes(std::initializer_list<char16_t const*> names) {
    for (char16_t const* const name : names)
      ASSERT_EQ(DBIndexSet::Create(*file, orders, KeyOf(*file, name))->DeleteIndex(), 0);
    DBTransaction changes;
    DBRecordCursor order(*file, orders, HBSerialKey<9>(100));
    ASSERT_EQ(Put(order, changes, u"Price", u"5"), 0);
    ASSERT_EQ(changes.Commit(), 0);
  }
  template <class Ask>
  static auto InCopy(Ask&& ask) {
    HostWork::sIsWanted = false;
    auto const answer = ask();
    HostWork::sIsWanted = true;
    return answer;
  }
  bool HasAllRecords(DBFileUser const& guest) const {
    HBKey<15> records;
    records.Concat(orders, KItems);
    return !guest.GetMainFile()->GetSupplier()->ShouldAsk(records);
  }

  struct Login {
    char16_t const* name;
    char16_t const* password;
  };
  static constexpr Login kLogins[] = {{u"Ann", u"rose"}, {u"Eve", u"pear"}};
  // The same person at the host and far from it.
  struct Users {
    Users(GuestFindsTest const& test, Login const& login) {
      EXPECT_EQ(sessions[0].OpenFileUser(local, test.engine.GetPath(), nullptr, {login.name, login.password}),
                0);
      EXPECT_EQ(sessions[1].OpenFileUser(guest, test.path, nullptr, {login.name, login.password}), 0);
    }
    void Follow() {
      guest->GetHost()->TakeNews();
      for (DBSession& session : sessions) session.ProcessNotifications();
    }
    // That the guest has made since somebody has asked.
    std::uint64_t CountCalls() const {
      RCConnection& host = *guest->GetHost()->GetConnection();
      std::vector<RCStatsItem> items;
      host.GetAndResetStatsInfo(items, true);
      host.SetStatsGathering(true);
      std::uint64_t calls = 0;
      for (RCStatsItem const& item : items) {
        if (item.sessionId == 0) calls += item.counts[RCStatsItem::kCompleted];
      }
      return calls;
    }
    DBSession sessions[2];
    std::shared_ptr<DBFileUser> local;
    std::shared_ptr<DBFileUser> guest;
  };

  // Another file beside it, whose table is "Notes" here. Each opens the other.
  HBSerialKey<5> AddNotesOf(DBFileUser& desk, HBSerialKey<5> const& notes, DBSchema& schema) {
    EXPECT_EQ(desk.SetShareable(true), 0);
    EXPECT_EQ(DBAuthFileCatalog::AddAuthorization(*file, desk), 0);
    EXPECT_EQ(DBAuthFileCatalog::AddAuthorization(desk, *file), 0);
    DBFileReference reference(*file, KUnknown);
    EXPECT_EQ(reference.Create(), 0);
    EXPECT_EQ(reference.SetName(u"Desk"), 0);
    EXPECT_TRUE(reference.SetUniversalPathListFromString(u"file:Desk"));
    EXPECT_EQ(reference.Commit(), 0);
    EXPECT_EQ(schema.GetTableAliasCatalog().Open(), 0);
    DBTableAlias alias(schema.GetTableAliasCatalog(), KUnknown);
    EXPECT_EQ(alias.Create(notes, HBSerialKey<5>(reference.GetKey())), 0);
    EXPECT_EQ(alias.SetName(u"Notes"), 0);
    EXPECT_EQ(alias.Commit(), 0);
    return HBSerialKey<5>(alias.GetKey());
  }
  void RelateToNotesOf(DBFileUser& desk, HBSerialKey<5> const& notes, HBSerialKey<5> const& customer) {
    DBSchema schema(*file);
    ASSERT_EQ(schema.Open(), 0);
    ASSERT_EQ(schema.GetRelationCatalog().Open(), 0);
    HBSerialKey<5> const alias = AddNotesOf(desk, notes, schema);
    DBRelation relation(schema.GetRelationCatalog(), KUnknown);
    ASSERT_EQ(relation.Create(), 0);
    ASSERT_EQ(relation.SetTables(all.alias, alias), 0);
    relation.AddJoinPredicate(DBJoinPred(DBJoinPred::kJoinEqual, KeyOf(*file, u"Customer"), customer));
    ASSERT_EQ(relation.Commit(), 0);
    ASSERT_EQ(schema.Commit(), 0);
  }

  Table all;
  Table same;
  Table larger;
  Table alike;  // with the same quantity
  // Others with --gtest_shuffle.
  std::mt19937 random{4711u + static_cast<unsigned>(::testing::UnitTest::GetInstance()->random_seed())};
};

TEST_F(GuestFindsTest, HostsFindWhatGuestsAndSessionsDo) {
  for (Login const& login : kLogins) {
    Users users(*this, login);
    std::vector<std::pair<Requests, Rows>> finds;
    int found = 0;
    Requests const five{{{{u"Quantity", u"5"}}}};
    EXPECT_EQ(Find(*users.guest, five), Find(*users.local, five));
    EXPECT_FALSE(HasAllRecords(*users.guest)) << "the host has found nothing";
    for (int i = 0; i < 80; ++i) {
      if (i % 10 == 0) AddOrders(1);
      users.Follow();
      auto const& [requests, expected] = finds.emplace_back(ChooseRequests(), Rows());
      finds.back().second = Find(*users.local, requests);
      EXPECT_EQ(Find(*users.guest, requests), expected) << ToText(requests);
      found += !expected.empty();
    }
    EXPECT_GT(found, 20);
    for (auto const& [requests, expected] : finds) {
      users.Follow();
      EXPECT_EQ(InCopy([&, &requests = requests] { return Find(*users.guest, requests); }),
                Find(*users.local, requests))
          << ToText(requests);
    }
  }
}

// A number leads to texts that are just that, and back from others. To tell them apart takes no records either.
TEST_F(GuestFindsTest, NumbersLeadToTheSameTexts) {
  AddFields({{u"Tag", kDataText}});
  Table const tags = AddWay(u"Tags", {{u"Quantity", u"Tag"}});
  Table const others =
      AddWay(u"Others", {{u"Quantity", u"Tag"}, {u"Customer", u"Customer", DBJoinPred::kJoinNotEqual}});
  DBTransaction changes;
  for (DBRecordCursor order(*file, orders); order.GetNext();)
    ASSERT_EQ(Put(order, changes, u"Tag", ChooseNumber(8) + (Choose(2) ? u"" : u" pcs")), 0);
  ASSERT_EQ(changes.Commit(), 0);
  Users users(*this, kLogins[0]);
  Requests const wanted[] = {{{{{u"Tag", u"==3 pcs", tags.alias}}}},
                             {{{{u"Tag", u"==3", tags.alias}}}},
                             {{{{u"Price", u"<25", tags.alias}}}},
                             {{{{u"Customer", u"=", others.alias}}}}};
  for (Requests const& requests : wanted) {
    Rows const found = Find(*users.local, requests);
    EXPECT_EQ(found.empty(), &requests == wanted);
    EXPECT_EQ(Find(*users.guest, requests), found);
    EXPECT_FALSE(HasAllRecords(*users.guest));
  }
}

// Hosts send long texts themselves, and the language of the field says which are the same.
TEST_F(GuestFindsTest, LongTextsLeadToTheSameOnesOfAnotherLanguage) {
  AddFields({{u"Path", kDataText}, {u"Tag", kDataText}});
  ChangeField(u"Tag", [](DBField& tag) { tag.SetIndexLanguage(Locale::kGerman); });
  Table const tags = AddWay(u"Tags", {{u"Path", u"Tag"}});
  unistring const path(130, u'x');
  std::size_t count = 0;
  DBTransaction changes;
  for (DBRecordCursor order(*file, orders); order.GetNext(); ++count) {
    char16_t const* const end = count % 3 == 0 ? u"u" : count % 3 == 1 ? u"\u00FC" : u"U\u0308";
    ASSERT_EQ(Put(order, changes, u"Path", path + end), 0);
    ASSERT_EQ(Put(order, changes, u"Tag", path + (count % 2 == 0 ? u"U" : u"u\u0308")), 0);
    ASSERT_EQ(Put(order, changes, u"Quantity", count % 2 == 0 ? u"0" : u"1"), 0);
  }
  ASSERT_EQ(changes.Commit(), 0);
  Users users(*this, kLogins[0]);
  Requests requests(1);
  requests[0].criteria.push_back({u"Quantity", u"=1", tags.alias});
  Rows const found = Find(*users.local, requests);
  EXPECT_EQ(found.size(), count - (count + 2) / 3);
  EXPECT_EQ(Find(*users.guest, requests), found);
  EXPECT_FALSE(HasAllRecords(*users.guest));
}

// Whoever looks at the first records that he has found has asked once.
TEST_F(GuestFindsTest, FirstRecordsComeWithTheAnswer) {
  Users users(*this, kLogins[0]);
  auto const priceOf = [&](DBFileUser& fileUser, std::uint64_t row) {
    return Get(DBRecordCursor(fileUser, orders, HBSerialKey<9>(row)), u"Price");
  };
  auto const find = [&](int price) {
    return Find(*users.guest, {{{{u"Price", u"==" + unistring::FromASCII(std::to_string(price))}}}});
  };
  Rows rows = find(0);  // definitions come
  users.CountCalls();
  for (int price = 1; price < 50; ++price) {
    Rows const found = find(price);
    for (std::uint64_t const row : found) {
      EXPECT_EQ(priceOf(*users.guest, row), std::to_string(price));
      rows.push_back(row);
    }
    EXPECT_EQ(users.CountCalls(), 1u);
  }
  ASSERT_GT(rows.size(), 100u);
  // Somebody may have changed a record between two answers.
  Requests const two{{{{u"Price", u"==1"}}}, {{{u"Price", u"==2"}}}};
  Find(*users.guest, two);
  EXPECT_EQ(users.CountCalls(), 3u);
  InCopy([&] { return Find(*users.guest, two); });  // an index comes
  users.CountCalls();
  InCopy([&] { return Find(*users.guest, two); });
  EXPECT_EQ(users.CountCalls(), 0u);
  users.guest->GetHost()->GetConnection()->SetStatsGathering(false);

  DBTransaction changes;
  for (std::uint64_t const row : rows) {
    DBRecordCursor order(*file, orders, HBSerialKey<9>(row));
    ASSERT_EQ(Put(order, changes, u"Price", u"60"), 0);
  }
  ASSERT_EQ(changes.Commit(), 0);
  users.guest->GetHost()->TakeNews();
  for (std::uint64_t const row : rows) EXPECT_EQ(priceOf(*users.guest, row), "60");
}

// A report has one for each of its groups.
TEST_F(GuestFindsTest, TotalsOfGroupsAskForNoNews) {
  DBSchema schema(*file);
  ASSERT_EQ(schema.Open(), 0);
  DBFieldCatalog& fields = schema.GetFieldCatalog(file->GetTableProxy(orders).GetTableKey());
  DefineField(fields, u"Turnover", DBField::kSummary, kDataNumber, [&](DBField& made) {
    DBField::SummaryDef sum;
    sum.field = DBFieldSpec(KUnknown, fields.GetKeyByName(u"Price"));
    made.SetSummaryDef(sum);
  });
  ASSERT_EQ(schema.Commit(), 0);

  Users users(*this, kLogins[0]);
  for (DBRecordCursor order(*users.guest, orders); order.GetNext();) Get(order, u"Price");
  auto const set = DBResultSet::Create(*users.guest, orders);
  DBSortSpec byCustomer;
  byCustomer.Add({DBSortSpec::Entry::kAscending, DBFieldSpec(orders, KeyOf(*users.guest, u"Customer"))});
  ASSERT_EQ(set->Sort(byCustomer), 0);
  DBRecordCursor group(set);
  DBField const turnover = FieldOf(group, u"Turnover");
  std::vector<std::uint64_t> calls;
  while (group.SetToFirstOfNextBucket(0)) {
    DBData total;
    EXPECT_EQ(group.GetData(total, DBFieldSpec(orders, turnover.GetKey()), turnover, DBData::kAllParts, 1),
              0);
    EXPECT_FALSE(total.IsEmpty());
    calls.push_back(users.CountCalls());
  }
  ASSERT_GT(calls.size(), 3u);
  EXPECT_EQ(std::count(calls.begin() + 1, calls.end(), 0u), std::ssize(calls) - 1);
}

// Neither all records nor an index comes for a few of them.
TEST_F(GuestFindsTest, StatementsAreTheSame) {
  for (Login const& login : kLogins) {
    Users users(*this, login);
    auto const ask = [](std::shared_ptr<DBFileUser> const& fileUser, char16_t const* condition) {
      DBExpressionEnv const env(fileUser.get(), KUnknown);
      unistring const statement = u"SELECT Number, Total FROM Orders WHERE " + unistring(condition);
      DBData answer;
      EXPECT_EQ(VQL::ExecuteFileSQLTextResult(&env, Text(statement + u" ORDER BY Number"), Text(), {}, answer,
                                              u',', u';'),
                0);
      return answer.GetAsText().AsUnistring().ToUTF8();
    };
    for (char16_t const* const condition :
         {u"Customer = 'Ann'", u"Customer IN ('Zoë', 'Ben', 'nobody')", u"Quantity = 5 AND Customer <> 'Ann'",
          u"Quantity >= 6", u"Total BETWEEN 20 AND 90", u"Number = 7.5"})
      EXPECT_EQ(ask(users.guest, condition), ask(users.local, condition)) << unistring(condition).ToUTF8();
    DBTransaction changes;
    DBRecordCursor order(*users.guest, orders);
    while (order.GetNext() && Put(order, changes, u"Quantity", u"7.5") != 0) {  // she doesn't see each
    }
    EXPECT_NE(ask(users.guest, u"Quantity = 7.5"), "");
    EXPECT_EQ(ask(users.local, u"Quantity = 7.5"), "");
    HBKey<15> index;
    index.Concat(orders, KIndex, KeyOf(*file, u"Customer"));
    EXPECT_TRUE(users.guest->GetMainFile()->GetSupplier()->ShouldAsk(index));
    EXPECT_FALSE(HasAllRecords(*users.guest));
  }
}

// He finds what he has changed as he sees it, and nobody else does.
TEST_F(GuestFindsTest, OwnChangesAreFound) {
  for (Login const& login : kLogins) {
    Users users(*this, login);
    DBTransaction changes;
    DBRecordCursor order(*users.guest, orders);
    std::size_t count = 0;
    for (int i = 0; i < 20; ++i) {
      ASSERT_TRUE(order.GetNext());
      if (i % 2 != 0 || order.OpenRow(changes) != 0) continue;
      bool const isHers = i % 4 == 0;
      count += isHers;
      ASSERT_EQ(Put(order, changes, u"Customer", isHers ? u"Mia" : u"Ann"), 0);
      ASSERT_EQ(Put(order, changes, u"Quantity", isHers ? unistring(u"5") : ChooseNumber(8)), 0);
    }
    Requests const mia{{{{u"Customer", u"Mia"}}}};
    EXPECT_EQ(Find(*users.guest, mia).size(), count);
    EXPECT_EQ(Find(*file, mia), Rows());
    std::vector<std::pair<Requests, Rows>> finds;
    for (int i = 0; i < 60; ++i) {
      finds.emplace_back(ChooseRequests(), Rows());
      finds.back().second = Find(*users.guest, finds.back().first);
    }
    for (auto const& [requests, found] : finds)
      EXPECT_EQ(InCopy([&, &requests = requests] { return Find(*users.guest, requests); }), found)
          << ToText(requests);
  }
}

// Others change a record so that it matches one request when the other is answered. Another thread of the guest is told of that, and has yet
// to follow it.
TEST_F(GuestFindsTest, NothingIsMissedBetweenTwoRequests) {
  static std::atomic<bool> isChanged, isTold, isAsked;
  static RCConnection::BackChannelCallback const follow = RCConnection::GetBackChannelCallback();
  static std::thread::id finder;
  struct Rules final : RCCallRules {
    bool MayPerform(RCTransaction const& call) override { return usual.MayPerform(call); }
    void PerformAs(RCTransaction const& call, std::function<void()> const& perform) override {
      constexpr int kHearNews = 84;
      constexpr int kProgram = 86;
      if (call.GetOpCode() == kHearNews && isTold) isAsked = true;
      usual.PerformAs(call, perform);
      if (call.GetOpCode() == kProgram && change) std::thread(std::exchange(change, nullptr)).join();
    }
    void AddNews(RCConnection& guest) override { usual.AddNews(guest); }
    void Disconnected(RCConnection& peer) override { usual.Disconnected(peer); }
    HostRules usual;
    std::function<void()> change;
  } static rules;
  auto const rename = [this](char16_t const* name) {
    DBTransaction changes;
    DBRecordCursor order(*file, orders, HBSerialKey<9>(7));
    EXPECT_EQ(Put(order, changes, u"Customer", name), 0);
    EXPECT_EQ(changes.Commit(), 0);
  };
  isChanged = isTold = isAsked = false;
  rename(u"Mia");
  Users const users(*this, kLogins[0]);
  EXPECT_EQ(Find(*users.guest, {{{{u"Customer", u"Mia"}}}}), Rows{7});
  finder = std::this_thread::get_id();
  rules.change = [&] {
    isChanged = true;
    rename(u"Nora");
    EXPECT_TRUE(WaitFor([] { return isTold.load(); }));
  };
  RCNetworkStack::Get().SetCallRules(&rules);
  RCConnection::SetBackChannelCallback(
      [](RCConnection& host, std::int32_t code, unsigned char const* data, std::uint16_t length) {
        bool const isOther = isChanged && std::this_thread::get_id() != finder;
        EXPECT_TRUE(!isOther || isTold.exchange(true) || WaitFor([] { return isAsked.load(); }));
        follow(host, code, data, length);
      });
  EXPECT_EQ(Find(*users.guest, {{{{u"Customer", u"Nora"}}}, {{{u"Customer", u"Mia"}}}}), Rows{7});
  isAsked = true;
  RCConnection::SetBackChannelCallback(follow);
}

TEST_F(GuestFindsTest, OwnDeletedRecordsAreNotFound) {
  Users const users(*this, kLogins[0]);
  Requests const five{{{{u"Quantity", u"5"}}}};
  Rows const before = Find(*file, five);
  DBTransaction changes;
  DBRecordCursor order(*users.guest, orders, HBSerialKey<9>(before.at(0)));
  ASSERT_EQ(order.Delete(changes), 0);
  EXPECT_EQ(Find(*users.guest, five), Rows(before.begin() + 1, before.end()));
  EXPECT_EQ(Find(*file, five), before);
}

// The host has read global values before somebody stores others, and his guest only after that.
TEST_F(GuestFindsTest, FormulasReadNewGlobalValuesOfTheFile) {
  AddFields({{u"Wanted", kDataText, DBField::kGlobal},
             {u"Name", kDataText, DBField::kGlobal, 0, u"Wanted"},
             {u"Given", kDataText, DBField::kGlobal, 0, u"Wanted & Left ( Quantity ; 0 )"},
             {u"IsWanted", kDataNumber, DBField::kUnstored, 0,
              u"PatternCount ( Wanted ; Customer ) and Name = Wanted and Given = Wanted"}});
  auto const store = [&](char16_t const* name) {
    DBTransaction changes;
    DBRecordCursor order(*file, orders, HBSerialKey<9>(1));
    ASSERT_EQ(Put(order, changes, u"Wanted", name), 0);
    ASSERT_EQ(changes.Commit(), 0);
    ASSERT_EQ(file->GetTableProxy(orders).UploadGlobalRecord(), 0);
  };
  store(u"Ben");
  Users users(*this, kLogins[0]);
  Requests const wanted{{{{u"IsWanted", u">0"}}}};
  Rows const former = Find(*users.guest, wanted);
  for (auto const& guest :
       DBSession::GetNetHostSession(false)->GetIndex().GetGuests(file->GetSerialNumber())) {
    DBTransaction changes;
    DBRecordCursor order(guest->GetFileUser(), orders, HBSerialKey<9>(1));
    ASSERT_EQ(Put(order, changes, u"Wanted", u"Zoë"), 0);  // as a script does there
  }
  EXPECT_EQ(Find(*users.guest, wanted), former);
  store(u"Cleo");
  users.Follow();
  EXPECT_EQ(Get(DBRecordCursor(*users.guest, orders, HBSerialKey<9>(1)), u"Wanted"), "Cleo");
  Rows const found = Find(*users.guest, wanted);
  EXPECT_NE(found, former);
  EXPECT_EQ(InCopy([&] { return Find(*users.guest, wanted); }), found);
}

// The host doesn't know them, and they count in records that nobody has touched.
TEST_F(GuestFindsTest, FormulasReadOwnChangesOfOtherRecords) {
  AddFields({{u"Sum", kDataNumber, DBField::kUnstored, 0, u"Sum ( Same::Quantity )"}});
  Users users(*this, kLogins[0]);
  DBTransaction changes;
  DBRecordCursor order(*users.guest, orders);
  ASSERT_EQ(order.Create(changes), 0);
  ASSERT_EQ(Put(order, changes, u"Customer", u"Ann"), 0);
  ASSERT_EQ(Put(order, changes, u"Quantity", u"100000"), 0);
  Requests const large{{{{u"Sum", u">99999"}}}};
  Rows const found = Find(*users.guest, large);
  EXPECT_GT(found.size(), 1u);
  EXPECT_EQ(InCopy([&] { return Find(*users.guest, large); }), found);
}

// An edit deletes what its field has no place for any more, and a later one brings nothing of it back.
TEST_F(GuestFindsTest, OwnGlobalValuesGoWithTheirFields) {
  AddFields(
      {{u"Wanted", kDataText, DBField::kGlobal}, {u"Rates", kDataNumber, DBField::kGlobal, 0, nullptr, 3}});
  auto const change = [&](char16_t const* name, std::uint32_t options, std::uint16_t repetitions) {
    DBSchema schema(*file);
    DBFieldCatalog& fields = schema.GetFieldCatalog(orders);
    ASSERT_EQ(fields.Open(), 0);
    DBField field(fields, fields.GetKeyByName(name));
    ASSERT_EQ(field.Open(), 0);
    field.SetOptions(options);
    field.SetMaxRepetitions(repetitions);
    ASSERT_EQ(field.Commit(), 0);
    ASSERT_EQ(schema.Commit(), 0);
  };
  Users users(*this, kLogins[0]);
  auto const show = [&](DBFileUser& fileUser) {
    DBRecordCursor const order(fileUser, orders, HBSerialKey<9>(1));
    return Get(order, u"Wanted") + " " + Get(order, u"Rates") + " " + Get(order, u"Rates", 3);
  };
  auto const see = [&] {
    users.Follow();
    EXPECT_EQ(show(*users.guest), show(*users.local));
    return show(*users.guest);
  };
  for (DBFileUser* const fileUser : {users.local.get(), users.guest.get()}) {
    DBTransaction changes;
    DBRecordCursor order(*fileUser, orders, HBSerialKey<9>(1));
    ASSERT_EQ(Put(order, changes, u"Wanted", u"Ben"), 0);
    ASSERT_EQ(Put(order, changes, u"Rates", u"7"), 0);
    ASSERT_EQ(Put(order, changes, u"Rates", u"8", 3), 0);
  }
  EXPECT_EQ(see(), "Ben 7 8");
  change(u"Wanted", 0, 1);
  change(u"Rates", DBField::kGlobal, 2);
  see();
  change(u"Wanted", DBField::kGlobal, 1);
  change(u"Rates", DBField::kGlobal, 3);
  EXPECT_EQ(see(), " 7 ");
}

// Only her own machine knows what a formula asks about the records that she looks at.
TEST_F(GuestFindsTest, FormulasAskAboutTheRecordsFound) {
  AddFields({{u"Found", kDataNumber, DBField::kUnstored, 0, u"Get ( FoundCount )"}});
  Users const users(*this, kLogins[0]);
  Requests const some{{{{u"Found", u">0"}}}};
  Rows const found = Find(*users.local, some);
  EXPECT_FALSE(found.empty());
  EXPECT_EQ(Find(*users.guest, some), found);
}

// Formulas can call Tripled, but not while the host works for a guest: as with a plug-in that only the guest's machine has.
struct FunctionOfGuests final : RCCallRules {
  static void Install() {
    static FunctionOfGuests tripled;
    RCNetworkStack::Get().SetCallRules(&tripled);
    tripled.Remove();  // an engine forgets it, and the host's work adds it again
    tripled.Add();
  }
  bool MayPerform(RCTransaction const& call) override { return usual.MayPerform(call); }
  void PerformAs(RCTransaction const& call, std::function<void()> const& perform) override {
    constexpr int kCommit = 70;
    constexpr int kQueryProgram = 86;
    bool const isHidden = call.GetOpCode() == kQueryProgram || call.GetOpCode() == kCommit;
    if (isHidden) Remove();
    usual.PerformAs(call, perform);
    if (isHidden) Add();
  }
  void Disconnected(RCConnection& peer) override { usual.Disconnected(peer); }
  void Add() const {
    EXPECT_EQ(DBExternalFunctions::RegisterExternalFunction(kId, 1, u"Tripled", u"Tripled ( number )", {}, 0,
                                                            1, 0, Run),
              0);
  }
  void Remove() const { DBExternalFunctions::UnRegisterExternalFunction(kId, 1); }
  static short Run(short, DBExpressionEnv const&, DBDataVect const& arguments, DBData& result) {
    result.SetAsNumber(arguments.Size() == 0 ? FixPt(3) : arguments.AtAsNumber(0) * FixPt(3));
    return 0;
  }
  QuadChar const kId{"Test"};
  HostRules usual;
};

// A field doesn't tell what functions of the file and texts call.
TEST_F(GuestFindsTest, FormulasCallFunctionsThatTheHostLacks) {
  FunctionOfGuests::Install();
  DBFunction function(file->GetFunctionCatalog(), KUnknown);
  ASSERT_EQ(function.Create(), 0);
  ASSERT_EQ(function.Set(u"ThreeTimes", u"number", Text(u"Tripled ( number )")), 0);
  ASSERT_EQ(function.Commit(), 0);
  AddFields({{u"ByFunction", kDataNumber, DBField::kUnstored, 0, u"ThreeTimes ( Quantity )"},
             {u"ByText", kDataNumber, DBField::kUnstored, 0, u"Evaluate ( \"Tripled ( Quantity )\" )"},
             {u"ByName", kDataNumber, DBField::kUnstored, 0, u"Quantity * Evaluate ( \"Tripled\" )"},
             {u"IfValid", kDataNumber, DBField::kUnstored, 0,
              u"3 * Quantity * IsValidExpression ( \"Tripled ( 1 )\" )"}});
  for (char16_t const* const field : {u"ByFunction", u"ByText", u"ByName", u"IfValid"}) {
    Users const users(*this, kLogins[0]);
    EXPECT_EQ(Find(*users.guest, {{{{field, u"15"}}}}), Find(*users.local, {{{{u"Quantity", u"5"}}}}));
  }
}

// What an entry must be he has checked with all that his process has.
TEST_F(GuestFindsTest, EntriesAreCheckedByWhatTheHostLacks) {
  FunctionOfGuests::Install();
  class AtWork : public DBFileUser {
  public:
    using DBFileUser::DBFileUser;
    DBError GetValue(std::uint16_t, DBCursor const*, std::int16_t, DBData& value) override {
      return value.SetAsText(u"Sell", GetLocale());
    }
  };
  SessionWith<AtWork> hers;
  std::shared_ptr<DBFileUser> remote;
  ASSERT_EQ(hers.OpenFileUser(remote, path, nullptr, {u"Ann", u"rose"}), 0);
  for (char16_t const* const formula :
       {u"Tripled ( Quantity ) > 9", u"Get ( ScriptName ) = \"Sell\" and Quantity > 3"}) {
    CheckBy(u"Quantity", formula);
    DBTransaction changes;
    DBRecordCursor order(*remote, orders, HBSerialKey<9>(1));
    ASSERT_EQ(Put(order, changes, u"Quantity", u"2"), 0);
    EXPECT_EQ(changes.Commit(), 507);
    ASSERT_EQ(Put(order, changes, u"Quantity", u"4"), 0);
    EXPECT_EQ(changes.Commit(), 0);
  }
}

// Ann has the same password for the other file, and so her host opens it for her. But he may not see yet what she commits there. For Ben
// he can't open it.
TEST_F(GuestFindsTest, EntriesAreCheckedByOtherFilesOfGuests) {
  AddGuest(u"Ben", u"rose", DBPrivileges::KDataEntry());
  std::shared_ptr<DBFileUser> desk;
  ASSERT_EQ(session.CreateFileUser(desk, engine.GetPath("Desk.jkd12")), 0);
  AddAccount(*desk, u"Ann", u"rose", DBPrivileges::KDataEntry());
  AddAccount(*desk, u"Ben", u"thorn", DBPrivileges::KDataEntry());
  DBPrivilegeExtensions guests(*desk, DBPrivilegeExtensions::kApp);
  ASSERT_EQ(guests.Open(), 0);
  guests.AddPrivilegeSet(DBPrivileges::KDataEntry());
  ASSERT_EQ(guests.Commit(), 0);
  DBSchema there(*desk);
  ASSERT_EQ(there.Open(), 0);
  Table const notes =
      AddTable(there, u"Notes",
               {{u"Who", kDataText}, {u"Mark", kDataNumber}, {u"Least", kDataNumber, DBField::kGlobal}});
  HBSerialKey<5> const who = FieldKey(there.GetFieldCatalog(notes.base), u"Who");
  ASSERT_EQ(there.Commit(), 0);
  RelateToNotesOf(*desk, notes.base, who);
  AddFields({{u"Mark", kDataNumber, DBField::kUnstored, 0, u"Notes::Mark"}});
  struct {
    DBSession session;
    std::shared_ptr<DBFileUser> shop;
    std::shared_ptr<DBFileUser> desk;
  } users[2];
  UniversalPath beside;
  MakePathFromNetAddress(beside, address, u"Desk");
  for (int i : {0, 1}) {
    unistring const name = i == 0 ? u"Ann" : u"Ben";
    ASSERT_EQ(users[i].session.OpenFileUser(users[i].shop, path, nullptr, {name, u"rose"}), 0);
    ASSERT_EQ(
        users[i].session.OpenFileUser(users[i].desk, beside, nullptr, {name, i == 0 ? u"rose" : u"thorn"}),
        0);
  }
  int customers = 0;
  for (char16_t const* const formula :
       {u"Notes::Least = 7", u"Notes::Mark = 5", u"Count ( Notes::Who ) = 1", u"Lookup ( Notes::Mark ) = 5",
        u"Mark = 5", u"GetField ( \"Notes::Mark\" ) = 5"}) {
    CheckBy(u"Quantity", formula);
    for (auto& user : users) {
      SCOPED_TRACE(unistring(formula).ToUTF8() + (&user == users ? " Ann" : " Ben"));
      unistring const customer = u"New" + unistring::FromASCII(std::to_string(++customers));
      DBTransaction changes;
      DBRecordCursor order(*user.shop, orders, HBSerialKey<9>(1));
      ASSERT_EQ(Put(order, changes, u"Customer", customer), 0);
      ASSERT_EQ(Put(order, changes, u"Quantity", u"2"), 0);
      EXPECT_EQ(changes.Commit(), 507);
      DBRecordCursor note(*user.desk, notes.base);
      ASSERT_EQ(note.Create(changes), 0);
      ASSERT_EQ(PutIn(notes, note, changes, {{u"Who", customer}, {u"Mark", u"5"}, {u"Least", u"7"}}), 0);
      EXPECT_EQ(changes.Commit(), 0);
    }
  }
}

// Formulas can call Thrice where the file is their machine's own, as with a plug-in that its guests lack.
struct FunctionOfTheHost {
  FunctionOfTheHost() {
    EXPECT_EQ(DBExternalFunctions::RegisterExternalFunction(kId, 1, u"Thrice", u"Thrice ( number )", {}, 1, 1,
                                                            0, Run),
              0);
  }
  ~FunctionOfTheHost() { DBExternalFunctions::UnRegisterExternalFunction(kId, 1); }
  static short Run(short, DBExpressionEnv const& env, DBDataVect const& arguments, DBData& result) {
    result.SetAsNumber(arguments.AtAsNumber(0) * FixPt(3));
    return env.GetFileUser()->IsRemote() ? kErrorNoFunction : 0;
  }
  QuadChar const kId{"Host"};
};

// What is entered beside it makes another way for the calculations.
TEST_F(GuestFindsTest, HostsCalculateWhatTheirGuestsCannot) {
  FunctionOfTheHost const thrice;
  AddFields({{u"Named", kDataNumber, 0, 0, u"GetField ( \"Three\" ) + 1"},
             {u"Three", kDataNumber, 0, 0, u"Thrice ( Quantity )"},
             {u"Four", kDataNumber, 0, 0, u"Three + Quantity"}});
  for (bool const entersMore : {false, true}) {
    SCOPED_TRACE(entersMore);
    if (entersMore)
      AddFields(
          {{u"Noted", kDataNumber, DBField::kEnterCalculation | DBField::kReplaceExisting, 0, u"Three"}});
    Users users(*this, kLogins[0]);
    DBTransaction changes;
    DBRecordCursor changed(*users.guest, orders, HBSerialKey<9>(1));
    DBRecordCursor made(*users.guest, orders);
    ASSERT_EQ(made.Create(changes), 0);
    ASSERT_EQ(Put(changed, changes, u"Quantity", u"50"), 0);
    ASSERT_EQ(Put(made, changes, u"Quantity", u"60"), 0);
    if (entersMore) {
      ASSERT_EQ(Put(changed, changes, u"Noted", u"7"), 0);
    }
    ASSERT_EQ(changes.Commit(), 0);
    for (DBFileUser* const reader : {users.local.get(), users.guest.get()}) {
      DBRecordCursor order(*reader, orders, HBSerialKey<9>(1));
      EXPECT_EQ(Get(order, u"Three") + ' ' + Get(order, u"Four") + ' ' + Get(order, u"Named"), "150 200 151");
      if (entersMore) {
        EXPECT_EQ(Get(order, u"Noted"), "7") << "he has typed it";
      }
      order.Set(made.GetRowKey());
      EXPECT_EQ(Get(order, u"Three") + ' ' + Get(order, u"Four") + ' ' + Get(order, u"Named"), "180 240 181");
    }
  }
}

// Also what is entered after that, unless somebody has typed it since.
TEST_F(GuestFindsTest, HostsEnterWhatTheirGuestsCannot) {
  FunctionOfTheHost const thrice;
  constexpr std::uint32_t kReplaces = DBField::kEnterCalculation | DBField::kReplaceExisting;
  AddFields({{u"Three", kDataNumber, 0, 0, u"Thrice ( Quantity )"},
             {u"Once", kDataNumber, DBField::kEnterCalculation, DBField::kNotEmpty, u"Thrice ( Quantity )"},
             {u"Label", kDataText, kReplaces, 0, u"Thrice ( Quantity ) & \" pieces\""},
             {u"Longer", kDataText, kReplaces, 0, u"\"about \" & Label"},
             {u"Noted", kDataNumber, kReplaces, 0, u"Three + 1"},
             {u"Live", kDataNumber, DBField::kUnstored, 0, u"Thrice ( Quantity )"},
             {u"Seen", kDataNumber, kReplaces, 0, u"Live + 1"},
             {u"Twice", kDataNumber, 0, 0, u"Once * 2"},
             {u"Typed", kDataNumber, kReplaces, 0, u"Thrice ( Quantity )"},
             {u"Clean", kDataNumber, kReplaces, 0, u"Quantity"}});
  ChangeField(u"Clean", [](DBField& field) {
    EXPECT_EQ(field.SetCalculation(DBField::kEntryFormula, KUnknown,
                                   Text(unistring(u"If ( Self > 9 ; Self ; Thrice ( Self ) )")),
                                   DBCalcFormula::kAllowSelf),
              0);
  });
  Users users(*this, kLogins[0]);
  std::vector<std::string> entered[2];
  for (std::uint64_t const number : {1, 2}) {
    DBFileUser& user = *(number == 1 ? users.local : users.guest);
    DBTransaction changes;
    DBRecordCursor changed(user, orders, HBSerialKey<9>(number));
    DBRecordCursor made(user, orders);
    DBRecordCursor copy(user, orders);
    ASSERT_EQ(made.Create(changes), 0);
    for (DBRecordCursor* const order : {&changed, &made}) {
      Get(*order, u"Live");  // she has it before her
      ASSERT_EQ(Put(*order, changes, u"Quantity", u"50"), 0);
      ASSERT_EQ(Put(*order, changes, u"Typed", u"7"), 0);
      ASSERT_EQ(Put(*order, changes, u"Clean", u"4"), 0);
    }
    ASSERT_EQ(copy.Create(changes, &made), 0);
    ASSERT_EQ(changes.Commit(), 0);
    for (DBFileUser* const reader : {users.local.get(), users.guest.get()}) {
      for (DBRecordCursor const* const each : {&changed, &made, &copy}) {
        DBRecordCursor const order(*reader, orders, each->GetRowKey());
        std::string& values = entered[number - 1].emplace_back();
        for (char16_t const* const field :
             {u"Three", u"Once", u"Label", u"Longer", u"Noted", u"Seen", u"Twice", u"Typed", u"Clean"})
          values += Get(order, field) + ", ";
      }
    }
  }
  EXPECT_EQ(entered[0][0], "150, 150, 150 pieces, about 150 pieces, 151, 151, 300, 7, 12, ");
  EXPECT_EQ(entered[1], entered[0]);
}

// Hosts of former releases enter nothing for them.
TEST_F(GuestFindsTest, GuestsOfFormerHostsStoreWhatTheyCannotEnter) {
  FunctionOfTheHost const thrice;
  AddFields({{u"Label", kDataText, DBField::kEnterCalculation | DBField::kReplaceExisting, 0,
              u"Thrice ( Quantity )"}});
  Users users(*this, kLogins[0]);
  DBFile& hosted = *users.guest->GetMainFile();
  hosted.SetFlags(hosted.GetFlags() & ~std::uint32_t{DBFile::kEntersForGuests});
  DBTransaction changes;
  DBRecordCursor order(*users.guest, orders, HBSerialKey<9>(1));
  ASSERT_EQ(Put(order, changes, u"Quantity", u"50"), 0);
  EXPECT_EQ(changes.Commit(), 0);
  DBRecordCursor const stored(*file, orders, HBSerialKey<9>(1));
  EXPECT_EQ(Get(stored, u"Quantity") + ' ' + Get(stored, u"Label"), "50 ?");
}

// A statement that is refused leaves nothing to them.
TEST_F(GuestFindsTest, HostsEnterNothingOverWhatWasTypedBeforeARefusedStatement) {
  FunctionOfTheHost const thrice;
  VQL::InstallSql();
  AddFields({{u"Label", kDataText, DBField::kEnterCalculation | DBField::kReplaceExisting, 0,
              u"Thrice ( Quantity )"},
             {u"Code", kDataText, 0, DBField::kStrictType | DBField::kMaxLength}});
  Users users(*this, kLogins[0]);
  DBTransaction changes;
  DBRecordCursor order(*users.guest, orders, HBSerialKey<9>(1));
  ASSERT_EQ(Put(order, changes, u"Label", u"mine"), 0);
  VQL::VQLParserDriver driver(u"UPDATE Orders SET Quantity = 9, Code = 'long' WHERE Number = 1",
                              *users.guest);
  ASSERT_EQ(driver.ParseQuery(), 0);
  Task task(0, Task::kCancellable, 0, 0);
  EXPECT_NE(driver.TakeQuery()->Execute(changes, task), 0);
  EXPECT_EQ(changes.Commit(), 0);
  EXPECT_EQ(Get(DBRecordCursor(*file, orders, HBSerialKey<9>(1)), u"Label"), "mine");
}

// Nor is it forgotten when her process is.
TEST_F(GuestFindsTest, HostsEnterWhatTheirGuestsCannotAfterSleep) {
  FunctionOfTheHost const thrice;
  TestFolder const temporary;
  ::setenv("TMPDIR", temporary.GetPath().c_str(), 1);  // where a user has one saved state
  AddFields({{u"Three", kDataNumber, 0, 0, u"Thrice ( Quantity )"},
             {u"Label", kDataText, DBField::kEnterCalculation | DBField::kReplaceExisting, 0,
              u"Thrice ( Quantity ) & \" pieces\""}});
  std::optional<Window> hers(std::in_place, DBAuthenticationInfo(u"Ann", u"rose"));
  {
    std::shared_ptr<DBFileUser> remote;
    ASSERT_EQ(hers->OpenFileUser(remote, path), 0);
    DBRecordCursor order(*remote, orders, HBSerialKey<9>(1));
    ASSERT_EQ(Put(order, hers->work, u"Quantity", u"50"), 0);
    EXPECT_EQ(Get(order, u"Three"), "?");
  }
  ASSERT_EQ(hers->SaveForHibernation(), 0);
  hers.emplace();
  ASSERT_EQ(hers->RestoreFromHibernation(), 0);
  EXPECT_EQ(hers->work.Commit(), 0);
  DBRecordCursor const order(*file, orders, HBSerialKey<9>(1));
  EXPECT_EQ(Get(order, u"Three") + ' ' + Get(order, u"Label"), "150 150 pieces");
  hers.reset();
  DBSession::DeleteHibernationState(true);
  ::setenv("TMPDIR", "/tmp", 1);
}

// Global values may be long lists of what to look for, and each session has its own.
TEST_F(GuestFindsTest, FormulasReadOwnLongGlobalValues) {
  AddFields({{u"Wanted", kDataText, DBField::kGlobal},
             {u"IsWanted", kDataNumber, DBField::kUnstored, 0, u"PatternCount ( Wanted ; Customer )"}});
  auto const choose = [&](DBFileUser& fileUser, char16_t const* name) {
    DBTransaction changes;
    DBRecordCursor order(fileUser, orders, HBSerialKey<9>(1));
    ASSERT_EQ(Put(order, changes, u"Wanted", unistring(100'000, u'-') + name), 0);
    ASSERT_EQ(changes.Commit(), 0);
  };
  choose(*file, u"Ben");
  ASSERT_EQ(file->GetTableProxy(orders).UploadGlobalRecord(), 0);
  Users users(*this, kLogins[0]);
  choose(*users.guest, u"Cleo");
  Requests const wanted{{{{u"IsWanted", u">0"}}}};
  Rows const found = Find(*users.guest, wanted);
  EXPECT_FALSE(found.empty());
  EXPECT_EQ(InCopy([&] { return Find(*users.guest, wanted); }), found);
}

// A file of one's own, with notes about customers of the shared one.
TEST_F(GuestFindsTest, OwnFilesAreRelatedToSharedOnes) {
  Users users(*this, kLogins[0]);
  std::shared_ptr<DBFileUser> desk;
  ASSERT_EQ(users.sessions[1].CreateFileUser(desk, engine.GetPath("Desk.jkd12")), 0);
  ASSERT_EQ(DBAuthFileCatalog::AddAuthorization(*file, *desk), 0);
  ASSERT_EQ(DBAuthFileCatalog::AddAuthorization(*desk, *file), 0);
  DBFileReference shop(*desk, KUnknown);
  ASSERT_EQ(shop.Create(), 0);
  ASSERT_EQ(shop.SetName(u"Shop"), 0);
  ASSERT_TRUE(shop.Set({path}));
  ASSERT_EQ(shop.Commit(), 0);
  DBSchema schema(*desk);
  ASSERT_EQ(schema.Open(), 0);
  Table const notes =
      AddTable(schema, u"Notes", {{u"Who", kDataText}, {u"Mark", kDataNumber}, {u"NotWho", kDataText}});
  DBFieldCatalog& fields = schema.GetFieldCatalog(notes.base);
  DBField other(fields, FieldKey(fields, u"NotWho"));  // whose index has other keys for the same names
  ASSERT_EQ(other.Open(), 0);
  other.SetIndexLanguage(Locale::kSwedish);
  ASSERT_EQ(other.Commit(), 0);
  ASSERT_EQ(schema.GetTableAliasCatalog().Open(), 0);
  ASSERT_EQ(schema.GetRelationCatalog().Open(), 0);
  std::vector<HBSerialKey<5>> there;
  for (char16_t const* const name : {u"Orders", u"Orders by two fields"}) {
    DBTableAlias alias(schema.GetTableAliasCatalog(), KUnknown);
    ASSERT_EQ(alias.Create(orders, HBSerialKey<5>(shop.GetKey())), 0);
    ASSERT_EQ(alias.SetName(name), 0);
    ASSERT_EQ(alias.Commit(), 0);
    there.emplace_back(alias.GetKey());
    DBRelation relation(schema.GetRelationCatalog(), KUnknown);
    ASSERT_EQ(relation.Create(), 0);
    ASSERT_EQ(relation.SetTables(notes.alias, there.back()), 0);
    relation.AddJoinPredicate(
        DBJoinPred(DBJoinPred::kJoinEqual, FieldKey(fields, u"Who"), KeyOf(*file, u"Customer")));
    if (there.size() > 1)
      relation.AddJoinPredicate(
          DBJoinPred(DBJoinPred::kJoinNotEqual, FieldKey(fields, u"NotWho"), KeyOf(*file, u"Customer")));
    ASSERT_EQ(relation.Commit(), 0);
  }
  ASSERT_EQ(schema.Commit(), 0);
  {
    DBTransaction transaction;
    DBRecordCursor note(*desk, notes.base);
    for (int i = 0; i < 40; ++i) {
      ASSERT_EQ(note.Create(transaction), 0);
      ASSERT_EQ(PutIn(notes, note, transaction, {{u"Who", ChooseCustomer()}, {u"Mark", ChooseNumber(3)}}), 0);
    }
    ASSERT_EQ(transaction.Commit(), 0);
  }
  auto const find = [&](int i) {
    int const quantity = i % 8;
    int const mark = i / 8 % 3 - 1;
    DBFind find(*desk, notes.alias);
    auto request = std::make_unique<DBFindRow>(find, false);
    auto const add = [&](HBSerialKey<5> const& table, HBAbstractKey const& field, int value) {
      auto finder = std::make_unique<DBFinder>(DBFieldSpec(table, field), DBFinder::kIndexMatch);
      finder->SetBeginKey(DBFixPtKey(FixPt(value), false));
      request->OnlyAdd(std::move(finder));
    };
    add(there[static_cast<std::size_t>(i / 24)], KeyOf(*file, u"Quantity"), quantity);
    if (mark >= 0)
      add(notes.alias, FieldKey(desk->GetTableProxy(notes.base).GetFieldCatalog(), u"Mark"), mark);
    find.Add(std::move(request));
    DBTempRidList found(*desk);
    DBError const error = find.Find(found);
    EXPECT_TRUE(error == 0 || error == 401) << error.GetCode();
    return ToRows(found);
  };
  std::vector<Rows> found;
  for (int i = 0; i < 48; ++i) found.push_back(find(i));
  EXPECT_GT(found[3].size(), 5u);
  EXPECT_FALSE(HasAllRecords(*users.guest));
  for (int i = 0; i < 48; ++i) {
    EXPECT_EQ(InCopy([&] { return find(i); }), found[static_cast<std::size_t>(i)]) << i;
  }
}

// An index comes as a whole. One that was built for words has no values yet, and a list of them would be empty.
TEST_F(GuestFindsTest, EachKindOfAnIndexComes) {
  Users users(*this, kLogins[0]);
  DBField field = FieldOf(DBRecordCursor(*users.guest, orders), u"Customer");
  for (auto const kind : {DBIndexTree::kByWord, DBIndexTree::kByValue, DBIndexTree::kByWord}) {
    HBPosition index;
    EXPECT_EQ(DBIndexTree::Open(index, field, kind), 0);
  }
}

TEST_F(GuestFindsTest, RelatedRecordsAreTheSame) {
  for (Login const& login : kLogins) {
    Users users(*this, login);
    auto const read = [&](DBFileUser& fileUser) {
      std::vector<Rows> related;
      DBRecordCursor order(fileUser, all.alias);
      while (order.GetNext() && related.size() < 100) {
        for (Table const* const table : {&same, &larger})
          related.push_back(ToRows(DBRelatedSet::Create(order, table->alias)->GetRowIdList()));
      }
      return related;
    };
    std::vector<Rows> const expected = read(*users.local);
    EXPECT_TRUE(
        std::any_of(expected.begin(), expected.end(), [](Rows const& rows) { return rows.size() > 3; }));
    EXPECT_EQ(read(*users.guest), expected);
    EXPECT_EQ(InCopy([&] { return read(*users.guest); }), expected);
  }
}

// Each question is a way to the host and back, and so is the index of a small table. But the answer brings records along.
TEST_F(GuestFindsTest, WhoHasTheRecordsSoonHasTheIndexOfASmallTable) {
  Users users(*this, kLogins[0]);
  auto const asksAfter = [&](int questions) {
    for (int i = 0; i < questions; ++i) Find(*users.guest, {{{{u"Customer", u"Zoë"}}}});
    return HostWork::ShouldAsk(users.guest->GetTableProxy(orders), KeyOf(*file, u"Customer"));
  };
  EXPECT_TRUE(asksAfter(5));
  EXPECT_FALSE(asksAfter(20));
}

// However many he has changed, they are looked at once, and no index comes for them.
TEST_F(GuestFindsTest, OwnChangesAreRelated) {
  AddOrders(900);
  Table both = AddWay(u"Both", {{u"Customer", u"Customer"}, {u"Quantity", u"Quantity"}});
  Users users(*this, kLogins[0]);
  DBTransaction changes;
  DBTempRidList given(*users.guest);
  for (DBRecordCursor order(*users.guest, orders); order.GetNext();) {
    if (given.GetCount() < 60) given.Add(order.GetRowKey());
    ASSERT_EQ(Put(order, changes, u"Quantity", ChooseNumber(8)), 0);
    if (Choose(10) != 0) continue;
    ASSERT_EQ(Put(order, changes, u"Customer", ChooseCustomer()), 0);
  }
  auto const findAll = [&] {
    std::vector<Rows> found;
    for (Table const* const table : {&same, &alike, &both}) {
      DBTempRidList related(*users.guest);
      EXPECT_EQ(DBJoin::FindAll(*users.guest, all.alias, table->alias, given, related), 0);
      found.push_back(ToRows(related));
    }
    return found;
  };
  std::vector<Rows> const found = findAll();
  EXPECT_FALSE(found.back().empty());
  EXPECT_TRUE(HostWork::ShouldAsk(users.guest->GetTableProxy(orders), KeyOf(*file, u"Quantity")));
  EXPECT_EQ(InCopy(findAll), found);
}

// From the next edit on another thread has heard of it, and has yet to bring the definitions.
class LateNews {
public:
  LateNews() {
    sAsker = std::this_thread::get_id();
    sIsTold = sIsOver = false;
    sFollow = RCConnection::GetBackChannelCallback();
    RCConnection::SetBackChannelCallback(
        [](RCConnection& host, std::int32_t code, unsigned char const* data, std::uint16_t length) {
          if (std::this_thread::get_id() != sAsker && !sIsTold.exchange(true)) {
            for (int i = 0; i < 300 && !sIsOver; ++i) Thread::Sleep(1);
          }
          sFollow(host, code, data, length);
        });
  }
  ~LateNews() {
    sIsOver = true;
    RCConnection::SetBackChannelCallback(sFollow);
  }
  LateNews(LateNews const&) = delete;
  LateNews& operator=(LateNews const&) = delete;
  static bool AreOnTheirWay() {
    return WaitFor([] { return sIsTold.load(); });
  }

private:
  static inline std::thread::id sAsker;
  static inline std::atomic<bool> sIsTold{false};
  static inline std::atomic<bool> sIsOver{false};
  static inline RCConnection::BackChannelCallback sFollow = nullptr;
};

// Keys of the former type mean nothing to the host.
TEST_F(GuestFindsTest, HostsAreAskedByTheTypesOfToday) {
  Users users(*this, kLogins[0]);
  std::function<Rows(DBFileUser&)> const questions[] = {
      [&](DBFileUser& fileUser) {
        return Find(fileUser, {{{{u"Quantity", u"==3"}}}});
      },
      [&](DBFileUser& fileUser) {
        return Find(fileUser, {{{{u"Quantity", u">=0"}}}, {{{u"Quantity", u"==3"}}, true}});
      },
      [&](DBFileUser& fileUser) {
        DBRecordCursor const order(fileUser, all.alias, HBSerialKey<9>(1));
        return ToRows(DBRelatedSet::Create(order, alike.alias)->GetRowIdList());
      },
  };
  for (auto const& ask : questions) {
    EXPECT_FALSE(ask(*users.guest).empty());
    std::optional<LateNews> late(std::in_place);
    ChangeField(u"Quantity", [](DBField& field) {
      field.SetDataType(field.GetDataType() == kDataText ? kDataNumber : kDataText);
    });
    EXPECT_TRUE(LateNews::AreOnTheirWay());
    Rows const found = ask(*users.guest);
    late.reset();
    EXPECT_EQ(found, ask(*users.local)) << &ask - questions;
    users.Follow();
  }
}

TEST_F(GuestFindsTest, StatementsAskHostsByTheLanguagesOfToday) {
  Users users(*this, kLogins[0]);
  DBExpressionEnv const env(users.guest.get(), KUnknown);
  auto const ask = [&] {
    DBData answer;
    Text const statement(unistring(u"SELECT COUNT(*) FROM Orders WHERE Customer = 'Änne'"));
    EXPECT_EQ(VQL::ExecuteFileSQLTextResult(&env, statement, Text(), {}, answer, u',', u';'), 0);
    return answer.GetAsText().AsUnistring().ToUTF8();
  };
  std::string const count = ask();
  EXPECT_NE(count, "0");
  LateNews const late;
  ChangeField(u"Customer", [](DBField& field) { field.SetIndexLanguage(Locale::kSwedish); });
  EXPECT_TRUE(LateNews::AreOnTheirWay());
  EXPECT_EQ(ask(), count);
}

// Records that come now have no results of it any more.
TEST_F(GuestFindsTest, CalculationsThatAreStoredNoMoreAreNotEmpty) {
  Users users(*this, kLogins[0]);
  HBSerialKey<9> const last(200);
  std::string const total = Get(DBRecordCursor(*file, orders, last), u"Total");
  EXPECT_EQ(Get(DBRecordCursor(*users.guest, orders, HBSerialKey<9>(1)), u"Total"), "21");
  LateNews const late;
  ChangeField(u"Total", [](DBField& field) { field.SetOptions(DBField::kUnstored); });
  EXPECT_TRUE(LateNews::AreOnTheirWay());
  EXPECT_EQ(Get(DBRecordCursor(*users.guest, orders, last), u"Total"), total);
}

TEST_F(GuestFindsTest, OrdersAreTheSame) {
  DBQueryProgram::sMostLoad = 100;  // however busy this machine is
  for (Login const& login : kLogins) {
    Users users(*this, login);
    auto const sort = [&](DBFileUser& fileUser, std::vector<char16_t const*> const& names) {
      std::shared_ptr<DBResultSet> const set = DBResultSet::Create(fileUser, orders);
      DBFind find(fileUser, orders);
      auto request = std::make_unique<DBFindRow>(find, false);
      request->OnlyAdd(std::make_unique<DBFinder>(DBFieldSpec(orders, KeyOf(fileUser, u"Quantity")),
                                                  DBFixPtKey(FixPt(4), false), DBFixPtKey(FixPt(7), false)));
      find.Add(std::move(request));
      EXPECT_EQ(set->Find(find), 0);
      DBSortSpec order;
      for (char16_t const* const name : names) {
        order.Add({order.IsEmpty() ? DBSortSpec::Entry::kAscending : DBSortSpec::Entry::kDescending,
                   DBFieldSpec(orders, KeyOf(fileUser, name))});
      }
      EXPECT_EQ(set->Sort(order), 0);
      Rows rows;
      DBRecordCursor record(set);
      while (record.GetNext()) rows.push_back(record.GetRowKey().GetValue());
      return rows;
    };
    for (auto const& names : std::vector<std::vector<char16_t const*>>{
             {u"Customer"}, {u"Customer", u"Price"}, {u"Quantity", u"Customer"}, {u"Total", u"Number"}}) {
      Rows const expected = sort(*users.local, names);
      EXPECT_GT(expected.size(), 30u);
      EXPECT_EQ(sort(*users.guest, names), expected);
    }
    if (login.name == kLogins[0].name) {
      EXPECT_FALSE(HasAllRecords(*users.guest)) << "the host has sorted nothing";
    }
    EXPECT_EQ(InCopy([&] { return sort(*users.guest, {u"Customer"}); }), sort(*users.local, {u"Customer"}));
  }
  DBQueryProgram::sMostLoad = 63;
}

// She has the file on her own machine.
TEST_F(GuestFindsTest, OrdersFollowListsOfOtherFiles) {
  DBQueryProgram::sMostLoad = 100;
  Users users(*this, kLogins[0]);
  TestFolder const own;
  std::shared_ptr<DBFileUser> desk;
  ASSERT_EQ(users.sessions[1].CreateFileUser(desk, own.Get("Desk.jkd12")), 0);
  ASSERT_EQ(DBAuthFileCatalog::AddAuthorization(*file, *desk), 0);
  ASSERT_EQ(DBAuthFileCatalog::AddAuthorization(*desk, *file), 0);
  DBFileReference reference(*file, KUnknown);
  ASSERT_EQ(reference.Create(), 0);
  ASSERT_EQ(reference.SetName(u"Desk"), 0);
  ASSERT_TRUE(reference.Set({own.Get("Desk.jkd12")}));
  ASSERT_EQ(reference.Commit(), 0);
  DBValueList theirs(*desk, KUnknown);
  DBValueList numbers(*file, KUnknown);
  for (DBValueList* const list : {&theirs, &numbers}) {
    ASSERT_EQ(list->Create(), 0);
    ASSERT_EQ(list->SetName(u"Numbers"), 0);
    if (list == &theirs) list->SetCustomListData(Text(unistring(u"3\r1\r5")));
    if (list == &numbers) list->SetExternal(reference.GetKey(), theirs.GetKey());
    ASSERT_EQ(list->Commit(), 0);
  }
  users.Follow();
  DBSortSpec::Entry byList(DBSortSpec::Entry::kAscending, DBFieldSpec(orders, KeyOf(*file, u"Quantity")));
  byList.SetValueListKey(HBSerialKey<5>(numbers.GetKey()));
  DBSortSpec order;
  order.Add(byList);
  std::shared_ptr<DBResultSet> const set = DBResultSet::Create(*users.guest, orders);
  EXPECT_EQ(set->Sort(order), 0);
  DBRecordCursor record(set);
  std::string first;
  while (first.size() < 3 && record.GetNext()) {
    std::string const next = Get(record, u"Quantity");
    if (!first.ends_with(next)) first += next;
  }
  EXPECT_EQ(first, "315");
  DBQueryProgram::sMostLoad = 63;
}

TEST_F(GuestFindsTest, ValueListsAreTheSame) {
  for (Login const& login : kLogins) {
    Users users(*this, login);
    auto const list = [&](DBFileUser& fileUser, int kind, unistring const& typed, std::uint32_t most) {
      DBFieldValuesSpec spec;
      spec.primary = DBFieldSpec(orders, KeyOf(fileUser, kind % 3 == 0 ? u"Quantity" : u"Customer"));
      if (kind >= 3) spec.secondary = DBFieldSpec(orders, KeyOf(fileUser, u"Total"));
      spec.byWord = kind == 2;
      spec.sortsBySecondary = kind >= 6;
      std::vector<std::string> texts;
      RefCountedObjPtr<DBValueListData> data;
      Task task(3, Task::kCancellable, 0, 0);
      bool more = false;
      DBFieldValues values(fileUser, spec);
      DBError const error = spec.sortsBySecondary ? values.Generate(data, task, nullptr)
                                                  : values.GenerateSome(data, task, typed, most, more);
      if (error != 0) return std::vector<std::string>{"#" + std::to_string(error.GetCode())};
      DBValueListData::Reader reader(data);
      DBValueListData::Value value;
      for (std::uint32_t i = 0; reader.Get(i, value); ++i)
        texts.push_back(value.primary.ToUTF8() + "|" + value.secondary.ToUTF8());
      if (more) texts.emplace_back("...");
      return texts;
    };
    for (bool const isInCopy : {false, true}) {
      for (int kind = 0; kind < 8; ++kind) {
        for (auto const& [typed, most] :
             {std::pair(u"", 0u), {u"", 2u}, {u"a", 0u}, {u"a", 1u}, {u"4", 1u}, {u"x", 9u}}) {
          auto const expected = list(*users.local, kind, typed, most);
          auto const ask = [&, text = unistring(typed), limit = most] {
            return list(*users.guest, kind, text, limit);
          };
          EXPECT_EQ(isInCopy ? InCopy(ask) : ask(), expected)
              << kind << " " << unistring(typed).ToUTF8() << " " << most;
          if (isInCopy || login.name != kLogins[0].name) continue;
          EXPECT_FALSE(HasAllRecords(*users.guest)) << "the host has listed nothing";
        }
      }
    }
  }
}

// Left() has cut an emoji, and whoever chooses such a value from the list wants to find it.
TEST_F(GuestFindsTest, ValueListsHaveTextsAsTheyWereCut) {
  unistring const half(1, u'\xD83D');
  AddOrder(half, u"1", u"1");
  Users users(*this, kLogins[0]);
  std::vector<unistring> const names = ListCustomers(*users.guest);
  EXPECT_NE(std::find(names.begin(), names.end(), half), names.end());
  EXPECT_EQ(names, ListCustomers(*users.local));
}

// Others of his process have the same list, and keep it when he gives that up.
TEST_F(GuestFindsTest, ValueListsHaveWhatAGuestHasNotDeletedYet) {
  AddOrder(u"Mia", u"1", u"1");
  DBValueList customers(*file, KUnknown);
  ASSERT_EQ(customers.Create(), 0);
  ASSERT_EQ(customers.SetName(u"Customers"), 0);
  customers.SetType(DBValueList::kFieldValues);
  customers.SetPrimaryFieldSpec(DBFieldSpec(orders, KeyOf(*file, u"Customer")));
  ASSERT_EQ(customers.Commit(), 0);
  Users users(*this, kLogins[0]);
  auto const hasMia = [&] {
    DBValueListIterPtr const values(DBValueList(*users.guest, customers.GetKey()),
                                    DBRecordCursor(*users.guest, orders), kDataText,
                                    users.guest->GetLocale());
    return values->FindValue(Text(u"Mia")) >= 0;
  };
  DBTransaction changes;
  DBRecordCursor last(*users.guest, orders);
  last.GetEnd();
  ASSERT_TRUE(last.GetPrev());
  ASSERT_EQ(Get(last, u"Customer"), "Mia");
  ASSERT_EQ(last.Delete(changes), 0);
  EXPECT_TRUE(InCopy(hasMia));
  changes.Abort();
  EXPECT_TRUE(InCopy(hasMia));
}

// So value lists read them, which others of his process have, too.
TEST_F(GuestFindsTest, OrdersInTheFileLeadWhereTheyDidBeforeTheirUserChangedThem) {
  AddOrder(u"Mia", u"90", u"1");
  AddOrder(u"Zoe", u"90", u"1");
  Users users(*this, {u"Admin", u""});
  for (DBFileUser* const user : {users.local.get(), users.guest.get()}) {
    DBTransaction changes;
    DBRecordCursor order(*user, all.alias);
    order.GetEnd();
    ASSERT_TRUE(order.GetPrev());
    Rows const zoe{order.GetRowKey().GetValue()};
    ASSERT_TRUE(order.GetPrev());
    ASSERT_EQ(Put(order, changes, u"Quantity", u"3"), 0);
    order.SetAccessFlags(DBCursor::kInFile);
    EXPECT_EQ(ToRows(DBRelatedSet::Create(order, alike.alias)->GetRowIdList()), zoe);
    changes.Abort();
  }
}

// The size is entered by a code, of which a part comes from another file.
TEST_F(GuestFindsTest, WhatWasEnteredStaysWhileAFileIsMissing) {
  std::shared_ptr<DBFileUser> desk;
  ASSERT_EQ(session.CreateFileUser(desk, engine.GetPath("Desk.jkd12")), 0);
  DBSchema there(*desk);
  ASSERT_EQ(there.Open(), 0);
  Table const notes = AddTable(there, u"Notes", {{u"Who", kDataText}, {u"Mark", kDataText}});
  HBSerialKey<5> const who = FieldKey(there.GetFieldCatalog(notes.base), u"Who");
  ASSERT_EQ(there.Commit(), 0);
  DBTransaction transaction;
  DBRecordCursor note(*desk, notes.base);
  ASSERT_EQ(note.Create(transaction), 0);
  ASSERT_EQ(PutIn(notes, note, transaction, {{u"Who", u"Mia"}, {u"Mark", u"x"}}), 0);
  ASSERT_EQ(transaction.Commit(), 0);

  RelateToNotesOf(*desk, notes.base, who);
  DBSchema schema(*file);
  AddFields({{u"Code", kDataText, DBField::kUnstored, 0, u"Quantity & Notes::Mark"}});
  ASSERT_EQ(schema.Open(), 0);
  Table const sizes = AddTable(schema, u"Sizes", {{u"Code", kDataText}, {u"Name", kDataText}});
  Relate(schema, all, sizes, {{u"Code", u"Code"}});
  ASSERT_EQ(schema.Commit(), 0);
  AddFields(
      {{u"Size", kDataText, DBField::kEnterCalculation | DBField::kReplaceExisting, 0, u"Sizes::Name"}});
  DBRecordCursor size(*file, sizes.base);
  ASSERT_EQ(size.Create(transaction), 0);
  ASSERT_EQ(PutIn(sizes, size, transaction, {{u"Code", u"90x"}, {u"Name", u"large"}}), 0);
  ASSERT_EQ(transaction.Commit(), 0);
  AddOrder(u"Mia", u"90", u"1");

  Users users(*this, {u"Admin", u""});
  users.sessions[1].SetAutoOpenMode(DBSession::kAutoOpenRestoring);  // no other file
  DBRecordCursor order(*users.guest, orders);
  order.GetEnd();
  ASSERT_TRUE(order.GetPrev());
  ASSERT_EQ(Get(order, u"Size"), "large");
  ASSERT_EQ(Put(order, transaction, u"Quantity", u"91"), 0);
  EXPECT_EQ(transaction.Commit(), 0);
  EXPECT_EQ(Get(order, u"Size"), "large");
}

// Somebody may ask for any number of them.
TEST_F(GuestFindsTest, HostsMakeFewListsAtOnce) {
  Users users(*this, kLogins[0]);
  auto const ask = [&] {
    HBTempPosition place;
    DBProgramPosition program;
    program.SetRootPosition(place, KIndex);
    HBKey<15> answer;
    program.GetNextDownloadDataKey(answer);
    HBPosition list =
        program.AddInstruction(DBQueryProgram::kCreateValueListExOp, *users.guest, orders, KNull, answer);
    list.Put(KFieldKey, KeyOf(*users.guest, u"Customer"));
    return DBRemoteQueryProgram(*users.guest).Call(program.GetRoot());
  };
  std::int32_t const patience = HostWork::Place::sPatience.exchange(0);
  std::optional<std::deque<HostWork::Place>> taken(std::in_place);
  while (taken->emplace_back()) continue;
  EXPECT_EQ(ask(), kErrorNotAvailable);
  EXPECT_EQ(ListCustomers(*users.guest), ListCustomers(*users.local));

  // But mostly there is a place in a moment.
  HostWork::Place::sPatience = 60'000;
  std::atomic<pid_t> waiting{0};
  std::thread next([&] {
    waiting = ::gettid();
    EXPECT_TRUE(HostWork::Place());
  });
  EXPECT_TRUE(WaitUntilItWaits(waiting));
  taken.reset();
  next.join();
  HostWork::Place::sPatience = patience;
  EXPECT_EQ(ask(), 0);
}

// Somebody has deleted it at the host. Those of former releases build no other for a guest.
TEST_F(GuestFindsTest, ValuesAreThereWithoutAnIndex) {
  class BuildsNone final : public RCTransaction {
  public:
    using RCTransaction::RCTransaction;
    bool Perform() override {
      ResetPerformPush();
      Push(unistring());
      Push(std::uint16_t{0});
      return true;
    }
  };
  Table const tiers = AddWay(u"Tiers", {{u"Price", u"Quantity"}});
  Users users(*this, kLogins[0]);
  std::size_t const count = ListCustomers(*users.local).size();
  Rows const nearest = LookUp(*users.local, tiers);
  EXPECT_LT(std::count(nearest.begin(), nearest.end(), 0u), 20);
  Liar::Tell<BuildsNone>(85, nullptr);
  for (bool const isDeleted : {false, true}) {
    if (isDeleted) DeleteIndexes({u"Customer", u"Quantity"});
    users.Follow();
    EXPECT_EQ(InCopy([&] { return ListCustomers(*users.guest); }).size(), count);
    EXPECT_EQ(InCopy([&] { return LookUp(*users.guest, tiers); }), nearest);
  }
}

// The field's definition still asks for it.
TEST_F(GuestFindsTest, GuestsGetAnIndexThatSomebodyHasDeleted) {
  AddFields({{u"Only", kDataText, 0, DBField::kUnique}});
  ChangeField(u"Customer", [](DBField& customer) { customer.SetValidationOptions(DBField::kExisting); });
  DBTransaction changes;
  DBRecordCursor taken(*file, orders, HBSerialKey<9>(1));
  ASSERT_EQ(Put(taken, changes, u"Only", u"A1"), 0);
  ASSERT_EQ(changes.Commit(), 0);
  Users users(*this, kLogins[0]);
  auto const enter = [&](char16_t const* name, char16_t const* value) {
    DBRecordCursor order(*users.guest, orders, HBSerialKey<9>(3));
    DBError const error = Put(order, changes, name, value);
    changes.Abort();
    return error;
  };
  for (bool const isDeleted : {false, true}) {
    if (isDeleted) DeleteIndexes({u"Customer", u"Only"});
    users.Follow();
    EXPECT_EQ(enter(u"Only", u"A1"), 504);
    EXPECT_EQ(enter(u"Customer", u"Nobody"), 505);
    EXPECT_EQ(enter(u"Customer", u"Ann"), 0);
  }
}

// A commit changes it, and there is one whenever it comes: a guest who needs it goes by the records, and by what his host says.
TEST_F(GuestFindsTest, OthersCommitFasterThanAnIndexComes) {
  AddFields({{u"Only", kDataText, 0, DBField::kUnique}});
  Users users(*this, kLogins[0]);
  DBTransaction transaction;
  DBRecordCursor taken(*file, orders, HBSerialKey<9>(1));
  ASSERT_EQ(Put(taken, transaction, u"Only", u"A1"), 0);
  ASSERT_EQ(transaction.Commit(), 0);
  users.Follow();
  int left = 3000;
  Liar::Tell<RCDownloadWithLock>(90, [&](RCTransaction&) {
    constexpr std::uint32_t kChanged = 0x200;
    if (left == 0) return;
    --left;
    DBNotifyLists news;
    news.Add(2, 2, kChanged);
    DBTableChanges& changes = file->GetMainFile()->GetTableChanges(orders);
    changes.Add(0, news);
    changes.CountCommit();
  });
  Requests const five{{{{u"Quantity", u"5"}}}};
  EXPECT_EQ(InCopy([&] { return Find(*users.guest, five); }), Find(*users.local, five));
  EXPECT_EQ(InCopy([&] { return ListCustomers(*users.guest); }), ListCustomers(*users.local));
  Rows const nearest = LookUp(*users.local, larger);
  EXPECT_LT(std::count(nearest.begin(), nearest.end(), 0u), 20);
  EXPECT_EQ(InCopy([&] { return LookUp(*users.guest, larger); }), nearest);
  DBRecordCursor order(*users.guest, orders, HBSerialKey<9>(3));
  EXPECT_EQ(InCopy([&] { return Put(order, transaction, u"Only", u"A1"); }), 0);
  EXPECT_EQ(transaction.Commit(), 504);
  EXPECT_GT(left, 0);
  // Who walks through an index himself has nothing else, and waits.
  left = 20;
  DBError error;
  auto const index = DBIndexSet::Create(*users.guest, all.alias, KeyOf(*users.guest, u"Only"), &error);
  EXPECT_EQ(error, 0);
  EXPECT_EQ(left, 0);
  Liar::TellTruth();
}

// It isn't missing: nobody needs to have it built.
TEST_F(GuestFindsTest, AnIndexIsEmptyForWhoSeesNoRecords) {
  auto const index = DBIndexSet::Create(*file, orders, KeyOf(*file, u"Customer"));
  ASSERT_EQ(index->AddFlavor(DBIndexTree::GetOption(DBIndexTree::kByValue)), 0);
  DBPrivileges set(*file, KUnknown);
  ASSERT_EQ(set.Create(), 0);
  ASSERT_EQ(set.SetName(u"No orders"), 0);
  DBAccess access;
  access.SetDefaultFieldAccess(DBAccessLevel::kReadOnly);
  access.SetRowAccessLevel(DBAccess::kView, DBAccess::kNoRows);
  set.SetTableAccess(orders, access);
  ASSERT_EQ(set.Commit(), 0);
  AddGuest(u"Noa", u"plum", set.GetKey());
  Users users(*this, {u"Noa", u"plum"});
  for (DBFileUser* const user : {users.local.get(), users.guest.get()}) {
    DBError error;
    auto const seen = DBIndexSet::Create(*user, all.alias, KeyOf(*user, u"Customer"), &error);
    EXPECT_EQ(error, 0);
    EXPECT_FALSE(DBIndexCursor(seen).GetNext());
    static_cast<void>(DBIndexSet::Create(*user, all.alias, KeyOf(*user, u"Price"), &error));
    EXPECT_EQ(error, kErrorNoIndex);
  }
}

// Whoever may do everything at the host may do it from elsewhere.
TEST_F(GuestFindsTest, CatalogsAndTablesChangeAtTheHost) {
  ASSERT_TRUE(file->EnableQnappWithFullAccess());
  Users users(*this, {u"Admin", u""});
  DBFileUser& guest = *users.guest;
  DBQueryProgramRunner runner(guest);
  HBKey<15> const catalog(HBKey<2>(0x70));
  HBKey<20> member(catalog);
  member.Append(KItems, HBSerialKey<5>(1));
  for (std::uint64_t const expected : {1, 2}) {
    HBKey<9> key = KNull;
    HBSerialKey<9> count;
    bool isDone = false;
    EXPECT_EQ(runner.GenerateMemberKey(catalog, key, count, isDone), 0);
    EXPECT_TRUE(isDone);
    EXPECT_EQ(HBSerialKey<9>(key).GetValue(), expected);
    EXPECT_EQ(count.GetValue(), expected);
  }
  HBTempPosition source(guest.GetTempFile());
  HBTempPosition keys(guest.GetTempFile());
  HBPosition(source, HBSerialKey<5>(1)).Put(KName, unistring(u"one"));
  keys.PutNode(HBSerialKey<5>(1));
  HBPosition there(file->GetMainFile(), KNull);
  for (bool const isThere : {true, false}) {
    EXPECT_TRUE(runner.UploadMultiple(catalog, keys, source));
    EXPECT_EQ(there.NodeExists(member), isThere);
    users.Follow();
    EXPECT_EQ(runner.NodeExists(member), isThere);
    source.Delete(HBSerialKey<5>(1));
  }

  // All records at once.
  Requests const some{{{{u"Quantity", u">0"}}}};
  EXPECT_FALSE(Find(guest, some).empty());
  DBLockUser const user(guest, 7);
  ASSERT_EQ(DBLockMgr::Get().Lock(kDBLockW, user, DBLock::MakePath(guest, orders), 0, nullptr), 0);
  EXPECT_EQ(runner.DeleteTable(orders, true, 7), 0);
  users.Follow();
  EXPECT_EQ(Find(guest, some), Rows());
  EXPECT_EQ(GetOrders(guest), Orders());
  EXPECT_EQ(GetOrders(*file), Orders());
  AddOrder(u"Cleo", u"1", u"1");  // the lock is gone
  users.Follow();
  EXPECT_EQ(GetOrders(guest), GetOrders(*file));
  EXPECT_EQ(GetOrders(guest).size(), 1u);
}

// There is no room left to write down what she asks of the host. The others don't wait until she logs out.
TEST_F(GuestFindsTest, WhoCannotEmptyATableLetsGoOfIt) {
  ASSERT_TRUE(file->EnableQnappWithFullAccess());
  Users const users(*this, {u"Admin", u""});
  DBFileUser& guest = *users.guest;
  std::size_t const count = GetOrders(guest).size();
  ASSERT_EQ(DBLockMgr::Get().Lock(kDBLockW, {guest, 7}, DBLock::MakePath(guest, orders), 0, nullptr), 0);
  guest.GetTempFile()->ForceClose(kErrorDiskFull);
  EXPECT_NE(DBQueryProgramRunner(guest).DeleteTable(orders, true, 7), 0);
  AddOrder(u"Cleo", u"1", u"1");
  EXPECT_EQ(GetOrders(*file).size(), count + 1);
}

// --- Programs that no guest of ours would send -------------------------------------------------------------

class GuestProgramsTest : public GuestFindsTest {
protected:
  // One instruction for all that it takes, with an answer of its own.
  struct Program {
    explicit Program(DBFileUser& fileUser) : guest(fileUser) {
      program.SetRootPosition(place, KIndex);
      program.GetNextDownloadDataKey(answer);
      program.GetNextUploadDataKey(data);
    }
    HBPosition Add(std::uint8_t opcode, HBSerialKey<5> const& table) {
      HBPosition instruction;
      HBSerialKey<5> number;
      program.CreateNextInstruction(opcode, instruction, number);
      instruction.PutSwapped(KFileId, guest.GetHost()->GetFileId());
      instruction.Put(KTableKey, table);
      instruction.Put(KSrc, data);
      instruction.Put(KDest, answer);
      return instruction;
    }
    int Run() { return guest.GetHost()->Run(guest, program.GetRoot()).GetCode(); }
    Rows GetRows() {
      DBRidList found(program.GetRoot(), answer);
      return ToRows(found);
    }
    void AddFind(DBFinder const& finder) {
      HBSerialKey<5> const table = finder.GetFieldSpec().GetTableKey();
      HBPosition given;
      Add(DBQueryProgram::kSimpleFindOp, table);
      program.GetDataPosition(given, data);
      HBCharOStream stream(static_cast<HBPosition const&>(given), HBSerialKey<5>(1));
      finder.Write(stream);
    }
    DBFileUser& guest;
    HBTempPosition place{guest.GetTempFile()};
    DBProgramPosition program;
    HBKey<15> answer;
    HBKey<15> data;
  };
  void AddSlowOrders() {
    AddFields({{u"Slow", kDataNumber, DBField::kUnstored, 0,
                u"While ( [ i = 0 ] ; i < 200 ; [ i = i + 1 ; "
                u"n = While ( [ j = 0 ] ; j < 20000 ; [ j = j + 1 ] ; j ) ] ; n + Quantity )"}});
    AddOrders(3000);  // each of which takes some hundredths of a second
  }
};

TEST_F(GuestProgramsTest, TellOnlyWhatTheLoginMaySee) {
  constexpr int kRefused = -1;
  Users users(*this, kLogins[1]);
  HBSerialKey<5> const price = KeyOf(*file, u"Price");
  HBSerialKey<5> const quantity = KeyOf(*file, u"Quantity");
  Rows const seen = Find(*users.local, {{{{u"Quantity", u">0"}}}});
  ASSERT_LT(seen.size(), Find(*file, {{{{u"Quantity", u">0"}}}}).size());
  {
    Program find(*users.guest);
    find.Add(DBQueryProgram::kSimpleFindOp, orders);
    EXPECT_EQ(find.Run(), 0);
    EXPECT_EQ(find.GetRows(), seen) << "without any criterion";
  }
  {
    Program all(*users.guest);
    all.Add(DBQueryProgram::kInvertRidlistOp, orders);
    EXPECT_EQ(all.Run(), 0);
    EXPECT_EQ(all.GetRows(), seen);
  }
  auto const run = [&](std::uint8_t opcode, auto&& define) {
    Program program(*users.guest);
    HBPosition instruction = program.Add(opcode, orders);
    HBPosition given;
    program.program.GetDataPosition(given, program.data);
    define(instruction, given);
    return program.Run();
  };
  auto const find = [&](HBSerialKey<5> const& field) {
    Program program(*users.guest);
    program.AddFind({DBFieldSpec(orders, field), DBFinder::kFindDuplicates});
    return program.Run();
  };
  EXPECT_EQ(find(quantity), 0);
  EXPECT_EQ(find(price), 9);
  auto const exists = [&](HBSerialKey<5> const& field) {
    return run(DBQueryProgram::kExistsInIndexOp, [&](HBPosition& instruction, HBPosition& given) {
      instruction.Put(KFieldKey, field);
      given.Put(DBFixPtKey(FixPt(7), false), nullptr, 0);
    });
  };
  EXPECT_EQ(exists(quantity), 0);
  EXPECT_EQ(exists(price), 9);
  auto const hasQuantity = [&](int wanted) {
    Program program(*users.guest);
    HBPosition given;
    program.Add(DBQueryProgram::kExistsInIndexOp, orders).Put(KFieldKey, quantity);
    program.program.GetDataPosition(given, program.data);
    given.Put(DBFixPtKey(FixPt(wanted), false), nullptr, 0);
    EXPECT_EQ(program.Run(), 0);
    HBKey<20> answer(program.answer);
    HBKey<5> told(KNull);
    answer.Append(KBegin);
    program.program.GetRoot().Get(answer, told);
    return told == KTrue;
  };
  EXPECT_TRUE(hasQuantity(5));
  EXPECT_FALSE(hasQuantity(2)) << "which only hidden orders have";
  auto const list = [&](HBSerialKey<5> const& field) {
    return run(DBQueryProgram::kCreateValueListExOp, [&](HBPosition& instruction, HBPosition&) {
      instruction.Put(KFieldKey, field);
      instruction.PutSwapped(KOperand1, std::uint8_t{1});
    });
  };
  EXPECT_EQ(list(quantity), 0);
  EXPECT_EQ(list(price), 202);
  // No field takes its values from there.
  EXPECT_EQ(run(DBQueryProgram::kIsInListOp,
                [&](HBPosition& instruction, HBPosition&) {
                  instruction.Put(KFieldKey, price);
                  instruction.Put(KOperand1, unistring(u"7"));
                }),
            9);
  auto const project = [&](HBSerialKey<5> const& field) {
    Program program(*users.guest);
    HBPosition instruction = program.Add(DBQueryProgram::kProjectionOp, orders);
    HBKey<15> fields;
    HBPosition below;
    program.program.GetNextUploadDataKey(fields);
    program.program.GetDataPosition(below, fields);
    instruction.Put(KProjList, fields);
    unsigned char const asNumber[] = {kDataNumber, 0};
    below.Put(field, asNumber, sizeof asNumber);
    return program.Run();
  };
  EXPECT_EQ(project(quantity), 0);
  EXPECT_EQ(project(price), 9);

  auto const filter = [&](char16_t const* formula) {
    return run(DBQueryProgram::kJoinProjectionOp, [&](HBPosition& instruction, HBPosition& given) {
      DBCalcFormula::Set(given, KFormula, Text(unistring(formula)), all.alias, &file->GetTableAliasCatalog(),
                         Locale(), 0);
      HBKey<20> place(KUpload);
      place.Append(HBSerialKey<5>(2), KFormula);
      instruction.Put(KJoinPreds, KUpload);
      instruction.Put(KFilter, place);
    });
  };
  EXPECT_EQ(filter(u"Quantity > 3"), 0);
  for (auto const& [name, body] : {std::pair(u"Half", u"number / 2"), {u"Run", u"Evaluate ( number )"}}) {
    DBFunction function(file->GetFunctionCatalog(), KUnknown);
    ASSERT_EQ(function.Create(), 0);
    ASSERT_EQ(function.Set(name, u"number", Text(unistring(body))), 0);
    ASSERT_EQ(function.Commit(), 0);
  }
  EXPECT_EQ(filter(u"Half ( Quantity ) > 3"), 0);
  for (char16_t const* const formula :
       {u"Evaluate ( \"1\" )", u"Run ( \"1\" )", u"GetField ( \"Quantity[Random]\" )",
        u"GetContainerAttribute ( \"file:/etc/passwd\" ; \"fileSize\" ) > 3",
        u"While ( [ a = 1 ] ; True ; [ a = 2 ] ; a )", u"Let ( $$seen = Customer ; 1 )",
        u"Length ( Substitute ( Customer ; \"n\" ; Customer ) ) > 3"})
    EXPECT_EQ(filter(formula), 9) << unistring(formula).ToUTF8();

  EXPECT_EQ(filter((u"Customer = \"" + unistring(200'000, u'x') + u"\"").c_str()), 9);

  // Places of the file.
  HBKey<30> record;
  HBKey<30> entry;
  HBKey<30> name;
  HBKey<30> global;
  HBKey<30> digest(KUserAccounts);
  record.Concat(orders, KItems, HBSerialKey<9>(1));
  entry.Concat(orders, KIndex, price);
  name.Concat(orders, KCatalog);
  global.Concat(orders, KGlobal, price);
  digest.Append(KItems, users.guest->GetUserAccountKey());
  digest.Append(KRequests);
  for (std::uint8_t const opcode : {DBQueryProgram::kNodeExistsOp, DBQueryProgram::kGetKeyOp}) {
    auto const read = [&](HBAbstractKey const& place) {
      return run(opcode, [&](HBPosition& instruction, HBPosition&) { instruction.Put(KSrc, place); });
    };
    EXPECT_EQ(read(name), 0);
    for (HBKey<30> const* const place : {&record, &entry, &global, &digest})
      EXPECT_EQ(read(*place), 9) << place->KeyToText().size();
  }
  EXPECT_EQ(run(DBQueryProgram::kGenerateMemberKeyOp,
                [&](HBPosition& instruction, HBPosition&) {
                  instruction.Put(KOperand1, name);
                  instruction.Put(KResult1, KDownload);
                  instruction.Put(KResult2, KDownload);
                }),
            9);
  EXPECT_EQ(run(DBQueryProgram::kNoQueryOp, [](HBPosition&, HBPosition&) {}), kRefused);
}

// Not even whether a value is there, of a table whose records are all hidden.
TEST_F(GuestProgramsTest, TellNothingOfHiddenTables) {
  AddFields({{u"Code", kDataNumber, 0, DBField::kUnique}});
  DBPrivileges set(*file, KUnknown);
  ASSERT_EQ(set.Create(), 0);
  ASSERT_EQ(set.SetName(u"New orders"), 0);
  DBAccess access;
  access.SetDefaultFieldAccess(DBAccessLevel::kReadWrite);
  access.SetRowAccessLevel(DBAccess::kCreate, DBAccess::kAllRows);
  set.SetTableAccess(orders, access);
  ASSERT_EQ(set.Commit(), 0);
  AddGuest(u"Max", u"plum", set.GetKey());
  Users users(*this, {u"Max", u"plum"});
  auto const ask = [&](char16_t const* field) {
    Program program(*users.guest);
    HBPosition given;
    program.Add(DBQueryProgram::kExistsInIndexOp, orders).Put(KFieldKey, KeyOf(*file, field));
    program.program.GetDataPosition(given, program.data);
    given.Put(DBFixPtKey(FixPt(5), false), nullptr, 0);
    return program.Run();
  };
  EXPECT_EQ(ask(u"Quantity"), 9);
  EXPECT_EQ(ask(u"Code"), 0) << "what he enters there must be the only one";
}

// They have no login there, though the host itself could open it for the sake of their file.
TEST_F(GuestProgramsTest, ReachNoOtherFile) {
  std::shared_ptr<DBFileUser> desk;
  ASSERT_EQ(session.CreateFileUser(desk, engine.GetPath("Desk.jkd12")), 0);
  DBSchema there(*desk);
  ASSERT_EQ(there.Open(), 0);
  Table const notes = AddTable(there, u"Notes", {{u"Secret", kDataText}});
  ASSERT_EQ(there.Commit(), 0);
  DBTransaction transaction;
  DBRecordCursor note(*desk, notes.base);
  ASSERT_EQ(note.Create(transaction), 0);
  ASSERT_EQ(PutIn(notes, note, transaction, {{u"Secret", u"rosebud"}}), 0);
  ASSERT_EQ(transaction.Commit(), 0);
  DBSchema schema(*file);
  ASSERT_EQ(schema.Open(), 0);
  HBSerialKey<5> const alias = AddNotesOf(*desk, notes.base, schema);
  ASSERT_EQ(schema.Commit(), 0);
  ASSERT_EQ(file->GetTableProxy(alias).GetRowCount(), 1u);

  Users users(*this, kLogins[1]);
  Program find(*users.guest);
  find.Add(DBQueryProgram::kSimpleFindOp, alias);
  EXPECT_NE(find.Run(), 0);
  EXPECT_EQ(find.GetRows(), Rows());
  Program list(*users.guest);
  HBPosition instruction = list.Add(DBQueryProgram::kCreateValueListExOp, alias);
  instruction.Put(KFieldKey, desk->GetTableProxy(notes.base).GetFieldCatalog().GetKeyByName(u"Secret"));
  instruction.PutSwapped(KOperand1, std::uint8_t{1});
  EXPECT_NE(list.Run(), 0);
  EXPECT_FALSE(HBPosition(list.program.GetRoot()).NodeExists(list.answer));
}

// While the host works for somebody others go on. Whoever doesn't want to wait any longer keeps it from going on, and himself from
// waiting for it with what he does next.
TEST_F(GuestProgramsTest, EndWhenTheirUserHasEnough) {
  AddSlowOrders();
  Users users(*this, kLogins[0]);
  Users others(*this, kLogins[1]);
  struct Impatient : TaskHandler {
    bool Continue(Task&) override {
      Thread::CurrentThread()->SetTaskHandler(nullptr);
      if (meanwhile) std::exchange(meanwhile, nullptr)();
      Thread::CurrentThread()->SetTaskHandler(this);
      return false;
    }
    std::function<void()> meanwhile;
  } handler;
  bool haveOthersFound = false;
  handler.meanwhile = [&] {
    AddOrder(u"Zita", u"6", u"1");
    others.Follow();
    haveOthersFound = Find(*others.guest, {{{{u"Customer", u"Zita"}}}}).size() == 1;
  };
  Program find(*users.guest);
  find.AddFind({DBFieldSpec(orders, KeyOf(*file, u"Slow")), DBFinder::kFindDuplicates});
  Thread::CurrentThread()->SetTaskHandler(&handler);
  EXPECT_EQ(find.Run(), 1);
  Thread::CurrentThread()->SetTaskHandler(nullptr);
  EXPECT_TRUE(haveOthersFound);
  EXPECT_FALSE(Find(*users.guest, {{{{u"Quantity", u"3"}}}}).empty());
}

// Else he would take it for a find that he has given up himself.
TEST_F(GuestProgramsTest, TellWhoIsThrownOutThatHisHostIsLost) {
  AddSlowOrders();
  Users users(*this, kLogins[0]);
  Program find(*users.guest);
  find.AddFind({DBFieldSpec(orders, KeyOf(*file, u"Slow")), DBFinder::kFindDuplicates});
  GuestIndex& guests = DBSession::GetNetHostSession(false)->GetIndex();
  RefCountedObjPtr<NetGuestFile> const guest = guests.GetGuests(file->GetSerialNumber()).front();
  std::thread host([&] {
    EXPECT_TRUE(WaitFor([&] { return guest->IsAtWork(); }));
    guests.Remove(guest->GetId(), true);
  });
  EXPECT_EQ(find.Run(), kErrorHostLost);
  host.join();
}

// Whose disk is full by the time when they have found something. Guests would take it for nothing.
TEST_F(GuestProgramsTest, HaveNoAnswerWithoutAPlaceForIt) {
  static bool hasRoom;
  hasRoom = true;
  QuadChar const fills("Fill");
  auto const fill = [](short, DBExpressionEnv const&, DBDataVect const& arguments, DBData& result) -> short {
    result.SetAsNumber(arguments.AtAsNumber(0));
    if (std::exchange(hasRoom, false)) HBTempPosition().GetFilePtr()->ForceClose(kErrorDiskFull);
    return 0;
  };
  ASSERT_EQ(DBExternalFunctions::RegisterExternalFunction(fills, 1, u"FillDisk", u"FillDisk ( number )", {},
                                                          1, 1, 0, fill),
            0);
  AddFields({{u"Same", kDataNumber, DBField::kUnstored, 0, u"FillDisk ( Quantity )"}});
  Users const users(*this, kLogins[0]);
  for (bool const isFound : {false, true}) {
    Program find(*users.guest);
    find.AddFind({DBFieldSpec(orders, KeyOf(*file, u"Same")), DBFinder::kFindDuplicates});
    EXPECT_EQ(find.Run() == 0, isFound);
    EXPECT_EQ(find.GetRows().empty(), !isFound);
  }
  DBExternalFunctions::UnRegisterExternalFunction(fills, 1);
}

// What the host would make for each of them would stay until their user leaves.
TEST_F(GuestProgramsTest, AreSortedByNoTablesThatThereAreNot) {
  DBQueryProgram::sMostLoad = 100;
  Users users(*this, kLogins[0]);
  auto const sort = [&](std::uint64_t table) {
    Program program(*users.guest);
    HBPosition instruction = program.program.AddInstruction(DBQueryProgram::kSortListOp, *users.guest, orders,
                                                            KNull, program.answer);
    HBKey<5> all;
    all.Concat(KSrc, KAll);
    instruction.Put(all, nullptr, 0);
    DBSortSpec spec;
    spec.Add({DBSortSpec::Entry::kAscending, DBFieldSpec(orders, KeyOf(*file, u"Customer"))});
    if (table != 0)
      spec.Add(
          {DBSortSpec::Entry::kAscending, DBFieldSpec(HBSerialKey<5>(table), KeyOf(*file, u"Customer"))});
    {
      HBCharOStream stream(static_cast<HBPosition const&>(instruction), KOperand1);
      spec.Write(stream);
    }
    return program.Run();
  };
  auto const countTables = [&] {
    std::size_t count = 0;
    for (auto const& guest :
         DBSession::GetNetHostSession(false)->GetIndex().GetGuests(file->GetSerialNumber()))
      count += guest->GetFileUser().GetTableProxyList().size();
    return count;
  };
  EXPECT_EQ(sort(0), 0);
  static_cast<void>(sort(DBField::kFirstTemporaryField));
  std::size_t const before = countTables();
  for (std::uint64_t i = 1; i < 10; ++i) static_cast<void>(sort(DBField::kFirstTemporaryField + i));
  EXPECT_EQ(countTables(), before);
  DBQueryProgram::sMostLoad = 63;
}

// A damaged list must not close the file in which the host keeps it for a moment, and copies of copies end.
TEST_F(GuestProgramsTest, DoNoHarm) {
  Users users(*this, kLogins[1]);
  Orders const before = GetOrders(*file);
  {
    Program copies(*users.guest);
    HBPosition given;
    copies.program.GetDataPosition(given, copies.data);
    for (std::uint64_t i = 1; i < 100; ++i) given.Put(HBSerialKey<5>(i), unistring(400, u'x'));
    HBKey<255> below(copies.data);
    below.Append(HBKey<2>(0x77));
    for (int i = 0; i < 60; ++i) {
      HBPosition instruction = copies.Add(DBQueryProgram::kCopyNodeOp, orders);
      instruction.Put(KSrc, i % 2 ? HBKey<15>(KUpload) : copies.data);
      instruction.Put(KDest, i % 2 ? below : HBKey<255>(KDownload));
      if (i % 2 == 0) continue;
      below.Append(HBKey<2>(0x77));
    }
    EXPECT_NE(copies.Run(), 0);
  }
  {
    DBFinder pattern(DBFieldSpec(orders, KeyOf(*file, u"Customer")), DBFinder::kMatch);
    pattern.GetRegexTypes().assign(10'000, kRegexOptionalChar);
    Program find(*users.guest);
    find.AddFind(pattern);
    EXPECT_EQ(find.Run(), -1);
  }
  HBAbstractKey const* const names[] = {&KSrc,       &KDest,     &KDelList,    &KProjList, &KFieldKey,
                                        &KOperand1,  &KOperand2, &KOperand3,   &KResult1,  &KExcludeRows,
                                        &KPrefixKey, &KRowLimit, &KMasterList, &KFilter};
  for (int round = 0; round < 2000; ++round) {
    Program program(*users.guest);
    auto const chooseKey = [&] {
      HBKey<255> key(KNull);
      switch (Choose(6)) {
        case 0:
          key = program.data;
          break;
        case 1:
          key = program.answer;
          break;
        case 2:
          key = Choose(2) ? HBKey<5>(KInstructions) : HBKey<5>(orders);
          break;
        default:
          key = KUpload;
      }
      while (Choose(3) == 0) key.Append(HBSerialKey<5>(Choose(5)));
      return key;
    };
    auto const putSomething = [&](HBPosition& at, HBAbstractKey const& key) {
      unsigned char bytes[600];
      std::uint32_t const size = Choose(4) ? Choose(12) : Choose(600);
      std::generate_n(bytes, size,
                      [&] { return static_cast<unsigned char>(Choose(2) ? Choose(12) : Choose(256)); });
      at.Put(key, bytes, size);
    };
    HBPosition given;
    program.program.GetDataPosition(given, program.data);
    for (std::uint32_t i = Choose(5); i > 0; --i) {
      HBSerialKey<9> const name(Choose(3) ? i : Choose(10000));
      if (Choose(2)) {
        putSomething(given, name);
        continue;
      }
      HBCharOStream stream(static_cast<HBPosition const&>(given), name);
      DBFinder finder(DBFieldSpec(orders, HBSerialKey<5>(Choose(8))),
                      static_cast<DBFinder::FindKind>(Choose(14)));
      finder.SetScope(static_cast<DBFindScope>(Choose(4)));
      finder.SetOptions(static_cast<std::uint8_t>(Choose(256)));
      finder.SetBeginKey(DBFixPtKey(FixPt(static_cast<std::int32_t>(Choose(9))), false));
      if (finder.GetKind() == DBFinder::kMatch) finder.AddToFront(static_cast<DBRegexType>(1 + Choose(8)));
      if (finder.GetKind() != DBFinder::kDateTimeMatch) finder.Write(stream);
    }
    for (std::uint32_t i = 1 + Choose(3); i > 0; --i) {
      HBPosition instruction = program.Add(static_cast<std::uint8_t>(Choose(3) ? 3 + Choose(17) : Choose(60)),
                                           Choose(4) ? orders : same.alias);
      for (std::uint32_t count = Choose(7); count > 0; --count) {
        HBAbstractKey const& name = *names[Choose(std::size(names))];
        if (Choose(3)) {
          instruction.Put(name, chooseKey());
        } else {
          putSomething(instruction, name);
        }
      }
    }
    program.Run();
    ASSERT_TRUE(users.guest->GetMainFile()->GetConnection()->IsConnected()) << round;
  }
  EXPECT_EQ(GetOrders(*file), before);
  AddOrder(u"Cleo", u"1", u"100");
  EXPECT_EQ(Find(*users.guest, {{{{u"Quantity", u">0"}}}}), Find(*users.local, {{{{u"Quantity", u">0"}}}}));
}

}  // namespace
}  // namespace Velmar
