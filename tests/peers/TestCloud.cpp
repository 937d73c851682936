#include "TestCloud.h"

#include <openssl/evp.h>

#include <ctime>

namespace {

WebReply Ok(std::string const& data) {
  return {200, R"({"errcode":"Ok","data":)" + data + '}', "Content-Type: application/json\r\n"};
}

std::string ForToken(std::string const& bytes) {  // base 64 as tokens have it
  std::string text((bytes.size() + 2) / 3 * 4 + 1, '\0');
  text.resize(static_cast<std::size_t>(EVP_EncodeBlock(reinterpret_cast<unsigned char*>(text.data()),
                                                       reinterpret_cast<unsigned char const*>(bytes.data()),
                                                       static_cast<int>(bytes.size()))));
  while (!text.empty() && text.back() == '=') text.pop_back();
  for (char& c : text) c = c == '+' ? '-' : c == '/' ? '_' : c;
  return text;
}

bool Has(WebRequest const& request, char const* member) {
  std::string body = request.body;
  std::erase_if(body, [](char c) { return c == ' ' || c == '\t' || c == '\n'; });
  return body.find(member) != std::string::npos;
}

}  // namespace

std::string TestCloud::MakeToken(long expires, std::string const& claims) {
  return ForToken(R"({"alg":"none"})") + '.' +
         ForToken("{\"exp\":" + std::to_string(expires) + claims + '}') + ".x";
}

WebReply TestCloud::operator()(WebRequest const& request) {
  std::string const host = request.headers.at("host");
  if (host.find(".s3.") != host.npos) return store(request);
  if (request.target.starts_with("/endpoint/")) {
    auto const at = [](std::string const& place) {
      return std::string(R"({"host":"id.)") + kDomain + R"(","suburl":")" + place + R"(","login":"id.)" +
             kDomain + "\"}";
    };
    return {200, R"([{"version":"0.0.0.0-99.0.0.0","zoro":)" + at("") + R"(,"cistern":)" + at("api") +
                     R"(,"backoffice":)" + at("") + "}]"};
  }
  if (request.target.starts_with("/qnws") || request.target.starts_with("/oauth"))
    return DatabaseServer(request);
  return Identity(request);
}

WebReply TestCloud::Identity(WebRequest const& request) {
  std::string const token = MakeToken(std::time(nullptr) + lifetime);
  if (request.target.ends_with("/refreshtoken")) {
    ++renewals;
    return Has(request, R"("refreshToken":"again")")
               ? Ok(R"({"jwt":")" + token + R"(","Source_IP":"10.0.0.1"})")
               : Ok("null");
  }
  if (request.target.ends_with("/codetoken")) {
    return Has(request, R"("code":"code")")
               ? Ok(R"({"jwt":")" + token + R"(","refreshToken":"again","Source_IP":"10.0.0.1"})")
               : Ok("null");
  }
  if (request.target.ends_with("/drivetoken")) {
    return Ok(
        R"({"accessKeyId":"id","secretAccessKey":"secret","sessionToken":"t","region":"us-east-1","bucketName":"drive","path":"p/"})");
  }
  if (request.target.ends_with("/drivesize")) return Ok(R"({"Drive_Size":1,"Drive_Used":1000})");
  return {404};
}

WebReply TestCloud::DatabaseServer(WebRequest const& request) {
  if (request.target.ends_with("/oauthproviderinfo")) {
    return Ok(
        R"({"Provider":[{"Name":"Test","ClientID":"c","AuthCodeEndpoint":"https://id.test/","Response Type":"code","Scope":"openid"}]})");
  }
  if (request.target.starts_with("/oauth/getoauthurl"))
    return {200, "https://id.test/login", "X-JKV-Request-ID: 1\r\n"};
  if (request.target.starts_with("/oauth/getqnsession")) return {200, "", "X-JKV-Session-Key: session\r\n"};
  return Ok(R"({"sessionKey":"session"})");
}
