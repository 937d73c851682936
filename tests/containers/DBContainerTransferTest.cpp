#include "../files/PassPhrase.h"
#include "Album.h"
#include "DBContainerTransfer.h"
#include "DBFile.h"

namespace Velmar {

namespace {

using Files = std::vector<std::string>;
using Result = TransferLogUpdate;

class DBContainerTransferTest : public Album {
protected:
  void SetStorage(char16_t const* name, std::uint32_t options) {
    constexpr std::uint32_t kStorage = DBField::kRemoteContainer | DBField::kOpenContainer;
    ChangeField(name, [&](DBField& field) {
      field.SetOptions((field.GetOptions() & ~kStorage) | options);
      field.SetMemberData(KBaseDirectories, "\0\0\0\0", 4);
    });
  }
  Result Transfer(HBSerialKey<9> const& row, char16_t const* name,
                  DBBaseDirectoryCatalog::RemoteContainerCopyMode mode = DBBaseDirectoryCatalog::kNoCopy) {
    DBRecordCursor cursor(*file, orders, row);
    DBField const field = FieldOf(cursor, name);
    Result log;
    DBContainerTransfer::TransferContainer(cursor, DBFieldSpec(orders, field.GetKey()), field, log, mode);
    return log;
  }
  DBBinaryData::RCType GetKind(HBSerialKey<9> const& row, char16_t const* name) {
    DBData value;
    EXPECT_EQ(GetValue(DBRecordCursor(*file, orders, row), name, value), 0);
    return value.GetBinaryData().GetRCType();
  }
};

}  // namespace

TEST_F(DBContainerTransferTest, OldRecordsFollowTheirField) {
  std::string const photo = Noise(300000, 1);
  HBSerialKey<9> const row = AddPicture(u"Inside", photo);
  AddPicture(u"Inside", photo);
  struct {
    std::uint32_t options;
    DBBinaryData::RCType kind;
    std::size_t files;
  } const steps[] = {{DBField::kRemoteContainer, DBBinaryData::kSecureStorage, 1},
                     {DBField::kRemoteContainer | DBField::kOpenContainer, DBBinaryData::kOpenStorage, 1},
                     {0, DBBinaryData::kEmbedded, 0}};
  for (auto const& step : steps) {
    SetStorage(u"Inside", step.options);
    EXPECT_NE(GetKind(row, u"Inside"), step.kind);
    for (DBRecordCursor each(*file, orders); each.GetNext();)
      EXPECT_EQ(Transfer(each.GetRowKey(), u"Inside").GetResult(), Result::kSuccess);
    EXPECT_EQ(Transfer(row, u"Inside").GetResult(), Result::kUpToDate);
    EXPECT_EQ(GetKind(row, u"Inside"), step.kind);
    EXPECT_EQ(GetPicture(DBRecordCursor(*file, orders, row), u"Inside"), photo);
    EXPECT_EQ(GetCounts(), "2");
    EXPECT_EQ(GetFiles().size(), step.files);
  }
}

// But what is calculated of its picture follows.
TEST_F(DBContainerTransferTest, NobodyHasChangedARecordThatIsMoved) {
  AddFields({{u"Changed", kDataText, DBField::kEnterVariable, 0, nullptr, 1, DBField::kModifierAccount},
             {u"Came", kDataText, DBField::kEnterCalculation | DBField::kReplaceExisting, 0,
              u"If ( IsEmpty ( Inside ) ; \"\" ; Get ( UUID ) )"},
             {u"Place", kDataText, 0, 0, u"GetContainerAttribute ( Inside ; \"externalFiles\" )"}});
  DBRecordCursor order(*file, orders, AddPicture(u"Inside", Noise(5000, 1)));
  {
    DBTransaction transaction;
    HBTempPosition nothing(file->GetTempFile());
    order.DeferDependencies(transaction, nothing, false);
    ASSERT_EQ(Put(order, transaction, u"Changed", u"Ann"), 0);
    ASSERT_EQ(transaction.Commit(), 0);
    order.ResetDependencies();
  }
  std::string const came = Get(order, u"Came");
  EXPECT_EQ(Get(order, u"Changed") + Get(order, u"Place"), "Ann");
  SetStorage(u"Inside", DBField::kRemoteContainer);
  EXPECT_EQ(Transfer(order.GetRowKey(), u"Inside").GetResult(), Result::kSuccess);
  EXPECT_EQ(Get(order, u"Changed"), "Ann");
  EXPECT_EQ(Get(order, u"Came"), came);
  EXPECT_NE(Get(order, u"Place"), "");
}

TEST_F(DBContainerTransferTest, RecordsThatLackWhatIsRequiredByNowFollow) {
  HBSerialKey<9> const row = AddPicture(u"Inside", Noise(5000, 1));
  SetStorage(u"Inside", DBField::kRemoteContainer);
  ChangeField(u"Customer", [](DBField& field) { field.SetValidationOptions(DBField::kNotEmpty); });
  EXPECT_EQ(Transfer(row, u"Inside").GetResult(), Result::kSuccess);
  EXPECT_EQ(GetKind(row, u"Inside"), DBBinaryData::kSecureStorage);
}

TEST_F(DBContainerTransferTest, WhatCannotMoveStaysWhereItIs) {
  HBSerialKey<9> const row = AddPicture(u"Secure", Noise(5000, 1));
  EXPECT_EQ(Transfer(row, u"Inside").GetResult(), Result::kEmpty);
  {
    DBTransaction transaction;
    DBRecordCursor cursor(*file, orders, row);
    ASSERT_EQ(Put(cursor, transaction, u"Inside", u"typed"), 0);
    DBData object;
    object.Clear(kDataContainer);
    ASSERT_EQ(object.GetBinaryData(true).Add(QuadChar::kType_EMBO, 3, "abc"), 0);
    ASSERT_EQ(PutValue(cursor, transaction, u"Open", object), 0);
    ASSERT_EQ(transaction.Commit(), 0);
  }
  EXPECT_EQ(Transfer(row, u"Inside").GetSkipReason(), QuadChar(QuadChar::kType_TEXT));
  EXPECT_EQ(Transfer(row, u"Open").GetSkipReason(), QuadChar(QuadChar::kType_EMBO));

  // A damaged one does not become the picture.
  SetStorage(u"Secure", 0);
  std::string bytes;
  UniversalPath const path = engine.GetPath("Shop/" + GetFiles().at(0));
  ASSERT_EQ(ReadWholeFile(path, bytes), 0);
  bytes[100] ^= 1;
  ASSERT_EQ(ReplaceWholeFile(path, bytes), 0);
  Result const damaged = Transfer(row, u"Secure");
  EXPECT_EQ(damaged.GetResult(), Result::kError);
  EXPECT_EQ(damaged.GetError(), kErrorDamaged);
  EXPECT_EQ(damaged.GetErrorContext(), Result::kLoading);
  {
    DBTransaction transaction;
    DBRecordCursor cursor(*file, orders, row);
    DBData value;
    ASSERT_EQ(GetValue(cursor, u"Secure", value), 0);
    EXPECT_EQ(PutValue(cursor, transaction, u"Inside", value), kErrorDamaged);
  }

  DBSession other;
  std::shared_ptr<DBFileUser> theirs;
  ASSERT_EQ(file->SetShareable(true), 0);
  ASSERT_EQ(other.OpenFileUser(theirs, engine.GetPath()), 0);
  {
    DBTransaction others;
    DBRecordCursor held(*theirs, orders, row);
    ASSERT_EQ(held.HoldRow(others), 0);
    Result const refused = Transfer(row, u"Secure");
    EXPECT_EQ(refused.GetResult(), Result::kError);
    EXPECT_EQ(refused.GetErrorContext(), Result::kOpeningRecord);
  }
  EXPECT_EQ(other.CloseFileUser(theirs), 0);
}

TEST_F(DBContainerTransferTest, ACopyGetsFilesOfItsOwn) {
  std::string const photo = Noise(5000, 1);
  HBSerialKey<9> const row = AddPicture(u"Secure", photo);
  {
    DBTransaction transaction;
    DBRecordCursor cursor(*file, orders, row);
    ASSERT_EQ(PutPicture(cursor, transaction, u"Open", photo), 0);
    ASSERT_EQ(transaction.Commit(), 0);
  }
  Files const files = GetFiles();
  ASSERT_EQ(files.size(), 2u);
  UniversalPath const original = engine.GetPath();
  PassPhraseAnswer const answer;
  // Encrypted never, before it gets any, or amid that.
  for (int const encryptedAt : {-1, 0, 1}) {
    SCOPED_TRACE(encryptedAt);
    std::string const elsewhere = "Elsewhere" + std::to_string(encryptedAt);
    std::filesystem::create_directory(engine.GetPath(elsewhere).StdioPath());
    UniversalPath const place = engine.GetPath(elsewhere + "/Shop.jkd12");
    ASSERT_EQ(file->Copy(place), 0);
    ASSERT_EQ(session.CloseFileUser(file), 0);

    // Whoever was interrupted begins anew.
    for (int const opening : {0, 1}) {
      if (opening == encryptedAt) {
        ASSERT_EQ(EncryptFile(place), 0);
      }
      ASSERT_EQ(session.OpenFileUser(file, place), 0);
      if (opening == 0) {
        EXPECT_EQ(GetPicture(DBRecordCursor(*file, orders, row), u"Secure"), "none");
      }
      DBBaseDirectoryCatalog& folders = file->GetBaseDirectoryCatalog();
      folders.SetPathToOriginal(original);
      folders.SetCopyMode(DBBaseDirectoryCatalog::kToDestination);
      for (char16_t const* const name : {u"Secure", u"Open", u"Secure", u"Open"}) {
        EXPECT_EQ(GetPicture(DBRecordCursor(*file, orders, row), name), photo);
        EXPECT_EQ(Transfer(row, name, DBBaseDirectoryCatalog::kToDestination).GetResult(), Result::kSuccess);
      }
      folders.SetCopyMode(DBBaseDirectoryCatalog::kNoCopy);
      EXPECT_EQ(GetCounts(), "1 1");
      EXPECT_EQ(GetFiles(), files);  // the original's
      if (opening == 0) {
        ASSERT_EQ(session.CloseFileUser(file), 0);
      }
    }
    std::filesystem::rename(GetFolder(), GetFolder() + ".away");
    for (char16_t const* const name : {u"Secure", u"Open"})
      EXPECT_EQ(GetPicture(DBRecordCursor(*file, orders, row), name), photo);
    auto const countFiles = [&] {
      std::filesystem::recursive_directory_iterator const all(
          engine.GetPath(elsewhere + "/Shop").StdioPath());
      return std::count_if(begin(all), end(all), [](auto const& entry) { return entry.is_regular_file(); });
    };
    EXPECT_EQ(countFiles(), 2);
    Delete(row);
    EXPECT_EQ(GetCounts(), "");
    EXPECT_EQ(countFiles(), 0);
    std::filesystem::rename(GetFolder() + ".away", GetFolder());
    ASSERT_EQ(session.CloseFileUser(file), 0);
    ASSERT_EQ(session.OpenFileUser(file, original), 0);
  }
}

TEST_F(DBContainerTransferTest, ACopyTakesInWhatTextsName) {
  ASSERT_EQ(ReplaceWholeFile(engine.GetPath("notes.txt"), "on paper"), 0);
  HBSerialKey<9> const row = AddPicture(u"Secure", Noise(5000, 1));
  {
    DBTransaction transaction;
    DBRecordCursor cursor(*file, orders, row);
    ASSERT_EQ(Put(cursor, transaction, u"Inside", u"file:notes.txt"), 0);
    ASSERT_EQ(transaction.Commit(), 0);
  }
  SetStorage(u"Secure", 0);
  auto const mode = DBBaseDirectoryCatalog::kFromOriginal;
  EXPECT_EQ(Transfer(row, u"Inside").GetResult(), Result::kNotEligible);
  file->GetBaseDirectoryCatalog().SetPathToOriginal(engine.GetPath());
  file->GetBaseDirectoryCatalog().SetCopyMode(mode);
  EXPECT_EQ(Transfer(row, u"Inside", mode).GetResult(), Result::kSuccess);
  EXPECT_EQ(Transfer(row, u"Secure", mode).GetResult(), Result::kSuccess);
  EXPECT_EQ(GetKind(row, u"Secure"), DBBinaryData::kEmbedded);
  DBData value;
  ASSERT_EQ(GetValue(DBRecordCursor(*file, orders, row), u"Inside", value), 0);
  EXPECT_EQ(value.GetBinaryData().GetMasterSize(), 8u);
  EXPECT_EQ(value.GetBinaryData().GetFileName().GetName(), u"notes.txt");
}

// --- In the store of the cloud -----------------------------------------------------------------------------

namespace {

// The calls of an application, with a store in memory.
std::map<std::string, std::string> sStore;
int sDownloads = 0;
bool sIsLost = false;  // what the store says of the next file

class ContainersInTheCloudTest : public DBContainerTransferTest {
protected:
  void SetUp() override {
    Album::SetUp();
    sStore.clear();
    sDownloads = 0;
    DBContainerCalls::SetRCUploadToCisternFromMemoryCall(
        [](UniversalPath const&, UniversalPath const& target, ByteBuffer const& data, unistring&,
           std::string&, std::uint64_t, std::string const&, char) -> Error {
          ByteBuffer copy = data;
          std::string_view bytes;
          if (Error const error = copy.GetWhole(bytes); error != 0) return error;
          if (!sStore.emplace(target.StdioPath(), bytes).second) return kErrorExistsAlready;
          return std::exchange(sIsLost, false) ? kErrorStoreFailed : 0;
        });
    DBContainerCalls::SetRCDownloadFromCisternDirectlyCall(
        [](unistring const& base, unistring const& folder, unistring const& name, HBSerialKey<5> const&,
           HBSerialKey<5> const&, DBFileUser const*, std::uint64_t offset, std::uint32_t length,
           std::uint64_t& size, std::string& data) -> Error {
          UniversalPath path;
          EXPECT_EQ(DiskCache::ValidateAndConcatenatePaths(base, folder, name, path), 0);
          auto const found = sStore.find(path.StdioPath());
          if (found == sStore.end()) return kErrorMissing;
          ++sDownloads;
          size = found->second.size();
          data = found->second.substr(offset, length);
          return offset + data.size() < size ? 20702 : 0;
        });
    DBContainerCalls::SetRCDeleteFromCisternCall([](DBBinaryData& value, UniversalPath const& path,
                                                    UniversalPath const& secure, std::uint64_t,
                                                    bool) -> Error {
      EXPECT_EQ(value.GetMasterSize(), 2500000u);
      EXPECT_TRUE(path.StdioPath().starts_with(secure.StdioPath()) && !secure.StdioPath().empty());
      return sStore.erase(path.StdioPath()) == 1 ? 0 : kErrorMissing;
    });
  }
  void TearDown() override {
    DBContainerCalls::SetRCUploadToCisternFromMemoryCall(nullptr);
    DBContainerCalls::SetRCDownloadFromCisternDirectlyCall(nullptr);
    DBContainerCalls::SetRCDeleteFromCisternCall(nullptr);
    Album::TearDown();
  }
};

}  // namespace

TEST_F(ContainersInTheCloudTest, TheirFilesLieThere) {
  ASSERT_EQ(session.CloseFileUser(file), 0);
  UniversalPath path = engine.GetPath();
  path.SetType(kType_Cistern);
  ASSERT_EQ(session.OpenFileUser(file, path), 0);
  std::string const photo = Noise(2500000, 1);
  HBSerialKey<9> const row = AddPicture(u"Secure", photo);
  EXPECT_EQ(GetFiles(), Files());
  EXPECT_EQ(sStore.size(), 1u);
  EXPECT_EQ(GetPicture(DBRecordCursor(*file, orders, row), u"Secure"), photo);
  EXPECT_EQ(sDownloads, 3);
  DBData value;
  ASSERT_EQ(GetValue(DBRecordCursor(*file, orders, row), u"Secure", value), 0);
  EXPECT_TRUE(value.GetBinaryData().IsFromCistern());
  EXPECT_EQ(value.GetBinaryData().VerifyRemoteContainer(true), -1);  // nobody can
  value = DBData();
  {
    DBTransaction transaction;
    DBRecordCursor cursor(*file, orders, row);
    EXPECT_EQ(PutPicture(cursor, transaction, u"Open", photo), kErrorCannotStoreFile);
  }
  Delete(row);
  EXPECT_EQ(GetCounts(), "");
  EXPECT_TRUE(sStore.empty());
}

TEST_F(ContainersInTheCloudTest, AFileThatCameUnheardStopsNobody) {
  ASSERT_EQ(session.CloseFileUser(file), 0);
  UniversalPath path = engine.GetPath();
  path.SetType(kType_Cistern);
  ASSERT_EQ(session.OpenFileUser(file, path), 0);
  std::string const photo = Noise(2500000, 1);
  sIsLost = true;
  {
    DBTransaction transaction;
    DBRecordCursor cursor(*file, orders);
    EXPECT_EQ(cursor.Create(transaction), 0);
    EXPECT_EQ(PutPicture(cursor, transaction, u"Secure", photo), kErrorStoreFailed);
  }
  EXPECT_TRUE(GetPicture(DBRecordCursor(*file, orders, AddPicture(u"Secure", photo)), u"Secure") == photo);
}

TEST_F(ContainersInTheCloudTest, DatabasesWithALogTakePictures) {
  ASSERT_EQ(session.CloseFileUser(file), 0);
  UniversalPath path = engine.GetPath();
  path.SetType(kType_Cistern);
  ASSERT_EQ(session.OpenFileUser(file, path), 0);
  ASSERT_EQ(file->GetMainFile()->SetLogFile(engine.GetPath("changes.log")), 0);
  std::string const photo = Noise(2500000, 1);
  EXPECT_TRUE(GetPicture(DBRecordCursor(*file, orders, AddPicture(u"Secure", photo)), u"Secure") == photo);
}

}  // namespace Velmar
