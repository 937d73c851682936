#include <gtest/gtest.h>
#include <sys/socket.h>

#include <atomic>
#include <filesystem>
#include <future>
#include <mutex>
#include <stdexcept>

#include "../peers/WebPeers.h"
#include "../support/FileFaults.h"
#include "../support/TestFolder.h"
#include "../support/WorkingFolder.h"
#include "CloudFactory.h"
#include "OpenSSL.h"
#include "QNFileTransferWebServicesClient.h"
#include "filetransfer/FileTransferReply.h"
#include "network/WebTransfer.h"
#include "support/Encoding.h"
#include "support/ErrorCodes.h"
#include "support/File.h"
#include "support/WholeFile.h"

namespace Velmar {

namespace {

using Client = QNFileTransferWebServicesClient;

// The server keeps what is uploaded under its path, and answers all else by the command's name.
struct FileTransferTest : testing::Test {
  FileTransferTest() { Initialize("localhost"); }
  ~FileTransferTest() override { Client::TestWith(0); }
  void Initialize(std::string const& host, int port = 0) {
    Client::NetworkBinding binding;
    binding.host = unistring::FromUTF8(host);
    binding.port = port != 0 ? port : server.GetPort();
    EXPECT_EQ(client.Initialize(binding), 0);
  }
  WebReply Answer(WebRequest request) {
    std::lock_guard const lock(mutex);
    std::string const command = request.headers["x-jkv-command"];
    last = request;
    log += (log.empty() ? "" : " ") + command + request.headers["x-jkv-upload-event"] +
           request.headers["x-jkv-append"];
    if (replies.contains(command)) return replies[command];
    if (command == "upload" || command == "append") files[request.target] += request.body;
    if (request.verb == "GET" && files.contains(request.target))
      return {200, files[request.target], "X-JKV-Result: 0\r\n"};
    if (request.target == "/qnws/serverInfo") return Data(R"({"PublicKey":")" + publicKey + "\"}");
    if (command == "authentication") return Data(R"({"sessionKey":"key"})");
    return Data("null");
  }
  static WebReply Data(std::string const& data, std::string const& result = "0") {
    return {200, "{\"data\":" + data + "}",
            "Content-Type: Application/JSON\r\nX-JKV-Result: " + result + "\r\n"};
  }
  static std::string Base64(std::string const& bytes) {
    return HTTPHeader("", bytes.data(), static_cast<int>(bytes.size())).GetValue();
  }
  UniversalPath Save(std::string const& name, std::string const& content) {
    std::filesystem::create_directories(std::filesystem::path(folder.GetPath() + "/" + name).parent_path());
    EXPECT_EQ(ReplaceWholeFile(folder.Get(name), content), 0);
    return folder.Get(name);
  }

  std::mutex mutex;
  WebRequest last;
  std::string log, publicKey;
  std::map<std::string, WebReply> replies;
  std::map<std::string, std::string> files;
  WebServer server{[this](WebRequest const& request) { return Answer(request); }};
  TestFolder const folder;
  Client client{nullptr, nullptr, "qnws"};
};

TEST_F(FileTransferTest, SignsInAsTheServerWants) {
  std::string key;
  EXPECT_EQ(client.Logout(), 18);
  EXPECT_EQ(client.ConnectToServer(u"me", u"word", u"", key), 9);
  EXPECT_EQ(client.Login(u"me", u"word", u""), 0);
  EXPECT_EQ(last.headers["x-jkv-password"], Base64("word"));
  EXPECT_EQ(client.Logout(), 0);
  EXPECT_EQ(last.headers["x-jkv-session-key"], "key");
  EXPECT_EQ(client.Logout(), 18);

  // Who stands between could have taken the key out, to read the password.
  WebTransfer::TestWith({}, server.GetPort());
  Initialize("far.example");
  last = {};
  EXPECT_EQ(client.Login(u"me", u"word", u""), 9);
  EXPECT_FALSE(last.headers.contains("x-jkv-password"));
  WebTransfer::TestWith({});
  Initialize("localhost");

  std::string pem, privateKey, plain;
  ASSERT_TRUE(OpenSSL::GenerateKeypairs(pem, privateKey, "", 2048));
  for (char const c : pem) publicKey += c == '\n' ? "\\n" : std::string(1, c);
  EXPECT_EQ(client.ConnectToServer(u"me", u"word", u"", key), 0);
  EXPECT_EQ(key, "key");
  EXPECT_FALSE(last.headers.contains("x-jkv-password"));
  EXPECT_TRUE(OpenSSL::DecryptedWithPrivateKey(
      privateKey, HTTPHeader("", last.headers["x-jkv-encrypted-password"]).GetBase64Value(), plain, ""));
  EXPECT_EQ(plain, "word");
  EXPECT_EQ(client.Login(u"me", unistring(246, u'x'), u""), -1);

  struct {
    int status;
    char const *result, *data;
    int error;
  } const cases[] = {{200, "X-JKV-Result: 212\r\n", "", 212}, {401, "X-JKV-Result: 212\r\n", "", 212},
                     {401, "X-JKV-Result: 0\r\n", "", 1627},  {500, "", "", 1631},
                     {200, "X-JKV-Result: 0\r\n", "", -1},    {200, "", R"({"data":{"sessionKey":"k"}})", -1},
                     {200, "X-JKV-Result: 0x0\r\n", "", -1}};
  for (auto const& [status, result, data, error] : cases) {
    replies["authentication"] = {status, data, std::string("Content-Type: application/json\r\n") + result};
    EXPECT_EQ(client.Login(u"me", u"word", u""), error) << status << result;
    EXPECT_EQ(client.CreateHostFolder(u"a"), 18);
  }
}

TEST_F(FileTransferTest, ANewServerHasItsOwnPort) {
  client.InitializeExternalLogin("shared");
  Client::NetworkBinding usual;
  usual.host = u"localhost";
  EXPECT_EQ(client.Initialize(usual), 0);
  WebTransfer::TestWith({}, server.GetPort());
  EXPECT_EQ(client.CreateHostFolder(u"a"), 0);
  WebTransfer::TestWith({});
  EXPECT_EQ(last.headers["host"], "localhost");
}

TEST_F(FileTransferTest, LooksAfterFiles) {
  std::vector<unistring> info;
  EXPECT_EQ(client.GetServerInfo(info), 0);
  EXPECT_EQ(info.size(), 12);
  client.InitializeExternalLogin("shared");
  std::vector<Client::HostFileProps> found(1);
  replies["getfilelist"] = Data(R"([{"uri":"a%20b","displayPath":"A"}])");
  EXPECT_EQ(client.GetHostFiles(found), 0);
  ASSERT_EQ(found.size(), 2);
  EXPECT_EQ(found[1].uri, u"a b");
  std::vector<Client::HostFolderProps> folders(3);
  replies["getfolders"] = Data(R"([{"uri":"x","displayPath":"X","n":3,"b":true,"o":{}}])");
  EXPECT_EQ(client.GetHostFolders(folders), 0);
  ASSERT_EQ(folders.size(), 1);
  EXPECT_EQ(folders[0].properties,
            (std::map<std::string, std::string>{{"n", "3"}, {"b", "true"}, {"o", ""}}));
  for (auto const& [path, uri] :
       {std::pair{u"", ""}, {u"a b", "a%20b/"}, {u"a/b/c", "a/b/c"}, {u"a/b/", "a/b/"}})
    EXPECT_EQ(Client::PathToUri(path), uri);

  EXPECT_EQ(client.CloseFile(u"a/b", true), 0);
  EXPECT_EQ(last.target + last.headers["x-jkv-dboperation"] + last.headers["x-jkv-force"], "/qnws/a/bclose1");
  EXPECT_EQ(client.DeleteFile(u"a/b"), 0);
  EXPECT_EQ(last.verb, "DELETE");
  Client::EAROpenFileSettings const settings{u"word", u"hint", true};
  EXPECT_EQ(client.OpenFile(u"a/b", nullptr), 0);
  EXPECT_EQ(client.OpenFile(u"a/b", &settings), -1);  // it has no key for the password
  Client::FileStatus status{};
  replies["dbstatus"] = Data(R"({"fileStatus":7})");
  EXPECT_EQ(client.GetFileStatus(u"a/b", status), 0);
  EXPECT_EQ(status, 7);
  std::int64_t volume = 1, containers = 1;
  replies["checkfileupload"] = Data(R"({"bytesFreeOnVolume":5000000000})");
  EXPECT_EQ(client.CheckFileUpload(u"a", volume, containers), 0);
  EXPECT_EQ(volume, 5'000'000'000);
  EXPECT_EQ(containers, 0);
}

TEST_F(FileTransferTest, NobodyWaitsForEverForASilentServer) {
  std::promise<void> end;
  std::shared_future<void> const ended = end.get_future().share();
  std::atomic<bool> hasKey = true;
  WebServer silent([&](WebRequest const& request) {
    if (!hasKey || request.target != "/qnws/serverInfo") ended.wait();
    return Answer(request);
  });
  Initialize("localhost", silent.GetPort());
  sFileTransferPatience = 1;
  WebTransfer::sLongestSilence = 1;
  std::vector<unistring> info;
  EXPECT_EQ(client.GetServerInfo(info), kErrorTimeout);
  EXPECT_EQ(client.Login(u"me", u"word", u""), kErrorTimeout);
  client.InitializeExternalLogin("shared");
  EXPECT_EQ(client.DownloadFiles({u"X/a"}, folder.Get("new/"), 0, {}, nullptr, nullptr), kErrorTimeout);
  hasKey = false;
  Client::EAROpenFileSettings const settings{u"word", u"hint", true};
  EXPECT_EQ(client.OpenFile(u"a/b", &settings), kErrorTimeout);
  sFileTransferPatience = 60;
  WebTransfer::sLongestSilence = 600;
  end.set_value();
}

TEST_F(FileTransferTest, MovesFilesBothWays) {
  client.InitializeExternalLogin("shared");
  Client::TestWith(4);
  std::vector<unistring> names{u"Ł"};
  EXPECT_EQ(client.UploadFiles({Save("a b", "123"), Save("c", "12345678")}, u"X/Y", 1, {}, nullptr, nullptr,
                               &names),
            0);
  EXPECT_EQ(log, "upload append1 append2 append3");
  EXPECT_EQ(files["/qnws/X/Y/a%20b"] + files["/qnws/X/Y/c"], "12312345678");
  EXPECT_EQ(client.UploadFiles({folder.Get("none")}, u"X", 0, {}, nullptr, nullptr, nullptr), 20405);
  EXPECT_EQ(client.UploadFiles({}, u"X", 0, {}, nullptr, nullptr, nullptr), -1);
  Save("Photos/in/p", "1");
  EXPECT_EQ(client.UploadFolder(Directory(folder.Get("Photos/")), u"X", 0, {}, nullptr, nullptr, nullptr), 0);
  EXPECT_EQ(files["/qnws/X/Photos/in/p"], "1");
  Save("data/Own/in/p", "2");
  WorkingFolder const here(folder.GetPath());
  EXPECT_EQ(
      client.UploadFolder(Directory(UniversalPath(u"data/Own/")), u"X", 0, {}, nullptr, nullptr, nullptr), 0);
  EXPECT_EQ(files["/qnws/X/Own/in/p"], "2");

  UniversalPath const downloads = folder.Get("new/");
  auto const download = [&](char16_t const* path) {
    return client.DownloadFiles({unistring(path)}, downloads, 0, {}, nullptr, nullptr);
  };
  EXPECT_EQ(download(u"X/Y/c"), 0);
  std::string content;
  EXPECT_EQ(ReadWholeFile(folder.Get("new/Y/c"), content), 0);
  EXPECT_EQ(content, "12345678");
  EXPECT_EQ(download(u"X/Y/c"), 20406);
  files["/qnws/X/Y/d"] = files["/qnws/X/plain"] = "whole";
  auto const stop = [](std::int64_t, void*) { return false; };
  EXPECT_EQ(client.DownloadFiles({u"X/Y/d"}, downloads, 0, {}, stop, nullptr), 1);
  auto const fail = [](std::int64_t, void*) -> bool { throw std::runtime_error("window"); };
  EXPECT_THROW(static_cast<void>(client.DownloadFiles({u"X/Y/d"}, downloads, 0, {}, fail, nullptr)),
               std::runtime_error);
  {
    FileFaults faults;
    faults.Fail(FileFaults::kFlush, 1, EIO);  // what isn't on the disk hasn't come
    EXPECT_NE(download(u"X/Y/d"), 0);
  }
  EXPECT_EQ(download(u"X/Y/d"), 0);  // what has broken off leaves nothing in its way
  EXPECT_EQ(Directory(folder.Get("new/Y/")).EnumerateContents().size(), 2u);
  for (char16_t const* const path : {u"c", u"X/../c", u"X/..", u"X/..\\c"}) EXPECT_EQ(download(path), 11);

  EXPECT_EQ(client.DownloadFiles({u"X/plain"}, UniversalPath(), 0, {}, nullptr, nullptr),
            0);  // the working folder
  EXPECT_TRUE(folder.Get("plain").Exists());

  files["/qnws/X/own"] = "theirs";
  auto const save = [](std::int64_t, void* file) {
    return ReplaceWholeFile(*static_cast<UniversalPath*>(file), "own") == 0;
  };
  UniversalPath own = folder.Get("new/own");
  EXPECT_EQ(client.DownloadFiles({u"X/own"}, downloads, 0, {}, save, &own), 20406);
  EXPECT_EQ(ReadWholeFile(own, content), 0);
  EXPECT_EQ(content, "own");
}

TEST_F(FileTransferTest, NoPieceComesTwice) {
  client.InitializeExternalLogin("shared");
  Client::TestWith(4);
  std::string arrived;
  WebServer other([&](WebRequest const& request) {
    std::lock_guard const lock(mutex);
    arrived += request.body;
    if (arrived.size() == 8) ::shutdown(other.lastSocket, SHUT_RDWR);  // it has the piece, and can't say so
    return Data("null");
  });
  Initialize("localhost", other.GetPort());
  EXPECT_EQ(client.UploadFiles({Save("a", "12345678901")}, u"X", 0, {}, nullptr, nullptr, nullptr), 1631);
  EXPECT_EQ(arrived, "12345678");
}

// Where the server tells no length, a line that breaks looks like the end.
TEST_F(FileTransferTest, NoPartOfADatabaseCounts) {
  client.InitializeExternalLogin("shared");
  std::string bytes;
  WebServer other([&](WebRequest const&) {
    std::string const reply = "HTTP/1.1 200 x\r\nX-JKV-Result: 0\r\n\r\n" + bytes;
    EXPECT_EQ(::send(other.lastSocket, reply.data(), reply.size(), MSG_NOSIGNAL), reply.size());
    ::shutdown(other.lastSocket, SHUT_RDWR);
    return WebReply{};
  });
  auto const download = [&](WebServer const& server, char format, std::size_t size) {
    bytes.assign(3 * 4096, '\0');  // with two pages, as the first one says
    bytes.replace(15, 4, "HBAM");
    bytes[19] = format;
    bytes[4096 + 11] = 2;
    bytes.resize(size);
    files["/qnws/X/a"] = bytes;
    Initialize("localhost", server.GetPort());
    Error const error = client.DownloadFiles({u"X/a"}, folder.Get("new/"), 0, {}, nullptr, nullptr);
    EXPECT_EQ(folder.Get("new/a").Exists(), error == 0);
    static_cast<void>(folder.Get("new/a").Delete());
    return error;
  };
  for (auto const& [format, size, error] : {std::tuple{'7', 12288, 0},
                                            {'7', 12287, 1631},
                                            {'7', 8192, 1631},
                                            {'7', 100, 1631},
                                            {'e', 12288, 0},  // its pages can't be read
                                            {'e', 12287, 1631},
                                            {'x', 100, 0}})
    EXPECT_EQ(download(other, format, static_cast<std::size_t>(size)), error) << format << size;
  EXPECT_EQ(download(server, '7', 8192), 0);  // it is so there
}

TEST_F(FileTransferTest, DatabasesComeWithTheirContainers) {
  client.InitializeExternalLogin("shared");
  UniversalPath const database = Save("Sales.jkd12", "data");
  Save("RC/a/1", "1");
  Save("RC/2", "2");
  replies["getdatabaseuploadinfo"] = Data(R"({"db-upload-uri":"DB","rc-upload-uri":"RCs/"})");
  auto const upload = [&](Client::Progress progress) {
    log.clear();
    return client.UploadDatabase(database, {u"RC", u"none"}, u"Databases/", 1, {}, progress, nullptr);
  };
  EXPECT_EQ(upload(nullptr), 0);
  EXPECT_EQ(log, "getdatabaseuploadinfo databaseuploadevent1 upload upload upload databaseuploadevent2");
  std::map<std::string, std::string> const all{
      {"/qnws/DB/Sales.jkd12", "data"}, {"/qnws/RCs/RC/2", "2"}, {"/qnws/RCs/RC/a/1", "1"}};
  EXPECT_EQ(files, all);
  EXPECT_EQ(upload([](std::int64_t, void*) { return false; }), 1);
  EXPECT_TRUE(log.ends_with("databaseuploadevent3")) << log;
  EXPECT_EQ(client.UploadDatabase(database, {}, u"Databases", 1, {}, nullptr, nullptr), 11);
  // Nobody changes it before all has gone.
  UniversalPath path = database;
  auto const isHeld = [](std::int64_t, void* file) {
    return File(*static_cast<UniversalPath*>(file)).Open(File::kPermissionWrite) == kErrorPermission;
  };
  EXPECT_EQ(client.UploadDatabase(database, {u"RC"}, u"Databases/", 1, {}, isHeld, &path), 0);

  // An empty text is the folder of the database, not that of the disk.
  files.clear();
  EXPECT_EQ(client.UploadDatabase(database, {u""}, u"Databases/", 1, {}, nullptr, nullptr), 0);
  EXPECT_TRUE(files.contains("/qnws/RCs/RC/2"));

  // For a host of the cloud several threads send them.
  files.clear();
  NameServer names(std::map<std::string, std::vector<std::string>>{{"localhost", {"ISQNCC20"}}});
  CloudFactory::TestWith(ntohs(names.GetAddress().sin_port));
  Initialize("db.localhost");
  EXPECT_EQ(upload(nullptr), 0);
  EXPECT_EQ(files, all);
  EXPECT_THROW(
      static_cast<void>(upload([](std::int64_t, void*) -> bool { throw std::runtime_error("window"); })),
      std::runtime_error);
  replies["upload"] = Data("null", "809");
  EXPECT_EQ(upload(nullptr), 809);
  EXPECT_EQ(log.find("databaseuploadevent2"), log.npos);
  CloudFactory::TestWith(0);
}

TEST_F(FileTransferTest, NothingGoesWhereTheServerHasNotSaid) {
  client.InitializeExternalLogin("shared");
  Save("RC/1", "1");
  UniversalPath const database = Save("Sales.jkd12", "data");
  for (char const* const places : {"null", R"({"rc-upload-uri":"RCs"})", R"({"db-upload-uri":"DB"})"}) {
    replies["getdatabaseuploadinfo"] = Data(places);
    EXPECT_EQ(client.UploadDatabase(database, {u"RC"}, u"X/", 0, {}, nullptr, nullptr), -1) << places;
  }
  EXPECT_TRUE(files.empty());
  EXPECT_EQ(client.UploadDatabase(database, {}, u"X/", 0, {}, nullptr, nullptr), 0);
}

TEST_F(FileTransferTest, DatabasesGoWholeOrNotAtAll) {
  client.InitializeExternalLogin("shared");
  replies["getdatabaseuploadinfo"] = Data(R"({"db-upload-uri":"DB"})");
  auto const save = [this](char closed, char logged) {
    std::string header(4096, '\0');
    header.replace(15, 5, "HBAM7");
    header[2048] = closed;
    header[2049] = logged;
    return Save("Sales.jkd12", header);
  };
  struct {
    char closed, logged;
    unsigned flags;
    int error;
  } const cases[] = {{'\xAC', 0, 0, 0},
                     {0, 0, 0, 16},  // its process was killed
                     {0, 0, Client::kInUse, 0},
                     {0, 'J', Client::kInUse, 16}};  // a log has more
  for (auto const& [closed, logged, flags, error] : cases) {
    EXPECT_EQ(client.UploadDatabase(save(closed, logged), {}, u"X/", flags, {}, nullptr, nullptr), error);
  }

  // Somebody puts another file in its place.
  UniversalPath file = save('\xAC', 0);
  auto const replace = [](std::int64_t, void* path) {
    return ReplaceWholeFile(*static_cast<UniversalPath*>(path), std::string(4096, 'x')) == 0;
  };
  log.clear();
  EXPECT_EQ(client.UploadDatabase(file, {}, u"X/", 0, {}, replace, &file), 16);
  EXPECT_EQ(log.find("databaseuploadevent2"), log.npos);
  Client::TestWith(4000);
  EXPECT_EQ(client.UploadFiles({save('\xAC', 0)}, u"X", 0, {}, replace, &file, nullptr), 16);
}

TEST_F(FileTransferTest, DatabasesComeWithContainersThatLieWhereTheirLinkLeads) {
  client.InitializeExternalLogin("shared");
  replies["getdatabaseuploadinfo"] = Data(R"({"db-upload-uri":"DB","rc-upload-uri":"RCs"})");
  Save("there/Sales.jkd12", "data");
  Save("there/RC/1", "1");
  std::filesystem::create_symlink("there/Sales.jkd12", folder.GetPath() + "/Sales.jkd12");
  EXPECT_EQ(client.UploadDatabase(folder.Get("Sales.jkd12"), {u"RC/"}, u"X/", 0, {}, nullptr, nullptr), 0);
  EXPECT_EQ(files["/qnws/RCs/RC/1"], "1");

  Save("own/1", "2");  // a folder beside the link
  WorkingFolder const here(folder.GetPath());
  EXPECT_EQ(client.UploadDatabase(UniversalPath(u"Sales.jkd12"), {u"own"}, u"X/", 0, {}, nullptr, nullptr),
            0);
  EXPECT_EQ(files["/qnws/RCs/own/1"], "2");
}

TEST_F(FileTransferTest, TheServersPasswordIsForThisClientAlone) {
  client.InitializeExternalLogin("shared");
  WebServer other([&](WebRequest request) {
    std::string const key = HTTPHeader("", request.headers["x-jkv-user-pubkey"]).GetBase64Value();
    std::string sealed;
    EXPECT_TRUE(OpenSSL::EncryptedWithPublicKey(key, "Łódź", sealed));
    return Data(R"({"earPassword":")" + Base64(sealed) + R"(","earHint":")" + Base64("hint") +
                R"(","isRootAdmin":true})");
  });
  Initialize("localhost", other.GetPort());
  unistring password, hint;
  bool isRoot = false;
  EXPECT_EQ(client.GetUploadSettings(password, hint, isRoot), 0);
  EXPECT_EQ(password + hint, u"Łódźhint");
  EXPECT_TRUE(isRoot);

  // Who took it for none would send databases that anybody there can read.
  Initialize("localhost");
  for (auto const& [settings, error] :
       {std::pair{R"({"earPassword":"%%%%"})", -1}, {R"({"earPassword":["A"]})", -1}, {"{}", 0}}) {
    replies["getuploadsettings"] = Data(settings);
    EXPECT_EQ(client.GetUploadSettings(password, hint, isRoot), error) << settings;
    EXPECT_EQ(password.empty(), error == 0);
  }
}

}  // namespace

}  // namespace Velmar
