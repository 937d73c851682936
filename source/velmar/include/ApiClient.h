#pragma once

#include <boost/optional.hpp>
#include <map>
#include <memory>
#include <string>

#include "HTTPHeader.h"
#include "ModelBase.h"
#include "support/Error.h"

namespace io::swagger::client::api {

using Velmar::unistring;

// Where requests go, and what each of them carries. Set before clients use it.
class VELMAR_EXPORT ApiConfiguration {
public:
  virtual ~ApiConfiguration() = default;
  unistring getBaseUrl() const { return mBaseUrl; }
  void setBaseUrl(unistring value) { mBaseUrl = std::move(value); }
  unistring getUserAgent() const { return mUserAgent; }
  void setUserAgent(unistring value) { mUserAgent = std::move(value); }
  std::map<std::string, std::string>& getDefaultHeaders() { return mDefaultHeaders; }
  std::string getApiKey(std::string const& name) const {
    auto const found = mApiKeys.find(name);
    return found == mApiKeys.end() ? std::string() : found->second;
  }
  void setApiKey(std::string const& name, std::string const& value) { mApiKeys[name] = value; }

private:
  unistring mBaseUrl;
  std::map<std::string, std::string> mDefaultHeaders, mApiKeys;
  unistring mUserAgent;
};

struct HTTPResponse {
  std::vector<Velmar::HTTPHeader> headers;
  unistring body;
  Velmar::Error error;
};

class VELMAR_EXPORT ApiClient {
public:
  using Texts = std::map<unistring, unistring>;
  ApiClient(std::shared_ptr<ApiConfiguration> configuration = nullptr);
  virtual ~ApiClient() = default;
  std::shared_ptr<ApiConfiguration> getConfiguration() const { return mConfiguration; }
  void setConfiguration(std::shared_ptr<ApiConfiguration> value) { mConfiguration = std::move(value); }
  // Sends a body, or else a form, which may have files. 212 without a token; -1, and nothing sent, for arguments that don't
  // go together.
  HTTPResponse callApi(unistring const& path, unistring const& method, Texts const& queryParams,
                       std::shared_ptr<model::IHttpBody> postBody,
                       std::map<std::string, std::string> const& headerParams, Texts const& formParams,
                       std::map<unistring, std::shared_ptr<model::HttpContent>> const& fileParams,
                       unistring const& contentType) const;
  static std::string parameterToString(unistring const& value) { return value.ToUTF8(); }
  static std::string parameterToString(std::int32_t value) { return std::to_string(value); }
  static std::string parameterToString(std::int64_t value) { return std::to_string(value); }
  static std::string parameterToString(float value) { return std::to_string(value); }
  static std::string parameterToString(double value) { return std::to_string(value); }

private:
  std::shared_ptr<ApiConfiguration> mConfiguration;
  std::string mToken;
};

// One call, built of its arguments: what all member functions of the services are made of.
class Operation {
public:
  Operation(std::shared_ptr<ApiClient> const& client, char const* verb, char const* path);
  Operation& Path(char const* name, unistring const& value);
  Operation& Header(char const* name, unistring const& value);
  Operation& Query(char const* name, unistring const& value);
  Operation& Query(char const* name, boost::optional<unistring> const& value);
  Operation& Query(char const* name, boost::optional<bool> const& value);
  Operation& Send(std::shared_ptr<model::ModelBase> const& model);          // none at all without one
  Operation& SendOptional(std::shared_ptr<model::ModelBase> const& model);  // null without one
  Operation& WithKey();  // the caller's own authorization, when he has set one

  // Always a model; nothing is set in it when the call failed.
  template <class Result>
  std::shared_ptr<Result> For() {
    auto const result = std::make_shared<Result>();
    Call(*result);
    return result;
  }

private:
  void Call(model::ModelBase& result);

  std::shared_ptr<ApiClient> mClient;
  std::shared_ptr<ApiConfiguration> mConfiguration;
  char const* mVerb;
  std::string mPath;
  ApiClient::Texts mQuery;
  std::map<std::string, std::string> mHeaders;
  std::shared_ptr<model::IHttpBody> mBody;
  bool mIsValid;
};

}  // namespace io::swagger::client::api
