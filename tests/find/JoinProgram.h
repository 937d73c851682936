#pragma once

#include <gtest/gtest.h>

#include "DBQueryProgramRunner.h"
#include "DBRelation.h"
#include "DBTableAlias.h"

namespace Velmar {

// A program for what is related to some rows: it takes their keys, and the operation finds by them in the other table.
struct JoinProgram {
  JoinProgram(DBQueryProgramRunner& runner, DBFileUser& file, HBSerialKey<5> const& from,
              HBSerialKey<5> const& to, std::uint8_t operation)
      : program((runner.SetRemoteConnection(&file), runner.GetProgram())) {
    HBSerialKey<7> key;
    EXPECT_TRUE(file.GetTableAliasCatalog().GetNextRelation(from, to, key));
    DBRelation const relation(file.GetRelationCatalog(), key);
    bool const fromLeft = relation.GetDirection(from);
    HBKey<15> projected, predicates;
    program.GetNextUploadDataKey(source);
    program.GetNextDownloadDataKey(projected);
    EXPECT_EQ(program.CreateProjection(file, from, source, projected, relation, !fromLeft), 0);
    program.GetNextUploadDataKey(predicates);
    program.GetNextDownloadDataKey(found);
    HBPosition data;
    program.GetDataPosition(data, predicates);
    EXPECT_EQ(DBQueryProgram::WriteJoinPredicates(data, relation, fromLeft), 0);
    HBSerialKey<5> number;
    program.CreateNextInstruction(operation, instruction, number);
    EXPECT_EQ(number.GetValue(), 2u);
    instruction.PutSwapped(KFileId, file.GetSerialNumber());
    instruction.Put(KTableKey, to);
    instruction.Put(KSrc, projected);
    instruction.Put(KJoinPreds, predicates);
    instruction.Put(KDest, found);
  }

  DBProgramPosition& program;
  HBPosition instruction;
  HBKey<15> source;  // where the rows are given
  HBKey<15> found;
};

}  // namespace Velmar
