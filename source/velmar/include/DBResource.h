#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <vector>

#include "HBKey.h"
#include "support/Error.h"
#include "support/Locale.h"

namespace Velmar {

class DBBinaryData;
class DBError;
class HBFile;
class HBPosition;

// Takes the texts of a category one after the other; says whether it wants more.
class VELMAR_EXPORT DBResourceStringRetriever {
public:
  virtual ~DBResourceStringRetriever() = default;
  virtual bool operator()(unistring const& text, std::int32_t position) = 0;
};

// The engine's texts for people: an ordinary database file, open from the start of the engine to its
// shutdown. Any thread may ask for texts in between; without the file all of them are empty.
class VELMAR_EXPORT DBResource {
public:
  using Row = std::vector<unistring>;

  static unistring const kResourceFileName;

  static bool OpenResource();
  static bool CloseResource();

  // Strings of a category are numbered from 0, and each can have several variants.
  static unistring GetResourceString(std::uint32_t category, std::uint64_t id, std::uint32_t variant);
  // The same with "_" for "&".
  static unistring GetWpfLabelString(std::uint32_t category, std::uint64_t id, std::uint32_t variant);
  static std::uint32_t GetStringCount(std::uint32_t category);
  static unistring GetCategoryName(std::uint32_t category, std::uint32_t variant, std::int16_t id);
  static bool GetResourceStrings(std::uint32_t category, std::uint32_t variant,
                                 std::vector<unistring>& texts);
  static bool GetResourceStringToIdMap(std::uint32_t category, std::uint32_t variant,
                                       std::map<unistring, std::int32_t>& ids);
  // The number of strings when none matches, -1 for a missing category.
  static std::int32_t GetIdOfFirstMatchingResourceString(std::uint32_t category, std::uint32_t variant,
                                                         unistring const& text);
  static Locale::Type GetLocaleTypeOfResources();
  // What an application may show while it closes; 10 when the resources have no such picture.
  static DBError GetRuntimeClosingSplashImage(DBBinaryData& picture);

  // The strings whose number variant holds `filter` + 1, in the order of the resources' language.
  static void GetSortedStringsByCategory(std::uint32_t category, std::uint32_t numberVariant,
                                         std::uint32_t textVariant, std::uint16_t filter,
                                         std::vector<unistring>& texts, bool needsName);
  static void GetSortedStringsByCategory(std::uint32_t category, std::uint32_t numberVariant,
                                         std::uint16_t filter, std::vector<Row>& rows, bool sort);
  // The names of all functions of the formula language.
  static void GetAllCalcFunctStrings(std::vector<unistring>& names);
  static void GetAllCalcFunctStrings(std::vector<Row>& rows, bool sort);

  // Replaces U+007F and the number wherever they stand; what was put in is not looked at again.
  static void SetParamText(unistring& text, unistring const& parameter, std::int16_t number);
  static void SetParamText(unistring& text, std::vector<unistring> const& parameters);
  static unistring SetParamText(std::uint32_t category, std::uint64_t id, std::uint32_t variant,
                                unistring const& parameter, std::int16_t number);
  static unistring SetParamText(std::uint32_t category, std::uint64_t id, std::uint32_t variant,
                                std::vector<unistring> const& parameters);

private:
  static std::int32_t WalkCategory(std::uint32_t category, std::uint32_t variant,
                                   DBResourceStringRetriever& retriever);
  static void GetCalcFunctStrings(std::uint32_t category, std::vector<unistring>& names);
  static void GetCalcFunctStrings(std::uint32_t category, std::vector<Row>& rows, bool sort, bool strict);

  static std::unique_ptr<HBFile>& sResourceFile;
  static std::unique_ptr<HBPosition>& sResourceRootPosition;
};

// Texts that are asked for again and again. They stay where they are as long as their cacher.
class VELMAR_EXPORT DBResourceCacher {
public:
  unistring const& GetResourceString(std::uint32_t category, std::uint64_t id, std::uint32_t variant);
  unistring SetParamText(std::uint32_t category, std::uint64_t id, std::uint32_t variant,
                         unistring const& parameter, std::int16_t number);
  unistring SetParamText(std::uint32_t category, std::uint64_t id, std::uint32_t variant,
                         std::vector<unistring> const& parameters);

  static std::unique_ptr<DBResourceCacher>& sDefaultResourceCacher;  // the engine frame's own

private:
  std::map<std::uint32_t, unistring> mTexts;
};

}  // namespace Velmar
