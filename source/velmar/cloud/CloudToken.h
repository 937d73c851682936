#pragma once

#include <string>

namespace Velmar {

// The access token of who is signed in, or an empty text. It becomes ZORO's.
std::string CloudToken();
void SetCloudToken(std::string token);

}  // namespace Velmar
