#pragma once

#include "DBData.h"
#include "DBRecordCursor.h"
#include "DBRowData.h"

namespace Velmar {

// Reads one field of many records, with all its repetitions, or only one when it has that.
class DBFieldTester {
public:
  DBFieldTester(DBFieldSpec const& spec, DBField const& field, std::int16_t repetition = 0)
      : mIsOne(repetition != 0 && repetition <= field.GetMaxRepetitions()),
        mSpec(spec.GetTableKey(), spec.GetFieldKey(), mIsOne ? repetition : std::int16_t{1}),
        mField(field),
        mRepeats(!mIsOne && field.GetMaxRepetitions() > 1) {}

  // Whether a value of the cursor's record passes a test. Not when one can't be read.
  template <class Test>
  bool Any(DBRecordCursor const& cursor, Test&& test) {
    DBFieldSpec spec(mSpec);
    auto const passes = [&] {
      mError = cursor.GetData(*mValue, spec, mField, 0);
      return mError == 0 && test(static_cast<DBData const&>(*mValue));
    };
    if (passes()) return true;
    if (!mRepeats || mError != 0) return false;
    DBFieldIterator repetitions(cursor, spec, mField);
    for (DBError error; repetitions.GetNextRepetition(spec, error);) {
      if (passes()) return true;
      if (mError != 0) return false;
    }
    return false;
  }
  DBError const& GetError() const noexcept { return mError; }  // of the last record

private:
  bool const mIsOne;
  DBFieldSpec const mSpec;
  DBField const& mField;
  bool const mRepeats;
  DBTempDataPtr mValue;
  DBError mError;
};

}  // namespace Velmar
