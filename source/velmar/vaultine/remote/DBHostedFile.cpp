#include "vaultine/remote/DBHostedFile.h"

#include <condition_variable>

#include "DBFileUser.h"
#include "DBKeys.h"
#include "DBQueryProgram.h"
#include "DBRidList.h"
#include "DBSession.h"
#include "support/Debug.h"
#include "support/Thread.h"
#include "vaultine/frame/DBMesg.h"
#include "vaultine/remote/HostCalls.h"
#include "vaultine/schema/DBRecordNotifications.h"
#include "vaultine/storage/HBEngine.h"
#include "vaultine/storage/HBPad.h"

namespace Velmar {

DBHostedFile::DBHostedFile(UniversalPath const& path, DBSession* session)
    : DBFile(UniversalPath(), session), mHostedPath(path) {}
DBHostedFile::~DBHostedFile() { static_cast<void>(DBHostedFile::Close()); }

void DBHostedFile::Install() {
  RCConnection::SetBackChannelCallback(&Follow);
  DBFile::sMakeHosted = [](UniversalPath const& path, DBSession* session) -> std::unique_ptr<DBFile> {
    return std::make_unique<DBHostedFile>(path, session);
  };
}

namespace {

// Those that are open, for the news. Not the engine's list: whoever has that may wait for a place that is on its way, and the
// news that come with it would wait for him.
std::mutex sHostedMutex;
std::condition_variable sFollowed;
std::vector<DBHostedFile*> sHosted;

}  // namespace

Error DBHostedFile::Bind() {
  unistring const place = mHostedPath.GetPathElement(1);
  std::string host = place.ToUTF8();
  std::uint16_t port = 5003;
  if (std::size_t const colon = host.rfind(':');
      colon != std::string::npos && host.find(']', colon) == std::string::npos) {
    port = static_cast<std::uint16_t>(std::stoi(host.substr(colon + 1)));
    host.resize(colon);
  }
  RCConnectionPtr connection;
  if (Error const error = BindHost(host, port, connection); error != 0) return error;
  std::int32_t serial = 0;
  std::uint32_t seed = 0;
  std::uint64_t incarnation = mIncarnation;
  bool isReadOnly = false;
  if (Error const error =
          CallOpenFile(connection, mHostedPath.GetName(), serial, seed, incarnation, isReadOnly);
      error != 0)
    return error;
  std::lock_guard const lock(sHostedMutex);
  mConnection = connection;
  mRemoteSerial = serial;
  mRandomSeed = seed;
  mIncarnation = incarnation;
  SetHost(mConnection.get(), mRemoteSerial);
  return 0;
}

Error DBHostedFile::Open(Permission) {
  if (Error const error = Bind(); error != 0) return error;
  SetCryptPad(std::make_unique<HBPad>(Tick::CurrentmSec()));
  if (Error const error = HBFile::CreateOpen(); error != 0) return error;
  SetPath(mHostedPath);  // the temporary one has no name any more
  SetIncarnationID(mIncarnation);
  SetSupplier(this);
  std::lock_guard const lock(sHostedMutex);
  sHosted.push_back(this);
  return 0;
}

Error DBHostedFile::Close() {
  if (!HBFile::IsOpen()) return 0;
  {
    std::unique_lock lock(sHostedMutex);
    std::erase(sHosted, this);
    sFollowed.wait(lock, [&] { return mFollowers == 0; });
  }
  SetSupplier(nullptr);
  for (std::uint32_t const session : std::exchange(mLogins, {})) {
    if (mConnection.get()->IsConnected()) CallLogout(mConnection, session, mRemoteSerial);
  }
  Error const error = DBFile::Close();
  mConnection = nullptr;
  return error;
}

std::uint32_t DBHostedFile::GetReader() {
  std::lock_guard const lock(mMutex);
  return mLogins.empty() ? GetSessionID() : *mLogins.begin();
}

// Whoever looks for something that can't come must not take it for missing: the file is closed for him, with this reason.
Error DBHostedFile::Note(Error const& error) {
  if (error != 0 && mConnection.get() && !mConnection.get()->IsConnected()) mLostBy = error.GetCode();
  return error;
}

// --- After the host was lost -----------------------------------------------------------------------------------

DBError DBHostedFile::Reconnect() {
  std::lock_guard const bringing(mBringing);
  if (mConnection.get()->IsConnected() && mLostBy == 0) return 0;
  mLostBy = kErrorHostLost;
  // Its records may be in other pages of the host's file, but never under other keys.
  if (Error const error = Bind(); error != 0) return DBError(error);
  SetSupplier(nullptr);  // the copy as it is
  DBError error = LoginAll();
  if (error == 0) error = CompareWithHost();
  SetSupplier(this);
  if (error != 0) return error;
  mLostBy = 0;
  TouchRights();
  TouchRecordStamp();
  return 0;
}

DBError DBHostedFile::LoginAll() {
  {
    std::lock_guard const lock(mMutex);
    mLogins.clear();
  }
  for (std::shared_ptr<DBFileUser> const& fileUser : GetFileUsers()) {
    DBAuthenticationInfo credentials = fileUser->GetAuthenticationInfo();
    HBKey<255> account(KNull);
    if (DBError const error = LoginRemotely(*fileUser, credentials, account); error != 0) return error;
    if (account == fileUser->GetUserAccountKey()) continue;
    CallLogout(mConnection, fileUser->GetSessionID(), mRemoteSerial);
    return kErrorWrongAccount;
  }
  return 0;
}

// The host tells of all that changes from the first reading of a table on, so nothing falls between.
DBError DBHostedFile::CompareWithHost() {
  std::vector<HBKey<30>> places;
  std::set<HBSerialKey<5>> tables;
  {
    std::lock_guard const lock(mMutex);
    places.assign(mKnown.begin(), mKnown.end());
  }
  HBPosition root(this, KNull);
  bool isOtherSchema = false;
  HBKey<255> first(KNull);
  HBKey<255> second(KNull);
  for (HBKey<30> const& place : places) {
    place.Extract(first, 1);
    second = KNull;
    if (place.SubKeyCount() > 1) place.Extract(second, 2);
    bool const isOfTable = IsBaseTableKey(place) && !(first == KUnknown);
    if (isOfTable) tables.insert(HBSerialKey<5>(first));
    if (isOfTable && (place.SubKeyCount() == 1 || second == KItems || second == KMasterList)) continue;
    if (isOfTable && second == KIndex) {  // changes of any record may have changed it
      std::lock_guard const lock(mMutex);
      mKnown.erase(place);
      if (place.SubKeyCount() > 2) root.Delete(place);
      continue;
    }
    if (first == KAccess && place.SubKeyCount() < 3) continue;
    HBTempPosition now;
    HBPosition::NodeState state = HBPosition::kNoNode;
    if (Error const error = CallDownload(mConnection, GetReader(), mRemoteSerial, place, now, state);
        error != 0)
      return DBError(error);
    constexpr std::size_t kMost = 64 << 20;
    std::string here, there;
    bool const hasHere = root.ReadTree(place, here, kMost);
    bool const hasThere = state != HBPosition::kNoNode && now.ReadTree(place, there, kMost);
    if (hasHere == hasThere && here == there) continue;
    DebugPrint(43) << "DBHostedFile::Reconnect " << place.KeyToText() << " has changed";
    isOtherSchema = isOtherSchema || !(first == KStatus);
    std::lock_guard const lock(mMutex);
    mKnown.erase(place);
    root.Delete(place);
  }
  if (isOtherSchema) SchemaChange const change(this);  // all sessions look again
  for (HBSerialKey<5> const& table : tables) {
    DBError error = CompareList(table);
    if (error == 0) error = CompareRecords(table);
    if (error != 0) return error;
  }
  return 0;
}

DBError DBHostedFile::CompareList(HBSerialKey<5> const& table) {
  HBKey<30> place(table);
  place.Append(KMasterList);
  {
    std::lock_guard const lock(mMutex);
    if (!mKnown.contains(place)) return 0;
  }
  HBTempPosition now;
  HBPosition::NodeState state = HBPosition::kNoNode;
  if (Error const error = CallDownload(mConnection, GetReader(), mRemoteSerial, place, now, state);
      error != 0)
    return DBError(error);
  DBRidList& all = GetMasterRecList(table);
  DBRidList fresh(now, place);
  DBTempRidList gone;
  DBTempRidList come;
  gone.DiffRids(all, fresh);
  come.DiffRids(fresh, all);
  DebugPrint(43) << "DBHostedFile::Reconnect list " << table.KeyToText() << ": " << all.GetCount()
                 << " here, " << fresh.GetCount() << " there, " << gone.GetCount() << " gone, "
                 << come.GetCount() << " new";
  DBRidListIter iterator(gone);
  HBSerialKey<9> row;
  while (iterator.NextRid(row)) FollowRow(table, row, 0x400);
  DBRidListIter others(come);
  while (others.NextRid(row)) FollowRow(table, row, 0x100);
  return 0;
}

// By the counts of their changes. What has another one goes, and comes anew when somebody wants it.
DBError DBHostedFile::CompareRecords(HBSerialKey<5> const& table) {
  HBKey<15> items(table);
  items.Append(KItems);
  HBPosition records;
  if (!records.GetAnchor(HBPosition(this, KNull), items)) return 0;
  HBTempPosition counts;
  HBPosition wanted;
  wanted.SetAnchor(counts, items);
  HBPosition reader(records);  // whoever reads a node goes there
  HBKey<255> row(KNull);
  std::int64_t compared = 0;
  for (records.GetBegin(); records.GetNext(row) != HBPosition::kNoNode; ++compared) {
    HBKey<255> path(row);
    path.Append(KModCount);
    HBSerialKey<9> count(0);
    reader.Get(path, count, 10);
    wanted.Put(row, count);
  }
  if (compared == 0) return 0;
  HBTempPosition changed;
  if (Error const error = CallCompareModCounts(mConnection, GetReader(), mRemoteSerial, counts, changed);
      error != 0)
    return DBError(error);
  std::int64_t dropped = 0;
  HBPosition different;
  if (different.GetAnchor(changed, items)) {
    for (different.GetBegin(); different.GetNext(row) != HBPosition::kNoNode; ++dropped)
      FollowRow(table, HBSerialKey<9>(row), 0x200);
  }
  DebugPrint(43) << "DBHostedFile::Reconnect table " << table.KeyToText() << ": " << compared
                 << " records compared, " << dropped << " dropped";
  return 0;
}

// --- Calls -------------------------------------------------------------------------------------------------------

DBError DBHostedFile::LoginRemotely(DBFileUser& fileUser, DBAuthenticationInfo& credentials,
                                    HBAbstractKey& account) {
  DBError const error = CallLogin(mConnection, fileUser.GetSessionID(), mRemoteSerial,
                                  mRandomSeed + InternalCreation(), credentials, account);
  std::lock_guard const lock(mMutex);
  if (error == 0) mLogins.insert(fileUser.GetSessionID());
  return error;
}

DBError DBHostedFile::TakeRemoteRowIds(std::uint32_t session, std::uint32_t transaction,
                                       HBAbstractKey const& table, std::uint32_t count,
                                       std::uint64_t& first) {
  return DBError(
      Note(CallCreateRecord(mConnection, session, mRemoteSerial, transaction, table, count, first)));
}
DBError DBHostedFile::CommitRemotely(std::uint32_t session, std::uint32_t transaction,
                                     HBPosition const& records, HBPosition const& held) {
  DBError const error = CallCommit(mConnection, session, mRemoteSerial, transaction, records, held);
  static_cast<void>(Note(error));
  return error;
}

DBError DBHostedFile::RunRemotely(std::uint32_t session, HBPosition& program) {
  DBError const error = CallProgram(mConnection, session, mRemoteSerial, program);
  static_cast<void>(Note(error));
  return error;
}

void DBHostedFile::NoteStored(std::uint32_t session, HBAbstractKey const& path) {
  std::lock_guard const lock(mMutex);
  mStored.insert(HBKey<30>(path));
  mStoring = session;
}

// All catalogs of a change travel in one program, which the host runs as one change. Tables that are gone come last.
Error DBHostedFile::SendStored() {
  std::set<HBKey<30>> stored;
  {
    std::lock_guard const lock(mMutex);
    stored.swap(mStored);
  }
  if (stored.empty()) return 0;
  HBTempPosition root;
  DBProgramPosition program;
  program.SetRootPosition(root, KIndex);
  HBPosition const file(this, KNull);
  std::vector<HBKey<30>> tables;
  HBPosition instruction;
  HBSerialKey<5> number;
  for (HBKey<30> const& path : stored) {
    int const depth = path.SubKeyCount();
    if (depth == 1) {
      tables.push_back(path);
      continue;
    }
    HBKey<30> parent(KNull);
    HBKey<255> child(KNull);
    for (int i = 1; i <= depth; ++i) {
      path.Extract(child, i);
      if (i < depth) parent.Append(child);
    }
    HBKey<15> source;
    HBKey<15> gone;
    program.GetNextUploadDataKey(source);
    program.GetNextUploadDataKey(gone);
    HBPosition data;
    program.CreateNextInstruction(DBQueryProgram::kUploadMultipleOp, instruction, number);
    instruction.Put(KSrc, source);
    instruction.Put(KDest, parent);
    instruction.PutSwapped(KFileId, mRemoteSerial);
    if (HBPosition(file).NodeExists(path)) {
      program.GetDataPosition(data, source);
      data.CopyFrom(file, path, child, 0, nullptr);
    } else {
      instruction.Put(KDelList, gone);
      program.GetDataPosition(data, gone);
      data.Put(child, nullptr, 0);
    }
  }
  for (HBKey<30> const& table : tables) {
    program.CreateNextInstruction(DBQueryProgram::kDeleteTableOp, instruction, number);
    instruction.Put(KSrc, table);
    instruction.PutSwapped(KFileId, mRemoteSerial);
  }
  DBError const error = RunRemotely(mStoring, program.GetRoot());
  if (error != 0) FollowSchemaOfHost();  // it has refused: back to what it has
  return Error(error.GetCode());
}

// --- News ----------------------------------------------------------------------------------------------------

void DBHostedFile::Follow(RCConnection& connection, std::int32_t, unsigned char const* bytes,
                          std::uint16_t length) {
  DBMesg message(std::max<std::uint32_t>(length, 800));
  HBKey<255> key(KNull);
  if (!message.SetAndUnmarshall(&connection, bytes, length) || !message.GetMesgKey(key)) return;
  bool const isSchema = (message.AttnCode() & 0xFF) == 3;
  bool const isEmptied = (message.AttnCode() & 0xFF) == 5;
  if (!isSchema && !isEmptied && key.SubKeyCount() != 3) return;
  HBKey<255> table(KNull);
  HBKey<255> row(KNull);
  key.Extract(table, 1);
  key.Extract(row, 3);
  DBHostedFile* hosted = nullptr;
  {
    std::lock_guard const lock(sHostedMutex);
    for (DBHostedFile* const file : sHosted) {
      if (file->mRemoteSerial == message.GetFileId() && file->mConnection.get() == &connection) hosted = file;
    }
    if (!hosted) return;
    ++hosted->mFollowers;
  }
  if (isEmptied) {
    hosted->ForgetRecords(HBSerialKey<5>(table));
  } else if (isSchema) {
    hosted->FollowSchemaOfHost();
  } else {
    hosted->FollowRow(HBSerialKey<5>(table), HBSerialKey<9>(row), message.AttnCode());
  }
  std::lock_guard const lock(sHostedMutex);
  if (--hosted->mFollowers == 0) sFollowed.notify_all();
}

// All but records and their lists comes anew.
void DBHostedFile::FollowSchemaOfHost() {
  std::lock_guard const bringing(mBringing);
  SchemaChange change(this);
  std::vector<HBKey<30>> places;
  {
    std::lock_guard const lock(mMutex);
    for (HBKey<30> const& place : mKnown) {
      HBKey<255> second(KNull);
      place.Extract(second, 2);
      if (place.SubKeyCount() > 1 && (second == KItems || second == KMasterList) && IsBaseTableKey(place))
        continue;
      places.push_back(place);
    }
    for (HBKey<30> const& place : places) mKnown.erase(place);
  }
  HBPosition root(this, KNull);
  for (HBKey<30> const& place : places) {
    if (place.SubKeyCount() > 1 || !IsBaseTableKey(place)) root.Delete(place);
  }
  TouchRights();
  TouchRecordStamp();
}

// All at once: those at work in the table here hear that its records are gone.
void DBHostedFile::ForgetRecords(HBSerialKey<5> const& table) {
  std::lock_guard const bringing(mBringing);
  std::vector<HBKey<30>> places;
  {
    std::lock_guard const lock(mMutex);
    for (auto known = mKnown.lower_bound(HBKey<30>(table));
         known != mKnown.end() && known->Contains(table);) {
      HBKey<255> second(KNull);
      known->Extract(second, 2);
      bool const isKept = known->SubKeyCount() < 2 || !(second == KItems || second == KIndex);
      if (!isKept) places.push_back(*known);
      known = isKept ? std::next(known) : mKnown.erase(known);
    }
  }
  DBRidList& all = GetMasterRecList(table);
  DBNotifyLists changes;
  changes.Add(0x400);
  all.Clear();
  HBPosition root(this, KNull);
  for (HBKey<30> const& place : places) root.Delete(place);
  GetTableChanges(table).Add(0, changes);
  GetTableChanges(table).CountCommit();
  TouchRecordStamp();
}

// The record goes from here, and comes anew when somebody wants it. All sessions of this process hear of it as of each other.
void DBHostedFile::FollowRow(HBSerialKey<5> const& table, HBSerialKey<9> const& row, std::uint32_t code) {
  HBKey<30> place;
  place.Concat(table, KItems, row);
  HBKey<15> indexes;
  indexes.Concat(table, KIndex);
  // Until it is deleted, too: whoever brings it anew meanwhile would lose it again.
  std::lock_guard const bringing(mBringing);
  {
    std::lock_guard const lock(mMutex);
    mKnown.erase(place);
    for (auto known = mKnown.lower_bound(HBKey<30>(indexes));
         known != mKnown.end() && known->Contains(indexes);)
      known = mKnown.erase(known);
  }
  HBPosition root(this, KNull);
  root.Delete(place);
  root.Delete(indexes);
  DBRidList& all = GetMasterRecList(table);
  if (code & 0x100) all.Add(row);
  if (code & 0x400) all.Remove(row);
  DBNotifyLists changes;
  changes.Add(row.GetSerialKeyValue(), row.GetSerialKeyValue(), code);
  GetTableChanges(table).Add(0, changes);
  GetTableChanges(table).CountCommit();
  TouchRecordStamp();
}

// --- Places --------------------------------------------------------------------------------------------------

namespace {

enum PlaceKind { kNothing, kContainer, kPlace, kRecord };

// How much comes at once. Of a table each record and each index comes by itself, all else of it in pieces that belong
// together.
PlaceKind FindPlace(HBAbstractKey const& path, HBKey<30>& place) {
  HBKey<255> first(KNull);
  HBKey<255> second(KNull);
  if (path.IsEmpty()) return kNothing;
  path.Extract(first, 1);
  int const depth = path.SubKeyCount();
  auto const take = [&](int count) {
    place = KNull;
    HBKey<255> part(KNull);
    for (int i = 1; i <= count && i <= depth; ++i) {
      path.Extract(part, i);
      place.Append(part);
    }
  };
  if (first[2] == 0xFF) return kNothing;  // temporary nodes
  if (!IsBaseTableKey(first) || first == KUnknown) {
    bool const isAccess = first == KAccess;
    take(isAccess ? 3 : 1);
    return isAccess && depth < 3 ? kContainer : kPlace;
  }
  if (depth == 1) {
    take(1);
    return kContainer;
  }
  path.Extract(second, 2);
  bool const isDivided = second == KItems || second == KIndex;
  take(isDivided ? 3 : 2);
  if (isDivided && depth == 2) return kContainer;
  return second == KItems ? kRecord : kPlace;
}

// Somebody changes the place at the host, and will have done so in a moment.
template <class Call>
Error PatientCall(Call const& call) {
  constexpr int kPause = 10;
  constexpr int kMost = 10000;  // milliseconds
  for (int waited = 0;; waited += kPause) {
    Error const error = call();
    if (error != kErrorLockConflict || waited >= kMost) return error;
    Thread::Sleep(kPause);
  }
}

}  // namespace

bool DBHostedFile::Supply(HBAbstractKey const& path) {
  HBKey<30> place(KNull);
  PlaceKind const kind = FindPlace(path, place);
  static thread_local bool tLooksAgain = false;
  if (kind == kNothing || mLostBy != 0 || tLooksAgain) return false;
  std::lock_guard const bringing(mBringing);
  bool isKnown = false;
  {
    std::lock_guard const lock(mMutex);
    isKnown = mKnown.contains(place);
  }
  if (isKnown) {  // another thread may have brought it since this one has looked
    tLooksAgain = true;
    bool const hasCome = HBPosition(this, KNull).Get(path) != HBPosition::kNoNode;
    tLooksAgain = false;
    return hasCome;
  }
  if (kind == kContainer) {
    // One without children would look like a record.
    HBKey<255> second(KNull);
    HBKey<255> table(KNull);
    place.Extract(table, 1);
    if (place.SubKeyCount() > 1) place.Extract(second, 2);
    if (second == KItems && GetMasterRecList(HBSerialKey<5>(table)).GetCount() == 0) return false;
    {
      std::lock_guard const lock(mMutex);
      mKnown.insert(place);
    }
    HBPosition made;
    made.SetAnchor(HBPosition(this, KNull), place);
    return true;
  }
  if (kind == kRecord) {
    HBKey<255> records(KNull);
    HBKey<255> part(KNull);
    place.Extract(part, 1);
    records.Append(part);
    records.Append(KItems);
    place.Extract(part, 3);
    return BringRows(records, part);
  }
  return Bring(place);
}

// Whoever asks meanwhile waits for the end; the thread that writes what has come finds it known.
bool DBHostedFile::Bring(HBAbstractKey const& place) {
  {
    std::lock_guard const lock(mMutex);
    mKnown.insert(place);
  }
  HBPosition::NodeState state = HBPosition::kNoNode;
  Error const error = PatientCall([&] {
    return CallDownload(mConnection, GetReader(), mRemoteSerial, place, HBPosition(this, KNull), state);
  });
  DebugPrint(43) << "DBHostedFile::Bring " << place.KeyToText() << " error " << error.GetCode() << " state "
                 << static_cast<int>(state);
  if (error != 0) {
    mLostBy = error.GetCode();
    std::lock_guard const lock(mMutex);
    mKnown.erase(place);
    return false;
  }
  return state != HBPosition::kNoNode;
}

// Its neighbours come along, the more of them the longer somebody goes from one to the next.
bool DBHostedFile::BringRows(HBAbstractKey const& records, HBAbstractKey const& row) {
  constexpr std::uint32_t kMostAhead = 2000;
  HBSerialKey<9> const first(row);
  HBKey<255> table(KNull);
  records.Extract(table, 1);
  std::uint64_t const number = first.GetSerialKeyValue();
  mAhead = number == mLastRow + 1 ? std::min(2 * mAhead, kMostAhead) : 25;
  HBTempPosition wanted;
  std::vector<HBKey<30>> places;
  auto const add = [&](HBSerialKey<9> const& key) {
    HBKey<30> place(records);
    place.Append(key);
    {
      std::lock_guard const lock(mMutex);
      if (!mKnown.insert(place).second) return;
    }
    places.push_back(place);
    wanted.Put(key, nullptr, 0);
  };
  add(first);
  DBRidListIter following(GetMasterRecList(HBSerialKey<5>(table)));
  following.GotoRid(first);
  HBSerialKey<9> next;
  for (std::uint32_t i = 1; i < mAhead && following.NextRid(next); ++i) {
    if (next.GetSerialKeyValue() > number) {
      add(next);
      mLastRow = next.GetSerialKeyValue();
    }
  }
  HBPosition to;
  to.SetAnchor(HBPosition(this, KNull), records);
  Error const error = CallDownloadList(mConnection, GetReader(), mRemoteSerial, records, wanted, to);
  if (error == 0) {
    // News of several calls may overtake each other: one that is gone may have come into the list again.
    DBRidList& all = GetMasterRecList(HBSerialKey<5>(table));
    HBPosition root(this, KNull);
    for (HBKey<30> const& place : places) {
      if (root.Get(place) != HBPosition::kNoNode) continue;
      place.Extract(table, 3);
      all.Remove(HBSerialKey<9>(table));
    }
    return true;
  }
  mLostBy = error.GetCode();
  std::lock_guard const lock(mMutex);
  for (HBKey<30> const& place : places) mKnown.erase(place);
  return false;
}

// For those who read from page to page.
void DBHostedFile::SupplyAllBelow(HBAbstractKey const& path) {
  HBKey<30> place(KNull);
  if (FindPlace(path, place) != kContainer || place.SubKeyCount() != 2 || mLostBy != 0) return;
  HBKey<30> all(place);
  all.Append(KAll);
  std::lock_guard const bringing(mBringing);
  {
    std::lock_guard const lock(mMutex);
    if (mKnown.contains(all)) return;
  }
  if (!Bring(place)) return;
  std::lock_guard const lock(mMutex);
  mKnown.insert(all);
}

}  // namespace Velmar
