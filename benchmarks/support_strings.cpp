/*
 * Times collation keys, collated comparisons and SCSU compression against ICU on the same UTF-16
 * texts. MakeTexts mixes the words of a language into texts of equal length; CompareKeys works on
 * them one by one, CompareCompression on all of them joined. ICU's collator and converter are
 * opened before the timed work and closed after it, so their setup is not measured.
 */
#include <unicode/ucnv.h>
#include <unicode/ucol.h>

#include <random>
#include <string>
#include <vector>

#include "Benchmark.h"
#include "support/Collation.h"
#include "support/Scsu.h"

using namespace Velmar;

namespace {

constexpr int kCount = 1000;
constexpr int kLength = 31;

// Texts of kLength units that a person could have typed.
std::vector<std::u16string> MakeTexts(std::u16string_view words) {
  std::vector<std::u16string_view> list;
  // No space follows the last word, so find returns npos and min brings it down to the size; begin
  // then lies past the end and the loop stops. Words must be parted by single spaces, or empty
  // ones get into the list.
  for (std::size_t begin = 0; begin < words.size();) {
    std::size_t const end = std::min(words.find(u' ', begin), words.size());
    list.push_back(words.substr(begin, end - begin));
    begin = end + 1;
  }
  std::mt19937 random(1);
  std::vector<std::u16string> texts(kCount);
  for (std::u16string& text : texts) {
    while (text.size() < kLength) text.append(list[random() % list.size()]).append(u" ");
    // The last word may be cut short. The exact length matters, because CompareKeys hands kLength
    // to ICU as the length of each text.
    text.resize(kLength);
  }
  return texts;
}

void CompareKeys(std::string const& row, Locale::Type type, char const* language, std::u16string_view words) {
  std::vector<std::u16string> const texts = MakeTexts(words);
  // Must start as success: ICU functions return without doing anything when the code they are
  // given already holds a failure.
  UErrorCode error = U_ZERO_ERROR;
  UCollator* const peer = ucol_open(language, &error);
  // Secondary strength tells accents apart but not upper from lower case.
  ucol_setStrength(peer, UCOL_SECONDARY);
  // Spaces and punctuation count as characters of their own instead of being skipped.
  ucol_setAttribute(peer, UCOL_ALTERNATE_HANDLING, UCOL_NON_IGNORABLE, &error);
  CompareWithPeer((row + "_key").c_str(), "icu", kCount,
                  [&] {
                    unsigned char key[256];
                    for (std::u16string const& text : texts) {
                      unsigned char length = 253;
                      MakeCollationKey(type, text.data(), text.size(), key, length, 0);
                      Consume(key);
                    }
                  },
                  [&] {
                    unsigned char key[256];
                    for (std::u16string const& text : texts) {
                      ucol_getSortKey(peer, text.data(), kLength, key, sizeof key);
                      Consume(key);
                    }
                  });
  CompareWithPeer(
      (row + "_compare").c_str(), "icu", kCount,
      [&] {
        // Each text meets the next one, and text 999 meets text 0, which makes exactly kCount
        // comparisons.
        for (int i = 0; i < kCount; ++i) Consume(CompareCollation(type, texts[i], texts[(i + 1) % kCount]));
      },
      [&] {
        for (int i = 0; i < kCount; ++i) {
          Consume(ucol_strcoll(peer, texts[i].data(), kLength, texts[(i + 1) % kCount].data(), kLength));
        }
      });
  ucol_close(peer);
}

void CompareCompression(std::string const& row, std::u16string_view words) {
  std::u16string text;
  for (std::u16string const& piece : MakeTexts(words)) text += piece;
  // Both sides expand these same bytes, so the row compares the expanding alone and not how well
  // each side compresses.
  std::string const bytes = SCSUCompressFromUnistring(text);
  // 1,000 texts of 31 units make 31,000. These rows count units, not texts.
  int const units = static_cast<int>(text.size());
  UErrorCode error = U_ZERO_ERROR;
  UConverter* const peer = ucnv_open("SCSU", &error);
  std::string peerBytes(text.size() * 4, ' ');
  // One unit more than the text, for the zero that ICU appends when there is room.
  std::u16string peerText(text.size() + 1, u' ');
  unistring expanded;
  CompareWithPeer((row + "_compress").c_str(), "icu", units,
                  [&] { Consume(SCSUCompressFromUnistring(text)); },
                  [&] {
                    // This call resets the converter first, so no pass depends on the state the
                    // one before it left.
                    Consume(ucnv_fromUChars(peer, peerBytes.data(), static_cast<int>(peerBytes.size()),
                                            text.data(), units, &error));
                  });
  CompareWithPeer((row + "_expand").c_str(), "icu", units,
                  [&] { Consume(SCSUExpandToUnistring(bytes, expanded)); },
                  [&] {
                    Consume(ucnv_toUChars(peer, peerText.data(), static_cast<int>(peerText.size()),
                                          bytes.data(), static_cast<int>(bytes.size()), &error));
                  });
  ucnv_close(peer);
}

}  // namespace

void BenchmarkStrings() {
  // The arrays turn into views that end at the terminating zero, so it is not taken for a part of
  // the last word.
  constexpr char16_t kEnglish[] =
      u"The quick Brown fox jumps over 13 lazy dogs and Smith & Sons, Main Street";
  constexpr char16_t kGerman[] =
      u"Müller Straße größere Käfer in Köln und Zürich kaufen 12 schöne Bücher für Anna";
  constexpr char16_t kJapanese[] =
      u"東京都 の カード を持って サービス センター へ 株式会社 山田太郎 さん データベース";
  CompareKeys("english", Locale::kEnglish, "en", kEnglish);
  CompareKeys("german", Locale::kGerman, "de", kGerman);
  CompareKeys("japanese", Locale::kJapanese, "ja", kJapanese);
  CompareCompression("english", kEnglish);
  CompareCompression("german", kGerman);
  CompareCompression("japanese", kJapanese);
}
