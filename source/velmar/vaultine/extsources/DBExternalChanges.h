#pragma once

#include <map>
#include <memory>
#include <optional>
#include <vector>

#include "ODBCQuery.h"
#include "vaultine/extsources/DBSQLDialect.h"

namespace Velmar {

class DBExternalTable;
class DBOdbcSource;
class DBRecordValues;
struct DBRecordChange;

struct DBOdbcConnectionDeleter {
  void operator()(QNODBC::ODBCConnection* connection) const {
    QNODBC::ODBCConnection::DeleteODBCConnection(connection);
  }
};
using DBOdbcConnectionPtr = std::unique_ptr<QNODBC::ODBCConnection, DBOdbcConnectionDeleter>;

// What one transaction of the engine writes into a source, on a connection of its own.
class DBExternalChanges {
public:
  explicit DBExternalChanges(DBOdbcSource& source) noexcept : mSource(source) {}
  // What another source may have saved is to be asked here.
  DBExternalChanges(DBOdbcSource& source, DBExternalChanges const& former)
      : mSource(source), mInDoubt(former.mInDoubt), mLostCommits(former.mLostCommits) {}

  DBError Connect();
  // 512: others have changed or deleted the row since it was read. `overwrites`: their changes go, and it is there again; but 512 when
  // it may have gone with what was deleted before, for then it is to come first. Also 512: nobody can tell whether a new one was saved
  // before the source was lost.
  DBError Write(DBExternalTable& table, DBRecordChange const& change, bool overwrites);
  // Saves all that was written, or none of it, and lets the tables know. A source that is lost amid that may have saved it, and is
  // asked when the transaction tries again.
  DBError End(bool rollback);
  std::optional<bool> HasTransactions(DBExternalTable const& table) const;  // none: nobody can tell
  bool TakesBack(DBExternalTable& table) const;
  bool TakesBack() const;  // all that was written
  bool IsInDoubt() const noexcept { return !mInDoubt.empty(); }
  bool IsConnected() const noexcept { return mConnection != nullptr; }
  void Disconnect();  // until the transaction tries again
  // The tables go: what was written and not saved is lost, and must not count as saved. What may have been saved before is still to be
  // asked for.
  void GiveUp();

private:
  struct Statement {
    unistring text;
    std::vector<unistring> parameters;  // texts, which may be long
  };
  struct Saved {
    DBExternalTable* table;
    HBSerialKey<9> row;
    bool isDeleted;
    bool isNew;
    std::optional<DBRowKeyValues> key = {};          // none: nobody can tell which one it is
    std::shared_ptr<DBRecordValues const> before{};  // what it had when it was read
    std::shared_ptr<DBRecordValues const> made{};    // what it was given
    std::shared_ptr<DBRecordValues const> stored{};  // what the source has made of that, if it was read
    unsigned commit = 0;                             // in which of those that were lost
  };
  DBError AppendValue(DBSQLColumn const& column, DBData const& value, Statement& statement);
  DBError Run(Statement const& statement);
  DBError Insert(DBExternalTable& table, DBRecordValues const& values, Saved& saved);
  DBError RunForRowId(DBExternalTable& table, Statement const& statement, Saved& saved);
  DBError InsertWithVariables(DBExternalTable& table, DBRecordValues const& values, Saved& saved);
  DBError Update(DBExternalTable& table, DBRecordChange const& change, DBRowKeyValues const& key,
                 bool overwrites, Saved& saved);
  DBError DeleteOne(DBExternalTable& table, unistring const& condition, bool overwrites);
  DBError Delete(DBExternalTable& table, unistring const& condition, bool overwrites);
  bool IsSeenByOthers(DBExternalTable const& table, unistring const& condition) const;
  bool HasTakenAlong(DBExternalTable const& table, unistring const& condition) const;
  unistring GetLockingSelect(DBExternalTable const& table, std::vector<DBSQLColumn> const& columns,
                             unistring const& condition) const;
  DBError CheckIsOne(DBExternalTable& table);  // behind its first row. 416: there are more
  bool IsChanged(DBExternalTable& table, DBRecordValues const& before);
  bool HasWritten(DBExternalTable& table, DBRecordChange const& change);
  bool IsAsMade(DBExternalTable& table, HBSerialKey<9> const& row, DBRecordValues const& made);
  bool IsAsWritten(DBExternalTable& table, Saved const& saved);
  void NoteStored(DBExternalTable& table, Saved& saved);
  DBError LookFor(DBExternalTable const& table, DBRowKeyValues const& key, bool& isThere);
  DBError AskWhetherSaved();
  DBError FindInDoubt(DBExternalTable& table, DBRecordChange const& change, bool overwrites, Saved& saved,
                      bool& isSaved);
  DBError UpdateMade(DBExternalTable& table, DBRecordChange const& change, Saved& saved);
  DBError ReadKey(DBExternalTable& table, Saved& saved);
  DBError SelectKey(DBExternalTable& table, unistring const& condition, Saved& saved);
  bool KnowsOutput(DBExternalTable const& table) const;
  DBError RunWithOutput(DBExternalTable& table, Statement const& statement);

  DBOdbcSource& mSource;
  DBOdbcConnectionPtr mConnection;
  std::unique_ptr<QNODBC::ODBCQuery> mQuery;  // goes before its connection
  std::vector<Saved> mSaved;
  std::map<std::pair<HBSerialKey<5>, std::uint64_t>, Saved> mInDoubt;  // written last, and perhaps saved
  unsigned mLostCommits = 0;
  std::optional<bool> mWasSaved;  // the last of them, if anybody can tell
  bool mHasOtherTexts = false;    // than plain ones
  bool mHasDeleted = false;       // what may have taken other rows along
  bool mIsLost = false;           // until the end of the transaction
};

}  // namespace Velmar
