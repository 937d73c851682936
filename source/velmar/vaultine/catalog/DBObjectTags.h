#pragma once

#include <string_view>

#include "support/Unistring.h"

namespace Velmar {

// The tags of an object, kept as one text with U+E001 between them. It stands in files: neither this form nor
// the tags' texts ever change.
struct VELMAR_EXPORT DBObjectTags {
  static constexpr std::u16string_view kPrimaryTag = u"primary";
  static constexpr std::u16string_view kPossibleSecondaryTag = u"secondary";
  static constexpr std::u16string_view kDefaultObjectTag = u"default";

  static bool HasTag(std::u16string_view list, std::u16string_view tag) noexcept;
  static void Add(unistring& list, std::u16string_view tag);
  static void Remove(unistring& list, std::u16string_view tag);
};

}  // namespace Velmar
