// Writes source/velmar/support/LanguageTable.cpp. Run once by hand with ICU 72.1; it stays here to tell where
// the data come from. A newer ICU never replaces them: stored texts are in these formats.
//
//   cd source/velmar
//   g++ -std=c++20 -I. ../../tools/MakeLanguageTable.cpp support/SystemFormats.cpp -licui18n -licuuc -o make
//   ./make > support/LanguageTable.cpp
//   clang-format -i support/LanguageTable.cpp
#include <unicode/udat.h>
#include <unicode/ustring.h>

#include <cstdio>
#include <string>

#include "support/SystemFormats.h"

using Velmar::LocaleFormats;

namespace {

struct Language {
  int type;
  char const* name;
  char const* locale;
} const kLanguages[] = {
    {17, "Croatian", "hr"},
    {18, "Czech", "cs"},
    {19, "Danish", "da"},
    {20, "Dutch", "nl"},
    {21, "English", "en"},
    {22, "Estonian", "et"},
    {23, "Finnish", "fi"},
    {24, "Catalan", "ca"},
    {25, "French", "fr"},
    {26, "German", "de"},
    {27, "Greek", "el"},
    {28, "Hungarian", "hu"},
    {29, "Icelandic", "is"},
    {30, "Italian", "it"},
    {31, "Japanese", "ja"},
    {32, "Norwegian", "nb"},
    {33, "Lithuanian", "lt"},
    {34, "Portuguese", "pt"},
    {35, "Polish", "pl"},
    {36, "Russian", "ru"},
    {37, "Slovak", "sk"},
    {38, "Slovenian", "sl"},
    {39, "Spanish", "es"},
    {40, "Latvian", "lv"},
    {41, "Swedish", "sv"},
    {42, "Romanian", "ro"},
    {43, "Turkish", "tr"},
    {44, "Ukrainian", "uk"},
    {45, "Simplified Chinese", "zh"},
    {46, "Traditional Chinese", "zh_TW"},
    {47, "Arabic", "ar"},
    {48, "Hebrew", "he"},
    {49, "Thai", "th"},
    {50, "Vietnamese", "vi"},
    {51, "Hindi", "hi"},
    {52, "Bulgarian", "bg"},
    {53, "Serbian", "sr"},
    {54, "Indonesian", "id"},
    {76, "Korean", "ko"},
};

std::string Quote(std::u16string const& text) {
  char buffer[256];
  UErrorCode status = U_ZERO_ERROR;
  std::int32_t length = 0;
  u_strToUTF8(buffer, sizeof buffer, &length, text.data(), static_cast<std::int32_t>(text.size()), &status);
  return "u\"" + std::string(buffer, length) + "\"";
}

// In the order of the table; a language that doesn't group has a zero there.
std::string Separators(LocaleFormats const& f) {
  std::string result = "u\"";
  for (char16_t c :
       {f.decimalSeparator, f.groupingSeparator, f.listSeparator, f.dateSeparator, f.timeSeparator}) {
    char buffer[16];
    std::snprintf(buffer, sizeof buffer, c > 0x20 && c < 0x7F ? "%c" : c == 0 ? "\\0" : "\\u%04X", c);
    result += buffer;
  }
  return result + "\"";
}

std::string Names(UDateFormat* format, UDateFormatSymbolType type, int first, int count) {
  std::string result = "{";
  for (int i = 0; i < count; ++i) {
    char16_t buffer[64];
    UErrorCode status = U_ZERO_ERROR;
    std::int32_t length = udat_getSymbols(format, type, first + i, buffer, 64, &status);
    result += (i ? ", " : "") + Quote({buffer, static_cast<std::size_t>(length)});
  }
  return result + "}";
}

void WriteRow(int type, char const* name, LocaleFormats const& f, char const* locale) {
  UErrorCode status = U_ZERO_ERROR;
  std::string calendar = std::string(locale) + "@calendar=gregorian;numbers=latn";
  UDateFormat* format = udat_open(UDAT_NONE, UDAT_FULL, calendar.c_str(), nullptr, 0, nullptr, 0, &status);
  std::printf("    {%d, u\"%s\", %s, %d, %d, %d, %s, %s,\n     {%s,\n      %s,\n      %s}},\n", type, name,
              Separators(f).c_str(), f.dateOrder, f.flags, f.firstWeekday, Quote(f.am).c_str(),
              Quote(f.pm).c_str(), Names(format, UDAT_SHORT_WEEKDAYS, 1, 7).c_str(),
              Names(format, UDAT_STANDALONE_WEEKDAYS, 1, 7).c_str(),
              Names(format, UDAT_STANDALONE_MONTHS, 0, 12).c_str());
  udat_close(format);
}

}  // namespace

int main() {
  std::puts(
      "// Made by tools/MakeLanguageTable.cpp; never changed by hand.\n"
      "#include \"support/LanguageTable.h\"\n\n#include <algorithm>\n\nnamespace Velmar {\nnamespace {\n\n"
      "// clang-format off\n"
      "constexpr LanguageRow kRows[] = {");
  WriteRow(2, "Exact", LocaleFormats(), "en");
  WriteRow(4, "General", LocaleFormats(), "en");
  for (Language const& language : kLanguages) {
    LocaleFormats formats;
    if (!Velmar::ReadSystemFormats(language.locale, language.locale, formats)) return 1;
    WriteRow(language.type, language.name, formats, language.locale);
  }
  std::puts(
      "};\n// clang-format on\n\nconstexpr struct {\n  std::string_view code;\n  int type;\n} kCodes[] = {");
  for (Language const& language : kLanguages)
    std::printf("    {\"%s\", %d},\n", language.locale, language.type);
  std::puts(
      "};\n\n}  // namespace\n\nstd::span<LanguageRow const> GetLanguageTable() noexcept { return kRows; "
      "}\n\n"
      "Locale::Type GetTypeFromLanguageCode(std::string_view code) noexcept {\n"
      "  auto found = std::find_if(std::begin(kCodes), std::end(kCodes), [&](auto& c) { return c.code == "
      "code; });\n"
      "  return found == std::end(kCodes) ? Locale::kNone : static_cast<Locale::Type>(found->type);\n}\n\n"
      "}  // namespace Velmar");
}
