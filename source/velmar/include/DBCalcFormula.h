#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <vector>

#include "DBError.h"
#include "support/Digest.h"
#include "support/RefCounted.h"
#include "support/Streams.h"
#include "support/Text.h"

namespace Velmar {

class DBCalc;
class DBCalcScan;
class DBCursor;
class DBData;
class DBField;
class DBFileUser;
class DBProgram;
class DBTableAliasCatalog;
class FixPt;
class HBPosition;
class RecoverInfo;

// Where in a formula its text is wrong. Attached to the error of a failed parse.
class VELMAR_EXPORT DBScanError : public ExtendedError {
public:
  explicit DBScanError(int code = 0, std::uint32_t begin = 0, std::uint32_t end = 0) noexcept
      : ExtendedError(code), mBegin(begin), mEnd(end) {}
  ExtendedError* MakePtr() const override { return new DBScanError(*this); }
  static DBScanError const* Retrieve(Error const& error) noexcept;  // null when it carries none

  // Positions in the text, in UTF-16 units.
  std::uint32_t Begin() const noexcept { return mBegin; }
  std::uint32_t End() const noexcept { return mEnd; }
  std::uint32_t Length() const noexcept { return mEnd - mBegin; }

private:
  std::uint32_t mBegin;
  std::uint32_t mEnd;
};

// A stored formula, ready to be evaluated. One thread at a time.
class VELMAR_EXPORT DBCalcFormula : public RefCountedObj {
public:
  enum Options : unsigned {
    kQuoteUnknownNames = 1,  // a text that begins with a name nobody knows is stored as a text constant
    kQuoteNonFormulas = 2,
    kQuoteAll = 4,  // whatever does not parse
    kAnySummary = 8,
    kAllowSelf = 16,
  };

  static DBCalcFormula* Get(DBFileUser const& fileUser, HBPosition const& position,
                            HBAbstractKey const& key);  // null: none
  static DBCalcFormula* GetAlways(DBFileUser const& fileUser, HBPosition const& position,
                                  HBAbstractKey const& key);
  static DBCalcFormula* ConvertToFormula(DBFileUser const& fileUser, HBSerialKey<5> const& context,
                                         DBCalc const* tree);
  friend bool operator==(DBCalcFormula const& a, DBCalcFormula const& b) noexcept {
    return &a == &b || (a.mFileUser == b.mFileUser && a.mPolish == b.mPolish && a.mContext == b.mContext);
  }
  void UpdateCRC(CRCContext& context) const;

  // For the record of a cursor. `self` is the value of the field that is calculated or checked, if it is
  // known already.
  DBError Solve(DBData& result, DBCursor const* parent, DBCursor const* child, DBData const* self,
                DBFieldSpec const* fieldSpec, DBField const* field, std::uint16_t repetition = 0xFFFF);
  DBError Solve(DBData& result, DBCursor const& cursor, DBFieldSpec const& fieldSpec, DBField const& field,
                DBCursor const* child = nullptr) {
    return Solve(result, &cursor, child, nullptr, &fieldSpec, &field);
  }

  bool HasCalculation() const noexcept { return !mPolish.empty() && mPolish[0] != 0; }
  bool IsTextConstant() const noexcept { return !mPolish.empty() && mPolish[0] == 19; }
  bool IsNumericConstant(FixPt& number);
  bool IsOnlyComment() const noexcept {
    return mPolish.size() == 1 && (mPolish[0] == 0 || mPolish[0] == 13 || mPolish[0] == 14);
  }
  std::string const& GetPolish() const noexcept { return mPolish; }
  HBSerialKey<5> const& GetCalcTableAliasKey() const noexcept { return mContext; }
  void SetCalcTableAliasKey(HBSerialKey<5> const& key) noexcept { mContext = key; }

  void SetAutoExtend(bool on) noexcept {
    mAutoExtend = on;
  }  // fields with one value give it to every repetition
  void SetAlwaysEvaluate(bool on) noexcept { mAlwaysEvaluate = on; }
  void SetRepNumber(std::int16_t repetition) noexcept { mRepetition = repetition; }
  std::int16_t GetRepNumber() const noexcept { return mRepetition; }
  void SetHasMoreReps(bool on) noexcept { mHasMoreReps = on; }
  // After solving: whether a field that was read has more.
  bool GetHasMoreReps() const noexcept { return mHasMoreReps; }

  // The stored form; see DBCalcFormula.cpp.
  static DBError Set(HBPosition& position, HBAbstractKey const& key, Text const& text,
                     HBSerialKey<5> const& context, DBTableAliasCatalog* names, Locale const& locale,
                     unsigned options);
  static void Set(HBPosition& position, HBAbstractKey const& key, DBFieldSpec const& field,
                  HBSerialKey<5> const& context);
  static DBError Get(HBPosition const& position, HBAbstractKey const& key, Text& text,
                     HBSerialKey<5>& context, DBTableAliasCatalog* names, Locale const& locale);
  static DBError Get(HBPosition const& position, HBAbstractKey const& key, Text& text,
                     HBSerialKey<5>& context, DBCalcScan& scanner);
  static DBError IsValid(Text& text, HBSerialKey<5> const& context, DBTableAliasCatalog* names,
                         Locale const& locale, unsigned options);
  static void DeleteTextualPortion(HBPosition const& position, HBAbstractKey const& key);
  static bool UsesField(HBPosition const& position, HBAbstractKey const& key,
                        std::vector<HBSerialKey<5>> const& tables, HBSerialKey<5> const& field);
  static std::unique_ptr<DBCalc> LoadCalc(HBPosition const& position, HBAbstractKey const& key,
                                          HBSerialKey<5>& context);  // null: none
  // Repairs one that a damaged file has left; whether there was something to repair. Without names it takes those of the
  // file user.
  static bool Recover(DBFileUser const& fileUser, HBPosition const& position, HBAbstractKey const& key,
                      RecoverInfo& info);
  static bool Recover(HBPosition const& position, HBAbstractKey const& key, DBTableAliasCatalog& names,
                      Locale const& locale, RecoverInfo& info);
  static bool RecoverTokens(HBPosition const& position, HBAbstractKey const& key,
                            RecoverInfo& info);  // alone
  static bool CalcMustBeUnstored(DBField const& field, HBSerialKey<5> const& context, Text const& text,
                                 Locale const& locale, DBError& error);

private:
  DBCalcFormula(DBFileUser const& fileUser, std::string polish, HBSerialKey<5> const& context)
      : mFileUser(&fileUser), mPolish(std::move(polish)), mContext(context) {}

  DBFileUser const* mFileUser;
  std::string mPolish;  // what is evaluated; see DBPolish.cpp
  HBSerialKey<5> mContext;
  bool mAutoExtend = false;
  bool mAlwaysEvaluate = true;
  bool mHasMoreReps = false;
  std::int16_t mRepetition = 1;
  std::shared_ptr<DBProgram> mProgram;  // made when it is first evaluated
};

}  // namespace Velmar
