#include "DBCatalogMember.h"

#include <algorithm>
#include <optional>

#include "DBCatalog.h"
#include "DBFileUser.h"
#include "DBResource.h"
#include "support/MemoryReserve.h"
#include "support/StackObjects.h"
#include "support/Unicode.h"
#include "vaultine/catalog/DBCatalogList.h"
#include "vaultine/catalog/DBObjectTags.h"
#include "vaultine/catalog/PassingEdit.h"
#include "vaultine/catalog/Patience.h"
#include "vaultine/frame/ResourceKeys.h"
#include "vaultine/locks/DBBundleLock.h"
#include "vaultine/storage/HBTranLogSeam.h"
#include "vaultine/storage/HBWholeChange.h"

namespace Velmar {

unistring const DBCatalogMember::FolderEndName = u"--";

DBCatalogMember::DBCatalogMember(DBCatalog& catalog, HBAbstractKey const& key)
    : DBCatalogCommon(key), mCatalog(&catalog) {
  std::lock_guard const lock(catalog.mMembersMutex);
  catalog.mMembers.insert(this);
  StackObjects::Note(this);
}

// A catalog may go first; it then forgets its members.
DBCatalogMember::~DBCatalogMember() {
  StackObjects::Forget(this);
  if (!mCatalog) return;
  std::lock_guard const lock(mCatalog->mMembersMutex);
  mCatalog->mMembers.erase(this);
}

DBFileUser& DBCatalogMember::GetFileUser() const { return mCatalog->GetFileUser(); }

DBCatalogCommon::AccessMode DBCatalogMember::GetAccessMode() const {
  AccessMode const mode = DBCatalogCommon::GetAccessMode();
  return mode == kAccessNormal ? mCatalog->GetAccessMode() : mode;
}

DBBundleLock* DBCatalogMember::GetLock() const { return mLock ? mLock.get() : mCatalog->GetLock(); }
unistring DBCatalogMember::GetCatalogName() const {
  return DBCatalog::GetCatalogName(mCatalog->GetCatalogKeyPath(), true);
}

// Nested openings work on copies under their level, a key of four bytes in front of the member's.
void DBCatalogMember::GetPath(HBAbstractKey& path, HBAbstractKey const& list) const {
  path = mCatalog->GetCatalogKeyPath();
  path.Append(list);
  if (mLevel > 0) path.Append(HBInt32Key(mLevel));
  path.Append(GetKey());
}

void DBCatalogMember::GetKeyPath(HBAbstractKey& path) const {
  GetPath(path, mInCatalogLock ? KModified : KItems);
}

HBKey<30> DBCatalogMember::GetStoredPath() const {
  HBKey<30> path;
  path.Concat(mCatalog->GetCatalogKeyPath(), KItems, GetKey());
  return path;
}

HBPosition DBCatalogMember::GetRoot() const {
  bool const isInCatalog =
      !mLock && !mInCatalogLock && mCatalog->IsOpen() && DBCatalogCommon::GetAccessMode() == kAccessNormal;
  return isInCatalog ? mCatalog->GetMemberRoot(GetKey()) : DBCatalogCommon::GetRoot();
}

bool DBCatalogMember::Exists() const {
  HBPosition position;
  return !(GetKey() == KUnknown) && GetDataPos(position);
}

bool DBCatalogMember::IsTouched(HBAbstractKey const& path) const {
  HBKey<255> own;
  GetKeyPath(own);
  return own.Contains(path);
}

void DBCatalogMember::ClearCachedData() { mFlagsAreLoaded = mPrivateFlagsAreLoaded = false; }

// --- Opening and committing --------------------------------------------------------------------------------

DBError DBCatalogMember::Open(bool ignoreCheckOut) {
  if (PassingEdit::IsAround(*mCatalog) || Committing::IsAround(*this)) return kErrorLockConflict;
  if (mCatalog->LocksAllMembers() && !mCatalog->IsOpen()) return kErrorNotOpenForChange;
  if (!ignoreCheckOut && !IsNew() && IsCheckedOut()) {
    GetFileUser().FollowSchema();  // somebody may have checked it in since
    if (IsCheckedOut()) return kErrorCheckedOut;
  }
  MemoryReserve const reserve;  // half an edit would count as one
  if (!IsOpen()) {
    if (DBError const error = DoOpen(); error != 0) return error;
    HoldKey();
    if (ignoreCheckOut || mIsNew || !IsCheckedOut()) return 0;
    Close();  // somebody who had it until now has checked it out
    return kErrorCheckedOut;
  }
  HBKey<255> outer;
  HBKey<255> inner;
  GetKeyPath(outer);
  ++mLevel;
  GetKeyPath(inner);
  HBPosition root = GetRoot();
  root.CopyFrom(root, outer, inner, 0, nullptr);
  return 0;
}

DBError DBCatalogMember::DoOpen() {
  HBKey<30> const stored = GetStoredPath();
  DBFileUser& fileUser = GetFileUser();
  AccessMode const mode = GetAccessMode();
  if (DBError const error = MayWorkDirectly(); error != 0) return error;
  if (mCatalog->IsOpen()) {
    HBPosition const source = GetRoot();
    HBPosition probe;
    if (!mIsNew && !probe.GetAnchor(source, stored))
      return fileUser.HasFile() ? DBError(kErrorMissing)
                                : fileUser.WhyClosed();  // a lost host has shown nothing
    mInCatalogLock = true;
    HBKey<255> pending;
    GetKeyPath(pending);
    HBPosition edit = GetRoot();
    // Two objects would have their copies in the same place. Where none is there, ChangeInEdit has taken it away for a moment.
    bool const isOpenElsewhere = edit.NodeExists(pending) && [this] {
      std::lock_guard const lock(mCatalog->mMembersMutex);
      return std::any_of(mCatalog->mMembers.begin(), mCatalog->mMembers.end(),
                         [this](DBCatalogMember const* other) {
                           return other != this && other->mInCatalogLock && other->GetKey() == GetKey();
                         });
    }();
    if (isOpenElsewhere) {
      mInCatalogLock = false;
      return kErrorLockConflict;
    }
    if (!mIsNew) edit.CopyFrom(source, stored, pending, 0, nullptr);
    return 0;
  }
  std::unique_ptr<DBBundleLock> lock;
  if (mode == kAccessTemporary || mode == kAccessPrivate) {
    lock = std::make_unique<DBBundleLock>(fileUser.GetTempFile());
  } else {
    // Who may not change it would only keep it from those who may.
    if (DBError const error = mCatalog->MayStore(this, false); error != 0) return error;
    if (!(mCatalog->GetOptions() & DBCatalog::kIgnoreAllowsCatalogModFlag) && !fileUser.AllowsCatalogMods())
      return kErrorNotChangeable;
    if (!fileUser.GetMainFile()) return kErrorNotChangeable;
    if (Error error; fileUser.GetMainFile()->IsReadOnly(error))
      return error == 0 ? DBError(6) : DBError(error);
    DBLockType const type = mode == kAccessDirect ? kDBLockX : kDBLockW;
    DBError error = mCatalog->GetOptions() & DBCatalog::kWaitForWriteLocks
                        ? DBBundleLock::Await(lock, fileUser, stored, type)
                        : DBBundleLock::Create(lock, fileUser, stored, type, nullptr);
    if (DBHost* const host = fileUser.GetHost(); host && error == 0)
      error = host->FollowBeforeEdit(mCatalog->GetCatalogKeyPath());
    if (error != 0) return error;
    fileUser.FollowSchema();
  }
  HBPosition const source = GetRoot();
  mLock = std::move(lock);
  if (mIsNew || mode == kAccessDirect || mode == kAccessPrivate) return 0;
  HBPosition probe(source);
  if (!probe.NodeExists(stored)) {
    mLock.reset();
    return kErrorMissing;
  }
  mLock->GetPosition().CopyFrom(source, stored, stored, 0, nullptr);
  return 0;
}

void DBCatalogMember::Close() noexcept {
  if (IsOpen()) ReleaseKey();
  mLock.reset();
  mInCatalogLock = false;
  mLevel = 0;
  mIsNew = mIsDirty = false;
}

DBError DBCatalogMember::Commit(bool abortOnError, InteractiveErrorHandler* handler) {
  if (!mCatalog) return kErrorNotOpenForChange;
  if (!IsOpen()) return 0;
  if (Committing::IsAround(*this)) return kErrorLockConflict;
  if (mLevel > 0) {
    HBKey<255> inner;
    HBKey<255> outer;
    GetKeyPath(inner);
    --mLevel;
    GetKeyPath(outer);
    HBPosition root = GetRoot();
    root.CopyFrom(root, inner, outer, 0, nullptr);
    root.Delete(inner);
    return 0;
  }
  std::optional<Committing> committing(std::in_place, *this);
  DBError error = DoCommitProcessing(handler);
  if (error == 0) error = StoreCommitted(false);
  committing.reset();
  if (error != 0) {
    if (abortOnError) Abort();
    return error;
  }
  HBKey<255> path;
  GetPath(path, KItems);
  if (mCatalog->IsOpen()) {
    mCatalog->ClearCachedData(GetKey(), nullptr);
  } else {
    GetFileUser().NotifyCatalogChange(path, false);
  }
  return 0;
}

void DBCatalogMember::PutInPlace(bool deleting) {
  AccessMode const mode = GetAccessMode();
  HBKey<30> const stored = GetStoredPath();
  HBPosition const source = GetRoot();
  HBPosition target(source);
  if (mInCatalogLock) {
    HBPosition committed = mCatalog->KeepsChangesApart() ? mCatalog->GetStoredRoot() : HBPosition();
    if (deleting && committed.IsAssociated() && committed.NodeExists(stored)) {
      DBCatalogList::PutMark(target, stored);
      return;
    }
  } else if (mode == kAccessNormal || mode == kAccessTemporary) {
    target = mode == kAccessNormal ? GetMainRoot(GetFileUser()) : GetTempRoot(GetFileUser());
    DBHost* const host = mode == kAccessNormal ? GetFileUser().GetHost() : nullptr;
    if (host) host->NoteEdited(GetFileUser(), stored);
  } else if (!deleting) {
    return;  // it is there already
  }
  if (deleting) {
    target.Delete(stored);
  } else {
    HBKey<255> path;
    GetKeyPath(path);
    target.CopyFrom(source, path, stored, 0, nullptr);
  }
}

// Puts the member's copy in its place, or takes the member out of it, together with what the catalog keeps of
// it.
DBError DBCatalogMember::Store(bool deleting) {
  if (HasLostCopies()) return kErrorReadWrite;
  if (PassingEdit::IsAround(*mCatalog)) return kErrorLockConflict;
  if (mLock && mLock->IsLost(GetFileUser()))
    return kErrorHostLost;                           // or the next host would lock it for nothing
  if (!deleting && !Exists()) return kErrorMissing;  // nothing would take the place of what is stored
  AccessMode const mode = GetAccessMode();
  if (!mIsNew && !deleting && WorksInFile()) IncrementModCount();
  // This waits for whoever changes the catalog's data, who may read other members and needs the file's lock to end it. So it comes
  // first.
  std::optional<PassingEdit> edit(std::in_place, *mCatalog);
  bool wasOpen = false;
  DBError error = mCatalog->BeginUpdate(*this, deleting, wasOpen);
  if (error != 0) return error;
  if (mLock && mLock->GetLock())
    error = mLock->Upgrade(GetFileUser().GetMainFile(), GetPatience(GetFileUser()));
  if (error != 0) return error;
  // What was changed there in place is told by it, too.
  bool const isInFile = WorksInFile() && !mInCatalogLock;
  DBFile* const file = isInFile ? GetFileUser().GetMainFile() : nullptr;
  // What its host has there comes now, and not under the file's lock: that may be the one of all files, and he may be in this process.
  if (file) GetMainRoot(GetFileUser()).NodeExists(GetStoredPath());
  {
    DBFile::SchemaChange change(file);
    if (mLock && mLock->IsLost(GetFileUser())) {
      error = kErrorHostLost;
    } else {
      PutInPlace(deleting);
      error = mCatalog->EndUpdate(*this, deleting, wasOpen);
      if (error != 0 && mode == kAccessNormal) GiveUpHalf();
      // What the catalog has found out about the member belongs to it, too.
      if (mInCatalogLock && error == 0) PutInPlace(deleting);
    }
    if (DBError const closed = change.End(error.GetCode()); error == 0) error = closed;
  }
  if (error != 0) return error;
  // A host gets the catalog's data at the end of the change, as they are here: until then nobody else may change them there. And while he is
  // asked for it, so is the application, which must not have the file's lock in its hands.
  if (!wasOpen) mCatalog->LetGo(true);
  edit.reset();
  if (mLock && mLock->GetLock()) {
    DBLockUser const user(GetFileUser(), 0);
    static_cast<void>(mLock->Unlock(2, &user));  // it is stored, whoever has the lock
  }
  DropCopies();
  Close();
  return file ? HardenChanges(*file) : Error(0);
}

// Those of its nested openings, too.
void DBCatalogMember::DropCopies() {
  if (!mInCatalogLock) return;
  HBPosition root = GetRoot();
  HBKey<255> path;
  for (;; --mLevel) {
    GetKeyPath(path);
    root.Delete(path);
    if (mLevel == 0) return;
  }
}

void DBCatalogMember::Abort() {
  if (!IsOpen() || Committing::IsAround(*this)) return;
  HBKey<255> path;
  GetKeyPath(path);
  if (mLevel > 0) {
    GetRoot().Delete(path);
    --mLevel;
  } else {
    DoAbortProcessing();
    if (mInCatalogLock) GetRoot().Delete(path);
    Close();
  }
  ClearCachedData();
}

DBError DBCatalogMember::Create(HBAbstractKey const* key) {
  if (IsOpen()) return kErrorLockConflict;  // another member, which would lose its changes
  if (mCatalog->LocksAllMembers() && !mCatalog->IsOpen()) return kErrorNotOpenForChange;
  HBKey<7> newKey(key ? *key : KNull);
  std::uint32_t const hostLogin = GetFileUser().GetHostLogin();
  if (DBError const error = mCatalog->GenerateMemberKey(newKey); error != 0) return error;
  MemoryReserve const reserve;  // as above
  SetKey(newKey);
  mIsNew = true;
  if (DBError const error = DoOpen(); error != 0) {
    mIsNew = false;
    return error;
  }
  HoldKey();
  // The next host may not know that the key was given, and give it to somebody else.
  if (GetFileUser().GetHostLogin() != hostLogin) {
    Abort();
    return kErrorHostLost;
  }
  HBKey<255> path;
  GetKeyPath(path);
  GetRoot().PutNodeIfMissing(path);
  mIsDirty = true;
  return 0;
}

DBError DBCatalogMember::CreateCopy(DBCatalogMember const& source, HBAbstractKey const* key) {
  if (DBError const error = Create(key); error != 0) return error;
  HBPosition from;
  HBPosition to;
  if (!source.GetDataPos(from) || !GetDataPos(to) || !to.CopyFromAnchor(from, 0)) {
    Abort();
    return kErrorMissing;
  }
  ClearCachedData();
  // The copy is no longer the one object of its kind.
  unistring tags = GetTagListString();
  if (tags.empty()) return 0;
  if (DBObjectTags::HasTag(tags, DBObjectTags::kPrimaryTag)) {
    DBObjectTags::Remove(tags, DBObjectTags::kPrimaryTag);
    DBObjectTags::Add(tags, DBObjectTags::kPossibleSecondaryTag);
  }
  DBObjectTags::Remove(tags, DBObjectTags::kDefaultObjectTag);
  SetTagListString(tags);
  return 0;
}

DBError DBCatalogMember::Delete(InteractiveErrorHandler* handler) {
  if (Committing::IsAround(*this)) return kErrorLockConflict;
  if (mIsNew) {
    while (IsOpen()) Abort();  // the inner edits, too
    return 0;
  }
  bool const wasOpen = IsOpen();
  if (!wasOpen) {
    if (DBError const error = Open(false); error != 0) return error;
  }
  std::optional<Committing> committing(std::in_place, *this);
  DBError error = DoDeleteProcessing(handler);
  if (error == 0) error = StoreCommitted(true);
  committing.reset();
  if (error != 0) {
    if (!wasOpen) Abort();
    return error;
  }
  HBKey<255> path;
  GetPath(path, KItems);
  if (mCatalog->IsOpen()) {
    mCatalog->ClearCachedData(GetKey(), this);
  } else if (!GetSchemaPtr()) {
    GetFileUser().NotifyCatalogChange(path, false);
  }
  SetKey(KUnknown);
  return 0;
}

// --- Names -------------------------------------------------------------------------------------------------

bool DBCatalogMember::IsValidNameLength(unistring const& name) {
  std::size_t const count = Unicode::CountGraphemes(name);
  return count >= 1 && count <= kMaxNameLength;
}

DBError DBCatalogMember::BasicValidateName(unistring const& name) {
  if (!IsValidNameLength(name)) return ErrorCount(kErrorInvalidName, kMaxNameLength, 0);
  return std::any_of(name.begin(), name.end(), [](char16_t c) { return c < u' '; }) ? kErrorInvalidName : 0;
}

DBError DBCatalogMember::NameHasLeadingTrailingSpaces(unistring const& name) {
  bool const has = !name.empty() && (Unicode::IsLeadingTrailingSpace(name.front()) ||
                                     Unicode::IsLeadingTrailingSpace(name.back()));
  return has ? kErrorNotFormulaName : 0;
}

DBError DBCatalogMember::CleanNameForConversion(unistring& name, bool strip) {
  DBError error;
  for (char16_t& c : name) {
    if (c >= u' ') continue;
    c = u' ';
    error = kErrorInvalidName;
  }
  if (strip) {
    Unicode::StripLeadingSpaces(name);
    Unicode::StripTrailingSpaces(name);
  }
  if (!IsValidNameLength(name)) Unicode::TruncateGraphemes(name, kMaxNameLength);
  if (name.empty()) name = GetMessageText(161);
  return error;
}

DBError DBCatalogMember::SetName(unistring const& name) {
  DBError const error = ValidateName(name);
  if (error == 0 || error == kErrorNotFormulaName) SetMemberData(KName, name);
  return error;
}

// --- Flags -------------------------------------------------------------------------------------------------

std::uint64_t DBCatalogMember::GetMemberFlags() const {
  if (!std::exchange(mFlagsAreLoaded, true)) GetMemberDataSwapped(KMemberFlags, mFlags);
  return mFlags;
}

void DBCatalogMember::SetMemberFlags(std::uint64_t flags) {
  if (!IsOpen()) return;
  mFlags = (GetMemberFlags() & ~std::uint64_t{kMAllFlagsMask}) | (flags & kMAllFlagsMask);
  SetMemberDataSwapped(KMemberFlags, mFlags);
}

std::uint64_t DBCatalogMember::GetPrivateMemberFlags() const {
  if (!std::exchange(mPrivateFlagsAreLoaded, true)) GetMemberDataSwapped(KPrivateMemberFlags, mPrivateFlags);
  return mPrivateFlags;
}

void DBCatalogMember::SetPrivateMemberFlags(std::uint64_t flags) {
  if (!IsOpen()) return;
  mPrivateFlags = flags;
  mPrivateFlagsAreLoaded = true;
  SetMemberDataSwapped(KPrivateMemberFlags, flags);
}

DBError DBCatalogMember::GetCRC(CRC& crc) const {
  std::uint32_t length = 0;
  GetMemberData(KCount, crc.GetBytes(), length, CRC::kSize);
  return length == CRC::kSize ? 0 : kErrorMissing;
}

// --- For applications --------------------------------------------------------------------------------------

IObjectTransfer::Results DBCatalogMember::CallSerializeToXML(IObjectTransfer::Results const& results,
                                                             QN_XML_Result* parent,
                                                             IObjectTransfer* transfer) const {
  if (!transfer) return nullptr;
  transfer->SetKey(GetKey());
  return transfer->SerializeToXML(results, parent);
}

IObjectTransfer::Results DBCatalogMember::CallDeserializeFromXML(IObjectTransfer::Results const& results,
                                                                 QN_XML_Result* parent,
                                                                 IObjectTransfer* transfer) {
  return transfer ? transfer->DeserializeFromXML(results, parent) : nullptr;
}

}  // namespace Velmar
