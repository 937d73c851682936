#include <algorithm>
#include <charconv>
#include <set>

#include "cloud/CisternAccess.h"
#include "support/Debug.h"
#include "support/Encoding.h"

namespace Velmar {

namespace {

// The store allows ten tags: fields that go together share one, as "msn:5 startmsn:2".
std::map<std::string, std::set<std::string>> const& GetGroups() {
  static std::map<std::string, std::set<std::string>> const groups{
      {"dbinfo",
       {Cistern::sMSNKeyName, Cistern::sStartMSNKeyName, Cistern::sStartUTCKeyName, Cistern::sEndUTCKeyName,
        Cistern::sPrevBKVersionKeyName}},
      {"md5info", {Cistern::sRCFileCRCName, Cistern::sRCCleartextFileCRCName}},
      {"otherinfo",
       {Cistern::sReSyncKeyName, Cistern::sRemoteRCReadyKeyName, Cistern::sRestoreStatusKeyName}}};
  return groups;
}

// Free texts hold what tags may not.
bool IsEncoded(std::string const& name) {
  static std::set<std::string> const names{Cistern::sUUIDLKeyName,     Cistern::sLinkedFileKeyName,
                                           Cistern::sUserTagKeyName,   Cistern::sFolderTagKeyName,
                                           Cistern::sEncryptionKey,    Cistern::sEncryptionTypeKey,
                                           Cistern::sOriginalDBKeyName};
  return names.contains(name);
}

std::string EncodeTag(std::string const& name, std::string const& value) {
  std::string encoded = value;
  if (IsEncoded(name)) static_cast<void>(ConversionUtils::ConvertToBase64(value, encoded));
  return encoded;
}

Error Decode(std::string const& name, std::string const& stored, std::string& value) {
  value = stored;
  return IsEncoded(name) ? ConversionUtils::ConvertFromBase64(stored, value) : Error();
}

template <class Number>
bool Read(Cistern::TagInfo const& info, std::string const& name, Number& number) {
  auto const found = info.find(name);
  if (found == info.end()) return false;
  std::string const& text = found->second;
  return std::from_chars(text.data(), text.data() + text.size(), number).ptr == text.data() + text.size() &&
         !text.empty();
}

}  // namespace

Error Cistern::SetAWSTagsFromTagInfo(TagInfo const& info, TagInfo& tags) const {
  tags = info;
  for (auto const& [group, names] : GetGroups()) {
    std::string joined;
    for (std::string const& name : names) {
      auto const found = tags.find(name);
      if (found == tags.end()) continue;
      if (found->second.find(' ') != std::string::npos) return kErrorBadReply;  // it would end there
      joined += (joined.empty() ? "" : " ") + name + ':' + EncodeTag(name, found->second);
      tags.erase(found);
    }
    if (!joined.empty()) tags[group] = joined;
  }
  return 0;
}

Error Cistern::GetTagInfoFromAWSTags(TagInfo const& tags, TagInfo& info) const {
  for (auto const& [tag, value] : tags) {
    if (!GetGroups().contains(tag)) {
      info[tag] = value;
      continue;
    }
    for (std::size_t at = 0; at != value.npos;) {
      std::size_t const colon = value.find(':', at);
      if (colon == value.npos || colon == at) {
        DebugPrint(65) << "Cistern::getTagInfoFromAWSTags: The " << tag
                       << " tag has an invalid format: " << value;
        return kErrorBadReply;
      }
      std::size_t const end = value.find(' ', colon);
      std::string const name = value.substr(at, colon - at);
      if (Error const error = Decode(name, value.substr(colon + 1, end - colon - 1), info[name]); error != 0)
        return error;
      at = end == value.npos ? end : end + 1;
    }
  }
  return 0;
}

Error Cistern::SetAWSTagging(TagInfo const& tags, TagInfo& stored) {
  for (auto const& [name, value] : tags) stored[name] = EncodeTag(name, value);
  return 0;
}

Error Cistern::GetAWSTagging(TagInfo const& stored, TagInfo& tags) {
  for (auto const& [name, value] : stored) {
    if (Error const error = Decode(name, value, tags[name]); error != 0) return error;
  }
  return 0;
}

Error Cistern::GetTagFromRemote(UniversalPath const& path, TagInfo& info, FolderType type,
                                std::uint32_t retries) {
  std::string key;
  if (Error const error = GetKey(path, type, key); error != 0) return error;
  TagInfo stored, tags;
  Error error = Retry(retries, "GetTagFromRemote", key, [&](ObjectStore& store) {
    stored.clear();
    return store.GetTags(key, stored);
  });
  if (error == 0) error = GetAWSTagging(stored, tags);
  return error == 0 ? GetTagInfoFromAWSTags(tags, info) : error;
}

Error Cistern::GetTagFromRemote(UniversalPath const& path, std::string const& name, std::string& value,
                                FolderType type, std::uint32_t retries) {
  TagInfo info;
  if (Error const error = GetTagFromRemote(path, info, type, retries); error != 0) return error;
  return FindTag(info, name, value) ? Error() : Error(kErrorNoTag);
}

Error Cistern::SetTagFromRemote(UniversalPath const& path, TagInfo const& info, FolderType type,
                                std::uint32_t retries) {
  std::string key;
  if (Error const error = GetKey(path, type, key); error != 0) return error;
  TagInfo tags, stored;
  Error error = SetAWSTagsFromTagInfo(info, tags);
  if (error == 0) error = SetAWSTagging(tags, stored);
  if (error != 0) return error;
  return Retry(retries, "SetTagFromRemote", key,
               [&](ObjectStore& store) { return store.SetTags(key, stored); });
}

Error Cistern::UpdateTagToRemote(UniversalPath const& path, TagInfo const& info, FolderType type) {
  TagInfo all;
  if (Error const error = GetTagFromRemote(path, all, type, 0); error != 0) return error;
  for (auto const& [name, value] : info) all[name] = value;
  return SetTagFromRemote(path, all, type, 0);
}

Error Cistern::DeleteTagFromRemote(UniversalPath const& path, FolderType type) {
  return SetTagFromRemote(path, {}, type, 0);
}

bool Cistern::FindTag(TagInfo const& info, std::string const& name, std::string& value) {
  auto const found = info.find(name);
  if (found != info.end()) value = found->second;
  return found != info.end();
}

bool Cistern::CheckRCNeeded(TagInfo const& info, std::uint64_t scn) const {
  std::uint64_t created = 0, deleted = 0;
  if (!Read(info, sCreateSCNKeyName, created)) created = 0;
  return created <= scn && (!Read(info, sDeleteSCNKeyName, deleted) || scn < deleted);
}

// --- Databases ---------------------------------------------------------------------------------------------

namespace {

Cistern::TagInfo ToTags(Cistern::DBHeaderInfo const& info) {
  std::string id = info.uuid;
  if (id.ends_with('\0')) id.pop_back();
  id.resize(std::min<std::size_t>(id.size(), Cistern::sMaxPreEncodingTagValueLen));
  return {{Cistern::sUUIDLKeyName, id},
          {Cistern::sMSNKeyName, std::to_string(info.msn)},
          {Cistern::sStartMSNKeyName, std::to_string(info.startMSN)},
          {Cistern::sStartUTCKeyName, std::to_string(info.startUTC)},
          {Cistern::sEndUTCKeyName, std::to_string(info.endUTC)},
          {Cistern::sDBSizeKeyName, info.dbSize},
          {Cistern::sOriginalDBSizeKeyName, info.originalDBSize},
          {Cistern::sFolderTagKeyName, info.folderTag}};
}

}  // namespace

Error Cistern::GetDBInfoFromRemote(UniversalPath const& path, DBHeaderInfo& info,
                                   std::string& prevBackupVersion, std::uint32_t retries) {
  TagInfo tags;
  if (Error const error = GetTagFromRemote(path, tags, kDatabaseFolder, retries); error != 0) {
    DebugPrint(65) << "Cistern::GetDBInfoFromRemote() failed to read DB Info info from the remote db file: "
                   << path.GetUserEntryFormat() << ", with error: " << error.GetCode();
    return error;
  }
  bool isWhole = true;
  for (auto const& [name, number, isNeeded] : {std::tuple{&sMSNKeyName, &info.msn, true},
                                               {&sStartMSNKeyName, &info.startMSN, true},
                                               {&sStartUTCKeyName, &info.startUTC, false},
                                               {&sEndUTCKeyName, &info.endUTC, false}}) {
    std::uint64_t read = 0;
    if (!Read(tags, *name, read)) read = 0;
    if (tags.contains(*name)) *number = read;
    isWhole = isWhole && (read != 0 || !isNeeded);
  }
  FindTag(tags, sUUIDLKeyName, info.uuid);
  FindTag(tags, sDBSizeKeyName, info.dbSize);
  FindTag(tags, sOriginalDBSizeKeyName, info.originalDBSize);
  FindTag(tags, sFolderTagKeyName, info.folderTag);
  FindTag(tags, sPrevBKVersionKeyName, prevBackupVersion);
  return isWhole && !tags[sUUIDLKeyName].empty() && !tags[sDBDataFileKeyName].empty() ? Error()
                                                                                      : Error(kErrorMissing);
}

Error Cistern::GetDBInfoFromRemote(UniversalPath const& path, DBHeaderInfo& info, std::uint32_t retries) {
  std::string version;
  return GetDBInfoFromRemote(path, info, version, retries);
}

Error Cistern::SetDBInfoFromRemote(UniversalPath const& path, DBHeaderInfo const& info,
                                   std::string const& prevBackupVersion, FolderType type,
                                   unistring const& dataFile, std::uint32_t retries) {
  TagInfo tags = ToTags(info);
  tags[sDBDataFileKeyName] = dataFile.ToUTF8();
  tags[sPrevBKVersionKeyName] = prevBackupVersion;
  tags[sOriginalDBKeyName] = path.GetBasename().ToUTF8();
  return SetTagFromRemote(path, tags, type, retries);
}

Error Cistern::SetDBInfoFromRemote(UniversalPath const& path, DBHeaderInfo const& info,
                                   unistring const& dataFile, std::uint32_t retries) {
  TagInfo tags = ToTags(info);
  tags[sDBDataFileKeyName] = dataFile.ToUTF8();
  return SetTagFromRemote(path, tags, kDatabaseFolder, retries);
}

Error Cistern::UpdateDBInfoFromRemote(UniversalPath const& path, DBHeaderInfo const& info) {
  return UpdateTagToRemote(path, ToTags(info), kDatabaseFolder);
}

Error Cistern::UpdateDBInfoFromRemote(UniversalPath const& path, DBHeaderInfo const& info,
                                      std::string const& prevBackupVersion, FolderType type) {
  TagInfo tags = ToTags(info);
  tags[sPrevBKVersionKeyName] = prevBackupVersion;
  return UpdateTagToRemote(path, tags, type);
}

}  // namespace Velmar
