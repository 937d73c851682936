#include "vaultine/remote/RCHostTimeStamp.h"

#include "DBMetaTree.h"
#include "NetHostInternalFileUser.h"
#include "RCConnection.h"
#include "vaultine/catalog/Patience.h"
#include "vaultine/remote/GuestIndex.h"
#include "vaultine/remote/HostEdits.h"
#include "vaultine/remote/HostRules.h"

namespace Velmar {

bool RCHostTimeStamp::IsKnown() const {
  FixPt const now = DateTime::Now().GetSecondsSinceEpoch();
  FixPt const last = GetConnection().GetLastLocalTimestamp();
  FixPt const minute(60);
  return now - last < minute && last - now < minute;
}

DateTime RCHostTimeStamp::Guess() const {
  DateTime time = DateTime::Now();
  time.SetSecondsSinceEpoch(time.GetSecondsSinceEpoch() + GetConnection().GetLastTimestampDelta());
  return time;
}

DateTime RCHostTimeStamp::Call() {
  HBKey<130> answer(KNull);
  if (!IsKnown() && Send() == 0 && GetTransactionLength() > 0) Pop(answer);
  DateTime there;
  if (answer.IsEmpty() || DBDateTimeKey::Get(answer, there) != DateTime::kAsTyped) return Guess();
  FixPt const now = DateTime::Now().GetSecondsSinceEpoch();  // he may have taken long
  GetConnection().SetLastTimestampDelta(there.GetSecondsSinceEpoch() - now);
  GetConnection().SetLastLocalTimestamp(now);
  return there;
}

bool RCHostTimeStamp::Perform() {
  ResetPerformPush();
  Push(DBDateTimeKey(DateTime::Now(), false));
  return true;
}

namespace {

template <class Call, class Number>
Number Ask(DBFileUser const& fileUser, signed char opcode) {
  Call call(fileUser, opcode, 24);
  call.Push(fileUser.GetMainFile()->GetRemoteSerialNumber());
  return call.Send() == 0 && call.GetTransactionLength() >= sizeof(Number) ? call.template Pop<Number>() : 0;
}

// Only those who have the file open may know.
std::shared_ptr<NetHostInternalFileUser> PopFile(RCTransaction& call) {
  auto const file = call.Pop<std::int32_t>();
  return file == static_cast<std::int32_t>(call.GetFileId()) ? FindSharedFile(file) : nullptr;
}

}  // namespace

std::int64_t RCGetFileSize::Call(DBFileUser const& fileUser) {
  return Ask<RCGetFileSize, std::int64_t>(fileUser, 83);
}
bool RCGetFileSize::Perform() {
  std::int64_t size = 0;
  if (auto const file = PopFile(*this)) static_cast<void>(file->GetMainFile()->GetEOF(size));
  ResetPerformPush();
  Push(size);
  return true;
}

std::uint32_t RCGetCalcGuestCount::Call(DBFileUser const& fileUser) {
  return Ask<RCGetCalcGuestCount, std::uint32_t>(fileUser, 84);
}
bool RCGetCalcGuestCount::Perform() {
  auto const file = PopFile(*this);
  // He may have heard already what a commit did to one of its tables, and asks whether that was all.
  if (file && file->HasFile()) LockMutex const whole(file->GetMainFile()->GetTellingMutex());
  HostRules::TellNews(GetConnection());
  ResetPerformPush();
  Push(std::uint8_t{file && file->HasFile() && PausingThreads::HaveAny(*file->GetMainFile())});
  Push(GetConnection().CountNews());
  PushEdits(*this, file ? file->GetMainFile() : nullptr);
  Push(file && file->HasFile() ? file->CalcGuestCount() : 0);
  return true;
}

}  // namespace Velmar
