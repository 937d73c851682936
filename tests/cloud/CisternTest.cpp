#include "Cistern.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <atomic>
#include <ctime>
#include <filesystem>
#include <functional>
#include <thread>
#include <utility>

#include "../peers/TestCloud.h"
#include "../support/MachineClock.h"
#include "../support/TestFolder.h"
#include "../support/WorkingFolder.h"
#include "CloudFactory.h"
#include "OpenSSL.h"
#include "cloud/Replies.h"
#include "network/WebTransfer.h"
#include "support/Clock.h"
#include "support/ErrorCodes.h"
#include "support/File.h"
#include "support/WatchedCall.h"
#include "support/WholeFile.h"

namespace Velmar {

namespace {

constexpr std::time_t kChanged = 1798074123;  // when the test store's objects were

struct CisternTest : testing::Test {
  CisternTest() {
    CloudFactory::TestWith(0);
    WebTransfer::TestWith(authority.certificate, server.GetPort());
    drive = Get();
  }
  ~CisternTest() override {
    WebTransfer::TestWith({});
    CloudFactory::TestWith(0);
  }
  std::shared_ptr<Cistern> Get(bool useHTTPS = true) const {
    return CloudFactory::GetInstanceAndIniAWSLib().GetCistern("7", "", "", Keys().second, folder.Get(""),
                                                              useHTTPS, true);
  }
  static std::pair<std::string, std::string> const& Keys() {
    static std::pair<std::string, std::string> const keys = [] {
      std::pair<std::string, std::string> made;
      EXPECT_TRUE(OpenSSL::GenerateKeypairs(made.first, made.second, "", 2048));
      return made;
    }();
    return keys;
  }
  UniversalPath Save(std::string const& name, std::string const& content) const {
    std::filesystem::create_directories(std::filesystem::path(folder.GetPath() + "/" + name).parent_path());
    EXPECT_EQ(ReplaceWholeFile(folder.Get(name), content), 0);
    return folder.Get(name);
  }
  std::string Read(std::string const& name) const {
    std::string content;
    return ReadWholeFile(folder.Get(name), content) == 0 ? content : "missing";
  }
  static UniversalPath Path(char16_t const* path) { return UniversalPath(unistring(path)); }
  Error Put(char16_t const* path, std::string const& content,
            Cistern::FolderType type = Cistern::kDatabaseFolder) {
    ByteBuffer const buffer(content.data(), content.size());
    std::string digest;
    return drive->UploadFileMultiPartWithRawDataBuffer(Path(path), Path(path), &buffer, {}, {}, digest, type,
                                                       {}, 0);
  }
  std::string List(Cistern::FolderType type, char16_t const* path = u"", bool recursive = true) {
    std::vector<UniversalPath> files;
    EXPECT_EQ(drive->GetFileList(files, type, Path(path), recursive, false), 0);
    std::string text;
    for (UniversalPath const& file : files) text += file.GetCommandLineFormat().ToUTF8() + ' ';
    return text;
  }

  TestCloud cloud;
  WebRequest token;
  TestCertificate const authority{{.name = "Authority", .isAuthority = true}},
      shown{{.name = "*.cloud.test drive.s3.us-east-1.amazonaws.com", .issuer = &authority}};
  WebServer server{[this](WebRequest const& request) {
                     if (request.target.ends_with("/drivetoken")) token = request;
                     return cloud(request);
                   },
                   shown};
  TestFolder const folder;
  std::shared_ptr<Cistern> drive;
};

TEST_F(CisternTest, TheMachineSignsForItsDrive) {
  EXPECT_EQ(drive->Connect(), 0);
  EXPECT_EQ(token.target, "/api/machine/mgmt-cistern/cistern-drives/7/drivetoken");
  EXPECT_EQ(OpenSSL::VerifyWithKeyString(R"({"DurationSeconds":3480,"Resource_ID":"7"})", Keys().first,
                                         TextOf(ReadJson(token.body), "Signature")),
            0);
  EXPECT_FALSE(drive->IsExpired());
  std::int64_t bytes = 0;
  EXPECT_EQ(drive->GetDriveFreeSpaceInBytes(bytes, true), 0);
  EXPECT_EQ(bytes, static_cast<std::int64_t>(1.1 * (1 << 30) - 1000));
  // Without TLS no secret leaves the machine.
  std::shared_ptr<Cistern> const plain = Get(false);
  EXPECT_EQ(
      plain->UploadFileMultiPart(Save("a", "a"), Path(u"a"), "secret", Cistern::kContainerFolder, {}, 2),
      1628);
  unistring url;
  EXPECT_EQ(plain->GetContainerURL(folder.Get("a"), "secret", true, url), 1628);
}

TEST_F(CisternTest, WhatIsEncryptedCanBeRead) {
  for (std::size_t const size : {0u, 4096u}) {
    std::string const text(size, 'a');
    std::string encrypted, read = "none";
    EXPECT_EQ(Cistern::EncryptAndDecryptionText(text, u"word", encrypted, true), 0);
    EXPECT_EQ(Cistern::EncryptAndDecryptionText(encrypted, u"word", read, false), 0);
    EXPECT_EQ(read, text);
  }
  std::string unused;
  EXPECT_EQ(Cistern::EncryptAndDecryptionText(std::string(4097, 'a'), u"word", unused, true), -1);
}

TEST_F(CisternTest, LargeEncryptedContainersComeBackAsTheyWere) {
  std::string const content = std::string(Cistern::sMaxFileSizeForSinglePart, 'a') + "the end";
  std::string stored = content, raw, clear;
  ASSERT_EQ(Cistern::EncryptDecryptContainerDataByChunk(stored, "secret", 2, true, nullptr), 0);
  UniversalPath const file = Save("RC/x.bin", stored), remote = Path(u"RC/x ü+.bin");
  ASSERT_EQ(
      drive->UploadFileMultiPartWithMD5(raw, clear, file, remote, "secret", Cistern::kContainerFolder, {}, 2),
      0);
  EXPECT_EQ(raw.size(), 32);
  EXPECT_NE(raw, clear);
  EXPECT_EQ(drive->UploadFileMultiPart(file, remote, "secret", Cistern::kContainerFolder, {}, 2), 20406);
  std::uint64_t size = 0;
  std::string part;
  EXPECT_EQ(drive->DownloadFilePart(file, remote, Cistern::kContainerFolder, content.size() - 3, 10, size,
                                    "secret", part, 2),
            0);
  EXPECT_EQ(part, "end");
  EXPECT_EQ(size, content.size());
  EXPECT_EQ(drive->CopyFile(remote, Path(u"copy"), "secret", false, Cistern::kContainerFolder,
                            Cistern::kContainerFolder),
            0);

  auto const download = [&](std::string const& secret, bool overwrite) {
    return drive->DownloadFileMultiPart(folder.Get("new/x"), Path(u"copy"), secret, Cistern::kContainerFolder,
                                        overwrite, {}, false, 2);
  };
  EXPECT_EQ(download("other", true), 20693);
  EXPECT_EQ(Read("new/x"), "missing");
  EXPECT_EQ(download("secret", false), 0);
  EXPECT_EQ(Read("new/x") == stored, true);
  EXPECT_EQ(download("secret", false), 20406);

  unistring url, address;
  std::vector<HTTPHeader> headers;
  EXPECT_EQ(drive->GetContainerURL(folder.Get("copy"), "secret", true, url), 0);
  EXPECT_EQ(Cistern::GetCisternURLAndHeaders(url, address, headers), 0);
  WebTransfer web;
  for (HTTPHeader const& header : headers) web.AddHeader(header.GetName(), header.GetValue());
  EXPECT_EQ(web.Perform("GET", address.ToUTF8()), 0);
  EXPECT_EQ(web.GetBody() == content, true);
  EXPECT_NE(web.Perform("GET", address.ToUTF8()), 0);
  EXPECT_EQ(Cistern::GetCisternURLAndHeaders(u"a;b", address, headers), 20698);
}

TEST_F(CisternTest, ABufferGoesAsItIsAndHasTheDigestOfItsFile) {
  ByteBuffer const buffer("a", 1);
  for (auto const& [source, digest] :
       {std::pair{Save("file", "abc"), "900150983CD24FB0D6963F7D28E17F72"}, {folder.Get("none"), ""}}) {
    std::string here, sent;
    EXPECT_EQ(drive->UploadFileMultiPartBase(source, UniversalPath(source.GetName()), &buffer, {}, "secret",
                                             here, sent, Cistern::kContainerFolder, {}, 2),
              0);
    EXPECT_EQ(here, digest);
    EXPECT_EQ(sent, "0CC175B9C0F1B6A831C399E269772661");
  }
}

// Here credentials last for two requests.
TEST_F(CisternTest, TransfersOutliveTheirCredentials) {
  int lent = 0;
  int used = 0;
  std::function<void()> meanwhile;
  WebServer strict(
      [&](WebRequest const& request) -> WebReply {
        auto const token = request.headers.find("x-amz-security-token");
        if (token != request.headers.end() && (token->second != std::to_string(lent) || ++used > 2))
          return {400, request.verb == "HEAD" ? "" : "<Error><Code>ExpiredToken</Code></Error>"};
        if (auto const act = std::exchange(meanwhile, nullptr)) act();
        WebReply reply = cloud(request);
        if (request.target.ends_with("/drivetoken")) {
          used = 0;
          reply.body.replace(reply.body.find(R"("t")"), 3, '"' + std::to_string(++lent) + '"');
        }
        return reply;
      },
      shown);
  WebTransfer::TestWith(authority.certificate, strict.GetPort());
  ASSERT_EQ(Put(u"a.jkd12", "content"), 0);
  EXPECT_EQ(drive->CopyFileMultipart(Path(u"a.jkd12"), Path(u"b.jkd12"), {}, false, Cistern::kDatabaseFolder,
                                     Cistern::kDatabaseFolder, 7),
            0);
  EXPECT_EQ(drive->DownloadDatabaseFile(folder.Get("b"), Path(u"b.jkd12"), false), 0);
  EXPECT_EQ(Read("b"), "content");
  EXPECT_GT(lent, 3);
  EXPECT_FALSE(drive->IsExpired());

  // Addresses have the newest, also after a call during which another one has got them.
  meanwhile = [&] {
    for (int i = 0; i < 3; ++i) List(Cistern::kDatabaseFolder);
  };
  List(Cistern::kDatabaseFolder);
  unistring url;
  EXPECT_EQ(drive->GetContainerURL(folder.Get("a"), {}, false, url), 0);
  EXPECT_NE(url.ToUTF8().find("Security-Token=" + std::to_string(lent)), std::string::npos) << lent;
}

TEST_F(CisternTest, DownloadsOfOneObjectDontMeet) {
  unistring const name = unistring(80, u'東') + u".jkd12";  // as long as names can be
  ASSERT_EQ(Put(name.c_str(), "content"), 0);
  UniversalPath local = folder.Get("x/a");
  local.SetName(name);
  std::atomic<int> asked = 0;
  WebServer meddler(
      [&](WebRequest const& request) {
        if (request.headers.contains("range") && asked++ == 0) {
          EXPECT_EQ(drive->DownloadDatabaseFile(local, UniversalPath(name), true), 0);
        }
        return cloud(request);
      },
      shown);
  WebTransfer::TestWith(authority.certificate, meddler.GetPort());
  EXPECT_EQ(drive->DownloadDatabaseFile(local, UniversalPath(name), true), 0);
  EXPECT_EQ(asked, 2);
  std::string content;
  EXPECT_EQ(ReadWholeFile(local, content), 0);
  EXPECT_EQ(content, "content");

  // Nor where the first one is just bringing its name to the disk.
  EXPECT_EQ(local.Delete(), 0);
  struct Disk : FileWatcher {
    int Before(Operation operation, int, std::int64_t, std::size_t&) override {
      if (operation == kFlush) flush();
      return 0;
    }
    void After(Operation, int) override {}
    std::function<void()> flush;
  } disk;
  disk.flush = [&, isFirst = true]() mutable {
    if (!local.Exists() || !std::exchange(isFirst, false)) return;
    EXPECT_EQ(drive->DownloadDatabaseFile(local, UniversalPath(name), true), 0);
  };
  FileWatcher::sWatcher = &disk;
  EXPECT_EQ(drive->DownloadDatabaseFile(local, UniversalPath(name), true), 0);
  WatchedCall::EndWatch();

  // Nobody loses what he is writing.
  {
    File open(local);
    EXPECT_EQ(open.Open(File::kPermissionReadWrite), 0);
    EXPECT_EQ(drive->DownloadDatabaseFile(local, UniversalPath(name), true), 20402);
  }

  // Nor does one replace what it was told to spare.
  EXPECT_EQ(local.Delete(), 0);
  asked = 0;
  EXPECT_EQ(drive->DownloadDatabaseFile(local, UniversalPath(name), false), 20406);
}

TEST_F(CisternTest, TagsKeepWhatIsKnownOfADatabase) {
  Cistern::DBHeaderInfo info{"id\1", 5, 2, 3, 4, "10", "20", ""}, read;
  std::string version;
  UniversalPath const path = Path(u"Sales.jkd12");
  EXPECT_EQ(drive->SetDBInfoFromRemote(path, info, u"data", 0), 20700);
  ASSERT_EQ(Put(u"Sales.jkd12", "x"), 0);
  EXPECT_EQ(drive->SetDBInfoFromRemote(path, info, "v1", Cistern::kDatabaseFolder, u"data", 0), 0);
  info.msn = 18446744073709551615u;
  EXPECT_EQ(drive->UpdateDBInfoFromRemote(path, info), 0);
  EXPECT_EQ(drive->GetDBInfoFromRemote(path, read, version, 1), 0);
  EXPECT_EQ(read.uuid + read.dbSize + version, "id\00110v1");
  EXPECT_EQ(read.msn, info.msn);
  std::string name;
  EXPECT_EQ(drive->GetTagFromRemote(path, Cistern::sOriginalDBKeyName, name, Cistern::kDatabaseFolder, 0), 0);
  EXPECT_EQ(name, "Sales");
  EXPECT_EQ(drive->GetTagFromRemote(path, "none", name, Cistern::kDatabaseFolder, 0), 20704);
  EXPECT_EQ(drive->DeleteTagFromRemote(path, Cistern::kDatabaseFolder), 0);
  EXPECT_EQ(drive->GetDBInfoFromRemote(path, read, 0), 10);

  Cistern::TagInfo tags, back;
  EXPECT_EQ(drive->SetAWSTagsFromTagInfo({{"msn", "5"}, {"startmsn", ""}, {"x", "y"}}, tags), 0);
  EXPECT_EQ(tags, (Cistern::TagInfo{{"dbinfo", "msn:5 startmsn:"}, {"x", "y"}}));
  // The rest would be lost, and the field behind it.
  EXPECT_EQ(drive->UpdateDBInfoFromRemote(path, info, "version 2", Cistern::kDatabaseFolder), -1);
  for (char const* const broken : {"", "msn:5 ", ":5", "msn"})
    EXPECT_EQ(drive->GetTagInfoFromAWSTags({{"dbinfo", broken}}, back), -1) << broken;
  for (auto const& [scn, needed] : {std::pair{9, false}, {10, true}, {19, true}, {20, false}})
    EXPECT_EQ(drive->CheckRCNeeded({{"RC-Create-SCN", "10"}, {"RC-Delete-SCN", "20"}},
                                   static_cast<std::uint64_t>(scn)),
              needed);
  EXPECT_TRUE(drive->CheckRCNeeded({{"RC-Delete-SCN", "never"}}, 7));
}

// The process begins before the network has set the clock of its machine.
struct EarlyStart {
  EarlyStart() {
    constexpr int kYear = 366 * 86400;
    MachineClock::isAhead = kYear;
    static_cast<void>(CurrentTime());
    MachineClock::isAhead = 0;
  }
};
struct EarlyCisternTest : EarlyStart, CisternTest {};

TEST_F(EarlyCisternTest, FilesAreNoOlderThanTheyAre) {
  ASSERT_EQ(Put(u"a.jkd12", "12345"), 0);
  std::uint32_t age = 0;
  EXPECT_EQ(drive->GetLastModified(Path(u"a.jkd12"), Cistern::kDatabaseFolder, age), 0);
  EXPECT_NEAR(age, static_cast<double>(std::max<std::time_t>(std::time(nullptr) - kChanged, 0)), 300);
}

TEST_F(CisternTest, FoldersAreListedMovedAndRemoved) {
  bool isEmpty = false;
  EXPECT_EQ(drive->IsEmpty(isEmpty), 0);
  EXPECT_TRUE(isEmpty);
  cloud.store.pageSize = 2;
  for (char16_t const* const path :
       {u"Sales/a.jkd12", u"Sales/in/b.jkd12", u"Sales/c.txt", u"Sales/d.jkd12", u"Sales2/e.jkd12"})
    ASSERT_EQ(Put(path, "12345"), 0);
  EXPECT_EQ(List(Cistern::kDatabaseFolder, u"Sales"), "Sales/a.jkd12 Sales/d.jkd12 Sales/in/b.jkd12 ");
  EXPECT_EQ(List(Cistern::kDatabaseFolder, u"Sales/", false), "Sales/a.jkd12 Sales/d.jkd12 ");
  EXPECT_EQ(List(Cistern::kDatabaseFolder, u"Sales/a.jkd12"), "Sales/a.jkd12 ");
  std::int64_t total = 0;
  EXPECT_EQ(drive->GetTotalSizeFromRemote(Path(u"Sales"), total, true), 0);
  EXPECT_EQ(total, 20);
  std::uint32_t age = 100;
  EXPECT_EQ(drive->GetLastModified(Path(u"Sales/a.jkd12"), Cistern::kDatabaseFolder, age), 0);
  EXPECT_NEAR(age, static_cast<double>(std::max<std::time_t>(std::time(nullptr) - kChanged, 0)), 5);

  auto const move = [&](char16_t const* from, char16_t const* to) {
    return drive->MoveFolder(Path(from), Path(to), {}, false, Cistern::kDatabaseFolder,
                             Cistern::kDatabaseFolder);
  };
  EXPECT_EQ(move(u"Sales", u"Sales/"), 0);
  EXPECT_EQ(move(u"Sales", u"Old"), 0);
  EXPECT_EQ(List(Cistern::kDatabaseFolder), "Old/a.jkd12 Old/d.jkd12 Old/in/b.jkd12 Sales2/e.jkd12 ");
  bool exists = false;
  EXPECT_EQ(drive->FileExist(Path(u"Sales/c.txt"), Cistern::kDatabaseFolder, exists), 0);
  EXPECT_TRUE(exists);  // it was never copied
  auto const moveFile = [&](char16_t const* to) {
    return drive->MoveFile(Path(u"Old/a.jkd12"), Path(to), {}, false, Cistern::kDatabaseFolder,
                           Cistern::kDatabaseFolder);
  };
  EXPECT_EQ(moveFile(u"Old/a.jkd12"), 0);
  EXPECT_EQ(moveFile(u"Old/d.jkd12"), 20406);
  EXPECT_EQ(drive->RemoveFolder(Path(u"Old"), Cistern::kDatabaseFolder), 0);
  EXPECT_EQ(List(Cistern::kDatabaseFolder), "Sales2/e.jkd12 ");

  for (char16_t const* const path : {u"RC/in/known", u"RC/other"})
    ASSERT_EQ(Put(path, "1", Cistern::kContainerFolder), 0);
  Cistern::ContainerDataMap const map{{u"Map/in/known", {}}, {u"Map/missing", {}}};
  EXPECT_EQ(drive->MoveRCFolder(Path(u"RC"), Path(u"New/"), Path(u"Map/"), map, false,
                                Cistern::kContainerFolder, Cistern::kContainerFolder),
            0);
  EXPECT_EQ(List(Cistern::kContainerFolder), "New/in/known RC/other ");
  EXPECT_EQ(drive->CopyRCDataRemote(Path(u"New/"), Path(u"Map"), map, Cistern::kContainerFolder,
                                    Cistern::kContainerFolder),
            0);
  EXPECT_EQ(List(Cistern::kContainerFolder), "Map/in/known New/in/known RC/other ");
}

// A reply may be another's.
TEST_F(CisternTest, WhatWasntAskedForIsNotListed) {
  WebServer odd(
      [&](WebRequest const& request) {
        WebReply reply = cloud(request);
        if (request.target.find("list-type") != std::string::npos)
          reply.body = "<ListBucketResult><Contents><Key>x</Key></Contents></ListBucketResult>";
        return reply;
      },
      shown);
  WebTransfer::TestWith(authority.certificate, odd.GetPort());
  EXPECT_EQ(List(Cistern::kContainerFolder), "");
}

TEST_F(CisternTest, AFolderMovesIntoItself) {
  ASSERT_EQ(Put(u"F/a.jkd12", "outer"), 0);
  ASSERT_EQ(Put(u"F/b/a.jkd12", "inner"), 0);
  auto const move = [&](char16_t const* from, char16_t const* to) {
    EXPECT_EQ(
        drive->MoveFolder(Path(from), Path(to), {}, true, Cistern::kDatabaseFolder, Cistern::kDatabaseFolder),
        0);
    std::string contents;
    for (char16_t const* const path : {u"F/a.jkd12", u"F/b/a.jkd12", u"F/b/b/a.jkd12"}) {
      std::uint64_t size = 0;
      std::string content;
      if (drive->DownloadFilePart(folder.Get("x"), Path(path), Cistern::kDatabaseFolder, 0, 9, size, {},
                                  content, 0) == 0)
        contents += content + ' ';
    }
    return contents;
  };
  EXPECT_EQ(move(u"F", u"F/b"), "outer inner ");
  EXPECT_EQ(List(Cistern::kDatabaseFolder), "F/b/a.jkd12 F/b/b/a.jkd12 ");
  EXPECT_EQ(move(u"F/b", u"F"), "outer inner ");
  EXPECT_EQ(List(Cistern::kDatabaseFolder), "F/a.jkd12 F/b/a.jkd12 ");
}

TEST_F(CisternTest, AFolderIsSynchronised) {
  Save("DB/a.jkd12", "a");
  Save("DB/b.txt", "b");
  Save("DB/RC_Data_JKV/in/1", "1");
  Save("DB/RC_Data_JKV/2", "");
  WorkingFolder const here(folder.GetPath());
  EXPECT_EQ(drive->SyncToCloud(Directory(Path(u"DB/")), nullptr), 0);
  EXPECT_EQ(Read("DB/a.jkd12"), "a");
  EXPECT_FALSE(std::filesystem::exists(folder.GetPath() + "/DB/RC_Data_JKV"));
  EXPECT_EQ(drive->DownloadFilesFromFolder(Directory(folder.Get("new/")), Path(u""), false,
                                           Cistern::kDatabaseFolder, true, true),
            0);
  EXPECT_EQ(Read("new/a.jkd12"), "a");
  struct {
    char16_t const* path;
    int error;
  } const cases[] = {{u"in/Photo 12:30.jpg", 0}, {u"in/C:/1", 0}, {u"C:/1", 11}};
  for (auto const& [path, error] : cases) {
    ASSERT_EQ(Put(path, "1", Cistern::kContainerFolder), 0);
    EXPECT_EQ(drive->DownloadFilesFromFolder(Directory(folder.Get("new/")), Path(u""), true,
                                             Cistern::kContainerFolder, true, false),
              error)
        << unistring(path).ToUTF8();
    EXPECT_EQ(drive->RemoveFolder(Path(u""), Cistern::kContainerFolder), 0);
  }
  EXPECT_EQ(Read("new/in/Photo 12:30.jpg"), "1");
  EXPECT_EQ(drive->DownloadDatabaseFile(Path(u"2"), Path(u"RC_Data_JKV/2"), false), 0);
  EXPECT_EQ(Read("2"), "");
  EXPECT_EQ(drive->DownloadFileMultiPart(folder.Get("3"), Path(u"a.jkd12"), {}, Cistern::kDatabaseFolder,
                                         false, u"2", false, 0),
            20406);

  Save("DB/RC_Data_JKV/3", "sent");
  WebServer meddler(
      [&](WebRequest const& request) {
        WebReply reply = cloud(request);
        if (request.verb == "POST" && request.target.find("JKV/3?uploadId") != std::string::npos)
          Save("DB/RC_Data_JKV/3", "changed");
        return reply;
      },
      shown);
  WebTransfer::TestWith(authority.certificate, meddler.GetPort());
  EXPECT_EQ(drive->SyncToCloud(Directory(folder.Get("DB/")), nullptr), 0);
  EXPECT_EQ(Read("DB/RC_Data_JKV/3"), "changed");

  std::string killed(4096, '\0');  // a part of it may lie beside it
  killed.replace(15, 5, "HBAM7");
  Save("DB/killed.jkd12", killed);
  EXPECT_EQ(drive->SyncToCloud(Directory(folder.Get("DB/")), nullptr), 16);
  EXPECT_EQ(Read("DB/RC_Data_JKV/3"), "changed");

  // Several threads have connections of their own.
  std::vector<std::thread> threads;
  std::atomic<int> good = 0;
  for (int i = 0; i < 8; ++i) {
    threads.emplace_back([&, i] {
      good +=
          drive->DownloadDatabaseFile(folder.Get(std::to_string(i) + ".jkd12"), Path(u"a.jkd12"), false) == 0;
    });
  }
  for (std::thread& thread : threads) thread.join();
  EXPECT_EQ(good, 8);
}

}  // namespace

}  // namespace Velmar
