#pragma once

#include <filesystem>
#include <map>

#include "../records/Shop.h"
#include "DBBaseDirectory.h"
#include "support/WholeFile.h"
#include "vaultine/containers/ContainerStore.h"
#include "vaultine/containers/DBContainers.h"

namespace Velmar {

// Orders with pictures: in the database, and beside it encrypted and open.
class Album : public Shop {
protected:
  using Shop::Shop;

  void SetUp() override {
    InstallContainers();
    Shop::SetUp();
    DBBaseDirectoryCatalog& folders = file->GetBaseDirectoryCatalog();
    ASSERT_TRUE(folders.Open() == 0 && folders.CreateDefaultEntry() && folders.Commit() == 0);
    AddFields({{u"Inside", kDataContainer}});
    AddOutside(u"Secure", DBField::kRemoteContainer);
    AddOutside(u"Open", DBField::kRemoteContainer | DBField::kOpenContainer);
  }

  void AddOutside(char16_t const* name, std::uint32_t options) {
    DBSchema schema(*file);
    ASSERT_EQ(schema.Open(), 0);
    DBFieldCatalog& catalog = schema.GetFieldCatalog(orders);
    ASSERT_EQ(catalog.Open(), 0);
    DBField field(catalog, KUnknown);
    ASSERT_EQ(field.Create(), 0);
    ASSERT_EQ(field.SetName(name), 0);
    field.SetFieldType(DBField::kDataField);
    field.SetDataType(kDataContainer);
    field.SetOptions(options);
    DBMemberTypedIterator<DBBaseDirectoryEntry> folders(file->GetBaseDirectoryCatalog(), DBCatalog::kByKey);
    ASSERT_TRUE(folders.Next());
    HBInt32Key const folder(folders.Current().GetKeyValue());
    field.SetMemberData(KBaseDirectories, folder.GetKeyString() + 2, 4);
    ASSERT_EQ(field.Commit(), 0);
    ASSERT_EQ(schema.Commit(), 0);
  }

  static std::string Noise(std::size_t size, unsigned seed) {
    std::string bytes(size, '\0');
    std::uint32_t state = seed * 2654435761u + 1;
    for (char& c : bytes) c = static_cast<char>((state = state * 1664525 + 1013904223) >> 24);
    return bytes;
  }

  DBError PutPicture(DBRecordCursor& cursor, DBTransaction& transaction, char16_t const* name,
                     std::string const& bytes, unistring const& fileName = u"photo.jpg") const {
    DBData value;
    value.Clear(kDataContainer);
    DBBinaryData& container = value.GetBinaryData(true);
    if (!bytes.empty()) {
      UniversalPath path;
      path.SetName(fileName);
      EXPECT_EQ(container.GenerateFNAM(path, kType_Image), 0);
      EXPECT_EQ(container.Add(QuadChar::kType_JPEG).Set(bytes.data(), bytes.size()), 0);
    }
    return PutValue(cursor, transaction, name, value);
  }
  DBError PutValue(DBRecordCursor& cursor, DBTransaction& transaction, char16_t const* name,
                   DBData& value) const {
    DBField const field = FieldOf(cursor, name);
    return cursor.PutData(transaction, value, DBFieldSpec(orders, field.GetKey()), field);
  }
  DBError GetValue(DBRecordCursor const& cursor, char16_t const* name, DBData& value) const {
    DBField const field = FieldOf(cursor, name);
    return cursor.GetData(value, DBFieldSpec(orders, field.GetKey()), field);
  }
  static std::string Content(DBData& value) {
    ByteBuffer* data = nullptr;
    if (value.GetBinaryData().GetData(QuadChar::kType_JPEG, data) != 0) return "none";
    std::string bytes(data->GetSize(), '\0');
    return bytes.empty() || data->Get(0, bytes.size(), bytes.data()) == 0 ? bytes : "unreadable";
  }
  std::string GetPicture(DBRecordCursor const& cursor, char16_t const* name) const {
    DBData value;
    return GetValue(cursor, name, value) == 0 ? Content(value) : "none";
  }

  HBSerialKey<9> AddPicture(char16_t const* name, std::string const& bytes,
                            unistring const& fileName = u"photo.jpg") {
    DBTransaction transaction;
    DBRecordCursor cursor(*file, orders);
    EXPECT_EQ(cursor.Create(transaction), 0);
    EXPECT_EQ(PutPicture(cursor, transaction, name, bytes, fileName), 0);
    EXPECT_EQ(transaction.Commit(), 0);
    return cursor.GetRowKey();
  }
  void Delete(HBSerialKey<9> const& row) {
    DBTransaction transaction;
    DBRecordCursor cursor(*file, orders, row);
    EXPECT_EQ(cursor.Delete(transaction), 0);
    EXPECT_EQ(transaction.Commit(), 0);
  }

  // How many records have each entry of the library, such as "2 1", once everything is swept.
  std::string GetCounts() const {
    static_cast<ContainerStore&>(DBContainerStore::Get()).SweepAll(*file);
    std::string counts;
    for (HBSerialKey<5> const& entry : LibraryEntry::GetAll(file->GetMainFile(), orders))
      counts += (counts.empty() ? "" : " ") +
                std::to_string(LibraryEntry::GetCount(file->GetMainFile(), orders, entry));
    return counts;
  }
  std::string GetFolder() const { return engine.GetPath("Shop").StdioPath(); }
  // The paths of files below the folder of the file, in their order.
  std::vector<std::string> GetFiles() const {
    std::vector<std::string> files;
    if (!std::filesystem::exists(GetFolder())) return files;
    for (auto const& entry : std::filesystem::recursive_directory_iterator(GetFolder())) {
      if (entry.is_regular_file())
        files.push_back(std::filesystem::relative(entry.path(), GetFolder()).string());
    }
    std::sort(files.begin(), files.end());
    return files;
  }
};

}  // namespace Velmar
