#pragma once

#include <string>
#include <vector>

#include "HTTPHeader.h"
#include "cloud/Replies.h"
#include "support/Error.h"

namespace Velmar {

// What the server says of a command, and its data; null without any.
Error ReadFileTransferReply(std::vector<HTTPHeader> const& headers, std::string const& body,
                            Json::Value& data);

}  // namespace Velmar
