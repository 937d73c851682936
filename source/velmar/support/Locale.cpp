#include "support/Locale.h"

#include <algorithm>
#include <cstdlib>
#include <memory>
#include <mutex>
#include <vector>

#include "support/Collation.h"
#include "support/LanguageTable.h"
#include "support/Streams.h"
#include "support/SystemFormats.h"
#include "support/Text.h"
#include "support/Unicode.h"

namespace Velmar {

// The record of a locale in a file, which never changes:
//
//    0   u8       version, 1
//    1   u8       type
//    2   u16 x 5  separators: decimal, grouping (0: none), list, date, time
//   12   u8       date order
//   13   u8       flags
//   14   u8       first weekday
//   15   text     AM
//        text     PM
//
// English: 01 15  002E 002C 002C 002F 003A  00 10 01  02 41 4D  02 50 4D

namespace {

constexpr std::uint8_t kRecordVersion = 1;

constexpr int kTypeCount = 128;

LanguageRow const& FindRow(int type) noexcept {
  LanguageRow const* english = nullptr;
  for (LanguageRow const& row : GetLanguageTable()) {
    if (row.type == type) return row;
    if (row.type == Locale::kEnglish) english = &row;
  }
  return *english;
}

LocaleFormats MakeFormats(LanguageRow const& row) {
  LocaleFormats formats;
  formats.decimalSeparator = row.separators[0];
  formats.groupingSeparator = row.separators[1];
  formats.listSeparator = row.separators[2];
  formats.dateSeparator = row.separators[3];
  formats.timeSeparator = row.separators[4];
  formats.dateOrder = row.dateOrder;
  formats.flags = row.flags;
  formats.firstWeekday = row.firstWeekday;
  formats.am = row.am;
  formats.pm = row.pm;
  return formats;
}

// All settings in use. Never destroyed: values with a locale outlive the library's shutdown.
class Settings {
public:
  static Settings& Get() noexcept {
    static Settings& settings = *new Settings;
    return settings;
  }

  International const& GetFixed(int type) const noexcept {
    return *(type > 0 && type < kTypeCount && mFixed[type] ? mFixed[type] : mFixed[Locale::kEnglish]);
  }

  // One object for equal settings, so that locales can be compared by address.
  International const& Share(Locale::Type type, LocaleFormats formats) {
    International const& fixed = GetFixed(type);
    if (fixed.GetType() == type && fixed.GetFormats() == formats) return fixed;
    std::lock_guard lock(mMutex);
    for (auto const& other : mOthers) {
      if (other->GetType() == type && other->GetFormats() == formats) return *other;
    }
    return *mOthers.emplace_back(std::make_unique<International>(type, std::move(formats)));
  }

private:
  Settings() {
    for (LanguageRow const& row : GetLanguageTable()) {
      mFixed[row.type] = new International(static_cast<Locale::Type>(row.type), MakeFormats(row));
    }
  }

  International const* mFixed[kTypeCount] = {};
  std::mutex mMutex;
  std::vector<std::unique_ptr<International>> mOthers;
};

// "de_AT" from a variable like "de_AT.UTF-8@euro"; English when none is set.
std::string GetEnvironmentLocale(char const* category) {
  for (char const* variable : {"LC_ALL", category, "LANG"}) {
    char const* value = std::getenv(variable);
    if (!value || !*value) continue;
    std::string name(value);
    name.resize(std::min(name.size(), name.find_first_of(".@")));
    if (name != "C" && name != "POSIX") return name;
    break;
  }
  return "en_US";
}

Locale::Type GetLanguageOf(std::string_view name) noexcept {
  if (name == "zh_HK" || name == "zh_MO") name = "zh_TW";
  Locale::Type type = GetTypeFromLanguageCode(name);
  if (type == Locale::kNone) type = GetTypeFromLanguageCode(name.substr(0, name.find('_')));
  if (name.starts_with("no") || name.starts_with("nn")) type = GetTypeFromLanguageCode("nb");
  return type == Locale::kNone ? Locale::kEnglish : type;
}

char16_t ToLowerASCII(char16_t c) noexcept { return c >= u'A' && c <= u'Z' ? c + 32 : c; }

bool EqualNames(std::u16string_view a, std::u16string_view b) noexcept {
  return a.size() == b.size() && std::equal(a.begin(), a.end(), b.begin(), [](char16_t x, char16_t y) {
           return ToLowerASCII(x) == ToLowerASCII(y);
         });
}

}  // namespace

International const& ReadEnvironment() {
  Locale::Type type = GetLanguageOf(GetEnvironmentLocale("LANG"));
  std::string time = GetEnvironmentLocale("LC_TIME"), numbers = GetEnvironmentLocale("LC_NUMERIC");
  LocaleFormats formats;
  // The usual case costs no look into the system's language data.
  if ((time == "en_US" && numbers == "en_US") || !ReadSystemFormats(time, numbers, formats)) {
    formats = Settings::Get().GetFixed(Locale::kEnglish).GetFormats();
  }
  return Settings::Get().Share(type, std::move(formats));
}

Locale::Locale(Type type) noexcept {
  if (type == kNone || type == kSystem) {
    SetLocaleToSystem();
  } else {
    mInternational = &FixedInternationals(type);
  }
}

void Locale::SetLocaleToSystem() noexcept {
  static International const& system = ReadEnvironment();
  mInternational = &system;
}

International const& Locale::FixedInternationals(Type type) noexcept {
  return Settings::Get().GetFixed(type == kSystem ? Locale(kSystem).GetType() : type);
}

bool Locale::Equivalent(Locale const& other) const noexcept {
  if (mInternational == other.mInternational) return true;
  LocaleFormats const &a = mInternational->GetFormats(), &b = other.mInternational->GetFormats();
  return a.decimalSeparator == b.decimalSeparator && a.groupingSeparator == b.groupingSeparator &&
         a.dateSeparator == b.dateSeparator && a.timeSeparator == b.timeSeparator &&
         a.dateOrder == b.dateOrder && a.flags == b.flags && a.am == b.am && a.pm == b.pm;
}

Locale Locale::WithFormatsOf(Locale const& other) const {
  return Locale(Settings::Get().Share(GetType(), other->GetFormats()));
}

void Locale::Write(SwapOStream& stream) const {
  LocaleFormats const& formats = mInternational->GetFormats();
  stream.Put(kRecordVersion).Put(static_cast<std::uint8_t>(GetType()));
  for (char16_t separator : {formats.decimalSeparator, formats.groupingSeparator, formats.listSeparator,
                             formats.dateSeparator, formats.timeSeparator}) {
    stream.Put(static_cast<std::uint16_t>(separator));
  }
  stream.Put(formats.dateOrder).Put(formats.flags).Put(formats.firstWeekday).Put(formats.am).Put(formats.pm);
}

Error Locale::Read(SwapIStream& stream) {
  std::uint8_t version = stream.GetByte(), type = stream.GetByte();
  LocaleFormats formats;
  for (char16_t* separator : {&formats.decimalSeparator, &formats.groupingSeparator, &formats.listSeparator,
                              &formats.dateSeparator, &formats.timeSeparator}) {
    *separator = static_cast<char16_t>(stream.Get<std::uint16_t>());
    bool optional = separator == &formats.groupingSeparator;
    if ((*separator == 0 && !optional) || Unicode::GetNumericValue(*separator) >= 0) return kErrorOutOfMemory;
  }
  stream.Get(formats.dateOrder).Get(formats.flags).Get(formats.firstWeekday);
  if (version != kRecordVersion || type >= kTypeCount || formats.dateOrder > LocaleFormats::kYDM ||
      formats.firstWeekday < 1 || formats.firstWeekday > 7 || !stream.Get(formats.am) ||
      !stream.Get(formats.pm) || stream.HasFailed()) {
    return kErrorOutOfMemory;
  }
  mInternational = &Settings::Get().Share(static_cast<Type>(type), std::move(formats));
  return 0;
}

Locale::Type Locale::GetTypeFromNonLocalizedLanguage(std::u16string_view name) noexcept {
  for (LanguageRow const& row : GetLanguageTable()) {
    if (EqualNames(row.name, name)) return static_cast<Type>(row.type);
  }
  return kNone;
}

unistring Locale::GetNonLocalizedLanguage(Type type) {
  LanguageRow const& row = FindRow(type == kSystem ? Locale(kSystem).GetType() : type);
  return row.type == type || type == kSystem ? unistring(row.name) : unistring();
}

International::International(Locale::Type type, LocaleFormats formats)
    : mType(type), mFormats(std::move(formats)), mNames(&FindRow(type).names) {}

std::u16string_view International::GetShortWeekdayName(int weekday) const noexcept {
  return weekday >= 1 && weekday <= 7 ? mNames->shortWeekdays[weekday - 1] : std::u16string_view();
}

std::u16string_view International::GetWeekdayName(int weekday) const noexcept {
  return weekday >= 1 && weekday <= 7 ? mNames->weekdays[weekday - 1] : std::u16string_view();
}

std::u16string_view International::GetMonthName(int month) const noexcept {
  return month >= 1 && month <= 12 ? mNames->months[month - 1] : std::u16string_view();
}

bool International::MakeKey(unsigned char* out, unsigned char& length, TextBuffer const& text, unsigned start,
                            unsigned count, bool, int level) const {
  std::u16string_view range = text.View();
  range = range.substr(std::min<std::size_t>(start, range.size()), count);
  return MakeCollationKey(mType, range.data(), range.size(), out, length, level);
}

bool International::MakeKey(unistring const& text, unsigned char* out, unsigned char& length, bool,
                            int level) const {
  return MakeCollationKey(mType, text.data(), text.size(), out, length, level);
}

int International::Compare(std::u16string_view a, std::u16string_view b) const {
  return CompareCollation(mType, a, b);
}

int InternationalCompare(std::u16string_view a, std::u16string_view b) { return Locale()->Compare(a, b); }

}  // namespace Velmar
