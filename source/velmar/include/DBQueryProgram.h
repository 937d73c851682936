#pragma once

#include <cstdint>
#include <vector>

#include "DBCursor.h"
#include "DBError.h"
#include "DBFieldSpec.h"
#include "DBKeys.h"
#include "DBRelation.h"
#include "HBPosition.h"
#include "support/Locale.h"

namespace Velmar {

class BloomFilter;
class DBAbstractRidList;
class DBRecordCursor;
class DBFilterCalc;
class DBSession;
class RCConnection;
class RCTransaction;

// Nodes of a program.
inline constexpr HBKey<2> KInstructions(0x01);
inline constexpr HBKey<2> KUpload(0x02);    // what instructions read
inline constexpr HBKey<2> KDownload(0x03);  // what they answer

// Nodes of an instruction: its opcode and its parameters.
inline constexpr HBKey<2> KOpcode(0x00);
inline constexpr HBKey<2> KSrc(0x01);
inline constexpr HBKey<2> KDest(0x02);
inline constexpr HBKey<2> KDelList(0x03);
inline constexpr HBKey<2> KFileId(0x04);
inline constexpr HBKey<2> KTableKey(0x05);
inline constexpr HBKey<2> KProjList(0x06);
inline constexpr HBKey<2> KFileIsGlobalAccess(0x07);
inline constexpr HBKey<2> KLookupHigher(0x08);
inline constexpr HBKey<2> KFieldKey(0x09);
inline constexpr HBKey<2> KOperand1(0x0A);
inline constexpr HBKey<2> KOperand2(0x0B);
inline constexpr HBKey<2> KOperand3(0x0C);
inline constexpr HBKey<2> KResult1(0x0D);
inline constexpr HBKey<2> KResult2(0x0E);
inline constexpr HBKey<2> KExcludeRows(0x10);
inline constexpr HBKey<2> KModPath(0x11);
inline constexpr HBKey<2> KLocaleType(0x12);
inline constexpr HBKey<2> KPrefixKey(0x13);
inline constexpr HBKey<2> KRowLimit(0x14);
inline constexpr HBKey<2> KFilter(0x25);
inline constexpr HBKey<2> KSortsByOther(0x26);
inline constexpr HBKey<2> KFirstRecords(0x27);  // where the first ones that are found are to come along

inline constexpr HBKey<2> KFalse(0x00);
inline constexpr HBKey<2> KTrue(0x01);

// How the values of a match field become keys: as the index of the field on the other side makes them. Two
// bytes in programs.
class VELMAR_EXPORT DBJoinFieldInfo {
public:
  DBJoinFieldInfo(DBDataType type, Locale::Type language) noexcept
      : mDataType(static_cast<std::int8_t>(type)), mIndexLanguage(static_cast<std::int8_t>(language)) {}
  explicit DBJoinFieldInfo(DBField const& indexed);
  DBDataType GetDataType() const noexcept { return static_cast<DBDataType>(mDataType); }
  Locale::Type GetIndexLanguage() const noexcept { return static_cast<Locale::Type>(mIndexLanguage); }

private:
  std::int8_t mDataType;
  std::int8_t mIndexLanguage;  // 0 for all but texts
};

// Instructions below one node of a tree, with what they read and answer; see DBQueryProgram.cpp. One thread at
// a time.
class VELMAR_EXPORT DBQueryProgram : public HBPosition {
public:
  // These travel between machines: never change one.
  enum Opcode : std::uint8_t {
    kNoQueryOp = 0,
    kQueryVersionOp = 1,
    kDeleteNodeOp = 3,
    kCopyNodeOp = 4,
    kAndRidlistOp = 5,
    kOrRidlistOp = 6,
    kDiffRidlistOp = 7,
    kInvertRidlistOp = 8,
    kSimpleFindOp = 10,
    kProjectionOp = 11,
    kJoinProjectionOp = 12,
    kJoinRidlistOp = 13,
    kSortListOp = 14,
    kLookupRowOp = 17,
    kExistsInIndexOp = 18,
    kCreateValueListExOp = 19,
    kDeletedWithOp = 20,
    kIsInListOp = 21,
    kUploadMultipleOp = 40,
    kNodeExistsOp = 41,
    kGetKeyOp = 42,
    kGenerateMemberKeyOp = 43,
    kDeleteTableOp = 50,
    kTruncateTableOp = 51,
  };

  explicit DBQueryProgram(HBPosition const& root) : HBPosition(root) {}
  HBPosition& GetRootPosition() noexcept { return *this; }

  static inline std::uint32_t sMostLoad = 63;  // percent of the processors, for a host that sorts for guests

  // Runs the instructions in their order, up to the first that fails; what was answered until there stays.
  // -1: there are none, or one makes no sense; 100: the session does not have its file open.
  DBError Execute(DBSession* session);
  // Prints a program at debug level 24, or what it has answered. The connection is that of the host where it runs.
  static void ShowProgram(HBPosition const& program, RCConnection const* connection, bool results);
  // Tells of a call that runs a program what that works on, for the list of the slowest calls.
  static void GetTarget(HBPosition const& program, RCTransaction& call);

  // The match fields of a relationship on one side, and how their values are keyed for the other: with `side`
  // the fields are the right ones. The table is the one that they are read from. 103: it compares nothing;
  // 407: a field has no type.
  static DBError CreateFieldSpecList(std::vector<DBFieldSpec>& specs, std::vector<DBJoinFieldInfo>& infos,
                                     HBSerialKey<5> const& table, DBRelation const& relation, bool side);
  // One predicate below each key that it has in the relationship. 103: there is none.
  static DBError WriteJoinPredicates(HBPosition& position, DBRelation const& relation, bool reverse);

  // Writes the keys of the match fields of rows below a node: row, field, key. A row with a field that has no
  // value is related to nothing and left out. A filter lets only keys through that it may have, or is told all
  // of them. 1: cancelled; 100: the file is closed.
  static DBError LocalProjection(DBFileUser& fileUser, std::vector<DBFieldSpec> const& specs,
                                 std::vector<DBJoinFieldInfo> const& infos, HBSerialKey<5> const& table,
                                 DBAbstractRidList& rows, HBPosition& position, HBAbstractKey const& key,
                                 BloomFilter* filter = nullptr, bool addToFilter = false);
  // Of the cursor's record alone; with a repetition only that one of its fields.
  static DBError LocalProjection(DBRecordCursor const& cursor, std::int16_t repetition,
                                 std::vector<DBFieldSpec> const& specs,
                                 std::vector<DBJoinFieldInfo> const& infos, HBPosition& position,
                                 HBAbstractKey const& key);
  // The rows of a table that are related to any row of a projection, as far as the user may see them. The left
  // fields of the predicates are those of the table. 1: cancelled; 9: he may not read a match field.
  static DBError LocalJoinProjection(DBFileUser& fileUser, std::vector<DBJoinPred> const& predicates,
                                     HBSerialKey<5> const& table, HBPosition const& position,
                                     HBAbstractKey const& source, DBAbstractRidList& result,
                                     DBFilterCalc* filter = nullptr);
  // The row from which the first one of a projection looks its value up, when none is related to it: the one with the next
  // lower or higher value. 401: there is none. It stays as it is when some row is related.
  static DBError LocalLookupProjection(DBFileUser& fileUser, std::vector<DBJoinPred> const& predicates,
                                       HBSerialKey<5> const& table, HBPosition const& position,
                                       HBAbstractKey const& source, DBCursor::LookupType type,
                                       HBSerialKey<9>& row);

private:
  struct Operands;
  DBError Run(DBSession& session, HBPosition& instruction);
  static DBError QueryVersion(HBPosition& instruction);
  DBError NodeManipulation(HBPosition& instruction, std::uint8_t opcode);
  DBError ReadNode(DBFileUser& fileUser, HBPosition& instruction, std::uint8_t opcode);
  DBError GenerateMemberKey(DBFileUser& fileUser, HBPosition& instruction);
  DBError CombineRidLists(HBPosition& instruction, std::uint8_t opcode);
  DBError InvertRidList(DBSession& session, HBPosition& instruction);
  DBError SimpleFind(DBSession& session, HBPosition& instruction);
  DBError ExistsInIndex(DBSession& session, HBPosition& instruction);
  DBError CreateValueListEx(DBSession& session, HBPosition& instruction);
  DBError IsInList(DBSession& session, HBPosition& instruction);
  DBError SortList(DBSession& session, HBPosition& instruction);
  DBError Projection(DBSession& session, HBPosition& instruction);
  DBError JoinProjection(DBSession& session, HBPosition& instruction);
  DBError UploadMultiple(DBFileUser& fileUser, HBPosition& instruction);
  DBError LookupValue(DBSession& session, HBPosition& instruction);
  DBError FindDeletedWith(DBSession& session, HBPosition& instruction);
  std::vector<DBJoinPred> ReadJoinPredicates(HBAbstractKey const& list);
  // Lists of rows among its nodes. False: it is damaged, as somebody has sent it.
  static bool ReadRows(HBPosition const& from, HBAbstractKey const& key, DBAbstractRidList& rows);
  void WriteRows(HBAbstractKey const& key, DBAbstractRidList& rows);
  void NameFirstRows(HBAbstractKey const& key, DBAbstractRidList& rows);

  std::size_t mRoomForCopies = 64 << 20;  // bytes
};

// Builds a program.
class VELMAR_EXPORT DBProgramPosition {
public:
  void SetRootPosition(HBPosition const& parent, HBAbstractKey const& key);  // of at most 9 bytes
  HBPosition& GetParent() noexcept { return mParent; }
  HBPosition& GetRoot() noexcept { return mRoot; }
  HBKey<9> const& GetProgramKey() const noexcept { return mProgramKey; }

  // The caller puts the parameters below the instruction.
  void CreateNextInstruction(std::uint8_t opcode, HBPosition& instruction, HBSerialKey<5>& key);
  // With those that most have: its file, a table of that, and the nodes that it reads and answers at. KNull: not this one.
  HBPosition AddInstruction(std::uint8_t opcode, DBFileUser const& fileUser, HBAbstractKey const& table,
                            HBAbstractKey const& source, HBAbstractKey const& answer);
  // A new name for data, which whoever writes them makes a node.
  void GetNextUploadDataKey(HBAbstractKey& key) noexcept { GetNextDataKey(KUpload, key); }
  void GetNextDownloadDataKey(HBAbstractKey& key) noexcept { GetNextDataKey(KDownload, key); }
  void GetDataPosition(HBPosition& position, HBAbstractKey const& key) const {
    position.SetAnchor(mRoot, key);
  }

  // An instruction that projects the rows of a list for the other side of a relationship; with `side` that is
  // the left one. 103: it compares nothing.
  DBError CreateProjection(DBFileUser const& fileUser, HBSerialKey<5> const& table,
                           HBAbstractKey const& source, HBAbstractKey const& destination,
                           DBRelation const& relation, bool side);

private:
  void GetNextDataKey(HBAbstractKey const& area, HBAbstractKey& key) noexcept;

  HBPosition mParent;
  HBPosition mRoot;
  HBKey<9> mProgramKey{KNull};
  HBSerialKey<5> mNextInstruction{1};
  HBSerialKey<5> mNextData{1};  // of both areas
};

}  // namespace Velmar
