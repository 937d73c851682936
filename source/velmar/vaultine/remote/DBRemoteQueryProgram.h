#pragma once

#include <vector>

#include "vaultine/remote/RCUploadDownload.h"

namespace Velmar {

class DBProgramPosition;
class NetGuestFile;

// 86: the host runs a query program for a guest, who may do there what his login may. What it answers lies below its KDownload.
class DBRemoteQueryProgram final : public RCUploadDownload {
public:
  explicit DBRemoteQueryProgram(DBFileUser const& fileUser)
      : RCUploadDownload(fileUser, 86, 1048618), mFileUser(&fileUser) {}
  using RCUploadDownload::RCUploadDownload;

  DBError Call(HBPosition& program);

private:
  void PerformOperation() override;
  void PushAddition() override;
  void PopAddition() override;

  DBFileUser const* mFileUser = nullptr;  // where it is called
  bool mHasSearched = false;              // at the host,
  std::uint32_t mEdits = 0;               // by definitions that had seen so many edits
};

// Records that the answer to a program brings along for the guest's copy: those of a table come below a node of the program.
struct RecordsAlong {
  HBSerialKey<5> table;
  HBKey<15> place;
};
std::vector<RecordsAlong> FindRecordsAlong(HBPosition const& program);

// At the host, in the guest's turn. `hasSearched`: one of its instructions is a search.
DBError RunForGuest(NetGuestFile& guest, HBPosition const& program, bool* hasSearched = nullptr);
// 809: the disk has no room for the edit that it is.
DBError TakeRoomForEdit(HBFile& file, HBPosition const& program);
// The node under the key below `from` takes the place of the host's, or that goes.
void AddUpload(DBProgramPosition& program, std::int32_t file, HBPosition const& from,
               HBAbstractKey const& key);

}  // namespace Velmar
