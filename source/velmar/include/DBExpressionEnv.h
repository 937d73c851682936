#pragma once

#include <cstdint>
#include <memory>
#include <vector>

#include "DBData.h"

namespace Velmar {

class DBCursor;
class DBField;

// What an evaluation is about: the file, the table that names without a table belong to, and the record.
class VELMAR_EXPORT DBExpressionEnv {
public:
  explicit DBExpressionEnv(DBFileUser const* fileUser = nullptr,
                           HBSerialKey<5> const& table = KUnknown) noexcept
      : mFileUser(fileUser), mTable(table) {}
  // The value that Self stands for stays with its own environment.
  DBExpressionEnv(DBExpressionEnv const& other) noexcept
      : mFileUser(other.mFileUser),
        mTable(other.mTable),
        mCursor(other.mCursor),
        mOtherCursor(other.mOtherCursor),
        mRepetition(other.mRepetition),
        mAutoExtend(other.mAutoExtend) {}
  DBExpressionEnv& operator=(DBExpressionEnv const&) = delete;

  DBFileUser const* GetFileUser() const noexcept { return mFileUser; }
  HBSerialKey<5> const& GetTableContext() const noexcept { return mTable; }
  void SetTableContext(HBSerialKey<5> const& table) noexcept { mTable = table; }
  // The second one, such as a related record, is read where a field belongs to its side of the relationships.
  DBCursor const* GetCursor() const noexcept { return mCursor; }
  DBCursor const* GetOtherCursor() const noexcept { return mOtherCursor; }
  DBCursor const* GetCursor(HBSerialKey<5> const& table) const;
  void SetCursors(DBCursor const* cursor, DBCursor const* other) noexcept {
    mCursor = cursor;
    mOtherCursor = other;
  }
  std::int16_t GetRepetition() const noexcept { return mRepetition; }
  void SetRepetition(std::int16_t repetition) noexcept { mRepetition = repetition; }
  bool GetAutoExtend() const noexcept { return mAutoExtend; }
  void SetAutoExtend(bool on) noexcept { mAutoExtend = on; }

  // Self: a value, or the field whose value is read when it is asked for. None of them is copied.
  void SetSelf(DBData const* value, DBFieldSpec const* spec, DBField const* field) noexcept;
  DBData const* GetSelfData(DBError& error) const;
  DBFieldSpec const* GetSelfSpec() const noexcept { return mSelfSpec; }

  int Evaluate(Text const& formula, DBData& result) const;  // as the function Evaluate does

private:
  DBFileUser const* mFileUser;
  HBSerialKey<5> mTable;
  DBCursor const* mCursor = nullptr;
  DBCursor const* mOtherCursor = nullptr;
  std::int16_t mRepetition = 1;
  bool mAutoExtend = false;
  DBData const* mSelfValue = nullptr;
  DBFieldSpec const* mSelfSpec = nullptr;
  DBField const* mSelfField = nullptr;
  mutable std::unique_ptr<DBData> mSelfRead;
};

// The arguments of a function that an application adds.
class VELMAR_EXPORT DBDataVect {
public:
  DBData const& At(unsigned index) const { return mValues.at(index); }
  Text const& AtAsText(unsigned index) const { return At(index).GetAsText(); }
  FixPt const& AtAsNumber(unsigned index) const { return At(index).GetAsNumber(); }
  DateTime const& AtAsDate(unsigned index) const { return At(index).GetAsDate(); }
  DateTime const& AtAsTime(unsigned index) const { return At(index).GetAsTime(); }
  DateTime const& AtAsTimeStamp(unsigned index) const { return At(index).GetAsTimeStamp(); }
  bool AtAsBoolean(unsigned index) const { return At(index).GetAsBoolean(); }
  DBBinaryData& AtAsBinaryData(unsigned index) const { return At(index).GetBinaryData(); }
  void PushBack(DBData const& value) { mValues.push_back(value); }
  void Clear() { mValues.clear(); }
  unsigned Size() const noexcept { return static_cast<unsigned>(mValues.size()); }

private:
  std::vector<DBData> mValues;
};

// The rows that a statement gives.
class VELMAR_EXPORT DBRowVect {
public:
  DBDataVect const& At(std::size_t index) const { return mRows.at(index); }
  DBDataVect& Add() { return mRows.emplace_back(); }
  void Clear() { mRows.clear(); }
  std::size_t Size() const noexcept { return mRows.size(); }

private:
  std::vector<DBDataVect> mRows;
};

}  // namespace Velmar
