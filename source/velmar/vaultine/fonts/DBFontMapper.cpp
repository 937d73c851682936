#include "DBFontMapper.h"

#include "DBFileUser.h"
#include "DBResource.h"
#include "support/Thread.h"
#include "vaultine/catalog/Patience.h"
#include "vaultine/frame/ResourceKeys.h"

namespace Velmar {

// --- Between a file and the machine ------------------------------------------------------------------------

// By its own names first, then by those of fonts like it, at last by whatever the system takes for it.
DBFontMapper::Mapping DBFontMapper::Map(DBFontEntry const& entry) {
  unistring const name = entry.GetName();
  std::vector<unistring> candidates;
  if (unistring const postScriptName = entry.GetPostScriptName(true); !postScriptName.empty())
    candidates.push_back(postScriptName);
  for (std::size_t begin = 0; begin < name.size();) {
    std::size_t const end = std::min(name.find(u',', begin), name.size());
    candidates.emplace_back(name.substr(begin, end - begin));
    begin = end + 1;
  }
  for (unistring const& candidate : candidates) {
    if (SystemFontID const font = DBFontManager::Find(candidate, false)) return {font, name, "MATCH"};
    std::vector<unistring> substitutes;
    DBFontEntry::GetSubstituteNames(candidate, substitutes);
    for (unistring const& substitute : substitutes) {
      if (SystemFontID const font = DBFontManager::Find(substitute, false)) return {font, name, "SUBSTITUTE"};
    }
  }
  for (unistring const& candidate : candidates) {
    if (SystemFontID const font = DBFontManager::Find(candidate, true)) return {font, name, "SYSTEM"};
  }
  return {DBFontManager::Init().DocumentFont(), name, "MISSING"};
}

void DBFontMapper::UpdateCache() const {
  DBFontCatalog& catalog = mFileUser.GetFontCatalog();
  HBSerialKey<9> const modCount = catalog.GetModCount();  // others may add fonts while these are looked for
  if (!mToSystem.empty() && modCount == mModCount) return;
  DBMemberTypedIterator<DBFontEntry> entries(catalog, DBCatalog::kByKey);
  while (DBFontEntry const* const entry = entries.GetNext()) {
    std::uint16_t const font = entry->GetFontId();
    if (mToSystem.contains(font)) continue;
    Mapping const mapping = Map(*entry);
    mToSystem.emplace(font, mapping);
    mFromSystem.emplace(mapping.font, font);
  }
  mModCount = modCount;
}

void DBFontMapper::ClearCachedMapping() {
  mToSystem.clear();
  mFromSystem.clear();
}

std::uint32_t DBFontMapper::MapToSystem(std::uint16_t font) const {
  auto found = mToSystem.find(font);
  if (found == mToSystem.end()) {
    UpdateCache();
    found = mToSystem.find(font);
  }
  return found == mToSystem.end() ? DBFontManager::Init().DocumentFont() : found->second.font;
}

std::uint16_t DBFontMapper::MapFromSystem(std::uint32_t font) const {
  auto found = mFromSystem.find(font);
  if (found == mFromSystem.end()) {
    UpdateCache();
    found = mFromSystem.find(font);
  }
  if (found == mFromSystem.end()) {
    AddSystemFont(font);
    UpdateCache();
    found = mFromSystem.find(font);
  }
  if (found != mFromSystem.end()) return found->second;
  DBMemberTypedIterator<DBFontEntry> entries(mFileUser.GetFontCatalog(), DBCatalog::kByKey);
  DBFontEntry const* const first = entries.GetNext();
  return first ? first->GetFontId() : 0;
}

std::optional<std::uint16_t> DBFontMapper::FindName(unistring const& name) const {
  std::optional<std::uint16_t> first;
  for (auto const& [font, mapping] : mToSystem) {
    if (mapping.name == name && (!first || font < *first)) first = font;
  }
  return first;
}

// Where the machine has few fonts, one of them stands for many of a file: texts would come back from there in another one.
std::uint16_t DBFontMapper::MapFromFile(DBFontMapper const& other, std::uint16_t font) const {
  SystemFontID const system = other.MapToSystem(font);
  auto const found = other.mToSystem.find(font);
  if (found == other.mToSystem.end()) return MapFromSystem(system);
  unistring const& name = found->second.name;
  if (auto const same = FindName(name)) return *same;
  UpdateCache();
  if (auto const same = FindName(name)) return *same;
  DBFontEntry const source(other.mFileUser.GetFontCatalog(), font);
  SystemFontID::CodeSet codeSet = SystemFontID::kAnyCodeSet;
  source.GetCodeSet(codeSet);
  if (auto const added = AddFont(name, source.GetPostScriptName(false), codeSet)) return *added;
  UpdateCache();  // somebody else may have just added it
  auto const same = FindName(name);
  return same ? *same : MapFromSystem(system);
}

std::optional<std::uint16_t> DBFontMapper::AddFont(unistring const& name, unistring const& postScriptName,
                                                   SystemFontID::CodeSet codeSet) const {
  if (GetPatience(mFileUser) == 0) return {};  // its own thread keeps changes off the file
  DBFontEntry entry(mFileUser.GetFontCatalog(), DBFontEntry::kNoFont);
  if (entry.InternalCreateNewEntry(name, postScriptName, codeSet) != 0) return {};
  return entry.GetFontId();
}

void DBFontMapper::AddSystemFont(SystemFontID font) const {
  DBFontManager const& fonts = DBFontManager::Init();
  // Without it the text gets the file's first font.
  static_cast<void>(
      AddFont(fonts.GetFamilyName(font), fonts.GetPostScriptName(font), fonts.GetCodeSet(font)));
}

unistring DBFontMapper::GetFamilyName(std::uint16_t font) const {
  return DBFontEntry(mFileUser.GetFontCatalog(), font).GetName();
}

unistring DBFontMapper::GetPostScriptName(std::uint16_t font) const {
  unistring name = DBFontEntry(mFileUser.GetFontCatalog(), font).GetPostScriptName(true);
  return name.empty() ? DBFontManager::Init().GetPostScriptName(MapToSystem(font)) : name;
}

// --- The machine's -----------------------------------------------------------------------------------------

DBFontManager& DBFontManager::Init() {
  static std::mutex mutex;
  if (DBFontManager* const manager = GetMgr()) return *manager;
  std::lock_guard const lock(mutex);
  if (!GetMgr()) {
    auto* const manager = new DBFontManager;  // never freed: any thread may ask it until the process ends
    manager->SystemFontManager::Init();
    manager->InitDefaults();
    sManager = manager;
  }
  return *GetMgr();
}

void DBFontManager::InitDefaults() {
  unistring const usual(u"Arial");
  if (unistring const name = GetMessageText(1506); !name.empty()) mDocumentFont = GetFontByName(name, true);
  if (!mDocumentFont) mDocumentFont = GetFontByName(usual, true);
  mDocumentFontSize = static_cast<std::int16_t>(GetMessageText(1507).StringToNum());
  unistring const chrome = GetSmallCaptionFontName();
  mChromeFont = GetFontByName(chrome.empty() ? usual : chrome, true);
  if (!mChromeFont) mChromeFont = mDocumentFont;
  mChromeFontSize = static_cast<std::int16_t>(GetMessageText(1505).StringToNum());
}

void DBFontManager::EnsureMenuListIsBuilt(bool wait) {
  static std::mutex mutex;
  DBFontManager& manager = Init();
  if (manager.IsMenuListBuilt()) return;
  std::lock_guard const lock(mutex);
  if (manager.IsMenuListBuilt()) return;
  manager.RebuildMenuListAsync({});
  if (wait) manager.WaitUntilMenuListIsBuilt();
}

}  // namespace Velmar
