#include <gtest/gtest.h>
#include <sys/socket.h>

#include <atomic>
#include <cstdlib>
#include <filesystem>
#include <fstream>

#include "../peers/WebPeers.h"
#include "../support/NoMemory.h"
#include "../support/Sanitized.h"
#include "../support/TestFolder.h"
#include "QNURLConnection.h"
#include "QNURLParser.h"
#include "TextDataReceiver.h"
#include "network/WebTransfer.h"
#include "support/ErrorCodes.h"
#include "support/Text.h"
#include "support/URLProxyResolver.h"
#include "support/WholeFile.h"

namespace Velmar {

namespace {

std::string operator+(std::string const& text, UniversalPath const& path) { return text + path.StdioPath(); }

struct Receiver : IQNURLConnectionDelegate {
  void ConnectionDidReceiveData(QNURLConnection* connection, void* data, std::size_t size) override {
    body.append(static_cast<char*>(data), size);
    if (stops) connection->CancelByClient();
  }
  void ConnectionDidReceiveResponse(QNURLConnection*, void* line, std::size_t size) override {
    head.append(static_cast<char*>(line), size);
  }
  void ConnectionDidFinishLoading(QNURLConnection*) override { end = "finished"; }
  void ConnectionDidFail(QNURLConnection*, Error const* error) override {
    end = std::to_string(error->GetCode());
  }
  bool stops = false;
  std::string body, head, end;
};

struct QNURLTest : testing::Test {
  // "/404" is answered with that status, "/empty" with nothing, and all else with what was asked.
  WebReply Answer(WebRequest const& request) {
    last = request;
    int const status = std::atoi(request.target.c_str() + 1);
    return {status ? status : 200, request.target == "/empty" ? "" : request.verb + ' ' + request.target,
            headers};
  }
  Error Fetch(std::string const& options, std::string const& path = "/a", bool isPost = false) {
    receiver = {};
    std::string url = server.GetUrl() + path;
    if (isPost) url.insert(4, "post");
    QNURLRequest request(unistring::FromASCII(url), 10, true);
    request.SetCURLOptions(options);
    return QNURLConnection::SendSynchronousRequest(&request, &receiver, true);
  }
  std::string headers;
  WebRequest last;
  WebServer server{[this](WebRequest const& request) { return Answer(request); }};
  Receiver receiver;
  TestFolder const folder;
};

TEST_F(QNURLTest, RequestsEncodeWhatMayNotStandInThem) {
  struct {
    char16_t const* url;
    bool encode;
    char const* bytes;
    char const* post;
    char16_t const* adjusted;
  } const cases[] = {
      {u"http://h/a b?q=1", true, "http://h/a%20b?q=1", nullptr, u"http://h/a b?q=1"},
      {u"http://h/%2F%zz%", true, "http://h/%2F%25zz%25", nullptr, u"http://h//%zz%"},
      {u"http://h/?a&b& c#d#1&", true, "http://h/?a&b%26%20c#d%231%26", nullptr, u"http://h/?a&b& c#d#1&"},
      {u"http://h/Łódź", true, "http://h/%C5%81%C3%B3d%C5%BA", nullptr, u"http://h/Łódź"},
      {u"HTTPPost://h/a?x=1&y=2", true, "HTTP://h/a", "x=1&y=2", u"HTTP://h/a"},
      {u"httpspost://h?a", true, "https://h", "a", u"https://h"},
      {u"httppost://h?", true, "http://h?", nullptr, u"http://h?"},
      {u"httppost://h?", false, "http://h", "", u"http://h"},
      {u"file:/a%20b%00 c", true, "file:/a b%00 c", nullptr, nullptr},
      {u"http://h/a b", false, "http://h/a b", nullptr, u"http://h/a b"},
  };
  for (auto const& [url, encode, bytes, post, adjusted] : cases) {
    QNURLRequest const request(unistring(url), 1, encode);
    EXPECT_STREQ(request.GetURLAsCStr(), bytes);
    EXPECT_STREQ(request.GetPOSTAsCStr(), post);
    EXPECT_EQ(adjusted ? request.GetAdjustedURL() : unistring(), adjusted ? adjusted : u"");
    EXPECT_TRUE(request.InsertFromURLSupportedProtocol());
  }
  EXPECT_FALSE(QNURLRequest(unistring(u"gopher://h"), 1, true).InsertFromURLSupportedProtocol());
}

TEST_F(QNURLTest, FilesMayHaveAnyName) {
  ASSERT_EQ(ReplaceWholeFile(folder.Get("a b#1?%20 ü"), "content"), 0);
  for (char const* const name : {"a%20b%231%3F%2520%20%C3%BC", "a b%231%3f%2520 ü"}) {
    receiver = {};
    QNURLRequest request(unistring::FromUTF8("file://" + folder.GetPath() + '/' + name), 10, true);
    EXPECT_EQ(QNURLConnection::SendSynchronousRequest(&request, &receiver, true), 0) << name;
    EXPECT_EQ(receiver.body, "content");
  }
}

TEST_F(QNURLTest, OptionsSayWhatIsSent) {
  UniversalPath const file = folder.Get("file");
  ASSERT_EQ(ReplaceWholeFile(file, "a b\r\n"), 0);
  struct {
    std::string options, verb, body;
  } const cases[] = {
      {"", "GET", ""},
      {"-X DELETE", "DELETE", ""},
      {"-d a=1 --data b=2", "POST", "a=1&b=2"},
      {"-d \"\"", "POST", ""},
      {"-d @" + file, "POST", "a b"},
      {"--data-binary @" + file, "POST", "a b\r\n"},
      {"--data-raw @" + file, "POST", "@" + file},
      {"--data-urlencode \"n=a b&c\" --data-urlencode \"a b\"", "POST", "n=a%20b%26c&a%20b"},
      {"--data-urlencode n@" + file, "POST", "n=a%20b%0D%0A"},
      {"--expect100-timeout 0.01 -T " + file, "PUT", "a b\r\n"},
      {"--unknown x -sS -d \"\\\"a\\\\ \\b\"", "POST", "\"a\\ \\b"},
      {"-d a -X", "POST", "a"},
      {"--QN-text-encoding ISO-8859-1 -d \xC3\xBC", "POST", "\xFC"},
      {"--QN-text-encoding ISO-8859-1 -d \"ü 19 € 😀\"", "POST", "\xFC 19 ? ?"},
      {"--QN-text-encoding Latin -d ü", "POST", "ü"},
  };
  for (auto const& [options, verb, body] : cases) {
    EXPECT_EQ(Fetch(options), 0) << options;
    EXPECT_EQ(last.verb, verb) << options;
    EXPECT_EQ(last.body, body) << options;
  }
  EXPECT_EQ(Fetch("-A me -H \"X-A: b c\" -u user:word --cookie c=d -e from;auto --range 2-3"), 0);
  for (auto const& [name, value] : {std::pair{"user-agent", "me"},
                                    {"x-a", "b c"},
                                    {"authorization", "Basic dXNlcjp3b3Jk"},
                                    {"cookie", "c=d"},
                                    {"referer", "from"},
                                    {"range", "bytes=2-3"}}) {
    EXPECT_EQ(last.headers[name], value);
  }
  EXPECT_EQ(Fetch("", "/a?x=1", true), 0);
  EXPECT_EQ(last.verb + last.target + last.body, "POST/ax=1");
}

TEST_F(QNURLTest, HalfACharacterLeavesTheOthers) {
  QNURLRequest request(unistring::FromASCII(server.GetUrl()), 10, true);
  request.SetCURLOptions(Text(u"-d a\xD800"));
  EXPECT_EQ(QNURLConnection::SendSynchronousRequest(&request, &receiver, true), 0);
  EXPECT_EQ(last.body, "a\uFFFD");
}

// A picture in base 64, say.
TEST_F(QNURLTest, FormsHaveLongValues) {
  std::string const text(9 << 20, '+');
  ASSERT_EQ(ReplaceWholeFile(folder.Get("file"), text), 0);
  EXPECT_EQ(Fetch("--data-urlencode n@" + folder.Get("file")), 0);
  EXPECT_EQ(last.body.size(), 2 + 3 * text.size());
}

TEST_F(QNURLTest, HostsHaveNamesInOtherScripts) {
  WebTransfer::TestWith({}, server.GetPort());
  for (auto const& [url, host] : {std::pair{u"http://bücher.example/ä", "xn--bcher-kva.example"},
                                  {u"http://a:пример@пример.рф:80?q", "xn--e1afmkfd.xn--p1ai"},
                                  {u"http://東京.jp", "xn--1lqs71d.jp"}}) {
    QNURLRequest request(unistring(url), 10, true);
    EXPECT_EQ(QNURLConnection::SendSynchronousRequest(&request, &receiver, true), 0);
    EXPECT_EQ(last.headers["host"], host);
  }
  WebTransfer::TestWith({});
}

TEST_F(QNURLTest, ValuesAddNoLines) {
  for (char const* const option : {"-H \"X-A: b", "-A \"b", "-b \"a=b", "-e \"b", "-r \"0-1", "-X \"GET"}) {
    EXPECT_EQ(Fetch(option + std::string("\r\nX-More: 1\"")), 0);
    EXPECT_FALSE(last.headers.contains("x-more")) << option;
  }
}

TEST_F(QNURLTest, FormsHaveFilesAndTexts) {
  UniversalPath const one = folder.Get("one.txt"), two = folder.Get("two");
  ASSERT_EQ(ReplaceWholeFile(one, "first"), 0);
  ASSERT_EQ(ReplaceWholeFile(two, "second"), 0);
  EXPECT_EQ(Fetch("-F text=hello;type=text/css --form-string same=hello;type=text/css -F in=<" + one +
                  " -F files=@" + one + ";filename=shown;type=a/b," + two.StdioPath()),
            0);
  for (char const* const part :
       {"name=\"text\"\r\nContent-Type: text/css\r\n\r\nhello\r\n",
        "name=\"same\"\r\n\r\nhello;type=text/css\r\n", "name=\"in\"\r\n", "\r\n\r\nfirst\r\n",
        "name=\"files\"\r\nContent-Type: multipart/mixed",
        "filename=\"shown\"\r\nContent-Type: a/b\r\n\r\nfirst\r\n", "filename=\"two\"\r\n"}) {
    EXPECT_NE(last.body.find(part), last.body.npos) << part << "\nis not in\n" << last.body;
  }
}

TEST_F(QNURLTest, RedirectionsEnd) {
  headers = "Location: /302\r\n";
  EXPECT_EQ(Fetch("-L --max-time 20", "/302"), kErrorTransferFailed);
}

// The server that it is led to has it, and its line ends before it can say so.
TEST_F(QNURLTest, WhatIsPostedComesOnce) {
  std::atomic<int> arrived = 0;
  WebServer breaking([&](WebRequest const& request) {
    if (request.target != "/a/") return WebReply{307, "", "Location: /a/\r\n"};
    ++arrived;
    ::shutdown(breaking.lastSocket, SHUT_RDWR);
    return WebReply{};
  });
  for (auto const& [scheme, options] : {std::pair{"http", "-L --fail -d order"},
                                        {"http", "-L --fail -F a=order"},
                                        {"http", "-L --fail -X PATCH"},
                                        {"httppost", "-L --fail"}}) {
    arrived = 0;
    QNURLRequest request(unistring::FromASCII(scheme + breaking.GetUrl().substr(4) + "/a?order"), 10, true);
    request.SetCURLOptions(std::string(options));
    EXPECT_EQ(QNURLConnection::SendSynchronousRequest(&request, &receiver, true), kErrorTransferFailed);
    EXPECT_EQ(arrived, 1) << scheme << options;
  }
}

TEST_F(QNURLTest, ASignInIsRemembered) {
  headers = "Location: /b\r\nSet-Cookie: session=1\r\n";
  EXPECT_EQ(Fetch("-L -b none", "/302"), 0);
  EXPECT_EQ(last.headers["cookie"], "session=1");
}

TEST_F(QNURLTest, SecretsStayWithTheirHost) {
  std::string const port = ':' + std::to_string(server.GetPort());
  for (auto const& [place, options, cookie] : {std::tuple{"/b", "-L", "a=1"},
                                               {"http://localhost", "-L", "a=1"},
                                               {"http://127.0.0.1", "-L", ""},
                                               {"http://127.0.0.1", "--location-trusted", "a=1"}}) {
    headers = "Location: " + std::string(place) + (*place == '/' ? "" : port + "/b") + "\r\n";
    EXPECT_EQ(Fetch(std::string("-b a=1 -H \"Api-Key: a=1\" -H \"ACCEPT: text/csv\" ") + options, "/302"), 0);
    EXPECT_EQ(last.target, "/b");
    EXPECT_EQ(last.headers["cookie"], cookie) << place << options;
    EXPECT_EQ(last.headers["api-key"], cookie) << place << options;
    EXPECT_EQ(last.headers["accept"], "text/csv") << place << options;
  }
}

// Whoever hears of success may delete the file.
TEST_F(QNURLTest, UploadsNeedTheirFile) {
  for (char const* const options : {"-T ", "-X PUT -S -T "}) {
    EXPECT_EQ(Fetch(options + folder.Get("missing")), kErrorTransferFailed) << options;
    EXPECT_EQ(receiver.end, "1631");
    EXPECT_EQ(last.verb, "") << options;
  }
  EXPECT_EQ(Fetch("-T \"\""), 0);
  EXPECT_EQ(last.verb, "GET");

  ASSERT_EQ(ReplaceWholeFile(folder.Get("file"), "content"), 0);
  QNURLRequest request(unistring::FromASCII(server.GetUrl()), 10, true);
  request.SetCURLOptions("--expect100-timeout 0.01 -T " + folder.Get("file"));
  for (bool const isFirst : {true, false}) {
    last = {};
    EXPECT_EQ(QNURLConnection::SendSynchronousRequest(&request, &receiver, true),
              isFirst ? 0 : kErrorTransferFailed);
    EXPECT_EQ(last.body, isFirst ? "content" : "");
    EXPECT_EQ(last.verb, isFirst ? "PUT" : "");
  }
}

TEST_F(QNURLTest, AFileThatIsCutEndsItsUpload) {
  struct Cutter : IQNURLConnectionDelegate {
    void ConnectionReceiveDataProgress(QNURLConnection*, double, double) override {
      std::filesystem::resize_file(file, 1);
    }
    std::string file;
  } cutter;
  cutter.file = folder.Get("file").StdioPath();
  ASSERT_EQ(ReplaceWholeFile(folder.Get("file"), std::string(9000000, 'a')), 0);
  QNURLRequest request(unistring::FromASCII(server.GetUrl()), 10, true);
  request.SetCURLOptions("--max-time 20 --expect100-timeout 0.01 -T " + cutter.file);
  EXPECT_EQ(QNURLConnection::SendSynchronousRequest(&request, &cutter, true), kErrorCancelled);
}

// A log, say.
TEST_F(QNURLTest, AFileThatGrowsIsSentAsItWas) {
  struct Writer : IQNURLConnectionDelegate {
    void ConnectionReceiveDataProgress(QNURLConnection*, double, double) override {
      std::filesystem::resize_file(file, std::filesystem::file_size(file) + 100000);
    }
    std::string file;
  } writer;
  writer.file = folder.Get("file").StdioPath();
  ASSERT_EQ(ReplaceWholeFile(folder.Get("file"), std::string(3000000, 'a')), 0);
  QNURLRequest request(unistring::FromASCII(server.GetUrl()), 10, true);
  request.SetCURLOptions("--max-time 5 --expect100-timeout 0.01 -T " + writer.file);
  EXPECT_EQ(QNURLConnection::SendSynchronousRequest(&request, &writer, true), 0);
  EXPECT_EQ(last.body.size(), 3000000u);
}

TEST_F(QNURLTest, EndsAreToldOnce) {
  struct {
    char const *path, *options;
    int error;
    char const* end;
  } const cases[] = {{"/a", "", 0, "finished"},       {"/empty", "", 10, "finished"},
                     {"/404", "", 0, "finished"},     {"/401", "", 1627, "1627"},
                     {"/401", "-S", 1627, "1627"},    {"/404", "--show-error", 1631, "1631"},
                     {"/404", "--fail", 1631, "1631"}};
  for (auto const& [path, options, error, end] : cases) {
    EXPECT_EQ(Fetch(options, path), error) << path << options;
    EXPECT_EQ(receiver.end, end) << path << options;
  }
  Error const shown = Fetch("-S", "/404");
  EXPECT_EQ(static_cast<ErrorString*>(ExtendedError::GetPtr(shown))->GetText(), u"Response code: 404");
  EXPECT_EQ(QNURLRequest(unistring(), 1, true).AddedExtendedErrorIfNeeded(ExtendedError(1631, 401)), 1627);
  QNURLRequest request(unistring::FromASCII(server.GetUrl()), 1, true);
  receiver.stops = true;
  EXPECT_EQ(QNURLConnection::SendSynchronousRequest(&request, &receiver, true), kErrorCancelled);
}

TEST_F(QNURLTest, WhoHasNoRoomHasNotCancelled) {
  struct Full : Receiver {
    void ConnectionDidReceiveData(QNURLConnection*, void*, std::size_t) override { throw std::bad_alloc(); }
  } full;
  QNURLRequest request(unistring::FromASCII(server.GetUrl()), 10, true);
  EXPECT_EQ(QNURLConnection::SendSynchronousRequest(&request, &full, true), kErrorOutOfMemory);
  EXPECT_EQ(full.end, "2");
}

TEST_F(QNURLTest, WritesHeadsCookiesAndTraces) {
  headers = "Set-Cookie: kept=1; Max-Age=1000\r\n";
  EXPECT_EQ(Fetch("-D " + folder.Get("head") + " -c " + folder.Get("jar").StdioPath() + " --trace-ascii " +
                  folder.Get("trace").StdioPath()),
            0);
  std::string head, jar, trace;
  EXPECT_EQ(ReadWholeFile(folder.Get("head"), head), 0);
  EXPECT_EQ(head, receiver.head);
  EXPECT_EQ(ReadWholeFile(folder.Get("jar"), jar), 0);
  EXPECT_NE(jar.find("kept\t1"), jar.npos);
  EXPECT_EQ(Fetch("--cookie " + folder.Get("jar")), 0);
  EXPECT_EQ(last.headers["cookie"], "kept=1");
  EXPECT_EQ(ReadWholeFile(folder.Get("trace"), trace), 0);
  EXPECT_NE(trace.find("=> Send header, "), trace.npos);
  EXPECT_NE(trace.find("\n0000: GET /a HTTP/1.1\n0011: Host: "), trace.npos);
  EXPECT_NE(trace.find("<= Recv data, 6 bytes (0x6)\n0000: GET /a\n"), trace.npos);
}

TEST_F(QNURLTest, GoesThroughTheSystemsProxies) {
  using Proxy = URLProxyResolver::Proxy;
  auto const resolve = [](char const* url) {
    std::vector<Proxy> const found = URLProxyResolver::ResolveToList(url);
    return found.empty() ? ""
                         : found[0].host + '|' + std::to_string(found[0].port) + '|' + found[0].user + '|' +
                               found[0].password;
  };
  ::setenv("https_proxy", "http://me:a%40b@[::1]:3128/", 1);
  ::setenv("all_proxy", "socks5h://other", 1);
  ::setenv("no_proxy", "direct.test, .inner.test", 1);
  EXPECT_EQ(resolve("https://a.test/x"), "[::1]|3128|me|a@b");
  EXPECT_EQ(resolve("ftp://a.test"), "socks5h://other|0||");
  for (char const* const url :
       {"https://direct.test:1/", "https://user@a.DIRECT.test", "http://inner.test", "file:///a"})
    EXPECT_EQ(resolve(url), "") << url;
  ProxyServer proxy;
  ::setenv("all_proxy", ("127.0.0.1:" + std::to_string(proxy.GetPort())).c_str(), 1);
  EXPECT_EQ(Fetch("--proxytunnel"), 0);
  EXPECT_EQ(proxy.tunnels, 1);
  EXPECT_EQ(Fetch("-x 127.0.0.1:1"), kErrorTransferFailed);  // the caller's own comes first
  EXPECT_EQ(proxy.tunnels, 1);
  for (char const* const name : {"https_proxy", "all_proxy", "no_proxy"}) ::unsetenv(name);
}

TEST(TextDataReceiverTest, FindsOutWhatATextIs) {
  struct {
    char16_t const* url;
    std::string head, body;
    int error;
    char16_t const* text;
  } const cases[] = {
      {u"http://h/a", "Content-Type: text/plain; charset=ISO-8859-1\r\n", "\xFC", 0, u"ü"},
      {u"http://h/a", "Content-Type: text/csv; charset=ISO-8859-1; header=present\r\n", "\xFC", 0, u"ü"},
      {u"http://h/a", "Content-Type: text/plain; charset=ISO-8859-1\r\n", "\x93\xFC 5 \x80\x81", 0,
       u"“ü 5 €\x81"},
      {u"http://h/a", "Content-Type: text/plain; charset=ISO-8859-9\r\n", "\x93\xF0 5 \x80\x81", 0,
       u"“ğ 5 €\x81"},
      {u"http://h/a", "Content-Type: text/plain; charset=gb2312\r\n",
       "\xD6\xEC\xE9\x46\xBB\xF9\xA1\xA4\x96\x7C", 0, u"朱镕基·東"},
      {u"http://h/a", "Content-Type: text/plain\r\n", "\xC3\xBC", 0, u"ü"},
      {u"http://h/a", "", "\xC3\xBC", 0, u"ü"},
      {u"http://h/a.html", "", "<meta charset=\"windows-1252\"><p>\x80", 0,
       u"<meta charset=\"windows-1252\"><p>€"},
      {u"http://h/a", "Content-Type: text/plain; charset=utf-8\r\n", {"\xFE\xFF\0a", 4}, 0, u"a"},
      {u"http://h/a.csv", "",
       "\xEF\xBB\xBF"
       "a;b",
       0, u"a;b"},
      {u"http://h/a.png", "", "text", 507, u""},
      {u"http://h/a.txt?b=1.png", "", "text", 0, u"text"},
      {u"http://h/a", "", {"\0\1\2", 3}, 507, u""},
      {u"http://h/a", "", "", 507, u""},
      {u"http://h/a.txt", "", "", 2, u""},
      {u"http://h/a.txt", "", "\xFF", 2, u""},
  };
  for (auto const& [url, head, body, error, expected] : cases) {
    TextDataReceiver receiver{unistring(url)};
    std::string line = head, data = body;
    receiver.ConnectionDidReceiveResponse(nullptr, line.data(), line.size());
    receiver.ConnectionDidReceiveData(nullptr, data.data(), data.size());
    Text text;
    EXPECT_EQ(receiver.GetText(text, false), error) << head << body;
    EXPECT_EQ(text.AsUnistring(), expected) << head << body;
  }
  TextDataReceiver forced(u"http://h/a.png");
  std::string data = "text";
  forced.ConnectionDidReceiveData(nullptr, data.data(), data.size());
  Text text;
  EXPECT_EQ(forced.GetText(text, true), 0);
}

#ifndef VELMAR_SANITIZED
TEST(TextDataReceiverTest, ATextWithoutMemoryEndsNobody) {
  TextDataReceiver receiver(u"http://h/a.txt");
  std::string data(1 << 20, 'a');
  receiver.ConnectionDidReceiveData(nullptr, data.data(), data.size());
  Text text;
  Error error;
  {
    NoMemory const none;
    error = receiver.GetText(text, false);
  }
  EXPECT_EQ(error, kErrorOutOfMemory);
}
#endif

TEST(TextDataReceiverTest, RedirectionsSpeakForThemselves) {
  TextDataReceiver receiver(u"http://h/a");
  for (std::string line : {"HTTP/1.1 302 Found\r\n", "Content-Type: text/html; charset=ISO-8859-1\r\n",
                           "HTTP/1.1 200 OK\r\n", "Content-Type: text/plain\r\n"})
    receiver.ConnectionDidReceiveResponse(nullptr, line.data(), line.size());
  std::string data = "\xC3\xBC";
  receiver.ConnectionDidReceiveData(nullptr, data.data(), data.size());
  Text text;
  EXPECT_EQ(receiver.GetText(text, false), 0);
  EXPECT_EQ(text.AsUnistring(), u"ü");
}

TEST(QNURLParserTest, TakesURLsApart) {
  struct {
    char16_t const *url, *parts;  // protocol, account, password, address, port, path, object
    char16_t const* again;
  } const cases[] = {
      {u"https://me:word@h.test:8443/a/b/c.txt?x=1", u"https|me|word|h.test|8443|a/b|c.txt?x=1", nullptr},
      {u" <url:http://me@h> ", u"http|me||h|||", u"http://me@h/"},
      {u"http://[::1]:8080/a", u"http|||[::1]|8080||a", nullptr},
      {u"http://[v6.::1]/a/b", u"http|||[::1]||a|b", u"http://[::1]/a/b"},
      {u"file:///a/b", u"file|||/a/b|||", u"file:///a/b/"},
      {u"h.test/x", u"|||||h.test|x", u""},
      {u"http:/h", u"|||||http:|h", u""},
  };
  for (auto const& [url, parts, again] : cases) {
    QNURLParser parser;
    EXPECT_EQ(parser.SetWithURLString(url), !again || *again);
    unistring all, part;
    parser.GetProtocol(part), all = part;
    all += u'|' + parser.GetAccount() + u'|' + parser.GetPassword();
    parser.GetAddress(part), all += u'|' + part;
    parser.GetPort(part), all += u'|' + part;
    parser.GetPath(part), all += u'|' + part;
    EXPECT_EQ(all + u'|' + parser.GetObjectName(), parts);
    part = u"";
    EXPECT_EQ(parser.GetURLString(part), !again || *again);
    EXPECT_EQ(part, again ? again : url);
  }
  unistring url = u"h.test", mail = u"mailto:a";
  QNURLParser::InsureProtocolExists(url);
  QNURLParser::InsureProtocolExists(mail);
  EXPECT_EQ(url + mail, u"http://h.testmailto:a");
  EXPECT_EQ(QNURLParser::URLCleaner(u"a%20b?c%20d", true), u"a b?c%20d");
}

}  // namespace

}  // namespace Velmar
