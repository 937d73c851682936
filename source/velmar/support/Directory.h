#pragma once

#include <cstdint>
#include <functional>
#include <vector>

#include "support/Error.h"
#include "support/Path.h"

namespace Velmar {

// A folder; unset by default. Made from a file's path, it is that file's folder.
class VELMAR_EXPORT Directory {
public:
  struct Entry {
    unistring name;  // with its extension
    unistring extension;
    std::int64_t changed = 0;  // days since the epoch of dates
    bool isFolder = false;
  };

  Directory() = default;
  explicit Directory(UniversalPath const& path) : mPath(path), mSet(path.IsValid()) { mPath.SetName({}); }

  bool IsSet() const noexcept { return mSet; }
  UniversalPath const& GetPath() const noexcept { return mPath; }
  UniversalPath MakeUniversalPath(unistring const& name) const;
  void SetToChild(unistring const& name) { mPath.SetToChild(name); }
  bool SetToParent() { return mPath.SetToParent(); }

  bool Exists() const;
  Error Create();             // 20406 when the name exists
  Error CreateIfNotExists();  // with its parents, like CreateAll
  Error CreateAll();
  Error Delete();     // only an empty one
  Error DeleteAll();  // with what is in it; never for an unset or empty path

  std::vector<Entry> EnumerateContents(std::function<bool(Entry const&)> const& filter = {}) const;
  static constexpr int kDeepest = 100;
  // Calls for every file down to so many levels, 1 being this folder alone; the first error ends the walk.
  Error ProcessFiles(std::function<Error(UniversalPath const&)> const& process, int depth = kDeepest) const;

  // The user's own: files there are trusted when they are read back.
  static Directory GetTemporaryDirectory();
  // The same for what a restart of the machine must leave, and other processes of the user find whatever their TMPDIR is.
  static Directory GetLastingDirectory();
  // That of another user who owns a file. Only root can look into it; not set for others, and when there is none.
  static Directory FindLastingDirectory(UniversalPath const& ownersFile);

  // The folders of the application and the engine, by number: 0 of the running program, 1 Application, 2
  // Shared, 4 Resources, 6 Documents, 9 caches, 13 Data. Each can be set; an unset folder brings back the
  // usual one.
  static Directory GetDirectory(int number);
  static void SetDirectory(int number, Directory const& folder);
  static Directory GetLocalizedDirectory(int number, int& language) {
    language = -1;
    return GetDirectory(number);
  }

private:
  UniversalPath mPath;
  bool mSet = false;
};

// Collect the full paths that ProcessFiles meets; the second those with an extension.
class BuildUniversalPathListFunctor {
public:
  explicit BuildUniversalPathListFunctor(std::vector<UniversalPath>& list) noexcept : mList(&list) {}
  Error operator()(UniversalPath const& path) const {
    mList->push_back(path);
    return 0;
  }

private:
  std::vector<UniversalPath>* mList;
};

class BuildPathListExtensionFunctor {
public:
  BuildPathListExtensionFunctor(std::vector<UniversalPath>& list, unistring const& extension)
      : mList(&list), mExtension(extension) {}
  Error operator()(UniversalPath const& path) const {
    if (path.GetExtension().CaseInsensitiveEqual(mExtension)) mList->push_back(path);
    return 0;
  }

private:
  std::vector<UniversalPath>* mList;
  unistring mExtension;
};

}  // namespace Velmar
