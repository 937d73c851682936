#include <algorithm>
#include <cstring>
#include <functional>
#include <optional>
#include <set>

#include "DBCalcFormula.h"
#include "DBField.h"
#include "DBFieldSpec.h"
#include "DBPrivileges.h"
#include "DBRelatedSet.h"
#include "DBSession.h"
#include "DBTable.h"
#include "DBTableAlias.h"
#include "support/Digest.h"
#include "support/Random.h"
#include "vaultine/catalog/MemberChange.h"
#include "vaultine/locks/DBLockError.h"
#include "vaultine/locks/DBLockMgr.h"
#include "vaultine/records/CommitParts.h"
#include "vaultine/records/DBCascader.h"
#include "vaultine/records/TransactionRecords.h"
#include "vaultine/schema/DBDepend.h"
#include "vaultine/schema/DBPatience.h"
#include "vaultine/schema/DBRelationWay.h"
#include "vaultine/schema/DBTableFacts.h"
#include "vaultine/schema/RCSerialize.h"
#include "vaultine/storage/BigEndian.h"
#include "vaultine/values/DBHostContainers.h"

namespace Velmar {

// As it is to be, whole: under `record`, from what `stored` has of its table. Values that stay as they
// are and longer than `most` are left out.
void DBTransaction::Table::PutWhole(HBPosition& record, HBPosition& stored, DBHeldRow const& row,
                                    std::size_t most) const {
  HBKey<30> const path = RowKey(proxy->GetTableKey(), row.row);
  if (row.state == kModified) {
    std::string tree;
    if (stored.ReadTree(HBSerialKey<9>(row.row), tree, most)) record.PutTrees(tree);
  }
  for (DBRowValues::Value const value : row) {
    HBKey<10> const field = value.GetKey();
    HBKey<255> source;
    source.Concat(path, field);
    if (value.GetKind() == DBRowValues::kInFile) {
      record.CopyFrom(HBPosition(proxy->GetFileUser().GetTempFile(), KNull), source, field, 0, nullptr);
    } else if (value.GetKind() == DBRowValues::kDeleted) {
      record.Delete(field);
    } else {
      record.PutTrees(value.GetTree());
    }
  }
}

// A temporary file that fails is closed, and whoever reads there hears of it. What the host has stored stays stored.
void DBTransaction::File::WriteOwnTables() {
  for (auto& [key, table] : tables) {
    if (table.proxy->HasOwnRecords()) static_cast<void>(WriteTable(key, table));
  }
}

// The host may have the functions that are missing here.
void DBTransaction::Table::PutUncalculated(HBPosition& held, HBAbstractKey const& path,
                                           DBHeldRow const& row) const {
  if (!row.lacksFunctions) return;
  HBPosition fields;
  fields.PutAnchor(held, path);
  for (HBSerialKey<5> const& field : uncalculated) fields.Put(field, nullptr, 0);
  for (HBKey<10> const& value : row.GetLeftToHost()) fields.Put(DBFieldSpec(value).GetFieldKey(), nullptr, 0);
}

static bool IsLost(HBPosition const& position) {
  return !position.GetFilePtr() || !position.GetFilePtr()->IsOpen();
}

// For the host, who looks at all else. Whether there is anything of the table.
bool DBTransaction::Terms::PutLetPass(HBPosition& held, DBTableProxy const& proxy) const {
  bool isAny = false;
  for (auto const& [table, row, field, code] : letPass) {
    if (table != &proxy) continue;
    HBKey<30> path;
    path.Concat(KRequired, proxy.GetTableKey(), field.GetFieldKey(),
                HBSerialKey<5>(static_cast<std::uint64_t>(code)));
    held.Put(path, nullptr, 0);
    isAny = true;
  }
  return isAny;
}

// The records as they are to be, and what has happened to which.
DBError DBTransaction::File::PutForHost(Terms const& terms, HBPosition& records, HBPosition& held,
                                        bool& checksAll) {
  // Another session has found the lost host again. He would refuse what isn't locked, without a word why.
  if (hostLogin != fileUser->GetHostLogin()) return kErrorHostLost;
  // A full disk may have closed the user's own file. Then he has lost the long values that lay there, and can save all others.
  bool const hadOwn = fileUser->GetTempFile()->IsOpen();
  if (DBError const lost = hadOwn ? DBError() : CheckLongValues(); lost != 0) return lost;
  constexpr std::size_t kMost = 1 << 20;  // of one value that he has
  for (auto& [key, table] : tables) {
    if (table.proxy->HasOwnRecords()) continue;
    if (terms.validateAll && terms.PutLetPass(held, *table.proxy)) checksAll = false;
    HBKey<15> items;
    items.Concat(key, KItems);
    HBPosition stored;
    stored.GetAnchor(fileUser->GetMainFile(), items);
    for (DBHeldRow const& row : table) {
      HBKey<30> const path = RowKey(key, row.row);
      if (row.state == kNew && row.source != 0) {
        // The host adds what he keeps back of it.
        unsigned char copy[9] = {row.state};
        PutBig64(copy + 1, row.source);
        held.Put(path, copy, sizeof copy);
      } else if (row.state == kDeleted || row.state == kNew) {
        held.Put(path, &row.state, 1);
      } else {
        if (row.IsEmpty()) continue;
        HBPosition fields;
        fields.PutAnchor(held, path);
        for (DBRowValues::Value const value : row) fields.Put(value.GetKey(), nullptr, 0);
      }
      if (row.state == kDeleted) continue;
      HBPosition record;
      record.PutAnchor(records, path);
      table.PutWhole(record, stored, row, kMost);
      HBKey<30> missing;
      missing.Concat(key, KDeferred, HBSerialKey<9>(row.row));
      table.PutUncalculated(held, missing, row);
    }
  }
  // What was read from a file that is closed by now is not all.
  if (!fileUser->HasFile()) return fileUser->WhyClosed();
  if (fileUser->GetTempFile()->IsOpen() != hadOwn || IsLost(records) || IsLost(held)) return kErrorReadWrite;
  // Whoever tries it again without his host sends nothing.
  std::uint64_t const changes = CountChanges();
  bool const isTriedAgain = mayBeStored && committed == changes;
  if (!isTriedAgain && !Random::Bytes(&commit, sizeof commit)) commit = 0;
  committed = changes;
  isInFile = fileUser->GetMainFile()->HasHostOptions(DBFile::kKeepsCommitNumbers);
  held.PutSwapped(KEnd, commit);
  return 0;
}

// Those that have not got their parts of the commit yet.
std::vector<DBTransaction::File*> DBTransaction::File::FindOthersAtHost(
    DBTransaction const& transaction) const {
  std::vector<File*> others;
  for (auto const& other : transaction.mFiles) {
    DBFileUser const& user = *other->fileUser;
    if (other.get() != this && !other->outcome && other->IsAtHost() && other->HasChanges(nullptr) &&
        user.HasFile() && user.GetHost()->GetConnection() == fileUser->GetHost()->GetConnection())
      others.push_back(other.get());
  }
  return others;
}

// Whether its host calculates something himself: he may need what others get for that.
bool DBTransaction::File::LacksFunctions() const {
  for (auto const& [key, table] : tables) {
    for (DBHeldRow const& row : table) {
      if (row.lacksFunctions) return true;
    }
  }
  return false;
}

// Whether one of its hosts may have stored a part before another part is refused. What is refused for another record's value is then to be
// found out before, for which the indexes have to come.
bool DBTransaction::IsStoredInTurn() const {
  std::vector<File const*> parts;
  for (auto const& file : mFiles) {
    if (file->IsAtHost() && file->HasChanges(nullptr) && file->fileUser->HasFile())
      parts.push_back(file.get());
  }
  return parts.size() > 1 && std::any_of(parts.begin(), parts.end(), [&](File const* part) {
           DBHost const& host = *part->fileUser->GetHost();
           return !host.StoresFilesTogether() ||
                  host.GetConnection() != parts[0]->fileUser->GetHost()->GetConnection() ||
                  part->LacksFunctions();
         });
}

// `others` get theirs along with it, all or none. 5: the host can't do that.
DBError DBTransaction::File::StoreAtHost(DBTransaction& transaction, Terms const& terms,
                                         std::vector<File*> const& others) {
  HBFile* own = fileUser->GetTempFile();
  for (File const* const other : others) {
    if (other->fileUser->GetTempFile()->IsEncrypted()) own = other->fileUser->GetTempFile();
  }
  HBTempPosition records(own->IsOpen() ? own : nullptr);
  HBTempPosition held(own->IsOpen() ? own : nullptr);
  bool checksAll = terms.validateAll;
  DBError error = PutForHost(terms, records, held, checksAll);
  for (File* const other : others) {
    HBKey<15> const path = GetPathOfPart(other->fileUser->GetHost()->GetFileId());
    HBPosition itsRecords;
    HBPosition itsHeld;
    itsRecords.PutAnchor(records, path);
    itsHeld.PutAnchor(held, path);
    if (error == 0) error = other->PutForHost(terms, itsRecords, itsHeld, checksAll);
  }
  if (error != 0) return error;
  if (others.empty()) {
    // He lets nobody copy those that get their parts next, who would have half of the commit.
    for (File const* const next : FindOthersAtHost(transaction)) {
      HBKey<15> path;
      path.Concat(KFileReferences,
                  HBSerialKey<5>(static_cast<std::uint64_t>(next->fileUser->GetHost()->GetFileId())));
      held.Put(path, nullptr, 0);
    }
  }
  std::vector<File*> parts = others;
  parts.push_back(this);
  for (File* const part : parts) part->isAwaited = true;
  error = fileUser->GetHost()->Commit(*fileUser, transaction.mLockId, records, held, checksAll);
  for (File* const part : parts) part->isAwaited = false;
  if (!others.empty() && error == kErrorNotPossible) return error;
  for (File* const part : parts) {
    part->mayBeStored = error == kErrorHostLost;
    part->outcome = error;
    if (error != 0) continue;
    for (TableUse& use : transaction.mTables) {
      if (use.fileUser.lock() == part->fileUser)
        use.isLocked = false;  // he has released all that it had there
    }
    part->WriteOwnTables();
    part->NoteStored(nullptr);
  }
  return error;
}

DBError DBTransaction::StoreAtHost(File& file, Terms const& terms) {
  if (file.outcome) return *file.outcome;  // it came along with another one
  if (!file.ChangesFile()) {
    file.WriteOwnTables();
    return 0;
  }
  std::vector<File*> const others =
      file.HasChanges(nullptr) ? file.FindOthersAtHost(*this) : std::vector<File*>();
  if (!others.empty() && !file.LacksFunctions() &&
      std::none_of(others.begin(), others.end(), std::mem_fn(&File::LacksFunctions))) {
    DBError const error = file.StoreAtHost(*this, terms, others);
    if (error != kErrorNotPossible) return error;
  }
  return file.StoreAtHost(*this, terms, {});
}

namespace {

std::uint64_t GetBegin(CRCContext& digest) {
  CRC const version = digest.Get();
  std::uint64_t first = 0;
  std::memcpy(&first, version.GetBytes(), sizeof first);
  return first | 1;
}

using IsLeftOut = std::function<bool(HBAbstractKey const& value)>;

// Of a record as it lies there; 0: there is none. How often it has changed tells less: a file may have lost its last changes, or be
// another copy. Of values that are longer than `most` only that there are some.
std::uint64_t GetVersion(HBPosition& records, std::uint64_t row, std::size_t most = 64 << 10,
                         IsLeftOut const& isLeftOut = nullptr) {
  std::string nodes;
  if (!records.ReadTree(HBSerialKey<9>(row), nodes, most)) return 0;
  DBRowValues values;
  values.LookAt(nodes);
  CRCContext digest;
  for (DBRowValues::Value const value : values) {
    if (!isLeftOut || !isLeftOut(value.GetKey()))
      digest.Update(value.GetTree().data(), value.GetTree().size());
  }
  return GetBegin(digest);
}

std::uint64_t GetVersion(DBTableProxy& proxy, std::uint64_t row, IsLeftOut const& isLeftOut = nullptr) {
  HBKey<15> records;
  records.Concat(proxy.GetTableKey(), KItems);
  HBPosition position;
  return position.GetAnchor(proxy.GetFileUser().GetMainFile(), records)
             ? GetVersion(position, row, 64 << 10, isLeftOut)
             : 0;
}

}  // namespace

// The copy of a hosted file also has what others of this process may see, for as long as they are there.
std::uint64_t DBTransaction::Memory::GetVersion(DBTableProxy& table, std::uint64_t row) {
  DBFileUser const& fileUser = table.GetFileUser();
  DBPrivileges const* const privileges = fileUser.IsRemote() ? fileUser.GetPrivileges() : nullptr;
  if (!privileges || privileges->GetKey() == DBPrivileges::KFullAccess())
    return Velmar::GetVersion(table, row);
  return Velmar::GetVersion(table, row, [&](HBAbstractKey const& value) {
    HBSerialKey<5> field;
    DBFieldSpec::StripRepetition(value, field);
    auto const [known, isNew] = isHidden.try_emplace({&table, field});
    if (isNew)
      known->second =
          value < KModCount && privileges->GetFieldAccess(table.GetTableKey(), field) == DBAccessLevel::kNone;
    return known->second;
  });
}

std::uint64_t GetFieldsVersion(DBTableProxy& table) {
  DBFileUser const& fileUser = table.GetFileUser();
  std::uint32_t const hostLogin = fileUser.GetHostLogin();
  CRCContext digest;
  DBMemberTypedIterator<DBField> fields(table.GetFieldCatalog(), DBCatalog::kByKey);
  fields.SetIgnorePrivileges(true);
  while (DBField const* const field = fields.GetNext()) {
    HBSerialKey<9> const count = field->GetDataModCount();
    if (count.IsEmpty() || field->HasOptions(DBField::kUnstored)) continue;
    digest.Update(field->GetKey().GetKeyString(), field->GetKey().Length() + 1u);
    digest.Update(count.GetKeyString(), count.Length() + 1u);
  }
  if (!fileUser.HasFile() || fileUser.GetHostLogin() != hostLogin) return 0;
  return GetBegin(digest);
}

std::uint64_t GetFormulasVersion(DBTableProxy& table) {
  CRCContext digest;
  DBMemberTypedIterator<DBField> fields(table.GetFieldCatalog(), DBCatalog::kByKey);
  fields.SetIgnorePrivileges(true);
  while (DBField const* const field = fields.GetNext()) {
    if (field->GetFieldType() != DBField::kCalculation || field->HasOptions(DBField::kUnstored)) continue;
    // Only what it calculates: its text may have got a comment.
    if (DBCalcFormula const* const formula = field->GetCalculationCode(DBField::kFieldFormula))
      formula->UpdateCRC(digest);
  }
  return GetBegin(digest);
}

// What was sent to a host who was lost has another key at the next one, which a commit gives him.
static void RenewPictures(DBTableProxy& table, HBPosition& record, DBHeldRow const& row) {
  DBFileUser& fileUser = table.GetFileUser();
  HBSerialKey<5> const& owner = table.GetTableKey();
  for (DBRowValues::Value const value : row) {
    HBKey<10> const key = value.GetKey();
    DBField const field(table.GetFieldCatalog(), DBFieldSpec(key).GetFieldKey());
    DBTempDataPtr text;
    HBSerialKey<5> entry;
    if (field.GetDataType() != kDataContainer ||
        text->Load(fileUser, HBPosition(record), key, kDataText, DBData::kAllParts, owner) != 0 ||
        !DBData::ReadContainerKey(text->GetAsText(), entry))
      continue;
    HBSerialKey<5> const now = DBHostContainers::Get().GetKeyAtHost(*fileUser.GetMainFile(), owner, entry);
    if (now == entry) continue;
    DBTempDataPtr picture;
    std::string tree;
    picture->Clear(kDataContainer);
    picture->GetBinaryData(true).Reset(&fileUser, owner, now);
    picture->SaveReference(key, tree);
    record.Delete(key);
    record.PutTrees(tree);
  }
}

bool DBTransaction::File::IsInPlace() const {
  for (auto const& [key, table] : tables) {
    if (table.proxy->HasOwnRecords()) continue;
    for (DBHeldRow const& row : table) {
      if (row.state != kNotHeld && !table.IsInPlace(row)) return false;
    }
  }
  return true;
}

bool DBTransaction::Table::IsInPlace(DBHeldRow const& row) const {
  if (row.state == kDeleted) return GetVersion(*proxy, row.row) == 0;
  HBKey<15> items;
  items.Concat(proxy->GetTableKey(), KItems);
  HBPosition stored;
  if (!stored.GetAnchor(proxy->GetFileUser().GetMainFile(), items)) return false;
  HBTempPosition wanted(proxy->GetFileUser().GetTempFile());
  HBPosition record;
  record.PutAnchor(wanted, HBSerialKey<9>(row.row));
  PutWhole(record, stored, row, SIZE_MAX);
  if (proxy->GetFileUser().IsRemote()) RenewPictures(*proxy, record, row);
  IsLeftOut isOfHost;  // see PutUncalculated
  if (row.lacksFunctions) {
    isOfHost = [&](HBAbstractKey const& value) {
      HBSerialKey<5> field;
      DBFieldSpec::StripRepetition(value, field);
      return value < KModCount &&
             (DBField(proxy->GetFieldCatalog(), field).GetFieldType() == DBField::kCalculation ||
              row.GetLeftToHost().contains(HBKey<10>(value)));
    };
  }
  return GetVersion(wanted, row.row, SIZE_MAX, isOfHost) == GetVersion(stored, row.row, SIZE_MAX, isOfHost);
}

std::uint64_t DBTransaction::GetLockedVersion(DBTableProxy& table, std::uint64_t row) const {
  auto const known = mMemory->versions.find({&table, row});
  return known != mMemory->versions.end() ? known->second : mMemory->GetVersion(table, row);
}

bool DBTransaction::IsLocking(DBRecordCursor const& cursor) const {
  return !mIsInvalid && !cursor.HasAccessFlag(DBCursor::kNoLocking) &&
         !cursor.GetTableProxy().IsForeignTable();
}

void DBTransaction::NoteLockedAtHost(DBTableProxy& proxy, std::uint64_t row) {
  mMemory->versions[{&proxy, row}] = mMemory->GetVersion(proxy, row);
}

static bool LoadHeld(DBFileUser const& fileUser, DBRowValues::Value const& value, DBDataType type,
                     DBData& data) {
  DBRowValues::Kind const kind = value.GetKind();
  if (kind == DBRowValues::kDeleted || kind == DBRowValues::kInFile) return false;
  DBError const error = kind == DBRowValues::kBytes
                            ? data.LoadBytes(fileUser, value.GetBytes(), type)
                            : data.LoadTree(fileUser, value.GetTree(), type, DBData::kAllParts);
  return error == 0;
}

static bool TakeSerialNumber(DBField const& field, unistring& next, std::uint32_t flags) {
  return RCSerialize::NextSerialValue(field.GetFileUser(), field.GetBaseTableKey(),
                                      HBSerialKey<5>(field.GetKey()), next, field.GetSerialIncrement(),
                                      flags) == 0;
}

constexpr int kMostSkipped = 1000;

// How many numbers are given out before this one. `most`: no fewer, or it was given out already.
static int CountNumbersBefore(DBField const& field, unistring const& number, int most = kMostSkipped) {
  unistring next;
  if (!TakeSerialNumber(field, next, RCSerialize::kRead)) return most;
  int count = 0;
  for (; count < most && next != number; ++count)
    RCSerialize::IncrementSerialNumber(next, FixPt(field.GetSerialIncrement()),
                                       field.GetFileUser().GetLocale());
  return count;
}

void LeadSerialNumbers(DBField const& field, unistring const& number, bool isTaken) {
  int skipped = CountNumbersBefore(field, number);
  if (skipped == kMostSkipped) return;
  unistring next;
  for (skipped += isTaken; skipped > 0 && TakeSerialNumber(field, next, RCSerialize::kAdvance);) --skipped;
}

void KeepSerialNumbers(DBTableProxy& table, DBHeldRows const& held) {
  ForEachSerialField(table, [&](DBField const& field) {
    DBRowValues::Value last;
    for (DBHeldRow const& row : held) {
      if (row.state != DBTransaction::kNew) continue;
      if (DBRowValues::Value const value = row.Find(field.GetKey())) last = value;
    }
    DBTempDataPtr number;
    if (last && LoadHeld(table.GetFileUser(), last, field.GetDataType(), *number))
      LeadSerialNumbers(field, number->GetAsText().AsUnistring(), true);
  });
}

// A host that has begun anew may give the numbers of its new records to others. So nobody gets those up to the last one any more, but
// others who come back later have some of them: this one has only what it locks.
DBError DBTransaction::KeepNumbers(Table const& table) {
  std::uint64_t last = 0;
  for (DBHeldRow const& row : table) {
    if (row.state == kNew) last = row.row;
  }
  DBFileUser const& fileUser = table.proxy->GetFileUser();
  std::uint32_t const nobody = DBLockMgr::NextTransactionId();
  auto const reserve = [&](std::uint64_t count, HBSerialKey<9>& first) {
    return fileUser.GetHost()->ReserveRows(fileUser, nobody, table.proxy->GetTableKey(),
                                           static_cast<std::uint32_t>(count), first);
  };
  constexpr std::uint64_t kMostAtOnce = 1 << 24;  // that a host gives
  HBSerialKey<9> next;
  DBError error = reserve(1, next);
  for (std::uint64_t missing = last - std::min(next.GetValue(), last); error == 0 && missing != 0;) {
    std::uint64_t const count = std::min(missing, kMostAtOnce);
    error = reserve(count, next);
    missing -= count;
  }
  DBLockMgr::Get().KillAllLocks(DBLockUser(fileUser, nobody), fileUser.GetMainFile()->GetRemoteSerialNumber(),
                                false);
  return error;
}

// A record that its user may see only since he has made it the next host keeps back. He will refuse what has changed there, and nothing
// else of the transaction.
static bool IsShown(DBTableProxy& table, std::uint64_t row) {
  DBRecordCursor cursor(table.GetFileUser(), table.GetTableKey(), HBSerialKey<9>(row));
  cursor.SetAccessFlags(DBCursor::kInFile);
  return cursor.IsReadable();
}

// What it has from other records may be lost with these, and be somebody else's picture by now.
static bool HasPicturesOfOthers(DBTableProxy& table, DBHeldRow const& row) {
  DBFileUser& fileUser = table.GetFileUser();
  for (DBRowValues::Value const value : row) {
    DBField const field(table.GetFieldCatalog(), DBFieldSpec(value.GetKey()).GetFieldKey());
    DBTempDataPtr text;
    HBSerialKey<5> entry;
    if (field.GetDataType() == kDataContainer && LoadHeld(fileUser, value, kDataText, *text) &&
        DBData::ReadContainerKey(text->GetAsText(), entry) &&
        DBHostContainers::Get().HasAnother(*fileUser.GetMainFile(), table.GetTableKey(), entry))
      return true;
  }
  return false;
}

// Those that are others by now.
static std::set<HBSerialKey<5>> FindOthers(DBTableProxy& table,
                                           std::map<HBSerialKey<5>, std::uint64_t> const& fields,
                                           bool mayBeOlder) {
  std::set<HBSerialKey<5>> others;
  for (auto const& [key, identity] : fields) {
    if (IsAnother(DBField(table.GetFieldCatalog(), key), identity, mayBeOlder)) others.insert(key);
  }
  return others;
}

static bool HasValuesOf(std::set<HBSerialKey<5>> const& fields, DBHeldRow const& row) {
  if (fields.empty()) return false;
  for (DBRowValues::Value const value : row) {
    if (fields.contains(DBFieldSpec(value.GetKey()).GetFieldKey())) return true;
  }
  return false;
}

// A lost host may have given a number to a record that the next one doesn't have: he gives it to another, and what was begun for the
// former would belong to that. Each number is looked for once, and none where no records are lost.
static bool NamesAnother(DBFileUser& fileUser, HBSerialKey<5> const& from, HBSerialKey<5> const& to,
                         DBHeldRows const& held, std::uint64_t opening) {
  DBTableAlias const given(fileUser.GetTableAliasCatalog(), from);
  DBTableAlias const wanted(fileUser.GetTableAliasCatalog(), to);
  DBTableProxy& table = fileUser.GetTableProxy(from);
  // Those of other files are opened for nobody here, and may have silent hosts.
  if (!(wanted.GetBaseTableFileKey() == given.GetBaseTableFileKey())) return false;
  DBTableFacts::Loss const loss =
      table.GetFileUser().GetMainFile()->GetTableFacts(wanted.GetBaseTableKey()).GetLoss(opening);
  auto const way = loss.count == 0 ? nullptr : DBRelationWay::Find(fileUser, from, to);
  if (!way) return false;
  DBTableProxy& owners = fileUser.GetTableProxy(to);
  constexpr std::uint32_t kIsSerial = DBField::kEnterSerial | DBField::kEnterSerialOnCommit;
  for (DBRelationWay::Predicate const& predicate : way->GetSteps()[0].predicates) {
    DBField const number(owners.GetFieldCatalog(), predicate.wanted);
    DBField const name(table.GetFieldCatalog(), predicate.given);
    if (predicate.type != DBJoinPred::kJoinEqual || !number.HasAnyOfOptions(kIsSerial) ||
        name.HasAnyOfOptions(kIsSerial))
      continue;
    std::set<unistring> known;
    for (DBHeldRow const& row : held) {
      DBRowValues::Value const value = row.Find(predicate.given);
      DBTempDataPtr data;
      if (row.state != DBTransaction::kNew || !value ||
          !LoadHeld(table.GetFileUser(), value, name.GetDataType(), *data))
        continue;
      unistring const text = data->GetAsText().AsUnistring();
      if (text.empty() || !known.insert(text).second) continue;
      int const most = static_cast<int>(std::min<std::int64_t>(loss.count, kMostSkipped));
      if (CountNumbersBefore(number, text, most) < most) return true;
      // Those that its user has made himself are as he wants them.
      auto const related = DBRelatedSet::Create(DBRecordCursor(fileUser, from, HBSerialKey<9>(row.row)), to);
      HBSerialKey<9> first;
      if (DBRidListIter(related->GetRowIdList()).GetFirstRid(first) && first.GetValue() > loss.lastRow &&
          !owners.IsHeld(first.GetValue()))
        return true;
    }
  }
  return false;
}

// By the relationships of all files that the session has open.
static bool NamesOthers(DBTableProxy& table, DBHeldRows const& held, std::uint64_t opening) {
  for (auto const& fileUser : table.GetFileUser().GetSession().GetFileUserListCopy()) {
    for (HBSerialKey<5> const& from : DBCascader::GetOccurrences(*fileUser, table)) {
      for (auto const& [to, relation] : DBTableAlias(fileUser->GetTableAliasCatalog(), from).GetLinks()) {
        if (NamesAnother(*fileUser, from, to, held, opening)) return true;
      }
    }
  }
  return false;
}

bool DBTransaction::File::HasChangedAtHost(DBTransaction const& transaction) const {
  for (auto const& [key, table] : tables) {
    if (table.proxy->HasOwnRecords() || table.IsEmpty()) continue;
    // An older copy lacks records, too. Else the host has only begun anew, and what has another name is the same.
    bool const mayBeOlder = fileUser->GetMainFile()->GetTableFacts(key).GetLoss(opening).count != 0;
    // What was calculated follows the former definitions.
    if (GetFieldsVersion(*table.proxy) != table.fieldsVersion ||
        GetFormulasVersion(*table.proxy) != table.identities->formulas ||
        IsAnother(DBTable(fileUser->GetTableCatalog(), table.proxy->GetTableKey()), table.identities->table,
                  mayBeOlder))
      return true;
    if (table.made != 0 && NamesOthers(*table.proxy, table, opening)) return true;
    std::set<HBSerialKey<5>> const others = FindOthers(*table.proxy, table.identities->fields, mayBeOlder);
    for (DBHeldRow const& row : table) {
      if (row.state == kNotHeld) continue;
      if (HasPicturesOfOthers(*table.proxy, row)) return true;
      if (HasValuesOf(others, row)) return true;
      std::uint64_t const before =
          row.state == kNew ? 0 : transaction.GetLockedVersion(*table.proxy, row.row);
      if (transaction.mMemory->GetVersion(*table.proxy, row.row) == before) continue;
      if (row.state != kModified || IsShown(*table.proxy, row.row)) return true;
    }
  }
  return false;
}

// Nobody loses what he has entered because the file is just being copied. Who works with a record isn't waited for.
DBError DBTransaction::LockAgainAtHost(File const& file) {
  DBFileUser const& fileUser = *file.fileUser;
  DBLockUser const user(fileUser, mLockId);
  unistring const ownName = GetHolderName(fileUser);
  auto const take = [&](DBLockType type, DBLockPathPtr const& path, DBLockArgs const* args) {
    return LockPatiently(fileUser, ownName,
                         [&] { return DBLockMgr::Get().Lock(type, user, path, kNoTimeLimit, args); });
  };
  HBKey<255> changes(KNull);
  DBLockArgs const ofKnown(fileUser, &changes);
  for (auto const& [key, table] : file.tables) {
    if (table.proxy->HasOwnRecords()) continue;
    DBError error = take(kDBLockIW, RecordsPath(*table.proxy), nullptr);
    if (error == 0 && table.made != 0) error = KeepNumbers(table);
    if (error != 0) return error;
    if (file.opening != fileUser.GetMainFile()->GetIncarnationID()) KeepSerialNumbers(*table.proxy, table);
    for (DBHeldRow const& row : table) {
      if (row.state == kNotHeld) continue;
      error = take(kDBLockW, DBLock::MakePath(fileUser, RowKey(key, row.row)),
                   row.state == kNew ? nullptr : &ofKnown);
      if (error == kErrorNoRecord && row.state == kDeleted) error = 0;  // as it is to be
      if (error != 0) return error;
    }
  }
  return 0;
}

// He answers for all that he has stored when he is given nothing.
bool IsSafeAtHost(DBFileUser const& fileUser, std::uint32_t transaction) {
  HBTempPosition const nothing(fileUser.GetTempFile());
  return fileUser.GetHost()->Commit(fileUser, transaction, nothing, nothing, true) == 0;
}

std::optional<bool> WasStoredAtHost(DBFileUser const& fileUser, std::uint32_t transaction,
                                    std::uint64_t commit) {
  if (commit == 0) return false;
  HBTempPosition const records(fileUser.GetTempFile());
  HBTempPosition held(fileUser.GetTempFile());
  held.PutSwapped(KEnd, commit);
  held.Put(KStatus, nullptr, 0);
  DBError const answer = fileUser.GetHost()->Commit(fileUser, transaction, records, held, true);
  if (answer != kErrorNotUnique && answer != kErrorMissing)
    return std::nullopt;  // he is an older one, or lost
  return answer == kErrorNotUnique;
}

// What others have committed another thread may have heard and not followed yet: so the records are compared after all locks, and what
// was told until then. A host that is lost again meanwhile says nothing about them, also when another session has found him by now. One
// that was lost while it answered a commit may have stored its part. That is held no longer, whatever others refuse, or have made of it:
// its user would enter it again. One of a former release who has begun anew since doesn't know, and the records are compared. Never else: of
// two who each sell one of three, one would be taken for the other.
DBError DBTransaction::RelockRecords() {
  DBError error;
  std::vector<File*> stored;
  for (auto const& file : mFiles) {
    DBFileUser& fileUser = *file->fileUser;
    if (!fileUser.IsRemote()) continue;
    if (!fileUser.HasSession()) return kErrorFileClosed;
    DBLockUser const user(fileUser, mLockId);
    file->hostLogin = fileUser.GetHostLogin();
    for (TableUse& use : mTables) {
      if (use.fileUser.lock().get() == &fileUser)
        use.nextRow = use.endOfRows;  // his former login had the rest
    }
    std::uint64_t const commit = file->GetCommitInDoubt();
    std::optional<bool> const answer = WasStoredAtHost(fileUser, mLockId, commit);
    bool const wasStored = answer.value_or(false);
    bool const isInDoubt = commit != 0 && !(answer && file->IsKnownByHost());
    DBError refusal = error != 0 || wasStored ? error : LockAgainAtHost(*file);
    if (refusal == kErrorCancelled) {
      file->hostLogin = 0;  // nothing was compared: no commit may pass before another attempt
      return refusal;
    }
    if (refusal != kErrorHostLost) fileUser.GetHost()->TakeNews();
    bool const mayBeStored = refusal != 0 ? file->HasChanges(nullptr) : file->HasChangedAtHost(*this);
    bool const isStored = wasStored || (isInDoubt && mayBeStored && file->IsInPlace());
    bool const isLost = user.IsLost() || user.HasLostLocks(fileUser) || !fileUser.HasFile();
    if (refusal == kErrorHostLost || isLost) return kErrorHostLost;
    if (isStored && !IsSafeAtHost(fileUser, mLockId)) {
      file->hostLogin = 0;  // nor may a commit store it again
      return kErrorHostLost;
    }
    if (isStored) {
      stored.push_back(file.get());
      file->hostLogin = 0;  // as long as another host is lost no commit may store it again
    } else {
      file->mayBeStored = false;
      file->opening = fileUser.GetMainFile()->GetIncarnationID();
      if (mayBeStored) refusal.Set(kErrorLocksLost);
      error.Set(refusal);
    }
  }
  for (File* const file : stored) {
    file->mayBeStored = false;
    file->opening = file->fileUser->GetMainFile()->GetIncarnationID();
    file->hostLogin = file->fileUser->GetHostLogin();
    file->WriteOwnTables();
    file->NoteStored(nullptr);
  }
  DBError const failure = stored.empty() ? DBError() : LetGo();
  if (mRowCount == 0) Reset();
  if (error == 0 || mRowCount == 0) return failure;
  mIsInvalid = true;
  for (auto const& file : mFiles) {
    if (file->fileUser->IsRemote())
      DBLockMgr::Get().KillAllLocks(DBLockUser(*file->fileUser, mLockId),
                                    file->fileUser->GetMainFile()->GetRemoteSerialNumber(), false);
  }
  return DBLockError::WithCode(error, kErrorLocksLost);  // tells who
}

}  // namespace Velmar
