#pragma once

#include <memory>

#include "DBFile.h"
#include "vaultine/containers/OutsideList.h"
#include "vaultine/containers/StoredContainer.h"

namespace Velmar {

// Keeps containers in the libraries of their tables, and beside the database what their fields want outside.
class ContainerStore final : public DBContainerStore {
public:
  std::shared_ptr<DBStoredContainer> Hold(DBFileUser const& fileUser, HBSerialKey<5> const& table,
                                          HBAbstractKey const& key) override;
  Error Save(DBBinaryData& value, DBFileUser const& fileUser, HBSerialKey<5> const& table,
             HBAbstractKey const& field, DBCursor const* cursor, Task* task, HBSerialKey<5>& key,
             std::shared_ptr<DBStoredContainer>& stored) override;
  Error AdjustReferenceCount(DBFileUser const& fileUser, HBSerialKey<5> const& table,
                             HBAbstractKey const& key, std::int32_t delta) override;
  bool IsUsed(DBFileUser const& fileUser, std::uint32_t baseFolder) override;
  Error Fetch(DBBinaryData& value, QuadChar type) override;
  void Sweep(DBFileUser const& fileUser) override;
  void SweepLast(DBFileUser const& fileUser) override;
  void ReleaseAll(DBFileUser const& fileUser, HBSerialKey<5> const& table) override;
  void CountGlobals(DBFileUser const& fileUser, HBSerialKey<5> const& table) override;
  bool HoldGlobals(DBFileUser const& fileUser, HBFile* values, HBSerialKey<5> const& table,
                   Globals& held) override;
  void SettleCopy(HBFile& copy) override;
  bool Recover(DBFileUser const& fileUser, HBSerialKey<5> const& table, Counts const& found,
               RecoverInfo& info) override;

  // The same for all entries, whatever has to be done outside, and at once.
  void SweepAll(DBFileUser const& fileUser);
  // But for what guests have just found in records, and may be about to read: they hear a moment later that these have changed.
  static constexpr std::uint32_t kPatience = 30;  // seconds, also with one that somebody has begun to read
  void SweepFormer(DBFileUser const& fileUser);
  bool SweepLater(DBFileUser const& fileUser);  // false: nobody takes the work

  // The fields of a table that may hold containers: known once for all sessions, as long as the schema stays.
  static std::shared_ptr<std::vector<HBSerialKey<5>> const> GetFields(DBFileUser const& fileUser,
                                                                      HBSerialKey<5> const& table);
  // What is needed for changes of the file; after a kill it puts things in order first.
  static OutsideList& Begin(DBFileUser const& fileUser);
  // In the file, and for whoever sweeps. False when there is no such entry.
  static bool ChangeCount(DBFile& file, HBSerialKey<5> const& table, HBAbstractKey const& key,
                          std::int32_t delta);

private:
  Error SaveAtHost(DBBinaryData& value, DBFileUser const& fileUser, HBSerialKey<5> const& table,
                   HBAbstractKey const& field, DBCursor const* cursor, HBSerialKey<5>& key,
                   std::shared_ptr<DBStoredContainer>& stored);
};

}  // namespace Velmar
