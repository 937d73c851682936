#pragma once

#include <cstdint>
#include <optional>
#include <unordered_map>

#include "DBFontCatalog.h"

namespace Velmar {

// Which fonts of the machine stand for those of a file. What was mapped once stays so until
// ClearCachedMapping. One thread at a time, as its file user.
class VELMAR_EXPORT DBFontMapper : public FontMapper {
public:
  explicit DBFontMapper(DBFileUser& fileUser) noexcept : mFileUser(fileUser) {}
  DBFileUser& GetFileUser() const noexcept { return mFileUser; }
  std::uint32_t MapToSystem(std::uint16_t font) const override;
  std::uint16_t MapFromSystem(std::uint32_t font) const override;  // adds it to the file if need be
  // The same font as in another file, also when the machine has none of that name.
  std::uint16_t MapFromFile(DBFontMapper const& other, std::uint16_t font) const;
  unistring GetFamilyName(std::uint16_t font) const override;
  unistring GetPostScriptName(std::uint16_t font) const override;
  void ClearCachedMapping();

private:
  struct Mapping {
    SystemFontID font;
    unistring name;
    char const* status;  // MATCH, SUBSTITUTE, SYSTEM or MISSING
  };
  void UpdateCache() const;
  static Mapping Map(DBFontEntry const& entry);
  std::optional<std::uint16_t> FindName(unistring const& name) const;
  std::optional<std::uint16_t> AddFont(unistring const& name, unistring const& postScriptName,
                                       SystemFontID::CodeSet codeSet) const;
  void AddSystemFont(SystemFontID font) const;

  DBFileUser& mFileUser;
  mutable HBSerialKey<9> mModCount;
  mutable std::unordered_map<std::uint16_t, Mapping> mToSystem;
  mutable std::unordered_map<std::uint32_t, std::uint16_t> mFromSystem;
};

// Changes the fonts of a text that goes from one file to another.
class VELMAR_EXPORT DBFontStyleTranslator : public StyleTranslator {
public:
  DBFontStyleTranslator(DBFontMapper const& from, DBFontMapper const& to) noexcept : mFrom(from), mTo(to) {}
  void Translate(ParagraphStyle&) override {}
  void Translate(CharacterStyle& style) override {
    if (style.mask & CharacterStyle::kFont) style.font = mTo.MapFromFile(mFrom, style.font);
  }

private:
  DBFontMapper const& mFrom;
  DBFontMapper const& mTo;
};

// The fonts of the machine, with those that applications begin with. Read when somebody first asks for a
// font.
class VELMAR_EXPORT DBFontManager : public SystemFontManager {
public:
  static DBFontManager* GetMgr() noexcept {
    return static_cast<DBFontManager*>(sManager.load());
  }  // null before Init
  static DBFontManager& Init();
  static void EnsureMenuListIsBuilt(bool wait);
  static SystemFontID Find(unistring const& name, bool substitute,
                           SystemFontID::CodeSet codeSet = SystemFontID::kAnyCodeSet) {
    return Init().GetFontByName(name, substitute, codeSet);
  }

  SystemFontID ChromeFont() const noexcept { return mChromeFont; }
  SystemFontID DocumentFont() const noexcept { return mDocumentFont; }
  std::int16_t ChromeFontSize() const noexcept { return mChromeFontSize; }
  std::int16_t DocumentFontSize() const noexcept { return mDocumentFontSize; }

private:
  void InitDefaults();

  SystemFontID mChromeFont;
  std::int16_t mChromeFontSize = 0;
  SystemFontID mDocumentFont;
  std::int16_t mDocumentFontSize = 0;
};

}  // namespace Velmar
