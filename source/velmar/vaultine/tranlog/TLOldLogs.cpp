#include "vaultine/tranlog/TLOldLogs.h"

#include <algorithm>
#include <cstdio>
#include <map>
#include <memory>
#include <optional>
#include <set>
#include <string>
#include <vector>

#include "support/DateTime.h"
#include "support/Debug.h"
#include "support/Digits.h"
#include "support/Random.h"
#include "support/Thread.h"
#include "vaultine/storage/EngineEvents.h"
#include "vaultine/storage/HBFileHeader.h"
#include "vaultine/storage/HFlushJournal.h"
#include "vaultine/tranlog/HBTranLogFile.h"
#include "vaultine/tranlog/TLBytes.h"

namespace Velmar {

// "restore_001.qntl" and on are a log. It lies in the folder itself, in "2", "3" and so on for processes that run
// beside others, or in "Archive/1" and on.

unistring TLOldLogs::NameOf(std::uint32_t number) {
  char name[24];
  std::snprintf(name, sizeof name, "restore_%03u.qntl", number);
  return unistring::FromASCII(name);
}

namespace {

Directory ChildOf(Directory const& folder, unistring const& name) {
  Directory child = folder;
  child.SetToChild(name);
  return child;
}
Directory ArchiveOf(Directory const& folder) { return ChildOf(folder, u"Archive"); }

// All that one round of the log holds of one file.
struct Group {
  TLPosition place;
  std::string path;
  std::uint64_t opening = 0;
  std::uint64_t flush = 0;
  std::uint32_t endedFlushes = 0;  // older builds don't tell
  std::uint64_t file = 0;
  std::uint64_t fileOnDisk = 0;  // older builds don't tell
  std::optional<std::uint32_t> number;
  std::uint64_t scn = 0;
  std::uint32_t length = 0;
  HFlushJournal::LoggedPages pages;
  std::uint64_t sum = 0;  // as far as it was read
  bool isDamaged = false;
};

struct Log {
  std::vector<std::unique_ptr<HBTranLogFile>> files;
  bool isDamaged = false;
  UniversalPath refused;  // a file that only another account may read
};

Log OpenLog(Directory const& folder) {
  Log log;
  for (std::uint32_t number = 1; number <= TLOldLogs::kMostFiles; ++number) {
    auto file = std::make_unique<HBTranLogFile>(folder.MakeUniversalPath(TLOldLogs::NameOf(number)), 0);
    if (!file->Exists()) continue;
    if (file->OpenToRead() == HBTranLogFileStatus::kOpened) {
      log.files.push_back(std::move(file));
    } else {
      log.isDamaged = true;
      if (file->GetError() == kErrorPermission) log.refused = file->GetPath();
    }
  }
  std::sort(log.files.begin(), log.files.end(),
            [](auto& a, auto& b) { return a->GetGenID() < b->GetGenID(); });
  return log;
}

template <class Use>
void ForEachGroup(HBTranLogFile& file, Use const& use) {
  Group group;
  for (HBTranLogRecord record; file.Scan(record);) {
    switch (record.type) {
      case HBTranLogRecord::kHBBegin:
        group = {};
        group.place = record.LSN;
        group.path = record.filePath + record.fileName;
        break;
      case HBTranLogRecord::kHBConsistnpt:
        group.scn = record.maxSCN;
        break;
      case HBTranLogRecord::kHBChange:
        if (record.changes.empty())
          group.isDamaged = group.sum != (std::uint64_t{record.subTran} << 32 | record.page);
        if (record.changes.size() != 1) break;
        group.sum = record.SumUp(group.sum);
        if (record.page == 0) {
          TLFields state(record.changes[0].data);
          group.opening = state.Get<std::uint64_t>();
          group.flush = state.Get<std::uint64_t>();
          group.endedFlushes = record.subTran;
          group.file = state.Get<std::uint64_t>();
          group.length = state.Get<std::uint32_t>();
          if (!state.GetRest().empty()) group.number = state.Get<std::uint32_t>();
          group.fileOnDisk = state.Get<std::uint64_t>();
        } else {
          group.pages[record.page] = std::move(record.changes[0].data);
        }
        break;
      case HBTranLogRecord::kHBCommit:
        use(group);
        break;
      default:
        break;
    }
  }
}

template <class Use>
void ForEachGroup(Log& log, Use const& use) {
  for (auto const& file : log.files) {
    ForEachGroup(*file, use);
    log.isDamaged = log.isDamaged || file->IsDamaged();
  }
}

// Those of processes come first: meanwhile one may be moved to the archive.
std::vector<Directory> FindLogs(Directory const& folder) {
  std::vector<Directory> found{folder};
  for (Directory const& in : {folder, ArchiveOf(folder)}) {
    for (Directory::Entry const& entry : in.EnumerateContents()) {
      if (entry.isFolder) found.push_back(ChildOf(in, entry.name));
    }
  }
  return found;
}

enum class Wait { kOver, kWaits, kMissing };

Wait FindOut(Group const& group) {
  File file(UniversalPath(unistring::FromUTF8(group.path)));
  if (HFlushJournal::IsNamed(group.opening, file)) return Wait::kWaits;
  bool const isOnItsDisk = group.fileOnDisk != 0 && file.GetIdentifierOnDisk() == group.fileOnDisk;
  if (file.GetFileIdentifier() != group.file && !isOnItsDisk)
    return Wait::kMissing;  // another one has its place, or it comes back with its disk
  // One that can't be read just now may name the log all the same.
  char first = 0;
  bool const isRead = file.Open(File::kPermissionProbe) == 0 && ReadWhole(file, &first, 1, 0);
  return isRead ? Wait::kOver : Wait::kMissing;
}

// What the next opening of a file needs of its log, in any order.
struct Needed {
  std::vector<Group> groups;
  std::uint64_t size = 0;
  bool isFound = false;  // anything of the file
  bool isOlder = false;  // the file, than what the log has last
  bool isDamaged = false;
  UniversalPath refused;
};

Needed Find(Directory const& folder, HBLoggedOpening const& opening) {
  Needed needed;
  for (Directory const& place : FindLogs(folder)) {
    bool isHere = false;
    Log log = OpenLog(place);
    ForEachGroup(log, [&](Group& group) {
      if (group.opening != opening.number) return;
      isHere = true;
      if (group.flush < opening.flush) return;
      // Somebody has copied the open file, which went on. What came later builds on flushes that the copy lacks.
      if (group.endedFlushes > opening.flush >> 32) {
        needed.isOlder = true;
        return;
      }
      log.isDamaged = log.isDamaged || group.isDamaged;
      for (auto const& [page, image] : group.pages) needed.size += image.size();
      needed.groups.push_back(std::move(group));
    });
    // A killed process may not have waited for the disk any more. What is done by its log now, another opening must be able to repeat.
    for (auto const& file : log.files) log.isDamaged = (isHere && file->Flush(false) != 0) || log.isDamaged;
    if (isHere && !needed.isFound) needed.isDamaged = false;  // others' damages don't matter
    if (isHere || !needed.isFound) needed.isDamaged = needed.isDamaged || log.isDamaged;
    if (log.refused.IsValid()) needed.refused = log.refused;
    needed.isFound = needed.isFound || isHere;
  }
  return needed;
}

// Whether no group is missing between the first that is needed and the last that was ever seen.
bool IsWhole(std::vector<Group> const& groups, HBLoggedOpening const& opening) {
  std::uint32_t const before = static_cast<std::uint32_t>(opening.flush);
  auto const countSince = [before](std::uint32_t number) {
    return static_cast<std::int32_t>(number - before);
  };
  std::set<std::int32_t> found;
  for (Group const& group : groups) {
    if (group.number && countSince(*group.number) > 0) found.insert(countSince(*group.number));
  }
  std::int32_t const last = std::max(countSince(opening.lastGroup), found.empty() ? 0 : *found.rbegin());
  return static_cast<std::int32_t>(found.size()) >= last;
}

}  // namespace

std::uint64_t TLOldLogs::GetNumber(Directory const& folder) {
  File claim(folder.MakeUniversalPath(kClaimName));
  std::uint64_t number = 0;
  std::uint32_t count = 0;
  bool const isRead =
      claim.Open(File::kPermissionProbe) == 0 && claim.Read(&number, sizeof number, 0, count) == 0;
  return isRead && count == sizeof number ? number : 0;
}

Error TLOldLogs::PutNumber(File& claim) {
  std::uint64_t number = 0;
  std::uint32_t count = 0;
  if (!Random::BytesOfSystem(&number, sizeof number)) return kErrorReadWrite;
  Error const error = claim.Write(&number, sizeof number, 0, count);
  return error != 0 ? error : claim.Flush(true);
}

Error TLOldLogs::KeepAside(Directory const& from, Directory const& folder) {
  bool isEmpty = true;
  std::vector<UniversalPath> paths;
  for (std::uint32_t number = 1; number <= kMostFiles; ++number) {
    HBTranLogFile log(from.MakeUniversalPath(NameOf(number)), 0);
    if (!log.Exists()) continue;
    HBTranLogFileStatus const status = log.OpenToRead();
    if (status == HBTranLogFileStatus::kFailed) return log.GetError();
    isEmpty = isEmpty && status == HBTranLogFileStatus::kOpened && log.IsEmpty();
    paths.push_back(log.GetPath());
  }
  Directory kept;
  for (int number = 1; !isEmpty && (!kept.IsSet() || kept.Exists()); ++number) {
    kept = ChildOf(ArchiveOf(folder), ToDigits(number));
  }
  if (!isEmpty) {
    if (Error const error = kept.CreateAll(); error != 0) return error;
  }
  for (UniversalPath const& path : paths) {
    Error const error = isEmpty ? path.Delete() : File(path).Rename(kept.MakeUniversalPath(path.GetName()));
    if (error != 0) return error;
  }
  return 0;
}

void TLOldLogs::DropNeedless(Directory const& folder) {
  constexpr std::int64_t kLongest = 15;  // days, and as many again
  constexpr char16_t const* kMarkName = u"old";
  // The clock of one start may be wrong, as where a battery is empty. So the first one that finds a log old leaves a mark, with which its
  // folder changes, and the days begin anew.
  auto const isOver = [](Directory::Entry const& entry, Directory const& kept) {
    return entry.changed + kLongest < DateTime::Now().GetDaysSinceEpoch() &&
           File(kept.MakeUniversalPath(kMarkName)).Create() == kErrorExistsAlready;
  };
  Directory const archive = ArchiveOf(folder);
  for (Directory::Entry const& entry : archive.EnumerateContents()) {
    if (!entry.isFolder) continue;
    Directory kept = ChildOf(archive, entry.name);
    Log log = OpenLog(kept);
    std::map<std::uint64_t, Group> last;  // by opening: where the file's journal was in the end
    ForEachGroup(log, [&](Group& group) {
      group.pages.clear();
      if (group.fileOnDisk == 0) group.fileOnDisk = last[group.opening].fileOnDisk;
      last[group.opening] = group;
    });
    bool isNeeded = false;
    bool mayBeNeeded = log.isDamaged;
    for (auto const& [opening, group] : last) {
      Wait const wait = isNeeded ? Wait::kWaits : FindOut(group);
      isNeeded = isNeeded || wait == Wait::kWaits;
      mayBeNeeded = mayBeNeeded || wait == Wait::kMissing;
    }
    if (isNeeded || (mayBeNeeded && !isOver(entry, kept))) continue;
    static_cast<void>(kept.DeleteAll());  // or at another start
  }
}

UniversalPath TLOldLogs::FindPlace(Directory const& folder, std::uint64_t file, std::uint64_t opening) {
  std::string path;
  std::uint64_t newest = 0;
  for (Directory const& place : FindLogs(folder)) {
    Log log = OpenLog(place);
    ForEachGroup(log, [&](Group const& group) {
      if ((group.file != file && group.opening != opening) || group.scn < newest) return;
      newest = group.scn;
      path = group.path;
    });
  }
  return path.empty() ? UniversalPath() : UniversalPath(unistring::FromUTF8(path));
}

Error TLOldLogs::Recover(HBFile& file, HBLoggedOpening& opening, bool writes, std::uint32_t& pages) {
  Directory const folder(opening.folder);
  // The file itself is there: whoever reads the error learns what to look for.
  ErrorString const missing(kErrorDoesNotExist, opening.folder.GetCommandLineFormat());
  if (!folder.Exists()) return missing;
  Needed needed = Find(folder, opening);
  // Another process may have been moving the log to the archive.
  for (int attempt = 0; attempt < 3 && !IsWhole(needed.groups, opening); ++attempt) {
    Thread::Sleep(20);
    needed = Find(folder, opening);
  }
  opening.isOfCopy = opening.isOfCopy || needed.isOlder;
  constexpr int kRecoveryStarts = 110;
  EngineEventSender::Send(kRecoveryStarts, static_cast<std::uint32_t>(needed.size >> 10), 0, 0);
  // A start that was broken off can have parted the log.
  std::sort(needed.groups.begin(), needed.groups.end(),
            [](Group const& a, Group const& b) { return a.place < b.place; });
  HFlushJournal::LoggedPages newest;
  for (Group& group : needed.groups) {
    for (auto& [page, image] : group.pages) newest[page] = std::move(image);
  }
  pages = static_cast<std::uint32_t>(newest.size());
  // Whoever heard of damage would have the file recovered, without all that this log has.
  if (needed.isDamaged && needed.refused.IsValid())
    return ErrorString(kErrorDoesNotExist, needed.refused.GetCommandLineFormat());
  if (needed.isDamaged) return kErrorNeedsRecovery;
  // Without a trace of the file this may be another folder, that a later start has made in place of a lost one.
  bool const isOtherFolder = opening.folderNumber != 0 && GetNumber(folder) != opening.folderNumber;
  if (!IsWhole(needed.groups, opening) || (!needed.isFound && isOtherFolder)) return missing;
  // Each group since has all that the log lacked then.
  auto const hasFlush = [&](Group const& group) { return group.flush >= opening.lostFlush; };
  if (opening.lostFlush != 0 && std::none_of(needed.groups.begin(), needed.groups.end(), hasFlush))
    return kErrorNeedsRecovery;
  if (newest.empty()) return 0;
  Group const& last = needed.groups.back();
  if (file.GetSCN() < last.scn) file.SetSCN(last.scn);
  return writes ? HFlushJournal::Redo(file, newest, last.length) : Error(kErrorPermission);
}

}  // namespace Velmar
