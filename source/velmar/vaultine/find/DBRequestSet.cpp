#include "DBRequestSet.h"

#include <map>

#include "DBCalcNames.h"
#include "DBFieldCatalog.h"
#include "DBFileUser.h"
#include "DBKeys.h"
#include "DBRecordCursor.h"
#include "DBRelatedSet.h"
#include "DBRowData.h"
#include "DBTableAlias.h"
#include "DBTableProxy.h"
#include "DBTransaction.h"
#include "DBVarMap.h"
#include "support/Application.h"
#include "vaultine/calc/DBBuiltins.h"
#include "vaultine/find/DBRequestValidator.h"
#include "vaultine/records/DBCursorValues.h"
#include "vaultine/records/DBRowReader.h"

namespace Velmar {

// Below the node of a set:
//     05        its requests, a list of rows
//     06        00  the last number that a request got
//               and under each number a request: 00, empty, when it omits; and under the keys of table, field
//               and repetition what is looked for, stored like a value
//     04        only where it is stored: the occurrence whose fields it asks for as its own

namespace {

enum Change : std::uint32_t { kRequestCame = 0x100, kCriterionChanged = 0x200, kRequestWent = 0x400 };

void Tell(DBRequestSet& set, Change change, HBSerialKey<9> const* request,
          DBFieldSpec const* field = nullptr) {
  TellApplication(
      [&] { set.GetFileUser().OnFindRequestChange(change, set.GetTableProxy(), set, request, field); });
}

// What a request looks for in one occurrence of its table it looks for in another one then, and the other way round.
void SwapOccurrences(HBPosition& request, HBSerialKey<5> const& one, HBSerialKey<5> const& other) {
  if (one == other || !IsAliasTableKey(one) || !IsAliasTableKey(other)) return;
  std::vector<HBKey<15>> keys;
  request.VisitChildren([&](HBAbstractKey const& key, HBPosition::NodeState, std::string_view) {
    HBSerialKey<5> const table = DBFieldSpec(HBKey<15>(key)).GetTableKey();
    if (table == one || table == other) keys.emplace_back(key);
  });
  HBTempPosition former(request.GetFilePtr());
  for (HBKey<15> const& key : keys) {
    former.CopyFrom(request, key, 0, nullptr);
    request.Delete(key);
  }
  for (HBKey<15> const& key : keys) {
    DBFieldSpec field(key);
    field.SetTableKey(field.GetTableKey() == one ? other : one);
    HBKey<15> swapped;
    field.GetFieldSpecKey(swapped);
    request.CopyFrom(former, key, swapped, 0, nullptr);
  }
}

}  // namespace

// --- Sets --------------------------------------------------------------------------------------------------

DBRequestSet::DBRequestSet(DBFileUser& fileUser, HBSerialKey<5> const& table, DBTableProxy& proxy,
                           HBAbstractKey const& key, RowSetKeyType type)
    : DBRowSet(fileUser, table, proxy, key, type),
      mRequests(std::make_unique<DBRidList>(GetPosition(), KItems)) {}

std::shared_ptr<DBRequestSet> DBRequestSet::Create(DBFileUser& fileUser, HBSerialKey<5> const& table,
                                                   HBSerialKey<5> const& key, DBError* status) {
  DBTableProxy& proxy = fileUser.GetTableProxy(table);
  HBKey<30> path;
  path.Concat(table, KList, key);
  std::shared_ptr<DBRequestSet> set;
  if (!key.IsEmpty()) set = std::dynamic_pointer_cast<DBRequestSet>(proxy.FindRowSet(fileUser, path));
  if (!set) {
    set.reset(new DBRequestSet(fileUser, table, proxy, path, key.IsEmpty() ? kNextKey : kGivenKey));
    proxy.AddRowSet(set);
  }
  if (status) *status = set->GetStatus();
  return set;
}

DBRequestSet::~DBRequestSet() {
  if (!mPersists) mRequests->Clear();  // or else they would be written, only to be deleted
  mRequests.reset();
  if (GetStatus() == 0 && !mPersists) HBPosition(GetFileUser().GetTempFile(), KNull).Delete(GetKeyPath());
}

std::unique_ptr<DBCursor> DBRequestSet::MakeCursor() {
  return std::make_unique<DBRequestCursor>(GetRequestSetPtr());
}

void DBRequestSet::ClearSet() {
  mRequests->Clear();
  CountChangeOfAll();
  GetPosition().Delete(KRequests);
  GetPosition().Delete(KJoinResults);
  SetDefaultRowKey(KUnknown);  // the next requests have the same numbers
  ClearOrder();
}

namespace {

struct OverrideValidationErrors : InteractiveErrorHandler {
  void Process(Error& error) override {
    for (int const invalid : {kErrorBadDate, kErrorBadTime, kErrorBadNumber, kErrorBadCriterion}) {
      if (error == invalid) error = 0;
    }
  }
};

// As they are written here in a field of some type. What an application has set is written as on its user's machine, what a statement has
// found as everywhere, and would be another number or date.
struct WrittenVariables {
  WrittenVariables(DBFileUser& fileUser, DBDataType type) {
    Take(globals, fileUser.GetGlobalVars(), fileUser.GetLocale(), type);
    Take(locals, fileUser.GetScopedVars(), fileUser.GetLocale(), type);
  }
  DBVarMap globals;
  DBVarMap locals;

private:
  static void Take(DBVarMap& variables, DBVarMap const& from, Locale const& locale, DBDataType type) {
    auto const all = from.GetVarMap();
    for (auto const& [name, value] : *all) {
      DBTempDataPtr copy;
      *copy = *value;
      copy->SetIsFindRequest(true);
      copy->Translate(nullptr, type == kDataText ? copy->GetNativeType() : type, locale);
      variables.SetVariableValue(name, *copy, false);
    }
  }
};

}  // namespace

DBError DBRequestSet::ExpandVariables(DBTransaction& transaction) {
  DBFileUser& fileUser = GetFileUser();
  std::map<DBDataType, WrittenVariables> variables;  // there may be very many, which most finds don't need
  DBRequestCursor request(GetRequestSetPtr());
  DBError error;
  while (error == 0 && request.GetNext() && !request.IsEmpty()) {
    std::vector<DBFieldSpec> fields;
    DBRowDataIterator criteria;
    DBFieldSpec spec;
    if (criteria.Reset(request, false) != 0) continue;
    while (criteria.GetNext(spec)) fields.push_back(spec);
    for (DBFieldSpec const& one : fields) {
      DBField const field(fileUser.GetTableProxy(one.GetTableKey()).GetFieldCatalog(), one.GetFieldKey());
      DBTempDataPtr value;
      if (request.GetData(*value, one, field) != 0) continue;
      Text text(value->GetAsText().View());
      if (!DBCalcNames::ContainsVariables(text)) continue;
      DBDataType const type = field.GetDataType();
      WrittenVariables& written = variables.try_emplace(type, fileUser, type).first->second;
      if (!DBCalcNames::ExpandVariables(text, written.globals, written.locals)) continue;
      OverrideValidationErrors handler;
      error = value->SetAsText(text.AsUnistring(), fileUser.GetLocale(), type);
      if (error == 0) error = request.PutData(transaction, *value, one, field, &handler, true);
      if (error != 0) return error;
    }
  }
  return error;
}

DBError DBRequestSet::Copy(DBRequestSet& source) {
  if (&source == this) return 0;
  source.FlushToDisk();
  LoadSet(HBPosition(source.GetFileUser().GetTempFile(), KNull), source.GetKeyPath(),
          &source.GetFileUser() != &GetFileUser());
  if (GetStatus() != 0) return GetStatus();
  GetPosition().Delete(KJoinResults);
  DBRidListIter iterator(*mRequests);
  for (HBSerialKey<9> number; iterator.NextRid(number);) {
    DBError const error = CopyRequest(source, number, number);
    if (error == 0) continue;
    ClearSet();
    return error;
  }
  return 0;
}

DBError DBRequestSet::CopyRequest(DBRequestSet& source, HBSerialKey<9> const& original,
                                  HBSerialKey<9> const& copy) {
  HBPosition const from(source.GetPosition(), KRequests);
  HBPosition requests(GetPosition(), KRequests);
  if (source.GetFileUser().GetUniversalPath() == GetFileUser().GetUniversalPath()) {
    requests.CopyFrom(from, original, copy, 0, nullptr);
    HBPosition request(requests, copy);
    bool const isSameTable = &GetFileUser().GetTableProxy(source.GetTableKey()) == &GetTableProxy();
    if (isSameTable) SwapOccurrences(request, source.GetTableKey(), GetTableKey());
    return 0;
  }
  requests.Delete(copy);
  HBPosition request(requests, copy);
  return TranslateRequest(source, HBPosition(from, original), request);
}

// Files number their occurrences for themselves, and write numbers and dates in their own ways.
DBError DBRequestSet::TranslateRequest(DBRequestSet& source, HBPosition const& original,
                                       HBPosition& request) {
  DBFileUser& theirs = source.GetFileUser();
  DBFileUser& ours = GetFileUser();
  std::vector<HBKey<15>> criteria;  // and whether it omits
  original.VisitChildren(
      [&](HBAbstractKey const& key, HBPosition::NodeState, std::string_view) { criteria.emplace_back(key); });
  for (HBKey<15> const& key : criteria) {
    if (key == KBegin) {
      request.Put(KBegin, nullptr, 0);
      continue;
    }
    DBFieldSpec field(key);
    HBSerialKey<5> const table = field.GetTableKey();
    bool const isOwn = table == source.GetTableKey() || table == source.GetTableProxy().GetTableKey();
    DBTableProxy& proxy = isOwn ? source.GetTableProxy() : theirs.GetTableProxy(table);
    DBField const asked(proxy.GetFieldCatalog(), field.GetFieldKey());
    DBDataType const type = asked.GetDataType();
    unistring const name = isOwn ? unistring() : theirs.GetTableAliasCatalog().GetMemberName(table);
    field.SetTableKey(isOwn ? GetTableKey() : HBSerialKey<5>(ours.GetTableAliasCatalog().GetKeyByName(name)));
    if (!field.HasSpec()) return kErrorNoRelationship;
    DBTableProxy& here = ours.GetTableProxy(field.GetTableKey());
    if (&here != &proxy)
      field.SetFieldKey(HBSerialKey<5>(here.GetFieldCatalog().GetKeyByName(asked.GetName())));
    if (!DBField(here.GetFieldCatalog(), field.GetFieldKey()).Exists()) return kErrorNoRelationship;
    DBTempDataPtr value;
    DBError error = value->Load(theirs, original, key, type, DBData::kAllParts, table);
    value->SetIsFindRequest(true);
    HBKey<15> place;
    field.GetFieldSpecKey(place);
    if (error == 0) error = value->Save(ours, request, place, type, field.GetTableKey(), nullptr);
    if (error != 0) return error;
  }
  return 0;
}

void DBRequestSet::LoadSet(HBPosition const& position, HBAbstractKey const& key, bool resetOrder) {
  if (GetStatus() != 0) return;
  mRequests->Disassociate();
  DBRowSet::LoadSet(position, key, resetOrder);
  mRequests->Initialize(GetPosition(), KItems, true);
  CountChangeOfAll();
  HBSerialKey<5> former;
  if (GetPosition().Get(KAlias, former) == HBPosition::kNoNode) return;
  GetPosition().Delete(KAlias);  // by which sets of records are known
  HBPosition requests;
  bool const isSameTable = &GetFileUser().GetTableProxy(former) == &GetTableProxy();
  if (!isSameTable || !requests.GetAnchor(GetPosition(), KRequests)) return;
  DBRidListIter iterator(*mRequests);
  for (HBSerialKey<9> number; iterator.NextRid(number);) {
    HBPosition request(requests, number);
    SwapOccurrences(request, former, GetTableKey());
  }
}

void DBRequestSet::SaveSet(HBPosition& position, HBAbstractKey const& key) {
  position.Delete(key);
  if (GetStatus() != 0) return;
  FlushToDisk();
  HBPosition saved(position, key);
  saved.CopyFrom(GetPosition(), KItems, 0, nullptr);
  saved.CopyFrom(GetPosition(), KRequests, 0, nullptr);
  saved.Put(KAlias, GetTableKey());
}

// --- Requests ----------------------------------------------------------------------------------------------

DBRequestCursor::DBRequestCursor(std::shared_ptr<DBRequestSet> const& set, HBSerialKey<9> const& request) {
  SetRowSet(set);
  Set(request);
}

DBRequestCursor::DBRequestCursor(DBRequestCursor const& other) : DBCursor() {
  SetRowSet(other.mRowSet);
  mRow = other.mRow;
  mFlags = other.mFlags;
}

DBRequestCursor& DBRequestCursor::operator=(DBRequestCursor const& other) {
  SetRowSet(other.mRowSet);
  mRow = other.mRow;
  mFlags = other.mFlags;
  return *this;
}

DBError DBRequestCursor::SetupRowPos(HBPosition& request) const {
  HBKey<255> path(GetRequestSet().GetKeyPath());
  path.Append(KRequests, GetRowKey());
  if (IsValidRowKey() && request.GetAnchor(GetAliasFileUser().GetTempFile(), path)) return 0;
  DBError const loss = GetLoss(GetAliasFileUser());
  return loss != 0 ? loss : DBError(kErrorNoRecord);
}

std::uint64_t DBRequestCursor::GetModCount() const {
  DBRequestSet const& set = GetRequestSet();
  auto const changed = set.mModCounts.find(GetRowKey().GetValue());
  return changed == set.mModCounts.end() ? set.mChangeOfAll : changed->second;
}

DBError DBRequestCursor::GetRelated(HBSerialKey<5> const& table, std::unique_ptr<DBCursor>& related) const {
  DBError error;
  std::shared_ptr<DBRecordSet> const set = DBRelatedSet::Create(*this, table, 0, &error);
  if (error == 0) related = std::make_unique<DBRecordCursor>(set);
  return error;
}

bool DBRequestCursor::IsEmpty() const {
  DBRowDataIterator criteria;
  DBFieldSpec field;
  return criteria.Reset(*this, false) != 0 || !criteria.GetNext(field);
}

DBError DBRequestCursor::GetValues(std::shared_ptr<DBRecordValues const>& values) const {
  HBPosition request;
  DBError const error = SetupRowPos(request);
  if (error == 0) values = std::make_shared<DBNodeValues>(GetAliasFileUser(), request, GetTableAliasKey());
  return error;
}

DBError DBRequestCursor::GetData(DBData& value, DBFieldSpec const& spec, DBField const& field, unsigned parts,
                                 std::uint16_t options) const {
  value.Clear(field.GetDataType());
  if (field.HasOptions(DBField::kGlobal))
    return DBRecordCursor(GetAliasFileUser(), spec.GetTableKey()).GetData(value, spec, field, parts, options);
  if (field.GetAccessLevel() == DBField::kNoAccess && !HasAccessFlag(kHideAccessErrors))
    return kErrorNoReadAccess;
  DBError error = GetAliasFileUser().OnDataRequest(*this, field, spec.GetRepetition(), value);
  if (error != kErrorMissing || field.GetFieldType() == DBField::kSummary) return error;
  HBPosition request;
  error = SetupRowPos(request);
  if (error != 0) return error;
  HBKey<15> key;
  spec.GetFieldSpecKey(key);
  error = value.Load(GetAliasFileUser(), request, key, field.GetDataType(), parts, spec.GetTableKey());
  value.SetIsFindRequest(true);
  return error;
}

DBError DBRequestCursor::ValidateData(DBData& value, DBField const& field, DBFieldSpec const& spec,
                                      InteractiveErrorHandler* handler, bool validate) const {
  if (value.IsEmpty()) return 0;
  constexpr std::uint32_t kStrict = DBField::kMustBeNumber | DBField::kMustBeDate | DBField::kMustBeTime;
  bool const isStrict = validate && field.HasAnyOfValidationOptions(kStrict);
  value.SetIsFindRequest(true);
  // A number or a date looks for the text that it would be in a record, however this machine writes it.
  if (field.GetDataType() == kDataText && value.GetNativeType() != kDataText)
    BringIn(value, GetAliasFileUser());
  DBError error = DBRequestValidator(value, field.GetDataType(), isStrict, !validate).Validate();
  ProcessFieldError(GetAliasFileUser(), spec, handler, error);
  return error;
}

// A set that was cleared or filled anew meanwhile has other requests under the same numbers.
void DBRequestCursor::AddUndo(DBTransaction& transaction, std::function<void(DBRequestSet&)> undo) const {
  transaction.AddUndo([set = GetRequestSet().GetRequestSetPtr(), since = GetRequestSet().mChangeOfAll,
                       undo = std::move(undo)] {
    if (set->mChangeOfAll == since) undo(*set);
  });
}

// What lay under a key comes back when the transaction is given up.
void DBRequestCursor::KeepForUndo(DBTransaction& transaction, HBAbstractKey const& key,
                                  DBFieldSpec const* field) const {
  HBPosition request;
  if (SetupRowPos(request) != 0) return;
  std::shared_ptr<HBTempPosition> before;
  HBKey<15> const kept(key);
  if (request.NodeExists(kept)) {
    before = std::make_shared<HBTempPosition>(GetAliasFileUser().GetTempFile());
    before->CopyFrom(request, kept, 0, nullptr);
  }
  AddUndo(transaction,
          [before, kept, cursor = std::make_shared<DBRequestCursor>(*this),
           spec = field ? *field : DBFieldSpec(), isCriterion = field != nullptr](DBRequestSet& set) {
            HBPosition changed;
            if (cursor->SetupRowPos(changed) != 0) return;
            if (before) {
              changed.CopyFrom(*before, kept, 0, nullptr);
            } else {
              changed.Delete(kept);
            }
            set.CountChange(cursor->GetRowKey());
            Tell(set, kCriterionChanged, &cursor->GetRowKey(), isCriterion ? &spec : nullptr);
          });
}

DBError DBRequestCursor::PutData(DBTransaction& transaction, DBData& value, DBFieldSpec const& spec,
                                 DBField const& field, InteractiveErrorHandler* handler, bool validate) {
  if (!field.Exists()) {
    DBFileUser const& owner = field.GetFileUser();
    return owner.IsOpen() ? DBError(kErrorNoField) : owner.WhyClosed();
  }
  if (field.HasOptions(DBField::kGlobal))
    return DBRecordCursor(GetAliasFileUser(), spec.GetTableKey())
        .PutData(transaction, value, spec, field, handler, false);
  bool const isHidden = field.GetAccessLevel() == DBField::kNoAccess && !HasAccessFlag(kHideAccessErrors);
  if (isHidden || field.GetFieldType() == DBField::kSummary || field.GetDataType() == kDataContainer)
    return kErrorNoWriteAccess;
  DBError error = OpenRow(transaction);
  if (error == 0) error = ValidateData(value, field, spec, handler, validate);
  if (error != 0) return error;
  HBKey<15> key;
  spec.GetFieldSpecKey(key);
  KeepForUndo(transaction, key, &spec);
  HBPosition request;
  error = SetupRowPos(request);
  if (error == 0)
    error = value.Save(GetAliasFileUser(), request, key, field.GetDataType(), spec.GetTableKey(), this);
  GetRequestSet().CountChange(GetRowKey());
  if (error == 0) Tell(GetRequestSet(), kCriterionChanged, &GetRowKey(), &spec);
  return error;
}

// Of what can be looked for, and what the user may read.
void DBRequestCursor::CopyValues(HBPosition& request, DBCursor const& record) const {
  DBRowDataIterator values;
  if (values.Reset(record, false) != 0) return;
  DBFieldSpec from;
  DBTempDataPtr value;
  while (values.GetNext(from)) {
    DBField const field(GetTableProxy().GetFieldCatalog(), from.GetFieldKey());
    if (field.GetDataType() == kDataContainer || field.GetFieldType() == DBField::kSummary ||
        record.GetData(*value, from, field) != 0 || value->IsEmpty())
      continue;
    HBKey<15> key;
    DBFieldSpec(GetTableAliasKey(), from.GetFieldKey(), from.GetRepetition()).GetFieldSpecKey(key);
    static_cast<void>(
        value->Save(GetAliasFileUser(), request, key, field.GetDataType(), GetTableAliasKey(), this));
  }
}

DBError DBRequestCursor::Create(DBTransaction& transaction, DBCursor const* source, bool atEnd) {
  DBRequestSet& set = GetRequestSet();
  if (set.GetStatus() != 0) return set.GetStatus();
  if (DBError const loss = GetLoss(GetAliasFileUser()); loss != 0) return loss;
  if (source && !source->IsReadable()) return kErrorNoRecordAccess;
  if (source && !source->RowExists()) return kErrorNoRecord;
  HBPosition requests;
  requests.SetAnchor(set.GetPosition(), KRequests);
  HBSerialKey<9> number;
  number.GenerateSerialKey(requests);
  requests.PutNode(number);
  if (source && IsSameBaseTable(*source)) {
    if (source->IsFindRequest()) {
      DBRequestSet& others = static_cast<DBRequestCursor const*>(source)->GetRequestSet();
      if (DBError const error = set.CopyRequest(others, source->GetRowKey(), number); error != 0) {
        requests.Delete(number);
        return error;
      }
    } else {
      HBPosition request(requests, number);
      CopyValues(request, *source);
    }
  }
  atEnd ? set.AddRow(DBRow(number)) : set.AddRow(DBRow(number), GetRow());
  Set(number);
  AddUndo(transaction, [number](DBRequestSet& kept) {
    kept.RemoveRow(DBRow(number));
    Tell(kept, kRequestWent, &number);
  });
  Tell(set, kRequestCame, &number);
  return 0;
}

// The request itself stays at its node, where an undo finds it, until the set is cleared or goes.
void DBRequestCursor::RemoveRequests(DBTransaction& transaction, std::int64_t count, bool tellsOfEach) {
  DBRequestSet& set = GetRequestSet();
  DBRequestCursor next(*this);
  while (count-- > 0) {
    HBSerialKey<9> const number(next.GetRowKey());
    bool const more = count > 0 && next.GetNext();
    if (set.RemoveRow(DBRow(number))) {
      AddUndo(transaction, [number](DBRequestSet& kept) {
        kept.AddRow(DBRow(number));
        Tell(kept, kRequestCame, &number);
      });
      if (tellsOfEach) Tell(set, kRequestWent, &number);
    }
    next.ResetOffset(0);
    if (!more) break;
  }
}

DBError DBRequestCursor::Delete(DBTransaction& transaction, std::int64_t count, InteractiveErrorHandler*) {
  RemoveRequests(transaction, count, true);
  return 0;
}

DBError DBRequestCursor::DeleteAll(DBTransaction& transaction, InteractiveErrorHandler*) {
  DBRequestCursor first(*this);
  first.GetBegin();
  if (first.GetNext()) first.RemoveRequests(transaction, INT64_MAX, false);
  Tell(GetRequestSet(), kRequestWent, nullptr);
  return 0;
}

DBError DBRequestCursor::OpenRow(DBTransaction& /*transaction*/) {
  HBPosition request;
  return SetupRowPos(request);
}

bool DBRequestCursor::GetOmitState() const {
  HBPosition request;
  return SetupRowPos(request) == 0 && request.NodeExists(KBegin);
}

DBError DBRequestCursor::SetOmitState(DBTransaction& transaction, bool omits) {
  HBPosition request;
  DBError const error = SetupRowPos(request);
  if (error != 0) return error;
  KeepForUndo(transaction, KBegin, nullptr);
  if (omits) {
    request.Put(KBegin, nullptr, 0);
  } else {
    request.Delete(KBegin);
  }
  GetRequestSet().CountChange(GetRowKey());
  Tell(GetRequestSet(), kRequestCame, nullptr);
  return 0;
}

}  // namespace Velmar
