/*
 * Checks that a host keeps back what the privileges of a guest hide, while what is calculated from
 * it still comes out right. The fixture opens the shop for Eve twice, as remote over the network
 * and as local by its path, and many tests compare what the two show once Follow has brought the
 * news. Others ask the host for nodes directly and search them for "hidden" and "secret", the
 * words that mark what must not come. HostWork::sIsWanted chooses whether queries run at the host
 * or in the guest's copy, which the logins of a process share.
 */
#include <functional>
#include <set>

#include "../files/SessionWith.h"
#include "../find/RelatedTables.h"
#include "../support/WaitFor.h"
#include "DBExpressionEnv.h"
#include "DBIndexTree.h"
#include "DBQueryProgram.h"
#include "DBSessionInfo.h"
#include "DBValueList.h"
#include "DBVarMap.h"
#include "Desk.h"
#include "HBSupplier.h"
#include "NetHostSession.h"
#include "RCPerformScriptOnHost.h"
#include "VQL.h"
#include "support/File.h"
#include "vaultine/find/HostWork.h"
#include "vaultine/index/DBIndexEntries.h"
#include "vaultine/remote/DBRemoteQueryProgram.h"
#include "vaultine/remote/GuestIndex.h"
#include "vaultine/remote/KeptBack.h"
#include "vaultine/remote/NeededFields.h"
#include "vaultine/remote/RCCompareModCounts.h"
#include "vaultine/remote/RCDownload.h"
#include "vaultine/remote/RCLogin.h"
#include "vaultine/remote/RCSchemaCalls.h"
#include "vaultine/schema/RCSerialize.h"
#include "vaultine/storage/HPage.h"
#include "vaultine/valuelists/DBFieldValues.h"

namespace Velmar {
namespace {

// Eve sees the orders of her own customers, and neither what they cost nor what others have noted about them. What she gets is
// calculated of that all the same.
class KeptBackTest : public Shared<RelatedTables> {
protected:
  static constexpr char16_t const* kFields[] = {u"Number", u"Customer", u"Quantity", u"Price",
                                                u"Total",  u"Cost",     u"Margin",   u"Profit",
                                                u"Memo",   u"Secret",   u"Hint",     u"Code"};

  // The whole scheme rests on two words. Memos of Eve's orders begin with "open" and those of
  // Max's with "hidden", and the fields she has no access to hold "secret", so that a search in
  // raw nodes tells at once whether something came that should not.
  void SetUp() override {
    Shared::SetUp();
    AddFields({{u"Cost", kDataNumber},
               {u"Margin", kDataNumber, DBField::kUnstored, 0, u"Price - Cost"},
               {u"Profit", kDataNumber, 0, 0, u"Quantity * ( Price - Cost )"},
               {u"Memo", kDataText},
               {u"Secret", kDataText},
               {u"Hint", kDataText, DBField::kGlobal},
               {u"Code", kDataText, 0, DBField::kUnique}});
    for (int i = 0; i < 40; ++i) {
      std::string const number = std::to_string(i);
      bool const isHers = i % 2 == 0;
      AddOrder(isHers ? u"Eve" : u"Max", unistring::FromASCII(number), u"9");
      // Two orders are there already, so number i becomes row 3 + i. Row 3 is Eve's with "open0",
      // "secret0" and a cost of 0; row 4 is Max's with "hidden1" and a cost of 1; row 7 is Eve's
      // again, with i = 4 and a cost of 4.
      EXPECT_EQ(Change(*file, 3 + static_cast<std::uint64_t>(i),
                       {{u"Cost", unistring::FromASCII(std::to_string(i % 7))},
                        {u"Memo", unistring::FromASCII((isHers ? "open" : "hidden") + number)},
                        {u"Secret", unistring::FromASCII("secret" + number)},
                        {u"Code", unistring::FromASCII("code" + number)}}),
                0);
    }
    EXPECT_EQ(Change(*file, 1, {{u"Hint", u"secrethint"}}), 0);
    DBPrivileges set(*file, KUnknown);
    ASSERT_EQ(set.Create(), 0);
    ASSERT_EQ(set.SetName(u"Clerks"), 0);
    clerks = set.GetKey();
    DBAccess access;
    access.SetDefaultFieldAccess(DBAccessLevel::kReadWrite);
    for (auto const selector : {DBAccess::kEdit, DBAccess::kCreate})
      access.SetRowAccessLevel(selector, DBAccess::kAllRows);
    // Editing and creating are allowed for all rows, and only viewing is limited. So Eve can make
    // an order, or hand one on, that she may not see afterwards.
    access.SetRowAccessLevel(DBAccess::kView, DBAccess::kLimitedRows);
    set.SetTableAccess(orders, access);
    SetRule(set, u"Customer = Get ( AccountName )");
    // These are closed to her even in her own orders. Margin and Profit stay open although they
    // are calculated from Cost, so the host or the copy must have a way to work them out.
    for (char16_t const* const field : {u"Cost", u"Secret", u"Hint", u"Code"})
      set.SetFieldAccess(orders, KeyOf(field), DBAccessLevel::kNone);
    ASSERT_EQ(set.Commit(), 0);
    AddGuest(u"Eve", u"pear", clerks);
    AddGuest(u"Max", u"plum", clerks);
    ASSERT_EQ(eve.OpenFileUser(remote, path), 0);
    ASSERT_EQ(eve.OpenFileUser(local, engine.GetPath()), 0);
  }
  // Gives the shop another name, and opens it by that for everybody.
  void Rename(std::string const& name) {
    // The file can be renamed only when nobody has it open, so Eve's two users go first and that
    // of the owner last.
    for (std::shared_ptr<DBFileUser>* const user : {&remote, &local}) ASSERT_EQ(eve.CloseFileUser(*user), 0);
    ASSERT_EQ(file->SetShareable(false), 0);
    ASSERT_EQ(session.CloseFileUser(file), 0);
    UniversalPath const place = engine.GetPath(name + ".jkd12");
    ASSERT_EQ(File(engine.GetPath()).Rename(place), 0);
    ASSERT_EQ(session.OpenFileUser(file, place), 0);
    ASSERT_EQ(file->SetShareable(true), 0);
    // Guests name the shop without its extension. A name such as "Shop 1.2" has a dot of its own,
    // which must not be taken for the beginning of one.
    path.SetName(unistring::FromUTF8(name));
    ASSERT_EQ(eve.OpenFileUser(remote, path), 0);
    ASSERT_EQ(eve.OpenFileUser(local, place), 0);
  }
  // Another file, with Eve as a clerk who sees all there. Answers where guests find it.
  UniversalPath ShareDesk(DBFileUser& desk) {
    AddAccount(desk, u"Eve", u"pear", DBPrivileges::KDataEntry());
    LetGuestsIn(desk);
    EXPECT_EQ(desk.SetShareable(true), 0);
    UniversalPath hosted;
    // The name is fixed, so the file that is passed in has to be called Desk.
    MakePathFromNetAddress(hosted, address, u"Desk");
    return hosted;
  }
  // The flag belongs to the process. It is set again here and not at the end of a test, because a
  // failed ASSERT leaves the test early.
  ~KeptBackTest() override { HostWork::sIsWanted = true; }

  // The cursor stays at the new record after the commit, so that callers can read what is left to
  // see of it. A failed ASSERT leaves only this function, which is why they wrap it in
  // ASSERT_NO_FATAL_FAILURE.
  void Make(DBRecordCursor& order, unistring const& customer, unistring const& memo) {
    DBTransaction transaction;
    ASSERT_EQ(order.Create(transaction), 0);
    ASSERT_EQ(Put(order, transaction, u"Customer", customer), 0);
    ASSERT_EQ(Put(order, transaction, u"Memo", memo), 0);
    ASSERT_EQ(transaction.Commit(), 0);
  }

  // The rule is only set here, and the caller has to commit the privileges. The formula gets an
  // occurrence of the orders as its context, so that it can name fields such as Customer without a
  // table.
  void SetRule(DBPrivileges& set, char16_t const* formula) {
    ASSERT_EQ(set.SetCalculation(orders, DBAccess::kView,
                                 file->GetTableAliasCatalog().GetFirstTableAliasKey(orders),
                                 Text(unistring(formula)), Locale()),
              0);
  }
  void EditSet(std::function<void(DBPrivileges&)> const& edit) {
    DBPrivileges set(*file, clerks);
    ASSERT_EQ(set.Open(), 0);
    edit(set);
    ASSERT_EQ(set.Commit(), 0);
    Follow();
  }
  // The news of the host has to be taken in first, and then the session works on it. Before both
  // are done, the remote user may still show the state from before a change.
  void Follow() {
    remote->GetHost()->TakeNews();
    eve.ProcessNotifications();
  }
  // Asks by the owner's file, so that it also finds fields that are hidden from Eve.
  HBSerialKey<5> KeyOf(char16_t const* field) const {
    return HBSerialKey<5>(FieldOf(DBRecordCursor(*file, orders), field).GetKey());
  }
  using Values = std::vector<std::pair<char16_t const*, unistring>>;
  DBError Change(DBFileUser& by, std::uint64_t row, Values const& values) const {
    DBTransaction transaction;
    DBRecordCursor order(by, orders, HBSerialKey<9>(row));
    for (auto const& [field, text] : values) {
      // The first value that is refused ends it, and the transaction goes without a commit, so
      // either all values are stored or none.
      if (DBError const error = Put(order, transaction, field, text); error != 0) return error;
    }
    return transaction.Commit();
  }
  // All that somebody sees of the orders.
  std::vector<std::string> Look(DBFileUser& by) const {
    std::vector<std::string> seen;
    DBRecordCursor order(by, orders);
    // Records that she may not read are among these. Their values come as "#" with the code of the
    // error, for example "#200", so the comparison also covers how something is refused.
    while (order.GetNext()) {
      std::string line;
      for (char16_t const* const field : kFields) line += Get(order, field) + " ";
      seen.push_back(line);
    }
    return seen;
  }
  static std::string Ask(std::shared_ptr<DBFileUser> const& by, char16_t const* statement) {
    DBExpressionEnv const env(by.get(), KUnknown);
    DBData answer;
    DBError const error =
        VQL::ExecuteFileSQLTextResult(&env, Text(unistring(statement)), Text(), {}, answer, u',', u';');
    // Code and text are joined by a space: "0 code9" is an answer, and what begins with "202 " a
    // refusal. Two users who are refused alike count as equal.
    return std::to_string(error.GetCode()) + " " + answer.GetAsText().AsUnistring().ToUTF8();
  }
  // The questions include some for hidden values, such as the memo "hidden1" or a Margin of 5. The
  // number of orders found, or a sum, must not differ between the guest and the host, whichever of
  // them does the work.
  void ExpectSame(char const* when) {
    Follow();
    EXPECT_EQ(Look(*remote), Look(*local)) << when;
    for (char16_t const* const statement :
         {u"SELECT COUNT(*), SUM(Profit), SUM(Margin), MAX(Memo) FROM Orders",
          u"SELECT Number FROM Orders WHERE Memo LIKE '%1%' ORDER BY Memo", u"SELECT Secret FROM Orders",
          u"SELECT Number FROM Orders WHERE Memo = 'hidden1'", u"SELECT Number FROM Orders WHERE Margin = 5"})
      EXPECT_EQ(Ask(remote, statement), Ask(local, statement)) << when << unistring(statement).ToUTF8();
  }
  // The nodes of the table that her process has.
  std::string Dump() const {
    HBSupplier::OnlyLooking const looking;
    std::string nodes;
    // Reads the nodes and not the records, since a cursor would refuse hidden values and so
    // conceal that they had come. The limit of 67,108,864 bytes is far above what the tests store.
    HBPosition(remote->GetMainFile(), KNull).ReadTree(orders, nodes, 64 << 20);
    return nodes;
  }
  template <class Call>
  Call Make() const {
    return Call(RCConnectionPtr(remote->GetHost()->GetConnection()), eve.GetSessionID(),
                remote->GetHost()->GetFileId());
  }
  // The nodes are left in got, for those who need more than the text.
  std::string Download(HBAbstractKey const& place, HBTempPosition& got) const {
    HBPosition::NodeState state = HBPosition::kNoNode;
    std::string tree;
    EXPECT_EQ(Make<RCDownloadFromHost>().Call(place, got, place, state), 0);
    got.ReadTree(place, tree, 64 << 20);
    return tree;
  }

  HBSerialKey<7> clerks;
  DBSession eve{DBAuthenticationInfo(u"Eve", u"pear")};
  std::shared_ptr<DBFileUser> remote;
  std::shared_ptr<DBFileUser> local;
};

bool Has(std::string const& nodes, char const* text) { return nodes.find(text) != std::string::npos; }

TEST_F(KeptBackTest, WhatIsHiddenNeverComes) {
  // The round in the copy comes last: there the questions are answered from what the host has
  // sent, and that is what is searched afterwards.
  for (bool const asksHost : {true, false}) {
    HostWork::sIsWanted = asksHost;
    ExpectSame(asksHost ? "at the host: " : "in the copy: ");
  }
  std::string const copy = Dump();
  // Without this the two checks below would also pass for an empty copy, or for one that holds
  // text in a form that the search doesn't find.
  EXPECT_TRUE(Has(copy, "open2"));
  EXPECT_FALSE(Has(copy, "hidden"));
  EXPECT_FALSE(Has(copy, "secret"));

  HBKey<30> const ofTable(orders);
  // Puts together the path of a node below the orders: place(KItems, HBSerialKey<9>(4),
  // KeyOf(u"Memo")) is the memo of row 4, one of Max's.
  auto const place = [&](auto const&... parts) {
    HBKey<30> path(orders);
    (path.Append(parts), ...);
    return path;
  };
  // The same values can be asked for at several depths: by the value, its record, all the records
  // or the whole table. Each has to be filtered, not only those that her own process would ask
  // for.
  for (HBKey<30> const& wanted :
       {place(KItems), place(KItems, HBSerialKey<9>(3)), place(KItems, HBSerialKey<9>(4)),
        place(KItems, HBSerialKey<9>(4), KeyOf(u"Memo")), place(KItems, HBSerialKey<9>(3), KeyOf(u"Secret")),
        place(KGlobal), place(KGlobal, KeyOf(u"Hint")), place(KStatistics), place(KIndex), ofTable}) {
    HBTempPosition got;
    std::string tree = Download(wanted, got);
    // Over the same line, by a session that hasn't logged in.
    HBTempPosition other;
    HBPosition::NodeState state = HBPosition::kNoNode;
    // The number of the session is one that nobody has. The result isn't looked at, because a
    // refusal and an empty answer are equally good; what counts is that nothing came along.
    static_cast<void>(RCDownloadWithLock(RCConnectionPtr(remote->GetHost()->GetConnection()),
                                         eve.GetSessionID() + 1000, remote->GetHost()->GetFileId())
                          .Call(wanted, other, wanted, state));
    other.ReadTree(wanted, tree, 64 << 20);
    EXPECT_FALSE(Has(tree, "hidden") || Has(tree, "secret")) << wanted.KeyToText().ToUTF8();
  }
  // Nor with the answer to another question.
  HBTempPosition root;
  // A query can have a list of records that it wants together with the answer. The instruction
  // tells below which key that list is, the rows 3 and 4 are named there, and the host puts their
  // contents in the same place. Only row 3 may come with any.
  DBProgramPosition program;
  program.SetRootPosition(root, KIndex);
  HBKey<15> answer;
  program.GetNextDownloadDataKey(answer);
  HBPosition instruction =
      program.AddInstruction(DBQueryProgram::kQueryVersionOp, *remote, orders, KNull, KNull);
  instruction.PutSwapped(KSrc, std::uint16_t{70});
  instruction.Put(KFirstRecords, answer);
  HBPosition named;
  named.SetAnchor(program.GetRoot(), answer);
  for (std::uint64_t const row : {3, 4}) named.Put(HBSerialKey<9>(row), nullptr, 0);
  EXPECT_EQ(DBRemoteQueryProgram(*remote).Call(program.GetRoot()), 0);
  std::string along;
  program.GetRoot().ReadTree(answer, along, 64 << 20);
  // Shows that the host did send records along, so that the absence of the others means something.
  EXPECT_TRUE(Has(along, "open0"));
  EXPECT_FALSE(Has(along, "hidden") || Has(along, "secret"));

  // The same whether values are many or long, and come in one piece or several.
  for (std::size_t const length : {0, 400'000, 1'200'000}) {
    unistring const more(length, u'x');
    ASSERT_EQ(Change(*file, 4, {{u"Memo", u"hidden" + more}}), 0);
    ASSERT_EQ(Change(*file, 3, {{u"Secret", u"secret" + more}, {u"Memo", u"open" + more}}), 0);
    std::string wanted;
    for (std::uint64_t const row : {3, 4})
      HNode::AppendTo(wanted, HSubKey(HBSerialKey<9>(row).GetKeyString() + 1), {});
    HBLooseNodes got;
    auto call = Make<RCDownloadList>();
    EXPECT_EQ(call.Call(place(KItems), wanted, got), 9) << length;
    EXPECT_EQ(call.GetEdits(), file->GetMainFile()->GetSchemaVersion());
    // What comes is either text already or, with a place, nodes that are still to be read. Both
    // end up in the same string, so that the checks below cover either way.
    if (got.place) {
      for (std::uint64_t const row : {3, 4}) got.place->ReadTree(HBSerialKey<9>(row), got.trees, 64 << 20);
    }
    EXPECT_TRUE(Has(got.trees, "open"));
    EXPECT_FALSE(Has(got.trees, "hidden") || Has(got.trees, "secret")) << length;
  }
}

// Whoever changes orders needs that by which others are found for what is stored with them, and for nothing else.
TEST_F(KeptBackTest, GlobalCalculationsBringNoHiddenTables) {
  Table staff;
  {
    DBSchema schema(*file);
    ASSERT_EQ(schema.Open(), 0);
    staff = AddTable(schema, u"Staff", {{u"Name", kDataText}, {u"Pay", kDataText}});
    AddFields(schema, {{u"Boss", kDataText, DBField::kGlobal}});
    // Boss and Most are global and so aren't stored with an order. When Eve changes an order,
    // nothing of the staff is needed for it, and the host has no reason to send her a table that
    // is closed to her.
    Relate(schema, {orders, schema.GetTableAliasCatalog().GetFirstTableAliasKey(orders)}, staff,
           {{u"Boss", u"Name"}});
    AddFields(schema, {{u"Most", kDataText, DBField::kGlobal, 0, u"Staff::Pay"}});
    ASSERT_EQ(schema.Commit(), 0);
  }
  EditSet([&](DBPrivileges& set) { set.SetTableAccess(staff.base, DBAccess()); });
  DBTransaction transaction;
  DBRecordCursor boss(*file, staff.base);
  ASSERT_EQ(boss.Create(transaction), 0);
  ASSERT_EQ(PutIn(staff, boss, transaction, {{u"Name", u"secret"}, {u"Pay", u"9"}}), 0);
  ASSERT_EQ(transaction.Commit(), 0);
  HBKey<30> records(staff.base);
  records.Append(KItems, HBSerialKey<9>(1));
  HBTempPosition got;
  EXPECT_FALSE(Has(Download(records, got), "secret"));
}

// She is there twice, and the rule shows neither of her the order that one has just made.
TEST_F(KeptBackTest, WhatSomebodyHasMadeIsWhole) {
  DBSession again{DBAuthenticationInfo(u"Eve", u"pear")};
  std::shared_ptr<DBFileUser> second;
  ASSERT_EQ(again.OpenFileUser(second, path), 0);
  DBRecordCursor order(*second, orders);
  // The customer is Max, so the rule is false for Eve as soon as this is stored. The memo is read
  // after the commit, and only the session that has made the record may still get it.
  ASSERT_NO_FATAL_FAILURE(Make(order, u"Max", u"mine"));
  EXPECT_EQ(Get(order, u"Memo"), "mine");
}

// Whoever logs out while the host looks for what he has asked for is nobody any more.
TEST_F(KeptBackTest, NothingIsForWhoHasLoggedOut) {
  std::int32_t const number = file->GetSerialNumber();
  auto const guest = DBSession::GetNetHostSession(false)->GetIndex().GetGuests(number).front();
  // Made while Eve is logged in, and used after she has gone: so it stands for a request that the
  // host had begun with before the logout.
  RCDownloadFromHost const asked(RCConnectionPtr(&guest->GetConnection()), eve.GetSessionID(), number);
  RCLogout::Call(RCConnectionPtr(remote->GetHost()->GetConnection()), eve.GetSessionID(), number);
  HBKey<30> records(orders);
  records.Append(KItems);
  HBPosition stored;
  ASSERT_TRUE(stored.GetAnchor(file->GetMainFile(), records));
  std::string nodes;
  // Builds by hand the list of nodes that the host would send, with row 4 in it. That "hidden" is
  // found in it proves that there is something to take out.
  HNode::OpenList(nodes, HSubKey(HBSerialKey<9>(4).GetKeyString() + 1));
  ASSERT_TRUE(stored.ReadTree(HBSerialKey<9>(4), nodes, SIZE_MAX));
  HNode::CloseList(nodes);
  ASSERT_TRUE(Has(nodes, "hidden"));

  KeptBack kept(asked, records);
  // With nobody logged in everything is to be kept back. To have nothing to keep back would mean
  // that the nodes pass as they are.
  EXPECT_FALSE(kept.IsNothing());
  // There are two ways to send nodes, as text and as a tree, and each is filtered by its own
  // function. For nobody, the text ends up empty and the record is gone from the tree.
  kept.TakeFrom(nodes);
  EXPECT_EQ(nodes, "");
  HBTempPosition copy;
  copy.CopyFrom(stored, HBSerialKey<9>(4), 0, nullptr);
  kept.TakeFrom(copy, HBSerialKey<9>(4));
  EXPECT_FALSE(copy.NodeExists(HBSerialKey<9>(4)));
  EXPECT_TRUE(kept.HasTaken());
  kept.Note();
}

// An index has the values of all records.
TEST_F(KeptBackTest, IndexesComeWithoutWhatIsHidden) {
  auto const getRows = [&](char16_t const* name) {
    DBField field = FieldOf(DBRecordCursor(*file, orders), name);
    HBPosition list;
    // Opened in the shop itself first, so that there is an index to be asked for. Afterwards list
    // is moved to the nodes that were downloaded.
    EXPECT_EQ(DBIndexTree::Open(list, field, DBIndexTree::kByValue), 0);
    HBKey<30> place(orders);
    place.Append(KIndex, field.GetKey());
    HBTempPosition got;
    Download(place, got);
    place.Append(HBKey<2>(int{DBIndexTree::kByValue}));
    std::vector<std::uint64_t> rows;
    // An index that came without any values has no such place, and counts as one without rows.
    // That is the case for Secret.
    if (!list.GetAnchor(HBPosition(got), place)) return rows;
    for (DBIndexEntries entries(list); entries.Next();) entries.AppendRowsTo(rows);
    // The entries come in the order of their values, where "open10" stands before "open2". Sorted
    // by row they can be compared with what the cursor finds.
    std::sort(rows.begin(), rows.end());
    return rows;
  };
  std::vector<std::uint64_t> hers;
  DBRecordCursor order(*local, orders);
  while (order.GetNext()) {
    // The cursor also stops at records she can't read. Half of the 40 orders are hers, and the two
    // older ones are not.
    if (order.IsReadable()) hers.push_back(order.GetRowKey().GetValue());
  }
  ASSERT_EQ(hers.size(), 20u);
  EXPECT_EQ(getRows(u"Memo"), hers);
  EXPECT_EQ(getRows(u"Secret"), std::vector<std::uint64_t>());
  // Code is hidden like Secret, but has to be unique. Its index comes whole, because her process
  // could otherwise not notice that a code is taken by an order she doesn't see.
  EXPECT_EQ(getRows(u"Code").size(), 40u) << "what she enters there must be the only one";

  // Neither does a comparison tell whether there are values.
  std::vector<std::string> answers;
  // Row 4 is Max's. It has a memo, and nothing was entered as its day, yet the host has to answer
  // the same for both, or she could find out which of his fields are filled.
  for (char16_t const* const field : {u"Memo", u"Day"}) {
    HBTempPosition asked;
    HBTempPosition different;
    HBKey<40> value(orders);
    value.Append(KItems, HBSerialKey<9>(4));
    value.Append(KeyOf(field));
    asked.Put(value, nullptr, 0);
    EXPECT_EQ(Make<RCCompareModCounts>().Call(asked, different), 0);
    char answer[2] = {};
    std::uint32_t size = 0;
    // At most one byte is read, and size tells whether there was any. So an answer without content
    // also differs from one with a zero in it.
    different.Get(value, answer, size, 1);
    answers.emplace_back(answer, size);
  }
  EXPECT_EQ(answers[0], answers[1]);
}

TEST_F(KeptBackTest, ChangesLeaveWhatIsNotSeen) {
  std::vector<std::string> const before = Look(*remote);
  // Her copy of the order lacks Secret and Code. When it is written back, the host must keep its
  // own values for them and not take them for emptied. Profit becomes 10 * (9 - 0) = 90.
  ASSERT_EQ(Change(*remote, 3, {{u"Quantity", u"10"}, {u"Memo", u"openly"}}), 0);
  DBRecordCursor const order(*file, orders, HBSerialKey<9>(3));
  EXPECT_EQ(Get(order, u"Secret"), "secret0");
  EXPECT_EQ(Get(order, u"Code"), "code0");
  EXPECT_EQ(Get(order, u"Profit"), "90");
  // This is i = 4, so the new profit is 2 * (9 - 4) = 10. With the hidden cost taken for empty it
  // would be 18.
  ASSERT_EQ(Change(*remote, 7, {{u"Quantity", u"2"}}), 0);
  EXPECT_EQ(Get(DBRecordCursor(*file, orders, HBSerialKey<9>(7)), u"Profit"), "10") << "it costs 4";
  ExpectSame("after changes: ");

  // She finishes what she has created, and hands an order on.
  DBTransaction transaction;
  DBRecordCursor created(*remote, orders);
  ASSERT_EQ(created.Create(transaction), 0);
  ASSERT_EQ(Put(created, transaction, u"Customer", u"Ann"), 0);
  ASSERT_EQ(transaction.Commit(), 0);
  // The rule is false for this order of Ann's, but Eve has just made it and may finish it. An
  // order that she only hands on, as below, is gone for her at once.
  EXPECT_EQ(Get(created, u"Customer"), "Ann");
  ASSERT_EQ(Change(*remote, 5, {{u"Customer", u"Max"}}), 0);
  EXPECT_EQ(Get(DBRecordCursor(*remote, orders, HBSerialKey<9>(5)), u"Memo"), "#200");
  ASSERT_EQ(Change(*file, 5, {{u"Memo", u"hidden"}}), 0);
  // The other way round: row 4 becomes hers when somebody else changes it. The memo she hadn't
  // been sent before has to come now, while that of row 5 stays away although it was changed.
  ASSERT_EQ(Change(*file, 4, {{u"Customer", u"Eve"}}), 0);
  Follow();
  EXPECT_EQ(Get(DBRecordCursor(*remote, orders, HBSerialKey<9>(5)), u"Memo"), "#200");
  EXPECT_EQ(Get(DBRecordCursor(*remote, orders, HBSerialKey<9>(4)), u"Memo"), "hidden1");
}

// Eve enters something there by what she changes, which goes on from what she doesn't see.
TEST_F(KeptBackTest, WhatIsEnteredByItselfKeepsWhatItHad) {
  {
    DBSchema schema(*file);
    ASSERT_EQ(schema.Open(), 0);
    AddFields(schema, {{u"Log", kDataText}});
    DBFieldCatalog& fields = schema.GetFieldCatalog(orders);
    DBField log(fields, fields.GetKeyByName(u"Log"));
    ASSERT_EQ(log.Open(), 0);
    log.SetOptions(DBField::kEnterCalculation | DBField::kReplaceExisting);
    // The field adds the quantity to what it has each time. After 1 from the owner and 2 from Eve
    // it has to be "12"; calculated from her copy, where the field looks empty, it would be "2"
    // and the former value lost.
    ASSERT_EQ(log.SetCalculation(DBField::kEntryFormula, KUnknown, Text(unistring(u"Self & Quantity")),
                                 DBCalcFormula::kAllowSelf),
              0);
    ASSERT_EQ(log.Commit(), 0);
    ASSERT_EQ(schema.Commit(), 0);
  }
  // Closed only after the field is in the file, since its key is needed for that.
  EditSet([&](DBPrivileges& set) { set.SetFieldAccess(orders, KeyOf(u"Log"), DBAccessLevel::kNone); });
  ASSERT_EQ(Change(*file, 3, {{u"Quantity", u"1"}}), 0);
  ASSERT_EQ(Change(*remote, 3, {{u"Quantity", u"2"}}), 0);
  EXPECT_EQ(Get(DBRecordCursor(*file, orders, HBSerialKey<9>(3)), u"Log"), "12");
}

// A host knows nothing of what somebody has created before he lost his connection.
TEST_F(KeptBackTest, NobodySeesHalfARecordAfterAReconnection) {
  HostWork::sIsWanted = false;
  DBTransaction transaction;
  DBRecordCursor created(*remote, orders);
  auto const create = [&](char16_t const* memo) {
    ASSERT_EQ(created.Create(transaction), 0);
    ASSERT_EQ(Put(created, transaction, u"Customer", u"Ann"), 0);
    ASSERT_EQ(Put(created, transaction, u"Memo", memo), 0);
  };
  create(u"stored");
  HBSerialKey<9> const stored = created.GetRowKey();
  ASSERT_EQ(transaction.Commit(), 0);
  // The transaction is used again, so at the loss one record is stored and the other exists in her
  // process alone.
  create(u"new");
  remote->GetMainFile()->GetConnection()->Disconnect();
  ASSERT_EQ(eve.ReconnectFile(*remote), 0);
  EXPECT_EQ(Get(created, u"Memo"), "new");
  // To the new login the stored record is just an order of Ann's, and the rule hides it. The one
  // that isn't committed has never been at the host, so it still reads as she entered it.
  EXPECT_EQ(Get(DBRecordCursor(*remote, orders, stored), u"Memo"), "#200");
  ASSERT_EQ(transaction.RelockRecords(), 0);
  ASSERT_EQ(transaction.Commit(), 0);
  EXPECT_EQ(Get(DBRecordCursor(*file, orders, created.GetRowKey()), u"Memo"), "new");
  // Committed through the new connection, the record is again one that this login has made, and is
  // shown to her.
  EXPECT_EQ(Get(DBRecordCursor(*remote, orders, created.GetRowKey()), u"Memo"), "new");
}

// He will refuse it, and takes what else she has entered. So when somebody has deleted it meanwhile.
TEST_F(KeptBackTest, WhatAHostShowsNoMoreTakesNoOtherChangesAlong) {
  DBTransaction transaction;
  DBRecordCursor created(*remote, orders);
  DBRecordCursor order(*remote, orders, HBSerialKey<9>(3));
  // Two reasons for the same end: with 200 the host hides the record after the reconnection, and
  // with 101 somebody has deleted it.
  for (int const expected : {200, 101}) {
    SCOPED_TRACE(expected);
    unistring const memo = unistring::FromASCII(std::to_string(expected));
    // Made and committed first, so that the host knows the record and the changes below are to one
    // that she could see when she made them.
    ASSERT_EQ(created.Create(transaction), 0);
    ASSERT_EQ(Put(created, transaction, u"Customer", u"Ann"), 0);
    ASSERT_EQ(transaction.Commit(), 0);
    for (DBRecordCursor* const each : {&created, &order})
      ASSERT_EQ(Put(*each, transaction, u"Memo", memo), 0);
    remote->GetMainFile()->GetConnection()->Disconnect();
    DBTransaction deletion;
    DBRecordCursor gone(*file, orders, created.GetRowKey());
    if (expected == 101) {
      // The host may need a moment to notice that the guest has gone, and until then her lock is
      // in the way. So the deletion is tried until it works.
      ASSERT_TRUE(WaitFor([&] { return gone.Delete(deletion) == 0; }));
      ASSERT_EQ(deletion.Commit(), 0);
    }
    ASSERT_EQ(eve.ReconnectFile(*remote), 0);
    // Taking the locks again still succeeds. It is the commit that reports the record, and then
    // nothing of the transaction may have been stored, not even the change to row 3.
    EXPECT_EQ(transaction.RelockRecords(), 0);
    EXPECT_EQ(transaction.Commit(), expected);
    // Once the refused record is out of the transaction, the rest can be committed: her own order
    // gets its memo.
    EXPECT_EQ(transaction.RemoveRow(created), 0);
    EXPECT_EQ(Get(created, u"Memo"), "#" + std::to_string(expected));
    EXPECT_EQ(transaction.Commit(), 0);
    EXPECT_EQ(Get(DBRecordCursor(*file, orders, order.GetRowKey()), u"Memo"), memo.ToUTF8());
  }
}

// Somebody with more rights opens the file in her process. What of her record comes for him alone nobody has changed.
TEST_F(KeptBackTest, WhatOthersMaySeeTakesNobodysRecordsWhenTheHostIsBack) {
  DBTransaction changes;
  DBRecordCursor order(*remote, orders, HBSerialKey<9>(3));
  // Changed, but not committed: after the reconnection it will be compared with what the host has,
  // to see whether anybody else has changed the record meanwhile.
  ASSERT_EQ(Put(order, changes, u"Memo", u"hers"), 0);
  DBSession his(DBAuthenticationInfo(u"Ann", u"rose"));
  std::shared_ptr<DBFileUser> more;
  // The copy is shared, so Ann's login brings fields of row 3 into it that Eve is not sent. After
  // the reconnection these can be missing or differ, and that must not count as a change by
  // somebody else, or the locks could not be taken again.
  ASSERT_EQ(his.OpenFileUser(more, path), 0);
  remote->GetMainFile()->GetConnection()->Disconnect();
  ASSERT_EQ(eve.ReconnectFile(*remote), 0);
  EXPECT_EQ(changes.RelockRecords(), 0);
  EXPECT_EQ(changes.Commit(), 0);
  EXPECT_EQ(Get(DBRecordCursor(*file, orders, HBSerialKey<9>(3)), u"Memo"), "hers");
}

// She may see more by now, so all that she had read goes, and can't be compared.
TEST_F(KeptBackTest, WindowsHearOfRecordsThatHaveChangedDuringALoss) {
  // Notes which tables it is told of. The using declarations give it the constructors of its base
  // and keep the other overloads of OnDataChange from being hidden by the one defined here.
  struct Watching : DBFileUser {
    using DBFileUser::DBFileUser;
    using DBFileUser::OnDataChange;
    void OnDataChange(std::uint32_t, DBTableProxy& table, HBSerialKey<9> const*,
                      DBFieldSpec const*) override {
      changed.insert(table.GetTableKey());
    }
    std::set<HBSerialKey<5>> changed;
  };
  SessionWith<Watching> hers;
  std::shared_ptr<DBFileUser> window;
  ASSERT_EQ(hers.OpenFileUser(window, path, nullptr, {u"Eve", u"pear"}), 0);
  EXPECT_EQ(Get(DBRecordCursor(*window, orders, HBSerialKey<9>(3)), u"Memo"), "open0");
  hers.ProcessNotifications();
  // The cast holds because SessionWith<Watching> makes the users of this session.
  auto& changed = static_cast<Watching&>(*window).changed;
  // The first reading may have caused messages of its own. From here on only what comes after the
  // loss counts.
  changed.clear();
  window->GetMainFile()->GetConnection()->Disconnect();
  // Changed while no line exists, so the host can't tell her. The message has to come from the
  // reconnection itself.
  ASSERT_EQ(Change(*file, 3, {{u"Memo", u"changed"}}), 0);
  ASSERT_EQ(hers.ReconnectFile(*window), 0);
  hers.ProcessNotifications();
  EXPECT_TRUE(changed.contains(orders));
}

// Who may see more gets more, whoever has read the same records before: the logins of a process share them.
TEST_F(KeptBackTest, OthersOfTheSameProcessSeeWhatTheyMay) {
  HostWork::sIsWanted = false;
  ExpectSame("alone: ");
  // Max is a clerk like Eve but sees other records, and Ann sees more than both. Each reads what
  // the copy lacks for him, and Eve is compared again afterwards: what came for them must not show
  // for her.
  for (auto const& [name, password] : {std::pair(u"Max", u"plum"), {u"Ann", u"rose"}}) {
    DBSession others(DBAuthenticationInfo(name, password));
    std::shared_ptr<DBFileUser> here;
    std::shared_ptr<DBFileUser> there;
    ASSERT_EQ(others.OpenFileUser(there, path), 0);
    ASSERT_EQ(others.OpenFileUser(here, engine.GetPath()), 0);
    EXPECT_EQ(Look(*there), Look(*here));
    EXPECT_EQ(Ask(there, u"SELECT Number, Hint FROM Orders WHERE Memo = 'hidden1'"),
              Ask(here, u"SELECT Number, Hint FROM Orders WHERE Memo = 'hidden1'"));
    ExpectSame("beside others: ");
  }
}

TEST_F(KeptBackTest, NewRightsAndRulesHoldAtOnce) {
  HostWork::sIsWanted = false;
  ExpectSame("at first: ");
  // Her copy was made without this field. A plain change of rights doesn't change any record, so
  // the missing values have to be fetched because of the rights alone.
  EditSet([&](DBPrivileges& set) { set.SetFieldAccess(orders, KeyOf(u"Secret"), DBAccessLevel::kReadOnly); });
  ExpectSame("with another field: ");
  EditSet([&](DBPrivileges& set) { SetRule(set, u"Quantity > 5"); });
  ExpectSame("with other records: ");
  AddFields({{u"Whisper", kDataText, DBField::kUnstored, 0, u"Upper ( Code )"}});
  Follow();
  // Row 20 has i = 17, so its quantity passes the new rule. The formula is made of Code, which she
  // can't read, and still has to give "CODE17".
  EXPECT_EQ(Get(DBRecordCursor(*remote, orders, HBSerialKey<9>(20)), u"Whisper"), "CODE17");
  EditSet([&](DBPrivileges& set) { SetRule(set, u"Customer = $$Who"); });
  // Max comes twice, so that going back to a former value is covered as well: what was found out
  // for one value must be held neither for the next one nor for good.
  for (char16_t const* const who : {u"Max", u"Eve", u"Max"}) {
    DBData value;
    static_cast<void>(value.SetAsText(unistring(who), Locale()));
    // Each of the two users has variables of his own, so both must be set for the comparison to be
    // fair.
    for (DBFileUser* const user : {remote.get(), local.get()}) {
      user->GetGlobalVars().SetVariableValue(u"$$Who", value, true);
      user->GetMainFile()->TouchRecordStamp();  // a cursor asks again when records may have changed
    }
    ExpectSame("with a rule that asks for a variable: ");
  }
}

// Another file of the host is related to the orders, of which she doesn't see all.
TEST_F(KeptBackTest, RelationshipsOfOtherFilesFindAllRecords) {
  HostWork::sIsWanted = false;
  Rename("Shop 1.2");
  ExpectSame("before: ");
  std::shared_ptr<DBFileUser> desk;
  HBSerialKey<5> const there = AddDesk(session, *file, orders, engine.GetPath("Desk.jkd12"), desk);
  DBSchema schema(*desk);
  ASSERT_EQ(schema.Open(), 0);
  Table const notes = AddTable(schema, u"Notes", {{u"Who", kDataText}});
  ASSERT_EQ(schema.GetRelationCatalog().Open(), 0);
  DBRelation relation(schema.GetRelationCatalog(), KUnknown);
  ASSERT_EQ(relation.Create(), 0);
  ASSERT_EQ(relation.SetTables(notes.alias, there), 0);
  // A note belongs to the orders whose Memo equals its Who. Her process has to look for them by
  // memos that it was not sent.
  relation.AddJoinPredicate(DBJoinPred(DBJoinPred::kJoinEqual,
                                       FieldKey(schema.GetFieldCatalog(notes.base), u"Who"), KeyOf(u"Memo")));
  relation.SetOption(DBRelation::kCascadeDeletes, true, true);
  ASSERT_EQ(relation.Commit(), 0);
  // Quantity is open to her and Secret is not, so the result shows for each part whether the
  // rights of the shop are kept in the other file.
  AddTo(schema, notes, {{u"Known", kDataText, DBField::kUnstored, 0, u"There::Quantity & There::Secret"}});
  ASSERT_EQ(schema.Commit(), 0);
  DBTransaction transaction;
  DBRecordCursor note(*desk, notes.base);
  // Note 1 leads to row 5, an order of Eve's with a quantity of 2, and note 2 to row 4, which is
  // Max's.
  for (char16_t const* const who : {u"open2", u"hidden1"}) {
    ASSERT_EQ(note.Create(transaction), 0);
    ASSERT_EQ(PutIn(notes, note, transaction, {{u"Who", who}}), 0);
  }
  ASSERT_EQ(transaction.Commit(), 0);
  UniversalPath const hosted = ShareDesk(*desk);
  DBFileReference reference(*desk, DBTableAlias(desk->GetTableAliasCatalog(), there).GetBaseTableFileKey());
  for (bool const isListed : {false, true}) {
    SCOPED_TRACE(isListed);
    if (isListed) {  // chosen among the files of the host, which leaves the extension out
      ASSERT_EQ(reference.Open(), 0);
      ASSERT_TRUE(reference.Set({path}));
      ASSERT_EQ(reference.Commit(), 0);
    }
    // The desk is opened by its path and over the network, while the orders belong to the hosted
    // shop. The results must be the same for both.
    for (UniversalPath const& place : {engine.GetPath("Desk.jkd12"), hosted}) {
      std::shared_ptr<DBFileUser> hers;
      ASSERT_EQ(eve.OpenFileUser(hers, place), 0);
      DBRecordCursor of(*hers, notes.base, HBSerialKey<9>(1));
      // A script may do more in this file, and not in that of the orders.
      for (bool const isScript : {true, false}) {
        hers->SetPrivileges(HBKey<15>(hers->GetUserAccountKey()), isScript);
        // "2" is the quantity, and "?" stands for the secret she may not read. Full access in the
        // desk doesn't change that, as it says nothing about her rights in the shop.
        EXPECT_EQ(Get(of, u"Known"), "2?") << hers->IsRemote();
      }
      of.Set(HBSerialKey<9>(2));
      EXPECT_EQ(Get(of, u"Known"), "");
      DBTransaction removal;
      // The relationship deletes along with a note the orders that belong to it. The order here is
      // hidden from her, so the deletion has to be refused as a whole; finding no order and
      // deleting the note alone would be wrong.
      EXPECT_EQ(of.Delete(removal), 200) << "would leave an order of somebody else without its note";
    }
  }
}

// An administrator puts a newer desk in the place of the former one. Neither has been edited since it was opened, but this one finds orders by
// what they cost.
TEST_F(KeptBackTest, WhatTheNextFileNeedsComes) {
  UniversalPath const place = engine.GetPath("Desk.jkd12");
  UniversalPath const newer = engine.GetPath("Newer.jkd12");
  std::shared_ptr<DBFileUser> desk;
  auto const addNotes = [&](HBSerialKey<5> const& there, HBSerialKey<5> const& field) {
    DBSchema schema(*desk);
    ASSERT_EQ(schema.Open(), 0);
    Table const notes = AddTable(schema, u"Notes", {{u"Cost", kDataNumber}});
    ASSERT_EQ(schema.GetRelationCatalog().Open(), 0);
    DBRelation relation(schema.GetRelationCatalog(), KUnknown);
    ASSERT_EQ(relation.Create(), 0);
    ASSERT_EQ(relation.SetTables(notes.alias, there), 0);
    relation.AddJoinPredicate(
        DBJoinPred(DBJoinPred::kJoinEqual, FieldKey(schema.GetFieldCatalog(notes.base), u"Cost"), field));
    ASSERT_EQ(relation.Commit(), 0);
    ASSERT_EQ(schema.Commit(), 0);
  };
  for (UniversalPath const& each : {place, newer}) {
    HBSerialKey<5> const there = AddDesk(session, *file, orders, each, desk);
    // The two desks are alike but for the field of their relationship: the first one needs Memo,
    // the newer one Cost.
    ASSERT_NO_FATAL_FAILURE(addNotes(there, KeyOf(each == place ? u"Memo" : u"Cost")));
    LetGuestsIn(*desk);
    ASSERT_EQ(session.CloseFileUser(desk), 0);
  }
  // Eve as the host of the shop knows her. The same guest is asked in both rounds, so anything he
  // remembers of the first desk is still there when the second has taken its place.
  GuestIndex::Guest const guest =
      DBSession::GetNetHostSession(false)->GetIndex().GetGuests(file->GetSerialNumber()).at(0);
  for (bool const isNewer : {false, true}) {
    if (isNewer) {
      ASSERT_EQ(desk->SetShareable(false), 0);
      ASSERT_EQ(session.CloseFileUser(desk), 0);
      // The path stays the same while the file behind it is another. Whoever recognises a desk by
      // its path alone would go on with the needs of the former.
      ASSERT_EQ(File(newer).Rename(place), 0);
    }
    ASSERT_EQ(session.OpenFileUser(desk, place), 0);
    ASSERT_EQ(desk->SetShareable(true), 0);
    std::shared_ptr<NeededFields const> needs;
    // Asked twice, because the first time may work the needs out and the second may answer from
    // what was kept. Both have to fit the present desk.
    for (int time = 0; time < 2; ++time) needs = guest->GetHiddenData().GetNeeds();  // and so it stays
    EXPECT_EQ(needs->Has(orders, KeyOf(u"Memo"), false), !isNewer);
    EXPECT_EQ(needs->Has(orders, KeyOf(u"Cost"), false), isNewer);
  }
}

// Whoever has been told a secret may enter it in another file, as he may at the host.
TEST_F(KeptBackTest, ListsOfOtherFilesHaveWhatIsHidden) {
  std::shared_ptr<DBFileUser> desk;
  HBSerialKey<5> const there = AddDesk(session, *file, orders, engine.GetPath("Desk.jkd12"), desk);
  DBValueList secrets(*file, KUnknown);
  DBValueList theirs(*desk, KUnknown);  // the same of this file
  DBValueList own(*desk, KUnknown);
  DBValueList sorted(*desk, KUnknown);
  // Four lists reach the same hidden values in different ways: in the shop itself, by reference to
  // that list, by a field of the related table, and sorted by a hidden field while Memo is shown.
  // The list of the shop comes first, as the second needs its key.
  for (DBValueList* const list : {&secrets, &theirs, &own, &sorted}) {
    ASSERT_EQ(list->Create(), 0);
    ASSERT_EQ(list->SetName(list == &own ? u"Own" : list == &sorted ? u"Sorted" : u"Secrets"), 0);
    list->SetType(DBValueList::kFieldValues);
    list->SetPrimaryFieldSpec({list == &own ? there : orders, KeyOf(u"Secret")});
    if (list == &sorted) {
      list->SetPrimaryFieldSpec({there, KeyOf(u"Memo")});
      list->SetSecondaryFieldSpec({there, KeyOf(u"Secret")});
      list->SetOptions(DBValueList::kSortBySecondary);
    }
    if (list == &theirs)
      list->SetExternal(DBTableAlias(desk->GetTableAliasCatalog(), there).GetBaseTableFileKey(),
                        secrets.GetKey());
    ASSERT_EQ(list->Commit(), 0);
  }
  DBSchema schema(*desk);
  ASSERT_EQ(schema.Open(), 0);
  Table const notes = AddTable(schema, u"Notes",
                               {{u"Their", kDataText, 0, DBField::kMemberOfValueList},
                                {u"Own", kDataText, 0, DBField::kMemberOfValueList},
                                {u"Sorted", kDataText, 0, DBField::kMemberOfValueList}});
  for (auto const& [name, list] : {std::pair(u"Their", &theirs), {u"Own", &own}, {u"Sorted", &sorted}}) {
    DBFieldCatalog& fields = schema.GetFieldCatalog(notes.base);
    DBField field(fields, FieldKey(fields, name));
    ASSERT_EQ(field.Open(), 0);
    field.SetValidValueListKey(HBSerialKey<5>(list->GetKey()));
    ASSERT_EQ(field.Commit(), 0);
  }
  ASSERT_EQ(schema.Commit(), 0);
  UniversalPath const hosted = ShareDesk(*desk);
  // How many orders she may see must make no difference: a list offers the values of all of them,
  // even with no rows open to her.
  for (auto const seen : {DBAccess::kLimitedRows, DBAccess::kNoRows, DBAccess::kAllRows}) {
    EditSet([&](DBPrivileges& set) {
      DBAccess access = set.GetTableAccess(orders);
      access.SetRowAccessLevel(DBAccess::kView, seen);
      set.SetTableAccess(orders, access);
    });
    for (UniversalPath const& place : {engine.GetPath("Desk.jkd12"), hosted}) {
      std::shared_ptr<DBFileUser> hers;
      ASSERT_EQ(eve.OpenFileUser(hers, place), 0);
      DBTransaction transaction;
      DBRecordCursor note(*hers, notes.base);
      ASSERT_EQ(note.Create(transaction), 0);
      for (char16_t const* const name : {u"Their", u"Own"}) {
        // "secret1" belongs to row 4, which is Max's, and is accepted. "secret" is only the
        // beginning of such values and in no order by itself, so it gets 506: the whole value is
        // compared.
        EXPECT_EQ(PutIn(notes, note, transaction, {{name, u"secret1"}}), 0) << hers->IsRemote();
        EXPECT_EQ(PutIn(notes, note, transaction, {{name, u"secret"}}), 506);
      }
      EXPECT_EQ(PutIn(notes, note, transaction, {{u"Sorted", u"hidden1"}}), 0) << hers->IsRemote();
    }
  }
  // All this is answered without the values ever being stored in her copy.
  EXPECT_FALSE(Has(Dump(), "secret"));
}

// Ends when it is told to.
class LongScript : public RCPerformScriptOnHost {
public:
  using RCPerformScriptOnHost::RCPerformScriptOnHost;
  // Finishes the script that has begun last. Calling it again for the same one does no harm to the
  // callers here, and one of them relies on that.
  static void End() { ScriptFinished(sBegun, u"done", 0); }
  static inline std::atomic<int> sBegun = 0;
  // These keys don't name scripts of the shop. They tell StartScript with which rights to go on.
  static inline HBSerialKey<7> const kWithFullAccess{2};
  static inline HBSerialKey<7> const kAsAdministrator{3};
  static inline HBSerialKey<7> const kAsClerk{4};

  // What somebody's process does meanwhile.
  static void Beside(std::shared_ptr<DBFileUser> const& guest, HBSerialKey<7> const& script, bool waits,
                     std::function<void()> const& work) {
    // Host and guest are in one process, so registering the class for this opcode makes the host
    // use it for the call that arrives.
    RCNetworkStack::Get().Register<LongScript>(kOpcode, "Perform Script");
    // Must be zero before the thread starts. The number of an earlier script would otherwise end
    // the waiting below at once.
    sBegun = 0;
    std::thread running([&] {
      unistring result;
      EXPECT_EQ(LongScript(guest).Call(script, u"", waits, result), 0);
    });
    EXPECT_TRUE(Velmar::WaitFor([] { return sBegun != 0; }));
    work();
    End();
    running.join();
  }

protected:
  DBError StartScript(int id, bool, std::shared_ptr<DBFileUser> const& fileUser, HBSerialKey<7> const& script,
                      unistring const&) override {
    if (script == kWithFullAccess) fileUser->SetPrivileges(fileUser->GetUserAccountKey(), true);
    DBError const error = script == kAsAdministrator ? fileUser->Relogin({u"Admin", u""}, false, 1)
                          : script == kAsClerk       ? fileUser->Relogin({u"Max", u"plum"}, false, 1)
                                                     : DBError();
    // Set last, when the rights have been changed: whoever waits for it can count on the script
    // having them.
    sBegun = id;
    return error;
  }
};

// What the others of his process get depends on what he may see.
TEST_F(KeptBackTest, TheLongWorkOfOneKeepsNoOtherWaiting) {
  HostWork::sIsWanted = false;
  DBSession max(DBAuthenticationInfo(u"Max", u"plum"));
  std::shared_ptr<DBFileUser> there;
  std::shared_ptr<DBFileUser> here;
  ASSERT_EQ(max.OpenFileUser(there, path), 0);
  ASSERT_EQ(max.OpenFileUser(here, engine.GetPath()), 0);
  DBRecordCursor created(*there, orders);
  // The order is Ann's, so Max sees it only because he has made it, and only through this login.
  ASSERT_NO_FATAL_FAILURE(Make(created, u"Ann", u"created"));
  // The second round adds a field while the script is running, so that what was read before has to
  // be looked at anew in the middle of it.
  for (bool const isEdited : {false, true}) {
    LongScript::Beside(there, HBSerialKey<7>(1), true, [&] {
      if (isEdited) AddFields({{u"Whisper", kDataText}});
      std::atomic<bool> hasLooked = false;
      // In a thread of its own, so that a reader who has to wait for the script is noticed and
      // doesn't stop the test.
      std::thread reader([&] {
        ExpectSame("beside a script: ");
        hasLooked = true;
      });
      EXPECT_TRUE(WaitFor([&] { return hasLooked.load(); })) << isEdited;
      // Ends the script before the join. If the reader did hang behind it, he is released by this,
      // and the test fails without hanging.
      LongScript::End();
      reader.join();
    });
    EXPECT_EQ(Get(DBRecordCursor(*there, orders, created.GetRowKey()), u"Memo"), "created");
    // The order that Max has created reads differently for his two logins, as one has made it and
    // the other has not. So only the lines with his own name are compared.
    auto const lookAtOwn = [&](DBFileUser& by) {
      std::vector<std::string> seen = Look(by);
      std::erase_if(seen, [](std::string const& order) { return !Has(order, " Max "); });
      return seen;
    };
    EXPECT_EQ(lookAtOwn(*there), lookAtOwn(*here));
    file->GetMainFile()->TouchRights();  // all of it comes anew
  }
}

// The host does more for its guest meanwhile, and shows him no more, nor less.
TEST_F(KeptBackTest, AScriptWithOtherRightsShowsWhatItsGuestSees) {
  DBRecordCursor own(*remote, orders);
  // The customer is Max, so only having made it lets her see this order. It shows whether the host
  // forgets that when the script changes its rights.
  ASSERT_NO_FATAL_FAILURE(Make(own, u"Max", u"hers"));
  auto const get = [&](HBSerialKey<9> const& row) {
    HBKey<30> place(orders);
    place.Append(KItems, row);
    HBTempPosition got;
    return Download(place, got);
  };
  for (HBSerialKey<7> const& script : {LongScript::kWithFullAccess, LongScript::kAsAdministrator}) {
    // Her own requests come in while the script has full access or another account. They have to
    // be answered by what Eve herself may see, neither by the wider rights nor without what she
    // has made.
    LongScript::Beside(remote, script, true, [&] {
      for (std::uint64_t const row : {3, 4}) {
        std::string const tree = get(HBSerialKey<9>(row));
        EXPECT_FALSE(Has(tree, "hidden") || Has(tree, "secret")) << row;
      }
      EXPECT_TRUE(Has(get(own.GetRowKey()), "hers"));
    });
    EXPECT_TRUE(Has(get(own.GetRowKey()), "hers"));
  }
  DBSession boss{DBAuthenticationInfo(u"Admin", u"")};
  std::shared_ptr<DBFileUser> all;
  ASSERT_EQ(boss.OpenFileUser(all, path), 0);
  // The reverse: a script with fewer rights, for a guest who may see everything. What it gives up
  // for itself must not be taken from him.
  LongScript::Beside(all, LongScript::kAsClerk, true,
                     [&] { EXPECT_TRUE(Has(get(HBSerialKey<9>(3)), "secret")); });
}

// Neither beside it nor, whether he waits for it or not, behind it.
TEST_F(KeptBackTest, AScriptWithOtherRightsLetsItsGuestChangeNothingElse) {
  for (auto const& [script, waits] : {std::pair(LongScript::kWithFullAccess, false),
                                      {LongScript::kWithFullAccess, true},
                                      {LongScript::kAsAdministrator, true}}) {
    // The host could mix up the rights of the script with those of its guest in two ways: while it
    // runs, by calls beside it, and after its end, by rights that were not put back.
    LongScript::Beside(remote, script, waits, [&] {
      unistring number(u"1");
      // Two things that full access would allow: storing a serial number in a field that is closed
      // to her, and locking the accounts. Both are refused with 9 while the script has that
      // access.
      EXPECT_EQ(
          RCHostSerialize(*remote).Call(*remote, orders, KeyOf(u"Cost"), number, 1, RCSerialize::kStore), 9);
      DBLock accounts(DBLockUser(*remote, 0), DBLock::MakePath(*remote, KAccess), kDBLockX);
      EXPECT_EQ(accounts.Lock(0), 9);
    });
    // With this her own process takes her for somebody with full access and lets the change
    // through, so the refusal with 201 has to come from the host.
    DBSessionInfo::FullAccess const forged(*remote);
    EXPECT_EQ(Change(*remote, 3, {{u"Secret", u"forged"}}), 201) << waits;
  }
  EXPECT_EQ(Get(DBRecordCursor(*file, orders, HBSerialKey<9>(3)), u"Secret"), "secret0");
}

// A script may do more than its user, by whose account the host goes. What he keeps back isn't empty.
TEST_F(KeptBackTest, ScriptsMissWhatStaysThere) {
  EXPECT_EQ(Change(*file, 5, {{u"Memo", u""}, {u"Cost", u""}}), 0);
  Follow();
  // Full access holds in her process only. The host still sends what Eve may see, so some values
  // are allowed and yet not there.
  remote->SetPrivileges(HBKey<15>(remote->GetUserAccountKey()), true);
  auto const read = [&](std::uint64_t row, char16_t const* name) {
    DBRecordCursor const order(*remote, orders, HBSerialKey<9>(row));
    DBField const field = FieldOf(order, name);
    DBData value;
    DBError const error = order.GetData(value, DBFieldSpec(orders, field.GetKey()), field);
    return error == 0 ? value.GetAsText().AsUnistring().ToUTF8() : "#" + std::to_string(error.GetCode());
  };
  // A value that was kept back has to give 202 and never pass for empty. Row 3 has its cost of 0
  // but not its secret; row 4 has the customer, by which the rule decides, but no memo, and no
  // margin as that can't be calculated. The fields of row 5 really are empty and say so.
  for (auto const& [row, name, expected] : {std::tuple(3, u"Secret", "#202"),
                                            {3, u"Cost", "0"},
                                            {4, u"Memo", "#202"},
                                            {4, u"Margin", "#202"},
                                            {4, u"Customer", "Max"},
                                            {5, u"Memo", ""},
                                            {5, u"Cost", ""}})
    EXPECT_EQ(read(static_cast<std::uint64_t>(row), name), expected) << row << unistring(name).ToUTF8();
  // A sum of the costs that happen to be here would be wrong without anybody noticing, and the
  // same goes for a search or an order by missing values. So the whole query is refused.
  for (char16_t const* const statement :
       {u"SELECT SUM(Cost) FROM Orders", u"SELECT Number FROM Orders WHERE Memo = 'hidden1'",
        u"SELECT Code FROM Orders ORDER BY Secret"})
    EXPECT_TRUE(Ask(remote, statement).starts_with("202 ")) << unistring(statement).ToUTF8();
  // The codes are all here, because they must be unique. They are compared as text, so "code9"
  // comes after "code39".
  EXPECT_EQ(Ask(remote, u"SELECT MAX(Code) FROM Orders"), "0 code9");
  for (auto const& [name, value, expected] :
       {std::tuple(u"Memo", u"hidden1", 202), {u"Secret", u"secret0", 202}, {u"Code", u"code1", 0}}) {
    DBFieldValuesSpec list;
    list.primary = DBFieldSpec(orders, KeyOf(name));
    bool isListed = false;
    EXPECT_EQ(DBFieldValues(*remote, list).Has(value, isListed), expected) << unistring(name).ToUTF8();
    // With 202 the answer stays false, so a caller has to look at the error before he believes
    // that a value isn't in the list.
    EXPECT_EQ(isListed, expected == 0);
  }
  DBTransaction transaction;
  DBRecordCursor order(*remote, orders, HBSerialKey<9>(3));
  // What the script enters itself is known from then on: an empty text reads as empty and no
  // longer as kept back.
  EXPECT_EQ(Put(order, transaction, u"Secret", u""), 0);
  EXPECT_EQ(read(3, u"Secret"), "");
  DBRecordCursor made(*remote, orders);
  ASSERT_EQ(made.Create(transaction), 0);
  EXPECT_EQ(Put(made, transaction, u"Customer", u"Max"), 0);
  // Takes the emptied secret out again, so that only the new order is committed.
  EXPECT_EQ(transaction.RemoveRow(order), 0);
  EXPECT_EQ(transaction.Commit(), 0);
  // Nothing was entered as the memo of the new order, so it is known to be empty. That must still
  // hold after the commit, although the order is Max's and the rule hides it from others.
  EXPECT_EQ(read(made.GetRowKey().GetValue(), u"Memo"), "");
}

}  // namespace
}  // namespace Velmar
