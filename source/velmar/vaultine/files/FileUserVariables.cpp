#include "DBFileUser.h"
#include "HBPosition.h"
#include "support/Streams.h"

namespace Velmar {

// For a session that hibernates: all variables, those of the file first and then those of scripts. Each has its name, the type of its
// value, 1 byte, and a key; the value lies below [F3 05] of the temporary file. An empty name ends either list.

namespace {

constexpr std::size_t kLongestKey = 32;

HBKey<30> PathOf(HBAbstractKey const& key) {
  HBKey<30> path;
  path.Concat(KHibernation, KItems, key);
  return path;
}

// The data of a picture go along: no record has them.
DBError SaveVariable(DBData& value, DBFileUser const& fileUser, HBPosition& values, HBKey<30> const& path) {
  if (value.GetNativeType() != kDataContainer || value.GetBinaryData().GetCount() == 0)
    return value.Save(fileUser, values, path, value.GetNativeType(), KUnknown, nullptr);
  HBPosition place;
  place.SetAnchor(values, path);
  return DBError(value.GetBinaryData().SaveToPosition(place, true));
}

// All of it at once: what was saved goes then.
DBError LoadVariable(DBData& value, DBFileUser const& fileUser, HBPosition const& values,
                     HBKey<30> const& path, DBDataType type) {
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
      if (SaveVariable(copy, *this, values, PathOf(key)) != 0) continue;
      out.Put(name).Put(static_cast<std::uint8_t>(type)).PutKey(key.GetKeyString());
    }
    out.Put(unistring());
  }
}

DBError DBFileUser::RestoreFromHibernation(SwapIStream& in) {
  HBPosition const values(mTempFile.get(), KNull);
  for (DBVarMap* const map : {&GetGlobalVars(), &GetScopedVars()}) {
    for (unistring name; in.Get(name) && !name.empty();) {
      auto const type = static_cast<DBDataType>(in.GetByte());
      unsigned char bytes[kLongestKey];
      if (!in.GetKey(bytes, sizeof bytes) || in.HasFailed()) return 0;  // what there is
      DBData value;
      if (LoadVariable(value, *this, values, PathOf(HBKey<31>(bytes)), type) == 0)
        map->SetVariableValue(name, value, false);
    }
  }
  return 0;
}

}  // namespace Velmar
