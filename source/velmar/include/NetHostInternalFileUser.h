#pragma once

#include <map>
#include <mutex>
#include <string>
#include <vector>

#include "DBFileUser.h"
#include "support/Clock.h"
#include "support/Digest.h"

namespace Velmar {

// The host's own use of a file that it shares. It answers what guests may ask before they have logged in, and counts the
// logins that fail.
class VELMAR_EXPORT NetHostInternalFileUser : public DBFileUser {
public:
  using DBFileUser::DBFileUser;
  virtual std::uint32_t CalcGuestCount() const;  // and the host itself
  // Waits for questions: what is forgotten would be what they are reading.
  bool NotifyCatalogChange(HBAbstractKey const& path, bool deleteFromTempFile) override;

  // Five different wrong passwords lock an account for the kind of client and the address that they came from, until five minutes
  // have passed without another one. All kinds that the file doesn't know count as one. Any thread may call these.
  bool IsAtBadAttemptLimit(DBAuthenticationInfo const& login, unistring const& from);
  bool IncrementBadAttemptCount(DBAuthenticationInfo const& login,
                                unistring const& from);  // true: that was the fifth
  // One that another file of the host has accepted for the same name: people may have a password of their own in each. But whoever has a
  // file there could try his own passwords on the others, so these have a limit, too.
  void ForgiveBadAttempt(DBAuthenticationInfo const& login, unistring const& from);
  void FlushBadAttempts(bool all);

  // One password while it is being tried. It counts like a wrong one: many at once would pass the limit before the first has failed.
  class VELMAR_EXPORT Attempt {
  public:
    Attempt(NetHostInternalFileUser& file, DBAuthenticationInfo const& login, unistring const& from);
    ~Attempt();
    Attempt(Attempt const&) = delete;
    Attempt& operator=(Attempt const&) = delete;
    explicit operator bool() const noexcept { return mIsAllowed; }  // false: it may not be tried

  private:
    NetHostInternalFileUser& mFile;
    std::string const mId;
    SHA256 const mPassword;
    bool mIsAllowed = false;
  };

  // While it lives the thread may ask the catalogs for accounts and who may do what, and finds them as they are now.
  class VELMAR_EXPORT Question {
  public:
    explicit Question(NetHostInternalFileUser& file);

  private:
    std::lock_guard<std::mutex> const mLock;
  };

private:
  struct BadAttempt {
    SHA256 password;  // with something that only this process knows
    Tick time;
    bool isForgiven = false;
  };
  using BadAttempts = std::vector<BadAttempt>;
  static bool IsFull(BadAttempts const& attempts);
  std::string MakeBadAttemptID(DBAuthenticationInfo const& login, unistring const& from);
  static void Flush(BadAttempts& attempts);
  void Print(char const* what, BadAttempts const& attempts, DBAuthenticationInfo const& login) const;

  std::mutex mQuestionsMutex;
  std::mutex mBadAttemptsMutex;
  std::map<std::string, BadAttempts> mBadAttempts;
  std::map<std::string, std::vector<SHA256>> mAttempts;  // that are being made, by the same names
};

}  // namespace Velmar
