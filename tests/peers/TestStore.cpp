#include "TestStore.h"

#include <openssl/evp.h>
#include <openssl/hmac.h>

namespace {

std::string const kSecretHeader = "x-amz-server-side-encryption-customer-key-md5";
std::string const kSourceSecretHeader = "x-amz-copy-source-server-side-encryption-customer-key-md5";

std::string Hmac(std::string const& key, std::string const& text) {
  unsigned char digest[32];
  HMAC(EVP_sha256(), key.data(), static_cast<int>(key.size()),
       reinterpret_cast<unsigned char const*>(text.data()), text.size(), digest, nullptr);
  return {reinterpret_cast<char*>(digest), sizeof digest};
}

std::string Hex(std::string const& bytes) {
  std::string out;
  for (unsigned char const c : bytes) out += "0123456789abcdef"[c >> 4], out += "0123456789abcdef"[c & 15];
  return out;
}

std::string Digest(std::string const& text, EVP_MD const* kind) {
  unsigned char digest[32];
  unsigned size;
  EVP_Digest(text.data(), text.size(), digest, &size, kind, nullptr);
  return {reinterpret_cast<char*>(digest), size};
}

std::string Version(std::string const& bytes) { return '"' + Hex(Digest(bytes, EVP_md5())) + '"'; }

std::string Decode(std::string const& text) {
  std::string out;
  for (std::size_t i = 0; i < text.size(); ++i) {
    out += text[i] == '%' ? static_cast<char>(std::stoi(text.substr(i + 1, 2), nullptr, 16)) : text[i];
    if (text[i] == '%') i += 2;
  }
  return out;
}

std::string Between(std::string const& text, std::string const& before, std::string const& after) {
  std::size_t const at = text.find(before), begin = at + before.size();
  return at == text.npos ? std::string() : text.substr(begin, text.find(after, begin) - begin);
}

std::string Header(WebRequest const& request, std::string const& name) {
  auto const found = request.headers.find(name);
  return found == request.headers.end() ? std::string() : found->second;
}

WebReply Refuse(int status, std::string const& code) {
  return {status, "<Error><Code>" + code + "</Code><Message>No</Message></Error>"};
}

std::string Escape(std::string const& text) {
  std::string out;
  for (char const c : text)
    out += c == '&' ? "&amp;" : c == '<' ? "&lt;" : c == '>' ? "&gt;" : std::string(1, c);
  return out;
}

std::string Cut(std::string const& bytes, std::string const& range) {
  if (range.empty()) return bytes;
  std::size_t const first = std::stoull(range.substr(6)),
                    last = std::stoull(range.substr(range.find('-') + 1));
  return bytes.substr(first, last + 1 - first);
}

}  // namespace

struct TestStore::Query {
  std::string key, text;                      // the text as it came
  std::map<std::string, std::string> values;  // decoded
  explicit Query(std::string const& target) {
    std::size_t const mark = std::min(target.size(), target.find('?'));
    key = Decode(target.substr(1, mark - 1));
    text = target.substr(std::min(target.size(), mark + 1));
    for (std::size_t at = 0; at < text.size();) {
      std::size_t const end = std::min(text.size(), text.find('&', at)),
                        is = std::min(end, text.find('=', at));
      values[text.substr(at, is - at)] =
          Decode(text.substr(std::min(end, is + 1), end - std::min(end, is + 1)));
      at = end + 1;
    }
  }
  bool Has(char const* name) const { return values.contains(name); }
};

bool TestStore::IsSigned(WebRequest const& request, Query const& query) const {
  bool const isPresigned = query.Has("X-Amz-Signature");
  std::string const header = Header(request, "authorization");
  auto const value = [&](char const* name) { return query.values.at(name); };
  std::string const credential =
      isPresigned ? value("X-Amz-Credential") : Between(header, "Credential=", ",");
  std::string const names =
      isPresigned ? value("X-Amz-SignedHeaders") : Between(header, "SignedHeaders=", ",");
  std::string const signature = isPresigned ? value("X-Amz-Signature") : Between(header, "Signature=", "\r");
  std::string const time = isPresigned ? value("X-Amz-Date") : Header(request, "x-amz-date");
  if (!credential.starts_with(mKeyId + '/')) return false;
  std::string lines, key = "AWS4" + mSecret, text = query.text.substr(0, query.text.find("&X-Amz-Signature"));
  for (std::size_t at = 0, end; at <= names.size(); at = end + 1) {
    end = std::min(names.size(), names.find(';', at));
    lines += names.substr(at, end - at) + ':' + Header(request, names.substr(at, end - at)) + '\n';
  }
  std::string const scope = credential.substr(credential.find('/') + 1);
  for (std::size_t at = 0, end; at <= scope.size(); at = end + 1) {
    end = std::min(scope.size(), scope.find('/', at));
    key = Hmac(key, scope.substr(at, end - at));
  }
  std::string const asked = request.verb + '\n' + request.target.substr(0, request.target.find('?')) + '\n' +
                            text + '\n' + lines + '\n' + names + "\nUNSIGNED-PAYLOAD";
  return Hex(Hmac(key, "AWS4-HMAC-SHA256\n" + time + '\n' + scope + '\n' +
                           Hex(Digest(asked, EVP_sha256())))) == signature;
}

WebReply TestStore::operator()(WebRequest const& request) {
  std::lock_guard const lock(mMutex);
  if (busy > 0) return --busy, Refuse(503, "SlowDown");
  Query query(request.target);
  return IsSigned(request, query) ? Answer(request, query) : Refuse(403, "SignatureDoesNotMatch");
}

TestStore::Object const* TestStore::FindSource(WebRequest const& request, std::string& bytes) const {
  std::string source = Decode(Header(request, "x-amz-copy-source"));
  if (source.starts_with('/')) source.erase(0, 1);
  auto const found = mObjects.find(source.substr(source.find('/') + 1));
  if (found == mObjects.end() || found->second.secret != Header(request, kSourceSecretHeader)) return nullptr;
  std::string const version = Header(request, "x-amz-copy-source-if-match");
  if (!version.empty() && version != found->second.version) return nullptr;
  bytes = Cut(found->second.bytes, Header(request, "x-amz-copy-source-range"));
  return &found->second;
}

WebReply TestStore::Answer(WebRequest const& request, Query& query) {
  std::string const& verb = request.verb;
  std::string const secret = Header(request, kSecretHeader);
  if (verb == "POST" && query.Has("uploads")) {
    std::string const id = std::to_string(++mBegun);
    mUploads[id].object = {{}, Header(request, "content-type"), secret, {}, {}};
    return {200,
            "<InitiateMultipartUploadResult><UploadId>" + id + "</UploadId></InitiateMultipartUploadResult>"};
  }
  if (query.Has("uploadId")) {
    auto const found = mUploads.find(query.values["uploadId"]);
    if (found == mUploads.end()) return Refuse(404, "NoSuchUpload");
    Upload& upload = found->second;
    if (verb == "PUT") {
      if (upload.object.secret != secret) return Refuse(400, "InvalidRequest");
      std::string bytes = request.body;
      bool const isCopy = request.headers.contains("x-amz-copy-source");
      if (isCopy && !FindSource(request, bytes)) return Refuse(404, "NoSuchKey");
      upload.parts[std::stoi(query.values["partNumber"])] = bytes;
      return {200, isCopy ? "<CopyPartResult><ETag>" + Version(bytes) + "</ETag></CopyPartResult>" : "",
              "ETag: " + Version(bytes) + "\r\n"};
    }
    std::string digests;
    for (auto const& [number, bytes] : upload.parts) {
      if (bytes.size() < 5 << 20 && number != upload.parts.rbegin()->first)
        return Refuse(400, "EntityTooSmall");
      if (request.body.find(Version(bytes)) == request.body.npos) return Refuse(400, "InvalidPart");
      upload.object.bytes += bytes;
      digests += Digest(bytes, EVP_md5());
    }
    upload.object.version =
        '"' + Hex(Digest(digests, EVP_md5())) + '-' + std::to_string(upload.parts.size()) + '"';
    mObjects[query.key] = std::move(upload.object);
    mUploads.erase(found);
    if (lost > 0) return --lost, Refuse(500, "InternalError");
    return {200, "<CompleteMultipartUploadResult/>"};
  }
  if (query.key.empty()) return List(query);
  if (verb == "PUT" && !query.Has("tagging")) {
    std::string bytes;
    Object const* const source = FindSource(request, bytes);
    if (!source) return Refuse(404, "NoSuchKey");
    Object copy = *source;
    copy.secret = secret;
    copy.version = Version(copy.bytes);
    mObjects[query.key] = std::move(copy);
    return {200, "<CopyObjectResult/>"};
  }
  auto const found = mObjects.find(query.key);
  if (verb == "DELETE" && !query.Has("tagging")) return mObjects.erase(query.key), WebReply{204};
  if (found == mObjects.end()) return Refuse(404, "NoSuchKey");
  Object& object = found->second;
  if (query.Has("tagging")) {
    if (verb != "GET") {
      object.tags.clear();
      for (std::size_t at = 0; (at = request.body.find("<Tag>", at)) != request.body.npos; ++at) {
        std::string const tag = request.body.substr(at);
        object.tags[Between(tag, "<Key>", "</Key>")] =
            Between(tag, "<Value>", "</Value>");  // escaped, as they go back
      }
      return {};
    }
    std::string xml = "<Tagging><TagSet>";
    for (auto const& [name, value] : object.tags)
      xml += "<Tag><Key>" + name + "</Key><Value>" + value + "</Value></Tag>";
    return {200, xml + "</TagSet></Tagging>"};
  }
  if (object.secret != secret) return Refuse(400, "InvalidRequest");
  std::string const version = Header(request, "if-match");
  if (!version.empty() && version != object.version) return Refuse(412, "PreconditionFailed");
  return {200, Cut(object.bytes, Header(request, "range")),
          "ETag: " + object.version + "\r\nLast-Modified: Thu, 24 Dec 2026 01:02:03 GMT\r\n"};
}

WebReply TestStore::List(Query& query) const {
  std::string const prefix = query.values["prefix"], after = query.values["continuation-token"];
  std::string xml = "<ListBucketResult>";
  std::size_t count = 0;
  std::string last;
  for (auto at = mObjects.lower_bound(std::max(prefix, after));
       at != mObjects.end() && at->first.starts_with(prefix); ++at) {
    if (at->first == after ||
        (query.Has("delimiter") && at->first.find('/', prefix.size()) != std::string::npos))
      continue;
    if (count++ == pageSize) {
      xml += "<NextContinuationToken>" + Escape(last) + "</NextContinuationToken>";
      break;
    }
    last = at->first;
    xml += "<Contents><Key>" + Escape(last) +
           "</Key><LastModified>2026-12-24T01:02:03.000Z</LastModified><ETag>" + at->second.version +
           "</ETag><Size>" + std::to_string(at->second.bytes.size()) + "</Size></Contents>";
  }
  return {200, xml + "</ListBucketResult>"};
}
