#pragma once

#include <memory>

#include "DBError.h"
#include "DBFieldSpec.h"

namespace Velmar {

class DBCursor;
class DBField;
class DBRecordValues;
class HBPosition;

// Walks the stored values of one row, in the order of their fields and repetitions. Good until its cursor
// moves.
class VELMAR_EXPORT DBRowDataIterator {
public:
  DBError Reset(DBCursor const& cursor,
                bool globalRow);  // to the front of the row, or of the table's global values
  bool IsGlobalRow() const noexcept { return mIsGlobal; }
  bool Get(HBSerialKey<5> const& field);  // whether any of its repetitions has a value
  bool Get(DBFieldSpec const& field);     // whether this one has
  bool GetNext(DBFieldSpec& field);
  bool GetPrev(DBFieldSpec& field);
  void GetBegin() noexcept;
  void GetEnd() noexcept;

private:
  bool Take(bool found, DBFieldSpec& field) const;
  HBSerialKey<5> mTable = KUnknown;
  std::shared_ptr<DBRecordValues const> mValues;
  HBKey<15> mKey{KBegin};
  bool mIsGlobal = false;
};

// Walks the repetitions of one field: of a stored one those that have a value, of others all that there can
// be. Good until its cursor moves.
class VELMAR_EXPORT DBFieldIterator {
public:
  DBFieldIterator() = default;
  DBFieldIterator(DBCursor const& cursor, DBFieldSpec const& spec, DBField const& field) {
    Reset(cursor, spec, field);
  }
  void Reset(DBCursor const& cursor, DBFieldSpec const& spec, DBField const& field);
  // Of values below a position, under keys with their table or without.
  void Reset(HBPosition& position, DBFieldSpec const& spec, std::int16_t maxRepetitions, bool isStored,
             bool withTables);

  // Whether this one has a value. 101: there is no record, 200: its user may not see it.
  bool GetRepetition(DBFieldSpec const& spec, DBError& error);
  bool GetNextRepetition(DBFieldSpec& spec, DBError& error) { return Step(spec, error, true); }
  bool GetPrevRepetition(DBFieldSpec& spec, DBError& error) { return Step(spec, error, false); }

private:
  HBKey<15> KeyOf(DBFieldSpec const& spec) const;
  DBError FindValues();
  bool Step(DBFieldSpec& spec, DBError& error, bool forward);

  DBCursor const* mCursor = nullptr;
  std::shared_ptr<DBCursor> mRelated;  // on the record that has the field, when that is another one
  HBSerialKey<5> mTable = KUnknown;
  std::shared_ptr<DBRecordValues const> mValues;
  std::int32_t mMaxRepetitions = 1;
  bool mWithTables = false;
  bool mIsStored = false;
  bool mIsGlobal = false;
  bool mIsRelated = false;
};

}  // namespace Velmar
