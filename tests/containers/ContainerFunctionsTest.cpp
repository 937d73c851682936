#include "../support/Places.h"
#include "Album.h"
#include "DBExpressionEnv.h"

namespace Velmar {

namespace {

class ContainerFunctionsTest : public Album {
protected:
  DBData Load(std::string const& name, std::string const& bytes) const {
    DBData value;
    value.Clear(kDataContainer);
    EXPECT_EQ(value.GetBinaryData(true).LoadFromByteBuffer(ByteBuffer(bytes.data(), bytes.size()),
                                                           unistring::FromUTF8("file:" + name)),
              0);
    return value;
  }
  DBData LoadPicture(std::string const& name) const {
    std::string bytes;
    EXPECT_EQ(ReadWholeFile(UniversalPath(unistring::FromUTF8(std::string(kTestData) + "/pictures/" + name)),
                            bytes),
              0);
    return Load(name, bytes);
  }
  HBSerialKey<9> Store(DBData value, char16_t const* field = u"Inside") {
    DBTransaction transaction;
    DBRecordCursor cursor(*file, orders);
    EXPECT_EQ(cursor.Create(transaction), 0);
    EXPECT_EQ(PutValue(cursor, transaction, field, value), 0);
    EXPECT_EQ(transaction.Commit(), 0);
    return cursor.GetRowKey();
  }
  // As it is typed, for a record.
  std::string Evaluate(char16_t const* formula, HBSerialKey<9> const& row) const {
    DBRecordCursor const cursor(*file, orders, row);
    DBExpressionEnv env(file.get(), orders);
    env.SetCursors(&cursor, nullptr);
    DBData result;
    if (int const error = env.Evaluate(Text(unistring(formula)), result); error != 0)
      return "#" + std::to_string(error);
    return result.GetAsText().AsUnistring().ToUTF8();
  }
};

}  // namespace

// Typed, and stored as the calculations of fields.
TEST_F(ContainerFunctionsTest, TellWhatAContainerHolds) {
  struct {
    char const* picture;
    char16_t const* formula;
    char const* result;
  } const cases[] = {
      {"camera.jpg", u"GetWidth(Inside) & \"x\" & GetHeight(Inside)", "30x40"},
      {"camera.jpg",
       u"GetWidth(GetThumbnail(Inside; 20; 20)) & \"x\" & GetHeight(GetThumbnail(Inside; 20; 20))", "15x20"},
      {"alpha.png", u"GetWidth(GetThumbnail(Inside; 200; 200))", "20"},
      {"wide.png", u"GetWidth(Inside) & \"x\" & GetHeight(Inside)", "70000x30"},
      {"wide.png",
       u"GetWidth(GetThumbnail(Inside; 1000; 30)) & \"x\" & GetHeight(GetThumbnail(Inside; 1000; 30))",
       "1000x1"},
      {"alpha.png", u"IsEmpty(GetThumbnail(Inside; 0; 200))", "1"},
      {"page.pdf",
       u"GetWidth(GetThumbnail(Inside; 100; 100)) & \"x\" & GetHeight(GetThumbnail(Inside; 100; 100))",
       "100x50"},
      {"alpha.png", u"VerifyContainer(Inside)", "?"},
      {"alpha.png", u"GetContainerAttribute(Inside; \"file NAME\")", "alpha.png"},
      {"alpha.png", u"GetContainerAttribute(Inside; \"Transparency\")", "1"},
      {"alpha.png", u"GetContainerAttribute(Inside; \"horizontalResolution\")", "144"},
      {"alpha.png", u"GetContainerAttribute(Inside; \"cameraMake\")", "?"},
      {"alpha.png", u"GetContainerAttribute(Inside; \"title\")", "?"},
      {"alpha.png", u"GetContainerAttribute(Inside; \"nothing\")", "?"},
      {"camera.jpg", u"GetContainerAttribute(Inside; \"created\")", "12/31/2023 23:59:59"},
      {"camera.jpg", u"GetContainerAttribute(Inside; \"latitude\")", "-33.5"},
      {"camera.jpg", u"GetContainerAttribute(Inside; \"longitude\")", "151.205"},
      {"camera.jpg", u"GetContainerAttribute(Inside; \"orientation\")", "Turned by 90°"},
      {"camera.jpg", u"GetContainerAttribute(Inside; \"photo\")",
       "Orientation: Turned by 90°\rCreated: 12/31/2023 23:59:59\rModified: 5/7/2024 13:04:05\r"
       "Latitude: -33.5\rLongitude: 151.205\rCamera Make: Maker\rCamera Model: Model 7"},
      {"plain.bmp", u"GetContainerAttribute(Inside; \"image\")",
       "Width: 5\rHeight: 4\rHorizontal Resolution: 72\rVertical Resolution: 72\rTransparency: 0 (False)"},
  };
  std::vector<Field> fields;
  for (std::size_t i = 0; i < std::size(cases); ++i) {
    static std::deque<std::u16string> names;
    names.push_back(u"Formula" + std::u16string(1, static_cast<char16_t>(u'A' + i)));
    fields.push_back({names.back().c_str(), kDataText, 0, 0, cases[i].formula});
  }
  AddFields(fields);
  std::map<std::string, HBSerialKey<9>> rows;
  for (std::size_t i = 0; i < std::size(cases); ++i) {
    SCOPED_TRACE(unistring(cases[i].formula).ToUTF8());
    if (!rows.contains(cases[i].picture)) rows[cases[i].picture] = Store(LoadPicture(cases[i].picture));
    HBSerialKey<9> const& row = rows[cases[i].picture];
    EXPECT_EQ(Evaluate(cases[i].formula, row), cases[i].result);
    EXPECT_EQ(Get(DBRecordCursor(*file, orders, row), fields[i].name), cases[i].result);
  }
}

// Each record keeps its own, in the library like any other picture.
TEST_F(ContainerFunctionsTest, FieldsKeepThumbnailsOfOthers) {
  AddFields({{u"Small", kDataContainer, 0, 0, u"GetThumbnail(Inside; 20; 20)"}});
  HBSerialKey<9> const row = Store(LoadPicture("camera.jpg"));
  EXPECT_EQ(GetCounts(), "1 1");
  auto const show = [&] {
    return Evaluate(u"GetWidth(Small) & \"x\" & GetHeight(Small) & \" \" & Small", row);
  };
  EXPECT_EQ(show(), "15x20 camera.jpg");
  {
    DBTransaction transaction;
    DBRecordCursor cursor(*file, orders, row);
    DBData picture = LoadPicture("pages.tif");
    ASSERT_EQ(PutValue(cursor, transaction, u"Inside", picture), 0);
    ASSERT_EQ(transaction.Commit(), 0);
  }
  EXPECT_EQ(show(), "9x12 pages.png");
  EXPECT_EQ(GetCounts(), "1 1");
  Delete(row);
  EXPECT_EQ(GetCounts(), "");
}

TEST_F(ContainerFunctionsTest, ListsWhatThereIs) {
  DBData value = Load("note.txt", "hello");
  HBSerialKey<9> const note = Store(value);
  EXPECT_EQ(
      Evaluate(u"GetContainerAttribute(Inside; \"all\")", note),
      "[General]\rFile Name: note.txt\rStorage Type: Embedded\rDigest: 5D41402ABC4B2A76B9719D911017C592\r"
      "File Size: 5\rInternal Size: 40\rExternal Size: 0\rExternal Files: 0");
  ASSERT_EQ(value.GetBinaryData().AddBarcode(u"4006381333931", u"EAN-13"), 0);
  ASSERT_EQ(value.GetBinaryData().AddSignature(), 0);
  HBSerialKey<9> const coded = Store(value, u"Secure");
  EXPECT_EQ(Evaluate(u"GetContainerAttribute(Secure; \"barcode\")", coded),
            "Barcode Text: 4006381333931\rBarcode Type: EAN-13");
  EXPECT_EQ(Evaluate(u"GetContainerAttribute(Secure; \"storageType\")", coded), "External (secure)");
  EXPECT_EQ(Evaluate(u"Left(GetContainerAttribute(Secure; \"signature\"); 8)", coded), "Signed: ");
  EXPECT_EQ(Evaluate(u"VerifyContainer(Secure)", coded), "1");
  std::vector<std::string> const files = GetFiles();
  ASSERT_EQ(files.size(), 1u);
  ASSERT_EQ(ReplaceWholeFile(engine.GetPath("Shop/" + files[0]), "something else"), 0);
  EXPECT_EQ(Evaluate(u"VerifyContainer(Secure)", coded), "0");
  EXPECT_EQ(
      Evaluate(u"GetContainerAttribute(Inside; \"fileSize\") & GetContainerAttribute(Inside; \"title\")",
               coded),
      "0?");
}

// What came beside the picture counts more than what the camera wrote into it.
TEST_F(ContainerFunctionsTest, KnowWhatCameWithAPicture) {
  std::string const list =
      "<plist><dict><key>latitude</key><real>51.5</real><key>make</key><string>A &amp; B</string>"
      "<key>created</key><date>2020-02-03T04:05:06Z</date><key>longitude</key><real>1000</real></dict></"
      "plist>";
  DBData picture = LoadPicture("camera.jpg");
  ASSERT_EQ(picture.GetBinaryData().AddMetadata(ByteBuffer(list.data(), list.size())), 0);
  EXPECT_EQ(Evaluate(u"GetContainerAttribute(Inside; \"photo\")", Store(picture)),
            "Orientation: Turned by 90°\rCreated: 2/3/2020 4:05:06\rModified: 5/7/2024 13:04:05\r"
            "Latitude: 51.5\rLongitude:\rCamera Make: A & B\rCamera Model: Model 7");
}

TEST_F(ContainerFunctionsTest, FollowATextThatNamesAFile) {
  std::filesystem::copy(std::string(kTestData) + "/pictures/alpha.png",
                        engine.GetPath("alpha.png").StdioPath());
  AddOrder(u"image:alpha.png\rsize:640,480\rsize:0,20", u"1", u"1");
  DBRecordCursor cursor(*file, orders);
  ASSERT_TRUE(cursor.GetNext());
  HBSerialKey<9> const row = cursor.GetRowKey();
  struct {
    char16_t const* formula;
    char const* result;
  } const cases[] = {
      {u"GetWidth(Customer) & \"x\" & GetHeight(Customer)", "640x20"},
      {u"GetWidth(GetThumbnail(Customer; 10; 10))", "10"},
      {u"GetContainerAttribute(Customer; \"fileName\")", "alpha.png"},
      {u"GetContainerAttribute(Customer; \"storageType\")", "File reference"},
      {u"GetContainerAttribute(Customer; \"internalSize\")", "38"},
      {u"GetContainerAttribute(Customer; \"width\")", "20"},
      {u"GetContainerAttribute(\"no file\"; \"storageType\")", "File reference (file missing)"},
      {u"GetContainerAttribute(\"no file\"; \"fileSize\")", "?"},
      {u"GetThumbnail(\"image:none.png\"; 10; 10)", "?"},
  };
  for (auto const& c : cases) EXPECT_EQ(Evaluate(c.formula, row), c.result) << unistring(c.formula).ToUTF8();
}

// Encoders get what was packed.
TEST_F(ContainerFunctionsTest, PackedFilesAreReadAsTheyWere) {
  UniversalPath const path = engine.GetPath("long.txt");
  std::string const text(300000, 'a');
  ASSERT_EQ(ReplaceWholeFile(path, text), 0);
  DBData value;
  value.Clear(kDataContainer);
  ASSERT_EQ(value.GetBinaryData(true).AddStreamFromFile(QuadChar::kType_ZLIB, path), 0);
  HBSerialKey<9> const row = Store(value);
  EXPECT_EQ(Evaluate(u"Length(HexEncode(Inside))", row), "600000");
  EXPECT_EQ(
      Evaluate(u"TextDecode(Inside; \"utf-8\") = Substitute(Base64Decode(Base64Encode(Inside)); \"¶\"; \"\")",
               row),
      "1");
  EXPECT_EQ(Evaluate(u"GetContainerAttribute(Inside; \"fileSize\")", row), "300000");
}

}  // namespace Velmar
