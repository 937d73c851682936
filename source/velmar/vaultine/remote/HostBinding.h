#pragma once

#include "DBError.h"
#include "RCNetAddress.h"
#include "support/Path.h"

namespace Velmar {

class DBSession;
class QNCertVerifyCallBackInfo;
class RCConnectionPtr;
class Task;

// As if this process had an encrypted connection to him last: a session had one that was saved by another.
void ExpectEncryption(RCNetAddress const& host);

// Connects to a host who is told a password then. Where he had encryption last he needs it (20633), also when others may do without it,
// unless somebody has accepted that he has none.
DBError BindForLogin(RCNetAddress const& address, RCConnectionPtr& connection, Task& task,
                     QNCertVerifyCallBackInfo* certificateCheck, bool mayBePlain);

// The same for a session's files. When something is wrong with his certificate, or he has none any more, the session decides, and may have
// its user asked.
DBError BindToHost(DBSession& session, RCNetAddress const& address,
                   QNCertVerifyCallBackInfo* certificateCheck, bool wasEncrypted,
                   RCConnectionPtr& connection);

// A path may name any host of the local network: the first one that shares such a file. The keyword is that of the extended
// privilege that somebody must have for it. 100: nobody has one.
bool IsAnyHost(UniversalPath const& path);
DBError FindHostNearby(DBSession& session, unistring const& keyword, UniversalPath& path);

}  // namespace Velmar
