#pragma once

#include "DBAuthenticationInfo.h"
#include "DBError.h"
#include "RCTransaction.h"

namespace Velmar {

// 75: a session of a guest says who he is before it opens a file.
class RCConnectToServer final : public RCTransaction {
public:
  RCConnectToServer(DBSession& session, RCConnection* connection)
      : RCTransaction(&session, connection, 75, 5120) {}
  using RCTransaction::RCTransaction;

  // 8400, with a DBNextLoginStep: there is more to ask. 3: the host is no server; 18: it wants credentials; 9: they open none of its files for this kind of client.
  DBError Call(DBAuthenticationInfo const& credentials, unistring const& sessionName,
               unistring const& keyword);
  bool ValidTransaction() const override { return true; }
  bool Perform() override;

private:
  DBError Connect(DBAuthenticationInfo& credentials, unistring const& sessionName, unistring const& keyword,
                  bool usesSessionManager);
  DBError Check(DBAuthenticationInfo& credentials, unistring const& keyword, bool usesSessionManager);
};

}  // namespace Velmar
