#include "vaultine/locks/DBLockError.h"

#include "vaultine/locks/DBLockSessions.h"

namespace Velmar {

bool DBLockError::Retrieve(DBError const& error) {
  auto const* const attached = dynamic_cast<DBLockError const*>(ExtendedError::GetPtr(error));
  if (!attached) return false;
  *this = *attached;
  return true;
}

DBError DBLockError::WithCode(DBError const& error, int code) {
  DBLockError conflict(code);
  if (!conflict.Retrieve(error)) return code;
  conflict.SetCode(code);
  return conflict;
}

void DBLockError::AppendUser(DBLockUser const& user) {
  unistring name = u"?", account = u"?";
  DBLockSessions::Get().GetHolderNames(user, mLock.GetFileId(), name, account);
  AppendUser(name, account);
}

void DBLockError::AppendUser(unistring const& name, unistring const& account) {
  if (!mUserNameList.empty()) mUserNameList += u'\r';
  mUserNameList += name;
  mUserNameList += u" (";
  mUserNameList += account;
  mUserNameList += u")";
}

unistring DBLockError::GetConflictNameList() const {
  // Guests without a name of their own are listed by this token, since each reader has its own language.
  unistring list = mUserNameList;
  list.ReplaceAll(u"[\uE002]", sGuestName);
  return list;
}

std::uint32_t DBLockError::GetConflictNameStringElide(unistring& out, std::uint32_t maxLength) const {
  out = GetConflictNameList();
  if (out.empty()) return 0;
  std::uint32_t const names = out.ReplaceAll(u"\r", u"; ") + 1;
  if (out.size() > maxLength) {
    out.TruncateTo(maxLength > 0 ? maxLength - 1 : 0);
    if (maxLength > 0) out += u'\u2026';
  }
  return names;
}

}  // namespace Velmar
