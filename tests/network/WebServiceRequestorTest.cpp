#include "WebServiceRequestor.h"

#include <gtest/gtest.h>
#include <sys/socket.h>

#include <atomic>
#include <cstdlib>
#include <fstream>

#include "../peers/WebPeers.h"
#include "../support/TestFolder.h"
#include "network/WebTransfer.h"
#include "support/ErrorCodes.h"
#include "support/WholeFile.h"

namespace Velmar {

namespace {

using Requestor = WebServiceRequestor;
constexpr std::uint32_t kNone = Requestor::kNoTimeout;

struct WebServiceRequestorTest : testing::Test {
  // "/404/x" is answered with that status.
  static WebReply Answer(WebRequest const& request) {
    WebReply reply{200, request.verb + ' ' + request.target + ' ' + request.body};
    if (int const status = std::atoi(request.target.c_str() + 1)) reply.status = status;
    reply.headers =
        "X-Type: " + (request.headers.contains("content-type") ? request.headers.at("content-type") : "") +
        "\r\nX-Cookie: " + (request.headers.contains("cookie") ? request.headers.at("cookie") : "") + "\r\n";
    if (request.target == "/cookies") reply.headers += "Set-Cookie: Kept=1\r\nSet-Cookie: none=\r\n";
    return reply;
  }
  WebServiceRequestorTest() { requestor.SetHost("localhost", static_cast<std::uint32_t>(server.GetPort())); }

  Error Send(Requestor& by, Requestor::RequestMethod method, std::string const& path,
             std::string const& body = {}) {
    reply.clear();
    return by.SendRequest(method, path, {}, body.data(), body.size(), headers, reply, kNone, {}, kNone);
  }
  std::string Get(std::string const& name) const {
    HTTPHeader header;
    return GetHTTPHeader(name, headers, header) ? header.GetValue() : "missing";
  }
  WebServer server{Answer};
  Requestor requestor;
  Requestor::Headers headers;
  std::string reply;
};

TEST_F(WebServiceRequestorTest, EachMethodHasItsVerbAndBody) {
  std::string const form = "application/x-www-form-urlencoded";
  struct {
    Requestor::RequestMethod method;
    std::string reply, type;
  } const cases[] = {
      {Requestor::kPut, "PUT /a?b=c body", ""},       {Requestor::kPost, "POST /a?b=c body", form},
      {Requestor::kGet, "GET /a?b=c ", ""},           {Requestor::kDelete, "DELETE /a?b=c body", form},
      {Requestor::kPatch, "PATCH /a?b=c body", form}, {Requestor::kUnknown, "GET /a?b=c ", ""}};
  for (auto const& [method, expected, type] : cases) {
    EXPECT_EQ(Send(requestor, method, "/a?b=c", "body"), 0);
    EXPECT_EQ(reply, expected);
    EXPECT_EQ(Get("x-type"), type);
  }
  EXPECT_EQ(Send(requestor, Requestor::kPost, "/a"), 0);
  EXPECT_EQ(reply, "POST /a ");
  EXPECT_EQ(server.connections, 4);  // posts and patches begin one
  requestor.SetHost("::ffff:127.0.0.1", 0);
  EXPECT_EQ(Send(requestor, Requestor::kPost, "/a"), 0);
}

// The server has it, and its line ends before it can say so.
TEST_F(WebServiceRequestorTest, WhatIsPostedComesOnce) {
  TestFolder const folder;
  UniversalPath const file = folder.Get("file");
  ASSERT_EQ(ReplaceWholeFile(file, "order"), 0);
  std::atomic<int> arrived = 0, former = -1;
  WebServer breaking([&](WebRequest const& request) {
    if (request.verb == "GET") {
      former = breaking.lastSocket.load();
      return WebReply{};
    }
    char next;
    EXPECT_EQ(::recv(former, &next, 1, MSG_DONTWAIT), 0);  // a server may have time for one line alone
    ++arrived;
    ::shutdown(breaking.lastSocket, SHUT_RDWR);
    return WebReply{};
  });
  requestor.SetHost("localhost", static_cast<std::uint32_t>(breaking.GetPort()));
  for (int i = 0; i < 3; ++i) {
    EXPECT_EQ(Send(requestor, Requestor::kGet, "/"), 0);
    EXPECT_EQ(i == 2 ? requestor.SendFile(Requestor::kPost, "/", {}, file, 0, 5, false, headers, reply,
                                          nullptr, nullptr, kNone, kNone)
                     : Send(requestor, i == 0 ? Requestor::kPost : Requestor::kPatch, "/", "order"),
              kErrorTransferFailed);
    EXPECT_EQ(arrived, i + 1);
  }
}

TEST_F(WebServiceRequestorTest, TellsTheStatusOfFailures) {
  for (auto const& [status, code] :
       {std::pair{201, 0}, {302, 0}, {304, 1631}, {401, 1627}, {404, 1631}, {500, 1631}}) {
    Error const error = Send(requestor, Requestor::kGet, "/" + std::to_string(status));
    EXPECT_EQ(error, code);
    EXPECT_EQ(code != 0 ? ExtendedError::GetPtr(error)->GetValue() : status, status);
    EXPECT_EQ(reply, status == 304 ? "" : "GET /" + std::to_string(status) + ' ');
    EXPECT_EQ(Get("X-TYPE"), "");
  }
  EXPECT_EQ(requestor.SendRequest(
                Requestor::kGet, "/", headers, reply, kNone, [](auto...) { return 1; }, kNone),
            kErrorCancelled);
}

TEST_F(WebServiceRequestorTest, AConversationKeepsItsCookies) {
  std::string value;
  EXPECT_EQ(requestor.GetCookie("kept", value), kErrorTransferFailed);
  EXPECT_EQ(Send(requestor, Requestor::kGet, "/cookies"), 0);
  EXPECT_EQ(requestor.GetCookie("kept", value), 0);
  EXPECT_EQ(value, "1");
  EXPECT_EQ(requestor.GetCookie("none", value), kErrorTransferFailed);
  EXPECT_EQ(requestor.SetCookie("mine=2"), 0);
  for (int i = 0; i < 2; ++i) {
    EXPECT_EQ(Send(requestor, Requestor::kGet, "/"), 0);
    EXPECT_NE(Get("X-Cookie").find("Kept=1"), std::string::npos);
    EXPECT_NE(Get("X-Cookie").find("mine=2"), std::string::npos);
  }
  EXPECT_EQ(requestor.SetCookie("mine=3\r\nX-More: 1"), kErrorTransferFailed);
  Requestor copy = requestor;
  EXPECT_EQ(Send(copy, Requestor::kGet, "/"), 0);
  EXPECT_EQ(Get("X-Cookie"), "");
  EXPECT_EQ(copy.URLEncode("a/b ü-._~"), "a%2Fb%20%C3%BC-._~");
  EXPECT_EQ(copy.URLDecode("a%2Fb%20%C3%BC"), "a/b ü");
}

TEST_F(WebServiceRequestorTest, MovesFiles) {
  TestFolder const folder;
  UniversalPath const source = folder.Get("source"), made = folder.Get("new/folder/made");
  ASSERT_EQ(ReplaceWholeFile(source, "0123456789"), 0);
  for (auto const& [method, expected] : {std::pair{Requestor::kPost, "POST /a 345"},
                                         {Requestor::kPut, "PUT /a 345"},
                                         {Requestor::kGet, "PUT /a 345"}}) {
    reply.clear();
    std::int64_t sent = 0;
    auto const tell = [](std::int64_t bytes, void* to) {
      return *static_cast<std::int64_t*>(to) = bytes, true;
    };
    EXPECT_EQ(
        requestor.SendFile(method, "/a", {}, source, 3, 6, false, headers, reply, tell, &sent, kNone, kNone),
        0);
    EXPECT_EQ(reply, expected);
    EXPECT_EQ(sent, 3);
  }
  // The file is shorter than it was said to be; none is there.
  EXPECT_EQ(requestor.SendFile(Requestor::kPut, "/a", {}, source, 3, 60, false, headers, reply, nullptr,
                               nullptr, kNone, kNone),
            kErrorEndOfFile);
  EXPECT_EQ(requestor.SendFile(Requestor::kPut, "/a", {}, made, 0, 1, false, headers, reply, nullptr, nullptr,
                               kNone, kNone),
            kErrorDoesNotExist);

  // A page to sign in on, say.
  EXPECT_EQ(requestor.GetFile("/302", {}, folder.Get("page"), headers, nullptr, nullptr, kNone, kNone),
            kErrorTransferFailed);
  EXPECT_EQ(requestor.GetFile("/404", {}, made, headers, nullptr, nullptr, kNone, kNone),
            kErrorTransferFailed);
  std::string content;
  EXPECT_EQ(ReadWholeFile(made, content), 0);
  EXPECT_EQ(content, "GET /404 ");
  headers.clear();
  EXPECT_EQ(requestor.GetFile("/a", {}, made, headers, nullptr, nullptr, kNone, kNone), kErrorExistsAlready);
  EXPECT_TRUE(headers.empty());
}

TEST_F(WebServiceRequestorTest, GoesOnAfterItsApplicationThrew) {
  auto const throws = [](double, double, double, double) -> int { throw 1; };
  EXPECT_THROW(static_cast<void>(requestor.SendRequest(Requestor::kPut, "/a", {}, "body", 4, headers, reply,
                                                       kNone, throws, kNone)),
               int);
  EXPECT_EQ(Send(requestor, Requestor::kGet, "/a"), 0);
  EXPECT_EQ(reply, "GET /a ");
}

TEST_F(WebServiceRequestorTest, KnowsItsServer) {
  TestCertificate const authority({.name = "Authority", .isAuthority = true}), good({.issuer = &authority});
  WebServer secure(Answer, good);
  ProxyServer proxy;
  WebTransfer::TestWith(authority.certificate);
  requestor.SetHost(u"localhost", static_cast<std::uint32_t>(secure.GetPort()));
  requestor.SetProxy(u"127.0.0.1", static_cast<std::uint32_t>(proxy.GetPort()));
  requestor.SetSSL(true, false, false);
  EXPECT_EQ(Send(requestor, Requestor::kGet, "/"), 0);
  EXPECT_EQ(proxy.tunnels, 1);
  EXPECT_EQ(Send(requestor, Requestor::kPost, "/"), 0);
  EXPECT_TRUE(requestor.GetPeerCert().VerifyHostName(u"localhost"));
  WebTransfer::TestWith({});
  Requestor other = requestor;
  EXPECT_EQ(Send(other, Requestor::kGet, "/"), kErrorUntrusted);
}

TEST_F(WebServiceRequestorTest, WhatIsForThisMachineStaysOnIt) {
  ::setenv("http_proxy", "127.0.0.1:1", 1);
  EXPECT_EQ(Send(requestor, Requestor::kGet, "/"), 0);
  requestor.SetHost("elsewhere.test", 0);
  EXPECT_EQ(Send(requestor, Requestor::kGet, "/"), kErrorTransferFailed);
  ::unsetenv("http_proxy");
}

TEST(HTTPHeaderTest, ListsFoldCase) {
  HTTPHeader header("old");
  EXPECT_FALSE(header.SetFromString("Name:value"));
  EXPECT_EQ(header.GetAsString(), "old: ");
  EXPECT_TRUE(header.SetFromString("Name: a: b\r"));
  EXPECT_EQ(header.GetValue(), "a: b\r");
  std::vector<HTTPHeader> headers{HTTPHeader("Content-Type", "a"), HTTPHeader("Content", "b")};
  EXPECT_TRUE(GetHTTPHeader("CONTENT", headers, header));
  EXPECT_EQ(header.GetValue(), "b");
  SetHTTPHeader(HTTPHeader("content-type", "c"), headers, false);
  SetHTTPHeader(HTTPHeader("content-type", "d"), headers, true);
  ASSERT_EQ(headers.size(), 3);
  EXPECT_EQ(headers[0].GetAsString(), "Content-Type: c");

  header.SetBase64Value("Łódź");
  EXPECT_TRUE(header.HasValidBase64Value());
  EXPECT_EQ(header.GetBase64Value(), "Łódź");
  header.SetBase64Value("\xFF", 1);
  EXPECT_FALSE(header.HasValidBase64Value());
}

TEST(HTTPHeaderTest, ExtensionsHaveMediaTypes) {
  for (auto const& [extension, type] : {std::pair{"pdf", "application/pdf"},
                                        {"PDF", "text/plain"},
                                        {"", "text/plain"},
                                        {"Z", "application/x-compress"},
                                        {"jkd12", "application/jkd"},
                                        {"svg", "image/svg+xml"}}) {
    EXPECT_EQ(HTTPHeader::extension_to_type(extension), type) << extension;
  }
}

}  // namespace

}  // namespace Velmar
