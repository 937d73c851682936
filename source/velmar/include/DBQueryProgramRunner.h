#pragma once

#include <memory>

#include "DBError.h"
#include "DBQueryProgram.h"

namespace Velmar {

class DBRowSet;
class DBSortSpec;
class Task;

// Runs query programs for a file user, one after the other, and does what works on whole tables. One thread at
// a time; the file user outlives it.
class VELMAR_EXPORT DBQueryProgramRunner {
public:
  explicit DBQueryProgramRunner(DBFileUser& fileUser);

  // Begins a new program; what the last one answered goes. Instructions are added to GetProgram, and after
  // Execute their answers lie at its data keys.
  void SetRemoteConnection(DBFileUser const* fileUser);
  DBProgramPosition& GetProgram() noexcept { return *mProgram; }
  DBProgramPosition& BeginForHost() {  // where the runner's file user has its file
    SetRemoteConnection(&mFileUser);
    return *mProgram;
  }
  DBError Execute(DBSession* session);
  void Clear();

  // What catalogs ask of their file; see DBCatalog for how it keeps its members.
  // Whether a member is there: under the first key its number may be filed, under the other its node.
  bool MemberExists(HBAbstractKey const& memberKey, HBSerialKey<9>& serial, HBAbstractKey const& nodeKey);
  bool NodeExists(HBAbstractKey const& key);
  // Reads a key that is stored as a value.
  HBPosition::NodeState Get(HBAbstractKey const& key, HBAbstractKey& value, std::uint16_t maxLength);
  // Stores the members that the children of a list name as a source has them; those that it has no more go. False: one
  // could not be stored, and then none has gone.
  bool UploadMultiple(HBAbstractKey const& catalogKey, HBPosition& keyList, HBPosition& source);
  // A key for a new member, or the wanted one unless some member has it (-1). `done`: both answers are given.
  DBError GenerateMemberKey(HBAbstractKey const& catalogKey, HBAbstractKey& memberKey,
                            HBSerialKey<9>& modCount, bool& done);
  void SetTask(Task&) noexcept {}  // only what travels to a host shows its progress

  // Sorts the rows of a set at the host of its file; their order then lies below the node as DBSortTree::Load takes it. -1: it had
  // better be sorted here, since the host is busy, nearly all of the records are here, or he doesn't know what it is sorted by.
  DBError RemoteSort(DBRowSet const& rows, DBSortSpec const& spec, HBPosition& destination,
                     HBAbstractKey const& destinationKey);

  // Deletes what is left of a table that the catalog has no more, or with `truncate` all records of one that
  // stays. Then the caller has locked the table for writing under the transaction's id, and gives up the lock
  // in any case. 3: not such a table; 9: only those with full access may.
  DBError DeleteTable(HBSerialKey<5> const& table, bool truncate, std::uint32_t transactionId);

private:
  bool UploadToHost(HBAbstractKey const& items, HBPosition& keyList, HBPosition& source);
  DBError AskHostForKey(HBAbstractKey const& catalogKey, HBAbstractKey& memberKey, HBSerialKey<9>& modCount,
                        bool& done);

  DBFileUser& mFileUser;
  HBTempPosition mPosition;
  std::unique_ptr<DBProgramPosition> mProgram;
  DBFileUser const* mRemote = nullptr;  // whose host runs the program
};

}  // namespace Velmar
