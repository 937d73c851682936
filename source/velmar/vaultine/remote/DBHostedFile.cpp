#include "vaultine/remote/DBHostedFile.h"

#include <condition_variable>

#include "DBFileUser.h"
#include "DBKeys.h"
#include "DBQueryProgram.h"
#include "DBSession.h"
#include "support/Thread.h"
#include "vaultine/frame/DBMesg.h"
#include "vaultine/remote/HostCalls.h"
#include "vaultine/storage/HBPad.h"

namespace Velmar {

namespace {

// Those that are open, for what hosts tell. Not the engine's list: whoever has that may wait for a place that is on its way, and
// what comes along with it would wait for him.
std::mutex sHostedMutex;
std::condition_variable sFollowed;
std::vector<DBHostedFile*> sHosted;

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

// --- Opening -----------------------------------------------------------------------------------------------

DBHostedFile::DBHostedFile(UniversalPath const& path, DBSession* session)
    : DBFile(UniversalPath(), session), mHostedPath(path), mCopy(*this, *this) {}
DBHostedFile::~DBHostedFile() { static_cast<void>(DBHostedFile::Close()); }

void DBHostedFile::Install() {
  RCConnection::SetBackChannelCallback(&Follow);
  DBFile::sMakeHosted = [](UniversalPath const& path, DBSession* session) -> std::unique_ptr<DBFile> {
    return std::make_unique<DBHostedFile>(path, session);
  };
}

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
  return 0;
}

Error DBHostedFile::Open(Permission) {
  if (Error const error = Bind(); error != 0) return error;
  SetCryptPad(std::make_unique<HBPad>(Tick::CurrentmSec()));
  if (Error const error = HBFile::CreateOpen(); error != 0) return error;
  SetHost(this);
  SetPath(mHostedPath);  // the temporary one has no name any more
  SetIncarnationID(mIncarnation);
  SetSupplier(&mCopy);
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
  return DBFile::Close();
}

// --- Logins ------------------------------------------------------------------------------------------------

DBError DBHostedFile::Login(DBFileUser& fileUser, DBAuthenticationInfo& credentials, HBAbstractKey& account) {
  DBError const error = CallLogin(mConnection, fileUser.GetSessionID(), mRemoteSerial,
                                  mRandomSeed + InternalCreation(), credentials, account);
  std::lock_guard const lock(mMutex);
  if (error == 0) mLogins.insert(fileUser.GetSessionID());
  return error;
}

void DBHostedFile::Logout(DBFileUser const& fileUser) {
  {
    std::lock_guard const lock(mMutex);
    if (mLogins.erase(fileUser.GetSessionID()) == 0) return;
  }
  if (mConnection.get()->IsConnected()) CallLogout(mConnection, fileUser.GetSessionID(), mRemoteSerial);
}

// A session that has logged in: the one that has opened the file may not be so far.
std::uint32_t DBHostedFile::GetReader() {
  std::lock_guard const lock(mMutex);
  return mLogins.empty() ? GetSessionID() : *mLogins.begin();
}

DBError DBHostedFile::LoginAll() {
  {
    std::lock_guard const lock(mMutex);
    mLogins.clear();
  }
  for (std::shared_ptr<DBFileUser> const& fileUser : GetFileUsers()) {
    DBAuthenticationInfo credentials = fileUser->GetAuthenticationInfo();
    HBKey<255> account(KNull);
    if (DBError const error = Login(*fileUser, credentials, account); error != 0) return error;
    if (account == fileUser->GetUserAccountKey()) continue;
    Logout(*fileUser);
    return kErrorWrongAccount;
  }
  return 0;
}

// A new connection; then all who use the file are logged in again, and what the host has otherwise by now goes from the copy. Its
// records may be in other pages of the host's file, but never under other keys.
DBError DBHostedFile::Reconnect() {
  if (mConnection.get()->IsConnected() && GetLossReason() == 0) return 0;
  mCopy.BeginEdit();
  SetLossReason(kErrorHostLost);
  SetSupplier(nullptr);  // the copy as it is
  DBError error(Bind());
  if (error == 0) error = LoginAll();
  if (error == 0) error = DBError(mCopy.CompareWithHost());
  SetSupplier(&mCopy);
  if (error == 0) {
    SetLossReason(0);
    TouchRights();
    TouchRecordStamp();
  }
  mCopy.EndEdit();
  return error;
}

// --- Changes -----------------------------------------------------------------------------------------------

Error DBHostedFile::Note(Error const& error) {
  if (error != 0 && mConnection.get() && !mConnection.get()->IsConnected()) Lost(error);
  return error;
}

void DBHostedFile::NoteChanged(HBSerialKey<5> const& table, HBSerialKey<9> const& row) {
  constexpr std::uint32_t kChanged = 0x200;
  DBNotifyLists news;
  news.Add(row.GetValue(), row.GetValue(), kChanged);
  mCopy.FollowRows(table, news);
}

DBError DBHostedFile::ReserveRows(DBFileUser const& fileUser, std::uint32_t transaction,
                                  HBSerialKey<5> const& table, std::uint32_t count, HBSerialKey<9>& first) {
  std::uint64_t number = 0;
  Error const error = Note(CallCreateRecord(mConnection, fileUser.GetSessionID(), mRemoteSerial, transaction,
                                            table, count, number));
  first = HBSerialKey<9>(number);
  return DBError(error);
}

DBError DBHostedFile::Commit(DBFileUser const& fileUser, std::uint32_t transaction, HBPosition const& records,
                             HBPosition const& held) {
  DBError const error =
      CallCommit(mConnection, fileUser.GetSessionID(), mRemoteSerial, transaction, records, held);
  static_cast<void>(Note(error));
  return error;
}

DBError DBHostedFile::Run(DBFileUser const& fileUser, HBPosition& program) {
  DBError const error = CallProgram(mConnection, fileUser.GetSessionID(), mRemoteSerial, program);
  static_cast<void>(Note(error));
  return error;
}

DBError DBHostedFile::NextSerialValue(DBFileUser const& fileUser, HBSerialKey<5> const& table,
                                      HBSerialKey<5> const& field, unistring& value, std::int32_t step,
                                      std::uint32_t flags) {
  return DBError(Note(
      CallSerialize(mConnection, fileUser.GetSessionID(), mRemoteSerial, table, field, value, step, flags)));
}

DBError DBHostedFile::BuildIndex(DBFileUser const& fileUser, HBSerialKey<5> const& table,
                                 HBSerialKey<5> const& field, std::uint32_t options) {
  return DBError(
      Note(CallBuildIndex(mConnection, fileUser.GetSessionID(), mRemoteSerial, table, field, options)));
}

// One node of a program, as with an edit.
DBError DBHostedFile::Upload(DBFileUser const& fileUser, HBAbstractKey const& key) {
  HBTempPosition root;
  DBProgramPosition program;
  program.SetRootPosition(root, KIndex);
  AddUpload(program, HBPosition(fileUser.GetTempFile(), KNull), key);
  return Run(fileUser, program.GetRoot());
}

void DBHostedFile::BeginEdit() {
  mCopy.BeginEdit();
  ++mEdits;
}

void DBHostedFile::NoteEdited(DBFileUser const& fileUser, HBAbstractKey const& path) {
  mEdited.insert(HBKey<30>(path));
  mEditor = &fileUser;
}

Error DBHostedFile::EndEdit(Error const& error) {
  Error result = error;
  if (--mEdits == 0) {
    std::set<HBKey<30>> edited;
    edited.swap(mEdited);
    if (!edited.empty() && error == 0) result = Error(SendEdit(edited).GetCode());
    if (!edited.empty() && result != 0) mCopy.FollowSchema();  // back to what the host has
  }
  mCopy.EndEdit();
  return result;
}

// The node under the key below `from` takes the place of the host's, or that goes.
void DBHostedFile::AddUpload(DBProgramPosition& program, HBPosition const& from,
                             HBAbstractKey const& key) const {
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
  instruction.PutSwapped(KFileId, mRemoteSerial);
  if (HBPosition(from).NodeExists(key)) {
    program.GetDataPosition(data, source);
    data.CopyFrom(from, key, child, 0, nullptr);
  } else {
    instruction.Put(KDelList, gone);
    program.GetDataPosition(data, gone);
    data.Put(child, nullptr, 0);
  }
}

// All catalogs of an edit travel in one program, which the host runs as one change. Tables that are gone come last.
DBError DBHostedFile::SendEdit(std::set<HBKey<30>> const& edited) {
  HBTempPosition root;
  DBProgramPosition program;
  program.SetRootPosition(root, KIndex);
  HBPosition instruction;
  HBSerialKey<5> number;
  for (HBKey<30> const& path : edited) {
    if (path.SubKeyCount() > 1) AddUpload(program, HBPosition(this, KNull), path);
  }
  for (HBKey<30> const& table : edited) {
    if (table.SubKeyCount() != 1) continue;
    program.CreateNextInstruction(DBQueryProgram::kDeleteTableOp, instruction, number);
    instruction.Put(KSrc, table);
    instruction.PutSwapped(KFileId, mRemoteSerial);
  }
  return Run(*mEditor, program.GetRoot());
}

// --- The copy ----------------------------------------------------------------------------------------------

Error DBHostedFile::Download(HBAbstractKey const& place, HBPosition const& to, HBPosition::NodeState& state) {
  return PatientCall([&] { return CallDownload(mConnection, GetReader(), mRemoteSerial, place, to, state); });
}

Error DBHostedFile::DownloadRows(HBAbstractKey const& records, std::vector<std::uint64_t> const& rows,
                                 HBPosition& to) {
  HBTempPosition wanted;
  for (std::uint64_t const row : rows) wanted.Put(HBSerialKey<9>(row), nullptr, 0);
  return CallDownloadList(mConnection, GetReader(), mRemoteSerial, records, wanted, to);
}

Error DBHostedFile::CompareCounts(HBPosition const& counts, HBPosition& different) {
  return CallCompareModCounts(mConnection, GetReader(), mRemoteSerial, counts, different);
}

// --- What the host tells -----------------------------------------------------------------------------------

void DBHostedFile::TakeNews() {
  static thread_local bool isAsking = false;
  if (isAsking || !mConnection.get() || !mConnection.get()->IsConnected()) return;
  isAsking = true;
  RCTransaction call(mConnection, 127, 20, 0, 0);
  static_cast<void>(call.Send());
  isAsking = false;
}

void DBHostedFile::Follow(RCConnection& connection, std::int32_t, unsigned char const* bytes,
                          std::uint16_t length) {
  auto const message = std::make_shared<DBMesg>(std::max<std::uint32_t>(length, 800));
  if (!message->SetAndUnmarshall(&connection, bytes, length)) return;
  DBHostedFile* hosted = nullptr;
  {
    std::lock_guard const lock(sHostedMutex);
    for (DBHostedFile* const file : sHosted) {
      if (file->mRemoteSerial == message->GetFileId() && file->mConnection.get() == &connection)
        hosted = file;
    }
    if (!hosted) return;
    ++hosted->mFollowers;
  }
  HostedCopy::AfterOwnWork([hosted, message] {
    hosted->FollowMessage(*message);
    std::lock_guard const lock(sHostedMutex);
    if (--hosted->mFollowers == 0) sFollowed.notify_all();
  });
}

// Type 3: what catalogs keep. Type 5: all of a table. Others: one record, whose key this is.
void DBHostedFile::FollowMessage(DBMesg const& message) {
  constexpr std::uint32_t kType = 0xFF;
  HBKey<255> key(KNull);
  HBKey<255> table;
  HBKey<255> row;
  if (!message.GetMesgKey(key)) return;
  if ((message.AttnCode() & kType) == 3) return mCopy.FollowSchema();
  DBNotifyLists news;
  key.Extract(table, 1);
  if ((message.AttnCode() & kType) == 5) {
    news.allChanged = true;
  } else if (key.SubKeyCount() == 3) {
    key.Extract(row, 3);
    news.Add(row.GetSerialKeyValue(), row.GetSerialKeyValue(), message.AttnCode());
  }
  mCopy.FollowRows(HBSerialKey<5>(table), news);
}

}  // namespace Velmar
