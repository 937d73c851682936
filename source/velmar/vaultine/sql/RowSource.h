#pragma once

#include <memory>
#include <optional>
#include <unordered_map>
#include <vector>

#include "DBRidList.h"
#include "vaultine/index/DBIndexEntries.h"
#include "vaultine/sql/Expression.h"

namespace VQL {

// Finds the rows of one table that may suit the rows which the statement looks at in the tables around it:
// all of them, or those that an index has for some values. What it finds is to be checked again, since an
// index knows values by their first line and a part of it, and not what its user is changing. An external database is as good as an
// index for values that stay the same.
class RowSource {
public:
  explicit RowSource(TableInfo& table) : mTable(table) {}

  // What a condition asks of a column: to be one of some values, or to lie between two, of which one may be
  // null. None of them may need the table's own row.
  struct Criterion {
    TableInfo::Column* column = nullptr;
    std::vector<Expression*> values;
    Expression* low = nullptr;
    Expression* high = nullptr;
    // Where the column stands on the left, values are taken as its kind; otherwise it is taken as theirs.
    bool convertsValues = true;
  };
  // About how many rows it leaves, for each search; -1 when no index helps. `rows`: without it.
  static double Estimate(TableInfo const& table, Criterion const& criterion, double rows);
  // About how many rows have the same value, by a look at some of them. For columns whose index is still to be built. What isn't
  // stored counts as alike.
  static double CountAlike(TableInfo& table, TableInfo::Column const& column, double rows);
  void Use(Criterion criterion) { mCriterion = std::move(criterion); }
  Criterion const& GetCriterion() const noexcept { return mCriterion; }  // without a column: all rows
  // Without an index: rows are found by their values, which are gathered at the first search.
  void UseValues(Criterion criterion) {
    Use(std::move(criterion));
    mGathersValues = true;
  }

  int Begin(std::uint64_t run);  // an error code
  bool Next();
  bool Enter();  // The table stands on the row then. False: its user does not see it.
  std::size_t GetRowCount();

  // Searches for many rows of a table outside of this one, made together: in the order of the index, and their
  // records in the order of the file. Each Begin then gives what the chosen one has found.
  bool SearchesBy(TableInfo const& outside) const noexcept;
  bool HasManyRows() const noexcept { return (mWalk == kAll ? mCount : mEnd - mAt) >= kManyRows; }
  bool BeginSearches(std::uint64_t run);  // false: each has to be made for itself
  int AddSearch();                        // for the row on which the table outside stands; an error code
  void RunSearches();
  void ChooseSearch(std::size_t number) noexcept { mSearches->chosen = number; }
  void EndSearches() noexcept { mSearches.reset(); }

private:
  static constexpr std::size_t kManyRows = 16;
  enum Walk : std::uint8_t { kAll, kList, kSaved };
  struct Searches {
    explicit Searches(TableInfo& table) noexcept : saved(table) {}
    static constexpr std::uint32_t kNone = ~std::uint32_t{0};
    static constexpr std::uint32_t kNotSaved = kNone - 1;  // there was no room in memory
    static constexpr std::size_t kMostFound = 1 << 20;     // later ones are made for themselves
    struct Search {
      std::string key;          // in the index; empty: nothing is to be found there
      std::uint32_t first = 0;  // of what it has found; kNone: it has to be made for itself
      std::uint32_t count = 0;
    };
    std::vector<Search> searches;
    std::vector<std::uint64_t> found;   // the rows of one search after the other
    std::vector<std::uint32_t> places;  // where each of them is saved; kNone: its user does not see it
    // Where they begin for each value that was gathered, and so was asked for before.
    std::unordered_map<std::vector<std::uint64_t> const*, std::uint32_t> known;
    SavedRows saved;
    std::size_t chosen = 0;
  };

  void BeginRun(std::uint64_t run);
  void BeginAll();
  void BeginList();
  void SortRows();
  bool FindMore();
  bool GoToNext();
  bool HasFormerRows() const noexcept {
    DBFormerRows const* const former = mTable.GetFormerRows();
    return former && former->HasAny();
  }
  bool IsKeptByHost() const noexcept {
    DBFormerRows const* const former = mTable.GetFormerRows();
    return former && former->IsAtHost();
  }
  bool OpenIndex();
  bool HasLostIndex();
  int Search();
  std::optional<int> SearchAtHost();
  int SearchOnce();
  int SearchRowIds();
  int SearchInSource();
  int SearchRangeInSource(DBTempRidList& found);
  int SearchValuesInSource(DBTempRidList& found);
  int SolveEnds(Value (&ends)[2], bool& hasEnds);
  int SearchValues();
  int SearchRangeOfValues();
  void GatherValues();
  bool GathersValues() const noexcept { return mGathersValues || mHasValues; }
  bool PrefersValues();
  bool AsksForTheSame() const;
  bool IsSameKind(Value const& value) const noexcept;
  bool MakeKey(Value value, HBAbstractKey& key, bool isRange);
  void SearchIndex(Searches& all);
  void SaveRows(Searches& all);

  TableInfo& mTable;
  Criterion mCriterion;
  bool mGathersValues = false;
  std::uint64_t mRun = 0;

  Walk mWalk = kAll;
  std::size_t mAt = 0;  // the next one, or of all rows the one where it stands
  std::size_t mEnd = 0;
  bool mMayFind = true;     // of all: those that are wanted, without reading the others
  std::uint64_t mNext = 0;  // where more of the list are to be found; 0: they are all there
  bool mHasAll = false;
  std::size_t mCount = 0;   // of all
  std::uint64_t mLast = 0;  // of all: what others add meanwhile may have no end
  DBRidListIter mAll;       // must go before its list
  std::vector<std::uint64_t> mRows;
  bool mHasFound = false;  // these, and all searches of the run would find the same

  enum IndexState : std::uint8_t { kUnknown, kOpen, kUseless };
  IndexState mIndexState = kUnknown;
  std::optional<DBIndexEntries> mIndex;
  std::uint64_t mDropCount = 0;  // of indexes, when it was opened
  int mLosses = 0;               // in this run
  std::vector<std::uint64_t> mHeldRows;

  struct Hash {
    std::size_t operator()(Value const& value) const { return value.GetHash(); }
  };
  std::unordered_map<Value, std::vector<std::uint64_t>, Hash> mRowsByValue;
  std::vector<decltype(mRowsByValue)::value_type const*> mValuesInOrder;  // once a range was searched
  bool mHasValues = false;
  std::unique_ptr<Searches> mSearches;
  std::uint64_t mAhead = 0;    // of all: the next one of those that are still there; 0: not known yet
  std::size_t mExtraRows = 0;  // that searches had to look at beside those of the index
};

}  // namespace VQL
