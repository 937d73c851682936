#pragma once

#include <vector>

#include "DBFind.h"

namespace Velmar {

class DBProgramPosition;

// The related criteria of a request, where all tables lie in one file that another process shares: its host finds their records and
// follows them back to the find's table, in one program.
class DBFindRowSolver {
public:
  explicit DBFindRowSolver(DBFindRow const& request);
  // Where only few records may be found at all, it is better to go from them step by step.
  bool ShouldAskHost(DBAbstractRidList& candidates);
  DBError Solve(DBAbstractRidList& result);

private:
  struct Path {
    std::vector<HBSerialKey<5>> tables;  // from the find's to the one that has the rows
    HBKey<15> rows;
  };
  void CombineResults(std::vector<Path>& paths);
  void ProjectTable(Path& path);

  DBFindRow const& mRequest;
  DBFileUser& mFileUser;
  DBProgramPosition* mProgram = nullptr;
};

}  // namespace Velmar
