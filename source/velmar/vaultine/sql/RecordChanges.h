#pragma once

#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "HBPosition.h"
#include "vaultine/sql/SelectQuery.h"
#include "vaultine/sql/Statement.h"

namespace VQL {

class SQLCursors;

// Where a statement writes a value.
struct TargetField {
  TableInfo::Column* column;
  std::int16_t repetition = 1;
};

// A value for a container, as PUTAS and AS write it: its bytes become a stream of that type, or a file of that name. A text has
// none: it gives a container without streams, which leaves the field as it is. Without a type or name bytes of a statement become
// a file, and all else stays as it is.
class ContainerExpr final : public Expression {
public:
  ContainerExpr(Expression& value, QuadChar type, unistring fileName)
      : mValue(value), mType(type), mFileName(std::move(fileName)) {}
  DBDataType GetType() const override { return kDataContainer; }
  int Solve(Value& result) override;
  void ForEach(std::function<void(Expression&)> const& visit) override {
    visit(*this);
    mValue.ForEach(visit);
  }
  static DBError Build(Value& value, QuadChar type, unistring const& fileName);

private:
  Expression& mValue;
  QuadChar const mType;
  unistring const mFileName;
};

// Writes records. One that is refused is left out whole, and the others stay; only when none is left the statement fails, with the last
// error. So it does when a host, a source or a disk fails: those that it takes would be missing, and nobody know.
class RecordChange : public Statement {
public:
  void AddTarget(TargetField target) { mTargets.push_back(target); }
  std::vector<TargetField> const& GetTargets() const noexcept { return mTargets; }
  void PutGlobalsBack() override;

protected:
  RecordChange(DBFileUser& fileUser, Query::QueryType type) : Statement(fileUser, type) {
    GetEnv().writes = true;
  }
  void KeepGlobals(TableInfo const& table);  // before the first record
  // Those that the next record may change, as they are now: it may be left out.
  Globals ReadGlobals();
  void PutGlobals(Globals former);
  void BeginRecord(TableInfo& table);  // before it gets its first value, or is made
  DBError Put(TableInfo& table, TargetField const& target, Value const& value);
  void NoteFailure(DBError const& error);
  DBError Finish();  // the result, when all was tried
  DBError WhyNothingChanged(DBError const& error) const;

  std::vector<TargetField> mTargets;

private:
  DBError PutValue(TableInfo& table, TargetField const& target, Value const& value);
  void PutGlobalsBackWithoutHost(DBTableProxy& table);

  std::vector<DBFieldSpec> mWrittenGlobals;               // by each record; the others may be large
  std::optional<Velmar::HBTempPosition> mGlobalsOfGuest;  // with their results, as mGlobals
  DBError mRowError;
  DBData mData;
  std::uint32_t mSchemaVersion = 0;
  std::vector<HBSerialKey<5>> mFields;         // of the table
  std::vector<HBSerialKey<5>> mRoundedFields;  // those with a number of decimals
  std::vector<HBSerialKey<5>> mFreeFields;     // that the record has no value of the statement in yet
};

class InsertStatement final : public RecordChange {
public:
  explicit InsertStatement(DBFileUser& fileUser) : RecordChange(fileUser, Query::kInsertQuery) {}
  TableInfo& SetTable(std::unique_ptr<TableInfo> table) noexcept { return *(mTable = std::move(table)); }
  void AddRow(std::vector<Expression*> values);
  void SetSource(RowQuery& source) noexcept { mSource = &source; }

protected:
  DBError Run() override;

private:
  DBError RunQueries();
  DBError AddRecords();
  // `write` puts the values; a record that can't be made at all ends the statement.
  DBError AddRecord(auto&& write);

  std::unique_ptr<TableInfo> mTable;
  std::vector<std::vector<Expression*>> mRows;  // null: what a new record gets by itself
  RowQuery* mSource = nullptr;
};

// Finds its records first, with all new values, and holds them all before it writes the first one.
class UpdateStatement final : public RecordChange {
public:
  explicit UpdateStatement(DBFileUser& fileUser) : RecordChange(fileUser, Query::kUpdateQuery) {}

protected:
  DBError Run() override;

private:
  struct WrittenField {
    DBFieldSpec place;
    std::unique_ptr<DBField> field;
  };
  struct FormerRecord {
    HBSerialKey<9> row;
    std::string values;  // of mWritten, as records have them; there may be very many records
    std::vector<DBData> longValues;
    std::vector<bool> areChanged;  // by the transaction; it may not even know what others hold
    std::vector<bool> areLeft;     // to the host of the file, who enters them
  };
  bool Write(TableInfo& table, Value const* values);
  DBError Keep(TableInfo& table);
  void NoteCalculated(DBFieldCatalog const& catalog);
  void PutBack(TableInfo& table, FormerRecord const& former);

  std::vector<WrittenField> mWritten;
  std::vector<HBSerialKey<5>> mCalculated;  // from these
  std::vector<FormerRecord> mFormer;        // that the transaction had changed before
};

// All that it finds, or none.
class DeleteStatement final : public Statement {
public:
  explicit DeleteStatement(DBFileUser& fileUser) : Statement(fileUser, Query::kDeleteQuery) {}

protected:
  DBError Run() override;

private:
  DBError DeleteHeld(SelectQuery& query);
};

// The number of the record on which a cursor stands when the statement runs.
class CursorRow final : public Expression {
public:
  CursorRow(SQLCursors const& cursors, int id) noexcept : mCursors(cursors), mId(id) {}
  DBDataType GetType() const override { return kDataNumber; }
  int Solve(Value& result) override;

private:
  SQLCursors const& mCursors;
  int const mId;
};

}  // namespace VQL
