#pragma once

#include <memory>
#include <optional>
#include <set>
#include <vector>

#include "DBFinder.h"

namespace Velmar {

class DBAbstractRidList;
class DBFind;
class DBFindWatch;
class DBRequestSet;
class DBResultSet;

// The criteria of one request that belong to one occurrence of a table: all of them must hold.
class VELMAR_EXPORT DBFindSubRow {
public:
  DBFindSubRow(DBFind& find, HBSerialKey<5> const& table) noexcept : mFind(&find), mTable(table) {}
  HBSerialKey<5> const& GetFindTableKey() const noexcept { return mTable; }
  std::vector<DBFinder*> const& GetList() const noexcept { return mFinders; }
  bool IsEmpty() const noexcept { return mFinders.empty(); }
  bool IsClientOnly() const noexcept {
    return !mFinders.empty() && mFinders[0]->HasOptions(DBFinder::kClientOnly);
  }
  void Add(DBFinder* finder) { mFinders.push_back(finder); }
  void Clear() noexcept { mFinders.clear(); }
  void Optimize(DBFileUser const& fileUser);  // those first that an index answers
  // Nothing and no error for a table whose records the user may not see.
  DBError Find(DBAbstractRidList& result, DBAbstractRidList& base, Task& task, bool filterByAccess) const;

private:
  DBError FindInSource(DBAbstractRidList& found, DBAbstractRidList& base, Task& task) const;

  DBFind* mFind;
  HBSerialKey<5> mTable;
  std::vector<DBFinder*> mFinders;
};

// One request: what it finds is added to the found records, or taken away from them.
class VELMAR_EXPORT DBFindRow {
public:
  DBFindRow(DBFind& find, bool omits);
  DBFind& GetParentFind() const noexcept { return mFind; }
  bool IsOmit() const noexcept { return mOmits; }
  void SetOmit(bool omits) noexcept { mOmits = omits; }
  // Of the table itself, and those that only this machine can judge.
  DBFindSubRow const& GetMainSubRow() const noexcept { return mMain; }
  DBFindSubRow const& GetMainClientOnlySubRow() const noexcept { return mMainClientOnly; }
  std::vector<DBFindSubRow> const& GetRelatedSubRows() const noexcept { return mRelated; }
  DBFinder* LastFinder() const noexcept { return mLast; }
  // With a text pattern comes what an index can narrow down for it.
  void Add(DBField const& field, std::unique_ptr<DBFinder> finder);
  void OnlyAdd(std::unique_ptr<DBFinder> finder);
  bool IsEmpty() const noexcept { return mMain.IsEmpty() && mMainClientOnly.IsEmpty() && mRelated.empty(); }
  void Clear() noexcept;
  void Optimize();
  DBError Find(DBAbstractRidList& result, DBAbstractRidList& base, Task& task) const;

  static void EndPrefix(HBKey<220>& key) noexcept;  // makes it the end of all keys that begin with it

private:
  bool MakeIndexFinder(DBField const& field, DBFinder& finder);

  DBFind& mFind;
  bool mOmits;
  DBFindSubRow mMain;
  DBFindSubRow mMainClientOnly;
  std::vector<DBFindSubRow> mRelated;
  DBFinder* mLast = nullptr;
};

// Requests on one occurrence of a table. They work from the first to the last, so that a request may bring
// back what one before it has omitted. One thread at a time. As long as it finds, a task handler can't have it parse others (13) or clear
// it, and finds by it only while no definition has changed (else 13).
class VELMAR_EXPORT DBFind {
public:
  DBFind(DBFileUser& fileUser, HBSerialKey<5> const& table);
  ~DBFind();
  DBFind(DBFind const&) = delete;
  DBFind& operator=(DBFind const&) = delete;

  DBFileUser& GetFileUser() const noexcept { return mFileUser; }
  HBSerialKey<5> const& GetFindTableKey() const noexcept { return mTable; }
  bool GetIgnoreNonIndexable() const noexcept { return mIgnoresNonIndexable; }
  void SetIgnoreNonIndexable(bool ignores) noexcept { mIgnoresNonIndexable = ignores; }
  // Only the table's own criteria count, and nothing found is no error.
  bool GetIsLocalFind() const noexcept { return mIsLocal; }
  void SetIsLocalFind(bool isLocal) noexcept { mIsLocal = isLocal; }

  // After an error each find reads them again first, and answers with the error until that succeeds.
  DBError Parse(std::shared_ptr<DBRequestSet> const& requests);
  void Add(std::unique_ptr<DBFindRow> request) { mRequests.push_back(std::move(request)); }
  DBFinder* Save(std::unique_ptr<DBFinder> finder);  // finders belong to the find
  std::vector<std::unique_ptr<DBFindRow>> const& GetRequests() const noexcept { return mRequests; }
  bool IsEmpty() const noexcept { return mRequests.empty(); }
  bool OnlyComparesRecords() const;  // with each other, by a single criterion
  void Clear() noexcept;
  void Optimize();
  void NoteAnswerOfHost() noexcept { ++mAnswersOfHost; }  // to all that one request asks of one table
  // True once in each find, which has all records of an external table read again before it looks at them itself.
  bool IsFirstToRead(HBSerialKey<5> const& table) { return mReadTables.insert(table).second; }

  // What matches all the time is found, whatever others commit meanwhile. 1: cancelled; 400: there is no request; 401: no record was found.
  DBError Find(DBAbstractRidList& result);
  DBError Find(DBAbstractRidList& result, Task& task);
  DBError Find(DBAbstractRidList& result, DBAbstractRidList& base, Task& task);
  DBError Find(std::shared_ptr<DBResultSet> const& set);  // which has what was found then, and nothing else
  DBError Find(std::shared_ptr<DBResultSet> const& set, Task& task);
  DBError Constrain(DBAbstractRidList& foundSet, DBAbstractRidList& result);
  DBError Extend(DBAbstractRidList& foundSet, DBAbstractRidList& result);

private:
  struct Use;
  void DropRequests() noexcept;
  DBError ReadRequests(std::shared_ptr<DBRequestSet> const& requests);
  bool FollowSchema() const;
  std::uint32_t GetSchemaVersion() const;
  bool IsOutdated() const;
  DBError CheckTables() const;
  bool TakesOthers() const;
  DBError FindAll(DBAbstractRidList& found, DBAbstractRidList& base, Task& task) const;
  DBError FindOnce(DBAbstractRidList& found, DBAbstractRidList& base, Task& task) const;
  DBError LookAgain(DBAbstractRidList& found, DBAbstractRidList& base, DBFindWatch& watch, Task& task) const;

  DBFileUser& mFileUser;
  HBSerialKey<5> const mTable;
  bool mIgnoresNonIndexable = false;
  bool mIsLocal = false;
  int mUses = 0;  // by who reads the requests, or finds by them
  std::uint32_t mAnswersOfHost = 0;
  std::set<HBSerialKey<5>> mReadTables;
  std::shared_ptr<DBRequestSet> mParsed;  // null when the requests were made by hand
  std::vector<std::unique_ptr<DBFindRow>> mRequests;
  std::vector<std::unique_ptr<DBFinder>> mFinders;
  std::optional<std::uint32_t> mSchemaVersion;  // by which all of them were parsed
};

}  // namespace Velmar
