#pragma once

#include <cstdint>

#include "DBDataType.h"
#include "DBError.h"
#include "support/Text.h"

namespace Velmar {

class DBData;

// Reads what people look for in one field, such as "5...9" or "=abc <x": each operator with the text that
// belongs to it. Full-width signs count as the usual ones. Dates and times have a parser of their own, see
// DBTimeCriteriaParser.
class VELMAR_EXPORT DBFindParser {
public:
  enum Opcode : std::uint32_t {
    kNothing = 0,
    kEqual = 1,  // "=abc"
    kExact = 2,  // "==" and all that follows as one value
    kLess = 3,
    kLessOrEqual = 4,
    kGreater = 5,
    kGreaterOrEqual = 6,
    kRange = 7,  // "..." itself; the next four are its ends
    kRangeBegin = 8,
    kRangeEnd = 9,
    kOpenBegin = 10,
    kOpenEnd = 11,
    kDuplicates = 12,       // "!"
    kLaterDuplicates = 13,  // all but the first of each
    kEmpty = 14,            // "=" alone
    kAnyValue = 15,         // "*" alone, of dates and times
    kInvalid = 16,          // "?": no value of the field's type
    kSeparator = 17,
    kText = 18,
    kExactlyEmpty = 19,  // "==" alone
  };

  virtual ~DBFindParser() = default;
  DBFindParser(DBFindParser const&) = delete;
  DBFindParser& operator=(DBFindParser const&) = delete;

  // 508: a wrong criterion, or one for a container. Otherwise what Process answers, which ends it.
  DBError ParsePredicate();

  Text& GetText() const noexcept { return mText; }
  Locale const& GetLocale() const noexcept { return mLocale; }
  DBDataType GetDataType() const noexcept { return mType; }

  static bool IsWhiteSpace(char16_t c) noexcept;
  static void SkipWhiteSpaces(TextBuffer const& text, std::uint32_t& position) noexcept;
  static bool IsFindOperator(char16_t c) noexcept;

protected:
  // Whoever tells protected characters from others keeps the backslashes before them.
  DBFindParser(Text& text, Locale const& locale, DBDataType type, bool keepsBackslashes) noexcept
      : mText(text), mLocale(locale), mType(type), mKeepsBackslashes(keepsBackslashes) {}

  // The same for a criterion, which is read as the text that it gets.
  DBFindParser(DBData& criterion, DBDataType type, bool keepsBackslashes);

  // One operator and its text, which begins at `position`. Whoever changes the criterion moves `next`, where
  // reading goes on, and `end`. `relaxed`: "~" stands before it.
  virtual DBError Process(Text& token, std::uint32_t position, Opcode opcode, bool relaxed,
                          std::uint32_t& next, std::uint32_t& end) = 0;
  DBError Substitute(std::u16string_view replacement, std::uint32_t start, std::uint32_t count,
                     std::uint32_t& position, std::uint32_t& end);

  bool IsRangeOperation(std::uint32_t position, std::uint32_t& length) const noexcept;
  bool EndsText(std::uint32_t position) const noexcept;  // an operator begins there
  // A space between the digits of a number, where the locale groups them so: people type a plain one.
  bool IsGroupingSpace(TextBuffer const& text, std::uint32_t position) const noexcept;
  char16_t At(std::uint32_t position) const noexcept { return Unicode::ConvertToASCII(mText[position]); }

private:
  // The text at `position`, which skips white space first. Answers where it ends.
  std::uint32_t GetNextText(Text& out, std::uint32_t& position, std::uint32_t end) const;
  Opcode GetOpcode(std::uint32_t position, std::uint32_t& next, bool& relaxed) const noexcept;
  DBError ParseComparison(Opcode opcode, bool relaxed, std::uint32_t position, std::uint32_t& next,
                          std::uint32_t& end);
  DBError ParseRange(bool hasBegin, std::uint32_t position, std::uint32_t& next, std::uint32_t& end);
  DBError ParseInvalid(bool isFirst, std::uint32_t& next, std::uint32_t& end);
  DBError ParseText(bool relaxed, bool& hasRangeBegin, std::uint32_t position, std::uint32_t& next,
                    std::uint32_t& end);

  Text& mText;
  Locale const mLocale;
  DBDataType const mType;
  bool const mKeepsBackslashes;
};

}  // namespace Velmar
