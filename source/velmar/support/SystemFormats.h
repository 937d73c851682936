#pragma once

#include <string>

#include "support/Locale.h"

namespace Velmar {

// Reads formats from the system's language data: dates and times as `timeLocale` writes them, numbers as
// `numberLocale` does, both named like "de_AT". False when the data can't be read.
bool ReadSystemFormats(std::string const& timeLocale, std::string const& numberLocale,
                       LocaleFormats& formats);

// The settings that LC_ALL, LC_TIME, LC_NUMERIC and LANG ask for now; English without them.
International const& ReadEnvironment();

}  // namespace Velmar
