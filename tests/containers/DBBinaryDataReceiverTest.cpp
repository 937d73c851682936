#include "DBBinaryDataReceiver.h"

#include <gtest/gtest.h>

#include "../peers/WebPeers.h"
#include "../support/FileFaults.h"
#include "DBBinaryData.h"

namespace Velmar {

TEST(DBBinaryDataReceiver, TellsTypeAndNameOfWhatComes) {
  struct {
    char const* url;
    char const* head;  // without the ends of its lines, which are "|"
    QuadChar type;
    char16_t const* name;
  } const cases[] = {
      {"http://h/a/photo.JPG", "", QuadChar::kType_JPEG, u"photo.JPG"},
      {"http://h/a/?x=1", "Content-Type: image/png|", QuadChar::kType_PNG, u"http://h/a/"},
      {"http://h/a/b/", "Content-Type: text/html|", QuadChar::kType_FILE, u"b"},
      {"http://h/a.psd?q", "", QuadChar::kType_FILE, u"a.psd"},
      {"http://h/a.pdf", "", QuadChar::kType_PDF, u"a.pdf"},
      {"http://h/mail@b.mp3", "", QuadChar::kType_MP3, u"b.mp3"},
      {"http://h/mail@", "", QuadChar::kType_FILE, u""},
      {"http://h/a", "Content-Disposition: attachment; filename=\"My Photo.PNG\"|", QuadChar::kType_FILE,
       u"my photo.png"},
      {"http://h/a", "Content-Disposition: inline; filename= 'a\\'/b'; x|", QuadChar::kType_FILE, u"a\\'_b"},
      {"http://h/a", "Content-Disposition: attachment; filename=\"b|", QuadChar::kType_FILE, u"a"},
      {"http://h/a", "Content-Disposition: attachment|", QuadChar::kType_FILE, u"a"},
      {"file:/a/b.txt", "Content-Disposition: attachment; filename=c|", QuadChar::kType_FILE, u"b.txt"},
  };
  for (auto const& c : cases) {
    SCOPED_TRACE(std::string(c.url) + " " + c.head);
    DBBinaryData value;
    DBBinaryDataReceiver receiver(unistring::FromASCII(c.url), &value);
    std::string head(c.head);
    if (!head.empty()) head.replace(head.size() - 1, 1, "\r\n");
    receiver.ConnectionDidReceiveResponse(nullptr, head.data(), head.size());
    char bytes[] = "abc";
    receiver.ConnectionDidReceiveData(nullptr, bytes, 2);
    receiver.ConnectionDidReceiveData(nullptr, bytes + 2, 1);
    receiver.ConnectionDidFinishLoading(nullptr);
    ASSERT_EQ(value.GetCount(), 1);
    EXPECT_EQ(value.GetType(0), c.type);
    EXPECT_EQ(value.GetSize(0), 3u);
    EXPECT_EQ(receiver.GetSuggestedFileName(), c.name);
  }
}

TEST(DBBinaryDataReceiver, WhatHasComeLastCounts) {
  DBBinaryData value;
  for (char const* const name : {"a.unknown", "a.tif", "a.png", "b.png", "a.pdf", "b.unknown"}) {
    DBBinaryDataReceiver receiver(unistring::FromASCII(std::string("http://h/") + name), &value);
    std::string data = name;
    receiver.ConnectionDidReceiveData(nullptr, data.data(), data.size());
    receiver.ConnectionDidFinishLoading(nullptr);
    ByteBuffer content;
    EXPECT_EQ(value.GetContent(content), 0);
    EXPECT_EQ(content, ByteBuffer(data.data(), data.size())) << name;
  }
}

TEST(DBBinaryDataReceiver, TakesWhatAServerSends) {
  std::string const body(3000000, 'x');
  WebServer server([&](WebRequest const& request) {
    return WebReply{200, request.target == "/empty" ? std::string() : body, "Content-Type: image/tiff\r\n"};
  });
  struct Provider : IDBBinaryDataReceiverDataProvider {
    void ProvideBinaryData(DBBinaryData*& to) override { to = value; }
    DBBinaryData* value = nullptr;
  } provider;
  auto const fetch = [&](char const* path) {
    unistring const url = unistring::FromASCII(server.GetUrl() + path);
    QNURLRequest request(url, 60, true);
    DBBinaryDataReceiver receiver(url, &provider);
    return QNURLConnection::SendSynchronousRequest(&request, &receiver, true);
  };
  EXPECT_EQ(fetch("/a"), kErrorCancelled);  // nobody wants it
  DBBinaryData value;
  provider.value = &value;
  ASSERT_EQ(fetch("/a"), 0);
  ASSERT_EQ(value.GetIndex(QuadChar::kType_TIFF), 0);
  EXPECT_EQ(value.GetSize(0), body.size());
  EXPECT_EQ(fetch("/a"), 0);  // once more, beside the first
  value.RemoveAll();
  {
    FileFaults faults;
    faults.Fail(FileFaults::kWrite, 3, ENOSPC);  // of its end
    EXPECT_EQ(fetch("/a"), kErrorOutOfMemory);
  }
  value.RemoveAll();
  EXPECT_EQ(fetch("/empty"), kErrorMissing);
  EXPECT_EQ(value.GetCount(), 1);
  EXPECT_EQ(value.GetSize(0), 0u);
}

}  // namespace Velmar
