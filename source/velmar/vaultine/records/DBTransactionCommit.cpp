#include <algorithm>
#include <functional>
#include <initializer_list>
#include <iterator>
#include <map>
#include <optional>
#include <utility>

#include "DBFieldCatalog.h"
#include "DBTaskKind.h"
#include "support/Application.h"
#include "support/MemoryReserve.h"
#include "support/Task.h"
#include "support/Thread.h"
#include "vaultine/files/DBRowLocks.h"
#include "vaultine/frame/DBMesg.h"
#include "vaultine/index/KeepsIndexes.h"
#include "vaultine/locks/DBLockMgr.h"
#include "vaultine/records/CommitChecks.h"
#include "vaultine/records/DBDependents.h"
#include "vaultine/records/DBRowReader.h"
#include "vaultine/records/DBUniqueValues.h"
#include "vaultine/records/RelatedMoment.h"
#include "vaultine/records/TransactionRecords.h"
#include "vaultine/schema/DBPatience.h"
#include "vaultine/schema/KeptNotices.h"
#include "vaultine/storage/HBTranLogSeam.h"

namespace Velmar {

namespace {

constexpr std::uint32_t kMostWait =
    10;  // seconds for locks that a commit needs: two commits may wait for each other
constexpr int kMostAttempts = 10;  // while others change the rules each time

}  // namespace

// Formulas and handlers ask the application while the commit goes through what it holds. Who gives that up then has it gone at the end.
// And who wants to copy one of its files there would wait for the end of the commit.
struct DBTransaction::Committing final : KeepsCopiesOff {
  explicit Committing(DBTransaction& ofWhom) noexcept : KeepsCopiesOff(nullptr), transaction(ofWhom) {
    transaction.mIsCommitting = true;
  }
  ~Committing() override {
    transaction.mIsCommitting = transaction.mIsStoring = false;
    if (std::exchange(transaction.mIsGivenUp, false)) transaction.Abort();
  }
  bool AreOf(DBFile const* file) const noexcept override {
    return transaction.mIsCommitting &&
           std::any_of(transaction.mFiles.begin(), transaction.mFiles.end(),
                       [&](auto const& each) { return each->fileUser->GetMainFile() == file; });
  }
  DBTransaction& transaction;
};

DBError DBTransaction::Commit(InteractiveErrorHandler* handler, bool validateAll, bool dropFailed) {
  if (mIsCommitting || mIsEnding || mMemory->uses != 0) return kErrorInUse;
  mAbortedRows = 0;
  if (mIsInvalid) return kErrorLocksLost;  // perhaps all that was entered has lost its place
  if (mRowCount == 0) {
    mUndo.clear();
    Reset();
    return 0;
  }
  Silence::EndOwn();
  KeptNotices const kept(KeptNotices::kOfCatalogs);  // whoever checks records may need an index
  // All who commit to several files take their locks in one order, and so do not wait for each other.
  mFiles.sort([](auto const& a, auto const& b) {
    return std::less<>()(a->fileUser->GetMainFile(), b->fileUser->GetMainFile());
  });
  // Short commits are over before anybody could see them.
  constexpr std::int64_t kFewRows = 200;
  std::optional<Task> task;
  if (mRowCount > kFewRows) task.emplace(kCommittingRecords, Task::kCancellable, 0, mRowCount);
  if (task) task->Begin();
  Terms terms{handler, validateAll, dropFailed, mAllowsDirtyWrites, task ? &*task : nullptr};
  Refusal refusal;
  {
    Committing const committing(*this);
    refusal = TryCommit(terms);
    for (int attempt = 1; refusal.isByHost && MayTryAgain(terms, refusal.error, attempt); ++attempt) {
      if (attempt == kMostAttempts) {
        refusal.error = kErrorSchemaInUse;
        break;
      }
      refusal = TryCommit(terms);
    }
  }
  MemoryReserve const reserve;  // who heard of an error would store the same once more
  if (refusal.error != 0 && dropFailed && mRowCount != 0) {
    std::int64_t const dropped = mAbortedRows;
    Abort();
    mAbortedRows += dropped;
  }
  if (mRowCount == 0) {
    mUndo.clear();
    Reset();
  }
  return refusal.error;
}

// The steps. Each requires that those before it have succeeded, and all that can be refused here comes before the first byte changes.
// Whichever fails, what is not stored is held at the end as it was before.
DBTransaction::Refusal DBTransaction::TryCommit(Terms& terms) {
  struct Checking {
    ~Checking() {
      if (isDone) return;
      MemoryReserve const reserve;  // it was broken off for want of it
      transaction.RollBackSources();
      static_cast<void>(transaction.LetGo());
    }
    DBTransaction& transaction;
    bool isDone = false;
  };
  constexpr std::uint32_t kJustNow = 250;  // milliseconds
  Tick const begin = Tick::CurrentTick();
  if (DBError const loss = mFiles.size() > 1 ? File::WaitForHosts(*this) : DBError(); loss != 0)
    return {loss};
  Checking checking{*this};
  // Until the end nobody else brings the same.
  DBUniqueValues uniqueValues(*this, true);
  Refusal refusal;
  DBError& error = refusal.error;
  bool hasRecords = false;  // also those that sources have saved by now
  do {
    mIsStoring = false;
    error = CheckRecords(terms, uniqueValues);
    mIsStoring = true;
    terms.mustRepeat = false;
    hasRecords = hasRecords || mRowCount != 0;
    if (error != 0 || !hasRecords || mIsGivenUp) break;
    uniqueValues.Lend();
    error = WriteToSources(terms, uniqueValues);
  } while (error == 0 && terms.mustRepeat && !mIsGivenUp);
  checking.isDone = true;
  MemoryReserve const reserve;  // what is half stored or locked would stay so
  if (error == 0 && hasRecords && !mIsGivenUp) error = LockPlaces();
  // One that has gone unnoticed meanwhile shows before another one has stored its part.
  bool isAnyPaused = false;  // by now that has to be waited for
  if (error == 0 && HasSeveralHosts() && begin.DiffCurrentmSecs() > kJustNow)
    error = File::AskHosts(*this, isAnyPaused);
  if (mIsGivenUp) error = kErrorCancelled;
  if (error == 0 && hasRecords) refusal = StoreInPlaces(terms);
  if (error != 0) RollBackSources();
  DBError const failure = LetGo();
  mIsStoring = false;
  return error != 0 ? refusal : Refusal{failure};
}

// A host has no word for why it refuses. So what it looks at is looked at here, too, by the rules that have come along with its
// answer. Whether there is a reason to ask it again; else the error may say more by now.
bool DBTransaction::MayTryAgain(Terms& terms, DBError& error, int attempt) {
  constexpr int kMostUnexplained = 3;
  if (error != kErrorTableInUse && error != kErrorLockConflict) return false;
  std::int64_t const dropped = mAbortedRows;
  std::size_t const hadLetPass = terms.letPass.size();
  bool hasOtherRules = false;
  for (auto const& file : mFiles) hasOtherRules = file->fileUser->FollowSchema() || hasOtherRules;
  DBUniqueValues uniqueValues(*this, false);
  DBError found = ValidateRecords(terms, uniqueValues, true);
  if (found == 0 && !terms.letPass.empty()) {
    found = ForEachFile(
        mFiles, [&](File& file) { return file.ValidateForHost(*this, terms.dropFailed, uniqueValues); });
  }
  if (found != 0) {
    error = found;
    return false;
  }
  // What the host has found may be over, such as a value that somebody else has changed since. And while an index is built anew its values
  // don't show here.
  bool const mayBeOver = error == kErrorTableInUse && attempt < kMostUnexplained;
  return mayBeOver || hasOtherRules || mAbortedRows != dropped || terms.letPass.size() != hadLetPass;
}

bool DBTransaction::HasSeveralHosts() const {
  return std::count_if(mFiles.begin(), mFiles.end(), [](auto const& file) { return file->IsAtHost(); }) > 1;
}

// --- Places ------------------------------------------------------------------------------------------------

// Each host, each external source and each file of this process is a place, and gets its part of a commit as a whole.

// Takes all that a commit needs of other users here; when it fails, LetGo gives that back. Requires that nobody is asked or told
// anything until then: a person may take long to answer, and a find for what he is shown may wait for these locks.
DBError DBTransaction::LockPlaces() {
  DBError error = File::LockOutCopiesOfAll(*this);
  if (error == 0) error = ForEachFile(mFiles, [this](File& file) { return LockForCommit(file); });
  if (error == 0) error = ForEachFile(mFiles, [this](File& file) { return LockIndexes(file); });
  return error == 0 ? ForEachFile(mFiles, [](File& file) { return file.TakeRoom(); }) : error;
}

DBError DBTransaction::File::AskHosts(DBTransaction const& transaction, bool& isAnyPaused) {
  return ForEachFile(transaction.mFiles, [&](File const& file) -> DBError {
    DBFileUser& fileUser = *file.fileUser;
    if (!file.IsAtHost() || !file.HasChanges(nullptr)) return 0;
    if (!fileUser.HasFile()) return fileUser.WhyClosed();
    PausingThreads::Forget(*fileUser.GetMainFile());  // who is just hearing news asks for none
    fileUser.GetHost()->TakeNews();
    if (!fileUser.HasFile()) return fileUser.WhyClosed();
    isAnyPaused = isAnyPaused || PausingThreads::HaveAny(*fileUser.GetMainFile());
    return 0;
  });
}

// One who stands still counts as lost only after a minute and a half, and one whose file is paused, for a backup perhaps, stores nothing
// for as long as that takes. Meanwhile nothing else is to be kept from others.
DBError DBTransaction::File::WaitForHosts(DBTransaction const& transaction) {
  constexpr std::int32_t kPause = 100;  // milliseconds
  std::optional<Task> task;
  for (;;) {
    bool isAnyPaused = false;
    DBError const error = AskHosts(transaction, isAnyPaused);
    if (error != 0 || !isAnyPaused) return error;
    if (!task) task.emplace(kCommittingRecords, Task::kCancellable, 0, 0).Begin();
    if (!task->Continue()) return DBError(task->GetError());
    if (transaction.mIsGivenUp) return kErrorCancelled;
    Thread::Sleep(kPause);
  }
}

// Requires all locks, and that nothing here has a reason to refuse. Hosts and sources may have one nevertheless, and so they come
// first; a file of this process refuses only when its disk has failed.
// As long as no place has stored its part, the first that refuses ends it, and nothing has changed anywhere. What was stored can't
// be taken back: from then on all others get their parts, and only what a place refuses stays held.
DBTransaction::Refusal DBTransaction::StoreInPlaces(Terms const& terms) {
  struct Place {
    File* file;
    RefCountedObjPtr<DBDataSource> source;
    bool hasChanges;
  };
  std::vector<Place> places;
  auto const add = [&](File& file, RefCountedObjPtr<DBDataSource> const& source) {
    places.push_back({&file, source, file.HasChanges(source.get())});
  };
  for (auto const& file : mFiles) {
    file->outcome.reset();
    if (file->IsAtHost()) add(*file, nullptr);
  }
  for (auto const& file : mFiles) {
    for (auto const& source : file->GetSources()) add(*file, source);
  }
  for (auto const& file : mFiles) {
    if (!file->IsAtHost()) add(*file, nullptr);
  }
  // Those where records are only held come last: having stored nothing, they are no reason to go on when another one refuses.
  std::stable_partition(places.begin(), places.end(), [](Place const& place) { return place.hasChanges; });
  Refusal refusal;
  bool isBegun = false;
  std::optional<File::Joint> joint;
  for (auto const& [file, source, hasChanges] : places) {
    if (refusal.error != 0 && !isBegun) break;
    bool const isAtHost = !source && file->fileUser->IsRemote();
    bool const isHere = !source && !isAtHost && hasChanges;
    if (!isHere || !file->isJoint) joint.reset();  // the last of them is stored
    if (isHere && !joint && mFiles.size() > 1) {
      joint.emplace(*this);
      // Until now anybody could close one of them, and now he waits.
      if (!isBegun) refusal.error = ForEachFile(mFiles, [](File const& each) { return each.WhyClosed(); });
      if (refusal.error != 0 && !isBegun) break;
      if (!file->isJoint) joint.reset();  // it is closed, and waits for others where they store it
    }
    auto const store = [&, &file = file, &source = source] {
      return source     ? source->FinishTransaction(mId, false)
             : isAtHost ? StoreAtHost(*file, terms)
                        : Store(*file);
    };
    auto const mayHaveStored = [this, &file = file, &source = source] {
      return source ? source->MayHaveSaved(mId) : file->mayBeStored;
    };
    DBError const error = hasChanges ? mMemory->permits.Spend(store, mayHaveStored) : store();
    // Nor are they a reason to tell of a failure when all changes are stored: nothing is missing there.
    if (error == 0 || (isBegun && !hasChanges)) {
      isBegun = file->NoteStored(source.get()) || isBegun;
    } else if (refusal.error == 0) {
      refusal = {error, isAtHost};
    }
  }
  return refusal;
}

// What is stored leaves the transaction. The rest is held as it was before the commit, and can be tried again when its place wants
// it, or is back. Answers why something that is stored may be lost nevertheless.
DBError DBTransaction::LetGo() {
  bool isAnyStored = false;
  bool isAnyHeld = false;
  for (auto const& file : mFiles) {
    file->room.reset();
    UnlockIndexes(*file);
    for (auto& [key, table] : file->tables) {
      (table.isStored ? isAnyStored : isAnyHeld) = true;
      if (table.isStored) Release(table);
    }
  }
  DBError error;
  for (auto const& file : mFiles) {
    if (isAnyStored && file->ChangesFile() && !file->fileUser->IsRemote() && !file->IsHeld())
      error.Set(HardenChanges(*file->fileUser->GetMainFile()));
  }
  if (!isAnyHeld) {
    mRowCount = 0;
    mIsGivenUp = false;  // too late
    return error;
  }
  if (isAnyStored) DropStored();
  for (auto const& file : mFiles) {
    UnlockAfterFailure(*file);
    file->AllowCopies(*this);
  }
  return error;
}

void DBTransaction::DropStored() {
  mUndo.clear();
  mLastProxy = nullptr;
  ReleaseTables(kOfStored);
  for (auto const& file : mFiles) {
    std::erase_if(file->tables, [&](auto const& each) {
      if (each.second.isStored) mRowCount -= static_cast<std::int64_t>(each.second.GetCount());
      return each.second.isStored;
    });
  }
  std::erase_if(mFiles, [](auto const& file) { return file->tables.empty(); });
}

// --- External sources --------------------------------------------------------------------------------------

namespace {

bool Says(DBError const& error, std::initializer_list<char16_t const*> parts) {
  if (error != kErrorExternalDatabase) return false;
  unistring const text = ErrorString(error).GetText();
  return std::any_of(parts.begin(), parts.end(),
                     [&](char16_t const* part) { return text.find(part) != unistring::npos; });
}

bool IsPlaceLost(DBError const& error) { return error == kErrorConnectionLost || error == kErrorHostLost; }

}  // namespace

// Only sources know which records need each other. What they refuse for want of another one is tried again behind the others.
class DBTransaction::SourceWriter {
public:
  SourceWriter(DBTransaction& transaction, Terms& terms, bool savesEachAlone)
      : mTransaction(transaction),
        mTerms(terms),
        mOverwrites(terms.overwrites),
        mSavesEachAlone(savesEachAlone) {}
  DBError Write();

private:
  static constexpr int kBeforeAll = -1;
  static constexpr int kMostTurns = 50;  // else a long chain would take for ever

  DBError WriteTurn();
  DBError WriteRow(File& file, Table& table, DBRecordChange const& change);
  DBError Send(Table const& table, DBRecordChange const& change, bool overwrites);
  DBError Settle(File& file, Table& table, DBRecordChange const& change, DBError const& refused);
  bool IsNow(Table const& table, DBRecordChange const& change) const {
    auto const known = mMoved.find({&table, change.row.GetValue()});
    int const turn = known != mMoved.end() ? known->second : 0;
    return mNow == (change.after ? turn : mDeletions + turn);
  }
  bool Move(Table const& table, DBRecordChange const& change, DBError const& refused);

  DBTransaction& mTransaction;
  Terms& mTerms;
  bool const mOverwrites;
  bool const mSavesEachAlone;  // and leaves out those that are refused
  int mNow = 0;
  int mDeletions = 0;  // the turn with which they begin
  bool mMayWait = true;
  bool mHasWritten = false;
  bool mHasWaiting = false;
  bool mHasDeleted = false;
  bool mMustBeginAnew = false;
  std::map<std::pair<Table const*, std::uint64_t>, int> mMoved;
};

// They have the changes then, and nobody sees them before they are finished there. A source may let us wait for others, who would
// wait for our locks here: so it comes before these. And nobody waits there for the answer of a person.
DBError DBTransaction::WriteToSources(Terms& terms, DBUniqueValues& uniqueValues) {
  MemoryReserve const reserve;  // what is saved there would still be held here
  bool const overwrites = terms.overwrites;
  bool hasSource = false;
  for (auto const& file : mFiles) {
    for (auto& [key, table] : file->tables) {
      RefCountedObjPtr<DBDataSource> const former =
          std::exchange(table.source, table.proxy->GetForeignDataSource());
      // Not when the reference is edited: who repairs that would wait for a database that no longer answers.
      if (former && table.source && former != table.source) table.source->TakeDoubtsOf(*former, mId);
      hasSource = hasSource || table.source;
    }
  }
  if (!hasSource) return 0;
  bool isRefused = false;  // by a source: else it is the file that can't have its part
  DBError error = WriteBesideCopies([&] {
    DBError const refused = SourceWriter(*this, terms, false).Write();
    isRefused = refused != 0;
    return refused;
  });
  // A source that is lost amid records that are saved each alone keeps a part of them, and who tries again changes these twice. So
  // they go there together, unless some are refused.
  bool const savesEachAlone = isRefused && terms.dropFailed && !IsPlaceLost(error) && !mIsGivenUp;
  if (savesEachAlone) {
    RollBackSources();
    error = SourceWriter(*this, terms, true).Write();
  }
  for (auto const& file : mFiles) {
    for (auto const& [key, table] : file->tables) {
      if (error == 0 && !savesEachAlone && table.HasOtherSource()) error = kErrorConnectionLost;
    }
  }
  if (error != kErrorChangedMeanwhile || !terms.handler || overwrites) return error;
  RollBackSources();
  uniqueValues.TakeBack();
  terms.Ask(*this, [&] { terms.handler->Process(error); });
  terms.overwrites = terms.mustRepeat = error == 0;
  return error;
}

// A source may take long, and all others of a file would wait behind whoever wants to copy it meanwhile. Nor does anybody keep what he
// has locked there for as long as a copy or a pause takes.
DBError DBTransaction::WriteBesideCopies(std::function<DBError()> const& write) {
  constexpr std::uint32_t kShortWait = 1;  // seconds, for those who only read
  for (;;) {
    DBError error = File::LockOutCopiesOfAll(*this);
    for (auto const& file : mFiles) file->AllowCopies(*this);
    if (error == 0) error = write();
    if (error != 0) return error;
    error = ForEachFile(mFiles, [this](File& file) { return file.LockOutCopies(*this, kShortWait); });
    if (error != kErrorLockConflict) return error;
    // What can't be taken back would be there twice. So that is kept until the copy is done.
    for (auto const& file : mFiles) {
      for (auto const& source : file->GetSources()) {
        if (!source->TakesBack(mId)) return 0;
      }
    }
    RollBackSources();
  }
}

DBError DBTransaction::SourceWriter::Write() {
  DBError error = WriteTurn();
  while (error == 0 && mHasWaiting) {
    mMayWait = mHasWritten && mNow < kMostTurns;
    ++mNow;
    error = WriteTurn();
  }
  if (error != 0 || !mMustBeginAnew || mSavesEachAlone) return error;
  mMayWait = false;
  int const last = mNow + 1;
  for (;;) {
    mTransaction.RollBackSources();
    mNow = kBeforeAll;
    while ((error = WriteTurn()) == 0 && mNow < mDeletions + last) ++mNow;
    if (error != kErrorExternalDatabase || mNow != kBeforeAll) return error;
    // It is to belong to a new one. So it comes behind that, and what is deleted behind both.
    for (auto& [row, turn] : mMoved) {
      if (turn == kBeforeAll) turn = last;
    }
    mDeletions = last + 1;
  }
}

DBError DBTransaction::SourceWriter::WriteTurn() {
  mHasWritten = false;
  mHasWaiting = false;
  for (auto const& file : mTransaction.mFiles) {
    for (auto& [key, table] : file->tables) {
      if (!table.proxy->IsForeignTable()) continue;
      // Another record may get what a deleted one had.
      for (bool const deletes : {true, false}) {
        if (deletes && table.deleted == 0) continue;
        DBError const error = table.ForEachChange(
            [&, &table = table](SourceWriter& writer, DBRecordChange const& change) {
              bool const isNow = deletes == (change.after == nullptr) && writer.IsNow(table, change);
              return isNow ? writer.WriteRow(*file, table, change) : DBError();
            },
            *this);
        if (error != 0) return error;
      }
    }
  }
  return 0;
}

DBError DBTransaction::SourceWriter::WriteRow(File& file, Table& table, DBRecordChange const& change) {
  if (mTransaction.mIsGivenUp) return kErrorCancelled;
  DBError const refused = Send(table, change, mOverwrites);
  if (refused != 0 && Move(table, change, refused)) return 0;
  mHasWritten = mHasWritten || refused == 0;
  if (mSavesEachAlone && !IsPlaceLost(refused)) return Settle(file, table, change, refused);
  mHasDeleted = mHasDeleted || !change.after;
  return refused;
}

// Whoever is asked may lead its reference elsewhere. Then one source would have half of the commit, and another one the rest.
DBError DBTransaction::SourceWriter::Send(Table const& table, DBRecordChange const& change, bool overwrites) {
  if (!mSavesEachAlone && table.HasOtherSource()) return kErrorConnectionLost;
  RefCountedObjPtr<DBDataSource> const source(table.proxy->GetForeignDataSource());
  std::uint32_t const flags = (overwrites ? std::uint32_t{DBDataSource::kOverwrite} : 0) |
                              (mSavesEachAlone     ? std::uint32_t{DBDataSource::kEachAlone}
                               : mTerms.dropFailed ? std::uint32_t{DBDataSource::kTakesBack}
                                                   : 0);
  auto const write = [&] {
    return source->ValidateRow(mTransaction.mId, table.proxy->GetTableKey(), change, flags);
  };
  if (!mSavesEachAlone) return write();
  return mTransaction.mMemory->permits.Spend(write, [&] { return source->MayHaveSaved(mTransaction.mId); });
}

// Records of which each stands for itself are saved there at once, and no longer held here. The handler hears why one is refused,
// as it does of the engine's own checks; a source that can't be reached refuses none.
DBError DBTransaction::SourceWriter::Settle(File& file, Table& table, DBRecordChange const& change,
                                            DBError const& refused) {
  bool isSaved = refused == 0;
  if (!isSaved && mTerms.handler) {
    DBError answer = refused;
    mTerms.Ask(mTransaction, [&] { TellApplication([&] { mTerms.handler->Process(answer); }); });
    if (mTransaction.mIsGivenUp) return kErrorCancelled;
    if (refused == kErrorChangedMeanwhile && answer == 0) {
      mTerms.overwrites = true;
      if (mTerms.mustRepeat) return 0;  // it is written once more, as it is by now
      isSaved = Send(table, change, true) == 0;
    }
  }
  if (!isSaved) ++mTransaction.mAbortedRows;
  DBHeldRow* const held = table.Find(change.row.GetValue());
  if (!held) return 0;  // whoever was asked has given it up
  if (!isSaved) {
    mTransaction.DropRow(file, table, *held);
    return 0;
  }
  DeleteCopies(*table.proxy, *held);
  CountChange(table, held->state, -1);
  table.Remove(held->row);
  --mTransaction.mRowCount;
  table.proxy->TouchDirtyCount();  // cursors stand on what was held of it
  mTransaction.mLastProxy = nullptr;
  return 0;
}

// False: it is refused.
bool DBTransaction::SourceWriter::Move(Table const& table, DBRecordChange const& change,
                                       DBError const& refused) {
  if (!mMayWait) return false;
  // It may have gone with a deleted one, to which it belongs no longer.
  bool const isGone = refused == kErrorChangedMeanwhile && mHasDeleted;
  // In whichever language. MySQL and Oracle take back the refused statement alone. SQL Server may end its transaction with it, and
  // forget what came before.
  bool const isTakenBack = Says(refused, {u"foreign key", u"ORA-02291", u"ORA-02292"});
  if (!isGone && !isTakenBack && !Says(refused, {u"FOREIGN KEY", u"REFERENCE"})) return false;
  mMoved[{&table, change.row.GetValue()}] = isGone ? kBeforeAll : mNow + 1;
  mHasWaiting = mHasWaiting || !isGone;
  mMustBeginAnew = mMustBeginAnew || !isTakenBack;
  return true;
}

void DBTransaction::RollBackSources() {
  for (auto const& file : mFiles) {
    for (auto const& source : file->GetSources())
      static_cast<void>(
          source->FinishTransaction(mId, true));  // what it doesn't know by now it can't save either
  }
}

// Those that have records of the transaction, each once.
std::vector<RefCountedObjPtr<DBDataSource>> DBTransaction::File::GetSources() const {
  std::vector<RefCountedObjPtr<DBDataSource>> sources;
  for (auto const& [key, table] : tables) {
    if (table.source && std::find(sources.begin(), sources.end(), table.source) == sources.end())
      sources.push_back(table.source);
  }
  return sources;
}

// --- Checks ------------------------------------------------------------------------------------------------

// Of all records, by the rules that hold now. What is calculated or entered with a commit is there then. When it fails nothing is
// given up but what its caller wants to drop.
DBError DBTransaction::CheckRecords(Terms& terms, DBUniqueValues& uniqueValues) {
  DBError error = ForEachFile(mFiles, [this](File& file) { return file.FinishImport(*this); });
  if (error == 0) error = Calculate();
  if (error != 0) return error;
  for (auto const& file : mFiles) file->fileUser->FollowSchema();
  CommitChecks const checks([&] {
    uniqueValues.Release();
    for (auto const& file : mFiles) file->AllowCopies(*this);
    terms.mustRepeat = true;
  });
  auto const enterAwaited = [this] {
    return ForEachFile(mFiles, [this](File& file) { return file.EnterAwaited(*this); });
  };
  // Whoever hears of what is entered may change others each time.
  std::uint64_t changes = 0;
  for (int attempt = 0;
       error == 0 && (terms.mustRepeat || (attempt < kMostAttempts && changes != CountChanges()));
       ++attempt) {
    if (IsStoredInTurn()) uniqueValues.LookForHosts();
    error = enterAwaited();
    if (error == 0) error = ValidateRecords(terms, uniqueValues, false);
    if (error != 0 || mRowCount == 0) return error;
    changes = CountChanges();
    error = ForEachFile(mFiles, [this](File& file) { return file.Finish(*this); });
    if (error == 0) error = enterAwaited();  // a host may have told of an edit meanwhile
    if (error == 0)
      error =
          ForEachFile(mFiles, [&](File& file) { return file.ValidateEntered(*this, terms, uniqueValues); });
    if (error == 0) error = Calculate();
  }
  return error != 0 ? error : ForEachFile(mFiles, [](File& file) { return file.CheckLongValues(); });
}

// Grows as records come, change and go.
std::uint64_t DBTransaction::CountChanges() const {
  std::uint64_t changes = 0;
  for (auto const& file : mFiles) changes += file->CountChanges();
  return changes;
}

// What a lost host has goes on waiting for him.
DBError DBTransaction::Calculate() {
  Memory::Use const calculating(*this);
  for (auto const& file : mFiles) {
    for (auto& [key, table] : file->tables) {
      for (DBHeldRow* held = table.GetStale(); held && file->fileUser->HasFile(); held = table.GetStale()) {
        if (DBError const error = Calculate(*held); error != 0) return error;
      }
    }
  }
  return 0;
}

namespace {

// The fields that a commit checks.
std::vector<HBSerialKey<5>> GetRequiredFields(DBTableProxy& proxy, bool all) {
  std::vector<HBSerialKey<5>> required;
  DBFieldCatalog const& fields = proxy.GetFieldCatalog();
  if (!fields.Test(all ? DBFieldCatalog::kHasRequiredList : DBFieldCatalog::kHasRequiredBeginList))
    return required;
  HBKey<10> list(KRequired);
  if (!all) list.Append(KBegin);
  HBPosition position;
  HBKey<255> name;
  for (bool more = fields.GetDependencyListPos(position, list);
       more && position.GetNext(name) != HBPosition::kNoNode;) {
    if (!(name == KBegin)) required.emplace_back(name);
  }
  return required;
}

// Those of them whose values come or may change with the commit: its numbers, and what follows from these. When it was changed, and by
// whom, is no matter of checks.
std::vector<HBSerialKey<5>> TakeEnteredFields(DBTableProxy& proxy, std::vector<HBSerialKey<5>>& required) {
  DBFieldCatalog& catalog = proxy.GetFieldCatalog();
  std::vector<HBSerialKey<5>> entered;
  if (required.empty() || !catalog.Test(DBFieldCatalog::kHasModificationList)) return entered;
  HBPosition list;
  HBKey<255> place;
  DBDepend::DBTriggerRec trigger;
  for (bool more = catalog.GetDependencyListPos(list, KModification);
       more && trigger.ReadNext(list, place);) {
    auto const found = std::find(required.begin(), required.end(), trigger.field);
    if (found == required.end() || DBField(catalog, *found).HasOptions(DBField::kEnterVariable)) continue;
    entered.push_back(*found);
    required.erase(found);
  }
  std::sort(entered.begin(), entered.end());
  return entered;
}

}  // namespace

// The function of a formula that checks a record may change that or others. These are checked once more, but not all: it may note each
// time that it was called. But when failed records are given up, those of the tables before may have been valid only by them.
DBError DBTransaction::ValidateRecords(Terms& terms, DBUniqueValues& uniqueValues, bool areEntered) {
  std::uint64_t changes = 0;
  int attempt = 0;
  terms.mustRepeat = true;
  do {
    bool const checksAll = std::exchange(terms.mustRepeat, false);
    if (checksAll) uniqueValues.BeginAgain();
    // Before any lock that others wait for only a while. But no copy waits for the answers of a person.
    if (checksAll && !areEntered && !terms.handler) {
      if (DBError const error = File::LockOutCopiesOfAll(*this); error != 0) return error;
    }
    changes = CountChanges();
    std::optional<std::int64_t>
        dropped;  // with the first table, whose others have been checked again by then
    for (auto const& file : mFiles) {
      if (!file->fileUser->HasFile()) return file->fileUser->WhyClosed();
      for (auto& [key, table] : file->tables) {
        std::vector<HBSerialKey<5>> fields = GetRequiredFields(*table.proxy, terms.validateAll);
        if (!areEntered) table.enteredFields = TakeEnteredFields(*table.proxy, fields);
        DBError const error =
            file->Validate(*this, table, fields, terms, uniqueValues, terms.task, checksAll);
        if (error != 0) return error;
        if (!dropped) dropped = mAbortedRows;
      }
    }
    terms.mustRepeat = terms.mustRepeat || (dropped && dropped != mAbortedRows);
  } while (terms.mustRepeat || (changes != CountChanges() && ++attempt < kMostAttempts));
  return 0;
}

DBError DBTransaction::File::Validate(DBTransaction& transaction, Table& table,
                                      std::vector<HBSerialKey<5>> const& fields, Terms& terms,
                                      DBUniqueValues& uniqueValues, Task* task, bool checksAll) {
  // All begins anew, see CommitChecks. Until then a lock could wait for a copy that has begun meanwhile, and the commit would be refused.
  if (fields.empty() || (terms.mustRepeat && !terms.handler)) return 0;
  if (dynamic_cast<LetsAllPass*>(terms.handler)) return 0;
  DBRecordCursor cursor(*fileUser, table.proxy->GetTableKey());
  cursor.SetAccessFlags(kAsEngine);
  if (DBError const error = uniqueValues.Lock(cursor, fields, table); error != 0) return error;
  for (bool isDone = false; !isDone;) {
    isDone = true;
    for (DBHeldRow& held : table) {
      if (!checksAll && held.isChecked) continue;
      if (task && !task->ContinueIncrement(1)) return DBError(task->GetError());
      if (held.state == kDeleted) continue;
      cursor.Set(HBSerialKey<9>(held.row));
      held.isChecked = true;  // until somebody changes it, as its own check may do
      DBError const error = transaction.ValidateRow(cursor, fields, uniqueValues, terms);
      if (transaction.mIsGivenUp) return kErrorCancelled;
      if (terms.mustRepeat && !terms.handler) return 0;  // it has let others go on: see CommitChecks
      DBHeldRow* const failed = table.Find(held.row);    // null: whoever was asked has given it up
      if (error == 0 && failed) continue;
      // Nobody knows whether the others fail, either.
      if (DBError const loss = GetLoss(*table.proxy, error); loss != 0) return loss;
      // Nor whether somebody who is storing the same value will succeed.
      if ((failed && !terms.dropFailed) || error == kErrorLockConflict) return error;
      uniqueValues.Drop(*table.proxy, held.row);
      if (!failed) continue;
      // Before the next one is checked: of several that keep each other out one stays.
      transaction.mIsStoring = true;  // for whoever hears of it: he could bring others that fail for ever
      transaction.DropRow(*this, table, *failed);
      transaction.mIsStoring = false;
      ++transaction.mAbortedRows;
      isDone = false;
    }
    // They have their former values again, which others may have taken.
    isDone = isDone || terms.mustRepeat;
    if (isDone) continue;
    uniqueValues.BeginAgain();
    checksAll = true;
  }
  return 0;
}

// What has its value only now.
DBError DBTransaction::File::ValidateEntered(DBTransaction& transaction, Terms& terms,
                                             DBUniqueValues& uniqueValues) {
  for (auto& [key, table] : tables) {
    DBError const error = Validate(transaction, table, table.enteredFields, terms, uniqueValues, nullptr);
    if (error != 0) return error;
  }
  return 0;
}

// What holds for programs, too, a host lets nobody pass: anybody could ask him for that.
DBError DBTransaction::File::ValidateForHost(DBTransaction& transaction, bool dropFailed,
                                             DBUniqueValues& uniqueValues) {
  Terms terms{nullptr, false, dropFailed};
  for (auto& [key, table] : tables) {
    if (!fileUser->IsRemote() || table.proxy->HasOwnRecords()) continue;
    std::vector<HBSerialKey<5>> const fields = GetRequiredFields(*table.proxy, terms.validateAll);
    DBError const error = Validate(transaction, table, fields, terms, uniqueValues, nullptr);
    if (error != 0) return error;
  }
  return 0;
}

// With a handler all errors of the record are found first. It clears those that its user lets pass.
DBError DBTransaction::ValidateRow(DBRecordCursor& cursor, std::vector<HBSerialKey<5>> const& fields,
                                   DBUniqueValues& uniqueValues, Terms& terms) {
  std::vector<std::pair<DBFieldSpec, DBError>> found;
  DBError error = cursor.ValidateRow(GetModifiedFields(cursor), IsNew(cursor), fields, uniqueValues,
                                     terms.handler ? &found : nullptr);
  for (auto& [field, failure] : found) {
    if (error != 0 || mIsGivenUp) break;
    Terms::Failure const known(&cursor.GetTableProxy(), cursor.GetRowKey().GetValue(), field,
                               failure.GetCode());
    if (terms.letPass.contains(known)) continue;
    terms.mustRepeat = uniqueValues.Release() || terms.mustRepeat;
    terms.Ask(*this, [&, &field = field, &failure = failure] {
      ProcessFieldError(cursor.GetRecordFileUser(), field, terms.handler, failure);
    });
    error = failure;
    if (error == 0) terms.letPass.insert(known);
  }
  return error;
}

DBError DBTransaction::Validate(DBRecordCursor const& cursor, InteractiveErrorHandler* handler) {
  DBHeldRow const* const held = Find(cursor);
  if (!held || held->state == kNotHeld || held->state == kDeleted) return 0;
  DBTableProxy& proxy = cursor.GetTableProxy();
  std::vector<HBSerialKey<5>> fields = GetRequiredFields(proxy, true);
  if (fields.empty()) return 0;
  DBUniqueValues uniqueValues(*this, false);
  uniqueValues.AddThoseBefore(*held);
  DBRecordCursor own(cursor);
  own.SetAccessFlags(kAsEngine);
  if (held->state == kNew && !held->isEntered) {
    // What the commit enters it checks itself. A value that the record has already stays.
    auto const stays = [&](HBSerialKey<5> const& key) {
      DBField const field(proxy.GetFieldCatalog(), key);
      DBTempDataPtr value;
      return field.GetFieldType() == DBField::kDataField &&
             !field.HasAnyOfOptions(DBField::kReplaceExisting | DBField::kLookup) &&
             own.GetData(*value, DBFieldSpec(proxy.GetTableKey(), key), field, DBData::kPresenceOnly) !=
                 kErrorEmpty;
    };
    std::vector<HBSerialKey<5>> const entered = TakeEnteredFields(proxy, fields);
    std::copy_if(entered.begin(), entered.end(), std::back_inserter(fields), stays);
  }
  Terms terms{handler};
  return ValidateRow(own, fields, uniqueValues, terms);
}

DBError DBTransaction::File::FinishImport(DBTransaction& transaction) {
  for (auto& [key, table] : tables) {
    for (auto next = table.unfinished.begin(); next != table.unfinished.end();
         next = table.unfinished.erase(next)) {
      auto& [cursor, changed] = next->second;
      DBHeldRow const* const held = table.Find(next->first);
      if (!held || held->state == kDeleted) continue;
      unsigned const flags = DBDependents::kOnModify | (held->hasNumbers ? DBDependents::kKeepNumbers : 0u);
      DBError const error = DBTempDependents(cursor, changed).Eval(transaction, flags);
      if (!fileUser->HasFile()) return fileUser->WhyClosed();
      if (error != 0) return error;
    }
    if (DBError const error = FollowImport(transaction, table); error != 0) return error;
  }
  return 0;
}

// Calculates what an import hasn't asked for, and enters nothing.
DBError DBTransaction::File::FollowImport(DBTransaction& transaction, Table& table) {
  if (table.unfollowed.empty()) return 0;
  DBRecordCursor cursor(*fileUser, table.proxy->GetTableKey());
  cursor.SetAccessFlags(kAsEngine);
  cursor.SetAutoEntryEnabled(false);
  for (auto next = table.unfollowed.begin(); next != table.unfollowed.end();
       next = table.unfollowed.erase(next)) {
    cursor.Set(HBSerialKey<9>(*next));
    DBError error;
    for (DBFieldSpec const& entered : transaction.GetModifiedFields(cursor)) {
      DBHeldRow* const held = transaction.Find(cursor);  // a formula may have had it given up
      if (error != 0 || !held || cursor.SetupRow() != 0) break;
      error = cursor.GetDependencies().Follow(transaction, *held, entered);
    }
    if (!fileUser->HasFile()) return fileUser->WhyClosed();  // which keeps a record from being set up, too
    if (error != 0) return error;
  }
  return 0;
}

// As if its user had typed it.
static DBError EnterNumber(DBTransaction& transaction, DBRecordCursor& cursor, DBField const& field) {
  DBFieldSpec const spec(cursor.GetTableAliasKey(), HBSerialKey<5>(field.GetKey()));
  DBTempDataPtr value;
  if (cursor.GetData(*value, spec, field, DBData::kPresenceOnly) != kErrorEmpty) return 0;
  unistring number;
  DBError error = field.GenerateSerialValue(number);
  if (error == 0) error = value->SetAsText(number, cursor.GetRecordFileUser().GetLocale());
  return error != 0 ? error : cursor.PutData(transaction, *value, spec, field, nullptr, false);
}

// Whoever has edited the field since a record was made would leave it without a number.
DBError DBTransaction::File::EnterAwaited(DBTransaction& transaction) {
  for (auto& [key, table] : tables) {
    for (auto const& [number, last] : table.awaited) {
      DBField const field(table.proxy->GetFieldCatalog(), number);
      if (!field.HasOptions(DBField::kEnterSerial) || field.HasOptions(DBField::kEnterSerialOnCommit))
        continue;
      DBRecordCursor cursor(*fileUser, key);
      cursor.SetAccessFlags(kAsEngine);
      for (DBHeldRow const& held : table) {
        if (held.state != kNew || held.row > last) continue;
        cursor.Set(HBSerialKey<9>(held.row));
        DBError const error = EnterNumber(transaction, cursor, field);
        if (!fileUser->HasFile()) return fileUser->WhyClosed();
        if (error != 0) return error;
      }
    }
  }
  return 0;
}

// What is entered when a record is changed. One that can't have its number now would never get it.
DBError DBTransaction::File::Finish(DBTransaction& transaction) {
  for (auto& [key, table] : tables) {
    if (!table.proxy->GetFieldCatalog().Test(DBFieldCatalog::kHasModificationList)) continue;
    DBRecordCursor cursor(*fileUser, key);
    cursor.SetAccessFlags(kAsEngine);
    for (DBHeldRow& held : table) {
      bool const isDone = held.isFinished || held.isEntered;
      if (held.state == kDeleted || isDone || (held.state == kModified && held.IsEmpty())) continue;
      cursor.Set(HBSerialKey<9>(held.row));
      bool const entersData = !held.isImported;
      cursor.SetAutoEntryEnabled(entersData);
      unsigned const flags = DBDependents::kOnModify | (held.hasNumbers ? DBDependents::kKeepNumbers : 0u);
      DBError const error = cursor.GetDependencies().Eval(transaction, KModification, flags, 1);
      if (!fileUser->HasFile()) return fileUser->WhyClosed();  // and nothing may have been entered
      if (error != 0) return error;
      held.isEntered = true;
      if (entersData) held.hasNumbers = held.state == kNew;
    }
  }
  return 0;
}

// --- Locks of a commit -------------------------------------------------------------------------------------

DBError DBTransaction::File::LockOutCopies(DBTransaction& transaction, std::uint32_t timeout) {
  if (!fileUser->HasFile()) return fileUser->WhyClosed();
  if (fileUser->IsRemote()) return 0;
  DBLockUser const user(*fileUser, transaction.mLockId);
  for (auto& [key, table] : tables) {
    if (table.proxy->HasOwnRecords()) continue;
    TableUse& use = transaction.FindUse(*table.proxy);
    if (!use.isLocked || use.isCommitted) continue;
    // Beside the one that it has: a change of that would take far longer.
    DBError const error = DBLockMgr::Get().Lock(kDBLockIX, user, RecordsPath(*table.proxy), timeout, nullptr);
    if (error != 0) return error;
    use.isCommitted = true;
  }
  return 0;
}

// Also of a file that was closed within the commit: who still has it could wait for this for ever.
void DBTransaction::File::AllowCopies(DBTransaction& transaction) {
  DBLockUser const user(*fileUser, transaction.mLockId);
  for (auto& [key, table] : tables) {
    if (table.proxy->HasOwnRecords() || !std::exchange(transaction.FindUse(*table.proxy).isCommitted, false))
      continue;
    static_cast<void>(
        DBLockMgr::Get().Unlock(user, RecordsPath(*table.proxy), kDBLockIX, 0, DBMesgAddr::sNoAddress));
  }
}

// While it waits for one file it has no other: who keeps it off may be about to copy that.
DBError DBTransaction::File::LockOutCopiesOfAll(DBTransaction& transaction) {
  auto const& files = transaction.mFiles;
  File* awaited = files.size() == 1 ? files.front().get() : nullptr;
  for (;;) {
    File* busy = nullptr;
    DBError error =
        awaited ? awaited->LockOutCopies(transaction, GetPatience(*awaited->fileUser)) : DBError();
    for (auto const& file : files) {
      if (error != 0) break;
      error = file->LockOutCopies(transaction, 0);
      if (error == kErrorLockConflict) busy = file.get();
    }
    if (error == 0) return 0;
    for (auto const& file : files) file->AllowCopies(transaction);
    if (!busy) return error;
    awaited = busy;
  }
}

// Whoever reads a record under a lock has to be waited for. Those without a lock read it whole, before or after.
DBError DBTransaction::LockForCommit(File& file) {
  DBFileUser& fileUser = *file.fileUser;
  if (fileUser.IsRemote()) return 0;  // its host does
  if (!fileUser.HasFile()) return fileUser.WhyClosed();
  // A forked process may have to leave it to its parent, and then no other file gets its part.
  if (file.ChangesFile()) {
    HBEngine::NoteUse();
    if (DBError const error(fileUser.GetMainFile()->TakeOver()); error != 0) return error;
  }
  DBLockUser const user(fileUser, mLockId);
  for (auto& [key, table] : file.tables) {
    if (table.proxy->HasOwnRecords()) continue;
    for (std::uint64_t const row : table.proxy->GetRowLocks().BeginCommit(mId)) {
      DBError const error = DBLockMgr::Get().Upgrade(kDBLockW, kDBLockX, user,
                                                     DBLock::MakePath(fileUser, RowKey(key, row)), kMostWait);
      if (error != 0) return error;
    }
    if (table.GetCount() == table.made) continue;
    // Who empties a table asks for no locks. What is left of a record would lie there unseen.
    DBRidList& list = fileUser.GetMainFile()->GetMasterRecList(key);
    for (DBHeldRow const& held : table) {
      bool const isChanged = held.state == kModified && !held.IsEmpty() && !held.isUnlocked;
      if (isChanged && !list.IsSet(HBSerialKey<9>(held.row))) return kErrorNoRecord;
    }
  }
  return 0;
}

void DBTransaction::UnlockAfterFailure(File& file) {
  DBFileUser& fileUser = *file.fileUser;
  if (fileUser.IsRemote() || !fileUser.HasFile()) return;
  DBLockUser const user(fileUser, mLockId);
  for (auto& [key, table] : file.tables) {
    if (table.proxy->HasOwnRecords()) continue;
    for (std::uint64_t const row : table.proxy->GetRowLocks().CancelCommit(mId)) {
      DBLockPathPtr const path = DBLock::MakePath(fileUser, RowKey(key, row));
      if (DBLockMgr::Get().FindLock(user, path, kDBLockX) == kDBLockX)
        static_cast<void>(DBLockMgr::Get().Upgrade(kDBLockX, kDBLockW, user, path, 0));
    }
  }
}

// Whoever builds an index has all of them, and then no commit may pass. With that lock nothing stands in the
// way of the changes but values that must be unique.
DBError DBTransaction::LockIndexes(File& file) {
  DBFileUser& fileUser = *file.fileUser;
  if (fileUser.IsRemote()) return 0;
  for (auto& [key, table] : file.tables) {
    if (table.proxy->HasOwnRecords()) continue;
    HBKey<15> path;
    path.Concat(key, KIndex, KEnd);
    table.indexLock.emplace(DBLockUser(fileUser, mLockId), DBLock::MakePath(fileUser, path), kDBLockR);
    bool const waits = !BuildsIndex::IsHere(fileUser.GetMainFile(), key);
    if (DBError const error = table.indexLock->Lock(waits ? kMostWait : 0); error != 0) {
      table.indexLock.reset();
      return error;
    }
    table.keepsIndexes.emplace();
    // Only now: an index may have been built until here.
    table.follower = DBRecordFollower::Make(fileUser, key, mId);
    if (!table.follower) continue;
    DBError const error = table.ForEachChange(
        [](DBRecordFollower& follower, DBRecordChange const& change) { return follower.Check(change); });
    if (error != 0) return error;
    mReleasesContainers = mReleasesContainers || table.follower->ReleasesContainers();
    if (!table.follower->HasWork()) table.follower.reset();
  }
  return 0;
}

void DBTransaction::UnlockIndexes(File& file) {
  for (auto& [key, table] : file.tables) {
    table.follower.reset();
    if (table.indexLock) static_cast<void>(table.indexLock->Unlock(0));
    table.indexLock.reset();
    table.keepsIndexes.reset();
  }
}

}  // namespace Velmar
