#pragma once

#include <string>

#include "WebServiceRequestor.h"
#include "cloud/Replies.h"

namespace Velmar {

// One question to the identity service.
struct IdentityQuestion {
  WebServiceRequestor::RequestMethod method;
  std::string path;
  Json::Value body = {};  // none for null
  std::string bearer = {};
  bool hasBearer = false;
};
struct IdentityAnswer {
  Error error;  // of the endpoint map or of the request
  std::string errorCode = {};
  Json::Value data = {};
  bool IsGood() const;  // the service says that it did what it was asked
};
IdentityAnswer AskIdentityService(IdentityQuestion const& question);

}  // namespace Velmar
