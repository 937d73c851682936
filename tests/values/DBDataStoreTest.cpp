#include <gtest/gtest.h>

#include "../btree/TreeFile.h"
#include "DBData.h"
#include "vaultine/values/DBValueContext.h"

namespace Velmar {
namespace {

HBSerialKey<5> const kTable(129);

// Two open files: one of a German, one of an English user.
class DBDataStoreTest : public ::testing::Test, DBValueContext {
protected:
  void SetUp() override {
    root.SetAnchorToRoot(file.Get());
    Install(this);
  }
  void TearDown() override { Install(nullptr); }
  Locale GetLocale(DBFileUser const& fileUser) override {
    return &fileUser == &german && !isReopened ? Locale::kGerman : Locale::kEnglish;
  }
  std::uint32_t GetOpening(DBFileUser const& fileUser) override {
    return &fileUser != &german ? 2 : isReopened ? 3 : 1;
  }

  unistring Read(DBFileUser const& fileUser, DBDataType kind) {
    DBData value;
    if (value.Load(fileUser, root, Key("05"), kind, DBData::kAllParts, kTable) != 0) return u"nothing";
    return value.GetAsText().AsUnistring();
  }

  bool isReopened = false;  // another file, in the place of the German one
  alignas(16) char places[32] = {};
  DBFileUser const& german = reinterpret_cast<DBFileUser const&>(places[0]);
  DBFileUser const& english = reinterpret_cast<DBFileUser const&>(places[16]);
  TreeFile file;
  HBPosition root;
};

Text Bold(unistring const& content) {
  Text text(content);
  BaseCharacterStyle style;
  style.AddFace(BaseCharacterStyle::kBold);
  text.SetStyle(style, 1, 1, 2);
  return text;
}

TEST_F(DBDataStoreTest, StoresTextsInTheirBytes) {
  Text centred(u"ab\rc");
  ParagraphStyle style;
  style.alignment = 1;
  centred.SetParagraphStyle(style);
  struct {
    Text text;
    char const* stored;
  } const cases[] = {
      {u"Total", "05=546F74616C"},
      {u"a\rb\tÿ", "05=610D6209FF"},
      {unistring(1000, u'x'), "05=<1000>"},
      {unistring(1001, u'x'), "05(00=000003E9000003E900000004 01=<1000> 02=78)"},
      {u"世", nullptr},
      {unistring(100000, u'界') + u"𝄞\r", nullptr},
      {Bold(u"Total"), nullptr},
      {Bold(unistring(3000, u'y')), nullptr},
      {centred, nullptr},
  };
  for (auto const& c : cases) {
    SCOPED_TRACE(testing::Message() << c.text.GetLength() << " units, styles "
                                    << c.text.HasNonDefaultStyle());
    DBData value, read, probe;
    ASSERT_EQ(value.SetAsText(c.text, &english), 0);
    ASSERT_EQ(value.Save(english, root, Key("05"), kDataText, kTable, nullptr), 0);
    if (c.stored) {
      EXPECT_EQ(Show(root), c.stored);
    }
    EXPECT_EQ(probe.ReadText(root, Key("05"), DBData::kPresenceOnly), 0);
    ASSERT_EQ(read.Load(english, root, Key("05"), kDataText, DBData::kAllParts, kTable), 0);
    Text const& text = read.GetAsText();
    EXPECT_EQ(text, c.text);
    EXPECT_EQ(text.HasNonDefaultStyle(), c.text.HasNonDefaultStyle());
    for (std::uint32_t at : {0, 1, 2, 3}) EXPECT_EQ(text.GetStyleAt(at), c.text.GetStyleAt(at)) << at;
    // Only the characters, when no more is asked for.
    ASSERT_EQ(read.Load(english, root, Key("05"), kDataText, 0, kTable), 0);
    EXPECT_EQ(read.GetAsText(), c.text);
    EXPECT_EQ(read.GetAsText().HasNonDefaultStyle(), 0);
  }
}

TEST_F(DBDataStoreTest, AnEmptyValueHasNoNode) {
  for (DBDataType const kind : {kDataText, kDataNumber, kDataDate, kDataContainer}) {
    DBData value;
    ASSERT_EQ(value.SetAsText(Bold(u"12345"), &english, kind), 0);
    ASSERT_EQ(value.Save(english, root, Key("05"), kind, kTable, nullptr), 0);
    EXPECT_NE(Show(root), "");
    value.Clear(kind);
    ASSERT_EQ(value.Save(english, root, Key("05"), kind, kTable, nullptr), 0);
    EXPECT_EQ(Show(root), "");
    EXPECT_EQ(value.Load(english, root, Key("05"), kind, DBData::kAllParts, kTable), 10);
    EXPECT_TRUE(value.IsEmpty());
    EXPECT_EQ(value.ReadText(root, Key("05"), DBData::kPresenceOnly), 10);
  }
}

TEST_F(DBDataStoreTest, NumbersAndDatesFollowTheFile) {
  struct {
    DBDataType kind;
    char16_t const *typed, *inGerman;
  } const cases[] = {
      {kDataNumber, u"1234.5", u"1234,5"},
      {kDataDate, u"5/7/2024", u"07.05.2024"},
      {kDataTimeStamp, u"5/7/2024 10:30:00", u"07.05.2024 10:30:00"},
      {kDataText, u"1234.5", u"1234.5"},
      {kDataNumber, u"apples", u"apples"},
  };
  for (auto const& c : cases) {
    DBData value;
    ASSERT_EQ(value.SetAsText(Text(c.typed), &english, c.kind), 0);
    ASSERT_EQ(value.Save(german, root, Key("05"), c.kind, kTable, nullptr), 0);
    EXPECT_EQ(Read(german, c.kind), c.inGerman);
    ASSERT_EQ(value.Load(german, root, Key("05"), c.kind, DBData::kAllParts, kTable), 0);
    value.Translate(&english, c.kind, Locale::kEnglish);
    EXPECT_EQ(value.GetAsText(), c.typed);
  }
}

TEST_F(DBDataStoreTest, AValueStaysAsItWasRead) {
  for (Text const& content :
       {Text(u"Łódź"), Text(unistring(5000, u'a') + u"end"), Bold(u"東京"), Text(unistring(300000, u'界'))}) {
    DBData value, other;
    ASSERT_EQ(value.SetAsText(content, Locale::kEnglish), 0);
    value.WriteText(root, Key("05"));
    ASSERT_EQ(value.Load(english, root, Key("05"), kDataText, DBData::kAllParts, kTable), 0);
    ASSERT_EQ(value.Save(english, root, Key("05"), kDataText, kTable, nullptr), 0);  // over itself
    ASSERT_EQ(value.Load(english, root, Key("05"), kDataText, DBData::kAllParts, kTable), 0);
    ASSERT_EQ(other.SetAsText(unistring(u"Другой"), Locale::kEnglish), 0);
    ASSERT_EQ(other.Save(english, root, Key("05"), kDataText, kTable, nullptr), 0);
    EXPECT_EQ(value.GetAsText(), content);
    EXPECT_EQ(value.GetAsText().GetStyleAt(1), content.GetStyleAt(1));
  }
}

TEST_F(DBDataStoreTest, ATextThatLostAPieceIsAnError) {
  DBData value;
  ASSERT_EQ(value.SetAsText(unistring(5000, u'a'), Locale::kEnglish), 0);
  value.WriteText(root, Key("05"));
  HBPosition(root, Key("05")).Delete(Key("04"));
  EXPECT_EQ(value.Load(english, root, Key("05"), kDataText, DBData::kAllParts, kTable), 2);
  EXPECT_TRUE(value.IsEmpty());
}

// A file that opens where another one was open is not the same file.
TEST_F(DBDataStoreTest, AValueIsTranslatedForAFileThatWasOpenedLater) {
  DBData value;
  ASSERT_EQ(value.SetAsText(Text(u"-1.234,5"), &german, kDataNumber), 0);
  isReopened = true;
  value.Translate(&german, kDataNumber, Locale::kEnglish);
  EXPECT_EQ(value.GetAsText(), u"-1,234.5");
}

TEST_F(DBDataStoreTest, ANumberInAContainerIsItsText) {
  DBData value;
  value.SetAsNumber(FixPt(1.5), kDataContainer);
  ASSERT_EQ(value.Save(german, root, Key("05"), kDataContainer, kTable, nullptr), 0);
  EXPECT_EQ(Read(german, kDataContainer), u"1,5");
  value.SetAsNumber(FixPt(7), kDataText);
  EXPECT_EQ(value.GetBinaryData().GetCount(), 0);
  EXPECT_EQ(value.GetAsText(), u"7");
}

TEST_F(DBDataStoreTest, ATypedTextIsNoReferenceToAContainer) {
  unistring const reference = u"0A01\uE000";
  DBData value;
  ASSERT_EQ(value.SetAsText(reference, Locale::kEnglish, kDataContainer), 0);
  ASSERT_EQ(value.Save(english, root, Key("05"), kDataContainer, kTable, nullptr), 0);
  EXPECT_EQ(Read(english, kDataContainer), u"0A01");

  struct {
    unistring text;
    char const* key;
  } const cases[] = {
      {reference, "0A01"}, {u"0a01\uE000", "0A01"},       {u"0A01", "00"},
      {u"\uE000", "00"},   {u"0A0102030405\uE000", "00"}, {u"xyz\uE000", "00"},
  };
  for (auto const& c : cases) {
    ASSERT_EQ(value.SetAsText(c.text, Locale::kEnglish), 0);
    value.WriteText(root, Key("05"));
    ASSERT_EQ(value.Load(english, root, Key("05"), kDataContainer, DBData::kAllParts, kTable), 0);
    EXPECT_EQ(value.GetBinaryData().GetKey().KeyToText().ToUTF8(), c.key);
    if (std::string_view(c.key) != "0A01") {
      EXPECT_EQ(value.GetAsText(), c.text);
    }
  }
}

}  // namespace
}  // namespace Velmar
