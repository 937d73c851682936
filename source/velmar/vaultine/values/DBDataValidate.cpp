/*
 * Checks whether text can stand as a number, date, time or timestamp, and brings it into the form
 * in which it is kept. The checks work on the caller's text in place: they clean it, and some of
 * those for dates and times write it anew from the parsed value. The static Validate parses and
 * picks the check, the member one puts its own text through that, and GuessDataType tries it type
 * by type. The services further down search value lists, measure a value and hand its bytes to an
 * encoder.
 */
#include "DBData.h"
#include "support/TextIterator.h"
#include "vaultine/values/DBValueContext.h"

namespace Velmar {

// --- Validation --------------------------------------------------------------------------------------------

DBError DBData::ValidateNumber(FixPt const& number, bool strict) noexcept {
  FixPt::ParsingResults const results = number.LastParsingResults();
  return results == FixPt::kNumber || (results == FixPt::kNumberAndText && !strict) ? 0 : kErrorBadNumber;
}

DBError DBData::ValidateAsNumber(TextBuffer& text, Locale const& locale, bool strict) {
  text.NumberDateTimeCleaner(false);
  return ValidateNumber(FixPt(text.View(), locale), strict);
}

// The date comes in parsed already, so it and the text must be of the same input. A plain typed
// date keeps its wording; one that was adjusted or loses its time here is written anew, so that
// the text says what the date now holds.
DBError DBData::ValidateDate(Text& text, DateTime& date, Locale const& locale, bool strict, bool allowTime) {
  text.NumberDateTimeCleaner(true);
  DateTime::ParsingResults const results = date.LastParsingResults();
  bool const hasDate = date.HasDate();
  bool const hasTime = date.GetTimeStyle() != DateTime::kNoTime;
  bool valid = false;
  if (results == DateTime::kAsTyped) {
    valid = !hasTime || (allowTime && hasDate);
  } else if (results == DateTime::kAdjusted) {
    valid = !strict && hasDate && (allowTime || !hasTime);
  } else {
    return text.IsEmpty() ? 0 : kErrorBadDate;
  }
  // The parser reads dates that no calendar has; finds look for them.
  if (!valid || !hasDate || !date.IsValidDate()) return kErrorBadDate;
  if (hasTime || results == DateTime::kAdjusted) {
    date.SetTime(0, 0, 0, 0);
    date.SetTimeStyle(DateTime::kNoTime);
    date.GetText(locale, text);
  }
  return 0;
}

DBError DBData::ValidateTime(Text& text, DateTime& time, Locale const& locale, bool strict, bool allowDate) {
  text.NumberDateTimeCleaner(true);
  // Relies on the order of the parsing results: those behind kAdjusted count as no time.
  if (time.LastParsingResults() > DateTime::kAdjusted) return text.IsEmpty() ? 0 : kErrorBadTime;
  if (time.HasDate()) {
    if (!allowDate || time.GetTimeStyle() == DateTime::kNoTime) return kErrorBadTime;
    // Only the time is kept, so the text is rewritten without the date it was typed with.
    time.SetDate(0, 0, 0);
    time.SetHasDate(false);
    time.GetText(locale, text);
    return 0;
  }
  return strict && time.GetTimeStyle() < DateTime::kHoursMinutes ? kErrorBadTime : 0;
}

DBError DBData::ValidateTimeStamp(Text& text, DateTime const& timeStamp, Locale const& locale, bool strict) {
  text.NumberDateTimeCleaner(true);
  DateTime::ParsingResults const results = timeStamp.LastParsingResults();
  if (text.IsEmpty() && results == DateTime::kNothing) return 0;
  if (!timeStamp.HasDate() || !timeStamp.IsValidDate()) return kErrorBadDate;
  if (timeStamp.GetTimeStyle() < DateTime::kHoursMinutes || results == DateTime::kUnreadable)
    return kErrorBadTime;
  if (results == DateTime::kAdjusted) {
    if (strict) return kErrorBadDate;
    timeStamp.GetText(locale, text);
  }
  return 0;
}

DBError DBData::Validate(Text& text, Locale const& locale, DBDataType const& type, bool strict, bool allow) {
  if (type == kDataNumber) return ValidateAsNumber(text, locale, strict);
  if (!IsDateTimeType(type)) return 0;
  // Comes before the parse, so that the value is read from the cleaned text.
  text.NumberDateTimeCleaner(true);
  DateTime value(text.View(), locale);
  switch (type) {
    case kDataDate:
      return ValidateDate(text, value, locale, strict, allow);
    case kDataTime:
      return ValidateTime(text, value, locale, strict, allow);
    default:
      return ValidateTimeStamp(text, value, locale, strict);
  }
}

// By its text, which the field would hold. What a number or date was read of before says nothing of that, and it may have been asked for as
// another kind since it was set.
DBError DBData::Validate(DBDataType const& type, bool strict, bool allow) {
  if (type != kDataNumber && !IsDateTimeType(type)) return 0;
  if (mNative == type && IsTyped(type)) return 0;
  bool const isEmpty = IsEmpty();
  GetAsText();
  // A number that stands for no day of the calendar has no text, which would pass for an empty value.
  if (!isEmpty && GetTextObj().IsEmpty() && IsDateTimeType(type))
    return type == kDataTime ? kErrorBadTime : kErrorBadDate;
  DBError const error = Validate(GetTextObj(), mLocale, type, strict, allow);
  // The check may have changed the text even where it failed, so the text is now the form that
  // counts. A number or date held beside it is no longer current.
  mCurrent = kDataText;
  mNativeIsCurrent = mNative == kDataText;
  return error;
}

DBDataType DBData::GuessDataType(Text& text, Locale const& locale, bool strict, bool allow) {
  // Has to come first: the date check accepts an empty text, which would then be guessed to be a
  // date.
  if (text.IsEmpty()) return kDataText;
  // A failed try may leave the text cleaned or rewritten, so the next one starts from this copy,
  // and the caller gets it back if no type fits. On success the text keeps the form that the check
  // gave it.
  Text const typed(text);
  // The first type that passes wins, so the order matters. Without strict, a number with text
  // around it is taken before dates are tried; with allow, a date with a time already passes as a
  // date and loses the time.
  for (DBDataType const type : {kDataNumber, kDataDate, kDataTime, kDataTimeStamp}) {
    if (Validate(text, locale, type, strict, allow) == 0) return type;
    text = typed;
  }
  return kDataText;
}

// --- Services ----------------------------------------------------------------------------------------------

int DBData::FindValueInList(DBData const& value, int& index, bool remove, bool byIndexKeys) {
  // Returns where the first match begins in the list's text, with index its place counted from 0.
  // Without a match the result is -1, and index has counted the values that were looked at.
  Text& list = *operator->();
  TextIterator iterator(list.View(), Locale());
  DBTempDataPtr item;
  for (index = 0; iterator.GetNextValue(); ++index) {
    // Fails only without memory.
    static_cast<void>(item->SetAsText(iterator.GetValueView(), mLocale, mNative));
    item->Translate(nullptr, mNative, value.mLocale);
    bool const same =
        byIndexKeys ? IndexCompare(*item, value.GetAsText(), kDataText, item->mLocale.international()) == 0
                    : item->GetAsText().SortEqual(value.GetAsText(), item->mLocale);
    if (!same) continue;
    // Read before the deletion, which changes the text under the iterator; the loop must not go on
    // after it.
    std::uint32_t const begin = iterator.GetValueBegin();
    if (remove) list.Delete(begin, iterator.GetValueEnd() - begin + 1);
    return static_cast<int>(begin);
  }
  return -1;
}

bool DBData::IsExportable() const {
  if (IsEmpty()) return false;
  // A container without streams still has its text, which can go out instead.
  return mNative != kDataContainer || GetBinaryData().GetCount() == 0 || GetBinaryData().IsExportable();
}

std::uint64_t DBData::GetMemoryFootprint() const {
  std::uint64_t size = sizeof *this;
  if (mText)
    size +=
        mText->GetLoadedLength() * sizeof(char16_t) + mText->GetStyleEntryCount() * sizeof(CharacterStyle);
  if (mContainer) size += mContainer->GetMemoryFootprint();
  return size;
}

DBError DBData::RunEncoder(DBFileUser const* fileUser, DBData const& source, Encoder const& encoder,
                           DBBinaryData::ReferenceReader reader) {
  DBError error;
  if (source.IsEmpty()) return error;
  if (source.mNative == kDataContainer) {
    DBBinaryData* container = &source.GetBinaryData();
    DBBinaryData named;
    UniversalPath path;
    // Such a container may name a file in its text, whose content is then used. If the file can't
    // be loaded, that error is dropped and the text itself is encoded further down.
    if (container->GetCount() == 0 && fileUser &&
        named.LoadFromFileReference(source.GetAsText().AsUnistring(), *fileUser, true, path, reader) == 0)
      container = &named;
    if (container->GetCount() != 0) {
      ByteBuffer bytes;
      error = container->GetContent(bytes);
      if (error == 0 && bytes.GetSize() != 0) encoder(error, bytes, *this);
      return error;
    }
  }
  unistring text = source.GetAsText().AsUnistring();
  text.ReplaceAllNewLines(encoder.GetLineEnding());
  std::string bytes;
  if (!text.ConvertToStdString(bytes, encoder.GetEncoding())) return kErrorEncoding;
  encoder(error, ByteBuffer(bytes.data(), bytes.size()), *this);
  return error;
}

}  // namespace Velmar
