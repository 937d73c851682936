#pragma once

#include <memory>

#include "DBFileUser.h"
#include "DBQueryProgram.h"
#include "DBRidList.h"
#include "DBSession.h"
#include "DBTable.h"
#include "DBTableProxy.h"

namespace Velmar {

inline constexpr int kRefused = -1;  // an instruction makes no sense

// A parameter of an instruction that is a key; without it the empty one.
inline HBKey<255> ReadProgramKey(HBPosition& instruction, HBAbstractKey const& name) {
  HBKey<255> key(KNull);
  instruction.Get(name, key);
  return key.IsValid() ? key : HBKey<255>(KNull);
}

// What instructions that work on one table are given. The file user is that of whoever runs the program, and so are the rights.
struct DBQueryProgram::Operands {
  enum Needs { kAll, kNoList, kNoSource };

  Operands(DBSession& session, HBPosition& instruction, HBAbstractKey const& listName, Needs needs = kAll)
      : source(ReadProgramKey(instruction, KSrc)),
        destination(ReadProgramKey(instruction, KDest)),
        list(ReadProgramKey(instruction, listName)),
        table(KNull) {
    std::int32_t file = 0;
    if (!instruction.GetSwapped(KFileId, file) || destination.IsEmpty() ||
        (source.IsEmpty() && needs != kNoSource) || (list.IsEmpty() && needs == kAll))
      return;
    HBKey<255> const name = ReadProgramKey(instruction, KTableKey);
    if (name.Length() > 5) return;
    table = name;
    fileUser = session.GetFileUserRefFromID(file);
    // A proxy of one that a guest has made up would stay.
    if (fileUser && IsTempTableKey(table) && !fileUser->GetTableCatalog().TableExists(table)) return;
    error = fileUser ? fileUser->GetTableProxy(table).GetStatus() : DBError(kErrorFileClosed);
  }

  HBKey<255> const source;
  HBKey<255> const destination;
  HBKey<255> const list;
  HBSerialKey<5> table;
  std::shared_ptr<DBFileUser> fileUser;
  DBError error = kRefused;
};

}  // namespace Velmar
