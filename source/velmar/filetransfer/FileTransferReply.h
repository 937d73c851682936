#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "HTTPHeader.h"
#include "cloud/Replies.h"
#include "support/Error.h"

namespace Velmar {

// Seconds for all of a question. Whoever saves a picture waits for some, and a server that stands still must not hold him and
// his record for ever. Commands take as long as they need. Tests have less patience.
inline std::uint32_t sFileTransferPatience = 60;

// What the server says of a command, and its data; null without any.
Error ReadFileTransferReply(std::vector<HTTPHeader> const& headers, std::string const& body,
                            Json::Value& data);

}  // namespace Velmar
