#pragma once

#include <array>
#include <string>

#include "support/BitList.h"
#include "vaultine/storage/HFrame.h"

namespace Velmar {

// The links of all pages of a file, level by level: who is next of another page or first of its level, and
// who is previous of another or last. In a sound file both lists of a level are equal.
struct HLinkMaps {
  std::array<BitList, 17> next;
  std::array<BitList, 17> previous;
};

// Each check ends at the first fault, names it and answers false. They change nothing. The caller holds the file's
// storage lock.
bool VerifySlots(HPage const& page, std::string& message);
bool VerifyLinks(HFrame& frame, HLinkMaps* maps);
// Whether an index page's entries fit the pages that they name, which are collected.
bool VerifyIndexPages(HFrame& frame, BitList* referenced);

void DumpPage(HPage const& page, HBFile const* file, std::uint32_t number, std::string_view title);
std::string HConvertKeyToHex(HBAbstractKey const& key);  // as KeyToText, with BH and EH for the markers

}  // namespace Velmar
