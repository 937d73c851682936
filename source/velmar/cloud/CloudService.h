#pragma once

#include <string>

#include "WebServiceRequestor.h"
#include "cloud/Replies.h"

namespace Velmar {

// One question to a service of the cloud: the identity service, unless it names another, which then has the path below its
// own.
struct CloudQuestion {
  WebServiceRequestor::RequestMethod method;
  std::string path;
  Json::Value body = {};  // none for null
  std::string bearer = {};
  bool hasBearer = false;
  std::string service = {};
};
// Seconds for all of a question. Others wait for the same answer, and a service that takes it in silence must not stop
// them for ever.
inline constexpr std::uint32_t kCloudPatience = 60;
struct CloudAnswer {
  Error error;  // of the endpoint map or of the request
  std::string errorCode = {};
  Json::Value data = {};
  bool IsGood() const;  // the service says that it did what it was asked
};
CloudAnswer AskCloudService(CloudQuestion const& question);

}  // namespace Velmar
