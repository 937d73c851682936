#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "HSlotPos.h"

namespace Velmar {

// One change of one page, with all that it takes to repeat it. Which members a kind uses, and how it is
// written, stands at the top of the source.
struct HBTranLogChange {
  enum Type : std::uint8_t {
    kChangeNone = 0,
    kHBPageAdd = 1,
    kHBPageDelete = 2,
    kHBPageModify = 3,
    kHBPageInsertData = 4,
    kHBPageInsertIndex = 5,
    kHBPageInsertHierarchy = 6,
    kHBPageDeleteData = 7,
    kHBPageReplaceData = 8,
    kHBPageDeleteNode = 9,
    kHBPageDeleteSection = 10,
    kHBPageInsertNode = 11,
    kHBPageAddHierachy = 12,
    kHBPageProcessDeletes = 13,
    kHBPageLink = 14,
    kHBPageUpdate = 15,
    kHBPageClear = 16,
    kHBPageSwap = 17,
  };
  struct Links {
    std::uint32_t previous = 0;
    std::uint32_t next = 0;
    std::uint16_t level = 0;
    friend bool operator==(Links const&, Links const&) = default;
  };

  Type type = kChangeNone;
  std::uint64_t SCN = 0;        // the page's change number after the change ...
  std::uint64_t beforeSCN = 0;  // ... and before it

  HSlotPos slot{0, 0};
  HSlotPos second{0, 0};
  bool flag = false;
  std::uint32_t page = 0;  // that an index node leads to, or whose image this is
  std::string key;
  std::string data;          // of a node, or the image,
  bool isEncrypted = false;  // which is then as the file has it
  Links links;
  Links oldLinks;

  // Appends the change; numbers count from the lowest one of its record. False when a part of it is larger
  // than its form allows; `out` is then of no use.
  bool Pack(std::string& out, std::uint64_t minSCN) const;
  // The bytes that it took, 0 when they hold no sound change.
  std::size_t Unpack(std::string_view bytes, std::uint64_t minSCN);

  friend bool operator==(HBTranLogChange const&, HBTranLogChange const&) = default;
};

}  // namespace Velmar
