#pragma once

#include <concepts>
#include <cstdint>
#include <memory>
#include <optional>
#include <string_view>

#include "DBBinaryData.h"
#include "DBDataType.h"
#include "DBError.h"
#include "support/DateTime.h"
#include "support/FixPt.h"
#include "support/LockFreeStack.h"
#include "support/Text.h"

namespace Velmar {

class DBCursor;
class DBFileUser;
class HBPosition;

// The value of a field or an expression. It can be asked for as any kind; what was converted once is kept
// until the value changes. Its kind says what it belongs to, whatever it was last asked for. One thread at a
// time, since getters convert in place.
class VELMAR_EXPORT DBData : public LockFreeStackItem {
public:
  DBData() noexcept;
  // Over a text that stays the caller's.
  DBData(DBFileUser const* fileUser, Text* text, DBDataType type);
  DBData(DBFileUser const& fileUser, Text* text, DBDataType type) : DBData(&fileUser, text, type) {}
  DBData(DBData const& other);
  DBData& operator=(DBData const& other);
  ~DBData();

  // Setting. The second kind is that of the field which the value belongs to. A text is read as is usual in its locale, 1200.50 as
  // 120050 in a German one: that of the file is for what people type, and Locale::kExact for lists and texts of programs.
  void SetAsNumber(FixPt const& number, DBDataType type = kDataNumber);
  void SetAsDate(DateTime const& date, DBDataType type = kDataDate) { SetDateTime(date, kDataDate, type); }
  void SetAsTime(DateTime const& time, DBDataType type = kDataTime) { SetDateTime(time, kDataTime, type); }
  void SetAsTimeStamp(DateTime const& timeStamp, DBDataType type = kDataTimeStamp) {
    SetDateTime(timeStamp, kDataTimeStamp, type);
  }
  void SetDateTime(DateTime const& value, DBDataType storeAs, DBDataType type);
  DBError SetAsText(Text const& text, DBFileUser const* fileUser, DBDataType type = kDataText);
  DBError SetAsText(Text const& text, Locale const& locale, DBDataType type = kDataText);
  template <std::convertible_to<std::u16string_view> S>
  requires(!std::derived_from<S, TextBuffer>) DBError
      SetAsText(S const& text, Locale const& locale, DBDataType type = kDataText) {
    return SetAsUnits(text, locale, type);
  }
  DBError SetAsText(char16_t const* text, std::uint32_t count, Locale const& locale,
                    DBDataType type = kDataText) {
    return SetAsUnits({text, count}, locale, type);
  }
  // 2 for bytes that are no text in the encoding; the value then stays as it was.
  DBError SetAsText(char const* bytes, std::uint32_t length, Unicode::Encoding encoding, Locale const& locale,
                    DBDataType type = kDataText);
  void SetTextPtr(Text* text, bool owned, DBFileUser const* fileUser, DBDataType type);
  void SetTextPtrOwned(bool owned) noexcept { mTextIsOwned = owned; }
  void Clear(DBDataType type = kDataNone);  // empty, and of another kind unless that is kDataNone

  void SetFileUser(DBFileUser const* fileUser);
  // How its text is written and read from now on. One that is there already, such as that of a stored value, stays, and would be read as
  // something else: Translate writes it anew.
  void SetLocale(Locale const& locale) noexcept;
  void ResetLocaleToSystemSettings() noexcept { SetLocale(Locale()); }
  void SetIsFindRequest(bool on) noexcept { mIsFindRequest = on; }
  Text* operator->();  // to edit the text

  // Asking. The text of a value that came as one stays as it was typed, "5/7" beside "2024-05-07": the other forms tell what it means.
  Text const& GetAsText() const {
    if (!mTextIsCurrent) MakeText();
    return GetTextObj();
  }
  FixPt const& GetAsNumber() const {
    if (mCurrent != kDataNumber) MakeCurrent(kDataNumber);
    return mNumber;
  }
  DateTime const& GetAsDate() const {
    if (mCurrent != kDataDate) MakeCurrent(kDataDate);
    return mDate;
  }
  DateTime const& GetAsTime() const {
    if (mCurrent != kDataTime) MakeCurrent(kDataTime);
    return mTime;
  }
  DateTime const& GetAsTimeStamp() const {
    if (mCurrent != kDataTimeStamp) MakeCurrent(kDataTimeStamp);
    return mTimeStamp;
  }
  DateTime const& GetAsDateType(DBDataType type) const;
  DateTime const& ConvertTimeStyle(DateTime::TimeStyle style) const;
  bool GetAsBoolean() const;
  DBBinaryData& GetBinaryData() const;
  DBBinaryData& GetBinaryData(bool asContainer);  // true makes it a container
  DBDataType GetNativeType() const noexcept { return mNative; }
  FixPt& GetNumberBuffer() noexcept { return mNumber; }
  Locale const& GetLocale() const noexcept { return mLocale; }
  // Files are told by the numbers of their openings; 0: of no file.
  std::uint32_t GetSourceFile() const noexcept { return mSourceFile; }
  std::uint32_t GetFontSourceFile() const noexcept { return mFontSourceFile; }
  bool IsFindRequest() const noexcept { return mIsFindRequest; }
  bool IsEmpty() const;
  bool IsValid() const;
  void ConvertData(DBDataType type);  // to a value of another kind
  DBError FullyLoadFromStream();      // a stored text, before its file closes

  // The user's order. Both are taken as the given kind; for others than 1 to 6 all values are equal.
  static bool Equal(DBData const& a, DBData const& b, DBDataType type);
  static int Compare(DBData const& a, DBData const& b, DBDataType type);
  // Texts unit by unit.
  static bool ExactEqual(DBData const& a, DBData const& b, DBDataType type);
  static int ExactCompare(DBData const& a, DBData const& b, DBDataType type);
  // As an index files them, by their first values.
  static bool IndexEqual(DBData const& a, DBData const& b, DBDataType type);
  static int IndexCompare(DBData const& a, Text const& b, DBDataType type,
                          International const& international);

  // Stored values; see DBDataStore.cpp. An empty one deletes its key.
  DBError Save(DBFileUser const& fileUser, HBPosition& position, HBAbstractKey const& key, DBDataType type,
               HBSerialKey<5> const& table, DBCursor const* cursor);
  // The same for a value that fits into one node: how many bytes it has put into the room, none for an empty one. Nothing,
  // and nothing done, for others.
  static constexpr std::uint32_t kMostInNode = 1000;
  std::optional<std::size_t> SaveBytes(DBFileUser const& fileUser, DBDataType type,
                                       char (&room)[kMostInNode]);
  // Whether it came as a number or date of the field's own kind: there is no text to be checked.
  bool IsTyped(DBDataType type) const noexcept {
    if (mCurrent != type || mTextIsCurrent) return false;
    return type == kDataNumber ? mNumber.LastParsingResults() == FixPt::kNumber
                               : type == kDataDate && mDate.HasDate() &&
                                     mDate.GetTimeStyle() == DateTime::kNoTime && mDate.IsValidDate();
  }
  DBError LoadBytes(DBFileUser const& fileUser, std::string_view bytes, DBDataType type);
  // Whether such bytes are a whole number as SaveBytes writes it.
  static bool ReadWhole(std::string_view bytes, std::int64_t& number) noexcept;
  // The same for one that takes a few nodes, under its key and in the form of HNode. False for long ones.
  bool SaveTree(HBAbstractKey const& key, std::string& tree);
  // A container goes to its table's library, and the record has only the entry's key.
  DBError SaveContainer(DBFileUser const& fileUser, HBSerialKey<5> const& table, HBAbstractKey const& field,
                        DBCursor const* cursor);
  void SaveReference(HBAbstractKey const& key, std::string& tree);
  static bool ReadContainerKey(Text const& text,
                               HBSerialKey<5>& key);  // false: it only names a file, or nothing
  void BindContainer(DBFileUser const& fileUser, HBSerialKey<5> const& table);  // after its text was read
  DBError LoadTree(DBFileUser const& fileUser, std::string_view tree, DBDataType type, unsigned parts);
  // `parts` of ReadText: 1 styles of characters, 2 of paragraphs, kAllParts; kPresenceOnly asks whether there
  // is a value.
  static constexpr unsigned kAllParts = 0xFFFF;
  static constexpr unsigned kPresenceOnly = 0xFF00;
  DBError Load(DBFileUser const& fileUser, HBPosition const& position, HBAbstractKey const& key,
               DBDataType type, unsigned parts, HBSerialKey<5> const& table);
  void WriteText(HBPosition& position, HBAbstractKey const& key);
  DBError ReadText(HBPosition const& position, HBAbstractKey const& key, unsigned parts);
  void FlushTextCache() noexcept { mTextIsCurrent = false; }

  // Texts of numbers and dates follow the locale of the file that stores them. Without a file, and with Locale::kExact, a value gets the form
  // for exports and other programs.
  void Translate(DBFileUser const* fileUser, DBDataType type, Locale const& locale);
  void Translate(DBFileUser const* fileUser, DBDataType type, Locale::Type language);
  void TranslateFonts(DBFileUser const& fileUser);
  static void TranslateToLocale(Text& text, Locale const& from, Locale const& to, DBDataType type);
  // Texts that are kept in one locale for all.
  static bool ReadTranslatedTextData(HBPosition& position, HBAbstractKey const& key, unistring& text,
                                     Locale const& locale, bool strict, bool allow);
  static void WriteTranslatedTextData(HBPosition& position, HBAbstractKey const& key, unistring const& text,
                                      Locale const& locale, bool strict, bool allow);

  // What people typed: 0, or 500 for a wrong date, 501 a time, 502 a number. The text is cleaned, and
  // rewritten when the value was completed. `allow` lets a date have a time, and a time a date.
  static DBError ValidateNumber(FixPt const& number, bool strict) noexcept;
  static DBError ValidateDate(Text& text, DateTime& date, Locale const& locale, bool strict, bool allowTime);
  static DBError ValidateTime(Text& text, DateTime& time, Locale const& locale, bool strict, bool allowDate);
  static DBError ValidateTimeStamp(Text& text, DateTime const& timeStamp, Locale const& locale, bool strict);
  static DBError ValidateAsNumber(TextBuffer& text, Locale const& locale, bool strict);
  static DBError Validate(Text& text, Locale const& locale, DBDataType const& type, bool strict, bool allow);
  DBError Validate(DBDataType const& type, bool strict, bool allow);
  static DBDataType GuessDataType(Text& text, Locale const& locale, bool strict, bool allow);

  // This is a list. Where a value stands in its text, or -1; `index` counts the values before it.
  int FindValueInList(DBData const& value, int& index, bool remove, bool byIndexKeys);
  bool IsExportable() const;
  std::uint64_t GetMemoryFootprint() const;

  // Turns the bytes of one value into another.
  class Encoder {
  public:
    explicit Encoder(char16_t lineEnding = 0xFFFF, Unicode::Encoding encoding = Unicode::kUTF8) noexcept
        : mLineEnding(lineEnding), mEncoding(encoding) {}
    virtual ~Encoder() = default;
    virtual void operator()(DBError& error, ByteBuffer const& bytes, DBData& result) const = 0;
    char16_t GetLineEnding() const noexcept { return mLineEnding; }
    Unicode::Encoding GetEncoding() const noexcept { return mEncoding; }

  private:
    char16_t mLineEnding;
    Unicode::Encoding mEncoding;
  };
  // This takes the result.
  DBError RunEncoder(DBFileUser const* fileUser, DBData const& source, Encoder const& encoder,
                     DBBinaryData::ReferenceReader reader = DBBinaryData::kApplication);

  // The pool of temporary values, for all threads. What it gives is empty, a text, and in the system's
  // locale.
  static void InitTempBufferPool();
  static DBData* GrabTempBuffer();
  static void ReleaseTempBuffer(DBData* value);
  static void ClearCachedTempBuffers();
  struct unique_ptr_deleter {
    void operator()(DBData* value) const { ReleaseTempBuffer(value); }
  };
  static std::unique_ptr<DBData, unique_ptr_deleter> GetTempDBData() {
    return std::unique_ptr<DBData, unique_ptr_deleter>(GrabTempBuffer());
  }
  static LockFreeStack<DBData> sTempBufferCache;

private:
  Text& GetTextObj() const {
    if (!mText) mText = &mOwnText;
    return *mText;
  }
  void DropText() noexcept;
  void BeginStored(DBFileUser const& fileUser, DBDataType type);  // one is a text before anything else
  DBError SetAsUnits(std::u16string_view text, Locale const& locale, DBDataType type);
  void SetTextState(Locale const& locale, DBDataType type);
  void SetTextState(DBFileUser const* fileUser, DBDataType type);
  DBError TakeText(int result, Locale const& locale, DBDataType type);
  void CopyDataBuffer(DBData const& other, DBDataType type);
  void EmptyContainer() const;
  DBBinaryData& GetContainer() const;

  void MakeText() const;
  void MakeCurrent(DBDataType type) const;
  void ConvertToNative() const;
  void ConvertTo(DBDataType type) const;
  void ConvertToText() const;
  void ConvertToNumber() const;
  void ConvertToDate() const;
  void ConvertToTime() const;
  void ConvertToTimeStamp() const;

  // Everything that getters bring up to date is mutable.
  mutable DBDataType mCurrent = kDataNone;  // what was set or converted last
  DBDataType mNative = kDataText;
  bool mIsFindRequest = false;
  mutable bool mTextIsCurrent = false;
  mutable bool mNativeIsCurrent = false;
  bool mTextIsOwned = true;
  mutable Text* mText = nullptr;  // its own, or one from outside
  mutable Text mOwnText;
  mutable FixPt mNumber;
  mutable DateTime mDate;
  mutable DateTime mTime;
  mutable DateTime mTimeStamp;
  mutable std::unique_ptr<DBBinaryData> mContainer;
  std::uint32_t mFontSourceFile = 0;  // whose fonts the styles name
  std::uint32_t mSourceFile = 0;      // whose locale the text follows
  Locale mLocale;
};

// Holds a value of the pool until the end of its block.
class DBTempDataPtr {
public:
  DBTempDataPtr() : mValue(DBData::GrabTempBuffer()) {}
  ~DBTempDataPtr() { DBData::ReleaseTempBuffer(mValue); }
  DBTempDataPtr(DBTempDataPtr const&) = delete;
  DBTempDataPtr& operator=(DBTempDataPtr const&) = delete;
  DBData& operator*() const noexcept { return *mValue; }
  DBData* operator->() const noexcept { return mValue; }
  DBData* get() const noexcept { return mValue; }

private:
  DBData* mValue;
};

}  // namespace Velmar
