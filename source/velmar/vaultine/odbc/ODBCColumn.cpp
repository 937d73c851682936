#include "vaultine/odbc/ODBCColumn.h"

#include <cstring>
#include <string_view>
#include <utility>

#include "support/Digits.h"
#include "support/Unicode.h"
#include "vaultine/odbc/OdbcApi.h"

namespace QNODBC {

using namespace Velmar;

namespace {

constexpr std::uint32_t kOracleDateWidth = 19;  // its dates are time stamps that show no fraction
constexpr std::uint32_t kNanoseconds = 1000;    // in a microsecond
constexpr std::size_t kMostCharacters = 8192;   // at first; longer values come in pieces
constexpr std::size_t kLeastUnits = 48;  // numbers have signs, points and exponents beside their digits
constexpr std::u16string_view kBytesMark = u"0x";

struct SqlTypes {
  int first;
  int last;
  DBDataType type;
  ODBCColumn::Form form;
};
constexpr SqlTypes kSqlTypes[] = {
    {SQL_GUID, SQL_WCHAR, kDataText, ODBCColumn::kText},      // with the long and the varying ones
    {SQL_BIT, SQL_BIGINT, kDataNumber, ODBCColumn::kDigits},  // with TINYINT
    {SQL_LONGVARBINARY, SQL_BINARY, kDataContainer, ODBCColumn::kBytes},
    {SQL_LONGVARCHAR, SQL_LONGVARCHAR, kDataText, ODBCColumn::kText},
    {SQL_CHAR, SQL_CHAR, kDataText, ODBCColumn::kText},
    {SQL_NUMERIC, SQL_DOUBLE, kDataNumber, ODBCColumn::kDigits},  // with the integers
    {SQL_DATE, SQL_DATE, kDataDate, ODBCColumn::kDate},
    {SQL_TIME, SQL_TIME, kDataTime, ODBCColumn::kTime},
    {SQL_TIMESTAMP, SQL_TIMESTAMP, kDataTimeStamp, ODBCColumn::kTimeStamp},
    {SQL_VARCHAR, SQL_VARCHAR, kDataText, ODBCColumn::kText},
    {SQL_TYPE_DATE, SQL_TYPE_DATE, kDataDate, ODBCColumn::kDate},
    {SQL_TYPE_TIME, SQL_TYPE_TIME, kDataTime, ODBCColumn::kTime},
    {SQL_TYPE_TIMESTAMP, SQL_TYPE_TIMESTAMP, kDataTimeStamp, ODBCColumn::kTimeStamp},
    {SQL_INTERVAL_MONTH, SQL_INTERVAL_MINUTE_TO_SECOND, kDataContainer, ODBCColumn::kBytes},
    {-13108, -13108, kDataContainer, ODBCColumn::kBytes},
    {-154, -154, kDataTime, ODBCColumn::kTimeOfTimeStamp},  // SQL Server's time
    {-155, -155, kDataText, ODBCColumn::kText},             // SQL Server's datetimeoffset
};
constexpr SqlTypes kOtherType = {0, 0, kDataText, ODBCColumn::kBytes};

SqlTypes FindType(int sqlType, std::uint32_t width, ODBCConnection::DBMSType system) {
  if (system == ODBCConnection::kDBMS_Oracle) {
    if (sqlType == SQL_TYPE_TIMESTAMP && width == kOracleDateWidth) sqlType = SQL_TYPE_DATE;
    // Its two kinds of binary numbers.
    if (sqlType == 100 || sqlType == 101) return {sqlType, sqlType, kDataContainer, ODBCColumn::kText};
  }
  for (SqlTypes const& types : kSqlTypes) {
    if (sqlType < types.first || sqlType > types.last) continue;
    // There a time is a span of up to 838 hours, with sign and fraction. The structure has no room for it, and the driver
    // fails the whole row.
    bool const isSpan = system == ODBCConnection::kDBMS_MySQL && types.form == ODBCColumn::kTime;
    return isSpan ? SqlTypes{sqlType, sqlType, kDataTime, ODBCColumn::kText} : types;
  }
  return kOtherType;
}

template <class Structure>
Structure Read(std::vector<unsigned char> const& buffer) {
  Structure value;
  std::memcpy(&value, buffer.data(), sizeof value);
  return value;
}

}  // namespace

DBDataType ODBCColumn::GetDataType(int sqlType, std::uint32_t width, ODBCConnection::DBMSType system) {
  return FindType(sqlType, width, system).type;
}

short ODBCColumn::GetCType() const noexcept {
  switch (mForm) {
    case kText:
      return SQL_C_WCHAR;
    case kDigits:
      return SQL_C_CHAR;
    case kBytes:
      return SQL_C_BINARY;
    case kDate:
      return SQL_C_TYPE_DATE;
    case kTime:
      return SQL_C_TYPE_TIME;
    case kTimeStamp:
    case kTimeOfTimeStamp:
      return SQL_C_TYPE_TIMESTAMP;
  }
  return SQL_C_WCHAR;
}

void ODBCColumn::MakeRoom(ODBCConnection::DBMSType system) {
  SqlTypes const type = FindType(sqlType, width, system);
  mSystem = system;
  mForm = type.form;
  // Numbers that are wider than any number stay texts.
  mType = type.type == kDataNumber && width >= kLeastUnits ? kDataText : type.type;
  if (type.type == kDataContainer && mForm == kText) mType = kDataNumber;
  std::size_t const characters = width == 0 ? kMostCharacters : std::min<std::size_t>(width, kMostCharacters);
  switch (mForm) {
    case kText:
    case kDigits:
      mBuffer.resize(GetUnitSize() * std::max(2 * characters + 1, kLeastUnits));
      break;
    case kBytes:
      mBuffer.resize(characters);
      break;
    case kDate:
      mBuffer.resize(sizeof(SQL_DATE_STRUCT));
      break;
    case kTime:
      mBuffer.resize(sizeof(SQL_TIME_STRUCT));
      break;
    case kTimeStamp:
    case kTimeOfTimeStamp:
      mBuffer.resize(sizeof(SQL_TIMESTAMP_STRUCT));
      break;
  }
}

void ODBCColumn::SetText(unistring const& text) {
  mForm = kText;
  mType = kDataText;
  mBuffer.resize(sizeof(char16_t) * (text.size() + 1));
  std::memcpy(mBuffer.data(), text.c_str(), mBuffer.size());
  indicator = static_cast<std::int64_t>(sizeof(char16_t) * text.size());
}

void ODBCColumn::SetValue(std::optional<unistring> const& text, ODBCConnection::DBMSType system) {
  SqlTypes const type = FindType(sqlType, width, system);
  mSystem = system;
  if (text && type.form == kBytes && SetBytes(*text)) return;
  SetText(text.value_or(unistring()));
  mType = type.type == kDataContainer ? kDataText : type.type;
  if (!text) indicator = -1;
}

bool ODBCColumn::SetBytes(unistring const& digits) {
  if (!digits.starts_with(kBytesMark) || digits.size() % 2 != 0) return false;
  std::vector<unsigned char> bytes(digits.size() / 2 - 1);
  for (std::size_t i = 0; i < bytes.size(); ++i) {
    int const high = Unicode::DecodeHexNybble(digits[kBytesMark.size() + 2 * i]);
    int const low = Unicode::DecodeHexNybble(digits[kBytesMark.size() + 2 * i + 1]);
    if (high < 0 || low < 0) return false;
    bytes[i] = static_cast<unsigned char>(high << 4 | low);
  }
  mForm = kBytes;
  mBuffer = std::move(bytes);
  indicator = static_cast<std::int64_t>(mBuffer.size());
  return true;
}

// --- Long values -------------------------------------------------------------------------------------------

void* ODBCColumn::GetNextPiece(std::int64_t& room) noexcept {
  room = static_cast<std::int64_t>(mBuffer.size() - mTaken);
  return mBuffer.data() + mTaken;
}

bool ODBCColumn::TookPiece(std::int64_t rest) {
  if (rest < 0 && rest != SQL_NO_TOTAL) {  // NULL
    indicator = rest;
    return false;
  }
  // Each piece of a text ends with a zero, which the next one replaces.
  std::size_t const end = IsText() ? GetUnitSize() : 0;
  std::size_t const room = mBuffer.size() - mTaken - end;
  bool const isLast = rest != SQL_NO_TOTAL && static_cast<std::size_t>(rest) <= room;
  mTaken += isLast ? static_cast<std::size_t>(rest) : room;
  indicator = static_cast<std::int64_t>(mTaken);
  if (isLast) return false;
  mBuffer.resize(rest == SQL_NO_TOTAL ? 2 * mBuffer.size()
                                      : mTaken + static_cast<std::size_t>(rest) - room + end);
  return true;
}

bool ODBCColumn::IsCut() const noexcept {
  std::size_t const end = IsText() ? GetUnitSize() : 0;
  return indicator == SQL_NO_TOTAL ||
         (indicator > 0 && static_cast<std::size_t>(indicator) + end > mBuffer.size());
}

// --- Values ------------------------------------------------------------------------------------------------

ODBCValue ODBCColumn::GetValue() const {
  bool const hasLength = indicator >= 0 && (IsText() || mForm == kBytes);
  std::size_t const length = hasLength ? static_cast<std::size_t>(indicator) : mBuffer.size();
  auto const end = mBuffer.begin() + static_cast<std::ptrdiff_t>(std::min(length, mBuffer.size()));
  return {indicator, {mBuffer.begin(), IsNull() ? mBuffer.begin() : end}};
}
void ODBCColumn::SetValue(ODBCValue const& value) noexcept {
  indicator = value.indicator;
  std::copy(value.bytes.begin(), value.bytes.end(), mBuffer.begin());
}

std::size_t ODBCColumn::GetTextLength() const {
  auto const unit = [this](std::size_t i) {
    if (mForm == kDigits) return static_cast<char16_t>(mBuffer[i]);
    char16_t c;
    std::memcpy(&c, mBuffer.data() + i * sizeof c, sizeof c);
    return c;
  };
  std::size_t const room = mBuffer.size() / GetUnitSize();
  if (indicator == kTerminated) {
    std::size_t length = 0;
    while (length < room && unit(length) != 0) ++length;
    return length;
  }
  std::size_t length = std::min(static_cast<std::size_t>(indicator) / GetUnitSize(), room);
  while (length > 0 && unit(length - 1) == 0) --length;
  bool const hadText = length > 0;
  while ((flags & kFixedWidth) && length > 0 && unit(length - 1) == u' ') --length;
  // Oracle takes an empty text for NULL, and so keeps a blank for one.
  bool const isBlank = length == 0 && hadText && mSystem == ODBCConnection::kDBMS_Oracle;
  return isBlank ? 1 : length;
}

bool ODBCColumn::GetText(unistring& text) const {
  text.clear();
  if (IsNull()) return false;
  if (!IsText()) {
    DBTempDataPtr value;
    value->SetLocale(Locale::kExact);
    GetData(*value);
    text = value->GetAsText().AsUnistring();
    // Some systems know parts of a microsecond, and find a key only by all that it has.
    std::uint32_t const fraction = mForm == kTimeStamp ? Read<SQL_TIMESTAMP_STRUCT>(mBuffer).fraction : 0;
    if (fraction % kNanoseconds != 0) {
      constexpr std::uint32_t kSecond = 1000000000;
      unistring const digits = ToDigits(kSecond + fraction);
      text = text.substr(0, text.find(u'.')) + u"." + digits.substr(1, digits.find_last_not_of(u'0'));
    }
    return true;
  }
  text.resize(GetTextLength());
  if (mForm == kDigits) {
    std::copy_n(mBuffer.begin(), text.size(), text.begin());
    return true;
  }
  std::memcpy(text.data(), mBuffer.data(), text.size() * sizeof(char16_t));
  return true;
}

bool ODBCColumn::GetTextToSend(unistring& text) const {
  if (mForm != kBytes || IsNull()) return GetText(text);
  std::size_t const length = std::min(static_cast<std::size_t>(indicator), mBuffer.size());
  text = kBytesMark;
  text.reserve(text.size() + 2 * length);
  for (std::size_t i = 0; i < length; ++i) {
    text += Unicode::NybbleToHex(mBuffer[i] >> 4);
    text += Unicode::NybbleToHex(mBuffer[i] & 15);
  }
  return true;
}

bool ODBCColumn::GetData(DBData& data) const {
  if (IsNull()) {
    data.Clear(mType);
    return false;
  }
  switch (mForm) {
    case kText:
    case kDigits: {
      unistring text;
      GetText(text);
      static_cast<void>(data.SetAsText(text, Locale(Locale::kExact), mType));
      break;
    }
    case kBytes: {
      data.Clear(kDataContainer);
      std::size_t const length = std::min(static_cast<std::size_t>(indicator), mBuffer.size());
      static_cast<void>(data.GetBinaryData(true).Add(QuadChar::kType_FILE, static_cast<std::uint32_t>(length),
                                                     mBuffer.data()));
      break;
    }
    case kDate: {
      auto const from = Read<SQL_DATE_STRUCT>(mBuffer);
      DateTime date;
      date.SetDate(from.month, from.day, from.year);
      data.SetAsDate(date);
      break;
    }
    case kTime: {
      auto const from = Read<SQL_TIME_STRUCT>(mBuffer);
      DateTime time;
      time.SetTime(from.hour, from.minute, from.second, 0);
      data.SetAsTime(time);
      break;
    }
    case kTimeOfTimeStamp:
    case kTimeStamp: {
      auto const from = Read<SQL_TIMESTAMP_STRUCT>(mBuffer);
      // These have one type for all three, and 30 December 1899 stands for no date.
      bool const isMixed = mSystem == ODBCConnection::kDBMS_Excel || mSystem == ODBCConnection::kDBMS_Access;
      bool const hasDate = !(isMixed && from.year == 1899 && from.month == 12 && from.day == 30);
      bool const hasTime = !isMixed || from.hour || from.minute || from.second || from.fraction;
      DateTime value;
      if (mForm == kTimeStamp && hasDate) value.SetDate(from.month, from.day, from.year);
      if (hasTime || !hasDate) {
        value.SetTime(from.hour, from.minute, from.second, static_cast<int>(from.fraction / kNanoseconds));
      }
      if (mForm == kTimeOfTimeStamp || !hasDate) {
        data.SetAsTime(value);
      } else if (!hasTime) {
        data.SetAsDate(value);
      } else {
        data.SetAsTimeStamp(value);
      }
      break;
    }
  }
  return true;
}

}  // namespace QNODBC
