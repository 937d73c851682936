#pragma once

#include <cstdint>
#include <optional>
#include <vector>

#include "DBMemberOrdering.h"
#include "support/Clock.h"
#include "support/Fonts.h"

namespace Velmar {

class DBFontCatalog;

// A font that styled texts of a file name by its number. Its name may list several, with "," between them.
// Entries are never deleted, since any text may use them.
class VELMAR_EXPORT DBFontEntry : public DBCatalogMember {
public:
  static constexpr std::uint16_t kNoFont = 0xFFFF;

  DBFontEntry(DBFontCatalog& catalog, std::uint16_t font);
  std::uint16_t GetFontId() const noexcept;
  DBError SetName(unistring const& name) override;
  unistring GetPostScriptName(bool derive) const;  // from the fonts of the machine, where none is stored
  DBError SetPostScriptName(unistring const& name);
  bool GetCodeSet(SystemFontID::CodeSet& codeSet) const;
  void SetCodeSet(SystemFontID::CodeSet codeSet);
  // Add the entry to its catalog, which need not be open.
  DBError CreateNewOrvikEntry(unistring const& name, SystemFontID::CodeSet codeSet);
  DBError CreateNewPostScriptEntry(unistring const& postScriptName, unistring const& familyName);
  DBError Delete(InteractiveErrorHandler* = nullptr) override { return -1; }

  // Fonts that look like it, the nearest first.
  static void GetSubstituteNames(unistring const& name, std::vector<unistring>& names);
  static SystemFontID::CodeSet LocaleLanguageToCodeSet(Locale::Type language) noexcept;

protected:
  DBError DoCommitProcessing(InteractiveErrorHandler* handler) override;  // 12: there is one just like it

private:
  friend class DBFontMapper;
  DBError InternalCreateNewEntry(unistring const& familyName, unistring const& postScriptName,
                                 SystemFontID::CodeSet codeSet);
  DBError CreateInOpenCatalog(unistring const& familyName, unistring const& postScriptName,
                              SystemFontID::CodeSet codeSet);
};

// The fonts that styled texts of a file name, each by a number that stays.
class VELMAR_EXPORT DBFontCatalog : public DBCatalog, public M_DBNameList {
public:
  explicit DBFontCatalog(DBFileUser& fileUser);

  std::unique_ptr<DBCatalogMember> MakeMember(HBAbstractKey const& key) override;
  bool ValidateMemberKey(HBAbstractKey const& key) const override { return key.Length() <= 3; }
  DBError GenerateMemberKey(HBAbstractKey& key) override;  // -1 while it is closed, or when no number is left

  // `create` adds the font when the file does not have it. False: there is none, and nothing is given.
  bool SearchForBestMatch(unistring const& name, SystemFontID::CodeSet codeSet, std::uint16_t& font,
                          bool create);
  bool SearchForPostScriptName(unistring const& name, std::uint16_t& font);
  bool SearchForNameAndCodeSet(unistring const& name, SystemFontID::CodeSet codeSet, std::uint16_t& font);
  std::vector<std::uint16_t> GetFontsByName(unistring const& name);
  void FontIdToFontInfo(std::uint16_t font, StoredFontInfo& info);
  std::uint16_t FontInfoToFontId(StoredFontInfo const& info);

private:
  friend class DBFontEntry;
  std::optional<Tick> mRefused;  // when somebody has last waited in vain to add a font
};

}  // namespace Velmar
