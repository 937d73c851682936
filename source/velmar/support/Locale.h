#pragma once

#include <cstdint>
#include <functional>
#include <string_view>

#include "support/Error.h"
#include "support/Unistring.h"

namespace Velmar {

class International;
class SwapIStream;
class SwapOStream;
class TextBuffer;

// A language with its formats: how the texts of numbers, dates and times are read and written, and how texts
// sort. As cheap to copy as a pointer; the settings behind it are shared, never change and are never freed,
// so any thread may use them, also while the process ends.
class VELMAR_EXPORT Locale {
public:
  // The numbers stand in files: never change one. Other languages are converted from their number.
  enum Type : std::int8_t {
    kNone = 0,     // no override: the file's own language
    kSystem = 1,   // language and formats of the environment; reports the type of that language
    kExact = 2,    // SQL and ids: 2024-05-07 13:04:05, "." and no grouping, sorts by code units
    kGeneral = 4,  // names in catalogs and texts kept for translation: the formats of kExact, general sorting
    kEnglish = 21,
    kFrench = 25,
    kGerman = 26,
    kJapanese = 31,
    kSwedish = 41,
    kTurkish = 43,
    kKorean = 76,
  };

  Locale() noexcept { SetLocaleToSystem(); }
  Locale(Type type) noexcept;
  explicit Locale(International const& international) noexcept : mInternational(&international) {}

  void SetLocaleToSystem() noexcept;

  International const& international() const noexcept { return *mInternational; }
  International const* operator->() const noexcept { return mInternational; }
  Type GetType() const noexcept;

  // The settings of a language that neither user nor system change; English for an unknown number.
  static International const& FixedInternationals(Type type) noexcept;

  // Numbers, dates and times have the same form in both: no text needs to be translated.
  bool Equivalent(Locale const& other) const noexcept;
  // The same language, where numbers, dates and times are written as in the other one.
  Locale WithFormatsOf(Locale const& other) const;
  bool IsSameLanguage(Locale const& other) const noexcept { return GetType() == other.GetType(); }

  // A file keeps the settings themselves, since its numbers and dates are stored as texts in these formats.
  // A record that can't be read leaves the locale as it was.
  void Write(SwapOStream& stream) const;
  Error Read(SwapIStream& stream);

  // English names of the languages, "Exact" and "General"; read without regard to case, kNone when unknown.
  static Type GetTypeFromNonLocalizedLanguage(std::u16string_view name) noexcept;
  static Type GetTypeFromNonLocalizedName(std::u16string_view name) noexcept {
    return GetTypeFromNonLocalizedLanguage(name);
  }
  static unistring GetNonLocalizedLanguage(Type type);

  // Equal settings are one object, so its address serves as the key of a cache.
  friend bool operator==(Locale const&, Locale const&) noexcept = default;
  friend bool operator<(Locale const& a, Locale const& b) noexcept {
    return std::less<>()(a.mInternational, b.mInternational);
  }

private:
  International const* mInternational;
};

// The settings that a file keeps with its locale.
struct LocaleFormats {
  enum DateOrder : std::uint8_t { kMDY = 0, kDMY = 1, kYMD = 2, kMYD = 3, kDYM = 4, kYDM = 5 };
  enum Flags : std::uint8_t {
    kTwoDigitMonth = 1,
    kTwoDigitDay = 2,
    kTwoDigitHour = 4,
    k24Hours = 8,
    kDesignatorAfterTime = 16,
  };

  char16_t decimalSeparator = u'.';
  char16_t groupingSeparator = 0;  // 0: digits aren't grouped
  char16_t listSeparator = u';';
  char16_t dateSeparator = u'-';
  char16_t timeSeparator = u':';
  std::uint8_t dateOrder = kYMD;
  std::uint8_t flags = kTwoDigitMonth | kTwoDigitDay | kTwoDigitHour | k24Hours | kDesignatorAfterTime;
  std::uint8_t firstWeekday = 1;
  unistring am;
  unistring pm;

  friend bool operator==(LocaleFormats const&, LocaleFormats const&) noexcept = default;
};

struct LanguageNames;

// The settings and the sorting of a language. Reached through a Locale; lives as long as the process.
class VELMAR_EXPORT International {
public:
  International(Locale::Type type, LocaleFormats formats);
  International(International const&) = delete;
  International& operator=(International const&) = delete;

  Locale::Type GetType() const noexcept { return mType; }
  LocaleFormats const& GetFormats() const noexcept { return mFormats; }

  char16_t GetDecimalSeparator() const noexcept { return mFormats.decimalSeparator; }
  char16_t GetGroupingSeparator() const noexcept { return mFormats.groupingSeparator; }
  // ";" separates everywhere too.
  char16_t GetListSeparator() const noexcept { return mFormats.listSeparator; }
  char16_t GetDateSeparator() const noexcept { return mFormats.dateSeparator; }
  char16_t GetTimeSeparator() const noexcept { return mFormats.timeSeparator; }
  char16_t GetTimeDecimalSeparator() const noexcept { return mFormats.decimalSeparator; }

  int GetDateOrder() const noexcept { return mFormats.dateOrder; }
  bool HasTwoDigitMonth() const noexcept { return mFormats.flags & LocaleFormats::kTwoDigitMonth; }
  bool HasTwoDigitDay() const noexcept { return mFormats.flags & LocaleFormats::kTwoDigitDay; }
  bool HasTwoDigitHour() const noexcept { return mFormats.flags & LocaleFormats::kTwoDigitHour; }
  bool Has24Hours() const noexcept { return mFormats.flags & LocaleFormats::k24Hours; }
  bool IsDesignatorAfterTime() const noexcept { return mFormats.flags & LocaleFormats::kDesignatorAfterTime; }
  unistring const& GetAMDesignator() const noexcept { return mFormats.am; }
  unistring const& GetPMDesignator() const noexcept { return mFormats.pm; }

  // Weekdays count from 1 for Sunday, months from 1; an empty name for any other number.
  int GetFirstWeekday() const noexcept { return mFormats.firstWeekday; }
  std::u16string_view GetShortWeekdayName(int weekday) const noexcept;
  std::u16string_view GetWeekdayName(int weekday) const noexcept;
  std::u16string_view GetMonthName(int month) const noexcept;

  // Writes the sort key of a text: bytes that order as the language does. `length` holds the room (at most
  // 253) and then the bytes written. False when the key was cut short; such values are filed a second time by
  // their callers. Level 1 gives the letters without their accents. The index flag changes nothing, so that
  // the keys of a sort can be looked up among those of an index.
  bool MakeKey(unsigned char* out, unsigned char& length, TextBuffer const& text, unsigned start,
               unsigned count, bool indexFlag, int level) const;
  bool MakeKey(unistring const& text, unsigned char* out, unsigned char& length, bool indexFlag,
               int level) const;

  // The sign of the order of the uncut keys.
  int Compare(std::u16string_view a, std::u16string_view b) const;

private:
  Locale::Type mType;
  LocaleFormats mFormats;
  LanguageNames const* mNames;
};

// Compares under the system's locale.
VELMAR_EXPORT int InternationalCompare(std::u16string_view a, std::u16string_view b);

// Recognises name keys of an older form in catalogs. No file of this system holds any, so none ever matches.
class Catalog_International {
public:
  template <class... Keys>
  static constexpr bool OlderNameKeyCompare(Keys const&...) noexcept {
    return false;
  }
};

inline Locale::Type Locale::GetType() const noexcept { return mInternational->GetType(); }

}  // namespace Velmar
