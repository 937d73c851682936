#pragma once

#include <cstdint>
#include <map>

#include "DBError.h"
#include "HBKey.h"

namespace Velmar {

class DBFileUser;
class DBLibraryMember;
class RecoverInfo;

// An application that keeps containers elsewhere than in records says which ones it has.
class VELMAR_EXPORT DBLibraryMemberChecker {
public:
  virtual ~DBLibraryMemberChecker() = default;
  virtual bool operator()(DBLibraryMember& member) = 0;  // true: once more than was counted
};

// Counts anew how often the containers of a library are used, in a file that was damaged. Each table's is recovered together
// with its records (DBFileUser::Recover); an application does the same for the library of the whole file, whose table is
// KUnknown.
class VELMAR_EXPORT DBLibraryRecoverer {
public:
  DBLibraryRecoverer(DBFileUser const& fileUser, HBSerialKey<5> const& table, RecoverInfo& info)
      : mFileUser(fileUser), mTable(table), mInfo(info) {}

  void AddReference(HBAbstractKey const& member, std::uint32_t count = 1) {
    mFound[HBSerialKey<5>(member)] += count;
  }
  // Puts the library's lists in order, corrects its counts and notes what nobody has (RecoverInfo::GetStranded). Whether
  // something was wrong.
  bool ApplyReferenceCountDeltas(DBLibraryMemberChecker* checker = nullptr);

  // Puts what was noted into new records of the target that the information names. What can't be put there stays where it is,
  // and is noted further on; the answer is the first error.
  static DBError MoveStrandedObjects(DBFileUser& fileUser, RecoverInfo& info);

private:
  DBFileUser const& mFileUser;
  HBSerialKey<5> const mTable;
  RecoverInfo& mInfo;
  std::map<HBSerialKey<5>, std::uint32_t> mFound;
};

}  // namespace Velmar
