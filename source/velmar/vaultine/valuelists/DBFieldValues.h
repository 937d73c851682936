#pragma once

#include <functional>
#include <map>
#include <memory>
#include <optional>
#include <unordered_set>

#include "DBCursor.h"
#include "DBField.h"
#include "DBIndexTree.h"
#include "DBValueList.h"
#include "support/StopWatch.h"
#include "support/Task.h"
#include "vaultine/schema/DBSchemaContext.h"
#include "vaultine/valuelists/DBValueListData.h"

namespace Velmar {

class DBTableChanges;

// What a list of a field's values is made of.
struct DBFieldValuesSpec {
  DBFieldSpec primary;
  DBFieldSpec secondary;  // without a table there is none
  bool byWord = false;
  bool sortsBySecondary = false;
  Locale::Type language = Locale::kNone;  // in which they are sorted, when that is not the field's own
  bool onlyRelated = false;
  HBSerialKey<5> startTable = KUnknown;
};

// Gathers the values of a field, each once, as one file user may see them. It walks the field's index, which
// is built when it is missing: so many records with few values cost no more than the values. For one thread.
class DBFieldValues {
public:
  using Value = DBValueListData::Value;
  using Visitor = std::function<bool(Value&)>;  // false: enough

  // Those of a file that another process shares its host may know sooner: all that begin with an entry's key, or no more than so
  // many. False: they must be gathered here. A higher floor sets it.
  struct HostAnswer {
    std::vector<Value> values;
    bool hasMore = false;
  };
  using HostCall = bool (*)(DBFieldValues const& values, HBAbstractKey const& beginning, std::uint32_t most,
                            bool evenIfHere, HostAnswer& answer, DBError& error);
  static inline HostCall sAskHost = nullptr;
  // Whether one is there that the host of its table keeps from the user. A higher floor sets it, too.
  static inline bool (*sIsHiddenValue)(DBFieldValues const& values, unistring const& text) = nullptr;

  DBFieldValues(DBFileUser& fileUser, DBFieldValuesSpec const& spec);
  // False when somebody has given a field another type or language since: it has to be made anew then.
  bool IsCurrent() const;

  // 102: no such field; 202: hidden from the user; 413: its values can't stand in a list.
  DBError const& GetStatus() const noexcept { return mStatus; }
  DBValueOrder const& GetPrimaryOrder() const noexcept { return *mPrimaryOrder; }
  DBFileUser& GetUser() const noexcept { return mFileUser; }
  DBFieldValuesSpec const& GetSpec() const noexcept { return mSpec; }
  DBField const& GetPrimaryField() const noexcept { return *mPrimary; }
  DBField const* GetSecondaryField() const noexcept { return mSecondary.get(); }

  // All of them. The record is the one for which related values are asked.
  DBError Generate(RefCountedObjPtr<DBValueListData>& data, Task& task, DBCursor const* record);
  // Those that begin with a text, and no more than that; 0: all.
  DBError GenerateSome(RefCountedObjPtr<DBValueListData>& data, Task& task, std::u16string_view typed,
                       std::uint32_t most, bool& more);
  // Each of them in the order of the index, from an entry or the next one on. Others may commit so much meanwhile that all begins anew.
  DBError Visit(HBAbstractKey const& from, Task& task, std::function<void()> const& begin,
                Visitor const& visit);
  HBSerialKey<9> const& GetVisitedRow() const noexcept { return mVisitedRow; }  // that has the last one
  HBKey<255> const& GetVisitedEntry() const noexcept { return mVisitedEntry; }
  // Whether a record has the value, by a look at the index.
  DBError Has(std::u16string_view text, bool& found);
  // Whether values can be asked for one by one: an index has them in the order in which they are shown.
  bool IsInIndexOrder() const noexcept {
    return !mSpec.sortsBySecondary && !mSpec.onlyRelated && !mIsResorted;
  }

private:
  bool AskHost(HBAbstractKey const& beginning, std::uint32_t most, int attempt, HostAnswer& answer,
               DBError& error) const;
  HBKey<255> MakeBeginning(std::u16string_view typed) const;
  DBError CheckField(DBField const& field) const;
  DBError CheckWhole(DBError const& error, StopWatch const& stop) const;
  DBError OpenIndex();
  DBError ReadAtOneMoment(std::function<bool(int attempt, DBError& error)> const& begin,
                          std::function<DBError()> const& read);
  DBError VisitOnce(HBAbstractKey const& from, Task& task, Visitor const& visit);
  void VisitEntry(HBAbstractKey const& key, Visitor const& visit, bool& goesOn);
  void AddFormerEntries(HBSerialKey<9> const& row);
  void GatherFormerEntries();
  void ForgetFormerEntries();
  void ReadKeptRows(Task& task);
  DBAbstractRidList& GetAllRows() const;
  void ReadValues(HBSerialKey<9> const& row, HBAbstractKey const& key, bool takesAll,
                  std::vector<unistring>& texts);
  void ReadAll(HBSerialKey<9> const& row, std::vector<Value>& values);
  Locale GetTextLocale() const;
  DBError ReadSecondary(HBSerialKey<9> const& row, DBFieldSpec const& field, unistring& text);
  bool CanAskSource() const;
  DBError AskSource(std::vector<Value>& values, Task& task);
  DBError ReadFromSource(std::vector<Value>& values, Task& task);
  DBError GenerateFromRows(std::vector<Value>& values, Task& task, DBCursor const* record);

  DBFileUser& mFileUser;
  DBFieldValuesSpec const mSpec;
  DBError mStatus;
  DBTableProxy* mProxy = nullptr;
  std::shared_ptr<DBFileUser> mOwners[2];  // of the fields' tables; the list may be another file's
  std::unique_ptr<DBField> mPrimary;
  std::unique_ptr<DBField> mSecondary;
  std::optional<DBValueOrder> mPrimaryOrder;  // of the index
  std::optional<DBValueOrder> mShownOrder;
  std::optional<DBValueOrder> mSecondaryOrder;
  bool mIsResorted = false;
  HBPosition mIndex;
  HBSerialKey<9> mVisitedRow = KUnknown;
  HBKey<255> mVisitedEntry = KNull;
  bool mHasIndex = false;
  std::uint64_t mDrops = 0;    // of indexes, when it was opened
  bool mIgnoresIndex = false;  // all records are read
  DBTableChanges const* mChanges = nullptr;
  std::uint64_t mCommits = 0;  // of the table, when the index was opened
  std::unique_ptr<DBRecordReader> mReader;
  // The index no longer has records as they were before others changed them: these have their entries here.
  struct FormerValue {
    HBSerialKey<9> row;
    Value value;
  };
  std::map<HBKey<255>, std::vector<FormerValue>> mFormerEntries;
  std::unordered_set<std::uint64_t> mFormerRows;
  std::size_t mFormerCount = 0;
  bool mHasKeptRows = false;  // then all are there
  DBTempDataPtr mData;
};

}  // namespace Velmar
