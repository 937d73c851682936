#pragma once

#include <cstdint>
#include <map>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "network/WebTransfer.h"

namespace Velmar {

// One bucket of an object store that speaks the S3 protocol, as far as the cloud's files need it. Requests are signed
// (signature version 4), and repeated when the store is busy or doesn't answer. For one thread at a time.
class ObjectStore {
public:
  struct Access {
    std::string region, bucket, keyId, secret, sessionToken;
    bool useHttps = true;
  };
  // Encrypts an object at the store, which forgets the key after each request. Both texts in base 64.
  struct CustomerKey {
    std::string key, md5;
  };
  struct Object {
    std::string key, etag;
    std::uint64_t size = 0;
    std::int64_t changed = 0;  // seconds since 1970
  };
  struct Page {
    std::vector<Object> objects;
    std::string next;  // empty on the last page
  };
  struct Range {
    std::uint64_t first, last;  // both belong to it
  };
  struct Failure {
    std::string name, message;  // as the store says it: "NoSuchKey", "ExpiredToken"
  };
  using Key = std::optional<CustomerKey>;
  using Receiver = std::function<bool(std::string_view)>;
  using Tags = std::map<std::string, std::string>;

  // Credentials last for less than long transfers. The function puts others in their place, or answers false.
  explicit ObjectStore(Access access, std::function<bool(Access&)> renew = {})
      : mAccess(std::move(access)), mRenew(std::move(renew)) {}
  void SetAccess(Access const& access) { mAccess = access; }
  static std::int64_t GetTime() noexcept;                          // that of stores, in seconds since 1970
  Failure const& GetFailure() const noexcept { return mFailure; }  // of the last request that failed

  Error Head(std::string const& key, Key const& secret, Object& object);
  // `version` is the etag that the object must still have, or empty.
  Error Get(std::string const& key, Range range, std::string const& version, Key const& secret,
            Receiver receive);
  Error Delete(std::string const& key);
  Error Copy(std::string const& from, std::string const& to, Key const& secret);
  // A page of those that begin with `prefix`: all, or only those without another "/" behind it.
  Error List(std::string const& prefix, bool whole, std::string const& next, Page& page);
  Error GetTags(std::string const& key, Tags& tags);
  Error SetTags(std::string const& key, Tags const& tags);  // in place of all that there are

  // An object in parts, each of 5 MiB or more except for the last. It is there once it is finished.
  struct Upload {
    std::string key, id;
    Key secret;
    std::vector<std::string> etags;  // of the parts that have arrived, in their order
  };
  Error Begin(std::string const& key, std::string const& type, Key const& secret, Upload& upload);
  Error Send(Upload& upload, std::string_view bytes);
  Error SendCopy(Upload& upload, std::string const& from, Range range, std::string const& version);
  Error Finish(Upload const& upload);

  // An address from which anybody may fetch the object for so long; with a secret, only who sends its headers.
  std::string Presign(std::string const& key, int seconds, Key const& secret);
  static Tags HeadersOf(Key const& secret, std::string const& prefix = "x-amz-");

private:
  struct Request {
    std::string verb, key;
    Tags query = {}, headers = {};
    std::string_view body = {};
    Receiver receive = {};
  };
  // A reply in XML has an element by which it is known, and is whole. All others but the bytes of objects are empty.
  Error Perform(Request const& request, std::string* reply = nullptr, char const* element = nullptr);
  Error Try(Request const& request, std::string& reply, char const* element);
  bool Attempt(Request const& request, Error& error, std::string& reply,
               char const* element);  // false to try again
  bool MayBeExpired(Request const& request) const;
  std::string GetHost() const;
  std::string Sign(std::string const& verb, std::string const& key, Tags const& query, Tags const& headers,
                   std::string const& time) const;
  std::string CopySource(std::string const& key) const;

  Access mAccess;
  std::function<bool(Access&)> mRenew;
  Failure mFailure;
  WebTransfer mWeb;
};

}  // namespace Velmar
