#pragma once

#include <utility>
#include <vector>

#include "DBCursor.h"
#include "DBField.h"
#include "DBRecordSet.h"

namespace Velmar {

class DBDependents;
class DBRelatedSet;
class DBTempDependents;
class DBUniqueValues;
class DBRowValues;
class DBTransaction;
struct DBHeldRow;

// A place on a record. A new cursor on a table, or on an occurrence of it, stands before the first one: GetNext takes it there.
// Changes go into a transaction: until that commits, others read the record as it was, and can't change it.
//
// A record is read whole, as one commit left it. It stays like that until the cursor moves, its session has
// heard of changes, or a field is asked for a second time.
//
// A new value that is made of the record's own ones, as one piece less in stock, is made of what it has once it is held (HoldRow): what was
// read before may be outdated, and the change of somebody else would be lost.
//
// With the access flag DBRelatedSet::kAcceptsDeferred it does not wait for a record that is still at its host either, nor for related ones
// that take long to find: the error is 7100, and OnDataChange tells when they are there. Until then the cursor must stay.
//
// Errors: 100 the file is closed, 101 no such record, 102 no such field, 106 no such table, 200 to 202 no
// access, 301 somebody else changes the record, 303 somebody is changing the fields of its table, which takes him a moment, 500 to 511
// the value is not what the field asks for.
class VELMAR_EXPORT DBRecordCursor : public DBCursor {
public:
  DBRecordCursor();  // see Disassociate
  // On all records, in the order that somebody has given them (see DBRecordSet). SetTraversalMode(true): as they were made.
  DBRecordCursor(DBFileUser& fileUser, HBSerialKey<5> const& table, HBSerialKey<9> const& row = KBegin);
  explicit DBRecordCursor(std::shared_ptr<DBRecordSet> const& set, HBSerialKey<9> const& row = KBegin);
  DBRecordCursor(DBRecordCursor const& other);
  ~DBRecordCursor() override;
  DBRecordCursor& operator=(DBRecordCursor const& other);

  // To the record of the same number in another set, with none of the access flags.
  void SetRecordSet(std::shared_ptr<DBRecordSet> const& set);
  void SetRelatedSet(std::shared_ptr<DBRelatedSet> const& set);
  std::shared_ptr<DBRecordSet> GetRecordSet() const { return std::static_pointer_cast<DBRecordSet>(mRowSet); }

  std::unique_ptr<DBCursor> MakeCursor() const override { return std::make_unique<DBRecordCursor>(*this); }
  std::unique_ptr<DBCursor> MakeLastingCursor() const override;
  bool SetTableAlias(DBFileUser& fileUser, HBSerialKey<5> const& table) const override;
  bool IsSameTableAlias(HBSerialKey<5> const& table) const override;
  bool RowExists() const override;
  DBError GetValues(std::shared_ptr<DBRecordValues const>& values) const override;
  DBError GetRelated(HBSerialKey<5> const& table, std::unique_ptr<DBCursor>& related) const override;
  DBError FindLookupRow(HBSerialKey<5> const& table, std::int16_t repetition, LookupType type,
                        HBSerialKey<9>& row) const override;
  bool IsEmpty() const override;
  std::uint64_t GetModCount() const override;
  bool IsOutdated() const;  // records have been changed since it has read its own
  bool IsReadable() const override;
  bool IsWriteable() const override;
  bool IsDeleteable() const override;

  DBError GetData(DBData& value, DBFieldSpec const& spec, DBField const& field,
                  unsigned parts = DBData::kAllParts, std::uint16_t options = 0xFFFF) const override;
  bool GetWholeNumber(std::int64_t& number, DBFieldSpec const& spec, DBField const& field,
                      DBData& room) const override;
  // Checks the value, stores it and brings up to date what depends on it.
  DBError PutData(DBTransaction& transaction, DBData& value, DBFieldSpec const& spec, DBField const& field,
                  InteractiveErrorHandler* handler = nullptr, bool validate = true) override;

  // The new record takes the cursor there.
  DBError Create(DBTransaction& transaction, DBCursor const* source = nullptr, bool atEnd = false) override;
  // Ids for records that CreateWithKey makes: so many in a row. Those that are not used are lost with the
  // transaction, and with its commit. 301: the id is none of them, or has its record already.
  DBError CreateKeys(DBTransaction& transaction, HBSerialKey<9>& first, std::uint32_t count);
  DBError CreateWithKey(DBTransaction& transaction, HBSerialKey<9> const& row,
                        DBCursor const* source = nullptr, bool atEnd = false);
  // All that are asked for, or none.
  DBError Delete(DBTransaction& transaction, std::int64_t count = 1,
                 InteractiveErrorHandler* handler = nullptr) override;
  DBError DeleteAll(DBTransaction& transaction, InteractiveErrorHandler* handler = nullptr) override;
  DBError OpenRow(DBTransaction& transaction) override;
  // From then on nobody else changes the record. It is read when somebody asks for its values, or at once. 200: its user may
  // not do with it what it is held for.
  enum HoldPurpose : std::uint8_t { kToChange, kToChangeAtOnce, kToDelete };
  DBError HoldRow(DBTransaction& transaction, HoldPurpose purpose = kToChange);

  // For who changes many fields of each record, as an import does. From now on nothing follows a change by itself: what depends
  // on the fields below a position is brought up to date at once, for the record where the cursor stands, when that is asked
  // for. With `entersChanges` so is what is entered with each change, which the commit then leaves alone. Whether there is
  // anything to do. Where nobody has asked for it, the commit calculates what follows, and enters nothing.
  bool DeferDependencies(DBTransaction& transaction, HBPosition& fields, bool entersChanges) const;
  void DoDeferredDependencies(DBTransaction& transaction) const;
  void ResetDependencies() const;  // what depends on a field follows it again

private:
  friend class DBDependents;
  friend class DBTransaction;
  friend class DBCursorValues;
  friend class DBCascader;
  friend class DBHeldCalculator;
  class Linker;
  // What a field is, decided once: most can be read and written without further questions.
  struct FieldPlan {
    DBField const* field;
    HBSerialKey<5> key;
    DBDataType type;
    bool isPlain;     // to be written
    bool isReadable;  // stored in the record, and its user may see it
    std::int8_t hasFollowers = -1;
  };

  void SetRowSet(std::shared_ptr<DBRowSet> const& set) override;
  void CopyPlace(DBRecordCursor const& other);
  void ResetState() const noexcept override;
  void FollowRights() const noexcept;
  bool MayDoAll() const;
  bool HasAccess(bool toWrite) const;
  DBError GetAccessError(int code, DBField const& field) const;
  DBError GetReadAccess() const;
  DBError GetCreateAccess(DBCursor const* source = nullptr) const;
  DBError GetHeldAccess(DBHeldRow const& held) const;
  DBError MakeRow(DBTransaction& transaction, HBSerialKey<9> const& row, std::uint32_t hostLogin,
                  DBCursor const* source, bool atEnd);

  DBError SetupRow() const;
  DBError BringRows() const;
  bool ReadStored() const;
  DBRowValues const& GetStored() const;
  bool IsStoredAtHand(DBFieldSpec const& spec, DBField const& field) const;
  bool ReadLocked();
  bool BeginsAnew(DBFieldSpec const& field) const;
  HBKey<30> GetKeyPath() const;
  std::int16_t GetLastRepetition(HBSerialKey<5> const& field) const;
  DBError LoadValue(DBData& value, HBAbstractKey const& key, DBDataType type, unsigned parts) const;
  DBError LoadGlobalValue(DBData& value, HBAbstractKey const& key, DBDataType type, unsigned parts) const;
  DBError GetRelatedData(DBData& value, DBFieldSpec const& spec, DBField const& field, unsigned parts,
                         std::uint16_t options) const;
  DBError GetCalculatedData(DBData& value, DBFieldSpec const& spec, DBField const& field) const;

  DBError ReserveRows(DBTransaction& transaction, HBSerialKey<9>& first, std::uint32_t count);
  void CopyValues(DBRecordCursor const& source);
  DBError HoldAgain(DBHeldRow& held, HoldPurpose purpose);
  DBError LockRow(DBTransaction& transaction, HoldPurpose purpose);
  HBKey<10> CountStoredChanges() const;
  DBError CheckExternalRow(HoldPurpose purpose);
  DBError DeleteRows(DBTransaction& transaction, std::vector<std::uint64_t> const& rows,
                     InteractiveErrorHandler* handler);
  bool HasCascades() const;
  DBError PutIntoNewRecord(DBTransaction& transaction, DBData& value, DBFieldSpec const& spec,
                           DBField const& field, InteractiveErrorHandler* handler, bool validate);
  DBError PutRelatedData(DBTransaction& transaction, DBData& value, DBFieldSpec const& spec,
                         DBField const& field, InteractiveErrorHandler* handler, bool validate);
  DBError PutPlainData(DBTransaction& transaction, DBData& value, DBFieldSpec const& spec, FieldPlan& plan);
  DBError PutCheckedData(DBTransaction& transaction, DBData& value, DBFieldSpec const& spec,
                         DBField const& field, InteractiveErrorHandler* handler, bool validate);
  DBError CheckPlace(DBFieldSpec const& spec, DBField const& field) const;
  DBError PutIntoHeldRecord(DBTransaction& transaction, DBData& value, DBFieldSpec const& spec,
                            DBDataType type);
  DBError PutIntoTable(DBData& value, DBFieldSpec const& spec, DBDataType type);
  DBError FollowValue(DBTransaction& transaction, DBFieldSpec const& spec, bool isGlobal);
  void TakeStored(DBRecordCursor const& reader);
  void StandOn(DBHeldRow& held);
  DBError StoreValue(DBHeldRow& held, DBData& value, HBAbstractKey const& key, DBDataType type) const;
  DBDependents& GetDependencies() const;

  DBError ValidateData(DBTransaction& transaction, DBData& value, DBField const& field,
                       DBFieldSpec const& spec, InteractiveErrorHandler* handler, bool validate);
  DBError ValidateFieldOptions(DBData const& value, DBField const& field, DBFieldSpec const& spec,
                               InteractiveErrorHandler* handler, bool validate);
  DBError ValidateByValueList(DBData const& value, DBField const& field);
  DBError ValidateByCalc(DBField const& field, DBFieldSpec const& spec);
  // Stops at the first error, unless all are to be found.
  DBError ValidateRow(std::vector<DBFieldSpec> const& changed, bool isNew,
                      std::vector<HBSerialKey<5>> const& fields, DBUniqueValues& uniqueValues,
                      std::vector<std::pair<DBFieldSpec, DBError>>* found);

  mutable HBSerialKey<5> mOwnAlias = KUnknown;     // an occurrence that proved to be of its table
  mutable HBSerialKey<5> mFormerAlias = KUnknown;  // another one, in which it stood before
  mutable std::uint32_t mAliasVersion = 0;

  // The record as it was when it was last looked at: what lies in the file, and what a transaction gives it.
  struct StoredRow;
  mutable std::unique_ptr<StoredRow> mStored;
  mutable DBHeldRow* mWorking = nullptr;
  mutable HBPosition mRows;  // where the table has its records
  mutable bool mIsSetUp = false;
  mutable bool mIsRead = false;  // what lies in the file
  mutable std::uint32_t mTableStamp = 0;
  mutable std::uint32_t mFileStamp = 0;
  mutable std::uint32_t mRightsVersion = 0;      // DBFileUser::GetAccessVersion when its access was asked for
  mutable std::vector<std::uint64_t> mAskedFor;  // fields since then, a bit for each number

  FieldPlan& GetPlan(DBField const& field) const;
  mutable std::vector<FieldPlan> mPlans;
  mutable std::size_t mLastPlan = 0;
  mutable std::uint32_t mPlansVersion = 0;
  mutable std::uint32_t mHeldBy = 0;  // the transaction that holds its record
  mutable std::unique_ptr<DBDependents> mDependencies;
  mutable std::unique_ptr<DBTempDependents> mDeferred;
  mutable std::uint64_t mCascadesVersion = 0;
  mutable bool mHasCascades = false;
  mutable HBSerialKey<5> mLostEntry = KUnknown;  // of a container, while its record is read again
  mutable std::string mTree;  // of the value that is being written, when it takes several nodes
};

}  // namespace Velmar
