#include <openssl/pem.h>

#include <atomic>
#include <filesystem>
#include <shared_mutex>
#include <thread>

#include "../files/PassPhrase.h"
#include "../orb/FakeNetwork.h"
#include "../orb/TestPeers.h"
#include "../support/WaitFor.h"
#include "DBAuthFile.h"
#include "DBFileReference.h"
#include "DBPermittedListManager.h"
#include "DBQueryProgram.h"
#include "Desk.h"
#include "NetHostSession.h"
#include "OpenSSL.h"
#include "RCFileList.h"
#include "SharedShop.h"
#include "vaultine/remote/DBRemoteQueryProgram.h"
#include "vaultine/remote/RCOpen.h"
#include "vaultine/values/DBContainerUses.h"

namespace Velmar {
namespace {

using OpeningTest = SharedShop;

TEST_F(OpeningTest, AFileIsTheSameByEveryNameOfItsHost) {
  DBSession hers(DBAuthenticationInfo(u"Ann", u"rose"));
  DBSession others(DBAuthenticationInfo(u"Admin", u""));
  std::shared_ptr<DBFileUser> remote, same;
  ASSERT_EQ(hers.OpenFileUser(remote, path), 0);
  unistring const host = RCNetworkStack::Get().GetHostName();
  EXPECT_EQ(remote->GetDisplayName(), u"Shop (" + host + u")");
  RCNetAddress byOtherName(u"127.2");
  byOtherName.SetPort(address.GetPort());
  MakePathFromNetAddress(path, byOtherName, u"Shop");
  ASSERT_EQ(others.OpenFileUser(same, path), 0);
  EXPECT_EQ(same->GetMainFile(), remote->GetMainFile());
}

// So are then her temporary files, and what is saved of her session.
TEST_F(OpeningTest, WhatIsEncryptedAtItsHostIsSoAtItsGuests) {
  unistring const sharedID = u"Accounts";
  PassPhraseAnswer const answer;
  ASSERT_EQ(session.CloseFileUser(file), 0);
  ASSERT_EQ(EncryptFile(engine.GetPath(), answer.text, &sharedID), 0);
  ASSERT_EQ(session.OpenFileUser(file, engine.GetPath()), 0);
  ASSERT_EQ(file->SetShareable(true), 0);
  DBSession hers(DBAuthenticationInfo(u"Ann", u"rose"));
  std::shared_ptr<DBFileUser> remote;
  ASSERT_EQ(hers.OpenFileUser(remote, path), 0);
  EXPECT_TRUE(remote->GetMainFile()->IsEncrypted());
  EXPECT_EQ(remote->GetMainFile()->GetEncryptionInfo().GetSharedID(), sharedID);
  EXPECT_EQ(Get(DBRecordCursor(*remote, orders, HBSerialKey<9>(2)), u"Customer"), "Ben");
}

// Somebody still reads a picture of it, and its host may take long to answer.
TEST_F(OpeningTest, WhoWaitsForTheEndOfAHostedFileKeepsNobodyFromOthers) {
  DBSession hers(DBAuthenticationInfo(u"Ann", u"rose"));
  std::shared_ptr<DBFileUser> remote;
  ASSERT_EQ(hers.OpenFileUser(remote, path), 0);
  DBFile const* const closed = remote->GetMainFile();
  std::shared_ptr<DBContainerUses> const uses = remote->GetMainFile()->GetContainerUses();
  std::shared_lock reading(uses->closing);
  std::thread closing([&] { EXPECT_EQ(hers.CloseFileUser(remote), 0); });
  EXPECT_TRUE(WaitFor([&] { return !DBSession::IsFileOpen(closed); }));
  std::atomic<bool> isThere = false;
  std::thread opening([&] {
    DBSession his;
    std::shared_ptr<DBFileUser> other;
    EXPECT_EQ(his.CreateFileUser(other, engine.GetPath("Other.jkd12")), 0);
    isThere = true;
  });
  EXPECT_TRUE(WaitFor([&] { return isThere.load(); }));
  reading.unlock();
  closing.join();
  opening.join();
}

// As files refer to each other when they lie in one folder.
TEST_F(OpeningTest, WhatLiesBesideTheFileIsAtItsHost) {
  std::shared_ptr<DBFileUser> stock;
  ASSERT_EQ(session.CreateFileUser(stock, engine.GetPath("Stock 1.2.jkd12")), 0);
  ASSERT_TRUE(stock->EnableQnappWithFullAccess());
  ASSERT_EQ(stock->SetShareable(true), 0);
  ASSERT_EQ(DBAuthFileCatalog::AddAuthorization(*file, *stock), 0);
  DBFileReference reference(*file, KUnknown);
  ASSERT_EQ(reference.Create(), 0);
  ASSERT_EQ(reference.SetName(u"Stock"), 0);
  ASSERT_TRUE(reference.SetUniversalPathListFromString(u"file:Stock 1.2"));
  ASSERT_EQ(reference.Commit(), 0);
  DBSession hers(DBAuthenticationInfo(u"Admin", u"")), others(DBAuthenticationInfo(u"Admin", u""));
  hers.SetAutoOpenMode(DBSession::kAutoOpenHostedOrRelative);
  std::shared_ptr<DBFileUser> remote[2], beside[2];
  ASSERT_EQ(hers.OpenFileUser(remote[0], path), 0);
  ASSERT_EQ(others.OpenFileUser(remote[1], path), 0);
  for (int i : {0, 1}) {  // the second one finds it open
    ASSERT_EQ(remote[i]->GetReferencedFileUser(reference.GetKey(), beside[i]), 0) << i;
    EXPECT_TRUE(beside[i]->IsRemote());
    EXPECT_EQ(beside[i]->GetMainFile()->GetIncarnationID(), stock->GetMainFile()->GetIncarnationID());
  }
}

// What somebody enters from then on belongs there.
TEST_F(OpeningTest, EverybodyFollowsAReferenceThatIsChanged) {
  std::shared_ptr<DBFileUser> stocks[2];
  for (int i : {0, 1}) {
    ASSERT_EQ(session.CreateFileUser(stocks[i], engine.GetPath(i == 0 ? "Old.jkd12" : "New.jkd12")), 0);
    ASSERT_TRUE(stocks[i]->EnableQnappWithFullAccess());
    ASSERT_EQ(stocks[i]->SetShareable(true), 0);
    ASSERT_EQ(DBAuthFileCatalog::AddAuthorization(*file, *stocks[i]), 0);
  }
  DBFileReference reference(*file, KUnknown);
  ASSERT_EQ(reference.Create(), 0);
  ASSERT_EQ(reference.SetName(u"Stock"), 0);
  ASSERT_TRUE(reference.SetUniversalPathListFromString(u"file:Old"));
  ASSERT_EQ(reference.Commit(), 0);
  DBSession hers(DBAuthenticationInfo(u"Admin", u"")), others(DBAuthenticationInfo(u"Admin", u""));
  for (DBSession* const user : {&hers, &others}) user->SetAutoOpenMode(DBSession::kAutoOpenHostedOrRelative);
  std::shared_ptr<DBFileUser> remote[2], beside;
  ASSERT_EQ(hers.OpenFileUser(remote[0], path), 0);
  ASSERT_EQ(others.OpenFileUser(remote[1], path), 0);
  auto const getName = [&](int i) {
    remote[i]->GetHost()->TakeNews();
    remote[i]->GetSession().ProcessNotifications();
    EXPECT_EQ(remote[i]->GetReferencedFileUser(reference.GetKey(), beside), 0);
    return beside ? beside->GetUniversalPath().GetBasename() : unistring();
  };
  for (int i : {0, 1}) EXPECT_EQ(getName(i), u"Old");
  DBFileReference changed(*remote[0], reference.GetKey());
  for (char16_t const* const name : {u"New", u"Old"}) {
    DBFileReference& mine = name[0] == u'N' ? reference : changed;
    ASSERT_EQ(mine.Open(), 0);
    ASSERT_TRUE(mine.SetUniversalPathListFromString(unistring(u"file:") + name));
    ASSERT_EQ(mine.Commit(), 0);
    for (int i : {0, 1}) EXPECT_EQ(getName(i), name);
  }
}

TEST_F(OpeningTest, FilesWithLikeNamesStayApart) {
  std::shared_ptr<DBFileUser> small, remote[2];
  ASSERT_EQ(session.CreateFileUser(small, engine.GetPath("shop.jkd12")), 0);
  ASSERT_TRUE(small->EnableQnappWithFullAccess());
  ASSERT_EQ(small->SetShareable(true), 0);
  DBSession others(DBAuthenticationInfo(u"Admin", u""));
  for (int i : {0, 1}) {
    path.SetName(i == 0 ? u"Shop" : u"shop");
    ASSERT_EQ(others.OpenFileUser(remote[i], path), 0);
    EXPECT_EQ(remote[i]->GetMainFile()->GetIncarnationID(),
              (i == 0 ? file : small)->GetMainFile()->GetIncarnationID());
  }
}

// Else whoever comes back while the shop is closed for a moment goes on in a backup.
TEST_F(OpeningTest, GuestsGetOneFileOfAName) {
  std::filesystem::create_directory(engine.GetPath("Monday").StdioPath());
  for (char const* const name : {"Monday/Shop.jkd12", "Shop.bak"}) {
    SCOPED_TRACE(name);
    UniversalPath const copy = engine.GetPath(name);
    ASSERT_EQ(file->Copy(copy), 0);
    DBSession reader(DBAuthenticationInfo(u"Admin", u"")), other(DBAuthenticationInfo(u"Admin", u""));
    std::shared_ptr<DBFileUser> backup, same, remote;
    ASSERT_EQ(reader.OpenFileUser(backup, copy), 0);
    EXPECT_EQ(backup->SetShareable(true), kErrorNameInUse);
    EXPECT_EQ(other.OpenFileUser(same, copy), 0);  // here

    DBSession hers(DBAuthenticationInfo(u"Ann", u"rose"));
    ASSERT_EQ(session.CloseFileUser(file), 0);
    EXPECT_NE(hers.OpenFileUser(remote, path), 0);
    ASSERT_EQ(session.OpenFileUser(file, engine.GetPath()), 0);
    ASSERT_EQ(file->SetShareable(true), 0);
    ASSERT_EQ(hers.OpenFileUser(remote, path), 0);
    EXPECT_EQ(remote->GetMainFile()->GetIncarnationID(), file->GetMainFile()->GetIncarnationID());
  }
}

TEST_F(OpeningTest, AnyHostNearbyMayHaveTheFile) {
  FakeNetwork const nearby;
  nearby.Add("Empty", "", 1, "\6noIPv6", std::string("\177\0\0\3", 4));  // nobody answers there
  nearby.Add("Office", "", address.GetPort(), "\6noIPv6", std::string("\177\0\0\2", 4));
  DBSession hers(DBAuthenticationInfo(u"Ann", u"rose"));
  std::shared_ptr<DBFileUser> remote;
  UniversalPath any;
  MakePathFromNetAddress(any, RCNetAddress(u"*"), u"Shop");
  ASSERT_EQ(hers.OpenFileUser(remote, any), 0);
  EXPECT_EQ(GetOrders(*remote), GetOrders(*file));
  EXPECT_EQ(remote->GetUniversalPath().GetPath(), path.GetPath());
  for (char const* const name : {"Empty", "Office"}) nearby.Remove(name);
}

// Files that their host may only read nobody changes from elsewhere.
TEST_F(OpeningTest, GuestsHearWhatTheirHostCanDo) {
  DBSession hers(DBAuthenticationInfo(u"Ann", u"rose"));
  std::shared_ptr<DBFileUser> remote;
  std::shared_ptr<DBFileUser> stock;
  ASSERT_EQ(session.CreateFileUser(stock, engine.GetPath("Stock.jkd12")), 0);
  ASSERT_EQ(session.CloseFileUser(stock), 0);
  EXPECT_EQ(hers.OpenFileUser(remote, engine.GetPath("Stock.jkd12")), 212);
  UniversalPath notShared = path;
  notShared.SetName(u"Stock");
  RCOpen::File opened;
  EXPECT_EQ(RCOpen(Connect()).Call(notShared, {}, opened), 212);
  DBSession::GetNetHostSession(false)->SetFileLastError(u"Stock",
                                                        16);  // as if it were a file of hers to be verified
  EXPECT_EQ(hers.OpenFileUser(remote, notShared, nullptr, {}, HBFile::kOpenRetryOnVerify), 802);
  ASSERT_EQ(hers.OpenFileUser(remote, path), 0);
  EXPECT_FALSE(remote->IsReadOnly());
  remote.reset();
  hers.CloseAllFileUsers();
  ASSERT_EQ(session.CloseFileUser(file), 0);
  ASSERT_EQ(session.OpenFileUser(file, engine.GetPath(), nullptr, {}, HBFile::kOpenReadOnly), 0);
  ASSERT_EQ(file->SetShareable(true), 0);
  ASSERT_EQ(hers.OpenFileUser(remote, path), 0);
  EXPECT_TRUE(remote->IsReadOnly());
  DBTransaction changes;
  DBRecordCursor order(*remote, orders);
  ASSERT_TRUE(order.GetNext());
  EXPECT_NE(order.OpenRow(changes), 0);
  EXPECT_EQ(remote->Relogin({u"Admin", u""}, false, 1), 0);
  EXPECT_EQ(remote->CopyCompressed(engine.GetPath("Copy.jkd12"), false), 819);
}

class ChoosyHostTest : public SharedShop {
protected:
  struct Host : NetHostSession {
    bool IsGuestAccountAllowed(DBFile const*) const override { return allows; }
    bool IsAutoLoginAllowed(DBFile const* file) const override {
      return allows && !(isShopClosed && file->GetPath().GetBasename() == u"Shop");
    }
    static inline std::atomic<bool> allows{false};
    static inline std::atomic<bool> isShopClosed{false};
  };
  void SetUp() override {
    DBSession::SetNetHostSession(std::make_shared<Host>());
    SharedShop::SetUp();
  }
};

// Whatever a guest's process makes of what it is told.
TEST_F(ChoosyHostTest, ItsProgramDecidesWhoNeedsNoPassword) {
  DBUserAccountCatalog& accounts = file->GetUserAccountCatalog();
  ASSERT_EQ(accounts.Open(), 0);
  accounts.SetDocumentDefaultUserName(u"Ann");
  accounts.SetDocumentDefaultPassword(u"rose");
  ASSERT_EQ(accounts.Commit(), 0);
  DBUserAccount anybody(*file, DBUserAccount::KGuestAccount());
  ASSERT_EQ(anybody.Open(), 0);
  anybody.SetEnabled(true);
  ASSERT_EQ(anybody.Commit(), 0);
  LetGuestsIn(*file);

  DBSession hers;
  std::shared_ptr<DBFileUser> remote;
  for (bool const allows : {false, true}) {
    SCOPED_TRACE(allows);
    Host::allows = allows;
    EXPECT_EQ(hers.OpenFileUser(remote, path, nullptr, DBAuthenticationInfo(DBAuthenticationInfo::kGuest)),
              allows ? 0 : 210);
    if (remote) {
      EXPECT_EQ(hers.CloseFileUser(remote), 0);
    }
    EXPECT_EQ(hers.OpenFileUser(remote, path, nullptr, {u"Ann", u""}), allows ? 0 : 212);
  }
}

// Else he gets there from another file, since the host opens what that refers to when it works for him.
TEST_F(ChoosyHostTest, ItsProgramDecidesAlsoBehindReferences) {
  std::shared_ptr<DBFileUser> desk;
  HBSerialKey<5> const there = AddDesk(session, *file, orders, engine.GetPath("Desk.jkd12"), desk);
  AddAccount(*desk, u"Zoe", u"plum", DBPrivileges::KReadOnly());
  AddAccount(*desk, u"Ann", u"rose", DBPrivileges::KReadOnly());
  DBUserAccountCatalog& accounts = desk->GetUserAccountCatalog();
  ASSERT_EQ(accounts.Open(), 0);
  accounts.SetDocumentDefaultUserName(u"Ann");
  accounts.SetDocumentDefaultPassword(u"rose");
  ASSERT_EQ(accounts.Commit(), 0);
  for (DBFileUser* const each : {file.get(), desk.get()}) {
    DBUserAccount anybody(*each, DBUserAccount::KGuestAccount());
    ASSERT_EQ(anybody.Open(), 0);
    anybody.SetEnabled(true);
    ASSERT_EQ(anybody.Commit(), 0);
    LetGuestsIn(*each);
  }
  ASSERT_EQ(desk->SetShareable(true), 0);
  path.SetName(u"Desk");
  for (DBAuthenticationInfo const& login :
       {DBAuthenticationInfo(u"Zoe", u"plum"), DBAuthenticationInfo(u"Ann", u""),
        DBAuthenticationInfo(DBAuthenticationInfo::kGuest)}) {
    for (bool const allows : {false, true}) {
      SCOPED_TRACE(login.GetUserNameW().ToUTF8() + (allows ? " may" : " may not"));
      DBSession hers;
      std::shared_ptr<DBFileUser> remote;
      Host::allows = true;
      ASSERT_EQ(hers.OpenFileUser(remote, path, nullptr, login), 0);
      Host::isShopClosed = !allows;
      Host::allows =
          allows || login.GetUserNameW() == u"Ann";  // a program may keep apart what is open to all
      HBTempPosition places[2];
      DBProgramPosition find;
      DBProgramPosition change;
      find.SetRootPosition(places[0], KIndex);
      change.SetRootPosition(places[1], KIndex);
      HBKey<15> answer;
      find.GetNextDownloadDataKey(answer);
      find.AddInstruction(DBQueryProgram::kSimpleFindOp, *remote, there, KUpload, answer);
      EXPECT_EQ(DBRemoteQueryProgram(*remote).Call(find.GetRoot()) == 0, allows);
      // The usual login may do all there, but that is for those who ask for the file itself.
      HBPosition instruction;
      HBSerialKey<5> number;
      change.CreateNextInstruction(DBQueryProgram::kTruncateTableOp, instruction, number);
      instruction.PutSwapped(KFileId, file->GetSerialNumber());
      instruction.Put(KSrc, orders);
      EXPECT_NE(DBRemoteQueryProgram(*remote).Call(change.GetRoot()), 0);
      EXPECT_EQ(GetOrders(*file).size(), 2u);
      Host::isShopClosed = false;
    }
  }
}

class EncryptedShop : public SharedShop {
protected:
  EncryptedShop() {
    QNSSLContext::SetContext(strangers.c_str(), certificates.own.c_str(), "");
    listening = RCNetworkStack::kListensEncrypted;
  }
  ~EncryptedShop() override { certificates.Use(); }
  // Another machine has its address, with a certificate of the same kind.
  void ReplaceHost() {
    TestCertificate const another{{.name = "localhost 127.0.0.2", .issuer = &certificates.authority}};
    others = certificates.Write("others", another.certificate + another.key);
    RCNetworkStack& network = RCNetworkStack::Get();
    ASSERT_EQ(network.Uninitialize(), 0);
    QNSSLContext::SetContext(strangers.c_str(), others.c_str(), "");
    RCNetworkStack::SetListeningPort(address.GetPort());
    ASSERT_EQ(network.Initialize(false), 0);
  }

private:
  TestCertificates const& certificates = TestCertificates::Get();
  // Nobody knows who has signed the host's.
  TestCertificate const stranger{{.name = "stranger", .isAuthority = true}};
  std::string const strangers = certificates.Write("strangers", stranger.certificate);
  std::string others;
};

struct ProvenShop : SharedShop {
  ProvenShop() {
    TestCertificates::Get().Use();
    listening = RCNetworkStack::kListensEncrypted;
  }
  // Its host, or whoever has taken his place, is there again without one.
  void LoseCertificate() {
    RCNetworkStack& network = RCNetworkStack::Get();
    ASSERT_EQ(network.Uninitialize(), 0);
    RCNetworkStack::SetListeningPort(address.GetPort());
    RCNetworkStack::SetListening(RCNetworkStack::kListensPlainly);
    ASSERT_EQ(network.Initialize(false), 0);
  }
};

Certificate ReadCertificate(std::string const& pem) {
  BIO* const memory = BIO_new_mem_buf(pem.data(), static_cast<int>(pem.size()));
  X509* const read = PEM_read_bio_X509(memory, nullptr, nullptr, nullptr);
  Certificate certificate;
  EXPECT_TRUE(certificate.Init(read));
  X509_free(read);
  BIO_free(memory);
  return certificate;
}

class AskingSession : public DBSession {
public:
  using DBSession::DBSession;
  bool ShouldCheckPermittedList() const override { return true; }
  CertificateAlertStatus IsHostPermitted(DBError const& error, unistring const& host, Certificate const&,
                                         bool& remembers) override {
    asked += std::to_string(error.GetCode()) + " " + host.ToUTF8() + "\n";
    remembers = answer == kPermitHost;
    return answer;
  }
  std::string asked;
  CertificateAlertStatus answer = kRefuseHost;
};

TEST_F(EncryptedShop, SomebodyMayAcceptTheCertificateOfAHost) {
  unistring const host = DBPermittedListManager::GetKey(address);
  AskingSession hers(DBAuthenticationInfo(u"Ann", u"rose"));
  std::shared_ptr<DBFileUser> remote;
  DBError const refused = hers.OpenFileUser(remote, path);
  EXPECT_NE(refused, 0);
  std::string const question = hers.asked;
  EXPECT_NE(question.find(host.ToUTF8()), std::string::npos) << refused.GetCode();
  hers.answer = DBSession::kPermitHost;
  ASSERT_EQ(hers.OpenFileUser(remote, path), 0);
  EXPECT_EQ(hers.asked, question + question);
  EXPECT_TRUE(remote->GetHost()->GetConnection()->IsEncrypted());
  remote.reset();
  hers.CloseAllFileUsers();
  ASSERT_EQ(hers.OpenFileUser(remote, path), 0);
  EXPECT_EQ(hers.asked, question + question) << "it is known by now";
  EXPECT_TRUE(DBPermittedListManager::TheManager().DeleteKey(host));
}

// It would get her password. Former releases have noted the error alone.
TEST_F(EncryptedShop, WhoHasAcceptedACertificateIsAskedAboutAnother) {
  DBPermittedListManager& list = DBPermittedListManager::TheManager();
  unistring const host = DBPermittedListManager::GetKey(address);
  AskingSession hers(DBAuthenticationInfo(u"Ann", u"rose"));
  std::shared_ptr<DBFileUser> remote;
  hers.answer = DBSession::kPermitHost;
  ASSERT_EQ(hers.OpenFileUser(remote, path), 0);
  std::string const question = std::exchange(hers.asked, "");
  ASSERT_NE(question, "");
  remote.reset();
  hers.CloseAllFileUsers();
  ReplaceHost();
  hers.answer = DBSession::kRefuseHost;
  EXPECT_NE(hers.OpenFileUser(remote, path), 0);
  EXPECT_EQ(hers.asked, question);
  ASSERT_TRUE(list.SetValue(host, unistring::FromASCII(question.substr(0, question.find(' ')))));
  EXPECT_EQ(hers.OpenFileUser(remote, path), 0);
  EXPECT_EQ(hers.asked, question);
  EXPECT_TRUE(list.DeleteKey(host));
}

// The connection has several lines, each of which shows the certificate anew. Whoever comes between would show another one.
TEST_F(EncryptedShop, ACertificateThatIsAcceptedOnceHoldsForTheWholeConnection) {
  struct : DBSession {
    bool ShouldCheckPermittedList() const override { return true; }
    CertificateAlertStatus IsHostPermitted(DBError const& error, unistring const&, Certificate const& his,
                                           bool& remembers) override {
      accepted = error.GetCode();
      shown = his;
      remembers = false;
      return kPermitHost;
    }
    int accepted = 0;
    Certificate shown;
  } hers;
  unistring const host = DBPermittedListManager::GetKey(address);
  std::shared_ptr<DBFileUser> remote;
  ASSERT_EQ(hers.OpenFileUser(remote, path, nullptr, {u"Ann", u"rose"}), 0);
  ASSERT_NE(hers.accepted, 0);
  EXPECT_TRUE(DBSession::CheckPermittedListForHost(host, hers.accepted));
  Certificate const another = ReadCertificate(TestCertificate{{.name = "127.0.0.2"}}.certificate);
  for (Certificate const& certificate : {hers.shown, another})
    EXPECT_EQ(DBPermittedListManager::TheManager().IsPermitted(host, hers.accepted, certificate),
              certificate == hers.shown);
  remote.reset();
  hers.CloseAllFileUsers();
  RCNetworkStack::Get().GetConnectionList().DisconnectAll();
  EXPECT_FALSE(DBSession::CheckPermittedListForHost(host, hers.accepted));
}

// An application shows the files of a host first, and asks about him there. The file is opened by the same connection.
TEST_F(EncryptedShop, ACertificateThatIsAcceptedForAListHoldsForItsFiles) {
  DBSession hers(DBAuthenticationInfo(u"Ann", u"rose"));
  unistring const host = DBPermittedListManager::GetKey(address);
  RCFileListResults list;
  list.address = address;
  list.permittedError = hers.GetRemoteFileList(list).GetCode();
  ASSERT_NE(list.permittedError, 0);
  std::shared_ptr<DBFileUser> remote;
  ASSERT_EQ(hers.GetRemoteFileList(list), 0);
  ASSERT_EQ(hers.OpenFileUser(remote, path), 0);
  EXPECT_TRUE(DBSession::CheckPermittedListForHost(host, list.permittedError)) << "for his next line";
  remote.reset();
  hers.CloseAllFileUsers();
  RCNetworkStack::Get().GetConnectionList().DisconnectAll();
  EXPECT_FALSE(DBSession::CheckPermittedListForHost(host, list.permittedError));
}

// The next list tells a password.
TEST_F(EncryptedShop, WhoHasAcceptedACertificateForAListIsAskedAboutAnother) {
  DBSession hers;
  RCFileListResults list;
  list.address = address;
  int const accepted = hers.GetRemoteFileList(list).GetCode();
  ASSERT_NE(accepted, 0);
  list.permittedError = accepted;
  ReplaceHost();
  list.credentials = {u"Ann", u"rose"};
  for (int attempt = 1; attempt <= 2; ++attempt) EXPECT_EQ(hers.GetRemoteFileList(list), accepted) << attempt;
  list.permittedError = accepted;
  EXPECT_EQ(hers.GetRemoteFileList(list), 0);
}

TEST_F(EncryptedShop, WhoeverPermitsAnyCertificateReachesTheHost) {
  DBSession hers;
  RCConnectionPtr connection;
  EXPECT_EQ(hers.ConnectToServer(address, {u"Ann", u"rose"}, connection), kErrorUntrusted);
  EXPECT_EQ(hers.ConnectToServer(address, {u"Ann", u"rose"}, connection, true), 3) << "he is no server";
}

// Applications may have one before they start the engine, and accept fewer hosts than it does.
TEST_F(ProvenShop, AnApplicationHasItsOwnCheckOfHosts) {
  bool throws = false;
  OpenSSL::RegCertVerificationCallback([&](Certificate const&, int, QNCertVerifyCallBackInfo*) {
    if (throws) throw std::runtime_error("there is nobody to ask");
    return false;
  });
  InstallHosts();
  DBSession hers(DBAuthenticationInfo(u"Ann", u"rose"));
  std::shared_ptr<DBFileUser> remote;
  EXPECT_NE(hers.OpenFileUser(remote, path), 0);
  throws = true;
  EXPECT_NE(hers.OpenFileUser(remote, path), 0);
  OpenSSL::RegCertVerificationCallback({});
  InstallHosts();
  EXPECT_EQ(hers.OpenFileUser(remote, path), 0);
}

// Goes to plain hosts, too.
struct CarelessSession : AskingSession {
  using AskingSession::AskingSession;
  bool ShouldCheckPermittedList() const override { return false; }
};

// Whoever has taken the place of her host could not show his certificate, and would get everybody's password.
TEST_F(ProvenShop, WhoHadAnEncryptedConnectionComesBackToNoOther) {
  CarelessSession hers(DBAuthenticationInfo(u"Ann", u"rose"));
  std::shared_ptr<DBFileUser> remote;
  ASSERT_EQ(hers.OpenFileUser(remote, path), 0);
  ASSERT_TRUE(remote->GetHost()->GetConnection()->IsEncrypted());
  LoseCertificate();
  std::string const question = "20633 " + DBPermittedListManager::GetKey(address).ToUTF8() + "\n";
  for (int attempt = 1; attempt <= 2; ++attempt) {
    DBError const refused = hers.ReconnectFile(*remote);
    auto const* const reason = dynamic_cast<DBFileError const*>(ExtendedError::GetPtr(refused));
    ASSERT_TRUE(reason) << refused.GetCode();
    EXPECT_EQ(reason->GetFileError().GetCode(), 20633);
  }
  EXPECT_EQ(hers.asked, question + question);
  hers.answer = DBSession::kPermitHost;
  EXPECT_EQ(hers.ReconnectFile(*remote), 0);
  EXPECT_FALSE(remote->GetHost()->GetConnection()->IsEncrypted());
  EXPECT_TRUE(DBPermittedListManager::TheManager().DeleteKey(DBPermittedListManager::GetKey(address)));
}

// Also who opens another file there, or the same one anew, or only logs in.
TEST_F(ProvenShop, NobodyOpensFilesPlainlyWhereTheHostWasEncrypted) {
  CarelessSession hers(DBAuthenticationInfo(u"Ann", u"rose")), his(DBAuthenticationInfo(u"Ann", u"rose"));
  std::shared_ptr<DBFileUser> remote;
  std::shared_ptr<DBFileUser> other;
  ASSERT_EQ(hers.OpenFileUser(remote, path), 0);
  LoseCertificate();
  unistring const host = DBPermittedListManager::GetKey(address);
  std::string const question = "20633 " + host.ToUTF8() + "\n";
  RCConnectionPtr connection;
  RCFileListResults list;
  list.address = address;
  EXPECT_EQ(his.GetRemoteFileList(list), 0) << "that tells nobody a password";
  list.credentials = {u"Ann", u"rose"};
  list.permittedError = kErrorNotEncrypted;
  EXPECT_EQ(his.GetRemoteFileList(list), 0) << "he has accepted it for this list alone";
  list.permittedError = 0;
  for (CarelessSession* const user : {&hers, &his}) {
    EXPECT_EQ(user->ConnectToServer(address, list.credentials, connection), kErrorNotEncrypted);
    EXPECT_EQ(user->GetRemoteFileList(list), kErrorNotEncrypted);
    EXPECT_EQ(user->asked, "");
    EXPECT_NE(user->OpenFileUser(other, path), 0);
    EXPECT_EQ(user->asked, question);
  }
  his.answer = DBSession::kPermitHost;
  EXPECT_EQ(his.OpenFileUser(other, path), 0);
  EXPECT_EQ(his.asked, question + question);
  EXPECT_TRUE(DBPermittedListManager::TheManager().DeleteKey(host));
  EXPECT_EQ(hers.OpenFileUser(remote, path), 0);
  EXPECT_EQ(hers.asked, question) << "it is a plain host by now";
}

// What was saved of her session has her password, and another process knows of no former connection.
TEST_F(ProvenShop, NobodyWakesUpAtAPlainHostWhereHisWasEncrypted) {
  TestFolder const temporary;
  ::setenv("TMPDIR", temporary.GetPath().c_str(), 1);
  std::optional<CarelessSession> hers(std::in_place, DBAuthenticationInfo(u"Ann", u"rose"));
  std::shared_ptr<DBFileUser> remote;
  ASSERT_EQ(hers->OpenFileUser(remote, path), 0);
  ASSERT_EQ(hers->SaveForHibernation(), 0);
  remote.reset();
  hers.emplace();
  LoseCertificate();
  unistring const host = DBPermittedListManager::GetKey(address);
  {  // this one forgets it when somebody accepts that there is none
    CarelessSession his(DBAuthenticationInfo(u"Ann", u"rose"));
    his.answer = DBSession::kPermitHost;
    ASSERT_EQ(his.OpenFileUser(remote, path), 0);
    remote.reset();
    his.CloseAllFileUsers();
    EXPECT_TRUE(DBPermittedListManager::TheManager().DeleteKey(host));
    RCNetworkStack::Get().GetConnectionList().DisconnectAll();
  }
  std::string const question = "20633 " + host.ToUTF8() + "\n";
  EXPECT_NE(hers->RestoreFromHibernation(), 0);
  EXPECT_EQ(hers->asked, question);
  hers->answer = DBSession::kPermitHost;
  EXPECT_EQ(hers->RestoreFromHibernation(), 0);
  EXPECT_EQ(hers->asked, question + question);
  EXPECT_TRUE(DBPermittedListManager::TheManager().DeleteKey(host));
  DBSession::DeleteHibernationState(true);
  ::setenv("TMPDIR", "/tmp", 1);
}

// She may take her time to think about the host. Another session of her process hears at once that he is out of reach.
TEST_F(ProvenShop, NobodyWaitsForWhoIsAskedAboutAHost) {
  struct Thoughtful : AskingSession {
    using AskingSession::AskingSession;
    CertificateAlertStatus IsHostPermitted(DBError const& error, unistring const& host,
                                           Certificate const& shown, bool& remembers) override {
      think();
      return AskingSession::IsHostPermitted(error, host, shown, remembers);
    }
    std::function<void()> think;
  } hers(DBAuthenticationInfo(u"Ann", u"rose"));
  AskingSession his(DBAuthenticationInfo(u"Ann", u"rose"));
  std::shared_ptr<DBFileUser> remote;
  std::shared_ptr<DBFileUser> other;
  ASSERT_EQ(hers.OpenFileUser(remote, path), 0);
  ASSERT_EQ(his.OpenFileUser(other, path), 0);
  LoseCertificate();
  std::thread waiting;
  hers.think = [&] {
    std::atomic<bool> hasAnswer{false};
    waiting = std::thread([&] {
      EXPECT_NE(his.ReconnectFile(*other), 0);
      hasAnswer = true;
    });
    EXPECT_TRUE(WaitFor([&] { return hasAnswer.load(); }, 20));
  };
  EXPECT_NE(hers.ReconnectFile(*remote), 0);
  waiting.join();
  EXPECT_EQ(his.asked, hers.asked);
}

}  // namespace
}  // namespace Velmar
