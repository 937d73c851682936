#pragma once

#include <optional>

#include "DBData.h"
#include "DBRowData.h"
#include "DBSession.h"
#include "DBTableProxy.h"
#include "support/StopWatch.h"
#include "vaultine/records/DBRowReader.h"

namespace Velmar {

// Reads one field of the records where a reader goes, with all its repetitions, or only one when it has that.
class DBFieldTester {
public:
  DBFieldTester(DBRecordCursor const& cursor, DBRowReader& reader, DBFieldSpec const& spec,
                DBField const& field, std::int16_t repetition = 0)
      : mCursor(cursor),
        mReader(reader),
        mColumn(reader.AddField(field)),
        mIsOne(repetition != 0 && repetition <= field.GetMaxRepetitions()),
        mSpec(spec.GetTableKey(), spec.GetFieldKey(), mIsOne ? repetition : std::int16_t{1}),
        mField(field),
        mRepeats(!mIsOne && field.GetMaxRepetitions() > 1),
        mIsMadeNow(field.GetFieldType() == DBField::kSummary || field.HasOptions(DBField::kUnstored)) {}

  // Whether a value of the record passes a test. Not when one can't be read.
  template <class Test>
  bool Any(Test&& test) {
    std::optional<Search> search;
    if (mIsMadeNow) search.emplace();
    bool const passes = AnyValue(test);
    if (mError == kErrorTooDeep && Search::sDepth > 1) Search::sIsTooDeep = true;
    mIsTooDeep = mError == kErrorTooDeep && Search::sIsTooDeep;
    return passes;
  }
  // The bytes of the only value, when they are at hand.
  bool GetBytes(std::string_view& bytes) {
    if (mRepeats || mSpec.GetRepetition() != 1 || !mReader.GetBytes(bytes, mColumn)) return false;
    mError = 0;
    return true;
  }
  DBError const& GetError() const noexcept { return mError; }  // of the last record
  // Why other records can't be read either: then nothing may be said of all of them.
  DBError GetLoss() const {
    if (mStop.HasStopped()) return kErrorCancelled;
    if (mError == 0 || mError == kErrorFileClosed || mIsTooDeep) return mError;
    DBTableProxy const& table = mCursor.GetTableProxy();
    // An application's function may mean anything by 1. But sums may be switched off, and who has stopped an external source gets no other
    // records.
    bool const isOfRecord = mError == kErrorCancelled && !table.IsForeignTable() &&
                            table.GetFileUser().GetSession().GetSummariesEnabled();
    return isOfRecord ? DBError() : Velmar::GetLoss(table, mError);
  }

private:
  // Formulas may search, too, by fields whose formulas search again. What is too deep then is so for each record anew, on every level.
  // But one record alone that leads back to itself hides no others.
  struct Search {
    Search() noexcept {
      if (sDepth++ == 0) sIsTooDeep = false;
    }
    ~Search() { --sDepth; }
    Search(Search const&) = delete;
    Search& operator=(Search const&) = delete;
    static inline constinit thread_local int sDepth = 0;
    static inline constinit thread_local bool sIsTooDeep = false;  // one within another
  };

  template <class Test>
  bool AnyValue(Test&& test) {
    DBFieldSpec spec(mSpec);
    auto const passes = [&] {
      mError = spec.GetRepetition() == 1 ? mReader.GetData(*mValue, mColumn)
                                         : mCursor.GetData(*mValue, spec, mField, 0);
      return mError == 0 && test(static_cast<DBData const&>(*mValue));
    };
    if (passes()) return true;
    if (!mRepeats || mError != 0) return false;
    DBFieldIterator repetitions(mCursor, spec, mField);
    for (DBError error; repetitions.GetNextRepetition(spec, error);) {
      if (passes()) return true;
      if (mError != 0) return false;
    }
    return false;
  }

  DBRecordCursor const& mCursor;
  DBRowReader& mReader;
  std::size_t const mColumn;
  bool const mIsOne;
  DBFieldSpec const mSpec;
  DBField const& mField;
  bool const mRepeats;
  bool const mIsMadeNow;  // its values are, by formulas
  bool mIsTooDeep = false;
  StopWatch const mStop;
  DBTempDataPtr mValue;
  DBError mError;
};

}  // namespace Velmar
