#pragma once

#include <span>
#include <string>
#include <unordered_map>
#include <vector>

#include "DBField.h"
#include "DBRecordCursor.h"
#include "DBSortSpec.h"
#include "vaultine/btree/HBRowReader.h"

namespace Velmar {

// In any file that is open with this one, since formulas lead from one to the next: how often somebody has changed variables and global
// values, or records and global values.
enum Changes : std::uint8_t { kVariables = 1, kRecords = 2 };
std::uint64_t CountChangesOfAll(DBFileUser const& fileUser, unsigned changes);

// Makes the bytes by which the rows of a set are sorted. First a byte with a bit for each of the first eight
// levels whose key was cut; then for each level, the most significant first, the length of its key and the
// key's bytes. That of a text begins with its first word, and what stands before that follows. For one thread.
class DBSortKeys {
public:
  DBSortKeys(DBRowSet& rows, DBSortSpec const& spec);
  DBSortKeys(DBSortKeys const& other);  // for another thread
  DBSortKeys& operator=(DBSortKeys const&) = delete;
  // Whether fields that are named by the one occurrence, or table, are those of the other's own records. By another occurrence of
  // its table a record has the values of one that is related to it.
  static bool AreOwn(DBFileUser const& fileUser, HBSerialKey<5> const& by, HBSerialKey<5> const& table);
  DBError const& GetStatus() const noexcept { return mStatus; }  // why a value list has no order for them

  // Whether any number of threads may make keys at once. That needs fields which the records have stored, and
  // which their user may see in all of them, and a session that changes none.
  bool MayRunInParallel() const noexcept { return mReadsFile && !mHasChanges; }
  // Before keys are made later on: the session may have begun to change records since.
  void LookForChanges();
  // The rows whose keys are made next, in their order: their values are then read together.
  void Expect(std::span<std::uint64_t const> rows);
  void Append(std::string& keys, HBSerialKey<9> const& row);
  // Once they are made: whoever asks whether somebody works through the set hears of users alone.
  void LeaveRow() noexcept {
    if (mCursor) mCursor->GetBegin();
  }
  // The most significant level in which two rows differ, counted down to 1, and 0 when they don't; negative
  // when the first one comes before.
  int Compare(char const* a, std::uint64_t rowA, char const* b, std::uint64_t rowB);
  // The same, but it reads no record: 0 also for texts that go on behind the same key. Those have marks.
  int CompareKeys(char const* a, char const* b) const;
  static bool HasMarks(char const* keys) noexcept { return *keys != 0; }
  // Whether two values of a level stand in one group; null when a record's can't be read. The most significant level is 0 here.
  bool AreInOneGroup(std::size_t level, DBData const* a, DBData const* b) const;
  // All rows differ, if only by their ids.
  bool IsBefore(char const* a, std::uint64_t rowA, char const* b, std::uint64_t rowB) {
    int const order = Compare(a, rowA, b, rowB);
    return order != 0 ? order < 0 : rowA < rowB;
  }

private:
  using ListPlaces = std::unordered_map<std::string, std::uint32_t>;  // of values by the bytes of their keys
  struct Level {
    DBFieldSpec spec;
    HBKey<10> value;  // its key in a record
    std::shared_ptr<DBField> field;
    DBDataType type;
    Locale::Type language;
    bool isDescending;
    std::shared_ptr<ListPlaces const> places;  // in the order of a value list; null: in their own
  };
  std::shared_ptr<ListPlaces const> ReadList(HBSerialKey<5> const& valueList, Level const& level,
                                             DBSortSpec const& order);
  static bool MakePlaceKey(HBAbstractKey& key, Level const& level, TextIterator const& text, bool& isWhole);
  static bool MakeSortValueKey(HBAbstractKey& key, Level const& level, DBData const* value);
  bool MayReadFile() const;
  void OpenRecords();
  DBError Read(Level const& level, HBSerialKey<9> const& row, DBData& value);
  bool MakeKey(HBAbstractKey& key, Level const& level, HBSerialKey<9> const& row);  // false when it was cut
  template <class CompareRest>
  int Compare(char const* a, char const* b, CompareRest const& compareRest) const;
  int CompareTexts(Level const& level, std::uint64_t rowA, std::uint64_t rowB);
  static int CompareTexts(Level const& level, std::u16string_view a, std::u16string_view b);

  DBRowSet& mRows;
  DBError mStatus;
  std::vector<Level> mLevels;
  bool mReadsFile = false;
  bool mHasChanges = false;  // some transaction of the session holds records
  std::unique_ptr<DBCursor> mCursor;
  HBPosition mRecords;
  bool mHasReader = false;
  HBRowReader mExpected;  // has none when some value can't be read like that
  std::size_t mNextExpected = 0;
  DBTempDataPtr mValue;
};

}  // namespace Velmar
