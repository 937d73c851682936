#pragma once

#include <cstdint>

#include "DBDataType.h"
#include "DBFindParser.h"
#include "support/DateTime.h"
#include "support/Streams.h"

namespace Velmar {

class DBFieldSpec;
class DBFindRow;

// The dates or times that a criterion names: each part of them is one value, a range or open.
struct DBTimeRange {
  // For the year; month and day are the next bits, hour to fraction those from kOpenTime on.
  enum Flags : std::uint32_t {
    kOpenDate = 0x01,
    kBracedDate = 0x10,
    kToday = 0x80,
    kOpenTime = 0x100,
    kBracedTime = 0x1000,
    kNoDesignator = 0x10000,
    kAM = 0x20000,
    kPM = 0x40000,
    kAnyDesignator = kAM | kPM,
    kDesignatorApplied = 0x80000,
    kNoValue = 0x100000,
    kNegative = 0x200000,
    kDuration = 0x400000,  // not a time of day
    kWeekday = 0x800000,
    kAllOpen = 0x10F07,
  };
  enum Given : std::uint16_t { kGivenYear = 0x01, kGivenDesignator = 0x10, kGivenHour = 0x100 };
  // Year to fraction, in the order of the flags. Comparisons name the part that fails; an hour may also fail
  // in the other half of the day.
  enum Part : int { kYear, kMonth, kDay, kHour, kMinute, kSecond, kFraction, kParts, kOtherHalf };

  std::uint32_t flags = kAllOpen;
  std::uint16_t openBounds = 0;  // of braces with one end: two bits for each part, the low end first
  std::uint16_t given = 0;       // what was typed
  std::int16_t weekday = 0;
  DateTime low;
  DateTime high;

  static std::uint32_t OpenBit(int part) noexcept {
    return part < kHour ? kOpenDate << part : kOpenTime << (part - kHour);
  }
  static std::uint32_t BracedBit(int part) noexcept {
    return part < kHour ? kBracedDate << part : kBracedTime << (part - kHour);
  }
  static std::uint16_t GivenBit(int part) noexcept {
    return static_cast<std::uint16_t>(part < kHour ? kGivenYear << part : kGivenHour << (part - kHour));
  }
  bool IsOpen(int part) const noexcept { return flags & OpenBit(part); }
  bool IsBraced(int part) const noexcept { return flags & BracedBit(part); }
  bool IsGiven(int part) const noexcept { return given & GivenBit(part); }
  bool HasOpenBound(int part, bool isHigh) const noexcept { return openBounds >> (2 * part + isHigh) & 1; }
  void SetOpenBound(int part, bool isHigh) noexcept {
    openBounds = static_cast<std::uint16_t>(openBounds | 1u << (2 * part + isHigh));
  }
  bool HasAnyDesignator() const noexcept { return (flags & kAnyDesignator) == kAnyDesignator; }
  static std::int32_t Get(DateTime const& value, int part) noexcept;
  static void Set(DateTime& value, int part, std::int32_t number) noexcept;
  void SetBoth(int part, std::int32_t number) noexcept {
    Set(low, part, number);
    Set(high, part, number);
  }

  // 501 for times that can't be. Raw criteria are only checked or rewritten, and stay as they were typed.
  DBError CheckDuration(bool isRaw);
  DBError ApplyDesignator(bool isRaw);
  // What is open has its least value in `low` and its greatest in `high`.
  void FillLow(DBDataType type) noexcept;
  void FillHigh(DBDataType type) noexcept;

  // Where a value lies: below (-1), within (0) or above (1), by its first part that fails.
  int Compare(DateTime const& value, DBDataType type, int& part) const noexcept;
  void Format(Text& text, Locale const& locale, DBDataType type, bool isDesignatorFirst) const;
  void Write(SwapOStream& stream) const;
  void Read(SwapIStream& stream);
};

// One criterion on a date, a time or both.
class DBTimeRegex {
public:
  DBFindParser::Opcode opcode = DBFindParser::kEqual;
  bool usesWeekday = false;
  std::int16_t firstWeekday = 1;
  DBTimeRange begin;  // the lower end of a range
  DBTimeRange value;  // the upper end, or what all other operators compare with
  std::int32_t daysToMatch[7] = {7, 7, 7, 7, 7, 7, 7};  // from each weekday, Sunday first; 7: there is none

  void BuildWeekdayTable() noexcept;
  // 0 when the value matches; otherwise what NextCandidate needs to find the next one that may.
  int Test(DateTime const& tested, DBDataType type, int& part) const noexcept;
  // Moves a value that fails forward, over others that fail for the same reason. False when none behind it
  // can match; a value that stays as it was says nothing of the next one.
  bool NextCandidate(DateTime& candidate, DBDataType type, int step, int part) const noexcept;
  // As an index range where it is one, and as a pattern otherwise.
  void AddFinders(DBDataType type, DBFieldSpec const& field, DBFindRow& row) const;
  void Format(Text& text, Locale const& locale, DBDataType type, bool isDesignatorFirst) const;
  void Write(SwapOStream& stream) const;
  void Read(SwapIStream& stream);
};

}  // namespace Velmar
