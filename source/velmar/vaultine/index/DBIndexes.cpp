#include "vaultine/index/DBIndexes.h"

#include <algorithm>
#include <new>

#include "DBFieldCatalog.h"
#include "DBFile.h"
#include "DBFileUser.h"
#include "DBIndexDispatchQueueGroup.h"
#include "DBRidList.h"
#include "DBTableProxy.h"
#include "DBTaskKind.h"
#include "support/StopWatch.h"
#include "support/Task.h"
#include "vaultine/catalog/Patience.h"
#include "vaultine/index/DBIndexBuild.h"
#include "vaultine/index/DBIndexEntries.h"
#include "vaultine/index/DBIndexKeys.h"
#include "vaultine/index/DBIndexNotes.h"
#include "vaultine/index/KeepsIndexes.h"
#include "vaultine/index/NeedsIndex.h"
#include "vaultine/locks/DBLock.h"
#include "vaultine/locks/DBLockError.h"
#include "vaultine/locks/DBLockSessions.h"
#include "vaultine/schema/DBSchemaContext.h"
#include "vaultine/schema/DBTableFacts.h"
#include "vaultine/schema/KeptNotices.h"
#include "vaultine/values/DBRecordValues.h"

namespace Velmar {

namespace {

HBFile* GetFile(DBFileUser& fileUser, HBSerialKey<5> const& table) {
  return IsTempTableKey(table) ? fileUser.GetTempFile() : fileUser.GetMainFile();
}

// The index of one field during a commit.
class FollowedIndex {
public:
  FollowedIndex(DBFileUser& fileUser, DBFieldCatalog& fields, DBIndexTree const& tree,
                HBSerialKey<5> const& key, std::uint8_t kinds, std::shared_ptr<DBIndexNotes> notes = nullptr)
      : FollowedIndex(fileUser, DBField(fields, key), tree, kinds, std::move(notes)) {}

  void Note(DBRecordChange const& change) {
    if (change.before && change.after && !IsAmong(change.changed)) return;
    std::uint64_t const row = change.row.GetValue();
    if (change.before) mBefore.Read(*change.before);
    if (change.after) mAfter.Read(*change.after);
    if (!change.before) {
      mAfter.AddTo(mChanges, row, true);
    } else if (!change.after) {
      mBefore.AddTo(mChanges, row, false);
    } else {
      mAfter.AddDifferenceTo(mChanges, row, mBefore, !mNotes);
    }
  }
  // Changes of neighbours share their pages, and no more of these change than the index has.
  std::uint64_t GetRoom() {
    constexpr std::size_t kFew = 1000;
    constexpr std::uint64_t kPage = 4096;
    constexpr std::uint64_t kEntry = 12;  // besides its key
    constexpr std::uint64_t kRow = 3;
    std::span<DBIndexChanges::Change const> const all = mChanges.GetAll();
    if (all.size() <= kFew) return all.size() * kPage;
    mChanges.Sort();
    std::uint64_t room = 0;
    for (std::size_t at = 0; at < all.size();) {
      auto const kind = static_cast<DBIndexTree::IndexKind>(all[at].kind);
      std::uint64_t keys = 0;
      std::uint64_t size = 0;
      std::string_view last;
      for (; at < all.size() && all[at].kind == static_cast<std::uint64_t>(kind); ++at) {
        std::string_view const key = mChanges.GetKey(all[at]);
        size += kRow;
        if (keys != 0 && key == last) continue;
        ++keys;
        size += kEntry + key.size();
        last = key;
      }
      std::int64_t total = 0;
      std::int64_t unique = 0;
      mTree.GetCounts(kind, total, unique);
      std::uint64_t const known =
          static_cast<std::uint64_t>(unique) * (size / keys) + static_cast<std::uint64_t>(total) * kRow;
      // Pages are mostly two thirds full, and new ones need room twice: beside the file and in it.
      room += std::min(keys * kPage, known * 3 / 2) + size * 3;
    }
    return room;
  }
  void Apply() {
    mChanges.Sort();
    mNotes ? mNotes->Add(std::move(mChanges)) : mTree.Apply(mChanges);
    mChanges.Clear();
  }

private:
  FollowedIndex(DBFileUser& fileUser, DBField const& field, DBIndexTree const& tree, std::uint8_t kinds,
                std::shared_ptr<DBIndexNotes> notes)
      : mTree(tree), mBefore(field, kinds, fileUser.GetLocale()), mAfter(mBefore), mNotes(std::move(notes)) {}

  bool IsAmong(std::span<HBKey<15> const> changed) const {
    return std::any_of(changed.begin(), changed.end(),
                       [this](HBKey<15> const& key) { return mAfter.Owns(key); });
  }
  DBIndexTree mTree;
  DBIndexKeys mBefore;
  DBIndexKeys mAfter;
  std::shared_ptr<DBIndexNotes> const mNotes;  // while somebody builds it
  DBIndexChanges mChanges;
};

class IndexFollower : public DBRecordFollower {
public:
  static std::unique_ptr<DBRecordFollower> Make(DBFileUser& fileUser, HBSerialKey<5> const& table,
                                                std::uint32_t /*transaction*/) {
    DBTableFacts* const facts =
        IsTempTableKey(table) ? nullptr : &fileUser.GetMainFile()->GetTableFacts(table);
    if (facts && facts->HasNoIndex()) return nullptr;
    auto follower = std::make_unique<IndexFollower>();
    DBFieldCatalog& fields = fileUser.GetTableProxy(table).GetFieldCatalog();
    HBFile* const file = GetFile(fileUser, table);
    HBKey<10> path;
    path.Concat(table, KIndex);
    // Those that the file has: what a definition asks for may not be built yet.
    HBPosition indexes;
    bool const hasAny = indexes.GetAnchor(file, path);
    for (HBKey<255> key; hasAny && indexes.GetNext(key) != HBPosition::kNoNode;) {
      HBSerialKey<5> const field(key);
      DBIndexTree const tree(file, table, field);
      std::uint8_t const kinds = tree.GetKinds();
      if (kinds != 0)
        follower->mIndexes.push_back(std::make_unique<FollowedIndex>(fileUser, fields, tree, field, kinds));
    }
    if (std::shared_ptr<DBIndexNotes> const notes = facts ? facts->GetIndexNotes() : nullptr) {
      DBIndexTree const tree(file, table, notes->field);
      follower->mIndexes.push_back(
          std::make_unique<FollowedIndex>(fileUser, fields, tree, notes->field, notes->kinds, notes));
    }
    if (!follower->mIndexes.empty()) return follower;
    if (facts) facts->SetHasNoIndex(true);
    return nullptr;
  }

  // Making keys takes most of the time, so it is done before the commit has the file.
  DBError Check(DBRecordChange const& change) override {
    for (auto const& index : mIndexes) index->Note(change);
    return 0;
  }
  std::uint64_t GetRoom() override {
    std::uint64_t room = 0;
    for (auto const& index : mIndexes) room += index->GetRoom();
    return room;
  }
  void Follow(DBRecordChange const& /*change*/) override {
    if (std::exchange(mIsDone, true)) return;
    for (auto const& index : mIndexes) index->Apply();
  }

private:
  std::vector<std::unique_ptr<FollowedIndex>> mIndexes;
  bool mIsDone = false;
};

// Commits share the lock of a table's indexes (KEnd). And they take that of a field whose values must be unique, for as long as they rely
// on its index.
class IndexLock {
public:
  IndexLock(DBFileUser const& fileUser, HBSerialKey<5> const& table, HBAbstractKey const& field,
            std::uint32_t timeout = kNoTimeLimit) {
    HBKey<15> path;
    path.Concat(table, KIndex, field);
    mLock = DBLock(DBLockUser(fileUser, 0), DBLock::MakePath(fileUser, path), kDBLockX);
    mError = mLock.Lock(KeepsIndexes::IsHere() ? 0 : std::min(timeout, GetPatience(fileUser)));
  }
  ~IndexLock() {
    if (mError == 0) static_cast<void>(mLock.Unlock(0));
  }
  IndexLock(IndexLock const&) = delete;
  IndexLock& operator=(IndexLock const&) = delete;
  DBError const& GetError() const noexcept { return mError; }

private:
  DBLock mLock;
  DBError mError;
};

// One at a time builds indexes of a table (KBegin). He keeps commits off, so that none of them comes between the records that are read and
// the index that is made of them, or has them note what they change.
class BuildLock {
public:
  BuildLock(DBFileUser const& fileUser, HBSerialKey<5> const& table, std::uint32_t timeout)
      : mFileUser(fileUser), mTable(table), mTimeout(timeout), mTurn(fileUser, table, KBegin, timeout) {}
  DBError KeepCommitsOff() {
    return mTurn.GetError() != 0 ? mTurn.GetError()
                                 : mCommits.emplace(mFileUser, mTable, KEnd, mTimeout).GetError();
  }
  void LetCommitsPass() noexcept { mCommits.reset(); }

private:
  DBFileUser const& mFileUser;
  HBSerialKey<5> const mTable;
  std::uint32_t const mTimeout;
  IndexLock const mTurn;
  std::optional<IndexLock> mCommits;
};

// On a thread of a group.
class GroupedBuild final : public DispatchQueueObject {
public:
  GroupedBuild(DBIndexDispatchQueueGroup& group, HBFile* file, DBField const& field,
               HBSerialKey<5> const& table, DBRidList& rows, std::uint8_t kinds)
      : mGroup(group),
        mRowCount(rows.GetCount()),
        mBuild(file, field.GetFileUser(), field, table, rows, kinds,
               {group.CountBuilds() + 1, [&group](auto const& write) { group.RunSerially(write); }}) {}
  void dispatchCallBack() override {
    std::unique_ptr<GroupedBuild> const own(this);
    Task task(kIndexing, Task::kCancellable, 0, mRowCount);
    task.Begin();
    try {
      mGroup.NoteError(mBuild.Run(task));
    } catch (std::bad_alloc const&) {
      mGroup.NoteError(kErrorOutOfMemory);
    }
  }

private:
  DBIndexDispatchQueueGroup& mGroup;
  std::int64_t const mRowCount;
  DBIndexBuild mBuild;
};

// Builds indexes that somebody turns out to need.
class Indexes : public DBIndexContext {
public:
  // Who stops that has everything found nevertheless: then the records are read.
  DBError Build(DBField const& field, std::uint32_t options) override {
    KeptNotices const kept(KeptNotices::kOfCatalogs);
    StopWatch const stop;
    DBError const error = BuildNeeded(field, options);
    stop.Forget();
    HBSerialKey<5> const table = field.GetFieldCatalog().GetTableKey();
    if (error == 0 && !IsTempTableKey(table))
      field.GetFileUser().GetMainFile()->GetTableFacts(table).SetHasCurrentIndex(field.GetKey());
    return error;
  }
  DBError BuildNeeded(DBField const& field, std::uint32_t options) {
    DBFileUser& fileUser = field.GetFileUser();
    HBSerialKey<5> const table = field.GetFieldCatalog().GetTableKey();
    if (DBHost* const host = fileUser.GetHost()) {
      DBError const error = host->BuildIndex(fileUser, table, HBSerialKey<5>(field.GetKey()), options);
      if (error != 0) return error;
      DBField built = ReadAnew(field);  // in the copy, which else would have it asked for again and again
      NoteKinds(built, options & DBField::kIndexMask);
      return 0;
    }
    if (Error error; fileUser.GetMainFile()->IsReadOnly(error)) return error;
    BuildsIndex const builds(fileUser.GetMainFile(), table);
    // All who build have this lock. So the definition is refused only to those who meet somebody that edits it.
    bool const doesWithout = DoesWithoutIndex::IsHere();
    BuildLock lock(fileUser, table,
                   std::min(builds.GetPatience(), doesWithout ? DoesWithoutIndex::kMostWait : kNoTimeLimit));
    if (DBError const error = lock.KeepCommitsOff(); error != 0)
      return doesWithout && error == kErrorLockConflict ? DBLockError::WithCode(error, kErrorSchemaInUse)
                                                        : error;
    return ChangeDefinition(
        field, [&](DBField& current) { return BuildMissing(current, options & DBField::kIndexMask, lock); });
  }

  // Once the keys of a date or time were made of the whole timestamp that its field may have kept from the time when it was one of those.
  // So it was filed as unreadable. And the year 9999, in which ends what has no end, was filed as 1807. A few records tell whether what is
  // filed like that belongs there.
  bool IsOutdated(DBField const& field) override {
    if (!IsDateTimeType(field.GetDataType()) || !field.HasOptions(DBField::kIndexed)) return false;
    DBFileUser& fileUser = field.GetFileUser();
    HBSerialKey<5> const table = field.GetFieldCatalog().GetTableKey();
    if (IsTempTableKey(table) || !fileUser.HasFile()) return false;
    DBFile* const file = fileUser.GetMainFile();
    DBTableFacts& facts = file->GetTableFacts(table);
    if (facts.HasCurrentIndex(field.GetKey())) return false;
    if (fileUser.IsRemote()) return true;  // the host finds out, before the index comes
    HBPosition entries;
    if (!DBIndexTree::GetIndexPosition(entries, file, table, field.GetKey(), DBIndexTree::kByValue))
      return false;
    DateTime first;
    DateTime last;
    first.SetDate(1, 1, 1, true);
    last.SetDate(1, 1, 1808, true);
    if (!BelongThere(field, entries, DBMetaTree::KInvalidEntry, DBMetaTree::KInvalidEntry) ||
        !BelongThere(field, entries, DBDateTimeKey(first, false), DBDateTimeKey(last, false)))
      return true;
    facts.SetHasCurrentIndex(field.GetKey());
    return false;
  }

  DBError BuildAnew(DBField const& field, std::uint32_t options) override {
    DBFileUser& fileUser = field.GetFileUser();
    HBSerialKey<5> const table = field.GetFieldCatalog().GetTableKey();
    if (Error error; fileUser.GetMainFile()->IsReadOnly(error)) return error;
    BuildsIndex const builds(fileUser.GetMainFile(), table);
    std::uint32_t const patience = std::min(builds.GetPatience(), GetPatience(fileUser));
    // A commit that keeps it off may be waiting at another host, where somebody is about to come here with values of this field.
    constexpr std::uint32_t kMostWait = 1;
    for (;;) {
      IndexLock const values(fileUser, table, field.GetKey(), patience);
      if (values.GetError() != 0) return values.GetError();
      BuildLock lock(fileUser, table, std::min(patience, kMostWait));
      DBError const error = lock.KeepCommitsOff();
      if (error == 0) return Replace(ReadAnew(field), options);
      if (error != kErrorLockConflict || patience == 0 || KeepsIndexes::IsHere()) return error;
    }
  }

  // The definition gets what it has to ask for before there is an index: one that is missing is built when somebody needs it.
  DBError BuildAnew(DBField const& field, std::uint32_t options, DBIndexDispatchQueueGroup& group) override {
    DBFileUser& fileUser = field.GetFileUser();
    HBSerialKey<5> const table = field.GetFieldCatalog().GetTableKey();
    if (Error error; fileUser.GetMainFile()->IsReadOnly(error)) return error;
    // Commits that keep it off are soon over. Others may wait for what the group has: it lets go of that before it waits
    // for them, and so do no two wait for each other.
    bool const isWithinOwn = BuildsIndex::IsHere(fileUser.GetMainFile(), table);
    DBError error = Hold(group, fileUser, table, field.GetKey(), isWithinOwn ? 0 : 1);
    if (error == kErrorLockConflict && !isWithinOwn) {
      group.LetGo();
      error = Hold(group, fileUser, table, field.GetKey(), kNoTimeLimit);
    }
    if (error != 0) return error;
    if (!ReadAnew(field).HasOptions(options)) {
      KeptNotices kept(KeptNotices::kOfCatalogs);
      error = ChangeDefinition(field, [&](DBField& known) {
        NoteKinds(known, options);
        return DBError();
      });
      if (auto tell = kept.Take()) group.DoAfterwards(std::move(tell));
      if (error != 0) return error;
    }
    DBField const current = ReadAnew(field);
    error = DropIndex(GetFile(fileUser, table), table, HBSerialKey<5>(field.GetKey()), kAllKinds);
    std::uint8_t const kinds = DBIndexTree::GetKinds(options);
    if (kinds == 0) return 0;  // also when some of it is left
    if (error != 0) return error;
    DBRidList& rows = fileUser.GetMainFile()->GetMasterRecList(table);
    fileUser.GetMainFile()->GetTableFacts(table).SetHasNoIndex(false);
    group.BuildIndexAsync(new GroupedBuild(group, GetFile(fileUser, table), current, table, rows, kinds));
    return 0;
  }

  // Those who build an index anew do not hold the table.
  DBError Rebuild(DBField const& field) override {
    DBFileUser const& fileUser = field.GetFileUser();
    HBSerialKey<5> const table = field.GetFieldCatalog().GetTableKey();
    BuildsIndex const builds(fileUser.GetMainFile(), table);
    BuildLock lock(fileUser, table, builds.GetPatience());
    DBError const error = lock.KeepCommitsOff();
    return error != 0 ? error : Replace(field, field.Exists() ? field.GetOptions() : 0);
  }

  std::array<std::int64_t, DBIndexTree::kKinds> CountKeys(DBField const& field) override {
    HBSerialKey<5> const table = field.GetFieldCatalog().GetTableKey();
    DBIndexTree const tree(GetFile(field.GetFileUser(), table), table, HBSerialKey<5>(field.GetKey()));
    std::array<std::int64_t, DBIndexTree::kKinds> counts{};
    for (int kind = 0; kind < DBIndexTree::kKinds; ++kind) {
      std::int64_t total = 0;
      tree.GetCounts(static_cast<DBIndexTree::IndexKind>(kind), total, counts[kind]);
    }
    return counts;
  }

private:
  static constexpr std::uint8_t kAllKinds = 0x0F;

  // Whether some records that are filed between two keys would be so today.
  static bool BelongThere(DBField const& field, HBPosition const& index, HBAbstractKey const& first,
                          HBAbstractKey const& last) {
    constexpr std::size_t kLookedAt = 100;
    DBFileUser& fileUser = field.GetFileUser();
    std::vector<std::uint64_t> rows;
    DBIndexEntries filed(index);
    filed.SetRange({first}, {last}, false);
    while (rows.size() < kLookedAt && filed.Next()) filed.AppendRowsTo(rows);
    DBTempRidList some(fileUser);
    for (std::size_t i = 0; i < rows.size(); i += rows.size() / kLookedAt + 1)
      some.Add(HBSerialKey<9>(rows[i]));
    return DBIndexBuild(fileUser.GetMainFile(), fileUser, field, field.GetFieldCatalog().GetTableKey(), some,
                        1 << DBIndexTree::kByValue, {})
        .FilesAllWithin(first, last);
  }

  static DBError Hold(DBIndexDispatchQueueGroup& group, DBFileUser const& fileUser,
                      HBSerialKey<5> const& table, HBAbstractKey const& field, std::uint32_t timeout) {
    HBAbstractKey const* const locked[] = {&field, &KBegin, &KEnd};
    for (HBAbstractKey const* const part : locked) {
      HBKey<15> path;
      path.Concat(table, *part);
      DBError const error = group.Hold(fileUser, path, [&](std::shared_ptr<void>& held) {
        auto lock = std::make_shared<IndexLock>(fileUser, table, *part, timeout);
        DBError const refused = lock->GetError();
        held = std::move(lock);
        return refused;
      });
      if (error != 0) return error;
    }
    return 0;
  }

  // Other sessions may have changed the field since this one has heard of its schema: their definition must not be
  // overwritten, and is the one to build by.
  static DBField ReadAnew(DBField const& field) {
    DBFieldCatalog& fields = field.GetFieldCatalog();
    field.GetFileUser().FollowSchema();
    fields.ClearCachedData(field.GetKey(), nullptr);
    return DBField(fields, field.GetKey());
  }

  // Nobody edits it meanwhile, whose change would be lost. The lock stands below the definition, beside those of who take serial numbers.
  template <class Change>
  static DBError ChangeDefinition(DBField const& field, Change const& change) {
    DBFileUser& fileUser = field.GetFileUser();
    HBKey<20> definition;
    definition.Concat(field.GetFieldCatalog().GetTableKey(), KCatalog, KItems, field.GetKey());
    HBKey<20> index(definition);
    index.Append(KIndex);
    DBLock editing(DBLockUser(fileUser, 0), DBLock::MakePath(fileUser, index), kDBLockW);
    if (DBError const error = editing.Lock(0); error != 0)
      return error == kErrorLockConflict ? DBLockError::WithCode(error, kErrorSchemaInUse) : error;
    constexpr std::uint32_t kFieldChanged = 0x205;
    struct Unlocking {
      ~Unlocking() {
        MemoryReserve const reserve;
        static_cast<void>(DBLockMgr::Get().Notify(user, field, kFieldChanged, DBMesgAddr::sNoAddress, {}));
        static_cast<void>(lock.Unlock(0));
      }
      DBLock& lock;
      DBFileUser const& user;
      HBAbstractKey const& field;
    } const unlocking{editing, fileUser, definition};
    DBField current = ReadAnew(field);
    return change(current);
  }

  // What the definition does not ask for nobody has built anew when the field changed: so an index like that counts as missing, and so does
  // one that is outdated.
  DBError BuildMissing(DBField& field, std::uint32_t options, BuildLock& lock) {
    HBSerialKey<5> const table = field.GetFieldCatalog().GetTableKey();
    DBIndexTree const tree(GetFile(field.GetFileUser(), table), table, HBSerialKey<5>(field.GetKey()));
    int const known = IsOutdated(field) ? 0 : tree.GetKinds() & DBIndexTree::GetKinds(field.GetOptions());
    int const missing = DBIndexTree::GetKinds(options) & ~known;
    // Whoever relies on one that is there already must not miss it in the midst of his commit. And within a commit nobody waits for others
    // a second time.
    bool const letsCommitsPass =
        !IsTempTableKey(table) && !KeepsIndexes::IsHere() && (tree.GetKinds() & missing) == 0;
    DBError const error = BuildKinds(field, missing, letsCommitsPass ? &lock : nullptr);
    if (error == 0) NoteKinds(field, options);
    return error;
  }
  static void NoteKinds(DBField& field, std::uint32_t options) {
    if (!field.HasOptions(options)) field.OverrideOptions(field.GetOptions() | options, true);
  }

  static DBError Replace(DBField const& field, std::uint32_t options) {
    HBSerialKey<5> const table = field.GetFieldCatalog().GetTableKey();
    DBError const error =
        DropIndex(GetFile(field.GetFileUser(), table), table, HBSerialKey<5>(field.GetKey()), kAllKinds);
    return error != 0 ? error : BuildKinds(field, DBIndexTree::GetKinds(options));
  }

  // With a lock only the beginning and the end keep commits off.
  static DBError BuildKinds(DBField const& field, int kinds, BuildLock* lock = nullptr) {
    if (kinds == 0) return 0;
    DBFileUser& fileUser = field.GetFileUser();
    HBSerialKey<5> const table = field.GetFieldCatalog().GetTableKey();
    DBRidList& rows = IsTempTableKey(table) ? fileUser.GetTableProxy(table).GetMasterRecList()
                                            : fileUser.GetMainFile()->GetMasterRecList(table);
    if (!IsTempTableKey(table)) fileUser.GetMainFile()->GetTableFacts(table).SetHasNoIndex(false);
    Task task(kIndexing, Task::kCancellable, 0, rows.GetCount());
    task.Begin(field.GetName());
    HBSerialKey<5> const key(field.GetKey());
    auto const built = static_cast<std::uint8_t>(kinds);
    if (!lock)
      return DBIndexTree(GetFile(fileUser, table), table, key).Build(fileUser, field, rows, built, task);
    auto const notes = std::make_shared<DBIndexNotes>(key, built);
    DBIndexBuild build(fileUser.GetMainFile(), fileUser, field, table, rows, built, {}, notes.get());
    struct Noting {
      ~Noting() { facts.SetIndexNotes(nullptr); }
      DBTableFacts& facts;
    } const noting{fileUser.GetMainFile()->GetTableFacts(table)};
    noting.facts.SetIndexNotes(notes);
    lock->LetCommitsPass();
    return build.Run(task, [lock] { return lock->KeepCommitsOff(); });
  }
};

}  // namespace

void InstallIndexes() {
  static auto& indexes = *new Indexes;
  DBIndexContext::Install(&indexes);
  DBRecordFollower::Install(IndexFollower::Make);
}

}  // namespace Velmar
