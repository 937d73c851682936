#include "DBResource.h"

#include <fcntl.h>
#include <sys/file.h>
#include <unistd.h>

#include <algorithm>
#include <initializer_list>

#include "../btree/TreeFile.h"
#include "Texts.h"
#include "support/Directory.h"
#include "vaultine/frame/ResourceKeys.h"

namespace Velmar {
namespace {

using Texts = std::vector<unistring>;

class DBResourceTest : public TextsTest {};

TEST_F(DBResourceTest, AnswersTheTextsOfTheBuild) {
  EXPECT_EQ(DBResource::GetResourceString(129, 119, 1), u"Guest");
  EXPECT_EQ(DBResource::GetResourceString(129, 103, 1), u" Copy");
  EXPECT_EQ(DBResource::GetResourceString(129, 119, 2), u"");
  EXPECT_EQ(DBResource::GetResourceString(9999, 0, 1), u"");
  EXPECT_EQ(DBResource::SetParamText(129, 1209, 1, Texts{u"Sales", u"Why."}),
            u"\"Sales\" could not be opened. Why.");
  EXPECT_EQ(DBResource::GetLocaleTypeOfResources(), Locale::kEnglish);
  EXPECT_GT(DBResource::GetStringCount(159), 300u);
}

TEST_F(DBResourceTest, ListsFunctionsForPickers) {
  Texts names;
  DBResource::GetAllCalcFunctStrings(names);
  auto const has = [&](char16_t const* name) {
    return std::count(names.begin(), names.end(), unistring(name));
  };
  EXPECT_EQ(has(u"Abs ( number )"), 1);
  EXPECT_EQ(has(u"Get ( CurrentDate )"), 1);
  EXPECT_EQ(has(u"CryptVerifySignature ( data ; algorithm ; publicKey ; signature )"), 1);
  EXPECT_EQ(has(u"Bold"), 0);  // only a parameter of others
  International const& english = Locale::FixedInternationals(Locale::kEnglish);
  EXPECT_TRUE(std::is_sorted(names.begin(), names.end(), [&](unistring const& a, unistring const& b) {
    return english.Compare(a, b) < 0;
  }));

  std::vector<DBResource::Row> rows;
  DBResource::GetAllCalcFunctStrings(rows, false);
  EXPECT_EQ(rows.size() + 1, names.size());  // without Get itself, since each of its parameters is there
  EXPECT_EQ(rows.front()[0], u"Not");
  for (DBResource::Row const& row : rows) {
    EXPECT_EQ(std::count(row.begin(), row.end(), unistring()), 0) << row[0].ToUTF8();
  }
}

// Every process that runs the engine has the file open, and most can't write it.
TEST_F(DBResourceTest, SharesItsFileWithOtherProcesses) {
  std::string const path =
      std::filesystem::canonical("/proc/self/exe").parent_path().parent_path() / "vaultine/QNStrs.dls";
  int const other = ::open(path.c_str(), O_RDONLY);
  ASSERT_GE(other, 0);
  EXPECT_EQ(::flock(other, LOCK_SH | LOCK_NB), 0);
  auto const changed = std::filesystem::last_write_time(path);
  EXPECT_TRUE(DBResource::CloseResource());
  EXPECT_TRUE(DBResource::OpenResource());
  EXPECT_EQ(std::filesystem::last_write_time(path), changed);
  ::close(other);
}

// Texts that an application brings itself.
class DBResourceListTest : public ::testing::Test {
protected:
  void SetUp() override {
    HBEngine::Startup(true, 0, nullptr, false, false);
    {
      HBFile file(folder.Get("QNStrs.dls"));
      ASSERT_EQ(file.CreateOpen(), 0);
      HBPosition root(&file, KNull);
      std::uint32_t number = 0;
      for (std::initializer_list<char16_t const*> const row : {
               // name, with parameters, group, description
               std::initializer_list<char16_t const*>{u"b", u"b ( )", u"19", u"Second"},
               {u"a", u"a ( )", u"65555", u""},  // the high half of the number does not count
               {u"c", u"", u"19", u"No parameters"},
               {u"d", u"d ( )", u"18", u"Another group"},
               {u"b", u"B ( )", u"19", u"Twice"},
           }) {
        std::uint32_t variant = 0;
        for (unistring const text : row) {
          ++variant;
          if (!text.empty()) root.Put(MakeTextKey(7, number, variant), text);
        }
        ++number;
      }
      root.Put(MakeTextKey(129, 0, 1), unistring(u"English"));
      ASSERT_EQ(file.Close(), 0);
    }
    Directory::SetDirectory(4, Directory(folder.Get("x")));
    ASSERT_TRUE(DBResource::OpenResource());
  }
  void TearDown() override {
    static_cast<void>(DBResource::CloseResource());
    Directory::SetDirectory(4, Directory());
    HBEngine::Shutdown();
  }

  TestFolder folder;
};

TEST_F(DBResourceListTest, WalksACategoryInItsOrder) {
  Texts texts = {u"before"};
  EXPECT_TRUE(DBResource::GetResourceStrings(7, 2, texts));
  EXPECT_EQ(texts, (Texts{u"before", u"b ( )", u"a ( )", u"", u"d ( )", u"B ( )"}));
  std::map<unistring, std::int32_t> ids;
  EXPECT_TRUE(DBResource::GetResourceStringToIdMap(7, 1, ids));
  EXPECT_EQ(ids, (std::map<unistring, std::int32_t>{{u"a", 1}, {u"b", 0}, {u"c", 2}, {u"d", 3}}));
  EXPECT_EQ(DBResource::GetIdOfFirstMatchingResourceString(7, 1, u"d"), 3);
  EXPECT_EQ(DBResource::GetIdOfFirstMatchingResourceString(7, 1, u"D"), 5);
  EXPECT_EQ(DBResource::GetIdOfFirstMatchingResourceString(8, 1, u"d"), -1);
  EXPECT_FALSE(DBResource::GetResourceStrings(8, 1, texts));
}

TEST_F(DBResourceListTest, SortsTheTextsOfOneGroup) {
  Texts texts = {u"aa"};
  DBResource::GetSortedStringsByCategory(7, 3, 1, 18, texts, false);
  EXPECT_EQ(texts, (Texts{u"a", u"aa", u"b", u"b", u"c"}));
  texts.clear();
  DBResource::GetSortedStringsByCategory(7, 3, 1, 18, texts, true);
  EXPECT_EQ(texts, (Texts{u"a", u"b", u"b"}));

  std::vector<DBResource::Row> rows;
  DBResource::GetSortedStringsByCategory(7, 3, 18, rows, true);
  ASSERT_EQ(rows.size(), 3u);
  EXPECT_EQ(rows[0], (Texts{u"a", u"a ( )", u"65555", u""}));
  EXPECT_EQ(rows[1][0] + rows[2][0], u"bb");
}

TEST(DBResource, HasNoTextsWithoutItsFile) {
  Texts texts;
  EXPECT_FALSE(DBResource::CloseResource());
  EXPECT_EQ(DBResource::GetResourceString(129, 119, 1), u"");
  EXPECT_EQ(DBResource::GetStringCount(129), 0u);
  EXPECT_EQ(DBResource::GetIdOfFirstMatchingResourceString(129, 1, u"Guest"), -1);
  DBResource::GetAllCalcFunctStrings(texts);
  EXPECT_TRUE(texts.empty());
}

TEST(DBResource, FillsInParameters) {
  struct {
    char16_t const* text;
    Texts parameters;
    char16_t const* expected;
  } const cases[] = {
      {u"\x7F"
       u"1 of \x7F"
       u"0, \x7F"
       u"1",
       {u"a", u"b"},
       u"b of a, b"},
      {u"\x7F"
       u"0",
       {u"\x7F"
        u"0\x7F"
        u"1",
        u"b"},
       u"\x7F"
       u"0\x7F"
       u"1"},  // what was put in stays as it is
      {u"\x7F"
       u"2 \x7F",
       {u"a"},
       u"\x7F"
       u"2 \x7F"},
      {u"\x7F"
       u"05",
       {u"a"},
       u"a5"},
      {u"\x7F"
       u"10",
       {u"0", u"1", u"2", u"3", u"4", u"5", u"6", u"7", u"8", u"9", u"ten"},
       u"ten"},
  };
  for (auto const& c : cases) {
    unistring text = c.text;
    DBResource::SetParamText(text, c.parameters);
    EXPECT_EQ(text, c.expected);
  }
  unistring text =
      u"\x7F"
      u"0 and \x7F"
      u"1";
  DBResource::SetParamText(text,
                           u"\x7F"
                           u"1",
                           1);
  EXPECT_EQ(text,
            u"\x7F"
            u"0 and \x7F"
            u"1");
}

}  // namespace
}  // namespace Velmar
