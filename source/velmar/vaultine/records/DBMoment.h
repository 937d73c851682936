#pragma once

#include <memory>
#include <vector>

#include "HBKey.h"
#include "support/Export.h"

namespace Velmar {

class DBFile;
class DBFormerRows;
class DBHostMoment;
class DBRecordCursor;
class DBTableReaders;

// Tables as they are at one moment, for who reads much of them through some cursors. Others commit meanwhile, and nobody waits.
//
//   for (int attempt = 0; attempt < DBMoment::kAttempts; ++attempt) {
//     moment.Begin(attempt);
//     ... read ...
//     if (moment.End()) return;
//   }
//
// In the end he takes what there is. Each file has a moment of its own, and records that formulas find elsewhere are as they are.
class VELMAR_EXPORT DBMoment {
public:
  static constexpr int kAttempts = 4;

  DBMoment() noexcept;
  ~DBMoment();
  DBMoment(DBMoment const&) = delete;
  DBMoment& operator=(DBMoment const&) = delete;

  // One that stays on its table as long as this lasts. When he reads nothing but values of a few fields, these are enough. With
  // `leavesOutChange` records that are just getting the results of another formula, some hundred at a time, are all as they were. Who keeps
  // what he has read until the next commit would keep that for good.
  void Add(DBRecordCursor& cursor, std::vector<HBKey<10>> fields = {}, bool leavesOutChange = false);
  void Begin(int attempt);
  bool End();  // false: it wasn't one

  // For who may be thrown out in between.
  class Guard {
  public:
    explicit Guard(DBMoment& moment) noexcept : mMoment(moment) {}
    ~Guard() { mMoment.Leave(); }
    Guard(Guard const&) = delete;
    Guard& operator=(Guard const&) = delete;

  private:
    DBMoment& mMoment;
  };

private:
  struct Table {
    DBRecordCursor* cursor;
    std::vector<HBKey<10>> fields;
    bool leavesOutChange;
    std::shared_ptr<DBFormerRows> rows;
    std::shared_ptr<DBTableReaders> readers{};  // he is one of them
    DBFile* file = nullptr;                     // while it lasts
  };
  using Tables = std::vector<Table>::iterator;
  static void BeginHere(Tables first, Tables last);
  void BeginAtHost(Tables first, Tables last, int attempt);
  void Leave() noexcept;

  std::vector<Table> mTables;
  std::vector<std::unique_ptr<DBHostMoment>> mHosts;
};

}  // namespace Velmar
