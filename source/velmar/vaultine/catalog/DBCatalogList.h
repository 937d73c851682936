#pragma once

#include "HBPosition.h"

namespace Velmar {

// One of the lists of a catalog: short keys, or nothing, under short keys. An edit keeps what it changes
// apart from the list in the file. Reading sees both together, and a commit writes the changes alone, so that
// an edit costs what it changes and not what the file has.
class DBCatalogList {
public:
  using Value = HBKey<7>;

  // Below a node of the file and the same one of the edit; either may be missing. Without a file's node all
  // lies with the edit.
  DBCatalogList(HBPosition const& stored, HBPosition const& edited, HBAbstractKey const& path);

  bool Get(HBAbstractKey const& key, HBAbstractKey& value);  // `value` stays when there is none
  bool Exists(HBAbstractKey const& key) {
    Value value;
    return Get(key, value);
  }
  void Put(HBAbstractKey const& key, HBAbstractKey const& value);  // KNull: nothing under the key
  bool Delete(HBAbstractKey const& key);
  void Clear();
  DBCatalogList GetBelow(HBAbstractKey const& key) const;  // a list of its own under a key

  // The entries in order of their keys: behind the one given last, behind `GoTo`, or from the begin.
  bool GetNext(HBAbstractKey& key, HBAbstractKey& value);
  bool GetNext(HBAbstractKey& key) {
    Value value;
    return GetNext(key, value);
  }
  void GetBegin();
  void GoTo(HBAbstractKey const& key);
  bool GetLast(HBAbstractKey& key);
  bool IsEmpty();

  // The changes of a commit. Entries that hold a list go with the last entry of that.
  static void Store(HBPosition const& target, HBPosition const& edited, HBAbstractKey const& path);
  static void PutMark(HBPosition& edited, HBAbstractKey const& key);  // it is deleted
  // Makes a node equal to the edit's, but for children of children that the edit marked as kept.
  static void PutKeptMark(HBPosition& edited, HBAbstractKey const& key);
  static bool Replace(HBPosition const& target, HBPosition const& edited, HBAbstractKey const& key);
  static bool IsMark(HBPosition& edited, HBAbstractKey const& key);

private:
  static bool HasKept(HBPosition const& edited, HBAbstractKey const& key);
  struct Side {
    HBPosition position;
    bool exists = false;
    HBKey<255> key = KNull;  // the next entry, once it was read
    Value value = KNull;
    bool isRead = false;
    void Enter(HBPosition const& from, HBAbstractKey const& path) { exists = position.GetAnchor(from, path); }
    bool Read();
  };
  void MakeEdited();

  HBPosition mEditedParent;
  HBKey<30> mPath;
  Side mStored;
  Side mEdited;
};

}  // namespace Velmar
