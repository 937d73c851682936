#include "DBData.h"

#include <iterator>
#include <new>

#include "support/Encodings.h"
#include "support/Unicode.h"
#include "vaultine/values/DBValueContext.h"

namespace Velmar {

// Making, setting and converting values. Comparing: DBDataCompare.cpp; storing: DBDataStore.cpp; checking
// what people typed: DBDataValidate.cpp.

namespace {

constexpr int kNoText = 2;

Locale LocaleOf(DBFileUser const* fileUser) {
  return fileUser ? DBValueContext::Get().GetLocale(*fileUser) : Locale();
}

std::uint32_t OpeningOf(DBFileUser const* fileUser) {
  return fileUser ? DBValueContext::Get().GetOpening(*fileUser) : 0;
}

bool IsEmptyContainer(DBBinaryData const* container) noexcept {
  return !container || container->GetCount() == 0;
}

void LeaveTimeOut(DateTime& date) {
  date.SetTime(0, 0, 0, 0);
  date.SetTimeStyle(DateTime::kNoTime);
}

void LeaveDateOut(DateTime& time) {
  time.SetDate(0, 0, 0);
  time.SetHasDate(false);
}

// Who stored a copy that lacks its text would delete the field.
void CopyText(Text& to, Text const& from) {
  if (to.Set(from) != 0) throw std::bad_alloc();
}

}  // namespace

DBData::DBData() noexcept = default;

DBData::DBData(DBFileUser const* fileUser, Text* text, DBDataType type) : mNative(type) {
  SetFileUser(fileUser);
  if (!text) return;
  mText = text;
  mTextIsOwned = false;
  mCurrent = kDataText;
  mTextIsCurrent = true;
  mNativeIsCurrent = type == kDataText;
}

DBData::DBData(DBData const& other)
    : LockFreeStackItem(other),
      mCurrent(other.mCurrent),
      mNative(other.mNative),
      mIsFindRequest(other.mIsFindRequest),
      mTextIsCurrent(other.mTextIsCurrent),
      mNativeIsCurrent(other.mNativeIsCurrent),
      mNumber(other.mNumber),
      mDate(other.mDate),
      mTime(other.mTime),
      mTimeStamp(other.mTimeStamp),
      mContainer(other.mContainer ? std::make_unique<DBBinaryData>(*other.mContainer) : nullptr),
      mFontSourceFile(other.mFontSourceFile),
      mSourceFile(other.mSourceFile),
      mLocale(other.mLocale) {
  if (other.mText) CopyText(GetTextObj(), *other.mText);
}

DBData& DBData::operator=(DBData const& other) {
  if (this == &other) return *this;
  Clear();
  mTextIsCurrent = other.mTextIsCurrent;
  if (mTextIsCurrent && other.mText) CopyText(GetTextObj(), *other.mText);
  CopyDataBuffer(other, other.mCurrent);
  if (other.mNativeIsCurrent && other.mNative != other.mCurrent) CopyDataBuffer(other, other.mNative);
  mFontSourceFile = other.mFontSourceFile;
  mSourceFile = other.mSourceFile;
  mLocale = other.mLocale;
  mCurrent = other.mCurrent;
  mNative = other.mNative;
  mIsFindRequest = other.mIsFindRequest;
  mNativeIsCurrent = other.mNativeIsCurrent;
  return *this;
}

DBData::~DBData() { DropText(); }

void DBData::DropText() noexcept {
  if (mTextIsOwned && mText != &mOwnText) delete mText;
  mText = nullptr;
}

void DBData::CopyDataBuffer(DBData const& other, DBDataType type) {
  switch (type) {
    case kDataNumber:
    case kDataBoolean:
      mNumber = other.mNumber;
      break;
    case kDataDate:
      mDate = other.mDate;
      break;
    case kDataTime:
      mTime = other.mTime;
      break;
    case kDataTimeStamp:
      mTimeStamp = other.mTimeStamp;
      break;
    case kDataContainer:
      if (other.mContainer) {
        GetContainer() = *other.mContainer;
      } else {
        EmptyContainer();
      }
      break;
    case kDataNone:
    case kDataText:
      break;
  }
}

DBBinaryData& DBData::GetContainer() const {
  if (!mContainer) mContainer = std::make_unique<DBBinaryData>();
  return *mContainer;
}

void DBData::EmptyContainer() const {
  if (mContainer) mContainer->Reset(nullptr, HBSerialKey<5>(KUnknown), KUnknown);
}

// --- Setting -----------------------------------------------------------------------------------------------

void DBData::Clear(DBDataType type) {
  mCurrent = kDataNone;
  if (type != kDataNone) mNative = type;
  if (mText) mText->Reset();
  mTextIsCurrent = mText != nullptr;
  mNativeIsCurrent = mTextIsCurrent && mNative == kDataText;
  if (!IsEmptyContainer(mContainer.get())) EmptyContainer();
}

void DBData::SetAsNumber(FixPt const& number, DBDataType type) {
  Clear(type);
  mNumber = number;
  mCurrent = kDataNumber;
  mTextIsCurrent = false;
  mNativeIsCurrent = mNative == kDataNumber;
}

void DBData::SetDateTime(DateTime const& value, DBDataType storeAs, DBDataType type) {
  Clear(type);
  if (storeAs != kDataDate && storeAs != kDataTime) storeAs = kDataTimeStamp;
  (storeAs == kDataDate ? mDate : storeAs == kDataTime ? mTime : mTimeStamp) = value;
  // Today is a date also when it comes as now.
  if (storeAs == kDataDate && value.GetTimeStyle() != DateTime::kNoTime) LeaveTimeOut(mDate);
  if (storeAs == kDataTime && value.HasDate()) LeaveDateOut(mTime);
  mCurrent = storeAs;
  mTextIsCurrent = false;
  mNativeIsCurrent = mNative == storeAs;
}

void DBData::SetTextState(Locale const& locale, DBDataType type) {
  mLocale = locale;
  mFontSourceFile = mSourceFile = 0;
  mTextIsCurrent = true;
  mCurrent = kDataText;
  mNative = type;
  mNativeIsCurrent = type == kDataText;
  if (!IsEmptyContainer(mContainer.get())) EmptyContainer();
}

void DBData::SetTextState(DBFileUser const* fileUser, DBDataType type) {
  SetTextState(LocaleOf(fileUser), type);
  mFontSourceFile = mSourceFile = OpeningOf(fileUser);
}

DBError DBData::TakeText(int result, Locale const& locale, DBDataType type) {
  if (result == 0) SetTextState(locale, type);
  return result;
}

DBError DBData::SetAsText(Text const& text, DBFileUser const* fileUser, DBDataType type) {
  if (int const result = GetTextObj().Set(text)) return result;
  SetTextState(fileUser, type);
  return 0;
}

DBError DBData::SetAsText(Text const& text, Locale const& locale, DBDataType type) {
  return TakeText(GetTextObj().Set(text), locale, type);
}

DBError DBData::SetAsUnits(std::u16string_view text, Locale const& locale, DBDataType type) {
  return TakeText(GetTextObj().Set(text), locale, type);
}

DBError DBData::SetAsText(char const* bytes, std::uint32_t length, Unicode::Encoding encoding,
                          Locale const& locale, DBDataType type) {
  char16_t units[1000];
  if (encoding == Unicode::kUTF8 && length <= std::size(units)) {
    char16_t const* const end = DecodeUTF8({bytes, length}, units, false);
    if (!end) return kNoText;
    return SetAsUnits({units, static_cast<std::size_t>(end - units)}, locale, type);
  }
  unistring text;
  if (!text.ConvertFromNonUnichars(bytes, length, encoding)) return kNoText;
  return SetAsUnits(text, locale, type);
}

void DBData::SetTextPtr(Text* text, bool owned, DBFileUser const* fileUser, DBDataType type) {
  DropText();
  mText = text;
  mTextIsOwned = owned;
  SetTextState(fileUser, type);
}

void DBData::SetFileUser(DBFileUser const* fileUser) {
  if (!fileUser) return;
  mFontSourceFile = mSourceFile = OpeningOf(fileUser);
  mLocale = LocaleOf(fileUser);
}

void DBData::SetLocale(Locale const& locale) noexcept {
  mLocale = locale;
  mFontSourceFile = mSourceFile = 0;
}

Text* DBData::operator->() {
  Text* const text = const_cast<Text*>(&GetAsText());
  mCurrent = kDataText;
  mNativeIsCurrent = mNative == kDataText;
  return text;
}

// --- Asking ------------------------------------------------------------------------------------------------

void DBData::MakeText() const {
  ConvertToNative();
  ConvertToText();
}

void DBData::MakeCurrent(DBDataType type) const {
  ConvertToNative();
  ConvertTo(type);
}

DateTime const& DBData::GetAsDateType(DBDataType type) const {
  return type == kDataDate ? GetAsDate() : type == kDataTime ? GetAsTime() : GetAsTimeStamp();
}

DateTime const& DBData::ConvertTimeStyle(DateTime::TimeStyle style) const {
  GetAsTime();
  mTime.SetTimeStyle(style);
  return mTime;
}

bool DBData::GetAsBoolean() const {
  if (IsEmpty()) return false;
  return mNative == kDataContainer || !GetAsNumber().IsZero();
}

DBBinaryData& DBData::GetBinaryData() const {
  if (mNative == kDataContainer && mNativeIsCurrent) mCurrent = kDataContainer;
  if (mCurrent != kDataContainer) {
    // A value without a container is still there as a text and in its own kind.
    if (!mTextIsCurrent && mCurrent != kDataNone) MakeText();
    if (mNative != kDataContainer) ConvertToNative();
    GetContainer();
    EmptyContainer();
    mCurrent = kDataContainer;
  }
  return GetContainer();
}

DBBinaryData& DBData::GetBinaryData(bool asContainer) {
  DBBinaryData& container = GetBinaryData();
  if (asContainer) {
    mNative = kDataContainer;
    mTextIsCurrent = false;
    mNativeIsCurrent = true;
  }
  return container;
}

bool DBData::IsEmpty() const {
  auto const containerIsEmpty = [&] {
    if (!mContainer) return true;
    return GetBinaryData().GetCount() == 0;
  };
  bool const isContainer = mNative == kDataContainer && mNativeIsCurrent;  // whatever it was last asked for
  if (mTextIsCurrent) {
    if (!GetTextObj().IsEmpty()) return false;
    return !(isContainer || mCurrent == kDataContainer) || containerIsEmpty();
  }
  switch (isContainer ? kDataContainer : mCurrent) {
    case kDataText:
      return GetTextObj().IsEmpty();
    case kDataNumber:
    case kDataBoolean:
      return mNumber.IsEmpty();
    case kDataDate:
      return mDate.IsEmpty();
    case kDataTime:
      return mTime.IsEmpty();
    case kDataTimeStamp:
      return mTimeStamp.IsEmpty();
    case kDataContainer:
      return containerIsEmpty();
    case kDataNone:
      break;
  }
  if (mNative == kDataNone) return true;
  return mNative == kDataContainer ? containerIsEmpty() : GetAsText().IsEmpty();
}

bool DBData::IsValid() const {
  ConvertToNative();
  switch (mNative) {
    case kDataNone:
      return false;
    case kDataNumber:
      return mNumber.LastParsingResults() != FixPt::kNoNumber && !mNumber.IsNaN();
    case kDataDate:
      return mDate.IsValidDate();
    case kDataTime:
      return mTime.IsValidTime();
    case kDataTimeStamp:
      return mTimeStamp.IsValidTimeStamp();
    default:
      return true;
  }
}

void DBData::ConvertData(DBDataType type) {
  if (mNativeIsCurrent && mNative == type) return;
  DBDataType const former = mNative;
  switch (type) {
    case kDataText:
      GetAsText();
      break;
    case kDataNumber:
      GetAsNumber();
      if (former != kDataText) mTextIsCurrent = false;
      break;
    case kDataDate:
    case kDataTime:
    case kDataTimeStamp:
      GetAsDateType(type);
      mTextIsCurrent = false;
      break;
    case kDataContainer:
      GetAsText();
      GetBinaryData(true);
      mTextIsCurrent = true;
      break;
    case kDataNone:
    case kDataBoolean:
      break;
  }
  mNative = type;
  mNativeIsCurrent = true;
}

DBError DBData::FullyLoadFromStream() {
  return mTextIsCurrent && mText ? DBError(mText->FullyLoadFromStream()) : DBError();
}

// --- Converting --------------------------------------------------------------------------------------------

void DBData::ConvertToNative() const {
  if (!mNativeIsCurrent) ConvertTo(mNative);
  mNativeIsCurrent = true;
  mCurrent = mNative;
}

void DBData::ConvertTo(DBDataType type) const {
  switch (type) {
    case kDataText:
      ConvertToText();
      break;
    case kDataNumber:
    case kDataBoolean:
      ConvertToNumber();
      break;
    case kDataDate:
      ConvertToDate();
      break;
    case kDataTime:
      ConvertToTime();
      break;
    case kDataTimeStamp:
      ConvertToTimeStamp();
      break;
    case kDataContainer:
      if (mCurrent == kDataContainer) break;
      if (!mTextIsCurrent && mCurrent != kDataNone) ConvertToText();
      GetContainer();
      EmptyContainer();
      break;
    case kDataNone:
      break;
  }
}

void DBData::ConvertToText() const {
  switch (mCurrent) {
    case kDataText:
      break;
    case kDataNumber:
    case kDataBoolean:
      mNumber.GetText(mLocale, GetTextObj());
      break;
    case kDataDate:
      mDate.GetText(mLocale, GetTextObj());
      break;
    case kDataTime:
      mTime.GetText(mLocale, GetTextObj());
      break;
    case kDataTimeStamp:
      mTimeStamp.GetText(mLocale, GetTextObj());
      break;
    case kDataContainer:
      if (mContainer && (mContainer->GetCount() != 0 || !(mContainer->GetKey() == KUnknown))) {
        GetTextObj().Reset();
        GetTextObj().Set(mContainer->ConvertToText());
      }
      break;
    case kDataNone:
      GetTextObj().Reset();
      mCurrent = kDataText;
      break;
  }
  mTextIsCurrent = true;
}

void DBData::ConvertToNumber() const {
  bool empty = false;
  switch (mCurrent) {
    case kDataText:
      mNumber = FixPt(GetTextObj().View(), mLocale);  // a former value's precision would go on in its results
      break;
    case kDataNumber:
    case kDataBoolean:
      break;
    case kDataDate:
      empty = mDate.IsEmpty();
      mNumber = mDate.GetDaysSinceEpoch();
      break;
    case kDataTime:
      empty = mTime.IsEmpty();
      mNumber = mTime.GetSecsSinceMidnight();
      break;
    case kDataTimeStamp:
      empty = mTimeStamp.IsEmpty();
      mNumber = mTimeStamp.GetSecondsSinceEpoch();
      if (!empty && !mTimeStamp.IsValidTimeStamp()) mNumber.SetToNaN();
      break;
    case kDataContainer:
      empty = IsEmptyContainer(mContainer.get());
      mNumber = 0;
      break;
    case kDataNone:
      empty = true;
      break;
  }
  if (empty) mNumber = FixPt(FixPt::kNothing);
  mCurrent = kDataNumber;
}

void DBData::ConvertToDate() const {
  switch (mCurrent) {
    case kDataText:
      mDate.Set(GetTextObj().View(), mLocale);
      break;
    case kDataNumber:
    case kDataBoolean:
      mDate = DateTime();
      if (!mNumber.IsEmpty()) mDate.SetDaysSinceEpoch(mNumber.AsLongLong());
      break;
    case kDataTime:
      mDate = DateTime();
      if (!mTime.IsEmpty()) mDate.SetDaysSinceEpoch(mTime.GetSecondsSinceEpoch().AsLongLong() / 86400);
      break;
    case kDataTimeStamp:
      mDate = mTimeStamp;
      break;
    case kDataDate:
      break;
    case kDataNone:
    case kDataContainer:
      mDate = DateTime();
      break;
  }
  LeaveTimeOut(mDate);
  mCurrent = kDataDate;
}

void DBData::ConvertToTime() const {
  switch (mCurrent) {
    case kDataText:
      mTime.Set(GetTextObj().View(), mLocale);
      break;
    case kDataNumber:
    case kDataBoolean:
      mTime = DateTime();
      if (!mNumber.IsEmpty()) mTime.SetSecsSinceMidnight(mNumber);
      break;
    case kDataDate:
      mTime = DateTime();
      if (!mDate.IsEmpty()) mTime.SetSecsSinceMidnight(mDate.GetSecondsSinceEpoch());
      break;
    case kDataTimeStamp:
      mTime = mTimeStamp;
      break;
    case kDataTime:
      break;
    case kDataNone:
    case kDataContainer:
      mTime = DateTime();
      break;
  }
  LeaveDateOut(mTime);
  mCurrent = kDataTime;
}

void DBData::ConvertToTimeStamp() const {
  switch (mCurrent) {
    case kDataText: {
      DateTime::ParsingResults const results = mTimeStamp.Set(GetTextObj().View(), mLocale);
      if (results == DateTime::kNothing || results == DateTime::kUnreadable) break;
      if (!mTimeStamp.HasDate()) mTimeStamp.SetDate(1, 1, 1, true);
      mTimeStamp.SetTimeStyle(DateTime::kHoursMinutes);
      break;
    }
    case kDataNumber:
    case kDataBoolean:
      mTimeStamp = DateTime();
      if (!mNumber.IsEmpty()) mTimeStamp.SetSecondsSinceEpoch(mNumber);
      break;
    case kDataDate:
      mTimeStamp = mDate;
      if (!mDate.IsEmpty()) mTimeStamp.SetTimeStyle(DateTime::kHoursMinutes);
      break;
    case kDataTime:
      mTimeStamp = mTime;
      if (mTime.IsNegative()) {
        mTimeStamp.Invalidate();
      } else if (!mTime.IsEmpty() && !mTime.HasDate() &&
                 mTime.LastParsingResults() != DateTime::kUnreadable) {
        mTimeStamp.SetDate(1, 1, 1, true);
        static_cast<void>(mTimeStamp.NormalizeAsDate());  // an impossible one shows itself as invalid
      }
      break;
    case kDataTimeStamp:
      break;
    case kDataNone:
    case kDataContainer:
      mTimeStamp = DateTime();
      break;
  }
  mCurrent = kDataTimeStamp;
}

// --- The pool ----------------------------------------------------------------------------------------------

LockFreeStack<DBData> DBData::sTempBufferCache(true);

void DBData::InitTempBufferPool() {
  for (int i = 0; i < 10; ++i) sTempBufferCache.Push(new DBData);
}

DBData* DBData::GrabTempBuffer() {
  DBData* const value = sTempBufferCache.Pop();
  return value ? value : new DBData;
}

void DBData::ReleaseTempBuffer(DBData* value) {
  if (!value) return;
  if (value->mContainer && !(value->mContainer->GetKey() == KUnknown))
    value->EmptyContainer();  // others may wait for it to go
  if (value->mContainer) {
    value->mContainer->SetReuseLibraryObject(false);
    static_cast<void>(value->mContainer->TakeSolvedCalc());
  }
  if (!value->mTextIsOwned || value->mText != &value->mOwnText) value->DropText();
  value->mTextIsOwned = true;
  value->Clear(kDataText);
  value->SetLocale(Locale());
  value->mNumber = FixPt();
  value->mIsFindRequest = false;
  sTempBufferCache.Push(value);
}

void DBData::ClearCachedTempBuffers() { sTempBufferCache.Clear(); }

}  // namespace Velmar
