#pragma once

#include <functional>
#include <vector>

#include "DBError.h"
#include "RCTransaction.h"

namespace Velmar {

class DBAuthenticationInfo;
class NetHostInternalFileUser;
class RCConnection;

// The credentials of calls that know no file yet, from the end: account, password, kind of client and further ones, all hidden.
void PushCredentials(RCTransaction& call, DBAuthenticationInfo const& credentials);
DBAuthenticationInfo PopCredentials(RCTransaction& call);

// What an identity service asks next goes back to the guest with error 8400, and his answer comes with the next call.
void PushNextStep(RCTransaction& call, PasswordHash const& hash, DBError const& error);
void PopNextStep(RCTransaction& call, PasswordHash const& hash, DBError& error);
// What the application says of them before there is a file: only that it has more to ask, or that a password has expired.
DBError AskAuthenticator(DBAuthenticationInfo& credentials, RCConnection& guest);

// Tokens of the cloud's identity service go to its own hosts alone, which have proved to be that. What others say of themselves
// proves nothing.
bool MayHaveToken(RCConnection const& host);

// Every login of a guest: 214 for whoever has guessed too often, without trying.
DBError HostLoginFileUser(NetHostInternalFileUser& file, DBAuthenticationInfo const& credentials,
                          RCTransaction const& call, bool hasNewPassword,
                          std::function<DBError()> const& login);
// Whether the credentials are right.
DBError CheckLogin(NetHostInternalFileUser& file, DBAuthenticationInfo const& credentials,
                   RCTransaction const& call, HBAbstractKey& account);

// Which of the shared files somebody may know of who asks for them without having one open.
class FileListFilter {
public:
  FileListFilter(RCTransaction const& call, DBAuthenticationInfo const& credentials, unistring const& keyword,
                 bool showsHidden, bool needsLogin)
      : mCall(call),
        mCredentials(credentials),
        mKeyword(keyword),
        mShowsHidden(showsHidden),
        mNeedsLogin(needsLogin) {}
  bool Accepts(NetHostInternalFileUser& file);
  int CountFailedLogins() const noexcept { return mFailedLogins; }

private:
  RCTransaction const& mCall;
  DBAuthenticationInfo const& mCredentials;
  unistring const& mKeyword;
  bool const mShowsHidden;
  bool const mNeedsLogin;
  int mFailedLogins = 0;
  bool mIsKnown = false;                            // some file has accepted them
  std::vector<NetHostInternalFileUser*> mRefusing;  // as long as none has
};

}  // namespace Velmar
