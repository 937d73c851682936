#include "vaultine/remote/DBRemoteQueryProgram.h"

#include <initializer_list>
#include <optional>
#include <set>
#include <vector>

#include "DBAuthFile.h"
#include "DBBaseDirectory.h"
#include "DBKeys.h"
#include "DBPrivilegeExtensions.h"
#include "DBPrivileges.h"
#include "DBQueryProgram.h"
#include "DBRidList.h"
#include "DBTableProxy.h"
#include "DBTaskKind.h"
#include "DBUserAccount.h"
#include "RCConnection.h"
#include "RCNetworkStack.h"
#include "support/MemoryReserve.h"
#include "support/Task.h"
#include "support/Thread.h"
#include "vaultine/calc/DBExternalHost.h"
#include "vaultine/calc/DBFunctionChange.h"
#include "vaultine/remote/DBHostedFile.h"
#include "vaultine/remote/GuestEdits.h"
#include "vaultine/remote/GuestIndex.h"
#include "vaultine/remote/HostEdits.h"
#include "vaultine/remote/NeededFields.h"
#include "vaultine/remote/NetGuestFile.h"
#include "vaultine/remote/RCDownload.h"
#include "vaultine/schema/DBSchemaContext.h"
#include "vaultine/schema/RoomToDelete.h"
#include "vaultine/storage/HBTranLogSeam.h"

namespace Velmar {

namespace {

// A program without instructions asks for nothing: whoever sends it has had enough of the one that runs for him.
bool IsEnough(HBPosition& program) { return !program.NodeExists(KInstructions); }

// Asks the user while the host works for him, and has it stop when he doesn't want to wait any longer.
class WaitingUser final : public TaskHandler {
public:
  explicit WaitingUser(DBFileUser const& fileUser)
      : mFileUser(fileUser),
        mOwn(kFinding, Task::kCancellable, 0, 0),
        mCall(kFinding, Task::kCancellable, 0, 0, this) {
    mOwn.Begin();
    mCall.Begin();
  }
  ~WaitingUser() override { mCall.End(); }
  Task& GetTask() noexcept { return mCall; }
  bool Continue(Task&) override {
    constexpr int kPause = 10;  // the program may not have begun
    if (mOwn.Continue() || mStopped++ % kPause != 0) return true;
    HBTempPosition nothing;
    DBRemoteQueryProgram(mFileUser).Call(nothing);
    return true;
  }

private:
  DBFileUser const& mFileUser;
  Task mOwn;
  Task mCall;
  int mStopped = 0;
};

}  // namespace

std::vector<RecordsAlong> FindRecordsAlong(HBPosition const& program) {
  std::vector<RecordsAlong> all;
  HBPosition instructions;
  HBPosition instruction;
  HBKey<255> key;
  HBKey<255> place;
  HBKey<255> table;
  if (!instructions.GetAnchor(program, KInstructions)) return all;
  while (instructions.GetNext(key) != HBPosition::kNoNode) {
    place = KNull;
    table = KNull;
    if (!instruction.GetAnchor(instructions, key) ||
        instruction.Get(KFirstRecords, place, 15) == HBPosition::kNoNode)
      continue;
    instruction.Get(KTableKey, table, 6);
    bool const isKnown =
        table.IsValidSerialKey() && IsBaseTableKey(table) && !IsTempTableKey(table) && !(table == KUnknown);
    if (isKnown && place.IsValid() && !place.IsEmpty())
      all.push_back({HBSerialKey<5>(table), HBKey<15>(place)});
  }
  return all;
}

DBError DBRemoteQueryProgram::Call(HBPosition& program) {
  std::optional<WaitingUser> user;
  if (Thread::CurrentThread()->GetTaskHandler() && !IsEnough(program))
    SetTask(&user.emplace(*mFileUser).GetTask());
  HBPosition answers;
  answers.SetAnchor(program, KDownload);
  DBQueryProgram::ShowProgram(program, &GetConnection(), false);
  Error const exchanged = Exchange(&program, &answers);
  ClearTask();
  if (exchanged != 0) return kErrorHostLost;
  // Criteria and match values travel as keys of the types that are known here, and in an index of today there may be nothing like that.
  // Whoever has searched by others finds out now that he has to do so again.
  if (mEdits != 0) DBHostedFile::FollowEdits(GetConnection(), static_cast<std::int32_t>(GetFileId()), mEdits);
  DBQueryProgram::ShowProgram(program, &GetConnection(), true);
  HBKey<4> error(KNull);  // two bytes
  answers.Get(KBegin, error);
  return error.Length() == 3 ? error[2] << 8 | error[3] : 0;
}

namespace {

// While a program runs for a guest. Questions end when he goes, and edits are made whole.
class WorkForGuest final : public TaskHandler {
public:
  WorkForGuest(NetGuestFile& guest, bool isEdit)
      : mGuest(guest), mIsEdit(isEdit), mFormer(Thread::CurrentThread()->GetTaskHandler()) {
    mGuest.hasEnough = false;
    Thread::CurrentThread()->SetTaskHandler(this);
  }
  ~WorkForGuest() override { Thread::CurrentThread()->SetTaskHandler(mFormer); }
  bool Continue(Task& task) override {
    return !mGuest.hasEnough && (mIsEdit || !mGuest.IsLeaving()) && (!mFormer || mFormer->Continue(task));
  }

private:
  NetGuestFile& mGuest;
  bool const mIsEdit;
  TaskHandler* const mFormer;
};

struct Edited {
  bool hasCatalogs = false;
  bool hasOthers = false;    // instructions that may have to wait for somebody, or edits of other files
  bool isElsewhere = false;  // changes what belongs to another file, which he asks for by his login there
  bool hasSearches = false;
  bool hasAccounts = false;
  bool hasFolders = false;
  bool hasFunctions = false;
  std::set<HBSerialKey<5>> tables;  // whose fields are among it
  std::set<HBSerialKey<5>> deleted;
};

// From now on he hears of changes of the tables that he asks about: he keeps what he is told.
void FollowTables(NetGuestFile& guest, HBPosition const& program) {
  HBPosition instructions;
  HBPosition instruction;
  HBKey<255> key;
  HBKey<255> table;
  if (!instructions.GetAnchor(program, KInstructions)) return;
  while (instructions.GetNext(key) != HBPosition::kNoNode) {
    if (!instruction.GetAnchor(instructions, key)) continue;
    table = KNull;
    instruction.Get(KTableKey, table);
    if (!table.IsValidSerialKey() || IsTempTableKey(table)) continue;
    HBKey<15> records(guest.GetFileUser().GetTableProxy(table).GetTableKey());
    records.Append(KItems);
    guest.GetNews().Follow(records);
  }
}

Edited FindEdited(HBPosition const& program, std::int32_t ownFile) {
  HBPosition instructions;
  HBPosition instruction;
  HBKey<255> key;
  HBKey<255> destination;
  HBKey<255> first;
  Edited edited;
  if (!instructions.GetAnchor(program, KInstructions)) return edited;
  while (instructions.GetNext(key) != HBPosition::kNoNode) {
    std::uint8_t opcode = 0;
    if (!instruction.GetAnchor(instructions, key) || !instruction.GetSwapped(KOpcode, opcode)) continue;
    bool const isEdit =
        opcode == DBQueryProgram::kUploadMultipleOp || opcode == DBQueryProgram::kDeleteTableOp;
    edited.hasCatalogs = edited.hasCatalogs || isEdit;
    edited.hasSearches = edited.hasSearches || (opcode >= DBQueryProgram::kSimpleFindOp &&
                                                opcode <= DBQueryProgram::kCreateValueListExOp);
    std::int32_t file = 0;
    instruction.GetSwapped(KFileId, file);
    edited.hasOthers = edited.hasOthers || !isEdit || file != ownFile;
    bool const isChange =
        opcode == DBQueryProgram::kTruncateTableOp || opcode == DBQueryProgram::kGenerateMemberKeyOp;
    edited.isElsewhere = edited.isElsewhere || (isChange && file != ownFile);
    if (opcode == DBQueryProgram::kDeleteTableOp) {
      instruction.Get(KSrc, first);
      if (first.IsValidSerialKey() && IsBaseTableKey(first)) edited.deleted.insert(HBSerialKey<5>(first));
    }
    if (opcode != DBQueryProgram::kUploadMultipleOp) continue;
    instruction.Get(KDest, destination);
    if (!destination.IsValid() || destination.IsEmpty()) continue;
    destination.Extract(first, 1);
    if (first == KAccess) edited.hasAccounts = true;
    if (first == KBaseDirectories) edited.hasFolders = true;
    if (first == KGlobalFunctions) edited.hasFunctions = true;
    if (destination.SubKeyCount() > 1 && first.IsValidSerialKey() && IsBaseTableKey(first))
      edited.tables.insert(HBSerialKey<5>(first));
  }
  return edited;
}

// He hears of values that he may not see only where he enters them.
bool MayHear(NetGuestFile& guest, HBPosition const& program) {
  HBPosition instructions;
  HBPosition instruction;
  HBKey<255> key;
  if (!instructions.GetAnchor(program, KInstructions)) return true;
  while (instructions.GetNext(key) != HBPosition::kNoNode) {
    std::uint8_t opcode = 0;
    std::int32_t file = 0;
    HBKey<255> table(KNull);
    HBKey<255> field(KNull);
    HBKey<255> second(KNull);
    if (!instruction.GetAnchor(instructions, key) || !instruction.GetSwapped(KOpcode, opcode) ||
        opcode != DBQueryProgram::kIsInListOp)
      continue;
    instruction.GetSwapped(KFileId, file);
    instruction.Get(KTableKey, table);
    instruction.Get(KFieldKey, field);
    if (instruction.Get(KOperand2, second) == HBPosition::kNoNode) second = KUnknown;
    std::shared_ptr<NeededFields const> const needs = guest.GetHiddenData().GetNeeds();
    if (file != guest.GetId().file || !table.IsValidSerialKey() || !field.IsValidSerialKey() ||
        !second.IsValidSerialKey() ||
        (needs && !needs->IsListed(HBSerialKey<5>(table), HBSerialKey<5>(field), HBSerialKey<5>(second))))
      return false;
  }
  return true;
}

// The lists of the records that go with their tables. Whoever reads one holds it and may wait for the file: so they are taken first.
class DeletedLists {
public:
  DeletedLists(DBFileUser const& fileUser, std::set<HBSerialKey<5>> const& tables) {
    if (!fileUser.HasGlobalAccess()) return;  // he may delete none
    for (HBSerialKey<5> const& table : tables) {
      mLists.push_back(&fileUser.GetMainFile()->GetMasterRecList(table));
      mLists.back()->Grab();
    }
  }
  ~DeletedLists() {
    for (DBRidList* const list : mLists) list->Release();
  }
  DeletedLists(DeletedLists const&) = delete;
  DeletedLists& operator=(DeletedLists const&) = delete;

private:
  std::vector<DBRidList*> mLists;
};

DBError RunProgram(NetGuestFile& guest, HBPosition const& program, Edited const& edited) {
  DBFileUser& fileUser = guest.GetFileUser();
  std::optional<DeletedLists> lists(std::in_place, fileUser, edited.deleted);
  DBFile::SchemaChange change(edited.hasCatalogs ? fileUser.GetMainFile() : nullptr);
  std::uint32_t const missing = DBExternalHost::CountMissing();
  DBError error = DBQueryProgram(program).Execute(&guest.GetSession());
  // Without the plug-ins that a guest has, other records are found. He looks for them himself when he is refused.
  if (error == 0 && edited.hasSearches && DBExternalHost::CountMissing() != missing) error = kErrorNoFunction;
  // He has sealed accounts without their passwords, which nobody tells him. And whoever logs in is looked up in lists: a copy in which
  // something has gone wrong would shut everybody out.
  if (edited.hasAccounts && error == 0) {
    fileUser.FollowSchema();
    DBUserAccountCatalog accounts(fileUser);
    accounts.RebuildListsInFile();
    accounts.SealInFile();
    // The others are sealed by what his copy had of them. Somebody may have changed one meanwhile, and nobody could open the file any more.
    DBPrivilegesCatalog sets(fileUser);
    DBPrivilegeExtensionsCatalog extensions(fileUser);
    DBAuthFileCatalog files(fileUser);
    for (DBSecurityCatalog* const catalog :
         std::initializer_list<DBSecurityCatalog*>{&sets, &extensions, &files}) {
      catalog->RebuildListsInFile();
      catalog->SealListInFile();
    }
  }
  if (DBError const closed(change.End()); error == 0) error = closed;
  lists.reset();
  if (edited.hasAccounts) fileUser.GetMainFile()->TouchRights();  // also of those who are logged in here
  if (error == 0 && edited.hasCatalogs) error = DBError(HardenChanges(*fileUser.GetMainFile()));
  fileUser.FollowSchema();
  return error;
}

}  // namespace

// What he sends mostly takes the place of as much.
DBError TakeRoomForEdit(HBFile& file, HBPosition const& program) {
  std::uint64_t const size =
      std::uint64_t{HPosInfo::CountDataPages(*program.GetFilePtr(), program.GetAnchorPath())} *
      HPage::kBlockSize;
  return DBLockMgr::TakeRoomToFlush(file, size, size);
}

void AddUpload(DBProgramPosition& program, std::int32_t file, HBPosition const& from,
               HBAbstractKey const& key) {
  HBKey<255> parent(key);
  HBKey<255> child;
  key.Extract(child, key.SubKeyCount());
  parent.TruncateLast();
  HBKey<15> source;
  HBKey<15> gone;
  program.GetNextUploadDataKey(source);
  program.GetNextUploadDataKey(gone);
  HBPosition data;
  HBPosition instruction;
  HBSerialKey<5> number;
  program.CreateNextInstruction(DBQueryProgram::kUploadMultipleOp, instruction, number);
  instruction.Put(KSrc, source);
  instruction.Put(KDest, parent);
  instruction.PutSwapped(KFileId, file);
  if (HBPosition(from).NodeExists(key)) {
    program.GetDataPosition(data, source);
    data.CopyFrom(from, key, child, 0, nullptr);
  } else {
    instruction.Put(KDelList, gone);
    program.GetDataPosition(data, gone);
    data.Put(child, nullptr, 0);
  }
}

DBError RunForGuest(NetGuestFile& guest, HBPosition const& program, bool* hasSearched) {
  DBFileUser& fileUser = guest.GetFileUser();
  Edited const edited = FindEdited(program, guest.GetId().file);
  if (hasSearched) *hasSearched = edited.hasSearches;
  WorkForGuest const work(guest, edited.hasCatalogs);
  guest.GetSession().SetSummariesEnabled(true);  // he may have stopped some of the last one
  FollowTables(guest, program);
  if (edited.isElsewhere) return kErrorAccessDenied;
  GuestContainers::Holds pictures;
  DBError error;
  if (edited.hasCatalogs) error = guest.GetContainers().TakeReferences(program, pictures);
  if (error != 0) return error;
  if (edited.hasCatalogs && edited.hasOthers)
    return -1;  // an edit has the file for itself, waits for nobody, and writes what was looked at
  if (edited.hasCatalogs && !fileUser.HasGlobalAccess() && GuestEdits::AreAll(fileUser, program))
    return GuestEdits::Store(fileUser, program);
  if (edited.hasFolders) {
    if (error = GuestEdits::CheckFolders(fileUser, program); error != 0) return error;
    if (GuestEdits::DeleteUsedFolder(fileUser, program)) return kErrorInUse;
  }
  // There was room for each of them when he locked it. By 809 he would take his edit for stored, as when only what follows it in the records
  // has none.
  if (!edited.deleted.empty() &&
      CheckRoomToDelete(*fileUser.GetMainFile(), {edited.deleted.begin(), edited.deleted.end()}) != 0)
    return kErrorHostHasNoRoom;
  if (edited.hasCatalogs && TakeRoomForEdit(*fileUser.GetMainFile(), program) != 0)
    return kErrorHostHasNoRoom;
  // He asks for what is calculated of global values only where he has those of the file.
  if (!edited.hasCatalogs) {
    for (DBTableProxy* const table : fileUser.GetTableProxyList()) table->RenewGlobalRecord();
  } else if (!edited.tables.empty() || edited.hasFunctions) {
    guest.ReadGlobalsOfFile();
  }
  DBFunctionChange functions(fileUser);
  if (edited.hasFunctions) GuestEdits::FindFunctions(program, functions);
  error = functions.Store([&] { return RunProgram(guest, program, edited); }, true);
  // Whoever saves the file with its pictures looks there.
  if (edited.hasFolders && error == 0)
    static_cast<void>(
        DBBaseDirectoryFileHeaderUtility(fileUser.GetBaseDirectoryCatalog()).SerializeIntoHeader());
  // The guest holds the locks of these tables. By any other error he would take his definitions for refused.
  for (HBSerialKey<5> const& table : edited.tables) {
    DBError const left = DBRecordContext::Get().ApplySchemaChanges(fileUser, table, false);
    if (error == 0 && left == kErrorDiskFull) error = left;
  }
  if (edited.hasCatalogs) RCNetworkStack::Announce();
  return error;
}

void DBRemoteQueryProgram::PerformOperation() {
  RefCountedObjPtr<NetGuestFile> const guest = FindGuest(*this);
  std::shared_ptr<HBPosition> const program = std::exchange(mTransfer, nullptr);
  DBError error = kErrorTooManyGuests;
  if (guest && IsEnough(*program)) {
    guest->hasEnough = true;
    error = -1;
  } else if (guest && !MayHear(*guest, *program)) {
    error = kErrorAccessDenied;
  } else if (guest) {
    NetGuestFile::Turn const turn(*guest);
    if (RCNetworkStack::IsGatherTopCalls()) DBQueryProgram::GetTarget(*program, *this);
    DBQueryProgram::ShowProgram(*program, nullptr, false);
    MemoryReserve::Pause const untilItsEnd;  // formulas may take any amount
    if (turn) error = RunForGuest(*guest, *program, &mHasSearched);
    // Whoever is thrown out amid it has stopped nothing, and may hear so before his line is cut.
    if (error == kErrorCancelled && guest->IsLeaving() && !guest->hasEnough) error = kErrorHostLost;
    DBQueryProgram::ShowProgram(*program, nullptr, true);
  }
  for (auto const& [table, place] : FindRecordsAlong(*program)) {
    HBPosition named;
    if (named.GetAnchor(*program, place)) PutNamedRecords(*this, table, named);
  }
  // A full disk may have closed the file in which the answers lay. Nothing of them would be taken for nothing found.
  if (!program->IsValid(true)) {
    mTransfer = program;
    return;
  }
  auto answers = std::make_unique<HBPosition>();
  answers->SetAnchor(*program, KDownload);
  if (error != 0) {
    unsigned char const code[] = {2, static_cast<unsigned char>(error.GetCode() >> 8),
                                  static_cast<unsigned char>(error.GetCode())};
    answers->Put(KBegin, code, sizeof code);
  }
  // The program's place lasts as long as they do.
  mTransfer = {answers.release(), [program](HBPosition const* position) { delete position; }};
}

void DBRemoteQueryProgram::PushAddition() {
  RefCountedObjPtr<NetGuestFile> const guest = mHasSearched ? FindGuest(*this) : nullptr;
  if (guest) PushEdits(*this, guest->GetFileUser().GetMainFile());
}

void DBRemoteQueryProgram::PopAddition() { mEdits = PopEdits(*this); }

}  // namespace Velmar
