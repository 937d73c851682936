#include <fontconfig/fontconfig.h>

#include <algorithm>
#include <memory>

#include "support/Fonts.h"
#include "support/Freer.h"
#include "support/MemoryReserve.h"
#include "support/SignalBlock.h"

namespace Velmar {

std::atomic<SystemFontManager*> SystemFontManager::sManager{nullptr};

namespace {

using Pattern = std::unique_ptr<FcPattern, Freer<FcPatternDestroy>>;
using FontSet = std::unique_ptr<FcFontSet, Freer<FcFontSetDestroy>>;
using ObjectSet = std::unique_ptr<FcObjectSet, Freer<FcObjectSetDestroy>>;

// A font serves a code set when it has the letters of this language.
constexpr std::pair<SystemFontID::CodeSet, char const*> kLanguages[] = {
    {SystemFontID::kRoman, "en"},
    {SystemFontID::kJapanese, "ja"},
    {SystemFontID::kKorean, "ko"},
    {SystemFontID::kTraditionalChinese, "zh-tw"},
    {SystemFontID::kSimplifiedChinese, "zh-cn"},
    {SystemFontID::kGreek, "el"},
    {SystemFontID::kCyrillic, "ru"},
    {SystemFontID::kCentralEuropean, "pl"},
    {SystemFontID::kTurkish, "tr"},
};

unistring GetText(FcPattern const* pattern, char const* object, int i = 0) {
  FcChar8* text = nullptr;
  return FcPatternGetString(pattern, object, i, &text) == FcResultMatch
             ? unistring::FromUTF8(reinterpret_cast<char const*>(text))
             : unistring();
}

int GetProperty(FcPattern const* pattern, char const* object) {
  int number = 0;
  static_cast<void>(FcPatternGetInteger(pattern, object, 0, &number));
  return number;
}

// How far a font is from the plain one of its family.
int Plainness(FcPattern const* pattern) {
  return std::abs(GetProperty(pattern, FC_WEIGHT) - FC_WEIGHT_REGULAR) +
         std::abs(GetProperty(pattern, FC_SLANT)) +
         std::abs(GetProperty(pattern, FC_WIDTH) - FC_WIDTH_NORMAL);
}

Pattern MatchFont(unistring const& name) {
  Pattern const wanted(FcPatternCreate());
  FcPatternAddString(wanted.get(), FC_FAMILY, reinterpret_cast<FcChar8 const*>(name.ToUTF8().c_str()));
  FcConfigSubstitute(nullptr, wanted.get(), FcMatchPattern);
  FcDefaultSubstitute(wanted.get());
  FcResult result;
  return Pattern(FcFontMatch(nullptr, wanted.get(), &result));
}

}  // namespace

SystemFontManager::~SystemFontManager() {
  if (mBuilder.joinable()) mBuilder.join();
}

void SystemFontManager::Init() {
  FcInit();
  FcInitBringUptoDate();
  Pattern const all(FcPatternCreate());
  ObjectSet const objects(
      FcObjectSetBuild(FC_FAMILY, FC_POSTSCRIPT_NAME, FC_LANG, FC_WEIGHT, FC_SLANT, FC_WIDTH, nullptr));
  FontSet const found(FcFontList(nullptr, all.get(), objects.get()));
  if (!found) return;
  std::vector<std::pair<int, FcPattern const*>> sorted;
  for (int i = 0; i < found->nfont; ++i) sorted.emplace_back(Plainness(found->fonts[i]), found->fonts[i]);
  std::stable_sort(sorted.begin(), sorted.end(),
                   [](auto const& a, auto const& b) { return a.first < b.first; });

  std::lock_guard const lock(mMutex);
  for (auto const& [plainness, pattern] : sorted) {
    Font font{GetText(pattern, FC_FAMILY), GetText(pattern, FC_POSTSCRIPT_NAME), {}};
    if (font.family.empty()) continue;
    if (font.postScriptName.empty()) font.postScriptName = font.family;
    // A name that two files share leads to the first, and numbers once given out stay.
    SystemFontID const id(static_cast<std::uint32_t>(mFonts.size() + 1));
    if (!mByPostScriptName.emplace(font.postScriptName, id).second) continue;
    FcLangSet* languages = nullptr;
    if (FcPatternGetLangSet(pattern, FC_LANG, 0, &languages) == FcResultMatch) {
      for (auto const& [codeSet, language] : kLanguages) {
        if (FcLangSetHasLang(languages, reinterpret_cast<FcChar8 const*>(language)) != FcLangDifferentLang) {
          font.codeSets.push_back(codeSet);
        }
      }
    }
    // A family has a name in each of its languages.
    for (int i = 0; !GetText(pattern, FC_FAMILY, i).empty(); ++i)
      mByFamily.emplace(GetText(pattern, FC_FAMILY, i), id);
    mFonts.push_back(std::move(font));
  }
}

SystemFontID SystemFontManager::Find(unistring const& name, SystemFontID::CodeSet codeSet) const {
  auto const serves = [&](SystemFontID id) {
    auto const& codeSets = mFonts[id - 1].codeSets;
    return codeSet == SystemFontID::kAnyCodeSet ||
           std::find(codeSets.begin(), codeSets.end(), codeSet) != codeSets.end();
  };
  auto const exact = mByPostScriptName.find(name);
  if (exact != mByPostScriptName.end() && serves(exact->second)) return exact->second;
  auto const [begin, end] = mByFamily.equal_range(name);
  auto const found = std::find_if(begin, end, [&](auto const& entry) { return serves(entry.second); });
  return found == end ? SystemFontID() : found->second;
}

SystemFontID SystemFontManager::GetFontByName(unistring const& name, bool substitute,
                                              SystemFontID::CodeSet codeSet) {
  if (name.empty()) return {};
  {
    std::lock_guard const lock(mMutex);
    SystemFontID const found = Find(name, codeSet);
    if (found || !substitute) return found;
  }
  Pattern const match = MatchFont(name);
  if (!match) return {};
  std::lock_guard const lock(mMutex);
  SystemFontID const found = Find(GetText(match.get(), FC_POSTSCRIPT_NAME), SystemFontID::kAnyCodeSet);
  return found ? found : Find(GetText(match.get(), FC_FAMILY), SystemFontID::kAnyCodeSet);
}

unistring SystemFontManager::GetFamilyName(SystemFontID font) const {
  std::lock_guard const lock(mMutex);
  return font && font <= mFonts.size() ? mFonts[font - 1].family : unistring();
}

unistring SystemFontManager::GetPostScriptName(SystemFontID font) const {
  std::lock_guard const lock(mMutex);
  return font && font <= mFonts.size() ? mFonts[font - 1].postScriptName : unistring();
}

SystemFontID::CodeSet SystemFontManager::GetCodeSet(SystemFontID font) const {
  std::lock_guard const lock(mMutex);
  bool const known = font && font <= mFonts.size() && !mFonts[font - 1].codeSets.empty();
  return known ? mFonts[font - 1].codeSets[0] : SystemFontID::kAnyCodeSet;
}

unistring SystemFontManager::GetSmallCaptionFontName() {
  Pattern const match = MatchFont(u"system-ui");
  unistring const name = match ? GetText(match.get(), FC_FAMILY) : unistring();
  return name.empty() ? unistring(u"Arial") : name;
}

// --- The list for menus ------------------------------------------------------------------------------------

bool SystemFontManager::IsMenuListBuilt() const {
  std::lock_guard const lock(mMutex);
  return mIsMenuListBuilt;
}

std::vector<unistring> SystemFontManager::GetMenuList() const {
  std::lock_guard const lock(mMutex);
  return mMenuList;
}

void SystemFontManager::RebuildMenuListAsync(std::function<void()> whenBuilt) {
  if (mBuilder.joinable()) mBuilder.join();
  {
    std::lock_guard const lock(mMutex);
    mIsMenuListBuilt = false;
  }
  SignalBlock const signals;
  mBuilder = std::thread([this, whenBuilt = std::move(whenBuilt)] {
    MemoryReserve const reserve;  // others wait for the list
    Init();
    {
      std::lock_guard const lock(mMutex);
      mMenuList.clear();
      for (Font const& font : mFonts) mMenuList.push_back(font.family);
      std::sort(mMenuList.begin(), mMenuList.end(), IgnoringCase());
      mMenuList.erase(std::unique(mMenuList.begin(), mMenuList.end()), mMenuList.end());
      mIsMenuListBuilt = true;
    }
    mMenuListBuilt.notify_all();
    if (whenBuilt) whenBuilt();
    Notify();
  });
}

void SystemFontManager::WaitUntilMenuListIsBuilt() {
  std::unique_lock lock(mMutex);
  mMenuListBuilt.wait(lock, [this] { return mIsMenuListBuilt; });
}

}  // namespace Velmar
