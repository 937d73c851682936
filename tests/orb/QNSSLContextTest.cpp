#include "network/orb/QNSSLContext.h"

#include <gtest/gtest.h>
#include <netinet/in.h>
#include <sys/socket.h>
#include <unistd.h>

#include "../peers/WebPeers.h"
#include "../support/Killed.h"
#include "../support/OpenSSLProgram.h"
#include "OpenSSL.h"
#include "support/KeyStorage.h"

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

}  // namespace

}  // namespace Velmar
