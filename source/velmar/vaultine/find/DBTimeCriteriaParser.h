#pragma once

#include <vector>

#include "support/Text.h"
#include "vaultine/find/DBTimeRegex.h"

namespace Velmar {

// Reads what people look for in fields of dates and times: "5/2019", "{1..3}/*/2019", "Monday...Friday",
// ">=10:30". The text was cleaned by NumberDateTimeCleaner.
class DBTimeCriteriaParser {
public:
  // Strict: years have four digits.
  DBTimeCriteriaParser(Locale const& locale, bool isStrict);
  // 500: a wrong date, 501: a wrong time, 508: no such criterion. Raw: it is only checked or rewritten.
  DBError Parse(TextBuffer const& criterion, DBDataType type, bool isRaw);
  void Format(Text& text, Locale const& locale) const;
  std::vector<DBTimeRegex> const& GetPatterns() const noexcept { return mPatterns; }

private:
  enum Kind : std::uint8_t {
    kEnd,
    kEqual,
    kLess,
    kLessOrEqual,
    kGreater,
    kGreaterOrEqual,
    kRange,
    kDuplicates,
    kInvalid,
    kStar,
    kOpenBrace,
    kCloseBrace,
    kToday,
    kDesignator,  // the value is 0 for AM, 1 for PM
    kSpace,
    kTimeSeparator,
    kDateSeparator,
    kPlus,
    kDecimalSeparator,
    kMinus,
    kNumber,
    kWeekday,
  };
  struct Token {
    Kind kind;
    std::uint16_t digits = 0;
    std::int32_t value = 0;
    char16_t era = 0;  // the letter before it, "+" for a year that is marked by a sign
  };
  struct Order {
    int parts[3];
    int count = 0;
  };

  DBError Tokenize(TextBuffer const& criterion);
  std::uint32_t AddWeekday(TextBuffer const& text, std::uint32_t at);
  std::uint32_t AddDesignator(TextBuffer const& text, std::uint32_t at);
  std::uint32_t AddSign(TextBuffer const& text, std::uint32_t at, char16_t era);
  std::uint32_t AddNumber(TextBuffer const& text, std::uint32_t at, char16_t era);
  bool IsBeforeTime(std::size_t index) const noexcept;
  void MoveDesignator(std::size_t index);

  Token& At(std::size_t index) noexcept { return mTokens[std::min(index, mTokens.size() - 1)]; }
  Token& Here() noexcept { return At(mAt); }
  bool Skip(Kind kind) noexcept {
    bool const found = Here().kind == kind;
    mAt += found;
    return found;
  }
  DBError BuildPatterns();
  DBError BuildPattern(DBTimeRegex& pattern);
  bool IsLoneStar(std::size_t at) noexcept;
  DBError ParseValue(DBTimeRegex& pattern);
  DBError ParseParts(DBTimeRegex& pattern);
  DBError ParseDate(DBTimeRange& range, bool& hasDate);
  DBError ParseTime(DBTimeRange& range, bool& hasTime);
  DBError ParseDesignator(DBTimeRange& range, bool isAllowed);
  DBError ChooseDateOrder(Order& order);
  DBError CountDateParts(bool yearLike[], int& count, bool& isCertain, bool& isYearFirst);
  DBError ReadBraces(std::size_t& at, bool& isYearLike);
  DBError CountTimeParts(int& first, int& last);
  DBError ParsePart(DBTimeRange& range, int part);
  DBError ParseNumber(DBTimeRange& range, int part, bool isLow, bool isHigh);
  DBError SetEra(DBTimeRange& range, char16_t era);

  Locale const mLocale;
  bool const mIsStrict;
  unistring mDesignators[4];
  DBDataType mType = kDataTimeStamp;
  bool mIsRaw = false;
  bool mDesignatorWasFirst = false;
  std::vector<Token> mTokens;
  std::size_t mAt = 0;
  std::vector<DBTimeRegex> mPatterns;
};

}  // namespace Velmar
