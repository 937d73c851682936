#include <cstdio>

#include "../support/Places.h"
#include "DBBaseDirectory.h"
#include "DBFieldCatalog.h"
#include "DBTransaction.h"
#include "SqlFile.h"
#include "VQLParserDriver.h"
#include "support/Task.h"
#include "support/WholeFile.h"
#include "vaultine/containers/DBContainers.h"
#include "vaultine/sql/ResultRows.h"

namespace VQL {

namespace {

class SqlContainersTest : public SqlFile {
protected:
  void SetUp() override {
    InstallContainers();
    SqlFile::SetUp();
    ASSERT_EQ(Ask("CREATE TABLE album (n INT, title VARCHAR(20), photo BLOB)"), "");
  }
  static DBData Parameter(std::string const& name) {
    std::string bytes;
    EXPECT_EQ(ReadWholeFile(UniversalPath(unistring::FromUTF8(std::string(kTestData) + "/pictures/" + name)),
                            bytes),
              0);
    DBData value;
    value.Clear(kDataContainer);
    EXPECT_EQ(value.GetBinaryData(true).LoadFromByteBuffer(ByteBuffer(bytes.data(), bytes.size()),
                                                           unistring::FromUTF8("file:" + name)),
              0);
    return value;
  }
  // The streams of the first row's first value with their sizes or, when they are short, their bytes: "FILE=0102"
  std::string Show(std::string const& sql) {
    VQLParserDriver driver(unistring::FromUTF8(sql), *file);
    if (DBError const error = driver.ParseQuery(); error != 0) return ErrorToString(error).ToUTF8();
    std::unique_ptr<Query> const query = driver.TakeQuery();
    DBTransaction transaction;
    Task task(0, Task::kCancellable, 0, 0);
    if (DBError const error = query->Execute(transaction, task); error != 0)
      return ErrorToString(error).ToUTF8();
    if (query->GetResultSize() == 0) return "no row";
    DBData value;
    query->GetData(1, 0, value);
    if (value.GetNativeType() != kDataContainer) return value.GetAsText().AsUnistring().ToUTF8();
    std::string shown = query->GetColumnStream(0) == QuadChar()
                            ? std::string()
                            : query->GetColumnStream(0).GetQuadAsText().ToUTF8() + ":";
    DBBinaryData& container = value.GetBinaryData();
    for (std::int32_t i = 0; i < container.GetCount(); ++i) {
      shown += (i ? " " : "") + container.GetType(i).GetQuadAsText().ToUTF8() + "=";
      unsigned char bytes[4];
      if (container.GetSize(i) > sizeof bytes) {
        shown += std::to_string(container.GetSize(i));
        continue;
      }
      EXPECT_EQ(container.GetData(i, 0, container.GetSize(i), bytes), 0);
      for (std::uint32_t n = 0; n < container.GetSize(i); ++n) {
        char text[3];
        std::snprintf(text, sizeof text, "%02X", bytes[n]);
        shown += text;
      }
    }
    return shown;
  }
};

}  // namespace

TEST_F(SqlContainersTest, BytesBecomeFilesAndStreams) {
  struct {
    char const* statement;
    char const* stored;  // of the record that it makes or changes
  } const cases[] = {
      {"INSERT INTO album (n, photo) VALUES (1, X'0aFF')", "FILE=0AFF"},
      {"INSERT INTO album (n, photo) VALUES (1, b'00001111')", "FILE=0F"},
      {"INSERT INTO album (n, photo) VALUES (1, X'0102' AS 'a.mp3')", "MP3 =0102 FNAM=17"},
      {"INSERT INTO album (n, photo) VALUES (1, PUTAS(X'0102', 'MP3 '))", "MP3 =0102"},
      {"INSERT INTO album (n, photo) VALUES (1, PUTAS(X'0102', 'JPEG'))", "FILE=0102"},  // it is none
      {"INSERT INTO album (n, photo) VALUES (1, 'image:a.png')", "image:a.png"},
      {"INSERT INTO album (n, photo) VALUES (1, NULL)", ""},
      {"INSERT INTO album (n, photo) SELECT 1, X'03' FROM album WHERE n = 0", "FILE=03"},
      {"UPDATE album SET n = 1, photo = PUTAS(X'0102', 'ABCD')", "ABCD=0102"},
      {"UPDATE album SET n = 1, photo = X'05' AS 'b.txt'", "FILE=05 FNAM=16"},
      {"UPDATE album SET n = 1, photo = X'05'", "FILE=05"},
  };
  for (auto const& c : cases) {
    SCOPED_TRACE(c.statement);
    ASSERT_EQ(Ask("DELETE FROM album"), "");
    ASSERT_EQ(Ask("INSERT INTO album (n) VALUES (0)"), "");
    EXPECT_EQ(Ask(c.statement), "");
    EXPECT_EQ(Show("SELECT photo FROM album WHERE n = 1"), c.stored);
  }
}

TEST_F(SqlContainersTest, TextsHaveNoBytesToPut) {
  DBData text;
  ASSERT_EQ(text.SetAsText(u"abc", file->GetLocale()), 0);
  ASSERT_EQ(Ask("INSERT INTO album (n, photo) VALUES (1, X'0102' AS 'a.mp3')"), "");
  EXPECT_EQ(Ask("UPDATE album SET n = 2, photo = PUTAS(?, 'MP3 ')", {text}), "");
  EXPECT_EQ(Ask("UPDATE album SET n = 3, photo = ? AS 'b.mp3'", {text}), "");
  EXPECT_EQ(Ask("INSERT INTO album (n, photo) VALUES (4, PUTAS(?, 'MP3 ')), (5, ? AS 'b.mp3')", {text, text}),
            "");
  EXPECT_EQ(Ask("SELECT n, photo FROM album ORDER BY n"), "3,a.mp3|4,|5,");
}

TEST_F(SqlContainersTest, PicturesGoInAndOut) {
  DBData const picture = Parameter("alpha.png");
  ASSERT_EQ(Ask("INSERT INTO album (n, title, photo) VALUES (1, 'A', ?)", {picture}), "");
  ASSERT_EQ(Ask("INSERT INTO album (n, title, photo) VALUES (2, 'B', ? AS 'other.png')", {picture}), "");
  ASSERT_EQ(Ask("INSERT INTO album SELECT n + 2, title, photo FROM album"), "");
  ASSERT_EQ(Ask("UPDATE album SET photo = ? WHERE n = 4", {Parameter("camera.jpg")}), "");
  EXPECT_EQ(Ask("SELECT n, photo FROM album ORDER BY n"), "1,alpha.png|2,other.png|3,alpha.png|4,camera.jpg");
  EXPECT_EQ(Ask("SELECT DISTINCT photo FROM album WHERE n <> 2"), "alpha.png|camera.jpg");
  EXPECT_EQ(Ask("SELECT COUNT(*) FROM album WHERE photo = ?", {picture}), "2");
  EXPECT_EQ(Ask("SELECT COUNT(*) FROM album a, album b WHERE a.photo = b.photo"), "6");
  EXPECT_EQ(Ask("SELECT STRVAL(photo) || '!' FROM album WHERE n = 4 AND photo IS NOT NULL"), "camera.jpg!");
  EXPECT_EQ(Show("SELECT GETAS(photo, 'PNG ') FROM album WHERE n = 1").substr(0, 10), "PNG :PNG =");
  EXPECT_EQ(Show("SELECT GETAS(photo, DEFAULT) AS p FROM album WHERE n = 1").substr(0, 10), "main:PNG =");
  EXPECT_EQ(Ask("SELECT photo FROM album UNION ALL SELECT photo FROM album WHERE n = 1"),
            "alpha.png|other.png|alpha.png|camera.jpg|alpha.png");

  // Also when the result leaves memory.
  std::size_t const usual = std::exchange(ResultRows::sMostMemory, 100);
  EXPECT_EQ(Ask("SELECT n, photo FROM album"), "1,alpha.png|2,other.png|3,alpha.png|4,camera.jpg");
  EXPECT_EQ(Ask("SELECT photo, n FROM album ORDER BY n DESC"),
            "camera.jpg,4|alpha.png,3|other.png,2|alpha.png,1");
  EXPECT_EQ(Ask("SELECT photo, COUNT(*) FROM album WHERE n <> 2 GROUP BY photo"), "alpha.png,2|camera.jpg,1");
  ResultRows::sMostMemory = usual;
}

// Records that want none would be changed, and the others left as they were without a word.
TEST_F(SqlContainersTest, APictureWhoseFileCannotBeMadeEndsTheStatement) {
  DBBaseDirectoryCatalog& folders = file->GetBaseDirectoryCatalog();
  ASSERT_TRUE(folders.Open() == 0 && folders.CreateDefaultEntry() && folders.Commit() == 0);
  ASSERT_EQ(Ask("ALTER TABLE album ADD scan BLOB EXTERNAL 'Shop/' SECURE"), "");
  ASSERT_EQ(Ask("INSERT INTO album (n, photo) VALUES (1, X'01'), (2, NULL)"), "");
  ASSERT_EQ(ReplaceWholeFile(engine.GetPath("Shop"), "no folder"), 0);
  for (char const* const statement : {"UPDATE album SET n = n + 2, scan = photo",
                                      "INSERT INTO album (n, scan) SELECT n + 2, photo FROM album"}) {
    SCOPED_TRACE(statement);
    Ask(statement);
    EXPECT_EQ(lastError, kErrorCannotStoreFile);
    EXPECT_EQ(Ask("SELECT n FROM album ORDER BY n"), "1|2");
  }
}

TEST_F(SqlContainersTest, TellsWhatIsWrong) {
  struct {
    char const* statement;
    char const* error;
  } const cases[] = {
      {"SELECT GETAS(photo, 'JPG') FROM album", "VQL0043/(1:21)"},
      {"SELECT GETAS(photo, 'REMO') FROM album", "VQL0043/(1:21)"},
      {"SELECT GETAS(title, 'JPEG') FROM album", "VQL0021/(1:14)"},
      {"INSERT INTO album (photo) VALUES (PUTAS(?, 'JPG'))", "VQL0043/(1:44)"},
      {"INSERT INTO album (title) VALUES (PUTAS(?, 'JPEG'))", "VQL0044/(1:44)"},
      {"UPDATE album SET title = ? AS 'a.txt'", "VQL0044/(1:31)"},
      {"UPDATE album SET title = X'00'", "VQL0013/(1:18)"},
      {"INSERT INTO album (photo) VALUES (X'ABC')", "VQL0045/(1:35)"},
      {"INSERT INTO album (photo) VALUES (B'0101')", "VQL0045/(1:35)"},
      {"SELECT photo FROM album UNION SELECT photo FROM album", "VQL0046/(1:25)"},
      {"SELECT n FROM album WHERE photo = 'a'", "VQL0018/(1:33)"},
  };
  for (auto const& c : cases) {
    std::string const answer = Ask(c.statement);
    EXPECT_EQ(answer.substr(0, std::string("ERROR: ").size() + std::string(c.error).size()),
              std::string("ERROR: ") + c.error)
        << c.statement << "\n"
        << answer;
  }
}

}  // namespace VQL
