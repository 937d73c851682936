#pragma once

#include "DBError.h"
#include "RCTransaction.h"
#include "vaultine/remote/NetGuestFile.h"

namespace Velmar {

class DBAuthenticationInfo;
class NetHostInternalFileUser;

// 80: a session of a guest logs in to a file that RCOpen has told of.
class RCLogin final : public RCTransaction {
public:
  enum Mode : std::uint8_t {
    kNew = 0,
    kCheck = 1,    // only whether the credentials are right
    kReplace = 2,  // as another user, who keeps what the session has open
  };
  explicit RCLogin(DBFileUser const& fileUser) : RCTransaction(fileUser, 80, 9001) {}
  using RCTransaction::RCTransaction;

  // The host's random seed of the file and its creation stamp make the key that hides what is secret.
  DBError Call(DBFileUser& fileUser, std::uint32_t fileNumber, DBAuthenticationInfo& credentials, Mode mode,
               unistring const* newPassword, HBAbstractKey& account);
  bool Perform() override;

private:
  struct Request;
  void PushRequest(Request const& request, PasswordHash const& hash);
  void PopRequest(Request& request, PasswordHash const& hash);
  void PopShort(unistring& text, std::size_t most);
  DBError Login(NetHostInternalFileUser& file, Request& request, HBAbstractKey& account) const;
  DBError Open(NetHostInternalFileUser& file, Request& request, HBAbstractKey& account) const;
  PasswordHash MakeHash(std::uint32_t fileNumber) const;
};

// 81: it doesn't need the file any more.
class RCLogout final : public RCTransaction {
public:
  using RCTransaction::RCTransaction;
  static void Call(RCConnectionPtr const& connection, std::uint32_t session, std::int32_t file);
  bool Perform() override;
};

}  // namespace Velmar
