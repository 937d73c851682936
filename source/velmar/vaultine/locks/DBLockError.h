#pragma once

#include "DBError.h"
#include "vaultine/locks/DBLock.h"

namespace Velmar {

// Why a lock could not be had: the lock, and who holds those that conflict with it.
class VELMAR_EXPORT DBLockError : public ExtendedError {
public:
  explicit DBLockError(int code) noexcept : ExtendedError(code) {}
  DBLockError(int code, DBLockType type, DBLockUser const& user, DBLockPathPtr const& path)
      : ExtendedError(code), mLock(user, path, type) {}
  ExtendedError* MakePtr() const override { return new DBLockError(*this); }

  // Takes over what is attached to an error; false, and nothing changed, when that is no lock's.
  bool Retrieve(DBError const& error);
  // The same conflict under the code by which the caller's callers know it.
  static DBError WithCode(DBError const& error, int code);

  DBLock const& GetLock() const noexcept { return mLock; }
  // Whether one of the others is another transaction of the same session.
  bool IsSelfConflict() const noexcept { return mSelfConflict; }
  void SetSelfConflict(bool selfConflict) noexcept { mSelfConflict = selfConflict; }
  // Whether all of them are sessions of the guest's own process.
  bool IsWithinGuest() const noexcept { return mIsWithinGuest; }
  void SetWithinGuest(bool isWithin) noexcept { mIsWithinGuest = isWithin; }
  // Whether all of them only read definitions or put some into their place, which takes but a moment.
  bool IsPassing() const noexcept { return mIsPassing; }
  void SetPassing(bool isPassing) noexcept { mIsPassing = isPassing; }

  // One line a holder: name (account).
  void AppendUser(DBLockUser const& user);
  void AppendUser(unistring const& name, unistring const& account);
  unistring const& GetUserNameList() const noexcept { return mUserNameList; }
  void SetUserNameList(unistring const& list) { mUserNameList = list; }
  // For people: with the name of guests in place of its token. The second form makes one line of at most
  // `maxLength` characters and returns the number of names.
  unistring GetConflictNameList() const;
  std::uint32_t GetConflictNameStringElide(unistring& out, std::uint32_t maxLength) const;

  // What the host itself and guests without a name are called, in the user's language.
  static inline unistring sHostName, sGuestName;

private:
  unistring mUserNameList;
  DBLock mLock;
  bool mSelfConflict = false;
  bool mIsWithinGuest = false;
  bool mIsPassing = false;
};

}  // namespace Velmar
