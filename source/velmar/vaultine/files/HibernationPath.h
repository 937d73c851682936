#pragma once

#include "DBKeys.h"
#include "support/Directory.h"
#include "support/File.h"
#include "support/Path.h"
#include "support/Random.h"

namespace Velmar {

// Where a file's temporary file has what a saved session leaves, by its kind.
inline HBKey<40> HibernationPath(HBAbstractKey const& kind, HBAbstractKey const& key) {
  HBKey<40> path;
  path.Concat(KHibernation, kind, key);
  return path;
}

// How a file is named there: the folder for documents may have another name when it is opened again.
inline constexpr int kDocumentsFolder = 6;
inline unistring GetSavedPath(UniversalPath path) {
  UniversalPath const documents = Directory::GetDirectory(kDocumentsFolder).GetPath();
  if (path.IsLocalFile() && path.GetPath().starts_with(documents.GetPath()))
    static_cast<void>(path.SetRelativeTo(documents));
  return path.GetUserEntryFormat();
}
inline bool FindSavedPath(unistring const& saved, UniversalPath& path, bool& isDocument) {
  if (!path.SetUserEntryFormat(saved)) return false;
  isDocument = !path.IsHosted() && !path.IsAbsolute();
  if (isDocument)
    static_cast<void>(path.SetAbsoluteFrom(Directory::GetDirectory(kDocumentsFolder).GetPath()));
  return true;
}

// Of the files that a session leaves when it is saved. The next one that is saved or restored deletes all that begin so.
inline unistring GetSavedPrefix() { return unistring(kTempFilePrefix) + u"saved_"; }
inline unistring MakeSavedName() {
  return GetSavedPrefix() + unistring::FromASCII(UUniqueID::GenerateAsHex(false));
}

// Of a found set: its new records that have got other numbers, until all transactions have theirs.
inline constexpr HBKey<2> KMovedRows(0x56);
// Of any set: the row on which its user stands is one of these, and has its new number already.
inline constexpr HBKey<2> KHasMoved(0x57);

}  // namespace Velmar
