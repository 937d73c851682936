#include "DBField.h"
#include "DBFieldCatalog.h"
#include "DBFieldSpec.h"
#include "DBFileUser.h"
#include "DBTableProxy.h"
#include "HBPosition.h"
#include "support/Streams.h"
#include "vaultine/files/HibernationPath.h"

namespace Velmar {

// For a session that hibernates: all variables, those of the file first and then those of scripts. Each has its name, the type of its
// value, 1 byte, and a key; the value lies below [F3 05] of the temporary file. The type 0 is that of one that could not be read. An
// empty name ends either list.
// Below [F3 08 table] lie the values that a table has only once, as this user has them, and below [F3 1F table] the data of their pictures.

namespace {

constexpr std::size_t kLongestKey = 32;

// The data of a picture go along: no record has them.
DBError SaveVariable(DBData& value, DBFileUser const& fileUser, HBPosition& values,
                     HBAbstractKey const& path) {
  if (value.GetNativeType() != kDataContainer || value.GetBinaryData().GetCount() == 0)
    return value.Save(fileUser, values, path, value.GetNativeType(), KUnknown, nullptr);
  HBPosition place;
  place.SetAnchor(values, path);
  return DBError(value.GetBinaryData().SaveToPosition(place, true));
}

// All of it at once: what was saved goes then.
DBError LoadVariable(DBData& value, DBFileUser const& fileUser, HBPosition const& values,
                     HBAbstractKey const& path, DBDataType type) {
  DBBinaryData picture;
  HBPosition place;
  if (type == kDataContainer && place.GetAnchor(values, path) && picture.Load(place) == 0 &&
      picture.GetCount() != 0) {
    value.Clear(kDataContainer);
    value.GetBinaryData(true) = picture;
    return DBError(value.GetBinaryData().LoadAllAndDisconnect());
  }
  DBError const error = value.Load(fileUser, HBPosition(values), path, type, DBData::kAllParts, KUnknown);
  return error == 0 ? value.FullyLoadFromStream() : error;
}

bool IsContainer(DBTableProxy& table, HBAbstractKey const& value) {
  HBSerialKey<5> field;
  DBFieldSpec::StripRepetition(value, field);
  return DBField(table.GetFieldCatalog(), field).GetDataType() == kDataContainer;
}

void SaveGlobals(DBFileUser const& fileUser, DBTableProxy& table, HBPosition& root) {
  HBSerialKey<5> const& key = table.GetTableKey();
  HBKey<15> globals(key);
  globals.Append(KGlobal);
  HBPosition values;
  HBPosition pictures;
  if (!values.GetAnchor(root, globals)) return;
  root.CopyFrom(root, globals, HibernationPath(KGlobal, key), 0, nullptr);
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

// What is damaged is left out.
DBError RestoreGlobals(DBFileUser const& fileUser, DBTableProxy& table, HBPosition& root) {
  HBSerialKey<5> const& key = table.GetTableKey();
  HBKey<15> globals(key);
  globals.Append(KGlobal);
  HBPosition values;
  HBPosition pictures;
  HBPosition stored;
  if (table.GetGlobalRowPos(values) != 0) return 0;
  root.CopyFrom(root, HibernationPath(KGlobal, key), globals, 0, nullptr);
  bool const hasPictures = pictures.GetAnchor(root, HibernationPath(KLibrary, key));
  for (HBKey<255> value; hasPictures && pictures.GetNext(value) != HBPosition::kNoNode;) {
    DBTempDataPtr data;
    HBPosition place;
    if (!IsContainer(table, value) || !place.GetAnchor(pictures, value) ||
        data->GetBinaryData(true).Load(place) != 0)
      continue;
    DBError const error = data->Save(fileUser, values, value, kDataContainer, key, nullptr);
    if (error == kErrorDiskFull) return error;
    if (error == 0) table.KeepGlobalContainer(value, data->GetBinaryData().GetStored());
  }
  // Who has the file alone leaves them for the next one.
  if (!stored.GetAnchor(fileUser.GetMainFile(), globals) || !stored.ContentsIdentical(values))
    table.SetGlobalRecordDirty();
  return 0;
}

}  // namespace

void DBFileUser::SaveForHibernation(SwapOStream& out) {
  HBPosition values(mTempFile.get(), KNull);
  for (DBVarMap const* const map : {&GetGlobalVars(), &GetScopedVars()}) {
    auto const variables = map->GetVarMap();
    for (auto const& [name, value] : *variables) {
      HBKey<10> key;
      mTempFile->GetNextTempKey(key);
      DBData copy = *value;
      DBDataType const type = copy.GetNativeType();
      bool const isSaved = SaveVariable(copy, *this, values, HibernationPath(KItems, key)) == 0;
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
  for (HBKey<255> table; hasGlobals && tables.GetNext(table) != HBPosition::kNoNode;) {
    DBTableProxy& proxy = GetTableProxy(HBSerialKey<5>(table));
    if (IsBaseTableKey(table) && proxy.GetStatus() == 0) error.Set(RestoreGlobals(*this, proxy, values));
  }
  if (error != 0) return error;  // the disk is full, and it is tried again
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
      if (LoadVariable(value, *this, values, HibernationPath(KItems, HBKey<31>(bytes)), type) == 0)
        map->SetVariableValue(name, value, false);
    }
  }
  return error;
}

}  // namespace Velmar
