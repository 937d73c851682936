#include "DBQueryProgram.h"

#include <memory>
#include <optional>
#include <set>

#include "DBCalc.h"
#include "DBFieldCatalog.h"
#include "DBFileUser.h"
#include "DBFilterCalc.h"
#include "DBFunction.h"
#include "DBQueryProgramRunner.h"
#include "DBRecordCursor.h"
#include "DBRidList.h"
#include "DBSessionInfo.h"
#include "DBTableAlias.h"
#include "DBTaskKind.h"
#include "HBStreams.h"
#include "support/BloomFilter.h"
#include "support/Task.h"
#include "vaultine/accounts/ObjectRights.h"
#include "vaultine/accounts/SecretNodes.h"
#include "vaultine/find/DBJoin.h"
#include "vaultine/find/DBProgramOperands.h"
#include "vaultine/locks/DBLockError.h"
#include "vaultine/values/DBContainerStore.h"

namespace Velmar {

// Below the root of a program:
//     01 n            an instruction; n counts from 1
//     01 n 00         its opcode, 1 byte
//     01 n 01 ...     its parameters: numbers big-endian, keys without their total length
//     02 n, 03 n      data that it reads, and that it answers; both areas share one count
// A node is named by its key from the root. An instruction that copies a node, created first:
//     01 01 00 = 04     01 01 01 = 01 02 01 01 (node 02 01)     01 01 02 = 01 03 01 02 (node 03 02)

DBError DBQueryProgram::Execute(DBSession* session) {
  if (!session) session = DBSession::GetSessionFromID(DBSessionInfo::Get().sessionId);
  if (!session) return kRefused;
  HBPosition instructions;
  if (!instructions.GetAnchor(*this, KInstructions)) return kRefused;
  HBPosition instruction;
  HBKey<255> key;
  DBError error;
  while (error == 0 && instructions.GetNext(key) != HBPosition::kNoNode)
    error = instruction.GetAnchor(instructions, key) ? Run(*session, instruction) : DBError(kRefused);
  return error;
}

DBError DBQueryProgram::Run(DBSession& session, HBPosition& instruction) {
  std::uint8_t opcode = kNoQueryOp;
  if (!instruction.GetSwapped(KOpcode, opcode)) return kRefused;
  // A host has looked at all of them before the first one runs: none writes another.
  if (opcode != kUploadMultipleOp && ReadProgramKey(instruction, KDest).Contains(KInstructions))
    return kRefused;
  switch (opcode) {
    case kQueryVersionOp:
      return QueryVersion(instruction);
    case kDeleteNodeOp:
    case kCopyNodeOp:
      return NodeManipulation(instruction, opcode);
    case kProjectionOp:
      return Projection(session, instruction);
    case kJoinProjectionOp:
      return JoinProjection(session, instruction);
    case kLookupRowOp:
      return LookupValue(session, instruction);
    case kDeletedWithOp:
      return FindDeletedWith(session, instruction);
    case kAndRidlistOp:
    case kOrRidlistOp:
    case kDiffRidlistOp:
      return CombineRidLists(instruction, opcode);
    case kInvertRidlistOp:
      return InvertRidList(session, instruction);
    case kSimpleFindOp:
      return SimpleFind(session, instruction);
    case kExistsInIndexOp:
      return ExistsInIndex(session, instruction);
    case kCreateValueListExOp:
      return CreateValueListEx(session, instruction);
    case kIsInListOp:
      return IsInList(session, instruction);
    case kSortListOp:
      return SortList(session, instruction);
    case kNodeExistsOp:
    case kGetKeyOp:
    case kGenerateMemberKeyOp:
    case kUploadMultipleOp:
    case kDeleteTableOp:
    case kTruncateTableOp: {
      std::int32_t file = 0;
      std::uint32_t transaction = 0;
      instruction.GetSwapped(KFileId, file);
      std::shared_ptr<DBFileUser> const fileUser = session.GetFileUserRefFromID(file);
      if (!fileUser) return kErrorFileClosed;
      if (opcode == kNodeExistsOp || opcode == kGetKeyOp) return ReadNode(*fileUser, instruction, opcode);
      if (opcode == kGenerateMemberKeyOp) return GenerateMemberKey(*fileUser, instruction);
      if (opcode == kUploadMultipleOp) return UploadMultiple(*fileUser, instruction);
      instruction.GetSwapped(KOperand1, transaction);
      return DBQueryProgramRunner(*fileUser).DeleteTable(HBSerialKey<5>(ReadProgramKey(instruction, KSrc)),
                                                         opcode == kTruncateTableOp, transaction);
    }
    default:
      return kRefused;
  }
}

// --- Instructions ------------------------------------------------------------------------------------------

DBError DBQueryProgram::QueryVersion(HBPosition& instruction) {
  constexpr std::uint16_t kVersion = 70;
  std::uint16_t version = 0;
  return instruction.GetSwapped(KSrc, version) && version == kVersion ? 0 : kErrorNotPossible;
}

// Copies of copies would soon fill the disk of a host. False: there is no room for all that lies below the node.
static bool TakeRoom(HBPosition& node, std::size_t& room) {
  constexpr std::size_t kEach = 16;
  std::vector<HBKey<255>> branches;
  node.VisitChildren([&](HBAbstractKey const& key, HBPosition::NodeState state, std::string_view value) {
    room -= std::min(room, kEach + value.size());
    if (state == HBPosition::kBranchNode && room != 0) branches.emplace_back(key);
  });
  HBPosition below;
  for (HBKey<255> const& key : branches) {
    if (room != 0 && below.GetAnchor(node, key)) TakeRoom(below, room);
  }
  return room != 0;
}

DBError DBQueryProgram::NodeManipulation(HBPosition& instruction, std::uint8_t opcode) {
  HBKey<255> const source = ReadProgramKey(instruction, KSrc);
  HBKey<255> const destination = ReadProgramKey(instruction, KDest);
  if (destination.IsEmpty()) return kRefused;
  if (opcode == kDeleteNodeOp) {
    Delete(destination);
    return 0;
  }
  HBPosition copied;
  if (source.IsEmpty() || GetFilePtr()->GetFreeSpaceOnVol() < DBSession::GetMinDiskSpaceForWrites() ||
      (copied.GetAnchor(*this, source) && !TakeRoom(copied, mRoomForCopies)))
    return kRefused;
  return CopyFrom(*this, source, destination, 0, nullptr) ? 0 : kRefused;
}

// What the catalogs keep, but for secrets. What has values of records or fields is asked for by its own instructions and calls.
static bool MayRead(DBFileUser const& fileUser, HBAbstractKey const& path) {
  HBKey<255> first;
  HBKey<255> second(KNull);
  if (path.IsEmpty() || SecretNodes::IsOne(path)) return false;
  path.Extract(first, 1);
  if (path.SubKeyCount() > 1) path.Extract(second, 2);
  if (!first.IsValidSerialKey() || !IsBaseTableKey(first) || first == KUnknown) return first[2] != 0xFF;
  constexpr HBKey<2> const* kWithValues[] = {&KItems, &KIndex, &KLibrary, &KGlobal, &KStatistics};
  return fileUser.HasGlobalAccess() || std::none_of(std::begin(kWithValues), std::end(kWithValues),
                                                    [&](HBKey<2> const* part) { return second == *part; });
}

DBError DBQueryProgram::ReadNode(DBFileUser& fileUser, HBPosition& instruction, std::uint8_t opcode) {
  HBKey<255> const source = ReadProgramKey(instruction, KSrc);
  HBKey<255> answer = ReadProgramKey(instruction, KDest);
  if (source.IsEmpty() || answer.IsEmpty()) return kRefused;
  if (!MayRead(fileUser, source)) return kErrorAccessDenied;
  answer.Append(KBegin);
  HBPosition root(fileUser.GetMainFile(), KNull);
  if (opcode == kNodeExistsOp) {
    Put(answer, root.NodeExists(source) ? KTrue : KFalse);
  } else if (HBKey<255> key(KNull); root.Get(source, key) != HBPosition::kNoNode) {
    Put(answer, key.IsValid() ? key : HBKey<255>(KNull));
  }
  return 0;
}

// A guest's program reaches what catalogs keep, global values and settings. Records and their indexes change with commits alone.
static bool MayWrite(DBFileUser const& fileUser, HBAbstractKey const& path) {
  HBKey<255> first;
  HBKey<255> second(KNull);
  path.Extract(first, 1);
  if (path.SubKeyCount() > 1) path.Extract(second, 2);
  // Libraries say which files of this machine are pictures. Below what is no table there is none, but it could pass for one.
  if (first == KLibrary || second == KLibrary) return false;
  bool const isTable = first.IsValidSerialKey() && IsBaseTableKey(first) && !(first == KUnknown);
  // As a whole, since the pictures among them are checked and counted.
  if (isTable && second == KGlobal)
    return path.SubKeyCount() == 2 && fileUser.MayEditRecords(HBSerialKey<5>(first));
  if (isTable || first == KStatus)
    return (isTable ? second == KCatalog : second == KDefaults) && fileUser.HasGlobalAccess();
  return first[2] != 0xFF && (fileUser.HasGlobalAccess() || MayStoreObject(fileUser, path));
}

// What a table has only once isn't deleted by those who may change it, nor are the lists of objects.
static bool MayDelete(DBFileUser const& fileUser, HBAbstractKey const& path) {
  return fileUser.HasGlobalAccess() ? MayWrite(fileUser, path)
                                    : path.SubKeyCount() > 2 && MayStoreObject(fileUser, path);
}

DBError DBQueryProgram::GenerateMemberKey(DBFileUser& fileUser, HBPosition& instruction) {
  HBKey<255> const catalog = ReadProgramKey(instruction, KOperand1);
  HBKey<255> member = ReadProgramKey(instruction, KOperand2);
  HBKey<255> keyAnswer = ReadProgramKey(instruction, KResult1);
  HBKey<255> countAnswer = ReadProgramKey(instruction, KResult2);
  if (catalog.IsEmpty() || keyAnswer.IsEmpty() || countAnswer.IsEmpty() || member.Length() > 9)
    return kRefused;
  HBKey<255> counts(catalog);
  counts.Append(KIndex);
  if (!MayWrite(fileUser, counts)) return kErrorAccessDenied;
  keyAnswer.Append(KBegin);
  countAnswer.Append(KBegin);
  HBSerialKey<9> count;
  bool isDone = false;
  DBError const error = DBQueryProgramRunner(fileUser).GenerateMemberKey(catalog, member, count, isDone);
  if (DBLockError conflict(kErrorLockConflict); error == kErrorLockConflict && conflict.Retrieve(error)) {
    Put(keyAnswer, conflict.GetUserNameList());
    return error;
  }
  Put(keyAnswer, member);
  Put(countAnswer, isDone ? HBKey<10>(count) : HBKey<10>(KNull));
  return error;
}

// A guest sends all that a table has only once, also the values of fields that he may not change, or that have become others: these
// stay as the file has them.
static bool RestoreGlobals(DBFileUser const& fileUser, HBAbstractKey const& table, HBPosition& sent) {
  if (fileUser.HasGlobalAccess()) return true;
  HBKey<255> path(table);
  path.Append(KGlobal);
  HBPosition stored;
  static_cast<void>(stored.GetAnchor(fileUser.GetMainFile(), path));
  std::vector<HBKey<255>> others;
  DBFieldCatalog& fields = fileUser.GetTableProxy(table).GetFieldCatalog();
  auto const find = [&](HBPosition values) {
    HBSerialKey<5> field;
    for (HBKey<255> key; values.GetNext(key) != HBPosition::kNoNode;) {
      DBFieldSpec::StripRepetition(key, field);
      if (key < KModCount && (fileUser.GetFieldAccess(HBSerialKey<5>(table), field) != DBField::kReadWrite ||
                              !DBField(fields, field).HasOptions(DBField::kGlobal)))
        others.push_back(key);
    }
  };
  find(sent);
  if (stored.IsAssociated()) find(stored);
  for (HBKey<255> const& key : others) {
    sent.Delete(key);
    if (stored.IsAssociated() && stored.NodeExists(key) && !sent.CopyFrom(stored, key, 0, nullptr))
      return false;
  }
  return true;
}

DBError DBQueryProgram::UploadMultiple(DBFileUser& fileUser, HBPosition& instruction) {
  HBKey<255> const source = ReadProgramKey(instruction, KSrc);
  HBKey<255> const destination = ReadProgramKey(instruction, KDest);
  HBKey<255> const gone = ReadProgramKey(instruction, KDelList);
  if (source.IsEmpty() || destination.IsEmpty()) return 0;
  HBPosition sent;
  HBPosition deleted;
  bool const hasSent = sent.GetAnchor(*this, source);
  bool const hasDeleted = !gone.IsEmpty() && deleted.GetAnchor(*this, gone);
  auto const forEach = [](HBPosition list, auto&& visit) {
    HBKey<255> key;
    for (bool goesOn = true; goesOn && list.GetNext(key) != HBPosition::kNoNode;) goesOn = visit(key);
  };
  bool isAllowed = true;
  auto const check = [&](HBPosition const& list, bool (*may)(DBFileUser const&, HBAbstractKey const&)) {
    forEach(list, [&](HBAbstractKey const& key) {
      HBKey<255> path(destination);
      path.Append(key);
      return isAllowed = isAllowed && may(fileUser, path);
    });
  };
  if (hasSent) check(sent, &MayWrite);
  if (hasDeleted) check(deleted, &MayDelete);
  if (!isAllowed) return kErrorAccessDenied;
  if (!fileUser.HasGlobalAccess() && hasSent && HBPosition(sent).NodeExists(KIndex)) {
    HBPosition lists;
    static_cast<void>(lists.GetAnchor(sent, KIndex));
    if (!KeepsOthersListed(fileUser, destination, lists)) return kErrorAccessDenied;
  }
  HBPosition target(fileUser.GetMainFile(), destination);
  bool isWhole = true;
  auto const write = [&](HBAbstractKey const& key) {
    HBKey<255> path(destination);
    path.Append(key);
    HBPosition below;
    if (SecretNodes::MayLieBelow(path) && below.GetAnchor(sent, key))
      SecretNodes::Restore(below, path, HBPosition(fileUser.GetMainFile(), KNull));
    if (key == KGlobal && IsBaseTableKey(destination) && below.GetAnchor(sent, key) &&
        !RestoreGlobals(fileUser, destination, below))
      return isWhole = false;
    // The guest's own copy of what a table has only once counts for its pictures, as that of a local user does.
    if (key == KGlobal && IsBaseTableKey(destination) &&
        HBPosition(fileUser.GetTempFile(), destination).CopyFrom(sent, key, 0, nullptr))
      DBContainerStore::Get().CountGlobals(fileUser, HBSerialKey<5>(destination));
    return isWhole = target.CopyFrom(sent, key, 0, nullptr);
  };
  if (hasSent) forEach(sent, write);
  if (!isWhole) return -1;
  if (hasDeleted) forEach(deleted, [&](HBAbstractKey const& key) { return target.Delete(key), true; });
  return 0;
}

DBError DBQueryProgram::Projection(DBSession& session, HBPosition& instruction) {
  Operands const operands(session, instruction, KProjList);
  if (operands.error != 0) return operands.error;
  std::optional<BloomFilter> filter;
  if (std::uint32_t length = 0; instruction.GetSwapped(KOperand1, length)) {
    if (length > BloomFilter::kSize) return kRefused;
    std::vector<char> bytes(length);
    std::uint32_t size = 0;
    instruction.Get(KOperand2, bytes.data(), size, length);
    filter.emplace(bytes.data(), bytes.size());
  }
  std::vector<DBFieldSpec> specs;
  std::vector<DBJoinFieldInfo> infos;
  HBPosition fields;
  if (!fields.GetAnchor(*this, operands.list)) return 0;
  HBKey<255> field;
  unsigned char info[2] = {};
  for (std::uint32_t size = 0; fields.GetNext(field, info, size, sizeof info) != HBPosition::kNoNode;) {
    if (field.Length() > 5 || info[0] == kDataNone || info[0] >= kDataContainer) return kRefused;
    if (operands.fileUser->GetFieldAccess(operands.table, HBSerialKey<5>(field)) == DBField::kNoAccess)
      return kErrorAccessDenied;
    specs.emplace_back(operands.table, field);
    infos.emplace_back(static_cast<DBDataType>(info[0]), static_cast<Locale::Type>(info[1]));
  }
  DBTempRidList rows(*operands.fileUser);
  if (!ReadRows(*this, operands.source, rows)) return kRefused;
  rows.FilterByAccess(*operands.fileUser, operands.table);
  return LocalProjection(*operands.fileUser, specs, infos, operands.table, rows, *this, operands.destination,
                         filter ? &*filter : nullptr);
}

// What compares the values of a record. Other functions read files of this machine, keep variables here, or make texts that fill its
// memory; and loops need never end.
static bool OnlyCompares(std::uint16_t opcode) {
  constexpr std::uint16_t kReplaceOp = 98;
  constexpr std::uint16_t kOthers[] = {DBCalc::kDBPluginOp, DBCalc::kSetRecursionOp, kReplaceOp,
                                       DBCalc::kSubstituteOp};
  return opcode <= DBCalc::kGetOp &&
         std::find(std::begin(kOthers), std::end(kOthers), opcode) == std::end(kOthers);
}

// A formula that comes from a guest reads records as he may. So do functions of the file, to which he may give anything.
static bool IsHarmless(DBFileUser const& fileUser, DBCalc const& formula,
                       std::set<HBSerialKey<5>>& functions) {
  bool isHarmless = true;
  formula.ForEach([&](DBCalc const& node) {
    std::uint16_t const opcode = node.GetOpcode();
    if (opcode == DBCalc::kDBFncCallOp || opcode == DBCalc::kDBTailCallOp) {
      HBSerialKey<5> const& function = node.Get<HBSerialKey<5>>();
      std::string polish;
      std::uint16_t arity = 0;
      if (functions.insert(function).second &&
          DBFunction(fileUser.GetFunctionCatalog(), function).GetBody(polish, arity)) {
        BufferSwapIStream stream(polish.data(), polish.size());
        DBCalc::Ptr const body = DBCalc::ReadAsPolish(stream);
        isHarmless = !body || IsHarmless(fileUser, *body, functions);
      }
    } else {
      isHarmless = OnlyCompares(opcode);
    }
    return isHarmless;
  });
  return isHarmless;
}

static bool IsHarmless(DBFileUser const& fileUser, HBPosition const& program, HBAbstractKey const& formula) {
  constexpr std::int64_t kLongest = 100'000;  // in memory it takes some hundred times as much
  HBPosition stored;
  if (stored.GetAnchor(program, formula) && stored.SizeOfBelow() > kLongest) return false;
  HBSerialKey<5> context;
  std::set<HBSerialKey<5>> functions;
  DBCalc::Ptr const tree = DBCalcFormula::LoadCalc(program, formula, context);
  return !tree || IsHarmless(fileUser, *tree, functions);
}

DBError DBQueryProgram::JoinProjection(DBSession& session, HBPosition& instruction) {
  Operands const operands(session, instruction, KJoinPreds);
  if (operands.error != 0) return operands.error;
  std::vector<DBJoinPred> const predicates = ReadJoinPredicates(operands.list);
  std::optional<DBFilterCalc> filter;
  if (HBKey<255> const formula = ReadProgramKey(instruction, KFilter); !formula.IsEmpty()) {
    if (operands.fileUser->GetGuest() && !IsHarmless(*operands.fileUser, *this, formula))
      return kErrorAccessDenied;
    bool const isOptimizable = ReadProgramKey(instruction, KOperand1) == KTrue;
    filter.emplace(*operands.fileUser, *this, formula,
                   isOptimizable ? DBFilterCalc::kOptimizableFilter : DBFilterCalc::kClientOnlyFilter);
  }
  DBTempRidList result(*operands.fileUser);
  DBError const error = LocalJoinProjection(*operands.fileUser, predicates, operands.table, *this,
                                            operands.source, result, filter ? &*filter : nullptr);
  WriteRows(operands.destination, result);
  return error;
}

DBError DBQueryProgram::LookupValue(DBSession& session, HBPosition& instruction) {
  Operands const operands(session, instruction, KJoinPreds);
  if (operands.error != 0) return operands.error;
  bool const takesHigher = ReadProgramKey(instruction, KLookupHigher) == KTrue;
  HBSerialKey<9> row = KUnknown;
  DBError const error = LocalLookupProjection(
      *operands.fileUser, ReadJoinPredicates(operands.list), operands.table, *this, operands.source,
      takesHigher ? DBCursor::kLookupHigher : DBCursor::kLookupLower, row);
  if (error != 0) return error;
  HBKey<255> path(operands.destination);
  path.Append(KBegin);
  Put(path, row);
  return 0;
}

// The records that go with given ones, by a relationship of the file. Whoever may delete those hears of all, also of what is hidden
// from him: his deletion would tell him, too.
DBError DBQueryProgram::FindDeletedWith(DBSession& session, HBPosition& instruction) {
  Operands const operands(session, instruction, KOperand1);
  if (operands.error != 0) return operands.error;
  DBFileUser& fileUser = *operands.fileUser;
  HBSerialKey<5> const from(operands.list);
  HBKey<7> key(KNull);
  DBTempRidList rows(fileUser);
  if (!DBTableAlias(fileUser.GetTableAliasCatalog(), from).GetLink(operands.table, key) ||
      !ReadRows(*this, operands.source, rows))
    return kRefused;
  DBRelation const relation(fileUser.GetRelationCatalog(), key);
  if (!relation.GetOption(DBRelation::kCascadeDeletes, relation.GetDirection(from))) return kRefused;
  DBRecordCursor deleted(fileUser, from);
  Task task(kFinding, Task::kCancellable, 0, 0);
  DBRidListIter iterator(rows);
  for (HBSerialKey<9> row; iterator.NextRid(row);) {
    if (!task.Continue()) return task.GetError();
    deleted.Set(row);
    // A new one that its guest hasn't stored yet is his own.
    if (deleted.RowExists() && !deleted.IsDeleteable()) return kErrorNoRecordAccess;
  }
  DBTempRidList related(fileUser);
  DBError const error = DBJoin::FindDeletedWith(fileUser, from, operands.table, rows, related);
  WriteRows(operands.destination, related);
  return error;
}

// --- Relationships in programs -----------------------------------------------------------------------------

std::vector<DBJoinPred> DBQueryProgram::ReadJoinPredicates(HBAbstractKey const& list) {
  std::vector<DBJoinPred> predicates;
  HBPosition stored;
  stored.GetAnchor(*this, list);
  for (HBKey<255> number; stored.GetNext(number) != HBPosition::kNoNode;) {
    HBCharIStream stream(stored, number);
    if (DBJoinPred predicate; predicate.Read(stream)) predicates.push_back(predicate);
  }
  return predicates;
}

DBError DBQueryProgram::WriteJoinPredicates(HBPosition& position, DBRelation const& relation, bool reverse) {
  auto const predicates = relation.GetJoinPredicates();
  for (auto const& [number, predicate] : predicates) {
    HBCharOStream stream(static_cast<HBPosition const&>(position), number);
    predicate.Write(stream, reverse);
  }
  return predicates.empty() ? kErrorNoRelationship : 0;
}

// --- Building ----------------------------------------------------------------------------------------------

void DBProgramPosition::SetRootPosition(HBPosition const& parent, HBAbstractKey const& key) {
  mParent = parent;
  mProgramKey = key;
  mRoot.SetAnchor(parent, key);
}

void DBProgramPosition::CreateNextInstruction(std::uint8_t opcode, HBPosition& instruction,
                                              HBSerialKey<5>& key) {
  key = mNextInstruction;
  mNextInstruction.IncrementSerialKey(1);
  HBKey<9> path(KInstructions);
  path.Append(key);
  instruction.SetAnchor(mRoot, path);
  instruction.PutSwapped(KOpcode, opcode);
}

HBPosition DBProgramPosition::AddInstruction(std::uint8_t opcode, DBFileUser const& fileUser,
                                             HBAbstractKey const& table, HBAbstractKey const& source,
                                             HBAbstractKey const& answer) {
  HBPosition instruction;
  HBSerialKey<5> number;
  CreateNextInstruction(opcode, instruction, number);
  instruction.PutSwapped(KFileId, fileUser.IsRemote() ? fileUser.GetMainFile()->GetRemoteSerialNumber()
                                                      : fileUser.GetSerialNumber());
  if (!table.IsEmpty()) instruction.Put(KTableKey, table);
  if (!source.IsEmpty()) instruction.Put(KSrc, source);
  if (!answer.IsEmpty()) instruction.Put(KDest, answer);
  return instruction;
}

void DBProgramPosition::GetNextDataKey(HBAbstractKey const& area, HBAbstractKey& key) noexcept {
  key = area;
  key.Append(mNextData);
  mNextData.IncrementSerialKey(1);
}

// Only hosts want a proof that an instruction comes from somebody with full access: files here need none.
DBError DBProgramPosition::CreateProjection(DBFileUser const& fileUser, HBSerialKey<5> const& table,
                                            HBAbstractKey const& source, HBAbstractKey const& destination,
                                            DBRelation const& relation, bool side) {
  HBKey<15> list;
  GetNextUploadDataKey(list);
  AddInstruction(DBQueryProgram::kProjectionOp, fileUser, table, source, destination).Put(KProjList, list);
  auto const predicates = relation.GetJoinPredicates();
  if (predicates.empty()) return kErrorNoRelationship;
  HBPosition fields;
  GetDataPosition(fields, list);
  HBSerialKey<5> const& indexed = side ? relation.GetLeftTable() : relation.GetRightTable();
  DBFieldCatalog& catalog = relation.GetFileUser().GetTableProxy(indexed).GetFieldCatalog();
  for (auto const& [key, predicate] : predicates) {
    DBJoinFieldInfo const info(DBField(catalog, predicate.GetRelatedField(!side)));
    fields.Put(predicate.GetRelatedField(side), &info, sizeof info);
  }
  return 0;
}

}  // namespace Velmar
