#include "network/WebTransfer.h"

#include <arpa/nameser.h>
#include <gtest/gtest.h>
#include <netdb.h>
#include <openssl/pem.h>
#include <resolv.h>
#include <sys/socket.h>

#include <cstdlib>
#include <cstring>

#include "../peers/WebPeers.h"
#include "../support/TestFolder.h"
#include "OpenSSL.h"
#include "SSLThreadStorage.h"
#include "support/WholeFile.h"

using namespace Velmar;

namespace {

TestCertificate const& Authority() {
  static TestCertificate const authority({.name = "Authority", .isAuthority = true});
  return authority;
}

struct WebTransferTest : testing::Test {
  WebTransferTest() { WebTransfer::TestWith(Authority().certificate); }
  ~WebTransferTest() override { WebTransfer::TestWith({}); }

  static WebReply Echo(WebRequest const& request) {
    int const status = request.target.starts_with("/4") ? std::stoi(request.target.substr(1)) : 200;
    return {status, request.verb + ' ' + request.target + ' ' + request.body};
  }
  TestCertificate const good{{.issuer = &Authority()}};
};

TEST_F(WebTransferTest, EveryRequestHasItsOwnVerbAndBody) {
  WebServer server(Echo, good);
  WebTransfer web;
  for (std::string const verb : {"GET", "POST", "GET", "PUT", "PATCH", "DELETE", "OPTIONS"}) {
    std::string const body = verb.starts_with('P') ? "body" : "";
    if (!body.empty()) web.SetBody(body);
    EXPECT_EQ(web.Perform(verb, server.GetUrl() + "/a"), 0);
    EXPECT_EQ(web.GetBody(), verb + " /a " + body);
  }
  EXPECT_EQ(web.Perform("GET", server.GetUrl() + "/404"), 1631);
  Error const refused = web.Perform("GET", server.GetUrl() + "/401");
  EXPECT_EQ(refused, 1627);
  EXPECT_EQ(ExtendedError::GetPtr(refused)->GetValue(), 401);
  EXPECT_EQ(server.connections, 1);
}

TEST_F(WebTransferTest, SendsBodiesAgainWhereTheConnectionHasGone) {
  WebServer* running = nullptr;
  int requests = 0;
  WebServer server(
      [&](WebRequest const& request) {
        if (++requests == 2) shutdown(running->lastSocket, SHUT_RDWR);
        return Echo(request);
      },
      good);
  running = &server;
  WebTransfer web;
  for (int i = 0; i < 2; ++i) {
    web.SetBody("body");
    EXPECT_EQ(web.Perform("PUT", server.GetUrl()), 0);
    EXPECT_EQ(web.GetBody(), "PUT / body");
  }
  EXPECT_EQ(requests, 3);
}

// libcurl is content with an answer that comes before the end.
TEST_F(WebTransferTest, HalfABodyHasNotGone) {
  WebServer server(Echo);
  WebTransfer web;
  web.SetBody(10, [&](std::uint64_t offset, char* out, std::size_t) -> std::size_t {
    std::string const early = "HTTP/1.1 200 x\r\nConnection: close\r\nContent-Length: 0\r\n\r\n";
    while (server.lastSocket < 0) std::this_thread::yield();
    if (offset == 5) {
      EXPECT_EQ(::send(server.lastSocket, early.data(), early.size(), 0), early.size());
    }
    *out = 'x';
    return 1;
  });
  EXPECT_EQ(web.Perform("PUT", server.GetUrl()), 1631);
}

TEST_F(WebTransferTest, HeadersCannotAddOthers) {
  WebServer server(Echo, good);
  WebTransfer web;
  web.AddHeader("X", "a\r\nY: b");
  EXPECT_NE(web.Perform("GET", server.GetUrl()), 0);
  EXPECT_EQ(server.connections, 0);
}

TEST_F(WebTransferTest, ServersMustProveWhoTheyAre) {
  TestCertificate const other({.name = "elsewhere.test", .issuer = &Authority()}),
      old({.issuer = &Authority(), .daysLeft = -1}), own({}),
      address({.name = "127.0.0.1", .issuer = &Authority()});
  struct {
    TestCertificate const& shown;
    char const* host;
    int error;
  } const cases[] = {{good, "localhost", 0},     {address, "127.0.0.1", 0}, {good, "127.0.0.1", 1636},
                     {other, "localhost", 1636}, {old, "localhost", 20630}, {own, "localhost", 20631}};
  for (auto const& [shown, host, error] : cases) {
    WebServer server(Echo, shown);
    EXPECT_EQ(WebTransfer().Perform("GET", server.GetUrl(host)), error) << host;
    // Also when another server sends us there.
    WebServer first(
        [place = server.GetUrl(host)](WebRequest const&) {
          return WebReply{302, "", "Location: " + place + "\r\n"};
        },
        good);
    WebTransfer web;
    web.Set(CURLOPT_FOLLOWLOCATION, 1L);
    EXPECT_EQ(web.Perform("GET", first.GetUrl()), error) << host;
  }
}

TEST_F(WebTransferTest, ApplicationsMayTrustWhatTheCheckRefuses) {
  struct Receiver : QNCertVerifyCallBackInfo {
    void SetCertVerifyError(int code) override { codes.push_back(code); }
    void SetPeerCert(Certificate const& certificate) override { peer = certificate; }
    std::vector<int> codes;
    Certificate peer;
  } receiver;
  TestCertificate const old({.issuer = &Authority(), .daysLeft = -1});
  WebServer server(Echo, old);
  int asked = 0;
  OpenSSL::RegCertVerificationCallback([&](Certificate const&, int code, QNCertVerifyCallBackInfo* info) {
    EXPECT_EQ(info, &receiver);
    asked = code;
    return true;
  });
  WebTransfer web;
  web.SetCheckReceiver(&receiver);
  EXPECT_EQ(web.Perform("GET", server.GetUrl()), 0);
  EXPECT_EQ(asked, kErrorUntrusted);
  EXPECT_TRUE(receiver.peer.IsExpired());
  EXPECT_EQ(web.GetPeer(), receiver.peer);
  // Not so another host's.
  EXPECT_EQ(web.Perform("GET", server.GetUrl("127.0.0.1")), kErrorCertificateExpired);
  EXPECT_EQ(asked, kErrorWrongHost);
  OpenSSL::RegCertVerificationCallback({});

  WebTransfer again;
  again.SetCheckReceiver(&receiver);
  receiver.codes.clear();
  EXPECT_EQ(again.Perform("GET", server.GetUrl()), kErrorCertificateExpired);
  EXPECT_EQ(receiver.codes, (std::vector<int>{0, kErrorUntrusted}));
  // The thread keeps what was found, and forgets who asked.
  SSLThreadStorage const& thread = *GetSSLThreadStorage(nullptr);
  EXPECT_EQ(thread.GetCertVerifyErrorCode(), static_cast<unsigned>(kErrorUntrusted));
  EXPECT_TRUE(thread.GetCertificate().IsExpired());
  EXPECT_EQ(thread.GetQNCertVerifyCallBackInfo(), nullptr);
  EXPECT_EQ(thread.GetHostAddress(false), u"");
}

TEST_F(WebTransferTest, TheMachineMayJudgeChains) {
  TestFolder const folder;
  TestCertificate const old({.issuer = &Authority(), .daysLeft = -1}), own({}),
      revoked({.issuer = &Authority()});
  ASSERT_EQ(ReplaceWholeFile(folder.Get("roots"), Authority().certificate + Authority().Revoke(revoked)), 0);
  ::setenv("SSL_CERT_FILE", (folder.GetPath() + "/roots").c_str(), 1);
  struct {
    TestCertificate const& shown;
    unsigned code;
    int error;  // which tells a certificate's own faults first
  } const cases[] = {{good, 0, 0},
                     {old, 20635, kErrorCertificateExpired},
                     {own, 20638, kErrorSelfSigned},
                     {revoked, 20636, 20636}};
  OpenSSL::RegisterOpenSSLCertVerificationFunction(&OpenSSL::QNPlatformSSLVerification);
  for (auto const& [shown, code, error] : cases) {
    WebServer server(Echo, shown);
    EXPECT_EQ(WebTransfer().Perform("GET", server.GetUrl()), error);
    EXPECT_EQ(GetSSLThreadStorage(nullptr)->GetCertVerifyErrorCode(), code);
  }
  ::unsetenv("SSL_CERT_FILE");
  WebServer server(Echo, good);
  EXPECT_EQ(WebTransfer().Perform("GET", server.GetUrl()), 20641);
  OpenSSL::RegisterOpenSSLCertVerificationFunction(nullptr);
}

TEST(SSLThreadStorageTest, HostsLoseTheirPortsAlone) {
  SSLThreadStorage storage;
  for (auto const& [host, bare] : {std::pair{u"db.test:5003", u"db.test"},
                                   {u"db.test", u"db.test"},
                                   {u"[::1]:5003", u"::1"},
                                   {u"::1", u"::1"},
                                   {u"10.0.0.1:80", u"10.0.0.1"}}) {
    storage.SetHostAddress(host);
    EXPECT_EQ(storage.GetHostAddress(true), bare);
  }
}

TEST_F(WebTransferTest, RevokedCertificatesAreRefused) {
  TestFolder const folder;
  TestCertificate const revoked({.issuer = &Authority()});
  std::unique_ptr<BIO, OpenSSL::BIO_deleter> const text(BIO_new_mem_buf(Authority().certificate.data(), -1));
  OpenSSL::CertificatePtr const authority(PEM_read_bio_X509(text.get(), nullptr, nullptr, nullptr),
                                          OpenSSL::X509_deleter());
  char name[16];  // by which OpenSSL looks for an issuer's list
  std::snprintf(name, sizeof name, "%08lx.r0", X509_subject_name_hash(authority.get()));
  ASSERT_EQ(ReplaceWholeFile(folder.Get(name), Authority().Revoke(revoked)), 0);
  ::setenv("SSL_CERT_DIR", folder.GetPath().c_str(), 1);
  for (auto const& [shown, error] : {std::pair{&good, 0}, {&revoked, 20636}}) {
    WebServer server(Echo, *shown);
    EXPECT_EQ(WebTransfer().Perform("GET", server.GetUrl()), error);
  }
  ::unsetenv("SSL_CERT_DIR");
}

TEST_F(WebTransferTest, ShowsItsOwnCertificate) {
  TestCertificate const client({.name = "client", .issuer = &Authority()});
  WebServer server(Echo, good, &Authority());
  WebTransfer web;
  EXPECT_NE(web.Perform("GET", server.GetUrl()), 0);
  curl_blob certificate{const_cast<char*>(client.certificate.data()), client.certificate.size(),
                        CURL_BLOB_COPY};
  curl_blob key{const_cast<char*>(client.key.data()), client.key.size(), CURL_BLOB_COPY};
  web.Set(CURLOPT_SSLCERT_BLOB, &certificate);
  web.Set(CURLOPT_SSLKEY_BLOB, &key);
  EXPECT_EQ(web.Perform("GET", server.GetUrl()), 0);
}

TEST_F(WebTransferTest, GoesThroughProxies) {
  WebServer server(Echo, good);
  ProxyServer proxy;
  WebTransfer web;
  web.Set(CURLOPT_PROXY, ("http://127.0.0.1:" + std::to_string(proxy.GetPort())).c_str());
  EXPECT_EQ(web.Perform("GET", server.GetUrl()), 0);
  EXPECT_EQ(proxy.tunnels, 1);
}

TEST_F(WebTransferTest, SurvivesServersThatHangUp) {
  WebServer server(Echo, good);
  WebTransfer web;
  int parts = 0;
  web.SetBody(std::uint64_t{1} << 30, [&](std::uint64_t, char* out, std::size_t room) {
    if (++parts == 20) {
      linger const atOnce{1,
                          0};  // with a reset; otherwise both sides wait for a minute when the window is full
      setsockopt(server.lastSocket, SOL_SOCKET, SO_LINGER, &atOnce, sizeof atOnce);
      shutdown(server.lastSocket, SHUT_RDWR);
    }
    std::memset(out, 'x', room);
    return room;
  });
  EXPECT_EQ(web.Perform("PUT", server.GetUrl()), 1631);
}

TEST(NameServerTest, AnswersForTxtRecords) {
  NameServer names({{"cloud.test", {"v=spf1", "ISQNCC20"}}});
  struct __res_state state {};
  res_ninit(&state);
  state.nscount = 1;
  state.nsaddr_list[0] = names.GetAddress();
  unsigned char answer[4096];
  ns_msg message;
  int const size = res_nquery(&state, "cloud.test", ns_c_in, ns_t_txt, answer, sizeof answer);
  ASSERT_EQ(ns_initparse(answer, size, &message), 0);
  EXPECT_EQ(ns_msg_count(message, ns_s_an), 2);
  ns_rr record;
  ns_parserr(&message, ns_s_an, 1, &record);
  EXPECT_EQ(std::string(reinterpret_cast<char const*>(ns_rr_rdata(record)) + 1, *ns_rr_rdata(record)),
            "ISQNCC20");
  EXPECT_EQ(res_nquery(&state, "other.test", ns_c_in, ns_t_txt, answer, sizeof answer), -1);
  EXPECT_EQ(state.res_h_errno, HOST_NOT_FOUND);
  res_nclose(&state);
}

}  // namespace
