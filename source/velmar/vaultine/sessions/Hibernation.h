#pragma once

#include <map>
#include <memory>
#include <set>
#include <utility>

#include "DBSession.h"
#include "HBFile.h"

namespace Velmar {

// What a session knows while it saves or restores its files.
struct DBSession::Hibernation {
  std::unique_ptr<File> written;  // the state, which nobody else has meanwhile
  bool isOfLast = false;          // that is still the former one, which stays until there is another
  bool isSaved = false;
  Error Write(unistring const& lines);
  class Saving;
  class Attempt;  // while it restores
  Task* task = nullptr;
  std::int64_t minutesAway = 0;
  unistring userName;
  std::unique_ptr<HBFile> tempFile;  // of the file user that is opened
  // What the second use of a file had that was open twice, by its number in `restored`.
  std::map<std::size_t, std::unique_ptr<HBFile>> seconds;
  DBError postponedBy;
  std::set<std::pair<unistring, unistring>>
      confirmed;                                      // accounts and passwords that its user has given again
  std::vector<std::shared_ptr<DBFileUser>> restored;  // that the application has not closed since
};

}  // namespace Velmar
