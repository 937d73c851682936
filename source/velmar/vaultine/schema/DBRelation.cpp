#include "DBRelation.h"

#include "DBFieldCatalog.h"
#include "DBFileUser.h"
#include "DBTableAlias.h"
#include "DBTableProxy.h"
#include "HBStreams.h"
#include "support/MemoryReserve.h"
#include "vaultine/schema/DBDepend.h"
#include "vaultine/schema/DBRelationWay.h"
#include "vaultine/schema/KnownDefinitions.h"

namespace Velmar {

// Below the node of a relationship:
//   02      definition: left occurrence · right occurrence · order of the right records · order of the left ones
//           · options, 4 bytes big-endian
//   03 / n  predicates from 1 on: type 1 byte · left field · right field
// Keys begin with the byte of their length.

// --- Predicates --------------------------------------------------------------------------------------------

DBJoinPred::Type DBJoinPred::TransposeType(Type type) noexcept {
  switch (type) {
    case kJoinLessThan:
      return kJoinGreaterThan;
    case kJoinLessOrEqual:
      return kJoinGreaterOrEqual;
    case kJoinGreaterThan:
      return kJoinLessThan;
    case kJoinGreaterOrEqual:
      return kJoinLessOrEqual;
    default:
      return type;
  }
}

void DBJoinPred::Reverse() noexcept {
  mType = TransposeType(mType);
  std::swap(mLeft, mRight);
}

void DBJoinPred::OptimizeJoinPredicates(std::vector<DBJoinPred>& predicates) {
  if (predicates.size() < 2) return;
  for (DBJoinPred& low : predicates) {
    if (low.mType != kJoinGreaterThan && low.mType != kJoinGreaterOrEqual) continue;
    auto const high = std::find_if(predicates.begin(), predicates.end(), [&](DBJoinPred const& other) {
      return (other.mType == kJoinLessThan || other.mType == kJoinLessOrEqual) && other.mLeft == low.mLeft;
    });
    if (high == predicates.end()) continue;
    low.mBetweenLow = low.mType;
    low.mBetweenHigh = high->mType;
    low.mBetweenHighField = high->mRight;
    low.mType = kJoinRange;
    high->mType = kJoinNone;
  }
  if (predicates.front().mType != kJoinNotEqual) return;
  auto const better = std::find_if(predicates.begin() + 1, predicates.end(), [](DBJoinPred const& other) {
    return other.mType != kJoinNone && other.mType != kJoinNotEqual;
  });
  if (better != predicates.end()) std::swap(predicates.front(), *better);
}

bool DBJoinPred::Read(SwapIStream& stream) {
  mType = static_cast<Type>(stream.GetByte());
  if (stream.HasFailed() || mType >= kJoinNone) return false;
  if (!ReadKey(stream, mLeft) || !ReadKey(stream, mRight)) stream.SetFailed();
  return !stream.HasFailed();
}

void DBJoinPred::Write(SwapOStream& stream, bool reversed) const {
  stream.Put(static_cast<std::uint8_t>(reversed ? TransposeType(mType) : mType));
  if (mType >= kJoinNone) return;
  stream.PutKey((reversed ? mRight : mLeft).GetKeyString())
      .PutKey((reversed ? mLeft : mRight).GetKeyString());
}

// --- Relationships -----------------------------------------------------------------------------------------

DBRelation::DBRelation(DBRelationCatalog& catalog, HBAbstractKey const& key) : DBSchemaMember(catalog, key) {}
DBRelation::~DBRelation() {
  while (IsOpen()) DBRelation::Abort();  // the inner edits, too
}

void DBRelation::ClearCachedData() {
  mIsLoaded = false;
  DBSchemaMember::ClearCachedData();
}

DBRelation::Definition const& DBRelation::GetDefinition() const {
  if (mIsLoaded) return mDefinition;
  mIsLoaded = true;
  auto const read = [](SwapIStream& stream, Definition& definition) {
    bool const isWhole = ReadKey(stream, definition.left) && ReadKey(stream, definition.right) &&
                         definition.leftToRight.Read(stream) && definition.rightToLeft.Read(stream);
    stream.Get(definition.options);
    return isWhole && !stream.HasFailed();
  };
  auto& catalog = static_cast<DBRelationCatalog&>(GetParentCatalog());
  return mDefinition =
             FindDefinition(*this, catalog.mDefinitionsMutex, catalog.mChanges, catalog.mDefinitions, read);
}

void DBRelation::PutDefinition() {
  HBPosition position;
  if (!BeginWrite(position)) return;
  HBCharOStream stream(position, KType);
  SwapOStream& out = stream;
  out.PutKey(mDefinition.left.GetKeyString()).PutKey(mDefinition.right.GetKeyString());
  mDefinition.leftToRight.Write(out);
  mDefinition.rightToLeft.Write(out);
  out.Put(mDefinition.options);
}

// Only its own way is taken out of the graph, and put back when the new one is refused.
DBError DBRelation::MoveWay(Ends const& from, Ends const& to) const {
  DBTableAliasCatalog& aliases = GetTableAliasCatalog();
  HBKey<7> connected;
  bool const wasConnected =
      aliases.GetNextRelation(from.first, from.second, connected) && connected == GetKey();
  if (DBError const error = wasConnected ? aliases.Open() : DBError(); error != 0) return error;
  if (wasConnected) aliases.DisconnectAliases(from.first, from.second);
  if (to.first == KUnknown || to.second == KUnknown) return 0;
  DBError const error = aliases.GetNextRelation(to.first, to.second, connected)
                            ? DBError(kErrorAlreadyRelated)
                            : aliases.ConnectAliases(to.first, to.second, GetKey());
  if (error != 0 && wasConnected)
    static_cast<void>(aliases.ConnectAliases(from.first, from.second, GetKey()));
  return error;
}

namespace {

// The fields by which records are sorted are named with their occurrence, those by which they are found aren't.
void Rename(DBSortSpec& order, HBSerialKey<5> const& from, HBSerialKey<5> const& to) {
  auto const rename = [&](DBFieldSpec field) {
    if (field.GetTableKey() == from && !(field.GetFieldKey() == KUnknown)) field.SetTableKey(to);
    return field;
  };
  for (DBSortSpec::Entry& entry : order.GetEntries()) {
    entry.SetFieldSpec(rename(entry.GetFieldSpec()));
    entry.SetSummarySpec(rename(entry.GetSummarySpec()));
  }
}

bool ShowOneTable(DBTableAliasCatalog& aliases, HBSerialKey<5> const& a, HBSerialKey<5> const& b) {
  DBTableAlias const one(aliases, a), other(aliases, b);
  return one.GetBaseTableKey() == other.GetBaseTableKey() &&
         one.GetBaseTableFileKey() == other.GetBaseTableFileKey();
}

}  // namespace

DBError DBRelation::SetTables(HBSerialKey<5> const& left, HBSerialKey<5> const& right) {
  if (!IsOpen()) return kErrorNotOpenForChange;
  if (left == right && !(left == KUnknown)) return kErrorRelatedToItself;
  Ends const former = GetEnds();
  if (DBError const error = MoveWay(former, {left, right}); error != 0) return error;
  // Another table has other fields, and who exchanges both sides exchanges their orders, too.
  auto const follow = [&](DBSortSpec& order, HBSerialKey<5> const& from, HBSerialKey<5> const& to) {
    bool const hasGone = !(from == left) && !(from == right);
    if (from == KUnknown || (hasGone && ShowOneTable(GetTableAliasCatalog(), from, to)))
      Rename(order, from, to);
  };
  follow(mDefinition.leftToRight, former.second, right);
  follow(mDefinition.rightToLeft, former.first, left);
  mDefinition.left = left;
  mDefinition.right = right;
  PutDefinition();
  return 0;
}

void DBRelation::SetSortSpec(bool fromLeft, DBSortSpec const& order) {
  GetDefinition();
  (fromLeft ? mDefinition.leftToRight : mDefinition.rightToLeft) = order;
  PutDefinition();
}

void DBRelation::SetOption(Options option, bool fromLeft, bool on) {
  GetDefinition();
  if (on) {
    mDefinition.options |= Bit(option, fromLeft);
  } else {
    mDefinition.options &= ~Bit(option, fromLeft);
  }
  PutDefinition();
}

std::vector<std::pair<HBSerialKey<9>, DBJoinPred>> DBRelation::GetJoinPredicates() const {
  std::vector<std::pair<HBSerialKey<9>, DBJoinPred>> predicates;
  HBPosition list;
  HBKey<255> key;
  unsigned char bytes[16];
  std::uint32_t size = 0;
  if (!GetDataPos(list, KJoinPreds, false)) return predicates;
  while (list.GetNext(key, bytes, size, sizeof bytes) != HBPosition::kNoNode) {
    DBJoinPred predicate;
    BufferSwapIStream stream(bytes, size);
    if (key.Length() <= 9 && predicate.Read(stream)) predicates.emplace_back(key, predicate);
  }
  return predicates;
}

HBSerialKey<9> DBRelation::AddJoinPredicate(DBJoinPred const& predicate) {
  auto const predicates = GetJoinPredicates();
  HBSerialKey<9> const key(predicates.empty() ? 1 : predicates.back().first.GetValue() + 1);
  SetJoinPredicate(key, predicate);
  return key;
}

void DBRelation::SetJoinPredicate(HBAbstractKey const& key, DBJoinPred const& predicate) {
  HBPosition list;
  if (!IsOpen() || !GetDataPos(list, KJoinPreds, true)) return;
  BufferSwapOStream stream;
  predicate.Write(stream);
  list.Put(key, stream.GetBytes().data(), static_cast<std::uint32_t>(stream.GetBytes().size()));
  SetDirty(true);
}

void DBRelation::DeleteJoinPredicate(HBAbstractKey const& key) {
  HBPosition list;
  if (!IsOpen() || !GetDataPos(list, KJoinPreds, false)) return;
  list.Delete(key);
  SetDirty(true);
}

bool DBRelation::HasEquality() const {
  auto const predicates = GetJoinPredicates();
  return std::all_of(predicates.begin(), predicates.end(),
                     [](auto const& entry) { return entry.second.HasEquality(); });
}

bool DBRelation::IsCartesianProduct(bool fromLeft) const {
  auto const predicates = GetJoinPredicates();
  DBFieldCatalog& fields = GetFileUser().GetTableProxy(GetRelatedTable(fromLeft)).GetFieldCatalog();
  return !predicates.empty() && std::all_of(predicates.begin(), predicates.end(), [&](auto const& entry) {
    DBJoinPred const& predicate = entry.second;
    return predicate.GetType() == DBJoinPred::kJoinCartesian ||
           DBField(fields, predicate.GetRelatedField(fromLeft)).HasOptions(DBField::kGlobal);
  });
}

bool DBRelation::SetAtFirst(HBSerialKey<5> const& from, HBSerialKey<5> const& to, bool& fromLeft) {
  HBKey<7> relation;
  if (!GetTableAliasCatalog().GetNextRelation(from, to, relation)) return false;
  SetKey(relation);
  fromLeft = GetDirection(from);
  return true;
}

bool DBRelation::SetAtLast(HBSerialKey<5> const& from, HBSerialKey<5> const& to, bool& fromLeft) {
  if (!SetAtFirst(to, from, fromLeft)) return false;
  fromLeft = !fromLeft;
  return true;
}

// --- Rules -------------------------------------------------------------------------------------------------

DBError DBRelation::IsJoinableField(HBSerialKey<5> const& table, HBSerialKey<5> const& field) const {
  DBField const joined(GetSchemaCatalog().GetFieldCatalog(table), field);
  if (joined.GetFieldType() != DBField::kSummary && joined.GetDataType() != kDataContainer) return 0;
  return DBFieldError(kErrorNotAMatchField, GetFileUser(), DBFieldSpec(table, field));
}

DBError DBRelation::Validate(InteractiveErrorHandler*) {
  for (auto const& [key, predicate] : GetJoinPredicates()) {
    if (predicate.GetType() == DBJoinPred::kJoinCartesian) continue;
    if (DBError const error = IsJoinableField(GetLeftTable(), predicate.GetLeftField()); error != 0)
      return error;
    if (DBError const error = IsJoinableField(GetRightTable(), predicate.GetRightField()); error != 0)
      return error;
  }
  if (GetLeftTable() == GetRightTable()) return kErrorRelatedToItself;
  HBKey<7> first;
  bool const isRelated = GetTableAliasCatalog().GetNextRelation(GetLeftTable(), GetRightTable(), first);
  return isRelated && !(first == GetKey()) ? kErrorAlreadyRelated : 0;
}

// One that is not finished may be stored; who wants to know whether it can be used validates it.
DBError DBRelation::DoCommitProcessing(InteractiveErrorHandler*) {
  auto const predicates = GetJoinPredicates();
  for (std::size_t i = 0; i < predicates.size(); ++i) {
    for (std::size_t j = 0; j < i; ++j) {
      if (!(predicates[i].second == predicates[j].second)) continue;
      DeleteJoinPredicate(predicates[i].first);
      break;
    }
  }
  DBRelation const committed(static_cast<DBRelationCatalog&>(GetParentCatalog()), GetKey());
  for (HBSerialKey<5> const& table :
       {committed.GetLeftTable(), committed.GetRightTable(), GetLeftTable(), GetRightTable()}) {
    if (table == KUnknown) continue;
    if (DBError const error = DBDepend::DeleteDependencyTable(GetTableAliasCatalog(), table); error != 0)
      return error;
  }
  return 0;
}

DBError DBRelation::DoDeleteProcessing(InteractiveErrorHandler*) {
  DBTableAliasCatalog& aliases = GetTableAliasCatalog();
  DBError error = DBDepend::DeleteDependencyTable(aliases, GetLeftTable());
  if (error == 0) error = DBDepend::DeleteDependencyTable(aliases, GetRightTable());
  if (error == 0) aliases.DisconnectAliases(GetLeftTable(), GetRightTable());
  return error;
}

DBError DBRelation::Duplicate(DBCatalogMember const& source) {
  if (DBError const error = CreateCopy(source); error != 0) return error;
  GetDefinition();
  Rename(mDefinition.leftToRight, mDefinition.right, KUnknown);
  Rename(mDefinition.rightToLeft, mDefinition.left, KUnknown);
  mDefinition.left = mDefinition.right = KUnknown;
  PutDefinition();
  return 0;
}

// The graph has its way since it was set, and gets back the one of the outer edit, or of the file.
void DBRelation::Abort() {
  if (!IsOpen()) return;
  MemoryReserve const reserve;  // whoever lets go of it comes here, too
  Ends const edited = GetEnds();
  DBSchemaMember::Abort();
  if (GetEnds() == edited) return;
  static_cast<void>(MoveWay(edited, {KUnknown, KUnknown}));
  static_cast<void>(MoveWay({KUnknown, KUnknown}, GetEnds()));
}

bool DBRelation::HasUncommittedWay() const {
  if (!IsOpen()) return false;
  DBRelation const committed(static_cast<DBRelationCatalog&>(GetParentCatalog()), GetKey());
  return committed.Exists() && committed.GetEnds() != GetEnds();
}

// --- The catalog -------------------------------------------------------------------------------------------

DBRelationCatalog::Ways DBRelationCatalog::ForgetWays() {
  std::lock_guard const lock(mDefinitionsMutex);
  ++mChanges;
  return std::exchange(mWays, {});
}

void DBRelationCatalog::ClearCachedData() {
  Ways const former = ForgetWays();
  {
    std::lock_guard const lock(mDefinitionsMutex);
    mDefinitions.clear();
  }
  DBSchemaCatalog::ClearCachedData();
}

void DBRelationCatalog::ClearCachedData(HBAbstractKey const& key, DBCatalogMember const* spare) {
  Ways const former = ForgetWays();
  {
    std::lock_guard const lock(mDefinitionsMutex);
    mDefinitions.erase(HBSerialKey<7>(key));
  }
  DBSchemaCatalog::ClearCachedData(key, spare);
}

DBRelationCatalog::DBRelationCatalog(DBFileUser& fileUser)
    : DBSchemaCatalog(fileUser, KRelations, KRelationCatalog) {}

}  // namespace Velmar
