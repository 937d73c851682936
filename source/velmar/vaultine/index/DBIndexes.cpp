#include "vaultine/index/DBIndexes.h"

#include "DBFieldCatalog.h"
#include "DBFile.h"
#include "DBFileUser.h"
#include "DBRidList.h"
#include "DBTableProxy.h"
#include "support/Task.h"
#include "vaultine/index/DBIndexKeys.h"
#include "vaultine/locks/DBLock.h"
#include "vaultine/records/DBRecordValues.h"
#include "vaultine/schema/DBSchemaContext.h"

namespace Velmar {

namespace {

HBFile* GetFile(DBFileUser& fileUser, HBSerialKey<5> const& table) {
  return IsTempTableKey(table) ? fileUser.GetTempFile() : fileUser.GetMainFile();
}

// The index of one field during a commit.
class FollowedIndex {
public:
  FollowedIndex(DBFileUser& fileUser, DBFieldCatalog& fields, DBIndexTree const& tree,
                HBSerialKey<5> const& key, std::uint8_t kinds)
      : FollowedIndex(fileUser, DBField(fields, key), tree, kinds) {}

  void Note(DBRecordChange const& change) {
    if (change.before && change.after && !IsAmong(change.changed)) return;
    std::uint64_t const row = change.row.GetValue();
    if (change.before) Read(*change.before, mBefore);
    if (change.after) Read(*change.after, mAfter);
    if (!change.before) {
      mAfter.AddTo(mChanges, row, true);
    } else if (!change.after) {
      mBefore.AddTo(mChanges, row, false);
    } else {
      mAfter.AddDifferenceTo(mChanges, row, mBefore);
    }
  }
  void Apply() {
    mChanges.Sort();
    mTree.Apply(mChanges);
    mChanges.Clear();
  }

private:
  FollowedIndex(DBFileUser& fileUser, DBField const& field, DBIndexTree const& tree, std::uint8_t kinds)
      : mKey(field.GetKey()),
        mType(field.GetDataType()),
        mRepeats(field.GetMaxRepetitions() > 1),
        mTree(tree),
        mBefore(field, kinds, fileUser.GetLocale()),
        mAfter(mBefore) {}

  bool Owns(HBAbstractKey const& value) const {
    HBKey<10> owner;
    std::int16_t repetition = 1;
    DBFieldSpec::ExtractRepetition(value, owner, repetition);
    return owner == mKey;
  }
  bool IsAmong(std::span<HBKey<15> const> changed) const {
    return std::any_of(changed.begin(), changed.end(), [this](HBKey<15> const& key) { return Owns(key); });
  }
  void Read(DBRecordValues const& values, DBIndexKeys& keys) {
    keys.Clear();
    HBKey<15> key(mKey);
    if (values.Get(*mValue, key, mType, 0) == 0) keys.Add(*mValue);
    while (mRepeats && values.GetNext(key) && Owns(key)) {
      if (values.Get(*mValue, key, mType, 0) == 0) keys.Add(*mValue);
    }
    keys.Finish();
  }

  HBSerialKey<5> const mKey;
  DBDataType const mType;
  bool const mRepeats;
  DBIndexTree mTree;
  DBIndexKeys mBefore;
  DBIndexKeys mAfter;
  DBIndexChanges mChanges;
  DBTempDataPtr mValue;
};

class IndexFollower : public DBRecordFollower {
public:
  static std::unique_ptr<DBRecordFollower> Make(DBFileUser& fileUser, HBSerialKey<5> const& table,
                                                std::uint32_t /*transaction*/) {
    auto follower = std::make_unique<IndexFollower>();
    DBFieldCatalog& fields = fileUser.GetTableProxy(table).GetFieldCatalog();
    HBFile* const file = GetFile(fileUser, table);
    HBKey<10> path;
    path.Concat(table, KIndex);
    // Those that the file has: what a definition asks for may not be built yet.
    HBPosition indexes;
    if (!indexes.GetAnchor(file, path)) return nullptr;
    for (HBKey<255> key; indexes.GetNext(key) != HBPosition::kNoNode;) {
      HBSerialKey<5> const field(key);
      DBIndexTree const tree(file, table, field);
      std::uint8_t const kinds = tree.GetKinds();
      if (kinds != 0)
        follower->mIndexes.push_back(std::make_unique<FollowedIndex>(fileUser, fields, tree, field, kinds));
    }
    return follower->mIndexes.empty() ? nullptr : std::move(follower);
  }

  // Making keys takes most of the time, so it is done before the commit has the file.
  DBError Check(DBRecordChange const& change) override {
    for (auto const& index : mIndexes) index->Note(change);
    return 0;
  }
  void Follow(DBRecordChange const& /*change*/) override {
    if (std::exchange(mIsDone, true)) return;
    for (auto const& index : mIndexes) index->Apply();
  }

private:
  std::vector<std::unique_ptr<FollowedIndex>> mIndexes;
  bool mIsDone = false;
};

// Builds indexes that somebody turns out to need. Commits share the lock of a table's indexes, so none of
// them comes between the records that are read and the index that is made of them.
class Indexes : public DBIndexContext {
public:
  DBError Build(DBField const& field, std::uint32_t options) override {
    DBFileUser& fileUser = field.GetFileUser();
    HBSerialKey<5> const table = field.GetFieldCatalog().GetTableKey();
    DBLockUser const user(fileUser, 0);
    HBKey<20> definition;
    definition.Concat(table, KCatalog, KItems, field.GetKey());
    DBLock editing(user, DBLock::MakePath(fileUser, definition), kDBLockW);
    if (DBError const error = editing.Lock(0); error != 0)
      return error == kConflict ? DBError(kFieldInUse) : error;
    DBError error;
    {
      HBKey<15> path;
      path.Concat(table, KIndex, KEnd);
      DBLock commits(user, DBLock::MakePath(fileUser, path), kDBLockX);
      error = commits.Lock(0xFFFFFFFF);
      if (error == 0) {
        error = BuildKinds(fileUser, field, table, DBIndexTree::GetKinds(options));
        static_cast<void>(commits.Unlock(0));
      }
    }
    if (error == 0) {
      DBField changed(field.GetFieldCatalog(), field.GetKey());
      changed.OverrideOptions(changed.GetOptions() | (options & DBField::kIndexMask), true);
    }
    constexpr std::uint32_t kFieldChanged = 0x205;
    static_cast<void>(editing.Unlock(kFieldChanged));
    return error;
  }

  DBError Rebuild(DBField const& field) override {
    DBFileUser& fileUser = field.GetFileUser();
    HBSerialKey<5> const table = field.GetFieldCatalog().GetTableKey();
    DBIndexTree(GetFile(fileUser, table), table, HBSerialKey<5>(field.GetKey())).Delete(kAllKinds);
    std::uint8_t const kinds = field.Exists() ? DBIndexTree::GetKinds(field.GetOptions()) : std::uint8_t{0};
    return kinds == 0 ? DBError() : BuildKinds(fileUser, field, table, kinds);
  }

private:
  enum : int { kFieldInUse = 303, kConflict = 8003 };
  static constexpr std::uint8_t kAllKinds = 0x0F;
  static constexpr int kBuildingTask = 131;

  static DBError BuildKinds(DBFileUser& fileUser, DBField const& field, HBSerialKey<5> const& table,
                            std::uint8_t kinds) {
    DBIndexTree tree(GetFile(fileUser, table), table, HBSerialKey<5>(field.GetKey()));
    DBRidList& rows = IsTempTableKey(table) ? fileUser.GetTableProxy(table).GetMasterRecList()
                                            : fileUser.GetMainFile()->GetMasterRecList(table);
    Task task(kBuildingTask, Task::kCancellable, 0, rows.GetCount());
    task.Begin(field.GetName());
    return tree.Build(fileUser, field, rows, kinds & ~tree.GetKinds(), task);
  }
};

}  // namespace

void InstallIndexes() {
  static Indexes indexes;
  DBIndexContext::Install(&indexes);
  DBRecordFollower::Install(IndexFollower::Make);
}

}  // namespace Velmar
