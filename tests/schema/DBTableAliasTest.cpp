#include <deque>
#include <map>
#include <random>
#include <set>

#include "../files/Accounts.h"
#include "../files/SessionWith.h"
#include "../guests/NotForGuests.h"
#include "DBFileReference.h"
#include "DBTempTableMgr.h"
#include "SchemaTest.h"

namespace Velmar {
namespace {

class DBTableAliasTest : public SchemaTest {};

// The graph of relationships beside a plain one that searches for its ways.
TEST_F(DBTableAliasTest, KnowsEveryWayThroughTheGraph) {
  constexpr int kCount = 9;
  auto edit = std::make_unique<DBSchema>(*user);
  DBSchema& schema = *edit;
  DBTableAliasCatalog& aliases = schema.GetTableAliasCatalog();
  DBRelationCatalog& relations = schema.GetRelationCatalog();
  HBSerialKey<5> const table = AddTable(schema, u"T");
  std::vector<HBSerialKey<5>> nodes;
  for (int i = 0; i < kCount; ++i)
    nodes.push_back(AddAlias(schema, table, unistring::FromASCII("A" + std::to_string(i))));

  std::map<std::pair<int, int>, HBSerialKey<7>> edges;
  auto const findWay = [&](int from, int to) {
    std::map<int, int> cameFrom{{from, from}};
    for (std::deque<int> open{from}; !open.empty(); open.pop_front()) {
      for (auto const& [ends, key] : edges) {
        for (auto const& [a, b] : {std::pair(ends.first, ends.second), std::pair(ends.second, ends.first)}) {
          if (a == open.front() && cameFrom.emplace(b, a).second) open.push_back(b);
        }
      }
    }
    std::vector<HBSerialKey<5>> way;
    if (!cameFrom.contains(to)) return way;
    for (int at = to; at != from; at = cameFrom[at]) way.insert(way.begin(), nodes[at]);
    way.insert(way.begin(), nodes[from]);
    return way;
  };
  std::mt19937 random(5);
  auto const pick = [&](std::size_t count) { return static_cast<int>(random() % count); };
  for (int step = 0; step < 400; ++step) {
    SCOPED_TRACE(step);
    int const a = pick(kCount);
    int const b = pick(kCount);
    DBError const expected = a == b ? 8202 : findWay(a, b).empty() ? 0 : 8201;
    if (edges.empty() || pick(3) != 0) {
      HBSerialKey<7> key;
      ASSERT_EQ(Relate(schema, nodes[a], nodes[b], DBJoinPred(), key), expected);
      if (expected == 0) edges[{a, b}] = key;
    } else {
      auto const edge = std::next(edges.begin(), pick(edges.size()));
      auto const [ends, key] = *edge;
      edges.erase(edge);
      DBRelation relation(relations, key);
      if (pick(2) == 0) {
        ASSERT_EQ(relation.Delete(), 0);
      } else {
        // To another place, where it may not fit, and perhaps back again.
        DBError const moved = a == b ? 8202 : findWay(a, b).empty() ? 0 : 8201;
        ASSERT_EQ(relation.Open(), 0);
        ASSERT_EQ(relation.SetTables(nodes[a], nodes[b]), moved);
        bool const stays = moved == 0 && pick(2) == 0;
        if (stays) {
          ASSERT_EQ(relation.Commit(), 0);
        } else {
          relation.Abort();
        }
        edges[stays ? std::pair(a, b) : ends] = key;
      }
    }
    for (int from = 0; from < kCount; ++from) {
      for (int to = 0; to < kCount; ++to) {
        std::vector<HBSerialKey<5>> way;
        ASSERT_TRUE(aliases.GetRelatedTableList(nodes[from], nodes[to], way) != way.empty());
        ASSERT_EQ(way, findWay(from, to)) << from << " to " << to;
      }
    }
  }
  ASSERT_EQ(schema.Commit(), 0);
  edit.reset();
  Reopen();
  std::vector<HBSerialKey<5>> way;
  for (int to = 0; to < kCount; ++to, way.clear()) {
    static_cast<void>(user->GetTableAliasCatalog().GetRelatedTableList(nodes[0], nodes[to], way));
    EXPECT_EQ(way, findWay(0, to));
  }
}

TEST_F(DBTableAliasTest, HasOnlyTheWaysThatRelationshipsHaveCommitted) {
  DBSchema schema(*user);
  DBTableAliasCatalog& aliases = schema.GetTableAliasCatalog();
  DBRelationCatalog& relations = schema.GetRelationCatalog();
  HBSerialKey<5> const table = AddTable(schema, u"T");
  HBSerialKey<5> const a = AddAlias(schema, table, u"A"), b = AddAlias(schema, table, u"B"),
                       c = AddAlias(schema, table, u"C");
  auto const hasWays = [&](bool toB, bool toC) {
    HBKey<7> first;
    return aliases.GetNextRelation(a, b, first) == toB && aliases.GetNextRelation(a, c, first) == toC;
  };
  ASSERT_EQ(relations.Open(), 0);
  {
    DBRelation forgotten(relations, KUnknown);
    ASSERT_EQ(forgotten.Create(), 0);
    ASSERT_EQ(forgotten.SetTables(a, b), 0);
    ASSERT_EQ(forgotten.Open(), 0);
  }
  EXPECT_TRUE(hasWays(false, false));

  HBSerialKey<7> key;
  ASSERT_EQ(Relate(schema, a, b, DBJoinPred(), key), 0);
  DBRelation relation(relations, key);
  ASSERT_EQ(relation.Open(), 0);
  ASSERT_EQ(relation.SetTables(a, c), 0);
  ASSERT_EQ(relation.Open(), 0);
  ASSERT_EQ(relation.SetTables(b, c), 0);
  relation.Abort();  // the inner edit alone
  EXPECT_TRUE(hasWays(false, true));
  EXPECT_EQ(schema.Commit(), kErrorInUse);
  relation.Abort();
  EXPECT_TRUE(hasWays(true, false));
  EXPECT_EQ(relation.SetTables(a, c), kErrorNotOpenForChange);
  EXPECT_TRUE(hasWays(true, false));
  EXPECT_EQ(schema.Commit(), 0);
}

// Also without an edit, but not by somebody who could not begin one.
TEST_F(DBTableAliasTest, WhoMayOnlyReadChangesNoLinks) {
  DBSchema schema(*user);
  HBSerialKey<5> const table = AddTable(schema, u"T");
  HBSerialKey<5> const a = AddAlias(schema, table, u"A"), b = AddAlias(schema, table, u"B"),
                       c = AddAlias(schema, table, u"C");
  HBSerialKey<7> key;
  ASSERT_EQ(Relate(schema, a, b, DBJoinPred(), key), 0);
  ASSERT_EQ(schema.Commit(), 0);
  AddAccount(*user, u"Bob", u"x", DBPrivileges::KReadOnly());
  ASSERT_EQ(user->SetShareable(true), 0);
  DBSession others{DBAuthenticationInfo(u"Bob", u"x")};
  std::shared_ptr<DBFileUser> bob;
  ASSERT_EQ(others.OpenFileUser(bob, engine.GetPath()), 0);
  for (auto const& [who, mayChange] : {std::pair(bob, false), {user, true}}) {
    SCOPED_TRACE(mayChange);
    DBTableAlias alias(who->GetTableAliasCatalog(), a);
    alias.AddLink(c, key);
    EXPECT_EQ(alias.GetLinks().size(), mayChange ? 2 : 1);
    EXPECT_EQ(alias.DeleteLink(mayChange ? c : b), mayChange);
    EXPECT_EQ(alias.GetLinks(), (std::vector{std::pair(b, key)}));
  }
}

// Relationships and tables change occurrences by themselves.
TEST_F(DBTableAliasTest, FollowsTheEngineWhileSomebodyHasItOpen) {
  for (auto const& [openings, isCommitted, name] :
       {std::tuple(1, true, u"Mine"), {2, true, u"Mine"}, {1, false, u"Bills 2"}}) {
    SCOPED_TRACE(openings);
    DBSchema schema(*user);
    DBTableAliasCatalog& aliases = schema.GetTableAliasCatalog();
    HBSerialKey<5> const table = AddTable(schema, u"Invoices"), other = AddTable(schema, u"Others");
    HBSerialKey<5> const neighbour = aliases.GetFirstTableAliasKey(other);
    HBSerialKey<5> const key = AddAlias(schema, table, u"Invoices 2"),
                         plain = AddAlias(schema, table, u"Invoices 3");
    HBSerialKey<7> former, way;
    ASSERT_EQ(Relate(schema, key, plain, DBJoinPred(), former), 0);

    DBTableAlias open(aliases, key), unchanged(aliases, plain);
    ASSERT_EQ(unchanged.Open(), 0);
    for (int i = 0; i < openings; ++i) ASSERT_EQ(open.Open(), 0);
    ASSERT_EQ(open.SetName(u"Mine"), 0);
    ASSERT_EQ(DBRelation(schema.GetRelationCatalog(), former).Delete(), 0);
    ASSERT_EQ(Relate(schema, key, neighbour, DBJoinPred(), way), 0);
    DBTableCatalog& tables = schema.GetTableCatalog();
    ASSERT_EQ(Change<DBTable>(tables, table, [](DBTable& member) { EXPECT_EQ(member.SetName(u"Bills"), 0); }),
              0);
    ASSERT_EQ(aliases.UpdateAliasNames(DBTable(tables, table), u"Invoices"), 0);
    EXPECT_EQ(open.GetName(), u"Mine");
    EXPECT_EQ(unchanged.GetName(), u"Bills 3");
    while (open.IsOpen()) {
      if (!isCommitted) open.Abort();
      EXPECT_EQ(open.Commit(), 0);
    }
    EXPECT_EQ(unchanged.Commit(), 0);

    DBTableAlias const now(aliases, key);
    EXPECT_EQ(now.GetName(), name);
    EXPECT_EQ(now.GetLinks(), (std::vector{std::pair(neighbour, way)}));
    EXPECT_TRUE(DBTableAlias(aliases, plain).GetLinks().empty());
    EXPECT_EQ(aliases.GetKeyByName(name), key);
  }
}

TEST_F(DBTableAliasTest, FollowsTheNameOfItsTable) {
  DBFileReference reference(*user, KUnknown);
  ASSERT_EQ(reference.Create(), 0);
  ASSERT_EQ(reference.SetName(u"Source"), 0);
  reference.SetDsn(u"source");
  ASSERT_EQ(reference.Commit(), 0);
  HBSerialKey<5> const source(reference.GetKey());
  DBSchema schema(*user);
  DBTableCatalog& tables = schema.GetTableCatalog();
  HBSerialKey<5> const table = AddTable(schema, u"Invoices");
  HBSerialKey<5> const other = AddTable(schema, u"Others");
  for (char16_t const* const name : {u"Invoices 2", u"Invoices3", u"Invoices Old", u"Invoices  2"})
    AddAlias(schema, table, name);
  AddAlias(schema, other, u"Invoices 7");
  AddAlias(schema, table, u"Invoices 8", source);  // another file's
  DBTable external(tables, KUnknown);
  ASSERT_EQ(external.Create(), 0);
  ASSERT_EQ(external.SetName(u"Goods"), 0);
  external.SetFileRefKey(source);
  ASSERT_EQ(external.Commit(), 0);
  AddAlias(schema, external.GetKey(), u"Goods 2", source);
  for (auto const& [key, former, name] :
       {std::tuple(table, u"Invoices", u"Bills"), {external.GetKey(), u"Goods", u"Wares"}}) {
    ASSERT_EQ(
        Change<DBTable>(tables, key, [name = name](DBTable& member) { EXPECT_EQ(member.SetName(name), 0); }),
        0);
    ASSERT_EQ(schema.GetTableAliasCatalog().UpdateAliasNames(DBTable(tables, key), former), 0);
  }
  ASSERT_EQ(schema.Commit(), 0);
  EXPECT_EQ(Names(user->GetTableAliasCatalog(), DBCatalog::kByKey),
            "Bills, Others, Bills 2, Bills3, Invoices Old, Invoices  2, Invoices 7, Invoices 8, Wares 2");
}

// Last year's orders are put aside, and statements for "Orders" must not reach them any more.
TEST_F(DBTableAliasTest, LeavesTheNameOfARenamedTableToTheNextOne) {
  for (bool const callsItself : {false, true}) {
    for (auto const& [former, name, expected] :
         {std::tuple(u"Orders", u"Orders 2023", "Orders 2023, Orders 2023 2, Orders"),
          {u"Orders 2023", u"Orders", "Orders, Orders 2, Orders 2023"},
          {u"Orders", u"Bills", "Bills, Bills 2, Orders"}}) {
      SCOPED_TRACE(expected);
      DBSchema schema(*user);
      DBTableCatalog& tables = schema.GetTableCatalog();
      DBTableAliasCatalog& aliases = schema.GetTableAliasCatalog();
      HBSerialKey<5> const table = AddTable(schema, former);
      AddAlias(schema, table, unistring(former) + u" 2");
      ASSERT_EQ(Change<DBTable>(tables, table,
                                [name = name](DBTable& member) { EXPECT_EQ(member.SetName(name), 0); }),
                0);
      if (callsItself) {
        ASSERT_EQ(aliases.UpdateAliasNames(DBTable(tables, table), former), 0);
      }
      AddTable(schema, former);
      EXPECT_EQ(Names(aliases, DBCatalog::kByKey), expected);
    }
  }
}

TEST_F(DBTableAliasTest, DuplicateHasTheTableButNotTheRelationships) {
  DBSchema schema(*user);
  HBSerialKey<5> const table = AddTable(schema, u"T");
  HBSerialKey<5> const left = AddAlias(schema, table, u"Left");
  HBSerialKey<7> relation;
  ASSERT_EQ(Relate(schema, left, AddAlias(schema, table, u"Right"), DBJoinPred(), relation), 0);
  DBTableAliasCatalog& aliases = schema.GetTableAliasCatalog();
  DBTableAlias copy(aliases, KUnknown);
  ASSERT_EQ(copy.Duplicate(DBTableAlias(aliases, left)), 0);
  EXPECT_EQ(copy.SetName(u"left"), 12);
  ASSERT_EQ(copy.SetName(u"Copy"), 0);
  ASSERT_EQ(copy.Commit(), 0);
  EXPECT_EQ(copy.GetBaseTableKey(), table);
  EXPECT_FALSE(copy.HasRelated());
  EXPECT_TRUE(DBTableAlias(aliases, left).HasRelated());
  EXPECT_EQ(copy.Delete(), 0);
  EXPECT_EQ(Names(aliases, DBCatalog::kByName), "Left, Right, T");

  DBRelation second(schema.GetRelationCatalog(), KUnknown);
  ASSERT_EQ(second.Duplicate(DBRelation(schema.GetRelationCatalog(), relation)), 0);
  EXPECT_EQ(second.GetLeftTable(), KUnknown);
  EXPECT_EQ(second.GetJoinPredicates().size(), 1u);
  EXPECT_EQ(second.Commit(), 0);
  EXPECT_EQ(schema.Commit(), 0);
}

// To another occurrence of its table. Others have other fields, and who exchanges both sides does so with their orders.
TEST_F(DBTableAliasTest, TheOrderOfARelationshipFollowsIt) {
  DBSchema schema(*user);
  HBSerialKey<5> const table = AddTable(schema, u"T");
  HBSerialKey<5> const a = AddAlias(schema, table, u"A"), b = AddAlias(schema, table, u"B"),
                       c = AddAlias(schema, table, u"C"),
                       other = AddAlias(schema, AddTable(schema, u"Others"), u"O");
  HBSerialKey<7> key;
  ASSERT_EQ(Relate(schema, a, b, DBJoinPred(), key), 0);
  DBRelation relation(schema.GetRelationCatalog(), key);
  for (auto const& [left, right, sorted] : {std::tuple(a, c, c), {a, other, b}, {b, a, b}}) {
    ASSERT_EQ(relation.Open(), 0);
    DBSortSpec order;
    order.Add({DBSortSpec::Entry::kAscending, DBFieldSpec(b, HBSerialKey<5>(1))});
    relation.SetSortSpec(true, order);
    ASSERT_EQ(relation.SetTables(left, right), 0);
    EXPECT_EQ(relation.GetSortSpec(true).GetEntries().front().GetFieldSpec().GetTableKey(), sorted);
    relation.Abort();
  }
}

// Others would find a temporary table of their own there.
TEST_F(DBTableAliasTest, TemporaryTablesHaveNoOccurrences) {
  HBSerialKey<5> temporary;
  ASSERT_EQ(DBTempTableMgr::CreateTempTable(*user, temporary), 0);
  DBSchema schema(*user);
  DBTableAliasCatalog& aliases = schema.GetTableAliasCatalog();
  ASSERT_EQ(aliases.Open(), 0);
  DBTableAlias alias(aliases, KUnknown);
  ASSERT_EQ(alias.Create(temporary), 0);
  ASSERT_EQ(alias.SetName(u"Own"), 0);
  EXPECT_EQ(alias.Commit(), kErrorTemporaryTable);
  EXPECT_EQ(aliases.GetMemberCount(), 0u);
}

// Programs that make a table for each of their questions come to the end of the keys.
TEST_F(DBTableAliasTest, NoneGetsTheKeyOfTheLastOneThatWasDeleted) {
  DBSchema schema(*user);
  HBSerialKey<5> const table = AddTable(schema, u"T");
  DBTableAliasCatalog& aliases = schema.GetTableAliasCatalog();
  ASSERT_EQ(aliases.Open(), 0);
  HBSerialKey<7> last(0x20407F);
  ASSERT_EQ(aliases.GenerateMemberKey(last), 0);
  HBSerialKey<5> const former = AddAlias(schema, table, u"Former");
  EXPECT_LT(former, last);
  ASSERT_EQ(DBTableAlias(aliases, former).Delete(), 0);
  EXPECT_LT(former, AddAlias(schema, table, u"Next"));
}

// Another thread may look for the table while the session takes in a changed schema.
TEST_F(DBTableAliasTest, LeadsToItsTableAlsoWhenThatHasJustChanged) {
  NOT_FOR_GUESTS("another thread tells them of changes");
  struct Looking : DBFileUser {
    using DBFileUser::DBFileUser;
    DBTableProxy* ResetTableProxy(HBSerialKey<5> const& table) const override {
      if (std::function<void()> const act = std::exchange(meanwhile, nullptr)) act();
      return DBFileUser::ResetTableProxy(table);
    }
    mutable std::function<void()> meanwhile;
  };
  DBSchema schema(*user);
  HBSerialKey<5> const former = AddTable(schema, u"Former");
  HBSerialKey<5> const latter = AddTable(schema, u"Latter");
  HBSerialKey<5> const alias = AddAlias(schema, former, u"Either");
  ASSERT_EQ(schema.Commit(), 0);
  ASSERT_EQ(user->SetShareable(true), 0);
  SessionWith<Looking> other;
  std::shared_ptr<DBFileUser> theirs;
  ASSERT_EQ(other.OpenFileUser(theirs, engine.GetPath()), 0);
  static_cast<Looking&>(*theirs).meanwhile = [&] {
    ASSERT_EQ(Change<DBTableAlias>(schema.GetTableAliasCatalog(), alias,
                                   [&](DBTableAlias& either) { either.SetBaseTableKey(latter); }),
              0);
    ASSERT_EQ(schema.Commit(), 0);
    EXPECT_TRUE(theirs->FollowSchema());
  };
  EXPECT_EQ(theirs->GetTableProxy(alias).GetTableKey(), former);
  EXPECT_EQ(theirs->GetTableProxy(alias).GetTableKey(), latter);
}

}  // namespace
}  // namespace Velmar
