#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "HTTPHeader.h"
#include "cloud/Replies.h"
#include "support/Error.h"

namespace Velmar {

// Seconds for all of a question. Whoever saves a picture waits for some, and a server that stands still must not hold him and
// his record for ever. Tests have less patience.
inline std::uint32_t sFileTransferPatience = 60;
// The same for a command: a large database that is opened may have to be recovered first.
inline constexpr std::uint32_t kLongestCommand = 3600;

// What the server says of a command, and its data; null without any.
Error ReadFileTransferReply(std::vector<HTTPHeader> const& headers, std::string const& body,
                            Json::Value& data);

}  // namespace Velmar
