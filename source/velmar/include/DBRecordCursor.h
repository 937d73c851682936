#pragma once

#include <map>

#include "DBCursor.h"
#include "DBField.h"
#include "DBRecordSet.h"

namespace Velmar {

class DBDependencyList;
class DBRowValues;
class DBTransaction;

// A place on a record. Changes go into a transaction: others see them when it commits, and until then the
// record is theirs to read, but not to change.
//
// Errors: 100 the file is closed, 101 no such record, 102 no such field, 106 no such table, 200 to 202 no
// access, 301 somebody else changes the record, 500 to 511 the value is not what the field asks for.
class VELMAR_EXPORT DBRecordCursor : public DBCursor {
public:
  DBRecordCursor(DBFileUser& fileUser, HBSerialKey<5> const& table, HBSerialKey<9> const& row = KBegin);
  explicit DBRecordCursor(std::shared_ptr<DBRecordSet> const& set, HBSerialKey<9> const& row = KBegin);
  DBRecordCursor(DBRecordCursor const& other);
  ~DBRecordCursor() override;
  DBRecordCursor& operator=(DBRecordCursor const&) = delete;

  std::unique_ptr<DBCursor> MakeCursor() const override { return std::make_unique<DBRecordCursor>(*this); }
  bool SetTableAlias(DBFileUser& fileUser, HBSerialKey<5> const& table) const override;
  bool RowExists() const override;
  bool IsEmpty() const override;
  std::uint64_t GetModCount() const override;
  bool IsReadable() const override;
  bool IsWriteable() const override;
  bool IsDeleteable() const override;

  DBError GetData(DBData& value, DBFieldSpec const& spec, DBField const& field,
                  unsigned parts = DBData::kAllParts, std::uint16_t options = 0xFFFF) const override;
  // Checks the value, stores it and brings up to date what depends on it.
  DBError PutData(DBTransaction& transaction, DBData& value, DBFieldSpec const& spec, DBField const& field,
                  InteractiveErrorHandler* handler = nullptr, bool validate = true) override;

  // The new record takes the cursor there.
  DBError Create(DBTransaction& transaction, DBCursor const* source = nullptr, bool atEnd = false) override;
  // Ids for records that CreateWithKey makes: so many in a row. Those that are not used are lost with the
  // transaction.
  DBError CreateKeys(DBTransaction& transaction, HBSerialKey<9>& first, std::uint32_t count);
  DBError CreateWithKey(DBTransaction& transaction, HBSerialKey<9> const& row,
                        DBCursor const* source = nullptr, bool atEnd = false);
  // All that are asked for, or none.
  DBError Delete(DBTransaction& transaction, std::int64_t count = 1,
                 InteractiveErrorHandler* handler = nullptr) override;
  DBError DeleteAll(DBTransaction& transaction, InteractiveErrorHandler* handler = nullptr) override;
  DBError OpenRow(DBTransaction& transaction) override;

private:
  friend class DBDependencyList;
  friend class DBTransaction;
  friend class DBCursorValues;

  void ResetState() const noexcept override;
  bool MayDoAll() const;
  bool HasAccess(bool toWrite) const;
  DBError SetupRow() const;
  DBError LoadValue(DBData& value, HBAbstractKey const& key, DBDataType type, unsigned parts) const;
  DBError LoadValueOfRow(DBData& value, HBAbstractKey const& key, DBDataType type, unsigned parts) const;
  void LoadStored() const;
  void AppendStored(HBAbstractKey const& key, HBPosition::NodeState state, std::string_view bytes) const;
  bool ReadStored() const;
  HBPosition& StoredPosition() const;
  DBError StoreValue(DBRowValues& values, DBData& value, DBFieldSpec const& spec, DBDataType type) const;
  void Calculate() const;  // what still waits of the record
  bool HasValue(HBAbstractKey const& key) const;
  void CopyValues(DBRecordCursor const& source);
  HBKey<30> GetKeyPath() const;
  DBError GetAccessError(int code, DBField const& field) const;
  bool IsSameTable(DBFieldSpec const& spec) const;
  DBError GetReadAccess() const;
  DBError GetCalculatedData(DBData& value, DBFieldSpec const& spec, DBField const& field) const;
  DBError GetCreateAccess() const;
  DBError ReserveRows(DBTransaction& transaction, HBSerialKey<9>& first, std::uint32_t count);
  DBError LockRows(DBTransaction& transaction, HBSerialKey<9> const& first, std::uint32_t count);
  DBError HoldRow(DBTransaction& transaction);
  DBError DeleteRow(DBTransaction& transaction);
  DBDependencyList& GetDependencies() const;

  DBError ValidateData(DBTransaction& transaction, DBData& value, DBField const& field,
                       DBFieldSpec const& spec, InteractiveErrorHandler* handler, bool validate);
  DBError ValidateFieldOptions(DBData const& value, DBField const& field, DBFieldSpec const& spec,
                               InteractiveErrorHandler* handler, bool validate);
  DBError ValidateByCalc(DBField const& field, DBFieldSpec const& spec);
  DBError ValidateRow(std::vector<DBFieldSpec> const& changed, bool isNew,
                      std::vector<HBSerialKey<5>> const& fields, InteractiveErrorHandler* handler);

  mutable HBSerialKey<5> mOwnAlias = KUnknown;  // an occurrence that proved to be of its table
  // The record as it was when it was last looked at.
  mutable bool mIsSetUp = false;
  mutable std::uint32_t mTableStamp = 0;
  mutable std::uint32_t mFileStamp = 0;
  mutable DBRowValues* mWorking = nullptr;  // what a transaction gives it
  mutable HBPosition mRows;
  mutable HBPosition mStoredPosition;  // where it lies in the file, once that is asked for
  mutable bool mHasPosition = false;
  mutable std::unique_ptr<DBRowValues> mStored;  // its values there, once more than one is read
  mutable std::uint32_t mReads = 0;
  mutable bool mReadsAll = false;  // as it did with the record before
  // Fields that can be written without further questions, as most can, and what follows from them.
  struct FieldPlan {
    DBField const* field;
    HBSerialKey<5> key;
    DBDataType type;
    bool isPlain;     // to be written
    bool isReadable;  // stored in the record, and its user may see it
    std::int8_t hasFollowers = -1;
  };
  FieldPlan& GetPlan(DBField const& field) const;
  mutable std::vector<FieldPlan> mPlans;
  mutable std::size_t mNextPlan = 0;
  mutable std::uint32_t mPlansVersion = 0;
  mutable std::uint32_t mHeldBy = 0;  // the transaction that holds its record
  mutable std::unique_ptr<DBDependencyList> mDependencies;
  mutable std::string mBytes;  // of the value that is being written
};

}  // namespace Velmar
