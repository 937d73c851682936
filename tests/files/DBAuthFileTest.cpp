#include "DBAuthFile.h"

#include <atomic>
#include <thread>

#include "../support/WaitFor.h"
#include "Engine.h"

namespace Velmar {
namespace {

class DBAuthFileTest : public ::testing::Test {
protected:
  void SetUp() override {
    ASSERT_EQ(session.CreateFileUser(shop, engine.GetPath("Shop.jkd12")), 0);
    ASSERT_EQ(session.CreateFileUser(stock, engine.GetPath("Stock.jkd12")), 0);
  }
  int OpenStockFromShop() {
    std::shared_ptr<DBFileUser> fileUser;
    return session.OpenFileUser(fileUser, engine.GetPath("Stock.jkd12"), shop.get()).GetCode();
  }

  Engine engine;
  DBSession session;
  std::shared_ptr<DBFileUser> shop;
  std::shared_ptr<DBFileUser> stock;
};

TEST_F(DBAuthFileTest, OnlyAuthorizedFilesOpenAnother) {
  EXPECT_EQ(stock->GetAuthFileCatalog().VerifyAuthorization(*stock), 0);
  EXPECT_EQ(OpenStockFromShop(), 825);
  EXPECT_EQ(session.CloseFileUser(stock), 0);
  EXPECT_EQ(OpenStockFromShop(), 825);
  ASSERT_EQ(session.OpenFileUser(stock, engine.GetPath("Stock.jkd12")), 0);
  ASSERT_EQ(DBAuthFileCatalog::AddAuthorization(*shop, *stock), 0);
  ASSERT_EQ(DBAuthFileCatalog::AddAuthorization(*shop, *stock), 0);  // again
  EXPECT_EQ(stock->GetAuthFileCatalog().GetMemberCount(), 3u);
  EXPECT_EQ(OpenStockFromShop(), 0);
  EXPECT_EQ(shop->GetAuthFileCatalog().VerifyAuthorization(*stock), 825);  // it leads one way
  EXPECT_EQ(session.CloseFileUser(stock), 0);
  EXPECT_EQ(OpenStockFromShop(), 0);

  // A token that was changed or taken elsewhere opens nothing.
  ASSERT_EQ(session.OpenFileUser(stock, engine.GetPath("Stock.jkd12")), 0);
  UUniqueID id;
  ASSERT_TRUE(stock->GetAuthFileCatalog().GetUUID(id));
  std::unique_ptr<DBAuthFile> const key = shop->GetAuthFileCatalog().Find(id, DBAuthFile::kThisMayOpen);
  ASSERT_TRUE(key);
  DBAuthFileTypeFilter filter(shop->GetAuthFileCatalog(), DBAuthFile::kThisMayOpen);
  EXPECT_TRUE(filter.MemberSatisfiesFilter(key->GetKey()));
  EXPECT_FALSE(key->GetAuthDate() == DateTime(1024, 1, 1, 0, 0, 0, 0));  // when nobody knows it
  DBAuthFileToken token;
  ASSERT_TRUE(key->GetAuthToken(token));
  unistring hex = token.ConvertToHex();
  EXPECT_FALSE(token.SetFromHex(hex + u"0"));
  hex[5] = hex[5] == u'0' ? u'1' : u'0';
  ASSERT_TRUE(token.SetFromHex(hex));
  ASSERT_EQ(key->Open(), 0);
  key->SetAuthToken(token);
  ASSERT_EQ(key->Commit(), 0);
  EXPECT_EQ(OpenStockFromShop(), 825);
}

// They have one identity. Some are copied before they are authorised, others after it.
TEST_F(DBAuthFileTest, CopiesAreAuthorizedBesideEachOther) {
  std::vector<std::shared_ptr<DBFileUser>> shops{shop};
  auto const add = [&](char const* name) {
    ASSERT_EQ(session.OpenFileUser(shops.emplace_back(), engine.GetPath(name)), 0);
  };
  ASSERT_EQ(shop->Copy(engine.GetPath("Shop 2025.jkd12")), 0);
  ASSERT_EQ(shop->CopyCompressed(engine.GetPath("Shop 2026.jkd12"), true), 0);
  add("Shop 2025.jkd12");
  add("Shop 2026.jkd12");
  auto const authorizeAll = [&] {
    for (std::shared_ptr<DBFileUser> const& each : shops) {
      ASSERT_EQ(DBAuthFileCatalog::AddAuthorization(*each, *stock), 0);
      ASSERT_EQ(DBAuthFileCatalog::AddAuthorization(*stock, *each), 0);
    }
  };
  authorizeAll();
  ASSERT_EQ(shop->Copy(engine.GetPath("Shop 2027.jkd12")), 0);
  add("Shop 2027.jkd12");
  authorizeAll();
  std::uint64_t const count = stock->GetAuthFileCatalog().GetMemberCount();
  authorizeAll();
  EXPECT_EQ(stock->GetAuthFileCatalog().GetMemberCount(), count);
  for (std::shared_ptr<DBFileUser> const& each : shops) {
    SCOPED_TRACE(each->GetUniversalPath().GetName().ToUTF8());
    EXPECT_EQ(stock->GetAuthFileCatalog().VerifyAuthorization(*each), 0);
    EXPECT_EQ(each->GetAuthFileCatalog().VerifyAuthorization(*stock), 0);
    EXPECT_EQ(each->GetAuthFileCatalog().VerifyAuthorization(*each), 0);
  }
}

// The application shows the question in a window, whose thread opens another file for it.
struct Asking : DBSession {
  Asking(UniversalPath const& help, std::shared_ptr<DBFileUser>* last) : help(help), last(last) {}
  DBError AddAuthorization(DBError const& error, DBFileUser& parent, DBFileUser& fileUser) override {
    if (last) {
      last->reset();
      return error;
    }
    ExpectOthersToOpenFiles();
    return DBAuthFileCatalog::AddAuthorization(parent, fileUser);
  }
  DBError DestroyFileUser(DBFileUser& fileUser) override {
    if (!window.joinable()) ExpectOthersToOpenFiles();
    return DBSession::DestroyFileUser(fileUser);
  }
  void ExpectOthersToOpenFiles() {
    window = std::jthread([this] {
      DBSession other;
      std::shared_ptr<DBFileUser> opened;
      EXPECT_EQ((isOwnWindow ? *this : other).CreateFileUser(opened, help), 0);
      hasOpened = true;
    });
    EXPECT_TRUE(WaitFor([this] { return hasOpened.load(); }));
  }
  UniversalPath const help;
  std::shared_ptr<DBFileUser>* const last;  // whoever else has the file lets it go, and it is refused
  bool isOwnWindow = false;                 // one of the same session
  std::atomic<bool> hasOpened{false};
  std::jthread window;
};

// When it is refused, nobody else may have the file any more. What ends with it may wait for others who open theirs.
TEST_F(DBAuthFileTest, OthersOpenFilesWhileSomebodyIsAskedForIt) {
  shop.reset();
  stock.reset();
  ASSERT_EQ(session.CloseAllFileUsers(), 0);
  for (bool const refuses : {false, true}) {
    SCOPED_TRACE(refuses);
    Asking asking(engine.GetPath(refuses ? "More help.jkd12" : "Help.jkd12"), refuses ? &stock : nullptr);
    std::shared_ptr<DBFileUser> parent;
    ASSERT_EQ(asking.OpenFileUser(parent, engine.GetPath(refuses ? "Help.jkd12" : "Shop.jkd12")), 0);
    ASSERT_EQ(asking.OpenFileUser(stock, engine.GetPath("Stock.jkd12")), 0);
    std::shared_ptr<DBFileUser> again;
    EXPECT_EQ(asking.OpenFileUser(again, engine.GetPath("Stock.jkd12"), parent.get()) != 0, refuses);
    EXPECT_TRUE(asking.hasOpened);
    stock.reset();
  }
}

TEST_F(DBAuthFileTest, ASessionOpensOtherFilesWhileItIsAskedForANewOne) {
  shop.reset();
  stock.reset();
  ASSERT_EQ(session.CloseAllFileUsers(), 0);
  Asking asking(engine.GetPath("Help.jkd12"), nullptr);
  asking.isOwnWindow = true;
  ASSERT_EQ(asking.OpenFileUser(shop, engine.GetPath("Shop.jkd12")), 0);
  EXPECT_EQ(asking.OpenFileUser(stock, engine.GetPath("Stock.jkd12"), shop.get()), 0);
  EXPECT_TRUE(asking.hasOpened);
  std::shared_ptr<DBFileUser> found;
  EXPECT_TRUE(asking.FindFileUser(found, {engine.GetPath("Stock.jkd12")}, nullptr, nullptr));
  shop.reset();
  stock.reset();
}

TEST_F(DBAuthFileTest, RefusesFilesWithForeignChanges) {
  // Whether others need an authorisation, and the hash of one.
  unsigned char const values[][8] = {{6, 1, 0x17, 1, 4, 1, 1}, {6, 1, 0x17, 1, 4, 1, 5}};
  HBKey<30> flag{HBKey<7>(values[0])};
  flag.Append(HBKey<2>(0xF0));
  HBKey<30> hash{HBKey<7>(values[1])};
  hash.Append(HBKey<2>(2), HBKey<2>(13));
  for (HBKey<30> const& path : {flag, hash}) {
    SCOPED_TRACE(path.KeyToText().ToUTF8());
    HBPosition root(stock->GetMainFile(), KNull);
    unsigned char bytes[64];
    std::uint32_t size = 0;
    root.Get(path, bytes, size, sizeof bytes);
    ASSERT_GE(size, 4u);
    bytes[3] ^= 1;
    root.Put(path, bytes, size);
    EXPECT_TRUE(stock->GetAuthFileCatalog().HasBeenTampered());
    bytes[3] ^= 1;
    root.Put(path, bytes, size);
    EXPECT_FALSE(stock->GetAuthFileCatalog().HasBeenTampered());
  }
}

}  // namespace
}  // namespace Velmar
