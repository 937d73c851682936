#include "../peers/BadNetwork.h"
#include "../records/TempTable.h"
#include "../records/Window.h"
#include "../support/WaitFor.h"
#include "DBExpressionEnv.h"
#include "DBLibrary.h"
#include "DBRelation.h"
#include "DBTableAlias.h"
#include "DBUserAccount.h"
#include "GuestPictures.h"

#include <filesystem>
#include <fstream>
#include <random>
#include <thread>

#include "vaultine/find/DBFinds.h"
#include "vaultine/remote/HostRules.h"
#include "vaultine/remote/RCContainerCalls.h"
#include "vaultine/remote/RCUploadDownload.h"
#include "vaultine/sessions/DBFileView.h"
#include "vaultine/storage/HBTranLogSeam.h"

namespace Velmar {
namespace {

using GuestPicturesTest = GuestPictures;

// In the database, and beside it encrypted and open; of a few bytes, in one piece and in several.
TEST_F(GuestPicturesTest, TwoPutTheSameOneAndAThirdOneReadsIt) {
  Guest first;
  Guest second;
  Guest third;
  for (Guest* const guest : {&first, &second, &third}) Open(*guest);
  int round = 0;
  for (char16_t const* const field : {u"Inside", u"Secure", u"Open"}) {
    for (std::size_t const size : {10u, 5000u, 3000000u}) {
      std::string const bytes = Noise(size, static_cast<unsigned>(++round));
      ASSERT_EQ(Change(*first.file, field, bytes, 1), 0) << round;
      ASSERT_EQ(Change(*second.file, field, bytes, 2), 0) << round;
      EXPECT_EQ(Look(*third.file, field, 1), bytes) << round;
      EXPECT_EQ(Look(*third.file, field, 2), bytes) << round;
      EXPECT_EQ(Look(*file, field, 1), bytes) << round;
    }
  }
  EXPECT_EQ(GetCounts(), "2 2 2");
}

TEST_F(GuestPicturesTest, AreCountedWhereTheyLieAlsoUnread) {
  for (char16_t const* const field : {u"Inside", u"Secure", u"Open"})
    ASSERT_EQ(Change(*file, field, unistring(field).ToUTF8()), 0);
  Guest guest;
  Open(guest);
  bool inFile = false, open = false, encrypted = false;
  guest.file->HasContainerDataStorageTypes(inFile, open, encrypted, false);
  EXPECT_TRUE(inFile && open && encrypted);
}

TEST_F(GuestPicturesTest, AFolderStaysWhileRecordsHavePicturesThere) {
  ASSERT_EQ(Change(*file, u"Open", "photo"), 0);
  Guest guest{DBSession(DBAuthenticationInfo(u"Admin", u"")), nullptr};
  Open(guest);
  DBBaseDirectoryCatalog& folders = guest.file->GetBaseDirectoryCatalog();
  for (bool const hasPicture : {true, false}) {
    EXPECT_EQ(folders.Find(0)->DeleteEntry(), 0);
    EXPECT_EQ(folders.Commit(), hasPicture ? int{kErrorInUse} : 0);
    if (folders.IsOpen()) folders.Abort();
    EXPECT_EQ(Look(*file, u"Open"), hasPicture ? "photo" : "none");
    ASSERT_EQ(Change(*file, u"Open", ""), 0);
  }
}

// Letters of some languages take more room on their way to the host.
TEST_F(GuestPicturesTest, PicturesGetIntoLongFolders) {
  ChangeField(u"Open", [](DBField& field) {
    Text const formula(unistring(u"Substitute(10 ^ 35 - 1; \"9\"; \"東京/\") & Number"));
    EXPECT_EQ(field.SetCalculation(DBField::kStoragePathFormula, KUnknown, formula), 0);
  });
  Guest guest;
  Open(guest);
  ASSERT_EQ(Change(*file, u"Open", "first", 1), 0);
  ASSERT_EQ(Change(*guest.file, u"Open", "second", 2), 0);
  std::vector<std::string> const files = GetFiles();
  ASSERT_EQ(files.size(), 2u);
  for (int i = 0; i < 2; ++i)
    EXPECT_TRUE(files[i].ends_with("東京/" + std::to_string(i + 1) + "/photo.jpg")) << files[i];
}

// Whatever of the chosen order has come before the line breaks: what follows from it is stored with the number.
TEST_F(GuestPicturesTest, WhatFollowsIsWholeWhereverTheLineBreaks) {
  constexpr int kMoments = 20;
  InstallFinds();
  HBSerialKey<5> const others = AddOccurrence(u"Others");
  {
    DBSchema schema(*file);
    ASSERT_EQ(schema.Open(), 0);
    DBFieldCatalog& fields = schema.GetFieldCatalog(orders);
    ASSERT_EQ(schema.GetRelationCatalog().Open(), 0);
    HBSerialKey<5> const from = schema.GetTableAliasCatalog().GetFirstTableAliasKey(orders);
    DBRelation relation(schema.GetRelationCatalog(), KUnknown);
    ASSERT_EQ(relation.Create(), 0);
    ASSERT_EQ(relation.SetTables(from, others), 0);
    relation.AddJoinPredicate(DBJoinPred(DBJoinPred::kJoinEqual,
                                         HBSerialKey<5>(fields.GetKeyByName(u"Quantity")),
                                         HBSerialKey<5>(fields.GetKeyByName(u"Number"))));
    ASSERT_EQ(relation.Commit(), 0);
    AddFields(schema, {{u"Photo", kDataContainer},
                       {u"Label", kDataText, DBField::kEnterCalculation | DBField::kReplaceExisting, 0,
                        u"Others::Customer & \"!\""},
                       {u"Line", kDataText, 0, 0, u"Label & \" \" & Price"}});
    for (auto const& [name, source] : {std::pair(u"Photo", u"Inside"), std::pair(u"Price", u"Price")}) {
      DBField field(fields, fields.GetKeyByName(name));
      ASSERT_EQ(field.Open(), 0);
      field.SetOptions(DBField::kLookup);
      field.SetLookupDef({.source = {others, fields.GetKeyByName(source)}, .context = from});
      ASSERT_EQ(field.Commit(), 0);
    }
    ASSERT_EQ(schema.Commit(), 0);
  }
  std::string const photo = Noise(50000, 2);
  ASSERT_EQ(Change(*file, u"Inside", Noise(50000, 1), 1), 0);
  ASSERT_EQ(Change(*file, u"Inside", photo, 2), 0);
  BadNetwork way(address.GetPort());
  RCNetAddress around(u"127.0.0.1");
  around.SetPort(static_cast<std::uint16_t>(way.GetPort()));
  MakePathFromNetAddress(path, around, u"Shop");
  for (long moment = 0, bytes = 0; moment <= kMoments; ++moment) {
    SCOPED_TRACE(moment);
    Guest guest;
    Open(guest);
    DBTransaction changes;
    DBRecordCursor order(*guest.file, orders);
    ASSERT_EQ(order.Create(changes), 0);
    ASSERT_EQ(Put(order, changes, u"Quantity", u"1"), 0);
    ASSERT_EQ(Get(order, u"Line"), "Ann! 7");
    long const before = way.bytes;
    if (moment > 0) way.last = before + 1 + bytes * (moment - 1) / kMoments;
    DBError const error = Put(order, changes, u"Quantity", u"2");
    if (moment == 0) bytes = way.bytes - before;
    EXPECT_TRUE(error == 0 || (moment > 0 && error == 20603)) << error.GetCode();
    way.last = 0;
    if (moment > 0) {
      guest.file->GetMainFile()->GetConnection()->Disconnect();
      ASSERT_EQ(guest.session.ReconnectFile(*guest.file), 0);
      ASSERT_EQ(changes.RelockRecords(), 0);
    }
    ASSERT_EQ(changes.Commit(), 0);
    HBSerialKey<9> const row = order.GetRowKey();
    DBRecordCursor const stored(*file, orders, row);
    EXPECT_EQ(Get(stored, u"Quantity") + " " + Get(stored, u"Line"), "2 Ben! 1.5");
    EXPECT_TRUE(GetPicture(stored, u"Photo") == photo);
  }
}

// The host's application says where the folders for pictures are.
TEST_F(GuestPicturesTest, LieWhereTheApplicationWantsThem) {
  static unistring folders;
  folders = engine.GetPath("Elsewhere").GetCommandLineFormat();
  DBUserAccountCatalog::SetDBRCPathPrefixSetter([](UniversalPath const&, unistring& prefix) {
    prefix = folders;
    return DBError();
  });
  file->GetBaseDirectoryCatalog().InitPathPrefix(folders);
  for (bool const isShared : {false, true}) ASSERT_EQ(file->SetShareable(isShared), 0);
  Guest guest;
  Open(guest);
  std::string const photo = Noise(3000000, 1);
  EXPECT_EQ(Change(*guest.file, u"Open", photo), 0);
  EXPECT_EQ(GetFiles(), std::vector<std::string>());
  EXPECT_TRUE(
      std::filesystem::exists(engine.GetPath("Elsewhere").StdioPath() + "/Shop/Orders/Open/photo.jpg"));
  for (DBFileUser* const by : {file.get(), guest.file.get()}) EXPECT_TRUE(Look(*by, u"Open") == photo);
  ASSERT_EQ(Change(*file, u"Open", "other", 2), 0);
  EXPECT_EQ(Look(*DBFileView(*file).GetFileUser(), u"Open", 2), "other");
  DBUserAccountCatalog::SetDBRCPathPrefixSetter(nullptr);
}

// Whoever shares a file has written its formulas and its records, and reads what they make of this machine's files.
TEST_F(GuestPicturesTest, FormulasReadFilesOnlyWhereTheApplicationHasItsOwn) {
  Guest guest;
  Open(guest);
  TestFolder const home;
  std::string const own = guest.session.GetTempSessionDirectory().GetPath().StdioPath();
  std::string const secret = home.GetPath() + "/key";
  for (std::string const& place : {secret, own + "/note"}) std::ofstream(place) << "secret";
  std::filesystem::create_symlink(secret, own + "/link");
  struct {
    std::string path;
    bool isRead;
  } const cases[] = {{secret, false},
                     {own + "/link", false},
                     {own + "/../" + std::filesystem::relative(secret, own + "/..").string(), false},
                     {own + "/note", true},
                     {"note", true}};
  auto const evaluate = [&](DBFileUser& by, char16_t const* formula) {
    DBRecordCursor const order(by, orders, HBSerialKey<9>(1));
    DBExpressionEnv env(&by, orders);
    env.SetCursors(&order, nullptr);
    DBData result;
    EXPECT_EQ(env.Evaluate(Text(unistring(formula)), result), 0);
    return result.GetAsText().AsUnistring().ToUTF8();
  };
  for (auto const& c : cases) {
    SCOPED_TRACE(c.path);
    unistring const reference = unistring::FromUTF8("file:" + c.path);
    DBTransaction transaction;
    DBRecordCursor order(*file, orders, HBSerialKey<9>(1));
    ASSERT_EQ(Put(order, transaction, u"Inside", reference), 0);
    ASSERT_EQ(transaction.Commit(), 0);
    guest.session.ProcessNotifications();
    EXPECT_EQ(evaluate(*guest.file, u"Left(Base64Encode(Inside); 8) = \"c2VjcmV0\""), c.isRead ? "1" : "0");
    EXPECT_EQ(evaluate(*guest.file, u"GetContainerAttribute(Inside; \"fileSize\")"), c.isRead ? "6" : "?");
    DBBinaryData read;
    UniversalPath found;
    EXPECT_EQ(read.LoadFromFileReference(reference, *guest.file, true, found), 0) << "by the application";
  }
  EXPECT_EQ(evaluate(*file, u"GetContainerAttribute(\"file:/etc/passwd\"; \"fileSize\") > 3"), "1");
}

TEST_F(GuestPicturesTest, WhoGoesLeavesNothingThatNoRecordHas) {
  Guest stays;
  Open(stays);
  ASSERT_EQ(Change(*stays.file, u"Inside", "kept"), 0);
  {
    Guest goes;
    Open(goes);
    DBTransaction transaction;
    DBRecordCursor order(*goes.file, orders, HBSerialKey<9>(2));
    ASSERT_EQ(PutPicture(order, transaction, u"Inside", Noise(3000, 1)), 0);
    ASSERT_EQ(PutPicture(order, transaction, u"Secure", Noise(3000, 2)), 0);
    EXPECT_EQ(GetCounts(), "1 0 0") << "the host keeps them for him";
    transaction.Abort();
    EXPECT_EQ(GetCounts(), "1");
    ASSERT_EQ(PutPicture(order, transaction, u"Open", Noise(3000, 3)), 0);
    EXPECT_EQ(GetCounts(), "1 0");
    goes.file->GetMainFile()->GetConnection()->Disconnect();
    EXPECT_EQ(transaction.Commit(), 20603);
  }
  for (Tick const start = Tick::CurrentTick(); file->GuestCount() > 1 && start.DiffCurrentSecs() < 60;)
    Thread::Sleep(10);
  EXPECT_EQ(GetCounts(), "1");
  EXPECT_EQ(GetFiles(), std::vector<std::string>());
  EXPECT_EQ(Look(*file, u"Open", 2), "none");
}

// As the rows of an SQL statement do, which somebody still has.
TEST_F(GuestPicturesTest, ValuesKeepThemBeyondTheCommitButNoLongerThanTheyLive) {
  Guest guest;
  Open(guest);
  ASSERT_EQ(Change(*guest.file, u"Inside", "former"), 0);
  DBData value;
  DBTransaction transaction;
  ASSERT_EQ(GetValue(DBRecordCursor(*guest.file, orders, HBSerialKey<9>(1)), u"Inside", value), 0);
  DBRecordCursor second(*guest.file, orders, HBSerialKey<9>(2));
  ASSERT_EQ(PutValue(second, transaction, u"Inside", value), 0);
  ASSERT_EQ(transaction.Commit(), 0);
  for (std::uint64_t const row : {1, 2}) ASSERT_EQ(Change(*file, u"Inside", "", row), 0);
  EXPECT_EQ(GetCounts(), "0");
  EXPECT_EQ(Content(value), "former");
  value.Clear(kDataText);
  guest.session.ProcessNotifications();
  EXPECT_EQ(GetCounts(), "");
}

// Who has found one in a record looks at it a moment later, and hasn't heard yet that the record has another one.
TEST_F(GuestPicturesTest, OnesThatTheirHostHasJustReplacedCanBeRead) {
  Guest guest;
  Open(guest);
  std::string const photo = Noise(5000, 1);
  for (char16_t const* const field : {u"Inside", u"Secure", u"Open"}) {
    DBData value;
    ASSERT_EQ(Change(*file, field, photo), 0);
    guest.session.ProcessNotifications();
    ASSERT_EQ(GetValue(DBRecordCursor(*guest.file, orders, HBSerialKey<9>(1)), field, value), 0);
    ASSERT_EQ(Change(*file, field, "other"), 0);
    EXPECT_TRUE(Content(value) == photo) << unistring(field).ToUTF8();
  }
  // Afterwards they go, as ever.
  ASSERT_EQ(guest.session.CloseFileUser(guest.file), 0);
  EXPECT_TRUE(WaitFor([&] { return file->GuestCount() == 0; }));
  ASSERT_EQ(Change(*file, u"Open", ""), 0);
  EXPECT_EQ(GetFiles().size(), 1u);
}

// A variable has it all the same, and so has a record of which the guest has heard nothing yet.
TEST_F(GuestPicturesTest, OnesThatTheirHostHasGivenUpKeepTheirNames) {
  Guest guest;
  Open(guest);
  for (char16_t const* const field : {u"Secure", u"Open"}) {
    DBData value;
    ASSERT_EQ(Change(*file, field, "former"), 0);
    guest.session.ProcessNotifications();
    ASSERT_EQ(GetValue(DBRecordCursor(*guest.file, orders, HBSerialKey<9>(1)), field, value), 0);
    ASSERT_TRUE(guest.file->GetGlobalVars().SetVariableValue(u"$$photo", value, true));
    ASSERT_EQ(Change(*file, field, ""), 0);
    ASSERT_EQ(GetCounts(), "");
    for (auto const& [formula, expected] :
         {std::pair(u"GetContainerAttribute($$photo; \"file name\")", "photo.jpg"),
          {u"GetContainerAttribute($$photo; \"file size\")", "6"},
          {u"VerifyContainer($$photo)", "?"}}) {
      DBData result;
      EXPECT_EQ(DBExpressionEnv(guest.file.get(), orders).Evaluate(Text(unistring(formula)), result), 0);
      EXPECT_EQ(result.GetAsText().AsUnistring().ToUTF8(), expected) << unistring(field).ToUTF8();
    }
  }
}

// Their host decides by another variable whether their user sees them.
TEST_F(GuestPicturesTest, SessionsThatAreSavedReadThoseOfTheirVariables) {
  DBPrivileges set(*file, KUnknown);
  LimitRecords(set, orders, {DBAccess::kView}, DBAccess::kView, u"Customer = $$Who");
  ASSERT_EQ(set.Commit(), 0);
  AddGuest(u"Cleo", u"pear", set.GetKey());
  std::string const photo = Noise(500000, 1);
  ASSERT_EQ(Change(*file, u"Inside", photo), 0);
  Guest cleo{DBSession(DBAuthenticationInfo(u"Cleo", u"pear")), nullptr};
  Open(cleo);
  DBData value;
  static_cast<void>(value.SetAsText(unistring(u"Ann"), Locale()));
  cleo.file->GetGlobalVars().SetVariableValue(u"$$Who", value, true);
  ASSERT_EQ(GetValue(DBRecordCursor(*cleo.file, orders, HBSerialKey<9>(1)), u"Inside", value), 0);
  cleo.file->GetGlobalVars().SetVariableValue(u"$$photo", value, true);
  AddFields({{u"Note", kDataText}});  // after which he is asked again what his user sees
  TestFolder const temporary;         // a user has one saved state there
  ::setenv("TMPDIR", temporary.GetPath().c_str(), 1);
  EXPECT_EQ(cleo.session.SaveForHibernation(), 0);
  DBSession::DeleteHibernationState(true);
  ::setenv("TMPDIR", "/tmp", 1);
}

// A file at the host was damaged, and somebody puts the same picture again: it gets another file, also for those who know the former one.
TEST_F(GuestPicturesTest, AreThereAgainForWhoKnowsTheirFormerFile) {
  Guest guest;
  Open(guest);
  std::string const photo = Noise(5000, 1);
  for (char16_t const* const field : {u"Secure", u"Open"}) {
    ASSERT_EQ(Change(*guest.file, field, photo), 0);
    ASSERT_EQ(Look(*guest.file, field), photo);
    std::string damaged = photo;
    ASSERT_EQ(ReplaceWholeFile(engine.GetPath("Shop/" + GetFiles().back()), damaged.replace(0, 1, "#")), 0);
    for (DBFileUser* const by : {file.get(), guest.file.get()}) {
      ASSERT_EQ(Change(*by, field, photo, 2), 0);
      EXPECT_EQ(Look(*guest.file, field, 1), photo);
      EXPECT_EQ(Look(*guest.file, field, 2), photo);
    }
  }
}

// Another program has written keywords into the file at the host.
TEST_F(GuestPicturesTest, AreNeverCutOff) {
  Guest guest;
  Open(guest);
  std::string const photo = Noise(3000000, 1);
  ASSERT_EQ(Change(*file, u"Open", photo), 0);
  ASSERT_EQ(ReplaceWholeFile(engine.GetPath("Shop/" + GetFiles().back()), "keywords" + photo), 0);
  guest.session.ProcessNotifications();
  EXPECT_TRUE(Look(*file, u"Open") == "keywords" + photo);
  EXPECT_EQ(Look(*guest.file, u"Open").substr(0, 10), "unreadable");
}

// Before it is committed its source may get another picture.
TEST_F(GuestPicturesTest, ACopyOfARecordHasThoseOfItsSource) {
  Guest guest;
  Open(guest);
  DBTransaction transaction;
  DBRecordCursor copy(*guest.file, orders);
  CopyBeforeAChange(guest, transaction, copy);
  EXPECT_EQ(GetCounts(), "0 1");
  EXPECT_EQ(transaction.Commit(), 0);
  EXPECT_EQ(Look(*file, u"Inside", copy.GetRowKey().GetValue()), "first");
}

// Its source has another picture since, and the next login of its maker finds the former one gone: trying again is no use.
TEST_F(GuestPicturesTest, ACopyWhosePictureIsGoneNamesItsRecord) {
  Guest guest;
  Open(guest);
  DBTransaction transaction;
  DBRecordCursor copy(*guest.file, orders);
  CopyBeforeAChange(guest, transaction, copy);
  guest.file->GetMainFile()->GetConnection()->Disconnect();
  EXPECT_EQ(transaction.Commit(), 20603);
  for (Tick const start = Tick::CurrentTick(); file->GuestCount() > 0 && start.DiffCurrentSecs() < 60;)
    Thread::Sleep(10);
  ASSERT_EQ(guest.session.ReconnectFile(*guest.file), 0);
  ASSERT_EQ(transaction.RelockRecords(), 0);
  DBError const refused = transaction.Commit();
  std::int32_t table = 0;
  std::int64_t row = 0;
  EXPECT_EQ(refused, 201);
  EXPECT_TRUE(ErrorDetail::Retrieve(refused, table, row));
  EXPECT_EQ(row, static_cast<std::int64_t>(copy.GetRowKey().GetValue()));
  ASSERT_EQ(PutPicture(copy, transaction, u"Inside", "third"), 0);
  EXPECT_EQ(transaction.Commit(), 0);
  EXPECT_EQ(Look(*file, u"Inside", copy.GetRowKey().GetValue()), "third");
}

// Nobody takes it for an empty one.
TEST_F(GuestPicturesTest, AGlobalOneThatTheHostHasGivenUpIsMissed) {
  AddFields({{u"Logo", kDataContainer, DBField::kGlobal}});
  ASSERT_EQ(Change(*file, u"Inside", Noise(5000, 1)), 0);
  Guest guest;
  Open(guest);
  {
    DBTransaction transaction;
    DBRecordCursor order(*guest.file, orders, HBSerialKey<9>(1));
    DBData picture;
    ASSERT_EQ(GetValue(order, u"Inside", picture), 0);
    ASSERT_EQ(PutValue(order, transaction, u"Logo", picture), 0);
  }
  guest.file->GetMainFile()->GetConnection()->Disconnect();
  for (Tick const start = Tick::CurrentTick(); file->GuestCount() > 0 && start.DiffCurrentSecs() < 60;)
    Thread::Sleep(10);
  ASSERT_EQ(Change(*file, u"Inside", "second"), 0);
  ASSERT_EQ(GetCounts(), "1");
  ASSERT_EQ(guest.session.ReconnectFile(*guest.file), 0);
  EXPECT_EQ(Look(*guest.file, u"Logo"), "unreadable");
}

// The first pieces of a film, and then its sender is gone.
class BrokenUpload final : public RCUploadDownload {
public:
  BrokenUpload(DBFileUser const& fileUser, HBSerialKey<5> const& table, HBSerialKey<5> const& field)
      : RCUploadDownload(fileUser, 88, 1049156), mTable(table), mField(field) {}
  Error Call(HBPosition const& film) { return Exchange(&film, nullptr); }
  std::uint32_t CountSent() const { return CountPieces(); }

private:
  void PushRequest() override {
    if (CountPieces() == 3) GetConnection().Disconnect();
    Push(mTable);
    Push(mField);
    Push(unistring());
    Push(std::uint64_t{0});
    Push(std::uint64_t{0});
  }
  void PopResult() override {
    Pop<std::uint16_t>();
    HBKey<10> key(KNull);
    Pop(key);
    Pop<unistring>();
  }
  HBSerialKey<5> const mTable;
  HBSerialKey<5> const mField;
};

TEST_F(GuestPicturesTest, AnUploadThatBreaksOffLeavesTheRecordAsItWas) {
  Guest guest;
  Open(guest);
  ASSERT_EQ(Change(*guest.file, u"Inside", "former"), 0);
  DBRecordCursor order(*guest.file, orders, HBSerialKey<9>(1));
  {
    DBTransaction transaction;
    ASSERT_EQ(order.OpenRow(transaction), 0);
    std::string const bytes = Noise(10000000, 1);
    HBTempPosition film;
    film.Put(DBBinaryData::MakeDataKey(QuadChar::kType_JPEG), ByteBuffer(bytes.data(), bytes.size()));
    BrokenUpload upload(*guest.file, orders, HBSerialKey<5>(FieldOf(order, u"Inside").GetKey()));
    EXPECT_EQ(upload.Call(film), 20603);
    EXPECT_EQ(upload.CountSent(), 3u);
    EXPECT_EQ(PutPicture(order, transaction, u"Inside", "other"), 20603);
  }
  for (Tick const start = Tick::CurrentTick(); file->GuestCount() > 0 && start.DiffCurrentSecs() < 60;)
    Thread::Sleep(10);
  EXPECT_EQ(GetCounts(), "1");
  EXPECT_EQ(Look(*file, u"Inside"), "former");
}

// What the host has kept for its guest is gone by then, and comes again.
TEST_F(GuestPicturesTest, WhoIsBackStillHasWhatHeHasPut) {
  Guest guest;
  Open(guest);
  ASSERT_EQ(Change(*file, u"Open", "other", 2), 0);
  DBTransaction transaction;
  DBRecordCursor order(*guest.file, orders, HBSerialKey<9>(1));
  std::string const photo = Noise(2000000, 1);
  ASSERT_EQ(PutPicture(order, transaction, u"Inside", photo), 0);
  ASSERT_EQ(PutPicture(order, transaction, u"Secure", "small"), 0);
  guest.file->GetMainFile()->GetConnection()->Disconnect();
  EXPECT_EQ(transaction.Commit(), 20603);
  for (Tick const start = Tick::CurrentTick(); file->GuestCount() > 0 && start.DiffCurrentSecs() < 60;)
    Thread::Sleep(10);
  EXPECT_EQ(GetCounts(), "1");
  ASSERT_EQ(guest.session.ReconnectFile(*guest.file), 0);
  ASSERT_EQ(transaction.RelockRecords(), 0);
  EXPECT_TRUE(GetPicture(order, u"Inside") == photo);
  EXPECT_EQ(GetPicture(order, u"Secure"), "small");
  EXPECT_EQ(transaction.Commit(), 0);
  EXPECT_TRUE(Look(*file, u"Inside") == photo);
  EXPECT_EQ(Look(*file, u"Secure"), "small");
  EXPECT_EQ(GetCounts(), "1 1 1");
}

// It has another key there by then. The host stores it, but can't answer for that.
TEST_F(GuestPicturesTest, WhoIsBackFindsThoseThatHisHostHasStored) {
  static struct FullDisk : HBTranLogManager {
    Error Harden() override { return kErrorDiskFull; }
  } log;  // a flush that has begun by then still has it
  Guest guest;
  Open(guest);
  DBTransaction transaction;
  DBRecordCursor order(*guest.file, orders);
  ASSERT_EQ(order.Create(transaction), 0);
  ASSERT_EQ(PutPicture(order, transaction, u"Inside", "mine"), 0);
  guest.file->GetMainFile()->GetConnection()->Disconnect();
  EXPECT_EQ(transaction.Commit(), 20603);
  for (Tick const start = Tick::CurrentTick(); file->GuestCount() > 0 && start.DiffCurrentSecs() < 60;)
    Thread::Sleep(10);
  ASSERT_EQ(guest.session.ReconnectFile(*guest.file), 0);
  ASSERT_EQ(transaction.RelockRecords(), 0);
  file->GetMainFile()->TLSetManager(&log);
  EXPECT_EQ(transaction.Commit(), 20603);
  file->GetMainFile()->TLSetManager(nullptr);
  ASSERT_EQ(guest.session.ReconnectFile(*guest.file), 0);
  EXPECT_EQ(transaction.RelockRecords(), 0);
  EXPECT_TRUE(transaction.IsEmpty());
  EXPECT_EQ(Look(*guest.file, u"Inside", order.GetRowKey().GetValue()), "mine");
}

// Both work in one copy of the file, which has what they have sent.
TEST_F(GuestPicturesTest, AreReadToTheirEndWhileAnotherPutsTheSame) {
  std::string const film = Noise(3000000, 1);
  Guest first;
  Guest second;
  for (Guest* const guest : {&first, &second}) Open(*guest);
  ASSERT_EQ(first.file->GetMainFile(), second.file->GetMainFile());
  DBTransaction transaction;
  DBRecordCursor order(*first.file, orders, HBSerialKey<9>(1));
  ASSERT_EQ(PutPicture(order, transaction, u"Inside", film), 0);
  DBData value;
  ByteBuffer* data = nullptr;
  char begin = 0;
  ASSERT_EQ(GetValue(order, u"Inside", value), 0);
  ASSERT_EQ(value.GetBinaryData().GetData(QuadChar::kType_JPEG, data), 0);
  ASSERT_EQ(data->Get(0, 1, &begin), 0);
  ASSERT_EQ(Change(*second.file, u"Inside", film, 2), 0);
  EXPECT_TRUE(Content(value) == film);
}

// Somebody goes just when a part of a picture is asked for.
class LateDownload : public RCTransaction {
public:
  LateDownload(RCConnection* connection, std::uint32_t size, unsigned char* buffer, std::uint32_t length)
      : RCTransaction(connection, size, buffer, length), mUsual(connection, size, buffer, length) {}
  bool Perform() override {
    if (std::function<void()> const go = std::exchange(sGo, nullptr)) go();
    bool const isDone = mUsual.Perform();
    if (mUsual.HasFailed()) SetFailed();
    SetTransactionLength(mUsual.GetTransactionLength());
    return isDone;
  }
  static inline std::function<void()> sGo;

private:
  RCDownloadFile mUsual;
};

// The logins of a process ask for each other.
TEST_F(GuestPicturesTest, ComeToTheirEndWhoeverGoesMeanwhile) {
  RCNetworkStack::Get().Register<LateDownload>(95, "Download File");
  std::string const film = Noise(3000000, 1);
  ASSERT_EQ(Change(*file, u"Inside", film), 0);
  Guest first;
  Guest second;
  for (Guest* const guest : {&first, &second}) Open(*guest);
  LateDownload::sGo = [&] { EXPECT_EQ(first.session.CloseFileUser(first.file), 0); };
  EXPECT_TRUE(Look(*second.file, u"Inside") == film);
  EXPECT_FALSE(first.file);
}

// The host was killed, and has lost the last keys that it gave. Somebody else's picture gets another one all the same.
TEST_F(GuestPicturesTest, WhoIsBackSeesTheOthersPictures) {
  Guest guest;
  Open(guest);
  DBTransaction transaction;
  DBRecordCursor order(*guest.file, orders, HBSerialKey<9>(1));
  ASSERT_EQ(PutPicture(order, transaction, u"Inside", "mine"), 0);
  guest.file->GetMainFile()->GetConnection()->Disconnect();
  EXPECT_EQ(transaction.Commit(), 20603);
  for (Tick const start = Tick::CurrentTick(); file->GuestCount() > 0 && start.DiffCurrentSecs() < 60;)
    Thread::Sleep(10);
  EXPECT_EQ(GetCounts(), "");
  ASSERT_EQ(file->SetShareable(false), 0);
  HBPosition(file->GetMainFile(), LibraryEntry::GetIndexPath(orders)).Delete(KSerNum);
  Reopen();
  ASSERT_EQ(file->SetShareable(true), 0);
  ASSERT_EQ(Change(*file, u"Inside", "theirs", 2), 0);
  ASSERT_EQ(guest.session.ReconnectFile(*guest.file), 0);
  EXPECT_EQ(Look(*guest.file, u"Inside", 2), "theirs");
  ASSERT_EQ(transaction.RelockRecords(), 0);
  EXPECT_EQ(GetPicture(order, u"Inside"), "mine");
  EXPECT_EQ(transaction.Commit(), 0);
  for (DBFileUser* const by : {file.get(), guest.file.get()}) {
    EXPECT_EQ(Look(*by, u"Inside", 1), "mine");
    EXPECT_EQ(Look(*by, u"Inside", 2), "theirs");
  }
}

// An older copy has taken the place of the file at its host, and gives keys again that came after it.
class OlderCopyTest : public GuestPictures {
protected:
  void SetUp() override {
    GuestPictures::SetUp();
    ReopenAfter([&] { std::filesystem::copy_file(shop, shop + ".backup"); });
    Open(guest);
  }
  template <class Work>
  void ReopenAfter(Work&& work) {
    ASSERT_EQ(file->SetShareable(false), 0);
    ASSERT_EQ(session.CloseFileUser(file), 0);
    work();
    ASSERT_EQ(session.OpenFileUser(file, engine.GetPath()), 0);
    ASSERT_EQ(file->SetShareable(true), 0);
  }
  void TakeOlderCopy() {
    guest.file->GetMainFile()->GetConnection()->Disconnect();
    for (Tick const start = Tick::CurrentTick(); file->GuestCount() > 0 && start.DiffCurrentSecs() < 60;)
      Thread::Sleep(10);
    ReopenAfter([&] { std::filesystem::rename(shop + ".backup", shop); });
  }

  std::string const shop = engine.GetPath().StdioPath();
  Guest guest;
};

TEST_F(OlderCopyTest, WhoIsBackSeesItsPictures) {
  DBData former;  // which she still looks at
  ASSERT_EQ(Change(*file, u"Inside", "former"), 0);
  ASSERT_EQ(GetValue(DBRecordCursor(*guest.file, orders, HBSerialKey<9>(1)), u"Inside", former), 0);
  ASSERT_EQ(Content(former), "former");
  DBTransaction transaction;
  DBRecordCursor second(*guest.file, orders, HBSerialKey<9>(2));
  ASSERT_EQ(PutPicture(second, transaction, u"Inside", "mine"), 0);
  TakeOlderCopy();
  ASSERT_EQ(Change(*file, u"Inside", "theirs"), 0);
  ASSERT_EQ(Change(*file, u"Open", "theirs, too"), 0);
  ASSERT_EQ(guest.session.ReconnectFile(*guest.file), 0);
  EXPECT_EQ(Look(*guest.file, u"Open"), "theirs, too");
  ASSERT_EQ(transaction.RelockRecords(), 0);
  EXPECT_EQ(GetPicture(second, u"Inside"), "mine");
  EXPECT_EQ(transaction.Commit(), 0);
  for (DBFileUser* const by : {file.get(), guest.file.get()}) {
    EXPECT_EQ(Look(*by, u"Inside"), "theirs");
    EXPECT_EQ(Look(*by, u"Open"), "theirs, too");
    EXPECT_EQ(Look(*by, u"Inside", 2), "mine");
  }
}

// She has looked for one that it lacks, and somebody's next picture has the key of that.
TEST_F(OlderCopyTest, WhatItLacksMayComeLater) {
  ASSERT_EQ(Change(*file, u"Inside", "former"), 0);
  DBTransaction transaction;
  DBRecordCursor const source(*guest.file, orders, HBSerialKey<9>(1));
  DBRecordCursor copy(*guest.file, orders);
  ASSERT_EQ(copy.Create(transaction, &source), 0);
  TakeOlderCopy();
  ASSERT_EQ(guest.session.ReconnectFile(*guest.file), 0);
  ASSERT_EQ(transaction.RelockRecords(), 0);
  EXPECT_EQ(GetPicture(copy, u"Inside"), "none");
  transaction.Abort();
  ASSERT_EQ(Change(*file, u"Inside", "theirs"), 0);
  guest.session.ProcessNotifications();
  EXPECT_EQ(Look(*guest.file, u"Inside"), "theirs");
}

// She has them from records, and saves them in others.
TEST_F(OlderCopyTest, WhatIsPassedOnIsNoneOfItsPictures) {
  auto const put = [&](std::string const& small, std::string const& large) {
    ASSERT_EQ(Change(*file, u"Inside", small, 1), 0);
    ASSERT_EQ(Change(*file, u"Inside", large, 2), 0);
  };
  put("former", Noise(5000, 1));
  DBRecordCursor const source(*guest.file, orders, HBSerialKey<9>(1));
  DBData former;
  DBData unread;
  ASSERT_EQ(GetValue(source, u"Inside", former), 0);
  ASSERT_EQ(GetValue(DBRecordCursor(*guest.file, orders, HBSerialKey<9>(2)), u"Inside", unread), 0);
  DBTransaction passing;
  DBTransaction copying;
  DBRecordCursor order(*guest.file, orders);
  ASSERT_EQ(order.Create(copying, &source), 0);
  ASSERT_EQ(order.Create(passing), 0);
  ASSERT_EQ(PutValue(order, passing, u"Inside", former), 0);
  TakeOlderCopy();
  put("theirs", Noise(5000, 2));
  ASSERT_EQ(guest.session.ReconnectFile(*guest.file), 0);
  for (DBTransaction* const transaction : {&passing, &copying}) {
    EXPECT_EQ(transaction->RelockRecords(), 307);
    transaction->Abort();
  }
  EXPECT_EQ(Content(unread), "unreadable");
  ASSERT_EQ(order.Create(passing), 0);
  ASSERT_EQ(PutValue(order, passing, u"Inside", former), 0);
  EXPECT_EQ(passing.Commit(), 0);
  EXPECT_EQ(Look(*file, u"Inside", order.GetRowKey().GetValue()), "former");
}

// Four of them replace each other's pictures and look at them, while the host's own user does the same. Nobody ever sees another
// one than was put, and in the end each is there once, with the number of its records.
using GuestPicturesThreadsTest = GuestPictures;
TEST_F(GuestPicturesThreadsTest, ManyReplaceAndLook) {
  constexpr int kContents = 5;
  constexpr int kSteps = 40;
  char16_t const* const fields[] = {u"Inside", u"Secure", u"Open"};
  std::vector<std::string> contents;
  for (unsigned i = 0; i < kContents; ++i) contents.push_back(Noise(i * 30000 + 1, i));
  for (char16_t const* const field : fields) {
    for (std::uint64_t const row : {1, 2}) ASSERT_EQ(Change(*file, field, contents[0], row), 0);
  }
  auto const work = [&](DBFileUser& by, unsigned seed) {
    std::minstd_rand random(seed);
    for (int step = 0; step < kSteps; ++step) {
      char16_t const* const field = fields[random() % 3];
      std::uint64_t const row = 1 + random() % 2;
      DBError const error = Change(by, field, contents[random() % kContents], row);
      EXPECT_TRUE(error == 0 || error == 301 || error == 306) << error.GetCode();
      char16_t const* const other = fields[random() % 3];
      std::uint64_t const otherRow = 1 + random() % 2;
      std::string const seen = Look(by, other, otherRow);
      EXPECT_TRUE(std::find(contents.begin(), contents.end(), seen) != contents.end())
          << seen.size() << " " << seen.substr(0, 10);
    }
  };
  {
    std::vector<Guest> guests(4);
    std::vector<std::thread> threads;
    for (Guest& guest : guests) Open(guest);
    for (unsigned i = 0; i < guests.size(); ++i)
      threads.emplace_back([&, i] { work(*guests[i].file, i + 1); });
    work(*file, 5);
    for (std::thread& thread : threads) thread.join();
    for (Guest& guest : guests) EXPECT_EQ(guest.session.CloseFileUser(guest.file), 0);
  }
  std::map<std::uint64_t, std::uint32_t> used;
  std::map<std::uint64_t, std::uint32_t> counted;
  for (char16_t const* const field : fields) {
    for (std::uint64_t const row : {1, 2}) {
      DBData value;
      EXPECT_EQ(GetValue(DBRecordCursor(*file, orders, HBSerialKey<9>(row)), field, value), 0);
      if (value.GetBinaryData().GetStored()) ++used[value.GetBinaryData().GetKey().GetValue()];
    }
  }
  GetCounts();
  for (HBSerialKey<5> const& entry : LibraryEntry::GetAll(file->GetMainFile(), orders))
    counted[entry.GetValue()] = LibraryEntry::GetCount(file->GetMainFile(), orders, entry);
  EXPECT_EQ(counted, used);
}

// Whatever they may change in the file. Others have temporary tables under the same keys.
TEST_F(GuestPicturesTest, LieInTemporaryTablesAndGlobalFieldsOfTheirOwners) {
  AddFields({{u"Logo", kDataContainer, DBField::kGlobal}});
  AddGuest(u"Eve", u"pear", DBPrivileges::KReadOnly());
  Guest ann;
  Guest eve{DBSession(DBAuthenticationInfo(u"Eve", u"pear")), nullptr};
  Guest admin{DBSession(DBAuthenticationInfo(u"Admin", u"")), nullptr};
  unsigned seed = 0;
  for (Guest* const guest : {&ann, &eve, &admin}) {
    Open(*guest);
    std::string const photo = Noise(50'000, ++seed);
    DBFieldSpec const place = MakeTempTable(*guest->file, 0, kDataContainer);
    DBField const field(*guest->file, place);
    DBRecordCursor made(*guest->file, place.GetTableKey());
    DBTransaction transaction;
    DBData value;
    value.Clear(kDataContainer);
    ASSERT_EQ(value.GetBinaryData(true).Add(QuadChar::kType_JPEG).Set(photo.data(), photo.size()), 0);
    ASSERT_EQ(made.Create(transaction), 0);
    ASSERT_EQ(made.PutData(transaction, value, place, field), 0);
    ASSERT_EQ(transaction.Commit(), 0);
    DBData stored;
    ASSERT_EQ(
        DBRecordCursor(*guest->file, place.GetTableKey(), made.GetRowKey()).GetData(stored, place, field), 0);
    EXPECT_TRUE(Content(stored) == photo);
    DBRecordCursor order(*guest->file, orders, HBSerialKey<9>(1));
    ASSERT_EQ(PutValue(order, transaction, u"Logo", stored), 0);
    EXPECT_TRUE(Look(*guest->file, u"Logo") == photo);
    if (guest == &eve) continue;
    ASSERT_EQ(PutValue(order, transaction, u"Inside", stored), 0);
    ASSERT_EQ(transaction.Commit(), 0);
    EXPECT_TRUE(Look(*file, u"Inside") == photo);
  }
}

// Clerks edit orders, whose "Secure" is hidden from them: their process doesn't get the picture.
class HiddenPicturesTest : public GuestPictures {
protected:
  void Login() {
    DBPrivileges clerks(*file, KUnknown);
    AllowRecords(clerks, orders, {DBAccess::kView, DBAccess::kEdit, DBAccess::kCreate});
    clerks.SetFieldAccess(orders, HBSerialKey<5>(FieldOf(DBRecordCursor(*file, orders), u"Secure").GetKey()),
                          DBAccessLevel::kNone);
    ASSERT_EQ(clerks.Commit(), 0);
    AddGuest(u"Cleo", u"plum", HBSerialKey<7>(clerks.GetKey()));
    Open(cleo);
  }

  Guest cleo{DBSession(DBAuthenticationInfo(u"Cleo", u"plum")), nullptr};
};

// And so her host makes what the record and its copies have of it.
TEST_F(HiddenPicturesTest, AreInWhatIsStoredOfThem) {
  char16_t const* const formula = u"If ( Quantity > 2 ; Secure ; Open )";
  AddFields(
      {{u"Shown", kDataContainer, 0, 0, formula},
       {u"Entered", kDataContainer, DBField::kEnterCalculation | DBField::kReplaceExisting, 0, formula}});
  ASSERT_EQ(Change(*file, u"Secure", "secret", 2), 0);
  ASSERT_EQ(Change(*file, u"Open", "open", 2), 0);
  ASSERT_NO_FATAL_FAILURE(Login());
  DBTransaction transaction;
  DBRecordCursor const order(*cleo.file, orders, HBSerialKey<9>(2));
  DBRecordCursor changed = order;
  DBRecordCursor copy(*cleo.file, orders);
  ASSERT_EQ(Put(changed, transaction, u"Quantity", u"3"), 0);
  ASSERT_EQ(transaction.Commit(), 0);
  ASSERT_EQ(copy.Create(transaction, &order), 0);
  ASSERT_EQ(transaction.Commit(), 0);
  EXPECT_EQ(GetPicture(order, u"Secure"), "none");
  for (std::uint64_t const row : {order.GetRowKey().GetValue(), copy.GetRowKey().GetValue()}) {
    EXPECT_EQ(Look(*file, u"Shown", row), "secret") << row;
    EXPECT_EQ(Look(*file, u"Entered", row), "secret") << row;
  }
}

// As in a service, where everybody has a session of the same process. The host refused her copy.
TEST_F(HiddenPicturesTest, AreCopiedBesideSomebodyWhoSeesThem) {
  ASSERT_EQ(Change(*file, u"Secure", "secret"), 0);
  ASSERT_NO_FATAL_FAILURE(Login());
  Guest ann;
  Open(ann);
  EXPECT_EQ(Look(*ann.file, u"Secure"), "secret");
  DBTransaction transaction;
  DBRecordCursor const order(*cleo.file, orders, HBSerialKey<9>(1));
  DBRecordCursor copy(*cleo.file, orders);
  ASSERT_EQ(copy.Create(transaction, &order), 0);
  ASSERT_EQ(transaction.Commit(), 0);
  EXPECT_EQ(Look(*file, u"Secure", copy.GetRowKey().GetValue()), "secret");
}

// A check asks for the picture, too.
TEST_F(HiddenPicturesTest, AreNotEmptyInFormulas) {
  AddFields(
      {{u"Has", kDataText, DBField::kUnstored, 0, u"If ( IsEmpty ( Secure ) ; \"none\" ; \"has\" )"},
       {u"Counted", kDataText, DBField::kUnstored, 0, u"Count ( Secure ) & \" \" & If ( Secure ; 1 ; 0 )"}});
  CheckBy(u"Quantity", u"not IsEmpty ( Secure )");
  ASSERT_EQ(Change(*file, u"Secure", "secret", 2), 0);
  ASSERT_NO_FATAL_FAILURE(Login());
  for (DBFileUser* const user : {file.get(), cleo.file.get()}) {
    for (bool const hasPicture : {false, true}) {
      DBRecordCursor order(*user, orders, HBSerialKey<9>(hasPicture ? 2 : 1));
      EXPECT_EQ(Get(order, u"Has"), hasPicture ? "has" : "none") << user->IsRemote();
      EXPECT_EQ(Get(order, u"Counted"), hasPicture ? "1 1" : "") << user->IsRemote();
      DBTransaction transaction;
      ASSERT_EQ(Put(order, transaction, u"Quantity", user->IsRemote() ? u"3" : u"4"), 0);
      EXPECT_EQ(transaction.Commit(), hasPicture ? 0 : 507) << user->IsRemote();
    }
  }
}

// As when the line breaks just then: the record was stored with "?", also by the next line.
TEST_F(GuestPicturesTest, OnesThatDoNotReachTheHostHeMakesHimself) {
  static constexpr int kUploadPicture = 88;
  static struct : RCCallRules {
    bool MayPerform(RCTransaction const& call) override {
      return call.GetOpCode() != kUploadPicture && usual.MayPerform(call);
    }
    void PerformAs(RCTransaction const& call, std::function<void()> const& perform) override {
      usual.PerformAs(call, perform);
    }
    void Disconnected(RCConnection& peer) override { usual.Disconnected(peer); }
    HostRules usual;
  } sRules;
  AddFields({{u"Shown", kDataContainer, 0, 0, u"If ( Quantity > 2 ; Open ; Inside )"}});
  ASSERT_EQ(Change(*file, u"Open", "photo"), 0);
  Guest guest;
  Open(guest);
  RCNetworkStack::Get().SetCallRules(&sRules);
  DBTransaction transaction;
  DBRecordCursor order(*guest.file, orders, HBSerialKey<9>(1));
  ASSERT_EQ(Put(order, transaction, u"Quantity", u"3"), 0);
  EXPECT_EQ(Get(order, u"Shown"), "?");
  ASSERT_EQ(transaction.Commit(), 0);
  EXPECT_EQ(Look(*file, u"Shown"), "photo");
}

// Only the application knows which of them have a picture. So nobody takes it from the layouts of others.
TEST_F(GuestPicturesTest, AreForWhoMayEditLayouts) {
  constexpr DBAccessLevel kAll = DBAccessLevel::kReadWrite;
  DBBinaryData value;
  ASSERT_EQ(value.Add(QuadChar::kType_PNG, 4, "icon"), 0);
  struct Designer {
    char16_t const* name;
    bool mayEditAll;
    std::uint32_t count;
  };
  for (auto const& [name, mayEditAll, count] : {Designer{u"Dora", true, 1}, Designer{u"Finn", false, 3}}) {
    DBPrivileges set(*file, KUnknown);
    ASSERT_EQ(set.Create(), 0);
    ASSERT_EQ(set.SetName(name), 0);
    set.SetDefaultApplicationAccess(KLayoutDefs, {kAll, kAll, kAll, kAll});
    if (!mayEditAll) set.SetApplicationAccess(KLayoutDefs, HBSerialKey<7>(5), {});
    ASSERT_EQ(set.Commit(), 0);
    AddGuest(name, u"plum", set.GetKey());
    Guest designer{DBSession(DBAuthenticationInfo(name, u"plum")), nullptr};
    Open(designer);
    DBLibrary library(*designer.file, KUnknown);
    DBLibraryMember icon(library, KUnknown);
    ASSERT_EQ(icon.Set(value), 0);
    icon.AdjustReferenceCount(2);
    EXPECT_EQ(icon.AdjustReferenceCount(-1), count);
  }
  Guest ann;
  Open(ann);
  DBLibrary library(*ann.file, KUnknown);
  EXPECT_EQ(DBLibraryMember(library, KUnknown).Set(value), kErrorNoWriteAccess);
}

// What she has put goes along when its host is lost. What he alone has doesn't, and no record is committed without it.
TEST_F(GuestPicturesTest, NoneIsLostInSleep) {
  TestFolder const temporary;
  ::setenv("TMPDIR", temporary.GetPath().c_str(), 1);  // where a user has one saved state
  std::string const photo = Noise(200000, 1);
  ASSERT_EQ(Change(*file, u"Inside", Noise(200000, 2)), 0);
  std::optional<Window> hers(std::in_place, DBAuthenticationInfo(u"Ann", u"rose"));
  std::shared_ptr<DBFileUser> remote;
  ASSERT_EQ(hers->OpenFileUser(remote, path), 0);
  {
    DBRecordCursor made(*remote, orders);
    ASSERT_EQ(made.Create(hers->work), 0);
    for (char16_t const* const field : {u"Inside", u"Secure", u"Open"})
      ASSERT_EQ(PutPicture(made, hers->work, field, photo), 0);
  }
  remote->GetMainFile()->GetConnection()->Disconnect();
  ASSERT_EQ(hers->SaveForHibernation(), 0);
  remote.reset();
  hers.emplace();
  ASSERT_EQ(hers->RestoreFromHibernation(), 0);
  EXPECT_EQ(hers->restored, 0);
  EXPECT_EQ(hers->work.Commit(), 0);
  for (char16_t const* const field : {u"Inside", u"Secure", u"Open"})
    EXPECT_TRUE(Look(*file, field, 3) == photo);

  remote = hers->GetFileUserListCopy().front();
  {
    DBRecordCursor order(*remote, orders, HBSerialKey<9>(1));
    DBRecordCursor made(*remote, orders);
    ASSERT_EQ(made.Create(hers->work, &order), 0);
  }
  remote->GetMainFile()->GetConnection()->Disconnect();
  ASSERT_EQ(hers->SaveForHibernation(), 0);
  remote.reset();
  hers.emplace();
  ASSERT_EQ(hers->RestoreFromHibernation(), 0);
  EXPECT_EQ(hers->restored, 307);
  EXPECT_EQ(hers->work.Commit(), 307);
  hers.reset();
  DBSession::DeleteHibernationState(true);
  ::setenv("TMPDIR", "/tmp", 1);
}

}  // namespace
}  // namespace Velmar
