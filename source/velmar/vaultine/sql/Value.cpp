#include "vaultine/sql/Value.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <new>
#include <span>

#include "DBMetaTree.h"

namespace VQL {

namespace {

bool IsPlain(char c) noexcept { return c >= ' ' && c < 0x7F; }

}  // namespace

Locale GetSqlLocale() noexcept { return Locale(Locale::FixedInternationals(Locale::kExact)); }

struct Value::Container : Shared {
  DBData data;
};

void Value::Drop() noexcept {
  if (--GetShared().references != 0) return;
  if (mType == kDataText) {
    std::free(&GetCharacters());
  } else {
    delete &static_cast<Container&>(GetShared());
  }
}

DBBinaryData& Value::GetContainer() const noexcept {
  return static_cast<Container&>(GetShared()).data.GetBinaryData();
}

void Value::SetContainer(DBBinaryData const& container) {
  auto made = std::make_unique<Container>();
  made->references = 1;
  made->data.Clear(kDataContainer);
  made->data.GetBinaryData(true) = container;
  SetNull();
  mTime = reinterpret_cast<std::int64_t>(static_cast<Shared*>(made.release()));
  mType = kDataContainer;
}

char16_t* Value::MakeText(std::size_t length) {
  SetNull();
  void* const memory = std::malloc(sizeof(Characters) + 2 * length);
  if (!memory) throw std::bad_alloc();
  auto* const characters = new (memory) Characters{{1}, static_cast<std::uint32_t>(length)};
  mTime = reinterpret_cast<std::int64_t>(characters);
  mType = kDataText;
  return reinterpret_cast<char16_t*>(characters + 1);
}

void Value::SetText(std::u16string_view text) {
  if (text.empty()) return SetNull();
  std::memcpy(MakeText(text.size()), text.data(), 2 * text.size());
}

bool Value::SetStored(std::string_view bytes, DBDataType type) {
  if (bytes.empty()) {
    SetNull();
    return true;
  }
  if (type == kDataText) {
    bool const isPlain = std::all_of(bytes.begin(), bytes.end(), IsPlain);
    if (isPlain) std::copy(bytes.begin(), bytes.end(), MakeText(bytes.size()));
    return isPlain;
  }
  std::int64_t number = 0;
  if (type != kDataNumber || !DBData::ReadWhole(bytes, number)) return false;
  if (IsShared()) Drop();
  mNumber = FixPt(number);
  mType = type;
  return true;
}

// Plain characters stand for themselves, whatever follows them.
bool Value::CompareStored(std::string_view bytes, int& order) const noexcept {
  if (IsNull()) return false;
  if (bytes.empty()) {
    order = -1;
    return true;
  }
  if (mType == kDataText) {
    std::u16string_view const text = GetText();
    std::size_t at = 0;
    for (; at < bytes.size() && IsPlain(bytes[at]); ++at) {
      auto const unit = static_cast<char16_t>(bytes[at]);
      if (at < text.size() && unit == text[at]) continue;
      order = at < text.size() && unit < text[at] ? -1 : 1;
      return true;
    }
    order = text.size() > bytes.size() ? -1 : 0;
    return at == bytes.size();
  }
  bool const isNegative = bytes[0] == '-';
  if (isNegative) bytes.remove_prefix(1);
  std::int64_t number = 0;
  if (mType != kDataNumber || !DBData::ReadWhole(bytes, number)) return false;
  order = -mNumber.Compare(FixPt(isNegative ? -number : number));
  return true;
}

// Formulas and other sources also give days that nobody may enter, up to the year 9999. The calendar repeats every 400 years.
static DateTime ToEnterable(DateTime time) noexcept {
  if (time.year <= 9999) time.year = static_cast<std::int16_t>((time.year - 1) % 4000 + 1);
  return time;
}

void Value::SetTime(DateTime const& time, DBDataType type) noexcept {
  SetNull();
  switch (type) {
    case kDataDate:
      if (!ToEnterable(time).IsValidDate()) return;
      mTime = time.GetDaysSinceEpoch();
      break;
    case kDataTime:
      if (!time.IsValidTime()) return;
      mTime = time.GetMicroSecsSinceMidnight();
      break;
    default:
      if (!ToEnterable(time).IsValidTimeStamp()) return;
      mTime = time.GetMicroSecsSinceYearOne();
  }
  mType = type;
}

DateTime Value::GetTime() const noexcept {
  DateTime time;
  switch (mType) {
    case kDataDate:
      time.SetDaysSinceEpoch(mTime);
      break;
    case kDataTime:
      time.SetMicroSecsSinceMidnight(mTime);
      break;
    default:
      time.SetMicroSecsSinceYearOne(mTime);
  }
  return time;
}

bool Value::IsTrue() const {
  if (IsNumeric(mType)) return !mNumber.IsZero();
  if (mType != kDataText) return !IsNull();
  return !FixPt(GetText(), GetSqlLocale()).IsZero();
}

void Value::Set(DBData const& data, DBDataType type) {
  if (data.IsEmpty()) return SetNull();
  switch (type) {
    case kDataNumber:
    case kDataBoolean: {
      FixPt const& number = data.GetAsNumber();
      FixPt::ParsingResults const state = number.LastParsingResults();
      if (state != FixPt::kNumber && state != FixPt::kNumberAndText) return SetNull();
      *this = Value(number);
      mNumber.ForgetOtherText();
      mType = type;
      return;
    }
    case kDataDate:
      return SetTime(data.GetAsDate(), type);
    case kDataTime:
      return SetTime(data.GetAsTime(), type);
    case kDataTimeStamp:
      return SetTime(data.GetAsTimeStamp(), type);
    case kDataContainer:
      if (data.GetNativeType() == kDataContainer && data.GetBinaryData().GetCount() != 0)
        return SetContainer(data.GetBinaryData());
      [[fallthrough]];
    default:
      return SetText(data.GetAsText().View());
  }
}

// --- In a file ---------------------------------------------------------------------------------------------

// Its type, and then a whole number, a time, or the length of what follows.
void Value::AppendTo(std::string& bytes, std::vector<Value>& containers) const {
  constexpr char kOtherNumber = 0x40;
  bytes += static_cast<char>(mType);
  if (IsNull()) return;
  auto const append = [&](std::int64_t number) {
    bytes.append(reinterpret_cast<char const*>(&number), sizeof number);
  };
  if (mType == kDataText) {
    std::u16string_view const text = GetText();
    append(static_cast<std::int64_t>(text.size()));
    bytes.append(reinterpret_cast<char const*>(text.data()), 2 * text.size());
  } else if (IsContainer()) {
    append(static_cast<std::int64_t>(containers.size()));
    containers.push_back(*this);
  } else if (!IsNumeric(mType)) {
    append(mTime);
  } else if (std::int64_t const whole = mNumber.AsLongLong(); mNumber == FixPt(whole)) {
    append(whole);
  } else {
    bytes.back() |= kOtherNumber;
    unsigned char digits[FixPt::kMaxPolishSize];
    bytes.append(reinterpret_cast<char const*>(digits),
                 static_cast<std::size_t>(mNumber.WriteAsPolish(digits)));
  }
}

std::size_t Value::ReadFrom(std::string_view bytes, std::vector<Value> const& containers) {
  constexpr unsigned char kOtherNumber = 0x40;
  auto const first = static_cast<unsigned char>(bytes[0]);
  auto const type = static_cast<DBDataType>(first & ~kOtherNumber);
  SetNull();
  if (type == kDataNone) return 1;
  if (first & kOtherNumber) {
    std::span const digits(reinterpret_cast<unsigned char const*>(bytes.data()) + 1, bytes.size() - 1);
    int const size = mNumber.ReadAsPolish(digits);
    mType = type;
    return 1 + static_cast<std::size_t>(size);
  }
  std::int64_t number = 0;
  constexpr std::size_t kHead = 1 + sizeof number;
  std::memcpy(&number, bytes.data() + 1, sizeof number);
  if (type == kDataText) {
    auto const length = static_cast<std::size_t>(number);
    std::memcpy(MakeText(length), bytes.data() + kHead, 2 * length);
    return kHead + 2 * length;
  }
  if (type == kDataContainer) {
    *this = containers[static_cast<std::size_t>(number)];
    return kHead;
  }
  if (IsNumeric(type)) {
    mNumber = FixPt(number);
  } else {
    mTime = number;
  }
  mType = type;
  return kHead;
}

// --- Other kinds -------------------------------------------------------------------------------------------

unistring Value::AsText() const {
  if (IsNull()) return {};
  if (mType == kDataText) return unistring(GetText());
  if (IsContainer()) return GetContainer().ConvertToText();
  return IsNumeric(mType) ? mNumber.AsUnistring(GetSqlLocale()) : GetTime().AsUnistring(GetSqlLocale());
}

void Value::ConvertTo(DBDataType type) {
  if (IsNull() || type == mType) return;
  if (type == kDataText || type == kDataContainer) return SetText(AsText());
  if (IsContainer()) SetText(AsText());
  if (IsNumeric(type)) {
    if (IsNumeric(mType)) {
      mType = type;
    } else {
      FixPt const number = mType == kDataText ? FixPt(GetText(), GetSqlLocale()) : FixPt(FixPt::kNoNumber);
      *this = number.LastParsingResults() == FixPt::kNumber ? Value(number) : Value();
    }
    return;
  }
  if (mType == kDataTimeStamp) return SetTime(GetTime(), type);
  bool const becomesTimeStamp = type == kDataTimeStamp;
  if (mType != kDataText && !(mType == kDataDate && becomesTimeStamp)) return SetNull();
  DateTime time = mType == kDataText ? DateTime(GetText(), GetSqlLocale()) : GetTime();
  // A date alone is its midnight.
  if (becomesTimeStamp && time.HasDate() && time.GetTimeStyle() == DateTime::kNoTime)
    time.SetTime(0, 0, 0, 0);
  bool const isRead = time.LastParsingResults() != DateTime::kUnreadable;
  bool const hasTime = time.GetTimeStyle() != DateTime::kNoTime;
  bool const suits = type == kDataDate   ? time.HasDate()
                     : type == kDataTime ? hasTime
                                         : time.HasDate() && hasTime;
  if (!isRead || !suits) return SetNull();
  SetTime(time, type);
}

void Value::Get(DBData& data) const {
  data.SetLocale(GetSqlLocale());
  switch (mType) {
    case kDataNone:
      return data.Clear(kDataText);
    case kDataText:
      // It would still have what it had before, such as another field's value.
      if (data.SetAsText(GetText(), GetSqlLocale()) != 0) throw std::bad_alloc();
      return;
    case kDataContainer:
      data.Clear(kDataContainer);
      data.GetBinaryData(true) = GetContainer();
      return;
    case kDataDate:
      return data.SetAsDate(GetTime());
    case kDataTime:
      return data.SetAsTime(GetTime());
    case kDataTimeStamp:
      return data.SetAsTimeStamp(GetTime());
    default:
      return data.SetAsNumber(mNumber);
  }
}

// --- Order -------------------------------------------------------------------------------------------------

namespace {

CRC GetDigest(DBBinaryData& container) noexcept {
  CRC digest;
  static_cast<void>(container.GetCRC(digest));  // what can't be read is alike
  return digest;
}

// By their sizes; equal ones have the same content.
int CompareContainers(DBBinaryData& a, DBBinaryData& b) noexcept {
  int const order = &a == &b ? 0 : DBBinaryData::Compare(a, b);
  return order != 0 || &a == &b ? order
                                : std::memcmp(GetDigest(a).GetBytes(), GetDigest(b).GetBytes(), CRC::kSize);
}

}  // namespace

int Value::Compare(Value const& a, Value const& b) noexcept {
  if (a.IsNull() || b.IsNull()) return !a.IsNull() - !b.IsNull();
  if (a.mType == kDataText && b.mType == kDataText) {
    int const order = a.mTime == b.mTime ? 0 : a.GetText().compare(b.GetText());
    return (order > 0) - (order < 0);
  }
  if (IsNumeric(a.mType) && IsNumeric(b.mType)) return a.mNumber.Compare(b.mNumber);
  if (a.IsContainer() && b.IsContainer()) return CompareContainers(a.GetContainer(), b.GetContainer());
  if (a.mType != b.mType) {
    // Truth values stand among the numbers, as they are compared with them.
    auto const getKind = [](DBDataType type) { return IsNumeric(type) ? kDataNumber : type; };
    return getKind(a.mType) < getKind(b.mType) ? -1 : 1;
  }
  return (a.mTime > b.mTime) - (a.mTime < b.mTime);
}

int Value::Compare(Value const* a, Value const* b, std::size_t count) noexcept {
  int sign = 0;
  for (std::size_t i = 0; i < count && sign == 0; ++i) sign = Compare(a[i], b[i]);
  return sign;
}

std::size_t Value::GetHash() const {
  constexpr auto kFactor = 0x9E3779B97F4A7C15u;
  auto const mix = [](std::uint64_t bits) {
    bits *= kFactor;
    return static_cast<std::size_t>(bits ^ bits >> 32);
  };
  if (IsNull()) return 0;
  if (mType == kDataText) return std::hash<std::u16string_view>()(GetText());
  if (IsContainer()) {
    CRC const digest = GetDigest(GetContainer());
    return std::hash<std::string_view>()({reinterpret_cast<char const*>(digest.GetBytes()), CRC::kSize});
  }
  if (!IsNumeric(mType)) return mix(static_cast<std::uint64_t>(mTime));
  // Equal numbers may differ in their guard digits, which keys leave out.
  std::int64_t const whole = mNumber.AsLongLong();
  if (mNumber == FixPt(whole)) return mix(static_cast<std::uint64_t>(whole));
  DBFixPtKey const key(mNumber, false);
  return std::hash<std::string_view>()(
      {reinterpret_cast<char const*>(key.GetKeyString()), static_cast<std::size_t>(key.Length()) + 1});
}

}  // namespace VQL
