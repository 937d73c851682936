/*
 * Prints finders and stored query programs when their debug bit is on, and reads from a program
 * what a call is aimed at. ShowProgram walks the instructions in order, resolves a file id to
 * somebody who has that file open, and gets the table and its names through them; for simple finds
 * it has the stored finders read back and print themselves. GetTarget goes over the same nodes,
 * but stops at the first instruction, needs no open file and works whether or not the bit is on.
 */
#include <algorithm>
#include <memory>

#include "DBFieldCatalog.h"
#include "DBFile.h"
#include "DBFileUser.h"
#include "DBFinder.h"
#include "DBQueryProgram.h"
#include "DBRidList.h"
#include "DBTable.h"
#include "DBTableAlias.h"
#include "DBTableProxy.h"
#include "HBStreams.h"
#include "RCTransaction.h"
#include "support/Debug.h"
#include "vaultine/find/DBProgramOperands.h"
#include "vaultine/storage/HBEngine.h"

namespace Velmar {

// What finds and query programs print for diagnosis. It changes nothing.

namespace {

constexpr int kLevel = 24;

// The size comes from the array itself, so a number behind the last name gives "Unknown" instead
// of a read past the end: of three names, 2 is the last that has one.
template <std::size_t count>
char const* NameOf(char const* const (&names)[count], std::uint32_t number) {
  return number < count ? names[number] : "Unknown";
}

}  // namespace

void DBFinder::ShowFinder(DBTable const* table) const {
  if (!gDebugger.HasBit(kLevel)) return;
  // NameOf picks by position, so both lists must follow the numbers of their enums: a value put in
  // between without its name here would shift the names behind it.
  static constexpr char const* kScopes[] = {"kFindWord", "kFindValue", "kFindRepetition"};
  static constexpr char const* kKinds[] = {
      "kIndexMatch",         "kNotIndexMatch", "kIndexRange",     "kIndexScan", "kRowIdMatch",
      "kNotRowIdMatch",      "kRowIdRange",    "kFindDuplicates", "kMatch",     "kDateTimeMatch",
      "kFindDupsMinusFirst", "kIndexFilter",   "kIndexNotFilter"};
  DebugPrint(kLevel) << "  DBFinder Scope: " << NameOf(kScopes, mScope)
                     << ", Kind: " << NameOf(kKinds, mKind);
  unistring const name =
      table ? mField.GetName(table->GetFileUser().GetTableAliasCatalog(), DBFieldSpec::kWithAccessErrors)
            : unistring(u"<No table>");
  DebugPrint(kLevel) << "    Field: \"" << name << "\", Begin Key: " << mBegin.KeyToText()
                     << ", End Key: " << mEnd.KeyToText();
  if (mOptions == 0) return;
  // Several bits may be set at once, so each is tested on its own. The names bring their leading
  // space: begin and end together print "Options: kIncludeBegin kIncludeEnd".
  static constexpr std::pair<std::uint8_t, char const*> kOptions[] = {
      {kIncludeBegin, " kIncludeBegin"}, {kIncludeEnd, " kIncludeEnd"},
      {kRelaxedMatch, " kRelaxedMatch"}, {kIncludeTooLong, " kIncludeTooLong"},
      {kUnstored, " kUnstored"},         {kClientOnly, " kClientOnly"},
      {kIsOptional, " kIsOptional"},     {0x10, " Unknown"}};
  std::string options;
  for (auto const& [bit, option] : kOptions) {
    if (HasOptions(bit)) options += option;
  }
  DebugPrint(kLevel) << "    Options:" << options;
}

// --- Query programs ----------------------------------------------------------------------------------------

namespace {

// Searched by value, not by position, so the order of the list is free and gaps between opcodes do
// no harm.
char const* GetOperationName(std::uint8_t opcode) {
  static constexpr std::pair<DBQueryProgram::Opcode, char const*> kNames[] = {
      {DBQueryProgram::kNoQueryOp, "kNoQueryOp"},
      {DBQueryProgram::kQueryVersionOp, "kQueryVersionOp"},
      {DBQueryProgram::kDeleteNodeOp, "kDeleteNodeOp"},
      {DBQueryProgram::kCopyNodeOp, "kCopyNodeOp"},
      {DBQueryProgram::kAndRidlistOp, "kAndRidlistOp"},
      {DBQueryProgram::kOrRidlistOp, "kOrRidlistOp"},
      {DBQueryProgram::kDiffRidlistOp, "kDiffRidlistOp"},
      {DBQueryProgram::kInvertRidlistOp, "kInvertRidlistOp"},
      {DBQueryProgram::kSimpleFindOp, "kSimpleFindOp"},
      {DBQueryProgram::kProjectionOp, "kProjectionOp"},
      {DBQueryProgram::kJoinProjectionOp, "kJoinProjectionOp"},
      {DBQueryProgram::kJoinRidlistOp, "kJoinRidlistOp"},
      {DBQueryProgram::kSortListOp, "kSortListOp"},
      {DBQueryProgram::kLookupRowOp, "kLookupRowOp"},
      {DBQueryProgram::kExistsInIndexOp, "kExistsInIndexOp"},
      {DBQueryProgram::kCreateValueListExOp, "kCreateValueListExOp"},
      {DBQueryProgram::kDeletedWithOp, "kDeletedWithOp"},
      {DBQueryProgram::kIsInListOp, "kIsInListOp"},
      {DBQueryProgram::kUploadMultipleOp, "kUploadMultipleOp"},
      {DBQueryProgram::kNodeExistsOp, "kNodeExistsOp"},
      {DBQueryProgram::kGetKeyOp, "kGetKeyOp"},
      {DBQueryProgram::kGenerateMemberKeyOp, "kGenerateMemberKeyOp"},
      {DBQueryProgram::kDeleteTableOp, "kDeleteTableOp"},
      {DBQueryProgram::kTruncateTableOp, "kTruncateTableOp"}};
  for (auto const& [known, name] : kNames) {
    if (known == opcode) return name;
  }
  return "<Unknown opcode!>";
}

// Anybody who has the file open knows its names.
std::shared_ptr<DBFileUser> FindFileUser(std::int32_t fileId, RCConnection const* host) {
  // Stays null when no file fits, or when the one that fits has no users; ShowProgram then prints
  // "<not found!>" and goes without table names.
  std::shared_ptr<DBFileUser> found;
  HBEngine::sEngine->GetFileList().ForEach([&](HBFile* file) {
    // A number tells files apart only together with the connection: with a host, its files are
    // compared by their remote number; without one, only files that have no connection count, by
    // their own.
    auto const* const open = dynamic_cast<DBFile const*>(file);
    if (!open || open->GetConnection() != host ||
        (host ? open->GetRemoteSerialNumber() : open->GetSerialNumber()) != fileId)
      return true;
    auto const users = open->GetFileUsers();
    if (!users.empty()) found = users.front();
    return false;
  });
  return found;
}

void ShowFinders(HBPosition const& program, HBAbstractKey const& source, DBTable const& table) {
  HBPosition request;
  if (!request.GetAnchor(program, source)) return;
  if (request.NodeExists(KBegin)) DebugPrint(kLevel) << "  Omit style find";
  request.GetBegin();
  for (HBKey<255> key; request.GetNext(key) != HBPosition::kNoNode;) {
    HBCharIStream stream(request, key);
    DBFinder finder(DBFieldSpec(), DBFinder::kIndexMatch);
    // Printed only if both Read and the stream report success; a finder that fails is passed over,
    // and the next one still gets its turn.
    if (finder.Read(stream) && !stream.HasFailed()) finder.ShowFinder(&table);
  }
}

}  // namespace

// With a null connection, file ids are looked up among files without one, and no heading is
// printed. If results are asked for as well, the file, table and field lines are left out, but
// opcodes and finders still appear.
void DBQueryProgram::ShowProgram(HBPosition const& program, RCConnection const* connection, bool results) {
  if (!gDebugger.HasBit(kLevel)) return;
  if (connection)
    DebugPrint(kLevel) << "--------- Local Query " << (results ? "Results" : "Program") << " ---------";
  HBPosition instructions;
  if (!instructions.GetAnchor(program, KInstructions)) {
    DebugPrint(kLevel) << "No KInstructions key found";
    return;
  }
  HBPosition instruction;
  for (HBKey<255> number; instructions.GetNext(number) != HBPosition::kNoNode;) {
    if (!instruction.GetAnchor(instructions, number)) continue;
    std::int32_t fileId = 0;
    bool const hasFile = instruction.GetSwapped(KFileId, fileId);
    std::shared_ptr<DBFileUser> const fileUser = hasFile ? FindFileUser(fileId, connection) : nullptr;
    HBKey<255> tableKey(KNull), fieldKey(KNull);
    std::unique_ptr<DBTable> table;
    // The key is read first in this condition, so tableKey can be filled even when no file user
    // was found; its line below then shows an empty name. The table is opened with the key that
    // the proxy gives, not with the one in the instruction.
    if (instruction.Get(KTableKey, tableKey) != HBPosition::kNoNode && fileUser)
      table = std::make_unique<DBTable>(fileUser->GetTableCatalog(),
                                        fileUser->GetTableProxy(tableKey).GetTableKey());
    if (connection || !results) {
      if (hasFile)
        DebugPrint(kLevel) << "  File Id: " << fileId << " Name: \""
                           << (fileUser ? fileUser->GetDisplayName() : unistring(u"<not found!>")) << "\"";
      if (!tableKey.IsEmpty())
        DebugPrint(kLevel) << "  Table Key: " << tableKey.KeyToText() << " Name: \""
                           << (table ? table->GetName() : unistring()) << "\"";
      // A table exists only where a file user does, so testing the table also covers the use of
      // fileUser here.
      if (instruction.Get(KFieldKey, fieldKey) != HBPosition::kNoNode && table)
        DebugPrint(kLevel) << "  Field Key: " << fieldKey.KeyToText() << " Name: \""
                           << DBField(fileUser->GetTableProxy(tableKey).GetFieldCatalog(), fieldKey).GetName()
                           << "\"";
    }
    std::uint8_t opcode = kNoQueryOp;
    instruction.GetSwapped(KOpcode, opcode);
    DebugPrint(kLevel) << "  KOpcode: " << static_cast<int>(opcode)
                       << " Operation: " << GetOperationName(opcode);
    if (opcode != kSimpleFindOp || !table) continue;
    HBKey<255> source(KNull), found(KNull);
    instruction.Get(KSrc, source);
    ShowFinders(program, source, *table);
    // The rows found lie in the same program, under the key that KDest holds. They are counted
    // only when results are asked for.
    if (!results || instruction.Get(KDest, found) == HBPosition::kNoNode) continue;
    DBTempRidList rows;
    ReadRows(program, found, rows);
    DebugPrint(kLevel) << "  Number of records found: " << rows.GetCount() << " at key " << found.KeyToText();
  }
}

// Fills in as much as the first instruction tells: without an instruction nothing is set, and
// without a table key no target key is.
void DBQueryProgram::GetTarget(HBPosition const& program, RCTransaction& call) {
  HBPosition instructions;
  HBPosition instruction;
  HBKey<255> first;
  if (!instructions.GetAnchor(program, KInstructions) || instructions.GetNext(first) == HBPosition::kNoNode ||
      !instruction.GetAnchor(instructions, first))
    return;
  std::int32_t file = 0;
  if (instruction.GetSwapped(KFileId, file)) call.SetTargetFile(file);
  HBKey<255> target(KNull);
  HBKey<255> field = ReadProgramKey(instruction, KFieldKey);
  if (instruction.Get(KTableKey, target) == HBPosition::kNoNode) return;
  std::uint8_t opcode = kNoQueryOp;
  instruction.GetSwapped(KOpcode, opcode);
  HBPosition list;
  if (opcode == kProjectionOp && list.GetAnchor(program, ReadProgramKey(instruction, KProjList)))
    list.GetNext(field);
  // A find names its fields in its finders, and the first one stands for all. If it can't be read,
  // the field from the instruction stays.
  if (opcode == kSimpleFindOp && list.GetAnchor(program, ReadProgramKey(instruction, KSrc)) &&
      list.GetNext(first) != HBPosition::kNoNode) {
    HBCharIStream stream(list, first);
    DBFinder finder(DBFieldSpec(), DBFinder::kIndexMatch);
    if (finder.Read(stream) && !stream.HasFailed()) field = finder.GetFieldSpec().GetFieldKey();
  }
  if (!field.IsEmpty()) {
    // With a field, the path goes from the table key through KCatalog and KItems to the field key;
    // without one it ends at the table key.
    target.Append(KCatalog, KItems);
    target.Append(field);
  }
  call.SetTargetKey(target);
}

}  // namespace Velmar
