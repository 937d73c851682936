#include <algorithm>
#include <filesystem>
#include <functional>
#include <initializer_list>
#include <set>
#include <string>

#include "../records/Shop.h"
#include "Accounts.h"
#include "DBAuthFile.h"
#include "DBBaseDirectory.h"
#include "DBFileReference.h"
#include "DBFunction.h"
#include "DBPrivilegeExtensions.h"
#include "DBPrivileges.h"
#include "DBRelation.h"
#include "DBValueListIter.h"
#include "support/ApplicationInfo.h"
#include "vaultine/locks/DBLockType.h"

namespace Velmar {
namespace {

constexpr HBKey<2> KPassword(0x06);
constexpr HBKey<2> KPrivilegeSet(0x0B);

// Everybody tries everything, past the setters that would say no, with what the headers offer.
class AccessTest : public Shop {
protected:
  void SetUp() override {
    Shop::SetUp();
    ASSERT_EQ(file->SetShareable(true), 0);
    AddAccount(*file, u"Office", u"x", AddSet(u"Managers", 0x6314));
    AddAccount(*file, u"Host", u"x", AddSet(u"Sharers", 0x6308));
    AddAccount(*file, u"Ann", u"x", DBPrivileges::KReadOnly());
    AddAccount(*file, u"Foreigner", u"x", AddSet(u"Without orders", 0x6300, [&](DBPrivileges& set) {
      set.SetTableAccess(orders, DBAccess());
    }));
    AddAccount(*file, u"Limited", u"x", AddSet(u"Only Ben's", 0x6300, [&](DBPrivileges& set) {
      for (auto const selector : {DBAccess::kView, DBAccess::kEdit, DBAccess::kDelete}) {
        DBAccess access = set.GetTableAccess(orders);
        access.SetRowAccessLevel(selector, DBAccess::kLimitedRows);
        set.SetTableAccess(orders, access);
        EXPECT_EQ(
            set.SetCalculation(orders, selector, file->GetTableAliasCatalog().GetFirstTableAliasKey(orders),
                               Text(unistring(u"Customer = \"Ben\"")), Locale()),
            0);
      }
    }));
    auto const forbid = [&](DBAccess::Selector selector) {
      return [&, selector](DBPrivileges& set) {
        DBAccess access = set.GetTableAccess(orders);
        access.SetRowAccessLevel(selector, DBAccess::kNoRows);
        set.SetTableAccess(orders, access);
      };
    };
    AddAccount(*file, u"Cleaner", u"x", AddSet(u"Delete only", 0x6100, forbid(DBAccess::kEdit)));
    AddAccount(*file, u"Editor", u"x", AddSet(u"Change only", 0x6300, forbid(DBAccess::kDelete)));
    DBUserAccount guest(*file, DBUserAccount::KGuestAccount());
    ASSERT_EQ(guest.Open(), 0);
    guest.SetEnabled(true);
    ASSERT_EQ(guest.Commit(), 0);
    DBFunction mayRead(file->GetFunctionCatalog(), KUnknown);
    ASSERT_EQ(mayRead.Create(), 0);
    ASSERT_EQ(mayRead.Set(u"MayRead", u"", Text(unistring(u"0"))), 0);
    ASSERT_EQ(mayRead.Commit(), 0);
    function = mayRead.GetKey();
    AddFields({{u"Rate", kDataNumber, DBField::kGlobal}});
    DBValueList colours(*file, KUnknown);
    ASSERT_EQ(colours.Create(), 0);
    ASSERT_EQ(colours.SetName(u"Colours"), 0);
    ASSERT_EQ(colours.Commit(), 0);
    list = colours.GetKey();
  }

  HBSerialKey<7> AddSet(
      unistring const& name, std::uint16_t options,
      std::function<void(DBPrivileges&)> const& define = [](DBPrivileges&) {}) {
    DBPrivileges set(*file, KUnknown);
    EXPECT_EQ(set.Duplicate(DBPrivileges(*file, DBPrivileges::KDataEntry())), 0);
    EXPECT_EQ(set.SetName(name), 0);
    set.SetFileOptions(options);
    define(set);
    EXPECT_EQ(set.Commit(), 0);
    return set.GetKey();
  }
  void ChangeAdmin(HBAbstractKey const& key, int error, void (*change)(DBUserAccount&)) {
    DBUserAccount account(*file, key);
    ASSERT_EQ(account.Open(), 0);
    change(account);
    EXPECT_EQ(account.Commit(), error);
  }

  HBSerialKey<7> function;
  HBSerialKey<7> list;
};

DBError Change(DBCatalogMember&& member, HBAbstractKey const& place, HBAbstractKey const& value) {
  DBError error = member.Open();
  if (error != 0) return error;
  member.SetMemberData(place, value);
  return member.Commit();
}

TEST_F(AccessTest, WhoMayDoWhat) {
  using Action = std::function<DBError(DBFileUser&)>;
  struct {
    char const* who;  // may do it, by initials
    char const* what;
    Action act;
  } const cases[] = {
      {"AOR", "change the own password",
       [](DBFileUser& user) {
         DBUserAccount self(user, user.GetUserAccountKey());
         DBError error = self.Open();
         if (error == 0) error = self.SetPassword(u"new", true);
         return error == 0 ? self.Commit() : error;
       }},
      {"A", "give oneself full access",
       [](DBFileUser& user) {
         return Change(DBUserAccount(user, user.GetUserAccountKey()), KPrivilegeSet,
                       DBPrivileges::KFullAccess());
       }},
      {"A", "give somebody else full access",
       [](DBFileUser& user) {
         return Change(DBUserAccount(user, u"Victim"), KPrivilegeSet, DBPrivileges::KFullAccess());
       }},
      {"AO", "give somebody else other rights",
       [](DBFileUser& user) {
         return Change(DBUserAccount(user, u"Victim"), KPrivilegeSet, DBPrivileges::KDataEntry());
       }},
      {"A", "write an account where it lies",
       [](DBFileUser& user) {
         DBUserAccount self(user, user.GetUserAccountKey());
         self.SetAccessMode(DBCatalogCommon::kAccessDirect);
         return Change(std::move(self), KPrivilegeSet, DBPrivileges::KFullAccess());
       }},
      {"AO", "delete an account", [](DBFileUser& user) { return DBUserAccount(user, u"Victim").Delete(); }},
      {"AO", "add an account",
       [](DBFileUser& user) {
         DBUserAccount account(user, KUnknown);
         DBError error = account.Create();
         if (error == 0)
           error = account.SetName(u"New" + unistring::FromASCII(std::to_string(user.GetCreateStamp())));
         account.SetPrivilegesKey(DBPrivileges::KReadOnly());
         if (error == 0) error = account.SetPassword(u"x", false);
         return error == 0 ? account.Commit() : error;
       }},
      {"A", "change a privilege set",
       [&](DBFileUser& user) {
         DBPrivileges set(user, file->GetPrivilegesCatalog().GetKeyByName(u"Managers"));
         DBError const error = set.Open();
         set.SetPasswordExpiration(30);
         return error == 0 ? set.Commit() : error;
       }},
      {"A", "keep others from changing it",
       [&](DBFileUser& user) {
         return DBPrivileges(user, file->GetPrivilegesCatalog().GetKeyByName(u"Managers")).Open();
       }},
      {"A", "keep others from changing functions",
       [](DBFileUser& user) { return DBFunctionCatalog(user, user.GetLocale()).Open(); }},
      {"A", "add a privilege set",
       [](DBFileUser& user) {
         DBPrivileges set(user, KUnknown);
         DBError error = set.Duplicate(DBPrivileges(user, DBPrivileges::KDataEntry()));
         if (error == 0) error = set.SetName(u"Mine");
         return error == 0 ? set.Commit() : error;
       }},
      {"A", "read privilege sets from elsewhere",
       [](DBFileUser& user) {
         DBPrivilegesCatalog& sets = user.GetPrivilegesCatalog();
         sets.SetAccessMode(DBCatalogCommon::kAccessTemporary);
         bool const isElsewhere = sets.GetAccessMode() != DBCatalogCommon::kAccessNormal;
         sets.SetAccessMode(DBCatalogCommon::kAccessNormal);
         return isElsewhere ? DBError() : DBError(207);
       }},
      {"AH", "change an extended privilege",
       [](DBFileUser& user) {
         DBPrivilegeExtensions app(user, DBPrivilegeExtensions::kApp);
         DBError const error = app.Open();
         app.AddAllPrivilegeSets();
         return error == 0 ? app.Commit() : error;
       }},
      {"A", "let other files in",
       [](DBFileUser& user) {
         DBAuthFileCatalog& authorized = user.GetAuthFileCatalog();
         DBError const error = authorized.Open();
         authorized.SetRequiresAuthorization(false);
         return error == 0 ? authorized.Commit() : error;
       }},
      {"A", "authorise another file",
       [](DBFileUser& user) { return DBAuthFileCatalog::AddAuthorization(user, user); }},
      {"A", "change a function of access formulas",
       [&](DBFileUser& user) {
         DBFunction mayRead(user.GetFunctionCatalog(), function);
         DBError error = mayRead.Open();
         if (error == 0) error = mayRead.Set(u"MayRead", u"", Text(unistring(u"1")));
         return error == 0 ? mayRead.Commit() : error;
       }},
      {"A", "delete a function",
       [&](DBFileUser& user) { return DBFunction(user.GetFunctionCatalog(), function).Delete(); }},
      {"A", "take a key for a new function",
       [](DBFileUser& user) {
         HBKey<7> key(KNull);
         return user.GetFunctionCatalog().GenerateMemberKey(key);
       }},
      {"A", "keep others from writing for a while",
       [](DBFileUser& user) {
         DBError const error = user.Pause(kDBLockR, 0);
         return error == 0 ? user.Resume() : error;
       }},
      {"A", "have the file deleted when it is closed",
       [](DBFileUser& user) {
         user.SetDeleteOnClose();
         bool const goes = user.IsDeleteOnClose();
         user.ClearDeleteOnClose();
         return goes ? DBError() : DBError(207);
       }},
      {"A", "change preferences for all",
       [&](DBFileUser& user) {
         user.GetPreferences().numbers[1] = static_cast<std::int16_t>(user.GetCreateStamp());
         user.SavePreferences();
         DocumentPrefs stored;
         HBKey<5> path;
         path.Concat(KStatus, KDefaults);
         HBPosition root(file->GetMainFile(), KNull);
         stored.Read(root, path);
         return stored.numbers[1] == user.GetPreferences().numbers[1] ? DBError() : DBError(207);
       }},
      {"A", "change the schema", [](DBFileUser& user) { return DBSchema(user).Open(); }},
      {"", "change a table without its schema",
       [&](DBFileUser& user) {
         DBTableCatalog& tables = user.GetTableCatalog();
         DBError error = tables.Open();
         DBTable table(tables, orders);
         if (error == 0) error = table.Open();
         table.SetMemberData(KName, unistring(u"Mine"));
         if (error == 0) error = table.Commit();
         if (error == 0) error = tables.Commit();
         tables.Abort();
         return error;
       }},
      {"", "change the list of tables without the schema",
       [&](DBFileUser& user) {
         DBTableCatalog& tables = user.GetTableCatalog();
         DBError error = tables.Open();
         tables.SetMemberData(KDescription, unistring(u"Mine"));
         if (error == 0) error = tables.Commit();
         tables.Abort();
         return error;
       }},
      {"", "change a field without the schema",
       [&](DBFileUser& user) {
         DBFieldCatalog& fields = user.GetTableProxy(orders).GetFieldCatalog();
         DBError error = fields.Open();
         DBField field(fields, HBSerialKey<5>(2));
         if (error == 0) error = field.Open();
         field.SetMemberData(KName, unistring(u"Mine"));
         if (error == 0) error = field.Commit();
         if (error == 0) error = fields.Commit();
         fields.Abort();
         return error;
       }},
      {"", "change an occurrence without the schema",
       [&](DBFileUser& user) {
         DBTableAliasCatalog& aliases = user.GetTableAliasCatalog();
         DBError error = aliases.Open();
         DBTableAlias alias(aliases, aliases.GetFirstTableAliasKey(orders));
         if (error == 0) error = alias.Open();
         alias.SetMemberData(KName, unistring(u"Mine"));
         if (error == 0) error = alias.Commit();
         if (error == 0) error = aliases.Commit();
         aliases.Abort();
         return error;
       }},
      {"", "change a relationship without the schema",
       [&](DBFileUser& user) { return user.GetRelationCatalog().Open(); }},
      {"A", "change the options of a field where they lie",
       [&](DBFileUser& user) {
         DBField field = FieldOf(DBRecordCursor(user, orders), u"Customer");
         std::uint32_t const options = field.GetOptions() ^ DBField::kFixedEntry;
         field.OverrideOptions(options, true);
         return FieldOf(DBRecordCursor(user, orders), u"Customer").GetOptions() == options ? 0 : DBError(207);
       }},
      {"A", "refer to another file",
       [](DBFileUser& user) {
         DBFileReference other(user, KUnknown);
         DBError error = other.Create();
         if (error == 0) error = other.SetName(u"Other");
         other.Set(UniversalPath(u"Other.jkd12"));
         return error == 0 ? other.Commit() : error;
       }},
      {"A", "say where containers lie",
       [](DBFileUser& user) {
         DBBaseDirectoryCatalog& folders = user.GetBaseDirectoryCatalog();
         DBError error = DBBaseDirectoryEntry(folders, KUnknown).CreateNewEntry(u"Mine/", true);
         if (error == 0) error = folders.Commit();
         folders.Abort();
         return error;
       }},
      {"A", "add a value list",
       [](DBFileUser& user) {
         DBValueList mine(user, KUnknown);
         DBError error = mine.Create();
         if (error == 0) error = mine.SetName(u"Mine");
         return error == 0 ? mine.Commit() : error;
       }},
      {"A", "change what a value list is",
       [&](DBFileUser& user) { return Change(DBValueList(user, list), KDescription, KIndex); }},
      {"AOHLFCERG", "change its typed values",
       [&](DBFileUser& user) {
         DBValueList colours(user, list);
         DBError const error = colours.OpenCustomListEdit();
         colours.SetCustomListData(Text(unistring(u"red\rgreen")));
         return error == 0 ? colours.Commit() : error;
       }},
      {"A", "change it in the same way",
       [&](DBFileUser& user) {
         DBValueList colours(user, list);
         DBError const error = colours.OpenCustomListEdit();
         colours.SetMemberData(KName, unistring::FromASCII(std::to_string(user.GetCreateStamp())));
         return error == 0 ? colours.Commit() : error;
       }},
      {"A", "keep value lists from being changed",
       [](DBFileUser& user) {
         DBValueListCatalog& lists = user.GetValueListCatalog();
         DBError error = lists.Open();
         if (error == 0) error = lists.CheckOut();
         if (error == 0) error = lists.Commit();
         if (error == 0 && lists.Open(true) == 0 && lists.CheckIn() == 0) error = lists.Commit();
         lists.Abort();
         return error;
       }},
      {"AOHLE", "leave a global value to all",
       [&](DBFileUser& user) {
         DBTransaction transaction;
         DBRecordCursor cursor(user, orders);
         DBError const error = Put(cursor, transaction, u"Rate", u"7");
         return error == 0 ? user.GetTableProxy(orders).UploadGlobalRecord() : error;
       }},
      {"AOHLCERG", "read a record",
       [&](DBFileUser& user) {
         DBRecordCursor cursor(user, orders);
         return cursor.GetNext() && Get(cursor, u"Customer") == "Ben" ? DBError() : DBError(200);
       }},
      {"AOHCERG", "read a record of somebody else",
       [&](DBFileUser& user) {
         DBRecordCursor cursor(user, orders, HBSerialKey<9>(2));
         return Get(cursor, u"Customer") == "Zoe" ? DBError() : DBError(200);
       }},
      {"AOHCERG", "find it in a list of values",
       [&](DBFileUser& user) {
         DBFieldSpec const customer(orders, FieldOf(DBRecordCursor(*file, orders), u"Customer").GetKey());
         DBValueListIterPtr values;
         values.Setup(user, customer, user.GetLocale(), true, false);
         for (DBData value; values->GetNextPrimary(value);) {
           if (value.GetAsText().AsUnistring() == u"Zoe") return DBError();
         }
         return DBError(200);
       }},
      {"AOHC", "delete it",
       [&](DBFileUser& user) {
         DBTransaction transaction;  // and goes without a commit
         return DBRecordCursor(user, orders, HBSerialKey<9>(2)).Delete(transaction);
       }},
      {"AOHC", "delete all",
       [&](DBFileUser& user) {
         DBTransaction transaction;
         return DBRecordCursor(user, orders).DeleteAll(transaction);
       }},
      {"AOHLCE", "add a record",
       [&](DBFileUser& user) {
         DBTransaction transaction;
         return DBRecordCursor(user, orders).Create(transaction);
       }},
      {"AOHCE", "copy a record of somebody else",
       [&](DBFileUser& user) {
         DBTransaction transaction;
         DBRecordCursor copy(user, orders);
         HBSerialKey<9> row;
         DBError const error = copy.CreateKeys(transaction, row, 1);
         DBRecordCursor const source(user, orders, HBSerialKey<9>(2));
         return error == 0 ? copy.CreateWithKey(transaction, row, &source) : error;
       }},
      {"", "put a new record over an old one",
       [&](DBFileUser& user) {
         DBTransaction transaction;
         DBError const error = DBRecordCursor(user, orders).CreateWithKey(transaction, HBSerialKey<9>(2));
         return error == 0 ? transaction.Commit() : error;
       }},
      {"AOHLE", "change a record",
       [&](DBFileUser& user) {
         DBTransaction transaction;
         DBRecordCursor cursor(user, orders);
         cursor.GetNext();
         DBError const error = Put(cursor, transaction, u"Quantity", u"4");
         return error == 0 ? transaction.Commit() : error;
       }},
      {"A", "empty a table",
       [&](DBFileUser& user) {
         AddOrder(u"Ben", u"2", u"3");
         user.GetTableProxy(orders).DeleteAllRows();
         return file->GetTableProxy(orders).GetRowCount() == 0 ? DBError() : DBError(9);
       }},
  };
  AddOrder(u"Ben", u"2", u"3");
  AddOrder(u"Zoe", u"2", u"3");
  for (auto const& c : cases) {
    std::string may;
    for (char const* const name : {"Admin", "Office", "Host", "Limited", "Foreigner", "Cleaner", "Editor",
                                   "Reader", "Guest", "Nobody"}) {
      if (!DBUserAccount(*file, u"Victim").Exists())
        AddAccount(*file, u"Victim", u"x", DBPrivileges::KReadOnly());
      if (!DBUserAccount(*file, u"Reader").Exists())
        AddAccount(*file, u"Reader", u"x", DBPrivileges::KReadOnly());
      unistring const login = unistring::FromASCII(name);
      DBSession mine;
      std::shared_ptr<DBFileUser> user;
      if (*name == 'N') {
        ASSERT_EQ(mine.OpenFileUser(user, engine.GetPath(), nullptr, {}, HBFile::kOpenVerifyCatalogsOnly), 0);
      } else if (*name == 'G') {
        ASSERT_EQ(mine.OpenFileUser(user, engine.GetPath(), nullptr,
                                    DBAuthenticationInfo(DBAuthenticationInfo::kGuest)),
                  0);
      } else {
        ASSERT_EQ(mine.OpenFileUser(user, engine.GetPath(), nullptr, {login, *name == 'A' ? u"" : u"x"}), 0);
      }
      if (c.act(*user) == 0) may += *name;
      if (&c != cases) continue;
      for (char16_t const* const changed : {u"Office", u"Host", u"Reader", u"Admin"}) {
        DBUserAccount account(*file, changed);
        ASSERT_EQ(account.Open(), 0);
        ASSERT_EQ(account.SetPassword(*changed == u'A' ? u"" : u"x", false), 0);
        ASSERT_EQ(account.Commit(), 0);
      }
    }
    EXPECT_EQ(may, c.who) << c.what;
  }
  ASSERT_EQ(session.CloseFileUser(file), 0);
  EXPECT_EQ(session.OpenFileUser(file, engine.GetPath()), 0);
}

// A script may do more than its user, and change accounts with it.
TEST_F(AccessTest, ScriptsHaveFullAccessToTheirEnd) {
  DBSession mine;
  std::shared_ptr<DBFileUser> user;
  ASSERT_EQ(mine.OpenFileUser(user, engine.GetPath(), nullptr, {u"Ann", u"x"}), 0);
  HBKey<15> const ann(user->GetUserAccountKey());
  user->SetPrivileges(ann, true);
  for (char16_t const* const name : {u"First", u"Second"})
    AddAccount(*user, name, u"x", DBPrivileges::KReadOnly());
  EXPECT_TRUE(user->HasGlobalAccess());
  user->SetPrivileges(ann, false);
  EXPECT_FALSE(user->HasGlobalAccess());
  user->SetPrivileges(ann, true);
  std::shared_ptr<DBFileUser> const held = user;
  EXPECT_EQ(mine.CloseFileUser(user), kErrorInUse);
  ASSERT_EQ(mine.OpenFileUser(user, engine.GetPath(), nullptr, {u"Ann", u"x"}), 0);
  EXPECT_FALSE(user->HasGlobalAccess()) << "it ended with its file";
  DBUserAccount account(*file, ann);
  ASSERT_EQ(account.Open(), 0);
  account.SetEnabled(false);
  ASSERT_EQ(account.Commit(), 0);
  for (bool const isOfScript : {true, false}) {
    user->SetPrivileges(ann, isOfScript);
    EXPECT_EQ(user->GetPrivileges()->GetKey(), KUnknown);
  }
}

// Programs that make a table for each of their questions come to the end of the keys.
TEST_F(AccessTest, NobodyMayDoInANewTableWhatHeMightInADeletedOne) {
  HBSerialKey<5> const former = AddTable(u"Former");
  AddSet(u"One table", 0x6300, [&](DBPrivileges& set) {
    set.SetTableAccess(former, set.GetDefaultTableAccess());
    set.SetDefaultTableAccess(DBAccess());
  });
  {
    DBSchema schema(*file);
    ASSERT_EQ(schema.Open(), 0);
    ASSERT_EQ(schema.GetTableCatalog().Open(), 0);
    ASSERT_EQ(DBTable(schema.GetTableCatalog(), former).Delete(), 0);
    ASSERT_EQ(schema.Commit(), 0);
  }
  HBKey<255> last;
  last.Concat(KTableCatalog, KIndex);
  HBPosition(file->GetMainFile(), last).Put(KSerNum, HBSerialKey<7>(0x10407F));
  EXPECT_LT(former, AddTable(u"New"));
}

// He has begun it before.
TEST_F(AccessTest, NobodyStoresAnEditOfTablesWithoutFullAccess) {
  AddAccount(*file, u"Other", u"x", DBPrivileges::KFullAccess());
  DBSession his(DBAuthenticationInfo(u"Other", u"x"));
  std::shared_ptr<DBFileUser> other;
  ASSERT_EQ(his.OpenFileUser(other, engine.GetPath()), 0);
  DBSchema schema(*other);
  ASSERT_EQ(schema.Open(), 0);
  ASSERT_EQ(schema.GetTableCatalog().Open(), 0);
  ASSERT_EQ(DBTable(schema.GetTableCatalog(), orders).Delete(), 0);
  ASSERT_EQ(DBUserAccount(*file, u"Other").Delete(), 0);
  EXPECT_EQ(schema.Commit(), 207);
  schema.Abort();
  EXPECT_TRUE(file->GetTableCatalog().TableExists(orders));
}

TEST_F(AccessTest, SomebodyKeepsFullAccess) {
  HBSerialKey<7> const admin = file->GetUserAccountCatalog().GetKeyByName(u"Admin");
  auto const disable = [](DBUserAccount& account) { account.SetEnabled(false); };
  ChangeAdmin(admin, 9, disable);
  ChangeAdmin(admin, 9, [](DBUserAccount& account) { account.SetPrivilegesKey(DBPrivileges::KDataEntry()); });
  ChangeAdmin(admin, 9, [](DBUserAccount& account) { account.SetUserType(DBUserAccount::kZOROUser); });
  EXPECT_EQ(DBUserAccount(*file, admin).Delete(), 9);
  EXPECT_TRUE(DBUserAccount(*file, admin).IsEnabled());
  AddAccount(*file, u"Other", u"x", DBPrivileges::KFullAccess());
  ChangeAdmin(admin, 0, disable);
  EXPECT_EQ(DBUserAccount(*file, u"Other").Delete(), 207);  // he has no account any more
  file->TimeLastAuthenticated() = DateTime();
  ASSERT_EQ(file->Relogin({u"Other", u"x"}, false, 1), 0);
  EXPECT_EQ(file->TimeLastAuthenticated().year, DateTime::Now().year) << "or he is asked again at once";
  EXPECT_EQ(DBUserAccount(*file, u"Other").Delete(), 9);
}

// With an editor for bytes one gets at every node.
TEST_F(AccessTest, RefusesFilesWithOtherMembers) {
  HBSerialKey<7> const admin = file->GetUserAccountCatalog().GetKeyByName(u"Admin");
  HBSerialKey<7> const ann = file->GetUserAccountCatalog().GetKeyByName(u"Ann");
  struct {
    char const* what;
    void (*change)(HBPosition& root, HBAbstractKey const& admin, HBAbstractKey const& ann);
  } const cases[] = {
      {"an account that is in no list, with another password",
       [](HBPosition& root, HBAbstractKey const& admin, HBAbstractKey const& ann) {
         HBKey<255> entry;
         HBKey<255> from;
         HBKey<255> to;
         entry.Concat(KUserAccounts, KIndex, KList, admin);
         from.Concat(KUserAccounts, KItems, ann, KPassword);
         to.Concat(KUserAccounts, KItems, admin, KPassword);
         root.Delete(entry);
         root.CopyFrom(root, from, to, 0, nullptr);
       }},
      {"an account less",
       [](HBPosition& root, HBAbstractKey const&, HBAbstractKey const& ann) {
         for (HBKey<2> const& list : {KList, KItems}) {
           HBKey<255> path;
           if (list == KList) {
             path.Concat(KUserAccounts, KIndex, KList, ann);
           } else {
             path.Concat(KUserAccounts, KItems, ann);
           }
           root.Delete(path);
         }
       }},
      {"all rights in a set that is in no list",
       [](HBPosition& root, HBAbstractKey const&, HBAbstractKey const&) {
         HBKey<255> path;
         path.Concat(KPrivileges, KIndex, KList, DBPrivileges::KReadOnly());
         root.Delete(path);
         path.Concat(KPrivileges, KItems, DBPrivileges::KReadOnly(), HBKey<2>(0x02));
         root.Put(path, "\x55\x03", 2);
       }},
      {"the rights of one set in another",
       [](HBPosition& root, HBAbstractKey const&, HBAbstractKey const&) {
         HBKey<255> all;
         HBKey<255> few;
         all.Concat(KPrivileges, KItems, DBPrivileges::KFullAccess());
         few.Concat(KPrivileges, KItems, DBPrivileges::KReadOnly());
         root.Delete(few);
         root.CopyFrom(root, all, few, 0, nullptr);
       }},
      {"no digest of the members",
       [](HBPosition& root, HBAbstractKey const&, HBAbstractKey const&) {
         HBKey<255> path;
         path.Concat(KPrivilegeExtensions, KIndex, HBKey<2>(0x0A));
         root.Delete(path);
       }},
  };
  ASSERT_EQ(session.CloseFileUser(file), 0);
  std::filesystem::path const sound = engine.GetPath().StdioPath();
  std::filesystem::path const kept = sound.string() + ".kept";
  std::filesystem::copy_file(sound, kept);
  for (auto const& c : cases) {
    ASSERT_EQ(session.OpenFileUser(file, engine.GetPath()), 0);
    HBPosition root(file->GetMainFile(), KNull);
    c.change(root, admin, ann);
    ASSERT_EQ(session.CloseFileUser(file), 0);
    EXPECT_EQ(session.OpenFileUser(file, engine.GetPath()), 808) << c.what;
    std::filesystem::copy_file(kept, sound, std::filesystem::copy_options::overwrite_existing);
  }
}

// Who opened a file without a login lets nobody else in.
TEST_F(AccessTest, OthersLogInWhoeverOpenedTheFile) {
  ChangeAdmin(file->GetUserAccountCatalog().GetKeyByName(u"Admin"), 0,
              [](DBUserAccount& account) { EXPECT_EQ(account.SetPassword(u"Sunflower", false), 0); });
  ASSERT_EQ(session.CloseFileUser(file), 0);
  ASSERT_EQ(session.OpenFileUser(file, engine.GetPath(), nullptr, {}, HBFile::kOpenVerifyCatalogsOnly), 0);
  EXPECT_FALSE(file->HasGlobalAccess());
  ASSERT_EQ(file->SetShareable(true), 0);
  DBSession other;
  std::shared_ptr<DBFileUser> theirs;
  EXPECT_EQ(other.OpenFileUser(theirs, engine.GetPath(), nullptr, {u"Admin", u"Rose"}), 212);
  EXPECT_EQ(other.OpenFileUser(theirs, engine.GetPath(), nullptr,
                               DBAuthenticationInfo(DBAuthenticationInfo::kDefaultAdministrator)),
            212);
  EXPECT_EQ(other.OpenFileUser(theirs, engine.GetPath(), nullptr, {u"Admin", u"Sunflower"}), 0);
}

// A server gets into its own files, and works there for others.
TEST_F(AccessTest, WhoComesAfterTheHostIsHimself) {
  int const type = ApplicationInfo::GetApplicationType();
  ASSERT_EQ(session.CloseFileUser(file), 0);
  ApplicationInfo::SetApplicationType(ApplicationInfo::kServer);
  DBAuthenticationInfo const host(DBAuthenticationInfo::kDefaultAdministrator);
  ASSERT_EQ(session.OpenFileUser(file, engine.GetPath(), nullptr, host), 0);
  EXPECT_EQ(file->Relogin({u"Ann", u"guess"}, false, 1), 212);
  EXPECT_TRUE(file->HasGlobalAccess());
  EXPECT_EQ(file->Relogin({u"Ann", u"x"}, false, 1), 0);
  EXPECT_FALSE(file->HasGlobalAccess());
  EXPECT_EQ(file->Relogin(host, false, 1), 0);
  EXPECT_TRUE(file->HasGlobalAccess());
  ApplicationInfo::SetApplicationType(type);
}

// A process that is killed leaves what is on the disk.
TEST_F(AccessTest, NewFilesOutliveTheirProcess) {
  DBSession other;
  std::shared_ptr<DBFileUser> made;
  ASSERT_EQ(other.CreateFileUser(made, engine.GetPath("New.jkd12")), 0);
  std::filesystem::copy_file(engine.GetPath("New.jkd12").StdioPath(),
                             engine.GetPath("Left.jkd12").StdioPath());
  std::shared_ptr<DBFileUser> left;
  EXPECT_EQ(other.OpenFileUser(left, engine.GetPath("Left.jkd12")), 0);
  EXPECT_FALSE(left->GetTempFile()->Exists());
  // A relative path counts from the working folder, for those who create and those who open.
  std::filesystem::path const former = std::filesystem::current_path();
  std::filesystem::current_path(std::filesystem::path(engine.GetPath().StdioPath()).parent_path());
  EXPECT_EQ(other.CreateFileUser(made, UniversalPath(u"Here.jkd12")), 0);
  EXPECT_EQ(other.CloseFileUser(made), 0);
  EXPECT_EQ(other.OpenFileUser(made, UniversalPath(u"Here.jkd12")), 0);
  std::filesystem::current_path(former);
}

// An application that answers from its settings gets an end, too.
TEST_F(AccessTest, EveryAnswerIsAnAttempt) {
  struct Settings : DBSession {
    DBError Authenticate(DBError const&, LoginFlags, UniversalPath const&, DBAuthenticationInfo& credentials,
                         std::unique_ptr<unistringSecure>&, DBHostIdentity const&) override {
      credentials = {u"Ann", u"x"};
      return ++attempts < 100 ? 0 : 1;
    }
    int attempts = 0;
  } settings;
  ChangeAdmin(file->GetUserAccountCatalog().GetKeyByName(u"Ann"), 0,
              [](DBUserAccount& account) { account.SetForceExpire(true); });
  std::shared_ptr<DBFileUser> theirs;
  EXPECT_EQ(settings.OpenFileUser(theirs, engine.GetPath(), nullptr, {u"Ann", u"x"}), 211);
  EXPECT_EQ(settings.attempts, 5);
}

// Its tables, fields and lists have other numbers. What a set closes may have another name there.
TEST_F(AccessTest, SetsThatAreCopiedIntoAnotherFileAllowNoMoreThere) {
  HBSerialKey<5> const salaries = AddTable(u"Salaries");
  HBSerialKey<5> const sold = orders;
  auto const getField = [&](char16_t const* name) {
    return HBSerialKey<5>(file->GetTableProxy(orders).GetFieldCatalog().GetKeyByName(name));
  };
  auto const addList = [&](char16_t const* name) {
    DBValueList made(*file, KUnknown);
    EXPECT_EQ(made.Create(), 0);
    EXPECT_EQ(made.SetName(name), 0);
    EXPECT_EQ(made.Commit(), 0);
    return HBSerialKey<7>(made.GetKey());
  };
  DBPrivileges clerks(*file, KUnknown);
  LimitRecords(clerks, orders, {DBAccess::kCreate}, DBAccess::kView, u"Customer = \"Ben\"");
  clerks.SetFieldAccess(orders, getField(u"Price"), DBAccessLevel::kNone);
  clerks.SetDefaultTableAccess(clerks.GetTableAccess(orders));
  clerks.SetTableAccess(salaries, DBAccess());
  DBValueListCatalog::SetDefaultPrivileges(clerks, DBAccessLevel::kReadOnly);
  DBValueListCatalog::SetPrivileges(clerks, list, DBAccessLevel::kNone);
  ASSERT_EQ(clerks.Commit(), 0);

  std::shared_ptr<DBFileUser> const original = file;
  for (bool const isAlike : {true, false}) {
    SCOPED_TRACE(isAlike);
    ASSERT_EQ(session.CreateFileUser(file, engine.GetPath(isAlike ? "Office.jkd12" : "Branch.jkd12")), 0);
    HBSerialKey<5> const wages = AddTable(isAlike ? u"Salaries" : u"Wages");
    ASSERT_EQ(wages, sold);
    orders = AddTable(u"Orders");
    AddFields({{u"Day", kDataDate}, {isAlike ? u"Price" : u"Cost", kDataNumber}, {u"Customer", kDataText}});
    HBSerialKey<7> const towns = addList(u"Towns");
    HBSerialKey<7> const colours = addList(isAlike ? u"Colours" : u"Paints");
    ASSERT_EQ(towns, list);
    DBPrivileges copy(*file, KUnknown);
    ASSERT_EQ(copy.Duplicate(clerks), 0);
    ASSERT_EQ(copy.Commit(), 0);
    EXPECT_FALSE(copy.GetTableAccess(wages).HasAnyAccess());
    DBAccess const access = copy.GetTableAccess(orders);
    EXPECT_EQ(access.GetRowAccessLevel(DBAccess::kCreate), DBAccess::kAllRows);
    EXPECT_EQ(access.GetRowAccessLevel(DBAccess::kView), DBAccess::kLimitedRows);
    Text formula;
    HBSerialKey<5> context;
    EXPECT_EQ(copy.GetCalculationText(orders, DBAccess::kView, context, formula, Locale()), 0);
    EXPECT_EQ(formula.AsUnistring(), u"Customer = \"Ben\"");
    EXPECT_EQ(copy.GetFieldAccess(orders, getField(isAlike ? u"Price" : u"Cost")), DBAccessLevel::kNone);
    EXPECT_EQ(copy.GetFieldAccess(orders, getField(u"Customer")), DBAccessLevel::kReadWrite);
    EXPECT_EQ(DBValueListCatalog::GetPrivileges(copy, colours), DBAccessLevel::kNone);
    EXPECT_EQ(DBValueListCatalog::GetPrivileges(copy, towns),
              isAlike ? DBAccessLevel::kReadOnly : DBAccessLevel::kNone);
  }
  // Without the field by which records are chosen nobody sees any.
  ASSERT_EQ(session.CreateFileUser(file, engine.GetPath("Store.jkd12")), 0);
  orders = AddTable(u"Orders");
  DBPrivileges copy(*file, KUnknown);
  ASSERT_EQ(copy.Duplicate(clerks), 0);
  ASSERT_EQ(copy.Commit(), 0);
  EXPECT_EQ(copy.GetTableAccess(orders).GetRowAccessLevel(DBAccess::kView), DBAccess::kNoRows);
}

// Somebody wants his file to be protected, or means to open them.
TEST_F(AccessTest, CatalogsThatAreCreatedAgainKeepWhatTheyHave) {
  std::shared_ptr<DBFileUser> stock;
  ASSERT_EQ(session.CreateFileUser(stock, engine.GetPath("Stock.jkd12")), 0);
  ASSERT_EQ(DBAuthFileCatalog::AddAuthorization(*stock, *file), 0);
  AddOrder(u"Ann", u"3", u"7");
  auto const forEachCatalog = [&](auto&& action) {
    DBSchema schema(*file);
    for (DBCatalog* const catalog : std::initializer_list<DBCatalog*>{
             &file->GetAuthFileCatalog(), &file->GetPrivilegesCatalog(),
             &file->GetPrivilegeExtensionsCatalog(), &file->GetUserAccountCatalog(),
             &file->GetValueListCatalog(), &file->GetFunctionCatalog(), &schema.GetTableCatalog(),
             &schema.GetTableAliasCatalog(), &schema.GetRelationCatalog(), &schema.GetFieldCatalog(orders)}) {
      SCOPED_TRACE(catalog->GetCatalogName().ToUTF8());
      action(*catalog);
    }
    EXPECT_EQ(schema.Commit(), 0);
  };
  auto const getMembers = [&] {
    std::set<std::string> found;
    forEachCatalog([&](DBCatalog& catalog) {
      DBCatalog::DBMemberIterator members(catalog, DBCatalog::kByKey);
      while (members.Next()) {
        found.insert(catalog.GetCatalogName().ToUTF8() + " " + members.CurrentKey().KeyToText().ToUTF8() +
                     " " + members.Current().GetName().ToUTF8());
      }
    });
    return found;
  };
  std::set<std::string> const former = getMembers();
  forEachCatalog([](DBCatalog& catalog) {
    EXPECT_EQ(catalog.Create(), 0);
    EXPECT_EQ(catalog.LocksAllMembers() ? DBError() : catalog.Commit(), 0);
  });
  EXPECT_EQ(getMembers(), former);

  DBValueList towns(*file, KUnknown);
  ASSERT_EQ(towns.Create(), 0);
  ASSERT_EQ(towns.SetName(u"Towns"), 0);
  ASSERT_EQ(towns.Commit(), 0);
  AddFields({{u"Place", kDataText}});
  Reopen();
  ASSERT_TRUE(file);
  std::set<std::string> const now = getMembers();
  EXPECT_EQ(now.size(), former.size() + 2);
  EXPECT_TRUE(std::includes(now.begin(), now.end(), former.begin(), former.end()));
  EXPECT_EQ(file->GetAuthFileCatalog().VerifyAuthorization(*stock), 0);
  EXPECT_EQ(GetOrders(*file), Orders{"1 Ann 3 x 7 = 21"});
}

}  // namespace
}  // namespace Velmar
