#include "vaultine/catalog/DBCatalogList.h"

namespace Velmar {

// With an edit an entry that it deleted has the one byte FF for its value, and one that it keeps as it is 00.
// No key is so short.

namespace {

constexpr unsigned char kMark = 0xFF;
constexpr unsigned char kKept = 0;

bool IsMarkValue(HBAbstractKey const& value, unsigned char mark = kMark) noexcept {
  return value.Length() == 1 && value[1] == mark;
}

}  // namespace

void DBCatalogList::PutMark(HBPosition& edited, HBAbstractKey const& key) { edited.Put(key, &kMark, 1); }

bool DBCatalogList::IsMark(HBPosition& edited, HBAbstractKey const& key) {
  Value value(KNull);
  return edited.Get(key) == HBPosition::kLeafNode && edited.Get(key, value) != HBPosition::kNoNode &&
         IsMarkValue(value);
}

DBCatalogList::DBCatalogList(HBPosition const& stored, HBPosition const& edited, HBAbstractKey const& path)
    : mEditedParent(edited), mPath(path) {
  if (stored.IsAssociated()) mStored.Enter(stored, path);
  if (edited.IsAssociated()) mEdited.Enter(edited, path);
}

DBCatalogList DBCatalogList::GetBelow(HBAbstractKey const& key) const {
  DBCatalogList list(mStored.exists ? mStored.position : HBPosition(), HBPosition(), key);
  list.mEditedParent = mEditedParent;
  list.mPath = mPath;
  list.mPath.Append(key);
  if (mEdited.exists) list.mEdited.Enter(mEdited.position, key);
  return list;
}

bool DBCatalogList::Get(HBAbstractKey const& key, HBAbstractKey& value) {
  Value found(KNull);
  HBPosition& edited = mEdited.position;
  bool exists = mEdited.exists && edited.Get(key, found) != HBPosition::kNoNode;
  if (exists && IsMarkValue(found)) return false;
  if (!exists) exists = mStored.exists && mStored.position.Get(key, found) != HBPosition::kNoNode;
  if (exists) value = found;
  return exists;
}

void DBCatalogList::MakeEdited() {
  if (mEdited.exists) return;
  mEdited.position.SetAnchor(mEditedParent, mPath);
  mEdited.exists = true;
}

void DBCatalogList::Put(HBAbstractKey const& key, HBAbstractKey const& value) {
  if (!mEditedParent.IsAssociated()) return;
  MakeEdited();
  if (value.IsEmpty()) {
    mEdited.position.Put(key, nullptr, 0);
  } else {
    mEdited.position.Put(key, value);
  }
}

bool DBCatalogList::Delete(HBAbstractKey const& key) {
  if (!mEditedParent.IsAssociated() || !Exists(key)) return false;
  if (mStored.exists && mStored.position.NodeExists(key)) {
    MakeEdited();
    PutMark(mEdited.position, key);
  } else {
    mEdited.position.Delete(key);
  }
  return true;
}

void DBCatalogList::Clear() {
  std::vector<HBKey<255>> keys;
  GetBegin();
  for (HBKey<255> key; GetNext(key);) keys.push_back(key);
  for (HBKey<255> const& key : keys) {
    // One mark for a list of its own would be gone with the next entry, and the former ones back.
    bool const isList = (mStored.exists && mStored.position.Get(key) == HBPosition::kBranchNode) ||
                        (mEdited.exists && mEdited.position.Get(key) == HBPosition::kBranchNode);
    if (isList && mPath.Length() + key.Length() <= std::uint32_t{HBKey<30>::GetByteCount()}) {
      GetBelow(key).Clear();
    } else {
      Delete(key);
    }
  }
  GetBegin();
}

// --- In order ----------------------------------------------------------------------------------------------

void DBCatalogList::GetBegin() {
  for (Side* const side : {&mStored, &mEdited}) {
    side->isRead = false;
    if (side->exists) side->position.GetBegin();
  }
}

void DBCatalogList::GoTo(HBAbstractKey const& key) {
  for (Side* const side : {&mStored, &mEdited}) {
    side->isRead = false;
    if (side->exists) side->position.Get(key);
  }
}

// An empty key is the end.
bool DBCatalogList::Side::Read() {
  if (std::exchange(isRead, true)) return !key.IsEmpty();
  if (!exists || position.GetNext(key, value) == HBPosition::kNoNode) key = KNull;
  return !key.IsEmpty();
}

bool DBCatalogList::GetNext(HBAbstractKey& key, HBAbstractKey& value) {
  for (;;) {
    bool const hasStored = mStored.Read();
    bool const hasEdited = mEdited.Read();
    if (!hasStored && !hasEdited) return false;
    bool const takesEdited = hasEdited && (!hasStored || !(mStored.key < mEdited.key));
    Side& side = takesEdited ? mEdited : mStored;
    if (takesEdited && hasStored && mStored.key == mEdited.key) mStored.isRead = false;
    side.isRead = false;
    if (takesEdited && IsMarkValue(side.value)) continue;
    key = side.key;
    value = side.value;
    return true;
  }
}

bool DBCatalogList::GetLast(HBAbstractKey& key) {
  HBKey<255> stored(KNull);
  HBKey<255> edited(KNull);
  HBPosition& file = mStored.position;
  HBPosition& edit = mEdited.position;
  GetBegin();
  if (mEdited.exists) {
    edit.GetEnd();
    while (edit.GetPrev(edited) != HBPosition::kNoNode && IsMark(edit, edited)) edited = KNull;
  }
  if (mStored.exists) {
    file.GetEnd();
    while (file.GetPrev(stored) != HBPosition::kNoNode && mEdited.exists && IsMark(edit, stored))
      stored = KNull;
  }
  GetBegin();
  if (stored.IsEmpty() && edited.IsEmpty()) return false;
  key = stored < edited ? edited : stored;
  return true;
}

bool DBCatalogList::IsEmpty() {
  HBKey<255> key;
  GetBegin();
  bool const isEmpty = !GetNext(key);
  GetBegin();
  return isEmpty;
}

// --- Storing -----------------------------------------------------------------------------------------------

void DBCatalogList::Store(HBPosition const& target, HBPosition const& edited, HBAbstractKey const& path) {
  HBPosition changes;
  HBPosition list;
  if (!changes.GetAnchor(edited, path)) return;
  list.SetAnchor(target, path);
  HBKey<255> key;
  Value value(KNull);
  for (HBPosition::NodeState state; (state = changes.GetNext(key, value)) != HBPosition::kNoNode;) {
    if (state == HBPosition::kBranchNode) {
      Store(list, changes, key);
      HBPosition below;
      HBKey<255> first;
      if (below.GetAnchor(list, key) && below.GetNext(first) == HBPosition::kNoNode) list.Delete(key);
    } else if (IsMarkValue(value)) {
      list.Delete(key);
    } else if (value.IsEmpty()) {
      list.Put(key, nullptr, 0);
    } else {
      list.Put(key, value);
    }
  }
}

void DBCatalogList::PutKeptMark(HBPosition& edited, HBAbstractKey const& key) { edited.Put(key, &kKept, 1); }

bool DBCatalogList::HasKept(HBPosition const& edited, HBAbstractKey const& key) {
  HBPosition list;
  HBKey<255> child;
  Value value(KNull);
  if (!list.GetAnchor(edited, key)) return false;
  while (list.GetNext(child, value) != HBPosition::kNoNode) {
    if (IsMarkValue(value, kKept)) return true;
  }
  return false;
}

bool DBCatalogList::Replace(HBPosition const& target, HBPosition const& edited, HBAbstractKey const& key) {
  HBPosition from;
  HBPosition to;
  if (!from.GetAnchor(edited, key)) return true;
  to.SetAnchor(target, key);
  HBKey<255> child;
  std::vector<HBKey<255>> gone;
  while (to.GetNext(child) != HBPosition::kNoNode) {
    if (!from.NodeExists(child)) gone.push_back(child);
  }
  for (HBKey<255> const& lost : gone) to.Delete(lost);
  bool copied = true;
  Value value(KNull);
  for (from.GetBegin(); copied && from.GetNext(child, value) != HBPosition::kNoNode;) {
    if (IsMarkValue(value, kKept)) continue;
    copied = HasKept(from, child) ? Replace(to, from, child) : to.CopyFrom(from, child, 0, nullptr);
  }
  return copied;
}

}  // namespace Velmar
