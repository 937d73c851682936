#include "DBRequestSet.h"

#include <sstream>

#include "../files/SessionWith.h"
#include "../records/Shop.h"
#include "DBFind.h"
#include "DBQueryProgramRunner.h"
#include "support/Debug.h"
#include "support/Task.h"
#include "vaultine/find/DBFinds.h"

namespace Velmar {
namespace {

// Writes down what an application is told of its requests: "+1", "1:Customer", "-1".
class WatchfulUser : public DBFileUser {
public:
  using DBFileUser::DBFileUser;
  void OnFindRequestChange(std::uint32_t kind, DBTableProxy& table, DBRequestSet&,
                           HBSerialKey<9> const* request, DBFieldSpec const* field) override {
    std::string const number = request ? std::to_string(request->GetValue()) : "";
    if (!changes.empty()) changes += " ";
    changes += kind == 0x100 ? "+" + number : kind == 0x400 ? "-" + number : number;
    if (field) changes += ":" + DBField(table.GetFieldCatalog(), field->GetFieldKey()).GetName().ToUTF8();
    if (throws) throw 1;
  }
  std::string Take() { return std::exchange(changes, {}); }
  std::string changes;
  bool throws = false;
};

using WatchfulSession = SessionWith<WatchfulUser>;

class DBRequestSetTest : public Shop {
protected:
  void SetUp() override {
    Shop::SetUp();
    InstallFinds();
    AddFields({{u"Photo", kDataContainer}});
    AddOrder(u"Ann", u"3", u"7.5");
    AddOrder(u"Bob", u"3", u"8");
    ASSERT_EQ(session.CloseFileUser(file), 0);
    ASSERT_EQ(watchful.OpenFileUser(file, engine.GetPath()), 0);
    alias = file->GetTableAliasCatalog().GetFirstTableAliasKey(orders);
    requests = DBRequestSet::Create(*file, alias);
  }
  DBError Ask(DBRequestCursor& request, DBTransaction& transaction, char16_t const* name,
              unistring const& criterion) {
    DBField const field = FieldOf(DBRecordCursor(*file, orders), name);
    DBData value;
    static_cast<void>(value.SetAsText(criterion, file->GetLocale(), field.GetDataType()));
    return request.PutData(transaction, value, DBFieldSpec(alias, field.GetKey()), field);
  }
  std::string Criterion(DBRequestCursor const& request, char16_t const* name) {
    DBField const field = FieldOf(DBRecordCursor(*file, orders), name);
    DBData value;
    DBError const error = request.GetData(value, DBFieldSpec(alias, field.GetKey()), field);
    return error == 0 ? value.GetAsText().AsUnistring().ToUTF8() : "#" + std::to_string(error.GetCode());
  }
  std::string Find() {
    auto const found = DBResultSet::Create(*file, alias);
    DBFind find(*file, alias);
    Task task(137, Task::kCancellable, 0, 0);
    DBError error = find.Parse(requests);
    if (error == 0) error = find.Find(found, task);
    std::ostringstream text;
    text << found->GetRowIdList();
    return error == 0 ? text.str() : "#" + std::to_string(error.GetCode());
  }
  std::string Told() { return static_cast<WatchfulUser&>(*file).Take(); }

  WatchfulSession watchful;
  HBSerialKey<5> alias;
  std::shared_ptr<DBRequestSet> requests;
};

TEST_F(DBRequestSetTest, CursorsGoFromSetToSet) {
  DBTransaction transaction;
  DBRequestCursor request(requests);
  ASSERT_EQ(request.Create(transaction), 0);
  ASSERT_EQ(Ask(request, transaction, u"Customer", u"Ann"), 0);
  DBRequestCursor other;
  EXPECT_FALSE(other.GetNext());
  other.SetRequestSet(DBRequestSet::Create(*file, alias));
  EXPECT_FALSE(other.GetNext());
  other = request;
  EXPECT_EQ(Criterion(other, u"Customer"), "Ann");
}

TEST_F(DBRequestSetTest, TellAMissingFieldFromAWrongCriterion) {
  DBTransaction transaction;
  DBRequestCursor request(requests);
  ASSERT_EQ(request.Create(transaction), 0);
  EXPECT_EQ(Ask(request, transaction, u"Custumer", u"Ann"), 102);
  EXPECT_EQ(Ask(request, transaction, u"Day", u"Ann"), 500);
}

TEST_F(DBRequestSetTest, BeginWithARecordOrARequest) {
  DBTransaction transaction;
  DBRequestCursor request(requests);
  ASSERT_EQ(
      request.Create(transaction, std::make_unique<DBRecordCursor>(*file, alias, HBSerialKey<9>(1)).get()),
      0);
  EXPECT_EQ(Criterion(request, u"Customer"), "Ann");
  EXPECT_EQ(Criterion(request, u"Price"), "7.5");
  EXPECT_EQ(Find(), "1");
  DBRequestCursor copy(requests);
  ASSERT_EQ(copy.Create(transaction, &request), 0);
  ASSERT_EQ(Ask(copy, transaction, u"Customer", u"Bob"), 0);
  EXPECT_EQ(Criterion(copy, u"Price"), "7.5");
  EXPECT_EQ(Criterion(request, u"Customer"), "Ann");
  EXPECT_EQ(copy.Create(transaction, std::make_unique<DBRecordCursor>(*file, alias, HBSerialKey<9>(9)).get()),
            101);
}

TEST_F(DBRequestSetTest, TellOfEveryChange) {
  {
    DBTransaction transaction;
    DBRequestCursor request(requests);
    ASSERT_EQ(request.Create(transaction), 0);
    ASSERT_EQ(Ask(request, transaction, u"Customer", u"Ann"), 0);
    ASSERT_EQ(request.SetOmitState(transaction, true), 0);
    EXPECT_EQ(Told(), "+1 1:Customer +");
    ASSERT_EQ(transaction.Commit(), 0);
    EXPECT_EQ(Find(), "2");
    ASSERT_EQ(request.Create(transaction), 0);
    ASSERT_EQ(request.DeleteAll(transaction), 0);
    EXPECT_EQ(Told(), "+2 -");
    EXPECT_EQ(Find(), "#400");
  }
  EXPECT_EQ(Told(), "+2 +1 -2");
  EXPECT_EQ(Find(), "2");
}

// The requests of the next find have the same numbers.
TEST_F(DBRequestSetTest, WhatIsGivenUpAfterAFindLeavesTheNextOneAlone) {
  auto const begin = [&](DBTransaction& transaction, char16_t const* customer) {
    requests->ClearSet();
    DBRequestCursor request(requests);
    EXPECT_EQ(request.Create(transaction), 0);
    EXPECT_EQ(Ask(request, transaction, u"Customer", customer), 0);
    return request;
  };
  DBTransaction former;
  for (bool const isNew : {true, false}) {
    DBTransaction first;
    DBRequestCursor request = begin(isNew ? former : first, u"Ann");
    ASSERT_EQ(first.Commit(), 0);
    if (!isNew) {
      ASSERT_EQ(Ask(request, former, u"Customer", u"Cid"), 0);
    }
    DBTransaction next;
    request = begin(next, u"Bob");
    ASSERT_EQ(next.Commit(), 0);
    former.Abort();
    EXPECT_EQ(Criterion(request, u"Customer"), "Bob");
    EXPECT_EQ(Find(), "2");
  }
}

// He hears of them once more when their transaction goes.
TEST_F(DBRequestSetTest, NothingThatSomebodyThrowsWhoHearsOfAChangePasses) {
  static_cast<WatchfulUser&>(*file).throws = true;
  {
    DBTransaction transaction;
    DBRequestCursor request(requests);
    EXPECT_EQ(request.Create(transaction), 0);
  }
  EXPECT_EQ(requests->GetRowCount(), 0);
}

TEST_F(DBRequestSetTest, ExpandVariables) {
  DBData value;
  static_cast<void>(value.SetAsText(u"Ann", file->GetLocale()));
  file->GetScopedVars().SetVariableValue(u"$who", value, true);
  static_cast<void>(value.SetAsText(u"soon", file->GetLocale()));
  file->GetGlobalVars().SetVariableValue(u"$$day", value, true);
  DBTransaction transaction;
  DBRequestCursor request(requests);
  ASSERT_EQ(request.Create(transaction), 0);
  ASSERT_EQ(Ask(request, transaction, u"Customer", u"=$who"), 0);
  ASSERT_EQ(Ask(request, transaction, u"Quantity", u"3"), 0);
  ASSERT_EQ(requests->ExpandVariables(transaction), 0);
  EXPECT_EQ(Criterion(request, u"Customer"), "=Ann");
  EXPECT_EQ(Criterion(request, u"Quantity"), "3");
  EXPECT_EQ(Find(), "1");
  // What is no date is stored, and the find refuses it.
  ASSERT_EQ(Ask(request, transaction, u"Customer", u"$$day"), 0);
  ASSERT_EQ(requests->ExpandVariables(transaction), 0);
  EXPECT_EQ(Criterion(request, u"Customer"), "soon");
  // A number as it comes from a program on a German machine.
  value.SetLocale(Locale(Locale::kGerman));
  value.SetAsNumber(FixPt(7.5));
  file->GetGlobalVars().SetVariableValue(u"$$price", value, true);
  ASSERT_EQ(Ask(request, transaction, u"Customer", u""), 0);
  ASSERT_EQ(Ask(request, transaction, u"Price", u"$$price"), 0);
  ASSERT_EQ(requests->ExpandVariables(transaction), 0);
  EXPECT_EQ(Criterion(request, u"Price"), "7.5");
  EXPECT_EQ(Find(), "1");
  ASSERT_EQ(Ask(request, transaction, u"Price", u"$$price...$$price"), 0);
  ASSERT_EQ(requests->ExpandVariables(transaction), 0);
  EXPECT_EQ(Criterion(request, u"Price"), "7.5...7.5");
  EXPECT_EQ(Find(), "1");
  // Texts become what their field holds.
  ASSERT_EQ(value.SetAsText(u"7,5", Locale::kGerman), 0);
  file->GetGlobalVars().SetVariableValue(u"$$price", value, true);
  ASSERT_EQ(Ask(request, transaction, u"Price", u"$$price"), 0);
  ASSERT_EQ(Ask(request, transaction, u"Customer", u"$$price"), 0);
  ASSERT_EQ(requests->ExpandVariables(transaction), 0);
  EXPECT_EQ(Criterion(request, u"Price"), "7.5");
  EXPECT_EQ(Criterion(request, u"Customer"), "7,5");
}

// On a German machine, say, where a program's own numbers and dates are written otherwise than the file's texts.
TEST_F(DBRequestSetTest, NumbersAndDatesOfProgramsLookForTheTextsThatTheyWouldBe) {
  DBTransaction transaction;
  DBRequestCursor request(requests);
  ASSERT_EQ(request.Create(transaction), 0);
  DBField const customer = FieldOf(DBRecordCursor(*file, orders), u"Customer");
  DBData number, date;
  number.SetAsNumber(FixPt(7.5));
  date.SetAsDate(DateTime(u"2024-12-31", Locale::kExact));
  for (auto const& [value, text] : {std::pair(&number, "7.5"), {&date, "12/31/2024"}}) {
    value->SetLocale(Locale::kGerman);
    EXPECT_EQ(request.PutData(transaction, *value, DBFieldSpec(alias, customer.GetKey()), customer), 0);
    EXPECT_EQ(Criterion(request, u"Customer"), text);
  }
}

TEST_F(DBRequestSetTest, RunnersAnswerCatalogs) {
  DBQueryProgramRunner runner(*file);
  HBPosition root(file->GetMainFile(), KNull);
  HBKey<15> catalog(HBKey<2>(0x70)), name(HBKey<2>(0x71));
  HBKey<20> counts(catalog), member(catalog);
  counts.Append(KIndex);
  member.Append(KItems, HBSerialKey<5>(7));
  HBKey<9> key = KNull;
  HBSerialKey<9> count;
  bool done = false;
  for (std::uint64_t const expected : {1, 2}) {
    key = KNull;
    EXPECT_EQ(runner.GenerateMemberKey(catalog, key, count, done), 0);
    EXPECT_TRUE(done);
    EXPECT_EQ(HBSerialKey<9>(key).GetValue(), expected);
    EXPECT_EQ(count.GetValue(), expected);
  }
  key = HBSerialKey<5>(7);
  EXPECT_EQ(runner.GenerateMemberKey(catalog, key, count, done), 0);
  EXPECT_FALSE(runner.NodeExists(member));

  // What the source has is stored, and the rest goes.
  HBTempPosition source(file->GetTempFile()), keys(file->GetTempFile());
  HBPosition(source, HBSerialKey<5>(7)).Put(KName, unistring(u"seven"));
  root.PutNode(name);
  for (std::uint64_t const one : {7, 8}) keys.PutNode(HBSerialKey<5>(one));
  HBPosition items;
  HBKey<20> path(catalog);
  path.Append(KItems);
  items.SetAnchor(root, path);
  items.PutNode(HBSerialKey<5>(8));
  items.PutNode(HBSerialKey<5>(9));
  EXPECT_TRUE(runner.UploadMultiple(catalog, keys, source));
  EXPECT_TRUE(runner.NodeExists(member));
  EXPECT_FALSE(items.NodeExists(HBSerialKey<5>(8)));
  EXPECT_TRUE(items.NodeExists(HBSerialKey<5>(9)));
  EXPECT_EQ(runner.GenerateMemberKey(catalog, key, count, done), -1);
  EXPECT_FALSE(done);

  HBSerialKey<9> serial;
  EXPECT_TRUE(runner.MemberExists(name, serial, member));
  root.Delete(name);
  EXPECT_TRUE(runner.MemberExists(name, serial, member));
  root.Put(name, HBSerialKey<5>(7));
  EXPECT_TRUE(runner.MemberExists(name, serial, KNull));
  EXPECT_EQ(serial.GetValue(), 7u);
}

TEST_F(DBRequestSetTest, FindersCanBeShown) {
  std::string lines;
  gDebugger.SetOutput([&](std::string_view line) { (lines += line) += "\n"; });
  DBField const field = FieldOf(DBRecordCursor(*file, orders), u"Price");
  DBFinder finder(DBFieldSpec(alias, field.GetKey()), DBFinder::kIndexRange);
  finder.SetOptions(DBFinder::kIsOptional | 0x10);
  finder.ShowFinder(nullptr);
  EXPECT_EQ(lines, "");
  gDebugger.SetBit(24, true);
  finder.ShowFinder(std::make_unique<DBTable>(file->GetTableCatalog(), orders).get());
  DBQueryProgramRunner runner(*file);
  runner.SetRemoteConnection(file.get());
  HBPosition instruction;
  HBSerialKey<5> number;
  runner.GetProgram().CreateNextInstruction(DBQueryProgram::kNodeExistsOp, instruction, number);
  instruction.PutSwapped(KFileId, file->GetSerialNumber());
  instruction.Put(KTableKey, orders);
  DBQueryProgram::ShowProgram(runner.GetProgram().GetRoot(), nullptr, false);
  gDebugger.SetBit(24, false);
  gDebugger.SetOutput(nullptr);
  for (char const* const expected :
       {"  DBFinder Scope: kFindValue, Kind: kIndexRange\n",
        "    Field: \"Orders::Price\", Begin Key: ", "    Options: kIsOptional Unknown\n",
        "  Table Key: ", " Name: \"Orders\"\n", "  KOpcode: 41 Operation: kNodeExistsOp\n"})
    EXPECT_NE(lines.find(expected), std::string::npos) << expected << lines;
}

}  // namespace
}  // namespace Velmar
