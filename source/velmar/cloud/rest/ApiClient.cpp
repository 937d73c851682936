#include "ApiClient.h"

#include <cstdio>
#include <sstream>

#include "ZORO.h"
#include "network/WebTransfer.h"

namespace io::swagger::client::api {

namespace {

// Whoever reads a reply calls himself for each level.
bool IsTooDeep(std::string_view json) {
  constexpr int kDeepest = 1000;
  bool isText = false;
  int depth = 0;
  for (std::size_t i = 0; i < json.size() && depth <= kDeepest; ++i) {
    char const c = json[i];
    if (isText && c == '\\')
      ++i;
    else if (c == '"')
      isText = !isText;
    else if (!isText)
      depth += c == '[' || c == '{' ? 1 : c == ']' || c == '}' ? -1 : 0;
  }
  return depth > kDeepest;
}

void AddQuery(std::string& url, std::string const& name, std::string value) {
  url += url.find('?') == url.npos ? '?' : '&';
  url += name + '=' + unistring::FromUTF8(value).ConvertToUTF8URL();
}

}  // namespace

ApiClient::ApiClient(std::shared_ptr<ApiConfiguration> configuration)
    : mConfiguration(std::move(configuration)),
      mToken(Velmar::ZORO::GetInstance().GetToken(false).ToUTF8()) {}

HTTPResponse ApiClient::callApi(unistring const& path, unistring const& method, Texts const& queryParams,
                                std::shared_ptr<model::IHttpBody> postBody,
                                std::map<std::string, std::string> const& headerParams,
                                Texts const& formParams,
                                std::map<unistring, std::shared_ptr<model::HttpContent>> const& fileParams,
                                unistring const& contentType) const {
  bool const hasForm = !formParams.empty() || !fileParams.empty();
  if (!mConfiguration || mConfiguration->getBaseUrl().empty() || (postBody && hasForm) ||
      (!fileParams.empty() && contentType != u"multipart/form-data"))
    return {{}, {}, Velmar::kErrorBadReply};
  std::string const token = mToken.empty() ? Velmar::ZORO::GetInstance().GetToken(false).ToUTF8() : mToken;
  if (token.empty()) return {{}, {}, Velmar::kErrorWrongAccount};

  std::string url = "https://" + mConfiguration->getBaseUrl().ToUTF8() + path.ToUTF8();
  for (auto const& [name, value] : queryParams) {
    std::string const text = value.ToUTF8();
    for (std::size_t at = 0, next; at != text.npos;
         at = next == text.npos ? next : next + 2) {  // "a, b" goes as two
      next = text.find(", ", at);
      AddQuery(url, name.ConvertToUTF8URL(), text.substr(at, next - at));
    }
  }
  std::string const verb = method.ToUTF8();
  std::string type = "application/json";
  if (!fileParams.empty()) {
    auto const form = std::make_shared<model::MultipartFormData>();
    for (auto const& [name, value] : formParams) form->add(model::ModelBase::toHttpContent(name, value));
    for (auto const& [name, content] : fileParams) form->add(model::ModelBase::toHttpContent(name, content));
    type = "multipart/form-data; boundary=" + form->getBoundary().ToUTF8();
    postBody = form;
  } else if (!formParams.empty() && contentType == u"application/json") {
    rapidjson::Document document;
    rapidjson::Value object(rapidjson::kObjectType);
    for (auto const& [name, value] : formParams) {
      object.AddMember(model::ModelBase::toJson(name, document.GetAllocator()),
                       model::ModelBase::toJson(value, document.GetAllocator()), document.GetAllocator());
    }
    postBody = std::make_shared<model::JsonBody>(object);
  }
  std::ostringstream body;
  if (postBody) postBody->writeTo(body);
  std::string const text = body.str();
  Velmar::WebTransfer web;
  if (verb == "POST") web.AddHeader("Content-Type", type);
  for (auto const& [name, value] : headerParams) web.AddHeader(name, value);
  web.AddHeader("Authorization", "Bearer " + token);
  // Some servers refuse these without a length, also when nothing comes.
  if (postBody || verb == "POST" || verb == "PUT") web.SetBody(text);
  web.Set(CURLOPT_CONNECTTIMEOUT, 60L);  // a minute of silence is none of its answers
  web.Set(CURLOPT_LOW_SPEED_LIMIT, 1L);
  web.Set(CURLOPT_LOW_SPEED_TIME, 60L);
  Velmar::Error const error = web.Perform(verb, url);
  if (error != 0) std::printf("%s not completed\n", verb.c_str());
  return {web.GetReplyHeaders(), unistring::FromUTF8(web.GetBody()), error};
}

Operation::Operation(std::shared_ptr<ApiClient> const& client, char const* verb, char const* path)
    : mClient(client),
      mConfiguration(client ? client->getConfiguration() : nullptr),
      mVerb(verb),
      mPath(path),
      mIsValid(mConfiguration != nullptr) {
  if (mIsValid) mHeaders = mConfiguration->getDefaultHeaders();
  mHeaders["Accept"] = "application/json";
}

// A value never fills a later place: encoded, it has no braces. "." and ".." would lead to another resource.
Operation& Operation::Path(char const* name, unistring const& value) {
  if (value == u"." || value == u"..") mIsValid = false;
  std::string const place = '{' + std::string(name) + '}';
  for (std::size_t at; (at = mPath.find(place)) != mPath.npos;)
    mPath.replace(at, place.size(), value.ConvertToUTF8URL());
  return *this;
}

Operation& Operation::Header(char const* name, unistring const& value) {
  mHeaders[name] = ApiClient::parameterToString(value);
  return *this;
}

Operation& Operation::Query(char const* name, unistring const& value) {
  mQuery[unistring::FromASCII(name)] = value;
  return *this;
}
Operation& Operation::Query(char const* name, boost::optional<unistring> const& value) {
  return value ? Query(name, *value) : *this;
}
Operation& Operation::Query(char const* name, boost::optional<bool> const& value) {
  return value ? Query(name, unistring(*value ? u"1" : u"0")) : *this;
}

Operation& Operation::Send(std::shared_ptr<model::ModelBase> const& model) {
  if (!model) mIsValid = false;
  return SendOptional(model);
}

Operation& Operation::SendOptional(std::shared_ptr<model::ModelBase> const& model) {
  rapidjson::Document document;
  rapidjson::Value value;
  if (model) model->toJson(value, document);
  mBody = std::make_shared<model::JsonBody>(value);
  return *this;
}

Operation& Operation::WithKey() {
  std::string const key = mIsValid ? mConfiguration->getApiKey("Authorization") : std::string();
  if (!key.empty()) mHeaders["Authorization"] = key;
  return *this;
}

void Operation::Call(model::ModelBase& result) {
  if (!mIsValid) return;
  HTTPResponse const response = mClient->callApi(unistring::FromUTF8(mPath), unistring::FromASCII(mVerb),
                                                 mQuery, mBody, mHeaders, {}, {}, {});
  if (response.error != 0) return;
  std::string const text = response.body.ToUTF8();
  if (IsTooDeep(text)) return;
  rapidjson::Document document;
  document.Parse(text.data(), text.size());
  result.fromJson(document);
}

}  // namespace io::swagger::client::api
