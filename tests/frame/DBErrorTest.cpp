#include "DBError.h"

#include "Texts.h"

namespace Velmar {
namespace {

class DBErrorTest : public TextsTest {};

TEST_F(DBErrorTest, HasMessages) {
  struct {
    DBError error;
    char16_t const* text;
    bool found;
  } const cases[] = {
      {0, u"", true},
      {101, u"", true},
      {3, u"", false},
      {104, u"", false},
      {-1, u"", false},
      {100, u"<File Missing>", true},
      {20603, u"<Connection Lost>", true},
      {8311, u"The cursor is already open.", true},
      {ErrorString(1408, u"ORA-00942"), u"ORA-00942", true},
  };
  for (auto const& c : cases) {
    SCOPED_TRACE(c.error.GetCode());
    bool found = !c.found;
    EXPECT_EQ(c.error.GetErrorString(&found), c.text);
    EXPECT_EQ(found, c.found);
  }
  for (int const code : {102, 103, 105, 106, 107, 108, 114, 117, 200, 202, 309, 407, 416, 1224, 1413, 2055}) {
    EXPECT_FALSE(DBError(code).GetErrorString().empty()) << code;
  }
}

TEST_F(DBErrorTest, TellsWhyAFileDidNotOpen) {
  UniversalPath const path(u"/data/Sales.jkd12");
  DBError const missing = DBFileError(802, 20402, path, {});
  EXPECT_EQ(missing.GetFileName(), u"Sales.jkd12");
  EXPECT_EQ(missing.GetFileErrorCode(), u"20402");
  EXPECT_EQ(missing.GetFileOpenErrorMessage(),
            u"\"Sales.jkd12\" could not be opened. You may not open it, or another program is using it.");
  // The file that refers to it passes on why.
  EXPECT_EQ(DBError(DBFileError(100, missing, path, {})).GetFileOpenErrorMessage(),
            missing.GetFileOpenErrorMessage());
  EXPECT_EQ(DBError(DBFileError(802, -1, UniversalPath(u"/data/Old/"), {})).GetFileName(), u"Old");
  EXPECT_EQ(DBError(DBFileError(802, -1, path, {})).GetFileErrorCode(), u"4294967295");
  EXPECT_EQ(DBError(802).GetFileName(), u"?");
  EXPECT_EQ(DBError(802).GetFileErrorCode(), u"?");

  EXPECT_EQ(
      DBError(DBFileError(802, Error(20405), path, u"/logs/")).GetFileOpenErrorMessage(),
      u"\"Sales.jkd12\" could not be opened. It was not closed properly, and the log of its last changes is "
      u"missing: /logs/");

  unistring const unexpected = DBError(DBFileError(802, 8503, path, {})).GetFileOpenErrorMessage();
  for (int const code :
       {806,  809,  812,  8500, 8501,  8502,  8504,  8505,  8506,  8507,  8508, 8509, 8510, 8511,
        8512, 8513, 8514, 8550, 20404, 20406, 20407, 20410, 20414, 20602, 100,  212,  805,  807}) {
    unistring const message = DBError(DBFileError(802, code, path, {})).GetFileOpenErrorMessage();
    EXPECT_GT(message.size(), 40u) << code;
    EXPECT_NE(message, unexpected) << code;
  }
}

TEST_F(DBErrorTest, TellsWhatPlugInsReport) {
  EXPECT_EQ(DBError(ErrorString(1552, u"No printer")).GetPlugInErrorString(), u"No printer");
  EXPECT_EQ(DBError(1555).GetPlugInErrorString(), u"[1555] The plug-in reported an error.");
  EXPECT_EQ(DBError(1560).GetPlugInErrorString(), u"");
}

TEST_F(DBErrorTest, DescribesErrorsForScripts) {
  EXPECT_EQ(DBError::GetErrorDescriptionString(401), u"No records match the find request");
  EXPECT_EQ(DBError::GetErrorDescriptionString(65535), u"Unexpected error");
  EXPECT_EQ(DBError::GetErrorDescriptionString(kErrorNoService), u"Cloud service is not available");
  EXPECT_EQ(DBError::GetErrorDescriptionString(0), u"");
  EXPECT_EQ(DBError::GetErrorDescriptionString(9999), u"");
}

TEST(DBError, HasCodesForApplications) {
  EXPECT_EQ(DBError::MapToPublishedError(20633), 1635);
  EXPECT_EQ(DBError::MapToPublishedError(1636), 1634);
  EXPECT_EQ(DBError::MapToPublishedError(20634), 20634);
  EXPECT_TRUE(DBError::IsConnectionEncryptionError(1636));
  EXPECT_TRUE(DBError::IsConnectionEncryptionError(20647));
  EXPECT_FALSE(DBError::IsConnectionEncryptionError(20648));

  UniversalPath const path(u"/data/Sales.jkd12");
  struct {
    int code;
    int published;
  } const cases[] = {{20402, 300}, {20405, 100}, {20401, 10}, {824, 807}, {20599, 5}, {-1, 5}};
  for (auto const& c : cases) {
    DBError const mapped = DBError::GetFileBasedMappedError(c.code, &path);
    EXPECT_EQ(mapped, c.published) << c.code;
    auto const* const detail = dynamic_cast<DBFileError const*>(ExtendedError::GetPtr(mapped));
    ASSERT_TRUE(detail);
    EXPECT_EQ(detail->GetFileError(), c.code);
    EXPECT_EQ(detail->GetPath(), path);
  }
  for (int const code : {0, 412, 20600}) {
    DBError const same = DBError::GetFileBasedMappedError(code, &path);
    EXPECT_EQ(same, code);
    EXPECT_FALSE(ExtendedError::GetPtr(same));
  }
}

TEST(DBError, NamesTheFieldOnce) {
  struct Handler : InteractiveErrorHandler {
    void Process(Error& error) override {
      ++calls;
      if (error == 500) error = 0;
    }
    int calls = 0;
  } handler;
  // Only the address of the file user counts here.
  char place = 0;
  auto const& fileUser = reinterpret_cast<DBFileUser const&>(place);
  DBFieldSpec const field(HBSerialKey<5>(129), HBSerialKey<5>(7));

  DBError error = 504;
  ProcessFieldError(fileUser, field, &handler, error);
  ASSERT_TRUE(DBFieldError::Retrieve(error));
  EXPECT_EQ(DBFieldError::Retrieve(error)->GetFieldSpec(), field);
  EXPECT_EQ(DBFieldError::Retrieve(error)->GetFileUser(), &fileUser);

  error = DBError(ErrorString(500, u"Due"));
  ProcessFieldError(fileUser, field, nullptr, error);
  EXPECT_EQ(ErrorString(error).GetText(), u"Due");
  ProcessFieldError(fileUser, field, &handler, error);
  EXPECT_EQ(error, 0);
  ProcessFieldError(fileUser, field, &handler, error);
  EXPECT_EQ(handler.calls, 2);
}

}  // namespace
}  // namespace Velmar
