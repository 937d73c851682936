#pragma once

#include <map>
#include <mutex>
#include <string>

#include "WebPeers.h"

// An object store in the test's own memory, which refuses what a real one refuses: wrong signatures, parts in the midst
// that are under 5 MiB, and encrypted objects without their key. Hand it to a WebServer as its handler.
class TestStore {
public:
  TestStore(std::string keyId, std::string secret) : mKeyId(std::move(keyId)), mSecret(std::move(secret)) {}
  WebReply operator()(WebRequest const& request);

  std::size_t pageSize = 1000;
  int busy = 0;  // so many requests are answered with 503 first
  int lost = 0;  // so many uploads are finished without a reply that says so

private:
  struct Object {
    std::string bytes, type, secret;  // the digest of the customer's key
    std::map<std::string, std::string> tags;
    std::string version;
  };
  struct Upload {
    Object object;
    std::map<int, std::string> parts;
  };
  struct Query;
  bool IsSigned(WebRequest const& request, Query const& query) const;
  WebReply Answer(WebRequest const& request, Query& query);
  WebReply List(Query& query) const;
  Object const* FindSource(WebRequest const& request, std::string& bytes) const;

  std::string mKeyId, mSecret;
  std::mutex mMutex;
  std::map<std::string, Object> mObjects;
  std::map<std::string, Upload> mUploads;
  int mBegun = 0;  // uploads, whose numbers are their ids
};
