#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <vector>

#include "DBCursor.h"
#include "DBValueList.h"
#include "support/RefCounted.h"
#include "support/Task.h"

namespace Velmar {

class DBFieldValues;
struct DBFieldValuesSpec;
class DBValueListData;

// Reads the values of a list, or of one field: walks them, finds them, and narrows them down to those that
// begin with what somebody types. The values are those of the moment when it was made, and generated once for
// all who ask for the same list until something changes. For one thread.
//
// Places count from 0. Without a usable list all questions are answered as for an empty one, and the status
// says why: 5 not built yet, 9 hidden from the user, 100 the file can't be reached, 102 no such field, 103 no
// related records, 108 no such list, 202 the field is hidden from the user, 413 the field holds pictures,
// 8205 the lists refer to each other. A task handler that asks the list for which it is asked gets 5, too.
class VELMAR_EXPORT DBValueListIter : public RefCountedObj {
public:
  ~DBValueListIter() override;

  DBError const& GetStatus() const noexcept { return mStatus; }
  bool IsStatusOK() const noexcept { return mStatus == 0; }

  // Walking. What is shown is the first field, the separator and the second field, or one of them alone; the
  // primary value is what gets entered.
  void GetBegin() noexcept { mNext = 0; }
  bool GetNext(DBData& display, DBData& primary);
  bool GetNextBoth(DBData& primary, DBData& secondary);
  bool GetNextPrimary(DBData& primary);
  bool GetNextFull(DBData& display);

  std::uint32_t GetSavedCount();
  bool GetPrimaryValue(std::uint32_t place, DBData& primary);
  bool GetValue(std::uint32_t place, DBData& display);
  bool GetFullValue(Text const& primary, DBData& display);

  std::int64_t FindValue(Text const& text);  // -1: it has no such value
  bool IsValuePresent(Text const& text);     // of a field's values without generating them
  // The place of the first value that begins with the text or sorts behind it, else the last place; ~0
  // without values.
  std::uint32_t FindPrefix(Text const& text);
  // How much of a value somebody has typed already.
  std::uint32_t GetPrefixMatchLength(Text const& typed, Text const& value) const;

  // The values that begin with a text, no more than `most` unless that is 0. False when there are none, or
  // when nothing narrows the list down.
  bool FindSubset(Text const& text, std::uint32_t most, bool* more = nullptr);
  void ClearSubset() noexcept { mIsSubset = false; }
  bool IsSubset() const noexcept { return mIsSubset; }
  // Without a subset these are about all values.
  std::uint32_t GetSubsetSize();
  void GetBeginSubset() noexcept { mNextInSubset = 0; }
  bool GetNextFromSubset(DBData& display, DBData& primary);
  bool GetNextPrimaryFromSubset(DBData& primary);
  bool GetNextFullFromSubset(DBData& display);
  bool GetPrimaryValueFromSubset(std::uint32_t place, DBData& primary);
  bool GetValueFromSubset(std::uint32_t place, DBData& display);
  std::int64_t FindValueInSubset(Text const& text);
  std::int64_t AdjustOffsetForSubset(std::int64_t place);  // from the subset's places to those of all values

  bool IsCustomList() const noexcept { return mIsCustom; }
  bool IsEmptyCustomList() { return mIsCustom && GetSavedCount() == 0; }
  bool HasSecondary() const noexcept { return mHasSecondary; }
  bool GetShowOnlySecondary() const noexcept { return mShowsOnlySecondary; }
  void SetShowOnlySecondary(bool only) noexcept { mShowsOnlySecondary = only; }
  bool IsShowRelatedValues() const noexcept { return mIsRelated; }
  DBDataType GetNativeType() const noexcept { return mType; }
  std::uint64_t GetDataSerialNumber();  // another one whenever the values were generated anew
  Task& GetTask() noexcept { return *mTask; }
  DBFieldSpec GetSortedFieldSpec() const;  // by which the values are sorted
  // Whether it has the whole values of a field, or their words. A list has values only; asked for words it gets the status
  // 5.
  bool GetByValue() const noexcept;
  void SetByValue(bool byValue);
  // Values of the file user's file that are kept for the next one who asks: all are gathered anew.
  static void RemoveEntriesForFileUser(DBFileUser const* fileUser);
  // The same of his lists alone that may have values of a table in an external source. The engine does it whenever it learns of
  // changes there.
  static void MarkForeignListsDirty(DBFileUser const* fileUser, HBSerialKey<5> const& table);
  // 0: the value begins with the text, as people type it; otherwise how the text compares with it.
  static int PrefixCompare(Text const& text, DBData const& value, DBDataType type, Locale const& locale);

private:
  friend class DBValueListIterPtr;
  struct Found;  // the values that it reads
  DBValueListIter(DBDataType type, Locale const& locale);

  void SetupList(DBValueList const& list, DBCursor const& record, bool defer);
  void SetupCustomList(DBValueList const& list);
  bool Generate();  // what was put off
  struct Asking;
  template <class Ask>
  void AskSource(Ask const& ask);
  template <class Work>
  DBError Gather(Work const& work);
  DBError SetSource(DBFileUser& fileUser, DBFieldValuesSpec const& spec);
  bool Read(std::unique_ptr<Found> const& from, std::uint32_t place, DBData* primary, DBData* secondary,
            DBData* display);
  bool ReadInSubset(std::uint32_t place, DBData* primary, DBData* display);

  std::shared_ptr<DBFileUser> mFileUser;  // whose list it is
  DBError mStatus;
  DBDataType mType;
  DBDataType mSecondaryType = kDataText;
  Locale mLocale;  // in which the values are shown
  unistring mSeparator;
  bool mIsCustom = false;
  bool mIsOfField = false;  // and no list's
  bool mIsRelated = false;
  bool mHasSecondary = false;
  bool mShowsOnlySecondary = false;
  std::optional<Task> mTask;  // the last one

  std::unique_ptr<Found> mAll;
  std::unique_ptr<DBFieldValues> mSource;  // to ask it for some values, or one
  std::uint32_t mNext = 0;

  bool mIsSubset = false;
  std::unique_ptr<Found> mSome;        // a subset that was generated by itself
  std::vector<std::uint32_t> mPlaces;  // of a subset of typed values
  std::uint32_t mFirstInSubset = 0;
  std::uint32_t mSubsetSize = 0;
  std::uint32_t mNextInSubset = 0;
};

// How an iterator is made and kept. Copies share it, with its place.
class VELMAR_EXPORT DBValueListIterPtr : public RefCountedObjPtr<DBValueListIter> {
public:
  DBValueListIterPtr() = default;
  // For a record, which decides what is related. With `defer` nothing is generated before it is needed, and
  // then no more than that: for lists that somebody types into.
  DBValueListIterPtr(DBValueList const& list, DBCursor const& record, DBDataType type, Locale const& locale,
                     bool defer = false) {
    Setup(list, record, type, locale, defer);
  }
  void Setup(DBValueList const& list, DBCursor const& record, DBDataType type, Locale const& locale,
             bool defer = false);
  // Over the values of one field, or their words.
  void Setup(DBFileUser& fileUser, DBFieldSpec const& field, Locale const& locale, bool byValue = true,
             bool defer = false);
  // For what is checked or sorted by a list: that doesn't depend on the right to see the list itself. Its fields and records have theirs
  // as ever.
  void SetupForUse(DBValueList const& list, DBCursor const& record, DBDataType type, Locale const& locale,
                   bool defer = false);

private:
  void Setup(DBValueList const& list, DBCursor const& record, DBDataType type, Locale const& locale,
             bool defer, bool isForUse);
};

}  // namespace Velmar
