#pragma once

#include <algorithm>
#include <functional>
#include <list>
#include <map>
#include <memory>
#include <optional>
#include <set>
#include <string>
#include <tuple>
#include <typeinfo>
#include <utility>
#include <vector>

#include "DBField.h"
#include "DBFieldCatalog.h"
#include "DBFileUser.h"
#include "DBRecordCursor.h"
#include "DBRecordSet.h"
#include "DBRidList.h"
#include "DBTableProxy.h"
#include "DBTransaction.h"
#include "support/Application.h"
#include "vaultine/btree/HBRowWriter.h"
#include "vaultine/index/KeepsIndexes.h"
#include "vaultine/locks/DBLock.h"
#include "vaultine/records/DBCursorValues.h"
#include "vaultine/records/DBHeldCalculator.h"
#include "vaultine/schema/RowKey.h"
#include "vaultine/storage/HBJointChange.h"
#include "vaultine/values/DBRowValues.h"

// What a transaction holds: its files, their tables, and the records of each. For the parts of DBTransaction alone.

namespace Velmar {

constexpr std::uint16_t kAsEngine = DBCursor::kIgnorePrivileges | DBCursor::kHideAccessErrors;

// Another one when stored values have changed with the definitions of their fields, or would have. 0: the file was lost meanwhile.
std::uint64_t GetFieldsVersion(DBTableProxy& table);
// That of stored calculations by themselves: another copy of the file may have seen as many edits.
std::uint64_t GetFormulasVersion(DBTableProxy& table);

// An older copy may have taken the place of a file, or a kill its last changes: it would give the serial numbers of new records to others
// once more. So this one is the next, or taken; unless it was given out already.
void LeadSerialNumbers(DBField const& field, unistring const& number, bool isTaken);
// Of the last new record that has one: those before it have lower ones, and a commit may have got no further.
void KeepSerialNumbers(DBTableProxy& table, DBHeldRows const& held);

template <class Visit>
void ForEachSerialField(DBTableProxy& table, Visit&& visit) {
  DBMemberTypedIterator<DBField> fields(table.GetFieldCatalog(), DBCatalog::kByKey);
  fields.SetIgnorePrivileges(true);
  while (DBField const* const field = fields.GetNext()) {
    if (field->HasAnyOfOptions(DBField::kEnterSerial | DBField::kEnterSerialOnCommit)) visit(*field);
  }
}

// Of values that are too long for memory.
inline void DeleteCopies(DBTableProxy& proxy, DBHeldRow const& held) {
  if (held.hasFiles) HBPosition(proxy.GetFileUser().GetTempFile(), KNull).Delete(proxy.GetCopyPath(held.row));
}

// New records on their way to the file, in the form that they have there: it takes many at once in much less time than
// one by one.
class NewRows {
public:
  bool IsFull(std::size_t mostBytes) const noexcept { return mNodes.size() >= mostBytes; }
  void Add(DBHeldRow& held) {
    mRows.push_back({&held, mNodes.size()});
    HNode::OpenList(mNodes, HSubKey(HBSerialKey<9>(held.row).GetKeyString() + 1));
    mNodes += held.GetNodes();
    HNode::CloseList(mNodes);
  }
  // Those that find no place like this are stored by `storeRow`.
  template <class StoreOne>
  void Store(HBRowWriter& writer, StoreOne const& storeRow) const {
    std::size_t at = 0;
    for (std::size_t i = 0; at < mNodes.size(); ++i) {
      if (at > mRows[i].begin) continue;
      at += writer.PutTrees(std::string_view(mNodes).substr(at));
      if (at > mRows[i].begin) continue;
      storeRow(*mRows[i].held);
      at = i + 1 < mRows.size() ? mRows[i + 1].begin : mNodes.size();
    }
  }
  void Clear() noexcept {
    mRows.clear();
    mNodes.clear();
  }

private:
  struct Row {
    DBHeldRow* held;
    std::size_t begin;  // of its nodes
  };
  std::vector<Row> mRows;
  std::string mNodes;
};

// What a commit does to the records of a table: neighbours with the same fate are one.
struct WrittenRows {
  struct Range {
    std::uint64_t first;
    std::uint64_t last;
    std::uint8_t state;
  };
  void Add(DBHeldRow const& held) {
    if (ranges.empty() || ranges.back().last + 1 != held.row || ranges.back().state != held.state) {
      ranges.push_back({held.row, held.row, held.state});
    } else {
      ranges.back().last = held.row;
    }
  }
  std::vector<Range> ranges;
};

// A found set that had records which are deleted. It has them again when that is taken back, unless its user has chosen
// others meanwhile.
struct FoundSetGap {
  FoundSetGap(std::shared_ptr<DBResultSet> const& found, DBFileUser const& fileUser)
      : set(found),
        owner(found->GetFileUser().weak_from_this()),
        path(found->GetKeyPath()),
        choice(found->GetChoice()),
        rows(fileUser) {}
  FoundSetGap(DBFileUser& setOwner, HBAbstractKey const& setPath, std::uint32_t setChoice,
              DBFileUser const& fileUser)
      : owner(setOwner.weak_from_this()), path(setPath), choice(setChoice), rows(fileUser) {}
  // Null when nobody has it open.
  std::shared_ptr<DBResultSet> Find(DBTableProxy const& proxy) {
    std::shared_ptr<DBFileUser> const user = set.expired() ? owner.lock() : nullptr;
    if (user) set = std::dynamic_pointer_cast<DBResultSet>(proxy.FindRowSet(*user, path));
    return set.lock();
  }
  // One that was put away gets all at once: it loses what is deleted after all when it is opened, or with the commit.
  void FillStored() {
    HBPosition stored;
    std::uint32_t now = 0;
    std::shared_ptr<DBFileUser> const user = owner.lock();
    if (user && stored.GetAnchor(user->GetTempFile(), path) && !stored.NodeExists(KAll) &&
        stored.GetSwapped(KDataModCount, now) && now == choice)
      DBRidList(stored, KItems).OrRids(rows);
    rows.Clear();
  }
  std::weak_ptr<DBResultSet> set;
  std::weak_ptr<DBFileUser> const owner;
  HBKey<30> const path;
  std::uint32_t const choice;
  DBTempRidList rows;
};

// Sets that were opened since a transaction has deleted records lose these, too, and have them again when that is taken back.
void PruneLaterSets(DBHeldRows& rows);

struct DBTransaction::Table : DBHeldRows {
  Table(DBTransaction& owner, DBTableProxy* tableProxy, DBRowMemory& rows, DBRowMemory& values)
      : DBHeldRows(rows, values),
        transaction(owner),
        proxy(tableProxy),
        source(tableProxy->GetForeignDataSource()) {
    proxy->AddHeldRows(*this);
  }
  ~Table() {
    if (calculator) {
      calculator->Rest();
      proxy->KeepPrepared(std::move(calculator));
    }
    proxy->RemoveHeldRows(*this);
  }
  DBTransaction& transaction;
  DBTableProxy* const proxy;
  RefCountedObjPtr<DBDataSource> source;  // that a commit writes to
  std::unique_ptr<DBHeldCalculator> calculator;
  std::vector<HBSerialKey<5>> enteredFields;  // that are checked when the commit has entered them
  // Fields that enter numbers with the commit, and the last new record that was made while they did. They may enter them at once by then.
  std::map<HBSerialKey<5>, std::uint64_t> awaited;
  void NoteAwaited(std::uint64_t row) {
    DBFieldCatalog const& fields = proxy->GetFieldCatalog();
    if (!fields.Test(DBFieldCatalog::kHasModificationList)) return;
    for (HBSerialKey<5> const& field : fields.GetFieldsNumberedOnCommit())
      awaited[field] = std::max(awaited[field], row);
  }
  // What follows from these fields, where an import could not do it at once.
  struct Unfinished {
    DBRecordCursor cursor;
    std::vector<HBSerialKey<5>> changed;
  };
  std::map<std::uint64_t, Unfinished> unfinished;  // by their rows
  std::set<std::uint64_t> unfollowed;  // into which an import has written, and not asked what follows
  // By whose rights its records were opened. What a script opens with more rights than its user is his, too, whatever his set is then.
  struct Login {
    HBKey<15> account;
    unistring name;  // several people may have one account
    HBSerialKey<7> privileges;
    bool isOfScript;
  };
  std::vector<Login> logins;
  std::uint32_t lastLogin = 0;  // noted at this DBFileUser::GetAccessVersion, which each login changes
  std::uint32_t lastLoginVersion = 0;
  std::uint32_t NoteLogin();  // 0: it is not to be asked again
  bool IsSamePerson(Login const& login) const;
  bool IsSameLogin(Login const& login) const;
  bool IsOfSameLogin(DBHeldRow const& held) const;
  bool IsOfSamePerson(DBHeldRow const& held) const;
  // At a host, when the first of its records came.
  std::uint64_t fieldsVersion = 0;
  std::shared_ptr<DBHeldCalculator::Identities const> identities;
  // Its indexes, and the lock on them during a commit.
  std::unique_ptr<DBRecordFollower> follower;
  std::optional<DBLock> indexLock;
  std::optional<KeepsIndexes> keepsIndexes;
  // What of a commit is ready before it has the file.
  NewRows readyRows;
  std::size_t readyCount = 0;
  WrittenRows written;
  std::list<FoundSetGap> gaps;
  std::vector<std::shared_ptr<DBRowSet>> openSets;  // room for them
  bool isStored = false;                            // by the commit that is going on, which then lets it go

  // Its reference leads elsewhere since the commit has begun to write.
  bool HasOtherSource() const { return proxy->GetForeignDataSource() != source.get(); }

  // Before the rows go from the sets.
  template <class AddRows>
  void NoteGaps(AddRows&& addRows) {
    proxy->GetRowSetPtrList(openSets);
    for (auto const& open : openSets) {
      if (DBRowSet const& one = *open; typeid(one) != typeid(DBResultSet)) continue;
      auto const set = std::static_pointer_cast<DBResultSet>(open);
      DBTempRidList lost(proxy->GetFileUser());
      addRows(lost);
      if (!set->IsMasterSet()) lost.AndRids(set->GetRowIdList());
      if (lost.IsClear()) continue;
      auto gap = std::find_if(gaps.begin(), gaps.end(), [&](FoundSetGap const& known) {
        return known.set.lock() == set && known.choice == set->GetChoice();
      });
      if (gap == gaps.end()) gap = gaps.emplace(gap, set, proxy->GetFileUser());
      gap->rows.OrRids(lost);
    }
    openSets.clear();
  }
  void FillGaps(HBSerialKey<9> const& row) {
    for (FoundSetGap& gap : gaps) {
      if (!gap.rows.IsSet(row)) continue;
      std::shared_ptr<DBResultSet> const set = gap.Find(*proxy);
      if (!set) gap.FillStored();
      gap.rows.Remove(row);
      if (set && set->GetChoice() == gap.choice && !set->IsMasterSet()) set->AddRow(DBRow(row), DBRow(KEnd));
    }
  }
  friend void PruneLaterSets(DBHeldRows& rows) {
    Table& table = static_cast<Table&>(rows);
    if (table.deleted == 0) return;
    table.NoteGaps([&](DBAbstractRidList& gone) {
      for (DBHeldRow const& held : table) {
        if (held.state == kDeleted) gone.Add(HBSerialKey<9>(held.row));
      }
    });
    table.PruneDeleted();
  }
  // A set that was opened since then may still have them.
  void PruneDeleted() {
    if (deleted == 0) return;
    DBTempRidList gone(proxy->GetFileUser());
    for (DBHeldRow const& held : *this) {
      if (held.state == kDeleted) gone.Add(HBSerialKey<9>(held.row));
    }
    proxy->GetRowSetPtrList(openSets);
    for (auto const& open : openSets) {
      if (DBRowSet const& one = *open; typeid(one) != typeid(DBResultSet) || one.IsMasterSet()) continue;
      DBTempRidList left(proxy->GetFileUser());
      left.AndRids(gone, open->GetRowIdList());
      if (!left.IsClear()) open->PruneRows(left);
    }
    openSets.clear();
  }

  void PutWhole(HBPosition& record, HBPosition& stored, DBHeldRow const& row, std::size_t most) const;
  void PutUncalculated(HBPosition& held, HBAbstractKey const& path, DBHeldRow const& row) const;
  // Whether the file has it as it is to be.
  bool IsInPlace(DBHeldRow const& row) const;

  // Tells the follower of all its records: before and after the commit.
  template <class Tell>
  DBError ForEachChange(Tell&& tell) const {
    return ForEachChange(tell, *follower);
  }
  template <class Tell, class Listener>
  DBError ForEachChange(Tell&& tell, Listener& listener) const {
    DBRecordCursor stored(proxy->GetFileUser(), proxy->GetTableKey());
    DBRecordCursor changed(stored);
    stored.SetAccessFlags(kAsEngine | DBCursor::kInFile);
    changed.SetAccessFlags(kAsEngine);
    DBCursorValues const before(stored);
    DBCursorValues const after(changed);
    std::vector<HBKey<15>> keys;
    for (DBHeldRow const& held : *this) {
      HBSerialKey<9> const key(held.row);
      stored.Set(key);
      changed.Set(key);
      keys.clear();
      if (held.state == kModified) {
        for (DBRowValues::Value const value : held) keys.emplace_back(value.GetKey());
        if (keys.empty()) continue;
      }
      DBRecordChange const change{key, held.state == kNew ? nullptr : &before,
                                  held.state == kDeleted ? nullptr : &after, keys};
      if (DBError const error = tell(listener, change); error != 0) return error;
    }
    return 0;
  }
};

// A session that was saved may go on after all, and another process later with what it has saved. Its new records could then come twice, since
// nobody knows them again that has been changed before their commit. So a saving that has some leaves a permit to commit them.
class CommitPermits {
public:
  DBError Add(unistring& name);
  static bool IsValid(unistring const& name);
  // Before anything is stored they go, also when the process is killed amid that. They come back where all was refused.
  template <class Save, class Question>
  DBError Spend(Save const& save, Question const& mayHaveSaved) {
    Set(false);
    std::vector<unistring> const spent = std::exchange(mNames, {});
    DBError const error = save();
    if (error == 0) {
      Set(false);  // of who has saved the session while this waited for the answer
      mNames.clear();
    } else if (!mayHaveSaved()) {
      mNames.insert(mNames.end(), spent.begin(), spent.end());
      Set(true);
    }
    return error;
  }
  // What was saved is given up here, and still there for another process.
  void Forget() noexcept { mNames.clear(); }

private:
  void Set(bool areValid) const;
  std::vector<unistring> mNames;
};

struct DBTransaction::Memory {
  class Use;
  int uses = 0;
  int halves = 0;  // see DBDependents::Half
  CommitPermits permits;
  std::function<void(DBFile&)> addition;
  DBRowMemory rows;
  DBRowMemory values;
  // Of records at hosts, as they were when they were locked.
  std::map<std::pair<DBTableProxy const*, std::uint64_t>, std::uint64_t> versions;
  // As it is now, for its user.
  std::uint64_t GetVersion(DBTableProxy& table, std::uint64_t row);
  std::map<std::pair<DBTableProxy const*, HBSerialKey<5>>, bool> isHidden;  // a field, for him
};

// While formulas are calculated of held records, or for them. These may call functions of the application: who gives the transaction up
// there has it gone at the end.
class DBTransaction::Memory::Use {
public:
  explicit Use(DBTransaction& transaction) noexcept : mTransaction(transaction) {
    ++mTransaction.mMemory->uses;
  }
  explicit Use(DBHeldRow const& held) noexcept : Use(static_cast<Table&>(held.rows).transaction) {}
  ~Use() {
    if (--mTransaction.mMemory->uses != 0) return;
    if (std::exchange(mTransaction.mIsGivenUp, false)) {
      mTransaction.Abort();
    } else if (mTransaction.mRowCount == 0 && mTransaction.mSessionId != 0) {
      mTransaction.ReleaseIfIdle();
    }
  }
  Use(Use const&) = delete;
  Use& operator=(Use const&) = delete;

private:
  DBTransaction& mTransaction;
};

// What the caller of a commit wants, and what his user has said since.
struct DBTransaction::Terms {
  InteractiveErrorHandler* handler = nullptr;
  bool validateAll = true;
  bool dropFailed = false;
  bool overwrites = false;  // what others have changed in external databases
  Task* task = nullptr;
  // What fields ask for and he has let pass: he isn't asked again when others have gone, and hosts must not ask for it either.
  using Failure = std::tuple<DBTableProxy const*, std::uint64_t, DBFieldSpec, int>;
  std::set<Failure> letPass{};
  // All checks: while he was asked he has changed, made or given up records, or others could take a value that must be unique.
  bool mustRepeat = false;
  bool PutLetPass(HBPosition& held, DBTableProxy const& proxy) const;

  // Whoever is asked may do so, even when what was checked has to stay as it is.
  template <class Question>
  void Ask(DBTransaction& transaction, Question const& question) {
    std::uint64_t const changes = transaction.CountChanges();
    bool const isStoring = std::exchange(transaction.mIsStoring, false);
    {
      ApplicationsTurn const turn;
      question();
    }
    transaction.mIsStoring = isStoring;
    mustRepeat = mustRepeat || changes != transaction.CountChanges();
  }
};

// Why a commit has not stored everything: the first reason.
struct DBTransaction::Refusal {
  DBError error;
  bool isByHost = false;
};

struct DBTransaction::File {
  std::shared_ptr<DBFileUser> fileUser;
  std::uint32_t hostLogin = 0;  // that has its locks
  std::uint64_t opening = 0;    // of the file by its host, which a kill ends
  bool mayBeStored = false;     // the host was lost before he could answer a commit
  bool isAwaited = false;       // or has not answered yet: who saves his session now asks him the next time
  std::uint64_t commit = 0;     // the number of that one, by which he knows it, and
  std::uint64_t committed = 0;  // how many changes there were
  bool isInFile = false;        // he writes the number there with the records
  std::uint64_t longSize = 0;   // of the values in the temporary file, when they were checked
  bool isJoint = false;  // whoever stores it has it already, with the lists of its tables and other files
  std::shared_ptr<void> room{};      // beside the file, until all that it gets is there
  std::optional<DBError> outcome{};  // what its host has answered to the commit that is going on
  // Of a guest here, who has a session for each of his files.
  std::shared_ptr<void> isInSession;
  std::map<HBSerialKey<5>, Table> tables;

  // Commits, and whoever copies the file or has paused it, keep each other off.
  DBError LockOutCopies(DBTransaction& transaction, std::uint32_t timeout);
  void AllowCopies(DBTransaction& transaction);
  static DBError AskHosts(DBTransaction const& transaction, bool& isAnyPaused);  // why one of them is lost
  static DBError WaitForHosts(DBTransaction const& transaction);
  static DBError LockOutCopiesOfAll(DBTransaction& transaction);

  DBError Validate(DBTransaction& transaction, Table& table, std::vector<HBSerialKey<5>> const& fields,
                   Terms& terms, DBUniqueValues& uniqueValues, Task* task, bool checksAll = true);
  DBError FinishImport(DBTransaction& transaction);
  DBError FollowImport(DBTransaction& transaction, Table& table);
  DBError EnterAwaited(DBTransaction& transaction);
  DBError Finish(DBTransaction& transaction);
  DBError ValidateEntered(DBTransaction& transaction, Terms& terms, DBUniqueValues& uniqueValues);
  DBError ValidateForHost(DBTransaction& transaction, bool dropFailed, DBUniqueValues& uniqueValues);
  DBError CheckLongValues();
  DBError TakeRoom();  // for all that its flush needs
  bool CanBeWrittenByOthers() const;
  bool ChangesFile() const {  // rather than what lies elsewhere
    return std::any_of(tables.begin(), tables.end(),
                       [](auto const& each) { return !each.second.proxy->HasOwnRecords(); });
  }
  bool IsAtHost() const { return fileUser->IsRemote() && ChangesFile(); }
  std::vector<File*> FindOthersAtHost(DBTransaction const& transaction) const;
  bool LacksFunctions() const;
  DBError PutForHost(Terms const& terms, HBPosition& records, HBPosition& held, bool& checksAll);
  DBError StoreAtHost(DBTransaction& transaction, Terms const& terms, std::vector<File*> const& others);
  std::vector<RefCountedObjPtr<DBDataSource>> GetSources() const;
  // What it has itself, or what a source of its user has. Whether there was anything.
  bool NoteStored(DBDataSource const* source) {
    bool isAny = false;
    for (auto& [key, table] : tables) {
      if (table.source.get() == source) isAny = table.isStored = true;
    }
    return isAny;
  }
  // Whether a place has something to store.
  bool HasChanges(DBDataSource const* source) const {
    for (auto const& [key, table] : tables) {
      if (table.source.get() != source) continue;
      for (DBHeldRow const& held : table) {
        if (held.state != kNotHeld && (held.state != kModified || !held.IsEmpty())) return true;
      }
    }
    return false;
  }
  // Whether a commit has left out what the file was to get.
  bool IsHeld() const {
    return std::any_of(tables.begin(), tables.end(), [](auto const& each) {
      return !each.second.isStored && !each.second.proxy->IsForeignTable();
    });
  }
  std::uint64_t CountChanges() const {
    std::uint64_t changes = 0;
    for (auto const& [key, table] : tables) changes += table.CountChanges();
    return changes;
  }
  bool IsCommitInDoubt() const noexcept { return mayBeStored || isAwaited; }
  // The number of a commit that the host may have stored just like this; 0: there is none.
  std::uint64_t GetCommitInDoubt() const {
    return IsCommitInDoubt() && committed == CountChanges() ? commit : 0;
  }
  // Whether he can't have stored that one without knowing it.
  bool IsKnownByHost() const {
    DBFile const& main = *fileUser->GetMainFile();
    return opening == main.GetIncarnationID() ||
           (isInFile && main.HasHostOptions(DBFile::kKeepsCommitNumbers));
  }
  bool IsInPlace() const;  // all that the file is to get
  // Whether somebody else has, or an edit of fields, since its records were locked first.
  bool HasChangedAtHost(DBTransaction const& transaction) const;
  DBError WhyClosed() const {  // 0 for one that is open, and where nothing is to be stored here
    bool const isNeeded = !fileUser->IsRemote() && ChangesFile() && HasChanges(nullptr);
    return isNeeded && !fileUser->HasFile() ? fileUser->WhyClosed() : DBError();
  }
  class Joint;
  void Prepare(DBTransaction& transaction);
  void KeepFormerRows() const;
  DBError Write();  // by whoever has the file and the lists of its tables
  DBError WriteTable(HBSerialKey<5> const& key, Table& table);
  void WriteOwnTables();  // those that no host has
};

// The files of this process that a commit changes, when there are several: after a kill all of them have their parts, or none.
class DBTransaction::File::Joint {
public:
  explicit Joint(DBTransaction& transaction);
  ~Joint();
  Joint(Joint const&) = delete;
  Joint& operator=(Joint const&) = delete;

private:
  std::vector<File*> mFiles;
  std::vector<DBRidList*> mLists;
  std::optional<HBJointChange> mChange;
};

// Whether a host knows that he has stored the commit with this number, which he couldn't answer. Others may have changed the records
// since, and nobody could tell by them. None: he can't say.
std::optional<bool> WasStoredAtHost(DBFileUser const& fileUser, std::uint32_t transaction,
                                    std::uint64_t commit);
// A host whose disk was full has stored records that a kill would still take from him.
bool IsSafeAtHost(DBFileUser const& fileUser, std::uint32_t transaction);

// Until one fails.
template <class Files, class Step>
DBError ForEachFile(Files const& files, Step const& step) {
  for (auto const& file : files) {
    if (DBError const error = step(*file); error != 0) return error;
  }
  return 0;
}

}  // namespace Velmar
