#include "DBCursor.h"
#include "DBPrivilegeExtensions.h"
#include "DBPrivileges.h"
#include "DBResource.h"
#include "DBRowSet.h"
#include "DBSession.h"
#include "DBTableProxy.h"
#include "DBUserAccount.h"
#include "HBEncryptionInfo.h"
#include "cloud/rest/CloudNames.h"
#include "support/ApplicationInfo.h"
#include "support/Machine.h"
#include "support/Random.h"
#include "vaultine/accounts/DBSharing.h"
#include "vaultine/calc/DBExternalHost.h"
#include "vaultine/files/PlatformNumber.h"

namespace Velmar {

// The Get functions of formulas. Their numbers stand in stored formulas.

namespace {

constexpr int kFirst = 1001;
constexpr int kLast = 1124;
constexpr int kNoFunction = 1114;

unistring FromNarrow(std::string const& text) { return unistring::FromUTF8(text); }

// Random enough to be the only one, and larger than any number that people use.
FixPt UniqueNumber() {
  unsigned char bytes[8];
  Random::Bytes(bytes, sizeof bytes);
  UUniqueID const id(true);
  FixPt number(0);
  FixPt const base(256);
  for (unsigned char const byte : bytes) number = number * base + FixPt(byte);
  for (int i = 0; i < 16; ++i) number = number * base + FixPt(id.GetBytes()[i]);
  return number;
}

// The number of a name in a list of texts that formulas may use: first by the names of all languages, then by
// those of this one. Spaces don't count.
std::int16_t AttributeSearch(unistring const& name, std::uint32_t list, std::int16_t last) {
  auto const pack = [](unistring text) {
    std::erase(text, u' ');
    return text;
  };
  unistring const wanted = pack(name);
  for (std::uint32_t variant = 1; variant <= 2; ++variant) {
    for (std::int16_t i = 0; i <= last; ++i) {
      unistring const known =
          pack(DBResource::GetResourceString(list, static_cast<std::uint64_t>(i), variant));
      if (!known.empty() && known.CaseInsensitiveEqual(wanted)) return i;
    }
  }
  return -1;
}

unistring AccountTypeName(int type, unistring const& name) {
  switch (type) {
    case 0:
      return name == DBAuthenticationInfo::kPredefined ? u"Guest" : u"Quenlar File";
    case 1:
      return u"External";
    case 18:
      return u"Amazon";
    case 26:
      return u"Google";
    case 34:
    case 35:
      return u"Azure";
    case 42:
    case 43: {
      std::vector<unistring> const parts = DBUserAccount::ParseZOROName(name, 2);
      return u"Quenlar ID " + (parts[2].empty() ? FetchTeamNameFromZOROTeamID(parts[0]) : parts[2]);
    }
    case 50:
    case 51:
      return u"Keystile";
    default:
      return u"?";
  }
}

}  // namespace

std::int16_t DBFileUser::FindAttribute(unistring const& name) const { return AttributeSearch(name, 146, 20); }
std::int16_t DBFileUser::FindSensorName(unistring const& name) const {
  return AttributeSearch(name, 162, 19);
}
std::int16_t DBFileUser::FindContainerAttribute(unistring const& name) const {
  return AttributeSearch(name, 157, 38);
}

DBError DBFileUser::GetValue(std::uint16_t selector, DBCursor const* cursor, std::int16_t repetition,
                             DBData& value) {
  if (selector < kFirst || selector > kLast || selector == kNoFunction) {
    value.SetAsNumber(FixPt::kNaN);
    return kErrorFunctionUnavailable;
  }
  Locale const locale = GetLocale();
  DBError closed = HasFile() ? DBError() : WhyClosed();
  auto const text = [&](unistring const& result) { return value.SetAsText(result, locale); };
  auto const number = [&](std::int64_t result) {
    value.SetAsNumber(FixPt(result));
    return DBError();
  };
  auto const textOfOpenFile = [&](auto const& result) {
    return closed != 0 ? (value.SetAsText(unistring(), locale), closed) : text(result());
  };
  auto const numberOfOpenFile = [&](std::int64_t otherwise, auto const& result) {
    number(closed != 0 ? otherwise : result());
    return closed != 0 || HasFile() ? closed : WhyClosed();  // its host may have gone meanwhile
  };
  DBRowSet const* const rows = cursor ? cursor->GetRowSet() : nullptr;
  if (IsRemote() && closed == 0 && DBSharing::Get().GetHostValue(*this, selector, value)) return 0;

  switch (selector) {
    case 1001:  // applicationVersion
      return text(ApplicationInfo::GetVersionString());
    case 1002: {  // currentDate
      DateTime today = DateTime::Now();
      today.SetTime(0, 0, 0, 0);
      today.SetTimeStyle(DateTime::kNoTime);
      value.SetAsDate(today);
      return 0;
    }
    case 1005:  // fileName
      return text(GetUniversalPath().GetBasename());
    case 1006:  // fileSize
      return numberOfOpenFile(0, [&] {
        std::int64_t size = 0;
        static_cast<void>(mFile->GetEOF(size));
        return size;
      });
    case 1007:  // foundCount
      return numberOfOpenFile(0, [&] { return rows ? rows->GetRowCount() : 0; });
    case 1008:  // hostName
      return text(DBSharing::Get().GetHostName());
    case 1012:  // systemLanguage
      return text(Locale::GetNonLocalizedLanguage(Locale().GetType()));
    case 1014:  // multiUserState
      return numberOfOpenFile(0, [&] {
        return (mFile->GetFlags() & 6) == 0 && mPrivilegeExtensionsCatalog->IsEnabled(u"qnapp");
      });
    case 1016:  // systemPlatform
      return number(PlatformNumber(ApplicationInfo::GetExecutableType()));
    case 1018:  // printerName
    case 1059:  // applicationLanguage
      static_cast<void>(text({}));
      return kErrorFunctionUnavailable;
    case 1019:  // totalRecordCount
      return numberOfOpenFile(0, [&] {
        return cursor ? static_cast<std::int64_t>(GetTableProxy(cursor->GetTableAliasKey()).GetRowCount())
                      : 0;
      });
    case 1020:  // recordNumber
      return number(rows ? cursor->GetRowOffset() : 0);
    case 1027:  // sortState
      return number(rows ? rows->GetRowOrder() : 0);
    case 1028:  // systemVersion
      return text(Machine::GetOSShortVersion());
    case 1029: {  // currentTime
      DateTime time;
      time.SetTime(DateTime::Now());
      value.SetAsTime(time);
      return 0;
    }
    case 1030:  // userCount
      return numberOfOpenFile(1, [&] { return GuestCount() + 1; });
    case 1031:  // userName
      return text(mHasSession ? mSession.GetShortSessionName() : unistring());
    case 1032:  // accountName
      return textOfOpenFile([&]() -> unistring {
        unistring const& name = GetAuthenticationInfo().GetUserNameW();
        return name == DBAuthenticationInfo::kPredefined ? unistring(u"[Guest]") : name;
      });
    case 1034:  // currentPrivilegeSetName
      return textOfOpenFile([&] { return GetPrivilegeSetNameNonLocalized(); });
    case 1036:  // networkProtocol
      return text(u"TCP/IP");
    case 1037:  // recordID
      if (!cursor) break;
      return number(cursor->GetRowKey().IsValidSerialKey()
                        ? static_cast<std::int64_t>(cursor->GetRowKey().GetValue())
                        : 0);
    case 1038:  // recordModificationCount
      if (!cursor || GetTableProxy(cursor->GetTableAliasKey()).IsForeignTable()) break;
      return number(static_cast<std::int64_t>(cursor->GetModCount()));
    case 1040:  // filePath
      return textOfOpenFile([&] {
        UniversalPath path = GetUniversalPath();
        if (path.GetType() == kType_FilePlatform) path.SetType(kType_File);
        return path.GetUserEntryFormat();
      });
    case 1043:  // recordAccess
      if (!cursor) return number(0);
      return number(cursor->IsWriteable() ? (cursor->IsReadable() ? 2 : 3) : cursor->IsReadable());
    case 1054: {  // systemNICAddress
      unistring addresses;
      for (std::string const& address : Machine::GetMACAddresses())
        addresses += (addresses.empty() ? u"" : u"\r") + FromNarrow(address);
      return text(addresses);
    }
    case 1055: {  // systemIPAddress
      unistring addresses;
      Machine::GetNetInterfaceCount(addresses);
      return text(addresses);
    }
    case 1060:    // currentHostTimeStamp
    case 1063: {  // currentTimeStamp
      value.SetAsTimeStamp(DateTime::Now());
      return 0;
    }
    case 1068:  // calculationRepetitionNumber
      return number(repetition);
    case 1069:  // currentExtendedPrivileges
      return textOfOpenFile([&] {
        return GetExtendedPrivSetString(GetPrivileges() ? GetPrivileges()->GetKey()
                                                        : HBSerialKey<7>(KUnknown));
      });
    case 1085:  // WindowZoomLevel
      return number(100);
    case 1072:  // DesktopPath
    case 1073:  // DocumentsPath
    case 1074:  // QuenlarPath
    case 1075:  // HostIPAddress
    case 1077:  // PreferencesPath
    case 1081:  // SystemDrive
    case 1086:  // CustomMenuSetName
    case 1089:  // temporaryPath
    case 1090:  // HostApplicationVersion
    case 1112:  // ConnectionAttributes
      return text({});
    case 1087:  // VaultineVersion
      return number(ApplicationInfo::GetVelmarBuildNumber());
    case 1093:  // DocumentsPathListing
      return text(GetDocumentsListing(cursor, repetition));
    case 1094:  // AccountPrivilegeSetName
    case 1095:  // AccountExtendedPrivileges
      return textOfOpenFile([&] {
        HBSerialKey<7> const set =
            DBUserAccount(*mUserAccountCatalog, GetUserAccountKey()).GetPrivilegesKey();
        return selector == 1094 ? DBPrivileges(*mPrivilegesCatalog, set).GetNameNonLocalized()
                                : GetExtendedPrivSetString(set);
      });
    case 1101:  // UUID
      return text(FromNarrow(UUniqueID::GenerateAsHex(true)));
    case 1102:  // PersistentID
      return text(Machine::GetPersistentID());
    case 1103:  // ConnectionState
      return number(0);
    case 1104:  // CurrentTimeUTCMilliseconds
      return number(static_cast<std::int64_t>(DateTime::NowAsMicroSecSinceEpoch() / 1000));
    case 1108:  // EncryptionState
      return textOfOpenFile([&] {
        DBFile const* const file = GetMainFile();
        return file && file->IsEncrypted() ? unistring(u"1\r" + file->GetEncryptionInfo().GetSharedID())
                                           : unistring(u"0");
      });
    case 1115:  // ApplicationArchitecture
      return text(Machine::GetAppArchitecture());
    case 1120: {  // AccountGroupName
      DBUserAccount account(*mUserAccountCatalog, GetUserAccountKey());
      if (!account.Exists() || account.GetUserType() % 2 == 0) break;
      if (account.GetUserType() != DBUserAccount::kZOROGroup) return text(account.GetName());
      unistring const name = account.GetZOROEntityName();
      return text(name.empty()
                      ? FetchGroupNameFromZOROGroupID(account.GetZOROTeamID(), account.GetZOROEntityID())
                      : name);
    }
    case 1122:  // UUIDNumber
      value.SetAsNumber(UniqueNumber());
      return 0;
    case 1124: {  // AccountType
      DBUserAccount account(*mUserAccountCatalog, GetUserAccountKey());
      return text(AccountTypeName(static_cast<int>(account.GetUserType()), account.GetName()));
    }
    default:
      DBExternalHost::NoteMissing();  // of the user interface: applications answer these
  }
  value.Clear();
  return 0;
}

// The extended privileges that a privilege set has.
unistring DBFileUser::GetExtendedPrivSetString(HBAbstractKey const& privilegeSet) const {
  unistring keywords;
  DBMemberTypedIterator<DBPrivilegeExtensions> privileges(*mPrivilegeExtensionsCatalog, DBCatalog::kByName);
  while (DBPrivilegeExtensions* const privilege = privileges.GetNext()) {
    if (!privilege->IsPrivilegeSetInList(privilegeSet)) continue;
    if (!keywords.empty()) keywords += u'\r';
    keywords += privilege->GetName();
  }
  return keywords;
}

// All files in the folder that the application names as that of the user's documents.
unistring DBFileUser::GetDocumentsListing(DBCursor const* cursor, std::int16_t repetition) {
  DBTempDataPtr folder;
  static_cast<void>(GetValue(1073, cursor, repetition, *folder));
  UniversalPath path;
  if (folder->IsEmpty() ||
      !path.SetUserEntryFormat(unistring(kType_File) + u":" + folder->GetAsText().AsUnistring()))
    return {};
  std::vector<UniversalPath> files;
  static_cast<void>(Directory(path).ProcessFiles(BuildUniversalPathListFunctor(files)));
  unistring listing;
  for (UniversalPath const& file : files) {
    unistring const entry = file.GetUserEntryFormat();
    if (!listing.empty()) listing += u'\r';
    listing += entry.substr(entry.find(u':') + 1);
  }
  return listing;
}

}  // namespace Velmar
