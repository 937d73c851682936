#include <cstdlib>
#include <iterator>

#include "support/DateTime.h"
#include "support/Text.h"
#include "support/TextIterator.h"
#include "support/Unicode.h"

namespace Velmar {
namespace {

bool IsBlank(char16_t c) noexcept {
  return c == u' ' || (c >= 9 && c <= 13) || c == 0x00A0 || c == 0x202F || c == 0x3000;
}

int GetDigit(char16_t c) noexcept {
  if (c >= u'0' && c <= u'9') return c - u'0';
  if (c >= 0xFF10 && c <= 0xFF19) return c - 0xFF10;
  return -1;
}

// Walks a text once. What doesn't match leaves the position where it was.
class Reader {
public:
  Reader(std::u16string_view text, International const& international) noexcept
      : mText(text), mInternational(international) {}

  bool AtEnd() const noexcept { return mPosition == mText.size(); }
  std::size_t GetPosition() const noexcept { return mPosition; }
  void SetPosition(std::size_t position) noexcept { mPosition = position; }

  bool SkipBlanks() noexcept {
    std::size_t start = mPosition;
    while (!AtEnd() && IsBlank(mText[mPosition])) ++mPosition;
    return mPosition != start;
  }

  struct Number {
    int value = 0;
    int digits = 0;
  };
  // Nine digits fit; a longer number is none.
  bool Read(Number& number) noexcept {
    Number result;
    std::size_t position = mPosition;
    for (int digit; position < mText.size() && (digit = GetDigit(mText[position])) >= 0; ++position) {
      if (++result.digits > 9) return false;
      result.value = result.value * 10 + digit;
    }
    if (result.digits == 0) return false;
    number = result;
    mPosition = position;
    return true;
  }

  // Keyboards that write wide digits write wide signs, too.
  bool Read(char16_t expected) noexcept {
    if (AtEnd()) return false;
    char16_t const c = mText[mPosition];
    bool const isWide = c >= 0xFF01 && c <= 0xFF5E && c - 0xFEE0 == expected;
    if (c != expected && !isWide) return false;
    ++mPosition;
    return true;
  }

  bool ReadDateSeparator() noexcept {
    return Read(mInternational.GetDateSeparator()) || Read(u'/') || Read(u'.') || Read(u'-');
  }
  bool ReadTimeSeparator() noexcept { return Read(u':') || Read(mInternational.GetTimeSeparator()); }

  // The first year of an era whose letter stands before a number.
  bool ReadEra(int& firstYear) noexcept {
    int last;
    if (mPosition + 1 >= mText.size() || GetDigit(mText[mPosition + 1]) < 0 ||
        !DateTime::IsEmperorYearLetter(mText[mPosition], firstYear, last)) {
      return false;
    }
    ++mPosition;
    return true;
  }

  // AM or PM, the language's own or the English ones.
  bool ReadDesignator(bool& pm) noexcept {
    std::u16string_view const words[] = {mInternational.GetAMDesignator(), mInternational.GetPMDesignator(),
                                         u"AM", u"PM"};
    for (int i = 0; i < 4; ++i) {
      if (!ReadWord(words[i])) continue;
      pm = i & 1;
      return true;
    }
    return false;
  }

private:
  bool ReadWord(std::u16string_view word) noexcept {
    if (word.empty() || mText.size() - mPosition < word.size()) return false;
    for (std::size_t i = 0; i < word.size(); ++i) {
      if (Unicode::FoldCase(mText[mPosition + i]) != Unicode::FoldCase(word[i])) return false;
    }
    mPosition += word.size();
    return true;
  }

  std::u16string_view mText;
  International const& mInternational;
  std::size_t mPosition = 0;
};

// The parts of a date from the left, by the number of the order.
constexpr char const* kDateOrders[] = {"mdy", "dmy", "ymd", "myd", "dym", "ydm"};

char const* GetOrder(International const& international) noexcept {
  int order = international.GetDateOrder();
  return kDateOrders[order < static_cast<int>(std::size(kDateOrders)) ? order : LocaleFormats::kYMD];
}

enum Match { kNoMatch, kMatch, kWrong };

// Two or three numbers with date separators between them. The date may still be an impossible one.
Match ReadDate(Reader& reader, International const& international, DateTime& date, bool& adjusted) noexcept {
  std::size_t start = reader.GetPosition();
  Reader::Number numbers[3];
  int eras[3] = {};
  int count = 0;
  do {
    reader.ReadEra(eras[count]);
    if (!reader.Read(numbers[count])) return count == 0 ? kNoMatch : kWrong;
  } while (++count < 3 && reader.ReadDateSeparator());
  if (count == 1) {
    reader.SetPosition(start);
    return kNoMatch;
  }

  bool yearFirst = numbers[0].digits >= 3 || eras[0];
  if (yearFirst && count == 2) return kWrong;
  int year = 0, month = 0, day = 0, index = 0;
  for (char const* part = yearFirst ? "ymd" : GetOrder(international); *part; ++part) {
    if (*part == 'y' && count == 2) continue;
    auto [value, digits] = numbers[index];
    int era = eras[index++];
    if (*part != 'y') {
      if (era || digits > 2) return kWrong;
      (*part == 'm' ? month : day) = value;
      continue;
    }
    year = era ? era + value - 1 : digits <= 2 ? DateTime::AdjustTwoDigitYear(value) : value;
    if (year < 1 || year > 9999) return kWrong;
    adjusted = era || digits <= 2;
  }
  if (count == 2) {
    year = DateTime::Now().year;
    adjusted = true;
  }
  date.SetDate(month, day, year, count == 3);
  return kMatch;
}

// Hours with what follows them, perhaps with AM or PM before or behind.
bool ReadTime(Reader& reader, International const& international, DateTime& time) noexcept {
  bool pm = false, designated = reader.ReadDesignator(pm);
  if (designated) reader.SkipBlanks();
  bool negative = reader.Read(u'-');
  Reader::Number hour, minute, second, fraction;
  if (!reader.Read(hour)) return false;
  DateTime::TimeStyle style = DateTime::kHours;
  if (reader.ReadTimeSeparator()) {
    if (!reader.Read(minute)) return false;
    style = DateTime::kHoursMinutes;
    if (reader.ReadTimeSeparator()) {
      if (!reader.Read(second)) return false;
      style = DateTime::kWithSeconds;
      if (reader.Read(international.GetTimeDecimalSeparator()) &&
          (!reader.Read(fraction) || fraction.digits > 6)) {
        return false;
      }
    }
  }
  if (!designated) {
    std::size_t end = reader.GetPosition();
    reader.SkipBlanks();
    designated = reader.ReadDesignator(pm);
    if (!designated) reader.SetPosition(end);
  }
  if (minute.value > 59 || second.value > 59) return false;
  if (designated) {
    if (negative || hour.value > 12) return false;
    hour.value = hour.value % 12 + (pm ? 12 : 0);
  }
  for (; fraction.digits < 6; ++fraction.digits) fraction.value *= 10;
  int sign = negative ? -1 : 1;
  time.SetTime(sign * hour.value, sign * minute.value, sign * second.value, sign * fraction.value);
  if (time.GetTimeStyle() != DateTime::kElapsed) time.SetTimeStyle(style);
  return true;
}

template <class Unit>
class Writer {
public:
  void Write(char16_t c) noexcept { mText[mLength++] = static_cast<Unit>(c); }
  void Write(std::int64_t number, int digits) noexcept {
    // The parts of dates and times.
    if (number >= 0 && number < 100 && digits <= 2) {
      unsigned const part = static_cast<unsigned>(number);
      if (digits == 2 || part >= 10) Write(static_cast<char16_t>(u'0' + part / 10));
      Write(static_cast<char16_t>(u'0' + part % 10));
      return;
    }
    if (number >= 1000 && number < 10000 && digits <= 4) {
      unsigned const year = static_cast<unsigned>(number);
      Unit* const to = mText + mLength;
      to[0] = static_cast<Unit>(u'0' + year / 1000);
      to[1] = static_cast<Unit>(u'0' + year / 100 % 10);
      to[2] = static_cast<Unit>(u'0' + year / 10 % 10);
      to[3] = static_cast<Unit>(u'0' + year % 10);
      mLength += 4;
      return;
    }
    char16_t reversed[20];
    int count = 0;
    if (number < 0) Write(u'-');
    for (number = std::abs(number); number != 0 || count < digits; number /= 10) {
      reversed[count++] = static_cast<char16_t>(u'0' + number % 10);
    }
    while (count > 0) Write(reversed[--count]);
  }
  std::basic_string_view<Unit> GetText() const noexcept { return {mText, mLength}; }
  static constexpr std::size_t kMost = 80;  // more than five numbers, a fraction and their separators take

private:
  Unit mText[kMost];
  std::size_t mLength = 0;
};

void WriteDate(auto& writer, DateTime const& date, International const& international) noexcept {
  char const* order = GetOrder(international);
  for (char const* part = order; *part; ++part) {
    if (part != order) writer.Write(international.GetDateSeparator());
    if (*part == 'y') writer.Write(date.year, 4);
    if (*part == 'm') writer.Write(date.month, international.HasTwoDigitMonth() ? 2 : 1);
    if (*part == 'd') writer.Write(date.day, international.HasTwoDigitDay() ? 2 : 1);
  }
}

void WriteTime(auto& writer, DateTime const& time, International const& international) noexcept {
  std::int64_t micros = time.GetMicroSecsSinceMidnight();
  if (micros < 0) writer.Write(u'-');
  micros = std::abs(micros);
  std::int64_t seconds = micros / 1'000'000;
  writer.Write(seconds / 3600, international.HasTwoDigitHour() ? 2 : 1);
  writer.Write(international.GetTimeSeparator());
  writer.Write(seconds / 60 % 60, 2);
  writer.Write(international.GetTimeSeparator());
  writer.Write(seconds % 60, 2);
  if (std::int64_t fraction = micros % 1'000'000) {
    int digits = 6;
    for (; fraction % 10 == 0; fraction /= 10) --digits;
    writer.Write(international.GetTimeDecimalSeparator());
    writer.Write(fraction, digits);
  }
}

Writer<char16_t> WriteText(DateTime const& value, Locale const& locale) noexcept {
  Writer<char16_t> writer;
  if (value.IsEmpty()) return writer;
  bool hasTime = value.GetTimeStyle() != DateTime::kNoTime;
  if (value.LastParsingResults() == DateTime::kUnreadable || (!value.HasDate() && !hasTime)) {
    writer.Write(u'?');
    return writer;
  }
  if (value.HasDate()) WriteDate(writer, value, locale.international());
  if (value.HasDate() && hasTime) writer.Write(u' ');
  if (hasTime) WriteTime(writer, value, locale.international());
  return writer;
}

}  // namespace

DateTime::DateTime(TextIterator const& iterator) noexcept {
  Set(iterator.GetValueView(), iterator.GetLocale());
}

DateTime::ParsingResults DateTime::Set(std::u16string_view text, Locale const& locale) noexcept {
  *this = DateTime();
  Reader reader(text, locale.international());
  reader.SkipBlanks();
  if (reader.AtEnd()) return mParsingResults;

  bool adjusted = false;
  Match match = ReadDate(reader, locale.international(), *this, adjusted);
  bool readable = match != kWrong && (match == kNoMatch || (day >= 1 && day <= GetDaysInMonth(year, month)));
  if (readable && match == kMatch) {
    if (mDateState != kComplete) mDateState = kCurrentYear;
    readable = reader.SkipBlanks() || reader.AtEnd();
  }
  if (readable && !reader.AtEnd()) {
    readable = ReadTime(reader, locale.international(), *this);
    reader.SkipBlanks();
  }
  if (!readable || !reader.AtEnd()) {
    Invalidate();
    return mParsingResults;
  }
  mEmpty = false;
  return mParsingResults = adjusted ? kAdjusted : kAsTyped;
}

unistring DateTime::NowAsUnistringLog() {
  DateTime now = NowMicroSec();
  int milliseconds = now.microsecond / 1000;
  now.microsecond = 0;
  Writer<char16_t> writer = WriteText(now, Locale(Locale::kExact));
  writer.Write(u'.');
  writer.Write(milliseconds, 3);
  return unistring(writer.GetText());
}

unistring DateTime::AsUnistring(Locale const& locale) const {
  return unistring(WriteText(*this, locale).GetText());
}

std::size_t DateTime::WriteBytes(Locale const& locale, std::span<char> room) const noexcept {
  International const& international = locale.international();
  bool const isDate = HasDate() && GetTimeStyle() == kNoTime && mParsingResults != kUnreadable;
  if (!isDate || international.GetDateSeparator() > 0x7E) return 0;
  Writer<char> writer;
  WriteDate(writer, *this, international);
  return writer.GetText().size() <= room.size() ? writer.GetText().copy(room.data(), room.size()) : 0;
}

void DateTime::GetText(Locale const& locale, Text& out) const { out.Set(WriteText(*this, locale).GetText()); }

void DateTime::Translate(Text& text, Locale const& from, Locale const& to) {
  if (from.Equivalent(to)) return;
  DateTime value;
  if (value.Set(text, from) <= kAdjusted) value.GetText(to, text);
}

void DateTime::Translate(unistring& text, Locale const& from, Locale const& to) {
  if (from.Equivalent(to)) return;
  DateTime value;
  if (value.Set(text, from) <= kAdjusted) text = value.AsUnistring(to);
}

}  // namespace Velmar
