#pragma once

#include <deque>
#include <functional>
#include <vector>

#include "vaultine/storage/HBWholeChange.h"

namespace Velmar {

// A whole change of several files: after a kill or a power cut all of them have it, or none. It holds the
// storage locks of all, and each is changed within it like any other.
class HBJointChange {
public:
  explicit HBJointChange(std::vector<HBFile*> const& files);
  ~HBJointChange();
  HBJointChange(HBJointChange const&) = delete;
  HBJointChange& operator=(HBJointChange const&) = delete;

private:
  std::vector<HBFile*> mFiles;
  std::deque<HBWholeChange> mChanges;
};

// Which files have had joint changes that are not on the disk yet: one flush takes them all, at one moment.
// What is said of a file stays so as long as somebody has its storage lock.
class HJointFiles {
public:
  static void Add(std::vector<HBFile*> files);
  static bool Has(HBFile const& file);  // until the flush has ended
  // A forked process begins without, and asks what its parent had at that moment.
  static void NoteFork() noexcept;
  static bool HadAtFork(HBFile const& file);
  static void AddOthersAtFork(std::vector<HBFile*>& files);  // to the one that is there
  // The others that the next flush of a file is to take along. None of them ends meanwhile.
  static void ForEachOther(HBFile const& file, std::function<void(HBFile&)> const& use);
  // Takes the storage locks of all, and waits for none of them while it has another.
  static void Grab(std::vector<HBFile*> files);
  // Another attempt to have them all at once has failed. False when that goes on for long: then the file goes
  // without the others, rather than lose what was committed in it alone.
  static bool MayWait(HBFile const& file);
  static void BeginFlush(std::vector<HBFile*> const& files);  // under all their storage locks
  static void EndFlush(std::vector<HBFile*> const& files);
  static void Forget(HBFile const& file);
};

}  // namespace Velmar
