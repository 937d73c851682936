#include "cloud/CloudService.h"

#include <strings.h>

#include "CloudFactory.h"

namespace Velmar {

bool CloudAnswer::IsGood() const { return error == 0 && strcasecmp(errorCode.c_str(), "ok") == 0; }

CloudAnswer AskCloudService(CloudQuestion const& question) {
  CloudFactory::ServiceURI service;
  bool const isIdentity = question.service.empty();
  if (Error const error =
          CloudFactory::GetURL(isIdentity ? CloudFactory::sZOROName : question.service, service);
      error != 0)
    return {error};
  std::string place = isIdentity ? "" : service.suburl;
  if (!place.empty() && !place.starts_with('/')) place = '/' + place;
  WebServiceRequestor requestor;
  requestor.SetHost(service.host, 0);
  requestor.SetSSL(true, true, false);
  WebServiceRequestor::Headers headers, replyHeaders;
  std::string body =
      question.body.isNull() ? "" : Json::writeString(Json::StreamWriterBuilder(), question.body);
  if (!question.body.isNull() || question.method == WebServiceRequestor::kGet)
    headers.emplace_back(HTTPHeader::kContentType, HTTPHeader::kApplicationJson);
  if (question.hasBearer) headers.emplace_back(HTTPHeader::kAuthorization, "Bearer " + question.bearer);
  std::string reply;
  Error const error =
      requestor.SendRequest(question.method, place + question.path, headers, body.data(), body.size(),
                            replyHeaders, reply, CloudFactory::sWebServiceTimeoutSecs, {}, kCloudPatience);
  SecureClear(body);
  if (error != 0) return {error};
  Json::Value const read = ReadJson(reply);
  return {error, TextOf(read, "errcode"), MemberOf(read, "data")};
}

}  // namespace Velmar
