#include "network/orb/QNSSLContext.h"

#include <gtest/gtest.h>
#include <netinet/in.h>
#include <sys/socket.h>
#include <unistd.h>

#include "../peers/WebPeers.h"
#include "../support/Killed.h"
#include "../support/OpenSSLProgram.h"
#include "OpenSSL.h"
#include "RCNetworkStack.h"
#include "network/orb/ORBInternals.h"
#include "support/ApplicationInfo.h"
#include "support/KeyStorage.h"
#include "support/WholeFile.h"

namespace Velmar {

namespace {

int FindFreePort() {
  int const s = socket(AF_INET, SOCK_STREAM, 0);
  sockaddr_in address{};
  socklen_t size = sizeof address;
  address.sin_family = AF_INET;
  bind(s, reinterpret_cast<sockaddr*>(&address), size);
  getsockname(s, reinterpret_cast<sockaddr*>(&address), &size);
  close(s);
  return ntohs(address.sin_port);
}

TEST(QNSSLContextTest, TheORBSpeaksOneVersionWithFreshKeys) {
  OpenSSLProgram const program;
  TestCertificate const own({.isAuthority = true});
  program.Write("server", own.certificate + own.key);
  static std::string file;  // the context keeps a pointer to it
  file = program.folder.GetPath() + "/server";
  QNSSLContext* const context = QNSSLContext::SetContext(file.c_str(), file.c_str(), "");
  EXPECT_EQ(QNSSLContext::SetContext(file.c_str(), file.c_str(), ""), context);
  QNSSLContext::SetVerifyMode(SSL_VERIFY_NONE);

  std::string const port = std::to_string(FindFreePort());
  std::string const endpoint = "giop:ssl:127.0.0.1:" + port;
  char name[] = "test", option[] = "-ORBendPoint";
  char* arguments[] = {name, option, const_cast<char*>(endpoint.c_str())};
  int count = 3;
  CORBA::ORB_var const orb = CORBA::ORB_init(count, arguments, "omniORB4");
  CORBA::Object_var const root = orb->resolve_initial_references("RootPOA");  // which opens the port
  ASSERT_NE(context->get_SSL_CTX(), nullptr);

  std::string const connect = "s_client -CAfile server -verify_return_error -connect 127.0.0.1:" + port;
  std::string const shown = program.Run(connect + " </dev/null");
  EXPECT_NE(shown.find("Protocol  : TLSv1.2"), shown.npos) << shown;
  EXPECT_NE(shown.find("Server Temp Key: ECDH, prime256v1"), shown.npos) << shown;
  EXPECT_NE(program.Run(connect + " -tls1_3 </dev/null 2>&1 || true").find("alert protocol version"),
            std::string::npos);
  orb->destroy();
  QNSSLContext::Forget();
}

TEST(QNSSLContextTest, WhoLosesHisKeychainGoesOnWithANewCertificate) {
  OpenSSLProgram const program;
  TestFolder const& folder = program.folder;
  Directory::SetDirectory(2, Directory(folder.Get("shared/")));
  auto const canBegin = [&](PasswordHash const& key = {}) {
    return WaitForProcess(StartProcess([&] {
      UserKey::Set(key);
      QNSSLContext::SetCAFile(nullptr);
      unistringSecure const password(unistring::FromUTF8(OpenSSL::GetDefaultCertificatePassword()));
      return QNSSLContext::SetUp(Directory(folder.Get("store/")), password, nullptr) &&
             QNSSLContext::HasGoodFiles();
    }));
  };
  auto const remove = [&](char const* name) { EXPECT_EQ(folder.Get(name).Delete(), 0); };
  ASSERT_EQ(canBegin(), 1);
  std::string const former = program.Read("store/server.pem");
  remove("shared/user.key");
  EXPECT_EQ(canBegin(), 1);
  std::string const shown = program.Read("store/server.pem");
  EXPECT_TRUE(shown != former);

  // From then on it stays, also for an application that has a key of its own.
  unsigned char const own[32] = {1};
  EXPECT_EQ(canBegin(PasswordHash(own, sizeof own)), 1);
  EXPECT_EQ(canBegin(), 1);
  EXPECT_TRUE(program.Read("store/server.pem") == shown);

  // Nobody's own is replaced.
  program.Run(
      "req -x509 -newkey rsa:2048 -passout pass:word -subj /CN=localhost -keyout key -out store/server.pem");
  std::string const theirs = program.Read("store/server.pem") + program.Read("key");
  program.Write("store/server.pem", theirs);
  EXPECT_EQ(canBegin(), 0);
  EXPECT_TRUE(program.Read("store/server.pem") == theirs);
  Directory::SetDirectory(2, {});
}

// Encrypted, or not at all.
TEST(QNSSLContextTest, HostsWithASignedCertificateNeverListenPlainly) {
  enum Outcome { kFails, kPlain, kEncrypted };
  TestCertificate const authority({.isAuthority = true}), host({.issuer = &authority});
  OpenSSLProgram const program;
  program.Write("key", host.key);
  program.Run("pkey -in key -aes256 -passout pass:word -out locked");
  std::string const good = host.certificate + host.key, locked = host.certificate + program.Read("locked");
  program.Write("none", "");
  struct {
    char const* name;
    std::string shown;  // none: it makes one for itself
    RCNetworkStack::Listening wish;
    Outcome outcome;
  } const cases[] = {
      {"signed", good, RCNetworkStack::kListensByCertificate, kEncrypted},
      {"signed, but plain", good, RCNetworkStack::kListensPlainly, kPlain},
      {"locked", locked, RCNetworkStack::kListensByCertificate, kFails},
      {"locked, but plain", locked, RCNetworkStack::kListensPlainly, kPlain},
      {"damaged", "?", RCNetworkStack::kListensByCertificate, kFails},
      {"damaged, but encrypted", "?", RCNetworkStack::kListensEncrypted, kFails},
      {"its own", "", RCNetworkStack::kListensByCertificate, kPlain},
  };
  auto const begin = [&](TestFolder const& folder, std::string const& shown, RCNetworkStack::Listening wish) {
    ::setenv("SSL_CERT_FILE", (program.folder.GetPath() + "/none").c_str(), 1);
    Directory::SetDirectory(2, Directory(folder.Get("")));
    Directory store = OpenSSL::GetDefaultPemDirectory(ApplicationInfo::GetApplicationType(),
                                                      ApplicationInfo::GetVersionString());
    if (!shown.empty() && (store.CreateIfNotExists() != 0 ||
                           ReplaceWholeFile(store.MakeUniversalPath(u"server.pem"), shown) != 0))
      return -1;
    QNSSLContext::SetCAFile(nullptr);
    QNSSLContext::SetKeyFile(nullptr);
    RCNetworkStack::SetListening(wish);
    RCNetworkStack::SetListeningPort(0);
    RCNetworkStack stack{{}};
    if (stack.Initialize(false) != 0) return int{kFails};
    _CORBA_Unbounded_Sequence_String const& endpoints = omni::omniObjAdapter::listMyEndpoints();
    for (CORBA::ULong i = 0; i < endpoints.length(); ++i)
      if (std::string_view(endpoints[i].in()).starts_with("giop:tcp:")) return int{kPlain};
    return int{kEncrypted};
  };
  for (auto const& [name, shown, wish, outcome] : cases) {
    TestFolder const folder;
    pid_t const child = StartProcess([&, &shown = shown, wish = wish] { return begin(folder, shown, wish); });
    EXPECT_EQ(WaitForProcess(child), outcome) << name;
  }
}

TEST(QNSSLContextTest, AKeyThatCouldNotBeReadAtFirstIsUsedLater) {
  TestFolder const folder;
  auto const inProcess = [&](auto const& work) {
    return WaitForProcess(StartProcess([&] {
      Directory::SetDirectory(2, Directory(folder.Get("shared/")));
      QNSSLContext::SetCAFile(nullptr);
      return work();
    }));
  };
  auto const canBegin = [&] {
    unistringSecure const password(unistring::FromUTF8(OpenSSL::GetDefaultCertificatePassword()));
    return QNSSLContext::SetUp(Directory(folder.Get("store/")), password, nullptr) &&
           QNSSLContext::HasGoodFiles();
  };
  ASSERT_EQ(inProcess(canBegin), 1);
  EXPECT_EQ(inProcess([&] {
              unsigned char const wrong[1] = {};
              UserKey::Set(PasswordHash(wrong, sizeof wrong));
              if (canBegin()) return 2;
              UserKey::Set({});
              return int{canBegin()};
            }),
            1);
}

}  // namespace

}  // namespace Velmar
