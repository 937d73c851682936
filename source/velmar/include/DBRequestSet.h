#pragma once

#include <functional>
#include <map>

#include "DBCursor.h"
#include "DBRowSet.h"

namespace Velmar {

// The requests of a find, as people fill them in: each is a row whose fields hold what they look for. Like
// found sets it lies in the temporary file of its user.
class VELMAR_EXPORT DBRequestSet : public DBRowSet {
public:
  // With a key, the set that has it, if there is one.
  static std::shared_ptr<DBRequestSet> Create(DBFileUser& fileUser, HBSerialKey<5> const& table,
                                              HBSerialKey<5> const& key = KNull, DBError* status = nullptr);
  ~DBRequestSet() override;
  void SetPersistence(bool persists) noexcept { mPersists = persists; }
  std::shared_ptr<DBRequestSet> GetRequestSetPtr() {
    return std::static_pointer_cast<DBRequestSet>(shared_from_this());
  }
  DBAbstractRidList& GetRowIdList() const override { return *mRequests; }
  std::unique_ptr<DBCursor> MakeCursor() override;
  void ClearSet();
  // Puts the values of variables in place of their names, up to the first request without a criterion. What comes of
  // it need not be a criterion that can be found: the find tells.
  DBError ExpandVariables(DBTransaction& transaction);
  // 103: a request of another file looks for something in a table or field that this one doesn't have under the same name. The set is empty then.
  DBError Copy(DBRequestSet& source);
  void LoadSet(HBPosition const& position, HBAbstractKey const& key, bool resetOrder) override;
  void SaveSet(HBPosition& position, HBAbstractKey const& key) override;

private:
  friend class DBRequestCursor;
  DBRequestSet(DBFileUser& fileUser, HBSerialKey<5> const& table, DBTableProxy& proxy,
               HBAbstractKey const& key, RowSetKeyType type);
  DBError CopyRequest(DBRequestSet& source, HBSerialKey<9> const& original, HBSerialKey<9> const& copy);
  DBError TranslateRequest(DBRequestSet& source, HBPosition const& original, HBPosition& request);
  void CountChange(HBSerialKey<9> const& request) { mModCounts[request.GetValue()] = ++mChanges; }
  void CountChangeOfAll() {
    mModCounts.clear();
    mChangeOfAll = ++mChanges;
  }
  std::unique_ptr<DBRidList> mRequests;
  bool mPersists = false;
  std::uint64_t mChanges = 0;
  std::uint64_t mChangeOfAll = 0;
  std::map<std::uint64_t, std::uint64_t> mModCounts;  // the number of the last change of each request
};

// A place on one request. Its changes are there at once, and go back when their transaction is given up.
//
// Errors: 101 no such request, 102 no such field, 201 and 202 no access, 500 to 508 a wrong criterion.
class VELMAR_EXPORT DBRequestCursor : public DBCursor {
public:
  DBRequestCursor() = default;  // see Disassociate
  explicit DBRequestCursor(std::shared_ptr<DBRequestSet> const& set, HBSerialKey<9> const& request = KBegin);
  DBRequestCursor(DBRequestCursor const& other);
  ~DBRequestCursor() override { DBCursor::SetRowSet(nullptr); }
  std::unique_ptr<DBCursor> MakeCursor() const override { return std::make_unique<DBRequestCursor>(*this); }
  DBRequestCursor& operator=(DBRequestCursor const& other);
  DBRequestSet& GetRequestSet() const noexcept { return static_cast<DBRequestSet&>(*GetRowSet()); }
  void SetRequestSet(std::shared_ptr<DBRequestSet> const& set) { SetRowSet(set); }
  bool IsFindRequest() const override { return true; }
  bool IsEmpty() const override;
  DBError GetValues(std::shared_ptr<DBRecordValues const>& values) const override;
  DBError GetData(DBData& value, DBFieldSpec const& spec, DBField const& field,
                  unsigned parts = DBData::kAllParts, std::uint16_t options = 0xFFFF) const override;
  std::uint64_t GetModCount() const override;  // grows with every change, also one that is given up
  // Those that are related to what the request looks for.
  DBError GetRelated(HBSerialKey<5> const& table, std::unique_ptr<DBCursor>& related) const override;
  // A criterion is checked, and completed where that is possible.
  DBError PutData(DBTransaction& transaction, DBData& value, DBFieldSpec const& spec, DBField const& field,
                  InteractiveErrorHandler* handler = nullptr, bool validate = true) override;
  DBError ValidateData(DBData& value, DBField const& field, DBFieldSpec const& spec,
                       InteractiveErrorHandler* handler, bool validate) const;
  // With a source of the same table it begins with the criteria, or with the values, that this has. 103: as with DBRequestSet::Copy.
  DBError Create(DBTransaction& transaction, DBCursor const* source = nullptr, bool atEnd = false) override;
  DBError Delete(DBTransaction& transaction, std::int64_t count = 1,
                 InteractiveErrorHandler* handler = nullptr) override;
  DBError DeleteAll(DBTransaction& transaction, InteractiveErrorHandler* handler = nullptr) override;
  DBError OpenRow(DBTransaction& transaction) override;
  // Whether the records that match are left out.
  bool GetOmitState() const;
  DBError SetOmitState(DBTransaction& transaction, bool omits);
  DBError SetOmitState(DBTransaction& transaction, bool toggles, bool omits) {
    return SetOmitState(transaction, toggles ? !GetOmitState() : omits);
  }

private:
  DBError SetupRowPos(HBPosition& request) const;
  void AddUndo(DBTransaction& transaction, std::function<void(DBRequestSet&)> undo) const;
  void KeepForUndo(DBTransaction& transaction, HBAbstractKey const& key, DBFieldSpec const* field) const;
  void RemoveRequests(DBTransaction& transaction, std::int64_t count, bool tellsOfEach);
  void CopyValues(HBPosition& request, DBCursor const& record) const;
};

}  // namespace Velmar
