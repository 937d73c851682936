#include "DBUserAccount.h"

#include "DBFileUser.h"
#include "DBMetaTree.h"
#include "DBPrivileges.h"
#include "cloud/rest/CloudNames.h"
#include "support/Collation.h"
#include "support/Digest.h"
#include "support/FixPt.h"
#include "support/Unicode.h"
#include "vaultine/accounts/AccountTexts.h"
#include "vaultine/accounts/NewPassword.h"
#include "vaultine/accounts/Tampering.h"
#include "vaultine/locks/DBBundleLock.h"

namespace Velmar {

// Below the node of an account:
//   02  type, 1 byte; missing for 0
//   03  description
//   04  digest, 16 bytes
//   06  password; see DBPassword.cpp
//   0A  status: the key of the date and time when the password was set, with flags for its microseconds:
//       0x40000 it must be changed, 0x80000 the account is disabled
//   0B  key of the privilege set, without its total length
//   10  name
//   5D  data of the application
// A fresh "Admin" has no 02 and no 03, and 0B holds 01 01.
// Accounts of type 42 and 43 are named by the keys of a team and of a person or group, and by the names of
// both, with U+FFFF between the four.

namespace {

constexpr HBKey<2> const& KPassword = KRequests;
constexpr HBKey<2> KAccountStatus(0x0A);
constexpr HBKey<2> KPrivilegeSet(0x0B);
constexpr std::int32_t kForceExpire = 0x40000;
constexpr std::int32_t kDisabled = 0x80000;
constexpr std::int64_t kMicrosADay = 86'400'000'000;
constexpr char16_t kPartSeparator = 0xFFFF;
enum : int {
  kNotWritten = -1,
};

DateTime LongAgo() noexcept { return DateTime(1024, 1, 1, 0, 0, 0, 0); }
bool IsZORO(DBUserAccount::UserType type) noexcept {
  return type == DBUserAccount::kZOROUser || type == DBUserAccount::kZOROGroup;
}

// He counts the days of a password, and the clock of a guest may be years off.
DateTime GetTimeOfHost(DBFileUser& fileUser) {
  constexpr std::uint16_t kHostTimeStamp = 1060;
  DBData now;
  return fileUser.GetValue(kHostTimeStamp, nullptr, 1, now) == 0 ? now.GetAsTimeStamp() : DateTime::Now();
}

}  // namespace

HBSerialKey<7> const& DBUserAccount::KGuestAccount() noexcept {
  static HBSerialKey<7> const key(KIndex);
  return key;
}

DBUserAccount::DBUserAccount(DBUserAccountCatalog& catalog, HBAbstractKey const& key)
    : DBCatalogMember(catalog, key) {}
DBUserAccount::DBUserAccount(DBUserAccountCatalog& catalog, unistring const& name)
    : DBUserAccount(catalog, catalog.GetKeyByName(name)) {}
DBUserAccount::DBUserAccount(DBFileUser const& fileUser, HBAbstractKey const& key)
    : DBUserAccount(fileUser.GetUserAccountCatalog(), key) {}
DBUserAccount::DBUserAccount(DBFileUser const& fileUser, unistring const& name)
    : DBUserAccount(fileUser.GetUserAccountCatalog(), name) {}

void DBUserAccount::ClearCachedData() {
  DBCatalogMember::ClearCachedData();
  if (!IsOpen()) mFormerType = -1;  // whatever others change meanwhile, an edit knows how it began
}

// --- Who may change it -------------------------------------------------------------------------------------

bool DBUserAccount::HasSufficientAccess() const {
  DBFileUser const& fileUser = GetFileUser();
  if (fileUser.HasGlobalAccess()) return true;
  return !(GetPrivilegesKey() == DBPrivileges::KFullAccess()) &&
         fileUser.HasAccess(DBPrivileges::kManageAccounts);
}

bool DBUserAccount::HasSufficientAccessToSetPrivilegesKey(HBSerialKey<7> const& key) const {
  return key == DBPrivileges::KFullAccess() ? GetFileUser().HasGlobalAccess() : HasSufficientAccess();
}

// Everybody may open their own account, to change its password. That may take them hours, and its lock is for the commit alone. A host
// sees to that himself.
DBError DBUserAccount::Open(bool ignoreCheckOut) {
  bool const isFree = HasSufficientAccess();
  if (!isFree && !(GetFileUser().GetUserAccountKey() == GetKey())) return kErrorNeedsFullAccess;
  mOwnPassword.reset();
  DBError const error = DBCatalogMember::Open(ignoreCheckOut);
  bool const isForHours = error == 0 && !isFree && mLock && !GetFileUser().IsRemote();
  if (DBLock* const lock = isForHours ? mLock->GetLock() : nullptr) {
    static_cast<void>(lock->Unlock(0));
    lock->SetType(kDBLockNone);
  }
  return error;
}

// Whoever has changed the account since may have given it another password.
static DBError LockAgain(DBUserAccount const& account, DBLock& lock) {
  DBFileUser& fileUser = account.GetFileUser();
  std::unique_ptr<DBBundleLock> again;
  DBError const error = DBBundleLock::Create(again, fileUser, lock.GetPath()->GetKey(), kDBLockW, nullptr);
  if (error != 0) return error;
  DBUserAccountCatalog catalog(fileUser);
  DBUserAccount const stored(catalog, account.GetKey());
  if (!stored.Exists() || stored.GetModCount() != account.GetModCount()) return kErrorLockConflict;
  std::swap(lock, *again->GetLock());
  return 0;
}

DBError DBUserAccount::Create(HBAbstractKey const* key) {
  mOwnPassword.reset();
  return HasSufficientAccess() ? DBCatalogMember::Create(key) : kErrorNeedsFullAccess;
}

// The copy has the password and the privileges of the source, so whoever makes it must be allowed to change
// that.
DBError DBUserAccount::Duplicate(DBCatalogMember const& source) {
  if (source.GetKey() == KGuestAccount()) return kErrorOnlyOneGuest;
  if (!static_cast<DBUserAccount const&>(source).HasSufficientAccess()) return kErrorNeedsFullAccess;
  if (DBError const error = CreateCopy(source); error != 0) return error;
  // In another file the key may be that of a set that allows more. Somebody has to choose one there.
  auto const getSetName = [&](DBFileUser const& fileUser) {
    return DBPrivileges(fileUser, GetPrivilegesKey()).GetNameNonLocalized();
  };
  if (getSetName(source.GetFileUser()) != getSetName(GetFileUser())) SetMemberData(KPrivilegeSet, KNull);
  return 0;
}

// --- Type and names ----------------------------------------------------------------------------------------

DBUserAccount::UserType DBUserAccount::GetUserType() const {
  std::uint8_t type = 0;
  GetMemberDataSwapped(KType, type);
  return static_cast<UserType>(type);
}

void DBUserAccount::SetUserType(UserType type) {
  if (!HasSufficientAccess()) return;
  if (IsOpen() && mFormerType < 0) mFormerType = GetUserType();
  SetMemberDataSwapped(KType, static_cast<std::uint8_t>(type));
}

void DBUserAccount::SetDescription(unistring const& text) {
  if (HasSufficientAccess()) SetMemberData(KDescription, text);
}

std::vector<unistring> DBUserAccount::ParseZOROName(unistring const& name, int lastPart) {
  char16_t const separator = name.find(kPartSeparator) != unistring::npos ? kPartSeparator : u':';
  std::vector<unistring> parts(static_cast<std::size_t>(lastPart) + 1);
  std::size_t begin = 0;
  for (unistring& part : parts) {
    std::size_t const end = std::min(name.find(separator, begin), name.size());
    part = name.substr(begin, end - begin);
    if (end == name.size()) break;
    begin = end + 1;
  }
  if (lastPart >= 3 && parts[3].empty() && parts[1].find(u'@') != unistring::npos) parts[3] = parts[1];
  return parts;
}

unistring DBUserAccount::CombineZOROName(unistring const& teamID, unistring const& teamName,
                                         unistring const& entityID, unistring const& entityName) {
  unistring name = teamID;
  for (unistring const* const part : {&entityID, &teamName, &entityName}) {
    name += kPartSeparator;
    name += *part;
  }
  return name;
}

unistring DBUserAccount::GetZOROPart(int part) const {
  return IsZORO(GetUserType()) ? ParseZOROName(GetName(), part)[part] : unistring();
}

unistring DBUserAccount::GetUserAccountName() const {
  if (GetKey() == KGuestAccount()) return GetAccountText(119, u"Guest");
  if (!IsZORO(GetUserType())) return GetName();
  std::vector<unistring> parts = ParseZOROName(GetName(), 3);
  if (parts[2].empty()) parts[2] = FetchTeamNameFromZOROTeamID(parts[0]);
  if (parts[3].empty()) {
    parts[3] = GetUserType() == kZOROGroup ? FetchGroupNameFromZOROGroupID(parts[0], parts[1])
                                           : FetchEmailNameFromZOROEmailID(parts[0], parts[1]);
  }
  return unistring(parts[2] + u":" + parts[3]);
}

DBError DBUserAccount::ValidateName(unistring const& name) const {
  if (!HasSufficientAccess()) return kErrorNeedsFullAccess;
  DBError error;
  if (IsZORO(GetUserType())) {
    if (name.find(kPartSeparator) == unistring::npos) error = kErrorInvalidName;
  } else {
    error = BasicValidateName(name);
    if (error == 0) error = NameHasLeadingTrailingSpaces(name);
  }
  if (error != 0 && error != kErrorNotFormulaName) return error;
  return static_cast<DBUserAccountCatalog&>(GetParentCatalog()).IsNameUnique(name, GetKey())
             ? error
             : DBError(kErrorNameInUse);
}

// --- Status and privileges ---------------------------------------------------------------------------------

DateTime DBUserAccount::GetStatusInfo() const {
  DBDateTimeKey key;
  DateTime status;
  bool const isKnown = GetMemberData(KAccountStatus, key, DBDateTimeKey::GetByteCount() + 1) &&
                       key.Get(status) == DateTime::kAsTyped;
  return isKnown ? status : LongAgo();
}

void DBUserAccount::SetStatusInfo(DateTime const& status) {
  SetMemberData(KAccountStatus, DBDateTimeKey(status, false));
}

void DBUserAccount::SetStatusFlag(std::int32_t flag, bool on) {
  if (!HasSufficientAccess()) return;
  DateTime status = GetStatusInfo();
  status.microsecond = on ? status.microsecond | flag : status.microsecond & ~flag;
  SetStatusInfo(status);
}

bool DBUserAccount::IsEnabled() const { return !(GetStatusInfo().microsecond & kDisabled); }
void DBUserAccount::SetEnabled(bool enabled) { SetStatusFlag(kDisabled, !enabled); }
bool DBUserAccount::IsForceExpire() const { return GetStatusInfo().microsecond & kForceExpire; }
void DBUserAccount::SetForceExpire(bool expire) { SetStatusFlag(kForceExpire, expire); }

bool DBUserAccount::GetExpiresDate(unistring& text, Locale const& locale) const {
  DateTime expires = GetStatusInfo();
  std::uint16_t const days = DBPrivileges(GetFileUser(), GetPrivilegesKey()).GetPasswordExpiration();
  if (days != 0) {
    expires.microsecond = 0;  // flags
    expires.SetMicroSecsSinceYearOne(expires.GetMicroSecsSinceYearOne() + days * kMicrosADay);
  } else if (IsForceExpire()) {
    expires = DateTime::Now();
  } else {
    return false;
  }
  text = expires.AsUnistring(locale);
  return true;
}

HBSerialKey<7> DBUserAccount::GetPrivilegesKey() const {
  HBSerialKey<7> key(KUnknown);
  GetMemberData(KPrivilegeSet, key, 8);
  return key;
}

void DBUserAccount::SetPrivilegesKey(HBSerialKey<7> const& key) {
  if (HasSufficientAccessToSetPrivilegesKey(key)) SetMemberData(KPrivilegeSet, key);
}

// --- Passwords ---------------------------------------------------------------------------------------------

bool DBUserAccount::GetDBPassword(DBPassword& password) const {
  HBPosition position;
  return HasSufficientAccess() && GetDataPos(position) && password.Read(position, KPassword);
}

void DBUserAccount::SetDBPassword(DBPassword const& password) {
  HBPosition position;
  if (HasSufficientAccess() && BeginWrite(position)) password.Write(position, KPassword);
}

// Some machines write an accented letter as one character, and others as two. A hash knows only the form that was typed first.
static bool VerifyInAnyForm(DBPassword const& stored, unistring const& password) {
  if (stored.Verify(password)) return true;
  for (auto* const getForm : {&ComposeLetters, &DecomposeLetters}) {
    unistring form = getForm(password);
    bool const isRight = form != password && stored.Verify(form);
    form.SecureClear();
    if (isRight) return true;
  }
  return false;
}

// An account that was of another type until this edit has no password yet: nothing is its password.
bool DBUserAccount::MatchPasswordData(unistring const& password) const {
  // A host tells nobody what it keeps of passwords, and lets in who knows his own.
  DBFileUser const& fileUser = GetFileUser();
  if (fileUser.IsRemote() && fileUser.GetUserAccountKey() == GetKey())
    return password == fileUser.GetUpdatedPassword();
  HBPosition position;
  DBPassword stored;
  if (!GetDataPos(position)) return false;
  return (stored.Read(position, KPassword) && VerifyInAnyForm(stored, password)) ||
         (WasOtherType() && password.empty());
}

DBError DBUserAccount::SetPasswordData(unistring const& password) {
  HBPosition position;
  DBPassword stored;
  if (DBError const error = stored.Set(password); error != 0) return error;
  if (!BeginWrite(position)) return kNotWritten;
  stored.Write(position, KPassword);
  return 0;
}

DBError DBUserAccount::TestQNPassword(unistring const& password, bool ignoreDisabled) const {
  if (!Exists() || GetUserType() != kInternal) return kErrorWrongAccount;
  DateTime const status = GetStatusInfo();
  if (!ignoreDisabled && (status.microsecond & kDisabled)) return kErrorAccountInactive;
  if (!MatchPasswordData(password)) return kErrorWrongAccount;
  if (password == sGuestAccountName) return 0;
  if (status.microsecond & kForceExpire) return kErrorPasswordExpired;
  std::uint16_t const days = DBPrivileges(GetFileUser(), GetPrivilegesKey()).GetPasswordExpiration();
  return days != 0 && DateTime::Now().GetDaysSinceEpoch() - status.GetDaysSinceEpoch() >= days
             ? kErrorPasswordExpired
             : 0;
}

DBError DBUserAccount::SetPassword(unistring const& password, bool ownChange) {
  if (!Exists()) return kErrorWrongAccount;
  if (GetUserType() != kInternal) return kErrorFixedPassword;
  DBPrivileges const privileges(GetFileUser(), GetPrivilegesKey());
  bool const isFree =
      ownChange ? privileges.HasFileOptions(DBPrivileges::kManageAccounts) : HasSufficientAccess();
  if (!isFree && !privileges.HasFileOptions(DBPrivileges::kChangeOwnPassword)) return kErrorFixedPassword;
  if (!IsOpen()) return kErrorNotOpenForChange;
  bool const isOwn = GetFileUser().GetUserAccountKey() == GetKey();
  // A password may have been changed because somebody else knows it, who is still logged in with it.
  if (!isFree && isOwn && !mOwnPassword && !MatchPasswordData(GetFileUser().GetUpdatedPassword()))
    return kErrorFixedPassword;
  std::size_t const length = Unicode::CountGraphemes(password);
  if (length > kMaxNameLength) return kErrorInvalidName;
  if (!isFree) {
    int const least = privileges.GetMinPasswordLength();
    if (length < static_cast<std::size_t>(least)) return DBMinPassLengthError(least);
    if (MatchPasswordData(password)) return kErrorSamePassword;
  }
  if (DBError const error = SetPasswordData(password); error != 0) return error;
  DateTime status = GetTimeOfHost(GetFileUser());
  status.microsecond = GetStatusInfo().microsecond;
  if (isOwn) {
    status.microsecond &= ~kForceExpire;
    mOwnPassword = std::make_unique<unistringSecure>(password);
  }
  SetStatusInfo(status);
  if (WasOtherType()) mFormerType = -1;
  return 0;
}

DBError DBUserAccount::UpdatePasswordMethod() {
  DBPassword password;
  if (!GetDBPassword(password)) return kNotWritten;
  if (password.IsVariableSizeFormat()) return 0;
  if (DBError const error = Open(); error != 0) return error;
  SetDBPassword(password);
  return Commit(true);
}

// --- Committing --------------------------------------------------------------------------------------------

DBError DBUserAccount::Validate(InteractiveErrorHandler*) {
  unistring const name = GetName();
  if (name.empty()) return kErrorInvalidName;
  HBPosition position;
  bool hasPassword = GetDataPos(position) && position.NodeExists(KPassword);
  // A host tells nobody a password, and finds none for the copy of an account.
  if (hasPassword && IsNew() && GetFileUser().IsRemote())
    hasPassword = DBPassword().Read(position, KPassword);
  if (GetUserType() == kInternal && name != sGuestAccountName && !hasPassword) return DBMinPassLengthError(0);
  return GetFileUser().GetPrivilegesCatalog().MemberExists(GetPrivilegesKey()) ? 0 : kErrorNoPrivilegeSet;
}

// Guests who may change no accounts prove to their host once more who they are, as with a password that has to be changed.
DBError DBUserAccount::Commit(bool abortOnError, InteractiveErrorHandler* handler) {
  if (!IsOpen()) return DBCatalogMember::Commit(abortOnError, handler);
  DBFileUser& fileUser = GetFileUser();
  DBHost* const host = fileUser.GetHost();
  // A script that may do more than its user stores no account at a host, who takes a new password all the same.
  auto const managesAccounts = [&] {
    if (!fileUser.IsGivenFullAccess()) return fileUser.HasAccess(DBPrivileges::kManageAccounts);
    DBUserAccountCatalog stored(fileUser);
    DBUserAccount const former(stored, GetKey());
    return DBPrivileges(fileUser, former.GetPrivilegesKey()).HasFileOptions(DBPrivileges::kManageAccounts) ||
           IsForceExpire() || !HasOnlyNewPassword(former, *this);
  };
  if (!host || !mOwnPassword || managesAccounts()) {
    DBError const error = DBCatalogMember::Commit(abortOnError, handler);
    bool const isStored = error == 0 && !IsOpen();
    if (isStored && mOwnPassword) fileUser.SetUpdatedPassword(mOwnPassword->Get());
    return error;
  }
  unistringSecure const password(mOwnPassword->Get());
  DBAuthenticationInfo credentials(fileUser.GetAuthenticationInfo());
  credentials.SetNewPassword(fileUser.GetUpdatedPassword());
  Abort();
  HBKey<255> account(KNull);
  DBError const error = host->Login(fileUser, credentials, &password.Get(), account);
  if (error == 0) fileUser.SetUpdatedPassword(password.Get());
  return error;
}

DBError DBUserAccount::DoCommitProcessing(InteractiveErrorHandler* handler) {
  DBLock* const lock = mLock ? mLock->GetLock() : nullptr;
  DBError error = lock && lock->Type() == kDBLockNone ? LockAgain(*this, *lock) : DBError();
  if (error == 0) error = Validate(handler);
  if (error != 0) return error;
  unistring const name = GetName();
  if (GetUserType() != kInternal || name == sGuestAccountName) {
    error = SetPasswordData(name);
  } else if (WasOtherType()) {
    error = SetPasswordData({});
  }
  if (error != 0) return error;
  UpdateCRC();
  return 0;
}

CRC DBUserAccount::ComputeCRC() const {
  CRCContext context;
  GetFileUser().InitSecureCRC(context);
  GetKey().UpdateCRC(context);
  auto const type = static_cast<std::uint8_t>(GetUserType());
  context.Update(&type, 1);
  context.Update(GetName());
  HBPosition position;
  if (GetDataPos(position)) {
    DBPassword password;
    password.Read(position, KPassword);
    password.UpdateCRC(context);
  }
  context.Update(GetDescription());
  DBDateTimeKey status(LongAgo(), false);
  GetMemberData(KAccountStatus, status, DBDateTimeKey::GetByteCount() + 1);
  status.UpdateCRC(context);
  GetPrivilegesKey().UpdateCRC(context);
  return context.Get();
}

// Nobody gets in by what was damaged, or written into the file: until somebody has looked at its password and its
// privilege set, the account is disabled. Only who recovers the file by it has shown that he knows it; the host, who needs no
// account, comes under the key of the guest.
bool DBUserAccount::DoRecover(Task& task, RecoverInfo& info) {
  // A new privilege set can get the key of a lost one.
  bool const hasSet = GetFileUser().GetPrivilegesCatalog().MemberExists(GetPrivilegesKey());
  bool const isWhole = IsSealed(*this) && hasSet;
  bool const repaired = DBCatalogMember::DoRecover(task, info);
  if (isWhole) return repaired;
  bool const isGuest = GetKey() == KGuestAccount();
  bool const isOwn = GetKey() == GetFileUser().GetUserAccountKey() && !isGuest;
  if (!isOwn) SetEnabled(false);
  // An account that can't be stored keeps its former digest, and with that the file would not open for anybody.
  if (isGuest) {
    SetUserType(kInternal);
    static_cast<void>(SetName(sGuestAccountName));
  }
  RecoverName(info, static_cast<DBUserAccountCatalog&>(GetParentCatalog()));
  if (isOwn) return true;
  if (!hasSet) SetPrivilegesKey(DBPrivileges::KReadOnly());
  if (HBPosition data; BeginWrite(data)) data.PutNodeIfMissing(KPassword);  // one that nobody has
  if (Validate(nullptr) != 0) static_cast<void>(Delete());                  // nothing says whose it is
  return true;
}

void DBUserAccount::UpdateCRC() { SetMemberData(KCount, ComputeCRC().GetBytes(), CRC::kSize); }

DBError DBUserAccount::UpdateCRCMethod() {
  if (DBError const error = Open(); error != 0) return error;
  UpdateCRC();
  return Commit(true);
}

}  // namespace Velmar
