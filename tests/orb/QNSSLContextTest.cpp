#include "network/orb/QNSSLContext.h"

#include <gtest/gtest.h>
#include <netinet/in.h>
#include <sys/socket.h>
#include <unistd.h>

#include "../peers/WebPeers.h"
#include "../support/OpenSSLProgram.h"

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

}  // namespace

}  // namespace Velmar
