#include "DBUserAccount.h"

#include <fstream>
#include <functional>
#include <iterator>
#include <thread>
#include <utility>

#include "Accounts.h"
#include "CloudFactory.h"
#include "DBFunction.h"
#include "DBMetaTree.h"
#include "DBPrivilegeExtensions.h"
#include "DBPrivileges.h"
#include "Engine.h"
#include "HBSupplier.h"
#include "support/ApplicationInfo.h"

namespace Velmar {
namespace {

class DBUserAccountTest : public ::testing::Test {
protected:
  void SetUp() override {
    ASSERT_EQ(session.CreateFileUser(file, engine.GetPath()), 0);
    ASSERT_EQ(file->SetShareable(true), 0);
  }

  // Somebody else at work with the file.
  struct Login {
    Login(DBUserAccountTest& test, unistring const& name, unistring const& password)
        : error(session.OpenFileUser(file, test.engine.GetPath(), nullptr, {name, password}).GetCode()) {}
    DBSession session;
    std::shared_ptr<DBFileUser> file;
    int error;
  };

  template <class Change>
  void ChangeAccount(unistring const& name, Change change) {
    DBUserAccount account(*file, name);
    ASSERT_EQ(account.Open(), 0);
    change(account);
    ASSERT_EQ(account.Commit(), 0);
  }
  HBSerialKey<7> AddSet(unistring const& name, std::uint16_t options, std::uint16_t days = 0,
                        std::uint16_t minLength = 0) {
    DBPrivileges set(*file, KUnknown);
    EXPECT_EQ(set.Duplicate(DBPrivileges(*file, DBPrivileges::KDataEntry())), 0);
    EXPECT_EQ(set.SetName(name), 0);
    set.SetFileOptions(options);
    set.SetPasswordExpiration(days);
    set.SetMinPasswordLength(minLength);
    EXPECT_EQ(set.Commit(), 0);
    return set.GetKey();
  }
  std::string Stored(HBAbstractKey const& catalog, HBAbstractKey const& member,
                     HBKey<15> const& value) const {
    HBKey<255> path;
    path.Concat(catalog, KItems, member, value);
    unsigned char bytes[64];
    std::uint32_t size = 0;
    HBPosition(file->GetMainFile(), KNull).Get(path, bytes, size, sizeof bytes);
    return CRC::ConvertDataToBase16String(bytes, size).ToUTF8();
  }

  Engine engine;
  DBSession session;
  std::shared_ptr<DBFileUser> file;
};

TEST_F(DBUserAccountTest, NewFileHasItsAccountsAndSets) {
  DBUserAccountCatalog& accounts = file->GetUserAccountCatalog();
  EXPECT_EQ(accounts.GetMemberCount(), 2u);
  DBUserAccount const guest(*file, DBUserAccount::KGuestAccount());
  EXPECT_FALSE(guest.IsEnabled());
  EXPECT_EQ(guest.GetPrivilegesKey(), DBPrivileges::KReadOnly());
  EXPECT_EQ(guest.TestQNPassword(DBUserAccount::sGuestAccountName, false), 210);
  EXPECT_EQ(guest.TestQNPassword(DBUserAccount::sGuestAccountName, true), 0);
  DBUserAccount const admin(*file, u"admin");
  EXPECT_EQ(admin.GetName(), u"Admin");
  EXPECT_TRUE(admin.IsEnabled());
  EXPECT_EQ(admin.GetPrivilegesKey(), DBPrivileges::KFullAccess());
  EXPECT_TRUE(accounts.IsInsecure());
  EXPECT_EQ(file->GetAuthenticationInfo(), DBAuthenticationInfo(u"Admin", u""));

  // As files have them everywhere: levels of tables, options, and access to layouts, scripts and value lists.
  struct {
    int key;
    char const* values[5];
  } const sets[] = {{1, {"5503", "9FFF", "DF", "D7", "D7"}},
                    {2, {"5503", "0304", "DE", "D6", "D6"}},
                    {3, {"1003", "0304", "DE", "D6", "D6"}}};
  unsigned char const objects[][6] = {{4, 1, 9, 1, 4}, {4, 1, 9, 1, 0x11}, {4, 1, 9, 1, 0x21}};
  HBKey<15> const places[] = {HBKey<2>(2), HBKey<2>(10), HBKey<15>(objects[0]), HBKey<15>(objects[1]),
                              HBKey<15>(objects[2])};
  for (auto const& set : sets) {
    for (int i = 0; i < 5; ++i)
      EXPECT_EQ(Stored(KPrivileges, HBKey<2>(set.key), places[i]), set.values[i]) << set.key << " " << i;
  }
  DBPrivilegeExtensionsCatalog& extensions = file->GetPrivilegeExtensionsCatalog();
  EXPECT_TRUE(extensions.IsEnabled(u"qnreauthenticate10"));
  EXPECT_FALSE(extensions.IsEnabled(u"qnapp"));
  EXPECT_EQ(
      DBPrivilegeExtensions(*file, DBPrivilegeExtensions::kReauthenticate10).GetPrivilegeSetList().size(),
      3u);
}

// Keyboards and machines differ in how they write an accented letter.
TEST_F(DBUserAccountTest, AccentsAreTheSameHoweverTheyAreTyped) {
  unistring const names[] = {u"Zo\u00EB", u"Zoe\u0308"};
  unistring const passwords[] = {u"\u00E9t\u00E9", u"e\u0301te\u0301"};
  for (unistring const& name : names) {
    for (unistring const& password : passwords) {
      AddAccount(*file, name, password, DBPrivileges::KDataEntry());
      for (unistring const& typedName : names) {
        for (unistring const& typed : passwords) EXPECT_EQ(Login(*this, typedName, typed).error, 0);
      }
      EXPECT_EQ(DBUserAccount(*file, name).TestQNPassword(u"ete", false), 212);
      EXPECT_EQ(DBUserAccount(*file, name).Delete(), 0);
    }
  }
  AddAccount(*file, names[0], u"rose", DBPrivileges::KDataEntry());
  EXPECT_EQ(Login(*this, u"Zoe", u"rose").error, 212);
}

TEST_F(DBUserAccountTest, PasswordGuardsTheFileAndIsNotInIt) {
  unistring const password = u"Correct Horse";
  ChangeAccount(u"Admin",
                [&](DBUserAccount& account) { EXPECT_EQ(account.SetPassword(password, false), 0); });
  EXPECT_FALSE(file->GetUserAccountCatalog().IsInsecure());
  ASSERT_EQ(session.CloseFileUser(file), 0);
  EXPECT_EQ(session.OpenFileUser(file, engine.GetPath()), 212);
  EXPECT_EQ(Login(*this, u"Admin", u"correct horse").error, 212);
  EXPECT_EQ(Login(*this, u"ADMIN", password).error, 0);

  std::ifstream stream(engine.GetPath().StdioPath(), std::ios::binary);
  std::string const bytes{std::istreambuf_iterator<char>(stream), {}};
  ASSERT_GT(bytes.size(), 4096u);
  EXPECT_EQ(bytes.find("Correct Horse"), std::string::npos);
  EXPECT_EQ(bytes.find(std::string(reinterpret_cast<char const*>(password.data()), password.size() * 2)),
            std::string::npos);
}

TEST_F(DBUserAccountTest, ChecksLogins) {
  HBSerialKey<7> const monthly = AddSet(u"Monthly", 0x6304, 30);
  AddAccount(*file, u"Ann", u"one", DBPrivileges::KReadOnly());
  AddAccount(*file, u"Off", u"one", DBPrivileges::KReadOnly());
  AddAccount(*file, u"New", u"one", DBPrivileges::KReadOnly());
  AddAccount(*file, u"Late", u"one", monthly);
  AddAccount(*file, u"Timely", u"one", monthly);
  AddAccount(*file, u"Elsewhere", u"one", DBPrivileges::KReadOnly());
  ChangeAccount(u"Off", [](DBUserAccount& account) { account.SetEnabled(false); });
  ChangeAccount(u"New", [](DBUserAccount& account) { account.SetForceExpire(true); });
  ChangeAccount(u"Elsewhere",
                [](DBUserAccount& account) { account.SetUserType(DBUserAccount::UserType(4)); });
  auto const setAge = [&](unistring const& name, int days) {
    ChangeAccount(name, [&](DBUserAccount& account) {
      DateTime then = DateTime::Now();
      then.SetDaysSinceEpoch(then.GetDaysSinceEpoch() - days);
      account.SetMemberData(HBKey<2>(10), DBDateTimeKey(then, false));
    });
  };
  setAge(u"Late", 30);
  setAge(u"Timely", 29);

  struct {
    char16_t const* name;
    char16_t const* password;
    int error;
  } const cases[] = {{u"Ann", u"one", 0},
                     {u"aNN", u"one", 0},
                     {u"Ann", u"One", 212},
                     {u"Ann", u"", 212},
                     {u"Nobody", u"one", 212},
                     {u"Off", u"one", 210},
                     {u"Off", u"two", 210},
                     {u"New", u"one", 211},
                     {u"New", u"two", 212},
                     {u"Late", u"one", 211},
                     {u"Timely", u"one", 0},
                     {u"Elsewhere", u"Elsewhere", 212},
                     {u"[\uE002]", u"[\uE002]", 210}};
  for (auto const& c : cases) {
    SCOPED_TRACE(unistring(c.name).ToUTF8() + "/" + unistring(c.password).ToUTF8());
    HBKey<15> account(KUnknown);
    EXPECT_EQ(DBUserAccountCatalog::InternalAuthenticator(file.get(), {c.name, c.password}, account),
              c.error);
    EXPECT_EQ(account, file->GetUserAccountCatalog().GetKeyByName(
                           c.error == 212 && unistring(c.name) == u"Elsewhere" ? u"Nobody" : c.name));
  }
}

// Others edit their tables meanwhile.
TEST_F(DBUserAccountTest, AccountsThatTheFileKeepsFromNowOnHaveNoPassword) {
  AddAccount(*file, u"Ann", u"one", DBPrivileges::KReadOnly());
  ChangeAccount(u"Ann", [](DBUserAccount& account) { account.SetUserType(DBUserAccount::UserType(1)); });
  ChangeAccount(u"Ann", [&](DBUserAccount& account) {
    account.SetUserType(DBUserAccount::kInternal);
    file->NotifyCatalogChange(KNull, false);
  });
  EXPECT_EQ(DBUserAccount(*file, u"Ann").TestQNPassword(u"", false), 0);
}

TEST_F(DBUserAccountTest, FilesOpenByThemselvesForTheirUsualLogin) {
  AddAccount(*file, u"Ann", u"Sunflower", DBPrivileges::KReadOnly());
  DBUserAccountCatalog& accounts = file->GetUserAccountCatalog();
  ASSERT_EQ(accounts.Open(), 0);
  accounts.SetDocumentDefaultUserName(u"Ann");
  accounts.SetDocumentDefaultPassword(u"Sunflower");
  ASSERT_EQ(accounts.Commit(), 0);
  ASSERT_EQ(session.CloseFileUser(file), 0);
  ASSERT_EQ(session.OpenFileUser(file, engine.GetPath()), 0);
  EXPECT_EQ(file->GetUserNameW(), u"Ann");
}

TEST_F(DBUserAccountTest, UsersChangeTheirOwnPasswordsByTheRules) {
  AddAccount(*file, u"Ann", u"Sunflower", AddSet(u"Eight", 0x6304, 0, 8));
  AddAccount(*file, u"Ben", u"Sunflower", AddSet(u"Fixed", 0x6300));
  ChangeAccount(u"Ann", [](DBUserAccount& account) { account.SetForceExpire(true); });
  ChangeAccount(u"Ann",
                [](DBUserAccount& account) { EXPECT_EQ(account.SetPassword(u"Sunflower", false), 0); });
  EXPECT_TRUE(DBUserAccount(*file, u"Ann").IsForceExpire());  // not Ann has changed it
  ChangeAccount(u"Ann", [](DBUserAccount& account) { account.SetForceExpire(false); });

  Login ann(*this, u"Ann", u"Sunflower");
  ASSERT_EQ(ann.error, 0);
  DBUserAccount account(*ann.file, u"Ann");
  ASSERT_EQ(account.Open(), 0);
  EXPECT_EQ(account.SetPassword(unistring(101, u'x'), true), 11);
  DBError const tooShort = account.SetPassword(u"Tulip", true);
  EXPECT_EQ(tooShort, 208);
  ASSERT_TRUE(DBMinPassLengthError::Retrieve(tooShort));
  EXPECT_EQ(DBMinPassLengthError::Retrieve(tooShort)->GetMinLength(), 8);
  EXPECT_EQ(account.SetPassword(u"Sunflower", true), 209);
  EXPECT_EQ(account.SetPassword(u"Chrysanthemum", true), 0);
  // Characters count as people see them, here and when they log in.
  unistring roses;
  for (int i = 0; i < 60; ++i) roses += u"\U0001F339";
  EXPECT_EQ(account.SetPassword(roses, true), 0);
  // What else there is to an account is not theirs.
  account.SetPrivilegesKey(DBPrivileges::KDataEntry());
  account.SetEnabled(false);
  EXPECT_EQ(account.SetName(u"Anna"), 207);
  EXPECT_EQ(account.Commit(), 0);
  EXPECT_EQ(Login(*this, u"Ann", roses).error, 0);
  ASSERT_EQ(account.Open(), 0);
  EXPECT_EQ(account.SetPassword(u"Chrysanthemum", true), 0);
  EXPECT_EQ(account.Commit(), 0);
  // Who has come in with a former password may not be Ann.
  ChangeAccount(u"Ann", [](DBUserAccount& found) { EXPECT_EQ(found.SetPassword(u"Sunflower", false), 0); });
  ASSERT_EQ(account.Open(), 0);
  EXPECT_EQ(account.SetPassword(u"Chrysanthemum", true), 206);
  account.Abort();
  EXPECT_FALSE(file->GetUserAccountCatalog().HasBeenTampered());

  Login ben(*this, u"Ben", u"Sunflower");
  DBUserAccount fixed(*ben.file, u"Ben");
  ASSERT_EQ(fixed.Open(), 0);
  EXPECT_EQ(fixed.SetPassword(u"Rose", true), 206);
}

// He may be thinking of a new password for hours.
TEST_F(DBUserAccountTest, NobodyKeepsAdministratorsFromHisAccount) {
  AddAccount(*file, u"Ann", u"Sunflower", AddSet(u"Clerks", 0x6304));
  Login ann(*this, u"Ann", u"Sunflower");
  ASSERT_EQ(ann.error, 0);
  DBUserAccount own(*ann.file, u"Ann");
  ASSERT_EQ(own.Open(), 0);
  ASSERT_EQ(own.SetPassword(u"Tulip", true), 0);
  DBUserAccount account(*file, u"Ann");
  ASSERT_EQ(account.Open(), 0);
  EXPECT_EQ(own.Commit(false), 8003);
  ASSERT_EQ(account.SetPassword(u"Rose", false), 0);
  ASSERT_EQ(account.Commit(), 0);
  EXPECT_EQ(own.Commit(), 8003);
  EXPECT_EQ(Login(*this, u"Ann", u"Rose").error, 0);

  ann.file->SetUpdatedPassword(u"Rose");
  ASSERT_EQ(own.Open(), 0);
  ASSERT_EQ(own.SetPassword(u"Lily", true), 0);
  ASSERT_EQ(own.Open(), 0);
  ASSERT_EQ(file->GetUserAccountCatalog().Open(), 0);
  EXPECT_EQ(own.Commit(), 0);  // of the inner edit
  EXPECT_EQ(own.Commit(false), 8003);
  file->GetUserAccountCatalog().Abort();
  EXPECT_EQ(own.Commit(), 0);
  EXPECT_EQ(Login(*this, u"Ann", u"Lily").error, 0);
  ASSERT_EQ(own.Open(), 0);
  EXPECT_EQ(DBUserAccount(*file, u"Ann").Delete(), 0);
  EXPECT_EQ(own.Commit(), 8003);
  EXPECT_FALSE(DBUserAccount(*file, u"Ann").Exists());
}

// There the key of its privilege set may be that of another one.
TEST_F(DBUserAccountTest, CopiesInOtherFilesMayDoNoMoreThanTheOriginal) {
  HBSerialKey<7> const clerks = AddSet(u"Clerks", 0x6304);
  AddAccount(*file, u"Ann", u"x", clerks);
  AddAccount(*file, u"Ben", u"x", DBPrivileges::KReadOnly());
  DBPrivilegeExtensions exports(*file, KUnknown);
  ASSERT_EQ(exports.Create(), 0);
  ASSERT_EQ(exports.SetName(u"export"), 0);
  for (HBSerialKey<7> const& set : {DBPrivileges::KReadOnly(), clerks, AddSet(u"Visitors", 0x6304)})
    exports.AddPrivilegeSet(set);
  ASSERT_EQ(exports.Commit(), 0);
  std::shared_ptr<DBFileUser> const original = file;
  ASSERT_EQ(session.CreateFileUser(file, engine.GetPath("Office.jkd12")), 0);
  ASSERT_EQ(AddSet(u"Managers", 0x6314), clerks);
  DBPrivilegeExtensions copy(*file, KUnknown);
  ASSERT_EQ(copy.Duplicate(exports), 0);
  EXPECT_EQ(copy.Commit(), 0);
  DBUserAccount ann(*file, KUnknown);
  ASSERT_EQ(ann.Duplicate(DBUserAccount(*original, u"Ann")), 0);
  EXPECT_EQ(ann.Commit(false), kErrorNoPrivilegeSet);
  ann.SetPrivilegesKey(AddSet(u"Clerks", 0x6304));
  EXPECT_EQ(ann.Commit(), 0);
  DBUserAccount ben(*file, KUnknown);
  ASSERT_EQ(ben.Duplicate(DBUserAccount(*original, u"Ben")), 0);
  EXPECT_EQ(ben.Commit(), 0);
  EXPECT_EQ(DBUserAccount(*file, u"Ben").GetPrivilegesKey(), DBPrivileges::KReadOnly());
  EXPECT_EQ(copy.GetPrivilegeSetList(), std::vector{DBPrivileges::KReadOnly()});
}

TEST_F(DBUserAccountTest, OnlyFullAccessGivesFullAccess) {
  AddAccount(*file, u"Office", u"x", AddSet(u"Managers", 0x6314));
  AddAccount(*file, u"Ann", u"x", DBPrivileges::KReadOnly());
  Login office(*this, u"Office", u"x");
  ASSERT_EQ(office.error, 0);
  DBUserAccount account(*office.file, u"Ann");
  ASSERT_EQ(account.Open(), 0);
  account.SetPrivilegesKey(DBPrivileges::KFullAccess());
  EXPECT_EQ(account.GetPrivilegesKey(), DBPrivileges::KReadOnly());
  account.SetPrivilegesKey(DBPrivileges::KDataEntry());
  EXPECT_EQ(account.GetPrivilegesKey(), DBPrivileges::KDataEntry());
  EXPECT_EQ(account.Commit(), 0);

  DBUserAccount admin(*office.file, u"Admin");
  EXPECT_EQ(admin.Open(), 207);
  EXPECT_EQ(DBUserAccount(*office.file, KUnknown).Duplicate(admin), 207);
  EXPECT_EQ(DBUserAccount(*file, KUnknown).Duplicate(DBUserAccount(*file, KIndex)), 216);
  EXPECT_EQ(office.file->GetPrivilegesCatalog().Open(), 207);
  EXPECT_EQ(office.file->GetPrivilegeExtensionsCatalog().Open(), 207);
  Login ann(*this, u"Ann", u"x");
  EXPECT_EQ(DBUserAccount(*ann.file, u"Office").Open(), 207);
  EXPECT_EQ(DBUserAccount(*ann.file, KUnknown).Create(), 207);
  EXPECT_EQ(ann.file->GetUserAccountCatalog().Open(), 207);
}

// Others change some right meanwhile, and so everybody looks for his own.
TEST_F(DBUserAccountTest, RightsFollowNoEditThatIsGivenUp) {
  AddAccount(*file, u"Ann", u"x", DBPrivileges::KFullAccess());
  ASSERT_EQ(file->SetShareable(true), 0);
  Login ann(*this, u"Ann", u"x");
  ASSERT_EQ(ann.error, 0);
  DBUserAccountCatalog& accounts = ann.file->GetUserAccountCatalog();
  for (bool const isKept : {false, true}) {
    ASSERT_EQ(accounts.Open(), 0);
    DBUserAccount account(accounts, u"Ann");
    ASSERT_EQ(account.Open(), 0);
    account.SetPrivilegesKey(DBPrivileges::KReadOnly());
    ASSERT_EQ(account.Commit(), 0);
    AddSet(isKept ? u"Second" : u"First", 0x6304);
    EXPECT_TRUE(ann.file->HasGlobalAccess());
    EXPECT_NE(DBUserAccount(*file, u"Ann").Open(), 0);
    if (isKept) {
      EXPECT_EQ(accounts.Commit(), 0);
    } else {
      accounts.Abort();
    }
    EXPECT_EQ(ann.file->HasGlobalAccess(), !isKept);
  }
}

// A thread may just be looking for what the former user may do. Here it asks for his account's status, which is missing.
TEST_F(DBUserAccountTest, NobodyKeepsTheRightsOfTheFormerUser) {
  AddAccount(*file, u"Ann", u"x", DBPrivileges::KReadOnly());
  HBKey<15> const ann(DBUserAccount(*file, unistring(u"Ann")).GetKey());
  struct LogsIn : HBSupplier {
    bool Supply(HBAbstractKey const&, std::uint64_t) override {
      if (auto const login = std::exchange(logIn, nullptr)) login();
      return false;
    }
    Found SupplyTree(HBAbstractKey const&, std::uint64_t, std::string&) override { return kNothing; }
    void SupplyBelow(HBAbstractKey const&) override {}
    void SupplyRows(HBAbstractKey const&, std::uint64_t, std::size_t) override {}
    void SupplyRows(HBAbstractKey const&, std::span<std::uint64_t const>) override {}
    bool ShouldAsk(HBAbstractKey const&) override { return false; }
    std::size_t CountMissing(HBAbstractKey const&, std::span<std::uint64_t const>) override { return 0; }
    std::function<void()> logIn;
  } meanwhile;
  meanwhile.logIn = [&] { std::jthread([&] { file->SetPrivileges(ann, false); }).join(); };
  HBKey<255> status;
  status.Concat(KUserAccounts, KItems, file->GetUserAccountKey(), HBKey<2>(0x0A));
  HBPosition(file->GetMainFile(), KNull).Delete(status);
  EXPECT_TRUE(file->HasGlobalAccess());
  file->GetMainFile()->TouchRights();
  file->GetMainFile()->SetSupplier(&meanwhile);
  EXPECT_FALSE(file->HasGlobalAccess());
  file->GetMainFile()->SetSupplier(nullptr);
  EXPECT_FALSE(meanwhile.logIn);
  EXPECT_FALSE(file->HasGlobalAccess());
}

// An account may have got a set whose edit is given up later.
TEST_F(DBUserAccountTest, NobodyInheritsTheNextSet) {
  AddAccount(*file, u"Ann", u"x", DBPrivileges::KFullAccess());
  Login ann(*this, u"Ann", u"x");
  ASSERT_EQ(ann.error, 0);
  for (DBFileUser* const editor : {file.get(), ann.file.get()}) {
    DBPrivilegesCatalog& sets = editor->GetPrivilegesCatalog();
    ASSERT_EQ(sets.Open(), 0);
    DBPrivileges nothing(sets, KUnknown);
    ASSERT_EQ(nothing.Create(), 0);
    ASSERT_EQ(nothing.SetName(u"Nothing"), 0);
    ASSERT_EQ(nothing.Commit(), 0);
    HBSerialKey<7> const given(nothing.GetKey());
    unistring const name = editor == file.get() ? u"Clerk" : u"Guest's clerk";
    AddAccount(*editor, name, u"x", given);
    sets.Abort();
    EXPECT_FALSE(sets.MemberExists(given));
    EXPECT_NE(AddSet(editor == file.get() ? u"Bosses" : u"Others", 0x6304), given);
    Login const clerk(*this, name, u"x");
    EXPECT_TRUE(!clerk.file || clerk.file->GetPrivilegeSetNameNonLocalized().empty());
  }
  EXPECT_FALSE(file->GetPrivilegesCatalog().HasBeenTampered());

  // Others know the last key, too.
  DBFunctionCatalog& functions = file->GetFunctionCatalog();
  DBFunctionCatalog& theirs = ann.file->GetFunctionCatalog();
  HBKey<7> former(KNull);
  HBKey<7> given(KNull);
  HBKey<7> next(KNull);
  ASSERT_EQ(theirs.GenerateMemberKey(former), 0);
  ASSERT_EQ(functions.Open(), 0);
  ASSERT_EQ(functions.GenerateMemberKey(given), 0);
  functions.Abort();
  ASSERT_EQ(theirs.GenerateMemberKey(next), 0);
  EXPECT_LT(given, next);
}

TEST_F(DBUserAccountTest, AccountsAndSetsMustBeSound) {
  DBUserAccount account(*file, KUnknown);
  ASSERT_EQ(account.Create(), 0);
  EXPECT_EQ(account.SetName(u"ADMIN"), 12);
  EXPECT_EQ(account.SetName(u" Ann"), 8200);
  EXPECT_EQ(account.Commit(false), 208);  // no password
  EXPECT_EQ(account.SetPassword(u"", false), 0);
  EXPECT_EQ(account.Commit(false), 109);  // no privileges
  account.SetUserType(DBUserAccount::kZOROUser);
  EXPECT_EQ(account.SetName(u"Ann"), 11);
  EXPECT_EQ(account.SetZOROName(u"T1", u"Team", u"ann@example.com", u""), 0);
  EXPECT_EQ(account.GetUserAccountName(), u"Team:ann@example.com");
  CloudFactory::TestWith(1);  // where nobody knows the cloud
  EXPECT_EQ(account.SetZOROName(u"T1", u"", u"P1", u""), 0);
  EXPECT_EQ(account.GetUserAccountName(), u"T1:P1");
  CloudFactory::TestWith(0);
  account.Abort();

  DBUserAccountCatalog& accounts = file->GetUserAccountCatalog();
  ASSERT_EQ(accounts.Open(), 0);
  ChangeAccount(u"Admin", [](DBUserAccount& admin) { admin.SetEnabled(false); });
  EXPECT_EQ(accounts.Commit(), 9);  // nobody could log in any more
  DBUserAccount admin(*file, u"Admin");
  EXPECT_TRUE(admin.IsEnabled());
  ASSERT_EQ(admin.Open(), 0);
  EXPECT_EQ(admin.SetPassword(u"Rose", true), 0);
  admin.SetEnabled(false);
  EXPECT_EQ(admin.Commit(), 9);
  EXPECT_EQ(admin.Commit(), 0);                // of nothing
  EXPECT_EQ(file->GetUpdatedPassword(), u"");  // by which he comes in, as before

  HBSerialKey<7> const used = AddSet(u"Used", 0x6304);
  AddAccount(*file, u"Ben", u"", used);
  EXPECT_EQ(DBPrivileges(*file, used).Delete(), 8401);
  EXPECT_EQ(DBPrivileges(*file, DBPrivileges::KReadOnly()).Open(), 217);
  EXPECT_EQ(DBPrivileges(*file, KUnknown).Duplicate(DBPrivileges(*file, KIndex)), 8402);
  DBPrivileges set(*file, used);
  ASSERT_EQ(set.Open(), 0);
  set.SetFileOptions(0x6305);
  EXPECT_EQ(set.Commit(false), 8403);
  auto const all = DBAccessLevel::kReadWrite;
  set.SetDefaultApplicationAccess(KValueLists, {all, all, all, all});
  EXPECT_EQ(set.Commit(), 0);
}

TEST_F(DBUserAccountTest, WhatIsOpenEndsWithItsFile) {
  DBUserAccount account(*file, KUnknown);
  ASSERT_EQ(account.Create(), 0);
  ASSERT_EQ(session.CloseFileUser(file), 0);
  EXPECT_EQ(account.Commit(), kErrorNotOpenForChange);
}

TEST_F(DBUserAccountTest, ObjectsHaveRightsOfTheirOwn) {
  using Level = DBAccessLevel;
  DBPrivileges::AccessQuad const none = {Level::kNone, Level::kNone, Level::kNone, Level::kReadWrite};
  DBPrivileges::AccessQuad const all = {Level::kReadWrite, Level::kReadOnly, Level::kNone, Level::kReadWrite};
  HBSerialKey<7> const few(7);
  HBSerialKey<7> const many(200);
  DBPrivileges set(*file, AddSet(u"Designers", 0x6304));
  ASSERT_EQ(set.Open(), 0);
  set.SetDefaultApplicationAccess(KLayoutDefs, none);
  set.SetApplicationAccess(KLayoutDefs, many, all);
  set.SetApplicationAccess(KScriptDefs, few, all);
  ASSERT_EQ(set.Commit(), 0);
  EXPECT_EQ(set.GetApplicationAccess(KLayoutDefs, many), all);
  EXPECT_EQ(set.GetApplicationAccess(KLayoutDefs, few), none);
  EXPECT_EQ(set.GetMaxApplicationAccess(KLayoutDefs, 0), Level::kReadWrite);
  EXPECT_EQ(set.GetMaxApplicationAccess(KLayoutDefs, 2), Level::kNone);
  EXPECT_TRUE(set.AllApplicationAccessDefaulted(KValueLists));

  ASSERT_EQ(set.Open(), 0);
  set.ResetAllApplicationAccess(KLayoutDefs);
  ASSERT_EQ(set.Commit(), 0);
  EXPECT_TRUE(set.AllApplicationAccessDefaulted(KLayoutDefs));
  EXPECT_EQ(set.GetDefaultApplicationAccess(KLayoutDefs), none);
  EXPECT_EQ(set.GetApplicationAccess(KScriptDefs, few), all);  // scripts are another kind
  EXPECT_FALSE(file->GetPrivilegesCatalog().HasBeenTampered());
}

// Passwords of older versions have no check bytes.
TEST_F(DBUserAccountTest, OlderPasswordsAreReadAndRewritten) {
  HBKey<255> path;
  path.Concat(KUserAccounts, KItems, file->GetUserAccountCatalog().GetKeyByName(u"Admin"), HBKey<2>(6));
  HBPosition root(file->GetMainFile(), KNull);
  unsigned char record[64];
  std::uint32_t size = 0;
  root.Get(path, record, size, sizeof record);
  ASSERT_EQ(size, 31u + (record[12] & 31));
  std::uint32_t const whole = size;
  root.Put(path, record, 31);
  EXPECT_FALSE(file->GetUserAccountCatalog().HasBeenTampered());
  EXPECT_EQ(DBUserAccount(*file, u"Admin").TestQNPassword(u"", false), 0);
  file->GetUserAccountCatalog().UpdatePasswordMethod();
  root.Get(path, record, size, sizeof record);
  EXPECT_EQ(size, whole);
  root.Put(path, record, 30);
  EXPECT_EQ(DBUserAccount(*file, u"Admin").TestQNPassword(u"", false), 212);
}

// One byte each, changed behind the engine's back.
TEST_F(DBUserAccountTest, RefusesFilesWithForeignChanges) {
  HBSerialKey<7> const admin = file->GetUserAccountCatalog().GetKeyByName(u"Admin");
  int const type = ApplicationInfo::GetApplicationType();
  HBSerialKey<7> const reauthenticate =
      file->GetPrivilegeExtensionsCatalog().GetKeyByName(u"qnreauthenticate10");
  struct {
    HBKey<4> catalog;
    HBKey<7> member;
    int value;
    std::uint32_t at;
  } const cases[] = {
      {KUserAccounts, admin, 6, 15},
      {KUserAccounts, admin, 10, 4},  // password and status
      {KUserAccounts, HBKey<2>(1), 11, 1},
      {KUserAccounts, admin, 4, 0},  // the guest's privilege set, and a digest
      {KPrivileges, HBKey<2>(3), 2, 0},
      {KPrivileges, HBKey<2>(2), 10, 1},
      {KPrivilegeExtensions, reauthenticate, 2, 1},
  };
  for (auto const& c : cases) {
    SCOPED_TRACE(c.value);
    HBKey<255> path;
    path.Concat(c.catalog, KItems, c.member, HBKey<2>(c.value));
    auto const flip = [&] {
      std::shared_ptr<DBFileUser> open;
      ApplicationInfo::SetApplicationType(3);  // a server gets into its own files
      ASSERT_EQ(session.OpenFileUser(open, engine.GetPath(), nullptr,
                                     DBAuthenticationInfo(DBAuthenticationInfo::kDefaultAdministrator),
                                     HBFile::kOpenIgnoreConvAndTampering),
                0);
      ApplicationInfo::SetApplicationType(type);
      HBPosition root(open->GetMainFile(), KNull);
      unsigned char bytes[64];
      std::uint32_t size = 0;
      root.Get(path, bytes, size, sizeof bytes);
      ASSERT_GT(size, c.at);
      bytes[c.at] ^= 1;
      root.Put(path, bytes, size);
      EXPECT_EQ(session.CloseFileUser(open), 0);
    };
    ASSERT_EQ(session.CloseFileUser(file), 0);
    flip();
    EXPECT_EQ(session.OpenFileUser(file, engine.GetPath()), 808);
    flip();
    EXPECT_EQ(session.OpenFileUser(file, engine.GetPath()), 0);
  }
}

}  // namespace
}  // namespace Velmar
