#pragma once

#include <algorithm>
#include <string>
#include <vector>

#include "support/Text.h"

namespace Velmar {

// A private member of TextBuffer for those sources that write texts anew.
template <class Step>
void TextBuffer::Rewrite(Step&& step) {
  std::uint32_t const length = GetLength();
  bool const hasRuns = HasRuns();
  std::vector<std::uint32_t> places(hasRuns ? length + std::size_t{1} : 0);
  std::u16string out;
  out.reserve(length + length / 8);
  for (std::uint32_t i = 0; i < length;) {
    std::size_t const before = out.size();
    std::uint32_t const next = step(i, out);
    if (hasRuns) {
      for (std::uint32_t old = i; old < next; ++old) {
        places[old] = static_cast<std::uint32_t>(std::min<std::size_t>(before + (old - i), out.size()));
      }
    }
    i = next;
  }
  ReplaceUnits(0, length, out);
  if (!hasRuns) return;
  places[length] = mLength;
  UnitsMoved(places);
}

}  // namespace Velmar
