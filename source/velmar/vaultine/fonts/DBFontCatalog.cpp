/*
 * Keeps the list of fonts that a file uses and translates between their numbers there and the
 * fonts of the system. A search goes through the stored entries first by PostScript name, then by
 * family name and code set, and may add an entry in between or at the end. New entries go through
 * InternalCreateNewEntry, which opens and commits the catalog itself unless the caller has it
 * open. Threads that meet a locked file share mRefused, so that not all of them wait.
 */
#include "DBFontCatalog.h"

#include <algorithm>

#include "DBFontMapper.h"
#include "DBResource.h"
#include "support/Thread.h"
#include "vaultine/catalog/Patience.h"

namespace Velmar {

// Below the node of a font: 10 its family name, 02 the byte 01 and its code set, 03 its PostScript name. Its
// key is its number in two bytes.

namespace {

constexpr int kDuplicate = 12;
// Counts from the last change in the number of fonts, not from the first try.
constexpr std::uint32_t kLongest = 500;  // milliseconds
constexpr std::uint32_t kPause = 5;
constexpr std::uint32_t kSecondsToNext = 10;

// Empty parts are kept: "A,B" gives "A" and "B", "A," gives "A" and an empty name, and an empty
// text gives one empty name. After the last part begin is size + 1, which ends the loop.
std::vector<unistring> SplitNames(unistring const& names) {
  std::vector<unistring> list;
  for (std::size_t begin = 0; begin <= names.size();) {
    std::size_t const end = std::min(names.find(u',', begin), names.size());
    list.emplace_back(names.substr(begin, end - begin));
    begin = end + 1;
  }
  return list;
}

}  // namespace

// --- One font ----------------------------------------------------------------------------------------------

DBFontEntry::DBFontEntry(DBFontCatalog& catalog, std::uint16_t font)
    : DBCatalogMember(catalog, HBInt16Key(font)) {}

std::uint16_t DBFontEntry::GetFontId() const noexcept {
  HBInt16Key key;
  static_cast<HBKey<3>&>(key) = GetKey();
  return key.GetValue();
}

DBError DBFontEntry::SetName(unistring const& name) {
  SetMemberData(KName, name);
  return 0;
}

DBError DBFontEntry::SetPostScriptName(unistring const& name) {
  SetMemberData(KDescription, name);
  return 0;
}

// With derive, an entry without a stored name gets one made from its family names: each part
// becomes the PostScript name of the system's font, or stays as it is where the system has none.
// So the result may differ between machines.
unistring DBFontEntry::GetPostScriptName(bool derive) const {
  unistring stored = GetMemberData(KDescription);
  if (!stored.empty() || !derive) return stored;
  unistring derived;
  bool isFirst = true;
  for (unistring const& name : SplitNames(GetName())) {
    SystemFontID const font = DBFontManager::Find(name, false);
    if (!std::exchange(isFirst, false)) derived += u',';
    derived += font ? DBFontManager::GetMgr()->GetPostScriptName(font) : name;
  }
  return derived;
}

// On false codeSet is left as it was, so callers set it beforehand to what a missing one shall
// mean.
bool DBFontEntry::GetCodeSet(SystemFontID::CodeSet& codeSet) const {
  unsigned char value[2];
  std::uint32_t length = 0;
  if (!GetMemberData(KStatus, value, length, sizeof value) || length != sizeof value) return false;
  codeSet = static_cast<SystemFontID::CodeSet>(value[1]);
  return true;
}

void DBFontEntry::SetCodeSet(SystemFontID::CodeSet codeSet) {
  unsigned char const value[] = {1, codeSet};
  SetMemberData(KStatus, value, sizeof value);
}

// The catalog must be open. All values are set before Commit, since DoCommitProcessing compares
// them with those of the other entries. Without a PostScript name none is stored, and
// GetPostScriptName can derive it later.
DBError DBFontEntry::CreateInOpenCatalog(unistring const& familyName, unistring const& postScriptName,
                                         SystemFontID::CodeSet codeSet) {
  if (DBError const error = Create(); error != 0) return error;
  SetCodeSet(codeSet);
  if (!postScriptName.empty()) static_cast<void>(SetPostScriptName(postScriptName));  // never fails
  static_cast<void>(SetName(familyName));
  return Commit();
}

// Texts that are only read need fonts, too, and many may do so while somebody keeps changes off the file for minutes, such as for a
// compressed copy. So the first one waits for a moment, also when that has begun since it opened the catalog, and the others just try.
// But while others add their fonts, his turn comes.
DBError DBFontEntry::InternalCreateNewEntry(unistring const& familyName, unistring const& postScriptName,
                                            SystemFontID::CodeSet codeSet) {
  auto& catalog = static_cast<DBFontCatalog&>(GetParentCatalog());
  // The caller's own transaction is under way, so he commits, and there is no waiting here.
  if (catalog.IsOpen()) return CreateInOpenCatalog(familyName, postScriptName, codeSet);
  KeepsChangesOff const impatience(GetFileUser().GetMainFile());
  // For ten seconds after somebody has waited in vain, others try just once.
  bool const waits = !catalog.mRefused || catalog.mRefused->DiffCurrentSecs() >= kSecondsToNext;
  Tick begin = Tick::CurrentTick();
  for (std::uint32_t known = 0;; Thread::Sleep(kPause)) {
    DBError error = catalog.Open();
    if (error == 0) error = CreateInOpenCatalog(familyName, postScriptName, codeSet);
    if (error == 0) error = catalog.Commit();
    if (error == 0) {
      catalog.mRefused.reset();
      return 0;
    }
    // Has to come before the next try as well as before giving up, since each turn opens the
    // catalog anew.
    catalog.Abort();
    if (error != kErrorLockConflict || !waits) return error;
    // A changed count shows that others get their turn, so the time starts again. If the count
    // goes from 7 to 8 after 400 ms, the wait ends at about 900 ms instead of 500.
    if (std::uint32_t const count = catalog.GetMemberCount(); std::exchange(known, count) != count)
      begin = Tick::CurrentTick();
    if (begin.DiffCurrentmSecs() >= kLongest) {
      catalog.mRefused = Tick::CurrentTick();
      return error;
    }
  }
}

// If the system has the font, its own names and code set are stored, not those asked for.
// Otherwise the name is kept as given, without a PostScript name.
DBError DBFontEntry::CreateNewOrvikEntry(unistring const& name, SystemFontID::CodeSet codeSet) {
  SystemFontID const font = DBFontManager::Find(name, false, codeSet);
  if (!font) return InternalCreateNewEntry(name, {}, codeSet);
  DBFontManager const& fonts = *DBFontManager::GetMgr();
  return InternalCreateNewEntry(fonts.GetFamilyName(font), fonts.GetPostScriptName(font),
                                fonts.GetCodeSet(font));
}

// Unlike CreateNewOrvikEntry this stores kAnyCodeSet in either case. For a font that the system
// lacks, the PostScript name also serves as family name if none is given.
DBError DBFontEntry::CreateNewPostScriptEntry(unistring const& postScriptName, unistring const& familyName) {
  SystemFontID const font = DBFontManager::Find(postScriptName, false);
  if (!font) {
    return InternalCreateNewEntry(familyName.empty() ? postScriptName : familyName, postScriptName,
                                  SystemFontID::kAnyCodeSet);
  }
  DBFontManager const& fonts = *DBFontManager::GetMgr();
  return InternalCreateNewEntry(fonts.GetFamilyName(font), fonts.GetPostScriptName(font),
                                SystemFontID::kAnyCodeSet);
}

// Two entries are duplicates when family name, code set and PostScript name agree, the latter
// derived if need be. An entry without a code set differs from one that has stored kAnyCodeSet,
// because hasOwn is compared, too.
DBError DBFontEntry::DoCommitProcessing(InteractiveErrorHandler*) {
  SystemFontID::CodeSet own = SystemFontID::kAnyCodeSet;
  bool const hasOwn = GetCodeSet(own);
  unistring const name = GetName();
  DBMemberTypedIterator<DBFontEntry> entries(GetParentCatalog(), DBCatalog::kByKey);
  while (DBFontEntry const* const entry = entries.GetNext()) {
    if (entry->GetKey() == GetKey() || entry->GetName() != name) continue;
    SystemFontID::CodeSet other = SystemFontID::kAnyCodeSet;
    if (entry->GetCodeSet(other) == hasOwn && other == own &&
        entry->GetPostScriptName(true) == GetPostScriptName(true))
      return kDuplicate;
  }
  return 0;
}

// The two lists belong together by position: others[i] may replace fonts[i]. Substitutes of a
// substitute follow right after it. With A to B, B to C and C to A, asking for A gives B, C, A:
// the name itself can come back once, then B is found in the list and it ends.
void DBFontEntry::GetSubstituteNames(unistring const& name, std::vector<unistring>& names) {
  constexpr std::uint32_t kSubstitutes = 155;
  names.clear();
  std::vector<unistring> fonts;
  std::vector<unistring> others;
  DBResource::GetResourceStrings(kSubstitutes, 1, fonts);
  DBResource::GetResourceStrings(kSubstitutes, 2, others);
  // Names that are there already are not followed again, so that circles end.
  auto const add = [&](auto const& again, unistring const& wanted) -> void {
    for (std::size_t i = 0; i < std::min(fonts.size(), others.size()); ++i) {
      if (!fonts[i].CaseInsensitiveEqual(wanted) || std::count(names.begin(), names.end(), others[i]))
        continue;
      names.push_back(others[i]);
      again(again, others[i]);
    }
  };
  add(add, name);
}

// Languages that the table doesn't have get kRoman.
SystemFontID::CodeSet DBFontEntry::LocaleLanguageToCodeSet(Locale::Type language) noexcept {
  constexpr struct {
    std::int8_t language;
    std::uint8_t codeSet;
  } kCodeSets[] = {{17, 3}, {18, 3}, {28, 3}, {33, 3},  {35, 3}, {37, 3}, {38, 3}, {27, 1},
                   {31, 4}, {36, 2}, {44, 2}, {43, 13}, {45, 6}, {46, 5}, {76, 11}};
  for (auto const& row : kCodeSets) {
    if (row.language == language) return static_cast<SystemFontID::CodeSet>(row.codeSet);
  }
  return SystemFontID::kRoman;
}

// --- All fonts of a file -----------------------------------------------------------------------------------

DBFontCatalog::DBFontCatalog(DBFileUser& fileUser)
    : DBCatalog(fileUser, KFontList, KFontList, kPreloadAllMembers),
      M_DBNameList(static_cast<DBCatalog&>(*this)) {}

// A key of another length can't be a font's number, so its member gets kNoFont.
std::unique_ptr<DBCatalogMember> DBFontCatalog::MakeMember(HBAbstractKey const& key) {
  HBInt16Key font(DBFontEntry::kNoFont);
  if (key.Length() == font.Length()) static_cast<HBKey<3>&>(font) = key;
  return std::make_unique<DBFontEntry>(*this, font.GetValue());
}

// Numbers begin at 0; the last one stands for a font that is none yet.
DBError DBFontCatalog::GenerateMemberKey(HBAbstractKey& key) {
  HBPosition data;
  if (!IsOpen() || !GetDataPos(data)) return -1;
  // KSerNum keeps the highest number given so far, so that of a removed font isn't used again
  // while it stands. After 4 comes 5, and without a stored number 0. When kNoFont is reached, no
  // more are given.
  HBInt16Key last;
  bool const hasLast = data.Get(KSerNum, last) != HBPosition::kNoNode && last.Length() == 3;
  if (key.IsEmpty()) {
    std::uint32_t const next = hasLast ? last.GetValue() + 1u : 0;
    if (next >= DBFontEntry::kNoFont) return -1;
    key = HBInt16Key(static_cast<std::uint16_t>(next));
  } else if (MemberExists(key)) {
    return -1;
  } else if (hasLast && !(last < key)) {
    // A key that the caller chose raises the stored number only if it is higher: with 9 stored, 4
    // changes nothing, while 12 is written and 13 comes next.
    return 0;
  }
  data.Put(KSerNum, key);
  return 0;
}

// Names are derived where none is stored, so entries made by family name alone are found, too.
// Without a match font stays unchanged.
bool DBFontCatalog::SearchForPostScriptName(unistring const& name, std::uint16_t& font) {
  DBMemberTypedIterator<DBFontEntry> entries(*this, kByKey);
  while (DBFontEntry const* const entry = entries.GetNext()) {
    if (!entry->GetPostScriptName(true).CaseInsensitiveEqual(name)) continue;
    font = entry->GetFontId();
    return true;
  }
  return false;
}

std::vector<std::uint16_t> DBFontCatalog::GetFontsByName(unistring const& name) {
  std::vector<std::uint16_t> fonts;
  DBMemberTypedIterator<DBFontEntry> entries(*this, kByName);
  while (DBFontEntry const* const entry = entries.GetNext()) {
    if (entry->GetName().CaseInsensitiveEqual(name)) fonts.push_back(entry->GetFontId());
  }
  return fonts;
}

// The code set is only a preference: if no entry of that name has it, the first one is taken.
// False means that the name isn't there at all.
bool DBFontCatalog::SearchForNameAndCodeSet(unistring const& name, SystemFontID::CodeSet codeSet,
                                            std::uint16_t& font) {
  std::vector<std::uint16_t> const fonts = GetFontsByName(name);
  if (fonts.empty()) return false;
  auto const match = std::find_if(fonts.begin(), fonts.end(), [&](std::uint16_t candidate) {
    SystemFontID::CodeSet own = SystemFontID::kAnyCodeSet;
    DBFontEntry(*this, candidate).GetCodeSet(own);
    return own == codeSet;
  });
  font = match == fonts.end() ? fonts.front() : *match;
  return true;
}

// The order matters. A font that the system has is looked for by its PostScript name and added if
// allowed, before the family name is tried, which could lead to another font of the same family.
// Without create nothing is written.
bool DBFontCatalog::SearchForBestMatch(unistring const& name, SystemFontID::CodeSet codeSet,
                                       std::uint16_t& font, bool create) {
  if (SearchForPostScriptName(name, font)) return true;
  DBFontEntry entry(*this, DBFontEntry::kNoFont);
  if (SystemFontID const system = DBFontManager::Find(name, false)) {
    DBFontManager const& fonts = *DBFontManager::GetMgr();
    unistring const postScriptName = fonts.GetPostScriptName(system);
    if (!postScriptName.CaseInsensitiveEqual(name) && SearchForPostScriptName(postScriptName, font))
      return true;
    if (create && entry.CreateNewPostScriptEntry(postScriptName, fonts.GetFamilyName(system)) == 0) {
      font = entry.GetFontId();
      return true;
    }
    // Somebody else may have just added it.
    if (create && SearchForPostScriptName(postScriptName, font)) return true;
  }
  if (SearchForNameAndCodeSet(name, codeSet, font)) return true;
  DBFontEntry other(*this, DBFontEntry::kNoFont);
  if (!create) return false;
  // Creation may fail because another user has just added the same font, so the search is
  // repeated.
  if (other.CreateNewOrvikEntry(name, codeSet) != 0) return SearchForNameAndCodeSet(name, codeSet, font);
  font = other.GetFontId();
  return true;
}

void DBFontCatalog::FontIdToFontInfo(std::uint16_t font, StoredFontInfo& info) {
  DBFontEntry const entry(*this, font);
  info.familyName = entry.GetName();
  // For a number without an entry only familyName has been set; the other members of info keep
  // what they had.
  if (!entry.Exists()) return;
  info.fontID = font;
  SystemFontID::CodeSet codeSet;
  if (entry.GetCodeSet(codeSet)) info.codeSet = codeSet;
  info.postScriptName = entry.GetPostScriptName(true);
}

// The number is taken only if its entry still has the same two names, compared with the derived
// PostScript name, as FontIdToFontInfo gives it out. Otherwise the names decide, and a font that
// is missing is added. If that fails, too, the result is 0.
std::uint16_t DBFontCatalog::FontInfoToFontId(StoredFontInfo const& info) {
  DBFontEntry const entry(*this, info.fontID);
  if (entry.Exists() && entry.GetName() == info.familyName &&
      entry.GetPostScriptName(true) == info.postScriptName)
    return info.fontID;
  std::uint16_t font = 0;
  SearchForBestMatch(info.postScriptName.empty() ? info.familyName : info.postScriptName,
                     static_cast<SystemFontID::CodeSet>(info.codeSet), font, true);
  return font;
}

}  // namespace Velmar
