#pragma once

#include <algorithm>
#include <cstdint>
#include <vector>

#include "support/File.h"

namespace Velmar {

class HBFile;

// Makes a flush of many pages one step. They go to a file beside the database first, so that the next opening
// can end what a killed process had begun, or take it back. Belongs to one open file, whose storage lock its
// user holds.
//
// A journal that can't be written protects nothing, and the flush goes on without it.
class HFlushJournal {
public:
  explicit HFlushJournal(HBFile const& file);
  ~HFlushJournal();  // leaves the journal of a flush that failed

  // What a flush does, in this order: begins while the file has `pages` pages and is at change `scn`, writes
  // the pages that come behind them, adds those that take the place of others, commits with the length that
  // the file will have, writes them too, ends.
  void Begin(std::uint32_t pages, std::uint64_t scn);
  void NoteWritten(std::uint64_t scn) noexcept { mNewest = std::max(mNewest, scn); }  // of a page
  void Add(unsigned char const* blocks, std::uint32_t firstPage, std::uint32_t count);
  void Commit(std::uint32_t pages);
  void End();

  // For a file opened for writing that was not closed cleanly.
  static Error Recover(HBFile& file);
  static void Delete(HBFile const& file);

private:
  void Write(void const* data, std::uint32_t size, std::int64_t offset);
  void WriteState(std::uint32_t state, std::uint32_t pages);

  File mFile;
  std::vector<std::uint32_t> mPages;
  std::uint64_t mSCN = 0;
  std::uint64_t mNewest = 0;  // change that the flushes before have put into the database
  std::uint64_t mNewestBefore = 0;
  std::uint64_t mCheck = 0;
  bool mWorks = false;
  bool mIdle = true;
};

}  // namespace Velmar
