#pragma once

#include <array>
#include <functional>

#include "DBCalcFormula.h"
#include "DBField.h"
#include "vaultine/values/DBValueContext.h"

namespace Velmar {

class DBIndexDispatchQueueGroup;
class DBTableAliasCatalog;

// What the schema asks of formulas, which stand on it. Their floor installs its one instance when the engine
// starts.
class DBFormulaContext {
public:
  static DBFormulaContext& Get() noexcept { return *sInstance; }
  static void Install(DBFormulaContext* context) noexcept { sInstance = context ? context : &sNone; }
  virtual ~DBFormulaContext() = default;

  virtual bool IsFieldName(DBTableAliasCatalog& /*names*/, unistring const& /*name*/) { return true; }
  virtual bool IsTableName(DBTableAliasCatalog& /*names*/, unistring const& /*name*/) { return true; }

  // Formulas below a key of a field's node. 10: there is none.
  virtual DBError Store(HBPosition& /*node*/, HBAbstractKey const& /*key*/, Text const& /*text*/,
                        HBSerialKey<5> const& /*context*/, DBTableAliasCatalog& /*names*/,
                        Locale const& /*locale*/, unsigned /*options*/) {
    return kErrorNotPossible;
  }
  virtual DBError GetText(HBPosition const& /*node*/, HBAbstractKey const& /*key*/, Text& /*text*/,
                          HBSerialKey<5>& /*context*/, DBTableAliasCatalog& /*names*/,
                          Locale const& /*locale*/) {
    return kErrorMissing;
  }
  virtual RefCountedObjPtr<DBCalcFormula> Load(DBFileUser const& /*fileUser*/, HBPosition const& /*node*/,
                                               HBAbstractKey const& /*key*/) {
    return nullptr;
  }
  virtual bool IsSame(DBCalcFormula const& /*a*/, DBCalcFormula const& /*b*/) { return false; }
  // What it has from its own occurrence it has from another one of the same table from here on. False when it reads related records there,
  // which would become its own.
  virtual bool SetContext(HBPosition const& /*node*/, HBAbstractKey const& /*key*/,
                          HBSerialKey<5> const& /*context*/) {
    return false;
  }
  // Repairs one that a damaged file has left; whether there was something to repair.
  virtual bool Recover(HBPosition const& /*node*/, HBAbstractKey const& /*key*/,
                       DBTableAliasCatalog& /*names*/, Locale const& /*locale*/, RecoverInfo& /*info*/) {
    return false;
  }
  // What the field uses goes below the position; see DBDepend.cpp.
  virtual void WriteDependencies(DBField& /*field*/, DBField::CalculationSelector /*selector*/,
                                 HBPosition& /*dependencies*/) {}

private:
  static DBFormulaContext sNone;
  static inline DBFormulaContext* sInstance = &sNone;
};

// Reads fields of records one after the other, whatever kind of fields they are: what was committed, as one
// user may see it.
class DBRecordReader {
public:
  static constexpr int kAttempts = 4;

  virtual ~DBRecordReader() = default;
  // From here on records of the table are as they are now, whatever others commit. Who reads nothing but these fields may say so. False in
  // the end: they weren't, and all begins anew with the next attempt, or is taken as it is after the last one.
  virtual void BeginMoment(std::vector<DBField const*> const& fields, int attempt) = 0;
  virtual bool EndMoment() = 0;
  // Those that others have changed since. No index has them any more as they were.
  virtual std::size_t CountChanged() const = 0;
  virtual void AddChanged(std::vector<std::uint64_t>& rows) const = 0;
  // All that there were, where even their list may have changed since. Null: it is that of the table, with those that have changed.
  virtual DBAbstractRidList* GetKeptRows() const = 0;
  // Or the index of a field of the table lacks what a host keeps back, and only the records tell that something is missing.
  virtual bool HasWholeIndex(DBField const& field) const = 0;
  virtual DBError Get(HBSerialKey<9> const& row, DBFieldSpec const& spec, DBField const& field,
                      DBData& value) = 0;
  // Of the errors so far, the first that says nothing about a record: its host, its source or the disk has failed.
  virtual DBError GetLoss() const = 0;
};

// And of records.
class DBRecordContext {
public:
  static DBRecordContext& Get() noexcept { return *sInstance; }
  static void Install(DBRecordContext* context) noexcept { sInstance = context ? context : &sNone; }
  virtual ~DBRecordContext() = default;
  // Does what is listed for the fields of a table. 8003: somebody works in the table; then it stays listed.
  virtual DBError ApplySchemaChanges(DBFileUser& /*fileUser*/, HBSerialKey<5> const& /*table*/,
                                     bool /*takesLock*/) {
    return 0;
  }
  // Those that follow from the definitions of these fields, among the global values of the file user.
  virtual void CalculateGlobals(DBFileUser& /*fileUser*/, HBSerialKey<5> const& /*table*/,
                                std::vector<HBSerialKey<5>> const& /*changed*/) {}
  // Tells of values that depend on the field and are not stored.
  virtual void NotifyUnstored(DBFileUser& /*fileUser*/, HBSerialKey<5> const& /*table*/,
                              HBSerialKey<9> const& /*row*/, DBFieldSpec const& /*field*/) {}
  // Null when the user may see all of them.
  virtual std::unique_ptr<DBRowFilter> MakeAccessFilter(DBFileUser& /*fileUser*/,
                                                        HBSerialKey<5> const& /*table*/) {
    return nullptr;
  }
  // Of the records as they lie in the file, or as the user's own transactions make them.
  virtual std::unique_ptr<DBRecordReader> MakeReader(DBFileUser& /*fileUser*/,
                                                     HBSerialKey<5> const& /*table*/, bool /*inFile*/) {
    return nullptr;
  }
  // The records of an occurrence that are related to that of a cursor, by way of another occurrence unless
  // that is KUnknown. Both are those of the file user. 103: nothing relates them.
  virtual DBError GetRelatedRows(DBCursor const& /*from*/, DBFileUser& /*fileUser*/,
                                 HBSerialKey<5> const& /*start*/, HBSerialKey<5> const& /*table*/,
                                 std::vector<HBSerialKey<9>>& /*rows*/) {
    return kErrorNotPossible;
  }
  // Has them read until no commit comes in between. In a busy file there is always one more, and at last they have to wait.
  virtual DBError ReadRelated(DBCursor const& /*from*/, DBFileUser& /*fileUser*/,
                              HBSerialKey<5> const& /*start*/, HBSerialKey<5> const& /*table*/,
                              std::function<DBError()> const& read) {
    return read();
  }
  // Those of its session that hold records of the file user.
  virtual void GiveUpTransactions(DBFileUser& /*fileUser*/) {}
  // Before this thread locks a table as a whole: it may itself keep changes out of that, while it reads for a formula that has asked the
  // application something.
  virtual void LetChange() {}
  // Whether a value list has all values of an occurrence's field, and which.
  virtual bool FindValueList(DBFileUser& /*fileUser*/, HBSerialKey<5> const& /*occurrence*/,
                             unistring& /*name*/) {
    return false;
  }
  virtual std::unique_ptr<DBRowFilter> MakePortalFilter(DBFileUser& /*fileUser*/,
                                                        HBSerialKey<5> const& /*table*/,
                                                        DBFilterCalc& /*filter*/) {
    return nullptr;
  }

private:
  static DBRecordContext sNone;
  static inline DBRecordContext* sInstance = &sNone;
};

// And of indexes.
class DBIndexContext {
public:
  static DBIndexContext& Get() noexcept { return *sInstance; }
  static void Install(DBIndexContext* context) noexcept { sInstance = context ? context : &sNone; }
  virtual ~DBIndexContext() = default;
  // Builds kinds of a field's index that are missing, and notes them in its definition. 303: somebody changes
  // the field.
  virtual DBError Build(DBField const& /*field*/, std::uint32_t /*options*/) { return kErrorNotPossible; }
  // Whether the field's index is there, but has the keys of an older release, under which nobody looks. Build makes it anew.
  virtual bool IsOutdated(DBField const& /*field*/) { return false; }
  // Drops the index and builds these kinds, or none, beside sessions that go on with their work. The field's
  // definition stays as it is.
  virtual DBError BuildAnew(DBField const& /*field*/, std::uint32_t /*options*/) { return kErrorNotPossible; }
  // The same on the threads of a group, which has the result.
  virtual DBError BuildAnew(DBField const& /*field*/, std::uint32_t /*options*/,
                            DBIndexDispatchQueueGroup& /*group*/) {
    return kErrorNotPossible;
  }
  // Makes the index what the field's definition asks for, of all its records or none. The caller has locked
  // the table.
  virtual DBError Rebuild(DBField const& /*field*/) { return 0; }
  // How many different keys each kind of the field's index has.
  virtual std::array<std::int64_t, 4> CountKeys(DBField const& /*field*/) { return {}; }

private:
  static DBIndexContext sNone;
  static inline DBIndexContext* sInstance = &sNone;
};

inline DBIndexContext DBIndexContext::sNone;
inline DBFormulaContext DBFormulaContext::sNone;
inline DBRecordContext DBRecordContext::sNone;

}  // namespace Velmar
