#pragma once

#include "support/File.h"

namespace Velmar {

class HBFile;

// A database that is made of another one. It lies beside its place, and gets its name when it is whole and on the disk. Until then an empty
// file keeps the name. A killed process leaves that, which is no database: so the name is free for the next who makes one, and he deletes
// what else was left. What has another name, which may never come again, goes with the next one in that folder after a day.
class FileDraft {
public:
  explicit FileDraft(UniversalPath const& destination) : mName(destination) {}
  ~FileDraft();  // leaves nothing of a file that has not got its name
  FileDraft(FileDraft const&) = delete;
  FileDraft& operator=(FileDraft const&) = delete;

  Error Begin();                                                   // 20406 when there is a file of that name
  UniversalPath const& GetPath() const noexcept { return mPath; }  // where the new file is to be made
  Error GiveName();                                                // to the file, which is closed
  // Closes it first. After an error, or when it can't be closed, it gets no name.
  Error Finish(HBFile& file, Error error);

private:
  bool IsNameFree() const;
  Error CopyToName(File& draft) const;

  File mName;  // the empty file, locked
  UniversalPath mPath;
};

}  // namespace Velmar
