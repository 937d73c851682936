#include "vaultine/tranlog/HBTranLogChange.h"

#include <limits>

#include "vaultine/tranlog/TLBytes.h"

namespace Velmar {

// A change begins with a head; numbers are little-endian:
//
//     0  u16  length, the head included
//     2  u8   type
//     3  u32  change number - lowest change number of the record
//     7  u32  change number - the page's change number before
//
// The fields of its type follow, as the table below names them:
//
//     kSlot, kSecond  u16 level, u16 index
//     kKey            u8 length, the bytes; an empty key is followed by one byte without meaning
//     kFlag           u8, 0 or 1
//     kData           u16 length, the bytes; bit 15 of the length tells that they are encrypted
//     kPage           u32
//     kImage          kPage, kData: the first bytes of the page as the file has it, at most 4096. Those of an
//                     encrypted file are encrypted in the same way as there.
//     kLinks          u32 previous, u32 next, u16 level; the new ones, then the old ones
//
// To insert "ab" under the key 07 at level 2, index 3, as change 9 after 8 in a record that begins with 5:
// 16 00  04  04 00 00 00  01 00 00 00   02 00 03 00   01 07   00   02 00 61 62, with its length first.

namespace {

enum Field : std::uint8_t { kNone, kSlot, kSecond, kKey, kFlag, kData, kPage, kImage, kLinks };

constexpr Field kBodies[][5] = {
    {},                                    // no change
    {kImage},                              // kHBPageAdd
    {kFlag},                               // kHBPageDelete
    {kSlot, kData},                        // kHBPageModify
    {kSlot, kKey, kFlag, kData},           // kHBPageInsertData
    {kSlot, kSecond, kKey, kPage},         // kHBPageInsertIndex
    {kSlot, kSecond, kKey},                // kHBPageInsertHierarchy
    {kSlot},                               // kHBPageDeleteData
    {kSlot, kKey, kFlag, kData},           // kHBPageReplaceData
    {kSlot, kSecond, kKey},                // kHBPageDeleteNode
    {kSlot, kSecond},                      // kHBPageDeleteSection
    {kSlot, kSecond, kKey, kFlag, kData},  // kHBPageInsertNode
    {kSlot, kSecond},                      // kHBPageAddHierachy
    {kImage},                              // kHBPageProcessDeletes
    {kLinks},                              // kHBPageLink
    {kImage},                              // kHBPageUpdate
    {kFlag},                               // kHBPageClear
    {kImage},                              // kHBPageSwap
};
constexpr std::size_t kTypes = std::size(kBodies);
constexpr std::size_t kHeadSize = 11;
constexpr std::size_t kMostImage = 4096;
constexpr std::uint16_t kEncrypted = 0x8000;

void PutSlot(std::string& out, HSlotPos slot) {
  TLPut(out, slot.level);
  TLPut(out, slot.index);
}
HSlotPos GetSlot(TLFields& in) {
  HSlotPos slot;
  slot.level = in.Get<std::uint16_t>();
  slot.index = in.Get<std::uint16_t>();
  return slot;
}

void PutLinks(std::string& out, HBTranLogChange::Links const& links) {
  TLPut(out, links.previous);
  TLPut(out, links.next);
  TLPut(out, links.level);
}
HBTranLogChange::Links GetLinks(TLFields& in) {
  HBTranLogChange::Links links;
  links.previous = in.Get<std::uint32_t>();
  links.next = in.Get<std::uint32_t>();
  links.level = in.Get<std::uint16_t>();
  return links;
}

bool PutKey(std::string& out, std::string const& key) {
  if (key.size() > 255) return false;
  out += static_cast<char>(key.size());
  key.empty() ? out += '\0' : out += key;
  return true;
}
std::string_view GetKey(TLFields& in) {
  std::size_t const length = in.Get<std::uint8_t>();
  return in.GetBytes(length == 0 ? 1 : length).substr(0, length);
}

bool PutData(std::string& out, std::string const& data, std::size_t most, bool isEncrypted = false) {
  if (data.size() > most) return false;
  TLPut(out, static_cast<std::uint16_t>(data.size() | (isEncrypted ? kEncrypted : 0)));
  out += data;
  return true;
}
// Encrypted data can't be had without the file's key, and are no data then; an image stays as it is.
bool GetData(TLFields& in, std::string& data, std::size_t most, bool* isEncrypted = nullptr) {
  std::uint16_t const word = in.Get<std::uint16_t>();
  std::size_t const length = word & (kEncrypted - 1);
  if (length > most || ((word & kEncrypted) && !isEncrypted)) return false;
  if (isEncrypted) *isEncrypted = (word & kEncrypted) != 0;
  data = in.GetBytes(length);
  return true;
}

bool PutField(std::string& out, HBTranLogChange const& change, Field field) {
  switch (field) {
    case kNone:
      break;
    case kSlot:
      PutSlot(out, change.slot);
      break;
    case kSecond:
      PutSlot(out, change.second);
      break;
    case kKey:
      return PutKey(out, change.key);
    case kFlag:
      out += static_cast<char>(change.flag);
      break;
    case kData:
      return PutData(out, change.data, kEncrypted - 1);
    case kPage:
      TLPut(out, change.page);
      break;
    case kImage:
      TLPut(out, change.page);
      return PutData(out, change.data, kMostImage, change.isEncrypted);
    case kLinks:
      PutLinks(out, change.links);
      PutLinks(out, change.oldLinks);
      break;
  }
  return true;
}

bool GetField(TLFields& in, HBTranLogChange& change, Field field) {
  switch (field) {
    case kNone:
      break;
    case kSlot:
      change.slot = GetSlot(in);
      break;
    case kSecond:
      change.second = GetSlot(in);
      break;
    case kKey:
      change.key = GetKey(in);
      break;
    case kFlag:
      change.flag = in.Get<std::uint8_t>() != 0;
      break;
    case kData:
      return GetData(in, change.data, kEncrypted - 1);
    case kPage:
      change.page = in.Get<std::uint32_t>();
      break;
    case kImage:
      change.page = in.Get<std::uint32_t>();
      return GetData(in, change.data, kMostImage, &change.isEncrypted);
    case kLinks:
      change.links = GetLinks(in);
      change.oldLinks = GetLinks(in);
      break;
  }
  return true;
}

}  // namespace

bool HBTranLogChange::Pack(std::string& out, std::uint64_t minSCN) const {
  if (type == kChangeNone || type >= kTypes || SCN < minSCN || beforeSCN > SCN) return false;
  if (SCN - minSCN > std::numeric_limits<std::uint32_t>::max()) return false;
  std::size_t const begin = out.size();
  TLPut(out, std::uint16_t{0});
  out += static_cast<char>(type);
  TLPut(out, static_cast<std::uint32_t>(SCN - minSCN));
  // A page that rested for longer than this can count loses the upper half; whoever compares must know.
  TLPut(out, static_cast<std::uint32_t>(SCN - beforeSCN));
  for (Field const field : kBodies[type]) {
    if (!PutField(out, *this, field)) return false;
  }
  TLPutAt(out, begin, static_cast<std::uint16_t>(out.size() - begin));
  return true;
}

std::size_t HBTranLogChange::Unpack(std::string_view bytes, std::uint64_t minSCN) {
  TLFields in(bytes);
  std::size_t const length = in.Get<std::uint16_t>();
  type = static_cast<Type>(in.Get<std::uint8_t>());
  if (type == kChangeNone || type >= kTypes || length < kHeadSize || length > bytes.size()) return 0;
  in = TLFields(bytes.substr(3, length - 3));
  SCN = minSCN + in.Get<std::uint32_t>();
  beforeSCN = SCN - in.Get<std::uint32_t>();
  for (Field const field : kBodies[type]) {
    if (!GetField(in, *this, field)) return 0;
  }
  return in.IsWhole() && in.GetRest().empty() ? length : 0;
}

}  // namespace Velmar
