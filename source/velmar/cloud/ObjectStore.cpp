#include "ObjectStore.h"

#include <openssl/evp.h>
#include <openssl/hmac.h>

#include <algorithm>
#include <atomic>
#include <chrono>
#include <ctime>
#include <limits>
#include <thread>

#include "support/Clock.h"
#include "support/DateTime.h"
#include "support/Digest.h"
#include "support/Encoding.h"

namespace Velmar {

namespace {

constexpr int kAttempts = 5;
constexpr std::string_view kUnsigned = "UNSIGNED-PAYLOAD";  // TLS protects what is sent

std::string Hex(std::string_view bytes) {
  std::string text;
  for (unsigned char const c : bytes) {
    text += "0123456789abcdef"[c >> 4];
    text += "0123456789abcdef"[c & 15];
  }
  return text;
}

std::string Sha256(std::string_view text) {
  unsigned char digest[32];
  EVP_Digest(text.data(), text.size(), digest, nullptr, EVP_sha256(), nullptr);
  return {reinterpret_cast<char*>(digest), sizeof digest};
}

std::string Hmac(std::string_view key, std::string_view text) {
  unsigned char digest[32];
  HMAC(EVP_sha256(), key.data(), static_cast<int>(key.size()),
       reinterpret_cast<unsigned char const*>(text.data()), text.size(), digest, nullptr);
  return {reinterpret_cast<char*>(digest), sizeof digest};
}

std::string Join(ObjectStore::Tags const& query) {  // in the order of names, as the signature wants it
  std::string text;
  for (auto const& [name, value] : query)
    text += (text.empty() ? "" : "&") + ConversionUtils::ConvertToURL(name) + '=' +
            ConversionUtils::ConvertToURL(value);
  return text;
}

// Stores refuse what is signed a quarter of an hour off their own time. By how much that is ahead of CurrentTime, which stays when somebody
// sets this machine's clock; until a store has told it, that clock counts.
constexpr std::int64_t kUnknown = std::numeric_limits<std::int64_t>::min();
std::atomic<std::int64_t> sAhead = kUnknown;

std::string Now() {  // 20260102T030405Z
  std::time_t const now = ObjectStore::GetTime();
  std::tm parts;
  char text[17];
  std::strftime(text, sizeof text, "%Y%m%dT%H%M%SZ", gmtime_r(&now, &parts));
  return text;
}

// The store's replies are flat enough to be read by looking for their elements.
std::string_view Element(std::string_view xml, std::string const& name, std::size_t& at) {
  std::size_t const found = xml.find('<' + name + '>', at);
  std::size_t const begin = found + name.size() + 2,
                    end = found == xml.npos ? found : xml.find("</" + name + '>', begin);
  at = end == xml.npos ? end : end + name.size() + 3;
  return end == xml.npos ? std::string_view() : xml.substr(begin, end - begin);
}

std::string Value(std::string_view xml, std::string const& name) {
  std::size_t at = 0;
  unistring text = unistring::FromUTF8(Element(xml, name, at));
  text.ConvertFromXMLEntities();
  return text.ToUTF8();
}

std::string ToXml(std::string_view text) {
  std::string out;
  for (char const c : text) {
    switch (c) {
      case '&':
        out += "&amp;";
        break;
      case '<':
        out += "&lt;";
        break;
      case '>':
        out += "&gt;";
        break;
      default:
        out += c;
    }
  }
  return out;
}

std::string ToText(ObjectStore::Range range) {
  return "bytes=" + std::to_string(range.first) + '-' + std::to_string(range.last);
}

// "Thu, 24 Dec 2026 01:02:03 GMT" in headers, "2026-12-24T01:02:03.000Z" in listings.
std::int64_t ToSeconds(std::string const& date) {
  std::tm parts{};
  return strptime(date.c_str(), "%Y-%m-%dT%H:%M:%S", &parts) ? timegm(&parts)
                                                             : curl_getdate(date.c_str(), nullptr);
}

// That of an object in parts: a digest of theirs, and how many there are. Empty when theirs are none.
std::string JoinTags(std::vector<std::string> const& parts) {
  CRCContext digest;
  for (std::string const& tag : parts) {
    CRC part;
    if (tag.size() < 2 || !part.SetFromBase16String(unistring::FromASCII(tag.substr(1, tag.size() - 2))))
      return {};
    digest.Update(part.GetBytes(), CRC::kSize);
  }
  CRC const all = digest.Get();
  return '"' + Hex({reinterpret_cast<char const*>(all.GetBytes()), CRC::kSize}) + '-' +
         std::to_string(parts.size()) + '"';
}

bool IsWhole(std::string_view xml, std::string const& element) {
  return xml.find("</" + element + '>') != xml.npos || xml.find('<' + element + "/>") != xml.npos;
}

// Whether the store's time is another than the one that requests were signed with.
bool SetClock(std::string const& date) {
  constexpr std::int64_t kMostApart = 300;
  std::int64_t const now = ToSeconds(date);
  if (now <= 0 || std::abs(now - ObjectStore::GetTime()) < kMostApart) return false;
  sAhead = now - CurrentTime();
  return true;
}

}  // namespace

std::int64_t ObjectStore::GetTime() noexcept {
  std::int64_t const ahead = sAhead;
  return ahead != kUnknown ? CurrentTime() + ahead
                           : static_cast<std::int64_t>(DateTime::NowAsMicroSecSinceEpoch() / 1'000'000);
}

std::string ObjectStore::GetHost() const {
  return mAccess.bucket + ".s3." + mAccess.region + ".amazonaws.com";
}

ObjectStore::Tags ObjectStore::HeadersOf(Key const& secret, std::string const& prefix) {
  if (!secret) return {};
  std::string const name = prefix + "server-side-encryption-customer-";
  return {{name + "algorithm", "AES256"}, {name + "key", secret->key}, {name + "key-md5", secret->md5}};
}

std::string ObjectStore::CopySource(std::string const& key) const {
  return '/' + mAccess.bucket + '/' + ConversionUtils::ConvertToURL(key, "/");
}

// The signature as a header has it: credential, names of the signed headers, and the digest over all of it.
std::string ObjectStore::Sign(std::string const& verb, std::string const& key, Tags const& query,
                              Tags const& headers, std::string const& time) const {
  std::string lines, names;
  for (auto const& [name, value] : headers) {
    lines += name + ':' + value + '\n';
    names += (names.empty() ? "" : ";") + name;
  }
  std::string const day = time.substr(0, 8), scope = day + '/' + mAccess.region + "/s3/aws4_request";
  std::string const asked = verb + "\n/" + ConversionUtils::ConvertToURL(key, "/") + '\n' + Join(query) +
                            '\n' + lines + '\n' + names + '\n' + std::string(kUnsigned);
  std::string const text = "AWS4-HMAC-SHA256\n" + time + '\n' + scope + '\n' + Hex(Sha256(asked));
  std::string signing = "AWS4" + mAccess.secret;
  for (std::string const& step : {day, mAccess.region, std::string("s3"), std::string("aws4_request")})
    signing = Hmac(signing, step);
  return Hex(Hmac(signing, text));
}

std::string ObjectStore::Presign(std::string const& key, int seconds, Key const& secret) {
  std::string const time = Now();
  Tags headers{{"host", GetHost()}};
  headers.merge(HeadersOf(secret));
  std::string names;
  for (auto const& [name, value] : headers) names += (names.empty() ? "" : ";") + name;
  Tags query{{"X-Amz-Algorithm", "AWS4-HMAC-SHA256"},
             {"X-Amz-Credential",
              mAccess.keyId + '/' + time.substr(0, 8) + '/' + mAccess.region + "/s3/aws4_request"},
             {"X-Amz-Date", time},
             {"X-Amz-Expires", std::to_string(seconds)},
             {"X-Amz-SignedHeaders", names}};
  if (!mAccess.sessionToken.empty()) query["X-Amz-Security-Token"] = mAccess.sessionToken;
  std::string const signature = Sign("GET", key, query, headers, time);
  return (mAccess.useHttps ? "https://" : "http://") + GetHost() + '/' +
         ConversionUtils::ConvertToURL(key, "/") + '?' + Join(query) + "&X-Amz-Signature=" + signature;
}

Error ObjectStore::Perform(Request const& request, std::string* reply, char const* element) {
  std::string body;
  // Over plain HTTP a customer's key would travel in the clear.
  bool const hasSecret = std::any_of(request.headers.begin(), request.headers.end(),
                                     [](auto const& h) { return h.first.ends_with("customer-key"); });
  if (hasSecret && !mAccess.useHttps) return Error(-1);
  Error error = Try(request, body, element);
  if (error != 0 && MayBeExpired(request) && mRenew && mRenew(mAccess)) error = Try(request, body, element);
  if (reply) *reply = std::move(body);
  return error;
}

Error ObjectStore::Try(Request const& request, std::string& reply, char const* element) {
  Error error;
  for (int attempt = 0; !Attempt(request, error, reply, element) && attempt + 1 < kAttempts; ++attempt) {
    std::this_thread::sleep_for(std::chrono::milliseconds(25 << attempt));
  }
  return error;
}

// The reply to a HEAD has no words for it.
bool ObjectStore::MayBeExpired(Request const& request) const {
  return mFailure.name == "ExpiredToken" || (request.verb == "HEAD" && mWeb.GetStatus() == 400);
}

bool ObjectStore::Attempt(Request const& request, Error& error, std::string& reply, char const* element) {
  std::string const time = Now();
  Tags headers{{"host", GetHost()}, {"x-amz-content-sha256", std::string(kUnsigned)}, {"x-amz-date", time}};
  if (!mAccess.sessionToken.empty()) headers["x-amz-security-token"] = mAccess.sessionToken;
  for (auto const& [name, value] : request.headers) headers[name] = value;
  std::string names;
  for (auto const& [name, value] : headers) {
    names += (names.empty() ? "" : ";") + name;
    mWeb.AddHeader(name, value);
  }
  mWeb.AddHeader("Authorization",
                 "AWS4-HMAC-SHA256 Credential=" + mAccess.keyId + '/' + time.substr(0, 8) + '/' +
                     mAccess.region + "/s3/aws4_request, SignedHeaders=" + names +
                     ", Signature=" + Sign(request.verb, request.key, request.query, headers, time));
  mWeb.Set(CURLOPT_CONNECTTIMEOUT, 30L);
  mWeb.Set(CURLOPT_LOW_SPEED_LIMIT, 1L);
  // Copies and the end of an upload keep the store busy for minutes before it answers.
  mWeb.Set(CURLOPT_LOW_SPEED_TIME, element && request.verb != "GET" ? 600L : 60L);
  if (request.verb == "PUT" || request.verb == "POST") mWeb.SetBody(request.body);
  std::string refusal;
  bool hasBegun = false;
  if (request.receive) {
    mWeb.SetReceiver([&](std::string_view bytes) {
      if (mWeb.GetStatus() >= 300)
        return refusal.size() + bytes.size() <= WebTransfer::kLongestReply && !refusal.append(bytes).empty();
      hasBegun = true;
      return request.receive(bytes);
    });
  }
  std::string const query = Join(request.query);
  error = mWeb.Perform(request.verb, (mAccess.useHttps ? "https://" : "http://") + GetHost() + '/' +
                                         ConversionUtils::ConvertToURL(request.key, "/") +
                                         (query.empty() ? "" : '?' + query));
  reply = request.receive ? refusal : mWeb.GetBody();
  long const status = mWeb.GetStatus();
  // Some requests begin with 200 long before they fail, and a reply may be another's or lack its end. Who is sent elsewhere
  // has done nothing yet.
  if (error == 0 && status < 300 && (element ? IsWhole(reply, element) : reply.empty())) return true;
  if (error == 0) error = Error(1631);
  mFailure = {Value(reply, "Code"), Value(reply, "Message")};
  if (status == 403 && SetClock(mWeb.GetHeader("Date"))) return false;
  return hasBegun || (status >= 300 && status < 500 && status != 429 && mFailure.name != "InternalError" &&
                      mFailure.name != "SlowDown");
}

Error ObjectStore::Head(std::string const& key, Key const& secret, Object& object) {
  Error const error = Perform({"HEAD", key, {}, HeadersOf(secret)});
  if (error != 0) {
    if (mWeb.GetStatus() == 404) mFailure.name = "NoSuchKey";  // a HEAD has no body that could say it
    return error;
  }
  std::string const size = mWeb.GetHeader("Content-Length"), etag = mWeb.GetHeader("ETag");
  if (size.empty() || etag.empty()) return Error(1631);  // no object's, or it would look like an empty one
  object = {key, etag, std::strtoull(size.c_str(), nullptr, 10), ToSeconds(mWeb.GetHeader("Last-Modified"))};
  return error;
}

Error ObjectStore::Get(std::string const& key, Range range, std::string const& version, Key const& secret,
                       Receiver receive) {
  Tags headers = HeadersOf(secret);
  headers["range"] = ToText(range);
  if (!version.empty()) headers["if-match"] = version;
  std::uint64_t left = range.last + 1 - range.first;
  return Perform({"GET", key, {}, headers, {}, [&](std::string_view bytes) {
                    if (bytes.size() > left) return false;  // more than was asked for
                    left -= bytes.size();
                    return receive(bytes);
                  }});
}

Error ObjectStore::Delete(std::string const& key) { return Perform({"DELETE", key}); }

Error ObjectStore::Copy(std::string const& from, std::string const& to, Key const& secret) {
  Tags headers = HeadersOf(secret);
  headers.merge(HeadersOf(secret, "x-amz-copy-source-"));
  headers["x-amz-copy-source"] = CopySource(from);
  return Perform({"PUT", to, {}, headers}, nullptr, "CopyObjectResult");
}

Error ObjectStore::List(std::string const& prefix, bool whole, std::string const& next, Page& page) {
  Tags query{{"list-type", "2"}, {"prefix", prefix}};
  if (!whole) query["delimiter"] = "/";
  if (!next.empty()) query["continuation-token"] = next;
  std::string xml;
  Error const error = Perform({"GET", "", query}, &xml, "ListBucketResult");
  if (error != 0) return error;
  for (std::size_t at = 0;;) {
    std::string_view const entry = Element(xml, "Contents", at);
    if (at == xml.npos) break;
    page.objects.push_back({Value(entry, "Key"), Value(entry, "ETag"),
                            std::strtoull(Value(entry, "Size").c_str(), nullptr, 10),
                            ToSeconds(Value(entry, "LastModified"))});
  }
  page.next = Value(xml, "NextContinuationToken");
  return error;
}

Error ObjectStore::GetTags(std::string const& key, Tags& tags) {
  std::string xml;
  Error const error = Perform({"GET", key, {{"tagging", ""}}}, &xml, "Tagging");
  for (std::size_t at = 0; error == 0;) {
    std::string_view const tag = Element(xml, "Tag", at);
    if (at == xml.npos) break;
    tags[Value(tag, "Key")] = Value(tag, "Value");
  }
  return error;
}

Error ObjectStore::SetTags(std::string const& key, Tags const& tags) {
  if (tags.empty()) return Perform({"DELETE", key, {{"tagging", ""}}});
  std::string xml = "<Tagging><TagSet>";
  for (auto const& [name, value] : tags)
    xml += "<Tag><Key>" + ToXml(name) + "</Key><Value>" + ToXml(value) + "</Value></Tag>";
  xml += "</TagSet></Tagging>";
  return Perform({"PUT", key, {{"tagging", ""}}, {{"content-type", "application/xml"}}, xml});
}

Error ObjectStore::Begin(std::string const& key, std::string const& type, Key const& secret, Upload& upload) {
  Tags headers = HeadersOf(secret);
  if (!type.empty()) headers["content-type"] = type;
  std::string xml;
  Error const error =
      Perform({"POST", key, {{"uploads", ""}}, headers}, &xml, "InitiateMultipartUploadResult");
  upload = {key, Value(xml, "UploadId"), secret, {}};
  return error == 0 && upload.id.empty() ? Error(1631) : error;
}

Error ObjectStore::Send(Upload& upload, std::string_view bytes) {
  Error const error =
      Perform({"PUT",
               upload.key,
               {{"partNumber", std::to_string(upload.etags.size() + 1)}, {"uploadId", upload.id}},
               HeadersOf(upload.secret),
               bytes});
  std::string const etag = mWeb.GetHeader("ETag");
  if (error == 0 && etag.empty()) return Error(1631);  // whoever answered has kept nothing
  if (error == 0) upload.etags.push_back(etag);
  return error;
}

Error ObjectStore::SendCopy(Upload& upload, std::string const& from, Range range,
                            std::string const& version) {
  Tags headers = HeadersOf(upload.secret);
  headers.merge(HeadersOf(upload.secret, "x-amz-copy-source-"));
  headers["x-amz-copy-source"] = CopySource(from);
  headers["x-amz-copy-source-range"] = ToText(range);
  if (!version.empty()) headers["x-amz-copy-source-if-match"] = version;
  std::string xml;
  Error const error =
      Perform({"PUT",
               upload.key,
               {{"partNumber", std::to_string(upload.etags.size() + 1)}, {"uploadId", upload.id}},
               headers},
              &xml, "CopyPartResult");
  if (error == 0) upload.etags.push_back(Value(xml, "ETag"));
  return error;
}

// When a reply is lost, the next attempt finds no upload any more, but the object.
Error ObjectStore::Finish(Upload const& upload) {
  std::string xml = "<CompleteMultipartUpload>";
  for (std::size_t i = 0; i < upload.etags.size(); ++i) {
    xml += "<Part><PartNumber>" + std::to_string(i + 1) + "</PartNumber><ETag>" + ToXml(upload.etags[i]) +
           "</ETag></Part>";
  }
  xml += "</CompleteMultipartUpload>";
  Error const error =
      Perform({"POST", upload.key, {{"uploadId", upload.id}}, {{"content-type", "application/xml"}}, xml},
              nullptr, "CompleteMultipartUploadResult");
  if (error == 0 || mFailure.name != "NoSuchUpload") return error;
  Failure failure = mFailure;
  Object stored;
  if (Head(upload.key, upload.secret, stored) == 0 && stored.etag == JoinTags(upload.etags)) return 0;
  mFailure = std::move(failure);
  return error;
}

}  // namespace Velmar
