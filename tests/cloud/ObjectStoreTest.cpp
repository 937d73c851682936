#include "cloud/ObjectStore.h"

#include <gtest/gtest.h>

#include <ctime>

#include "../peers/TestStore.h"
#include "../support/MachineClock.h"

using namespace Velmar;

namespace {

constexpr std::uint64_t kPart = 5 << 20;  // the smallest that stores take

struct ObjectStoreTest : testing::Test {
  ObjectStoreTest() { WebTransfer::TestWith(authority.certificate, server.GetPort()); }
  ~ObjectStoreTest() override { WebTransfer::TestWith({}); }

  void Put(std::string const& key, std::string const& bytes, ObjectStore::Key const& secret = {}) {
    ObjectStore::Upload upload;
    ASSERT_EQ(store.Begin(key, "binary/octet-stream", secret, upload), 0);
    for (std::size_t at = 0; at == 0 || at < bytes.size(); at += kPart) {
      ASSERT_EQ(store.Send(upload, std::string_view(bytes).substr(at, kPart)), 0);
    }
    ASSERT_EQ(store.Finish(upload), 0);
  }
  std::string Get(std::string const& key, ObjectStore::Range range, ObjectStore::Key const& secret = {}) {
    std::string read;
    Error const error =
        store.Get(key, range, {}, secret, [&](std::string_view bytes) { return read += bytes, true; });
    return error == 0 ? read : store.GetFailure().name;
  }

  TestCertificate const authority{{.name = "Authority", .isAuthority = true}};
  TestCertificate const shown{{.name = "drive.s3.us-east-1.amazonaws.com", .issuer = &authority}};
  TestStore test{"id", "secret"};
  WebServer server{std::ref(test), shown};
  ObjectStore::Access access{
      .region = "us-east-1", .bucket = "drive", .keyId = "id", .secret = "secret", .sessionToken = "t"};
  ObjectStore store{access};
  ObjectStore::CustomerKey const secret{"a2V5", "bWQ1"};
  ObjectStore::Object object;
  std::string const name = "p/Containers/a b+\u00FC&%/x.bin", bytes = std::string(kPart, 'a') + "the end";
};

TEST_F(ObjectStoreTest, ObjectsComeInParts) {
  test.busy = 3;
  Put(name, bytes);
  ASSERT_EQ(store.Head(name, {}, object), 0);
  EXPECT_EQ(object.size, bytes.size());
  EXPECT_EQ(Get(name, {kPart - 1, kPart + 2}), "athe");
  EXPECT_EQ(store.Get(name, {0, 1}, "\"older\"", {}, [](std::string_view) { return true; }), 1631);
  EXPECT_EQ(store.GetFailure().name, "PreconditionFailed");
  EXPECT_EQ(store.Delete(name), 0);
  EXPECT_EQ(store.Head(name, {}, object), 1631);
  EXPECT_EQ(store.GetFailure().name, "NoSuchKey");
}

// Its reply may be lost. Asked again the store knows no such upload, as if it had never been one.
TEST_F(ObjectStoreTest, WhatIsThereHasArrived) {
  for (ObjectStore::Key const& key : {ObjectStore::Key(), ObjectStore::Key(secret)}) {
    test.lost = 1;
    Put(name, bytes, key);
    EXPECT_EQ(Get(name, {kPart - 1, kPart + 2}, key), "athe");
  }
  ObjectStore::Upload upload;
  ASSERT_EQ(store.Begin(name, "binary/octet-stream", secret, upload), 0);
  ASSERT_EQ(store.Send(upload, "another one"), 0);
  upload.id = "lost";
  EXPECT_EQ(store.Finish(upload), 1631);
  EXPECT_EQ(store.GetFailure().name, "NoSuchUpload");
}

TEST_F(ObjectStoreTest, CopiesStayInTheStore) {
  Put(name, bytes, secret);
  EXPECT_EQ(store.Copy(name, "copy", secret), 0);
  ObjectStore::Upload upload;
  ASSERT_EQ(store.Begin("parts", {}, secret, upload), 0);
  ObjectStore::Page page;
  ASSERT_EQ(store.List(name, true, {}, page), 0);
  EXPECT_EQ(store.SendCopy(upload, name, {0, kPart - 1}, "\"older\""), 1631);
  ASSERT_EQ(store.SendCopy(upload, name, {0, kPart - 1}, page.objects[0].etag), 0);
  ASSERT_EQ(store.SendCopy(upload, name, {kPart, bytes.size() - 1}, page.objects[0].etag), 0);
  ASSERT_EQ(store.Finish(upload), 0);
  for (char const* const key : {"copy", "parts"}) {
    EXPECT_EQ(Get(key, {0, bytes.size() - 1}, secret), bytes);
    EXPECT_EQ(Get(key, {0, 1}), "InvalidRequest");
  }
}

TEST_F(ObjectStoreTest, TagsAndNamesMayHoldAnything) {
  Put(name, "");
  EXPECT_EQ(store.SetTags(name, {{"a", "1 + 2"}, {"b", "<&>"}}), 0);
  ObjectStore::Tags tags;
  EXPECT_EQ(store.GetTags(name, tags), 0);
  EXPECT_EQ(tags, (ObjectStore::Tags{{"a", "1 + 2"}, {"b", "<&>"}}));
  EXPECT_EQ(store.SetTags(name, {}), 0);
  tags.clear();
  EXPECT_EQ(store.GetTags(name, tags), 0);
  EXPECT_TRUE(tags.empty());
}

TEST_F(ObjectStoreTest, ListingsHavePages) {
  test.pageSize = 2;
  for (std::string const key : {"p/1", "p/2", "p/3", "p/4", "p/5", "p/sub/<6>", "q"}) Put(key, "x");
  ObjectStore::Page page;
  int pages = 0;
  do {
    ASSERT_EQ(store.List("p/", true, page.next, page), 0);
  } while (++pages < 9 && !page.next.empty());
  EXPECT_EQ(pages, 3);
  ASSERT_EQ(page.objects.size(), 6u);
  EXPECT_EQ(page.objects[5].key, "p/sub/<6>");
  test.pageSize = 1000;
  page = {};
  ASSERT_EQ(store.List("p/", false, {}, page), 0);
  EXPECT_EQ(page.objects.size(), 5u);
}

TEST_F(ObjectStoreTest, AddressesWorkOnlyAsTheyWereSigned) {
  Put(name, "x", secret);
  std::string url = store.Presign(name, 3480, secret);
  auto const fetch = [&](bool withKey) {
    WebTransfer web;
    for (auto const& [header, value] : ObjectStore::HeadersOf(secret))
      if (withKey) web.AddHeader(header, value);
    return web.Perform("GET", url) == 0 ? web.GetBody() : std::to_string(web.GetStatus());
  };
  EXPECT_EQ(fetch(true), "x");
  EXPECT_EQ(fetch(false), "403");
  url.back() = url.back() == '0' ? '1' : '0';
  EXPECT_EQ(fetch(true), "403");
}

// Takes the test store's place for what is asked next.
struct OddStoreTest : ObjectStoreTest {
  OddStoreTest() { WebTransfer::TestWith(authority.certificate, odd.GetPort()); }
  static std::string Date(std::time_t time) {
    char line[64];
    std::strftime(line, sizeof line, "Date: %a, %d %b %Y %H:%M:%S GMT\r\n", std::gmtime(&time));
    return line;
  }
  std::function<WebReply(WebRequest const&)> answer;
  WebServer odd{[this](WebRequest const& request) { return answer(request); }, shown};
};

TEST_F(OddStoreTest, OnlyWholeRepliesCount) {
  ObjectStore::Page page;
  std::string reply = "<?xml?>" + std::string(500, ' ') + "<Error><Code>EntityTooSmall</Code></Error>";
  answer = [&](WebRequest const&) { return WebReply{200, reply}; };
  EXPECT_EQ(store.Finish({"a", "1", {}, {"etag"}}), 1631);
  EXPECT_EQ(store.GetFailure().name, "EntityTooSmall");
  EXPECT_EQ(store.Copy("a", "b", {}), 1631);
  for (char const* const text : {"<html>Sign in to this hotel</html>", "<ListBucketResult><Contents>"}) {
    reply = text;
    EXPECT_EQ(store.List("", true, {}, page), 1631);
  }
  reply = "more than was asked for";
  EXPECT_EQ(Get("a", {0, 3}), "");
}

// An empty object would take the place of somebody's file, and what is still there would count as deleted.
TEST_F(OddStoreTest, WhoIsSentElsewhereHasDoneNothing) {
  ObjectStore::Upload upload{"a", "1", {}, {}};
  for (int const status : {200, 302, 307}) {
    answer = [status](WebRequest const&) {
      return WebReply{status, "", "Location: https://hotel.test/\r\n"};
    };
    EXPECT_EQ(store.Head("a", {}, object), 1631);
    EXPECT_EQ(store.Send(upload, "bytes"), 1631);
  }
  EXPECT_EQ(store.Delete("a"), 1631);
  answer = [](WebRequest const&) { return WebReply{200, "<html>Sign in to this hotel</html>"}; };
  EXPECT_EQ(store.Delete("a"), 1631);
  EXPECT_EQ(store.SetTags("a", {{"b", "c"}}), 1631);
}

TEST_F(OddStoreTest, TheStoresTimeCounts) {
  std::time_t now = std::time(nullptr);
  answer = [&](WebRequest const& request) {
    std::tm time{};
    strptime(request.headers.at("x-amz-date").c_str(), "%Y%m%dT%H%M%SZ", &time);
    return WebReply{std::abs(timegm(&time) - now) < 900 ? 200 : 403, "", Date(now) + "ETag: \"1\"\r\n"};
  };
  // Also where somebody sets this machine's clock right, once the store has told that it was wrong: an address is only signed.
  MachineClock::isAhead = -3600;
  EXPECT_EQ(store.Head("a", {}, object), 0);
  MachineClock::isAhead = 0;
  std::string const address = store.Presign("a", 60, {});
  std::tm signedAt{};
  ASSERT_TRUE(strptime(address.c_str() + address.find("X-Amz-Date=") + 11, "%Y%m%dT%H%M%SZ", &signedAt));
  EXPECT_NEAR(static_cast<double>(timegm(&signedAt) - now), 0, 300);
  for (int const apart : {7200, -7200}) {
    now += apart;
    EXPECT_EQ(store.Head("a", {}, object), 0);
  }
}

TEST_F(ObjectStoreTest, KeysTravelOnlyEncrypted) {
  access.useHttps = false;
  EXPECT_NE(ObjectStore(access).Head(name, secret, object), 0);
  EXPECT_EQ(server.connections, 0);
}

}  // namespace
