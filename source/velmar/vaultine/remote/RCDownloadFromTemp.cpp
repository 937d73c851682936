#include "vaultine/remote/RCDownloadFromTemp.h"

#include "DBFileUser.h"
#include "DBKeys.h"
#include "DBSession.h"
#include "DBVarMap.h"
#include "RCConnection.h"
#include "support/LanguageTable.h"
#include "vaultine/catalog/Patience.h"

namespace Velmar {

namespace {

constexpr HBKey<2> kOfFile(0x7E);
constexpr HBKey<2> kOfScripts(0x7F);
constexpr HBKey<2> kValue(0x01);

// A text may have the formats of another file, or of statements. A language that has them is known to both ends, while settings that a
// guest made up would stay in his host's memory for ever.
Locale::Type GetLanguageOfFormats(Locale const& locale) {
  for (Locale::Type const language : {Locale::kExact, locale.GetType()}) {
    if (Locale(language).Equivalent(locale)) return language;
  }
  // Countries have their own, such as Britain. Another language will do that reads numbers and dates alike, if need be without the sign
  // between thousands.
  LocaleFormats const& own = locale->GetFormats();
  Locale::Type alike = Locale::kNone;
  for (LanguageRow const& row : GetLanguageTable()) {
    auto const language = static_cast<Locale::Type>(row.type);
    LocaleFormats const& formats = Locale(language)->GetFormats();
    if (formats.decimalSeparator != own.decimalSeparator || formats.dateOrder != own.dateOrder) continue;
    if (formats.groupingSeparator == own.groupingSeparator) return language;
    if (alike == Locale::kNone) alike = language;
  }
  return alike;
}

HBKey<30> VariablePath(HBAbstractKey const& variable, HBAbstractKey const& part) {
  HBKey<30> path;
  path.Concat(variable, part);
  return path;
}

}  // namespace

void RCDownloadFromTemp::Call(bool areGlobal, DBFileUser const& fileUser, DBVarMap& variables) {
  HBKey<2> const& kind = areGlobal ? kOfFile : kOfScripts;
  HBTempPosition come(fileUser.GetTempFile());
  HBPosition::NodeState state = HBPosition::kNoNode;
  HBPosition each;
  HBKey<255> variable;
  if (RCDownloadFromHost::Call(kind, come, kind, state) != 0 || !each.GetAnchor(come, kind)) return;
  while (each.GetNext(variable) != HBPosition::kNoNode) {
    unistring name;
    std::uint16_t type = kDataText;
    HBPosition nodes(each);
    nodes.Get(VariablePath(variable, KName), name);
    nodes.GetSwapped(VariablePath(variable, KType), type);
    DBData value;
    DBError const error = value.Load(fileUser, nodes, VariablePath(variable, kValue),
                                     static_cast<DBDataType>(type), DBData::kAllParts, KUnknown);
    std::uint16_t language = Locale::kNone;
    nodes.GetSwapped(VariablePath(variable, KFormat), language);
    if (type == kDataText && language != Locale::kNone) {
      Locale const formats(static_cast<Locale::Type>(language));
      value.Translate(nullptr, kDataText, fileUser.GetLocale().WithFormatsOf(formats));
    }
    if (error == 0 && value.FullyLoadFromStream() == 0) variables.SetVariableValue(name, value, false);
  }
}

void RCDownloadFromTemp::Call(HBSerialKey<5> const& table, HBPosition const& values) {
  HBKey<15> path(table);
  path.Append(KGlobal);
  HBPosition::NodeState state = HBPosition::kNoNode;
  static_cast<void>(RCDownloadFromHost::Call(path, values, KGlobal, state));
}

// Whatever else he asks for is not there. Pictures stay here: no formula of his compares them.
std::shared_ptr<HBPosition> RCDownloadFromTemp::PrepareTransfer() {
  std::shared_ptr<DBFileUser> fileUser;
  DBSession::VisitSession(GetSessionId(), [&](DBSession const& session) {
    fileUser = session.GetFileUserRefFromHostID(static_cast<std::int32_t>(GetFileId()), &GetConnection());
  });
  auto sent = std::make_shared<HBTempPosition>();
  if (!fileUser) return sent;
  HBKey<255> part(KNull);
  mKey.ExtractLast(part);
  if (IsBaseTableKey(mKey) && mKey.SubKeyCount() == 2 && part == KGlobal) {
    HBPosition own;
    if (own.GetAnchor(fileUser->GetTempFile(), mKey) && sent->CopyFrom(own, 0, nullptr))
      SetState(HBPosition::kBranchNode);
    return sent;
  }
  if (!(mKey == kOfFile || mKey == kOfScripts)) return sent;
  auto const variables =
      (mKey == kOfFile ? fileUser->GetGlobalVars() : fileUser->GetScopedVars()).GetVarMap();
  // Texts of other files bring no new fonts into this one here: an edit would wait until its host has this answer.
  KeepsChangesOff const keepsFonts(fileUser->GetMainFile());
  HBSerialKey<5> key(0);
  for (auto const& [name, value] : *variables) {
    DBData copy = *value;
    DBDataType const type = copy.GetNativeType();
    if (type == kDataContainer) continue;
    key.IncrementSerialKey(1);
    sent->Put(VariablePath(key, KName), name);
    sent->PutSwapped(VariablePath(key, KType), static_cast<std::uint16_t>(type));
    if (type == kDataText && !copy.GetLocale().Equivalent(fileUser->GetLocale()))
      sent->PutSwapped(VariablePath(key, KFormat),
                       static_cast<std::uint16_t>(GetLanguageOfFormats(copy.GetLocale())));
    static_cast<void>(copy.Save(*fileUser, *sent, VariablePath(key, kValue), type, KUnknown, nullptr));
  }
  SetState(HBPosition::kBranchNode);
  return sent;
}

}  // namespace Velmar
