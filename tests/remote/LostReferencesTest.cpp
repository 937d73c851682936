#include <optional>

#include "../files/SessionWith.h"
#include "../find/RelatedTables.h"
#include "../peers/BadNetwork.h"
#include "Desk.h"

namespace Velmar {
namespace {

// A file of her own has notes about the orders of a shop elsewhere, which enter how many there are.
class LostReferencesTest : public Shared<RelatedTables> {
protected:
  // Where the host lives in another process, nobody here hears that he has opened something for her.
  struct User : DBFileUser {
    using DBFileUser::DBFileUser;
    DBAuthenticationInfo const& GetAuthenticationInfo() const override {
      if (sOpened) sCreateCount = sOpened;
      return DBFileUser::GetAuthenticationInfo();
    }
    static void KeepCount() { sOpened = sCreateCount; }
    static inline std::uint32_t sOpened = 0;
  };

  void SetUp() override {
    Shared::SetUp();
    way.emplace(address.GetPort());
    RCNetAddress around(u"127.0.0.1");
    around.SetPort(static_cast<std::uint16_t>(way->GetPort()));
    MakePathFromNetAddress(path, around, u"Shop");
    MakePathFromNetAddress(hostedDesk, around, u"Desk");
    HBSerialKey<5> const there = AddDesk(session, *file, orders, engine.GetPath("Desk.jkd12"), desk);
    DBSchema schema(*desk);
    ASSERT_EQ(schema.Open(), 0);
    notes = AddTable(schema, u"Notes", {{u"Who", kDataText}});
    ASSERT_EQ(schema.GetRelationCatalog().Open(), 0);
    DBRelation relation(schema.GetRelationCatalog(), KUnknown);
    ASSERT_EQ(relation.Create(), 0);
    ASSERT_EQ(relation.SetTables(notes.alias, there), 0);
    relation.AddJoinPredicate(
        DBJoinPred(DBJoinPred::kJoinEqual, FieldKey(schema.GetFieldCatalog(notes.base), u"Who"),
                   FieldKey(file->GetTableProxy(orders).GetFieldCatalog(), u"Customer")));
    ASSERT_EQ(relation.Commit(), 0);
    AddTo(schema, notes, {{u"Sold", kDataNumber, DBField::kEnterCalculation, 0, u"There::Quantity"}});
    ASSERT_EQ(schema.Commit(), 0);
    DBFileReference reference(*desk, DBTableAlias(desk->GetTableAliasCatalog(), there).GetBaseTableFileKey());
    ASSERT_EQ(reference.Open(), 0);
    ASSERT_TRUE(reference.Set({path}));
    ASSERT_EQ(reference.Commit(), 0);
    toShop = reference.GetKey();
    AddAccount(*desk, u"Ann", u"rose", DBPrivileges::KDataEntry());
    LetGuestsIn(*desk);
    ASSERT_EQ(desk->SetShareable(true), 0);
  }
  void TearDown() override { User::sOpened = 0; }

  // And hears of it.
  void LoseHost(DBFileUser& shop) {
    port = way->GetPort();
    way.reset();
    shop.GetMainFile()->GetConnection()->Disconnect();
    DBTransaction transaction;
    EXPECT_EQ(DBRecordCursor(shop, orders).Create(transaction), 20603);
  }
  void FindHost() {
    way.emplace(address.GetPort(), "127.0.0.1", port);
    User::KeepCount();
  }
  // Answers what the note says then, or why there is none.
  std::string Note(DBFileUser& hers) {
    DBTransaction transaction;
    DBRecordCursor note(hers, notes.alias);
    DBError error = note.Create(transaction);
    if (error == 0) error = PutIn(notes, note, transaction, {{u"Who", u"Ann"}});
    if (error == 0) error = transaction.Commit();
    return error == 0 ? Get(note, u"Sold") : "#" + std::to_string(error.GetCode());
  }

  Table notes;
  HBSerialKey<7> toShop;
  UniversalPath hostedDesk;
  int port = 0;
  std::shared_ptr<DBFileUser> desk;
  std::optional<BadNetwork> way;
  SessionWith<User> hers;
};

TEST_F(LostReferencesTest, NothingIsEnteredWithoutThem) {
  for (bool const isKnown : {true, false}) {
    SCOPED_TRACE(isKnown);
    std::shared_ptr<DBFileUser> shop;
    std::shared_ptr<DBFileUser> own;
    ASSERT_EQ(hers.OpenFileUser(shop, path, nullptr, {u"Admin", u""}), 0);
    ASSERT_EQ(hers.OpenFileUser(own, engine.GetPath("Desk.jkd12")), 0);
    if (isKnown) {
      EXPECT_EQ(Note(*own), "3");
    }
    EXPECT_TRUE(shop->GetAuthFileCatalog().GetRequiresAuthorization());
    LoseHost(*shop);
    for (int i = 0; i < 2; ++i) EXPECT_EQ(Note(*own), "#20603");
    FindHost();
    ASSERT_EQ(hers.ReconnectFile(*shop), 0);
    EXPECT_EQ(Note(*own), "3");
    User::sOpened = 0;
    ASSERT_EQ(hers.CloseFileUser(own), 0);
    ASSERT_EQ(hers.CloseFileUser(shop), 0);
  }
}

TEST_F(LostReferencesTest, AreFoundOnceTheirFileIsBack) {
  std::shared_ptr<DBFileUser> shop;
  std::shared_ptr<DBFileUser> hosted;
  std::shared_ptr<DBFileUser> found;
  ASSERT_EQ(hers.OpenFileUser(shop, path, nullptr, {u"Ann", u"rose"}), 0);
  ASSERT_EQ(hers.OpenFileUser(hosted, hostedDesk, nullptr, {u"Ann", u"rose"}), 0);
  LoseHost(*shop);
  EXPECT_NE(hosted->GetReferencedFileUser(toShop, found), 0);
  FindHost();
  for (DBFileUser* const user : {shop.get(), hosted.get()}) ASSERT_EQ(hers.ReconnectFile(*user), 0);
  EXPECT_EQ(hosted->GetReferencedFileUser(toShop, found), 0);
  EXPECT_EQ(found, shop);
}

// His login failed in the shop while its host was lost, and hers is refused there from then on.
TEST_F(LostReferencesTest, WhoLogsInMeanwhileGetsThemOnceTheirFileIsBack) {
  AddAccount(*file, u"Ben", u"lily", DBPrivileges::KDataEntry());
  AddAccount(*desk, u"Ben", u"lily", DBPrivileges::KDataEntry());
  DBSession his;
  std::shared_ptr<DBFileUser> other;
  std::shared_ptr<DBFileUser> own;
  std::shared_ptr<DBFileUser> shop;
  ASSERT_EQ(his.OpenFileUser(other, path, nullptr, {u"Admin", u""}), 0);
  ASSERT_EQ(hers.OpenFileUser(own, engine.GetPath("Desk.jkd12"), nullptr, {u"Ann", u"rose"}), 0);
  EXPECT_EQ(Note(*own), "3");
  LoseHost(*other);
  ASSERT_EQ(own->Relogin({u"Ben", u"lily"}, false, 1), 0);
  FindHost();
  ASSERT_EQ(his.ReconnectFile(*other), 0);
  EXPECT_EQ(Note(*own), "3");
  ASSERT_EQ(hers.OpenFileUser(shop, path, nullptr, {u"Ben", u"lily"}), 0);
  EXPECT_EQ(shop->GetUserNameW(), u"Ben");
  // Her former use of the shop is still there, and asks for nothing when its host is lost again.
  LoseHost(*shop);
  FindHost();
  EXPECT_EQ(hers.ReconnectFile(*shop), 0);
  EXPECT_EQ(Note(*own), "3");
}

}  // namespace
}  // namespace Velmar
