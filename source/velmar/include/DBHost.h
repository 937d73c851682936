#pragma once

#include <cstdint>

#include "DBError.h"
#include "HBKey.h"
#include "support/Certificate.h"
#include "support/Unistring.h"

namespace Velmar {

class DBAuthenticationInfo;
class DBFileUser;
class DBSession;
class HBPosition;
class RCConnection;

// To whom a login goes. Nothing of it is known where the file is on this machine.
struct DBHostIdentity {
  Certificate certificate;
  unistring name;           // as it was asked for
  int connectionType = 0;   // an RCConnection::ConnectionType
  bool takesToken = false;  // of the cloud's identity service: it has proved that it belongs to the cloud
  unsigned cloudVersion = 0;
};

// The host of a file that another process shares. The file's tree is a copy here, which fills itself when somebody reads it, so
// all floors read it like those of other files. What changes the file or gives out its numbers is asked for here, for one file
// user and with his rights there. Any thread may ask that holds no file's storage lock. kErrorHostLost: nobody answers; the file
// is closed from then on, until a reconnection.
class DBHost {
public:
  virtual RCConnection* GetConnection() const noexcept = 0;
  virtual std::int32_t GetFileId() const noexcept = 0;  // the file's number there
  virtual DBHostIdentity GetIdentity() const = 0;

  // With a new password that of the account is changed, too.
  virtual DBError Login(DBFileUser& fileUser, DBAuthenticationInfo& credentials, unistring const* newPassword,
                        HBAbstractKey& account) = 0;
  // Whether he would let somebody in, and with which account. The login that there is stays.
  virtual DBError CheckLogin(DBFileUser& fileUser, DBAuthenticationInfo const& credentials,
                             HBAbstractKey& account) = 0;
  virtual void Logout(DBFileUser const& fileUser) = 0;
  // To the same machine, or to another one that stands by for it and has its files. The session may be asked about its certificate.
  virtual DBError Reconnect(DBSession& session, unistring const& standby = {}) = 0;

  // A record has changed at the host, and the copy doesn't know yet: so it comes anew.
  virtual void NoteChanged(HBSerialKey<5> const& table, HBSerialKey<9> const& row) = 0;
  // Numbers for so many new records, which the transaction has locked.
  virtual DBError ReserveRows(DBFileUser const& fileUser, std::uint32_t transaction,
                              HBSerialKey<5> const& table, std::uint32_t count, HBSerialKey<9>& first) = 0;
  // All of it or nothing. `records` has them whole, under the keys of the file. `held` names them and says what has happened to
  // each: a DBTransaction::RowState, or a node with the fields that have changed. Beside them, under KDeferred, it names fields of
  // records that he calculates himself, or enters. He checks all that fields ask for, or what nobody may let pass. For a record that
  // the user may not have like this the error is an ErrorDetail with its table and row.
  virtual DBError Commit(DBFileUser const& fileUser, std::uint32_t transaction, HBPosition const& records,
                         HBPosition const& held, bool checksAll) = 0;
  // Whether what a commit brings for several of his files can be given to him at once. Those of former releases can't take it.
  virtual bool StoresFilesTogether() const noexcept { return false; }
  virtual DBError Run(DBFileUser const& fileUser, HBPosition& program) = 0;  // a DBQueryProgram
  // As RCSerialize has it.
  virtual DBError NextSerialValue(DBFileUser const& fileUser, HBSerialKey<5> const& table,
                                  HBSerialKey<5> const& field, unistring& value, std::int32_t step,
                                  std::uint32_t flags) = 0;
  virtual DBError BuildIndex(DBFileUser const& fileUser, HBSerialKey<5> const& table,
                             HBSerialKey<5> const& field, std::uint32_t options) = 0;
  // What the file user's temporary file has under the key takes the place of what the file has there.
  virtual DBError Upload(DBFileUser const& fileUser, HBAbstractKey const& key) = 0;

  // An edit of what catalogs keep: the copy has it at once, and the host gets all of it when the outermost one ends. What he
  // refuses is gone then.
  virtual void BeginEdit() = 0;
  virtual void NoteEdited(DBFileUser const& fileUser, HBAbstractKey const& path) = 0;
  virtual Error EndEdit(Error const& error) = 0;  // with one nothing goes there

  // For who can't wait a quarter of a second for it: all that was committed there before is here then. It costs a short call. False: other
  // threads have heard some, and haven't followed it for seconds.
  virtual bool TakeNews() = 0;
  // For who has locked a catalog. Amid a question to the host, as in a callback, it would else lose what others have edited since. 8003:
  // fields that others have edited come only after the answer.
  virtual DBError FollowBeforeEdit(HBAbstractKey const& /*catalog*/) { return 0; }
  static inline bool sIsAskedForNews = false;  // with nearly every reading, for tests

protected:
  ~DBHost() = default;
};

}  // namespace Velmar
