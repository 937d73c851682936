#pragma once

#include <cstdint>
#include <span>
#include <string_view>
#include <vector>

#include "DBRecordCursor.h"
#include "vaultine/btree/HBRowReader.h"

namespace Velmar {

// Of many values, one that isn't there, or that its user may not see, doesn't count. But when it can't be had, because its file or
// its host has gone, or an external database refuses, nothing can be said of all of them: then this is why.
DBError GetLoss(DBTableProxy const& table, DBError const& error);
bool IsLoss(DBError const& error) noexcept;  // whatever table it is of
// The same of a list of the table's records. An external database that hasn't named them has an empty one.
DBError GetLoss(DBTableProxy const& table);
// The same of all that a file user has: with an error of the disk his file closes, or his temporary one, and then each list that
// lies there reads as empty.
DBError GetLoss(DBFileUser const& fileUser);

// Reads some fields of many records as its cursor does, but from page to page: who goes through a table, or through a long
// list of rows, gets them in a fraction of the time. Each record has the values that it had when SetRow went there, or
// later ones. What takes more than a look into the page, such as calculations, records that the session itself changes and
// those of limited access, is the cursor's business.
class DBRowReader {
public:
  explicit DBRowReader(DBRecordCursor& cursor) noexcept : mCursor(cursor) {}

  // Whether values of a field simply lie in the records.
  static bool IsStored(DBField const& field);
  // Whether an edit has changed a calculation whose results the records are still to get.
  static bool IsAwaited(DBField const& field);

  // Gives the number by which it is asked for. The field must live as long as the reader.
  std::size_t AddField(DBField const& field);

  // What will be read next; until somebody says so, each row is fetched by itself. Rows must ascend, and stay where they are.
  void ExpectAll() noexcept { Expect(true, {}); }
  void Expect(std::span<std::uint64_t const> rows) noexcept { Expect(false, rows); }

  // The first SetRow reads them all, and they stay as they are then: values that belong together do so here, too. These rows
  // may stand in any order.
  void ExpectAtOnce(std::span<std::uint64_t const> rows);

  // Whether values come from pages at all, once the first row was set.
  bool ReadsPages() const noexcept { return mReadsPages; }

  void SetRow(std::uint64_t row);  // moves the cursor, too
  DBError GetData(DBData& value, std::size_t field);
  // The value as it is stored, without a copy; see DBDataStore.cpp. False when only GetData has it.
  bool GetBytes(std::string_view& bytes, std::size_t field);

  // Of all rows from `next` on, finds those that `skips` does not leave out by the stored bytes of a field, without reading
  // them. It looks at some thousand rows; `next` becomes where to go on, or 0 when there are no more. False where each row
  // has to be looked at by itself.
  bool FindRows(std::size_t field, std::uint64_t& next, std::function<bool(std::string_view)> const& skips,
                std::vector<std::uint64_t>& found);

private:
  struct Field {
    DBField const* field;
    HBSerialKey<5> key;
    DBDataType type;
    std::int32_t column;  // of the reader; -1 when its values aren't simply there
  };
  void Expect(bool all, std::span<std::uint64_t const> rows) noexcept {
    mExpectsAll = all;
    mExpected = rows;
    mNext = 0;
    mLookedTo = 0;
    mMoment = Moment::kAny;
  }
  bool Prepare();
  bool Read(std::uint64_t row, bool wasCurrent);
  void ReadAtOnce();
  bool FindRow(std::uint64_t row);
  bool IsHeld(std::uint64_t row);
  HBRowReader::Value Get(Field const& field) const noexcept {
    return mReader.Get(mAt, static_cast<std::size_t>(field.column));
  }

  DBRecordCursor& mCursor;
  std::vector<Field> mFields;
  HBRowReader mReader;
  std::size_t mAt = 0;
  bool mIsAtHand = false;
  bool mIsPrepared = false;
  bool mReadsPages = false;
  std::uint32_t mSchemaVersion = 0;
  std::uint32_t mFileStamp = 0;
  std::uint32_t mFormerMoment = 0;
  std::uint32_t mTableStamp = 0;
  bool mHasHeld = false;
  DBData mSupplied;

  bool mExpectsAll = false;
  std::span<std::uint64_t const> mExpected;
  std::vector<std::uint64_t> mAscending;  // the same, when they came in another order
  std::size_t mNext = 0;
  std::size_t mRowsAtOnce = 0;
  // Of the rows between these only those that were read are there. The session may have many new ones that are not.
  std::uint64_t mLookedFrom = 0;
  std::uint64_t mLookedTo = 0;
  enum class Moment : std::uint8_t { kAny, kToCome, kRead } mMoment = Moment::kAny;
};

}  // namespace Velmar
