#include "NetHostInternalFileUser.h"

#include <algorithm>

#include "DBPrivilegeExtensions.h"
#include "DBUserAccount.h"
#include "support/ApplicationInfo.h"
#include "support/Collation.h"
#include "support/Debug.h"
#include "support/Random.h"
#include "support/Unicode.h"
#include "vaultine/remote/GuestIndex.h"

namespace Velmar {

namespace {

constexpr char16_t kPart = 0xE000;
constexpr std::uint32_t kWindow = 300;  // seconds

// Where somebody shares a file of his own, nobody looks after locked accounts. There people may go on for longer than they ever do,
// and programs that guess can't.
constexpr std::size_t kMostOfPeople = 50;
std::size_t GetMostAttempts() {
  return ApplicationInfo::GetApplicationType() == ApplicationInfo::kServer ? 5 : kMostOfPeople;
}

// Tells whether two passwords are the same, and to this process alone.
SHA256 Mark(unistring const& password) {
  if (password.empty()) return {};
  static UUniqueID const secret(true);
  SHA256Context context;
  context.Update(secret.GetBytes(), 16);
  context.Update(password);
  return context.Get();
}

}  // namespace

std::uint32_t NetHostInternalFileUser::CalcGuestCount() const { return GuestCount() + 1; }

bool NetHostInternalFileUser::NotifyCatalogChange(HBAbstractKey const& path, bool deleteFromTempFile) {
  std::lock_guard const lock(mQuestionsMutex);
  return DBFileUser::NotifyCatalogChange(path, deleteFromTempFile);
}

NetHostInternalFileUser::Question::Question(NetHostInternalFileUser& file) : mLock(file.mQuestionsMutex) {
  file.FollowSchema();
  file.GetUserAccountCatalog().ClearCachedData();
  file.GetPrivilegeExtensionsCatalog().ClearCachedData();
}

// --- Failed logins -----------------------------------------------------------------------------------------

// Whoever could name the kind of client as he likes would have five guesses with each name. A digest, since names come in any length.
std::string NetHostInternalFileUser::MakeBadAttemptID(DBAuthenticationInfo const& login,
                                                      unistring const& from) {
  HBSerialKey<7> kind;
  {
    Question const question(*this);
    kind = GetPrivilegeExtensionsCatalog().GetKeyByName(login.GetPrivilegeExtension());
  }
  unistring name = ComposeLetters(login.GetUserNameW());
  std::transform(name.begin(), name.end(), name.begin(), Unicode::FoldCase);  // as accounts are found
  SHA256Context context;
  context.Update(name + kPart + kind.KeyToText() + kPart + from);
  SHA256 const id = context.Get();
  return std::string(reinterpret_cast<char const*>(id.GetBytes()), SHA256::kSize);
}

bool NetHostInternalFileUser::IsFull(BadAttempts const& attempts) {
  auto const guesses = std::count_if(attempts.begin(), attempts.end(),
                                     [](BadAttempt const& attempt) { return !attempt.isForgiven; });
  return static_cast<std::size_t>(guesses) >= GetMostAttempts() || attempts.size() >= kMostOfPeople;
}

// A full list stays whole: the account is locked until nobody has tried for as long as the window.
void NetHostInternalFileUser::Flush(BadAttempts& attempts) {
  if (attempts.empty()) return;
  Tick const now = Tick::CurrentTick();
  if (now.DiffSecs(attempts.back().time) >= kWindow) return attempts.clear();
  if (IsFull(attempts)) return;
  std::erase_if(attempts, [&](BadAttempt const& attempt) { return now.DiffSecs(attempt.time) >= kWindow; });
}

void NetHostInternalFileUser::Print(char const* what, BadAttempts const& attempts,
                                    DBAuthenticationInfo const& login) const {
  if (gDebugger.IsPrintable(57))
    DebugStreamMsg() << what << ": " << attempts.size() << " bad attempts for acct " << login.GetUserNameW()
                     << " on " << GetDisplayName();
}

bool NetHostInternalFileUser::IsAtBadAttemptLimit(DBAuthenticationInfo const& login, unistring const& from) {
  std::string const id = MakeBadAttemptID(login, from);
  std::lock_guard const lock(mBadAttemptsMutex);
  auto const found = mBadAttempts.find(id);
  if (found == mBadAttempts.end()) return false;
  Flush(found->second);
  Print("IsAtBadAttemptLimit", found->second, login);
  bool const isLocked = IsFull(found->second);
  if (found->second.empty()) mBadAttempts.erase(found);
  return isLocked;
}

// The same wrong password again is no guess.
bool NetHostInternalFileUser::IncrementBadAttemptCount(DBAuthenticationInfo const& login,
                                                       unistring const& from) {
  SHA256 const password = Mark(login.GetPassword());
  std::string const id = MakeBadAttemptID(login, from);
  std::lock_guard const lock(mBadAttemptsMutex);
  BadAttempts& attempts = mBadAttempts[id];
  Flush(attempts);
  bool const isKnown = std::any_of(attempts.begin(), attempts.end(),
                                   [&](BadAttempt const& attempt) { return attempt.password == password; });
  if (isKnown || IsFull(attempts)) return false;
  attempts.push_back({password, Tick::CurrentTick()});
  Print("IncrementBadAttemptCount", attempts, login);
  return IsFull(attempts);
}

void NetHostInternalFileUser::ForgiveBadAttempt(DBAuthenticationInfo const& login, unistring const& from) {
  SHA256 const password = Mark(login.GetPassword());
  std::string const id = MakeBadAttemptID(login, from);
  std::lock_guard const lock(mBadAttemptsMutex);
  auto const found = mBadAttempts.find(id);
  if (found == mBadAttempts.end()) return;
  for (BadAttempt& attempt : found->second) {
    if (attempt.password == password) attempt.isForgiven = true;
  }
}

NetHostInternalFileUser::Attempt::Attempt(NetHostInternalFileUser& file, DBAuthenticationInfo const& login,
                                          unistring const& from)
    : mFile(file), mId(file.MakeBadAttemptID(login, from)), mPassword(Mark(login.GetPassword())) {
  if (file.IsAtBadAttemptLimit(login, from)) return;
  std::lock_guard const lock(file.mBadAttemptsMutex);
  std::vector<SHA256> different{mPassword};
  auto const note = [&](SHA256 const& password) {
    if (std::find(different.begin(), different.end(), password) == different.end())
      different.push_back(password);
  };
  if (auto const failed = file.mBadAttempts.find(mId); failed != file.mBadAttempts.end()) {
    for (BadAttempt const& attempt : failed->second) {
      if (!attempt.isForgiven) note(attempt.password);
    }
  }
  std::vector<SHA256>& attempts = file.mAttempts[mId];
  for (SHA256 const& password : attempts) note(password);
  mIsAllowed = different.size() <= GetMostAttempts();
  if (mIsAllowed) attempts.push_back(mPassword);
  if (attempts.empty()) file.mAttempts.erase(mId);
}

NetHostInternalFileUser::Attempt::~Attempt() {
  if (!mIsAllowed) return;
  std::lock_guard const lock(mFile.mBadAttemptsMutex);
  auto const attempts = mFile.mAttempts.find(mId);
  attempts->second.erase(std::find(attempts->second.begin(), attempts->second.end(), mPassword));
  if (attempts->second.empty()) mFile.mAttempts.erase(attempts);
}

void NetHostInternalFileUser::FlushBadAttempts(bool all) {
  std::lock_guard const lock(mBadAttemptsMutex);
  for (auto& [id, attempts] : mBadAttempts) Flush(attempts);
  std::erase_if(mBadAttempts, [&](auto const& entry) { return all || entry.second.empty(); });
}

}  // namespace Velmar
