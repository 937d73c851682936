#pragma once

#include <memory>

#include "DBError.h"
#include "DBMemberOrdering.h"
#include "RCTransaction.h"

namespace Velmar {

// A guest asks his host to run a script of the file there. What scripts are is the application's matter: its host registers a class of
// its own for opcode 30 (RCNetworkStack::RegisterTransactionClass), which starts them. The engine carries the request, the
// guest's rights and the answer.
class VELMAR_EXPORT RCPerformScriptOnHost : public RCTransaction {
public:
  static constexpr signed char kOpcode = 30;

  // --- The guest ----------------------------------------------------------------------------------------------------------
  explicit RCPerformScriptOnHost(std::shared_ptr<DBFileUser> const& fileUser);
  // Without waiting the result stays empty, and an error says that the script has not begun. 513: the parameter is too long, 736:
  // the result is; 3: the host runs no scripts.
  DBError Call(HBSerialKey<7> const& script, unistring const& parameter, bool waits, unistring& result);

  // --- The host -----------------------------------------------------------------------------------------------------------
  RCPerformScriptOnHost(RCConnection* connection, std::uint32_t size, unsigned char* buffer,
                        std::uint32_t length)
      : RCTransaction(connection, size, buffer, length) {}
  bool Perform() override;

protected:
  // Begins the script and comes back at once. The file user has the guest's rights, and is the script's own until it has told that
  // it is finished; when nobody waits, it may be used only within this call. Full access that it is given ends then, too,
  // and so does another login.
  virtual DBError StartScript(int id, bool waits, std::shared_ptr<DBFileUser> const& fileUser,
                              HBSerialKey<7> const& script, unistring const& parameter);
  virtual void AbortScript(int id);  // its guest has gone, or the engine stops

public:
  // The application tells it, on any thread. One that nobody waits for is passed over.
  static void ScriptFinished(int id, unistring const& result, Error const& error);
  static void AllScriptFailure(Error const& error);  // all that somebody waits for

private:
  DBError Run(unistring& result, unistring& detail);
};

// The scripts of a file by their names. Only those are known here.
class VELMAR_EXPORT DBScriptNameCatalog : public DBCatalog, public M_DBNameList {
public:
  explicit DBScriptNameCatalog(DBFileUser& fileUser);
  DBError Open(bool force = false) override;
  std::unique_ptr<DBCatalogMember> MakeMember(HBAbstractKey const& key) override;
};

}  // namespace Velmar
