#pragma once

#include <functional>
#include <memory>

#include "DBIndexTree.h"
#include "DBRidList.h"

namespace Velmar {

class DBIndexNotes;

// One build of an index. It is made where the field is known, and runs on any thread.
class DBIndexBuild {
public:
  // What else is built at the same time.
  struct Others {
    int count = 1;  // with this one; they share processors and memory
    std::function<void(std::function<void()> const&)> write = [](auto const& work) { work(); };
  };
  // With notes of theirs it goes on beside commits.
  DBIndexBuild(HBFile* file, DBFileUser const& fileUser, DBField const& field, HBSerialKey<5> const& table,
               DBAbstractRidList& rows, std::uint8_t kinds, Others const& others,
               DBIndexNotes* notes = nullptr);
  ~DBIndexBuild();
  // See DBIndexTree::Build. To end it nobody may commit, and the function sees to that.
  DBError Run(
      Task& task, std::function<DBError()> const& keepCommitsOff = [] { return DBError(); });
  // Whether it would file each of its rows somewhere between two keys. It builds nothing after that.
  bool FilesAllWithin(HBAbstractKey const& first, HBAbstractKey const& last);

private:
  class Builder;
  HBFile* const mFile;
  HBSerialKey<5> const mTable;
  HBSerialKey<5> const mField;
  HBKey<15> const mPath;
  std::uint8_t const mKinds;
  Others const mOthers;
  std::unique_ptr<Builder> const mBuilder;
};

// Each page that had some of it needs room for the next flush. 809 when the disk has none: then it loses only its counts, and is no index
// without them. An edit that had to keep it would be finished by the next opening, which would be refused as long as the disk is so full.
DBError DropIndex(HBFile* file, HBSerialKey<5> const& table, HBSerialKey<5> const& field, std::uint8_t kinds);

}  // namespace Velmar
