#include <map>
#include <vector>

#include "DBField.h"
#include "DBFieldCatalog.h"
#include "DBFieldSpec.h"
#include "DBFileUser.h"
#include "DBPrivileges.h"
#include "DBTableProxy.h"
#include "DBUserAccount.h"
#include "HBPosition.h"
#include "HBStreams.h"
#include "support/Streams.h"
#include "vaultine/files/HibernationPath.h"
#include "vaultine/schema/DBSchemaContext.h"
#include "vaultine/values/DBRowValues.h"

namespace Velmar {

// For a session that hibernates: all variables, those of the file first and then those of scripts. Each has its name, the type of its
// value, 1 byte, and a key; the value lies below [F3 05] of the temporary file, and below [F3 0D] the locale of a text that isn't written
// as those of the file are. The type 0 is that of one that could not be read. An empty name ends either list.
// Below [F3 08 table] lie the values that a table has only once, as this user has them, and below [F3 1F table] the data of their pictures.
// Of those that are his own [F3 FE table value] tells the field: 02 its types, 2 bytes; FC how often it had been edited, 4; 10 its name;
// 17 when he could enter something there.

namespace {

constexpr std::size_t kLongestKey = 32;

// The data of a picture go along: no record has them.
DBError SaveVariable(DBData& value, DBFileUser const& fileUser, HBPosition& values,
                     HBAbstractKey const& key) {
  HBKey<40> const path = HibernationPath(KItems, key);
  if (value.GetNativeType() == kDataText && !value.GetLocale().Equivalent(fileUser.GetLocale())) {
    HBCharOStream formats(values, HibernationPath(KFormat, key));
    value.GetLocale().Write(formats);
  }
  if (value.GetNativeType() != kDataContainer || value.GetBinaryData().GetCount() == 0)
    return value.Save(fileUser, values, path, value.GetNativeType(), KUnknown, nullptr);
  HBPosition place;
  place.SetAnchor(values, path);
  return DBError(value.GetBinaryData().SaveToPosition(place, true));
}

// All of it at once: what was saved goes then.
DBError LoadVariable(DBData& value, DBFileUser const& fileUser, HBPosition const& values,
                     HBAbstractKey const& key, DBDataType type) {
  HBKey<40> const path = HibernationPath(KItems, key);
  DBBinaryData picture;
  HBPosition place;
  if (type == kDataContainer && place.GetAnchor(values, path) && picture.Load(place) == 0 &&
      picture.GetCount() != 0) {
    value.Clear(kDataContainer);
    value.GetBinaryData(true) = picture;
    return DBError(value.GetBinaryData().LoadAllAndDisconnect());
  }
  if (DBError const error = value.Load(fileUser, HBPosition(values), path, type, DBData::kAllParts, KUnknown);
      error != 0)
    return error;
  HBCharIStream formats(values, HibernationPath(KFormat, key));
  // Its characters stay as they are.
  if (Locale own; formats.good() && own.Read(formats) == 0) value.Translate(nullptr, type, own);
  return value.FullyLoadFromStream();
}

DBField FindField(DBTableProxy& table, HBAbstractKey const& value) {
  HBSerialKey<5> field;
  DBFieldSpec::StripRepetition(value, field);
  return DBField(table.GetFieldCatalog(), field);
}
bool IsContainer(DBTableProxy& table, HBAbstractKey const& value) {
  return FindField(table, value).GetDataType() == kDataContainer;
}

void NoteField(HBPosition& note, DBField const& field) {
  note.PutSwapped(KType, static_cast<std::uint16_t>(field.GetFieldType() << 8 | field.GetDataType()));
  note.PutSwapped(KModCount, static_cast<std::uint32_t>(field.GetModCount().GetValue()));
  note.Put(KName, field.GetName());
  // A script may just have more rights than he has.
  DBFileUser const& fileUser = field.GetFileUser();
  DBPrivileges const* const rights = fileUser.GetPrivileges();
  bool const areOwn =
      rights && rights->GetKey() == DBUserAccount(fileUser, fileUser.GetUserAccountKey()).GetPrivilegesKey();
  if (areOwn && field.GetAccessLevel() == DBField::kReadWrite) note.Put(KAccess, nullptr, 0);
}

// Whether its value still has a place there. An older copy of the file may have another field with the same number. Who could enter it
// himself may have lost that right; what a script has entered for him stays.
bool IsNotedField(HBPosition& note, DBField const& field, std::int16_t repetition) {
  std::uint16_t types = 0;
  std::uint32_t edits = 0;
  unistring name;
  note.GetSwapped(KType, types);
  note.GetSwapped(KModCount, edits);
  note.Get(KName, name);
  if (!field.HasOptions(DBField::kGlobal) || repetition > field.GetMaxRepetitions()) return false;
  if (note.NodeExists(KAccess) && field.GetAccessLevel() != DBField::kReadWrite) return false;
  if (name.empty()) return true;  // a file that was lost had not shown it
  return types >> 8 == field.GetFieldType() &&
         ((types & 0xFF) == kDataContainer) == (field.GetDataType() == kDataContainer) &&
         (field.GetName() == name || static_cast<std::uint32_t>(field.GetModCount().GetValue()) > edits);
}

void SaveGlobals(DBFileUser const& fileUser, DBTableProxy& table, HBPosition& root) {
  HBSerialKey<5> const& key = table.GetTableKey();
  HBKey<15> globals(key);
  globals.Append(KGlobal);
  HBPosition values;
  HBPosition pictures;
  if (!values.GetAnchor(root, globals)) return;
  root.CopyFrom(root, globals, HibernationPath(KGlobal, key), 0, nullptr);
  std::string own;
  std::string others;
  HBPosition(fileUser.GetTempFile(), key).ReadTree(KGlobal, own, SIZE_MAX);
  if (fileUser.HasFile()) HBPosition(fileUser.GetMainFile(), key).ReadTree(KGlobal, others, SIZE_MAX);
  DBRowValues now;
  DBRowValues stored;
  now.LookAt(own);
  stored.LookAt(others);
  auto const noteChanged = [&](DBRowValues const& these, DBRowValues const& those) {
    for (DBRowValues::Value const value : these) {
      DBRowValues::Value const other = those.Find(value.GetKey());
      bool const isSame = other && other.GetTree() == value.GetTree();
      // What she has entered stays hers, also where the file has the same by now: others may change that while she sleeps.
      if (!table.IsEnteredGlobal(value.GetKey()) || (isSame && table.IsEnteredGlobal(KNull))) continue;
      HBKey<255> path(HibernationPath(KModified, key));
      path.Append(value.GetKey());
      HBPosition note;
      note.SetAnchor(root, path);
      NoteField(note, FindField(table, value.GetKey()));
      if (table.IsStoredGlobal(value.GetKey())) note.Put(KGlobal, nullptr, 0);
    }
  };
  root.PutNodeIfMissing(HibernationPath(KModified, key));
  noteChanged(now, stored);
  noteChanged(stored, now);
  for (HBKey<255> value; values.GetNext(value) != HBPosition::kNoNode;) {
    DBTempDataPtr data;
    if (!IsContainer(table, value) ||
        data->Load(fileUser, HBPosition(values), value, kDataContainer, DBData::kAllParts, key) != 0)
      continue;
    if (data->GetBinaryData().GetCount() == 0) continue;
    HBPosition place;
    pictures.SetAnchor(root, HibernationPath(KLibrary, key));
    place.SetAnchor(pictures, value);
    static_cast<void>(data->GetBinaryData().SaveToPosition(place, true));
  }
}

// What is damaged is left out, and what was not his own is as others have left it.
DBError RestoreGlobals(DBFileUser const& fileUser, DBTableProxy& table, HBPosition& root,
                       std::vector<HBSerialKey<5>>& restored) {
  HBSerialKey<5> const& key = table.GetTableKey();
  HBPosition values;
  HBPosition own;
  HBPosition saved;
  HBPosition pictures;
  if (table.GetGlobalRowPos(values) != 0) return 0;
  bool const hasValues = saved.GetAnchor(root, HibernationPath(KGlobal, key));
  bool const hasNotes = own.GetAnchor(root, HibernationPath(KModified, key));  // older builds saved none
  bool const hasPictures = pictures.GetAnchor(root, HibernationPath(KLibrary, key));
  HBPosition list(hasNotes ? own : saved);
  for (HBKey<255> value; list.GetNext(value) != HBPosition::kNoNode;) {
    DBFieldSpec const spec{HBKey<15>(value)};
    DBField const field = FindField(table, value);
    HBPosition note;
    if (hasNotes && !(note.GetAnchor(own, value) && IsNotedField(note, field, spec.GetRepetition())))
      continue;
    restored.push_back(spec.GetFieldKey());
    if (hasNotes && note.NodeExists(KGlobal)) {
      table.SetStoredGlobal(value);  // others may have stored theirs since
    } else {
      table.SetGlobalRecordDirty(value);  // who has the file alone leaves them for the next one
    }
    if (!hasValues || !saved.NodeExists(value)) {
      values.Delete(value);
      continue;
    }
    values.CopyFrom(saved, value, 0, nullptr);
    DBTempDataPtr data;
    HBPosition place;
    if (field.GetDataType() != kDataContainer || !hasPictures || !place.GetAnchor(pictures, value) ||
        data->GetBinaryData(true).Load(place) != 0)
      continue;
    DBError const error = data->Save(fileUser, values, value, kDataContainer, key, nullptr);
    if (error == kErrorDiskFull || error == kErrorCannotStoreFile) return error;
    if (error == 0) table.KeepGlobalContainer(value, data->GetBinaryData().GetStored());
  }
  return 0;
}

}  // namespace

void DBFileUser::SaveForHibernation(SwapOStream& out) {
  HBPosition values(mTempFile.get(), KNull);
  for (DBVarMap const* const map : {&GetGlobalVars(), &GetScopedVars()}) {
    std::vector<unistring> names;
    {
      auto const variables = map->GetVarMap();
      for (auto const& variable : *variables) names.push_back(variable.first);
    }
    // A host asks for them before it gives the data of a picture, and must not wait for this thread then.
    for (unistring const& name : names) {
      DBData copy;
      if (!map->GetVariableValue(name, copy)) continue;
      HBKey<10> key;
      mTempFile->GetNextTempKey(key);
      DBDataType const type = copy.GetNativeType();
      bool const isSaved = SaveVariable(copy, *this, values, key) == 0;
      out.Put(name).Put(static_cast<std::uint8_t>(isSaved ? type : kDataNone)).PutKey(key.GetKeyString());
    }
    out.Put(unistring());
  }
  for (DBTableProxy* const table : GetTableProxyList()) SaveGlobals(*this, *table, values);
}

DBError DBFileUser::RestoreFromHibernation(SwapIStream& in) {
  HBPosition values(mTempFile.get(), KNull);
  HBPosition tables;
  HBKey<5> globals;
  globals.Concat(KHibernation, KGlobal);
  bool const hasGlobals = tables.GetAnchor(values, globals);
  DBError error;
  std::map<HBSerialKey<5>, std::vector<HBSerialKey<5>>> restored;
  for (HBKey<255> table; hasGlobals && tables.GetNext(table) != HBPosition::kNoNode;) {
    HBSerialKey<5> const key(table);
    DBTableProxy& proxy = GetTableProxy(key);
    if (IsBaseTableKey(table) && proxy.GetStatus() == 0)
      error.Set(RestoreGlobals(*this, proxy, values, restored[key]));
  }
  if (error != 0) return error;  // there is no place for a picture now, and it is tried again
  for (DBVarMap* const map : {&GetGlobalVars(), &GetScopedVars()}) {
    for (unistring name; in.Get(name) && !name.empty();) {
      auto const type = static_cast<DBDataType>(in.GetByte());
      unsigned char bytes[kLongestKey];
      if (!in.GetKey(bytes, sizeof bytes) || in.HasFailed()) return error;  // what there is
      if (type == kDataNone) {
        error = kErrorNeedsRecovery;
        continue;
      }
      DBData value;
      if (LoadVariable(value, *this, values, HBKey<31>(bytes), type) == 0)
        map->SetVariableValue(name, value, false);
    }
  }
  // Their formulas may be others by now.
  for (auto const& [table, fields] : restored) {
    if (!fields.empty()) DBRecordContext::Get().CalculateGlobals(*this, table, fields);
  }
  return error;
}

}  // namespace Velmar
