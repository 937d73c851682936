#include "DBBaseDirectory.h"

#include <filesystem>

#include "../records/Shop.h"
#include "DBCatalogItemList.h"
#include "DBValueList.h"
#include "SessionWith.h"

namespace Velmar {
namespace {

class DBBaseDirectoryTest : public Shop {
protected:
  // The catalog's commit is the caller's.
  DBError Add(unistring const& path, bool relative, std::uint32_t key = DBBaseDirectoryEntry::kAnyKey) {
    return DBBaseDirectoryEntry(folders(), KUnknown).CreateNewEntry(path, relative, key);
  }
  DBBaseDirectoryCatalog& folders() { return file->GetBaseDirectoryCatalog(); }
  unistring Where(std::uint32_t key) {
    unistring path;
    std::unique_ptr<DBBaseDirectoryEntry> const entry = folders().Find(key);
    return entry && entry->GetAbsoluteDirectory(path) == 0 ? path : unistring();
  }
};

TEST_F(DBBaseDirectoryTest, KnowsWhereFoldersAre) {
  EXPECT_TRUE(folders().CreateDefaultEntry());
  EXPECT_FALSE(folders().CreateDefaultEntry());
  EXPECT_EQ(Add(u"C:/data/Sales", false, 7), 0);
  EXPECT_EQ(Add(u"x", false, 7), -1);
  EXPECT_EQ(Add(u"More/", true), 0);
  EXPECT_EQ(Add(u"/data/Here", false), 0);
  EXPECT_EQ(Add(u"/data/Nowhere", true), 0);
  ASSERT_EQ(folders().Commit(), 0);
  Reopen();
  EXPECT_EQ(Where(7), u"C:\\data\\Sales\\");
  EXPECT_TRUE(Where(0).ends_with(u"\\Shop\\"));
  EXPECT_TRUE(Where(8).ends_with(u"\\More\\"));
  EXPECT_EQ(Where(9), u"\\data\\Here\\");
  EXPECT_EQ(Where(10), u"");
  EXPECT_EQ(folders().Find(1), nullptr);
  folders().InitPathPrefix(u"/copy");
  EXPECT_EQ(Where(8), u"\\copy\\More\\");
  HBInt32Key key;
  EXPECT_TRUE(folders().GetKeyByName(u"more/", key));
  EXPECT_EQ(key.GetValue(), 8u);

  // The header of the file tells of them, too.
  std::vector<unistring> paths;
  ASSERT_EQ(DBBaseDirectoryFileHeaderUtility::ReadFile(engine.GetPath(), paths), 0);
  EXPECT_EQ(paths,
            (std::vector<unistring>{u"Shop/", u"C:/data/Sales", u"More/", u"/data/Here", u"/data/Nowhere"}));
  ASSERT_EQ(folders().Find(7)->DeleteEntry(), 0);
  ASSERT_EQ(folders().Commit(), 0);
  ASSERT_EQ(DBBaseDirectoryFileHeaderUtility::ReadFile(engine.GetPath(), paths), 0);
  EXPECT_EQ(paths, (std::vector<unistring>{u"Shop/", u"More/", u"/data/Here", u"/data/Nowhere"}));
}

// Else they would miss the pictures, and put theirs where nobody else sees them. Some have the file alone on a faster disk.
TEST_F(DBBaseDirectoryTest, WhoComesByALinkFindsTheFoldersOfTheFile) {
  ASSERT_TRUE(folders().CreateDefaultEntry());
  ASSERT_EQ(folders().Commit(), 0);
  unistring const usual = Where(0);
  std::string const other = engine.GetPath("Links").StdioPath();
  std::filesystem::create_directory(other);
  UniversalPath const link(unistring::FromUTF8(other + "/Link.jkd12"));
  std::filesystem::create_symlink(engine.GetPath().StdioPath(), link.StdioPath());
  ASSERT_EQ(session.CloseFileUser(file), 0);
  ASSERT_EQ(session.OpenFileUser(file, link), 0);
  EXPECT_EQ(Where(0), usual);
  std::string const newer = other + "/New.jkd12";  // is to be found by the next opening
  std::filesystem::create_symlink(engine.GetPath("Newer/Shop.jkd12").StdioPath(), newer);
  std::filesystem::rename(newer, link.StdioPath());
  EXPECT_EQ(Where(0), usual);
  std::filesystem::remove(link.StdioPath());
  std::filesystem::create_symlink(engine.GetPath().StdioPath(), link.StdioPath());
  std::filesystem::create_directory(other + "/Shop");
  EXPECT_TRUE(Where(0).ends_with(u"\\Links\\Shop\\"));
  std::vector<UniversalPath> paths;
  ASSERT_EQ(DBBaseDirectoryFileHeaderUtility::ReadFile(link, paths), 0);
  ASSERT_EQ(paths.size(), 1u);
  EXPECT_EQ(paths[0].StdioPath(), other + "/Shop/");
}

TEST_F(DBBaseDirectoryTest, SaysWhatFitsIntoTheHeader) {
  DBBaseDirectoryFileHeaderUtility room(folders());
  EXPECT_EQ(room.GetMaximumTotalAllowed(), 1005u);
  EXPECT_EQ(room.GetRemainingForAMember(), 797u);
  EXPECT_FALSE(room.ShouldAllowThisNewValue(unistring(1006, u'x'), true));
  EXPECT_TRUE(room.ShouldAllowThisNewValue(unistring(1004, u'x'), true));
  EXPECT_EQ(room.GetRemainingTotalAllowed(), 0u);
  room.DidDeleteValue(unistring(707, u'x'));
  EXPECT_EQ(room.GetRemainingForAMember(), 708u);
}

// A window begins the next edit as it hears of this one, and gives that up.
TEST_F(DBBaseDirectoryTest, OptionsAreStoredBeforeAnybodyHears) {
  struct Hearing : DBFileUser {
    using DBFileUser::DBFileUser;
    void OnCatalogChange(HBAbstractKey const&, HBAbstractKey const&) override {
      if (!std::exchange(isAwaited, false)) return;
      EXPECT_EQ(GetBaseDirectoryCatalog().Open(), 0);
      GetBaseDirectoryCatalog().Abort();
    }
    bool isAwaited = false;
  };
  ASSERT_EQ(session.CloseFileUser(file), 0);
  SessionWith<Hearing> hearing;
  ASSERT_EQ(hearing.OpenFileUser(file, engine.GetPath()), 0);
  bool const generates = !folders().GetGenerateThumbnails();
  ASSERT_EQ(folders().Open(), 0);
  folders().SetGenerateThumbnails(generates);
  auto& user = static_cast<Hearing&>(*file);
  user.isAwaited = true;
  EXPECT_EQ(folders().Commit(), 0);
  EXPECT_FALSE(user.isAwaited);
  EXPECT_EQ(folders().GetGenerateThumbnails(), generates);
  EXPECT_EQ(hearing.CloseFileUser(file), 0);
}

// What an application's own kind of member would have.
class Buttons : public DBCatalogItemList {
public:
  explicit Buttons(DBCatalogMember& member) : DBCatalogItemList(member) {}
};

TEST_F(DBBaseDirectoryTest, ItemsOfMembersHaveFormulas) {
  DBValueList owner(*file, KUnknown);
  Buttons buttons(owner);
  HBKey<7> item(KNull);
  EXPECT_EQ(buttons.MakeDataKey(item), 8000);
  ASSERT_EQ(owner.Create(), 0);
  ASSERT_EQ(owner.SetName(u"Buttons"), 0);
  ASSERT_EQ(buttons.MakeDataKey(item), 0);
  EXPECT_EQ(item, HBSerialKey<7>(1));
  EXPECT_EQ(buttons.SetCalculation(item, KUnknown, Text(unistring(u"1 + 2")), kDataNumber, 3), 0);
  EXPECT_EQ(buttons.SetCalculation(item, KUnknown, Text(unistring(u"Press me")), kDataText, 4), 0);
  ASSERT_EQ(owner.Commit(), 0);
  HBSerialKey<5> context;
  Text text;
  EXPECT_EQ(buttons.GetCalculationText(item, context, text, 4), 0);
  EXPECT_EQ(text.AsUnistring(), u"\"Press me\"");
  EXPECT_EQ(buttons.GetCalculationText(item, context, text, 5), 0);
  EXPECT_TRUE(text.IsEmpty());
  RefCountedObjPtr<DBCalcFormula> const formula(buttons.GetCalculation(item, 3));
  DBData result;
  ASSERT_TRUE(formula);
  EXPECT_EQ(formula->Solve(result, nullptr, nullptr, nullptr, nullptr, nullptr), 0);
  EXPECT_EQ(result.GetAsText().AsUnistring(), u"3");

  HBTempPosition place(file->GetTempFile());
  IndexList order;
  for (std::int16_t const i : {10, 20, 30, 40}) order.Append(i);
  order.Reorder(0, 2);
  order.Save(place, KList);
  IndexList loaded;
  ASSERT_TRUE(loaded.Load(place, KList));
  EXPECT_EQ((std::vector<int>{loaded[0], loaded[1], loaded[2], loaded[3]}),
            (std::vector<int>{20, 30, 10, 40}));
  loaded.Reorder(3, 1);
  EXPECT_EQ(loaded[1], 40);
  EXPECT_FALSE(loaded.Load(place, KName));
  EXPECT_EQ(loaded.GetCount(), 0);
}

}  // namespace
}  // namespace Velmar
