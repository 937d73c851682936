#include "RCPerformScriptOnHost.h"

#include <chrono>
#include <condition_variable>
#include <map>
#include <mutex>
#include <new>

#include "DBFileUser.h"
#include "DBTaskKind.h"
#include "RCConnection.h"
#include "support/Digits.h"
#include "support/MemoryReserve.h"
#include "support/Scsu.h"
#include "support/Task.h"
#include "vaultine/locks/DBLockError.h"
#include "vaultine/remote/GuestIndex.h"

namespace Velmar {

// The request, from its end: flags, 2 bytes; the script; its parameter. The answer: error, 2 bytes; result; what the error says.

namespace {

constexpr std::uint32_t kMostText = 1'000'000;  // bytes
constexpr std::uint32_t kSize = 2 * kMostText + 30;
constexpr std::uint16_t kDoesNotWait = 1;
constexpr char16_t kSeparator = u'\r';

bool IsTooLong(unistring const& text) {
  return text.size() > kMostText || SCSUCompressFromUnistring(text).size() > kMostText;
}

// --- What goes with an error -------------------------------------------------------------------------------

// The kind of the detail and its parts, with a carriage return behind each but the last one, which is a message.
unistring DescribeDetail(DBError const& error) {
  if (DBLockError detail(0); detail.Retrieve(error)) {
    DBLock const& lock = detail.GetLock();
    if (!lock.GetPath()) return {};
    return u"DBLockError\r" + lock.GetPath()->GetKey().KeyToText() + kSeparator +
           ToDigits(lock.GetPath()->GetHostFileId()) + kSeparator + ToDigits(lock.Type()) + kSeparator +
           detail.GetUserNameList();
  }
  ExtendedError const* const detail = ExtendedError::GetPtr(error);
  if (auto const* const file = dynamic_cast<DBFileError const*>(detail))
    return u"DBFileError\r" + ToDigits(file->GetFileError().GetCode()) + kSeparator +
           file->GetPath().GetUserEntryFormat() + kSeparator + file->GetMiscString();
  if (auto const* const text = dynamic_cast<ErrorString const*>(detail))
    return u"ErrorString\r" + text->GetText();
  return {};
}

struct Parts {
  unistring Next() {
    std::size_t const end = std::min(text.find(kSeparator), text.size());
    unistring const part = text.substr(0, end);
    text = text.substr(std::min(end + 1, text.size()));
    return part;
  }
  int NextNumber() { return std::atoi(Next().ToUTF8().c_str()); }
  unistring text;
};

DBError RebuildError(int code, unistring const& description, DBLockUser const& guest) {
  Parts parts{description};
  unistring const kind = parts.Next();
  if (code == 0 || kind.empty()) return code;
  if (kind == u"ErrorString") return ErrorString(code, parts.text);
  if (kind == u"DBFileError") {
    int const inner = parts.NextNumber();
    UniversalPath path;
    static_cast<void>(path.SetUserEntryFormat(parts.Next()));
    return DBFileError(code, Error(inner), path, parts.text);
  }
  if (kind == u"DBLockError") {
    HBKey<255> key(KNull);
    static_cast<void>(key.TextToKey(parts.Next(), 255));
    std::int32_t const file = parts.NextNumber();
    int const type = parts.NextNumber();
    DBLockError detail(code, static_cast<DBLockType>(type), guest, DBLock::MakePath(file, key, 0));
    detail.SetUserNameList(parts.text);
    return detail;
  }
  return code;
}

// --- Scripts that somebody waits for -----------------------------------------------------------------------

struct Outcome {
  bool isThere = false;
  unistring result;
  Error error;
};
std::mutex sScriptsMutex;
auto& sFinished = *new std::condition_variable;
auto& sScripts = *new std::map<int, Outcome>;
int sLastScript = 0;

}  // namespace

// --- The guest ---------------------------------------------------------------------------------------------

RCPerformScriptOnHost::RCPerformScriptOnHost(std::shared_ptr<DBFileUser> const& fileUser)
    : RCTransaction(*fileUser, kOpcode, kSize) {}

DBError RCPerformScriptOnHost::Call(HBSerialKey<7> const& script, unistring const& parameter, bool waits,
                                    unistring& result) {
  bool const isTooLong = IsTooLong(parameter);
  ResetCallPush();
  if (!isTooLong) Push(parameter);
  result.clear();  // both may be one variable
  if (isTooLong) return kErrorParameterTooLong;
  Push(script);
  Push(waits ? std::uint16_t{0} : kDoesNotWait);
  if (Error const error = Send(); error != 0) return error;
  if (GetTransactionLength() < 2) return kErrorNotAvailable;
  auto const code = Pop<std::uint16_t>();
  unistring const found = Pop<unistring>();
  if (waits) result = found;
  return RebuildError(code, Pop<unistring>(), DBLockUser(GetSessionId(), 0, &GetConnection()));
}

// --- The host ----------------------------------------------------------------------------------------------

bool RCPerformScriptOnHost::Perform() {
  unistring result;
  unistring detail;
  MemoryReserve::Pause const untilItsEnd;  // it may take any amount
  DBError const error = Run(result, detail);
  ResetPerformPush();
  Push(detail);
  Push(result);
  Push(static_cast<std::uint16_t>(error.GetCode()));
  return true;
}

// What the script works with outlasts the login when its guest has gone: it only hears later that it is to end.
static std::shared_ptr<DBFileUser> KeepFileUser(GuestIndex::Guest const& guest) {
  return {std::make_shared<GuestIndex::Guest>(guest), &guest->GetFileUser()};
}

namespace {

// The application may let a script do more than its guest, or log in as somebody else. That ends with the guest's turn: whatever follows, he
// asks for himself. Only when he has gone, nothing follows, and the script may still be calculating.
class GivenAccess {
public:
  explicit GivenAccess(NetGuestFile& guest) : mGuest(guest) {}
  ~GivenAccess() {
    if (!mGuest.GetConnection().IsConnected() || mGuest.IsLeaving()) return;
    try {
      mGuest.ReturnToOwnLogin();
    } catch (std::bad_alloc const&) {  // his next turn begins with it
    }
  }
  GivenAccess(GivenAccess const&) = delete;
  GivenAccess& operator=(GivenAccess const&) = delete;

private:
  NetGuestFile& mGuest;
};

}  // namespace

DBError RCPerformScriptOnHost::Run(unistring& result, unistring& detail) {
  RefCountedObjPtr<NetGuestFile> const guest = FindGuest(*this);
  if (!guest) return kErrorNoPrivilegeSet;
  bool const waits = !(Pop<std::uint16_t>() & kDoesNotWait);
  HBSerialKey<7> script;
  Pop(script);
  unistring const parameter = Pop<unistring>();
  if (HasFailed()) return kErrorBadReply;
  NetGuestFile::Turn const turn(*guest);
  if (!turn) return kErrorFileClosed;
  guest->ReadGlobalsOfFile();
  GivenAccess const given(*guest);
  int id = 0;
  {
    std::lock_guard const lock(sScriptsMutex);
    id = ++sLastScript;
    if (waits) sScripts[id];
  }
  DBError error = StartScript(id, waits, KeepFileUser(guest), script, parameter);
  if (!waits) return error;
  std::unique_lock lock(sScriptsMutex);
  Outcome& outcome = sScripts[id];
  if (error == 0) {
    Task task(kRunningScript, Task::kCancellable, 0, 0);
    task.Begin();
    bool goesOn = true;
    while (goesOn && !sFinished.wait_for(lock, std::chrono::seconds(1), [&] { return outcome.isThere; })) {
      lock.unlock();
      goesOn = task.Continue() && GetConnection().IsConnected() && !guest->IsLeaving();
      lock.lock();
    }
    if (!goesOn) {
      lock.unlock();
      AbortScript(id);
      lock.lock();
    }
    error = outcome.isThere ? DBError(outcome.error) : DBError(kErrorFileClosed);
    result = std::move(outcome.result);
  }
  sScripts.erase(id);
  lock.unlock();
  if (IsTooLong(result)) {
    result.clear();
    return kErrorResultTooLong;
  }
  detail = DescribeDetail(error);
  if (detail.size() + result.size() > kMostText) detail.clear();
  return error;
}

DBError RCPerformScriptOnHost::StartScript(int, bool, std::shared_ptr<DBFileUser> const&,
                                           HBSerialKey<7> const&, unistring const&) {
  return kErrorNotAvailable;
}
void RCPerformScriptOnHost::AbortScript(int) {}

void RCPerformScriptOnHost::ScriptFinished(int id, unistring const& result, Error const& error) {
  std::lock_guard const lock(sScriptsMutex);
  auto const found = sScripts.find(id);
  if (found == sScripts.end()) return;
  found->second = {true, result, error};
  sFinished.notify_all();
}

void RCPerformScriptOnHost::AllScriptFailure(Error const& error) {
  std::lock_guard const lock(sScriptsMutex);
  for (auto& [id, outcome] : sScripts) outcome = {true, {}, error};
  sFinished.notify_all();
}

// --- Names of scripts --------------------------------------------------------------------------------------

DBScriptNameCatalog::DBScriptNameCatalog(DBFileUser& fileUser)
    : DBCatalog(fileUser, KScriptDefs, KScriptDefs, kNeedMemberNameUnique),
      M_DBNameList(static_cast<DBCatalog&>(*this)) {}
DBError DBScriptNameCatalog::Open(bool) { return kErrorBadReply; }
std::unique_ptr<DBCatalogMember> DBScriptNameCatalog::MakeMember(HBAbstractKey const&) { return nullptr; }

}  // namespace Velmar
