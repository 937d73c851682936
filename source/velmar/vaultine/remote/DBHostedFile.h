#pragma once

#include <mutex>
#include <set>

#include "DBFile.h"
#include "vaultine/frame/DBMesgAddr.h"

namespace Velmar {

// A file of another machine. All floors read it like any other: its tree is a temporary one that fills itself from the host,
// a place when it is first asked for, and keeps what it has until the host says that it has changed.
class DBHostedFile final : public DBFile, HBSupplier {
public:
  DBHostedFile(UniversalPath const& path, DBSession* session);
  ~DBHostedFile() override;
  static void Install();  // from then on sessions open hosted paths

  Error Open(Permission permission) override;
  Error Close() override;
  // A new connection, where it must be; then all who use the file are logged in again, and what the host has otherwise by now
  // goes from the copy.
  DBError Reconnect() override;
  DBError TakeRemoteRowIds(std::uint32_t session, std::uint32_t transaction, HBAbstractKey const& table,
                           std::uint32_t count, std::uint64_t& first) override;
  DBError CommitRemotely(std::uint32_t session, std::uint32_t transaction, HBPosition const& records,
                         HBPosition const& held) override;
  DBError RunRemotely(std::uint32_t session, HBPosition& program) override;
  void NoteStored(std::uint32_t session, HBAbstractKey const& path) override;
  Error SendStored() override;
  DBError LoginRemotely(DBFileUser& fileUser, DBAuthenticationInfo& credentials,
                        HBAbstractKey& account) override;

  // What others have done, as the host tells it.
  static void Follow(RCConnection& connection, std::int32_t code, unsigned char const* bytes,
                     std::uint16_t length);

private:
  Error Bind();
  Error Note(Error const& error);  // of a call: a lost host closes the file
  DBError LoginAll();
  std::uint32_t
  GetReader();  // a session that has logged in: the one that has opened the file may not be so far
  DBError CompareWithHost();
  DBError CompareRecords(HBSerialKey<5> const& table);
  DBError CompareList(HBSerialKey<5> const& table);
  void FollowSchemaOfHost();
  void ForgetRecords(HBSerialKey<5> const& table);
  void FollowRow(HBSerialKey<5> const& table, HBSerialKey<9> const& row, std::uint32_t code);
  bool Supply(HBAbstractKey const& path) override;
  void SupplyAllBelow(HBAbstractKey const& path) override;
  bool Bring(HBAbstractKey const& place);
  bool BringRows(HBAbstractKey const& records, HBAbstractKey const& row);

  UniversalPath const mHostedPath;
  RCConnectionPtr mConnection;
  std::int32_t mRemoteSerial = 0;
  std::uint32_t mRandomSeed = 0;
  std::uint64_t mIncarnation = 0;
  int mFollowers = 0;  // threads that tell it news; under the mutex of all hosted files
  std::mutex mMutex;
  std::recursive_mutex mBringing;   // one place at a time
  std::set<std::uint32_t> mLogins;  // sessions of this process
  std::set<HBKey<30>> mKnown;
  std::set<HBKey<30>> mStored;  // by the change of catalogs that is under way
  std::uint32_t mStoring = 0;   // and who makes it
  std::uint64_t mLastRow = 0;
  std::uint32_t mAhead = 25;  // records that come along
};

}  // namespace Velmar
