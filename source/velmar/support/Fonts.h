#pragma once

#include <atomic>
#include <condition_variable>
#include <cstdint>
#include <functional>
#include <map>
#include <mutex>
#include <thread>
#include <vector>

#include "support/Export.h"
#include "support/NotificationSubject.h"
#include "support/Text.h"
#include "support/Unistring.h"

namespace Velmar {

// A font of the machine, by a number that it keeps until the process ends; 0 is none.
class SystemFontID {
public:
  // The writing that a font is chosen for.
  enum CodeSet : std::uint8_t {
    kRoman = 0,
    kGreek = 1,
    kCyrillic = 2,
    kCentralEuropean = 3,
    kJapanese = 4,
    kTraditionalChinese = 5,
    kSimplifiedChinese = 6,
    kKorean = 11,
    kTurkish = 13,
    kAnyCodeSet = 254,
  };

  constexpr SystemFontID(std::uint32_t number = 0) noexcept : mNumber(number) {}
  constexpr operator std::uint32_t() const noexcept { return mNumber; }

private:
  std::uint32_t mNumber;
};

// A font as styled text stores it.
struct StoredFontInfo {
  unistring familyName;
  std::uint16_t fontID = 0;
  std::uint8_t codeSet = SystemFontID::kAnyCodeSet;
  unistring postScriptName;
};

// The fonts of the machine. The engine installs the process's one; any thread may ask it.
class VELMAR_EXPORT SystemFontManager : public NotificationSubject {
public:
  static std::atomic<SystemFontManager*> sManager;  // none until then

  SystemFontManager() = default;
  ~SystemFontManager() override;
  void Init();  // called again, takes in the fonts that were installed since

  // By family or PostScript name, without regard to case. A stand-in may answer only when `substitute` is
  // set; it then finds something for every name, as long as there are fonts.
  SystemFontID GetFontByName(unistring const& name, bool substitute,
                             SystemFontID::CodeSet codeSet = SystemFontID::kAnyCodeSet);
  unistring GetFamilyName(SystemFontID font) const;
  unistring GetPostScriptName(SystemFontID font) const;  // finds the same font again
  SystemFontID::CodeSet GetCodeSet(SystemFontID font) const;
  static unistring GetSmallCaptionFontName();

  // The families for a menu, in order. Observers are told when a new list is there.
  bool IsMenuListBuilt() const;
  void RebuildMenuListAsync(std::function<void()> whenBuilt);
  void WaitUntilMenuListIsBuilt();
  std::vector<unistring> GetMenuList() const;

private:
  struct Font {
    unistring family;
    unistring postScriptName;
    std::vector<SystemFontID::CodeSet> codeSets;
  };
  struct IgnoringCase {
    bool operator()(unistring const& a, unistring const& b) const noexcept {
      return a.CaseInsensitiveCompare(b) < 0;
    }
  };
  SystemFontID Find(unistring const& name, SystemFontID::CodeSet codeSet) const;

  mutable std::mutex mMutex;
  std::vector<Font> mFonts;  // by number, from 1
  std::map<unistring, SystemFontID, IgnoringCase> mByPostScriptName;
  std::multimap<unistring, SystemFontID, IgnoringCase> mByFamily;  // the plainest of each family first
  std::vector<unistring> mMenuList;
  bool mIsMenuListBuilt = false;
  std::condition_variable mMenuListBuilt;
  std::thread mBuilder;
};

// Between the font numbers of a file and the fonts of the system. This base knows no fonts, and serves texts
// without a file.
class VELMAR_EXPORT FontMapper {
public:
  virtual ~FontMapper() = default;
  virtual std::uint32_t MapToSystem(std::uint16_t /*font*/) const { return 0; }
  virtual std::uint16_t MapFromSystem(std::uint32_t /*font*/) const { return 0; }
  virtual unistring GetFamilyName(std::uint16_t /*font*/) const { return {}; }
  virtual unistring GetPostScriptName(std::uint16_t /*font*/) const { return {}; }
};

// Changes styles on their way from one file to another.
class VELMAR_EXPORT StyleTranslator {
public:
  virtual ~StyleTranslator() = default;
  virtual void Translate(ParagraphStyle& style) = 0;
  virtual void Translate(CharacterStyle& style) = 0;
};

}  // namespace Velmar
