#pragma once

#include <cstdint>
#include <memory>

#include "support/Export.h"
#include "support/Text.h"
#include "support/Unistring.h"

namespace Velmar {

// Between the font numbers of a file and the fonts of the system. This base knows no fonts, and serves texts
// without a file.
class VELMAR_EXPORT FontMapper {
public:
  virtual ~FontMapper() = default;
  virtual std::uint32_t MapToSystem(std::uint16_t /*font*/) const { return 0; }
  virtual std::uint16_t MapFromSystem(std::uint32_t /*font*/) const { return 0; }
  virtual unistring GetFamilyName(std::uint16_t /*font*/) const { return {}; }
  virtual unistring GetPostScriptName(std::uint16_t /*font*/) const { return {}; }
};

// Changes styles on their way from one file to another.
class VELMAR_EXPORT StyleTranslator {
public:
  virtual ~StyleTranslator() = default;
  virtual void Translate(ParagraphStyle& style) = 0;
  virtual void Translate(CharacterStyle& style) = 0;
};

}  // namespace Velmar
