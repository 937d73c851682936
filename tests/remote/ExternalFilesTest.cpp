#include <atomic>
#include <mutex>

#include "../orb/TestPeers.h"
#include "../peers/WebPeers.h"
#include "../support/TestFolder.h"
#include "GuestPictures.h"
#include "filetransfer/FileTransferReply.h"
#include "network/WebTransfer.h"
#include "support/ApplicationInfo.h"
#include "support/Directory.h"

namespace Velmar {
namespace {

// The web service of a host's application, which keeps what comes in the memory of the test.
struct Service {
  WebReply Answer(WebRequest request) {
    std::string const command = request.headers["x-jkv-command"];
    if (command == "getfilelist") ++questions;
    if (command == "upload" && !std::unique_lock(sending, std::try_to_lock)) {
      std::lock_guard const waits(sending);
      return {404};  // whoever sent it has given up
    }
    std::lock_guard const lock(mutex);
    last = request;
    std::string data = "null";
    if (command == "getfilelist") data = R"([{"uri":"Databases/SHOP.JKD12","displayPath":"Shop"}])";
    if (command == "getdatabaseuploadinfo") data = places;
    std::string const place = request.target.substr(0, request.target.rfind('/') + 1);
    std::string const name = place + request.headers["x-jkv-rename"];
    if (command == "upload") files[name] = request.body;
    if (command == "append") files[name] += request.body;
    return {isClosed ? 404 : 200, "{\"data\":" + data + "}",
            "Content-Type: Application/JSON\r\nX-JKV-Result: 0\r\n"};
  }
  std::mutex mutex;
  std::mutex sending;  // of those who upload
  std::atomic<int> questions{0};
  std::map<std::string, std::string> files;
  WebRequest last;
  std::string places = R"({"db-upload-uri":"DB","rc-upload-uri":"RCs/"})";
  bool isClosed = false;
};
Service* sService = nullptr;
int sPort = 0;
std::string sFolder;

class ExternalFilesTest : public GuestPictures {
protected:
  ExternalFilesTest() {
    sService = &service;
    sPort = server.GetPort();
    sFolder = folder.GetPath() + "/given/";
    WebTransfer::TestWith({}, sPort);
    ApplicationInfo::SetApplicationType(ApplicationInfo::kServer);
    RCConnection::SetWebServicesSettingsCallback(
        [](int& port, bool&, int&, bool&, unistring&) { port = sPort; });
    DBContainerCalls::SetRCLoadWebServiceStreamsCall([](unistring const& name,
                                                        std::vector<QuadChar> const& types,
                                                        DBBinaryData& target, UniversalPath& given) {
      EXPECT_EQ(name, u"RCs/");
      given = UniversalPath(unistring::FromUTF8(sFolder));
      EXPECT_EQ(Directory(given).CreateIfNotExists(), 0);
      for (QuadChar const type : types) {
        std::string const& bytes = sService->files["/qnws/RCs/" + type.GetQuadAsText().ToUTF8()];
        EXPECT_TRUE(target.Remove(type));
        EXPECT_EQ(target.Add(type).Set(bytes.data(), bytes.size()), 0);
      }
      return Error();
    });
  }
  ~ExternalFilesTest() override {
    DBContainerCalls::SetRCLoadWebServiceStreamsCall(nullptr);
    RCConnection::SetWebServicesSettingsCallback(nullptr);
    ApplicationInfo::SetApplicationType(mFormer);
    WebTransfer::TestWith({});
  }
  // Something else may have the file's name before it is saved.
  DBError PutFile(DBFileUser& by, std::string const& bytes, std::string const& later = {}) const {
    EXPECT_EQ(ReplaceWholeFile(folder.Get("film.bin"), bytes), 0);
    DBTransaction transaction;
    DBRecordCursor order(by, orders, HBSerialKey<9>(1));
    DBData value;
    value.Clear(kDataContainer);
    EXPECT_EQ(value.GetBinaryData(true).LoadFromFile(folder.Get("film.bin"), true), 0);
    EXPECT_TRUE(later.empty() || ReplaceWholeFile(folder.Get("film.bin"), later) == 0);
    DBError const error = PutValue(order, transaction, u"Secure", value);
    return error != 0 ? error : transaction.Commit();
  }
  std::string Read(DBFileUser& by) const {
    DBData value;
    ByteBuffer* data = nullptr;
    std::string_view bytes;
    EXPECT_EQ(GetValue(DBRecordCursor(by, orders, HBSerialKey<9>(1)), u"Secure", value), 0);
    if (value.GetBinaryData().GetData(QuadChar::kType_FILE, data) != 0 || data->GetWhole(bytes) != 0)
      return "none";
    return std::string(bytes);
  }

  int const mFormer = ApplicationInfo::GetApplicationType();
  TestFolder const folder;
  Service service;
  WebServer server{[this](WebRequest const& request) { return service.Answer(request); }};
};

// Files that a guest imports go around the calls, where the host's application takes them. Otherwise they come as all else does.
TEST_F(ExternalFilesTest, GoToTheWebServiceOfTheHost) {
  Guest guest;
  Open(guest);
  std::string const film = Noise(100000, 1);
  ASSERT_EQ(PutFile(*guest.file, film), 0);
  EXPECT_EQ(service.files.size(), 1u);
  EXPECT_TRUE(Read(*file) == film);
  EXPECT_FALSE(std::filesystem::exists(sFolder));
  service.isClosed = true;
  std::string const other = Noise(100000, 2);
  ASSERT_EQ(PutFile(*guest.file, other), 0);
  EXPECT_TRUE(Read(*file) == other);

  service.isClosed = false;
  service.places = R"({"db-upload-uri":"DB"})";  // it has none for them
  std::string const third = Noise(100000, 4);
  ASSERT_EQ(PutFile(*guest.file, third), 0);
  EXPECT_TRUE(Read(*file) == third);
  service.places = Service().places;

  // What was sent there is lost for a host who doesn't ask for it.
  DBContainerCalls::SetRCLoadWebServiceStreamsCall(nullptr);
  EXPECT_EQ(PutFile(*guest.file, Noise(100000, 3)), 10);
  EXPECT_TRUE(Read(*file) == third);
}

// The web service has given them to the host by then, who has forgotten them with his guest.
TEST_F(ExternalFilesTest, AreThereAgainAfterALoss) {
  Guest guest;
  Open(guest);
  ASSERT_EQ(Change(*file, u"Open", "other", 2), 0);
  std::string const films[] = {Noise(100000, 1), Noise(100000, 2)};
  DBTransaction transaction;
  for (std::uint64_t i = 0; i < 2; ++i) {
    UniversalPath const path = folder.Get(("film" + std::to_string(i) + ".bin").c_str());
    ASSERT_EQ(ReplaceWholeFile(path, films[i]), 0);
    DBData value;
    value.Clear(kDataContainer);
    ASSERT_EQ(value.GetBinaryData(true).LoadFromFile(path, true), 0);
    DBRecordCursor record(*guest.file, orders, HBSerialKey<9>(i + 1));
    ASSERT_EQ(PutValue(record, transaction, u"Secure", value), 0);
  }
  guest.file->GetMainFile()->GetConnection()->Disconnect();
  EXPECT_NE(transaction.Commit(), 0);
  for (Tick const start = Tick::CurrentTick(); file->GuestCount() > 0 && start.DiffCurrentSecs() < 60;)
    Thread::Sleep(10);
  ASSERT_EQ(guest.session.ReconnectFile(*guest.file), 0);
  ASSERT_EQ(transaction.RelockRecords(), 0);
  ASSERT_EQ(transaction.Commit(), 0);
  for (std::uint64_t i = 0; i < 2; ++i) {
    DBData value;
    ByteBuffer* data = nullptr;
    std::string_view bytes;
    ASSERT_EQ(GetValue(DBRecordCursor(*file, orders, HBSerialKey<9>(i + 1)), u"Secure", value), 0);
    ASSERT_EQ(value.GetBinaryData().GetData(QuadChar::kType_FILE, data), 0);
    ASSERT_EQ(data->GetWhole(bytes), 0);
    EXPECT_TRUE(bytes == films[i]) << i;
  }
}

TEST_F(ExternalFilesTest, AreThoseThatWereChosen) {
  Guest guest;
  Open(guest);
  std::string const film = Noise(100000, 1);
  ASSERT_EQ(PutFile(*guest.file, film, Noise(100000, 2)), 0);
  EXPECT_TRUE(Read(*file) == film);
}

// Only the first one does, whether it answers nothing or takes no files. It gets them again as soon as it does.
TEST_F(ExternalFilesTest, DontWaitForAServiceThatStandsStill) {
  Guest guest;
  Open(guest);
  unsigned seed = 0;
  auto const put = [&] {
    std::string const film = Noise(100000, ++seed);
    EXPECT_EQ(PutFile(*guest.file, film), 0);
    EXPECT_TRUE(Read(*file) == film);
  };
  for (std::mutex* const isBusy : {&service.mutex, &service.sending}) {
    sFileTransferPatience = 1;
    std::unique_lock silence(*isBusy);
    service.questions = 0;
    put();
    EXPECT_EQ(service.questions, 1);
    put();
    EXPECT_EQ(service.questions, isBusy == &service.mutex ? 1 : 2);
    silence.unlock();
    sFileTransferPatience = 60;
    put();
    std::lock_guard const lock(service.mutex);
    EXPECT_TRUE(service.files["/qnws/RCs/FILE"] == Noise(100000, seed));
  }
}

class EncryptedExternalFilesTest : public ExternalFilesTest {
protected:
  EncryptedExternalFilesTest() {
    TestCertificates::Get().Use();
    listening = RCNetworkStack::kListensEncrypted;
  }
};

TEST_F(EncryptedExternalFilesTest, DontTravelInTheClear) {
  Guest guest;
  Open(guest);
  std::string const film = Noise(100000, 1);
  ASSERT_EQ(PutFile(*guest.file, film), 0);
  EXPECT_TRUE(Read(*file) == film);
  EXPECT_TRUE(service.last.head.empty()) << service.last.head;
}

}  // namespace
}  // namespace Velmar
