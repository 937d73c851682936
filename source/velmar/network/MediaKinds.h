#pragma once

#include <string_view>

#include "support/QuadChar.h"

namespace Velmar {

// What is fetched, told by what others call it: kType_FILE for all that they don't know. Letter case counts nothing.
QuadChar GetKindOfMediaType(std::u16string_view mediaType);
QuadChar GetKindOfExtension(std::u16string_view extension);  // with or without its dot
bool IsPlainText(QuadChar kind) noexcept;

}  // namespace Velmar
