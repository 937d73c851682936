#include "vaultine/remote/DBRemoteQueryProgram.h"

#include <set>

#include "DBKeys.h"
#include "DBQueryProgram.h"
#include "DBUserAccount.h"
#include "vaultine/remote/GuestIndex.h"
#include "vaultine/remote/NetGuestFile.h"
#include "vaultine/schema/DBSchemaContext.h"

namespace Velmar {

DBError DBRemoteQueryProgram::Call(HBPosition& program) {
  HBPosition answers;
  answers.SetAnchor(program, KDownload);
  if (Exchange(&program, &answers) != 0) return kErrorHostLost;
  HBKey<4> error(KNull);  // two bytes
  answers.Get(KBegin, error, 4);
  return error.Length() == 3 ? error[2] << 8 | error[3] : 0;
}

namespace {

struct Edited {
  bool hasCatalogs = false;
  bool hasAccounts = false;
  std::set<HBSerialKey<5>> tables;  // whose fields are among it
};

Edited FindEdited(HBPosition const& program) {
  HBPosition instructions;
  HBPosition instruction;
  HBKey<255> key;
  HBKey<255> destination;
  HBKey<255> first;
  Edited edited;
  if (!instructions.GetAnchor(program, KInstructions)) return edited;
  while (instructions.GetNext(key) != HBPosition::kNoNode) {
    std::uint8_t opcode = 0;
    if (!instruction.GetAnchor(instructions, key) || !instruction.GetSwapped(KOpcode, opcode)) continue;
    if (opcode == DBQueryProgram::kUploadMultipleOp || opcode == DBQueryProgram::kDeleteTableOp)
      edited.hasCatalogs = true;
    if (opcode != DBQueryProgram::kUploadMultipleOp) continue;
    instruction.Get(KDest, destination, 255);
    if (!destination.IsValid() || destination.IsEmpty()) continue;
    destination.Extract(first, 1);
    if (first == KAccess) edited.hasAccounts = true;
    if (destination.SubKeyCount() > 1 && first.IsValidSerialKey() && IsBaseTableKey(first))
      edited.tables.insert(HBSerialKey<5>(first));
  }
  return edited;
}

DBError RunFor(NetGuestFile& guest, HBPosition const& program) {
  DBFileUser& fileUser = guest.GetFileUser();
  Edited const edited = FindEdited(program);
  GuestContainers::Holds pictures;
  DBError error = guest.GetContainers().TakeReferences(program, pictures);
  if (error != 0) return error;
  DBFile::SchemaChange change(edited.hasCatalogs ? fileUser.GetMainFile() : nullptr);
  error = DBQueryProgram(program).Execute(&guest.GetSession());
  // He has sealed accounts without their passwords, which nobody tells him.
  if (edited.hasAccounts && error == 0) {
    fileUser.FollowSchema();
    fileUser.GetUserAccountCatalog().SealInFile();
  }
  if (DBError const closed(change.End()); error == 0) error = closed;
  fileUser.FollowSchema();
  // The guest holds the locks of these tables.
  for (HBSerialKey<5> const& table : edited.tables)
    static_cast<void>(DBRecordContext::Get().ApplySchemaChanges(fileUser, table, false));
  return error;
}

}  // namespace

void DBRemoteQueryProgram::PerformOperation() {
  RefCountedObjPtr<NetGuestFile> const guest = FindGuest(*this);
  std::shared_ptr<HBPosition> const program = std::exchange(mTransfer, nullptr);
  DBError error = kErrorTooManyGuests;
  if (guest) {
    NetGuestFile::Turn const turn(*guest);
    if (turn) error = RunFor(*guest, *program);
  }
  auto answers = std::make_unique<HBPosition>();
  answers->SetAnchor(*program, KDownload);
  if (error != 0) {
    unsigned char const code[] = {2, static_cast<unsigned char>(error.GetCode() >> 8),
                                  static_cast<unsigned char>(error.GetCode())};
    answers->Put(KBegin, code, sizeof code);
  }
  // The program's place lasts as long as they do.
  mTransfer = {answers.release(), [program](HBPosition const* position) { delete position; }};
}

}  // namespace Velmar
