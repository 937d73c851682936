#pragma once

#include <atomic>
#include <map>
#include <memory>
#include <optional>
#include <set>
#include <string>
#include <unordered_map>
#include <vector>

#include "DBField.h"
#include "DBIndexTree.h"
#include "DBRecordCursor.h"
#include "HBPosition.h"
#include "vaultine/locks/DBLock.h"

namespace Velmar {

class DBHeldRows;
struct DBHeldRow;

// Checks of one commit, or of a value that is just entered, that an index decides: whether another record has
// a value already. A commit keeps others from the index of a field whose values must be unique, until it has
// stored its own.
class DBUniqueValues {
public:
  // What hosts have to look at is left to them, unless somebody looks for them.
  explicit DBUniqueValues(DBTransaction const& transaction, bool locks) noexcept
      : mTransaction(transaction), mLocks(locks), mLooksForHosts(!locks) {}
  ~DBUniqueValues();
  DBUniqueValues(DBUniqueValues const&) = delete;
  DBUniqueValues& operator=(DBUniqueValues const&) = delete;
  void LookForHosts() noexcept { mLooksForHosts = true; }

  // Takes the indexes of all fields that some of a transaction's records bring to a commit and that must be unique, in the order
  // of the fields. Two commits that took them as they come to them could wait for each other.
  DBError Lock(DBRecordCursor const& cursor, std::vector<HBSerialKey<5>> const& fields,
               DBHeldRows const& rows);
  // 504: another record has it, and must not; 505: none has it. The value is that of the cursor's record.
  DBError Check(DBRecordCursor const& cursor, DBField const& field, DBData const& value);
  // The same for one that was just entered. A guest asks his host, since the whole index comes to his copy again after each commit.
  DBError CheckEntered(DBRecordCursor const& cursor, DBField const& field, DBData const& value);
  // For a record that is checked by itself: those that the commit checks before it have their values, too. An import has too many of
  // them to read all with each record.
  void AddThoseBefore(DBHeldRow const& held);
  // A record that failed brings no values.
  void Drop(DBTableProxy const& table, std::uint64_t row) { mDropped.emplace(&table, row); }
  // Before somebody is asked, who may take long. Nobody is kept from an index any more until all is checked again. False: nobody was.
  bool Release();
  // When all is checked. What comes next may wait for somebody who waits for these indexes, such as a host whose user commits here, or for
  // whoever has locked a row of an external database: so others use them from then on, and wait only when they bring the same values.
  void Lend();
  void TakeBack();  // from then on others may bring the same
  // When failed records have their former values back, the others are to be checked again.
  void BeginAgain();
  // Whether a record has a value in some repetition of a field. Keys of long texts end before these do.
  static bool HasValue(DBRecordCursor const& record, DBField const& field, HBAbstractKey const& key,
                       DBData const& value);
  static bool IsCut(DBField const& field, HBAbstractKey const& key);
  // After a commit has stored records of a temporary table.
  static void NoteStored(DBTableProxy& table, DBHeldRows const& rows);

  // Finds lie above records, and hand in what asks the host whether others than these records have it. False: he can't tell.
  using HostSearch = bool (*)(DBField const& field, HBAbstractKey const& key, DBAbstractRidList& except,
                              bool& exists);
  static void Install(HostSearch search) noexcept { sHostSearch = search; }

private:
  using RowsByKey = std::unordered_multimap<std::string, std::uint64_t>;
  // Stored rows that have one key, by identity: paths may begin with the same folder, and each import has many of them.
  struct LongTexts {
    std::ptrdiff_t lent = -1;  // so many had lent values of the field before they were read
    RowsByKey rows;
  };
  struct Index {
    bool canTell = false;  // the field can have one
    bool exists = false;   // and some value is in the index
    HBPosition entries;    // by value
    std::optional<DBLock> lock;
    std::uint64_t drops = 0;        // before it was opened
    std::uint64_t returns = 0;      // of lent values, likewise
    std::optional<RowsByKey> held;  // of a temporary table, whose indexes no commit keeps
    // Without a lock others may have dropped it since; with one it may have got its first values from those who had lent them.
    bool IsCurrent() const noexcept {
      return held || (lock ? exists || returns == sReturns : drops == DBIndexTree::GetDropCount());
    }
    RowsByKey checked;  // rows of this transaction, by identity
    std::map<std::string, LongTexts> longTexts;
  };
  struct Lent;
  static bool AwaitLent(DBRecordCursor const& cursor, DBField const& field, std::string const& identity);
  bool IsLeftToHost(DBRecordCursor const& cursor) const;
  static bool AskHost(DBRecordCursor const& cursor, DBField const& field, DBData const& value,
                      DBError& answer);
  DBError Find(DBRecordCursor const& cursor, DBField const& field, Index*& index);
  static RowsByKey ReadHeldRows(DBTableProxy& table, DBField const& field);
  bool HasAnother(DBRecordCursor const& cursor, DBField const& field, HBAbstractKey const& key,
                  DBData const& value, Index& index) const;
  static RowsByKey const& ReadLongTexts(DBRecordCursor const& cursor, DBField const& field,
                                        HBAbstractKey const& key, Index& index);
  // Whether a record has the value now: the index knows what is stored, and only the first bytes of long
  // texts.
  bool Has(DBRecordCursor& other, DBField const& field, HBAbstractKey const& key, DBData const& value) const;

  static inline HostSearch sHostSearch = nullptr;
  static inline std::atomic<std::uint64_t> sReturns{0};
  DBTransaction const& mTransaction;
  bool const mLocks;
  bool mLooksForHosts;
  bool mIsReleased = false;
  bool mIsLent = false;
  std::map<std::pair<DBTableProxy*, HBSerialKey<5>>, Index> mIndexes;
  std::set<std::pair<DBTableProxy const*, std::uint64_t>> mDropped;
  std::vector<std::uint64_t> mBefore;  // in the table of the one record
};

}  // namespace Velmar
