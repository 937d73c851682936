#include "vaultine/files/CloneLanguage.h"

#include <map>

#include "DBData.h"
#include "DBFieldCatalog.h"
#include "DBKeys.h"
#include "HBStreams.h"
#include "support/TextIterator.h"
#include "vaultine/valuelists/CopiedValues.h"

namespace Velmar {
namespace {

HBKey<5> GetPath(HBAbstractKey const& key) {
  HBKey<5> path;
  path.Concat(KStatus, key);
  return path;
}
constexpr HBKey<2> kFormer(0xF5);

// By which numbers and dates are checked, with the type of these.
using ValueLists = std::map<HBKey<5>, DBDataType>;

void TranslateFields(HBPosition const& table, Locale const& from, Locale const& to, ValueLists& lists) {
  HBKey<5> path;
  path.Concat(KCatalog, KItems);
  HBPosition fields;
  if (!fields.GetAnchor(table, path)) return;
  for (HBKey<255> key; fields.GetNext(key) != HBPosition::kNoNode;) {
    HBPosition field;
    DBField::FieldDefinition definition;
    if (!field.GetAnchor(fields, key) || !definition.Read(field)) continue;
    auto const type = static_cast<DBDataType>(definition.dataType);
    DBField::TranslateTexts(field, type, from, to);
    unsigned char entry[32] = {};  // begins with the key of the list
    std::uint32_t size = 0;
    if (type != kDataText && (definition.validation & DBField::kMemberOfValueList) &&
        field.Get(KEntry, entry, size, sizeof entry) != HBPosition::kNoNode && entry[0] <= 5 &&
        HBAbstractKey::IsValid(entry))
      lists.emplace(HBKey<5>(entry), type);
  }
}

void TranslateValues(HBPosition& list, Locale const& from, Locale const& to, DBDataType type) {
  Text text;
  DBData values(nullptr, &text, kDataText);
  if (values.ReadText(list, KTypedValues, DBData::kAllParts) != 0) return;
  CopiedValues const copied(list);
  unistring const typed = text.AsUnistring();
  TextIterator line(typed, from);
  for (line.GetEnd(); line.GetPrevValue();) {
    Text value(line.GetValue());
    DBData::TranslateToLocale(value, copied.GetLanguage(line.GetValue(), from), to, type);
    text.Replace(line.GetValueBegin(), line.GetValueEnd() - line.GetValueBegin(), value.View());
  }
  values.WriteText(list, KTypedValues);
  list.Delete(KCopiedValues);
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
  ValueLists lists;
  HBPosition tables(root);
  for (HBKey<255> key; tables.GetNext(key) != HBPosition::kNoNode;) {
    HBPosition table;
    if (IsBaseTableKey(key) && table.GetAnchor(root, key)) TranslateFields(table, former, language, lists);
  }
  HBKey<5> path;
  path.Concat(KValueLists, KItems);
  HBPosition all;
  bool const isOther = !former.Equivalent(language) && all.GetAnchor(root, path);
  for (HBKey<255> key; isOther && all.GetNext(key) != HBPosition::kNoNode;) {
    HBPosition list;
    if (!list.GetAnchor(all, key)) continue;
    if (auto const checking = lists.find(HBKey<5>(key)); checking != lists.end()) {
      TranslateValues(list, former, language, checking->second);
    } else {
      CopiedValues::Note(list, former);
    }
  }
  root.Delete(GetPath(kFormer));
}

}  // namespace Velmar
