#include "vaultine/files/CloneLanguage.h"

#include "DBData.h"
#include "DBFieldCatalog.h"
#include "DBKeys.h"
#include "HBStreams.h"

namespace Velmar {
namespace {

HBKey<5> GetPath(HBAbstractKey const& key) {
  HBKey<5> path;
  path.Concat(KStatus, key);
  return path;
}
constexpr HBKey<2> kFormer(0xF5);

void TranslateFields(HBPosition const& table, Locale const& from, Locale const& to) {
  HBKey<5> path;
  path.Concat(KCatalog, KItems);
  HBPosition fields;
  if (!fields.GetAnchor(table, path)) return;
  for (HBKey<255> key; fields.GetNext(key) != HBPosition::kNoNode;) {
    HBPosition field;
    DBField::FieldDefinition definition;
    if (!field.GetAnchor(fields, key) || !definition.Read(field)) continue;
    for (HBKey<2> const& name : {KAutoValue, KSerialValue, KLookupValue, KMinValue, KMaxValue}) {
      unistring typed;
      if (field.Get(name, typed) == HBPosition::kNoNode) continue;
      Text text(typed);
      DBData::TranslateToLocale(text, from, to, static_cast<DBDataType>(definition.dataType));
      if (text.View() != typed) field.Put(name, text.AsUnistring());
    }
  }
}

}  // namespace

void CloneLanguage::Begin(HBFile& clone) {
  HBPosition root(&clone, KNull);
  // One that nobody has opened yet has none, and the texts are still in the former one.
  if (!root.NodeExists(GetPath(KFormat))) return;
  root.CopyFrom(root, GetPath(KFormat), GetPath(kFormer), 0, nullptr);
  root.Delete(GetPath(KFormat));
}

void CloneLanguage::Set(HBFile& clone, Locale const& language) {
  HBPosition root(&clone, KNull);
  Locale former;
  {
    HBCharIStream stream(root, GetPath(kFormer));
    if (!stream.good() || former.Read(stream) != 0) return;
  }
  HBPosition tables(root);
  for (HBKey<255> key; tables.GetNext(key) != HBPosition::kNoNode;) {
    HBPosition table;
    if (IsBaseTableKey(key) && table.GetAnchor(root, key)) TranslateFields(table, former, language);
  }
  root.Delete(GetPath(kFormer));
}

}  // namespace Velmar
