#include <algorithm>
#include <set>

#include "cloud/CisternAccess.h"
#include "support/Debug.h"

namespace Velmar {

namespace {

unistring ToFolder(UniversalPath const& path) {
  unistring text = path.GetCommandLineFormat();
  if (!text.empty() && !text.ends_with(u'/')) text += u'/';
  return text;
}

}  // namespace

Error Cistern::CopyObject(std::string const& source, std::string const& target, std::string const& secret,
                          bool replace, bool inParts) {
  ObjectStore::Key customer;
  Found found;
  if (Error const error = GetCustomerKey(secret, mUseHTTPS, customer); error != 0) return error;
  if (!replace) {
    Error const error = FindObject(target, found);
    if (error != kErrorDoesNotExist) return error == 0 ? Error(kErrorExistsAlready) : error;
  }
  // All parts must be of the same object, also when somebody replaces it meanwhile.
  if (inParts) {
    if (Error const error = FindObject(source, found); error != 0) return error;
  }
  Loan store(*this);
  if (!inParts) {
    return store->Copy(source, target, customer) == 0 ? Error()
                                                      : Fail(store, "CopyFile", source, kErrorStoreFailed);
  }
  // The store copies tags only with whole objects.
  ObjectStore::Tags tags;
  ObjectStore::Upload upload;
  bool isDone = store->GetTags(source, tags) == 0 && store->Begin(target, {}, customer, upload) == 0;
  for (std::uint64_t at = 0; at < found.size && isDone; at += sCopyFilePartSize)
    isDone = store->SendCopy(upload, source, {at, std::min(at + sCopyFilePartSize, found.size) - 1},
                             found.version) == 0;
  isDone = isDone && store->Finish(upload) == 0 && (tags.empty() || store->SetTags(target, tags) == 0);
  return isDone ? Error() : Fail(store, "CopyFileMultipart", source, kErrorStoreFailed);
}

Error Cistern::CopyFile(UniversalPath const& source, UniversalPath const& target, std::string const& secret,
                        bool replace, FolderType sourceType, FolderType targetType) {
  std::string from, to;
  Found found;
  Error error = GetKey(source, sourceType, from);
  if (error == 0) error = GetKey(target, targetType, to);
  if (error == 0) error = FindObject(from, found);
  return error == 0 ? CopyObject(from, to, secret, replace, found.size > sMaxFileSizeSinglePartCopy) : error;
}

Error Cistern::CopyFileMultipart(UniversalPath const& source, UniversalPath const& target,
                                 std::string const& secret, bool replace, FolderType sourceType,
                                 FolderType targetType, std::uint64_t size) {
  std::string from, to;
  Error error = GetKey(source, sourceType, from);
  if (error == 0) error = GetKey(target, targetType, to);
  if (error != 0) return error;
  return size == 0 ? Error(kErrorBadReply) : CopyObject(from, to, secret, replace, true);
}

// Copies what has a secret, which may be empty, and removes just that when told to. Nothing that was written here goes.
Error Cistern::CopyObjects(UniversalPath const& source, UniversalPath const& target, FolderType sourceType,
                           FolderType targetType, bool replace, bool removes,
                           std::function<std::string const*(std::string const& relative)> const& secretOf) {
  std::string from, to;
  std::vector<Found> objects;
  Error error = GetFolderKey(source, sourceType, from);
  if (error == 0) error = GetFolderKey(target, targetType, to);
  if (error != 0 || from == to) return error;
  error = ForEach(from, true, [&](Found const& object) {
    if (sourceType != kDatabaseFolder || object.key.ends_with(".jkd12")) objects.push_back(object);
    return Error();
  });
  // Where one folder lies in the other, a copy may take the place of an object that is still to be copied: that comes first.
  std::stable_sort(objects.begin(), objects.end(), [&](Found const& a, Found const& b) {
    return to.size() > from.size() ? a.key.size() > b.key.size() : a.key.size() < b.key.size();
  });
  std::set<std::string> written, copied;
  for (std::size_t i = 0; i < objects.size() && error == 0; ++i) {
    std::string const relative = objects[i].key.substr(from.size());
    std::string const* const secret = secretOf(relative);
    if (!secret) continue;
    error = CopyObject(objects[i].key, to + relative, *secret, replace,
                       objects[i].size > sMaxFileSizeSinglePartCopy);
    copied.insert(objects[i].key);
    written.insert(to + relative);
  }
  for (std::string const& key : copied) {
    if (error != 0 || !removes) break;
    if (!written.contains(key)) error = RemoveObject(key);
  }
  return error;
}

Error Cistern::CopyFolder(UniversalPath const& source, UniversalPath const& target, std::string const& secret,
                          bool replace, FolderType sourceType, FolderType targetType) {
  return CopyObjects(source, target, sourceType, targetType, replace, false,
                     [&](std::string const&) { return &secret; });
}

Error Cistern::MoveFolder(UniversalPath const& source, UniversalPath const& target, std::string const& secret,
                          bool replace, FolderType sourceType, FolderType targetType) {
  return CopyObjects(source, target, sourceType, targetType, replace, true,
                     [&](std::string const&) { return &secret; });
}

Error Cistern::MoveRCFolder(UniversalPath const& source, UniversalPath const& target,
                            UniversalPath const& mapRoot, ContainerDataMap const& map, bool replace,
                            FolderType sourceType, FolderType targetType) {
  unistring const root = ToFolder(mapRoot);
  return CopyObjects(source, target, sourceType, targetType, replace, true, [&](std::string const& relative) {
    auto const found = map.find(root + unistring::FromUTF8(relative));
    return found == map.end() ? nullptr : &found->second.second.secret;
  });
}

Error Cistern::MoveFile(UniversalPath const& source, UniversalPath const& target, std::string const& secret,
                        bool replace, FolderType sourceType, FolderType targetType) {
  std::string from, to;
  Error error = GetKey(source, sourceType, from);
  if (error == 0) error = GetKey(target, targetType, to);
  if (error != 0 || from == to) return error;
  error = CopyFile(source, target, secret, replace, sourceType, targetType);
  return error == 0 ? RemoveObject(from) : error;
}

Error Cistern::CopyRCDataRemote(UniversalPath const& sourceRoot, UniversalPath const& targetRoot,
                                ContainerDataMap const& map, FolderType sourceType, FolderType targetType) {
  for (auto const& [place, entry] : map) {
    UniversalPath const target = FilePlatformSpec(place);
    UniversalPath const source(ToFolder(sourceRoot) +
                               target.GetChildSubPath(UniversalPath(ToFolder(targetRoot))));
    Error const error = CopyFile(source, target, entry.second.secret, true, sourceType, targetType);
    if (error == kErrorDoesNotExist) {
      DebugPrint(65) << "Cistern::CopyRCDataRemote() source file " << source.GetCommandLineFormat()
                     << " doest not exist and failed to be copied. ";
    } else if (error != 0) {
      return error;
    }
  }
  return 0;
}

}  // namespace Velmar
