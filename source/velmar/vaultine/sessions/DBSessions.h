#pragma once

#include "DBDataType.h"

namespace Velmar {

class DBData;
class Locale;

// Lets values, locks and messages know files and sessions. The engine's controller does this when it starts.
void InstallSessions();

// Rewrites what is looked for in a field for another locale. Finds hand it in; until then it stays as it is.
using RequestTranslator = void (*)(DBData& criteria, DBDataType type, Locale const& to);
void InstallRequestTranslator(RequestTranslator translator) noexcept;

}  // namespace Velmar
