#pragma once

#include "DBResource.h"

namespace Velmar {

// The database of texts. Below, [a] is a serial key:
//   [category][5][number + 1][variant]  the text, compressed
//   [129][5][1][1]                      the English name of the language of all texts
// So text 119 of category 129, in its variant 1, lies under 80 01 · 05 · 78 · 01.
inline constexpr std::uint32_t kMessageTexts = 129;
inline constexpr std::uint32_t kLogTexts = 151;  // of verifications and recoveries

inline unistring GetMessageText(std::uint64_t number) {
  return DBResource::GetResourceString(kMessageTexts, number, 1);
}

inline HBKey<10> MakeTextListKey(std::uint32_t category) {
  HBKey<10> key;
  key.Concat(HBSerialKey<5>(category), HBKey<2>(0x05));
  return key;
}

inline HBKey<30> MakeTextKey(std::uint32_t category, std::uint64_t number, std::uint32_t variant) {
  HBKey<30> key;
  key.Concat(MakeTextListKey(category), HBSerialKey<9>(number + 1), HBSerialKey<5>(variant));
  return key;
}

}  // namespace Velmar
