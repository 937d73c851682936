#include <algorithm>
#include <cstring>
#include <list>
#include <map>
#include <memory>
#include <optional>
#include <utility>
#include <vector>

#include "DBField.h"
#include "DBFieldCatalog.h"
#include "DBFieldSpec.h"
#include "DBFileUser.h"
#include "DBIndexTree.h"
#include "DBKeys.h"
#include "DBPrivileges.h"
#include "DBRecordCursor.h"
#include "DBRidList.h"
#include "DBSession.h"
#include "DBTable.h"
#include "DBTableProxy.h"
#include "DBTaskKind.h"
#include "DBTransaction.h"
#include "DBUserAccount.h"
#include "support/Digest.h"
#include "support/KeyStorage.h"
#include "support/Streams.h"
#include "support/Task.h"
#include "support/Thread.h"
#include "vaultine/catalog/MemberChange.h"
#include "vaultine/files/DBRowLocks.h"
#include "vaultine/files/HibernationPath.h"
#include "vaultine/locks/DBLockError.h"
#include "vaultine/locks/DBLockMgr.h"
#include "vaultine/records/TransactionRecords.h"
#include "vaultine/schema/DBTableFacts.h"
#include "vaultine/schema/RowKey.h"
#include "vaultine/values/DBRowValues.h"

namespace Velmar {

// What is left of a transaction when its session gives up its process. The stream has the number of its records, 8 bytes, and if there
// are any, a key and the number of the transaction, 4 bytes. Below [F3 05 key] of the temporary file is FE when an import has entered what
// others leave to the commit, and FD the name of a permit when there are new ones. DC is there when more has been done than its user may,
// with a digest of all, 32 bytes, for which one has to know his key. Each file has a number there, and below:
//   10  its path     FE  when it was created, 4 bytes     FD  its incarnation, 8 bytes     03  who has its locks, as others are told
//   FF  when its host was lost before he could answer a commit: the number of that one, 8 bytes, or 0 when more has been changed since
//   07 table         which one that was, 8 bytes: the begin of its name's digest, and how often it had been edited
//   0E table         its formulas, 8 bytes: the begin of their digest
//   0C table field   its next serial number, if there are new records
//   0D table field   the last new record that was made while the field entered its numbers with the commit, 8 bytes
//   57 table number  a found set that lacks records which are to be deleted: path and creation, as above, of the file in whose temporary
//                    file it lies, 04 its place there, FB its choice, 4 bytes, 05 the records
//   05 table row     a record that the transaction holds:
//       02  its state, 1 byte     FE  the record as the file had it: the begin of its digest, 8 bytes; for a new one, that of its fields
//       FD  of a copy, which record it was made of, 8 bytes
//       03 field  the types of a field that has been changed, 2 bytes, which are 0 when they could not be read
//       10 field  which one that was, 8 bytes, as of a table
//       17 field  when its user had no right of his own to enter something there
//       F0  when he had none to make, change or delete it
//       05 field  its value, as files have it     1F field  its picture or file, with all data
//       DC  a digest of the others, 16 bytes

namespace {

constexpr HBKey<2> KDigest(0xDC);
constexpr HBKey<2> kCurrentRow(0x03);  // of a set

HBKey<10> TablePath(HBAbstractKey const& table) {
  HBKey<10> path;
  path.Concat(KList, table);
  return path;
}

HBKey<10> GapsPath(HBAbstractKey const& table) {
  HBKey<10> path;
  path.Concat(HBKey<2>(0x57), table);
  return path;
}

HBKey<10> FormulasPath(HBAbstractKey const& table) {
  HBKey<10> path;
  path.Concat(KDependencies, table);
  return path;
}

HBKey<15> SerialPath(HBAbstractKey const& table, HBAbstractKey const& field) {
  HBKey<15> path;
  path.Concat(KSerialValue, table, field);
  return path;
}

HBKey<10> AwaitedPath(HBAbstractKey const& table) {
  HBKey<10> path;
  path.Concat(KAutoValue, table);
  return path;
}

// Another host may have it by now, or its user have opened it by a link. Copies, and files that were made together, only have other names.
std::shared_ptr<DBFileUser> FindFileUser(DBSession const& session, unistring const& path,
                                         std::uint32_t created) {
  std::vector<std::shared_ptr<DBFileUser>> alike;
  UniversalPath former;
  bool isDocument = false;
  bool const hasName = FindSavedPath(path, former, isDocument);
  std::uint64_t const file = hasName && !former.IsHosted() ? File(former).GetFileIdentifier() : 0;
  for (std::shared_ptr<DBFileUser> const& fileUser : session.GetFileUserListCopy()) {
    UniversalPath const now = fileUser->GetUniversalPath();
    if (fileUser->GetMainFile()->InternalCreation() != created) continue;
    bool const isSame = fileUser->IsLocal() && file != 0 && File(now).GetFileIdentifier() == file;
    if (isSame || now.GetUserEntryFormat() == former.GetUserEntryFormat()) return fileUser;
    if (fileUser->IsRemote() && hasName && now.GetName() == former.GetName()) alike.push_back(fileUser);
  }
  return alike.size() == 1 ? alike.front() : nullptr;
}

DBField GetField(DBTableProxy& table, DBFieldSpec const& spec) {
  return DBField(table.GetFieldCatalog(), spec.GetFieldKey());
}
std::uint16_t GetTypes(DBField const& field) {
  return static_cast<std::uint16_t>(field.GetFieldType() << 8 | field.GetDataType());
}
bool HasPlace(DBField const& field, std::int16_t repetition) {
  return field.Exists() && !(field.GetOptions() & (DBField::kGlobal | DBField::kUnstored)) &&
         repetition <= field.GetMaxRepetitions();
}

void AddTo(CRCContext& digest, HBPosition const& place) {
  std::vector<HBKey<255>> branches;
  place.VisitChildren([&](HBAbstractKey const& key, HBPosition::NodeState state, std::string_view value) {
    if (key == KDigest) return;
    digest.Update(key.GetKeyString(), key.Length() + 1u);
    digest.Update(value.data(), value.size());
    if (state == HBPosition::kBranchNode) branches.emplace_back(key);
  });
  for (HBKey<255> const& key : branches) {
    if (HBPosition below; below.GetAnchor(place, key)) AddTo(digest, below);
  }
}

CRC GetDigest(HBPosition const& record) {
  CRCContext digest;
  AddTo(digest, record);
  return digest.Get();
}

// With all lengths and ends, so that nothing that somebody has entered passes for a node.
void AddWhole(SHA256Context& digest, HBPosition const& place) {
  auto const add = [&](void const* bytes, std::uint64_t size) {
    digest.Update(&size, sizeof size);
    digest.Update(bytes, size);
  };
  std::vector<HBKey<255>> branches;
  place.VisitChildren([&](HBAbstractKey const& key, HBPosition::NodeState state, std::string_view value) {
    if (key == KDigest) return;
    bool const isBranch = state == HBPosition::kBranchNode;
    add(key.GetKeyString(), key.Length() + 1u);
    add(&isBranch, sizeof isBranch);
    add(value.data(), value.size());
    if (isBranch) branches.emplace_back(key);
  });
  add(nullptr, 0);
  for (HBKey<255> const& key : branches) {
    if (HBPosition below; below.GetAnchor(place, key)) AddWhole(digest, below);
  }
}

// Who can write the file where it is saved could else give himself any right.
std::optional<SHA256> GetSeal(HBPosition const& saved) {
  PasswordHash key;
  if (UserKey::Get(key) != 0) return std::nullopt;
  SHA256Context digest(key.GetBytes(), key.GetSize());
  AddWhole(digest, saved);
  return digest.Get();
}
bool IsSealed(HBPosition saved) {
  SHA256 seal;
  std::uint32_t size = 0;
  return saved.Get(KDigest, seal.GetBytes(), size, SHA256::kSize) != HBPosition::kNoNode &&
         size == SHA256::kSize && GetSeal(saved) == seal;
}

// A picture that no record has yet goes from the file with its process.
DBError SavePicture(DBTableProxy& table, DBRowValues::Value const& value, HBPosition const& pictures) {
  DBTempDataPtr picture;
  DBFileUser const& fileUser = table.GetFileUser();
  if (value.GetKind() == DBRowValues::kBytes) {
    static_cast<void>(picture->LoadBytes(fileUser, value.GetBytes(), kDataContainer));
  } else {
    static_cast<void>(picture->LoadTree(fileUser, value.GetTree(), kDataContainer, DBData::kAllParts));
  }
  picture->BindContainer(fileUser, table.GetTableKey());
  if (picture->GetBinaryData().GetCount() == 0) return fileUser.HasFile() ? DBError() : fileUser.WhyClosed();
  HBPosition place;
  place.SetAnchor(pictures, value.GetKey());
  return DBError(picture->GetBinaryData().SaveToPosition(place, true));
}

void SaveGaps(std::list<FoundSetGap>& gaps, HBPosition const& saved, HBAbstractKey const& table) {
  HBPosition all;
  HBSerialKey<5> number(0);
  for (FoundSetGap& gap : gaps) {
    std::shared_ptr<DBFileUser> const owner = gap.owner.lock();
    if (!owner || !owner->GetMainFile() || gap.rows.IsClear()) continue;
    if (!all.IsAssociated()) all.SetAnchor(saved, GapsPath(table));
    number.IncrementSerialKey(1);
    HBPosition place;
    place.SetAnchor(all, number);
    place.Put(KName, GetSavedPath(owner->GetUniversalPath()));
    place.PutSwapped(KModified, owner->GetMainFile()->InternalCreation());
    place.Put(KAlias, gap.path);
    place.PutSwapped(KDataModCount, gap.choice);
    DBRidList(place, KItems).Copy(gap.rows);
  }
}

void RestoreGaps(DBSession const& session, std::list<FoundSetGap>& gaps, HBPosition const& saved,
                 DBTableProxy const& table) {
  HBPosition all;
  if (!all.GetAnchor(saved, GapsPath(table.GetTableKey()))) return;
  for (HBKey<255> number; all.GetNext(number) != HBPosition::kNoNode;) {
    HBPosition place;
    unistring path;
    std::uint32_t created = 0;
    std::uint32_t choice = 0;
    HBKey<30> set;
    if (!place.GetAnchor(all, number) || place.Get(KAlias, set) == HBPosition::kNoNode) continue;
    place.Get(KName, path);
    place.GetSwapped(KModified, created);
    place.GetSwapped(KDataModCount, choice);
    std::shared_ptr<DBFileUser> const owner = FindFileUser(session, path, created);
    if (!owner) continue;
    DBRidList rows(place, KItems);
    gaps.emplace_back(*owner, set, choice, table.GetFileUser()).rows.Copy(rows);
  }
}

// Others must not get those of new records when this process is killed: formulas and other records may have them already. Hosts see to that
// themselves.
void SaveNumbers(DBTableProxy& table, DBHeldRows const& held, HBPosition& saved) {
  DBFileUser const& fileUser = table.GetFileUser();
  DBFile* const file = fileUser.GetMainFile();
  if (held.made == 0 || !fileUser.IsLocal() || table.HasOwnRecords()) return;
  if (!file->IsFilePaused()) table.GetFacts().StoreRowIds(file, table.GetTableKey());
  // Without the lock of who changes fields or copies the file: nobody waits for them who falls asleep.
  ForEachSerialField(table, [&](DBField const& field) {
    HBKey<30> path;
    HBPosition place;
    unistring next;
    path.Concat(table.GetTableKey(), KCatalog, KItems, field.GetKey());
    if (place.GetAnchor(file, path) && place.Get(KSerialValue, next) != HBPosition::kNoNode)
      saved.Put(SerialPath(table.GetTableKey(), field.GetKey()), next);
  });
}

// By field, the last new record that is to have a number of it.
using Awaited = std::map<HBSerialKey<5>, std::uint64_t>;

void SaveAwaited(Awaited const& awaited, HBPosition const& saved, HBAbstractKey const& table) {
  HBPosition fields;
  if (!awaited.empty()) fields.SetAnchor(saved, AwaitedPath(table));
  for (auto const& [field, last] : awaited) fields.PutSwapped(field, last);
}

void RestoreAwaited(Awaited& awaited, HBPosition const& saved, HBAbstractKey const& table,
                    std::map<std::uint64_t, std::uint64_t> const& moved) {
  HBPosition fields;
  std::uint64_t last = 0;
  if (!fields.GetAnchor(saved, AwaitedPath(table))) return;
  for (HBKey<255> field; fields.GetNextSwapped(field, last);) {
    std::uint64_t& now = awaited[HBSerialKey<5>(field)];
    now = last;
    for (auto const& [former, row] : moved) {
      if (former <= last) now = std::max(now, row);
    }
  }
}

// While an index can't be built, as when somebody edits its field.
bool IsInRecords(DBRecordCursor const& record, DBField const& field, HBAbstractKey const& key) {
  DBTableProxy const& table = record.GetTableProxy();
  DBRecordCursor other(table.GetFileUser(), table.GetTableKey());
  other.SetAccessFlags(kAsEngine | DBCursor::kInFile);
  HBKey<255> known;
  while (other.GetNext()) {
    DBTempDataPtr number;
    if (other.GetData(*number, DBFieldSpec(other.GetTableAliasKey(), field.GetKey()), field) != 0) continue;
    DBMetaTree::MakeIndexKey(known, *number, field);
    if (known == key) return true;
  }
  return false;
}

// A new record is in no index before its commit. One of a source has another row number after each sleep, and that tells nothing.
bool HasNumberOfAnother(DBRecordCursor const& record) {
  if (record.GetTableProxy().IsForeignTable()) return false;
  bool isFound = false;
  ForEachSerialField(record.GetTableProxy(), [&](DBField const& field) {
    DBTempDataPtr number;
    if (record.GetData(*number, DBFieldSpec(record.GetTableAliasKey(), field.GetKey()), field) != 0 ||
        number->IsEmpty())  // the commit enters it
      return;
    HBKey<255> key;
    HBPosition entries;
    DBRidList rows(false);
    DBField indexed(field.GetFieldCatalog(), field.GetKey());
    DBMetaTree::MakeIndexKey(key, *number, field);
    DBError const error = DBIndexTree::Open(entries, indexed, DBIndexTree::kByValue);
    if (error == 0) {
      isFound |= rows.Initialize(entries, key, false);
    } else if (error != kErrorNoIndex) {
      isFound = isFound || IsInRecords(record, field, key);
    }
  });
  return isFound;
}

// What a copy has of its original its user need not be allowed to enter.
void RemoveCopied(DBTableProxy& table, std::uint64_t original, HBPosition record,
                  std::vector<HBKey<10>>& fields) {
  HBKey<15> path;
  path.Concat(table.GetTableKey(), KItems);
  HBPosition records;
  std::string stored;
  std::string saved;
  if (!records.GetAnchor(table.GetFileUser().GetMainFile(), path) ||
      !records.ReadTree(HBSerialKey<9>(original), stored, SIZE_MAX) ||
      !record.ReadTree(KItems, saved, SIZE_MAX))
    return;
  DBRowValues theirs;
  DBRowValues own;
  theirs.LookAt(stored);
  own.LookAt(saved);
  std::erase_if(fields, [&](HBKey<10> const& key) {
    DBRowValues::Value const value = own.Find(key);
    DBRowValues::Value const former = theirs.Find(key);
    return value && former && value.GetTree() == former.GetTree();
  });
}

}  // namespace

// --- Permits -----------------------------------------------------------------------------------------------

// Each is a file of one byte, and an empty one when it is spent: so a full disk keeps none, and a power cut brings none back.
static UniversalPath GetPermitPath(unistring const& name) {
  return Directory::GetTemporaryDirectory().MakeUniversalPath(name + unistring(kTempFileExtension));
}

DBError CommitPermits::Add(unistring& name) {
  name = MakeSavedName();
  File permit(GetPermitPath(name));
  Error error = permit.Create();
  if (error == 0) error = permit.Open(File::kPermissionReadWrite);
  if (error == 0) error = permit.SetEOF(1);
  if (error == 0) error = permit.Flush(true);
  if (error == 0) mNames.push_back(name);
  return DBError(error);
}

bool CommitPermits::IsValid(unistring const& name) {
  std::int64_t size = 0;
  return File(GetPermitPath(name)).GetFileSize(size) == 0 && size != 0;
}

void CommitPermits::Set(bool areValid) const {
  for (unistring const& name : mNames) {
    File permit(GetPermitPath(name));
    Error error = permit.Open(File::kPermissionReadWrite);
    if (error == 0) error = permit.SetEOF(areValid);
    if (error == 0) error = permit.Flush(false);
    if (error != 0 && !areValid) static_cast<void>(permit.Delete());
  }
}

// Who held its records.
struct DBTransaction::Former {
  unistring name;
  bool isOfThisOpening = false;  // of the file
  bool mayHaveStored = false;    // at a host
  bool hadMoreRights = false;    // than his own
};

// --- Saving ------------------------------------------------------------------------------------------------

namespace {

// Whether its user will get the record again by the rules of his set. They are about what the file has of it. A host judges himself, and
// nobody who falls asleep waits for his answers.
bool MayHoldAgain(DBAccess const& own, DBTableProxy const& table, DBHeldRow const& held) {
  if (held.state == DBTransaction::kNew)
    return own.GetRowAccessLevel(DBAccess::kCreate) == DBAccess::kAllRows;
  DBFileUser& fileUser = table.GetFileUser();
  DBRecordCursor stored(fileUser, table.GetTableKey(), HBSerialKey<9>(held.row));
  stored.SetAccessFlags(kAsEngine | DBCursor::kInFile);
  bool const asksRules = fileUser.IsLocal() && !table.HasOwnRecords();
  auto const allows = [&](DBAccess::Selector right) {
    return asksRules ? own.AllowsRow(right, stored) : own.GetRowAccessLevel(right) != DBAccess::kNoRows;
  };
  return held.state == DBTransaction::kDeleted ? allows(DBAccess::kDelete)
                                               : allows(DBAccess::kView) && allows(DBAccess::kEdit);
}

// A script may have more rights than the account for which it runs, and have them just now. Whoever has made a record may finish it, whatever
// the rules say, and nobody knows after his sleep that he has. True: there was more than his rights allow.
bool NoteMoreRights(DBTableProxy const& table, DBHeldRow const& held, HBPosition& record) {
  DBFileUser const& fileUser = table.GetFileUser();
  if (!fileUser.HasFile()) return false;
  DBPrivileges const own(fileUser, DBUserAccount(fileUser, fileUser.GetUserAccountKey()).GetPrivilegesKey());
  if (!own.Exists() || own.GetKey() == DBPrivileges::KFullAccess()) return false;
  bool const mayHold = MayHoldAgain(own.GetTableAccess(table.GetTableKey()), table, held);
  if (!mayHold) record.Put(KFlags, nullptr, 0);
  HBPosition notes;
  for (DBRowValues::Value const value : held) {
    HBSerialKey<5> field;
    DBFieldSpec::StripRepetition(value.GetKey(), field);
    if (own.GetFieldAccess(table.GetTableKey(), field) == DBAccessLevel::kReadWrite) continue;
    if (!notes.IsAssociated()) notes.SetAnchor(record, KAccess);
    notes.Put(value.GetKey(), nullptr, 0);
  }
  return !mayHold || notes.IsAssociated();
}

}  // namespace

void DBTransaction::SaveForHibernation(DBFileUser& fileUser, SwapOStream& out) {
  // It goes with the cursors of the import. What can't be done now keeps its record from being committed.
  for (auto const& file : mFiles) static_cast<void>(file->FinishImport(*this));
  // A record of an external source can't be held again, which matters only where something was entered.
  auto const isSaved = [](DBTableProxy const& table, DBHeldRow const& held) {
    bool const isNeeded = !table.IsForeignTable() || held.state != kModified || !held.IsEmpty();
    return isNeeded && !static_cast<Table const&>(held.rows).isStored;
  };
  auto const isInDoubt = [this](auto const& file) {
    auto const sources = file->GetSources();
    return std::any_of(sources.begin(), sources.end(),
                       [this](auto const& source) { return source->MayHaveSaved(mId); });
  };
  std::int64_t count = 0;
  bool needsPermit = false;
  ForEachHeld([&](DBTableProxy& table, DBHeldRow const& held) {
    count += isSaved(table, held);
    needsPermit = needsPermit || held.state == kNew;
  });
  // One that is missing: sleep makes nothing good that others have changed, or that is only half there, and only this process can ask a lost
  // source what it has saved.
  if (mIsInvalid || mMemory->halves != 0 || std::any_of(mFiles.begin(), mFiles.end(), isInDoubt)) ++count;
  out.Put(count);
  if (count == 0) return;
  DBError error = Calculate();
  HBKey<10> key;
  fileUser.GetTempFile()->GetNextTempKey(key);
  HBPosition files;
  files.SetAnchor(fileUser.GetTempFile(), HibernationPath(KItems, key));
  if (mDefersDependencies) files.Put(KModified, nullptr, 0);
  if (unistring permit; needsPermit) {
    error.Set(mMemory->permits.Add(permit));
    files.Put(KIncarnationID, permit);
  }
  HBSerialKey<5> number(0);
  DBFileUser const* last = nullptr;
  DBTableProxy const* lastTable = nullptr;
  HBPosition saved;
  bool hadMoreRights = false;
  ForEachHeld([&](DBTableProxy& table, DBHeldRow const& held) {
    if (!isSaved(table, held)) return;
    DBFileUser& user = table.GetFileUser();
    if (&user != last) {
      number.IncrementSerialKey(1);
      saved.SetAnchor(files, number);
      saved.Put(KName, GetSavedPath(user.GetUniversalPath()));
      saved.PutSwapped(KModified, user.GetMainFile()->InternalCreation());
      saved.PutSwapped(KIncarnationID, user.GetMainFile()->GetIncarnationID());
      saved.Put(KDescription, GetHolderName(user));
      for (auto const& file : mFiles) {
        if (file->fileUser.get() == &user && file->IsCommitInDoubt())
          saved.PutSwapped(KEnd, file->GetCommitInDoubt());
      }
      last = &user;
    }
    if (std::exchange(lastTable, &table) != &table && user.HasFile()) {
      saved.PutSwapped(TablePath(table.GetTableKey()),
                       GetIdentity(DBTable(user.GetTableCatalog(), table.GetTableKey())));
      saved.PutSwapped(FormulasPath(table.GetTableKey()), GetFormulasVersion(table));
      SaveGaps(static_cast<Table&>(held.rows).gaps, saved, table.GetTableKey());
      SaveNumbers(table, held.rows, saved);
      SaveAwaited(static_cast<Table&>(held.rows).awaited, saved, table.GetTableKey());
    }
    HBKey<30> path;
    path.Concat(KItems, table.GetTableKey(), HBSerialKey<9>(held.row));
    HBPosition record;
    record.SetAnchor(saved, path);
    record.PutSwapped(KType, held.state);
    if (held.source != 0) record.PutSwapped(KIncarnationID, held.source);
    if (held.hasNumbers) record.Put(KSerialValue, nullptr, 0);
    auto const& rows = static_cast<Table const&>(held.rows);
    rows.PutUncalculated(record, KDeferred, held);
    std::uint64_t const fields = rows.fieldsVersion;
    record.PutSwapped(KModified, held.state != kNew ? GetLockedVersion(table, held.row)
                                 : fields != 0      ? fields
                                                    : GetCalculator(held).GetFieldsVersion(table));
    hadMoreRights |= NoteMoreRights(table, held, record);
    DBError const saved = SaveRow(table, held, record);
    if (user.HasFile()) error.Set(saved);
    // Without what a lost host has of it, it can be read again, but not committed.
    bool const isFollowed = !rows.unfinished.contains(held.row) && !rows.unfollowed.contains(held.row);
    if (saved == 0 && !held.hasStale && isFollowed)
      record.Put(KDigest, GetDigest(record).GetBytes(), CRC::kSize);
  });
  if (std::optional<SHA256> const seal = hadMoreRights ? GetSeal(files) : std::nullopt)
    files.Put(KDigest, seal->GetBytes(), SHA256::kSize);
  out.PutKey(key.GetKeyString()).Put(mLockId);
  if (error != 0) out.SetFailed();
}

DBError DBTransaction::SaveRow(DBTableProxy& table, DBHeldRow const& held, HBPosition const& record) {
  HBPosition types;
  HBPosition identities;
  HBPosition values;
  HBPosition pictures;
  types.SetAnchor(record, KCatalog);
  identities.SetAnchor(record, KName);
  values.SetAnchor(record, KItems);
  DBError error;
  for (DBRowValues::Value const value : held) {
    HBKey<10> const field = value.GetKey();
    DBField const definition = GetField(table, DBFieldSpec(HBKey<15>(field)));
    std::uint16_t const type = GetTypes(definition);
    types.PutSwapped(field, type);
    if (table.GetFileUser().HasFile()) identities.PutSwapped(field, GetIdentity(definition));
    if (value.GetKind() == DBRowValues::kDeleted) continue;
    if (value.GetKind() == DBRowValues::kInFile) {
      HBKey<255> copy;
      copy.Concat(table.GetCopyPath(held.row), field);
      if (!values.CopyFrom(HBPosition(table.GetFileUser().GetTempFile(), KNull), copy, field, 0, nullptr))
        return kErrorReadWrite;
      continue;
    }
    values.PutTrees(value.GetTree());
    if (static_cast<DBDataType>(type & 0xFF) != kDataContainer) continue;
    pictures.SetAnchor(record, KLibrary);
    error.Set(SavePicture(table, value, pictures));
  }
  return error;
}

// --- Restoring ---------------------------------------------------------------------------------------------

namespace {

// New records that had to get other numbers stay in the found sets of their session, and whoever stood on one comes back to it: others have
// the former numbers. Tables of other files may have the same key. Another transaction's record may still stand there with such a number.
void MoveInSets(DBFileUser const& fileUser, DBTableProxy const& table,
                std::map<std::uint64_t, std::uint64_t> const& moved) {
  HBPosition places(fileUser.GetTempFile(), KNull);
  for (HBKey<255> place; places.GetNext(place) != HBPosition::kNoNode;) {
    HBKey<10> path;
    path.Concat(place, KList);
    HBPosition sets;
    if (!IsBaseTableKey(place) || !sets.GetAnchor(fileUser.GetTempFile(), path)) continue;
    for (HBKey<255> key; sets.GetNext(key) != HBPosition::kNoNode;) {
      HBPosition set;
      HBSerialKey<5> found;  // which a set of requests lacks
      if (!set.GetAnchor(sets, key) || set.Get(KAlias, found) == HBPosition::kNoNode ||
          &fileUser.GetTableProxy(found) != &table)
        continue;
      DBRidList rows(set, KItems);
      std::vector<std::uint64_t> now;
      for (auto const& [former, number] : moved) {
        if (rows.Remove(HBSerialKey<9>(former))) now.push_back(number);
      }
      HBSerialKey<9> current;
      if (set.Get(kCurrentRow, current) != HBPosition::kNoNode && !set.NodeExists(KHasMoved)) {
        if (auto const found = moved.find(current.GetValue()); found != moved.end()) {
          set.Put(kCurrentRow, HBSerialKey<9>(found->second));
          set.Put(KHasMoved, nullptr, 0);
        }
      }
      if (!now.empty()) DBRidList(set, KMovedRows).Add(now);
    }
  }
}

}  // namespace

// Whatever is wrong, all that can be read is held again: its user sees what he has entered, and can take it elsewhere.
DBError DBTransaction::RestoreFromHibernation(DBFileUser& fileUser, SwapIStream& in) {
  Abort();
  auto count = in.Get<std::int64_t>();
  if (in.HasFailed()) return kErrorMissing;
  if (count <= 0) return 0;
  unsigned char key[32] = {};
  in.GetKey(key, sizeof key);
  in.Get<std::uint32_t>();  // others may have this number by now
  HBPosition files;
  if (!in.HasFailed()) files.GetAnchor(fileUser.GetTempFile(), HibernationPath(KItems, HBKey<40>(key)));
  mDefersDependencies = files.IsAssociated() && HBPosition(files).NodeExists(KModified);
  bool const hadMoreRights = files.IsAssociated() && IsSealed(files);
  unistring permit;
  bool const isCommitted = files.IsAssociated() &&
                           HBPosition(files).Get(KIncarnationID, permit) != HBPosition::kNoNode &&
                           !CommitPermits::IsValid(permit);
  DBError error;
  HBKey<255> number;
  while (files.GetNext(number) != HBPosition::kNoNode) {
    HBPosition saved;
    HBPosition tables;
    unistring path;
    Former former;
    std::uint32_t created = 0;
    std::uint64_t incarnation = 0;
    if (!saved.GetAnchor(files, number) || !tables.GetAnchor(saved, KItems)) continue;
    saved.Get(KName, path);
    saved.GetSwapped(KModified, created);
    saved.GetSwapped(KIncarnationID, incarnation);
    saved.Get(KDescription, former.name);
    std::shared_ptr<DBFileUser> const user = FindFileUser(fileUser.GetSession(), path, created);
    if (!user) continue;
    former.isOfThisOpening = user->GetMainFile()->GetIncarnationID() == incarnation;
    former.mayHaveStored = saved.NodeExists(KEnd);
    former.hadMoreRights = hadMoreRights;
    std::uint64_t commit = 0;
    saved.GetSwapped(KEnd, commit);
    bool const isStored = user->IsRemote() && WasStoredAtHost(*user, mLockId, commit) == true;
    if (isStored && !IsSafeAtHost(*user, mLockId))
      error.Set(user->HasFile() ? kErrorDiskFull : kErrorHostLost);  // another attempt asks again
    for (HBKey<255> table; tables.GetNext(table) != HBPosition::kNoNode;) {
      std::uint64_t identity = 0;
      if (saved.GetSwapped(TablePath(table), identity) &&
          IsAnother(DBTable(user->GetTableCatalog(), table), identity))
        continue;
      DBRecordCursor cursor(*user, HBSerialKey<5>(table));
      HBPosition rows;
      if (cursor.GetTableProxy().GetStatus() != 0 || !rows.GetAnchor(tables, table)) continue;
      if (isStored && !cursor.GetTableProxy().HasOwnRecords()) {
        rows.VisitChildren([&](auto const&, auto, auto) { --count; });
      } else {
        RestoreTable(cursor, saved, rows, former, error);
      }
    }
  }
  if (isCommitted && count != 0) error.Set(kErrorLocksLost);  // its session has gone on after all
  if (error == 0 && mRowCount != count) error = kErrorMissing;
  if (error == 0) return 0;
  // A picture whose folder takes none now would be gone.
  bool const mayTryAgain = error == kErrorDiskFull || error == kErrorCannotStoreFile ||
                           error == kErrorCancelled || error == kErrorTableInUse ||
                           error == kErrorSchemaInUse;
  if (mayTryAgain && fileUser.GetSession().PostponeRestoring(error)) {
    Abort();
    return error;
  }
  mIsInvalid = true;
  ReleaseTables(kOfAll);
  return DBLockError::WithCode(error, kErrorLocksLost);
}

void DBTransaction::RestoreTable(DBRecordCursor& cursor, HBPosition& saved, HBPosition& rows,
                                 Former const& former, DBError& error) {
  DBFileUser& user = cursor.GetAliasFileUser();
  DBSession& session = user.GetSession();
  DBTableProxy& proxy = cursor.GetTableProxy();
  if (std::uint64_t formulas = 0;
      saved.GetSwapped(FormulasPath(proxy.GetTableKey()), formulas) && formulas != GetFormulasVersion(proxy))
    error.Set(kErrorLocksLost);
  std::map<std::uint64_t, std::uint64_t> moved;
  for (HBKey<255> row; rows.GetNext(row) != HBPosition::kNoNode;) {
    HBPosition record;
    if (!record.GetAnchor(rows, row)) continue;
    HBSerialKey<9> const number(row);
    cursor.Set(number);
    RestoreRow(cursor, record, former, error);
    if (!(cursor.GetRowKey() == number)) moved[number.GetValue()] = cursor.GetRowKey().GetValue();
  }
  for (std::shared_ptr<DBFileUser> const& open : session.GetFileUserListCopy()) {
    if (!moved.empty()) MoveInSets(*open, proxy, moved);
  }
  if (DBHeldRow* const held = Find(cursor)) {
    Table& restored = static_cast<Table&>(held->rows);
    ForEachSerialField(proxy, [&](DBField const& field) {
      unistring next;
      if (saved.Get(SerialPath(proxy.GetTableKey(), field.GetKey()), next) != HBPosition::kNoNode)
        LeadSerialNumbers(field, next, false);
    });
    RestoreAwaited(restored.awaited, saved, proxy.GetTableKey(), moved);
    RestoreGaps(session, restored.gaps, saved, proxy);
    // A host that has begun anew may not know which numbers are taken.
    if (user.IsRemote() && !former.isOfThisOpening) KeepSerialNumbers(proxy, restored);
    for (DBHeldRow const& row : restored) {
      if (row.state != kDeleted) restored.FillGaps(HBSerialKey<9>(row.row));
    }
  }
}

// After the first error nobody's record is locked any more.
void DBTransaction::RestoreRow(DBRecordCursor& cursor, HBPosition& record, Former const& former,
                               DBError& error) {
  std::uint8_t state = 0;
  std::uint64_t version = 0;
  if (!record.GetSwapped(KType, state) || !record.GetSwapped(KModified, version)) return;
  CRC digest;
  std::uint32_t size = 0;
  record.Get(KDigest, digest.GetBytes(), size, CRC::kSize);
  if (!(digest == GetDigest(record))) error.Set(kErrorMissing);  // damaged: it can be read, but not committed
  // Whatever else stands there somebody has written who wants them.
  if (!former.hadMoreRights) {
    record.Delete(KFlags);
    record.Delete(KAccess);
  }
  std::uint64_t const own = cursor.GetRowKey().GetValue();
  std::uint16_t const flags = cursor.GetAccessFlags();
  if (record.NodeExists(KFlags)) cursor.SetAccessFlags(flags | DBCursor::kIgnorePrivileges);
  if (state == kNew) {
    auto const take = [&] { return TakeRowNumber(cursor, former); };
    error.Set(error == 0 ? LockPatiently(cursor.GetRecordFileUser(), former.name, take) : take());
    // Others may have changed it since, or deleted it.
    if (former.mayHaveStored && cursor.GetRowKey().GetValue() != own) error.Set(kErrorLocksLost);
  } else if (error == 0) {
    error = LockAgain(cursor, state == kDeleted, former);
    if (error == 0 && GetLockedVersion(cursor.GetTableProxy(), cursor.GetRowKey().GetValue()) != version)
      error = kErrorLocksLost;
  }
  cursor.SetAccessFlags(flags);
  if (state == kDeleted) {
    if (error == 0) return DeleteHeld(cursor, {cursor.GetRowKey().GetValue()});
    if (!Find(cursor) && cursor.RowExists()) AddRow(cursor, kModified);
    return;
  }
  DBHeldRow* const locked = Find(cursor);
  // When somebody has deleted it, or its user may not see it any more, what he has entered is all there is of the record. A new one that
  // gets no number may have that of another one by now.
  bool const hasOthers = !locked && state != kNew && cursor.RowExists() && cursor.IsReadable();
  DBHeldRow& held = locked ? *locked : AddRow(cursor, hasOthers ? kModified : kNew);
  held.isImported = mDefersDependencies;
  if (state == kNew) {
    FindUse(cursor.GetTableProxy()).keyLogins.clear();  // the one that was reserved is taken
    record.GetSwapped(KIncarnationID, held.source);
    held.hasNumbers = record.NodeExists(KSerialValue);
    // What was calculated follows the former definitions.
    if (version != 0 && version != GetCalculator(held).GetFieldsVersion(cursor.GetTableProxy()))
      error.Set(kErrorLocksLost);
    DBAccess::NoteCreatedRow(cursor.GetRecordFileUser(), cursor.GetTableProxy().GetTableKey(),
                             cursor.GetRowKey());
    cursor.GetTableProxy().ExtendRecordSets(cursor.GetRowKey());
  }
  error.Set(RestoreValues(cursor, held, record));
  HBPosition missing;
  HBKey<255> key;
  for (bool more = missing.GetAnchor(record, KDeferred);
       more && missing.GetNext(key) != HBPosition::kNoNode;) {
    if (GetField(cursor.GetTableProxy(), DBFieldSpec(HBKey<15>(key))).GetFieldType() ==
        DBField::kCalculation) {
      held.NoteMissingFunction(key);
    } else {
      held.LeaveToHost(key);
    }
  }
  // An older copy of the file may have given its numbers to others.
  if (held.row != own && !held.IsEmpty() && HasNumberOfAnother(cursor)) error.Set(kErrorLocksLost);
}

// Fields may have got other definitions. What was entered is changed like what records have; where that is lost, or has no place any
// more, the answer tells so.
DBError DBTransaction::RestoreValues(DBRecordCursor& cursor, DBHeldRow& held, HBPosition const& record) {
  HBPosition types;
  HBPosition identities;
  HBPosition values;
  HBPosition pictures;
  std::vector<HBKey<10>> fields;
  std::vector<HBKey<10>> unchanged;
  DBError error;
  pictures.GetAnchor(record, KLibrary);
  identities.GetAnchor(record, KName);
  if (!types.GetAnchor(record, KCatalog) || !values.GetAnchor(record, KItems)) return kErrorMissing;
  std::uint16_t type = 0;
  for (HBKey<255> key; types.GetNextSwapped(key, type);) {
    DBFieldSpec const spec{HBKey<15>(key)};
    DBField const field = GetField(cursor.GetTableProxy(), spec);
    bool const isKnown = type != 0;  // a file that was lost had not shown it
    bool const isSame = GetTypes(field) == type || (!isKnown && field.GetDataType() != kDataContainer);
    bool const isEntered = type >> 8 == DBField::kDataField && field.GetFieldType() == DBField::kDataField;
    std::uint64_t identity = 0;
    bool const isAnother =
        identities.IsAssociated() && identities.GetSwapped(key, identity) && IsAnother(field, identity);
    HBPosition picture;
    if (!HasPlace(field, spec.GetRepetition()) || isAnother || !(isSame || isEntered)) {
      error.Set(kErrorLocksLost);
      continue;
    }
    if (!isKnown) error.Set(kErrorLocksLost);
    fields.emplace_back(key);
    if (pictures.IsAssociated() && picture.GetAnchor(pictures, key)) {
      DBTempDataPtr value;
      error.Set(DBError(value->GetBinaryData(true).Load(picture)));
      error.Set(cursor.StoreValue(held, *value, key, field.GetDataType()));
      if (!isSame) error.Set(kErrorLocksLost);  // no other type can keep it
    } else if (isSame || !HBPosition(values).NodeExists(key)) {
      unchanged.emplace_back(key);
    } else {
      DBTempDataPtr value;
      error.Set(value->Load(cursor.GetRecordFileUser(), HBPosition(values), key,
                            static_cast<DBDataType>(type & 0xFF), DBData::kAllParts, KUnknown));
      error.Set(cursor.ValidateData(*this, *value, field, spec, nullptr, false));
      error.Set(cursor.StoreValue(held, *value, key, field.GetDataType()));
    }
  }
  std::vector<HBKey<10>> entered(fields);
  if (held.source != 0) RemoveCopied(cursor.GetTableProxy(), held.source, record, entered);
  if (HBPosition byScripts; byScripts.GetAnchor(record, KAccess))
    std::erase_if(entered, [&](HBKey<10> const& key) { return byScripts.NodeExists(key); });
  error.Set(CheckFields(cursor, entered));
  error.Set(TakeValues(cursor, held, record, KItems, unchanged));
  return error;
}

// The one that it had, unless somebody else may have got that since.
DBError DBTransaction::TakeRowNumber(DBRecordCursor& cursor, Former const& former) {
  constexpr std::uint64_t kMostSkipped = 1000;
  DBTableProxy& table = cursor.GetTableProxy();
  DBFileUser const& fileUser = table.GetFileUser();
  std::uint64_t const own = cursor.GetRowKey().GetValue();
  HBSerialKey<9> next;
  if (table.IsForeignTable()) {  // whose rows have other numbers in each session
    DBError error = cursor.GetCreateAccess();
    if (error == 0) error = LockTable(table);
    if (error == 0) error = cursor.ReserveRows(*this, next, 1);
    if (error == 0) cursor.Set(next);
    return error;
  }
  DBError error = cursor.CreateKeys(*this, next, 1);
  if (error != 0 || next.GetValue() == own) return error;
  if (next.GetValue() < own && own - next.GetValue() <= kMostSkipped) {
    auto const missing = static_cast<std::uint32_t>(own - next.GetValue());
    error = cursor.CreateKeys(*this, next, missing);
    next = HBSerialKey<9>(next.GetValue() + missing - 1);
  } else if (own < next.GetValue() && !cursor.RowExists() &&
             (fileUser.IsRemote() || former.isOfThisOpening || own <= table.GetFacts().GetLastRowBefore())) {
    DBError const locked = DBLockMgr::Get().Lock(kDBLockW, DBLockUser(fileUser, mLockId),
                                                 DBLock::MakePath(fileUser, cursor.GetKeyPath()), 0, nullptr);
    if (locked == 0) table.GetRowLocks().NoteMoved(own, mId);
    if (locked == 0 || locked == kErrorDiskFull) return locked;
  }
  if (error == 0) cursor.Set(next);
  return error;
}

DBError DBTransaction::LockAgain(DBRecordCursor& cursor, bool toDelete, Former const& former) {
  if (cursor.GetTableProxy().IsForeignTable())
    return kErrorLocksLost;  // its records have other numbers by now
  return LockPatiently(cursor.GetRecordFileUser(), former.name, [&] {
    return cursor.HoldRow(*this, toDelete ? DBRecordCursor::kToDelete : DBRecordCursor::kToChangeAtOnce);
  });
}

// --- At hosts ----------------------------------------------------------------------------------------------

unistring DBTransaction::GetHolderName(DBFileUser const& fileUser) {
  DBLockError own(0);
  own.AppendUser(fileUser.GetSession().GetShortSessionName(),
                 fileUser.GetAuthenticationInfo().GetUserNameW());
  return own.GetUserNameList();
}

// The host may not have noticed yet that the connection is gone which had the lock before: one that was cut off in silence keeps its
// locks for two minutes. And a change of fields, which has all records for itself while it is written into them, goes by, too.
DBError DBTransaction::LockPatiently(DBFileUser const& fileUser, unistring const& formerHolder,
                                     std::function<DBError()> const& lock) {
  constexpr std::uint32_t kPause = 50;
  constexpr std::uint32_t kMost = 130000;  // milliseconds
  Task task(kRestoringSession, Task::kCancellable, 0, 0);
  task.Begin();
  for (Tick const start = Tick::CurrentTick();; Thread::Sleep(kPause)) {
    DBError const error = lock();
    DBLockError conflict(0);
    bool const isOwn =
        fileUser.IsRemote() && conflict.Retrieve(error) && conflict.GetUserNameList() == formerHolder;
    bool const isOfTable = error == kErrorTableInUse || error == kErrorSchemaInUse;
    if (!(isOwn || isOfTable) || start.DiffCurrentmSecs() >= kMost) return error;
    if (!task.Continue()) return task.GetError();  // nobody else has it
  }
}

}  // namespace Velmar
