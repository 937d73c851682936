/*
 * Looks up, adds and removes tags in the joined text through FindTag, which compares whole pieces
 * between marks, so that "prim" isn't found in "primary".
 */
#include "vaultine/catalog/DBObjectTags.h"

namespace Velmar {

namespace {

constexpr char16_t kBetween = u'\uE001';

std::size_t FindTag(std::u16string_view list, std::u16string_view tag) noexcept {
  for (std::size_t at = 0; at < list.size();) {
    std::size_t const end = std::min(list.find(kBetween, at), list.size());
    if (list.substr(at, end - at) == tag) return at;
    at = end + 1;
  }
  return std::u16string_view::npos;
}

}  // namespace

bool DBObjectTags::HasTag(std::u16string_view list, std::u16string_view tag) noexcept {
  return FindTag(list, tag) != std::u16string_view::npos;
}

void DBObjectTags::Add(unistring& list, std::u16string_view tag) {
  if (tag.empty() || HasTag(list, tag)) return;
  if (!list.empty()) list += kBetween;
  list += tag;
}

void DBObjectTags::Remove(unistring& list, std::u16string_view tag) {
  std::size_t const at = FindTag(list, tag);
  if (at == std::u16string_view::npos) return;
  // With the mark behind the tag or, for the last one, the mark before it.
  if (at + tag.size() < list.size()) {
    list.erase(at, tag.size() + 1);
  } else {
    // With three tags of one letter each, the last stands at 4, so the cut begins with the mark at
    // 3; a sole tag leaves the list empty.
    list.erase(at == 0 ? 0 : at - 1);
  }
}

}  // namespace Velmar
