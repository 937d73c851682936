#pragma once

#include <functional>
#include <string_view>

#include "support/ByteBuffer.h"
#include "support/Unistring.h"

namespace Velmar {

// Calls for each property of a list, whose value is a text or, for "true" and "false", only the name of its element.
//
//   <dict> <key>title</key> <string>Blue</string> <key>isCompilation</key> <true/> </dict>
//
// False when it is no such list.
bool ForEachProperty(
    ByteBuffer const& list,
    std::function<void(std::string_view key, unistring const& text, bool isTrue)> const& use);

}  // namespace Velmar
