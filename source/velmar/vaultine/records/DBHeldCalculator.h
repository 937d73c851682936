#pragma once

#include <map>
#include <memory>
#include <utility>
#include <vector>

#include "DBRecordCursor.h"
#include "DBTableProxy.h"
#include "vaultine/values/DBRowValues.h"

namespace Velmar {

// Makes the calculations of records that a transaction holds, of one table. Several values lead to one calculation, so it waits
// until somebody asks for it, until another record is changed, or for the commit. Whoever asks, it is made of its own record's
// values, and sees all else as the cursor does that has changed them. Its formulas stay at hand for the next transaction.
class DBHeldCalculator final : public DBTableProxy::Prepared {
public:
  void Rest() noexcept {  // between two transactions: it keeps no set and no picture
    mCursor.reset();
    mResults.clear();
  }
  // After the writer has changed what a value is made of.
  void Note(DBRecordCursor const& writer, DBHeldRow& held, HBAbstractKey const& value, bool allRepetitions);
  // All that waits of it. While its file is closed that goes on waiting: there lies what else it is made of. So does what finds no room
  // (809) or was stopped (1), with all that is made of it.
  DBError Calculate(DBHeldRow& held);
  void Calculate(DBHeldRow& held, DBStaleValue const& stale);
  // While the formula of a value is solved. A function of the application may write what that reads: then it is solved once more, but not
  // whenever this happens, which would never end.
  class Solving {
  public:
    Solving(DBHeldCalculator& calculator, DBHeldRow const& held, HBAbstractKey const& value) noexcept
        : mCalculator(calculator),
          mHeld(held),
          mValue(value),
          mOuter(std::exchange(calculator.mSolving, this)) {}
    ~Solving() { mCalculator.mSolving = mOuter; }
    Solving(Solving const&) = delete;
    Solving& operator=(Solving const&) = delete;
    bool IsOnceMore() noexcept { return mIsOutdated && !std::exchange(mIsRepeated, true); }

  private:
    friend class DBHeldCalculator;
    DBHeldCalculator& mCalculator;
    DBHeldRow const& mHeld;
    HBKey<10> const mValue;
    Solving* const mOuter;
    bool mIsOutdated = false;
    bool mIsRepeated = false;
    std::vector<DBStaleValue>
        mTooEarly;  // what others have asked for meanwhile: it was made of the former value
  };
  // What it is made of has changed. False, and nothing done, when it isn't being solved.
  bool NoteOutdated(DBHeldRow const& held, HBAbstractKey const& value) noexcept {
    Solving* one = mSolving;
    while (one && !(&one->mHeld == &held && one->mValue == value)) one = one->mOuter;
    return one && (one->mIsOutdated = true);
  }
  // Both are read once for as long as the schema stays.
  std::uint64_t GetFieldsVersion(DBTableProxy& table);
  struct Identities {
    std::uint64_t table;
    std::uint64_t formulas;
    std::map<HBSerialKey<5>, std::uint64_t> fields;
  };
  std::shared_ptr<Identities const> GetIdentities(DBTableProxy& table);

private:
  void StandWith(DBRecordCursor const& writer);
  DBField const& FindField(HBSerialKey<5> const& key);
  void Solve(DBRecordCursor const& cursor, DBHeldRow& held, DBStaleValue const& stale);
  bool Follows(HBAbstractKey const& value, HBAbstractKey const& used);

  std::unique_ptr<DBRecordCursor> mCursor;
  std::vector<std::unique_ptr<DBField>> mFields;
  std::map<std::pair<HBSerialKey<5>, HBSerialKey<5>>, bool> mFollowing;  // as far as that was asked
  std::uint32_t mFieldsVersion = 0;
  std::pair<std::uint32_t, std::uint64_t> mVersion;  // of the schema, and of the fields then
  std::pair<std::uint32_t, std::shared_ptr<Identities const>> mIdentities;
  std::vector<std::unique_ptr<DBData>> mResults;  // of calculations that ask for each other
  std::size_t mDepth = 0;
  Solving* mSolving = nullptr;  // the innermost one
};

}  // namespace Velmar
